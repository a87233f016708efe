#pragma once

#include "host/api/mdagpath.h"

#include <memory>

namespace tavo {
class ItemList;
}

/// A list of nodes and of parts of shapes, without duplicates.
class MSelectionList {
public:
    MSelectionList() = default;
    /// For the host's own use.
    explicit MSelectionList(const tavo::ItemList& items);
    const tavo::ItemList& get() const;

    /// A name, a path or parts of a shape, "box.vtx[0:3]". Fails when there is no such thing, or several.
    MStatus add(const MString& name);
    MStatus add(const MObject& node);
    MStatus add(const MDagPath& path, const MObject& component = MObject());
    /// Fails when the list does not hold the node.
    MStatus remove(const MObject& node);
    void clear() { mItems.reset(); }

    bool isEmpty() const { return length() == 0; }
    unsigned length() const;
    /// Whether the node itself is listed; takes the same time however long the list is.
    bool hasItem(const MObject& node, MStatus* status = nullptr) const;

    MStatus getDependNode(unsigned index, MObject& node) const;
    /// Fails for a node outside the hierarchy. The component is null for a whole node.
    MStatus getDagPath(unsigned index, MDagPath& path) const;
    MStatus getDagPath(unsigned index, MDagPath& path, MObject& component) const;

private:
    tavo::ItemList& edit();

    /// Copies of a list share it until one of them changes; null when it is empty.
    std::shared_ptr<tavo::ItemList> mItems;
};
