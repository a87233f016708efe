/*
 * Follows ways through a hierarchy in which a node may have several parents. A path keeps its end
 * node and a list of turns, one for a step that leaves the first parent. Length, parent and
 * comparison climb through GetAbove, which looks up those turns, while GetAllPaths queues a new
 * path at each fork. The names are joined from the bottom up, and GetPartialName tries ends of
 * different lengths until it has the shortest one that is not shared.
 */
#include "host/scene.h"

#include <algorithm>

namespace tavo {

namespace {

std::shared_ptr<Node> Share(Node& node) { return std::static_pointer_cast<Node>(node.shared_from_this()); }

/// The last names of a path, parted by bars.
std::string GetEnd(const DagPath& path, std::size_t count) {
    // The climb runs from the node upwards, so the names are gathered last first and turned round
    // below. A count beyond the path's length just ends at the empty path.
    std::vector<const std::string*> names;
    for (DagPath each = path; !each.empty() && names.size() < count; each = each.GetParent())
        names.push_back(&each.GetNode()->GetName());
    std::string end;
    for (auto name = names.rbegin(); name != names.rend(); ++name)
        end += (end.empty() ? "" : "|") + **name;
    return end;
}

} // namespace

DagPath::DagPath(Node& node) : mNode(Share(node)) {}

// Steps through the first parent are left out, which keeps the list empty for a plain path, as
// IsFirst expects. The node must have a parent.
void DagPath::AddTurn(Node& node, Node& parent) {
    if (&parent != node.GetParents().front())
        mTurns.push_back({Share(node), Share(parent)});
}

// A turn only counts while its parent is still among the node's parents; otherwise the way goes on
// through the first one.
Node* DagPath::GetAbove(const Node& node) const {
    const auto& parents = node.GetParents();
    if (parents.size() > 1)
        for (const auto& turn : mTurns)
            if (turn.node.get() == &node &&
                std::find(parents.begin(), parents.end(), turn.parent.get()) != parents.end())
                return turn.parent.get();
    return parents.empty() ? nullptr : parents.front();
}

DagPath DagPath::GetParent() const {
    Node* above = mNode ? GetAbove(*mNode) : nullptr;
    if (!above || above->Is(MFn::kWorld))
        return {};
    DagPath parent(*above);
    // The turn of the dropped last node goes with it; the others concern nodes further up.
    for (const auto& turn : mTurns)
        if (turn.node != mNode)
            parent.mTurns.push_back(turn);
    return parent;
}

// The path must not be empty, as its node becomes the parent in the new step.
DagPath DagPath::GetChild(Node& child) const {
    DagPath below(child);
    below.mTurns = mTurns;
    below.AddTurn(child, *mNode);
    return below;
}

std::size_t DagPath::GetLength() const {
    std::size_t length = mNode ? 1 : 0;
    for (const Node* each = mNode.get(); each && (each = GetAbove(*each)) && !each->Is(MFn::kWorld);)
        length++;
    return length;
}

bool operator==(const DagPath& a, const DagPath& b) {
    if (a.mNode != b.mNode || (a.IsFirst() && b.IsFirst()))
        return a.mNode == b.mNode;
    // They may remember different turns and go the same way today.
    for (const Node* each = a.mNode.get(); each; each = a.GetAbove(*each))
        if (a.GetAbove(*each) != b.GetAbove(*each))
            return false;
    return true;
}

DagPath GetPath(Node& node) {
    return node.GetParents().empty() && !node.Is(MFn::kWorld) ? DagPath() : DagPath(node);
}

std::vector<DagPath> GetAllPaths(Node& node) {
    const DagPath first = GetPath(node);
    if (first.empty() || !GetScene().HasInstances())
        return std::vector<DagPath>(first.empty() ? 0 : 1, first);

    // Each way goes up to the world. Where a node has more parents, more ways begin.
    std::vector<DagPath> paths;
    std::vector<std::pair<DagPath, Node*>> waiting{{first, &node}};
    while (!waiting.empty()) {
        const auto [path, reached] = std::move(waiting.back());
        waiting.pop_back();
        // The walk itself takes parent 0, and the inner loop queues parents from the last down to
        // 1. A queued path starts at that parent, so forks below it aren't counted twice.
        for (Node* each = reached; !each->GetParents().empty(); each = each->GetParents().front())
            for (std::size_t i = each->GetParents().size(); --i > 0;) {
                Node* parent = each->GetParents()[i];
                waiting.emplace_back(path, parent);
                waiting.back().first.AddTurn(*each, *parent);
            }
        paths.push_back(path);
    }
    return paths;
}

std::string GetFullName(const DagPath& path) {
    return path.empty() ? "" : "|" + GetEnd(path, path.GetLength());
}

std::string GetPartialName(const DagPath& path) {
    std::vector<std::string> instances;
    if (!path.empty() && GetScene().HasInstances())
        for (const DagPath& other : GetAllPaths(*path.GetNode()))
            if (other != path)
                instances.push_back(GetFullName(other));
    // Other instances of the same node are compared by full name. The bar in front makes the match
    // start at a whole name, so "box" doesn't match "|bigbox".
    const auto isShared = [&](std::size_t count) {
        const std::string end = GetEnd(path, count);
        return GetScene().FindAll(end, 2).size() > 1 ||
               std::any_of(instances.begin(), instances.end(),
                           [&](const std::string& other) { return other.ends_with("|" + end); });
    };
    if (path.empty() || !isShared(1))
        return GetEnd(path, 1);

    // A longer end is shared by fewer paths, so steps that double and then halving find the first that no
    // other path shares.
    const std::size_t length = path.GetLength();
    // With a length of 5, lengths 2 and then 4 are tried; if 2 is shared and 4 is not, 3 decides.
    std::size_t shared = 1, most = std::min<std::size_t>(2, length);
    while (most > shared && isShared(most)) {
        shared = most;
        most = std::min(2 * most, length);
    }
    // Even the whole length is shared, so only the leading bar tells this path apart.
    if (most == shared)
        return GetFullName(path);
    // Here the end of length shared is always a shared one and that of length most is not.
    while (most - shared > 1) {
        const std::size_t middle = (shared + most) / 2;
        (isShared(middle) ? shared : most) = middle;
    }
    return GetEnd(path, most);
}

} // namespace tavo
