#pragma once

#include "ozafilesdk/3dsftk/dbase3ds.h"

/// Meshes of a 3DS database, as flat records.
///
/// \code
///     mesh3ds* mesh = nullptr;
///     GetMeshByIndex3ds(database, 0, &mesh);
///     ...
///     RelMeshObj3ds(&mesh);
/// \endcode
///
/// A record belongs to the caller, and so do its arrays, each with as many entries as the count beside it
/// says. Give them their sizes with the functions below, which obtain them where the toolkit releases them.

/// The faces that have one material.
struct meshmatgroup3ds {
    char name[17];
    std::uint16_t facecount;
    std::uint16_t* faceindices;
};

/// The arrays of a mesh; they can be combined.
enum meshfields3ds : std::uint32_t {
    MeshVertices3ds = 0x01,
    MeshTexVerts3ds = 0x02,
    MeshFaces3ds = 0x04,
    MeshMatGroups3ds = 0x08,
    MeshSmoothGroups3ds = 0x10,
    MeshProcData3ds = 0x20,
    MeshVertexFlags3ds = 0x40
};
constexpr int MeshFieldCount3ds = 7;

struct mesh3ds {
    char name[11];
    std::uint8_t hidden;
    std::uint8_t vislofter;
    std::uint8_t matte;
    std::uint8_t nocastshadow;
    std::uint8_t fast;
    std::uint8_t norcvshadow;
    std::uint8_t frozen;
    std::uint16_t vertexcount;
    point3ds* vertices;
    std::uint16_t vflagcount;
    std::uint16_t* vflags;
    std::uint16_t texvertcount;
    textvert3ds* texverts;
    std::uint8_t usemapinfo;
    meshtexinfo3ds mapinfo;
    float localmatrix[12]; ///< three rows of three, then the translation
    std::uint16_t facecount;
    face3ds* faces;
    std::uint32_t* smoothgroups; ///< one for each face, or null
    std::uint8_t useboxmap;
    char boxmap[6][17];
    std::uint8_t meshcolor;
    std::uint16_t matgroupcount;
    meshmatgroup3ds* matgroups;
    std::uint8_t useproc;
    std::uint32_t procsize;
    char procname[13];
    std::uint8_t* procdata;

    std::uint32_t sizes[MeshFieldCount3ds]; ///< the entries that the arrays have
};

/// Creates a mesh, or resets one. Of the optional arrays, flags asks for MeshTexVerts3ds, MeshSmoothGroups3ds
/// and MeshVertexFlags3ds.
void InitMeshObj3ds(mesh3ds** mesh, std::uint16_t vertexcount, std::uint16_t facecount, std::uint32_t flags);
void RelMeshObj3ds(mesh3ds** mesh);

/// Gives these arrays the sizes that their counts say. What they hold stays; new entries have start values.
void InitMeshObjField3ds(mesh3ds* mesh, std::uint32_t fields);

/// Releases these arrays; the counts stay.
void RelMeshObjField3ds(mesh3ds* mesh, std::uint32_t fields);

/// Gives a material group a new list of faces, to be filled; its facecount is the caller's to set.
void InitMatArrayIndex3ds(mesh3ds* mesh, std::uint16_t group, std::uint16_t facecount);

/// Without such a mesh the record stays as it is, and there is no error.
void GetMeshByIndex3ds(database3ds* db, std::uint32_t index, mesh3ds** mesh);
void GetMeshByName3ds(database3ds* db, const char* name, mesh3ds** mesh);
void GetMeshEntryChunk3ds(chunk3ds* namedobject, mesh3ds** mesh);

/// Takes the place of whatever object has that name.
void PutMesh3ds(database3ds* db, const mesh3ds* mesh);

inline std::uint32_t GetMeshCount3ds(database3ds* db) { return CountNamedObjects3ds(db, N_TRI_OBJECT); }
inline void GetMeshNameList3ds(database3ds* db, namelist3ds** list) {
    ListNamedObjects3ds(db, N_TRI_OBJECT, list);
}

/// The material groups from the first one at or below the chunk on.
std::uint16_t GetMeshMatCount3ds(chunk3ds* chunk);

/// By name, these take an object of any kind.
inline void DeleteMeshByName3ds(database3ds* db, const char* name) { DeleteNamedObjectByName3ds(db, name); }
inline void DeleteMeshByIndex3ds(database3ds* db, std::uint32_t index) {
    DeleteChunkTypeByIndex3ds(db, N_TRI_OBJECT, index);
}
inline void CopyMeshByName3ds(database3ds* target, database3ds* source, const char* name) {
    CopyNamedObjectByName3ds(target, source, name);
}
inline void CopyMeshByIndex3ds(database3ds* target, database3ds* source, std::uint32_t index) {
    CopyNamedObjectByIndex3ds(target, source, N_TRI_OBJECT, index);
}
