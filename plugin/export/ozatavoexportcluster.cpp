/*
 * Turns the host's clusters into links that tell how strongly a handle moves each point of a
 * shape. The walk over the exported tree finds the clusters below each node, then the shapes each
 * of them works on, then the weights for those points. Every such part of a shape gets a link to
 * the handle and, where needed, a second one to the node above it. The bind matrices used for the
 * links also go into mBindPoses, between its Begin and End for that handle.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnset.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/skinlinks.h"

using namespace ozaplugins_200602;

// Clusters and their members.

/// The nearest cluster that a handle drives, of joints or plain; null when there is none.
static MObject FindCluster(const MObject& handle) {
    // Going downstream breadth first meets nodes in order of distance, so the first hit is the
    // nearest cluster.
    MItDependencyGraph iterator(handle, MFn::kNone, MItDependencyGraph::kDownstream,
                                MItDependencyGraph::kBreadthFirst, MItDependencyGraph::kPlugLevel);
    for (; !iterator.isDone(); iterator.next()) {
        const MObject node = iterator.thisNode();
        if (node.hasFn(MFn::kJointCluster) || node.hasFn(MFn::kCluster))
            return node;
    }
    return {};
}

/// Those of all handles that a node has.
static KSdkVector<MObject> FindClusters(const MDagPath& path) {
    KSdkVector<MObject> clusters;
    for (unsigned i = 0; i < path.childCount(); ++i) {
        const MObject child = path.child(i);
        // A child that is no handle, and a handle that drives no cluster, both give a null object
        // and are left out.
        const MObject cluster = child.apiType() == MFn::kClusterHandle ? FindCluster(child) : MObject();
        if (!cluster.isNull())
            clusters.push_back(cluster);
    }
    return clusters;
}

/// What a cluster works on.
static MSelectionList FindMembers(const MObject& cluster) {
    MSelectionList members;
    // Without a set the list stays empty, and the cluster exports nothing. The flag replaces
    // nested sets by their members.
    if (const MObject set = FindDeformerSet(cluster); !set.isNull())
        MFnSet(set).getMembers(members, true);
    return members;
}

namespace {

struct WeightedPoint {
    int Point;
    double Weight;
};
using WeightedPoints = KSdkVector<WeightedPoint>;

} // namespace

/// A cluster's weights for a part of a shape, or for all of it without component. The points are numbered as
/// files do; those that a closed surface repeats are left out.
static WeightedPoints ReadWeights(const MPlug& weights, const MDagPath& shape, const MObject& component,
                                  const OzaTavoNode& node) {
    WeightedPoints points;
    // The two numbers differ for surfaces: the weight is looked up by the host's index but stored
    // under the file's. Points of weight 0 are kept, too.
    const auto add = [&](int point, int hostIndex) {
        double weight = 0;
        weights[unsigned(hostIndex)].getValue(weight);
        points.push_back({point, weight});
    };
    if (const KOzaNurb* surface = node.GetNurb()) {
        // The host's V runs fastest, as U does in files.
        for (MItSurfaceCV iterator(shape, component); !iterator.isDone(); iterator.next()) {
            int u = 0, v = 0;
            iterator.getIndex(u, v);
            // The host's u is the file's V, hence the crossed limits. With a U count of 4 and a V
            // count of 3, host point (2, 1) becomes 2 * 4 + 1 = 9, while u = 3 is a repeated row
            // and is skipped.
            if (u < surface->GetVCount() && v < surface->GetUCount())
                add(u * surface->GetUCount() + v, iterator.index());
        }
        return points;
    }
    for (MItMeshVertex iterator(shape, component); !iterator.isDone(); iterator.next())
        if (iterator.index() < node.GetGeometry()->GetControlPointsCount())
            add(iterator.index(), iterator.index());
    return points;
}

// Links.

void OzaTavoExport::ExportRigidBinding(OzaTavoNode* root) {
    // When memory runs low, the rest of the tree is left without links.
    for (KOzaNodeWalk walk(root); KOzaNode* each = walk.NextNode();) {
        if (OzaSdkIsMemoryLow())
            return;
        auto& node = static_cast<OzaTavoNode&>(*each);
        OzaTavoProgressMeter::Activate(node.GetName());
        const MDagPath* path = node.GetDagPath();
        // A node without path gets an empty list. The check for emptiness below must therefore
        // stay ahead of the one that uses the path.
        const KSdkVector<MObject> clusters = path ? FindClusters(*path) : KSdkVector<MObject>();
        // Of several instances, the first moves the points.
        if (clusters.empty() || path->instanceNumber() > 0)
            continue;
        mBindPoses.Begin(node.GetName());
        for (const MObject& cluster : clusters)
            ExportRigidBinding(node, cluster);
        mBindPoses.End();
    }
}

void OzaTavoExport::ExportRigidBinding(OzaTavoNode& handle, const MObject& cluster) {
    // What stands above the handle counts, too, unless that is the world.
    const MPlug bindPreMatrix = MFnDependencyNode(cluster).findPlug("bindPreMatrix");
    // The order matters to ExportClusterMember: the handle is always nodes[0], and nodes[1], if
    // present, is the node above it.
    BindPoses::Members nodes{{&handle, mBindPoses.GetLinkBindMatrix(handle, bindPreMatrix)}};
    auto* above = static_cast<OzaTavoNode*>(handle.GetParent());
    if (handle.GetDagPath()->length() > 1 && above && above->GetDagPath())
        nodes.push_back({above, mBindPoses.GetLinkBindMatrix(*above, MPlug())});

    // One cluster may work on several shapes, or on several parts of one. Each entry is exported
    // by itself with the same handle matrices.
    const MSelectionList members = FindMembers(cluster);
    for (MItSelectionList iterator(members); !iterator.isDone(); iterator.next()) {
        MDagPath shape;
        MObject component;
        if (iterator.getDagPath(shape, component) && shape.extendToShape())
            ExportClusterMember(cluster, shape, component, nodes);
    }
}

void OzaTavoExport::ExportClusterMember(const MObject& cluster, const MDagPath& shape,
                                        const MObject& component, const BindPoses::Members& nodes) {
    OzaTavoNode* bound = FindBoundNode(shape.node());
    const GeometryHistory history(shape.node());
    // The step tells at which input of the cluster this shape enters. Without it the weights can't
    // be located, so the shape is left out.
    const GeometryHistory::Step* step = history.Find(cluster);
    DebugCheckStatus(step ? MStatus::kSuccess : MStatus::kNotFound, "Output geometry plug not found");
    if (!bound || !step)
        return;
    const MFnDependencyNode deformer(cluster);
    // The logical index ties the cluster's arrays together: a shape at input 2 has its weights in
    // weightList[2] and its matrix in geomMatrix[2], even if lower elements are missing.
    const unsigned index = step->Input.parent().logicalIndex();
    const WeightedPoints points =
        ReadWeights(deformer.findPlug("weightList")[index].child(0), shape, component, *bound);
    // Leaving here keeps a part without points out of the bind poses as well.
    if (points.empty())
        return;
    const BindPoses::Member geometry{
        bound, mBindPoses.GetGeometryBindMatrix(*bound, deformer.findPlug("geomMatrix")[index])};
    mBindPoses.Add({geometry});
    mBindPoses.AddWithParents(nodes);

    bool isRelative = false;
    deformer.findPlug("relative").getValue(isRelative);
    const char* hint = isRelative ? kRelativeCluster : kWeightedCluster;
    KOzaLink& link = AddLink(geometry, nodes[0], KOzaLink::eAdditive);
    // A joint cluster is marked as rigid whether or not it is relative; the other hints are for
    // plain clusters.
    link.SetUserData(kClusterHint, cluster.hasFn(MFn::kJointCluster) ? kRigidCluster : hint);
    for (const WeightedPoint& each : points)
        link.AddControlPointIndex(each.Point, each.Weight);
    if (nodes.size() < 2)
        return;

    // Only a relative cluster stays where it is when what stands above the handle moves.
    link.SetAssociateModel(nodes[1].Node);
    link.SetTransformAssociateModelMatrix(nodes[1].Matrix);
    if (isRelative)
        return;
    // The handle's link carries only a share of the movement, so this one ties each point fully to
    // the node above. A point of weight 0.3 has 0.3 on the first link and 1 here.
    KOzaLink& compensation = AddLink(geometry, nodes[1], KOzaLink::eAdditive);
    compensation.SetUserData(kClusterHint, kCompensationCluster);
    for (const WeightedPoint& each : points)
        compensation.AddControlPointIndex(each.Point, 1);
}
