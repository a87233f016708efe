/*
 * Declares the camera's properties, resets them and names their enumeration values. One table,
 * kRows, serves both the constructor and Reset, so a property and its initial value are kept in a
 * single place. Rows for members refer to a field of the class, while animated rows have just a
 * name and a data type, the same pair that AddAnimatedProperty takes at run time. The methods
 * ending in AsString find a text by the value of the enumeration, so the order of each array is
 * tied to that of its enumeration.
 */
#include "ozafilesdk/attributes/kozacameraproperties.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaCameraProperties, KObject)

namespace {

using Properties = KOzaCameraProperties;

// Some initial values belong together and have to change together. FilmWidth, FilmHeight and
// FilmSqueezeRatio repeat the e35mmTVProjection entry of the film table used by SetApertureFormat,
// and FilmAspectRatio is their quotient, 1.3333. ApertureMode starts as eVertical, so the 40
// degrees of "FieldOfView" are the angle that counts, measured vertically, and the 1.0 of
// "FieldOfViewX" and "FieldOfViewY" is the lowest angle the camera's setters accept. NearPlane has
// to stay at or below FarPlane. "FocalLength" and LockInterestNavigation name no initial value.
constexpr KPropertyRow kRows[] = {
    K_ANIMATED_PROPERTY("Roll", "Roll").Initially(0.0),
    K_ANIMATED_PROPERTY("OpticalCenterX", "Real").Initially(0.0),
    K_ANIMATED_PROPERTY("OpticalCenterY", "Real").Initially(0.0),
    K_ANIMATED_PROPERTY("BackgroundColor", "Color").Initially(0.63, 0.63, 0.63),
    K_ANIMATED_PROPERTY("TurnTable", "Real").Initially(0.0),
    K_PROPERTY(Properties, DisplayTurnTableIcon).Initially(true),
    K_ANIMATED_PROPERTY("Motion Blur Intensity", "Real").Initially(1.0),
    K_PROPERTY(Properties, UseMotionBlur).Initially(false),
    K_PROPERTY(Properties, UseRealTimeMotionBlur).Initially(true),
    K_ENUM_PROPERTY(Properties, ResolutionMode).Initially(Properties::eWindowSize),
    K_ENUM_PROPERTY(Properties, ApertureMode).Initially(Properties::eVertical),
    K_ENUM_PROPERTY(Properties, GateFit).Initially(Properties::eDefaultFit),
    K_ANIMATED_PROPERTY("FieldOfView", "FieldOfView").Initially(40.0),
    K_ANIMATED_PROPERTY("FieldOfViewX", "FieldOfView").Initially(1.0),
    K_ANIMATED_PROPERTY("FieldOfViewY", "FieldOfView").Initially(1.0),
    K_ANIMATED_PROPERTY("FocalLength", "Real"),
    K_ENUM_PROPERTY(Properties, CameraFormat).Initially(Properties::eCustomFormat),
    K_PROPERTY(Properties, AspectW).Initially(320.0),
    K_PROPERTY(Properties, AspectH).Initially(200.0),
    K_PROPERTY(Properties, PixelAspectRatio).Initially(1.0),
    K_PROPERTY(Properties, UseFrameColor).Initially(false),
    K_PROPERTY(Properties, FrameColor).Initially(0.3, 0.3, 0.3),
    K_PROPERTY(Properties, ShowName).Initially(true),
    K_PROPERTY(Properties, ShowGrid).Initially(true),
    K_PROPERTY(Properties, ShowOpticalCenter).Initially(false),
    K_PROPERTY(Properties, ShowAzimut).Initially(true),
    K_PROPERTY(Properties, ShowTimeCode).Initially(false),
    K_PROPERTY(Properties, NearPlane).Initially(10.0),
    K_PROPERTY(Properties, FarPlane).Initially(4000.0),
    K_PROPERTY(Properties, FilmWidth).Initially(0.816),
    K_PROPERTY(Properties, FilmHeight).Initially(0.612),
    K_PROPERTY(Properties, FilmAspectRatio).Initially(0.816 / 0.612),
    K_PROPERTY(Properties, FilmSqueezeRatio).Initially(1.0),
    K_ENUM_PROPERTY(Properties, FilmFormatIndex).Initially(Properties::e35mmTVProjection),
    K_PROPERTY(Properties, ViewFrustum).Initially(true),
    K_PROPERTY(Properties, ViewFrustumNearFarPlane).Initially(false),
    K_ENUM_PROPERTY(Properties, ViewFrustumBackPlaneMode).Initially(Properties::eWhenMedia),
    K_PROPERTY(Properties, BackPlaneDistance).Initially(100.0),
    K_ENUM_PROPERTY(Properties, BackPlaneDistanceMode).Initially(Properties::eRelativeToInterest),
    K_PROPERTY(Properties, ViewCameraToLookAt).Initially(true),
    K_PROPERTY(Properties, LockMode).Initially(false),
    K_PROPERTY(Properties, LockInterestNavigation),
    K_PROPERTY(Properties, FitImage).Initially(false),
    K_PROPERTY(Properties, Crop).Initially(false),
    K_PROPERTY(Properties, Center).Initially(true),
    K_PROPERTY(Properties, KeepRatio).Initially(true),
    K_ENUM_PROPERTY(Properties, BackgroundMode).Initially(Properties::eBackground),
    K_PROPERTY(Properties, BackgroundAlphaTreshold).Initially(0.5),
    K_PROPERTY(Properties, ForegroundTransparent).Initially(true),
    K_PROPERTY(Properties, DisplaySafeArea).Initially(false),
    K_ENUM_PROPERTY(Properties, SafeAreaDisplayStyle).Initially(Properties::eSquareSafeArea),
    K_PROPERTY(Properties, SafeAreaAspectRatio).Initially(1.33333333333333),
    K_PROPERTY(Properties, Use2DMagnifierZoom).Initially(false),
    K_ANIMATED_PROPERTY("2D Magnifier Zoom", "Real").Initially(100.0),
    K_ANIMATED_PROPERTY("2D Magnifier X", "Real").Initially(50.0),
    K_ANIMATED_PROPERTY("2D Magnifier Y", "Real").Initially(50.0),
    K_ENUM_PROPERTY(Properties, CameraProjectionType).Initially(Properties::ePerspective),
    K_PROPERTY(Properties, UseRealTimeDOFAndAA).Initially(false),
    K_PROPERTY(Properties, UseDepthOfField).Initially(false),
    K_ENUM_PROPERTY(Properties, FocusSource).Initially(Properties::eCameraInterest),
    K_PROPERTY(Properties, FocusAngle).Initially(3.5),
    K_PROPERTY(Properties, FocusDistance).Initially(200.0),
    K_PROPERTY(Properties, UseAntialiasing).Initially(false),
    K_PROPERTY(Properties, AntialiasingIntensity).Initially(0.77777),
    K_PROPERTY(Properties, UseAccumulationBuffer).Initially(false),
    K_PROPERTY(Properties, FrameSamplingCount).Initially(7),
};

} // namespace

// The table is constant and shared by all instances, so a new row reaches every camera as well as
// Reset.
KOzaCameraProperties::KOzaCameraProperties() { DeclareProperties(*this, kRows); }

// Goes by kRows alone: a property added through AddAnimatedProperty has no row there and is not
// covered by this call.
void KOzaCameraProperties::Reset() { SetInitialValues(*this, kRows); }

// Builds at run time the kind of row that K_ANIMATED_PROPERTY puts into the table, but without an
// initial value.
void KOzaCameraProperties::AddAnimatedProperty(const char* name, const char* dataTypeName) {
    KDeclareAnimated(KMakeAnimatedRow(name, dataTypeName), *this);
}

// The texts here and in the methods below are string literals, so they outlive the call and a
// caller must not free them.
const char* KOzaCameraProperties::ResolutionModeAsString(ECameraAspectRatioMode mode) {
    static constexpr const char* texts[] = {"Window Size", "Fixed Ratio", "Fixed Resolution",
                                            "Fixed Width Resolution", "Fixed Height Resolution"};
    return KGetEnumText(texts, mode);
}

// The combined mode comes first, so the default eVertical belongs to the last text.
const char* KOzaCameraProperties::ApertureModeAsString(ECameraApertureMode mode) {
    static constexpr const char* texts[] = {"Horizontal & Vertical", "Horizontal", "Vertical"};
    return KGetEnumText(texts, mode);
}

// The first and third texts are equal, so a text does not tell which value it came from; compare
// the values instead.
const char* KOzaCameraProperties::GateFitAsString(ECameraGateFit fit) {
    static constexpr const char* texts[] = {"Horizontal Fit", "Vertical Fit", "Horizontal Fit",
                                            "Fill Fit",       "Overscan Fit", "Stretch Fit"};
    return KGetEnumText(texts, fit);
}

// Runs parallel to the picture table that SetFormat reads: "HD" at position 5 is 1920 x 1080
// there. Position 9 has no text here and no size there, and the null entry keeps "Full Screen" at
// 10.
const char* KOzaCameraProperties::CameraFormatAsString(ECameraFormat format) {
    static constexpr const char* texts[] = {"Custom",  "D1 NTSC", "NTSC",    "PAL",   "D1 PAL",     "HD",
                                            "640x480", "320x200", "320x240", nullptr, "Full Screen"};
    return KGetEnumText(texts, format);
}

// Has the same twelve positions as the film table that SetApertureFormat reads: "35mm Anamorphic"
// at 7 is the entry with a squeeze ratio of 2. A new film format needs an entry at the same
// position in both.
const char* KOzaCameraProperties::FilmFormatIndexAsString(ECameraApertureFormat format) {
    static constexpr const char* texts[] = {"Custom",
                                            "16mm Theatrical",
                                            "Super 16mm",
                                            "35mm Academy",
                                            "35mm TV Projection",
                                            "35mm Full Aperture",
                                            "35mm 1.85 Projection",
                                            "35mm Anamorphic",
                                            "70mm Projection",
                                            "VistaVision",
                                            "Dynavision",
                                            "Imax"};
    return KGetEnumText(texts, format);
}

// The default, eWhenMedia, belongs to the last text.
const char* KOzaCameraProperties::ViewFrustumBackPlaneModeAsString(ECameraBackgroundDisplayMode mode) {
    static constexpr const char* texts[] = {"Disabled", "Always", "When Media"};
    return KGetEnumText(texts, mode);
}

const char* KOzaCameraProperties::BackPlaneDistanceModeAsString(ECameraBackgroundDistanceMode mode) {
    static constexpr const char* texts[] = {"Relative to Interest", "Relative to Camera"};
    return KGetEnumText(texts, mode);
}

const char* KOzaCameraProperties::BackgroundModeAsString(ECameraBackgroundDrawingMode mode) {
    static constexpr const char* texts[] = {"Background", "Foreground", "Background & Forground"};
    return KGetEnumText(texts, mode);
}

const char* KOzaCameraProperties::SafeAreaDisplayStyleAsString(ECameraSafeAreaStyle style) {
    static constexpr const char* texts[] = {"Round Safe Area", "Square Safe Area"};
    return KGetEnumText(texts, style);
}

const char* KOzaCameraProperties::CameraProjectionTypeAsString(ECameraProjectionType type) {
    static constexpr const char* texts[] = {"Perspective", "Orthographic"};
    return KGetEnumText(texts, type);
}

// The second text goes with the FocusDistance property, which the camera offers under the name
// SpecificDistance.
const char* KOzaCameraProperties::FocusSourceAsString(ECameraFocusDistanceSource source) {
    static constexpr const char* texts[] = {"Camera Interest", "Specific Distance"};
    return KGetEnumText(texts, source);
}

} // namespace ozaplugins_200602
