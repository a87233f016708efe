/*
 * Lists the properties of the parent constraint's handler in one table, which the constructor
 * declares on each new handler. Settings such as Active are bound to members, while Weight is
 * declared by name and type alone. No row holds an offset, because offsets belong to single
 * sources and are made when a source is added.
 */
#include "ozafilesdk/constraints/kozaconstraintparent.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CONSTRAINT(Parent)

namespace {

constexpr KPropertyRow kProperties[] = {
    K_PROPERTY(KOzaConstraintParentProperties, Active),
    K_PROPERTY(KOzaConstraintParentProperties, Lock),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintParentProperties, ConstrainedObject, 1)
        .Named("Constrained object (Child)")
        .OfDestinations(),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintParentProperties, Source, -1).Named("Source (Parent)"),
    K_PROPERTY(KOzaConstraintParentProperties, AffectTranslationX),
    K_PROPERTY(KOzaConstraintParentProperties, AffectTranslationY),
    K_PROPERTY(KOzaConstraintParentProperties, AffectTranslationZ),
    K_PROPERTY(KOzaConstraintParentProperties, AffectRotationX),
    K_PROPERTY(KOzaConstraintParentProperties, AffectRotationY),
    K_PROPERTY(KOzaConstraintParentProperties, AffectRotationZ),
    K_PROPERTY(KOzaConstraintParentProperties, AffectScalingX),
    K_PROPERTY(KOzaConstraintParentProperties, AffectScalingY),
    K_PROPERTY(KOzaConstraintParentProperties, AffectScalingZ),
    K_ANIMATED_PROPERTY("Weight", "Weight").Initially(100.0),
};

} // namespace

// The rows refer to members, some of them inherited, so they are declared in the body, when all of
// these are constructed.
KOzaConstraintParentProperties::KOzaConstraintParentProperties(KOzaTakeNodeContainer& owner)
    : KOzaConstraintKindProperties(owner) {
    DeclareProperties(*this, kProperties);
}

} // namespace ozaplugins_200602
