#include "host/nodetypes.h"

#include <cmath>
#include <limits>

namespace tavo {

namespace {

/// Counts every change that could alter computed geometry.
unsigned changeCount = 1;

template <typename Integer> double RoundTo(double number) {
    if (std::isnan(number))
        return 0;
    const double low = std::numeric_limits<Integer>::min();
    const double high = std::numeric_limits<Integer>::max();
    return std::trunc(std::min(std::max(number, low), high));
}

double Round(Attribute::Type type, double number) {
    switch (type) {
    case Attribute::Bool:
        return number != 0;
    case Attribute::Byte:
        return RoundTo<unsigned char>(number);
    case Attribute::Char:
        return RoundTo<signed char>(number);
    case Attribute::Short:
    case Attribute::Enum:
        return RoundTo<short>(number);
    case Attribute::Int:
        return RoundTo<int>(number);
    case Attribute::Float:
        return float(number);
    default:
        return number;
    }
}

Value Round(const Attribute& attribute, const Value& value) {
    if (const double* number = std::get_if<double>(&value))
        return Round(attribute.type, *number);
    return value;
}

} // namespace

int Attribute::GetKind() const {
    switch (type) {
    case Float3:
        return MFn::kNumeric3Float;
    case Double3:
        return MFn::kNumeric3Double;
    case Enum:
        return MFn::kEnumAttribute;
    case Angle:
    case Distance:
    case Time:
        return MFn::kUnitAttribute;
    case Text:
    case Data:
        return MFn::kTypedAttribute;
    case Matrix:
        return MFn::kMatrixAttribute;
    case Message:
        return MFn::kMessageAttribute;
    case Compound:
        return MFn::kCompoundAttribute;
    default:
        return MFn::kNumericAttribute;
    }
}

Plug::Plug(Node& node, const Attribute& attribute, Plug* parent, int index)
    : isKeyable(attribute.isKeyable), mNode(node), mAttribute(attribute), mParent(parent), mIndex(index),
      mValue(attribute.defaultValue) {
    if (!IsArray())
        mChildren.resize(attribute.children.size());
}

Plug::~Plug() = default;

std::string Plug::GetName(bool shortNames) const {
    if (mIndex >= 0) {
        if (!alias.empty())
            return alias;
        return mParent->GetName(shortNames) + "[" + std::to_string(mIndex) + "]";
    }

    // A child is known by its own name, except inside an array, where the element has to be told.
    const std::string& name = shortNames ? mAttribute.shortName : mAttribute.name;
    for (const Plug* plug = mParent; plug; plug = plug->mParent)
        if (plug->mIndex >= 0)
            return plug->GetName(shortNames) + "." + name;
    return name;
}

std::size_t Plug::GetChildCount() const { return mChildren.size(); }

Plug& Plug::GetChild(std::size_t index) {
    auto& child = mChildren.at(index);
    if (!child)
        child = std::make_unique<Plug>(mNode, *mAttribute.children[index], this, -1);
    return *child;
}

Plug* Plug::FindChild(std::string_view name) {
    for (std::size_t i = 0; i < mChildren.size(); i++) {
        if (mAttribute.children[i]->IsCalled(name))
            return &GetChild(i);
        // Children of a child answer, too: "ttx" for the X of "tt".
        if (!mAttribute.children[i]->isArray)
            if (Plug* below = GetChild(i).FindChild(name))
                return below;
    }
    return nullptr;
}

Plug& Plug::GetElement(int index) {
    auto& element = mElements[index];
    if (!element)
        element = std::make_unique<Plug>(mNode, mAttribute, this, index);
    return *element;
}

Plug* Plug::FindElement(int index) const {
    const auto found = mElements.find(index);
    return found == mElements.end() ? nullptr : found->second.get();
}

std::vector<int> Plug::GetIndices() const {
    std::vector<int> indices;
    for (const auto& element : mElements)
        indices.push_back(element.first);
    return indices;
}

int Plug::GetFreeIndex() const {
    int index = 0;
    for (const auto& element : mElements) {
        if (element.first != index)
            break;
        index++;
    }
    return index;
}

void Plug::RemoveElement(int index) {
    if (Plug* element = FindElement(index)) {
        GetScene().DisconnectAll(*element);
        mElements.erase(index);
        changeCount++;
    }
}

Plug* Plug::FindDriver() {
    if (mSource)
        return mSource;
    if (mIndex >= 0 || !mParent)
        return nullptr;

    // A driven compound drives its children, each from the source's child at the same place.
    Plug* above = mParent->FindDriver();
    if (!above)
        return nullptr;
    for (std::size_t i = 0; i < mParent->mChildren.size(); i++)
        if (mParent->mChildren[i].get() == this)
            return i < above->GetChildCount() ? &above->GetChild(i) : nullptr;
    return nullptr;
}

Value Plug::Compute() {
    Value value = mValue;
    for (const NodeType* type = &mNode.GetType(); type;
         type = type->base ? FindNodeType(type->base) : nullptr)
        if (type->compute && type->compute(*this, value))
            break;
    return value;
}

Value Plug::GetValue() {
    // A ring of connections ends at the value stored where it closes.
    if (mIsComputing)
        return mValue;

    const double now = GetScene().currentTime;
    const bool isData = mAttribute.type == Attribute::Data;
    if (isData && mCacheStamp == changeCount && mCacheTime == now)
        return mCache;

    mIsComputing = true;
    Plug* driver = FindDriver();
    const Value value = driver ? Round(mAttribute, driver->GetValue()) : Compute();
    mIsComputing = false;

    if (isData && std::holds_alternative<std::shared_ptr<Object>>(value)) {
        mCache = std::get<std::shared_ptr<Object>>(value);
        mCacheStamp = changeCount;
        mCacheTime = now;
    }
    return value;
}

double Plug::GetNumber() {
    const Value value = GetValue();
    const double* number = std::get_if<double>(&value);
    return number ? *number : 0;
}

std::string Plug::GetText() {
    const Value value = GetValue();
    const std::string* text = std::get_if<std::string>(&value);
    return text ? *text : "";
}

MMatrix Plug::GetMatrix() {
    const Value value = GetValue();
    const MMatrix* matrix = std::get_if<MMatrix>(&value);
    return matrix ? *matrix : MMatrix();
}

std::shared_ptr<Object> Plug::GetObject() {
    const Value value = GetValue();
    const auto* object = std::get_if<std::shared_ptr<Object>>(&value);
    return object ? *object : nullptr;
}

MVector Plug::GetVector() {
    if (mChildren.size() != 3)
        return {};
    return {GetChild(0).GetNumber(), GetChild(1).GetNumber(), GetChild(2).GetNumber()};
}

bool Plug::SetValue(const Value& value) {
    const bool isCompound = !mChildren.empty() || IsArray();
    if (isCompound || value.index() != mAttribute.defaultValue.index() || IsLocked() || FindDriver())
        return false;
    Store(value);
    return true;
}

bool Plug::SetVector(const MVector& value) {
    if (mChildren.size() != 3)
        return false;
    // Free axes take their value even when another one refuses.
    bool isSet = true;
    for (unsigned i = 0; i < 3; i++)
        isSet = GetChild(i).SetValue(value[i]) && isSet;
    return isSet;
}

void Plug::Store(const Value& value) {
    mValue = Round(mAttribute, value);
    changeCount++;
}

bool Plug::IsLocked() const { return isLocked || (mParent && mParent->IsLocked()); }

bool Scene::Connect(Plug& source, Plug& destination, bool force) {
    // A whole array takes a connection at its next free element.
    Plug& target = destination.IsArray() ? destination.GetElement(destination.GetFreeIndex()) : destination;

    const bool fits =
        source.GetChildCount() == target.GetChildCount() && !source.IsArray() &&
        source.GetAttribute().defaultValue.index() == target.GetAttribute().defaultValue.index();
    const bool isMessage = target.GetAttribute().type == Attribute::Message;
    if (&source == &target || target.IsLocked() || !target.GetAttribute().isConnectable ||
        (!fits && !isMessage))
        return false;
    if (target.FindDriver()) {
        if (!force || !target.mSource)
            return false;
        Disconnect(*target.mSource, target);
    }

    // Nothing is solved here, so a constraint starts out holding the pose that it finds.
    const Node& node = source.GetNode();
    if (node.Is(MFn::kConstraint) || node.Is(MFn::kPairBlend)) {
        source.Store(target.GetValue());
        for (std::size_t i = 0; i < source.GetChildCount(); i++)
            source.GetChild(i).Store(target.GetChild(i).GetValue());
    }

    target.mSource = &source;
    source.mDestinations.push_back(&target);
    changeCount++;
    return true;
}

bool Scene::Disconnect(Plug& source, Plug& destination) {
    if (destination.mSource != &source)
        return false;
    // The destination goes on with the last value that it was given.
    const auto keepValue = [](Plug& plug) {
        if (!std::holds_alternative<std::shared_ptr<Object>>(plug.mValue))
            plug.mValue = plug.GetValue();
    };
    keepValue(destination);
    for (std::size_t i = 0; i < destination.GetChildCount(); i++)
        keepValue(destination.GetChild(i));

    destination.mSource = nullptr;
    std::erase(source.mDestinations, &destination);
    changeCount++;
    return true;
}

void Scene::DisconnectAll(Plug& plug) {
    plug.ForEach([this](Plug& each) {
        if (each.mSource)
            Disconnect(*each.mSource, each);
        while (!each.mDestinations.empty())
            Disconnect(each, *each.mDestinations.back());
    });
}

} // namespace tavo
