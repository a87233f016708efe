/*
 * Walks the connections upwards from a shape, from each geometry input to the node that feeds it,
 * and keeps the nodes passed as steps, nearest first. The walk ends at another DAG node, at an
 * open input or at a ring. The searches then run over this list, and its order decides which of
 * several matches they give.
 */
#include "plugin/geometryhistory.h"

#include "host/api/mfnnode.h"

#include <algorithm>

/// Where a node takes in the geometry that comes out at a plug.
static MPlug FindInput(const MPlug& output) {
    // A geometry filter can deform several geometries: what leaves at output 2 came in at input 2,
    // so the index of the plug has to be kept.
    const MFnDependencyNode node(output.node());
    if (output.node().hasFn(MFn::kGeometryFilter))
        return node.findPlug("input")[output.logicalIndex()].child(0);
    return node.findPlug("inGeometry");
}

GeometryHistory::GeometryHistory(const MObject& shape) : mOrigin(shape) {
    MPlug input = MFnDependencyNode(shape).findPlug("inGeometry");
    // Steps are compared by input, not by node, since one filter may serve the same geometry
    // through different inputs.
    const auto isKnown = [&](const Step& step) { return step.Input == input; };
    MPlugArray sources;
    while (input.connectedTo(sources, true, false)) {
        mOrigin = sources[0].node();
        // What another shape shows is that one's history.
        if (mOrigin.hasFn(MFn::kDagNode))
            return;
        input = FindInput(sources[0]);
        // Connections may form a ring.
        if (std::any_of(mSteps.begin(), mSteps.end(), isKnown))
            break;
        mSteps.push_back({mOrigin, input});
    }
    // Only a walk that met no other DAG node gets here. With steps, mOrigin is then merely the
    // last operator, not a shape, so it is cleared.
    if (!mSteps.empty())
        mOrigin = MObject();
}

const GeometryHistory::Step* GeometryHistory::Find(MFn::Type kind) const {
    const auto found =
        std::find_if(mSteps.begin(), mSteps.end(), [&](const Step& step) { return step.Node.hasFn(kind); });
    return found == mSteps.end() ? nullptr : &*found;
}

const GeometryHistory::Step* GeometryHistory::Find(const MObject& node) const {
    const auto found =
        std::find_if(mSteps.begin(), mSteps.end(), [&](const Step& step) { return step.Node == node; });
    return found == mSteps.end() ? nullptr : &*found;
}

// Searches backwards, because the last step is the one furthest from the shape.
const GeometryHistory::Step* GeometryHistory::GetOldestClusterAncestor() const {
    const auto found = std::find_if(mSteps.rbegin(), mSteps.rend(), [](const Step& step) {
        return step.Node.hasFn(MFn::kSkinCluster) || step.Node.hasFn(MFn::kJointCluster) ||
               step.Node.hasFn(MFn::kCluster);
    });
    return found == mSteps.rend() ? nullptr : &*found;
}

bool GeometryHistory::TurnOff(MFn::Type kind, TemporaryHostChanges& changes) const {
    const char* attribute = kind == MFn::kPolySmoothFacet ? "divisions" : "envelope";
    bool isFound = false;
    for (const Step& step : mSteps)
        if (step.Node.hasFn(kind)) {
            // Smoothing is switched off by zero divisions; every other kind is expected to have an
            // envelope.
            changes.SetValue(MFnDependencyNode(step.Node).findPlug(attribute), 0);
            isFound = true;
        }
    return isFound;
}
