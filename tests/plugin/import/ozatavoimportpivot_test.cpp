/*
 * Checks how an import rewrites pivots, rotation spaces and limits before the host gets the nodes.
 * Each test sets up nodes with values in the source set, calls Prepare and looks the prepared
 * nodes up by name through import. Where nodes end up is read from the destination set and
 * compared with the source set or with a table. Warnings are read from the dialogs of the
 * simulated windows, for which kImportShowUI has to be on before Prepare runs.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "tests/plugin/import/preparedscene.h"

#include <gmock/gmock.h>
#include <random>

using namespace ozaplugins_200602;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr auto kSource = KOzaNode::eSourceSet, kDestination = KOzaNode::eDestinationSet;

class OzaTavoImportPivotTest : public PreparedScene {
protected:
    // A skeleton attribute is what makes the tests count a node as a joint, which has other places
    // for its rotations and pivots than a plain transform.
    KOzaSkeleton* CreateLimb() {
        KOzaSkeleton* limb = writer.CreateKOzaSkeleton();
        limb->SetSkeletonType(KOzaSkeleton::eLimbNode);
        return limb;
    }
};

/// How far two matrices are apart.
double GetDifference(const KOzaXMatrix& a, const KOzaXMatrix& b) {
    double largest = 0;
    // The largest difference of any element, with rotation, scale and the translation in row 3
    // taken together. The last column is left out, as it is the same for all affine matrices.
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 3; ++column)
            largest = std::max(largest, std::abs(a.Get(row, column) - b.Get(row, column)));
    return largest;
}

} // namespace

TEST_F(OzaTavoImportPivotTest, NodesStayWhateverPivotsTheHostHasAPlaceFor) {
    // The fixed seed makes a failing node come back with the same values in the next run.
    std::mt19937 random(7);
    const auto pick = [&](double low, double high) {
        return std::uniform_real_distribution<double>(low, high)(random);
    };
    const auto pickVector = [&](double size) {
        return KOzaVector4(pick(-size, size), pick(-size, size), pick(-size, size), 0);
    };
    KSdkVector<KOzaNode*> nodes;
    for (int i = 0; i < 60; ++i) {
        // Chains of three: n0 holds n1, which holds n2, and n3 starts anew at the top. An error in
        // a parent therefore shows in its children too.
        KOzaNode* node = Add(("n" + std::to_string(i)).c_str(), i % 3 ? nodes.back() : nullptr);
        nodes.push_back(node);
        if (i % 2)
            node->SetNodeAttribute(CreateLimb());
        // The settings go by remainders of 2, 5 and 7, which share no factor, so 60 nodes bring
        // each pair of them together. The order and the option for limits both use i % 7, so nodes
        // with that option always have order 0.
        node->SetRotationActive(i % 5 != 0);
        node->SetUseRotationSpaceForLimitOnly(kSource, i % 7 == 0);
        node->SetRotationOrder(kSource, ERotationOrder(i % 7));
        node->SetPreRotation(kSource, pickVector(80));
        node->SetPostRotation(kSource, pickVector(80));
        node->SetRotationPivot(kSource, pickVector(5));
        node->SetRotationOffset(kSource, pickVector(5));
        node->SetScalingPivot(kSource, pickVector(5));
        node->SetScalingOffset(kSource, pickVector(5));
        node->SetDefaultT(pickVector(9));
        node->SetDefaultR(pickVector(80));
        node->SetDefaultS({pick(0.5, 2), pick(0.5, 2), pick(0.5, 2), 0});
    }
    Prepare();
    for (KOzaNode* node : nodes) {
        KOzaNode* prepared = import->Find(node->GetNameOnly());
        // Both matrices have to come from the present values and not from an evaluation made
        // before or during Prepare.
        node->InvalidateEvaluation();
        prepared->InvalidateEvaluation();
        EXPECT_LT(GetDifference(node->GetGlobalFromDefaultTake(kSource),
                                prepared->GetGlobalFromDefaultTake(kDestination)),
                  0.002)
            << node->GetName();
        const bool isJoint = node->GetSkeleton();
        // A joint has a place for the PreRotation but not for a rotation pivot, a transform the
        // other way round. What has no place must be zero here, its effect moved into other
        // values, or the matrices above would differ.
        EXPECT_TRUE(isJoint ? prepared->GetRotationPivot(kDestination) == KOzaVector4()
                            : prepared->GetPreRotation(kDestination) == KOzaVector4());
    }
}

TEST_F(OzaTavoImportPivotTest, CamerasAndLightsAreTurnedAQuarter) {
    // The turn is added to the PostRotation: 90 degrees about Y for a camera, about X for a spot
    // light, none for a point light. For spotExported that is -60 + 90 = 30.
    const struct {
        const char* name;
        bool isActive, isForLimitsOnly;
        KOzaVector4 post, expected;
    } rows[] = {
        {"camera", true, false, {}, {0, 90, 0, 0}},
        {"spot", true, false, {}, {90, 0, 0, 0}},
        {"point", true, false, {0, 0, 30, 0}, {0, 0, 30, 0}},
        // Without the turn that the export adds, these are as they were in the host.
        {"spotExported", true, false, {-60, 0, 0, 0}, {30, 0, 0, 0}},
        // Their own rotation space counts for nothing.
        {"cameraOff", false, false, {0, 0, 30, 0}, {0, 90, 0, 0}},
        {"cameraOfOldFile", true, true, {0, 0, 30, 0}, {0, 90, 0, 0}},
    };
    for (const auto& row : rows) {
        KOzaNode* node = Add(row.name);
        const std::string name = row.name;
        // The row's name chooses the attribute: names that start with "camera" get a camera,
        // exactly "point" a point light, and the rest spot lights.
        if (name.starts_with("camera")) {
            node->SetNodeAttribute(writer.CreateKOzaCamera());
        } else {
            KOzaLight* light = writer.CreateKOzaLight();
            node->SetNodeAttribute(light);
            light->SetLightType(name == "point" ? KOzaLight::ePoint : KOzaLight::eSpot);
        }
        node->SetPivotState(kSource, KOzaNode::ePivotActive);
        node->SetRotationActive(row.isActive);
        node->SetUseRotationSpaceForLimitOnly(kSource, row.isForLimitsOnly);
        node->SetPostRotation(kSource, row.post);
    }
    // A camera with a target gets its direction from there, so it is expected without the quarter
    // turn.
    Add("aimed")->SetNodeAttribute(writer.CreateKOzaCamera());
    scene->GetRootNode()->FindChild("aimed")->SetTarget(Add("target"));
    Prepare();
    for (const auto& row : rows) {
        const KOzaNode& node = *import->Find(row.name);
        EXPECT_TRUE(node.GetPostRotation(kDestination) == row.expected) << row.name;
        // The turn counts only while the rotation space is active and not kept for limits alone.
        // So cameraOff and cameraOfOldFile must come out switched on, yet without a limit on any
        // axis.
        EXPECT_TRUE(node.GetLimits().GetRotationLimitActive()) << row.name;
        EXPECT_FALSE(node.GetUseRotationSpaceForLimitOnly(kSource)) << row.name;
        EXPECT_FALSE(node.GetLimits().mRotationLimits.GetLimitSomethingActive()) << row.name;
    }
    EXPECT_TRUE(import->Find("aimed")->GetPostRotation(kDestination) == KOzaVector4());
}

TEST_F(OzaTavoImportPivotTest, LimitsThatLoseTheirMeaningAreDroppedWithAWarning) {
    // A limit holds for angles in one rotation space, so it is dropped where the rotation has to
    // be resampled. The 9 degrees of "turned" have no place in a transform, while "joint" can keep
    // them. A spheric order fails even on a joint. The option for limits alone does no harm in
    // "plainSpace", whose space is plain anyway, but does in "space" with its ZXY order.
    const struct {
        const char* name;
        KOzaVector4 pre;
        ERotationOrder order;
        bool isForLimitsOnly, isJoint, isDropped;
    } rows[] = {
        {"plain", {}, eEulerXYZ, false, false, false},
        {"turned", {9, 0, 0, 0}, eEulerXYZ, false, false, true},
        {"joint", {9, 0, 0, 0}, eEulerXYZ, false, true, false},
        {"spheric", {}, eSphericXYZ, false, true, true},
        {"plainSpace", {}, eEulerXYZ, true, false, false},
        {"space", {}, eEulerZXY, true, false, true},
    };
    for (const auto& row : rows) {
        KOzaNode* node = Add(row.name);
        if (row.isJoint)
            node->SetNodeAttribute(CreateLimb());
        node->SetPivotState(kSource, KOzaNode::ePivotActive);
        node->SetRotationActive(true);
        node->SetUseRotationSpaceForLimitOnly(kSource, row.isForLimitsOnly);
        node->SetPreRotation(kSource, row.pre);
        node->SetRotationOrder(kSource, row.order);
        node->GetLimits().mRotationLimits.SetLimitMinActive(true, false, false);
    }
    Set(Params::kImportShowUI, true);
    Prepare();
    for (const auto& row : rows)
        EXPECT_EQ(import->Find(row.name)->GetLimits().GetRotationLimitActive(), !row.isDropped) << row.name;
    const auto& dialogs = tavo::Windows::Get().GetDialogs();
    // One dialog for each dropped row, in the order of the rows: turned, spheric, space.
    ASSERT_EQ(dialogs.size(), 3u);
    EXPECT_THAT(dialogs[0].message,
                HasSubstr("turned has to resample its rotation because it has a PreRotation."));
    EXPECT_THAT(dialogs[1].message,
                HasSubstr("spheric has to resample its rotation because it has a Spheric"));
    EXPECT_THAT(dialogs[2].message, HasSubstr(" Node space has the option UseLimitsForRotationSpaceOnly"));
}

// A group with uneven scale shears a child that inherits it as RrSs. Two groups share the name b,
// and "still" has such a child but no scaling.
TEST_F(OzaTavoImportPivotTest, ScalingThatShearsChildrenIsToldOnce) {
    KSdkVector<KOzaNode*> groups;
    for (const char* name : {"b", "a", "b", "still"}) {
        groups.push_back(Add(name));
        Add("child", groups.back())->SetTransformationInheritType(eInheritRrSs);
    }
    AddTake("Grow");
    // Takes "still" off the list, so that it gets no keys.
    groups.pop_back();
    for (KOzaNode* group : groups)
        for (int second = 0; second < 2; ++second) {
            KTime time;
            time.SetSecondDouble(second);
            // Only X grows, from 1 at second 0 to 2 at second 1, which makes the scale uneven
            // while it moves.
            group->GetCurrentTakeNode()->GetScaleX()->KeyInsertValue(time, float(1 + second));
        }
    Set(Params::kImportShowUI, true);
    Prepare();
    ASSERT_EQ(tavo::Windows::Get().GetDialogs().size(), 1u);
    const std::string& message = tavo::Windows::Get().GetDialogs()[0].message;
    // Group b was added first, yet a is named first. If b were missing, find would return npos and
    // this would still pass; the next check rules that out.
    EXPECT_LT(message.find("Node a has a Non-uniform scale"), message.find("Node b has a Non-uniform scale"));
    EXPECT_THAT(message, AllOf(HasSubstr("Node b "), Not(HasSubstr("still"))));
}
