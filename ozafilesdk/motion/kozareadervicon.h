/*
 * Adapts the common marker reader to C3D files by supplying the file object and the defaults,
 * while the base does the reading.
 */
#pragma once

#include "ozafilesdk/motion/kozareadermotionbase.h"

namespace ozaplugins_200602 {

class KOzaReaderVicon : public KOzaReaderMotionBase {
public:
    explicit KOzaReaderVicon(KOzaSdkManager& manager)
        : KOzaReaderMotionBase(manager, "Vicon C3D File Importer", "C3D") {}

protected:
    IOzaFileMotionBase* CreateFileObject(const char* fileName) override;
    void SetReadOptions(KStreamOptionsMotion& options) override;
};

} // namespace ozaplugins_200602
