/*
 * Stores the frames of a marker file, scaled and narrowed to floats, and keeps the length of the
 * longest frame and the total up to date.
 */
#include "ozafilesdk/motion/kozamarkerframes.h"

#include "ozafilesdk/motion/kozamotionkeys.h"

#include <algorithm>

namespace ozaplugins_200602 {

void KOzaMarkerFrames::Add(const KArrayTemplate<KOzaVector4>& samples, double scaleFactor) {
    KSdkVector<KOzaMarkerSample>& frame = mFrames.emplace_back();
    frame.reserve(samples.GetCount());
    for (const KOzaVector4& sample : samples) {
        const double x = sample[0] * scaleFactor, y = sample[1] * scaleFactor, z = sample[2] * scaleFactor;
        // Tested after scaling, as the factor itself can push a place out of range. The hidden
        // sample put in its stead keeps later markers at their index.
        if (IsKeyValue(x) && IsKeyValue(y) && IsKeyValue(z))
            frame.push_back({static_cast<float>(x), static_cast<float>(y), static_cast<float>(z),
                             static_cast<float>(sample[3])});
        else
            frame.emplace_back();
    }
    mMarkerCount = std::max(mMarkerCount, samples.GetCount());
    mSampleCount += samples.GetCount();
}

} // namespace ozaplugins_200602
