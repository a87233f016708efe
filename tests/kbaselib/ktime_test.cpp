/*
 * Tests a time counted in 64-bit ticks: composing it from hours down to frames in different frame
 * rate modes, dividing it again, arithmetic, rounding to frames, text in both directions and
 * intersecting spans. The helpers build a time from its parts, write it as text and read a text as
 * a number of frames at 30 per second. The last test joins writing and reading over random times,
 * modes and forms.
 */
#include "kbaselib/ktime.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <tuple>

using namespace ozaplugins_200602_KBaselib;

namespace {

// Ticks in one frame at 30 per second; 30 of them make the 46186158000 ticks of a second.
constexpr std::int64_t kFrame30 = 1539538600;

KTime MakeTime(int hour, int minute, int second, int frame, KTime::ETimeMode mode = KTime::eMode30) {
    KTime time;
    time.SetTime(hour, minute, second, frame, 0, mode);
    return time;
}

std::string GetText(KTime time, int parts, KTime::ETimeProtocol protocol,
                    KTime::ETimeMode mode = KTime::eMode30) {
    char text[KTime::kTimeStringSize];
    return time.GetTimeString(text, parts, mode, protocol);
}

/// The frames at 30 per second that a text reads as.
double ReadFrames(const char* text, KTime::ETimeProtocol protocol) {
    // Starts at seven frames, so a text that is refused shows as an unchanged 7, which ReadsText
    // calls kUnchanged.
    KTime time(7 * kFrame30);
    time.SetTimeString(text, KTime::eMode30, protocol);
    return static_cast<double>(time.GetTicks()) / kFrame30;
}

} // namespace

TEST(KTime, PartsOfEveryFrameAreUniqueAndComposeItAgain) {
    for (int mode = KTime::eMode120; mode <= KTime::eMode23976; ++mode) {
        const auto timeMode = static_cast<KTime::ETimeMode>(mode);
        const std::int64_t frameTicks = MakeTime(0, 0, 0, 1, timeMode).GetTicks();
        std::tuple<long long, long long, long long, long long> previous{-1, 0, 0, 0};
        for (std::int64_t i = 0; i < 120000; ++i) {
            long long hour, minute, second, frame, field, residual;
            // The middle of a frame must fall back to the frame's start when composed again. The
            // residual is in hundredths of a frame, and 49 allows for a half that is rounded down.
            const KTime time(i * frameTicks + frameTicks / 2);
            ASSERT_TRUE(time.GetTime(hour, minute, second, frame, field, residual, timeMode));
            ASSERT_GE(residual, 49);
            ASSERT_EQ(MakeTime(hour, minute, second, frame, timeMode).GetTicks(), i * frameTicks)
                << "mode " << mode << ", frame " << i;

            const auto parts = std::tuple(hour, minute, second, frame);
            // Tuples compare from the hour down, so a strictly growing sequence proves that no two
            // frames share a number.
            ASSERT_GT(parts, previous);
            previous = parts;
        }
    }
}

TEST(KTime, DropFrameNumbersFollowTheClock) {
    // 29.97 frames a second for an hour are 108 short of 30, and the numbers skip as many.
    EXPECT_EQ(MakeTime(1, 0, 0, 0, KTime::eModeNTSCDrop).GetFrame(true, KTime::eModeNTSCDrop), 107892);
    // Two numbers are skipped in each minute except every tenth: 9 x 2 = 18 in ten minutes leave
    // 17982 of 18000, and 54 x 2 = 108 are missing in an hour.
    EXPECT_EQ(MakeTime(0, 10, 0, 0, KTime::eModeNTSCDrop).GetFrame(true, KTime::eModeNTSCDrop), 17982);
    // Numbers 00 and 01 do not exist at the start of that minute, so 00 reads as 02, the first
    // that does.
    EXPECT_EQ(MakeTime(0, 1, 0, 0, KTime::eModeNTSCDrop), MakeTime(0, 1, 0, 2, KTime::eModeNTSCDrop));
    EXPECT_EQ(GetText(KTime(1800 * 1541078334LL), 4, KTime::eProtocolHours, KTime::eModeNTSCDrop),
              "000:01:00.02");
    EXPECT_EQ(MakeTime(1, 0, 0, 0, KTime::eModeNTSCFull).GetFrame(true, KTime::eModeNTSCFull), 108000);
}

TEST(KTime, DividesIntoParts) {
    long long hour, minute, second, frame, field, residual;
    // Division goes down, not towards zero: one tick before zero lies in hour -1, and the other
    // parts stay positive, at their highest.
    ASSERT_TRUE(KTime(-1).GetTime(hour, minute, second, frame, field, residual, KTime::eMode30));
    EXPECT_EQ(std::tuple(hour, minute, second, frame, field, residual), std::tuple(-1, 59, 59, 29, 1, 99));
    EXPECT_FALSE(
        KTime(1).GetTime(hour, minute, second, frame, field, residual, static_cast<KTime::ETimeMode>(14)));

    // 3723 seconds x 30 + 4 frames = 111694 frames of 1539538600 ticks.
    const KTime time = MakeTime(1, 2, 3, 4);
    EXPECT_EQ(time.GetTicks(), 171957224388400);
    EXPECT_EQ(time.GetMinute(), 2);
    EXPECT_EQ(time.GetMinute(true), 62);
    EXPECT_EQ(time.GetSecond(true), 3723);
    EXPECT_EQ(time.GetField(true, KTime::eMode30), 2 * 111694);
    // The total, unlike the parts, is cut towards zero: just over one frame before zero gives -1,
    // not -2.
    EXPECT_EQ(KTime(-kFrame30 - 1).GetFrame(true, KTime::eMode30), -1);
    EXPECT_EQ(KTime(46186158 * 5).GetField(true, KTime::eMode1000), 2);

    KTime half;
    half.SetTime(0, 0, 0, 0, 0, 50, KTime::eMode30);
    EXPECT_EQ(half.GetTicks(), 769769300);
    half.SetTime(0, 0, 0, 0, 0, -50, KTime::eMode30);
    EXPECT_EQ(half.GetTicks(), -769769299);
}

TEST(KTime, CalculatesWithoutTraps) {
    EXPECT_EQ(KTime(7) / KTime(2), KTime(3));
    EXPECT_EQ(KTime(-7) / KTime(2), KTime(-3));
    // Dividing by zero gives a zero time, and results that do not fit wrap around. In plain signed
    // arithmetic these cases are undefined, and such divisions trap on common processors.
    EXPECT_EQ(KTime(7) / KTime(), KTime());
    EXPECT_EQ(KTime(INT64_MIN) / KTime(-1), KTime(INT64_MIN));
    EXPECT_EQ(KTime(INT64_MAX) + KTime(1), KTime(INT64_MIN));
    EXPECT_EQ(KTime(INT64_MAX) * 2, KTime(-2));
}

TEST(KTime, ReadsSecondsToTheTick) {
    KTime time;
    for (int frame = -1000; frame <= 1000; ++frame) {
        time.SetSecondDouble(frame / 30.0);
        // A thirtieth is not exact as a double, so plain truncation could lose a tick; a value
        // that close to a whole tick must reach it. Rounding to the nearest would not do either,
        // as the 2.7 ticks below have to become 2.
        EXPECT_EQ(time.GetTicks(), frame * kFrame30);
    }
    time.SetSecondDouble(2.7 / KTime::kTicksPerSecond);
    EXPECT_EQ(time.GetTicks(), 2);
    time.SetSecondDouble(-1.5);
    EXPECT_EQ(time.GetSecondDouble(), -1.5);
    time.SetSecondDouble(1e300);
    EXPECT_EQ(time.GetTicks(), INT64_MAX);
    time.SetSecondDouble(std::nan(""));
    EXPECT_EQ(time.GetTicks(), 0);
}

// Half a time would be none, and half a second no tick.
template <typename Factor>
concept FactorOfTimes = requires(KTime time, Factor factor) {
    time* factor;
};
static_assert(FactorOfTimes<int> && FactorOfTimes<std::int64_t> && !FactorOfTimes<double>);
static_assert(!std::is_constructible_v<KTime, double>);

TEST(KTime, MovesOntoFrames) {
    const auto frame = [](double frames, bool round) {
        return KTime(std::llround(frames * kFrame30)).GetFramedTime(round).GetTicks() / double(kFrame30);
    };
    EXPECT_EQ(frame(3.5, true), 4.0);
    EXPECT_EQ(frame(3.4999, true), 3.0);
    EXPECT_EQ(frame(3.9, false), 3.0);
    // Halves go upwards, so -0.5 becomes 0 and not -1. The 5e9 frames below do not fit in 32 bits,
    // so the frame number needs 64.
    EXPECT_EQ(frame(-0.5, true), 0.0);
    EXPECT_EQ(frame(5e9, true), 5e9);
}

TEST(KTime, WritesText) {
    const KTime time = MakeTime(1, 2, 3, 4);
    // Six tenths past the frame: five parts mark this with a star, six write it as (60) and four
    // drop it.
    const KTime between(time.GetTicks() + kFrame30 * 6 / 10);
    const KTime negative = KTime() - time;
    const KTime plusInfinity(KTime::kPlusInfinityTicks);
    const KTime minusInfinity(INT64_MIN);
    // One to four parts reach from hours to frames, five and six add the rest of a frame, and
    // seven give an empty text. The frame form writes its number from one part on. In the hour
    // form infinity becomes dashes at five and six parts; with fewer it is written as a number,
    // such as 55472 hours.
    const struct {
        KTime Time;
        int Parts;
        const char* Hours;
        const char* Frames;
    } cases[] = {
        {time, 1, "001", "111694"},
        {time, 2, "001:02", "111694"},
        {time, 3, "001:02:03", "111694"},
        {time, 4, "001:02:03.04", "111694"},
        {time, 5, "001:02:03.04", "111694"},
        {time, 6, "001:02:03.04 (00)", "111694 (00)"},
        {time, 7, "", ""},
        {between, 4, "001:02:03.04", "111694"},
        {between, 5, "001:02:03.04*", "111694*"},
        {between, 6, "001:02:03.04 (60)", "111694 (60)"},
        {negative, 5, "-01:02:03.04", "- 111694"},
        {plusInfinity, 5, "---:--:--.--", "  ---"},
        {plusInfinity, 6, "---:--:--.-- (--)", "  --- (--)"},
        {plusInfinity, 1, "55472", "---"},
        {minusInfinity, 5, "- ---:--:--.--", "- ---"},
        {minusInfinity, 6, "- ---:--:--.-- (--)", "- --- (--)"},
        {KTime(KTime::kMinusInfinityTicks), 4, "-55472:11:59.16", "---"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(GetText(c.Time, c.Parts, KTime::eProtocolHours), c.Hours);
        EXPECT_EQ(GetText(c.Time, c.Parts, KTime::eProtocolFrames), c.Frames);
    }
    EXPECT_EQ(GetText(time, 5, KTime::eProtocolHours, static_cast<KTime::ETimeMode>(99)), "");
}

TEST(KTime, ReadsText) {
    constexpr double kUnchanged = 7.0;
    // Without all its parts the hour form is aligned at the seconds: "2:3" is 123 seconds, "3.4"
    // three seconds and four frames. Digits after the frame's dot are cut to two places, 5.123
    // giving 5.12, but brackets hold a count of hundredths, 5(123) being 5 + 1.23. A leading minus
    // covers the entire time, so "-1:-30" is 90 seconds before zero.
    const struct {
        const char* Text;
        KTime::ETimeProtocol Protocol;
        double Frames;
    } cases[] = {
        {"111694", KTime::eProtocolFrames, 111694},
        {" -5", KTime::eProtocolFrames, -5},
        {"5.5", KTime::eProtocolFrames, 5.5},
        {"5.50", KTime::eProtocolFrames, 5.5},
        {"5(50)", KTime::eProtocolFrames, 5.5},
        {"5.123", KTime::eProtocolFrames, 5.12},
        {"5(123)", KTime::eProtocolFrames, 6.23},
        {"(50)", KTime::eProtocolFrames, 0.5},
        {".5", KTime::eProtocolFrames, 0.5},
        {"-5.5", KTime::eProtocolFrames, -5.5},
        {"-0.5", KTime::eProtocolFrames, -0.5},
        {"a", KTime::eProtocolFrames, kUnchanged},
        {"- 5", KTime::eProtocolFrames, -5},
        {"5.050", KTime::eProtocolFrames, 5.05},
        {"(", KTime::eProtocolFrames, kUnchanged},
        {"a", KTime::eProtocolHours, kUnchanged},
        {"1:x", KTime::eProtocolHours, kUnchanged},
        {"", KTime::eProtocolFrames, kUnchanged},
        {"1234567890123456789", KTime::eProtocolFrames, kUnchanged},
        {"1:02:03.04", KTime::eProtocolHours, 111694},
        {"2:3", KTime::eProtocolHours, 123 * 30},
        {"3", KTime::eProtocolHours, 90},
        {"3.4", KTime::eProtocolHours, 94},
        {".5", KTime::eProtocolHours, 5},
        {"1:02:03.04.5", KTime::eProtocolHours, 111694.5},
        {"1:02:03.04(50)", KTime::eProtocolHours, 111694.5},
        {"1:02:03:04", KTime::eProtocolHours, 111690},
        {"-01:02:03.04", KTime::eProtocolHours, -111694},
        {"-1:-30", KTime::eProtocolHours, -90 * 30},
    };
    // One tick is about 6.5e-10 frames, so the tolerance of 1e-8 allows some 15 ticks for
    // rounding.
    for (const auto& c : cases)
        EXPECT_NEAR(ReadFrames(c.Text, c.Protocol), c.Frames, 1e-8) << c.Text;
}

TEST(KTimeMode, AnswersFromItsTable) {
    EXPECT_EQ(KTime_GetTimeModeFromOldValue(3), KTime::eMode30);
    EXPECT_EQ(KTime_GetTimeModeFromOldValue(10), KTime::eMode30Drop);
    EXPECT_EQ(KTime_GetTimeModeFromOldValue(99), KTime::eMode30);
    EXPECT_EQ(KTime_GetOldTimeModeCorrespondance(KTime::eMode1000), 3);
    EXPECT_EQ(KTime_GetTimeModeFromFrameRate("PAL"), KTime::eModePAL);
    EXPECT_EQ(KTime_GetTimeModeFromFrameRate("pal"), KTime::eMode30);
    EXPECT_STREQ(KTime_GetTimeModeName(0), "");

    EXPECT_EQ(KTime::GetFrameRate(KTime::eModeGlobal), 30.0);
    EXPECT_EQ(KTime::GetFrameRate(KTime::eMode1000), 30.0);
    EXPECT_EQ(KTime::ConvertFrameRateToTimeMode(30.0, 0.001), KTime::eMode30);
    EXPECT_EQ(KTime::ConvertFrameRateToTimeMode(29.97, 0.001), KTime::eModeNTSCDrop);
    EXPECT_EQ(KTime::ConvertFrameRateToTimeMode(31.0, 0.001), KTime::eModeGlobal);

    char text[100];
    // Returns the length of the text: 75 characters in 11 names and 10 separators. The last name
    // has index 10.
    EXPECT_EQ(KTime_GetControlStringList(text, KTime::eProtocolFrames), 85);
    EXPECT_STREQ(text,
                 "120 fps~100 fps~60 fps~50 fps~48 fps~30 fps~NTSC Drop~NTSC Full~PAL~24 fps~23.976 fps");
    EXPECT_EQ(KTime_GetControlStringList(text, KTime::eProtocolGlobal), 0);
    EXPECT_EQ(KTime_GetFrameRateStringListIndex(KTime::eMode23976), 10);
}

TEST(KTimeSpan, IntersectsInBothDirections) {
    const auto span = [](int start, int stop) { return KTimeSpan(KTime(start), KTime(stop)); };
    // The lower end belongs to a span and the upper does not, whichever of them is the start.
    EXPECT_TRUE(span(10, 20) & KTime(10));
    EXPECT_FALSE(span(10, 20) & KTime(20));
    EXPECT_TRUE(span(20, 10) & KTime(10));
    EXPECT_FALSE(span(20, 10) & KTime(20));
    // The overlap keeps the direction that both spans share. Spans that only touch give an empty
    // span at that point, and separate ones (0, 0), as do opposite directions even where 15 to 20
    // is common.
    EXPECT_EQ(span(10, 20) & span(15, 30), span(15, 20));
    EXPECT_EQ(span(10, 20) & span(20, 30), span(20, 20));
    EXPECT_EQ(span(10, 20) & span(25, 30), span(0, 0));
    EXPECT_EQ(span(20, 10) & span(30, 15), span(20, 15));
    EXPECT_EQ(span(20, 10) & span(10, 5), span(10, 10));
    EXPECT_EQ(span(20, 10) & span(15, 30), span(0, 0));
}

// What is written reads back, in both forms and in every mode, to the frame that it names.
TEST(KTime, EveryTimeReadsBackFromItsText) {
    std::mt19937_64 random(3);
    for (int i = 0; i < 20000; ++i) {
        const auto mode = static_cast<KTime::ETimeMode>(1 + random() % 13);
        const auto protocol = static_cast<KTime::ETimeProtocol>(random() % 2);
        // The hour form needs four parts to name a frame, while the frame form does with one.
        const int parts = protocol == KTime::eProtocolHours ? 4 + random() % 3 : 1 + random() % 6;
        const std::int64_t frame = MakeTime(0, 0, 0, 1, mode).GetTicks();
        // Choosing a power of two first spreads the times over small and large magnitudes alike,
        // from -size to size - 1. The unsigned subtraction wraps, and the cast brings back the
        // sign.
        const std::uint64_t size = std::uint64_t(1) << random() % 63;
        const KTime time(static_cast<std::int64_t>(random() % (2 * size) - size));

        const std::string text = GetText(time, parts, protocol, mode);
        KTime read(12345);
        ASSERT_TRUE(read.SetTimeString(text.c_str(), mode, protocol)) << text;
        // Compared in whole frames, as a text with few parts drops the rest of a frame.
        const std::int64_t expected = time.GetFrame(true, mode);
        ASSERT_EQ(read.GetFrame(true, mode), expected)
            << text << " of frames of " << frame << " in mode " << mode;
    }
    // Five and six parts write infinity as dashes, which must read back to the exact ticks and
    // stay put when moved onto frames.
    for (const std::int64_t ticks : {KTime::kPlusInfinityTicks, KTime::kMinusInfinityTicks})
        for (const int parts : {5, 6})
            for (const auto protocol : {KTime::eProtocolHours, KTime::eProtocolFrames}) {
                KTime read;
                EXPECT_TRUE(read.SetTimeString(GetText(KTime(ticks), parts, protocol).c_str(), KTime::eMode30,
                                               protocol));
                EXPECT_EQ(read, KTime(ticks));
                EXPECT_EQ(read.GetFramedTime(), read);
            }
}
