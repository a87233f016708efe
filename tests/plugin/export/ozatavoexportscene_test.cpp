/*
 * Builds small host scenes through script and node calls, exports them and checks which nodes come
 * out, where they stand and what kind they are. The hierarchy tests turn the exported tree into
 * lines of text with Describe, so that order, depth, kind and visibility are compared in a single
 * match. Describe exports anew on every call, so options and the selection have to be set before
 * it. The last tests look at what holds for the whole file: the warning about namespaces, the time
 * mode and the span of the take.
 */
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "plugin/ozatavoutility.h"
#include "tests/plugin/export/exportscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::ElementsAre;
using testing::StartsWith;

namespace {

class OzaTavoExportSceneTest : public ExportScene {
protected:
    /// What was exported: a line for each node, with a blank for each node above it.
    std::vector<std::string> Describe() {
        std::vector<std::string> lines;
        Describe(*Export().GetRootNode(), "", lines);
        return lines;
    }

private:
    // Goes depth first and adds a parent before its children, so the list fixes both the hierarchy
    // and the order of siblings.
    static void Describe(const KOzaNode& parent, const std::string& blanks, std::vector<std::string>& lines) {
        for (int i = 0; i < parent.GetChildCount(); ++i) {
            KOzaNode& node = *parent.GetChild(i);
            KOzaNodeAttribute* attribute = node.GetNodeAttribute();
            std::string line = blanks + node.GetNameOnly().ToChars();
            // A node without an attribute gives its bare name. That is how "shelf", a mere place,
            // differs from "shelf Null".
            line += attribute ? std::string(" ") + attribute->GetTypeName().ToChars() : "";
            ETransformInheritType type;
            node.GetTransformationInheritType(type);
            line += type == eInheritRrs ? " compensating" : "";
            line += node.GetVisibility() ? "" : " hidden";
            lines.push_back(line);
            Describe(node, blanks + " ", lines);
        }
    }
};

} // namespace

TEST_F(OzaTavoExportSceneTest, EveryKindOfNodeHasItsPlace) {
    Make("transform", "group");
    Make("transform", "box", "group");
    MakeSheet("sheet");
    Run("parent sheet box; setAttr box.visibility false");
    Make("transform", "groundPlane_transform");
    Make("transform", "onGround", "groundPlane_transform");
    Make("pointConstraint", "constraint", "box");
    Make("joint", "hip");
    Make("joint", "knee", "hip");
    Run("connectAttr hip.scale knee.inverseScale");
    // It also moves the points of a cluster.
    Make("clusterHandle", "handle", "knee");
    // The label alone decides the kind here, as all five are plain transforms: 2 and 3 give Root,
    // 4 gives Limb, 5 gives LimbNode, and kind6 is expected to give no line at all.
    for (const char* id : {"2", "3", "4", "5", "6"}) {
        const MObject node = Make("transform", (std::string("kind") + id).c_str());
        QmSetTarnselID(node, std::atoi(id));
    }
    for (const char* light : {"pointLight", "spotLight", "directionalLight", "ambientLight", "areaLight"})
        MFnDagNode().create(light);
    // Only the shape is hidden, not the transform above it. The exported node stands for both, so
    // it has to come out hidden.
    Run("setAttr spotLight1Shape.visibility false");

    // The ground plane's transform, the constraint and the cluster handle give no line, yet
    // onGround is kept and moves up to the top. The ambient light keeps its node but has no
    // attribute, while the area light is a Light that is hidden.
    EXPECT_THAT(Describe(),
                ElementsAre("group Null", " box Null hidden", "  sheet Mesh", "onGround Null", "hip LimbNode",
                            " knee LimbNode compensating", "kind2 Root", "kind3 Root", "kind4 Limb",
                            "kind5 LimbNode", "pointLight1 Light", "spotLight1 Light hidden",
                            "directionalLight1 Light", "ambientLight1", "areaLight1 Light hidden"));
}

TEST_F(OzaTavoExportSceneTest, OnlyWhatHasAPlaceOfItsOwnIsExported) {
    // Cameras with and without a group that aims them.
    Run("camera; objectMoveCommand; cameraMakeNode 3 \"\"");
    // This node has no camera to aim, so it gives no line.
    Make("lookAt", "idle");
    // A handle that stands where something else puts it.
    Make("ikHandle", "free");
    Make("ikHandle", "driven");
    // The connection is all that tells the two handles apart: free is exported as a Null, and
    // driven is left out.
    Connect("free", "driven", "translate");
    // The character solver's nodes: effectors and the joints that it turns itself become markers.
    Make("zelHandle", "solver");
    Make("zelPivot", "pivot");
    Make("joint", "turned");
    // Being listed in the solver's fkjoints makes this joint an FKEffector instead of a LimbNode.
    // The solver and its pivot give no line themselves.
    Connect(FindPlug("turned", "message"), FindPlug("solver", "fkjoints")[0]);
    Make("zelEffector", "reach");
    Run("setAttr reach.markerLook 3; setAttr reach.radius 0.5");
    // What stands below something else goes along with it.
    Make("transform", "headlight", "persp");

    EXPECT_THAT(Describe(), ElementsAre("camera1_group", " camera1 Camera", " camera1_aim Null",
                                        " camera1_up Null", "free Null", "turned FKEffector",
                                        "reach IKEffector", "persp", " headlight Null"));
    // Describe has just exported the scene, so there is no call of Export here. The look 3 must
    // arrive as a sphere and the radius 0.5 as a size of 50.
    const KOzaMarker& reach = *FindExported("reach")->GetMarker();
    EXPECT_EQ(reach.GetType(), KOzaMarker::eEffectorIK);
    EXPECT_EQ(reach.GetLook(), KOzaMarker::eSphere);
    EXPECT_EQ(reach.GetSize(), 50);
    EXPECT_TRUE(reach.GetColor() == KOzaColor(1, 0, 0, 1));
}

TEST_F(OzaTavoExportSceneTest, EachInstanceStandsBelowItsOwnParent) {
    for (const char* group : {"shelf", "copy"})
        Make("transform", group);
    Make("transform", "tray", "shelf");
    Make("transform", "cup", "tray");
    // The tray now has two parents. It is expected once below each of them along with its cup, and
    // the names in the second branch get a suffix so that they differ from the first.
    tavo::GetScene().AddInstance(*tavo::GetScene().Find("tray"), *tavo::GetScene().Find("copy"));
    EXPECT_THAT(Describe(), ElementsAre("shelf Null", " tray Null", "  cup Null", "copy Null",
                                        " tray_ncl1_1 Null", "  cup_ncl1_1 Null"));
    // Also when one of them is selected.
    Run("select -r copy");
    // Only copy is selected, but the tray below it is also the one below shelf, so both branches
    // come out. The shelf itself is then a mere place and loses its Null.
    Set(Params::kExportSelectionOnly, true);
    EXPECT_THAT(Describe(), ElementsAre("shelf", " tray Null", "  cup Null", "copy Null", " tray_ncl1_1 Null",
                                        "  cup_ncl1_1 Null"));
}

TEST_F(OzaTavoExportSceneTest, ASelectionBringsItsParentsAsMerePlaces) {
    Make("joint", "hip");
    Make("joint", "knee", "hip");
    Run("connectAttr hip.scale knee.inverseScale");
    MFnPointLight().create(Find("knee"), true);
    Make("transform", "bulb", "pointLight1");
    MakeSheet("coat");
    Make("transform", "pin", "coat");
    Make("transform", "other");
    // The skin ties the coat to the hip. As neither is selected, both must still come out without
    // an attribute.
    Run("select -r hip coat; newSkinCluster \"-toSelectedBones\"");
    // Both orders must give the same lines, since the order in the file follows the scene and not
    // the selection. The knee is a mere place too, but still has to compensate for the scale of
    // the hip, or the bulb would stand elsewhere.
    for (const char* selection : {"select -r bulb pin", "select -r pin bulb"}) {
        Run(selection);
        Set(Params::kExportSelectionOnly, true);
        EXPECT_THAT(Describe(), ElementsAre("hip", " knee compensating", "  pointLight1", "   bulb Null",
                                            "coat", " pin Null"));
    }
}

TEST_F(OzaTavoExportSceneTest, RootNodesThatShareANamespaceGiveOneWarning) {
    Run("namespace -add a; namespace -add b; namespace -set a");
    Make("transform", "one");
    Run("namespace -set \":\"; namespace -set b");
    Make("transform", "two");
    Run("namespace -set \":\"");
    Make("transform", "three");
    Make("transform", "four");
    Export();
    // So far a and b have one root node each. The nodes three and four share only the root
    // namespace, which doesn't count.
    EXPECT_TRUE(tavo::Windows::Get().GetDialogs().empty());

    Run("namespace -set b");
    Make("transform", "five");
    Make("transform", "six");
    Run("namespace -set \":\"");
    Export();
    // Now two, five and six share b, which makes one dialog and not one for each node. The
    // assertion also guards the index below.
    ASSERT_EQ(tavo::Windows::Get().GetDialogs().size(), 1u);
    EXPECT_THAT(tavo::Windows::Get().GetDialogs()[0].message, StartsWith("KESTRAVA does not handle shared"));
}

TEST_F(OzaTavoExportSceneTest, TheTimeModeIsTheHostsUnit) {
    struct {
        MTime::Unit unit;
        KTime::ETimeMode mode;
    } const cases[] = {{MTime::k25FPS, KTime::eModePAL}, {MTime::k120FPS, KTime::eMode120}};
    for (const auto& [unit, mode] : cases) {
        MTime::setUIUnit(unit);
        EXPECT_EQ(Export().GetGlobalTimeSettings().GetTimeMode(), mode);
    }
    // The unit is set by a static call, so the last case would otherwise stay in force for the
    // tests that follow.
    MTime::setUIUnit(MTime::k24FPS);
}

TEST_F(OzaTavoExportSceneTest, TakesLastAsLongAsTheHostsPlayback) {
    Make("transform", "box");
    Key("box", "translateX", {0, 1, 2, 3, 4, 5});
    // The range is narrower than what six keys from 0 to 5 suggest, so a span taken from the
    // animation would not pass as one taken from the playback.
    tavo::GetScene().minTime = 2;
    tavo::GetScene().maxTime = 4.5;
    // ASSERT_TRUE leaves only this lambda, so a form without the take is reported and the test
    // goes on.
    LoadEveryForm([](KOzaScene& scene) {
        const KOzaTakeInfo* info = scene.GetTakeInfo("Take 001");
        ASSERT_TRUE(info);
        for (const KTimeSpan& span : {info->mLocalTimeSpan, info->mReferenceTimeSpan}) {
            EXPECT_EQ(span.GetStart().GetSecondDouble(), 2);
            EXPECT_EQ(span.GetStop().GetSecondDouble(), 4.5);
        }
    });
}
