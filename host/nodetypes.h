#pragma once

#include "host/scene.h"

namespace tavo {

/// A row of the table of node types; nodetypes.cpp explains how attributes are written.
struct NodeType {
    const char* name;
    int kind;
    /// The name of the type whose attributes and kind this one builds on; null for none.
    const char* base;
    const char* attributes;
    /// What the node works out itself: gives the plug's value and returns true, or leaves a stored value
    /// alone.
    bool (*compute)(Plug& plug, Value& value) = nullptr;
};

const NodeType* FindNodeType(std::string_view name);
/// The type that a type builds on, or null.
const NodeType* FindBase(const NodeType& type);
/// The number by which plug-ins know a type: its place in the table.
unsigned GetTypeId(const NodeType& type);
/// The type's own attributes after those of the types it builds on. All nodes of a type share them.
const std::vector<std::shared_ptr<Attribute>>& GetAttributes(const NodeType& type);
/// One of these by long or short name, children of compounds included. Null when there is none.
std::shared_ptr<Attribute> FindAttribute(const NodeType& type, std::string_view name);

/// Whether a node is an animation curve without keys.
bool IsEmptyCurve(Node& node);

/// The computations that the table names; each stands with the rest of what it knows about.
bool ComputeMessage(Plug& plug, Value& value);
bool ComputeMatrices(Plug& plug, Value& value);
bool ComputeCurve(Plug& plug, Value& value);
bool ComputeShape(Plug& plug, Value& value);
bool ComputeDeformer(Plug& plug, Value& value);
bool ComputeBlendShape(Plug& plug, Value& value);
bool ComputeSkinCluster(Plug& plug, Value& value);

} // namespace tavo
