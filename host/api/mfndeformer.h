#pragma once

#include "host/api/mfnnode.h"

/// A deformer. Inputs and outputs go together index by index.
class MFnGeometryFilter : public MFnDependencyNode {
public:
    MFnGeometryFilter() = default;
    explicit MFnGeometryFilter(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kGeometryFilter, status);
    }

    /// The undeformed shapes at the start of the history.
    MStatus getInputGeometry(MObjectArray& shapes) const;
    /// The shapes that show the result.
    MStatus getOutputGeometry(MObjectArray& shapes) const;

    float envelope(MStatus* status = nullptr) const { return float(getNumber("envelope", status)); }
    MStatus setEnvelope(float value) { return setNumber("envelope", value); }
};

/// Binds the points of a shape to influences by weights.
class MFnSkinCluster : public MFnGeometryFilter {
public:
    MFnSkinCluster() = default;
    explicit MFnSkinCluster(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kSkinCluster, status);
    }

    /// The answer is their number.
    unsigned influenceObjects(MDagPathArray& paths, MStatus* status = nullptr) const;
    /// Influences are told by their place in that list. One weight for each element of the component, in its
    /// order.
    MStatus getWeights(const MDagPath& path, const MObject& component, unsigned influence,
                       MFloatArray& weights) const;
    /// For each element the weights of all listed influences. Fails when there are too few weights, or an
    /// element or influence does not exist; then nothing changes.
    MStatus setWeights(const MDagPath& path, const MObject& component, const MIntArray& influences,
                       const MFloatArray& weights, bool normalize = true);
};

/// Moves the points of base shapes towards those of target shapes.
class MFnBlendShapeDeformer : public MFnGeometryFilter {
public:
    enum Origin { kLocalOrigin = 0, kWorldOrigin = 1 };

    MFnBlendShapeDeformer() = default;
    explicit MFnBlendShapeDeformer(const MObject& node, MStatus* status = nullptr) {
        attach(node, MFn::kBlendShape, status);
    }

    /// The base is a shape or its transform. The origin is recorded nowhere: points are compared as they are.
    MObject create(const MObject& baseObject, Origin origin = kLocalOrigin, MStatus* status = nullptr);
    /// One that is a base already stays as it is.
    MStatus addBaseObject(const MObject& baseObject);
    MStatus getBaseObjects(MObjectArray& objects) const;
    /// The target is reached when the weight is fullWeight. The weight's plug goes by the target's name, too.
    MStatus addTarget(const MObject& baseObject, int weightIndex, const MObject& target, double fullWeight);
    MStatus getTargets(const MObject& baseObject, int weightIndex, MObjectArray& targets) const;

    unsigned numWeights(MStatus* status = nullptr) const;
    MStatus weightIndexList(MIntArray& indices) const;
};
