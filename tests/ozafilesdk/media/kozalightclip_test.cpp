/*
 * Checks that a clip connected to several lights and a texture gives them one common file name,
 * whichever of them sets it. Clips with equal names but different files must stay apart.
 */
#include "mediafixture.h"
#include "ozafilesdk/attributes/kozalight.h"

namespace ozaplugins_200602 {
namespace {

class KOzaLightClipTest : public MediaTest {};

TEST_F(KOzaLightClipTest, LightsAndTexturesOfOneClipShowOneFile) {
    KOzaEntity entity(*mManager);
    KOzaNode* nodes[] = {CreateNode("A", entity.GetRootNode()), CreateNode("B", entity.GetRootNode())};
    KOzaTexture* texture = mManager->CreateKOzaTexture("Star");
    KOzaLight* lights[2];
    for (int i = 0; i < 2; ++i) {
        lights[i] = mManager->CreateKOzaLight();
        nodes[i]->SetNodeAttribute(lights[i]);
    }
    lights[0]->SetFileName("/old.tif");
    KOzaVideo* clip = mManager->CreateKOzaVideo("Star");
    Connect(clip, nodes[0]);
    // The clip has no file name yet, and connecting it must not wipe the light's.
    EXPECT_STREQ(lights[0]->GetFileName(), "/old.tif");
    Connect(clip, nodes[1]);
    Connect(clip, texture);
    // Three connections, but two uses: the texture is attached to no node of this entity.
    EXPECT_EQ(entity.GetUseCount(*clip), 2);

    lights[1]->SetFileName("/a.tif");
    EXPECT_STREQ(lights[0]->GetFileName(), "/a.tif");
    EXPECT_STREQ(texture->GetFileName(), "/a.tif");
    texture->SetFileName("/b.tif");
    EXPECT_STREQ(lights[0]->GetFileName(), "/b.tif");
    EXPECT_STREQ(lights[1]->GetFileName(), "/b.tif");

    // Two gobos of one file name in different folders.
    for (int i = 0; i < 2; ++i) {
        // The old clip goes first, so each node ends up with its own; it then no longer counts
        // among the entity's videos.
        Disconnect(clip, nodes[i]);
        CreateClip("star.tif", i ? "/1/star.tif" : "/0/star.tif", nodes[i]);
    }
    EXPECT_EQ(entity.GetVideoCount(), 2);
    EXPECT_STRNE(entity.GetVideo(0)->GetName(), entity.GetVideo(1)->GetName());
    EXPECT_STREQ(lights[0]->GetFileName(), "/0/star.tif");
    EXPECT_STREQ(lights[1]->GetFileName(), "/1/star.tif");
}

} // namespace
} // namespace ozaplugins_200602
