/*
 * Checks that skins, clusters and blend shapes put points where the host shows them.
 * GetWorldPoints works out the points of the exported scene from its shapes and links,
 * GetHostPoints asks the host for the same points, and Measure returns the largest distance
 * between the two over two seconds of animation. The other tests look at what such a distance
 * can't show: names, hints and numbers of links, bind poses, dialogs and the nodes that targets
 * leave behind.
 */
#include "host/api/mfndata.h"
#include "host/api/mfndeformer.h"
#include "host/deformers.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/scene/kozapose.h"
#include "tests/plugin/deformedscene.h"
#include "tests/plugin/export/exportscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

/// Skins, clusters and blend shapes.
class OzaTavoExportDeformersTest : public DeformedScene<ExportScene> {
protected:
    OzaTavoExportDeformersTest() {
        // Keys that a reducer takes away move points by up to its tolerance.
        Set(Params::kExportApplyCstKeyRed, false);
    }
    // The up axis belongs to the shared scene, so it is set back even when a test ends early.
    ~OzaTavoExportDeformersTest() override { Run("upAxis -axis y"); }

    /// Where a reader puts the points of a node.
    static std::vector<KOzaVector4> GetWorldPoints(KOzaNode& node, KTime time) {
        KOzaGeometry& geometry = *node.GetGeometry();
        std::vector<KOzaVector4> points(geometry.GetControlPoints(),
                                        geometry.GetControlPoints() + geometry.GetControlPointsCount());
        // Each shape counts its offsets from the points at rest. Taking them from points that an
        // earlier shape has moved would make the result depend on the order of the shapes.
        const std::vector<KOzaVector4> base = points;
        for (int shape = 0; shape < geometry.GetShapeCount(); ++shape) {
            const double percent = geometry.GetShapeChannel(node.GetCurrentTakeNode(), shape)->Evaluate(time);
            for (std::size_t i = 0; i < points.size(); ++i)
                points[i] += (geometry.GetShape(shape)->GetControlPoints()[i] - base[i]) * (percent / 100);
        }

        std::vector<KOzaVector4> moved(points.size());
        for (int i = 0; i < geometry.GetLinkCount(); ++i) {
            const KOzaLink& link = *geometry.GetLink(i);
            KOzaXMatrix bound, nodeBound;
            // Read from the right, the product takes a point from the mesh to the world as it was
            // when bound, from there into the space of the link, and then to where the link stands
            // at this time. If nothing has moved since binding, the last two matrices cancel out.
            const KOzaXMatrix matrix = link.GetLink()->GetGlobalFromCurrentTake(time) *
                                       link.GetTransformLinkMatrix(nodeBound).Inverse() *
                                       link.GetTransformMatrix(bound);
            for (int j = 0; j < link.GetControlPointIndicesCount(); ++j) {
                const auto point = std::size_t(link.GetControlPointIndices()[j]);
                // Each link adds its share by weight. A point that no link names stays at zero and
                // so shows up as a large distance. An index outside of the points makes at()
                // throw.
                moved.at(point) += matrix.MultT(points[point]) * link.GetControlPointWeights()[j];
            }
        }
        // Without links the points simply follow their node.
        if (geometry.GetLinkCount() == 0)
            for (std::size_t i = 0; i < points.size(); ++i)
                moved[i] = node.GetGlobalFromCurrentTake(time).MultT(points[i]);
        return moved;
    }

    /// What the host shows at the time of the scene, by the numbers of the file's points.
    static std::vector<std::pair<int, MPoint>> GetHostPoints(const char* name, const KOzaGeometry& geometry) {
        std::vector<std::pair<int, MPoint>> points;
        MDagPath path = FindPath(name);
        path.extendToShape();
        const MFnMesh mesh(path);
        const MFnNurbsSurface surface(path);
        if (const KOzaNurb* nurb = dynamic_cast<const KOzaNurb*>(&geometry)) {
            for (int i = 0; i < nurb->GetControlPointsCount(); ++i) {
                points.emplace_back(i, MPoint());
                // The file's U direction runs along the host's V. With a U count of 4, point 6 is
                // the host's control vertex (1, 2).
                surface.getCV(i / nurb->GetUCount(), i % nurb->GetUCount(), points.back().second,
                              MSpace::kWorld);
            }
            return points;
        }
        // A mesh with hard edges has a point for each corner there.
        int polygon = 0;
        for (MItMeshPolygon iterator(path); !iterator.isDone(); iterator.next(), ++polygon)
            for (int corner = 0; corner < int(iterator.polygonVertexCount()); ++corner) {
                // Pairs are made corner by corner, as the file may number its points differently
                // from the host's vertices. A vertex shared by several polygons appears several
                // times, which does no harm to a maximum. Surfaces have returned above, so the
                // cast sees meshes only.
                points.emplace_back(static_cast<const KOzaMesh&>(geometry).GetPolygonVertex(polygon, corner),
                                    MPoint());
                mesh.getPoint(iterator.vertexIndex(corner), points.back().second, MSpace::kWorld);
            }
        return points;
    }

    /// The largest distance between the points in the host and in a scene, over two seconds.
    static double Measure(const char* name, KOzaScene& scene) {
        KOzaNode& node = *scene.GetRootNode()->FindChild(name);
        // When the file has this node, it carries the change of axes and scale. The host's points
        // pass through its matrix before they are compared; without the node both spaces are the
        // same.
        KOzaNode* world = scene.GetRootNode()->FindChild("Oza_Root");
        const KOzaXMatrix toFile = world ? world->GetGlobalFromDefaultTake() : KOzaXMatrix();
        double largest = 0;
        // Looks at 17 moments, every third frame at 24 frames a second. The host's time and the
        // time for the file are set from the same number, so both sides show the same moment.
        for (int frame = 0; frame <= 48; frame += 3) {
            tavo::GetScene().currentTime = frame / 24.0;
            KTime time;
            time.SetSecondDouble(frame / 24.0);
            const std::vector<KOzaVector4> points = GetWorldPoints(node, time);
            for (const auto& [index, there] : GetHostPoints(name, *node.GetGeometry())) {
                const KOzaVector4 difference =
                    toFile.MultT({there.x, there.y, there.z, 1}) - points.at(std::size_t(index));
                largest = std::max(largest, MVector(difference[0], difference[1], difference[2]).length());
            }
        }
        // The next export or measurement should start from time 0 again and not from the end of
        // this one.
        tavo::GetScene().currentTime = 0;
        return largest;
    }

    static std::vector<std::string> GetPoseNames(const KOzaScene& scene) {
        std::vector<std::string> names;
        for (int i = 0; i < scene.GetPoseCount(); ++i)
            names.emplace_back(scene.GetPose(i)->GetNameWithoutNameSpacePrefix().ToChars());
        return names;
    }
};

} // namespace

TEST_F(OzaTavoExportDeformersTest, SkinnedPointsMoveAsInTheHost) {
    // The sleeve is blended as well as skinned, which covers the order of the two, and the glove
    // is checked beside it. Neither the bind pose nor the points doubled for hard edges may change
    // where anything ends up.
    MakeDressedArm();
    for (const bool hasBindPose : {true, false})
        for (const bool isHard : {true, false}) {
            Set(Params::kExportBindPose, hasBindPose);
            Set(Params::kExportHardEdges, isHard);
            KOzaScene& scene = Export();
            EXPECT_EQ(FindExported("sleeve")->GetGeometry()->GetShapeCount(), 1);
            EXPECT_LT(Measure("sleeve", scene), 1e-5);
            EXPECT_LT(Measure("glove", scene), 1e-5);
        }
}

TEST_F(OzaTavoExportDeformersTest, EveryFormOfFileHasTheSameSkins) {
    MakeDressedArm();
    MakeTube("tube", MFnNurbsSurface::kPeriodic);
    Bind("shoulder elbow tube");
    // Files of version 5 can't tell that a joint takes back its parent's scale.
    Run("setAttr shoulder.scale 1 1 1; upAxis -axis z");
    // Together with the Z axis this makes the space of the file differ from the host's in
    // direction and size, so bound matrices and points must be converted alike. Measure takes the
    // change into account through the root node.
    Params::UserParamsRef()->SetDoubleParam(Params::kExportMasterScale, 2);
    Set(Params::kExportHardEdges, true);
    LoadEveryForm([](KOzaScene& scene) {
        for (const char* name : {"sleeve", "glove", "tube"})
            EXPECT_LT(Measure(name, scene), 1e-4) << name;
    });
}

TEST_F(OzaTavoExportDeformersTest, SkinnedSurfacesOfAnyFormMoveAsInTheHost) {
    MakeArm();
    const std::vector<std::string> names = MakeSleeveTubes();
    MoveArm();
    KOzaScene& scene = Export();
    for (const std::string& name : names) {
        // Each tube must be linked to all three nodes of the arm, whatever the form of its
        // surface.
        EXPECT_EQ(FindExported(name.c_str())->GetGeometry()->GetLinkCount(), 3);
        EXPECT_LT(Measure(name.c_str(), scene), 1e-5) << name;
    }
}

TEST_F(OzaTavoExportDeformersTest, LinksLeaveOutWeightsOfNoAccount) {
    MakeArm();
    MakeSheet("sleeve");
    const std::string skin = Bind("shoulder elbow sleeve");
    // All points hang on the shoulder at first. Point 3 then gets 0.0005 of the elbow, too little
    // to be kept, and point 7 gets 0.3. The elbow's link must therefore hold point 7 alone.
    Run("skinPercent -tv shoulder 1 -tv elbow 0 " + skin +
        " sleeve.vtx[*];"
        "skinPercent -tv shoulder 0.9995 -tv elbow 0.0005 " +
        skin +
        " sleeve.vtx[3];"
        "skinPercent -tv shoulder 0.7 -tv elbow 0.3 " +
        skin + " sleeve.vtx[7]");
    Export();
    const KOzaGeometry& geometry = *FindExported("sleeve")->GetGeometry();
    ASSERT_EQ(geometry.GetLinkCount(), 2);
    const KOzaLink& link = *geometry.GetLink(1);
    EXPECT_EQ(link.GetLink(), FindExported("elbow"));
    ASSERT_EQ(link.GetControlPointIndicesCount(), 1);
    EXPECT_EQ(link.GetControlPointIndices()[0], 7);
    EXPECT_FLOAT_EQ(float(link.GetControlPointWeights()[0]), 0.3f);
}

// Bind poses.

TEST_F(OzaTavoExportDeformersTest, BindPosesHoldAllThatWasBound) {
    MakeArm();
    MakeSheet("sleeve");
    Bind("elbow sleeve");
    // Taken before the body moves. The pose has to show the elbow where it was bound and not where
    // it stands at the time of the export.
    const MMatrix bound = FindPath("elbow").inclusiveMatrix();
    Run("setAttr body.translateX 9");
    const KOzaScene& scene = Export();
    ASSERT_EQ(scene.GetPoseCount(), 1);
    const KOzaPose& pose = *scene.GetPose(0);
    std::vector<std::string> names;
    for (int i = 0; i < pose.GetCount(); ++i)
        names.emplace_back(pose.GetNode(i)->GetNameWithoutNameSpacePrefix().ToChars());
    // Only the elbow was bound, yet its parents up to the body belong to the pose too. The mesh
    // comes first, then the joint, then its parents from the nearest upwards, which makes the
    // elbow number 1 below.
    EXPECT_THAT(names, ElementsAre("sleeve", "elbow", "shoulder", "body"));
    EXPECT_TRUE(MMatrix(pose.GetMatrix(1)).isEquivalent(bound, 1e-9));
}

TEST_F(OzaTavoExportDeformersTest, NodesWithoutBindPoseAreAskedForOnce) {
    MakeArm();
    for (const char* name : {"sleeve", "glove"}) {
        MakeSheet(name);
        Bind((std::string("elbow ") + name).c_str());
    }
    MoveArm();
    Run("delete bindPose1 bindPose2");
    // Deleting the pose nodes is not enough, because each joint keeps a bind matrix of its own.
    // Overwriting these leaves the exporter no record of where the joints were bound.
    for (const char* name : {"shoulder", "elbow"})
        FindPlug(name, "bindPose").setValue(MFnMatrixData().create());

    const auto& dialogs = tavo::Windows::Get().GetDialogs();
    for (const bool isWanted : {true, false}) {
        tavo::Windows::Get().Clear();
        if (!isWanted)
            Run("prepareAnswer \"No\"");
        KOzaScene& scene = Export();
        // A yes gives a pose for each of the two skins and three dialogs in all. A no, prepared
        // above, ends the matter after the single question, although two skins lack a pose.
        EXPECT_EQ(scene.GetPoseCount(), isWanted ? 2 : 0);
        EXPECT_EQ(dialogs.size(), isWanted ? 3u : 1u);
        // The links don't depend on it.
        EXPECT_LT(Measure("sleeve", scene), 1e-5);
    }

    // With nobody to ask, the answer counts as no: there is no pose and no dialog, and the reason
    // goes to the log.
    Set(Params::kExportShowUI, false);
    tavo::Windows::Get().Clear();
    EXPECT_EQ(Export().GetPoseCount(), 0);
    EXPECT_TRUE(dialogs.empty());
    exporter.reset();
    EXPECT_THAT(Read(log), HasSubstr("elbow\n\tNo bind poses in the hierarchy"));
}

TEST_F(OzaTavoExportDeformersTest, AConflictTakesOnePoseOnly) {
    for (const char* name : {"left", "right"})
        Make("joint", name);
    for (const char* name : {"a", "b", "c"})
        MakeSheet(name);
    Bind("left a");
    // The joint moves between its two bindings, so the first two skins disagree about where it was
    // bound. The first one keeps its pose and the second loses it. The third has another joint and
    // must not be affected.
    Run("setAttr left.translateX 3");
    Bind("left b");
    Bind("right c");
    EXPECT_THAT(GetPoseNames(Export()), ElementsAre("skinCluster1", "skinCluster3"));
    const auto& dialogs = tavo::Windows::Get().GetDialogs();
    ASSERT_EQ(dialogs.size(), 1u);
    EXPECT_THAT(dialogs[0].message, HasSubstr("conflicting data on these elements : \n\n     / left\n"));
}

TEST_F(OzaTavoExportDeformersTest, PivotNodesBelongToTheSkeleton) {
    MakeDressedArm();
    // The turned axis gives the elbow a pivot to be written as separate nodes before and after it.
    // Those stand in the chain between the joints, so they must be in the pose, and the skin must
    // still move as in the host.
    Run("setAttr shoulder.scale 1 1 1; setAttr elbow.rotateAxis 0.3 0 0");
    Set(Params::kExportPivotToNull, true);
    KOzaScene& scene = Export();
    EXPECT_LT(Measure("sleeve", scene), 1e-5);
    EXPECT_LT(Measure("glove", scene), 1e-5);
    EXPECT_GE(scene.GetPose(0)->Find("elbow__Pre_"), 0);
    EXPECT_GE(scene.GetPose(0)->Find("elbow__Post_"), 0);
}

TEST_F(OzaTavoExportDeformersTest, FailingCallsLeaveTheHostAsItWas) {
    // The dressed arm has skins and blend shapes, so each of the calls below has work to do during
    // an export.
    MakeDressedArm();
    for (const char* operation :
         {"MPlug::setValue", "MFnMatrixData::matrix", "MDagPath::getAPathTo", "MFnSkinCluster::getWeights",
          "MFnBlendShapeDeformer::getTargets", "MItMeshPolygon::MItMeshPolygon"})
        FailEach(operation, [this] { Export(); });
}

// Clusters.

TEST_F(OzaTavoExportDeformersTest, ClustersBecomeLinksWithHints) {
    MakeSheet("hose");
    MakeSheet("pipe");
    // The cluster holds three points of one sheet and the whole of another, to cover both ways of
    // naming members.
    MakeClusterWithLamp("pull", {"hose.vtx[3:5]", "pipeShape"});
    Run("percent -v 0.5 pull hose.vtx[4]");
    const struct {
        bool isRelative;
        const char* hint;
        int count;
    } cases[] = {{true, "WeightedRelativeCluster", 1}, {false, "WeightedCluster", 2}};
    for (const auto& [isRelative, hint, count] : cases) {
        FindPlug("pull", "relative").setValue(isRelative);
        Export();
        const KOzaGeometry& hose = *FindExported("hose")->GetGeometry();
        ASSERT_EQ(hose.GetLinkCount(), count);
        const KOzaLink& link = *hose.GetLink(0);
        EXPECT_STREQ(link.GetUserData("Tavo_ClusterHint"), hint);
        EXPECT_EQ(link.GetAssociateModel(), FindExported("group"));
        ASSERT_EQ(link.GetControlPointIndicesCount(), 3);
        // The weight of 0.5 was given to point 4, the second of the three points in the link.
        EXPECT_EQ(link.GetControlPointWeights()[1], 0.5);
        // A whole shape stands for all its points.
        EXPECT_EQ(FindExported("pipe")->GetGeometry()->GetLink(0)->GetControlPointIndicesCount(), 9);

        // The handle shines along another axis than in the host, and still nothing has moved.
        ASSERT_TRUE(link.GetLink() == FindExported("lamp") && link.GetLink()->GetLight());
        KOzaXMatrix matrix;
        EXPECT_TRUE(link.GetTransformLinkMatrix(matrix) == link.GetLink()->GetGlobalFromDefaultTake());
    }
    const KOzaLink& compensation = *FindExported("hose")->GetGeometry()->GetLink(1);
    EXPECT_STREQ(compensation.GetUserData("Tavo_ClusterHint"), "CompensationCluster");
    EXPECT_EQ(compensation.GetLink(), FindExported("group"));
    // The compensation takes its points at full weight, whatever weight the cluster gives them.
    EXPECT_EQ(compensation.GetControlPointWeights()[1], 1);
}

TEST_F(OzaTavoExportDeformersTest, RigidBindingHasALinkForEachJoint) {
    MakeSheet("rod");
    Make("joint", "bone");
    Make("joint", "tip", "bone");
    // The second joint goes to another place on the rod, so that each of the two joints is the
    // closest one for some points.
    Run("setAttr tip.translate 2 0 2; select -r bone tip rod; newBindSkin \"-byClosestPoint "
        "-toSelectedBones\"");
    Export();
    const KOzaGeometry& rod = *FindExported("rod")->GetGeometry();
    std::vector<std::string> hints;
    int count = 0;
    for (int i = 0; i < rod.GetLinkCount(); ++i) {
        hints.emplace_back(rod.GetLink(i)->GetUserData("Tavo_ClusterHint").ToChars());
        count += hints.back() == "RigidBind" ? rod.GetLink(i)->GetControlPointIndicesCount() : 0;
    }
    EXPECT_THAT(hints, ElementsAre("RigidBind", "RigidBind", "CompensationCluster"));
    // With rigid binding each point belongs to one joint, so the two links together must name the
    // nine points of the sheet once. The compensation link names points again and is left out of
    // the sum.
    EXPECT_EQ(count, 9);
}

// Blend shapes.

TEST_F(OzaTavoExportDeformersTest, BlendedPointsMoveAsInTheHost) {
    for (const char* name : {"face", "smile", "frown", "blink", "grin", "hat"})
        MakeSheet(name, name[0] == 'f' && name[1] == 'a' ? 0 : name[1] - 'a');
    // Something below a target has to be exported. The grin must then stay as an empty node that
    // holds the ring, while the other targets vanish.
    Make("transform", "ring", "grin");
    // The smile is blended itself, and the frown was deleted.
    MFnBlendShapeDeformer inner = Blend("smileShape", "inner", {"grinShape"});
    FindPlug("inner", "weight[0]").setValue(0.5);
    Blend("faceShape", "moods", {"smileShape", "frownShape", "blinkShape"});
    Key("moods", "weight[0]", {0, 1});
    FindPlug("moods", "weight[2]").setValue(0.5);
    Run("delete frown");
    // Takes the frown's entries out of both arrays, which leaves a gap between 0 and 2. The blink
    // must still find its own weight and not that of a neighbour.
    tavo::GetScene().FindPlug("moods.weight")->RemoveElement(1);
    tavo::GetScene().FindPlug("moods.targetBase[0].targetWeight")->RemoveElement(1);
    Blend("faceShape", "clothes", {"hatShape"});
    FindPlug("clothes", "weight[0]").setValue(0.0);

    KOzaScene& scene = Export();
    // These are the smile, the blink and the hat. The hat comes from a second deformer and counts
    // although its weight is 0.
    EXPECT_EQ(FindExported("face")->GetGeometry()->GetShapeCount(), 3);
    EXPECT_LT(Measure("face", scene), 1e-5);
    EXPECT_TRUE(!FindExported("smile") && !FindExported("blink") && !FindExported("hat"));
    ASSERT_TRUE(FindExported("ring"));
    EXPECT_TRUE(FindExported("grin")->GetNull());
}

TEST_F(OzaTavoExportDeformersTest, TargetsThatMoveOthersKeepTheirPlace) {
    for (const char* name : {"face", "smile", "coat"})
        MakeSheet(name, name[0] == 's');
    Blend("faceShape", "moods", {"smileShape"});
    // The smile is a blend target and at the same time moves the points of the coat. Dropping it
    // like other targets would leave the coat's link without a node, so it stays as an empty node
    // with its animation.
    Run("select -r smile coat.vtx[*]; newSkinCluster \"-toSelectedBones\"");
    Key("smile", "translateX", {0, 3, 1});
    KOzaScene& scene = Export();
    ASSERT_TRUE(FindExported("smile") && FindExported("smile")->GetNull());
    EXPECT_LT(Measure("coat", scene), 1e-5);
}

TEST_F(OzaTavoExportDeformersTest, InstancesHaveAllShapesAndTheFirstHasTheLinks) {
    MakeSheet("first");
    MakeSheet("target", 1);
    Make("transform", "second");
    // The shape now has two parents, so the same mesh appears below both nodes.
    tavo::GetScene().AddInstance(*tavo::GetScene().Find("firstShape"), *tavo::GetScene().Find("second"));
    Make("joint", "bone");
    Blend("firstShape", "blend", {"targetShape"});
    Bind("bone first");
    Export();
    for (const char* name : {"first", "second"}) {
        const KOzaGeometry& geometry = *FindExported(name)->GetGeometry();
        // Both nodes need the blend shape, but the joint moves the points for the first one alone.
        EXPECT_EQ(geometry.GetShapeCount(), 1);
        EXPECT_EQ(geometry.GetLinkCount(), name[0] == 'f' ? 1 : 0);
    }
}

TEST_F(OzaTavoExportDeformersTest, TargetsThatDoNotFitAreToldOnceForEachBase) {
    MakeSheet("face");
    MakeSheet("other");
    MFnMesh triangle;
    for (const char* name : {"flat", "small"}) {
        // A triangle has three points where the sheet has nine, so it can't give a full set of
        // moved points.
        const MObject mesh = triangle.create(3, 1, {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}}, {3}, {0, 1, 2});
        MFnDependencyNode(mesh).setName(name);
    }
    const MFnBlendShapeDeformer blend = Blend("faceShape", "blend", {"flat", "small", "other"});
    Run("delete other");
    Export();
    const KOzaGeometry& face = *FindExported("face")->GetGeometry();
    ASSERT_EQ(face.GetShapeCount(), 2);
    // Point 8 has no counterpart in the triangle and must stay where the base has it. The shape is
    // kept, filled up with points of the base.
    EXPECT_TRUE(face.GetShape(0)->GetControlPoints()[8] == face.GetControlPoints()[8]);
    EXPECT_TRUE(FindExported("flat") && FindExported("small"));
    const auto& dialogs = tavo::Windows::Get().GetDialogs();
    // Two targets don't fit and one is gone, which makes two dialogs: one for the misfits of this
    // base, which begins with flat, and one for the weight whose target was deleted.
    ASSERT_EQ(dialogs.size(), 2u);
    EXPECT_THAT(dialogs[0].message, HasSubstr("The TargetObject :  / flat"));
    EXPECT_THAT(dialogs[1].message, HasSubstr("weight slider : blend.otherShape is not available"));
}
