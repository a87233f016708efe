#include "host/api/mfnset.h"

#include "host/call.h"
#include "host/interfaceitems.h"
#include "host/sets.h"

using namespace tavo;

namespace tavo {

Item ToItem(const MObject& node, const MDagPath& path, const MObject& component) {
    return {std::dynamic_pointer_cast<Node>(node.get()), path.get(),
            std::dynamic_pointer_cast<Component>(component.get())};
}

std::vector<Item> ToItems(const MSelectionList& list) {
    std::vector<Item> items;
    for (unsigned i = 0; i < list.length(); i++) {
        MObject node, component;
        MDagPath path;
        list.getDependNode(i, node);
        list.getDagPath(i, path, component);
        items.push_back(ToItem(node, path, component));
    }
    return items;
}

void AddTo(MSelectionList& list, const Item& item) {
    if (item.path.empty())
        list.add(MObject(item.node));
    else
        list.add(MDagPath(item.path), item.component ? MObject(item.component) : MObject());
}

} // namespace tavo

void MSelectionList::count(const Item& item, int change) {
    if (!item.component.isNull())
        return;
    unsigned& count = mCounts[item.node.get().get()];
    count += change;
    if (count == 0)
        mCounts.erase(item.node.get().get());
}

MStatus MSelectionList::add(const MString& name) {
    MStatus status;
    const auto item = GetScene().FindItem(name.asChar());
    if (Allow(item.has_value(), &status, MStatus::kNotFound))
        AddTo(*this, *item);
    return status;
}

MStatus MSelectionList::add(const MObject& node) {
    MStatus status;
    Node* own = GetNode(node);
    if (!Allow(own && own->IsAlive(), &status) || mCounts.count(own))
        return status;
    mItems.push_back({node, own->Is(MFn::kDagNode) ? MDagPath(GetPath(*own)) : MDagPath(), MObject()});
    count(mItems.back(), 1);
    return status;
}

MStatus MSelectionList::add(const MDagPath& path, const MObject& component) {
    MStatus status;
    if (!Allow(path.isValid() && (component.isNull() || component.hasFn(MFn::kComponent)), &status))
        return status;
    MDagPath place = path;
    if (!component.isNull())
        place.extendToShape();

    // A node that is not listed at all needs no search.
    const MObject node = place.node();
    const bool isListed = !component.isNull() || mCounts.count(node.get().get());
    for (Item& item : mItems) {
        if (!isListed)
            break;
        if (item.component.isNull() != component.isNull() || !(item.node == node) || !(item.path == place))
            continue;
        if (component.isNull())
            return status;
        if (item.component.apiType() == component.apiType()) {
            std::vector<tavo::Item> merged{ToItem(item.node, item.path, item.component)};
            AddItem(merged, ToItem(node, place, component));
            item.component = MObject(merged.front().component);
            return status;
        }
    }
    mItems.push_back({node, place, component});
    count(mItems.back(), 1);
    return status;
}

MStatus MSelectionList::remove(unsigned index) {
    MStatus status;
    if (Allow(index < mItems.size(), &status)) {
        count(mItems[index], -1);
        mItems.erase(mItems.begin() + index);
    }
    return status;
}

MStatus MSelectionList::remove(const MObject& node) {
    MStatus status;
    if (!Allow(hasItem(node), &status, MStatus::kNotFound))
        return status;
    std::erase_if(mItems, [&](const Item& item) { return item.component.isNull() && item.node == node; });
    mCounts.erase(node.get().get());
    return status;
}

void MSelectionList::clear() {
    mItems.clear();
    mCounts.clear();
}

bool MSelectionList::hasItem(const MObject& node, MStatus* status) const {
    return Allow(true, status) && mCounts.count(node.get().get()) != 0;
}

MStatus MSelectionList::getDependNode(unsigned index, MObject& node) const {
    MStatus status;
    if (Allow(index < mItems.size(), &status))
        node = mItems[index].node;
    return status;
}

MStatus MSelectionList::getDagPath(unsigned index, MDagPath& path) const {
    MStatus status;
    if (Allow(index < mItems.size() && mItems[index].path.isValid(), &status))
        path = mItems[index].path;
    return status;
}

MStatus MSelectionList::getDagPath(unsigned index, MDagPath& path, MObject& component) const {
    const MStatus status = getDagPath(index, path);
    if (status)
        component = mItems[index].component;
    return status;
}

MObject MFnSet::create(const MSelectionList& members, Restriction restriction, MStatus* status) {
    if (!Allow(true, status))
        return {};
    Node& set = *GetScene().CreateNode("set");
    set["restriction"].Store(double(restriction));
    mObject = MakeObject(&set);
    addMembers(members);
    return mObject;
}

MFnSet::Restriction MFnSet::restriction(MStatus* status) const {
    return Restriction(int(getNumber("restriction", status)));
}

namespace {

void CollectMembers(Node& set, bool flatten, MSelectionList& list, int depth = 0) {
    for (const Item& item : GetMembers(set)) {
        // A ring of sets ends here.
        if (flatten && item.node->Is(MFn::kSet) && depth < 100)
            CollectMembers(*item.node, flatten, list, depth + 1);
        else
            AddTo(list, item);
    }
}

} // namespace

MStatus MFnSet::getMembers(MSelectionList& members, bool flatten) const {
    MStatus status;
    members.clear();
    if (Allow(!mObject.isNull(), &status))
        CollectMembers(*GetNode(mObject), flatten, members);
    return status;
}

MStatus MFnSet::addMember(const MObject& node) {
    MSelectionList list;
    const MStatus status = list.add(node);
    return status ? addMembers(list) : status;
}

MStatus MFnSet::addMember(const MDagPath& path, const MObject& component) {
    MSelectionList list;
    const MStatus status = list.add(path, component);
    return status ? addMembers(list) : status;
}

MStatus MFnSet::addMembers(const MSelectionList& members) {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        for (const Item& item : ToItems(members))
            AddMember(*GetNode(mObject), item);
    return status;
}

MStatus MFnSet::removeMembers(const MSelectionList& members) {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        for (const Item& item : ToItems(members))
            RemoveMember(*GetNode(mObject), item);
    return status;
}

MStatus MFnSet::getIntersection(const MObject& otherSet, MSelectionList& common) const {
    MStatus status;
    common.clear();
    if (!Allow(!mObject.isNull() && otherSet.hasFn(MFn::kSet), &status))
        return status;
    for (const Item& own : GetMembers(*GetNode(mObject)))
        for (const Item& other : GetMembers(*GetNode(otherSet)))
            if (const Item both = Intersect(own, other); both.node)
                AddTo(common, both);
    return status;
}
