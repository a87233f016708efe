/*
 * Adds keyframer nodes and tracks to a database, and converts the parents of nodes between numbers
 * and names. Both conversions go through nodeList, whose entries are copied from the headers of
 * the nodes. AssignParentNames fills the list by ParseDb and turns parent numbers into PARENT_NAME
 * chunks; ComputeNodeIds numbers the nodes first, then builds the list and turns the names back
 * into numbers. Both release the list when they are through, so no pointer to an entry may be kept
 * across them. New nodes start without a number and name their parent, until ComputeNodeIds fills
 * in the numbers.
 */
#include "ozafilesdk/3dsftk/kfnodes3ds.h"

#include "kbaselib/knamemap.h"

#include <iterator>

using namespace ozaplugins_200602_KBaselib;

const std::uint32_t nodeTags[] = {TARGET_NODE_TAG,
                                  OBJECT_NODE_TAG,
                                  CAMERA_NODE_TAG,
                                  LIGHT_NODE_TAG,
                                  L_TARGET_NODE_TAG,
                                  SPOTLIGHT_NODE_TAG,
                                  0};
nodeentry3ds* nodeList = nullptr;

namespace {

// Stands for a node without a number as well as for one without a parent.
constexpr std::int16_t kNone = -1;

// Gives an empty text and not null when there is no header or name, so that the result can go
// straight into a KString or strcmp. The text belongs to the header's data and must not be used
// once that is freed.
const char* GetNodeHeaderName(chunk3ds* node) {
    const auto* header = GetChildRecord3ds<nodeheaderdata3ds>(node, NODE_HDR);
    return header && header->name ? header->name : "";
}

// Only object nodes have instances; for the others an INSTANCE_NAME is not even looked for.
const char* GetInstance(chunk3ds* node) {
    chunk3ds* instance = node->tag == OBJECT_NODE_TAG ? FindChild3ds(node, INSTANCE_NAME) : nullptr;
    return instance ? GetText3ds(instance) : nullptr;
}

chunk3ds* GetFirstNode(const database3ds* db) {
    chunk3ds* motion = FindSection3ds(db, KFDATA);
    return motion ? motion->children : nullptr;
}

// The list entry of a node; null when it has no header, or without memory.
nodeentry3ds* MakeEntry(chunk3ds* node) {
    const auto* header = GetChildRecord3ds<nodeheaderdata3ds>(node, NODE_HDR);
    nodeentry3ds* entry = header ? Allocate3ds<nodeentry3ds>(1) : nullptr;
    if (!entry)
        return nullptr;

    const auto* id = GetChildRecord3ds<std::int16_t>(node, NODE_ID);
    entry->id = id ? *id : kNone;
    entry->tag = node->tag;
    entry->parentid = header->parentid;
    entry->node = node;
    // The entry needs texts of its own: header and instance point into the data that is let go
    // below, and ReleaseNodeList frees the entry's texts by themselves.
    SetText3ds(entry->name, header->name);
    if (const char* instance = GetInstance(node))
        SetText3ds(entry->instance, instance);

    for (const std::uint32_t tag : {NODE_HDR, NODE_ID, INSTANCE_NAME})
        FreeFileChunkData3ds(FindChild3ds(node, tag));
    return entry;
}

void BuildNodeList(const database3ds* db) {
    ReleaseNodeList();
    // Points at the link to fill next, so the first entry needs no case of its own. When a node
    // gives no entry, the link stays null and end stays put, so the list is still terminated and
    // the next entry takes that place.
    nodeentry3ds** end = &nodeList;
    for (chunk3ds* node = GetFirstNode(db); node && !HasFailed3ds(); node = node->sibling)
        if (IsNode3ds(node->tag))
            if ((*end = MakeEntry(node)))
                end = &(*end)->next;
}

// The link is read after the operation, which therefore must not free its entry.
template <typename Operation> void ForEachEntry(Operation operation) {
    for (nodeentry3ds* entry = nodeList; entry; entry = entry->next)
        operation(*entry);
}

KString GetEntryName(const nodeentry3ds& entry) {
    return JoinNodeName3ds(entry.name ? entry.name : "", entry.instance);
}

// The entry that a node of that number has as its parent; null when it has none. The first entry of a number
// answers for it.
const nodeentry3ds* FindParent(const KSet& entries, std::int16_t id) {
    // The cast turns a negative number into a key from 32768 to 65535, -1 into 65535 for instance.
    // AssignParentNames casts in the same way when it adds the entries, and the two must agree.
    const auto find = [&](std::int16_t number) {
        return reinterpret_cast<const nodeentry3ds*>(entries.Get(static_cast<std::uint16_t>(number)));
    };
    const nodeentry3ds* entry = find(id);
    return entry && entry->parentid != kNone ? find(entry->parentid) : nullptr;
}

// Numbers the nodes in their order. False when there are too many.
bool NumberNodes(const database3ds* db) {
    // Counts in 32 bits, so that the test below can see the value after the last valid one. Node
    // 32,768 still gets 32767; for the next one the counter stands at 32768 and the numbering
    // fails.
    std::int32_t next = 0;
    for (chunk3ds* node = GetFirstNode(db); node; node = node->sibling) {
        const bool isNode = IsNode3ds(node->tag);
        if (!isNode && node->tag != AMBIENT_NODE_TAG)
            continue;
        if (isNode && next > INT16_MAX) {
            PushErrList3ds(ERR_INVALID_DATA);
            return false;
        }
        // Ambient light gets -1 and uses up no number. A node that lacks a NODE_ID does use one
        // up, though there is nowhere to write it.
        const std::int32_t number = isNode ? next++ : kNone;
        if (auto* id = static_cast<std::int16_t*>(EditChunkData3ds(FindChild3ds(node, NODE_ID))))
            *id = static_cast<std::int16_t>(number);
    }
    return true;
}

bool IsTarget(std::uint32_t tag) { return tag == TARGET_NODE_TAG || tag == L_TARGET_NODE_TAG; }

} // namespace

bool IsNode3ds(std::uint32_t tag) {
    // The search covers the closing 0 of the array too, so a tag of 0 has to be ruled out first.
    return tag != 0 && std::find(std::begin(nodeTags), std::end(nodeTags), tag) != std::end(nodeTags);
}

// An empty instance counts as none: "Box" with "" stays "Box", and with "a" it becomes "Box.a".
KString JoinNodeName3ds(const char* name, const char* instance) {
    KString joined = name;
    if (instance && *instance) {
        joined += '.';
        joined += instance;
    }
    return joined;
}

KString GetNodeName3ds(chunk3ds* node) { return JoinNodeName3ds(GetNodeHeaderName(node), GetInstance(node)); }

void AssignParentNames(database3ds* db) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    ParseDb(db);
    KSet entries;
    ForEachEntry([&](nodeentry3ds& entry) {
        if (!entries.Add(static_cast<std::uint16_t>(entry.id), reinterpret_cast<std::uintptr_t>(&entry)))
            PushErrList3ds(ERR_NO_MEM);
    });
    for (chunk3ds* node = GetFirstNode(db); node && !HasFailed3ds(); node = node->sibling) {
        // Passes over ambient light and nodes that lack a header or a NODE_ID.
        chunk3ds* header = IsNode3ds(node->tag) ? FindChild3ds(node, NODE_HDR) : nullptr;
        const auto* id = header ? GetChildRecord3ds<std::int16_t>(node, NODE_ID) : nullptr;
        const nodeentry3ds* parent = id ? FindParent(entries, *id) : nullptr;
        if (!parent)
            continue;
        // Removes the name from an earlier run, so that the header does not end up with two.
        if (chunk3ds* former = FindChild3ds(header, PARENT_NAME))
            DeleteChunk3ds(former);
        // The name includes the instance. If a node has parent number 0 and entry 0 is "Box" with
        // the instance "a", it gets the PARENT_NAME "Box.a", which ComputeNodeIds can look up
        // again.
        kfAddParentName(header, GetEntryName(*parent));
    }
    ReleaseNodeList();
}

void ComputeNodeIds(database3ds* db) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // Must come before the list is built, because the entries copy their numbers from the NODE_ID
    // chunks.
    if (!NumberNodes(db))
        return;

    // A target bears the name of its camera or light, which is the one that is meant.
    BuildNodeList(db);
    KNameMap<nodeentry3ds> entries(true);
    // The first round adds all entries but the targets, the second the targets. A camera "Cam" is
    // thus in the map before its target "Cam", and children that name "Cam" get the camera.
    for (const bool targets : {false, true})
        ForEachEntry([&](nodeentry3ds& entry) {
            if (IsTarget(entry.tag) == targets && !entries.Add(GetEntryName(entry), &entry))
                PushErrList3ds(ERR_NO_MEM);
        });

    for (chunk3ds* node = GetFirstNode(db); node && !HasFailed3ds(); node = node->sibling) {
        chunk3ds* chunk = IsNode3ds(node->tag) ? FindChild3ds(node, NODE_HDR) : nullptr;
        auto* header = static_cast<nodeheaderdata3ds*>(EditChunkData3ds(chunk));
        if (!header)
            continue;
        chunk3ds* name = FindBelow3ds(chunk, PARENT_NAME);
        // Without a PARENT_NAME, or with one that no entry bears, the node ends up with -1 and so
        // at the top of the hierarchy.
        const nodeentry3ds* parent = name ? entries.Find(GetText3ds(name)) : nullptr;
        header->parentid = parent ? parent->id : kNone;
    }
    ReleaseNodeList();
}

void ParseDb(database3ds* db) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    BuildNodeList(db);

    // Numbers from the file and places can't be mixed, so a single missing number replaces them
    // all: 5, none, 7 become 0, 1, 2, while 5, 6, 7 stay. The parent numbers are left as they were
    // read.
    bool isComplete = true;
    ForEachEntry([&](const nodeentry3ds& entry) { isComplete &= entry.id != kNone; });
    std::int16_t place = 0;
    ForEachEntry([&](nodeentry3ds& entry) { entry.id = isComplete ? entry.id : place++; });
}

void InitNodeList() { ReleaseNodeList(); }

void ReleaseNodeList() {
    // The head moves on before its entry is freed, so the list is null at the end and a second
    // call does nothing. The chunks that the entries point to belong to the database and stay.
    while (nodeentry3ds* released = nodeList) {
        nodeList = released->next;
        sm_free(released->name);
        sm_free(released->instance);
        sm_free(released);
    }
}

chunk3ds* kfPutGenericNode(std::uint32_t tag, chunk3ds* parent) {
    chunk3ds* node = AddChunk3ds(parent, tag);
    // Null after an error, even if the chunk was added.
    return HasFailed3ds() ? nullptr : node;
}

// Writes -1 until ComputeNodeIds gives the real number. The type of kNone makes this a 16-bit
// record, as its readers expect.
void kfPutNodeId(chunk3ds* node) { AddRecord3ds(node, NODE_ID, kNone); }

void kfPutNodeHeader(const char* name, std::uint16_t flags1, std::uint16_t flags2, const char* parentname,
                     chunk3ds* node) {
    // Starts with no name and no parent number. The name is set afterwards as a text of the
    // header's own, and the parent is kept as a PARENT_NAME below it.
    chunk3ds* header = AddRecord3ds(node, NODE_HDR, nodeheaderdata3ds{nullptr, flags1, flags2, kNone});
    if (!header || !header->data)
        return;
    SetText3ds(static_cast<nodeheaderdata3ds*>(header->data)->name, name);
    kfAddParentName(header, parentname);
}

void kfAddParentName(chunk3ds* chunk, const char* name) {
    if (name)
        AddText3ds(chunk, PARENT_NAME, name);
}

chunk3ds* kfPutTrack(std::uint32_t tag, std::uint32_t keycount, std::uint16_t flags, const keyheader3ds* keys,
                     const void* values, std::size_t valuesize, chunk3ds* node) {
    // Treats the values as plain bytes, so that one function serves tracks of every value type: 10
    // keys with values of 12 bytes make 120 bytes to copy.
    trackdata3ds<char> track = {{flags, 0, 0, keycount}, nullptr, nullptr};
    chunk3ds* chunk = AddChunk3ds(node, tag);
    if (!chunk || !chunk->data)
        return chunk;
    track.keys = CopyItems3ds(keys, keycount);
    track.values = CopyItems3ds(static_cast<const char*>(values), keycount * valuesize);
    // A track must not claim keys that it lacks, so the count drops to 0 when keys or needed
    // values are missing or could not be copied. A valuesize of 0 means a track that has keys
    // alone.
    if (!track.keys || (valuesize > 0 && !track.values))
        track.header.keycount = 0;
    *static_cast<trackdata3ds<char>*>(chunk->data) = track;
    return chunk;
}

void kfPutPosTrack(std::uint32_t keycount, std::uint16_t flags, const keyheader3ds* keys,
                   const point3ds* positions, chunk3ds* node) {
    if (keycount > 0 && keys && positions)
        kfPutTrack(POS_TRACK_TAG, keycount, flags, keys, positions, sizeof(*positions), node);
}

void kfPutColorTrack(std::uint32_t keycount, std::uint16_t flags, const keyheader3ds* keys,
                     const fcolor3ds* colors, chunk3ds* node) {
    if (keycount > 0 && keys && colors)
        kfPutTrack(COL_TRACK_TAG, keycount, flags, keys, colors, sizeof(*colors), node);
}

void kfPutRollTrack(std::uint32_t keycount, std::uint16_t flags, const keyheader3ds* keys, const float* rolls,
                    chunk3ds* node) {
    // Has no check like the two above, so without keys or rolls kfPutTrack adds the track with a
    // count of 0.
    kfPutTrack(ROLL_TRACK_TAG, keycount, flags, keys, rolls, sizeof(*rolls), node);
}

chunk3ds* kfPutTargetTrack(const char* parentname, std::uint32_t keycount, std::uint16_t flags,
                           const keyheader3ds* keys, const point3ds* positions, const char* name,
                           std::uint16_t nodeflags1, std::uint16_t nodeflags2, int camera, chunk3ds* kfdata) {
    chunk3ds* node = kfPutGenericNode(camera ? TARGET_NODE_TAG : L_TARGET_NODE_TAG, kfdata);
    kfPutNodeId(node);
    kfPutNodeHeader(name, nodeflags1, nodeflags2, parentname, node);
    kfPutPosTrack(keycount, flags, keys, positions, node);
    return node;
}

void kfFindNamedAndTaggedChunk(database3ds* db, const char* name, std::uint32_t tag, chunk3ds** out) {
    if (!db || !name || !out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    *out = nullptr;
    // Walks the chunks and not the cached list, and compares the bare name of the header: "Box"
    // finds a node that the list knows as "Box.a".
    for (chunk3ds* node = GetFirstNode(db); node && !*out && !HasFailed3ds(); node = node->sibling) {
        if (node->tag != tag || !FindChild3ds(node, NODE_HDR))
            continue;
        if (std::strcmp(GetNodeHeaderName(node), name) == 0)
            *out = node;
        // Only after the comparison, which reads the name from this data.
        FreeFileChunkData3ds(FindChild3ds(node, NODE_HDR));
    }
}

std::uint32_t kfGetGenericNodeCount(database3ds* db, std::uint32_t tag) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return 0;
    }
    return CountNodeTags3ds(db, tag);
}

void kfGetGenericNodeNameList(database3ds* db, std::uint32_t tag, namelist3ds** list) {
    if (!db || !list)
        PushErrList3ds(ERR_INVALID_ARG);
    else
        ListNodeTags3ds(db, tag, list);
}

void kfGetKfSeg(chunk3ds* top, chunk3ds** out) {
    if (!top || !out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    *out = FindChild3ds(top, KFDATA);
    if (!*out)
        *out = AddChunk3ds(top, KFDATA);
}

void kfGetParentName(chunk3ds* chunk, char* buffer) {
    const char* name = GetText3ds(FindBelow3ds(chunk, PARENT_NAME));
    // The buffer must hold ParentNameSize3ds characters. With 22, at most 21 are copied and the
    // rest is cut off, which leaves room for the closing 0.
    const std::size_t length = strnlen(name, ParentNameSize3ds - 1);
    std::copy_n(name, length, buffer);
    buffer[length] = 0;
}

void kfExtractXdata(database3ds* db, const char* name, std::uint32_t tag, chunk3ds** out) {
    chunk3ds* node = FindNodeTagByNameAndType3ds(db, name, tag);
    if (!node)
        return;
    // A node without extended data leaves out as it is, too, so the caller should set it
    // beforehand.
    if (chunk3ds* xdata = CopyXData3ds(node))
        *out = xdata;
    DeleteChunk3ds(node);
    // The node was emptied in the tree, and the cached list would otherwise still offer it under
    // its name.
    MakeNodeTagListDirty3ds(db);
}

void kfAddGenericNodeXData(database3ds* db, const char* name, const void* arg, std::uint32_t tag,
                           chunk3ds* xdata) {
    chunk3ds* node = nullptr;
    if (!db || !name || !arg || !xdata)
        PushErrList3ds(ERR_INVALID_ARG);
    else
        kfFindNamedAndTaggedChunk(db, name, tag, &node);
}
