/*
 * Builds rotation nodes from short tables of angles and reads the key values of one axis back, so
 * that tests can state both as plain numbers. The returned owner frees the node.
 */
#pragma once

#include "kfcurve/kfcurvelayeralgebra.h"
#include "tests/kfcurve/nodes.h"

#include <utility>
#include <vector>

namespace ozaplugins_200602_KFCurve {

using Angles = std::vector<double>;

/// A rotation node with keys of all three angles at these seconds.
inline KFCurveNodeOwner CreateRotation(const std::vector<std::pair<double, Angles>>& keys) {
    KFCurveNodeOwner node(CreateNode("R", ozaplugins_200602_KBaselib::KDataTypeLclRotation::DataType, {}));
    node->SetLayerType(KFCL_EULER_XYZ, nullptr);
    // Every entry needs three angles, as the index is not checked. They are stored as floats, so
    // values read back may be rounded.
    for (const auto& [seconds, angles] : keys)
        for (int axis = 0; axis < 3; ++axis)
            AddKeys(*node->Get(axis)->FCurveGet(), {{seconds, static_cast<float>(angles[axis])}});
    return node;
}

inline std::vector<double> GetKeyValues(const KFCurveNode& node, int axis) {
    const KFCurve& curve = *node.Get(axis)->FCurveGet();
    std::vector<double> values;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        values.push_back(curve.KeyGetValue(i));
    return values;
}

} // namespace ozaplugins_200602_KFCurve
