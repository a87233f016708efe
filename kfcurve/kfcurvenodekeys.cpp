/*
 * Finds, adds and deletes keys across the curves of a node, measures the time they span, and
 * copies nodes together with their layers. Most methods visit the curves in a fixed order and keep
 * the result in a captured variable; arrays of values are consumed in that same order, and the
 * pointer returned stands behind the last value used. Copying handles one layer at a time and then
 * brings the chain of later layers into line with the source. Changes can call back into other
 * code, so copying checks after such steps that both nodes still live.
 */
#include "kfcurve/kfcurvelayeralgebra.h"
#include "kfcurve/kfcurvenode.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KFCurve {

namespace {

/// The key at a time, or -1. With a tolerance, the nearest key counts when it lies closer than that part of
/// the distance between keys.
int FindKey(const KFCurve& curve, KTime time, double tolerance, int* keyIndexHint = nullptr) {
    const int next = curve.KeyFindAtOrAfter(time, keyIndexHint);
    // Without tolerance only a key at exactly this time counts. The index may equal the key count
    // when no key follows, so it is checked before the key is read.
    if (tolerance == 0.0)
        return next < curve.KeyGetCount() && curve.KeyGetTime(next) == time ? next : -1;

    // The index has a fraction between keys. With a tolerance of 0.05, an index of 2.96 is 0.04
    // from key 3 and finds it, while 2.9 finds nothing.
    const double index = curve.KeyFind(time, keyIndexHint);
    const double nearest = std::round(index);
    const bool isNear = std::fabs(nearest - index) < tolerance;
    return isNear && index >= 0.0 && nearest < curve.KeyGetCount() ? static_cast<int>(nearest) : -1;
}

} // namespace

// Counting and finding keys.

int KFCurveNode::KeyGetCount(bool withLayers) const {
    int count = 0;
    VisitCurves(nullptr, withLayers, [&count](const KFCurve& curve) { count += curve.KeyGetCount(); });
    return count;
}

// Adds up the child at this index in this layer and each later one; layers without such a child
// add nothing.
int KFCurveNode::KeyGetCountOnChild(int childIndex) const {
    int count = 0;
    for (const KFCurveNode* layer = this; layer; layer = layer->mNextLayer)
        if (const KFCurveNode* child = layer->Get(childIndex))
            count += child->KeyGetCount(false);
    return count;
}

// The key passed in takes part: only a strictly earlier one replaces it, so a search can go on
// from an earlier result, and of equal times the first visited stays. Start with null for a fresh
// search.
void KFCurveNode::InternalKeyGetFirst(KFCurveKey*& key, const bool* channels, bool withLayers) const {
    VisitCurves(channels, withLayers, [&key](KFCurve& curve) {
        if (curve.KeyGetCount() > 0 && (!key || curve.KeyGetTime(0) < key->GetTime()))
            key = curve.KeyGetPtr(0);
    });
}

void KFCurveNode::InternalKeyGetLast(KFCurveKey*& key, const bool* channels, bool withLayers) const {
    VisitCurves(channels, withLayers, [&key](KFCurve& curve) {
        const int last = curve.KeyGetCount() - 1;
        if (last >= 0 && (!key || key->GetTime() < curve.KeyGetTime(last)))
            key = curve.KeyGetPtr(last);
    });
}

KTime KFCurveNode::GetFirstKeyTime(const bool* channels, bool withLayers) const {
    KFCurveKey* key = nullptr;
    InternalKeyGetFirst(key, channels, withLayers);
    // Without keys the first time is minus infinity and the last is plus infinity, the reverse of
    // what GetTimeSpan gives.
    return key ? key->GetTime() : kMinusInfinity;
}

KTime KFCurveNode::GetLastKeyTime(const bool* channels, bool withLayers) const {
    KFCurveKey* key = nullptr;
    InternalKeyGetLast(key, channels, withLayers);
    return key ? key->GetTime() : kPlusInfinity;
}

KTime KFCurveNode::GetPrevKeyTime(KTime time, const bool* channels) const {
    KTime previous = kMinusInfinity;
    VisitCurves(channels, false, [&](const KFCurve& curve) {
        // One before the first key at or after the time is the last key strictly before it. With
        // keys at 0, 10 and 20, time 10 gives index 1 and so the key at 0; time 25 gives index 3
        // and so the key at 20.
        const int index = curve.KeyFindAtOrAfter(time) - 1;
        if (index >= 0)
            previous = std::max(previous, curve.KeyGetTime(index));
    });
    // When no curve has an earlier key, the time comes back unchanged, so callers can tell by
    // comparing.
    return previous == kMinusInfinity ? time : previous;
}

KTime KFCurveNode::GetNextKeyTime(KTime time, const bool* channels, bool withLayers) const {
    KTime next = kPlusInfinity;
    VisitCurves(channels, withLayers, [&](const KFCurve& curve) {
        int index = curve.KeyFindAtOrAfter(time);
        // A key at the time itself is not the next one, so it is stepped over.
        if (index < curve.KeyGetCount() && curve.KeyGetTime(index) == time)
            ++index;
        if (index < curve.KeyGetCount())
            next = std::min(next, curve.KeyGetTime(index));
    });
    return next == kPlusInfinity ? time : next;
}

// Keys at a time.

int KFCurveNode::IsKey(const KTime& time, int* keyIndexHint, const bool* channels, double tolerance,
                       double minValue, double maxValue) const {
    int tested = 0, keyed = 0;
    IsKeyRecursive(time, tested, keyed, keyIndexHint, channels, tolerance, minValue, maxValue);
    // The result is 2 when each tested curve has a key, 1 when only some do, and 0 when none does.
    // With three curves tested and one keyed it is 1; with no curve tested it is 2, as both counts
    // are 0.
    return keyed == tested ? 2 : keyed != 0;
}

void KFCurveNode::IsKeyRecursive(const KTime& time, int& tested, int& keyed, int* keyIndexHint,
                                 const bool* channels, double tolerance, double minValue,
                                 double maxValue) const {
    // The counts are added to, not reset, so the caller sets them to zero first. A key whose value
    // lies outside the range counts as missing.
    VisitCurves(channels, false, [&](const KFCurve& curve) {
        ++tested;
        const int key = FindKey(curve, time, tolerance, keyIndexHint);
        if (key >= 0 && minValue <= curve.KeyGetValue(key) && curve.KeyGetValue(key) <= maxValue)
            ++keyed;
    });
}

bool KFCurveNode::DeleteKey(const KTime& time, const bool* channels, double tolerance) {
    bool hasDeleted = false;
    const bool isAlive = ChangeCurves(channels, [&](KFCurve& curve) {
        // At most one key goes from each curve, even if the tolerance would reach more.
        if (const int key = FindKey(curve, time, tolerance); key >= 0) {
            hasDeleted = true;
            curve.KeyRemove(key);
        }
    });
    // The candidate was worked out with the deleted key, so it is dropped, but only if the node
    // outlived the change.
    if (hasDeleted && isAlive)
        (mParent ? mParent : this)->ObjectLayerGet()->CandidateClear(0, true);
    return hasDeleted;
}

double* KFCurveNode::KeyAdd(KTime time, double* values) {
    ChangeCurves(nullptr, [&](KFCurve& curve) {
        KFCurveKey key;
        // The pointer is captured by reference, so each curve takes the next value and the caller
        // gets the advanced pointer.
        key.Set(time, static_cast<float>(*values++), kCurveCubic, kTangeantAuto, 0.0f, 0.0f);
        curve.KeyAdd(time, key);
    });
    return values;
}

double* KFCurveNode::KeyAppend(KTime time, double* values, bool continuity) {
    double angles[3];
    // The values are read through a pointer of their own, because it may point to the local
    // angles. The caller's pointer advances beside it and is the one returned.
    double* source = values;
    if (continuity && HasMemberCurves(3)) {
        GetContinuousRotation(angles, values, time);
        source = angles;
    }
    VisitCurves(nullptr, false, [&](KFCurve& curve) {
        curve.KeyAppendFast(time, static_cast<float>(*source++));
        ++values;
    });
    return values;
}

void KFCurveNode::GetContinuousRotation(double* result, const double* rotation, KTime time) const {
    if (!HasMemberCurves(3))
        return;
    double reference[3];
    // The reference is the rotation at the latest key before this time on any of the curves. If
    // there is none, GetPrevKeyTime returns the time itself, and the curves' values there serve
    // instead.
    Evaluate(reference, GetPrevKeyTime(time));
    GetContinuousAngles(result, rotation, reference, mRotationOrder);
}

// Intervals and default values.

bool KFCurveNode::GetAnimationInterval(KTime& start, KTime& stop) const {
    return GetAnimationIntervalRecursive(start, stop);
}

// The interval passed in is only ever widened: 5 to 8 with keys from 2 to 6 becomes 2 to 8. Set
// both ends beforehand; without keys they stay as they are and the result is false.
bool KFCurveNode::GetAnimationIntervalRecursive(KTime& start, KTime& stop) const {
    bool hasKeys = false;
    VisitCurves(nullptr, true, [&](const KFCurve& curve) {
        if (curve.KeyGetCount() == 0)
            return;
        hasKeys = true;
        start = std::min(start, curve.KeyGetTime(0));
        stop = std::max(stop, curve.KeyGetTime(curve.KeyGetCount() - 1));
    });
    return hasKeys;
}

void KFCurveNode::GetTimeSpan(KTime& start, KTime& stop) const {
    // Starting with the ends reversed lets the first key found set both. Without keys they remain
    // reversed.
    start = kPlusInfinity;
    stop = kMinusInfinity;
    GetAnimationIntervalRecursive(start, stop);
}

double* KFCurveNode::GetValue(double* values) const {
    VisitCurves(nullptr, false, [&values](const KFCurve& curve) { *values++ = curve.GetValue(); });
    return values;
}

double* KFCurveNode::SetValue(double* values) {
    ChangeCurves(nullptr, [&values](KFCurve& curve) { curve.SetValue(static_cast<float>(*values++)); });
    return values;
}

// Copying.

void KFCurveNode::CopyFrom(KFCurveNode* source, bool moveCurves) {
    if (source == this)
        return;
    KFCurveWatch watch(this), sourceWatch(source);
    SingleLayerCopyFrom(source, moveCurves);
    if (watch.IsAlive() && sourceWatch.IsAlive())
        LayerCopyFromRecursive(source, moveCurves);
}

void KFCurveNode::SingleLayerCopyFrom(KFCurveNode* source, bool moveCurves) {
    if (source == this)
        return;
    KFCurveWatch watch(this), sourceWatch(source);
    const auto isAlive = [&] { return watch.IsAlive() && sourceWatch.IsAlive(); };
    SetCandidate(source->GetCandidate());
    mRotationOrder = source->mRotationOrder;
    SetFlag(eUseQuaternion, source->GetUseQuaternion());
    TellOfChangedValues();
    if (source->mCurve && moveCurves) {
        // The curve has an owner again before anyone hears of it.
        FCurveReplace(source->ExchangeCurve(nullptr));
        if (sourceWatch.IsAlive())
            source->CallbackAddEvent(kNodeCurveChanged);
    } else if (source->mCurve && mCurve)
        mCurve->CopyFrom(*source->mCurve);
    else if (source->mCurve)
        FCurveSet(source->mCurve->Copy());

    // The type comes before the children because it can change their number. If this node has
    // three and a quaternion source has four, W is added here first, so that the loop below
    // reaches it too.
    if (isAlive())
        SetLayerType(source->mLayerType, nullptr);
    // Children are paired by index, and surplus ones on either side are left alone. Each brings
    // its own layers along through CopyFrom.
    for (int i = 0; isAlive() && i < std::min(GetCount(), source->GetCount()); ++i)
        mChildren[i]->CopyFrom(source->mChildren[i], moveCurves);
}

void KFCurveNode::LayerCopyFromRecursive(KFCurveNode* source, bool moveCurves) {
    KFCurveNode* layer = this;
    // Both chains are walked in order of rising id. If this node has layers 1 and 3 and the source
    // has 2 and 3, layer 1 is destroyed, 2 is inserted, and 3 is kept and overwritten.
    for (KFCurveNode* wanted = source->mNextLayer; wanted; wanted = wanted->mNextLayer) {
        KFCurveWatch sourceWatch(wanted);
        // Layers that the source lacks are destroyed, and those that are missing created.
        while (layer->mNextLayer && layer->mNextLayer->mLayerId < wanted->mLayerId) {
            KFCurveWatch watch(layer);
            // The layer to be destroyed first gives up its followers, which are linked in its
            // place.
            layer->LayerSet(layer->mNextLayer->ExchangeNextLayer(nullptr), true);
            if (!watch.IsAlive() || !sourceWatch.IsAlive())
                return;
        }
        const bool exists = layer->mNextLayer && layer->mNextLayer->mLayerId == wanted->mLayerId;
        layer = exists ? layer->mNextLayer : layer->LayerInsert(wanted->mLayerId);
        if (!layer || !sourceWatch.IsAlive())
            return;
        KFCurveWatch watch(layer);
        layer->SingleLayerCopyFrom(wanted, moveCurves);
        if (!watch.IsAlive() || !sourceWatch.IsAlive())
            return;
    }
    // What still follows lies beyond the last layer of the source. If the source has no further
    // layers, the loop never ran and this cuts off the whole chain.
    layer->LayerSet(nullptr, true);
}

KFCurveNode* KFCurveNode::SingleLayerCopy(KTime start, KTime stop) {
    auto* copy = new KFCurveNode(GetName(), GetTimeWarpName(), GetDataType(), mLayerType, mLayerId);
    if (!copy)
        return nullptr;
    copy->mRotationOrder = mRotationOrder;
    copy->SetFlag(eUseQuaternion, GetUseQuaternion());
    copy->SetCandidate(GetCandidate());
    if (mCurve)
        copy->FCurveSet(mCurve->Copy(start, stop));
    for (KFCurveNode* child : mChildren) {
        // A copy that lacks a child would shift the order of values, so it is given up as a whole.
        if (!copy->AddNew(child->Copy(start, stop))) {
            copy->Destroy();
            return nullptr;
        }
    }
    return copy;
}

KFCurveNode* KFCurveNode::Copy(KTime start, KTime stop) {
    KFCurveNode* copy = SingleLayerCopy(start, stop);
    if (!copy)
        return nullptr;
    copy->LayerCopyFromRecursive(this);
    // Copying a layer takes over only its quaternion flag, so the remaining flags of later layers
    // follow here. The chains were just matched, so both can be walked in step.
    for (KFCurveNode *layer = copy->mNextLayer, *source = mNextLayer; layer && source;
         layer = layer->mNextLayer, source = source->mNextLayer)
        layer->mFlags = source->mFlags;
    return copy;
}

} // namespace ozaplugins_200602_KFCurve
