#pragma once

#include "host/api/mdagpath.h"

#include <unordered_map>
#include <vector>

/// A list of nodes and of parts of shapes, without duplicates.
class MSelectionList {
public:
    /// A name, a path or parts of a shape, "box.vtx[0:3]". Fails when there is no such thing.
    MStatus add(const MString& name);
    MStatus add(const MObject& node);
    MStatus add(const MDagPath& path, const MObject& component = MObject());
    MStatus remove(unsigned index);
    /// Fails when the list does not hold the node.
    MStatus remove(const MObject& node);
    void clear();

    bool isEmpty() const { return mItems.empty(); }
    unsigned length() const { return unsigned(mItems.size()); }
    /// Whether the node itself is listed; takes the same time however long the list is.
    bool hasItem(const MObject& node, MStatus* status = nullptr) const;

    MStatus getDependNode(unsigned index, MObject& node) const;
    /// Fails for a node outside the hierarchy. The component is null for a whole node.
    MStatus getDagPath(unsigned index, MDagPath& path) const;
    MStatus getDagPath(unsigned index, MDagPath& path, MObject& component) const;

private:
    struct Item {
        MObject node;
        MDagPath path;
        MObject component;
    };

    void count(const Item& item, int change);

    std::vector<Item> mItems;
    /// How many items speak of a whole node.
    std::unordered_map<const void*, unsigned> mCounts;
};
