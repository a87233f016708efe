/*
 * Checks what an import does with the scene before its nodes are read: Preprocess gives the scene
 * node the world transform of the host and finds root nodes that can be left out because they move
 * nothing. PlainImport supplies that transform from a plain member, so a test sets World, calls
 * Preprocess and then asks about single nodes.
 */
#include "ozafilesdk/io/kozapluginbase.h"

#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

class PlainImport : public KOzaPluginImportBase {
public:
    KOzaXMatrix World;

private:
    void ComputeWorldTransform(KgeAMatrix& matrix) override { matrix = World; }
};

using KOzaPluginImportBaseTest = SceneTest;

TEST_F(KOzaPluginImportBaseTest, LeavesOutRootsThatMoveNothing) {
    KOzaNode* scene = CreateNode("Scene");
    // The name only has to contain Oza_Root, in this case of letters: the node called oza_root
    // below is not taken for a root.
    KOzaNode* idle = CreateNode("MyOza_Root2", scene);
    KOzaNode* top = CreateNode("Hips", idle);
    KOzaNode* spine = CreateNode("Spine", top);
    KOzaNode* moving = CreateNode("Oza_Root", scene);
    // Even a shift of 0.001 counts as movement, so this root has to stay.
    moving->SetDefaultT({0, 0, 0.001, 1});
    KOzaNode* turned = CreateNode("Oza_Root", scene);
    turned->SetDefaultR({-90, 0, 0, 1});
    KOzaNode* lower = CreateNode("oza_root", scene);

    PlainImport import;
    import.Preprocess(scene);
    EXPECT_TRUE(import.IsExcludedOzaRoot(idle));
    // Hips stands directly below the root that is left out and needs none either, while Spine, one
    // level further down, does.
    for (KOzaNode* node : {idle, top, moving, turned})
        EXPECT_FALSE(import.NeedOzaRoot(node)) << node->GetName();
    for (KOzaNode* node : {spine, lower}) {
        EXPECT_TRUE(import.NeedOzaRoot(node)) << node->GetName();
        EXPECT_FALSE(import.IsExcludedOzaRoot(node));
    }
    EXPECT_FALSE(import.IsExcludedOzaRoot(moving));

    idle->SetDefaultT({1, 0, 0, 1});
    // The changed translation is only seen once the stored evaluation is dropped.
    idle->InvalidateEvaluation();
    import.Preprocess(scene);
    EXPECT_FALSE(import.IsExcludedOzaRoot(idle));
    idle->SetDefaultT(KOzaVector4());
    idle->InvalidateEvaluation();

    // The host's axes undo those of the file.
    PlainImport turning;
    // 90 degrees here and -90 in the turned root cancel out, so that root now moves nothing. The
    // idle one, without a rotation of its own, no longer ends up unturned and is kept.
    turning.World.SetR({90, 0, 0, 1});
    turning.Preprocess(scene);
    EXPECT_TRUE(turning.IsExcludedOzaRoot(turned));
    EXPECT_FALSE(turning.IsExcludedOzaRoot(idle));
    EXPECT_TRUE(turning.NeedOzaRoot(top));

    // A second scene without roots does not wipe out what was found in the first.
    turning.Preprocess(CreateNode("Empty"));
    EXPECT_TRUE(turning.IsExcludedOzaRoot(turned));
    EXPECT_TRUE(turning.NeedOzaRoot(idle));
}

TEST_F(KOzaPluginImportBaseTest, TheSceneGetsTheWorldTransform) {
    KOzaNode* scene = CreateNode("Scene");
    PlainImport import;
    import.World.SetTRS({1, 2, 3, 1}, KOzaVector4(), {2, 2, 2, 1});
    import.Preprocess(scene);
    KOzaVector4 vector;
    EXPECT_EQ(scene->GetDefaultT(vector), KOzaVector4(1, 2, 3, 1));
    EXPECT_EQ(scene->GetDefaultS(vector), KOzaVector4(2, 2, 2, 1));

    KOzaNode* ended = CreateNode("Ended");
    // At step 0 the node is destroyed at the first thing it reports, while Preprocess is still at
    // work on it.
    const Interruption interruption(*ended, 0, [&] { mManager->DestroyKOzaNode(ended, true); });
    import.Preprocess(ended);
    EXPECT_TRUE(interruption.HasHappened());
}

} // namespace
} // namespace ozaplugins_200602
