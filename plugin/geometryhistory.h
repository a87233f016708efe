#pragma once

#include "plugin/temporaryhostchanges.h"

/// What the geometry of a shape goes through before the shape shows it: deformers and smoothing operators.
/// What only feeds one of these is no part of it, such as a blend target with deformers of its own.
///
///     const GeometryHistory history(shape);
///     TemporaryHostChanges changes;
///     history.TurnOff(MFn::kBlendShape, changes); // the shape shows its points as they are without blending
class GeometryHistory {
public:
    struct Step {
        MObject Node;
        /// Where the node takes the geometry in.
        MPlug Input;
    };

    /// Empty for a node that shows no geometry.
    explicit GeometryHistory(const MObject& shape);

    /// From the shape up.
    const ozaplugins_200602::KSdkVector<Step>& GetSteps() const { return mSteps; }
    /// The shape where the geometry begins: the shape itself without a history, null when it was deleted.
    const MObject& GetOrigin() const { return mOrigin; }

    /// The step of a kind that is nearest to the shape; null when there is none.
    const Step* Find(MFn::Type kind) const;
    /// That of a node.
    const Step* Find(const MObject& node) const;
    /// The first deformer that binds the geometry to joints or handles; null when nothing does.
    const Step* GetOldestClusterAncestor() const;

    /// Makes all blend shapes, or all smoothing operators (MFn::kPolySmoothFacet), pass the geometry on as it
    /// is. Answers whether there are any.
    bool TurnOff(MFn::Type kind, TemporaryHostChanges& changes) const;

private:
    ozaplugins_200602::KSdkVector<Step> mSteps;
    MObject mOrigin;
};
