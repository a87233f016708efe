#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/ksdkvector.h"
#include "kbaselib/ktime.h"
#include "kbaselib/kvector.h"
#include "kobject/kinterface.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KArrayTemplate;
using ozaplugins_200602_KBaselib::KString;
using ozaplugins_200602_KBaselib::KTime;

/// A file with the places of markers, frame by frame, in one format.
///
/// A sample is the place of a marker in centimetres; its fourth component tells whether the marker was hidden
/// (1) or seen (0). What the operations have in common in a direction stands in the order in which they are
/// called. Those that answer false found no valid content.
class IOzaFileMotionBase : public ozaplugins_200602_KBaselib::IKObject {
public:
    /// A mode of the C library.
    virtual bool Open(const char* fileName, const char* mode) = 0;
    /// Whether it was open and everything written has reached it.
    virtual bool Close() = 0;

    // Reading.

    /// Begins at the start of the file, also when it was read before. Coordinates are multiplied by the scale
    /// factor.
    virtual bool ReadHeader(int& markerCount, KTime& start, int& frameCount, double& frameRate,
                            double& scaleFactor) = 0;
    /// Fills the names, as many as there are markers. With actorPrefix, those that say so keep the name of
    /// their actor.
    virtual bool ReadAnimationHeader(KSdkVector<KString>& names, bool actorPrefix) = 0;
    /// Adds the samples of the next frame to an empty array, perhaps more or less than there are names. Time
    /// and counter move on by a frame, or become what the file says.
    virtual bool ReadAnimationFrame(KArrayTemplate<KOzaVector4>& samples, int markerCount, KTime& time,
                                    int& counter, KTime period, bool isZeroOccluded) = 0;
    virtual bool ReadFooter() = 0;

    // Writing. Whether it succeeded, closing tells.

    virtual void PrintHeader(int markerCount, KTime start, int frameCount, double frameRate,
                             double scaleFactor) = 0;
    virtual void PrintAnimationHeader(const KSdkVector<KString>& names) = 0;
    /// The first frame has the index 1.
    virtual void PrintAnimationFrame(const KOzaVector4* samples, int count, KTime time, int index) = 0;
    virtual void PrintFooter() = 0;

protected:
    ~IOzaFileMotionBase() = default;
};

} // namespace ozaplugins_200602
