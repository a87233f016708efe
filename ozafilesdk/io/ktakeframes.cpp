/*
 * Settles a frame rate as a time mode where one matches, and works out how long a frame lasts.
 */
#include "ozafilesdk/io/ktakeframes.h"

namespace ozaplugins_200602 {

void KTakeFrames::SetTimeMode(KTime::ETimeMode mode, double rate) {
    if (mode == KTime::eModeGlobal && rate != 0.0) {
        mTimeMode = KTime::ConvertFrameRateToTimeMode(rate, 0.001);
        mFrameRate = rate;
        return;
    }
    mTimeMode = mode == KTime::eModeGlobal ? KTime::GetGlobalTimeMode() : mode;
    mFrameRate = KTime::GetFrameRate(mTimeMode);
}

KTime KTakeFrames::GetFramePeriod() const {
    KTime period;
    // A rate without a mode, say 12.5, gives 1 / 12.5 = 0.08 seconds.
    if (mTimeMode != KTime::eModeGlobal)
        period.SetTime(0, 0, 0, 1, 0, mTimeMode);
    else
        period.SetSecondDouble(1.0 / mFrameRate);
    return period;
}

} // namespace ozaplugins_200602
