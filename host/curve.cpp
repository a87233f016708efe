/*
 * Evaluates keyed animation curves and ties them to the scene. When a curve node's output is
 * computed, its curve is asked for the value at the scene's current time: the two keys around that
 * time are found, their tangents are taken as given or worked out from the neighbours, and the
 * cubic Bezier between them is solved for time and then read for the value. Other functions find,
 * create and edit the nodes that hold curves. Searching needs keys sorted by time with no two
 * alike; Add keeps them so, and code that writes the key list directly must do the same.
 */
#include "host/curve.h"

#include "host/nodetypes.h"
#include "host/script.h"

#include <algorithm>
#include <cmath>

namespace tavo {

namespace {

/// The slope of the line between two keys.
double GetSlope(const Curve::Key& a, const Curve::Key& b) {
    // Keys at the same time would divide by zero, so they count as level. Swapping the keys gives
    // the same slope, which lets GetOwnTangent pass an earlier neighbour second.
    return b.time == a.time ? 0 : (b.value - a.value) / (b.time - a.time);
}

/// One coordinate of a cubic Bezier curve.
double GetBezier(double p0, double p1, double p2, double p3, double u) {
    const double v = 1 - u;
    return v * v * v * p0 + 3 * v * v * u * p1 + 3 * v * u * u * p2 + u * u * u * p3;
}

} // namespace

// A given tangent keeps the name Linear or Flat only while its direction still agrees with the
// keys around it. Given tangents of the other computed types, such as Smooth, count as Fixed.
int Curve::GetType(std::size_t key, bool in) const {
    const Side& side = in ? keys[key].in : keys[key].out;
    const bool isStep = side.type == Step || side.type == StepNext;
    if (!side.isGiven || isStep || side.type == Fixed)
        return side.type;
    const bool hasNeighbour = in ? key > 0 : key + 1 < keys.size();
    if (side.type == Linear || side.type == Flat) {
        const Side own = GetOwnTangent(key, in);
        const double wanted = own.y / own.x;
        // With x at 0, y is taken as the slope itself.
        const double given = side.x == 0 ? side.y : side.y / side.x;
        // Tangents are told in single precision.
        const bool fits = std::abs(wanted - given) <= 1e-5 * (1 + std::abs(wanted));
        // A linear tangent at the open end of the curve has no line to be compared with, so it
        // keeps its type.
        if (fits || (side.type == Linear && !hasNeighbour))
            return side.type;
    }
    return Fixed;
}

// Given tangents come back with their stored x and y, the others are computed. Fixed counts as
// given even when it is not marked so, as no rule could compute it.
Curve::Side Curve::GetTangent(std::size_t key, bool in) const {
    const Side& side = in ? keys[key].in : keys[key].out;
    return side.type == Fixed || side.isGiven ? Side{GetType(key, in), side.x, side.y, true}
                                              : GetOwnTangent(key, in);
}

// Works out the tangent from its type alone, ignoring stored x and y. The result spans the time to
// the neighbour, or 1 at an open end, and y is the rise over that time.
Curve::Side Curve::GetOwnTangent(std::size_t key, bool in) const {
    const Key& here = keys[key];
    const Side& side = in ? here.in : here.out;

    const Key* before = key > 0 ? &keys[key - 1] : nullptr;
    const Key* after = key + 1 < keys.size() ? &keys[key + 1] : nullptr;
    const Key* neighbour = in ? before : after;
    const double length = neighbour ? std::abs(neighbour->time - here.time) : 1;
    const double line = neighbour ? GetSlope(here, *neighbour) : 0;
    // Between two neighbours this is the slope from one to the other, past the key itself. An end
    // key uses its only neighbour, and a single key is level.
    const double smooth = before && after ? GetSlope(*before, *after)
                          : before        ? GetSlope(*before, here)
                          : after         ? GetSlope(here, *after)
                                          : 0;
    // End keys count as extremes, so Plateau is level there. For values 0, 4, 1 at times 0, 1, 2,
    // the middle key is level with Plateau, while Clamped keeps the smooth slope of 0.5.
    const bool isExtreme =
        !before || !after || (here.value - before->value) * (after->value - here.value) <= 0;
    const bool isLevel = (before && before->value == here.value) || (after && after->value == here.value);

    double slope = 0;
    switch (side.type) {
    case Linear:
        slope = line;
        break;
    case Smooth:
        slope = smooth;
        break;
    // The global type is that of new keys: smooth without overshooting level stretches.
    case Global:
    case Clamped:
        slope = isLevel ? 0 : smooth;
        break;
    case Plateau:
        slope = isExtreme ? 0 : smooth;
        break;
    case Slow:
        slope = line / 2;
        break;
    case Fast:
        slope = line * 2;
        break;
    default:
        break;
    }
    return {side.type, length, slope * length, false};
}

// Outside the keys the curve holds its first or last value; without keys it is 0.
double Curve::Evaluate(double time) const {
    if (keys.empty())
        return 0;
    // Finds the first key after the time, so the key before it lies at or before the time. Once
    // the early returns are past, the span between the two is above zero.
    const auto next = std::upper_bound(keys.begin(), keys.end(), time,
                                       [](double t, const Key& key) { return t < key.time; });
    if (next == keys.begin())
        return keys.front().value;
    const Key& a = *(next - 1);
    if (next == keys.end() || time == a.time)
        return a.value;
    const Key& b = *next;
    // The outgoing side of the earlier key alone decides on a step: Step holds its value, StepNext
    // takes the next key's value at once.
    if (a.out.type == Step || a.out.type == StepNext)
        return a.out.type == Step ? a.value : b.value;

    // The handles end a third of the way along the tangents.
    const auto index = std::size_t(next - keys.begin());
    const double span = b.time - a.time;
    Side out = GetTangent(index - 1, false);
    Side in = GetTangent(index, true);
    // Without weights, a tangent of 2 by 4 over a span of 10 becomes 10 by 20. With weights, the
    // cap of three spans puts the handle's end at the other key at the furthest, which keeps time
    // from running backwards.
    for (Side* side : {&out, &in}) {
        const double slope = side->x == 0 ? side->y : side->y / side->x;
        // Without weights only the direction counts; a handle must not reach past the next key.
        if (!isWeighted)
            *side = {side->type, span, slope * span, true};
        else if (side->x > 3 * span)
            *side = {side->type, 3 * span, slope * 3 * span, true};
    }

    // Time rises along the curve, so halving finds its place.
    double low = 0, high = 1;
    for (int i = 0; i < 60 && low < high; i++) {
        const double middle = (low + high) / 2;
        if (GetBezier(a.time, a.time + out.x / 3, b.time - in.x / 3, b.time, middle) < time)
            low = middle;
        else
            high = middle;
    }
    // The place found for the time is used for the values, with handles cut to a third in the same
    // way.
    return GetBezier(a.value, a.value + out.y / 3, b.value - in.y / 3, b.value, (low + high) / 2);
}

// Puts the key in its place by time and returns its index. A key at exactly the same time is
// replaced; otherwise the indices of later keys move up by one.
std::size_t Curve::Add(const Key& key) {
    auto place = std::lower_bound(keys.begin(), keys.end(), key.time,
                                  [](const Key& each, double time) { return each.time < time; });
    if (place != keys.end() && place->time == key.time)
        *place = key;
    else
        place = keys.insert(place, key);
    return std::size_t(place - keys.begin());
}

// An exclamation mark follows the type of a given tangent; "t" and "w" mark locks. Types are
// written as stored, as plain numbers, so renumbering them changes the text.
std::string Curve::Describe() const {
    std::string text = isWeighted ? " weighted" : "";
    for (const Key& key : keys) {
        text += " [" + NumberText(key.time) + " " + NumberText(key.value);
        for (const Side& side : {key.in, key.out})
            text += " " + std::to_string(side.type) + (side.isGiven ? "! " : " ") + NumberText(side.x) + " " +
                    NumberText(side.y);
        text += std::string(key.isTangentLocked ? " t" : "") + (key.isWeightLocked ? " w" : "") + "]";
    }
    return text;
}

Node* FindCurveNode(Plug& plug) {
    Plug* driver = plug.FindDriver();
    return driver && driver->GetNode().Is(MFn::kAnimCurve) ? &driver->GetNode() : nullptr;
}

// Returns null for a plug that can't take a curve, among them one that is already driven, which is
// why Bake disconnects first. The new curve has no keys and gives 0 until the caller fills it.
Node* CreateCurveNode(Plug& plug) {
    const bool isFree = plug.GetNode().IsAlive() && !plug.IsLocked() && !plug.FindDriver() &&
                        plug.GetAttribute().IsNumber() && !plug.IsArray();
    if (!isFree)
        return nullptr;
    std::string name = plug.GetNode().GetName() + "_" + plug.GetName();
    // Colons part namespaces, so "a:b" with the plug "tx" gives "a_b_tx".
    std::replace_if(
        name.begin(), name.end(), [](char c) { return c == ':'; }, '_');
    Node* curve = GetScene().CreateNode("animCurve", name);
    GetScene().Connect((*curve)["output"], plug);
    return curve;
}

// A node that holds no curve yet gets one shared empty curve, so callers need no null check.
const Curve& GetCurve(Node& curveNode) {
    static const Curve empty;
    const auto* curve = dynamic_cast<const Curve*>(curveNode["keys"].GetObject().get());
    return curve ? *curve : empty;
}

// Unlike GetCurve, this puts a new curve into the node if it has none. The caller makes its
// changes through the reference after Store has run.
Curve& EditCurve(Node& curveNode) {
    Plug& plug = curveNode["keys"];
    auto curve = std::dynamic_pointer_cast<Curve>(plug.GetObject());
    if (!curve)
        curve = std::make_shared<Curve>();
    plug.Store(curve);
    return *curve;
}

// The type is checked first because GetCurve reads a "keys" plug.
bool IsEmptyCurve(Node& node) { return node.Is(MFn::kAnimCurve) && GetCurve(node).keys.empty(); }

// Returns false, leaving the value alone, for plugs other than the output. Key times must be in
// seconds, like the scene's current time.
bool ComputeCurve(Plug& plug, Value& value) {
    if (plug.GetAttribute().name != "output")
        return false;
    value = GetCurve(plug.GetNode()).Evaluate(GetScene().currentTime);
    return true;
}

} // namespace tavo
