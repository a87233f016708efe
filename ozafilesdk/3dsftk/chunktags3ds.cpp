/*
 * Describes how the data of chunks lie in the file and in memory, and finds that description by
 * tag. The constants are layouts: a record size and a list of fields in file order, with their
 * offsets and sizes. The table takes its rows from chunktags3ds.inc, where a row names its layout
 * without the leading k, so a constant renamed here must be renamed there too. GetChunkType3ds
 * searches the table and falls back on a raw type for tags that it lacks. Everything is constant,
 * so there is no state to set up first.
 */
#include "ozafilesdk/3dsftk/chunktags3ds.h"

#include "ozafilesdk/3dsftk/chunkdata3ds.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

namespace {

// Records that are the same in the file and in memory.
template <typename Record>
constexpr layout3ds kPlain = {sizeof(Record), false, {{Bytes3ds, 0, sizeof(Record)}}};

// The record is an itemdata3ds, but the field's size is that of one item, since the number of
// items differs from chunk to chunk.
template <typename Record>
constexpr layout3ds kItems = {sizeof(itemdata3ds<Record>), false, {{Items3ds, 0, sizeof(Record)}}};

template <std::uint16_t Longest>
constexpr layout3ds kName = {sizeof(textdata3ds), false, {{Text3ds, 0, Longest}}};

template <typename Value>
constexpr layout3ds kTrack = {sizeof(trackdata3ds<Value>), false, {{Track3ds, 0, sizeof(Value)}}};

// No record and not raw: such a chunk has no data of its own. The fields are zero, so the first
// one is NoField3ds and ends the list at once.
constexpr layout3ds kNothing = {0, false, {}};
constexpr layout3ds kContainer = kNothing;
// The record size is 0 as in kNothing; israw alone tells that there are bytes to keep.
constexpr layout3ds kRaw = {0, true, {}};

constexpr layout3ds kByte = kPlain<std::uint8_t>;
constexpr layout3ds kShort = kPlain<std::int16_t>;
constexpr layout3ds kLong = kPlain<std::int32_t>;
constexpr layout3ds kFloat = kPlain<float>;
constexpr layout3ds kPoint = kPlain<point3ds>;
constexpr layout3ds kFloatColor = kPlain<fcolor3ds>;
constexpr layout3ds kByteColor = kPlain<bytecolor3ds>;
constexpr layout3ds kMatrix = kPlain<matrixdata3ds>;
constexpr layout3ds kFog = kPlain<fogdata3ds>;
constexpr layout3ds kSpotlight = kPlain<spotdata3ds>;
constexpr layout3ds kCamera = kPlain<cameradata3ds>;
constexpr layout3ds kRange = kPlain<rangedata3ds>;
constexpr layout3ds kSegment = kPlain<segmentdata3ds>;
constexpr layout3ds kBox = kPlain<boxdata3ds>;
constexpr layout3ds kAutoReflect = kPlain<autoreflectdata3ds>;
constexpr layout3ds kViewportLayout = kPlain<viewportlayoutdata3ds>;
constexpr layout3ds kViewportSize = kPlain<viewportsizedata3ds>;

// Names have the lengths that the format gives them. Those of image files are longer in files of today.
constexpr layout3ds kObjectName = kName<10>;
constexpr layout3ds kProcName = kName<12>;
constexpr layout3ds kMaterialName = kName<16>;
constexpr layout3ds kFileName = kName<512>;
constexpr layout3ds kText = kName<0>;

constexpr layout3ds kPoints = kItems<point3ds>;
constexpr layout3ds kPointFlags = kItems<std::uint16_t>;
constexpr layout3ds kFaces = kItems<face3ds>;
constexpr layout3ds kTexVerts = kItems<textvert3ds>;
// No count stands before these items, so their number follows from the chunk's length: 40 bytes of
// data are 10 groups of 4 bytes.
constexpr layout3ds kSmoothGroups = {
    sizeof(itemdata3ds<std::uint32_t>), false, {{ItemsToEnd3ds, 0, sizeof(std::uint32_t)}}};
constexpr layout3ds kBlob = {sizeof(blobdata3ds), false, {{Blob3ds, 0, 0}}};

constexpr layout3ds kPointTrack = kTrack<point3ds>;
constexpr layout3ds kRotationTrack = kTrack<kfrotkey3ds>;
constexpr layout3ds kFloatTrack = kTrack<float>;
constexpr layout3ds kMorphTrack = {
    sizeof(trackdata3ds<morphname3ds>), false, {{MorphTrack3ds, 0, MorphNameSize3ds}}};
// A value size of 0 stands for keys without values. The char merely gives trackdata3ds a type, so
// that the record can be measured.
constexpr layout3ds kKeyTrack = {sizeof(trackdata3ds<char>), false, {{Track3ds, 0, 0}}};

// Records with texts, gaps, or another order than the file.
constexpr layout3ds kMaterialGroup = {sizeof(matgroupdata3ds),
                                      false,
                                      {{Text3ds, offsetof(matgroupdata3ds, name), 16},
                                       {Items3ds, offsetof(matgroupdata3ds, faces), sizeof(std::uint16_t)}}};

// Two runs keep a gap between maptype and tilex in memory out of the file, which holds 2 + 84 = 86
// bytes. The members from tilex on are moved as one block and must stay adjacent and in file
// order.
constexpr layout3ds kTextureInfo = {
    sizeof(meshtexinfo3ds),
    false,
    {{Bytes3ds, offsetof(meshtexinfo3ds, maptype), 2}, {Bytes3ds, offsetof(meshtexinfo3ds, tilex), 84}}};

// Six texts fill six of the seven places in fields. The seventh stays NoField3ds and ends the
// list, so a longer layout would need a larger array.
constexpr layout3ds kBoxMap = {sizeof(boxmapdata3ds),
                               false,
                               {{Text3ds, offsetof(boxmapdata3ds, names[0]), 16},
                                {Text3ds, offsetof(boxmapdata3ds, names[1]), 16},
                                {Text3ds, offsetof(boxmapdata3ds, names[2]), 16},
                                {Text3ds, offsetof(boxmapdata3ds, names[3]), 16},
                                {Text3ds, offsetof(boxmapdata3ds, names[4]), 16},
                                {Text3ds, offsetof(boxmapdata3ds, names[5]), 16}}};

constexpr layout3ds kView = {
    sizeof(viewdata3ds),
    false,
    {{Bytes3ds, offsetof(viewdata3ds, width), 4}, {Bytes3ds, offsetof(viewdata3ds, target), 12}}};

constexpr layout3ds kUserView = {
    sizeof(userviewdata3ds),
    false,
    {{Bytes3ds, offsetof(userviewdata3ds, values), 16}, {Bytes3ds, offsetof(userviewdata3ds, target), 12}}};

// The file holds ten bytes from the start of the record, while recordsize covers the whole struct
// with any padding at its end.
constexpr layout3ds kLocalShadow = {sizeof(localshadowdata3ds), false, {{Bytes3ds, 0, 10}}};

// In the file this takes 14 + 24 + 11 = 49 bytes, as the fixed text of 10 characters has a zero
// byte behind it.
constexpr layout3ds kViewportData = {sizeof(viewportdata3ds),
                                     false,
                                     {{Bytes3ds, offsetof(viewportdata3ds, values), 14},
                                      {Bytes3ds, offsetof(viewportdata3ds, zoom), 24},
                                      {FixedText3ds, offsetof(viewportdata3ds, camera), 10}}};

constexpr layout3ds kKfHeader = {sizeof(kfheaderdata3ds),
                                 false,
                                 {{Bytes3ds, offsetof(kfheaderdata3ds, revision), 2},
                                  {Text3ds, offsetof(kfheaderdata3ds, filename), 512},
                                  {Bytes3ds, offsetof(kfheaderdata3ds, animlength), 4}}};

// The 6 bytes start at flags1 and run on into the members behind it, which must therefore keep
// their order and have no gaps.
constexpr layout3ds kNodeHeader = {
    sizeof(nodeheaderdata3ds),
    false,
    {{Text3ds, offsetof(nodeheaderdata3ds, name), 10}, {Bytes3ds, offsetof(nodeheaderdata3ds, flags1), 6}}};

// The rows must ascend by tag, or the binary search below misses some of them. A TAG row is kept
// raw, has no children and has rank 0; a SPACED_TAG row differs in that its name ends with a
// space.
constexpr chunktype3ds kTypes[] = {
#define CHUNK(tag, name, layout, haschildren, rank) {tag, #name, &k##layout, haschildren, rank},
#define TAG(tag, name) {tag, #name, &kRaw, false, 0},
#define SPACED_TAG(tag, name) {tag, #name " ", &kRaw, false, 0},
#include "ozafilesdk/3dsftk/chunktags3ds.inc"
#undef CHUNK
#undef TAG
#undef SPACED_TAG
};

// Its tag is 0 whatever tag was asked for, so a caller must take the tag from the chunk and not
// from here.
constexpr chunktype3ds kUnknownType = {0, "UNKNOWN_CHUNK", &kRaw, false, 0};

} // namespace

const chunktype3ds& GetChunkType3ds(std::uint32_t tag) {
    // Gives the first row whose tag is not below the one sought. That may be a higher tag, or the
    // end of the table when the tag is above the last one.
    const auto* type = std::lower_bound(std::begin(kTypes), std::end(kTypes), tag,
                                        [](const chunktype3ds& a, std::uint32_t b) { return a.tag < b; });
    // The end must be ruled out before the row is looked at. Both results are constants of this
    // file, so the reference stays valid.
    return type != std::end(kTypes) && type->tag == tag ? *type : kUnknownType;
}
