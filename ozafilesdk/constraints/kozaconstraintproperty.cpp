/*
 * Defines the common base class of constraint and character property handlers.
 */
#include "ozafilesdk/constraints/kozaconstraintproperty.h"

namespace ozaplugins_200602 {

K_DEFINE_CLASS(KOzaConstraintProperty, KOzaAnimatedHandler)

} // namespace ozaplugins_200602
