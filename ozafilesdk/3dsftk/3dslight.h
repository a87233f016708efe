#pragma once

#include "ozafilesdk/3dsftk/dbase3ds.h"

/// Lights of a 3DS database, as records that belong to the caller with all that they hold. Angles are in
/// degrees.

/// What a spot light has besides.
struct spotlight3ds {
    point3ds target;
    float hotspot, falloff;
    float roll;
    float aspect;
    std::uint8_t castshadows;
    std::uint32_t rayshadows;
    std::uint8_t localshadow; ///< the next three are the light's own
    float shadowbias, shadowfilter;
    std::int16_t shadowmapsize;
    float raybias;
    std::uint32_t rectangular;
    std::uint8_t showcone;
    std::uint8_t overshoot;
    std::uint8_t useprojector;
    char* projector; ///< an image file
};

struct light3ds {
    char name[11];
    point3ds position;
    fcolor3ds color;
    float multiplier;
    std::uint8_t off;
    std::uint8_t attenuate;
    float innerrange, outerrange;
    namelist3ds* exclude; ///< the objects that it does not light
    spotlight3ds* spot;   ///< null: an omni light
};

/// Create a light, or reset one. The first leaves the spot part of a record as it is: read each light into a
/// new one.
void InitLight3ds(light3ds** light);
void InitSpotlight3ds(light3ds** light);

/// Releasing no record is an error.
void ReleaseLight3ds(light3ds** light);

/// Without such a light the record stays as it is. By name, an object that is no light is an error for omni
/// lights.
void GetOmnilightByIndex3ds(database3ds* db, std::uint32_t index, light3ds** light);
void GetOmnilightByName3ds(database3ds* db, const char* name, light3ds** light);
void GetSpotlightByIndex3ds(database3ds* db, std::uint32_t index, light3ds** light);
void GetSpotlightByName3ds(database3ds* db, const char* name, light3ds** light);
void GetLightEntryChunk3ds(chunk3ds* namedobject, light3ds** light);

/// Take the place of whatever object has that name. The record tells whether it is a spot light.
void PutLight3ds(database3ds* db, const light3ds* light);
inline void PutOmnilight3ds(database3ds* db, const light3ds* light) { PutLight3ds(db, light); }
inline void PutSpotlight3ds(database3ds* db, const light3ds* light) { PutLight3ds(db, light); }

/// Adds a chunk with one number where the format expects it.
void putTagFloat(chunk3ds* parent, std::uint32_t tag, const float* value);

inline std::uint32_t GetOmnilightCount3ds(database3ds* db) { return CountNamedObjects3ds(db, OmniLights3ds); }
inline std::uint32_t GetSpotlightCount3ds(database3ds* db) { return CountNamedObjects3ds(db, DL_SPOTLIGHT); }
inline void GetOmnilightNameList3ds(database3ds* db, namelist3ds** list) {
    ListNamedObjects3ds(db, OmniLights3ds, list);
}
inline void GetSpotlightNameList3ds(database3ds* db, namelist3ds** list) {
    ListNamedObjects3ds(db, DL_SPOTLIGHT, list);
}

/// By name, these take an object of any kind. The index of an omni light counts spot lights as well.
inline void DeleteOmnilightByName3ds(database3ds* db, const char* name) {
    DeleteNamedObjectByName3ds(db, name);
}
inline void DeleteSpotlightByName3ds(database3ds* db, const char* name) {
    DeleteNamedObjectByName3ds(db, name);
}
inline void DeleteOmnilightByIndex3ds(database3ds* db, std::uint32_t index) {
    DeleteChunkTypeByIndex3ds(db, N_DIRECT_LIGHT, index);
}
inline void DeleteSpotlightByIndex3ds(database3ds* db, std::uint32_t index) {
    DeleteChunkTypeByIndex3ds(db, DL_SPOTLIGHT, index);
}
inline void CopyOmnilightByName3ds(database3ds* target, database3ds* source, const char* name) {
    CopyNamedObjectByName3ds(target, source, name);
}
inline void CopySpotlightByName3ds(database3ds* target, database3ds* source, const char* name) {
    CopyNamedObjectByName3ds(target, source, name);
}
inline void CopyOmnilightByIndex3ds(database3ds* target, database3ds* source, std::uint32_t index) {
    CopyNamedObjectByIndex3ds(target, source, N_DIRECT_LIGHT, index);
}
inline void CopySpotlightByIndex3ds(database3ds* target, database3ds* source, std::uint32_t index) {
    CopyNamedObjectByIndex3ds(target, source, DL_SPOTLIGHT, index);
}
