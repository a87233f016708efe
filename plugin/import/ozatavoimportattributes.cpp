/*
 * Brings the values and keys of effectors, lights and cameras from the file's takes to host nodes
 * that exist already. Tables pair a host attribute with a take's curve, and one loop over such a
 * table writes the keys first and the still value after them, both divided into the host's unit.
 * Cameras need more: their settings are written directly, and the focal length is worked out in a
 * curve of its own, since the file may tell a field of view instead.
 */
#include "plugin/import/ozatavoimport.h"

#include "kfcurve/kfcurvedistances.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozamarker.h"

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

/// A value of a light, a camera or an effector: the host's attribute, and the take's curve, which is divided.
struct OzaTavoImport::AnimatedValue {
    const char* Attribute;
    // A pointer to the getter, so that one table reads the take with the keys and the take with
    // the still values alike.
    KFCurve* (KOzaTakeNode::*GetCurve)();
    MFnAnimCurve::AnimCurveType Type = MFnAnimCurve::kTimeToUnitless;
    // With a divisor of 100, a file value of 50 reaches the host as 0.5.
    double Divisor = 1;
};

void OzaTavoImport::ImportAnimatedValues(const MFnDependencyNode& target, KOzaTakeNode* motion,
                                         KOzaTakeNode* rest, std::span<const AnimatedValue> values) {
    for (const AnimatedValue& value : values) {
        MPlug plug = FindAnimatedPlug(target, value.Attribute);
        // The node lacks the attribute, as a light without a cone does. The other values still get
        // their turn.
        if (plug.isNull())
            continue;
        // Keys and still value go to the same plug, so both end at the character node where one
        // animates the attribute.
        if (KFCurve* curve = motion ? (motion->*value.GetCurve)() : nullptr)
            SetTavoCurve(plug, *curve, value.Type, value.Divisor);
        // What has keys now refuses this.
        if (const KFCurve* curve = rest ? (rest->*value.GetCurve)() : nullptr)
            plug.setValue(curve->GetValue() / value.Divisor);
    }
}

// The character solver's effectors.

void OzaTavoImport::ImportEffectorAnimation(OzaTavoNode& node) {
    constexpr AnimatedValue kReach[] = {
        {"reachTranslation", &KOzaTakeNode::GetIKReachTranslation, MFnAnimCurve::kTimeToUnitless, 100},
        {"reachRotation", &KOzaTakeNode::GetIKReachRotation, MFnAnimCurve::kTimeToUnitless, 100}};
    // The node must have a marker and a host path before this runs. Markers of other types are
    // left alone.
    const KOzaMarker& marker = *node.GetMarker();
    MStatus status;
    const MFnZelEffector effector(*node.GetDagPath(), &status);
    if (marker.GetType() != KOzaMarker::eEffectorIK || status.error())
        return;
    ImportAnimatedValues(effector, node.GetCurrentTakeNode(), node.GetDefaultTakeNode(), kReach);

    // The pivot comes from the marker and not from a take, so it is set as a plain value. The
    // vector's fourth component isn't used.
    const MPlug offset = effector.findPlug("pivotOffset");
    const KOzaVector4 pivot = marker.GetIKPivot();
    for (int axis = 0; axis < 3; ++axis)
        FindAnimatedPlug(offset.child(unsigned(axis))).setValue(pivot[axis]);
}

// Lights.

void OzaTavoImport::ImportAnimationLight(OzaTavoNode& node) {
    // Only spot lights have a cone.
    constexpr AnimatedValue kValues[] = {
        {"coneAngle", &KOzaTakeNode::GetLightConeAngle, MFnAnimCurve::kTimeToAngle, kRadiansToDegrees},
        {"colorR", &KOzaTakeNode::GetColorR},
        {"colorG", &KOzaTakeNode::GetColorG},
        {"colorB", &KOzaTakeNode::GetColorB},
        {"intensity", &KOzaTakeNode::GetLightIntensity, MFnAnimCurve::kTimeToUnitless, 100}};
    MStatus status;
    const MFnLight light(*node.GetDagPath(), &status);
    KOzaTakeNode* take = node.GetCurrentTakeNode();
    // The default take gives still values alone: when it is the current one, no keys are passed
    // on.
    if (!status.error())
        ImportAnimatedValues(light, take && !take->IsDefaultTake() ? take : nullptr,
                             node.GetDefaultTakeNode(), kValues);
}

// Cameras.

static MFnCamera::FilmFit GetFilmFit(const KOzaCamera& camera) {
    switch (camera.GetGateFit()) {
    case KOzaCamera::eVerticalFit:
        return MFnCamera::kVerticalFilmFit;
    case KOzaCamera::eHorizontalFit:
        return MFnCamera::kHorizontalFilmFit;
    case KOzaCamera::eOverscanFit:
        return MFnCamera::kOverscanFilmFit;
    case KOzaCamera::eDefaultFit:
        // The field of view tells which side of the film counts.
        return camera.GetApertureMode() == KOzaCamera::eHorizontal ? MFnCamera::kHorizontalFilmFit
               : camera.GetApertureMode() == KOzaCamera::eVertical ? MFnCamera::kVerticalFilmFit
                                                                   : MFnCamera::kFillFilmFit;
    // Fill also serves any fit that has no case above.
    default:
        return MFnCamera::kFillFilmFit;
    }
}

// Writes what the file holds once for a camera, without keys. The focal length isn't among it,
// because MakeFocalLength works that out for the take.
static void ImportSettings(const KOzaCamera& camera, MFnCamera& target) {
    target.setFilmFit(GetFilmFit(camera));
    target.setIsOrtho(camera.GetProjectionType() == KOzaCamera::eOrthographic);
    const std::pair<const char*, double> values[] = {{"lensSqueezeRatio", camera.GetSqueezeRatio()},
                                                     {"nearClipPlane", camera.GetNearPlane()},
                                                     {"farClipPlane", camera.GetFarPlane()},
                                                     {"verticalFilmAperture", camera.GetApertureHeight()},
                                                     {"horizontalFilmAperture", camera.GetApertureWidth()},
                                                     {"focusDistance", camera.GetSpecificDistance()}};
    for (const auto& [attribute, value] : values)
        OzaTavoImport::FindAnimatedPlug(target, attribute).setValue(value);
}

/// Gives a key the slopes that the focal length has where the field of view had the present ones: the ends of
/// the tangents are converted, so that the curve keeps its shape between the keys.
static void ConvertSlopes(const KOzaCamera& camera, KFCurve& curve, int key) {
    // Still a field of view: the caller converts the key's value only after this.
    const float value = curve.KeyGetValue(key);
    // Follows the tangent to its end and converts both ends. With a value of 40, a slope of 10 and
    // 1 second, the result is the focal length at 50 less that at 40. On the left the seconds are
    // negative: the end is at 30, and dividing by -1 gives the slope forward in time again.
    const auto getSlope = [&](double slope, double seconds) {
        const double rise =
            camera.ComputeFocalLength(value + slope * seconds) - camera.ComputeFocalLength(value);
        return float(seconds != 0 ? rise / seconds : 0);
    };
    // The weight is a share of the time between two keys: 3 seconds at a weight of 0.25 give 0.75
    // seconds.
    const auto getLength = [&](int from, double weight) {
        return GetSecondsBetween(curve.KeyGetTime(from), curve.KeyGetTime(from + 1)) * weight;
    };
    // The outer sides have no neighbour to measure the time to, and get a slope of 0.
    const bool isFirst = key == 0, isLast = key == curve.KeyGetCount() - 1;
    const float right = isLast ? 0
                               : getSlope(curve.KeyGetRightDerivative(key),
                                          getLength(key, curve.KeyGetRightTangeantWeight(key)));
    const float left = isFirst ? 0
                               : getSlope(curve.KeyGetLeftDerivative(key),
                                          -getLength(key - 1, curve.KeyGetLeftTangeantWeight(key)));

    // They are no longer equal.
    curve.KeySetTangeantMode(key, kTangeantUserBreak);
    // Both slopes were worked out before the key was touched, so neither is read from a changed
    // key.
    curve.KeySetRightDerivative(key, right);
    curve.KeySetLeftDerivative(key, left);
}

/// The focal length in a take, whatever the file tells of the lens.
static void MakeFocalLength(const KOzaCamera& camera, KOzaTakeNode& take, KFCurve& lens) {
    const KOzaCamera::ECameraApertureMode mode = camera.GetApertureMode();
    const bool isInX = mode == KOzaCamera::eHorizontalAndVertical;
    const bool isLength = mode == KOzaCamera::eFocalLength;
    const KFCurve* source = isInX      ? take.GetCameraFieldOfViewX()
                            : isLength ? take.GetCameraFocalLength()
                                       : take.GetCameraFieldOfView();
    // The fallback, which stays when nothing below replaces it.
    lens.SetValue(float(camera.GetDefaultFocalLength()));
    // A field of view without keys isn't copied, so the value remains a length. A focal length is
    // taken even as a plain value.
    if (source && (isLength || source->KeyGetCount() > 0))
        lens.CopyFrom(*source);
    if (isLength)
        return;

    // A field of view that nobody set leaves the focal length.
    const double angle = isInX ? camera.GetDefaultFieldOfViewX() : camera.GetDefaultFieldOfView();
    // An angle of 1 counts as unset when both apertures are told, and 0 otherwise.
    if (lens.KeyGetCount() == 0 && angle != (isInX ? 1 : 0))
        lens.SetValue(float(camera.ComputeFocalLength(angle)));
    // Only a curve with keys brought an angle as its plain value. Without keys the value is a
    // length by now, and a second conversion would take it for an angle.
    if (lens.KeyGetCount() > 0)
        lens.SetValue(float(camera.ComputeFocalLength(lens.GetValue())));
    for (int key = 0; key < lens.KeyGetCount(); ++key) {
        // The slopes go first, since their conversion starts from the angle that the key still
        // has.
        if (lens.KeyGetInterpolation(key) == kCurveCubic && lens.KeyGetTangeantMode(key) & kTangeantUser)
            ConvertSlopes(camera, lens, key);
        lens.KeySetValue(key, float(camera.ComputeFocalLength(lens.KeyGetValue(key))));
    }
}

// Without a host camera or a current take nothing changes. Keys and still values come from the
// same take here, unlike those of lights.
void OzaTavoImport::ImportAnimationCamera(OzaTavoNode& node) {
    constexpr AnimatedValue kBackground[] = {{"backgroundColorR", &KOzaTakeNode::GetBackgroundColorR},
                                             {"backgroundColorG", &KOzaTakeNode::GetBackgroundColorG},
                                             {"backgroundColorB", &KOzaTakeNode::GetBackgroundColorB}};
    // The divisor turns the sign too: a roll of 90 degrees becomes a twist of about -1.57 radians.
    constexpr AnimatedValue kRoll[] = {
        {"twist", &KOzaTakeNode::GetCameraRoll, MFnAnimCurve::kTimeToAngle, -kRadiansToDegrees}};
    MStatus status;
    MFnCamera target(*node.GetDagPath(), &status);
    KOzaTakeNode* take = node.GetCurrentTakeNode();
    if (status.error() || !take)
        return;
    ImportSettings(*node.GetCamera(), target);

    // Backgrounds take no keys at first.
    for (const AnimatedValue& value : kBackground)
        if (const KFCurve* curve = (take->*value.GetCurve)(); curve && curve->KeyGetCount() > 0)
            target.findPlug(value.Attribute).setKeyable(true);
    ImportAnimatedValues(target, take, take, kBackground);

    KFCurve lens;
    MakeFocalLength(*node.GetCamera(), *take, lens);
    SetTavoCurve(target, "focalLength", lens, MFnAnimCurve::kTimeToUnitless, 1);
    // A curve without keys leaves the camera's own attribute alone, so the still value is set
    // here.
    target.setFocalLength(lens.GetValue());

    // The group that aims the camera rolls it.
    if (node.GetTarget())
        ImportAnimatedValues(MFnDependencyNode(MFnDagNode(*node.GetDagPath()).parent(0)), take, take, kRoll);
    ImportCameraGroupAnimation(node);
}
