/*
 * Gives access to the keys of an animation curve node held in mObject. The constructor attaches to
 * the curve that belongs to a plug, while the create overloads make a new node and attach to that.
 * Later calls reach the node's Curve through GetKeys or EditKeys, so they first check that mObject
 * is set and, where they take a key, that its index exists. Key times are held in seconds and
 * converted at the edge. Indices follow the order of the key list, so adding or removing a key can
 * shift the others.
 */
#include "host/api/mfnanimcurve.h"

#include "host/call.h"
#include "host/curve.h"

using namespace tavo;

namespace {

// Dereferences the node without a test, so callers must rule out a null object first.
const Curve& GetKeys(const MObject& object) { return GetCurve(*GetNode(object)); }

Curve& EditKeys(const MObject& object) { return EditCurve(*GetNode(object)); }

} // namespace

// A plug that sits on a curve node selects that node itself; for another plug the curve is looked
// up from what it drives.
MFnAnimCurve::MFnAnimCurve(const MPlug& plug, MStatus* status) {
    Plug* driven = plug.get();
    Node* curve = nullptr;
    if (driven && driven->GetNode().Is(MFn::kAnimCurve))
        curve = &driven->GetNode();
    else if (driven)
        curve = FindCurveNode(*driven);
    // The error code tells a plug without a curve (kNotFound) from an empty plug (kFailure). In
    // both cases mObject is left unset and later calls fail their null check.
    if (Allow(curve, status, driven ? MStatus::kNotFound : MStatus::kFailure))
        mObject = MakeObject(curve);
}

// The modifier is ignored: the node is made at once. The type is stored in "curveType", which
// setTangent reads back to choose its units.
MObject MFnAnimCurve::create(const MPlug& plug, AnimCurveType type, MDGModifier*, MStatus* status) {
    const OneCall call;
    Plug* driven = plug.get();
    if (!Allow(driven, status))
        return {};
    Node* curve = CreateCurveNode(*driven);
    // Allow has already passed here, so the refusal has to be written to the status by hand.
    if (!curve) {
        if (status)
            *status = MStatus::kNotAllowed;
        return {};
    }
    (*curve)["curveType"].Store(double(type));
    mObject = MakeObject(curve);
    return mObject;
}

MObject MFnAnimCurve::create(const MPlug& plug, MStatus* status) {
    const OneCall call;
    const Plug* driven = plug.get();
    // An empty plug counts as Double just to get past this line; the overload called below then
    // rejects it.
    const auto type = driven ? driven->GetAttribute().type : Attribute::Double;
    return create(plug,
                  type == Attribute::Angle      ? kTimeToAngle
                  : type == Attribute::Distance ? kTimeToDistance
                                                : kTimeToUnitless,
                  nullptr, status);
}

// Makes a curve that belongs to no plug yet.
MObject MFnAnimCurve::create(AnimCurveType type, MStatus* status) {
    const OneCall call;
    if (!Allow(true, status))
        return {};
    Node& curve = *GetScene().CreateNode("animCurve");
    curve["curveType"].Store(double(type));
    mObject = MakeObject(&curve);
    return mObject;
}

// The null test must come first, since GetKeys needs a node. A negative index passed by a caller
// wraps to a huge unsigned number and is refused too.
bool MFnAnimCurve::hasKey(unsigned key) const {
    return !mObject.isNull() && key < GetKeys(mObject).keys.size();
}

// Zero means either an empty curve or a failure; the status tells them apart.
unsigned MFnAnimCurve::numKeys(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? unsigned(GetKeys(mObject).keys.size()) : 0;
}

MTime MFnAnimCurve::time(unsigned key, MStatus* status) const {
    return Allow(hasKey(key), status) ? MTime(GetKeys(mObject).keys[key].time, MTime::kSeconds) : MTime();
}

double MFnAnimCurve::value(unsigned key, MStatus* status) const {
    return Allow(hasKey(key), status) ? GetKeys(mObject).keys[key].value : 0;
}

double MFnAnimCurve::evaluate(const MTime& time, MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? GetKeys(mObject).Evaluate(time.as(MTime::kSeconds)) : 0;
}

// Returns the index at which the curve placed the key. Zero is also the result on failure, so
// check the status.
unsigned MFnAnimCurve::addKey(const MTime& time, double value, TangentType in, TangentType out,
                              MStatus* status) {
    if (!Allow(!mObject.isNull(), status))
        return 0;
    Curve::Key key;
    key.time = time.as(MTime::kSeconds);
    key.value = value;
    key.in.type = in;
    key.out.type = out;
    Curve& curve = EditKeys(mObject);
    // The key must be in the curve before the tangents are worked out, because GetTangent takes an
    // index into it.
    const std::size_t index = curve.Add(key);

    // A fixed tangent starts out with the slope that the curve has there.
    for (const bool isIn : {true, false}) {
        Curve::Side& side = isIn ? curve.keys[index].in : curve.keys[index].out;
        if (side.type != Fixed)
            continue;
        // The side poses as Smooth so that GetTangent computes a slope. The assignment replaces
        // the whole side, type included, so Fixed has to be put back afterwards.
        side.type = Smooth;
        side = curve.GetTangent(index, isIn);
        side.type = Fixed;
    }
    return unsigned(index);
}

unsigned MFnAnimCurve::addKeyframe(const MTime& time, double value, MStatus* status) {
    const OneCall call;
    return Allow(!mObject.isNull(), status) ? addKey(time, value, kTangentGlobal, kTangentGlobal, status) : 0;
}

// Later keys move down by one: after removing key 1 of four, the former key 2 answers to index 1.
MStatus MFnAnimCurve::remove(unsigned key) {
    MStatus status;
    if (Allow(hasKey(key), &status)) {
        auto& keys = EditKeys(mObject).keys;
        keys.erase(keys.begin() + key);
    }
    return status;
}

MStatus MFnAnimCurve::setTime(unsigned key, const MTime& time) {
    MStatus status;
    const double seconds = time.as(MTime::kSeconds);
    // The new time must lie strictly between the neighbours, which keeps the keys sorted and their
    // indices valid. With keys at 0, 1 and 2 seconds, key 1 may move to 1.5 but not to 2. The
    // first key has no lower bound and the last no upper one.
    const bool fits = hasKey(key) && (key == 0 || GetKeys(mObject).keys[key - 1].time < seconds) &&
                      (!hasKey(key + 1) || seconds < GetKeys(mObject).keys[key + 1].time);
    if (Allow(fits, &status))
        EditKeys(mObject).keys[key].time = seconds;
    return status;
}

MStatus MFnAnimCurve::setValue(unsigned key, double value) {
    MStatus status;
    if (Allow(hasKey(key), &status))
        EditKeys(mObject).keys[key].value = value;
    return status;
}

MFnAnimCurve::TangentType MFnAnimCurve::inTangentType(unsigned key, MStatus* status) const {
    return Allow(hasKey(key), status) ? TangentType(GetKeys(mObject).GetType(key, true)) : kTangentGlobal;
}

MFnAnimCurve::TangentType MFnAnimCurve::outTangentType(unsigned key, MStatus* status) const {
    return Allow(hasKey(key), status) ? TangentType(GetKeys(mObject).GetType(key, false)) : kTangentGlobal;
}

// Leaves x and y untouched on failure.
MStatus MFnAnimCurve::getTangent(unsigned key, double& x, double& y, bool inTangent) const {
    MStatus status;
    if (Allow(hasKey(key), &status)) {
        const Curve::Side side = GetKeys(mObject).GetTangent(key, inTangent);
        x = side.x;
        y = side.y;
    }
    return status;
}

MStatus MFnAnimCurve::setTangent(unsigned key, float x, float y, bool inTangent) {
    MStatus status;
    if (!Allow(hasKey(key), &status))
        return status;
    Curve::Key& edited = EditKeys(mObject).keys[key];
    Curve::Side& side = inTangent ? edited.in : edited.out;
    const int type = int((*GetNode(mObject))["curveType"].GetNumber());
    side.isGiven = true;
    side.x = MTime(x).as(MTime::kSeconds);
    // The slope's height arrives in the user's unit and is stored in radians or centimeters,
    // depending on the curve type. With degrees as the unit, 180 on an angle curve becomes about
    // 3.1416; on a unitless curve it stays 180.
    side.y = type == kTimeToAngle      ? MAngle(y, MAngle::uiUnit()).as(MAngle::kRadians)
             : type == kTimeToDistance ? MDistance(y, MDistance::uiUnit()).as(MDistance::kCentimeters)
                                       : y;
    return status;
}

// False stands for an unlocked key as well as for a failed call.
bool MFnAnimCurve::tangentsLocked(unsigned key, MStatus* status) const {
    return Allow(hasKey(key), status) && GetKeys(mObject).keys[key].isTangentLocked;
}

MStatus MFnAnimCurve::setTangentsLocked(unsigned key, bool locked) {
    MStatus status;
    if (Allow(hasKey(key), &status))
        EditKeys(mObject).keys[key].isTangentLocked = locked;
    return status;
}

MStatus MFnAnimCurve::setWeightsLocked(unsigned key, bool locked) {
    MStatus status;
    if (Allow(hasKey(key), &status))
        EditKeys(mObject).keys[key].isWeightLocked = locked;
    return status;
}

bool MFnAnimCurve::isWeighted(MStatus* status) const {
    return Allow(!mObject.isNull(), status) && GetKeys(mObject).isWeighted;
}

MStatus MFnAnimCurve::setIsWeighted(bool weighted) {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        EditKeys(mObject).isWeighted = weighted;
    return status;
}
