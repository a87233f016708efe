#include "host/api/mplug.h"

#include "host/call.h"
#include "host/geometry.h"

#include <algorithm>
#include <climits>
#include <cmath>

using namespace tavo;

namespace {

std::vector<std::shared_ptr<Attribute>> GetChain(Attribute& attribute) {
    std::vector<std::shared_ptr<Attribute>> chain;
    for (auto each = std::static_pointer_cast<Attribute>(attribute.shared_from_this()); each;
         each = each->parent.lock())
        chain.insert(chain.begin(), each);
    return chain;
}

/// What passes between a plug and the plug-in: geometry as a copy, which either side may change.
MObject ShareData(const std::shared_ptr<Object>& object) {
    const auto* node = dynamic_cast<const Node*>(object.get());
    const auto copy = node ? nullptr : CopyGeometry(object);
    return MObject(copy ? copy : object);
}

MPlug MakePlug(Plug* plug) { return plug ? MPlug(*plug) : MPlug(); }

MStatus Set(Plug* plug, const Value& value, std::source_location caller = std::source_location::current()) {
    MStatus status;
    if (Allow(plug, &status, MStatus::kNotFound, caller) && !plug->SetValue(value))
        status = MStatus::kNotAllowed;
    return status;
}

} // namespace

MPlug::MPlug(const MObject& node, const MObject& attribute) {
    auto* owner = GetNode(node);
    auto* described = Get<Attribute>(attribute);
    if (!owner || !described || owner->FindAttribute(described->name).get() != described)
        return;
    mNode = node;
    mAttribute = attribute;
    mIndices.assign(GetChain(*described).size(), -1);
}

MPlug::MPlug(Plug& plug) : mNode(plug.GetNode().shared_from_this()) {
    mAttribute = MObject(std::const_pointer_cast<Object>(plug.GetAttribute().shared_from_this()));
    // An element and its array are two plugs of one attribute, and one place in the list.
    const Attribute* last = nullptr;
    for (const Plug* each = &plug; each; each = each->GetParent()) {
        if (&each->GetAttribute() != last)
            mIndices.insert(mIndices.begin(), each->GetIndex());
        last = &each->GetAttribute();
    }
}

Plug* MPlug::get() const {
    auto* node = GetNode(mNode);
    auto* attribute = Get<Attribute>(mAttribute);
    if (!node || !attribute)
        return nullptr;
    const auto chain = GetChain(*attribute);
    Plug* plug = nullptr;
    for (std::size_t i = 0; i < chain.size(); i++) {
        if (plug && plug->IsArray())
            return nullptr;
        plug = plug ? plug->FindChild(chain[i]->name) : &node->GetPlug(*chain[i]);
        if (plug && mIndices[i] >= 0)
            plug = &plug->GetElement(mIndices[i]);
    }
    return plug;
}

MObject MPlug::node(MStatus* status) const { return Allow(!isNull(), status) ? mNode : MObject(); }

MObject MPlug::attribute(MStatus* status) const { return Allow(!isNull(), status) ? mAttribute : MObject(); }

MString MPlug::name(MStatus* status) const {
    if (!Allow(!isNull(), status))
        return "";
    const Plug* plug = get();
    return GetNode(mNode)->GetName() + "." + (plug ? plug->GetName() : Get<Attribute>(mAttribute)->name);
}

MString MPlug::info(MStatus* status) const {
    const Plug* plug = get();
    if (!Allow(plug, status))
        return "";
    const DagPath path = GetPath(*GetNode(mNode));
    return (path.empty() ? GetNode(mNode)->GetName() : GetPartialName(path)) + "." + plug->GetName();
}

MString MPlug::partialName(bool includeNodeName, bool, bool, bool, bool, bool useLongNames,
                           MStatus* status) const {
    if (!Allow(!isNull(), status))
        return "";
    const auto* attribute = Get<Attribute>(mAttribute);
    const Plug* plug = get();
    const std::string name = plug           ? plug->GetName(!useLongNames)
                             : useLongNames ? attribute->name
                                            : attribute->shortName;
    return includeNodeName ? GetNode(mNode)->GetName() + "." + name : name;
}

/// A char holds the bits of a byte, too.
static bool IsByte(const Plug* plug) { return plug && plug->GetAttribute().type == Attribute::Byte; }

template <typename Number> MStatus MPlug::getNumber(Number& value) const {
    Plug* plug = get();
    if (!plug || !plug->GetAttribute().IsNumber() || plug->IsArray())
        return MStatus::kFailure;
    const double number = plug->GetNumber();
    if constexpr (std::is_same_v<Number, char>)
        if (IsByte(plug)) {
            value = char(static_cast<unsigned char>(number));
            return MStatus::kSuccess;
        }
    if constexpr (std::is_integral_v<Number> && !std::is_same_v<Number, bool>) {
        const double low = std::numeric_limits<Number>::min();
        const double high = std::numeric_limits<Number>::max();
        value = std::isnan(number) ? 0 : Number(std::clamp(number, low, high));
    } else {
        value = Number(number);
    }
    return MStatus::kSuccess;
}

MStatus MPlug::getValue(bool& value) const {
    MStatus status;
    return Allow(true, &status) ? getNumber(value) : status;
}

MStatus MPlug::getValue(char& value) const {
    MStatus status;
    return Allow(true, &status) ? getNumber(value) : status;
}

MStatus MPlug::getValue(short& value) const {
    MStatus status;
    return Allow(true, &status) ? getNumber(value) : status;
}

MStatus MPlug::getValue(int& value) const {
    MStatus status;
    return Allow(true, &status) ? getNumber(value) : status;
}

MStatus MPlug::getValue(float& value) const {
    MStatus status;
    return Allow(true, &status) ? getNumber(value) : status;
}

MStatus MPlug::getValue(double& value) const {
    MStatus status;
    return Allow(true, &status) ? getNumber(value) : status;
}

MStatus MPlug::getValue(MTime& value) const {
    MStatus status;
    double seconds = 0;
    if (Allow(true, &status))
        status = getNumber(seconds);
    if (status)
        value = MTime(seconds, MTime::kSeconds);
    return status;
}

MStatus MPlug::getValue(MString& value) const {
    MStatus status;
    Plug* plug = get();
    if (Allow(plug && plug->GetAttribute().type == Attribute::Text && !plug->IsArray(), &status))
        value = plug->GetText();
    return status;
}

MStatus MPlug::getValue(MObject& value) const {
    MStatus status;
    Plug* plug = get();
    if (!Allow(plug && !plug->IsArray(), &status))
        return status;
    const Value content = plug->GetValue();
    if (const auto* matrix = std::get_if<MMatrix>(&content))
        value = MObject(std::make_shared<MatrixData>(*matrix));
    else if (const auto* text = std::get_if<std::string>(&content))
        value = MObject(std::make_shared<TextData>(*text));
    else if (const auto* object = std::get_if<std::shared_ptr<Object>>(&content))
        value = ShareData(*object);
    else
        status = MStatus::kFailure;
    return status;
}

MStatus MPlug::setValue(bool value) { return Set(get(), double(value)); }

MStatus MPlug::setValue(char value) {
    Plug* plug = get();
    return Set(plug, IsByte(plug) ? double(static_cast<unsigned char>(value)) : double(value));
}

MStatus MPlug::setValue(short value) { return Set(get(), double(value)); }

MStatus MPlug::setValue(int value) { return Set(get(), double(value)); }

MStatus MPlug::setValue(float value) { return Set(get(), double(value)); }

MStatus MPlug::setValue(double value) { return Set(get(), value); }

MStatus MPlug::setValue(const char* value) { return Set(get(), std::string(value ? value : "")); }

MStatus MPlug::setValue(const MString& value) { return Set(get(), std::string(value.asChar())); }

MStatus MPlug::setValue(const MTime& value) { return Set(get(), value.as(MTime::kSeconds)); }

MStatus MPlug::setValue(const MObject& value) {
    if (const auto* matrix = Get<MatrixData>(value))
        return Set(get(), matrix->matrix);
    if (const auto* text = Get<TextData>(value))
        return Set(get(), text->text);
    return Set(get(), ShareData(value.get()).get());
}

bool MPlug::isLocked(MStatus* status) const {
    const Plug* plug = get();
    return Allow(plug, status) && plug->IsLocked();
}

MStatus MPlug::setLocked(bool locked) {
    MStatus status;
    Plug* plug = get();
    if (Allow(plug, &status)) {
        plug->Count();
        plug->isLocked = locked;
    }
    return status;
}

bool MPlug::isKeyable(MStatus* status) const {
    const Plug* plug = get();
    return Allow(plug, status) && plug->isKeyable;
}

MStatus MPlug::setKeyable(bool keyable) {
    MStatus status;
    Plug* plug = get();
    if (Allow(plug, &status)) {
        plug->Count();
        plug->isKeyable = keyable;
    }
    return status;
}

unsigned MPlug::numChildren(MStatus* status) const {
    return Allow(!isNull(), status) ? unsigned(Get<Attribute>(mAttribute)->children.size()) : 0;
}

MPlug MPlug::child(unsigned index, MStatus* status) const {
    Plug* plug = get();
    return Allow(plug && index < plug->GetChildCount(), status) ? MPlug(plug->GetChild(index)) : MPlug();
}

MPlug MPlug::child(const MObject& attribute, MStatus* status) const {
    Plug* plug = get();
    const auto* wanted = Get<Attribute>(attribute);
    return MakePlug(Allow(plug && wanted, status) ? plug->FindChild(wanted->name) : nullptr);
}

MPlug MPlug::parent(MStatus* status) const {
    Plug* plug = get();
    Plug* above = plug && plug->GetIndex() < 0 ? plug->GetParent() : nullptr;
    return MakePlug(Allow(above, status) ? above : nullptr);
}

bool MPlug::isArray(MStatus* status) const {
    const Plug* plug = get();
    return Allow(plug, status) && plug->IsArray();
}

unsigned MPlug::numElements(MStatus* status) const {
    const Plug* plug = get();
    return Allow(plug && plug->IsArray(), status) ? unsigned(plug->GetElementCount()) : 0;
}

MPlug MPlug::elementByPhysicalIndex(unsigned index, MStatus* status) const {
    const Plug* plug = get();
    Plug* element = plug && plug->IsArray() ? plug->FindElementAt(index) : nullptr;
    return MakePlug(Allow(element, status) ? element : nullptr);
}

MPlug MPlug::elementByLogicalIndex(unsigned index, MStatus* status) const {
    Plug* plug = get();
    const bool isPossible = plug && plug->IsArray() && index <= unsigned(INT_MAX);
    return Allow(isPossible, status) ? MPlug(plug->GetElement(int(index))) : MPlug();
}

unsigned MPlug::logicalIndex(MStatus* status) const {
    const bool isElement = !mIndices.empty() && mIndices.back() >= 0;
    return Allow(isElement, status) ? unsigned(mIndices.back()) : 0;
}

MStatus MPlug::selectAncestorLogicalIndex(unsigned index, const MObject& attribute) {
    MStatus status;
    const auto chain =
        isNull() ? decltype(GetChain(*Get<Attribute>(mAttribute)))() : GetChain(*Get<Attribute>(mAttribute));
    const auto found = std::find_if(chain.begin(), chain.end(), [&](const auto& each) {
        return each == attribute.get() && each->isArray;
    });
    if (Allow(found != chain.end() && index <= unsigned(INT_MAX), &status))
        mIndices[std::size_t(found - chain.begin())] = int(index);
    return status;
}

bool MPlug::isConnected(MStatus* status) const {
    const Plug* plug = get();
    return Allow(plug, status) && plug->IsConnected();
}

bool MPlug::connectedTo(MPlugArray& plugs, bool asDestination, bool asSource, MStatus* status) const {
    plugs.clear();
    const Plug* plug = get();
    if (!Allow(plug, status))
        return false;
    if (asDestination && plug->GetSource())
        plugs.append(MPlug(*plug->GetSource()));
    if (asSource)
        for (Plug* fed : plug->GetDestinations())
            plugs.append(MPlug(*fed));
    return plugs.length() > 0;
}

MPlug MPlug::connectionByPhysicalIndex(unsigned index, MStatus* status) const {
    Plug* found = nullptr;
    const Plug* plug = get();
    for (const int each : plug && plug->IsArray() ? plug->GetIndices() : std::vector<int>()) {
        // An element counts when it or anything below it is connected.
        bool isConnected = false;
        plug->FindElement(each)->ForEach(
            [&](Plug& below) { isConnected = isConnected || below.IsConnected(); });
        if (isConnected && index-- == 0) {
            found = plug->FindElement(each);
            break;
        }
    }
    return MakePlug(Allow(found, status) ? found : nullptr);
}
