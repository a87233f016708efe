/*
 * Turns the links of imported geometries into deformers of the host. BindSkins brings the scene
 * into its bind poses and walks the node tree; the links of a geometry are sorted into weighted,
 * rigid and smooth ones, and each group goes to its own builder. Links that are ignored, or whose
 * node has no counterpart in the host, end in a warning instead. Geometries can share a cluster
 * through mHostNodeName, which MakeCluster writes and FindCluster reads, so what one geometry
 * leaves there matters to the next.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mfnset.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/import/boundnodes.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"
#include "plugin/scripttext.h"
#include "plugin/skinlinks.h"
#include "plugin/temporaryhostchanges.h"

using namespace ozaplugins_200602;
using Params = OzaTavoUserParams;

// What becomes of links.

enum ELinkGroup : int { eWeighted, eRigid, eSmooth, eIgnored, eNoGroup };

// Additive links become clusters or rigid skins, those of other modes smooth skins. A hint in the
// link's user data outranks the guess from the scene: with one, only kRigidCluster gives eRigid;
// without one, a link is rigid when its node is joint-like or a child of the associate model.
static ELinkGroup FindGroup(const KOzaLink& link) {
    const KOzaNode* node = link.GetLink();
    if (!node)
        return eNoGroup;
    // With the option off, any node counts as a joint, and eIgnored cannot come up.
    const bool isJointLike =
        !Params::UserParamsRef()->GetBoolParam(Params::kImportDeformNullsAsJoints) || node->GetSkeleton();
    if (link.GetLinkMode() != KOzaLink::eAdditive)
        return isJointLike ? eSmooth : eIgnored;

    const KString hint = link.GetUserData(kClusterHint);
    // Unlike eIgnored, eNoGroup leads to no warning.
    if (hint == kCompensationCluster)
        return eNoGroup;
    const bool isParented = link.GetAssociateModel() && node->GetParent() == link.GetAssociateModel();
    const bool isRigid = hint.IsEmpty() ? isParented || isJointLike : hint == kRigidCluster;
    return isRigid ? eRigid : eWeighted;
}

static bool HasHostNode(const KOzaNode& node) {
    const MDagPath* path = static_cast<const OzaTavoNode&>(node).GetDagPath();
    return path && path->isValid();
}

void OzaTavoImport::BindSkins() {
    if (mManager->GetKOzaLinkCount() == 0)
        return;
    // Declared out here so that it lives until the skins are built.
    TemporaryHostChanges changes;
    GoToBindPoses(changes);
    BuildClusterInformation(mRoot);
}

void OzaTavoImport::BuildClusterInformation(KOzaNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
        // Geometries that the walk has not reached by then stay without skins.
        if (OzaSdkIsMemoryLow())
            return;
        // What was there before keeps its skin.
        auto& bound = static_cast<OzaTavoNode&>(*node);
        if (node->GetGeometry() && !bound.mIsMatched && HasHostNode(*node))
            BuildClusterInformation(bound);
    }
}

void OzaTavoImport::BuildClusterInformation(OzaTavoNode& node) {
    OzaTavoProgressMeter::Activate(node.GetNameWithoutNameSpacePrefix());
    const KOzaGeometry& geometry = *node.GetGeometry();
    // The enumerators before eIgnored serve as indexes here, so a new group that is to be built
    // must go before it in ELinkGroup.
    KSdkVector<KOzaLink*> groups[eIgnored];
    KSdkVector<KString> ignored, missing;
    for (int i = 0; i < geometry.GetLinkCount(); ++i) {
        KOzaLink* link = geometry.GetLink(i);
        const ELinkGroup group = FindGroup(*link);
        if (group == eNoGroup)
            continue;
        // GetLink can be used without a check from here on, because FindGroup puts links without a
        // node into eNoGroup.
        if (group == eIgnored)
            ignored.push_back(link->GetLink()->GetNameWithoutNameSpacePrefix());
        else if (!HasHostNode(*link->GetLink()))
            missing.push_back(link->GetLink()->GetNameWithoutNameSpacePrefix());
        else
            groups[group].push_back(link);
    }

    BuildWeightedDeformers(node, groups[eWeighted]);
    BuildRigidBinding(node, groups[eRigid]);
    BuildSmoothBinding(node, groups[eSmooth]);
    if (!ignored.empty())
        WarnOfNames(sgImportSmallError, {sgIgnoredLinks}, ignored, {sgIgnoredLinks_1});
    if (!missing.empty())
        WarnOfNames(sgImportSmallError, {sgMissingLinks}, missing, {sgIgnoredLinks_1});
}

// Rigid binding: the host finds the bone of each point.

void OzaTavoImport::BuildRigidBinding(OzaTavoNode& node, const KSdkVector<KOzaLink*>& links) {
    if (links.empty())
        return;
    // The script command takes its input from the active selection, so bones and points are
    // collected in one list and made active together.
    MSelectionList selection;
    for (const BoundNode& bone : ListBoundNodes(*node.GetGeometry(), links))
        selection.add(bone.Path);
    // Meshes that are selected as a whole may be bones.
    const MString points = node.GetNurb() ? ".cv[*][*]" : ".vtx[*]";
    if (selection.add(node.GetDagPath()->partialPathName() + points) &&
        MGlobal::setActiveSelectionList(selection))
        DebugCheckStatus(MGlobal::executeCommand(R"(newBindSkin "-byClosestPoint -toSelectedBones")"),
                         nullptr);
    // Also runs when the binding was not tried, so that no bones stay selected.
    MGlobal::setActiveSelectionList({});
}

// Weighted clusters.

/// A cluster moves several geometries when they were bound to its handle at the same place.
static MObject FindCluster(const BoundNode& handle) {
    MSelectionList found;
    MObject cluster;
    KOzaMatrix matrix;
    // The tests run in order and stop at the first that fails: a cluster was recorded, it still
    // exists, and its bindPreMatrix is the inverse of this handle's bind matrix within 1e-6.
    // Otherwise a null object tells the caller to make a new cluster.
    const bool isSame =
        handle.Node->mHostNodeName.length() > 0 && found.add(handle.Node->mHostNodeName) &&
        found.getDependNode(0, cluster) &&
        OzaTavoUtility::GetPlugMatrix(MFnDependencyNode(cluster).findPlug("bindPreMatrix"), matrix) &&
        MMatrix(matrix).isEquivalent(handle.GetBindMatrix().inverse(), 1e-6);
    return isSame ? cluster : MObject();
}

static MObject MakeCluster(const BoundNode& handle) {
    const bool isRelative = handle.Link->GetUserData(kClusterHint) == kRelativeCluster;
    const MString path = QuoteText(handle.Path.partialPathName());
    const auto names =
        Ask<MStringArray>("cluster -n " + QuoteText(MFnDependencyNode(handle.Path.node()).name()) +
                          (isRelative ? " -rel" : "") + " -bf -bs 1.0 -wn " + path + " " + path);
    MSelectionList found;
    MObject cluster;
    // The host may change the name that was asked for, so the node is looked up by the first name
    // in the answer.
    if (!names || names->length() == 0 || !found.add((*names)[0]) || !found.getDependNode(0, cluster)) {
        MStatus(MStatus::kFailure).perror("Cannot create the cluster.");
        return {};
    }
    // Replaces the name of an earlier cluster of this node, so FindCluster compares with the
    // latest one.
    handle.Node->mHostNodeName = (*names)[0];
    OzaTavoUtility::SetPlugMatrix(MFnDependencyNode(cluster).findPlug("bindPreMatrix"),
                                  handle.GetBindMatrix().inverse()[0], false);
    return cluster;
}

void OzaTavoImport::BuildWeightedDeformers(OzaTavoNode& node, const KSdkVector<KOzaLink*>& links) {
    MDagPath shape = *node.GetDagPath();
    if (!shape.extendToShape())
        return;
    for (const BoundNode& handle : ListBoundNodes(*node.GetGeometry(), links)) {
        const HostPoints points(node, handle.BoundPoints);
        const MObject component = points.MakeComponent();
        const MObject known = FindCluster(handle);
        const MObject cluster = known.isNull() ? MakeCluster(handle) : known;
        if (cluster.isNull() || component.isNull())
            continue;
        // Points have to be members of the deformer's set before they can have weights, which is
        // why the weights wait for the status.
        const MStatus status = MFnSet(FindDeformerSet(cluster)).addMember(shape, component);
        DebugCheckStatus(status, "Cannot add deformed vertex in Cluster deformation list.");
        if (!status.error())
            points.SetClusterWeights(MFnDependencyNode(cluster).name());
    }
}
