/*
 * Tells whether nodes are shown, by a node's own visibility and that of the transform above a
 * shape, and for files by the mesh, surface, camera or light that a path leads to, where lights of
 * the host alone count as hidden.
 */
#include "plugin/nodevisibility.h"

#include "host/api/mfngeometry.h"
#include "host/api/mfnnode.h"

#include <algorithm>
#include <iterator>

bool GetNodeVisibility(const MFnDagNode& node) {
    MDagPath path;
    // A node without a path counts as shown.
    if (node.getPath(path).error())
        return true;
    const auto isVisible = [](const MObject& object) {
        bool visible = false;
        return MFnDependencyNode(object).findPlug("visibility").getValue(visible) && visible;
    };
    if (!isVisible(path.node()))
        return false;

    // A hidden transform hides its shape.
    const bool isShape = !path.node().hasFn(MFn::kTransform);
    // Only a parent of exactly the type kTransform is asked. Below a joint, or with nothing above,
    // the shape's own visibility decides.
    return !isShape || path.pop().error() || path.apiType() != MFn::kTransform || isVisible(path.node());
}

bool HasLightOfHostAlone(const MDagPath& path) {
    constexpr MFn::Type kKnown[] = {MFn::kPointLight, MFn::kDirectionalLight, MFn::kSpotLight,
                                    // Written as a plain node.
                                    MFn::kAmbientLight};
    return path.hasFn(MFn::kLight) && std::none_of(std::begin(kKnown), std::end(kKnown),
                                                   [&](MFn::Type kind) { return path.hasFn(kind); });
}

bool GetVisibilityForFiles(const MDagPath& path) {
    if (path.hasFn(MFn::kMesh))
        return GetNodeVisibility(MFnMesh(path));
    if (path.hasFn(MFn::kNurbsSurface))
        return GetNodeVisibility(MFnNurbsSurface(path));
    if (path.hasFn(MFn::kCamera))
        return GetNodeVisibility(MFnCamera(path));
    // Ambient lights skip this branch and are judged as plain nodes.
    if (path.hasFn(MFn::kLight) && !path.hasFn(MFn::kAmbientLight))
        return !HasLightOfHostAlone(path) && GetNodeVisibility(MFnLight(path));
    return GetNodeVisibility(MFnDagNode(path));
}
