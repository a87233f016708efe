/*
 * Builds small scenes in memory, saves and reloads them, and checks that what was set on their
 * nodes is still there. Each test runs once per file format: the fixture makes an empty scene,
 * AddNode fills it, Reload writes and reads it in the format of the test parameter, and Find picks
 * nodes out of either scene by name. Where version 5 can't keep something as it is, the tables say
 * what becomes of it. Several tests look at the source scene too, because saving must not change
 * how it moves.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaopticalreference.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozatakenode.h"
#include "ozafilesdk/nodes/kozauserproperty.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

namespace ozaplugins_200602 {

using Exporter = KOzaExporter;

/// What only some nodes have, and what comes back of it in either version.
class NodeFiles : public SceneFileTest, public testing::WithParamInterface<Exporter::EFileFormat> {
protected:
    // Nodes go directly under the root and are found again by name, so a name should occur only
    // once in a test.
    KOzaNode* AddNode(const char* name, KOzaNodeAttribute* attribute = nullptr) {
        KOzaNode* node = CreateNode(name, mScene->GetRootNode());
        node->SetNodeAttribute(attribute);
        return node;
    }
    // The value is set last, when the property already belongs to the node.
    KOzaUserProperty* AddProperty(KOzaNode& node, const char* name, const char* type, double value) {
        KOzaUserProperty* property = mManager->CreateKOzaUserProperty(name, type, "");
        property->ModifyFlag(KOzaUserProperty::eUser, true);
        property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        node.AddProperty(property);
        property->SetDefaultValue(value);
        return property;
    }
    // Hides the Reload of the base class. A test that saves another scene than mScene has to call
    // SceneFileTest::Reload with that scene and GetParam().
    KOzaScene& Reload() { return SceneFileTest::Reload(*mScene, GetParam()); }
    // The name must exist in the scene, since the result of the search is dereferenced without a
    // check.
    static KOzaNode& Find(KOzaScene& scene, const char* name) {
        return *scene.GetRootNode()->FindChild(name);
    }

    bool IsBeforeVersion6() const { return GetParam() == Exporter::eOZA5ASCII; }

    // This runs while the fixture is constructed, so mManager must be ready when the base
    // constructor ends. Each test has a fixture, and thus a scene, of its own.
    KOzaScene* mScene = mManager->CreateKOzaScene();
};

INSTANTIATE_TEST_SUITE_P(Versions, NodeFiles, testing::Values(Exporter::eOZAASCII, Exporter::eOZA5ASCII),
                         [](const auto& info) {
                             // The result is added to the test's name, as in HoldCameras/Version5.
                             return info.param == Exporter::eOZAASCII ? "Version6" : "Version5";
                         });

/// Names that attributes have too, and names that differ in the type that old files put behind them.
TEST_P(NodeFiles, HoldUserPropertiesOfAnyName) {
    // Version 5 adds the type to a name that lacks it: "X" returns as "X (Real)", while "Size
    // (Real)" stays. "Size" would become "Size (Real)", which is taken, so it gets the type twice.
    // "mass" does too, although "Mass (Real)" differs in case, so names that differ only in case
    // count as equal. The values differ so that two mixed-up properties show.
    const struct {
        const char* Name;
        const char* NameFromVersion5;
        double Value;
    } properties[] = {{"Size", "Size (Real) (Real)", 1},
                      {"Size (Real)", "Size (Real)", 2},
                      {"X", "X (Real)", 3},
                      {"Intensity", "Intensity (Real)", 4},
                      {"Mass (Real)", "Mass (Real)", 5},
                      {"mass", "mass (Real) (Real)", 6}};
    // Null, marker and light have a size or an intensity themselves, which properties called
    // "Size" and "Intensity" could be mistaken for.
    KOzaNode* nodes[] = {AddNode("Plain"), AddNode("Null", mManager->CreateKOzaNull()),
                         AddNode("Mark", mManager->CreateKOzaMarker()),
                         AddNode("Lamp", mManager->CreateKOzaLight())};
    for (KOzaNode* node : nodes) {
        for (const auto& property : properties)
            AddProperty(*node, property.Name, "Real", property.Value);
        // Nothing stands behind one of an unknown type.
        AddProperty(*node, "Odd", "Unidentified", 0);
    }
    // This node is not in the list above and has no properties. Only its attribute has to come
    // back.
    AddNode("Stage", mManager->CreateKOzaOpticalReference());

    KOzaScene& loaded = Reload();
    for (const char* name : {"Plain", "Null", "Mark", "Lamp"}) {
        KOzaNode& node = Find(loaded, name);
        for (const auto& property : properties) {
            const char* expected = IsBeforeVersion6() ? property.NameFromVersion5 : property.Name;
            KOzaUserProperty* found = node.FindPropertyByName(expected);
            ASSERT_TRUE(found) << name << ": " << expected;
            double value = 0;
            found->GetDefaultValue(value);
            EXPECT_EQ(value, property.Value) << name << ": " << expected;
        }
    }
    // Nobody set these three, so they must still be 100. A 1, 2 or 4 would be the value of a user
    // property that was read into the attribute.
    EXPECT_EQ(Find(loaded, "Null").GetNull()->GetSize(), 100);
    EXPECT_EQ(Find(loaded, "Mark").GetMarker()->GetSize(), 100);
    EXPECT_EQ(Find(loaded, "Lamp").GetLight()->GetDefaultIntensity(), 100);
    EXPECT_TRUE(Find(loaded, "Stage").GetOpticalReference());
    // The longer names belong to the file. The node in memory keeps the short one.
    EXPECT_TRUE(nodes[0]->FindPropertyByName("Size")) << "saving renamed it";
}

TEST_P(NodeFiles, HoldTheReachOfEffectors) {
    KOzaMarker* marker = mManager->CreateKOzaMarker();
    marker->SetType(KOzaMarker::eEffectorIK);
    AddNode("Goal", marker);
    marker->SetIKPivot({1, 2, 3, 1});
    marker->SetDefaultIKReachTranslation(40);
    KOzaScene& loaded = Reload();
    KOzaMarker& read = *Find(loaded, "Goal").GetMarker();
    EXPECT_EQ(read.GetDefaultIKReachTranslation(), 40);
    // The rotation reach was never set, so a value here would have come from the translation.
    EXPECT_EQ(read.GetDefaultIKReachRotation(), 0);
    EXPECT_EQ(read.GetIKPivot()[2], 3);

    // The next file has it in properties as well.
    read.SetDefaultIKReachTranslation(60);
    // This saves the scene that was loaded, not mScene, so 60 must win over the 40 that came from
    // the first file.
    EXPECT_EQ(
        Find(SceneFileTest::Reload(loaded, GetParam()), "Goal").GetMarker()->GetDefaultIKReachTranslation(),
        60);
}

TEST_P(NodeFiles, HoldCameras) {
    KOzaCamera* camera = mManager->CreateKOzaCamera();
    AddNode("Eye", camera);
    KOzaCamera* top = mScene->GetGlobalCameraSettings().GetCameraProducerTop();
    // One camera hangs on a node, the other belongs to the global settings of the scene. Both get
    // the same values, so one loop can check both after loading.
    for (KOzaCamera* changed : {camera, top}) {
        changed->SetOrthoZoom(2);
        changed->SetDefaultFocalLength(77);
    }

    KOzaScene& loaded = Reload();
    for (const KOzaCamera* read :
         {Find(loaded, "Eye").GetCamera(), loaded.GetGlobalCameraSettings().GetCameraProducerTop()}) {
        EXPECT_EQ(read->GetOrthoZoom(), 2);
        EXPECT_EQ(read->GetDefaultFocalLength(), 77);
    }
}

/// The switcher counts its own list, whatever the order of the nodes.
TEST_P(NodeFiles, HoldWhichCameraIsActive) {
    // The nodes are made in the opposite order to the switcher's list below. Camera 3 is Zenith by
    // the list, but would be Aside by the nodes.
    for (const char* name : {"Zenith", "Back", "Aside"})
        AddNode(name, mManager->CreateKOzaCamera());
    KOzaNode* node = mScene->GetCameraSwitcher();
    for (const char* name : {"Aside", "Model::Back", "Model::Zenith"})
        node->GetCameraSwitcher()->AddCameraName(name);
    // Indices count from 1, names from 0, hence the "- 1" in the checks: index 3 is name 2.
    node->GetCameraSwitcher()->SetDefaultCameraIndex(3);
    mScene->CreateTake("Cut");
    node->SetCurrentTakeNode("Cut");
    KFCurve* curve = node->GetCurrentTakeNode()->GetCameraIndex();
    curve->KeySetValue(curve->KeyAdd(KTime(0)), 1);

    KOzaNode* read = Reload().GetCameraSwitcher();
    const KOzaCameraSwitcher& switcher = *read->GetCameraSwitcher();
    EXPECT_STREQ(switcher.GetCameraName(switcher.GetDefaultCameraIndex() - 1), "Model::Zenith");
    // The next line uses the current take node, so the test has to stop if the take is missing.
    ASSERT_TRUE(read->SetCurrentTakeNode("Cut"));
    const int key = static_cast<int>(read->GetCurrentTakeNode()->GetCameraIndex()->KeyGetValue(0));
    // The key holds 1, which is name 0. It was added as "Aside" without a prefix and is read with
    // one.
    EXPECT_STREQ(switcher.GetCameraName(key - 1), "Model::Aside");
}

/// Where files have no place for pivots, curves take them over, and the next save finds them done.
TEST_P(NodeFiles, HoldWhatPivotsDo) {
    KOzaNode* arm = AddNode("Arm");
    arm->SetDefaultR({10, 20, 30, 1});
    arm->SetRotationActive(true);
    arm->SetPreRotation(KOzaNode::eSourceSet, {15, 25, 5, 0});
    arm->SetRotationPivot(KOzaNode::eSourceSet, {1, 0, 4, 0});
    // A copy from before the first save. Both rounds compare with it, so an error can't add up
    // unnoticed from one save to the next.
    const KOzaXMatrix expected = arm->GetGlobalFromDefaultTake();
    const KOzaCharacterPose& pose = *mScene->GetCharacterPose(mScene->CreateCharacterPose("Stand"));
    // The pose gets its copy of the arm while the pivots are still untouched by saving, so it has
    // to be converted by itself.
    KOzaCharacterPose::CopyNode(mScene->GetRootNode(), pose.GetRootNode());
    for (int save = 0; save < 2; ++save) {
        KOzaScene& loaded = Reload();
        // The arm and its copy in the pose, each in the saved and in the loaded scene.
        for (KOzaNode* node : {arm, &Find(loaded, "Arm"), pose.GetRootNode()->GetChild(0),
                               loaded.GetCharacterPose(0)->GetRootNode()->GetChild(0)}) {
            const double* matrix = node->GetGlobalFromDefaultTake();
            for (int i = 0; i < 16; ++i)
                EXPECT_NEAR(matrix[i], static_cast<const double*>(expected)[i], 1e-5) << save;
        }
    }
}

/// What limits leave of an animation stays, also where pivots and limits have no place side by side.
TEST_P(NodeFiles, HoldWhatPivotsDoToLimitedNodes) {
    constexpr auto kSet = KOzaNode::eSourceSet;
    constexpr auto kT = KOzaLimits::eTranslationLimits, kR = KOzaLimits::eRotationLimits;
    // IsActive switches the rotation limits only, whereas Kind says which limits get the range
    // from zero to Max. LimitedAxes are the axes whose maximum is still on after saving as version
    // 5. "Ordered" starts outside its range: X is 50 and Z is 70 where 40 and 60 are allowed. As
    // its matrices must stay while no axis remains limited, the curves have to contain the limited
    // motion.
    const struct {
        const char* Name;
        bool IsActive;
        ERotationOrder Order;
        KOzaVector4 R, PreRotation, RotationOffset, RotationPivot;
        KOzaLimits::ELimitKind Kind;
        KOzaVector4 Max;
        const char* LimitedAxes;
    } cases[] = {
        // 120 degrees about Y are also 60, with 180 about X and Z.
        {"Bent", true, eEulerXYZ, {0, 120, 0, 0}, {0, 40, 30, 0}, {}, {}, kR, {0, 130, 0, 0}, "XYZ"},
        {"Turned", true, eEulerXYZ, {0, 120, 0, 0}, {}, {}, {1, 0, 4, 0}, kR, {0, 130, 0, 0}, "XYZ"},
        {"Wound", true, eEulerXYZ, {0, 400, 0, 0}, {}, {}, {1, 0, 4, 0}, kR, {0, 410, 0, 0}, "XYZ"},
        {"Ordered", true, eEulerZYX, {50, 20, 70, 0}, {}, {}, {}, kR, {40, 40, 60, 0}, ""},
        {"Idle", false, eEulerXZY, {50, 20, 70, 0}, {0, 9, 3, 0}, {}, {1, 0, 4, 0}, kR, {9, 9, 9, 0}, "XYZ"},
        {"Slider", false, eEulerXYZ, {0, 20, 0, 0}, {}, {5, 0, 0, 0}, {}, kT, {2, 0, 0, 0}, "XYZ"},
        {"Swing", false, eEulerXYZ, {0, 20, 0, 0}, {}, {5, 0, 0, 0}, {1, 0, 4, 0}, kT, {2, 0, 0, 0}, "Y"},
    };
    for (const auto& row : cases) {
        KOzaNode* node = AddNode(row.Name);
        node->SetRotationActiveProperty(true);
        node->GetLimits().SetRotationLimitActive(row.IsActive);
        node->SetDefaultR(row.R);
        node->SetRotationOrder(kSet, row.Order);
        node->SetPreRotation(kSet, row.PreRotation);
        node->SetRotationOffset(kSet, row.RotationOffset);
        node->SetRotationPivot(kSet, row.RotationPivot);
        // This object works on the limits of the node itself. The check below makes another one
        // for the same node and finds these settings.
        KOzaLimits limits(node, row.Kind);
        limits.SetLimitMinActive(true, true, true);
        // All minimums are zero, so an axis whose maximum is zero as well can't move at all. That
        // is why "Bent" must not become 180, 60, 180: X and Z would be forced back to 0.
        limits.SetLimitMin({});
        limits.SetLimitMaxActive(true, true, true);
        limits.SetLimitMax(row.Max);
    }

    // They move to and beyond their limits.
    const KTime end(KTime::kTicksPerSecond);
    mScene->CreateTake("Move");
    for (const auto& row : cases) {
        KOzaNode& node = Find(*mScene, row.Name);
        node.SetCurrentTakeNode("Move");
        // Each curve rises by 20 within a second. Y of "Bent" goes from 120 to 140, past its
        // maximum of 130, and X of "Slider" from 0 to 20, past 2.
        for (KFCurve* curve :
             {node.GetCurrentTakeNode()->GetTranslationX(), node.GetCurrentTakeNode()->GetEulerRotationY()}) {
            curve->KeyInsertValue(KTime(0), curve->GetValue());
            curve->KeyInsertValue(end, curve->GetValue() + 20);
        }
    }
    // Gives five matrices: number 0 is the default take, and 1 to 4 are the start, one third, two
    // thirds and the end of the move.
    const auto getMatrices = [end](KOzaNode& node) {
        node.SetCurrentTakeNode("Move");
        std::vector<KOzaXMatrix> matrices = {node.GetGlobalFromDefaultTake()};
        for (int part = 0; part <= 3; ++part)
            matrices.push_back(node.GetGlobalFromCurrentTake(KTime(end.GetTicks() / 3 * part)));
        return matrices;
    };

    // Taken for all nodes before anything is saved, because saving as version 5 also switches off
    // limits in mScene.
    std::vector<std::vector<KOzaXMatrix>> expected;
    for (const auto& row : cases)
        expected.push_back(getMatrices(Find(*mScene, row.Name)));
    for (int save = 0; save < 2; ++save) {
        KOzaScene& loaded = Reload();
        for (std::size_t i = 0; i < std::size(cases); ++i) {
            // Both scenes must show the same axes. The saved one may lose limits as well, as long
            // as its matrices stay.
            for (KOzaScene* scene : {mScene, &loaded}) {
                KOzaNode& node = Find(*scene, cases[i].Name);
                const std::vector<KOzaXMatrix> matrices = getMatrices(node);
                for (std::size_t time = 0; time < matrices.size(); ++time)
                    for (int row = 0; row < 4; ++row)
                        EXPECT_LT(matrices[time].GetRow(row).Distance(expected[i][time].GetRow(row)), 1e-3)
                            << cases[i].Name << " at " << time << (scene == mScene ? ", saved" : ", loaded");
                bool isLimited[3];
                KOzaLimits(&node, cases[i].Kind).GetLimitMaxActive(isLimited[0], isLimited[1], isLimited[2]);
                // Lists the limited axes by letter: false, true, false gives "Y".
                std::string axes;
                for (int axis = 0; axis < 3; ++axis)
                    axes += isLimited[axis] ? std::string(1, "XYZ"[axis]) : "";
                EXPECT_EQ(axes, IsBeforeVersion6() ? cases[i].LimitedAxes : "XYZ") << cases[i].Name;
            }
        }
    }
}

/// Each axis has a minimum and a maximum of its own, or none. They count whether or not their kind is active.
TEST_P(NodeFiles, HoldLimitsOfSingleAxes) {
    constexpr const char* kNames[] = {"Inactive", "Active"};
    for (const bool isActive : {false, true}) {
        const KOzaNodeLimits limits = AddNode(kNames[isActive])->GetLimits();
        // The loop works on copies, yet what they set arrives at the node, as the loaded file
        // shows.
        for (KOzaLimits kind : {limits.mTranslationLimits, limits.mRotationLimits, limits.mScalingLimits}) {
            kind.SetLimitActive(isActive);
            // X has only a minimum, Y only a maximum and Z neither, so a file that keeps one
            // switch per axis or per kind would fail.
            kind.SetLimitMinActive(true, false, false);
            kind.SetLimitMin({-3, 0, 0, 0});
            kind.SetLimitMaxActive(false, true, false);
            kind.SetLimitMax({0, 7, 0, 0});
        }
    }

    KOzaScene& loaded = Reload();
    for (const bool isActive : {false, true}) {
        const KOzaNodeLimits read = Find(loaded, kNames[isActive]).GetLimits();
        for (const KOzaLimits& kind : {read.mTranslationLimits, read.mRotationLimits, read.mScalingLimits}) {
            bool min[3], max[3];
            kind.GetLimitMinActive(min[0], min[1], min[2]);
            kind.GetLimitMaxActive(max[0], max[1], max[2]);
            EXPECT_EQ(kind.GetLimitActive(), isActive);
            EXPECT_TRUE(min[0] && max[1]);
            EXPECT_FALSE(min[1] || min[2] || max[0] || max[2]);
            EXPECT_EQ(kind.GetLimitMin()[0], -3);
            EXPECT_EQ(kind.GetLimitMax()[1], 7);
            // The maximum of X was 0 and off. It needn't return exactly, but a huge number that
            // means "no limit" must not appear.
            EXPECT_LT(std::abs(kind.GetLimitMax()[0]), 2) << "what is off has an ordinary value";
        }
    }
}

/// 120 degrees about Y are also 180 about X and Z and 60 about Y, which these limits don't allow.
TEST_P(NodeFiles, HoldWhatLimitsLeaveAsItIs) {
    KOzaNode* joint = AddNode("Joint");
    joint->SetDefaultR({0, 120, 0, 1});
    // Only X is limited, to 30 either way. As 180, 60, 180 the same rotation would have its X cut
    // to 30 and the joint would turn elsewhere.
    KOzaLimits limits = joint->GetLimits().mRotationLimits;
    limits.SetLimitActive(true);
    limits.SetLimitMinActive(true, false, false);
    limits.SetLimitMin({-30, 0, 0, 0});
    limits.SetLimitMaxActive(true, false, false);
    limits.SetLimitMax({30, 0, 0, 0});

    KOzaNode& loaded = Find(Reload(), "Joint");
    for (KOzaNode* node : {joint, &loaded}) {
        node->SetCurrentTakeNode(0);
        // The comparison has no tolerance, since angles that nothing limits should not be worked
        // out anew from a matrix.
        EXPECT_EQ(node->GetLocalRFromDefaultTake(true), KOzaVector4(0, 120, 0, 0))
            << (node == joint ? "saved" : "loaded");
    }
}

} // namespace ozaplugins_200602
