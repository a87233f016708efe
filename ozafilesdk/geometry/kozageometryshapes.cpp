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

/// Some files have apostrophes for quotes.
bool IsSameInFiles(const char* name, const char* other, bool caseSensitive) {
    const auto getStored = [caseSensitive](char c) {
        return caseSensitive ? KOza::GetASCIICharacter(c) : kToLower(KOza::GetASCIICharacter(c));
    };
    while (*name && getStored(*name) == getStored(*other)) {
        ++name;
        ++other;
    }
    return getStored(*name) == getStored(*other);
}

KString GetNumberedName(int index) {
    char name[32];
    std::snprintf(name, sizeof(name), "Shape %02u", static_cast<unsigned>(index) + 1);
    return name;
}

/// Gives children of the root other names and the last places. Their curves, and who listens to them, stay.
void RenameChannels(KFCurveNode& root, const KArrayTemplate<const char*>& names,
                    const KArrayTemplate<const char*>& newNames) {
    // All are found before the first is renamed, since the root then has to learn its names again.
    KArrayTemplate<KFCurveNode*> channels;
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

KOzaShape* KOzaGeometry::GetShape(int index) {
    if (!mShapes.ValidateIndex(index))
        mError.SetLastErrorID(eOutOfRange);
    return mShapes[index];
}

const char* KOzaGeometry::GetShapeName(int index) {
    if (!mShapes.ValidateIndex(index)) {
        mError.SetLastErrorID(eOutOfRange);
        return nullptr;
    }
    return mShapeNames[index]->ToChars();
}

int KOzaGeometry::AddShape(KOzaShape* shape, const char* name) {
    const auto isCalledThat = [name](const KString* other) { return IsSameInFiles(*other, name, true); };
    const int error = !shape                                                              ? eIsNull
                      : mShapes.Find(shape) >= 0                                          ? eShapeAlreadyAdded
                      : !name || !*name                                                   ? eShapeNameInvalid
                      : std::any_of(mShapeNames.begin(), mShapeNames.end(), isCalledThat) ? eShapeNameUsed
                                                                                          : -1;
    if (error >= 0) {
        mError.SetLastErrorID(error);
        return -1;
    }

    auto* ownName = new KString(name);
    const int index = ownName && shape->AddReferrer(this) ? mShapes.Add(shape) : -1;
    if (index < 0 || mShapeNames.Add(ownName) < 0) {
        shape->RemoveReferrer(this);
        mShapes.SetCount(mShapeNames.GetCount());
        delete ownName;
        return -1;
    }
    for (int i = 0; GetNode() && i < GetNode()->GetTakeNodeCount(); ++i)
        AddShapeChannel(GetNode()->GetTakeNode(i), index);
    shape->SetEntity(GetEntity());
    return index;
}

KArrayTemplate<KOzaShape*> KOzaGeometry::ForgetShapes() {
    KArrayTemplate<KOzaShape*> shapes(mShapes);
    mShapes.Clear();
    DeleteAndClear(mShapeNames);
    for (KOzaShape* shape : shapes)
        shape->RemoveReferrer(this);
    return shapes;
}

void KOzaGeometry::ClearShape() {
    for (int i = 0; GetNode() && i < GetNode()->GetTakeNodeCount(); ++i)
        RemoveChannels(GetNode()->GetTakeNode(i));
    for (KOzaShape* shape : ForgetShapes())
        shape->UnsetEntity();
}

void KOzaGeometry::CopyShapes(const KOzaGeometry* source) {
    if (!source || source == this)
        return;
    const KArrayTemplate<KOzaShape*> old(mShapes);
    ClearShape();
    for (KOzaShape* shape : old)
        GetSdkManager().DestroyKOzaShape(shape);

    for (int i = 0; i < source->GetShapeCount(); ++i) {
        KOzaShape* copy = GetSdkManager().CreateKOzaShape();
        if (AddShape(copy, *source->mShapeNames[i]) >= 0)
            *copy = *source->mShapes[i];
    }
}

// Channels.

/// The property of a shape, which has the name of the shape or, where that is taken, another one. Before
/// there is one, whatever else of the node has the name.
KProperty* KOzaGeometry::FindProperty(const char* shapeName) const {
    if (!GetNode())
        return nullptr;
    KOzaPropertyHandler& handler = *GetNode()->GetPropertyHandler();
    const KString name = KOza::GetASCIIText(shapeName);
    KProperty* named = handler.FindPropertyByName(name);
    if (named && IsOfShapeType(*named))
        return named;
    KProperty* other = handler.FindPropertyByName(GetPropertyNameWithCase(name));
    return other && IsOfShapeType(*other) ? other : named;
}

void KOzaGeometry::CreateShapeChannelProperties(const KString& name) {
    const KProperty* existing = FindProperty(name);
    if (!GetNode() || name.IsEmpty() ||
        (existing && (IsOfShapeType(*existing) || existing->IsUserProperty())))
        return;
    const bool isChannelTaken = existing ? existing->IsAnimatable() : HasEarlierShapeInOtherCase(name);
    KString propertyName = KOza::GetASCIIText(name);
    if (existing || isChannelTaken)
        propertyName = GetPropertyNameWithCase(propertyName);
    KDataType* type = KDataTypeShape::DataType;
    KProperty* property = GetNode()->GetPropertyHandler()->CreatePropertyFromType(
        propertyName, DataTypeToPropertyType(type), type, true);
    if (!property)
        return;
    // Wherever it can, the channel has the name of the shape.
    if (!isChannelTaken && propertyName != name)
        property->SetPropertyLabel(name);
    property->ModifyPropertyFlag(kPropertyFlagAnimated, true);
    property->SetDouble(0.0);
}

bool KOzaGeometry::HasEarlierShapeInOtherCase(const KString& name) const {
    for (const KString* other : mShapeNames) {
        if (*other == name)
            break;
        if (IsSameInFiles(*other, name, false))
            return true;
    }
    return false;
}

/// A shape's own property leads to its channel. A name that the node had before may stand for something that
/// the node animates itself, which is left alone; else the channel only goes by the name.
KFCurveNode* KOzaGeometry::FindShapeChannel(const KOzaTakeNode& takeNode, const char* name) const {
    const KProperty* property = FindProperty(name);
    if (property && IsOfShapeType(*property))
        return GetNode()->FindPropertyChannel(*property, takeNode);
    if (property && property->IsAnimatable() && !property->IsUserProperty())
        return nullptr;
    const KFCurveNode* root = takeNode.GetKFCurveNode();
    return root->Get(root->Find(name));
}

bool KOzaGeometry::AddShapeChannel(KOzaTakeNode* takeNode, int index) {
    if (!takeNode || !mShapeNames.ValidateIndex(index))
        return false;
    const KString& name = *mShapeNames[index];
    CreateShapeChannelProperties(name);

    KFCurveNode* channel = FindShapeChannel(*takeNode, name);
    KProperty* property = FindProperty(name);
    if (channel) {
        // It was there before the shape, so its curve may not be bound to the new property.
        if (takeNode->IsDefaultTake() && GetNode())
            GetNode()->BindDefaultTake();
    } else if (property && property->IsAnimatable()) {
        if (IsOfShapeType(*property))
            GetNode()->CreateChannelsForProperty(property, takeNode);
        channel = FindShapeChannel(*takeNode, name);
    } else {
        channel = takeNode->GetKFCurveNode()->FindOrCreate(name, true);
    }
    if (channel && channel->FCurveGet())
        channel->FCurveGet()->SetColor(kShapeColors[index % std::size(kShapeColors)]);
    return channel != nullptr;
}

bool KOzaGeometry::RemoveShapeChannel(KOzaTakeNode* takeNode, int index) {
    if (!takeNode || !mShapeNames.ValidateIndex(index))
        return false;
    const char* name = *mShapeNames[index];
    const KProperty* property = FindProperty(name);
    const bool isShared = property && property->IsAnimatable() && !IsOfShapeType(*property);
    KFCurveNode* channel = isShared ? nullptr : FindShapeChannel(*takeNode, name);
    if (!channel)
        return false;
    takeNode->GetKFCurveNode()->Delete(channel);
    return true;
}

void KOzaGeometry::AddChannels(KOzaTakeNode* takeNode) {
    for (int i = 0; i < GetShapeCount(); ++i)
        AddShapeChannel(takeNode, i);
}

void KOzaGeometry::RemoveChannels(KOzaTakeNode* takeNode) {
    for (int i = 0; i < GetShapeCount(); ++i)
        RemoveShapeChannel(takeNode, i);
}

KFCurveNode* KOzaGeometry::GetShapeCurveNode(const KOzaTakeNode* takeNode, int index) {
    if (!mShapeNames.ValidateIndex(index) || !takeNode) {
        mError.SetLastErrorID(takeNode ? eOutOfRange : eIsNull);
        return nullptr;
    }
    return FindShapeChannel(*takeNode, *mShapeNames[index]);
}

KFCurve* KOzaGeometry::GetShapeChannel(const KOzaTakeNode* takeNode, int index) {
    const KFCurveNode* channel = GetShapeCurveNode(takeNode, index);
    KFCurve* curve = channel ? channel->FCurveGet() : nullptr;
    if (!curve)
        mError.SetLastErrorID(eNoShapeCurve);
    return curve;
}

void KOzaGeometry::SetDefaultShape(int index, double percent) {
    if (!GetNode())
        return;
    if (KFCurve* curve = GetShapeChannel(GetNode()->GetDefaultTakeNode(), index))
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
    const bool hasSuffix =
        trimmed.GetLen() >= suffixLength &&
        std::strcmp(trimmed.ToChars() + trimmed.GetLen() - suffixLength, kChannelSuffix) == 0;
    return hasSuffix ? trimmed : trimmed + kChannelSuffix;
}

void KOzaGeometry::CleanShapeChannels(KOzaTakeNode* takeNode) {
    bool hasMoved = false;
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
    int old = root->Find(CreateShapeChannelName(*mShapeNames[index]));
    if (old < 0)
        old = root->Find(CreateShapeChannelName(index));
    KFCurveNode* source = root->Get(old);
    KFCurveNode* channel = FindShapeChannel(takeNode, *mShapeNames[index]);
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

void KOzaGeometry::ConvertShapeNames(KOzaTakeNode* takeNode, int first, int end) {
    KArrayTemplate<const char*> channels;
    KArrayTemplate<const char*> newChannels;
    for (int i = first; takeNode && i < end; ++i) {
        // The first take tells the names, and the others use them.
        KString& name = *mShapeNames[i];
        int entry = i;
        if (!mTemporaryNames.ValidateIndex(i)) {
            const bool isMesh = GetAttributeType() == eMesh;
            // A shape called "Transform", say, has no channel; the one of that name is the node's.
            KString channel;
            KString newChannel;
            if (const KFCurveNode* found = FindShapeChannel(*takeNode, name)) {
                channel = found->GetName();
                newChannel = isMesh ? CreateShapeChannelName(channel) : CreateShapeChannelName(i);
            }
            entry = mTemporaryNames.Add(
                new TemporaryNames{name, isMesh ? name : GetNumberedName(i), channel, newChannel});
        }
        const TemporaryNames& names = *mTemporaryNames[entry];
        name = names.Converted;
        if (names.Channel.IsEmpty())
            continue;
        channels.Add(names.Channel);
        newChannels.Add(names.ConvertedChannel);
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
    for (int i = first; takeNode && i < end && mTemporaryNames.ValidateIndex(i); ++i) {
        const TemporaryNames& names = *mTemporaryNames[i];
        *mShapeNames[i] = names.Original;
        if (names.Channel.IsEmpty())
            continue;
        channels.Add(names.ConvertedChannel);
        newChannels.Add(names.Channel);
    }
    if (takeNode)
        RenameChannels(*takeNode->GetKFCurveNode(), channels, newChannels);
}

// The manager's shapes.

KOzaShape* KOzaSdkManager::AllocateKOzaShape() { return new KOzaShape(*this); }
KOzaShape* KOzaSdkManager::CreateKOzaShape() { return Keep(eShapes, AllocateKOzaShape()); }
bool KOzaSdkManager::DestroyKOzaShape(KOzaShape* shape) { return Destroy(eShapes, shape); }

} // namespace ozaplugins_200602
