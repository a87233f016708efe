/*
 * Moves the records of chunks between file and memory. The layout of a chunk's tag lists fields
 * with a kind, an offset in the record and a size, and the operations here walk that list in order
 * and switch on the kind. ReadChunkData3ds allocates the record and fills it from the file of
 * readslot; WriteChunkData3ds puts the same fields out in the same order. A raw layout has the
 * payload itself as its record. The current file, its position and the failure state are shared
 * with the primitives, so a walk through a file stops at the first failure.
 */
#include "ozafilesdk/3dsftk/chunk3ds.h"

#include <cstdint>
#include <utility>

// Reading, writing, copying and releasing the data of chunks. All follow the fields of the chunk's layout.

namespace {

// Nothing checks the type: the caller has to name the one that belongs to field.kind.
template <typename Value> Value& At(void* record, const field3ds& field) {
    return *reinterpret_cast<Value*>(static_cast<char*>(record) + field.offset);
}

// Arrays of records that only their size is known of.
using Items = itemdata3ds<char>;
using Track = trackdata3ds<char>;

const layout3ds& GetLayout(const chunk3ds* chunk) { return *GetChunkType3ds(chunk->tag).layout; }

// The fields of a chunk, one after the other.
template <typename Operation> void ForEachField(const chunk3ds* chunk, Operation operation) {
    for (const field3ds& field : GetLayout(chunk).fields) {
        // The first NoField3ds ends the list; a list without one ends with the array.
        if (field.kind == NoField3ds)
            return;
        operation(field);
    }
}

std::uint32_t GetPayload(const chunk3ds* chunk) {
    // The size is 0 until a chunk is written, and the plain difference would then wrap around to a
    // huge payload.
    return chunk->size > HeaderSize3ds ? chunk->size - HeaderSize3ds : 0;
}

// The bytes from the file's position to the end of the chunk.
std::uint32_t GetRemaining(const chunk3ds* chunk) {
    // The sum needs 64 bits: a position of 4000000000 and a size of 1000000000 would wrap to
    // 705032704 in 32. A file position behind the end counts as 0 bytes remaining.
    const std::int64_t end = std::int64_t(chunk->position) + chunk->size;
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(end - GetFilePosition3ds(), 0, UINT32_MAX));
}

// Marks the memory that is obtained for one chunk.
class AllocationTag {
public:
    explicit AllocationTag(const chunk3ds* chunk) { sm_tag(ChunkTagToString3ds(chunk->tag)); }
    ~AllocationTag() { sm_untag(); }
};

// A count is believed only when the chunk can hold as many.
bool CanHold(const chunk3ds* chunk, std::uint64_t count, std::uint32_t size) {
    // The 64-bit count keeps the product from wrapping. With 10 bytes remaining, 4 items of 3
    // bytes are refused, since they need 12.
    if (count * size <= GetRemaining(chunk))
        return true;
    PushErrList3ds(ERR_INVALID_CHUNK);
    return false;
}

void ReadItems(const chunk3ds* chunk, Items& items, std::uint64_t count, std::uint32_t size) {
    if (!CanHold(chunk, count, size))
        return;
    items.items = Allocate3ds<char>(count * size);
    if (!items.items)
        return;
    // Set only once the array exists, so that no count stands without its items. Both callers keep
    // the count within 16 bits, so the cast loses nothing.
    items.count = static_cast<std::uint16_t>(count);
    ReadVoid3ds(items.count * size, items.items);
}

void ReadBlob(blobdata3ds& blob, std::uint32_t size) {
    blob.bytes = Allocate3ds<std::uint8_t>(size);
    if (!blob.bytes)
        return;
    blob.size = size;
    ReadVoid3ds(size, blob.bytes);
}

void ReadTrack(const chunk3ds* chunk, Track& track, const field3ds& field) {
    ReadTrackHeader3ds(&track.header);
    // The count is taken out of the header and put back only when the arrays are there: writing,
    // copying and releasing never meet keys that were not allocated.
    const std::uint32_t count = std::exchange(track.header.keycount, 0);
    const bool isMorph = field.kind == MorphTrack3ds;

    // The shortest key has a time, flags, and a value: the shortest name is its end.
    if (!CanHold(chunk, count, LongSize3ds + ShortSize3ds + (isMorph ? 1 : field.size)))
        return;
    track.keys = Allocate3ds<keyheader3ds>(count);
    track.values = Allocate3ds<char>(std::size_t(count) * field.size);
    // Without keys, null arrays are no failure, and neither are missing values where the field has
    // size 0.
    if (count > 0 && (!track.keys || (field.size > 0 && !track.values)))
        return;
    track.header.keycount = count;

    for (std::uint32_t i = 0; i < count && !HasFailed3ds(); ++i) {
        ReadKeyHeader3ds(&track.keys[i]);
        char* value = track.values + std::size_t(i) * field.size;
        // In a morph track the size is that of the slot in memory. In the file a name takes only
        // its own length, so it is read as a string.
        if (isMorph)
            ReadString3ds(value, field.size);
        else if (field.size > 0)
            ReadVoid3ds(field.size, value);
    }
}

void ReadField(const chunk3ds* chunk, void* record, const field3ds& field) {
    switch (field.kind) {
    case Bytes3ds:
        return ReadVoid3ds(field.size, &At<char>(record, field));
    case Text3ds:
        // A size of 0 sets no limit of its own: the text may then be as long as the payload.
        return ReadAndAllocString3ds(&At<char*>(record, field),
                                     field.size > 0 ? field.size : GetPayload(chunk));
    case FixedText3ds:
        return ReadAndAllocFixedString3ds(&At<char*>(record, field), field.size);
    case Items3ds:
        return ReadItems(chunk, At<Items>(record, field), ReadUShort3ds(), field.size);
    case ItemsToEnd3ds:
        // The file has no count here, so it follows from the size: a payload of 50 bytes with
        // items of 12 gives 4 items and leaves 2 bytes unread. The cap is what the 16-bit count
        // can hold.
        return ReadItems(chunk, At<Items>(record, field),
                         std::min<std::uint32_t>(GetPayload(chunk) / field.size, UINT16_MAX), field.size);
    case Blob3ds:
        // The blob takes the whole payload, which suits a layout that has no other field.
        return ReadBlob(At<blobdata3ds>(record, field), GetPayload(chunk));
    case Track3ds:
    case MorphTrack3ds:
        return ReadTrack(chunk, At<Track>(record, field), field);
    case NoField3ds:
        return;
    }
}

void WriteTrack(const Track& track, const field3ds& field) {
    WriteTrackHeader3ds(&track.header);
    for (std::uint32_t i = 0; i < track.header.keycount && !HasFailed3ds(); ++i) {
        WriteKeyHeader3ds(&track.keys[i]);
        const char* value = track.values + std::size_t(i) * field.size;
        if (field.kind == MorphTrack3ds)
            WriteString3ds(value);
        else if (field.size > 0)
            WriteVoid3ds(field.size, value);
    }
}

void WriteItems(const Items& items, const field3ds& field) {
    // Items that run to the end of the chunk get no count in the file; ReadField derives it from
    // the chunk's size.
    if (field.kind == Items3ds)
        WriteUShort3ds(items.count);
    if (items.count > 0)
        WriteVoid3ds(items.count * field.size, items.items);
}

void WriteField(void* record, const field3ds& field) {
    const auto getText = [&] {
        const char* text = At<char*>(record, field);
        // A missing text is written as an empty one, so that the fields behind it are still found
        // in their place.
        return text ? text : "";
    };

    switch (field.kind) {
    case Bytes3ds:
        return WriteVoid3ds(field.size, &At<char>(record, field));
    case Text3ds:
        return WriteString3ds(getText());
    case FixedText3ds:
        return WriteFixedString3ds(getText(), field.size + 1);
    case Items3ds:
    case ItemsToEnd3ds:
        return WriteItems(At<Items>(record, field), field);
    case Blob3ds:
        return WriteVoid3ds(At<blobdata3ds>(record, field).size, At<blobdata3ds>(record, field).bytes);
    case Track3ds:
    case MorphTrack3ds:
        return WriteTrack(At<Track>(record, field), field);
    case NoField3ds:
        return;
    }
}

// The record is a copy byte for byte: what it shares with its source becomes its own.
void OwnField(void* record, const field3ds& field) {
    switch (field.kind) {
    case Text3ds:
    case FixedText3ds: {
        // The pointer still belongs to the source. It is cleared first, so that SetText3ds doesn't
        // find it in the target as an old text.
        const char* shared = std::exchange(At<char*>(record, field), nullptr);
        return SetText3ds(At<char*>(record, field), shared);
    }
    case Items3ds:
    case ItemsToEnd3ds: {
        auto& items = At<Items>(record, field);
        // Items are handled as chars, so the length is in bytes: 5 items of 12 bytes copy 60. The
        // old array stays with the source, and a copy that fails leaves the count 0.
        items.items = CopyItems3ds(items.items, std::size_t(items.count) * field.size);
        items.count = items.items ? items.count : 0;
        return;
    }
    case Blob3ds: {
        auto& blob = At<blobdata3ds>(record, field);
        blob.bytes = CopyItems3ds(blob.bytes, blob.size);
        blob.size = blob.bytes ? blob.size : 0;
        return;
    }
    case Track3ds:
    case MorphTrack3ds: {
        auto& track = At<Track>(record, field);
        track.keys = CopyItems3ds(track.keys, track.header.keycount);
        track.values = CopyItems3ds(track.values, std::size_t(track.header.keycount) * field.size);
        // One array may exist without the other. The count 0 keeps it from being used, and
        // FreeField still releases it, since it goes by the pointers and not by the count.
        if (!track.keys || (field.size > 0 && !track.values))
            track.header.keycount = 0;
        return;
    }
    case Bytes3ds:
    case NoField3ds:
        return;
    }
}

// Releases what the field points to and leaves the pointers as they are, so the record must go
// right after.
void FreeField(void* record, const field3ds& field) {
    switch (field.kind) {
    case Text3ds:
    case FixedText3ds:
        return sm_free(At<char*>(record, field));
    case Items3ds:
    case ItemsToEnd3ds:
        return sm_free(At<Items>(record, field).items);
    case Blob3ds:
        return sm_free(At<blobdata3ds>(record, field).bytes);
    case Track3ds:
    case MorphTrack3ds:
        sm_free(At<Track>(record, field).keys);
        return sm_free(At<Track>(record, field).values);
    case Bytes3ds:
    case NoField3ds:
        return;
    }
}

// Passes over a field in the file that children may follow.
void SkipField(const chunk3ds* chunk, const field3ds& field) {
    switch (field.kind) {
    case Bytes3ds:
        return SkipVoid3ds(field.size);
    case Text3ds: {
        char* text = nullptr;
        // The length of a text is known only by reading it, so it is read and dropped to get
        // behind it.
        ReadAndAllocString3ds(&text, field.size);
        return sm_free(text);
    }
    case Items3ds: {
        const std::uint32_t count = ReadUShort3ds();
        if (CanHold(chunk, count, field.size))
            SkipVoid3ds(count * field.size);
        return;
    }
    default:
        // The bytes of an entry of extended data are its children as well.
        return;
    }
}

} // namespace

void* InitChunkData3ds(chunk3ds* chunk) {
    if (!chunk) {
        PushErrList3ds(ERR_INVALID_ARG);
        return nullptr;
    }
    const AllocationTag tag(chunk);
    const layout3ds& layout = GetLayout(chunk);
    if (!chunk->data)
        chunk->data = Allocate3ds<char>(layout.israw ? GetPayload(chunk) : layout.recordsize);
    return chunk->data;
}

// Data already in memory are answered as they are, so changes are not overwritten. When a field
// fails, the rest is left unread, but the record stays and is answered: the caller learns of it
// through HasFailed3ds.
void* ReadChunkData3ds(chunk3ds* chunk) {
    // The name of a node's parent exists in memory only.
    if (!chunk || chunk->data || !IsValidFileIndex3ds(chunk->readslot) || chunk->tag == PARENT_NAME)
        return chunk ? chunk->data : nullptr;

    const ErrorPlace3ds place(chunk);
    const AllocationTag tag(chunk);
    if (!InitChunkData3ds(chunk))
        return nullptr;

    SetContextByIndex3ds(chunk->readslot);
    if (FileSeek3ds(std::int64_t(chunk->position) + HeaderSize3ds) != 0)
        PushErrList3ds(ERR_READING_FILE);
    if (GetLayout(chunk).israw)
        ReadVoid3ds(GetPayload(chunk), chunk->data);
    ForEachField(chunk, [&](const field3ds& field) {
        if (!HasFailed3ds())
            ReadField(chunk, chunk->data, field);
    });
    return chunk->data;
}

void* EditChunkData3ds(chunk3ds* chunk) {
    void* data = ReadChunkData3ds(chunk);
    // Without a valid readslot, FreeFileChunkData3ds keeps the record, which is now the only copy.
    // When there are no data the slot stays, and a later call can try again.
    if (data)
        chunk->readslot = InvalidFileContext3ds;
    return data;
}

void WriteChunkData3ds(chunk3ds* chunk) {
    // Data that were not read yet count as none here: the caller has to read them first. Nor is
    // there a seek, so the file must already stand behind the chunk's head.
    if (!chunk || !chunk->data || chunk->tag == NULL_CHUNK || chunk->tag == PARENT_NAME)
        return;

    SetContextByIndex3ds(chunk->writeslot);
    if (GetLayout(chunk).israw)
        WriteVoid3ds(GetPayload(chunk), chunk->data);
    ForEachField(chunk, [&](const field3ds& field) {
        if (!HasFailed3ds())
            WriteField(chunk->data, field);
    });
}

// Only the record is copied. The target must already have the source's tag and size, since its
// data are later written and released by its own.
void CopyChunkData3ds(const chunk3ds* source, chunk3ds* target) {
    if (!source || !target || !source->data || target->data)
        return;

    const AllocationTag tag(source);
    const layout3ds& layout = GetLayout(source);
    target->data = CopyItems3ds(static_cast<const char*>(source->data),
                                layout.israw ? GetPayload(source) : layout.recordsize);
    if (target->data)
        ForEachField(source, [&](const field3ds& field) { OwnField(target->data, field); });
}

void FreeChunkData3ds(chunk3ds* chunk) {
    if (!chunk || !chunk->data)
        return;
    ForEachField(chunk, [&](const field3ds& field) { FreeField(chunk->data, field); });
    // The fields go first, because their pointers lie in the record.
    sm_free(std::exchange(chunk->data, nullptr));
}

void FreeFileChunkData3ds(chunk3ds* chunk) {
    if (chunk && IsValidFileIndex3ds(chunk->readslot))
        FreeChunkData3ds(chunk);
}

void SeekChild3ds(chunk3ds* chunk) {
    // Without children the rest of the chunk is passed over in one step, whatever its fields are.
    if (!GetChunkType3ds(chunk->tag).haschildren)
        return SkipVoid3ds(GetRemaining(chunk));
    ForEachField(chunk, [&](const field3ds& field) {
        if (!HasFailed3ds())
            SkipField(chunk, field);
    });
}
