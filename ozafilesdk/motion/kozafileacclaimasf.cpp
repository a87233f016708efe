/*
 * Turns the sections of a skeleton file into a KOzaAsfScene and prints a scene as such sections.
 * Read gives each section keyword to ReadSection, whose readers stop at the line of the next
 * keyword, so that the loop can go on from there. The root has to come before the bones, and the
 * bones before the hierarchy that names them, since ReadFamily finds them in mBones. Numbers keep
 * the units of the file until ConvertUnits runs behind the last section, so the units may also
 * follow the values.
 */
#include "ozafilesdk/motion/kozafileacclaimasf.h"

#include "ozafilesdk/motion/kozaskeletonnodes.h"

#include <algorithm>
#include <iterator>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// The values are indexes into mMain, so both must keep the same order. eOtherSection is the bare
// colon, which takes the keywords that the list doesn't have.
enum ESection { eVersion, eName, eUnits, eDocumentation, eRoot, eBoneData, eHierarchy, eSkin, eOtherSection };
KToken mMain[] = {{":version"}, {":name"},     {":units"},     {":documentation"},
                  {":root"},    {":bonedata"}, {":hierarchy"}, {":skin"},
                  {":"},        {""}};

enum EUnit { eMass, eLength, eAngle };
KToken mUnits[] = {{"mass"}, {"length"}, {"angle"}, {""}};

enum EAngle { eDegrees, eRadians };
KToken mAngle[] = {{"deg"}, {"rad"}, {""}};

enum ERootValue { eRootAxis, eRootOrder, ePosition, eOrientation };
KToken mRoot[] = {{"axis"}, {"order"}, {"position"}, {"orientation"}, {""}};

enum EGroup { eBegin, eEnd };
KToken mGroup[] = {{"begin"}, {"end"}, {""}};

enum EBoneValue { eId, eBoneName, eDirection, eBoneLength, eAxis, eDof, eLimits, eBodyMass, eCofMass };
KToken mBoneData[] = {{"id"},  {"name"},   {"direction"}, {"length"},  {"axis"},
                      {"dof"}, {"limits"}, {"bodymass"},  {"cofmass"}, {""}};

KToken mAxis[] = {{"zyx"}, {"xzy"}, {"yxz"}, {"yzx"}, {"zxy"}, {"xyz"}, {""}};
// Goes with mAxis entry by entry: "xyz" is at 5 and gives 0, "zyx" is at 0 and gives 10.
constexpr int kAxisOrders[] = {10, 2, 6, 4, 8, 0};

/// By KOzaAsfNode::EDof. The last one lets a bone grow, which nobody supports.
KToken mDof[] = {{"tx"}, {"ty"}, {"tz"}, {"rz"}, {"ry"}, {"rx"}, {"l"}, {""}};

} // namespace

KOzaFileAcclaimAsf::KOzaFileAcclaimAsf(bool messages)
    : KTextFile("ASF", " \t,()\r\n", "#", false, messages) {}

// Sections.

bool KOzaFileAcclaimAsf::Read(KOzaAsfScene* scene, bool removeDummies) {
    mScene = scene;
    mBones.Clear();
    bool isRead = FirstLine();
    while (isRead && !IsAtEnd())
        isRead = ReadSection(Handle(mMain));

    // Units are converted before the positions are set up, and dummies go last. Without a root
    // nothing is done here, and the result is false.
    if (isRead && scene->GetRoot()) {
        ConvertUnits();
        isRead = scene->SetupPosition();
        if (isRead && removeDummies)
            scene->RemoveDummy();
    }
    mScene = nullptr;
    return isRead && scene->GetRoot();
}

bool KOzaFileAcclaimAsf::ReadSection(int section) {
    switch (section) {
    case eVersion:
        return ReadVersion();
    case eName:
        return ReadName();
    case eUnits:
        return ReadUnits();
    case eDocumentation:
        return SkipSection();
    case eRoot:
        return ReadRoot();
    case eBoneData:
        return ReadBoneData();
    case eHierarchy:
        return ReadHierarchy();
    case eSkin:
        break;
    default:
        Warning("Ignoring unknown keyword (:%s)\n", GetRestOfLine());
    }
    // The result of SkipSection is false at the end of the file, but a skin or an unknown section
    // may be the last one.
    SkipSection();
    return true;
}

bool KOzaFileAcclaimAsf::NextLineOfSection() { return NextLine() && Check(mMain) < 0; }

bool KOzaFileAcclaimAsf::SkipSection() {
    while (NextLineOfSection())
        ;
    // A file that ends in a skipped documentation or version is refused. Names, units, root and
    // bones follow the same rule; the hierarchy may come last.
    return !IsAtEnd();
}

bool KOzaFileAcclaimAsf::ReadVersion() {
    double version;
    // A wrong version only brings a warning: 1.10 gives 110 and passes, 1.2 gives 120 and is read
    // as if it were 1.10.
    if (!GetDouble(version, 1.0))
        Warning("Can't read file format version (%s), trying version 1.10\n", GetRestOfLine());
    else if (!(version * 100 >= 110 && version * 100 < 111))
        Warning("Bad File format version (%f), trying 1.10\n", version);
    return SkipSection();
}

bool KOzaFileAcclaimAsf::ReadName() {
    if (!GetString(mScene->mName)) {
        mScene->mName = "Untitled";
        Warning("Can't read skeleton name, using \"%s\"\n", mScene->GetName());
    }
    // Some files have the units right here.
    return ReadUnits();
}

bool KOzaFileAcclaimAsf::ReadUnits() {
    double mass = 1.0;
    while (NextLineOfSection()) {
        switch (Handle(mUnits)) {
        case eMass:
            if (!GetDouble(mass, 1.0))
                Warning("Can't read mass unit, using %f\n", mass);
            break;
        case eLength:
            if (!GetDouble(mScene->mLengthUnit, 1.0))
                Warning("Can't read length unit, using %f\n", mScene->mLengthUnit);
            break;
        // Only the factor is set here; the angles are converted after the last section. Radians
        // give about 57.2958, and an unknown unit leaves the factor as it was.
        case eAngle: {
            const int unit = Handle(mAngle);
            if (unit >= 0)
                mScene->mAngleFactor = unit == eRadians ? kRadiansToDegrees : 1.0;
            else
                Warning("Unknown angle unit, using default (deg)\n");
            break;
        }
        default:
            Warning("Unknown unit token\n");
        }
    }
    return !IsAtEnd();
}

bool KOzaFileAcclaimAsf::ReadRoot() {
    KOzaAsfNode& root = mScene->CreateRoot();
    // The table starts anew, so the hierarchy can only name this root and the bones read after it.
    mBones.Clear();
    mBones.Add(root.mName, &root);
    while (NextLineOfSection()) {
        switch (Handle(mRoot)) {
        case eRootAxis:
            if (!ReadAxisOrder(root))
                return false;
            break;
        case eRootOrder:
            if (!ReadDofs(root))
                return false;
            break;
        case ePosition:
            if (!ReadUsableNumbers(*this, &root.mPosition[0], 3))
                Warning("Can't read position, using 0.0 0.0 0.0\n");
            break;
        case eOrientation:
            if (!ReadUsableNumbers(*this, &root.mAxis[0], 3))
                Warning("Can't read orientation, using 0.0 0.0 0.0\n");
            break;
        default:
            Warning("Unknown %s token (%s)\n", ":root", GetRestOfLine());
        }
    }
    return !IsAtEnd();
}

bool KOzaFileAcclaimAsf::ReadAxisOrder(KOzaAsfNode& bone) {
    const int order = Handle(mAxis);
    if (order < 0)
        return !Error("Unknown rotation order\n");
    bone.mAxisOrder = kAxisOrders[order];
    return true;
}

bool KOzaFileAcclaimAsf::ReadDofs(KOzaAsfNode& bone) {
    // A second line replaces the first. The list ends at the first word that is no degree of
    // freedom.
    bone.mDofCount = 0;
    for (int dof; (dof = Handle(mDof)) >= 0;) {
        // "l" is the entry behind the real ones, so it is warned about and not stored. The next
        // test keeps mDofs from getting more than eDofCount entries.
        if (dof == KOzaAsfNode::eDofCount)
            Warning("Unknown degree of freedom (%s)\n", GetRestOfLine());
        else if (bone.mDofCount == KOzaAsfNode::eDofCount)
            return false;
        else
            bone.mDofs[bone.mDofCount++] = dof;
    }
    return true;
}

// Bones.

bool KOzaFileAcclaimAsf::ReadBoneData() {
    if (!mScene->GetRoot())
        return false;
    for (bool isInSection = NextLineOfSection(); isInSection;) {
        const int group = Handle(mGroup);
        if (group == eBegin) {
            if (!ReadBone())
                return false;
            // ReadBone stops at "end", or at the "begin" of the next bone, without using it up.
            // The same line is therefore looked at again, and a bone whose "end" is missing is
            // still read.
            continue;
        }
        if (group != eEnd)
            Warning("Begin/End keyword expected\n");
        isInSection = NextLineOfSection();
    }
    return !IsAtEnd();
}

/// Up to the line that ends it, or begins the next one.
bool KOzaFileAcclaimAsf::ReadBone() {
    KOzaAsfNode& bone = mScene->CreateNode("", *mScene->GetRoot());
    // mBoneData is shared by all bones. Its hit counts must start anew for each one, or the name
    // of an earlier bone would hide that this one has none.
    InitTokens(mBoneData);
    while (NextLine()) {
        if (Check(mGroup) < 0) {
            if (!ReadBoneValue(Handle(mBoneData), bone))
                return false;
            continue;
        }
        for (const auto& [value, message] :
             {std::pair(eBoneName, "Bone has no name\n"), std::pair(eDirection, "Bone has no direction\n"),
              std::pair(eBoneLength, "Bone has no length\n")})
            if (mBoneData[value].mHitCount == 0)
                return !Error("%s", message);
        mBones.Add(bone.mName, &bone);
        return true;
    }
    return false;
}

// False refuses the whole file. The id and the masses are not kept, so a bad one only brings a
// warning.
bool KOzaFileAcclaimAsf::ReadBoneValue(int keyword, KOzaAsfNode& bone) {
    int id;
    double mass;
    switch (keyword) {
    case eId:
        if (!GetInteger(id))
            Warning("Can't read bone id value\n");
        return true;
    case eBoneName:
        if (!GetString(bone.mName))
            return !Error("Can't read bone name\n");
        // ReadFamily takes this name for the root itself, so a bone that had it could never be a
        // parent.
        return bone.mName != mScene->GetRoot()->mName || !Error("Forbidden bone name\n");
    case eDirection:
        if (!ReadUsableNumbers(*this, &bone.mDirection[0], 3))
            return !Error("Can't read bone direction\n");
        bone.mDirection.Normalize();
        return true;
    case eBoneLength:
        return ReadUsableNumbers(*this, &bone.mLength, 1) || !Error("Can't read bone length\n");
    case eAxis:
        if (!ReadUsableNumbers(*this, &bone.mAxis[0], 3))
            return !Error("Can't read bone local coordinate system\n");
        return ReadAxisOrder(bone);
    case eDof:
        return ReadDofs(bone);
    case eLimits:
        return ReadLimits(bone) || !Error("Can't read dof limits\n");
    case eBodyMass:
        if (!GetDouble(mass, 1.0))
            Warning("Can't read bodymass value\n");
        return true;
    case eCofMass:
        if (!GetDouble(mass, 1.0))
            Warning("Can't read cofmass value\n");
        return true;
    default:
        Warning("Unknown bonedata token\n");
        return true;
    }
}

/// Nobody uses the limits. They may go on in the next lines.
bool KOzaFileAcclaimAsf::ReadLimits(const KOzaAsfNode& bone) {
    double limits[2];
    // There is one pair for each degree of freedom, so the dof line has to come before the limits.
    // Of three pairs, one may stand on this line and two on lines of their own.
    for (int i = 0; i < bone.mDofCount; ++i)
        if (!GetPair(limits, 1.0) && !(NextLine() && GetPair(limits, 1.0)))
            return false;
    return true;
}

// The hierarchy.

bool KOzaFileAcclaimAsf::ReadHierarchy() {
    if (!mScene->GetRoot())
        return false;
    while (NextLineOfSection())
        if (!ReadFamily())
            return false;
    return true;
}

/// A line with a bone and those that hang on it, or one that only holds the word "begin" or "end".
bool KOzaFileAcclaimAsf::ReadFamily() {
    KString parentName;
    if (!GetString(parentName)) {
        Warning("Can't read parent bone name\n");
        return true;
    }
    char next;
    // A bone may be called "begin" as long as children follow it on the line.
    const bool isAlone = !PeakChar(next);
    if (isAlone && (parentName.CompareNoCase("begin") == 0 || parentName.CompareNoCase("end") == 0))
        return true;
    // All bones hang on the root at first.
    if (parentName == mScene->GetRoot()->mName)
        return true;

    KOzaAsfNode* parent = mBones.Find(parentName);
    if (!parent)
        return !Error("Unknown parent bone name (%s)\n", parentName.ToChars());
    for (KString name; GetString(name);) {
        KOzaAsfNode* child = mBones.Find(name);
        if (!child)
            return !Error("Unknown child bone name (%s)\n", name.ToChars());
        // "lfemur ltibia" takes ltibia from the root and hangs it on lfemur.
        mScene->MoveNode(*child, *parent);
    }
    return true;
}

void KOzaFileAcclaimAsf::ConvertUnits() {
    const auto convert = [](double& value, double factor) {
        // The product is tested, not the value alone, as the factor can take a number out of
        // range.
        value = IsKeyValue(value * factor) ? value * factor : 0.0;
    };
    // Must run once for a file, or the factors would apply twice. Directions have no unit and stay
    // as they are.
    for (int i = 0; i < mScene->GetCount(); ++i) {
        KOzaAsfNode& bone = mScene->GetNode(i);
        convert(bone.mLength, mScene->GetLengthFactor());
        for (int axis = 0; axis < 3; ++axis) {
            convert(bone.mPosition[axis], mScene->GetLengthFactor());
            convert(bone.mAxis[axis], mScene->mAngleFactor);
        }
    }
}

// Writing.

void KOzaFileAcclaimAsf::Write(KOzaAsfScene* scene) {
    mScene = scene;
    Print(0, "%s 1.10\n", ":version");
    Print(0, "%s %s\n", ":name", scene->GetName());
    Print(0, "%s\n", ":units");
    Print(1, "%s %g\n", "mass", 1.0);
    Print(1, "%s %g\n", "length", scene->mLengthUnit);
    // Angles are written in degrees whatever the file had, as ConvertUnits brings them into that
    // unit.
    Print(1, "%s %s\n", "angle", "deg");
    Print(0, "%s\n", ":documentation");
    Print(1, "%s\n", "ASF file generated by Quorbel");
    WriteRoot();

    Print(0, "%s\n", ":bonedata");
    // Node 0 is the root, which WriteRoot has printed.
    for (int i = 1; i < scene->GetCount(); ++i)
        WriteBone(scene->GetNode(i));

    Print(0, "%s\n", ":hierarchy");
    Print(1, "%s\n", "begin");
    // The root gets its line too, though ReadFamily passes over it because new bones hang on the
    // root anyway.
    for (int i = 0; i < scene->GetCount(); ++i)
        WriteFamily(scene->GetNode(i));
    Print(1, "%s\n", "end");
    mScene = nullptr;
}

/// Where the figure stands, only its motion tells.
void KOzaFileAcclaimAsf::WriteRoot() {
    Print(0, "%s\n", ":root");
    Print(1, "%s %s\n", "axis", "xyz");
    Print(1, "%s ", "order");
    WriteDofs(*mScene->GetRoot());
    Print(1, "%s %g %g %g\n", "position", 0.0, 0.0, 0.0);
    Print(1, "%s %g %g %g\n", "orientation", 0.0, 0.0, 0.0);
}

void KOzaFileAcclaimAsf::WriteBone(const KOzaAsfNode& bone) {
    Print(1, "%s\n", "begin");
    Print(2, "%s %d\n", "id", bone.mIndex);
    Print(2, "%s %s\n", "name", bone.mName.ToChars());
    Print(2, "%s %g %g %g\n", "direction", bone.mDirection[0], bone.mDirection[1], bone.mDirection[2]);
    // Undoes the factor of ConvertUnits, so that the length fits the unit that Write has printed.
    // The angles below need no such step.
    Print(2, "%s %g\n", "length", bone.mLength / mScene->GetLengthFactor());
    Print(2, "%s %g %g %g %s\n", "axis", bone.mAxis[0], bone.mAxis[1], bone.mAxis[2], "xyz");
    if (bone.mDofCount > 0) {
        Print(2, "%s", "dof");
        WriteDofs(bone);
    }
    Print(1, "%s\n", "end");
}

// mDofs holds indexes into mDof, so the names are the ones that ReadDofs knows. The blank before
// each name also separates the first one from the keyword.
void KOzaFileAcclaimAsf::WriteDofs(const KOzaAsfNode& bone) {
    for (int i = 0; i < bone.mDofCount; ++i)
        Print(0, " %s", mDof[bone.mDofs[i]].mName);
    Print(0, "\n");
}

void KOzaFileAcclaimAsf::WriteFamily(const KOzaAsfNode& bone) {
    // A bone without children has no line of its own and appears only behind its parent.
    if (bone.mChildren.empty())
        return;
    Print(2, "%s", bone.mName.ToChars());
    for (const KOzaAsfNode* child : bone.mChildren)
        Print(0, " %s", child->mName.ToChars());
    Print(0, "\n");
}

} // namespace ozaplugins_200602
