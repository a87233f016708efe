#pragma once

#include "host/api/mfnnode.h"
#include "host/api/mselection.h"

/// A set of nodes and of parts of shapes; one of restriction kRenderableOnly is a shading group.
/// A transform stands for its shape. What joins the set of a deformer is deformed by it.
class MFnSet : public MFnDependencyNode {
public:
    enum Restriction { kNone = 0, kRenderableOnly = 5 };

    MFnSet() = default;
    explicit MFnSet(const MObject& node, MStatus* status = nullptr) { attach(node, MFn::kSet, status); }

    MObject create(const MSelectionList& members, Restriction restriction = kNone, MStatus* status = nullptr);

    Restriction restriction(MStatus* status = nullptr) const;
    /// Flattened, the members of sets inside stand in their place.
    MStatus getMembers(MSelectionList& members, bool flatten) const;
    MStatus addMember(const MObject& node);
    MStatus addMember(const MDagPath& path, const MObject& component = MObject());
    MStatus addMembers(const MSelectionList& members);
    /// Polygons can also leave a set that holds the whole shape.
    MStatus removeMembers(const MSelectionList& members);
    /// What both sets hold. A whole shape and some of its parts have the parts in common.
    MStatus getIntersection(const MObject& otherSet, MSelectionList& common) const;
};
