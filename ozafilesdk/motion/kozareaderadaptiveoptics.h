/*
 * Serves two file formats with one reader: the constructor's flag picks only the two texts handed
 * to the base class, while opening the file and presetting the options are the same for both.
 */
#pragma once

#include "ozafilesdk/motion/kozareadermotionbase.h"

namespace ozaplugins_200602 {

/// Reads AOA files and, with another name, MCD files.
class KOzaReaderAdaptiveOptics : public KOzaReaderMotionBase {
public:
    KOzaReaderAdaptiveOptics(KOzaSdkManager& manager, bool isMcd)
        : KOzaReaderMotionBase(manager,
                               isMcd ? "Superfluo MCD File Importer" : "Adaptive Optics AOA File Importer",
                               isMcd ? "MCD" : "AOA") {}

protected:
    IOzaFileMotionBase* CreateFileObject(const char* fileName) override;
    void SetReadOptions(KStreamOptionsMotion& options) override;
};

} // namespace ozaplugins_200602
