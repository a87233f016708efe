/*
 * Fits the marker writer of KOzaWriterMotionBase to one more format by its file object and
 * options.
 */
#pragma once

#include "ozafilesdk/motion/kozawritermotionbase.h"

namespace ozaplugins_200602 {

/// Writes AOA files and, with another name, MCD files.
class KOzaWriterAdaptiveOptics : public KOzaWriterMotionBase {
public:
    // isMcd picks the description and nothing else; CreateFileObject opens the same kind of file
    // for both.
    KOzaWriterAdaptiveOptics(KOzaSdkManager& manager, bool isMcd)
        : KOzaWriterMotionBase(manager,
                               isMcd ? "Superfluo MCD File Exporter" : "Adaptive Optics AOA File Exporter") {}

protected:
    IOzaFileMotionBase* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
};

} // namespace ozaplugins_200602
