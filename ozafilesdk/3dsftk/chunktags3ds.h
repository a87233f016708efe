#pragma once

#include <cstdint>

/// Every chunk tag of the format, and what the toolkit knows of it. chunktags3ds.inc is the one table:
/// reading, writing, copying and releasing all go by it.

enum chunktag3ds : std::uint32_t {
#define CHUNK(tag, name, layout, haschildren, rank) name = tag,
#define TAG(tag, name) name = tag,
#define SPACED_TAG(tag, name) name = tag,
#include "ozafilesdk/3dsftk/chunktags3ds.inc"
#undef CHUNK
#undef TAG
#undef SPACED_TAG
};

/// A part of a chunk's data, in the order of the file.
enum fieldkind3ds : std::uint8_t {
    NoField3ds = 0,
    Bytes3ds,      ///< size bytes, the same in the file and in memory
    Text3ds,       ///< char*, at most size characters; 0: as many as the chunk can hold
    FixedText3ds,  ///< char*, size characters and a zero byte in the file
    Items3ds,      ///< itemdata3ds, items of size bytes after their count
    ItemsToEnd3ds, ///< itemdata3ds, items of size bytes up to the chunk's end
    Blob3ds,       ///< blobdata3ds, all bytes up to the chunk's end
    Track3ds,      ///< trackdata3ds, keys with values of size bytes
    MorphTrack3ds  ///< trackdata3ds, keys with texts in slots of size bytes
};

struct field3ds {
    fieldkind3ds kind;
    std::uint16_t offset; ///< in the record
    std::uint16_t size;
};

/// What a chunk holds itself, besides its children.
struct layout3ds {
    std::uint32_t recordsize; ///< 0: there is no record
    bool israw;               ///< the data are the chunk's bytes as they are in the file
    field3ds fields[7];       ///< up to the first NoField3ds
};

struct chunktype3ds {
    std::uint32_t tag;
    const char* name;
    const layout3ds* layout;
    bool haschildren; ///< behind its own data; otherwise all bytes are its own
    int rank;         ///< among its siblings, higher ones stand first
};

/// Tags that are not in the table are "UNKNOWN_CHUNK", and kept as they are.
const chunktype3ds& GetChunkType3ds(std::uint32_t tag);

inline const char* ChunkTagToString3ds(std::uint32_t tag) { return GetChunkType3ds(tag).name; }
inline int GetChunkValue3ds(std::uint32_t tag) { return GetChunkType3ds(tag).rank; }
