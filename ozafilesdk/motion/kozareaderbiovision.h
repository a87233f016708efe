#pragma once

#include "ozafilesdk/motion/kozafilebiovision.h"
#include "ozafilesdk/motion/kozamotionkeys.h"
#include "ozafilesdk/motion/kozamotionreader.h"

namespace ozaplugins_200602 {

/// Reads BVH files: a skeleton with its motion in a take named after the file.
class KOzaReaderBiovision : public KOzaMotionFileReader<KOzaFileBiovision> {
public:
    using KOzaMotionFileReader::KOzaMotionFileReader;

protected:
    KOzaFileBiovision* CreateFileObject(const char* fileName) override;
    bool ReadOptions(KStreamOptionsMotion& options) override;
    bool ReadMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    /// What turns the numbers of a joint into keys.
    struct JointMotion {
        void AddFrame(KTime time, const double* values);
        void End();

        const KBVHJoint* Joint = nullptr;
        KOzaVectorKeyWriter Places, Turns;
        /// Where it stands without position channels, and what these are added to.
        KOzaVector4 Offset, Origin;
        double LastAngles[3] = {};
        bool IsFirst = true;
    };

    KSdkVector<KOzaNode*> CreateNodes(KOzaNode& reference, const KString& takeName);
    bool ReadFrames(const KSdkVector<KOzaNode*>& nodes, const KStreamOptionsMotion& options);
    bool BeginKeys(const KSdkVector<KOzaNode*>& nodes, int keyCount, KSdkVector<JointMotion>& motions);
    static void SetOrigins(KSdkVector<JointMotion>& motions, const double* values);
};

} // namespace ozaplugins_200602
