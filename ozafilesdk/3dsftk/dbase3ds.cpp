/*
 * Creates, empties, copies and releases databases, tells their type, and reads and writes the
 * release numbers in them. The type is not stored but follows from the tag of the top chunk, and
 * most functions check it or the top chunk before they act. Release levels are turned into stored
 * numbers, and back, through one small table. Sections are found or added below the top chunk, and
 * version chunks and settings are put into them. A database must go through InitDatabase3ds first;
 * emptying it marks its three lists as dirty, because they point into the tree.
 */
#include "ozafilesdk/3dsftk/dbase3ds.h"

#include "ozafilesdk/3dsftk/kfnodes3ds.h"

#include <utility>

namespace {

// Indexed by dbtype3ds, so the order must match that enumeration: MeshFile3ds is 1 and gives
// M3DMAGIC.
constexpr std::uint32_t kTopTags[] = {NULL_CHUNK, M3DMAGIC, CMAGIC, MLIBMAGIC};

/// What each release writes into its chunks.
struct ReleaseValues {
    std::int32_t version;
    std::int16_t kfrevision;
};
// Indexed by releaselevel3ds. The last row belongs to ReleaseUnknown3ds, so putting that level
// writes version 4 and revision 6.
constexpr ReleaseValues kReleases[] = {{1, 1}, {2, 2}, {3, 5}, {4, 6}};

// The values of a new header of the keyframer.
constexpr std::int32_t kAnimLength = 30;

// Compares the stored number with one column of the table. A keyframer revision of 5 matches the
// third row and gives ReleaseThree3ds. The loop stops before the last row, so whatever matches
// none of the first three ends as ReleaseUnknown3ds.
template <typename Value> releaselevel3ds FindRelease(Value stored, Value ReleaseValues::*value) {
    int level = ReleaseOne3ds;
    while (level < ReleaseUnknown3ds && kReleases[level].*value != stored)
        ++level;
    return static_cast<releaselevel3ds>(level);
}

releaselevel3ds ReadVersion(const database3ds* db, std::uint32_t tag) {
    const auto* version = GetRecord3ds<std::int32_t>(FindBelow3ds(db->topchunk, tag));
    return version ? FindRelease(*version, &ReleaseValues::version) : ReleaseUnknown3ds;
}

// Without a database the error is ERR_INVALID_ARG; with one that has no top chunk it is the error
// the caller chose.
bool IsCreated(const database3ds* db, std::uint32_t error) {
    if (db && db->topchunk)
        return true;
    PushErrList3ds(db ? error : std::uint32_t(ERR_INVALID_ARG));
    return false;
}

bool IsOneOf(dbtype3ds type, std::initializer_list<dbtype3ds> types) {
    return std::find(types.begin(), types.end(), type) != types.end();
}

} // namespace

// The caller's pointer must be null or point to a database, as a null one is what leads to an
// allocation. An existing database is reset without releasing what it held, so it has to be
// released or emptied before.
void InitDatabase3ds(database3ds** db) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!*db)
        *db = Allocate3ds<database3ds>(1);
    if (*db)
        **db = {nullptr, True3ds, True3ds, True3ds, nullptr, nullptr, nullptr};
}

void ReleaseDatabase3ds(database3ds** db) {
    if (!db || !*db)
        return;
    // The caller's pointer is null before anything is freed, so a second call does nothing. The
    // lists own their names but not the chunks, which go with the tree.
    database3ds* released = std::exchange(*db, nullptr);
    ReleaseChunk3ds(&released->topchunk);
    ReleaseChunkList3ds(&released->objects);
    ReleaseChunkList3ds(&released->materials);
    ReleaseChunkList3ds(&released->nodes);
    sm_free(released);
}

// The lists stay allocated, but their entries may point to released chunks; the flags have them
// made anew before their next use. The database itself must not be null.
void EmptyDatabase3ds(database3ds* db) {
    ReleaseChunk3ds(&db->topchunk);
    db->objectsdirty = db->materialsdirty = db->nodesdirty = True3ds;
}

void CreateNewDatabase3ds(database3ds* db, dbtype3ds type) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // Keeps the index into kTopTags in range: a type outside the three known ones gets NULL_CHUNK
    // as its top.
    const bool isKnown = type >= MeshFile3ds && type <= MaterialFile3ds;
    EmptyDatabase3ds(db);
    // The release is put in after the top chunk, since it depends on the type that this tag gives.
    // A new mesh file gets version 3 twice, for the file and for its meshes, and keyframer
    // revision 5; a material library gets none of them.
    InitChunkAs3ds(&db->topchunk, kTopTags[isKnown ? type : UnknownDb3ds]);
    if (db->topchunk)
        PutDatabaseRelease3ds(db, ReleaseThree3ds);
    if (HasFailed3ds())
        PushErrList3ds(ERR_CREATING_DATABASE);
}

void CopyDatabase3ds(database3ds* source, database3ds* target) {
    if (!source || !target) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // Must come before the target is emptied, or a database copied to itself would lose its tree.
    if (source == target)
        return;
    EmptyDatabase3ds(target);
    CopyChunk3ds(source->topchunk, &target->topchunk);
}

void DisconnectDatabase3ds(database3ds* db) {
    if (IsCreated(db, ERR_INVALID_DATABASE))
        DisconnectChunk3ds(db->topchunk);
}

dbtype3ds GetDatabaseType3ds(const database3ds* db) {
    for (const dbtype3ds type : {MeshFile3ds, ProjectFile3ds, MaterialFile3ds})
        if (db && db->topchunk && db->topchunk->tag == kTopTags[type])
            return type;
    return UnknownDb3ds;
}

bool CheckDatabase3ds(const database3ds* db, std::initializer_list<dbtype3ds> types) {
    if (!IsCreated(db, ERR_INVALID_DATABASE))
        return false;
    if (IsOneOf(GetDatabaseType3ds(db), types))
        return true;
    PushErrList3ds(ERR_WRONG_DATABASE);
    return false;
}

bool CheckDatabases3ds(const database3ds* target, const database3ds* source,
                       std::initializer_list<dbtype3ds> types) {
    // Two equal pointers give false without an error being recorded, so callers simply return.
    return CheckDatabase3ds(target, types) && CheckDatabase3ds(source, types) && target != source;
}

// A direct child of the top chunk goes before one of the same tag deeper in the tree.
chunk3ds* FindSection3ds(const database3ds* db, std::uint32_t tag) {
    if (!db)
        return nullptr;
    chunk3ds* section = FindChild3ds(db->topchunk, tag);
    return section ? section : FindBelow3ds(db->topchunk, tag);
}

chunk3ds* FindOrAddSection3ds(database3ds* db, std::uint32_t tag) {
    chunk3ds* section = FindSection3ds(db, tag);
    return section ? section : AddChunk3ds(db->topchunk, tag);
}

void CopySettings3ds(database3ds* target, const database3ds* source, std::uint32_t section,
                     std::initializer_list<std::uint32_t> tags) {
    if (!CheckDatabases3ds(target, source))
        return;
    chunk3ds* from = FindSection3ds(source, section);
    // Where the source lacks the section, none is added to the target either.
    chunk3ds* to = from ? FindOrAddSection3ds(target, section) : nullptr;
    // A tag that the source lacks leaves the target's own chunk as it is.
    for (const std::uint32_t tag : tags)
        if (chunk3ds* setting = FindChild3ds(from, tag); setting && to)
            CopyChild3ds(to, FindChild3ds(to, tag), setting);
}

// A project goes by its mesh version. A material library counts as release three without a look at
// its chunks, and a null database gives ReleaseUnknown3ds without an error.
releaselevel3ds GetDatabaseRelease3ds(database3ds* db) {
    switch (GetDatabaseType3ds(db)) {
    case MeshFile3ds:
        return GetM3dMagicRelease3ds(db);
    case ProjectFile3ds:
        return GetMeshRelease3ds(db);
    case MaterialFile3ds:
        return ReleaseThree3ds;
    default:
        return ReleaseUnknown3ds;
    }
}

releaselevel3ds GetM3dMagicRelease3ds(database3ds* db) {
    if (!IsCreated(db, ERR_INVALID_DATABASE) || GetDatabaseType3ds(db) != MeshFile3ds)
        return ReleaseUnknown3ds;
    return ReadVersion(db, M3D_VERSION);
}

releaselevel3ds GetMeshRelease3ds(database3ds* db) {
    if (!IsCreated(db, ERR_INVALID_DATABASE) ||
        !IsOneOf(GetDatabaseType3ds(db), {MeshFile3ds, ProjectFile3ds}))
        return ReleaseUnknown3ds;
    return ReadVersion(db, MESH_VERSION);
}

releaselevel3ds GetKfRelease3ds(database3ds* db) {
    if (!IsCreated(db, ERR_INVALID_DATABASE))
        return ReleaseUnknown3ds;
    // The header is sought below KFDATA alone; if it is missing, the release is unknown.
    const auto* header = GetRecord3ds<kfheaderdata3ds>(FindBelow3ds(FindSection3ds(db, KFDATA), KFHDR));
    return header ? FindRelease(header->revision, &ReleaseValues::kfrevision) : ReleaseUnknown3ds;
}

// The level is used as an index into kReleases by the functions called here, so it must be one of
// the enumerators. For a material library or an unknown type nothing is written.
void PutDatabaseRelease3ds(database3ds* db, releaselevel3ds level) {
    const dbtype3ds type = GetDatabaseType3ds(db);
    if (type == MeshFile3ds)
        PutM3dMagicRelease3ds(db, level);
    if (IsOneOf(type, {MeshFile3ds, ProjectFile3ds})) {
        PutMeshRelease3ds(db, level);
        PutKfRelease3ds(db, level);
    }
}

void PutM3dMagicRelease3ds(database3ds* db, releaselevel3ds level) {
    if (IsCreated(db, ERR_INVALID_DATA) && GetDatabaseType3ds(db) == MeshFile3ds)
        PutRecord3ds(db->topchunk, M3D_VERSION, kReleases[level].version);
}

void PutMeshRelease3ds(database3ds* db, releaselevel3ds level) {
    if (!IsCreated(db, ERR_INVALID_DATA))
        return;
    // Adds MDATA when it is missing, whatever the type of the database; PutDatabaseRelease3ds
    // therefore calls this for mesh and project files only.
    if (chunk3ds* meshes = FindOrAddSection3ds(db, MDATA))
        PutRecord3ds(meshes, MESH_VERSION, kReleases[level].version);
}

void PutKfRelease3ds(database3ds* db, releaselevel3ds level) {
    if (!IsCreated(db, ERR_INVALID_DATABASE))
        return;
    chunk3ds* motion = FindOrAddSection3ds(db, KFDATA);
    if (kfheaderdata3ds* header = EditKfHeader3ds(motion))
        header->revision = kReleases[level].kfrevision;
}

// An existing header comes back with its values unchanged. A new one starts with revision 5, an
// empty file name and a length of 30, and PutKfRelease3ds then replaces just the revision.
kfheaderdata3ds* EditKfHeader3ds(chunk3ds* kfdata) {
    chunk3ds* chunk = FindChild3ds(kfdata, KFHDR);
    if (!chunk) {
        chunk = AddRecord3ds(kfdata, KFHDR,
                             kfheaderdata3ds{kReleases[ReleaseThree3ds].kfrevision, nullptr, kAnimLength});
        // The file name is null in the record as added, and gets its empty text once the record
        // lies in the chunk.
        if (chunk && chunk->data)
            SetText3ds(static_cast<kfheaderdata3ds*>(chunk->data)->filename, "");
    }
    // Goes through EditChunkData3ds and not chunk->data, since the data of a chunk from a file may
    // not have been read yet.
    return chunk ? static_cast<kfheaderdata3ds*>(EditChunkData3ds(chunk)) : nullptr;
}
