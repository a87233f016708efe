#pragma once

#include "ozafilesdk/motion/kozafileacclaimasf.h"
#include "ozafilesdk/motion/kozamotionwriter.h"

namespace ozaplugins_200602 {

/// What ASF and AMC files are written with.
void SetAcclaimOptions(KStreamOptionsMotion& options);

/// Writes ASF files: the skeleton of the scene's selected branch, as its default take has it. The options
/// then have it for the AMC files that go with it.
class KOzaWriterAcclaimAsf : public KOzaMotionFileWriter<KOzaFileAcclaimAsf> {
public:
    using KOzaMotionFileWriter::KOzaMotionFileWriter;

protected:
    KOzaFileAcclaimAsf* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
    bool WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;
    bool IsWholeWithoutFrames() const override { return true; }
};

} // namespace ozaplugins_200602
