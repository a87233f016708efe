/*
 * Opens the TRC file and sets its options, while KOzaWriterMotionBase::WriteMotion does the
 * sampling and printing.
 */
#include "ozafilesdk/motion/kozawritermotionanalysistrc.h"

#include "ozafilesdk/motion/kozafilemotionanalysistrc.h"

namespace ozaplugins_200602 {

IOzaFileMotionBase* KOzaWriterMotionAnalysisTrc::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileMotionAnalysisTrc>(fileName, "w");
}

void KOzaWriterMotionAnalysisTrc::SetWriteOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kUnusedSegments, kOptionOn);
    // With this off, WriteMotion flags hidden markers in the fourth coordinate instead of passing
    // them as visible.
    options.SetOption(KStreamOptionsMotion::kExportGapsAsValidData, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kExportFromGlobalPosition, kOptionOff);
}

} // namespace ozaplugins_200602
