#pragma once

#include "kbaselib/kstring.h"
#include "ozafilesdk/geometryformats/kobjstatements.h"
#include "ozafilesdk/nodes/kozacolor.h"

#include <map>
#include <optional>
#include <set>

namespace ozaplugins_200602 {

class KOzaMaterial;
class KOzaMesh;
class KOzaSdkManager;
class KOzaTexture;

/// What a "usemtl" statement puts on the faces behind it.
struct KObjMaterial {
    KOzaMaterial* Material = nullptr;
    /// Null for a material without an image.
    KOzaTexture* Texture = nullptr;

    // The mesh at work, and where it has them.
    const KOzaMesh* Mesh = nullptr;
    int MaterialIndex = -1;
    int TextureIndex = -1;
};

/// Makes the materials that an OBJ file names, as its MTL files describe them.
class KObjMaterials {
public:
    /// For the OBJ file of that name.
    KObjMaterials(KOzaSdkManager& manager, const KString& fileName)
        : mManager(manager), mFileName(fileName) {}

    /// Takes what a "mtllib" statement names: one file, or several with blanks between them. False when any
    /// is missing. Of two materials with one name, the first counts.
    bool OpenLibrary(std::string_view names);

    /// The material of a "usemtl" statement, made when it is named first. One that no MTL file has looks like
    /// any new material, and the message gets a line about it.
    KObjMaterial& ReadMaterial(std::string_view name, KString& message);

private:
    /// What an MTL file says of a material.
    struct Description {
        std::optional<KOzaColor> Ambient;
        std::optional<KOzaColor> Diffuse;
        std::optional<KOzaColor> Specular;
        std::optional<double> Shininess;
        std::optional<double> Opacity;
        bool HasDissolve = false;
        int IlluminationModel = 2;
        KString Image;
    };

    bool OpenFile(const KString& name);
    /// False when the file can't be read to its end.
    bool ReadDescriptions(KObjStatements& statements, const KString& path);
    void ReadStatement(Description& description, const KObjStatements& statement, const KString& path) const;
    KString FindName(std::string_view text) const;
    void MakeMaterial(KObjMaterial& made, const KString& name, const Description& description);

    KOzaSdkManager& mManager;
    KString mFileName;
    std::set<KString> mOpenedFiles;
    std::map<KString, Description> mDescriptions;
    std::map<KString, KString> mNamesByFirstWord;
    std::map<KString, KObjMaterial> mMaterials;
};

} // namespace ozaplugins_200602
