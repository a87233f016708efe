#pragma once

#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/nodes/kozauserproperty.h"

namespace ozaplugins_200602 {

/// The offsets that the block of a parent constraint holds apart from the other properties: those that come
/// first among them, whichever place their source has. Null where there are none.
struct KOzaStoredOffsets {
    explicit KOzaStoredOffsets(KOzaConstraint& constraint) {
        const KString rotationEnd = ".Offset R";
        for (int i = 0; i < constraint.GetPropertyCount(); ++i) {
            const KString name = constraint.GetProperty(i)->GetName();
            if (name.GetLen() < rotationEnd.GetLen() || name.Right(rotationEnd.GetLen()) != rotationEnd)
                continue;
            Rotation = constraint.GetProperty(i);
            Translation =
                constraint.FindPropertyByName(name.Left(name.GetLen() - rotationEnd.GetLen()) + ".Offset T");
            return;
        }
    }

    KOzaUserProperty* Rotation = nullptr;
    KOzaUserProperty* Translation = nullptr;
};

} // namespace ozaplugins_200602
