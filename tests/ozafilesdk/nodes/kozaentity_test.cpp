/*
 * Checks how a scene counts the materials, textures and videos that hang on its nodes, and what it
 * answers once objects, or its root node, are gone. Nodes are joined to the root and taken off
 * again, and the counts are read after each move, so the order of the steps matters: each
 * expectation builds on the state that the previous step left.
 */
#include "ozafilesdk/nodes/kozaentity.h"

#include "scenefixture.h"

#include <memory>

namespace ozaplugins_200602 {
namespace {

class KOzaEntityTest : public SceneTest {};

TEST_F(KOzaEntityTest, CountsWhatIsConnectedToItsNodes) {
    KOzaEntity entity(*mManager);
    Swatch material(*mManager, "Material::Skin");
    auto texture = std::make_unique<Swatch>(*mManager, "Texture::Skin", KOzaObject::eTextureNameSpace);
    Swatch clip(*mManager, "Video::Skin", KOzaObject::eVideoNameSpace);
    // The clip hangs on the texture and on no node, so the scene reaches it only through the
    // texture.
    texture->GetPropertyHandler()->ConnectSrc(clip.GetPropertyHandler());
    KOzaNode* first = CreateNode("First");
    KOzaNode* second = CreateNode("Second", first);
    for (KOzaNode* node : {first, second}) {
        node->GetPropertyHandler()->ConnectSrc(material.GetPropertyHandler());
        node->GetPropertyHandler()->ConnectSrc(texture->GetPropertyHandler());
    }

    entity.GetRootNode()->AddChild(first);
    // One use for each of the two nodes: the second came along as a child of the first.
    EXPECT_EQ(entity.GetUseCount(material), 2);
    EXPECT_EQ(entity.GetTextureCount(), 1);
    // Both nodes use the texture, but the clip is connected once, to the texture, and so has one
    // use, not two.
    EXPECT_EQ(entity.GetUseCount(clip), 1);
    first->RemoveChild(second);
    EXPECT_EQ(entity.GetUseCount(material), 1);
    entity.GetRootNode()->RemoveChild(first);
    EXPECT_EQ(entity.GetMaterialCount(), 0);
    EXPECT_EQ(entity.GetVideoCount(), 0);

    // What goes leaves the register by itself.
    entity.GetRootNode()->AddChild(first);
    texture.reset();
    EXPECT_EQ(entity.GetTextureCount(), 0);
    EXPECT_EQ(entity.GetMaterialIndex("Material::Skin"), 0);
    material.SetName("Material::Other");
    EXPECT_EQ(entity.GetMaterialIndex("Material::Skin"), -1);
    entity.Clear();
}

TEST_F(KOzaEntityTest, ObjectsAndRegistersGoInAnyOrder) {
    auto entity = std::make_unique<KOzaEntity>(*mManager);
    KOzaNode* root = entity->GetRootNode();
    KOzaNode* child = CreateNode("Child", root);
    mManager->DestroyKOzaNode(child, true);
    EXPECT_EQ(entity->GetNodeCount(), 1);
    EXPECT_FALSE(entity->ValidateNewName(*CreateNode("Free"), "Model::RootNode"));
    // A node does not clash with its own name, only with that of another node in the scene.
    EXPECT_TRUE(entity->ValidateNewName(*root, "Model::RootNode"));
    KOzaNode* namesake = CreateNode("RootNode", root);
    EXPECT_FALSE(entity->ValidateNewName(*root, "Model::RootNode"));
    namesake->SetName("Model::Branch");
    EXPECT_TRUE(entity->ValidateNewName(*root, "Model::RootNode"));
    mManager->DestroyKOzaNode(root, true);
    EXPECT_EQ(entity->GetRootNode(), nullptr);
    EXPECT_EQ(entity->GetNodeCount(), 0);
    EXPECT_EQ(entity->GetNode(0), nullptr);
    EXPECT_STREQ(entity->GetLastErrorString(), "Parameter is out of range.");
}

} // namespace
} // namespace ozaplugins_200602
