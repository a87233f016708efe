#pragma once

#include "host/api/mfnnode.h"

class MDGModifier;

/// An animation curve. Values are in internal units.
class MFnAnimCurve : public MFnDependencyNode {
public:
    enum AnimCurveType { kTimeToAngle = 0, kTimeToDistance = 1, kTimeToUnitless = 3 };

    enum TangentType {
        kTangentGlobal,
        kTangentFixed,
        kTangentLinear,
        kTangentFlat,
        kTangentSmooth,
        kTangentStep,
        kTangentSlow,
        kTangentFast,
        kTangentClamped,
        kTangentPlateau,
        kTangentStepNext,
    };

    MFnAnimCurve() = default;
    explicit MFnAnimCurve(const MObject& curve, MStatus* status = nullptr) {
        attach(curve, MFn::kAnimCurve, status);
    }
    /// Attaches to the curve that drives the plug, or whose output the plug is; else the status is kNotFound.
    explicit MFnAnimCurve(const MPlug& plug, MStatus* status = nullptr);

    /// A curve that drives the plug. Fails when the plug is locked or something drives it already. The
    /// modifier is not used: the curve is made at once.
    MObject create(const MPlug& plug, AnimCurveType type, MDGModifier* modifier = nullptr,
                   MStatus* status = nullptr);
    /// The plug's attribute decides the type.
    MObject create(const MPlug& plug, MStatus* status = nullptr);
    /// A curve that drives nothing yet.
    MObject create(AnimCurveType type, MStatus* status = nullptr);

    unsigned numKeys(MStatus* status = nullptr) const;
    MTime time(unsigned key, MStatus* status = nullptr) const;
    double value(unsigned key, MStatus* status = nullptr) const;
    double evaluate(const MTime& time, MStatus* status = nullptr) const;

    /// Keys are in the order of time; a key at the time of another replaces it. The answer is the key's
    /// index.
    unsigned addKey(const MTime& time, double value, TangentType in = kTangentGlobal,
                    TangentType out = kTangentGlobal, MStatus* status = nullptr);
    unsigned addKeyframe(const MTime& time, double value, MStatus* status = nullptr);
    MStatus remove(unsigned key);
    /// Fails when the key would pass another one.
    MStatus setTime(unsigned key, const MTime& time);
    MStatus setValue(unsigned key, double value);

    TangentType inTangentType(unsigned key, MStatus* status = nullptr) const;
    TangentType outTangentType(unsigned key, MStatus* status = nullptr) const;
    /// x in seconds, y in value.
    MStatus getTangent(unsigned key, double& x, double& y, bool inTangent) const;
    /// In units of the user interface: x is a time, y an angle or length for curves of these types. A tangent
    /// that no longer fits its type becomes fixed.
    MStatus setTangent(unsigned key, float x, float y, bool inTangent);

    bool tangentsLocked(unsigned key, MStatus* status = nullptr) const;
    MStatus setTangentsLocked(unsigned key, bool locked);
    MStatus setWeightsLocked(unsigned key, bool locked);
    bool isWeighted(MStatus* status = nullptr) const;
    MStatus setIsWeighted(bool weighted);

private:
    bool hasKey(unsigned key) const;
};
