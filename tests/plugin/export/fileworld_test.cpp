/*
 * Checks that FileWorld brings a host's scene into the axes and scale of the file with every node
 * at its converted place. MakeWorld sets the host's up axis and the master scale and then builds
 * the FileWorld, Add puts nodes below root, and AddNode converts the tree, after which global
 * transforms are compared. Where a conversion is needed, the nodes end up below one named
 * Oza_Root. The second test covers a scene that has such a node already.
 */
#include "plugin/export/fileworld.h"

#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/scene/kozascene.h"
#include "plugin/ozatavouserparams.h"
#include "tests/plugin/hostscene.h"

using namespace ozaplugins_200602;

namespace {

class FileWorldTest : public HostScene {
protected:
    // Up axis and scale are global and would otherwise reach the tests that run later.
    ~FileWorldTest() override {
        tavo::GetScene().upAxis = 'y';
        OzaTavoUserParams::UserParamsRef()->SetMasterScale(1, false);
    }

    /// The world of a host like that.
    static FileWorld MakeWorld(char upAxis, double scale) {
        // Both must be set before the FileWorld is built, since its constructor gets no arguments
        // and has to find them in these globals.
        tavo::GetScene().upAxis = upAxis;
        OzaTavoUserParams::UserParamsRef()->SetMasterScale(scale, false);
        return FileWorld();
    }

    OzaTavoNode* Add(const char* name, KOzaNode* parent, const KOzaVector4& T, const KOzaVector4& R = {},
                     const KOzaVector4& S = {1, 1, 1, 0}) {
        OzaTavoNode* node = manager.CreateOzaTavoNode(name, nullptr);
        node->SetDefaultT(T);
        node->SetDefaultR(R);
        node->SetDefaultS(S);
        parent->AddChild(node);
        return node;
    }

    OzaTavoSdkManager manager{OzaTavoSdkManager::eExport};
    // Declared after manager, which has to exist before it can create the scene.
    OzaTavoNode* root = static_cast<OzaTavoNode*>(manager.CreateKOzaScene()->GetRootNode());
};

} // namespace

TEST_F(FileWorldTest, EveryNodeStandsWhereTheFileWantsIt) {
    for (const char upAxis : {'y', 'z'})
        for (const double scale : {1.0, 2.0, 0.0}) {
            // A scale of 0 is expected to act like 1: with Y up, isSame below excludes just 2.
            FileWorld world = MakeWorld(upAxis, scale);
            OzaTavoNode* top = Add("top", root, {1, 2, 3, 0}, {20, 30, 40, 0}, {1, 2, 3, 0});
            OzaTavoNode* joint = Add("joint", top, {4, 5, 6, 0}, {10, 0, 70, 0});
            OzaTavoNode* lone = Add("lone", root, {0, 1, 0, 0});
            // This name merely contains Oza_Root, so the node has to stay an ordinary one.
            OzaTavoNode* helper = Add("my Oza_Root", root, {0, 0, 9, 0});
            OzaTavoNode* below = Add("below", helper, {1, 0, 0, 0});
            // With eInheritRrs a node ignores the local scale of its parent, such as the 1 2 3 of
            // top. A scale placed in a new parent would not reach lone by itself.
            for (OzaTavoNode* node : {joint, lone})
                node->SetTransformationInheritType(eInheritRrs);

            OzaTavoNode* const nodes[] = {top, joint, lone, helper, below};
            // Taken before AddNode, which changes the nodes.
            KOzaMatrix expected[5];
            for (int i = 0; i < 5; ++i)
                expected[i] = world.ConvertMatrix(nodes[i]->GetGlobalFromDefaultTake());
            world.AddNode(*root);
            for (int i = 0; i < 5; ++i)
                EXPECT_TRUE(expected[i] == nodes[i]->GetGlobalFromDefaultTake())
                    << upAxis << " " << scale << " " << nodes[i]->GetName();

            const bool isSame = upAxis == 'y' && scale != 2;
            // Without a conversion root keeps top, lone and helper; otherwise Oza_Root is its one
            // child and holds them.
            EXPECT_EQ(root->GetChildCount(), isSame ? 3 : 1);
            EXPECT_EQ(root->FindChild("Oza_Root", false) != nullptr, !isSame);
            const KOzaVector4 up = world.ConvertDirection({0, 0, 1, 0});
            EXPECT_TRUE(up == (upAxis == 'z' ? KOzaVector4(0, 1, 0, 0) : KOzaVector4(0, 0, 1, 0)));
            // Empties root for the next round, since all six rounds share it and the manager.
            while (root->GetChildCount() > 0)
                manager.DestroyOzaTavoNode(static_cast<OzaTavoNode*>(root->GetChild(0)), true);
        }
}

TEST_F(FileWorldTest, OnlyAHelperOfNoUseMakesWay) {
    // Gives the number of nodes between child and root, where 2 stands for two or more.
    const auto count = [&](auto change) {
        FileWorld world = MakeWorld('z', 1);
        OzaTavoNode* helper = Add("Oza_Root", root, {}, {90, 0, 0, 0});
        OzaTavoNode* child = Add("child", helper, {1, 2, 3, 0});
        change(*helper);
        world.AddNode(*root);
        // The helper's 90 degrees about X put child at 1 -3 2 in the host. Going from Z up to Y up
        // turns x y z into x z -y, which gives 1 2 3, whether the helper goes or stays.
        EXPECT_TRUE(child->GetGlobalFromDefaultTake().GetT() == KOzaVector4(1, 2, 3, 0));
        const int depth = child->GetParent() == root ? 0 : child->GetParent()->GetParent() == root ? 1 : 2;
        while (root->GetChildCount() > 0)
            manager.DestroyOzaTavoNode(static_cast<OzaTavoNode*>(root->GetChild(0)), true);
        return depth;
    };
    // A helper with just a null on it is dropped. Its turn cancels the conversion, so no new node
    // is needed either.
    EXPECT_EQ(count([&](OzaTavoNode& helper) { helper.SetNodeAttribute(manager.CreateKOzaNull()); }), 0);
    // A skeleton, a key or a user's property makes the helper stay, and the conversion puts a new
    // node above it, which makes two.
    EXPECT_EQ(count([&](OzaTavoNode& helper) { helper.SetNodeAttribute(manager.CreateKOzaSkeleton()); }), 2);
    EXPECT_EQ(count([&](OzaTavoNode& helper) {
                  helper.CreateTakeNode("Take 001");
                  helper.GetTakeNode(1)->GetTranslationX()->KeyAppendFast(KTime(), 5);
              }),
              2);
    EXPECT_EQ(count([&](OzaTavoNode& helper) {
                  KOzaUserProperty* property = manager.CreateKOzaUserProperty("Mass", "Real", "Mass");
                  property->ModifyFlag(KOzaUserProperty::eUser, true);
                  helper.AddProperty(property);
              }),
              2);
}
