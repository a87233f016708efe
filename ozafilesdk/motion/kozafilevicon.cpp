/*
 * Turns C3D data into marker samples in centimetres and back, on top of a base class that does the
 * work on the stream. Reading runs from header to names to frames: ReadAnimationHeader takes
 * names, unit and screen axes from the parameters and fills mAxes, by which ReadAnimationFrame
 * picks, signs and scales each coordinate. mAxes has no values before that, so the order matters.
 * Writing is alike: PrintHeader sets mHeader and mFrameCount, PrintAnimationHeader passes the
 * names and that count on, and the frames follow.
 */
#include "ozafilesdk/motion/kozafilevicon.h"

#include "kbaselib/knumbertext.h"
#include "kbaselib/ksets.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr int kLastNumber = 65535;
constexpr double kMillimetresPerCentimetre = 10.0;
/// About 0.1449 millimetres.
constexpr float kStep = std::bit_cast<float>(0x3E1460BE);

/// The two bytes of an integer, which parameters hold with a sign.
int GetWord(double number) { return kDoubleToInteger<int>(number) & 0xFFFF; }

/// "+X" to "-z", or a letter alone. False, and no change, when the text names no axis.
bool ReadAxis(const char* text, int& axis, bool& isNegative) {
    // The flag serves as an index of 0 or 1 that skips the sign: "-Z" gives 'z' - 'x' = 2. An
    // empty text ends up below 0 and is refused.
    const bool hasSign = *text == '+' || *text == '-';
    const int found = kToLower(text[hasSign]) - 'x';
    if (found < 0 || found > 2)
        return false;
    axis = found;
    isNegative = *text == '-';
    return true;
}

/// Takes the name of the actor out of all names, unless two would then be the same.
void RemovePrefixes(KSdkVector<KString>& names) {
    // The short names are gathered aside and swapped in at the end, so a single clash leaves all
    // names as they were: "A:Hip" and "B:Hip" would both become "Hip".
    KSdkVector<KString> plainNames;
    KCharPtrSet knownNames;
    knownNames.SetCaseSensitive(true);
    for (const KString& name : names) {
        plainNames.push_back(name.Mid(name.Find(':') + 1));
        if (knownNames.FindEqual(plainNames.back()))
            return;
        knownNames.Add(plainNames.back(), 1);
    }
    names.swap(plainNames);
}

} // namespace

void* KOzaFileVicon::IQuery(unsigned long interfaceId, int) {
    const bool isKnown = interfaceId == kInterfaceObject || interfaceId == kInterfaceMotionParser;
    // The caller gets an untyped pointer, so it must be converted first: with two bases, the
    // interface need not start where the object does.
    return isKnown ? static_cast<IOzaFileMotionBase*>(this) : nullptr;
}

// Reading.

bool KOzaFileVicon::ReadHeader(int& markerCount, KTime& start, int& frameCount, double& frameRate,
                               double& scaleFactor) {
    if (!KViconLoaderBase::ReadHeader() || mHeader.PointCount == 0)
        return false;
    markerCount = mHeader.PointCount;
    // Frame 120 at 60 frames per second starts at 2 seconds. PrintHeader does the reverse.
    start.SetSecondDouble(double(mHeader.FirstFrame) / mHeader.FrameRate);
    frameCount = CountFrames();
    frameRate = mHeader.FrameRate;
    // The unit is already part of mAxes, so samples come out in centimetres and nothing is left to
    // scale.
    scaleFactor = 1.0;
    return true;
}

/// The header's numbers end at 65,535. Longer files have their frame count as a parameter.
int KOzaFileVicon::CountFrames() {
    const int count = mHeader.LastFrame - mHeader.FirstFrame + 1;
    const std::int64_t storedCount = GetStoredFrameCount();

    std::int64_t longCount = 0;
    const auto getField = [&](const char* name) -> std::int64_t {
        const KViconParameter* trial = FindParameter("TRIAL", 0);
        const KViconParameter* field = trial ? FindParameter(name, trial->Group) : nullptr;
        if (!field || field->Numbers.size() < 2)
            return 0;
        // The low word comes first: 34,464 and 1 make 34,464 + 65,536 = 100,000. A low word held
        // as -31,072 gives the same, since GetWord drops the sign.
        return GetWord(field->Numbers[0]) + (std::int64_t(GetWord(field->Numbers[1])) << 16);
    };
    if (const KViconParameter* frames = FindPointParameter("LONG_FRAMES"); frames && !frames->Numbers.empty())
        longCount = kDoubleToInteger<int>(frames->Numbers[0]);
    else if (const std::int64_t last = getField("ACTUAL_END_FIELD"); last > 0)
        longCount = last - getField("ACTUAL_START_FIELD") + 1;
    // A longer count is believed only if the header has reached its limit or the stored count
    // bears it out. Otherwise the header's own numbers stand.
    if (longCount > count && (mHeader.LastFrame == kLastNumber || longCount <= storedCount))
        return kDoubleToInteger<int>(longCount);

    // One frame less than none wraps around.
    const bool isEmpty = mHeader.FirstFrame == 0 && mHeader.LastFrame == kLastNumber && storedCount <= 0;
    // Without this case, first frame 0 and last frame 65,535 would count as 65,536 frames.
    // PrintHeader gives a file of no frames the last frame 0 + 0 - 1 = -1, which is 65,535 in 16
    // bits.
    return isEmpty ? 0 : std::max(count, 0);
}

KTime KOzaFileVicon::GetTimeOffset() const {
    KTime time;
    const KViconParameter* timecodes = FindParameter("TIMECODES", 0);
    if (timecodes && timecodes->Numbers.size() >= 4) {
        int parts[4];
        std::ranges::transform(timecodes->Numbers.begin(), timecodes->Numbers.begin() + 4, parts,
                               kDoubleToInteger<int>);
        time.SetTime(parts[0], parts[1], parts[2], parts[3]);
    }
    return time;
}

const KViconParameter* KOzaFileVicon::FindPointParameter(const char* name) const {
    const KViconParameter* group = FindParameter("POINT", 0);
    return FindParameter(name, group ? group->Group : 1);
}

/// "" when there is none.
const char* KOzaFileVicon::GetPointText(const char* name) const {
    const KViconParameter* parameter = FindPointParameter(name);
    return parameter && !parameter->Texts.empty() ? parameter->Texts[0].ToChars() : "";
}

bool KOzaFileVicon::ReadAnimationHeader(KSdkVector<KString>& names, bool actorPrefix) {
    FillNames(names);
    // This must come before the colons are replaced, because the colon is what marks the end of a
    // prefix. A prefix that stays becomes part of the name: "Bob:Hip" turns into "Bob_Hip".
    if (!actorPrefix || !FindParameter("USES_PREFIXES", 0))
        RemovePrefixes(names);
    for (KString& name : names)
        std::replace(name.Buffer(), name.Buffer() + name.GetLen(), ':', '_');
    FindAxes();
    return GoToFrames();
}

/// From LABELS, LABELS2 and so on. A point without a name gets its number.
void KOzaFileVicon::FillNames(KSdkVector<KString>& names) const {
    std::size_t count = 0;
    const KViconParameter* labels = FindPointParameter("LABELS");
    // The names already have their final size, so surplus labels are dropped. With 300 points and
    // 255 texts in LABELS, the first round copies 255 and the second takes 45 from LABELS2. The
    // first parameter that is missing ends the search.
    for (int part = 2; labels && count < names.size(); ++part) {
        const std::size_t added = std::min(labels->Texts.size(), names.size() - count);
        std::copy_n(labels->Texts.begin(), added, names.begin() + count);
        count += added;
        labels = FindPointParameter(KString("LABELS") + part);
    }
    for (std::size_t i = 0; i < names.size(); ++i) {
        // Numbers count from 0 and are filled up to four digits: the eighth point becomes "0007",
        // while 12345 stays as it is.
        const KString number = KNumberText::Integer(i).ToChars();
        if (names[i].IsEmpty())
            names[i] = number.GetLen() < 4 ? number.Pad(KString::ePadLeading, 4, '0') : number;
    }
}

/// Makes centimetres of the file's units.
double KOzaFileVicon::GetUnitFactor() const {
    const char* units = GetPointText("UNITS");
    double millimetres = 1.0;
    // A missing or unknown unit counts as millimetres. "mm" gives 1 / 10 = 0.1, "in" gives 2.54,
    // and "m" gives 100, which is why the second letter is looked at.
    switch (kToLower(units[0])) {
    case 'c':
        millimetres = 10.0;
        break;
    case 'f':
        millimetres = 304.8;
        break;
    case 'i':
        millimetres = 25.4;
        break;
    case 'm':
        millimetres = kToLower(units[1]) == 'm' ? 1.0 : 1000.0;
        break;
    }
    return millimetres / kMillimetresPerCentimetre;
}

/// The file tells which of its axes run to the right and up on a screen. Here these are -X and Y, and the
/// third one has the sign that mirrors nothing.
void KOzaFileVicon::FindAxes() {
    int right = 0, up = 2;
    bool isRightNegative = false, isUpNegative = false;
    ReadAxis(GetPointText("X_SCREEN"), right, isRightNegative);
    ReadAxis(GetPointText("Y_SCREEN"), up, isUpNegative);
    // The index of the third axis, 3 - right - up, needs two different axes. They can coincide
    // even if the file names just one: "Z" for X_SCREEN meets the default for up, which is also 2.
    if (right == up) {
        right = 0;
        up = 2;
        isRightNegative = false;
    }
    const double unit = GetUnitFactor();
    const double x = isRightNegative ? 1.0 : -1.0;
    // With X right and Z up, (0 + 1) % 3 is not 2, so a sample is (-X, Z, Y). With X right and Y
    // up the order is cyclic, and it is (-X, Y, -Z). Both are pure rotations.
    const bool isCyclic = (right + 1) % 3 == up;
    mAxes[0] = {right, unit * x};
    mAxes[1] = {up, unit};
    mAxes[2] = {3 - right - up, unit * (isCyclic ? x : -x)};
}

bool KOzaFileVicon::ReadAnimationFrame(KArrayTemplate<KOzaVector4>& samples, int markerCount, KTime& time,
                                       int& counter, KTime period, bool) {
    if (!ReadFrame())
        return false;
    samples.SetCount(markerCount);
    for (int i = 0; i < samples.GetCount(); ++i) {
        const KViconDataRecord point = GetPoint(i);
        KOzaVector4& sample = samples.GetArray()[i];
        for (int axis = 0; axis < 3; ++axis)
            sample[axis] = point.Place[mAxes[axis].Index] * mAxes[axis].Factor;
        sample[3] = point.IsValid ? 0.0 : 1.0;
    }
    // Reached only after a frame was read, so a failed call leaves time and counter at the last
    // good frame.
    time = time + period;
    ++counter;
    return true;
}

// Writing.

void KOzaFileVicon::PrintHeader(int markerCount, KTime start, int frameCount, double frameRate,
                                double scaleFactor) {
    // Kept apart from the header, whose numbers can't express a count above 65,535.
    mFrameCount = frameCount;
    mHeader = {};
    mHeader.PointCount = markerCount;
    // In a C3D header the sign of the scale chooses the storage: negative means real numbers,
    // positive is the size of one integer step.
    mHeader.ScaleFactor = scaleFactor < 0.0 ? -1.0f : kStep;
    mHeader.FrameRate = static_cast<float>(frameRate);

    const double first = std::floor(start.GetSecondDouble() * frameRate + 0.5);
    const bool isLong = frameCount > kLastNumber;
    // Numbers that do not fit begin with 0. Where not even their count does, the last one is the highest.
    const double highestFirst = isLong ? kLastNumber : kLastNumber + 1 - frameCount;
    // 1000 frames may begin at 64,536 at the latest, since 64,536 + 1000 - 1 = 65,535.
    mHeader.FirstFrame = first >= 0.0 && first <= highestFirst ? static_cast<int>(first) : 0;
    mHeader.LastFrame = isLong ? kLastNumber : mHeader.FirstFrame + frameCount - 1;
}

void KOzaFileVicon::PrintAnimationHeader(const KSdkVector<KString>& names) {
    WriteHeader(names, mFrameCount);
}

void KOzaFileVicon::PrintAnimationFrame(const KOzaVector4* samples, int count, KTime, int) {
    mPoints.clear();
    for (const KOzaVector4* sample = samples; sample != samples + count; ++sample) {
        const KOzaVector4 place = *sample * kMillimetresPerCentimetre;
        // Undoes the default axes of FindAxes: a sample at (1, 2, 3) centimetres is stored as
        // (-10, 30, 20) millimetres, which those axes turn back into (1, 2, 3).
        mPoints.push_back({{-place[0], place[2], place[1], 0.0}, (*sample)[3] <= 0.5});
    }
    WriteFrame(mPoints);
}

} // namespace ozaplugins_200602
