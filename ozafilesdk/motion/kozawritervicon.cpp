/*
 * Opens a C3D file for binary writing and sets four stream options for it, two on and two off;
 * this code leaves all other options as they came.
 */
#include "ozafilesdk/motion/kozawritervicon.h"

#include "ozafilesdk/motion/kozafilevicon.h"

namespace ozaplugins_200602 {

IOzaFileMotionBase* KOzaWriterVicon::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileVicon>(fileName, "wb");
}

void KOzaWriterVicon::SetWriteOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kUnusedSegments, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kExportC3DRealFormat, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kExportGapsAsValidData, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kExportFromGlobalPosition, kOptionOff);
}

} // namespace ozaplugins_200602
