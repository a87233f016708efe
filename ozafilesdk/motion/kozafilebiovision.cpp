/*
 * Reads and writes a hierarchy of joints and the frames of their channel values. ReadMain fills
 * mJoints, a flat list in file order with parents as indexes, and stops behind the motion header;
 * after it, each ReadOneFrame goes on with the next line. ReadOptions needs no joints and looks
 * for the motion header directly. The printing methods must be called in the order of the file,
 * with the same root and rotationOnly for a joint in PrintJointBegin and PrintMotion, or the
 * values won't fit the channels.
 */
#include "ozafilesdk/motion/kozafilebiovision.h"

#include "ozafilesdk/motion/kozamotionnames.h"
#include "ozafilesdk/motion/kozaskeletonnodes.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

enum ESection { eHierarchy, eMotion };
KToken mMain[] = {{"HIERARCHY"}, {"MOTION"}, {""}};
KToken mHierarchy[] = {{"ROOT"}, {""}};

enum EJointLine { eBegin, eOffset, eChannels, eJoint, eEndSite, eEnd };
KToken mJoint[] = {{"{"}, {"OFFSET"}, {"CHANNELS"}, {"JOINT"}, {"End Site"}, {"}"}, {""}};

/// By KBVHJoint::EChannel.
KToken mChannels[] = {{"Xposition"}, {"Yposition"}, {"Zposition"}, {"Xrotation"},
                      {"Yrotation"}, {"Zrotation"}, {""}};

enum EMotionLine { eFrames, eFrameTime };
KToken mMotion[] = {{"Frames:"}, {"Frame Time:"}, {""}};

/// Frame times are rounded, so most of them mean a whole rate. Video has rates a thousandth lower.
double GetRate(double frameTime) {
    // A time of 0.033333 gives 30.0003 and becomes 30. 0.033367 gives 29.9697, which is kept as a
    // video rate, since 1.001 times it is nearly 30. A rate of 12.5 is kept too, being more than 2
    // percent off 13.
    const double rate = 1.0 / frameTime;
    const auto isNearWhole = [](double value, double tolerance) {
        return std::abs(value - std::round(value)) <= tolerance * std::round(value);
    };
    const bool isVideo = isNearWhole(1.001 * rate, 0.0001) && !isNearWhole(rate, 0.0001);
    return isVideo || !isNearWhole(rate, 0.02) ? rate : std::ceil(rate - 0.5);
}

// Needs the position channels, and likewise the rotation channels, to be neighbours in EChannel.
bool HasChannel(const KBVHJoint& joint, int first, int last) {
    return std::any_of(joint.Channels, joint.Channels + joint.ChannelCount,
                       [=](int channel) { return channel >= first && channel <= last; });
}

} // namespace

bool KBVHJoint::HasPosition() const { return HasChannel(*this, eXPosition, eZPosition); }
bool KBVHJoint::HasRotation() const { return HasChannel(*this, eXRotation, eZRotation); }

KOzaFileBiovision::KOzaFileBiovision(bool messages)
    : KTextFile("BioVision", " \t\r\n", "", false, messages) {}

// Reading.

bool KOzaFileBiovision::ReadOptions(KStreamOptionsMotion* options) {
    bool isFound = FirstLine();
    while (isFound && Check(mMain) != eMotion)
        isFound = NextLine();
    if (!isFound || !NextLine() || !ReadMotionHeader())
        return false;
    // A time of 0, or one so small that the rate would be infinite, leaves the time mode alone.
    if (mFrameTime > 0.0 && std::isfinite(1.0 / mFrameTime))
        options->SetTimeMode(KTime::eModeGlobal, GetRate(mFrameTime));
    options->SetFrameCount(mFrameCount);
    return true;
}

bool KOzaFileBiovision::ReadMain() {
    // ReadHierarchy ends on its last brace, so the loop moves on to the line behind it. Motion
    // that comes before any joints is refused.
    for (bool isThere = FirstLine(); isThere; isThere = NextLine()) {
        switch (Handle(mMain)) {
        case eHierarchy:
            if (!NextLine() || !ReadHierarchy())
                return false;
            break;
        case eMotion:
            return !mJoints.empty() && NextLine() && ReadMotionHeader();
        default:
            return false;
        }
    }
    return false;
}

bool KOzaFileBiovision::ReadHierarchy() {
    mJoints.clear();
    mChannelCount = 0;
    if (Handle(mHierarchy) < 0 || !ReadJoint(-1))
        return false;
    // The joint whose lines are read.
    for (int joint = 0; joint >= 0;) {
        if (!NextLine() || OzaSdkIsMemoryLow())
            return false;
        // Goes through the tree without recursion: a joint line steps down to the new joint, a
        // closing brace steps up to the parent, and the root's parent of -1 ends the loop. End
        // sites have used up their own brace in ReadEndSite.
        switch (Handle(mJoint)) {
        case eJoint:
            if (!ReadJoint(joint))
                return false;
            joint = static_cast<int>(mJoints.size()) - 1;
            break;
        case eEndSite:
            if (!ReadEndSite(joint))
                return false;
            break;
        case eEnd:
            joint = mJoints[joint].Parent;
            break;
        default:
            return false;
        }
    }
    return true;
}

KBVHJoint& KOzaFileBiovision::AddJoint(int parent) {
    if (parent >= 0) {
        ++mJoints[parent].ChildCount;
        mJoints[parent].LastChild = static_cast<int>(mJoints.size());
    }
    // Use the reference only until the next joint is added, because the list may move as it grows.
    // Joints refer to each other by index for the same reason.
    KBVHJoint& joint = mJoints.emplace_back();
    joint.Parent = parent;
    return joint;
}

/// From behind the keyword to the line with the channels.
bool KOzaFileBiovision::ReadJoint(int parent) {
    KBVHJoint& joint = AddJoint(parent);
    joint.Name = ReadNameToLineEnd(*this);
    // Writers refuse names with blanks.
    std::ranges::replace_if(
        joint.Name.Buffer(), joint.Name.Buffer() + joint.Name.GetLen(),
        [](char c) { return c == ' ' || c == '\t'; }, '_');
    return !joint.Name.IsEmpty() && ReadLine(eBegin) && ReadLine(eOffset) && ReadOffset(joint) &&
           ReadLine(eChannels) && ReadChannels(joint);
}

bool KOzaFileBiovision::ReadEndSite(int parent) {
    KBVHJoint& joint = AddJoint(parent);
    joint.IsEndSite = true;
    // An end site gets its name from its parent: the one below "Hand" becomes "Hand_End".
    joint.Name = mJoints[parent].Name + "_End";
    return ReadLine(eBegin) && ReadLine(eOffset) && ReadOffset(joint) && ReadLine(eEnd);
}

bool KOzaFileBiovision::ReadLine(int keyword) { return NextLine() && Handle(mJoint) == keyword; }

bool KOzaFileBiovision::ReadOffset(KBVHJoint& joint) { return ReadUsableNumbers(*this, &joint.Offset[0], 3); }

bool KOzaFileBiovision::ReadChannels(KBVHJoint& joint) {
    // Checked before the channels are read, so that no more than eChannelCount are written to the
    // joint.
    if (!GetInteger(joint.ChannelCount) || joint.ChannelCount < 0 ||
        joint.ChannelCount > KBVHJoint::eChannelCount)
        return false;
    // The sum tells ReadOneFrame how many numbers a frame has.
    mChannelCount += joint.ChannelCount;
    return std::all_of(joint.Channels, joint.Channels + joint.ChannelCount,
                       [this](int& channel) { return (channel = Handle(mChannels)) >= 0; });
}

bool KOzaFileBiovision::ReadMotionHeader() {
    if (Handle(mMotion) != eFrames || !GetInteger(mFrameCount) || !NextLine() ||
        Handle(mMotion) != eFrameTime || !GetDouble(mFrameTime, 1.0))
        return false;
    // A negative count is taken as no frames.
    mFrameCount = std::max(mFrameCount, 0);
    return true;
}

// The array must have room for mChannelCount numbers, the sum over the joints of the hierarchy, so
// ReadMain has to come first.
bool KOzaFileBiovision::ReadOneFrame(double* values) {
    return NextLine() && ReadUsableNumbers(*this, values, mChannelCount);
}

// Printing.

namespace {

/// Deeper lines would be longer than what they say: files nest joints 100,000 deep.
int GetIndentation(int level) { return std::min(level, 50); }

} // namespace

void KOzaFileBiovision::PrintJointBegin(const char* name, bool root, const KOzaVector4& offset, int level,
                                        bool rotationOnly) {
    if (root)
        Print(GetIndentation(level), "%s\n", "HIERARCHY");
    Print(GetIndentation(level), "%s %s\n", root ? "ROOT" : "JOINT", name);
    Print(GetIndentation(level), "%s\n", "{");
    PrintOffset(offset, level + 1);
    // A root has a position in any case and so 6 channels; other joints have 3 with rotationOnly.
    const bool hasPosition = root || !rotationOnly;
    Print(GetIndentation(level + 1), "%s %d", "CHANNELS", hasPosition ? 6 : 3);
    if (hasPosition)
        Print(0, " %s %s %s", "Xposition", "Yposition", "Zposition");
    // The angles given to PrintMotion must come in this order: Z, X, Y.
    Print(0, " %s %s %s\n", "Zrotation", "Xrotation", "Yrotation");
}

void KOzaFileBiovision::PrintOffset(const KOzaVector4& offset, int level) {
    // Tiny offsets such as -0.000003 are printed as 0 rather than as -3e-06.
    const auto round = [](double value) { return std::abs(value) > 0.00001 ? value : 0.0; };
    Print(GetIndentation(level), "%s %g %g %g\n", "OFFSET", round(offset[0]), round(offset[1]),
          round(offset[2]));
}

void KOzaFileBiovision::PrintJointEndSite(const KOzaVector4& offset, int level) {
    Print(GetIndentation(level), "%s\n", "End Site");
    Print(GetIndentation(level), "%s\n", "{");
    PrintOffset(offset, level + 1);
    PrintJointEnd(level);
}

void KOzaFileBiovision::PrintJointEnd(int level) { Print(GetIndentation(level), "%s\n", "}"); }

void KOzaFileBiovision::PrintMotionHeader(int frameCount, double frameTime) {
    Print(0, "%s\n%s\t%d\n%s\t%g\n", "MOTION", "Frames:", frameCount, "Frame Time:", frameTime);
}

void KOzaFileBiovision::PrintMotion(bool root, const double* T, const double* angles, bool rotationOnly) {
    if (root || !rotationOnly)
        Print(0, "%g %g %g ", T[0], T[1], T[2]);
    Print(0, "%g %g %g ", angles[0], angles[1], angles[2]);
}

// Call it once after the last joint of a frame, as PrintMotion leaves the line open for the next
// joint.
void KOzaFileBiovision::PrintMotionFrameEnd() { Print(0, "\n"); }

} // namespace ozaplugins_200602
