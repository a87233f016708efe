#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/ksdkvector.h"
#include "kbaselib/kvector.h"

#include <cstdint>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KArrayTemplate;

/// The place of a marker in one frame, and whether it was hidden (1) or seen (0).
struct KOzaMarkerSample {
    float X = 0.0f, Y = 0.0f, Z = 0.0f;
    float Occlusion = 1.0f;
};

/// The frames of a marker file while they wait for their nodes. They are half of what there is, so a sample
/// takes no more than its four numbers.
class KOzaMarkerFrames {
public:
    /// Places that no curve can hold become hidden markers.
    void Add(const KArrayTemplate<KOzaVector4>& samples, double scaleFactor);

    int GetCount() const { return static_cast<int>(mFrames.size()); }
    /// How many samples the longest frame has, and all frames together.
    int GetMarkerCount() const { return mMarkerCount; }
    std::int64_t GetSampleCount() const { return mSampleCount; }

    /// A hidden marker at the origin where the frame has too few samples.
    KOzaMarkerSample Get(int frame, int marker) const {
        const KSdkVector<KOzaMarkerSample>& samples = mFrames[frame];
        return static_cast<std::size_t>(marker) < samples.size() ? samples[marker] : KOzaMarkerSample();
    }

private:
    KSdkVector<KSdkVector<KOzaMarkerSample>> mFrames;
    int mMarkerCount = 0;
    std::int64_t mSampleCount = 0;
};

} // namespace ozaplugins_200602
