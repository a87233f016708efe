#pragma once

#include "ozafilesdk/motion/kozafileacclaimasf.h"
#include "ozafilesdk/motion/kozamotionreader.h"

namespace ozaplugins_200602 {

/// Reads ASF files: a skeleton at rest, without a take. The options then have it for the AMC files that go
/// with it.
class KOzaReaderAcclaimAsf : public KOzaMotionFileReader<KOzaFileAcclaimAsf> {
public:
    using KOzaMotionFileReader::KOzaMotionFileReader;

protected:
    KOzaFileAcclaimAsf* CreateFileObject(const char* fileName) override;
    bool ReadOptions(KStreamOptionsMotion& options) override;
    bool ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;
};

} // namespace ozaplugins_200602
