/*
 * Deletes and replaces spans of time in a node's curves. Replace takes one of three ways: angles
 * of the Euler type go through ReplaceAngles, quaternions through ReplaceForQuaternion, and
 * everything else goes curve by curve and then child by child. The first two treat the members
 * together, because a rotation can be written in several ways and must go on without a jump at the
 * ends of the span. What they need to know of this node is evaluated before its curves change.
 */
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvelayeralgebra.h"
#include "kfcurve/kfcurvenode.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

void KFCurveNode::Delete(KTime start, KTime stop) {
    ChangeCurves(nullptr, [&](KFCurve& curve) { curve.Delete(start, stop); });
}

// Start and stop are times of the source; offset is added to get the place in this node. With
// start 10 and offset 5, what the source has at 10 lands at 15.
void KFCurveNode::Replace(KFCurveNode* source, KTime start, KTime stop, bool exactSpan, bool fillEmpty,
                          KTime offset) {
    // Both nodes are asked, since the joint ways go on to use the members' curves without testing
    // them. A typed node that fails here is treated like any other.
    const auto haveMemberCurves = [&](int count) {
        return HasMemberCurves(count) && source->HasMemberCurves(count);
    };
    if (mLayerType == KFCL_EULER_XYZ && haveMemberCurves(3)) {
        ReplaceAngles(source, start, stop, exactSpan, fillEmpty, offset);
    } else if (mLayerType == KFCL_QUAT && haveMemberCurves(4)) {
        // Quaternions of all lengths are the same rotation, so those of length 0 ask for none.
        const auto getLength = [&](KTime time) {
            double rotation[4];
            Evaluate(rotation, AddSaturated(time, offset));
            const double length = KVNLength(rotation, 4);
            return length == 0.0 ? 1.0 : length;
        };
        ReplaceForQuaternion(source, start, stop, getLength(start), getLength(stop), exactSpan, fillEmpty,
                             offset);
    } else {
        if (mCurve && source->mCurve)
            mCurve->Replace(source->mCurve, start, stop, exactSpan, fillEmpty, offset);
        // Children are paired by place, not by name. When the counts differ, none is touched. Each
        // child picks its own way by its own layer type.
        for (int i = 0; GetCount() == source->GetCount() && i < GetCount(); ++i)
            mChildren[i]->Replace(source->mChildren[i], start, stop, exactSpan, fillEmpty, offset);
    }
}

void KFCurveNode::ReplaceForQuaternion(KFCurveNode* source, KTime start, KTime stop, double startFactor,
                                       double stopFactor, bool exactSpan, bool fillEmpty, KTime offset) {
    if (!HasMemberCurves(4) || !source->HasMemberCurves(4))
        return;
    for (int i = 0; i < 4; ++i)
        mChildren[i]->mCurve->ReplaceForQuaternion(
            source->mChildren[i]->mCurve, start, stop, static_cast<float>(startFactor),
            static_cast<float>(stopFactor), exactSpan, fillEmpty, offset);
}

void KFCurveNode::ReplaceAngles(KFCurveNode* source, KTime start, KTime stop, bool exactSpan, bool fillEmpty,
                                KTime offset) {
    // An open end is that of the source's keys.
    const KTime sourceStart = start == kMinusInfinity ? source->GetFirstKeyTime() : start;
    const KTime sourceStop = stop == kPlusInfinity ? source->GetLastKeyTime() : stop;
    // Only the evaluations use these ends. The curves still get start and stop as they came, so an
    // open end stays open for them.
    const KTime spanStart = AddSaturated(sourceStart, offset);
    double atStart[3], atStop[3], firstAdded[3], lastAdded[3];
    Evaluate(atStart, spanStart);
    Evaluate(atStop, AddSaturated(sourceStop, offset));
    source->Evaluate(firstAdded, sourceStart);
    source->Evaluate(lastAdded, sourceStop);

    // The added angles go on from those before the span, if there are any, and those after it go on from
    // them.
    const int middleAxis = GetEulerAxes(mRotationOrder)[1];
    double insideOffset[3] = {}, afterOffset[3];
    bool mirrorsInside = false;
    // When this fails, insideOffset stays 0 and the source's angles come in as they are.
    if (GetPrevKeyTime(spanStart) < spanStart) {
        mirrorsInside = GetContinuousOffset(insideOffset, firstAdded, atStart);
        for (int axis = 0; axis < 3; ++axis) {
            const bool isMirrored = mirrorsInside && axis == middleAxis;
            // The last added angle is moved just as its curve will be, because the angles behind
            // the span are fitted to it. With an insideOffset of 360, a last angle of 10 counts as
            // 370, and 20 behind the span then gets an afterOffset of 360.
            lastAdded[axis] = insideOffset[axis] + (isMirrored ? -lastAdded[axis] : lastAdded[axis]);
        }
    }
    const bool mirrorsAfter = GetContinuousOffset(afterOffset, atStop, lastAdded);

    for (int axis = 0; axis < 3; ++axis)
        mChildren[axis]->mCurve->ReplaceForEulerXYZ(
            source->mChildren[axis]->mCurve, start, stop, static_cast<float>(insideOffset[axis]),
            static_cast<float>(afterOffset[axis]), mirrorsInside && axis == middleAxis,
            mirrorsAfter && axis == middleAxis, exactSpan, fillEmpty, offset);
}

bool KFCurveNode::GetContinuousOffset(double* offset, const double* rotation, const double* reference) const {
    // Half a turn is as near on either side; rounding noise must not decide for one.
    constexpr double halfTurn = 0.5000000000000002;

    double angles[3];
    const bool isMirrored = GetContinuousAngles(angles, rotation, reference, mRotationOrder);
    if (mRotationOrder == kSphericalOrder) {
        for (int axis = 0; axis < 3; ++axis)
            offset[axis] = angles[axis] - rotation[axis];
        return false;
    }
    const int middleAxis = GetEulerAxes(mRotationOrder)[1];
    for (int axis = 0; axis < 3; ++axis) {
        const bool isMiddle = axis == middleAxis;
        // Turning the outer axes by 180 gives the same rotation if the middle angle b becomes 180
        // - b, or just -b where the first axis is repeated. So 80 in the middle may become 100.
        const double halfTurns = isMirrored && !(isMiddle && RepeatsFirstAxis(mRotationOrder)) ? 180.0 : 0.0;
        const double angle = halfTurns + (isMirrored && isMiddle ? -rotation[axis] : rotation[axis]);
        const double turns = (reference[axis] - angle) / 360.0;
        double wholeTurns = std::trunc(turns);
        // Truncation goes towards 0, so more than half a turn left over takes one more turn away
        // from 0. For a rotation of 10 and a reference of 200, turns is about 0.53 and the offset
        // 360; for 190 it is 0.5 and the offset stays 0.
        if (std::fabs(turns - wholeTurns) > halfTurn)
            wholeTurns += turns < 0.0 ? -1.0 : 1.0;
        offset[axis] = wholeTurns * 360.0 + halfTurns;
    }
    return isMirrored;
}

} // namespace ozaplugins_200602_KFCurve
