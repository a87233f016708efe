/*
 * Declares the properties of the single-chain IK constraint, turns its enum settings into text and
 * tells whether a node is the effector of such a constraint. The joints are declared as
 * destinations, while the effector and the pole vector objects are sources. The effector test
 * relies on this, as it walks the lists that have the node as a source.
 */
#include "ozafilesdk/constraints/kozaconstraintsinglechainik.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CONSTRAINT(SingleChainIK)

namespace {

// The inherited Source list holds the pole vector objects, so AddPoleVectorObject can go through
// AddConstraintSource.
constexpr KPropertyRow kProperties[] = {
    K_PROPERTY(KOzaConstraintSingleChainIKProperties, Active),
    K_PROPERTY(KOzaConstraintSingleChainIKProperties, Lock),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintSingleChainIKProperties, FirstJoint, 1)
        .Named("First Joint")
        .OfDestinations(),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintSingleChainIKProperties, EndJoint, 1)
        .Named("End Joint")
        .OfDestinations(),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintSingleChainIKProperties, Effector, 1),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintSingleChainIKProperties, Source, -1).Named("Pole Vector Object"),
    K_ENUM_PROPERTY(KOzaConstraintSingleChainIKProperties, SolverType).Initially(eIKSingleChainSolver),
    K_ENUM_PROPERTY(KOzaConstraintSingleChainIKProperties, PoleVectorType),
    K_ENUM_PROPERTY(KOzaConstraintSingleChainIKProperties, EvaluateTSAnim),
    K_ANIMATED_PROPERTY("PoleVector", "Vector"),
    K_ANIMATED_PROPERTY("Twist", "Number"),
    K_ANIMATED_PROPERTY("Weight", "Weight").Initially(100.0),
};

} // namespace

KOzaConstraintSingleChainIKProperties::KOzaConstraintSingleChainIKProperties(KOzaTakeNodeContainer& owner)
    : KOzaConstraintKindProperties(owner) {
    DeclareProperties(*this, kProperties);
}

const char* KOzaConstraintSingleChainIKProperties::SolverTypeAsString(EOzaIKSolverType type) {
    // The position in the array is the enum value: eIKSingleChainSolver is 1 and gives
    // "ikSCSolver". A new enumerator needs its text at the matching position.
    static constexpr const char* texts[] = {"ikRPSolver", "ikSCSolver"};
    return KGetEnumText(texts, type);
}

const char* KOzaConstraintSingleChainIKProperties::PoleVectorTypeAsString(EOzaIKPoleVectorType type) {
    static constexpr const char* texts[] = {"Vector", "Object"};
    return KGetEnumText(texts, type);
}

const char* KOzaConstraintSingleChainIKProperties::EvaluateTSAnimAsString(EOzaIKEvaluation evaluation) {
    static constexpr const char* texts[] = {"Never", "Auto", "Always"};
    return KGetEnumText(texts, evaluation);
}

bool KOzaConstraintUtils::IsNodeSingleChainIKEffector(KOzaNode* node) {
    if (!node)
        return false;

    // The lists that hold the node as a source: the effector's is one, those of the joints are not.
    for (KPropertyObjectList* list : node->GetPropertyHandler()->GetDestinations<KPropertyObjectList>()) {
        // Pole vector objects are sources too, so the node may be in this list without being the
        // effector; the comparison with GetEffectorObject tells the two apart. An owner that is no
        // single-chain IK constraint gives null and is passed over.
        auto* constraint = GetKOzaObjectOf<KOzaConstraintSingleChainIK>(list->GetOwnerObject());
        if (constraint && constraint->GetEffectorObject() == node)
            return true;
    }
    return false;
}

} // namespace ozaplugins_200602
