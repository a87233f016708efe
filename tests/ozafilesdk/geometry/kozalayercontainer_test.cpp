/*
 * Checks the layers of a mesh: finding a layer by its element, finding the value that a corner
 * shows, copying, and keeping materials. The mapping mode decides whether a value is looked up by
 * point, corner or polygon, and the reference mode whether that number leads straight to the
 * values or through a list of indices. The later tests put the mesh on a node and follow its
 * materials into a scene, which counts how often layers use them.
 */
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"

#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {

using testing::ElementsAre;

class LayerTest : public SceneTest {
protected:
    KOzaMesh& mMesh = *mManager->CreateKOzaMesh();
    KOzaMaterial* mWood = mManager->CreateKOzaMaterial("Wood");
    KOzaMaterial* mIron = mManager->CreateKOzaMaterial("Iron");
};

TEST_F(LayerTest, CountsAndFindsLayersByElement) {
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(mMesh.CreateLayer(), i);
    mMesh.GetLayer(0)->SetTextures(new KOzaLayerElementTexture);
    mMesh.GetLayer(2)->SetTextures(new KOzaLayerElementTexture);

    const auto textures = KOzaLayerElement::eTexture;
    EXPECT_EQ(mMesh.GetLayerCount(textures), 2);
    // Layers 0 and 2 have textures, so number 1 among those is layer 2.
    EXPECT_EQ(mMesh.GetLayer(1, textures), mMesh.GetLayer(2));
    EXPECT_EQ(mMesh.GetLayer(2, textures), nullptr);
    EXPECT_EQ(mMesh.GetLayerIndex(-1, textures), -1);
    // Layer 1 has no textures and gets the number of the last layer before it that has. Layer 3
    // does not exist and gets -1.
    EXPECT_EQ(mMesh.GetLayerTypedIndex(1, textures), 0);
    EXPECT_EQ(mMesh.GetLayerTypedIndex(2, textures), 1);
    EXPECT_EQ(mMesh.GetLayerTypedIndex(3, textures), -1);
    for (int type : {0, 7})
        EXPECT_EQ(mMesh.GetLayer(0)->GetLayerElementOfType(KOzaLayerElement::ELayerElementType(type)),
                  nullptr);
}

// The corners asked for are corner 0 with point 2, and corner 3 with point 0. The answers are
// places in mDirectArray, not the values 10 to 12, and -1 stands for none.
TEST_F(LayerTest, FindsWhatACornerShows) {
    for (const auto& points : {std::vector{2, 1, 0}, std::vector{0, 1, 7}}) {
        mMesh.BeginPolygon(-1, -1, -1);
        for (int point : points)
            mMesh.AddPolygon(point, -1);
    }
    KOzaLayerElementPolygonGroup element;
    for (int i = 0; i < 3; ++i)
        element.mDirectArray.Add(10 + i);
    // The 9 leads past the three values, so whatever reaches it must end in -1.
    for (int index : {2, 0, 9})
        element.mIndexArray.Add(index);

    // The first corners of both polygons, and one that does not exist.
    const auto find = [&](KOzaLayerElement::EReferenceMode mode) {
        element.mReferenceMode = mode;
        return std::vector{element.FindCornerValue(mMesh.GetCorner(0, 0)),
                           element.FindCornerValue(mMesh.GetCorner(1, 0)),
                           element.FindCornerValue(mMesh.GetCorner(2, 0))};
    };
    // By control point, points 2 and 0 give 2 and 0 directly. Through the indices point 2 reaches
    // the 9 and gives -1, while point 0 gives 2. By corner, corner 3 is past the end of both
    // lists. With eAllSame even the corner that does not exist gets the first entry.
    const struct {
        KOzaLayerElement::EMappingMode Mapping;
        std::vector<int> Direct;
        std::vector<int> IndexToDirect;
    } cases[] = {
        {KOzaLayerElement::eNone, {-1, -1, -1}, {-1, -1, -1}},
        {KOzaLayerElement::eByControlPoint, {2, 0, -1}, {-1, 2, -1}},
        {KOzaLayerElement::eByPolygonVertex, {0, -1, -1}, {2, -1, -1}},
        {KOzaLayerElement::eByPolygon, {0, 1, -1}, {2, 0, -1}},
        {KOzaLayerElement::eAllSame, {0, 0, 0}, {2, 2, 2}},
    };
    for (const auto& [mapping, direct, indexToDirect] : cases) {
        element.mMappingMode = mapping;
        EXPECT_EQ(find(KOzaLayerElement::eDirect), direct) << mapping;
        EXPECT_EQ(find(KOzaLayerElement::eIndexToDirect), indexToDirect) << mapping;
        EXPECT_EQ(find(KOzaLayerElement::eIndex), std::vector(3, -1)) << mapping;
    }
}

// Each element differs from a new one in another member, so a copy that leaves one out is noticed.
TEST_F(LayerTest, CopiesEveryElement) {
    KOzaLayer& layer = *mMesh.GetOrCreateLayer(0);
    mMesh.AM(mWood);
    layer.GetOrCreate<KOzaLayerElementNormal>().mDirectArray.Add({1, 2, 3, 4});
    layer.GetOrCreate<KOzaLayerElementUV>().mIndexArray.Add(5);
    layer.GetOrCreate<KOzaLayerElementPolygonGroup>().mMappingMode = KOzaLayerElement::eByPolygon;
    layer.GetOrCreate<KOzaLayerElementVertexColor>().mName = "Baked";
    auto& textures = layer.GetOrCreate<KOzaLayerElementTexture>();
    EXPECT_EQ(textures.mReferenceMode, KOzaLayerElement::eIndexToDirect);
    textures.mReferenceMode = KOzaLayerElement::eDirect;
    textures.mBlendMode = KOzaLayerElementTexture::FindBlendMode("Modulate2");
    textures.mAlpha = 0.25;

    KOzaMesh& copy = *mManager->CreateKOzaMesh();
    copy = mMesh;
    const KOzaMesh& itself = copy;
    // Assigning a mesh to itself must not clear the layers before they are read.
    copy = itself;
    const KOzaLayer& copied = *copy.GetLayer(0);
    EXPECT_EQ(copy.GM(0), mWood);
    EXPECT_EQ(copied.GetNormals()->mDirectArray[0][3], 4);
    EXPECT_EQ(copied.GetUVs()->mIndexArray[0], 5);
    EXPECT_EQ(copied.GetPolygonGroups()->mMappingMode, KOzaLayerElement::eByPolygon);
    EXPECT_STREQ(copied.GetVertexColors()->mName, "Baked");
    EXPECT_EQ(copied.GetTextures()->mReferenceMode, KOzaLayerElement::eDirect);
    EXPECT_EQ(copied.GetTextures()->mBlendMode, 3);
    EXPECT_STREQ(KOzaLayerElementTexture::GetBlendModeText(9), "Translucent");
    EXPECT_EQ(copied.GetTextures()->mAlpha, 0.25);
}

TEST_F(LayerTest, AddsAndFindsMaterials) {
    EXPECT_EQ(mMesh.AM(mWood, 2), 0);
    EXPECT_EQ(mMesh.AM(mIron, 2), 1);
    EXPECT_EQ(mMesh.AM(mWood, 2), 0);
    EXPECT_EQ(mMesh.GetLayerCount(), 3);
    EXPECT_EQ(mMesh.GMC(2), 2);
    EXPECT_EQ(mMesh.GMC(0), 0);
    EXPECT_EQ(mMesh.GMI("Iron", 2), 1);
    EXPECT_EQ(mMesh.GMI("Material::Iron", 2), 1);
    EXPECT_EQ(mMesh.GMI("iron", 2), -1);

    // Layer numbers come from files.
    for (unsigned layer : {0x7FFFFFFFu, 0xFFFFFFFFu}) {
        EXPECT_EQ(mMesh.AM(mIron, layer), -1);
        EXPECT_EQ(mMesh.GM(0, layer), nullptr);
    }
}

// The element has indices only, so the materials are those connected to the node, in the order of
// connection. Two are connected, so index 2 finds none, although the list uses it twice.
TEST_F(LayerTest, IndicesChooseAmongConnectedMaterials) {
    KOzaNode* node = CreateNode("Ball");
    node->SetNodeAttribute(&mMesh);
    auto& element = mMesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementMaterial>();
    element.mReferenceMode = KOzaLayerElement::eIndex;
    for (int index : {2, 0, 2, 1})
        element.mIndexArray.Add(index);

    for (KOzaMaterial* material : {mWood, mIron})
        node->GetPropertyHandler()->ConnectSrc(material->GetPropertyHandler());
    EXPECT_EQ(mMesh.GMC(), 2);
    EXPECT_EQ(mMesh.GM(1), mIron);
    EXPECT_EQ(mMesh.GM(2), nullptr);
}

TEST_F(LayerTest, SceneCountsWhatTheLayersUse) {
    KOzaEntity entity(*mManager);
    KOzaNode* node = CreateNode("Ball", entity.GetRootNode());
    const auto counts = [&] { return std::vector{entity.GetUseCount(*mWood), entity.GetUseCount(*mIron)}; };

    // Whatever changes the layers while the node belongs to the scene, or before.
    mMesh.AM(mWood, 0);
    mMesh.AM(mWood, 1);
    node->SetNodeAttribute(&mMesh);
    // Wood counts once for each layer, though both were filled before the mesh was on the node.
    EXPECT_THAT(counts(), ElementsAre(2, 0));
    mMesh.GetLayer(0)->GetMaterials()->mDirectArray.SetAt(0, mIron);
    EXPECT_THAT(counts(), ElementsAre(1, 1));

    KOzaMesh& other = *mManager->CreateKOzaMesh();
    KOzaShape* shape = mManager->CreateKOzaShape();
    other.AM(mIron);
    mMesh = other;
    // The old layers and their uses are gone, and the iron counted here is that of the copied
    // layer.
    EXPECT_THAT(counts(), ElementsAre(0, 1));
    EXPECT_EQ(mMesh.AddShape(shape, "Dent"), 0);
    shape->AM(mWood);
    EXPECT_THAT(counts(), ElementsAre(1, 1));

    // Elements that only have indices use nothing themselves.
    auto& element = *mMesh.GetLayer(0)->GetMaterials();
    element.mReferenceMode = KOzaLayerElement::eIndex;
    element.mDirectArray.Add(mIron);
    // Only the wood of the shape is left.
    EXPECT_THAT(counts(), ElementsAre(1, 0));
    element.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    element.mDirectArray.Add(mWood);
    // The list holds iron, iron and wood by now, and the shape adds its own wood.
    EXPECT_THAT(counts(), ElementsAre(2, 2));

    entity.GetRootNode()->RemoveChild(node);
    EXPECT_THAT(counts(), ElementsAre(0, 0));
    entity.GetRootNode()->AddChild(node);
    mMesh.ClearLayers();
    // ClearLayers does not reach the shape, whose wood still counts.
    EXPECT_THAT(counts(), ElementsAre(1, 0));
    EXPECT_EQ(mManager->DestroyKOzaNodeAttribute(&mMesh), true);
    EXPECT_THAT(counts(), ElementsAre(0, 0));
}

// The mesh keeps an empty place for the destroyed wood, so iron stays at 1 and numbers that refer
// to it remain right. The scene's list closes up instead, and iron moves to 0 there.
TEST_F(LayerTest, DestroyedMaterialLeavesItsPlace) {
    {
        KOzaEntity entity(*mManager);
        CreateNode("Ball", entity.GetRootNode())->SetNodeAttribute(&mMesh);
        mMesh.AM(mWood);
        mMesh.AM(mIron);
        mManager->DestroyKOzaMaterial(mWood);
        EXPECT_EQ(entity.GetMaterialIndex("Material::Iron"), 0);
    }
    // The scene ended with the block above, but the mesh came from the manager and outlives it.
    EXPECT_EQ(mMesh.GM(0), nullptr);
    EXPECT_EQ(mMesh.GM(1), mIron);
    EXPECT_EQ(mMesh.GMI("Iron"), 1);
}

} // namespace ozaplugins_200602
