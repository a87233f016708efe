#pragma once

#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/motion/kozafileascension.h"
#include "ozafilesdk/motion/kozamotionreader.h"

#include <span>

namespace ozaplugins_200602 {

/// Reads BRD files: a marker for each sensor, with its motion in a take named after the file.
class KOzaReaderAscension : public KOzaMotionFileReader<KOzaFileAscension> {
public:
    using KOzaMotionFileReader::KOzaMotionFileReader;

    bool FileClose() override;

protected:
    KOzaFileAscension* CreateFileObject(const char* fileName) override;
    bool ReadOptions(KStreamOptionsMotion& options) override;
    bool ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    /// One line of the file.
    struct KFrameEntry {
        int Sensor;
        int Frame;
        int Line;
        float Position[3];
        float Rotation[4];
    };
    using Entries = std::span<const KFrameEntry>;

    /// The first or the last frame, with the time at which it was recorded.
    struct Limit {
        int Frame = 0;
        double Seconds = 0.0;
    };

    bool LoadFileInfo();
    void SortEntries();
    bool CreateAnimation(const KStreamOptionsMotion& options, const KOzaNode& node, Entries entries) const;

    bool mIsLoaded = false;
    Limit mLowest, mHighest;
    /// By sensor and frame, each pair once.
    KSdkVector<KFrameEntry> mEntries;
};

} // namespace ozaplugins_200602
