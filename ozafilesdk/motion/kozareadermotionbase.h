#pragma once

#include "ozafilesdk/motion/kozafilemotionbase.h"
#include "ozafilesdk/motion/kozamotionreader.h"

namespace ozaplugins_200602 {

class KOzaMarkerFrames;

/// Reads a marker file of any format: a marker for each name, all below one reference node, with their motion
/// in a take named after the file.
class KOzaReaderMotionBase : public KOzaMotionFileReader<IOzaFileMotionBase> {
public:
    /// The short name of the format begins that of the reference node.
    KOzaReaderMotionBase(KOzaSdkManager& manager, const char* description, const char* shortName)
        : KOzaMotionFileReader(manager), mDescription(description), mShortName(shortName) {}

    const KString& GetDescription() const { return mDescription; }

protected:
    /// Sets the defaults of the format in options that have the frames of the file.
    virtual void SetReadOptions(KStreamOptionsMotion& options) = 0;

    bool ReadOptions(KStreamOptionsMotion& options) override;
    bool ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    struct Header {
        int MarkerCount = 0;
        KTime Start;
        int FrameCount = 0;
        double FrameRate = 0.0;
        double ScaleFactor = 1.0;
    };

    bool ReadHeader(Header& header);
    bool ReadNames(const KStreamOptionsMotion& options, KSdkVector<KString>& names);
    bool ReadFrames(const Header& header, const KStreamOptionsMotion& options, KOzaMarkerFrames& frames);
    KOzaNode* CreateNodes(const KSdkVector<KString>& names, const char* takeName,
                          const KStreamOptionsMotion& options);
    bool CreateAnimation(const KStreamOptionsMotion& options, const KOzaNode& reference,
                         const KOzaMarkerFrames& frames);

    KString mDescription;
    KString mShortName;
};

} // namespace ozaplugins_200602
