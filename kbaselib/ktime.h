#pragma once

#include <compare>
#include <concepts>
#include <cstdint>

namespace ozaplugins_200602_KBaselib {

/// A time or a duration: a count of ticks, of which a frame of every supported rate is a whole number.
///
/// Arithmetic wraps on overflow. The largest and the smallest counts stand for infinity.
class KTime {
public:
    /// How seconds are divided into frames. The values are stored in files.
    enum ETimeMode : int {
        eModeGlobal = 0, ///< whatever the global time mode is
        eMode120 = 1,
        eMode100 = 2,
        eMode60 = 3,
        eMode50 = 4,
        eMode48 = 5,
        eMode30 = 6,
        eMode30Drop = 7,
        eModeNTSCDrop = 8,
        eModeNTSCFull = 9,
        eModePAL = 10,
        eMode24 = 11,
        eMode1000 = 12,
        eMode23976 = 13,
    };

    /// How a time reads as text: hours, minutes, seconds and frames, or a count of frames.
    enum ETimeProtocol : int { eProtocolHours = 0, eProtocolFrames = 1, eProtocolGlobal = 2 };

    static constexpr std::int64_t kTicksPerSecond = 46186158000;
    static constexpr std::int64_t kPlusInfinityTicks = INT64_MAX;
    static constexpr std::int64_t kMinusInfinityTicks = -INT64_MAX;

    /// What GetTimeString writes at most, with the terminator.
    static constexpr int kTimeStringSize = 27;

    constexpr KTime() = default;
    constexpr explicit KTime(std::int64_t ticks) : mTicks(ticks) {}

    /// A time is no real number: seconds go through SetSecondDouble, also for a part of a time.
    template <std::floating_point T> explicit KTime(T) = delete;
    template <std::floating_point T> KTime operator*(T) const = delete;

    constexpr std::int64_t GetTicks() const { return mTicks; }
    constexpr bool IsInfinite() const {
        return mTicks == kPlusInfinityTicks || mTicks <= kMinusInfinityTicks;
    }

    constexpr auto operator<=>(const KTime&) const = default;

    KTime operator+(const KTime& time) const;
    KTime operator-(const KTime& time) const;
    KTime operator*(std::int64_t factor) const { return *this * KTime(factor); }

    /// Product and quotient of the two tick counts. Division by zero gives zero.
    KTime operator*(const KTime& time) const;
    KTime operator/(const KTime& time) const;

    /// Setting cuts to whole ticks. What GetSecondDouble answered for a time within a day sets it again
    /// exactly.
    double GetSecondDouble() const;
    void SetSecondDouble(double seconds);

    /// Composes the time from its parts; a residual is in hundredths of a frame. A mode that does not exist
    /// changes nothing.
    void SetTime(int hour, int minute, int second, int frame = 0, int field = 0,
                 ETimeMode mode = eModeGlobal);
    void SetTime(int hour, int minute, int second, int frame, int field, int residual, ETimeMode mode);

    /// The parts of the time; only the hour is negative for a negative time. False for a mode that does not
    /// exist.
    bool GetTime(long long& hour, long long& minute, long long& second, long long& frame, long long& field,
                 long long& residual, ETimeMode mode = eModeGlobal) const;

    // One part of the time, or, cumulative, the whole time in that unit. Fields are half frames.
    std::int64_t GetHour(bool cumulative = false, ETimeMode mode = eModeGlobal) const;
    std::int64_t GetMinute(bool cumulative = false, ETimeMode mode = eModeGlobal) const;
    std::int64_t GetSecond(bool cumulative = false, ETimeMode mode = eModeGlobal) const;
    std::int64_t GetFrame(bool cumulative = false, ETimeMode mode = eModeGlobal) const;
    std::int64_t GetField(bool cumulative = false, ETimeMode mode = eModeGlobal) const;
    std::int64_t GetResidual(ETimeMode mode = eModeGlobal) const;

    /// The frame boundary of the global mode on the side of 0; with round the later one when that is no
    /// further away. An infinite time stays as it is.
    KTime GetFramedTime(bool round = true) const;

    /// Writes the first parts of the time (1 to 4), with a mark when it lies between frames (5), or with the
    /// residual (6). Takes a text of kTimeStringSize and returns it.
    char* GetTimeString(char* text, int parts = 5, ETimeMode mode = eModeGlobal,
                        ETimeProtocol protocol = eProtocolGlobal) const;

    /// Reads what GetTimeString writes, and shorter forms. False for an unreadable text, which changes
    /// nothing.
    bool SetTimeString(const char* text, ETimeMode mode = eModeGlobal,
                       ETimeProtocol protocol = eProtocolGlobal);

    static ETimeMode GetGlobalTimeMode();
    static void SetGlobalTimeMode(ETimeMode mode);
    static ETimeProtocol GetGlobalTimeProtocol();
    static void SetGlobalTimeProtocol(ETimeProtocol protocol);

    /// Frames per second; 30 for a mode without a row in the table of time modes.
    static double GetFrameRate(ETimeMode mode);

    /// The first mode whose rate lies within the precision, eModeGlobal when none does.
    static ETimeMode ConvertFrameRateToTimeMode(double rate, double precision);

private:
    struct Parts {
        long long Hour = 0, Minute = 0, Second = 0, Frame = 0, Field = 0, Residual = 0;
    };

    /// All 0 for a mode that does not exist.
    Parts GetParts(ETimeMode mode) const;
    int WriteHours(char* text, int parts, ETimeMode mode, bool negative) const;
    void AddResidual(std::int64_t hundredths, ETimeMode mode);
    bool SetFramesString(char* text, ETimeMode mode);
    bool SetHoursString(char* text, ETimeMode mode);

    std::int64_t mTicks = 0;
};

/// The times from a start up to a stop. A span whose start lies after its stop is reversed and covers the
/// times between them all the same.
class KTimeSpan {
public:
    constexpr KTimeSpan() = default;
    constexpr KTimeSpan(KTime start, KTime stop) : mStart(start), mStop(stop) {}

    KTime GetStart() const { return mStart; }
    KTime GetStop() const { return mStop; }
    void Set(KTime start, KTime stop) { *this = KTimeSpan(start, stop); }

    constexpr bool operator==(const KTimeSpan&) const = default;

    /// Whether the time lies in the span; the later end does not.
    bool operator&(const KTime& time) const;

    /// What both spans cover; an empty span at 0 when there is nothing, or when only one of them is reversed.
    KTimeSpan operator&(const KTimeSpan& other) const;

private:
    bool IsReversed() const { return mStop < mStart; }

    KTime mStart;
    KTime mStop;
};

/// The table of time modes: frame rates, their names, and the codes that older files store for them.
class KTimeMode {
public:
    struct Row {
        double FrameRate;
        const char* ShortName;
        KTime::ETimeMode Mode;
        int OldValue;
        const char* LongName;
        unsigned int ProtocolMask; ///< bit 0: offered with the hours form; bit 1: with the frames form
        bool Preferred;            ///< answers the look-up by old value
    };

    /// The row of a mode, or null.
    const Row* Find(KTime::ETimeMode mode) const;

    /// Writes the long names that a protocol offers, joined by "~" (under 100 characters). Answers the
    /// length.
    int GetControlStringList(char* text, KTime::ETimeProtocol protocol) const;

    /// Where that list for the global protocol names the mode.
    int GetFrameRateStringListIndex(KTime::ETimeMode mode) const;

    static constexpr int kRowCount = 12;
    Row Rows[kRowCount];

private:
    static bool IsOffered(const Row& row, KTime::ETimeProtocol protocol);
};

extern const KTimeMode gTimeMode;

// The global time mode and protocol, as functions.
KTime::ETimeMode KTime_GetGlobalTimeMode();
void KTime_SetGlobalTimeMode(KTime::ETimeMode mode);
KTime::ETimeProtocol KTime_GetGlobalTimeFormat();
void KTime_SetGlobalTimeFormat(KTime::ETimeProtocol protocol);

// Look-ups in the table. Here mode 0 is not the global mode but one that has no row.

/// The code of older files for a mode, and back. The fallbacks are 3 and 30 frames per second.
int KTime_GetOldTimeModeCorrespondance(KTime::ETimeMode mode);
KTime::ETimeMode KTime_GetTimeModeFromOldValue(int oldValue);

/// The mode with exactly this short or long name; 30 frames per second when there is none.
KTime::ETimeMode KTime_GetTimeModeFromFrameRate(const char* name);

/// The short name ("29.97 drop") and the long name ("NTSC Drop"); "" for a mode without a row.
const char* KTime_GetGlobalFrameRateString(KTime::ETimeMode mode);
const char* KTime_GetGlobalTimeModeString(KTime::ETimeMode mode);
const char* KTime_GetTimeModeName(int mode);

int KTime_GetControlStringList(char* text, KTime::ETimeProtocol protocol);
int KTime_GetFrameRateStringListIndex(KTime::ETimeMode mode);

} // namespace ozaplugins_200602_KBaselib
