#pragma once

#include "host/scene.h"
#include "host/script.h"

#include <string>

/// How script commands reach the scene: what is missing ends the command.
namespace tavo {

Node& RequireNode(const std::string& name);
Plug& RequirePlug(const std::string& name);
void Require(bool isDone, const std::string& failure);

/// The name that scripts know a node by: its shortest path, or its own name outside the hierarchy.
std::string GetScriptName(Node& node);
/// The node as an item of a selection.
Item GetItem(Node& node);
double ToRadians(double degrees);

} // namespace tavo
