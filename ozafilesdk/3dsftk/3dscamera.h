#pragma once

#include "ozafilesdk/3dsftk/dbase3ds.h"

/// Cameras of a 3DS database, as flat records that belong to the caller. Angles are in degrees.
struct camera3ds {
    char name[11];
    point3ds position;
    point3ds target;
    float roll;
    float fov;
    std::uint8_t showcone;
    float nearrange, farrange;
};

/// Creates a camera, or resets one.
void InitCamera3ds(camera3ds** cam);
void ReleaseCamera3ds(camera3ds** cam);

/// Without such an object the record stays as it is; one of another kind is an error by name.
void GetCameraByIndex3ds(database3ds* db, std::uint32_t index, camera3ds** cam);
void GetCameraByName3ds(database3ds* db, const char* name, camera3ds** cam);
void GetCameraEntry3ds(chunk3ds* namedobject, camera3ds** cam);

/// Replaces whatever object has that name; the camera goes behind the others.
void PutCamera3ds(database3ds* db, const camera3ds* cam);

inline std::uint32_t GetCameraCount3ds(database3ds* db) { return CountNamedObjects3ds(db, N_CAMERA); }
inline void GetCameraNameList3ds(database3ds* db, namelist3ds** list) {
    ListNamedObjects3ds(db, N_CAMERA, list);
}

/// By name, these take an object of any kind.
inline void DeleteCameraByName3ds(database3ds* db, const char* name) { DeleteNamedObjectByName3ds(db, name); }
inline void DeleteCameraByIndex3ds(database3ds* db, std::uint32_t index) {
    DeleteChunkTypeByIndex3ds(db, N_CAMERA, index);
}
inline void CopyCameraByName3ds(database3ds* target, database3ds* source, const char* name) {
    CopyNamedObjectByName3ds(target, source, name);
}
inline void CopyCameraByIndex3ds(database3ds* target, database3ds* source, std::uint32_t index) {
    CopyNamedObjectByIndex3ds(target, source, N_CAMERA, index);
}
