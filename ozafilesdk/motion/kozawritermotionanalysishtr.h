#pragma once

#include "ozafilesdk/motion/kozafiguresampler.h"
#include "ozafilesdk/motion/kozafilemotionanalysishtr.h"
#include "ozafilesdk/motion/kozamotionwriter.h"

namespace ozaplugins_200602 {

class KOzaPose;

/// Writes HTR files: the scene's selected branch with the motion of its current take. The bone of each joint
/// lies along the Y axis of its segment.
class KOzaWriterMotionAnalysisHtr : public KOzaMotionFileWriter<KOzaFileMotionAnalysisHtr> {
public:
    using KOzaMotionFileWriter::KOzaMotionFileWriter;

protected:
    KOzaFileMotionAnalysisHtr* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
    bool WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;
    bool IsWholeWithoutFrames() const override { return true; }

private:
    /// A joint in its base position, in millimetres and seen from the joint above.
    struct Segment {
        KString Name;
        KgeAMatrix Base;
        double BoneLength;
    };
    /// How far a joint is from its base position, in millimetres and degrees.
    struct Frame {
        float T[3];
        float R[3];
    };

    /// Whether a node only tells where the bone above it ends.
    static bool IsEndSite(const KOzaNode& node);
    static KSdkVector<Segment> ConvertBasePosition(KOzaFigureSampler& figure, const KOzaPose* restPose);
    static Frame ConvertAnimation(const Segment& segment, const KgeAMatrix& local);
    void WriteSegments(const KOzaFigureSampler& figure, const KSdkVector<Segment>& segments);
    void WriteAnimation(const KSdkVector<Segment>& segments, const KSdkVector<Frame>& frames,
                        const KStreamOptionsMotion& options);
};

} // namespace ozaplugins_200602
