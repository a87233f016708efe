#include "host/nodetypes.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>

namespace tavo {

namespace {

bool IsFit(std::string_view name) {
    if (name.empty() || (name.front() >= '0' && name.front() <= '9'))
        return false;
    return std::all_of(name.begin(), name.end(), [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
    });
}

/// Takes "name[2]" apart; the index is -1 when there is none. False when the text is malformed.
bool ReadStep(std::string_view& path, std::string_view& name, int& index) {
    const auto end = std::min(path.find('.'), path.size());
    std::string_view step = path.substr(0, end);
    path.remove_prefix(std::min(end + 1, path.size()));

    const auto bracket = step.find('[');
    name = step.substr(0, bracket);
    index = -1;
    if (bracket == step.npos)
        return !name.empty();
    const char* first = step.data() + bracket + 1;
    const char* last = step.data() + step.size();
    const auto result = std::from_chars(first, last, index);
    return result.ec == std::errc() && result.ptr + 1 == last && *result.ptr == ']' && index >= 0;
}

} // namespace

static unsigned long nodeCount = 0;

Node::Node(const NodeType& type, const std::string& name)
    : mType(type), mNumber(++nodeCount), mName(name), mAttributes(tavo::GetAttributes(type)) {}

bool ByAge::operator()(const Node* a, const Node* b) const { return a->mNumber < b->mNumber; }

int Node::GetKind() const { return mType.kind; }

Node* Node::GetShape() const {
    for (Node* child : mChildren)
        if (child->Is(MFn::kShape) && !(*child)["auxiliary"].GetNumber())
            return child;
    return nullptr;
}

Node* Node::FindChild(std::string_view name) const {
    const auto found = mChildNames.find(name);
    return found == mChildNames.end() ? nullptr : found->second;
}

std::shared_ptr<Attribute> Node::FindAttribute(std::string_view name) const {
    if (auto found = tavo::FindAttribute(mType, name))
        return found;
    // Those that were added stand last.
    for (auto each = mAttributes.rbegin(); each != mAttributes.rend() && (*each)->isDynamic; ++each) {
        if ((*each)->IsCalled(name))
            return *each;
        for (const auto& child : (*each)->children)
            if (child->IsCalled(name))
                return child;
    }
    return nullptr;
}

bool Node::HasNameOf(const Attribute& attribute) const {
    return FindAttribute(attribute.name) || FindAttribute(attribute.shortName) ||
           std::any_of(attribute.children.begin(), attribute.children.end(),
                       [this](const auto& child) { return HasNameOf(*child); });
}

bool Node::AddAttribute(const std::shared_ptr<Attribute>& attribute) {
    const auto isFit = [](const auto& each) { return IsFit(each->name) && IsFit(each->shortName); };
    if (!isFit(attribute) || !std::all_of(attribute->children.begin(), attribute->children.end(), isFit) ||
        HasNameOf(*attribute))
        return false;
    attribute->isDynamic = true;
    mAttributes.push_back(attribute);
    return true;
}

Plug& Node::GetPlug(const Attribute& attribute) {
    auto& plug = mPlugs[&attribute];
    if (!plug)
        plug = std::make_unique<Plug>(*this, attribute, nullptr, -1);
    return *plug;
}

Plug* Node::FindPlug(std::string_view path) {
    std::string_view name;
    int index;
    if (!ReadStep(path, name, index))
        return nullptr;

    // Down from the top attribute; a child of an array has no plug without its element.
    std::vector<std::shared_ptr<Attribute>> chain;
    for (auto attribute = FindAttribute(name); attribute; attribute = attribute->parent.lock())
        chain.push_back(attribute);

    Plug* plug = chain.empty() ? nullptr : &GetPlug(*chain.back());
    for (std::size_t below = chain.size(); plug && --below > 0;)
        plug = plug->IsArray() ? nullptr : plug->FindChild(chain[below - 1]->name);

    // An element may go by a name of its own.
    for (auto top = mPlugs.begin(); !plug && top != mPlugs.end(); ++top)
        plug = top->second->FindNamedElement(name);

    while (plug) {
        if (index >= 0)
            plug = plug->IsArray() ? &plug->GetElement(index) : nullptr;
        if (!plug || path.empty())
            return plug;
        if (!ReadStep(path, name, index))
            return nullptr;
        plug = plug->FindChild(name);
    }
    return nullptr;
}

Plug& Node::operator[](std::string_view name) {
    Plug* plug = FindPlug(name);
    if (!plug)
        throw std::logic_error(std::string(mType.name) + " has no attribute " + std::string(name));
    return *plug;
}

bool ComputeMessage(Plug& plug, Value& value) {
    if (plug.GetAttribute().name != "message")
        return false;
    value = plug.GetNode().shared_from_this();
    return true;
}

} // namespace tavo
