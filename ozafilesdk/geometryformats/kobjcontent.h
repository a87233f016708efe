#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/kstring.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/geometryformats/kobjmaterials.h"

#include <map>

namespace ozaplugins_200602 {

// What an OBJ file says, between reading it and making the scene.

/// A corner of a face: where the file's lists have what it shows, from 0 on. -1 stands for nothing.
struct KIndexGroup {
    int Vertex = -1;
    int TextureCoordinate = -1;
    int Normal = -1;
    /// The control point that the mesh has for it.
    int Point = -1;

    bool operator==(const KIndexGroup& other) const {
        return Vertex == other.Vertex && TextureCoordinate == other.TextureCoordinate &&
               Normal == other.Normal;
    }
};

struct KObjFace {
    /// Its corners follow each other in the file's list.
    int FirstCorner;
    int CornerCount;
    int SmoothingGroup;
    /// Whether all corners have one.
    bool HasNormals;
    /// Null for none.
    KObjMaterial* Material;
};

/// The faces of one group.
struct KObjMesh {
    KSdkVector<KObjFace> Faces;
};

/// A free-form surface.
struct KObjSurf {
    enum ECurveType : int { eNone, eBMatrix, eBezier, eBSpline, eCardinal, eTaylor };

    KString GroupName;
    ECurveType CurveType = eNone;
    bool IsRational = false;
    int DegreeU = 0;
    int DegreeV = 0;
    KObjMaterial* Material = nullptr;
    /// By place in the file's list, U running fastest.
    KSdkVector<int> ControlVertices;
    KSdkVector<double> KnotsU;
    KSdkVector<double> KnotsV;
};

struct KObjContent {
    KSdkVector<KOzaVector4> VertexPositions;
    KSdkVector<KOzaVector2> VertexTextureCoordinates;
    KSdkVector<KOzaVector4> VertexNormals;
    KSdkVector<KIndexGroup> Corners;

    /// By name, whatever its case. Each has a face.
    std::map<KString, KObjMesh, KNameOrder> GroupMeshes;
    KSdkVector<KObjSurf> Surfaces;

    bool HasMaterialLibrary = false;
    bool UsesTexturedMaterial = false;
};

} // namespace ozaplugins_200602
