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
constexpr int kSphericalOrder = 12;

KFCurveLayerRule GetRule(const KFCurveNode* node) {
    const int valueCount = std::max(node->GetValueCount(), node->GetCount());
    return {node->GetLayerType(), std::min(valueCount, kMaxValues), node->GetRotationOrder()};
}

/// The layers of a list, laid over values that change nothing.
struct ComposedLayers {
    double Values[kMaxValues] = {};

    ComposedLayers(const KFCurveNode* node, const KArrayTemplate<KFCurveNode*>& layers, KTime time,
                   int* keyIndexHint) {
        node->GetZeroValues(Values);
        for (KFCurveNode* layer : layers) {
            double own[kMaxValues];
            if (EvaluateLayer(own, layer, node->GetValueCount(), time, keyIndexHint))
                GetRule(layer).Compose(Values, Values, own);
        }
    }
};

} // namespace

// Layer types.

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
        for (int i = 0; i < 3; ++i)
            result[i] = 0.0 - values[i];
        result[3] = values[3];
        break;
    }
}

bool EvaluateLayer(double* values, KFCurveNode* layer, int valueCount, KTime time, int* keyIndexHint) {
    if (valueCount > kMaxValues || layer->GetValueCount() != valueCount)
        return false;
    std::fill_n(values, kMaxValues, 0.0);
    layer->EvaluateSpecificLayer(values, time, layer->GetLayerID(), keyIndexHint);
    return true;
}

void KeepUnsolvableFactors(double* result, const double* otherFactors, KFCurveNode* node, int layerId,
                           KTime time, int* keyIndexHint) {
    const int valueCount = GetRule(node).ValueCount;
    if (std::find(otherFactors, otherFactors + valueCount, 0.0) == otherFactors + valueCount)
        return;
    double present[kMaxValues];
    KFCurveNode* layer = node->GetLayerNode(layerId);
    const bool exists = layer && EvaluateLayer(present, layer, node->GetValueCount(), time, keyIndexHint);
    for (int i = 0; i < valueCount; ++i)
        if (otherFactors[i] == 0.0)
            result[i] = exists ? present[i] : 1.0;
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
    std::copy_n(rotation, 3, result);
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

// Chains of layers.

void KFCurve_CandidateEvaluateInLayersRecursive(KFCurveNode* layer, double* values, KTime time,
                                                KArrayTemplate<int>* layerIds, int index, int* keyIndexHint) {
    const int valueCount = layer->GetValueCount();
    for (; layer; layer = layer->LayerGet()) {
        if (layerIds) {
            while (index < layerIds->GetCount() && (*layerIds)[index] < layer->GetLayerID())
                ++index;
            if (index >= layerIds->GetCount())
                return;
            if ((*layerIds)[index] != layer->GetLayerID())
                continue;
        }
        double own[kMaxValues];
        if (EvaluateLayer(own, layer, valueCount, time, keyIndexHint))
            AddValuesAlongLayerType(layer, values, values, own);
    }
}

void KFCurve_PrepareForSolving(KFCurveNode* node, KArrayTemplate<int>* layerIds, int layerId,
                               KArrayTemplate<KFCurveNode*>& below, KArrayTemplate<KFCurveNode*>& above) {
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
    const KFCurveLayerRule rule = GetRule(node);
    const ComposedLayers belowLayers(node, below, time, keyIndexHint);
    const ComposedLayers aboveLayers(node, above, time, keyIndexHint);

    // Undo what lies below before the target, and what lies above after it.
    double undoing[kMaxValues];
    std::copy_n(target, rule.ValueCount, result);
    if (below.GetCount() > 0) {
        rule.Invert(undoing, belowLayers.Values);
        rule.Compose(result, undoing, result);
    }
    if (above.GetCount() > 0) {
        rule.Invert(undoing, aboveLayers.Values);
        rule.Compose(result, result, undoing);
    }

    if (rule.LayerType == KFCL_EULER_XYZ)
        GetContinuousAngles(result, result, reference, node->GetRotationOrder());
    if (rule.LayerType == KFCL_MULT) {
        double factors[kMaxValues];
        rule.Compose(factors, belowLayers.Values, aboveLayers.Values);
        KeepUnsolvableFactors(result, factors, node, layerId, time, keyIndexHint);
    }
}

} // namespace ozaplugins_200602_KFCurve
