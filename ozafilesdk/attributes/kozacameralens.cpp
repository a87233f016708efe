/*
 * Works out and stores the camera's picture size, film size, focal length and clipping planes. A
 * setter writes to mProperties and then adjusts what depends on the value: a new size or pixel
 * ratio makes the format custom, a new film measure refreshes the film's aspect, and one plane can
 * move the other. Presets come from the two tables. The conversions between angle and focal length
 * read the film and the aperture mode at the time of the call, so set these before an angle.
 */
#include "ozafilesdk/attributes/kozacamera.h"

#include "kbaselib/ktrigonometry.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr double kMillimetresPerInch = 25.4;
constexpr double kMinRatio = 0.001;
// Also keeps the height that SetApertureFormat divides by above 0.
constexpr double kMinFilmSize = 0.0001;

// Files hold the pixel ratios that these give, not those of 4 / 3 and 16 / 9.
constexpr double kNormalAspect = 1.3333333333;
constexpr double kWideAspect = 1.7777777777;

struct KPictureFormat {
    unsigned Width, Height;
    double ReferenceAspect;
};
/// By ECameraFormat. Those without size are custom.
constexpr KPictureFormat kPictureFormats[] = {
    {0, 0, 0},
    {720, 486, kNormalAspect},
    {640, 480, kNormalAspect},
    {570, 486, kNormalAspect},
    {720, 576, kNormalAspect},
    {1920, 1080, kWideAspect},
    {640, 480, kNormalAspect},
    {320, 200, kNormalAspect},
    {320, 240, kNormalAspect},
    {0, 0, 0},
    {1280, 1024, kNormalAspect},
};

struct KFilmFormat {
    double Width, Height, SqueezeRatio;
};
/// By ECameraApertureFormat.
constexpr KFilmFormat kFilmFormats[] = {
    {0, 0, 0},         {0.404, 0.295, 1}, {0.493, 0.292, 1}, {0.864, 0.630, 1},
    {0.816, 0.612, 1}, {0.980, 0.735, 1}, {0.825, 0.446, 1}, {0.864, 0.732, 2},
    {2.066, 0.906, 1}, {1.485, 0.991, 1}, {2.080, 1.480, 1}, {2.772, 2.072, 1},
};

/// What is not a number becomes the minimum.
double AtLeast(double value, double min) { return value > min ? value : min; }
// AtLeast has to come first: it replaces a NaN, which std::min would otherwise hand back as the
// result.
double Clamp(double value, double min, double max) { return std::min(AtLeast(value, min), max); }
double ClampPlane(double distance) { return Clamp(distance, 0.001, 600000.0); }

} // namespace

// The picture.

double KOzaCamera::ComputePixelRatio(unsigned width, unsigned height, double referenceAspect) {
    // For 720 x 486 and 4:3 this is 1.3333 / 1.4815, about 0.9. A size of 0 counts as 1, so
    // nothing is divided by 0.
    return referenceAspect / (static_cast<double>(std::max(width, 1u)) / std::max(height, 1u));
}

void KOzaCamera::SetPixelRatio(double ratio) {
    // Setting the present ratio again must not turn a preset format into a custom one.
    if (ratio == GetPixelRatio())
        return;
    mProperties->PixelAspectRatio.SetStoredValue(Clamp(ratio, 0.05, 20.0));
    mProperties->CameraFormat.SetStoredValue(eCustomFormat);
}

void KOzaCamera::SetAspect(ECameraAspectRatioMode mode, double width, double height) {
    switch (mode) {
    case eWindowSize:
        break;
    case eFixedRatio:
        // The width alone carries the ratio here; the height passed in is ignored.
        width = AtLeast(width, kMinRatio);
        height = 1.0;
        break;
    case eFixedResolution:
        width = AtLeast(width, 1.0);
        height = AtLeast(height, 1.0);
        break;
    case eFixedWidth:
        // The width is in pixels and the height is a fraction of it, so 720 x 486 is held as 720
        // and 0.675. eFixedHeight is the mirror image.
        width = AtLeast(width, 1.0);
        height = AtLeast(height, kMinRatio);
        break;
    case eFixedHeight:
        width = AtLeast(width, kMinRatio);
        height = AtLeast(height, 1.0);
        break;
    default:
        width = GetAspectWidth();
        height = GetAspectHeight();
    }
    mProperties->AspectW.SetStoredValue(width);
    mProperties->AspectH.SetStoredValue(height);
    mProperties->CameraFormat.SetStoredValue(eCustomFormat);
    mProperties->ResolutionMode.SetStoredValue(mode);
}

void KOzaCamera::SetFormat(ECameraFormat format) {
    const bool isKnown = format >= 0 && format < static_cast<int>(std::size(kPictureFormats));
    const KPictureFormat& picture = kPictureFormats[isKnown ? format : eCustomFormat];
    if (picture.Width == 0) {
        mProperties->CameraFormat.SetStoredValue(eCustomFormat);
        return;
    }
    // Has to be read before SetAspect, which overwrites the mode with eFixedResolution. The three
    // modes handled below are put back; from eWindowSize the camera stays in eFixedResolution.
    const ECameraAspectRatioMode mode = GetAspectRatioMode();
    SetAspect(eFixedResolution, picture.Width, picture.Height);
    SetPixelRatio(ComputePixelRatio(picture.Width, picture.Height, picture.ReferenceAspect));

    // The size in the terms of the mode from before.
    const double width = GetAspectWidth();
    const double height = GetAspectHeight();
    if (mode == eFixedRatio)
        SetAspect(mode, width / height * GetPixelRatio(), 1.0);
    else if (mode == eFixedWidth)
        SetAspect(mode, width, height / width);
    else if (mode == eFixedHeight)
        SetAspect(mode, width / height, height);
    // Comes last because SetAspect and SetPixelRatio reset the format to custom.
    mProperties->CameraFormat.SetStoredValue(format);
}

// The film.

void KOzaCamera::SetApertureFormat(ECameraApertureFormat format) {
    if (format <= eCustomAperture || format >= static_cast<int>(std::size(kFilmFormats)))
        format = eCustomAperture;
    mProperties->FilmFormatIndex.SetStoredValue(format);
    if (format != eCustomAperture) {
        const KFilmFormat& film = kFilmFormats[format];
        mProperties->FilmWidth.SetStoredValue(film.Width);
        mProperties->FilmHeight.SetStoredValue(film.Height);
        mProperties->FilmSqueezeRatio.SetStoredValue(film.SqueezeRatio);
    }
    // Done for the custom format too, since the setters below rely on it after changing the width
    // or height.
    mProperties->FilmAspectRatio.Set(GetApertureWidth() / GetApertureHeight());
}

// The value is stored before SetApertureFormat runs, so that the film's aspect is computed from
// the new size. Passing the present value changes nothing and keeps the film format.
#define K_FILM_VALUE(Name, Property)                                                                         \
    void KOzaCamera::Set##Name(double value) {                                                               \
        if (value == Get##Name())                                                                            \
            return;                                                                                          \
        mProperties->Property.SetStoredValue(AtLeast(value, kMinFilmSize));                                  \
        SetApertureFormat(eCustomAperture);                                                                  \
    }

K_FILM_VALUE(ApertureWidth, FilmWidth)
K_FILM_VALUE(ApertureHeight, FilmHeight)
K_FILM_VALUE(SqueezeRatio, FilmSqueezeRatio)

// The lens.

double KOzaCamera::ClampFieldOfView(double angle) { return Clamp(angle, 1.0, 179.0); }

double KOzaCamera::GetLensAperture() const {
    // Only eVertical measures the height, and without the squeeze. A film of 0.816 x 0.612 inches
    // gives 15.54 mm there and 20.73 mm in the other modes.
    return GetApertureMode() == eVertical ? GetApertureHeight() * kMillimetresPerInch
                                          : GetApertureWidth() * kMillimetresPerInch * GetSqueezeRatio();
}

double KOzaCamera::ComputeFocalLength(double angle) const {
    // Half the aperture over the tangent of half the angle: 40 degrees on 15.54 mm give 7.77 /
    // 0.364, about 21.35 mm. At 0 the tangent would be a zero divisor.
    return angle == 0.0 ? 0.0 : 0.5 * GetLensAperture() / KmTan(angle * kDegreesToRadians * 0.5);
}

double KOzaCamera::ComputeFieldOfView(double focalLength) const {
    return focalLength == 0.0 ? 0.0 : 2.0 * KmAtan(0.5 * GetLensAperture() / focalLength) * kRadiansToDegrees;
}

void KOzaCamera::SetAngleOfView(double angle) {
    // Clamping first keeps the half angle between 0.5 and 89.5 degrees, where the tangent is
    // positive and finite.
    SetDefaultFocalLength(ComputeFocalLength(ClampFieldOfView(angle)));
}

double KOzaCamera::GetAngleOfView() const { return ClampFieldOfView(ComputeFieldOfView(GetFocalLength())); }

void KOzaCamera::SetNearPlane(double distance) {
    // The far plane is compared with the limited distance, not the one passed in. With the far
    // plane at 4000, a near plane of 5000 moves both to 5000.
    distance = ClampPlane(distance);
    mProperties->NearPlane.SetStoredValue(distance);
    mProperties->FarPlane.SetStoredValue(AtLeast(GetFarPlane(), distance));
}

void KOzaCamera::SetFarPlane(double distance) {
    distance = ClampPlane(distance);
    mProperties->FarPlane.SetStoredValue(distance);
    mProperties->NearPlane.SetStoredValue(std::min(GetNearPlane(), distance));
}

} // namespace ozaplugins_200602
