#pragma once

#include "host/api/mselection.h"
#include "host/scene.h"

/// Between the items of the scene and those of the plug-in interface.
namespace tavo {

Item ToItem(const MObject& node, const MDagPath& path, const MObject& component = MObject());
std::vector<Item> ToItems(const MSelectionList& list);
void AddTo(MSelectionList& list, const Item& item);

} // namespace tavo
