#pragma once

#include "kobject/kpropertytable.h"
#include "ozafilesdk/constraints/kozacharacternodes.h"
#include "ozafilesdk/constraints/kozaconstraintproperty.h"
#include "ozafilesdk/constraints/kozaslotlist.h"

namespace ozaplugins_200602 {

class KOzaCharacter;
struct KOzaSolverProperty;

/// The property handler of a character.
///
/// Its first 191 properties are the character's settings, found by name. All but three of them show a mode or
/// a value of a parameter of the filter set. Properties that are not animated give each new value on to it;
/// animated ones do not. So whoever has filled one side as a whole brings the other into line:
///
/// - after a filter set was read: FilterSetToProperties, then the character's
///   UpdateDefaultTakeFromProperties;
/// - after properties were read or set in a row: PropertiesToFilterSet, then the same.
///
/// Then come one list of nodes for each body part that has a name ("HipsLink"), and five lists of objects.
class KOzaCharacterProperties : public KOzaConstraintProperty {
    K_DECLARE_CLASS(KOzaCharacterProperties, KOzaConstraintProperty)
public:
    explicit KOzaCharacterProperties(KOzaCharacter& owner);

    KOzaCharacter* GetKOzaCharacter();

    void FilterSetToProperties();
    void PropertiesToFilterSet();

    /// A node that is connected to the list of a body part enters the slot; a control-set plug that is
    /// connected to "ControlSet" fills the character's control set.
    bool PlugNotify(ozaplugins_200602_KBaselib::KPlugCallstack* callstack,
                    ozaplugins_200602_KBaselib::kPlugAction action, KPlug* plug, int index, KPlug* other,
                    ozaplugins_200602_KBaselib::kConnectionType type, KPlug* extra) override;

    // These two show the handler's own connections. The second one holds the lists of manager and scene, so
    // never clear it.
    ozaplugins_200602_KBaselib::KPropertyObjectList SourceObject;
    ozaplugins_200602_KBaselib::KPropertyObjectList DestinationObject;
    ozaplugins_200602_KBaselib::KPropertyObjectList Actor;
    ozaplugins_200602_KBaselib::KPropertyObjectList Character;
    ozaplugins_200602_KBaselib::KPropertyObjectList ControlSet;

private:
    friend class KOzaCharacter;
    friend struct KOzaSolverProperty;

    /// Copies the values, and which of them are animated.
    void CopySettingsFrom(KOzaCharacterProperties& source);
    /// Makes a node, or none for null, the content of a body part's list.
    void SetLinkListNode(ECharacterNodeId id, KOzaNode* node);

    // The settings by the type of their values; the table of settings knows which one stands where.
    ozaplugins_200602_KBaselib::KPropertyTemplate<bool> mSwitches[26];
    ozaplugins_200602_KBaselib::KPropertyTemplate<double> mNumbers[137];
    ozaplugins_200602_KBaselib::KPropertyTemplate<int> mChoices[26];
    ozaplugins_200602_KBaselib::KPropertyTemplate<KgeTVector> mOffsets[2];

    /// By body part; those without name are not declared.
    KOzaSlotList mLinkLists[kCharacterNodeCount];
};

} // namespace ozaplugins_200602
