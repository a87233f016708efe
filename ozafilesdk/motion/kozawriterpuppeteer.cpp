/*
 * Writes a VPM file, which has the whole animation of one node after that of another. Since
 * sampling goes by time, WriteMotion first lets FillAnimationFrames store each node's position and
 * rotation for the whole range in one buffer. WriteNode then picks a single node out of it. The
 * two must agree on the layout: frame by frame, and within a frame in the sampler's node order.
 */
#include "ozafilesdk/motion/kozawriterpuppeteer.h"

#include "ozafilesdk/motion/kozamotionnames.h"

namespace ozaplugins_200602 {

KOzaFilePuppeteer* KOzaWriterPuppeteer::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFilePuppeteer>(fileName, "w");
}

void KOzaWriterPuppeteer::SetWriteOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kExportFromGlobalPosition, kOptionOff);
}

bool KOzaWriterPuppeteer::WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    KOzaNodeSampler sampler = SampleSelectedNodes(scene, options);
    if (!CheckMarkerCount(sampler))
        return false;
    const int nodeCount = sampler.GetCount();

    KSdkVector<KVPMFrame> frames;
    // Widened before multiplying, so that a long take with many nodes does not overflow an int.
    const std::uint64_t size = std::uint64_t(options.GetFrameCount()) * nodeCount;
    // The size is compared with max_size() first, so resize is not tried with a count the vector
    // could not hold. Both cases end in the same message below.
    const bool hasMemory = size <= frames.max_size() && kWithoutMemory(false, [&] {
                               frames.resize(size);
                               return true;
                           });
    if (!hasMemory) {
        constexpr const char* kMessage = "Not enough memory to allocate animation buffer.";
        options.MessageCallback2("Error", kMessage, "OK", nullptr, nullptr, 0);
        return Fail(eUnidentifiedError, kMessage);
    }

    const KSdkVector<KString> names = GetPlainNames(sampler.GetNodes());
    // On failure nothing has been printed for any node yet, as the writing starts after the last
    // frame is sampled.
    if (!FillAnimationFrames(sampler, frames, options))
        return false;
    for (int i = 0; i < nodeCount; ++i) {
        options.ProgressCallback(nullptr, "Writing VPM nodes", 50.0f + 50.0f * i / nodeCount);
        // Node i starts at entry i and recurs every nodeCount entries: with three nodes, node 1
        // has entries 1, 4, 7 and so on.
        WriteNode(names[i], frames.data() + i, nodeCount, options);
    }
    return true;
}

bool KOzaWriterPuppeteer::FillAnimationFrames(KOzaNodeSampler& sampler, KSdkVector<KVPMFrame>& frames,
                                              const KStreamOptionsMotion& options) {
    const int frameCount = options.GetFrameCount();
    const KTime period = options.GetFramePeriod();
    // Runs through the buffer without a break, so it relies on the caller having sized it to
    // frames times nodes.
    KVPMFrame* frame = frames.data();
    for (int f = 0; f < frameCount; ++f) {
        options.ProgressCallback(nullptr, "Computing VPM animation frames", 50.0f * f / frameCount);
        if (!sampler.Sample(options.GetStart() + period * f))
            return false;
        for (int i = 0; i < sampler.GetCount(); ++i, ++frame) {
            const KOzaVector4 T = sampler.GetPlace(i).GetT();
            const KOzaVector4 R = sampler.GetPlace(i).GetR();
            for (int axis = 0; axis < 3; ++axis) {
                frame->T[axis] = static_cast<float>(T[axis]);
                frame->R[axis] = static_cast<float>(R[axis]);
            }
        }
    }
    return true;
}

/// The node's frames lie that far from each other.
void KOzaWriterPuppeteer::WriteNode(const KString& name, const KVPMFrame* frames, int stride,
                                    const KStreamOptionsMotion& options) {
    const int frameCount = options.GetFrameCount();
    mFile->PrintHeader(name, frameCount, options.GetFramePeriod().GetSecondDouble());
    mFile->PrintAnimationHeader();
    // VPM frames have a scale too, but none was sampled, so it is written as 1 throughout.
    for (int f = 0; f < frameCount; ++f, frames += stride)
        mFile->PrintAnimationFrame({frames->T[0], frames->T[1], frames->T[2], 0.0},
                                   {frames->R[0], frames->R[1], frames->R[2], 0.0}, {1, 1, 1, 1});
}

} // namespace ozaplugins_200602
