/*
 * Fits the marker writer of KOzaWriterMotionBase to TRC files by its file object, options and
 * description.
 */
#pragma once

#include "ozafilesdk/motion/kozawritermotionbase.h"

namespace ozaplugins_200602 {

class KOzaWriterMotionAnalysisTrc : public KOzaWriterMotionBase {
public:
    explicit KOzaWriterMotionAnalysisTrc(KOzaSdkManager& manager)
        : KOzaWriterMotionBase(manager, "Motion Analysis TRC File Exporter") {}

protected:
    IOzaFileMotionBase* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
};

} // namespace ozaplugins_200602
