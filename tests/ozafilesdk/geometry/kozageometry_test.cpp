/*
 * Checks links, control points, pivots and shapes of geometry, mostly through a mesh owned by the
 * scene manager. Links and shapes belong to their geometry and are duplicated on assignment, while
 * nodes are merely referred to. Once a geometry is attached to a node, each shape gets a property
 * there and a channel in the node's takes, which must stay in step as shapes, takes and nodes are
 * added, copied or removed. The last tests rename these channels to the form of older files and
 * back.
 */
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/nodes/kozauserproperty.h"

#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {

using testing::ElementsAre;

// The node and the mesh start out separate. Tests that need properties or channels for shapes
// attach the mesh themselves, some before and some after adding shapes.
class GeometryTest : public SceneTest {
protected:
    // Failure to add is reported but does not stop the test, and the shape is returned in either
    // case.
    KOzaShape* AddShape(const char* name) {
        KOzaShape* shape = mManager->CreateKOzaShape();
        EXPECT_GE(mMesh.AddShape(shape, name), 0);
        return shape;
    }

    KOzaNode* mNode = CreateNode("Face");
    KOzaMesh& mMesh = *mManager->CreateKOzaMesh();
};

// Links.

TEST_F(GeometryTest, LinkKnowsItsNodes) {
    KOzaNode* bone = CreateNode("Bone");
    KOzaNode* associate = CreateNode("Associate");
    KOzaLink& link = *mManager->CreateKOzaLink();
    link.SetLink(bone);
    // Passing null does not clear the link: the bone is still there below.
    link.SetLink(nullptr);
    link.SetAssociateModel(associate);
    bone->SetName("Model::Arm");
    associate->SetName("Model::Leg");
    EXPECT_EQ(link.GetLink(), bone);
    // The link's name was taken when the bone was set and ignores the later renaming, while the
    // associate's name follows its node.
    EXPECT_STREQ(link.GetLinkName(), "Model::Bone");
    EXPECT_STREQ(link.GetAssociateModelName(), "Model::Leg");

    mManager->DestroyKOzaNode(bone, false);
    mManager->DestroyKOzaNode(associate, false);
    EXPECT_EQ(link.GetLink(), nullptr);
    EXPECT_EQ(link.GetAssociateModel(), nullptr);
}

TEST_F(GeometryTest, CopiedGeometryHasLinksAndShapesOfItsOwn) {
    KOzaLink& link = *mManager->CreateKOzaLink();
    // A negative index is not kept, so the copy below has one point, index 3 with weight 0.25.
    link.AddControlPointIndex(-1, 0.5);
    link.AddControlPointIndex(3, 0.25);
    link.SetUserData("Key", "Data");
    // About Y, this turns by nearly 90 degrees.
    const KOzaXMatrix bound({1, 2, 3, 0}, {10, 89.95, 30, 0}, {2, 2, 2, 0});
    link.SetTransformLinkMatrix(bound);
    link.SetTransformParentT({7, 8, 9, 1});
    EXPECT_EQ(mMesh.AddLink(&link), 0);
    // Success returns the index of the new link, and null is refused with -1.
    EXPECT_EQ(mMesh.AddLink(nullptr), -1);
    AddShape("Smile")->InitControlPoints(2);
    AddShape("Frown");

    KOzaMesh& copy = *mManager->CreateKOzaMesh();
    // Attached before the assignment, so that the channels of the old shape must go and those of
    // the new ones must appear.
    mNode->SetNodeAttribute(&copy);
    copy.AddShape(mManager->CreateKOzaShape(), "Old");
    copy.AddLink(mManager->CreateKOzaLink());
    copy = mMesh;
    // With the source gone, the checks below can pass only if the copy has links and shapes of its
    // own.
    mManager->DestroyKOzaNodeAttribute(&mMesh);

    // Three links were made in all: the source's went with its mesh, the copy's old one went with
    // the assignment, and the duplicate remains.
    EXPECT_EQ(mManager->GetKOzaLinkCount(), 1);
    const KOzaLink& copied = *copy.GetLink(0);
    ASSERT_EQ(copied.GetControlPointIndicesCount(), 1);
    EXPECT_EQ(copied.GetControlPointIndices()[0], 3);
    EXPECT_EQ(copied.GetControlPointWeights()[0], 0.25);
    EXPECT_STREQ(copied.GetUserData("KEY"), "Data");
    EXPECT_STREQ(copied.GetUserData("Other"), "");
    KOzaXMatrix matrix;
    EXPECT_TRUE(copied.GetTransformLinkMatrix(matrix) == bound);
    EXPECT_TRUE(copied.IsTransformParentSet());

    ASSERT_EQ(copy.GetShapeCount(), 2);
    EXPECT_STREQ(copy.GetShapeName(1), "Frown");
    EXPECT_EQ(copy.GetShape(0)->GetControlPointsCount(), 2);
    EXPECT_NE(copy.GetShapeChannel(mNode->GetDefaultTakeNode(), 1), nullptr);
    EXPECT_EQ(mNode->GetDefaultTakeNode()->GetKFCurveNode()->Find("Old"), -1);
    // An index past the end gives null and also leaves an error on the geometry.
    EXPECT_EQ(copy.GetLink(1), nullptr);
    EXPECT_STREQ(copy.GetLastErrorString(), "Parameter out of range.");
}

TEST_F(GeometryTest, ForgetsWhatIsDestroyed) {
    KOzaLink* link = mManager->CreateKOzaLink();
    mMesh.AddLink(link);
    // The same link is added twice, and no entry for it may remain after it is destroyed.
    mMesh.AddLink(link);
    mMesh.AddLink(mManager->CreateKOzaLink());
    KOzaShape* smile = AddShape("Smile");
    AddShape("Frown");
    mManager->DestroyKOzaLink(link);
    mManager->DestroyKOzaShape(smile);
    EXPECT_EQ(mMesh.GetLinkCount(), 1);
    ASSERT_EQ(mMesh.GetShapeCount(), 1);
    EXPECT_STREQ(mMesh.GetShapeName(0), "Frown");
}

// Points.

TEST_F(GeometryTest, NormalsFollowPointsOrCorners) {
    // Without normals set up, the call stores nothing. After InitNormals below, the same call
    // extends the arrays.
    mMesh.SetControlPointAt({1, 1, 1, 1}, {}, 5);
    EXPECT_EQ(mMesh.GetControlPointsCount(), 0);
    mMesh.InitControlPoints(8);
    // Twelve normals do not match eight points, so they are mapped to polygon corners instead.
    mMesh.InitNormals(12);
    EXPECT_EQ(mMesh.GetNormalsMappingMode(), KOzaLayerElement::eByPolygonVertex);
    EXPECT_EQ(mMesh.GetNormalsCount(), 12);
    mMesh.InitControlPoints(4);
    // Without a count, there is one normal for each control point.
    mMesh.InitNormals();
    // Index 10 lies beyond the four points, so both arrays grow to 11 and the gap is filled with
    // zeros.
    mMesh.SetControlPointAt({1, 2, 3, 4}, {0, 0, 1, 0}, 10);
    EXPECT_EQ(mMesh.GetControlPointsCount(), 11);
    EXPECT_EQ(mMesh.GetNormalsCount(), 11);
    EXPECT_EQ(mMesh.GetControlPoints()[9][0], 0);
    EXPECT_EQ(mMesh.GetControlPoints()[10][3], 4);
    // A negative count is treated as zero.
    mMesh.InitControlPoints(-5);
    EXPECT_EQ(mMesh.GetControlPointsCount(), 0);
}

TEST_F(GeometryTest, PivotMovesPointsAndTurnsNormals) {
    // Scaling (1, 0, 0) by 2, turning it by 90 degrees about Z and moving it by (1, 2, 3) gives
    // (1, 4, 3). The normal is only turned, to (0, 1, 0), and keeps its length.
    const KOzaXMatrix turn({1, 2, 3, 0}, {0, 0, 90, 0}, {2, 2, 2, 0});
    KOzaXMatrix mirror;
    // Written straight into the matrix to get a reflection. It flips the point to -1 on X but
    // leaves the normal as it was.
    static_cast<KgeAMatrix&>(mirror).m[0][0] = -1;
    const struct {
        KOzaXMatrix Pivot;
        KOzaVector4 Point, Normal;
    } rows[] = {{turn, {1, 4, 3, 5}, {0, 1, 0, 6}}, {mirror, {-1, 0, 0, 5}, {1, 0, 0, 6}}};
    for (const auto& row : rows) {
        // Applying a pivot changes the points, so each row needs a fresh mesh.
        KOzaMesh& mesh = *mManager->CreateKOzaMesh();
        KOzaShape* shape = mManager->CreateKOzaShape();
        mesh.AddShape(shape, "Smile");
        for (KOzaGeometryBase* geometry :
             {static_cast<KOzaGeometryBase*>(&mesh), static_cast<KOzaGeometryBase*>(shape)}) {
            geometry->InitNormals();
            geometry->SetControlPointAt({1, 0, 0, 5}, {1, 0, 0, 6}, 0);
        }
        // The pivot is set on the mesh alone, yet applying it must also move the points and
        // normals of its shape.
        mesh.SetPivot(row.Pivot);
        mesh.ApplyPivot();
        for (const KOzaGeometryBase* geometry :
             {static_cast<KOzaGeometryBase*>(&mesh), static_cast<KOzaGeometryBase*>(shape)}) {
            EXPECT_TRUE(*geometry->GetControlPoints() == row.Point);
            // The fourth component passes through unchanged, both here and for the normal.
            EXPECT_EQ((*geometry->GetControlPoints())[3], 5);
            EXPECT_TRUE(*geometry->GetNormals() == row.Normal);
            EXPECT_EQ((*geometry->GetNormals())[3], 6);
        }
    }
}

// Shapes.

TEST_F(GeometryTest, RefusesBadShapes) {
    KOzaShape* smile = AddShape("Smile");
    AddShape("It\"s");
    KOzaShape* other = mManager->CreateKOzaShape();
    // The errors tell the cases apart: 1 for no shape, 6 for one already added, 7 for an empty or
    // null name and 8 for a name in use. A double quote counts as a single one, so It's clashes
    // with the second shape.
    const struct {
        KOzaShape* Shape;
        const char* Name;
        int Error;
    } rows[] = {{nullptr, "A", 1},   {smile, "A", 6},     {other, "", 7},
                {other, nullptr, 7}, {other, "Smile", 8}, {other, "It's", 8}};
    for (const auto& row : rows) {
        EXPECT_EQ(mMesh.AddShape(row.Shape, row.Name), -1);
        EXPECT_EQ(mMesh.GetLastErrorID(), row.Error);
    }
    // Names that differ in case are distinct, and the refused attempts have used up no index.
    EXPECT_EQ(mMesh.AddShape(other, "smile"), 2);
}

TEST_F(GeometryTest, ShapeValueIsBoundToItsProperty) {
    AddShape("Smile");
    mNode->SetNodeAttribute(&mMesh);
    mNode->CreateTakeNode("Walk");
    // One shape is there before the mesh is attached and one comes after the second take exists.
    // Both must get a property and a channel in that take.
    AddShape("Frown");

    for (int i = 0; i < 2; ++i) {
        // The values 50 and 51 differ, so two shapes bound to the same property would be noticed.
        mMesh.SetDefaultShape(i, 50 + i);
        EXPECT_EQ(mMesh.GetDefaultShape(i), 50 + i);
        KProperty* property = mNode->GetPropertyHandler()->FindPropertyByName(mMesh.GetShapeName(i));
        ASSERT_NE(property, nullptr);
        EXPECT_EQ(property->AsDouble(), 50 + i);
        EXPECT_NE(mNode->GetTakeNode(1)->GetShapeChannel(&mMesh, i), nullptr);
    }

    // A copy of the node is bound as well.
    KOzaNode* copy = CreateNode("Copy");
    *copy = *mNode;
    // The copied node has a mesh and a property of its own, so the original keeps its 50.
    copy->GetMesh()->SetDefaultShape(0, 75);
    EXPECT_EQ(copy->GetPropertyHandler()->FindPropertyByName("Smile")->AsDouble(), 75);
    EXPECT_EQ(mMesh.GetDefaultShape(0), 50);

    // Removing a shape, singly or through ClearShape, also removes its channel from the takes, but
    // the mesh stays on the node.
    mManager->DestroyKOzaShape(mMesh.GetShape(1));
    EXPECT_EQ(mNode->GetTakeNode(1)->GetKFCurveNode()->Find("Frown"), -1);
    mMesh.ClearShape();
    EXPECT_EQ(mNode->GetTakeNode(1)->GetKFCurveNode()->Find("Smile"), -1);
    EXPECT_EQ(mMesh.GetNode(), mNode);
}

TEST_F(GeometryTest, ShapesLeaveTheNodesOwnCurvesAlone) {
    mNode->SetNodeAttribute(&mMesh);
    KOzaTakeNode& take = *mNode->GetDefaultTakeNode();
    mNode->SetDefaultS({2, 3, 4, 0});
    // Collects some of the node's own curves, so that they can be compared before and after shapes
    // come and go.
    const auto getOwnCurves = [&] {
        return std::vector{take.GetTranslationX(), take.GetScaleX(), take.GetVisibility()};
    };
    const auto curves = getOwnCurves();
    // This animatable property differs from the later shape Smile in case alone. Its value of 5
    // must not be touched by that shape.
    KOzaUserProperty* user = mManager->CreateKOzaUserProperty("smile", "Real", "");
    user->ModifyFlag(KOzaUserProperty::eAnimatable, true);
    mNode->AddProperty(user);
    user->SetDefaultValue(5.0);
    // Former shapes leave their properties.
    for (const char* name : {"C", "c\""})
        AddShape(name);
    // Leaves a value of 1 behind in the property of a removed shape. A new shape named C must
    // still start at 0.
    mMesh.SetDefaultShape(0, 1);
    mMesh.ClearShape();

    // These names clash with properties or channels of the node, with the user property, with
    // former shapes or with one another once case and quotes are set aside. They also include
    // numbered forms such as A 1 and A (1).
    for (const char* name : {"S", "x", "Lcl Scaling", "Visibility", "Show", "show", "a\"b", "A", "A 1",
                             "A (1)", "Transform", "Smile", "c", "C", "c'"}) {
        AddShape(name);
        EXPECT_EQ(mMesh.GetDefaultShape(mMesh.GetShapeCount() - 1), 0) << name;
        // Every shape gets its own value, 10 for the first and 20 for the second. If two shared a
        // property, the later would overwrite the earlier and the loop below would fail.
        mMesh.SetDefaultShape(mMesh.GetShapeCount() - 1, 10 * mMesh.GetShapeCount());
    }
    KOzaNode* copy = CreateNode("Copy");
    *copy = *mNode;
    // Checked after all shapes are in place, since a clash may show only when a later name
    // arrives. The copied node has to resolve the same names again.
    for (int i = 0; i < mMesh.GetShapeCount(); ++i) {
        EXPECT_EQ(mMesh.GetDefaultShape(i), 10 * (i + 1)) << mMesh.GetShapeName(i);
        EXPECT_EQ(copy->GetMesh()->GetDefaultShape(i), 10 * (i + 1)) << mMesh.GetShapeName(i);
    }
    EXPECT_EQ(take.GetPropertyAnimation(user, 0)->GetValue(), 5);
    EXPECT_EQ(getOwnCurves(), curves);
    // Removing the shapes must not take along the node's channels of similar names, nor change its
    // default scale and visibility.
    mMesh.ClearShape();
    EXPECT_EQ(getOwnCurves(), curves);
    KOzaVector4 scaling;
    EXPECT_TRUE(mNode->GetDefaultS(scaling) == KOzaVector4(2, 3, 4, 0));
    EXPECT_EQ(mNode->GetDefaultVisibility(), 1);
}

TEST_F(GeometryTest, ShapeNamesOfOlderFiles) {
    // The index is counted from one in the name and padded to two digits, so 4 becomes 05. A
    // negative index gives an empty name.
    EXPECT_STREQ(KOzaGeometry::CreateShapeChannelName(4), "Shape 05 (Shape)");
    EXPECT_STREQ(KOzaGeometry::CreateShapeChannelName(-1), "");
    // Trailing spaces are dropped, and a suffix already present is not added twice.
    for (const char* name : {"Smile", "Smile  ", "Smile (Shape)"})
        EXPECT_STREQ(KOzaGeometry::CreateShapeChannelName(KString(name)), "Smile (Shape)");

    mNode->SetNodeAttribute(&mMesh);
    AddShape("Smile");
    AddShape("Transform");
    mNode->CreateTakeNode("Walk");
    // Conversion works on one take at a time, so each step is repeated for the default take and
    // for Walk.
    const auto forEachTake = [&](auto operation) {
        for (int i = 0; i < mNode->GetTakeNodeCount(); ++i)
            operation(mNode->GetTakeNode(i));
    };
    forEachTake([&](KOzaTakeNode* take) { mMesh.ConvertShapeNamesToV5Format(take); });
    forEachTake([&](KOzaTakeNode* take) {
        EXPECT_EQ(take->GetKFCurveNode()->Find("Smile"), -1);
        EXPECT_GE(take->GetKFCurveNode()->Find("Smile (Shape)"), 0);
        // That one is the node's own.
        EXPECT_GE(take->GetKFCurveNode()->Find("Transform"), 0);
    });
    forEachTake([&](KOzaTakeNode* take) { mMesh.RevertShapeNamesToV6Format(take); });
    mMesh.ClearTemporaryShapeNames();
    // After the way back, the shape must find its channel in both takes, and its property must
    // still follow the shape's value.
    forEachTake([&](KOzaTakeNode* take) { EXPECT_NE(mMesh.GetShapeChannel(take, 0), nullptr); });
    mMesh.SetDefaultShape(0, 30);
    EXPECT_EQ(mNode->GetPropertyHandler()->FindPropertyByName("Smile")->AsDouble(), 30);
}

TEST_F(GeometryTest, SurfacesNumberTheirShapesInOlderFiles) {
    KOzaNurb& nurb = *mManager->CreateKOzaNurb();
    mNode->SetNodeAttribute(&nurb);
    nurb.AddShape(mManager->CreateKOzaShape(), "Smile");
    KOzaTakeNode* take = mNode->GetDefaultTakeNode();
    nurb.SetDefaultShape(0, 40);
    nurb.ConvertShapeNamesToV5Format(take);
    // Unlike a mesh, whose channel keeps the word Smile, a surface renames the shape itself by its
    // position.
    EXPECT_STREQ(nurb.GetShapeName(0), "Shape 01");
    EXPECT_GE(take->GetKFCurveNode()->Find("Shape 01 (Shape)"), 0);
    nurb.RevertShapeNamesToV6Format(take);
    // The real name has to be remembered during the conversion, as Shape 01 alone could not give
    // it back.
    EXPECT_STREQ(nurb.GetShapeName(0), "Smile");
    EXPECT_EQ(nurb.GetDefaultShape(0), 40);

    // A reader has added the old channel beside the shape's own.
    take->GetKFCurveNode()->FindOrCreate("Shape 01 (Shape)")->FCurveGet()->SetValue(60);
    // The value of the old channel, 60, moves to the shape's property in place of 40, and the old
    // channel is removed.
    nurb.CleanShapeChannels(take);
    EXPECT_EQ(take->GetKFCurveNode()->Find("Shape 01 (Shape)"), -1);
    KProperty* property = mNode->GetPropertyHandler()->FindPropertyByName("Smile");
    EXPECT_EQ(property->AsDouble(), 60);
    // Setting the value once more shows that the shape is still bound to the same property after
    // the cleanup.
    nurb.SetDefaultShape(0, 70);
    EXPECT_EQ(property->AsDouble(), 70);
}

} // namespace ozaplugins_200602
