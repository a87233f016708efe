#pragma once

#include "host/scene.h"

namespace tavo {

/// Sets hold shapes, not their transforms: the item as a set keeps it.
Item GetMember(const Item& item);
/// Adds a member. What joins a deformer's set is deformed by it; what joins a shading group leaves the one
/// that it was in.
void AddMember(Node& set, const Item& item);
/// Takes a member out; polygons also leave a whole shape, of which the others stay.
void RemoveMember(Node& set, const Item& item);
/// What two members have in common; no node when there is nothing.
Item Intersect(const Item& a, const Item& b);

bool IsShadingGroup(Node& node);
/// Takes a node that is being deleted out of all sets. A set lets its own members go.
void LeaveSets(Node& node);

} // namespace tavo
