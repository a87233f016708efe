/*
 * Keeps a candidate, a time and value not yet on the curve, and turns it into a key on request.
 * CandidateKey hands the work to a CandidateKeying, which either changes a key that the candidate
 * lies on or adds a new one. Tangents are read into the three places before the curve changes and
 * written back afterwards, because setting or adding a key disturbs them. The continuity decides
 * what is written: the old slopes, flat ones, or, for an insertion, tangents that keep the shape
 * of the curve.
 */
#include "kfcurve/kfcurve.h"

#include <initializer_list>

namespace ozaplugins_200602_KFCurve {

// A candidate already at this time is answered from the stored value; the curve isn't evaluated
// then, and last stays untouched.
float KFCurve::CandidateEvaluate(KTime time, int* last) {
    if (!IsCandidate() || CandidateGetTime() != time)
        CandidateSet(time, Evaluate(time, last));
    return mCandidateValue;
}

// Infinity stands for no time, as it does in the time argument of CandidateKey.
bool KFCurve::CandidateClear() { return CandidateSet(kPlusInfinity, 0.0); }

bool KFCurve::CandidateSet(KTime time, double value) {
    SetCandidateTime(time);
    mCandidateValue = static_cast<float>(value);
    return true;
}

/// One run of CandidateKey: the key that the candidate becomes, and what its neighbours looked like before.
class KFCurve::CandidateKeying {
public:
    CandidateKeying(KFCurve& curve, unsigned interpolation, unsigned tangeantMode, int continuity)
        : mCurve(curve), mTime(curve.CandidateGetTime()), mValue(curve.mCandidateValue),
          mInterpolation(interpolation), mTangeantMode(tangeantMode), mContinuity(continuity) {}

    bool Run(int* last, bool overrideKey, double tolerance);

private:
    /// A key and the tangents that it shall have.
    struct Place {
        // Indexes refer to the curve as it is now, so a place behind the new key must move up when
        // that key is added.
        int Index = -1;
        KFCurveTangeantInfo Left;
        KFCurveTangeantInfo Right;

        bool Exists() const { return Index >= 0; }
    };

    bool IsRequested(unsigned tangeantBits) const {
        return mInterpolation == kCurveCubic && (mTangeantMode & tangeantBits) != 0;
    }
    bool IsFlattening() const { return mContinuity == kContinuityFlat || mContinuity == kContinuityBreak; }
    KFCurveKey& GetKey(const Place& place) const { return *mCurve.KeyGetPtr(place.Index); }
    void ReadTangeants(Place& place) const;
    void ApplyLeft(const Place& place, bool force = false) const;
    void ApplyRight(const Place& place, bool force = false) const;

    int FindKey(int next, double tolerance) const;
    void ChangeKey(int index, bool overrideKey);
    void SetKey(KFCurveKey& key) const;
    KFCurveKey MakeKey() const;
    void RememberNeighbours(int next);
    void AddKey(int* last);
    void Flatten();
    void RestoreNeighbours();
    void ContinueEndKey(Place& end, bool isFirst);
    void KeepShape(double part);
    void DivideWeights(double part);

    KFCurve& mCurve;
    KTime mTime;
    float mValue;
    unsigned mInterpolation;
    unsigned mTangeantMode;
    int mContinuity;

    Place mPrevious;
    Place mNew;
    Place mNext;
};

bool KFCurve::CandidateKey(int* last, int interpolation, int tangeantMode, int continuity, bool overrideKey,
                           KTime time, double tolerance) {
    // Moves the candidate but keeps its value. This has to come before CandidateKeying is built,
    // which copies both.
    if (time != kPlusInfinity)
        SetCandidateTime(time);
    if (!IsCandidate())
        return false;
    KFCurveModification modification(*this);
    return CandidateKeying(*this, interpolation, tangeantMode, continuity).Run(last, overrideKey, tolerance);
}

bool KFCurve::CandidateKeying::Run(int* last, bool overrideKey, double tolerance) {
    // An empty curve has no tangents to remember, so the key goes in as MakeKey forms it. A
    // negative index from KeyAdd means failure.
    if (mCurve.KeyGetCount() == 0)
        return mCurve.KeyAdd(mTime, MakeKey(), last) >= 0;

    const int next = mCurve.KeyFindAtOrAfter(mTime, last);
    const int existing = FindKey(next, tolerance);
    if (existing >= 0) {
        // An insertion leaves existing keys alone and reports that nothing was added.
        if (mContinuity == kContinuityInsert)
            return false;
        ChangeKey(existing, overrideKey);
        // Sets the tangent mode and clears the remembered slopes if a flat form is asked for;
        // otherwise the two calls below write back the slopes that ChangeKey read.
        Flatten();
        ApplyLeft(mNew);
        ApplyRight(mNew);
        return true;
    }

    // The neighbours change with the new key, or not at all.
    if (!mCurve.HasRoomForKey())
        return false;
    const bool isInside = next > 0 && next < mCurve.KeyGetCount();
    // Measured before the key is added, since afterwards this segment is split and the index means
    // a shorter one.
    const double part = isInside ? mCurve.GetSegmentPart(next - 1, mTime) : 0.0;
    RememberNeighbours(next);
    AddKey(last);
    if (mContinuity == kContinuityInsert) {
        KeepShape(part);
        return true;
    }
    Flatten();
    ApplyLeft(mNew);
    ApplyRight(mNew);
    RestoreNeighbours();
    return true;
}

/// The key that the candidate lies on, -1 when it lies on none.
int KFCurve::CandidateKeying::FindKey(int next, double tolerance) const {
    if (mCurve.IsKeyAt(next, mTime))
        return next;
    // Outside the keys there is no segment to measure the tolerance by, so only an exact hit
    // counts there.
    if (tolerance <= 0.0 || next == 0 || next == mCurve.KeyGetCount())
        return -1;
    // The tolerance is a part of the segment, not a time. With keys at 0 and 10 seconds and a
    // tolerance of 0.05, a candidate at 0.4 seconds takes the first key and one at 9.7 the second.
    const double part = mCurve.GetSegmentPart(next - 1, mTime);
    if (part <= tolerance)
        return next - 1;
    return part + tolerance >= 1.0 ? next : -1;
}

void KFCurve::CandidateKeying::ReadTangeants(Place& place) const {
    place.Left = mCurve.KeyGetLeftDerivativeInfo(place.Index);
    place.Right = mCurve.KeyGetRightDerivativeInfo(place.Index);
}

void KFCurve::CandidateKeying::ApplyLeft(const Place& place, bool force) const {
    mCurve.KeySetLeftDerivativeInfo(place.Index, place.Left, force);
}

void KFCurve::CandidateKeying::ApplyRight(const Place& place, bool force) const {
    mCurve.KeySetRightDerivativeInfo(place.Index, place.Right, force);
}

/// Gives a key the requested form, without tangents of its own.
void KFCurve::CandidateKeying::SetKey(KFCurveKey& key) const {
    if (!IsRequested(kTangeantTCB)) {
        key.Set(mTime, mValue, mInterpolation, mTangeantMode, 0.0f, 0.0f);
        return;
    }
    // Tension 1 brings both slopes to zero. Continuity -1 without tension lets either side head
    // for its own neighbour, which makes a corner.
    const float tension = mContinuity == kContinuityFlat ? 1.0f : 0.0f;
    const float continuity = mContinuity == kContinuityBreak ? -1.0f : 0.0f;
    key.SetTCB(mTime, mValue, tension, continuity, 0.0f);
}

KFCurveKey KFCurve::CandidateKeying::MakeKey() const {
    KFCurveKey key;
    SetKey(key);
    // The first key of an empty curve doesn't pass through Flatten, so its flat form has to be set
    // up here.
    if (IsFlattening() && IsRequested(kTangeantAuto)) {
        key.SetBreak(true);
        key.SetDataFloat(eKFCurveRightWord, 100.0f);
    }
    return key;
}

void KFCurve::CandidateKeying::ChangeKey(int index, bool overrideKey) {
    mNew.Index = index;
    // Must come first, because SetKey overwrites the key's own tangents.
    ReadTangeants(mNew);
    if (overrideKey) {
        SetKey(GetKey(mNew));
        // SetKey writes to the key object directly, past the curve's methods, so the replacement
        // is reported here.
        mCurve.CallbackAddEvent(kCurveKeyReplaced, index);
    } else {
        mCurve.KeySetValue(index, mValue);
        mCurve.KeySetTime(index, mTime);
    }
}

void KFCurve::CandidateKeying::RememberNeighbours(int next) {
    if (next > 0) {
        mPrevious.Index = next - 1;
        ReadTangeants(mPrevious);
    }
    if (next < mCurve.KeyGetCount()) {
        mNext.Index = next;
        ReadTangeants(mNext);
    }

    // An end key goes on with its inner tangent, or as the curve has gone on so far.
    KFCurveTangeantInfo onward;
    // Between two keys the insertion's slope is unused, as neither assignment below takes place.
    // For other continuities, a key added behind the last one gives that last key its left tangent
    // on the right side too, and one added before the first does the reverse.
    if (mContinuity == kContinuityInsert)
        onward.Derivative = mPrevious.Exists() && mNext.Exists() ? 0.0f : mCurve.GetExtrapolatedSlope(mTime);
    else
        onward = mNext.Exists() ? mNext.Right : mPrevious.Left;
    if (!mNext.Exists())
        mPrevious.Right = onward;
    if (!mPrevious.Exists())
        mNext.Left = onward;
}

void KFCurve::CandidateKeying::AddKey(int* last) {
    // Read while the curve still lacks the new key, which would otherwise influence the slope.
    float slope = mCurve.EvaluateLeftDerivative(mTime);
    if (mContinuity == kContinuityInsert && !(mPrevious.Exists() && mNext.Exists()))
        slope = mCurve.GetExtrapolatedSlope(mTime);
    mNew.Left.Derivative = mNew.Right.Derivative = slope;
    mNew.Index = mCurve.KeyAdd(mTime, MakeKey(), last);
    // A key added at index 3 has its previous neighbour at 2 and pushes the next one from 3 to 4.
    if (mNext.Exists())
        ++mNext.Index;

    // A step does not go on with a slope.
    const int start = mPrevious.Exists() ? mPrevious.Index : mNew.Index;
    const bool isOutside = !mPrevious.Exists() || !mNext.Exists();
    // The segment between the new end key and the old one takes its interpolation from whichever
    // comes first. A constant one couldn't follow the extrapolated slope, so it becomes linear.
    if (mContinuity == kContinuityInsert && isOutside && slope != 0.0f &&
        mCurve.KeyGetInterpolation(start) == kCurveConstant)
        mCurve.KeySetInterpolation(start, kCurveLinear);
}

void KFCurve::CandidateKeying::Flatten() {
    if (!IsFlattening())
        return;
    // These only change the remembered tangents; Run applies them to the curve after the mode has
    // been set below.
    mNew.Left.Derivative = mNew.Right.Derivative = 0.0f;
    mNew.Left.Auto = mNew.Right.Auto = 100.0f;

    // A key that was there before may not be cubic; the bits of the tangent mode mean something else then.
    if (GetKey(mNew).GetInterpolation() != kCurveCubic)
        return;
    if (IsRequested(kTangeantAuto)) {
        mCurve.KeySetTangeantMode(mNew.Index, mTangeantMode | kTangeantBreak);
    } else if (IsRequested(kTangeantUser)) {
        mCurve.KeySetTangeantMode(mNew.Index, kTangeantUser);
    } else if (IsRequested(kTangeantTCB)) {
        const bool isFlat = mContinuity == kContinuityFlat;
        mCurve.KeySetTangeantMode(mNew.Index, kTangeantTCB);
        // Needed for a key that was kept without override: it never went through SetKey and may
        // hold other values.
        mCurve.KeySetDataFloat(mNew.Index, eKFCurveTension, isFlat ? 1.0f : 0.0f);
        mCurve.KeySetDataFloat(mNew.Index, eKFCurveContinuity, isFlat ? 0.0f : -1.0f);
        mCurve.KeySetDataFloat(mNew.Index, eKFCurveBias, 0.0f);
    }
}

void KFCurve::CandidateKeying::RestoreNeighbours() {
    if (mNext.Exists())
        mCurve.KeyRestoreLeftDerivativeInfo(mNext.Index, mNext.Left);
    if (!mNext.Exists())
        ContinueEndKey(mPrevious, false);
    else if (!mPrevious.Exists())
        ContinueEndKey(mNext, true);
}

/// A key that was the first or the last has a segment on both sides now. Slopes of its own, it keeps.
void KFCurve::CandidateKeying::ContinueEndKey(Place& end, bool isFirst) {
    const KFCurveKey& key = GetKey(end);
    const float innerAuto = isFirst ? mCurve.KeyGetRightAuto(end.Index) : mCurve.KeyGetLeftAuto(end.Index);
    // An auto key counts as having its own slope only if its inner auto amount isn't zero. These
    // flags are worked out before the writes below, which can change the key that the reference
    // points to.
    const bool hasSlope =
        key.IsCubicWith(kTangeantUser) || (key.IsCubicWith(kTangeantAuto) && innerAuto != 0.0f);
    const bool isBrokenAuto = key.IsCubicWith(kTangeantAuto) && key.GetBreak();
    // An unbroken key has one slope for both sides, so the tangent given to the outer side goes to
    // the inner side too.
    const bool sharesSlope = hasSlope && !key.GetBreak();

    if (isFirst) {
        ApplyLeft(end, hasSlope);
        if (isBrokenAuto)
            mCurve.KeySetLeftAuto(end.Index, 100.0f);
        if (sharesSlope)
            mCurve.KeySetRightDerivativeInfo(end.Index, end.Left, true);
    } else {
        ApplyRight(end, hasSlope);
        if (isBrokenAuto)
            mCurve.KeySetRightAuto(end.Index, 100.0f);
        if (sharesSlope)
            mCurve.KeySetLeftDerivativeInfo(end.Index, end.Right, true);
    }
}

/// Makes the two segments beside the new key follow the one that they replace.
void KFCurve::CandidateKeying::KeepShape(double part) {
    const bool isInside = mPrevious.Exists() && mNext.Exists();
    // Without weights the Bezier parameter runs evenly with time, so there is nothing to divide.
    if (isInside && (mPrevious.Right.Weighted || mNext.Left.Weighted))
        DivideWeights(part);
    if (mPrevious.Exists())
        ApplyRight(mPrevious);
    if (mPrevious.Exists())
        mCurve.KeyRestoreLeftDerivativeInfo(mNew.Index, mNew.Left);
    ApplyRight(mNew);
    if (mNext.Exists())
        mCurve.KeyRestoreLeftDerivativeInfo(mNext.Index, mNext.Left);

    // What auto amounts and TCB values mean has changed with the distances between the keys.
    for (const Place* place : {&mPrevious, &mNew, &mNext})
        if (place->Exists())
            mCurve.KeySetSlopes(place->Index, place->Left.Derivative, place->Right.Derivative);
}

/// Divides the segment's time, a Bezier curve, at the new key. Weights are parts of the new segments.
void KFCurve::CandidateKeying::DivideWeights(double part) {
    const double leaving = mPrevious.Right.Weight;
    const double arriving = mNext.Left.Weight;
    // The solver's root counts from the end of the segment, hence the subtraction: t counts from
    // its start.
    const double t = 1.0 - rtsec(CubicWarp, 0.0f, 1.0f, static_cast<float>(part), mPrevious.Right.Weight,
                                 mNext.Left.Weight);
    // The control times are 0, leaving, 1 - arriving and 1. With both weights 0.5 and t 0.5, the
    // first step gives 0.25, 0.5 and 0.75, the second 0.375 and 0.625, and the last 0.5, the time
    // of the new key.
    const double p01 = t * leaving;
    const double p12 = leaving + t * (1.0 - arriving - leaving);
    const double p23 = 1.0 - arriving + t * arriving;
    const double p012 = p01 + t * (p12 - p01);
    const double p123 = p12 + t * (p23 - p12);
    const double p0123 = p012 + t * (p123 - p012);

    const auto setWeight = [](KFCurveTangeantInfo& tangeant, double weight) {
        tangeant.Weight = static_cast<float>(weight);
        tangeant.Weighted = true;
    };
    // Distances between control times become parts of the shorter segments. In the example above
    // the four weights are 0.5, 0.25, 0.25 and 0.5. Run has already returned for a time exactly on
    // a key, so the new key lies between its neighbours and splits off two real segments.
    setWeight(mPrevious.Right, p01 / part);
    setWeight(mNew.Left, (p0123 - p012) / part);
    setWeight(mNew.Right, (p123 - p0123) / (1.0 - part));
    setWeight(mNext.Left, (1.0 - p23) / (1.0 - part));
}

} // namespace ozaplugins_200602_KFCurve
