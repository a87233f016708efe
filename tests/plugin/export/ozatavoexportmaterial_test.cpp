/*
 * Builds shading networks in the host, exports the meshes and surfaces that wear them, and checks
 * the materials, textures, UVs and vertex colours that come out. The helpers make images, UV sets
 * and the links between them, which must exist before the export. Describe turns the layers of a
 * polygon into one line of text, so that the exported scene and the file read back can be held
 * against the same expected lines.
 */
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "tests/plugin/export/exportscene.h"

#include <cmath>
#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

namespace {

class OzaTavoExportMaterialTest : public ExportScene {
protected:
    /// An image whose colour feeds a plug.
    static void MakeFile(const char* name, const std::string& fed = "") {
        MFnDependencyNode(Find(Run("shadingNode -at file").at(0).c_str())).setName(name);
        Run("setAttr " + std::string(name) + ".fileTextureName -type \"string\" \"/pictures/" + name +
            ".tif\"");
        if (!fed.empty())
            Run("connectAttr " + std::string(name) + ".outColor " + fed);
    }

    /// A set where each corner of the sheet has a UV of its own: (number, corner).
    static void MakeUVSet(const char* shapeName, const char* name, int number) {
        // The 16 corners are those of the sheet's four quads. The UVs are set before they are
        // assigned, as the ids point into them; corner 1 of polygon 2, for example, gets V = 2 * 4
        // + 1 = 9.
        MFnMesh mesh(Find(shapeName));
        MFloatArray u, v;
        MIntArray ids;
        for (int i = 0; i < 16; ++i) {
            u.append(float(number));
            v.append(float(i));
            ids.append(i);
        }
        mesh.createUVSet(name);
        mesh.setUVs(u, v, name);
        mesh.assignUVs({4, 4, 4, 4}, ids, name);
    }
    static void Link(const char* shape, int set, const char* texture) {
        Run("uvLink -uvSet " + std::string(shape) + ".uvSet[" + std::to_string(set) +
            "].uvSetName -texture " + texture);
    }

    /// What a polygon shows: its material, and for each layer its texture and the UV set that it lies by.
    static std::string Describe(const KOzaMesh& mesh, int polygon) {
        const KOzaCorner corner = mesh.GetCorner(polygon, 1);
        const auto* materials = mesh.FindElement<KOzaLayerElementMaterial>(0);
        std::string text =
            materials->mDirectArray[materials->FindCornerValue(corner)]->GetNameOnly().ToChars();
        for (int layer = 0; layer < mesh.GetLayerCount(); ++layer) {
            // Each layer adds a comma, even if it shows nothing, so the place in the text tells
            // the layer.
            text += ",";
            const auto* textures = mesh.FindElement<KOzaLayerElementTexture>(layer);
            const int texture = textures ? textures->FindCornerValue(corner) : -1;
            if (texture >= 0)
                text += std::string(" ") + textures->mDirectArray[texture]->GetNameOnly().ToChars();
            if (const auto* UVs = mesh.FindElement<KOzaLayerElementUV>(layer)) {
                const KOzaVector2 UV = UVs->mDirectArray[UVs->FindCornerValue(corner)];
                // Corner 1 stands for the whole polygon. Its V proves that the corners kept their
                // order, and its U below is the number of the set.
                EXPECT_EQ(UV[1], 4 * polygon + 1);
                text += " " + std::to_string(int(UV[0]));
            }
        }
        return text;
    }
    static std::vector<std::string> Describe(const KOzaMesh& mesh) {
        std::vector<std::string> polygons;
        for (int i = 0; i < mesh.GetPolygonCount(); ++i)
            polygons.push_back(Describe(mesh, i));
        return polygons;
    }
};

} // namespace

// Polygon 3 gets no shader and comes back with Default_Material. Layers 0 and 1 carry the textures
// with the UVs they lie by, and layers 2 to 4 the sets 1, 2 and 3, so a line has five numbers
// although four sets are made.
TEST_F(OzaTavoExportMaterialTest, EachPolygonReadsBackItsOwn) {
    MakeSheet("floor");
    const char* const sets[] = {"map1", "tiles", "bumps", "idle"};
    for (int i = 0; i < 4; ++i)
        MakeUVSet("floorShape", sets[i], i);
    MakeShader("Plain", {"floor.f[0]"});
    MakeShader("Textured", {"floor.f[1]"});
    MakeShader("Layered", {"floor.f[2]"});
    MakeFile("wood", "Textured.color");
    const std::string outer = Run("shadingNode -at layeredTexture").at(0);
    const std::string inner = Run("shadingNode -at layeredTexture").at(0);
    // In a layered texture the lower input lies on top, while the file counts from the bottom up:
    // "stone", inside the inner texture at inputs[4], becomes layer 0, and "stain" at inputs[1]
    // becomes layer 1.
    Run("connectAttr " + outer + ".outColor Layered.color; connectAttr " + inner + ".outColor " + outer +
        ".inputs[4].color; setAttr " + outer + ".inputs[1].blendMode 4; setAttr " + outer +
        ".inputs[1].alpha 0.5");
    MakeFile("stain", outer + ".inputs[1].color");
    MakeFile("stone", inner + ".inputs[0].color");
    // Feeds no shader, so it is in none of the expected lines, although it is linked to a set.
    MakeFile("dents");
    Link("floorShape", 1, "stone");
    Link("floorShape", 2, "dents");

    Export();
    // "stone" lies by the second set, where "wood" lies by the first.
    const std::vector<std::string> expected = {"Plain, 0, 0, 1, 2, 3", "Textured, wood 0, 0, 1, 2, 3",
                                               "Layered, stone 1, stain 0, 1, 2, 3",
                                               "Default_Material, 0, 0, 1, 2, 3"};
    EXPECT_EQ(Describe(*FindExported("floor")->GetMesh()), expected);
    const KOzaMesh& mesh = *Load().GetRootNode()->FindChild("floor")->GetMesh();
    EXPECT_EQ(Describe(mesh), expected);

    const KOzaLayerElementTexture& stains = *mesh.FindElement<KOzaLayerElementTexture>(1);
    EXPECT_EQ(stains.mBlendMode, KOzaLayerElementTexture::eAdd);
    EXPECT_EQ(stains.mDirectArray[0]->GetDefaultAlpha(), 0.5);
    EXPECT_STREQ(stains.mDirectArray[0]->GetFileName(), "/pictures/stain.tif");
}

TEST_F(OzaTavoExportMaterialTest, MaterialsLookLikeTheirShaders) {
    MakeSheet("a");
    MakeSheet("b");
    MakeShader("Red", {"a", "b"});
    Run("setAttr Red.color 1 0 0; setAttr Red.transparency 0.5 0.5 0.5; setAttr Red.cosinePower 200;"
        "setAttr Red.specularColor 0 1 0; setAttr Red.ambientColor 0 0 1");
    Export();

    const KOzaMaterial* material = FindExported("a")->GetMesh()->GM(0);
    // One shader gives one material, which both meshes point to.
    EXPECT_EQ(FindExported("b")->GetMesh()->GM(0), material);
    KOzaColor color;
    EXPECT_TRUE(material->GetDefaultDiffuseColor(color) == KOzaColor(1, 0, 0, 1));
    EXPECT_TRUE(material->GetDefaultSpecularColor(color) == KOzaColor(0, 1, 0, 1));
    EXPECT_TRUE(material->GetDefaultAmbientColor(color) == KOzaColor(0, 0, 1, 1));
    EXPECT_EQ(material->GetDefaultOpacity(), 0.5);
    EXPECT_EQ(material->GetDefaultShininess(), 1);
    const auto& materials = *FindExported("a")->GetMesh()->FindElement<KOzaLayerElementMaterial>(0);
    // One shader covers the whole mesh, so a single index does for all four polygons.
    EXPECT_EQ(materials.mMappingMode, KOzaLayerElement::eAllSame);
    EXPECT_EQ(materials.mIndexArray.GetCount(), 1);
}

TEST_F(OzaTavoExportMaterialTest, ImagesLieWhereTheHostPutsThem) {
    MakeSheet("floor");
    MPointArray points(16);
    const MDoubleArray knots{0, 0, 0, 1, 1, 1};
    MFnNurbsSurface surface;
    MFnDependencyNode(
        surface.create(points, knots, knots, 3, 3, MFnNurbsSurface::kOpen, MFnNurbsSurface::kClosed, false))
        .setName("sail");
    MakeShader("Wooden", {"floor", "sail"});
    MakeFile("wood", "Wooden.color");
    const std::string place = Run("shadingNode -au place2dTexture").at(0);
    // acos(0) is a quarter turn in radians and comes out as 90 degrees. to_string keeps six
    // decimals, so the comparisons below need a tolerance.
    Run("connectAttr " + place + ".outUV wood.uv; setAttr " + place + ".offsetU 0.25; setAttr " + place +
        ".repeatV 3; setAttr " + place + ".rotateFrame " + std::to_string(std::acos(0)));
    Export();

    // Turned by 90 degrees about the middle of the unit square, the corner (0, 0) lands on (1, 0);
    // the offset of 0.25 then makes 1.25.
    const KOzaTexture& onMesh = *FindExported("floor")->GetMesh()->GT(0);
    EXPECT_THAT((std::vector{onMesh.GetTranslationU(), onMesh.GetTranslationV(), onMesh.GetRotationW(),
                             onMesh.GetScaleU(), onMesh.GetScaleV()}),
                Pointwise(DoubleNear(1e-4), {1.25, 0.0, 90.0, 1.0, 3.0}));
    // The surface's three points in U meet the first ones again.
    const KOzaTexture& onSurface = *FindExported("sail")->GetNurb()->GT(0);
    // U and V change places on a surface, so the repeat of 3 is now in U and the turn has the
    // other sign.
    EXPECT_THAT((std::vector{onSurface.GetTranslationU(), onSurface.GetTranslationV(),
                             onSurface.GetRotationW(), onSurface.GetScaleU(), onSurface.GetScaleV()}),
                Pointwise(DoubleNear(1e-4), {-0.25, 1 + 2.0 / 3, -90.0, 3.0, 1.0}));
    EXPECT_TRUE(onSurface.GetSwapUV() && !onMesh.GetSwapUV());
}

TEST_F(OzaTavoExportMaterialTest, ACornerWithoutUVTakesTheOneBefore) {
    MakeSheet("sheet");
    MFnMesh mesh(Find("sheetShape"));
    mesh.setUVs({0, 1, 2, 3}, {0, 0, 0, 0});
    // Polygons 0 and 2 have no UVs, yet the exported element has an index for all 16 corners.
    // Polygon 2 repeats 3, the last index of polygon 1; polygon 0 has none before it and takes 0.
    mesh.assignUVs({0, 4, 0, 4}, {0, 1, 2, 3, 3, 2, 1, 0});
    Export();
    const auto& UVs = *FindExported("sheet")->GetMesh()->FindElement<KOzaLayerElementUV>(0);
    EXPECT_THAT(std::vector(UVs.mIndexArray.begin(), UVs.mIndexArray.end()),
                ElementsAre(0, 0, 0, 0, 0, 1, 2, 3, 3, 3, 3, 3, 3, 2, 1, 0));
}

TEST_F(OzaTavoExportMaterialTest, CornersKeepTheirColors) {
    MakeSheet("plain");
    MakeSheet("painted");
    // Both colours go to vertex 4, once as a corner of polygon 0 and once as a corner of polygon
    // 3. They must come back as two, which works only if colours are held by corner and not by
    // point.
    MFnMesh(Find("paintedShape")).setFaceVertexColors({{1, 0, 0, 1}, {0, 1, 0, 0.5}}, {0, 3}, {4, 4});
    Export();
    EXPECT_FALSE(FindExported("plain")->GetMesh()->FindElement<KOzaLayerElementVertexColor>(0));
    const KOzaMesh& mesh = *FindExported("painted")->GetMesh();
    const auto& colors = *mesh.FindElement<KOzaLayerElementVertexColor>(0);
    EXPECT_TRUE(colors.mDirectArray[colors.FindCornerValue(mesh.GetCorner(0, 2))] == KOzaColor(1, 0, 0, 1));
    EXPECT_TRUE(colors.mDirectArray[colors.FindCornerValue(mesh.GetCorner(3, 0))] == KOzaColor(0, 1, 0, 0.5));
}
