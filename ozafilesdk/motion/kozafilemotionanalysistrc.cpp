#include "ozafilesdk/motion/kozafilemotionanalysistrc.h"

#include "kbaselib/knumbertext.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr double kMillimetresPerCentimetre = 10.0;

/// The fields of a frame's line. Tabs separate them, or else single spaces; other white space is none of
/// their content.
class FrameLine {
public:
    explicit FrameLine(const char* text) : mPosition(text) {
        // What stands behind the frame number tells.
        const char* gap = text + std::strcspn(text, " \t");
        mSeparator = gap[std::strspn(gap, " ")] == '\t' ? '\t' : ' ';
    }

    /// False where there is a field without a number. An empty one has the value NaN.
    bool Read(double& value) {
        SkipPadding();
        value = NAN;
        if (IsAtFieldEnd())
            return true;
        const char* end = kReadDouble(mPosition, value);
        const bool isNumber = end != mPosition;
        mPosition = end;
        SkipPadding();
        return isNumber && IsAtFieldEnd();
    }

    /// Goes on to the next field; false when that was the last one.
    bool Next() {
        const bool hasNext = *mPosition == mSeparator;
        mPosition += hasNext;
        return hasNext;
    }

private:
    bool IsAtFieldEnd() const { return *mPosition == mSeparator || *mPosition == '\0'; }
    void SkipPadding() {
        while (*mPosition != mSeparator && *mPosition && std::strchr(" \t\r", *mPosition))
            ++mPosition;
    }

    const char* mPosition;
    char mSeparator;
};

/// The place of the next marker. An empty field is 0 and hides the marker. False when the line ends before.
bool ReadSample(FrameLine& line, KOzaVector4& sample) {
    sample = {0, 0, 0, 0};
    for (int i = 0; i < 3; ++i) {
        double value;
        if (!line.Next() || !line.Read(value))
            return false;
        if (std::isnan(value))
            sample[3] = 1.0;
        else
            sample[i] = value;
    }
    return true;
}

} // namespace

// Reading.

bool KOzaFileMotionAnalysisTrc::ReadHeader(int& markerCount, KTime& start, int& frameCount, double& frameRate,
                                           double& scaleFactor) {
    int type;
    KString fileName;
    if (!FirstLine() || !ReadWord("PathFileType") || !GetInteger(type) || (type != 3 && type != 4) ||
        !ReadWord("(X/Y/Z)") || !GetString(fileName))
        return false;

    const bool hasOriginal = type == 4;
    NextLine();
    for (const char* word : {"DataRate", "CameraRate", "NumFrames", "NumMarkers", "Units"})
        if (!ReadWord(word))
            return false;
    for (const char* word : {"OrigDataRate", "OrigDataStartFrame", "OrigNumFrames"})
        if (hasOriginal && !ReadWord(word))
            return false;

    double cameraRate;
    NextLine();
    if (!GetDouble(frameRate, 1.0) || !(frameRate > 0.0) || !GetDouble(cameraRate, 1.0) ||
        !GetInteger(frameCount) || frameCount < 0 || !GetInteger(markerCount) || markerCount < 0 ||
        !ReadUnits(scaleFactor))
        return false;

    start = KTime();
    if (!hasOriginal)
        return true;
    double originalRate;
    int startFrame, originalCount;
    if (!GetDouble(originalRate, 1.0) || !GetInteger(startFrame) || !GetInteger(originalCount))
        return false;
    start.SetSecondDouble((startFrame - 1.0) / frameRate);
    return true;
}

/// The factor makes centimetres of them.
bool KOzaFileMotionAnalysisTrc::ReadUnits(double& scaleFactor) {
    constexpr std::pair<const char*, double> kUnits[] = {{"m", 100.0}, {"cm", 1.0}, {"mm", 0.1}};
    KString name;
    if (!GetString(name))
        return false;
    name = name.UnPad(KString::ePadBothEnds);
    const auto* unit =
        std::ranges::find_if(kUnits, [&](const auto& row) { return name.CompareNoCase(row.first) == 0; });
    if (unit == std::end(kUnits))
        return false;
    scaleFactor = unit->second;
    return true;
}

bool KOzaFileMotionAnalysisTrc::ReadAnimationHeader(KSdkVector<KString>& names, bool) {
    if (!NextLine() || !ReadWord("Frame#"))
        return false;
    // Words are read without the empty fields between them.
    const KSdkVector<int> markers = FindNamedMarkers(names.size());
    if (!ReadWord("Time"))
        return false;
    const int namedCount = ReadNames(names);
    if (namedCount == static_cast<int>(markers.size()))
        for (int i = namedCount - 1; i >= 0; --i)
            std::swap(names[i], names[markers[i]]);
    for (std::size_t i = 0; i < names.size(); ++i) {
        KString& name = names[i];
        std::replace(name.Buffer(), name.Buffer() + name.GetLen(), ' ', '_');
        if (name.IsEmpty() || name.Find("Unnamed") >= 0)
            name = KString("*Unnamed_") + static_cast<int>(i + 1);
    }
    return ReadColumns() >= 3 * namedCount;
}

/// The markers that the names behind "Time" belong to, when each of them stands above the first of a marker's
/// three columns. Empty otherwise, as some programs write names without regard to the columns.
KSdkVector<int> KOzaFileMotionAnalysisTrc::FindNamedMarkers(std::size_t markerCount) const {
    KSdkVector<int> markers;
    const char* field = std::strchr(GetRestOfLine(), '\t');
    for (std::size_t column = 0; field; ++column) {
        ++field;
        const bool hasName = !std::strchr("\t", field[std::strspn(field, " \r")]);
        if (hasName && (column % 3 != 0 || column / 3 >= markerCount))
            return {};
        if (hasName)
            markers.push_back(static_cast<int>(column / 3));
        field = std::strchr(field, '\t');
    }
    return markers;
}

/// Goes on to the line of the columns, and answers how many names stand before it.
int KOzaFileMotionAnalysisTrc::ReadNames(KSdkVector<KString>& names) {
    const char* delimiters = SetStringDel("\t\r\n");
    std::size_t count = 0;
    while (count < names.size() && ReadName(names[count]))
        ++count;
    SetStringDel(delimiters);
    if (count == names.size())
        NextLine();
    return static_cast<int>(count);
}

/// The next name of this line or of those that follow, up to the columns.
bool KOzaFileMotionAnalysisTrc::ReadName(KString& name) {
    while (!GetString(name))
        if (!NextLine() || IsAtColumns())
            return false;
    return true;
}

bool KOzaFileMotionAnalysisTrc::IsAtColumns() const {
    const char* rest = GetRestOfLine();
    for (const char* column : {"X1", "Y1", "Z1"})
        rest = Strip(CmpTok(rest, {column}));
    return rest;
}

/// Goes on to the first frame, and answers how many columns stand before it. They must be X, Y and Z in turn.
std::int64_t KOzaFileMotionAnalysisTrc::ReadColumns() {
    std::int64_t count = 0;
    const auto isNext = [&count](char letter) { return kToLower(letter) == "xyz"[count % 3]; };
    for (char letter; PeakChar(letter) && isNext(letter); NextLine())
        for (KString column; GetString(column) && isNext(column[0]);)
            ++count;
    return count;
}

bool KOzaFileMotionAnalysisTrc::ReadAnimationFrame(KArrayTemplate<KOzaVector4>& samples, int markerCount,
                                                   KTime& time, int& counter, KTime, bool) {
    // Only this line has told where the columns end, so it is there already.
    FrameLine line(GetRestOfLine());
    double number, seconds;
    if (!line.Read(number) || std::isnan(number) || !line.Next() || !line.Read(seconds) ||
        std::isnan(seconds))
        return false;
    counter = kDoubleToInteger<int>(number);
    time.SetSecondDouble(seconds);

    // Behind the last marker, empty fields are just the end of the line.
    int seenCount = 0;
    for (KOzaVector4 sample; ReadSample(line, sample);) {
        samples.Add(sample);
        if (sample[3] == 0.0)
            seenCount = samples.GetCount();
    }
    samples.SetCount(std::min(samples.GetCount(), std::max(seenCount, markerCount)));
    NextLine();
    return true;
}

// Writing.

void KOzaFileMotionAnalysisTrc::PrintHeader(int markerCount, KTime start, int frameCount, double frameRate,
                                            double) {
    Print(0, "PathFileType\t4\t(X/Y/Z)\tQuorbel\t\n");
    Print(0, "DataRate\tCameraRate\tNumFrames\tNumMarkers\tUnits\t"
             "OrigDataRate\tOrigDataStartFrame\tOrigNumFrames\t\n");
    const int startFrame = kDoubleToInteger<int>(std::floor(start.GetSecondDouble() * frameRate + 1.5));
    Print(0, "%.12g\t%.12g\t%d\t%d\tmm\t%.12g\t%d\t%d\t\n", frameRate, frameRate, frameCount, markerCount,
          frameRate, startFrame, frameCount);
}

void KOzaFileMotionAnalysisTrc::PrintAnimationHeader(const KSdkVector<KString>& names) {
    Print(0, "Frame#\tTime\t");
    for (const KString& name : names)
        Print(0, "%s\t\t\t", name.ToChars());
    Print(0, "\n\t\t");
    for (int i = 1; i <= static_cast<int>(names.size()); ++i)
        Print(0, "X%d\tY%d\tZ%d\t", i, i, i);
    Print(0, "\n\n");
}

void KOzaFileMotionAnalysisTrc::PrintAnimationFrame(const KOzaVector4* samples, int count, KTime time,
                                                    int index) {
    Print(0, "%d\t%.3f", index, time.GetSecondDouble());
    for (const KOzaVector4* sample = samples; sample != samples + count; ++sample) {
        const KOzaVector4 place = *sample * kMillimetresPerCentimetre;
        if ((*sample)[3] <= 0.5)
            Print(0, "\t%.5f\t%.5f\t%.5f", place[0], place[1], place[2]);
        else
            Print(0, "\t\t\t");
    }
    Print(0, " \n");
}

} // namespace ozaplugins_200602
