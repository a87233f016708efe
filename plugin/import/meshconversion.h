#pragma once

#include "host/api/mfngeometry.h"
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/geometry/kozamesh.h"

// From a mesh of a file to one of the host. The host leaves out polygons that are no surface, so the two
// don't count them alike.

/// For each polygon of the host's mesh, that of the file which it was made from; -1 for none.
ozaplugins_200602::KSdkVector<int> FindFilePolygons(const MFnMesh& hostMesh,
                                                    const ozaplugins_200602::KOzaMesh& mesh);

/// Gives the host's mesh normals of the file: those of its mesh, or of one of its shapes. They are locked,
/// which keeps them when points move, or only a beginning.
void SetMeshNormals(MFnMesh& hostMesh, const ozaplugins_200602::KOzaMesh& mesh,
                    const ozaplugins_200602::KOzaLayerElementNormal& normals,
                    const ozaplugins_200602::KSdkVector<int>& filePolygons, bool areLocked);

/// The set that each new mesh of the host has.
inline constexpr char kFirstUVSet[] = "map1";

/// The host's UV set by which the images of one layer lie.
struct KLayerUVSet {
    /// Null in a layer without UVs, which uses the set of the one before.
    const ozaplugins_200602::KOzaLayerElementUV* UVs;
    ozaplugins_200602::KString Name;
    /// Whether no earlier layer has the same set.
    bool IsNew;
};

/// One for each layer. Sets that differ have different names.
ozaplugins_200602::KSdkVector<KLayerUVSet> ListUVSets(const ozaplugins_200602::KOzaMesh& mesh);
