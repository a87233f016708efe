#include "host/nodetypes.h"
#include "host/sceneaccess.h"
#include "host/script.h"

#include <algorithm>

namespace tavo {

namespace {

std::string GetText(const Value& value) {
    if (const auto* number = std::get_if<double>(&value))
        return NumberText(*number);
    if (const auto* text = std::get_if<std::string>(&value))
        return QuoteText(*text);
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

/// What sets a plug apart from a fresh one, a line each. An element is told in any case. What is stored in a
/// driven plug is left out: nobody can see it, and it is lost when the driver goes.
void WritePlug(Plug& plug, std::string& text) {
    const std::string name = "  " + plug.GetName(false, false);
    const Attribute& attribute = plug.GetAttribute();
    const std::string value = GetText(plug.GetStored());
    if (const Plug* source = plug.GetSource())
        text += name + " <- " + GetScriptName(source->GetNode()) + "." + source->GetName(false, false) + "\n";
    const bool isChanged = plug.GetStored() != attribute.defaultValue && !value.empty();
    if (!plug.IsDriven() && (isChanged || plug.GetIndex() >= 0))
        text += name + " = " + value + "\n";
    // Who is fed first is answered first.
    if (plug.GetDestinations().size() > 1) {
        text += name + " ->";
        for (const Plug* fed : plug.GetDestinations())
            text += " " + GetScriptName(fed->GetNode()) + "." + fed->GetName(false, false);
        text += "\n";
    }
    if (!plug.alias.empty())
        text += name + " is called " + plug.alias + "\n";
    if (plug.isLocked)
        text += name + " locked\n";
    if (plug.isKeyable != attribute.isKeyable)
        text += name + (plug.isKeyable ? " keyable\n" : " not keyable\n");
}

/// An attribute that was added to a node, with all that can be set on it.
void WriteAttribute(const Attribute& attribute, std::string& text) {
    text += "  attribute " + attribute.name + " " + attribute.shortName + " " +
            std::to_string(attribute.type) + " default " + GetText(attribute.defaultValue) + " flags ";
    for (const bool flag : {attribute.isHidden, attribute.isKeyable, attribute.isConnectable,
                            attribute.isStorable, attribute.isInternal, attribute.isColor})
        text += flag ? '1' : '0';
    text += " limits";
    for (const auto& limit :
         {attribute.minimum, attribute.maximum, attribute.softMinimum, attribute.softMaximum})
        text += " " + (limit ? NumberText(*limit) : "none");
    for (const auto& [value, name] : attribute.fields)
        text += " " + std::to_string(value) + ":" + QuoteText(name);
    text += "\n";
    for (const auto& child : attribute.children)
        WriteAttribute(*child, text);
}

void WriteNode(Node& node, std::string& text) {
    text += std::string(node.GetType().name) + " " + GetScriptName(node) + "\n";
    if (!node.GetChildren().empty()) {
        text += "  children";
        for (const Node* child : node.GetChildren())
            text += " " + child->GetName();
        text += "\n";
    }
    for (const auto& attribute : node.GetAttributes())
        if (attribute->isDynamic)
            WriteAttribute(*attribute, text);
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
            std::to_string(units.distance) + " up " + upAxis + " joints " + NumberText(jointDisplayScale) +
            "\n";
    return text;
}

} // namespace tavo
