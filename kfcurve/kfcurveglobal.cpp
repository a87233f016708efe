#include "kfcurve/kfcurveglobal.h"

namespace ozaplugins_200602_KFCurve {

// A setting's type, the name in its getter and setter, its variable and its value at first.
#define SETTING(type, name, variable, value)                                                                 \
    static constinit type variable{value};                                                                   \
    type KFCURVE_Get##name() { return variable; }                                                            \
    void KFCURVE_Set##name(type newValue) { variable = newValue; }

// clang-format off
SETTING(KTime, PlotPeriod, gPlotPeriod, KTime::kTicksPerSecond / 30)
SETTING(bool, PlotOnFrame, gPlotOnFrame, true)
SETTING(bool, PlotTranslationOnRootOnly, gPlotTranslationOnRootOnly, false)
SETTING(bool, PreciseTimeDiscontinuities, gPreciseTimeDiscontinuities, false)

SETTING(int, RotationFilterToApply, gRotationFilterToApply, kRotationFilterUnroll)
SETTING(double, RotationFilterUnrollQuality, gRotationFilterUnrollQuality, 0.25)
SETTING(bool, RotationFilterUnrollTestForPath, gRotationFilterUnrollTestForPath, false)
SETTING(double, ButterworthFilterInternalRate, gButterworthFilterInternalRate, 240.0)

SETTING(bool, UseConstantKeyReducer, gUseConstantKeyReducer, true)
SETTING(bool, UseConstantKeyReducerOnDevices, gUseConstantKeyReducerOnDevices, true)
SETTING(bool, ConstantKeyReducerKeepOneKey, gConstantKeyReducerKeepOneKey, true)
SETTING(double, UseConstantKeyReducerTranslationThreshold, gConstantKeyReducerTranslationThreshold, 5e-13)
SETTING(double, UseConstantKeyReducerRotationThreshold, gConstantKeyReducerRotationThreshold, 0.0005)
SETTING(double, UseConstantKeyReducerScalingThreshold, gConstantKeyReducerScalingThreshold, 5e-13)
SETTING(double, UseConstantKeyReducerDefaultThreshold, gConstantKeyReducerDefaultThreshold, 5e-13)
// clang-format on

#undef SETTING

} // namespace ozaplugins_200602_KFCurve
