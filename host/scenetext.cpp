#include "host/nodetypes.h"
#include "host/script.h"

#include <algorithm>

namespace tavo {

namespace {

std::string GetReference(Node& node) {
    const DagPath path = GetPath(node);
    return path.empty() ? node.GetName() : GetFullName(path);
}

std::string GetText(const Value& value) {
    if (const auto* number = std::get_if<double>(&value))
        return NumberText(*number);
    if (const auto* text = std::get_if<std::string>(&value))
        return '"' + *text + '"';
    if (const auto* matrix = std::get_if<MMatrix>(&value)) {
        std::string text;
        for (const auto& row : matrix->matrix)
            for (const double number : row)
                text += (text.empty() ? "" : " ") + NumberText(number);
        return text;
    }
    const auto& object = std::get<std::shared_ptr<Object>>(value);
    return object ? object->Describe() : "";
}

/// What sets a plug apart from a fresh one, a line each.
void WritePlug(Plug& plug, std::string& text) {
    const std::string name = "  " + plug.GetName();
    const Attribute& attribute = plug.GetAttribute();
    if (Plug* source = plug.GetSource())
        text += name + " <- " + GetReference(source->GetNode()) + "." + source->GetName() + "\n";
    else if (plug.GetStored() != attribute.defaultValue && !GetText(plug.GetStored()).empty())
        text += name + " = " + GetText(plug.GetStored()) + "\n";
    if (plug.isLocked)
        text += name + " locked\n";
    if (plug.isKeyable != attribute.isKeyable)
        text += name + (plug.isKeyable ? " keyable\n" : " not keyable\n");
}

void WriteNode(Node& node, std::string& text) {
    text += std::string(node.GetType().name) + " " + GetReference(node) + "\n";
    if (!node.GetChildren().empty()) {
        text += "  children";
        for (const Node* child : node.GetChildren())
            text += " " + child->GetName();
        text += "\n";
    }
    for (const auto& attribute : node.GetAttributes())
        if (attribute->isDynamic)
            text += "  attribute " + attribute->name + " " + attribute->shortName + " " +
                    std::to_string(attribute->type) + "\n";
    node.ForEachPlug([&](Plug& plug) { WritePlug(plug, text); });
}

} // namespace

std::string Scene::Write() const {
    std::string text;
    for (const auto& node : mNodes)
        WriteNode(*node, text);

    text += "selection";
    for (const Item& item : selection)
        text += " " + GetItemName(item);
    text += "\nnamespace :" + mNamespace + " of";
    for (const std::string& space : mNamespaces)
        text += " :" + space;
    text += "\ntime " + NumberText(currentTime) + " in " + NumberText(minTime) + " to " + NumberText(maxTime);
    text += "\nunits " + std::to_string(units.time) + " " + std::to_string(units.angle) + " " +
            std::to_string(units.distance) + " up " + upAxis + "\n";
    return text;
}

} // namespace tavo
