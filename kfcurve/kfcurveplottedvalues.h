#pragma once

#include "kfcurve/kfcurvelayeralgebra.h"
#include "kfcurve/kfcurvenode.h"

#include <algorithm>

namespace ozaplugins_200602_KFCurve {

// A node that can be plotted has each of its values in a curve of its own: that of the node, or that of a
// child.

/// The node that owns the curve of a value; null when there is none.
inline KFCurveNode* GetValueNode(KFCurveNode& node, int index) {
    if (node.GetCount() == 0)
        return index == 0 ? &node : nullptr;
    return index < node.GetCount() ? node.Get(index) : nullptr;
}

inline KFCurve* GetValueCurve(KFCurveNode& node, int index) {
    const KFCurveNode* valueNode = GetValueNode(node, index);
    return valueNode ? valueNode->FCurveGet() : nullptr;
}

/// 0 for a node of another shape, and for one with more values than layers can have.
inline int GetPlottedValueCount(KFCurveNode& node) {
    const int count = node.GetCount() > 0 ? node.GetCount() : 1;
    if (count > KFCurveNode::kMaxLayeredValues || node.GetValueCount() != count)
        return 0;
    for (int i = 0; i < count; ++i)
        if (!GetValueCurve(node, i))
            return 0;
    return count;
}

/// The values of all layers, or of those listed, together.
inline void EvaluateLayers(double (&values)[KFCurveNode::kMaxLayeredValues], KFCurveNode& node, KTime time,
                           KArrayTemplate<int>* layerIds = nullptr, int* keyIndexHint = nullptr) {
    std::fill_n(values, KFCurveNode::kMaxLayeredValues, 0.0);
    node.GetZeroValues(values);
    KFCurve_CandidateEvaluateInLayersRecursive(&node, values, time, layerIds, 0, keyIndexHint);
}

} // namespace ozaplugins_200602_KFCurve
