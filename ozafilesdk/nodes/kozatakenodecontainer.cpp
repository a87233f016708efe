/*
 * Keeps the takes of an object, gives its animatable properties channels of curves in them, and
 * binds the first take, the default one, to the properties. Values travel both ways: a new
 * property value is written to the curves without callbacks, while a changed curve of the default
 * take reaches its property through DefaultTakeValueChangedCallback. While the default take has no
 * tree, its rest values stand in for curves and bindings. Looking for a channel asks for the root
 * and so makes the tree, which is why rest values are tried first. A binding points to both its
 * curve and its property and has to end before either.
 */
#include "ozafilesdk/nodes/kozatakenodecontainer.h"

#include "kbaselib/kaddressmap.h"
#include "kfcurve/kfcurvewatch.h"

#include <algorithm>
#include <cstring>
#include <forward_list>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

// The bound for curves per channel, for the value buffers below and for the component names:
// GetCurveCount returns no more than this, so an index below its result fits all three.
constexpr int kMaxCurveCount = 4;

/// The fourth component's name is file content.
constexpr const char* kComponentNames[kMaxCurveCount] = {"X", "Y", "Z", "toto"};

// Property name first, channel name second. FindPropertyChannel compares both, so a property that
// is itself called "T" is looked for below the root and not below "Transform".
constexpr const char* kTransformChannels[][2] = {
    {"Lcl Translation", "T"}, {"Lcl Rotation", "R"}, {"Lcl Scaling", "S"}};

/// What channels are called. That of a shape whose property cannot have the same name is the property's
/// label.
KString GetChannelName(const KProperty& property) {
    // Properties of other types go by their name, with the few replacements of
    // GetEffectivePropertyName. A shape property goes by its label, and by its plain name if it
    // has none.
    if (property.GetPropertyInfo()->DataType != KDataTypeShape::DataType)
        return GetEffectivePropertyName(property.GetPropertyName());
    return property.GetPropertyLabel() ? property.GetPropertyLabel() : property.GetPropertyName();
}

/// The property's value with that of its curves: those of a channel, or what is there in their place. False
/// when the two agree: a property may have more digits than a curve.
bool ReadChannel(KProperty& property, const KFCurveNode* channel, const KOzaRestCurves::Channel* rest,
                 double* values) {
    // The buffer starts out with the property's own value, so a component whose curve is missing
    // keeps what the property has.
    if ((!channel && !rest) || !property.AsDoubleBuffer(values))
        return false;
    const int count = GetCurveCount(property);
    bool isDifferent = false;
    for (int i = 0; i < count; ++i) {
        // Rest values go before curves: with them the channel may be null and is not touched.
        const KFCurve* curve = rest ? nullptr : GetComponentCurve(*channel, i, count);
        if (!rest && !curve)
            continue;
        const float value = rest ? rest->Values[i] : curve->GetValue();
        // Compared as float, since a curve holds no more. A property of 0.1 and a curve of 0.1f
        // agree this way and the property keeps its digits; compared as double they would differ,
        // and the property would be rounded.
        if (static_cast<float>(values[i]) != value) {
            values[i] = value;
            isDifferent = true;
        }
    }
    return isDifferent;
}

} // namespace

int GetCurveCount(const KProperty& property) {
    // A data type decides by its member count, kept between 1 and 4: a type with 0 members still
    // gets one curve, one with 16 gets four. The property type is asked only when there is no data
    // type.
    if (const KDataType* type = property.GetPropertyInfo()->DataType)
        return std::clamp(type->GetMemberCount(), 1, kMaxCurveCount);
    switch (property.GetPropertyType()) {
    case kPropertyVector3D:
    case kPropertyColorRGB:
        return 3;
    case kPropertyVector4D:
    case kPropertyColorRGBA:
        return 4;
    default:
        return 1;
    }
}

// A single curve sits on the channel node itself, several sit on its children. Children are taken
// by position, so they have to stand in the order of the components.
KFCurve* GetComponentCurve(const KFCurveNode& channel, int component, int count) {
    if (count == 1)
        return channel.FCurveGet();
    const KFCurveNode* child = channel.Get(component);
    return child ? child->FCurveGet() : nullptr;
}

void SetValueQuietly(KFCurve* curve, double value) {
    if (!curve)
        return;
    curve->CallbackEnable(false);
    curve->SetValue(static_cast<float>(value));
    // Cleared while callbacks are still off, so that no event of this change is left for when they
    // are on again. Otherwise a bound curve would send the value back to the property it came
    // from. Callbacks are on afterwards, whatever they were before.
    curve->CallbackClear();
    curve->CallbackEnable(true);
}

void UpdateDefaultValuesWithProperty(KFCurveNode* channel, KProperty* property) {
    double values[kMaxCurveCount] = {};
    if (!channel || !property || !property->AsDoubleBuffer(values))
        return;
    // Missing curves do no harm here, as SetValueQuietly passes over null. The values are narrowed
    // to float on the way.
    const int count = GetCurveCount(*property);
    for (int i = 0; i < count; ++i)
        SetValueQuietly(GetComponentCurve(*channel, i, count), values[i]);
}

// "Lcl Rotation" becomes "R" and "Texture alpha" becomes "Alpha"; other names come back as they
// are. The comparison heeds case.
KString GetEffectivePropertyName(const char* name) {
    for (const auto& [property, channel] : kTransformChannels) {
        if (std::strcmp(name, property) == 0)
            return channel;
    }
    return std::strcmp(name, "Texture alpha") == 0 ? "Alpha" : name;
}

// Makes names that differ only in case differ without regard to case as well, by a digit per
// character that is 1 for a capital: "Bend" gives "Bend_case1000" and "bend" gives
// "bend_case0000".
KString GetPropertyNameWithCase(const KString& name) {
    KString digits('0', name.GetLen());
    for (int i = 0; i < name.GetLen(); ++i)
        if (kToLower(name[i]) != name[i])
            digits[i] = '1';
    return name + "_case" + digits;
}

// Life.

KOzaTakeNodeContainer::KOzaTakeNodeContainer(KOzaSdkManager& manager, const char* name, KError* error)
    : KOzaObject(manager, name), mError(error) {}

// Bindings end first: to unregister one calls its curve, which is gone once the takes are deleted.
KOzaTakeNodeContainer::~KOzaTakeNodeContainer() {
    UnregisterAllDefaultTakeCallback();
    DeleteTakeNodes();
}

// Replaces the takes by those of the other object. A source without a tree passes on just its name
// and rest values, so the new take does not need a tree either. Channels are then added for
// properties the other object lacks, and at the end the new default take is bound to this object's
// own properties.
KOzaTakeNodeContainer& KOzaTakeNodeContainer::operator=(const KOzaTakeNodeContainer& other) {
    if (this == &other)
        return *this;
    KOzaObject::operator=(other);
    DeleteTakeNodes();
    for (const KOzaTakeNode* source : other.mTakeNodes) {
        const KOzaRestCurves* rest = source->GetRestCurves();
        auto* takeNode = rest ? new KOzaTakeNode(source->GetName()) : new KOzaTakeNode(*source);
        AddTakeNode(takeNode);
        if (rest)
            takeNode->AddNodeChannels(*rest);
    }
    // BindDefaultTake fills in a rest channel's property only where it is null. One that came
    // along from the other object has to be cleared first, or the take would stay tied to that
    // object.
    UnbindRestCurves(nullptr);
    // The other object has no channels for what only this one animates.
    for (KOzaTakeNode* takeNode : mTakeNodes)
        KOzaTakeNodeContainer::AddChannels(takeNode);
    mCurrentTake = other.mCurrentTake;
    // Comes after the channels are complete. Where curves and properties differ now, the
    // properties take the value of the curves.
    BindDefaultTake();
    return *this;
}

void KOzaTakeNodeContainer::Init() {
    CreateTakeNode("Default");
    mCurrentTake = 0;
}

void KOzaTakeNodeContainer::Reset() {
    // With the list empty, CreateTakeNode finds no default take to copy and builds the new one
    // from the properties.
    DeleteTakeNodes();
    Init();
}

// Takes.

void KOzaTakeNodeContainer::SetTakeError(const char* message) const {
    // The error object is optional. Without it a failure shows in the return value alone.
    if (mError)
        mError->SetLastError(0, message);
}

KOzaTakeNode* KOzaTakeNodeContainer::FindTakeNode(const char* name) const {
    constexpr int mostSearched = 8;
    if (!name)
        return nullptr;
    // Up to eight takes are searched one by one; with a ninth, the next search builds the map.
    // Once built, the map answers whatever the count becomes, until ListName or UnlistName drops
    // it.
    if (!mTakesByName && mTakeNodes.GetCount() > mostSearched) {
        mTakesByName.reset(new KNameMap<KOzaTakeNode>(true));
        for (KOzaTakeNode* takeNode : mTakeNodes)
            mTakesByName->Add(takeNode->GetName(), takeNode);
    }
    if (mTakesByName)
        return mTakesByName->Find(name);
    for (KOzaTakeNode* takeNode : mTakeNodes) {
        if (std::strcmp(takeNode->GetName(), name) == 0)
            return takeNode;
    }
    return nullptr;
}

void KOzaTakeNodeContainer::ListName(KOzaTakeNode& takeNode) {
    if (!mTakesByName)
        return;
    // Renamed takes may share a name. The first one counts, so all names are listed anew.
    if (mTakesByName->Find(takeNode.GetName()))
        mTakesByName.reset();
    else
        mTakesByName->Add(takeNode.GetName(), &takeNode);
}

// Has to run before the take is deleted or its name changes, since the take is looked up by that
// name. If the map gives a different take for it, the map is dropped and built anew by a later
// search.
void KOzaTakeNodeContainer::UnlistName(const KOzaTakeNode& takeNode) {
    if (mTakesByName && mTakesByName->Find(takeNode.GetName()) == &takeNode)
        mTakesByName->Remove(takeNode.GetName());
    else
        mTakesByName.reset();
}

// The container owns the take from here on and deletes it in DeleteTakeNode.
void KOzaTakeNodeContainer::AddTakeNode(KOzaTakeNode* takeNode) {
    takeNode->mContainer = this;
    mTakeNodes.Add(takeNode);
    ListName(*takeNode);
}

KOzaTakeNode* KOzaTakeNodeContainer::CreateTakeNode(const char* name) {
    if (FindTakeNode(name)) {
        SetTakeError("Take node already exists");
        return nullptr;
    }
    // A later take starts as a copy of the default one and so has its channels already. Only the
    // first take of an object has to get them from the properties.
    const KOzaTakeNode* defaultTake = GetDefaultTakeNode();
    auto* takeNode = defaultTake ? new KOzaTakeNode(*defaultTake, name) : new KOzaTakeNode(name);
    // Listed before it gets channels, because FillChannel binds curves only if the take is already
    // known as the default one.
    AddTakeNode(takeNode);
    if (!defaultTake)
        AddChannels(takeNode);
    return takeNode;
}

bool KOzaTakeNodeContainer::RemoveTakeNode(int index) {
    KOzaTakeNode* takeNode = mTakeNodes.GetAt(index);
    if (index == 0 || !takeNode) {
        SetTakeError(index == 0 ? "Cannot remove default take node" : "Index out of range");
        return false;
    }
    const bool wasCurrent = index == mCurrentTake;
    // Keeps the current take the same one when an earlier take goes. With take 2 current, removing
    // 1 makes it 1, and removing 3 leaves it at 2. Removing 2 itself makes the take before it
    // current. As index 0 was refused above, the result is never below 0.
    if (index <= mCurrentTake)
        --mCurrentTake;
    DeleteTakeNode(takeNode);
    // A node forgets what it evaluated of the take.
    return !wasCurrent || SetCurrentTakeNode(mCurrentTake);
}

bool KOzaTakeNodeContainer::RemoveTakeNode(const char* name) {
    const KOzaTakeNode* takeNode = FindTakeNode(name);
    if (!takeNode) {
        SetTakeError("Unknown take node name");
        return false;
    }
    // The first take is refused there, whatever its name.
    return RemoveTakeNode(mTakeNodes.GetIndex(takeNode));
}

void KOzaTakeNodeContainer::DeleteTakeNode(KOzaTakeNode* takeNode) {
    // Unlisting needs the name, so it comes before the deletion. The take is also off the list by
    // the time its curves end and tell whoever listens.
    UnlistName(*takeNode);
    mTakeNodes.Remove(takeNode);
    delete takeNode;
}

// Goes from the last take to the first, so no other take moves up to be the default one meanwhile.
// Bindings that are still there end with their curves, by the kCurveDestroyed event. Afterwards no
// take is current until Init or the caller sets one.
void KOzaTakeNodeContainer::DeleteTakeNodes() {
    while (const int count = mTakeNodes.GetCount())
        DeleteTakeNode(mTakeNodes.GetAt(count - 1));
    mCurrentTake = -1;
}

KOzaTakeNode* KOzaTakeNodeContainer::GetTakeNode(int index) const {
    KOzaTakeNode* takeNode = mTakeNodes.GetAt(index);
    if (!takeNode)
        SetTakeError("Take node does not exist");
    return takeNode;
}

const char* KOzaTakeNodeContainer::GetTakeNodeName(int index) const {
    const KOzaTakeNode* takeNode = GetTakeNode(index);
    return takeNode ? takeNode->GetName() : nullptr;
}

bool KOzaTakeNodeContainer::SetCurrentTakeNode(int index) {
    if (!mTakeNodes.GetAt(index)) {
        SetTakeError("Index out of range");
        // A failed choice does not keep the former take but falls back to the first. The overload
        // that takes a name does the same.
        mCurrentTake = 0;
        return false;
    }
    mCurrentTake = index;
    return true;
}

bool KOzaTakeNodeContainer::SetCurrentTakeNode(const char* name) {
    const KOzaTakeNode* takeNode = FindTakeNode(name);
    if (!takeNode)
        SetTakeError("Unknown take node name");
    mCurrentTake = takeNode ? mTakeNodes.GetIndex(takeNode) : 0;
    return takeNode != nullptr;
}

bool KOzaTakeNodeContainer::GetAnimationInterval(KTime& start, KTime& stop) {
    // An empty interval to begin with, which the take widens to its keys.
    KTime first = kPlusInfinity;
    KTime last = kMinusInfinity;
    const KOzaTakeNode* takeNode = mTakeNodes.GetAt(mCurrentTake);
    if (!takeNode || !takeNode->GetAnimationInterval(first, last))
        return false;
    // The caller's interval is widened, not replaced: 0 to 10 with keys from 5 to 20 becomes 0 to
    // 20. Without keys it stays as it was.
    start = std::min(start, first);
    stop = std::max(stop, last);
    return true;
}

bool KOzaTakeNodeContainer::IsChannelAnimated(const char* level1, const char* level2,
                                              const char* level3) const {
    for (KOzaTakeNode* takeNode : mTakeNodes) {
        // Keys in the default take do not count. Passing over it also avoids asking it for a
        // curve, which would make its tree.
        if (takeNode != GetDefaultTakeNode() && takeNode->IsChannelAnimated(level1, level2, level3))
            return true;
    }
    return false;
}

bool KOzaTakeNodeContainer::IsChannelAnimated(const char* level1, const char* level2,
                                              const KDataType* type) const {
    for (KOzaTakeNode* takeNode : mTakeNodes) {
        if (takeNode != GetDefaultTakeNode() && takeNode->IsChannelAnimated(level1, level2, type))
            return true;
    }
    return false;
}

// Properties and their channels.

void KOzaTakeNodeContainer::FillPropertyList(void* list) {
    // The caller has to pass a KArrayTemplate<KProperty*>. Properties are appended to what it
    // holds, and an object without a handler adds none.
    auto& properties = *static_cast<KArrayTemplate<KProperty*>*>(list);
    KOzaPropertyHandler* handler = GetPropertyHandler();
    for (int i = 0; handler && i < handler->GetPropertyCount(); ++i)
        properties.Add(handler->GetProperty(i));
}

/// The only ones that have channels.
KArrayTemplate<KProperty*> KOzaTakeNodeContainer::ListAnimatableProperties() {
    KArrayTemplate<KProperty*> properties;
    FillPropertyList(&properties);
    // The kept properties move to the front in their order, and SetCount cuts off what is left
    // behind them.
    KProperty** end = std::remove_if(properties.begin(), properties.end(),
                                     [](const KProperty* property) { return !property->IsAnimatable(); });
    properties.SetCount(static_cast<int>(end - properties.begin()));
    return properties;
}

void KOzaTakeNodeContainer::PublishProperties() {
    // Whoever hears that a property is animated may end the object.
    KPlugWatch watch(GetPropertyHandler());
    // The list is walked to its end even if the handler is gone, but IsAlive is asked first, so no
    // property is touched after that.
    for (KProperty* property : ListHandlerProperties()) {
        if (watch.IsAlive() && property->IsAnimatable())
            AnimateProperty(*property);
    }
}

void KOzaTakeNodeContainer::PropertyAdded(KOzaUserProperty* property) {
    if (!property)
        return;
    GetPropertyHandler()->CreateKProperty(property);
    if (property->GetKProperty() && property->GetFlag(KOzaUserProperty::eAnimatable))
        AnimateProperty(*property->GetKProperty());
}

void KOzaTakeNodeContainer::PropertyRemoved(KOzaUserProperty* property) {
    if (!property || !property->GetKProperty())
        return;
    // One that is no longer animatable still has the channels from when it was.
    if (property->GetKProperty()->IsAnimated())
        property->GetKProperty()->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kAnimatable, true);
    // FindPropertyChannel works by the property's name and flags, so the channels go before the
    // property is destroyed.
    for (const KOzaTakeNode* takeNode : mTakeNodes) {
        KFCurveNode* channel = FindPropertyChannel(*property->GetKProperty(), *takeNode);
        // Only channels directly below the root are deleted. Those below "Transform" stay.
        if (channel && channel->GetParent() == takeNode->GetKFCurveNode())
            channel->GetParent()->Delete(channel);
    }
    GetPropertyHandler()->DestroyKProperty(property);
}

/// Gives an animatable property its channel in every take, with its value.
void KOzaTakeNodeContainer::AnimateProperty(KProperty& property) {
    // Setting the flag may be heard by somebody who ends the property, so the loop starts only if
    // it is still there.
    KPlugWatch watch(&property);
    property.ModifyPropertyFlag(kPropertyFlagAnimated, true);
    if (!watch.IsAlive())
        return;
    for (KOzaTakeNode* takeNode : mTakeNodes) {
        KOzaRestCurves::Channel* rest = FindRestChannel(property, *takeNode);
        // Rest values are enough only for the property that is bound to them. For another one,
        // FindPropertyChannel below asks for the root and so makes the tree, and the property gets
        // real curves.
        if (rest && rest->Property == &property) {
            rest->Update(property);
            continue;
        }
        KFCurveNode* channel = FindPropertyChannel(property, *takeNode);
        if (!channel) {
            CreateChannelsForProperty(&property, takeNode);
            continue;
        }
        // Copied takes have channels of properties that come later.
        UpdateDefaultValuesWithProperty(channel, &property);
        // A second binding of the same curves would pass on each change twice.
        if (takeNode->IsDefaultTake() && !IsBound(property))
            BindChannel(property, *channel);
    }
}

// Knows bindings by callback only. A property tied to rest values is not bound in this sense.
bool KOzaTakeNodeContainer::IsBound(const KProperty& property) const {
    return std::any_of(
        mCallbacks.begin(), mCallbacks.end(),
        [&property](const KOzaDefaultTakeCallback* callback) { return callback->mProperty == &property; });
}

// Nothing is reserved at this level. A true answer would keep a property from being given a
// channel, and from finding one or its rest values.
bool KOzaTakeNodeContainer::IsChannelReserved(const char*, const KProperty&) const { return false; }

KFCurveNode* KOzaTakeNodeContainer::FindPropertyChannel(const KProperty& property,
                                                        const KOzaTakeNode& takeNode) const {
    const char* name = property.GetPropertyName();
    if (!property.IsAnimatable() || IsChannelReserved(name, property))
        return nullptr;
    // Makes the tree of a take that has none. Callers that want to leave such a take as it is try
    // FindRestChannel first.
    const KFCurveNode* root = takeNode.GetKFCurveNode();
    const KString channel = GetChannelName(property);

    // A node keeps its transform one level further down.
    for (const auto& row : kTransformChannels) {
        // With a "Transform" node present, a transform property is looked for there and nowhere
        // else: if the channel is missing, the result is null and not a namesake below the root.
        const KFCurveNode* transform = channel == row[1] ? root->Get(root->Find("Transform")) : nullptr;
        if (transform && std::strcmp(name, row[0]) == 0)
            return transform->Get(transform->Find(channel));
    }
    // Channels are found without regard to case, but "bend" does not share that of "Bend".
    KFCurveNode* found = takeNode.FindChannel(channel);
    return found && channel == found->GetName() ? found : nullptr;
}

KOzaRestCurves::Channel* KOzaTakeNodeContainer::FindRestChannel(const KProperty& property,
                                                                const KOzaTakeNode& takeNode) const {
    // Unlike FindPropertyChannel, this never makes the tree. The result belongs to the take's rest
    // values, so it must not be kept beyond a step that could make the tree.
    if (takeNode.HasTree() || !property.IsAnimatable())
        return nullptr;
    const char* name = property.GetPropertyName();
    KOzaRestCurves::Channel* rest = takeNode.mRest->Find(name);
    // The counts have to agree: a property named like the translation but with a single number
    // does not fit the three rest values and needs real curves.
    return rest && rest->Count == GetCurveCount(property) && !IsChannelReserved(name, property) ? rest
                                                                                                : nullptr;
}

void KOzaTakeNodeContainer::UnbindRestCurves(const KProperty* property) {
    // Only the default take can lack a tree and still be tied to properties, so it is the only one
    // looked at.
    const KOzaTakeNode* takeNode = GetDefaultTakeNode();
    if (takeNode && !takeNode->HasTree())
        takeNode->mRest->Unbind(property);
}

/// Gives the curves of a property in a take its value. Nobody hears of it.
void KOzaTakeNodeContainer::UpdateChannel(KProperty& property, const KOzaTakeNode& takeNode) {
    if (KOzaRestCurves::Channel* rest = FindRestChannel(property, takeNode))
        rest->Update(property);
    else
        UpdateDefaultValuesWithProperty(FindPropertyChannel(property, takeNode), &property);
}

// Renames the properties and, in the takes, their channels and time warps. Each entry gets the
// former name in exchange, so a second call with the same entries turns the names back.
void KOzaTakeNodeContainer::ExchangePropertyNames(std::span<KOzaPropertyName> names) {
    struct Channel {
        Channel(std::size_t index, KFCurveNode* node) : Index(index), Node(node), Watch(node) {}
        std::size_t Index;
        KFCurveNode* Node;
        KFCurveWatch Watch;
    };

    // Each new name costs the takes their index of names, so all channels are found before. Whoever hears of
    // a name may end them. The watch that began last has to end first, which this list sees to.
    std::forward_list<Channel> channels;
    // Counting down while inserting at the front leaves the list in rising order: three names are
    // entered as 2, 1, 0 and read as 0, 1, 2. The loop below can then walk names and channels side
    // by side.
    for (std::size_t i = names.size(); i-- > 0;)
        for (const KOzaTakeNode* takeNode : mTakeNodes)
            if (const KProperty* property = names[i].Property.Get())
                if (KFCurveNode* channel = FindPropertyChannel(*property, *takeNode))
                    channels.emplace_front(i, channel);

    auto channel = channels.begin();
    for (std::size_t i = 0; i < names.size(); ++i) {
        if (KProperty* property = names[i].Property.Get()) {
            const KString formerName = property->GetPropertyName();
            property->SetPropertyName(names[i].Name, false);
            names[i].Name = formerName;
        }

        // Somebody may refuse the new name, so the channels follow what came of it.
        for (; channel != channels.end() && channel->Index == i; ++channel) {
            // Asked again, since setting the name may have ended the property. Its channels are
            // still passed over one by one, which keeps the walk in step with the index.
            const KProperty* property = names[i].Property.Get();
            if (!property || !channel->Watch.IsAlive())
                continue;
            const KString name = GetChannelName(*property);
            channel->Node->SetName(name);
            channel->Node->SetTimeWarpName(name);
        }
    }
}

// May be called for a take that has some channels already, as the assignment does, because
// CreateChannelsForProperty leaves those alone. The object needs a property handler here.
void KOzaTakeNodeContainer::AddChannels(KOzaTakeNode* takeNode) {
    KOzaPropertyHandler* handler = GetPropertyHandler();
    for (int i = 0; i < handler->GetPropertyCount(); ++i) {
        if (handler->GetProperty(i)->IsAnimatable())
            CreateChannelsForProperty(handler->GetProperty(i), takeNode);
    }
}

void KOzaTakeNodeContainer::CreateChannelsForProperty(KProperty* property, KOzaTakeNode* takeNode) {
    // Fitting rest values count as a channel. They are looked for before FindPropertyChannel,
    // which would make the tree.
    if (!property || !takeNode || IsChannelReserved(property->GetPropertyName(), *property) ||
        FindRestChannel(*property, *takeNode) || FindPropertyChannel(*property, *takeNode))
        return;
    const KString name = GetChannelName(*property);
    KFCurveNode* channel = takeNode->FindChannel(name);
    // Where "Bend" is present, "bend" gets no channel: the root finds its children without regard
    // to case and could not tell the two apart.
    if (channel && name != channel->GetName())
        return;
    if (!channel) {
        channel = KFCurveNodeCreate(name, nullptr, 0, 0);
        if (!takeNode->GetKFCurveNode()->AddNew(channel))
            return;
    }
    FillChannel(*property, *channel, *takeNode);
}

// Does not look for existing channels, so the take has to be without any. A property whose channel
// the root refuses gets no curves.
void KOzaTakeNodeContainer::CreateChannelsOfHandler(KOzaTakeNode* emptyTakeNode) {
    KOzaPropertyHandler* handler = GetPropertyHandler();
    for (int i = 0; handler && i < handler->GetPropertyCount(); ++i) {
        KProperty* property = handler->GetProperty(i);
        if (!property->IsAnimatable() || IsChannelReserved(property->GetPropertyName(), *property))
            continue;
        KFCurveNode* channel = KFCurveNodeCreate(GetChannelName(*property), nullptr, 0, 0);
        if (emptyTakeNode->GetKFCurveNode()->AddNew(channel))
            FillChannel(*property, *channel, *emptyTakeNode);
    }
}

/// Gives a channel its missing curves and the property's value. In the default take it is bound.
void KOzaTakeNodeContainer::FillChannel(KProperty& property, KFCurveNode& channel,
                                        const KOzaTakeNode& takeNode) {
    const int count = GetCurveCount(property);
    if (count == 1 && !channel.FCurveGet())
        channel.FCurveSet(KFCurveCreate());
    // Missing components are noticed by position and created by name in rising order, so that the
    // position of a child is its component, as GetComponentCurve expects.
    for (int i = 0; count > 1 && i < count; ++i) {
        if (!channel.Get(i))
            channel.FindOrCreate(kComponentNames[i]);
    }
    UpdateDefaultValuesWithProperty(&channel, &property);
    if (takeNode.IsDefaultTake())
        BindChannel(property, channel);
}

/// Binds the curves of a channel.
void KOzaTakeNodeContainer::BindChannel(KProperty& property, KFCurveNode& channel) {
    const int count = GetCurveCount(property);
    for (int i = 0; i < count; ++i)
        RegisterDefaultTakeCallback(&property, i, GetComponentCurve(channel, i, count));
}

// The binding of the default take.

void KOzaTakeNodeContainer::RegisterDefaultTakeCallback(KProperty* property, int component, KFCurve* curve) {
    if (!property || !curve)
        return;
    // The curve gets the binding as its callback data while mCallbacks owns it. Whether the curve
    // is bound already is not checked here: AnimateProperty asks IsBound, and BindDefaultTake
    // keeps a set of bound curves.
    auto* callback = new KOzaDefaultTakeCallback(property, component, curve, this);
    mCallbacks.Add(callback);
    curve->CallbackRegister(DefaultTakeValueChangedCallback, callback);
}

void KOzaTakeNodeContainer::UnregisterDefaultTakeCallback(KOzaDefaultTakeCallback*& callback) {
    // A binding that is no longer listed is left alone, so it is not deleted twice. The curve has
    // to exist still; the caller's pointer is null afterwards.
    if (!mCallbacks.Remove(callback))
        return;
    callback->mCurve->CallbackUnregister(DefaultTakeValueChangedCallback, callback);
    delete callback;
    callback = nullptr;
}

void KOzaTakeNodeContainer::UnregisterAllDefaultTakeCallback() {
    while (KOzaDefaultTakeCallback* callback = mCallbacks.GetLast())
        UnregisterDefaultTakeCallback(callback);
    UnbindRestCurves(nullptr);
}

void KOzaTakeNodeContainer::UnbindProperty(const KProperty& property) {
    UnbindRestCurves(&property);
    // Counts down because unregistering takes the entry out of the list: those before it keep
    // their places and none is skipped.
    for (int i = mCallbacks.GetCount() - 1; i >= 0; --i) {
        KOzaDefaultTakeCallback* callback = mCallbacks.GetAt(i);
        if (callback->mProperty == &property)
            UnregisterDefaultTakeCallback(callback);
    }
}

// Ends the bindings before the base class carries on, since they hold plain pointers to the
// property.
void KOzaTakeNodeContainer::HandlerPropertyRemoved(KProperty* property, bool wasPublished) {
    // A handler at its end takes all its properties along.
    if (GetPropertyHandler()->GetObjectStatusFlag(KObject::kBeingDestructed))
        UnregisterAllDefaultTakeCallback();
    else
        UnbindProperty(*property);
    KOzaObject::HandlerPropertyRemoved(property, wasPublished);
}

void KOzaTakeNodeContainer::DefaultTakeValueChangedCallback(KFCurve* curve, KFCurveEvent* event, void* data) {
    auto* callback = static_cast<KOzaDefaultTakeCallback*>(data);
    if (!curve || !event || !callback)
        return;

    // Whoever hears of the property's new value may end the binding, so it is not used after that.
    KProperty* property = callback->mProperty;
    // Copied along with the property, because a destroyed curve ends its binding just below.
    const int component = callback->mComponent;
    if (event->Type & kCurveDestroyed)
        callback->mContainer->UnregisterDefaultTakeCallback(callback);
    // The event type is a set of bits. A curve that ends with a changed value still passes that
    // value on.
    if (!(event->Type & kCurveValueChanged))
        return;

    double values[kMaxCurveCount] = {};
    if (component >= kMaxCurveCount || !property->AsDoubleBuffer(values))
        return;
    // One curve stands for one component, so the others are read from the property and written
    // back: (1, 2, 3) with 5 from the second curve becomes (1, 5, 3). If the property's change
    // comes back as PropertyDefaultValueChanged, it ends there, as curves are then written without
    // callbacks.
    values[component] = curve->GetValue();
    property->SetDoubleBuffer(values);
}

void KOzaTakeNodeContainer::BindDefaultTake() {
    const KOzaTakeNode* takeNode = GetDefaultTakeNode();
    if (!takeNode)
        return;
    const KArrayTemplate<KProperty*> properties = ListAnimatableProperties();
    // The curves of other properties than the node's own need the tree, which comes with bindings.
    for (int i = 0; i < properties.GetCount() && !takeNode->HasTree(); ++i)
        if (!FindRestChannel(*properties[i], *takeNode))
            FindPropertyChannel(*properties[i], *takeNode);
    // Making the tree may have bound curves already. Those are collected here so that the loop
    // below does not bind them again.
    KAddressMap<KFCurve> boundCurves;
    for (const KOzaDefaultTakeCallback* callback : mCallbacks)
        boundCurves.Set(callback->mCurve);

    KArrayTemplate<KPlug*> changed;
    for (KProperty* property : properties) {
        KOzaRestCurves::Channel* rest = FindRestChannel(*property, *takeNode);
        // A rest channel stays with the property it was first bound to.
        if (rest && !rest->Property)
            rest->Property = property;
        const KFCurveNode* channel = rest ? nullptr : FindPropertyChannel(*property, *takeNode);
        const int count = channel ? GetCurveCount(*property) : 0;
        for (int i = 0; i < count; ++i) {
            KFCurve* curve = GetComponentCurve(*channel, i, count);
            if (curve && !boundCurves.Contains(curve))
                RegisterDefaultTakeCallback(property, i, curve);
        }
        double values[kMaxCurveCount] = {};
        // Differences are only noted in this pass. Setting values waits until all bindings are
        // made, because whoever hears of them may end properties or make the tree while the loop
        // still relies on both.
        if (ReadChannel(*property, channel, rest, values))
            changed.Add(property);
    }

    // Whoever hears of a new value may end the other properties, and this object.
    KPlugListWatch listWatch(changed);
    KPlugWatch watch(GetPropertyHandler());
    for (int i = 0; i < changed.GetCount() && watch.IsAlive(); ++i) {
        auto* property = static_cast<KProperty*>(changed[i]);
        if (!property)
            continue;
        // Looked up and compared once more: setting an earlier property may have replaced the rest
        // values by a tree, or brought this value into line already.
        const KOzaRestCurves::Channel* rest = FindRestChannel(*property, *GetDefaultTakeNode());
        const KFCurveNode* channel = rest ? nullptr : FindPropertyChannel(*property, *GetDefaultTakeNode());
        double values[kMaxCurveCount] = {};
        if (ReadChannel(*property, channel, rest, values))
            property->SetDoubleBuffer(values);
    }
}

void KOzaTakeNodeContainer::PropertyDefaultValueChanged(KOzaUserProperty* property) {
    if (property && property->GetKProperty())
        PropertyDefaultValueChanged(property->GetKProperty());
}

void KOzaTakeNodeContainer::PropertyDefaultValueChanged(KProperty* property) {
    const KOzaTakeNode* current = mTakeNodes.GetAt(mCurrentTake);
    if (!current)
        return;
    // The value goes to the current take and to the default one, and the rest keep theirs: with
    // take 2 current, takes 2 and 0 change and take 1 does not.
    UpdateChannel(*property, *current);
    if (mCurrentTake != 0)
        UpdateChannel(*property, *GetDefaultTakeNode());
}

void KOzaTakeNodeContainer::UpdateDefaultTakeFromProperties() {
    const KOzaTakeNode* takeNode = GetDefaultTakeNode();
    if (!takeNode)
        return;
    // The opposite of BindDefaultTake, which lets the curves win: here the properties' values
    // replace those of the curves, and no callback tells of it.
    for (KProperty* property : ListAnimatableProperties())
        UpdateChannel(*property, *takeNode);
}

} // namespace ozaplugins_200602
