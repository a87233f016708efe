/*
 * Keeps lists of names, and lists of chunks with an index beside them. AddToChunkList3ds enters a
 * chunk in the array and under its tag and name in the index, where FindInChunkList3ds looks it
 * up. Counting, getting and listing by filter share one cached result, which is built anew when
 * another filter or kind is asked for. Adding drops that cache; after other changes to the listed
 * chunks ForgetChunkFilter3ds has to be called. Both kinds of list release their slots up to the
 * capacity, so slots not yet used must be empty.
 */
#include "ozafilesdk/3dsftk/chunklist3ds.h"

#include "kbaselib/knamemap.h"
#include "kbaselib/knumbertext.h"
#include "kbaselib/kstring.h"

#include <utility>

using namespace ozaplugins_200602_KBaselib;

// The result in filtered counts only while filter is set, and for that filter and kind alone. It
// holds places in the list's array, not pointers, so it doesn't depend on where the array lies.
struct chunkindex3ds {
    K_SDK_ALLOCATED

    KNameMap<chunk3ds> byname{true};

    // The places of the entries of the kind that was asked for last.
    chunkfilter3ds filter = nullptr;
    std::uint32_t kind = 0;
    KArrayTemplate<std::uint32_t> filtered;
};

namespace {

// Chunks of several tags may share one name in a list.
KString MakeKey(const char* name, std::uint32_t tag) {
    // The tag comes first and ends at the colon, so that tag 1 with the name "2A" and tag 12 with
    // "A" stay apart, as "1:2A" and "12:A".
    KString key = KNumberText::Integer(tag).ToChars();
    key += ':';
    key += name;
    return key;
}

const KArrayTemplate<std::uint32_t>* Filter(const chunklist3ds* list, chunkfilter3ds filter,
                                            std::uint32_t kind) {
    if (!list || !list->index)
        return nullptr;
    chunkindex3ds& index = *list->index;
    // A loop that asks for one entry after the other thus scans the list once. The list is const
    // but its index is not: asking changes the cache.
    if (index.filter == filter && index.kind == kind)
        return &index.filtered;

    index.filter = filter;
    index.kind = kind;
    index.filtered.Empty();
    for (std::uint32_t i = 0; i < list->count; ++i)
        if (list->list[i].chunk && filter(list->list[i].chunk, kind) && index.filtered.Add(i) < 0)
            PushErrList3ds(ERR_NO_MEM);
    return &index.filtered;
}

template <typename List> List* CreateList(List** list) {
    if (!list) {
        PushErrList3ds(ERR_INVALID_ARG);
        return nullptr;
    }
    if (!*list)
        *list = Allocate3ds<List>(1);
    return *list;
}

// Makes the array longer; what is new is empty. On failure it stays as it is.
template <typename Item> bool Grow(Item*& items, std::uint32_t& capacity, std::uint32_t count) {
    // The result is kept apart until it is tested, so that items and capacity still match after a
    // failure. The new count must not be below the capacity: going from 4 to 8 empties the slots 4
    // to 7.
    auto* grown =
        static_cast<Item*>(sm_realloc(__FILE__, __LINE__, items, std::size_t(count) * sizeof(Item)));
    if (!grown) {
        PushErrList3ds(ERR_NO_MEM);
        return false;
    }
    std::fill(grown + capacity, grown + count, Item{});
    items = grown;
    capacity = count;
    return true;
}

} // namespace

void InitNameList3ds(namelist3ds** list, std::uint32_t count) {
    namelist3ds* created = CreateList(list);
    if (!created)
        return;
    *created = {};
    // A list of no names still gets room for the first ones, while its count stays 0. With a
    // count, the slots are empty and the caller fills them, as ListFiltered3ds does.
    if (Grow(created->names, created->capacity, count > 0 ? count : kGRANULE_SIZE))
        created->count = count;
}

void AddToNameList3ds(namelist3ds** list, const char* name) {
    if (!list || !*list || !name) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    namelist3ds& names = **list;
    if (names.count == names.capacity && !Grow(names.names, names.capacity, names.capacity + kGRANULE_SIZE))
        return;
    SetText3ds(names.names[names.count], name);
    // A text that could not be made is not counted, and the next name takes the same slot.
    if (names.names[names.count])
        ++names.count;
}

void ReleaseNameList3ds(namelist3ds** list) {
    if (!list) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    namelist3ds* released = std::exchange(*list, nullptr);
    if (!released)
        return;
    std::for_each_n(released->names, released->capacity, sm_free);
    sm_free(released->names);
    sm_free(released);
}

void InitChunkList3ds(chunklist3ds** list, std::uint32_t count) {
    chunklist3ds* created = CreateList(list);
    if (!created)
        return;
    *created = {};
    // Without its index the list stays, but adding to it is refused, and searches and filters find
    // nothing.
    created->index = new chunkindex3ds;
    if (!created->index)
        PushErrList3ds(ERR_NO_MEM);
    if (count > 0 && Grow(created->list, created->capacity, count))
        created->count = count;
}

void AddToChunkList3ds(chunklist3ds* list, const char* name, chunk3ds* chunk) {
    if (!list || !list->index || !name || !chunk) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // The capacity grows from 0 to 16, 48 and 112, so long lists are seldom moved. A move makes
    // pointers to entries invalid, also those from GetFiltered3ds.
    if (list->count == list->capacity && !Grow(list->list, list->capacity, 2 * list->capacity + 16))
        return;
    chunklistentry3ds& entry = list->list[list->count];
    SetText3ds(entry.name, name);
    // The entry is counted only when it has its name and is in the map.
    if (!entry.name || !list->index->byname.Add(MakeKey(name, chunk->tag), chunk)) {
        PushErrList3ds(ERR_NO_MEM);
        return;
    }
    entry.chunk = chunk;
    ++list->count;
    ForgetChunkFilter3ds(list);
}

void ReleaseChunkList3ds(chunklist3ds** list) {
    if (!list) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    chunklist3ds* released = std::exchange(*list, nullptr);
    if (!released)
        return;
    // Goes up to the capacity, not the count: an entry that the map did not take has left its name
    // in the slot behind the last one.
    std::for_each_n(released->list, released->capacity, [](const auto& entry) { sm_free(entry.name); });
    sm_free(released->list);
    delete released->index;
    sm_free(released);
}

chunk3ds* FindInChunkList3ds(const chunklist3ds* list, const char* name, std::uint32_t tag) {
    return list && list->index ? list->index->byname.Find(MakeKey(name, tag)) : nullptr;
}

std::uint32_t CountFiltered3ds(const chunklist3ds* list, chunkfilter3ds filter, std::uint32_t kind) {
    const auto* filtered = Filter(list, filter, kind);
    return filtered ? filtered->GetCount() : 0;
}

const chunklistentry3ds* GetFiltered3ds(const chunklist3ds* list, chunkfilter3ds filter, std::uint32_t kind,
                                        std::uint32_t index) {
    // The count comes first because it brings the cache up to date, and it is 0 for a null list,
    // which is then not touched. If the entries 1 and 4 pass the filter, index 1 answers entry 4
    // and index 2 null.
    return index < CountFiltered3ds(list, filter, kind) ? &list->list[list->index->filtered[index]] : nullptr;
}

void ListFiltered3ds(const chunklist3ds* list, chunkfilter3ds filter, std::uint32_t kind,
                     namelist3ds** names) {
    const std::uint32_t count = CountFiltered3ds(list, filter, kind);
    InitNameList3ds(names, count);
    // The bound is the count of the new list, which is 0 when its slots could not be allocated.
    for (std::uint32_t i = 0; names && *names && i < (*names)->count; ++i)
        SetText3ds((*names)->names[i], GetFiltered3ds(list, filter, kind, i)->name);
}

void ForgetChunkFilter3ds(const chunklist3ds* list) {
    // Clearing the filter is enough: the next question finds another one there and scans again.
    if (list && list->index)
        list->index->filter = nullptr;
}
