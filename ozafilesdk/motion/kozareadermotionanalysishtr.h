#pragma once

#include "ozafilesdk/motion/kozafilemotionanalysishtr.h"
#include "ozafilesdk/motion/kozamotionreader.h"

namespace ozaplugins_200602 {

class KOzaPose;

/// Reads HTR files: a skeleton with its motion in a take named after the file, and its base positions as a
/// rest pose.
///
/// Joints stand unturned in the scene when the segments are in their base positions, whatever these are. The
/// key "MinimizeRotationOffset" in section "MotionImportHTR" of the computer's settings leaves them turned
/// with "No".
class KOzaReaderMotionAnalysisHtr : public KOzaMotionFileReader<KOzaFileMotionAnalysisHtr> {
public:
    using KOzaMotionFileReader::KOzaMotionFileReader;

    /// The rest pose that an import left for the figure below the node; null when there is none.
    static KOzaPose* RetrieveRestPose(const KOzaScene& scene, const KOzaNode& holder);

protected:
    KOzaFileMotionAnalysisHtr* CreateFileObject(const char* fileName) override;
    bool ReadOptions(KStreamOptionsMotion& options) override;
    bool ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    /// A segment's node, and the way it is turned in its base position, which is taken out of its motion.
    struct Joint {
        KgeAMatrix MinimizeRotationOffset(const KgeAMatrix& local, const KgeAMatrix& parentTurn) const;

        KOzaNode* Node = nullptr;
        KgeAMatrix Turn;
        bool IsRead = false;
    };

    void CreateNodes(KOzaNode& reference, const KString& takeName);
    void CreateNode(const KOzaHtrSegment& segment, Joint& joint, bool isMinimized);
    const KgeAMatrix& GetParentTurn(const KOzaHtrSegment& segment) const;
    bool ReadFrames(const KStreamOptionsMotion& options);
    bool ReadSegmentFrames(const KOzaHtrSegment& segment, const Joint& joint,
                           const KStreamOptionsMotion& options);
    void StoreRestPose(KOzaScene& scene, const KOzaNode& holder);

    /// By the indexes of the segments, while the file is read.
    KSdkVector<Joint> mJoints;
};

} // namespace ozaplugins_200602
