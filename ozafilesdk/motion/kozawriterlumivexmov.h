#pragma once

#include "ozafilesdk/motion/kozafilelumivexmov.h"
#include "ozafilesdk/motion/kozamotionwriter.h"

namespace ozaplugins_200602 {

/// Writes MOV files: where the selected nodes stand, how they are turned and scaled, as far as the options
/// say. Who reads them again must choose the same.
class KOzaWriterLumivexMov : public KOzaMotionFileWriter<KOzaFileLumivexMov> {
public:
    using KOzaMotionFileWriter::KOzaMotionFileWriter;

protected:
    KOzaFileLumivexMov* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
    bool WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;
};

} // namespace ozaplugins_200602
