#pragma once

#include "ozafilesdk/motion/kozafilepuppeteer.h"
#include "ozafilesdk/motion/kozamotionreader.h"

namespace ozaplugins_200602 {

/// Reads VPM files: a marker for each segment, with its motion in a take named after the file.
class KOzaReaderPuppeteer : public KOzaMotionFileReader<KOzaFilePuppeteer> {
public:
    using KOzaMotionFileReader::KOzaMotionFileReader;

protected:
    KOzaFilePuppeteer* CreateFileObject(const char* fileName) override;
    bool ReadOptions(KStreamOptionsMotion& options) override;
    /// What lies behind a damaged place is missing, and the user hears of it.
    bool ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    bool ReadNode(KOzaNode* parent, const KString& takeName, const KStreamOptionsMotion& options, bool first,
                  KString& name);
    bool ReadFrames(KOzaNode& node, int frameCount, const KStreamOptionsMotion& options);
};

} // namespace ozaplugins_200602
