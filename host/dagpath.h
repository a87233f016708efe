#pragma once

#include <memory>
#include <string>
#include <vector>

namespace tavo {

class Node;

/// One way down from the world to a node.
///
/// The way goes through the first parent of each node, and a path only remembers where it doesn't. So it
/// takes the same room however deep its node stands, and it stays good when nodes move: where it went through
/// a parent that is one no longer, it goes on through the first one.
class DagPath {
public:
    DagPath() = default;
    bool empty() const { return !mNode; }

    /// The node that the path leads to; null for an empty path.
    const std::shared_ptr<Node>& GetNode() const { return mNode; }
    /// Without its last node; empty right under the world, which only its own path holds.
    DagPath GetParent() const;
    /// On to a child of its node.
    DagPath GetChild(Node& child) const;
    /// The number of its nodes.
    std::size_t GetLength() const;
    /// Whether it goes through first parents alone.
    bool IsFirst() const { return mTurns.empty(); }

    friend bool operator==(const DagPath& a, const DagPath& b);

private:
    friend DagPath GetPath(Node& node);
    friend std::vector<DagPath> GetAllPaths(Node& node);

    /// Where the way goes up to another parent than the first.
    struct Turn {
        std::shared_ptr<Node> node;
        std::shared_ptr<Node> parent;
    };

    explicit DagPath(Node& node);
    void AddTurn(Node& node, Node& parent);
    /// The parent through which the path reaches a node; null for the world.
    Node* GetAbove(const Node& node) const;

    std::shared_ptr<Node> mNode;
    std::vector<Turn> mTurns;
};

/// The path through first parents; empty for a node outside the hierarchy.
DagPath GetPath(Node& node);
std::vector<DagPath> GetAllPaths(Node& node);
/// "|group|box"
std::string GetFullName(const DagPath& path);
/// The shortest end of the full name that no other path shares.
std::string GetPartialName(const DagPath& path);

} // namespace tavo
