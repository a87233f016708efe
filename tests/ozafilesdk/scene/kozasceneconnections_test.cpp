/*
 * Checks the passes that turn one form of a scene's relations into another: layer materials and
 * node connections, file names and video clips, links and deformers, and the inherit types of old
 * skeletons. Each test builds the one form, runs the pass on the scene and looks at the other
 * form. Passes for materials and clips are run twice, since a second run meets its own results and
 * must leave them as they are.
 */
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozadeformer.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

using namespace ozaplugins_200602;
using testing::ElementsAre;

namespace {

class KOzaSceneConnectionsTest : public SceneTest {
protected:
    // The mesh hangs on a node below the root, so that the scene can reach it; the name goes to
    // the node, not to the mesh.
    KOzaMesh& CreateMesh(const char* nodeName) {
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        CreateNode(nodeName, mScene.GetRootNode())->SetNodeAttribute(mesh);
        return *mesh;
    }

    // A null bone is allowed and gives a link that points at nothing.
    KOzaLink& AddLink(KOzaMesh& mesh, KOzaNode* bone) {
        KOzaLink& link = *mManager->CreateKOzaLink();
        link.SetLink(bone);
        mesh.AddLink(&link);
        return link;
    }

    KOzaScene& mScene = *mManager->CreateKOzaScene();
};

} // namespace

TEST_F(KOzaSceneConnectionsTest, MaterialsOfLayersAndOfNodesBecomeEachOther) {
    KOzaMesh& mesh = CreateMesh("Mesh");
    KArrayTemplate<KOzaMaterial*> materials;
    for (const char* name : {"A", "B", "C", "D"})
        materials.Add(mManager->CreateKOzaMaterial(name));

    // What a writer finds: two of the materials are in a layer.
    auto& written = mesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementMaterial>();
    written.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    written.mDirectArray.Add(materials[0]);
    written.mDirectArray.Add(materials[1]);
    written.mIndexArray.Add(1);
    // Lies outside the direct array, which has only places 0 and 1. ConnectMaterials turns it into
    // -1, while the valid 1 stays.
    written.mIndexArray.Add(2);
    mScene.ConnectMaterials();
    mScene.ConnectMaterials();
    KPlug* node = mesh.GetNode()->GetPropertyHandler();
    // Still two after two runs: a material that is connected already is not connected again.
    EXPECT_EQ(node->GetSrcCount(KOzaMaterial::GetClassID()), 2);
    EXPECT_EQ(written.mIndexArray[0], 1);
    EXPECT_EQ(written.mIndexArray[1], -1);

    // What a reader makes: indices that count the materials of the node.
    node->ConnectSrc(materials[2]->GetPropertyHandler());
    node->ConnectSrc(materials[3]->GetPropertyHandler());
    auto& read = mesh.GetOrCreateLayer(1)->GetOrCreate<KOzaLayerElementMaterial>();
    read.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    // Materials 1, 2 and 3 are in use, so the direct array becomes B, C, D and the indices move
    // down by one: 3 to 2, 1 to 0, 2 to 1. The 9 and the -1 name no material and stay.
    for (const int index : {3, 1, 2, 1, 9, -1})
        read.mIndexArray.Add(index);
    // Without indices there is nothing to choose by, so this layer gets all four materials.
    auto& direct = mesh.GetOrCreateLayer(2)->GetOrCreate<KOzaLayerElementMaterial>();
    auto& indexed = mesh.GetOrCreateLayer(3)->GetOrCreate<KOzaLayerElementMaterial>();
    indexed.mReferenceMode = KOzaLayerElement::eIndex;
    indexed.mIndexArray.Add(2);
    // After the first round the indices count the direct array, no longer the node. Moving them
    // again would pick the wrong materials, so a layer that has its array must be left alone, as
    // the written one is, too.
    for (int i = 0; i < 2; ++i) {
        mScene.BuildMaterialLayersDirectArray();
        ASSERT_EQ(read.mDirectArray.GetCount(), 3);
        EXPECT_EQ(read.mDirectArray[0], materials[1]);
        EXPECT_THAT(std::vector(read.mIndexArray.begin(), read.mIndexArray.end()),
                    ElementsAre(2, 0, 1, 0, 9, -1));
        EXPECT_EQ(direct.mDirectArray.GetCount(), 4);
        EXPECT_EQ(indexed.mDirectArray[indexed.GetDirectIndex(0)], materials[2]);
        EXPECT_EQ(written.mDirectArray.GetCount(), 2);
    }
}

TEST_F(KOzaSceneConnectionsTest, TexturesAndLightsGetTheClipsOfTheirFiles) {
    KOzaMesh& mesh = CreateMesh("Mesh");
    KOzaTexture* named = mManager->CreateKOzaTexture("Wood");
    KOzaTexture* empty = mManager->CreateKOzaTexture("Empty");
    mesh.AT(named);
    mesh.AT(empty);
    named->SetFileName("/maps/wood.tif");
    // The media name goes before the file name when the clip is named. The lamp has none, so its
    // clip takes the last part of the path but keeps the whole path as its file name.
    named->SetMediaName("Planks");

    // A light with a child: nodes are sources of their parents, too.
    KOzaNode* lamp = CreateNode("Lamp", mScene.GetRootNode());
    CreateNode("Child", lamp);
    lamp->SetNodeAttribute(mManager->CreateKOzaLight());
    lamp->GetLight()->SetFileName("maps/gobo.tif");

    mScene.ConnectVideos();
    mScene.ConnectVideos();
    // One clip for the named texture and one for the lamp. The texture without a file gets none,
    // and the second run adds nothing.
    EXPECT_EQ(mManager->GetKOzaVideoCount(), 2);
    ASSERT_NE(KOzaVideo::FindClipOf(*named), nullptr);
    EXPECT_STREQ(KOzaVideo::FindClipOf(*named)->GetName(), "Video::Planks");
    EXPECT_EQ(KOzaVideo::FindClipOf(*empty), nullptr);
    // The clip is looked for at the node of the light, where the child is a source as well and
    // must not be taken for a clip.
    ASSERT_NE(KOzaVideo::FindClipOf(*lamp), nullptr);
    EXPECT_STREQ(KOzaVideo::FindClipOf(*lamp)->GetName(), "Video::gobo.tif");
    EXPECT_STREQ(KOzaVideo::FindClipOf(*lamp)->GetFileName(), "maps/gobo.tif");
}

TEST_F(KOzaSceneConnectionsTest, SkinsSurviveTheWayThroughDeformers) {
    // The two bones share a name, so the way back cannot go by names; the second cluster gets a
    // number to tell it apart.
    KOzaNode* first = CreateNode("Arm", mScene.GetRootNode());
    KOzaNode* second = CreateNode("Arm", mScene.GetRootNode());
    KOzaNode* model = CreateNode("Model", mScene.GetRootNode());
    KOzaMesh& mesh = CreateMesh("Body");
    AddLink(mesh, first).SetAssociateModel(model);
    // Makes no cluster, which is why three links give two clusters and only two links come back.
    AddLink(mesh, nullptr);
    AddLink(mesh, second).AddControlPointIndex(3, 0.5);

    mScene.BuildKOzaDeformerFromKOzaLink();
    EXPECT_EQ(mScene.GetDeformerCount(eDeformerSkin), 1);
    EXPECT_EQ(mScene.GetDeformerCount(eDeformerCluster), 2);
    EXPECT_NE(mScene.GetDeformer("Deformer::Skin Body"), nullptr);
    EXPECT_NE(mScene.GetDeformer("SubDeformer::Cluster Arm"), nullptr);
    EXPECT_NE(mScene.GetDeformer("SubDeformer::Cluster Arm 1"), nullptr);

    // Destroying a link takes it off the mesh, which ends the loop. With the links gone, whatever
    // comes back must have been held by the deformers.
    while (mesh.GetLinkCount() > 0)
        mManager->DestroyKOzaLink(mesh.GetLink(0));
    mScene.BuildKOzaLinkFromKOzaDeformer();
    ASSERT_EQ(mesh.GetLinkCount(), 2);
    EXPECT_EQ(mesh.GetLink(0)->GetLink(), first);
    EXPECT_EQ(mesh.GetLink(0)->GetAssociateModel(), model);
    EXPECT_EQ(mesh.GetLink(1)->GetLink(), second);
    // The first link's model must not spill over to the second.
    EXPECT_EQ(mesh.GetLink(1)->GetAssociateModel(), nullptr);
    EXPECT_EQ(mesh.GetLink(1)->GetControlPointWeights()[0], 0.5);

    // The rebuilt links do not depend on the deformers and outlast them.
    mScene.RemoveKOzaDeformers();
    EXPECT_EQ(mScene.GetDeformerCount(), 0);
    EXPECT_EQ(mesh.GetLinkCount(), 2);
}

TEST_F(KOzaSceneConnectionsTest, OldSkeletonsTakeTheScalingOfWhatTheyStandBelow) {
    KOzaNode* root = CreateNode("Root", mScene.GetRootNode());
    KOzaNode* hips = CreateNode("Hips", root);
    KOzaNode* leg = CreateNode("Leg", hips);
    KOzaNode* recent = CreateNode("Recent", root);
    for (KOzaNode* node : {hips, leg, recent}) {
        node->SetNodeAttribute(mManager->CreateKOzaSkeleton());
        // All three start alike. Hips is old and stands below a node without a skeleton, so it
        // changes; Leg is old but stands below a skeleton; Recent stands where Hips does but is
        // not old.
        node->SetTransformationInheritType(eInheritRrs);
        node->mIsFromOldVersion = node != recent;
    }
    mScene.FixInheritType(mScene.GetRootNode());

    ETransformInheritType type;
    hips->GetTransformationInheritType(type);
    EXPECT_EQ(type, eInheritRSrs);
    leg->GetTransformationInheritType(type);
    EXPECT_EQ(type, eInheritRrs);
    recent->GetTransformationInheritType(type);
    EXPECT_EQ(type, eInheritRrs);
}
