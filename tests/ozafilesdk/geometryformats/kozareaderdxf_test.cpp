/*
 * Feeds small DXF drawings to the importer and compares the scene that comes out. Drawings are
 * written as comma-separated pairs: MakePairs turns them into the line format, MakeSection and
 * MakeDrawing put the section frame around them, and Read imports the result with the options of
 * the fixture. Those options live as long as one test, so a setting such as welding stays on or
 * off until the test changes it again. The cases cover sides of faces, welding, polylines, layer
 * colours, nested blocks and files that are cut off.
 */
#include "ozafilesdk/geometryformats/kozareaderdxf.h"

#include "ozafilesdk/io/kstreamoptionsdxf.h"
#include "tests/ozafilesdk/geometryformats/geometryfilefixture.h"

#include <gmock/gmock.h>

#include <sstream>

namespace ozaplugins_200602 {
namespace {

/// Makes lines of "0 LAYER, 2 two words, 62 5": pairs with a comma between them.
std::string MakePairs(const std::string& text) {
    // "2 two words" becomes the lines "2" and "two words": the code ends at the first blank,
    // std::ws skips what separates them, and getline keeps further blanks in the value.
    std::istringstream pairs(text);
    std::string lines;
    for (std::string pair; std::getline(pairs, pair, ',');) {
        std::istringstream words(pair);
        std::string code, value;
        words >> code >> std::ws;
        std::getline(words, value);
        lines += code + "\n" + value + "\n";
    }
    return lines;
}

// The content brings no comma at its start or end, as both are added here; two in a row would give
// a pair of empty lines.
std::string MakeSection(const std::string& name, const std::string& content) {
    return MakePairs("0 SECTION,2 " + name + "," + content + ",0 ENDSEC");
}
std::string MakeDrawing(const std::string& entities) {
    return MakeSection("ENTITIES", entities) + MakePairs("0 EOF");
}

// Corners (0, 0), (1, 0), (1, 1), (0, 1). The triangle below uses the first, third and fourth of
// them, so welded it reads "0 2 3".
const std::string kSquare = "0 3DFACE,8 Wall,10 0,20 0,30 0,11 1,21 0,31 0,12 1,22 1,32 0,13 0,23 1,33 0";
const std::string kTriangle = "0 3DFACE,8 Wall,62 3,10 0,20 0,11 1,21 1,12 0,22 1";
// A comment pair ahead of the first section. It is all that tells an own drawing from a foreign
// one in these tests.
const std::string kOurs = MakePairs("999 Quorbel Dxf writer for OZA");

class ReaderDxfTest : public GeometryFileTest {
protected:
    // The names and child counts expected below leave no room for an extra node above those of the
    // drawing.
    ReaderDxfTest() { mOptions.SetCreateRootNode(false); }

    // The derivation is set anew in each call, so leaving it out goes back to layers; all other
    // options stay as the test left them.
    KOzaScene& Read(const std::string& text,
                    KStreamOptionsDxf::EObjectDerivation derivation = KStreamOptionsDxf::eByLayer) {
        mOptions.SetObjectDerivation(derivation);
        return ImportText("drawing.dxf", text, &mOptions);
    }
    // Gives the translation of the node itself, without its parents; for nested nodes the tests
    // ask for the global matrix instead.
    static KOzaVector4 GetPlace(KOzaScene& scene, const char* name) {
        KOzaVector4 T;
        return Find(scene, name).GetDefaultT(T);
    }

    KStreamOptionsDxf mOptions;
};

TEST_F(ReaderDxfTest, ReadsFilesOfOtherPrograms) {
    // The path is relative to the working directory, so the tests have to run where
    // geometryformats/samples can be found.
    KOzaScene& scene = Import(std::filesystem::absolute("geometryformats/samples/polymesh.dxf"));
    const KOzaMesh& mesh = FindMesh(scene, "0");
    EXPECT_EQ(mesh.GetPolygonCount(), 171);
    EXPECT_EQ(mesh.GetMaterialIndices()[170], 0);
    EXPECT_EQ(mesh.GM(0)->GetDiffuse(), KOzaColor(1, 0, 0, 1));
}

TEST_F(ReaderDxfTest, FacesKeepTheirSide) {
    // Our own files have all corners in reverse order.
    KOzaMesh& foreign = FindMesh(Read(MakeDrawing(kSquare)), "Wall");
    // Up is z in the file and y in the scene: (x, y, z) becomes (x, z, -y). The third corner (1,
    // 1, 0) thus arrives at (1, 0, -1).
    EXPECT_EQ(GetPolygons(foreign), "0 1 2 3");
    EXPECT_EQ(foreign.GetControlPoints()[2], KOzaVector4(1, 0, -1, 1));
    KOzaMesh& own = FindMesh(Read(kOurs + MakeDrawing(kSquare), KStreamOptionsDxf::eByEntity), "3DFACE");
    EXPECT_EQ(GetPolygons(own), "0 1 2 3");
    // The order is turned round here: the first point is the file's fourth corner, (0, 1, 0), and
    // the last is its first.
    EXPECT_EQ(own.GetControlPoints()[0], KOzaVector4(0, 0, -1, 1));
    EXPECT_EQ(own.GetControlPoints()[3], KOzaVector4(0, 0, 0, 1));

    // Three points, (0, 0), (1, 0) and (0, 1), in records flagged 192. The records flagged 128
    // that follow hold corners in 71 to 74, which count from 1.
    const std::string points = "0 POLYLINE,8 L,66 1,70 64,0 VERTEX,10 0,70 192,0 VERTEX,10 1,70 192,"
                               "0 VERTEX,20 1,70 192,";
    // A minus before a corner doesn't change which point is meant. In the last row only the first
    // face survives: the others have two corners, the same point as 1 and -1, a point 4 of three,
    // and a number too large for an int. That row has no SEQEND either, so the end of the section
    // must close the polyline.
    const struct {
        const char* Faces;
        const char* Polygons;
    } cases[] = {
        {"0 VERTEX,70 128,71 -1,72 2,73 3,0 SEQEND", "0 1 2"},
        {"0 VERTEX,70 128,71 1,72 2,73 3,0 VERTEX,70 128,71 1,72 2,73 3,74 1,0 SEQEND", "0 1 2, 0 1 2 0"},
        // Too few corners, corners twice, and corners that don't exist.
        {"0 VERTEX,70 128,71 1,72 2,73 3,0 VERTEX,70 128,71 1,72 2,0 VERTEX,70 128,71 1,72 -1,73 2,"
         "0 VERTEX,70 128,71 1,72 2,73 4,0 VERTEX,70 128,71 1,72 2,73 -99999999999",
         "0 1 2"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(GetPolygons(FindMesh(Read(MakeDrawing(points + row.Faces)), "L")), row.Polygons)
            << row.Faces;
}

TEST_F(ReaderDxfTest, WeldsEqualCorners) {
    const std::string faces = kSquare + "," + kTriangle;
    EXPECT_EQ(GetPolygons(FindMesh(Read(MakeDrawing(faces)), "Wall")), "0 1 2 3, 0 2 3");
    // Without welding the triangle brings three points of its own, 4 to 6, though they equal 0, 2
    // and 3.
    mOptions.SetWeldVertices(false);
    EXPECT_EQ(GetPolygons(FindMesh(Read(MakeDrawing(faces)), "Wall")), "0 1 2 3, 4 5 6");

    // On both sides of a cell's border, and a little too far away.
    mOptions.SetWeldVertices(true);
    // Offsets of 0.0000004 still weld: the first corner becomes point 0, though its x lies below
    // zero, and the second becomes point 2. The third is 0.000002 away from point 3 and becomes
    // the new point 4.
    const std::string near = "0 3DFACE,8 Wall,10 -0.0000004,20 0.0000004,11 1,21 0.9999996,12 0.000002,22 1";
    EXPECT_EQ(GetPolygons(FindMesh(Read(MakeDrawing(faces + "," + near)), "Wall")), "0 1 2 3, 0 2 3, 0 2 4");
}

TEST_F(ReaderDxfTest, MissingFourthCornersMakeTriangles) {
    // The fourth corner is absent, equal to the third, or equal to the first.
    for (const char* fourth : {"", ",13 1,23 1", ",13 0,23 0"}) {
        const std::string face = "0 3DFACE,8 L,10 0,20 0,11 1,21 0,12 1,22 1" + std::string(fourth);
        EXPECT_EQ(GetPolygons(FindMesh(Read(MakeDrawing(face)), "L")), "0 1 2") << fourth;
    }
    // Two of the three corners are (1, 0), as a missing y counts as 0. No face is left, and so the
    // layer gets no node.
    EXPECT_EQ(GetNames(Read(MakeDrawing("0 3DFACE,8 L,10 1,11 1,12 2,22 1"))), "");
}

TEST_F(ReaderDxfTest, MeshesCloseInBothDirections) {
    std::string points;
    for (int i = 0; i < 20; ++i)
        points += ",0 VERTEX,70 64,10 " + std::to_string(i / 4) + ",20 " + std::to_string(i % 4);
    // The points form 5 rows of 4. The square keeps a face in the drawing when the polyline gives
    // none; L may then be missing, which counts as 0.
    const auto getCount = [&](const std::string& header) {
        KOzaScene& scene = Read(MakeDrawing("0 POLYLINE,8 L," + header + points + ",0 SEQEND," + kSquare));
        const KOzaNode* node = scene.GetRootNode()->FindChild("L");
        return node ? node->GetMesh()->GetPolygonCount() : 0;
    };
    // Open in both directions gives 4 * 3 = 12 faces, closed along the rows 5 * 3 = 15, closed
    // both ways 5 * 4 = 20.
    EXPECT_EQ(getCount("70 16,71 5,72 4"), 12);
    EXPECT_EQ(getCount("70 17,71 5,72 4"), 15);
    EXPECT_EQ(getCount("70 49,71 5,72 4"), 20);
    // Lines have no surface, and sizes may be anything.
    EXPECT_EQ(getCount("70 8"), 0);
    // A grid of 5 by 5 needs 25 points, and only 20 are there.
    EXPECT_EQ(getCount("70 16,71 5,72 5"), 0);
    // The product of these sizes is 4 * 10^18, far beyond an int, so the check against the number
    // of points must not overflow.
    EXPECT_EQ(getCount("70 49,71 2000000000,72 2000000000"), 0);

    // Four control points come first, then the 2 by 3 points of the smoothed surface, flagged 72.
    // Only the latter count: they are numbered from 0 and give 1 * 2 faces.
    KOzaScene& smoothed = Read(MakeDrawing(
        "0 POLYLINE,8 L,70 20,71 4,72 1,73 2,74 3" + points.substr(0, points.find(",0 VERTEX,70 64,10 1")) +
        ",0 VERTEX,70 72,0 VERTEX,70 72,10 1,0 VERTEX,70 72,10 2,"
        "0 VERTEX,70 72,20 1,0 VERTEX,70 72,10 1,20 1,0 VERTEX,70 72,10 2,20 1,"
        "0 SEQEND"));
    EXPECT_EQ(GetPolygons(FindMesh(smoothed, "L")), "0 3 4 1, 1 4 5 2");
}

TEST_F(ReaderDxfTest, LayersGiveColoursAndNodes) {
    // The first table has an entry named LAYER, which must not be taken for the layer table. The
    // negative colour of A hides the layer but still means colour 5; that of c is the smallest
    // int, which has no positive counterpart.
    const std::string layers = MakeSection(
        "TABLES", "0 TABLE,2 LTYPE,0 LTYPE,2 LAYER,0 ENDTAB,0 TABLE,2 LAYER,70 3,0 LAYER,2 b,62 5,"
                  "0 LAYER,2 A,62 -5,0 LAYER,2 c,62 -2147483648,0 ENDTAB");
    const std::string face = ",10 0,11 1,12 1,22 1,";
    KOzaScene& scene =
        Read(layers +
             MakeDrawing("0 3DFACE,8 b" + face + "0 3DFACE,8 A" + face + "0 3DFACE,8 c d,62 7" + face +
                         "0 3DFACE,8 b,62 1" + face + "0 3DFACE,8 b,62 256" + face + "0 3DFACE,8 b,62 257" +
                         face + "0 3DFACE,8 c e,62 -3" + face + "0 3DFACE,8 c" + face + "0 LINE"));
    // "c d" and "c e" end at the blank and share the node c. The LINE adds nothing.
    EXPECT_EQ(GetNames(scene), "A b c");
    EXPECT_FALSE(Find(scene, "A").GetVisibility());
    EXPECT_TRUE(Find(scene, "b").GetVisibility());

    // Blue from the layer, red, blue again, and a number that is no colour.
    const KOzaMesh& mesh = FindMesh(scene, "b");
    // In order: no colour of its own, 1, 256 and 257. 256 refers back to the layer.
    const int materials[] = {0, 1, 0, -1};
    EXPECT_TRUE(std::equal(materials, std::end(materials), mesh.GetMaterialIndices()));
    EXPECT_EQ(mesh.GM(0)->GetDiffuse(), KOzaColor(0, 0, 1, 1));
    // Equal colours share one material object, even between meshes.
    EXPECT_EQ(mesh.GM(0), FindMesh(scene, "A").GM(0));
    // The second face of c has the colour -3, the third relies on that of the layer; neither gives
    // a material.
    EXPECT_EQ(FindMesh(scene, "c").GetMaterialIndices()[1], -1);
    EXPECT_EQ(FindMesh(scene, "c").GetMaterialIndices()[2], -1);
}

TEST_F(ReaderDxfTest, BlocksStandOnTheirBasePoints) {
    // The base point (1, 2, 3) is what the block is held by, so it is subtracted wherever the
    // block is inserted.
    const std::string door = "0 BLOCK,8 0,2 Door left,10 1,20 2,30 3," + kSquare + ",0 ENDBLK,8 0,";
    const std::string blocks =
        MakeSection("BLOCKS", door +
                                  "0 BLOCK,2 Door right,0 LINE,0 INSERT,2 Door left,10 5,0 ENDBLK,"
                                  "0 BLOCK,2 Loop," +
                                  kTriangle + ",0 INSERT,2 Loop,0 ENDBLK");
    // Door right is stretched by 2 in x and turned by 90 degrees. Loop shows itself, and None
    // doesn't exist; neither adds a node beyond the first Loop.
    const std::string inserts = "0 INSERT,2 Door left,10 10,0 INSERT,2 Door right,41 2,42 1,43 0,50 90,"
                                "0 INSERT,2 Loop,0 INSERT,2 None," +
                                kTriangle;
    // Indexed by the derivation, so the order has to match the values of the enum.
    const std::string names[] = {"Door Door1 Door2 Loop Wall", "Door Door1 Door2 Loop 3DFACE",
                                 "Door Door1 Door2 Loop ENTITIES"};
    for (const auto derivation :
         {KStreamOptionsDxf::eByLayer, KStreamOptionsDxf::eByEntity, KStreamOptionsDxf::eByBlock}) {
        // An insert may come before the block it names, and the result must not depend on that.
        for (const bool comeFirst : {true, false}) {
            const std::string entities = MakeSection("ENTITIES", inserts);
            KOzaScene& scene =
                Read((comeFirst ? blocks + entities : entities + blocks) + MakePairs("0 EOF"), derivation);
            EXPECT_EQ(GetNames(scene), names[derivation]);
            // Inserted at (10, 0, 0) less the base point: (9, -2, -3), which is (9, -3, 2) with y
            // up.
            EXPECT_EQ(GetPlace(scene, "Door"), KOzaVector4(9, -3, 2, 0));

            // x = 4 of the inner insert, doubled, and turned from x to y; y = -2 turned to x = 2.
            const KOzaVector4 corner = Find(scene, "Door2").GetGlobalFromDefaultTake().GetT();
            // The height stays -3 although the insert says 43 0: a scale of zero must not flatten
            // the block.
            EXPECT_EQ(corner, KOzaVector4(2, -3, -8, 0));
        }
    }
}

TEST_F(ReaderDxfTest, BlocksThatMultiplyAreRefused) {
    // Each block shows the one before it twice, so b19 would hold 2^19 = 524288 squares from a few
    // lines of text.
    std::string blocks = "0 BLOCK,2 b0," + kSquare + ",0 ENDBLK";
    for (int i = 1; i < 20; ++i)
        blocks += ",0 BLOCK,2 b" + std::to_string(i) + ",0 INSERT,2 b" + std::to_string(i - 1) +
                  ",0 INSERT,2 b" + std::to_string(i - 1) + ",0 ENDBLK";
    const std::string reason =
        Refuse("drawing.dxf", MakeSection("BLOCKS", blocks) + MakeDrawing("0 INSERT,2 b19"));
    EXPECT_THAT(reason, testing::EndsWith(": Blocks show each other too often"));

    // Symbols of lines make no nodes, and drawings have many.
    const auto repeat = [](int count, const std::string& insert) {
        std::string inserts;
        while (count-- > 0)
            inserts += insert;
        return inserts;
    };
    // 400 rows of 400 symbols are 160000 inserts, yet only the plan and its rows become nodes:
    // 401. The limit must therefore not count inserts that show no faces.
    const std::string symbols = "0 BLOCK,2 flat,0 LINE,0 ENDBLK,0 BLOCK,2 row" +
                                repeat(400, ",0 INSERT,2 flat") + ",0 ENDBLK,0 BLOCK,2 plan" +
                                repeat(400, ",0 INSERT,2 row") + ",0 ENDBLK";
    KOzaScene& plan = Read(MakeSection("BLOCKS", symbols) + MakeDrawing("0 INSERT,2 plan"));
    EXPECT_EQ(plan.GetRootNode()->GetChildCount(true), 401);

    // A long chain is no harm.
    blocks = "0 BLOCK,2 b0," + kSquare + ",0 ENDBLK";
    // Each block shows just one other, so 5000 blocks give 5000 nodes, nested as deeply. Neither
    // reading nor counting may run out of stack.
    for (int i = 1; i < 5000; ++i)
        blocks += ",0 BLOCK,2 b" + std::to_string(i) + ",0 INSERT,2 b" + std::to_string(i - 1) + ",0 ENDBLK";
    KOzaScene& scene = Read(MakeSection("BLOCKS", blocks) + MakeDrawing("0 INSERT,2 b4999"));
    EXPECT_EQ(scene.GetRootNode()->GetChildCount(true), 5000);
}

TEST_F(ReaderDxfTest, TellsWhereAFileEndsTooEarly) {
    const std::string drawing = MakeDrawing(kTriangle);
    EXPECT_EQ(Refuse("drawing.dxf", ""), ", line 0: The file ends before its entities");
    KOzaScene& scene = *mManager->CreateKOzaScene();
    for (std::size_t size = 0; size < drawing.size(); ++size) {
        WriteFile("cut.dxf", drawing.substr(0, size));
        mImporter.Initialize(GetPath("cut.dxf").c_str());
        // The 7 is the length of "ENDSEC\n". From there on the entities are complete, and the EOF
        // pair may be missing.
        const bool isWhole = size >= drawing.find("ENDSEC\n") + 7;
        EXPECT_EQ(mImporter.Import(scene), isWhole) << size;
    }
    // An empty drawing is no error, unlike an empty file.
    EXPECT_EQ(GetNames(Read(MakePairs("0 EOF"))), "");

    // A value of any length.
    const std::string comment = MakePairs("999 " + std::string(3000, 'x'));
    EXPECT_EQ(GetNames(Read(comment + drawing)), "Wall");
}

} // namespace
} // namespace ozaplugins_200602
