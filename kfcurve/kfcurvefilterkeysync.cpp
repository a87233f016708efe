#include "kfcurve/kfcurvefilterkeysync.h"

#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurveextrapolatedkeys.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurverebuild.h"

#include <algorithm>
#include <deque>
#include <memory>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;
using ozaplugins_200602::KSdkVector;

K_DEFINE_CLASS(KFCurveFilterKeySync, KFCurveFilter)

namespace {

enum EError { eMultipleKeyCount = 2, eUnsynchedKeys = 3, eTooManyCurves = 4 };

const char* const kErrors[] = {"No key", "Left unchanged", "Multiple key count", "Unsynched keys",
                               "Too many curves"};

/// A curve that is being synchronised, until this object dies.
class Member {
public:
    Member(KFCurve& curve, KTime start)
        : mCurve(curve), mRebuild(curve), mNextKey(GetShape().KeyFindAtOrAfter(start)) {}

    KTime GetNextTime() const {
        return mNextKey < GetShape().KeyGetCount() ? GetShape().KeyGetTime(mNextKey) : kPlusInfinity;
    }

    /// Moves on past a key at that time, or adds it.
    void EnsureKey(KTime time) {
        if (GetNextTime() == time) {
            ++mNextKey;
            return;
        }
        // The tangents of the two keys behind the new one depend on the key after them.
        mRebuild.RestoreKeys(mNextKey + 3);
        mCurve.KeyInsert(time, &mHint);
    }

private:
    const KFCurve& GetShape() const { return mRebuild.GetFormer(); }

    KFCurve& mCurve;
    KFCurveRebuild mRebuild;
    int mNextKey; ///< of the shape
    int mHint = 0;
};

} // namespace

KFCurveFilterKeySync::KFCurveFilterKeySync()
    : KFCurveFilter("FCurve Key Synchronizer", kErrors, std::size(kErrors)) {}

bool KFCurveFilterKeySync::AcceptCount(int count) {
    return count <= kMaxCurves ||
           Fail(eTooManyCurves, "KeySyncFilter, Curve count is too mush. No support above 20 curves..");
}

/// Children without a curve are passed over.
bool KFCurveFilterKeySync::GetChildCurves(KArrayTemplate<KFCurve*>& curves, const KFCurveNode& node) {
    if (!AcceptCount(node.GetCount()))
        return false;
    for (int i = 0; i < node.GetCount(); ++i)
        if (KFCurve* curve = node.Get(i)->FCurveGet())
            curves.Add(curve);
    return true;
}

bool KFCurveFilterKeySync::NeedApply(KFCurveNode& node, bool) {
    KArrayTemplate<KFCurve*> curves;
    return GetChildCurves(curves, node) && NeedApply(curves.GetArray(), curves.GetCount());
}

bool KFCurveFilterKeySync::NeedApply(KFCurve** curves, int count) {
    for (int i = 1; i < count; ++i)
        if (curves[i]->KeyGetCount() != curves[0]->KeyGetCount()) {
            Fail(eMultipleKeyCount, "KeySyncFilter, Key count is different in the Curves to be filtered.");
            return true;
        }
    for (int i = 1; i < count; ++i)
        for (int key = 0; key < curves[0]->KeyGetCount(); ++key)
            if (curves[i]->KeyGetTime(key) != curves[0]->KeyGetTime(key)) {
                Fail(eUnsynchedKeys, "KeySyncFilter, keys are not synchronized.");
                return true;
            }
    return false;
}

bool KFCurveFilterKeySync::NeedApply(KFCurve& curve) { return Apply(curve); }

bool KFCurveFilterKeySync::Apply(KFCurveNode& node, bool) {
    KArrayTemplate<KFCurve*> curves;
    return GetChildCurves(curves, node) && Apply(curves.GetArray(), curves.GetCount());
}

bool KFCurveFilterKeySync::Apply(KFCurve&) {
    return Fail(eLeftUnchanged, "KeySyncFilter, No key were changed by filter.");
}

/// Gives curves that end within the keys of the others keys for what they show there. New keys would change
/// that.
bool KFCurveFilterKeySync::WriteOutExtrapolations(std::span<KFCurve*> curves) const {
    KTime first = kPlusInfinity, last = kMinusInfinity;
    for (const KFCurve* curve : curves)
        if (const int count = curve->KeyGetCount(); count > 0) {
            first = std::min(first, curve->KeyGetTime(0));
            last = std::max(last, curve->KeyGetTime(count - 1));
        }

    KSdkVector<std::unique_ptr<KFCurve>> written;
    std::uint64_t keyCount = 0;
    for (const KFCurve* curve : curves) {
        // A cycle is as long as the keys: what is added on one side changes it on the other, too.
        const int count = curve->KeyGetCount();
        const bool startsLater =
            count > 0 && GetStartTime() < curve->KeyGetTime(0) && first < curve->KeyGetTime(0);
        const bool endsEarlier =
            count > 0 && curve->KeyGetTime(count - 1) < GetStopTime() && curve->KeyGetTime(count - 1) < last;
        const bool isLonger = startsLater || endsEarlier;
        written.push_back(CopyWithExtrapolatedKeys(*curve, isLonger ? first : kPlusInfinity,
                                                   isLonger ? last : kMinusInfinity));
        if (!written.back())
            return false;
        keyCount += written.back()->KeyGetCount();
    }
    if (keyCount > kMaxSampleCount)
        return false;
    for (std::size_t i = 0; i < written.size(); ++i)
        if (written[i]->KeyGetCount() != curves[i]->KeyGetCount())
            curves[i]->CopyFrom(*written[i]);
    return true;
}

bool KFCurveFilterKeySync::Apply(KFCurve** curves, int count) {
    if (count <= 1)
        return Fail(eLeftUnchanged, "KeySyncFilter, No key were changed by filter.");
    if (!AcceptCount(count))
        return false;

    // Each curve may get the keys of all others.
    std::int64_t keyCount = 0;
    for (const KFCurve* curve : std::span(curves, count))
        keyCount += curve->KeyGetCount();
    if (!HasMemoryFor(keyCount * count))
        return false;

    if (!WriteOutExtrapolations({curves, static_cast<std::size_t>(count)}))
        return Fail(eLeftUnchanged, "KeySyncFilter, The repetitions of the curves have too many keys.");

    std::deque<Member, ozaplugins_200602::KSdkAllocator<Member>> members;
    for (KFCurve* curve : std::span(curves, count))
        members.emplace_back(*curve, GetStartTime());

    // Visit the times at which any of the curves has a key, in their order.
    for (;;) {
        KTime time = kPlusInfinity;
        for (const Member& member : members)
            time = std::min(time, member.GetNextTime());
        if (time == kPlusInfinity || time > GetStopTime())
            break;
        for (Member& member : members)
            member.EnsureKey(time);
    }
    return true;
}

} // namespace ozaplugins_200602_KFCurve
