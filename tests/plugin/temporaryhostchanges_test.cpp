/*
 * Changes plugs that are driven or locked through an object that takes everything back when it
 * ends. The fixture writes the whole scene to text after its setup, and each test compares that
 * text with the scene once the object has gone, so values, connections, locks and added nodes are
 * all covered as far as the text shows them.
 */
#include "plugin/temporaryhostchanges.h"

#include "host/api/mfnanimcurve.h"
#include "tests/plugin/hostscene.h"

namespace {

class TemporaryHostChangesTest : public HostScene {
protected:
    /// One curve drives three plugs, of which the middle one is asked to change; two of them are locked. A
    /// compound drives another.
    TemporaryHostChangesTest() {
        for (const char* name : {"a", "b", "c"})
            Make("transform", name);
        const MObject curve = MFnAnimCurve().create(FindPlug("a", "scaleX"));
        MFnAnimCurve(curve).addKey(MTime(0, MTime::kSeconds), 0.5);
        for (const char* node : {"b", "c"})
            Connect(MFnDependencyNode(curve).findPlug("output"), FindPlug(node, "scaleX"));
        // Locks the compound and not the axis, so a change of b.scaleX has to deal with a lock on
        // its parent.
        FindPlug("b", "scale").setLocked(true);
        FindPlug("c", "scaleX").setLocked(true);
        Run("setAttr a.translateX 3");
        Connect(FindPlug("a", "translate"), FindPlug("b", "translate"));
        before = tavo::GetScene().Write();
    }

    std::string before;
};

} // namespace

TEST_F(TemporaryHostChangesTest, WhatIsKeyedOrLockedChangesForAWhile) {
    {
        TemporaryHostChanges changes;
        EXPECT_TRUE(changes.SetValue(FindPlug("b", "scaleX"), 0));
        EXPECT_TRUE(changes.SetValue(FindPlug("a", "translateX"), 1));
        // A second change of the same plug. What comes back at the end must be the 3 from before
        // the first change, not the 1 between them.
        EXPECT_TRUE(changes.SetValue(FindPlug("a", "translateX"), 2));
        // A compound of three numbers can't take a single one.
        EXPECT_FALSE(changes.SetValue(FindPlug("a", "translate"), 2));
        // This axis has no connection of its own; it is driven through its parent, which has to be
        // let go and connected again later.
        EXPECT_TRUE(changes.SetValue(FindPlug("b", "translateY"), 5));
        changes.DeleteLater(MFnPhongShader().create(false));
        EXPECT_EQ(Run("getAttr b.scaleX"), tavo::Answer{"0"});
        EXPECT_EQ(Run("getAttr a.translateX"), tavo::Answer{"2"});
        EXPECT_EQ(Run("getAttr b.translateY"), tavo::Answer{"5"});
    }
    EXPECT_EQ(tavo::GetScene().Write(), before);
}

TEST_F(TemporaryHostChangesTest, AFailingCallLeavesNothingBehind) {
    for (const char* operation :
         {"MPlug::setValue", "MPlug::getValue", "MPlug::setLocked", "MPlug::isLocked", "MPlug::connectedTo",
          "MPlug::parent", "MDGModifier::connect", "MDGModifier::disconnect", "MGlobal::deleteNode"})
        FailEach(operation, [&] {
            {
                TemporaryHostChanges changes;
                // Results are not looked at, as any of these calls may be the one that fails. What
                // counts is the scene after the block.
                changes.SetValue(FindPlug("b", "scaleX"), 0);
                changes.SetValue(FindPlug("b", "translateY"), 5);
                changes.DeleteLater(MFnPhongShader().create(false));
            }
            EXPECT_EQ(tavo::GetScene().Write(), before) << operation;
        });
}
