/*
 * Copies the light settings and clamps fog distances and shadow intensity as they are set, so that
 * 0 <= start <= end holds from the defaults on.
 */
#include "ozafilesdk/scene/kozagloballightsettings.h"

#include <algorithm>

namespace ozaplugins_200602 {

// RestoreDefaultSettings also works through this, so a new setting has to be added here. The error
// state stays.
KOzaGlobalLightSettings& KOzaGlobalLightSettings::operator=(const KOzaGlobalLightSettings& other) {
    mAmbientColor = other.mAmbientColor;
    mFogEnable = other.mFogEnable;
    mFogColor = other.mFogColor;
    mFogMode = other.mFogMode;
    mFogStart = other.mFogStart;
    mFogEnd = other.mFogEnd;
    mFogDensity = other.mFogDensity;
    mShadowEnable = other.mShadowEnable;
    mShadowIntensity = other.mShadowIntensity;
    mShadowPlanes = other.mShadowPlanes;
    return *this;
}

void KOzaGlobalLightSettings::SetFogStart(double start) {
    // With the end at 1000, 1500 becomes 1000 and -5 becomes 0.
    mFogStart = start > mFogEnd ? mFogEnd : std::max(0.0, start);
}

void KOzaGlobalLightSettings::SetFogEnd(double end) { mFogEnd = std::max(mFogStart, end); }

void KOzaGlobalLightSettings::SetShadowIntensity(double intensity) {
    mShadowIntensity = std::min(std::max(0.0, intensity), 300.0);
}

KOzaGlobalLightSettings::KOzaShadowPlane* KOzaGlobalLightSettings::GetShadowPlane(int index) {
    if (mShadowPlanes.ValidateIndex(index))
        return &mShadowPlanes[index];
    mError.SetLastErrorID(0);
    return nullptr;
}

} // namespace ozaplugins_200602
