/*
 * Reads the keyframer nodes of a 3DS database into flat motion records and writes them back, with
 * one body of code for all kinds of record. Tables give each kind's node tag and the byte offsets
 * of its tracks, and the functions in the middle reach untyped records through them; the typed
 * functions at the end only choose a table. Reading fills the head, then replaces track after
 * track. Writing first takes out the former nodes of that name, then adds the target's node and
 * the node itself. Track arrays are freed and replaced in SetTrack alone, so a new record must
 * start zeroed.
 */
#include "ozafilesdk/3dsftk/3dsmotion.h"

#include <cstddef>
#include <initializer_list>
#include <utility>

using ozaplugins_200602_KBaselib::KString;

namespace {

/// What every motion record begins with.
struct MotionHead {
    // The four records start with these same members in this order, so untyped code can reach them
    // through a cast. A change at the start of one record has to be made in the others and here.
    char name[11];
    char parent[ParentNameSize3ds];
    std::uint16_t flags1, flags2;
};

/// Where a record has one of its tracks, and what new keys hold.
struct MotionTrack {
    std::uint32_t tag;
    // Byte offsets in the record, not values; Get and Set turn them into fields.
    std::size_t keycount, flags, keys, values;
    std::size_t valuesize; ///< 0: there are only keys
    const void* start;     ///< null for zeros
    // Such a track is read from the target's node and written by AddTarget instead of AddNode. It
    // has to be the last of its table, because AddTarget looks only there.
    bool oftarget = false;
};

// With the prefix pos and the values positions, this names poskeycount, postrackflags, poskeys and
// positions, and the size of one point3ds. The operand of sizeof is not evaluated, so the null
// pointer in the empty record is never followed.
#define TRACK(record, tag, prefix, values, start)                                                            \
    tag, offsetof(record, prefix##keycount), offsetof(record, prefix##trackflags),                           \
        offsetof(record, prefix##keys), offsetof(record, values), sizeof(*record().values), start

// The tables keep the addresses of these start values, and InitTrack copies valuesize bytes from
// there. Each constant therefore needs exactly the type of its track's values.
constexpr kfrotkey3ds kUpright = {0, 0, 0, 1};
constexpr point3ds kUnscaled = {1, 1, 1};
constexpr morphname3ds kNoMorph = {" "};
constexpr fcolor3ds kWhite = {1, 1, 1};
constexpr float kFov = 60;
constexpr float kCone = 90;

// The rows stand in the order in which InitObjectMotion3ds passes its key counts. The hide track
// has no values: its size of 0 keeps the other functions from using its values offset, which is 0
// as well.
constexpr MotionTrack kObjectTracks[] = {{TRACK(kfmesh3ds, POS_TRACK_TAG, pos, positions, nullptr)},
                                         {TRACK(kfmesh3ds, ROT_TRACK_TAG, rot, rotations, &kUpright)},
                                         {TRACK(kfmesh3ds, SCL_TRACK_TAG, scale, scales, &kUnscaled)},
                                         {TRACK(kfmesh3ds, MORPH_TRACK_TAG, morph, morphs, &kNoMorph)},
                                         {HIDE_TRACK_TAG, offsetof(kfmesh3ds, hidekeycount),
                                          offsetof(kfmesh3ds, hidetrackflags), offsetof(kfmesh3ds, hidekeys),
                                          0, 0, nullptr}};

// Camera and target positions share one tag, as they are in different nodes; the mark on the last
// row tells which node to look in.
constexpr MotionTrack kCameraTracks[] = {
    {TRACK(kfcamera3ds, POS_TRACK_TAG, pos, positions, nullptr)},
    {TRACK(kfcamera3ds, FOV_TRACK_TAG, fov, fovs, &kFov)},
    {TRACK(kfcamera3ds, ROLL_TRACK_TAG, roll, rolls, nullptr)},
    {TRACK(kfcamera3ds, POS_TRACK_TAG, target, targetpositions, nullptr), true}};

constexpr MotionTrack kOmnilightTracks[] = {{TRACK(kfomni3ds, POS_TRACK_TAG, pos, positions, nullptr)},
                                            {TRACK(kfomni3ds, COL_TRACK_TAG, color, colors, &kWhite)}};

constexpr MotionTrack kSpotlightTracks[] = {
    {TRACK(kfspot3ds, POS_TRACK_TAG, pos, positions, nullptr)},
    {TRACK(kfspot3ds, COL_TRACK_TAG, color, colors, nullptr)},
    {TRACK(kfspot3ds, HOT_TRACK_TAG, hot, hotspots, &kCone)},
    {TRACK(kfspot3ds, FALL_TRACK_TAG, fall, falloffs, &kCone)},
    {TRACK(kfspot3ds, ROLL_TRACK_TAG, roll, rolls, nullptr)},
    {TRACK(kfspot3ds, POS_TRACK_TAG, target, targetpositions, nullptr), true}};
#undef TRACK

// Copies the bytes instead of casting the address, since pointer fields are read here as another
// type than they have, such as a point3ds* as const char*.
template <typename Value> Value Get(const void* record, std::size_t offset) {
    Value value;
    std::memcpy(&value, static_cast<const char*>(record) + offset, sizeof(value));
    return value;
}

// The type of the argument decides how many bytes are overwritten, so it must have the width of
// the field. A plain 0 for 16-bit flags would write four bytes and spill into what follows.
template <typename Value> void Set(void* record, std::size_t offset, Value value) {
    std::memcpy(static_cast<char*>(record) + offset, &value, sizeof(value));
}

const char* GetValues(const void* motion, const MotionTrack& track) {
    return track.valuesize > 0 ? Get<const char*>(motion, track.values) : nullptr;
}

const keyheader3ds* GetKeys(const void* motion, const MotionTrack& track) {
    return Get<const keyheader3ds*>(motion, track.keys);
}

// A caller may have set a count without supplying the arrays; such a track counts as empty and is
// not written.
bool HasKeys(const void* motion, const MotionTrack& track) {
    return Get<std::uint32_t>(motion, track.keycount) > 0 && GetKeys(motion, track) &&
           (track.valuesize == 0 || GetValues(motion, track));
}

// Gives a track other arrays in place of its own; without one of them it has no keys.
void SetTrack(void* motion, const MotionTrack& track, std::uint32_t keycount, std::uint16_t flags,
              keyheader3ds* keys, char* values) {
    // Both arrays belong to this function from the call on, also when one is missing: the other is
    // then released and the count becomes 0. Passing null for both is how a track is emptied. The
    // flags are stored either way.
    if (!keys || (track.valuesize > 0 && !values)) {
        sm_free(keys);
        sm_free(values);
        keycount = 0;
        keys = nullptr;
        values = nullptr;
    }
    // The field must hold null or an array that sm_free can release, so a record with
    // uninitialised pointers must not get here.
    sm_free(Get<void*>(motion, track.keys));
    Set(motion, track.keys, keys);
    // Without this test the hide track would go wrong: its values offset is 0, where the record's
    // name is, and the name's bytes would be freed as a pointer.
    if (track.valuesize > 0) {
        sm_free(Get<void*>(motion, track.values));
        Set(motion, track.values, values);
    }
    Set(motion, track.keycount, keycount);
    Set(motion, track.flags, flags);
}

// Three fov keys, for example, take 3 * 4 = 12 bytes of values, and each four of them receive 60.
// If an allocation fails, SetTrack releases the other array and leaves the track without keys.
void InitTrack(void* motion, const MotionTrack& track, std::uint32_t keycount) {
    char* values = Allocate3ds<char>(keycount * track.valuesize);
    // Without a start value the memory stays as Allocate3ds gave it, which the table counts on
    // being zeros.
    for (std::uint32_t i = 0; values && track.start && i < keycount; ++i)
        std::memcpy(values + i * track.valuesize, track.start, track.valuesize);
    SetTrack(motion, track, keycount, 0, Allocate3ds<keyheader3ds>(keycount), values);
}

// The track of a node that may lack it.
void ReadTrack(void* motion, const MotionTrack& track, chunk3ds* node) {
    // The type of the values is not known here, so they are taken as chars and measured by
    // valuesize. A missing track empties the one in the record, so that a record used again does
    // not keep old keys.
    chunk3ds* chunk = FindBelow3ds(node, track.tag);
    const auto* data = GetRecord3ds<trackdata3ds<char>>(chunk);
    if (!data)
        return SetTrack(motion, track, 0, 0, nullptr, nullptr);

    const std::uint32_t keycount = data->header.keycount;
    SetTrack(motion, track, keycount, data->header.flags, CopyItems3ds(data->keys, keycount),
             CopyItems3ds(data->values, keycount * track.valuesize));
    // Has to follow the copying, as data comes from this chunk.
    FreeFileChunkData3ds(chunk);
}

// What only objects have.
void ReadObject(void* motion, chunk3ds* node) {
    // The cast holds because ReadMotion calls this for object nodes only. Each field is set even
    // when its chunk is missing, so nothing stays from an earlier read. A missing MORPH_SMOOTH
    // gives 0, not the 24 of a newly created record.
    auto& object = *static_cast<kfmesh3ds*>(motion);
    const auto* pivot = GetChildRecord3ds<point3ds>(node, PIVOT);
    const auto* bounds = GetChildRecord3ds<boxdata3ds>(node, BOUNDBOX);
    const auto* smooth = GetChildRecord3ds<float>(node, MORPH_SMOOTH);
    SetName3ds(object.instance, GetText3ds(FindChild3ds(node, INSTANCE_NAME)));
    object.pivot = pivot ? *pivot : DefPoint3ds;
    object.boundmin = bounds ? bounds->minimum : DefPoint3ds;
    object.boundmax = bounds ? bounds->maximum : DefPoint3ds;
    object.morphsmooth = smooth ? *smooth : 0;
}

void AddObject(chunk3ds* node, const void* motion) {
    // Bit 0 of flags2 decides whether morphsmooth is written: with flags2 = 3 it is, with 2 it is
    // not.
    constexpr std::uint16_t kHasMorphSmooth = 0x0001;
    const auto& object = *static_cast<const kfmesh3ds*>(motion);
    if (*object.instance)
        AddText3ds(node, INSTANCE_NAME, object.instance);
    // Only a dummy's bounds are stored; those in the record of another object are left out.
    if (std::strcmp(object.name, DummyName3ds) == 0)
        AddRecord3ds(node, BOUNDBOX, boxdata3ds{object.boundmin, object.boundmax});
    if (object.flags2 & kHasMorphSmooth)
        AddRecord3ds(node, MORPH_SMOOTH, object.morphsmooth);
    AddRecord3ds(node, PIVOT, object.pivot);
}

/// How one kind of node becomes a record, and back.
struct MotionKind {
    std::uint32_t nodetag;
    // ReadMotion allocates by this size, as it does not know the record's type.
    std::size_t recordsize;
    const MotionTrack* tracks;
    int trackcount;

    // Of the target, which only some kinds have.
    std::uint32_t targettag = NULL_CHUNK;
    // Byte offsets like those of the tracks, meaningful only when targettag is set.
    std::size_t targetparent = 0, targetflags1 = 0, targetflags2 = 0;

    // With begin and end, a kind can stand in a range-based for, which then visits its tracks in
    // table order.
    const MotionTrack* begin() const { return tracks; }
    const MotionTrack* end() const { return tracks + trackcount; }
};

// Maps a record type to its kind. The general case is empty, so a new record type needs a
// specialisation of its own.
template <typename Record> constexpr MotionKind kKind = {};
// The last number must equal the rows of the table: end() is computed from it, and AddTarget finds
// the last track by it.
template <> constexpr MotionKind kKind<kfmesh3ds> = {OBJECT_NODE_TAG, sizeof(kfmesh3ds), kObjectTracks, 5};
template <>
constexpr MotionKind kKind<kfcamera3ds> = {CAMERA_NODE_TAG,
                                           sizeof(kfcamera3ds),
                                           kCameraTracks,
                                           4,
                                           TARGET_NODE_TAG,
                                           offsetof(kfcamera3ds, targetparent),
                                           offsetof(kfcamera3ds, targetflags1),
                                           offsetof(kfcamera3ds, targetflags2)};
template <> constexpr MotionKind kKind<kfomni3ds> = {LIGHT_NODE_TAG, sizeof(kfomni3ds), kOmnilightTracks, 2};
template <>
constexpr MotionKind kKind<kfspot3ds> = {SPOTLIGHT_NODE_TAG,
                                         sizeof(kfspot3ds),
                                         kSpotlightTracks,
                                         6,
                                         L_TARGET_NODE_TAG,
                                         offsetof(kfspot3ds, targetparent),
                                         offsetof(kfspot3ds, targetflags1),
                                         offsetof(kfspot3ds, targetflags2)};

// The counts must be as many as the kind has tracks, and in table order, for they are stepped
// through side by side without a check.
template <typename Record> void InitMotion(Record** m, std::initializer_list<std::uint32_t> keycounts) {
    if (!m) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!*m)
        *m = Allocate3ds<Record>(1);
    const std::uint32_t* keycount = keycounts.begin();
    // For a camera, the counts {2, 0, 1, 0} make two position keys and one roll key and leave the
    // fov and target tracks alone.
    for (const MotionTrack& track : kKind<Record>) {
        if (*m && *keycount > 0)
            InitTrack(*m, track, *keycount);
        ++keycount;
    }
}

// Without a target header, both flags become 0 instead of keeping what a reused record held.
void ReadTarget(const MotionKind& kind, chunk3ds* target, void* motion) {
    chunk3ds* chunk = FindBelow3ds(target, NODE_HDR);
    const auto* header = GetRecord3ds<nodeheaderdata3ds>(chunk);
    kfGetParentName(chunk, static_cast<char*>(motion) + kind.targetparent);
    // The zero is given as 16 bits because a plain 0 would make the whole expression an int, and
    // Set would then write four bytes.
    Set(motion, kind.targetflags1, header ? header->flags1 : std::uint16_t(0));
    Set(motion, kind.targetflags2, header ? header->flags2 : std::uint16_t(0));
    FreeFileChunkData3ds(chunk);
}

// Fills the record, or a new one, which is answered.
void* ReadMotion(const MotionKind& kind, chunk3ds* node, chunk3ds* target, void* motion) {
    // Answers the record unchanged, not null, because GetMotion stores the answer in the caller's
    // pointer and would otherwise lose the record.
    if (!node) {
        PushErrList3ds(ERR_INVALID_ARG);
        return motion;
    }
    if (!motion)
        motion = Allocate3ds<char>(kind.recordsize);
    if (!motion)
        return nullptr;

    chunk3ds* chunk = FindBelow3ds(node, NODE_HDR);
    const auto* header = GetRecord3ds<nodeheaderdata3ds>(chunk);
    auto& head = *static_cast<MotionHead*>(motion);
    // The name and the parent are taken over before the chunk's data is released below.
    SetName3ds(head.name, header && header->name ? header->name : "");
    head.flags1 = header ? header->flags1 : 0;
    head.flags2 = header ? header->flags2 : 0;
    kfGetParentName(chunk, head.parent);
    FreeFileChunkData3ds(chunk);

    if (kind.nodetag == OBJECT_NODE_TAG)
        ReadObject(motion, node);
    if (kind.targettag != NULL_CHUNK)
        ReadTarget(kind, target, motion);
    for (const MotionTrack& track : kind)
        ReadTrack(motion, track, track.oftarget ? target : node);
    return motion;
}

// The caller's pointer goes in and comes back: a null one is replaced by a new record, another is
// filled in place.
template <typename Record> void GetMotion(chunk3ds* node, chunk3ds* target, Record** m) {
    if (m)
        *m = static_cast<Record*>(ReadMotion(kKind<Record>, node, target, *m));
    else
        PushErrList3ds(ERR_INVALID_ARG);
}

// A target is looked up by the name of its camera or spot light, under its own tag.
chunk3ds* FindTarget(const MotionKind& kind, database3ds* db, const char* name) {
    return kind.targettag != NULL_CHUNK ? FindNodeTagByNameAndType3ds(db, name, kind.targettag) : nullptr;
}

// Camera motion is accepted only in a database of type MeshFile3ds; the other kinds need only pass
// CheckDatabase3ds. A null database takes that path too, before its type would be asked for.
bool CanStore(const MotionKind& kind, const database3ds* db) {
    if (kind.nodetag != CAMERA_NODE_TAG || !db || GetDatabaseType3ds(db) == MeshFile3ds)
        return CheckDatabase3ds(db);
    PushErrList3ds(ERR_INVALID_DATA);
    return false;
}

// Records mark a missing parent by an empty string, the functions that write nodes by null.
const char* NullIfEmpty(const char* name) { return *name ? name : nullptr; }

// What was kept of a replaced node goes to the new one, if there is one.
void FinishNode(database3ds* db, chunk3ds* node, chunk3ds* keptdata) {
    // The node is null when AddTarget had no keys to write; the kept data then has no owner and is
    // released.
    if (node && keptdata)
        AddChildOrdered3ds(node, keptdata);
    else
        ReleaseChunk3ds(&keptdata);
    AddToNodeTagList3ds(db, node);
}

// A target without keys gets no node, so putting such a record leaves the camera or light without
// a target. The target's node is given the name of the record.
chunk3ds* AddTarget(const MotionKind& kind, const void* motion, chunk3ds* kfdata) {
    const MotionTrack& track = kind.tracks[kind.trackcount - 1];
    if (!track.oftarget || !HasKeys(motion, track))
        return nullptr;
    return kfPutTargetTrack(
        NullIfEmpty(static_cast<const char*>(motion) + kind.targetparent),
        Get<std::uint32_t>(motion, track.keycount), Get<std::uint16_t>(motion, track.flags),
        GetKeys(motion, track), Get<const point3ds*>(motion, track.values),
        static_cast<const MotionHead*>(motion)->name, Get<std::uint16_t>(motion, kind.targetflags1),
        Get<std::uint16_t>(motion, kind.targetflags2), kind.nodetag == CAMERA_NODE_TAG, kfdata);
}

chunk3ds* AddNode(const MotionKind& kind, const void* motion, chunk3ds* kfdata) {
    const auto& head = *static_cast<const MotionHead*>(motion);
    chunk3ds* node = kfPutGenericNode(kind.nodetag, kfdata);
    kfPutNodeId(node);
    kfPutNodeHeader(head.name, head.flags1, head.flags2, NullIfEmpty(head.parent), node);
    if (kind.nodetag == OBJECT_NODE_TAG)
        AddObject(node, motion);
    // A track without keys gets no chunk, and so its flags are not kept; ReadTrack later finds it
    // empty.
    for (const MotionTrack& track : kind)
        if (!track.oftarget && HasKeys(motion, track))
            kfPutTrack(track.tag, Get<std::uint32_t>(motion, track.keycount),
                       Get<std::uint16_t>(motion, track.flags), GetKeys(motion, track),
                       GetValues(motion, track), track.valuesize, node);
    return node;
}

// What the node of a record is called in lists.
KString GetListName(const MotionKind& kind, const void* motion) {
    // Dummies share one name, so only the instance tells them apart. Without it, Put would look
    // for the former node under the wrong name.
    const char* instance =
        kind.nodetag == OBJECT_NODE_TAG ? static_cast<const kfmesh3ds*>(motion)->instance : nullptr;
    return JoinNodeName3ds(static_cast<const MotionHead*>(motion)->name, instance);
}

} // namespace

void InitObjectMotion3ds(kfmesh3ds** m, std::uint32_t poskeys, std::uint32_t rotkeys, std::uint32_t scalekeys,
                         std::uint32_t morphkeys, std::uint32_t hidekeys) {
    // Noted before InitMotion, which fills in the pointer. An existing record keeps its own
    // morphsmooth.
    const bool isNew = m && !*m;
    InitMotion(m, {poskeys, rotkeys, scalekeys, morphkeys, hidekeys});
    if (isNew && *m)
        (*m)->morphsmooth = 24;
}

void InitCameraMotion3ds(kfcamera3ds** m, std::uint32_t poskeys, std::uint32_t fovkeys,
                         std::uint32_t rollkeys, std::uint32_t targetkeys) {
    InitMotion(m, {poskeys, fovkeys, rollkeys, targetkeys});
    // New target keys also reset the target's flags, which matters for a record used again. The
    // tests cover a null argument and a failed allocation.
    if (m && *m && targetkeys > 0)
        (*m)->targetflags1 = (*m)->targetflags2 = 0;
}

void InitOmnilightMotion3ds(kfomni3ds** m, std::uint32_t poskeys, std::uint32_t colorkeys) {
    InitMotion(m, {poskeys, colorkeys});
}

void InitSpotlightMotion3ds(kfspot3ds** m, std::uint32_t poskeys, std::uint32_t colorkeys,
                            std::uint32_t hotkeys, std::uint32_t fallkeys, std::uint32_t rollkeys,
                            std::uint32_t targetkeys) {
    // The order is that of kSpotlightTracks. Swapping two counts here would still compile, but
    // size the wrong tracks.
    InitMotion(m, {poskeys, colorkeys, hotkeys, fallkeys, rollkeys, targetkeys});
    if (m && *m && targetkeys > 0)
        (*m)->targetflags1 = (*m)->targetflags2 = 0;
}

void GetObjectMotion3ds(chunk3ds* node, kfmesh3ds** m) {
    // A null node goes on to ReadMotion, which reports it as an invalid argument; a node of
    // another kind leaves the record untouched.
    if (node && node->tag != OBJECT_NODE_TAG)
        PushErrList3ds(ERR_WRONG_OBJECT);
    else
        GetMotion(node, nullptr, m);
}

void GetCameraMotion3ds(chunk3ds* node, chunk3ds* targetnode, kfcamera3ds** m) {
    GetMotion(node, targetnode, m);
}

void GetOmnilightMotion3ds(chunk3ds* node, kfomni3ds** m) { GetMotion(node, nullptr, m); }

void GetSpotlightMotion3ds(chunk3ds* node, chunk3ds* targetnode, kfspot3ds** m) {
    GetMotion(node, targetnode, m);
}

template <typename Record> void motion3ds<Record>::Put(database3ds* db, const Record* m) {
    const MotionKind& kind = kKind<Record>;
    if (!m) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // Both checks come before the first change, so a refused record leaves the existing nodes in
    // place.
    if (!CanStore(kind, db))
        return;
    chunk3ds* kfdata = nullptr;
    kfGetKfSeg(db->topchunk, &kfdata);

    // Former nodes of that name go, and leave their extended data.
    const KString name = GetListName(kind, m);
    chunk3ds* keptdata = nullptr;
    chunk3ds* targetdata = nullptr;
    // Extraction has to come before the new nodes are added, since they have the same name and
    // tags and would be found themselves.
    kfExtractXdata(db, name, kind.nodetag, &keptdata);
    if (kind.targettag != NULL_CHUNK) {
        kfExtractXdata(db, name, kind.targettag, &targetdata);
        FinishNode(db, AddTarget(kind, m, kfdata), targetdata);
    }
    FinishNode(db, AddNode(kind, m, kfdata), keptdata);
}

template <typename Record> void motion3ds<Record>::Release(Record** m) {
    if (!m || !*m)
        return;
    // The arrays go before the record that points to them. The caller's pointer then becomes null,
    // so a second call does nothing.
    for (const MotionTrack& track : kKind<Record>)
        SetTrack(*m, track, 0, 0, nullptr, nullptr);
    sm_free(std::exchange(*m, nullptr));
}

template <typename Record>
void motion3ds<Record>::GetByIndex(database3ds* db, std::uint32_t index, Record** m) {
    const MotionKind& kind = kKind<Record>;
    chunk3ds* node = CheckDatabase3ds(db) ? FindNodeTagByIndexAndType3ds(db, index, kind.nodetag) : nullptr;
    if (!node)
        return;
    chunk3ds* target = FindTarget(kind, db, GetNodeName3ds(node));
    // A camera is read even without a target, and its target track is then empty. An omni light
    // has none to look for and passes as well.
    if (target || kind.nodetag != SPOTLIGHT_NODE_TAG)
        GetMotion(node, target, m);
}

template <typename Record> void motion3ds<Record>::GetByName(database3ds* db, const char* name, Record** m) {
    const MotionKind& kind = kKind<Record>;
    // Unlike GetByIndex, this also reads a spot light that lacks a target, leaving its target
    // track empty.
    if (chunk3ds* node = CheckDatabase3ds(db) ? FindNodeTagByNameAndType3ds(db, name, kind.nodetag) : nullptr)
        GetMotion(node, FindTarget(kind, db, name), m);
}

// This member and those below only supply the node tag of their record to functions that serve
// nodes of every kind.
template <typename Record> std::uint32_t motion3ds<Record>::GetCount(database3ds* db) {
    return kfGetGenericNodeCount(db, kKind<Record>.nodetag);
}

template <typename Record> void motion3ds<Record>::GetNames(database3ds* db, namelist3ds** list) {
    kfGetGenericNodeNameList(db, kKind<Record>.nodetag, list);
}

template <typename Record> void motion3ds<Record>::DeleteByIndex(database3ds* db, std::uint32_t index) {
    DeleteNodeTagByIndexAndType3ds(db, index, kKind<Record>.nodetag);
}

template <typename Record> void motion3ds<Record>::DeleteByName(database3ds* db, const char* name) {
    DeleteNodeTagByNameAndType3ds(db, name, kKind<Record>.nodetag);
}

template <typename Record>
void motion3ds<Record>::CopyByIndex(database3ds* target, database3ds* source, std::uint32_t index) {
    CopyNodeTagByIndexAndType3ds(target, source, index, kKind<Record>.nodetag);
}

template <typename Record>
void motion3ds<Record>::CopyByName(database3ds* target, database3ds* source, const char* name) {
    CopyNodeTagByNameAndType3ds(target, source, name, kKind<Record>.nodetag);
}

// The members are defined in this source file, so other files can link only to the kinds
// instantiated here. A new kind needs a line here besides its kKind.
template struct motion3ds<kfmesh3ds>;
template struct motion3ds<kfcamera3ds>;
template struct motion3ds<kfomni3ds>;
template struct motion3ds<kfspot3ds>;
