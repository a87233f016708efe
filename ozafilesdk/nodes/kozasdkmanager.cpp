/*
 * Creates the objects of the SDK, finds them and ends them. Some stand in lists by kind: Destroy
 * takes one out of its list and its name index, then Delete tells its referrers and frees it.
 * Others are held as sources of mObjects and end through DestroyConnected or DestroyLastConnected.
 * Ending one object can end more, so the loops ask for the first or last one anew each time, and
 * watches tell what is still there.
 */
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include "kbaselib/kbaselib.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr const char* kMessages[] = {"Object not found"};

/// The live managers of the process: the first starts the base library, the last one stops it.
int gsManagerRefCount = 0;

} // namespace

// Life.

KOzaSdkManager* KOzaSdkManager::CreateKOzaSdkManager() { return new KOzaSdkManager; }

void KOzaSdkManager::DestroyKOzaSdkManager() { delete this; }

KOzaSdkManager::KOzaSdkManager() : mError(kMessages, std::size(kMessages)) {
    if (gsManagerRefCount++ == 0)
        ozaplugins_200602_KBaselib::KBaseLib_Init();
    // Made once the base library runs, and deleted in the destructor before the library may stop.
    mObjects = new ozaplugins_200602_KBaselib::KObjectList;
}

KOzaSdkManager::~KOzaSdkManager() {
    // This comes first, as destroying objects still uses the name indices and mObjects.
    Clear();
    for (KOzaNameIndex* names : mNames)
        delete names;
    delete mPoseIndex;
    delete mObjects;
    if (--gsManagerRefCount == 0)
        ozaplugins_200602_KBaselib::KBaseLib_Terminate();
}

void KOzaSdkManager::Clear() {
    // Scenes take objects along that they have made, so the lists change meanwhile.
    for (int list = 0; list < eListCount; ++list) {
        while (KOzaManaged* object = list == eScenes ? mLists[list].GetFirst() : mLists[list].GetLast())
            Destroy(static_cast<EList>(list), object);
    }
    while (GetLastConnected())
        DestroyLastConnected();
}

void KOzaSdkManager::DestroyCreatedSince(std::uint64_t creationCount) {
    const auto isNew = [creationCount](const KOzaManaged* object) {
        // The loops rely on newer objects standing behind older ones, and stop at the first old
        // one. With a creationCount of 10 and the numbers 9, 11 and 12 at the end, 12 and 11 go
        // and 9 stays.
        return object && object->mCreationNumber > creationCount;
    };
    while (isNew(GetKOzaObjectOf(GetLastConnected())))
        DestroyLastConnected();
    // Objects take others along that they have made, so the lists change meanwhile.
    for (int list = eAttributes; list < eExporters; ++list) {
        while (list != eUserProperties && isNew(mLists[list].GetLast()))
            Destroy(static_cast<EList>(list), mLists[list].GetLast());
    }
}

bool KOzaSdkManager::SetMemoryAllocator(const KOzaMemoryAllocator* allocator) {
    if (!allocator || !allocator->mMalloc || !allocator->mCalloc || !allocator->mRealloc || !allocator->mFree)
        return false;
    SetMallocHandler(allocator->mMalloc);
    SetCallocHandler(allocator->mCalloc);
    SetReallocHandler(allocator->mRealloc);
    SetFreeHandler(allocator->mFree);
    return true;
}

KString KOzaSdkManager::PrefixName(const char* prefix, const char* name) {
    const char* text = kSkipNamePrefix(name);
    // When no text is left of the name, "Name" takes its place: the prefix "Model::" then gives
    // "Model::Name".
    return KString(prefix ? prefix : "") + (*text ? text : "Name");
}

// The lists.

bool KOzaSdkManager::Destroy(EList list, KOzaManaged* object) {
    if (!mLists[list].Remove(object)) {
        mError.SetLastErrorID(0);
        return false;
    }
    // Whoever hears of its end does not find it by its name any more, either.
    if (mNames[list])
        mNames[list]->Remove(*static_cast<KOzaObject*>(object));
    Delete(list, object);
    return true;
}

/// The only place where an object that stood in a list ends.
void KOzaSdkManager::Delete(EList list, KOzaManaged* object) {
    mPropertySources.Remove(object);
    if (list == eAttributes) {
        auto* attribute = static_cast<KOzaNodeAttribute*>(object);
        // The node lets go of the attribute while it still exists, or it would keep a pointer to
        // freed memory.
        if (attribute->GetNode())
            attribute->GetNode()->SetNodeAttribute(nullptr);
    }
    // Referrers hear of the end while the object is still whole, before Destruct cuts its
    // connections.
    object->TellReferrers();
    if (list == eNodes || list == eMaterials || list == eTextures || list == eVideos)
        static_cast<KOzaPlug*>(object)->Destruct();
    delete object;
}

KOzaObject* KOzaSdkManager::FindObject(EList list, const char* name, int index) {
    // The index is built at the first search, from all that the list holds by then, so a list that
    // nobody searches needs none.
    if (!mNames[list]) {
        mNames[list] = new KOzaNameIndex;
        for (KOzaManaged* object : mLists[list])
            mNames[list]->Add(*static_cast<KOzaObject*>(object));
    }
    KOzaObject* found = mNames[list]->Find(name, index);
    if (!found)
        mError.SetLastErrorID(0);
    return found;
}

// Nodes.

KOzaNode* KOzaSdkManager::AllocateKOzaNode(const char* name) { return new KOzaNode(*this, name); }

KOzaNode* KOzaSdkManager::CreateKOzaNode(const char* name) {
    return Keep(eNodes, AllocateKOzaNode(PrefixName("Model::", name)));
}

KOzaNode* KOzaSdkManager::GetKOzaNode(int index) const { return GetKept<KOzaNode>(eNodes, index); }

KOzaNode* KOzaSdkManager::FindKOzaNode(const char* name, int index) {
    return FindKept<KOzaNode>(eNodes, PrefixName("Model::", name), index);
}

bool KOzaSdkManager::DestroyKOzaNode(KOzaNode* node, bool recursive) {
    if (!recursive || !mLists[eNodes].Contains(node))
        return Destroy(eNodes, node);

    // From the leaves up, the last child first. A node that can't be destroyed at least leaves the tree. Who
    // hears of it may destroy nodes as well: what is left of the tree is then begun anew.
    bool destroyedAll = true;
    KPlugWatch treeWatch(node->GetPropertyHandler());
    // Each round goes down to a last leaf, destroys it and continues from its parent. If A has the
    // children B and C, and C has the child D, the order is D, C, B, A.
    for (KOzaNode* current = node; treeWatch.IsAlive();) {
        while (KOzaNode* child = current->GetLastChild())
            current = child;
        KOzaNode* parent = current == node ? nullptr : current->GetParent();
        KPlugWatch parentWatch(parent ? parent->GetPropertyHandler() : nullptr);
        KPlugWatch watch(current->GetPropertyHandler());
        if (KOzaNodeAttribute* attribute = current->SetNodeAttribute(nullptr))
            destroyedAll &= DestroyKOzaNodeAttribute(attribute);
        // The root counts as having no parent, even if it has one in the scene, so the walk ends
        // here. If it went while its attribute was being destroyed, it counts as destroyed.
        if (!parent)
            return (!watch.IsAlive() || Destroy(eNodes, node)) && destroyedAll;
        if (watch.IsAlive() && !DestroyKOzaNode(current, false)) {
            // Left in the tree, it would be found by GetLastChild again and the loop would not
            // end.
            parent->RemoveChild(current);
            destroyedAll = false;
        }
        current = parentWatch.IsAlive() ? parent : node;
    }
    return destroyedAll;
}

bool KOzaSdkManager::DestroyKOzaNodeAttribute(KOzaNodeAttribute* attribute) {
    return Destroy(eAttributes, attribute);
}

// User properties.

KOzaUserProperty* KOzaSdkManager::AllocateKOzaUserProperty(const char* name, const char* typeName,
                                                           const char* label) {
    return name && label ? new KOzaUserProperty(*this, name, typeName, label) : nullptr;
}

KOzaUserProperty* KOzaSdkManager::AllocateKOzaUserProperty(KProperty* property) {
    return property ? new KOzaUserProperty(*this, property) : nullptr;
}

KOzaUserProperty* KOzaSdkManager::CreateKOzaUserProperty(const char* name, const char* typeName,
                                                         const char* label) {
    KOzaUserProperty* created = Keep(eUserProperties, AllocateKOzaUserProperty(name, typeName, label));
    mPropertySources.Add(created);
    return created;
}

KOzaUserProperty* KOzaSdkManager::CreateKOzaUserProperty(KProperty* property) {
    KOzaUserProperty* created = Keep(eUserProperties, AllocateKOzaUserProperty(property));
    mPropertySources.Add(created);
    return created;
}

bool KOzaSdkManager::DestroyKOzaUserProperty(KOzaUserProperty* property) {
    return Destroy(eUserProperties, property);
}

KOzaUserProperty* KOzaSdkManager::FindKOzaUserProperty(const char* name) {
    if (!name)
        return nullptr;
    for (KOzaManaged* source : mPropertySources) {
        // What is found may be made just now, which changes the list.
        if (KOzaUserProperty* found = source->FindCreatedProperty(name))
            return found;
    }
    return nullptr;
}

// Deformers and constraints.

void KOzaSdkManager::AdoptConnected(KOzaObject& object) {
    // Being a source of mObjects is what makes the object one of the manager's, as it is put into
    // no list here. The number lets DestroyCreatedSince tell its age.
    mObjects->ConnectSrc(object.GetPropertyHandler());
    object.mCreationNumber = ++mCreationCount;
}

bool KOzaSdkManager::DestroyConnected(KOzaObject* object) {
    if (!object)
        return false;
    // Disconnecting may already end the object and its handler. A dead watch then means that
    // nothing is left to delete, and the call still succeeds.
    KPlugWatch watch(object->GetPropertyHandler());
    if (!mObjects->DisconnectSrc(object->GetPropertyHandler())) {
        mError.SetLastErrorID(0);
        return false;
    }
    if (watch.IsAlive())
        DeleteConnected(object);
    return true;
}

KPlug* KOzaSdkManager::GetLastConnected() const {
    const int count = mObjects->GetSrcCount();
    return count > 0 ? mObjects->GetSrc(count - 1) : nullptr;
}

void KOzaSdkManager::DestroyLastConnected() {
    KPlug* plug = GetLastConnected();
    // Any plug is disconnected, even one with no scene object behind it; otherwise it would stay
    // the last one and the loop in Clear would not end.
    mObjects->DisconnectSrc(plug);
    if (KOzaObject* object = GetKOzaObjectOf(plug))
        DeleteConnected(object);
}

void KOzaSdkManager::DeleteConnected(KOzaObject* object) {
    object->TellReferrers();
    delete object;
}

KOzaObject* KOzaSdkManager::GetConnected(int index, int classId) {
    // The class applies to both the count and the index: index 0 is the first source of that
    // class, whatever other sources stand before it.
    return index >= 0 && index < mObjects->GetSrcCount(classId)
               ? GetKOzaObjectOf(mObjects->GetSrc(index, classId))
               : nullptr;
}

} // namespace ozaplugins_200602
