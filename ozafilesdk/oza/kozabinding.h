#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/oza/kozatexttable.h"

namespace ozaplugins_200602 {

/// What ties control points to a bone, as "Deformer" and "Link" blocks store it alike.
///
/// Files have the transforms relative to the bone's; here they are absolute.
struct KOzaBinding {
    int LinkMode = 0;
    KString UserDataID;
    KString UserData;
    KArrayTemplate<int> Indices;
    KArrayTemplate<double> Weights;
    KOzaXMatrix Transform;
    KOzaXMatrix TransformLink;
    bool HasAssociateModel = false;
    KOzaXMatrix TransformAssociateModel;
    bool HasParent = false;
    KOzaXMatrix TransformParent;
};

/// Links that normalise have no text.
inline constexpr KOzaTextRow kLinkModeRows[] = {{"Additive", KOzaLink::eAdditive},
                                                {"Total1", KOzaLink::eTotal1}};
inline constexpr KOzaTextTable kLinkModes(kLinkModeRows);

} // namespace ozaplugins_200602
