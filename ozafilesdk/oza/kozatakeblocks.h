#pragma once

#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

// "Takes": the animation of everything in the scene, take by take.

/// Curves count shininess up to 128, and files before version 6 in percent.
inline constexpr float kStoredShininess = 100.0F / 128.0F;
/// Except for the oldest ones.
inline bool IsShininessInPercent(const KOza& file) {
    return file.ProjectGetSectionVersion(file.ProjectGetCurrentSection()) > 2999;
}

/// Has a scene describe each of its takes, with the span from the first key to the last where nobody gave
/// one, up to the end of the scope. What files need may become keys outside it meanwhile.
class KOzaTakeSpans {
public:
    explicit KOzaTakeSpans(KOzaScene& scene);
    ~KOzaTakeSpans();
    KOzaTakeSpans(const KOzaTakeSpans&) = delete;
    KOzaTakeSpans& operator=(const KOzaTakeSpans&) = delete;

private:
    KOzaScene& mScene;
    /// Those without a span of their own.
    KSdkVector<KOzaTakeInfo> mFormerInfos;
};

/// Needs the spans above.
void WriteAnimation(KOzaWriteContext& context);
/// Fills AnimatedTextures and AnimatedMaterials.
void FindAnimatedChannels(KOzaWriteContext& context);

/// The selected takes. False when one of them could not be read; the others are there all the same.
bool ReadAnimation(KOzaReadContext& context);

} // namespace ozaplugins_200602
