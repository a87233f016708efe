/*
 * Times animation curves: reducing their keys, evaluating them, plotting layers, handling trees of
 * curve nodes and reading nodes from text. Input is prepared outside the timed lambdas unless
 * making it is the subject. The reducers and the reading run at three doubling counts, where a
 * steady time per item means linear cost. The trees are also weighed in bytes, from the memory in
 * use before and after they are made.
 */
#include "bench/measure.h"

#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "kfcurve/kfcurvefilterkeyreducer.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurveplotting.h"
#include "kobject/kdatatype.h"
#include "token/koza.h"

#include <memory>
#include <random>
#include <string>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

constexpr int kEvaluationCount = 1000000;

/// Reducers on curves that are hard for them, with twice and four times the keys.
void MeasureReducers() {
    const KTime frame(KTime::kTicksPerSecond / 30);
    for (const int keyCount : {20000, 40000, 80000}) {
        KFCurve zigzag, rests;
        // For i from 0 to 4 the zigzag has 0, 1, -2, 3, -4, so it turns at each inner key with a
        // wider swing. The rests hold one value for ten keys: 0 for keys 0 to 9, 1 for keys 10 to
        // 19.
        for (int i = 0; i < keyCount; ++i) {
            zigzag.KeyAppendFast(frame * i, static_cast<float>(i % 2 ? i : -i));
            rests.KeyAppendFast(frame * i, static_cast<float>(i / 10));
        }
        const std::string keys = std::to_string(keyCount) + " keys";
        Measure("key reducer, a growing zigzag of " + keys, keyCount,
                [&] { KFCurveFilterKeyReducer().Apply(zigzag); });
        Measure("constant key reducer, a rest every ten of " + keys, keyCount,
                [&] { KFCurveFilterConstantKeyReducer().Apply(rests); });
    }
}

void MeasureEvaluation() {
    constexpr int kKeyCount = 100000;
    const std::int64_t frame = KTime::kTicksPerSecond / 30;
    KFCurve curve;
    // The appends stand between a begin and an end call, and the curve is evaluated only after the
    // end.
    curve.KeyModifyBegin();
    for (int i = 0; i < kKeyCount; ++i)
        curve.KeyAppendFast(KTime(i * frame), static_cast<float>(i % 100));
    curve.KeyModifyEnd();

    double sum = 0;
    int hint = 0;
    // The step is frame * 100,000 / 1,000,000, a tenth of a frame, so about ten evaluations fall
    // between two keys. The 64-bit multiplication has to come first: dividing the two int
    // constants would give 0.
    Measure("a million evaluations in time order, 100,000 keys", kEvaluationCount, [&] {
        for (std::int64_t i = 0; i < kEvaluationCount; ++i)
            sum += curve.Evaluate(KTime(i * (frame * kKeyCount / kEvaluationCount)), &hint);
    });
    std::mt19937_64 random(1);
    // Both ends are included, so a time may lie up to one frame behind the last key, which is at
    // frame 99,999. Drawing the times is part of what is measured.
    std::uniform_int_distribution<std::int64_t> times(0, frame * kKeyCount);
    Measure("a million evaluations at random, 100,000 keys", kEvaluationCount, [&] {
        for (int i = 0; i < kEvaluationCount; ++i)
            sum += curve.Evaluate(KTime(times(random)), &hint);
    });
    // Reading the sum keeps the evaluations from being dropped as unused.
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
    // Walks the node itself and then its layers until LayerGet returns null. CreateFCurve has been
    // called on both the node and its layer, as FCurveGet is used here without a check.
    for (KFCurveNode* layer = node.get(); layer; layer = layer->LayerGet()) {
        for (int child = 0; child < 3; ++child) {
            // The product is taken before the remainder: child 1 at key 50 gets 100 % 90 = 10. The
            // three curves thus rise at different paces and fall back below 90.
            for (int i = 0; i < kKeyCount; ++i)
                layer->Get(child)->FCurveGet()->KeyAppendFast(frame * i,
                                                              static_cast<float>((child + 1) * i % 90));
        }
    }

    // The span from time zero to frame 9,999 in steps of one frame meets the key times exactly.
    Measure("a rotation of three curves with 10,000 keys each, plotted", kKeyCount, [&] {
        if (!KFCurve_PlotInLayers(node.get(), nullptr, 0, kPlotReplaceCurves, KTime(),
                                  frame * (kKeyCount - 1), frame, nullptr, nullptr, false, nullptr))
            std::puts("The node was not plotted.");
    });
}

/// What a node has in each take: a tree for its local translation, rotation and scaling.
std::unique_ptr<KFCurveNode> CreateTransformTree() {
    auto root = std::make_unique<KFCurveNode>("Model", "Model", nullptr, 0, 0);
    root->Add(FCurveNodeCreateFromDataType(KDataTypeLclTranslation::DataType, "Lcl Translation"));
    root->Add(FCurveNodeCreateFromDataType(KDataTypeLclRotation::DataType, "Lcl Rotation"));
    root->Add(FCurveNodeCreateFromDataType(KDataTypeLclScaling::DataType, "Lcl Scaling"));
    // One call on the root, after the three nodes are in place. MeasureTrees later appends nine
    // values at the root, one for each curve below it.
    root->CreateFCurve();
    return root;
}

void MeasureTrees(const char* what, int keysPerCurve) {
    constexpr int kTreeCount = 100000;
    std::vector<std::unique_ptr<KFCurveNode>> trees(kTreeCount), copies(kTreeCount);
    std::printf("100,000 transform trees of nine curves, %s\n", what);

    // Taken after both vectors have their storage, so the difference covers the trees and not the
    // pointers to them.
    const std::size_t bytesBefore = GetUsedMemory();
    Measure("  making them", kTreeCount, [&] {
        for (auto& tree : trees) {
            tree = CreateTransformTree();
            double values[9] = {};
            for (int key = 0; key < keysPerCurve; ++key)
                tree->KeyAppend(KTime(key * KTime::kTicksPerSecond), values, false);
        }
    });
    PrintFigure("  each", (GetUsedMemory() - bytesBefore) / kTreeCount, "bytes");
    // Clone hands back a raw pointer that the unique_ptr takes over. The copies then live beside
    // the originals until both are destroyed below.
    Measure("  copying them", kTreeCount, [&] {
        for (int i = 0; i < kTreeCount; ++i)
            copies[i].reset(trees[i]->Clone(false));
    });
    Measure("  destroying both", kTreeCount, [&] {
        trees.clear();
        copies.clear();
    });
}

/// Many channels of one name, read into a new node and once more into the same one.
void MeasureReading(int channelCount) {
    std::string text = "; OZA 6.0.0 project file\n";
    for (int i = 0; i < channelCount; ++i)
        text += "Channel: \"Weight\" { Default: 1 }\n";
    // Stays the same for both passes, so the second one meets channels that are already there. The
    // file object is new in each pass, since reading runs it to its end.
    KFCurveNode root("root", "root", nullptr, 0, 0);
    for (const char* what : {"channels read", "the same channels read again"}) {
        KOza file;
        file.ProjectOpen(text.data(), static_cast<unsigned int>(text.size()), false, true);
        Measure(std::to_string(channelCount) + " " + what, channelCount, [&] {
            // Each call reads one channel, and a null result ends the loop, so the body has
            // nothing to do.
            while (KFCurveNodeCreate(&file, &root, false, true, false)) {
            }
        });
    }
    Measure("  deleted first to last", channelCount, [&] {
        // The count falls with each deletion, so the index stays at 0; one that moved on would
        // skip children.
        while (root.GetCount() > 0)
            root.Delete(0);
    });
}

} // namespace

int main() {
    MeasureReducers();
    MeasureEvaluation();
    MeasurePlotting();
    for (const int channelCount : {40000, 80000, 160000})
        MeasureReading(channelCount);

    // What these use goes back to the system later, at the cost of whatever is measured then.
    MeasureTrees("without keys", 0);
    MeasureTrees("with two keys each", 2);
}
