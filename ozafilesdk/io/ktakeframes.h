#pragma once

#include "kbaselib/kstring.h"
#include "kbaselib/ktime.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KString;
using ozaplugins_200602_KBaselib::KTime;

/// The take that the options of a format speak of, with the start, number and rate of its frames.
class KTakeFrames {
public:
    void SetTakeName(const KString& name) { mTakeName = name; }
    KString GetTakeName() const { return mTakeName; }

    void SetStart(KTime start) { mStart = start; }
    KTime GetStart() const { return mStart; }
    /// A negative count is 0.
    void SetFrameCount(int count) { mFrameCount = count < 0 ? 0 : count; }
    int GetFrameCount() const { return mFrameCount; }

    /// Mode 0 takes the rate, in frames per second, and the mode that has it, if any; with rate 0 it stands
    /// for the global mode. Any other mode has its own rate.
    void SetTimeMode(KTime::ETimeMode mode, double rate);
    /// 0 for a rate that is no mode's.
    KTime::ETimeMode GetTimeMode() const { return mTimeMode; }
    double GetFrameRate() const { return mFrameRate; }
    KTime GetFramePeriod() const;

private:
    KString mTakeName;
    KTime mStart;
    int mFrameCount = 0;
    KTime::ETimeMode mTimeMode = KTime::eModeGlobal;
    double mFrameRate = 0.0;
};

} // namespace ozaplugins_200602
