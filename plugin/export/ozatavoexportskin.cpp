/*
 * Stores where nodes stand in the world and exports how skin clusters bind geometry to them.
 * ExtractGlobalTransforms builds each global matrix from the parent's stored values and the local
 * transform. ExportSmoothBinding goes through the skin clusters: for an output shape that
 * FindBoundNode accepts, it makes a link per usable influence, with a matrix for either side and
 * the weights of the points. The matrices come from mBindPoses, which also collects a cluster's
 * members between Begin and End.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfndata.h"
#include "host/api/mfndeformer.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/skinlinks.h"

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

// Where nodes stand.

void OzaTavoExport::ExtractGlobalTransforms(OzaTavoNode* root) {
    constexpr double kQuarterTurn = 90 * kDegreesToRadians;
    for (KOzaNodeWalk walk(root); KOzaNode* each = walk.NextNode();) {
        auto& node = static_cast<OzaTavoNode&>(*each);
        const MDagPath* path = node.GetDagPath();
        MStatus status;
        const MFnTransform transform(path ? path->transform() : MObject(), &status);
        // A node without a path ends up with a null object, to which the function set can't
        // attach, so path is not null below. A node skipped here keeps the global values that it
        // had, and its children build on those.
        if (status.error())
            continue;

        // Lights shine and cameras look along other axes than in the host.
        MTransformationMatrix local = transform.transformation();
        // These turns are in radians, unlike those in AdjustTransform, which turns lights and
        // cameras by 90 degrees.
        if (path->hasFn(MFn::kSpotLight) || path->hasFn(MFn::kDirectionalLight))
            local.rotateBy({kQuarterTurn, 0, 0}, MSpace::kTransform);
        else if (path->hasFn(MFn::kCamera) && !path->hasFn(MFn::kLocator))
            local.rotateBy({0, kQuarterTurn, 0}, MSpace::kTransform);

        KOzaXMatrix global;
        ConvertMatrixTavoToOZA(local, global);
        // Reads the parent's final values, so parents have to come before their children in the
        // walk. The parent stands on the left: at x = 10 with a scaling of 2, it brings a child at
        // local x = 1 to 12.
        if (const auto* parent = static_cast<const OzaTavoNode*>(node.GetParent()))
            global = KOzaXMatrix(parent->GetGlobalTranslation(), parent->GetGlobalRotation(),
                                 parent->GetGlobalScaling()) *
                     global;
        node.SetGlobalTranslation(global.GetT());
        node.SetGlobalRotation(GetExactR(global));
        node.SetGlobalScaling(global.GetS());
    }
}

// What all that binds points has in common.

OzaTavoNode* OzaTavoExport::FindNodeOfGeometry(const MObject& shape) const {
    MDagPath path;
    if (MDagPath::getAPathTo(shape, path).error())
        return nullptr;
    // A transform may have several shapes, of which one is exported.
    OzaTavoNode* node = mManager->FindOzaTavoNodeOfShape(path);
    // With shapes at children 0 and 1 and a shape index of 1, asking for child 0 finds the node
    // but answers null. Callers rely on the geometry being there whenever the answer is not null.
    const bool isShown = node && node->GetGeometry() && node->GetShapeIndex() >= 0 &&
                         node->GetDagPath()->child(unsigned(node->GetShapeIndex())) == shape;
    return isShown ? node : nullptr;
}

// Answers null for wrapped geometry too, which makes ExportSmoothBinding skip it: links would
// deform a second time what its points already show.
OzaTavoNode* OzaTavoExport::FindBoundNode(const MObject& shape) const {
    // The points of wrapped geometry are exported as its deformers left them.
    return GeometryHistory(shape).Find(MFn::kWrap) ? nullptr : FindNodeOfGeometry(shape);
}

// The link is already attached when it is returned, so the caller fills in the weights through the
// reference. The first member's node must have geometry, as FindBoundNode ensures.
KOzaLink& OzaTavoExport::AddLink(const BindPoses::Member& geometry, const BindPoses::Member& node,
                                 KOzaLink::ELinkMode mode) {
    KOzaLink& link = *mManager->CreateKOzaLink();
    link.SetLinkMode(mode);
    link.SetLink(node.Node);
    link.SetTransformMatrix(geometry.Matrix);
    link.SetTransformLinkMatrix(node.Matrix);
    geometry.Node->GetGeometry()->AddLink(&link);
    return link;
}

// Skin clusters.

/// All control points of a geometry, in their order there.
static MObject MakeComponent(KOzaGeometry& geometry, const KOzaNurb* surface) {
    if (!surface) {
        MFnSingleIndexedComponent points;
        const MObject component = points.create(MFn::kMeshVertexComponent);
        // Complete data stands for all indices from 0 to the count less one, without a list of
        // them.
        points.setCompleteData(geometry.GetControlPointsCount());
        return component;
    }
    // The host's V runs fastest, as U does in files. Points that a closed surface repeats are left out.
    MFnDoubleIndexedComponent points;
    const MObject component = points.create(MFn::kSurfacePointComponent);
    // The order matters because ExportSmoothBinding takes a weight's position as its control point
    // index. With a U count of 5, point 13 is the host's (2, 3).
    for (int i = 0; i < geometry.GetControlPointsCount(); ++i)
        points.addElement(i / surface->GetUCount(), i % surface->GetUCount());
    return component;
}

void OzaTavoExport::ExportSmoothBinding() {
    // Listed first, since the progress display needs the total.
    KSdkVector<MObject> skins;
    for (MItDependencyNodes iterator(MFn::kSkinCluster); !iterator.isDone(); iterator.next())
        skins.push_back(iterator.thisNode());

    for (std::size_t i = 0; i < skins.size() && !OzaSdkIsMemoryLow(); ++i) {
        OzaTavoProgressMeter::Activate(sgProcessingStatusXofY, i + 1, skins.size());
        const MFnSkinCluster skin(skins[i]);
        MObjectArray shapes;
        skin.getOutputGeometry(shapes);
        mBindPoses.Begin(skin.name().asChar());
        // Counts an unsigned index down: 3 shapes give 2, 1 and 0, and without shapes the loop is
        // not entered.
        for (unsigned shape = shapes.length(); shape-- > 0;)
            ExportSmoothBinding(skin, shapes[shape]);
        mBindPoses.End();
    }
}

void OzaTavoExport::ExportSmoothBinding(const MFnSkinCluster& skin, const MObject& shape) {
    constexpr float kLeastWeight = 0.001f;
    OzaTavoNode* node = FindBoundNode(shape);
    MDagPath path;
    if (!node || MDagPath::getAPathTo(shape, path).error())
        return;
    const BindPoses::Member geometry{node,
                                     mBindPoses.GetGeometryBindMatrix(*node, skin.findPlug("geomMatrix"))};
    mBindPoses.Add({geometry});

    const MObject component = MakeComponent(*node->GetGeometry(), node->GetNurb());
    // An influence has two numbers: getWeights takes its position i in the list, while
    // bindPreMatrix is indexed by what this map holds for its node. They can differ, as when
    // positions 0 and 1 have the plug indices 0 and 2.
    const HostObjectMap<unsigned> indices = ListInfluences(skin);
    MDagPathArray influences;
    skin.influenceObjects(influences);
    BindPoses::Members members;
    for (unsigned i = 0; i < influences.length(); ++i) {
        OzaTavoNode* influence = mManager->FindOzaTavoNodeFromDagPath(influences[i]);
        const auto index = indices.find(influences[i].node());
        MFloatArray weights;
        DebugCheckStatus(skin.getWeights(path, component, i, weights), nullptr);
        if (!influence || index == indices.end() || weights.length() == 0)
            continue;

        const MPlug bindPreMatrix = skin.findPlug("bindPreMatrix")[index->second];
        members.push_back({influence, mBindPoses.GetLinkBindMatrix(*influence, bindPreMatrix)});
        // The link is made before the weights are filtered, so an influence whose weights are all
        // 0.001 or less still gets an empty link and a place among the members.
        KOzaLink& link = AddLink(geometry, members.back(), KOzaLink::eNormalize);
        for (unsigned point = 0; point < weights.length(); ++point)
            if (weights[point] > kLeastWeight)
                link.AddControlPointIndex(int(point), weights[point]);
    }
    mBindPoses.AddWithParents(members);
}
