/*
 * Builds deformers, each a pair of the deformer object and a handler whose class says whether it
 * is a skin or a cluster. The type name settles the kind once, in the constructor, and the handler
 * is created to match. An entity counts and finds its deformers by the class of that handler.
 * SetEntity keeps the deformer's pointer and the entity's register in step, and ObjectDestroyed
 * clears the pointer when the entity goes first.
 */
#include "ozafilesdk/geometry/kozadeformer.h"

#include "kobject/kpropertytable.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaDeformerProperties, KOzaAnimatedHandler)
K_DEFINE_CLASS(KOzaSkinDeformerProperties, KOzaDeformerProperties)
K_DEFINE_CLASS(KOzaClusterDeformerProperties, KOzaDeformerProperties)

namespace {

constexpr KPropertyRow kClusterRows[] = {
    K_OBJECT_LIST_PROPERTY(KOzaClusterDeformerProperties, SrcModel, 1)
        .OfClass(KOzaNodeProperties::ClassId)
        .WithFlags(kPropertyFlagObjectList),
    K_OBJECT_LIST_PROPERTY(KOzaClusterDeformerProperties, SrcModelReference, 1)
        .OfClass(KOzaNodeProperties::ClassId)
        .WithFlags(kPropertyFlagObjectList),
};

constexpr const char* kMessages[] = {"Error"};

// "cluster" and "CLUSTER" give a cluster; "Skin", an empty name or a misspelt one gives a skin, so
// no name fails.
EOzaDeformerType GetDeformerTypeFromName(const char* name) {
    return KString(name).CompareNoCase("Cluster") == 0 ? eDeformerCluster : eDeformerSkin;
}

// Runs among the constructor's initializers, when the deformer is not complete yet. The type can
// be read there because mDeformerType is declared ahead of mProperties; swapping the two members
// would pass an unset value.
KOzaDeformerProperties* CreateHandler(KOzaDeformer& deformer, EOzaDeformerType type) {
    if (type == eDeformerCluster)
        return new KOzaClusterDeformerProperties(deformer);
    return new KOzaSkinDeformerProperties(deformer);
}

} // namespace

// The handlers.

KOzaDeformerProperties::KOzaDeformerProperties(KOzaDeformer& deformer) : KOzaAnimatedHandler(deformer) {}

KOzaDeformer* KOzaDeformerProperties::GetKOzaDeformer() {
    // The cast holds because the constructor takes nothing but a KOzaDeformer.
    return static_cast<KOzaDeformer*>(GetKOzaObject());
}

KOzaClusterDeformerProperties::KOzaClusterDeformerProperties(KOzaDeformer& deformer)
    : KOzaDeformerProperties(deformer) {
    DeclareProperties(*this, kClusterRows);
}

// The deformer.

KOzaDeformer::KOzaDeformer(KOzaSdkManager& manager, const char* name, const char* type)
    : KOzaTakeNodeContainer(manager, name, &mError), mDeformerType(GetDeformerTypeFromName(type)),
      mProperties(CreateHandler(*this, mDeformerType)), mError(kMessages, std::size(kMessages)) {
    mProperties->SetObjectName(name);
    Init();
    PublishProperties();
}

KOzaDeformer::~KOzaDeformer() {
    // Otherwise the entity would keep a pointer to a deformer that is gone among its referrers.
    if (mEntity)
        mEntity->RemoveReferrer(this);
    mProperties->Destroy();
}

KOzaDeformer& KOzaDeformer::operator=(const KOzaLink& link) {
    if (mDeformerType != eDeformerCluster)
        return *this;
    mLinkMode = link.GetLinkMode();
    mUserDataID = link.GetUserDataID();
    mUserData = link.GetUserData();

    const int count = link.GetControlPointIndicesCount();
    // Emptied first, so that a second assignment replaces the points instead of adding to them.
    // Both arrays grow together: the weight at position i belongs to the control point index at
    // position i.
    mControlPointIndices.Clear();
    mControlPointWeights.Clear();
    for (int i = 0; i < count; ++i) {
        mControlPointIndices.Add(link.GetControlPointIndices()[i]);
        mControlPointWeights.Add(link.GetControlPointWeights()[i]);
    }

    link.GetTransformMatrix(mTransform);
    link.GetTransformLinkMatrix(mTransformLink);
    link.GetTransformAssociateModelMatrix(mTransformAssociateModel);
    link.GetTransformParentMatrix(mTransformParent);
    mIsTransformParentSet = link.IsTransformParentSet();
    return *this;
}

bool KOzaDeformer::SetEntity(KOzaEntity* entity) {
    if (entity == mEntity)
        return true;
    // The new entity is entered before the old one is left. If it refuses, the deformer is still
    // registered where it was and mEntity is unchanged.
    if (entity && !entity->AddReferrer(this))
        return false;
    if (mEntity) {
        mEntity->RemoveReferrer(this);
        mEntity->RemoveDeformer(this);
    }
    mEntity = entity;
    if (mEntity) {
        mEntity->AddDeformer(this);
    }
    return true;
}

// Nothing is unregistered here, as the entity itself is ending. With the pointer cleared, neither
// the destructor nor a later SetEntity calls into it.
void KOzaDeformer::ObjectDestroyed(KOzaManaged&) { mEntity = nullptr; }

KStringList KOzaDeformer::GetTypeFlags() {
    KStringList flags;
    flags.Add("Deformer");
    return flags;
}

void KOzaDeformer::AddChannels(KOzaTakeNode* takeNode) {
    for (int i = 0; i < mProperties->GetPropertyCount(); ++i) {
        KProperty* property = mProperties->GetProperty(i);
        if (property->IsAnimatable())
            CreateChannelsForProperty(property, takeNode);
    }
}

// The manager's deformers.

KOzaDeformer* KOzaSdkManager::AllocateKOzaDeformer(const char* name, const char* typeName) {
    // Without a name or a type name there is no deformer, and callers have to expect null.
    return name && typeName ? new KOzaDeformer(*this, name, typeName) : nullptr;
}

KOzaDeformer* KOzaSdkManager::CreateKOzaDeformer(const char* name, const char* typeName) {
    // Uses the same test as the constructor, so that prefix and kind agree: "cluster" gives
    // "SubDeformer::", while "Skin" gives "Deformer::".
    const bool isCluster = typeName && GetDeformerTypeFromName(typeName) == eDeformerCluster;
    KOzaDeformer* deformer =
        AllocateKOzaDeformer(PrefixName(isCluster ? "SubDeformer::" : "Deformer::", name), typeName);
    if (deformer)
        AdoptConnected(*deformer);
    return deformer;
}

bool KOzaSdkManager::DestroyKOzaDeformer(KOzaDeformer* deformer) { return DestroyConnected(deformer); }

// The deformers of a scene.

namespace {

/// -1 for what is no type.
int GetDeformerClassId(EOzaDeformerType type) {
    // eDeformerAny stands for the base class of both handlers. A number outside the enumeration
    // falls through to -1, which the callers turn into a count of 0 or a null deformer.
    switch (type) {
    case eDeformerAny:
        return KOzaDeformerProperties::ClassId;
    case eDeformerSkin:
        return KOzaSkinDeformerProperties::ClassId;
    case eDeformerCluster:
        return KOzaClusterDeformerProperties::ClassId;
    }
    return -1;
}

} // namespace

bool KOzaEntity::AddDeformer(KOzaDeformer* deformer) { return Connect(deformer); }
bool KOzaEntity::RemoveDeformer(KOzaDeformer* deformer) { return Disconnect(deformer, eDeformerNotFound); }

int KOzaEntity::GetDeformerCount(EOzaDeformerType type) {
    const int classId = GetDeformerClassId(type);
    return classId >= 0 ? GetConnectedCount(classId) : 0;
}

KOzaDeformer* KOzaEntity::GetDeformer(int index, EOzaDeformerType type) {
    const int classId = GetDeformerClassId(type);
    return classId >= 0 ? static_cast<KOzaDeformer*>(GetConnected(index, classId)) : nullptr;
}

KOzaDeformer* KOzaEntity::GetDeformer(const char* name) {
    return static_cast<KOzaDeformer*>(FindConnected(name, KOzaDeformer::GetClassID()));
}

} // namespace ozaplugins_200602
