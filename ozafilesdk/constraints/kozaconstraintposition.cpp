/*
 * Declares the properties of the position, rotation and scale constraints, whose handlers differ
 * only in the name of their offset: Translation, Rotation or Scaling. Each concrete handler passes
 * its own row to the shared constructor, and GetOffsetName later reads the name from that row to
 * find the property. Removing a source from a position constraint is defined here too.
 */
#include "ozafilesdk/constraints/kozaconstraintposition.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CONSTRAINT(Position)
K_DEFINE_CONSTRAINT(Rotation)
K_DEFINE_CONSTRAINT(Scale)

namespace {

constexpr KPropertyRow kProperties[] = {
    K_PROPERTY(KOzaConstraintChannelProperties, Active),
    K_PROPERTY(KOzaConstraintChannelProperties, Lock),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintChannelProperties, ConstrainedObject, 1)
        .Named("Constrained Object")
        .OfDestinations(),
    K_OBJECT_LIST_PROPERTY(KOzaConstraintChannelProperties, Source, -1),
    K_PROPERTY(KOzaConstraintChannelProperties, AffectX),
    K_PROPERTY(KOzaConstraintChannelProperties, AffectY),
    K_PROPERTY(KOzaConstraintChannelProperties, AffectZ),
};

// mOffset keeps a reference to one of these three rows, so they need static storage; a temporary
// row would leave GetOffsetName with a dangling reference.
constexpr KPropertyRow kTranslation = K_ANIMATED_PROPERTY("Translation", "Vector");
constexpr KPropertyRow kRotation = K_ANIMATED_PROPERTY("Rotation", "Vector");
constexpr KPropertyRow kScaling = K_ANIMATED_PROPERTY("Scaling", "Vector");

constexpr KPropertyRow kWeight[] = {K_ANIMATED_PROPERTY("Weight", "Weight").Initially(100.0)};

} // namespace

KOzaConstraintChannelProperties::KOzaConstraintChannelProperties(KOzaTakeNodeContainer& owner,
                                                                 const KPropertyRow& offset)
    : KOzaConstraintKindProperties(owner), mOffset(offset) {
    DeclareProperties(*this, kProperties);
    // The offset is declared between the shared settings and Weight, which is why Weight has a
    // table of its own. The braces make a table of one row.
    DeclareProperties(*this, {&mOffset, 1});
    DeclareProperties(*this, kWeight);
}

KOzaConstraintPositionProperties::KOzaConstraintPositionProperties(KOzaTakeNodeContainer& owner)
    : KOzaConstraintChannelProperties(owner, kTranslation) {}
KOzaConstraintRotationProperties::KOzaConstraintRotationProperties(KOzaTakeNodeContainer& owner)
    : KOzaConstraintChannelProperties(owner, kRotation) {}
KOzaConstraintScaleProperties::KOzaConstraintScaleProperties(KOzaTakeNodeContainer& owner)
    : KOzaConstraintChannelProperties(owner, kScaling) {}

bool KOzaConstraintPosition::RemoveConstraintSource(KOzaObject* source) {
    if (!source)
        return false;
    if (KOzaPropertyHandler* handler = source->GetPropertyHandler())
        mProperties->Source.Remove(handler);
    return true;
}

bool KOzaConstraintPosition::RemoveConstraintSource(int index) {
    // An index with no object gives null, which the overload above turns into false.
    return RemoveConstraintSource(GetConstraintSource(index));
}

} // namespace ozaplugins_200602
