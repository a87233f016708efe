#include "host/geometry.h"

#include <algorithm>
#include <charconv>

namespace tavo {

namespace {

void CollectPaths(Node& node, DagPath below, std::vector<DagPath>& paths) {
    // The world stands at the end of every way up and in none of the paths.
    if (node.GetParents().empty()) {
        if (!below.empty())
            paths.push_back(below);
        return;
    }
    below.insert(below.begin(), std::static_pointer_cast<Node>(node.shared_from_this()));
    for (Node* parent : node.GetParents())
        CollectPaths(*parent, below, paths);
}

struct Range {
    int first = 0;
    int last = 0;
};

/// Reads "[3]", "[3:5]" or "[*]"; the last takes everything below the count.
bool ReadRange(std::string_view& text, int count, Range& range) {
    const auto end = text.find(']');
    if (!text.starts_with('[') || end == text.npos)
        return false;
    const std::string_view inside = text.substr(1, end - 1);
    text.remove_prefix(end + 1);
    if (inside == "*") {
        range = {0, count - 1};
        return count > 0;
    }

    const char* last = inside.data() + inside.size();
    auto result = std::from_chars(inside.data(), last, range.first);
    range.last = range.first;
    if (result.ec == std::errc() && result.ptr != last && *result.ptr == ':')
        result = std::from_chars(result.ptr + 1, last, range.last);
    return result.ec == std::errc() && result.ptr == last && range.first >= 0 && range.first <= range.last &&
           range.last < count;
}

std::shared_ptr<Component> ReadComponent(Node& shape, std::string_view text) {
    const auto bracket = std::min(text.find('['), text.size());
    const std::string_view word = text.substr(0, bracket);
    text.remove_prefix(bracket);

    Range rows, columns;
    int kind = 0;
    if (const auto mesh = GetMesh(shape)) {
        const int count = word == "vtx" ? int(mesh->points.size())
                          : word == "f" ? mesh->GetPolygonCount()
                                        : 0;
        kind = word == "vtx" ? MFn::kMeshVertexComponent : MFn::kMeshPolygonComponent;
        if (!ReadRange(text, count, rows))
            return nullptr;
    } else if (const auto surface = GetSurface(shape)) {
        kind = MFn::kSurfacePointComponent;
        const bool isRead = word == "cv" && ReadRange(text, surface->countU, rows) &&
                            ReadRange(text, surface->countV, columns);
        if (!isRead)
            return nullptr;
    }
    if (!kind || !text.empty())
        return nullptr;

    auto component = std::make_shared<Component>(kind);
    for (int row = rows.first; row <= rows.last; row++)
        for (int column = columns.first; column <= columns.last; column++)
            component->elements.emplace_back(row, column);
    return component;
}

const char* GetWord(int kind) {
    return kind == MFn::kMeshVertexComponent ? ".vtx" : kind == MFn::kMeshPolygonComponent ? ".f" : ".cv";
}

/// Whether two items speak of the same thing, whatever elements they tell.
bool IsSamePlace(const Item& a, const Item& b) {
    const bool isSameKind =
        a.component && b.component ? a.component->kind == b.component->kind : !a.component == !b.component;
    return isSameKind && a.node == b.node && a.path == b.path;
}

} // namespace

std::vector<DagPath> GetAllPaths(Node& node) {
    std::vector<DagPath> paths;
    CollectPaths(node, {}, paths);
    return paths;
}

DagPath GetPath(Node& node) {
    DagPath path;
    if (node.Is(MFn::kWorld))
        path.push_back(std::static_pointer_cast<Node>(node.shared_from_this()));
    for (Node* each = &node; !each->GetParents().empty(); each = each->GetParents().front())
        path.push_back(std::static_pointer_cast<Node>(each->shared_from_this()));
    std::reverse(path.begin(), path.end());
    return path;
}

void Refresh(DagPath& path) {
    // A deleted node keeps its last path.
    if (path.empty() || path.back()->GetParents().empty())
        return;
    const DagPath old = std::move(path);
    path.clear();
    auto told = old.rbegin();
    for (Node* node = old.back().get(); !node->GetParents().empty();) {
        path.push_back(std::static_pointer_cast<Node>(node->shared_from_this()));
        // Keep to the parents that the path told as long as they are parents still.
        if (told != old.rend())
            ++told;
        const auto& parents = node->GetParents();
        Node* wanted = told != old.rend() ? told->get() : &GetScene().GetWorld();
        node = std::find(parents.begin(), parents.end(), wanted) != parents.end() ? wanted : parents.front();
    }
    std::reverse(path.begin(), path.end());
}

std::string GetFullName(const DagPath& path) {
    std::string name;
    for (const auto& node : path)
        name += "|" + node->GetName();
    return name;
}

std::string GetPartialName(const DagPath& path) {
    if (path.empty())
        return "";
    std::vector<std::string> others;
    for (Node* node : GetScene().FindAll(path.back()->GetName()))
        for (const DagPath& other : GetAllPaths(*node))
            if (other != path)
                others.push_back(GetFullName(other));

    std::string name;
    for (auto node = path.rbegin(); node != path.rend(); ++node) {
        name = name.empty() ? (*node)->GetName() : (*node)->GetName() + "|" + name;
        const std::string tail = "|" + name;
        if (std::none_of(others.begin(), others.end(),
                         [&](const std::string& full) { return full.ends_with(tail); }))
            return name;
    }
    return "|" + name;
}

std::string GetItemName(const Item& item) {
    DagPath path = item.path;
    if (item.component && path.size() > 1)
        path.pop_back();
    const std::string name = path.empty() ? item.node->GetName() : GetPartialName(path);
    return item.component ? name + item.component->Describe() : name;
}

std::string Component::Describe() const {
    // Runs of a single index are written as one range.
    std::string text = GetWord(kind);
    if (kind == MFn::kSurfacePointComponent) {
        for (const auto& element : elements)
            text += "[" + std::to_string(element.first) + "][" + std::to_string(element.second) + "]";
        return text;
    }
    for (std::size_t i = 0; i < elements.size(); i++) {
        const int first = elements[i].first;
        while (i + 1 < elements.size() && elements[i + 1].first == elements[i].first + 1)
            i++;
        text += "[" + std::to_string(first);
        text += elements[i].first == first ? "]" : ":" + std::to_string(elements[i].first) + "]";
    }
    return text;
}

void AddItem(std::vector<Item>& list, const Item& item) {
    const auto same =
        std::find_if(list.begin(), list.end(), [&](const Item& each) { return IsSamePlace(each, item); });
    if (same == list.end()) {
        list.push_back(item);
        if (item.component)
            list.back().component = std::make_shared<Component>(*item.component);
        return;
    }
    if (!item.component)
        return;
    const std::set<std::pair<int, int>> present(same->component->elements.begin(),
                                                same->component->elements.end());
    auto merged = std::make_shared<Component>(*same->component);
    for (const auto& element : item.component->elements)
        if (!present.count(element))
            merged->elements.push_back(element);
    same->component = merged;
}

void RemoveItem(std::vector<Item>& list, const Item& item) {
    const auto same =
        std::find_if(list.begin(), list.end(), [&](const Item& each) { return IsSamePlace(each, item); });
    if (same == list.end())
        return;
    if (item.component) {
        const std::set<std::pair<int, int>> gone(item.component->elements.begin(),
                                                 item.component->elements.end());
        auto rest = std::make_shared<Component>(*same->component);
        std::erase_if(rest->elements, [&](const auto& element) { return gone.count(element) != 0; });
        same->component = rest;
        if (!rest->elements.empty())
            return;
    }
    list.erase(same);
}

std::string Members::Describe() const {
    std::string text;
    for (const Item& item : items)
        text += " " + GetItemName(item);
    return text;
}

std::vector<Item>& GetMembers(Node& set) {
    Plug& plug = set["memberList"];
    auto members = std::dynamic_pointer_cast<Members>(plug.GetObject());
    if (!members) {
        members = std::make_shared<Members>();
        plug.Store(members);
    }
    std::erase_if(members->items, [](const Item& item) { return !item.node->IsAlive(); });
    for (Item& item : members->items)
        Refresh(item.path);
    return members->items;
}

std::optional<Item> Scene::FindItem(std::string_view text) const {
    const auto dot = text.find('.');
    Node* node = Find(text.substr(0, dot));
    if (!node)
        return std::nullopt;

    Item item;
    item.path = FindPath(text.substr(0, dot));
    if (item.path.empty())
        item.path = GetPath(*node);
    item.node = std::static_pointer_cast<Node>(node->shared_from_this());
    if (dot == text.npos)
        return item;

    Node* shape = node->Is(MFn::kShape) ? node : node->GetShape();
    if (!shape)
        return std::nullopt;
    item.component = ReadComponent(*shape, text.substr(dot + 1));
    if (!item.component)
        return std::nullopt;
    if (shape != node) {
        item.node = std::static_pointer_cast<Node>(shape->shared_from_this());
        item.path.push_back(item.node);
    }
    return item;
}

} // namespace tavo
