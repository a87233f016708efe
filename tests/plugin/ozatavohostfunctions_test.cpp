/*
 * Exercises the helper functions between the plug-in and the host on small scenes: which nodes a
 * selection needs, how paths are found, how failures are printed, and how matrices, plugs and new
 * attributes are handled. The selection tests share one scene, built in their fixture's
 * constructor; the others build what they need on the spot. Nodes are made by name and looked up
 * by name again, so names within a scene matter.
 */
#include "plugin/ozatavohostfunctions.h"

#include "host/api/mfnanimcurve.h"
#include "tests/plugin/hostscene.h"

#include <algorithm>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using testing::UnorderedElementsAreArray;

namespace {

class HostFunctionsTest : public HostScene {
protected:
    // Turns a list into plain names, in list order, for the matchers to compare. Names carry no
    // path, so nodes of one name would look alike.
    static std::vector<std::string> GetNames(const MSelectionList& list) {
        std::vector<std::string> names;
        for (unsigned i = 0; i < list.length(); ++i) {
            MObject node;
            list.getDependNode(i, node);
            names.push_back(MFnDependencyNode(node).name().asChar());
        }
        return names;
    }
};

/// |root|mid|low, a shape under mid, and |hip|knee|toe, where hip and knee steer |body; |leader with a shape,
/// |leader|left and |leader|right, which steers |follower.
class SelectionTest : public HostFunctionsTest {
protected:
    // A parent must be made before its children, and both ends before they are connected.
    SelectionTest() {
        Make("transform", "root");
        Make("transform", "mid", "root");
        Make("transform", "low", "mid");
        Make("locator", "midShape", "mid");
        Make("joint", "hip");
        Make("joint", "knee", "hip");
        Make("joint", "toe", "knee");
        Make("transform", "body");
        Connect("hip", "body", "translateX");
        Connect("knee", "body", "translateY");
        // Stays inside hip's own subtree, unlike the two connections to body, so by itself it
        // doesn't make hip needed as a whole.
        Connect("hip", "knee", "translateZ");
        Make("transform", "leader");
        Make("locator", "leaderShape", "leader");
        Make("transform", "left", "leader");
        Make("transform", "right", "leader");
        Make("transform", "follower");
        Connect("leader", "follower", "translateX");
    }
};

} // namespace

TEST_F(SelectionTest, TheOrderOfSelectingDoesNotMatter) {
    struct Case {
        // addedParents holds parents that are listed for the sake of a node below. Selecting low
        // lists root and mid as such, without midShape. Once mid is selected too, it drops out of
        // addedParents and brings its shape along.
        std::vector<std::string> selected, listed, addedParents;
    };
    // The transform right above a selected shape isn't an added parent either: midShape yields
    // root alone.
    const Case cases[] = {
        {{"low"}, {"root", "mid", "low"}, {"root", "mid"}},
        {{"midShape"}, {"root", "mid", "midShape"}, {"root"}},
        {{"low", "mid"}, {"root", "mid", "low", "midShape"}, {"root"}},
        {{"low", "root"}, {"root", "mid", "low", "midShape"}, {}},
        {{"low", "midShape"}, {"root", "mid", "low", "midShape"}, {"root"}},
        // A parent that feeds its own subtree stays a parent; one that feeds another node is needed with all
        // below it.
        {{"toe"}, {"hip", "knee", "toe"}, {"hip", "knee"}},
        {{"body", "toe"}, {"body", "hip", "knee", "toe"}, {}},
        {{"body", "knee", "low"}, {"body", "hip", "knee", "toe", "root", "mid", "low"}, {"root", "mid"}},
        {{"follower", "left"}, {"follower", "leader", "left", "right", "leaderShape"}, {}},
        {{"follower", "leaderShape"}, {"follower", "leader", "left", "right", "leaderShape"}, {}},
        {{"left", "leaderShape"}, {"leader", "left", "leaderShape"}, {}},
    };
    // A copy, since the permutations below rearrange the names.
    for (Case row : cases) {
        // next_permutation goes through all orders only if it starts from the sorted one; it
        // returns false when it wraps around.
        std::sort(row.selected.begin(), row.selected.end());
        do {
            // Fresh lists for each order, but shared by the calls within it: a later node has to
            // correct what an earlier one entered.
            MSelectionList list, addedParents;
            for (const std::string& name : row.selected)
                AddRequiredNodesToSelection(Find(name.c_str()), list, addedParents);
            const std::string order = testing::PrintToString(row.selected);
            // The sequence within the lists may depend on the order of selecting, so the contents
            // alone are compared.
            EXPECT_THAT(GetNames(list), UnorderedElementsAreArray(row.listed)) << order;
            EXPECT_THAT(GetNames(addedParents), UnorderedElementsAreArray(row.addedParents)) << order;
        } while (std::next_permutation(row.selected.begin(), row.selected.end()));
    }
}

TEST_F(SelectionTest, ASharedShapeNeedsAllItsParents) {
    Make("sharedShape", "shared", "low");
    // Hangs the one shape under toe as well as low, in two separate trees.
    ASSERT_TRUE(
        tavo::GetScene().AddInstance(*tavo::GetScene().Find("shared"), *tavo::GetScene().Find("toe")));
    MSelectionList list, addedParents;
    AddRequiredNodesToSelection(Find("low"), list, addedParents);
    // From low the way leads down to the shape, over to its other parent toe, and up to knee and
    // hip.
    EXPECT_THAT(GetNames(list), UnorderedElementsAre("root", "mid", "low", "shared", "toe", "knee", "hip"));
    EXPECT_THAT(GetNames(addedParents), UnorderedElementsAre("root", "mid", "knee", "hip"));
}

TEST_F(SelectionTest, WorldAndNothingAddNothing) {
    MSelectionList list, addedParents;
    MDagPath root;
    ASSERT_TRUE(ExtractPath("root", root));
    // root stands at the top level, so its parent is the world.
    AddRequiredNodesToSelection(MFnDagNode(root).parent(0), list, addedParents);
    AddRequiredNodesToSelection(MObject(), list, addedParents);
    // The handle is kept while its node is deleted, which tests an object that is no longer null
    // but has no living node.
    const MObject deleted = Find("body");
    MGlobal::deleteNode(deleted);
    AddRequiredNodesToSelection(deleted, list, addedParents);
    EXPECT_TRUE(list.isEmpty() && addedParents.isEmpty());
}

TEST_F(HostFunctionsTest, PathsAreFoundByFullOrShortestName) {
    Make("transform", "a");
    Make("transform", "b", "a");
    Make("transform", "box", "b");
    Make("transform", "box", "a");
    MDagPath path;
    // "b|box" is enough to tell this box from "|a|box", and "b" is unique in the scene.
    for (const auto& [name, fullName] :
         {std::pair("|a|box", "|a|box"), std::pair("b|box", "|a|b|box"), std::pair("b", "|a|b")}) {
        EXPECT_TRUE(ExtractPath(name, path)) << name;
        EXPECT_STREQ(path.fullPathName().asChar(), fullName);
    }
    // "box" fits two nodes. "a|b" does lead to a node, but it is neither the full name nor the
    // shortest one, so it is refused.
    for (const char* name : {"|box", "|b", "box", "a|b", ""})
        EXPECT_FALSE(ExtractPath(name, path)) << name;
}

TEST_F(HostFunctionsTest, FailuresArePrintedAndSuccessIsNot) {
    // The record of printed lines is shared, and the fixture may have left some in it.
    tavo::GetPrinted().clear();
    DebugCheckStatus(MStatus::kSuccess, "step");
    EXPECT_THAT(tavo::GetPrinted(), IsEmpty());
    DebugCheckStatus(MStatus(MStatus::kFailure, "no memory"), nullptr);
    DebugCheckStatus(MStatus(MStatus::kFailure, "no memory"), "step");
    // Two failures leave three entries; the "step" of the second call stands in the last. The null
    // text must be bearable.
    EXPECT_THAT(tavo::GetPrinted(),
                ElementsAre("no memory: no memory", "no memory: no memory", "step \n \n: no memory"));
}

TEST_F(HostFunctionsTest, MatricesKeepTheirRows) {
    Make("transform", "parent");
    const MFnTransform child(Make("transform", "child", "parent"));
    FindPlug("parent", "translateX").setValue(3.0);
    FindPlug("child", "translateX").setValue(4.0);
    FindPlug("child", "scaleY").setValue(2.0);

    double rows[4][4];
    MMatrix world;
    ASSERT_TRUE(ExtractWorldMatrix(child, world));
    ConvertMatrixTavoToOZA(MTransformationMatrix(world), rows);
    // Translation lies in the last row: 3 of the parent and 4 of the child make 7. The scale of 2
    // in Y is on the diagonal.
    EXPECT_EQ(rows[3][0], 7);
    EXPECT_EQ(rows[1][1], 2);
    MTransformationMatrix back;
    ConvertMatrixOZAToTavo(rows, back);
    // Exact equality is fair here, as the matrix is made of small whole numbers.
    EXPECT_EQ(back.asMatrix(), world);
    // A function set without a node gives false.
    EXPECT_FALSE(ExtractWorldMatrix(MFnTransform(), world));
}

TEST_F(HostFunctionsTest, PlugsAreReadSetAndFreed) {
    const MFnTransform joint(Make("joint", "arm")), group(Make("transform", "group"));
    MPoint point;
    SetTavoJointOrient(joint, MPoint(0.1, 0.2, 0.3));
    GetTavoJointOrient(joint, point);
    EXPECT_EQ(point, MPoint(0.1, 0.2, 0.3));
    // A plain transform has no joint orientation. Setting it does nothing harmful, and reading it
    // puts zeros over the values that point still holds.
    SetTavoJointOrient(group, point);
    GetTavoJointOrient(group, point);
    EXPECT_EQ(point, MPoint());

    // A curve counts once it has a key.
    MFnAnimCurve curve;
    curve.create(FindPlug("arm", "rotateZ"));
    EXPECT_FALSE(IsTransformAnimated(joint));
    curve.addKeyframe(MTime(1, MTime::kSeconds), 2);
    EXPECT_TRUE(IsTransformAnimated(joint));
    // The curve feeds this plug. The first flag looks at that side and finds it; the second looks
    // the other way and doesn't.
    EXPECT_TRUE(IsIDPlugged(FindPlug("arm", "rotateZ"), curve.typeId(), true, false));
    EXPECT_FALSE(IsIDPlugged(FindPlug("arm", "rotateZ"), curve.typeId(), false, true));
    EXPECT_TRUE(DisconnectAllSource(FindPlug("arm", "rotateZ")));
    EXPECT_FALSE(IsTransformAnimated(joint));

    Connect("arm", "group", "translateX");
    Make("transform", "other");
    // The plug needs two destinations, so that a function that stops after the first one fails
    // below.
    MDGModifier modifier;
    modifier.connect(FindPlug("arm", "translateX"), FindPlug("other", "translateX"));
    // The modifier just collects its changes until this call.
    modifier.doIt();
    EXPECT_TRUE(DisconnectAllDestination(FindPlug("arm", "translateX")));
    EXPECT_FALSE(FindPlug("arm", "translateX").isConnected());
}

TEST_F(HostFunctionsTest, NewAttributesHaveTheirDefaultsInTheGivenUnits) {
    MFnDependencyNode node(Make("transform", "group"));
    // The defaults are given in the unit of the function's name: 180 degrees must read back as pi,
    // 30 centimetres as 30. The enumeration's default is an index, so 1 means "right".
    for (const MObject& attribute :
         {CreateDoubleAttribute("weight", "wgt", 0.5, 0, 1),
          CreateDoubleVectorAttribute("extent", "ext", 2, 0, 9),
          CreateDegreeAttribute("bend", "bnd", 180, 0, 360), CreateSecondAttribute("delay", "dly", 1.5, 0, 9),
          CreateCentimeterAttribute("reach", "rch", 30, 0, 90), CreateBoolAttribute("solid", "sld", true),
          CreateEnumAttribute("side", "sd", {"left", "right"}, 1)})
        EXPECT_FALSE(node.addAttribute(attribute).error());

    for (const auto& [name, expected] :
         {std::pair("weight", 0.5), std::pair("extentY", 2.0), std::pair("bend", 3.14159265358979),
          std::pair("reach", 30.0), std::pair("solid", 1.0), std::pair("side", 1.0)}) {
        // No expected value is -1, so a read that fails can't pass.
        double value = -1;
        node.findPlug(name).getValue(value);
        EXPECT_NEAR(value, expected, 1e-12) << name;
    }
    // Read as a time rather than a number, so the result doesn't hang on the host's current time
    // unit.
    MTime delay;
    node.findPlug("delay").getValue(delay);
    EXPECT_EQ(delay.as(MTime::kSeconds), 1.5);
}
