/*
 * Fixes the layout of version 6 for the reading that KOzaNativeReader does, without looking at the
 * file's version number.
 */
#pragma once

#include "ozafilesdk/oza/kozanativereader.h"

namespace ozaplugins_200602 {

/// Reads OZA files of version 6.
class KOzaReaderOza6 : public KOzaNativeReader {
public:
    KOzaReaderOza6(KOzaSdkManager& manager, KOzaIO& frontEnd) : KOzaNativeReader(manager, frontEnd) {}

protected:
    void FindLayout(IOzaObject& file) override { file.SetIsBeforeVersion6(false); }
};

} // namespace ozaplugins_200602
