/*
 * Converts film lengths between inches and centimetres, and brings a camera's angle or focal
 * length to the vertical field of view. DAE_GetAngleCurve picks the curve whose values
 * DAE_GetVerticalAngle can take in the same aperture mode.
 */
#include "ozafilesdk/collada/daeparameters.h"

#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr double kCentimetresPerInch = 2.54f; // older documents have it in single precision

// Rounds down, not to the nearest: one inch, slightly below 2.54 in single precision, becomes
// 2.53999.
double Cut(double value) { return std::floor(value * 100000) / 100000; }

} // namespace

double DAE_ToCentimetres(double inches) { return Cut(inches * kCentimetresPerInch); }
double DAE_ToInches(double centimetres) { return Cut(centimetres / kCentimetresPerInch); }

double DAE_GetVerticalAngle(const KOzaCamera& camera, double value) {
    const auto mode = camera.GetApertureMode();
    if (mode == KOzaCamera::eHorizontalAndVertical || mode == KOzaCamera::eVertical)
        return value;
    const double angle = mode == KOzaCamera::eFocalLength ? camera.ComputeFieldOfView(value) : value;
    // The tangents of the half angles relate like height to width, not the angles themselves: 90
    // degrees across with a ratio of 0.75 gives about 73.7 degrees.
    const double ratio = camera.GetApertureHeight() / (camera.GetApertureWidth() * camera.GetSqueezeRatio());
    return 2 * KmAtan(KmTan(angle / 2 * kDegreesToRadians) * ratio) * kRadiansToDegrees;
}

KFCurve* DAE_GetAngleCurve(const KOzaCamera& camera, KOzaTakeNode& takeNode) {
    switch (camera.GetApertureMode()) {
    case KOzaCamera::eHorizontalAndVertical:
        return takeNode.GetCameraFieldOfViewY();
    case KOzaCamera::eFocalLength:
        return takeNode.GetCameraFocalLength();
    default:
        return takeNode.GetCameraFieldOfView();
    }
}

} // namespace ozaplugins_200602
