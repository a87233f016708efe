#include "kfcurve/kfcurveplotting.h"

#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvefidelity.h"
#include "kfcurve/kfcurveplottedvalues.h"

#include <cmath>
#include <memory>

namespace ozaplugins_200602_KFCurve {

namespace {

constexpr int kMaxValues = KFCurveNode::kMaxLayeredValues;

using PlotOwner = std::unique_ptr<KFCurveNode>;

/// The keys of all layers of a node, read in the order of time.
class SourceKeys {
public:
    explicit SourceKeys(KFCurveNode& node) {
        for (KFCurveNode* layer = &node; layer; layer = layer->LayerGet())
            for (int i = 0; i < kMaxValues; ++i)
                mPositions.Add({layer->GetCount() <= kMaxValues ? GetValueCurve(*layer, i) : nullptr, 0});
        for (int i = 0; i < mPositions.GetCount(); i += kMaxValues)
            mLayers.Add(&mPositions[i]);
    }

    KTime GetNextTime(KTime time, KArrayTemplate<int>& slots) {
        return GetNextSmartPlotTime(&time, mLayers, mLayers.GetCount(), &slots);
    }

private:
    KArrayTemplate<KFCurveSmartMergeInfos> mPositions;
    KArrayTemplate<KFCurveSmartMergeInfos*> mLayers;
};

/// The times at which a plot samples: once a period, and for a smart plot also at each source key and the
/// tolerance before and behind it, where its slopes are measured.
class SampleTimes {
public:
    SampleTimes(KFCurveNode& node, KTime start, KTime period, const KSmartPlotOptions* smartOptions)
        : mTime(start), mPeriod(period), mNextOfPeriod(start) {
        if (!smartOptions)
            return;
        // The smart plot begins with a key, whatever the source has there.
        mKeys = std::make_unique<SourceKeys>(node);
        mTolerance = smartOptions->keyTimeTolerance;
        mNextKey = start;
        for (int i = 0; i < std::max(node.GetCount(), 1); ++i)
            mKeyedValues.Add(i);
    }

    KTime GetTime() const { return mTime; }
    bool IsKeyTime() const { return mTime == mNextKey; }
    /// The values that have a key at a key time.
    const KArrayTemplate<int>& GetKeyedValues() const { return mKeyedValues; }

    void Advance() {
        if (mTime == mNextOfPeriod)
            mNextOfPeriod = AddSaturated(mTime, mPeriod);
        if (IsKeyTime()) {
            mBehindKey = AddSaturated(mTime, mTolerance);
            mNextKey = mKeys->GetNextTime(mTime, mKeyedValues);
        }

        KTime next = mNextOfPeriod;
        for (const KTime time : {mNextKey - mTolerance, mNextKey, mBehindKey})
            if (mTime < time)
                next = std::min(next, time);
        mTime = next;
    }

private:
    KTime mTime;
    KTime mPeriod;
    KTime mNextOfPeriod;

    std::unique_ptr<SourceKeys> mKeys;
    KTime mTolerance;
    KTime mNextKey = kPlusInfinity;
    KTime mBehindKey = kPlusInfinity;
    KArrayTemplate<int> mKeyedValues;
};

/// What is plotted: the value of a node, or what one of its layers must hold for it to have another value.
class PlottedValue {
public:
    PlottedValue(KFCurveNode& node, KArrayTemplate<int>* layerIds, int layerId, KFCurveNode* target,
                 bool useTimeWarp)
        : mNode(node), mLayerIds(layerIds), mLayerId(layerId), mTarget(target), mUsesTimeWarp(useTimeWarp) {
        if (target)
            KFCurve_PrepareForSolving(&node, layerIds, layerId, mBelow, mAbove);
    }

    void Evaluate(double (&values)[kMaxValues], KTime time) {
        if (mUsesTimeWarp)
            time = mNode.GetWarpedTime(time, false);
        if (!mTarget)
            return EvaluateLayers(values, mNode, time, mLayerIds, &mKeyHint);

        double target[kMaxValues] = {};
        mTarget->EvaluateSpecificLayer(target, time, mTarget->GetLayerID(), &mKeyHint);
        KFCurve_CandidateSolveInLayers(&mNode, values, target, time, mBelow, mAbove, mLayerId, &mKeyHint,
                                       mLastSolution);
        std::copy_n(values, kMaxValues, mLastSolution);
    }

private:
    KFCurveNode& mNode;
    KArrayTemplate<int>* mLayerIds;
    int mLayerId;
    KFCurveNode* mTarget;
    bool mUsesTimeWarp;

    KArrayTemplate<KFCurveNode*> mBelow;
    KArrayTemplate<KFCurveNode*> mAbove;
    double mLastSolution[kMaxValues] = {0.0, 0.0, 0.0, 1.0};
    int mKeyHint = 0;
};

PlotOwner CreateEmptyPlot(KFCurveNode& node) {
    PlotOwner plot(node.CloneTemplate(false, false, false, -1));
    plot->CreateFCurve();
    return plot;
}

/// Makes a key of each sample, the last of which lies behind the stop. Keys at source keys go to the sparse
/// plot too, when there is one.
void Sample(KFCurveNode& dense, KFCurveNode* sparse, PlottedValue& value, SampleTimes& times, KTime stop,
            bool continuesRotation) {
    for (;; times.Advance()) {
        const KTime time = times.GetTime();
        double values[kMaxValues] = {};
        value.Evaluate(values, time);
        if (continuesRotation)
            dense.GetContinuousRotation(values, values, time);

        if (sparse && times.IsKeyTime())
            for (const int i : times.GetKeyedValues())
                if (KFCurve* curve = GetValueCurve(*sparse, i))
                    curve->KeyAppendFast(time, static_cast<float>(values[i]));
        dense.KeyAppend(time, values, false);
        if (stop < time)
            return;
    }
}

/// Gives a value a last key at the stop when it still changes behind its last source key: the next one may
/// lie behind the stop, and in layers an angle depends on the keys of the others too.
void ContinueToStop(KFCurve& sparse, const KFCurve& dense, KTime stop, double tolerance) {
    const int last = sparse.KeyGetCount() - 1;
    const KTime lastTime = sparse.KeyGetTime(last);
    const double lastValue = sparse.KeyGetValue(last);
    bool changes = false;
    for (int i = dense.KeyFindAtOrAfter(lastTime); !changes && i < dense.KeyGetCount(); ++i)
        changes = std::abs(dense.KeyGetValue(i) - lastValue) > tolerance;
    if (changes && lastTime < stop)
        sparse.KeyAppendFast(stop, dense.Evaluate(stop));
}

void FollowDensePlot(KFCurveNode& sparse, KFCurveNode& dense, KTime stop, const KSmartPlotOptions& options) {
    if (options.increaseFidelity)
        for (int i = 0; i < GetPlottedValueCount(sparse); ++i)
            ContinueToStop(*GetValueCurve(sparse, i), *GetValueCurve(dense, i), stop,
                           options.fidelityTolerance);
    if (options.breakTangents)
        KFCURVE_BreakTangents(&sparse, &dense, options.keyTimeTolerance, options.slopeThreshold);
    if (options.increaseFidelity)
        KFCURVE_IncreaseFidelity(&sparse, &dense, options.fidelityTolerance, options.fidelitySubdivisions,
                                 options.fidelityBreakTangents, options.keyTimeTolerance,
                                 options.slopeThreshold, false, nullptr, nullptr);
}

// What becomes of the plot.

/// Null when the layer would be the last one, and for a node that takes no layers.
KFCurveNode* GetLayerToWrite(KFCurveNode& node, int layerId) {
    const KFCurveNode* layer = &node;
    while (layer && layer->GetLayerID() < layerId)
        layer = layer->LayerGet();
    if (!layer || layerId < node.GetLayerID())
        return nullptr;
    if (layer->GetLayerID() > layerId)
        node.CreateLayerAt(layerId);
    return node.LayerGet(layerId);
}

void ResetSpan(KFCurveNode& layer, KTime start, KTime stop) {
    double neutralValues[kMaxValues] = {};
    if (GetPlottedValueCount(layer) > 0)
        layer.GetZeroValues(neutralValues);
    for (int i = 0; i < GetPlottedValueCount(layer); ++i) {
        KFCurve neutral;
        neutral.SetValue(static_cast<float>(neutralValues[i]));
        GetValueCurve(layer, i)->Replace(&neutral, start, stop, false, true);
    }
}

void RemoveLayer(KFCurveNode& node, int layerId) {
    if (layerId != 0)
        node.RemoveLayer(layerId, true);
    else if (KFCurveNode* objectLayer = node.LayerGet(0))
        for (int i = 0; i < kMaxValues; ++i)
            if (KFCurve* curve = GetValueCurve(*objectLayer, i))
                curve->KeyClear();
}

void ReplaceCurves(KFCurveNode& node, KFCurveNode& plot, bool keepLook) {
    for (int i = 0; i < kMaxValues; ++i) {
        const KFCurve* plotted = GetValueCurve(plot, i);
        KFCurveNode* receiver = GetValueNode(node, i);
        if (!plotted || !receiver)
            continue;
        KFCurve* curve = KFCurveCreate();
        curve->CopyFrom(*plotted);
        if (const KFCurve* replaced = receiver->FCurveGet(); replaced && keepLook) {
            curve->SetColor(replaced->GetColor());
            curve->SetWasData(replaced->GetWasData());
        }
        receiver->FCurveReplace(curve);
    }
}

} // namespace

KTime GetNextSmartPlotTime(KTime* current, KFCurveSmartMergeInfos** infos, int layerCount,
                           KArrayTemplate<int>* slots) {
    KTime next = kPlusInfinity;
    for (int layer = 0; layer < layerCount; ++layer)
        for (int slot = 0; slot < kMaxValues; ++slot) {
            auto& [curve, key] = infos[layer][slot];
            while (curve && key < curve->KeyGetCount() && curve->KeyGetTime(key) <= *current)
                ++key;
            if (!curve || key >= curve->KeyGetCount() || curve->KeyGetTime(key) > next)
                continue;

            if (slots && curve->KeyGetTime(key) < next)
                slots->Empty();
            next = curve->KeyGetTime(key);
            if (slots)
                slots->AddUnique(slot);
        }
    return next;
}

int KFCurve_PlotInLayers(KFCurveNode* node, KArrayTemplate<int>* layerIds, int layerId, unsigned int flags,
                         KTime start, KTime stop, KTime period, KFCurveNode* destination, KFCurveNode* source,
                         bool useTimeWarp, KSmartPlotOptions* options) {
    const int valueCount = GetPlottedValueCount(*node);
    if (valueCount == 0 || (source && GetPlottedValueCount(*source) != valueCount) ||
        GetSampleCount(start, stop, period) == 0)
        return 0;
    KFCurveNode* written = nullptr;
    if (flags & (kPlotReplaceSpan | kPlotReplaceCurves)) {
        written = GetLayerToWrite(*node, layerId);
        if (!written)
            return 0;
    }

    // Stepped curves are merged, since samples would miss their steps. Only the plain value can be had so.
    const bool isSmart = options && options->smartPlot;
    const bool isWarped = useTimeWarp && node->TimeWarpGet();
    PlotOwner plot = CreateEmptyPlot(*node);
    if (isSmart && !layerIds && !source && !isWarped &&
        KFCURVE_IsAllSameInterpolation(node, kCurveConstant, true)) {
        KFCURVE_ConstantCurveMerge(plot.get(), node, start, stop);
    } else {
        PlottedValue value(*node, layerIds, layerId, source, useTimeWarp);
        SampleTimes times(*node, start, period, isSmart ? options : nullptr);
        PlotOwner sparse = isSmart ? CreateEmptyPlot(*node) : nullptr;
        Sample(*plot, sparse.get(), value, times, stop, !source && plot->GetLayerType() == KFCL_EULER_XYZ);
        if (isSmart)
            FollowDensePlot(*sparse, *plot, stop, *options);
        if (isSmart && !options->keepDensePlot)
            plot = std::move(sparse);
    }

    // The layers that went into the plot.
    if (flags & kPlotResetLayers) {
        for (KFCurveNode* layer = node; layer; layer = layer->LayerGet())
            if (layerIds ? layerIds->Find(layer->GetLayerID()) >= 0 : layer != written)
                ResetSpan(*layer, start, stop);
    } else if ((flags & kPlotRemoveLayers) && layerIds) {
        for (const int id : *layerIds)
            if (!written || id != layerId)
                RemoveLayer(*node, id);
    }

    if (destination)
        ReplaceCurves(*destination, *plot, false);
    if (flags & kPlotReplaceSpan)
        written->Replace(plot.get(), start, stop, false, true);
    else if (flags & kPlotReplaceCurves)
        ReplaceCurves(*written, *plot, true);
    return 1;
}

} // namespace ozaplugins_200602_KFCurve
