#pragma once

#include "host/api/mfngeometry.h"
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"

/// How some polygons of a node look, or a whole surface does: a material, and images on it.
///
/// The host has one shader for the two, so polygons of one material with other images look different.
struct FaceAttributes {
    struct Texture {
        const ozaplugins_200602::KOzaTexture* Image;
        ozaplugins_200602::KOzaLayerElementTexture::EBlendMode BlendMode;
        /// By which the image lies on a mesh.
        ozaplugins_200602::KString UVSetName;
    };

    /// Null for none.
    const ozaplugins_200602::KOzaMaterial* Material = nullptr;
    /// The lowest one first.
    ozaplugins_200602::KSdkVector<Texture> Textures;
    /// Those of the host's mesh.
    MIntArray Polygons;
};

/// In the order in which polygons first show them.
ozaplugins_200602::KSdkVector<FaceAttributes> FindFaceAttributes(const ozaplugins_200602::KOzaMesh& mesh,
                                                                 const MFnMesh& hostMesh);
FaceAttributes FindFaceAttributes(const ozaplugins_200602::KOzaNurb& nurb);
