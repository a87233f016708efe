#include "kfcurve/kfcurverotationkeys.h"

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
    KFCurve* curves[3];
    for (int axis = 0; axis < 3; ++axis) {
        const int named = node.Find(kAxisNames[axis]);
        curves[axis] = node.Get(axis)->FCurveGet();
        if (!curves[axis] || (named >= 0 && named != axis))
            return;
    }
    std::copy_n(curves, 3, Curves);
}

KFCurveRotationNode::KFCurveRotationNode(KFCurve* const* curves) : mNode(CreateRotationNode(curves)) {}

KFCurveRotationNode::~KFCurveRotationNode() {
    for (int axis = 0; axis < 3; ++axis)
        mNode->Get(axis)->FCurveSet(nullptr);
}

KFCurveRotationKeys::KFCurveRotationKeys(const KFCurveRotationCurves& source) {
    for (int axis = 0; axis < 3; ++axis) {
        mCurves[axis] = KFCurveCreate();
        mCurves[axis]->CopyFrom(*source.Curves[axis], false);
    }
    mNode = CreateRotationNode(mCurves);
}

bool KFCurveRotationKeys::CopyFrom(const KFCurveRotationCurves& source, bool synchronise) {
    for (int axis = 0; axis < 3; ++axis)
        mCurves[axis]->CopyFrom(*source.Curves[axis]);
    KFCurveFilterKeySync keySync;
    if (synchronise && keySync.NeedApply(mCurves, 3))
        keySync.Apply(mCurves, 3);
    return !keySync.NeedApply(mCurves, 3);
}

KgeRVector KFCurveRotationKeys::GetAngles(int key) const {
    return {mCurves[0]->KeyGetValue(key), mCurves[1]->KeyGetValue(key), mCurves[2]->KeyGetValue(key)};
}

void KFCurveRotationKeys::SetAngles(int key, const KgeRVector& angles) {
    for (int axis = 0; axis < 3; ++axis)
        mCurves[axis]->KeySetValue(key, static_cast<float>(angles[axis]));
}

bool KFCurveRotationKeys::IsUsable(int key) const {
    // From here on, a curve's values are more than a degree apart.
    constexpr float limit = 1 << 24;
    return std::all_of(mCurves, mCurves + 3,
                       [key](const KFCurve* curve) { return std::fabs(curve->KeyGetValue(key)) < limit; });
}

int KFCurveRotationKeys::FindUsable(int key) const {
    while (key < GetCount() && !IsUsable(key))
        ++key;
    return key;
}

void KFCurveRotationKeys::Append(KTime time, const KgeRVector& angles) {
    for (int axis = 0; axis < 3; ++axis)
        mCurves[axis]->KeySet(mCurves[axis]->KeyGetCount(), time, static_cast<float>(angles[axis]),
                              kCurveCubic);
}

void KFCurveRotationKeys::Append(const KFCurveRotationKeys& source, int key) {
    for (int axis = 0; axis < 3; ++axis)
        mCurves[axis]->KeySet(mCurves[axis]->KeyGetCount(), source.mCurves[axis], key);
}

void KFCurveRotationKeys::ReplaceKeysOf(KFCurveNode& node, KTime start, KTime stop) const {
    node.Replace(mNode.get(), start, stop, false, true);
}

} // namespace ozaplugins_200602_KFCurve
