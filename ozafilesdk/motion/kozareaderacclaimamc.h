#pragma once

#include "ozafilesdk/motion/kozafileacclaimamc.h"
#include "ozafilesdk/motion/kozamotionreader.h"

namespace ozaplugins_200602 {

/// Reads AMC files: the motion of a skeleton, as a new take of the nodes that an import of its ASF file made.
/// The options must have that skeleton: see KStreamOptionsMotion::SetASFScene.
class KOzaReaderAcclaimAmc : public KOzaMotionFileReader<KOzaFileAcclaimAmc> {
public:
    using KOzaMotionFileReader::KOzaMotionFileReader;

protected:
    KOzaFileAcclaimAmc* CreateFileObject(const char* fileName) override;
    bool ReadOptions(KStreamOptionsMotion& options) override;
    bool ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;
};

} // namespace ozaplugins_200602
