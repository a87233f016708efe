#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/kstring.h"
#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/geometry/kozamesh.h"

namespace ozaplugins_200602 {

class KOzaNode;
class KOzaScene;

// For writers of formats that hold meshes without motion, in the places that they have in the default take.

/// Makes triangles of all surfaces, and on demand of meshes too, and gives deformed meshes the points that
/// their shapes and skins lead to. The scene keeps all that. Surfaces that can't be made of triangles stay as
/// they are, and the message gets a line about each.
void MakeStillMeshes(KOzaScene& scene, bool trianglesOnly, bool evaluateDeformations, KString& message);

/// The mesh of a node as it stands in the world.
///
///     const KOzaStillMesh mesh(node);
///     KSdkVector<KOzaCorner> corners;
///     for (int i = 0; i < mesh.GetPolygonCount(); ++i)
///         if (mesh.GetPolygon(i, corners))
///             Write(corners);
class KOzaStillMesh {
public:
    explicit KOzaStillMesh(KOzaNode& node);

    const KOzaMesh& GetMesh() const { return mMesh; }
    int GetPointCount() const { return mMesh.GetControlPointsCount(); }
    KOzaVector4 GetPoint(int index) const { return mToWorld.MultT(mMesh.GetControlPoints()[index]); }
    /// What a normal of the mesh is in the world, with the length 1.
    KOzaVector4 GetNormal(const KOzaVector4& normal) const;

    int GetPolygonCount() const { return mMesh.GetPolygonCount(); }
    /// The corners in the order in which the polygon faces outwards, also where the node mirrors it. False
    /// for fewer than three, and when one lies outside the points.
    bool GetPolygon(int index, KSdkVector<KOzaCorner>& corners) const;
    // What the first layer shows on it; null for nothing.
    const KOzaMaterial* GetMaterial(int polygon) const;
    const KOzaTexture* GetTexture(int polygon) const;

private:
    const KOzaMesh& mMesh;
    KOzaXMatrix mToWorld;
    bool mIsMirrored;
    /// What the normals along the axes of the mesh become, of any length.
    KOzaVector4 mNormalAxes[3];
};

} // namespace ozaplugins_200602
