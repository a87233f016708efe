#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/ktime.h"

/// The settings by which importers and plotting code bake animation into keys and clean it afterwards.
///
/// They hold for the whole process, from its start until they are changed, and are saved nowhere. Any value
/// is stored as it is given.
namespace ozaplugins_200602_KFCurve {

class KFCurveNode;

// Plotting: one key a period, 1/30 second at first.

KTime KFCURVE_GetPlotPeriod();
void KFCURVE_SetPlotPeriod(KTime period);
bool KFCURVE_GetPlotOnFrame();
void KFCURVE_SetPlotOnFrame(bool plotOnFrame);
bool KFCURVE_GetPlotTranslationOnRootOnly();
void KFCURVE_SetPlotTranslationOnRootOnly(bool rootOnly);
bool KFCURVE_GetPreciseTimeDiscontinuities();
void KFCURVE_SetPreciseTimeDiscontinuities(bool precise);

// Rotation filters.

inline constexpr int kRotationFilterNone = 0;
inline constexpr int kRotationFilterGimbleKiller = 1;
inline constexpr int kRotationFilterUnroll = 2;

/// The filter that cleans rotation curves, the unroll filter at first. Any other number means none.
int KFCURVE_GetRotationFilterToApply();
void KFCURVE_SetRotationFilterToApply(int filter);

/// Runs that filter on a node and what is below it, between two times.
void KFCURVE_ApplyRotationFilter(KFCurveNode* node, KTime start, KTime stop);

/// The unroll filter reads these when it is made or reset.
double KFCURVE_GetRotationFilterUnrollQuality();
void KFCURVE_SetRotationFilterUnrollQuality(double quality);
bool KFCURVE_GetRotationFilterUnrollTestForPath();
void KFCURVE_SetRotationFilterUnrollTestForPath(bool testForPath);

double KFCURVE_GetButterworthFilterInternalRate();
void KFCURVE_SetButterworthFilterInternalRate(double rate);

// The constant key reducer: whether to run it, and the changes of value that it takes for none.

bool KFCURVE_GetUseConstantKeyReducer();
void KFCURVE_SetUseConstantKeyReducer(bool use);
bool KFCURVE_GetUseConstantKeyReducerOnDevices();
void KFCURVE_SetUseConstantKeyReducerOnDevices(bool use);
bool KFCURVE_GetConstantKeyReducerKeepOneKey();
void KFCURVE_SetConstantKeyReducerKeepOneKey(bool keep);

double KFCURVE_GetUseConstantKeyReducerTranslationThreshold();
void KFCURVE_SetUseConstantKeyReducerTranslationThreshold(double threshold);
double KFCURVE_GetUseConstantKeyReducerRotationThreshold();
void KFCURVE_SetUseConstantKeyReducerRotationThreshold(double threshold);
double KFCURVE_GetUseConstantKeyReducerScalingThreshold();
void KFCURVE_SetUseConstantKeyReducerScalingThreshold(double threshold);
double KFCURVE_GetUseConstantKeyReducerDefaultThreshold();
void KFCURVE_SetUseConstantKeyReducerDefaultThreshold(double threshold);

} // namespace ozaplugins_200602_KFCurve
