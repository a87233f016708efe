/*
 * Checks GetNodeVisibility on a transform and on a joint with a child node and a locator below,
 * first with the parent hidden and then with the shape hidden.
 */
#include "plugin/nodevisibility.h"

#include "tests/plugin/hostscene.h"

using NodeVisibilityTest = HostScene;

TEST_F(NodeVisibilityTest, ShapesAreHiddenWithTheirTransforms) {
    const auto isVisible = [](const char* node) { return GetNodeVisibility(MFnDagNode(FindPath(node))); };
    for (const char* type : {"transform", "joint"}) {
        Make(type, type);
        Make("transform", "below", type);
        Make("locator", "shape", type);
        EXPECT_TRUE(isVisible(type) && isVisible("below") && isVisible("shape")) << type;
        FindPlug(type, "visibility").setValue(false);
        EXPECT_TRUE(!isVisible(type) && isVisible("below")) << type;
        // The bones of a joint that is hidden show what hangs on them.
        EXPECT_EQ(isVisible("shape"), std::string(type) == "joint");
        FindPlug("shape", "visibility").setValue(false);
        EXPECT_FALSE(isVisible("shape")) << type;
        // Takes the children along, which frees the names "below" and "shape" for the second
        // round.
        Run("delete " + std::string(type));
    }
}
