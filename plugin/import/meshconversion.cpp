/*
 * Carries over what belongs to a mesh's polygons and layers: which polygon of the host came from
 * which of the file, the normals, and the names of the UV sets. FindFilePolygons has to run first
 * for normals by polygon corner, since SetMeshNormals finds the file's corners through its answer.
 * Normals by control point and the UV sets do without it. ListUVSets only makes a list and changes
 * no mesh.
 */
#include "plugin/import/meshconversion.h"

#include "plugin/hostnames.h"

#include <algorithm>

using namespace ozaplugins_200602;

// Polygons.

static bool HasCorners(const KOzaMesh& mesh, int polygon, const MIntArray& vertices) {
    // Corners must agree in number and order from the same first corner; a polygon that starts
    // elsewhere on the same points is another one.
    if (mesh.GetPolygonSize(polygon) != int(vertices.length()))
        return false;
    for (unsigned corner = 0; corner < vertices.length(); ++corner)
        if (mesh.GetPolygonVertex(polygon, int(corner)) != vertices[corner])
            return false;
    return true;
}

KSdkVector<int> FindFilePolygons(const MFnMesh& hostMesh, const KOzaMesh& mesh) {
    KSdkVector<int> filePolygons;
    MIntArray vertices;
    const int hostCount = hostMesh.numPolygons(), count = mesh.GetPolygonCount();
    // Both meshes have their polygons in the same order, so next only moves forward. If the host
    // left out the second of three polygons, the answer is 0, 2. A host polygon without a match
    // uses up the rest of the file, and all after it get -1 as well.
    for (int hostPolygon = 0, next = 0; hostPolygon < hostCount; ++hostPolygon) {
        hostMesh.getPolygonVertices(hostPolygon, vertices);
        while (next < count && !HasCorners(mesh, next, vertices))
            ++next;
        filePolygons.push_back(next < count ? next++ : -1);
    }
    return filePolygons;
}

// Normals.

static MVector ToVector(const KOzaVector4& normal) { return {normal[0], normal[1], normal[2]}; }

static void SetVertexNormals(MFnMesh& hostMesh, const KOzaLayerElementNormal& normals, bool areLocked) {
    MVectorArray values;
    MIntArray vertices;
    // Host vertices and the file's control points share their numbers. Those without a normal are
    // left out of both arrays, which must stay equally long.
    for (int vertex = 0; vertex < hostMesh.numVertices(); ++vertex)
        if (const int normal = normals.GetDirectIndex(vertex); normal >= 0) {
            values.append(ToVector(normals.mDirectArray[normal]));
            vertices.append(vertex);
        }
    hostMesh.setVertexNormals(values, vertices);
    // Setting normals locks them in the host, so they are unlocked afterwards when they are not to
    // stay.
    if (!areLocked)
        hostMesh.unlockVertexNormals(vertices);
}

void SetMeshNormals(MFnMesh& hostMesh, const KOzaMesh& mesh, const KOzaLayerElementNormal& normals,
                    const KSdkVector<int>& filePolygons, bool areLocked) {
    if (normals.mMappingMode == KOzaLayerElement::eByControlPoint)
        return SetVertexNormals(hostMesh, normals, areLocked);
    MVectorArray values;
    MIntArray polygons, vertices;
    for (int polygon = 0; polygon < int(filePolygons.size()); ++polygon)
        for (int i = 0; i < mesh.GetPolygonSize(filePolygons[std::size_t(polygon)]); ++i) {
            // The corner is looked up by the file's polygon, but the host is told its own polygon
            // number below.
            const KOzaCorner corner = mesh.GetCorner(filePolygons[std::size_t(polygon)], i);
            const int normal = normals.FindCornerValue(corner);
            if (normal < 0)
                continue;
            // The three arrays grow together, so that entries at one index describe one corner.
            values.append(ToVector(normals.mDirectArray[normal]));
            polygons.append(polygon);
            vertices.append(corner.Point);
        }
    hostMesh.setFaceVertexNormals(values, polygons, vertices);
    if (!areLocked)
        hostMesh.unlockFaceVertexNormals(polygons, vertices);
}

// UV sets.

/// Whether all corners show the same in both.
static bool HoldSame(const KOzaMesh& mesh, const KOzaLayerElementUV& a, const KOzaLayerElementUV& b) {
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon)
        for (int i = 0; i < mesh.GetPolygonSize(polygon); ++i) {
            const KOzaCorner corner = mesh.GetCorner(polygon, i);
            const int ofA = a.FindCornerValue(corner), ofB = b.FindCornerValue(corner);
            // The indices may differ as long as the values are equal, and a corner without UVs
            // matches only another without.
            if ((ofA < 0) != (ofB < 0) || (ofA >= 0 && !(a.mDirectArray[ofA] == b.mDirectArray[ofB])))
                return false;
        }
    return true;
}

/// The set that an earlier layer made of the same UVs; null when there is none.
static const KLayerUVSet* FindSame(const KOzaMesh& mesh, const KSdkVector<KLayerUVSet>& sets,
                                   const KOzaLayerElementUV& UVs) {
    const auto found = std::find_if(sets.begin(), sets.end(), [&](const KLayerUVSet& set) {
        // Testing IsNew first keeps out layers without UVs, whose pointer is null. Repeated sets
        // need no look either, as their first one has the same UVs.
        return set.IsNew && set.UVs->mName == UVs.mName && HoldSame(mesh, *set.UVs, UVs);
    });
    return found == sets.end() ? nullptr : &*found;
}

KSdkVector<KLayerUVSet> ListUVSets(const KOzaMesh& mesh) {
    KSdkVector<KLayerUVSet> sets;
    HostSiblingNames names;
    KString name = kFirstUVSet;
    for (int layer = 0, count = 0; layer < mesh.GetLayerCount(); ++layer) {
        const auto* UVs = mesh.FindElement<KOzaLayerElementUV>(layer);
        if (!UVs || UVs->mDirectArray.GetCount() == 0) {
            sets.push_back({nullptr, name, false});
            continue;
        }
        // Counts only layers with UVs: if the second of three unnamed layers is empty, the third
        // asks for uvSet2.
        ++count;
        const KLayerUVSet* same = FindSame(mesh, sets, *UVs);
        const KString wanted = UVs->mName.IsEmpty() ? KString("uvSet") + count : UVs->mName;
        // The name is copied before the list grows, since growing may move the set that same
        // points to. It also stays for layers without UVs that follow; those before the first UVs
        // have map1.
        name = same ? same->Name : names.Take(wanted);
        sets.push_back({UVs, name, !same});
    }
    return sets;
}
