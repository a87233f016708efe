#include "host/sets.h"

#include "host/deformers.h"

#include <algorithm>

namespace tavo {

namespace {

std::shared_ptr<Component> GetAllPolygons(Node& shape) {
    const auto mesh = GetMesh(shape);
    auto all = std::make_shared<Component>(MFn::kMeshPolygonComponent);
    for (int polygon = 0; mesh && polygon < mesh->GetPolygonCount(); polygon++)
        all->elements.emplace_back(polygon, 0);
    return all;
}

} // namespace

Item GetMember(const Item& item) {
    Node* shape = item.node->Is(MFn::kTransform) ? item.node->GetShape() : nullptr;
    if (!shape)
        return item;
    Item member = item;
    member.node = std::static_pointer_cast<Node>(shape->shared_from_this());
    member.path.push_back(member.node);
    return member;
}

void AddMember(Node& set, const Item& item) {
    const Item member = GetMember(item);
    AddItem(GetMembers(set), member);
    for (const int index : set["deformers"].GetIndices())
        if (Plug* source = set["deformers"].FindElement(index)->GetSource())
            AddDeformedShape(source->GetNode(), *member.node);
}

void RemoveMember(Node& set, const Item& item) {
    const Item gone = GetMember(item);
    auto& members = GetMembers(set);
    std::vector<Item> touched;
    for (Item& member : members)
        if (member.node == gone.node && member.path == gone.path)
            touched.push_back(member);

    for (Item& member : touched) {
        if (!gone.component) {
            RemoveItem(members, member);
        } else if (member.component) {
            RemoveItem(members, gone);
        } else if (gone.component->kind == MFn::kMeshPolygonComponent) {
            RemoveItem(members, member);
            member.component = GetAllPolygons(*member.node);
            AddItem(members, member);
            RemoveItem(members, gone);
        }
    }
}

Item Intersect(const Item& a, const Item& b) {
    if (a.node != b.node || a.path != b.path)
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
