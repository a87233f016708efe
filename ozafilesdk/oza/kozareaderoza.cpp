/*
 * Chooses between the old and the new block layout by the version of the file's first section.
 */
#include "ozafilesdk/oza/kozareaderoza.h"

namespace ozaplugins_200602 {

void KOzaReaderOza::FindLayout(IOzaObject& file) {
    const int version = file.ProjectGetSectionVersion(0);
    int major = 0;
    int minor = 0;
    int revision = 0;
    KOza::ProjectConvertVersionNumber(version, major, minor, revision);
    // Version 5800 occurs with both layouts, so there the presence of "Definitions" decides.
    // Otherwise major 5 with minor 7 is old, and minor 8 is not.
    const bool isBefore = version == 5800 ? file.FieldGetInstanceCount("Definitions") == 0
                                          : major < 5 || (major == 5 && minor < 8);
    file.SetIsBeforeVersion6(isBefore);
}

} // namespace ozaplugins_200602
