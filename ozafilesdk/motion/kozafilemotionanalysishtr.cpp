/*
 * Reads a skeleton and its motion from a text in sections, and prints the same form. The header
 * comes first, as its units, counts and rotation order decide how all later numbers are taken;
 * lengths become centimetres and angles degrees. ReadMain then gathers the segments, gives them
 * their base positions and sorts them parents first, which also fills the name map. Only after
 * that can ReadSegmentName find a segment, whose lines ReadFrame combines with the base position.
 * The printing methods keep no state and convert nothing, so the caller has to keep the order of
 * the sections and the units.
 */
#include "ozafilesdk/motion/kozafilemotionanalysishtr.h"

#include "ozafilesdk/motion/kozamotionkeys.h"
#include "ozafilesdk/motion/kozaskeletonnodes.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Handle answers with the place of a word in its table, so these values must stand in the same
// order as the words of mMainT.
enum ESection { eHeader, eHierarchy, eBasePosition, eEndOfFile };
KToken mMainT[] = {{"[Header]"}, {"[SegmentNames&Hierarchy]"}, {"[BasePosition]"}, {"[EndOfFile]"}, {""}};

// Bound to the order of mHeaderT in the same way. The last one is what the default case of
// ReadHeaderValue takes, so a new keyword needs a case of its own.
enum EHeaderLine {
    eFileType,
    eDataType,
    eFileVersion,
    eSegmentCount,
    eFrameCount,
    eFrameRate,
    eRotationOrder,
    eCalibrationUnits,
    eRotationUnits,
    eGravityAxis,
    eBoneAxis,
    eScaleFactor,
};
KToken mHeaderT[] = {{"FileType"},
                     {"DataType"},
                     {"FileVersion"},
                     {"NumSegments"},
                     {"NumFrames"},
                     {"DataFrameRate"},
                     {"EulerRotationOrder"},
                     {"CalibrationUnits"},
                     {"RotationUnits"},
                     {"GlobalAxisofGravity"},
                     {"BoneLengthAxis"},
                     {"ScaleFactor"},
                     {""}};

KToken mFileTypeT[] = {{"htr"}, {""}};
KToken mDataTypeT[] = {{"HTRS"}, {""}};
KToken mAxisT[] = {{"X"}, {"Y"}, {"Z"}, {""}};

/// The letters are read backwards: the last axis turns first.
KToken mEulerRotationOrderT[] = {{"ZYX"}, {"YXZ"}, {"XZY"}, {"ZXY"}, {"YZX"}, {"XYZ"}, {""}};
// One for each word above, by its place: "YXZ" is at 1 and gives 8.
constexpr int kRotationOrders[] = {0, 8, 4, 6, 2, 10};

KToken mCalibrationUnitsT[] = {{"mm"}, {"cm"}, {"in"}, {""}};
// In centimetres, by the place of the unit above.
constexpr double kUnitLengths[] = {0.1, 1.0, 2.54};

KToken mRotationUnitsT[] = {{"Degrees"}, {"Radians"}, {""}};
constexpr double kAngleFactors[] = {1.0, kRadiansToDegrees};

} // namespace

KOzaFileMotionAnalysisHtr::KOzaFileMotionAnalysisHtr(bool messages)
    : KTextFile("HTR", " \t\r\n", "#", false, messages) {}

// The header.

bool KOzaFileMotionAnalysisHtr::ReadOptions(KStreamOptionsMotion* options) {
    if (!ReadHeader())
        return false;
    // On a new object, a header that names no rate gives 60, and one that names no frame count
    // gives 0.
    options->SetFrameCount(mFrameCount);
    options->SetTimeMode(KTime::eModeGlobal, mFrameRate);
    return true;
}

/// Up to the next section.
bool KOzaFileMotionAnalysisHtr::ReadHeader() {
    // Check leaves the word where it is, so Handle can still take it below. Lines before the first
    // section are passed over.
    for (bool isThere = FirstLine(); Check(mMainT) < 0; isThere = NextLine())
        if (!isThere)
            return !Error("Header not found\n");
    if (Handle(mMainT) != eHeader)
        return !Error("Header not found\n");

    while (Check(mMainT) < 0) {
        // A line may have several values.
        const int keyword = Handle(mHeaderT);
        // No keyword here means the end of the line or an unknown word; either way the rest of the
        // line is skipped.
        if (keyword < 0 && !NextLine())
            return !Error("Unexpected end of file\n");
        if (keyword >= 0 && !ReadHeaderValue(keyword))
            return false;
    }
    return true;
}

// A version, calibration unit or gravity axis that can't be read only gives a warning, and the
// unit length stays what it was. A bad value of any other keyword ends the reading.
bool KOzaFileMotionAnalysisHtr::ReadHeaderValue(int keyword) {
    // Sets what the word that follows stands for.
    const auto readWord = [this](KToken* words, const auto* values, auto& value) {
        const int word = Handle(words);
        if (word >= 0)
            value = values[word];
        return word >= 0;
    };
    int version;
    switch (keyword) {
    case eFileType:
        return Handle(mFileTypeT) >= 0 || !Error("Unknown file type\n");
    case eDataType:
        return Handle(mDataTypeT) >= 0 || !Error("Unknown data type\n");
    case eFileVersion:
        if (!GetInteger(version))
            Warning("Can't read version\n");
        return true;
    case eSegmentCount:
        return GetInteger(mSegmentCount) || !Error("Can't read segment count\n");
    case eFrameCount:
        if (!GetInteger(mFrameCount))
            return !Error("Can't read frame count\n");
        // A negative count is taken as no frames, not as an error.
        mFrameCount = std::max(mFrameCount, 0);
        return true;
    case eFrameRate:
        return GetDouble(mFrameRate, 1.0) || !Error("Can't read data frame rate\n");
    case eRotationOrder:
        return readWord(mEulerRotationOrderT, kRotationOrders, mRotationOrder) ||
               !Error("Unknown euler rotation order\n");
    case eCalibrationUnits:
        if (!readWord(mCalibrationUnitsT, kUnitLengths, mUnitLength))
            Warning("Unknown calibration units\n");
        return true;
    case eRotationUnits:
        return readWord(mRotationUnitsT, kAngleFactors, mAngleFactor) || !Error("Unknown rotation units\n");
    case eGravityAxis:
        if (Handle(mAxisT) < 0)
            Warning("Unknown axis of gravity\n");
        return true;
    case eBoneAxis: {
        const int axis = Handle(mAxisT);
        if (axis < 0)
            return !Error("Unknown bone length axis\n");
        // Without this, the default X would stay set beside the axis that the file names.
        mBoneAxis = {};
        mBoneAxis[axis] = 1.0;
        return true;
    }
    default:
        // GetLengthFactor divides by this, so 0 is refused. With millimetres and a factor of 2, a
        // length of 30 becomes 30 * 0.1 / 2 = 1.5.
        return (GetDouble(mScaleFactor, 1.0) && mScaleFactor != 0.0) || !Error("Can't read scale factor\n");
    }
}

// The skeleton.

bool KOzaFileMotionAnalysisHtr::ReadMain() {
    if (!ReadHeader())
        return false;
    if (Handle(mMainT) != eHierarchy)
        return !Error("Hierarchy not found\n");
    // Sorting has to be last, because the base positions are matched to the segments by their
    // order in the file.
    return ReadSegments() && ReadBasePosition() && SortSegments();
}

bool KOzaFileMotionAnalysisHtr::ReadSegments() {
    mSegments.clear();
    // Low memory ends the loop like the end of the file, with an error.
    while (NextLine() && !OzaSdkIsMemoryLow()) {
        const int section = Handle(mMainT);
        // Too few names are an error here, while surplus ones have been dropped before they could
        // count.
        if (section >= 0)
            return (section == eBasePosition && std::ssize(mSegments) == mSegmentCount) ||
                   !Error("Bad segment count\n");
        // What is there beyond the number of segments is not read.
        if (std::ssize(mSegments) >= mSegmentCount)
            continue;
        KOzaHtrSegment segment;
        if (!GetString(segment.Name))
            return !Error("Can't read segment name\n");
        if (!GetString(segment.ParentName))
            return !Error("Can't read parent name\n");
        mSegments.push_back(segment);
    }
    return !Error("Unexpected end of file\n");
}

/// In the order of the hierarchy.
bool KOzaFileMotionAnalysisHtr::ReadBasePosition() {
    for (KOzaHtrSegment& segment : mSegments) {
        KString name;
        // A number that no curve can hold is left as it was, so it counts as 0 here.
        double T[3] = {}, angles[3] = {}, length = 0.0;
        if (!NextLine() || !GetString(name))
            return !Error("Can't read segment name\n");
        // The lines are not searched for a name: one out of order makes the whole file refused,
        // without a message.
        if (name != segment.Name)
            return false;
        if (!ReadUsableNumbers(*this, T, 3, GetLengthFactor()))
            return !Error("Can't read segment base translation\n");
        if (!ReadUsableNumbers(*this, angles, 3, mAngleFactor))
            return !Error("Can't read segment base rotation\n");
        if (!ReadUsableNumbers(*this, &length, 1, GetLengthFactor()))
            return !Error("Can't read segment length\n");
        SetRotation(segment.Base, angles);
        std::copy_n(T, 3, segment.Base[3]);
        segment.BoneLength = length;
    }
    // Goes on to the line with the name of the first animated segment, where ReadSegmentName
    // starts.
    return NextLine() || !Error("Animation data not found\n");
}

/// The file's order is any. False when there is not exactly one root that all others hang on.
bool KOzaFileMotionAnalysisHtr::SortSegments() {
    const auto count = static_cast<int>(mSegments.size());
    KNameMap<KOzaHtrSegment> byName(true);
    for (KOzaHtrSegment& segment : mSegments)
        byName.Add(segment.Name, &segment);
    KSdkVector<KSdkVector<int>> children(count);
    KSdkVector<int> order;
    for (int i = 0; i < count; ++i) {
        // A parent name that no segment has, as GLOBAL normally is, makes the segment a root. For
        // the others, the distance from the start of the array is the parent's index.
        const KOzaHtrSegment* parent = byName.Find(mSegments[i].ParentName);
        (parent ? children[parent - mSegments.data()] : order).push_back(i);
    }
    // This refuses an empty list too.
    if (order.size() != 1)
        return false;

    KSdkVector<KOzaHtrSegment> sorted;
    // The order grows while the loop runs through it, so each segment is placed before its
    // children, level by level. If the file has a hand at 0 and its parent, the arm, at 1, the
    // order starts as {1}: the arm goes to place 0, and the hand gets Parent 0 and follows at
    // place 1.
    for (std::size_t i = 0; i < order.size(); ++i) {
        sorted.push_back(mSegments[order[i]]);
        for (const int child : children[order[i]]) {
            // Set before the child is copied, which happens in a later round.
            mSegments[child].Parent = static_cast<int>(i);
            order.push_back(child);
        }
    }
    mSegments.swap(sorted);
    // The map points into mSegments, so it is filled after the swap, and the array must not change
    // afterwards.
    mSegmentsByName.Clear();
    for (KOzaHtrSegment& segment : mSegments)
        mSegmentsByName.Add(segment.Name, &segment);
    // Segments that are each other's parents hang on no root and are never reached. A root beside
    // such a pair gives 1 of 3, and the file is refused.
    return std::ssize(mSegments) == count;
}

void KOzaFileMotionAnalysisHtr::SetRotation(KgeAMatrix& matrix, const double* angles) const {
    // The angles must be in degrees already; the callers have applied mAngleFactor.
    KKVRotationOrder(mRotationOrder).V2M(matrix, angles);
}

// Frames.

int KOzaFileMotionAnalysisHtr::ReadSegmentName() {
    // This takes the name from the current line. ReadFrame stays on the line it has read, so the
    // caller must go on by one line before the next segment.
    KString name;
    if (!GetString(name))
        Error("Can't read frame name\n");
    const int length = name.GetLen();
    // At least one character must stand between the brackets: "[Hips]" gives "Hips", while "[]"
    // gives -1.
    const bool isInBrackets = length > 2 && name[0] == '[' && name[length - 1] == ']';
    const KOzaHtrSegment* segment = isInBrackets ? mSegmentsByName.Find(name.Mid(1, length - 2)) : nullptr;
    return segment ? static_cast<int>(segment - mSegments.data()) : -1;
}

bool KOzaFileMotionAnalysisHtr::ReadFrame(const KOzaHtrSegment& segment, double (&values)[6],
                                          KgeAMatrix& local) {
    // Frames count by the order of their lines, whatever number stands in front.
    int number;
    double scale;
    if (!NextLine() || !GetInteger(number) || !ReadUsableNumbers(*this, values, 3, GetLengthFactor()))
        return !Error("Can't read frame translation\n");
    if (!ReadUsableNumbers(*this, values + 3, 3, mAngleFactor))
        return !Error("Can't read frame rotation\n");
    if (!GetDouble(scale, 1.0))
        return !Error("Can't read frame scaling\n");

    SetRotation(local, values + 3);
    // The frame is told relative to the base position. The rotations are combined, but the places
    // are just added, without turning: a base at (0, 10, 0) and a frame of (1, 2, 0) give (1, 12,
    // 0).
    KmRR(local, segment.Base, local);
    std::transform(values, values + 3, segment.Base[3], local[3], std::plus());
    return true;
}

// Printing.

void KOzaFileMotionAnalysisHtr::PrintHeader(int segmentCount, int frameCount, int frameRate) {
    // These fixed words bind the later calls: places must come in millimetres and angles in
    // degrees.
    Print(0,
          "[Header]\nFileType HTR\nDataType HTRS\nFileVersion 1\nNumSegments %d\nNumFrames %d\n"
          "DataFrameRate %d\nEulerRotationOrder ZYX\nCalibrationUnits mm\nRotationUnits Degrees\n"
          "GlobalAxisofGravity Y\nBoneLengthAxis Y\nScaleFactor 1.0\n",
          segmentCount, frameCount, frameRate);
}

void KOzaFileMotionAnalysisHtr::PrintHierarchyHeader() { Print(0, "%s\n", mMainT[eHierarchy].mName); }

void KOzaFileMotionAnalysisHtr::PrintHierarchy(const char* name, const char* parentName) {
    // SortSegments needs exactly one root, so just one segment should be given a null parent.
    Print(0, "%s\t%s\n", name, parentName ? parentName : "GLOBAL");
}

void KOzaFileMotionAnalysisHtr::PrintBasePositionHeader() { Print(0, "%s\n", mMainT[eBasePosition].mName); }

void KOzaFileMotionAnalysisHtr::PrintBasePosition(const char* name, const double* T, const double* R,
                                                  double boneLength) {
    // The lines must follow the order of the PrintHierarchy calls, since ReadBasePosition compares
    // the names one by one.
    Print(0, "%s\t%g\t%g\t%g\t%g\t%g\t%g\t%g\n", name, T[0], T[1], T[2], R[0], R[1], R[2], boneLength);
}

// The brackets are what ReadSegmentName looks for.
void KOzaFileMotionAnalysisHtr::PrintAnimationHeader(const char* name) { Print(0, "[%s]\n", name); }

void KOzaFileMotionAnalysisHtr::PrintAnimation(int frame, const float* T, const float* R) {
    // The last column is the scale, without which ReadFrame fails. %g keeps six digits, so
    // 1234.567 is written as 1234.57.
    Print(0, "%d\t%g\t%g\t%g\t%g\t%g\t%g\t1.0\n", frame, T[0], T[1], T[2], R[0], R[1], R[2]);
}

void KOzaFileMotionAnalysisHtr::PrintFooter() { Print(0, "%s\n", mMainT[eEndOfFile].mName); }

} // namespace ozaplugins_200602
