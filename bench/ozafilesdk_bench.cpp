#include "bench/measure.h"

#include "ozafilesdk/constraints/kozaconstraintparent.h"

#include <string>
#include <vector>

using namespace ozaplugins_200602;

namespace {

/// Twice the sources take about twice the time, whether they have names of their own or all the same.
void MeasureConstraintSources(int count, bool haveOwnNames) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    std::vector<KOzaNode*> nodes;
    for (int i = 0; i < count; ++i)
        nodes.push_back(manager->CreateKOzaNode(("Arm" + (haveOwnNames ? std::to_string(i) : "")).c_str()));
    auto* parent =
        static_cast<KOzaConstraintParent*>(manager->CreateKOzaConstraint("Pull", eConstraintParent));

    const std::string what = std::to_string(count) + (haveOwnNames ? " sources " : " sources of one name ");
    Measure((what + "added to a constraint, with offsets").c_str(), [&] {
        for (KOzaNode* node : nodes) {
            parent->AddConstraintSource(node, 50);
            parent->SetTranslationOffset(node, {1, 2, 3, 1});
        }
    });
    Measure((what + "asked for their weights and curves").c_str(), [&] {
        for (int i = 0; i < parent->GetConstraintSourceCount(); ++i) {
            KOzaObject* source = parent->GetConstraintSource(i);
            parent->GetSourceWeight(source);
            parent->GetSourceCurve(source, KOzaConstraint::eSourceWeight, parent->GetDefaultTakeNode());
        }
    });
    Measure((what + "named for a file and back").c_str(), [&] {
        parent->NameSourceProperties(true);
        parent->NameSourceProperties(false);
    });
    Measure((what + "destroyed with their constraint").c_str(),
            [&] { manager->DestroyKOzaConstraint(parent); });
    manager->DestroyKOzaSdkManager();
}

} // namespace

int main() {
    for (const bool haveOwnNames : {true, false}) {
        for (const int count : {1000, 2000, 4000})
            MeasureConstraintSources(count, haveOwnNames);
    }
}
