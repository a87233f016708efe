#pragma once

#include "ozafilesdk/3dsftk/chunklist3ds.h"

#include <initializer_list>

/// One 3DS file in memory: its tree of chunks, and lists by which its objects, materials and keyframer nodes
/// are found.
///
/// \code
///     database3ds* database = nullptr;
///     InitDatabase3ds(&database);
///     CreateDatabase3ds(file, database);   // or CreateNewDatabase3ds(database, MeshFile3ds)
///     ...                                  // 3dsmesh.h, 3dsmatr.h, 3dslight.h, 3dsmotion.h, 3dsscene.h
///     WriteDatabase3ds(otherfile, database);
///     ReleaseDatabase3ds(&database);
/// \endcode
///
/// Only the heads of the chunks are read at first, and their data when they are asked for: a database goes
/// before the file it was read from, unless DisconnectDatabase3ds has read everything.
struct database3ds {
    chunk3ds* topchunk;
    std::uint8_t objectsdirty, materialsdirty, nodesdirty; ///< the list is made anew before its next use
    chunklist3ds* objects;
    chunklist3ds* materials;
    chunklist3ds* nodes;
};

enum dbtype3ds { UnknownDb3ds = 0, MeshFile3ds = 1, ProjectFile3ds = 2, MaterialFile3ds = 3 };

enum releaselevel3ds { ReleaseOne3ds = 0, ReleaseTwo3ds = 1, ReleaseThree3ds = 2, ReleaseUnknown3ds = 3 };

void InitDatabase3ds(database3ds** db);
void ReleaseDatabase3ds(database3ds** db);

/// Releases what a database holds; reading, creating and copying one do so first.
void EmptyDatabase3ds(database3ds* db);

/// Reads a file that is open for reading. One of another format gives an UnknownDb3ds without children, and
/// no error.
void CreateDatabase3ds(file3ds* file, database3ds* db);
void CreateNewDatabase3ds(database3ds* db, dbtype3ds type);

/// Writes to a file that is open for writing alone, and does not write to another. The file is complete once
/// it is closed without an error.
void WriteDatabase3ds(file3ds* file, database3ds* db);

void CopyDatabase3ds(database3ds* source, database3ds* target);
void DisconnectDatabase3ds(database3ds* db);

dbtype3ds GetDatabaseType3ds(const database3ds* db);

/// The release of the format that a database says it is of: as a whole, and in its three parts.
releaselevel3ds GetDatabaseRelease3ds(database3ds* db);
releaselevel3ds GetM3dMagicRelease3ds(database3ds* db);
releaselevel3ds GetMeshRelease3ds(database3ds* db);
releaselevel3ds GetKfRelease3ds(database3ds* db);
void PutDatabaseRelease3ds(database3ds* db, releaselevel3ds level);
void PutM3dMagicRelease3ds(database3ds* db, releaselevel3ds level);
void PutMeshRelease3ds(database3ds* db, releaselevel3ds level);
void PutKfRelease3ds(database3ds* db, releaselevel3ds level);

/// Reads the heads of all chunks below one, with the file just behind its head; below an entry of extended
/// data, which other programs may fill as they like, only what can be told.
void ReadChildren3ds(chunk3ds* chunk);
void ReadXDataEntryChildren3ds(chunk3ds* entry);

/// Writes the chunk and all below it where the file in that slot stands.
void WriteChunk3ds(chunk3ds* chunk, std::uint8_t slot);

/// Whether a database can be used: it is there, was created, and is of one of these types. If not, the error
/// is recorded.
bool CheckDatabase3ds(const database3ds* db,
                      std::initializer_list<dbtype3ds> types = {MeshFile3ds, ProjectFile3ds});

/// The same for the two sides of a copy. False as well when they are one database: there is nothing to copy.
bool CheckDatabases3ds(const database3ds* target, const database3ds* source,
                       std::initializer_list<dbtype3ds> types = {MeshFile3ds, ProjectFile3ds});

/// The chunk that holds the meshes, materials and settings (MDATA) or the motion (KFDATA), null when there is
/// none; the second adds it then.
chunk3ds* FindSection3ds(const database3ds* db, std::uint32_t tag);
chunk3ds* FindOrAddSection3ds(database3ds* db, std::uint32_t tag);

/// Copies the chunks of these tags from one section of a database to that of another, in place of its own.
void CopySettings3ds(database3ds* target, const database3ds* source, std::uint32_t section,
                     std::initializer_list<std::uint32_t> tags);

/// The header of the motion below KFDATA, to be changed; it is added when missing.
kfheaderdata3ds* EditKfHeader3ds(chunk3ds* kfdata);

/// Meshes, cameras and lights, in the order of the file. Names differ in case. A kind is the tag of a chunk
/// that such an object holds: N_TRI_OBJECT, N_CAMERA, N_DIRECT_LIGHT for all lights, DL_SPOTLIGHT for spot
/// lights, or the lights that are no spot lights:
constexpr std::uint32_t OmniLights3ds = 0x10000 | N_DIRECT_LIGHT;

void FindNamedObject3ds(database3ds* db, const char* name, chunk3ds** out);
chunk3ds* FindNamedObjectByIndex3ds(database3ds* db, std::uint32_t kind, std::uint32_t index);
std::uint32_t CountNamedObjects3ds(database3ds* db, std::uint32_t kind);
void ListNamedObjects3ds(database3ds* db, std::uint32_t kind, namelist3ds** names);

void DeleteNamedObjectByName3ds(database3ds* db, const char* name);
void DeleteChunkTypeByIndex3ds(database3ds* db, std::uint32_t kind, std::uint32_t index);

/// The copy takes the place of an object of the same name.
void CopyNamedObjectByName3ds(database3ds* target, database3ds* source, const char* name);
void CopyNamedObjectByIndex3ds(database3ds* target, database3ds* source, std::uint32_t kind,
                               std::uint32_t index);

/// An empty object of that name, where one stands already or where the format expects it. Of the former one
/// the extended data are left: they go to keptdata, for the caller to add to the new content or to release.
/// Null without memory.
chunk3ds* PutNamedObject3ds(database3ds* db, const char* name, chunk3ds** keptdata);

void UpdateNamedObjectList3ds(database3ds* db);
void MakeNamedObjectListDirty3ds(database3ds* db);

/// Materials, which a library holds directly.
void FindMatEntry3ds(database3ds* db, const char* name, chunk3ds** out);
chunk3ds* FindMatEntryByIndex3ds(database3ds* db, std::uint32_t index);

/// As PutNamedObject3ds.
chunk3ds* PutMatEntry3ds(database3ds* db, const char* name, chunk3ds** keptdata);

/// The copy takes the place of a material of the same name.
void CopyMatEntry3ds(database3ds* target, const database3ds* source, chunk3ds* entry);

void UpdateMatEntryList3ds(database3ds* db);
void MakeMatEntryListDirty3ds(database3ds* db);

/// Keyframer nodes, by the tag of their kind. An object node with an instance name is called by both,
/// "box.1". Deleting or copying a camera or a spot light takes its target along.
chunk3ds* FindNodeTagByNameAndType3ds(database3ds* db, const char* name, std::uint32_t tag);
chunk3ds* FindNodeTagByIndexAndType3ds(database3ds* db, std::uint32_t index, std::uint32_t tag);
std::uint32_t CountNodeTags3ds(database3ds* db, std::uint32_t tag);
void ListNodeTags3ds(database3ds* db, std::uint32_t tag, namelist3ds** names);
void DeleteNodeTagByNameAndType3ds(database3ds* db, const char* name, std::uint32_t tag);
void DeleteNodeTagByIndexAndType3ds(database3ds* db, std::uint32_t index, std::uint32_t tag);
void CopyNodeTagByNameAndType3ds(database3ds* target, database3ds* source, const char* name,
                                 std::uint32_t tag);
void CopyNodeTagByIndexAndType3ds(database3ds* target, database3ds* source, std::uint32_t index,
                                  std::uint32_t tag);

void UpdateNodeTagList3ds(database3ds* db);
void MakeNodeTagListDirty3ds(database3ds* db);

/// Tells the list of a node that was added with all its names.
void AddToNodeTagList3ds(database3ds* db, chunk3ds* node);
