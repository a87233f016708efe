#pragma once

#include "ozafilesdk/nodes/kkvtransform.h"

// What transforms have under other names and numbers in the host than in files.

/// The rotation orders of files, in the order of the host's numbers, which begin with 1.
inline constexpr ozaplugins_200602::ERotationOrder kHostRotationOrders[] = {
    ozaplugins_200602::eEulerXYZ, ozaplugins_200602::eEulerYZX, ozaplugins_200602::eEulerZXY,
    ozaplugins_200602::eEulerXZY, ozaplugins_200602::eEulerYXZ, ozaplugins_200602::eEulerZYX};

/// What the inverse kinematics of joints use. Each has an attribute and a property for X, Y and Z.
inline constexpr struct {
    const char *Attribute, *Property;
    bool IsAngle;
} kJointSettings[] = {
    {"stiffness", "RotationStiffness", false},           {"minRotateDampRange", "MinDampRange", true},
    {"maxRotateDampRange", "MaxDampRange", true},        {"minRotateDampStrength", "MinDampStrength", false},
    {"maxRotateDampStrength", "MaxDampStrength", false}, {"preferredAngle", "PreferedAngle", true},
};
