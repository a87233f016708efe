/*
 * Folds the values of a node's layers into one, and works back from a wanted total to what one
 * layer has to hold. A chain evaluates the layers that take part, each at its own time, and keeps
 * their values; composing runs through them from the top down, while solving peels them off from
 * both sides. Both take their arithmetic from a rule made from a node's layer type, value count
 * and rotation order. The functions for chains in parts use the same chain with a filter.
 */
#include "kfcurve/kfcurvelayeralgebra.h"

#include "kbaselib/kvector.h"
#include "kfcurve/kfcurvecontinuousrotation.h"
#include "kfcurve/kfcurvenode.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr int kMaxValues = KFCurveNode::kMaxLayeredValues;

// Takes the number of curves in the tree or of children, whichever is more: three children with
// one curve between them give 3. The cap keeps the rule's loops within vectors of kMaxValues.
KFCurveLayerRule GetRule(const KFCurveNode* node) {
    const int valueCount = std::max(node->GetValueCount(), node->GetCount());
    return {node->GetLayerType(), std::min(valueCount, kMaxValues), node->GetRotationOrder()};
}

} // namespace

// Layer types.

bool KFCurveLayerRule::IsUsable() const {
    switch (LayerType) {
    case 0:
    case KFCL_ADD:
    case KFCL_MULT:
        return true;
    case KFCL_EULER_XYZ:
        return ValueCount == 3;
    case KFCL_QUAT:
        return ValueCount == 4;
    default:
        return false;
    }
}

// Sums and products read both inputs at an index before they write it, and angles pass through
// matrices first, so there the result may lie on either input. The order of below and above
// matters for rotations.
void KFCurveLayerRule::Compose(double* result, const double* below, const double* above) const {
    const KKVRotationOrder order(RotationOrder);
    KgeRMatrix belowRotation, aboveRotation;
    switch (LayerType) {
    case 0:
    case KFCL_ADD:
        for (int i = 0; i < ValueCount; ++i)
            result[i] = below[i] + above[i];
        break;
    case KFCL_MULT:
        for (int i = 0; i < ValueCount; ++i)
            result[i] = below[i] * above[i];
        break;
    case KFCL_EULER_XYZ:
        order.V2M(belowRotation, below);
        order.V2M(aboveRotation, above);
        order.M2V(result, KmRR(belowRotation, belowRotation, aboveRotation));
        break;
    case KFCL_QUAT:
        KmQQ(result, below, above);
        break;
    }
}

void KFCurveLayerRule::Invert(double* result, const double* values) const {
    const KKVRotationOrder order(RotationOrder);
    KgeRMatrix rotation;
    switch (LayerType) {
    case 0:
    case KFCL_ADD:
        for (int i = 0; i < ValueCount; ++i)
            result[i] = 0.0 - values[i];
        break;
    case KFCL_MULT:
        for (int i = 0; i < ValueCount; ++i)
            result[i] = values[i] == 0.0 ? 0.0 : 1.0 / values[i];
        break;
    case KFCL_EULER_XYZ:
        order.V2M(rotation, values);
        order.M2V(result, KmRi(rotation, rotation));
        break;
    case KFCL_QUAT:
        // The conjugate undoes a quaternion of length 1; the fourth component is the real one.
        for (int i = 0; i < 3; ++i)
            result[i] = 0.0 - values[i];
        result[3] = values[3];
        break;
    }
}

// Chains of layers.

KFCurveLayerChain::KFCurveLayerChain(KFCurveNode& node, KTime time, int* keyIndexHint, bool candidate,
                                     const Filter& filter) {
    const int valueCount = node.GetValueCount();
    for (KFCurveNode* layer = &node; layer && valueCount <= kMaxValues; layer = layer->LayerGet()) {
        // A layer of another size is left out before its time warp counts, whereas one that the
        // filter refuses has already warped the time for those above it.
        if (layer->GetValueCount() != valueCount)
            continue;
        if (layer != &node)
            time = layer->GetWarpedTime(time, candidate);
        if (filter && !filter(*layer))
            continue;
        Layer entry{layer, {}};
        layer->EvaluateOwnValues(entry.Values, time, layer == &node ? keyIndexHint : nullptr, candidate);
        mLayers.Add(entry);
    }
}

// Goes from the top down, since a layer's type governs all that lies above it. With 1 (add), 2
// (multiply) and 3 on top, the result runs 3, 2 * 3 = 6, 1 + 6 = 7. A layer without a usable rule
// starts over with its own values.
void KFCurveLayerChain::Compose(double* result, int first) const {
    for (int i = mLayers.GetCount() - 1; i >= first; --i) {
        const Layer& layer = mLayers[i];
        const KFCurveLayerRule rule = GetRule(layer.Node);
        if (i == mLayers.GetCount() - 1 || !rule.IsUsable())
            std::copy_n(layer.Values, rule.ValueCount, result);
        else
            rule.Compose(result, layer.Values, result);
    }
}

void KFCurveLayerChain::Solve(double* result, const double* target, int layerId) const {
    // Without memory, no layer takes part.
    if (begin() == end())
        return;
    // The ids must ascend along the chain. This finds the layer itself or, if it is missing, the
    // place where it would be, which may be the end.
    const Layer* const solved =
        std::find_if(begin(), end(), [layerId](const Layer& layer) { return layer.GetId() >= layerId; });
    const bool exists = solved != end() && solved->GetId() == layerId;

    bool isUnsolvable[kMaxValues] = {};
    double undoing[kMaxValues];
    const auto invert = [&](const double* values, const KFCurveLayerRule& rule) {
        rule.Invert(undoing, values);
        for (int i = 0; i < rule.ValueCount; ++i)
            isUnsolvable[i] |= rule.LayerType == KFCL_MULT && values[i] == 0.0;
    };

    // Take off what lies below, layer by layer.
    std::copy_n(target, GetRule(begin()->Node).ValueCount, result);
    // Undoing goes on the lower side, from the first layer up. With 1 (add) and 2 (multiply) below
    // and a target of 7, it leaves 7 - 1 = 6, then 6 * 0.5 = 3.
    for (const Layer* layer = begin(); layer != solved; ++layer) {
        const KFCurveLayerRule rule = GetRule(layer->Node);
        if (rule.IsUsable()) {
            invert(layer->Values, rule);
            rule.Compose(result, undoing, result);
        }
    }

    // What lies above is laid over the layer as a whole. A missing one will be of the type of that below it.
    const Layer* const above = solved + exists;
    const KFCurveLayerRule rule = GetRule((exists || solved == begin() ? solved : solved - 1)->Node);
    // The layers above count as one value, undone on the upper side. With 1 (add) below, 3 above
    // and a target of 7, a multiplying layer gets 6 * (1 / 3) = 2.
    if (above != end() && rule.IsUsable()) {
        double composed[kMaxValues];
        Compose(composed, static_cast<int>(above - begin()));
        invert(composed, rule);
        rule.Compose(result, result, undoing);
    }
    // A zero factor spoils just the value at its own index. An existing layer keeps what it has
    // there; a missing one gets the neutral factor 1.
    for (int i = 0; i < rule.ValueCount; ++i)
        if (isUnsolvable[i])
            result[i] = exists ? solved->Values[i] : 1.0;
}

// Angles.

const int* GetEulerAxes(int rotationOrder) {
    const bool hasRow = rotationOrder >= 0 && rotationOrder < kSphericalOrder;
    return KmEulerAxis[hasRow ? rotationOrder : 0];
}

bool RepeatsFirstAxis(int rotationOrder) {
    return rotationOrder >= 0 && rotationOrder < kSphericalOrder && rotationOrder % 2 == 1;
}

bool GetContinuousAngles(double* result, const double* rotation, const double* reference, int rotationOrder) {
    if (rotationOrder != kSphericalOrder)
        return KVNGetContinuousRotation(result, rotation, reference, GetEulerAxes(rotationOrder),
                                        RepeatsFirstAxis(rotationOrder));
    // Found before the copy, because the result may be the same array as the reference.
    const double twist = MoveNear(rotation[0], reference[0]);
    std::copy_n(rotation, 3, result);
    result[0] = twist;
    return false;
}

bool AxisAlignmentInEulerAngle(double* origin, double* from, double* to, double* outAngles) {
    using ozaplugins_200602::KOzaVector4;
    const auto toVector = [](const double* point) { return KOzaVector4(point[0], point[1], point[2], 0); };
    KOzaVector4 angles;
    KOzaVector4::AxisAlignmentInEulerAngle(toVector(origin), toVector(from), toVector(to), angles);
    std::copy_n(&angles[0], 3, outAngles);
    return true;
}

// The arithmetic of nodes.

void AddValuesAlongLayerType(KFCurveNode* layer, double* out, double* base, double* value) {
    GetRule(layer).Compose(out, base, value);
}

void AddValuesAlongLayerType_KFCL_ADD(KFCurveNode* layer, double* out, double* base, double* value) {
    KFCurveLayerRule{KFCL_ADD, GetRule(layer).ValueCount}.Compose(out, base, value);
}

void AddValuesAlongLayerType_KFCL_EULER_XYZ(KFCurveNode*, double* out, double* base, double* value) {
    KFCurveLayerRule{KFCL_EULER_XYZ}.Compose(out, base, value);
}

void AddValuesAlongLayerType_KFCL_MULT(KFCurveNode* layer, double* out, double* base, double* value) {
    KFCurveLayerRule{KFCL_MULT, GetRule(layer).ValueCount}.Compose(out, base, value);
}

void AddValuesAlongLayerType_KFCL_QUAT(KFCurveNode*, double* out, double* base, double* value) {
    KFCurveLayerRule{KFCL_QUAT}.Compose(out, base, value);
}

void InverseValuesAlongLayerType(KFCurveNode* node, double* out, double* value) {
    GetRule(node).Invert(out, value);
}

// Chains in parts.

void KFCurve_CandidateEvaluateInLayersRecursive(KFCurveNode* layer, double* values, KTime time,
                                                KArrayTemplate<int>* layerIds, int index, int* keyIndexHint) {
    // Ids and layers both ascend, so one index moves along with the chain. With ids 1 and 4 and
    // layers 0, 1, 3 and 4, the index stands at 4 when layer 3 is refused, and layer 4 then
    // matches.
    const KFCurveLayerChain chain(*layer, time, keyIndexHint, false, [&](const KFCurveNode& candidate) {
        while (layerIds && index < layerIds->GetCount() && (*layerIds)[index] < candidate.GetLayerID())
            ++index;
        return !layerIds || (index < layerIds->GetCount() && (*layerIds)[index] == candidate.GetLayerID());
    });
    if (chain.begin() == chain.end())
        return;
    double composed[kMaxValues] = {};
    chain.Compose(composed);
    // The first node's type lays the layers over the values, even when the filter left that node
    // out.
    AddValuesAlongLayerType(layer, values, values, composed);
}

void KFCurve_PrepareForSolving(KFCurveNode* node, KArrayTemplate<int>* layerIds, int layerId,
                               KArrayTemplate<KFCurveNode*>& below, KArrayTemplate<KFCurveNode*>& above) {
    // Appends in the order of the chain, which KFCurve_CandidateSolveInLayers counts on. The layer
    // to be solved goes in neither list.
    for (KFCurveNode* layer = node; layer; layer = layer->LayerGet()) {
        const int id = layer->GetLayerID();
        if (id == layerId || (layerIds && layerIds->Find(id) < 0))
            continue;
        (id < layerId ? below : above).Add(layer);
    }
}

void KFCurve_CandidateSolveInLayers(KFCurveNode* node, double* result, double* target, KTime time,
                                    KArrayTemplate<KFCurveNode*>& below, KArrayTemplate<KFCurveNode*>& above,
                                    int layerId, int* keyIndexHint, double* reference) {
    // Both lists run along the chain.
    int nextBelow = 0, nextAbove = 0;
    // A match moves its list on and lets the layer in. Just the next entry of each list is
    // compared, so a node out of the chain's order would hold up its list.
    const KFCurveLayerChain chain(*node, time, keyIndexHint, false, [&](const KFCurveNode& layer) {
        if (below[nextBelow] == &layer)
            return ++nextBelow > 0;
        if (above[nextAbove] == &layer)
            return ++nextAbove > 0;
        return layer.GetLayerID() == layerId;
    });
    if (chain.begin() == chain.end())
        std::copy_n(target, GetRule(node).ValueCount, result);
    else
        chain.Solve(result, target, layerId);
    // Angles taken from a matrix cannot tell whole turns, so they are moved next to the reference
    // here.
    if (node->GetLayerType() == KFCL_EULER_XYZ)
        GetContinuousAngles(result, result, reference, node->GetRotationOrder());
}

} // namespace ozaplugins_200602_KFCurve
