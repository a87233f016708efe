#pragma once

#include "kbaselib/knamespaces.h"
#include "kobject/kpropertytable.h"

namespace ozaplugins_200602 {

/// The enumerations of a camera. Files hold their values.
struct KOzaCameraTypes {
    enum ECameraProjectionType : int { ePerspective, eOrthographic };
    /// What "AspectW" and "AspectH" are.
    enum ECameraAspectRatioMode : int {
        eWindowSize,
        eFixedRatio,      ///< a ratio and 1
        eFixedResolution, ///< pixels
        eFixedWidth,      ///< the width in pixels, and height by width
        eFixedHeight,     ///< width by height, and the height in pixels
    };
    enum ECameraFormat : int {
        eCustomFormat,
        eD1NTSC,
        eNTSC,
        ePAL,
        eD1PAL,
        eHD,
        e640x480,
        e320x200,
        e320x240,
        e128x128, ///< of older files; cameras take it for their own format
        eFullScreen,
    };
    enum ECameraApertureFormat : int {
        eCustomAperture,
        e16mmTheatrical,
        eSuper16mm,
        e35mmAcademy,
        e35mmTVProjection,
        e35mmFullAperture,
        e35mm185Projection,
        e35mmAnamorphic,
        e70mmProjection,
        eVistaVision,
        eDynavision,
        eImax,
    };
    /// What determines the lens; the field of view belongs to the height of the film only with eVertical.
    enum ECameraApertureMode : int { eHorizontalAndVertical, eHorizontal, eVertical, eFocalLength };
    enum ECameraGateFit : int {
        eDefaultFit, ///< horizontal
        eVerticalFit,
        eHorizontalFit,
        eFillFit,
        eOverscanFit,
        eStretchFit,
    };
    enum ECameraBackgroundDisplayMode : int { eDisabled, eAlways, eWhenMedia };
    enum ECameraBackgroundDrawingMode : int { eBackground, eForeground, eBackgroundAndForeground };
    enum ECameraBackgroundDistanceMode : int { eRelativeToInterest, eRelativeToCamera };
    enum ECameraSafeAreaStyle : int { eRoundSafeArea, eSquareSafeArea };
    enum ECameraFocusDistanceSource : int { eCameraInterest, eSpecificDistance };
    /// Whether depth of field and antialiasing are seen at work, or rendered only.
    enum ECameraRenderOptionsUsageTime : int { eInteractive, eAtRender };

    // Other programs give these two a meaning.
    enum ECameraAntialiasingMethod : int {};
    enum ECameraSamplingType : int {};
};

/// The properties of a camera, in the order in which files store them. The animated ones are no members and
/// found by name: "Roll", "OpticalCenterX", "OpticalCenterY", "BackgroundColor", "TurnTable", "Motion Blur
/// Intensity", "FieldOfView", "FieldOfViewX", "FieldOfViewY", "FocalLength", "2D Magnifier Zoom", "2D
/// Magnifier X" and "2D Magnifier Y". Names and texts are file content, misspelt ones too.
class KOzaCameraProperties : public KObject, public KOzaCameraTypes {
    K_DECLARE_CLASS(KOzaCameraProperties, KObject)
public:
    /// With the values of a new camera.
    KOzaCameraProperties();

    /// All but "LockInterestNavigation" get these values again.
    void Reset();

    /// Another animated property.
    void AddAnimatedProperty(const char* name, const char* dataTypeName);

    K_DECLARE_PROPERTY(bool, DisplayTurnTableIcon)
    K_DECLARE_PROPERTY(bool, UseMotionBlur)
    K_DECLARE_PROPERTY(bool, UseRealTimeMotionBlur)
    K_DECLARE_PROPERTY(ECameraAspectRatioMode, ResolutionMode)
    K_DECLARE_PROPERTY(ECameraApertureMode, ApertureMode)
    K_DECLARE_PROPERTY(ECameraGateFit, GateFit)
    K_DECLARE_PROPERTY(ECameraFormat, CameraFormat)
    K_DECLARE_PROPERTY(double, AspectW)
    K_DECLARE_PROPERTY(double, AspectH)
    K_DECLARE_PROPERTY(double, PixelAspectRatio)
    K_DECLARE_PROPERTY(bool, UseFrameColor)
    K_DECLARE_PROPERTY(KgeRGBVector, FrameColor)
    K_DECLARE_PROPERTY(bool, ShowName)
    K_DECLARE_PROPERTY(bool, ShowGrid)
    K_DECLARE_PROPERTY(bool, ShowOpticalCenter)
    K_DECLARE_PROPERTY(bool, ShowAzimut)
    K_DECLARE_PROPERTY(bool, ShowTimeCode)
    K_DECLARE_PROPERTY(double, NearPlane)
    K_DECLARE_PROPERTY(double, FarPlane)
    K_DECLARE_PROPERTY(double, FilmWidth)
    K_DECLARE_PROPERTY(double, FilmHeight)
    K_DECLARE_PROPERTY(double, FilmAspectRatio)
    K_DECLARE_PROPERTY(double, FilmSqueezeRatio)
    K_DECLARE_PROPERTY(ECameraApertureFormat, FilmFormatIndex)
    K_DECLARE_PROPERTY(bool, ViewFrustum)
    K_DECLARE_PROPERTY(bool, ViewFrustumNearFarPlane)
    K_DECLARE_PROPERTY(ECameraBackgroundDisplayMode, ViewFrustumBackPlaneMode)
    K_DECLARE_PROPERTY(double, BackPlaneDistance)
    K_DECLARE_PROPERTY(ECameraBackgroundDistanceMode, BackPlaneDistanceMode)
    K_DECLARE_PROPERTY(bool, ViewCameraToLookAt)
    K_DECLARE_PROPERTY(bool, LockMode)
    K_DECLARE_PROPERTY(bool, LockInterestNavigation)
    K_DECLARE_PROPERTY(bool, FitImage)
    K_DECLARE_PROPERTY(bool, Crop)
    K_DECLARE_PROPERTY(bool, Center)
    K_DECLARE_PROPERTY(bool, KeepRatio)
    K_DECLARE_PROPERTY(ECameraBackgroundDrawingMode, BackgroundMode)
    K_DECLARE_PROPERTY(double, BackgroundAlphaTreshold)
    K_DECLARE_PROPERTY(bool, ForegroundTransparent)
    K_DECLARE_PROPERTY(bool, DisplaySafeArea)
    K_DECLARE_PROPERTY(ECameraSafeAreaStyle, SafeAreaDisplayStyle)
    K_DECLARE_PROPERTY(double, SafeAreaAspectRatio)
    K_DECLARE_PROPERTY(bool, Use2DMagnifierZoom)
    K_DECLARE_PROPERTY(ECameraProjectionType, CameraProjectionType)
    K_DECLARE_PROPERTY(bool, UseRealTimeDOFAndAA)
    K_DECLARE_PROPERTY(bool, UseDepthOfField)
    K_DECLARE_PROPERTY(ECameraFocusDistanceSource, FocusSource)
    K_DECLARE_PROPERTY(double, FocusAngle)
    K_DECLARE_PROPERTY(double, FocusDistance)
    K_DECLARE_PROPERTY(bool, UseAntialiasing)
    K_DECLARE_PROPERTY(double, AntialiasingIntensity)
    K_DECLARE_PROPERTY(bool, UseAccumulationBuffer)
    K_DECLARE_PROPERTY(int, FrameSamplingCount)

    // The text of a value, null for one without text.

    const char* ResolutionModeAsString(ECameraAspectRatioMode mode);
    const char* ApertureModeAsString(ECameraApertureMode mode);
    const char* GateFitAsString(ECameraGateFit fit);
    const char* CameraFormatAsString(ECameraFormat format);
    const char* FilmFormatIndexAsString(ECameraApertureFormat format);
    const char* ViewFrustumBackPlaneModeAsString(ECameraBackgroundDisplayMode mode);
    const char* BackPlaneDistanceModeAsString(ECameraBackgroundDistanceMode mode);
    const char* BackgroundModeAsString(ECameraBackgroundDrawingMode mode);
    const char* SafeAreaDisplayStyleAsString(ECameraSafeAreaStyle style);
    const char* CameraProjectionTypeAsString(ECameraProjectionType type);
    const char* FocusSourceAsString(ECameraFocusDistanceSource source);
};

} // namespace ozaplugins_200602
