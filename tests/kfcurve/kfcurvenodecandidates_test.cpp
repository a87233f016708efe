/*
 * Proposes candidate values to layered animation nodes and checks what evaluation gives before and
 * after they are keyed. CandidateSet takes the total that the layers should give together,
 * CandidateSetSpecificLayer the values of one layer, and both create a layer that is missing. The
 * proposal waits in the node, where evaluation shows it on request, until CandidateKey turns it
 * into keys or CandidateClear drops it. Channels without keys do not wait: they take the proposed
 * value at once.
 */
#include "tests/kfcurve/nodes.h"

#include <gmock/gmock.h>
#include <memory>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

namespace {

using Values = std::vector<double>;

const KTime kOneSecond = Seconds(1);

// The evaluation returns the position behind the last value it wrote, which gives the result its
// size. The buffer must be large enough beforehand; the longest result here has 15 values.
Values EvaluateAt(KFCurveNode& node, KTime time, bool candidate = false) {
    Values values(16);
    const double* end = node.GeneralEvaluate(values.data(), time, nullptr, candidate);
    values.resize(end - values.data());
    return values;
}

Values GetDefaults(const KFCurveNode& node) {
    Values values(node.GetValueCount());
    node.GetValue(values.data());
    return values;
}

/// A vector with the layers 0, 1, 2 and 4, whose curves all have keys.
KFCurveNodeOwner CreateLayers(KDataType* type, int layerType) {
    KFCurveNodeOwner node(CreateNode("node", type, {}));
    // The type is set before the members are counted, since quaternion nodes have four curves
    // instead of three.
    node->SetLayerType(layerType, nullptr);
    // The value runs on through members and layers, so no two curves are alike and a mix-up shows.
    // The first curve goes from 0.1 to 0.6, the second from 0.25 to 0.75. With keys at 0 and 2
    // seconds, one second lies between keys.
    float value = 0.1f;
    for (const int id : {0, 1, 2, 4}) {
        node->CreateLayerAt(id);
        for (int i = 0; i < node->GetCount(); ++i, value += 0.15f)
            AddKeys(*node->LayerGet(id)->Get(i)->FCurveGet(), {{0, value}, {2, value + 0.5f}});
    }
    return node;
}

// The cast gives access to a layer by its ID; nothing is changed through it. The layer and the
// curve must exist.
Values GetKeyTimes(const KFCurveNode& node, int layerId, int member) {
    const KFCurve& curve = *const_cast<KFCurveNode&>(node).LayerGet(layerId)->Get(member)->FCurveGet();
    Values times;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        times.push_back(curve.KeyGetTime(i).GetSecondDouble());
    return times;
}

} // namespace

TEST(KFCurveNodeCandidates, KeysWhatMakesTheProposedValue) {
    for (const int layerType : {KFCL_ADD, KFCL_EULER_XYZ, KFCL_MULT, KFCL_QUAT}) {
        // Layer 3 is missing at first. In its round, the proposal goes to a new layer and the four
        // others must keep their two keys.
        for (const int layerId : {0, 1, 2, 3, 4}) {
            SCOPED_TRACE(testing::Message() << "type " << layerType << " layer " << layerId);
            const KFCurveNodeOwner node = CreateLayers(KDataTypeLclRotation::DataType, layerType);
            // The total is in angles for quaternion layers too, so three values are read although
            // such a layer has four curves.
            Values total = {10, 20, 30};
            EXPECT_EQ(node->CandidateSet(kOneSecond, total.data(), layerId), total.data() + 3);
            EXPECT_EQ(EvaluateAt(*node, kOneSecond, true), total);

            EXPECT_TRUE(node->CandidateKey(nullptr, layerId));
            EXPECT_FALSE(node->IsCandidate());
            // While the candidate waits, the total comes back exactly. Once keyed, it is put
            // together from the curves of the layers again, hence the tolerance.
            EXPECT_THAT(EvaluateAt(*node, kOneSecond), Pointwise(DoubleNear(1e-3), total));
            for (const int id : {0, 1, 2, 4})
                EXPECT_EQ(node->LayerGet(id)->Get(0)->KeyGetCount(false), id == layerId ? 3 : 2);
        }
    }
}

TEST(KFCurveNodeCandidates, KeysTheChosenChannelsOrTheNeutralValues) {
    const KFCurveNodeOwner node = CreateLayers(KDataTypeLclScaling::DataType, KFCL_MULT);
    const bool channels[] = {true, false, true};
    // Neutral values need no candidate, but they do need a time, which is given here as the last
    // argument.
    EXPECT_TRUE(node->CandidateKey(nullptr, 1, channels, true, kCurveCubic, kTangeantAuto, kContinuitySmooth,
                                   false, kOneSecond));
    EXPECT_THAT(GetKeyTimes(*node, 1, 0), ElementsAre(0, 1, 2));
    EXPECT_THAT(GetKeyTimes(*node, 1, 1), ElementsAre(0, 2));
    // The key at index 1 is the new one at one second. Its value is 1 because that changes nothing
    // in a layer that multiplies.
    EXPECT_EQ(node->LayerGet(1)->Get(2)->FCurveGet()->KeyGetValue(1), 1);

    // Without a candidate or a time there is nothing to key, not even where there was a candidate before.
    Values proposed = {5, 6, 7};
    node->CandidateSet(Seconds(1.5), proposed.data(), 1);
    node->CandidateSetSpecificLayer(Seconds(1.5), proposed.data(), 1);
    // This call asks for neutral values without a time, so it adds no key, yet it uses up the
    // candidates: the next call finds none to key either. The count stays at 4 layers * 3 curves *
    // 2 keys = 24, plus the 2 keys from above.
    EXPECT_TRUE(node->CandidateKey(nullptr, 1, nullptr, true));
    EXPECT_TRUE(node->CandidateKey(nullptr, 1));
    EXPECT_EQ(node->KeyGetCount(true), 26);
}

TEST(KFCurveNodeCandidates, ChannelsWithoutKeysChangeAtOnce) {
    const KFCurveNodeOwner node(CreateNode("T", KDataTypeLclTranslation::DataType, {1, 2, 3}));
    AddKeys(*node->Get(1)->FCurveGet(), {{0, 2}});
    Values total = {10, 20, 30};
    node->CandidateSet(kOneSecond, total.data(), 5);
    // The layer gets what the base lacks: 10 - 1 = 9 and 30 - 3 = 27. Y has a key in the base, so
    // its 20 waits as a candidate and the default stays 0.
    EXPECT_THAT(GetDefaults(*node->LayerGet(5)), ElementsAre(9, 0, 27));
    EXPECT_TRUE(node->IsCandidate());
    Values candidate(3);
    EXPECT_EQ(node->CandidateGet(candidate.data()), candidate.data() + 3);
    EXPECT_EQ(candidate, total);

    node->CandidateClear(0, true);
    // Clearing loses the proposal for Y, which falls back to its key, but does not take back the
    // defaults of X and Z.
    EXPECT_THAT(EvaluateAt(*node, kOneSecond), ElementsAre(10, 2, 30));
    // A returned position equal to the start means that there was no candidate to read.
    EXPECT_EQ(node->CandidateGet(candidate.data()), candidate.data());
}

TEST(KFCurveNodeCandidates, ChannelsTakeTheirOwnPartOfTheTotal) {
    KFCurveNode node("node", "node", nullptr, 0, 0);
    node.Add(CreateNode("scale", KDataTypeScalingUV::DataType, {}));
    node.Add(CreateNode("value", KDataTypeNumber::DataType, {}));
    Values total = {1, 2, 3, 4};
    // The proposal must be as long as the node reads. The second child begins where the first one
    // ended, and without keys both store their part as defaults.
    total.resize(node.GetValueCount());
    node.CandidateSet(kOneSecond, total.data(), 0);
    EXPECT_EQ(GetDefaults(node), total);
}

TEST(KFCurveNodeCandidates, LayersOfAnotherShapeTakeNone) {
    const KFCurveNodeOwner node = CreateLayers(KDataTypeLclRotation::DataType, KFCL_EULER_XYZ);
    // Four more members give layer 1 seven instead of three, so the values of the base no longer
    // fit it.
    for (const char* name : {"A", "B", "C", "D"})
        node->LayerGet(1)->FindOrCreate(name);
    Values total = {10, 20, 30};
    // Getting the start back tells that no value was taken.
    EXPECT_EQ(node->CandidateSetSpecificLayer(kOneSecond, total.data(), 1), total.data());
    for (const bool isNeutral : {false, true}) {
        node->CandidateSet(kOneSecond, total.data(), 1);
        // Keying still reports success, though the layer keeps its 3 * 2 keys.
        EXPECT_TRUE(node->CandidateKey(nullptr, 1, nullptr, isNeutral));
        EXPECT_EQ(node->LayerGet(1)->KeyGetCount(false), 6);
    }
}

TEST(KFCurveNodeCandidates, KeepAValueThatOthersMultiplyByZero) {
    const KFCurveNodeOwner node(CreateNode("S", KDataTypeLclScaling::DataType, {0, 2, 4}));
    node->CreateLayerAt(1);
    Values layer = {5, 6, 7}, total = {8, 8, 8}, result(4);
    node->LayerGet(1)->SetValue(layer.data());
    node->ComputeCandidateForLayer(result.data(), total.data(), kOneSecond, 1);
    // No layer value can make 0 * x = 8, so X keeps its 5. The others are 8 / 2 = 4 and 8 / 4 = 2.
    // The fourth element shows that no more than three values are written.
    EXPECT_THAT(result, ElementsAre(5, 4, 2, 0));
}

TEST(KFCurveNodeCandidates, TimeWarpsAreAppliedOnce) {
    const KFCurveNodeOwner node = CreateLayers(KDataTypeLclTranslation::DataType, KFCL_ADD);
    KFCurveNode* warp = CreateNode("warp", KDataTypeTimeWarp::DataType, {});
    // The warp runs at half speed: 3 seconds become 1.5. Applied twice, it would give 0.75.
    AddKeys(*warp->FCurveGet(), {{0, 0, kCurveLinear}, {4, 2, kCurveLinear}});
    node->TimeWarpSet(warp);

    Values total = {7, 8, 9}, read(3);
    KTime time;
    node->CandidateSet(Seconds(3), total.data(), 1);
    EXPECT_NE(node->CandidateGetSpecificLayer(read.data(), time, 1), nullptr);
    EXPECT_EQ(time, Seconds(1.5));
    node->CandidateKey(nullptr, 1);
    EXPECT_THAT(GetKeyTimes(*node, 1, 0), ElementsAre(0, 1.5, 2));
    EXPECT_THAT(EvaluateAt(*node, Seconds(3)), Pointwise(DoubleNear(1e-5), total));

    node->CandidateSet(Seconds(3), total.data(), 1);
    // A time given to CandidateKey wins over that of the candidate and is warped as well: 1 second
    // becomes 0.5.
    node->CandidateKey(nullptr, 1, nullptr, false, kCurveCubic, kTangeantAuto, kContinuitySmooth, false,
                       Seconds(1));
    EXPECT_THAT(GetKeyTimes(*node, 1, 0), ElementsAre(0, 0.5, 1.5, 2));
}

TEST(KFCurveNodeCandidates, LayersTakeProposalsOfTheirOwn) {
    const KFCurveNodeOwner node = CreateLayers(KDataTypeLclRotation::DataType, KFCL_EULER_XYZ);
    node->SetUseQuaternion(true);
    Values proposed = {5, 6, 7}, read(4);
    KTime time;
    // Asking for a missing layer gives null, leaves the values alone and does not create the
    // layer.
    EXPECT_EQ(node->CandidateGetSpecificLayer(read.data(), time, 3), nullptr);
    EXPECT_THAT(read, ElementsAre(0, 0, 0, 0));

    EXPECT_EQ(node->CandidateSetSpecificLayer(kOneSecond, proposed.data(), 3), proposed.data() + 3);
    ASSERT_NE(node->LayerGet(3), nullptr);
    EXPECT_EQ(node->CandidateGetSpecificLayer(read.data(), time, 3), read.data() + 3);
    EXPECT_THAT(read, ElementsAre(5, 6, 7, 0));
    EXPECT_EQ(time, kOneSecond);

    // Also where rotations are interpolated as a whole.
    node->CandidateSetSpecificLayer(kOneSecond, proposed.data(), 1);
    // This has to be read before keying, which uses up the proposal of layer 1. Layer 3 has no
    // keys, so its values are defaults by now and count in both evaluations.
    const Values shown = EvaluateAt(*node, kOneSecond, true);
    node->CandidateKey(nullptr, 1);
    EXPECT_THAT(GetDefaults(*node->LayerGet(3)), ElementsAre(5, 6, 7));
    EXPECT_EQ(node->LayerGet(1)->Get(1)->FCurveGet()->Evaluate(kOneSecond), 6);
    EXPECT_THAT(EvaluateAt(*node, kOneSecond), Pointwise(DoubleNear(1e-4), shown));
}

TEST(KFCurveNodeCandidates, NodesWithManyValuesLeaveThemToTheirChildren) {
    KFCurveNode model("model", "model", nullptr, 0, 0);
    for (const char* name : {"A", "B", "C", "D", "E"})
        model.Add(CreateNode(name, KDataTypeLclTranslation::DataType, {}));
    Values total;
    for (int i = 0; i < 15; ++i) {
        total.push_back(i);
        // The keys make the children hold candidates instead of changing their defaults. Value 7,
        // for example, goes to member 7 % 3 = 1 of child 7 / 3 = 2.
        AddKeys(*model.Get(i / 3)->Get(i % 3)->FCurveGet(), {{0, 0}});
    }
    EXPECT_EQ(model.CandidateSet(kOneSecond, total.data(), 0), total.data() + 15);
    EXPECT_FALSE(model.IsCandidate());
    EXPECT_EQ(EvaluateAt(model, kOneSecond, true), total);
    // The model holds no candidate of its own, so there is nothing to key from here. Keying the
    // last child adds 3 keys to the 15.
    EXPECT_FALSE(model.CandidateKey());
    EXPECT_TRUE(model.Get(4)->CandidateKey());
    EXPECT_EQ(model.KeyGetCount(false), 18);
}

TEST(KFCurveNodeCandidates, StatesBringCandidatesBackToTheirLayers) {
    const KFCurveNodeOwner node = CreateLayers(KDataTypeLclTranslation::DataType, KFCL_ADD);
    Values first = {1, 2, 3}, second = {4, 5, 6}, read(3);
    KTime time;
    node->CandidateSetSpecificLayer(kOneSecond, first.data(), 1);
    node->CandidateSetSpecificLayer(kOneSecond, second.data(), 4);
    const auto state = std::make_unique<KFCurveNodeCandidateState>();
    node->GetCandidateState(*state);
    // Filling the same state a second time must give the same result as the first.
    node->GetCandidateState(*state);
    ASSERT_NE(state->mLayerState, nullptr);
    // The state of the base leads to that of the next layer, here layer 1, whose third value was
    // proposed as 3.
    EXPECT_EQ(state->mLayerState->mSubStates[2]->mCandidateSpecificValue, 3);

    node->CandidateClear(0, true);
    node->RemoveLayer(1, true);
    node->CreateLayerAt(3);
    // The node now has the layers 0, 2, 3 and 4, while the state was taken with 0, 1, 2 and 4. The
    // order of the rounds matters: layer 3 must outlast the first one to be removed in the second.
    for (const bool removeNewLayers : {false, true}) {
        node->SetCandidateState(*state, removeNewLayers);
        EXPECT_EQ(node->LayerGet(3) == nullptr, removeNewLayers);
        node->CandidateGetSpecificLayer(read.data(), time, 4);
        EXPECT_EQ(read, second);
        EXPECT_EQ(time, kOneSecond);
    }
}
