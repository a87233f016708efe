/*
 * These tables tie field names of the layout before version 6 to values and accessors of cameras
 * and lights. The text tables translate between format names and enum values, and each field row
 * pairs a name with a getter and a setter. The reader passes the rows to KOzaReadFields and the
 * writer to KOzaWriteFields, so a change to a row acts on both directions at once.
 */
#pragma once

#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/oza/kozafieldtable.h"
#include "ozafilesdk/oza/kozatexttable.h"

namespace ozaplugins_200602 {

// What files before version 6 store of cameras and lights in fields of their own.

inline constexpr KOzaTextRow kCameraFormatRows[] = {
    {"Custom", KOzaCamera::eCustomFormat},
    {"D1 NTSC", KOzaCamera::eD1NTSC},
    {"NTSC", KOzaCamera::eNTSC},
    {"PAL", KOzaCamera::ePAL},
    {"D1 PAL", KOzaCamera::eD1PAL},
    {"HD", KOzaCamera::eHD},
    {"640x480", KOzaCamera::e640x480},
    {"320x200", KOzaCamera::e320x200},
    {"320x240", KOzaCamera::e320x240},
    {"128x128", KOzaCamera::e128x128, true},
    {"Full Screen", KOzaCamera::eFullScreen},
};
inline constexpr KOzaTextTable kCameraFormats(kCameraFormatRows);

// Two rows carry e35mmTVProjection, so that value alone does not tell which row it came from.
inline constexpr KOzaTextRow kApertureFormatRows[] = {
    {"Custom", KOzaCamera::eCustomAperture},
    {"16mm Theatrical", KOzaCamera::e16mmTheatrical},
    {"Super 16mm", KOzaCamera::eSuper16mm},
    {"35mm Academy", KOzaCamera::e35mmAcademy},
    {"35mm TV Projection", KOzaCamera::e35mmTVProjection},
    {"35mm Full Aperture", KOzaCamera::e35mmFullAperture},
    {"35mm 1.85 Projection", KOzaCamera::e35mm185Projection},
    {"35mm Anamorphic", KOzaCamera::e35mmAnamorphic},
    {"70mm Projection", KOzaCamera::e70mmProjection},
    {"VistaVision", KOzaCamera::eVistaVision},
    {"Dynavision", KOzaCamera::eDynavision},
    {"Imax", KOzaCamera::eImax},
    // Cameras of the oldest files have no format.
    {"", KOzaCamera::e35mmTVProjection, true},
};
inline constexpr KOzaTextTable kApertureFormats(kApertureFormatRows);

// Name is pasted behind Get and Set, so both accessors must exist under that very name. "Roll"
// with Roll becomes KOzaField<&KOzaCamera::GetRoll, &KOzaCamera::SetRoll>("Roll"); the comma
// before further arguments appears only when there are some, as with the 40 of the lens rows.
#define K_CAMERA_FIELD(Field, Name, ...)                                                                     \
    KOzaField<&KOzaCamera::Get##Name, &KOzaCamera::Set##Name>(Field __VA_OPT__(, ) __VA_ARGS__)

// ReadKOzaCamera reads these rows for both layouts, before it looks at the version. The version 6
// branch of the writer does not use them but writes Position, Up and LookAt by hand, so a new row
// here does not reach those files by itself.
inline constexpr KOzaFieldRow<KOzaCamera> kCameraPlaceFields[] = {
    K_CAMERA_FIELD("Position", Position),
    K_CAMERA_FIELD("Up", UpVector),
    K_CAMERA_FIELD("LookAt", DefaultCameraInterestPosition),
    K_CAMERA_FIELD("Roll", Roll),
    K_CAMERA_FIELD("TurnTable", TurnTable),
};

// Reader and writer both take these after the focal length or the single field of view, so on
// reading their setters run last.
inline constexpr KOzaFieldRow<KOzaCamera> kCameraLensFields[] = {
    K_CAMERA_FIELD("FieldOfViewXProperty", DefaultFieldOfViewX, 40),
    K_CAMERA_FIELD("FieldOfViewYProperty", DefaultFieldOfViewY, 40),
    K_CAMERA_FIELD("OpticalCenterXProperty", DefaultOpticalCenterX),
    K_CAMERA_FIELD("OpticalCenterYProperty", DefaultOpticalCenterY),
};

// The strings are the names in files and often differ from the accessors, as "ViewFrustumPlane"
// does for the background display mode. Keep their spelling, since a changed string no longer
// finds the field in files already written.
inline constexpr KOzaFieldRow<KOzaCamera> kCameraDisplayFields[] = {
    K_CAMERA_FIELD("ViewFrustumPlane", BackgroundDisplayMode, 2),
    K_CAMERA_FIELD("BackgroundMode", BackgroundDrawingMode),
    K_CAMERA_FIELD("ForegroundTransparent", ForegroundMatteThresholdEnable, 1),
    K_CAMERA_FIELD("BackgroundTreshold", ForegroundMatteThreshold, 0.5),
    K_CAMERA_FIELD("DisplayMode", BackgroundPlacementOptions, 6),
    K_CAMERA_FIELD("ViewFrustumPlaneDistance", BackgroundDistance, 100),
    K_CAMERA_FIELD("ViewFrustumPlaneDistanceMode", BackgroundDistanceMode),
    K_CAMERA_FIELD("ViewLookAt", ViewCameraInterest, 1),
    K_CAMERA_FIELD("ViewFrustum", ViewNearFarPlanes),
    K_CAMERA_FIELD("ShowGrid", ShowGrid, 1),
    K_CAMERA_FIELD("ShowAzimut", ShowAxis, 1),
    K_CAMERA_FIELD("ShowName", ShowName, 1),
    K_CAMERA_FIELD("ShowInfoOnMoving", ShowInfoOnMoving, 1),
    K_CAMERA_FIELD("ShowTimeCode", ShowTimeCode),
    K_CAMERA_FIELD("DisplaySafeArea", DisplaySafeArea),
    K_CAMERA_FIELD("SafeAreaStyle", SafeAreaStyle, 1),
    K_CAMERA_FIELD("DisplaySafeAreaOnRender", DisplaySafeAreaOnRender),
    K_CAMERA_FIELD("ShowAudio", ShowAudio),
    K_CAMERA_FIELD("BackGroundColor", DefaultBackgroundColor),
    K_CAMERA_FIELD("AudioColor", AudioColor),
    K_CAMERA_FIELD("UseFrameColor", UseFrameColor),
    K_CAMERA_FIELD("FrameColor", FrameColor),
};
#undef K_CAMERA_FIELD

// The reader takes these rows only when LightTypeVersion is above 201. The colour is not among
// them because its getter needs a KOzaColor to fill; both sides handle it next to the rows.
inline constexpr KOzaFieldRow<KOzaLight> kLightFields[] = {
    KOzaField<&KOzaLight::GetDefaultIntensity, &KOzaLight::SetDefaultIntensity>("Intensity"),
    KOzaField<&KOzaLight::GetDefaultConeAngle, &KOzaLight::SetDefaultConeAngle>("ConeAngle"),
    KOzaField<&KOzaLight::GetDefaultFog, &KOzaLight::SetDefaultFog>("Fog"),
};

} // namespace ozaplugins_200602
