#pragma once

#include "ozafilesdk/motion/kozafilepuppeteer.h"
#include "ozafilesdk/motion/kozamotionwriter.h"

namespace ozaplugins_200602 {

/// Writes VPM files: where the selected nodes stand and how they are turned, node by node.
class KOzaWriterPuppeteer : public KOzaMotionFileWriter<KOzaFilePuppeteer> {
public:
    using KOzaMotionFileWriter::KOzaMotionFileWriter;

protected:
    KOzaFilePuppeteer* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
    bool WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    /// One node in one frame, while it waits for the others' frames.
    struct KVPMFrame {
        float T[3], R[3];
    };

    bool FillAnimationFrames(KOzaNodeSampler& sampler, KSdkVector<KVPMFrame>& frames,
                             const KStreamOptionsMotion& options);
    void WriteNode(const KString& name, const KVPMFrame* frames, int stride,
                   const KStreamOptionsMotion& options);
};

} // namespace ozaplugins_200602
