/*
 * Gives text marker files their interface lookup and a test for an expected word.
 */
#include "ozafilesdk/motion/kozamarkertextfile.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

void* KOzaMarkerTextFile::IQuery(unsigned long interfaceId, int) {
    const bool isKnown = interfaceId == kInterfaceObject || interfaceId == kInterfaceMotionParser;
    return isKnown ? static_cast<IOzaFileMotionBase*>(this) : nullptr;
}

bool KOzaMarkerTextFile::ReadWord(const char* word) {
    KString found;
    // Blanks around the field are dropped before comparing, so " Units " matches "units".
    return GetString(found) && found.UnPad(KString::ePadBothEnds).CompareNoCase(word) == 0;
}

} // namespace ozaplugins_200602
