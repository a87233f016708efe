/*
 * Finds, counts, lists, adds, copies and deletes named objects and materials, which live in the
 * MDATA section (in a material library, at the top), and the nodes of the KFDATA section. The
 * database caches one list of names for each of these three, with a dirty flag beside it. A lookup
 * first has a dirty list rebuilt, then searches the list and not the chunks. Deleting and copying
 * set the flag afterwards, while the Put functions and AddToNodeTagList3ds add a new chunk to a
 * list that is still current. The entries point at chunks of the tree, so whoever changes the tree
 * must do one or the other.
 */
#include "ozafilesdk/3dsftk/dbase3ds.h"
#include "ozafilesdk/3dsftk/kfnodes3ds.h"

using ozaplugins_200602_KBaselib::KString;

// How named objects, materials and keyframer nodes are found, copied and deleted.

namespace {

constexpr std::initializer_list<dbtype3ds> kWithMaterials = {MeshFile3ds, ProjectFile3ds, MaterialFile3ds};

// Spot and omni lights both hold an N_DIRECT_LIGHT, and only a DL_SPOTLIGHT below that tells them
// apart, so neither kind can be found by a single tag. A light without DL_SPOTLIGHT gives false ==
// false for OmniLights3ds, which matches, and false == true for DL_SPOTLIGHT, which does not.
bool HoldsKind(chunk3ds* object, std::uint32_t kind) {
    if (kind != DL_SPOTLIGHT && kind != OmniLights3ds)
        return FindBelow3ds(object, kind);
    chunk3ds* light = FindBelow3ds(object, N_DIRECT_LIGHT);
    return light && (FindBelow3ds(light, DL_SPOTLIGHT) != nullptr) == (kind == DL_SPOTLIGHT);
}

// Has the same shape as HoldsKind, so that the same filter functions serve nodes, which are told
// apart by their own tag and not by what they hold.
bool IsOfTag(chunk3ds* chunk, std::uint32_t tag) { return chunk->tag == tag; }

// A material has its name in a MAT_NAME child, whereas a named object has it in its own data.
const char* GetMaterialName(chunk3ds* entry) { return GetText3ds(FindChild3ds(entry, MAT_NAME)); }

// A library holds its materials itself.
chunk3ds* FindMaterials(const database3ds* db) {
    // A mesh or project without MDATA gives null here, which RebuildList takes as an empty
    // section.
    chunk3ds* section = FindSection3ds(db, MDATA);
    return !section && GetDatabaseType3ds(db) == MaterialFile3ds ? db->topchunk : section;
}

// The same, to add to; null without memory.
chunk3ds* FindOrAddMaterials(database3ds* db) {
    return GetDatabaseType3ds(db) == MaterialFile3ds ? db->topchunk : FindOrAddSection3ds(db, MDATA);
}

// Makes a list anew; after an error it is not complete. visit adds a child of the section under its name, or
// passes it over.
template <typename Visit> void RebuildList(chunklist3ds*& list, chunk3ds* section, Visit visit) {
    // The loop ends at the first error and leaves a partial list. The callers then keep their
    // dirty flag set, so that the next lookup starts afresh.
    ReleaseChunkList3ds(&list);
    InitChunkList3ds(&list, 0);
    for (chunk3ds* child = section ? section->children : nullptr; child && !HasFailed3ds();
         child = child->sibling)
        visit(child, [&](const char* name) { AddToChunkList3ds(list, name, child); });
}

// Empties the chunk in its place, or adds a new one.
chunk3ds* PutNamed(chunk3ds* parent, chunk3ds* former, std::uint32_t tag, chunk3ds** keptdata) {
    *keptdata = nullptr;
    if (!former)
        return AddChunk3ds(parent, tag);
    *keptdata = CopyXData3ds(former);
    // The extended data had to be copied before this, as the chunk loses its contents here. The
    // chunk itself is used again with its tag restored and new data, so pointers to it, such as
    // those in the cached lists, still hold.
    DeleteChunk3ds(former);
    former->tag = tag;
    InitChunkData3ds(former);
    return former;
}

// The node that goes with another one: the target of a camera or a spot light.
std::uint32_t GetTargetTag(std::uint32_t tag) {
    // Targets themselves give NULL_CHUNK, which ends the recursion of CopyNodeTag after one step.
    return tag == CAMERA_NODE_TAG      ? TARGET_NODE_TAG
           : tag == SPOTLIGHT_NODE_TAG ? L_TARGET_NODE_TAG
                                       : NULL_CHUNK;
}

void CopyNamedObject(database3ds* target, chunk3ds* object) {
    chunk3ds* former = nullptr;
    // When the target has no object of this name, or its list can't be built, former may stay null
    // and the copy goes in without one to replace.
    FindNamedObject3ds(target, GetText3ds(object), &former);
    if (chunk3ds* meshes = FindOrAddSection3ds(target, MDATA))
        CopyChild3ds(meshes, former, object);
    MakeNamedObjectListDirty3ds(target);
}

void CopyNodeTag(database3ds* target, database3ds* source, chunk3ds* node) {
    const std::uint32_t tag = node->tag;
    const KString name = GetNodeName3ds(node);
    // Takes away the node of that name in the target, along with its own target, before the new
    // pair comes in. For a camera, the call below then copies the TARGET_NODE_TAG node of the same
    // name.
    DeleteNodeTagByNameAndType3ds(target, name, tag);
    if (GetTargetTag(tag) != NULL_CHUNK)
        CopyNodeTagByNameAndType3ds(target, source, name, GetTargetTag(tag));
    chunk3ds* motion = nullptr;
    // Adds the section when it is missing, so motion is null only after an error.
    kfGetKfSeg(target->topchunk, &motion);
    if (motion)
        CopyChild3ds(motion, nullptr, node);
    MakeNodeTagListDirty3ds(target);
}

} // namespace

void UpdateNamedObjectList3ds(database3ds* db) {
    if (!db || !db->objectsdirty)
        return;
    RebuildList(db->objects, FindSection3ds(db, MDATA), [](chunk3ds* child, auto add) {
        if (child->tag == NAMED_OBJECT)
            add(GetText3ds(child));
    });
    // After an error the list stays dirty, so a partial one is not taken for complete later.
    db->objectsdirty = HasFailed3ds();
}

// Only sets the flag, so several changes in a row cost one rebuild, at the next lookup. Null is
// accepted, which spares the callers a check.
void MakeNamedObjectListDirty3ds(database3ds* db) {
    if (db)
        db->objectsdirty = True3ds;
}

// With an invalid argument, out is not written. Callers therefore set their pointer to null before
// they call.
void FindNamedObject3ds(database3ds* db, const char* name, chunk3ds** out) {
    if (!db || !name || !out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    UpdateNamedObjectList3ds(db);
    *out = FindInChunkList3ds(db->objects, name, NAMED_OBJECT);
}

// The index counts only the objects of that kind, in the order of the list.
chunk3ds* FindNamedObjectByIndex3ds(database3ds* db, std::uint32_t kind, std::uint32_t index) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return nullptr;
    }
    UpdateNamedObjectList3ds(db);
    const chunklistentry3ds* entry = GetFiltered3ds(db->objects, HoldsKind, kind, index);
    return entry ? entry->chunk : nullptr;
}

std::uint32_t CountNamedObjects3ds(database3ds* db, std::uint32_t kind) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return 0;
    }
    UpdateNamedObjectList3ds(db);
    // A partial list would give a wrong count, so an error gives 0. Callers must look at the error
    // state to tell that from a database without such objects.
    return HasFailed3ds() ? 0 : CountFiltered3ds(db->objects, HoldsKind, kind);
}

void ListNamedObjects3ds(database3ds* db, std::uint32_t kind, namelist3ds** names) {
    if (!db || !names) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    UpdateNamedObjectList3ds(db);
    ListFiltered3ds(db->objects, HoldsKind, kind, names);
}

void DeleteNamedObjectByName3ds(database3ds* db, const char* name) {
    chunk3ds* object = nullptr;
    // A null database or name is reported by this call and leaves object null, so nothing is
    // deleted then.
    FindNamedObject3ds(db, name, &object);
    if (object)
        DeleteChunk3ds(object);
    MakeNamedObjectListDirty3ds(db);
}

void DeleteChunkTypeByIndex3ds(database3ds* db, std::uint32_t kind, std::uint32_t index) {
    if (chunk3ds* object = FindNamedObjectByIndex3ds(db, kind, index)) {
        DeleteChunk3ds(object);
        MakeNamedObjectListDirty3ds(db);
    }
}

void CopyNamedObjectByName3ds(database3ds* target, database3ds* source, const char* name) {
    if (!CheckDatabases3ds(target, source))
        return;
    chunk3ds* object = nullptr;
    // May rebuild the list of the source, which is why the source can't be const.
    FindNamedObject3ds(source, name, &object);
    if (object)
        CopyNamedObject(target, object);
}

void CopyNamedObjectByIndex3ds(database3ds* target, database3ds* source, std::uint32_t kind,
                               std::uint32_t index) {
    if (!CheckDatabases3ds(target, source))
        return;
    if (chunk3ds* object = FindNamedObjectByIndex3ds(source, kind, index))
        CopyNamedObject(target, object);
}

chunk3ds* PutNamedObject3ds(database3ds* db, const char* name, chunk3ds** keptdata) {
    chunk3ds* former = nullptr;
    FindNamedObject3ds(db, name, &former);
    chunk3ds* object = PutNamed(FindOrAddSection3ds(db, MDATA), former, NAMED_OBJECT, keptdata);
    if (!object || !object->data)
        return nullptr;
    SetText3ds(static_cast<textdata3ds*>(object->data)->text, name);
    // An emptied object keeps its chunk and name, so its list entry still fits, but it no longer
    // holds what it was filtered by. A new object is added only to a current list, since a dirty
    // one will pick it up when it is rebuilt.
    if (former)
        ForgetChunkFilter3ds(db->objects);
    else if (!db->objectsdirty)
        AddToChunkList3ds(db->objects, name, object);
    return object;
}

void UpdateMatEntryList3ds(database3ds* db) {
    if (!db || !db->materialsdirty)
        return;
    RebuildList(db->materials, FindMaterials(db), [](chunk3ds* child, auto add) {
        if (child->tag == MAT_ENTRY)
            add(GetMaterialName(child));
    });
    db->materialsdirty = HasFailed3ds();
}

void MakeMatEntryListDirty3ds(database3ds* db) {
    if (db)
        db->materialsdirty = True3ds;
}

// Refuses databases of kinds that hold no materials, and leaves out as it was whenever it refuses.
void FindMatEntry3ds(database3ds* db, const char* name, chunk3ds** out) {
    if (!name || !out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!CheckDatabase3ds(db, kWithMaterials))
        return;
    UpdateMatEntryList3ds(db);
    *out = FindInChunkList3ds(db->materials, name, MAT_ENTRY);
}

chunk3ds* FindMatEntryByIndex3ds(database3ds* db, std::uint32_t index) {
    if (!CheckDatabase3ds(db, kWithMaterials))
        return nullptr;
    UpdateMatEntryList3ds(db);
    // Each entry of this list is a material, so the index needs no filter. One past the end gives
    // null and no error.
    return db->materials && index < db->materials->count ? db->materials->list[index].chunk : nullptr;
}

chunk3ds* PutMatEntry3ds(database3ds* db, const char* name, chunk3ds** keptdata) {
    chunk3ds* former = nullptr;
    FindMatEntry3ds(db, name, &former);
    chunk3ds* entry = PutNamed(FindOrAddMaterials(db), former, MAT_ENTRY, keptdata);
    // The name must be added again even for a former entry, whose MAT_NAME went when it was
    // emptied.
    AddText3ds(entry, MAT_NAME, name);
    if (entry && !former && !db->materialsdirty)
        AddToChunkList3ds(db->materials, name, entry);
    return entry;
}

// Either side may be a library, so this also moves materials between an MDATA section and the top
// of a library.
void CopyMatEntry3ds(database3ds* target, const database3ds* source, chunk3ds* entry) {
    if (!CheckDatabases3ds(target, source, kWithMaterials))
        return;
    chunk3ds* former = nullptr;
    FindMatEntry3ds(target, GetMaterialName(entry), &former);
    if (chunk3ds* materials = FindOrAddMaterials(target))
        CopyChild3ds(materials, former, entry);
    MakeMatEntryListDirty3ds(target);
}

void UpdateNodeTagList3ds(database3ds* db) {
    if (!db || !db->nodesdirty)
        return;
    RebuildList(db->nodes, FindSection3ds(db, KFDATA), [](chunk3ds* child, auto add) {
        // Ambient light has a node but no part in the hierarchy, so IsNode3ds does not know it and
        // it is named here.
        if (child->tag == AMBIENT_NODE_TAG || IsNode3ds(child->tag))
            add(GetNodeName3ds(child));
    });
    // Unlike the other two lists, an empty one stays dirty. The first node to be added is then
    // found through a rebuild, as AddToNodeTagList3ds passes over a dirty list.
    db->nodesdirty = HasFailed3ds() || !db->nodes || db->nodes->count == 0;
}

void MakeNodeTagListDirty3ds(database3ds* db) {
    if (db)
        db->nodesdirty = True3ds;
}

void AddToNodeTagList3ds(database3ds* db, chunk3ds* node) {
    if (node && !db->nodesdirty)
        AddToChunkList3ds(db->nodes, GetNodeName3ds(node), node);
}

// The tag is needed besides the name, because a camera and its target bear the same one.
chunk3ds* FindNodeTagByNameAndType3ds(database3ds* db, const char* name, std::uint32_t tag) {
    if (!db || !name) {
        PushErrList3ds(ERR_INVALID_ARG);
        return nullptr;
    }
    UpdateNodeTagList3ds(db);
    return FindInChunkList3ds(db->nodes, name, tag);
}

chunk3ds* FindNodeTagByIndexAndType3ds(database3ds* db, std::uint32_t index, std::uint32_t tag) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return nullptr;
    }
    UpdateNodeTagList3ds(db);
    const chunklistentry3ds* entry = GetFiltered3ds(db->nodes, IsOfTag, tag, index);
    return entry ? entry->chunk : nullptr;
}

std::uint32_t CountNodeTags3ds(database3ds* db, std::uint32_t tag) {
    UpdateNodeTagList3ds(db);
    return HasFailed3ds() ? 0 : CountFiltered3ds(db->nodes, IsOfTag, tag);
}

void ListNodeTags3ds(database3ds* db, std::uint32_t tag, namelist3ds** names) {
    UpdateNodeTagList3ds(db);
    ListFiltered3ds(db->nodes, IsOfTag, tag, names);
}

void DeleteNodeTagByNameAndType3ds(database3ds* db, const char* name, std::uint32_t tag) {
    // For a camera this runs over CAMERA_NODE_TAG and TARGET_NODE_TAG; for a node without a target
    // the second tag is NULL_CHUNK and passed over. The list is marked dirty only after both.
    for (const std::uint32_t deleted : {tag, GetTargetTag(tag)})
        if (chunk3ds* node = deleted != NULL_CHUNK ? FindNodeTagByNameAndType3ds(db, name, deleted) : nullptr)
            DeleteChunk3ds(node);
    MakeNodeTagListDirty3ds(db);
}

void DeleteNodeTagByIndexAndType3ds(database3ds* db, std::uint32_t index, std::uint32_t tag) {
    if (chunk3ds* node = FindNodeTagByIndexAndType3ds(db, index, tag)) {
        // The name comes from the header, so it must be read before the node is deleted; the
        // target is then found by it.
        const KString name = GetNodeName3ds(node);
        DeleteChunk3ds(node);
        if (GetTargetTag(tag) != NULL_CHUNK)
            DeleteNodeTagByNameAndType3ds(db, name, GetTargetTag(tag));
    }
    MakeNodeTagListDirty3ds(db);
}

void CopyNodeTagByNameAndType3ds(database3ds* target, database3ds* source, const char* name,
                                 std::uint32_t tag) {
    if (!CheckDatabases3ds(target, source))
        return;
    if (chunk3ds* node = FindNodeTagByNameAndType3ds(source, name, tag))
        CopyNodeTag(target, source, node);
}

void CopyNodeTagByIndexAndType3ds(database3ds* target, database3ds* source, std::uint32_t index,
                                  std::uint32_t tag) {
    if (!CheckDatabases3ds(target, source))
        return;
    if (chunk3ds* node = FindNodeTagByIndexAndType3ds(source, index, tag))
        CopyNodeTag(target, source, node);
}
