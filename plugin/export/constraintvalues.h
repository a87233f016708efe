#pragma once

#include "host/api/mplug.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "plugin/ozatavosdkmanager.h"

#include <array>
#include <span>

// What constraints of the host hold, on its way to those of the SDK: fixed values become values, animated
// ones become curves of the export take.

/// A number of the host, and what it is multiplied with on the way.
struct HostNumber {
    MPlug mPlug;
    double mFactor = 1;
};
using HostVector = std::array<HostNumber, 3>;
HostVector MakeHostVector(const MPlug& compound, double factor);

/// Gives a property of a constraint the host's numbers, one for each of its components. Each gets a curve as
/// soon as one of them is animated. Nothing changes when the host's node lacks them.
void ExportConstraintValue(ozaplugins_200602::KOzaConstraint& constraint,
                           ozaplugins_200602::KProperty* property, std::span<const HostNumber> source);

/// The curve of one component of a constraint's property, in the export take.
ozaplugins_200602::KFCurve* GetConstraintCurve(ozaplugins_200602::KOzaConstraint& constraint,
                                               const ozaplugins_200602::KProperty& property, int component);

/// Whether a curve, with requireKeys one of several keys, drives a component of a vector.
bool IsVectorPlugAnimated(const MPlug& vector, bool requireKeys);
/// The value that the plug has now becomes that of the curve, and its animation, if any, the curve's keys.
void SetConstraintFCurveValue(const MPlug& plug, ozaplugins_200602::KFCurve& curve, double factor);
/// The same for the weight of a source, which another plug may hand on. False without animation: then the
/// argument tells the weight.
bool SetTargetWeight(const MPlug& plug, ozaplugins_200602::KFCurve& curve, double& weight);

// The transform that a constraint drives.

enum TransformationType : int { eTranslation = 0, eRotation = 1 };

/// Where a constrained node rests becomes its own place, as far as nothing else animates it.
void UpdateTransfoWithRestPose(OzaTavoNode& node, const MObject& constraint, TransformationType channel);
/// From the input of a node that blends two transforms to the one plug that it drives.
bool FindConstrainedObjectWithPairBlend(MPlug& plug, TransformationType channel);
