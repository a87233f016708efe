#pragma once

#include "ozafilesdk/geometryformats/kobjstatements.h"
#include "ozafilesdk/io/kozareader.h"
#include "ozafilesdk/io/kstreamoptionsobj.h"

namespace ozaplugins_200602 {

/// Reads OBJ files with their MTL files: each group becomes a node with a mesh, each rational B-spline
/// surface one with a NURBS. The message tells what else the file has.
class KOzaReaderObj : public KOzaReader {
public:
    explicit KOzaReaderObj(KOzaSdkManager& manager) : KOzaReader(manager) {}

    bool FileOpen(const char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() const override { return mStatements.IsOpen(); }

    KStreamOptions* GetReadOptions(bool) override { return KStreamOptionsObjCreate(); }
    /// Adds to the scene. A file that is refused leaves nothing, and the error tells its line.
    bool Read(KOzaScene& scene, KStreamOptions* options) override;

private:
    KString mFileName;
    KObjStatements mStatements;
};

} // namespace ozaplugins_200602
