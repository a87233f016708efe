/*
 * Writes marker files without knowing their format: it samples positions and passes them to the
 * virtual calls of mFile, in the order header, names, frames, footer. Derived writers choose the
 * format through CreateFileObject.
 */
#include "ozafilesdk/motion/kozawritermotionbase.h"

#include "ozafilesdk/motion/kozamotionnames.h"

namespace ozaplugins_200602 {

bool KOzaWriterMotionBase::WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    KOzaNodeSampler sampler = SampleSelectedNodes(scene, options);
    if (!CheckMarkerCount(sampler))
        return false;
    const int nodeCount = sampler.GetCount();
    const int frameCount = options.GetFrameCount();
    const bool isReal = options.GetOption(KStreamOptionsMotion::kExportC3DRealFormat) == kOptionOn;
    const bool showsAll = options.GetOption(KStreamOptionsMotion::kExportGapsAsValidData) == kOptionOn;

    // The sign of the last argument alone tells the file object whether real numbers are asked
    // for.
    mFile->PrintHeader(nodeCount, options.GetStart(), frameCount, options.GetFrameRate(),
                       isReal ? -1.0 : 1.0);
    mFile->PrintAnimationHeader(GetPlainNames(sampler.GetNodes()));

    KSdkVector<KOzaVector4> places(nodeCount);
    const KTime period = options.GetFramePeriod();
    for (int frame = 1; frame <= frameCount; ++frame) {
        options.ProgressCallback(nullptr, "Writing animation frames", 100.0f * frame / frameCount);
        // Frames are numbered from 1, but frame 1 lies at the start time itself.
        const KTime time = options.GetStart() + period * (frame - 1);
        if (!sampler.Sample(time))
            return false;
        for (int i = 0; i < nodeCount; ++i) {
            places[i] = sampler.GetPlace(i).GetT();
            // The fourth coordinate is a flag, 1 for a hidden marker and 0 otherwise. An occlusion
            // of exactly 0.5 still counts as visible.
            places[i][3] = !showsAll && sampler.GetOcclusion(i) > 0.5;
        }
        mFile->PrintAnimationFrame(places.data(), nodeCount, time, frame);
    }
    mFile->PrintFooter();
    return true;
}

} // namespace ozaplugins_200602
