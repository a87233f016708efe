#pragma once

#include "ozafilesdk/3dsftk/3dsprim.h"

/// What chunks hold in memory, by the layouts of chunktags3ds.cpp. A record owns its texts and arrays; all
/// are blocks of sm_malloc.
///
/// Chunks with one number hold just that: an std::int32_t, std::int16_t, std::uint8_t or float. Those with
/// one point or one colour hold a point3ds or an fcolor3ds.

struct bytecolor3ds {
    std::uint8_t r, g, b;
};

/// Names of objects, materials, files and applications.
struct textdata3ds {
    char* text;
};

template <typename Item> struct itemdata3ds {
    std::uint16_t count;
    Item* items;
};

/// MSH_MAT_GROUP.
struct matgroupdata3ds {
    char* name;
    itemdata3ds<std::uint16_t> faces;
};

struct blobdata3ds {
    std::uint32_t size;
    std::uint8_t* bytes;
};

/// MESH_TEXTURE_INFO, the mapping icon of a mesh.
struct meshtexinfo3ds {
    std::uint16_t maptype;
    float tilex, tiley;
    point3ds iconpos;
    float iconscale;
    float iconmatrix[12];
    float iconwidth, iconheight, cylheight;
};

/// MESH_MATRIX.
struct matrixdata3ds {
    float values[12];
};

/// MSH_BOXMAP.
struct boxmapdata3ds {
    char* names[6];
};

/// VIEW_TOP and the other sides; VIEW_USER.
struct viewdata3ds {
    point3ds target;
    float width;
};
struct userviewdata3ds {
    point3ds target;
    float values[4];
};

/// DL_SPOTLIGHT, DL_LOCAL_SHADOW2, N_CAMERA and CAM_RANGES.
struct spotdata3ds {
    point3ds target;
    float hotspot, falloff;
};
struct localshadowdata3ds {
    float bias, filter;
    std::int16_t mapsize;
};
struct cameradata3ds {
    point3ds position, target;
    float roll, lens;
};
struct rangedata3ds {
    float nearrange, farrange;
};

/// VIEWPORT_LAYOUT, VIEWPORT_DATA and VIEWPORT_SIZE.
struct viewportlayoutdata3ds {
    std::int16_t values[7];
};
struct viewportdata3ds {
    std::int16_t values[7];
    float zoom;
    point3ds center;
    float angles[2];
    char* camera;
};
struct viewportsizedata3ds {
    std::uint16_t values[4];
};

/// FOG, DISTANCE_CUE and LAYER_FOG, whose last value is a number of 32 bits.
struct fogdata3ds {
    std::uint32_t values[4];
};

/// MAT_ACUBIC.
struct autoreflectdata3ds {
    std::uint8_t unused[2];
    std::uint16_t flags;
    std::uint32_t size, nthframe;
};

/// KFHDR, KFSEG, NODE_HDR and BOUNDBOX.
struct kfheaderdata3ds {
    std::int16_t revision;
    char* filename;
    std::int32_t animlength;
};
struct segmentdata3ds {
    std::int32_t first, last;
};
struct nodeheaderdata3ds {
    char* name;
    std::uint16_t flags1, flags2;
    std::int16_t parentid;
};
struct boxdata3ds {
    point3ds minimum, maximum;
};

/// A rotation: the angle in radians, about an axis.
struct kfrotkey3ds {
    float angle, x, y, z;
};

/// The slot of an object's name in a morph track.
constexpr std::uint16_t MorphNameSize3ds = 13;
struct morphname3ds {
    char name[MorphNameSize3ds];
};

/// Tracks: as many keys and values as the header says. Hide tracks have no values.
template <typename Value> struct trackdata3ds {
    trackheader3ds header;
    keyheader3ds* keys;
    Value* values;
};
