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

std::shared_ptr<Attribute> FindIn(const std::vector<std::shared_ptr<Attribute>>& attributes,
                                  std::string_view name) {
    for (const auto& attribute : attributes)
        if (attribute->IsCalled(name))
            return attribute;
    for (const auto& attribute : attributes)
        if (auto found = FindIn(attribute->children, name))
            return found;
    return nullptr;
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

Node::Node(const NodeType& type, const std::string& name)
    : mType(type), mName(name), mAttributes(tavo::GetAttributes(type)) {}

int Node::GetKind() const { return mType.kind; }

Node* Node::GetShape() const {
    for (Node* child : mChildren)
        if (child->Is(MFn::kShape) && !(*child)["auxiliary"].GetNumber())
            return child;
    return nullptr;
}

std::shared_ptr<Attribute> Node::FindAttribute(std::string_view name) const {
    return FindIn(mAttributes, name);
}

bool Node::AddAttribute(const std::shared_ptr<Attribute>& attribute) {
    const auto isFree = [this](const Attribute& each) {
        return IsFit(each.name) && IsFit(each.shortName) && !FindAttribute(each.name) &&
               !FindAttribute(each.shortName);
    };
    if (!isFree(*attribute))
        return false;
    for (const auto& child : attribute->children)
        if (!isFree(*child))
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

    Plug* plug = nullptr;
    if (!chain.empty()) {
        plug = &GetPlug(*chain.back());
        for (auto below = chain.rbegin() + 1; below != chain.rend(); ++below) {
            if (plug->IsArray())
                return nullptr;
            plug = plug->FindChild((*below)->name);
        }
    } else {
        // An element may go by a name of its own.
        for (auto& top : mPlugs)
            for (const int element : top.second->GetIndices())
                if (top.second->FindElement(element)->alias == name)
                    plug = top.second->FindElement(element);
    }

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
