/*
 * Composes the matrices that take a geometry's points into its node's space and on into the world.
 * The right factor acts first: the pivot, then the geometric transform, then the node's global
 * matrix.
 */
#include "ozafilesdk/io/kozageometryplace.h"

#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/nodes/kozanode.h"

namespace ozaplugins_200602 {

KOzaXMatrix GetGeometryOffset(const KOzaNode& node) {
    const KOzaGeometry* geometry = node.GetGeometry();
    if (!geometry)
        return {};
    KOzaXMatrix pivot;
    geometry->GetPivot(pivot);
    const auto set = KOzaNode::eSourceSet;
    const KOzaXMatrix geometric(node.GetGeometricTranslation(set), node.GetGeometricRotation(set),
                                node.GetGeometricScaling(set));
    return geometric * pivot;
}

KOzaXMatrix GetGeometryToWorld(KOzaNode& node) {
    return node.GetGlobalFromDefaultTake() * GetGeometryOffset(node);
}

} // namespace ozaplugins_200602
