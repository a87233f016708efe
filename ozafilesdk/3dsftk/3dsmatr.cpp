/*
 * Translates materials between material3ds records and the MAT_ENTRY chunks of a 3DS database.
 * Tables pair chunk tags with fields of the record, and both reading and writing walk them;
 * separate functions deal with what does not fit, such as tiling bits, the sign of the falloff and
 * automatic reflection. Reading resets the record and hands the children of an entry to ReadChunk
 * one by one, while PutMaterial3ds makes an entry and fills it group by group. Entries are found
 * through the database's list of materials, which must be marked dirty after a deletion.
 */
#include "ozafilesdk/3dsftk/3dsmatr.h"

#include "kbaselib/knumbertext.h"

#include <cmath>
#include <cstddef>
#include <iterator>
#include <utility>

using ozaplugins_200602_KBaselib::kDoubleToInteger;

namespace {

/// A map of a material, or the mask of one: where it is in the record, its chunk, and that of its procedural
/// data.
struct MapSlot {
    // Counted in bytes from the start of material3ds. GetBitmap turns it back into a reference, so
    // one loop can serve maps and masks alike.
    std::size_t offset;
    std::uint32_t tag;
    // NULL_CHUNK for the map of the reflection, which is written without such data.
    std::uint32_t datatag;
};

// The offset of a bitmap is the sum of two: for the mask of the bump map, that of bumpmap in the
// material plus that of mask in bumpmap.
#define SLOT(slot, part) offsetof(material3ds, slot) + offsetof(decltype(material3ds::slot), part)
// AddMaps writes in this order, each map before its mask. A new slot needs only a line here to be
// reset, read, written and released.
constexpr MapSlot kSlots[] = {
    {SLOT(texturemap, map), MAT_TEXMAP, MAT_SXP_TEXT_DATA},
    {SLOT(texturemap, mask), MAT_TEXMASK, MAT_SXP_TEXT_MASKDATA},
    {SLOT(texture2map, map), MAT_TEX2MAP, MAT_SXP_TEXT2_DATA},
    {SLOT(texture2map, mask), MAT_TEX2MASK, MAT_SXP_TEXT2_MASKDATA},
    {SLOT(opacitymap, map), MAT_OPACMAP, MAT_SXP_OPAC_DATA},
    {SLOT(opacitymap, mask), MAT_OPACMASK, MAT_SXP_OPAC_MASKDATA},
    {SLOT(bumpmap, map), MAT_BUMPMAP, MAT_SXP_BUMP_DATA},
    {SLOT(bumpmap, mask), MAT_BUMPMASK, MAT_SXP_BUMP_MASKDATA},
    {SLOT(specularmap, map), MAT_SPECMAP, MAT_SXP_SPEC_DATA},
    {SLOT(specularmap, mask), MAT_SPECMASK, MAT_SXP_SPEC_MASKDATA},
    {SLOT(shininessmap, map), MAT_SHINMAP, MAT_SXP_SHIN_DATA},
    {SLOT(shininessmap, mask), MAT_SHINMASK, MAT_SXP_SHIN_MASKDATA},
    {SLOT(selfillummap, map), MAT_SELFIMAP, MAT_SXP_SELFI_DATA},
    {SLOT(selfillummap, mask), MAT_SELFIMASK, MAT_SXP_SELFI_MASKDATA},
    {SLOT(reflectmap, map), MAT_REFLMAP, NULL_CHUNK},
    {SLOT(reflectmap, mask), MAT_REFLMASK, MAT_SXP_REFL_MASKDATA},
};
#undef SLOT

// What a material says with one chunk each, in the order in which it is written.
template <typename Value> struct Member {
    std::uint32_t tag;
    Value material3ds::*value;
};
constexpr Member<fcolor3ds> kColors[] = {{MAT_AMBIENT, &material3ds::ambient},
                                         {MAT_DIFFUSE, &material3ds::diffuse},
                                         {MAT_SPECULAR, &material3ds::specular}};
// AddAmounts hangs other chunks on two of these: MAT_SHADING goes out just before MAT_SELF_ILPCT,
// and the sign of the falloff just after MAT_XPFALL. Moving a line moves those chunks with it.
constexpr Member<float> kAmounts[] = {
    {MAT_SHININESS, &material3ds::shininess},       {MAT_SHIN2PCT, &material3ds::shinstrength},
    {MAT_TRANSPARENCY, &material3ds::transparency}, {MAT_XPFALL, &material3ds::xpfall},
    {MAT_REFBLUR, &material3ds::reflectblur},       {MAT_SELF_ILPCT, &material3ds::selfillumpct}};
// AddFlags writes MAT_WIRESIZE right after the place of MAT_TWO_SIDE. MAT_WIRE is listed for
// writing only, as ReadChunk catches it before it looks here.
constexpr Member<std::uint8_t> kFlags[] = {
    {MAT_TWO_SIDE, &material3ds::twosided},    {MAT_USE_REFBLUR, &material3ds::usereflectblur},
    {MAT_USE_XPFALL, &material3ds::usexpfall}, {MAT_SELF_ILLUM, &material3ds::selfillum},
    {MAT_ADDITIVE, &material3ds::additive},    {MAT_WIRE, &material3ds::usewire},
    {MAT_WIREABS, &material3ds::wireabsolute}, {MAT_FACEMAP, &material3ds::facemap},
    {MAT_PHONGSOFT, &material3ds::soften}};

// What a map says in the same way.
template <typename Value> struct MapMember {
    std::uint32_t tag;
    Value bitmap3ds::*value;
};
// PutBitmapChunk3ds decides by index which of these to write, so its isWritten must keep the same
// order and length.
constexpr MapMember<float> kMapValues[] = {
    {MAT_MAP_USCALE, &bitmap3ds::uscale},   {MAT_MAP_VSCALE, &bitmap3ds::vscale},
    {MAT_MAP_UOFFSET, &bitmap3ds::uoffset}, {MAT_MAP_VOFFSET, &bitmap3ds::voffset},
    {MAT_MAP_ANG, &bitmap3ds::rotation},    {MAT_MAP_TEXBLUR, &bitmap3ds::blur}};
// The first two serve a tint between two colours, the other three a tint for each channel.
// PutBitmapChunk3ds tells the groups apart by comparing tags with MAT_MAP_COL2.
constexpr MapMember<fcolor3ds> kTints[] = {{MAT_MAP_COL1, &bitmap3ds::tint1},
                                           {MAT_MAP_COL2, &bitmap3ds::tint2},
                                           {MAT_MAP_RCOL, &bitmap3ds::redtint},
                                           {MAT_MAP_GCOL, &bitmap3ds::greentint},
                                           {MAT_MAP_BCOL, &bitmap3ds::bluetint}};

enum TilingFlags : std::uint16_t {
    kDecal = 0x0001,
    kMirror = 0x0002,
    kNegative = 0x0008,
    kOnce = 0x0010,
    kSummedArea = 0x0020,
    kAlphaSource = 0x0040,
    kTint = 0x0080,
    kIgnoreAlpha = 0x0100,
    kRgbTint = 0x0200
};

// What each source of a map's colours sets, by its number.
constexpr std::uint16_t kSourceFlags[] = {0, kAlphaSource, kTint, kTint | kAlphaSource, kRgbTint};

// The last two contain the bit of kAutomatic: 0x0009 is 0x0001 with 0x0008, and 0x0011 is 0x0001
// with 0x0010. A test for them has to compare all their bits, not just look for one that is set.
enum ReflectionFlags : std::uint16_t { kAutomatic = 0x0001, kFirstFrame = 0x0009, kFlatMirror = 0x0011 };

template <typename Members> auto* FindMember(const Members& members, std::uint32_t tag) {
    const auto* member = std::find_if(std::begin(members), std::end(members),
                                      [tag](const auto& candidate) { return candidate.tag == tag; });
    // Null for a tag that is not in the table, so the result can serve directly as a condition.
    return member != std::end(members) ? member : nullptr;
}

bitmap3ds& GetBitmap(material3ds* mat, const MapSlot& slot) {
    return *reinterpret_cast<bitmap3ds*>(reinterpret_cast<char*>(mat) + slot.offset);
}

const bitmap3ds& GetBitmap(const material3ds* mat, const MapSlot& slot) {
    // The cast only borrows the function above; the result is const again, so nothing is written
    // through it.
    return GetBitmap(const_cast<material3ds*>(mat), slot);
}

fcolor3ds ToFloats(const bytecolor3ds& color) {
    return {color.r / 255.0f, color.g / 255.0f, color.b / 255.0f};
}

bytecolor3ds ToBytes(const fcolor3ds& color) {
    const auto toByte = [](double value) { return kDoubleToInteger<std::uint8_t>(value * 255); };
    return {toByte(color.r), toByte(color.g), toByte(color.b)};
}

// What was read as a percentage is written as the same one.
std::int16_t ToPercentage(double value) { return kDoubleToInteger<std::int16_t>(value * 100 + 0.001); }

/// The amount that a chunk gives; null when it gives none.
const float* ReadAmount(chunk3ds* chunk, float& amount) {
    // A whole percentage is tried first and scaled, so 35 gives 0.35; a float is taken as it
    // stands. Without either, amount keeps its value, and the null result lets GetBitmapChunk3ds
    // put in its own.
    if (const auto* percentage = GetChildRecord3ds<std::int16_t>(chunk, INT_PERCENTAGE))
        amount = *percentage / 100.0f;
    else if (const auto* value = GetChildRecord3ds<float>(chunk, FLOAT_PERCENTAGE))
        amount = *value;
    else
        return nullptr;
    return &amount;
}

void ReadColor(chunk3ds* chunk, fcolor3ds& color) {
    // Bytes come before floats, and within each kind the linear colour before the plain one. The
    // first that is found ends the search, so a colour that is given several times is read once.
    for (const std::uint32_t tag : {LIN_COLOR_24, COLOR_24})
        if (const auto* bytes = GetChildRecord3ds<bytecolor3ds>(chunk, tag)) {
            color = ToFloats(*bytes);
            return;
        }
    for (const std::uint32_t tag : {LIN_COLOR_F, COLOR_F})
        if (const auto* floats = GetChildRecord3ds<fcolor3ds>(chunk, tag)) {
            color = *floats;
            return;
        }
    PushErrList3ds(ERR_UNFOUND_CHUNK);
}

void ReadTiling(std::uint16_t flags, bitmap3ds& map) {
    // MakeTiling sets kDecal along with kOnce, so kOnce has to be tested first: 0x0011 reads as 2,
    // 0x0001 as 3, and neither bit as 1.
    map.tiling = flags & kOnce ? 2 : flags & kDecal ? 3 : 1;
    map.mirror = (flags & kMirror) != 0;
    map.negative = (flags & kNegative) != 0;
    map.filter = (flags & kSummedArea) != 0;
    map.ignorealpha = (flags & kIgnoreAlpha) != 0;
    // The numbers are the indices of kSourceFlags: 0x0080 gives 2, 0x00C0 gives 3, 0x0200 gives 4
    // and 0x0040 alone gives 1. A tint takes precedence over a tint by channel when both bits are
    // set.
    if (flags & kTint)
        map.source = flags & kAlphaSource ? 3 : 2;
    else
        map.source = flags & kRgbTint ? 4 : flags & kAlphaSource ? 1 : 0;
}

std::uint16_t MakeTiling(const bitmap3ds& map) {
    // Guards the index into kSourceFlags. A source outside 0 to 4 is written as if it were 0.
    const bool hasSource = map.source >= 0 && map.source < std::int32_t(std::size(kSourceFlags));
    // The reverse of ReadTiling. A mirrored map with tiling 2 and source 3 gives 0x0011, 0x0002
    // and 0x00C0, together 0x00D3. Only a filter of 1 has a bit here; other filters read back as
    // 0.
    return (map.tiling == 2   ? kDecal | kOnce
            : map.tiling == 3 ? kDecal
                              : 0) |
           (map.mirror ? kMirror : 0) | (map.negative ? kNegative : 0) | (map.filter == 1 ? kSummedArea : 0) |
           (map.ignorealpha ? kIgnoreAlpha : 0) | (hasSource ? kSourceFlags[map.source] : 0);
}

void ReadAutoReflection(const autoreflectdata3ds& data, matreflect3ds& reflection) {
    reflection.useautoreflect = True3ds;
    // With flags of 0x0011 the first mask leaves 0x0001, which is not 0x0009, so only flatmirror
    // is set. The chunk itself is enough to turn the automatic reflection on.
    reflection.firstframeonly = (data.flags & kFirstFrame) == kFirstFrame;
    reflection.flatmirror = (data.flags & kFlatMirror) == kFlatMirror;
    reflection.autoreflectsize = static_cast<std::int32_t>(data.size);
    reflection.nthframe = static_cast<std::int32_t>(data.nthframe);
}

void ReadMap(chunk3ds* chunk, bitmap3ds& map) {
    GetBitmapChunk3ds(chunk, &map);
    // Read after the general strength, so that it wins for a bump map that has both.
    if (const auto* percentage = GetChildRecord3ds<std::int16_t>(chunk, MAT_BUMP_PERCENT))
        map.percent = *percentage / 100.0f;
}

// False when the chunk is no map and no procedural data.
bool ReadSlot(chunk3ds* chunk, material3ds* mat) {
    // Procedural data is not inside the chunk of its map but beside it in the entry. Each child is
    // therefore held against both tags of every slot.
    for (const MapSlot& slot : kSlots) {
        bitmap3ds& map = GetBitmap(mat, slot);
        if (chunk->tag == slot.tag) {
            ReadMap(chunk, map);
            return true;
        }
        if (chunk->tag == slot.datatag) {
            if (const auto* blob = GetRecord3ds<blobdata3ds>(chunk)) {
                // The record gets a copy of its own, which ReleaseMaterial3ds frees, so it does
                // not depend on the chunk's data. Data from an earlier chunk of the same slot is
                // freed in exchange.
                sm_free(std::exchange(map.sxpdata, CopyItems3ds(blob->bytes, blob->size)));
                // The size falls back to 0 when the copy failed, so it never promises bytes that
                // are not there.
                map.sxpsize = map.sxpdata ? blob->size : 0;
            }
            return true;
        }
    }
    return false;
}

// Chunks that are more than a colour, an amount, a flag or a map.
void ReadOther(chunk3ds* chunk, material3ds* mat) {
    switch (chunk->tag) {
    case NULL_CHUNK:
    // Known, but without a place in the record, so it is passed over instead of being reported.
    case MAT_SHIN3PCT:
        return;
    case MAT_NAME:
        return SetName3ds(mat->name, GetText3ds(chunk));
    case MAT_XPFALLIN:
        // This chunk carries only a sign, so it works only after MAT_XPFALL: 0.4 is read first and
        // then turned into -0.4. The other way round, the amount would overwrite the sign.
        mat->xpfall = -mat->xpfall;
        return;
    case MAT_SHADING:
        if (const auto* shading = GetRecord3ds<std::int16_t>(chunk))
            mat->shading = *shading;
        return;
    case MAT_WIRESIZE:
        if (const auto* size = GetRecord3ds<float>(chunk))
            mat->wiresize = *size;
        return;
    case MAT_ACUBIC:
        if (const auto* data = GetRecord3ds<autoreflectdata3ds>(chunk))
            ReadAutoReflection(*data, mat->reflectmap);
        return;
    // Tags are compared without their lowest byte, so the whole block of 256 around XDATA_SECTION
    // is passed over. Another unknown tag is an error.
    default:
        // What other programs keep for themselves is no concern of the material's.
        if (chunk->tag >> 8 != XDATA_SECTION >> 8)
            PushErrList3ds(ERR_INVALID_CHUNK);
    }
}

void ReadChunk(chunk3ds* chunk, material3ds* mat) {
    const ErrorPlace3ds place(chunk);
    // The order of the tests counts. MAT_WIRE is also in kFlags but must be caught before that
    // table is searched, because on reading it sets the shading to 0 and not usewire. ReadOther
    // has to come last, since it reports what nobody knows.
    if (const auto* color = FindMember(kColors, chunk->tag))
        ReadColor(chunk, mat->*color->value);
    else if (const auto* amount = FindMember(kAmounts, chunk->tag))
        ReadAmount(chunk, mat->*amount->value);
    else if (chunk->tag == MAT_WIRE)
        mat->shading = 0;
    else if (const auto* flag = FindMember(kFlags, chunk->tag))
        mat->*flag->value = True3ds;
    else if (!ReadSlot(chunk, mat))
        ReadOther(chunk, mat);
}

void AddAmount(chunk3ds* parent, std::uint32_t tag, std::int16_t percentage) {
    // The number sits in a child of the amount's chunk, the form that ReadAmount looks for first.
    AddRecord3ds(AddChunk3ds(parent, tag), INT_PERCENTAGE, percentage);
}

void AddAmounts(chunk3ds* entry, const material3ds* mat) {
    for (const auto& amount : kAmounts) {
        const float value = mat->*amount.value;
        // The shading has no table of its own; it is placed by the amount that follows it.
        if (amount.tag == MAT_SELF_ILPCT)
            AddRecord3ds(entry, MAT_SHADING, static_cast<std::int16_t>(mat->shading));
        if (amount.tag != MAT_XPFALL) {
            AddAmount(entry, amount.tag, ToPercentage(value));
            continue;
        }
        // Its sign has a chunk of its own.
        AddAmount(entry, MAT_XPFALL, kDoubleToInteger<std::int16_t>(std::fabs(value) * 100.0 + 0.5));
        // Must follow the amount, because reading negates what it has read so far. A falloff of
        // -0.4 is written as the amount for 0.4 and then MAT_XPFALLIN.
        if (value < 0)
            AddChunk3ds(entry, MAT_XPFALLIN);
    }
}

void AddFlags(chunk3ds* entry, const material3ds* mat) {
    for (const auto& flag : kFlags) {
        if (mat->*flag.value)
            AddChunk3ds(entry, flag.tag);
        // The size goes out whether or not the material is two-sided or a wire; the flag only
        // marks the place.
        if (flag.tag == MAT_TWO_SIDE)
            AddRecord3ds(entry, MAT_WIRESIZE, mat->wiresize);
    }
}

// The map of a reflection is only named; it is also there when the program makes it itself.
void AddReflection(chunk3ds* entry, const matreflect3ds& reflection) {
    // An automatic reflection gets its chunk even without a name, and then an empty one is
    // written, so its strength is kept.
    if (!*reflection.map.name && !reflection.useautoreflect)
        return;
    chunk3ds* chunk = AddChunk3ds(entry, MAT_REFLMAP);
    AddRecord3ds(chunk, INT_PERCENTAGE, ToPercentage(reflection.map.percent));
    AddText3ds(chunk, MAT_MAPNAME, reflection.map.name);
}

void AddMaps(chunk3ds* entry, const material3ds* mat) {
    for (const MapSlot& slot : kSlots) {
        const bitmap3ds& map = GetBitmap(mat, slot);
        // The reflection must be taken out before the test for a name below, which would drop an
        // automatic one.
        if (slot.tag == MAT_REFLMAP) {
            AddReflection(entry, mat->reflectmap);
            continue;
        }
        // An empty name means that the slot is unused. Its procedural data is then not written
        // either.
        if (!*map.name)
            continue;
        chunk3ds* chunk = AddChunk3ds(entry, slot.tag);
        if (chunk)
            PutBitmapChunk3ds(chunk, &map);
        // The strength of a bump map is written a second time in a chunk of its own, the one that
        // ReadMap looks for.
        if (slot.tag == MAT_BUMPMAP)
            AddRecord3ds(chunk, MAT_BUMP_PERCENT, ToPercentage(map.percent));
        if (map.sxpdata && map.sxpsize > 0)
            AddBlob3ds(entry, slot.datatag, map.sxpdata, map.sxpsize);
    }
}

void AddAutoReflection(chunk3ds* entry, const matreflect3ds& reflection) {
    if (!reflection.useautoreflect)
        return;
    // The automatic bit is in either choice. First frame only with a flat mirror gives 0x0009 and
    // 0x0011, together 0x0019.
    const int flags =
        (reflection.firstframeonly ? kFirstFrame : kAutomatic) | (reflection.flatmirror ? kFlatMirror : 0);
    AddRecord3ds(entry, MAT_ACUBIC,
                 autoreflectdata3ds{{0, 0},
                                    static_cast<std::uint16_t>(flags),
                                    static_cast<std::uint32_t>(reflection.autoreflectsize),
                                    static_cast<std::uint32_t>(reflection.nthframe)});
}

} // namespace

void InitBitmap3ds(bitmap3ds* map) {
    if (!map) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    *map = {};
    // With these start values, PutBitmapChunk3ds leaves out scales, offsets, rotation, blur and
    // tints, and a map without those chunks reads back the same.
    map->tiling = 1;
    map->uscale = map->vscale = 1;
    map->tint2 = {1, 1, 1};
    map->redtint = {1, 0, 0};
    map->greentint = {0, 1, 0};
    map->bluetint = {0, 0, 1};
}

void InitMaterial3ds(material3ds** mat) {
    if (!mat) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!*mat)
        *mat = Allocate3ds<material3ds>(1);
    if (!*mat)
        return;

    // This clears the pointers to procedural data without freeing what they point to. A record
    // that holds such data has to go through ReleaseMaterial3ds before it is used for another
    // material.
    std::memset(static_cast<void*>(*mat), 0, sizeof(**mat));
    (*mat)->wiresize = 1;
    (*mat)->shading = 3;
    (*mat)->reflectmap.autoreflectsize = 100;
    (*mat)->reflectmap.nthframe = 1;
    for (const MapSlot& slot : kSlots)
        InitBitmap3ds(&GetBitmap(*mat, slot));
}

void ReleaseMaterial3ds(material3ds** mat) {
    // Unlike with lights, releasing no record is not an error.
    if (!mat || !*mat)
        return;
    // The bitmaps lie inside the record, so their data has to be freed while the record still
    // exists.
    for (const MapSlot& slot : kSlots)
        if (slot.datatag != NULL_CHUNK)
            sm_free(GetBitmap(*mat, slot).sxpdata);
    sm_free(std::exchange(*mat, nullptr));
}

void GetBitmapChunk3ds(chunk3ds* mapchunk, bitmap3ds* map) {
    if (!mapchunk || !map) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // A map that does not say how strong it is shows in full.
    if (!ReadAmount(mapchunk, map->percent))
        map->percent = 1;

    // A tag that matches nothing here is skipped without an error. The percentage, which
    // ReadAmount has taken already, passes through in this way.
    for (chunk3ds* child = mapchunk->children; child && !HasFailed3ds(); child = child->sibling) {
        if (const auto* value = FindMember(kMapValues, child->tag)) {
            if (const auto* record = GetRecord3ds<float>(child))
                map->*value->value = *record;
        } else if (const auto* tint = FindMember(kTints, child->tag)) {
            if (const auto* record = GetRecord3ds<bytecolor3ds>(child))
                map->*tint->value = ToFloats(*record);
        } else if (child->tag == MAT_MAPNAME) {
            SetName3ds(map->name, GetText3ds(child));
        } else if (child->tag == MAT_MAP_TILING) {
            if (const auto* flags = GetRecord3ds<std::uint16_t>(child))
                ReadTiling(*flags, *map);
        }
        // By now the values are in the map, so the child's data is no longer needed.
        FreeFileChunkData3ds(child);
    }
}

void PutBitmapChunk3ds(chunk3ds* mapchunk, const bitmap3ds* map) {
    if (!mapchunk || !map) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!*map->name)
        return;
    AddRecord3ds(mapchunk, INT_PERCENTAGE, kDoubleToInteger<std::int16_t>(map->percent * 100.0 + 0.5));
    AddText3ds(mapchunk, MAT_MAPNAME, map->name);
    AddRecord3ds(mapchunk, MAT_MAP_TILING, MakeTiling(*map));

    // Scales and offsets come in pairs.
    const bool isScaled = map->uscale != 1 || map->vscale != 1;
    const bool isMoved = map->uoffset != 0 || map->voffset != 0;
    // In the order of kMapValues. With uscale 2 and vscale 1 both scales are written, while
    // offsets of 0 and 0 are both left out.
    const bool isWritten[] = {isScaled, isScaled, isMoved, isMoved, map->rotation != 0, map->blur != 0};
    for (std::size_t i = 0; i < std::size(kMapValues); ++i)
        if (isWritten[i])
            AddRecord3ds(mapchunk, kMapValues[i].tag, map->*kMapValues[i].value);

    // The tint colours are written only for a source that uses them: the first two for 2 and 3,
    // the other three for 4. For other sources they are not saved, and reading gives the start
    // values.
    const bool hasTwoTints = map->source == 2 || map->source == 3;
    for (const auto& tint : kTints)
        if (tint.tag <= MAT_MAP_COL2 ? hasTwoTints : map->source == 4)
            AddRecord3ds(mapchunk, tint.tag, ToBytes(map->*tint.value));
}

void ReadMatEntryChunk3ds(chunk3ds* entry, material3ds** mat) {
    if (!entry || !mat) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (entry->tag != MAT_ENTRY) {
        PushErrList3ds(ERR_INVALID_CHUNK);
        return;
    }
    // The reset comes first, so that whatever the entry does not mention has its start value. The
    // record may still be null afterwards, hence the test in the loop.
    InitMaterial3ds(mat);
    for (chunk3ds* child = entry->children; child && *mat && !HasFailed3ds(); child = child->sibling) {
        ReadChunk(child, *mat);
        FreeFileChunkData3ds(child);
    }
}

void GetMaterialByIndex3ds(database3ds* db, std::uint32_t index, material3ds** mat) {
    if (!mat)
        PushErrList3ds(ERR_INVALID_ARG);
    else if (chunk3ds* entry = FindMatEntryByIndex3ds(db, index))
        ReadMatEntryChunk3ds(entry, mat);
}

void GetMaterialByName3ds(database3ds* db, const char* name, material3ds** mat) {
    if (!mat) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // Stays null when there is no such material, and then the caller's record is left as it was.
    chunk3ds* entry = nullptr;
    FindMatEntry3ds(db, name, &entry);
    if (entry)
        ReadMatEntryChunk3ds(entry, mat);
}

void PutMaterial3ds(database3ds* db, const material3ds* mat) {
    if (!mat) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!CheckDatabase3ds(db, {MeshFile3ds, ProjectFile3ds, MaterialFile3ds}))
        return;

    chunk3ds* keptdata = nullptr;
    chunk3ds* entry = PutMatEntry3ds(db, mat->name, &keptdata);
    for (const auto& color : kColors) {
        chunk3ds* chunk = AddChunk3ds(entry, color.tag);
        // The same bytes go out under both tags. ReadColor tries the linear one first, but either
        // would give the same colour.
        AddRecord3ds(chunk, COLOR_24, ToBytes(mat->*color.value));
        AddRecord3ds(chunk, LIN_COLOR_24, ToBytes(mat->*color.value));
    }
    // The amounts must come before the flags: MAT_SHADING is written with the amounts, and a
    // MAT_WIRE after it sets the shading to 0 on reading. Swapped, the stored shading would win.
    AddAmounts(entry, mat);
    AddFlags(entry, mat);
    AddMaps(entry, mat);
    AddAutoReflection(entry, mat->reflectmap);

    // The kept data goes below the new entry, which then owns it. Without an entry nobody would,
    // so it is released here.
    if (entry && keptdata)
        AddChildOrdered3ds(entry, keptdata);
    else
        ReleaseChunk3ds(&keptdata);
}

std::uint32_t GetMaterialCount3ds(database3ds* db) {
    if (!db) {
        PushErrList3ds(ERR_INVALID_ARG);
        return 0;
    }
    // The list may be out of date after a deletion, so it is brought up to date before its count
    // is used.
    UpdateMatEntryList3ds(db);
    return db->materials ? db->materials->count : 0;
}

void GetMaterialNameList3ds(database3ds* db, namelist3ds** list) {
    if (!db || !list) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // This call also updates db->materials, which the loop reads. If there is no list, the count
    // is 0 and the loop does not touch it.
    const std::uint32_t count = GetMaterialCount3ds(db);
    InitNameList3ds(list, count);
    for (std::uint32_t i = 0; *list && i < (*list)->count; ++i)
        SetText3ds((*list)->names[i], db->materials->list[i].name);
}

void DeleteMaterialByIndex3ds(database3ds* db, std::uint32_t index) {
    if (chunk3ds* entry = FindMatEntryByIndex3ds(db, index)) {
        DeleteChunk3ds(entry);
        // The list was made while the entry still existed. Marking it dirty keeps later lookups
        // from using the deleted chunk.
        MakeMatEntryListDirty3ds(db);
    }
}

void DeleteMaterialByName3ds(database3ds* db, const char* name) {
    chunk3ds* entry = nullptr;
    FindMatEntry3ds(db, name, &entry);
    if (entry) {
        DeleteChunk3ds(entry);
        MakeMatEntryListDirty3ds(db);
    }
}

void CopyMaterialByIndex3ds(database3ds* target, database3ds* source, std::uint32_t index) {
    chunk3ds* entry = FindMatEntryByIndex3ds(source, index);
    if (!entry)
        return;
    // An index also finds an entry that has no name, and such a one is refused.
    // CopyMaterialByName3ds needs no such test, as it found its entry by the name.
    if (FindChild3ds(entry, MAT_NAME))
        CopyMatEntry3ds(target, source, entry);
    else
        PushErrList3ds(ERR_INVALID_CHUNK);
}

void CopyMaterialByName3ds(database3ds* target, database3ds* source, const char* name) {
    chunk3ds* entry = nullptr;
    FindMatEntry3ds(source, name, &entry);
    if (entry)
        CopyMatEntry3ds(target, source, entry);
}
