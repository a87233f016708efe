#include "kfcurve/kfcurvefilterunroll.h"

#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurveglobal.h"
#include "kfcurve/kfcurvekeptslopes.h"
#include "kfcurve/kfcurvelayeralgebra.h"
#include "kfcurve/kfcurverebuild.h"
#include "kfcurve/kfcurverotationkeys.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;
using ozaplugins_200602::KSdkVector;

K_DEFINE_CLASS(KFCurveFilterUnroll, KFCurveFilter)

namespace {

enum EError { eNeedRotation = 2, eUnexpected = 3 };

const char* const kErrors[] = {"No key", "Left unchanged", "Need rotation curvenode", "Unexepected"};
const char* const kNeedRotationMessage = "Unroll Filter, Works only on rotation CurveNodes.";

/// One angle of the keys that are unrolled, with the tangents that they had and shall have.
class UnrolledAngle {
public:
    /// The source is the curve before it got keys that others have.
    UnrolledAngle(KFCurve& curve, const KFCurve& source) : mCurve(curve), mSource(source), mSlopes(curve) {
        for (int key = 0; key < curve.KeyGetCount(); ++key)
            mFormer.push_back({curve.KeyGetTime(key), curve.KeyGetValue(key), 1.0f, false});
    }

    /// Tells that a key has the other form of its angles now, which mirrors the second one.
    void TakeOtherForm(int key, bool isMirrored) {
        mFormer[key].HasOtherForm = true;
        mFormer[key].Factor = isMirrored ? -1.0f : 1.0f;
    }

    /// Slopes turn over with their angles. Beside a jump that was closed, those that follow from the keys
    /// must not keep it, nor must the values and slopes of keys that were added there.
    void SetTangeants() {
        const KSdkVector<bool> followsJump = FindKeysBesideJumps();
        const KSdkVector<bool> isAddedAnew = FindKeysToAddAnew(followsJump);
        const std::unique_ptr<KFCurve> unrolled(mCurve.Copy());
        const int count = unrolled->KeyGetCount();
        KSdkVector<int> former;
        for (int key = 0; key < count; ++key)
            if (!isAddedAnew[key])
                former.push_back(key);

        KFCurveModification modification(mCurve);
        if (std::ssize(former) < count) {
            KSdkVector<KFCurveKey> keys;
            for (const int key : former) {
                // A segment that is whole again is described as in the source.
                const bool isWhole = key + 1 < count && isAddedAnew[key + 1];
                keys.push_back(isWhole ? mSource.KeyGet(FindSource(key)) : unrolled->KeyGet(key));
                keys.back().SetValue(unrolled->KeyGetValue(key));
            }
            mCurve.KeyClear();
            mCurve.ResizeKeyBuffer(count);
            for (const KFCurveKey& key : keys)
                mCurve.KeySet(mCurve.KeyGetCount(), key);
        }
        for (int index = 0; index < std::ssize(former); ++index) {
            const int key = former[index];
            const float factor = mFormer[key].Factor;
            if (!followsJump[key] || !FollowKeys(index, key))
                mCurve.KeySetSlopes(index, factor * mSlopes.GetArriving(key),
                                    factor * mSlopes.GetLeaving(key));
        }

        KFCurveRebuild rebuild(mCurve);
        int hint = 0, formerHint = 0;
        for (int key = 0; key < count; ++key) {
            if (!isAddedAnew[key])
                continue;
            const KTime time = unrolled->KeyGetTime(key);
            rebuild.RestoreKeys(rebuild.GetFormer().KeyFindAtOrAfter(time, &formerHint) + 3);
            mCurve.KeyInsert(time, &hint);
        }
    }

private:
    struct FormerKey {
        KTime Time;
        float Value;
        float Factor;
        bool HasOtherForm;
    };

    /// Whether a key and the one before it were turned by different angles.
    bool IsJumpClosed(int key) const {
        const auto getTurn = [this](int index) {
            return mCurve.KeyGetValue(index) - mFormer[index].Factor * mFormer[index].Value;
        };
        return mFormer[key].Factor != mFormer[key - 1].Factor ||
               std::fabs(getTurn(key) - getTurn(key - 1)) > 1.0f;
    }

    /// The closed jumps' own keys, and from them on those that were added.
    KSdkVector<bool> FindKeysBesideJumps() const {
        const int count = mCurve.KeyGetCount();
        KSdkVector<bool> followsJump(count);
        for (int key = 1; key < count; ++key)
            if (IsJumpClosed(key))
                followsJump[key - 1] = followsJump[key] = true;
        for (int key = 1; key < count; ++key)
            followsJump[key] = followsJump[key] || (followsJump[key - 1] && FindSource(key) < 0);
        for (int key = count - 2; key >= 0; --key)
            followsJump[key] = followsJump[key] || (followsJump[key + 1] && FindSource(key) < 0);
        return followsJump;
    }

    /// The added keys beside a jump, unless the keys around them have different forms: then only their own
    /// values make up a rotation.
    KSdkVector<bool> FindKeysToAddAnew(const KSdkVector<bool>& followsJump) const {
        const int count = mCurve.KeyGetCount();
        KSdkVector<bool> isAddedAnew(count);
        int before = -1;
        for (int key = 0; key < count; ++key) {
            if (FindSource(key) < 0)
                continue;
            bool haveOneForm = before >= 0;
            for (int added = before + 1; haveOneForm && added <= key; ++added)
                haveOneForm = mFormer[added].HasOtherForm == mFormer[added - 1].HasOtherForm;
            for (int added = before + 1; haveOneForm && added < key; ++added)
                isAddedAnew[added] = followsJump[added];
            before = key;
        }
        return isAddedAnew;
    }

    int FindSource(int key) const {
        const KTime time = mFormer[key].Time;
        const int found = mSource.KeyFindAtOrAfter(time);
        return found < mSource.KeyGetCount() && mSource.KeyGetTime(found) == time ? found : -1;
    }

    /// Lets the slopes of an automatic or TCB key follow from the keys around it: with the amounts of the
    /// source, or those of a smooth key. False for others.
    bool FollowKeys(int index, int key) {
        const int source = FindSource(key);
        const KFCurveKey& model = source >= 0 ? *mSource.KeyGetPtr(source) : *mCurve.KeyGetPtr(index);
        if (model.IsCubicWith(kTangeantTCB)) {
            const auto getAmount = [&](EKFCurveDataIndex slot) {
                return source >= 0 ? model.GetDataFloat(slot) : 0.0f;
            };
            mCurve.KeySetTCB(index, mCurve.KeyGetTime(index), mCurve.KeyGetValue(index),
                             getAmount(eKFCurveTension), getAmount(eKFCurveContinuity),
                             getAmount(eKFCurveBias));
            return true;
        }
        if (!model.IsCubicWith(kTangeantAuto))
            return false;
        mCurve.KeySetTangeantMode(index, model.GetTangeantMode(true));
        mCurve.KeySetLeftAuto(index, source >= 0 ? mSource.KeyGetLeftAuto(source) : 0.0f);
        mCurve.KeySetRightAuto(index, source >= 0 ? mSource.KeyGetRightAuto(source) : 0.0f);
        return true;
    }

    KFCurve& mCurve;
    const KFCurve& mSource;
    KFCurveKeptSlopes mSlopes;
    KSdkVector<FormerKey> mFormer;
};

} // namespace

KFCurveFilterUnroll::KFCurveFilterUnroll() : KFCurveFilter("Unroll Filter", kErrors, std::size(kErrors)) {
    Reset();
}

void KFCurveFilterUnroll::Reset() {
    mQualityTolerance = KFCURVE_GetRotationFilterUnrollQuality();
    mTestForPath = KFCURVE_GetRotationFilterUnrollTestForPath();
    KFCurveFilter::Reset();
}

bool KFCurveFilterUnroll::Apply(KFCurve&) { return Fail(eNeedRotation, kNeedRotationMessage); }

bool KFCurveFilterUnroll::Apply(KFCurve** curves, int count) {
    if (count != 3)
        return Fail(eNeedRotation, kNeedRotationMessage);
    return HasMemoryFor(0) && DoUnroll(&*KFCurveRotationNode(curves));
}

bool KFCurveFilterUnroll::DoUnroll(KFCurveNode* node) {
    if (!node || !KFCurveRotationCurves(*node))
        return Fail(eNeedRotation, kNeedRotationMessage);
    const KFCurveRotationCurves curves(*node);
    if (curves.CountKeys() == 0)
        return Fail(eNoKey, "Unroll Filter, No key to be filtered.");

    if (!HasMemoryFor(curves.CountKeys() * 3))
        return false;

    // Most rotations turn on and on, and stay as they are.
    const int order = node->GetRotationOrder();
    if (curves.HaveKeysAtSameTimes() && FindNewAngles(curves, order).empty())
        return true;

    KFCurveRotationKeys keys(curves);
    if (!keys.CopyFrom(curves, true))
        return Fail(eUnexpected);
    const KSdkVector<NewAngles> turned = FindNewAngles(keys.GetCurves(), order);
    if (turned.empty() && keys.GetCurves().CountKeys() == curves.CountKeys())
        return true;

    curves.JoinCloseKeys();
    KSdkVector<UnrolledAngle> unrolled;
    for (int axis = 0; axis < 3; ++axis)
        unrolled.emplace_back(*keys.GetCurves().Curves[axis], *curves.Curves[axis]);
    for (const NewAngles& key : turned) {
        keys.SetAngles(key.Key, key.Angles);
        if (key.HasOtherForm)
            for (int axis = 0; axis < 3; ++axis)
                unrolled[axis].TakeOtherForm(key.Key, axis == GetEulerAxes(order)[1]);
    }
    for (UnrolledAngle& angle : unrolled)
        angle.SetTangeants();
    if (GetStartKey(*keys.GetCurves().Curves[0]) != GetStopKey(*keys.GetCurves().Curves[0]))
        keys.ReplaceKeysOf(*node, GetStartTime(), GetStopTime());
    return true;
}

/// The angles that the keys in the span shall have, and those behind it to go on from them; none when all in
/// the span have theirs already.
KSdkVector<KFCurveFilterUnroll::NewAngles>
KFCurveFilterUnroll::FindNewAngles(const KFCurveRotationCurves& curves, int order) const {
    const int first = GetStartKey(*curves.Curves[0]), last = GetStopKey(*curves.Curves[0]);
    KSdkVector<NewAngles> found;
    bool isAnyNew = false;

    // The first key of a curve has nothing to follow but 0. Elsewhere, the first key stays.
    KgeRVector reference;
    if (const int usable = curves.FindUsable(first); first > 0 && usable <= last)
        reference = curves.GetAngles(usable);
    for (int key = first; key < curves.Curves[0]->KeyGetCount(); ++key) {
        if (key > last && !isAnyNew)
            break;
        if (!curves.IsUsable(key))
            continue;
        const KgeRVector own = curves.GetAngles(key);
        KgeRVector angles = own;
        const bool hasOtherForm = GetContinuousAngles(angles, own, reference, order);
        for (int axis = 0; axis < 3; ++axis)
            isAnyNew = isAnyNew || static_cast<float>(angles[axis]) != static_cast<float>(own[axis]);
        found.push_back({key, angles, hasOtherForm});
        if (!mTestForPath || InterpolationQualityFactor(reference, angles) >= mQualityTolerance)
            reference = angles;
    }
    return isAnyNew ? std::move(found) : KSdkVector<NewAngles>();
}

double KFCurveFilterUnroll::InterpolationQualityFactor(const KgeRVector& from, const KgeRVector& to) {
    double squareStep = 0.0;
    for (int axis = 0; axis < 3; ++axis)
        squareStep += (from[axis] - to[axis]) * (from[axis] - to[axis]);
    if (squareStep <= std::numeric_limits<double>::epsilon())
        return 100.0;

    KgeRMatrix start, turn;
    KgeQuaternion rotation;
    KmXYZtoR(start, from.x, from.y, from.z);
    KmXYZtoR(turn, to.x, to.y, to.z);
    KmRtoQ(rotation, KmRiR(turn, start, turn));
    const double angle = 2.0 * KmAcos(std::min(rotation.w, 1.0)) * kRadiansToDegrees;
    return angle * angle / squareStep;
}

} // namespace ozaplugins_200602_KFCurve
