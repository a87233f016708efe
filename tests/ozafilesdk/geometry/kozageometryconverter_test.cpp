/*
 * Checks how geometry is turned into triangle meshes, NURBS or meshes with a point for each
 * corner, and what has to survive: normals, layers, shapes, links and shape animation. Inputs are
 * small and built by hand, with values that say where they came from, so a result can be traced
 * back by reading it. Some calls hand back new geometry, while those ending in InPlace put it on
 * the node. For the latter the tests also cover calls that are interrupted, run out of memory or
 * get a surface that cannot be sampled.
 */
#include "ozafilesdk/geometry/kozageometryconverter.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/geometry/kozasurfaceevaluator.h"
#include "ozafilesdk/geometry/kozaweightedmapping.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

#include <cmath>

using namespace ozaplugins_200602;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

class KOzaGeometryConverterTest : public SceneTest {
protected:
    /// A quad and a pentagon that share two points.
    KOzaMesh& CreateMesh() {
        // Point i lies at x = i, so a point that was copied or moved still tells its old number.
        KOzaMesh& mesh = *mManager->CreateKOzaMesh();
        mesh.InitControlPoints(7);
        for (int i = 0; i < 7; ++i)
            mesh.GetControlPoints()[i] = {double(i), 0, 0, 1};
        mesh.BeginPolygon(-1, -1, 3);
        for (const int point : {0, 1, 2, 3})
            mesh.AddPolygon(point, -1);
        // The pentagon has corners 4 to 8 and uses points 1 and 2 again, so corner and point
        // numbers part here: corner 4 is point 1 and corner 8 is point 2.
        mesh.BeginPolygon(-1, -1, 4);
        for (const int point : {1, 4, 5, 6, 2})
            mesh.AddPolygon(point, -1);
        mesh.InitNormals(kCornerCount);
        NumberNormals(mesh);
        return mesh;
    }

    // The shape may have another number of points than the geometry, which one test uses to make a
    // shape that cannot be sampled.
    KOzaShape& AddShape(KOzaGeometry& geometry, const char* name, int pointCount) {
        KOzaShape& shape = *mManager->CreateKOzaShape();
        shape.InitControlPoints(pointCount);
        EXPECT_GE(geometry.AddShape(&shape, name), 0);
        return shape;
    }

    // Puts the index of each normal into x, so a copied normal names the corner it was taken from.
    static void NumberNormals(KOzaGeometryBase& geometry) {
        for (int i = 0; i < geometry.GetNormalsCount(); ++i)
            geometry.GetNormals()[i] = {double(i), 0, 0, 1};
    }

    static KOzaVector4 GetPoint(const KOzaGeometryBase& geometry, int index) {
        return geometry.GetControlPoints()[index];
    }

    static constexpr int kCornerCount = 9;
    KOzaGeometryConverter& mConverter = *mManager->CreateKOzaGeometryConverter();
};

/// The corners that the triangles of the quad and the pentagon are made of, and their control points.
constexpr int kCorners[] = {0, 1, 2, 2, 3, 0, 4, 5, 6, 6, 7, 4, 4, 7, 8};
// These are kCorners looked up in the corner list of CreateMesh: 0 to 3 stay, and 4, 5, 6, 7 and 8
// become 1, 4, 5, 6 and 2.
constexpr int kPoints[] = {0, 1, 2, 2, 3, 0, 1, 4, 5, 5, 6, 1, 1, 6, 2};

std::vector<int> ToVector(const KArrayTemplate<int>& array) { return {array.begin(), array.end()}; }

} // namespace

// Four and five corners give 2 + 3 = 5 triangles with 15 corners. Values per corner have to follow
// kCorners, and values per polygon have to be repeated for each triangle that the polygon gives.
TEST_F(KOzaGeometryConverterTest, TrianglesKeepWhatCornersAndPolygonsHad) {
    KOzaMesh& mesh = CreateMesh();
    KOzaShape& shape = AddShape(mesh, "Smile", 7);
    shape.InitNormals(kCornerCount);
    NumberNormals(shape);

    auto& materials = mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementMaterial>();
    materials.mMappingMode = KOzaLayerElement::eByPolygon;
    materials.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    KOzaLayer& upper = *mesh.GetOrCreateLayer(1);
    auto& textures = upper.GetOrCreate<KOzaLayerElementTexture>();
    textures.mMappingMode = KOzaLayerElement::eByPolygon;
    auto& UVs = upper.GetOrCreate<KOzaLayerElementUV>();
    UVs.mMappingMode = KOzaLayerElement::eByPolygonVertex;
    auto& groups = upper.GetOrCreate<KOzaLayerElementPolygonGroup>();
    groups.mMappingMode = KOzaLayerElement::eByPolygon;
    // Different offsets keep the three lists apart, so a number that lands in the wrong element
    // shows up.
    for (const int polygon : {0, 1}) {
        materials.mIndexArray.Add(polygon + 5);
        textures.mIndexArray.Add(polygon + 7);
        groups.mDirectArray.Add(polygon + 9);
    }
    // Eighths are exact in binary, which allows the comparison with EXPECT_EQ below.
    for (int i = 0; i < kCornerCount; ++i)
        UVs.mDirectArray.Add({i / 8.0, 0.5});

    KOzaMesh& triangles = *mConverter.TriangulateMesh(&mesh);
    ASSERT_EQ(triangles.GetPolygonCount(), 5);
    ASSERT_EQ(triangles.GetPolygonVertexCount(), 15);
    // CreateMesh gave the polygons themselves the groups 3 and 4, which the triangles do not take
    // over. The polygon group element in layer 1 is separate and is kept.
    EXPECT_EQ(triangles.GetPolygonGroup(4), -1);
    EXPECT_EQ(triangles.GetPolygonSize(4), 3);
    ASSERT_EQ(triangles.GetNormalsCount(), 15);
    ASSERT_EQ(triangles.GetShape(0)->GetNormalsCount(), 15);
    const auto& newUVs = *triangles.GetLayer(1)->GetUVs();
    for (int i = 0; i < 15; ++i) {
        EXPECT_EQ(triangles.GetPolygonVertices()[i], kPoints[i]);
        EXPECT_EQ(triangles.GetNormals()[i][0], kCorners[i]);
        EXPECT_EQ(triangles.GetShape(0)->GetNormals()[i][0], kCorners[i]);
        EXPECT_EQ(newUVs.mDirectArray[newUVs.GetDirectIndex(i)][0], kCorners[i] / 8.0);
    }
    // The 15 corners still share the nine old values, so triangles add indices and not copies.
    EXPECT_EQ(newUVs.mDirectArray.GetCount(), kCornerCount);
    EXPECT_THAT(ToVector(triangles.GetLayer(0)->GetMaterials()->mIndexArray), ElementsAre(5, 5, 6, 6, 6));
    EXPECT_THAT(ToVector(triangles.GetLayer(1)->GetTextures()->mIndexArray), ElementsAre(7, 7, 8, 8, 8));
    EXPECT_THAT(ToVector(triangles.GetLayer(1)->GetPolygonGroups()->mDirectArray),
                ElementsAre(9, 9, 10, 10, 10));
}

// Corner numbers must not slip when a polygon gives nothing. The polygons have 2, 0, 3 and 200
// corners, and from three corners on there are two triangles fewer than corners: none, none, 1 and
// 198.
TEST_F(KOzaGeometryConverterTest, PolygonsWithoutAreaGiveNoTriangleAndShiftNothing) {
    KOzaMesh& mesh = *mManager->CreateKOzaMesh();
    mesh.InitControlPoints(4);
    for (const auto& polygon : {std::vector{0, 1}, {}, {1, 2, 1'000'000'000}, std::vector(200, 3)}) {
        mesh.BeginPolygon(-1, -1, -1);
        for (const int point : polygon)
            mesh.AddPolygon(point, -1);
    }
    mesh.InitNormals(mesh.GetPolygonVertexCount());
    NumberNormals(mesh);

    KOzaMesh& triangles = *mConverter.TriangulateMesh(&mesh);
    ASSERT_EQ(triangles.GetPolygonCount(), 1 + 198);
    // The mesh has four points only, but the index is carried over as it is.
    EXPECT_EQ(triangles.GetPolygonVertex(0, 2), 1'000'000'000);
    // The first triangle begins at corner 2, behind the two corners of the polygon that gave none.
    EXPECT_EQ(triangles.GetNormals()[0][0], 2);
    EXPECT_EQ(triangles.GetPolygonVertex(198, 0), 3);
    // The last corner of the result must come from the last polygon, whose corners begin at 2 + 0
    // + 3 = 5.
    EXPECT_GE(triangles.GetNormals()[3 * 199 - 1][0], 5);
}

// Torn has one point where the 2 by 2 patch has four. The NURBS still has both shapes, but
// triangulating drops Torn, and Smile moves from index 1 to 0. Its default value, its channel in
// the take and the extra layer of its curve node have to move with it.
TEST_F(KOzaGeometryConverterTest, ReplacedGeometryKeepsShapeAnimationInAllTakes) {
    KOzaNode& node = *CreateNode("Face");
    KOzaPatch& patch = *mManager->CreateKOzaPatch();
    patch.InitControlPoints(2, KOzaPatch::eLinear, 2, KOzaPatch::eLinear);
    AddShape(patch, "Torn", 1);
    AddShape(patch, "Smile", 4);
    node.SetNodeAttribute(&patch);
    patch.SetDefaultShape(1, 50.0);
    KOzaTakeNode* walk = node.CreateTakeNode("Walk");
    KFCurve* curve = patch.GetShapeChannel(walk, 1);
    curve->KeySetValue(curve->KeyAdd(KTime(0)), 25.0f);
    patch.GetShapeCurveNode(walk, 1)->LayerCreate(2, true)->FCurveGet()->SetValue(3.0f);

    EXPECT_TRUE(mConverter.ConvertPatchToNurbInPlace(&node));
    ASSERT_NE(node.GetNurb(), nullptr);
    EXPECT_EQ(node.GetNurb()->GetShapeCount(), 2);
    EXPECT_EQ(node.GetNurb()->GetDefaultShape(1), 50.0);

    // A shape that lacks points cannot be sampled.
    EXPECT_TRUE(mConverter.TriangulateInPlace(&node));
    // The node holds a mesh by now, and converting it once more must succeed and lose nothing.
    EXPECT_TRUE(mConverter.TriangulateInPlace(&node));
    KOzaMesh* mesh = node.GetMesh();
    ASSERT_NE(mesh, nullptr);
    ASSERT_EQ(mesh->GetShapeCount(), 1);
    EXPECT_STREQ(mesh->GetShapeName(0), "Smile");
    EXPECT_EQ(mesh->GetDefaultShape(0), 50.0);
    double value = 0.0;
    // The node has a property named after the shape. It is read again after SetDefaultShape below,
    // to show that the new mesh is still tied to it.
    node.GetPropertyHandler()->FindPropertyByName("Smile")->AsDoubleBuffer(&value);
    EXPECT_EQ(value, 50.0);
    EXPECT_EQ(mesh->GetShapeChannel(walk, 0)->Evaluate(KTime(0)), 25.0f);
    ASSERT_NE(mesh->GetShapeCurveNode(walk, 0)->LayerGet(2), nullptr);
    EXPECT_EQ(mesh->GetShapeCurveNode(walk, 0)->LayerGet(2)->FCurveGet()->GetValue(), 3.0f);
    mesh->SetDefaultShape(0, 60.0);
    node.GetPropertyHandler()->FindPropertyByName("Smile")->AsDoubleBuffer(&value);
    EXPECT_EQ(value, 60.0);

    node.SetNodeAttribute(nullptr);
    EXPECT_FALSE(mConverter.TriangulateInPlace(&node));
    EXPECT_FALSE(mConverter.TriangulateInPlace(nullptr));
}

// Each action is tried at step 0, 1, 2 and so on, until a run passes in which it did not happen.
// That run has to succeed.
TEST_F(KOzaGeometryConverterTest, WhoeverHearsOfANewGeometryMayEndWhatItIsOn) {
    // The first two take away the node or its geometry, after which the call must answer false.
    // Losing a take leaves both in place, so there it still has to answer true.
    const std::function<void(KOzaNode&)> ends[] = {
        [this](KOzaNode& node) { mManager->DestroyKOzaNode(&node, false); },
        [this](KOzaNode& node) { mManager->DestroyKOzaNodeAttribute(node.GetNodeAttribute()); },
        [](KOzaNode& node) { node.RemoveTakeNode(1); },
    };
    for (const auto& end : ends) {
        bool hasHappened = true;
        for (int step = 0; hasHappened; ++step) {
            // Each step needs a new node, since the action may have destroyed the last one.
            KOzaNode& node = *CreateNode("Face");
            node.CreateTakeNode("Walk");
            KOzaPatch& patch = *mManager->CreateKOzaPatch();
            patch.InitControlPoints(2, KOzaPatch::eLinear, 2, KOzaPatch::eLinear);
            AddShape(patch, "Smile", 4);
            node.SetNodeAttribute(&patch);

            const Interruption interruption(node, step, [&] { end(node); });
            const bool isDone = mConverter.TriangulateInPlace(&node);
            hasHappened = interruption.HasHappened();
            // Comparing addresses works because end is a reference into ends. A run without
            // interruption must come after step 0, or the action was not tried at all. The node is
            // not touched here, as it may be gone.
            EXPECT_TRUE(hasHappened ? isDone == (&end == &ends[2]) : isDone && step > 0) << step;
        }
    }
}

// Allows 128 KiB more with each try, beginning with nothing, until the conversion succeeds. A
// failure must leave the old geometry on the node, and the success must be complete, with both
// shapes and the link.
TEST_F(KOzaGeometryConverterTest, WithoutMemoryTheOldGeometryStays) {
    constexpr int kSize = 40;
    constexpr int kPointCount = (kSize + 1) * (kSize + 1);
    const auto createSheet = [&] {
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(kPointCount);
        for (int i = 0; i < kSize * kSize; ++i) {
            // A row has one point more than it has cells. Cell 41 is column 1 of row 1, so first
            // is 1 * 41 + 1 = 42 and the corners are 42, 43, 84 and 83.
            const int first = i / kSize * (kSize + 1) + i % kSize;
            mesh->BeginPolygon(-1, -1, -1);
            for (const int point : {first, first + 1, first + kSize + 2, first + kSize + 1})
                mesh->AddPolygon(point, -1);
        }
        mesh->InitNormals(4 * kSize * kSize);
        return mesh;
    };
    const auto createSurface = [&] {
        KOzaPatch* patch = mManager->CreateKOzaPatch();
        patch->InitControlPoints(kSize + 1, KOzaPatch::eLinear, kSize + 1, KOzaPatch::eLinear);
        // One step per span gives 41 by 41 samples, as many as there are control points, so the
        // checks at the end hold for both forms.
        patch->SetStep(1, 1);
        return patch;
    };
    const std::function<KOzaGeometry*()> forms[] = {createSheet, createSurface};
    for (const auto& create : forms) {
        KOzaNode& node = *CreateNode("Face");
        node.CreateTakeNode("Walk");
        KOzaGeometry* old = create();
        for (const char* name : {"Smile", "Frown"})
            AddShape(*old, name, kPointCount).InitNormals(4 * kSize * kSize);
        KOzaLink* link = mManager->CreateKOzaLink();
        for (int i = 0; i < kPointCount; ++i)
            link->AddControlPointIndex(i, 1.0);
        old->AddLink(link);
        node.SetNodeAttribute(old);

        // The reserve is held before, so that each try gets further.
        const LimitedMemory memory;
        ASSERT_TRUE(OzaSdkHoldReserve());
        int failures = 0;
        for (std::size_t bytes = 0;; bytes += 1 << 17) {
            LimitedMemory::BytesLeft = bytes;
            const bool isDone = mConverter.TriangulateInPlace(&node);
            // The limit is lifted at once, because the reserve and the checks need memory too.
            LimitedMemory::BytesLeft = SIZE_MAX / 2;
            // A try may have used up the reserve, so it is held again before the next one.
            ASSERT_TRUE(OzaSdkHoldReserve());
            if (isDone)
                break;
            ASSERT_EQ(node.GetGeometry(), old);
            ++failures;
        }
        // Several failures show that memory ran out at different stages and not just at the start.
        EXPECT_GT(failures, 5);
        KOzaMesh& mesh = *node.GetMesh();
        EXPECT_EQ(mesh.GetPolygonCount(), 2 * kSize * kSize);
        ASSERT_EQ(mesh.GetShapeCount(), 2);
        EXPECT_NE(mesh.GetShapeChannel(node.GetTakeNode(1), 1), nullptr);
        EXPECT_EQ(mesh.GetShape(1)->GetNormalsCount(), mesh.GetNormalsCount());
        EXPECT_EQ(mesh.GetLink(0)->GetControlPointIndicesCount(), kPointCount);
    }
}

// Afterwards corner i uses point i, so one normal per point does the work of one per corner. Point
// 2 was used by corners 2 and 8, so its position, color and link weight have to be there twice.
TEST_F(KOzaGeometryConverterTest, EmulatedNormalsHaveAPointForEachCorner) {
    KOzaMesh& mesh = CreateMesh();
    KOzaShape& shape = AddShape(mesh, "Smile", 7);
    shape.GetControlPoints()[6] = {60, 0, 0, 1};
    KOzaLink& link = *mManager->CreateKOzaLink();
    link.AddControlPointIndex(2, 0.75);
    mesh.AddLink(&link);
    auto& colors = mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementVertexColor>();
    colors.mMappingMode = KOzaLayerElement::eByControlPoint;
    for (int i = 0; i < 7; ++i)
        colors.mDirectArray.Add(KOzaColor(i / 8.0, 0, 0, 1));

    EXPECT_FALSE(mConverter.EmulateNormalsByPolygonVertex(&mesh)) << "the shape has no normals";
    // The call that fails must not have split any points before it gives up.
    EXPECT_EQ(mesh.GetControlPointsCount(), 7);
    shape.InitNormals(kCornerCount);
    ASSERT_TRUE(mConverter.EmulateNormalsByPolygonVertex(&mesh));

    ASSERT_EQ(mesh.GetControlPointsCount(), kCornerCount);
    EXPECT_EQ(mesh.GetNormalsMappingMode(), KOzaLayerElement::eByControlPoint);
    EXPECT_EQ(mesh.GetPolygonVertex(1, 4), 8);
    EXPECT_EQ(GetPoint(mesh, 8)[0], 2);
    EXPECT_EQ(mesh.GetNormals()[8][0], 8);
    // Corner 7 was point 6, which the shape had moved to 60.
    EXPECT_EQ(GetPoint(shape, 7)[0], 60);
    EXPECT_EQ(colors.mDirectArray[8].mRed, 2 / 8.0);
    ASSERT_EQ(mesh.GetLink(0)->GetControlPointIndicesCount(), 2);
    EXPECT_EQ(mesh.GetLink(0)->GetControlPointIndices()[1], 8);
}

TEST_F(KOzaGeometryConverterTest, PatchesAndTheirKnottedFormAreTheSameSurface) {
    const struct {
        KOzaPatch::EPatchType Type;
        bool IsClosed;
        int Count;
        // Order 4 needs four knots more than points, and order 2 needs two more. Points repeated
        // to close a direction count as well: four closed B-spline points and three repeated ones
        // give 7 + 4 = 11 knots, and four closed linear points and one repeated give 5 + 2 = 7.
        std::vector<double> Knots;
    } cases[] = {
        {KOzaPatch::eBezier, false, 7, {0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 2}},
        {KOzaPatch::eBezier, true, 6, {0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 2}},
        {KOzaPatch::eBezier, false, 5, {0, 0, 0, 0, 1, 1, 1, 2, 2}},
        {KOzaPatch::eBSpline, true, 4, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
        {KOzaPatch::eLinear, false, 4, {0, 0, 1, 2, 3, 3}},
        {KOzaPatch::eLinear, true, 4, {0, 0, 1, 2, 3, 4, 4}},
    };
    for (const auto& [type, isClosed, count, knots] : cases) {
        KOzaPatch& patch = *mManager->CreateKOzaPatch();
        patch.InitControlPoints(count, type, 4, KOzaPatch::eBezier);
        patch.SetClosed(isClosed, false);
        patch.SetStep(type == KOzaPatch::eBezier ? 2 : 6, 2);
        // The points run round a circle in U and rise by one per row in V, since i / count is an
        // integer division. The ripple from i % 3 keeps the rows from being flat.
        for (int i = 0; i < count * 4; ++i)
            patch.GetControlPoints()[i] = {std::cos(i % count), std::sin(i % count), i / count + i % 3 / 9.0,
                                           0};

        KOzaNurb* nurb = mConverter.ConvertPatchToNurb(&patch);
        ASSERT_NE(nurb, nullptr);
        EXPECT_THAT(std::vector(nurb->GetUKnotVector(), nurb->GetUKnotVector() + nurb->GetUKnotCount()),
                    ElementsAreArray(knots));
        if (count == 5)
            continue; // a segment and a half

        // A Bezier segment has three times as many samples as a span with the same step.
        nurb->SetStep(6, 6);
        const KOzaMesh* expected = mConverter.TriangulatePatch(&patch);
        const KOzaMesh* mesh = mConverter.TriangulateNurb(nurb);
        ASSERT_TRUE(expected && mesh);
        // Points are compared by index below, which makes sense only if both grids have the same
        // size.
        ASSERT_EQ(mesh->GetControlPointsCount(), expected->GetControlPointsCount());
        ASSERT_EQ(mesh->GetPolygonCount(), expected->GetPolygonCount());
        for (int i = 0; i < mesh->GetControlPointsCount(); ++i) {
            for (int axis = 0; axis < 4; ++axis)
                EXPECT_NEAR(GetPoint(*mesh, i)[axis], GetPoint(*expected, i)[axis], 1e-6) << type << ' ' << i;
        }
    }

    // One cardinal direction is enough to get null, although the other is Bezier.
    KOzaPatch& cardinal = *mManager->CreateKOzaPatch();
    cardinal.InitControlPoints(4, KOzaPatch::eCardinal, 4, KOzaPatch::eBezier);
    EXPECT_EQ(mConverter.ConvertPatchToNurb(&cardinal), nullptr);
}

// The middle weight, the root of 0.5, makes the arc an exact quarter circle, provided that sums
// are divided by the summed weights. Halfway, x is (0.25 + 0.5 * 0.7071) / (0.25 + 0.5 * 0.7071 +
// 0.25) = 0.6036 / 0.8536 = 0.7071, and y is the same, which lies at distance 1.
TEST_F(KOzaGeometryConverterTest, AQuarterCylinderIsRoundAndCarriesItsLinks) {
    KOzaNurb& nurb = *mManager->CreateKOzaNurb();
    nurb.SetOrder(3, 2);
    nurb.InitControlPoints(3, KOzaNurb::eOpen, 2, KOzaNurb::eOpen);
    // The temporary array lives until the end of the statement, so data() is valid throughout the
    // copy.
    std::copy_n(std::array{0.0, 0.0, 0.0, 1.0, 1.0, 1.0}.data(), 6, nurb.GetUKnotVector());
    std::copy_n(std::array{0.0, 0.0, 1.0, 1.0}.data(), 4, nurb.GetVKnotVector());
    for (int v = 0; v < 2; ++v) {
        KOzaVector4* row = nurb.GetControlPoints() + 3 * v;
        row[0] = {1, 0, double(v), 1};
        row[1] = {1, 1, double(v), std::sqrt(0.5)};
        row[2] = {0, 1, double(v), 1};
    }
    // Eight steps in U give nine samples. Step 0 in V still gives both ends, hence the 9 * 2
    // points below.
    nurb.SetStep(8, 0);

    // One link for each end, in the mode whose weights are normalised; one index is out of range.
    for (int v = 0; v < 2; ++v) {
        KOzaLink& link = *mManager->CreateKOzaLink();
        link.SetLinkMode(KOzaLink::eNormalize);
        for (int u = 0; u < 3; ++u)
            link.AddControlPointIndex(3 * v + u, 0.2);
        link.AddControlPointIndex(6, 1.0);
        nurb.AddLink(&link);
    }

    KOzaMesh* mesh = mConverter.TriangulateNurb(&nurb);
    ASSERT_NE(mesh, nullptr);
    ASSERT_EQ(mesh->GetControlPointsCount(), 9 * 2);
    for (int i = 0; i < 18; ++i)
        EXPECT_NEAR(std::hypot(GetPoint(*mesh, i)[0], GetPoint(*mesh, i)[1]), 1.0, 1e-9);

    ASSERT_EQ(mesh->GetLinkCount(), 2);
    const KOzaLink& upper = *mesh->GetLink(1);
    // The new weights are normalised already, so the link gets the mode that fits them.
    EXPECT_EQ(upper.GetLinkMode(), KOzaLink::eTotal1);
    double sum = 0.0;
    for (int i = 0; i < upper.GetControlPointIndicesCount(); ++i)
        sum += upper.GetControlPointWeights()[i];
    // The nine samples at the upper end depend only on the upper row, whose points belong to this
    // link alone. Normalising turns their 0.2 into 1, so the sum is 9. With the bare weights it
    // would be 1.8.
    EXPECT_NEAR(sum, 9.0, 1e-6);
    // Normalising must not write back into the link of the source.
    EXPECT_EQ(nurb.GetLink(1)->GetControlPointWeights()[0], 0.2);
}

TEST_F(KOzaGeometryConverterTest, SurfacesThatCannotBeSampledStayAsTheyAre) {
    // Three points are too few for this B-spline, which needs four. The next two ask for too many
    // samples: 2^30 steps each way, and 37 spans of 400 steps each way, about 219 million points.
    // The last has no points.
    const struct { int Count, Step; } cases[] = {{3, 4}, {4, 1 << 30}, {40, 400}, {0, 1}};
    for (const auto& [count, step] : cases) {
        KOzaNode& node = *CreateNode("Node");
        KOzaPatch& patch = *mManager->CreateKOzaPatch();
        patch.InitControlPoints(count, KOzaPatch::eBSpline, count, KOzaPatch::eBSpline);
        patch.SetStep(step, step);
        node.SetNodeAttribute(&patch);
        EXPECT_FALSE(mConverter.TriangulateInPlace(&node)) << count << ' ' << step;
        EXPECT_EQ(node.GetPatch(), &patch);
    }
}

// The evaluator is closed in U, so two samples make two cells, and the second leads from point 1
// back to point 0. There u has to be 1, while the first cell uses 0 for the same point. With
// shared UVs the second cell would run backwards from 0.5 to 0.
TEST_F(KOzaGeometryConverterTest, GridsHaveUVsOfTheirOwnInEachCell) {
    KOzaMesh& mesh = *mManager->CreateKOzaMesh();
    auto& UVs = mesh.GetOrCreateLayer(1)->GetOrCreate<KOzaLayerElementUV>();
    KOZASurfaceEvaluator* evaluator = KOZASurfaceEvaluatorCreate();
    evaluator->SetEvaluationModeU(KOZASurfaceEvaluator::kClosed);
    mConverter.TriangulateContinuousSurface(&mesh, evaluator, 2, 2, false);
    // A grid without samples in U adds nothing, so the lists below are still those of the first
    // call.
    mConverter.TriangulateContinuousSurface(&mesh, evaluator, 0, 2, false);
    evaluator->Destroy();

    const double expected[][2] = {{0, 0}, {0.5, 0}, {0, 1}, {0.5, 1}, {0.5, 0}, {1, 1}, {0.5, 1}, {1, 0}};
    ASSERT_EQ(UVs.mDirectArray.GetCount(), 8);
    for (int i = 0; i < 8; ++i) {
        EXPECT_EQ(UVs.mDirectArray[i][0], expected[i][0]) << i;
        EXPECT_EQ(UVs.mDirectArray[i][1], expected[i][1]) << i;
    }
    EXPECT_THAT(ToVector(UVs.mIndexArray), ElementsAre(0, 2, 1, 1, 2, 3, 4, 6, 7, 7, 6, 5));
    EXPECT_THAT(std::vector(mesh.GetPolygonVertices(), mesh.GetPolygonVertices() + 12),
                ElementsAre(0, 2, 1, 1, 2, 3, 1, 3, 0, 0, 3, 2));
    // The UVs went to the layer that already had an element for them.
    EXPECT_TRUE(!mesh.GetLayer(0)->GetUVs());
}

// The flags act independently: the first exchanges the directions of the surface, the second
// renumbers the points in the links. Each is tried alone.
TEST_F(KOzaGeometryConverterTest, FlippingExchangesUAndV) {
    KOzaNurb& nurb = *mManager->CreateKOzaNurb();
    nurb.SetOrder(3, 2);
    nurb.InitControlPoints(3, KOzaNurb::eOpen, 2, KOzaNurb::ePeriodic);
    nurb.SetStep(5, 6);
    KOzaShape& shape = AddShape(nurb, "Smile", 6);
    for (int i = 0; i < 6; ++i)
        nurb.GetControlPoints()[i] = shape.GetControlPoints()[i] = {double(i), 0, 0, 1};
    KOzaLink& link = *mManager->CreateKOzaLink();
    link.AddControlPointIndex(4, 0.5);
    link.AddControlPointIndex(6, 0.5);
    nurb.AddLink(&link);

    KOzaNurb& flipped = *mConverter.FlipNurb(&nurb, true, false);
    EXPECT_EQ(flipped.GetUCount(), 2);
    EXPECT_EQ(flipped.GetUOrder(), 2);
    EXPECT_EQ(flipped.GetNurbUType(), KOzaNurb::ePeriodic);
    EXPECT_EQ(flipped.GetUKnotCount(), nurb.GetVKnotCount());
    EXPECT_EQ(flipped.GetVStep(), 5);
    for (int u = 0; u < 3; ++u) {
        for (int v = 0; v < 2; ++v) {
            // Rows are now two points long, so the point at u = 1, v = 1 moves from 1 * 3 + 1 = 4
            // to 1 * 2 + 1 = 3.
            EXPECT_EQ(GetPoint(flipped, u * 2 + v)[0], v * 3 + u);
            EXPECT_EQ(GetPoint(*flipped.GetShape(0), u * 2 + v)[0], v * 3 + u);
        }
    }
    EXPECT_EQ(flipped.GetLink(0)->GetControlPointIndices()[0], 4);

    KOzaNurb& renumbered = *mConverter.FlipNurb(&nurb, false, true);
    EXPECT_EQ(renumbered.GetUCount(), 3);
    EXPECT_EQ(renumbered.GetLink(0)->GetControlPointIndices()[0], 3);
    // Index 6 lies beyond the six points and stays as it is.
    EXPECT_EQ(renumbered.GetLink(0)->GetControlPointIndices()[1], 6);
    // The result has a link of its own, so renumbering does not reach the source.
    EXPECT_EQ(nurb.GetLink(0)->GetControlPointIndices()[0], 4);

    EXPECT_NE(mConverter.FlipNurb(mManager->CreateKOzaNurb(), true, true), nullptr);
    EXPECT_EQ(mConverter.FlipNurb(nullptr, true, true), nullptr);
}
