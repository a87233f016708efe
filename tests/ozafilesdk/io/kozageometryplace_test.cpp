/*
 * Checks that the offsets of a node's geometry and the pivot of its mesh are combined with the
 * node's own place in the right order.
 */
#include "ozafilesdk/io/kozageometryplace.h"

#include "ozafilesdk/geometry/kozamesh.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

namespace ozaplugins_200602 {
namespace {

using KOzaGeometryPlaceTest = SceneTest;

TEST_F(KOzaGeometryPlaceTest, AddsTheOffsetsOfTheGeometryToThePlaceOfTheNode) {
    KOzaNode* node = CreateNode("Cube");
    node->SetDefaultT({100, 0, 0, 1});
    EXPECT_EQ(GetGeometryOffset(*node), KOzaXMatrix());

    // The pivot acts first; the node's part counts although its pivots are for reference only.
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    mesh->SetPivot({{1, 0, 0, 0}, {}, {1, 1, 1, 0}});
    node->SetNodeAttribute(mesh);
    node->SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotReference);
    node->SetGeometricScaling(KOzaNode::eSourceSet, {2, 2, 2, 0});
    node->SetGeometricRotation(KOzaNode::eSourceSet, {0, 0, 90, 0});
    node->SetGeometricTranslation(KOzaNode::eSourceSet, {0, 0, 10, 0});
    node->InvalidateEvaluation();
    // The pivot shifts x from 1 to 2, scaling makes it 4, the turn about z gives (0, 4, 0), the
    // geometric translation (0, 4, 10) and the node (100, 4, 10).
    EXPECT_EQ(GetGeometryToWorld(*node).MultT({1, 0, 0, 1}), KOzaVector4(100, 4, 10, 0));
}

} // namespace
} // namespace ozaplugins_200602
