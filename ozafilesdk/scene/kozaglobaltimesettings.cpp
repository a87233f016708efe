/*
 * Copies, resets and reads a scene's time settings. A reset assigns a fresh object, so it takes
 * the same path as a copy, which replaces the owned markers. Global mode and protocol are stored
 * as such and resolved at each read.
 */
#include "ozafilesdk/scene/kozaglobaltimesettings.h"

namespace ozaplugins_200602 {

KOzaGlobalTimeSettings& KOzaGlobalTimeSettings::operator=(const KOzaGlobalTimeSettings& other) {
    // Without this, self-assignment would delete the markers before copying them.
    if (this == &other)
        return *this;
    mTimeMode = other.mTimeMode;
    mTimeProtocol = other.mTimeProtocol;
    mSnapOnFrameMode = other.mSnapOnFrameMode;
    RemoveAllTimeMarkers();
    for (const KOzaTimeMarker* marker : other.mTimeMarkers)
        AddTimeMarker(*marker);
    // Comes after RemoveAllTimeMarkers, which sets the index to -1. mError is not copied, so the
    // target keeps its own last error.
    mCurrentTimeMarker = other.mCurrentTimeMarker;
    return *this;
}

void KOzaGlobalTimeSettings::RestoreDefaultSettings() { *this = KOzaGlobalTimeSettings(); }

KTime::ETimeMode KOzaGlobalTimeSettings::GetTimeMode() const {
    const KTime::ETimeMode mode = mTimeMode == KTime::eModeGlobal ? KTime::GetGlobalTimeMode() : mTimeMode;
    return mode == KTime::eModeGlobal ? KTime::eMode30 : mode;
}

KTime::ETimeProtocol KOzaGlobalTimeSettings::GetTimeProtocol() const {
    const KTime::ETimeProtocol protocol =
        mTimeProtocol == KTime::eProtocolGlobal ? KTime::GetGlobalTimeProtocol() : mTimeProtocol;
    return protocol == KTime::eProtocolGlobal ? KTime::eProtocolFrames : protocol;
}

KOzaGlobalTimeSettings::KOzaTimeMarker* KOzaGlobalTimeSettings::GetTimeMarker(int index) {
    if (!mTimeMarkers.ValidateIndex(index))
        mError.SetLastErrorID(0);
    return mTimeMarkers[index];
}

bool KOzaGlobalTimeSettings::SetCurrentTimeMarker(int index) {
    if (!GetTimeMarker(index))
        return false;
    mCurrentTimeMarker = index;
    return true;
}

void KOzaGlobalTimeSettings::RemoveAllTimeMarkers() {
    // Pointers obtained from GetTimeMarker dangle after this.
    DeleteAndClear(mTimeMarkers);
    mCurrentTimeMarker = -1;
}

} // namespace ozaplugins_200602
