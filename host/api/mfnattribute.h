#pragma once

#include "host/api/mfnnode.h"

/// Describes an attribute. A new one belongs to no node until MFnDependencyNode::addAttribute().
class MFnAttribute : public MFnBase {
public:
    MFnAttribute() = default;
    explicit MFnAttribute(const MObject& attribute, MStatus* status = nullptr);

    MString name(MStatus* status = nullptr) const;
    MString shortName(MStatus* status = nullptr) const;
    /// The compound that holds it; null when none does.
    MObject parent(MStatus* status = nullptr) const;

    bool isHidden(MStatus* status = nullptr) const;
    MStatus setHidden(bool hidden);
    bool isKeyable(MStatus* status = nullptr) const;
    MStatus setKeyable(bool keyable);
    MStatus setConnectable(bool connectable);
    MStatus setStorable(bool storable);
    MStatus setInternal(bool internal);
    bool isUsedAsColor(MStatus* status = nullptr) const;
};

namespace MFnNumericData {
enum Type {
    kInvalid = 0,
    kBoolean = 1,
    kByte = 2,
    kChar = 3,
    kShort = 4,
    kLong = 7,
    kFloat = 10,
    k2Float = 11,
    k3Float = 12,
    kDouble = 13,
    k3Double = 15,
};
}

/// Numbers and compounds of two or three numbers. Limits are recorded, not enforced. What describes an
/// attribute of a node type can be read and not changed.
class MFnNumericAttribute : public MFnAttribute {
public:
    MFnNumericAttribute() = default;
    explicit MFnNumericAttribute(const MObject& attribute, MStatus* status = nullptr) {
        attach(attribute, MFn::kNumericAttribute, status);
    }

    /// A compound's children are called after it, with X, Y and Z. Fails for a type that is not listed above.
    MObject create(const MString& name, const MString& shortName, MFnNumericData::Type type,
                   double defaultValue = 0, MStatus* status = nullptr);
    /// Three floats with R, G and B.
    MObject createColor(const MString& name, const MString& shortName, MStatus* status = nullptr);

    MFnNumericData::Type unitType(MStatus* status = nullptr) const;
    MStatus getDefault(double& value) const;
    MStatus getDefault(double& x, double& y, double& z) const;
    MStatus setDefault(double x, double y, double z);

    bool hasMin(MStatus* status = nullptr) const;
    MStatus getMin(double& value) const;
    /// For a compound: all three components.
    MStatus setMin(double value);
    bool hasMax(MStatus* status = nullptr) const;
    MStatus getMax(double& value) const;
    MStatus setMax(double value);
    bool hasSoftMin(MStatus* status = nullptr) const;
    MStatus getSoftMin(double& value) const;
    MStatus setSoftMin(double value);
    bool hasSoftMax(MStatus* status = nullptr) const;
    MStatus getSoftMax(double& value) const;
    MStatus setSoftMax(double value);
};

/// Angles, distances and times; values are in internal units.
class MFnUnitAttribute : public MFnAttribute {
public:
    enum Type { kInvalid = 0, kAngle = 1, kDistance = 2, kTime = 3 };

    MFnUnitAttribute() = default;
    explicit MFnUnitAttribute(const MObject& attribute, MStatus* status = nullptr) {
        attach(attribute, MFn::kUnitAttribute, status);
    }

    MObject create(const MString& name, const MString& shortName, Type type, double defaultValue = 0,
                   MStatus* status = nullptr);
    MObject create(const MString& name, const MString& shortName, const MAngle& defaultValue,
                   MStatus* status = nullptr);
    MObject create(const MString& name, const MString& shortName, const MDistance& defaultValue,
                   MStatus* status = nullptr);
    MObject create(const MString& name, const MString& shortName, const MTime& defaultValue,
                   MStatus* status = nullptr);

    Type unitType(MStatus* status = nullptr) const;
    MStatus getDefault(double& value) const;
    MStatus setMin(double value);
    MStatus setMax(double value);
};

/// A choice among named values.
class MFnEnumAttribute : public MFnAttribute {
public:
    MFnEnumAttribute() = default;
    explicit MFnEnumAttribute(const MObject& attribute, MStatus* status = nullptr) {
        attach(attribute, MFn::kEnumAttribute, status);
    }

    MObject create(const MString& name, const MString& shortName, short defaultValue = 0,
                   MStatus* status = nullptr);
    MStatus addField(const MString& name, short value);

    /// The smallest and the largest value that has a name.
    MStatus getMin(short& value) const;
    MStatus getMax(short& value) const;
    MString fieldName(short value, MStatus* status = nullptr) const;
    /// The value of a name.
    short fieldIndex(const MString& name, MStatus* status = nullptr) const;
    MStatus getDefault(short& value) const;
};

namespace MFnData {
enum Type { kInvalid = 0, kString = 4, kMatrix = 5, kMesh = 7 };
}

/// Texts and other data.
class MFnTypedAttribute : public MFnAttribute {
public:
    MFnTypedAttribute() = default;
    explicit MFnTypedAttribute(const MObject& attribute, MStatus* status = nullptr) {
        attach(attribute, MFn::kTypedAttribute, status);
    }

    /// Only texts can be made.
    MObject create(const MString& name, const MString& shortName, MFnData::Type type,
                   const MObject& defaultData = MObject(), MStatus* status = nullptr);

    MFnData::Type attrType(MStatus* status = nullptr) const;
    MStatus getDefault(MObject& data) const;
};
