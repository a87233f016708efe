#include "ozafilesdk/scene/kozatransformconverter.h"

#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvedeviation.h"
#include "kfcurve/kfcurveextrapolatedkeys.h"
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "kfcurve/kfcurvenode.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <utility>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

/// The time between two samples. A rate that gives no whole tick cannot be sampled with.
KTime GetSamplingPeriod(double frameRate) {
    constexpr double defaultRate = 30.0;
    const double ticks = KTime::kTicksPerSecond / frameRate;
    const bool isUsable = ticks >= 1 && ticks < 1e18;
    KTime period;
    period.SetSecondDouble(1.0 / (isUsable ? frameRate : defaultRate));
    return period;
}

/// Nobody hears of what becomes of a take's curves while it lives: who did might destroy them. The properties
/// follow when the whole tree is converted.
class QuietCurves {
public:
    explicit QuietCurves(KFCurveNode& root) : mRoot(root) { Begin(mRoot); }
    ~QuietCurves() { End(mRoot); }
    QuietCurves(const QuietCurves&) = delete;
    QuietCurves& operator=(const QuietCurves&) = delete;

private:
    static void Begin(KFCurveNode& node) {
        node.CallbackEnable(false);
        if (KFCurve* curve = node.FCurveGet())
            curve->KeyModifyBegin();
        for (int i = 0; i < node.GetCount(); ++i)
            Begin(*node.Get(i));
    }
    static void End(KFCurveNode& node) {
        node.CallbackClear();
        node.CallbackEnable(true);
        if (KFCurve* curve = node.FCurveGet()) {
            curve->CallbackClear();
            curve->KeyModifyEnd();
        }
        for (int i = 0; i < node.GetCount(); ++i)
            End(*node.Get(i));
    }

    KFCurveNode& mRoot;
};

void MoveCurve(KFCurve& curve, double shift) {
    curve.SetValue(static_cast<float>(curve.GetValue() + shift));
    for (int key = 0; key < curve.KeyGetCount(); ++key)
        curve.KeyIncValue(key, static_cast<float>(shift));
}

/// Of the time warps above a channel, the nearest one counts.
void PassTimeWarpOn(KFCurveNode& node) {
    KFCurveNode* warp = node.TimeWarpGet();
    for (int i = 0; warp && i < node.GetCount(); ++i)
        if (!node.Get(i)->TimeWarpGet())
            node.Get(i)->TimeWarpSet(warp);
    node.TimeWarpSet(nullptr);
}

/// Removes keys that add nothing from the transform of a take, when that is asked for. Its first and its last
/// key tell how long the animation is, so there are some at their times afterwards, too.
class KeyReducer {
public:
    explicit KeyReducer(const KOzaTakeNode& take) {
        for (const char* name : {"T", "R", "S"}) {
            KFCurveNode* channel = take.FindTransformChannel(name);
            for (int i = 0; channel && !channel->GetUseQuaternion() && i < channel->GetCount(); ++i) {
                KFCurveNode* node = channel->Get(i);
                const bool hasKeys = node->FCurveGet() && node->FCurveGet()->KeyGetCount() > 0;
                mMembers.emplace_back(node, hasKeys);
                // Under a time warp, keys are at other times than what they show.
                if (hasKeys && !channel->TimeWarpGet() && !node->TimeWarpGet())
                    Widen(mSpan, *node->FCurveGet());
            }
        }
    }

    void Apply(bool reducesKeys) const {
        KFCurveFilterConstantKeyReducer reducer;
        KTimeSpan span = kNoSpan;
        KFCurve* still = nullptr;
        for (const auto& [node, hadKeys] : mMembers) {
            reducer.SetKeepFirstAndLastKeys(hadKeys);
            if (reducesKeys)
                reducer.Apply(*node, false);
            KFCurve* curve = node->FCurveGet();
            if (curve && curve->KeyGetCount() > 0)
                Widen(span, *curve);
            if (curve && IsFlat(*curve) && !GoesOnBeyondKeys(*curve) &&
                (!still || (hadKeys && still->KeyGetCount() == 0)))
                still = curve;
        }
        // Where all that moves repeats a shorter time, a channel that stands still takes the keys.
        for (const KTime end : {mSpan.GetStart(), mSpan.GetStop()})
            if (still && mSpan.GetStart() <= mSpan.GetStop() &&
                (end < span.GetStart() || end > span.GetStop()))
                still->KeyInsertValue(end, still->Evaluate(end));
    }

private:
    static constexpr KTimeSpan kNoSpan{kPlusInfinity, kMinusInfinity};

    static void Widen(KTimeSpan& span, const KFCurve& curve) {
        span = {std::min(span.GetStart(), curve.KeyGetTime(0)),
                std::max(span.GetStop(), curve.KeyGetTime(curve.KeyGetCount() - 1))};
    }

    KSdkVector<std::pair<KFCurveNode*, bool>> mMembers;
    KTimeSpan mSpan = kNoSpan;
};

/// Whether what a node shows depends on more than its keys.
bool GoesOnBeyondKeys(const KFCurveNode& node) {
    const KFCurve* curve = node.FCurveGet();
    if (node.LayerGet() || node.TimeWarpGet() || (curve && GoesOnBeyondKeys(*curve)))
        return true;
    for (int i = 0; i < node.GetCount(); ++i)
        if (GoesOnBeyondKeys(*node.Get(i)))
            return true;
    return false;
}

} // namespace

void KOzaTransformConverter::Begin(double frameRate, bool reducesKeys) {
    Reset();
    SetResamplingPeriod(GetSamplingPeriod(frameRate));
    SetResampleTranslation(false);
    // The filter's own reduction would make takes shorter.
    SetApplyConstantKeyReducer(false);
    mReducesKeys = reducesKeys;
    mTransform = nullptr;
}

void KOzaTransformConverter::Limit(KgeTVector& T, KgeRVector& R, KgeSVector& S) const {
    if (!mTransform)
        return;
    mTransform->mTranslationLimit.Clamp(T);
    mTransform->ClampRotation(R);
    mTransform->mScalingLimit.Clamp(S);
}

void KOzaTransformConverter::ConvertTakes(KOzaNode& node, const KOzaVector4& shift, bool isNeeded) {
    node.InvalidateEvaluation();
    if (!isNeeded && shift == KOzaVector4())
        return;
    for (int i = 0; i < node.GetTakeNodeCount(); ++i) {
        KOzaTakeNode& take = *node.GetTakeNode(i);
        KFCurve* const curves[] = {take.GetTranslationX(), take.GetTranslationY(), take.GetTranslationZ()};
        if (std::count(std::begin(curves), std::end(curves), nullptr) > 0)
            continue;
        const QuietCurves quiet(*take.GetKFCurveNode());
        if (isNeeded)
            ConvertTake(take);
        for (int axis = 0; axis < 3; ++axis) {
            if (shift[axis] != 0.0)
                MoveCurve(*curves[axis], shift[axis]);
        }
    }
}

void KOzaTransformConverter::ConvertTake(KOzaTakeNode& take) {
    KFCurveNode& transform = *take.GetKFCurveNode()->FindRecursive("Transform");
    PassTimeWarpOn(*take.GetKFCurveNode());
    PassTimeWarpOn(transform);
    if (KFCurveNode* rotation = transform.FindRecursive("R"))
        rotation->SetRotationOrder(GetSourceRotationOrder().mOrder);
    if (GoesOnBeyondKeys(transform))
        SetPlayedSpan(GetPlayedSpan(take.GetName()));
    const KeyReducer reducer(take);
    Apply(transform, true);
    // A flat curve that loses its keys gets another default value: here, that of the node at rest.
    if (!take.IsDefaultTake())
        reducer.Apply(mReducesKeys);
}

const KTimeSpan& KOzaTransformConverter::GetPlayedSpan(const char* takeName) {
    const auto known = mPlayedSpans.find(takeName);
    return known != mPlayedSpans.end()
               ? known->second
               : mPlayedSpans.emplace(takeName, FindPlayedSpan(takeName)).first->second;
}

/// From the first key of all nodes to the last, and wherever the scene says.
KTimeSpan KOzaTransformConverter::FindPlayedSpan(const char* takeName) const {
    KTime start = kPlusInfinity, stop = kMinusInfinity;
    KOzaNode* top = mRoot;
    while (top->GetParent())
        top = top->GetParent();
    top->GetAnimationInterval(takeName, start, stop);

    const KOzaSdkManager& manager = mRoot->GetSdkManager();
    for (int i = 0; i < manager.GetKOzaSceneCount(); ++i) {
        const KOzaScene& scene = *manager.GetKOzaScene(i);
        const KOzaTakeInfo* info =
            scene.GetEntity() == mRoot->GetEntity() ? scene.GetTakeInfo(takeName) : nullptr;
        if (info && info->mLocalTimeSpan != KTimeSpan()) {
            start = std::min(start, info->mLocalTimeSpan.GetStart());
            stop = std::max(stop, info->mLocalTimeSpan.GetStop());
        }
    }
    return {start, stop};
}

} // namespace ozaplugins_200602
