/*
 * Prepares a scene for formats without motion and shows each mesh in world space. MakeStillMeshes
 * changes the scene itself and comes first; a KOzaStillMesh then only reads, turning points,
 * normals and corner order by the node's matrix as it was at construction.
 */
#include "ozafilesdk/geometryformats/kozastillmesh.h"

#include "ozafilesdk/geometry/kozageometryconverter.h"
#include "ozafilesdk/io/kozadeformationbaking.h"
#include "ozafilesdk/io/kozageometryplace.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>

namespace ozaplugins_200602 {

void MakeStillMeshes(KOzaScene& scene, bool trianglesOnly, bool evaluateDeformations, KString& message) {
    // Whoever hears of new meshes may destroy nodes.
    KSdkVector<KOzaReference<KOzaNode>> nodes;
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        node->InvalidateEvaluation();
        if (node->GetGeometry())
            nodes.push_back(node);
    }
    scene.BuildMaterialLayersDirectArray();
    scene.BuildTextureLayersDirectArray();

    KOzaGeometryConverter* converter = scene.GetSdkManager().CreateKOzaGeometryConverter();
    for (const KOzaReference<KOzaNode>& node : nodes) {
        // Meshes are converted only on demand, other surfaces always. A mesh that fails gets no
        // message, since it can still be used as it is.
        if (node && (trianglesOnly || !node->GetMesh()) && !converter->TriangulateInPlace(node) &&
            !node->GetMesh())
            message += KString("The surface \"") + node->GetName() + "\" can't be made of triangles.\n";
        // The node is tested again, because the conversion just before may have led to its end.
        if (node && evaluateDeformations)
            BakeDeformations(*node);
    }
    scene.GetSdkManager().DestroyKOzaGeometryConverter(converter);
}

namespace {

template <typename Element> auto FindMedia(const KOzaMesh& mesh, int polygon) {
    const Element* element = mesh.FindElement<Element>(0);
    // The polygon's first corner speaks for the whole polygon. A missing element or value gives -1
    // and so null.
    const int index = element ? element->FindCornerValue(mesh.GetCorner(polygon, 0)) : -1;
    return index >= 0 ? element->mDirectArray[index] : nullptr;
}

} // namespace

KOzaStillMesh::KOzaStillMesh(KOzaNode& node)
    : mMesh(*node.GetMesh()), mToWorld(GetGeometryToWorld(node)),
      mIsMirrored(ozaplugins_200602_KBaselib::KmRmirrors(mToWorld)) {
    // Normals stay at right angles to the surface, also where one axis is flattened.
    for (int axis = 0; axis < 3; ++axis) {
        // Each axis is the cross product of the other two rows, which needs no division. With Z
        // scaled to 0, X cross Y still gives a normal along Z, where an inverse matrix wouldn't
        // exist.
        const KOzaVector4 normal =
            mToWorld.GetRow((axis + 1) % 3).CrossProduct(mToWorld.GetRow((axis + 2) % 3));
        // A mirroring matrix turns the cross products around; the minus turns them back.
        mNormalAxes[axis] = mIsMirrored ? -normal : normal;
    }
}

KOzaVector4 KOzaStillMesh::GetNormal(const KOzaVector4& normal) const {
    KOzaVector4 result = mNormalAxes[0] * normal[0] + mNormalAxes[1] * normal[1] + mNormalAxes[2] * normal[2];
    result.Normalize();
    return result;
}

bool KOzaStillMesh::GetPolygon(int index, KSdkVector<KOzaCorner>& corners) const {
    corners.clear();
    for (int i = 0; i < mMesh.GetPolygonSize(index); ++i) {
        corners.push_back(mMesh.GetCorner(index, i));
        if (corners.back().Point < 0 || corners.back().Point >= GetPointCount())
            return false;
    }
    // Mirroring reverses the sense of rotation, so corners 0, 1, 2, 3 are given as 3, 2, 1, 0.
    if (mIsMirrored)
        std::ranges::reverse(corners);
    return corners.size() >= 3;
}

const KOzaMaterial* KOzaStillMesh::GetMaterial(int polygon) const {
    return FindMedia<KOzaLayerElementMaterial>(mMesh, polygon);
}

const KOzaTexture* KOzaStillMesh::GetTexture(int polygon) const {
    return FindMedia<KOzaLayerElementTexture>(mMesh, polygon);
}

} // namespace ozaplugins_200602
