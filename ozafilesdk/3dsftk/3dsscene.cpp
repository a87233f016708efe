/*
 * Translates between the chunks below MDATA and the two records of the scene. Reading finds MDATA,
 * creates or resets the caller's record with its start values, and then overwrites the fields for
 * which a chunk has data. Writing finds or adds MDATA and replaces the chunks one by one. Copying
 * hands lists of tags to CopySettings3ds, so a setting with a chunk of its own has to appear in
 * the reader, the writer and the list.
 */
#include "ozafilesdk/3dsftk/3dsscene.h"

#include <utility>

namespace {

constexpr fcolor3ds background3ds::*kGradient[] = {&background3ds::gradient1, &background3ds::gradient2,
                                                   &background3ds::gradient3};

/// The chunks that say which background is in use, the one that counts most first.
struct Use {
    std::uint32_t tag;
    backgroundtype3ds type;
};
constexpr Use kUses[] = {{USE_BIT_MAP, BitmapBackground3ds},
                         {USE_SOLID_BGND, SolidBackground3ds},
                         {USE_V_GRADIENT, GradientBackground3ds}};

// Colours are there twice, as shown and in linear values, which count more.
void AddColor(chunk3ds* parent, const fcolor3ds& color) {
    AddRecord3ds(parent, COLOR_F, color);
    AddRecord3ds(parent, LIN_COLOR_F, color);
}

// The linear colour is looked for last and so overwrites the other one. Where neither has a
// record, the colour stays as it was.
void ReadSolid(chunk3ds* solid, fcolor3ds& color) {
    for (const std::uint32_t tag : {COLOR_F, LIN_COLOR_F})
        if (const auto* record = GetRecord3ds<fcolor3ds>(FindBelow3ds(solid, tag)))
            color = *record;
}

void ReadGradient(chunk3ds* gradient, background3ds& bg) {
    if (const auto* middle = GetRecord3ds<float>(gradient))
        bg.gradientmid = *middle;
    // Chunks of one tag are matched to the colours by their order: the second COLOR_F is
    // gradient2. The second pass does the same with the linear ones and overwrites what the first
    // has found.
    for (const std::uint32_t tag : {COLOR_F, LIN_COLOR_F}) {
        chunk3ds* chunk = FindChild3ds(gradient, tag);
        for (const auto color : kGradient) {
            if (const auto* record = GetRecord3ds<fcolor3ds>(chunk))
                bg.*color = *record;
            // Goes on behind the chunk just used and passes over other tags. When there are fewer
            // than three, chunk becomes null, stays so, and the remaining colours keep their
            // values.
            FindNextChunk3ds(chunk ? chunk->sibling : nullptr, tag, &chunk);
        }
    }
}

// The values of the one kind of colour that comes first, then those of the other, which count more.
void ReadAmbient(chunk3ds* ambient, fcolor3ds& color) {
    // A byte of 128 gives 0.5, and 255 gives about 0.996, so bytes don't reach 1.
    constexpr float kByte = 1 / 256.0f;
    constexpr std::pair<std::uint32_t, std::uint32_t> kTags[] = {{COLOR_F, COLOR_24},
                                                                 {LIN_COLOR_F, LIN_COLOR_24}};
    // Within a pair, floats win over bytes. The linear pair comes second, so LIN_COLOR_24 wins
    // even over COLOR_F.
    for (const auto& [floattag, bytetag] : kTags) {
        if (const auto* floats = GetChildRecord3ds<fcolor3ds>(ambient, floattag))
            color = *floats;
        else if (const auto* bytes = GetChildRecord3ds<bytecolor3ds>(ambient, bytetag))
            color = {bytes->r * kByte, bytes->g * kByte, bytes->b * kByte};
    }
}

// Value has to be the very type that the chunk's record has in memory, as the data is taken for
// one. The value is copied before the data is given up, since record points into it.
template <typename Value> void ReadValue(chunk3ds* parent, std::uint32_t tag, Value& value) {
    chunk3ds* chunk = FindChild3ds(parent, tag);
    if (const auto* record = GetRecord3ds<Value>(chunk))
        value = *record;
    FreeFileChunkData3ds(chunk);
}

// A record that is already there is returned with its content, and a new one is zeroed. Null means
// an error was pushed.
template <typename Record> Record* Create(Record** record) {
    if (!record) {
        PushErrList3ds(ERR_INVALID_ARG);
        return nullptr;
    }
    if (!*record)
        *record = Allocate3ds<Record>(1);
    return *record;
}

// The MDATA to read from; null when there is none.
chunk3ds* FindSettings(const database3ds* db, const void* record) {
    if (db && record)
        return FindSection3ds(db, MDATA);
    PushErrList3ds(ERR_INVALID_ARG);
    return nullptr;
}

// The MDATA to write to; null after an error.
chunk3ds* AddSettings(database3ds* db, const void* record) {
    if (record)
        return CheckDatabase3ds(db) ? FindOrAddSection3ds(db, MDATA) : nullptr;
    PushErrList3ds(ERR_INVALID_ARG);
    return nullptr;
}

// One chunk tells which background is in use. It goes where one stood, or where it belongs.
void PutUse(chunk3ds* settings, std::int32_t type) {
    chunk3ds* place = nullptr;
    // DeleteChunk3ds empties a chunk but leaves it linked under NULL_CHUNK. So the search moves on
    // to the next one of the tag, and place can still be given a new tag below.
    for (const Use& use : kUses)
        while (chunk3ds* former = FindChild3ds(settings, use.tag)) {
            DeleteChunk3ds(former);
            place = place ? place : former;
        }

    // NoBackground3ds matches no entry: the former chunks then stay empty, and none is added.
    for (const Use& use : kUses) {
        if (use.type != type)
            continue;
        if (place)
            place->tag = use.tag;
        else
            AddChunk3ds(settings, use.tag);
    }
}

} // namespace

void InitBackground3ds(background3ds** bg) {
    if (background3ds* created = Create(bg)) {
        *created = {};
        created->gradientmid = 0.5f;
    }
}

void InitMeshSet3ds(meshset3ds** ms) {
    // The values go by the order of the fields in meshset3ds: three scales and biases of 1, a
    // shadow map of 512, a filter of 3, the ambient colour and the origin. Moving a field there
    // changes what they mean here.
    if (meshset3ds* created = Create(ms))
        *created = {1, 1, 1, 512, 3, {0.39216f, 0.39216f, 0.39216f}, DefPoint3ds};
}

void ReleaseBackground3ds(background3ds** bg) {
    if (!bg || !*bg)
        return;
    // The name goes first, while the record that holds its pointer is still there.
    sm_free((*bg)->bitmap);
    sm_free(std::exchange(*bg, nullptr));
}

void ReleaseMeshSet3ds(meshset3ds** ms) {
    if (ms)
        sm_free(std::exchange(*ms, nullptr));
    else
        PushErrList3ds(ERR_INVALID_ARG);
}

void GetBackground3ds(database3ds* db, background3ds** bg) {
    chunk3ds* settings = FindSettings(db, bg);
    if (!settings)
        return;
    InitBackground3ds(bg);
    if (!*bg)
        return;

    // Without the chunk the name stays null; a chunk without text gives an empty name.
    if (chunk3ds* bitmap = FindChild3ds(settings, BIT_MAP))
        SetText3ds((*bg)->bitmap, GetText3ds(bitmap));
    ReadSolid(FindChild3ds(settings, SOLID_BGND), (*bg)->solid);
    ReadGradient(FindChild3ds(settings, V_GRADIENT), **bg);
    // The first match stays: a database with both USE_BIT_MAP and USE_SOLID_BGND has a bitmap
    // background. This relies on InitBackground3ds having set the type to NoBackground3ds.
    for (const Use& use : kUses)
        if ((*bg)->type == NoBackground3ds && FindChild3ds(settings, use.tag))
            (*bg)->type = use.type;
}

void GetMeshSet3ds(database3ds* db, meshset3ds** ms) {
    chunk3ds* settings = FindSettings(db, ms);
    if (!settings)
        return;
    InitMeshSet3ds(ms);
    if (!*ms)
        return;

    // A setting without a chunk keeps the value from InitMeshSet3ds.
    ReadValue(settings, MASTER_SCALE, (*ms)->masterscale);
    ReadValue(settings, LO_SHADOW_BIAS, (*ms)->shadowbias);
    ReadValue(settings, RAY_BIAS, (*ms)->raybias);
    ReadValue(settings, SHADOW_MAP_SIZE, (*ms)->shadowmapsize);
    ReadValue(settings, SHADOW_FILTER, (*ms)->shadowfilter);
    ReadValue(settings, O_CONSTS, (*ms)->oconsts);
    ReadAmbient(FindChild3ds(settings, AMBIENT_LIGHT), (*ms)->ambient);
}

void PutBackground3ds(database3ds* db, const background3ds* bg) {
    chunk3ds* settings = AddSettings(db, bg);
    if (!settings)
        return;
    // The chunk starts with an empty text record and then gets its own copy of the name, so the
    // caller's pointer is not shared. A null name is stored as an empty text and is read back as
    // one.
    chunk3ds* bitmap = PutRecord3ds(settings, BIT_MAP, textdata3ds{});
    if (bitmap && bitmap->data)
        SetText3ds(static_cast<textdata3ds*>(bitmap->data)->text, bg->bitmap);

    chunk3ds* solid = nullptr;
    // Empties a chunk that is already there, so that old colours don't stand before the new ones.
    ReplaceOrAddChild3ds(settings, SOLID_BGND, &solid);
    AddColor(solid, bg->solid);

    chunk3ds* gradient = PutRecord3ds(settings, V_GRADIENT, bg->gradientmid);
    for (const auto color : kGradient)
        AddColor(gradient, bg->*color);
    PutUse(settings, bg->type);
}

void PutMeshSet3ds(database3ds* db, const meshset3ds* ms) {
    chunk3ds* settings = AddSettings(db, ms);
    if (!settings)
        return;

    // The version is set when the database is written.
    PutRecord3ds(settings, MESH_VERSION, std::int32_t(0));
    PutRecord3ds(settings, MASTER_SCALE, ms->masterscale);
    PutRecord3ds(settings, LO_SHADOW_BIAS, ms->shadowbias);
    PutRecord3ds(settings, SHADOW_MAP_SIZE, ms->shadowmapsize);
    PutRecord3ds(settings, SHADOW_FILTER, ms->shadowfilter);
    PutRecord3ds(settings, RAY_BIAS, ms->raybias);
    chunk3ds* ambient = nullptr;
    ReplaceOrAddChild3ds(settings, AMBIENT_LIGHT, &ambient);
    AddColor(ambient, ms->ambient);
    PutRecord3ds(settings, O_CONSTS, ms->oconsts);
}

void CopyBackground3ds(database3ds* target, database3ds* source) {
    CopySettings3ds(target, source, MDATA,
                    {BIT_MAP, USE_BIT_MAP, SOLID_BGND, USE_SOLID_BGND, V_GRADIENT, USE_V_GRADIENT});
}

void CopyMeshSet3ds(database3ds* target, database3ds* source) {
    // The same eight tags that PutMeshSet3ds writes, among them MESH_VERSION, which GetMeshSet3ds
    // does not read.
    CopySettings3ds(target, source, MDATA,
                    {MASTER_SCALE, LO_SHADOW_BIAS, SHADOW_MAP_SIZE, SHADOW_FILTER, RAY_BIAS, O_CONSTS,
                     AMBIENT_LIGHT, MESH_VERSION});
}
