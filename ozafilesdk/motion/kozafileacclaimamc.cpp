/*
 * Reads and writes the motion of a skeleton as a header of keywords and a list of numbered frames.
 * ReadOptions takes rate, start and frame count from the file, and Read places the keys by these
 * options. Read runs ReadFrames twice from the first line, once to count the keys and once to
 * store them; both runs share mBones for the names and mMotions for the state of the bones. The
 * printing methods write lines in the form that the reading methods take.
 */
#include "ozafilesdk/motion/kozafileacclaimamc.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// The values are indexes into mMain, so both must keep the same order. ReadHeader acts on three of
// them and passes over the other keywords.
enum EKeyword { eFormat, eFullySpecified, eDegrees, eAsfFile, eAsfPath, eRate, eRange };

KToken mMain[] = {{":FORMAT"},
                  {":FULLY-SPECIFIED"},
                  {":DEGREES"},
                  {":ASF-FILE"},
                  {":ASF-PATH"},
                  {":SAMPLES-PER-SECOND"},
                  {":FRAME-RANGE"},
                  {":KEYFRAME-LIST"},
                  {":SMPTE"},
                  {":"},
                  {""}};

} // namespace

KOzaFileAcclaimAmc::KOzaFileAcclaimAmc(bool messages)
    : KTextFile("AMC", " \t,()\r\n", "#", false, messages) {}

// The header.

bool KOzaFileAcclaimAmc::ReadHeader(Header& header) {
    // The first line without a keyword ends the header and stays unread for ReadFrameNumber. An
    // empty file gives true as well, so callers ask IsAtEnd themselves.
    for (bool isThere = FirstLine() && !IsAtEnd(); isThere && Check(mMain) >= 0; isThere = NextLine()) {
        KString format;
        switch (Handle(mMain)) {
        case eFormat:
            if (!GetString(format))
                return false;
            if (format.CompareNoCase("FIRSTFRAME-INDEXED") == 0)
                return !Error("Unsupported DOF line format\n");
            break;
        case eRate:
            GetDouble(header.Rate, 1.0);
            break;
        case eRange:
            ReadRange(header);
            break;
        }
    }
    return true;
}

// A range of 10-19 gives a length of 10. The sum is made in 64 bits, since 0-2147483647 has one
// frame more than an int can hold.
void KOzaFileAcclaimAmc::ReadRange(Header& header) {
    int last;
    char hyphen;
    if (GetInteger(header.First) && GetChar(hyphen) && hyphen == '-' && GetInteger(last) &&
        last >= header.First)
        header.RangeLength = std::int64_t(last) - header.First + 1;
}

bool KOzaFileAcclaimAmc::ReadFrameNumber(double& number) {
    // A line "12" is a frame, "12 3.5" is not. The second one has already changed number, so
    // number counts only after a true result.
    const char* line = GetRestOfLine();
    char next;
    if (GetDouble(number, 1.0) && std::isfinite(number) && !PeakChar(next))
        return true;
    SetRestOfLine(line);
    return false;
}

bool KOzaFileAcclaimAmc::ReadOptions(KStreamOptionsMotion* options) {
    Header header;
    double number;
    if (!ReadHeader(header) || (!IsAtEnd() && !ReadFrameNumber(number)))
        return false;
    std::int64_t frameCount = 0;
    if (!IsAtEnd())
        for (frameCount = 1; NextLine();)
            frameCount += ReadFrameNumber(number);
    if (header.RangeLength > 0)
        frameCount = std::min(frameCount, header.RangeLength);

    if (header.Rate > 0.0)
        options->SetTimeMode(KTime::eModeGlobal, header.Rate);
    options->SetFrameCount(static_cast<int>(std::min<std::int64_t>(frameCount, INT_MAX)));
    // The product is tried as a double first, because ticks have 64 bits. With a First of 60 at 30
    // frames per second, the start is at 2 seconds; one out of reach leaves the default.
    KTime start;
    if (std::abs(double(options->GetFramePeriod().GetTicks()) * header.First) < double(INT64_MAX))
        start = options->GetFramePeriod() * header.First;
    options->SetStart(start);
    return true;
}

// The frames.

bool KOzaFileAcclaimAmc::Read(const KOzaAsfScene& scene, const KStreamOptionsMotion& options,
                              KOzaAsfScene::Curves& curves, KTime& end) {
    mBones.Clear();
    for (int i = 0; i < scene.GetCount(); ++i)
        mBones.Add(scene.GetNode(i).mName, &scene.GetNode(i));
    mMotions.assign(scene.GetCount(), {});

    // Which bones the file moves, and how often, takes a look at all of it.
    const auto count = [this](const KOzaAsfNode& bone, KTime) { ++mMotions[bone.mIndex].KeyCount; };
    if (!ReadFrames(options, end, count))
        return false;
    curves.resize(scene.GetCount());
    for (int i = 0; i < scene.GetCount(); ++i) {
        if (mMotions[i].KeyCount == 0)
            continue;
        curves[i] = std::make_unique<KOzaAsfCurves>();
        if (OzaSdkIsMemoryLow() || !curves[i]->Begin(scene.GetNode(i), mMotions[i].KeyCount))
            return false;
    }

    // The second run meets the same frames and bones, so Add is called as often as was counted.
    // Values is not reset between frames, which lets ReadValues keep an earlier value.
    const bool isRead = ReadFrames(options, end, [&](const KOzaAsfNode& bone, KTime time) {
        double* values = mMotions[bone.mIndex].Values;
        ReadValues(scene, bone, values);
        curves[bone.mIndex]->Add(time, bone.GetLocal(values));
    });
    for (const auto& boneCurves : curves)
        if (boneCurves)
            boneCurves->End();
    return isRead;
}

// The number is read ahead: ReadFrame stops at the number of the next frame and leaves it for the
// next turn of the loop. The operation is called with the line read up to the bone's name, so it
// can take the values itself.
template <typename BoneOperation>
bool KOzaFileAcclaimAmc::ReadFrames(const KStreamOptionsMotion& options, KTime& end, BoneOperation readBone) {
    Header header;
    double number;
    if (!ReadHeader(header))
        return false;
    if (IsAtEnd())
        return !Error("Unexpected end of file\n");
    if (!ReadFrameNumber(number))
        return !Error("Unknown keyword\n");

    // Keys stand by the numbers of their frames.
    const double first = header.RangeLength > 0 && std::trunc(number) == header.First ? header.First : 1.0;
    const double period = double(options.GetFramePeriod().GetTicks());
    const double start = double(options.GetStart().GetTicks());
    const int frameCount = options.GetFrameCount() > 0 ? options.GetFrameCount() : INT_MAX;
    // Without this, the only frame of a short file would count as repeated in the second run, as
    // its index is 0 again.
    for (BoneMotion& motion : mMotions)
        motion.Frame = -1;

    double lastNumber = -HUGE_VAL;
    for (int frame = 0; !IsAtEnd();) {
        // Frames whose numbers do not rise are passed over.
        number = std::trunc(number);
        // Of frames 1, 2, 2, 3 the second 2 is skipped with its bones, and so is 2.5 after 2, as
        // it was cut to 2.
        if (!(number > lastNumber)) {
            while (NextLine() && !ReadFrameNumber(number))
                ;
            continue;
        }
        if (frame == frameCount)
            break;
        if (!(std::abs((number - first) * period) + std::abs(start) < double(INT64_MAX)))
            return false;
        // If first is 10, frame 13 stands three periods behind the start. Gaps in the numbers stay
        // gaps in time, and end is left at the last frame taken.
        end = options.GetStart() + options.GetFramePeriod() * std::int64_t(number - first);
        if (frame % 64 == 0)
            options.ProgressCallback(nullptr, "Reading AMC animation frames", 100.0f * frame / frameCount);
        lastNumber = number;
        if (!ReadFrame(frame++, end, number, readBone))
            return false;
    }
    return true;
}

/// Up to the next frame, whose number it reads, or the end of the file.
template <typename BoneOperation>
bool KOzaFileAcclaimAmc::ReadFrame(int frame, KTime time, double& nextNumber, BoneOperation readBone) {
    while (NextLine() && !ReadFrameNumber(nextNumber)) {
        KString name;
        if (!GetString(name))
            continue;
        const KOzaAsfNode* bone = mBones.Find(name);
        // The exchange stores this frame and gives the one before, so equal means a second line
        // for the bone in one frame. That is an error for a bone without a parent; for others the
        // line is ignored.
        const bool isRepeated = bone && std::exchange(mMotions[bone->mIndex].Frame, frame) == frame;
        if (!bone || (isRepeated && !bone->mParent))
            return !Error("Unknown bone name (%s)\n", name.ToChars());
        // A bone has one place at a time.
        if (!isRepeated)
            readBone(*bone, time);
    }
    return !OzaSdkIsMemoryLow();
}

/// What is missing is 0. What no curve can hold stays what it was in the frame before.
void KOzaFileAcclaimAmc::ReadValues(const KOzaAsfScene& scene, const KOzaAsfNode& bone, double* values) {
    for (int i = 0; i < bone.mDofCount; ++i) {
        const double factor =
            bone.mDofs[i] >= KOzaAsfNode::eRZ ? scene.mAngleFactor : scene.GetLengthFactor();
        double value;
        if (!GetDouble(value, factor))
            values[i] = 0.0;
        else if (IsKeyValue(value))
            values[i] = value;
    }
}

// Writing.

void KOzaFileAcclaimAmc::WriteHeader(const KOzaAsfScene& scene, bool writeRate, double rate, bool writeRange,
                                     int first, int last) {
    if (writeRate)
        Print(0, "%s %.12g\n", ":SAMPLES-PER-SECOND", rate);
    if (writeRange)
        Print(0, "%s %d-%d\n", ":FRAME-RANGE", first, last);
    Print(0, "%s\n", ":FULLY-SPECIFIED");
    // ReadHeader passes over this line; the unit of the angles comes from the skeleton.
    Print(0, "%s\n", scene.mAngleFactor == 1.0 ? ":DEGREES" : ":RADIANS");
}

void KOzaFileAcclaimAmc::WriteFrame(int number) { Print(0, "%d\n", number); }

// The values follow the order of mDofs, as in ReadValues. With a skeleton in radians, 90 is
// written as 1.5708.
void KOzaFileAcclaimAmc::WriteBone(const KOzaAsfScene& scene, const KOzaAsfNode& bone, const double* values) {
    Print(0, "%s ", bone.mName.ToChars());
    for (int i = 0; i < bone.mDofCount; ++i) {
        const double factor =
            bone.mDofs[i] >= KOzaAsfNode::eRZ ? scene.mAngleFactor : scene.GetLengthFactor();
        Print(0, " %g", values[i] / factor);
    }
    Print(0, "\n");
}

} // namespace ozaplugins_200602
