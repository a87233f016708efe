#pragma once

#include "kbaselib/kgematrix.h"
#include "kbaselib/knamemap.h"
#include "kbaselib/ksdkvector.h"
#include "kbaselib/ktextfile.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/nodes/kozanode.h"

namespace ozaplugins_200602 {

/// A bone of an HTR file, in centimetres. Its base position is that in which its frames are told.
struct KOzaHtrSegment {
    KString Name;
    KString ParentName;
    /// By its index; -1 for the root.
    int Parent = -1;
    /// Seen from the parent.
    KgeAMatrix Base;
    double BoneLength = 0.0;
};

/// An HTR file: a skeleton, then all frames of one segment after the other.
class KOzaFileMotionAnalysisHtr : public ozaplugins_200602_KBaselib::KTextFile {
public:
    explicit KOzaFileMotionAnalysisHtr(bool messages = false);

    // Reading. These answer false for a file that has another form.

    /// Fills in the rate and the number of frames.
    bool ReadOptions(KStreamOptionsMotion* options);
    /// All before the first frame.
    bool ReadMain();
    /// Parents first.
    const KSdkVector<KOzaHtrSegment>& GetSegments() const { return mSegments; }
    int GetFrameCount() const { return mFrameCount; }
    /// The axis along which bones lie in their segments.
    const KOzaVector4& GetBoneAxis() const { return mBoneAxis; }

    /// The index of the segment whose frames follow; -1 for one that does not exist.
    int ReadSegmentName();
    /// Its next frame, seen from the parent. What no curve can hold stays as it was in the values, which are
    /// those of the file.
    bool ReadFrame(const KOzaHtrSegment& segment, double (&values)[6], KgeAMatrix& local);
    bool SkipFrame() { return NextLine(); }

    // Printing, in the order of the file: places in millimetres, angles about X, Y and Z.

    void PrintHeader(int segmentCount, int frameCount, int frameRate);
    void PrintHierarchyHeader();
    /// Null stands for the world.
    void PrintHierarchy(const char* name, const char* parentName);
    void PrintBasePositionHeader();
    void PrintBasePosition(const char* name, const double* T, const double* R, double boneLength);
    void PrintAnimationHeader(const char* name);
    void PrintAnimation(int frame, const float* T, const float* R);
    void PrintFooter();

private:
    bool ReadHeader();
    bool ReadHeaderValue(int keyword);
    bool ReadSegments();
    bool ReadBasePosition();
    bool SortSegments();
    double GetLengthFactor() const { return mUnitLength / mScaleFactor; }
    void SetRotation(KgeAMatrix& matrix, const double* angles) const;

    int mSegmentCount = 0;
    int mFrameCount = 0;
    double mFrameRate = 60.0;
    int mRotationOrder = 0;
    double mUnitLength = 0.1;
    double mAngleFactor = 1.0;
    double mScaleFactor = 1.0;
    KOzaVector4 mBoneAxis{1, 0, 0, 0};
    KSdkVector<KOzaHtrSegment> mSegments;
    ozaplugins_200602_KBaselib::KNameMap<KOzaHtrSegment> mSegmentsByName{true};
};

} // namespace ozaplugins_200602
