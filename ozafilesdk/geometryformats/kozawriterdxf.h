#pragma once

#include "ozafilesdk/geometryformats/kdxfshape.h"
#include "ozafilesdk/io/kozaoutputfile.h"
#include "ozafilesdk/io/kozawriter.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"

namespace ozaplugins_200602 {

class KOzaStillMesh;

/// Writes DXF files: each mesh of the scene as a polyface mesh, or several when it is large, on a layer of
/// its own, in the places of the default take. Of materials, the colour is kept as far as the palette has it.
///
/// The scene keeps what the format asks for: triangles in place of surfaces, and deformed points.
class KOzaWriterDxf : public KOzaWriter {
public:
    explicit KOzaWriterDxf(KOzaSdkManager& manager) : KOzaWriter(manager) {}

    /// An older file stays until the new one is complete.
    bool FileCreate(const char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() const override { return mFile.IsCreated(); }

    KStreamOptions* GetWriteOptions() override { return KStreamOptionsDxfCreate(); }
    bool Write(KOzaScene& scene, KStreamOptions* options) override;

    // Nothing has to be prepared or taken back.
    bool PreprocessScene(KOzaScene&) override { return false; }
    bool PostprocessScene(KOzaScene&) override { return false; }

private:
    void WriteLayerTable(KOzaNode& root);
    void WriteMesh(KOzaNode& node);
    void WriteParts(const KOzaStillMesh& mesh, const char* layer, const KSdkVector<KDxfFace>& faces);
    void WritePolyfaceMesh(const KOzaStillMesh& mesh, const char* layer, const KSdkVector<int>& points,
                           const KSdkVector<KDxfFace>& faces, int polygonCount);
    void WritePoints(const KOzaStillMesh& mesh, const char* layer, const KSdkVector<int>& points);
    void WriteFace(const char* layer, const KDxfFace& face);

    // Pairs.

    void WritePair(int code, const char* value);
    void WriteInteger(int code, int value);

    KOzaOutputFile mFile;
};

} // namespace ozaplugins_200602
