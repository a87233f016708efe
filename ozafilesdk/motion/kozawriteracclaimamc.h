#pragma once

#include "ozafilesdk/motion/kozafileacclaimamc.h"
#include "ozafilesdk/motion/kozamotionwriter.h"

namespace ozaplugins_200602 {

/// Writes AMC files: the current take of the scene's selected branch, told by the bones of a skeleton. The
/// options must have that skeleton: see KStreamOptionsMotion::SetASFScene.
class KOzaWriterAcclaimAmc : public KOzaMotionFileWriter<KOzaFileAcclaimAmc> {
public:
    using KOzaMotionFileWriter::KOzaMotionFileWriter;

protected:
    KOzaFileAcclaimAmc* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
    bool WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    /// A bone, and the joint of the scene that does what it does.
    struct Bone {
        const KOzaAsfNode* Node = nullptr;
        /// In the list of joints; -1 when the scene has none, and then the bone never moves.
        int Joint = -1;
        /// The last bone above, or this one, that has a joint.
        int LastJoint = -1;
        /// The bone's frame at rest, seen from the joint above.
        KgeAMatrix Rest;
    };

    static KSdkVector<Bone> MergeOZAToASF(const KOzaAsfScene& skeleton, KOzaNode& root,
                                          KSdkVector<KOzaFigureJoint>& joints);
};

} // namespace ozaplugins_200602
