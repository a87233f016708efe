#include "bench/measure.h"

#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "kfcurve/kfcurvefilterkeyreducer.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurveplotting.h"
#include "kobject/kdatatype.h"

#include <memory>
#include <random>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

constexpr int kEvaluationCount = 1000000;

/// Reducers on curves that are hard for them, with twice and four times the keys.
void MeasureReducers() {
    const KTime frame(KTime::kTicksPerSecond / 30);
    for (const int keyCount : {20000, 40000, 80000}) {
        KFCurve zigzag, rests;
        for (int i = 0; i < keyCount; ++i) {
            zigzag.KeyAppendFast(frame * i, static_cast<float>(i % 2 ? i : -i));
            rests.KeyAppendFast(frame * i, static_cast<float>(i / 10));
        }
        char what[64];
        std::snprintf(what, sizeof what, "key reducer, a growing zigzag of %d keys", keyCount);
        Measure(what, [&] { KFCurveFilterKeyReducer().Apply(zigzag); });
        std::snprintf(what, sizeof what, "constant key reducer, a rest every ten of %d keys", keyCount);
        Measure(what, [&] { KFCurveFilterConstantKeyReducer().Apply(rests); });
    }
}

void MeasureEvaluation() {
    constexpr int kKeyCount = 100000;
    const std::int64_t frame = KTime::kTicksPerSecond / 30;
    KFCurve curve;
    curve.KeyModifyBegin();
    for (int i = 0; i < kKeyCount; ++i)
        curve.KeyAppendFast(KTime(i * frame), static_cast<float>(i % 100));
    curve.KeyModifyEnd();

    double sum = 0;
    int hint = 0;
    Measure("a million evaluations in time order, 100,000 keys", [&] {
        for (std::int64_t i = 0; i < kEvaluationCount; ++i)
            sum += curve.Evaluate(KTime(i * (frame * kKeyCount / kEvaluationCount)), &hint);
    });
    std::mt19937_64 random(1);
    std::uniform_int_distribution<std::int64_t> times(0, frame * kKeyCount);
    Measure("a million evaluations at random, 100,000 keys", [&] {
        for (int i = 0; i < kEvaluationCount; ++i)
            sum += curve.Evaluate(KTime(times(random)), &hint);
    });
    if (sum == 0)
        std::puts("The curve is flat.");
}

/// A rotation in two layers, keyed at every frame, made into plain keys.
void MeasurePlotting() {
    constexpr int kKeyCount = 10000;
    const KTime frame(KTime::kTicksPerSecond / 30);
    const std::unique_ptr<KFCurveNode> node(
        FCurveNodeCreateFromDataType(KDataTypeLclRotation::DataType, "R"));
    node->CreateFCurve();
    node->LayerCreate(1, false)->CreateFCurve();
    for (KFCurveNode* layer = node.get(); layer; layer = layer->LayerGet()) {
        for (int child = 0; child < 3; ++child) {
            for (int i = 0; i < kKeyCount; ++i)
                layer->Get(child)->FCurveGet()->KeyAppendFast(frame * i,
                                                              static_cast<float>((child + 1) * i % 90));
        }
    }

    Measure("a rotation of three curves with 10,000 keys each, plotted", [&] {
        if (!KFCurve_PlotInLayers(node.get(), nullptr, 0, kPlotReplaceCurves, KTime(),
                                  frame * (kKeyCount - 1), frame, nullptr, nullptr, false, nullptr))
            std::puts("The node was not plotted.");
    });
}

} // namespace

int main() {
    MeasureReducers();
    MeasureEvaluation();
    MeasurePlotting();
}
