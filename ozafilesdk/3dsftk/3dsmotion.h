#pragma once

#include "ozafilesdk/3dsftk/kfnodes3ds.h"

/// The motion of objects, cameras and lights in a 3DS database, as flat records that belong to the caller
/// with all their keys.
///
/// A track is a count of keys, its flags, the keys, and as many values; a track without keys has no arrays.
/// Angles are in degrees, but those of rotations in radians; frames count from 0.

/// An object without a mesh, which only bears others, has this name and an instance name of its own.
constexpr char DummyName3ds[] = "$$$DUMMY";

struct kfmesh3ds {
    char name[11];
    char parent[ParentNameSize3ds]; ///< as its node is called in lists; empty for none
    std::uint16_t flags1, flags2;
    point3ds pivot;
    char instance[11];
    point3ds boundmin, boundmax;
    std::uint32_t poskeycount;
    std::uint16_t postrackflags;
    keyheader3ds* poskeys;
    point3ds* positions;
    std::uint32_t rotkeycount;
    std::uint16_t rottrackflags;
    keyheader3ds* rotkeys;
    kfrotkey3ds* rotations; ///< each relative to the one before
    std::uint32_t scalekeycount;
    std::uint16_t scaletrackflags;
    keyheader3ds* scalekeys;
    point3ds* scales;
    std::uint32_t morphkeycount;
    std::uint16_t morphtrackflags;
    keyheader3ds* morphkeys;
    morphname3ds* morphs; ///< objects that it changes to
    std::uint32_t hidekeycount;
    std::uint16_t hidetrackflags;
    keyheader3ds* hidekeys; ///< without values: each key shows it or hides it
    float morphsmooth;
};

struct kfcamera3ds {
    char name[11];
    char parent[ParentNameSize3ds];
    std::uint16_t flags1, flags2;
    std::uint32_t poskeycount;
    std::uint16_t postrackflags;
    keyheader3ds* poskeys;
    point3ds* positions;
    std::uint32_t fovkeycount;
    std::uint16_t fovtrackflags;
    keyheader3ds* fovkeys;
    float* fovs;
    std::uint32_t rollkeycount;
    std::uint16_t rolltrackflags;
    keyheader3ds* rollkeys;
    float* rolls;
    char targetparent[ParentNameSize3ds];
    std::uint32_t targetkeycount;
    std::uint16_t targettrackflags;
    keyheader3ds* targetkeys;
    point3ds* targetpositions;
    std::uint16_t targetflags1, targetflags2;
};

struct kfomni3ds {
    char name[11];
    char parent[ParentNameSize3ds];
    std::uint16_t flags1, flags2;
    std::uint32_t poskeycount;
    std::uint16_t postrackflags;
    keyheader3ds* poskeys;
    point3ds* positions;
    std::uint32_t colorkeycount;
    std::uint16_t colortrackflags;
    keyheader3ds* colorkeys;
    fcolor3ds* colors;
};

struct kfspot3ds {
    char name[11];
    char parent[ParentNameSize3ds];
    std::uint16_t flags1, flags2;
    std::uint32_t poskeycount;
    std::uint16_t postrackflags;
    keyheader3ds* poskeys;
    point3ds* positions;
    std::uint32_t colorkeycount;
    std::uint16_t colortrackflags;
    keyheader3ds* colorkeys;
    fcolor3ds* colors;
    std::uint32_t hotkeycount;
    std::uint16_t hottrackflags;
    keyheader3ds* hotkeys;
    float* hotspots;
    std::uint32_t fallkeycount;
    std::uint16_t falltrackflags;
    keyheader3ds* fallkeys;
    float* falloffs;
    std::uint32_t rollkeycount;
    std::uint16_t rolltrackflags;
    keyheader3ds* rollkeys;
    float* rolls;
    char targetparent[ParentNameSize3ds];
    std::uint32_t targetkeycount;
    std::uint16_t targettrackflags;
    keyheader3ds* targetkeys;
    point3ds* targetpositions;
    std::uint16_t targetflags1, targetflags2;
};

/// Create a record, or give one new tracks: so many keys each, all at frame 0 and with start values. A track
/// of 0 keys stays as it is.
void InitObjectMotion3ds(kfmesh3ds** m, std::uint32_t poskeys, std::uint32_t rotkeys, std::uint32_t scalekeys,
                         std::uint32_t morphkeys, std::uint32_t hidekeys);
void InitCameraMotion3ds(kfcamera3ds** m, std::uint32_t poskeys, std::uint32_t fovkeys,
                         std::uint32_t rollkeys, std::uint32_t targetkeys);
void InitOmnilightMotion3ds(kfomni3ds** m, std::uint32_t poskeys, std::uint32_t colorkeys);
void InitSpotlightMotion3ds(kfspot3ds** m, std::uint32_t poskeys, std::uint32_t colorkeys,
                            std::uint32_t hotkeys, std::uint32_t fallkeys, std::uint32_t rollkeys,
                            std::uint32_t targetkeys);

/// Read a node, and its target where it has one.
void GetObjectMotion3ds(chunk3ds* node, kfmesh3ds** m);
void GetCameraMotion3ds(chunk3ds* node, chunk3ds* targetnode, kfcamera3ds** m);
void GetOmnilightMotion3ds(chunk3ds* node, kfomni3ds** m);
void GetSpotlightMotion3ds(chunk3ds* node, chunk3ds* targetnode, kfspot3ds** m);

/// What can be done with the nodes of a kind, told by its record. Each operation also has a name for each
/// kind, below.
template <typename Record> struct motion3ds {
    /// Replaces a node of the same name and kind. The record stays the caller's.
    static void Put(database3ds* db, const Record* m);
    static void Release(Record** m);

    /// Without such a node the record stays as it is, and there is no error. By index, a spot light is only
    /// read when it has a target.
    static void GetByIndex(database3ds* db, std::uint32_t index, Record** m);
    static void GetByName(database3ds* db, const char* name, Record** m);

    static std::uint32_t GetCount(database3ds* db);
    static void GetNames(database3ds* db, namelist3ds** list);

    /// The target of a camera or a spot light goes along.
    static void DeleteByIndex(database3ds* db, std::uint32_t index);
    static void DeleteByName(database3ds* db, const char* name);
    static void CopyByIndex(database3ds* target, database3ds* source, std::uint32_t index);
    static void CopyByName(database3ds* target, database3ds* source, const char* name);
};

inline constexpr auto& PutObjectMotion3ds = motion3ds<kfmesh3ds>::Put;
inline constexpr auto& ReleaseObjectMotion3ds = motion3ds<kfmesh3ds>::Release;
inline constexpr auto& GetObjectMotionByIndex3ds = motion3ds<kfmesh3ds>::GetByIndex;
inline constexpr auto& GetObjectMotionByName3ds = motion3ds<kfmesh3ds>::GetByName;
inline constexpr auto& GetObjectNodeCount3ds = motion3ds<kfmesh3ds>::GetCount;
inline constexpr auto& GetObjectNodeNameList3ds = motion3ds<kfmesh3ds>::GetNames;
inline constexpr auto& DeleteObjectMotionByIndex3ds = motion3ds<kfmesh3ds>::DeleteByIndex;
inline constexpr auto& DeleteObjectMotionByName3ds = motion3ds<kfmesh3ds>::DeleteByName;
inline constexpr auto& CopyObjectMotionByIndex3ds = motion3ds<kfmesh3ds>::CopyByIndex;
inline constexpr auto& CopyObjectMotionByName3ds = motion3ds<kfmesh3ds>::CopyByName;

inline constexpr auto& PutCameraMotion3ds = motion3ds<kfcamera3ds>::Put;
inline constexpr auto& ReleaseCameraMotion3ds = motion3ds<kfcamera3ds>::Release;
inline constexpr auto& GetCameraMotionByIndex3ds = motion3ds<kfcamera3ds>::GetByIndex;
inline constexpr auto& GetCameraMotionByName3ds = motion3ds<kfcamera3ds>::GetByName;
inline constexpr auto& GetCameraNodeCount3ds = motion3ds<kfcamera3ds>::GetCount;
inline constexpr auto& GetCameraNodeNameList3ds = motion3ds<kfcamera3ds>::GetNames;
inline constexpr auto& DeleteCameraMotionByIndex3ds = motion3ds<kfcamera3ds>::DeleteByIndex;
inline constexpr auto& DeleteCameraMotionByName3ds = motion3ds<kfcamera3ds>::DeleteByName;
inline constexpr auto& CopyCameraMotionByIndex3ds = motion3ds<kfcamera3ds>::CopyByIndex;
inline constexpr auto& CopyCameraMotionByName3ds = motion3ds<kfcamera3ds>::CopyByName;

inline constexpr auto& PutOmnilightMotion3ds = motion3ds<kfomni3ds>::Put;
inline constexpr auto& ReleaseOmnilightMotion3ds = motion3ds<kfomni3ds>::Release;
inline constexpr auto& GetOmnilightMotionByIndex3ds = motion3ds<kfomni3ds>::GetByIndex;
inline constexpr auto& GetOmnilightMotionByName3ds = motion3ds<kfomni3ds>::GetByName;
inline constexpr auto& GetOmnilightNodeCount3ds = motion3ds<kfomni3ds>::GetCount;
inline constexpr auto& GetOmnilightNodeNameList3ds = motion3ds<kfomni3ds>::GetNames;
inline constexpr auto& DeleteOmnilightMotionByIndex3ds = motion3ds<kfomni3ds>::DeleteByIndex;
inline constexpr auto& DeleteOmnilightMotionByName3ds = motion3ds<kfomni3ds>::DeleteByName;
inline constexpr auto& CopyOmnilightMotionByIndex3ds = motion3ds<kfomni3ds>::CopyByIndex;
inline constexpr auto& CopyOmnilightMotionByName3ds = motion3ds<kfomni3ds>::CopyByName;

inline constexpr auto& PutSpotlightMotion3ds = motion3ds<kfspot3ds>::Put;
inline constexpr auto& ReleaseSpotlightMotion3ds = motion3ds<kfspot3ds>::Release;
inline constexpr auto& GetSpotlightMotionByIndex3ds = motion3ds<kfspot3ds>::GetByIndex;
inline constexpr auto& GetSpotlightMotionByName3ds = motion3ds<kfspot3ds>::GetByName;
inline constexpr auto& GetSpotlightNodeCount3ds = motion3ds<kfspot3ds>::GetCount;
inline constexpr auto& GetSpotlightNodeNameList3ds = motion3ds<kfspot3ds>::GetNames;
inline constexpr auto& DeleteSpotlightMotionByIndex3ds = motion3ds<kfspot3ds>::DeleteByIndex;
inline constexpr auto& DeleteSpotlightMotionByName3ds = motion3ds<kfspot3ds>::DeleteByName;
inline constexpr auto& CopySpotlightMotionByIndex3ds = motion3ds<kfspot3ds>::CopyByIndex;
inline constexpr auto& CopySpotlightMotionByName3ds = motion3ds<kfspot3ds>::CopyByName;
