/*
 * Reads, aligns and rewrites the X, Y and Z curves of a rotation, so that one key index means one
 * time in all three. KFCurveRotationCurves only borrows curves, while KFCurveRotationKeys edits
 * copies in a node of its own. After CopyFrom, a key index is valid across the curves only if it
 * returned true, since count and time are read from X alone. ReplaceKeysOf finally hands the keys
 * to a node.
 */
#include "kfcurve/kfcurverotationkeys.h"

#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvefilterkeysync.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr const char* kAxisNames[] = {"X", "Y", "Z"};

std::unique_ptr<KFCurveNode> CreateRotationNode(KFCurve* const* curves) {
    std::unique_ptr<KFCurveNode> node(new KFCurveNode("R", "R", nullptr, KFCL_EULER_XYZ, 0));
    for (int axis = 0; axis < 3; ++axis)
        node->FindOrCreate(kAxisNames[axis], false)->FCurveSet(curves[axis]);
    return node;
}

} // namespace

KFCurveRotationCurves::KFCurveRotationCurves(const KFCurveNode& node) {
    if (node.GetLayerType() != KFCL_EULER_XYZ || node.GetCount() != 3)
        return;
    // Collected aside, so that a check that fails at a later axis leaves Curves[0] null and the
    // object tests false.
    KFCurve* curves[3];
    for (int axis = 0; axis < 3; ++axis) {
        // A name that is not found is accepted and the place decides, but "X" found at 1 instead
        // of 0 refuses the node.
        const int named = node.Find(kAxisNames[axis]);
        curves[axis] = node.Get(axis)->FCurveGet();
        if (!curves[axis] || (named >= 0 && named != axis))
            return;
    }
    std::copy_n(curves, 3, Curves);
}

bool KFCurveRotationCurves::HaveKeysAtSameTimes() const {
    const int count = Curves[0]->KeyGetCount();
    for (const KFCurve* curve : {Curves[1], Curves[2]}) {
        if (curve->KeyGetCount() != count)
            return false;
        for (int key = 0; key < count; ++key)
            if (curve->KeyGetTime(key) != Curves[0]->KeyGetTime(key))
                return false;
    }
    return true;
}

void KFCurveRotationCurves::JoinCloseKeys() const {
    int next[3] = {};
    const auto getNextTime = [&](int axis) {
        const KFCurve& curve = *Curves[axis];
        return next[axis] < curve.KeyGetCount() ? curve.KeyGetTime(next[axis]) : kPlusInfinity;
    };
    for (;;) {
        // Distances count from the earliest pending key and do not chain. With X at 0, Y at 0.6
        // and Z at 1.2 epsilon, Y moves to 0, while Z stays and starts the next round.
        const KTime time = std::min({getNextTime(0), getNextTime(1), getNextTime(2)});
        if (time == kPlusInfinity)
            return;
        for (int axis = 0; axis < 3; ++axis) {
            const KTime own = getNextTime(axis);
            if (own == kPlusInfinity ||
                GetTicksBetween(time, own) >= static_cast<std::uint64_t>(gsTimeEpsilon.GetTicks()))
                continue;
            if (own != time)
                Curves[axis]->KeySetTime(next[axis], time);
            ++next[axis];
        }
    }
}

KgeRVector KFCurveRotationCurves::GetAngles(int key) const {
    return {Curves[0]->KeyGetValue(key), Curves[1]->KeyGetValue(key), Curves[2]->KeyGetValue(key)};
}

bool KFCurveRotationCurves::IsUsable(int key) const {
    // From here on, a curve's values are more than a degree apart.
    constexpr float limit = 1 << 24;
    // A NaN fails this comparison, so it is refused together with infinities and huge angles.
    return std::all_of(Curves, Curves + 3,
                       [key](const KFCurve* curve) { return std::fabs(curve->KeyGetValue(key)) < limit; });
}

int KFCurveRotationCurves::FindUsable(int key) const {
    // The count is tested first, so no key behind the last is read. If keys 0 and 1 of three are
    // unusable, a search from 0 gives 2.
    while (key < Curves[0]->KeyGetCount() && !IsUsable(key))
        ++key;
    return key;
}

KFCurveRotationNode::KFCurveRotationNode(KFCurve* const* curves) : mNode(CreateRotationNode(curves)) {}

KFCurveRotationNode::~KFCurveRotationNode() {
    // Detaches the curves before mNode is destroyed, because they belong to the caller.
    for (int axis = 0; axis < 3; ++axis)
        mNode->Get(axis)->FCurveSet(nullptr);
}

KFCurveRotationKeys::KFCurveRotationKeys(const KFCurveRotationCurves& source) {
    KFCurve* curves[3];
    for (int axis = 0; axis < 3; ++axis) {
        curves[axis] = KFCurveCreate();
        curves[axis]->CopyFrom(*source.Curves[axis], false);
    }
    mNode = CreateRotationNode(curves);
    mCurves = KFCurveRotationCurves(*mNode);
}

bool KFCurveRotationKeys::CopyFrom(const KFCurveRotationCurves& source, bool synchronise) {
    for (int axis = 0; axis < 3; ++axis)
        mCurves.Curves[axis]->CopyFrom(*source.Curves[axis]);
    if (synchronise && !mCurves.HaveKeysAtSameTimes()) {
        // Joining must come first, or keys a few ticks apart would each be given partners in the
        // other curves instead of becoming one. Only the copies change, not the source.
        mCurves.JoinCloseKeys();
        KFCurveFilterKeySync().Apply(mCurves.Curves, 3);
    }
    return mCurves.HaveKeysAtSameTimes();
}

void KFCurveRotationKeys::SetAngles(int key, const KgeRVector& angles) {
    for (int axis = 0; axis < 3; ++axis)
        mCurves.Curves[axis]->KeySetValue(key, static_cast<float>(angles[axis]));
}

void KFCurveRotationKeys::Append(KTime time, const KgeRVector& angles) {
    for (int axis = 0; axis < 3; ++axis)
        mCurves.Curves[axis]->KeySet(mCurves.Curves[axis]->KeyGetCount(), time,
                                     static_cast<float>(angles[axis]), kCurveCubic);
}

void KFCurveRotationKeys::Append(const KFCurveRotationKeys& source, int key) {
    for (int axis = 0; axis < 3; ++axis)
        mCurves.Curves[axis]->KeySet(mCurves.Curves[axis]->KeyGetCount(), source.mCurves.Curves[axis], key);
}

void KFCurveRotationKeys::ReplaceKeysOf(KFCurveNode& node, KTime start, KTime stop) const {
    node.Replace(mNode.get(), start, stop, false, true);
}

} // namespace ozaplugins_200602_KFCurve
