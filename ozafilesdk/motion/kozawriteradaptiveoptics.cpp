/*
 * Opens the AOA or MCD file and turns off export from global positions;
 * KOzaWriterMotionBase::WriteMotion samples the markers and prints them.
 */
#include "ozafilesdk/motion/kozawriteradaptiveoptics.h"

#include "ozafilesdk/motion/kozafileadaptiveoptics.h"

namespace ozaplugins_200602 {

IOzaFileMotionBase* KOzaWriterAdaptiveOptics::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileAdaptiveOptics>(fileName, "w");
}

void KOzaWriterAdaptiveOptics::SetWriteOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kExportFromGlobalPosition, kOptionOff);
}

} // namespace ozaplugins_200602
