#pragma once

#include "ozafilesdk/3dsftk/chunk3ds.h"

/// Names, for callers: they own the list.
struct namelist3ds {
    std::uint32_t count;
    std::uint32_t capacity;
    char** names; ///< owned; those beyond count are null
};

/// A full list grows by so many names.
constexpr std::uint32_t kGRANULE_SIZE = 5;

/// Creates the list where there is none. The caller fills the first count names.
void InitNameList3ds(namelist3ds** list, std::uint32_t count);
void AddToNameList3ds(namelist3ds** list, const char* name);
void ReleaseNameList3ds(namelist3ds** list);

/// Chunks with their names, in the order of their file. The list owns the names only.
struct chunklistentry3ds {
    char* name;
    chunk3ds* chunk;
};
struct chunkindex3ds;
struct chunklist3ds {
    std::uint32_t count;
    chunklistentry3ds* list;
    std::uint32_t capacity;
    chunkindex3ds* index;
};

void InitChunkList3ds(chunklist3ds** list, std::uint32_t count);
void AddToChunkList3ds(chunklist3ds* list, const char* name, chunk3ds* chunk);
void ReleaseChunkList3ds(chunklist3ds** list);

/// The first chunk of that tag that was added under the name; null when there is none.
chunk3ds* FindInChunkList3ds(const chunklist3ds* list, const char* name, std::uint32_t tag);

/// Whether a chunk is of a kind.
using chunkfilter3ds = bool (*)(chunk3ds* chunk, std::uint32_t kind);

/// The entries of one kind: how many there are, and each by its number, null past the end. They are sought
/// once and kept until another kind is asked for or ForgetChunkFilter3ds says that chunks have changed.
std::uint32_t CountFiltered3ds(const chunklist3ds* list, chunkfilter3ds filter, std::uint32_t kind);
const chunklistentry3ds* GetFiltered3ds(const chunklist3ds* list, chunkfilter3ds filter, std::uint32_t kind,
                                        std::uint32_t index);
void ListFiltered3ds(const chunklist3ds* list, chunkfilter3ds filter, std::uint32_t kind,
                     namelist3ds** names);
void ForgetChunkFilter3ds(const chunklist3ds* list);
