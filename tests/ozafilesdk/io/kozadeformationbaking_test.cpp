/*
 * Bakes blend shapes and bone links into the points and normals of one small triangle and compares
 * them with values worked out by hand or from world matrices. The fixture builds the triangle, one
 * helper adds a shape with its percentage, another ties point 0 to a bone, and BakeDeformations
 * then works on the node that holds the mesh. Each test bakes twice in a loop, since a second bake
 * must leave the geometry as the first one left it.
 */
#include "ozafilesdk/io/kozadeformationbaking.h"

#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/io/kozageometryplace.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

/// A triangle with a normal at each corner.
class KOzaDeformationBakingTest : public SceneTest {
protected:
    KOzaDeformationBakingTest() {
        mNode->SetNodeAttribute(mMesh);
        mMesh->InitControlPoints(3);
        // Point 0 stays as InitControlPoints leaves it, and the tests count on its being the
        // origin. The computed normals are then (1, 0, 0) x (0, 1, 0) = (0, 0, 1).
        mMesh->GetControlPoints()[1] = {1, 0, 0, 1};
        mMesh->GetControlPoints()[2] = {0, 1, 0, 1};
        mMesh->BeginPolygon(-1, -1, -1);
        for (int i = 0; i < 3; ++i)
            mMesh->AddPolygon(i, -1);
        mMesh->ComputeVertexNormals();
    }

    KOzaShape* AddShape(const char* name, const KOzaVector4& shift, double percent) {
        KOzaShape* shape = mManager->CreateKOzaShape();
        shape->Copy(*mMesh);
        // A shape holds whole positions, so it starts as a copy of the mesh and differs from it by
        // the shift at point 0 alone.
        shape->GetControlPoints()[0] += shift;
        mMesh->AddShape(shape, name);
        mMesh->SetDefaultShape(mMesh->GetShapeCount() - 1, percent);
        return shape;
    }

    /// Ties the first point, and one that does not exist, to a bone where both stand now.
    KOzaNode* AddBone(KOzaLink::ELinkMode mode, double weight, KOzaNode* bone) {
        KOzaLink* link = mManager->CreateKOzaLink();
        link->SetLinkMode(mode);
        link->SetLink(bone);
        link->AddControlPointIndex(0, weight);
        // The mesh has points 0 to 2, so the bake must pass over index 3.
        link->AddControlPointIndex(3, weight);
        link->SetTransformMatrix(mNode->GetGlobalFromDefaultTake());
        link->SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
        mMesh->AddLink(link);
        return bone;
    }

    KOzaVector4 GetPoint(int index) { return mMesh->GetControlPoints()[index]; }

    // Both members are initialised before the body of the constructor runs, which already uses
    // them.
    KOzaNode* mNode = CreateNode("Skin");
    KOzaMesh* mMesh = mManager->CreateKOzaMesh();
};

TEST_F(KOzaDeformationBakingTest, ShapesAddUpByTheirPercentages) {
    // Point 0 moves by 0.5 * 2 along z and by 1 * 4 along x, which gives (4, 0, 1). A shape at 0
    // percent adds nothing, and neither does one with two points where the mesh has three.
    AddShape("Up", {0, 0, 2, 0}, 50);
    AddShape("Side", {4, 0, 0, 0}, 100);
    AddShape("Rest", {9, 9, 9, 0}, 0);
    AddShape("Torn", {9, 9, 9, 0}, 100)->InitControlPoints(2);
    for (int time = 0; time < 2; ++time) {
        BakeDeformations(*mNode);
        EXPECT_EQ(GetPoint(0), KOzaVector4(4, 0, 1, 0)) << time;
        EXPECT_EQ(GetPoint(1), KOzaVector4(1, 0, 0, 1));
    }
}

TEST_F(KOzaDeformationBakingTest, TheModeTellsWhatWeightsMean) {
    // One bone moves by 2 and the other stays. eNormalize divides by the sum of the weights: 0.25
    // / 0.5 * 2 = 1, and 0.5 / 0.5 * 2 = 2. The other two modes take the weights as they are, so
    // 0.5 moves the point by 1 and the rest of it stays behind.
    const struct {
        KOzaLink::ELinkMode Mode;
        double FirstWeight, SecondWeight;
        double Moved;
    } cases[] = {
        {KOzaLink::eNormalize, 0.25, 0.25, 1}, {KOzaLink::eNormalize, 0.5, 0, 2},
        {KOzaLink::eTotal1, 0.5, 0, 1},        {KOzaLink::eTotal1, 0.25, 0.25, 0.5},
        {KOzaLink::eAdditive, 0.5, 0, 1},      {KOzaLink::eAdditive, 0.5, 0.5, 1},
    };
    for (const auto& row : cases) {
        // The row before has baked its move into this point.
        mMesh->GetControlPoints()[0] = {0, 0, 0, 1};
        KOzaNode* moving = AddBone(row.Mode, row.FirstWeight, CreateNode("Moving"));
        AddBone(row.Mode, row.SecondWeight, CreateNode("Still"));
        // The bone moves only after AddBone has recorded its pose, so the whole move counts as
        // deformation.
        moving->SetDefaultT({2, 0, 0, 1});
        moving->InvalidateEvaluation();
        for (int time = 0; time < 2; ++time) {
            BakeDeformations(*mNode);
            EXPECT_EQ(GetPoint(0), KOzaVector4(row.Moved, 0, 0, 1)) << row.Mode << ' ' << row.FirstWeight;
        }
        // Destroying a link also takes it off the mesh, which is what ends this loop and gives the
        // next row a mesh without bones.
        while (mMesh->GetLinkCount() > 0)
            mManager->DestroyKOzaLink(mMesh->GetLink(0));
    }
}

TEST_F(KOzaDeformationBakingTest, BonesTurnPointsAndNormalsWhereTheWorldShowsThem) {
    // The mesh stands elsewhere than its node, and the bone is turned in the pose in which it was tied.
    mNode->SetDefaultT({10, 0, 0, 1});
    mNode->SetGeometricTranslation(KOzaNode::eSourceSet, {0, 5, 0, 1});
    KOzaNode* arm = CreateNode("Arm");
    arm->SetRotationActive(true);
    arm->SetPreRotation(KOzaNode::eSourceSet, {30, 40, 50, 1});
    KOzaNode* hand = CreateNode("Hand", arm);
    hand->SetDefaultT({10, 5, 0, 1});
    AddBone(KOzaLink::eTotal1, 1, hand);
    mMesh->SetNormalsMappingMode(KOzaLayerElement::eByPolygonVertex);
    const KOzaXMatrix tied = hand->GetGlobalFromDefaultTake();
    // The hand still stands where it was tied, so this bake must change nothing.
    BakeDeformations(*mNode);
    EXPECT_EQ(GetPoint(0), KOzaVector4(0, 0, 0, 0));
    EXPECT_EQ(mMesh->GetNormals()[0], KOzaVector4(0, 0, 1, 0));

    hand->SetDefaultR({0, 90, 0, 1});
    hand->InvalidateEvaluation();
    // This is the motion of the hand in the world since it was tied. It is applied to the point
    // and to the tip of its normal before any further bake changes the point.
    const KOzaXMatrix turn = hand->GetGlobalFromDefaultTake() * KKVInverse(tied);
    const KOzaVector4 place = turn.MultT(GetGeometryToWorld(*mNode).MultT(GetPoint(0)));
    const KOzaVector4 tip = turn.MultT(GetGeometryToWorld(*mNode).MultT({0, 0, 1, 0}));
    for (int time = 0; time < 2; ++time) {
        BakeDeformations(*mNode);
        EXPECT_EQ(GetGeometryToWorld(*mNode).MultT(GetPoint(0)), place);
        // The node is only shifted, not turned, so a direction in the world is the same in the
        // mesh.
        EXPECT_EQ(mMesh->GetNormals()[0], tip - place);
        // Corner 1 uses point 1, which no bone holds, so its normal stays.
        EXPECT_EQ(mMesh->GetNormals()[1], KOzaVector4(0, 0, 1, 0));
    }
}

} // namespace
} // namespace ozaplugins_200602
