/*
 * Reads lights out of a 3DS database into records and writes records back as chunks. A light is an
 * N_DIRECT_LIGHT chunk below a named object, and a DL_SPOTLIGHT chunk below that makes it a spot
 * light; in the record, spot tells the same by being null or not. The getters only find the
 * object, and GetLightEntryChunk3ds then resets the record and fills it. PutLight3ds goes the
 * other way and decides by the spot pointer alone what it writes.
 */
#include "ozafilesdk/3dsftk/3dslight.h"

#include <utility>

namespace {

// These follow the order of the fields in spotlight3ds, so a field added there needs its value at
// the same place here. ReadSpot leaves them standing for each number that a file does not give.
constexpr spotlight3ds kSpot = {{1, 1, 1}, 44,  45, 0,        1,        False3ds, False3ds, False3ds, 1,
                                3,         512, 1,  False3ds, False3ds, False3ds, False3ds, nullptr};

void ReleaseSpot(light3ds* light) {
    // The projector's text hangs on the spot part, so it has to go first.
    if (light->spot)
        sm_free(light->spot->projector);
    sm_free(std::exchange(light->spot, nullptr));
}

void ReadLightChild(light3ds& light, chunk3ds* child) {
    const auto readFloat = [child](float& value) {
        if (const auto* record = GetRecord3ds<float>(child))
            value = *record;
    };

    switch (child->tag) {
    case COLOR_F:
        // Both kinds of colour set the same field; when a light has both, the later child wins.
        if (const auto* color = GetRecord3ds<fcolor3ds>(child))
            light.color = *color;
        return;
    case COLOR_24:
        // Bytes are scaled so that 255 gives 1: a red of 51 becomes 0.2.
        if (const auto* color = GetRecord3ds<bytecolor3ds>(child))
            light.color = {color->r / 255.0f, color->g / 255.0f, color->b / 255.0f};
        return;
    case DL_OFF:
        // A flag has no data to read. That its chunk is there is the whole message.
        light.off = True3ds;
        return;
    case DL_ATTENUATE:
        light.attenuate = True3ds;
        return;
    case DL_EXCLUDE:
        // There is one chunk for each excluded object, so the list grows by one name at a time.
        return AddToNameList3ds(&light.exclude, GetText3ds(child));
    case DL_INNER_RANGE:
        return readFloat(light.innerrange);
    case DL_OUTER_RANGE:
        return readFloat(light.outerrange);
    case DL_MULTIPLIER:
        return readFloat(light.multiplier);
    default:
        return;
    }
}

void ReadSpot(spotlight3ds& spot, chunk3ds* chunk) {
    if (const auto* data = GetRecord3ds<spotdata3ds>(chunk)) {
        spot.target = data->target;
        spot.hotspot = data->hotspot;
        spot.falloff = data->falloff;
    }
    // Only this chunk holds the light's own shadow values, so it alone sets localshadow.
    if (const auto* shadow = GetChildRecord3ds<localshadowdata3ds>(chunk, DL_LOCAL_SHADOW2)) {
        spot.localshadow = True3ds;
        spot.shadowbias = shadow->bias;
        spot.shadowfilter = shadow->filter;
        spot.shadowmapsize = shadow->mapsize;
    }
    if (chunk3ds* projector = FindChild3ds(chunk, DL_SPOT_PROJECTOR)) {
        spot.useprojector = True3ds;
        SetText3ds(spot.projector, GetText3ds(projector));
    }
    const auto has = [chunk](std::uint32_t tag) { return FindChild3ds(chunk, tag) != nullptr; };
    spot.rayshadows = has(DL_RAYSHAD);
    // DL_LOCAL_SHADOW counts as casting shadows too. AddSpot writes it together with the light's
    // own shadow values, so a light with such values reads back with castshadows set.
    spot.castshadows = has(DL_SHADOWED) || has(DL_LOCAL_SHADOW);
    spot.showcone = has(DL_SEE_CONE);
    spot.rectangular = has(DL_SPOT_RECTANGULAR);
    spot.overshoot = has(DL_SPOT_OVERSHOOT);

    const auto readFloat = [chunk](std::uint32_t tag, float& value) {
        if (const auto* record = GetChildRecord3ds<float>(chunk, tag))
            value = *record;
    };
    // A missing chunk leaves the start value, which is why AddSpot can leave out an aspect of 1.
    readFloat(DL_SPOT_ROLL, spot.roll);
    readFloat(DL_SPOT_ASPECT, spot.aspect);
    readFloat(DL_RAY_BIAS, spot.raybias);
}

void AddSpot(chunk3ds* light, const spotlight3ds& spot) {
    chunk3ds* chunk = AddRecord3ds(light, DL_SPOTLIGHT, spotdata3ds{spot.target, spot.hotspot, spot.falloff});
    const auto addFlag = [chunk](std::uint32_t tag, std::uint32_t flag) {
        // Only True3ds itself counts as set; another value that is not zero writes no chunk.
        if (flag == True3ds)
            AddChunk3ds(chunk, tag);
    };

    AddRecord3ds(chunk, DL_SPOT_ROLL, spot.roll);
    if (spot.aspect != 1)
        AddRecord3ds(chunk, DL_SPOT_ASPECT, spot.aspect);
    addFlag(DL_SHADOWED, spot.castshadows);
    addFlag(DL_RAYSHAD, spot.rayshadows);
    AddRecord3ds(chunk, DL_RAY_BIAS, spot.raybias);
    if (spot.localshadow == True3ds) {
        AddChunk3ds(chunk, DL_LOCAL_SHADOW);
        AddRecord3ds(chunk, DL_LOCAL_SHADOW2,
                     localshadowdata3ds{spot.shadowbias, spot.shadowfilter, spot.shadowmapsize});
    }
    addFlag(DL_SPOT_RECTANGULAR, spot.rectangular);
    addFlag(DL_SEE_CONE, spot.showcone);
    addFlag(DL_SPOT_OVERSHOOT, spot.overshoot);
    if (spot.useprojector == True3ds)
        AddText3ds(chunk, DL_SPOT_PROJECTOR, spot.projector);
}

bool IsSpotlight(chunk3ds* object) {
    return FindBelow3ds(FindBelow3ds(object, N_DIRECT_LIGHT), DL_SPOTLIGHT) != nullptr;
}

void GetByIndex(database3ds* db, std::uint32_t kind, std::uint32_t index, light3ds** light) {
    if (!light)
        PushErrList3ds(ERR_INVALID_ARG);
    else if (CheckDatabase3ds(db))
        if (chunk3ds* object = FindNamedObjectByIndex3ds(db, kind, index))
            GetLightEntryChunk3ds(object, light);
}

void GetByName(database3ds* db, const char* name, bool isSpot, light3ds** light) {
    chunk3ds* object = nullptr;
    if (!light)
        PushErrList3ds(ERR_INVALID_ARG);
    else if (CheckDatabase3ds(db))
        FindNamedObject3ds(db, name, &object);
    // A name can belong to an object of any kind. What has no spot part counts as an omni light
    // here, so a mesh goes on to GetLightEntryChunk3ds, which records ERR_WRONG_OBJECT. Asked for
    // as a spot light, the same mesh is passed over and the record stays untouched.
    if (object && IsSpotlight(object) == isSpot)
        GetLightEntryChunk3ds(object, light);
}

} // namespace

void InitLight3ds(light3ds** light) {
    if (!light) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!*light)
        *light = Allocate3ds<light3ds>(1);
    if (!*light)
        return;

    // The list has to go before the assignment below overwrites its pointer. The spot pointer is
    // carried across that assignment instead, so a spot part survives the reset.
    ReleaseNameList3ds(&(*light)->exclude);
    spotlight3ds* spot = (*light)->spot;
    **light = {{},      {0, 0, 0}, {0.708852f, 0.708852f, 0.708852f}, 1, False3ds, False3ds, 10, 100,
               nullptr, spot};
    InitNameList3ds(&(*light)->exclude, 0);
}

void InitSpotlight3ds(light3ds** light) {
    InitLight3ds(light);
    if (!light || !*light)
        return;
    // InitLight3ds kept a former spot part. It is released with its projector before a new one
    // takes its place; if that cannot be allocated, the record is left as an omni light.
    ReleaseSpot(*light);
    (*light)->spot = Allocate3ds<spotlight3ds>(1);
    if ((*light)->spot)
        *(*light)->spot = kSpot;
}

void ReleaseLight3ds(light3ds** light) {
    if (!light)
        return;
    // A null argument is passed over in silence, but a pointer to no record is an error.
    if (!*light) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    ReleaseNameList3ds(&(*light)->exclude);
    ReleaseSpot(*light);
    sm_free(std::exchange(*light, nullptr));
}

void GetLightEntryChunk3ds(chunk3ds* namedobject, light3ds** light) {
    if (!namedobject || !light) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    chunk3ds* chunk = FindChild3ds(namedobject, N_DIRECT_LIGHT);
    if (!chunk) {
        PushErrList3ds(ERR_WRONG_OBJECT);
        return;
    }
    chunk3ds* spot = FindBelow3ds(chunk, DL_SPOTLIGHT);
    if (spot)
        InitSpotlight3ds(light);
    else
        InitLight3ds(light);
    if (HasFailed3ds() || !*light)
        return;

    SetName3ds((*light)->name, GetText3ds(namedobject));
    if (const auto* position = GetRecord3ds<point3ds>(chunk))
        (*light)->position = *position;
    // The first recorded error ends the loop and leaves the record partly filled, so a caller has
    // to look at the errors before using it.
    for (chunk3ds* child = chunk->children; child && !HasFailed3ds(); child = child->sibling)
        ReadLightChild(**light, child);
    if (spot && (*light)->spot)
        ReadSpot(*(*light)->spot, spot);
}

void GetOmnilightByIndex3ds(database3ds* db, std::uint32_t index, light3ds** light) {
    GetByIndex(db, OmniLights3ds, index, light);
}

void GetSpotlightByIndex3ds(database3ds* db, std::uint32_t index, light3ds** light) {
    GetByIndex(db, DL_SPOTLIGHT, index, light);
}

void GetOmnilightByName3ds(database3ds* db, const char* name, light3ds** light) {
    GetByName(db, name, false, light);
}

void GetSpotlightByName3ds(database3ds* db, const char* name, light3ds** light) {
    GetByName(db, name, true, light);
}

void PutLight3ds(database3ds* db, const light3ds* light) {
    if (!light) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!CheckDatabase3ds(db))
        return;

    chunk3ds* keptdata = nullptr;
    chunk3ds* object = PutNamedObject3ds(db, light->name, &keptdata);
    chunk3ds* chunk = AddRecord3ds(object, N_DIRECT_LIGHT, light->position);
    // The colour goes out as floats, so it does not get rounded to steps of 1/255.
    AddRecord3ds(chunk, COLOR_F, light->color);
    putTagFloat(chunk, DL_OUTER_RANGE, &light->outerrange);
    putTagFloat(chunk, DL_INNER_RANGE, &light->innerrange);
    putTagFloat(chunk, DL_MULTIPLIER, &light->multiplier);
    if (light->off == True3ds)
        AddChunk3ds(chunk, DL_OFF);
    if (light->attenuate == True3ds)
        AddChunk3ds(chunk, DL_ATTENUATE);
    for (std::uint32_t i = 0; light->exclude && i < light->exclude->count; ++i)
        AddText3ds(chunk, DL_EXCLUDE, light->exclude->names[i]);
    if (light->spot)
        AddSpot(chunk, *light->spot);

    // The kept data needs an owner: it moves below the new light chunk or, when that could not be
    // made, is released here.
    if (chunk && keptdata)
        AddChild3ds(chunk, keptdata);
    else
        ReleaseChunk3ds(&keptdata);
}

void putTagFloat(chunk3ds* parent, std::uint32_t tag, const float* value) {
    // PutLight3ds passes its chunk unchecked. If it is null, each number that should have gone
    // into it records an error.
    if (parent && value)
        AddRecord3ds(parent, tag, *value);
    else
        PushErrList3ds(ERR_INVALID_ARG);
}
