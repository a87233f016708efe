/*
 * Converts times, held as 64-bit tick counts, to and from hours, minutes, seconds, frames, fields
 * and hundredths of a frame, and to and from text. The arithmetic rests on one table with the
 * ticks per frame of each mode: SetTime adds up multiples of its values, GetTime divides by them,
 * and the text functions build on these two. The global mode and protocol are shared by the whole
 * process and looked up at the moment of a call, so changing them alters how existing times are
 * shown but not their ticks. A second table holds the names and rates that selection lists and
 * older numberings use.
 */
#include "kbaselib/ktime.h"

#include "kbaselib/knumbertext.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

namespace ozaplugins_200602_KBaselib {

// The order of the rows is the order in selection lists, which GetFrameRateStringListIndex counts
// on. Some old values occur twice: 3 for 48 and 30 fps, 10 for 30 Drop and 23.976; the last column
// marks the row that reading such a value chooses. The mask 0 keeps 30 Drop out of the lists.
// eMode1000 has no row, so lookups for it fall back to their defaults.
constinit const KTimeMode gTimeMode = {{
    {120.0, "120", KTime::eMode120, 8, "120 fps", 3, true},
    {100.0, "100", KTime::eMode100, 7, "100 fps", 3, true},
    {60.0, "60", KTime::eMode60, 6, "60 fps", 3, true},
    {50.0, "50", KTime::eMode50, 5, "50 fps", 3, true},
    {48.0, "48", KTime::eMode48, 3, "48 fps", 3, false},
    {30.0, "30", KTime::eMode30, 3, "30 fps", 3, true},
    {29.97002617, "29.97 drop", KTime::eModeNTSCDrop, 4, "NTSC Drop", 3, true},
    {29.97002617, "29.97 full", KTime::eModeNTSCFull, 9, "NTSC Full", 3, true},
    {25.0, "25", KTime::eModePAL, 2, "PAL", 3, true},
    {24.0, "24", KTime::eMode24, 1, "24 fps", 3, true},
    {30.0, "30 Drop", KTime::eMode30Drop, 10, "30 Drop", 0, true},
    {23.976, "23.976", KTime::eMode23976, 10, "23.976 fps", 3, false},
}};

namespace {

constinit KTime::ETimeMode gsGlobalTimeMode = KTime::eMode30;
constinit KTime::ETimeProtocol gsGlobalTimeProtocol = KTime::eProtocolFrames;

/// How a time mode divides time.
///
/// Drop-frame numbering keeps frame numbers close to the clock at rates that are slightly below a whole
/// number: the numbers 0 and 1 are skipped in every minute that does not begin a block of ten.
struct Division {
    // Whole ticks: 30 frames of 1,539,538,600 and 25 frames of 1,847,446,320 both make
    // 46,186,158,000, one second.
    std::int64_t FrameTicks;
    int NumberedFrames; ///< frames that make a second; 0 where a second is exactly that
    bool HasFields;
    bool IsDropFrame;

    // A second of the numbering, which need not be one of the clock: 30 NTSC frames take
    // 46,232,350,020 ticks, about a thousandth more than a real second.
    std::int64_t GetSecondTicks() const {
        return NumberedFrames ? NumberedFrames * FrameTicks : KTime::kTicksPerSecond;
    }
    std::int64_t GetMinuteTicks() const { return 60 * GetSecondTicks(); }
    // At 30 numbers per second this is 1,798 frames instead of 1,800.
    std::int64_t GetShortMinuteTicks() const { return GetMinuteTicks() - 2 * FrameTicks; }
    // At 30 numbers per second, 1,800 + 9 * 1,798 = 17,982 frames in ten minutes.
    std::int64_t GetBlockTicks() const { return GetMinuteTicks() + 9 * GetShortMinuteTicks(); }
    // Six blocks are 107,892 frames, against 108,000 in an hour without skipped numbers.
    std::int64_t GetHourTicks() const { return IsDropFrame ? 6 * GetBlockTicks() : 60 * GetMinuteTicks(); }
};

// FindDivision uses the mode minus 1 as index, so the rows must follow the enumeration from
// eMode120 to eMode23976 without a gap.
constexpr Division kDivisions[] = {
    {384884650, 0, false, false},  // 120
    {461861580, 0, false, false},  // 100
    {769769300, 0, false, false},  // 60
    {923723160, 0, false, false},  // 50
    {962211625, 0, false, false},  // 48
    {1539538600, 0, true, false},  // 30
    {1539538600, 30, true, true},  // 30 drop
    {1541078334, 30, true, true},  // NTSC drop
    {1541078334, 30, true, false}, // NTSC full
    {1847446320, 0, true, false},  // PAL
    {1924423250, 0, false, false}, // 24
    {46186158, 0, false, false},   // 1000
    {1926349600, 24, true, true},  // 23.976
};

/// Null for a mode that does not exist.
const Division* FindDivision(KTime::ETimeMode mode) {
    // The global mode is replaced before the range check, so an invalid global mode also ends in
    // null.
    if (mode == KTime::eModeGlobal)
        mode = gsGlobalTimeMode;
    return mode >= KTime::eMode120 && mode <= KTime::eMode23976 ? &kDivisions[mode - 1] : nullptr;
}

// Tick counts are added and multiplied unsigned, where an overflow wraps.
std::uint64_t Multiply(std::int64_t count, std::int64_t ticks) {
    // Signed overflow would be undefined. Converted back to signed, the product of a negative
    // count is right as well.
    return static_cast<std::uint64_t>(count) * static_cast<std::uint64_t>(ticks);
}

/// From the start of a ten-minute block of drop-frame numbers to a time in it.
std::uint64_t GetTicksInBlock(const Division& division, int minute, int second, int frame) {
    const std::int64_t frames = std::int64_t(second) * division.NumberedFrames + frame;
    // The first minute of a block has all its numbers, so nothing is taken off.
    if (minute == 0)
        return Multiply(frames, division.FrameTicks);

    // The skipped numbers stand for the first frame that exists.
    const std::int64_t existing = second > 0 ? frames - 2 : std::max<std::int64_t>(frames - 2, 0);
    // At 30 numbers per second, 2:00.02 has existing = 0 and lies 1,800 + 1,798 = 3,598 frames
    // into the block. 2:00.00 and 2:00.01, which are skipped, give the same time.
    return division.GetMinuteTicks() + Multiply(minute - 1, division.GetShortMinuteTicks()) +
           Multiply(existing, division.FrameTicks);
}

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

const char* SkipBlanks(const char* text) { return text + std::strspn(text, " \t"); }

/// The decimals behind a point, as hundredths.
std::int64_t ReadHundredths(const char* text) {
    text = SkipBlanks(text);
    if (!IsDigit(text[0]))
        return 0;
    // "5" gives 50 and "25" gives 25; further digits are cut off, so "259" gives 25 too.
    return (text[0] - '0') * 10 + (IsDigit(text[1]) ? text[1] - '0' : 0);
}

/// The text behind its sign; a blank may follow that.
char* TakeSign(char* text, bool& negative) {
    text += std::strspn(text, " \t");
    negative = *text == '-';
    if (*text == '-' || *text == '+')
        ++text;
    return text + std::strspn(text, " \t");
}

/// What infinite times are written as: "---" or "---:--:--.--", with or without a residual.
bool IsInfinity(const char* text) { return std::strstr(text, "---") && !text[std::strspn(text, " -:.()")]; }

/// Cuts the text at its first such character and answers what follows it, or null.
char* CutAt(char* text, char c) {
    char* found = std::strchr(text, c);
    if (!found)
        return nullptr;
    *found = '\0';
    return found + 1;
}

} // namespace

// A sum beyond the range wraps around. Infinite times are treated as ordinary counts here.
KTime KTime::operator+(const KTime& time) const {
    return KTime(static_cast<std::int64_t>(std::uint64_t(mTicks) + std::uint64_t(time.mTicks)));
}

KTime KTime::operator-(const KTime& time) const {
    return KTime(static_cast<std::int64_t>(std::uint64_t(mTicks) - std::uint64_t(time.mTicks)));
}

KTime KTime::operator*(const KTime& time) const {
    return KTime(static_cast<std::int64_t>(Multiply(mTicks, time.mTicks)));
}

KTime KTime::operator/(const KTime& time) const {
    // Division by zero answers a default time instead of trapping.
    if (time.mTicks == 0)
        return KTime();
    // The smallest count has no counterpart above zero: its quotient by -1 wraps, but the machine's division
    // traps.
    return time.mTicks == -1 ? KTime() - *this : KTime(mTicks / time.mTicks);
}

double KTime::GetSecondDouble() const {
    // A tick count can need more than the 53 bits of a double, so the division is done in long
    // double, and narrowing comes last.
    return static_cast<double>(static_cast<long double>(mTicks) / kTicksPerSecond);
}

void KTime::SetSecondDouble(double seconds) {
    mTicks = kDoubleToInteger<std::int64_t>(static_cast<long double>(seconds) * kTicksPerSecond);

    // A double holds few times exactly. The one nearest to a tick, as 1.0 / 30 is, means that tick even when
    // it lies just below.
    const KTime next = *this + KTime(seconds < 0 ? -1 : 1);
    // The first condition matters for long times, where neighbouring ticks share one double: a
    // count that already gives the seconds back must not move on.
    if (GetSecondDouble() != seconds && next.GetSecondDouble() == seconds)
        *this = next;
}

void KTime::SetTime(int hour, int minute, int second, int frame, int field, ETimeMode mode) {
    const Division* division = FindDivision(mode);
    // An unknown mode leaves the time as it was.
    if (!division)
        return;

    // The parts are not checked against their ranges but simply added up, so 90 seconds count as a
    // minute and a half where no numbers are skipped.
    std::uint64_t ticks = Multiply(hour, division->GetHourTicks());
    if (division->IsDropFrame) {
        // In 30 drop, 0:12:00.02 is one block of 17,982 frames plus the 3,598 of minute 2,
        // together frame 21,580. GetTime undoes this.
        ticks += Multiply(minute / 10, division->GetBlockTicks());
        ticks += GetTicksInBlock(*division, minute % 10, second, frame);
    } else {
        ticks += Multiply(minute, division->GetMinuteTicks());
        ticks += Multiply(second, division->GetSecondTicks());
        ticks += Multiply(frame, division->FrameTicks);
    }
    // A field is half a frame; in modes without fields the argument is ignored.
    if (division->HasFields)
        ticks += Multiply(field, division->FrameTicks / 2);
    mTicks = static_cast<std::int64_t>(ticks);
}

void KTime::SetTime(int hour, int minute, int second, int frame, int field, int residual, ETimeMode mode) {
    // Field and residual add up: field 1 with a residual of 50 makes a whole frame in a mode with
    // fields.
    SetTime(hour, minute, second, frame, field, mode);
    AddResidual(residual, mode);
}

void KTime::AddResidual(std::int64_t hundredths, ETimeMode mode) {
    const Division* division = FindDivision(mode);
    if (!division || hundredths == 0)
        return;
    // Rounds up, because GetTime rounds down. At 120 fps, 33 hundredths are 127,011,934.5 ticks:
    // 127,011,935 reads back as 33, while 127,011,934 would read back as 32.
    const auto ticks = static_cast<std::int64_t>(Multiply(hundredths, division->FrameTicks) + 99);
    *this = *this + KTime(ticks / 100);
}

bool KTime::GetTime(long long& hour, long long& minute, long long& second, long long& frame, long long& field,
                    long long& residual, ETimeMode mode) const {
    const Division* division = FindDivision(mode);
    // The results are not written for an unknown mode.
    if (!division)
        return false;

    // Hours are rounded down, so that what remains is never negative.
    hour = mTicks / division->GetHourTicks();
    std::int64_t rest = mTicks % division->GetHourTicks();
    // Division rounds towards zero, so a negative remainder is moved up by an hour. One tick
    // before zero in eMode30 becomes hour -1, 59:59.29 with residual 99; the hour is the only part
    // that can be negative.
    if (rest < 0) {
        rest += division->GetHourTicks();
        --hour;
    }

    // With the skipped frame numbers put back, every minute is equally long.
    const std::int64_t frameTicks = division->FrameTicks;
    minute = 0;
    if (division->IsDropFrame) {
        minute = 10 * (rest / division->GetBlockTicks());
        rest %= division->GetBlockTicks();
        // Adds two frames for each short minute begun. In 30 drop, frame 1,800 gives (1,800 - 2) /
        // 1,798 = 1 and becomes 1,802, which is 1:00.02; frame 1,799 gives 0 and stays 0:59.29. In
        // the first two frames of a block the negative numerator also yields 0.
        rest += 2 * frameTicks * ((rest - 2 * frameTicks) / division->GetShortMinuteTicks());
    }
    // Added to the tens of minutes that the blocks gave.
    minute += rest / division->GetMinuteTicks();
    rest %= division->GetMinuteTicks();
    second = rest / division->GetSecondTicks();
    rest %= division->GetSecondTicks();
    frame = rest / frameTicks;
    rest %= frameTicks;

    field = division->HasFields ? rest / (frameTicks / 2) : 0;
    rest -= field * (frameTicks / 2);
    // Hundredths of the whole frame, with the field included: three quarters of a frame are field
    // 1 and residual 75. The residual alone therefore describes the place within the frame.
    residual = 50 * field + rest * 100 / frameTicks;
    return true;
}

std::int64_t KTime::GetHour(bool cumulative, ETimeMode mode) const {
    // The cumulative count uses real hours, whatever the mode, and rounds towards zero, while the
    // part rounds down: one tick before zero gives 0 here but -1 as a part.
    return cumulative ? mTicks / (3600 * kTicksPerSecond) : GetParts(mode).Hour;
}

std::int64_t KTime::GetMinute(bool cumulative, ETimeMode mode) const {
    return cumulative ? mTicks / (60 * kTicksPerSecond) : GetParts(mode).Minute;
}

std::int64_t KTime::GetSecond(bool cumulative, ETimeMode mode) const {
    return cumulative ? mTicks / kTicksPerSecond : GetParts(mode).Second;
}

std::int64_t KTime::GetFrame(bool cumulative, ETimeMode mode) const {
    if (!cumulative)
        return GetParts(mode).Frame;
    const Division* division = FindDivision(mode);
    // All frames since time zero, without regard to skipped numbers; 0 for an unknown mode.
    return division ? mTicks / division->FrameTicks : 0;
}

std::int64_t KTime::GetField(bool cumulative, ETimeMode mode) const {
    if (!cumulative)
        return GetParts(mode).Field;
    const Division* division = FindDivision(mode);
    // Elsewhere a frame counts as two fields, but in this mode two frames make one field: 41
    // frames give 20. Comparing the table entry rather than the mode also catches a global mode of
    // eMode1000.
    if (division == &kDivisions[eMode1000 - 1])
        return GetFrame(true, mode) / 2;
    return division ? mTicks / (division->FrameTicks / 2) : 0;
}

std::int64_t KTime::GetResidual(ETimeMode mode) const { return GetParts(mode).Residual; }

KTime::Parts KTime::GetParts(ETimeMode mode) const {
    Parts parts;
    GetTime(parts.Hour, parts.Minute, parts.Second, parts.Frame, parts.Field, parts.Residual, mode);
    return parts;
}

KTime KTime::GetFramedTime(bool round) const {
    const Division* division = FindDivision(eModeGlobal);
    // An infinite time stays as it is, since moving it to a frame boundary would turn it into an
    // ordinary one.
    if (!division || IsInfinite())
        return *this;
    const std::int64_t rest = mTicks % division->FrameTicks;
    const KTime boundary(mTicks - rest);
    // Exactly half a frame goes to the next boundary: 769,769,300 of 1,539,538,600 ticks is enough
    // in eMode30.
    const bool isNextNearer = round && rest >= division->FrameTicks - rest;
    // Keeps the next boundary from passing plus infinity.
    const bool hasNext = boundary.mTicks <= kPlusInfinityTicks - division->FrameTicks;
    return isNextNearer && hasNext ? boundary + KTime(division->FrameTicks) : boundary;
}

char* KTime::GetTimeString(char* text, int parts, ETimeMode mode, ETimeProtocol protocol) const {
    if (protocol == eProtocolGlobal)
        protocol = gsGlobalTimeProtocol;
    const bool hours = protocol == eProtocolHours;
    text[0] = '\0';
    // What cannot be written gives an empty text. The buffer must hold kTimeStringSize characters,
    // the limit for the snprintf calls here and in WriteHours.
    if (parts < 1 || parts > 6 || (hours ? !FindDivision(mode) : protocol != eProtocolFrames))
        return text;

    // Only the full hours form has a text for infinity.
    const bool negative = mTicks < 0;
    // The text is made from the magnitude with a sign in front, because GetTime would split a
    // negative time into hour -1 and a positive rest. The limit comes first, since the smallest
    // 64-bit count cannot be negated.
    const KTime magnitude(negative ? -std::max(mTicks, kMinusInfinityTicks) : mTicks);
    if (magnitude.mTicks == kPlusInfinityTicks && (parts >= 5 || !hours)) {
        // Minus infinity gets "- ", and in the frames form plus infinity gets two blanks, so that
        // both are equally wide.
        const char* sign = parts < 5 ? "" : negative ? "- " : hours ? "" : "  ";
        std::snprintf(text, kTimeStringSize, "%s%s%s", sign, hours ? "---:--:--.--" : "---",
                      parts == 6 ? " (--)" : "");
        return text;
    }

    const int length = hours ? magnitude.WriteHours(text, parts, mode, negative)
                             : std::snprintf(text, kTimeStringSize, "%s%lld", negative ? "- " : "",
                                             static_cast<long long>(magnitude.GetFrame(true, mode)));

    // What lies between two frames.
    const long long residual = magnitude.GetResidual(mode);
    // Five parts mark a time between two frames with "*", six give its hundredths, also when they
    // are 0: one and a half frames are "1*" or "1 (50)".
    if (parts == 5 && residual != 0)
        std::snprintf(text + length, kTimeStringSize - length, "*");
    else if (parts == 6)
        std::snprintf(text + length, kTimeStringSize - length, " (%02lld)", residual);
    return text;
}

/// Writes up to four parts and answers the length. A sign takes the place of a leading zero.
int KTime::WriteHours(char* text, int parts, ETimeMode mode, bool negative) const {
    const Parts values = GetParts(mode);
    // Both forms are equally wide: "001:02:03.04" and "-01:02:03.04".
    int length = std::snprintf(text, kTimeStringSize, negative ? "-%02lld" : "%03lld", values.Hour);
    const auto add = [&](char separator, long long value) {
        length += std::snprintf(text + length, kTimeStringSize - length, "%c%02lld", separator, value);
    };
    if (parts > 1)
        add(':', values.Minute);
    if (parts > 2)
        add(':', values.Second);
    if (parts > 3)
        add('.', values.Frame);
    return length;
}

bool KTime::SetTimeString(const char* text, ETimeMode mode, ETimeProtocol protocol) {
    // The residual that may follow does not count.
    constexpr std::size_t kLongestText = 18;
    const std::size_t length = text ? strnlen(text, kTimeStringSize) : 0;
    // Refused texts leave the time unchanged. Having checked the mode here, the two readers can
    // use its division without a test.
    if (length == 0 || length >= kTimeStringSize || std::strcspn(text, "(") > kLongestText ||
        !FindDivision(mode))
        return false;

    // The readers cut their text apart with NULs, so they need a copy they may write to.
    char copy[kTimeStringSize];
    std::memcpy(copy, text, length + 1);
    if (IsInfinity(copy)) {
        // In "- ---:--:--.--" the first dash stands apart from the first "---" and is a sign. In
        // "---" the two begin at the same place, so the time is plus infinity.
        const bool negative = *SkipBlanks(copy) == '-' && std::strstr(copy, "---") != SkipBlanks(copy);
        mTicks = negative ? kMinusInfinityTicks : kPlusInfinityTicks;
        return true;
    }
    if (protocol == eProtocolGlobal)
        protocol = gsGlobalTimeProtocol;
    return protocol == eProtocolFrames ? SetFramesString(copy, mode)
                                       : protocol == eProtocolHours && SetHoursString(copy, mode);
}

/// "5" or "- 5", with a part of a frame as in "5.25" or "5(25)".
bool KTime::SetFramesString(char* text, ETimeMode mode) {
    // The sign belongs to the whole number, also in "-0.5".
    bool negative;
    text = TakeSign(text, negative);

    std::int64_t residual = 0;
    bool hasResidual = false;
    if (const char* hundredths = CutAt(text, '(')) {
        hasResidual = kReadInt64(hundredths, residual) != hundredths;
    } else if (const char* decimals = CutAt(text, '.')) {
        hasResidual = IsDigit(*SkipBlanks(decimals));
        residual = ReadHundredths(decimals);
    }
    // ".5" is accepted although it has no frame number. An empty text without a residual is
    // refused, as is a second sign.
    if (!IsDigit(text[0]) && (text[0] != '\0' || !hasResidual))
        return false;

    std::int64_t frames;
    kReadInt64(text, frames);
    KTime magnitude(static_cast<std::int64_t>(Multiply(frames, FindDivision(mode)->FrameTicks)));
    // Applied to the magnitude before the sign, so "-5.25" ends a quarter frame below -5.
    magnitude.AddResidual(residual, mode);
    *this = negative ? KTime() - magnitude : magnitude;
    return true;
}

/// "1:02:03.04", where hours and minutes may be missing. More follows as in "3.04.5" or "3.04(50)".
bool KTime::SetHoursString(char* text, ETimeMode mode) {
    // A sign in front belongs to the whole time.
    bool negative;
    text = TakeSign(text, negative);
    // Signs repeated in later parts then do no harm: "-01:-02:-03" reads like "-01:02:03".
    if (negative)
        std::replace(text, text + std::strlen(text), '-', ' ');

    std::int64_t residual = 0;
    bool isRead = false;
    if (const char* hundredths = CutAt(text, '('))
        isRead = kReadInt64(hundredths, residual) != hundredths;

    // Without a colon, ".04" is a frame and has no second before it, while "3.04" begins with the
    // second.
    const bool beginsWithFrame = text[0] == '.';
    int colons = 0;
    int points = 0;
    for (const char* c = text; *c; ++c) {
        // A semicolon counts as a colon.
        colons += *c == ':' || *c == ';';
        points += *c == '.';
    }

    // A part that is missing is 0; one that is no number makes the whole text unreadable.
    const char* next = text;
    bool isReadable = true;
    const auto findPart = [&](bool exists) {
        const char* part = exists ? SkipBlanks(next + std::strspn(next, ":;.")) : "";
        if (exists)
            next = part + std::strcspn(part, ":;.");
        int number;
        // A part without a number is accepted only when it is empty, and at least one number must
        // be read in all, so ":" alone fails.
        const bool isNumber = kReadInt(part, number) != part;
        isRead |= isNumber;
        isReadable &= isNumber || *part == '\0';
        return part;
    };
    // Each call continues where the one before stopped, so the order of these statements matters.
    // "2:03.04" has one colon and one point: the hour is missing, then come minute 2, second 3 and
    // frame 4.
    const int hour = kTextToInt(findPart(colons > 1));
    const int minute = kTextToInt(findPart(colons > 0));
    const int second = kTextToInt(findPart(colons > 0 || !beginsWithFrame));
    const int frame = kTextToInt(findPart(points > 0));
    // Only a second point leads to hundredths: "3.04.5" is second 3, frame 4 and 50 hundredths.
    // Hundredths in parentheses are added to them.
    residual += ReadHundredths(findPart(points > 1));
    if (!isRead || !isReadable)
        return false;

    KTime magnitude;
    magnitude.SetTime(hour, minute, second, frame, 0, mode);
    magnitude.AddResidual(residual, mode);
    *this = negative ? KTime() - magnitude : magnitude;
    return true;
}

KTime::ETimeMode KTime::GetGlobalTimeMode() { return gsGlobalTimeMode; }

// Applies from the next call with eModeGlobal on, and to GetFramedTime, which has no mode of its
// own. The mode is stored without a check.
void KTime::SetGlobalTimeMode(ETimeMode mode) { gsGlobalTimeMode = mode; }

KTime::ETimeProtocol KTime::GetGlobalTimeProtocol() { return gsGlobalTimeProtocol; }

void KTime::SetGlobalTimeProtocol(ETimeProtocol protocol) { gsGlobalTimeProtocol = protocol; }

double KTime::GetFrameRate(ETimeMode mode) {
    const KTimeMode::Row* row = gTimeMode.Find(mode == eModeGlobal ? gsGlobalTimeMode : mode);
    // A mode without a row, such as eMode1000, also answers 30.
    return row ? row->FrameRate : 30.0;
}

KTime::ETimeMode KTime::ConvertFrameRateToTimeMode(double rate, double precision) {
    // The first mode within the precision is taken, not the nearest: 23.98 with a precision of
    // 0.03 gives eMode24, which precedes eMode23976. In the same way 30 gives eMode30 rather than
    // 30 drop or eMode1000, whose rate is only the default.
    for (int mode = eMode120; mode <= eMode23976; ++mode)
        if (std::abs(GetFrameRate(static_cast<ETimeMode>(mode)) - rate) <= precision)
            return static_cast<ETimeMode>(mode);
    return eModeGlobal;
}

bool KTimeSpan::operator&(const KTime& time) const {
    // The lower end belongs to the span and the upper end does not, in either direction, so spans
    // that adjoin share no time.
    return IsReversed() ? mStop <= time && time < mStart : mStart <= time && time < mStop;
}

KTimeSpan KTimeSpan::operator&(const KTimeSpan& other) const {
    if (IsReversed() != other.IsReversed())
        return KTimeSpan();
    // 0 to 10 and 5 to 20 have 5 to 10 in common; reversed, 10 to 0 and 20 to 5 have 10 to 5.
    const KTimeSpan common = IsReversed()
                                 ? KTimeSpan(std::min(mStart, other.mStart), std::max(mStop, other.mStop))
                                 : KTimeSpan(std::max(mStart, other.mStart), std::min(mStop, other.mStop));
    const bool isEmpty = common.mStart == common.mStop;
    // Spans that lie apart give a result running the other way, as 0 to 5 and 8 to 9 give 8 to 5,
    // and are answered with a default span. Spans that just touch keep their common point as an
    // empty one.
    return isEmpty || common.IsReversed() == IsReversed() ? common : KTimeSpan();
}

const KTimeMode::Row* KTimeMode::Find(KTime::ETimeMode mode) const {
    const Row* row =
        std::find_if(Rows, Rows + kRowCount, [mode](const Row& row) { return row.Mode == mode; });
    return row < Rows + kRowCount ? row : nullptr;
}

bool KTimeMode::IsOffered(const Row& row, KTime::ETimeProtocol protocol) {
    // Bit 1 stands for the hours protocol and bit 2 for frames. eProtocolGlobal is not resolved
    // here, so it matches no row.
    return (protocol == KTime::eProtocolHours && row.ProtocolMask & 1) ||
           (protocol == KTime::eProtocolFrames && row.ProtocolMask & 2);
}

int KTimeMode::GetControlStringList(char* text, KTime::ETimeProtocol protocol) const {
    char* end = text;
    for (const Row& row : Rows)
        if (IsOffered(row, protocol)) {
            // Goes before each name but the first, the form that KStringList::SetText takes apart.
            if (end > text)
                *end++ = '~';
            // No size is checked: with the present rows, the 11 names and 10 separators take 85
            // characters and the NUL one more.
            end = stpcpy(end, row.LongName);
        }
    *end = '\0';
    return static_cast<int>(end - text);
}

int KTimeMode::GetFrameRateStringListIndex(KTime::ETimeMode mode) const {
    const Row* row = Find(mode);
    // Counts the offered rows before this one, so it fits a list made for the current global
    // protocol. NTSC Drop is 6, and 23.976 is 10 because 30 Drop is left out. A mode without a row
    // gives 0, like the first entry.
    return row ? static_cast<int>(std::count_if(
                     Rows, row, [](const Row& row) { return IsOffered(row, gsGlobalTimeProtocol); }))
               : 0;
}

KTime::ETimeMode KTime_GetGlobalTimeMode() { return gsGlobalTimeMode; }

void KTime_SetGlobalTimeMode(KTime::ETimeMode mode) { gsGlobalTimeMode = mode; }

KTime::ETimeProtocol KTime_GetGlobalTimeFormat() { return gsGlobalTimeProtocol; }

void KTime_SetGlobalTimeFormat(KTime::ETimeProtocol protocol) { gsGlobalTimeProtocol = protocol; }

int KTime_GetOldTimeModeCorrespondance(KTime::ETimeMode mode) {
    const KTimeMode::Row* row = gTimeMode.Find(mode);
    return row ? row->OldValue : 3;
}

KTime::ETimeMode KTime_GetTimeModeFromOldValue(int oldValue) {
    // The value 3 must give 30 fps although 48 fps comes first in the table, hence the test for
    // the preferred row.
    for (const KTimeMode::Row& row : gTimeMode.Rows)
        if (row.Preferred && row.OldValue == oldValue)
            return row.Mode;
    return KTime::eMode30;
}

KTime::ETimeMode KTime_GetTimeModeFromFrameRate(const char* name) {
    // Either name will do, "30" or "30 fps", but it must match exactly, including case.
    for (const KTimeMode::Row& row : gTimeMode.Rows)
        if (std::strcmp(name, row.ShortName) == 0 || std::strcmp(name, row.LongName) == 0)
            return row.Mode;
    return KTime::eMode30;
}

const char* KTime_GetGlobalFrameRateString(KTime::ETimeMode mode) {
    const KTimeMode::Row* row = gTimeMode.Find(mode);
    // eModeGlobal is not replaced by the current mode here, and without a row for it the answer is
    // an empty text.
    return row ? row->ShortName : "";
}

const char* KTime_GetGlobalTimeModeString(KTime::ETimeMode mode) {
    const KTimeMode::Row* row = gTimeMode.Find(mode);
    return row ? row->LongName : "";
}

const char* KTime_GetTimeModeName(int mode) {
    return KTime_GetGlobalTimeModeString(static_cast<KTime::ETimeMode>(mode));
}

int KTime_GetControlStringList(char* text, KTime::ETimeProtocol protocol) {
    return gTimeMode.GetControlStringList(text, protocol);
}

int KTime_GetFrameRateStringListIndex(KTime::ETimeMode mode) {
    return gTimeMode.GetFrameRateStringListIndex(mode);
}

} // namespace ozaplugins_200602_KBaselib
