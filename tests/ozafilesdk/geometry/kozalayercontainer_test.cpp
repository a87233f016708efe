#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"

#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {

using testing::ElementsAre;

class LayerTest : public SceneTest {
protected:
    ~LayerTest() override {
        for (Swatch* swatch : mSwatches)
            delete swatch;
    }

    KOzaMaterial* CreateMaterial(const char* name) {
        mSwatches.push_back(new Swatch(*mManager, name));
        return KOzaMediaArray<KOzaMaterial>::FromObject(mSwatches.back());
    }
    KOzaObject& GetObject(KOzaMaterial* material) {
        return *KOzaMediaArray<KOzaMaterial>::ToObject(material);
    }
    void Destroy(KOzaMaterial* material) {
        std::erase(mSwatches, &GetObject(material));
        delete &GetObject(material);
    }

    std::vector<Swatch*> mSwatches;
    KOzaMesh& mMesh = *mManager->CreateKOzaMesh();
};

TEST_F(LayerTest, CountsAndFindsLayersByElement) {
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(mMesh.CreateLayer(), i);
    mMesh.GetLayer(0)->SetTextures(new KOzaLayerElementTexture);
    mMesh.GetLayer(2)->SetTextures(new KOzaLayerElementTexture);

    const auto textures = KOzaLayerElement::eTexture;
    EXPECT_EQ(mMesh.GetLayerCount(textures), 2);
    EXPECT_EQ(mMesh.GetLayer(1, textures), mMesh.GetLayer(2));
    EXPECT_EQ(mMesh.GetLayer(2, textures), nullptr);
    EXPECT_EQ(mMesh.GetLayerIndex(-1, textures), -1);
    EXPECT_EQ(mMesh.GetLayerTypedIndex(1, textures), 0);
    EXPECT_EQ(mMesh.GetLayerTypedIndex(2, textures), 1);
    EXPECT_EQ(mMesh.GetLayerTypedIndex(3, textures), -1);
    for (int type : {0, 7})
        EXPECT_EQ(mMesh.GetLayer(0)->GetLayerElementOfType(KOzaLayerElement::ELayerElementType(type)),
                  nullptr);
}

TEST_F(LayerTest, CopiesEveryElement) {
    KOzaLayer& layer = *mMesh.GetOrCreateLayer(0);
    KOzaMaterial* material = CreateMaterial("Material::Wood");
    mMesh.AM(material);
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
    copy = itself;
    const KOzaLayer& copied = *copy.GetLayer(0);
    EXPECT_EQ(copy.GM(0), material);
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
    KOzaMaterial* wood = CreateMaterial("Material::Wood");
    KOzaMaterial* iron = CreateMaterial("Material::Iron");
    EXPECT_EQ(mMesh.AM(wood, 2), 0);
    EXPECT_EQ(mMesh.AM(iron, 2), 1);
    EXPECT_EQ(mMesh.AM(wood, 2), 0);
    EXPECT_EQ(mMesh.GetLayerCount(), 3);
    EXPECT_EQ(mMesh.GMC(2), 2);
    EXPECT_EQ(mMesh.GMC(0), 0);
    EXPECT_EQ(mMesh.GMI("Iron", 2), 1);
    EXPECT_EQ(mMesh.GMI("Material::Iron", 2), 1);
    EXPECT_EQ(mMesh.GMI("iron", 2), -1);

    // Layer numbers come from files.
    for (unsigned layer : {0x7FFFFFFFu, 0xFFFFFFFFu}) {
        EXPECT_EQ(mMesh.AM(iron, layer), -1);
        EXPECT_EQ(mMesh.GM(0, layer), nullptr);
    }
}

TEST_F(LayerTest, IndicesChooseAmongConnectedMaterials) {
    KOzaNode* node = CreateNode("Ball");
    node->SetNodeAttribute(&mMesh);
    auto& element = mMesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementMaterial>();
    element.mReferenceMode = KOzaLayerElement::eIndex;
    for (int index : {2, 0, 2, 1})
        element.mIndexArray.Add(index);

    KOzaMaterial* materials[] = {CreateMaterial("Material::A"), CreateMaterial("Material::B")};
    for (KOzaMaterial* material : materials)
        node->GetPropertyHandler()->ConnectSrc(GetObject(material).GetPropertyHandler());
    EXPECT_EQ(mMesh.GMC(), 2);
    EXPECT_EQ(mMesh.GM(1), materials[1]);
    EXPECT_EQ(mMesh.GM(2), nullptr);
}

TEST_F(LayerTest, SceneCountsWhatTheLayersUse) {
    KOzaEntity entity(*mManager);
    KOzaNode* node = CreateNode("Ball", entity.GetRootNode());
    KOzaMaterial* wood = CreateMaterial("Material::Wood");
    KOzaMaterial* iron = CreateMaterial("Material::Iron");
    const auto counts = [&] {
        return std::vector{entity.GetUseCount(GetObject(wood)), entity.GetUseCount(GetObject(iron))};
    };

    // Whatever changes the layers while the node belongs to the scene, or before.
    mMesh.AM(wood, 0);
    mMesh.AM(wood, 1);
    node->SetNodeAttribute(&mMesh);
    EXPECT_THAT(counts(), ElementsAre(2, 0));
    mMesh.GetLayer(0)->GetMaterials()->mDirectArray.SetAt(0, iron);
    EXPECT_THAT(counts(), ElementsAre(1, 1));

    KOzaMesh& other = *mManager->CreateKOzaMesh();
    KOzaShape* shape = mManager->CreateKOzaShape();
    other.AM(iron);
    mMesh = other;
    EXPECT_THAT(counts(), ElementsAre(0, 1));
    EXPECT_EQ(mMesh.AddShape(shape, "Dent"), 0);
    shape->AM(wood);
    EXPECT_THAT(counts(), ElementsAre(1, 1));

    // Elements that only have indices use nothing themselves.
    auto& element = *mMesh.GetLayer(0)->GetMaterials();
    element.mReferenceMode = KOzaLayerElement::eIndex;
    element.mDirectArray.Add(iron);
    EXPECT_THAT(counts(), ElementsAre(1, 0));
    element.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    element.mDirectArray.Add(wood);
    EXPECT_THAT(counts(), ElementsAre(2, 2));

    entity.GetRootNode()->RemoveChild(node);
    EXPECT_THAT(counts(), ElementsAre(0, 0));
    entity.GetRootNode()->AddChild(node);
    mMesh.ClearLayers();
    EXPECT_THAT(counts(), ElementsAre(1, 0));
    EXPECT_EQ(mManager->DestroyKOzaNodeAttribute(&mMesh), true);
    EXPECT_THAT(counts(), ElementsAre(0, 0));
}

TEST_F(LayerTest, DestroyedMaterialLeavesItsPlace) {
    KOzaMaterial* wood = CreateMaterial("Material::Wood");
    KOzaMaterial* iron = CreateMaterial("Material::Iron");
    {
        KOzaEntity entity(*mManager);
        CreateNode("Ball", entity.GetRootNode())->SetNodeAttribute(&mMesh);
        mMesh.AM(wood);
        mMesh.AM(iron);
        Destroy(wood);
        EXPECT_EQ(entity.GetMaterialIndex("Material::Iron"), 0);
    }
    EXPECT_EQ(mMesh.GM(0), nullptr);
    EXPECT_EQ(mMesh.GM(1), iron);
    EXPECT_EQ(mMesh.GMI("Iron"), 1);
}

} // namespace ozaplugins_200602
