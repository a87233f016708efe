#pragma once

#include "host/scene.h"

namespace tavo {

/// Tangent types as the plug-in interface numbers them.
enum Tangent { Global, Fixed, Linear, Flat, Smooth, Step, Slow, Fast, Clamped, Plateau, StepNext };

/// An animation curve: keys in time order, times in seconds, values in internal units.
struct Curve : Object {
    /// One side of a key: x in seconds, y in value. An unweighted curve uses only the direction.
    struct Side {
        int type = Smooth;
        double x = 1, y = 0;
        /// The direction was told, so the type only holds as long as it gives the same one.
        bool isGiven = false;
    };

    struct Key {
        double time = 0;
        double value = 0;
        Side in, out;
        bool isTangentLocked = true;
        bool isWeightLocked = true;
    };

    std::vector<Key> keys;
    bool isWeighted = false;

    int GetKind() const override { return MFn::kGeneric; }
    std::string Describe() const override;

    /// The value at a time; the first and last keys' values hold outside the keys.
    double Evaluate(double time) const;
    /// The type that a side has in effect: Fixed when its direction was told and is not that of its type.
    int GetType(std::size_t key, bool in) const;
    /// The handle that a side has after its type is taken into account: x from the key, y beside it.
    Side GetTangent(std::size_t key, bool in) const;
    /// Keeps the keys in order; a key at the same time is replaced. Its index.
    std::size_t Add(const Key& key);

private:
    /// What the side's type gives by itself.
    Side GetOwnTangent(std::size_t key, bool in) const;
};

/// The curve node that drives a plug, straight or through the compound above it; null when none does.
Node* FindCurveNode(Plug& plug);
/// A new curve node that drives the plug. Null when the plug is locked or driven already.
Node* CreateCurveNode(Plug& plug);
/// The keys of a curve node.
const Curve& GetCurve(Node& curveNode);
/// The keys, to be changed at once: what they drive is worked out anew afterwards.
Curve& EditCurve(Node& curveNode);

} // namespace tavo
