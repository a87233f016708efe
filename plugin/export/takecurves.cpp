#include "plugin/export/takecurves.h"

#include "kfcurve/kfcurvedistances.h"
#include "plugin/ozatavouserparams.h"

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
    const int count = GetSampleCount(start, AddSaturated(stop, period - KTime(1)), period);
    if (count == 0)
        return keyTimes;

    KTimeList times(std::size_t(count), start);
    for (int i = 1; i < count; ++i)
        times[std::size_t(i)] = start + period * i;
    return times;
}

void SampleCurve(KFCurve& curve, const KTimeList& times, const std::function<double(KTime)>& getValue) {
    curve.KeyModifyBegin();
    curve.KeyClear();
    curve.ResizeKeyBuffer(int(times.size()));
    for (const KTime time : times)
        curve.KeyAppendFast(time, float(getValue(time)));
    curve.KeyModifyEnd();
}
