#pragma once

#include "ozafilesdk/3dsftk/dbase3ds.h"

/// Materials of a 3DS database, as flat records. A record belongs to the caller, with the procedural data of
/// its maps.

/// The parameters of a procedural map are kept as they are.
struct bitmap3ds {
    char name[513];      ///< of the image file; empty: there is no map
    float percent;       ///< from 0 to 1
    std::int32_t tiling; ///< 1 tiled, 2 decal, 3 both
    std::uint8_t ignorealpha;
    std::int32_t filter; ///< 1: summed area
    float blur;
    std::uint8_t mirror;
    std::uint8_t negative;
    float uscale, vscale;
    float uoffset, voffset;
    float rotation; ///< in degrees
    std::int32_t
        source; ///< 0 plain, 1 alpha, 2 two tints, 3 the same by alpha, 4 a tint for red, green and blue
    fcolor3ds tint1, tint2;
    fcolor3ds redtint, greentint, bluetint;
    std::uint32_t sxpsize;
    std::uint8_t* sxpdata;
};

struct matmap3ds {
    bitmap3ds map, mask;
};

struct matreflect3ds {
    bitmap3ds map;
    std::uint8_t useautoreflect;
    std::uint8_t firstframeonly;
    std::uint8_t flatmirror;
    std::int32_t autoreflectsize;
    std::int32_t nthframe;
    bitmap3ds mask;
};

/// Colours and amounts go from 0 to 1.
struct material3ds {
    char name[17];
    fcolor3ds ambient, diffuse, specular;
    float shininess;
    float shinstrength;
    float reflectblur;
    float transparency;
    float xpfall; ///< below 0: inwards
    float selfillumpct;
    float wiresize;
    std::int32_t shading;
    std::uint8_t usereflectblur;
    std::uint8_t usexpfall;
    std::uint8_t twosided;
    std::uint8_t selfillum;
    std::uint8_t additive;
    std::uint8_t usewire;
    std::uint8_t wireabsolute;
    std::uint8_t facemap;
    std::uint8_t soften;
    matmap3ds texturemap, texture2map, opacitymap, bumpmap, specularmap, shininessmap, selfillummap;
    matreflect3ds reflectmap;
};

/// Creates a material, or resets one, which keeps no procedural data: release a record before you use it
/// again.
void InitMaterial3ds(material3ds** mat);
void ReleaseMaterial3ds(material3ds** mat);
void InitBitmap3ds(bitmap3ds* map);

/// Without such a material the record stays as it is, and there is no error.
///
/// A chunk that the toolkit does not know is an error and ends the reading, unless ignoreftkerr3ds is set:
/// then it is passed over, and the error remains to tell of it.
void GetMaterialByIndex3ds(database3ds* db, std::uint32_t index, material3ds** mat);
void GetMaterialByName3ds(database3ds* db, const char* name, material3ds** mat);
void ReadMatEntryChunk3ds(chunk3ds* entry, material3ds** mat);
void GetBitmapChunk3ds(chunk3ds* mapchunk, bitmap3ds* map);

/// Takes the place of the material of that name.
void PutMaterial3ds(database3ds* db, const material3ds* mat);
void PutBitmapChunk3ds(chunk3ds* mapchunk, const bitmap3ds* map);

std::uint32_t GetMaterialCount3ds(database3ds* db);
void GetMaterialNameList3ds(database3ds* db, namelist3ds** list);
void DeleteMaterialByIndex3ds(database3ds* db, std::uint32_t index);
void DeleteMaterialByName3ds(database3ds* db, const char* name);
void CopyMaterialByIndex3ds(database3ds* target, database3ds* source, std::uint32_t index);
void CopyMaterialByName3ds(database3ds* target, database3ds* source, const char* name);
