/*
 * Builds the transform between files and the host's scene, and adapts the scale inheritance of
 * nodes that are put below it.
 */
#include "plugin/worldtransform.h"

#include "ozafilesdk/nodes/kozanode.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavouserparams.h"

#include <cmath>

bool IsHostZUp() { return Ask<MString>("upAxis -q -axis").value_or("y") == "z"; }

ozaplugins_200602::KOzaXMatrix MakeWorldTransform(bool import) {
    double scale = OzaTavoUserParams::UserParamsRef()->GetMasterScale(import);
    if (scale == 0 || !std::isfinite(scale))
        scale = 1;
    // In a Z-up host an import turns by 90 degrees about X and an export by -90, which undoes it.
    const double turn = !IsHostZUp() ? 0 : import ? 90 : -90;
    return {{}, {turn, 0, 0, 0}, {scale, scale, scale, 0}};
}

void KeepParentScale(ozaplugins_200602::KOzaNode& node) {
    using namespace ozaplugins_200602;
    ETransformInheritType type;
    node.GetTransformationInheritType(type);
    if (type == eInheritRrs)
        node.SetTransformationInheritType(eInheritRSrs);
}
