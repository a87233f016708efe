#pragma once

#include "ozafilesdk/3dsftk/3dsprim.h"
#include "ozafilesdk/3dsftk/chunkdata3ds.h"
#include "ozafilesdk/3dsftk/chunktags3ds.h"

#include <algorithm>
#include <cstring>

/// A chunk in memory: the node of a tree that mirrors the one in the file.
///
/// A chunk owns its data and its children. Data that come from a file are read when they are first asked for,
/// and may be dropped and read again while that file is open; those made in memory are the only copy.
struct chunk3ds {
    std::uint32_t tag;
    std::uint32_t size;     ///< in the file, with its head and all that follows; 0 until it is written
    std::uint32_t position; ///< of its head in the file it was read from
    void* data;             ///< its record, see chunkdata3ds.h; null when it has none, or it was not read yet
    chunk3ds* sibling;
    chunk3ds* children;
    std::uint8_t readslot;  ///< the open file it comes from; InvalidFileContext3ds: made in memory
    std::uint8_t writeslot; ///< the open file it goes to

    chunk3ds* parent;
    chunk3ds* lastchild;   ///< null when it is not known
    chunk3ds** lastofrank; ///< for long lists: behind which child one of each rank goes
};

/// New chunks, not linked anywhere; null without memory. The third also gives it its record, to be filled,
/// and answers it; that is null for a chunk that only has children.
void InitChunk3ds(chunk3ds** out);
void InitChunkAs3ds(chunk3ds** out, std::uint32_t tag);
void* InitChunkAndData3ds(chunk3ds** out, std::uint32_t tag);

/// The first chunk of that tag, null when there is none: at or below top, in the order of the file, or from
/// first on along its siblings.
void FindChunk3ds(chunk3ds* top, std::uint32_t tag, chunk3ds** out);
void FindNextChunk3ds(chunk3ds* first, std::uint32_t tag, chunk3ds** out);

/// The same as answers; among the direct children of a chunk, and below it.
chunk3ds* FindChild3ds(chunk3ds* parent, std::uint32_t tag);
chunk3ds* FindBelow3ds(chunk3ds* top, std::uint32_t tag);

/// Children go to the end, or where the format expects them: behind the first children that are of no lower
/// rank.
void AddChild3ds(chunk3ds* parent, chunk3ds* child);
void AddChildOrdered3ds(chunk3ds* parent, chunk3ds* child);

/// Answers an empty child of that tag: the one that is there, emptied in its place, or a new one.
void ReplaceOrAddChild3ds(chunk3ds* parent, std::uint32_t tag, chunk3ds** out);

/// The chunk and all below it. Data that can be read again move to the copy, which needs their file as well.
void CopyChunk3ds(chunk3ds* source, chunk3ds** out);

/// Adds a copy where the format expects it, and empties the child that it replaces, if any. Answers the copy.
chunk3ds* CopyChild3ds(chunk3ds* parent, chunk3ds* replaced, chunk3ds* source);

/// A copy of the first section of extended data at or below the chunk; null when there is none.
chunk3ds* CopyXData3ds(chunk3ds* chunk);

/// Releases the chunk, all below it and all siblings that follow it, and clears the pointer: that of a parent
/// to its first child, or that to a chunk that stands alone.
void ReleaseChunk3ds(chunk3ds** chunk);
void ReleaseSiblingChunk3ds(chunk3ds** chunk);

/// Empties a chunk, which stays in its place but in no file: this is how everything here is deleted.
void DeleteChunk3ds(chunk3ds* chunk);

/// Reads all data at and below the chunk: from then on it needs no open file.
void DisconnectChunk3ds(chunk3ds* chunk);

/// The sum of the chunk's bytes in its file, taken two by two.
std::uint32_t CheckChunk3ds(chunk3ds* chunk);

/// Gives a chunk without data the empty record of its tag.
void* InitChunkData3ds(chunk3ds* chunk);

/// The chunk's record, from its file when need be.
void* ReadChunkData3ds(chunk3ds* chunk);

/// The same, to be changed: the file can't replace it any more.
void* EditChunkData3ds(chunk3ds* chunk);

/// Writes the record, without the chunk's head, to the file of its writeslot.
void WriteChunkData3ds(chunk3ds* chunk);

/// Gives the target, which has no data, the same record anew.
void CopyChunkData3ds(const chunk3ds* source, chunk3ds* target);

/// The second one keeps data that no open file has.
void FreeChunkData3ds(chunk3ds* chunk);
void FreeFileChunkData3ds(chunk3ds* chunk);

/// With the file just behind the chunk's head, goes to its first child, or to its end where it has none.
void SeekChild3ds(chunk3ds* chunk);

/// The record of a chunk, and of a direct child; null when there is none.
template <typename Record> Record* GetRecord3ds(chunk3ds* chunk) {
    return static_cast<Record*>(ReadChunkData3ds(chunk));
}
template <typename Record> Record* GetChildRecord3ds(chunk3ds* parent, std::uint32_t tag) {
    return GetRecord3ds<Record>(FindChild3ds(parent, tag));
}

/// What the text of a chunk says; empty when it says nothing.
const char* GetText3ds(chunk3ds* chunk);

/// Puts a text into a slot of fixed size; what does not fit is cut.
template <std::size_t Size> void SetName3ds(char (&slot)[Size], const char* name) {
    const std::size_t length = strnlen(name, Size - 1);
    std::copy_n(name, length, slot);
    std::fill(slot + length, slot + Size, '\0');
}

/// Adds a child where the format expects it. These do nothing below a parent that is null, so that a failed
/// one needs no test in between; what they answer is null when memory runs out.
chunk3ds* AddChunk3ds(chunk3ds* parent, std::uint32_t tag);
chunk3ds* AddText3ds(chunk3ds* parent, std::uint32_t tag, const char* text);
chunk3ds* AddBlob3ds(chunk3ds* parent, std::uint32_t tag, const std::uint8_t* bytes, std::uint32_t size);

template <typename Record> chunk3ds* AddRecord3ds(chunk3ds* parent, std::uint32_t tag, const Record& record) {
    chunk3ds* chunk = AddChunk3ds(parent, tag);
    if (chunk && chunk->data)
        *static_cast<Record*>(chunk->data) = record;
    return chunk;
}

/// The same for the one child of that tag, which is emptied when it is there.
template <typename Record> chunk3ds* PutRecord3ds(chunk3ds* parent, std::uint32_t tag, const Record& record) {
    chunk3ds* chunk = nullptr;
    ReplaceOrAddChild3ds(parent, tag, &chunk);
    if (chunk && InitChunkData3ds(chunk))
        *static_cast<Record*>(chunk->data) = record;
    return chunk;
}

/// A new array with the same items; null when there are none.
template <typename Item> Item* CopyItems3ds(const Item* items, std::size_t count) {
    Item* copy = items ? Allocate3ds<Item>(count) : nullptr;
    if (copy)
        std::copy_n(items, count, copy);
    return copy;
}

/// The items are copied. Without any, the chunk holds the count 0.
template <typename Item>
chunk3ds* AddItems3ds(chunk3ds* parent, std::uint32_t tag, const Item* items, std::uint16_t count) {
    chunk3ds* chunk = AddChunk3ds(parent, tag);
    if (chunk && chunk->data) {
        Item* copy = CopyItems3ds(items, count);
        *static_cast<itemdata3ds<Item>*>(chunk->data) = {copy ? count : std::uint16_t(0), copy};
    }
    return chunk;
}
