#pragma once

#include "host/api/mfnnode.h"

/// A text as a plug's value.
class MFnStringData : public MFnBase {
public:
    MFnStringData() = default;
    explicit MFnStringData(const MObject& data, MStatus* status = nullptr) {
        attach(data, MFn::kStringData, status);
    }

    MObject create(const MString& text, MStatus* status = nullptr);
    MString string(MStatus* status = nullptr) const;
};

/// A matrix as a plug's value.
class MFnMatrixData : public MFnBase {
public:
    MFnMatrixData() = default;
    explicit MFnMatrixData(const MObject& data, MStatus* status = nullptr) {
        attach(data, MFn::kMatrixData, status);
    }

    MObject create(const MMatrix& matrix = MMatrix(), MStatus* status = nullptr);
    MMatrix matrix(MStatus* status = nullptr) const;
    MStatus set(const MMatrix& matrix);
};

/// Parts of a shape.
class MFnComponent : public MFnBase {
public:
    MFnComponent() = default;
    explicit MFnComponent(const MObject& component, MStatus* status = nullptr) {
        attach(component, MFn::kComponent, status);
    }

    int elementCount(MStatus* status = nullptr) const;
};

/// Vertices or polygons of a mesh.
class MFnSingleIndexedComponent : public MFnComponent {
public:
    using MFnComponent::MFnComponent;

    MObject create(MFn::Type kind, MStatus* status = nullptr);
    MStatus addElement(int element);
    MStatus addElements(const MIntArray& elements);
    /// All of a shape with that many.
    MStatus setCompleteData(int count);
};

/// Control points of a surface.
class MFnDoubleIndexedComponent : public MFnComponent {
public:
    using MFnComponent::MFnComponent;

    MObject create(MFn::Type kind, MStatus* status = nullptr);
    MStatus addElement(int u, int v);
    MStatus setCompleteData(int countU, int countV);
};
