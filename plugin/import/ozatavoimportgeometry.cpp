/*
 * Turns the nodes of the imported file into host nodes, parents before children. The walk climbs
 * from a node to what stands above it, then CreateHostNode chooses by attribute between joint,
 * marker, mesh, surface, camera, light and plain group. mHostNodes keeps for a visited node either
 * itself or the nearest node above that the host has, and FindHostParent reads it, so children of
 * a node that was left out still find a place. Names are given without prefix and land in the
 * current namespace, so createNameSpace has to run before a node is made.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mglobal.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/constraints/kozacharacternodes.h"
#include "ozafilesdk/constraints/kozaconstraintsinglechainik.h"
#include "ozafilesdk/geometry/kozageometryconverter.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/geometryhistory.h"
#include "plugin/hostnames.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"
#include "plugin/scripttext.h"

#include <algorithm>
#include <string_view>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using Params = OzaTavoUserParams;

// The walk over the nodes.

void OzaTavoImport::ImportGeometry() {
    // With kExclusiveMerge no node is made, but the way back to the root namespace below is still
    // taken.
    if (Params::UserParamsRef()->GetImportType() != Params::kExclusiveMerge) {
        for (OzaTavoNode* node : mNodes) {
            if (OzaSdkIsMemoryLow())
                break;
            OzaTavoProgressMeter::Activate(node->GetNameWithoutNameSpacePrefix());
            ImportGeometry(node);
        }
        // Waits for the end of the loop, because a target may stand later in mNodes than its
        // camera.
        ConnectCameraTargets();
    }
    // The last node may have left its own namespace current, and later names would land in it.
    createNameSpace("", true);
}

/// Whether the host has the node without its geometry. Motion that was merged alone leaves an empty mesh, for
/// a surface a plain transform, and a locator when its file was of an old version.
static bool LacksGeometry(const OzaTavoNode& node) {
    const KOzaGeometry* geometry = node.GetGeometry();
    // mIsMatched is tested first: the path is dereferenced below, and a node that was not found
    // may have none.
    if (!node.mIsMatched || !geometry || geometry->GetControlPointsCount() == 0)
        return false;
    const bool isPlain = node.GetDagPath()->apiType() == MFn::kTransform;
    MDagPath shape = *node.GetDagPath();
    // Without a shape the transform must be childless as well, or it is a group that holds
    // something.
    if (shape.extendToShape().error())
        return isPlain && shape.childCount() == 0;
    // A shape that is connected stays: somebody needs it.
    MPlugArray used;
    // A mesh counts as empty when it has neither vertices nor steps in its history. For the
    // locator an error is the wanted answer, as getConnections reports one when nothing is
    // connected.
    return shape.hasFn(MFn::kMesh)
               ? MFnMesh(shape).numVertices() == 0 && GeometryHistory(shape.node()).GetSteps().empty()
               : isPlain && shape.hasFn(MFn::kLocator) &&
                     MFnDependencyNode(shape.node()).getConnections(used).error();
}

// Gives a found node the geometry of the file and keeps its transform. The empty shape goes, but
// the node still has its path, so CreateTransform returns the old transform and the new shape is
// made below it.
void OzaTavoImport::CompleteHostNode(OzaTavoNode& node) {
    if (MDagPath shape = *node.GetDagPath(); !shape.extendToShape().error())
        MGlobal::deleteNode(shape.node());
    // What comes with the geometry is new, too: materials, shapes and skin. Its attributes are not, and texts
    // are only given to those of found nodes.
    ImportUserProperties(node);
    // BuildMaterialInformation passes over matched nodes, so without this the new shape would get
    // no materials.
    node.mIsMatched = false;
    CreateHostNode(node);
}

// Makes the node and whatever is missing above it. A node that had its turn as somebody's ancestor
// is in mHostNodes already, so the climb ends at once and nothing is made twice.
void OzaTavoImport::ImportGeometry(OzaTavoNode* node) {
    // What stands above it comes first.
    KSdkVector<KOzaNode*> waiting;
    for (KOzaNode* each = node; each && each != mRoot && !mHostNodes.Contains(each); each = each->GetParent())
        waiting.push_back(each);
    // The list runs upwards from the node, so taking from its back goes from the top down, and the
    // entry of a parent is there before its child asks for it.
    for (; !waiting.empty(); waiting.pop_back()) {
        auto& next = static_cast<OzaTavoNode&>(*waiting.back());
        // Excluded roots get no host node, nor do single chain IK effectors when constraints are
        // wanted.
        const bool isLeftOut =
            IsExcludedOzaRoot(&next) ||
            (AreConstraintsWanted() && KOzaConstraintUtils::IsNodeSingleChainIKEffector(&next));
        if (!next.GetDagPath() && !isLeftOut)
            CreateHostNode(next);
        else if (LacksGeometry(next))
            CompleteHostNode(next);
        // If A is in the host, B is left out and C stands below B, then B takes over the entry of
        // A and C is created under A.
        mHostNodes.Set(&next, next.GetDagPath() ? &next : mHostNodes.Find(next.GetParent()));
    }
}

// A null object lets the new node stand at the top of the scene. The path needs no test here,
// because a node becomes a value in mHostNodes just when it has one.
MObject OzaTavoImport::FindHostParent(const KOzaNode& node) const {
    const OzaTavoNode* above = mHostNodes.Find(node.GetParent());
    return above ? above->GetDagPath()->node() : MObject();
}

// Namespaces.

static void RunWithText(const char* command, const KString& text) {
    MGlobal::executeCommand(command + QuoteText(text.ToChars()));
}

/// The namespaces in the current one.
static std::set<KString> AskNameSpaces() {
    MStringArray answer;
    MGlobal::executeCommand("namespaceInfo -lon", answer);
    std::set<KString> names;
    // Each has the name of its parent in front.
    for (const MString& name : answer)
        names.insert(KString(name.asChar()).Mid(KString(name.asChar()).ReverseFind(':') + 1));
    return names;
}

// Makes a namespace with its missing parents and tells whether its last part was new. For a:b it
// goes to the root, enters a and then b. With keepCurrent the host stays in b, otherwise it
// returns to the root.
bool OzaTavoImport::createNameSpace(const KString& nameSpace, bool keepCurrent) {
    // A name that is current already still goes on when keepCurrent is false, since the host must
    // be brought back to the root.
    if (mCurrentNameSpace == nameSpace && (keepCurrent || nameSpace.IsEmpty()))
        return false;
    bool isNew = false;
    // The parts below are set relative to where the host stands, so the way starts at the root.
    RunWithText("namespace -set ", ":");
    KString path;
    for (int start = 0; start < nameSpace.GetLen();) {
        const int colon = nameSpace.Find(':', start);
        const int end = colon < 0 ? nameSpace.GetLen() : colon;
        const KString part = nameSpace.Mid(start, end - start);
        start = end + 1;
        // Known names are kept by the path of their parent, which is empty for the root and :a
        // inside a. AskNameSpaces lists the current namespace, so it has to be asked before the
        // part is entered.
        const auto [known, isUnknown] = mNameSpaces.try_emplace(path);
        if (isUnknown)
            known->second = AskNameSpaces();
        // The last part decides the result: with a known and b new, a:b gives true. The insertion
        // also keeps the part from being added again later.
        isNew = known->second.insert(part).second;
        if (isNew)
            RunWithText("namespace -add ", part);
        RunWithText("namespace -set ", part);
        path += KString(":") + part;
    }
    if (!keepCurrent && !path.IsEmpty())
        RunWithText("namespace -set ", ":");
    // The early return above relies on this being where the host was left.
    mCurrentNameSpace = keepCurrent ? nameSpace : KString();
    return isNew;
}

// What a node becomes.

/// Whether the node stands where its parent does, and stays there.
static bool IsAtRest(KOzaNode& node) {
    KTime start, stop;
    // A hidden node is not at rest, since what stands below it would show once it is gone. Neither
    // is one that has animation in the current take.
    if (!node.GetVisibility() ||
        (node.GetCurrentTakeNode() && node.GetCurrentTakeNode()->GetAnimationInterval(start, stop)))
        return false;
    const auto isAll = [](const KOzaVector4& vector, double value) {
        return vector[0] == value && vector[1] == value && vector[2] == value;
    };
    // The values at time zero must be exactly 0, 0 and 1. A scale of 2, or a scale taken back from
    // the parent, would change the children if the node went.
    return isAll(node.GetLocalTFromCurrentTake(KTime(), false), 0) &&
           isAll(node.GetLocalRFromCurrentTake(KTime(), false), 0) &&
           isAll(node.GetLocalSFromCurrentTake(KTime(), false), 1) && !TakesBackScale(node);
}

/// Whether the node is a part of a character's body.
static bool IsBodyPart(const KOzaNode& node) {
    constexpr int kCharacterNode = 0;
    // One link is enough, but being the reference of a character does not count.
    for (int i = 0; i < node.GetCharacterLinkCount(); ++i) {
        KOzaCharacter* character;
        int type, index, subIndex;
        if (node.GetCharacterLink(i, &character, &type, &index, &subIndex) && type == kCharacterNode &&
            index != eCharacterReference)
            return true;
    }
    return false;
}

/// Whether the host can do without the node: it is no more than a place, and nothing moves when it goes.
static bool IsDispensable(KOzaNode& node) {
    // A node without children may go even if it is animated, because nothing follows it.
    return !node.GetNodeAttribute() && !IsBodyPart(node) && (node.GetChildCount() == 0 || IsAtRest(node));
}

/// Whether the host gets nothing new below the node: what was found there stays where it is.
static bool HoldsNothingNew(OzaTavoNode& node) {
    // The walk does not go below a matched node: what is new there hangs on the match and has no
    // need of this node. The node itself is not counted either.
    for (KOzaNodeWalk walk(&node); KOzaNode* each = walk.NextNode();)
        if (static_cast<OzaTavoNode*>(each)->mIsMatched)
            walk.SkipChildren();
        else if (each != &node && !IsDispensable(*each))
            return false;
    return true;
}

// Makes what the host needs for a node, which may be nothing. The node then stays without a path,
// and ImportGeometry hands its children to the next host node above.
void OzaTavoImport::CreateHostNode(OzaTavoNode& node) {
    const bool isMerge = Params::UserParamsRef()->GetImportType() == Params::kMerge;
    // In a merge, a root that would stand there empty is not made.
    if (isMerge && IsOzaRootNode(&node) && HoldsNothingNew(node))
        return;
    createNameSpace(GetHostNameSpace(node.GetNameWithoutNameSpacePrefix()), true);
    // Below a skeleton node, a node without attribute ends the chain. This comes before the test
    // for dispensable nodes, which would drop such an end.
    if (!node.GetNodeAttribute()) {
        if (node.GetParent() && node.GetParent()->GetSkeleton())
            return CreateSkeletonGeometry(node, KOzaSkeleton::eEffector);
        // The place of what stands below must not be lost.
        if (IsDispensable(node))
            return;
        // As a null it reaches the default case below, and GetNull holds when HoldsLookingCamera
        // asks for it.
        node.SetNodeAttribute(mManager->CreateKOzaNull());
    }

    switch (node.GetNodeAttribute()->GetAttributeType()) {
    case KOzaNodeAttribute::eMarker:
        return CreateMarkerGeometry(node);
    case KOzaNodeAttribute::eSkeleton:
        return CreateSkeletonGeometry(node, node.GetSkeleton()->GetSkeletonType());
    case KOzaNodeAttribute::eMesh:
        return CreateMeshGeometry(node);
    case KOzaNodeAttribute::eNurb:
        return CreateNurbGeometry(node);
    case KOzaNodeAttribute::ePatch:
        // The surface takes the place of the patch on the node itself, so the same node can go on
        // as a NURBS surface. If that fails, nothing is made.
        if (KOzaGeometryConverter(*mManager).ConvertPatchToNurbInPlace(&node))
            CreateNurbGeometry(node);
        return;
    case KOzaNodeAttribute::eCamera:
        return CreateCameraGeometry(node, nullptr);
    case KOzaNodeAttribute::eLight:
        return CreateLightGeometry(node);
    default:
        // A null that belongs to a character becomes a joint, so the body has no gap in its chain.
        return IsBodyPart(node) ? CreateJointGeometry(node) : CreateGroupGeometry(node);
    }
}

void OzaTavoImport::CreateMarkerGeometry(OzaTavoNode& node) {
    switch (node.GetMarker()->GetType()) {
    case KOzaMarker::eEffectorIK:
        return CreateZelEffectorGeometry(node);
    case KOzaMarker::eEffectorFK:
        return CreateJointGeometry(node);
    default:
        return CreateGroupGeometry(node);
    }
}

// Asks about direct children alone. An eRoot with just an effector or a mesh below it passes and
// becomes a null, while a single eLimb or eLimbNode makes it a joint.
bool IsRootWithoutLimbs(const KOzaNode& node) {
    const auto isOfType = [](const KOzaNode& bone, KOzaSkeleton::ESkeletonType type) {
        return bone.GetSkeleton() && bone.GetSkeleton()->GetSkeletonType() == type;
    };
    bool isPlace = isOfType(node, KOzaSkeleton::eRoot);
    for (int i = 0; isPlace && i < node.GetChildCount(); ++i)
        isPlace = !isOfType(*node.GetChild(i), KOzaSkeleton::eLimb) &&
                  !isOfType(*node.GetChild(i), KOzaSkeleton::eLimbNode);
    return isPlace;
}

// The type is handed in and not read from the node, because a node without a skeleton attribute
// comes here as eEffector.
void OzaTavoImport::CreateSkeletonGeometry(OzaTavoNode& node, int type) {
    IsRootWithoutLimbs(node) ? CreateNullGeometry(node) : CreateJointGeometry(node);

    // By skeleton type.
    constexpr int kTarnselIDs[] = {2, 4, 5, 3};
    // The path is missing when the creation above failed. A type outside the table gets no ID.
    if (node.GetDagPath() && type >= 0 && type < int(std::size(kTarnselIDs)))
        QmSetTarnselID(node.GetDagPath()->node(), kTarnselIDs[type]);
}

// Camera groups.

static bool EndsWith(const KString& name, const char* end) {
    return std::string_view(name.ToChars()).ends_with(end);
}

/// Whether the node and its children have the names that the host gives them.
static bool IsNamedCameraGroup(const KOzaNode& node) {
    constexpr char kGroup[] = "_group";
    const KString name = node.GetNameWithoutNameSpacePrefix();
    if (!EndsWith(name, kGroup))
        return false;
    // std::size counts the closing zero too, hence the minus one: shot_group loses 6 characters
    // and leaves shot.
    const KString base = name.Left(name.GetLen() - int(std::size(kGroup) - 1));
    int count = 0;
    bool hasAim = false;
    for (int i = 0; i < node.GetChildCount(); ++i) {
        const KOzaNode& child = *node.GetChild(i);
        const KString childName = child.GetNameWithoutNameSpacePrefix();
        const bool isAim = EndsWith(childName, "_aim");
        hasAim = hasAim || isAim;
        // For shot_group, a camera shot1 and a child shot_aim make 2, which is enough. Without an
        // aim, a camera and an _up child make 2 as well but do not pass.
        count += isAim + EndsWith(childName, "_up") +
                 (child.GetCamera() && std::string_view(childName.ToChars()).starts_with(base.ToChars()));
    }
    return hasAim && count >= 2;
}

/// Whether a null holds a camera with what it looks at, and nothing else.
static bool HoldsLookingCamera(const KOzaNode& node) {
    // The camera, its target and its up target.
    constexpr int kMostChildren = 3;
    const int count = node.GetChildCount();
    if (!node.GetNull() || count > kMostChildren)
        return false;
    const KOzaNode* camera = nullptr;
    // Of several cameras with targets the last one is taken, and another one then fails the test
    // below unless it is what that camera looks at.
    for (int i = 0; i < count; ++i)
        if (node.GetChild(i)->GetCamera() && node.GetChild(i)->GetTarget())
            camera = node.GetChild(i);
    for (int i = 0; i < count && camera; ++i) {
        const KOzaNode* child = node.GetChild(i);
        if (child != camera && child != camera->GetTarget() && child != camera->GetTargetUp())
            return false;
    }
    return camera;
}

bool IsCameraGroup(const KOzaNode* node) {
    return node && (IsNamedCameraGroup(*node) || HoldsLookingCamera(*node));
}

void OzaTavoImport::CreateGroupGeometry(OzaTavoNode& node) {
    // The host makes the group with its camera.
    const bool isGroup = !IsOzaRootNode(&node) && IsCameraGroup(&node);
    // The first camera that has a target and no host node yet takes this node along as its group.
    // If there is none, as when the names alone fit, the node becomes a plain null.
    for (int i = 0; isGroup && i < node.GetChildCount(); ++i) {
        auto& child = static_cast<OzaTavoNode&>(*node.GetChild(i));
        if (child.GetCamera() && child.GetTarget() && !child.GetDagPath())
            return CreateCameraGeometry(child, &node);
    }
    CreateNullGeometry(node);
}

// Plain nodes.

/// Connects a new joint with the scale that it takes back.
static void SetScaleCompensation(const OzaTavoNode& node, const MFnDependencyNode& joint) {
    ETransformInheritType inheritType;
    node.GetTransformationInheritType(inheritType);
    const auto* parent = static_cast<const OzaTavoNode*>(node.GetParent());
    MDGModifier modifier;
    // The scale comes from the direct parent in the file, not from FindHostParent. If the host
    // doesn't have that parent, inverseScale stays unconnected.
    if (inheritType >= eInheritRrs && parent && parent->GetDagPath() &&
        OzaTavoUtility::ConnectDepNode_DepNode(modifier, MFnDependencyNode(parent->GetDagPath()->node()),
                                               "scale", joint, "inverseScale"))
        modifier.doIt();
    // Set in both cases, so other inherit types switch the compensation off instead of keeping the
    // host's default.
    joint.findPlug("segmentScaleCompensate").setValue(inheritType >= eInheritRrs);
}

// Returns the transform of the node and makes it when there is none. After a failure the object is
// null, so callers must test it before they put a shape below.
MObject OzaTavoImport::CreateTransform(OzaTavoNode& node, const char* type, const char* error) {
    // This is the way of nodes from CompleteHostNode: they keep their name, parent and attributes.
    if (node.GetDagPath())
        return node.GetDagPath()->node();
    MStatus status;
    MFnDagNode hostNode;
    const MObject object = hostNode.create(type, FindHostParent(node), &status);
    if (status.error()) {
        status.perror(error);
        return {};
    }
    TakeHostNode(node, object);
    // The object is asked because the type can be a joint for other callers than
    // CreateJointGeometry, too.
    if (object.hasFn(MFn::kJoint))
        SetScaleCompensation(node, MFnDependencyNode(object));
    return object;
}

// Ties a new host node to the node of the file. Without a path the node counts as not made, and
// its children go to the next host node above.
void OzaTavoImport::TakeHostNode(OzaTavoNode& node, const MObject& object) {
    MFnTransform transform(object);
    transform.setName(node.GetNameWithoutNameSpacePrefix().ToChars());
    MDagPath path;
    if (transform.getPath(path).error())
        return;
    node.SetDagPath(&path);
    AddUserProperties(transform, node);
}

void OzaTavoImport::CreateNullGeometry(OzaTavoNode& node) {
    if (node.GetNameWithoutNameSpacePrefix() == "RootNode")
        return;
    const MObject transform = CreateTransform(node, GetTransformType(node), "Cannot create Null");
    // A joint is drawn by itself, while a bare transform needs the locator to be seen.
    if (!transform.isNull() && !transform.hasFn(MFn::kJoint))
        CreateShape(node, "locator", transform);
}

MObject OzaTavoImport::CreateShape(const OzaTavoNode& node, const char* type, const MObject& transform) {
    const MObject shape = MFnDagNode().create(type, transform);
    NameShape(node, shape);
    return shape;
}

// A node wheel gets the shape wheelShape.
void OzaTavoImport::NameShape(const OzaTavoNode& node, const MObject& shape) {
    MFnDependencyNode(shape).setName((node.GetNameWithoutNameSpacePrefix() + "Shape").ToChars());
}

// A joint needs no shape, so the transform is all there is to make.
void OzaTavoImport::CreateJointGeometry(OzaTavoNode& node) {
    CreateTransform(node, "joint", "Cannot create Ik joint");
}

void OzaTavoImport::CreateZelEffectorGeometry(OzaTavoNode& node) {
    CreateTransform(node, "zelEffector", "Cannot create ZEL Effector");
}
