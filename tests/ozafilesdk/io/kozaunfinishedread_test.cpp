/*
 * Checks that a read which is not finished leaves no trace in the scene. A guard is set up before
 * the reading; unless its Finish succeeds, all that was added or changed since is undone. Read
 * stands in for a file reader, and Describe turns the scene and the object counts of the manager
 * into text, so that the states before and after can be compared. The test runs the three endings
 * in turn: no Finish, Finish without memory, and success.
 */
#include "ozafilesdk/io/kozaunfinishedread.h"

#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"
#include "tests/ozafilesdk/oza/fullscene.h"

namespace ozaplugins_200602 {
namespace {

class KOzaUnfinishedReadTest : public SceneTest {
protected:
    /// Does all that readers do: new nodes below old ones, media, a skin, a constraint, and takes.
    void Read() {
        // Needs a node below the root, so FillScene has to run before this.
        KOzaNode* arm = mScene.GetRootNode()->GetChild(0);
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(3);
        mesh->AM(mManager->CreateKOzaMaterial("Skin"));
        mesh->AT(mManager->CreateKOzaTexture("Freckles"));
        mesh->AddShape(mManager->CreateKOzaShape(), "Smile");
        KOzaNode* hand = CreateNode("Hand", arm);
        CreateNode("Thumb", hand)->SetNodeAttribute(mesh);
        // Has no parent, so it can only be found through the manager and not by walking the scene.
        CreateNode("Loose");
        KOzaLink* link = mManager->CreateKOzaLink();
        link->SetLink(arm);
        mesh->AddLink(link);
        KOzaPose* pose = mManager->CreateKOzaPose("Bound", true);
        pose->Add("Hand", hand, {}, false);
        mScene.AddPose(pose);
        mScene.AddConstraint(mManager->CreateKOzaConstraint("Grip", eConstraintPosition));

        KOzaTakeInfo info;
        for (const char* take : {"Wave", "Walk"}) {
            arm->CreateTakeNode(take);
            info.mName = take;
            info.mDescription = "Read";
            mScene.SetTakeInfo(info);
        }
        // Changes a setting that was there before, which has to be put back and not merely
        // deleted.
        mScene.SetCurrentTake("Wave");
    }

    std::string Describe() {
        // The counts show objects that still exist in the manager but are no longer connected to
        // the scene, which its description alone could miss.
        return DescribeScene(mScene) + mScene.GetCurrentTakeName() + ' ' +
               std::to_string(mManager->GetKOzaNodeCount()) + ' ' +
               std::to_string(mManager->GetKOzaMaterialCount()) + ' ' +
               std::to_string(mManager->GetKOzaTextureCount()) + ' ' +
               std::to_string(mManager->GetKOzaLinkCount()) + ' ' +
               std::to_string(mManager->GetKOzaPoseCount()) + ' ' +
               std::to_string(mManager->GetKOzaConstraintCount());
    }

    KOzaScene& mScene = *mManager->CreateKOzaScene();
};

TEST_F(KOzaUnfinishedReadTest, LeavesTheSceneAsItWas) {
    FillScene(mScene);
    const std::string before = Describe();
    {
        const KOzaUnfinishedRead unfinished(mScene);
        Read();
        // Makes sure that Describe notices what Read does. Otherwise the comparison after the
        // block would hold even if nothing were undone.
        EXPECT_NE(Describe(), before);
    }
    EXPECT_EQ(Describe(), before);

    // Without memory, the end is not reached either.
    {
        const LimitedMemory memory;
        // The reserve is set aside while there is still memory, since undoing the read has to work
        // without any.
        ASSERT_TRUE(OzaSdkHoldReserve());
        KOzaUnfinishedRead unfinished(mScene);
        Read();
        // Read itself had enough memory. Only the small allocation after it meets the limit, and
        // that is enough to make Finish refuse.
        LimitedMemory::BytesLeft = 0;
        OzaSdkDelete(OzaSdkNewSmall(1000));
        EXPECT_FALSE(unfinished.Finish());
        // Describe needs memory for its text. The guard is still alive here, so the failed Finish
        // itself has already undone the read.
        LimitedMemory::BytesLeft = SIZE_MAX / 2;
        EXPECT_EQ(Describe(), before);
    }
    // The reserve is set up anew, since the last block ran out of memory.
    ASSERT_TRUE(OzaSdkHoldReserve());
    {
        KOzaUnfinishedRead unfinished(mScene);
        Read();
        EXPECT_TRUE(unfinished.Finish());
    }
    // After a successful Finish the guard is gone as well, and the new take and nodes have
    // outlived it.
    EXPECT_STREQ(mScene.GetCurrentTakeName(), "Wave");
    EXPECT_NE(mManager->FindKOzaNode("Thumb"), nullptr);
}

} // namespace
} // namespace ozaplugins_200602
