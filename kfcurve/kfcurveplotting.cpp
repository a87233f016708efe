#include "kfcurve/kfcurveplotting.h"

#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvefidelity.h"
#include "kfcurve/kfcurveplottedvalues.h"
#include "kfcurve/kfcurvesteps.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KSdkVector;

namespace {

constexpr int kMaxValues = KFCurveNode::kMaxLayeredValues;

using PlotOwner = std::unique_ptr<KFCurveNode>;

/// The keys of all layers of a node, read in the order of time.
class SourceKeys {
public:
    K_SDK_ALLOCATED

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
        : mNode(node), mPeriod(period), mNextOfPeriod(start), mTime(GetNextOfPeriod()) {
        if (!smartOptions)
            return;
        // The smart plot begins with a key, whatever the source has there.
        mKeys.reset(new SourceKeys(node));
        mTolerance = smartOptions->keyTimeTolerance;
        mNextKey = mTime;
        for (int i = 0; i < std::max(node.GetCount(), 1); ++i)
            mKeyedValues.Add(i);
    }

    KTime GetTime() const { return mTime; }
    bool IsKeyTime() const { return mTime == mNextKey; }
    /// The values that have a key at a key time.
    const KArrayTemplate<int>& GetKeyedValues() const { return mKeyedValues; }

    void Advance() {
        if (mTime >= mNextOfPeriod)
            mNextOfPeriod = AddSaturated(mNextOfPeriod, mPeriod);
        if (IsKeyTime()) {
            mBehindKey = AddSaturated(mTime, mTolerance);
            mNextKey = mKeys->GetNextTime(mTime, mKeyedValues);
        }

        KTime next = GetNextOfPeriod();
        for (const KTime time : {mNextKey - mTolerance, mNextKey, mBehindKey})
            if (mTime < time)
                next = std::min(next, time);
        mTime = next;
    }

private:
    KTime GetNextOfPeriod() const { return GetSampleTime(mNextOfPeriod, mNode, mPeriod); }

    const KFCurveNode& mNode;
    KTime mPeriod;
    KTime mNextOfPeriod;
    KTime mTime;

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
        : mNode(node), mLayerIds(layerIds), mLayerId(layerId), mTarget(target), mUsesTimeWarp(useTimeWarp) {}

    void Evaluate(double (&values)[kMaxValues], KTime time) {
        if (mUsesTimeWarp)
            time = mNode.GetWarpedTime(time, false);
        mNode.GetZeroValues(values);
        const KFCurveLayerChain chain(mNode, time, &mKeyHint, false, [this](const KFCurveNode& layer) {
            const int id = layer.GetLayerID();
            return !mLayerIds || mLayerIds->Find(id) >= 0 || (mTarget && id == mLayerId);
        });
        if (!mTarget)
            return chain.Compose(values);

        double target[kMaxValues] = {};
        mTarget->EvaluateSpecificLayer(target, time, mTarget->GetLayerID(), &mTargetHint);
        if (chain.begin() == chain.end())
            std::copy_n(target, kMaxValues, values);
        else
            chain.Solve(values, target, mLayerId);
        if (mNode.GetLayerType() == KFCL_EULER_XYZ)
            GetContinuousAngles(values, values, mLastSolution, mNode.GetRotationOrder());
        std::copy_n(values, kMaxValues, mLastSolution);
    }

private:
    KFCurveNode& mNode;
    KArrayTemplate<int>* mLayerIds;
    int mLayerId;
    KFCurveNode* mTarget;
    bool mUsesTimeWarp;

    double mLastSolution[kMaxValues] = {0.0, 0.0, 0.0, 1.0};
    int mKeyHint = 0;
    int mTargetHint = 0;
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
/// lie behind the stop, and in layers an angle depends on the keys of the others too. Half the tolerance is
/// for what the dense plot's keys do not show. A plot that replaces a span always ends with one.
void ContinueToStop(KFCurve& sparse, const KFCurve& dense, KTime stop, double tolerance, bool replacesSpan) {
    const int last = sparse.KeyGetCount() - 1;
    const KTime lastTime = sparse.KeyGetTime(last);
    const double lastValue = sparse.KeyGetValue(last);
    bool changes = replacesSpan;
    for (int i = dense.KeyFindAtOrAfter(lastTime); !changes && i < dense.KeyGetCount(); ++i)
        changes = std::abs(dense.KeyGetValue(i) - lastValue) > 0.5 * tolerance;
    if (changes && lastTime < stop)
        sparse.KeyAppendFast(stop, dense.Evaluate(stop));
}

/// What is plotted, at one time. Angles are those next to the dense plot's.
struct ExactSample {
    KTime Time;
    double Values[kMaxValues] = {};

    ExactSample(PlottedValue& value, const KFCurveNode& dense, KTime time) : Time(time) {
        value.Evaluate(Values, time);
        if (dense.GetLayerType() != KFCL_EULER_XYZ)
            return;
        double reference[kMaxValues];
        dense.Evaluate(reference, time);
        GetContinuousAngles(Values, Values, reference, dense.GetRotationOrder());
    }
};

/// The middles of the spans beside samples where a value bends so much that it may leave a part of the
/// tolerance between them.
KSdkVector<KTime> GetTimesInBends(const KSdkVector<ExactSample>& samples, int valueCount, double tolerance) {
    constexpr KTime shortestSpan(KTime::kTicksPerSecond / 1000);
    KSdkVector<KTime> times;
    const auto divide = [&](const ExactSample& from, const ExactSample& to) {
        const KTime middle = from.Time + (to.Time - from.Time) / KTime(2);
        if (to.Time - from.Time > shortestSpan && (times.empty() || times.back() < middle))
            times.push_back(middle);
    };
    for (std::size_t i = 1; i + 1 < samples.size(); ++i) {
        const ExactSample &before = samples[i - 1], &sample = samples[i], &after = samples[i + 1];
        const double part =
            GetSecondsBetween(before.Time, sample.Time) / GetSecondsBetween(before.Time, after.Time);
        // Where it bends sharply, a value may be as far from the chords of these spans as from that of both.
        bool bends = false;
        for (int value = 0; value < valueCount; ++value) {
            const double chord = (1.0 - part) * before.Values[value] + part * after.Values[value];
            bends |= std::abs(sample.Values[value] - chord) > 0.1 * tolerance;
        }
        if (bends) {
            divide(before, sample);
            divide(sample, after);
        }
    }
    return times;
}

/// At the keys of both plots, and between those of the dense one; closer where values bend.
KSdkVector<ExactSample> GetExactSamples(PlottedValue& value, KFCurveNode& sparse, KFCurveNode& dense,
                                        KTime stop, double tolerance) {
    constexpr int partsPerKey = 4;
    KSdkVector<KTime> times = {stop};
    const KFCurve& keys = *GetValueCurve(dense, 0);
    for (int key = 0; key < keys.KeyGetCount() - 1; ++key) {
        const KTime start = keys.KeyGetTime(key);
        const KTime step = (keys.KeyGetTime(key + 1) - start) / KTime(partsPerKey);
        for (int part = 0; part < partsPerKey && start + step * part < stop; ++part)
            times.push_back(start + step * part);
    }
    for (int i = 0; i < GetPlottedValueCount(sparse); ++i)
        for (int key = 0; key < GetValueCurve(sparse, i)->KeyGetCount(); ++key)
            times.push_back(GetValueCurve(sparse, i)->KeyGetTime(key));
    std::ranges::sort(times);
    times.erase(std::unique(times.begin(), times.end()), times.end());

    KSdkVector<ExactSample> samples;
    do {
        const auto formerCount = static_cast<std::ptrdiff_t>(samples.size());
        for (const KTime time : times)
            samples.emplace_back(value, dense, time);
        std::inplace_merge(samples.begin(), samples.begin() + formerCount, samples.end(),
                           [](const ExactSample& a, const ExactSample& b) { return a.Time < b.Time; });
        times = GetTimesInBends(samples, GetPlottedValueCount(sparse), tolerance);
    } while (!times.empty() && samples.size() < kMaxSampleCount);
    return samples;
}

/// Brings one curve of a smart plot within the tolerance of the samples, between its keys too.
class CurveFit {
public:
    CurveFit(KFCurve& curve, const KSdkVector<ExactSample>& samples, int value, double tolerance)
        : mCurve(curve), mSamples(samples), mValue(value), mTolerance(tolerance) {}

    void Run() {
        MakeKeysExact();
        bool isFitting = true;
        std::size_t next = 0;
        for (int key = 0; key < mCurve.KeyGetCount() - 1; ++key) {
            // The samples from one key to the next. Those a few ticks apart would tell no slope.
            constexpr KTime shortestStep(KTime::kTicksPerSecond / 10000);
            const KTime end = mCurve.KeyGetTime(key + 1);
            mPoints.clear();
            for (; mSamples[next].Time < end; ++next)
                if (const KTime time = mSamples[next].Time;
                    mPoints.empty() ||
                    (time - mPoints.back().Time >= shortestStep && end - time >= shortestStep))
                    mPoints.push_back({time, mSamples[next].Values[mValue]});
            mPoints.push_back({mSamples[next].Time, mSamples[next].Values[mValue]});

            const bool follows = FollowsPoints();
            isFitting &= follows;
            if (follows)
                AddSegment(mPoints[0], mCurve.KeyGetRightDerivative(key),
                           mCurve.KeyGetLeftDerivative(key + 1));
            else
                Divide(0, static_cast<int>(mPoints.size()) - 1);
        }
        if (!isFitting)
            ReplaceKeys();
    }

private:
    struct Point {
        KTime Time;
        double Value;
    };
    /// A key with the slopes of its segment.
    struct Segment {
        Point Start;
        double LeavingSlope;
        double ArrivingSlope;
    };

    /// Keys that were added have values of the dense plot, which is exact on its own keys only. A segment
    /// that is kept needs the ends with which it was looked at.
    void MakeKeysExact() {
        std::size_t sample = 0;
        for (int key = 0; key < mCurve.KeyGetCount(); ++key) {
            while (mSamples[sample].Time < mCurve.KeyGetTime(key))
                ++sample;
            mCurve.KeySetValue(key, static_cast<float>(mSamples[sample].Values[mValue]));
        }
    }

    /// Whether the curve goes along all points from one key to the next. Slopes that belong to something else
    /// show between the points.
    bool FollowsPoints() {
        constexpr int partsPerStep = 4;
        for (std::size_t i = 0; i + 1 < mPoints.size(); ++i) {
            const Point &from = mPoints[i], &to = mPoints[i + 1];
            const KTime step = (to.Time - from.Time) / KTime(partsPerStep);
            for (int part = 0; part < partsPerStep; ++part) {
                const KTime time = from.Time + step * part;
                const double value = from.Value + (to.Value - from.Value) * part / partsPerStep;
                if (!IsNear(mCurve.Evaluate(time, &mHint), {time, value}))
                    return false;
            }
        }
        return true;
    }

    /// Between the samples, the curve may be a little further away.
    bool IsNear(double value, const Point& point) const {
        return std::abs(value - point.Value) <= 0.9 * mTolerance;
    }
    double GetSlope(int from) const {
        return (mPoints[from + 1].Value - mPoints[from].Value) /
               GetSecondsBetween(mPoints[from].Time, mPoints[from + 1].Time);
    }
    void AddSegment(const Point& start, double leavingSlope, double arrivingSlope) {
        mSegments.push_back({start, leavingSlope, arrivingSlope});
    }

    /// Makes smooth segments of the points, as few as halving finds. Between neighbours, they are straight.
    void Divide(int first, int last) {
        const Point &start = mPoints[first], &end = mPoints[last];
        const double leaving = GetSlope(first), arriving = GetSlope(last - 1);
        const double duration = GetSecondsBetween(start.Time, end.Time);
        const auto isOnSegment = [&](const Point& point) {
            const double t = GetSecondsBetween(start.Time, point.Time) / duration, u = 1.0 - t;
            return IsNear(u * u * (1.0 + 2.0 * t) * start.Value + t * t * (3.0 - 2.0 * t) * end.Value +
                              t * u * duration * (u * leaving - t * arriving),
                          point);
        };
        if (std::all_of(mPoints.begin() + first, mPoints.begin() + last, isOnSegment)) {
            AddSegment(start, leaving, arriving);
            return;
        }
        const int middle = (first + last) / 2;
        Divide(first, middle);
        Divide(middle, last);
    }

    void ReplaceKeys() {
        AddSegment(mPoints.back(), mSegments.back().ArrivingSlope, 0.0);
        KFCurveModification modification(mCurve);
        mCurve.KeyClear();
        mCurve.ResizeKeyBuffer(static_cast<int>(mSegments.size()));
        for (const Segment& segment : mSegments)
            mCurve.KeySet(mCurve.KeyGetCount(), segment.Start.Time, static_cast<float>(segment.Start.Value),
                          kCurveCubic, kTangeantUserBreak, static_cast<float>(segment.LeavingSlope),
                          static_cast<float>(segment.ArrivingSlope));
    }

    KFCurve& mCurve;
    const KSdkVector<ExactSample>& mSamples;
    int mValue;
    double mTolerance;
    KSdkVector<Point> mPoints;
    KSdkVector<Segment> mSegments;
    int mHint = 0;
};

void FollowDensePlot(KFCurveNode& sparse, KFCurveNode& dense, PlottedValue& value, KTime stop,
                     const KSmartPlotOptions& options, bool replacesSpan) {
    if (options.increaseFidelity)
        for (int i = 0; i < GetPlottedValueCount(sparse); ++i)
            ContinueToStop(*GetValueCurve(sparse, i), *GetValueCurve(dense, i), stop,
                           options.fidelityTolerance, replacesSpan);
    if (options.breakTangents)
        KFCURVE_BreakTangents(&sparse, &dense, options.keyTimeTolerance, options.slopeThreshold);
    if (options.increaseFidelity)
        KFCURVE_IncreaseFidelity(&sparse, &dense, options.fidelityTolerance, options.fidelitySubdivisions,
                                 options.fidelityBreakTangents, options.keyTimeTolerance,
                                 options.slopeThreshold, false, nullptr, nullptr);

    // These looked at some places only.
    if (options.increaseFidelity) {
        const KSdkVector<ExactSample> samples =
            GetExactSamples(value, sparse, dense, stop, options.fidelityTolerance);
        for (int i = 0; i < GetPlottedValueCount(sparse); ++i)
            CurveFit(*GetValueCurve(sparse, i), samples, i, options.fidelityTolerance).Run();
    }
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

void ResetSpan(KFCurveNode& node, KFCurveNode& layer, KTime start, KTime stop) {
    double neutralValues[kMaxValues] = {};
    if (GetPlottedValueCount(layer) > 0)
        node.GetNeutralValues(neutralValues, layer.GetLayerID());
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

/// Replacing a span keeps the slopes outside of it. Inside, these are the plot's.
void RestoreInnerSlope(KFCurve& curve, const KFCurve& plot, int plotKey, int inwards) {
    const KTime time = plot.KeyGetTime(plotKey);
    const int key = curve.KeyFindAtOrAfter(time), next = key + inwards;
    if (next < 0 || next >= curve.KeyGetCount() || curve.KeyGetTime(key) != time ||
        curve.KeyGetInterpolation(std::min(key, next)) != kCurveCubic)
        return;

    // Angles may have been turned over.
    const float rise = curve.KeyGetValue(next) - curve.KeyGetValue(key);
    const float plotRise = plot.KeyGetValue(plotKey + inwards) - plot.KeyGetValue(plotKey);
    const float factor = rise * plotRise < 0.0f ? -1.0f : 1.0f;
    const bool isStart = inwards > 0;
    const float arriving =
        isStart ? curve.KeyGetLeftDerivative(key) : factor * plot.KeyGetLeftDerivative(plotKey);
    const float leaving =
        isStart ? factor * plot.KeyGetRightDerivative(plotKey) : curve.KeyGetRightDerivative(key);
    if (curve.KeyGetInterpolation(key) == kCurveCubic)
        curve.KeySetTangeantMode(key, kTangeantUserBreak);
    curve.KeySetLeftDerivative(key, arriving);
    curve.KeySetRightDerivative(key, leaving);
}

void ReplaceSpan(KFCurveNode& layer, KFCurveNode& plot, KTime start, KTime stop) {
    layer.Replace(&plot, start, stop, false, true);
    for (int i = 0; i < GetPlottedValueCount(plot); ++i) {
        KFCurve* curve = GetValueCurve(layer, i);
        const KFCurve& plotted = *GetValueCurve(plot, i);
        if (!curve || plotted.KeyGetCount() < 2)
            continue;
        KFCurveModification modification(*curve);
        RestoreInnerSlope(*curve, plotted, 0, 1);
        RestoreInnerSlope(*curve, plotted, plotted.KeyGetCount() - 1, -1);
    }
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
        if (receiver != &node)
            receiver->TimeWarpSet(nullptr);
    }
}

/// Whether a layer or a member plays at a time of its own.
bool HasWarpedParts(const KFCurveNode& node) {
    for (const KFCurveNode* layer = &node; layer; layer = layer->LayerGet()) {
        if (layer != &node && layer->TimeWarpGet())
            return true;
        for (int i = 0; i < layer->GetCount(); ++i)
            if (layer->Get(i)->TimeWarpGet())
                return true;
    }
    return false;
}

/// Whether a layer would play the keys of a plot at other times than the node: because a time warp stays
/// below it, or on itself when it keeps a part of its curves.
bool PlaysAtOtherTimes(const KFCurveNode& node, int layerId, const KArrayTemplate<int>* removedIds,
                       bool keepsCurves) {
    for (const KFCurveNode* layer = node.LayerGet(); layer && layer->GetLayerID() <= layerId;
         layer = layer->LayerGet()) {
        const int id = layer->GetLayerID();
        const bool stays = id == layerId ? keepsCurves : !removedIds || removedIds->Find(id) < 0;
        if (stays && layer->TimeWarpGet())
            return true;
    }
    return false;
}

/// Takes the time warp off a layer whose keys now stand at the times of the layer below it. The one above it
/// goes on playing at the same times.
void PassTimeWarpOn(KFCurveNode& layer) {
    KFCurveNode* timeWarp = layer.TimeWarpGet();
    KFCurveNode* next = layer.LayerGet();
    if (timeWarp && next && !next->TimeWarpGet())
        next->TimeWarpSet(timeWarp);
    layer.TimeWarpSet(nullptr);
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
        GetSampleCount(start, stop, period) == 0 ||
        !HasMemoryToEdit(2 * std::int64_t(valueCount) * GetSampleCount(start, stop, period)))
        return 0;
    KFCurveNode* written = nullptr;
    const bool replacesSpan = flags & kPlotReplaceSpan;
    const bool removesLayers = !(flags & kPlotResetLayers) && flags & kPlotRemoveLayers;
    if (flags & (kPlotReplaceSpan | kPlotReplaceCurves)) {
        if (PlaysAtOtherTimes(*node, layerId, removesLayers ? layerIds : nullptr, replacesSpan))
            return 0;
        written = GetLayerToWrite(*node, layerId);
        if (!written)
            return 0;
    }

    // The other layers play under the node's time warp anyway, and so does what stays beside a span.
    if (written && (written != node || replacesSpan))
        useTimeWarp = false;

    // Stepped curves are merged, since samples would miss their steps. Only the plain value can be had so.
    const bool isSmart = options && options->smartPlot;
    const bool isWarped = (useTimeWarp && node->TimeWarpGet()) || HasWarpedParts(*node);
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
            FollowDensePlot(*sparse, *plot, value, stop, *options, replacesSpan);
        if (isSmart && !options->keepDensePlot)
            plot = std::move(sparse);
    }

    // The layers that went into the plot.
    if (flags & kPlotResetLayers) {
        for (KFCurveNode* layer = node; layer; layer = layer->LayerGet())
            if (layerIds ? layerIds->Find(layer->GetLayerID()) >= 0 : layer != written)
                ResetSpan(*node, *layer, start, stop);
    } else if (removesLayers && layerIds) {
        for (const int id : *layerIds)
            if (!written || id != layerId)
                RemoveLayer(*node, id);
    }

    // Time warps that are in the keys now would play twice.
    if (destination)
        ReplaceCurves(*destination, *plot, false);
    if (destination == node && useTimeWarp)
        PassTimeWarpOn(*node);
    if (replacesSpan)
        ReplaceSpan(*written, *plot, start, stop);
    else if (flags & kPlotReplaceCurves) {
        ReplaceCurves(*written, *plot, true);
        if (written != node || useTimeWarp)
            PassTimeWarpOn(*written);
    }
    return 1;
}

} // namespace ozaplugins_200602_KFCurve
