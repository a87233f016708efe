/*
 * Checks what a mesh keeps on its way from a KOza scene into the host: normals, colours and UV
 * sets by corner, and the polygons that are left when some have bad points. AddMesh builds a small
 * mesh in the writer's scene, Fill gives a layer one value per corner, and Import carries the
 * scene over. The values are made from the corner's number, so what the host shows tells which
 * corner it came from.
 */
#include "host/api/miterators.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "tests/plugin/import/roundtripscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class OzaTavoImportMeshTest : public RoundTripScene {
protected:
    /// Two squares side by side, behind an edge that the host leaves out.
    KOzaMesh* AddMesh(const char* name) {
        KOzaMesh* mesh = writer.CreateKOzaMesh();
        mesh->InitControlPoints(6);
        // Two rows of three points: point 4 gets x = 4 % 3 + 0.1 = 1.1 and, by integer division, z
        // = 4 / 3 = 1.
        for (int i = 0; i < 6; ++i)
            mesh->GetControlPoints()[i] = {i % 3 + 0.1, 0, double(i / 3), 1};
        // The edge takes corners 0 and 1, the squares 2 to 5 and 6 to 9. Fill counts on these ten
        // corners, and the first test on the edge coming first.
        for (const std::initializer_list<int> polygon :
             {std::initializer_list<int>{0, 1}, {0, 1, 4, 3}, {1, 2, 5, 4}}) {
            mesh->BeginPolygon(-1, -1, -1);
            for (const int point : polygon)
                mesh->AddPolygon(point, -1);
            mesh->EndPolygon();
        }
        Add(name)->SetNodeAttribute(mesh);
        return mesh;
    }
    /// By corner, each with a value of its own.
    template <typename Element, typename Make> static Element& Fill(KOzaMesh& mesh, int layer, Make make) {
        auto& element = mesh.GetOrCreateLayer(layer)->GetOrCreate<Element>();
        element.mMappingMode = KOzaLayerElement::eByPolygonVertex;
        element.mReferenceMode = KOzaLayerElement::eDirect;
        for (int corner = 0; corner < 10; ++corner)
            element.mDirectArray.Add(make(corner));
        return element;
    }
    static MFnMesh FindMesh(const char* name) { return MFnMesh(FindPath(name)); }

    // U for each corner in turn, or -1 where a corner has no UV. Four corners are read per
    // polygon, so this suits squares only.
    static std::vector<float> ListU(const char* set) {
        const MFnMesh mesh = FindMesh("sheet");
        MFloatArray u, v;
        mesh.getUVs(u, v, set);
        std::vector<float> shown;
        for (int polygon = 0; polygon < mesh.numPolygons(); ++polygon)
            for (int corner = 0, id; corner < 4; ++corner)
                shown.push_back(mesh.getPolygonUVid(polygon, corner, id, set) ? u[unsigned(id)] : -1);
        return shown;
    }
};

} // namespace

TEST_F(OzaTavoImportMeshTest, CornersKeepWhatTheyShowBehindAPolygonThatIsLeftOut) {
    KOzaMesh& mesh = *AddMesh("sheet");
    Fill<KOzaLayerElementNormal>(mesh, 0, [](int corner) { return KOzaVector4(corner, 1, 0, 1); });
    Fill<KOzaLayerElementVertexColor>(mesh, 0, [](int corner) {
        return corner == 9 ? KOzaColor(0, 0, 0, 0) : KOzaColor(corner / 16.0, 0, 0, 1);
    });
    const auto makeUV = [](int corner) { return KOzaVector2(corner, 0); };
    Fill<KOzaLayerElementUV>(mesh, 0, makeUV).mName = "wood";
    // The same once more, another set of that name, and one with a gap.
    Fill<KOzaLayerElementUV>(mesh, 1, makeUV).mName = "wood";
    Fill<KOzaLayerElementUV>(mesh, 2, [](int corner) { return KOzaVector2(corner * 2, 0); }).mName = "wood";
    auto& gap = Fill<KOzaLayerElementUV>(mesh, 3, makeUV);
    gap.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    // Corner 6 points at entry 9 - 6 = 3, whose U is 3. The -1 at corner 3 points at nothing, and
    // the whole first square is then expected without UVs, its corners 2, 4 and 5 included.
    for (int corner = 0; corner < 10; ++corner)
        gap.mIndexArray.Add(corner == 3 ? -1 : 9 - corner);
    ASSERT_FALSE(Import().error());

    const MFnMesh host = FindMesh("sheet");
    ASSERT_EQ(host.numPolygons(), 2);
    EXPECT_TRUE(host.isNormalLocked(0, 0));
    MVectorArray normals;
    host.getNormals(normals);
    MColorArray colors;
    host.getFaceVertexColors(colors);
    // The edge's corners 0 and 1 have no counterpart in the host, so its first corner is number 2
    // of the file.
    int corner = 2;
    for (MItMeshPolygon polygon(FindPath("sheet")); !polygon.isDone(); polygon.next())
        for (int i = 0; i < 4; ++i, ++corner) {
            const MVector& normal = normals[unsigned(polygon.normalIndex(i))];
            // The ratio gives the corner back even if the vector was normalized on the way.
            EXPECT_NEAR(normal.x / normal.y, corner, 1e-5);
            // Sixteenths are exact in a float and can be compared as they are. The all-zero colour
            // of corner 9 has to arrive as -1, a corner without colour.
            EXPECT_EQ(colors[unsigned(corner - 2)].r, corner == 9 ? -1 : float(corner) / 16);
        }

    MStringArray sets;
    host.getUVSetNames(sets);
    // The second "wood" equals the first and adds no set, the doubled one gets a number, and the
    // unnamed one on layer 3 becomes uvSet4.
    EXPECT_THAT(std::vector<MString>(sets.begin(), sets.end()),
                ElementsAre(MString("wood"), MString("wood1"), MString("uvSet4")));
    EXPECT_THAT(ListU("wood"), ElementsAre(2, 3, 4, 5, 6, 7, 8, 9));
    EXPECT_THAT(ListU("wood1"), ElementsAre(4, 6, 8, 10, 12, 14, 16, 18));
    EXPECT_THAT(ListU("uvSet4"), ElementsAre(-1, -1, -1, -1, 3, 2, 1, 0));
}

TEST_F(OzaTavoImportMeshTest, DamagedPolygonsCostNoMoreThanThemselves) {
    KOzaMesh& mesh = *AddMesh("torn");
    for (const std::initializer_list<int> polygon :
         {std::initializer_list<int>{0, 1, 99}, {-1, 2, 3}, {}, {0, 1, 0, 4}, {3, 4, 5}}) {
        mesh.BeginPolygon(-1, -1, -1);
        for (const int point : polygon)
            mesh.AddPolygon(point, -1);
    }
    ASSERT_FALSE(Import().error());
    // The two squares of AddMesh, {0, 1, 0, 4} and {3, 4, 5}. The repeated point costs a warning
    // but not the polygon, while points 99 and -1 and the empty polygon cost theirs.
    EXPECT_EQ(FindMesh("torn").numPolygons(), 4);
    EXPECT_THAT(Read(log),
                HasSubstr("some polygons of mesh Model::torn have the same point more than once."));
}
