#pragma once

#include "plugin/import/faceattributes.h"

#include <cstdint>
#include <map>

/// The shaders of an import. What looks the same in the file shares one, with its textures.
class ImportedShaders {
public:
    struct Shader {
        MObject Node;
        /// The host's textures, one for each of the attributes.
        ozaplugins_200602::KSdkVector<MObject> Files;
    };

    /// Relative names of images count from the directory.
    explicit ImportedShaders(const ozaplugins_200602::KString& directory) : mDirectory(directory) {}

    /// Surfaces have their images placed in another way than meshes, for which there is no surface. What has
    /// no material gets a shader of its own.
    Shader Get(const FaceAttributes& face, const ozaplugins_200602::KOzaNurb* surface);

private:
    using KString = ozaplugins_200602::KString;
    /// All texts and numbers that a shader is made from.
    using Look =
        std::pair<ozaplugins_200602::KSdkVector<KString>, ozaplugins_200602::KSdkVector<std::uint64_t>>;

    Shader Create(const FaceAttributes& face, const ozaplugins_200602::KOzaNurb* surface) const;

    KString mDirectory;
    std::map<Look, Shader> mShaders;
};
