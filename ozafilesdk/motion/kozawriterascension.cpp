/*
 * Samples the selected nodes at each frame time and prints a line for each node, with frame
 * number, node index, position, rotation as a quaternion, and time. Lines go out as soon as a
 * frame is sampled, so a failed sample ends the export with the earlier frames already printed.
 */
#include "ozafilesdk/motion/kozawriterascension.h"

namespace ozaplugins_200602 {

KOzaFileAscension* KOzaWriterAscension::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileAscension>(fileName, "w");
}

void KOzaWriterAscension::SetWriteOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kExportGapsAsValidData, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kExportFromGlobalPosition, kOptionOff);
}

bool KOzaWriterAscension::WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    KOzaNodeSampler sampler = SampleSelectedNodes(scene, options);
    if (!CheckMarkerCount(sampler))
        return false;
    // SetWriteOptions leaves this false. When it is true, a hidden node gets no line in that
    // frame, and the others keep their numbers: with node 1 of three hidden, the lines are 0 and
    // 2.
    const bool skipsHidden = options.GetOption(KStreamOptionsMotion::kExportGapsAsValidData) == kOptionOff;
    const int frameCount = options.GetFrameCount();
    const KTime period = options.GetFramePeriod();
    for (int frame = 0; frame < frameCount; ++frame) {
        if (frame % 64 == 0)
            options.ProgressCallback(nullptr, "Writing BRD animation frames", 100.0f * frame / frameCount);
        const KTime time = options.GetStart() + period * frame;
        if (!sampler.Sample(time))
            return false;
        for (int i = 0; i < sampler.GetCount(); ++i) {
            if (skipsHidden && sampler.GetOcclusion(i) >= 0.5)
                continue;
            const KOzaXMatrix& place = sampler.GetPlace(i);
            mFile->PrintLine(frame, i, place.GetT(), place.GetQ(), time);
        }
    }
    return true;
}

} // namespace ozaplugins_200602
