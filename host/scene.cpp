#include "host/scene.h"

#include "host/geometry.h"
#include "host/nodetypes.h"

#include <algorithm>
#include <cctype>

namespace tavo {

namespace {

/// Only letters, digits and "_" make a name, and no digit begins it.
std::string MakeFit(std::string name) {
    for (char& c : name)
        if (!std::isalnum(static_cast<unsigned char>(c)) && c != '_')
            c = '_';
    if (!name.empty() && std::isdigit(static_cast<unsigned char>(name.front())))
        name.insert(name.begin(), '_');
    return name;
}

bool ShareParent(const Node& a, const Node& b) {
    const auto& parents = b.GetParents();
    return std::any_of(a.GetParents().begin(), a.GetParents().end(), [&](const Node* parent) {
        return std::find(parents.begin(), parents.end(), parent) != parents.end();
    });
}

bool IsBelow(const Node& node, const Node& above) {
    if (&node == &above)
        return true;
    return std::any_of(node.GetParents().begin(), node.GetParents().end(),
                       [&](const Node* parent) { return IsBelow(*parent, above); });
}

} // namespace

Scene& GetScene() {
    static Scene scene;
    static const bool isFilled = (scene.Clear(), true);
    (void)isFilled;
    return scene;
}

Scene::Scene() = default;

Scene::~Scene() = default;

void Scene::Clear() {
    selection.clear();
    // Cut all ties first: a handle that someone keeps must not reach into a node that is gone.
    for (auto& node : mNodes)
        Detach(*node);
    mNodes.clear();
    mNames.clear();
    mLastNumbers.clear();
    mNamespaces = {""};
    mNamespace = "";
    currentTime = 0;
    minTime = 0;
    maxTime = 2;
    MakeDefaultNodes();
}

void Scene::MakeDefaultNodes() {
    mWorld = nullptr;
    mWorld = CreateNode("world", "world");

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

Node* Scene::CreateNode(std::string_view typeName, const std::string& name, Node* parent) {
    const NodeType* type = FindNodeType(typeName);
    if (!type)
        return nullptr;

    auto node = std::make_shared<Node>(*type, "");
    if (node->Is(MFn::kDagNode) && mWorld) {
        Node* above = parent ? parent : mWorld;
        if (!above->Is(MFn::kDagNode))
            return nullptr;
        node->mParents.push_back(above);
        above->mChildren.push_back(node.get());
    }
    mNodes.push_back(node);
    Rename(*node, name.empty() ? std::string(typeName) + "1" : name);
    return node.get();
}

void Scene::Detach(Node& node) {
    node.ForEachPlug([this](Plug& plug) { DisconnectAll(plug); });
    for (Node* parent : node.mParents)
        std::erase(parent->mChildren, &node);
    for (Node* child : node.mChildren)
        std::erase(child->mParents, &node);
    node.mParents.clear();
    node.mChildren.clear();
    node.mIsAlive = false;
}

void Scene::Delete(Node& node) {
    if (&node == mWorld || !node.IsAlive())
        return;
    const auto keep = std::static_pointer_cast<Node>(node.shared_from_this());

    // A child that is shown elsewhere, too, lives on there.
    const std::vector<Node*> children = node.mChildren;
    for (Node* child : children)
        if (child->mParents.size() == 1)
            Delete(*child);

    Detach(node);
    ForgetName(node);
    std::erase_if(selection, [&](const Item& item) { return item.node.get() == &node; });
    std::erase(mNodes, keep);
}

bool Scene::IsNameTaken(const std::string& name, const Node& node) const {
    const auto range = mNames.equal_range(name);
    return std::any_of(range.first, range.second, [&](const auto& entry) {
        const Node& other = *entry.second;
        if (&other == &node)
            return false;
        // Paths tell nodes of the hierarchy apart when they lie under different parents.
        return !other.Is(MFn::kDagNode) || !node.Is(MFn::kDagNode) || ShareParent(node, other);
    });
}

std::string Scene::MakeUnique(const std::string& name, const Node& node) {
    if (!IsNameTaken(name, node))
        return name;
    const auto end = name.find_last_not_of("0123456789") + 1;
    const std::string stem = name.substr(0, end);
    const std::string digits = name.substr(end);
    unsigned long number = digits.empty() || digits.size() > 8 ? 0 : std::stoul(digits);

    // Go on at the last number given, which may be free again, unless there is room below it.
    unsigned long& last = mLastNumbers[stem];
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
    std::string plain = MakeFit(name.substr(name.find_last_of(":|") + 1));
    if (plain.empty())
        plain = std::string(node.mType.name) + "1";
    const std::string full = mNamespace.empty() ? plain : mNamespace + ":" + plain;

    SetName(node, MakeUnique(full, node));
}

void Scene::SetName(Node& node, const std::string& name) {
    ForgetName(node);
    mNames.emplace(name, &node);
    node.mName = name;
}

void Scene::ForgetName(Node& node) {
    const auto range = mNames.equal_range(node.mName);
    const auto own =
        std::find_if(range.first, range.second, [&](const auto& entry) { return entry.second == &node; });
    if (own != range.second)
        mNames.erase(own);
}

bool Scene::SetParent(Node& node, Node& parent) {
    if (&node == mWorld || !node.Is(MFn::kDagNode) || !parent.Is(MFn::kDagNode) || IsBelow(parent, node))
        return false;
    if (node.mParents.size() == 1 && node.mParents.front() == &parent)
        return true;

    for (Node* old : node.mParents)
        std::erase(old->mChildren, &node);
    node.mParents = {&parent};
    parent.mChildren.push_back(&node);

    // A name that was told apart by its path may clash at the new place.
    if (IsNameTaken(node.mName, node))
        SetName(node, MakeUnique(node.mName, node));
    return true;
}

bool Scene::AddInstance(Node& node, Node& parent) {
    const bool isThere =
        std::find(node.mParents.begin(), node.mParents.end(), &parent) != node.mParents.end();
    if (&node == mWorld || !node.Is(MFn::kDagNode) || !parent.Is(MFn::kDagNode) || isThere ||
        IsBelow(parent, node))
        return false;
    node.mParents.push_back(&parent);
    parent.mChildren.push_back(&node);
    return true;
}

Node* Scene::Find(std::string_view name) const {
    if (name.find('|') != name.npos) {
        const DagPath path = FindPath(name);
        return path.empty() ? nullptr : path.back().get();
    }
    if (name.starts_with(':'))
        name.remove_prefix(1);
    auto found = mNames.find(name);
    if (found == mNames.end() && !mNamespace.empty())
        found = mNames.find(mNamespace + ":" + std::string(name));
    return found == mNames.end() ? nullptr : found->second;
}

std::vector<Node*> Scene::FindAll(std::string_view name) const {
    std::vector<Node*> nodes;
    const auto range = mNames.equal_range(name);
    for (auto entry = range.first; entry != range.second; ++entry)
        nodes.push_back(entry->second);
    return nodes;
}

DagPath Scene::FindPath(std::string_view name) const {
    const std::string_view last = name.substr(name.find_last_of('|') + 1);
    const std::string tail = name.starts_with('|') ? std::string(name) : "|" + std::string(name);
    for (Node* node : FindAll(last))
        for (const DagPath& path : GetAllPaths(*node)) {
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
    const std::string_view attribute = name.substr(dot + 1);
    Plug* plug = node->FindPlug(attribute);
    Node* shape = node->GetShape();
    return plug || !shape ? plug : shape->FindPlug(attribute);
}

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
    for (const std::string& each : mNamespaces)
        if (each.size() > start.size() && each.starts_with(start) &&
            each.find(':', start.size()) == each.npos)
            below.push_back(each);
    return below;
}

} // namespace tavo
