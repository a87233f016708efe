/*
 * Pairs a number with its unit for times, lengths and angles, and converts when as() is asked for
 * a unit. An object holds the value and unit it was built with, so the caller picks the unit while
 * reading. Each type also has a static unit for the user interface, and setting that does not
 * touch objects that exist already.
 */
#pragma once

#include "host/api/mtypes.h"

/// A time as a number of units.
class MTime {
public:
    enum Unit {
        kInvalid = 0,
        kHours = 1,
        kMinutes = 2,
        kSeconds = 3,
        kMilliseconds = 4,
        k15FPS = 5,
        k24FPS = 6,
        k25FPS = 7,
        k30FPS = 8,
        k48FPS = 9,
        k50FPS = 10,
        k60FPS = 11,
        k100FPS = 25,
        k120FPS = 26,
    };

    MTime() = default;
    // The default unit is looked up at each call: MTime(5) is five of whatever uiUnit() gives
    // then, while MTime() is zero seconds.
    explicit MTime(double value, Unit unit = uiUnit()) : mValue(value), mUnit(unit) {}

    double value() const { return mValue; }
    Unit unit() const { return mUnit; }
    double as(Unit unit) const;

    /// The unit of the user interface.
    static Unit uiUnit();
    static void setUIUnit(Unit unit);

    // Both sides go to seconds first, so their units may differ; the doubles are then compared
    // exactly, with no tolerance for rounding.
    friend bool operator==(const MTime& a, const MTime& b) { return a.as(kSeconds) == b.as(kSeconds); }
    friend bool operator<(const MTime& a, const MTime& b) { return a.as(kSeconds) < b.as(kSeconds); }

private:
    double mValue = 0;
    Unit mUnit = kSeconds;
};

using MTimeArray = MArray<MTime>;

/// Lengths are centimetres inside the host.
class MDistance {
public:
    enum Unit {
        kInches = 1,
        kFeet = 2,
        kYards = 3,
        kMiles = 4,
        kMillimeters = 5,
        kCentimeters = 6,
        kKilometers = 7,
        kMeters = 8,
    };

    explicit MDistance(double value = 0, Unit unit = kCentimeters) : mValue(value), mUnit(unit) {}

    double as(Unit unit) const;

    static Unit uiUnit();
    static void setUIUnit(Unit unit);
    static Unit internalUnit() { return kCentimeters; }

private:
    double mValue;
    Unit mUnit;
};

/// Angles are radians inside the host.
class MAngle {
public:
    enum Unit { kRadians = 1, kDegrees = 2 };

    explicit MAngle(double value = 0, Unit unit = kRadians) : mValue(value), mUnit(unit) {}

    double as(Unit unit) const;

    static Unit uiUnit();
    static void setUIUnit(Unit unit);
    static Unit internalUnit() { return kRadians; }

private:
    double mValue;
    Unit mUnit;
};
