/*
 * Checks that the gobo file name of a light and the file name of a video clip are one value,
 * whichever side sets it. The clip is connected as a source to the light's node, not to the light,
 * and KOzaVideo::FindClipOf finds it from there. The tests go through two lights with one clip,
 * copies of nodes and lights, and nodes to which several clips are connected.
 */
#include "attributefixture.h"
#include "ozafilesdk/media/kozavideo.h"

namespace ozaplugins_200602 {
namespace {

class LightTest : public AttributeTest {
protected:
    // Pass null for a light without a gobo; the node then has no clip as a source.
    KOzaLight* CreateLight(KOzaVideo* gobo) {
        KOzaLight* light = mManager->CreateKOzaLight();
        KOzaNode* node = CreateNode("Lamp");
        node->SetNodeAttribute(light);
        if (gobo)
            node->GetPropertyHandler()->ConnectSrc(gobo->GetPropertyHandler());
        return light;
    }
};

TEST_F(LightTest, GoboAndClipHaveOneFileName) {
    KOzaVideo* clip = mManager->CreateKOzaVideo("Gobo");
    KOzaLight* light = CreateLight(clip);
    EXPECT_EQ(light->GetFileName(), nullptr);
    KOzaLight* other = CreateLight(clip);

    clip->SetFileName("star.tif");
    EXPECT_STREQ(light->GetFileName(), "star.tif");
    EXPECT_TRUE(light->SetFileName("moon.tif"));
    EXPECT_STREQ(clip->GetFileName(), "moon.tif");
    EXPECT_STREQ(other->GetFileName(), "moon.tif");
    // Null is refused and changes nothing, unlike the empty name below, which is accepted and ends
    // the connection.
    EXPECT_FALSE(light->SetFileName(nullptr));
    EXPECT_STREQ(light->GetFileName(), "moon.tif");

    // Without gobo, the light has no clip that would bring it back.
    EXPECT_TRUE(light->SetFileName(""));
    EXPECT_EQ(light->GetFileName(), nullptr);
    EXPECT_EQ(KOzaVideo::FindClipOf(*light->GetNode()), nullptr);
    EXPECT_STREQ(other->GetFileName(), "moon.tif");
    EXPECT_EQ(KOzaVideo::FindClipOf(*other->GetNode()), clip);
}

TEST_F(LightTest, CopiesShowTheGoboInTheSameWayWithAClipOfTheirOwn) {
    KOzaVideo* clip = mManager->CreateKOzaVideo("Gobo");
    clip->SetPlaySpeed(2);
    KOzaLight* light = CreateLight(clip);
    light->SetFileName("/images/star.tif");
    clip->SetRelativeFileName("images/star.tif");
    // The target node starts once without a clip and once with one of its own. In both cases the
    // assignment has to leave it a clip apart from the source's, so "moon.tif" does not reach the
    // first clip.
    for (KOzaVideo* former : {static_cast<KOzaVideo*>(nullptr), mManager->CreateKOzaVideo("Former")}) {
        KOzaNode* node = CreateLight(former)->GetNode();
        *node = *light->GetNode();
        KOzaVideo* copy = KOzaVideo::FindClipOf(*node);
        ASSERT_NE(copy, nullptr);
        EXPECT_EQ(copy->GetPlaySpeed(), 2);
        EXPECT_STREQ(copy->GetFileName(), "/images/star.tif");
        EXPECT_STREQ(copy->GetRelativeFileName(), "images/star.tif");
        node->GetLight()->SetFileName("moon.tif");
        EXPECT_STREQ(clip->GetFileName(), "/images/star.tif");

        // Nobody hears of the copied settings, who might end the clip.
        const Interruption interruption(*copy, 0, [&] { mManager->DestroyKOzaVideo(copy); });
        *node->GetLight() = *light;
        EXPECT_EQ(copy->GetPlaySpeed(), 2);
    }
}

TEST_F(LightTest, WhatIsSetOnTheLightIsWhatFilesHold) {
    // Files hold a gobo only as a clip, and of several clips the last one is shown.
    KOzaVideo* old = mManager->CreateKOzaVideo("Old");
    KOzaVideo* clip = mManager->CreateKOzaVideo("New");
    old->SetFileName("old.tif");
    clip->SetFileName("new.tif");
    KOzaLight* light = CreateLight(old);
    KOzaNode* node = light->GetNode();
    node->GetPropertyHandler()->ConnectSrc(clip->GetPropertyHandler());
    light->SetFileName("moon.tif");
    EXPECT_STREQ(clip->GetFileName(), "moon.tif");

    // A light that comes later.
    node->SetNodeAttribute(mManager->CreateKOzaLight());
    EXPECT_STREQ(node->GetLight()->GetFileName(), "moon.tif");
    // The light is off the node at this point, so the clip gets "sun.tif" only when the light is
    // put back.
    light->SetFileName("sun.tif");
    node->SetNodeAttribute(light);
    EXPECT_STREQ(clip->GetFileName(), "sun.tif");

    // Files may connect a clip twice.
    node->GetPropertyHandler()->ConnectSrc(clip->GetPropertyHandler());
    // One empty name has to cut all connected clips, the old one too, or FindClipOf would still
    // find one.
    light->SetFileName("");
    EXPECT_EQ(KOzaVideo::FindClipOf(*node), nullptr);
}

} // namespace
} // namespace ozaplugins_200602
