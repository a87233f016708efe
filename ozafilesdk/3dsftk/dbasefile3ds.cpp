#include "ozafilesdk/3dsftk/dbase3ds.h"
#include "ozafilesdk/3dsftk/kfnodes3ds.h"

// How trees of chunks come from files and go into them.

namespace {

// The format itself needs eight levels.
constexpr int kDeepest = 100;

std::int64_t GetEnd(const chunk3ds* chunk) { return std::int64_t(chunk->position) + chunk->size; }

// The chunk whose head comes next in the current file; null when there is none. It is the caller's.
chunk3ds* ReadHead() {
    const std::int64_t position = GetFilePosition3ds();
    chunk3ds* chunk = nullptr;
    if (position > UINT32_MAX)
        PushErrList3ds(ERR_INVALID_CHUNK);
    else
        InitChunk3ds(&chunk);
    if (!chunk)
        return nullptr;
    chunk->position = static_cast<std::uint32_t>(position);
    chunk->readslot = GetContextIndex3ds();
    ReadHeader3ds(chunk, &chunk->size);
    if (GetFilePosition3ds() != position + HeaderSize3ds)
        ReleaseChunk3ds(&chunk);
    return chunk;
}

bool CheckSize(const chunk3ds* chunk) {
    const ErrorPlace3ds place(chunk);
    if (chunk->size < HeaderSize3ds)
        PushErrList3ds(ERR_INVALID_CHUNK);
    else if (GetEnd(chunk) > GetFileLength3ds())
        PushErrList3ds(ERR_READING_FILE);
    else
        return true;
    return false;
}

bool CheckDepth(int depth) {
    if (depth <= kDeepest)
        return true;
    PushErrList3ds(ERR_INVALID_CHUNK);
    return false;
}

// An entry of extended data holds what its program likes. What looks like chunks is read as such; the entry
// is over where it no longer does.
void ReadXDataChildren(chunk3ds* entry, int depth) {
    const ErrorPlace3ds place(entry);
    if (!CheckDepth(depth))
        return;
    SetContextByIndex3ds(entry->readslot);
    SeekChild3ds(entry);

    const std::int64_t end = GetEnd(entry);
    while (!HasFailed3ds() && GetFilePosition3ds() + HeaderSize3ds <= end) {
        chunk3ds* child = ReadHead();
        if (!child)
            break;
        const bool isXData = child->tag >= XDATA_APPNAME && child->tag <= XDATA_RFU1;
        const bool fits = isXData && GetEnd(child) <= end;
        if (fits && CheckSize(child)) {
            AddChild3ds(entry, child);
            ReadXDataChildren(child, depth + 1);
            continue;
        }
        ReleaseChunk3ds(&child);
        if (!isXData)
            break;
    }
    if (HasFailed3ds())
        PushErrList3ds(ERR_READING_DATABASE);
    else
        FileSeek3ds(end);
}

// A child may reach past its parent, whose length is then wrong: reading goes on where the child ends.
void ReadChildren(chunk3ds* chunk, int depth) {
    const ErrorPlace3ds place(chunk);
    if (!CheckDepth(depth))
        return;
    SetContextByIndex3ds(chunk->readslot);
    SeekChild3ds(chunk);

    while (!HasFailed3ds() && GetFilePosition3ds() < GetEnd(chunk)) {
        chunk3ds* child = ReadHead();
        if (child && !CheckSize(child))
            ReleaseChunk3ds(&child);
        if (!child)
            break;
        AddChild3ds(chunk, child);
        if (child->tag == XDATA_ENTRY)
            ReadXDataChildren(child, depth + 1);
        else
            ReadChildren(child, depth + 1);
    }
    if (HasFailed3ds())
        PushErrList3ds(ERR_READING_DATABASE);
}

int GetDepth(const chunk3ds* chunk) {
    int depth = 0;
    for (; chunk && chunk->parent; chunk = chunk->parent)
        ++depth;
    return depth;
}

// An entry of extended data that was read holds its children among its bytes.
bool HoldsItsChildren(const chunk3ds* chunk) {
    return chunk->tag == XDATA_ENTRY && chunk->data && static_cast<blobdata3ds*>(chunk->data)->size > 0;
}

// The length of a chunk is known once all of it is written.
void FinishChunk(chunk3ds* chunk, std::int64_t start) {
    const std::int64_t end = GetFilePosition3ds();
    if (end > UINT32_MAX || end < start) {
        PushErrList3ds(ERR_WRITING_FILE);
        return;
    }
    if (end - start != chunk->size) {
        chunk->size = static_cast<std::uint32_t>(end - start);
        FinishHeader3ds(static_cast<std::uint32_t>(start), static_cast<std::uint32_t>(end));
    }
}

} // namespace

void CreateDatabase3ds(file3ds* file, database3ds* db) {
    if (!file || !db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!(file->mode & ReadMode3ds))
        return;

    EmptyDatabase3ds(db);
    SetContext3ds(file);
    FileSeek3ds(0);
    db->topchunk = ReadHead();
    if (db->topchunk && GetDatabaseType3ds(db) != UnknownDb3ds) {
        if (CheckSize(db->topchunk))
            ReadChildren3ds(db->topchunk);
        if (!HasFailed3ds())
            AssignParentNames(db);
    }
    if (HasFailed3ds())
        PushErrList3ds(ERR_CREATING_DATABASE);
}

void WriteDatabase3ds(file3ds* file, database3ds* db) {
    if (!file || !db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    PutDatabaseRelease3ds(db, ReleaseThree3ds);
    if (file->mode != WriteMode3ds)
        return;

    if (!HasFailed3ds())
        ComputeNodeIds(db);
    if (!HasFailed3ds()) {
        SetContext3ds(file);
        FileSeek3ds(0);
        WriteChunk3ds(db->topchunk, file->slot);
    }
    if (HasFailed3ds())
        PushErrList3ds(ERR_WRITING_DATABASE);
}

void ReadChildren3ds(chunk3ds* chunk) {
    if (chunk)
        ReadChildren(chunk, GetDepth(chunk));
    else
        PushErrList3ds(ERR_INVALID_ARG);
}

void ReadXDataEntryChildren3ds(chunk3ds* entry) {
    if (entry)
        ReadXDataChildren(entry, GetDepth(entry));
    else
        PushErrList3ds(ERR_INVALID_ARG);
}

void WriteChunk3ds(chunk3ds* chunk, std::uint8_t slot) {
    if (!chunk) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (chunk->tag == NULL_CHUNK || chunk->tag == PARENT_NAME)
        return;

    // Its data may have to come from another file first.
    ReadChunkData3ds(chunk);
    chunk->writeslot = slot;
    SetContextByIndex3ds(slot);
    const std::int64_t start = GetFilePosition3ds();

    if (!HasFailed3ds())
        WriteHeader3ds(static_cast<std::uint16_t>(chunk->tag), chunk->size);
    if (!HasFailed3ds())
        WriteChunkData3ds(chunk);
    if (!HoldsItsChildren(chunk))
        for (chunk3ds* child = chunk->children; child && !HasFailed3ds(); child = child->sibling)
            WriteChunk3ds(child, slot);
    if (HasFailed3ds())
        return;

    SetContextByIndex3ds(slot);
    FinishChunk(chunk, start);
    if (!HasFailed3ds())
        FreeFileChunkData3ds(chunk);
}
