#pragma once

#include "host/api/mobject.h"
#include "kbaselib/ksdkvector.h"

/// What a surface shader of the host becomes on one geometry: a material, and a texture in some of the
/// layers.
struct KLayerMapping {
    struct Texture {
        int Layer;
        /// Among the textures of the layer.
        int Index;
        /// The host's texture.
        MObject File;
    };

    /// Among the materials of layer 0.
    int Material = -1;
    /// One for a layer at most.
    ozaplugins_200602::KSdkVector<Texture> Textures;

    /// Null for a layer where the shader shows nothing.
    const Texture* FindTexture(int layer) const {
        for (const Texture& texture : Textures)
            if (texture.Layer == layer)
                return &texture;
        return nullptr;
    }
};
