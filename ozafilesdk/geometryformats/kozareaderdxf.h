#pragma once

#include "ozafilesdk/geometryformats/kdxfpairs.h"
#include "ozafilesdk/io/kozareader.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"

namespace ozaplugins_200602 {

/// Reads what has surfaces in DXF files: faces, polyface meshes and polygon meshes, also within blocks.
/// Drawings stand upright, in scenes whose Y axis points up.
class KOzaReaderDxf : public KOzaReader {
public:
    explicit KOzaReaderDxf(KOzaSdkManager& manager) : KOzaReader(manager) {}

    bool FileOpen(const char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() const override { return mPairs.IsOpen(); }

    KStreamOptions* GetReadOptions(bool) override { return KStreamOptionsDxfCreate(); }
    /// Adds to the scene. A file that is refused leaves nothing, and the error tells its line. But where it
    /// ends amid the entities, the nodes made until then stay.
    bool Read(KOzaScene& scene, KStreamOptions* options) override;

private:
    bool IsOurs();

    KString mFileName;
    KDxfPairs mPairs;
};

} // namespace ozaplugins_200602
