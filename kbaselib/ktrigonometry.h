#pragma once

/// Trigonometry that gives the same result to the last digit in every build and on every processor.
///
/// The C library chooses its instructions by target and processor, so the last digit of its results varies,
/// and with it the bytes of a written file. Whatever reaches a file is computed with these instead. Angles
/// are in radians.
namespace ozaplugins_200602_KBaselib {

double KmSin(double angle);
double KmCos(double angle);

/// Both for little more than the price of one.
struct KmSineAndCosine {
    double sine, cosine;
};
KmSineAndCosine KmSinCos(double angle);

double KmTan(double angle);

/// Not a number outside -1 to 1.
double KmAsin(double sine);
double KmAcos(double cosine);

double KmAtan(double tangent);
double KmAtan2(double y, double x);

} // namespace ozaplugins_200602_KBaselib
