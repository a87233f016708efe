/*
 * Lets tests build characters on a bare manager, reach their properties by name and print a node's
 * links as text that can be compared in one expectation.
 */
#pragma once

#include "ozafilesdk/constraints/kozacharacter.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {

/// Nodes and characters that the manager owns, without a scene.
class CharacterTest : public SceneTest {
protected:
    KOzaCharacter* CreateCharacter(const char* name) {
        auto* character = new KOzaCharacter(*mManager, KOzaSdkManager::PrefixName("Constraint::", name));
        // The manager owns the character from here on, so callers must not delete it.
        mManager->AdoptConnected(*character);
        return character;
    }

    static KProperty* Find(KOzaObject& object, const char* name) {
        KProperty* property = object.GetPropertyHandler()->FindPropertyByName(name);
        // A missing property is reported but still returned as null, so callers must not rely on
        // the pointer.
        EXPECT_TRUE(property) << name;
        return property;
    }
    static KOzaSlotList* FindList(KOzaObject& object, const char* name) {
        return static_cast<KOzaSlotList*>(Find(object, name));
    }

    /// In which slots a node stands, as "kind.index.subIndex ".
    static std::string GetSlots(const KOzaNode* node) {
        // Gives "0.0.0 " for one link, with the space, and an empty text for none.
        std::string text;
        KOzaCharacter* character;
        for (int i = 0, kind, index, subIndex; i < node->GetCharacterLinkCount(); ++i) {
            node->GetCharacterLink(i, &character, &kind, &index, &subIndex);
            text += std::to_string(kind) + "." + std::to_string(index) + "." + std::to_string(subIndex) + " ";
        }
        return text;
    }
};

inline constexpr ECharacterNodeId kHips{0}, kLeftFoot{3};

} // namespace ozaplugins_200602
