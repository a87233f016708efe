/*
 * Supplies the TRC file object and its option defaults to the base reader, and lets a ".tc" file
 * beside it set the start time. SetReadOptions switches the options on and then looks for the time
 * code. Without a usable time code the start from the TRC header stays, and reading goes on.
 */
#include "ozafilesdk/motion/kozareadermotionanalysistrc.h"

#include "kbaselib/knumbertext.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/io/kozalinereader.h"
#include "ozafilesdk/motion/kozafilemotionanalysistrc.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <strings.h>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// By the rate without its decimals; the global mode for others.
KTime::ETimeMode GetTimeModeOfRate(double rate) {
    // The decimals are cut off before the search: 29.97 becomes 29 and gives eModeNTSCDrop, while
    // 31 has no row and falls through to the global mode.
    constexpr std::pair<int, KTime::ETimeMode> kModes[] = {
        {24, KTime::eMode24}, {25, KTime::eModePAL}, {29, KTime::eModeNTSCDrop}, {30, KTime::eMode30},
        {50, KTime::eMode50}, {60, KTime::eMode60},  {100, KTime::eMode100},     {120, KTime::eMode120},
    };
    const auto* row = std::ranges::find(kModes, std::floor(rate), &std::pair<int, KTime::ETimeMode>::first);
    return row == std::end(kModes) ? KTime::eModeGlobal : row->second;
}

/// Hours, minutes, seconds and frames, with colons between them.
bool ReadTimecode(const char* text, int (&parts)[4]) {
    for (int& part : parts) {
        // Each part but the first needs a colon before it. Text after the fourth number is not
        // looked at.
        if (&part != parts && *text++ != ':')
            return false;
        const char* end = kReadInt(text, part);
        // An end that has not moved means there was no number.
        if (end == text)
            return false;
        text = end;
    }
    return true;
}

bool BeginsWith(const char* text, const char* beginning) {
    return std::strncmp(text, beginning, std::strlen(beginning)) == 0;
}

} // namespace

bool KOzaReaderMotionAnalysisTrc::smLoadTCFile = true;
bool KOzaReaderMotionAnalysisTrc::smDoNotAskForTCFile = false;

IOzaFileMotionBase* KOzaReaderMotionAnalysisTrc::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileMotionAnalysisTrc>(fileName, "r");
}

void KOzaReaderMotionAnalysisTrc::SetReadOptions(KStreamOptionsMotion& options) {
    for (const auto option :
         {KStreamOptionsMotion::kUnusedSegments, KStreamOptionsMotion::kImportAsOpticalSegments,
          KStreamOptionsMotion::kImportSetOccludedToLastValidPosition})
        options.SetOption(option, kOptionOn);
    // The base has set the start from the header by now, so a time code found here replaces it.
    GetTimeOffset(options);
}

/// Takes the start from the time code, if there is any and the user wants it.
void KOzaReaderMotionAnalysisTrc::GetTimeOffset(KStreamOptionsMotion& options) const {
    const KString fileName = ChangeFileExtension(mFileName, ".tc");
    if (!smLoadTCFile || !FileExist(fileName))
        return;
    const KString shortName = ExtractFileName(fileName, true);
    const auto show = [&](const KString& text, const char* button1, const char* button2, int defaultAnswer) {
        return options.MessageCallback1("Time Code File", text, button1, button2, nullptr, defaultAnswer);
    };
    if (!smDoNotAskForTCFile && show("Load " + shortName + "?", "Yes", "No", 1) != 1) {
        // The flag was false when the question began, so it can be true here only if it was set
        // while the question was open.
        smLoadTCFile = !smDoNotAskForTCFile;
        return;
    }

    KOzaLineReader file;
    KTime start;
    if (!file.Open(fileName))
        show("Unable to open " + shortName, "Ok", nullptr, 0);
    else if (GetTCFileTimecode(file, start))
        options.SetStart(start);
    else
        show(shortName + " is invalid", "Ok", nullptr, 0);
}

bool KOzaReaderMotionAnalysisTrc::GetTCFileTimecode(KOzaLineReader& file, KTime& time) {
    KString lines[3];
    // The three lines are the time code, the standard and the frame rate, and all must be there.
    for (KString& line : lines) {
        const char* text = file.Next();
        if (!text)
            return false;
        line = text;
    }
    int parts[4];
    double rate;
    if (!ReadTimecode(lines[0], parts) || kReadDouble(lines[2], rate) == lines[2].ToChars())
        return false;

    const int frame = parts[3];
    const KString& standard = lines[1];
    // The "EBU" branch puts the PAL mode in place of this one, whatever rate the third line has.
    KTime::ETimeMode mode = GetTimeModeOfRate(rate);
    bool isValid = false;
    if (BeginsWith(standard, "SMPTE")) {
        // At a rate of 29.97, frame 29 passes and frame 30 does not. A rate outside the table is
        // accepted here with the global mode, but not for "System Clock".
        isValid = frame >= 0 && rate >= frame;
    } else if (BeginsWith(standard, "EBU")) {
        isValid = frame >= 0 && frame <= 24;
        mode = KTime::eModePAL;
    } else if (strncasecmp(standard, "System Clock", std::strlen("System Clock")) == 0) {
        isValid = rate >= frame && mode != KTime::eModeGlobal;
    }
    if (isValid)
        time.SetTime(parts[0], parts[1], parts[2], frame, 0, mode);
    return isValid;
}

} // namespace ozaplugins_200602
