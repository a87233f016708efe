/*
 * Opens the motion file for reading and presets three import options: points come in as optical
 * segments, exact zeros count as occluded, and occluded points stay at their last valid position.
 */
#include "ozafilesdk/motion/kozareaderadaptiveoptics.h"

#include "ozafilesdk/motion/kozafileadaptiveoptics.h"

namespace ozaplugins_200602 {

IOzaFileMotionBase* KOzaReaderAdaptiveOptics::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileAdaptiveOptics>(fileName, "r");
}

void KOzaReaderAdaptiveOptics::SetReadOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kImportAsOpticalSegments, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kImportExactZeroAsOccluded, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kImportSetOccludedToLastValidPosition, kOptionOn);
}

} // namespace ozaplugins_200602
