/*
 * Binds an imported shape to its bones by a host skin cluster. BuildSmoothBinding lists the bones
 * and the points they hold, lets the host make a cluster over those points, then has BindToBones
 * replace the guessed weights with those of the file. Bones and host influences are paired by
 * their dependency nodes, since the two lists may differ in order and length. The host commands
 * work on the active selection, so several steps set it first, and the last one leaves it empty.
 * Weights are written while the host's normalising is off, and normalised once at the end.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mfndeformer.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "plugin/import/boundnodes.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"
#include "plugin/scripttext.h"
#include "plugin/skinlinks.h"

using namespace ozaplugins_200602;
using Params = OzaTavoUserParams;

/// Makes the weights of each point sum to 1, unless they sum to 0.
static void PreNormalize(BoundNodes& bones, int pointCount) {
    // The weights of one point are spread over several bones, so a first pass has to add them all
    // up before a second can divide. Weights of 1 and 3 sum to 4 and become 0.25 and 0.75. Each
    // Index is a subscript here and must lie between 0 and pointCount - 1.
    KSdkVector<double> sums(std::size_t(pointCount), 0.0);
    for (const BoundNode& bone : bones)
        for (const BoundNode::Point& point : bone.BoundPoints)
            sums[std::size_t(point.Index)] += point.Weight;
    for (BoundNode& bone : bones)
        for (BoundNode::Point& point : bone.BoundPoints)
            if (const double sum = sums[std::size_t(point.Index)]; sum != 0)
                point.Weight /= sum;
}

/// All points that any of the bones holds.
static BoundNode::Points ListPoints(const BoundNodes& bones, int pointCount) {
    // One flag per point takes care of duplicates: a point that three bones hold is listed once,
    // and the list rises by index. The weight of 1 only fills the field, as the caller asks the
    // list for a component and not for weights.
    KSdkVector<bool> isHeld(std::size_t(pointCount), false);
    for (const BoundNode& bone : bones)
        for (const BoundNode::Point& point : bone.BoundPoints)
            isHeld[std::size_t(point.Index)] = true;
    BoundNode::Points points;
    for (int i = 0; i < pointCount; ++i)
        if (isHeld[std::size_t(i)])
            points.push_back({i, 1});
    return points;
}

/// The host's own skinning, which guesses the weights. Null when it fails.
static MObject CreateSkinCluster(const MDagPath& shape, const MObject& points, const BoundNodes& bones) {
    MSelectionList selection;
    // A single bone that is no skeleton node turns this off for the whole set, and the command
    // that also accepts plain transforms is used.
    bool areJoints = true;
    for (const BoundNode& bone : bones) {
        selection.add(bone.Path);
        areJoints = areJoints && bone.Node->GetSkeleton();
    }
    selection.add(shape, points);
    // The script command finds both the bones and the points in the active selection, so nothing
    // can be made when this fails.
    if (!MGlobal::setActiveSelectionList(selection))
        return {};
    const auto names =
        Ask<MStringArray>(areJoints ? R"(newSkinCluster "-toSelectedBones -mi 5 -dr 4")"
                                    : R"(newSkinCluster "-toSkeletonAndTransforms -mi 5 -dr 4")");
    MSelectionList found;
    MObject skin;
    // A failed script gives no names. The null object returned then makes the function set in
    // BuildSmoothBinding report an error.
    if (names && names->length() > 0 && found.add((*names)[0]))
        found.getDependNode(0, skin);
    return skin;
}

using BonesByNode = HostObjectMap<const BoundNode*>;

/// Joints above the bones may have become influences, too.
static void RemoveOtherInfluences(const MFnSkinCluster& skin, const MDagPath& shape,
                                  const BonesByNode& bones) {
    MDagPathArray influences;
    skin.influenceObjects(influences);
    // All removals go into one command, which is left out when there is nothing to remove.
    MString others;
    for (const MDagPath& influence : influences)
        if (!bones.contains(influence.node()))
            others += " -ri " + QuoteText(influence.partialPathName());
    if (others.length() > 0)
        DebugCheckStatus(
            MGlobal::executeCommand("skinCluster -e" + others + " " + QuoteText(shape.partialPathName())),
            nullptr);
}

/// Takes the host's guess back on the whole shape.
static void ClearWeights(const MFnSkinCluster& skin, const MDagPath& shape, const BoundNodes& bones) {
    // Without components in the selection, skinPercent works on every point of the shape. All
    // bones are set to 0 in one statement, which needs normalizeWeights to be off: otherwise the
    // host would hand the weight taken from one bone to the others.
    MSelectionList selection;
    selection.add(shape);
    MGlobal::setActiveSelectionList(selection);
    MString statement = "skinPercent";
    for (const BoundNode& bone : bones)
        statement += " -tv " + QuoteText(bone.Path.partialPathName()) + " 0";
    DebugCheckStatus(MGlobal::executeCommand(statement + " " + QuoteText(skin.name())), nullptr);
}

/// Tells the skin where a bone stood when the geometry was bound to it.
static void SetBindMatrix(const BoundNode& bone, const MMatrix& geometry, const MPlug& bindPreMatrix) {
    // The present matrix of the shape goes into geomMatrix, so its inverse cancels it here, and
    // the shape may stand elsewhere than when it was bound. With moves along X only, a shape now
    // at 3 that was bound at 2 to a bone at 5 gives -3 + 2 - 5 = -6.
    const MMatrix matrix = geometry.inverse() * bone.GetGeometryBindMatrix() * bone.GetBindMatrix().inverse();
    OzaTavoUtility::SetPlugMatrix(bindPreMatrix, matrix[0], false);

    // The host takes the place where a joint stands now for that of its bind pose.
    MStatus status;
    // Nodes that are no joints lack this attribute, hence the status. The inverse written below is
    // the bone's bind place relative to the present shape, 6 in the example above.
    const MPlug bindPose = MFnDependencyNode(bone.Path.node()).findPlug("bindPose", &status);
    if (!bone.Node->mIsPosed && !status.error())
        OzaTavoUtility::SetPlugMatrix(bindPose, matrix.inverse()[0], false);
}

/// Gives an influence the weights of its bone.
static void SetTavoSmoothBindingTavoParameter(const OzaTavoNode& node, const MDagPath& shape,
                                              const BoundNode& bone, int influence, MFnSkinCluster& skin) {
    const HostPoints points(node, bone.BoundPoints);
    // A bone without points gives a null component, and its weights stay at the 0 that
    // ClearWeights set. The influence number is the place in influenceObjects, and the last
    // argument keeps the host from normalising.
    const MObject component = points.MakeComponent();
    if (!component.isNull())
        DebugCheckStatus(skin.setWeights(shape, component, {influence}, points.GetWeights(), false), nullptr);
}

/// Gives the influences of a new skin what the bones hold, and no others.
static void BindToBones(const OzaTavoNode& node, const MDagPath& shape, const BoundNodes& bones,
                        MFnSkinCluster& skin) {
    // The map points into the list of bones, which must not grow or move while the map is in use.
    BonesByNode bonesByNode;
    for (const BoundNode& bone : bones)
        bonesByNode[bone.Path.node()] = &bone;
    // Influences are removed before they are listed below, because removal changes their places.
    RemoveOtherInfluences(skin, shape, bonesByNode);
    ClearWeights(skin, shape, bones);

    const MMatrix geometry = shape.inclusiveMatrix();
    OzaTavoUtility::SetPlugMatrix(skin.findPlug("geomMatrix"), geometry[0], false);
    // An influence has two numbers: its place in influenceObjects, which setWeights takes, and the
    // index found here, which picks its element of bindPreMatrix. One can't stand in for the
    // other.
    const HostObjectMap<unsigned> indices = ListInfluences(skin);
    MDagPathArray influences;
    skin.influenceObjects(influences);
    for (unsigned i = 0; i < influences.length(); ++i) {
        const auto bone = bonesByNode.find(influences[i].node());
        const auto index = indices.find(influences[i].node());
        if (bone == bonesByNode.end() || index == indices.end())
            continue;
        OzaTavoProgressMeter::Activate(sgPassXofY, i + 1, influences.length());
        SetBindMatrix(*bone->second, geometry, skin.findPlug("bindPreMatrix")[index->second]);
        SetTavoSmoothBindingTavoParameter(node, shape, *bone->second, int(i), skin);
    }
}

// One warning per shape is enough, so the search ends at the first link to the shape's own parent.
// The binding goes on regardless.
void OzaTavoImport::WarnOfParentedSkin(const OzaTavoNode& node, const KSdkVector<KOzaLink*>& links) {
    for (const KOzaLink* link : links) {
        if (link->GetLink() != node.GetParent())
            continue;
        const MDagPath& bone = *static_cast<OzaTavoNode*>(link->GetLink())->GetDagPath();
        OzaTavoWarnings(*mLog, Params::kImportShowUI, "Warning: ")
            .Warn(sgImportSmallWarning,
                  {KString(sgParentedSkin) + bone.partialPathName().asChar() + sgParentedSkin_1});
        return;
    }
}

void OzaTavoImport::BuildSmoothBinding(OzaTavoNode& node, const KSdkVector<KOzaLink*>& links) {
    // The path is a copy, so extending it to the shape leaves the node's own path at the
    // transform.
    MDagPath shape = *node.GetDagPath();
    if (!shape.extendToShape())
        return;
    const int pointCount = node.GetGeometry()->GetControlPointsCount();
    BoundNodes bones = ListBoundNodes(*node.GetGeometry(), links);
    const MObject points = HostPoints(node, ListPoints(bones, pointCount)).MakeComponent();
    if (points.isNull())
        return;
    WarnOfParentedSkin(node, links);
    // This changes only the lists in memory, and has to come before BindToBones writes them to the
    // skin.
    if (Params::UserParamsRef()->GetBoolParam(Params::kImportForceWeightNormalize))
        PreNormalize(bones, pointCount);

    MStatus status;
    MFnSkinCluster skin(CreateSkinCluster(shape, points, bones), &status);
    if (status.error()) {
        *mLog += sgSkinClusterNotFound;
        return;
    }
    // While the host normalises, each weight changes those of the other bones.
    MPlug normalizeWeights = skin.findPlug("normalizeWeights");
    // It must be off before ClearWeights runs and stay off until the last bone has its weights.
    normalizeWeights.setValue(0);
    BindToBones(node, shape, bones, skin);
    normalizeWeights.setValue(1);

    // BindToBones left the whole shape selected. Selecting the held points again keeps points that
    // no bone holds, whose weights are all 0, out of the normalising.
    MSelectionList selection;
    selection.add(shape, points);
    MGlobal::setActiveSelectionList(selection);
    DebugCheckStatus(MGlobal::executeCommand("skinPercent -normalize true " + QuoteText(skin.name())),
                     nullptr);
    MGlobal::setActiveSelectionList({});
}
