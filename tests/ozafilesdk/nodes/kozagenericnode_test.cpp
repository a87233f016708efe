/*
 * Checks that a generic node belongs to at most one scene at a time, and that its take nodes get
 * channels for those of its properties that can be animated. Nodes come from the manager, and
 * scenes only register them, so a node outlives a scene that goes.
 */
#include "ozafilesdk/nodes/kozagenericnode.h"

#include "scenefixture.h"

namespace ozaplugins_200602 {
namespace {

class KOzaGenericNodeTest : public SceneTest {};

TEST_F(KOzaGenericNodeTest, BelongsToOneScene) {
    KOzaGenericNode* node = mManager->CreateKOzaGenericNode("Data");
    EXPECT_STREQ(node->GetName(), "Data");
    EXPECT_EQ(mManager->FindKOzaGenericNode("Data"), node);
    EXPECT_EQ(mManager->CreateKOzaGenericNode(nullptr), nullptr);
    EXPECT_STREQ(node->GetTypeFlags().GetStringAt(0), "GenericNode");

    KOzaEntity first(*mManager);
    {
        KOzaEntity second(*mManager);
        // The second round registers the node again where it already is, which succeeds and still
        // counts as one use.
        for (int i = 0; i < 2; ++i)
            EXPECT_TRUE(node->SetEntity(&first));
        EXPECT_EQ(first.GetUseCount(*node), 1);
        EXPECT_TRUE(node->SetEntity(&second));
        EXPECT_EQ(first.GetGenericNodeCount(), 0);
        EXPECT_EQ(second.GetGenericNode("Data"), node);
    }
    // The second scene went at the end of the block, and the node no longer points to it.
    EXPECT_EQ(node->GetEntity(), nullptr);
    EXPECT_TRUE(node->SetEntity(&first));
    EXPECT_TRUE(mManager->DestroyKOzaGenericNode(node));
    EXPECT_EQ(first.GetGenericNodeCount(), 0);
}

TEST_F(KOzaGenericNodeTest, AnimatesWhatIsAnimatable) {
    KOzaGenericNode* node = mManager->CreateKOzaGenericNode("Data");
    KObject* handler = node->GetPropertyHandler();
    handler->CreatePropertyFromType("Speed", ozaplugins_200602_KBaselib::kPropertyDouble, nullptr, true)
        ->SetDouble(3);
    handler->CreatePropertyFromType("Count", ozaplugins_200602_KBaselib::kPropertyInt);
    node->PublishProperties();
    node->CreateTakeNode("Walk");
    // One channel for two properties: "Speed" was created as animatable, "Count" was not.
    EXPECT_EQ(node->GetTakeNode(1)->GetKFCurveNode()->GetCount(), 1);
    EXPECT_EQ(node->GetDefaultTakeNode()->GetKFCurve(nullptr, nullptr, "Speed")->GetValue(), 3.0f);

    // A reset makes the channels again.
    node->Reset();
    EXPECT_EQ(node->GetDefaultTakeNode()->GetKFCurveNode()->GetCount(), 1);
}

} // namespace
} // namespace ozaplugins_200602
