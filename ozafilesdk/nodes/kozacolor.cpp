/*
 * Brings the components of a colour into 0 to 1 on setting and assigning, and checks whether they
 * lie there.
 */
#include "ozafilesdk/nodes/kozacolor.h"

namespace ozaplugins_200602 {

namespace {

/// What is not a number stays as it is.
double Clamp(double component) { return component < 0.0 ? 0.0 : component > 1.0 ? 1.0 : component; }

// Not a number fails both comparisons, so it passes through Clamp but makes IsValid false.
bool IsInRange(double component) { return component >= 0.0 && component <= 1.0; }

} // namespace

// Unlike the copy constructor, this limits: a red of 1.5 arrives as 1.
KOzaColor& KOzaColor::operator=(const KOzaColor& other) {
    Set(other.mRed, other.mGreen, other.mBlue, other.mAlpha);
    return *this;
}

void KOzaColor::Set(double red, double green, double blue, double alpha) {
    mRed = Clamp(red);
    mGreen = Clamp(green);
    mBlue = Clamp(blue);
    mAlpha = Clamp(alpha);
}

bool KOzaColor::IsValid() const {
    return IsInRange(mRed) && IsInRange(mGreen) && IsInRange(mBlue) && IsInRange(mAlpha);
}

} // namespace ozaplugins_200602
