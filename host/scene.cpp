/*
 * Owns the nodes of the scene and keeps their hierarchy, names, namespaces and default content in
 * step. Names are indexed twice, in mNames for the whole scene and in each parent's mChildNames,
 * and whether a name is free depends on the parents. So a node is hung before it is named, and a
 * change of parents runs in the order ForgetName, Unhang or Hang, SetName. Find and its relatives
 * read these indexes to turn names and paths into nodes, paths and plugs.
 */
#include "host/scene.h"

#include "host/deformers.h"
#include "host/nodetypes.h"
#include "host/sets.h"
#include "host/transform.h"

#include <algorithm>
#include <cctype>

namespace tavo {

namespace {

/// Only letters, digits and "_" make a name, and no digit begins it.
std::string MakeFit(std::string name) {
    // "a-b" becomes "a_b" and "2x" becomes "_2x"; an empty name stays empty, which Rename checks.
    // The cast is needed because isalnum is undefined for negative characters.
    for (char& c : name)
        if (!std::isalnum(static_cast<unsigned char>(c)) && c != '_')
            c = '_';
    if (!name.empty() && std::isdigit(static_cast<unsigned char>(name.front())))
        name.insert(name.begin(), '_');
    return name;
}

// A node counts as below itself. SetParent and AddInstance ask this to keep the hierarchy free of
// cycles, without which this walk up through the parents would not end.
bool IsBelow(const Node& node, const Node& above) {
    if (above.GetChildren().empty())
        return &node == &above;
    std::vector<const Node*> waiting{&node};
    while (!waiting.empty()) {
        const Node* each = waiting.back();
        if (each == &above)
            return true;
        waiting.pop_back();
        waiting.insert(waiting.end(), each->GetParents().begin(), each->GetParents().end());
    }
    return false;
}

// "|a|b" gives "", "a" and "b", the empty first name marking a path from the world. There is at
// least one name in the result, and the views are valid as long as the text that was passed.
std::vector<std::string_view> Split(std::string_view path) {
    std::vector<std::string_view> names;
    for (std::size_t end; (end = path.find('|')) != path.npos; path.remove_prefix(end + 1))
        names.push_back(path.substr(0, end));
    names.push_back(path);
    return names;
}

/// Whether a path to the node ends in these names, of which the last `count` are left.
bool EndsIn(const Node& node, const std::vector<std::string_view>& names, std::size_t count) {
    const Node* each = &node;
    for (; count > 0; count--) {
        // Compares from the last name upwards. The world ends the walk, as it is no part of a
        // path.
        if (each->Is(MFn::kWorld) || each->GetName() != names[count - 1])
            return false;
        const auto& parents = each->GetParents();
        // An instanced node has several ways up, and it is enough that one of them fits the names
        // left.
        if (parents.size() > 1 && count > 1)
            return std::any_of(parents.begin(), parents.end(),
                               [&](const Node* parent) { return EndsIn(*parent, names, count - 1); });
        // Without a parent there is nothing to match further names, so this must have been the
        // first of them.
        if (parents.empty())
            return count == 1;
        each = parents.front();
    }
    return true;
}

/// The node reached from another one by the names of children from there on, or null.
Node* GoDown(Node* node, const std::vector<std::string_view>& names) {
    // Starts at the second name, since the first is that of the given node, or the empty one
    // before a leading "|".
    for (auto name = names.begin() + 1; node && name != names.end(); ++name)
        node = node->FindChild(*name);
    return node;
}

// The child must be in the list: back() needs an element, and erase() a place that exists.
void RemoveChild(std::vector<Node*>& children, const Node& child) {
    // Whole groups are deleted from the last child on.
    if (children.back() == &child)
        children.pop_back();
    else
        children.erase(std::find(children.begin(), children.end(), &child));
}

} // namespace

Scene& GetScene() {
    static Scene scene;
    // Runs once, on the first call, so that callers find the default nodes in place.
    static const bool isFilled = (scene.Clear(), true);
    (void)isFilled;
    return scene;
}

Scene::Scene() = default;

Scene::~Scene() {
    // Sets that hold each other would never end.
    for (const auto& node : mNodes)
        node->mPlugs.clear();
}

void Scene::Clear() {
    selection.clear();
    // Cut all ties first: a handle that someone keeps must not reach into a node that is gone.
    for (auto& node : mNodes) {
        // Both ends of a connection are nodes of this scene, so each pass can simply drop its own
        // side.
        node->ForEachPlug([](Plug& plug) {
            plug.mSource = nullptr;
            plug.mDestinations.clear();
        });
        node->mParents.clear();
        node->mChildren.clear();
        node->mChildNames.clear();
        node->sets.clear();
        // Methods such as Rename, Delete and SetParent check this flag and refuse a node that a
        // kept handle still points to.
        node->mIsAlive = false;
        // Sets that hold each other would otherwise keep each other in memory after mNodes is
        // emptied.
        if (node->Is(MFn::kSet))
            (*node)["memberList"].Store(std::shared_ptr<Object>());
    }
    mNodes.clear();
    mNames.clear();
    mLastNumbers.clear();
    mDefaultNumbers.clear();
    // The root namespace is the empty name. It has to be in the set for AddNamespace to find a
    // parent for top-level ones, and for ":" to lead back to it.
    mNamespaces = {""};
    mNamespace = "";
    currentTime = 0;
    minTime = 0;
    maxTime = 2;
    MakeDefaultNodes();
}

void Scene::MakeDefaultNodes() {
    mInstanceCount = 0;
    // CreateNode hangs a hierarchy node below mWorld if there is one; the world itself must get no
    // parent.
    mWorld = nullptr;
    mWorld = CreateNode("world", "world");
    // Nobody looks it up, so that users may call their nodes so.
    mNames.clear();

    const struct {
        const char* name;
        MVector place, turn;
    } cameras[] = {
        {"persp", {28, 21, 28}, {-0.48, 0.785398, 0}},
        {"top", {0, 100, 0}, {-1.570796, 0, 0}},
        {"front", {0, 0, 100}, {}},
        {"side", {100, 0, 0}, {0, 1.570796, 0}},
    };
    for (const auto& row : cameras) {
        Node& camera = *CreateNode("transform", row.name);
        camera["translate"].SetVector(row.place);
        camera["rotate"].SetVector(row.turn);
        Node& shape = *CreateNode("camera", std::string(row.name) + "Shape", &camera);
        shape["orthographic"].SetValue(row.name != std::string("persp") ? 1.0 : 0.0);
    }

    CreateNode("shaderList", "defaultShaderList1");
    Node& shader = *CreateNode("lambert", "lambert1");
    Node& group = *CreateNode("set", "initialShadingGroup");
    group["restriction"].Store(5.0);
    Connect(shader["outColor"], group["surfaceShader"]);
    Connect(shader["message"], (*Find("defaultShaderList1"))["shaders"]);

    CreateNode("ikSCsolver", "ikSCsolver");
    CreateNode("ikRPsolver", "ikRPsolver");
}

// Answers null for an unknown type, or for a parent that is dead or outside the hierarchy, with
// the scene unchanged. The scene owns the node. Its name may differ from the one asked for, since
// Rename makes it fit and unique.
Node* Scene::CreateNode(std::string_view typeName, const std::string& name, Node* parent) {
    const NodeType* type = FindNodeType(typeName);
    if (!type)
        return nullptr;

    auto node = std::make_shared<Node>(*type, "");
    if (node->Is(MFn::kDagNode) && mWorld) {
        Node* above = parent ? parent : mWorld;
        if (!above->Is(MFn::kDagNode) || !above->IsAlive())
            return nullptr;
        // Hung before it is named, because Rename looks for namesakes under the parents.
        Hang(*node, *above);
    }
    mNodes.insert(mNodes.end(), node);
    Rename(*node, name.empty() ? MakeName(std::string(typeName)) : name);
    return node.get();
}

// The count for a word goes on until Clear, even when nodes are deleted. As "lambert1" was named
// outright, the first unnamed lambert tries 1, finds it taken and becomes "lambert2". The
// namespace is used for the check but not returned, as Rename adds it.
std::string Scene::MakeName(const std::string& word) {
    const std::string space = mNamespace.empty() ? "" : mNamespace + ":";
    unsigned long& last = mDefaultNumbers[word];
    std::string name;
    do
        name = word + std::to_string(++last);
    while (mNames.count(space + name));
    return name;
}

void Scene::Delete(Node& node) {
    if (&node == mWorld || !node.IsAlive())
        return;
    // Children go first. One that is shown elsewhere, too, lives on there.
    std::vector<Node*> waiting{&node};
    while (!waiting.empty()) {
        Node& next = *waiting.back();
        // A child with two parents inside the deleted group loses one when the first parent goes,
        // and is then deleted with the second. Searching from the back suits RemoveChild, which is
        // quickest there.
        const auto child = std::find_if(next.mChildren.rbegin(), next.mChildren.rend(),
                                        [](const Node* each) { return each->mParents.size() == 1; });
        if (child != next.mChildren.rend()) {
            waiting.push_back(*child);
        } else {
            waiting.pop_back();
            DeleteOne(next);
        }
    }
}

void Scene::DeleteOne(Node& node) {
    // Erasing from mNodes may drop the last reference, so this one keeps the node usable to the
    // end.
    const auto keep = std::static_pointer_cast<Node>(node.shared_from_this());
    LeaveDeformers(node);
    LeaveSets(node);
    selection.Forget(node);
    node.ForEachPlug([this](Plug& plug) { DisconnectAll(plug); });

    // Must come before the parents are taken away, as it removes the name from each parent's
    // mChildNames.
    ForgetName(node);
    while (!node.mParents.empty())
        Unhang(node, *node.mParents.back());
    // Children still here have another parent, under which they live on.
    while (!node.mChildren.empty())
        Unhang(*node.mChildren.back(), node);
    node.mChildNames.clear();
    node.mIsAlive = false;
    mNodes.erase(keep);
}

bool Scene::IsNameTaken(const std::string& name, const Node& node) const {
    const auto found = mNames.find(name);
    if (found == mNames.end())
        return false;
    // Paths tell nodes of the hierarchy apart when they lie under different parents. One outside the
    // hierarchy bears its name alone.
    const auto& namesakes = found->second;
    // The node itself does not count, so it may keep its own name.
    if (!node.Is(MFn::kDagNode) || !(*namesakes.begin())->Is(MFn::kDagNode))
        return namesakes.size() > 1 || *namesakes.begin() != &node;
    return std::any_of(node.mParents.begin(), node.mParents.end(), [&](const Node* parent) {
        const Node* child = parent->FindChild(name);
        return child && child != &node;
    });
}

// A taken "cube" becomes "cube1" if that is free, and a taken "cube9" goes on at "cube10". Leading
// zeros are lost: "a007" leads to "a8".
std::string Scene::MakeUnique(const std::string& name, const Node& node) {
    if (!IsNameTaken(name, node))
        return name;
    const auto end = name.find_last_not_of("0123456789") + 1;
    const std::string stem = name.substr(0, end);
    const std::string digits = name.substr(end);
    // More than 8 digits count as none, which keeps stoul and the counting far from overflow.
    unsigned long number = digits.empty() || digits.size() > 8 ? 0 : std::stoul(digits);

    // Go on at the last number given, which may be free again, unless there is room below it.
    unsigned long& last = mLastNumbers[{node.mParents.empty() ? nullptr : node.mParents.front(), stem}];
    // Saves trying all numbers again. If cube1 to cube5 exist and 5 was the last given, a new
    // "cube1" starts at 4, finds cube5 taken and gets "cube6". If cube4 is free, the search runs
    // up from cube2 instead.
    if (last > number + 1 && IsNameTaken(stem + std::to_string(last - 1), node))
        number = last - 1;
    std::string unique;
    do
        unique = stem + std::to_string(++number);
    while (IsNameTaken(unique, node));
    last = number;
    return unique;
}

void Scene::Rename(Node& node, const std::string& name) {
    if (&node == mWorld || !node.IsAlive())
        return;
    // Without ":" or "|", npos + 1 is 0 and the whole name is kept. A given prefix is dropped, and
    // the current namespace takes its place below.
    std::string plain = MakeFit(name.substr(name.find_last_of(":|") + 1));
    if (plain.empty())
        plain = MakeName(node.mType.name);
    const std::string full = mNamespace.empty() ? plain : mNamespace + ":" + plain;

    SetName(node, MakeUnique(full, node));
}

// The name must be free already, or the entry of a sibling in mChildNames would be overwritten.
// ForgetName comes first because it needs the old name.
void Scene::SetName(Node& node, const std::string& name) {
    ForgetName(node);
    node.mName = name;
    mNames[name].insert(&node);
    for (Node* parent : node.mParents)
        parent->mChildNames[name] = &node;
}

void Scene::ForgetName(Node& node) {
    const auto found = mNames.find(node.mName);
    // A node that is not indexed under its name is left at once. This matters in SetParent and
    // AddInstance, where SetName calls this a second time: the new parent may have another child
    // of that name, whose entry must stay.
    if (found == mNames.end() || !found->second.erase(&node))
        return;
    // No empty entry may remain, since IsNameTaken reads the first namesake unasked and MakeName
    // takes a key for a name in use.
    if (found->second.empty())
        mNames.erase(found);
    for (Node* parent : node.mParents)
        parent->mChildNames.erase(node.mName);
}

void Scene::Hang(Node& node, Node& parent) {
    // Counts the parents beyond the first: a node with three adds two. Unhang takes away one as
    // long as a parent remains.
    mInstanceCount += node.mParents.empty() ? 0 : 1;
    node.mParents.push_back(&parent);
    parent.mChildren.push_back(&node);
    ForgetWorldMatrix(node);
}

void Scene::Unhang(Node& node, Node& parent) {
    ForgetWorldMatrix(node);
    std::erase(node.mParents, &parent);
    RemoveChild(parent.mChildren, node);
    mInstanceCount -= node.mParents.empty() ? 0 : 1;
}

bool Scene::SetParent(Node& node, Node& parent) {
    // IsBelow also covers a node that is to become its own parent.
    if (&node == mWorld || !node.Is(MFn::kDagNode) || !parent.Is(MFn::kDagNode) || !node.IsAlive() ||
        !parent.IsAlive() || IsBelow(parent, node))
        return false;
    if (node.mParents.size() == 1 && node.mParents.front() == &parent)
        return true;

    ForgetName(node);
    // The node leaves all its parents, so an instanced one is afterwards in one place.
    while (!node.mParents.empty())
        Unhang(node, *node.mParents.back());
    Hang(node, parent);
    // A name that was told apart by its path may clash at the new place.
    SetName(node, MakeUnique(node.mName, node));
    return true;
}

bool Scene::AddInstance(Node& node, Node& parent) {
    const bool isThere =
        std::find(node.mParents.begin(), node.mParents.end(), &parent) != node.mParents.end();
    if (&node == mWorld || !node.Is(MFn::kDagNode) || !parent.Is(MFn::kDagNode) || !node.IsAlive() ||
        !parent.IsAlive() || isThere || IsBelow(parent, node))
        return false;
    // Naming it anew enters the name under the added parent, too. If it is taken there, the node
    // gets another name in all its places.
    ForgetName(node);
    Hang(node, parent);
    SetName(node, MakeUnique(node.mName, node));
    return true;
}

Node* Scene::Find(std::string_view name) const {
    if (name.starts_with(':'))
        name.remove_prefix(1);
    // Two hits are enough to show that a name is ambiguous, which is answered with null like one
    // not found.
    auto found = FindAll(name, 2);
    if (found.empty() && !mNamespace.empty() && name.find('|') == name.npos)
        found = FindAll(mNamespace + ":" + std::string(name), 2);
    return found.size() == 1 ? found.front() : nullptr;
}

std::vector<Node*> Scene::FindAll(std::string_view name, std::size_t most) const {
    std::vector<Node*> found;
    const auto add = [&](Node* node) {
        // Different starting nodes can lead down to the same instanced node, which is to be listed
        // once.
        if (node && std::find(found.begin(), found.end(), node) == found.end())
            found.push_back(node);
    };
    const auto names = Split(name);
    if (names.front().empty()) {
        add(names.size() > 1 ? GoDown(mWorld, names) : nullptr);
        return found;
    }

    // Search from the end of the path that fewer nodes have in common.
    const auto tops = mNames.find(names.front());
    const auto ends = mNames.find(names.back());
    if (tops == mNames.end() || ends == mNames.end())
        return found;
    // For "arm|tip" with one arm and fifty tips, it is cheaper to ask the arm for its child than
    // to look above each tip. A single name has equal counts and goes through EndsIn.
    const bool goesDown = tops->second.size() < ends->second.size();
    const auto& nodes = goesDown ? tops->second : ends->second;
    // Taken from both ends in turn: where namesakes lie in each other, the deep ones, which fit, stand at
    // one.
    auto first = nodes.begin(), last = nodes.end();
    for (bool isFirst = true; first != last && found.size() < most; isFirst = !isFirst) {
        Node* node = isFirst ? *first++ : *--last;
        if (goesDown)
            add(GoDown(node, names));
        else if (EndsIn(*node, names, names.size()))
            add(node);
    }
    return found;
}

DagPath Scene::FindPath(std::string_view name) const {
    // The "|" in front keeps "arm" from fitting a path that ends in "forearm".
    const std::string tail = name.starts_with('|') ? std::string(name) : "|" + std::string(name);
    Node* node = Find(name);
    // Without instances a node has one path, so no names need comparing.
    if (node && !HasInstances())
        return GetPath(*node);
    for (const DagPath& path : node ? GetAllPaths(*node) : std::vector<DagPath>()) {
        const std::string full = GetFullName(path);
        if (name.starts_with('|') ? full == name : full.ends_with(tail))
            return path;
    }
    return {};
}

Plug* Scene::FindPlug(std::string_view name) const {
    const auto dot = name.find('.');
    Node* node = dot == name.npos ? nullptr : Find(name.substr(0, dot));
    if (!node)
        return nullptr;
    // The first dot divides, so "a.b.c" asks node "a" for "b.c".
    const std::string_view attribute = name.substr(dot + 1);
    Plug* plug = node->FindPlug(attribute);
    Node* shape = node->GetShape();
    // The node's own attribute goes before one of the same name on its shape.
    return plug || !shape ? plug : shape->FindPlug(attribute);
}

// With "a" as the current namespace, "b" gives "a:b" and ":b" gives "b". An empty text means the
// root, not the current one.
std::string Scene::Resolve(const std::string& space) const {
    if (space.starts_with(':'))
        return space.substr(1);
    return mNamespace.empty() || space.empty() ? space : mNamespace + ":" + space;
}

bool Scene::AddNamespace(const std::string& name) {
    const std::string full = Resolve(name);
    const auto colon = full.rfind(':');
    const std::string above = colon == full.npos ? "" : full.substr(0, colon);
    const std::string plain = full.substr(colon == full.npos ? 0 : colon + 1);
    // The insertion stands last, so it happens only after the checks, and it fails for a namespace
    // that exists. "a:b" needs "a" to be there first.
    return MakeFit(plain) == plain && !plain.empty() && mNamespaces.count(above) &&
           mNamespaces.insert(full).second;
}

bool Scene::SetNamespace(const std::string& name) {
    const std::string full = Resolve(name);
    if (!mNamespaces.count(full))
        return false;
    mNamespace = full;
    return true;
}

std::vector<std::string> Scene::GetNamespaces() const {
    const std::string start = mNamespace.empty() ? "" : mNamespace + ":";
    std::vector<std::string> below;
    // The set is sorted, so names with the same start follow each other. With "a" current, "a:b"
    // is listed but "a:b:c" is not, because of the colon after the start. The size check leaves
    // out the root itself.
    for (auto each = mNamespaces.lower_bound(start); each != mNamespaces.end() && each->starts_with(start);
         ++each)
        if (each->size() > start.size() && each->find(':', start.size()) == each->npos)
            below.push_back(*each);
    return below;
}

} // namespace tavo
