/*
 * Checks that polygons and surfaces show the same shaders and images after an import or a round
 * trip. The helpers at the top build shading networks in the host, those at the bottom meshes and
 * materials in a file. The Describe overloads between them turn what a polygon shows into one line
 * of text: shader, images, placement and texture coordinate. Tests then compare such lines, either
 * with those from before the round or with written-out ones.
 */
#include "host/api/mfnset.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "tests/host/sheet.h"
#include "tests/plugin/import/roundtripscene.h"

#include <gmock/gmock.h>

#include <sstream>

using namespace ozaplugins_200602;
using testing::ElementsAre;

namespace {

class OzaTavoImportMaterialTest : public RoundTripScene {
protected:
    // The members may be faces, as in floor.f[2:3], or a whole object. They go into a new
    // renderable set whose surface shader is the phong made here.
    static MFnDependencyNode MakeShader(const char* name, const char* members) {
        MFnPhongShader shader;
        shader.create();
        shader.setName(name);
        MSelectionList list;
        list.add(members);
        MFnSet group;
        group.create(list, MFnSet::kRenderableOnly);
        Connect(shader.findPlug("outColor"), group.findPlug("surfaceShader"));
        return shader;
    }
    /// An image on a colour, placed as the statements say, which begin with an attribute each.
    static void MakeFile(const std::string& name, const std::string& fed,
                         std::initializer_list<const char*> placement = {}) {
        // The host picks the node's name itself, so the node is renamed at once; the statements
        // below address it by the given name, which must therefore be unused.
        MFnDependencyNode(Find(Run("shadingNode -at file").at(0).c_str())).setName(name);
        const std::string place = Run("shadingNode -au place2dTexture").at(0);
        Run("setAttr " + name + ".fileTextureName -type \"string\" \"/pictures/" + name +
            ".tif\"; connectAttr " + place + ".outUV " + name + ".uv; connectAttr " + name + ".outColor " +
            fed);
        // "offsetU 0.25" turns into a setAttr on the placement node, not on the file node.
        for (const char* statement : placement)
            Run("setAttr " + place + "." + statement);
    }

    static double GetNumber(const MPlug& plug) {
        double number = 0;
        plug.getValue(number);
        // Six decimals absorb rounding from the trip. Adding 0.0 turns a negative zero into zero:
        // -1e-9 rounds to -0, which would otherwise print as "-0" and differ from "0".
        return std::round(number * 1e6) / 1e6 + 0.0;
    }
    static MObject GetSource(const MPlug& plug) {
        MPlug source;
        // A plug that nothing feeds gives a null object, which callers test for.
        return OzaTavoUtility::FindConstrainedPlug(plug, source, true, false) ? source.node() : MObject();
    }
    /// An image, where it lies, and what the polygon's last corner shows of it.
    static void Describe(const MObject& file, const MFnMesh& mesh, int polygon, std::ostream& text) {
        text << " " << MFnDependencyNode(file).name().asChar();
        const MFnDependencyNode place(GetSource(MFnDependencyNode(file).findPlug("uv")));
        for (const char* attribute : {"offsetU", "offsetV", "repeatU", "repeatV", "rotateFrame"})
            text << " " << GetNumber(place.findPlug(attribute));
        MStringArray sets;
        mesh.getUVSetNames(sets);
        for (const MString& set : sets) {
            MObjectArray linked;
            MFloatArray u, v;
            int UV;
            // Only UV sets linked to this image count. Corner 3 is the fourth, so the polygon
            // needs four corners. The index UV is read only after getPolygonUVid has succeeded and
            // filled it, because the conditions stop at the first failure.
            mesh.getAssociatedUVSetTextures(set, linked);
            if (std::find(linked.begin(), linked.end(), file) != linked.end() && mesh.getUVs(u, v, set) &&
                mesh.getPolygonUVid(polygon, 3, UV, set))
                text << " at " << u[unsigned(UV)];
        }
    }
    static std::string Describe(const MObject& group, const MFnMesh& mesh, int polygon) {
        const MFnDependencyNode shader(GetSource(MFnDependencyNode(group).findPlug("surfaceShader")));
        std::ostringstream text;
        text << shader.name().asChar();
        const MObject image = GetSource(shader.findPlug("color"));
        // Without an image, the shader's name is the whole text. A single image is described
        // directly, and only a layered texture goes on to the loop below.
        if (image.isNull() || !image.hasFn(MFn::kLayeredTexture)) {
            image.isNull() ? void() : Describe(image, mesh, polygon, text);
            return text.str();
        }
        const MPlug inputs = MFnDependencyNode(image).findPlug("inputs");
        for (unsigned i = 0; i < inputs.numElements(); ++i) {
            // Physical indices visit the existing elements even if their logical numbers have
            // gaps. The first child leads to the image; the next two are numbers of the layer, put
            // in brackets so that a change in them shows.
            const MPlug input = inputs.elementByPhysicalIndex(i);
            Describe(GetSource(input.child(0)), mesh, polygon, text);
            text << " (" << GetNumber(input.child(1)) << " " << GetNumber(input.child(2)) << ")";
        }
        return text.str();
    }
    /// What each polygon shows.
    static std::vector<std::string> Describe(const char* name) {
        const MFnMesh mesh(FindPath(name));
        MObjectArray groups;
        MIntArray groupOfPolygon;
        mesh.getConnectedShaders(0, groups, groupOfPolygon);
        std::vector<std::string> polygons;
        // One entry is added per polygon, so the size of the list so far is the index of the
        // polygon being described. A negative group means that no shader is assigned and gives an
        // empty text.
        for (const int group : groupOfPolygon)
            polygons.push_back(group < 0 ? ""
                                         : Describe(groups[unsigned(group)], mesh, int(polygons.size())));
        return polygons;
    }

    KOzaMaterial* MakeMaterial(const char* name, const KOzaColor& color = {1, 0, 0, 1}) {
        KOzaMaterial* material = writer.CreateKOzaMaterial(name);
        material->SetDiffuse(color);
        return material;
    }
    /// Four squares, behind an edge that the host leaves out.
    KOzaMesh* AddMesh(const char* name) {
        KOzaMesh* mesh = writer.CreateKOzaMesh();
        mesh->InitControlPoints(10);
        // Two rows of five points: point 5 lies at x = 2, y = 1.
        for (int i = 0; i < 10; ++i)
            mesh->GetControlPoints()[i] = {double(i / 2), double(i % 2), 0, 1};
        // The round with -1 passes only points 0 and 1, the edge. The others pass four points
        // each: for 2 they are 4, 5, 7 and 6. The edge comes first, so polygon 0 in the host is
        // polygon 1 in the file.
        for (int first = -1; first < 4; ++first) {
            mesh->BeginPolygon(-1, -1, -1);
            for (const int point : {0, 1, 3, 2})
                if (first >= 0 || point < 2)
                    mesh->AddPolygon(std::max(first, 0) * 2 + point, -1);
        }
        Add(name)->SetNodeAttribute(mesh);
        return mesh;
    }
    static void SetMaterials(KOzaMesh& mesh, std::initializer_list<KOzaMaterial*> materials,
                             KOzaLayerElement::EMappingMode mode, const std::vector<int>& indices) {
        // Indices pick from the list of materials. By polygon there must be five, as the edge
        // takes the first; by control point there must be ten.
        auto& element = mesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementMaterial>();
        element.mMappingMode = mode;
        element.mReferenceMode = KOzaLayerElement::eIndexToDirect;
        for (KOzaMaterial* material : materials)
            element.mDirectArray.Add(material);
        for (const int index : indices)
            element.mIndexArray.Add(index);
    }
};

} // namespace

TEST_F(OzaTavoImportMaterialTest, PolygonsShowTheSameInEveryRound) {
    MakeSheet("floor");
    MFnMesh mesh(FindPath("floor"));
    for (const char* set : {"map1", "tiles"}) {
        mesh.createUVSet(set);
        // The sets differ only in the last corner's u, 0 in map1 and 0.5 in tiles. That is the
        // corner Describe reads, so an image linked to the wrong set shows.
        mesh.setUVs({0, 1, 1, *set == 't' ? 0.5f : 0}, {0, 0, 1, 1}, set);
        mesh.assignUVs({4, 4, 4, 4}, {0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3}, set);
    }
    MakeShader("Plain", "floor.f[0]");
    MakeShader("Textured", "floor.f[1]");
    MakeShader("Layered", "floor.f[2:3]");
    MakeFile("wood", "Textured.color", {"offsetU 0.25", "repeatV 3", "rotateFrame 0.5"});
    const std::string layers = Run("shadingNode -at layeredTexture").at(0);
    MakeFile("stain", layers + ".inputs[0].color", {"offsetV 0.5", "rotateFrame -1"});
    MakeFile("stone", layers + ".inputs[1].color");
    Run("connectAttr " + layers + ".outColor Layered.color; setAttr " + layers +
        ".inputs[0].blendMode 4; setAttr " + layers + ".inputs[0].alpha 0.5");
    // Wood and stain follow the first UV set, stone the second. The two layers of one shader thus
    // use different sets, which must survive the rounds.
    for (const char* link :
         {"0].uvSetName -texture wood", "1].uvSetName -texture stone", "0].uvSetName -texture stain"})
        Run(std::string("uvLink -uvSet floorShape.uvSet[") + link);

    const std::vector<std::string> before = Describe("floor");
    // One line is checked against fixed text, since comparing the rounds alone would also pass if
    // Describe found nothing. The numbers are the two offsets, the two repeats and the rotation,
    // then u at the last corner.
    EXPECT_EQ(before[1], "Textured wood 0.25 0 1 3 0.5 at 0");
    for (int round = 0; round < 2; ++round) {
        GoRound();
        EXPECT_EQ(Describe("floor"), before) << round;
    }
}

TEST_F(OzaTavoImportMaterialTest, ImagesOnSurfacesStayWhereTheyAre) {
    for (const auto form : {MFnNurbsSurface::kOpen, MFnNurbsSurface::kClosed}) {
        tavo::GetScene().Clear();
        MPointArray points;
        // Seven rows of four points. Row 6 repeats row 0, as 6 % 6 and 6 % 3 are both 0, so the
        // same points serve the open and the closed form.
        for (int i = 0; i < 28; ++i)
            points.append({double(i / 4 % 6), double(i / 4 % 3), double(i % 4)});
        const MObject tube = MFnNurbsSurface().create(points, {0, 0, 0, 1, 2, 3, 4, 4, 4}, {0, 0, 0, 1, 1, 1},
                                                      3, 3, form, MFnNurbsSurface::kOpen, false);
        MFnDependencyNode(tube).setName("tube");
        MakeShader("Bark", "tube");
        MakeFile("moss", "Bark.color", {"offsetU 0.25", "offsetV 2", "repeatV 3", "rotateFrame 0.5"});
        for (int round = 0; round < 2; ++round) {
            GoRound();
            MObjectArray sets;
            MSelectionList list;
            list.add("tube");
            MGlobal::getAssociatedSets(list, sets);
            ASSERT_EQ(sets.length(), 1u);
            // A surface has no polygons or UV sets, so an empty mesh is passed and the text ends
            // without an "at" part.
            EXPECT_EQ(Describe(sets[0], MFnMesh(), 0), "Bark moss 0.25 2 1 3 0.5");
        }
    }
}

TEST_F(OzaTavoImportMaterialTest, PolygonsFindTheirMaterialInEveryMapping) {
    KOzaMaterial* const red = MakeMaterial("Red");
    KOzaMaterial* const blue = MakeMaterial("Blue", {0, 0, 1, 1});
    const struct {
        const char* Name;
        KOzaLayerElement::EMappingMode Mode;
        std::vector<int> Indices;
        std::array<const char*, 4> Shown;
    } kCases[] = {
        {"byPolygon", KOzaLayerElement::eByPolygon, {1, 0, 1, 1, 0}, {"Red", "Blue", "Blue", "Red"}},
        {"withGaps", KOzaLayerElement::eByPolygon, {1, -1, 1, 7, 0}, {"", "Blue", "", "Red"}},
        // Of as many corners, the first counts.
        {"byPoint",
         KOzaLayerElement::eByControlPoint,
         {1, 0, 0, 0, 1, 1, 1, 1, 1, 1},
         {"Red", "Red", "Blue", "Blue"}},
        {"allSame", KOzaLayerElement::eAllSame, {0}, {"Red", "Red", "Red", "Red"}},
    };
    for (const auto& each : kCases)
        SetMaterials(*AddMesh(each.Name), {red, blue}, each.Mode, each.Indices);
    // This mesh has no material at all, yet its polygons must end up with a phong shader.
    AddMesh("plain");

    Set(Params::kImportShowUI, true);
    ASSERT_FALSE(Import().error());
    for (const auto& each : kCases)
        EXPECT_THAT(Describe(each.Name), testing::ElementsAreArray(each.Shown)) << each.Name;
    EXPECT_THAT(Describe("plain"), testing::Each(testing::StartsWith("phong")));
    // Only the mapping by control points is reported; the gaps, the index 7 beyond the two
    // materials and the missing material bring up no dialog.
    ASSERT_EQ(tavo::Windows::Get().GetDialogs().size(), 1u);
    EXPECT_THAT(tavo::Windows::Get().GetDialogs()[0].message,
                testing::HasSubstr("Materials assigned by Control Points."));
}

TEST_F(OzaTavoImportMaterialTest, OnlyWhatLooksTheSameSharesAShader) {
    // The file's second "Red" is another colour, and the third has an image.
    KOzaMaterial* const red = MakeMaterial("Red");
    const auto addSheet = [&](const char* name, KOzaMaterial* material, const char* image,
                              const char* file = "/pictures/wood.tif") {
        KOzaMesh& mesh = *AddMesh(name);
        SetMaterials(mesh, {material}, KOzaLayerElement::eAllSame, {0});
        if (!image)
            return;
        // Each call makes a texture object of its own, so sharing has to rest on equal name and
        // file, not on the same object.
        KOzaTexture* texture = writer.CreateKOzaTexture(image);
        texture->SetFileName(file);
        auto& textures = mesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementTexture>();
        textures.mMappingMode = KOzaLayerElement::eAllSame;
        textures.mDirectArray.Add(texture);
        textures.mIndexArray.Add(0);
    };
    addSheet("first", red, nullptr);
    addSheet("again", red, nullptr);
    addSheet("other", MakeMaterial("Red", {0, 1, 0, 1}), nullptr);
    addSheet("wooden", red, "wood");
    addSheet("woodenToo", red, "wood");
    addSheet("oaken", red, "wood", "/pictures/oak.tif");
    ASSERT_FALSE(Import().error());

    // Describe begins with the shader's name, so equal texts mean one shader and different colours
    // show as different names.
    EXPECT_EQ(Describe("first")[0], Describe("again")[0]);
    EXPECT_NE(Describe("first")[0], Describe("other")[0]);
    // The plain name belongs to the red material, although a green one in the file is called Red
    // too.
    EXPECT_EQ(MFnPhongShader(Find("Red")).color(), MColor(1, 0, 0));
    EXPECT_THAT(Describe("wooden")[0], testing::HasSubstr(" wood "));
    EXPECT_EQ(Describe("wooden")[0], Describe("woodenToo")[0]);
    // The texture has the same name and material as before but another file, which is enough to
    // need a separate shader.
    EXPECT_NE(Describe("wooden")[0], Describe("oaken")[0]);
}
