#pragma once

#include "ozafilesdk/motion/kozafileascension.h"
#include "ozafilesdk/motion/kozamotionwriter.h"

namespace ozaplugins_200602 {

/// Writes BRD files: where the selected nodes stand and how they are turned. Sensors have numbers and no
/// names.
class KOzaWriterAscension : public KOzaMotionFileWriter<KOzaFileAscension> {
public:
    using KOzaMotionFileWriter::KOzaMotionFileWriter;

protected:
    KOzaFileAscension* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
    bool WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;
};

} // namespace ozaplugins_200602
