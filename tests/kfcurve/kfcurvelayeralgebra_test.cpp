/*
 * Checks the functions that combine the layers of an animated node, and those that find the value
 * one layer needs for a wanted result. How two layers combine depends on the layer type: sums,
 * products, Euler angles or quaternions. Layers are folded in order of their ids from the base up,
 * and solving splits that chain into the layers below and above the one sought. The last test
 * stands apart and checks the angles that turn one direction into another.
 */
#include "kfcurve/kfcurvelayeralgebra.h"
#include "tests/kfcurve/nodes.h"

#include <gmock/gmock.h>
#include <vector>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

namespace {

using Values = std::vector<double>;

/// A node with a member for each value, or one curve for a single value, and these layers above it.
KFCurveNodeOwner CreateLayers(int layerType, std::initializer_list<Values> layers) {
    // The first layer sets the shape for all: one value gives a curve on the node itself, two to
    // four give members named from XYZW. The other layers need as many values, as only a pointer
    // to them is passed on.
    KFCurveNodeOwner node(new KFCurveNode("node", "node", nullptr, layerType, 0));
    const Values& base = *layers.begin();
    if (base.size() == 1)
        node->FCurveSet(KFCurveCreate());
    for (std::size_t i = 0; i < base.size() && base.size() > 1; ++i)
        node->FindOrCreate(std::string(1, "XYZW"[i]).c_str());
    int id = 0;
    // The list holds its elements as const, so each is copied to get a pointer that can be written
    // through.
    for (Values values : layers) {
        node->CreateLayerAt(id);
        node->LayerGet(id++)->SetValue(values.data());
    }
    return node;
}

std::vector<int> GetIds(const KArrayTemplate<KFCurveNode*>& layers) {
    std::vector<int> ids;
    for (const KFCurveNode* layer : layers)
        ids.push_back(layer->GetLayerID());
    return ids;
}

} // namespace

TEST(KFCurveLayerAlgebra, ComposesAndInvertsByLayerType) {
    // The order of the operands counts: for the quaternions, X times Y is Z, where Y times X would
    // be -Z. A factor 0 has no inverse and gives 0 instead of a division by zero. The inverse is
    // that of the value alone, not of the sum.
    const struct {
        int LayerType;
        Values Base, Value, Sum, Inverse;
    } cases[] = {
        {KFCL_ADD, {10, 20, 30}, {1, 2, 3}, {11, 22, 33}, {-1, -2, -3}},
        {0, {3}, {2}, {5}, {-2}},
        {KFCL_MULT, {1, 3, 5}, {2, 2, 4}, {2, 6, 20}, {0.5, 0.5, 0.25}},
        {KFCL_MULT, {3}, {0}, {0}, {0}},
        // The layer turns X to -Z, and then the base turns that to Y.
        {KFCL_EULER_XYZ, {90, 0, 0}, {0, 90, 0}, {90, 0, 90}, {0, -90, 0}},
        {KFCL_QUAT, {1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, -1, 0, 0}},
    };
    for (auto [layerType, base, value, sum, inverse] : cases) {
        SCOPED_TRACE(layerType);
        const KFCurveNodeOwner node = CreateLayers(layerType, {base});
        Values result(base.size());
        AddValuesAlongLayerType(node.get(), result.data(), base.data(), value.data());
        EXPECT_THAT(result, Pointwise(DoubleNear(1e-9), sum));
        InverseValuesAlongLayerType(node.get(), result.data(), value.data());
        EXPECT_THAT(result, Pointwise(DoubleNear(1e-9), inverse));
    }
}

TEST(KFCurveLayerAlgebra, ComposesTheListedLayers) {
    const KFCurveNodeOwner node = CreateLayers(KFCL_ADD, {{1}, {10}, {100}, {1000}});
    // Removing layer 1 leaves the other ids as they are, so the list below can still name it. It
    // is then skipped: ids 0, 1 and 3 give 1 + 1000.
    node->RemoveLayer(1, true);
    const auto compose = [&](KArrayTemplate<int>* ids, int index) {
        double sum[4] = {};
        // The index is a position in the list, not a layer id. Starting at 1 leaves out id 0, and
        // only the 1000 remains.
        KFCurve_CandidateEvaluateInLayersRecursive(node.get(), sum, Seconds(0), ids, index, nullptr);
        return sum[0];
    };
    KArrayTemplate<int> ids;
    for (const int id : {0, 1, 3})
        ids.Add(id);
    EXPECT_EQ(compose(nullptr, 0), 1101);
    EXPECT_EQ(compose(&ids, 0), 1001);
    EXPECT_EQ(compose(&ids, 1), 1000);
}

TEST(KFCurveLayerAlgebra, ComposesAnglesAsTheNodeDoes) {
    // Y is beyond 90, where an orientation has two sets of angles in common use. Both ways of
    // composing must settle on the same one, as the numbers are compared and not the orientations.
    const KFCurveNodeOwner node = CreateLayers(KFCL_EULER_XYZ, {{100, 120, 30}, {5, 6, 7}});
    for (const int order : {0, 6, 12}) {
        node->SetRotationOrder(order);
        double expected[3], composed[3] = {};
        node->GeneralEvaluate(expected, Seconds(0));
        KFCurve_CandidateEvaluateInLayersRecursive(node.get(), composed, Seconds(0), nullptr, 0, nullptr);
        EXPECT_THAT(composed, Pointwise(DoubleNear(1e-9), expected)) << order;
    }
}

TEST(KFCurveLayerAlgebra, SolvesOneLayerBetweenOthers) {
    // Finds the value that the given layer needs for the whole chain to give the target. Up to
    // four values may be written, so the result is made that large and cut to the size of the
    // target afterwards. The node that CreateLayers returns in the calls below lives until the end
    // of the full expression, which is long enough for this pointer.
    const auto solve = [](KFCurveNode* node, int layerId, Values target, Values reference = {0, 0, 0, 1}) {
        KArrayTemplate<KFCurveNode*> below, above;
        KFCurve_PrepareForSolving(node, nullptr, layerId, below, above);
        Values result(4);
        KFCurve_CandidateSolveInLayers(node, result.data(), target.data(), Seconds(0), below, above, layerId,
                                       nullptr, reference.data());
        result.resize(target.size());
        return result;
    };
    // 5 below and 1 above leave 10 - 5 - 1 = 4 for the layer between them. The 0 it holds now
    // plays no part.
    EXPECT_THAT(solve(CreateLayers(KFCL_ADD, {{5}, {0}, {1}}).get(), 1, {10}), ElementsAre(4));

    // Nothing makes a product of 6 from a factor 0, so that value stays.
    EXPECT_THAT(solve(CreateLayers(KFCL_MULT, {{2, 0}, {7, 8}, {3, 1}}).get(), 1, {12, 6}),
                Pointwise(DoubleNear(1e-9), Values{2, 8}));

    // Angles come out next to the reference.
    EXPECT_THAT(solve(CreateLayers(KFCL_EULER_XYZ, {{0, 0, 30}, {0, 0, 0}, {0, 0, 20}}).get(), 1, {0, 0, 60},
                      {0, 0, 380}),
                Pointwise(DoubleNear(1e-9), Values{0, 0, 370}));
}

TEST(KFCurveLayerAlgebra, SplitsTheChainAroundALayer) {
    const KFCurveNodeOwner node = CreateLayers(KFCL_ADD, {{0}, {0}, {0}, {0}, {0}});
    // There is no layer 7, and it is skipped without an error. Layer 2, the one to be solved,
    // appears in neither list, and a null list stands for all layers.
    KArrayTemplate<int> ids;
    for (const int id : {1, 2, 4, 7})
        ids.Add(id);
    KArrayTemplate<KFCurveNode*> below, above, listedBelow, listedAbove;
    KFCurve_PrepareForSolving(node.get(), nullptr, 2, below, above);
    KFCurve_PrepareForSolving(node.get(), &ids, 2, listedBelow, listedAbove);
    EXPECT_THAT(GetIds(below), ElementsAre(0, 1));
    EXPECT_THAT(GetIds(above), ElementsAre(3, 4));
    EXPECT_THAT(GetIds(listedBelow), ElementsAre(1));
    EXPECT_THAT(GetIds(listedAbove), ElementsAre(4));
}

TEST(KFCurveLayerAlgebra, LeavesOutLayersOfAnotherShape) {
    const KFCurveNodeOwner node = CreateLayers(KFCL_ADD, {{1, 2}, {10, 20}, {100, 200}});
    // With X and Y the layer now has six members, more than the four values of the sum. It is left
    // out entirely, its 10 and 20 too: 1 + 100 = 101 and 2 + 200 = 202.
    for (const char* name : {"A", "B", "C", "D"})
        node->LayerGet(1)->FindOrCreate(name)->FCurveGet()->SetValue(7);
    double sum[4] = {};
    KFCurve_CandidateEvaluateInLayersRecursive(node.get(), sum, Seconds(0), nullptr, 0, nullptr);
    EXPECT_THAT(sum, ElementsAre(101, 202, 0, 0));
}

TEST(KFCurveLayerAlgebra, TurnsOneDirectionIntoAnother) {
    // Each point is paired with each, which covers equal directions and opposite ones. There the
    // cross product is zero and gives no axis to turn about.
    const Values points[] = {{1, 0, 0}, {-1, 0, 0}, {0, 2, 0}, {0, -2, 0}, {1, 2, 3}, {-1, -2, -3}};
    for (const Values& from : points) {
        for (const Values& to : points) {
            double origin[3] = {4, 5, 6}, first[3], second[3], angles[3], turned[3];
            for (int i = 0; i < 3; ++i) {
                // The function takes points and not directions, so both are moved away from the
                // origin of the coordinates.
                first[i] = origin[i] + from[i];
                second[i] = origin[i] + to[i];
            }
            EXPECT_TRUE(AxisAlignmentInEulerAngle(origin, first, second, angles));
            KgeRMatrix rotation;
            KmXYZtoR(rotation, angles[0], angles[1], angles[2]);
            // The vector is multiplied from the left as a row, so rotation[i] is the image of axis
            // i.
            for (int i = 0; i < 3; ++i)
                turned[i] = from[0] * rotation[0][i] + from[1] * rotation[1][i] + from[2] * rotation[2][i];
            // The lengths differ between the points and are divided out. Only a cosine of 1 means
            // the same direction, while -1 would mean the opposite one.
            const double cosine =
                KVNDot(turned, to.data(), 3) / KVNLength(from.data(), 3) / KVNLength(to.data(), 3);
            EXPECT_NEAR(cosine, 1, 1e-6) << testing::PrintToString(from) << testing::PrintToString(to);
        }
    }
}
