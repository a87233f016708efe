/*
 * Builds sheets, deformed meshes and NURBS surfaces in the host, exports them and compares points,
 * normals, knots and shapes with known numbers. The helpers only change the host scene, so a test
 * can set export options before it calls Export and looks at the result through FindExported.
 * Other tests check that the host scene is unchanged after failing calls, that problems reach the
 * dialogs or the log, and that files read back hold the same points as the exported scene.
 */
#include "host/api/mfnanimcurve.h"
#include "host/api/mfndeformer.h"
#include "host/deformers.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "tests/plugin/export/exportscene.h"

#include <cmath>
#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class OzaTavoExportGeometryTest : public ExportScene {
protected:
    /// A sheet whose first polygon has hard edges.
    static void MakeHardSheet(const char* name) {
        MakeSheet(name);
        // Polygon 0 has the vertices 0, 1, 3 and 4 and gets normals along Z; the other polygons
        // keep theirs. Vertex 4, which all four share, thus has two different normals.
        MFnMesh(Find((std::string(name) + "Shape").c_str()))
            .setFaceVertexNormals({{0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}}, {0, 0, 0, 0}, {0, 1, 3, 4});
    }

    /// A flat sheet that is blended with one that stands out by 1, then bound to a joint that was moved.
    void MakeDeformedSheet() {
        MakeHardSheet("sheet");
        MakeSheet("target", 1);
        Make("joint", "bone");
        MFnBlendShapeDeformer blend;
        blend.create(Find("sheetShape"));
        blend.setName("blend");
        blend.addTarget(Find("sheetShape"), 0, Find("targetShape"), 1);
        Run("setAttr blend.weight[0] 1; select -r bone sheet; newSkinCluster \"-toSelectedBones\";"
            "setAttr bone.translateZ 5");

        // The blend shape can't be turned off by hand.
        const MObject curve = MFnAnimCurve().create(FindPlug("blend", "envelope"));
        MFnAnimCurve(curve).addKey(MTime(0, MTime::kSeconds), 1);
        // Locked last, since a locked plug takes no new connection. With both a curve and a lock
        // on it, the envelope refuses a plain setValue.
        FindPlug("blend", "envelope").setLocked(true);
    }

    static KOzaVector4 GetPoint(const KOzaNode& node, int index) {
        return node.GetGeometry()->GetControlPoints()[index];
    }
};

} // namespace

TEST_F(OzaTavoExportGeometryTest, HardEdgesSplitPointsOnRequest) {
    MakeHardSheet("hard");
    MakeSheet("soft");
    for (const bool isHard : {false, true}) {
        Set(Params::kExportHardEdges, isHard);
        Export();
        const KOzaMesh& hard = *FindExported("hard")->GetMesh();
        // Then each corner has a point of its own.
        EXPECT_EQ(hard.GetControlPointsCount(), isHard ? 16 : 9);
        EXPECT_EQ(hard.GetNormalsCount(), hard.GetControlPointsCount());
        EXPECT_EQ(hard.GetPolygonCount(), 4);
        // Both corners are vertex 4. Unsplit they share one index and so one normal; split, one
        // has the Z normal and the other the sheet's own.
        const int corner = hard.GetPolygonVertex(0, 2), other = hard.GetPolygonVertex(1, 3);
        EXPECT_EQ(hard.GetNormals()[corner] == hard.GetNormals()[other], !isHard);
        EXPECT_EQ(FindExported("soft")->GetMesh()->GetControlPointsCount(), 9);
    }
}

// Point 4 of the flat sheet is (1, 0, 1). The blend shape lifts it to (1, 1, 1) and the joint
// carries it on to (1, 1, 6), so the expected value shows that neither deformer has reached the
// exported points, with or without a bind pose.
TEST_F(OzaTavoExportGeometryTest, BoundMeshesAreReadAsTheyBegan) {
    MakeDeformedSheet();
    for (const bool hasBindPose : {true, false}) {
        Set(Params::kExportBindPose, hasBindPose);
        Export();
        const KOzaNode& sheet = *FindExported("sheet");
        EXPECT_TRUE(GetPoint(sheet, 4) == KOzaVector4(1, 0, 1, 1));
        EXPECT_EQ(sheet.GetMesh()->GetPolygonCount(), 4);
    }
}

TEST_F(OzaTavoExportGeometryTest, FailingCallsLeaveTheHostAsItWas) {
    MakeDeformedSheet();
    Set(Params::kExportHardEdges, true);
    const std::string before = tavo::GetScene().Write();
    for (const char* operation :
         {"MPlug::setValue", "MPlug::getValue", "MPlug::setLocked", "MPlug::connectedTo", "MDGModifier::doIt",
          "MFnDependencyNode::findPlug", "MFnMesh::getNormals", "MFnMesh::numVertices", "MItDag::getPath",
          "MItMeshPolygon::MItMeshPolygon", "MDagPath::getAPathTo"})
        FailEach(operation, [&] {
            // The exporter is a temporary and is gone before the scenes are compared, so what its
            // destructor does counts too. Its result isn't checked: an export may fail here, but
            // the curve, the lock and the rest of the scene must be as before.
            OzaTavoExport().Export(file.c_str(), KOzaExporter::eOZABinary);
            ASSERT_EQ(tavo::GetScene().Write(), before) << operation;
        });
}

// Node "first" ends up with two shapes, its own flat one and an instance of secondShape at height
// 1, and only the latter has a skin cluster. The height of point 4 tells which was taken.
TEST_F(OzaTavoExportGeometryTest, ALaterShapeCountsWhenOnlyThatIsBound) {
    MakeSheet("first");
    MakeSheet("second", 1);
    Make("joint", "bone");
    Run("select -r bone second; newSkinCluster \"-toSelectedBones\"; ");
    tavo::GetScene().AddInstance(*tavo::GetScene().Find("secondShape"), *tavo::GetScene().Find("first"));
    Export();
    auto& node = static_cast<OzaTavoNode&>(*FindExported("first"));
    EXPECT_TRUE(GetPoint(node, 4) == KOzaVector4(1, 1, 1, 1));
    EXPECT_TRUE(node.GetDagPath()->child(unsigned(node.GetShapeIndex())) == Find("secondShape"));
}

// The transform named "first" is child 0, so the mesh and the light come after it. The light is
// hidden on its shape and not on its transform, and the exported node has to show that.
TEST_F(OzaTavoExportGeometryTest, AShapeNeedNotBeTheFirstChild) {
    MakeSheet("sheet");
    for (const char* name : {"late", "lamp"}) {
        Make("transform", name);
        Make("transform", "first", name);
    }
    tavo::GetScene().AddInstance(*tavo::GetScene().Find("sheetShape"), *tavo::GetScene().Find("late"));
    const MObject light = MFnPointLight().create(Find("lamp"), false);
    MFnDependencyNode(light).findPlug("visibility").setValue(false);
    Export();
    EXPECT_TRUE(FindExported("late")->GetMesh());
    EXPECT_FALSE(FindExported("lamp")->GetVisibility());
}

TEST_F(OzaTavoExportGeometryTest, WhatCannotBeExportedIsTold) {
    for (const char* name : {"a", "b"}) {
        MakeSheet(name);
        tavo::CreateDeformer("wrap", "", {tavo::GetScene().Find(name)->GetShape()});
    }
    Export();
    // Two meshes are wrapped but a single dialog comes up, for a; b is looked up in the log.
    const auto& dialogs = tavo::Windows::Get().GetDialogs();
    ASSERT_EQ(dialogs.size(), 1u);
    EXPECT_THAT(dialogs[0].message, HasSubstr("following object:  / a / aShape"));
    exporter.reset();
    EXPECT_THAT(Read(log), HasSubstr("following object:  / b / bShape"));

    tavo::Windows::Get().Clear();
    // One failing call costs a its mesh, while b still gets its own.
    tavo::MakeFail("MFnMesh::numPolygons");
    Export();
    EXPECT_TRUE(!FindExported("a")->GetMesh() && FindExported("b")->GetMesh());
    EXPECT_THAT(tavo::Windows::Get().GetDialogs().back().message, HasSubstr("Mismatched number of vertices"));
}

TEST_F(OzaTavoExportGeometryTest, PointsAtOnePlaceAreToldBeforeTheySplit) {
    MakeHardSheet("sheet");
    MPointArray points;
    // Integer division puts the points in pairs: x is 0, 0, 1, 1, 2, 2, 3, 3, 4. The numbers in
    // the message are those of the nine points before the split, after which corners at one place
    // would be normal.
    for (int i = 0; i < 9; ++i)
        points.append({double(i / 2), 0, 0});
    MFnMesh(Find("sheetShape")).setPoints(points);
    Set(Params::kExportHardEdges, true);
    Export();
    const auto& dialogs = tavo::Windows::Get().GetDialogs();
    ASSERT_EQ(dialogs.size(), 1u);
    EXPECT_THAT(
        dialogs[0].message,
        HasSubstr("Vertices 2 and 3 of mesh Model::sheet have the same 3D coordinate.\nVertices 4 and 5"));
}

TEST_F(OzaTavoExportGeometryTest, SurfacesKeepTheirKnotsAndPoints) {
    struct {
        MFnNurbsSurface::Form form;
        KOzaNurb::ENurbType type;
        // Points along the file's V. Of the five rows, a closed surface drops the last, which
        // stands for the first again, and a periodic one of degree 3 drops the three that overlap:
        // 5 - 3 = 2.
        int count;
    } const cases[] = {{MFnNurbsSurface::kOpen, KOzaNurb::eOpen, 5},
                       {MFnNurbsSurface::kClosed, KOzaNurb::eClosed, 4},
                       {MFnNurbsSurface::kPeriodic, KOzaNurb::ePeriodic, 2}};
    MPointArray points;
    for (int i = 0; i < 20; ++i)
        points.append({double(i / 4), 0, double(i % 4), 2});
    for (const auto& [form, type, count] : cases) {
        MFnNurbsSurface surface;
        const MObject sail = surface.create(points, {0, 0, 0, 1, 2, 2, 2}, {0, 0, 0, 1, 1, 1}, 3, 3, form,
                                            MFnNurbsSurface::kOpen, true);
        MFnDependencyNode(sail).setName("sail");
        surface.findPlug("curvePrecisionShaded").setValue(20.0);
        Export();

        // The host's U is the file's V.
        const KOzaNode& node = *FindExported("sail");
        const KOzaNurb& nurb = *node.GetNurb();
        EXPECT_EQ(nurb.GetNurbUType(), KOzaNurb::eOpen);
        EXPECT_EQ(nurb.GetNurbVType(), type);
        EXPECT_EQ(nurb.GetUCount(), 4);
        EXPECT_EQ(nurb.GetVCount(), count);
        // The host leaves out the outermost knot at each end and the file has it, so 7 knots
        // become 9.
        EXPECT_THAT(std::vector(nurb.GetVKnotVector(), nurb.GetVKnotVector() + nurb.GetVKnotCount()),
                    ElementsAre(0, 0, 0, 0, 1, 2, 2, 2, 2));
        // The file runs through its U first, with 4 points to a row, so this is index 7. The
        // host's point 7 has x = 7 / 4 = 1, z = 7 % 4 = 3 and weight 2.
        EXPECT_TRUE(GetPoint(node, 1 * 4 + 3) == KOzaVector4(1, 0, 3, 2));
        EXPECT_EQ(nurb.GetUStep(), 15);
        Run("delete sail");
    }
}

TEST_F(OzaTavoExportGeometryTest, EveryFormOfFileHasTheSameGeometry) {
    MakeHardSheet("sheet");
    MakeTube("tube", MFnNurbsSurface::kPeriodic);
    Set(Params::kExportHardEdges, true);
    LoadEveryForm([this](const KOzaScene& scene) {
        for (const char* name : {"sheet", "tube"}) {
            const KOzaGeometry& written = *FindExported(name)->GetGeometry();
            const KOzaNode& read = *scene.GetRootNode()->FindChild(name);
            // Ends the check on a difference, so the loop reads neither array past its end.
            ASSERT_EQ(read.GetGeometry()->GetControlPointsCount(), written.GetControlPointsCount());
            for (int i = 0; i < written.GetControlPointsCount(); ++i)
                EXPECT_TRUE(GetPoint(read, i) == written.GetControlPoints()[i]) << name << i;
        }
    });
}
