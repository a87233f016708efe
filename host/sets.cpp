#include "host/sets.h"

#include "host/api/mfnset.h"
#include "host/deformers.h"

#include <algorithm>

namespace tavo {

namespace {

std::shared_ptr<Component> GetAllPolygons(Node& shape) {
    const auto mesh = std::dynamic_pointer_cast<Mesh>(GetUndeformedGeometry(shape));
    auto all = std::make_shared<Component>(MFn::kMeshPolygonComponent);
    for (int polygon = 0; mesh && polygon < mesh->GetPolygonCount(); polygon++)
        all->elements.emplace_back(polygon, 0);
    return all;
}

ItemList& EditMembers(Node& set) {
    Plug& plug = set["memberList"];
    auto members = std::dynamic_pointer_cast<Members>(std::get<std::shared_ptr<Object>>(plug.GetStored()));
    if (!members) {
        members = std::make_shared<Members>();
        plug.Store(members);
    }
    return members->items;
}

} // namespace

const ItemList& GetMembers(Node& set) { return EditMembers(set); }

bool IsShadingGroup(Node& node) {
    return node.Is(MFn::kSet) && node["restriction"].GetNumber() == double(MFnSet::kRenderableOnly);
}

Item GetMember(const Item& item) {
    Node* shape = item.node->Is(MFn::kTransform) ? item.node->GetShape() : nullptr;
    if (!shape)
        return item;
    Item member = item;
    member.path = item.path.GetChild(*shape);
    member.node = member.path.GetNode();
    return member;
}

void AddMember(Node& set, const Item& item) {
    const Item member = GetMember(item);
    if (!set.IsAlive() || !member.node->IsAlive())
        return;
    if (IsShadingGroup(set)) {
        const auto sets = member.node->sets;
        for (Node* other : sets)
            if (other != &set && IsShadingGroup(*other))
                RemoveMember(*other, member);
    }
    EditMembers(set).Add(member);
    member.node->sets.insert(&set);
    for (const int index : set["deformers"].GetIndices())
        if (Plug* source = set["deformers"].FindElement(index)->GetSource())
            AddDeformedShape(source->GetNode(), *member.node);
}

void RemoveMember(Node& set, const Item& item) {
    const Item gone = GetMember(item);
    ItemList& members = EditMembers(set);
    Item whole{gone.node, gone.path, nullptr};
    if (gone.component) {
        if (gone.component->kind == MFn::kMeshPolygonComponent && members.Remove(whole)) {
            whole.component = GetAllPolygons(*whole.node);
            members.Add(whole);
        }
        members.Remove(gone);
    } else {
        std::vector<Item> parts;
        for (const Item* part : members.Find(*gone.node))
            if (part->path == gone.path)
                parts.push_back(*part);
        for (const Item& part : parts)
            members.Remove(part);
    }
    if (!members.Mentions(*gone.node))
        gone.node->sets.erase(&set);
}

void LeaveSets(Node& node) {
    for (Node* set : node.sets)
        EditMembers(*set).Forget(node);
    node.sets.clear();
    if (!node.Is(MFn::kSet))
        return;
    for (const Item& member : GetMembers(node))
        member.node->sets.erase(&node);
    EditMembers(node).clear();
}

Item Intersect(const Item& a, const Item& b) {
    if (a.node != b.node || !(a.path == b.path))
        return {};
    if (!a.component || !b.component)
        return a.component ? a : b;
    if (a.component->kind != b.component->kind)
        return {};

    Item common = a;
    common.component = std::make_shared<Component>(a.component->kind);
    const std::set<std::pair<int, int>> others(b.component->elements.begin(), b.component->elements.end());
    for (const auto& element : a.component->elements)
        if (others.count(element))
            common.component->elements.push_back(element);
    return common.component->elements.empty() ? Item() : common;
}

} // namespace tavo
