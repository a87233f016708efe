#pragma once

#include "host/api/mfn.h"
#include "host/api/mtypes.h"

#include <memory>

namespace tavo {
class Object;
}

/// Stands for a node, an attribute, a component or a piece of data; null by default.
/// It may be kept for as long as one likes: a deleted node only stops taking part in the scene.
class MObject {
public:
    MObject() = default;
    /// For the host's own use.
    explicit MObject(std::shared_ptr<tavo::Object> object) : mObject(std::move(object)) {}
    const std::shared_ptr<tavo::Object>& get() const { return mObject; }

    bool isNull() const { return !mObject; }
    /// Whether this is of the kind or of one built on it.
    bool hasFn(MFn::Type type) const;
    /// The exact kind.
    MFn::Type apiType() const;
    /// The same for equal objects, for tables; renaming and moving a node does not change it.
    std::size_t hashCode() const { return std::hash<std::shared_ptr<tavo::Object>>()(mObject); }

    friend bool operator==(const MObject& a, const MObject& b) { return a.mObject == b.mObject; }

private:
    std::shared_ptr<tavo::Object> mObject;
};

using MObjectArray = MArray<MObject>;

/// The number that tells one node type from all others.
class MTypeId {
public:
    explicit MTypeId(unsigned id = 0) : mId(id) {}

    friend bool operator==(const MTypeId& a, const MTypeId& b) = default;

private:
    unsigned mId;
};
