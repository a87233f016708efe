/*
 * Gathers what the links of a geometry say into one entry for each host node, and turns the points
 * of an entry into points of the host's shape. ListBoundNodes merges links by node and leaves the
 * points sorted by index, each once. HostPoints relies on that order: it numbers the points as the
 * host does, and hands them out as a component with weights or as script statements that set the
 * weights of a cluster.
 */
#include "plugin/import/boundnodes.h"

#include "host/api/mfndata.h"
#include "host/api/mfngeometry.h"
#include "host/api/mglobal.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/scripttext.h"

#include <algorithm>
#include <cmath>

using namespace ozaplugins_200602;

// Matrices.

MMatrix BoundNode::GetBindMatrix() const {
    KOzaXMatrix matrix;
    return MMatrix(Link->GetTransformLinkMatrix(matrix));
}

MMatrix BoundNode::GetGeometryBindMatrix() const {
    KOzaXMatrix matrix;
    return MMatrix(Link->GetTransformMatrix(matrix));
}

// Links.

/// Sorts the points, and adds up the weights of each.
static void AddUp(BoundNode::Points& points) {
    // Sorting brings equal indices together, so that one pass can merge them. Points 2, 5, 2 with
    // weights 0.25, 1, 0.5 become 2 with 0.75 and 5 with 1.
    std::sort(points.begin(), points.end(), [](const auto& a, const auto& b) { return a.Index < b.Index; });
    std::size_t count = 0;
    // Works in place: count never gets ahead of the point being read, so nothing unread is
    // overwritten.
    for (const BoundNode::Point& point : points) {
        if (count > 0 && points[count - 1].Index == point.Index)
            points[count - 1].Weight += point.Weight;
        else
            points[count++] = point;
    }
    points.resize(count);
}

BoundNodes ListBoundNodes(const KOzaGeometry& geometry, const KSdkVector<KOzaLink*>& links) {
    BoundNodes nodes;
    HostObjectMap<std::size_t> places;
    for (KOzaLink* link : links) {
        // Every link must lead to an OzaTavoNode with a path; neither is checked here.
        auto* node = static_cast<OzaTavoNode*>(link->GetLink());
        const MDagPath& path = *node->GetDagPath();
        // The value is the place in nodes, not a pointer, since nodes may move in memory as it
        // grows.
        const auto [place, isNew] = places.try_emplace(path.node(), nodes.size());
        // Only the first link of a node is stored, and with it the bind matrices. Later links just
        // add points.
        if (isNew)
            nodes.push_back({path, node, link, {}});
        BoundNode::Points& points = nodes[place->second].BoundPoints;
        // Indices outside the geometry are dropped, so the points kept can be used as indices
        // later.
        for (int i = 0; i < link->GetControlPointIndicesCount(); ++i)
            if (const int index = link->GetControlPointIndices()[i];
                index >= 0 && index < geometry.GetControlPointsCount())
                points.push_back({index, link->GetControlPointWeights()[i]});
    }
    for (BoundNode& node : nodes)
        AddUp(node.BoundPoints);
    return nodes;
}

// Points of the host.

HostPoints::HostPoints(const OzaTavoNode& node, const BoundNode::Points& points)
    : mTransform(node.GetDagPath()->partialPathName()), mIsSurface(node.GetNurb()) {
    // Vertices of a mesh keep their number, in V, with U 0.
    if (!mIsSurface) {
        for (const BoundNode::Point& point : points)
            mPoints.push_back({0, point.Index, point.Weight});
        return;
    }

    // The host's V runs fastest, as U does in files. Copies follow after each round.
    MDagPath shape = *node.GetDagPath();
    shape.extendToShape();
    const MFnNurbsSurface surface(shape);
    // U and V change places between file and host. These are the counts without copies, whereas
    // countU and countV include them.
    const int roundU = node.GetNurb()->GetVCount(), roundV = node.GetNurb()->GetUCount();
    const int countU = surface.numCVsInU(), countV = surface.numCVsInV();
    // A zero would divide by zero below, or keep the loops from advancing.
    if (roundU <= 0 || roundV <= 0)
        return;
    // With roundU 4, roundV 6, countU 7 and countV 6, index 8 gives U 1 and V 2. Its copy is at U
    // 5, and U 9 would be past the end.
    for (const BoundNode::Point& point : points)
        for (int u = point.Index / roundV; u < countU; u += roundU)
            for (int v = point.Index % roundV; v < countV; v += roundV)
                mPoints.push_back({u, v, point.Weight});
}

MObject HostPoints::MakeComponent() const {
    if (mPoints.empty())
        return {};
    if (mIsSurface) {
        MFnDoubleIndexedComponent component;
        const MObject object = component.create(MFn::kSurfacePointComponent);
        for (const Point& point : mPoints)
            component.addElement(point.U, point.V);
        return object;
    }
    MFnSingleIndexedComponent component;
    const MObject object = component.create(MFn::kMeshVertexComponent);
    MIntArray indices;
    for (const Point& point : mPoints)
        indices.append(point.V);
    component.addElements(indices);
    return object;
}

// Goes through mPoints in the same order as MakeComponent. Sorting or skipping points in one of
// them alone would give points the weights of others.
MFloatArray HostPoints::GetWeights() const {
    MFloatArray weights;
    for (const Point& point : mPoints)
        weights.append(float(point.Weight));
    return weights;
}

// The range runs in V alone, so both points must have the same U.
MString HostPoints::MakeName(const Point& first, const Point& last) const {
    MString name = mTransform + (mIsSurface ? MString(".cv[") + first.U + "]" : MString(".vtx"));
    name = name + "[" + first.V;
    return last.V == first.V ? name + "]" : name + ":" + last.V + "]";
}

void HostPoints::SetClusterWeights(const MString& cluster) const {
    // One statement serves neighbours whose weights are as good as the same.
    constexpr double kTolerance = 0.000011;
    // Each turn covers one run. Vertices 3, 4, 5 and 9, all with weight 0.5, take two statements:
    // one for vtx[3:5] and one for vtx[9].
    for (std::size_t first = 0, next; first < mPoints.size(); first = next) {
        const Point& start = mPoints[first];
        // Compares with the start of the run, not with the point before, so that small differences
        // can't add up along a long run.
        const auto isNeighbour = [&](std::size_t place) {
            const Point& point = mPoints[place];
            return point.U == start.U && point.V == start.V + int(place - first) &&
                   std::abs(point.Weight - start.Weight) < kTolerance;
        };
        for (next = first + 1; next < mPoints.size() && isNeighbour(next);)
            ++next;
        const MString statement = MString("percent -v ") + start.Weight + " " + QuoteText(cluster) + " " +
                                  QuoteText(MakeName(start, mPoints[next - 1]));
        // The first statement that fails ends the work; weights set until then remain.
        const MStatus status = MGlobal::executeCommand(statement);
        DebugCheckStatus(status, nullptr);
        if (status.error())
            return;
    }
}
