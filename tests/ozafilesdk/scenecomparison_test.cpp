/*
 * Checks that FindDifferences judges two scenes by what can be seen of them. Both scenes get a
 * square from AddSquare, then the one in mOther is altered or replaced, and the text that comes
 * back is expected to be empty or not. The steps build on one another, so their order counts: each
 * starts from the state in which the last one left mOther, while mScene keeps its square at x = 5.
 */
#include "tests/ozafilesdk/scenecomparison.h"

#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

class SceneComparisonTest : public SceneTest {
protected:
    /// A square of 2 x 1 in one colour, whose corners begin anywhere.
    KOzaNode* AddSquare(KOzaScene& scene, int firstCorner, bool isClockwise = false) {
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(4);
        // The corners are (0, 0), (2, 0), (2, 1) and (0, 1), as i / 2 is an integer division.
        for (int i = 0; i < 4; ++i)
            mesh->GetControlPoints()[i].Set(i == 1 || i == 2 ? 2 : 0, i / 2, 0, 1);
        mesh->InitMaterialIndices(KOzaLayerElement::eByPolygon);
        KOzaMaterial* material = mManager->CreateKOzaMaterial("Red");
        material->SetDiffuse({1, 0, 0, 1});
        mesh->AM(material);
        mesh->BeginPolygon(0, -1, -1);
        // With firstCorner 2 the polygon is 2, 3, 0, 1, the same loop begun elsewhere. Clockwise
        // from 0 it is 0, 3, 2, 1, which turns the visible side around.
        for (int i = 0; i < 4; ++i)
            mesh->AddPolygon((firstCorner + (isClockwise ? 4 - i : i)) % 4, -1);
        KOzaNode* node = CreateNode("Square", scene.GetRootNode());
        node->SetNodeAttribute(mesh);
        return node;
    }

    KOzaScene& mScene = *mManager->CreateKOzaScene();
    KOzaScene& mOther = *mManager->CreateKOzaScene();
};

TEST_F(SceneComparisonTest, ComparesWhatTheWorldShows) {
    AddSquare(mScene, 0)->SetDefaultT({5, 0, 0, 1});
    KOzaNode* square = AddSquare(mOther, 2);
    square->SetDefaultT({5.0001, 0, 0, 1});
    EXPECT_EQ(FindDifferences(mScene, mOther), "");
    EXPECT_EQ(FindDifferences(mScene, mOther, {.Nodes = true}), "");

    square->SetDefaultT({5.1, 0, 0, 1});
    EXPECT_NE(FindDifferences(mScene, mOther), "");
    square->SetDefaultT({5, 0, 0, 1});
    square->GetMesh()->GM(0)->SetDiffuse({0, 0, 0, 1});
    EXPECT_NE(FindDifferences(mScene, mOther), "");
    EXPECT_EQ(FindDifferences(mScene, mOther, {.Materials = false}), "");

    // What is seen from behind is another side, and mirrored nodes still show the same one.
    mManager->DestroyKOzaNode(square, true);
    square = AddSquare(mOther, 0, true);
    square->SetDefaultT({5, 0, 0, 1});
    EXPECT_NE(FindDifferences(mScene, mOther), "");
    mManager->DestroyKOzaNode(square, true);
    square = AddSquare(mOther, 0);
    // The scale of -1 sends the corners' x of 0 and 2 to 7 and 5, so that the square covers the
    // same place as the one in mScene.
    square->SetDefaultT({7, 0, 0, 1});
    square->SetDefaultS({-1, 1, 1, 1});
    EXPECT_EQ(FindDifferences(mScene, mOther), "");
}

} // namespace
} // namespace ozaplugins_200602
