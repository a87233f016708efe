#pragma once

#include "ozafilesdk/motion/kozafilelumivexmov.h"
#include "ozafilesdk/motion/kozamotionreader.h"

namespace ozaplugins_200602 {

/// Reads MOV files: numbered markers, with their motion in a take named after the file. The options tell
/// which of translation, rotation and scaling the columns hold.
class KOzaReaderLumivexMov : public KOzaMotionFileReader<KOzaFileLumivexMov> {
public:
    using KOzaMotionFileReader::KOzaMotionFileReader;

protected:
    KOzaFileLumivexMov* CreateFileObject(const char* fileName) override;
    bool ReadOptions(KStreamOptionsMotion& options) override;
    bool ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    using Groups = KSdkVector<KOzaVectorKeyWriter::EKind>;
    /// As many columns as each line has, half the size that they have in the file.
    using Rows = KSdkVector<KSdkVector<float>>;

    bool ReadRows(const KStreamOptionsMotion& options, int columnCount, Rows& rows);
    bool CreateAnimation(const KStreamOptionsMotion& options, const KOzaNode& node, const Groups& groups,
                         const Rows& rows, int column);
};

} // namespace ozaplugins_200602
