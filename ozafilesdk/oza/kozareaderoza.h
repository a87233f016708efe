#pragma once

#include "ozafilesdk/oza/kozanativereader.h"

namespace ozaplugins_200602 {

/// Reads OZA files of all versions before 6.
class KOzaReaderOza : public KOzaNativeReader {
public:
    KOzaReaderOza(KOzaSdkManager& manager, KOzaIO& frontEnd) : KOzaNativeReader(manager, frontEnd) {}

protected:
    /// The last of these versions already came with the layout of version 6, too.
    void FindLayout(IOzaObject& file) override;
};

} // namespace ozaplugins_200602
