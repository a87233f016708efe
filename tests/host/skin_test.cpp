/*
 * Checks the points of a skinned mesh against a second, plain calculation of the skinning sum,
 * repeated after each change to something that moves them. The fixture binds a mesh to two joints
 * under a turned and unevenly scaled rig. Check then reads matrices, weights and envelope straight
 * from the nodes, so points that were kept from before a change no longer match. Further tests
 * cover points without any weight and the choice of what gets bound.
 */
#include "host/deformers.h"
#include "host/transform.h"
#include "tests/host/hosttest.h"

using namespace tavo;

namespace {

/// A leg of two joints in a rig, its mesh in another group, and a node to drive things with.
class SkinTest : public HostTest {
protected:
    SkinTest() {
        for (const char* name : {"rig", "body", "shelf", "driver"})
            Make("transform", name);
        Make("joint", "hip", &Get("rig"));
        Make("joint", "knee", &Get("hip"));
        MakeMesh("leg", 1);
        // The binding comes last, so that it has to take in the turns, scales and moves of both
        // groups. With plain groups, matrices multiplied in the wrong order could go unnoticed.
        Run("parent leg body; setAttr rig.rotate 0.2 0.3 0.4; setAttr rig.scale 2 1 0.5;"
            "setAttr knee.translate 0 1.5 0; setAttr body.translate 1 2 3; setAttr leg.rotate 0.5 0 0;"
            "select -r hip knee leg; newSkinCluster \"-toSelectedBones -mi 2 -dr 4\"");
    }

    /// Worked out from the nodes' own matrices each time, so that nothing kept can hide here.
    static MMatrix GetPlace(Node& node) {
        MMatrix place;
        // Points are rows, so a node's own matrix comes first and those of its parents follow to
        // the right. The walk stops at the node without parents and leaves out its matrix; for an
        // instanced node it takes the first parent.
        for (Node* each = &node; !each->GetParents().empty(); each = each->GetParents().front())
            place = place * GetLocalMatrix(*each);
        return place;
    }

    static MVector ToVector(const MPoint& point) { return {point.x, point.y, point.z}; }

    /// Compares each point of the mesh with the sum over its influences.
    static void Check(const std::string& change) {
        Node& skin = Get("skinCluster1");
        const double envelope = skin["envelope"].GetNumber();
        // The sum below is in world space while the mesh keeps its points in the space of its
        // shape, hence the way back.
        const MMatrix toShape = GetPlace(Get("leg")).inverse();
        const auto rest = std::dynamic_pointer_cast<Mesh>(GetUndeformedGeometry(*Get("leg").GetShape()));
        const auto shown = GetMesh(*Get("leg").GetShape());
        const auto influences = GetInfluences(skin);
        for (int i = 0; i < 9; i++) {
            const MPoint point = rest->points[std::size_t(i)];
            MVector world;
            for (int joint = 0; joint < int(influences.size()); joint++) {
                // Takes a point from the shape to the world as it was at binding, then into the
                // joint's space, then to where the joint is now.
                const MMatrix move = skin["geomMatrix"].GetMatrix() *
                                     skin["bindPreMatrix"].GetElement(joint).GetMatrix() *
                                     GetPlace(*influences[std::size_t(joint)]);
                // The weights count as they stand and are not scaled to a sum of 1.
                world = world + ToVector(point * move) * GetSkinWeight(skin, i, joint);
            }
            const MVector skinned = ToVector(MPoint(world.x, world.y, world.z) * toShape);
            // At an envelope of 0.25, three quarters of the resting point and one quarter of the
            // skinned one are added.
            const MVector wanted = ToVector(point) * (1 - envelope) + skinned * envelope;
            EXPECT_TRUE(ToVector(shown->points[std::size_t(i)]).isEquivalent(wanted, 1e-9))
                << change << ", point " << i;
        }
    }
};

TEST_F(SkinTest, PointsFollowWhateverMovesThem) {
    const auto bound = GetMesh(*Get("leg").GetShape());
    EXPECT_TRUE(ToVector(bound->points[4]).isEquivalent({1, 1, 1}, 1e-12)) << "binding moves nothing";

    // Each must be seen at once, though the points have just been asked for.
    const char* const changes[] = {
        "setAttr knee.translateX 5",
        "setAttr hip.rotateZ 1",
        "setAttr rig.scaleY 3",
        "setAttr body.translateY -4",
        "setAttr skinCluster1.envelope 0.25",
        "setAttr skinCluster1.weightList[1].weights[0] 0.5",
        "setAttr skinCluster1.geomMatrix -type \"matrix\" 1 0 0 0 0 1 0 0 0 0 2 0 0 3 0 1",
        "setAttr skinCluster1.bindPreMatrix[1] -type \"matrix\" 1 0 0 0 0 2 0 0 0 0 1 0 0 0 7 1",
        "connectAttr driver.translate hip.translate",
        "setAttr driver.translateZ 9",
        "connectAttr driver.scaleX driver.rotateY; connectAttr driver.rotateY knee.rotateY",
        "setAttr driver.scaleX 0.5",
        "setAttr shelf.translateX 2; parent rig shelf",
        "parent leg shelf",
        "setAttr shelf.rotateX 1",
        "delete knee",
    };
    // The changes pile up and their order matters: the driver is connected first and moved
    // afterwards, so that the second step reaches the points only through the connection.
    for (const char* change : changes) {
        Run(change);
        Check(change);
    }
}

TEST_F(SkinTest, PointsFollowCurvesAndWhatDrivesThem) {
    Key("driver.translateX", {0, 4});
    MFnAnimCurve driven(Key("hip.translateY", {3}));
    Run("connectAttr driver.translateX " + std::string(driven.name().asChar()) + ".input");
    // The times end with a step back to 0, so that going backwards must be noticed, too.
    for (const double time : {0.5, 1.0, 0.0}) {
        GetScene().currentTime = time;
        Check("time " + std::to_string(time));
    }
    driven.addKeyframe(MTime(1, MTime::kSeconds), -6);
    Check("one more key");
    // The curve goes at time 1 and the check is made at 0, so the hip must no longer follow the
    // time through it.
    GetScene().currentTime = 1;
    Run("delete " + std::string(driven.name().asChar()));
    GetScene().currentTime = 0;
    Check("no curve any more");
}

TEST_F(SkinTest, PointsThatNothingHoldsStay) {
    Run("setAttr knee.translateX 5; select -r leg.vtx[4]; skinPercent -tv hip 0 -tv knee 0 skinCluster1");
    const auto shown = GetMesh(*Get("leg").GetShape());
    // Without weights the sum would put the point at the world's origin; it has to stay at rest
    // instead. Its neighbour below shows that the knee did move the mesh.
    EXPECT_TRUE(ToVector(shown->points[4]).isEquivalent({1, 1, 1}));
    EXPECT_FALSE(ToVector(shown->points[3]).isEquivalent({0, 0, 1}));
}

TEST_F(SkinTest, WherePointsAreSelectedOnlyTheirShapesAreBound) {
    MakeMesh("muscle");
    // Points of the leg are selected, so the leg is what gets bound, and the muscle, selected as a
    // whole, becomes an influence beside the hip.
    Run("select -r muscle hip leg.vtx[0:1]; newSkinCluster \"-toSelectedBones -mi 2 -dr 4\"");
    EXPECT_EQ(GetInfluences(Get("skinCluster2")), (std::vector<Node*>{&Get("muscle"), &Get("hip")}));
    EXPECT_EQ(GetOutputShape(Get("skinCluster2"), 0), Get("leg").GetShape());
    EXPECT_EQ(FindDeformer(*Get("muscle").GetShape(), MFn::kSkinCluster), nullptr);
}

} // namespace
