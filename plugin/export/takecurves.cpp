/*
 * Makes the export take current, creating it only if the object has none, and turns animation into
 * sampled keys: GetSampleTimes chooses the times, and SampleCurve writes a value at each.
 */
#include "plugin/export/takecurves.h"

#include "kfcurve/kfcurvedistances.h"
#include "plugin/ozatavouserparams.h"

#include <algorithm>

using namespace ozaplugins_200602;

KOzaTakeNode* EnsureExportTake(KOzaTakeNodeContainer& object) {
    if (!object.FindTakeNode(kExportTakeName))
        object.CreateTakeNode(kExportTakeName);
    if (KString(object.GetCurrentTakeNodeName()) != kExportTakeName)
        object.SetCurrentTakeNode(kExportTakeName);
    return object.GetCurrentTakeNode();
}

KTimeList GetSampleTimes(KTime start, KTime stop, const KTimeList& keyTimes) {
    using namespace ozaplugins_200602_KFCurve;

    if (stop < start)
        return {};
    const KTime period = OzaTavoUserParams::UserParamsRef()->SamplingPeriod(false);
    // Moving the end by a period less one tick lets the samples reach the stop: with start 0, stop
    // 10 and period 4 the end is 13, which takes in 12, while 10 would leave 8 as the last.
    const int count = GetSampleCount(start, AddSaturated(stop, period - KTime(1)), period);
    if (count == 0)
        return keyTimes;

    KTimeList times;
    for (int i = 0; i < count && (times.empty() || times.back() < stop); ++i) {
        const KTime time = start + period * i;
        const auto key = std::ranges::lower_bound(keyTimes, time);
        times.push_back(key != keyTimes.end() ? GetSampleTime(time, *key, period) : time);
    }
    return times;
}

void SampleCurve(KFCurve& curve, const KTimeList& times, const std::function<double(KTime)>& getValue) {
    curve.KeyModifyBegin();
    curve.KeyClear();
    curve.ResizeKeyBuffer(int(times.size()));
    // Keys are appended in the order given, so nothing here would sort times that don't rise.
    for (const KTime time : times)
        curve.KeyAppendFast(time, float(getValue(time)));
    curve.KeyModifyEnd();
}
