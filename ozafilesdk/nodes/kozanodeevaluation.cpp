/*
 * Works out the transforms of nodes in two ways. Takes are evaluated at a time, null meaning the
 * default take, and the results stay in a cache for each kind until it is reset. States are values
 * that callers set and mark with an id: locals are composed into globals, or globals split into
 * locals, where the id differs. Both ways share the climb to the nearest known parent and the
 * arithmetic of ComposeGlobal. Local states can be filled from a take and written back to it.
 */
#include "kbaselib/kgeometry.h"
#include "kfcurve/kfcurvenode.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

#include <algorithm>
#include <utility>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

template <typename T> T& GetOrMake(T*& record) {
    if (!record)
        record = new T;
    return *record;
}

KgeSVector ToScaling(const KOzaVector4& S) { return {S[0], S[1], S[2]}; }

/// Calls an operation that others hear of, who may then destroy nodes: with the top node and, with recursive,
/// all below it that still exist.
template <typename Operation> void ForEachNode(KOzaNode* top, bool recursive, Operation operation) {
    // Keeps property handlers instead of nodes, and gathers them before the first call, since a
    // walk could not go on from a destroyed node. Each is turned back into its node just before
    // its turn; null is passed over.
    KArrayTemplate<KPlug*> handlers;
    for (KOzaNodeWalk walk(top); KOzaNode* node = walk.NextNode();) {
        handlers.Add(node->GetPropertyHandler());
        if (!recursive)
            break;
    }
    KPlugListWatch watch(handlers);
    for (int i = 0; i < handlers.GetCount(); ++i) {
        if (auto* node = GetKOzaObjectOf<KOzaNode>(handlers[i]))
            operation(*node);
    }
}

} // namespace

// What is kept.

void KOzaNode::KOzaTRSCache::Reset() {
    for (KLocal& local : mLocal) {
        local.mIsValid = false;
        local.mKey = 0;
    }
    ForgetGlobal();
}

// Marks the global result as one for this time and notes the parent cache that it was composed
// from. Caches below one parent form a doubly linked list from mFirstBelow; a cache is in one list
// at most, so it leaves the old one first.
void KOzaNode::KOzaTRSCache::SetGlobalFor(const KTime* time, KOzaTRSCache* above) {
    mGlobal.SetFor(time);
    if (above == mAbove)
        return;
    LeaveAbove();
    if (!above)
        return;
    mAbove = above;
    mNext = std::exchange(above->mFirstBelow, this);
    if (mNext)
        mNext->mPrevious = this;
}

void KOzaNode::KOzaTRSCache::LeaveAbove() {
    if (!mAbove)
        return;
    (mPrevious ? mPrevious->mNext : mAbove->mFirstBelow) = mNext;
    if (mNext)
        mNext->mPrevious = mPrevious;
    mAbove = mPrevious = mNext = nullptr;
}

// Drops this result and all that were composed from it, without recursion. It goes down to a cache
// with none below, unlinks it and returns to the parent, whose mFirstBelow is then the next one.
// With B and C below A, the visits are A, B, A, C, A; at the last one the list is empty and A
// itself goes.
void KOzaNode::KOzaTRSCache::ForgetGlobal() {
    // From the lowest ones up.
    for (KOzaTRSCache* cache = this; cache;) {
        if (cache->mFirstBelow) {
            cache = cache->mFirstBelow;
            continue;
        }
        KOzaTRSCache* above = cache == this ? nullptr : cache->mAbove;
        cache->LeaveAbove();
        cache->mGlobal.mIsValid = false;
        cache = above;
    }
}

void KOzaNode::ResetTakeCaches() {
    for (KOzaTRSCache* cache : {mCurrentTakeCache, mDefaultTakeCache}) {
        if (cache)
            cache->Reset();
    }
}

// A missing state record needs nothing, since the id getters report kNoId for it. The state ids of
// nodes below stay, while Reset does reach the global take results composed from this node.
void KOzaNode::InvalidateEvaluation() {
    ResetTakeCaches();
    // Writers do this for every node of a scene: no walk for a single one.
    if (mLocalState)
        mLocalState->mId = kNoId;
    if (mGlobalState)
        mGlobalState->mId = kNoId;
}

// Each of the two kinds has a cache of its own, so reading the default take does not push out the
// current one.
KOzaNode::KOzaTRSCache& KOzaNode::GetTakeCache(const KTime* time) {
    return GetOrMake(time ? mCurrentTakeCache : mDefaultTakeCache);
}

KOzaNode::KOzaLocalState& KOzaNode::GetLocalStateRecord() { return GetOrMake(mLocalState); }
KOzaNode::KOzaGlobalState& KOzaNode::GetGlobalStateRecord() { return GetOrMake(mGlobalState); }

// Reading takes.

const KOzaTakeNode* KOzaNode::GetEvaluatedTake() const {
    // A negative index falls back to take node 0.
    return GetTakeNode(std::max(GetCurrentTakeNodeIndex(), 0));
}

KFCurveNode* KOzaNode::FindTransformChannel(const KOzaTakeNode* takeNode, ETransformPart part) {
    constexpr const char* names[] = {"T", "R", "S"};
    return takeNode ? takeNode->FindTransformChannel(names[part]) : nullptr;
}

/// The time at which a channel without a time warp of its own plays: the nearest one above it counts.
static KTime GetChannelTime(const KFCurveNode& channel, KTime time) {
    // When the channel has a warp itself, the loop stops at once and the time is passed on as it
    // came; only a warp found further up is applied here.
    const KFCurveNode* warped = &channel;
    while (warped && !warped->TimeWarpGet())
        warped = warped->GetParent();
    return warped && warped != &channel ? warped->GetWarpedTime(time, false) : time;
}

// Takes the cached value if it is for this time, else the rest curves, else the channel, else
// neutral values. The reference leads into the cache, so evaluating the same part at another time
// overwrites it.
KOzaVector4& KOzaNode::GetLocalFromTake(ETransformPart part, const KTime* time, bool applyLimits) {
    KOzaTRSCache::KLocal& local = GetTakeCache(time).mLocal[part];
    if (local.IsFor(time))
        return local.mValue;

    // Only damaged files give a channel more curves than a vector has components.
    const double neutral = part == eScaling ? 1.0 : 0.0;
    // What stays when there is no channel: 0, 0, 0 for translation and rotation, 1, 1, 1 for
    // scaling.
    double values[KFCurveNode::kMaxLayeredValues] = {neutral, neutral, neutral};
    const KOzaTakeNode* takeNode = time ? GetEvaluatedTake() : GetDefaultTakeNode();
    const int order = mProperties->ReadTransform().GetAngleOrder().mOrder;
    // Another order of the angles is kept with their curves.
    const KOzaRestCurves* rest = takeNode ? takeNode->GetRestCurves() : nullptr;
    // With rest curves and an angle order other than 0, translation and scaling still come from
    // the rest values; only rotation is read from its channel.
    const bool isAtRest = rest && (part != eRotation || order == 0);
    KFCurveNode* channel = isAtRest ? nullptr : FindTransformChannel(takeNode, part);
    if (isAtRest) {
        const KOzaRestCurves::Channel* parts[] = {&rest->Translation, &rest->Rotation, &rest->Scaling};
        std::copy_n(parts[part]->Values, 3, values);
    } else if (channel && channel->GetValueCount() <= KFCurveNode::kMaxLayeredValues) {
        // Layers and quaternions put rotations together, and not single angles.
        if (part == eRotation && channel->GetRotationOrder() != order)
            channel->SetRotationOrder(order);
        if (time)
            channel->GeneralEvaluate(values, GetChannelTime(*channel, *time), &local.mKey);
        else
            channel->GetValue(values);
    }

    if (applyLimits) {
        const KKVTransform& transform = mProperties->ReadTransform();
        if (part == eRotation)
            transform.ClampRotation(values);
        else
            (part == eTranslation ? transform.mTranslationLimit : transform.mScalingLimit).Clamp(values);
    }
    std::copy_n(values, 3, &local.mValue[0]);
    local.SetFor(time);
    return local.mValue;
}

KOzaVector4& KOzaNode::GetLocalTFromDefaultTake(bool applyLimits) {
    return GetLocalFromTake(eTranslation, nullptr, applyLimits);
}
KOzaVector4& KOzaNode::GetLocalRFromDefaultTake(bool applyLimits) {
    return GetLocalFromTake(eRotation, nullptr, applyLimits);
}
KOzaVector4& KOzaNode::GetLocalSFromDefaultTake(bool applyLimits) {
    return GetLocalFromTake(eScaling, nullptr, applyLimits);
}
KOzaVector4& KOzaNode::GetLocalTFromCurrentTake(KTime time, bool applyLimits) {
    return GetLocalFromTake(eTranslation, &time, applyLimits);
}
KOzaVector4& KOzaNode::GetLocalRFromCurrentTake(KTime time, bool applyLimits) {
    return GetLocalFromTake(eRotation, &time, applyLimits);
}
KOzaVector4& KOzaNode::GetLocalSFromCurrentTake(KTime time, bool applyLimits) {
    return GetLocalFromTake(eScaling, &time, applyLimits);
}

void KOzaNode::ComputeTRSLocalFromDefaultTake(bool applyLimits) {
    for (const auto part : {eTranslation, eRotation, eScaling})
        GetLocalFromTake(part, nullptr, applyLimits);
}

void KOzaNode::ComputeTRSLocalFromCurrentTake(KTime time, bool applyLimits) {
    for (const auto part : {eTranslation, eRotation, eScaling})
        GetLocalFromTake(part, &time, applyLimits);
}

// Global transforms.

template <typename IsKnown, typename Compose>
void KOzaNode::ComposeFromAbove(EPivotSet set, IsKnown isKnown, Compose compose) {
    // Collects nodes upwards until one is known or the top is passed, then composes from the end
    // of the list, so that each parent is finished before its child needs it. With a known root
    // above A above B, the list holds B, A; A is composed onto the root, then B onto A.
    KArrayTemplate<KOzaNode*> unknown;
    KOzaNode* parent = this;
    for (; parent && !isKnown(*parent); parent = parent->GetParent())
        unknown.Add(parent);

    while (unknown.GetCount() > 0) {
        KOzaNode* node = unknown.RemoveLast();
        // Another pivot set is in the transform for this one composition only. The source set goes
        // back right after, because DecomposeGlobal and the local getters read the transform as it
        // stands.
        if (set != eSourceSet)
            node->PivotSetToKVTransform(set);
        compose(*node, parent);
        if (set != eSourceSet)
            node->PivotSetToKVTransform(eSourceSet);
        parent = node;
    }
}

/// Puts a local transform, its rotation without pre- and post-rotation, on top of the parent's global one.
void KOzaNode::ComposeGlobal(KOzaGlobal& global, const KOzaVector4& T, const KgeRMatrix& rotation,
                             const KgeSVector& S, const KOzaGlobal* parent, const KgeSVector& parentS) const {
    const KKVTransform& transform = mProperties->ReadTransform();
    KgeRMatrix localR;
    transform.ToLocalRotation(localR, rotation);
    KgeSMatrix localS;
    KmRS(localS, localS, S);
    // What the pivots add to the translation depends on rotation and scaling, so both local
    // matrices have to be ready first.
    KgeTVector translation;
    transform.SumPivots(translation, localR, localS);
    KVNAdd(translation, translation, T, 3);

    global.mR = localR;
    global.mS = localS;
    // On a top node local and global are the same. Otherwise the parent's whole matrix moves the
    // translation: a parent at x = 10 with scaling 2 and no rotation takes a local x of 1 to 10 +
    // 2 * 1 = 12.
    if (parent) {
        KmRR(global.mR, parent->mR, localR);
        transform.LSM2GSM(global.mS, parent->mS, localS, localR, parentS);
        translation = parent->mMatrix.MultT(translation);
    }
    KmRR(global.mMatrix, global.mR, global.mS);
    std::copy_n(translation.GetDoubles(), 3, static_cast<KmRow*>(global.mMatrix)[3]);
}

KOzaXMatrix& KOzaNode::GetGlobalFromTake(const KTime* time, EPivotSet set) {
    const auto isKnown = [time](KOzaNode& node) { return node.GetTakeCache(time).mGlobal.IsFor(time); };
    ComposeFromAbove(set, isKnown, [time](KOzaNode& node, KOzaNode* parent) {
        const KOzaVector4& T = node.GetLocalFromTake(eTranslation, time, true);
        const KOzaVector4& R = node.GetLocalFromTake(eRotation, time, true);
        const KgeSVector S = ToScaling(node.GetLocalFromTake(eScaling, time, true));
        KgeRMatrix rotation;
        node.mProperties->ReadTransform().GetAngleOrder().V2M(rotation, R);

        KOzaTRSCache& cache = node.GetTakeCache(time);
        KOzaTRSCache* above = parent ? &parent->GetTakeCache(time) : nullptr;
        node.ComposeGlobal(cache.mGlobal, T, rotation, S, above ? &above->mGlobal : nullptr,
                           above ? above->mGlobal.mLocalS : KgeSVector());
        // Kept for the children, whose composition asks for the parent's local scaling besides its
        // global one.
        cache.mGlobal.mLocalS = S;
        // Comes last, once the values are complete. It also links this cache below the parent's,
        // so that ForgetGlobal on the parent reaches this result.
        cache.SetGlobalFor(time, above);
    });
    return GetTakeCache(time).mGlobal.mMatrix;
}

KOzaXMatrix& KOzaNode::GetGlobalFromDefaultTake(EPivotSet set) { return GetGlobalFromTake(nullptr, set); }
KOzaXMatrix& KOzaNode::GetGlobalFromCurrentTake(KTime time, EPivotSet set) {
    return GetGlobalFromTake(&time, set);
}

// The local states must be set beforehand: they are taken as they stand, whatever their id. A node
// that already has the id counts as done, together with everything below it.
void KOzaNode::ComputeGlobalState(unsigned id, bool recursive, EPivotSet set) {
    const auto isKnown = [id](KOzaNode& node) { return node.GetGlobalStateId() == id; };
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();) {
        // Has to be asked before the composition, which gives the node the id and would make its
        // children be skipped.
        if (!recursive || isKnown(*node))
            walk.SkipChildren();
        node->ComposeFromAbove(set, isKnown, [id](KOzaNode& composed, KOzaNode* parent) {
            const KOzaLocalState& local = composed.GetLocalStateRecord();
            KOzaGlobalState& global = composed.GetGlobalStateRecord();
            composed.ComposeGlobal(global, local.mT, local.mR, local.mS,
                                   parent ? &parent->GetGlobalStateRecord() : nullptr,
                                   parent ? parent->GetLocalStateRecord().mS : KgeSVector());
            global.mId = id;
        });
    }
}

void KOzaNode::ComputeLocalState(unsigned id, bool recursive) {
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();) {
        const bool isKnown = node->GetLocalStateId() == id;
        if (!recursive || isKnown)
            walk.SkipChildren();
        if (!isKnown)
            node->DecomposeGlobal(id);
    }
}

/// Finds the local state that leads to the global one.
void KOzaNode::DecomposeGlobal(unsigned id) {
    KOzaLocalState& local = GetLocalStateRecord();
    local.mId = id;
    const KKVTransform& transform = mProperties->ReadTransform();
    const KOzaGlobalState& global = GetGlobalStateRecord();
    KgeRMatrix localR = global.mR;
    KgeSMatrix localS = global.mS;
    KOzaVector4 T = global.mMatrix.GetRow(3);

    // What the parent does comes off.
    if (KOzaNode* parent = GetParent()) {
        // Where the parent's global state lacks this id, it is composed from local states,
        // starting below the nearest node above that has the id.
        parent->ComputeGlobalState(id, false, eSourceSet);
        const KOzaGlobalState& above = parent->GetGlobalStateRecord();
        KmRiR(localR, above.mR, global.mR);
        transform.GSM2LSM(localS, above.mS, global.mS, localR, parent->GetLocalStateRecord().mS);
        KOzaXMatrix inverse;
        KKVInvert(inverse, above.mMatrix);
        // The difference of positions has taken off the parent's place already, so the inverse
        // must only undo rotation and scaling. A node at x = 12 under a parent at 10 with scaling
        // 2 gets (12 - 10) / 2 = 1.
        std::fill_n(static_cast<KmRow*>(inverse)[3], 3, 0.0);
        T = inverse.MultT(T - above.mMatrix.GetRow(3));
    }

    transform.FromLocalRotation(local.mR, localR);
    local.mS = {localS.m[0][0], localS.m[1][1], localS.m[2][2]};
    KgeTVector pivots;
    // The same sum that ComposeGlobal adds, from localR with pre- and post-rotation still in it;
    // taking it off leaves the plain T.
    transform.SumPivots(pivots, localR, localS);
    local.mT = T - KOzaVector4(pivots);
}

// States.

void KOzaNode::SetLocalStateFromTake(const KTime* time, bool recursive, bool applyLimits) {
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();) {
        const KTime* nodeTime = node->GetEvaluatedTake() == node->GetDefaultTakeNode() ? nullptr : time;
        // Limits apply to the node that the call is made on, not to those below it.
        const bool isLimited = applyLimits && node == this;
        node->SetLocalState(node->GetLocalFromTake(eTranslation, nodeTime, isLimited),
                            node->GetLocalFromTake(eRotation, nodeTime, isLimited),
                            node->GetLocalFromTake(eScaling, nodeTime, isLimited));
        if (!recursive)
            break;
    }
}

void KOzaNode::SetLocalStateFromDefaultTake(bool recursive, bool applyLimits) {
    SetLocalStateFromTake(nullptr, recursive, applyLimits);
}
void KOzaNode::SetLocalStateFromCurrentTake(KTime time, bool recursive, bool applyLimits) {
    SetLocalStateFromTake(&time, recursive, applyLimits);
}

void KOzaNode::SetDefaultTakeFromLocalState(bool recursive) {
    ForEachNode(this, recursive, [](KOzaNode& node) {
        // All three are read before the first is set, because setting one may end the node; hence
        // the watch is asked before each further step.
        KOzaVector4 T, R, S;
        node.GetLocalState(T, R, S);
        KPlugWatch watch(node.mProperties);
        node.SetDefaultT(T);
        if (watch.IsAlive())
            node.SetDefaultR(R);
        if (watch.IsAlive())
            node.SetDefaultS(S);
    });
}

void KOzaNode::SetCurrentTakeFromLocalState(KTime time, bool recursive) {
    ForEachNode(this, recursive, [time](KOzaNode& node) {
        KOzaVector4 parts[eTransformPartCount];
        node.GetLocalState(parts[eTranslation], parts[eRotation], parts[eScaling]);
        KPlugWatch watch(node.mProperties);
        const KOzaTakeNode* takeNode = node.GetEvaluatedTake();
        const bool isDefaultTake = takeNode == node.GetDefaultTakeNode();
        // Nine values, with i / 3 as the part and i % 3 as the axis: i = 5 is the z of the
        // rotation.
        for (int i = 0; watch.IsAlive() && i < 3 * eTransformPartCount; ++i) {
            const KFCurveNode* channel = FindTransformChannel(takeNode, static_cast<ETransformPart>(i / 3));
            const KFCurveNode* axis = channel ? channel->Get(i % 3) : nullptr;
            KFCurve* curve = axis ? axis->FCurveGet() : nullptr;
            const auto value = static_cast<float>(parts[i / 3][i % 3]);
            // The default take gets a plain value, any other take a key at the time. An axis
            // without a curve is passed over, and none is made for it.
            if (curve && isDefaultTake)
                curve->SetValue(value);
            else if (curve)
                curve->KeyInsertValue(time, value);
        }
        if (watch.IsAlive())
            node.ResetTakeCaches();
    });
}

// Keeps the matrix and also splits it, as composing and decomposing need rotation and scaling
// apart. T is dropped, since row 3 of the matrix has it. The id is left to SetGlobalStateId.
void KOzaNode::SetGlobalState(const KOzaXMatrix& matrix) {
    KOzaGlobalState& state = GetGlobalStateRecord();
    state.mMatrix = matrix;
    KgeTVector T;
    KgeSVector S;
    KgeSetRightHandTRMS(T, state.mR, S, matrix);
    // KmRS scales what the matrix already holds; without a fresh one, an earlier scaling of 2 and
    // a new one of 2 would end up as 4.
    state.mS = KgeSMatrix();
    KmRS(state.mS, state.mS, S);
}

KOzaXMatrix& KOzaNode::GetGlobalState() { return GetGlobalStateRecord().mMatrix; }

void KOzaNode::SetLocalState(const KOzaVector4& T, const KOzaVector4& R, const KOzaVector4& S) {
    KOzaLocalState& state = GetLocalStateRecord();
    std::copy_n(&T[0], 3, &state.mT[0]);
    mProperties->ReadTransform().GetAngleOrder().V2M(state.mR, R);
    state.mS = ToScaling(S);
}

// The state holds a matrix, so the angles may differ from those given to SetLocalState though the
// rotation is the same: a full turn added to one is lost.
void KOzaNode::GetLocalState(KOzaVector4& T, KOzaVector4& R, KOzaVector4& S) {
    const KOzaLocalState& state = GetLocalStateRecord();
    std::copy_n(&state.mT[0], 3, &T[0]);
    mProperties->ReadTransform().GetAngleOrder().M2V(R, state.mR);
    std::copy_n(state.mS.GetDoubles(), 3, &S[0]);
}

void KOzaNode::SetGlobalStateId(unsigned id, bool recursive) {
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();) {
        // Compared first, so that a node without a record gets none just to hold kNoId.
        if (id != node->GetGlobalStateId())
            node->GetGlobalStateRecord().mId = id;
        if (!recursive)
            break;
    }
}

void KOzaNode::SetLocalStateId(unsigned id, bool recursive) {
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();) {
        if (id != node->GetLocalStateId())
            node->GetLocalStateRecord().mId = id;
        if (!recursive)
            break;
    }
}

unsigned KOzaNode::GetGlobalStateId() const { return mGlobalState ? mGlobalState->mId : kNoId; }
unsigned KOzaNode::GetLocalStateId() const { return mLocalState ? mLocalState->mId : kNoId; }

} // namespace ozaplugins_200602
