/*
 * Runs curve edits and filters while allocations fail, and checks that the curves stay usable. The
 * first test repeats one long editing sequence under a growing limit of bytes, where steps may
 * fail but key times must keep rising. The second refuses only large blocks and expects resampling
 * to leave its curves as they were and the filter to report the error.
 */
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "kfcurve/kfcurvefilterkeyreducer.h"
#include "kfcurve/kfcurvefilterkeysync.h"
#include "kfcurve/kfcurvefilterresample.h"
#include "kfcurve/kfcurvefilterunroll.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurveutils.h"
#include "kobject/kdatatype.h"

#include "tests/kbaselib/limitedmemory.h"
#include "tests/kobject/libraryfixture.h"

#include <memory>

using namespace ozaplugins_200602_KFCurve;
using namespace ozaplugins_200602_KBaselib;

namespace {

// The frame is widened to 64 bits before the multiplication, which keeps high frames such as 39999
// in range.
KTime GetTime(int frame) { return KTime(std::int64_t(frame) * (KTime::kTicksPerSecond / 25)); }

// Two keys at the same time fail as well, while a curve with no key or one passes. ASSERT_LT needs
// a function that returns void.
void ExpectSoundKeys(const KFCurve& curve) {
    for (int key = 1; key < curve.KeyGetCount(); ++key)
        ASSERT_LT(curve.KeyGetTime(key - 1), curve.KeyGetTime(key));
}

/// Answers whether all keys could be added.
bool EditCurve(KFCurve& curve) {
    bool isComplete = true;
    // As 101 is prime, the hundred frames are all different and come in scattered order: 0, 37,
    // 74, 10 and so on. No key can thus fall on an existing one.
    for (int i = 0; i < 100; ++i) {
        const int count = curve.KeyGetCount();
        const int key = i % 3 ? curve.KeyAdd(GetTime(i * 37 % 101)) : curve.KeyInsert(GetTime(i * 37 % 101));
        // A negative index means that no key was added, and then the count must not have moved.
        EXPECT_EQ(curve.KeyGetCount(), count + (key >= 0));
        if (key >= 0)
            curve.KeySetValue(key, static_cast<float>(i % 7));
        isComplete &= key >= 0;
    }
    // The copy may be null for lack of memory; the edits that need it are skipped and the others
    // still run.
    const std::unique_ptr<KFCurve> copy(curve.Copy(GetTime(10), GetTime(60)));
    if (copy) {
        curve.Replace(copy.get(), GetTime(20), GetTime(50));
        curve.Insert(copy.get(), GetTime(80), 0.0f);
    }
    curve.KeyTangeantSetInterpolation(false, kCurveLinear);
    curve.KeyRemove(3);
    ExpectSoundKeys(curve);
    return isComplete;
}

bool EditRotation() {
    const std::unique_ptr<KFCurveNode> node(
        FCurveNodeCreateFromDataType(KDataTypeLclRotation::DataType, "R"));
    if (!node)
        return false;
    node->SetMultiLayer(true);
    node->CreateFCurve();
    bool isComplete = node->GetCount() == 3;
    for (int axis = 0; axis < node->GetCount(); ++axis) {
        KFCurve* curve = node->Get(axis)->FCurveGet();
        // A missing curve is never edited, but after a failure the remaining axes still are,
        // because &= doesn't skip its right side.
        isComplete &= curve && EditCurve(*curve);
    }
    KFCurveFilterUnroll().Apply(*node, true);
    KFCurveFilterKeySync().Apply(*node, true);
    KFCurveFilterConstantKeyReducer().Apply(*node, true);
    node->LayerCreate(1, true);
    double values[KFCurveNode::kMaxLayeredValues] = {1.0, 2.0, 3.0};
    node->CandidateSet(GetTime(7), values, 0);
    node->CandidateKey();
    if (const std::unique_ptr<KFCurveNode> copy(node->Clone(false)); copy)
        copy->Replace(node.get(), GetTime(5), GetTime(15));
    // The filters, the candidate key and the new layer came after the first check, so the order is
    // checked again.
    for (int axis = 0; axis < node->GetCount(); ++axis) {
        if (const KFCurve* curve = node->Get(axis)->FCurveGet())
            ExpectSoundKeys(*curve);
    }
    return isComplete;
}

} // namespace

TEST_F(LibraryTest, CurvesOutliveTheEndOfMemory) {
    // This run comes before the limit, so whatever is allocated once on first use is already
    // there.
    EditRotation();
    LimitedMemory memory;
    int completeCount = 0;
    // Steps grow with the limit, as in 0, 101, 210, 328, so small limits are tried closely and
    // large ones about 8% apart.
    for (std::size_t bytes = 0; bytes < 400000; bytes += 101 + bytes / 12) {
        SCOPED_TRACE(bytes);
        LimitedMemory::BytesLeft = bytes;
        completeCount += EditRotation();
    }
    // Without some complete runs the limits would all be too low to reach the later steps.
    EXPECT_GT(completeCount, 5);
}

TEST_F(LibraryTest, LongCurvesAreNotResampledWithoutALargeBlock) {
    constexpr int keyCount = 40000;
    const KTime period = GetTime(1), stop = GetTime(keyCount - 1);
    KFCurve curve, samples;
    // The keys lie one period apart, so a resampled curve needs about 40000 keys again. A block of
    // 100000 bytes would leave 2.5 bytes for each.
    for (int key = 0; key < keyCount; ++key)
        curve.KeyAppendFast(GetTime(key), key % 7);
    samples.KeyAppendFast(KTime(0), 5);
    // Copied before the large blocks are refused, as the copy needs one too.
    const std::unique_ptr<KFCurve> original(curve.Copy());
    KFCurveFilterResample filter;
    filter.SetPeriodTime(period);

    const LimitedMemory memory; // restores the handlers
    ozaplugins_200602::SetMallocHandler(
        [](std::size_t size) { return size > 100000 ? nullptr : std::malloc(size); });
    KFCurveUtils::Resample(curve, samples, KTime(0), stop, period, true);
    KFCurveUtils::Resample(curve, samples, KTime(0), stop, period, kCurveCubic, kTangeantAuto, true);
    KFCurveUtils::Resample(curve, period, KTime(0), stop, false);
    for (const bool isIntelligent : {false, true}) {
        filter.SetIntelligentMode(isIntelligent);
        // An error left from the first mode would otherwise pass for one of the second.
        filter.GetError().ClearLastError();
        EXPECT_FALSE(filter.Apply(curve));
        EXPECT_STREQ(filter.GetLastErrorString(), "No memory left.");
    }
    EXPECT_EQ(samples.KeyGetCount(), 1);
    EXPECT_TRUE(KFCurveUtils::CompareCurve(&curve, original.get()));
}
