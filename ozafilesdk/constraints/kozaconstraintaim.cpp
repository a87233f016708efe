/*
 * Declares the properties of the aim constraint and the texts of its world-up modes. The
 * constructor hands the table to the handler, which ties some rows to its members; the animated
 * rows have no member and are reached by name through the constraint's setters and getters.
 */
#include "ozafilesdk/constraints/kozaconstraintaim.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CONSTRAINT(Aim)

namespace {

// The names of animated rows must match the strings given to FindProperty, or setters do nothing
// and getters answer their fallback. The initial up vectors (0, 1, 0) and aim vector (1, 0, 0)
// equal those fallbacks.
constexpr KPropertyRow kProperties[] = {
    K_PROPERTY(KOzaConstraintAimProperties, Active),
    K_PROPERTY(KOzaConstraintAimProperties, Lock),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintAimProperties, ConstrainedObject, 1)
        .Named("Constrained Object")
        .OfDestinations(),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintAimProperties, Source, -1).Named("Aim At Object"),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintAimProperties, WorldUpObject, 1).Named("World Up Object"),
    K_ENUM_PROPERTY(KOzaConstraintAimProperties, WorldUpType),
    K_PROPERTY(KOzaConstraintAimProperties, AffectX),
    K_PROPERTY(KOzaConstraintAimProperties, AffectY),
    K_PROPERTY(KOzaConstraintAimProperties, AffectZ),
    K_ANIMATED_PROPERTY("WorldUpVector", "Vector").Initially(0.0, 1.0, 0.0),
    K_ANIMATED_PROPERTY("UpVector", "Vector").Initially(0.0, 1.0, 0.0),
    K_ANIMATED_PROPERTY("AimVector", "Vector").Initially(1.0, 0.0, 0.0),
    K_ANIMATED_PROPERTY("RotationOffset", "Vector"),
    K_ANIMATED_PROPERTY("Weight", "Weight").Initially(100.0),
};

} // namespace

KOzaConstraintAimProperties::KOzaConstraintAimProperties(KOzaTakeNodeContainer& owner)
    : KOzaConstraintKindProperties(owner) {
    DeclareProperties(*this, kProperties);
}

const char* KOzaConstraintAimProperties::WorldUpTypeAsString(EOzaAimWorldUpType type) {
    // Indexed by the enum's value, so the order must follow it: eAimVector is 3 and gives
    // "Vector".
    static constexpr const char* texts[] = {"Scene Up", "Object Up", "Object Rotation Up", "Vector", "None"};
    return KGetEnumText(texts, type);
}

} // namespace ozaplugins_200602
