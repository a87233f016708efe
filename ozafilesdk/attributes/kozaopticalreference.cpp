/*
 * Leaves the out-of-line definitions of the attribute to one macro.
 */
#include "ozafilesdk/attributes/kozaopticalreference.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

K_DEFINE_NODE_ATTRIBUTE(OpticalReference, eOpticalReference)

} // namespace ozaplugins_200602
