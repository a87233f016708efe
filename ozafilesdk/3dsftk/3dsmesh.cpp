/*
 * Moves triangle meshes between the chunk tree of a 3DS database and flat mesh3ds records, and
 * manages the arrays that such a record owns. One table ties each array to its count, so that a
 * single pair of routines can grow, shrink and free them all. Reading copies the object's chunk
 * and moves the arrays out of the copy into the record; writing copies the record's arrays into
 * new chunks. A caller sets a count first and then asks for the array to be resized, while the
 * record's sizes remember how many entries are really there.
 */
#include "ozafilesdk/3dsftk/3dsmesh.h"

#include <cstddef>
#include <utility>

namespace {

/// One array of a mesh, with the count that it goes by.
struct MeshArray {
    // A single bit, so that callers can name several arrays in one mask.
    std::uint32_t field;
    std::size_t items; ///< the offsets in the record
    std::size_t count;
    // Counts differ in width, and this tells GetCount how many bytes it may read.
    std::size_t countsize;
    std::size_t itemsize;
    const void* start; ///< what new entries hold; null for zeros
};

// The item size comes from the pointer's own type, inside an unevaluated sizeof, so nothing is
// dereferenced. A changed member type in mesh3ds carries through to the table by itself.
#define MESH_ARRAY(field, items, count, start)                                                               \
    {                                                                                                        \
        field, offsetof(mesh3ds, items), offsetof(mesh3ds, count), sizeof(mesh3ds::count),                   \
            sizeof(*std::declval<mesh3ds>().items), start                                                    \
    }

// The position of an entry here is also its index in mesh->sizes. Faces and smoothing groups go by
// the same facecount but have separate sizes, so one can be allocated while the other is not.
constexpr MeshArray kArrays[MeshFieldCount3ds] = {
    MESH_ARRAY(MeshVertices3ds, vertices, vertexcount, nullptr),
    MESH_ARRAY(MeshTexVerts3ds, texverts, texvertcount, nullptr),
    MESH_ARRAY(MeshFaces3ds, faces, facecount, &DefFace3ds),
    MESH_ARRAY(MeshMatGroups3ds, matgroups, matgroupcount, nullptr),
    MESH_ARRAY(MeshSmoothGroups3ds, smoothgroups, facecount, nullptr),
    MESH_ARRAY(MeshProcData3ds, procdata, procsize, nullptr),
    MESH_ARRAY(MeshVertexFlags3ds, vflags, vflagcount, nullptr),
};
#undef MESH_ARRAY

/// The flags of an object, in the order in which they are written.
struct ObjectFlag {
    std::uint32_t tag;
    std::uint8_t mesh3ds::*flag;
};
// Each flag is stored as the mere presence of a chunk: reading sets the member if the tag is
// found, writing adds the chunk if the member is not zero. OBJ_PROCEDURAL is handled apart,
// because writing it also depends on there being procedural data.
constexpr ObjectFlag kFlags[] = {{OBJ_HIDDEN, &mesh3ds::hidden}, {OBJ_VIS_LOFTER, &mesh3ds::vislofter},
                                 {OBJ_MATTE, &mesh3ds::matte},   {OBJ_DOESNT_CAST, &mesh3ds::nocastshadow},
                                 {OBJ_FAST, &mesh3ds::fast},     {OBJ_DONT_RCVSHADOW, &mesh3ds::norcvshadow},
                                 {OBJ_FROZEN, &mesh3ds::frozen}};

// What InitMeshObj3ds gives a mesh to start with. AddGeometry writes it only when usemapinfo is
// set.
constexpr meshtexinfo3ds kMapInfo = {0, 1, 1, {0, 0, 0}, 1, {1, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0}, 1, 1, 1};

template <typename Value> Value& At(mesh3ds* mesh, std::size_t offset) {
    return *reinterpret_cast<Value*>(reinterpret_cast<char*>(mesh) + offset);
}

// The pointers in the record have different types, so their bytes are copied to and from a void
// pointer rather than accessed through a pointer of the wrong type.
void* GetItems(mesh3ds* mesh, const MeshArray& array) {
    void* items;
    std::memcpy(&items, &At<char>(mesh, array.items), sizeof(items));
    return items;
}

void SetItems(mesh3ds* mesh, const MeshArray& array, void* items) {
    std::memcpy(&At<char>(mesh, array.items), &items, sizeof(items));
}

// A count of two bytes must not be read as four, or the member next to it would end up in the
// result.
std::uint32_t GetCount(mesh3ds* mesh, const MeshArray& array) {
    return array.countsize == sizeof(std::uint16_t) ? At<std::uint16_t>(mesh, array.count)
                                                    : At<std::uint32_t>(mesh, array.count);
}

// The index is the distance from the start of kArrays, so the argument must be a reference to an
// entry of that table. A copy of an entry would give a meaningless index.
std::uint32_t& GetSize(mesh3ds* mesh, const MeshArray& array) { return mesh->sizes[&array - kArrays]; }

// Frees an array but leaves its count alone. The face lists of material groups are owned by their
// entries and have to go first; they are counted by the allocated size, since the caller may
// already have changed matgroupcount.
void Release(mesh3ds* mesh, const MeshArray& array) {
    if (array.field == MeshMatGroups3ds && mesh->matgroups)
        std::for_each_n(mesh->matgroups, GetSize(mesh, array),
                        [](auto& group) { sm_free(group.faceindices); });
    sm_free(GetItems(mesh, array));
    SetItems(mesh, array, nullptr);
    GetSize(mesh, array) = 0;
}

// Brings an array to the length that its count now asks for, keeping the entries that fit. A count
// of zero frees it. With 5 material groups allocated and a count of 3, the face lists of groups 3
// and 4 are freed before the array shrinks.
void Resize(mesh3ds* mesh, const MeshArray& array) {
    const std::uint32_t count = GetCount(mesh, array);
    if (count == 0)
        return Release(mesh, array);

    // What groups no longer there hold would be lost.
    std::uint32_t& size = GetSize(mesh, array);
    if (array.field == MeshMatGroups3ds)
        for (std::uint32_t i = count; i < size; ++i)
            sm_free(std::exchange(mesh->matgroups[i].faceindices, nullptr));

    void* items = sm_realloc(__FILE__, __LINE__, GetItems(mesh, array), std::size_t(count) * array.itemsize);
    // The pointer and the size are still the old ones here, so they go on describing the same
    // array. Face lists freed above were set to null and cannot be freed twice.
    if (!items) {
        PushErrList3ds(ERR_NO_MEM);
        return;
    }
    SetItems(mesh, array, items);
    // Only entries beyond the old size are filled: going from 2 to 5 sets entries 2, 3 and 4. When
    // the array shrinks, the loop does not run.
    for (std::uint32_t i = size; i < count; ++i) {
        char* item = static_cast<char*>(items) + i * array.itemsize;
        if (array.start)
            std::memcpy(item, array.start, array.itemsize);
        else
            std::memset(item, 0, array.itemsize);
    }
    size = count;
}

// Takes the items of a chunk over, in place of those that the mesh had.
template <typename Item>
void TakeItems(mesh3ds* mesh, std::uint32_t field, std::uint16_t mesh3ds::*count, Item* mesh3ds::*items,
               chunk3ds* chunk) {
    auto* record = GetRecord3ds<itemdata3ds<Item>>(chunk);
    if (!record)
        return;
    // The old array is freed before its pointer is overwritten. The exchanges then leave the
    // chunk's record empty, so that releasing the chunk does not free what the mesh now owns.
    RelMeshObjField3ds(mesh, field);
    mesh->*count = std::exchange(record->count, 0);
    mesh->*items = std::exchange(record->items, nullptr);
    // Without the size, a later Resize would take the entries for new ones and overwrite them with
    // their starting values.
    for (const MeshArray& array : kArrays)
        if (array.field == field)
            GetSize(mesh, array) = mesh->*count;
}

// The count is set before the array is made, because Resize goes by it. If no array results, the
// count returns to zero, which also keeps the loop from running.
void ReadGroups(mesh3ds* mesh, chunk3ds* faces) {
    mesh->matgroupcount = GetMeshMatCount3ds(faces);
    InitMeshObjField3ds(mesh, MeshMatGroups3ds);
    if (!mesh->matgroups)
        mesh->matgroupcount = 0;

    chunk3ds* chunk = FindBelow3ds(faces, MSH_MAT_GROUP);
    for (std::uint16_t i = 0; i < mesh->matgroupcount; ++i) {
        // A group whose record cannot be had keeps its zeroed entry, so the later groups still
        // land at their own index.
        if (auto* record = GetRecord3ds<matgroupdata3ds>(chunk)) {
            meshmatgroup3ds& group = mesh->matgroups[i];
            SetName3ds(group.name, record->name ? record->name : "");
            group.facecount = std::exchange(record->faces.count, 0);
            group.faceindices = std::exchange(record->faces.items, nullptr);
        }
        FindNextChunk3ds(chunk->sibling, MSH_MAT_GROUP, &chunk);
    }
}

// There is one for each face, however many the file has.
void ReadSmoothGroups(mesh3ds* mesh, chunk3ds* faces) {
    const auto* record = GetChildRecord3ds<itemdata3ds<std::uint32_t>>(faces, SMOOTH_GROUP);
    if (!record)
        return;
    // The array is sized by facecount, so the faces must have been read already. With 12 faces and
    // 10 values in the file, the last two stay 0; with 20 values, only the first 12 are copied.
    InitMeshObjField3ds(mesh, MeshSmoothGroups3ds);
    if (mesh->smoothgroups)
        std::copy_n(record->items, std::min(record->count, mesh->facecount), mesh->smoothgroups);
}

void ReadFaces(mesh3ds* mesh, chunk3ds* chunk) {
    // The faces come first, since the smoothing groups are sized by the facecount that this sets.
    TakeItems(mesh, MeshFaces3ds, &mesh3ds::facecount, &mesh3ds::faces, chunk);
    ReadGroups(mesh, chunk);
    ReadSmoothGroups(mesh, chunk);
    if (const auto* boxmap = GetChildRecord3ds<boxmapdata3ds>(chunk, MSH_BOXMAP)) {
        mesh->useboxmap = True3ds;
        for (int i = 0; i < 6; ++i)
            SetName3ds(mesh->boxmap[i], boxmap->names[i] ? boxmap->names[i] : "");
    }
}

// Handles one child of the geometry chunk. Tags not listed are passed over, and if an array chunk
// occurs twice, the later one replaces the earlier one's items.
void ReadGeometry(mesh3ds* mesh, chunk3ds* chunk) {
    switch (chunk->tag) {
    case POINT_ARRAY:
        return TakeItems(mesh, MeshVertices3ds, &mesh3ds::vertexcount, &mesh3ds::vertices, chunk);
    case POINT_FLAG_ARRAY:
        return TakeItems(mesh, MeshVertexFlags3ds, &mesh3ds::vflagcount, &mesh3ds::vflags, chunk);
    case TEX_VERTS:
        return TakeItems(mesh, MeshTexVerts3ds, &mesh3ds::texvertcount, &mesh3ds::texverts, chunk);
    case FACE_ARRAY:
        return ReadFaces(mesh, chunk);
    case MESH_MATRIX:
        if (const auto* matrix = GetRecord3ds<matrixdata3ds>(chunk))
            std::copy_n(matrix->values, 12, mesh->localmatrix);
        return;
    case MESH_COLOR:
        if (const auto* color = GetRecord3ds<std::uint8_t>(chunk))
            mesh->meshcolor = *color;
        return;
    case MESH_TEXTURE_INFO:
        if (const auto* info = GetRecord3ds<meshtexinfo3ds>(chunk)) {
            mesh->usemapinfo = True3ds;
            mesh->mapinfo = *info;
        }
        return;
    case PROC_NAME:
        return SetName3ds(mesh->procname, GetText3ds(chunk));
    case PROC_DATA:
        if (auto* blob = GetRecord3ds<blobdata3ds>(chunk)) {
            // As in TakeItems, the bytes change owner: the old ones are freed, and the blob is
            // left empty.
            RelMeshObjField3ds(mesh, MeshProcData3ds);
            mesh->procsize = std::exchange(blob->size, 0);
            mesh->procdata = std::exchange(blob->bytes, nullptr);
        }
        return;
    default:
        return;
    }
}

// Groups, smoothing groups and box map all go below the face chunk, where ReadFaces looks for
// them. If a group's chunk cannot be made, the rest is left out as well.
void AddFaces(chunk3ds* geometry, const mesh3ds* mesh) {
    chunk3ds* faces = AddItems3ds(geometry, FACE_ARRAY, mesh->faces, mesh->facecount);
    for (std::uint16_t i = 0; mesh->matgroups && i < mesh->matgroupcount; ++i) {
        const meshmatgroup3ds& group = mesh->matgroups[i];
        chunk3ds* chunk = AddChunk3ds(faces, MSH_MAT_GROUP);
        if (!chunk || !chunk->data)
            return;
        auto* record = static_cast<matgroupdata3ds*>(chunk->data);
        SetText3ds(record->name, group.name);
        // The mesh is const and keeps its list, so the chunk gets a copy of its own. The count
        // follows the copy, and is 0 if there is none.
        record->faces.items = CopyItems3ds(group.faceindices, group.facecount);
        record->faces.count = record->faces.items ? group.facecount : 0;
    }
    if (mesh->smoothgroups)
        AddItems3ds(faces, SMOOTH_GROUP, mesh->smoothgroups, mesh->facecount);
    if (!mesh->useboxmap)
        return;
    if (chunk3ds* boxmap = AddChunk3ds(faces, MSH_BOXMAP); boxmap && boxmap->data)
        for (int i = 0; i < 6; ++i)
            SetText3ds(static_cast<boxmapdata3ds*>(boxmap->data)->names[i], mesh->boxmap[i]);
}

void AddGeometry(chunk3ds* geometry, const mesh3ds* mesh) {
    if (mesh->vertexcount > 0 && mesh->vertices)
        AddItems3ds(geometry, POINT_ARRAY, mesh->vertices, mesh->vertexcount);
    if (mesh->texvertcount > 0)
        AddItems3ds(geometry, TEX_VERTS, mesh->texverts, mesh->texvertcount);
    if (mesh->usemapinfo)
        AddRecord3ds(geometry, MESH_TEXTURE_INFO, mesh->mapinfo);
    if (mesh->vflagcount > 0 && mesh->vflags)
        AddItems3ds(geometry, POINT_FLAG_ARRAY, mesh->vflags, mesh->vflagcount);

    // The matrix and the colour are written for every mesh, whatever else it holds.
    matrixdata3ds matrix;
    std::copy_n(mesh->localmatrix, 12, matrix.values);
    AddRecord3ds(geometry, MESH_MATRIX, matrix);
    AddRecord3ds(geometry, MESH_COLOR, mesh->meshcolor);

    if (mesh->facecount > 0)
        AddFaces(geometry, mesh);
    // The name goes along with the data: a procname without procdata is not written.
    if (mesh->procdata) {
        AddText3ds(geometry, PROC_NAME, mesh->procname);
        AddBlob3ds(geometry, PROC_DATA, mesh->procdata, mesh->procsize);
    }
}

} // namespace

// Creates a mesh, or empties one for reuse. A record passed in must have been initialised before,
// since its arrays are freed. With 8 vertices, 12 faces and the flags for texture vertices and
// smoothing groups, it gets 8 vertices, 8 texture vertices, 12 faces set to DefFace3ds and 12
// smoothing groups of 0.
void InitMeshObj3ds(mesh3ds** mesh, std::uint16_t vertexcount, std::uint16_t facecount, std::uint32_t flags) {
    if (!mesh) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!*mesh)
        *mesh = Allocate3ds<mesh3ds>(1);
    if (!*mesh)
        return;

    mesh3ds& reset = **mesh;
    // This must precede the reset, which would otherwise lose the pointers to the arrays.
    RelMeshObjField3ds(&reset, ~0u);
    reset = {};
    reset.mapinfo = kMapInfo;
    reset.vertexcount = vertexcount;
    reset.facecount = facecount;
    if (flags & MeshTexVerts3ds)
        reset.texvertcount = vertexcount;
    if (flags & MeshVertexFlags3ds)
        reset.vflagcount = vertexcount;
    // Bits for material groups and procedural data are masked out; those arrays are made later,
    // once their counts are known.
    InitMeshObjField3ds(&reset, MeshVertices3ds | MeshFaces3ds |
                                    (flags & (MeshTexVerts3ds | MeshVertexFlags3ds | MeshSmoothGroups3ds)));
}

void RelMeshObj3ds(mesh3ds** mesh) {
    if (!mesh)
        return;
    RelMeshObjField3ds(*mesh, ~0u);
    sm_free(std::exchange(*mesh, nullptr));
}

// Set the counts in the record before the call; each chosen array is then fitted to its count.
// After a failure the remaining arrays are left as they were.
void InitMeshObjField3ds(mesh3ds* mesh, std::uint32_t fields) {
    if (!mesh) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    for (const MeshArray& array : kArrays)
        if (fields & array.field && !HasFailed3ds())
            Resize(mesh, array);
}

// Accepts a null mesh. The counts stay, so InitMeshObjField3ds would make the arrays again at the
// same length.
void RelMeshObjField3ds(mesh3ds* mesh, std::uint32_t fields) {
    for (const MeshArray& array : kArrays)
        if (mesh && fields & array.field)
            Release(mesh, array);
}

void InitMatArrayIndex3ds(mesh3ds* mesh, std::uint16_t group, std::uint16_t facecount) {
    if (!mesh || facecount == 0) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (mesh->facecount == 0 || group >= mesh->matgroupcount || !mesh->matgroups) {
        PushErrList3ds(ERR_INVALID_DATA);
        return;
    }
    // The new list is allocated before the old one is freed, and old indices are not carried over.
    // The group's own facecount is not touched here.
    sm_free(std::exchange(mesh->matgroups[group].faceindices, Allocate3ds<std::uint16_t>(facecount)));
}

std::uint16_t GetMeshMatCount3ds(chunk3ds* chunk) {
    std::uint16_t count = 0;
    chunk3ds* group = FindBelow3ds(chunk, MSH_MAT_GROUP);
    // The limit keeps the 16-bit count from wrapping to 0, and lets ReadGroups walk the same
    // chunks with a 16-bit index.
    while (group && count < UINT16_MAX) {
        ++count;
        FindNextChunk3ds(group->sibling, MSH_MAT_GROUP, &group);
    }
    return count;
}

void GetMeshEntryChunk3ds(chunk3ds* namedobject, mesh3ds** mesh) {
    if (!namedobject || !mesh) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // Tested before the record is touched, so an object that is not a mesh leaves the caller's
    // data intact.
    if (!FindChild3ds(namedobject, N_TRI_OBJECT)) {
        PushErrList3ds(ERR_WRONG_OBJECT);
        return;
    }
    InitMeshObj3ds(mesh, 0, 0, 0);
    if (HasFailed3ds() || !*mesh)
        return;

    // The arrays are taken out of a copy: the chunk keeps its own, or reads them again.
    chunk3ds* copy = nullptr;
    CopyChunk3ds(namedobject, &copy);
    SetName3ds((*mesh)->name, GetText3ds(copy));
    chunk3ds* geometry = FindChild3ds(copy, N_TRI_OBJECT);
    for (chunk3ds* child = geometry ? geometry->children : nullptr; child && !HasFailed3ds();
         child = child->sibling)
        ReadGeometry(*mesh, child);
    // The flags are children of the named object, beside the geometry and not inside it.
    for (const ObjectFlag& flag : kFlags)
        (*mesh)->*flag.flag = FindChild3ds(copy, flag.tag) != nullptr;
    (*mesh)->useproc = FindChild3ds(copy, OBJ_PROCEDURAL) != nullptr;
    // Reached after a failed read too, so the copy is released either way. Arrays moved into the
    // mesh are no longer part of it.
    ReleaseChunk3ds(&copy);
}

// The index counts only the objects that hold a mesh. If there is none at that index, the record
// is not changed.
void GetMeshByIndex3ds(database3ds* db, std::uint32_t index, mesh3ds** mesh) {
    if (!mesh)
        PushErrList3ds(ERR_INVALID_ARG);
    else if (CheckDatabase3ds(db))
        if (chunk3ds* object = FindNamedObjectByIndex3ds(db, N_TRI_OBJECT, index))
            GetMeshEntryChunk3ds(object, mesh);
}

void GetMeshByName3ds(database3ds* db, const char* name, mesh3ds** mesh) {
    if (!name || !mesh) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    chunk3ds* object = nullptr;
    if (CheckDatabase3ds(db))
        FindNamedObject3ds(db, name, &object);
    // A name that belongs to another kind of object is passed over here, without the
    // ERR_WRONG_OBJECT that GetMeshEntryChunk3ds would report.
    if (FindChild3ds(object, N_TRI_OBJECT))
        GetMeshEntryChunk3ds(object, mesh);
}

// Stores the mesh under its name. The record stays the caller's, since the chunks receive copies
// of its arrays.
void PutMesh3ds(database3ds* db, const mesh3ds* mesh) {
    if (!mesh) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!CheckDatabase3ds(db))
        return;

    // Receives a chunk that PutNamedObject3ds hands over, which from then on has to be either
    // attached or released here.
    chunk3ds* keptdata = nullptr;
    chunk3ds* object = PutNamedObject3ds(db, mesh->name, &keptdata);
    chunk3ds* geometry = AddChunk3ds(object, N_TRI_OBJECT);
    AddGeometry(geometry, mesh);
    for (const ObjectFlag& flag : kFlags)
        if (mesh->*flag.flag)
            AddChunk3ds(object, flag.tag);
    if (mesh->useproc == True3ds && mesh->procdata)
        AddChunk3ds(object, OBJ_PROCEDURAL);

    // The kept chunk goes in after the new geometry's own children. Without a geometry chunk to
    // hold it, it is released instead.
    if (geometry && keptdata)
        AddChild3ds(geometry, keptdata);
    else
        ReleaseChunk3ds(&keptdata);
    // Added on top of the error that caused the failure, to tell which operation it broke.
    if (HasFailed3ds())
        PushErrList3ds(ERR_STORING_MESH);
}
