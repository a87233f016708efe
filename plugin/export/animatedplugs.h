#pragma once

#include "host/api/mfnnode.h"
#include "kbaselib/ksdkvector.h"
#include "plugin/hostobjectmap.h"

#include <unordered_set>

/// Tells what moves in the host as time goes by, however many connections, constraints and IK chains stand
/// between it and the curves that begin it. The scene is followed once, when this is made.
class AnimatedPlugs {
public:
    AnimatedPlugs();

    /// For plugs that something drives. IK drives the "rotate" of its joints.
    bool Contains(const MPlug& plug) const { return mPlugs.count(plug) > 0; }

private:
    struct PlugHash {
        std::size_t operator()(const MPlug& plug) const {
            return (plug.node().hashCode() * 31 + plug.attribute().hashCode()) * 31 + plug.logicalIndex();
        }
    };

    void ListChains();
    void MarkAnimated(const MPlug& plug);
    void MarkWhatIsFedBy(const MPlug& plug);
    void FollowThroughNode(const MPlug& plug);
    template <typename IsWanted> void QueueConnected(const MObject& node, IsWanted isWanted);
    void Move(const MObject& root);

    std::unordered_set<MPlug, PlugHash, std::equal_to<MPlug>, ozaplugins_200602::KSdkAllocator<MPlug>> mPlugs;
    /// What changes, and has not been followed yet.
    ozaplugins_200602::KSdkVector<MPlug> mWaiting;
    /// The nodes all of whose outputs change.
    HostObjectMap<bool> mChanged;
    /// Those that move in the world, and whether what is above them does.
    HostObjectMap<bool> mMoved;
    /// The joints that turn when a node moves: an IK handle, or the joint where its chain starts.
    HostObjectMap<MObjectArray> mChains;
};

/// The joints that an IK handle turns, from the last one up. None when it has no chain or leaves it alone.
MObjectArray GetTurnedJoints(const MObject& ikHandle);
