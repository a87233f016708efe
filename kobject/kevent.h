#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kstring.h"
#include "kobject/kinterface.h"

namespace ozaplugins_200602_KBaselib {

class IRegister;
class KGlobalEvent;
class KGlobalNamedEvent;

/// The event record that a source passes to its listeners; derived events add what they tell.
class KEventBase {
public:
    K_SDK_ALLOCATED

    static constexpr int kDefaultType = 512;

    explicit KEventBase(int type = kDefaultType) : Type(type) {}

    int Type;
    /// A listener sets it to keep the event from the listeners after it.
    bool Handled = false;
};

/// A listener's operation. It runs on the listener that it was registered with.
using KEventHandler = void (ICallback::*)(IRegister* source, KEventBase* event);

/// A source of events that callers can listen to.
class IRegister : public IKObject {
public:
    virtual bool Register(int eventType, ICallback* listener, KEventHandler handler, int value) = 0;
    virtual bool Unregister(int eventType, ICallback* listener, KEventHandler handler) = 0;

protected:
    ~IRegister() = default;
};

/// The listeners of one source.
///
/// While it calls them, a listener may add and remove listeners, start another call, or destroy the list:
/// every listener that was there at the start and still is gets called once, new ones do not. Listeners are
/// not owned; they unregister before they go.
class RegisterEntryList {
public:
    K_SDK_ALLOCATED

    static constexpr int kAllEvents = 0x7FFFFFFF;

    RegisterEntryList() = default;
    ~RegisterEntryList();
    RegisterEntryList(const RegisterEntryList&) = delete;
    RegisterEntryList& operator=(const RegisterEntryList&) = delete;

    // False when no memory is left.

    bool Add(ICallback* listener, KEventHandler handler, KEventBase* event);
    bool Add(ICallback* listener, KEventHandler handler, int mask);
    /// An entry that owns its event, for CallEventOnceThenRemove.
    bool AddOnce(ICallback* listener, KEventHandler handler, KGlobalEvent* event);
    /// An entry that only its registration takes back.
    bool AddFor(const KGlobalNamedEvent* registration, ICallback* listener, KEventHandler handler);

    /// Removes the latest registration of the pair.
    bool Remove(ICallback* listener, KEventHandler handler);
    bool RemoveFor(const KGlobalNamedEvent* registration);
    bool RemoveAll();
    int GetCount() const { return mEntries.GetCount(); }

    /// Calls the listeners, first registered first, until one marks the event handled.
    bool Call(IRegister* source, KEventBase* event);
    /// Calls all listeners whose mask shares a bit with the given one.
    bool Call(IRegister* source, KEventBase* event, int mask);

    /// Gives every entry its own event, latest first, and discards both.
    void CallEventOnceThenRemove();

private:
    struct RegisterEntry {
        K_SDK_ALLOCATED

        ~RegisterEntry();

        ICallback* Listener;
        KEventHandler Handler;
        KEventBase* Event = nullptr;
        int Mask = kAllEvents;
        KGlobalEvent* OwnedEvent = nullptr;
        const KGlobalNamedEvent* Registration = nullptr;
    };
    class KCallbackIteratorStackItem;

    bool Append(RegisterEntry* entry);
    template <typename Wanted> bool RemoveLatest(Wanted wanted);
    template <typename Wanted>
    void CallWanted(IRegister* source, KEventBase* event, bool stopWhenHandled, Wanted wanted);

    /// The first registration comes first.
    KArrayTemplate<RegisterEntry*> mEntries;
    KCallbackIteratorStackItem* mRunning = nullptr;
};

// Named events: sources that code can find by name, in any letter case.

bool GlobalNamedEventAdd(const char* name);
bool GlobalNamedEventCall(const char* name, IRegister* source, KEventBase* event);
bool GlobalNamedEventRemove(const char* name);
void GlobalNamedEventClear();

/// A registration to a named event, which ends with this object; it never takes back another one's. The event
/// is made on demand and goes with its last listener.
class KGlobalNamedEvent {
public:
    KGlobalNamedEvent() = default;
    ~KGlobalNamedEvent() { Unregister(); }
    KGlobalNamedEvent(const KGlobalNamedEvent&) = delete;
    KGlobalNamedEvent& operator=(const KGlobalNamedEvent&) = delete;

    bool Register(const char* name, ICallback* listener, KEventHandler handler);
    bool Unregister();

private:
    KString mName;
    bool mRegistered = false;
};

// One-shot events and callbacks, run by the next GlobalEventCall, latest first.

/// What a listener of a one-shot event receives.
class KGlobalEvent : public KEventBase {
public:
    KGlobalEvent(void* data, unsigned size) : Data(data), Size(size) {}

    void* Data;
    unsigned Size;
};

void GlobalEventAdd(ICallback* listener, KEventHandler handler, void* data, unsigned size);
void GlobalEventAdd(void (*function)(void*), void* data);
void GlobalEventCall();

/// Releases all process-wide events for good: what is added afterwards is ignored.
void DestroyKEventGlobals();

} // namespace ozaplugins_200602_KBaselib
