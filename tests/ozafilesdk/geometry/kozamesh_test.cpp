/*
 * Checks how a mesh stores polygons, computes normals, and splits and merges points at hard edges.
 * Splitting gives corners that share a point their own copies, so that normals and UVs can be kept
 * per point, and merging joins equal points again and puts these values back on the corners.
 * Between the two, the look of each corner, the links and the shapes must stay the same. Further
 * tests feed in indices without a point, lists that are too short and copies that ran out of
 * memory. The last one compares the merge list with a plain search over all pairs.
 */
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"

#include "tests/kbaselib/limitedmemory.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

#include <random>

namespace ozaplugins_200602 {

using testing::ElementsAre;
using testing::ElementsAreArray;

class MeshTest : public SceneTest {
protected:
    void AddPoints(std::initializer_list<KOzaVector4> points) {
        mMesh.InitControlPoints(static_cast<int>(points.size()));
        std::copy(points.begin(), points.end(), mMesh.GetControlPoints());
    }
    // Material and group go to BeginPolygon, and -1 stands for none.
    void AddPolygon(std::initializer_list<int> points, int material = -1, int group = -1) {
        mMesh.BeginPolygon(material, -1, group);
        for (int point : points)
            mMesh.AddPolygon(point, -1);
        mMesh.EndPolygon();
    }

    template <typename T> static std::vector<T> ToVector(const KArrayTemplate<T>& array) {
        return std::vector<T>(array.begin(), array.end());
    }
    std::vector<int> GetCorners() {
        return std::vector<int>(mMesh.GetPolygonVertices(),
                                mMesh.GetPolygonVertices() + mMesh.GetPolygonVertexCount());
    }

    // The list holds pointers to arrays that BuildSplitList makes, so they have to be deleted once
    // the split has used them.
    void Split() {
        KArrayTemplate<KArrayTemplate<KOzaMesh::KDuplicateVertex>*> corners;
        mMesh.BuildSplitList(corners, KOzaMesh::eControlPoints);
        mMesh.SplitPointsForHardEdge(corners);
        DeleteAndClear(corners);
    }
    // Merges even when the list names no duplicates, so tests can check that this changes nothing.
    // The list gives an equal earlier point for each duplicate, and the point itself for the
    // others.
    bool Merge() {
        KArrayTemplate<int> list;
        const bool hasDuplicates = mMesh.BuildMergeList(list, KOzaMesh::eControlPoints, false);
        mMesh.MergePointsForPolygonVerteNormals(list);
        return hasDuplicates;
    }

    KOzaMesh& mMesh = *mManager->CreateKOzaMesh();
};

TEST_F(MeshTest, PolygonsAnswerForTheirCorners) {
    // No polygon has been begun yet, so this corner is ignored.
    mMesh.AddPolygon(0, -1);
    EXPECT_EQ(mMesh.GetPolygonVertexCount(), 0);
    AddPoints({{}, {}, {}, {}});
    AddPolygon({0, 1, 2}, -1, 5);
    EXPECT_EQ(mMesh.GetLayer(0)->GetMaterials(), nullptr);
    // The polygon that exists already gets material 0, and the next one adds its own 2.
    mMesh.InitMaterialIndices(KOzaLayerElement::eByPolygon);
    AddPolygon({2, 1, 3, 0}, 2);
    EXPECT_THAT(ToVector(mMesh.GetLayer(0)->GetMaterials()->mIndexArray), ElementsAre(0, 2));
    EXPECT_EQ(mMesh.GetPolygonSize(1), 4);
    EXPECT_EQ(mMesh.GetPolygonGroup(0), 5);
    EXPECT_EQ(mMesh.GetPolygonVertex(1, 2), 3);
    for (int polygon : {-1, 2})
        EXPECT_EQ(mMesh.GetPolygonVertex(polygon, 0), -1);
    // Polygon 0 has three corners, so position 3 is the first one past its end.
    for (int position : {-1, 3})
        EXPECT_EQ(mMesh.GetPolygonVertex(0, position), -1);

    EXPECT_FALSE(mMesh.CheckSamePointTwice());
    AddPolygon({0, 1, 0});
    EXPECT_TRUE(mMesh.CheckSamePointTwice());
}

TEST_F(MeshTest, UVIndicesFollowCorners) {
    mMesh.InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
    mMesh.BeginPolygon(-1, -1, -1);
    mMesh.AddPolygon(0, -1);
    mMesh.AddPolygon(1, 7);
    mMesh.AddPolygon(2, -1);
    EXPECT_EQ(mMesh.GetTextureUVIndex(0, 1), 7);
    EXPECT_EQ(mMesh.GetTextureUVIndex(0, 2), -1);
    mMesh.SetTextureUVIndex(0, 2, 3);
    // The triangle has no position 3, so nothing is stored and asking for it gives -1.
    mMesh.SetTextureUVIndex(0, 3, 4);
    EXPECT_EQ(mMesh.GetTextureUVIndex(0, 2), 3);
    EXPECT_EQ(mMesh.GetTextureUVIndex(0, 3), -1);
    // Changing the mapping drops the indices that were kept per corner.
    mMesh.InitTextureUVIndices(KOzaLayerElement::eByControlPoint);
    EXPECT_EQ(mMesh.GetTextureUVMappingMode(), KOzaLayerElement::eByControlPoint);
    EXPECT_EQ(mMesh.GetTextureUVIndex(0, 2), -1);
}

TEST_F(MeshTest, ComputesNormalsFromPolygons) {
    EXPECT_EQ(mMesh.GetNormalsMappingMode(), KOzaLayerElement::eByControlPoint);
    AddPoints({{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}, {0, 1, 0, 1}, {5, 5, 5, 1}});
    AddPolygon({0, 1, 2, 3});
    AddPolygon({1000000000, -1, 4}); // from a damaged file
    for (bool CW : {false, true}) {
        mMesh.ComputeVertexNormals(CW);
        for (int i = 0; i < 5; ++i) {
            const KOzaVector4& normal = mMesh.GetNormals()[i];
            // Point 4 is used only by the polygon with the bad indices, so its normal has no
            // direction. The other four face along z, with the sign given by CW.
            EXPECT_TRUE(normal == KOzaVector4(0, 0, i == 4 ? 0 : CW ? -1 : 1, 1));
            EXPECT_EQ(normal[3], 1);
        }
        // Point 4 has the same normal either way.
        mMesh.GetNormals()[4].Set(1, 0, 0, 1);
        EXPECT_EQ(mMesh.CheckIfVertexNormalsCCW(), !CW);
    }

    // An inward corner faces the same side as all others.
    mMesh.GetControlPoints()[2].Set(0.2, 0.2, 0, 1);
    // Point 2 now bends inward. Its edges are (-0.8, 0.2) and (-0.2, 0.8), whose cross product is
    // -0.64 + 0.04 = -0.6, so the corner taken alone would face the wrong way. The normal has to
    // follow the polygon as a whole.
    mMesh.ComputeVertexNormals();
    EXPECT_EQ(mMesh.GetNormals()[2], KOzaVector4(0, 0, 1, 1));
}

// Hard edges.

/// A cube's corner: two squares at a right angle, each with its own normals and with a seam between the UVs.
class HardEdgeTest : public MeshTest {
protected:
    // The squares share points 1 and 2, so there are eight corners but six points. Normals and UVs
    // are kept per corner and colors per point, which makes splitting and merging deal with both
    // kinds.
    HardEdgeTest() {
        AddPoints({{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}, {0, 1, 0, 1}, {1, 0, -1, 1}, {1, 1, -1, 1}});
        AddPolygon({0, 1, 2, 3});
        AddPolygon({1, 4, 5, 2});
        mMesh.InitNormals(8);
        mMesh.InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
        auto& colors = mMesh.GetLayer(0)->GetOrCreate<KOzaLayerElementVertexColor>();
        colors.mMappingMode = KOzaLayerElement::eByControlPoint;
        for (int i = 0; i < 8; ++i) {
            mMesh.GetNormals()[i] = i < 4 ? KOzaVector4(0, 0, 1, 1) : KOzaVector4(1, 0, 0, 1);
            mMesh.SetTextureUVIndex(i / 4, i % 4, mMesh.AddTextureUV({i * 0.125, 0.5}));
        }
        for (int i = 0; i < 6; ++i)
            colors.mDirectArray.Add(KOzaColor(i * 0.125, 0, 0, 1));

        mLink.SetUserData("Key", "Data");
        mLink.AddControlPointIndex(2, 0.75);
        mLink.AddControlPointIndex(4, 0.5);
        // No such point exists, and the split is expected to drop this entry.
        mLink.AddControlPointIndex(1000000000, 1.0);
        mMesh.AddLink(&mLink);
        // The shape takes over points and layers, so the mesh has to be finished before this line.
        // Doubling the points then keeps the two apart.
        mShape.Copy(mMesh);
        for (int i = 0; i < 6; ++i)
            mShape.GetControlPoints()[i] *= 2.0;
        mMesh.AddShape(&mShape, "Big");
    }

    /// What each corner looks like.
    void ExpectSameLook() {
        const KOzaLayer& layer = *mMesh.GetLayer(0);
        for (int i = 0; i < 8; ++i) {
            const int point = GetCorners()[i];
            EXPECT_TRUE(mMesh.GetControlPoints()[point] == kPositions[i]);
            EXPECT_TRUE(mShape.GetControlPoints()[point] == kPositions[i] * 2.0);
            // Values per point are found by the corner's current point, others by the corner
            // itself. The mode is read each time, because splitting and merging change it.
            const auto find = [&](const auto& element) {
                const bool isByPoint = element.mMappingMode == KOzaLayerElement::eByControlPoint;
                return element.mDirectArray[element.GetDirectIndex(isByPoint ? point : i)];
            };
            EXPECT_TRUE(find(*layer.GetNormals()) ==
                        (i < 4 ? KOzaVector4(0, 0, 1, 1) : KOzaVector4(1, 0, 0, 1)));
            EXPECT_TRUE(find(*mShape.GetLayer(0)->GetNormals()) == find(*layer.GetNormals()));
            EXPECT_EQ(find(*layer.GetUVs())[0], i * 0.125);
            EXPECT_EQ(find(*mShape.GetLayer(0)->GetUVs())[0], i * 0.125);
            EXPECT_EQ(find(*layer.GetVertexColors()).mRed, kColors[i] * 0.125);
        }
    }

    const KOzaVector4 kPositions[8] = {{0, 0, 0, 1}, {1, 0, 0, 1},  {1, 1, 0, 1},  {0, 1, 0, 1},
                                       {1, 0, 0, 1}, {1, 0, -1, 1}, {1, 1, -1, 1}, {1, 1, 0, 1}};
    // The point of each corner before any split, which also gives its color.
    const int kColors[8] = {0, 1, 2, 3, 1, 4, 5, 2};
    // Members are initialised before the constructor's body runs, so it can use the link and the
    // shape although they are declared below it.
    KOzaLink& mLink = *mManager->CreateKOzaLink();
    KOzaShape& mShape = *mManager->CreateKOzaShape();
};

TEST_F(HardEdgeTest, SplitAndMergeKeepEverything) {
    Split();
    EXPECT_EQ(mMesh.GetControlPointsCount(), 8);
    // The first corner to use a point keeps it. Corner 4 used point 1 again and gets the new point
    // 6, and corner 7 used point 2 again and gets 7.
    EXPECT_THAT(GetCorners(), ElementsAre(0, 1, 2, 3, 6, 4, 5, 7));
    EXPECT_EQ(mMesh.GetNormalsMappingMode(), KOzaLayerElement::eByControlPoint);
    EXPECT_EQ(mMesh.GetTextureUVMappingMode(), KOzaLayerElement::eByControlPoint);
    ExpectSameLook();
    ASSERT_EQ(mLink.GetControlPointIndicesCount(), 3);
    // Point 7 is the copy of point 2 and takes over its weight. With points 2 and 4 that makes
    // three entries, and merging brings them back to two.
    EXPECT_EQ(mLink.GetControlPointIndices()[2], 7);
    EXPECT_EQ(mLink.GetControlPointWeights()[2], 0.75);

    EXPECT_TRUE(Merge());
    EXPECT_EQ(mMesh.GetControlPointsCount(), 6);
    EXPECT_THAT(GetCorners(), ElementsAre(0, 1, 2, 3, 1, 4, 5, 2));
    EXPECT_EQ(mMesh.GetNormalsMappingMode(), KOzaLayerElement::eByPolygonVertex);
    ExpectSameLook();
    ASSERT_EQ(mLink.GetControlPointIndicesCount(), 2);
    EXPECT_EQ(mLink.GetControlPointIndices()[1], 4);
    EXPECT_STREQ(mLink.GetUserData(), "Data");

    EXPECT_FALSE(Merge());
    ExpectSameLook();
}

// Points 4 and 7 lie on points 1 and 2, so merging leaves six of eight. A pair may be joined only
// if links and shapes move both points alike. One differing weight keeps points 1 and 4 apart,
// which leaves seven, and the shape keeps both pairs apart.
TEST_F(HardEdgeTest, PointsThatMoveApartStayApart) {
    // The squares share no point any more, but lie together where they did: a mouth that is closed.
    const auto close = [&] {
        // The cases add to mLink and mShape and expect this to matter, so both must still belong
        // to the mesh after Reset.
        mMesh.Reset();
        mLink.Reset();
        mMesh.InitControlPoints(8);
        std::copy(kPositions, kPositions + 8, mMesh.GetControlPoints());
        AddPolygon({0, 1, 2, 3});
        AddPolygon({4, 5, 6, 7});
        AddPolygon({4, 7, 0});
        mShape.Copy(mMesh);
    };
    const struct {
        const char* What;
        std::function<void()> Open;
        int Count;
    } cases[] = {
        {"nothing opens it", [] {}, 6},
        {"one weight", [&] { mLink.AddControlPointIndex(4, 0.5); }, 7},
        {"different weights",
         [&] {
             mLink.AddControlPointIndex(1, 0.25);
             mLink.AddControlPointIndex(4, 0.5);
         },
         7},
        {"weights that count nothing", [&] { mLink.AddControlPointIndex(4, 0); }, 6},
        {"a shape",
         [&] {
             for (int point : {4, 7})
                 mShape.GetControlPoints()[point][1] = 5;
         },
         8},
    };
    for (const auto& [what, open, count] : cases) {
        for (bool isSplit : {false, true}) {
            close();
            open();
            if (isSplit)
                Split();
            // With eight points left there was nothing to join, unless Split had made copies: the
            // triangle shares points 4, 7 and 0 with the squares.
            EXPECT_EQ(Merge(), count < 8 || isSplit) << what;
            EXPECT_EQ(mMesh.GetControlPointsCount(), count) << what << isSplit;
        }
    }
    // This reads what the last case left behind, so the shape case has to stay last.
    EXPECT_EQ(mShape.GetControlPoints()[GetCorners()[4]][1], 5);
}

// The shape has one normal per polygon while the mesh has one per corner. After the split both are
// kept per point, and the points of the second square must have x = 1.
TEST_F(HardEdgeTest, SplitPointsTakeTheShapeNormalOfTheirPolygon) {
    auto& normals = *mShape.GetLayer(0)->GetNormals();
    normals.mMappingMode = KOzaLayerElement::eByPolygon;
    normals.mDirectArray.SetAt(1, {1, 0, 0, 1});
    Split();
    for (int i = 0; i < 8; ++i)
        EXPECT_EQ(mShape.GetNormals()[GetCorners()[i]][0], i / 4);
}

TEST_F(HardEdgeTest, SplitsDamagedMeshes) {
    // Fewer normals, UVs and shape points than corners, and corners without point.
    mMesh.GetLayer(0)->GetNormals()->mDirectArray.Resize(3);
    mMesh.GetLayer(0)->GetUVs()->mDirectArray.Resize(1);
    mShape.InitControlPoints(1);
    AddPolygon({1000000000, 6, -5});
    Split();
    EXPECT_EQ(mMesh.GetControlPointsCount(), 8);
    EXPECT_EQ(mMesh.GetNormalsCount(), 8);
    EXPECT_EQ(mMesh.GetTextureUVCount(), 8);
    EXPECT_EQ(mShape.GetControlPointsCount(), 8);
    // The old index 6 had no point, but after the split there is a point 6. Kept as it was, the
    // corner would suddenly show that one, so it becomes -1.
    EXPECT_EQ(mMesh.GetPolygonVertex(2, 1), -1);
    EXPECT_TRUE(Merge());
}

// Each round allows 16 bytes more, until a copy finds enough. The same two copies are used again
// each time, so an assignment also has to cope with what the last failure left.
TEST_F(HardEdgeTest, CopiesThatFoundNoMemoryCanStillBeUsed) {
    mMesh.ClearLink();
    mMesh.ClearShape();
    // There may be room for the polygons only.
    mMesh.BeginPolygon(-1, -1, -1);
    for (int i = 0; i < 60; ++i)
        mMesh.AddPolygon(i % 6, -1);
    KOzaMesh& copy = *mManager->CreateKOzaMesh();
    KOzaLink& linkCopy = *mManager->CreateKOzaLink();
    int failures = 0;
    for (bool isWhole = false; !isWhole; failures += !isWhole) {
        ASSERT_TRUE(OzaSdkHoldReserve());
        {
            // Other handlers have no reserve.
            const LimitedMemory memory;
            LimitedMemory::BytesLeft = 16 * failures;
            linkCopy = mLink;
            copy = mMesh;
        }
        // Asked only after the limit has ended with the block.
        isWhole = !OzaSdkIsMemoryLow();
        // The link must have both of its lists or neither, since a count without weights would
        // lead readers past the end.
        EXPECT_EQ(linkCopy.GetControlPointIndicesCount() > 0, linkCopy.GetControlPointWeights() != nullptr);
        // The polygons may refer to points that found no room, and this must not read them.
        copy.ComputeVertexNormals(false);
    }
    EXPECT_GT(failures, 10);
    EXPECT_EQ(copy.GetPolygonCount(), 3);
    EXPECT_EQ(linkCopy.GetControlPointIndicesCount(), 3);
}

// Splitting makes six points from four, one per corner, and merging undoes it. Neither may invent
// a normal element.
TEST_F(MeshTest, MeshWithoutNormalsGetsNone) {
    AddPoints({{0, 0, 0, 1}, {1, 0, 0, 1}, {0, 1, 0, 1}, {1, 1, 0, 1}});
    AddPolygon({0, 1, 2});
    AddPolygon({2, 1, 3});
    Split();
    EXPECT_EQ(mMesh.GetControlPointsCount(), 6);
    EXPECT_TRUE(Merge());
    EXPECT_THAT(GetCorners(), ElementsAre(0, 1, 2, 2, 1, 3));
    EXPECT_EQ(mMesh.GetLayer(0)->GetNormals(), nullptr);
}

TEST_F(MeshTest, MergingKeepsDistinctPoints) {
    // Two triangles that share one position.
    AddPoints({{0, 0, 0, 1}, {1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 0, 1}, {2, 0, 0, 1}, {0, 2, 0, 1}});
    AddPolygon({0, 1, 2});
    AddPolygon({3, 4, 5});
    EXPECT_TRUE(Merge());
    // Point 3 equals point 0 and goes, so points 4 and 5 move down to 3 and 4.
    EXPECT_THAT(GetCorners(), ElementsAre(0, 1, 2, 0, 3, 4));
    ASSERT_EQ(mMesh.GetControlPointsCount(), 5);
    EXPECT_EQ(mMesh.GetControlPoints()[4][1], 2);
}

// The fixed seed makes all rounds repeatable, and the same points serve both kinds of search.
TEST_F(MeshTest, MergeListAgreesWithPlainSearch) {
    std::mt19937 random(7);
    for (int round = 0; round < 40; ++round) {
        // Some heaps of equal points, some just near enough and some not, far from and across the origin.
        mMesh.InitControlPoints(60);
        const double origin = round % 2 ? 0.0 : 1234.5;
        for (int i = 0; i < 60; ++i) {
            // The cast comes before the subtraction, because an unsigned 0 - 3 would wrap round to
            // a huge number.
            for (int axis = 0; axis < 3; ++axis)
                mMesh.GetControlPoints()[i][axis] = origin + (int(random() % 7) - 3) * 0.6e-6;
        }
        for (bool fullSearch : {false, true}) {
            std::vector<int> expected(60);
            int firstDuplicate = 60;
            for (int i = 0; i < 60; ++i)
                expected[i] = i;
            // Without a full search the loop ends at the first duplicate known so far. If 0 equals
            // 9 and 3 equals 4, the limit drops from 60 to 9 and then to 4, so point 3 is the last
            // to be compared with those after it.
            for (int i = 0; i < 60 && (fullSearch || i < firstDuplicate); ++i) {
                for (int j = i + 1; j < 60; ++j) {
                    if (mMesh.GetControlPoints()[i] == mMesh.GetControlPoints()[j]) {
                        // A later match overwrites an earlier one: if point 10 equals both 2 and
                        // 5, it ends with 5. This matters because equality here allows a small
                        // distance, so 2 and 5 need not equal each other.
                        expected[j] = i;
                        firstDuplicate = std::min(firstDuplicate, j);
                    }
                }
            }
            KArrayTemplate<int> list;
            EXPECT_EQ(mMesh.BuildMergeList(list, KOzaMesh::eControlPoints, fullSearch), firstDuplicate < 60);
            ASSERT_THAT(ToVector(list), ElementsAreArray(expected)) << round;
        }
    }
}

} // namespace ozaplugins_200602
