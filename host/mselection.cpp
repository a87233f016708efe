#include "host/api/mfnset.h"

#include "host/call.h"
#include "host/sets.h"

#include <algorithm>

using namespace tavo;

MSelectionList::MSelectionList(const ItemList& items) : mItems(std::make_shared<ItemList>(items)) {}

const ItemList& MSelectionList::get() const {
    static const ItemList empty;
    return mItems ? *mItems : empty;
}

ItemList& MSelectionList::edit() {
    if (!mItems || mItems.use_count() > 1)
        mItems = std::make_shared<ItemList>(get());
    return *mItems;
}

MStatus MSelectionList::add(const MString& name) {
    MStatus status;
    const auto item = GetScene().FindItem(name.asChar());
    if (Allow(item.has_value(), &status, MStatus::kNotFound))
        edit().Add(*item);
    return status;
}

MStatus MSelectionList::add(const MObject& node) {
    MStatus status;
    Node* own = GetNode(node);
    if (Allow(own && own->IsAlive(), &status) && !get().Has(*own))
        edit().Add({Share(*own), GetPath(*own), nullptr});
    return status;
}

MStatus MSelectionList::add(const MDagPath& path, const MObject& component) {
    MStatus status;
    Node* own = GetNode(path);
    const auto parts = std::dynamic_pointer_cast<Component>(component.get());
    if (!Allow(own && (component.isNull() || parts), &status))
        return status;
    Item item{Share(*own), path.get(), parts};
    edit().Add(parts ? GetMember(item) : item);
    return status;
}

MStatus MSelectionList::remove(const MObject& node) {
    MStatus status;
    const Node* own = GetNode(node);
    if (!Allow(own && get().Has(*own), &status, MStatus::kNotFound))
        return status;
    std::vector<Item> gone;
    for (const Item* item : get().Find(*own))
        if (!item->component)
            gone.push_back(*item);
    for (const Item& item : gone)
        edit().Remove(item);
    return status;
}

unsigned MSelectionList::length() const { return unsigned(get().size()); }

bool MSelectionList::hasItem(const MObject& node, MStatus* status) const {
    const Node* own = GetNode(node);
    return Allow(true, status) && own && get().Has(*own);
}

MStatus MSelectionList::getDependNode(unsigned index, MObject& node) const {
    MStatus status;
    if (Allow(index < length(), &status))
        node = MObject(get()[index].node);
    return status;
}

MStatus MSelectionList::getDagPath(unsigned index, MDagPath& path) const {
    MObject component;
    return getDagPath(index, path, component);
}

MStatus MSelectionList::getDagPath(unsigned index, MDagPath& path, MObject& component) const {
    MStatus status;
    const MDagPath own = index < length() ? MDagPath(get()[index].path) : MDagPath();
    if (Allow(GetNode(own), &status)) {
        path = own;
        // The caller may change what it gets.
        const auto& parts = get()[index].component;
        component = MObject(parts ? std::make_shared<Component>(*parts) : nullptr);
    }
    return status;
}

MObject MFnSet::create(const MSelectionList& members, Restriction restriction, MStatus* status) {
    if (!Allow(true, status))
        return {};
    Node& set = *GetScene().CreateNode("set");
    set["restriction"].Store(double(restriction));
    for (const Item& item : members.get())
        AddMember(set, item);
    mObject = MakeObject(&set);
    return mObject;
}

MFnSet::Restriction MFnSet::restriction(MStatus* status) const {
    return Restriction(int(getNumber("restriction", status)));
}

MStatus MFnSet::getMembers(MSelectionList& members, bool flatten) const {
    MStatus status;
    members.clear();
    if (!Allow(!mObject.isNull(), &status))
        return status;
    const auto pushMembers = [](Node& set, std::vector<Item>& waiting) {
        const auto& items = GetMembers(set).Get();
        waiting.insert(waiting.end(), items.rbegin(), items.rend());
    };

    ItemList list;
    std::vector<Item> waiting;
    pushMembers(*GetNode(mObject), waiting);
    std::set<const Node*> opened{GetNode(mObject)};
    while (!waiting.empty()) {
        const Item item = std::move(waiting.back());
        waiting.pop_back();
        if (!flatten || !item.node->Is(MFn::kSet))
            list.Add(item);
        else if (opened.insert(item.node.get()).second)
            pushMembers(*item.node, waiting);
    }
    members = MSelectionList(list);
    return status;
}

MStatus MFnSet::addMember(const MObject& node) {
    MStatus status;
    Node* own = GetNode(node);
    if (Allow(!mObject.isNull() && own && own->IsAlive(), &status))
        AddMember(*GetNode(mObject), {Share(*own), GetPath(*own), nullptr});
    return status;
}

MStatus MFnSet::addMember(const MDagPath& path, const MObject& component) {
    MStatus status;
    Node* own = GetNode(path);
    const auto parts = std::dynamic_pointer_cast<Component>(component.get());
    if (Allow(!mObject.isNull() && own && (component.isNull() || parts), &status))
        AddMember(*GetNode(mObject), {Share(*own), path.get(), parts});
    return status;
}

MStatus MFnSet::addMembers(const MSelectionList& members) {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        for (const Item& item : members.get())
            AddMember(*GetNode(mObject), item);
    return status;
}

MStatus MFnSet::removeMembers(const MSelectionList& members) {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        for (const Item& item : members.get())
            RemoveMember(*GetNode(mObject), item);
    return status;
}

MStatus MFnSet::getIntersection(const MObject& otherSet, MSelectionList& common) const {
    MStatus status;
    common.clear();
    if (!Allow(!mObject.isNull() && otherSet.hasFn(MFn::kSet), &status))
        return status;
    const ItemList* few = &GetMembers(*GetNode(mObject));
    const ItemList* many = &GetMembers(*GetNode(otherSet));
    if (few->size() > many->size())
        std::swap(few, many);
    ItemList list;
    for (const Item& own : *few)
        for (const Item* other : many->Find(*own.node))
            if (const Item both = Intersect(own, *other); both.node)
                list.Add(both);
    common = MSelectionList(list);
    return status;
}
