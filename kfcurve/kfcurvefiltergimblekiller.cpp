#include "kfcurve/kfcurvefiltergimblekiller.h"

#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvelayeralgebra.h"
#include "kfcurve/kfcurverotationkeys.h"

#include <algorithm>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KFCurveFilterGimbleKiller, KFCurveFilter)

namespace {

enum EError { eNotThreeCurves = 2, eNotRotation = 3 };

const char* const kErrors[] = {"No key", "Left unchanged", "Not 3 curve", "Not rotation node"};

/// Next to where two axes fall together, angles tell a rotation only roughly. So each pose has both.
struct Pose {
    KgeRVector Angles;
    KgeRMatrix Rotation;
    double Seconds;
};

Pose GetPose(const KFCurveRotationKeys& keys, int key, const KKVRotationOrder& order) {
    Pose pose{keys.GetCurves().GetAngles(key), {}, keys.GetTime(key).GetSecondDouble()};
    order.V2M(pose.Rotation, pose.Angles);
    return pose;
}

/// Keys that are closer in seconds are never divided: they make up a step.
constexpr double kShortestTime = 1.0 / 1200.0;

/// Whether interpolating the angles from one pose to another is as good as turning the shortest way.
bool IsSmallStep(const Pose& from, const Pose& to) {
    constexpr double smallSquareAngle = 75.0;
    double squareAngle = 0.0;
    for (int axis = 0; axis < 3; ++axis)
        squareAngle += (to.Angles[axis] - from.Angles[axis]) * (to.Angles[axis] - from.Angles[axis]);
    return squareAngle < smallSquareAngle || to.Seconds - from.Seconds < kShortestTime;
}

/// The pose furthest along the shortest way to another one, of those at a half, a quarter and so on, that is
/// a small step away.
Pose FindStepTowards(const Pose& from, const Pose& to, int rotationOrder) {
    const KKVRotationOrder order(rotationOrder);
    KgeRMatrix turn;
    KgeQuaternion wholeTurn;
    KmRtoQ(wholeTurn, KmRiR(turn, from.Rotation, to.Rotation));

    for (double part = 0.5;; part /= 2.0) {
        KgeQuaternion partOfTurn;
        for (int i = 0; i < 4; ++i)
            partOfTurn[i] = part * wholeTurn[i];
        partOfTurn.w += 1.0 - part;

        Pose pose;
        order.M2V(pose.Angles, KmRR(pose.Rotation, from.Rotation, KmQtoR(turn, partOfTurn)));
        GetContinuousAngles(pose.Angles, pose.Angles, from.Angles, rotationOrder);
        pose.Seconds = (1.0 - part) * from.Seconds + part * to.Seconds;
        if (IsSmallStep(from, pose))
            return pose;
    }
}

/// The step that leads from a key to the next one, if no other angle moves meanwhile; else null.
const KFCurveKey* FindStep(const KFCurveRotationCurves& curves, int key) {
    const KFCurveKey* step = nullptr;
    for (const KFCurve* curve : curves.Curves) {
        if (curve->KeyGetInterpolation(key) == kCurveConstant)
            step = curve->KeyGetPtr(key);
        else if (curve->KeyGetValue(key) != curve->KeyGetValue(key + 1))
            return nullptr;
    }
    return step;
}

/// Has all angles step from their last key to the next one.
void StepFromLastKey(const KFCurveRotationKeys& keys, unsigned constantMode) {
    const int last = keys.GetCount() - 1;
    for (KFCurve* curve : keys.GetCurves().Curves) {
        curve->KeySetInterpolation(last, kCurveConstant);
        curve->KeySetConstantMode(last, constantMode);
    }
}

/// Adds the keys of a rotation, from one on, made continuous.
void AppendContinuous(KFCurveRotationKeys& result, const KFCurveRotationKeys& source, int first,
                      int rotationOrder) {
    // The first key stays, and is the first to be followed.
    const int firstUsable = source.GetCurves().FindUsable(first);
    for (int key = first; key <= firstUsable && key < source.GetCount(); ++key)
        result.Append(source, key);
    if (firstUsable >= source.GetCount())
        return;

    const KKVRotationOrder order(rotationOrder);
    Pose last = GetPose(source, firstUsable, order);
    for (int key = firstUsable + 1; key < source.GetCount(); ++key) {
        Pose next = GetPose(source, key, order);
        if (!source.GetCurves().IsUsable(key)) {
            result.Append(source, key);
            last.Seconds = next.Seconds;
            continue;
        }
        const KFCurveKey* step = FindStep(source.GetCurves(), key - 1);
        if (step)
            StepFromLastKey(result, step->GetConstantMode());
        for (;;) {
            GetContinuousAngles(next.Angles, next.Angles, last.Angles, rotationOrder);
            if (step || IsSmallStep(last, next))
                break;
            last = FindStepTowards(last, next, rotationOrder);
            KTime time;
            time.SetSecondDouble(last.Seconds);
            result.Append(time, last.Angles);
        }
        result.Append(source.GetTime(key), next.Angles);
        last = next;
    }
}

/// Makes the segments beside steps straight: smooth ones would follow the slope of the step, and swing.
void StraightenBesideSteps(const KFCurveRotationKeys& keys) {
    for (int key = 1; key < keys.GetCount(); ++key) {
        const bool isStep = keys.GetCurves().Curves[0]->KeyGetInterpolation(key - 1) == kCurveConstant ||
                            GetSecondsBetween(keys.GetTime(key - 1), keys.GetTime(key)) < kShortestTime;
        if (!isStep)
            continue;
        for (KFCurve* curve : keys.GetCurves().Curves)
            for (int beside = std::max(key - 2, 0); beside <= key; ++beside)
                if (curve->KeyGetInterpolation(beside) == kCurveCubic)
                    curve->KeySetInterpolation(beside, kCurveLinear);
    }
}

} // namespace

KFCurveFilterGimbleKiller::KFCurveFilterGimbleKiller()
    : KFCurveFilter("Gimble Killer", kErrors, std::size(kErrors)) {}

void KFCurveFilterGimbleKiller::Reset() {
    mApplyKeySyncFilter = true;
    KFCurveFilter::Reset();
}

bool KFCurveFilterGimbleKiller::Apply(KFCurve&) { return Fail(eNotThreeCurves); }

bool KFCurveFilterGimbleKiller::Apply(KFCurve** curves, int count) {
    if (count != 3)
        return Fail(eNotThreeCurves, "Need 3 KFCurve to apply a gimble killer filter.");
    return HasMemoryFor(0) && Apply(*KFCurveRotationNode(curves), true);
}

bool KFCurveFilterGimbleKiller::Apply(KFCurveNode& node, bool) {
    if (node.GetCount() != 3)
        return Fail(eNotThreeCurves, "Gimble Killer. ioCurveNode does not have 3 childs.");
    if (node.GetLayerType() != KFCL_EULER_XYZ)
        return Fail(eNotRotation, "Gimble Killer. Not a Rotation node!");
    const KFCurveRotationCurves curves(node);
    if (!curves)
        return Fail(eNotThreeCurves);
    if (curves.Curves[0]->KeyGetCount() == 0)
        return Fail(eNoKey);

    if (!HasMemoryFor(curves.CountKeys() * 3))
        return false;
    KFCurveRotationKeys source(curves), result(curves);
    if (!source.CopyFrom(curves, mApplyKeySyncFilter))
        return Fail(eLeftUnchanged);
    if (mApplyKeySyncFilter)
        curves.JoinCloseKeys();
    AppendContinuous(result, source, GetStartKey(*source.GetCurves().Curves[0]), node.GetRotationOrder());
    StraightenBesideSteps(result);
    result.ReplaceKeysOf(node, GetStartTime(), GetStopTime());
    return true;
}

} // namespace ozaplugins_200602_KFCurve
