#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvelayeralgebra.h"
#include "kfcurve/kfcurvenode.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

namespace {

KgeQuaternion Blend(const KgeQuaternion& from, const KgeQuaternion& to, double part) {
    KgeQuaternion result;
    for (int i = 0; i < 4; ++i)
        result[i] = (1.0 - part) * from[i] + part * to[i];
    return result;
}

/// A quaternion and its negative are the same rotation; the nearer one gives the shorter way.
void TakeNearer(KgeQuaternion& rotation, const KgeQuaternion& reference) {
    if (KVNDot(rotation, reference, 4) < 0.0)
        KVNScale(rotation, rotation, -1.0, 4);
}

/// The way of a rotation from one key of its X curve to the next, as a curve of quaternions.
///
/// All rotations here are relative to that at the first key, so that the way begins at no rotation.
class RotationSegment {
public:
    RotationSegment(const KFCurveNode& node, int key)
        : mNode(node), mOrder(node.GetRotationOrder()), mKey(key) {
        double angles[3];
        node.Evaluate(angles, GetCurve(0).KeyGetTime(key));
        mOrder.V2M(mStart, angles);
    }

    /// The angles at a part of the segment.
    void Evaluate(double* angles, double part) const;

private:
    /// An end of the segment, and the side on which its key's tangents count.
    struct End {
        int Key;
        bool IsLeaving;
        KgeQuaternion Rotation;
        // How fast the rotation goes to this key and away from it when it goes straight.
        KgeQuaternion VelocityBefore;
        KgeQuaternion VelocityAfter;
    };

    const KFCurve& GetCurve(int axis) const { return *mNode.Get(axis)->FCurveGet(); }
    double GetDuration(int key) const;
    KgeRMatrix GetRelative(const double* angles) const;
    KgeRMatrix GetRelativeAtKey(int key) const;
    KgeQuaternion GetRotationAtKey(int key, const KgeQuaternion& neighbour) const;
    KgeQuaternion GetVelocity(const KgeQuaternion& from, const KgeQuaternion& to, int key) const;

    KgeQuaternion GetCubicPoint(double part) const;
    KgeQuaternion GetControlPoint(const End& end) const;
    KgeQuaternion GetControlPointFromAngles(const End& end) const;
    KgeQuaternion GetVelocityFromTCB(const End& end) const;
    KgeQuaternion GetVelocityFromAuto(const End& end) const;
    double GetAuto(int axis, const End& end, double otherwise) const;

    const KFCurveNode& mNode;
    KKVRotationOrder mOrder;
    int mKey;
    KgeRMatrix mStart;
};

/// In seconds, from a key to the next. Beyond the keys, time goes on in steps like the last one.
double RotationSegment::GetDuration(int key) const {
    const KFCurve& x = GetCurve(0);
    key = std::clamp(key, 0, x.KeyGetCount() - 2);
    return GetSecondsBetween(x.KeyGetTime(key), x.KeyGetTime(key + 1));
}

KgeRMatrix RotationSegment::GetRelative(const double* angles) const {
    KgeRMatrix rotation;
    mOrder.V2M(rotation, angles);
    KmRiR(rotation, mStart, rotation);
    return rotation;
}

/// Beyond the keys, the rotation goes on as it does in this segment.
KgeRMatrix RotationSegment::GetRelativeAtKey(int key) const {
    KgeRMatrix rotation;
    if (key < 0) {
        KmRi(rotation, GetRelativeAtKey(mKey + 1));
    } else if (key == GetCurve(0).KeyGetCount()) {
        rotation = GetRelativeAtKey(mKey + 1);
        KmRR(rotation, rotation, rotation);
    } else {
        double angles[3];
        mNode.Evaluate(angles, GetCurve(0).KeyGetTime(key));
        rotation = GetRelative(angles);
    }
    return rotation;
}

KgeQuaternion RotationSegment::GetRotationAtKey(int key, const KgeQuaternion& neighbour) const {
    KgeQuaternion rotation;
    KmRtoQ(rotation, GetRelativeAtKey(key));
    TakeNearer(rotation, neighbour);
    return rotation;
}

/// The velocity on the straight way from a key to the next.
KgeQuaternion RotationSegment::GetVelocity(const KgeQuaternion& from, const KgeQuaternion& to,
                                           int key) const {
    KgeQuaternion velocity;
    KVNScale(velocity, from, -1.0, 4);
    KVNAdd(velocity, velocity, to, 4);
    KVNScale(velocity, velocity, 1.0 / GetDuration(key), 4);
    return velocity;
}

void RotationSegment::Evaluate(double* angles, double part) const {
    const KgeQuaternion start;
    const bool isCubic = GetCurve(0).KeyGetInterpolation(mKey) == kCurveCubic;
    const KgeQuaternion point =
        isCubic ? GetCubicPoint(part) : Blend(start, GetRotationAtKey(mKey + 1, start), part);

    KgeRMatrix rotation;
    mOrder.M2V(angles, KmRR(rotation, mStart, KmQtoR(rotation, point)));
}

KgeQuaternion RotationSegment::GetCubicPoint(double part) const {
    const KgeQuaternion start;
    KgeQuaternion end = GetRotationAtKey(mKey + 1, start);
    const KgeQuaternion toStart = GetVelocity(GetRotationAtKey(mKey - 1, start), start, mKey - 1);
    const KgeQuaternion between = GetVelocity(start, end, mKey);
    const KgeQuaternion fromEnd = GetVelocity(end, GetRotationAtKey(mKey + 2, end), mKey + 1);

    KgeQuaternion leaving = GetControlPoint({mKey, true, start, toStart, between});
    KgeQuaternion arriving = GetControlPoint({mKey + 1, false, end, between, fromEnd});
    TakeNearer(leaving, start);
    TakeNearer(arriving, leaving);
    TakeNearer(end, arriving);

    // De Casteljau's construction.
    const KgeQuaternion middle = Blend(leaving, arriving, part);
    return Blend(Blend(Blend(start, leaving, part), middle, part),
                 Blend(middle, Blend(arriving, end, part), part), part);
}

/// The control point of the Bezier curve beside an end, a third of the segment away from it.
KgeQuaternion RotationSegment::GetControlPoint(const End& end) const {
    const unsigned mode = GetCurve(0).KeyGetTangeantMode(end.Key);
    if (mode != kTangeantTCB && !(mode & kTangeantAuto))
        return GetControlPointFromAngles(end);

    KgeQuaternion point = mode == kTangeantTCB ? GetVelocityFromTCB(end) : GetVelocityFromAuto(end);
    KVNScale(point, point, GetDuration(mKey) / (end.IsLeaving ? 3.0 : -3.0), 4);
    KVNAdd(point, point, end.Rotation, 4);
    return point;
}

/// User tangents give the angles of the control point. A curve without key there gives its own value.
KgeQuaternion RotationSegment::GetControlPointFromAngles(const End& end) const {
    const KTime time = GetCurve(0).KeyGetTime(end.Key);
    const auto third = static_cast<std::int64_t>(
        GetTicksBetween(GetCurve(0).KeyGetTime(mKey), GetCurve(0).KeyGetTime(mKey + 1)) / 3);
    double angles[3];
    for (int axis = 0; axis < 3; ++axis) {
        const KFCurve& curve = GetCurve(axis);
        const int key = curve.KeyFindAtOrAfter(time);
        if (key == curve.KeyGetCount() || curve.KeyGetTime(key) != time)
            angles[axis] = curve.Evaluate(AddSaturated(time, KTime(end.IsLeaving ? third : -third)));
        else
            angles[axis] =
                end.IsLeaving ? curve.KeyGetRightBezierTangeant(key) : curve.KeyGetLeftBezierTangeant(key);
    }
    KgeQuaternion point;
    KmRtoQ(point, GetRelative(angles));
    return point;
}

KgeQuaternion RotationSegment::GetVelocityFromTCB(const End& end) const {
    const KFCurve& x = GetCurve(0);
    const double tension = x.KeyGetDataFloat(end.Key, eKFCurveTension);
    const double bias = x.KeyGetDataFloat(end.Key, eKFCurveBias);
    const double continuity = x.KeyGetDataFloat(end.Key, eKFCurveContinuity) * (end.IsLeaving ? 1.0 : -1.0);

    KgeQuaternion velocity, after;
    KVNScale(velocity, end.VelocityBefore, (1.0 - tension) / 2.0 * (1.0 + bias) * (1.0 + continuity), 4);
    KVNScale(after, end.VelocityAfter, (1.0 - tension) / 2.0 * (1.0 - bias) * (1.0 - continuity), 4);
    KVNAdd(velocity, velocity, after, 4);
    return velocity;
}

KgeQuaternion RotationSegment::GetVelocityFromAuto(const End& end) const {
    double amounts[4];
    amounts[0] = GetAuto(0, end, 0.0);
    for (int axis = 1; axis < 3; ++axis)
        amounts[axis] = GetAuto(axis, end, end.IsLeaving ? 0.0 : amounts[0]);
    amounts[3] = (amounts[0] + amounts[1] + amounts[2]) / 3.0;

    const auto getSlope =
        end.IsLeaving ? KFCURVE_ComputeRightBezierFromAuto : KFCURVE_ComputeLeftBezierFromAuto;
    KgeQuaternion velocity;
    for (int i = 0; i < 4; ++i)
        getSlope(velocity[i], amounts[i], end.VelocityBefore[i], end.VelocityAfter[i]);
    return velocity;
}

/// Y and Z tell an amount only where they have a key with neighbours on both sides.
double RotationSegment::GetAuto(int axis, const End& end, double otherwise) const {
    const KFCurve& curve = GetCurve(axis);
    int key = end.Key;
    if (axis > 0) {
        const KTime time = GetCurve(0).KeyGetTime(end.Key);
        key = curve.KeyFindAtOrAfter(time);
        const bool isOutside = end.IsLeaving ? key == 0 : key >= curve.KeyGetCount() - 1;
        if (isOutside || key == curve.KeyGetCount() || curve.KeyGetTime(key) != time)
            return otherwise;
    }
    return end.IsLeaving ? curve.KeyGetRightAuto(key, true) : curve.KeyGetLeftAuto(key, true);
}

} // namespace

// The shape of a node.

bool KFCurveNode::HasMemberCurves(int count) const {
    return GetCount() == count && GetValueCount() == count &&
           std::ranges::all_of(mChildren, [](const KFCurveNode* child) { return child->mCurve != nullptr; });
}

bool KFCurveNode::IsQuaternion() const {
    return mLayerType == KFCL_QUAT && mLayerId == 0 && HasMemberCurves(4);
}

int KFCurveNode::GetTotalCount() const {
    if (IsQuaternion())
        return 3;
    int count = mCurve ? 1 : 0;
    for (const KFCurveNode* child : mChildren)
        count += child->GetTotalCount();
    return count;
}

bool KFCurveNode::CanHoldCandidate() const {
    return IsQuaternion() || (GetValueCount() <= kMaxLayeredValues && GetValueCount() == GetTotalCount());
}

void KFCurveNode::GetZeroValues(double* values) const {
    const int count = mLayerType == KFCL_QUAT ? 4 : std::max(GetValueCount(), GetCount());
    if (mLayerType < 0 || mLayerType > KFCL_QUAT)
        return;
    for (int i = 0; i < std::min(count, kMaxLayeredValues); ++i)
        values[i] = GetNeutralValue(mLayerType, i);
}

/// A layer is laid over the one below it as that one's type says.
void KFCurveNode::GetNeutralValues(double* values, int layerId) {
    const KFCurveNode* below = GetPreviousLayer(layerId);
    (below ? below : this)->GetZeroValues(values);
}

void KFCurveNode::SetUseQuaternion(bool useQuaternion) {
    for (KFCurveNode* layer = this; layer; layer = layer->mNextLayer)
        layer->SetFlag(eUseQuaternion, useQuaternion);
    TellOfChangedValues();
    ObjectLayerGet()->CandidateClear(0, true);

    // The object layer tells of each layer.
    ChangeLayers(true,
                 [](KFCurveNode& layer) { layer.ObjectLayerGet()->CallbackAddEvent(kNodeLayersChanged); });
}

void KFCurveNode::SetRotationOrder(int order) {
    for (KFCurveNode* layer = this; layer; layer = layer->mNextLayer)
        layer->mRotationOrder = Saturate(order);
    TellOfChangedValues();
}

// Evaluation.

double* KFCurveNode::Evaluate(double* values, KTime time, int* keyIndexHint) const {
    VisitCurves(nullptr, false,
                [&](const KFCurve& curve) { *values++ = curve.Evaluate(time, keyIndexHint); });
    return values;
}

KTime KFCurveNode::GetWarpedTime(KTime time, bool candidate) const {
    if (KFCurveNode* timeWarp = TimeWarpGet())
        time.SetSecondDouble(timeWarp->EvaluateFirstValue(time, candidate));
    return time;
}

/// Only damaged files give time warps more than one value.
double KFCurveNode::EvaluateFirstValue(KTime time, bool candidate) {
    double values[kMaxLayeredValues] = {};
    if (GetValueCount() <= kMaxLayeredValues)
        GeneralEvaluate(values, time, nullptr, candidate);
    else
        values[0] = mCurve ? mCurve->Evaluate(time) : mChildren[0]->EvaluateFirstValue(time, candidate);
    return values[0];
}

double* KFCurveNode::GeneralEvaluate(double* values, KTime time, int* keyIndexHint, bool candidate) {
    time = GetWarpedTime(time, candidate);
    const bool keepsCandidate = candidate && mLayerId == 0;
    if (keepsCandidate && IsCandidate() && mCandidate->Time == time)
        return CandidateGet(values);

    double* end;
    if (IsQuaternion()) {
        KgeQuaternion rotation;
        KgeRMatrix matrix;
        EvaluateWithLayers(rotation, time, keyIndexHint, candidate);
        KmRtoVXYZ(values, KmQtoR(matrix, rotation));
        end = values + 3;
    } else {
        end = EvaluateWithLayers(values, time, keyIndexHint, candidate);
    }

    if (keepsCandidate)
        SetTotalCandidate(time, values);
    return end;
}

/// The values of this and all later layers together.
double* KFCurveNode::EvaluateWithLayers(double* values, KTime time, int* keyIndexHint, bool candidate) {
    if (!mNextLayer || !CanHoldCandidate())
        return EvaluateOwnValues(values, time, keyIndexHint, candidate);
    KFCurveLayerChain(*this, time, keyIndexHint, candidate).Compose(values);
    return values + GetValueCount();
}

double* KFCurveNode::EvaluateOwnValues(double* values, KTime time, int* keyIndexHint, bool candidate) {
    if (mCurve)
        *values++ =
            candidate ? mCurve->CandidateEvaluate(time, keyIndexHint) : mCurve->Evaluate(time, keyIndexHint);
    return mLayerType == KFCL_EULER_XYZ ? RotationNodeEvaluate(values, time, keyIndexHint, candidate)
                                        : EvaluateChildren(values, time, keyIndexHint, candidate);
}

double* KFCurveNode::EvaluateChildren(double* values, KTime time, int* keyIndexHint, bool candidate) {
    for (KFCurveNode* child : mChildren)
        values = child->GeneralEvaluate(values, time, keyIndexHint, candidate);
    return values;
}

double* KFCurveNode::RotationNodeEvaluate(double* values, KTime time, int* keyIndexHint, bool candidate) {
    if (!GetUseQuaternion() || !HasMemberCurves(3))
        return EvaluateChildren(values, time, keyIndexHint, candidate);

    // On a key, the angles are those of the key. A value that is proposed for this time counts as one.
    const KFCurve& x = *mChildren[0]->mCurve;
    const double index = x.KeyFindAll(time, keyIndexHint);
    const double key = std::floor(index);
    const bool isProposed = candidate && std::ranges::any_of(mChildren, [time](const KFCurveNode* child) {
                                return child->mCurve->CandidateGetTime() == time;
                            });
    if (index == key || index < 0.0 || index > x.KeyGetCount() - 1 || isProposed)
        return EvaluateChildren(values, time, keyIndexHint, candidate);

    const int start = static_cast<int>(key);
    if (x.KeyGetInterpolation(start) == kCurveConstant)
        EvaluateChildren(values, time, keyIndexHint, candidate);
    else
        RotationSegment(*this, start).Evaluate(values, index - key);

    // The angles belong together, so each child gets its own as candidate.
    for (int i = 0; candidate && i < 3; ++i) {
        mChildren[i]->mCurve->CandidateClear();
        if (mLayerId == 0)
            mChildren[i]->SetTotalCandidate(time, values + i);
    }
    return values + 3;
}

// One layer.

/// Only rotations are evaluated as a whole; other children take part as they are, without layers of their
/// own.
double* KFCurveNode::EvaluateOwnLayer(double* values, KTime time, int* keyIndexHint, bool candidate) {
    if (mCurve)
        *values++ =
            candidate ? mCurve->CandidateEvaluate(time, keyIndexHint) : mCurve->Evaluate(time, keyIndexHint);
    if (mLayerType == KFCL_EULER_XYZ)
        return RotationNodeEvaluate(values, time, keyIndexHint, candidate);
    for (KFCurveNode* child : mChildren)
        values = child->EvaluateOwnLayer(values, time, keyIndexHint, candidate);
    return values;
}

double* KFCurveNode::EvaluateSpecificLayer(double* values, KTime time, int layerId, int* keyIndexHint) {
    KFCurveNode* layer = GetLayerNode(layerId);
    return layer ? layer->EvaluateOwnLayer(values, time, keyIndexHint, false) : values;
}

double* KFCurveNode::CandidateEvaluateSpecificLayer(double* values, KTime time, int layerId,
                                                    int* keyIndexHint) {
    KFCurveNode* layer = GetLayerNode(layerId);
    return layer ? layer->EvaluateOwnLayer(values, time, keyIndexHint, true) : values;
}

// Sampled data.

bool KFCurveNode::LookLikeSampledData(KTime period) const {
    bool looksSampled = false;
    VisitCurves(nullptr, false, [&](const KFCurve& curve) {
        KTime average, smallest, largest;
        if (looksSampled)
            return;
        curve.KeyGetPeriods(average, smallest, largest);
        looksSampled = average == smallest && smallest <= period && curve.NormalsSeemsToComeFromAPlot();
    });
    return looksSampled;
}

} // namespace ozaplugins_200602_KFCurve
