#pragma once

#include "ozafilesdk/3dsftk/dbase3ds.h"

/// What a 3DS database says of its scene as a whole: the background, and the settings of meshes and shadows.
/// The records belong to the caller.

enum backgroundtype3ds : std::int32_t {
    NoBackground3ds = 0,
    SolidBackground3ds = 1,
    GradientBackground3ds = 2,
    BitmapBackground3ds = 3
};

struct background3ds {
    char* bitmap; ///< an image file, owned; null for none
    fcolor3ds solid;
    float gradientmid;
    fcolor3ds gradient1, gradient2, gradient3;
    std::int32_t type; ///< the one in use, of backgroundtype3ds
};

struct meshset3ds {
    float masterscale; ///< units for each unit of the file
    float shadowbias;
    float raybias;
    std::int16_t shadowmapsize;
    float shadowfilter;
    fcolor3ds ambient;
    point3ds oconsts; ///< the origin of constructions
};

/// Create a record, or reset one. A name that a background holds is not released.
void InitBackground3ds(background3ds** bg);
void InitMeshSet3ds(meshset3ds** ms);
void ReleaseBackground3ds(background3ds** bg);
void ReleaseMeshSet3ds(meshset3ds** ms);

/// A database without MDATA leaves the record as it is, also when it is null.
void GetBackground3ds(database3ds* db, background3ds** bg);
void GetMeshSet3ds(database3ds* db, meshset3ds** ms);

void PutBackground3ds(database3ds* db, const background3ds* bg);
void PutMeshSet3ds(database3ds* db, const meshset3ds* ms);

void CopyBackground3ds(database3ds* target, database3ds* source);
void CopyMeshSet3ds(database3ds* target, database3ds* source);
