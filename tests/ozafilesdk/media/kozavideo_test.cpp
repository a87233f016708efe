/*
 * Follows file names and use counts along the connections between clips, textures, lights, nodes
 * and the scene entity. A clip holds the file name for the objects it is connected to: a name set
 * on one of them goes to the clip and from there to the others. The entity counts what its nodes
 * reach, and gives clips of equal names new ones when they come in through a connection. The last
 * tests connect objects in circles and destroy them in different orders, so neither a search nor a
 * destructor may rely on a tree.
 */
#include "ozafilesdk/media/kozavideo.h"

#include "mediafixture.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/nodes/kozagenericnode.h"

#include <functional>

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;

class KOzaVideoTest : public MediaTest {};

TEST_F(KOzaVideoTest, BeginsWithWhatFilesExpect) {
    KOzaVideo* clip = mManager->CreateKOzaVideo("Star");
    EXPECT_THAT(ListProperties(*clip->GetPropertyHandler()),
                ElementsAre("FrameRate:double", "LastFrame:int", "Width:int", "Height:int", "Path:charptr",
                            "StartFrame:int", "StopFrame:int", "PlaySpeed:double", "Offset:KTime",
                            "InterlaceMode:enum", "FreeRunning:bool", "Loop:bool", "AccessMode:enum"));
    EXPECT_TRUE(ListChannels(*clip).empty());
    // Before a file is set, the two names differ: the file name is null, and the relative one is
    // an empty text.
    EXPECT_EQ(clip->GetFileName(), nullptr);
    EXPECT_STREQ(clip->GetRelativeFileName(), "");
    EXPECT_EQ(clip->GetPlaySpeed(), 1.0);
    EXPECT_TRUE(clip->GetOriginalFormat());
    clip->SetInterlaceMode(KOzaVideo::eHalfFrameOdd);
    EXPECT_STREQ(clip->GetPropertyHandler()->FindPropertyByName("InterlaceMode")->GetValueAsString(3),
                 "Half Frame Odd");
    EXPECT_STREQ(clip->GetPropertyHandler()->FindPropertyByName("AccessMode")->GetValueAsString(2),
                 "Disk Async");
}

/// Remembers the path that the property had before a change.
class PathListener : public KPlug {
public:
    // For a change of the path, previous points to a pointer to the characters, not to the
    // characters themselves, so it is dereferenced once. Other actions leave mPrevious alone.
    bool Hear(ozaplugins_200602_KBaselib::KPlugCallstack*, ozaplugins_200602_KBaselib::kPlugAction action,
              KPlug*, const void*, const void* previous, int) {
        if (action == ozaplugins_200602_KBaselib::kPlugValueBefore)
            mPrevious = *static_cast<const char* const*>(previous);
        return true;
    }
    KString mPrevious;
};

TEST_F(KOzaVideoTest, ShowsListenersThePathAsItWas) {
    KOzaVideo* clip = mManager->CreateKOzaVideo("Star");
    KProperty* path = clip->GetPropertyHandler()->FindPropertyByName("Path");
    // The path has 100 characters, then 200, then 2, so the listener has to see the old long text
    // although a short one takes its place.
    const std::string longName(100, 'a');
    clip->SetFileName(longName.c_str());
    EXPECT_STREQ(path->AsString(), longName.c_str());
    clip->SetFileName((longName + longName).c_str());
    PathListener listener;
    // The handler type is a pointer to a member of KPlug, and a member of a derived class converts
    // to it only with a cast. The call goes to the listener given beside it, which therefore has
    // to be a PathListener.
    clip->GetPropertyHandler()->RegisterExternalPlugNotify(
        &listener, static_cast<KPlug::PlugDataHandler>(&PathListener::Hear), nullptr, nullptr);
    path->SetString("/b");
    EXPECT_STREQ(listener.mPrevious, (longName + longName).c_str());
    EXPECT_STREQ(clip->GetFileName(), "/b");
}

TEST_F(KOzaVideoTest, GivesItsFileNamesToAllThatShowIt) {
    KOzaTexture* first = mManager->CreateKOzaTexture("First");
    KOzaTexture* second = mManager->CreateKOzaTexture("Second");
    first->SetFileName("/old.tif");
    // The connection itself succeeds, but neither a material nor a clip without a file may replace
    // the name that the texture already has.
    EXPECT_TRUE(Connect(mManager->CreateKOzaMaterial("Not a clip"), first));
    EXPECT_TRUE(Connect(mManager->CreateKOzaVideo("Without file"), first));
    EXPECT_STREQ(first->GetFileName(), "/old.tif");
    // The clip without a file goes first, so that the texture has a single clip in what follows.
    Disconnect(KOzaVideo::FindClipOf(*first), first);

    KOzaVideo* clip = CreateClip("Star", "/star.tif", first);
    EXPECT_STREQ(first->GetFileName(), "/star.tif");
    EXPECT_STREQ(first->GetMediaName(), "Video::Star");
    EXPECT_TRUE(Connect(clip, second));
    // The name goes from the second texture to the clip and from there to the first texture.
    EXPECT_TRUE(second->SetFileName("/moon.tif"));
    EXPECT_TRUE(second->SetRelativeFileName("moon.tif"));
    EXPECT_STREQ(first->GetFileName(), "/moon.tif");
    EXPECT_STREQ(first->GetRelativeFileName(), "moon.tif");
    EXPECT_STREQ(clip->GetFileName(), "/moon.tif");
    // An empty name and a null are refused, and the old name stays everywhere.
    EXPECT_FALSE(second->SetFileName(""));
    EXPECT_FALSE(clip->SetFileName(nullptr));
    EXPECT_STREQ(first->GetFileName(), "/moon.tif");
    // Writing the property directly has to reach the textures just as the setter of the clip does.
    clip->GetPropertyHandler()->FindPropertyByName("Path")->SetString("/sun.tif");
    EXPECT_STREQ(first->GetFileName(), "/sun.tif");
}

TEST_F(KOzaVideoTest, NamesFromAClipEndAtTheTexture) {
    // Two textures between three clips, as only a file connects them.
    KOzaTexture* textures[] = {mManager->CreateKOzaTexture("0"), mManager->CreateKOzaTexture("1")};
    KOzaVideo* clips[3];
    for (int i = 0; i < 3; ++i)
        clips[i] = mManager->CreateKOzaVideo("Clip");
    // This makes a chain: clip 0, texture 0, clip 1, texture 1, clip 2.
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(Connect(clips[i], textures[i]));
        ASSERT_TRUE(Connect(clips[i + 1], textures[i]));
    }
    // A name that starts at a clip reaches its textures and stops there, so clip 1 still has none.
    clips[0]->SetFileName("/a.tif");
    EXPECT_STREQ(textures[0]->GetFileName(), "/a.tif");
    EXPECT_EQ(clips[1]->GetFileName(), nullptr);
    // A name that starts at a texture goes one step further: to clip 1, and from it to texture 1.
    // There it ends, and clip 2 stays without a name.
    textures[0]->SetFileName("/b.tif");
    EXPECT_STREQ(clips[1]->GetFileName(), "/b.tif");
    EXPECT_STREQ(textures[1]->GetFileName(), "/b.tif");
    EXPECT_EQ(clips[2]->GetFileName(), nullptr);
}

TEST_F(KOzaVideoTest, EachConnectionIsAUseInTheScene) {
    KOzaEntity entity(*mManager);
    KOzaNode* nodes[] = {CreateNode("A", entity.GetRootNode()), CreateNode("B", entity.GetRootNode())};
    KOzaMaterial* material = mManager->CreateKOzaMaterial("Wood");
    KOzaMaterial* namesake = mManager->CreateKOzaMaterial("Wood");
    KOzaTexture* texture = mManager->CreateKOzaTexture("Wood");
    KOzaVideo* clip = CreateClip("Wood", "/wood.tif", texture);
    for (KOzaNode* node : nodes) {
        Connect(material, node);
        Connect(texture, node);
    }
    Connect(namesake, nodes[0]);
    // Materials of the same name both stay in the scene, unlike clips, which have to be told apart
    // by name.
    EXPECT_EQ(entity.GetMaterialCount(), 2);
    EXPECT_EQ(entity.GetUseCount(*material), 2);
    EXPECT_EQ(entity.GetUseCount(*texture), 2);
    // The clip is connected to one texture and counts once, although two nodes use that texture.
    EXPECT_EQ(entity.GetUseCount(*clip), 1);

    KOzaVideo* late = CreateClip("Late", "/late.tif", texture);
    // The texture is already in the scene, so a clip connected to it counts at once, and no longer
    // counts once it is disconnected.
    EXPECT_EQ(entity.GetUseCount(*late), 1);
    Disconnect(late, texture);
    EXPECT_EQ(entity.GetUseCount(*late), 0);

    Disconnect(material, nodes[0]);
    Disconnect(texture, nodes[0]);
    // The namesake is still connected to this node and leaves the scene with it. The material and
    // the texture stay, since the second node uses them.
    entity.GetRootNode()->RemoveChild(nodes[0]);
    EXPECT_EQ(entity.GetUseCount(*material), 1);
    EXPECT_EQ(entity.GetMaterialCount(), 1);
    EXPECT_EQ(entity.GetUseCount(*clip), 1);

    // What a texture used goes with it, and what a node used goes with that.
    EXPECT_TRUE(mManager->DestroyKOzaTexture(texture));
    EXPECT_EQ(entity.GetVideoCount(), 0);
    EXPECT_TRUE(mManager->DestroyKOzaNode(nodes[1], true));
    EXPECT_EQ(entity.GetMaterialCount(), 0);
}

TEST_F(KOzaVideoTest, ClipsOfOneNameGetTheirOwnInTheScene) {
    KOzaEntity entity(*mManager);
    KOzaNode* node = CreateNode("Node", entity.GetRootNode());
    constexpr int count = 20;
    KOzaTexture* textures[count];
    for (int i = 0; i < count; ++i) {
        // All textures and clips start with the same name. The textures are told apart by their
        // file names, such as "/7/star.tif" for number 7.
        textures[i] = mManager->CreateKOzaTexture("Star");
        // Before and after the texture has come.
        if (i % 2)
            Connect(textures[i], node);
        CreateClip("Star", ("/" + std::to_string(i) + "/star.tif").c_str(), textures[i]);
        // For odd numbers this repeats a connection that exists already. It must not add another
        // clip, so the count below is still 20.
        Connect(textures[i], node);
    }
    EXPECT_EQ(entity.GetVideoCount(), count);
    for (const KOzaTexture* texture : textures) {
        // The lookup goes by the media name of the texture, so that name has to follow when the
        // scene renames the clip.
        KOzaVideo* clip = entity.GetVideo(texture->GetMediaName());
        ASSERT_NE(clip, nullptr) << texture->GetMediaName();
        EXPECT_STREQ(clip->GetFileName(), texture->GetFileName());
    }
    // Adding a clip directly does not rename it: a name that is taken makes the call fail.
    EXPECT_FALSE(entity.AddVideo(mManager->CreateKOzaVideo("Star")));
}

TEST_F(KOzaVideoTest, LightsKeepTheirOwnGobosOfOneName) {
    KOzaEntity entity(*mManager);
    KOzaLight* lights[2];
    for (int i = 0; i < 2; ++i) {
        KOzaNode* node = CreateNode("Lamp", entity.GetRootNode());
        lights[i] = mManager->CreateKOzaLight();
        node->SetNodeAttribute(lights[i]);
        // The clip is connected to the node, not to the light, and the light finds its file name
        // through the node that carries it. The attribute has to be set before for that order to
        // be tested.
        CreateClip("star.tif", i == 0 ? "/a/star.tif" : "/b/star.tif", node);
    }
    EXPECT_STREQ(lights[0]->GetFileName(), "/a/star.tif");
    EXPECT_STREQ(lights[1]->GetFileName(), "/b/star.tif");
    ASSERT_EQ(entity.GetVideoCount(), 2);
    EXPECT_STRNE(entity.GetVideo(0)->GetName(), entity.GetVideo(1)->GetName());

    // A light, two textures and their clip.
    KOzaTexture* textures[] = {mManager->CreateKOzaTexture("A"), mManager->CreateKOzaTexture("B")};
    for (KOzaTexture* texture : textures)
        Connect(entity.GetVideo(0), texture);
    // The name passes through the shared clip in both directions: from a texture to the light,
    // then from the light to both textures. The second light has its own clip and keeps its name.
    textures[1]->SetFileName("/moon.tif");
    EXPECT_STREQ(lights[0]->GetFileName(), "/moon.tif");
    lights[0]->SetFileName("/sun.tif");
    for (const KOzaTexture* texture : textures)
        EXPECT_STREQ(texture->GetFileName(), "/sun.tif");
    EXPECT_STREQ(lights[1]->GetFileName(), "/b/star.tif");
}

/// Whatever a file may connect.
struct AnyScene {
    // The members are initialized in the order of their declaration, and Root reads Entity, so
    // Entity has to stay declared before it.
    explicit AnyScene(KOzaSdkManager& manager)
        : Manager(manager), Entity(new KOzaEntity(manager)), Root(Entity->GetRootNode()),
          Node(manager.CreateKOzaNode("Node")), Material(manager.CreateKOzaMaterial("Any")),
          Texture(manager.CreateKOzaTexture("Any")), Clip(manager.CreateKOzaVideo("Any")),
          Generic(manager.CreateKOzaGenericNode("Any")) {
        Root->AddChild(Node);
        Node->SetNodeAttribute(manager.CreateKOzaLight());
        Generic->SetEntity(Entity);
        Clip->SetFileName("/any.tif");
        KOzaObject* objects[] = {Node, Material, Texture, Clip, Generic};
        // Source and destination run through the same five objects, so each is also offered to
        // itself. Results are ignored, because a connection may be refused.
        for (KOzaObject* source : objects) {
            KPlug* plug = source->GetPropertyHandler();
            for (KOzaObject* destination : objects) {
                KOzaPropertyHandler* handler = destination->GetPropertyHandler();
                handler->ConnectSrc(plug);
                // A handler may have no properties. Otherwise its first one is connected both ways
                // with the source, which closes a circle.
                if (handler->GetPropertyCount() > 0) {
                    handler->GetProperty(0)->ConnectSrc(plug);
                    plug->ConnectSrc(handler->GetProperty(0));
                }
            }
            static_cast<KOzaTextureProperties*>(Texture->GetPropertyHandler())
                ->VideoProperty.ConnectSrc(plug);
        }
    }

    KOzaSdkManager& Manager;
    // There is no destructor, so whoever makes an AnyScene has to delete the entity.
    KOzaEntity* Entity;
    KOzaNode* Root;
    KOzaNode* Node;
    KOzaMaterial* Material;
    KOzaTexture* Texture;
    KOzaVideo* Clip;
    KOzaGenericNode* Generic;
};

TEST_F(KOzaVideoTest, BearsWhateverAFileConnects) {
    AnyScene scene(*mManager);
    // Each call here has to come to an end although the connections run in circles, and has to
    // find the one clip among sources of other kinds.
    EXPECT_STREQ(scene.Texture->GetFileName(), "/any.tif");
    EXPECT_TRUE(scene.Texture->SetFileName("/b.tif"));
    EXPECT_TRUE(scene.Clip->SetRelativeFileName("b.tif"));
    EXPECT_STREQ(scene.Clip->GetFileName(), "/b.tif");
    EXPECT_STREQ(scene.Texture->GetRelativeFileName(), "b.tif");
    EXPECT_EQ(KOzaVideo::FindClipOf(*scene.Generic), scene.Clip);
    delete scene.Entity;
}

TEST_F(KOzaVideoTest, ObjectsGoInAnyOrder) {
    // Each step destroys one object and must succeed whatever went before. Deleting the entity
    // first, for example, must leave the node for the manager to destroy.
    const std::function<void(AnyScene&)> steps[] = {
        [](AnyScene& scene) { delete scene.Entity; },
        [](AnyScene& scene) { EXPECT_TRUE(scene.Manager.DestroyKOzaNode(scene.Node, false)); },
        [](AnyScene& scene) { EXPECT_TRUE(scene.Manager.DestroyKOzaMaterial(scene.Material)); },
        [](AnyScene& scene) { EXPECT_TRUE(scene.Manager.DestroyKOzaTexture(scene.Texture)); },
        [](AnyScene& scene) { EXPECT_TRUE(scene.Manager.DestroyKOzaVideo(scene.Clip)); },
        [](AnyScene& scene) { EXPECT_TRUE(scene.Manager.DestroyKOzaGenericNode(scene.Generic)); },
    };
    std::vector<int> order{0, 1, 2, 3, 4, 5};
    for (int variant = 0; variant < 12; ++variant) {
        AnyScene scene(*mManager);
        for (const int step : order)
            steps[step](scene);
        // Six rotations bring the order back to 0 to 5. After variant 5 it is reversed, and six
        // more rotations follow, so each step comes first twice and last twice.
        std::rotate(order.begin(), order.begin() + 1, order.end());
        if (variant == 5)
            std::reverse(order.begin(), order.end());
    }
}

} // namespace
} // namespace ozaplugins_200602
