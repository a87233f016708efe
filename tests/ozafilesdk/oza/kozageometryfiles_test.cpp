/*
 * Checks that geometry comes back from a file as it was: textures by layer, polygons, shapes,
 * layer values, skins, knots and materials. A test hangs its mesh or surface below the root of
 * mScene, saves it with Reload, often in the binary format and then in that of version 5, and
 * compares the copy. The fixture's helpers build texture elements and read them back as one name
 * for each polygon, because pointers differ between scenes. Two tests edit the saved text with
 * Replace to get a file that names channels or layer elements in an unusual way.
 */
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/scene/kozapose.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

namespace ozaplugins_200602 {

using Exporter = KOzaExporter;
using Element = KOzaLayerElement;
using testing::ElementsAre;

class GeometryFiles : public SceneFileTest {
protected:
    /// Three triangles on points of their own, below the root.
    KOzaMesh* AddMesh() {
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(9);
        for (int i = 0; i < 9; ++i) {
            // A polygon begins at points 0, 3 and 6, so the three hold points 0 to 2, 3 to 5 and 6
            // to 8 and share none.
            if (i % 3 == 0)
                mesh->BeginPolygon(-1, -1, -1);
            mesh->AddPolygon(i, -1);
        }
        CreateNode("Body", mScene->GetRootNode())->SetNodeAttribute(mesh);
        return mesh;
    }

    KOzaTexture* CreateTexture(const char* name) {
        KOzaTexture* texture = mManager->CreateKOzaTexture(name);
        texture->SetFileName((std::string("/images/") + name + ".tif").c_str());
        return texture;
    }

    /// A texture element by polygon or all same, as its arguments say.
    KOzaLayerElementTexture& AddTextures(KOzaMesh& mesh, int layer, Element::EMappingMode mapping,
                                         std::initializer_list<KOzaTexture*> textures,
                                         std::initializer_list<int> indices) {
        auto& element = mesh.GetOrCreateLayer(layer)->GetOrCreate<KOzaLayerElementTexture>();
        element.mMappingMode = mapping;
        // With indices, they point into the list of textures. Without them the textures count in
        // their own order, so {dust, scar, dust} gives one to each of the three polygons.
        element.mReferenceMode = indices.size() > 0 ? Element::eIndexToDirect : Element::eDirect;
        for (KOzaTexture* texture : textures)
            element.mDirectArray.Add(texture);
        for (const int index : indices)
            element.mIndexArray.Add(index);
        return element;
    }

    /// The texture of each polygon in one layer.
    static std::vector<std::string> GetTextures(const KOzaMesh& mesh, int layer) {
        std::vector<std::string> names;
        const KOzaLayer* found = mesh.GetLayer(layer);
        // A missing layer or element gives an empty list. That differs from a list of empty names,
        // which stands for polygons that have no texture.
        const KOzaLayerElementTexture* element = found ? found->GetTextures() : nullptr;
        for (int i = 0; element && i < mesh.GetPolygonCount(); ++i) {
            // An element that is all same has one entry, so each polygon reads entry 0. A negative
            // result means no texture.
            const int index = element->GetDirectIndex(element->mMappingMode == Element::eAllSame ? 0 : i);
            names.emplace_back(
                index < 0 ? "" : element->mDirectArray[index]->GetNameWithoutNameSpacePrefix().ToChars());
        }
        return names;
    }

    // Takes the first child of the root, so the mesh has to be added before any other node.
    static KOzaMesh& GetMesh(KOzaScene& scene) { return *scene.GetRootNode()->GetChild(0)->GetMesh(); }

    // Initialised from mManager while the fixture is constructed, so the base class must have its
    // manager by then. One made in SetUp would come too late.
    KOzaScene* mScene = mManager->CreateKOzaScene();
};

TEST_F(GeometryFiles, KeepTheTexturesOfEachLayer) {
    KOzaMesh* mesh = AddMesh();
    KOzaTexture* skin = CreateTexture("Skin");
    KOzaTexture* gone = CreateTexture("Gone");
    KOzaTexture* scar = CreateTexture("Scar");
    KOzaTexture* dust = CreateTexture("Dust");
    // A node may have one texture twice.
    for (int i = 0; i < 2; ++i)
        mesh->GetNode()->GetPropertyHandler()->ConnectSrc(scar->GetPropertyHandler());
    // "Gone" stands first here and in layer 2, and is destroyed before the save. Whatever becomes
    // of its entry, index 2 must still lead to "Scar" here, and 2 and 1 to "Dust" and "Skin" in
    // layer 2.
    AddTextures(*mesh, 0, Element::eAllSame, {gone, skin, scar}, {2});
    AddTextures(*mesh, 1, Element::eByPolygon, {dust, scar, dust}, {});
    AddTextures(*mesh, 2, Element::eByPolygon, {gone, skin, dust}, {2, 1, -1});
    // A single -1 holds for the whole mesh. The layer is there but shows nothing, so three empty
    // names are expected and not an empty list.
    AddTextures(*mesh, 3, Element::eAllSame, {dust}, {-1});
    mManager->DestroyKOzaTexture(gone);

    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        const KOzaMesh& loaded = GetMesh(Reload(*mScene, format));
        EXPECT_THAT(GetTextures(loaded, 0), ElementsAre("Scar", "Scar", "Scar"));
        EXPECT_THAT(GetTextures(loaded, 1), ElementsAre("Dust", "Scar", "Dust"));
        EXPECT_THAT(GetTextures(loaded, 2), ElementsAre("Dust", "Skin", ""));
        EXPECT_THAT(GetTextures(loaded, 3), ElementsAre("", "", ""));
    }
}

TEST_F(GeometryFiles, KeepTheFirstTexturesWhenTheNextHaveNoFormBeforeVersion6) {
    KOzaMesh* mesh = AddMesh();
    AddTextures(*mesh, 0, Element::eByPolygon, {CreateTexture("A"), CreateTexture("B")}, {1, 0, 1});
    // The second layer is mapped by polygon vertex, which must not take the first one down with
    // it. There the indices 1, 0, 1 into A and B give B, A, B.
    AddTextures(*mesh, 1, Element::eByPolygonVertex, {CreateTexture("C")}, {0});
    EXPECT_THAT(GetTextures(GetMesh(Reload(*mScene, Exporter::eOZA5Binary)), 0), ElementsAre("B", "A", "B"));
}

TEST_F(GeometryFiles, KeepPolygonsWithCornersThatHaveNoPoint) {
    KOzaMesh* mesh = AddMesh();
    // Slot 1 is the middle corner of the first polygon and slot 5 the last of the second, so one
    // gap lies inside a polygon and one at its end. Polygon 0 must still end with point 2 and
    // polygon 2 begin with point 6, or corners have slipped into a neighbour.
    mesh->GetPolygonVertices()[1] = -1;
    mesh->GetPolygonVertices()[5] = -1;
    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        const KOzaMesh& loaded = GetMesh(Reload(*mScene, format));
        ASSERT_EQ(loaded.GetPolygonCount(), 3);
        EXPECT_EQ(loaded.GetPolygonVertex(0, 2), 2);
        EXPECT_EQ(loaded.GetPolygonVertex(2, 0), 6);
    }
}

TEST_F(GeometryFiles, KeepATextureThatWasOnlyAdded) {
    AddMesh()->AT(CreateTexture("Skin"));
    KOzaNurb* surface = mManager->CreateKOzaNurb();
    surface->SetOrder(4, 4);
    // An open surface of order 4 needs at least four points in each direction, and this one has
    // just that.
    surface->InitControlPoints(4, KOzaNurb::eOpen, 4, KOzaNurb::eOpen);
    surface->AT(CreateTexture("Sail"));
    CreateNode("Surface", mScene->GetRootNode())->SetNodeAttribute(surface);
    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        KOzaScene& loaded = Reload(*mScene, format);
        EXPECT_EQ(GetMesh(loaded).GTC(), 1);
        EXPECT_EQ(loaded.GetRootNode()->FindChild("Model::Surface")->GetGeometry()->GTC(), 1);
    }
}

TEST_F(GeometryFiles, MayGiveShapesTheChannelOfANode) {
    KOzaMesh* mesh = AddMesh();
    mesh->SetDefaultShape(mesh->AddShape(mManager->CreateKOzaShape(), "Smile"), 40);
    mesh->GetNode()->SetDefaultT({1, 2, 3, 1});
    ASSERT_TRUE(Save(*mScene, Exporter::eOZAASCII));
    // The shape now names "Transform" as its channel, which holds the node's own values. The
    // shape's 40 and the translation of 1 must both arrive, and neither may be read in place of
    // the other.
    Replace("Shape: \"Smile\"", "Shape: \"Smile\", \"Transform\"");
    KOzaScene& loaded = *mManager->CreateKOzaScene();
    ASSERT_TRUE(Load(loaded));
    EXPECT_EQ(GetMesh(loaded).GetDefaultShape(0), 40);
    EXPECT_EQ(GetMesh(loaded).GetNode()->GetDefaultTakeNode()->GetTranslationX()->GetValue(), 1);
}

TEST_F(GeometryFiles, KeepValuesForWhichTheyHaveNoIndices) {
    KOzaMesh* mesh = AddMesh();
    // Before version 6, only meshes with textures have UVs.
    AddTextures(*mesh, 0, Element::eAllSame, {CreateTexture("Skin")}, {});
    auto& groups = mesh->GetLayer(0)->GetOrCreate<KOzaLayerElementPolygonGroup>();
    auto& normals = mesh->GetLayer(0)->GetOrCreate<KOzaLayerElementNormal>();
    auto& UVs = mesh->GetLayer(0)->GetOrCreate<KOzaLayerElementUV>();
    // Groups go by polygon and need three indices, while normals and UVs go by control point and
    // need nine. Each element has two values, so the indices are 0 and 1 in turn.
    groups.mMappingMode = Element::eByPolygon;
    normals.mMappingMode = UVs.mMappingMode = Element::eByControlPoint;
    groups.mReferenceMode = normals.mReferenceMode = UVs.mReferenceMode = Element::eIndexToDirect;
    for (int i = 0; i < 2; ++i) {
        groups.mDirectArray.Add(70 + i);
        // The second coordinate of each normal and UV equals its own index. Point i uses value i %
        // 2, so comparing that coordinate with i % 2 shows any index that went astray.
        normals.mDirectArray.Add(KOzaVector4(0, i, 1 - i, 0));
        UVs.mDirectArray.Add(KOzaVector2(0.5, i));
    }
    for (int i = 0; i < 9; ++i) {
        if (i < 3)
            groups.mIndexArray.Add(i % 2);
        normals.mIndexArray.Add(i % 2);
        UVs.mIndexArray.Add(i % 2);
    }

    // The second form is made from what the first gave back.
    KOzaScene* scene = mScene;
    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        scene = &Reload(*scene, format);
        const KOzaLayer& layer = *GetMesh(*scene).GetLayer(0);
        ASSERT_TRUE(layer.GetPolygonGroups() && layer.GetNormals() && layer.GetUVs());
        const KArrayTemplate<int>& indices = layer.GetPolygonGroups()->mIndexArray;
        // The groups come back with their values in the index array: the indices 0, 1, 0 into 70
        // and 71 have become 70, 71, 70.
        EXPECT_THAT(std::vector<int>(indices.begin(), indices.end()), ElementsAre(70, 71, 70));
        for (int i = 0; i < 9; ++i) {
            // Going through GetDirectIndex leaves it open whether the loaded element has indices
            // or one value for each point.
            EXPECT_EQ(layer.GetNormals()->mDirectArray[layer.GetNormals()->GetDirectIndex(i)][1], i % 2);
            EXPECT_EQ(layer.GetUVs()->mDirectArray[layer.GetUVs()->GetDirectIndex(i)][1], i % 2);
        }
    }
}

TEST_F(GeometryFiles, MayNameAnElementThatItsFirstLayerHasReplaced) {
    KOzaMesh* mesh = AddMesh();
    for (int layer = 0; layer < 2; ++layer) {
        auto& UVs = mesh->GetOrCreateLayer(layer)->GetOrCreate<KOzaLayerElementUV>();
        // The first coordinate is the number of the layer, which tells the two elements apart
        // after the load.
        UVs.mDirectArray.Add(KOzaVector2(layer, 0));
    }
    ASSERT_TRUE(Save(*mScene, Exporter::eOZAASCII));

    // Layer 0 lists both elements, and layer 1 the first.
    const std::string first = "Type: \"LayerElementUV\"\n                TypedIndex: 0\n            }\n";
    const std::string second = "Type: \"LayerElementUV\"\n                TypedIndex: 1\n            }\n";
    // The order of these edits matters. Layer 1 first gives up element 1 for element 0, and then
    // layer 0 gets element 1 behind its own. The other way round, the text of the second element
    // would stand in both layers when it is searched.
    Replace(second, first);
    // The added text opens one more block, and the end of the second element's text closes it, so
    // the braces still match.
    Replace(first, first + "            LayerElement:  {\n                " + second);
    KOzaScene* loaded = mManager->CreateKOzaScene();
    ASSERT_TRUE(Load(*loaded));
    // The later element wins in layer 0, so its UV begins with 1. Layer 1 must still get element
    // 0, although layer 0 no longer holds it.
    EXPECT_EQ(GetMesh(*loaded).GetLayer(0)->GetUVs()->mDirectArray[0][0], 1);
    EXPECT_EQ(GetMesh(*loaded).GetLayer(1)->GetUVs()->mDirectArray[0][0], 0);
}

/// Bones may have one name, and turn and stretch as they like.
TEST_F(GeometryFiles, HoldWhereSkinsWereBound) {
    KOzaMesh* mesh = AddMesh();
    KOzaPose* pose = mManager->CreateKOzaPose("Bound", true);
    mScene->AddPose(pose);
    for (int i = 0; i < 2; ++i) {
        KOzaNode* bone = CreateNode("Joint", mScene->GetRootNode());
        bone->SetDefaultT({i + 1.0, 2, 3, 1});
        // The second bone turns by nearly 90 degrees about its middle axis, where angles taken
        // back from a matrix are least exact. Together with the uneven scaling this is a hard case
        // for a file that stores angles instead of matrices.
        bone->SetDefaultR({20, i == 0 ? 30 : 89.95, 40, 1});
        bone->SetDefaultS({1, 2, 1, 1});
        // Pose and link both record the bone's global matrix as it is now, so its default values
        // have to be set before.
        pose->Add(bone->GetName(), bone, bone->GetGlobalFromDefaultTake(), false);
        KOzaLink* link = mManager->CreateKOzaLink();
        link->SetLink(bone);
        link->AddControlPointIndex(i, 1);
        link->SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
        mesh->AddLink(link);
    }

    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        KOzaScene& loaded = Reload(*mScene, format);
        ASSERT_EQ(GetMesh(loaded).GetLinkCount(), 2);
        for (int i = 0; i < 2; ++i) {
            const KOzaLink& link = *GetMesh(loaded).GetLink(i);
            KOzaVector4 position;
            // The bones share a name, so their X translations of 1 and 2 tell which is which. The
            // pose must name the same node as the link.
            EXPECT_EQ(link.GetTransformLinkT(position)[0], i + 1);
            EXPECT_EQ(link.GetLink()->GetDefaultT(position)[0], i + 1);
            EXPECT_EQ(loaded.GetPose(0)->GetNode(i), link.GetLink());
            KOzaXMatrix skin;
            link.GetTransformMatrix(skin);
            KOzaXMatrix bound, original;
            link.GetTransformLinkMatrix(bound);
            mesh->GetLink(i)->GetTransformLinkMatrix(original);
            for (int j = 0; j < 16; ++j) {
                // Elements 0, 5, 10 and 15 form the diagonal, so this expects the identity: 1
                // where j % 5 is 0, and 0 elsewhere.
                EXPECT_NEAR(static_cast<const double*>(skin)[j], j % 5 == 0, 1e-9)
                    << "the mesh was not moved";
                EXPECT_NEAR(static_cast<const double*>(bound)[j], static_cast<const double*>(original)[j],
                            1e-9);
            }
        }
    }
}

TEST_F(GeometryFiles, HoldKnotsOfAllForms) {
    KOzaNurb* nurb = mManager->CreateKOzaNurb();
    nurb->SetOrder(3, 3);
    nurb->InitControlPoints(4, KOzaNurb::eClosed, 5, KOzaNurb::ePeriodic);
    // Each knot gets its own index as its value, so knot 2 must read 2 after the load.
    for (int i = 0; i < nurb->GetUKnotCount(); ++i)
        nurb->GetUKnotVector()[i] = i;
    CreateNode("Ring", mScene->GetRootNode())->SetNodeAttribute(nurb);
    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        const KOzaNurb* loaded = Reload(*mScene, format).GetRootNode()->GetChild(0)->GetNurb();
        EXPECT_EQ(loaded->GetNurbUType(), KOzaNurb::eClosed);
        EXPECT_EQ(loaded->GetNurbVType(), KOzaNurb::ePeriodic);
        EXPECT_EQ(loaded->GetUKnotVector()[2], 2);
    }
}

TEST_F(GeometryFiles, HoldFlippedSurfacesWithTheirMaterialAndSkin) {
    KOzaNurb* nurb = mManager->CreateKOzaNurb();
    nurb->SetOrder(2, 2);
    nurb->InitControlPoints(2, KOzaNurb::eOpen, 3, KOzaNurb::eOpen);
    // Point i lies at X = i, so it can be recognised after a flip has changed the order of the
    // points.
    for (int i = 0; i < 6; ++i)
        nurb->GetControlPoints()[i].Set(i, 0, 0, 1);
    nurb->AM(mManager->CreateKOzaMaterial("Silk"));
    KOzaNode* bone = CreateNode("Bone", mScene->GetRootNode());
    KOzaLink* link = mManager->CreateKOzaLink();
    link->SetLink(bone);
    link->AddControlPointIndex(4, 1);
    nurb->AddLink(link);
    CreateNode("Cloth", mScene->GetRootNode())->SetNodeAttribute(nurb);
    // The flips are asked for once the points, the material and the skin are in place. The surface
    // has 2 by 3 points, and 3 of them in U are expected after the load.
    nurb->SetApplyFlipUV(true);
    nurb->SetApplyFlipLinks(true);

    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        KOzaNurb* loaded = Reload(*mScene, format).GetRootNode()->GetChild(1)->GetNurb();
        ASSERT_TRUE(loaded && loaded->GetLinkCount() == 1);
        EXPECT_EQ(loaded->GetUCount(), 3);
        // The index in the link may change with the flip. What counts is that it still leads to
        // the point at X = 4, the one that was bound.
        EXPECT_EQ(loaded->GetControlPoints()[loaded->GetLink(0)->GetControlPointIndices()[0]][0], 4);
        ASSERT_EQ(loaded->GMC(), 1);
        EXPECT_STREQ(loaded->GM(0)->GetName(), "Material::Silk");
    }
}

TEST_F(GeometryFiles, HoldMaterialsThatNoPolygonNames) {
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    mesh->AM(mManager->CreateKOzaMaterial("Silk"));
    mesh->InitControlPoints(3);
    mesh->BeginPolygon(0, -1, -1);
    for (int corner = 0; corner < 3; ++corner)
        mesh->AddPolygon(corner, -1);
    // The indices are initialised after the polygon was made. Moved before it, the 0 given to
    // BeginPolygon could count as an index, and the material would no longer be one that no
    // polygon names.
    mesh->InitMaterialIndices(KOzaLayerElement::eByPolygon);
    CreateNode("Cloth", mScene->GetRootNode())->SetNodeAttribute(mesh);

    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary})
        EXPECT_EQ(Reload(*mScene, format).GetRootNode()->GetChild(0)->GetMesh()->GMC(), 1);
}

} // namespace ozaplugins_200602
