/*
 * Checks the host's meshes, sets, graph walks and deformers on small shapes whose results can be
 * worked out by hand. The usual shape is a strip of two squares on six points, where polygon 0 has
 * the corners 0, 3, 4, 1 and polygon 1 has 1, 4, 5, 2; many expected numbers follow from these
 * lists. Tests act through the plug-in interface and compare what it answers, or look at the nodes
 * behind it. They share one global scene, which the fixture empties before a test. A second
 * fixture stacks deformers on two strips and can rebuild them within a test.
 */
#include "host/api/mfnanimcurve.h"
#include "host/api/mfndata.h"
#include "host/api/mfndeformer.h"
#include "host/api/mfngeometry.h"
#include "host/api/mfnset.h"
#include "host/api/mglobal.h"
#include "host/api/miterators.h"
#include "host/deformers.h"
#include "host/nodetypes.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

namespace {

class GeometryTest : public testing::Test {
protected:
    // Tests spell out automatic names such as mesh1 and blendShape1, which depend on no earlier
    // node having taken them.
    GeometryTest() { tavo::GetScene().Clear(); }

    /// Two squares side by side along X, from 0 to 2; the answer is the transform.
    static MObject MakeStrip(MFnMesh& mesh, double height = 0) {
        // Point i lies at x = i % 3 and z = i / 3, so point 5 is at (2, height, 1).
        const MPointArray points{{0, height, 0}, {1, height, 0}, {2, height, 0},
                                 {0, height, 1}, {1, height, 1}, {2, height, 1}};
        // The squares share the edge between 1 and 4, which makes eight corners on six points.
        // Each runs along Z first and then along X, and Z cross X is +Y, so the normals point up.
        return mesh.create(6, 2, points, {4, 4}, {0, 3, 4, 1, 1, 4, 5, 2});
    }

    // The object must not be empty, since its pointer is followed unchecked. An object of another
    // kind throws std::bad_cast, which ends the test.
    static tavo::Node& GetNode(const MObject& object) { return dynamic_cast<tavo::Node&>(*object.get()); }
};

TEST_F(GeometryTest, MeshesRefuseListsThatDoNotAgree) {
    // Four points allow the indices 0 to 3, so the 4 in one of the rows is the first that is out
    // of range.
    const MPointArray points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const struct {
        MIntArray counts, vertices;
        // -1 stands for a refused mesh. A polygon that repeats a vertex does not refuse the mesh
        // but is left out whole: were 0, 1, 1, 2 in the last row shortened to a triangle, two
        // polygons would be counted, not one.
        int polygons;
    } rows[] = {
        {{3}, {0, 1, 2}, 1},
        {{4}, {0, 1, 2}, -1},
        {{3}, {0, 1, 2, 3}, -1},
        {{3}, {0, 1, 4}, -1},
        {{-3}, {0, 1, 2}, -1},
        {{3, 3}, {0, 1, 1, 0, 1, 2}, 1},
        {{4, 3}, {0, 1, 1, 2, 0, 1, 2}, 1},
    };
    for (const auto& row : rows) {
        // A new function set for each row keeps a refused row from answering with the mesh of the
        // row before.
        MFnMesh mesh;
        MStatus status;
        mesh.create(4, int(row.counts.length()), points, row.counts, row.vertices, MObject(), &status);
        EXPECT_EQ(status ? mesh.numPolygons() : -1, row.polygons);
    }
    MFnMesh mesh;
    // Without the check the repeated vertex is accepted, and the polygon that the table saw
    // dropped now counts.
    mesh.setCheckSamePointTwice(false);
    mesh.create(4, 1, points, {4}, {0, 1, 1, 2});
    EXPECT_EQ(mesh.numPolygons(), 1);
}

TEST_F(GeometryTest, NormalsCountOncePerVertexUntilCornersDiffer) {
    MFnMesh mesh;
    MakeStrip(mesh);
    // Eight corners share six normals, because the corners that meet at a point agree.
    EXPECT_EQ(mesh.numNormals(), 6);
    MVector normal;
    mesh.getVertexNormal(1, normal);
    EXPECT_TRUE(normal.isEquivalent({0, 1, 0}));

    // This changes vertex 4 in polygon 1 alone. Polygon 0 keeps the upward normal there, so that
    // point now needs two and the count is 6 + 1.
    ASSERT_TRUE(mesh.setFaceVertexNormals({{1, 0, 0}}, {1}, {4}));
    EXPECT_EQ(mesh.numNormals(), 7);
    MVectorArray normals;
    mesh.getNormals(normals);
    MDagPath path;
    mesh.getPath(path);
    MItMeshPolygon polygons(path);
    // The iterator starts at polygon 0, and one step leads to polygon 1, whose corners are 1, 4,
    // 5, 2. Its corner 1 is therefore the vertex that was changed.
    ASSERT_TRUE(polygons.next());
    EXPECT_EQ(polygons.vertexIndex(1), 4);
    // A corner's normal index must point into the same list that getNormals fills, even after a
    // vertex has been split.
    EXPECT_TRUE(normals[polygons.normalIndex(1)].isEquivalent({1, 0, 0}));

    // Moving points brings an unlocked normal back and leaves a locked one.
    MPointArray raised{{0, 1, 0}, {1, 1, 0}, {2, 1, 0}, {0, 1, 1}, {1, 1, 1}, {2, 1, 1}};
    ASSERT_TRUE(mesh.setPoints(raised));
    EXPECT_EQ(mesh.numNormals(), 7);
    // Unlocking is followed by another setPoints, with the same points, because that is the step
    // after which the computed normal is expected back.
    ASSERT_TRUE(mesh.unlockFaceVertexNormals({1}, {4}));
    ASSERT_TRUE(mesh.setPoints(raised));
    EXPECT_EQ(mesh.numNormals(), 6);
}

TEST_F(GeometryTest, AVertexWithoutPolygonsHasANormalOfItsOwn) {
    MFnMesh mesh;
    // No polygon uses point 6. It must still count as a normal: without it the one hard corner
    // below would give 6 + 1 = 7, the number of vertices, and the mesh would look smooth.
    const MPointArray points{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {0, 0, 1}, {1, 0, 1}, {2, 0, 1}, {9, 9, 9}};
    mesh.create(7, 2, points, {4, 4}, {0, 3, 4, 1, 1, 4, 5, 2});
    EXPECT_EQ(mesh.numNormals(), 7);
    ASSERT_TRUE(mesh.setFaceVertexNormals({{1, 0, 0}}, {1}, {4}));
    EXPECT_EQ(mesh.numNormals(), 8) << "more than vertices: one is hard";
}

TEST_F(GeometryTest, WorldSpaceMovesWholePointsAndKeepsNormalsUpright) {
    MFnTransform group;
    group.create();
    group.setTranslation({10, 0, 0}, MSpace::kTransform);
    const double scale[] = {2, 1, 1};
    group.setScale(scale);

    MPoint point;
    MFnNurbsSurface surface;
    // In each direction there are two control points of degree 1, and the interface wants points +
    // degree - 1 knots: 2 + 1 - 1 = 2.
    const MDoubleArray knots{0, 1};
    surface.create({{0, 0, 0, 1}, {0, 1, 0, 1}, {1, 0, 0, 0.5}, {1, 1, 0, 1}}, knots, knots, 1, 1,
                   MFnNurbsSurface::kOpen, MFnNurbsSurface::kOpen, true, group.object());
    // The second index runs fastest, so (1, 0) is the third point, with the weight 0.5. The
    // translation counts in full, 1 * 2 + 10 = 12; multiplying the matrix by a row that ends in
    // 0.5 would add 5 instead of 10. The weight comes back unchanged.
    ASSERT_TRUE(surface.getCV(1, 0, point, MSpace::kWorld));
    EXPECT_EQ(point, MPoint(12, 0, 0, 0.5));

    // A triangle that leans: its normal is (1, 1, 0) in its own space.
    MFnMesh mesh;
    mesh.create(3, 1, {{1, 0, 0}, {0, 1, 0}, {0, 1, 1}}, {3}, {2, 1, 0}, group.object());
    MVector normal;
    MPoint a, b;
    mesh.getPoint(0, a, MSpace::kWorld);
    mesh.getPoint(1, b, MSpace::kWorld);
    ASSERT_TRUE(mesh.getVertexNormal(0, normal, MSpace::kWorld));
    // The edge (-1, 1, 0) becomes (-2, 1, 0) in the world. A normal has to go through the inverse
    // transpose, which turns the direction (1, 1, 0) towards (1, 2, 0), and the product is 0.
    // Scaled like an edge it would be (2, 1, 0), and the product -3 before its length is set to 1.
    EXPECT_NEAR(normal * (b - a), 0, 1e-12);
    EXPECT_NEAR(normal.length(), 1, 1e-12);
    MDagPath path;
    mesh.getPath(path);
    MVector same;
    // The iterator has to agree with the function set on world normals.
    ASSERT_TRUE(MItMeshVertex(path).getNormal(same, MSpace::kWorld));
    EXPECT_TRUE(same.isEquivalent(normal));
    // Writing a world normal must undo the group's matrix, or reading it back would apply the
    // scale twice.
    ASSERT_TRUE(mesh.setVertexNormals({normal}, {0}, MSpace::kWorld));
    ASSERT_TRUE(mesh.getVertexNormal(0, same, MSpace::kWorld));
    EXPECT_TRUE(same.isEquivalent(normal));
}

TEST_F(GeometryTest, DataReadFromAPlugIsTheReadersOwn) {
    MFnMesh mesh;
    MakeStrip(mesh);
    MObject data;
    ASSERT_TRUE(mesh.findPlug("outGeometry").getValue(data));
    MFnMesh copy(data);
    // The whole scene as text is compared, so a change would show in whatever node it landed.
    const std::string before = tavo::GetScene().Write();
    ASSERT_TRUE(copy.setPoints(MPointArray(6, {5, 5, 5})));
    EXPECT_EQ(tavo::GetScene().Write(), before);
}

TEST_F(GeometryTest, PartsReadFromAListAreTheReadersOwn) {
    MFnMesh mesh;
    MakeStrip(mesh);
    ASSERT_TRUE(MGlobal::executeCommand("select -r mesh1.f[0]"));
    MSelectionList list;
    MDagPath path;
    MObject parts;
    // The first reading adds face 1 to the component it was given. If that were the selection's
    // own, the second reading would count two faces instead of one.
    for (int reading = 0; reading < 2; reading++) {
        ASSERT_TRUE(MGlobal::getActiveSelectionList(list));
        ASSERT_TRUE(list.getDagPath(0, path, parts));
        EXPECT_EQ(MFnSingleIndexedComponent(parts).elementCount(), 1);
        MFnSingleIndexedComponent(parts).addElement(1);
    }
}

TEST_F(GeometryTest, UVsAndColorsGoToTheirCorners) {
    MFnMesh mesh;
    MakeStrip(mesh);
    ASSERT_TRUE(mesh.renameUVSet("map1", "skin"));
    ASSERT_TRUE(mesh.setUVs({0, 0.5, 1}, {0, 0, 1}, "skin"));
    // The counts add up to 8 but only 7 ids follow.
    EXPECT_FALSE(mesh.assignUVs({4, 4}, {0, 1, 2, 0, 0, 1, 2}, "skin"));
    // The lengths fit here, but id 3 is past the last of the three UVs.
    EXPECT_FALSE(mesh.assignUVs({4, 4}, {0, 1, 2, 3, 0, 1, 2, 0}, "skin"));
    // A count of 0 leaves polygon 0 without UVs, and the four ids belong to the corners of polygon
    // 1.
    ASSERT_TRUE(mesh.assignUVs({0, 4}, {2, 1, 0, 1}, "skin"));
    int id = -1;
    EXPECT_FALSE(mesh.getPolygonUVid(0, 0, id));
    ASSERT_TRUE(mesh.getPolygonUVid(1, 0, id));
    EXPECT_EQ(id, 2);
    // Cutting the list to two UVs leaves corner 0 of polygon 1 with the id 2, which no longer
    // exists, while corner 1 has the id 1 and stays valid.
    ASSERT_TRUE(mesh.setUVs({0, 0.5}, {0, 0}, "skin"));
    EXPECT_FALSE(mesh.getPolygonUVid(1, 0, id)) << "that UV is gone";
    EXPECT_TRUE(mesh.getPolygonUVid(1, 1, id));

    // Vertex 5 is corner 2 of polygon 1, which is how the colour is looked up afterwards. A corner
    // without a colour reads as negative, so it can be told from black.
    ASSERT_TRUE(mesh.setFaceVertexColors({{1, 0, 0}}, {1}, {5}));
    MColorArray colors;
    mesh.getFaceVertexColors(colors);
    EXPECT_EQ(colors[mesh.getFaceVertexColorIndex(1, 2)], MColor(1, 0, 0));
    EXPECT_LT(colors[0].r, 0);
}

TEST_F(GeometryTest, PolygonsMoveFromOneShadingGroupToAnother) {
    MFnMesh mesh;
    const MObject transform = MakeStrip(mesh);
    MSelectionList whole, face;
    whole.add(transform);
    ASSERT_TRUE(face.add(MFnDependencyNode(transform).name() + ".f[1]"));
    MFnSet first, second, marked;
    // Sets made with kRenderableOnly share out the polygons, so a face is in one of them at a
    // time. The set called marked has no such restriction and may hold a face that a shading group
    // holds too.
    first.create(whole, MFnSet::kRenderableOnly);
    second.create(MSelectionList(), MFnSet::kRenderableOnly);
    marked.create(face);
    MSelectionList common;
    ASSERT_TRUE(first.getIntersection(marked.object(), common));
    ASSERT_EQ(common.length(), 1u);
    // The first group holds the shape as a whole, so taking out one face has to leave the other
    // face behind as a member.
    ASSERT_TRUE(first.removeMembers(common));
    ASSERT_TRUE(second.addMembers(common));

    // The indices run by polygon and point into the groups. The sets are looked up at each call,
    // so the lambda shows the state after the latest assignment; its assertions end the lambda,
    // not the test.
    const auto expectGroups = [&](const MFnSet& ofFirst, const MFnSet& ofSecond) {
        MObjectArray groups;
        MIntArray indices;
        ASSERT_TRUE(mesh.getConnectedShaders(0, groups, indices));
        EXPECT_EQ(groups[indices[0]], ofFirst.object());
        EXPECT_EQ(groups[indices[1]], ofSecond.object());
    };
    expectGroups(first, second);

    // The last assignment holds, not the last group, and others need not be left first.
    ASSERT_TRUE(second.addMembers(whole));
    expectGroups(second, second);
    ASSERT_TRUE(first.addMembers(face));
    expectGroups(second, first);
    MObjectArray sets;
    // The second group still holds face 0 of the same shape, but not the face asked for, so it
    // must be missing here.
    MGlobal::getAssociatedSets(face, sets);
    ASSERT_EQ(sets.length(), 2u);
    EXPECT_TRUE(sets[0] == first.object() && sets[1] == marked.object());

    MFnSingleIndexedComponent faces;
    faces.create(MFn::kMeshPolygonComponent);
    EXPECT_FALSE(faces.addElement(-1));
    // One bad index refuses the whole list; the valid 0 must not stay behind, as the count below
    // shows.
    EXPECT_FALSE(faces.addElements({0, -1}));
    EXPECT_EQ(faces.elementCount(), 0);
}

TEST_F(GeometryTest, BlendShapesAddWeightedDifferencesAndLetTheEnvelopeTurnThemOff) {
    MFnMesh base, raised, lowered;
    const MObject transform = MakeStrip(base, 1);
    const MObject up = MakeStrip(raised, 5);
    const MObject down = MakeStrip(lowered, -1);
    MFnBlendShapeDeformer blend;
    blend.create(transform);
    blend.setName("face");
    MFnDependencyNode(up).setName("up");
    raised.setName("smile");
    // Base and target are given by their transforms, so the deformer has to find the shapes below
    // them.
    ASSERT_TRUE(blend.addTarget(transform, 0, up, 1));
    ASSERT_TRUE(blend.addTarget(transform, 1, down, 1));
    const MPlug weights = blend.findPlug("weight");
    // The weight is named after the target's shape, smile, and not after its transform, up.
    EXPECT_EQ(weights[0].name(), "face.smile");
    ASSERT_TRUE(weights[0].setValue(0.5));
    ASSERT_TRUE(blend.findPlug("weight[1]").setValue(0.25));

    const auto getHeight = [&] {
        MPoint point;
        base.getPoint(3, point);
        return point.y;
    };
    // The targets differ from the base by 5 - 1 = 4 and -1 - 1 = -2, which makes 1 + 2 - 0.5 =
    // 2.5. The envelope then scales the sum of the differences but not the base: half of 1.5 gives
    // 1.75.
    EXPECT_DOUBLE_EQ(getHeight(), 1 + 0.5 * 4 - 0.25 * 2);
    blend.setEnvelope(0.5f);
    EXPECT_DOUBLE_EQ(getHeight(), 1 + 0.5 * (0.5 * 4 - 0.25 * 2));
    blend.setEnvelope(0);
    EXPECT_DOUBLE_EQ(getHeight(), 1);

    // An animated weight counts as its keys are now.
    blend.setEnvelope(1);
    MFnAnimCurve curve;
    // The curve takes over weight[1], so the 0.25 set by hand no longer counts. With a single key,
    // its value is the weight: 0 gives a height of 3, and 1 gives 3 - 2 = 1.
    curve.create(blend.findPlug("weight[1]"));
    curve.addKeyframe(MTime(), 0);
    EXPECT_DOUBLE_EQ(getHeight(), 1 + 0.5 * 4);
    curve.setValue(0, 1);
    EXPECT_DOUBLE_EQ(getHeight(), 1 + 0.5 * 4 - 2);

    MObjectArray bases, targets;
    blend.getBaseObjects(bases);
    ASSERT_EQ(bases.length(), 1u);
    EXPECT_EQ(bases[0], base.object());
    // The 0 is the weight's index, so the lowered target at index 1 must not be listed.
    blend.getTargets(bases[0], 0, targets);
    ASSERT_EQ(targets.length(), 1u);
    EXPECT_EQ(targets[0], raised.object());
}

TEST_F(GeometryTest, DeformersKeepTheGeometryOfShapesThatAreGone) {
    MFnMesh base, target;
    MakeStrip(base, 1);
    MakeStrip(target, 5);
    MFnBlendShapeDeformer blend;
    blend.create(base.object());
    ASSERT_TRUE(blend.addTarget(base.object(), 0, target.object(), 1));
    ASSERT_TRUE(blend.findPlug("weight")[0].setValue(0.5));

    MObjectArray inputs;
    blend.getInputGeometry(inputs);
    MPoint point;
    // The target goes first and then the undeformed input. The height has to stay 1 + 0.5 * 4 = 3
    // both times, so the deformer must keep what it had read from them.
    for (const MObject& shape : {target.object(), inputs[0]}) {
        ASSERT_TRUE(MGlobal::deleteNode(shape));
        ASSERT_TRUE(base.getPoint(3, point));
        EXPECT_EQ(point.y, 3);
    }
    // The deformer still computes the shape, but its input is gone, so new points have nowhere to
    // go. Once the deformer is deleted, the shape holds its own points and takes them again.
    EXPECT_FALSE(base.setPoints(MPointArray(6))) << "nothing is left that the change could reach";
    ASSERT_TRUE(MGlobal::deleteNode(blend.object()));
    EXPECT_TRUE(base.setPoints(MPointArray(6)));
}

TEST_F(GeometryTest, WeightsGoByNamesThatScriptsFind) {
    MFnMesh base;
    const MObject transform = MakeStrip(base);
    MFnBlendShapeDeformer blend;
    blend.create(transform);
    int index = 0;
    // The first name is free, the next two are also names of the deformer's own attributes, and
    // the last repeats the first. Whatever name the weight ends up with, a script must be able to
    // find the plug by it.
    for (const char* name : {"target", "groupId", "envelope", "target"}) {
        MFnMesh target;
        MakeStrip(target, 1);
        target.setName(name);
        ASSERT_TRUE(blend.addTarget(transform, index, target.object(), 1));
        const MString weight = blend.findPlug("weight")[index++].name();
        MStringArray answer;
        EXPECT_TRUE(MGlobal::executeCommand("setDrivenKeyframe -q -cd " + weight, answer)) << weight.asChar();
    }
    EXPECT_EQ(blend.findPlug("weight")[0].name(), "blendShape1.target");
    EXPECT_TRUE(blend.findPlug("target").setValue(0.5));
    EXPECT_EQ(blend.findPlug("weight")[3].name(), "blendShape1.weight[3]") << "taken";
}

/// Two strips, each deformed by a blend shape, then a skin cluster, and both by one cluster.
class HistoryTest : public GeometryTest {
protected:
    HistoryTest() { Build(); }

    void Build() {
        // Clearing destroys the nodes that shapes and deformers point to, so both lists are
        // emptied along with the scene and filled again.
        tavo::GetScene().Clear();
        shapes.clear();
        deformers.clear();
        joint.create();
        for (MFnMesh& mesh : meshes) {
            MakeStrip(mesh);
            shapes.push_back(&GetNode(mesh.object()));
            // The order fixes the indices that the tests use: 0 and 1 are the blend shape and skin
            // cluster of the first strip, 2 and 3 those of the second, and 4 is the cluster on
            // both.
            deformers.push_back(tavo::CreateDeformer("blendShape", "", {shapes.back()}));
            deformers.push_back(tavo::CreateSkinCluster({shapes.back()}, {&GetNode(joint.object())}, 5));
        }
        deformers.push_back(tavo::CreateDeformer("cluster", "", shapes));
    }

    /// The nodes of a kind that a walk from a node meets.
    static std::vector<tavo::Node*> Walk(tavo::Node& from, MFn::Type kind,
                                         MItDependencyGraph::Direction direction,
                                         MItDependencyGraph::Level level = MItDependencyGraph::kPlugLevel) {
        std::vector<tavo::Node*> nodes;
        for (MItDependencyGraph walk(MObject(from.shared_from_this()), kind, direction,
                                     MItDependencyGraph::kBreadthFirst, level);
             !walk.isDone(); walk.next())
            nodes.push_back(&GetNode(walk.thisNode()));
        return nodes;
    }

    MFnIkJoint joint;
    MFnMesh meshes[2];
    std::vector<tavo::Node*> shapes, deformers;
};

TEST_F(HistoryTest, ShapesStayWholeWhenTheirDeformersGoInAnyOrder) {
    std::vector<std::size_t> order{0, 1, 2, 3, 4};
    // The fixed seed makes a failing order come up again in the next run.
    std::mt19937 random(1);
    for (int round = 0; round < 4; round++) {
        std::shuffle(order.begin(), order.end(), random);
        // The round before has deleted every deformer, and the pointers to them are stale.
        Build();
        // Counts the deletions. Each pass first checks that the points set in the pass before
        // survived this deletion, then moves them up by 1, so after five deletions both shapes are
        // at 5.
        double height = 0;
        for (const std::size_t each : order) {
            ASSERT_TRUE(MGlobal::deleteNode(MObject(deformers[each]->shared_from_this())));
            for (MFnMesh& mesh : meshes) {
                MPoint point;
                ASSERT_TRUE(mesh.getPoint(5, point));
                EXPECT_EQ(point.y, height);
                ASSERT_TRUE(mesh.setPoints(MPointArray(6, {0, height + 1, 0})));
            }
            height++;
        }
        // Deleting a deformer must also take its group ids and its set, leaving no set but the
        // initial shading group.
        for (const auto& node : tavo::GetScene().GetNodes())
            EXPECT_TRUE(std::string(node->GetType().name) != "groupId" &&
                        (!node->Is(MFn::kSet) || node->GetName() == "initialShadingGroup"))
                << node->GetName();
        // What the last one left behind can go, too.
        for (MFnMesh& mesh : meshes) {
            tavo::Node& shape = GetNode(mesh.object());
            // The shape still reads its points from another node at this stage. Without that
            // source it has to keep the last ones.
            tavo::GetScene().Delete(shape["inGeometry"].GetSource()->GetNode());
            MPoint point;
            ASSERT_TRUE(mesh.getPoint(5, point));
            EXPECT_EQ(point.y, height);
        }
    }
}

TEST_F(HistoryTest, OtherNodesInTheHistoryAreNoPartOfIt) {
    const MFnTransform other(MFnTransform().create());
    const MFnSet set(MFnSet().create({}));
    const MFnDependencyNode deformer(MObject(deformers[0]->shared_from_this()));
    MDGModifier modifier;
    // These two connections make a plain transform look like a group id's node and like a set's
    // deformer. The modifier only makes them in doIt, after the input's present source has been
    // disconnected.
    modifier.connect(other.findPlug("rotateOrder"), deformer.findPlug("input[0].groupId"));
    modifier.connect(other.findPlug("message"), set.findPlug("deformers[0]"));
    tavo::GetScene().DisconnectAll((*deformers[0])["input"].GetElement(0).GetChild(1));
    ASSERT_TRUE(modifier.doIt());
    EXPECT_TRUE(MFnSet(set.object()).addMember(meshes[0].object()));
    ASSERT_TRUE(MGlobal::deleteNode(deformer.object()));
    // Deleting a deformer cleans up its helpers, and a node must not count as one just because it
    // is connected in a helper's place.
    EXPECT_TRUE(tavo::GetScene().Find(other.name().asChar()));
}

TEST_F(HistoryTest, WalksKeepToTheirGeometry) {
    using testing::ElementsAre;
    using testing::IsSupersetOf;
    tavo::Node* other = tavo::CreateCluster("other", nullptr, false);
    // The extra cluster goes on after the shared one, and only on the second shape.
    tavo::AddDeformedShape(*other, *shapes[1]);
    // Nearest first: the shared cluster, the skin cluster, the blend shape. The walk passes
    // through the shared cluster but must not turn into the inputs of the other strip, so 2, 3 and
    // the extra cluster are absent.
    EXPECT_THAT(Walk(*shapes[0], MFn::kGeometryFilter, MItDependencyGraph::kUpstream),
                ElementsAre(deformers[4], deformers[1], deformers[0]));
    EXPECT_THAT(Walk(*shapes[1], MFn::kCluster, MItDependencyGraph::kUpstream),
                ElementsAre(other, deformers[4]));
    // Starting at output 1 of the shared cluster, the walk passes the extra cluster and ends at
    // the second mesh, without meeting the first.
    MItDependencyGraph second(
        MFnDependencyNode(MObject(deformers[4]->shared_from_this())).findPlug("outputGeometry")[1],
        MFn::kMesh, MItDependencyGraph::kDownstream, MItDependencyGraph::kDepthFirst,
        MItDependencyGraph::kPlugLevel);
    EXPECT_EQ(second.thisNode(), meshes[1].object());
    EXPECT_FALSE(second.next());

    // What moves all geometries leads to all; so does every plug at node level.
    EXPECT_THAT(Walk(GetNode(joint.object()), MFn::kMesh, MItDependencyGraph::kDownstream),
                IsSupersetOf({shapes[0], shapes[1]}));
    // At node level the shared cluster no longer separates its geometries, so the skin cluster of
    // the second strip turns up as well.
    EXPECT_THAT(
        Walk(*shapes[0], MFn::kSkinCluster, MItDependencyGraph::kUpstream, MItDependencyGraph::kNodeLevel),
        IsSupersetOf({deformers[1], deformers[3]}));
}

TEST_F(GeometryTest, RigidBindingGivesEachPointToItsClosestBone) {
    MFnMesh mesh;
    MakeStrip(mesh);
    // A chain along X with joints at 0, 1.4 and 5: the bones are the stretches between them.
    MFnIkJoint root, middle, end;
    root.create();
    middle.create(root.object());
    // The points lie at x = 0, 1 and 2. Those at 1 are closer to the middle joint (0.4) than to
    // the root (1), yet they lie beside the root's bone from 0 to 1.4. They go to the root, which
    // tells the distance to a bone from the distance to a joint.
    middle.setTranslation({1.4, 0, 0}, MSpace::kTransform);
    end.create(middle.object());
    end.setTranslation({3.6, 0, 0}, MSpace::kTransform);

    tavo::Node& shape = GetNode(mesh.object());
    // The end joint is not bound, but it still sets where the middle joint's bone ends.
    const auto clusters = tavo::BindRigid({&shape}, {&GetNode(root.object()), &GetNode(middle.object())});
    ASSERT_EQ(clusters.size(), 2u);
    const std::vector<int> expected[] = {{0, 1, 3, 4}, {2, 5}};
    for (std::size_t i = 0; i < 2; i++) {
        const auto& members = tavo::GetMembers(*tavo::GetDeformerSet(*clusters[i]));
        ASSERT_EQ(members.size(), 1u);
        EXPECT_EQ(tavo::GetPointIndices(members.front()), expected[i]);
        EXPECT_EQ(tavo::GetClusterHandle(*clusters[i]), &GetNode(i ? middle.object() : root.object()));
        EXPECT_EQ(tavo::GetOutputIndex(*clusters[i], shape), 0);
    }

    // What binds a joint does not make it look like a cluster handle.
    MDagPath path;
    root.getPath(path);
    EXPECT_FALSE(path.hasFn(MFn::kClusterHandle));
}

TEST_F(GeometryTest, SkinWeightsFollowTheComponentAndRefuseWhatDoesNotFit) {
    MFnMesh mesh;
    MakeStrip(mesh);
    MFnIkJoint a, b;
    a.create();
    b.create();
    b.setTranslation({2, 0, 0}, MSpace::kTransform);
    tavo::Node* node =
        tavo::CreateSkinCluster({&GetNode(mesh.object())}, {&GetNode(a.object()), &GetNode(b.object())}, 5);
    MFnSkinCluster skin(MObject(node->shared_from_this()));
    MDagPath path;
    mesh.getPath(path);

    MFnSingleIndexedComponent points;
    points.create(MFn::kMeshVertexComponent);
    // The points are added out of order on purpose. Setting and reading go by the same component,
    // so the weights must come back in the order in which they were given.
    points.addElements({5, 0});
    MFloatArray weights;
    ASSERT_TRUE(skin.setWeights(path, points.object(), {1}, {0.75f, 0.5f}, false));
    ASSERT_TRUE(skin.getWeights(path, points.object(), 1, weights));
    EXPECT_EQ(weights[0], 0.75f);
    EXPECT_EQ(weights[1], 0.5f);
    // Two points and one influence need two weights, and one is refused.
    EXPECT_FALSE(skin.setWeights(path, points.object(), {1}, {0.75f}, false));
    // The influences are 0 and 1, so 2 does not exist.
    EXPECT_FALSE(skin.setWeights(path, points.object(), {2}, {0.75f, 0.5f}, false));
    // The mesh ends at point 5. Three weights are passed for three points, so the index is the one
    // thing wrong.
    points.addElement(6);
    EXPECT_FALSE(skin.setWeights(path, points.object(), {1}, {1, 1, 1}, false));

    MObjectArray inputs, outputs;
    skin.getInputGeometry(inputs);
    skin.getOutputGeometry(outputs);
    ASSERT_EQ(outputs.length(), 1u);
    EXPECT_EQ(outputs[0], mesh.object());
    // The input is a separate shape with the same number of points, not the deformed mesh itself.
    EXPECT_FALSE(inputs[0] == outputs[0]);
    EXPECT_EQ(MFnMesh(inputs[0]).numVertices(), 6);
}

} // namespace
