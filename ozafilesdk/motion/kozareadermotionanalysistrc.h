#pragma once

#include "ozafilesdk/motion/kozareadermotionbase.h"

namespace ozaplugins_200602 {

class KOzaLineReader;

/// Reads TRC files. The time code in a file of the same name with the extension ".tc" tells when the motion
/// starts.
class KOzaReaderMotionAnalysisTrc : public KOzaReaderMotionBase {
public:
    explicit KOzaReaderMotionAnalysisTrc(KOzaSdkManager& manager)
        : KOzaReaderMotionBase(manager, "Motion Analysis TRC File Importer", "TRC") {}

    /// Whether to look for time codes, and whether to load them without a question. They hold for the whole
    /// process. Who sets the second while a question is answered with "No" turns the first off as well.
    static bool smLoadTCFile;
    static bool smDoNotAskForTCFile;

    /// The time code of an open file. False, and no change, when it has none.
    static bool GetTCFileTimecode(KOzaLineReader& file, KTime& time);

protected:
    IOzaFileMotionBase* CreateFileObject(const char* fileName) override;
    void SetReadOptions(KStreamOptionsMotion& options) override;

private:
    void GetTimeOffset(KStreamOptionsMotion& options) const;
};

} // namespace ozaplugins_200602
