/*
 * Checks that skins, clusters and bind poses deform as before once a scene has gone through a
 * file. Most tests build a deformed scene, Remember where its points are over two seconds, export
 * and import it, and let Measure find the largest distance from there. What the points can't show,
 * such as bind matrices, influences and set members, is read from the host directly. Remember has
 * to come before any change that the import is meant to undo, as Measure compares with the list it
 * left.
 */
#include "host/api/mfndata.h"
#include "host/deformers.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "tests/plugin/deformedscene.h"
#include "tests/plugin/import/roundtripscene.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

/// Skins, clusters and bind poses.
class OzaTavoImportSkinTest : public DeformedScene<RoundTripScene> {
protected:
    /// The points of a shape in the world, over two seconds.
    static std::vector<MPoint> GetPoints(const std::string& name) {
        std::vector<MPoint> points;
        MDagPath path = FindPath(name.c_str());
        path.extendToShape();
        // Nine samples, a quarter of a second apart at 24 frames per second. They follow one
        // another in one list, so two lists can be compared only if the shape has the same number
        // and order of points.
        for (int frame = 0; frame <= 48; frame += 6) {
            tavo::GetScene().currentTime = frame / 24.0;
            if (path.hasFn(MFn::kNurbsSurface)) {
                const MFnNurbsSurface surface(path);
                for (int u = 0; u < surface.numCVsInU(); ++u)
                    for (int v = 0; v < surface.numCVsInV(); ++v)
                        surface.getCV(u, v, points.emplace_back(), MSpace::kWorld);
                continue;
            }
            for (MItMeshVertex iterator(path); !iterator.isDone(); iterator.next())
                MFnMesh(path).getPoint(iterator.index(), points.emplace_back(), MSpace::kWorld);
        }
        // Back to the start, so that an export or import after this doesn't begin at second 2.
        tavo::GetScene().currentTime = 0;
        return points;
    }

    /// Remembers where the points of these shapes are, over two seconds.
    void Remember(const std::vector<std::string>& names) {
        // Only the latest call counts.
        before.clear();
        for (const std::string& name : names)
            before.emplace_back(name, GetPoints(name));
    }
    /// The largest distance that any of them has from its place in a scene that has grown by the factor.
    double Measure(double scale = 1) const {
        double largest = 0;
        for (const auto& [name, points] : before) {
            const std::vector<MPoint> after = GetPoints(name);
            // A shape with too many or too few points fails here. The loop then goes through those
            // that both lists have, so it can't run past the end of either.
            EXPECT_EQ(after.size(), points.size()) << name;
            for (std::size_t i = 0; i < std::min(after.size(), points.size()); ++i)
                largest = std::max(largest, (after[i] - points[i] * scale).length());
        }
        return largest;
    }
    /// The same for a scene that goes out and in again.
    double MeasureRound(const std::vector<std::string>& names, double scale = 1) {
        Remember(names);
        GoRound();
        return Measure(scale);
    }

    static MMatrix GetMatrix(const char* node, const char* attribute) {
        MObject matrix;
        FindPlug(node, attribute).getValue(matrix);
        return MFnMatrixData(matrix).matrix();
    }

    std::vector<std::pair<std::string, std::vector<MPoint>>> before;
};

} // namespace

TEST_F(OzaTavoImportSkinTest, SkinnedPointsMoveAsBefore) {
    MakeDressedArm();
    const MMatrix bindPose = GetMatrix("elbow", "bindPose");
    EXPECT_LT(MeasureRound({"sleeve", "glove"}), 1e-4);
    // The points could be right with another bind pose too, so the joint's own matrix is compared
    // as well.
    EXPECT_TRUE(GetMatrix("elbow", "bindPose").isEquivalent(bindPose, 1e-5));
}

TEST_F(OzaTavoImportSkinTest, SurfacesOfAnyFormMoveAsBefore) {
    MakeArm();
    const std::vector<std::string> names = MakeSleeveTubes();
    MoveArm();
    EXPECT_LT(MeasureRound(names), 1e-4);
    // Starts from the surfaces that the first import made, so these must be fit for export again.
    EXPECT_LT(MeasureRound(names), 1e-4);
}

TEST_F(OzaTavoImportSkinTest, EachJointHoldsWhatItHeldWhateverItsName) {
    // Both sides have an arm and a hand, so a joint is known only by its path. An import that went
    // by names alone would bind a sleeve to the wrong side.
    for (const std::string side : {"left", "right"}) {
        Make("transform", side.c_str());
        Make("joint", "arm", side.c_str());
        Make("joint", "hand", (side + "|arm").c_str());
        MakeSheet(side + "Sleeve");
        Run("setAttr " + side + "|arm|hand.translate 2 0 1");
        Bind((side + "|arm " + side + "|arm|hand " + side + "Sleeve").c_str());
    }
    // The right hand is bound again elsewhere.
    Run("setAttr right|arm|hand.translate 1 2 0; setAttr right|arm|hand.rotate 0 2 0");
    MakeSheet("glove");
    Bind("right|arm|hand glove");
    Key("right|arm|hand", "rotateY", {0, 2.5, 1});
    Key("right|arm", "translateZ", {0, 1, 2});
    Key("left|arm", "rotateX", {0, 1, 2});

    const std::vector<std::string> names = {"leftSleeve", "rightSleeve", "glove"};
    EXPECT_LT(MeasureRound(names), 1e-4);
    for (const char axis : {'y', 'z'}) {
        tavo::GetScene().upAxis = axis;
        Params::UserParamsRef()->SetDoubleParam(Params::kImportMasterScale, 2);
        // Each round remembers the points anew, so the factor is that of its own import: 2 here
        // and 1 below, however much the scene has grown in earlier rounds.
        EXPECT_LT(MeasureRound(names, 2), 1e-4) << axis;
        Params::UserParamsRef()->SetDoubleParam(Params::kImportMasterScale, 1);
        EXPECT_LT(MeasureRound(names), 1e-4) << axis;
    }
}

TEST_F(OzaTavoImportSkinTest, MergedSkinsGoToTheJointsThatAreThere) {
    MakeDressedArm();
    const MMatrix bindPose = GetMatrix("elbow", "bindPose");
    Remember({"sleeve", "glove"});
    Export();
    // The glove has to come back bound to the joints that are still in the scene, while the sleeve
    // keeps its place and the elbow its bind pose.
    Run("delete glove");
    ASSERT_FALSE(ImportFile(Params::kMerge).error());
    EXPECT_LT(Measure(), 1e-4);
    EXPECT_TRUE(GetMatrix("elbow", "bindPose").isEquivalent(bindPose, 1e-5));
}

TEST_F(OzaTavoImportSkinTest, ShapesMergedIntoSkinsBlendBeforeJointsMove) {
    MakeDressedArm();
    Remember({"sleeve"});
    Export();
    // The sleeve keeps its skin, so the returning shapes must go in before it. Offsets added after
    // the skin would not turn with the joints.
    Run("delete muscles");
    ASSERT_FALSE(ImportFile(Params::kMerge).error());
    EXPECT_LT(Measure(), 1e-4);
}

TEST_F(OzaTavoImportSkinTest, OldFilesHaveTurnsInNodesOfTheirOwn) {
    MakeDressedArm();
    Run("setAttr shoulder.scale 1 1 1; setAttr elbow.rotateAxis 0.3 0 0");
    Set(Params::kExportPivotToNull, true);
    Set(Params::kImportNullsToPivot, true);
    // The file has to be text, since it is edited below.
    Set(Params::kAsciiOza, true);
    Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, "OZA53_KV55");
    Remember({"sleeve", "glove"});
    Export();

    // No program writes such files any more.
    std::string text = Read(file);
    const auto replace = [&](const std::string& old, const std::string& replacement) {
        // Goes on behind the text just put in. The replacement for MultiLayer contains the text it
        // replaces, and searching it again would never end.
        for (std::size_t i = 0; (i = text.find(old, i)) != text.npos; i += replacement.size())
            text.replace(i, old.size(), replacement);
    };
    replace("OZAVersion: 5800", "OZAVersion: 5700");
    replace("\n    MultiLayer: 0", "\n    MultiLayer: 0\n    Pivots: { Package: { PivotEnabled: 1 } }");
    // The temporary stream is closed at the end of this statement, so the whole text is on disk
    // before the import reads it.
    std::ofstream(file) << text;

    // They may stay.
    for (const bool isFoldedBack : {true, false}) {
        Set(Params::kImportNullsToPivot, isFoldedBack);
        tavo::GetScene().Clear();
        ASSERT_FALSE(ImportFile(Params::kCreate).error());
        EXPECT_LT(Measure(), 1e-4) << isFoldedBack;
        // Folded back, the turn lies in the elbow and its extra node is gone. Otherwise the node
        // remains, and the points must be the same either way.
        EXPECT_EQ(tavo::GetScene().Find("elbow__Post_") == nullptr, isFoldedBack);
    }
}

TEST_F(OzaTavoImportSkinTest, MeshesDeformMeshes) {
    MakeSheet("muscle");
    MakeSheet("coat");
    Make("joint", "bone");
    Run("setAttr bone.translate 2 0 2; select -r bone muscle coat.vtx[*]; newSkinCluster \"-toSelectedBones "
        "-mi 5 "
        "-dr 4\"");
    // The muscle's motion pulls the coat along, so losing it as an influence would show in the
    // points.
    Key("muscle", "translateY", {0, 1, 2});
    Set(Params::kImportDeformNullsAsJoints, false);
    EXPECT_LT(MeasureRound({"muscle", "coat"}), 1e-4);

    // What is no joint can be left out.
    Set(Params::kImportDeformNullsAsJoints, true);
    GoRound();
    EXPECT_EQ(Run("skinCluster -q -inf coat"), tavo::Answer{"bone"});
    EXPECT_THAT(Read(log), HasSubstr("they are ignored:\n\tmuscle\n\tThe resulting"));
}

TEST_F(OzaTavoImportSkinTest, LinksToOneNodeAddUpAndMissingNodesAreNamed) {
    Set(Params::kImportDeformNullsAsJoints, false);
    KOzaNode* bone = Add("bone");
    KOzaNode* coat = Add("coat", bone);
    KOzaMesh* mesh = writer.CreateKOzaMesh();
    mesh->InitControlPoints(3);
    for (int i = 0; i < 3; ++i)
        mesh->GetControlPoints()[i] = {double(i % 2), 0, double(i / 2), 1};
    mesh->BeginPolygon(-1, -1, -1);
    for (int i = 0; i < 3; ++i)
        mesh->AddPolygon(i, -1);
    coat->SetNodeAttribute(mesh);
    // The host has no node for the second one.
    for (KOzaNode* node : {bone, Add("RootNode"), Add("hand"), bone}) {
        KOzaLink* link = writer.CreateKOzaLink();
        link->SetLinkMode(KOzaLink::eNormalize);
        link->SetLink(node);
        // The mesh has three points. 99 lies outside and must do no harm, and point 1 is in no
        // link, so its weight stays 0.
        for (const int point : {2, 0, 99})
            link->AddControlPointIndex(point, 0.125);
        mesh->AddLink(link);
    }

    // The links ask for normalized weights themselves, so the result is the same with and without
    // the option.
    for (const bool isNormalized : {false, true}) {
        tavo::GetScene().Clear();
        Set(Params::kImportForceWeightNormalize, isNormalized);
        ASSERT_FALSE(Import(Params::kCreate).error());
        EXPECT_EQ(Run("skinCluster -q -inf coat"), (tavo::Answer{"bone", "hand"}));
        tavo::Node& skin = *tavo::GetScene().Find("skinCluster1");
        for (const int point : {0, 2}) {
            EXPECT_FLOAT_EQ(float(tavo::GetSkinWeight(skin, point, 0)), 2 / 3.f);
            EXPECT_FLOAT_EQ(float(tavo::GetSkinWeight(skin, point, 1)), 1 / 3.f);
        }
        EXPECT_EQ(tavo::GetSkinWeight(skin, 1, 0), 0);
    }
    EXPECT_THAT(Read(log), HasSubstr("does not have them, they are ignored:\n\tRootNode\n"));
    EXPECT_THAT(Read(log), HasSubstr("Warning: The skin is parented to the deforming bone (bone)."));
}

TEST_F(OzaTavoImportSkinTest, RigidBindingHoldsTheSamePoints) {
    MakeSheet("rod");
    Make("joint", "bone");
    Make("joint", "tip", "bone");
    Run("setAttr tip.translate 2 0 2; select -r bone tip rod; newBindSkin \"-byClosestPoint "
        "-toSelectedBones\"");
    // The joints have moved since.
    Key("tip", "translateX", {-5, 0});
    // Finds the set in the written scene and returns the line after its name, which lists the
    // members.
    const auto getMembers = [] {
        const std::string text = tavo::GetScene().Write(), set = "set tipClusterSet\n";
        const std::size_t start = text.find(set) + set.size();
        return text.substr(start, text.find('\n', start) - start);
    };
    const std::string members = getMembers();
    // Makes sure that a real list was found; two wrong pieces of text could be equal as well.
    EXPECT_THAT(members, HasSubstr("rod.vtx["));
    GoRound();
    EXPECT_EQ(getMembers(), members);
}

TEST_F(OzaTavoImportSkinTest, ClustersKeepTheirHandlesAndWeights) {
    MakeSheet("hose");
    MakeSheet("pipe");
    MakeClusterWithLamp("lamp1", {"hose.vtx[3:5]", "pipeShape"});
    Run("percent -v 0.5 lamp1 hose.vtx[4]");
    const MMatrix bound = GetMatrix("lamp1", "bindPreMatrix");
    // The second pass starts from the cluster that the first import made.
    for (const bool isRelative : {true, false}) {
        FindPlug("lamp1", "relative").setValue(isRelative);
        GoRound();
        EXPECT_TRUE(GetMatrix("lamp1", "bindPreMatrix").isEquivalent(bound, 1e-5));
        // Starts with the wrong value, so a plug that can't be read fails the check.
        bool isStillRelative = !isRelative;
        FindPlug("lamp1", "relative").getValue(isStillRelative);
        EXPECT_EQ(isStillRelative, isRelative);
        const auto getWeight = [](const char* plug) {
            double weight = 0;
            FindPlug("lamp1", plug).getValue(weight);
            return weight;
        };
        // Entry 0 is the hose, whose point 4 was set to half. Entry 1 is the pipe, which belongs
        // to the cluster as a whole and keeps full weight.
        EXPECT_EQ(getWeight("weightList[0].weights[4]"), 0.5);
        EXPECT_EQ(getWeight("weightList[1].weights[8]"), 1);
        EXPECT_TRUE(FindPath("lamp").hasFn(MFn::kClusterHandle));
    }
}
