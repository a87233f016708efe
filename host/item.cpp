/*
 * Turns text such as "ball.vtx[3:5]" into items and back, and keeps lists in which an element is
 * held once. FindItem finds the node, then has ReadComponent and ReadRange read the part after the
 * dot. An ItemList keeps three structures in step: the items, a map from element to index for each
 * item, and a map from node to places. Removing leaves blanks so that indices and places stay
 * right, and CloseGaps takes them out before Get or Find hands items out.
 */
#include "host/geometry.h"

#include <algorithm>
#include <charconv>

namespace tavo {

namespace {

// Both ends are included. The default, 0 to 0, makes a loop run once, which ReadComponent relies
// on for meshes, whose elements have no second index.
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
    // Cutting the bracket off here lets a second call read the next one.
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
    // With a count of 6, "[3:5]" passes, while "[3:6]", "[5:3]", "[-1]", "[3:]" and "[3x]" fail,
    // as does a number too large for an int.
    return result.ec == std::errc() && result.ptr == last && range.first >= 0 && range.first <= range.last &&
           range.last < count;
}

// Null unless the whole text fits the shape. On a large enough surface "cv[1][0:2]" gives the
// elements (1,0), (1,1) and (1,2); on a mesh "vtx[3:4]" gives (3,0) and (4,0).
std::shared_ptr<Component> ReadComponent(Node& shape, std::string_view text) {
    const auto bracket = std::min(text.find('['), text.size());
    const std::string_view word = text.substr(0, bracket);
    text.remove_prefix(bracket);

    Range rows, columns;
    int kind = 0;
    const auto geometry = GetUndeformedGeometry(shape);
    if (const auto* mesh = dynamic_cast<const Mesh*>(geometry.get())) {
        // An unknown word gets a count of 0, which makes ReadRange fail whatever the brackets
        // hold.
        const int count = word == "vtx" ? int(mesh->points.size())
                          : word == "f" ? mesh->GetPolygonCount()
                                        : 0;
        kind = word == "vtx" ? MFn::kMeshVertexComponent : MFn::kMeshPolygonComponent;
        if (!ReadRange(text, count, rows))
            return nullptr;
    } else if (const auto* surface = dynamic_cast<const Surface*>(geometry.get())) {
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

} // namespace

std::string GetItemName(const Item& item) {
    // Parts of a shape go by its transform.
    const DagPath above = item.component ? item.path.GetParent() : DagPath();
    // A shape path without a parent is used as it is, and a node without a path goes by its plain
    // name.
    const DagPath& path = above.empty() ? item.path : above;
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
    // Only neighbours in the stored order join: 3, 4, 5, 9 becomes "[3:5][9]", while 5, 4, 3 stays
    // three brackets.
    for (std::size_t i = 0; i < elements.size(); i++) {
        const int first = elements[i].first;
        while (i + 1 < elements.size() && elements[i + 1].first == elements[i].first + 1)
            i++;
        text += "[" + std::to_string(first);
        text += elements[i].first == first ? "]" : ":" + std::to_string(elements[i].first) + "]";
    }
    return text;
}

/// Marks what was taken out of a component; no real element is negative.
static constexpr Component::Element kGone{-1, -1};

// Node, path and component kind identify an entry, so a shape can be listed whole, by vertices and
// by polygons at once. The size of the list means not found.
std::size_t ItemList::FindPlace(const Item& item) const {
    const int kind = item.component ? item.component->kind : 0;
    const auto range = mPlaces.equal_range(item.node.get());
    for (auto place = range.first; place != range.second; ++place) {
        const Item& each = mItems[place->second];
        if ((each.component ? each.component->kind : 0) == kind && each.path == item.path)
            return place->second;
    }
    return mItems.size();
}

bool ItemList::Add(const Item& item) {
    std::size_t place = FindPlace(item);
    const bool isNew = place == mItems.size();
    if (isNew) {
        mPlaces.emplace(item.node.get(), place);
        mItems.push_back(item);
        mElements.emplace_back();
        // The entry starts with an empty component of its own, so the loop below also weeds out
        // elements that occur twice in the item.
        if (item.component)
            mItems.back().component = std::make_shared<Component>(item.component->kind);
    }
    if (!item.component)
        return isNew;

    // Copies of this list share it.
    auto& own = mItems[place].component;
    if (own.use_count() > 1)
        own = std::make_shared<Component>(*own);
    bool isAdded = false;
    // The size before the push is the index that the element is about to get; blanks count in it,
    // too.
    for (const auto& element : item.component->elements)
        if (mElements[place].emplace(element, own->elements.size()).second) {
            own->elements.push_back(element);
            isAdded = true;
        }
    return isAdded;
}

bool ItemList::Remove(const Item& item) {
    const std::size_t place = FindPlace(item);
    if (place == mItems.size())
        return false;
    if (!item.component) {
        Drop(place);
        return true;
    }
    auto& own = mItems[place].component;
    if (own.use_count() > 1)
        own = std::make_shared<Component>(*own);
    bool isRemoved = false;
    for (const auto& element : item.component->elements)
        if (const auto found = mElements[place].find(element); found != mElements[place].end()) {
            // Blanking instead of erasing keeps the indices in mElements right for the elements
            // that follow.
            own->elements[found->second] = kGone;
            mElements[place].erase(found);
            isRemoved = mHasGaps = true;
        }
    if (mElements[place].empty())
        Drop(place);
    return isRemoved;
}

void ItemList::Toggle(const Item& item) {
    if (!item.component) {
        if (!Remove(item))
            Add(item);
        return;
    }
    Item rest = item;
    rest.component = std::make_shared<Component>(item.component->kind);
    // What is not listed yet has to be worked out before Remove changes the list. With 1 and 2
    // listed, toggling 2 and 3 puts 3 in rest; 2 goes, 3 comes, and 1 and 3 remain.
    const std::size_t place = FindPlace(item);
    for (const auto& element : item.component->elements)
        if (place == mItems.size() || !mElements[place].count(element))
            rest.component->elements.push_back(element);
    Remove(item);
    if (!rest.component->elements.empty())
        Add(rest);
}

// The slot stays, with a null node as its mark, so other places keep their numbers. The map entry
// has to go first, because it is found through the item's node.
void ItemList::Drop(std::size_t place) {
    const auto range = mPlaces.equal_range(mItems[place].node.get());
    mPlaces.erase(
        std::find_if(range.first, range.second, [&](const auto& each) { return each.second == place; }));
    mItems[place] = {};
    mElements[place].clear();
    mHasGaps = true;
}

void ItemList::Forget(const Node& node) {
    // Drop erases the entry that the iterator stands on, so each round looks the node up anew.
    for (auto place = mPlaces.find(&node); place != mPlaces.end(); place = mPlaces.find(&node))
        Drop(place->second);
}

void ItemList::clear() { *this = {}; }

bool ItemList::Has(const Node& node) const {
    const auto range = mPlaces.equal_range(&node);
    return std::any_of(range.first, range.second,
                       [this](const auto& place) { return !mItems[place.second].component; });
}

// The pointers lead into the list itself and hold until it changes or Get closes its gaps.
std::vector<const Item*> ItemList::Find(const Node& node) const {
    std::vector<const Item*> items;
    const auto range = mPlaces.equal_range(&node);
    for (auto place = range.first; place != range.second; ++place) {
        CloseGaps(place->second);
        items.push_back(&mItems[place->second]);
    }
    // They point into one vector, so order by address is the order of the list.
    std::sort(items.begin(), items.end());
    return items;
}

const std::vector<Item>& ItemList::Get() const {
    CloseGaps();
    return mItems;
}

void ItemList::CloseGaps(std::size_t place) const {
    auto& own = mItems[place].component;
    auto& elements = mElements[place];
    // More elements than map entries means that there are blanks.
    if (!own || own->elements.size() == elements.size())
        return;
    // A copy of this list may still count on the gaps.
    own = std::make_shared<Component>(*own);
    // From 4, blank, 7 this leaves 4, 7, and the index of 7 goes from 2 to 1.
    std::erase(own->elements, kGone);
    for (std::size_t i = 0; i < own->elements.size(); i++)
        elements[own->elements[i]] = i;
}

void ItemList::CloseGaps() const {
    if (!mHasGaps)
        return;
    mHasGaps = false;
    // Places shift as the items move up, so this map is rebuilt from nothing.
    mPlaces.clear();
    std::size_t next = 0;
    for (std::size_t place = 0; place < mItems.size(); place++) {
        if (!mItems[place].node)
            continue;
        // Since next never runs ahead of place, a move overwrites only slots already dealt with;
        // the test keeps an item from being moved onto itself.
        if (next != place) {
            mItems[next] = std::move(mItems[place]);
            mElements[next] = std::move(mElements[place]);
        }
        CloseGaps(next);
        mPlaces.emplace(mItems[next].node.get(), next);
        next++;
    }
    mItems.resize(next);
    mElements.resize(next);
}

std::string Members::Describe() const {
    std::string text;
    for (const Item& item : items)
        text += " " + GetItemName(item);
    return text;
}

// No item results from an unknown node, a part asked of a node without a shape, or a part that
// does not fit.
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
    // A transform named with a part stands for its shape. Extending the path found above keeps to
    // the instance that the text named.
    if (shape != node) {
        item.path = item.path.GetChild(*shape);
        item.node = item.path.GetNode();
    }
    return item;
}

} // namespace tavo
