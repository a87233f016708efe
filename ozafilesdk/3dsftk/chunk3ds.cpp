/*
 * Builds, searches, copies and releases the tree of chunks, which hangs together by parent,
 * children and sibling. Ordered adding keeps children by falling GetChunkValue3ds, and new ones go
 * behind those of equal rank. To avoid walking long lists, a parent may remember its last child
 * and, in lastofrank, the place for each rank; LinkBehind keeps both up to date, and ForgetOrder
 * drops them before children are freed. A chunk with a valid readslot has its data in a file,
 * which decides whether copying moves or duplicates what is loaded.
 */
#include "ozafilesdk/3dsftk/chunk3ds.h"

#include <utility>

namespace {

// Ranks from GetChunkValue3ds index arrays of this length, so they have to lie between 0 and 35.
constexpr int kRankCount = 36;

// From so many children on, a list remembers where new ones go.
constexpr int kLongList = 16;

// Entry r becomes the last child of the leading run in which no rank is below r. With ranks 20,
// 20, 5, entries 0 to 5 are the third child, 6 to 20 the second, and 21 to 35 null, which means
// the front. Without memory nothing is lost: lastofrank stays null and FindPlace goes on walking.
void IndexRanks(chunk3ds* parent) {
    auto** lastofrank = static_cast<chunk3ds**>(sm_calloc(__FILE__, __LINE__, kRankCount, sizeof(chunk3ds*)));
    if (!lastofrank)
        return;

    int lowest = kRankCount - 1;
    for (chunk3ds* child = parent->children; child; child = child->sibling) {
        // The lowest rank so far, not the child's own: a child of rank 20 behind one of rank 5
        // doesn't extend the run for rank 10.
        lowest = std::min(lowest, GetChunkValue3ds(child->tag));
        std::fill(lastofrank, lastofrank + lowest + 1, child);
    }
    parent->lastofrank = lastofrank;
}

// The last of the first children that are of no lower rank; null when a new one goes to the front.
chunk3ds* FindPlace(chunk3ds* parent, int rank) {
    if (parent->lastofrank)
        return parent->lastofrank[rank];

    chunk3ds* place = nullptr;
    int passed = 0;
    for (chunk3ds* child = parent->children; child && GetChunkValue3ds(child->tag) >= rank;
         child = child->sibling) {
        place = child;
        ++passed;
    }
    // The place just found still holds for this call. The index serves the next ones, after
    // LinkBehind has added the new child to it.
    if (passed > kLongList)
        IndexRanks(parent);
    return place;
}

// The remembered child is null for an empty list and after ForgetOrder; then one walk finds it
// again.
chunk3ds* FindLastChild(chunk3ds* parent) {
    if (!parent->lastchild)
        for (chunk3ds* child = parent->children; child; child = child->sibling)
            parent->lastchild = child;
    return parent->lastchild;
}

// Puts a child behind another one, to the front without one. What comes behind is the end, or of lower rank.
void LinkBehind(chunk3ds* parent, chunk3ds* previous, chunk3ds* child) {
    // A reference to the link itself, so the front and the middle of the list are handled alike.
    chunk3ds*& link = previous ? previous->sibling : parent->children;
    child->sibling = std::exchange(link, child);
    child->parent = parent;
    if (!child->sibling)
        parent->lastchild = child;

    if (parent->lastofrank)
        std::replace(parent->lastofrank, parent->lastofrank + GetChunkValue3ds(child->tag) + 1, previous,
                     child);
}

void ForgetOrder(chunk3ds* parent) {
    parent->lastchild = nullptr;
    sm_free(std::exchange(parent->lastofrank, nullptr));
}

// The next chunk of the tree below top, in the order of the file.
chunk3ds* GetNext(chunk3ds* chunk, const chunk3ds* top) {
    if (chunk->children)
        return chunk->children;
    // Climbs until there is a sibling, but not beyond top, whose own siblings don't belong to the
    // walk. Top has to be the chunk itself or one above it.
    while (chunk != top && !chunk->sibling)
        chunk = chunk->parent;
    return chunk == top ? nullptr : chunk->sibling;
}

} // namespace

void InitChunk3ds(chunk3ds** out) { InitChunkAs3ds(out, NULL_CHUNK); }

void InitChunkAs3ds(chunk3ds** out, std::uint32_t tag) {
    if (!out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    *out = Allocate3ds<chunk3ds>(1);
    if (*out) {
        (*out)->tag = tag;
        (*out)->readslot = (*out)->writeslot = InvalidFileContext3ds;
    }
}

void* InitChunkAndData3ds(chunk3ds** out, std::uint32_t tag) {
    InitChunkAs3ds(out, tag);
    return out && *out ? InitChunkData3ds(*out) : nullptr;
}

// Looks at top itself too, then at everything below it; the first match in the order of the file
// wins.
void FindChunk3ds(chunk3ds* top, std::uint32_t tag, chunk3ds** out) {
    if (!out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    chunk3ds* chunk = top;
    while (chunk && chunk->tag != tag)
        chunk = GetNext(chunk, top);
    *out = chunk;
}

// Looks at first and the siblings behind it, not below them. To go on after a match, pass its
// sibling.
void FindNextChunk3ds(chunk3ds* first, std::uint32_t tag, chunk3ds** out) {
    if (!out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    while (first && first->tag != tag)
        first = first->sibling;
    *out = first;
}

chunk3ds* FindChild3ds(chunk3ds* parent, std::uint32_t tag) {
    chunk3ds* child = nullptr;
    FindNextChunk3ds(parent ? parent->children : nullptr, tag, &child);
    return child;
}

chunk3ds* FindBelow3ds(chunk3ds* top, std::uint32_t tag) {
    chunk3ds* chunk = nullptr;
    FindChunk3ds(top, tag, &chunk);
    return chunk;
}

void AddChild3ds(chunk3ds* parent, chunk3ds* child) {
    if (parent && child)
        LinkBehind(parent, FindLastChild(parent), child);
    else
        PushErrList3ds(ERR_INVALID_ARG);
}

void AddChildOrdered3ds(chunk3ds* parent, chunk3ds* child) {
    if (parent && child)
        LinkBehind(parent, FindPlace(parent, GetChunkValue3ds(child->tag)), child);
    else
        PushErrList3ds(ERR_INVALID_ARG);
}

void ReplaceOrAddChild3ds(chunk3ds* parent, std::uint32_t tag, chunk3ds** out) {
    if (!parent || !out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    *out = FindChild3ds(parent, tag);
    if (*out) {
        // The chunk keeps its place in the list, and pointers to it stay valid. Emptying it also
        // clears the tag, which is therefore set again. Old or new, the chunk comes back without
        // data.
        DeleteChunk3ds(*out);
        (*out)->tag = tag;
        return;
    }
    InitChunkAs3ds(out, tag);
    if (*out)
        AddChildOrdered3ds(parent, *out);
}

void CopyChunk3ds(chunk3ds* source, chunk3ds** out) {
    if (!source || !out) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    InitChunkAs3ds(out, source->tag);
    chunk3ds* copy = *out;
    if (!copy)
        return;
    copy->size = source->size;
    copy->position = source->position;
    copy->readslot = source->readslot;
    copy->writeslot = source->writeslot;

    // A source that is in a file can be read from there again, so its loaded data moves to the
    // copy, and the source is left without. Data that exists just in memory is duplicated.
    if (IsValidFileIndex3ds(source->readslot))
        copy->data = std::exchange(source->data, nullptr);
    else
        CopyChunkData3ds(source, copy);

    // After an error the copy made so far is still handed out, without the remaining children.
    for (chunk3ds* child = source->children; child && !HasFailed3ds(); child = child->sibling) {
        chunk3ds* childcopy = nullptr;
        CopyChunk3ds(child, &childcopy);
        if (childcopy)
            AddChild3ds(copy, childcopy);
    }
}

// The copy is made first, so the replaced chunk is still whole when there is no copy. It then
// stays in the list as an empty NULL_CHUNK, and the copy goes where its rank belongs.
chunk3ds* CopyChild3ds(chunk3ds* parent, chunk3ds* replaced, chunk3ds* source) {
    chunk3ds* copy = nullptr;
    CopyChunk3ds(source, &copy);
    if (!copy)
        return nullptr;
    if (replaced)
        DeleteChunk3ds(replaced);
    AddChildOrdered3ds(parent, copy);
    return copy;
}

// The copy is not linked to a parent. Null means that there is no section, or that it could not be
// copied.
chunk3ds* CopyXData3ds(chunk3ds* chunk) {
    chunk3ds* copy = nullptr;
    if (chunk3ds* section = FindBelow3ds(chunk, XDATA_SECTION))
        CopyChunk3ds(section, &copy);
    return copy;
}

// Releases the chunk, what is below it, and also the siblings behind it. The pointer passed is set
// to null, so it should be the link that holds the chunk, such as &parent->children.
void ReleaseChunk3ds(chunk3ds** chunk) {
    if (!chunk || !*chunk)
        return;
    // The parent's remembered places may point at chunks that are about to go. In the call for the
    // children below, this also releases the lastofrank of the chunk that is freed next.
    if (chunk3ds* parent = (*chunk)->parent)
        ForgetOrder(parent);

    for (chunk3ds* next = std::exchange(*chunk, nullptr); next;) {
        chunk3ds* released = std::exchange(next, next->sibling);
        ReleaseChunk3ds(&released->children);
        FreeChunkData3ds(released);
        sm_free(released);
    }
}

void ReleaseSiblingChunk3ds(chunk3ds** chunk) { ReleaseChunk3ds(chunk); }

// The chunk itself stays linked and allocated, so callers can keep the pointer and give it a new
// tag.
void DeleteChunk3ds(chunk3ds* chunk) {
    if (!chunk) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    ReleaseChunk3ds(&chunk->children);
    FreeChunkData3ds(chunk);
    chunk->tag = NULL_CHUNK;
    chunk->size = chunk->position = 0;
    chunk->readslot = chunk->writeslot = InvalidFileContext3ds;
}

void DisconnectChunk3ds(chunk3ds* chunk) {
    for (chunk3ds* next = chunk; next; next = GetNext(next, chunk)) {
        // The data has to be loaded before the slots are cleared, as they lead to the file. After
        // a failure, the chunks already passed are disconnected and the others are not.
        ReadChunkData3ds(next);
        if (HasFailed3ds())
            return;
        next->readslot = next->writeslot = InvalidFileContext3ds;
    }
}

std::uint32_t CheckChunk3ds(chunk3ds* chunk) {
    if (!chunk || !IsValidFileIndex3ds(chunk->readslot)) {
        PushErrList3ds(ERR_INVALID_ARG);
        return 0;
    }
    const ErrorPlace3ds place(chunk);
    SetContextByIndex3ds(chunk->readslot);
    FileSeek3ds(chunk->position);

    std::uint32_t sum = 0;
    // The size comes from the chunk and may be larger than the file, so it is cut to what is left.
    // A position beyond the end gives a negative size and a sum of 0.
    const std::int64_t size = std::min<std::int64_t>(chunk->size, GetFileLength3ds() - chunk->position);
    // Adds the bytes as 16-bit little-endian words: 1, 2, 3 give 0x201 + 0x3 = 0x204. An odd last
    // byte counts as a low one, and the sum wraps at 32 bits.
    for (std::int64_t i = 0; i < size; ++i)
        sum += std::uint32_t(ReadUByte3ds()) << (i % 2 * 8);
    return sum;
}

// The text still belongs to the chunk and lasts as long as its data. The result is not null, even
// without a record.
const char* GetText3ds(chunk3ds* chunk) {
    const auto* record = GetRecord3ds<textdata3ds>(chunk);
    return record && record->text ? record->text : "";
}

chunk3ds* AddChunk3ds(chunk3ds* parent, std::uint32_t tag) {
    chunk3ds* chunk = nullptr;
    // A missing parent is passed on as null without a further error, so calls can be chained after
    // one that failed.
    if (!parent)
        return nullptr;
    InitChunkAndData3ds(&chunk, tag);
    if (chunk)
        AddChildOrdered3ds(parent, chunk);
    return chunk;
}

chunk3ds* AddText3ds(chunk3ds* parent, std::uint32_t tag, const char* text) {
    chunk3ds* chunk = AddChunk3ds(parent, tag);
    if (chunk && chunk->data)
        SetText3ds(static_cast<textdata3ds*>(chunk->data)->text, text);
    return chunk;
}

chunk3ds* AddBlob3ds(chunk3ds* parent, std::uint32_t tag, const std::uint8_t* bytes, std::uint32_t size) {
    chunk3ds* chunk = AddChunk3ds(parent, tag);
    if (chunk && chunk->data) {
        std::uint8_t* copy = CopyItems3ds(bytes, size);
        *static_cast<blobdata3ds*>(chunk->data) = {copy ? size : 0, copy};
    }
    return chunk;
}
