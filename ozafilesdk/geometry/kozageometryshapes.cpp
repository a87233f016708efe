/*
 * Keeps a geometry's shapes and their names, and gives the shapes curves in the takes of its node.
 * mShapes and mShapeNames run in parallel, so one index serves both. A shape's channel name is
 * settled when its property is first asked for on a node, and its curves are made and found under
 * that name. Making a property can call listeners that remove the geometry or its shapes, so the
 * code checks its place again afterwards. For older files, names are converted for each take,
 * reverted, and only then may the temporary names be cleared.
 */
#include "ozafilesdk/geometry/kozageometry.h"

#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "token/koza.h"

#include <cstdio>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The colours of shape curves, in turn.
constexpr float kShapeColors[][3] = {
    {1, 0, 0},          {0, 1, 0},         {0, 0, 1},         {1, 1, 0},         {0, 1, 1},
    {1, 0, 1},          {0.47f, 0, 0},     {0.3f, 0.61f, 0},  {0.51f, 0.75f, 1}, {1, 0.49f, 0},
    {0.57f, 0, 1},      {1, 0.78f, 1},     {0, 0.35f, 0},     {1, 0.98f, 0.61f}, {0.65f, 0.49f, 0.31f},
    {0.8f, 0.8f, 0.8f}, {0.78f, 1, 0.61f}, {1, 0.86f, 0.73f}, {0.37f, 0, 0.37f}, {0.65f, 0.65f, 0},
};

constexpr const char* kChannelSuffix = " (Shape)";

bool IsOfShapeType(const KProperty& property) {
    return property.GetPropertyInfo()->DataType == KDataTypeShape::DataType;
}

/// What the property for a channel is called: like the channel, unless the node has a value of that name that
/// never moves.
KString GetPropertyNameOf(KOzaPropertyHandler& handler, const KString& channelName) {
    const KString name = KOza::GetASCIIText(channelName);
    const KProperty* own = handler.FindPropertyByName(name);
    return own && !own->IsDynamic() && !own->IsAnimatable() ? GetPropertyNameWithCase(name) : name;
}

/// Tells whether a geometry still is on the node where it was: whoever hears of the node's properties may
/// take it off, or end either of them.
class PlaceWatch {
public:
    explicit PlaceWatch(const KOzaGeometry& geometry)
        : mGeometry(&geometry), mNode(geometry.GetNode()),
          mWatch(mNode ? mNode->GetPropertyHandler() : nullptr) {}

    // The handler's watch is asked first, because mNode may only be followed while its node
    // exists; mGeometry is just compared as an address. A geometry that had no node at the start
    // counts as in place.
    bool IsInPlace() const { return !mNode || (mWatch.IsAlive() && mNode->GetNodeAttribute() == mGeometry); }

private:
    const KOzaGeometry* mGeometry;
    const KOzaNode* mNode;
    KPlugWatch mWatch;
};

KString GetNumberedName(int index) {
    char name[32];
    // Index 0 gives "Shape 01" and 99 gives "Shape 100". The addition is unsigned, so the largest
    // int does not overflow.
    std::snprintf(name, sizeof(name), "Shape %02u", static_cast<unsigned>(index) + 1);
    return name;
}

/// Gives children of the root other names and the last places. Their curves, and who listens to them, stay.
void RenameChannels(KFCurveNode& root, const KArrayTemplate<const char*>& names,
                    const KArrayTemplate<const char*>& newNames) {
    // All are found before the first is renamed, since the root then has to learn its names again.
    KArrayTemplate<KFCurveNode*> channels;
    // With A becoming B and B becoming C, a search between the two renames would meet two children
    // called B. A name that is not found stays as null, which keeps channels[i] beside
    // newNames[i].
    for (const char* name : names)
        channels.Add(root.Get(root.Find(name)));
    for (int i = 0; i < channels.GetCount(); ++i) {
        KFCurveNode* channel = channels[i];
        if (!channel)
            continue;
        root.Remove(root.Find(channel));
        channel->SetNameInfo(nullptr);
        channel->SetName(newNames[i]);
        channel->SetTimeWarpName(newNames[i]);
        root.Add(channel);
    }
}

} // namespace

// The shapes.

KOzaShape* KOzaGeometry::GetShape(int index) const {
    if (!mShapes.ValidateIndex(index))
        mError.SetLastErrorID(eOutOfRange);
    return mShapes[index];
}

const char* KOzaGeometry::GetShapeName(int index) {
    if (!mShapes.ValidateIndex(index)) {
        mError.SetLastErrorID(eOutOfRange);
        return nullptr;
    }
    return mShapeNames[index]->Name;
}

const char* KOzaGeometry::GetShapeChannelName(int index) {
    return GetShapeName(index) ? mShapeNames[index]->Channel.ToChars() : nullptr;
}

int KOzaGeometry::AddShape(KOzaShape* shape, const char* name, const char* channelName) {
    const KString storedName = KOza::GetASCIIText(name);
    // The first test that fails names the error, and -1 means that none did. Names with the same
    // ASCII text count as the same name.
    const int error = !shape                             ? eIsNull
                      : mShapes.Find(shape) >= 0         ? eShapeAlreadyAdded
                      : storedName.IsEmpty()             ? eShapeNameInvalid
                      : mTakenShapeNames.Get(storedName) ? eShapeNameUsed
                                                         : -1;
    if (error >= 0) {
        mError.SetLastErrorID(error);
        return -1;
    }

    auto* names = new ShapeNames(name, channelName && *channelName ? channelName : name);
    const int index = names && shape->AddReferrer(this) ? mShapes.Add(shape) : -1;
    // Either both arrays grow or neither does. With 3 shapes there, a failure of the second Add
    // leaves 4 entries in mShapes and 3 in mShapeNames, and SetCount cuts the fourth off again.
    if (index < 0 || mShapeNames.Add(names) < 0) {
        shape->RemoveReferrer(this);
        mShapes.SetCount(mShapeNames.GetCount());
        delete names;
        return -1;
    }
    mTakenShapeNames.Add(storedName, 1);
    shape->SetEntity(GetEntity());
    // A former shape may have left its property.
    const PlaceWatch watch(*this);
    if (KProperty* property = GetShapeProperty(index))
        property->SetDouble(0.0);
    // IsInPlace comes first on each round, since GetNode() may only be asked while this geometry
    // still exists. The index is returned even if a listener has ended the loop early.
    for (int i = 0; watch.IsInPlace() && GetNode() && i < GetNode()->GetTakeNodeCount(); ++i)
        AddShapeChannel(GetNode()->GetTakeNode(i), index);
    return index;
}

KArrayTemplate<KOzaShape*> KOzaGeometry::ForgetShapes() {
    // The lists are emptied before the first shape is let go, so the loop needs a copy. The shapes
    // are not destroyed here.
    KArrayTemplate<KOzaShape*> shapes(mShapes);
    mShapes.Clear();
    DeleteAndClear(mShapeNames);
    mTakenShapeNames.Clear();
    mTakenChannelNames.Clear();
    for (KOzaShape* shape : shapes)
        shape->RemoveReferrer(this);
    return shapes;
}

void KOzaGeometry::ClearShape() {
    // The channels go first, because they are found by the names that ForgetShapes deletes.
    for (int i = 0; GetNode() && i < GetNode()->GetTakeNodeCount(); ++i)
        RemoveChannels(GetNode()->GetTakeNode(i));
    for (KOzaShape* shape : ForgetShapes())
        shape->UnsetEntity();
}

void KOzaGeometry::CopyShapes(const KOzaGeometry* source) {
    if (!source || source == this)
        return;
    // ClearShape empties mShapes but destroys no shape, so the old ones are remembered here and
    // destroyed once this geometry no longer refers to them.
    const KArrayTemplate<KOzaShape*> old(mShapes);
    ClearShape();
    for (KOzaShape* shape : old)
        GetSdkManager().DestroyKOzaShape(shape);

    for (int i = 0; i < source->GetShapeCount(); ++i) {
        KOzaShape* copy = GetSdkManager().CreateKOzaShape();
        if (AddShape(copy, source->mShapeNames[i]->Name, source->mShapeNames[i]->Channel) >= 0)
            *copy = *source->mShapes[i];
    }
}

// Channels.

/// The property stays on the node, without channels, and no file needs to know it.
void KOzaGeometry::ShapeNames::ReleaseProperty() {
    if (KProperty* property = Property.Get()) {
        KPropertyInfo& info = *property->ChangePropertyInfo();
        info.ModifyFlag(KPropertyInfo::kAnimatable, false);
        info.PropertyFlags |= kPropertyFlagNotStored;
    }
    Property = {};
}

/// Whether nothing else on the node has a channel or property of the name, in text files neither. What a
/// former shape has left is free.
bool KOzaGeometry::IsChannelNameFree(const KString& name) const {
    const KOzaTakeNode* takeNode = GetNode()->GetDefaultTakeNode();
    const KString storedName = KOza::GetASCIIText(name);
    if (!takeNode)
        return true;
    // The table also covers names given to shapes of this geometry whose channels are not made
    // yet.
    if (takeNode->FindChannel(storedName) || mTakenChannelNames.Get(storedName))
        return false;
    KOzaPropertyHandler& handler = *GetNode()->GetPropertyHandler();
    const KProperty* property = handler.FindPropertyByName(GetPropertyNameOf(handler, name));
    return !property || (IsOfShapeType(*property) && !GetNode()->FindPropertyChannel(*property, *takeNode));
}

KProperty* KOzaGeometry::CreateShapeChannelProperties(const KString& channelName) {
    if (!GetNode() || channelName.IsEmpty())
        return nullptr;
    KOzaPropertyHandler& handler = *GetNode()->GetPropertyHandler();
    const KString name = GetPropertyNameOf(handler, channelName);
    KProperty* property = handler.FindPropertyByName(name);
    // A property of another type is not taken over. The caller gets null, and AddShapeChannel can
    // still make the curve without a property.
    if (property && !IsOfShapeType(*property))
        return nullptr;
    KDataType* type = KDataTypeShape::DataType;
    if (!property)
        property = handler.CreatePropertyFromType(name, DataTypeToPropertyType(type), type, true);
    if (!property)
        return nullptr;
    property->SetPropertyLabel(name == channelName ? nullptr : channelName.ToChars());
    property->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kAnimatable, true);
    // Setting the flag can reach listeners who destroy the property, so the pointer is handed out
    // only if it is still alive.
    const KPlugWatch watch(property);
    property->SetPropertyFlag(kPropertyFlagAnimated);
    return watch.IsAlive() ? property : nullptr;
}

/// The name of a shape's channel is chosen here, once for each node that the geometry comes to.
KProperty* KOzaGeometry::GetShapeProperty(int index) {
    ShapeNames& names = *mShapeNames[index];
    if (names.Property.Get() || !GetNode())
        return names.Property.Get();
    // The wished name is tried first, then the shape's own, then variants of that. With Channel
    // "Grin" and Name "Smile", "Grin" is tested; if it is taken, Channel becomes "Smile" and is
    // tested again; if that is taken too, GetPropertyNameWithCase("Smile") is next.
    KString next = names.Name;
    for (; !IsChannelNameFree(names.Channel); next = GetPropertyNameWithCase(next))
        names.Channel = next;
    // Entered before the property is made, so that a shape added by a listener meanwhile cannot
    // get the same name.
    mTakenChannelNames.Add(KOza::GetASCIIText(names.Channel), 1);

    // Whoever hears of the property may take the shape away.
    const PlaceWatch watch(*this);
    KProperty* property = CreateShapeChannelProperties(names.Channel);
    // The names may have been deleted by now, so only their address is compared, and only after
    // IsInPlace has shown that mShapeNames can still be read.
    if (!watch.IsInPlace() || mShapeNames[index] != &names)
        return nullptr;
    names.Property = property;
    return property;
}

bool KOzaGeometry::AddShapeChannel(KOzaTakeNode* takeNode, int index) {
    if (!takeNode || !mShapeNames.ValidateIndex(index))
        return false;
    const PlaceWatch watch(*this);
    const ShapeNames* names = mShapeNames[index];
    KProperty* property = GetShapeProperty(index);
    if (!watch.IsInPlace() || mShapeNames[index] != names)
        return false;
    if (property)
        GetNode()->CreateChannelsForProperty(property, takeNode);
    KFCurveNode* channel = takeNode->GetKFCurveNode()->FindOrCreate(names->Channel, true);
    // The 20 colours repeat: index 20 is red like index 0, and index 23 is yellow like index 3.
    if (channel && channel->FCurveGet())
        channel->FCurveGet()->SetColor(kShapeColors[index % std::size(kShapeColors)]);
    return channel != nullptr;
}

bool KOzaGeometry::RemoveShapeChannel(KOzaTakeNode* takeNode, int index) {
    // Null takes and bad indices are sorted out here, since GetShapeCurveNode would record an
    // error for them.
    KFCurveNode* channel =
        takeNode && mShapeNames.ValidateIndex(index) ? GetShapeCurveNode(takeNode, index) : nullptr;
    if (channel)
        takeNode->GetKFCurveNode()->Delete(channel);
    return channel != nullptr;
}

void KOzaGeometry::UnsetNode() {
    KOzaGeometryBase::UnsetNode();
    // Names were taken on the former node only. With Property empty and Channel back at the
    // shape's own name, GetShapeProperty chooses anew on the next node; a separate channel name
    // given to AddShape is not restored.
    mTakenChannelNames.Clear();
    for (ShapeNames* names : mShapeNames) {
        names->ReleaseProperty();
        names->Channel = names->Name;
    }
}

void KOzaGeometry::AddChannels(KOzaTakeNode* takeNode) {
    const PlaceWatch watch(*this);
    for (int i = 0; watch.IsInPlace() && i < GetShapeCount(); ++i)
        AddShapeChannel(takeNode, i);
}

void KOzaGeometry::RemoveChannels(KOzaTakeNode* takeNode) {
    for (int i = 0; i < GetShapeCount(); ++i)
        RemoveShapeChannel(takeNode, i);
}

KFCurveNode* KOzaGeometry::GetShapeCurveNode(const KOzaTakeNode* takeNode, int index) {
    if (!mShapeNames.ValidateIndex(index) || !takeNode) {
        // A null take is reported as eIsNull even when the index is bad too. A channel that is
        // merely missing gives null without an error.
        mError.SetLastErrorID(takeNode ? eOutOfRange : eIsNull);
        return nullptr;
    }
    return takeNode->FindChannel(mShapeNames[index]->Channel);
}

KFCurve* KOzaGeometry::GetShapeChannel(const KOzaTakeNode* takeNode, int index) {
    const KFCurveNode* channel = GetShapeCurveNode(takeNode, index);
    KFCurve* curve = channel ? channel->FCurveGet() : nullptr;
    // Recorded after any error of GetShapeCurveNode, so a bad index also ends as eNoShapeCurve
    // here.
    if (!curve)
        mError.SetLastErrorID(eNoShapeCurve);
    return curve;
}

void KOzaGeometry::SetDefaultShape(int index, double percent) {
    const KOzaNode* node = GetNode();
    if (!node)
        return;
    // The default take's curve tells of the new value, so it comes last.
    const int current = node->GetCurrentTakeNodeIndex();
    // The current take's curve is written quietly first, so whoever hears of the default take's
    // change finds both up to date. With a current index of 0 or less, only the default take is
    // set.
    if (const KFCurveNode* channel =
            current > 0 ? GetShapeCurveNode(node->GetTakeNode(current), index) : nullptr)
        SetValueQuietly(channel->FCurveGet(), percent);
    if (KFCurve* curve = GetShapeChannel(node->GetDefaultTakeNode(), index))
        curve->SetValue(static_cast<float>(percent));
}

double KOzaGeometry::GetDefaultShape(int index) {
    const KFCurve* curve = GetNode() ? GetShapeChannel(GetNode()->GetDefaultTakeNode(), index) : nullptr;
    return curve ? curve->GetValue() : 0.0;
}

KFCurve* KOzaTakeNode::GetShapeChannel(KOzaGeometry* geometry, int index) {
    return Checked(geometry ? geometry->GetShapeChannel(this, index) : nullptr);
}

// The names in older files.

KString KOzaGeometry::CreateShapeChannelName(int index) {
    return index < 0 ? KString() : GetNumberedName(index) + kChannelSuffix;
}

KString KOzaGeometry::CreateShapeChannelName(const KString& name) {
    const KString trimmed = name.UnPad(KString::ePadTrailing);
    const auto suffixLength = static_cast<int>(std::strlen(kChannelSuffix));
    // The length is tested first, as the comparison starts 8 characters before the end. "Smile"
    // becomes "Smile (Shape)", which itself stays as it is, while "(Shape)" with only 7 characters
    // becomes "(Shape) (Shape)".
    const bool hasSuffix =
        trimmed.GetLen() >= suffixLength &&
        std::strcmp(trimmed.ToChars() + trimmed.GetLen() - suffixLength, kChannelSuffix) == 0;
    return hasSuffix ? trimmed : trimmed + kChannelSuffix;
}

void KOzaGeometry::CleanShapeChannels(KOzaTakeNode* takeNode) {
    bool hasMoved = false;
    // The |= does not stop at the first success, so all shapes get their turn and the default take
    // is bound just once, after the last.
    for (int i = 0; takeNode && GetNode() && i < GetShapeCount(); ++i)
        hasMoved |= MoveShapeChannel(*takeNode, i);
    if (hasMoved && takeNode->IsDefaultTake())
        GetNode()->BindDefaultTake();
}

void KOzaGeometry::CleanShapeChannel(KOzaTakeNode* takeNode, int index) {
    if (takeNode && MoveShapeChannel(*takeNode, index) && takeNode->IsDefaultTake() && GetNode())
        GetNode()->BindDefaultTake();
}

/// Brings the curve of a channel that is named in the old way into the shape's own channel.
bool KOzaGeometry::MoveShapeChannel(KOzaTakeNode& takeNode, int index) {
    if (GetAttributeType() == eMesh || !mShapeNames.ValidateIndex(index))
        return false;
    KFCurveNode* root = takeNode.GetKFCurveNode();
    // For a shape "Smile" at index 2, "Smile (Shape)" is looked for first, then "Shape 03
    // (Shape)".
    int old = root->Find(CreateShapeChannelName(mShapeNames[index]->Name));
    if (old < 0)
        old = root->Find(CreateShapeChannelName(index));
    KFCurveNode* source = root->Get(old);
    KFCurveNode* channel = GetShapeCurveNode(&takeNode, index);
    // The shape's own channel may bear the old name itself, and deleting it as the source would
    // lose the curve. Without an own channel to copy into, the old one stays.
    if (!source || !channel || channel == source)
        return false;
    channel->CopyFrom(source, true);
    root->Delete(source);
    return true;
}

void KOzaGeometry::ConvertShapeNamesToV5Format(KOzaTakeNode* takeNode) {
    if (GetNode())
        ConvertShapeNames(takeNode, 0, GetShapeCount());
}

void KOzaGeometry::ConvertShapeNamesToV5Format(KOzaTakeNode* takeNode, int index) {
    if (mShapeNames.ValidateIndex(index))
        ConvertShapeNames(takeNode, index, index + 1);
}

/// Readers cut the ending off, with the blanks before it. What would lead them elsewhere is stored under its
/// own name.
static KString GetStoredChannelName(const KFCurveNode& root, const KString& channelName) {
    // "Smile" becomes "Smile (Shape)" if the root has no such channel yet. "Smile (Shape)" comes
    // back unchanged, which is not the name plus the ending, so it is stored as it is; so is
    // "Smile" with a blank behind it, which comes back trimmed.
    const KString name = KOzaGeometry::CreateShapeChannelName(channelName);
    return name == channelName + kChannelSuffix && root.Find(name) < 0 ? name : channelName;
}

void KOzaGeometry::ConvertShapeNames(KOzaTakeNode* takeNode, int first, int end) {
    KArrayTemplate<const char*> channels;
    KArrayTemplate<const char*> newChannels;
    const bool isMesh = GetAttributeType() == eMesh;
    for (int i = first; takeNode && i < end; ++i) {
        // The first take tells the names, and the others use them.
        ShapeNames& names = *mShapeNames[i];
        // An empty StoredChannel marks a shape that is not converted yet. On the second take Name
        // may already be "Shape 01", and saving it again would lose the former name.
        if (names.StoredChannel.IsEmpty()) {
            names.FormerName = names.Name;
            names.FormerChannel = names.Channel;
            names.StoredChannel = isMesh ? GetStoredChannelName(*takeNode->GetKFCurveNode(), names.Channel)
                                         : CreateShapeChannelName(i);
        }
        if (!isMesh)
            names.Name = names.Channel = GetNumberedName(i);
        // Channel may just have been overwritten, so the old name comes from FormerChannel. The
        // lists hold pointers to these strings, which must not change before RenameChannels is
        // done.
        channels.Add(names.FormerChannel);
        newChannels.Add(names.StoredChannel);
    }
    if (takeNode)
        RenameChannels(*takeNode->GetKFCurveNode(), channels, newChannels);
}

void KOzaGeometry::RevertShapeNamesToV6Format(KOzaTakeNode* takeNode) {
    if (GetNode())
        RevertShapeNames(takeNode, 0, GetShapeCount());
}

void KOzaGeometry::RevertShapeNamesToV6Format(KOzaTakeNode* takeNode, int index) {
    if (mShapeNames.ValidateIndex(index))
        RevertShapeNames(takeNode, index, index + 1);
}

void KOzaGeometry::RevertShapeNames(KOzaTakeNode* takeNode, int first, int end) {
    KArrayTemplate<const char*> channels;
    KArrayTemplate<const char*> newChannels;
    for (int i = first; takeNode && i < end; ++i) {
        ShapeNames& names = *mShapeNames[i];
        if (names.StoredChannel.IsEmpty())
            continue;
        // StoredChannel is kept, because other takes still need it to find their channels; setting
        // the names again for each take changes nothing.
        names.Name = names.FormerName;
        names.Channel = names.FormerChannel;
        channels.Add(names.StoredChannel);
        newChannels.Add(names.FormerChannel);
    }
    if (takeNode)
        RenameChannels(*takeNode->GetKFCurveNode(), channels, newChannels);
}

// Belongs after the last take is reverted, since RevertShapeNames passes over shapes without a
// StoredChannel. Left out, the next conversion would use the names saved by this one.
void KOzaGeometry::ClearTemporaryShapeNames() {
    for (ShapeNames* names : mShapeNames)
        names->FormerName = names->FormerChannel = names->StoredChannel = KString();
}

// The manager's shapes.

KOzaShape* KOzaSdkManager::AllocateKOzaShape() { return new KOzaShape(*this); }
KOzaShape* KOzaSdkManager::CreateKOzaShape() { return Keep(eShapes, AllocateKOzaShape()); }
bool KOzaSdkManager::DestroyKOzaShape(KOzaShape* shape) { return Destroy(eShapes, shape); }

} // namespace ozaplugins_200602
