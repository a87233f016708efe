/*
 * Keeps the register of a scene: nodes in one ordered list, and materials, textures, clips and
 * generic nodes in four lists that count uses. Entering one of the four makes the register a
 * referrer of the object, and through that link ObjectDestroyed and UseChanged keep the lists
 * right. A texture brings its connected clips with its first use and gives them back with its
 * last. Name indexes are built at the first search and then follow each change of their list.
 * RemoveNode, TakeUseBack and ObjectDestroyed raise the departure count, by which a
 * KOzaEntityWatch notices that something has left.
 */
#include "ozafilesdk/nodes/kozaentity.h"

#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// The position is the number in EError: 10 gives "Video name clash." The table goes on to 17 so
// that eConstraintNotFound still has an entry; a new error needs its text at its own number.
constexpr const char* kMessages[] = {
    "Node is null.",
    "Node is already owned by the entity.",
    "Node does not belong to the entity.",
    "Parameter is out of range.",
    "Material still in use.",
    "Material not found.",
    "Texture still in use.",
    "Texture not found.",
    "Video still in use.",
    "Video not found.",
    "Video name clash.",
    "",
    "",
    "",
    "",
    "",
    "",
    "",
};

} // namespace

// Life.

KOzaEntity::KOzaEntity(KOzaSdkManager& manager)
    : mMaterials(*this, eMaterialInUse, eMaterialNotFound), mTextures(*this, eTextureInUse, eTextureNotFound),
      mVideos(*this, eVideoInUse, eVideoNotFound),
      mGenericNodes(*this, eGenericNodeInUse, eGenericNodeNotFound), mObjects(new KObjectList),
      mError(kMessages, std::size(kMessages)) {
    if (KOzaNode* root = manager.CreateKOzaNode("RootNode"))
        root->SetEntity(this, true);
}

// Clips and generic nodes, which Clear leaves alone, are released afterwards by the destructors of
// their lists.
KOzaEntity::~KOzaEntity() {
    Clear();
    // Whoever belongs to the register is told while it still exists.
    TellReferrers();
    delete mObjects;
    delete mNodeNames;
}

void KOzaEntity::Clear() {
    // RemoveNode only takes the node out of the register, so the node's own pointer and that of
    // its attribute are reset here. Each round removes the last node, which ends the loop.
    while (KOzaNode* node = mNodes.GetLast()) {
        RemoveNode(node);
        node->mEntity = nullptr;
        if (node->GetNodeAttribute())
            node->GetNodeAttribute()->SetEntity(nullptr);
    }
    mMaterials.Clear();
    mTextures.Clear();
    mObjects->ClearChildren();
}

void KOzaEntity::ObjectDestroyed(KOzaManaged& object) {
    auto* gone = static_cast<KOzaObject*>(&object);
    // This has to be asked before Forget, which drops the count that it reads.
    if (mTextures.GetUseCount(gone) > 0)
        CountClips(*gone, false);
    // The object may be in none of these lists; Forget then does nothing.
    for (KOzaReferenceList* list : {&mMaterials, &mTextures, &mVideos, &mGenericNodes})
        list->Forget(gone);
    ++mDepartureCount;
}

void KOzaEntity::UseChanged(KOzaManaged& object, KOzaManaged& used, bool isUsed) {
    // A texture outside the register does not count its clips. Should it come in later, CountClips
    // finds the clips that are connected by then.
    if (mTextures.GetUseCount(static_cast<KOzaObject*>(&object)) == 0)
        return;
    auto& clip = static_cast<KOzaObject&>(used);
    if (isUsed)
        AddUse(clip);
    else
        RemoveUse(clip);
}

// Nodes.

bool KOzaEntity::AddNode(KOzaNode* node) {
    if (!node || !mNodes.Add(node)) {
        mError.SetLastErrorID(node ? eNodeAlreadyOwned : eNodeIsNull);
        return false;
    }
    // Without an index there is nothing to update: GetNodeNames builds it from mNodes, which holds
    // this node by now.
    if (mNodeNames)
        mNodeNames->Add(*node);
    return true;
}

bool KOzaEntity::RemoveNode(KOzaNode* node) {
    if (!node || !mNodes.Remove(node)) {
        mError.SetLastErrorID(node ? eNodeNotOwned : eNodeIsNull);
        return false;
    }
    ++mDepartureCount;
    if (mNodeNames)
        mNodeNames->Remove(*node);
    // Otherwise GetRootNode and the recursive FillNodeArray would still start from a node that has
    // left.
    if (node == mRoot)
        mRoot = nullptr;
    return true;
}

KOzaNode* KOzaEntity::GetNode(int index) {
    KOzaNode* node = mNodes.GetAt(index);
    if (!node)
        mError.SetLastErrorID(eOutOfRange);
    return node;
}

void KOzaEntity::FillNodeArray(KArrayTemplate<KOzaNode*>& nodes, KOzaNodeAttribute::EAttributeType type,
                               bool recursive) {
    nodes.Clear();
    const auto add = [&](KOzaNode* node) {
        if (node->GetNodeAttribute() && node->GetNodeAttribute()->GetAttributeType() == type)
            nodes.Add(node);
    };
    // The walk sees what hangs below the root. The plain loop takes the registered nodes without
    // looking at the hierarchy.
    if (recursive) {
        for (KOzaNodeWalk walk(mRoot); KOzaNode* node = walk.NextNode();)
            add(node);
    } else {
        for (KOzaNode* node : mNodes)
            add(node);
    }
}

// The references of one kind.

KOzaEntity::KOzaObjectReference*
KOzaEntity::KOzaReferenceList::FindReference(const KOzaObject* object) const {
    return mByObject ? mByObject->Find(object) : nullptr;
}

KOzaObject* KOzaEntity::KOzaReferenceList::GetAt(int index) const {
    const KOzaObjectReference* reference = mReferences.GetAt(index);
    return reference ? reference->Object : nullptr;
}

int KOzaEntity::KOzaReferenceList::GetIndex(const KOzaObject* object) const {
    return mReferences.GetIndex(FindReference(object));
}

int KOzaEntity::KOzaReferenceList::GetUseCount(const KOzaObject* object) const {
    const KOzaObjectReference* reference = FindReference(object);
    return reference ? reference->UseCount : 0;
}

const KOzaNameIndex& KOzaEntity::KOzaReferenceList::GetNames() {
    if (!mByName) {
        mByName = new KOzaNameIndex;
        for (const KOzaObjectReference* reference : mReferences)
            mByName->Add(*reference->Object);
    }
    return *mByName;
}

// False covers both an object that was there already and one that could not be entered. CountUse
// relies on true meaning new, since it then counts the clips of a texture.
bool KOzaEntity::KOzaReferenceList::Add(KOzaObject* object) {
    if (KOzaObjectReference* reference = FindReference(object)) {
        ++reference->UseCount;
        return false;
    }
    if (!mByObject)
        mByObject = new KAddressMap<KOzaObject, KOzaObjectReference*>;
    auto* reference = new KOzaObjectReference{object, 1, {}};
    if (!reference || !mByObject || !mByObject->Set(object, reference)) {
        delete reference;
        return false;
    }
    // The map knows the reference from here on, so a failure is undone through Forget, which takes
    // it out of the map and deletes it.
    if (!mReferences.Add(reference) || !object->AddReferrer(&mOwner)) {
        Forget(object);
        return false;
    }
    if (mByName)
        mByName->Add(*object);
    return true;
}

// The use is taken off even when the answer is an error. With two uses the first call leaves one
// and returns mInUse; the second reaches 0, lets the object go and returns -1.
int KOzaEntity::KOzaReferenceList::Remove(KOzaObject* object) {
    KOzaObjectReference* reference = FindReference(object);
    if (!reference)
        return mNotFound;
    if (--reference->UseCount > 0)
        return mInUse;
    Forget(object);
    object->RemoveReferrer(&mOwner);
    return -1;
}

// Drops the object whatever its use count is. The referrer link is not touched: Remove and Clear
// cut it themselves, and a destroyed object needs no cutting.
void KOzaEntity::KOzaReferenceList::Forget(KOzaObject* object) {
    KOzaObjectReference* reference = FindReference(object);
    if (!reference)
        return;
    if (mByName)
        mByName->Remove(*object);
    mByObject->Remove(object);
    mReferences.Remove(reference);
    delete reference;
}

void KOzaEntity::KOzaReferenceList::Clear() {
    while (const KOzaObjectReference* reference = mReferences.GetLast()) {
        // Read before Forget, which deletes the reference.
        KOzaObject* object = reference->Object;
        Forget(object);
        object->RemoveReferrer(&mOwner);
    }
    delete mByObject;
    delete mByName;
    // With null pointers the list can be filled again, and the destructor can call Clear a second
    // time.
    mByObject = nullptr;
    mByName = nullptr;
}

// Media and generic nodes.

bool KOzaEntity::Add(KOzaReferenceList& list, KOzaObject* object) {
    if (!object)
        return false;
    const KOzaObject* namesake = &list == &mVideos ? list.Find(object->GetName()) : nullptr;
    // Only clips have a namesake here. A clip that is already registered passes and gains a use; a
    // new one whose name is taken is refused, whereas AddUse would rename it.
    if (namesake && namesake != object && list.GetUseCount(object) == 0) {
        mError.SetLastErrorID(eVideoNameClash);
        return false;
    }
    CountUse(list, *object);
    return true;
}

bool KOzaEntity::Remove(KOzaReferenceList& list, KOzaObject* object) {
    const int error = TakeUseBack(list, object);
    if (error >= 0)
        mError.SetLastErrorID(error);
    return error < 0;
}

KOzaObject* KOzaEntity::GetAt(const KOzaReferenceList& list, int index) {
    KOzaObject* object = list.GetAt(index);
    if (!object)
        mError.SetLastErrorID(eOutOfRange);
    return object;
}

KOzaObject* KOzaEntity::Find(KOzaReferenceList& list, const char* name) {
    KOzaObject* object = list.Find(name);
    // A generic node that is not found leaves the last error as it was.
    if (!object && &list != &mGenericNodes)
        mError.SetLastErrorID(list.GetNotFoundError());
    return object;
}

int KOzaEntity::GetMaterialIndex(const char* name) { return mMaterials.GetIndex(Find(mMaterials, name)); }

KOzaEntity::KOzaReferenceList* KOzaEntity::GetListOf(const KOzaObject& object) {
    switch (object.GetNameSpace()) {
    case KOzaObject::eMaterialNameSpace:
        return &mMaterials;
    case KOzaObject::eTextureNameSpace:
        return &mTextures;
    case KOzaObject::eVideoNameSpace:
        return &mVideos;
    default:
        return nullptr;
    }
}

void KOzaEntity::AddUse(KOzaObject& object) {
    if (KOzaReferenceList* list = GetListOf(object))
        CountUse(*list, object);
}

void KOzaEntity::RemoveUse(KOzaObject& object) {
    if (KOzaReferenceList* list = GetListOf(object))
        TakeUseBack(*list, &object);
}

int KOzaEntity::GetUseCount(const KOzaObject& object) const {
    int count = 0;
    // A list that does not hold the object adds 0, so its kind need not be asked.
    for (const KOzaReferenceList* list : {&mMaterials, &mTextures, &mVideos, &mGenericNodes})
        count += list->GetUseCount(&object);
    return count;
}

void KOzaEntity::CountConnection(KOzaObject& object, KPlug* user, bool isConnected) {
    KOzaObject* owner = GetKOzaObjectOf(user);
    if (auto* node = GetKOzaObjectOf<KOzaNode>(user)) {
        if (KOzaEntity* entity = node->GetEntity())
            isConnected ? entity->AddUse(object) : entity->RemoveUse(object);
    } else if (owner && owner->GetNameSpace() == KOzaObject::eTextureNameSpace &&
               object.GetNameSpace() == KOzaObject::eVideoNameSpace) {
        // The texture passes this to its referrers. In each register among them UseChanged then
        // counts the clip, provided that the texture is in use there.
        owner->TellReferrersOfUse(object, isConnected);
    }
}

void KOzaEntity::CountUse(KOzaReferenceList& list, KOzaObject& object) {
    // Only a clip that is not yet counted is renamed, as a registered one would find itself under
    // its own name. The new name comes before list.Add, so that the clip enters the index under
    // it.
    if (&list == &mVideos && list.GetUseCount(&object) == 0 && list.Find(object.GetName()))
        GiveFreeName(object);
    // Only the first use of a texture counts its clips: a texture used by three materials' nodes
    // three times still gives each connected clip one use.
    if (list.Add(&object) && &list == &mTextures)
        CountClips(object, true);
}

int KOzaEntity::TakeUseBack(KOzaReferenceList& list, KOzaObject* object) {
    const int error = list.Remove(object);
    if (error >= 0)
        return error;
    // Reached only when the last use is gone. While uses remain, nothing has left and watches stay
    // complete.
    ++mDepartureCount;
    if (&list == &mTextures)
        CountClips(*object, false);
    return error;
}

/// The clips that are connected to a texture which has come, or gone.
void KOzaEntity::CountClips(KOzaObject& texture, bool isUsed) {
    KOzaPropertyHandler* handler = texture.GetPropertyHandler();
    for (int i = 0; handler && i < handler->GetSrcCount(); ++i) {
        KOzaObject* clip = GetKOzaObjectOf(handler->GetSrc(i));
        if (!clip || clip->GetNameSpace() != KOzaObject::eVideoNameSpace)
            continue;
        // A clip that comes in may be renamed by CountUse. One that goes is taken from the list
        // directly: an answer that it is still in use is no error here, and both callers raise the
        // departure count for the texture anyway.
        if (isUsed)
            CountUse(mVideos, *clip);
        else
            mVideos.Remove(clip);
    }
}

// Deformers and constraints.

bool KOzaEntity::Connect(KOzaObject* object) {
    // False for null and for an object that is connected already, so that none is listed twice.
    return object && !mObjects->IsConnectedSrc(object->GetPropertyHandler()) &&
           mObjects->ConnectSrc(object->GetPropertyHandler());
}

bool KOzaEntity::Disconnect(KOzaObject* object, int error) {
    // Null counts as done and sets no error.
    if (!object || mObjects->DisconnectSrc(object->GetPropertyHandler()))
        return true;
    mError.SetLastErrorID(error);
    return false;
}

KOzaObject* KOzaEntity::GetConnected(int index, int classId) {
    // The index counts within the class only. With a deformer, a constraint and another deformer
    // in the list, index 1 among the deformers is the third entry.
    return index >= 0 && index < GetConnectedCount(classId)
               ? GetKOzaObjectOf(mObjects->GetSrc(index, classId))
               : nullptr;
}

KOzaObject* KOzaEntity::FindConnected(const char* name, int classId) {
    for (int i = 0; name && i < mObjects->GetSrcCount(); ++i) {
        // The class is checked before the object is fetched, so a constraint does not answer to
        // the name of a deformer. Case counts, and the first match wins.
        KOzaObject* object =
            mObjects->GetSrc(i)->Is(classId) ? GetKOzaObjectOf(mObjects->GetSrc(i)) : nullptr;
        if (object && std::strcmp(object->GetName(), name) == 0)
            return object;
    }
    return nullptr;
}

// Names.

const KOzaNameIndex& KOzaEntity::GetNodeNames() {
    if (!mNodeNames) {
        mNodeNames = new KOzaNameIndex;
        for (KOzaNode* node : mNodes)
            mNodeNames->Add(*node);
    }
    return *mNodeNames;
}

bool KOzaEntity::ValidateNewName(KOzaObject& object, const char* name) {
    const auto isTaken = [&](const KOzaNameIndex& names) {
        const KOzaObject* found = names.Find(name);
        // The object may hold the name itself, which does not make it taken. Only a second entry
        // under the name does: of two nodes called "Arm", either one finds the other and gets true
        // here.
        return found && (found != &object || names.Find(name, 1));
    };
    const KOzaObject::ENameSpace kind = object.GetNameSpace();
    // A generic node is checked against nodes, textures, materials and its own kind, but not
    // against clips. The other kinds are checked against their own list and the generic nodes.
    const bool isGeneric = kind == KOzaObject::eGenericNameSpace;
    if ((isGeneric || kind == KOzaObject::eNodeNameSpace) && isTaken(GetNodeNames()))
        return false;
    if ((isGeneric || kind == KOzaObject::eTextureNameSpace) && isTaken(mTextures.GetNames()))
        return false;
    if ((isGeneric || kind == KOzaObject::eMaterialNameSpace) && isTaken(mMaterials.GetNames()))
        return false;
    if (kind == KOzaObject::eVideoNameSpace && isTaken(mVideos.GetNames()))
        return false;
    return !isTaken(mGenericNodes.GetNames());
}

} // namespace ozaplugins_200602
