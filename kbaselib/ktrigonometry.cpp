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
constexpr double kInverseQuarterTurn = 0.6366197723675814;
constexpr Extended kLargestAngle = 8000;

// The sine of x divided by x, and the cosine of x, as polynomials in x²; enough for an eighth of a turn.
constexpr int kTerms = 10;

template <int First>
constexpr auto kInverseFactorials = [] {
    std::array<Extended, kTerms> terms{1};
    for (int i = 1; i < kTerms; ++i)
        terms[i] = -terms[i - 1] / ((2 * i + First - 2) * (2 * i + First - 1));
    return terms;
}();

template <int First> Extended SumSineSeries(Extended square) {
    // Two sums side by side, of every other term, take half the time of one.
    constexpr auto& terms = kInverseFactorials<First>;
    const Extended fourth = square * square;
    Extended even = terms[kTerms - 2], odd = terms[kTerms - 1];
    for (int i = kTerms - 4; i >= 0; i -= 2) {
        even = terms[i] + fourth * even;
        odd = terms[i + 1] + fourth * odd;
    }
    return even + square * odd;
}

struct ExtendedSineAndCosine {
    Extended sine, cosine;
};

ExtendedSineAndCosine GetSineAndCosine(double angle) {
    if (!(std::abs(angle) < kLargestAngle))
        return {std::sin(Extended(angle)), std::cos(Extended(angle))};

    // What is left of the angle after the nearest number of quarter turns.
    const int turned = static_cast<int>(std::lrint(angle * kInverseQuarterTurn));
    const Extended rest = (angle - turned * kQuarterTurn) - turned * kQuarterTurnRest;

    const Extended square = rest * rest;
    const Extended sine = rest * SumSineSeries<2>(square), cosine = SumSineSeries<1>(square);
    switch (turned & 3) {
    case 0:
        return {sine, cosine};
    case 1:
        return {cosine, -sine};
    case 2:
        return {-sine, -cosine};
    default:
        return {-cosine, sine};
    }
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

constexpr auto kInverses = [] {
    std::array<Extended, 18> inverses{};
    for (int n = 1; n < 18; ++n)
        inverses[n] = 1.0L / n;
    return inverses;
}();

// The angle from the longer side to a point: the nearest of the angles above and a small rest.
Extended GetAcuteAngle(Extended shorter, Extended longer) {
    if (std::isinf(longer))
        return shorter == longer ? kHalfTurn / 4 : 0;

    const int eighths =
        static_cast<int>(static_cast<double>(shorter) / static_cast<double>(longer) * 8 + 0.5);
    const Extended near = eighths / 8.0L;
    const Extended rest = (shorter - near * longer) / (longer + near * shorter);

    // Two sums side by side, as above.
    const Extended square = rest * rest, fourth = square * square;
    Extended even = kInverses[17], odd = kInverses[15];
    for (int n = 13; n >= 1; n -= 4) {
        even = kInverses[n] + fourth * even;
        if (n > 1)
            odd = kInverses[n - 2] + fourth * odd;
    }
    return kAnglesOfEighths[eighths] + rest * (even - square * odd);
}

Extended GetAngle(Extended y, Extended x) {
    const Extended height = std::abs(y), width = std::abs(x);
    if (std::isnan(height + width))
        return height + width;

    Extended angle = 0;
    if (height > width)
        angle = kHalfTurn / 2 - GetAcuteAngle(width, height);
    else if (height != 0)
        angle = GetAcuteAngle(height, width);
    return std::copysign(std::signbit(x) ? kHalfTurn - angle : angle, y);
}

} // namespace

KmSineAndCosine KmSinCos(double angle) {
    const auto [sine, cosine] = GetSineAndCosine(angle);
    return {static_cast<double>(sine), static_cast<double>(cosine)};
}

double KmSin(double angle) { return KmSinCos(angle).sine; }

double KmCos(double angle) { return KmSinCos(angle).cosine; }

double KmTan(double angle) {
    const auto [sine, cosine] = GetSineAndCosine(angle);
    return static_cast<double>(sine / cosine);
}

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
