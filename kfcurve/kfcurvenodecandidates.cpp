#include "kfcurve/kfcurvelayeralgebra.h"
#include "kfcurve/kfcurvenode.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace ozaplugins_200602_KBaselib {

void KNoTraceFnc(const char*, ...) {}

} // namespace ozaplugins_200602_KBaselib

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr int kMaxValues = KFCurveNode::kMaxLayeredValues;

/// Visits the own values of the layers, from the first on, whose ids compare to the given one as asked for.
template <typename Compare, typename Visit>
void VisitLayers(KFCurveNode* first, Compare compare, int layerId, KTime time, int* keyIndexHint,
                 const Visit& visit) {
    double own[kMaxValues];
    for (KFCurveNode* layer = first; layer; layer = layer->LayerGet())
        if (compare(layer->GetLayerID(), layerId) &&
            EvaluateLayer(own, layer, first->GetValueCount(), time, keyIndexHint))
            visit(own);
}

template <typename Compare>
void ComposeLayers(KFCurveNode* first, int layerType, double* values, Compare compare, int layerId,
                   KTime time, int* keyIndexHint) {
    const KFCurveLayerRule rule{layerType, first->GetValueCount()};
    VisitLayers(first, compare, layerId, time, keyIndexHint,
                [&](const double* own) { rule.Compose(values, values, own); });
}

template <typename Compare>
void ComposeRotations(KFCurveNode* first, KgeRMatrix& rotation, Compare compare, int layerId, KTime time,
                      int* keyIndexHint) {
    const KKVRotationOrder order(first->GetRotationOrder());
    VisitLayers(first, compare, layerId, time, keyIndexHint, [&](const double* own) {
        KgeRMatrix layerRotation;
        order.V2M(layerRotation, own);
        KmRR(rotation, rotation, layerRotation);
    });
}

/// The layer whose values are wanted, and when.
struct WantedLayer {
    KFCurveNode* Node;
    KTime Time;
    int LayerId;
    int* KeyIndexHint;

    void SolveSum(double* values, const double* total) const;
    void SolveProduct(double* values, const double* total) const;
    void SolveAngles(double* values, const double* total) const;
    void SolveQuaternion(double* values, const double* total) const;
};

void WantedLayer::SolveSum(double* values, const double* total) const {
    const KFCurveLayerRule rule{KFCL_ADD, Node->GetValueCount()};
    double others[kMaxValues] = {};
    Node->EvaluateCurvesExceptLayerRecursiveAdd(others, Time, LayerId, KeyIndexHint);
    rule.Invert(others, others);
    rule.Compose(values, total, others);
}

void WantedLayer::SolveProduct(double* values, const double* total) const {
    const KFCurveLayerRule rule{KFCL_MULT, Node->GetValueCount()};
    double others[kMaxValues], undoing[kMaxValues];
    Node->GetZeroValues(others);
    Node->EvaluateCurvesExceptLayerRecursiveMult(others, Time, LayerId, KeyIndexHint);
    rule.Invert(undoing, others);
    rule.Compose(values, total, undoing);
    KeepUnsolvableFactors(values, others, Node, LayerId, Time, KeyIndexHint);
}

void WantedLayer::SolveAngles(double* values, const double* total) const {
    const KKVRotationOrder order(Node->GetRotationOrder());
    KgeRMatrix rotation, below, above;
    Node->EvaluateCurvesBeforeLayerRecursiveEulerXYZ(below, Time, LayerId, KeyIndexHint);
    Node->EvaluateCurvesAfterLayerRecursiveEulerXYZ(above, Time, LayerId, KeyIndexHint);
    order.V2M(rotation, total);
    KmRR(rotation, rotation, KmRi(above, above));
    order.M2V(values, KmRiR(rotation, below, rotation));
}

void WantedLayer::SolveQuaternion(double* values, const double* total) const {
    // Of the two quaternions of a rotation, take the one nearer to the node's own at present.
    KgeQuaternion rotation, below, above;
    double present[kMaxValues];
    EvaluateLayer(present, Node, Node->GetValueCount(), Time, KeyIndexHint);
    KVNScale(rotation, total, KVNDot(total, present, 4) < 0.0 ? -1.0 : 1.0, 4);

    const KFCurveLayerRule rule{KFCL_QUAT};
    Node->EvaluateCurvesBeforeLayerRecursiveQuat(below, Time, LayerId, KeyIndexHint);
    Node->EvaluateCurvesAfterLayerRecursiveQuat(above, Time, LayerId, KeyIndexHint);
    rule.Invert(below, below);
    rule.Invert(above, above);
    KmQQ(values, below, KmQQ(rotation, rotation, above));
}

} // namespace

// The total candidate.

double* KFCurveNode::CandidateSet(KTime time, double* values, int layerId, int) {
    if (mLayerId != 0)
        return values;
    time = GetWarpedTime(time, true);
    SetUnanimatedChannels(time, values, GetCorrectLayerID(layerId));
    mLayerCandidateState = eTotalCandidate;
    SetTotalCandidate(time, values);

    if (IsQuaternion()) {
        KgeRMatrix matrix;
        KgeQuaternion rotation;
        KmRtoQ(rotation, KmXYZtoR(matrix, values[0], values[1], values[2]));
        double* component = rotation;
        for (int i = 0; i < GetCount(); ++i)
            component = mChildren[i]->CandidateSet(time, component, 0, i);
        return values + 3;
    }
    if (mCurve)
        ++values;
    for (int i = 0; i < GetCount(); ++i)
        values = mChildren[i]->CandidateSet(time, values, 0, i);
    return values;
}

void KFCurveNode::SetTotalCandidate(KTime time, const double* values) {
    if (!CanHoldCandidate())
        return;
    mCandidateState = eTotalCandidate;
    mCandidateTime = time;
    std::copy_n(values, GetTotalCount(), mCandidateValues);
}

/// A channel that has no key in any layer takes its part of the total at once, as a default value. The curve
/// of a node with parent is a channel of that.
void KFCurveNode::SetUnanimatedChannels(KTime time, const double* total, int layerId) {
    if (!CanHoldCandidate())
        return;
    const bool hasOwnChannel = mCurve && !mParent && KeyGetCount(true) == 0;
    const auto isUnanimated = [this](int child) {
        return mChildren[child]->mCurve && KeyGetCountOnChild(child) == 0;
    };
    int child = 0;
    while (child < GetCount() && !isUnanimated(child))
        ++child;
    if (!hasOwnChannel && child == GetCount())
        return;

    double values[kMaxLayeredValues] = {};
    SolveLayer(values, total, time, layerId, nullptr);
    KFCurveNode* layer = GetCorrectLayer(layerId, true);
    if (!layer)
        return;
    const auto setDefault = [](KFCurve* curve, double value) {
        if (!curve)
            return;
        curve->SetValue(static_cast<float>(value));
        curve->CandidateClear();
    };
    if (hasOwnChannel)
        setDefault(layer->mCurve, values[0]);
    const double* value = mCurve ? values + 1 : values;
    for (int i = 0; i < std::min(GetCount(), layer->GetCount()); ++i) {
        if (isUnanimated(i))
            setDefault(layer->mChildren[i]->mCurve, *value);
        value += mChildren[i]->GetValueCount();
    }
}

double* KFCurveNode::CandidateGet(double* values, int) const {
    return IsCandidate() ? std::copy_n(mCandidateValues, std::min(GetTotalCount(), kMaxLayeredValues), values)
                         : values;
}

void KFCurveNode::CandidateGetTotalCandidate(double* values, KTime& time) const {
    std::ranges::copy(mCandidateValues, values);
    time = mCandidateTime;
}

void KFCurveNode::FromTotalCandidateToSpecificCandidate(int layerId) {
    if (mLayerId != 0 || !IsCandidate() || mLayerCandidateState != eTotalCandidate || !CanHoldCandidate())
        return;
    double values[kMaxLayeredValues] = {};
    layerId = GetCorrectLayerID(layerId);
    SolveLayer(values, mCandidateValues, mCandidateTime, layerId, nullptr);
    SetLayerCandidate(mCandidateTime, values, layerId);
    mLayerCandidateState = eConvertedCandidate;
    mCandidateState = eTotalCandidate;
}

// The candidate of one layer.

double* KFCurveNode::CandidateSetSpecificLayer(KTime time, double* values, int layerId) {
    return SetLayerCandidate(GetWarpedTime(time, true), values, GetCorrectLayerID(layerId));
}

double* KFCurveNode::SetLayerCandidate(KTime time, double* values, int layerId) {
    KFCurveNode* layer = this;
    for (;;) {
        // On the whole way, the total is no longer what was proposed.
        layer->mLayerCandidateState = layer->mCandidateState = eNoTotalCandidate;
        if (layer->mLayerId >= layerId)
            break;
        if (!layer->mNextLayer || layer->mNextLayer->mLayerId > layerId)
            layer->LayerInsert(layerId);
        layer = layer->mNextLayer;
        if (!layer)
            return values;
        time = layer->GetWarpedTime(time, true);
    }
    // Files may give a layer another shape than its node has.
    if (layer->mLayerId != layerId || layer->GetValueCount() != GetValueCount())
        return values;

    if (KFCurve* curve = layer->mCurve) {
        curve->CandidateSet(time, *values);
        if (curve->KeyGetCount() == 0)
            curve->SetValue(static_cast<float>(*values));
        ++values;
    }
    for (KFCurveNode* child : layer->mChildren)
        values = child->SetLayerCandidate(child->GetWarpedTime(time, true), values, child->mLayerId);
    return values;
}

double* KFCurveNode::CandidateGetSpecificLayer(double* values, KTime& time, int layerId) {
    layerId = GetCorrectLayerID(layerId);
    KFCurveNode* layer = LayerGet(layerId);
    const bool isPending = IsCandidate() && mLayerCandidateState == eTotalCandidate;
    if (layer) {
        if (isPending)
            FromTotalCandidateToSpecificCandidate(layerId);
        return layer->CandidateGetWithTime(values, time);
    }
    if (isPending) {
        time = mCandidateTime;
        SolveLayer(values, mCandidateValues, time, layerId, nullptr);
        return values;
    }
    GetZeroValues(values);
    return nullptr;
}

double* KFCurveNode::CandidateGetWithTime(double* values, KTime& time) const {
    VisitCurves(nullptr, false, [&](const KFCurve& curve) {
        *values++ = curve.CandidateGet();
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
    mCandidateTime = kPlusInfinity;
    mLayerCandidateState = mCandidateState = eNoTotalCandidate;
    for (KFCurveNode* child : mChildren)
        child->ClearOwnCandidates(clearLayers);
    if (clearLayers)
        CandidateClearSubLayers();
}

bool KFCurveNode::CandidateClearSubLayers() {
    if (mNextLayer) {
        mNextLayer->CandidateClearSubLayers();
        mNextLayer->ClearOwnCandidates(false);
    }
    return true;
}

// What a layer must hold.

void KFCurveNode::SolveLayer(double* values, const double* total, KTime time, int layerId,
                             int* keyIndexHint) {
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
    const WantedLayer wanted{this, time, layerId, keyIndexHint};
    const int count = GetValueCount();
    const bool fits = count <= kMaxLayeredValues;
    if (fits && (mLayerType == 0 || mLayerType == KFCL_ADD))
        wanted.SolveSum(values, total);
    else if (fits && mLayerType == KFCL_MULT)
        wanted.SolveProduct(values, total);
    else if (count == 3 && mLayerType == KFCL_EULER_XYZ)
        wanted.SolveAngles(values, total);
    else if (count == 4 && mLayerType == KFCL_QUAT)
        wanted.SolveQuaternion(values, total);
    else
        std::copy_n(total, std::min(count, kMaxLayeredValues), values);
}

void KFCurveNode::EvaluateCurvesExceptLayerRecursiveAdd(double* values, KTime time, int layerId,
                                                        int* keyIndexHint) {
    ComposeLayers(this, KFCL_ADD, values, std::not_equal_to(), layerId, time, keyIndexHint);
}

void KFCurveNode::EvaluateCurvesExceptLayerRecursiveMult(double* values, KTime time, int layerId,
                                                         int* keyIndexHint) {
    ComposeLayers(this, KFCL_MULT, values, std::not_equal_to(), layerId, time, keyIndexHint);
}

void KFCurveNode::EvaluateCurvesBeforeLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                             int* keyIndexHint) {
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
    KTime keyTime = IsCandidate() ? mCandidateTime : kPlusInfinity;
    if (time != kPlusInfinity) {
        keyTime = mObjectLayer->GetWarpedTime(time, true);
        if (IsCandidate()) {
            double total[kMaxLayeredValues];
            CandidateEvaluate(total, time, keyIndexHint);
        }
    }

    if (keyTime != kPlusInfinity && (keyNeutral || IsCandidate())) {
        double values[kMaxLayeredValues] = {};
        if (keyNeutral)
            GetZeroValues(values);
        else
            SolveLayer(values, mCandidateValues, keyTime, layerId, keyIndexHint);
        FitToLayer(values, keyTime, layerId, keyNeutral);
        if (SetLayerCandidate(keyTime, values, layerId) != values)
            CandidateKeySpecificLayer(keyIndexHint, layerId, channels, interpolation, tangeantMode,
                                      continuity, overrideKey, keyTime, tolerance);
    }
    return mObjectLayer->CandidateClear(0, true);
}

/// Values that were proposed for the layer itself take the place of those that follow from a total. Angles
/// stay next to those that the layer has now.
void KFCurveNode::FitToLayer(double* values, KTime time, int layerId, bool keyNeutral) {
    KFCurveNode* layer = LayerGet(layerId);
    if (!layer || layer->GetValueCount() != GetValueCount())
        return;
    const bool isFromTotal = mLayerCandidateState != eNoTotalCandidate;
    if (!isFromTotal && !keyNeutral) {
        layer->EvaluateOwnLayer(values, time, nullptr, true);
    } else if (isFromTotal && mLayerType == KFCL_EULER_XYZ && HasMemberCurves(3)) {
        double present[kMaxLayeredValues];
        layer->EvaluateOwnLayer(present, time, nullptr, false);
        GetContinuousAngles(values, values, present, mRotationOrder);
    }
}

bool KFCurveNode::CandidateKeySpecificLayer(int* keyIndexHint, int layerId, const bool* channels,
                                            int interpolation, int tangeantMode, int continuity,
                                            bool overrideKey, KTime time, double tolerance) {
    if (const KFCurveNode* layer = GetLayerNode(layerId))
        layer->VisitCurves(channels, false, [&](KFCurve& curve) {
            curve.CandidateKey(keyIndexHint, interpolation, tangeantMode, continuity, overrideKey, time,
                               tolerance);
        });
    return true;
}

// Saving and restoring.

KFCurveNodeCandidateState::~KFCurveNodeCandidateState() { Clear(); }

void KFCurveNodeCandidateState::Clear() {
    for (KFCurveNodeCandidateState*& subState : mSubStates)
        delete std::exchange(subState, nullptr);
    delete std::exchange(mLayerState, nullptr);
}

void KFCurveNodeCandidateState::Dump(int depth) const {
    const auto write = [depth](auto... arguments) {
        for (int i = 0; i < depth; ++i)
            KNoTraceFnc(" ");
        KNoTraceFnc(arguments...);
    };
    const double* total = mCandidateTotalValue;
    write("mSpecificCandidateMethod = %d\n", mSpecificCandidateMethod);
    write("mTotalCandidateMethod = %d\n", mTotalCandidateMethod);
    write("mCandidateTotalValue = %f, %f, %f, %f\n", total[0], total[1], total[2], total[3]);
    write("mCandidateTotalTime = %f\n", mCandidateTotalTime.GetSecondDouble());
    write("mCandidateSpecificValue = %f\n", mCandidateSpecificValue);
    write("mFCurveValue = %f\n", mFCurveValue);
    write("mCandidateSpecificTime = %f\n", mCandidateSpecificTime.GetSecondDouble());
    write("mLayerState:\n");
    if (mLayerState)
        mLayerState->Dump(depth + 1);
    for (int i = 0; i < kMaxValues; ++i) {
        write("mSubStates[%d]:\n", i);
        if (mSubStates[i])
            mSubStates[i]->Dump(depth + 1);
    }
}

void KFCurveNode::GetCandidateState(KFCurveNodeCandidateState& state) const {
    state.Clear();
    state.mLayerID = mLayerId;
    state.mSpecificCandidateMethod = mLayerCandidateState;
    state.mTotalCandidateMethod = mCandidateState;
    std::ranges::copy(mCandidateValues, state.mCandidateTotalValue);
    state.mCandidateTotalTime = mCandidateTime;
    if (mCurve) {
        state.mCandidateSpecificValue = mCurve->CandidateGet();
        state.mCandidateSpecificTime = mCurve->CandidateGetTime();
        state.mFCurveValue = mCurve->GetValue();
    }

    // Further children have no candidate that this node could share with them, and keep theirs.
    const auto save = [](const KFCurveNode* node) {
        auto* saved = new KFCurveNodeCandidateState;
        node->GetCandidateState(*saved);
        return saved;
    };
    for (int i = 0; i < std::min(GetCount(), kMaxLayeredValues); ++i)
        state.mSubStates[i] = save(mChildren[i]);
    if (mNextLayer)
        state.mLayerState = save(mNextLayer);
}

void KFCurveNode::SetCandidateState(const KFCurveNodeCandidateState& state, bool removeNewLayers) {
    RestoreCandidates(state);

    // Both chains run by layer id.
    const KFCurveNodeCandidateState* saved = state.mLayerState;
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
    mLayerCandidateState = state.mSpecificCandidateMethod;
    mCandidateState = state.mTotalCandidateMethod;
    std::ranges::copy(state.mCandidateTotalValue, mCandidateValues);
    mCandidateTime = state.mCandidateTotalTime;
    if (mCurve) {
        mCurve->CandidateSet(state.mCandidateSpecificTime, state.mCandidateSpecificValue);
        mCurve->SetValue(static_cast<float>(state.mFCurveValue));
    }
    for (int i = 0; i < std::min(GetCount(), kMaxLayeredValues); ++i)
        if (state.mSubStates[i])
            mChildren[i]->SetCandidateState(*state.mSubStates[i], false);
}

} // namespace ozaplugins_200602_KFCurve
