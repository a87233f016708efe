/*
 * Checks what the curve filters have in common: the mapping of a time span to key indices, the
 * walk through a node tree, and the registration of the filter classes. CountingFilter stands in
 * for a real filter and leaves a trace in each curve it is applied to.
 */
#include "kfcurve/kfcurvefilter.h"

#include "tests/kfcurve/nodes.h"

#include <gtest/gtest.h>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

/// Adds 1 to the default value of each curve it meets.
class CountingFilter : public KFCurveFilter {
public:
    CountingFilter() : KFCurveFilter("Counting") {}

    using KFCurveFilter::Apply;
    // Declaring this overload would hide the one for nodes, which the using declaration brings
    // back for the tree test. The result of Fail sets the error that the test reads afterwards.
    bool Apply(KFCurve& curve) override {
        curve.SetValue(curve.GetValue() + 1);
        return Fail(eLeftUnchanged);
    }
};

} // namespace

TEST(KFCurveFilter, FindsTheKeysOfItsTimeSpan) {
    KFCurve curve;
    CountingFilter filter;
    // Without keys there is no index to give, hence -1 for both ends.
    EXPECT_EQ(filter.GetStartKey(curve), -1);
    EXPECT_EQ(filter.GetStopKey(curve), -1);

    AddKeys(curve, {{0, 0}, {10, 0}, {20, 0}});
    EXPECT_EQ(filter.GetStartKey(curve), 0);
    EXPECT_EQ(filter.GetStopKey(curve), 2);

    const struct {
        double Start, Stop;
        // Both ends take the last key at or before their time, so a span from 5 to 15 starts with
        // key 0 at 0 seconds. Times outside the keys give the nearest end: -1 gives key 0, and 25
        // gives key 2.
        int StartKey, StopKey;
    } cases[] = {{5, 15, 0, 1}, {10, 20, 1, 2}, {-5, 25, 0, 2}, {-5, -1, 0, 0}, {25, 30, 2, 2}};
    for (const auto& [start, stop, startKey, stopKey] : cases) {
        filter.SetStartTime(Seconds(start));
        filter.SetStopTime(Seconds(stop));
        EXPECT_EQ(filter.GetStartKey(curve), startKey) << start;
        EXPECT_EQ(filter.GetStopKey(curve), stopKey) << stop;
    }
    filter.Reset();
    EXPECT_EQ(filter.GetStopKey(curve), 2);
}

TEST(KFCurveFilter, VisitsTheCurvesOfATree) {
    const KFCurveNodeOwner node(CreateNode("T", KDataTypeVector::DataType, {}));
    // Gives the parent a curve of its own besides those of its three children, to tell the two
    // calls apart.
    node->FCurveSet(KFCurveCreate());
    CountingFilter filter;
    EXPECT_TRUE(filter.Apply(*node, false));
    EXPECT_TRUE(filter.Apply(*node, true));
    // The parent's curve was met by both calls, the children's only by the recursive one.
    EXPECT_EQ(node->FCurveGet()->GetValue(), 2);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(node->Get(i)->FCurveGet()->GetValue(), 1);
    EXPECT_EQ(filter.GetLastErrorID(), 1);
    EXPECT_STREQ(filter.GetLastErrorString(), "Left unchanged");
}

TEST(KFCurveFilter, EveryFilterIsAClassOfTheObjectModel) {
    for (const char* name :
         {"KFCurveFilterConstantKeyReducer", "KFCurveFilterKeyReducer", "KFCurveFilterKeySync",
          "KFCurveFilterGimbleKiller", "KFCurveFilterUnroll", "KFCurveFilterResample",
          "KFCurveFilterTimeShiftAndScale", "KFCurveFilterMatrixConverter"}) {
        const int id = KPlug_GetClassId(name);
        // Stops here for an unknown name, since the next line uses the definition found by the id.
        ASSERT_NE(id, 0) << name;
        EXPECT_EQ(KPlug_GetClassDefinition(id)->GetParent(), &KFCurveFilter::ClassDefinition);
    }
}
