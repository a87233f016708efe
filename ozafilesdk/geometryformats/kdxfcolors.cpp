#include "ozafilesdk/geometryformats/kdxfcolors.h"

#include <algorithm>
#include <functional>
#include <iterator>

namespace ozaplugins_200602 {

namespace {

struct PureColor {
    int Index;
    double Red, Green, Blue;
};
constexpr PureColor kPureColors[] = {
    {1, 1, 0, 0},
    {2, 1, 1, 0},
    {3, 0, 1, 0},
    {4, 0, 1, 1},
    {5, 0, 0, 1},
    {6, 1, 0, 1},
    {7, 1, 1, 1},
    {8, 0.502, 0.502, 0.502},
    {9, 0.753, 0.753, 0.753},
};

/// How many of the limits, which rise, the value is above. Materials keep floats, so that is what counts.
template <int Count> int CountBelow(const double (&limits)[Count], double value) {
    return static_cast<int>(
        std::ranges::count_if(limits, [=](double limit) { return float(value) > float(limit); }));
}

int GetGreyIndex(double mean) {
    constexpr double kLimits[] = {0.4, 0.53, 0.66, 0.8, 0.93};
    return 250 + static_cast<int>(std::ranges::count_if(
                     kLimits, [=](double limit) { return float(mean) >= float(limit); }));
}

/// The first shade of the hue: 0 stands for red, 1 for green, 2 for blue. The step tells how near the middle
/// component is to the largest one.
int GetHueIndex(int largest, int middle, int step) {
    constexpr struct {
        int Largest, Middle;
        int First, Difference;
    } rows[] = {{0, 1, 10, 10}, {0, 2, 250, -10}, {1, 0, 90, -10},
                {1, 2, 90, 10}, {2, 0, 170, 10},  {2, 1, 170, -10}};
    const auto* row = std::ranges::find_if(rows, [=](const auto& candidate) {
        return candidate.Largest == largest && candidate.Middle == middle;
    });
    // Pure red begins the circle that ends with red and blue.
    return step == 0 && largest == 0 ? 10 : row->First + step * row->Difference;
}

} // namespace

void TranslateColor(int index, KOzaColor& color) {
    const auto set = [&color](double red, double green, double blue) {
        color.Set(red, green, blue, color.mAlpha);
    };
    const auto* pure = std::ranges::find(kPureColors, index, &PureColor::Index);
    if (pure != std::end(kPureColors))
        return set(pure->Red, pure->Green, pure->Blue);
    if (index < 10 || index > 255)
        return;
    if (index >= 250) {
        const double grey = 0.33 + 0.134 * (index % 10);
        return set(grey, grey, grey);
    }

    // Two components take turns to rise and fall, and the third one is missing. Odd shades are paler.
    constexpr int kFirstLevels[] = {4, 4, 4, 4, 4, 3, 2, 1};
    constexpr int kSecondLevels[] = {0, 1, 2, 3, 4, 4, 4, 4};
    constexpr double kBrightness[] = {1.0, 0.65, 0.5, 0.3, 0.15};
    const int hue = (index - 10) / 10;
    const auto getComponent = [&](int level) {
        const double paleness = index % 2 ? (4 - level) * 0.125 : 0;
        return (level * 0.25 + paleness) * kBrightness[index % 10 / 2];
    };
    const double first = getComponent(kFirstLevels[hue % 8]);
    const double second = getComponent(kSecondLevels[hue % 8]);
    const double third = getComponent(0);
    if (hue < 8)
        set(first, second, third);
    else if (hue < 16)
        set(third, first, second);
    else
        set(second, third, first);
}

int GetACIFromOZAColor(const KOzaColor& color) {
    const double components[] = {color.mRed, color.mGreen, color.mBlue};
    const auto isPure = [&](const PureColor& pure) {
        return float(pure.Red) == float(components[0]) && float(pure.Green) == float(components[1]) &&
               float(pure.Blue) == float(components[2]);
    };
    const auto* pure = std::ranges::find_if(kPureColors, isPure);
    if (pure != std::end(kPureColors))
        return pure->Index;

    // Rank the components. Of equal ones, red is the largest and blue the smallest.
    int ranks[] = {0, 1, 2};
    std::ranges::stable_sort(ranks, std::greater(), [&](int i) { return components[i]; });
    const double max = components[ranks[0]];
    const double middle = components[ranks[1]];
    const double paleness = max > 0 ? components[ranks[2]] / max : 1;
    if (paleness > 0.8)
        return GetGreyIndex((components[0] + components[1] + components[2]) / 3);

    constexpr double kSteps[] = {1. / 8, 3. / 8, 5. / 8, 7. / 8};
    constexpr double kBrightness[] = {0.2, 0.4, 0.6, 0.85};
    constexpr double kPaleness[] = {0.2};
    const int step = CountBelow(kSteps, (middle / max - paleness) / (1 - paleness));
    return GetHueIndex(ranks[0], ranks[1], step) + 2 * (4 - CountBelow(kBrightness, max)) +
           CountBelow(kPaleness, paleness);
}

} // namespace ozaplugins_200602
