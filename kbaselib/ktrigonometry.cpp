#include "kbaselib/ktrigonometry.h"

#include <array>
#include <cmath>
#include <numbers>

// Everything here sums series in extended precision and rounds once at the end. It uses only arithmetic and
// square roots, which every processor rounds alike.
namespace ozaplugins_200602_KBaselib {

namespace {

using Extended = long double;

constexpr Extended kHalfTurn = std::numbers::pi_v<Extended>;

// A quarter turn as the sum of two numbers: the nearest double, whose multiples are exact for the angles
// below the limit, and the rest. Larger angles are left to the C library.
constexpr Extended kQuarterTurn = 1.5707963267948966;
constexpr Extended kQuarterTurnRest = 6.12323399573676588613032966137500529e-17L;
constexpr Extended kInverseQuarterTurn = 1 / kQuarterTurn;
constexpr Extended kLargestAngle = 8000;

constexpr int kSeriesEnd = 21;

constexpr auto kInverses = [] {
    std::array<Extended, kSeriesEnd> inverses{};
    for (int n = 1; n < kSeriesEnd; ++n)
        inverses[n] = 1.0L / n;
    return inverses;
}();

// 1 - x²/(n(n+1)) · (1 - x²/((n+2)(n+3)) · (...)): the cosine of x for n = 1, its sine divided by x for n
// = 2.
template <int First> Extended SumSineSeries(Extended square) {
    Extended sum = 1;
    for (int n = First + 16; n >= First; n -= 2)
        sum = 1 - square * (kInverses[n] * kInverses[n + 1]) * sum;
    return sum;
}

// The sine of the angle plus a number of quarter turns.
Extended GetSine(Extended angle, int quarters) {
    if (!(std::abs(angle) < kLargestAngle))
        return quarters ? std::cos(angle) : std::sin(angle);

    const long turned = std::lrint(static_cast<double>(angle * kInverseQuarterTurn));
    const Extended rest = (angle - turned * kQuarterTurn) - turned * kQuarterTurnRest;
    const long quadrant = (turned + quarters) & 3;
    const Extended sine = quadrant & 1 ? SumSineSeries<1>(rest * rest) : rest * SumSineSeries<2>(rest * rest);
    return quadrant & 2 ? -sine : sine;
}

// The angles whose tangents are 0, 1/8, ... 1, by Euler's series.
constexpr auto kAnglesOfEighths = [] {
    std::array<Extended, 9> angles{};
    for (int eighths = 1; eighths <= 8; ++eighths) {
        const Extended tangent = eighths / 8.0L, ratio = tangent * tangent / (1 + tangent * tangent);
        Extended sum = 1;
        for (int n = 80; n >= 1; --n)
            sum = 1 + sum * ratio * (2 * n) / (2 * n + 1);
        angles[eighths] = sum * tangent / (1 + tangent * tangent);
    }
    return angles;
}();

// The angle whose tangent is given, from 0 to 1: the nearest of the angles above and a small rest.
Extended GetAcuteAngle(Extended tangent) {
    const int eighths = static_cast<int>(tangent * 8 + 0.5L);
    const Extended near = eighths / 8.0L;
    const Extended rest = (tangent - near) / (1 + tangent * near);

    const Extended square = rest * rest;
    Extended sum = 0;
    for (int n = 17; n >= 1; n -= 2)
        sum = kInverses[n] - square * sum;
    return kAnglesOfEighths[eighths] + rest * sum;
}

Extended GetAngle(Extended y, Extended x) {
    const Extended height = std::abs(y), width = std::abs(x);
    if (std::isnan(height + width))
        return height + width;

    Extended angle = 0;
    if (height > width)
        angle = kHalfTurn / 2 - GetAcuteAngle(width / height);
    else if (height != 0)
        angle = GetAcuteAngle(height == width ? 1 : height / width);
    return std::copysign(std::signbit(x) ? kHalfTurn - angle : angle, y);
}

} // namespace

double KmSin(double angle) { return static_cast<double>(GetSine(angle, 0)); }

double KmCos(double angle) { return static_cast<double>(GetSine(angle, 1)); }

double KmTan(double angle) { return static_cast<double>(GetSine(angle, 0) / GetSine(angle, 1)); }

double KmAsin(double sine) {
    const Extended s = sine;
    return static_cast<double>(GetAngle(s, std::sqrt((1 - s) * (1 + s))));
}

double KmAcos(double cosine) {
    const Extended c = cosine;
    return static_cast<double>(GetAngle(std::sqrt((1 - c) * (1 + c)), c));
}

double KmAtan(double tangent) { return static_cast<double>(GetAngle(tangent, 1)); }

double KmAtan2(double y, double x) { return static_cast<double>(GetAngle(y, x)); }

} // namespace ozaplugins_200602_KBaselib
