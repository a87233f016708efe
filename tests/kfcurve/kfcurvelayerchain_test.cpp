/*
 * Checks chains of curve layers against a plain recursive calculation of the same value. A seeded
 * generator builds a node with its layers, curves and time warps, and the reference value comes
 * from applying each layer's warp, reading its curves and joining the result with the layers after
 * it. The test then compares direct evaluation, a plot into a single node and newly set keys with
 * that rule. The order of random draws decides the data, so one more or one fewer changes what a
 * seed stands for.
 */
#include "tests/kfcurve/nodes.h"

#include "kfcurve/kfcurveplotting.h"

#include <gtest/gtest.h>
#include <random>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

using Vector = std::vector<double>;

/// A node with random curves in several layers, each with a type and mostly a time warp of its own, and what
/// its value is by definition.
class RandomLayers {
public:
    // A count of 0 lets the seed choose between one value and three; 1 or 3 fixes it, so that two
    // objects can be made to match.
    explicit RandomLayers(int seed, int count = 0)
        : mRandom(seed), mIsVector(count ? count == 3 : Get(2)), mOrder(2 * Get(6)) {
        mNode.reset(
            CreateNode("node", mIsVector ? KDataTypeVector::DataType : KDataTypeNumber::DataType, {}));
        // Ids 2, 4 and 6 leave gaps, so a random id from 0 to 7 may name a layer that exists or
        // one that doesn't.
        for (int id = 1; id <= 3; ++id)
            mNode->CreateLayerAt(2 * id);
        for (KFCurveNode* layer = mNode.get(); layer; layer = layer->LayerGet()) {
            // With three values, about one layer in four adds, and the rest split evenly between
            // rotation and product. A single value can't be a rotation, so it adds or multiplies
            // with equal chance.
            layer->SetLayerType(Get(mIsVector ? 4 : 2) ? mIsVector && Get(2) ? KFCL_EULER_XYZ : KFCL_MULT
                                                       : KFCL_ADD,
                                nullptr);
            if (Get(3))
                layer->TimeWarpSet(CreateWarp());
            if (mIsVector && Get(3) == 0)
                layer->Get(1)->TimeWarpSet(CreateWarp());
            for (int i = 0; i < GetCount(); ++i)
                AddRandomKeys(GetCurve(*layer, i));
        }
        mNode->SetRotationOrder(mOrder);
    }

    KFCurveNode& operator*() const { return *mNode; }
    int GetCount() const { return mIsVector ? 3 : 1; }
    // Gives 0 to limit - 1 and advances the generator; the limit must not be 0.
    int Get(int limit) { return static_cast<int>(mRandom() % limit); }

    Vector GetExpected(double seconds, KFCurveNode* layer = nullptr) {
        layer = layer ? layer : mNode.get();
        // The warped time is also what the next layer starts from, so warps add up along the
        // chain: if this layer turns 1 s into 0.8 s, the next one warps 0.8 s.
        seconds = Warp(*layer, seconds);
        Vector own(GetCount());
        // A member's own warp comes after that of its layer and stays with the member; the next
        // layer doesn't see it.
        for (int i = 0; i < GetCount(); ++i)
            own[i] =
                GetCurve(*layer, i).Evaluate(Seconds(mIsVector ? Warp(*layer->Get(i), seconds) : seconds));
        if (!layer->LayerGet())
            return own;

        // The chain is joined from its end. With values 2, 3 and 4, where the first layer adds and
        // the second multiplies, the result is 2 + 3 * 4 = 14.
        const Vector above = GetExpected(seconds, layer->LayerGet());
        if (layer->GetLayerType() == KFCL_EULER_XYZ) {
            const KKVRotationOrder order(mOrder);
            KgeRMatrix rotation, aboveRotation;
            order.V2M(rotation, own.data());
            order.V2M(aboveRotation, above.data());
            order.M2V(own.data(), KmRR(rotation, rotation, aboveRotation));
            return own;
        }
        for (int i = 0; i < GetCount(); ++i)
            own[i] = layer->GetLayerType() == KFCL_MULT ? own[i] * above[i] : own[i] + above[i];
        return own;
    }

    Vector Evaluate(double seconds) const {
        Vector values(GetCount());
        mNode->GeneralEvaluate(values.data(), Seconds(seconds));
        return values;
    }

    /// Angles are compared as what they mean.
    void ExpectNear(Vector values, Vector expected, double tolerance) const {
        if (mNode->GetLayerType() == KFCL_EULER_XYZ) {
            const KKVRotationOrder order(mOrder);
            // Different angles can describe one rotation, so both sides become the nine matrix
            // elements times 60. A tolerance of 1e-3 then allows about 1.7e-5 in an element.
            for (Vector* angles : {&values, &expected}) {
                KgeRMatrix rotation;
                order.V2M(rotation, angles->data());
                angles->clear();
                for (int i = 0; i < 9; ++i)
                    angles->push_back(60 * rotation[i / 3][i % 3]);
            }
        }
        for (std::size_t i = 0; i < values.size(); ++i)
            ASSERT_NEAR(values[i], expected[i], tolerance) << i;
    }

private:
    static KFCurve& GetCurve(KFCurveNode& layer, int index) {
        return layer.GetCount() > 0 ? *layer.Get(index)->FCurveGet() : *layer.FCurveGet();
    }
    static double Warp(const KFCurveNode& node, double seconds) {
        return node.TimeWarpGet() ? node.TimeWarpGet()->FCurveGet()->Evaluate(Seconds(seconds)) : seconds;
    }
    KFCurveNode* CreateWarp() {
        auto* warp = new KFCurveNode("warp", "", nullptr, 0, 0);
        warp->FCurveSet(KFCurveCreate());
        // The start lies from 0 to 0.75 and the end, at 2 s, from 1 to 2, so warped time always
        // rises and stays within the keyed range.
        AddKeys(*warp->FCurveGet(), {{0, 0.25f * Get(4), kCurveLinear}, {2, 1 + 0.25f * Get(5)}});
        return warp;
    }
    void AddRandomKeys(KFCurve& curve) {
        // Keys lie at 0, 0.7, 1.4 and 2.1 s, past the last time tested. Their values run from 1 to
        // 2.75, never 0, so a product can be solved for one of its factors.
        for (int i = 0; i < 4; ++i)
            AddKeys(curve, {{0.7 * i, 1 + 0.25f * Get(8), Get(2) ? kCurveCubic : kCurveLinear}});
    }

    // Declared first because the initializers of mIsVector and mOrder already draw from it.
    std::mt19937 mRandom;
    bool mIsVector;
    int mOrder;
    KFCurveNodeOwner mNode;
};

} // namespace

TEST(LayerChain, EvaluatesPlotsAndKeysByOneRule) {
    const KTime frame(KTime::kTicksPerSecond / 30);
    for (int seed = 0; seed < 80; ++seed) {
        SCOPED_TRACE(seed);
        RandomLayers layers(seed);
        KFCurveNode& node = *layers;
        for (double seconds = 0; seconds < 2; seconds += 0.3)
            layers.ExpectNear(layers.Evaluate(seconds), layers.GetExpected(seconds), 1e-5);

        // The clone has no further layers, so the plot must hold the joined value of the whole
        // chain.
        const KFCurveNodeOwner plot(node.Clone(false));
        ASSERT_EQ(KFCurve_PlotInLayers(&node, nullptr, 0, 0, KTime(0), frame * 50, frame, plot.get(), nullptr,
                                       true, nullptr),
                  1);
        for (int i = 0; i < 50; i += 7) {
            Vector plotted(layers.GetCount());
            plot->Evaluate(plotted.data(), frame * i);
            layers.ExpectNear(plotted, layers.Evaluate((frame * i).GetSecondDouble()), 1e-3);
        }

        // Whatever is proposed can be keyed on any layer, there or not, and is seen then.
        const int layerId = layers.Get(8);
        const KTime time = Seconds(0.1 * layers.Get(15));
        Vector wanted(layers.GetCount());
        for (double& value : wanted)
            value = 5 + layers.Get(40);
        node.CandidateSet(time, wanted.data(), layerId);
        ASSERT_TRUE(node.CandidateKey(nullptr, layerId));
        layers.ExpectNear(layers.Evaluate(time.GetSecondDouble()), wanted, 1e-3);

        // A plot for the last layer gives the node the value of another one, or is refused: keys can't follow
        // the time warps below.
        const RandomLayers others(seed + 1000, layers.GetCount());
        // Layer 7 exists only if the candidate above was keyed there; otherwise 6 is the last.
        KFCurveNode* last = node.LayerGet(7) ? node.LayerGet(7) : node.LayerGet(6);
        bool isWarped = false;
        // The warps of the node itself and of the last layer don't count, only those between them.
        for (const KFCurveNode* layer = node.LayerGet(); layer != last; layer = layer->LayerGet())
            isWarped |= layer->TimeWarpGet() != nullptr;
        ASSERT_EQ(KFCurve_PlotInLayers(&node, nullptr, last->GetLayerID(), kPlotReplaceCurves, KTime(0),
                                       frame * 50, frame, nullptr, &*others, true, nullptr),
                  !isWarped);
        if (isWarped)
            continue;
        // The node's own warp didn't prevent the plot, but it would shift the times at which the
        // plotted keys are read.
        node.TimeWarpSet(nullptr);
        for (int i = 0; i < 50; i += 7) {
            // Only layer 0 of the other node is the wanted value; its later layers play no part.
            Vector expected(layers.GetCount());
            (*others).EvaluateSpecificLayer(expected.data(), frame * i, 0);
            layers.ExpectNear(layers.Evaluate((frame * i).GetSecondDouble()), expected, 1e-3);
        }
    }
}
