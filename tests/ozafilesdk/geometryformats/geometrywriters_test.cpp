/*
 * Builds small scenes in memory, exports them to OBJ, DXF and in one case 3DS, and checks the
 * result in two ways. Either the file is imported again and compared with the scene it came from,
 * or its raw text is searched for exact lines. Scene, manager, exporter and a folder for the files
 * come from the base fixture; the class here adds makers of meshes and two measuring helpers.
 * Several tests export under one name repeatedly, so a check has to follow its own export before
 * the next one replaces the file.
 */
#include "kbaselib/kpolygonsplitter.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "ozafilesdk/geometryformats/kdxfcolors.h"
#include "ozafilesdk/geometryformats/kozawriterdxf.h"
#include "ozafilesdk/geometryformats/kozawriterobj.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "tests/ozafilesdk/geometryformats/geometryfilefixture.h"

#include <sstream>

namespace ozaplugins_200602 {
namespace {

class GeometryWritersTest : public GeometryFileTest {
protected:
    /// A square whose corners have a coordinate each, with an image on it.
    KOzaMesh* MakePicture(KOzaMaterial* material, const std::string& path) {
        // The mapping modes are set before the polygon begins, so that its corners and indices
        // have layers to go to.
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(4);
        mesh->InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
        mesh->InitMaterialIndices(KOzaLayerElement::eAllSame);
        mesh->InitTextureIndices(KOzaLayerElement::eAllSame);
        mesh->BeginPolygon(0, 0, -1);
        for (int i = 0; i < 4; ++i) {
            // Corners 0 to 3 become (0, 0), (1, 0), (1, 1) and (0, 1), since i / 2 is an integer
            // division. The texture coordinates are the same plus 0.25 in V, so U and V differ at
            // each corner and a mix-up of the two can't go unnoticed.
            const double x = i == 1 || i == 2 ? 1 : 0;
            mesh->GetControlPoints()[i].Set(x, i / 2, 0, 1);
            mesh->AddPolygon(i, mesh->AddTextureUV(KOzaVector2(x, i / 2 + 0.25)));
        }
        mesh->AM(material);
        KOzaTexture* texture = mManager->CreateKOzaTexture("Picture");
        texture->SetFileName(path.c_str());
        mesh->AT(texture);
        return mesh;
    }

    /// The lines of a file that begin with the keyword.
    std::string GetLines(const std::string& name, const std::string& keyword) const {
        std::istringstream file(ReadFile(name));
        std::string lines;
        // The blank after the keyword is part of the match; without it, "d" or "f" would also find
        // longer keywords that begin with these letters. Lines keep their order, and a keyword
        // that doesn't occur gives an empty string.
        for (std::string line; std::getline(file, line);)
            if (line.starts_with(keyword + " "))
                lines += line + "\n";
        return lines;
    }

    /// A mesh with one polygon.
    KOzaMesh* MakePolygon(const std::vector<KOzaVector2>& corners) {
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(static_cast<int>(corners.size()));
        // Corners use their own points in the given order, all at Z = 0. The polygon may be
        // concave, but its outline must not cross itself if GetArea is to be compared with a
        // number worked out by hand.
        mesh->BeginPolygon(-1, -1, -1);
        for (int i = 0; i < mesh->GetControlPointsCount(); ++i) {
            mesh->GetControlPoints()[i].Set(corners[i][0], corners[i][1], 0, 1);
            mesh->AddPolygon(i, -1);
        }
        return mesh;
    }

    /// Where polygons lie over each other, each one counts.
    static double GetArea(const KOzaMesh& mesh) {
        double area = 0;
        KSdkVector<KOzaVector4> points;
        for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
            mesh.GetPolygonPoints(i, points);
            // The normal isn't normalized: its length is twice the area. A length is never
            // negative, so a triangle that is turned over or lies outside the outline raises the
            // sum instead of cancelling out.
            area += GetPolygonNormal(mesh.GetPolygonSize(i), [&](int k) { return points[k]; }).Length() / 2;
        }
        return area;
    }
};

TEST_F(GeometryWritersTest, ScenesComeBackAsTheyWere) {
    // Both colours have to come through the DXF round trips below as well, where a colour is
    // written as an index into a palette.
    KOzaMaterial* red = MakeMaterial("red", 1, 0, 0);
    KOzaMaterial* grey = MakeMaterial("grey", 0.502, 0.502, 0.502);
    KOzaNode* body = AddBodies({red, grey});
    ASSERT_TRUE(Export(mScene, "bodies.obj", KOzaExporter::eObj)) << mExporter.GetLastErrorString();
    EXPECT_EQ(FindDifferences(mScene, Import("bodies.obj")), "");

    for (const auto derivation :
         {KStreamOptionsDxf::eByLayer, KStreamOptionsDxf::eByEntity, KStreamOptionsDxf::eByBlock}) {
        for (const bool hasReferenceNode : {true, false}) {
            // Reader and writer get the same options object, because the way objects are told
            // apart in the file has to be the way they are put together again.
            KStreamOptionsDxf options;
            options.SetObjectDerivation(derivation);
            options.SetCreateRootNode(hasReferenceNode);
            ASSERT_TRUE(Export(mScene, "bodies.dxf", KOzaExporter::eDxf, &options));
            EXPECT_EQ(FindDifferences(mScene, Import("bodies.dxf", &options)), "");
        }
    }

    // What stood somewhere when it was asked for last is written where it stands now.
    for (const auto& [name, format] :
         {std::pair("bodies.obj", KOzaExporter::eObj), std::pair("bodies.dxf", KOzaExporter::eDxf)}) {
        // Asking for the matrix first gives the node a chance to remember it. The pivot and the
        // translation change afterwards, so a writer that used a remembered matrix would put the
        // body in its old place.
        body->GetGlobalFromDefaultTake();
        body->SetScalingPivot(KOzaNode::eSourceSet, {3, 0, 0, 1});
        body->SetDefaultT({7, 0, 0, 1});
        ASSERT_TRUE(Export(mScene, name, format));
        EXPECT_EQ(FindDifferences(mScene, Import(name)), "");
        // Moves the body away for the next round. If it stayed at (7, 0, 0), the matrix asked for
        // there would already be the right one, and a stale matrix would pass unnoticed.
        body->SetDefaultT({0, 7, 0, 1});
    }
}

TEST_F(GeometryWritersTest, ObjFilesKeepNamesMaterialsAndImages) {
    // Two different images share the file name wood.png. Exported into one folder they must both
    // survive, so one of them needs a new name.
    std::filesystem::create_directories(GetPath("old/a"));
    std::filesystem::create_directories(GetPath("old/b"));
    WriteFile("old/a/wood.png", "oak");
    WriteFile("old/b/wood.png", "pine");
    // Both material names begin with the same two words. A name cut at its first blank would be
    // "red" for both, and the two materials would become one.
    KOzaMaterial* oak = MakeMaterial("red shiny oak", 1, 0.5, 0.25);
    KOzaMaterial* pine = MakeMaterial("red shiny pine", 0.25, 0.5, 1);
    oak->SetOpacity(0.5);
    oak->SetShininess(0.5);
    AddNode("left arm", nullptr, MakePicture(oak, GetPath("old/a/wood.png")));
    KOzaNode* right = AddNode("right arm", nullptr, MakePicture(pine, GetPath("old/b/wood.png")));
    right->SetDefaultT({5, 0, 0, 1});
    // The backslash must not get into the file as it is; it comes back as an underscore, like the
    // blanks of the other names.
    AddNode("plain\\", nullptr, MakeMesh())->SetDefaultT({0, 9, 0, 1});
    AddNode("mixed", nullptr, MakeMesh({pine, nullptr}))->SetDefaultT({0, 0, 9, 1});

    // The folder is made, and the MTL file lies beside the OBJ file.
    ASSERT_TRUE(Export(mScene, "New Folder/The Model.OBJ", KOzaExporter::eObj))
        << mExporter.GetLastErrorString();
    // The reference to the material file is in lower case, although the OBJ file keeps its
    // capitals.
    EXPECT_EQ(GetLines("New Folder/The Model.OBJ", "mtllib"), "mtllib the model.mtl\n");
    EXPECT_EQ(ReadFile("New Folder/wood.png") + ReadFile("New Folder/wood1.png"), "oakpine");
    KOzaScene& first = Import("New Folder/The Model.OBJ");
    // Blanks in node names turn into underscores, while the root node takes the file's name, blank
    // included, without the extension.
    EXPECT_EQ(GetNames(first), "The Model_root left_arm mixed plain_ right_arm");
    // Materials are left out of this comparison, since their names have underscores now where the
    // scene has blanks.
    EXPECT_EQ(FindDifferences(mScene, first, {.Materials = false}), "");
    const KOzaMaterial& material = *FindMesh(first, "left_arm").GM(0);
    EXPECT_STREQ(material.GetNameWithoutNameSpacePrefix(), "red_shiny_oak");
    // Both values are 0.5, which decimal text and binary numbers hold exactly, so the sum can be
    // compared without a tolerance.
    EXPECT_EQ(material.GetOpacity() + material.GetShininess(), 1);

    // The second time, it is the same scene.
    ASSERT_TRUE(Export(first, "second.obj", KOzaExporter::eObj));
    KOzaScene& second = Import("second.obj");
    EXPECT_EQ(FindDifferences(first, second), "");
    EXPECT_EQ(ReadFile("wood.png") + ReadFile("wood1.png"), "oakpine");

    // Some textures look at U and V the other way round.
    right->GetMesh()->GT(0)->SetSwapUV(true);
    ASSERT_TRUE(Export(mScene, "swapped.obj", KOzaExporter::eObj));
    // A line such as "vt 0.000000 0.250000" has 21 characters with its line break, so this skips
    // the four lines of the left arm. The right arm's first corner (0, 0.25) is then written as
    // 0.25 and 0.
    EXPECT_EQ(GetLines("swapped.obj", "vt").substr(4 * 21),
              "vt 0.250000 0.000000\nvt 0.250000 1.000000\nvt 1.250000 1.000000\nvt 1.250000 0.000000\n");
}

TEST_F(GeometryWritersTest, ObjFilesHoldWhatOtherProgramsExpect) {
    KOzaMesh* mesh = MakeMesh();
    AddNode("Bare", nullptr, mesh);
    KOzaMesh* smooth = MakeMesh();
    smooth->ComputeVertexNormals();
    AddNode("Smooth", nullptr, smooth);
    // Points that don't exist, and too few corners.
    for (const auto& corners : {std::vector{0, 1, 4}, std::vector{0, -1, 2}, std::vector{0, 1}}) {
        // The mesh has points 0 to 3, so 4 and -1 lead nowhere, and two corners make no face. The
        // three polygons are added to the bare mesh and must leave no trace among the faces
        // expected below.
        mesh->BeginPolygon(-1, -1, -1);
        for (const int point : corners)
            mesh->AddPolygon(point, -1);
    }
    ASSERT_TRUE(Export(mScene, "mesh.obj", KOzaExporter::eObj));
    // The first 100 characters reach just into the second "v" line: 52 for the header, 7 for the
    // group, 29 for the first point and 12 of the next. The expected text is cut at the same
    // place.
    EXPECT_EQ(
        ReadFile("mesh.obj").substr(0, 100),
        std::string("# \n# Lumivex OBJ file\n# Created with Quorbel OZA\n# \ng Bare\nv 0.000000 0.000000 "
                    "0.000000\nv 1.000000 0.000000 0.000000\n")
            .substr(0, 100));
    // OBJ numbers start at 1 and run on through the whole file. The second mesh therefore begins
    // with point 5, but with normal 1, because the first one has no normals. Without normals the
    // slashes are left out too.
    EXPECT_EQ(GetLines("mesh.obj", "f"),
              "f 1 3 2\nf 1 2 4\nf 2 3 4\nf 3 1 4\n"
              "f 5//1 7//3 6//2\nf 5//1 6//2 8//4\nf 6//2 7//3 8//4\nf 7//3 5//1 8//4\n");
    EXPECT_EQ(GetLines("mesh.obj", "mtllib") + GetLines("mesh.obj", "usemtl"), "");

    // With one material in the scene, all faces say what they show. Names that are taken go on counting.
    for (const char* name : {"phong", "phong", "phong1", "default"})
        AddNode("Painted", nullptr, MakeMesh({MakeMaterial(name, 1, 0, 0), nullptr}));
    ASSERT_TRUE(Export(mScene, "mesh.obj", KOzaExporter::eObj));
    const std::string statements = GetLines("mesh.obj", "usemtl");
    // Compares 41 characters: twice the 15 of "usemtl default" with its line break, then 11 that
    // end within "phong". The two older meshes have no material and still name one now, and the
    // number behind "phong" is left open.
    EXPECT_EQ(statements.substr(0, 14 * 2 + 13), "usemtl default\nusemtl default\nusemtl phon");
    std::istringstream lines(GetLines("mesh.mtl", "newmtl"));
    std::set<std::string> names;
    for (std::string line; std::getline(lines, line);)
        names.insert(line);
    // The set drops repeated names. Five means that the four materials and the default for faces
    // without a material are all told apart, though two were called "phong" and one was itself
    // called "default".
    EXPECT_EQ(names.size(), 5u);
    // Five materials have a "Tr" and a "d" line each. "Tr" is one character longer, so with values
    // of equal length its lines have 5 characters more in total, which this equation states.
    EXPECT_EQ(GetLines("mesh.mtl", "Tr").size() + 5, GetLines("mesh.mtl", "d").size() + 10);
}

TEST_F(GeometryWritersTest, DxfFilesHoldWhatOtherProgramsExpect) {
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    mesh->InitControlPoints(5);
    mesh->GetControlPoints()[0].Set(1, 2, 3, 1);
    // A quad and a pentagon share the first four points. The quad is written whole, with its
    // corners counted from 1 in reverse as 4 3 2 1, while the pentagon is split into triangles
    // such as 3 2 1 and 5 4 1, although triangulation is off below.
    for (const int count : {4, 5}) {
        mesh->BeginPolygon(-1, -1, -1);
        for (int i = 0; i < count; ++i)
            mesh->AddPolygon(i, -1);
    }
    mesh->AM(MakeMaterial("green", 0, 1, 0));
    AddNode("left arm", nullptr, mesh)->SetVisibility(false);
    KStreamOptionsDxf options;
    options.SetTriangulateMesh(false);
    ASSERT_TRUE(Export(mScene, "mesh.dxf", KOzaExporter::eDxf, &options));

    const std::string text = ReadFile("mesh.dxf");
    // The point (1, 2, 3) is expected as (1, -3, 2), since Z points up in the file. Green is
    // colour 3, and its sign is negative in the layer table because the node is hidden; the
    // polyline itself keeps the positive 3.
    for (const char* expected :
         {"  0\nLAYER\n  2\nModel::left_arm\n 70\n   0\n 62\n   -3\n  6\nCONTINUOUS\n  0\nENDTAB\n",
          "  0\nPOLYLINE\n  8\nModel::left_arm\n 62\n   3\n 66\n   1\n",
          " 10\n1.000000\n 20\n-3.000000\n 30\n2.000000\n 70\n   192\n",
          " 71\n   4\n 72\n   3\n 73\n   2\n 74\n   1\n  0\nVERTEX\n",
          " 71\n   3\n 72\n   2\n 73\n   1\n  0\nVERTEX\n", " 71\n   5\n 72\n   4\n 73\n   1\n  0\nSEQEND\n"})
        EXPECT_NE(text.find(expected), std::string::npos) << expected;

    // An empty scene has no layers.
    mManager->DestroyKOzaNode(&Find(mScene, "left arm"), true);
    ASSERT_TRUE(Export(mScene, "mesh.dxf", KOzaExporter::eDxf));
    EXPECT_NE(ReadFile("mesh.dxf").find("TABLES\n  0\nENDSEC\n  0\nSECTION\n  2\nBLOCKS\n"),
              std::string::npos);
}

TEST_F(GeometryWritersTest, PolygonsWithInwardCornersAreFilled) {
    // The first outline is a U: a square of area 4 less a notch of 1 by 1.5 leaves 2.5. A plain
    // fan of triangles from its first corner would add up to 4.75, as one of them is turned over.
    // The second is an arrow head of area 3.
    const struct {
        std::vector<KOzaVector2> Corners;
        double Area;
    } cases[] = {{{{0, 0}, {2, 0}, {2, 2}, {1.5, 2}, {1.5, 0.5}, {0.5, 0.5}, {0.5, 2}, {0, 2}}, 2.5},
                 {{{0, 0}, {3, 0}, {1, 1}, {0, 3}}, 3}};
    for (const auto& [corners, area] : cases) {
        for (const auto& [name, format, isTriangulated] :
             {std::tuple("wall.3ds", KOzaExporter::e3ds, false),
              std::tuple("wall.dxf", KOzaExporter::eDxf, false),
              std::tuple("wall.dxf", KOzaExporter::eDxf, true)}) {
            KOzaScene& scene = *mManager->CreateKOzaScene();
            KOzaNode* wall = mManager->CreateKOzaNode("Wall");
            wall->SetNodeAttribute(MakePolygon(corners));
            scene.GetRootNode()->AddChild(wall);
            KStreamOptionsDxf options;
            options.SetTriangulateMesh(isTriangulated);
            // Options go along with DXF alone, as a writer refuses options of another kind.
            ASSERT_TRUE(Export(scene, name, format, format == KOzaExporter::eDxf ? &options : nullptr));
            const KOzaMesh& mesh = FindMesh(Import(name), "Wall");
            // Splitting n corners without new points gives n - 2 triangles: 6 for the U and 2 for
            // the arrow head. The arrow head has only four corners and must be split even when
            // triangulation is off, because it is concave.
            EXPECT_EQ(mesh.GetPolygonCount(), static_cast<int>(corners.size()) - 2);
            EXPECT_NEAR(GetArea(mesh), area, 1e-6) << name;
        }
    }
}

TEST_F(GeometryWritersTest, DxfFilesKeepLargeScenesWithinTheirNumbers) {
    // 191 by 191 points are 36481 and 190 by 190 quads are 36100; both exceed 32767, the largest
    // signed 16-bit number.
    constexpr int kSize = 190;
    KOzaMesh* sheet = mManager->CreateKOzaMesh();
    sheet->InitControlPoints((kSize + 1) * (kSize + 1));
    for (int i = 0; i < sheet->GetControlPointsCount(); ++i)
        sheet->GetControlPoints()[i].Set(i % (kSize + 1), i / (kSize + 1), 0, 1);
    for (int i = 0; i < kSize * kSize; ++i) {
        // Rows of points are one longer than rows of quads. Quad 191 is in row 1 and column 1, so
        // its first point is 1 * 191 + 1 = 192, and the other corners are 193, 384 and 383.
        const int first = i / kSize * (kSize + 1) + i % kSize;
        sheet->BeginPolygon(-1, -1, -1);
        for (const int point : {first, first + 1, first + kSize + 2, first + kSize + 1})
            sheet->AddPolygon(point, -1);
    }
    AddNode("Sheet", nullptr, sheet);
    // Together with the sheet these are 32768 nodes, so a count of them wouldn't fit into 16 bits
    // either.
    for (int i = 0; i < INT16_MAX; ++i)
        AddNode("Empty");
    KStreamOptionsDxf options;
    options.SetTriangulateMesh(false);
    ASSERT_TRUE(Export(mScene, "sheet.dxf", KOzaExporter::eDxf, &options));

    std::istringstream file(ReadFile("sheet.dxf"));
    // A DXF file is a sequence of pairs of lines, a group code and its value. The codes from 60 to
    // 79 hold 16-bit integers.
    for (std::string code, value; std::getline(file, code) && std::getline(file, value);) {
        const bool isShort = std::stoi(code) >= 60 && std::stoi(code) < 80;
        ASSERT_TRUE(!isShort || std::stoi(value) <= INT16_MAX) << code << ": " << value;
    }
    // However the writer divides the sheet to keep its numbers small, it must come back as one
    // mesh. Coordinates and areas are whole numbers, so they are compared exactly.
    const KOzaMesh& mesh = FindMesh(Import("sheet.dxf"), "Sheet");
    EXPECT_EQ(mesh.GetPolygonCount(), kSize * kSize);
    EXPECT_EQ(GetArea(mesh), kSize * kSize);
    // The third corner of the last quad is point 36288 + 192 = 36480, the last one of the sheet.
    EXPECT_EQ(mesh.GetControlPoints()[mesh.GetPolygonVertex(kSize * kSize - 1, 2)],
              KOzaVector4(kSize, kSize, 0, 1));
}

TEST_F(GeometryWritersTest, TheDxfPaletteLeadsBack) {
    // These indices have the same colour as a lower one, so the way back ends at the lower index,
    // for instance 1 for 10.
    const std::map<int, int> purer = {{10, 1}, {50, 2}, {90, 3}, {130, 4}, {170, 5}, {210, 6}, {255, 7}};
    KOzaMaterial* material = mManager->CreateKOzaMaterial("Color");
    for (int i = 1; i <= 255; ++i) {
        KOzaColor color;
        TranslateColor(i, color);
        // Taking the colour through a material checks that storing it there doesn't lead to a
        // neighbouring index.
        material->SetDiffuse(color);
        const auto found = purer.find(i);
        EXPECT_EQ(GetACIFromOZAColor(material->GetDiffuse()), found == purer.end() ? i : found->second);
    }
    // Colours that needn't be in the palette go to a close entry. Black gets 250 like a very dark
    // grey, never 0.
    const struct {
        KOzaColor Color;
        int Index;
    } cases[] = {{{0.5, 0.5, 0.5, 1}, 251}, {{0.1, 0.1, 0.1, 1}, 250}, {{0, 0, 0, 1}, 250},
                 {{1, 0.5, 0, 1}, 30},      {{1, 0.75, 0, 1}, 40},     {{0.6, 0.3, 0.3, 1}, 15},
                 {{0.2, 0.2, 0.8, 1}, 173}, {{0.9, 0.1, 0.1, 1}, 10},  {{1, 0, 1, 1}, 6}};
    for (const auto& [color, index] : cases)
        EXPECT_EQ(GetACIFromOZAColor(color), index) << color.mRed << ' ' << color.mGreen;
    // Only red, green and blue are replaced; the alpha of 0.5 stays. An index beyond 255 leaves
    // the whole colour as it was.
    KOzaColor color(0.5, 0.5, 0.5, 0.5);
    TranslateColor(11, color);
    EXPECT_EQ(color, KOzaColor(1, 0.5, 0.5, 0.5));
    TranslateColor(256, color);
    EXPECT_EQ(color, KOzaColor(1, 0.5, 0.5, 0.5));
}

TEST_F(GeometryWritersTest, SurfacesAndSkinsBecomeStillMeshes) {
    KOzaNurb* nurb = mManager->CreateKOzaNurb();
    nurb->SetOrder(2, 2);
    nurb->InitControlPoints(2, KOzaNurb::eOpen, 2, KOzaNurb::eOpen);
    // Order 2 makes the surface flat between its four points. The knots are 0, 0, 1, 1 in both
    // directions, as many as points plus order, which gives a unit square.
    for (int i = 0; i < 4; ++i) {
        nurb->GetControlPoints()[i].Set(i % 2, i / 2, 0, 1);
        nurb->GetUKnotVector()[i] = nurb->GetVKnotVector()[i] = i / 2;
    }
    AddNode("Sheet", nullptr, nurb);
    // A patch without any points has no surface. The export goes on without it and leaves a
    // message instead of failing.
    AddNode("Torn", nullptr, mManager->CreateKOzaPatch());

    // One point of a skin hangs on a bone with an orientation of its own, which then turns by 90 degrees.
    KOzaNode* skin = AddNode("Skin", nullptr, MakeMesh());
    KOzaNode* bone = AddNode("Bone");
    bone->SetPreRotation(KOzaNode::eSourceSet, {0, 30, 0, 1});
    bone->SetRotationActive(true);
    KOzaLink* link = mManager->CreateKOzaLink();
    link->SetLink(bone);
    link->AddControlPointIndex(1, 1);
    // Both matrices record the pose in which the skin was bound, so they have to be taken before
    // the bone turns. Taken afterwards, they would include the turn, and the point would stay
    // where it is.
    link->SetTransformMatrix(skin->GetGlobalFromDefaultTake());
    link->SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
    skin->GetMesh()->AddLink(link);
    bone->SetDefaultR({0, 90, 0, 1});

    for (const auto& [name, format] :
         {std::pair("still.obj", KOzaExporter::eObj), std::pair("still.dxf", KOzaExporter::eDxf)}) {
        ASSERT_TRUE(Export(mScene, name, format));
        KString message;
        mExporter.GetMessage(message);
        EXPECT_STREQ(message, "The surface \"Model::Torn\" can't be made of triangles.\n");
        KOzaScene& scene = Import(name);
        EXPECT_EQ(FindDifferences(mScene, scene), "");
        EXPECT_TRUE(Find(scene, "Sheet").GetMesh());
        // Looks at the exported scene, not the imported one: its own mesh now holds the moved
        // point. Turning (1, 0, 0) by 90 degrees about Y gives (0, 0, -1). The second round
        // expects the same, so a point mustn't be turned twice, which would give (-1, 0, 0).
        EXPECT_EQ(skin->GetMesh()->GetControlPoints()[1], KOzaVector4(0, 0, -1, 1));
    }
}

TEST_F(GeometryWritersTest, AFailureLeavesTheOldFiles) {
    AddBodies({MakeMaterial("red", 1, 0, 0)});
    const struct {
        const char* Name;
        KOzaExporter::EFileFormat Format;
    } cases[] = {{"scene.obj", KOzaExporter::eObj}, {"scene.dxf", KOzaExporter::eDxf}};
    for (const auto& [name, format] : cases) {
        WriteFile(name, "old");
        WriteFile("scene.mtl", "old");
        // Options of another format's type must be refused before the existing file is touched.
        KStreamOptionsOza unfit;
        EXPECT_FALSE(Export(mScene, name, format, &unfit));
        EXPECT_STREQ(mExporter.GetLastErrorString(), "Stream options not set");
        EXPECT_EQ(ReadFile(name), "old");

        ASSERT_TRUE(Export(mScene, std::string("whole") + name, format));
        const std::string whole = ReadFile(std::string("whole") + name);
        // Ends the writing at many different places, from the very first byte on. Each time, the
        // export has to fail and the files from before have to stay. The disk object lives for one
        // round, so the export after the loop has room again.
        for (std::size_t size = 0; size < whole.size(); size += 97) {
            const FullDisk disk(size);
            EXPECT_FALSE(Export(mScene, name, format)) << size;
        }
        EXPECT_EQ(ReadFile(name) + ReadFile("scene.mtl"), "oldold");
        EXPECT_TRUE(Export(mScene, name, format));
        // The OBJ file names its material file, and "scene.mtl" is 5 characters shorter than
        // "wholescene.mtl". The DXF file doesn't mention its own name, so there the sizes are
        // equal.
        EXPECT_EQ(ReadFile(name).size(), whole.size() - (format == KOzaExporter::eObj ? 5 : 0));
    }

    // Materials that can't be saved are no success.
    std::filesystem::permissions(GetPath("scene.mtl"), std::filesystem::perms::owner_read);
    EXPECT_FALSE(Export(mScene, "scene.obj", KOzaExporter::eObj));
}

} // namespace
} // namespace ozaplugins_200602
