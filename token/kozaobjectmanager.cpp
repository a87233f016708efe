#include "token/kozaobjectmanager.h"

#include <utility>

namespace ozaplugins_200602_KOzaObject {

using namespace ozaplugins_200602_KBaselib;

void* KOzaObjectManager::IQuery(unsigned long interfaceId, int) {
    switch (interfaceId) {
    case kInterfaceObject:
        return static_cast<IKObject*>(static_cast<ICallback*>(this));
    case kInterfaceCallback:
        return static_cast<ICallback*>(this);
    case kInterfaceRegister:
        return static_cast<IRegister*>(this);
    default:
        return nullptr;
    }
}

void KOzaObjectManager::Destroy(bool) { delete this; }

bool KOzaObjectManager::Register(int eventType, ICallback* listener, KEventHandler handler, int) {
    if (eventType != KOzaObjectEvent::kEventType)
        return false;
    mListeners.Add(listener, handler, RegisterEntryList::kAllEvents);
    return true;
}

bool KOzaObjectManager::Unregister(int eventType, ICallback* listener, KEventHandler handler) {
    if (eventType != KOzaObjectEvent::kEventType)
        return false;
    mListeners.Remove(listener, handler);
    return true;
}

void KOzaObjectManager::GenerateEvent(IOzaObject* file, int code) {
    KOzaObjectEvent event(file, code);
    mListeners.Call(this, &event);
}

namespace {

constinit KOzaObjectManager* gManager = nullptr;
constinit bool gCreationAllowed = true;

KOzaObjectManager* GetManager() {
    if (gCreationAllowed) {
        gManager = new KOzaObjectManager;
        gCreationAllowed = !gManager;
    }
    return gManager;
}

} // namespace

IKObject* KOzaObject_GetManager() {
    return GetManager() ? static_cast<IKObject*>(GetManager()->IQuery(kInterfaceObject)) : nullptr;
}

void KOzaObject_Register(ICallback* listener, KEventHandler handler) {
    if (KOzaObjectManager* manager = GetManager())
        manager->Register(KOzaObjectEvent::kEventType, listener, handler, RegisterEntryList::kAllEvents);
}

void KOzaObject_Unregister(ICallback* listener, KEventHandler handler) {
    if (gManager)
        gManager->Unregister(KOzaObjectEvent::kEventType, listener, handler);
}

void KOzaObject_GenerateEvent(IOzaObject* file, int code) {
    if (gManager)
        gManager->GenerateEvent(file, code);
}

void DestroyKOzaObjectManager() {
    if (gManager)
        std::exchange(gManager, nullptr)->Destroy();
}

} // namespace ozaplugins_200602_KOzaObject
