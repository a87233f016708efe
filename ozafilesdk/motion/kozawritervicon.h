/*
 * Declares the exporter for C3D files, which supplies its own file object and stream options and
 * leaves the rest to KOzaWriterMotionBase.
 */
#pragma once

#include "ozafilesdk/motion/kozawritermotionbase.h"

namespace ozaplugins_200602 {

class KOzaWriterVicon : public KOzaWriterMotionBase {
public:
    explicit KOzaWriterVicon(KOzaSdkManager& manager)
        : KOzaWriterMotionBase(manager, "Vicon C3D File Exporter") {}

protected:
    IOzaFileMotionBase* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
};

} // namespace ozaplugins_200602
