#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kerror.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/nodes/kozacolor.h"

namespace ozaplugins_200602 {

/// The light of a whole scene: what comes from everywhere, fog and shadows. The scene owns it.
class KOzaGlobalLightSettings {
public:
    K_SDK_ALLOCATED

    KOzaGlobalLightSettings() = default;
    KOzaGlobalLightSettings(const KOzaGlobalLightSettings&) = delete;
    KOzaGlobalLightSettings& operator=(const KOzaGlobalLightSettings& other);

    void RestoreDefaultSettings() { *this = KOzaGlobalLightSettings(); }

    void SetAmbientColor(const KOzaColor& color) { mAmbientColor = color; }
    KOzaColor GetAmbientColor() const { return mAmbientColor; }

    // Fog. Start and end are clamped against each other one by one, so set the end first to move both
    // outwards.

    /// Applications number their modes.
    enum EFogMode : int {};
    void SetFogEnable(bool enable) { mFogEnable = enable; }
    bool GetFogEnable() const { return mFogEnable; }
    void SetFogColor(const KOzaColor& color) { mFogColor = color; }
    KOzaColor GetFogColor() const { return mFogColor; }
    void SetFogMode(EFogMode mode) { mFogMode = mode; }
    EFogMode GetFogMode() const { return mFogMode; }
    /// From 0 to the end.
    void SetFogStart(double start);
    double GetFogStart() const { return mFogStart; }
    /// At least the start.
    void SetFogEnd(double end);
    double GetFogEnd() const { return mFogEnd; }
    void SetFogDensity(double density) { mFogDensity = density; }
    double GetFogDensity() const { return mFogDensity; }

    // Shadows.

    void SetShadowEnable(bool enable) { mShadowEnable = enable; }
    bool GetShadowEnable() const { return mShadowEnable; }
    /// From 0 to 300.
    void SetShadowIntensity(double intensity);
    double GetShadowIntensity() const { return mShadowIntensity; }

    /// A plane on which shadows fall.
    struct KOzaShadowPlane {
        bool mEnable = true;
        KOzaVector4 mOrigin{0, 0, 0, 0};
        KOzaVector4 mNormal{0, 1, 0, 0};
    };
    int GetShadowPlaneCount() const { return mShadowPlanes.GetCount(); }
    void AddShadowPlane(const KOzaShadowPlane& plane) { mShadowPlanes.Add(plane); }
    /// Null and error 0 outside the list. Valid until a plane is added.
    KOzaShadowPlane* GetShadowPlane(int index);
    void RemoveAllShadowPlanes() { mShadowPlanes.Clear(); }

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    static constexpr const char* kMessages[] = {"Index out of range."};

    KOzaColor mAmbientColor{0.4, 0.4, 0.4, 0.0};
    bool mFogEnable = false;
    KOzaColor mFogColor{1.0, 1.0, 1.0, 0.0};
    EFogMode mFogMode{};
    double mFogStart = 0.3;
    double mFogEnd = 1000.0;
    double mFogDensity = 0.002;
    bool mShadowEnable = false;
    double mShadowIntensity = 0.0;
    KArrayTemplate<KOzaShadowPlane> mShadowPlanes;
    KError mError{kMessages, 1};
};

} // namespace ozaplugins_200602
