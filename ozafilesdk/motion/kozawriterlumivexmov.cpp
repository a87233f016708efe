/*
 * Writes a table of numbers with a line for each frame: the time in seconds, then for each
 * selected node three values from each chosen group. GetChannelGroups picks the groups from the
 * options once, before the loop, so the columns stay the same from line to line. With two nodes
 * and all three groups, a line has 1 + 2 * 3 * 3 = 19 numbers.
 */
#include "ozafilesdk/motion/kozawriterlumivexmov.h"

#include "ozafilesdk/motion/kozamotionkeys.h"

namespace ozaplugins_200602 {

namespace {

using Keys = KOzaVectorKeyWriter;

// Any kind other than translation and rotation gives the scaling.
KOzaVector4 GetGroup(const KOzaXMatrix& place, Keys::EKind kind) {
    return kind == Keys::eTranslation ? place.GetT() : kind == Keys::eRotation ? place.GetR() : place.GetS();
}

} // namespace

KOzaFileLumivexMov* KOzaWriterLumivexMov::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileLumivexMov>(fileName, "w");
}

void KOzaWriterLumivexMov::SetWriteOptions(KStreamOptionsMotion& options) {
    for (const auto option : {KStreamOptionsMotion::kTranslation, KStreamOptionsMotion::kRotation,
                              KStreamOptionsMotion::kScaling})
        options.SetOption(option, kOptionOn);
    options.SetOption(KStreamOptionsMotion::kExportFromGlobalPosition, kOptionOff);
}

bool KOzaWriterLumivexMov::WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    const KSdkVector<Keys::EKind> groups = GetChannelGroups(options);
    // Without a group the lines would hold nothing but times, so the export fails before it
    // samples.
    if (groups.empty())
        return Fail(eFileNotCreated, "No animation to export.");

    KOzaNodeSampler sampler = SampleSelectedNodes(scene, options);
    if (!CheckMarkerCount(sampler))
        return false;
    const int frameCount = options.GetFrameCount();
    const KTime period = options.GetFramePeriod();
    for (int frame = 0; frame < frameCount; ++frame) {
        if (frame % 64 == 0)
            options.ProgressCallback(nullptr, "Writing MOV animation frames", 100.0f * frame / frameCount);
        const KTime time = options.GetStart() + period * frame;
        if (!sampler.Sample(time))
            return false;
        // Twelve digits keep late frames apart: %g alone has six and would turn 1000.0417 into
        // 1000.04.
        mFile->Print(0, "%.12g\t", time.GetSecondDouble());
        for (int i = 0; i < sampler.GetCount(); ++i) {
            for (const auto kind : groups) {
                const KOzaVector4 values = GetGroup(sampler.GetPlace(i), kind);
                mFile->Print(0, "%g\t%g\t%g\t", values[0], values[1], values[2]);
            }
        }
        mFile->Print(0, "\n");
    }
    return true;
}

} // namespace ozaplugins_200602
