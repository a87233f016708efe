/*
 * Makes the nodes of the file from the host's scene, in two passes. BuildGeometry walks the scene
 * and lets BuildNode choose a builder for each path that is to be exported; the new nodes belong
 * to mManager and keep their path. BuildHierarchy then gives them materials and looks up each
 * parent by its path, so it must run after the first pass. A parent that was left out but moves
 * its children is made at that point, as a node without content.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnattribute.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>
#include <iterator>

using namespace ozaplugins_200602;
using Params = OzaTavoUserParams;

// The walk.

MStatus OzaTavoExport::BuildGeometry() {
    MStatus status;
    MItDag iterator(MItDag::kDepthFirst, MFn::kNone, &status);
    if (status.error())
        return {MStatus::kFailure, "The nodes of the scene can't be read"};

    // Low memory ends the walk early, yet the status is still success, and the nodes made so far
    // remain. A path that can't be read costs only its own node.
    for (; !iterator.isDone() && !OzaSdkIsMemoryLow(); iterator.next()) {
        MDagPath path;
        status = iterator.getPath(path);
        if (status.error())
            status.perror("MItDag::getPath");
        else if (IsWanted(path.node()) && IsExportable(path))
            BuildNode(path, IsAddedParent(path.node()));
    }
    return MStatus::kSuccess;
}

/// Whether a joint takes back the scale of its parent.
static bool IsCompensating(const MFnDependencyNode& joint) {
    bool isWanted = false;
    // The flag alone is not enough: the parent's scale arrives through inverseScale, and without a
    // connection there is nothing to take back.
    return joint.findPlug("segmentScaleCompensate").getValue(isWanted) && isWanted &&
           joint.findPlug("inverseScale").isConnected();
}

// Makes the node for a path, or returns null if it is left out. With isForItsPlace the kind is
// ignored and the node only carries a position.
OzaTavoNode* OzaTavoExport::BuildNode(const MDagPath& path, bool isForItsPlace) {
    // The first kind that fits decides. A transform is also of the kinds of its shapes.
    static constexpr struct {
        MFn::Type Kind;
        // Null for a kind that is known but not exported. Its row is still needed, or such a node
        // would fall through to kTransform.
        OzaTavoNode* (OzaTavoExport::*Build)(const MDagPath& path);
    } kBuilders[] = {
        {MFn::kMesh, &OzaTavoExport::BuildMeshGeometry},
        {MFn::kNurbsSurface, &OzaTavoExport::ExportGeometryNurb},
        {MFn::kZelEffector, &OzaTavoExport::BuildEffectorGeometry},
        {MFn::kZelHandle, nullptr},
        {MFn::kJoint, &OzaTavoExport::BuildJointGeometry},
        {MFn::kLight, &OzaTavoExport::BuildLightGeometry},
        {MFn::kCamera, &OzaTavoExport::BuildCameraGeometry},
        {MFn::kLookAt, &OzaTavoExport::BuildPlainNode},
        {MFn::kClusterHandle, &OzaTavoExport::BuildNullGeometry},
        {MFn::kLocator, &OzaTavoExport::BuildNullGeometry},
        {MFn::kTransform, &OzaTavoExport::BuildTransformGeometry},
    };
    // A transform above a mesh fits both kMesh and kTransform and becomes a mesh, since that row
    // comes first. With kTransform at the top, every such node would end up empty.
    const auto builder = std::find_if(std::begin(kBuilders), std::end(kBuilders),
                                      [&](const auto& row) { return path.hasFn(row.Kind); });
    OzaTavoNode* node = nullptr;
    if (isForItsPlace)
        node = BuildPlainNode(path);
    else if (builder != std::end(kBuilders) && builder->Build)
        node = (this->*builder->Build)(path);
    // Builders refuse some nodes by returning null, such as cameras with reserved names.
    if (!node)
        return nullptr;

    OzaTavoProgressMeter::Activate(node->GetName());
    // The character solver's own joints are markers and take nothing back.
    const bool isCompensating = path.node().hasFn(MFn::kJoint) && !node->GetMarker() &&
                                !Params::UserParamsRef()->GetBoolParam(Params::kExportBypassRrsInheritance) &&
                                IsCompensating(MFnDependencyNode(path.node()));
    // Set for every node, whichever builder made it, so the builders need not care about
    // inheritance.
    node->SetTransformationInheritType(isCompensating ? eInheritRrs : eInheritRSrs);
    return node;
}

void OzaTavoExport::BuildHierarchy() {
    // The count is asked anew in each round, because SetTheParent may add nodes. These get their
    // own parent only when the loop reaches them.
    for (int i = 0; i < mManager->GetKOzaNodeCount() && !OzaSdkIsMemoryLow(); ++i) {
        auto& node = static_cast<OzaTavoNode&>(*mManager->GetKOzaNode(i));
        // Nodes without a host path have no place in the scene to look up and are left as they
        // are.
        if (node.GetDagPath()) {
            SetNodeGeometryMaterial(node);
            SetTheParent(node);
        }
    }
}

void OzaTavoExport::SetTheParent(OzaTavoNode& node) {
    // Each instance of a node stands below the instance that its path goes through.
    MDagPath path = *node.GetDagPath();
    OzaTavoNode* parent = nullptr;
    // The copy is shortened, not the node's own path. The matrix tested below includes everything
    // further up: if it is the identity, a child of mRoot stands in the same place and needs no
    // extra node. A skipped group that is moved by 5 units does get one.
    if (path.pop()) {
        parent = mManager->FindOzaTavoNodeFromDagPath(path);
        // What is left out itself still moves what stands below it.
        if (!parent && !path.inclusiveMatrix().isEquivalent(MMatrix()))
            parent = BuildNode(path, true);
    }
    (parent ? parent : mRoot)->AddChild(&node);
}

// Which nodes are exported.

/// Whether a look-at group turns a camera, by its whole rotation or by one angle of it.
static bool IsAimingCamera(const MDagPath& group) {
    const MFnDependencyNode node(group.node());
    for (const char* name :
         {"constraintRotate", "constraintRotateX", "constraintRotateY", "constraintRotateZ"}) {
        MPlug turned;
        if (!OzaTavoUtility::FindConstrainedPlug(node.findPlug(name), turned, false, true))
            continue;
        // The first driven name settles the answer. If it leads to something other than a camera,
        // the remaining angles are not looked at.
        MDagPath path;
        return MDagPath::getAPathTo(turned.node(), path) && path.hasFn(MFn::kCamera);
    }
    return false;
}

bool OzaTavoExport::IsExportable(const MDagPath& path) {
    // Constraints are written in their own way.
    constexpr MFn::Type kLeftOut[] = {
        MFn::kPointConstraint, MFn::kScaleConstraint,  MFn::kParentConstraint,
        MFn::kAimConstraint,   MFn::kOrientConstraint, MFn::kPoleVectorConstraint,
        MFn::kHelper,          MFn::kZelPivot,         MFn::kIkEffector,
    };
    // The walk also reaches shapes by paths of their own. They are refused here, since the builder
    // for their transform takes care of them.
    if (!path.hasFn(MFn::kTransform))
        return false;
    if (path.hasFn(MFn::kIkHandle)) {
        // A handle that something else moves has no place of its own.
        MPlug mover;
        return !OzaTavoUtility::FindConstrainedPlug(MFnDependencyNode(path.node()).findPlug("translate"),
                                                    mover, true, false);
    }
    // Has to be asked before the list, which could otherwise leave out the group and with it the
    // aim of the camera.
    if (path.hasFn(MFn::kLookAt) && IsAimingCamera(path))
        return true;
    return std::none_of(std::begin(kLeftOut), std::end(kLeftOut),
                        [&](MFn::Type kind) { return path.hasFn(kind); });
}

// What a node becomes.

OzaTavoNode* OzaTavoExport::BuildPlainNode(const MDagPath& path) {
    // Gives the node a name, its path and its visibility, but no node attribute. Unless the caller
    // sets one, AddUserProperties passes over it. The path is what lets SetTheParent find the node
    // again.
    const MFnDagNode dagNode(path);
    OzaTavoNode* node = mManager->CreateOzaTavoNode(dagNode.name().asChar(), &path);
    node->SetVisibility(GetNodeVisibility(dagNode));
    return node;
}

OzaTavoNode* OzaTavoExport::BuildNullGeometry(const MDagPath& path) {
    OzaTavoNode* node = BuildPlainNode(path);
    node->SetNodeAttribute(mManager->CreateKOzaNull());
    return node;
}

OzaTavoNode* OzaTavoExport::BuildTransformGeometry(const MDagPath& path) {
    // Imports turn some kinds of skeleton nodes into plain transforms, and note the kind.
    constexpr int kFirstSkeleton = 2, kLastSkeleton = 5;
    const int id = QmGetTarnselID(path.node());
    // Kinds 2 to 5 become skeletons and higher ones are dropped. The name is tested only below 2,
    // so a skeleton node that happens to be called like the ground plane is still exported.
    if (id > kLastSkeleton || (id < kFirstSkeleton && MFnDagNode(path).name() == "groundPlane_transform"))
        return nullptr;
    if (id < kFirstSkeleton)
        return BuildNullGeometry(path);
    OzaTavoNode* node = BuildPlainNode(path);
    WriteNodeJoint(*node);
    return node;
}

/// Whether the character solver turns a joint by itself.
static bool IsEffectorFK(const MFnDependencyNode& joint) {
    MPlugArray fed;
    // Asks for the plugs that the joint's message feeds, not for those that feed it. One that
    // belongs to an "fkjoints" attribute is enough.
    joint.findPlug("message").connectedTo(fed, false, true);
    return std::any_of(fed.begin(), fed.end(),
                       [](const MPlug& plug) { return MFnAttribute(plug.attribute()).name() == "fkjoints"; });
}

OzaTavoNode* OzaTavoExport::BuildJointGeometry(const MDagPath& path) {
    OzaTavoNode* node = BuildPlainNode(path);
    // The marker takes the place of the skeleton, and BuildNode later recognises these joints by
    // it.
    if (IsEffectorFK(MFnDependencyNode(path.node()))) {
        KOzaMarker* marker = mManager->CreateKOzaMarker();
        marker->SetType(KOzaMarker::eEffectorFK);
        node->SetNodeAttribute(marker);
    } else {
        WriteNodeJoint(*node);
    }
    return node;
}

void OzaTavoExport::WriteNodeJoint(OzaTavoNode& node) {
    // By the kind that an import noted.
    constexpr KOzaSkeleton::ESkeletonType kTypes[] = {KOzaSkeleton::eLimbNode, KOzaSkeleton::eLimbNode,
                                                      KOzaSkeleton::eRoot, KOzaSkeleton::eEffector,
                                                      KOzaSkeleton::eLimb};
    const int id = QmGetTarnselID(node.GetDagPath()->node());
    KOzaSkeleton* skeleton = mManager->CreateKOzaSkeleton();
    // The kind is the position in the table: 2 gives a root and 3 an effector. Kind 5 lies behind
    // its end and becomes a limb node, as does any negative one.
    skeleton->SetSkeletonType(id >= 0 && id < int(std::size(kTypes)) ? kTypes[id] : KOzaSkeleton::eLimbNode);
    // Reads back the type just set, so the order of the two calls matters.
    if (skeleton->GetSkeletonType() != KOzaSkeleton::eRoot)
        skeleton->SetLimbNodeSize(mJointDisplayScale);
    node.SetNodeAttribute(skeleton);
}

OzaTavoNode* OzaTavoExport::BuildEffectorGeometry(const MDagPath& path) {
    const MFnZelEffector effector(path);
    // The start values count, because the results of the two reads below are not checked.
    int look = 0;
    effector.findPlug("markerLook").getValue(look);
    float red = 0, green = 0, blue = 0, alpha = 1;
    effector.getEffColor(red, green, blue, alpha);

    KOzaMarker* marker = mManager->CreateKOzaMarker();
    marker->SetType(KOzaMarker::eEffectorIK);
    // The host's number is passed on unchanged, so it has to mean the same look in
    // KOzaMarker::ELook.
    marker->SetLook(static_cast<KOzaMarker::ELook>(look));
    marker->SetColor({red, green, blue, alpha});
    // A radius of 0.5 becomes a size of 50.
    marker->SetSize(100 * OzaTavoUtility::GetTavoDoublePlugValue(path, "radius"));
    OzaTavoNode* node = BuildPlainNode(path);
    node->SetNodeAttribute(marker);
    return node;
}

OzaTavoNode* OzaTavoExport::BuildLightGeometry(const MDagPath& path) {
    constexpr struct {
        MFn::Type Kind;
        KOzaLight::ELightType Type;
    } kTypes[] = {
        {MFn::kPointLight, KOzaLight::ePoint},
        {MFn::kDirectionalLight, KOzaLight::eInfinite},
        {MFn::kSpotLight, KOzaLight::eSpot},
    };
    // An ambient light keeps its node without a light attribute, so that its children still have
    // their parent.
    OzaTavoNode* node = BuildPlainNode(path);
    // Files have no ambient lights.
    if (path.hasFn(MFn::kAmbientLight))
        return node;

    KOzaLight* light = mManager->CreateKOzaLight();
    node->SetNodeAttribute(light);
    // The table holds the kinds that have a direct counterpart. Any other, such as an area light,
    // becomes a hidden point light: the node survives but adds no light.
    const auto type = std::find_if(std::begin(kTypes), std::end(kTypes),
                                   [&](const auto& row) { return path.hasFn(row.Kind); });
    if (type == std::end(kTypes)) {
        // It would light the scene in another way than in the host.
        light->SetLightType(KOzaLight::ePoint);
        node->SetVisibility(false);
        return node;
    }
    light->SetLightType(type->Type);
    if (type->Type == KOzaLight::eSpot)
        light->SetFileName(MFnDagNode(path).name().asChar());
    // Asked for the light itself, this replaces the visibility that BuildPlainNode has set.
    node->SetVisibility(GetNodeVisibility(MFnLight(path)));
    return node;
}

OzaTavoNode* OzaTavoExport::BuildCameraGeometry(const MDagPath& path) {
    // Tested before anything is created, so a refused camera leaves no unused object in the
    // manager.
    if (OzaTavoUtility::IsCameraNameReserved(MFnDagNode(path).name().asChar()))
        return nullptr;
    KOzaCamera* camera = mManager->CreateKOzaCamera();
    camera->SetShowAxis(true);
    camera->SetShowName(true);
    OzaTavoNode* node = BuildPlainNode(path);
    node->SetNodeAttribute(camera);
    // As for lights, the camera's own visibility replaces the one from BuildPlainNode.
    node->SetVisibility(GetNodeVisibility(MFnCamera(path)));
    return node;
}
