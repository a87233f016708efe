#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozatakenode.h"
#include "ozafilesdk/nodes/kozauserproperty.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

#include <functional>

namespace ozaplugins_200602 {

using Exporter = KOzaExporter;

/// What only some nodes have, and what comes back of it in either version.
class NodeFiles : public SceneFileTest, public testing::WithParamInterface<Exporter::EFileFormat> {
protected:
    KOzaNode* AddNode(const char* name, KOzaNodeAttribute* attribute = nullptr) {
        KOzaNode* node = CreateNode(name, mScene->GetRootNode());
        node->SetNodeAttribute(attribute);
        return node;
    }
    KOzaUserProperty* AddProperty(KOzaNode& node, const char* name, const char* type, double value) {
        KOzaUserProperty* property = mManager->CreateKOzaUserProperty(name, type, "");
        property->ModifyFlag(KOzaUserProperty::eUser, true);
        property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        node.AddProperty(property);
        property->SetDefaultValue(value);
        return property;
    }
    KOzaScene& Reload() { return SceneFileTest::Reload(*mScene, GetParam()); }
    static KOzaNode& Find(KOzaScene& scene, const char* name) {
        return *scene.GetRootNode()->FindChild(name);
    }

    bool IsBeforeVersion6() const { return GetParam() == Exporter::eOZA5ASCII; }

    KOzaScene* mScene = mManager->CreateKOzaScene();
};

INSTANTIATE_TEST_SUITE_P(Versions, NodeFiles, testing::Values(Exporter::eOZAASCII, Exporter::eOZA5ASCII),
                         [](const auto& info) {
                             return info.param == Exporter::eOZAASCII ? "Version6" : "Version5";
                         });

/// Names that attributes have too, and names that differ in the type that old files put behind them.
TEST_P(NodeFiles, HoldUserPropertiesOfAnyName) {
    const struct {
        const char* Name;
        const char* NameFromVersion5;
        double Value;
    } properties[] = {
        {"Size", "Size (Real) (Real)", 1}, {"Size (Real)", "Size (Real)", 2}, {"X", "X (Real)", 3}};
    KOzaNode* nodes[] = {AddNode("Plain"), AddNode("Null", mManager->CreateKOzaNull()),
                         AddNode("Mark", mManager->CreateKOzaMarker())};
    for (KOzaNode* node : nodes) {
        for (const auto& property : properties)
            AddProperty(*node, property.Name, "Real", property.Value);
        // Nothing stands behind one of an unknown type.
        AddProperty(*node, "Odd", "Unidentified", 0);
    }

    KOzaScene& loaded = Reload();
    for (const char* name : {"Plain", "Null", "Mark"}) {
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
    EXPECT_EQ(Find(loaded, "Null").GetNull()->GetSize(), 100);
    EXPECT_EQ(Find(loaded, "Mark").GetMarker()->GetSize(), 100);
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
    EXPECT_EQ(read.GetDefaultIKReachRotation(), 0);
    EXPECT_EQ(read.GetIKPivot()[2], 3);

    // The next file has it in properties as well.
    read.SetDefaultIKReachTranslation(60);
    EXPECT_EQ(
        Find(SceneFileTest::Reload(loaded, GetParam()), "Goal").GetMarker()->GetDefaultIKReachTranslation(),
        60);
}

TEST_P(NodeFiles, HoldCameras) {
    KOzaCamera* camera = mManager->CreateKOzaCamera();
    AddNode("Eye", camera);
    KOzaCamera* top = mScene->GetGlobalCameraSettings().GetCameraProducerTop();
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
    for (const char* name : {"Zenith", "Back", "Aside"})
        AddNode(name, mManager->CreateKOzaCamera());
    KOzaNode* node = mScene->GetCameraSwitcher();
    for (const char* name : {"Model::Aside", "Model::Back", "Model::Zenith"})
        node->GetCameraSwitcher()->AddCameraName(name);
    node->GetCameraSwitcher()->SetDefaultCameraIndex(3);
    mScene->CreateTake("Cut");
    node->SetCurrentTakeNode("Cut");
    KFCurve* curve = node->GetCurrentTakeNode()->GetCameraIndex();
    curve->KeySetValue(curve->KeyAdd(KTime(0)), 1);

    KOzaNode* read = Reload().GetCameraSwitcher();
    const KOzaCameraSwitcher& switcher = *read->GetCameraSwitcher();
    EXPECT_STREQ(switcher.GetCameraName(switcher.GetDefaultCameraIndex() - 1), "Model::Zenith");
    ASSERT_TRUE(read->SetCurrentTakeNode("Cut"));
    const int key = static_cast<int>(read->GetCurrentTakeNode()->GetCameraIndex()->KeyGetValue(0));
    EXPECT_STREQ(switcher.GetCameraName(key - 1), "Model::Aside");
}

/// Where files have no place for pivots, curves take them over, and the next save finds them done.
TEST_P(NodeFiles, HoldWhatPivotsDo) {
    KOzaNode* arm = AddNode("Arm");
    arm->SetDefaultR({10, 20, 30, 1});
    arm->SetRotationActive(true);
    arm->SetPreRotation(KOzaNode::eSourceSet, {15, 25, 5, 0});
    arm->SetRotationPivot(KOzaNode::eSourceSet, {1, 0, 4, 0});
    const KOzaXMatrix expected = arm->GetGlobalFromDefaultTake();
    for (int save = 0; save < 2; ++save) {
        KOzaNode& loaded = Find(Reload(), "Arm");
        for (KOzaNode* node : {arm, &loaded}) {
            const double* matrix = node->GetGlobalFromDefaultTake();
            for (int i = 0; i < 16; ++i)
                EXPECT_NEAR(matrix[i], static_cast<const double*>(expected)[i], 1e-5) << save;
        }
    }
}

/// Limits cut what stands in the curves, and must not cut once more what pivots make of it.
TEST_P(NodeFiles, HoldWhatPivotsDoToLimitedNodes) {
    constexpr auto set = KOzaNode::eSourceSet;
    const auto limitX = [](KOzaLimits limits, double min, double max) {
        limits.SetLimitMinActive(true, false, false);
        limits.SetLimitMin({min, 0, 0, 0});
        limits.SetLimitMaxActive(true, false, false);
        limits.SetLimitMax({max, 0, 0, 0});
    };
    const struct {
        const char* Name;
        KOzaVector4 R;
        std::function<void(KOzaNode&, const KOzaNodeLimits&)> SetUp;
    } cases[] = {
        {"Bent",
         {70, 20, 0, 0},
         [&](KOzaNode& node, const KOzaNodeLimits& limits) {
             node.SetPreRotation(set, {0, 30, 90, 0});
             node.SetRotationPivot(set, {0, 3, 0, 0});
             limitX(limits.mRotationLimits, -45, 45);
         }},
        {"Turned",
         {0, 120, 0, 0},
         [&](KOzaNode& node, const KOzaNodeLimits& limits) {
             node.SetRotationPivot(set, {0, 3, 0, 0});
             limitX(limits.mRotationLimits, -45, 45);
         }},
        {"Ordered",
         {80, 50, 30, 0},
         [&](KOzaNode& node, const KOzaNodeLimits& limits) {
             node.SetRotationOrder(set, eEulerZYX);
             limitX(limits.mRotationLimits, 0, 60);
         }},
        {"Inactive",
         {10, 20, 30, 0},
         [&](KOzaNode& node, const KOzaNodeLimits& limits) {
             node.SetPreRotation(set, {0, 30, 90, 0});
             limitX(limits.mRotationLimits, 15, 45);
             node.GetLimits().SetRotationLimitActive(false);
         }},
        {"Slider",
         {0, 0, 90, 0},
         [&](KOzaNode& node, const KOzaNodeLimits& limits) {
             node.SetRotationOffset(set, {5, 0, 0, 0});
             node.SetScalingPivot(set, {0, 3, 0, 0});
             node.SetDefaultS({1, 2, 1, 0});
             limitX(limits.mTranslationLimits, -1, 1);
         }},
    };
    std::vector<KOzaXMatrix> expected;
    for (const auto& row : cases) {
        KOzaNode* node = AddNode(row.Name);
        node->SetRotationActive(true);
        node->SetDefaultT({7, 0, 0, 0});
        node->SetDefaultR(row.R);
        row.SetUp(*node, node->GetLimits());
        expected.push_back(node->GetGlobalFromDefaultTake());
    }

    KOzaScene& loaded = Reload();
    for (KOzaScene* scene : {mScene, &loaded}) {
        for (std::size_t i = 0; i < std::size(cases); ++i) {
            const double* matrix = Find(*scene, cases[i].Name).GetGlobalFromDefaultTake();
            for (int j = 0; j < 16; ++j)
                EXPECT_NEAR(matrix[j], static_cast<const double*>(expected[i])[j], 1e-5)
                    << cases[i].Name << (scene == mScene ? " saved" : " loaded");
        }
    }
    EXPECT_TRUE(Find(loaded, "Turned").GetLimits().mRotationLimits.GetLimitSomethingActive());
}

/// Each axis has a minimum and a maximum of its own, or none. They count whether or not their kind is active.
TEST_P(NodeFiles, HoldLimitsOfSingleAxes) {
    constexpr const char* kNames[] = {"Inactive", "Active"};
    for (const bool isActive : {false, true}) {
        const KOzaNodeLimits limits = AddNode(kNames[isActive])->GetLimits();
        for (KOzaLimits kind : {limits.mTranslationLimits, limits.mRotationLimits, limits.mScalingLimits}) {
            kind.SetLimitActive(isActive);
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
            EXPECT_LT(std::abs(kind.GetLimitMax()[0]), 2) << "what is off has an ordinary value";
        }
    }
}

/// 120 degrees about Y are also 180 about X and Z and 60 about Y, which these limits don't allow.
TEST_P(NodeFiles, HoldWhatLimitsLeaveAsItIs) {
    KOzaNode* joint = AddNode("Joint");
    joint->SetDefaultR({0, 120, 0, 1});
    KOzaLimits limits = joint->GetLimits().mRotationLimits;
    limits.SetLimitActive(true);
    limits.SetLimitMinActive(true, false, false);
    limits.SetLimitMin({-30, 0, 0, 0});
    limits.SetLimitMaxActive(true, false, false);
    limits.SetLimitMax({30, 0, 0, 0});

    KOzaNode& loaded = Find(Reload(), "Joint");
    for (KOzaNode* node : {joint, &loaded}) {
        node->SetCurrentTakeNode(0);
        EXPECT_EQ(node->GetLocalRFromDefaultTake(true), KOzaVector4(0, 120, 0, 0))
            << (node == joint ? "saved" : "loaded");
    }
}

} // namespace ozaplugins_200602
