/*
 * Imports short OBJ texts, some with an MTL file beside them, and checks meshes, materials,
 * textures, surfaces and error messages. ReadMesh returns the mesh of a text without groups;
 * ReadMaterial builds on it and shows one material on one face. Material files and images have to
 * be written before the text that names them is imported. Most tests put their statements behind
 * the four vertices of kSquare.
 */
#include "ozafilesdk/geometryformats/kozareaderobj.h"

#include "ozafilesdk/geometry/kozanurb.h"
#include "tests/ozafilesdk/geometryformats/geometryfilefixture.h"

namespace ozaplugins_200602 {
namespace {

// Worked out once, before the tests start, from the working directory of that moment. The slash at
// the end lets file names be appended.
const std::string kSamples = std::filesystem::absolute("geometryformats/samples/");
const std::string kSquare = "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\n";

class ReaderObjTest : public GeometryFileTest {
protected:
    /// The only mesh of a file without groups.
    KOzaMesh& ReadMesh(const std::string& text) { return FindMesh(ImportText("mesh.obj", text), "default"); }
    // Writes mesh.mtl anew in each call. The only face uses the material, so it is number 0 of the
    // mesh.
    KOzaMaterial& ReadMaterial(const std::string& name, const std::string& statements) {
        WriteFile("mesh.mtl", "newmtl " + name + "\n" + statements);
        return *ReadMesh("mtllib mesh.mtl\nusemtl " + name + "\n" + kSquare + "f 1 2 3").GM(0);
    }
};

TEST_F(ReaderObjTest, ReadsFilesOfOtherPrograms) {
    KOzaMesh& box = FindMesh(Import(kSamples + "box.obj"), "default");
    EXPECT_EQ(box.GetPolygonCount(), 6);
    EXPECT_EQ(box.GetPolygonSize(5), 4);
    EXPECT_EQ(box.GMC(), 2);
    // Two of the six faces show the second material.
    EXPECT_EQ(std::count(box.GetMaterialIndices(), box.GetMaterialIndices() + 6, 1), 2);
    EXPECT_EQ(box.GetControlPointsCount(), 24);
    EXPECT_FLOAT_EQ(static_cast<float>(box.GM(0)->GetDiffuse().mRed), 0.8f);

    // The last face has no line end, and its image is not there.
    KOzaMesh& fuze = FindMesh(Import(kSamples + "fuze.obj"), "default");
    EXPECT_EQ(fuze.GetPolygonCount(), 1000);
    EXPECT_EQ(fuze.GetTextureUVCount(), 664);
    EXPECT_STREQ(fuze.GT(0)->GetFileName(), "fuze uv.jpg");
}

TEST_F(ReaderObjTest, FindsTheCornersOfFaces) {
    // Negative corners count back from the latest vertex, so -4 is the first of four. A corner
    // that doesn't exist is dropped from its face: "1 2 3 9 -9 4" keeps four. Where fewer than
    // three are left, as in "1 2 77", the whole face goes. Line ends behind a backslash, lines and
    // comments don't disturb the faces.
    const struct {
        const char* Faces;
        const char* Polygons;
    } cases[] = {
        {"f 1 2 3", "0 1 2"},
        {"f -4 -3 -2 -1", "0 1 2 3"},
        {"f 1 2 \\\n 3\\\n\t4  \r\n", "0 1 2 3"},
        {"f 1//1 2//1 3//1\nvt 0 0\nf 1/1/1 3/1/1 4/1/1", "0 1 2, 0 2 3"},
        {"f 1 2 3 9 -9 4", "0 1 2 3"},
        {"f 1 2 3\nf 0 1 2\nf 1 x 2\nf 1 2\nf 1 2 77", "0 1 2"},
        {"l 1 2\nf 1 2 3 # a corner", "0 1 2"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(GetPolygons(ReadMesh(kSquare + "vn 0 0 1\n" + row.Faces)), row.Polygons) << row.Faces;

    // What has no face is no group.
    KOzaScene& scene =
        ImportText("groups.obj", kSquare + "g b\nf 1 2 3\ng left arm\nf 1 2 3\ng Body\nf 1 2 3\n"
                                           "g BODY\nf 1 2 4\ng none\nf 1 2\ng\nf 1 2 3\n");
    // Blanks in a name become underscores, and a "g" without a name leads back to the default
    // group. "none" has only a face of two corners and is left out.
    EXPECT_EQ(GetNames(scene), "groups_root b Body default left_arm");
    // Body and BODY differ only in case and are one group with a face from each.
    EXPECT_EQ(FindMesh(scene, "Body").GetPolygonCount(), 2);
}

TEST_F(ReaderObjTest, CornersThatLookTheSameShareAPoint) {
    const std::string normals = "vn 0 0 1\nvn 1 0 0\nvn 0 0 1\nvn -0 0 1\n";
    // Corners share a point if vertex and normal are equal, and normals compare by value: 1, 3 and
    // 4 are the same, even with -0. Without normals a face keeps its corners to itself, 2 * 3 = 6,
    // unless both faces are in a smoothing group.
    const struct {
        const char* Statements;
        int Points;
    } cases[] = {
        {"f 1//1 2//1 3//1\nf 1//1 3//1 4//1", 4},
        {"f 1//1 2//1 3//1\nf 1//2 3//1 4//1", 5},
        {"f 1//1 2//1 3//1\nf 1//3 3//4 4//1", 4},
        {"f 1 2 3\nf 1 3 4", 6},
        {"s 1\nf 1 2 3\nf 1 3 4", 4},
        {"s 1\nf 1 2 3\ns off\nf 1 3 4", 6},
    };
    for (const auto& row : cases)
        EXPECT_EQ(ReadMesh(kSquare + normals + row.Statements).GetControlPointsCount(), row.Points)
            << row.Statements;
}

TEST_F(ReaderObjTest, ComputesTheNormalsThatAreMissing) {
    // The first corners lie in line, or turn inwards.
    for (const char* points :
         {"v 0 0 0\nv 1 0 0\nv 2 0 0\nv 0 2 0\n", "v 0 4 0\nv 1 1 0\nv 4 0 0\nv 9 9 0\n"})
        EXPECT_EQ(ReadMesh(points + std::string("f 1 2 3 4")).GetNormals()[1], KOzaVector4(0, 0, 1, 0))
            << points;

    // Two sides of a roof: smoothed, the ridge points up; a corner with a normal keeps it.
    const std::string roof = "v 0 0 0\nv 0 0 1\nv 1 1 1\nv 1 1 0\nv 2 0 1\nv 2 0 0\nvn 1 0 0\n";
    // The sides have the directions (-1, 1, 0) and (1, 1, 0), whose sum points along y. Vertices 3
    // and 4 are shared, hence 6 points for 8 corners.
    KOzaMesh& mesh = ReadMesh(roof + "s 1\nf 1//1 2 3 4\nf 4 3 5 6");
    EXPECT_EQ(mesh.GetNormals()[0], KOzaVector4(1, 0, 0, 0));
    EXPECT_EQ(mesh.GetNormals()[3], KOzaVector4(0, 1, 0, 0));
    EXPECT_EQ(mesh.GetControlPointsCount(), 6);
}

TEST_F(ReaderObjTest, TakesMaterialsFromMtlFiles) {
    const KOzaMaterial& shiny =
        ReadMaterial("shiny", "Ns 50\nKa 0.25 0 0\nKd 1 0.5 0\nKs 0 0 0.75\nillum 2\nd 1\nTr 0");
    EXPECT_EQ(shiny.GetShininess(), 0.5);
    EXPECT_EQ(shiny.GetAmbient().mRed, 0.25);
    EXPECT_EQ(shiny.GetDiffuse().mGreen, 0.5);
    EXPECT_EQ(shiny.GetSpecular().mBlue, 0.75);
    EXPECT_EQ(shiny.GetOpacity(), 1);
    // The exponent of 50, which gives 0.5 above, counts for nothing under illum 1.
    EXPECT_EQ(ReadMaterial("dull", "Ns 50\nillum 1").GetShininess(), 0);
    // Alone, Tr is read as opacity. Where d is given too, d decides, whichever comes first: see
    // the 1 above and the 0.3 below.
    EXPECT_FLOAT_EQ(static_cast<float>(ReadMaterial("glass", "Tr 0.3").GetOpacity()), 0.3f);
    EXPECT_FLOAT_EQ(static_cast<float>(ReadMaterial("mist", "Tr 0.7\nd 0.3").GetOpacity()), 0.3f);

    // Names may have blanks, and faces without a material show none.
    WriteFile("my oak.mtl",
              "newmtl red shiny oak\nKd 1 0 0\nnewmtl red shiny tin\nKd 0 1 0\nnewmtl blue\nKd 0 0 1");
    KOzaMesh& mesh = ReadMesh("mtllib my oak.mtl\n" + kSquare +
                              "f 1 2 3\nusemtl red shiny tin\nf 1 2 4\nusemtl red shiny oak\nf 1 2 3\n"
                              "usemtl blue (copy)\nf 1 2 3\nusemtl gone\nf 1 2 3");
    // Numbers follow the first use in the mesh, not the order in the library. The two red names
    // differ only in their last word, so the whole name has to be compared; "blue (copy)" still
    // finds blue. "gone" gets a number as well, and a message.
    const int expected[] = {-1, 0, 1, 2, 3};
    EXPECT_TRUE(std::equal(expected, std::end(expected), mesh.GetMaterialIndices()));
    EXPECT_EQ(mesh.GM(0)->GetDiffuse().mGreen, 1);
    EXPECT_EQ(mesh.GM(2)->GetDiffuse().mBlue, 1);
    KString message;
    mImporter.GetMessage(message);
    EXPECT_STREQ(message, "Unable to read material \"gone\" in .mtl file\n");

    // This one opens, and can't be read.
    ReadMesh("mtllib /proc/self/mem\n" + kSquare + "f 1 2 3");
    mImporter.GetMessage(message);
    EXPECT_STREQ(message, "Unable to load material library\n");
}

TEST_F(ReaderObjTest, FindsImagesBesideTheFile) {
    std::filesystem::create_directory(GetPath("textures"));
    WriteFile("textures/old wood.png", "wood");
    // The options before the file name take different numbers of values, and the name itself has a
    // blank and a backslash.
    WriteFile("mesh.mtl", "newmtl plain\nnewmtl wood\nmap_Kd -s 2 2 1 -clamp on textures\\old wood.png\n");
    KOzaMesh& mesh = ReadMesh("mtllib mesh.mtl\nvt 0 0\nvt 1 0.5\n" + kSquare +
                              "f 1/1 2/2 3/1\nusemtl wood\nf 1/1 2/2 3/1\nf 1 2 3\nusemtl plain\nf 1 2 3");
    EXPECT_EQ(mesh.GT(1)->GetFileName(), GetPath("textures/old wood.png"));

    // Coordinates count from the first image on; what has none hides that of others.
    EXPECT_STREQ(mesh.GT(0)->GetNameWithoutNameSpacePrefix(), "_empty_");
    EXPECT_EQ(mesh.GT(0)->GetDefaultAlpha(), 0);
    // The face before any usemtl and the plain one show the empty texture, the two of wood its
    // image.
    const int textures[] = {0, 1, 1, 0};
    EXPECT_TRUE(std::equal(textures, std::end(textures), mesh.GetTextureIndices()));
    // This face does have coordinates in the file, but stands before the first image.
    EXPECT_EQ(mesh.GetTextureUVIndex(0, 1), -1);
    EXPECT_EQ(mesh.GetTextureUV()[mesh.GetTextureUVIndex(1, 1)], KOzaVector2(1, 0.5));
    // Wood, but written without coordinates.
    EXPECT_EQ(mesh.GetTextureUVIndex(2, 1), -1);
}

TEST_F(ReaderObjTest, RationalSplinesBecomeSurfaces) {
    std::string vertices;
    for (int i = 0; i < 8; ++i)
        vertices += "v " + std::to_string(i % 4) + " " + std::to_string(i / 4) + " 0 2\n";
    // Three cubic spans of data would need more points: with degree 3 and eight knots the four
    // points of a row make one piece.
    const std::string head =
        "deg 3 1\nsurf 0 1 0 1 1 2 3 4 5 6 7 8\nparm u 0 0 0 0 1 1 1 1\nparm v 0 0 1 1\nend\n";
    KOzaScene& scene =
        ImportText("surface.obj", vertices + "cstype bspline\n" + head + "cstype rat bspline\n" + head +
                                      "deg 3 2\nsurf 0 1 0 1 1 2 3 4 5 6 7 8\nparm u 0 0 0 0 1 1 1 1\nend\n"
                                      "curv 0 1 1 2\nparm u 0 1\nend\nf 1 2 6 5\n");
    // One surface arrives, the rational one with both knot lists; default1 is the mesh of the
    // face.
    EXPECT_EQ(GetNames(scene), "default surface_root default1");
    const KOzaNurb* nurb = Find(scene, "default").GetNurb();
    ASSERT_TRUE(nurb);
    // The directions change places: the file's u, with degree 3 and four points, is V here, so V
    // has order 4 and U has two points.
    EXPECT_EQ(nurb->GetUCount(), 2);
    EXPECT_EQ(nurb->GetVOrder(), 4);
    EXPECT_EQ(nurb->GetControlPoints()[1 + 2 * 3], KOzaVector4(3, 1, 0, 2));
    EXPECT_EQ(nurb->GetControlPoints()[0][3], 2);
    EXPECT_EQ(nurb->GetVKnotVector()[4], 1);
}

TEST_F(ReaderObjTest, TellsWhyAFileIsRefused) {
    EXPECT_EQ(Refuse("bad.obj", kSquare + "f 1 2 3\nv 1 2\n"), ", line 6: a vertex needs three numbers");
    EXPECT_EQ(Refuse("bad.obj", "vn 1 2"), ", line 1: a normal needs three numbers");
    EXPECT_EQ(Refuse("bad.obj", "vt"), ", line 1: a texture coordinate needs a number");
    EXPECT_EQ(Refuse("bad.obj", "surf 0 1 0 1 1 2 3 4"), ", line 1: a surface needs a curve type before it");

    // The same importer reads on, and a file twice.
    ImportText("good.obj", kSquare + "f 1 2 3");
    // Imports again without a new Initialize. Three points mean that nothing is left over from the
    // first time.
    EXPECT_TRUE(mImporter.Import(mScene));
    EXPECT_EQ(FindMesh(mScene, "default").GetControlPointsCount(), 3);
    mManager->DestroyKOzaNode(mScene.GetRootNode(), true);
    // A scene without its root node can't take anything, and Import has to say so instead of
    // failing on it.
    EXPECT_FALSE(mImporter.Import(mScene));
}

TEST_F(ReaderObjTest, ManyOfAKindCostNoMoreThanFew) {
    // The tip of a fan, where each face has a normal of its own; materials and lines that nobody knows.
    constexpr int kCount = 20000;
    std::string text = kSquare;
    // No time is measured. Searching all earlier entries in each round would take about 20000 *
    // 20000 / 2 = 200 million steps, which shows as a test that hardly ends. No face is smoothed,
    // so none shares a point.
    for (int i = 0; i < kCount; ++i)
        text += "usemtl m" + std::to_string(i) + "\nf 1 2 3\np" + std::to_string(i) + " 1\n";
    EXPECT_EQ(ReadMesh(text).GetControlPointsCount(), 3 * kCount);
}

} // namespace
} // namespace ozaplugins_200602
