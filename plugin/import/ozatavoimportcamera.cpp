/*
 * Builds the host's lights and cameras, and ties cameras to what they look at. A light is a
 * transform with a shape, while a camera comes from a host command, which may add a group and
 * locators. Since the nodes looked at may not exist yet, the locators wait in mCameraTargets.
 * ConnectCameraTargets must therefore run after the cameras are made: each locator either becomes
 * the target's host node or hands its connections to the one that exists.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mglobal.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "plugin/hostnames.h"

#include <initializer_list>

using namespace ozaplugins_200602;

// Lights.

void OzaTavoImport::CreateLightGeometry(OzaTavoNode& node) {
    // Indexed by the SDK's light type, so the order counts: 2 gives a spot light.
    constexpr const char* kTypes[] = {"pointLight", "directionalLight", "spotLight"};
    const auto type = std::size_t(node.GetLight()->GetLightType());
    // A negative type has become a huge index and stops here as well. Leaving before the transform
    // is made keeps an empty one out of the scene.
    if (type >= std::size(kTypes))
        return;
    const MObject transform = CreateTransform(node, "transform", "Cannot create Light");
    if (transform.isNull())
        return;
    const MObject shape = CreateShape(node, kTypes[type], transform);
    node.SetShapeObject(&shape);
}

// Cameras. The host makes one that looks at something in a group, with locators for what it looks at and for
// what is up.

static void SetLens(const KOzaCamera& camera, MFnCamera shape) {
    // These values stand when the node has no current take. Otherwise ImportAnimationCamera sets
    // the lens again.
    shape.setLensSqueezeRatio(camera.GetSqueezeRatio());
    shape.setManualClippingPlanes(true);
    shape.setNearClippingPlane(camera.GetNearPlane());
    shape.setFarClippingPlane(camera.GetFarPlane());
    shape.setFocalLength(camera.GetDefaultFocalLength());
    shape.setIsOrtho(camera.GetProjectionType() == KOzaCamera::eOrthographic);
}

// A null parent stands for the top of the host's scene.
static MStatus Reparent(const MObject& node, const MObject& parent) {
    MDagModifier modifier;
    modifier.reparentNode(node, parent);
    return modifier.doIt();
}

/// Makes a camera with as many nodes as that, of which the others tell it what to look at and what is up.
/// These are selected then.
static MSelectionList MakeHostCamera(int nodeCount) {
    const MString command =
        MString("camera -centerOfInterest 5 -focalLength 35 -lensSqueezeRatio 1 "
                "-cameraScale 1 -horizontalFilmAperture 1.41732 -horizontalFilmOffset 0 "
                "-verticalFilmAperture 0.94488 -verticalFilmOffset 0 -filmFit Horizontal "
                "-overscan 1 -motionBlur 0 -shutterAngle 144 -nearClipPlane 0.01 -farClipPlane 1000 "
                "-orthographic 0 -orthographicWidth 30; "
                "objectMoveCommand; cameraMakeNode ") +
        nodeCount + " \"\"";
    // Stays empty when the command fails. CreateCameraGeometry then finds no camera and leaves the
    // node without one.
    MSelectionList made;
    if (MGlobal::executeCommand(command, true))
        MGlobal::getActiveSelectionList(made);
    return made;
}

void OzaTavoImport::CreateCameraGeometry(OzaTavoNode& node, OzaTavoNode* group) {
    // An up node counts only beside a target: without a target a single node is made.
    const MSelectionList made = MakeHostCamera(!node.GetTarget() ? 1 : node.GetTargetUp() ? 3 : 2);
    const bool hasTarget = made.length() > 1;
    MObject camera;
    made.getDependNode(0, camera);
    MStatus status;
    const MObject shape = camera.isNull() ? camera : MFnDagNode(camera).child(0);
    const MFnCamera lens(shape, &status);
    if (status.error())
        return;
    SetLens(*node.GetCamera(), lens);
    node.SetShapeObject(&shape);

    // It gets to its place before its name, since only siblings need different ones.
    const MObject top = hasTarget ? MFnDagNode(camera).parent(0) : camera;
    // The file's group stands between the camera and the rest, so the place of the group decides.
    // What is moved is the top node, which takes the camera along.
    const MObject parent = FindHostParent(group ? *group : node);
    if (!parent.isNull())
        Reparent(top, parent);
    if (group)
        TakeHostNode(*group, top);
    else if (hasTarget)
        MFnDependencyNode(top).setName((node.GetNameWithoutNameSpacePrefix() + "_group").ToChars());
    TakeHostNode(node, camera);
    NameShape(node, shape);

    // What it looks at may not be there yet.
    if (!hasTarget)
        return;
    CameraTargets targets{&node, {}, {}};
    // The camera comes first and the aim last. Of three nodes, 1 is the up locator and 2 the aim;
    // of two, 1 is the aim.
    made.getDependNode(made.length() - 1, targets.Aim);
    if (made.length() > 2)
        made.getDependNode(1, targets.Up);
    mCameraTargets.push_back(targets);
}

// What cameras look at.

/// Lets a node feed what the locator feeds by these attributes, and deletes the locator.
static MStatus ReplaceLocator(const MObject& locator, const MObject& node,
                              std::initializer_list<const char*> attributes) {
    MDGModifier modifier;
    for (const char* attribute : attributes) {
        MPlug from = MFnDependencyNode(locator).findPlug(attribute);
        MPlug to = MFnDependencyNode(node).findPlug(attribute);
        if (from.isArray()) {
            // Connections of an array hang on its elements: the first connected one is read, and
            // element 0 of the new node takes over.
            from = from.connectionByPhysicalIndex(0);
            to = to.elementByLogicalIndex(0);
        }
        MPlugArray fed;
        from.connectedTo(fed, false, true);
        for (const MPlug& destination : fed) {
            // An input takes one source, so the old connection goes before the new one comes.
            modifier.disconnect(from, destination);
            modifier.connect(to, destination);
        }
    }
    const MStatus status = modifier.doIt();
    // The locator goes only once the new connections stand, because deleting it earlier would lose
    // the list of what it feeds. After a failure it stays.
    return status.error() ? status : MGlobal::deleteNode(locator);
}

static MStatus UpdateCameraAim(const MObject& aimLocator, const MObject& target) {
    return ReplaceLocator(aimLocator, target, {"tx", "ty", "tz", "rp", "rpt", "pm"});
}

static MStatus UpdateCameraUp(const MObject& upLocator, const MObject& upNode) {
    constexpr int kObjectUp = 1;
    // Looked up first, since the locator is gone after the replacement.
    const MObject group = MFnDagNode(upLocator).parent(0);
    const MStatus status = ReplaceLocator(upLocator, upNode, {"wm"});
    return status.error() ? status : MFnDependencyNode(group).findPlug("worldUpType").setValue(kObjectUp);
}

bool OzaTavoImport::TakeLocator(OzaTavoNode& target, const MObject& locator) {
    // The locator's place depends on the parent's host node, so that is built first.
    if (target.GetParent() != mRoot)
        ImportGeometry(static_cast<OzaTavoNode*>(target.GetParent()));
    // A target with a host node of its own, or with an attribute other than a null, can't become a
    // locator. One without any attribute can.
    if (target.GetDagPath() || (target.GetNodeAttribute() && !target.GetNull()))
        return false;
    const MObject parent = FindHostParent(target);
    if (!(MFnDagNode(locator).parent(0) == parent))
        Reparent(locator, parent);
    // TakeHostNode gives the name, so the namespace has to be current by then.
    createNameSpace(GetHostNameSpace(target.GetNameWithoutNameSpacePrefix()), true);
    TakeHostNode(target, locator);
    // Entered as a node with its own host node, so that it counts as built.
    mHostNodes.Set(&target, &target);
    return true;
}

void OzaTavoImport::ConnectCameraTargets() {
    const auto connect = [this](KOzaNode* node, const MObject& locator, auto update) {
        auto* target = static_cast<OzaTavoNode*>(node);
        // The order of the tests matters: a camera without an up node has a null locator and a
        // null target, which must not be reached. A target that the host has no node for leaves
        // the locator in use.
        if (locator.isNull() || TakeLocator(*target, locator) || !target->GetDagPath())
            return;
        const MObject hostNode = target->GetDagPath()->node();
        update(locator, hostNode);
        // Beside the locator, which has its name, it got another one.
        if (target->mIsMatched)
            return;
        const KString name = target->GetNameWithoutNameSpacePrefix();
        createNameSpace(GetHostNameSpace(name), true);
        // The name is free only after the update has deleted the locator.
        MFnDependencyNode(hostNode).setName(name.ToChars());
    };
    for (const CameraTargets& targets : mCameraTargets) {
        connect(targets.Camera->GetTarget(), targets.Aim, UpdateCameraAim);
        connect(targets.Camera->GetTargetUp(), targets.Up, UpdateCameraUp);
    }
    // Each locator is dealt with once; a second call must not meet those that were deleted.
    mCameraTargets.clear();

    // A camera that was there already makes no locators.
    for (const OzaTavoNode* node : mNodes)
        if (node->mIsMatched && node->GetCamera())
            for (KOzaNode* target : {node->GetTarget(), node->GetTargetUp()})
                if (target)
                    ImportGeometry(static_cast<OzaTavoNode*>(target));
}
