/*
 * Checks that a path from the top of a hierarchy down to a node can be counted, indexed, reset and
 * compared. Two hierarchies of the same shape are built, with different names at the top, and
 * paths into one are compared with paths into the other.
 */
#include "ozafilesdk/io/kozapath.h"

#include "ozafilesdk/media/kozamaterial.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

using KOzaPathTest = SceneTest;

TEST_F(KOzaPathTest, LeadsToTheSamePlaceInAnyHierarchy) {
    KOzaNode* tops[2];
    KOzaNode* hands[2];
    for (int i = 0; i < 2; ++i) {
        tops[i] = CreateNode(i ? "One" : "Other");
        CreateNode("Leg", tops[i]);
        KOzaNode* arm = CreateNode("Arm", tops[i]);
        // What else a node uses stands among its children.
        if (i)
            arm->GetPropertyHandler()->ConnectSrc(mManager->CreateKOzaMaterial("Skin")->GetPropertyHandler());
        // The last of three fingers is kept. All three share one name, so only their position
        // tells them apart.
        for (int finger = 0; finger < 3; ++finger)
            hands[i] = CreateNode("Finger", arm);
    }

    KOzaPath path(hands[0]);
    // The node itself is not counted: Other and Arm are the two parents, and index 2 is the
    // finger.
    EXPECT_EQ(path.GetParentCount(), 2);
    EXPECT_EQ(path.GetNode(), hands[0]);
    EXPECT_EQ(path.GetRootNode(), tops[0]);
    EXPECT_EQ(path[0], tops[0]);
    EXPECT_STREQ(path.GetParentNodeName(1), "Model::Arm");
    EXPECT_EQ(path[2], hands[0]);

    EXPECT_TRUE(path == KOzaPath(hands[1]));
    // The names agree at each level below the top, but this is the first finger and not the third.
    EXPECT_FALSE(path == KOzaPath(hands[1]->GetParent()->GetChild(0)));
    EXPECT_FALSE(path == KOzaPath(hands[1]->GetParent()));
    path.Set(tops[1]);
    EXPECT_EQ(path.GetParentCount(), 0);
    EXPECT_EQ(path[0], tops[1]);
    // A path to no node is allowed, and index 0 then gives null.
    path.Set(nullptr);
    EXPECT_EQ(path[0], nullptr);
}

} // namespace
} // namespace ozaplugins_200602
