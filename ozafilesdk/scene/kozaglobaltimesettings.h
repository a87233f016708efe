#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kerror.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"
#include "kbaselib/ktime.h"

namespace ozaplugins_200602 {

/// How a scene shows times, and its marked times, one of which may be current. The scene owns it.
class KOzaGlobalTimeSettings {
public:
    K_SDK_ALLOCATED

    KOzaGlobalTimeSettings() = default;
    KOzaGlobalTimeSettings(const KOzaGlobalTimeSettings&) = delete;
    ~KOzaGlobalTimeSettings() { RemoveAllTimeMarkers(); }
    KOzaGlobalTimeSettings& operator=(const KOzaGlobalTimeSettings& other);

    void RestoreDefaultSettings();

    /// KTime::eModeGlobal and eProtocolGlobal follow what is set for the process; when nothing is set there,
    /// 30 frames per second and the count of frames.
    void SetTimeMode(KTime::ETimeMode mode) { mTimeMode = mode; }
    KTime::ETimeMode GetTimeMode() const;
    void SetTimeProtocol(KTime::ETimeProtocol protocol) { mTimeProtocol = protocol; }
    KTime::ETimeProtocol GetTimeProtocol() const;

    /// Applications know more ways of snapping; their numbers are kept.
    enum ESnapOnFrameMode : int { eNoSnap = 0, eSnapOnFrame = 1 };
    void SetSnapOnFrameMode(ESnapOnFrameMode mode) { mSnapOnFrameMode = mode; }
    ESnapOnFrameMode GetSnapOnFrameMode() const { return mSnapOnFrameMode; }
    void SetSnapOnFrame(bool snap) { mSnapOnFrameMode = snap ? eSnapOnFrame : eNoSnap; }
    bool GetSnapOnFrame() const { return mSnapOnFrameMode != eNoSnap; }

    struct KOzaTimeMarker {
        K_SDK_ALLOCATED

        KString mName;
        KTime mTime;
        bool mLoop = false;
    };

    int GetTimeMarkerCount() const { return mTimeMarkers.GetCount(); }
    void AddTimeMarker(const KOzaTimeMarker& marker) { mTimeMarkers.Add(new KOzaTimeMarker(marker)); }
    /// Null and error 0 outside the list.
    KOzaTimeMarker* GetTimeMarker(int index);
    /// False, error 0 and no change outside the list.
    bool SetCurrentTimeMarker(int index);
    /// -1 when there is none.
    int GetCurrentTimeMarker() const { return mCurrentTimeMarker; }
    void RemoveAllTimeMarkers();

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    static constexpr const char* kMessages[] = {"Index out of range."};

    KTime::ETimeMode mTimeMode = KTime::eMode30;
    KTime::ETimeProtocol mTimeProtocol = KTime::eProtocolFrames;
    ESnapOnFrameMode mSnapOnFrameMode = eNoSnap;
    KArrayTemplate<KOzaTimeMarker*> mTimeMarkers;
    int mCurrentTimeMarker = -1;
    KError mError{kMessages, 1};
};

} // namespace ozaplugins_200602
