#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurveplottedvalues.h"
#include "kfcurve/kfcurveplotting.h"

namespace ozaplugins_200602_KFCurve {

namespace {

/// The shortest time for which a merged curve keeps a value.
constexpr KTime kShortestStep(KTime::kTicksPerSecond / 120);

/// What the curves of all layers do at one time.
struct SteppedKeys {
    bool HasStandard = false; ///< a curve takes the value of its key there
    bool HasNext = false;     ///< a curve takes the value of the key behind
    bool LacksKey = false;    ///< a curve goes on

    SteppedKeys(KFCurveNode& source, KTime time) {
        for (KFCurveNode* layer = &source; layer; layer = layer->LayerGet())
            for (int i = 0; i < std::max(source.GetCount(), 1); ++i)
                if (const KFCurve* curve = GetValueCurve(*layer, i))
                    Regard(*curve, time);
    }

    /// Whether some layers change right behind the time and others don't.
    bool AreMixed() const { return HasNext && (HasStandard || LacksKey); }

private:
    void Regard(const KFCurve& curve, KTime time) {
        const int key = curve.KeyFindAtOrAfter(time);
        if (key == curve.KeyGetCount() || curve.KeyGetTime(key) != time)
            LacksKey = true;
        else if (curve.KeyGetConstantMode(key) == kConstantStandard)
            HasStandard = true;
        else
            HasNext = true;
    }
};

void AddSteppedKey(KFCurve& curve, KTime time, double value, unsigned constantMode) {
    KFCurveKey key;
    key.Set(time, static_cast<float>(value), kCurveCubic, kTangeantAuto, 0.0f, 0.0f);
    key.SetInterpolation(kCurveConstant);
    key.SetConstantMode(constantMode);
    curve.KeyAdd(time, key);
}

} // namespace

void KFCURVE_ConstantCurveMerge(KFCurveNode* destination, KFCurveNode* source, KTime start, KTime stop) {
    const int valueCount = GetPlottedValueCount(*source);
    const auto writeValues = [&](KTime time, const auto& write) {
        double values[KFCurveNode::kMaxLayeredValues];
        EvaluateLayers(values, *source, time);
        for (int i = 0; i < valueCount; ++i)
            if (KFCurve* curve = GetValueCurve(*destination, i))
                write(*curve, values[i]);
    };
    const auto addKeys = [&](KTime time, unsigned constantMode) {
        writeValues(time,
                    [&](KFCurve& curve, double value) { AddSteppedKey(curve, time, value, constantMode); });
    };

    KTime last = AddSaturated(start, KTime(-1));
    KTime time = source->GetNextKeyTime(last, nullptr, true);
    if (time == last || time > stop)
        writeValues(start, [](KFCurve& curve, double value) { curve.SetValue(static_cast<float>(value)); });
    else if (source->GetFirstKeyTime(nullptr, true) < start)
        time = start; // within a step that the next key ends

    for (; time != last && time <= stop; time = source->GetNextKeyTime(last, nullptr, true)) {
        const SteppedKeys keys(*source, time);
        last = AddSaturated(time, kShortestStep);

        // A second key tells what the layers come to when they don't all change with the first one.
        const KTime following = source->GetNextKeyTime(time, nullptr, true);
        const bool changesSoon = time < following && following <= last;
        // Nor is there a key for the next value when that lies behind the span.
        const bool lacksNext = keys.HasNext && time < following && stop < following;
        const bool needsSecondKey = keys.AreMixed() || changesSoon || lacksNext;
        addKeys(time, keys.HasNext && !needsSecondKey ? kConstantNext : kConstantStandard);
        if (needsSecondKey)
            addKeys(last, kConstantStandard);
    }
}

int IsAllSameInterpolationRecursive(KFCurveNode* node, unsigned int interpolation, bool throughLayers,
                                    bool& allMatch, bool& anyKey) {
    if (throughLayers && node->LayerGet())
        IsAllSameInterpolationRecursive(node->LayerGet(), interpolation, true, allMatch, anyKey);
    for (int i = 0; i < node->GetCount(); ++i)
        IsAllSameInterpolationRecursive(node->Get(i), interpolation, throughLayers, allMatch, anyKey);

    if (const KFCurve* curve = node->FCurveGet())
        for (int i = 0; i < curve->KeyGetCount(); ++i) {
            anyKey = true;
            if ((curve->KeyGetInterpolation(i) & interpolation) == 0)
                allMatch = false;
        }
    return 0;
}

bool KFCURVE_IsAllSameInterpolation(KFCurveNode* node, unsigned int interpolation, bool throughLayers) {
    bool allMatch = true, anyKey = false;
    IsAllSameInterpolationRecursive(node, interpolation, throughLayers, allMatch, anyKey);
    return allMatch && anyKey;
}

} // namespace ozaplugins_200602_KFCurve
