/*
 * Holds values proposed for an animated node until they are keyed or cleared. CandidateSet records
 * a total over all layers; SolveLayer works out what one layer must hold for that total, and
 * SetLayerCandidate hands the result to that layer's curves, where CandidateKey makes keys of it
 * and then clears the proposals. The optional record mCandidate carries two states, one of which
 * tells whether the total still awaits conversion to a layer's share. Changing the order in which
 * these states are read and reset changes what gets keyed. A separate state tree saves and
 * restores proposals across children and layers.
 */
#include "kbaselib/klogfile.h"
#include "kfcurve/kfcurvelayeralgebra.h"
#include "kfcurve/kfcurvenode.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr int kMaxValues = KFCurveNode::kMaxLayeredValues;

/// Lays the layers, from the first on, whose ids compare to the given one as asked for, over the values.
template <typename Compare>
void ComposeLayers(KFCurveNode* first, int layerType, double* values, Compare compare, int layerId,
                   KTime time, int* keyIndexHint) {
    // The rule comes from the caller's layer type, not from the node's own. The values are input
    // and output at once, so each matching layer builds on the result of those before it.
    const KFCurveLayerRule rule{layerType, first->GetValueCount()};
    for (const auto& layer : KFCurveLayerChain(*first, time, keyIndexHint))
        if (compare(layer.GetId(), layerId))
            rule.Compose(values, values, layer.Values);
}

template <typename Compare>
void ComposeRotations(KFCurveNode* first, KgeRMatrix& rotation, Compare compare, int layerId, KTime time,
                      int* keyIndexHint) {
    // The first node's rotation order is used for the angles of all layers visited.
    const KKVRotationOrder order(first->GetRotationOrder());
    for (const auto& layer : KFCurveLayerChain(*first, time, keyIndexHint)) {
        // The layer's id is the left operand, so std::less picks layers below layerId and
        // std::greater those above it.
        if (!compare(layer.GetId(), layerId))
            continue;
        KgeRMatrix layerRotation;
        order.V2M(layerRotation, layer.Values);
        // Rotations do not commute: the result so far must stay the left argument and the layer's
        // rotation the right one.
        KmRR(rotation, rotation, layerRotation);
    }
}

} // namespace

// The record of what is proposed.

const KFCurveNode::Candidate& KFCurveNode::GetCandidate() const {
    // Without a record, callers read this shared default, so they need no null check. The returned
    // reference may point into mCandidate and must not be kept across a change of the record.
    static const Candidate none;
    return mCandidate ? *mCandidate : none;
}

// A candidate equal to the default one is stored as no record at all, which frees the memory of
// nodes without proposals.
void KFCurveNode::SetCandidate(const Candidate& candidate) {
    if (candidate == Candidate())
        mCandidate.reset();
    else if (mCandidate)
        *mCandidate = candidate;
    else
        mCandidate.reset(new Candidate(candidate));
}

// Works on a copy, since GetCandidate may return the shared default. Value and time are kept, so a
// record with a time other than the default survives even when both states are reset.
void KFCurveNode::SetCandidateStates(int state, int layerState) {
    Candidate candidate = GetCandidate();
    candidate.State = state;
    candidate.LayerState = layerState;
    SetCandidate(candidate);
}

// The total candidate.

double* KFCurveNode::CandidateSet(KTime time, double* values, int layerId, int) {
    // Totals belong to the base layer, id 0. Another layer consumes nothing and hands the pointer
    // back unmoved.
    if (mLayerId != 0)
        return values;
    time = GetWarpedTime(time, true);
    SetUnanimatedChannels(time, values, GetCorrectLayerID(layerId));
    // Marks the layer state even on a node that cannot hold a candidate; the other state is left
    // for SetTotalCandidate, which sets it just where a record is allowed.
    SetCandidateStates(GetCandidate().State, eTotalCandidate);
    SetTotalCandidate(time, values);

    // The caller gives three Euler angles, but the children hold quaternion components. They read
    // from the local quaternion, while the caller's pointer moves on by 3.
    if (IsQuaternion()) {
        KgeRMatrix matrix;
        KgeQuaternion rotation;
        KmRtoQ(rotation, KmXYZtoR(matrix, values[0], values[1], values[2]));
        double* component = rotation;
        for (int i = 0; i < GetCount(); ++i)
            component = mChildren[i]->CandidateSet(time, component, 0, i);
        return values + 3;
    }
    // The first value belongs to the node's own curve and the children read on behind it. With an
    // own curve and three single-curve children, they take values[1] to values[3] and the result
    // is values + 4.
    if (mCurve)
        ++values;
    for (int i = 0; i < GetCount(); ++i)
        values = mChildren[i]->CandidateSet(time, values, 0, i);
    return values;
}

void KFCurveNode::SetTotalCandidate(KTime time, const double* values) {
    if (!CanHoldCandidate())
        return;
    if (!mCandidate)
        mCandidate.reset(new Candidate);
    if (!mCandidate)
        return;
    mCandidate->State = eTotalCandidate;
    mCandidate->Time = time;
    // The caller's array must hold at least GetTotalCount() values.
    std::copy_n(values, GetTotalCount(), mCandidate->Values);
}

/// A channel that has no key in any layer takes its part of the total at once, as a default value. The curve
/// of a node with parent is a channel of that.
void KFCurveNode::SetUnanimatedChannels(KTime time, const double* total, int layerId) {
    if (!CanHoldCandidate())
        return;
    // A curve under a parent is left out here because the parent treats it as one of its own
    // channels.
    const bool hasOwnChannel = mCurve && !mParent && KeyGetCount(true) == 0;
    const auto isUnanimated = [this](int child) {
        return mChildren[child]->mCurve && KeyGetCountOnChild(child) == 0;
    };
    // Looks for a keyless channel first, so that nothing is solved and no layer is fetched when
    // all channels have keys.
    int child = 0;
    while (child < GetCount() && !isUnanimated(child))
        ++child;
    if (!hasOwnChannel && child == GetCount())
        return;

    double values[kMaxLayeredValues] = {};
    // The total cannot be written as it stands: the default value must be this layer's share of
    // it, given what the other layers contribute.
    SolveLayer(values, total, time, layerId, nullptr);
    KFCurveNode* layer = GetCorrectLayer(layerId, true);
    if (!layer)
        return;
    const auto setDefault = [](KFCurve* curve, double value) {
        if (!curve)
            return;
        curve->SetValue(static_cast<float>(value));
        // The value now stands in the curve itself, so an earlier proposal must not remain beside
        // it.
        curve->CandidateClear();
    };
    if (hasOwnChannel)
        setDefault(layer->mCurve, values[0]);
    const double* value = mCurve ? values + 1 : values;
    // The layer may have fewer children than this node, hence the smaller count.
    for (int i = 0; i < std::min(GetCount(), layer->GetCount()); ++i) {
        if (isUnanimated(i))
            setDefault(layer->mChildren[i]->mCurve, *value);
        // Moves on for skipped children too. With three single-value children and no own curve, a
        // keyless third child gets values[2] even if the first two have keys.
        value += mChildren[i]->GetValueCount();
    }
}

// Returns the end of what was written, or the unmoved pointer if there is no candidate, which lets
// callers tell the two apart.
double* KFCurveNode::CandidateGet(double* values, int) const {
    return IsCandidate()
               ? std::copy_n(mCandidate->Values, std::min(GetTotalCount(), kMaxLayeredValues), values)
               : values;
}

void KFCurveNode::CandidateGetTotalCandidate(double* values, KTime& time) const {
    // Copies the whole array whatever the node's value count, so the caller's buffer must be as
    // large as Candidate::Values.
    std::ranges::copy(GetCandidate().Values, values);
    time = GetCandidate().Time;
}

void KFCurveNode::FromTotalCandidateToSpecificCandidate(int layerId) {
    // Must be a copy: SetLayerCandidate below starts at this node and resets the states in the
    // record, or drops the record.
    const Candidate total = GetCandidate();
    if (mLayerId != 0 || !IsCandidate() || total.LayerState != eTotalCandidate || !CanHoldCandidate())
        return;
    double values[kMaxLayeredValues] = {};
    layerId = GetCorrectLayerID(layerId);
    SolveLayer(values, total.Values, total.Time, layerId, nullptr);
    SetLayerCandidate(total.Time, values, layerId);
    // Puts back the total state that SetLayerCandidate has just reset. The converted state makes a
    // second call return early.
    SetCandidateStates(eTotalCandidate, eConvertedCandidate);
}

// The candidate of one layer.

double* KFCurveNode::CandidateSetSpecificLayer(KTime time, double* values, int layerId) {
    return SetLayerCandidate(GetWarpedTime(time, true), values, GetCorrectLayerID(layerId));
}

// Expects a time already warped for this node and a corrected layer id. Returns the pointer past
// the values used, or unmoved if the layer cannot take them; CandidateKey relies on that
// difference.
double* KFCurveNode::SetLayerCandidate(KTime time, double* values, int layerId) {
    KFCurveNode* layer = this;
    for (;;) {
        // On the whole way, the total is no longer what was proposed.
        layer->SetCandidateStates(eNoTotalCandidate, eNoTotalCandidate);
        if (layer->mLayerId >= layerId)
            break;
        // The chain is sorted by id. For layer 3 in a chain 0, 2, 5, the walk passes 0, and at 2
        // finds 5 next, so it asks for layer 3 to be inserted there.
        if (!layer->mNextLayer || layer->mNextLayer->mLayerId > layerId)
            layer->LayerInsert(layerId);
        layer = layer->mNextLayer;
        if (!layer)
            return values;
        // Warps add up along the way, but a layer with a different number of values leaves the
        // time alone.
        if (layer->GetValueCount() == GetValueCount())
            time = layer->GetWarpedTime(time, true);
    }
    // Files may give a layer another shape than its node has.
    if (layer->mLayerId != layerId || layer->GetValueCount() != GetValueCount())
        return values;

    if (KFCurve* curve = layer->mCurve) {
        curve->CandidateSet(time, *values);
        // Without keys, the proposal also becomes the curve's value. SaveCandidates stores that
        // value too, so this can be undone.
        if (curve->KeyGetCount() == 0)
            curve->SetValue(static_cast<float>(*values));
        ++values;
    }
    for (KFCurveNode* child : layer->mChildren)
        values = child->SetLayerCandidate(child->GetWarpedTime(time, true), values, child->mLayerId);
    return values;
}

// The result depends on the source: past the values if the layer exists, the unmoved pointer if
// they were solved from a pending total, and null if neutral values were filled in, in which case
// time is left untouched.
double* KFCurveNode::CandidateGetSpecificLayer(double* values, KTime& time, int layerId) {
    layerId = GetCorrectLayerID(layerId);
    KFCurveNode* layer = LayerGet(layerId);
    const bool isPending = IsCandidate() && mCandidate->LayerState == eTotalCandidate;
    if (layer) {
        // A pending total has not reached the layer's curves yet, so it must be converted before
        // they are read.
        if (isPending)
            FromTotalCandidateToSpecificCandidate(layerId);
        return layer->CandidateGetWithTime(values, time);
    }
    // The layer does not exist, so its share is worked out without creating it.
    if (isPending) {
        time = mCandidate->Time;
        SolveLayer(values, mCandidate->Values, time, layerId, nullptr);
        return values;
    }
    GetNeutralValues(values, layerId);
    return nullptr;
}

double* KFCurveNode::CandidateGetWithTime(double* values, KTime& time) const {
    VisitCurves(nullptr, false, [&](const KFCurve& curve) {
        *values++ = curve.CandidateGet();
        // With several curves, the time of the last one visited remains; with none, the caller's
        // time stays.
        time = curve.CandidateGetTime();
    });
    return values;
}

// Clearing.

bool KFCurveNode::CandidateClear(int layerId, bool clearLayers) {
    if (KFCurveNode* layer = GetLayerNode(layerId))
        layer->ClearOwnCandidates(clearLayers);
    return true;
}

void KFCurveNode::ClearOwnCandidates(bool clearLayers) {
    if (mCurve)
        mCurve->CandidateClear();
    mCandidate.reset();
    for (KFCurveNode* child : mChildren)
        child->ClearOwnCandidates(clearLayers);
    if (clearLayers)
        CandidateClearSubLayers();
}

bool KFCurveNode::CandidateClearSubLayers() {
    // Passes false because this loop already walks the chain; passing true would make each layer
    // clear all those behind it again.
    for (KFCurveNode* layer = mNextLayer; layer; layer = layer->mNextLayer)
        layer->ClearOwnCandidates(false);
    return true;
}

// What a layer must hold.

void KFCurveNode::SolveLayer(double* values, const double* total, KTime time, int layerId,
                             int* keyIndexHint) {
    // Declared outside the block because total points into it until the call below.
    KgeQuaternion rotation;
    if (IsQuaternion()) {
        KgeRMatrix matrix;
        KmRtoQ(rotation, KmXYZtoR(matrix, total[0], total[1], total[2]));
        total = rotation;
    }
    ComputeCandidateForLayer(values, total, time, layerId, keyIndexHint);
}

void KFCurveNode::ComputeCandidateForLayer(double* values, const double* total, KTime time, int layerId,
                                           int* keyIndexHint) {
    const int count = GetValueCount();
    // Too many values to be layered: the first kMaxLayeredValues of the total are passed through
    // unsolved, which is as many as the callers' buffers hold.
    if (count > kMaxLayeredValues) {
        std::copy_n(total, kMaxLayeredValues, values);
        return;
    }
    const KFCurveLayerChain chain(*this, time, keyIndexHint);

    // Of the two quaternions of a rotation, take the one nearer to the node's own at present.
    KgeQuaternion rotation;
    if (count == 4 && mLayerType == KFCL_QUAT) {
        // Negating all four components leaves the rotation the same. A total of (0, 0, 0, -1)
        // against a present (0, 0, 0, 1) has the dot product -1 and is flipped, which avoids a
        // detour in the solved values.
        KVNScale(rotation, total, KVNDot(total, chain.begin()->Values, 4) < 0.0 ? -1.0 : 1.0, 4);
        total = rotation;
    }
    chain.Solve(values, total, layerId);
}

void KFCurveNode::EvaluateCurvesExceptLayerRecursiveAdd(double* values, KTime time, int layerId,
                                                        int* keyIndexHint) {
    // Adds onto what the caller passes in, so the start values matter. Just the layer with layerId
    // is skipped.
    ComposeLayers(this, KFCL_ADD, values, std::not_equal_to(), layerId, time, keyIndexHint);
}

void KFCurveNode::EvaluateCurvesExceptLayerRecursiveMult(double* values, KTime time, int layerId,
                                                         int* keyIndexHint) {
    ComposeLayers(this, KFCL_MULT, values, std::not_equal_to(), layerId, time, keyIndexHint);
}

void KFCurveNode::EvaluateCurvesBeforeLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                             int* keyIndexHint) {
    // Layers below and above layerId are composed by separate methods, since the order of
    // rotations matters and the wanted layer lies between them.
    ComposeRotations(this, rotation, std::less(), layerId, time, keyIndexHint);
}

void KFCurveNode::EvaluateCurvesAfterLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                            int* keyIndexHint) {
    ComposeRotations(this, rotation, std::greater(), layerId, time, keyIndexHint);
}

void KFCurveNode::EvaluateCurvesBeforeLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                                         int* keyIndexHint) {
    ComposeLayers(this, KFCL_QUAT, rotation, std::less(), layerId, time, keyIndexHint);
}

void KFCurveNode::EvaluateCurvesAfterLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                                        int* keyIndexHint) {
    ComposeLayers(this, KFCL_QUAT, rotation, std::greater(), layerId, time, keyIndexHint);
}

// Keying.

bool KFCurveNode::CandidateKey(int* keyIndexHint, int layerId, const bool* channels, bool keyNeutral,
                               int interpolation, int tangeantMode, int continuity, bool overrideKey,
                               KTime time, double tolerance) {
    if (!CanHoldCandidate())
        return false;
    layerId = GetCorrectLayerID(layerId);

    // The candidate's own time has gone through the time warp when it was set.
    KTime keyTime = IsCandidate() ? mCandidate->Time : kPlusInfinity;
    // kPlusInfinity means that no time was given. A given time replaces the candidate's and still
    // has to be warped.
    if (time != kPlusInfinity) {
        keyTime = ObjectLayerGet()->GetWarpedTime(time, true);
        if (IsCandidate()) {
            double total[kMaxLayeredValues];
            CandidateEvaluate(total, time, keyIndexHint);
        }
    }

    // Neutral keys need no candidate, but they do need a time; without one, nothing is keyed and
    // the proposals are still cleared below.
    if (keyTime != kPlusInfinity && (keyNeutral || IsCandidate())) {
        double values[kMaxLayeredValues] = {};
        if (keyNeutral)
            GetNeutralValues(values, layerId);
        else
            SolveLayer(values, mCandidate->Values, keyTime, layerId, keyIndexHint);
        // Must come before SetLayerCandidate, which resets the layer state that FitToLayer reads
        // to tell a total from a direct proposal.
        FitToLayer(values, keyTime, layerId, keyNeutral);
        // Time warps may give each curve of the layer a time of its own, which its candidate knows.
        if (SetLayerCandidate(keyTime, values, layerId) != values)
            CandidateKeySpecificLayer(keyIndexHint, layerId, channels, interpolation, tangeantMode,
                                      continuity, overrideKey, kPlusInfinity, tolerance);
    }
    // Proposals are dropped in all layers, whether or not a key was set.
    return ObjectLayerGet()->CandidateClear(0, true);
}

/// Values that were proposed for the layer itself take the place of those that follow from a total. Angles
/// stay next to those that the layer has now.
void KFCurveNode::FitToLayer(double* values, KTime time, int layerId, bool keyNeutral) {
    // True for a total still pending as well as for one already converted.
    const bool isFromTotal = GetCandidate().LayerState != eNoTotalCandidate;
    const bool isRotation = mLayerType == KFCL_EULER_XYZ && HasMemberCurves(3);
    const auto isWanted = [layerId](const KFCurveNode& layer) { return layer.GetLayerID() == layerId; };
    for (const auto& layer : KFCurveLayerChain(*this, time, nullptr, !isFromTotal, isWanted)) {
        // Neutral values without a total match neither branch and stay as they are.
        if (!isFromTotal && !keyNeutral)
            std::copy_n(layer.Values, GetValueCount(), values);
        else if (isFromTotal && isRotation)
            GetContinuousAngles(values, values, layer.Values, mRotationOrder);
    }
}

bool KFCurveNode::CandidateKeySpecificLayer(int* keyIndexHint, int layerId, const bool* channels,
                                            int interpolation, int tangeantMode, int continuity,
                                            bool overrideKey, KTime time, double tolerance) {
    if (KFCurveNode* layer = GetLayerNode(layerId))
        layer->ChangeCurves(channels, [&](KFCurve& curve) {
            curve.CandidateKey(keyIndexHint, interpolation, tangeantMode, continuity, overrideKey, time,
                               tolerance);
        });
    return true;
}

// Saving and restoring.

KFCurveNodeCandidateState::~KFCurveNodeCandidateState() { Clear(); }

void KFCurveNodeCandidateState::Clear() {
    // Pointers are nulled as they are deleted, so Clear can run on a reused state and again in the
    // destructor.
    for (KFCurveNodeCandidateState*& subState : mSubStates)
        delete std::exchange(subState, nullptr);
    // Chains of layers may be longer than the stack is deep.
    while (KFCurveNodeCandidateState* layerState = mLayerState) {
        // Takes over the rest of the chain before deleting the link. For links B and C, C moves up
        // first, so B's destructor finds no next layer and does not recurse.
        mLayerState = std::exchange(layerState->mLayerState, nullptr);
        delete layerState;
    }
}

void KFCurveNodeCandidateState::Dump(int depth) const {
    const double* total = mCandidateTotalValue;
    // The depth is the field width of an empty string, so it indents by that many spaces.
    KNoTraceFnc("%*smSpecificCandidateMethod = %d\n", depth, "", mSpecificCandidateMethod);
    KNoTraceFnc("%*smTotalCandidateMethod = %d\n", depth, "", mTotalCandidateMethod);
    KNoTraceFnc("%*smCandidateTotalValue = %f, %f, %f, %f\n", depth, "", total[0], total[1], total[2],
                total[3]);
    KNoTraceFnc("%*smCandidateTotalTime = %f\n", depth, "", mCandidateTotalTime.GetSecondDouble());
    KNoTraceFnc("%*smCandidateSpecificValue = %f\n", depth, "", mCandidateSpecificValue);
    KNoTraceFnc("%*smFCurveValue = %f\n", depth, "", mFCurveValue);
    KNoTraceFnc("%*smCandidateSpecificTime = %f\n", depth, "", mCandidateSpecificTime.GetSecondDouble());
    KNoTraceFnc("%*smLayerState:\n", depth, "");
    if (mLayerState)
        mLayerState->Dump(depth + 1);
    for (int i = 0; i < kMaxValues; ++i) {
        KNoTraceFnc("%*smSubStates[%d]:\n", depth, "", i);
        if (mSubStates[i])
            mSubStates[i]->Dump(depth + 1);
    }
}

void KFCurveNode::GetCandidateState(KFCurveNodeCandidateState& state) const {
    state.Clear();
    SaveCandidates(state);
    KFCurveNodeCandidateState* saved = &state;
    for (const KFCurveNode* layer = mNextLayer; layer && saved; layer = layer->mNextLayer) {
        // The new state is owned by the one before it, and Clear on the first frees the whole
        // chain.
        saved = saved->mLayerState = new KFCurveNodeCandidateState;
        if (saved)
            layer->SaveCandidates(*saved);
    }
}

/// Without those of later layers.
void KFCurveNode::SaveCandidates(KFCurveNodeCandidateState& state) const {
    state.mLayerID = mLayerId;
    // The specific method holds LayerState and the total method holds State; RestoreCandidates
    // depends on the same pairing.
    state.mSpecificCandidateMethod = GetCandidate().LayerState;
    state.mTotalCandidateMethod = GetCandidate().State;
    CandidateGetTotalCandidate(state.mCandidateTotalValue, state.mCandidateTotalTime);
    if (mCurve) {
        state.mCandidateSpecificValue = mCurve->CandidateGet();
        state.mCandidateSpecificTime = mCurve->CandidateGetTime();
        state.mFCurveValue = mCurve->GetValue();
    }

    // Further children have no candidate that this node could share with them, and keep theirs.
    for (int i = 0; i < std::min(GetCount(), kMaxLayeredValues); ++i) {
        state.mSubStates[i] = new KFCurveNodeCandidateState;
        if (state.mSubStates[i])
            mChildren[i]->GetCandidateState(*state.mSubStates[i]);
    }
}

void KFCurveNode::SetCandidateState(const KFCurveNodeCandidateState& state, bool removeNewLayers) {
    RestoreCandidates(state);

    // Both chains run by layer id.
    const KFCurveNodeCandidateState* saved = state.mLayerState;
    // The next layer is read first, since RemoveLayer may take the current one away. With saved
    // ids 2 and 5 and present ids 2, 3 and 5, layers 2 and 5 are restored and 3 is removed if
    // asked for on the base layer. Saved layers that are gone are skipped, not created anew.
    for (KFCurveNode *layer = mNextLayer, *next; layer; layer = next) {
        next = layer->mNextLayer;
        while (saved && saved->mLayerID < layer->mLayerId)
            saved = saved->mLayerState;
        if (saved && saved->mLayerID == layer->mLayerId)
            layer->RestoreCandidates(*saved);
        else if (removeNewLayers && mLayerId == 0)
            RemoveLayer(layer->mLayerId, true);
    }
}

void KFCurveNode::RestoreCandidates(const KFCurveNodeCandidateState& state) {
    Candidate candidate{
        state.mTotalCandidateMethod, state.mSpecificCandidateMethod, {}, state.mCandidateTotalTime};
    std::ranges::copy(state.mCandidateTotalValue, candidate.Values);
    // Goes through SetCandidate, so a saved default state leaves the node without a record.
    SetCandidate(candidate);
    if (mCurve) {
        mCurve->CandidateSet(state.mCandidateSpecificTime, state.mCandidateSpecificValue);
        mCurve->SetValue(static_cast<float>(state.mFCurveValue));
    }
    // A slot left null keeps the child as it is. Children get false, so layers added to them since
    // are not removed here.
    for (int i = 0; i < std::min(GetCount(), kMaxLayeredValues); ++i)
        if (state.mSubStates[i])
            mChildren[i]->SetCandidateState(*state.mSubStates[i], false);
}

} // namespace ozaplugins_200602_KFCurve
