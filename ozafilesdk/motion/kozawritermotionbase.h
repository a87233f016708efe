#pragma once

#include "ozafilesdk/motion/kozafilemotionbase.h"
#include "ozafilesdk/motion/kozamotionwriter.h"

namespace ozaplugins_200602 {

/// Writes a marker file of any format: where the selected nodes stand, frame by frame.
class KOzaWriterMotionBase : public KOzaMotionFileWriter<IOzaFileMotionBase> {
public:
    KOzaWriterMotionBase(KOzaSdkManager& manager, const char* description)
        : KOzaMotionFileWriter(manager), mDescription(description) {}

    const KString& GetDescription() const { return mDescription; }

protected:
    bool WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    KString mDescription;
};

} // namespace ozaplugins_200602
