/*
 * Finds the plugs that change over time by following connections outward from the moving animation
 * curves. mWaiting holds the plugs still to be followed; each marks what it feeds, then passes the
 * change on through its node. A transform that moves takes its children and IK chains along, which
 * may queue more plugs. The chains must be listed before the first plug is followed, because Move
 * looks them up. What was marked or moved is remembered, so loops in the scene come to an end.
 */
#include "plugin/export/animatedplugs.h"

#include "host/api/mfnanimcurve.h"
#include "host/api/mfnattribute.h"
#include "host/api/miterators.h"

#include <algorithm>
#include <iterator>
#include <string_view>

/// Whether the time drives the curve, and it has other values at other times.
static bool IsMoving(const MFnAnimCurve& curve) {
    // Keys of 5, 5 and 7 stop the search at key 2 of 3, so the curve moves; 5, 5 and 5 run to the
    // end. With one key or none, no value is compared.
    const unsigned count = curve.numKeys();
    unsigned key = 1;
    while (key < count && curve.value(key) == curve.value(0))
        ++key;
    return key < count && !curve.findPlug("input").isConnected();
}

AnimatedPlugs::AnimatedPlugs() {
    ListChains();
    for (MItDependencyNodes iterator(MFn::kAnimCurve); !iterator.isDone(); iterator.next())
        if (const MFnAnimCurve curve(iterator.thisNode()); IsMoving(curve))
            mWaiting.push_back(curve.findPlug("output"));
    while (!mWaiting.empty()) {
        const MPlug plug = mWaiting.back();
        mWaiting.pop_back();
        MarkWhatIsFedBy(plug);
        FollowThroughNode(plug);
    }
}

// Connections.

void AnimatedPlugs::MarkAnimated(const MPlug& plug) {
    if (mPlugs.insert(plug).second)
        mWaiting.push_back(plug);
}

void AnimatedPlugs::MarkWhatIsFedBy(const MPlug& plug) {
    const auto follow = [this](const MPlug& source) {
        MPlugArray fed;
        // The flags ask for what the plug feeds, not for its own source. Message connections carry
        // no value, so no change passes along them.
        source.connectedTo(fed, false, true);
        for (const MPlug& each : fed)
            if (!each.attribute().hasFn(MFn::kMessageAttribute))
                MarkAnimated(each);
    };
    // A compound changes with its children, and they with it.
    for (unsigned i = 0; i < plug.numChildren(); ++i)
        follow(plug.child(i));
    // Begins with the plug itself and climbs until there is no parent: from translateX to
    // translate.
    MStatus status;
    for (MPlug each = plug; !status.error(); each = each.parent(&status))
        follow(each);
}

void AnimatedPlugs::FollowThroughNode(const MPlug& plug) {
    const MObject node = plug.node();
    // What the plug feeds directly is already marked; going on would queue all that is connected
    // to the node.
    if (node.hasFn(MFn::kCharacter))
        return;
    // The attributes of a transform change one by one. Other nodes work out all that they hand on from all
    // that they get.
    if (!node.hasFn(MFn::kTransform) || node.hasFn(MFn::kConstraint)) {
        if (mChanged.try_emplace(node, true).second)
            QueueConnected(node, [](const MPlug&) { return true; });
        return;
    }
    const MObject attribute = plug.attribute();
    // Attributes added by users and "visibility" don't place the transform, so they move nothing
    // below it.
    const bool isUsers =
        MFnDependencyNode(node).attributeClass(attribute) == MFnDependencyNode::kLocalDynamicAttr;
    if (!isUsers && !(MFnAttribute(attribute).name() == "visibility"))
        Move(node);
}

template <typename IsWanted> void AnimatedPlugs::QueueConnected(const MObject& node, IsWanted isWanted) {
    MPlugArray connected;
    MFnDependencyNode(node).getConnections(connected);
    // Queued but not marked: a connection to a changing node doesn't prove that the plug is
    // driven, and Contains must not report it.
    std::copy_if(connected.begin(), connected.end(), std::back_inserter(mWaiting), isWanted);
}

// The hierarchy, and IK.

void AnimatedPlugs::Move(const MObject& root) {
    MObjectArray waiting{root};
    while (waiting.length() > 0) {
        const MObject node = waiting[waiting.length() - 1];
        waiting.remove(waiting.length() - 1);
        const bool isMovedByParent = !(node == root);
        const auto [moved, isNew] = mMoved.try_emplace(node, isMovedByParent);
        // A hand turned by itself is entered with false. When the arm above moves later, the hand
        // comes by again with true and goes on, since its parent matrices now change too. Any
        // further visit ends here.
        if (!isNew && (moved->second || !isMovedByParent))
            continue;
        moved->second = isMovedByParent;
        QueueConnected(node, [&](const MPlug& plug) {
            const MString name = MFnAttribute(plug.attribute()).name();
            return plug.attribute().hasFn(MFn::kMatrixAttribute) &&
                   (isMovedByParent || !std::string_view(name.asChar()).starts_with("parent"));
        });
        // The first visit has already turned the chains and sent the children on as moved by their
        // parent.
        if (!isNew)
            continue;
        if (const auto chain = mChains.find(node); chain != mChains.end())
            for (const MObject& joint : chain->second)
                MarkAnimated(MFnDependencyNode(joint).findPlug("rotate"));
        const MFnDagNode dagNode(node);
        for (unsigned i = 0; i < dagNode.childCount(); ++i)
            waiting.append(dagNode.child(i));
    }
}

void AnimatedPlugs::ListChains() {
    for (MItDependencyNodes iterator(MFn::kIkHandle); !iterator.isDone(); iterator.next()) {
        const MObject handle = iterator.thisNode();
        const MObjectArray joints = GetTurnedJoints(handle);
        if (joints.length() == 0)
            continue;
        mChains[handle] = joints;
        // Several chains may start at one joint.
        for (const MObject& joint : joints)
            mChains[joints[joints.length() - 1]].append(joint);
    }
}

MObjectArray GetTurnedJoints(const MObject& ikHandle) {
    const MFnIkHandle handle(ikHandle);
    // A blend of 0 counts as off only when nothing is connected to it, as a driven one may rise
    // later.
    const MPlug blend = handle.findPlug("ikBlend");
    double amount = 1;
    blend.getValue(amount);
    MDagPath start, path;
    if ((amount == 0 && !blend.isConnected()) || handle.getStartJoint(start).error() ||
        handle.getEffector(path).error())
        return {};
    // The effector stands beside the end of the chain, which is not turned.
    MObjectArray joints;
    // For an effector at shoulder|elbow|effector this collects elbow, then shoulder, and stops at
    // the start joint.
    while (path.pop() && path.length() > 0) {
        joints.append(path.node());
        if (path.node() == start.node())
            return joints;
    }
    // The start joint isn't above the effector, so the joints collected so far are dropped.
    return {};
}
