#pragma once

#include "host/api/mmath.h"
#include "host/api/mobject.h"

#include <memory>

namespace tavo {
class DagPath;
}

/// One way from the world down to a node: a node with several parents has a path for each.
/// A path stays good when nodes move in the hierarchy.
class MDagPath {
public:
    MDagPath() = default;
    /// For the host's own use.
    explicit MDagPath(const tavo::DagPath& path);
    const tavo::DagPath& get() const;

    /// Each fails for an object outside the hierarchy.
    static MStatus getAPathTo(const MObject& object, MDagPath& path);
    static MStatus getAllPathsTo(const MObject& object, MArray<MDagPath>& paths);

    /// False for an empty path and when the node was deleted.
    bool isValid(MStatus* status = nullptr) const;
    MObject node(MStatus* status = nullptr) const;
    /// The last transform on the path.
    MObject transform(MStatus* status = nullptr) const;
    /// A transform also answers for its shapes.
    bool hasFn(MFn::Type type, MStatus* status = nullptr) const;
    /// The exact kind of the path's own node.
    MFn::Type apiType(MStatus* status = nullptr) const;

    /// "|a|b"
    MString fullPathName(MStatus* status = nullptr) const;
    /// The shortest end of the full name that no other node has.
    MString partialPathName(MStatus* status = nullptr) const;

    /// 1 directly under the world.
    unsigned length(MStatus* status = nullptr) const;
    /// Goes up; fails when that would leave nothing.
    MStatus pop(unsigned levels = 1);
    unsigned childCount(MStatus* status = nullptr) const;
    MObject child(unsigned index, MStatus* status = nullptr) const;
    /// From a transform to its shape; a path to a shape stays.
    MStatus extendToShape();

    MMatrix inclusiveMatrix(MStatus* status = nullptr) const;
    /// Without the path's own node.
    MMatrix exclusiveMatrix(MStatus* status = nullptr) const;

    bool isInstanced(MStatus* status = nullptr) const;
    unsigned instanceNumber(MStatus* status = nullptr) const;

    friend bool operator==(const MDagPath& a, const MDagPath& b);

private:
    std::shared_ptr<const tavo::DagPath> mPath;
};

using MDagPathArray = MArray<MDagPath>;
