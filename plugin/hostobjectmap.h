#pragma once

#include "host/api/mobject.h"
#include "kbaselib/kalloc.h"

#include <unordered_map>

struct HostObjectHash {
    std::size_t operator()(const MObject& object) const { return object.hashCode(); }
};

/// Anything by a node or another object of the host, however nodes are renamed and moved meanwhile. Its order
/// is that of addresses: nothing that reaches a file may depend on it.
template <typename T>
using HostObjectMap = std::unordered_map<MObject, T, HostObjectHash, std::equal_to<MObject>,
                                         ozaplugins_200602::KSdkAllocator<std::pair<const MObject, T>>>;
