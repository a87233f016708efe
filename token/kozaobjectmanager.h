#pragma once

#include "kbaselib/knamespaces.h"
#include "kobject/kevent.h"

namespace ozaplugins_200602_KOzaObject {

class IOzaObject;

/// What object files tell their listeners.
enum kOzaObjectEvent : int {
    /// A new scene begins: the temporary files of the previous one may go.
    kOzaObjectFileNew = 15,
    /// The given password is not that of the file. A listener that takes care of it lets the reader go on.
    kOzaObjectPasswordMismatch = 16,
};

/// What the listeners receive. Events in use fill the code and the file; the rest is room for others.
class KOzaObjectEvent : public KEventBase {
public:
    static constexpr int kEventType = 0x34538402;

    KOzaObjectEvent(IOzaObject* file, int code) : KEventBase(kEventType), Code(code), File(file) {}

    int Code;
    /// May be null.
    IOzaObject* File;
    char Text[256] = "";
    int Values[2] = {1, 0};
    KArrayTemplate<int> Items;
};

/// The one source of the events of all object files. The functions below make it on demand.
class KOzaObjectManager : public ICallback, public ozaplugins_200602_KBaselib::IRegister {
    using KEventHandler = ozaplugins_200602_KBaselib::KEventHandler;

public:
    K_SDK_ALLOCATED

    KOzaObjectManager() = default;

    void* IQuery(unsigned long interfaceId, int request = 0) override;
    void Destroy(bool force = false) override;

    /// False for any event type but KOzaObjectEvent's. Listeners hear every event; the mask is not used.
    bool Register(int eventType, ICallback* listener, KEventHandler handler, int mask) override;
    bool Unregister(int eventType, ICallback* listener, KEventHandler handler) override;

    /// Calls the listeners, first registered first, until one marks the event handled.
    void GenerateEvent(IOzaObject* file, int code);

protected:
    virtual ~KOzaObjectManager() = default;

private:
    ozaplugins_200602_KBaselib::RegisterEntryList mListeners;
};

/// The manager, or null once it has been destroyed.
IKObject* KOzaObject_GetManager();

void KOzaObject_Register(ICallback* listener, ozaplugins_200602_KBaselib::KEventHandler handler);
void KOzaObject_Unregister(ICallback* listener, ozaplugins_200602_KBaselib::KEventHandler handler);

/// Does not make a manager: without one nobody listens.
void KOzaObject_GenerateEvent(IOzaObject* file, int code);

/// For good: what is registered or raised afterwards is ignored.
void DestroyKOzaObjectManager();

} // namespace ozaplugins_200602_KOzaObject
