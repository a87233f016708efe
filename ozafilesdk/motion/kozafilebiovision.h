#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/ktextfile.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"

namespace ozaplugins_200602 {

/// A joint of a BVH file, or the end of its last bones.
struct KBVHJoint {
    /// What a number of a frame line stands for, as the files have it.
    enum EChannel : int {
        eXPosition,
        eYPosition,
        eZPosition,
        eXRotation,
        eYRotation,
        eZRotation,
        eChannelCount
    };

    bool HasPosition() const;
    bool HasRotation() const;

    ozaplugins_200602_KBaselib::KString Name;
    /// By its index; -1 for the root.
    int Parent = -1;
    int ChildCount = 0;
    int LastChild = -1;
    bool IsEndSite = false;
    KOzaVector4 Offset;
    int ChannelCount = 0;
    int Channels[eChannelCount] = {};
};

/// Tells whether the positions of joints below the root replace their offsets, as in most files, or are added
/// to them. These are 0 at rest, so the ones of the first frame, all together, lie nearer to 0.
class KBVHPositionForm {
public:
    void Add(double position, double offset) {
        mToZero += position * position;
        mToOffsets += (position - offset) * (position - offset);
    }
    bool IsAddedToOffsets() const { return mToZero < mToOffsets; }

private:
    double mToZero = 0.0, mToOffsets = 0.0;
};

/// A BVH file: the joints of a figure, then a line with all values of each frame.
class KOzaFileBiovision : public ozaplugins_200602_KBaselib::KTextFile {
public:
    explicit KOzaFileBiovision(bool messages = false);

    // Reading. These answer false for a file that has another form.

    /// Fills in the rate and the number of frames.
    bool ReadOptions(KStreamOptionsMotion* options);
    /// The joints, and all else before the first frame.
    bool ReadMain();
    /// The values of the next frame, as many as the joints have channels. One that no curve can hold stays
    /// what it was.
    bool ReadOneFrame(double* values);

    /// Parents first, as they stand in the file.
    const KSdkVector<KBVHJoint>& GetJoints() const { return mJoints; }
    int GetChannelCount() const { return mChannelCount; }
    int GetFrameCount() const { return mFrameCount; }

    // Printing, in the order of the file.

    /// With rotationOnly, only the root moves.
    void PrintJointBegin(const char* name, bool root, const KOzaVector4& offset, int level,
                         bool rotationOnly);
    void PrintJointEndSite(const KOzaVector4& offset, int level);
    void PrintJointEnd(int level);
    void PrintMotionHeader(int frameCount, double frameTime);
    /// The angles are those about Z, X and Y. All joints of a frame stand in one line.
    void PrintMotion(bool root, const double* T, const double* angles, bool rotationOnly);
    void PrintMotionFrameEnd();

private:
    bool ReadHierarchy();
    bool ReadJoint(int parent);
    bool ReadEndSite(int parent);
    KBVHJoint& AddJoint(int parent);
    bool ReadLine(int keyword);
    bool ReadOffset(KBVHJoint& joint);
    bool ReadChannels(KBVHJoint& joint);
    bool ReadMotionHeader();
    void PrintOffset(const KOzaVector4& offset, int level);

    KSdkVector<KBVHJoint> mJoints;
    int mChannelCount = 0;
    int mFrameCount = 0;
    double mFrameTime = 0.0;
};

} // namespace ozaplugins_200602
