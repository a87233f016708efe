/*
 * Opens C3D files in binary mode and sets the option defaults that the base reader asks for.
 */
#include "ozafilesdk/motion/kozareadervicon.h"

#include "ozafilesdk/motion/kozafilevicon.h"

namespace ozaplugins_200602 {

IOzaFileMotionBase* KOzaReaderVicon::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileVicon>(fileName, "rb");
}

void KOzaReaderVicon::SetReadOptions(KStreamOptionsMotion& options) {
    for (const auto option :
         {KStreamOptionsMotion::kUnusedSegments, KStreamOptionsMotion::kImportAsOpticalSegments,
          KStreamOptionsMotion::kImportSetOccludedToLastValidPosition,
          KStreamOptionsMotion::kImportActorPrefix})
        options.SetOption(option, kOptionOn);
    // The start already holds the header's value, so the offset is added to it.
    options.SetStart(options.GetStart() + static_cast<KOzaFileVicon&>(*mFile).GetTimeOffset());
}

} // namespace ozaplugins_200602
