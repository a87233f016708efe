/*
 * Searches, adds, deletes and copies keys through the node instead of its single curves. Most
 * tests share a small tree with three keys in the base and one in a layer. A mask can leave
 * members out, and a flag decides whether the layers above the base count. The copies must carry
 * over the layers along with the keys.
 */
#include "tests/kfcurve/nodes.h"

#include <gmock/gmock.h>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::ElementsAre;

namespace {

std::vector<int> GetLayerIds(const KFCurveNode& node) {
    std::vector<int> ids;
    // Without an ID, LayerGet leads to the next layer and ends with null. The walk begins at the
    // node itself, so the base comes first.
    for (const KFCurveNode* layer = &node; layer; layer = layer->LayerGet())
        ids.push_back(layer->GetLayerID());
    return ids;
}

/// "X" has keys at 1 and 3 seconds, "Y" at 2 seconds; a layer has one at 2.5 seconds.
class KFCurveNodeKeys : public testing::Test {
protected:
    KFCurveNodeKeys() {
        AddKeys(*mNode->Get(0)->FCurveGet(), {{1, 10}, {3, 30}});
        AddKeys(*mNode->Get(1)->FCurveGet(), {{2, 20}});
        mNode->CreateLayerAt(1);
        AddKeys(*mNode->LayerGet(1)->Get(2)->FCurveGet(), {{2.5, 25}});
    }

    KFCurveNodeOwner mNode{CreateNode("T", KDataTypeLclTranslation::DataType, {1, 2, 3})};
    // A mask has one entry per member, in their order; false leaves the member out.
    const bool mWithoutX[3] = {false, true, true};
};

// The smallest step in time, used to show that a near miss is no hit.
constexpr KTime kOneTick(1);

} // namespace

TEST_F(KFCurveNodeKeys, FindsKeysAroundATime) {
    EXPECT_EQ(mNode->GetNextKeyTime(Seconds(1)), Seconds(2));
    EXPECT_EQ(mNode->GetNextKeyTime(Seconds(2)), Seconds(3));
    EXPECT_EQ(mNode->GetNextKeyTime(Seconds(2), nullptr, true), Seconds(2.5));
    // A key at the given time itself does not count. If nothing follows, as for Y after its key at
    // 2 seconds, the given time comes back.
    EXPECT_EQ(mNode->GetNextKeyTime(Seconds(2), mWithoutX), Seconds(2));
    EXPECT_EQ(mNode->GetPrevKeyTime(Seconds(3)), Seconds(2));
    EXPECT_EQ(mNode->GetPrevKeyTime(Seconds(1)), Seconds(1));

    // Keys are told apart to the tick.
    EXPECT_EQ(mNode->GetNextKeyTime(Seconds(2) - kOneTick), Seconds(2));
    EXPECT_EQ(mNode->GetPrevKeyTime(Seconds(2) + kOneTick), Seconds(2));
}

TEST_F(KFCurveNodeKeys, TellsWhereTheAnimationBeginsAndEnds) {
    EXPECT_EQ(mNode->GetFirstKeyTime(), Seconds(1));
    EXPECT_EQ(mNode->GetFirstKeyTime(mWithoutX), Seconds(2));
    EXPECT_EQ(mNode->GetLastKeyTime(mWithoutX, true), Seconds(2.5));

    KTime start = Seconds(5), stop = Seconds(6);
    // The interval passed in is widened, not replaced: the start moves from 5 to 1, while the stop
    // stays at 6 because the last key is at 3.
    EXPECT_TRUE(mNode->GetAnimationInterval(start, stop));
    EXPECT_EQ(start, Seconds(1));
    EXPECT_EQ(stop, Seconds(6));

    const KFCurveNode empty("empty", "empty", nullptr, 0, 0);
    EXPECT_FALSE(empty.GetAnimationInterval(start, stop));
    EXPECT_EQ(stop, Seconds(6));
    // Unlike the interval, the span overwrites both times. Without keys it ends before it begins,
    // so any time merged into it would become its bounds.
    empty.GetTimeSpan(start, stop);
    EXPECT_EQ(start, kPlusInfinity);
    EXPECT_EQ(stop, kMinusInfinity);
    EXPECT_EQ(empty.GetFirstKeyTime(), kMinusInfinity);
}

TEST_F(KFCurveNodeKeys, FindsAndDeletesKeysAtATime) {
    // IsKey tells 0 for no key, 1 if some members have one and 2 if all do; it is not a count. The
    // limits for the value are inclusive, as the key of 30 shows.
    const struct {
        KTime Time;
        double Tolerance;
        double MinValue;
        int Found;
    } cases[] = {
        {Seconds(3), 0, 0, 1},
        {Seconds(3) - kOneTick, 0, 0, 0},
        // The value is that of the near key, not of the one before the time.
        {Seconds(2.9), 0.1, 30, 1},
        {Seconds(2.7), 0.1, 0, 0},
        {Seconds(9), 0.9, 0, 0},
    };
    for (const auto& [time, tolerance, minValue, found] : cases)
        EXPECT_EQ(mNode->IsKey(time, nullptr, nullptr, tolerance, minValue, 100), found)
            << time.GetSecondDouble();

    double values[] = {1, 2, 3};
    // X has a key at 3 seconds already and Y and Z get new ones. Now all three have one, so the
    // answer becomes 2.
    EXPECT_EQ(mNode->KeyAdd(Seconds(3), values), values + 3);
    EXPECT_EQ(mNode->IsKey(Seconds(3), nullptr, nullptr, 0, 0, 100), 2);

    mNode->CandidateSet(Seconds(1), values, 0);
    // A deletion that finds no key leaves the candidate alone; one that removes something drops
    // it.
    EXPECT_FALSE(mNode->DeleteKey(Seconds(3) - kOneTick));
    EXPECT_TRUE(mNode->IsCandidate());
    EXPECT_TRUE(mNode->DeleteKey(Seconds(3), mWithoutX));
    EXPECT_FALSE(mNode->IsCandidate());
    // The mask kept the key of X, so the answer is back to 1.
    EXPECT_EQ(mNode->IsKey(Seconds(3), nullptr, nullptr, 0, 0, 100), 1);
}

TEST_F(KFCurveNodeKeys, AppendedRotationsGoOnWithoutAJump) {
    for (const bool continuity : {false, true}) {
        const KFCurveNodeOwner node(CreateNode("R", KDataTypeLclRotation::DataType, {}));
        double first[] = {350, 0, 0}, second[] = {10, 0, 0};
        node->KeyAppend(Seconds(0), first, false);
        EXPECT_EQ(node->KeyAppend(Seconds(1), second, continuity), second + 3);
        // Continuing from 350, the angle 10 becomes 10 + 360 = 370, a step of 20 instead of -340.
        EXPECT_EQ(node->Get(0)->FCurveGet()->KeyGetValue(1), continuity ? 370 : 10);
    }
}

TEST_F(KFCurveNodeKeys, CopiesTheLayersOfTheSource) {
    for (const bool moveCurves : {false, true}) {
        // Each round needs a source of its own, since moving the curves takes them away from it.
        const KFCurveNodeOwner source(mNode->Copy());
        const KFCurveNodeOwner copy(CreateNode("T", KDataTypeLclTranslation::DataType, {}));
        for (const int id : {2, 5})
            source->CreateLayerAt(id);
        source->RemoveLayer(1, true);
        AddKeys(*source->LayerGet(5)->Get(1)->FCurveGet(), {{7, 70}});
        for (const int id : {1, 2, 3, 8})
            copy->CreateLayerAt(id);

        copy->CopyFrom(source.get(), moveCurves);
        // Layers that the source lacks (1, 3 and 8) are gone, layer 5 is new. The 4 keys are the 3
        // of the base and the one in layer 5; that of layer 1 went with its layer.
        EXPECT_THAT(GetLayerIds(*copy), ElementsAre(0, 2, 5));
        EXPECT_EQ(copy->KeyGetCount(true), 4);
        EXPECT_EQ(copy->LayerGet(5)->Get(1)->GetLastKeyTime(), Seconds(7));
        EXPECT_EQ(source->Get(0)->FCurveGet() == nullptr, moveCurves);

        // Copying a node onto itself must not lose anything, not even when curves are moved.
        copy->CopyFrom(copy.get(), moveCurves);
        EXPECT_EQ(copy->KeyGetCount(true), 4);
    }
}

TEST_F(KFCurveNodeKeys, CopiesASpan) {
    mNode->SetRotationOrder(4);
    const KFCurveNodeOwner copy(mNode->Copy(Seconds(2), Seconds(9)));
    EXPECT_EQ(copy->GetFirstKeyTime(), Seconds(2));
    // The span includes its start: the keys at 2 and 3 seconds stay, the one at 1 goes. The layer
    // adds its key at 2.5.
    EXPECT_EQ(copy->KeyGetCount(false), 2);
    EXPECT_EQ(copy->KeyGetCount(true), 3);
    EXPECT_EQ(copy->GetRotationOrder(), 4);
}
