#include "plugin/export/ozatavoexport.h"

bool OzaTavoExport::GetNodeVisibility(const MFnDagNode& node) {
    MDagPath path;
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
    return !isShape || path.pop().error() || path.apiType() != MFn::kTransform || isVisible(path.node());
}
