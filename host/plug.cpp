#include "host/geometry.h"
#include "host/nodetypes.h"
#include "host/transform.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_set>

namespace tavo {

namespace {

/// Counts every change that geometry can depend on.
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
    case Float2:
        return MFn::kNumeric2Float;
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
    : isKeyable(attribute.isKeyable), mNode(node), mAttribute(attribute), mParent(parent), mIndex(index) {
    Keep(attribute.defaultValue);
    if (IsArray())
        mArray = std::make_unique<Array>();
    else
        mChildren.resize(attribute.children.size());
}

Plug::~Plug() = default;

std::string Plug::GetName(bool shortNames, bool useAliases) const {
    if (mIndex >= 0) {
        if (useAliases && !alias.empty())
            return alias;
        return mParent->GetName(shortNames, useAliases) + "[" + std::to_string(mIndex) + "]";
    }

    // A child is known by its own name, except inside an array, where the element has to be told.
    const std::string& name = shortNames ? mAttribute.shortName : mAttribute.name;
    for (const Plug* plug = mParent; plug; plug = plug->mParent)
        if (plug->mIndex >= 0)
            return plug->GetName(shortNames, useAliases) + "." + name;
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
    auto& [elements, first, count] = *mArray;
    if (std::size_t(index) < first.size())
        return *first[std::size_t(index)];
    auto& element = elements[index];
    if (!element) {
        element = std::make_unique<Plug>(mNode, mAttribute, this, index);
        // This may close the first gap.
        for (auto next = elements.find(int(first.size()));
             next != elements.end() && next->first == int(first.size()); ++next)
            first.push_back(next->second.get());
    }
    return *element;
}

void Plug::Count() {
    for (Plug* plug = this; plug && !plug->mCounts; plug = plug->mParent) {
        plug->mCounts = true;
        if (plug->mIndex >= 0)
            plug->mParent->mArray->count++;
    }
}

Plug* Plug::FindElement(int index) const {
    if (!mArray)
        return nullptr;
    Plug* element = nullptr;
    if (std::size_t(index) < mArray->first.size())
        element = mArray->first[std::size_t(index)];
    else if (const auto found = mArray->elements.find(index); found != mArray->elements.end())
        element = found->second.get();
    return element && element->mCounts ? element : nullptr;
}

Plug* Plug::FindElementAt(std::size_t place) const {
    if (place >= GetElementCount())
        return nullptr;
    // Most arrays have no gaps.
    if (std::size_t(GetFreeIndex()) == mArray->count)
        return FindElement(int(place));
    for (const auto& element : mArray->elements)
        if (element.second->mCounts && place-- == 0)
            return element.second.get();
    return nullptr;
}

Plug* Plug::FindNamedElement(std::string_view name) const {
    if (mArray)
        for (const auto& element : mArray->elements)
            if (!element.second->alias.empty() && element.second->alias == name)
                return element.second.get();
    return nullptr;
}

std::vector<int> Plug::GetIndices() const {
    std::vector<int> indices;
    if (mArray)
        for (const auto& element : mArray->elements)
            if (element.second->mCounts)
                indices.push_back(element.first);
    return indices;
}

int Plug::GetFreeIndex() const {
    if (!mArray)
        return 0;
    // Without gaps, the last element tells.
    const auto last = std::find_if(mArray->elements.rbegin(), mArray->elements.rend(),
                                   [](const auto& element) { return element.second->mCounts; });
    if (last == mArray->elements.rend() || std::size_t(last->first) + 1 == mArray->count)
        return int(mArray->count);
    int index = 0;
    while (FindElement(index))
        index++;
    return index;
}

void Plug::RemoveElement(int index) {
    if (Plug* element = FindElement(index)) {
        GetScene().DisconnectAll(*element);
        element->TellChange();
        mArray->elements.erase(index);
        mArray->first.resize(std::min(mArray->first.size(), std::size_t(index)));
        mArray->count--;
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

bool Plug::IsDriven() {
    Plug* driver = FindDriver();
    return driver && !IsEmptyCurve(driver->GetNode());
}

Value Plug::GetStored() const {
    if (const double* number = std::get_if<double>(&mValue))
        return *number;
    const auto& other = std::get<std::unique_ptr<Value>>(mValue);
    return other ? *other : mAttribute.defaultValue;
}

void Plug::Keep(const Value& value) {
    if (const double* number = std::get_if<double>(&value))
        mValue = *number;
    else
        mValue = value == mAttribute.defaultValue ? nullptr : std::make_unique<Value>(value);
}

Value Plug::Compute() {
    Value value = GetStored();
    if (!mAttribute.isComputed)
        return value;
    for (const NodeType* type = &mNode.GetType(); type; type = FindBase(*type))
        if (type->compute && type->compute(*this, value))
            break;
    return value;
}

Value Plug::GetValue() {
    // A ring of connections ends at the value stored where it closes.
    if (mIsComputing)
        return GetStored();

    const double now = GetScene().currentTime;
    const bool isData = mAttribute.type == Attribute::Data;
    if (mCache && mCache->stamp == changeCount && mCache->time == now)
        return mCache->geometry;

    mIsComputing = true;
    const Value value = IsDriven() ? Round(mAttribute, FindDriver()->GetValue()) : Compute();
    mIsComputing = false;

    if (const auto* geometry = isData ? std::get_if<std::shared_ptr<Object>>(&value) : nullptr)
        mCache = std::make_unique<Cache>(*geometry, changeCount, now);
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
    // Children that nobody has touched yet are not made for this.
    MVector vector;
    for (unsigned i = 0; i < 3; i++)
        vector[i] = mChildren[i] || FindDriver() ? GetChild(i).GetNumber()
                                                 : std::get<double>(mAttribute.children[i]->defaultValue);
    return vector;
}

bool Plug::SetValue(const Value& value) {
    const bool isCompound = !mChildren.empty() || IsArray();
    if (isCompound || value.index() != mAttribute.defaultValue.index() || IsLocked() || IsDriven())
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
    Keep(Round(mAttribute, value));
    mCache.reset();
    Count();
    TellChange();
}

/// The plugs that get other values when this one does.
static std::vector<Plug*> GetDriven(Plug& changed) {
    std::vector<Plug*> driven;
    const auto add = [&driven](const Plug& plug) {
        driven.insert(driven.end(), plug.GetDestinations().begin(), plug.GetDestinations().end());
    };
    changed.ForEach(add);
    for (const Plug* above = changed.GetParent(); above; above = above->GetParent())
        add(*above);
    if (changed.GetNode().Is(MFn::kAnimCurve))
        add(changed.GetNode()["output"]);
    return driven;
}

void Plug::TellChange() {
    if (CanChangeGeometry())
        changeCount++;

    // The node may move now, and so may those that the plug drives, whatever stands between.
    ForgetWorldMatrix(mNode);
    std::vector<Plug*> waiting = GetDriven(*this);
    std::unordered_set<const Plug*> met;
    while (!waiting.empty()) {
        Plug& plug = *waiting.back();
        waiting.pop_back();
        if (!met.insert(&plug).second)
            continue;
        ForgetWorldMatrix(plug.mNode);
        const auto driven = GetDriven(plug);
        waiting.insert(waiting.end(), driven.begin(), driven.end());
    }
}

void ForgetGeometry() { changeCount++; }

/// Geometry depends on other geometry, on the values of blend shapes and skin clusters, and on whatever
/// drives these.
bool Plug::CanChangeGeometry() const {
    if (mAttribute.type == Attribute::Data || mNode.Is(MFn::kBlendShape) || mNode.Is(MFn::kSkinCluster))
        return true;
    for (const Plug* plug = this; plug; plug = plug->mParent)
        if (!plug->mDestinations.empty())
            return true;
    return false;
}

bool Plug::IsLocked() const { return isLocked || (mParent && mParent->IsLocked()); }

bool Scene::Connect(Plug& source, Plug& destination, bool force) {
    // A whole array takes a connection at its next free element.
    Plug& target = destination.IsArray() ? destination.GetElement(destination.GetFreeIndex()) : destination;

    const bool areAlive = source.GetNode().IsAlive() && target.GetNode().IsAlive();
    const bool fits =
        source.GetChildCount() == target.GetChildCount() && !source.IsArray() &&
        source.GetAttribute().defaultValue.index() == target.GetAttribute().defaultValue.index() &&
        (source.GetAttribute().type == Attribute::Data) == (target.GetAttribute().type == Attribute::Data);
    const bool isMessage = target.GetAttribute().type == Attribute::Message;
    if (!areAlive || &source == &target || target.IsLocked() || !target.GetAttribute().isConnectable ||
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

    source.Count();
    target.Count();
    // Geometry that was kept has served.
    if (target.GetAttribute().type == Attribute::Data)
        target.Keep(target.GetAttribute().defaultValue);
    target.mSource = &source;
    source.mDestinations.push_back(&target);
    target.TellChange();
    changeCount++;
    return true;
}

bool Scene::Disconnect(Plug& source, Plug& destination) {
    if (destination.mSource != &source)
        return false;
    // The destination goes on with the last value that it was given, a shape with its geometry.
    const auto keepValue = [](Plug& plug) {
        if (plug.mNode.Is(MFn::kShape) && plug.mAttribute.name == "inGeometry") {
            if (plug.GetObject())
                plug.mNode["geometry"].Store(plug.GetObject());
        } else if (plug.mAttribute.type != Attribute::Message) {
            plug.Keep(plug.GetValue());
        }
    };
    keepValue(destination);
    for (std::size_t i = 0; i < destination.GetChildCount(); i++)
        keepValue(destination.GetChild(i));

    destination.mSource = nullptr;
    std::erase(source.mDestinations, &destination);
    destination.TellChange();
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
