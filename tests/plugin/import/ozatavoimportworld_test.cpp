/*
 * Builds small scenes with the file SDK, writes them, and checks what the import makes of them
 * before anything reaches the host. The host is Z-up and doubles sizes, so places in the prepared
 * scene are compared with the file's own places brought over by one world matrix. Axis and scale
 * are set in the fixture's constructor; further options have to be set before Prepare, which
 * writes, reads and prepares in one go.
 */
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/scene/kozapose.h"
#include "tests/plugin/import/preparedscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;

namespace {

class OzaTavoImportWorldTest : public PreparedScene {
protected:
    /// A Z-up host whose scenes are twice as large.
    OzaTavoImportWorldTest() {
        tavo::GetScene().upAxis = 'z';
        Params::UserParamsRef()->SetDoubleParam(Params::kImportMasterScale, 2);
    }

    // It stands on the left and acts on columns: (1, 2, 3) is turned to (1, -3, 2) and doubled to
    // (2, -6, 4), and the file's Y axis becomes Z.
    const KOzaXMatrix world{{}, {90, 0, 0, 0}, {2, 2, 2, 0}};
};

KTime GetTime(double seconds) {
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

} // namespace

TEST_F(OzaTavoImportWorldTest, WhatStandsAtTheTopFollowsOnce) {
    KOzaNode* hip = Add("hip");
    hip->SetNodeAttribute(writer.CreateKOzaSkeleton());
    // This type leaves out the parent's scale, so a doubling put on a node above would not reach
    // the hip by itself. The expected place still has it.
    hip->SetTransformationInheritType(eInheritRrs);
    KOzaNode* helper = Add("Oza_Root");
    KOzaNode* captured = Add("BVH:reference");
    KOzaNode *leg = Add("leg", hip), *box = Add("box", helper), *head = Add("head", captured);
    box->SetTransformationInheritType(eInheritRrs);
    // The take comes after the nodes, since it is given to those that are there, and the loop
    // below needs their take nodes for its curves.
    AddTake("Walk");
    int number = 0;
    // The running number makes the places differ: the leg, fourth in the list, stands at X 40, and
    // its Y goes from 0 to 4 by the curve, whatever the default of 1 says.
    for (KOzaNode* node : {hip, helper, captured, leg, box, head}) {
        ++number;
        node->SetDefaultT({10.0 * number, 1, 2, 0});
        node->SetDefaultR({5.0 * number, 20, 0, 0});
        KFCurve* curve = node->GetCurrentTakeNode()->GetTranslationY();
        curve->KeyInsertValue(GetTime(0), 0);
        curve->KeyInsertValue(GetTime(1), float(number));
    }
    helper->SetRotationPivot(KOzaNode::eSourceSet, {1, 2, 3, 0});
    helper->SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotActive);
    // From the keys at 0 to those at 1 second, ten samples a second make 11 keys, both ends
    // counted.
    Params::UserParamsRef()->SetResamplingRate(10, true);
    Prepare();

    const std::pair<KOzaNode*, const char*> nodes[] = {
        {hip, "hip"}, {helper, "Oza_Root"}, {leg, "leg"}, {box, "box"}, {head, "head"}};
    for (const auto& [node, name] : nodes)
        for (const double second : {0.0, 1.0}) {
            KOzaNode* prepared = import->Find(name);
            ASSERT_TRUE(prepared) << name;
            // A node can keep the matrix of an earlier evaluation, so both start anew for each
            // time.
            node->InvalidateEvaluation();
            prepared->InvalidateEvaluation();
            const KOzaXMatrix expected = world * node->GetGlobalFromCurrentTake(GetTime(second));
            const KOzaXMatrix& found =
                prepared->GetGlobalFromCurrentTake(GetTime(second), KOzaNode::eDestinationSet);
            for (int i = 0; i < 16; ++i)
                EXPECT_NEAR(found.Get(i / 4, i % 4), expected.Get(i / 4, i % 4), 1e-3) << name << i;
        }
    // What moves along another axis has a key for each sample.
    EXPECT_EQ(import->Find("Oza_Root")->GetCurrentTakeNode()->GetTranslationZ()->KeyGetCount(), 11);
    // One new node above what has none, beside the helpers that the file had.
    EXPECT_EQ(import->Find("hip")->GetParent()->GetNameOnly(), "Oza_Root");
    // These are the new node, the helper and the captured one. Had the hip gone below the helper
    // of the same name, there would be two.
    EXPECT_EQ(import->Find("hip")->GetParent()->GetParent()->GetChildCount(), 3);
}

TEST_F(OzaTavoImportWorldTest, WhatAFileTellsInWorldAxesFollows) {
    KOzaNode *coat = Add("coat"), *bone = Add("bone");
    KOzaMesh* mesh = writer.CreateKOzaMesh();
    mesh->InitControlPoints(1);
    coat->SetNodeAttribute(mesh);
    KOzaLink* link = writer.CreateKOzaLink();
    link->SetLink(bone);
    link->AddControlPointIndex(0, 1);
    // In the host's world this becomes the place (2, -6, 4), turned by 100 degrees about X and
    // doubled.
    const KOzaXMatrix place({1, 2, 3, 0}, {10, 0, 0, 0}, {1, 1, 1, 0});
    link->SetTransformLinkMatrix(place);
    mesh->AddLink(link);
    KOzaPose* pose = writer.CreateKOzaPose("bind", true);
    pose->Add("bone", bone, place, false);
    scene->AddPose(pose);

    auto* aim = static_cast<KOzaConstraintAim*>(writer.CreateKOzaConstraint("aim", eConstraintAim));
    scene->AddConstraint(aim);
    aim->SetConstrainedObject(coat);
    aim->AddConstraintSource(bone, 100);
    aim->SetWorldUpType(eAimVector);
    aim->SetWorldUpVector({1, 2, 3, 0});
    Set(Params::kImportConstraints, true);
    Prepare();

    KOzaScene& prepared = import->GetScene();
    KOzaXMatrix found;
    prepared.GetRootNode()->FindChild("coat")->GetGeometry()->GetLink(0)->GetTransformLinkMatrix(found);
    EXPECT_TRUE(found == world * place);
    ASSERT_EQ(prepared.GetPoseCount(), 1);
    EXPECT_TRUE(prepared.GetPose(0)->GetMatrix(0) == world * place);
    // A direction is turned but not doubled: (1, 2, 3) gives (1, -3, 2), where a point would give
    // (2, -6, 4).
    const KOzaVector4 up = prepared.GetConstraintAim(0)->GetWorldUpVector();
    EXPECT_THAT((std::array{up[0], up[1], up[2]}), testing::ElementsAre(1, -3, 2));
}

TEST_F(OzaTavoImportWorldTest, NodesThatTheHostHasStayWhereTheyAre) {
    Make("transform", "known");
    Add("known");
    Add("new");
    // In a merge only the name that the host lacks gets the new node above it; the other stays
    // right below the root.
    Prepare(Params::kMerge);
    EXPECT_EQ(import->Find("known")->GetParent(), import->GetScene().GetRootNode());
    EXPECT_EQ(import->Find("new")->GetParent()->GetNameOnly(), "Oza_Root");
}

TEST_F(OzaTavoImportWorldTest, SplitMeshesAreJoinedAgain) {
    Set(Params::kImportHardEdges, true);
    // Two triangles on one edge, whose points come twice; another pair shares its points.
    const auto make = [&](const char* name, std::initializer_list<int> corners) {
        KOzaMesh* mesh = writer.CreateKOzaMesh();
        mesh->InitControlPoints(6);
        const double points[6][2] = {{0, 0}, {1, 0}, {0, 1}, {1, 0}, {0, 1}, {1, 1}};
        for (int i = 0; i < 6; ++i)
            mesh->GetControlPoints()[i] = {points[i][0], points[i][1], 0, 1};
        int corner = 0;
        for (const int point : corners) {
            if (corner % 3 == 0)
                mesh->BeginPolygon(-1, -1, -1);
            mesh->AddPolygon(point, -1);
            ++corner;
        }
        Add(name)->SetNodeAttribute(mesh);
    };
    // Points 1 and 3 lie on each other, as do 2 and 4, and each triangle uses one of each pair.
    // Joined, six points become four.
    make("split", {0, 1, 2, 3, 4, 5});
    // Both triangles use points 1 and 2 here, so nothing is split and all six points stay, even 3
    // and 4, which no corner uses. Lying on the same place is not enough to be joined.
    make("whole", {0, 1, 2, 1, 2, 5});
    Prepare();
    EXPECT_EQ(import->Find("split")->GetMesh()->GetControlPointsCount(), 4);
    EXPECT_EQ(import->Find("whole")->GetMesh()->GetControlPointsCount(), 6);
}
