#pragma once

namespace ozaplugins_200602 {

/// A colour: red, green, blue and alpha, each from 0 to 1; opaque white at first.
///
/// Setting and assigning bring each component into that range. The fields are open, so what is written to
/// them directly may lie outside; IsValid tells.
class KOzaColor {
public:
    KOzaColor() = default;
    KOzaColor(double red, double green, double blue, double alpha) { Set(red, green, blue, alpha); }
    KOzaColor(const KOzaColor& other) = default;
    KOzaColor& operator=(const KOzaColor& other);

    void Set(double red, double green, double blue, double alpha);
    bool IsValid() const;

    /// Exact, alpha included.
    bool operator==(const KOzaColor& other) const = default;

    double mRed = 1.0;
    double mGreen = 1.0;
    double mBlue = 1.0;
    double mAlpha = 1.0;
};

} // namespace ozaplugins_200602
