/*
 * Checks that CreateMissingBindPoses records where skins and their bones were when they were
 * bound, unless a bind pose already has the skin. The tests build skins with links on a hip and a
 * knee, call it and read the poses of the scene. Positions differ only along X, so one number
 * stands for a matrix.
 */
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

KOzaXMatrix MoveTo(double x) { return KOzaXMatrix({x, 0, 0, 1}, {0, 0, 0, 1}, {1, 1, 1, 1}); }

class BindPosesTest : public SceneTest {
protected:
    KOzaNode* CreateSkin(const char* name) {
        KOzaNode* node = CreateNode(name, mScene->GetRootNode());
        node->SetNodeAttribute(mManager->CreateKOzaMesh());
        return node;
    }

    // Without a bone the link has matrices but no node. The first position is that of the skin,
    // the second that of the bone.
    void Bind(KOzaNode* skin, KOzaNode* bone, double skinX, double boneX) {
        KOzaLink* link = mManager->CreateKOzaLink();
        if (bone)
            link->SetLink(bone);
        link->SetTransformMatrix(MoveTo(skinX));
        link->SetTransformLinkMatrix(MoveTo(boneX));
        skin->GetMesh()->AddLink(link);
    }

    // Gives -1 for a name the pose lacks; no test expects a node there. Row 3 of a matrix holds
    // the translation.
    static double GetX(const KOzaPose* pose, const char* name) {
        return pose->Find(name) < 0 ? -1 : pose->GetMatrix(pose->Find(name)).Get(3, 0);
    }

    // The order matters: the hip needs the scene, and the knee needs the hip.
    KOzaScene* mScene = mManager->CreateKOzaScene();
    KOzaNode* mHip = CreateNode("Hip", mScene->GetRootNode());
    KOzaNode* mKnee = CreateNode("Knee", mHip);
};

TEST_F(BindPosesTest, RecordsSkinsThatNoBindPoseHas) {
    KOzaNode* body = CreateSkin("Body");
    // Comes first on purpose: if a link without a bone counted, the body would be at 99 and not at
    // 3.
    Bind(body, nullptr, 99, 99);
    Bind(body, mHip, 3, 10);
    Bind(body, mKnee, 3, 20);
    KOzaNode* known = CreateSkin("Shirt");
    Bind(known, mHip, 5, 10);
    KOzaPose* fromFile = mManager->CreateKOzaPose("File", true);
    // An entry without a node can only be matched by its name.
    fromFile->Add("Model::Shirt", nullptr, MoveTo(5), false);
    mScene->AddPose(fromFile);

    KOzaScene* other = mManager->CreateKOzaScene();
    mManager->CreateMissingBindPoses(other);
    EXPECT_EQ(other->GetPoseCount(), 0);
    // The second call must add nothing, as the first has recorded the body.
    for (int i = 0; i < 2; ++i) {
        mManager->CreateMissingBindPoses(mScene);
        ASSERT_EQ(mManager->GetBindPoseCount(mScene), 2);
    }
    const KOzaPose* pose = mScene->GetPose(1);
    EXPECT_STREQ(pose->GetName(), "Pose::OzaSDKBindPose");
    EXPECT_EQ(pose->GetCount(), 3);
    EXPECT_EQ(GetX(pose, "Body"), 3);
    EXPECT_EQ(GetX(pose, "Hip"), 10);
    EXPECT_EQ(pose->GetNode(2), mKnee);
}

TEST_F(BindPosesTest, KnowsNodesByThemselvesAndNotByTheirNames) {
    KOzaNode* body = CreateSkin("Body");
    Bind(body, mHip, 3, 10);
    body->SetName("Torso", true);
    KOzaPose* fromFile = mManager->CreateKOzaPose("File", true);
    fromFile->Add("Torso", body, MoveTo(3), false);
    mScene->AddPose(fromFile);
    mManager->CreateMissingBindPoses(mScene);
    EXPECT_EQ(mScene->GetPoseCount(), 1);

    KOzaNode* namesake = CreateSkin("Torso");
    Bind(namesake, mHip, 5, 10);
    // The entry in the file's pose names another node, so the equal name does not make this skin
    // known.
    mManager->CreateMissingBindPoses(mScene);
    ASSERT_EQ(mScene->GetPoseCount(), 2);
    EXPECT_EQ(mScene->GetPose(1)->GetNode(0), namesake);
}

TEST_F(BindPosesTest, FindsBonesFromSkinsThatWereStoredRelativeToThem) {
    KOzaNode* body = CreateSkin("Body");
    body->SetDefaultT({100, 0, 0, 1});
    // Both bones are at 0, and the skin's place is relative to them. The body is at 100, so the
    // hip is at 100 + 10 = 110 and the knee at 100 + 20 = 120. The shirt's link already has the
    // hip at 110, so one pose fits both skins.
    Bind(body, mHip, -10, 0);
    Bind(body, mKnee, -20, 0);
    KOzaNode* shirt = CreateSkin("Shirt");
    Bind(shirt, mHip, 7, 110);

    mManager->CreateMissingBindPoses(mScene);
    ASSERT_EQ(mScene->GetPoseCount(), 1);
    const KOzaPose* pose = mScene->GetPose(0);
    EXPECT_EQ(GetX(pose, "Body"), 100);
    EXPECT_EQ(GetX(pose, "Hip"), 110);
    EXPECT_EQ(GetX(pose, "Knee"), 120);
    EXPECT_EQ(GetX(pose, "Shirt"), 7);
}

} // namespace
} // namespace ozaplugins_200602
