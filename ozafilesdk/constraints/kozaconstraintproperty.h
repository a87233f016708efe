#pragma once

#include "ozafilesdk/nodes/kozatakenodecontainer.h"

namespace ozaplugins_200602 {

/// The base of the property handlers of all constraints and of characters: connections that are filtered by
/// this class give them all.
class KOzaConstraintProperty : public KOzaAnimatedHandler {
    K_DECLARE_CLASS(KOzaConstraintProperty, KOzaAnimatedHandler)
public:
    static int GetClassID() { return ClassId; }

protected:
    using KOzaAnimatedHandler::KOzaAnimatedHandler;
};

} // namespace ozaplugins_200602
