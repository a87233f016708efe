#pragma once

#include "ozafilesdk/motion/kozafiguresampler.h"
#include "ozafilesdk/motion/kozafilebiovision.h"
#include "ozafilesdk/motion/kozamotionwriter.h"

namespace ozaplugins_200602 {

/// Writes BVH files: the scene's selected branch with the motion of its current take.
class KOzaWriterBiovision : public KOzaMotionFileWriter<KOzaFileBiovision> {
public:
    using KOzaMotionFileWriter::KOzaMotionFileWriter;

protected:
    KOzaFileBiovision* CreateFileObject(const char* fileName) override;
    void SetWriteOptions(KStreamOptionsMotion& options) override;
    bool WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) override;

private:
    /// Whether a node only tells where the bone above it ends.
    static bool IsEndSite(const KOzaNode& node);
    static bool SampleOffsets(KOzaFigureSampler& figure, const KStreamOptionsMotion& options);
    void WriteNodes(KOzaNode& root, const KOzaFigureSampler& figure, bool rotationOnly);
    void WriteNodeMotion(const KOzaFigureSampler& figure, bool rotationOnly);
};

} // namespace ozaplugins_200602
