/*
 * Measures how the cost of constraints, characters and poses grows with their size. The sizes
 * double from 1,000 to 4,000, so a time that more than doubles from one line to the next shows
 * work that isn't linear. Each measuring function creates its own manager and destroys it at the
 * end, so no nodes or scenes carry over. Within a function the steps build on each other: what one
 * step adds or copies, the next one queries, searches or destroys.
 */
#include "bench/measure.h"

#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozaconstraintparent.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "ozafilesdk/scene/kozascene.h"

#include <string>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

/// Twice the sources take about twice the time, whether they have names of their own or all the same.
void MeasureConstraintSources(int count, bool haveOwnNames) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    std::vector<KOzaNode*> nodes;
    // Gives Arm0, Arm1 and so on, or plain Arm for all of them. Equal names are the hard case for
    // code that tells sources apart by name.
    for (int i = 0; i < count; ++i)
        nodes.push_back(manager->CreateKOzaNode(("Arm" + (haveOwnNames ? std::to_string(i) : "")).c_str()));
    auto* parent =
        static_cast<KOzaConstraintParent*>(manager->CreateKOzaConstraint("Pull", eConstraintParent));

    const std::string what = std::to_string(count) + (haveOwnNames ? " sources " : " sources of one name ");
    Measure(what + "added to a constraint, with offsets", count, [&] {
        for (KOzaNode* node : nodes) {
            parent->AddConstraintSource(node, 50);
            // The offset is set right after its source is added, so each call has to find a source
            // in a list that is still growing.
            parent->SetTranslationOffset(node, {1, 2, 3, 1});
        }
    });
    Measure(what + "asked for their weights and curves", count, [&] {
        // Weight and curve are asked for by the source object and not by its index. A search
        // through the list for each call would make this loop quadratic, which the doubled counts
        // would reveal.
        for (int i = 0; i < parent->GetConstraintSourceCount(); ++i) {
            KOzaObject* source = parent->GetConstraintSource(i);
            parent->GetSourceWeight(source);
            parent->GetSourceCurve(source, KOzaConstraint::eSourceWeight, parent->GetDefaultTakeNode());
        }
    });
    Measure(what + "named for a file and back", count, [&] {
        parent->NameSourceProperties(true);
        parent->NameSourceProperties(false);
    });
    // The constraint goes before the manager does, so this times its own end while all of its
    // sources are still alive.
    Measure(what + "destroyed with their constraint", count, [&] { manager->DestroyKOzaConstraint(parent); });
    manager->DestroyKOzaSdkManager();
}

/// An object with as many properties and lists as a character, and nothing else.
class Plain : public KObject {
    K_DECLARE_CLASS(Plain, KObject)
public:
    Plain();

private:
    KPropertyTemplate<double> mNumbers[191];
    KPropertyObjectList mLists[192];
};

K_DEFINE_CLASS(Plain, KObject)

Plain::Plain() {
    // The descriptions are static, so one copy serves all objects and outlives each of them.
    static constexpr KPropertyDescription number{.Name = "Number", .Type = kPropertyDouble};
    static constexpr KPropertyDescription list = KOzaSlotList::Describe("List");
    // Makes room for 191 + 192 = 383 properties at once, before the loops add them one by one.
    ReserveProperties(std::size(mNumbers) + std::size(mLists));
    for (KPropertyTemplate<double>& property : mNumbers) {
        property.SetPropertyInfo(number, this);
        PropertyAddToList(&property);
        property.Set(1.0);
    }
    for (KPropertyObjectList& property : mLists) {
        property.SetPropertyInfo(list, this);
        PropertyAddToList(&property);
    }
}

void MeasureCharacters() {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    const std::size_t before = GetUsedMemory();
    // Stays alive until the comparison is over, so the 2,000 characters are made while another one
    // exists. It is deleted before the manager that it was given.
    const auto* first = new KOzaCharacter(*manager, "Constraint::First");
    PrintFigure("the memory that a character takes", GetUsedMemory() - before, "bytes");

    constexpr int kCount = 2000;
    // Wraps a maker into a function that makes and deletes kCount objects, one at a time, so both
    // sides of the comparison run the same loop. The inner lambda copies make, because the
    // parameter is gone once repeat has returned.
    const auto repeat = [](auto make) {
        return [make] {
            for (int i = 0; i < kCount; ++i)
                delete make();
        };
    };
    Compare("2,000 characters made and destroyed", kCount,
            repeat([&] { return new KOzaCharacter(*manager, "Constraint::Character"); }),
            "2,000 plain objects with as many properties and lists", repeat([] { return new Plain; }));
    delete first;
    manager->DestroyKOzaSdkManager();
}

/// Twice the nodes take about twice the time, although all have one name.
void MeasurePoses(int count) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    const std::size_t before = GetUsedMemory();
    const KOzaCharacterPose& pose = *scene->GetCharacterPose(scene->CreateCharacterPose("Pose"));
    // Read before the second pose is created, so the figure covers the first one alone.
    PrintFigure("the memory that an empty pose takes", GetUsedMemory() - before, "bytes");
    KOzaCharacterPose& copy = *scene->GetCharacterPose(scene->CreateCharacterPose("Copy"));

    // Limbs of ten bones each.
    KOzaNode* parent = nullptr;
    // Nodes 0 to 9 form a chain below the root, and node 10 starts the next chain there. The tree
    // thus grows in width and never gets deeper than ten bones. Node 0 takes the root, so the null
    // parent is never used.
    for (int i = 0; i < count; ++i) {
        KOzaNode* node = manager->CreateKOzaNode("Bone");
        (i % 10 == 0 ? pose.GetRootNode() : parent)->AddChild(node);
        // The remainder keeps the number within the character's slots. Once i reaches
        // kCharacterNodeCount, the slots are gone through again from 0.
        pose.GetCharacter()->SetCharacterLink(ECharacterNodeId(i % kCharacterNodeCount), {.mNode = node});
        parent = node;
    }
    const std::string what = std::to_string(count) + " nodes of a pose ";
    // Has to run first: the search by name below looks through the nodes that this assignment puts
    // under the copy's root.
    Measure(what + "copied", count, [&] { copy = pose; });
    Measure(what + "found by name", count, [&] {
        KOzaCharacterPose::CopyCharacter(pose.GetCharacter(), copy.GetCharacter(), copy.GetRootNode());
    });
    Measure(what + "destroyed", count, [&] { copy.Reset(); });
    manager->DestroyKOzaSdkManager();
}

} // namespace

int main() {
    MeasureCharacters();
    for (const int count : {1000, 2000, 4000})
        MeasurePoses(count);
    for (const bool haveOwnNames : {true, false}) {
        for (const int count : {1000, 2000, 4000})
            MeasureConstraintSources(count, haveOwnNames);
    }
}
