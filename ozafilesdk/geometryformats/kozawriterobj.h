#pragma once

#include "kbaselib/kname.h"
#include "ozafilesdk/io/kozaimagefiles.h"
#include "ozafilesdk/io/kozaoutputfile.h"
#include "ozafilesdk/io/kozawriter.h"
#include "ozafilesdk/io/kstreamoptionsobj.h"

#include <map>

namespace ozaplugins_200602 {

class KOzaMaterial;
class KOzaStillMesh;
class KOzaTexture;

/// Writes OBJ files: each mesh of the scene as a group, in the places of the default take.
///
/// Materials go into an MTL file beside it, and their images are copied there. The scene keeps what the
/// format asks for: triangles in place of surfaces, and deformed points.
class KOzaWriterObj : public KOzaWriter {
public:
    explicit KOzaWriterObj(KOzaSdkManager& manager) : KOzaWriter(manager) {}

    /// Creates missing folders, too. Older files stay until the new ones are complete.
    bool FileCreate(const char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() const override { return mFile.IsCreated(); }

    KStreamOptions* GetWriteOptions() override { return KStreamOptionsObjCreate(); }
    bool Write(KOzaScene& scene, KStreamOptions* options) override;

    // Nothing has to be prepared or taken back.
    bool PreprocessScene(KOzaScene&) override { return false; }
    bool PostprocessScene(KOzaScene&) override { return false; }

private:
    /// What a face shows. The MTL file has a material for each such pair.
    struct Look {
        const KOzaMaterial* Material = nullptr;
        const KOzaTexture* Texture = nullptr;

        auto operator<=>(const Look&) const = default;
    };

    bool WriteScene(KOzaScene& scene);
    bool Finish();

    void WriteNode(KOzaNode& node);
    void WriteTextureCoordinates(const KOzaStillMesh& mesh);
    void WriteNormals(const KOzaStillMesh& mesh);
    void WriteFaces(const KOzaStillMesh& mesh);

    bool InitMtlLib();
    Look GetLook(const KOzaStillMesh& mesh, int polygon) const;
    const KString& FindObjMaterial(const Look& look);
    void WriteMaterial(const char* name, const Look& look);

    KOzaOutputFile mFile;
    KOzaOutputFile mMtlFile;
    KOzaImageCopies mImages;

    /// Faces without a material show this one. Null when the scene has no materials at all.
    KOzaMaterial* mDefaultMaterial = nullptr;
    /// The names that are in the MTL file.
    std::map<Look, KString> mObjMaterials;
    KCharPtrSet mMaterialNames;
    ozaplugins_200602_KBaselib::KNumberRenamingStrategy mMaterialRenaming;

    // The file counts all its vertices, coordinates and normals from 1 on. These are the numbers of the next
    // ones, and of the first ones of the mesh at work. Textures with U and V exchanged have coordinates of
    // their own.
    int mVertexBase = 1;
    int mTextureCoordinateBase = 1;
    int mNormalBase = 1;
    int mFirstVertex = 1;
    int mFirstTextureCoordinate[2] = {1, 1};
    int mFirstNormal = 1;
};

} // namespace ozaplugins_200602
