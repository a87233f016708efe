#include "kobject/kevent.h"

#include "kbaselib/knamemap.h"

#include <algorithm>

namespace ozaplugins_200602_KBaselib {

/// One running call. It lives on the caller's stack, chained to the calls around it, and follows every change
/// of the list.
class RegisterEntryList::KCallbackIteratorStackItem {
public:
    // Not inlined, or the compiler takes the list's link to this object for one that outlives it.
    [[gnu::noinline]] explicit KCallbackIteratorStackItem(RegisterEntryList* list)
        : End(list->GetCount()), mOuter(list->mRunning), mList(list) {
        list->mRunning = this;
    }
    ~KCallbackIteratorStackItem() {
        if (mList)
            mList->mRunning = mOuter;
    }

    bool IsListAlive() const { return mList != nullptr; }

    void AdjustIteratorCountOnRemove(int index) {
        for (auto* item = this; item; item = item->mOuter) {
            item->Next -= index < item->Next;
            item->End -= index < item->End;
        }
    }
    void AdjustIteratorCountOnRemoveAll() {
        for (auto* item = this; item; item = item->mOuter)
            item->Next = item->End = 0;
    }
    void AdjustThisOnDestroy() {
        for (auto* item = this; item; item = item->mOuter)
            item->mList = nullptr;
    }

    /// The entry to be called next, and where those end that the call began with.
    int Next = 0;
    int End;

private:
    KCallbackIteratorStackItem* mOuter;
    RegisterEntryList* mList;
};

RegisterEntryList::~RegisterEntryList() {
    if (mRunning)
        mRunning->AdjustThisOnDestroy();
    DeleteAndClear(mEntries);
}

RegisterEntryList::RegisterEntry::~RegisterEntry() { delete OwnedEvent; }

bool RegisterEntryList::Append(RegisterEntry* entry) {
    if (entry && mEntries.Add(entry) >= 0)
        return true;
    delete entry;
    return false;
}

bool RegisterEntryList::Add(ICallback* listener, KEventHandler handler, KEventBase* event) {
    return Append(new RegisterEntry{.Listener = listener, .Handler = handler, .Event = event});
}

bool RegisterEntryList::Add(ICallback* listener, KEventHandler handler, int mask) {
    return Append(new RegisterEntry{.Listener = listener, .Handler = handler, .Mask = mask});
}

bool RegisterEntryList::AddOnce(ICallback* listener, KEventHandler handler, KGlobalEvent* event) {
    auto* entry =
        new RegisterEntry{.Listener = listener, .Handler = handler, .Event = event, .OwnedEvent = event};
    if (!entry)
        delete event;
    return Append(entry);
}

bool RegisterEntryList::AddFor(const KGlobalNamedEvent* registration, ICallback* listener,
                               KEventHandler handler) {
    return Append(new RegisterEntry{.Listener = listener, .Handler = handler, .Registration = registration});
}

template <typename Wanted> bool RegisterEntryList::RemoveLatest(Wanted wanted) {
    for (int i = GetCount() - 1; i >= 0; --i) {
        if (!wanted(*mEntries[i]))
            continue;
        delete mEntries.RemoveAt(i);
        if (mRunning)
            mRunning->AdjustIteratorCountOnRemove(i);
        return true;
    }
    return false;
}

bool RegisterEntryList::Remove(ICallback* listener, KEventHandler handler) {
    return RemoveLatest([&](const RegisterEntry& entry) {
        return entry.Listener == listener && entry.Handler == handler && !entry.Registration;
    });
}

bool RegisterEntryList::RemoveFor(const KGlobalNamedEvent* registration) {
    return RemoveLatest([&](const RegisterEntry& entry) { return entry.Registration == registration; });
}

bool RegisterEntryList::RemoveAll() {
    DeleteAndClear(mEntries);
    if (mRunning)
        mRunning->AdjustIteratorCountOnRemoveAll();
    return true;
}

template <typename Wanted>
void RegisterEntryList::CallWanted(IRegister* source, KEventBase* event, bool stopWhenHandled,
                                   Wanted wanted) {
    KCallbackIteratorStackItem item(this);
    while (item.Next < item.End) {
        const RegisterEntry* entry = mEntries[item.Next++];
        if (!wanted(*entry))
            continue;
        (entry->Listener->*entry->Handler)(source, event);
        if (!item.IsListAlive() || (stopWhenHandled && event && event->Handled))
            return;
    }
}

bool RegisterEntryList::Call(IRegister* source, KEventBase* event) {
    CallWanted(source, event, true, [](const RegisterEntry&) { return true; });
    return true;
}

bool RegisterEntryList::Call(IRegister* source, KEventBase* event, int mask) {
    CallWanted(source, event, false, [mask](const RegisterEntry& entry) { return (entry.Mask & mask) != 0; });
    return true;
}

void RegisterEntryList::CallEventOnceThenRemove() {
    KCallbackIteratorStackItem item(this);
    while (item.IsListAlive() && GetCount() > 0) {
        RegisterEntry* entry = mEntries.RemoveLast();
        (entry->Listener->*entry->Handler)(nullptr, entry->Event);
        delete entry;
    }
    if (item.IsListAlive())
        item.AdjustIteratorCountOnRemoveAll();
}

// The process-wide lists. Each is made at most once, on first use.

namespace {

struct CallbackRecord {
    void (*Function)(void*);
    void* Data;

    bool operator==(const CallbackRecord&) const = default;
};

template <typename List> struct GlobalList {
    template <typename... Arguments> List* GetOrCreate(Arguments... arguments) {
        if (!Instance && MayCreate) {
            Instance = new List(arguments...);
            MayCreate = !Instance;
        }
        return Instance;
    }
    void Release() {
        delete Instance;
        Instance = nullptr;
        MayCreate = false;
    }

    List* Instance = nullptr;
    bool MayCreate = true;
};

constinit GlobalList<RegisterEntryList> gEvents;
constinit GlobalList<KNameMap<RegisterEntryList>> gNamedEvents;
constinit GlobalList<KArrayTemplate<CallbackRecord>> gCallbacks;

RegisterEntryList* FindNamedEvent(const char* name) {
    return gNamedEvents.Instance ? gNamedEvents.Instance->Find(name) : nullptr;
}

} // namespace

bool GlobalNamedEventAdd(const char* name) {
    if (auto* events = gNamedEvents.GetOrCreate()) {
        auto* listeners = new RegisterEntryList;
        if (!listeners || !events->Add(name, listeners))
            delete listeners;
    }
    return true;
}

bool GlobalNamedEventCall(const char* name, IRegister* source, KEventBase* event) {
    RegisterEntryList* listeners = FindNamedEvent(name);
    return listeners && listeners->Call(source, event);
}

bool GlobalNamedEventRemove(const char* name) {
    RegisterEntryList* listeners = FindNamedEvent(name);
    if (!listeners)
        return false;
    gNamedEvents.Instance->Remove(name);
    delete listeners;
    return true;
}

void GlobalNamedEventClear() {
    if (auto* events = gNamedEvents.Instance)
        events->DeleteAll();
}

bool KGlobalNamedEvent::Register(const char* name, ICallback* listener, KEventHandler handler) {
    // One handle stands for one registration.
    Unregister();

    if (!FindNamedEvent(name))
        GlobalNamedEventAdd(name);
    RegisterEntryList* listeners = FindNamedEvent(name);
    mRegistered = listeners && listeners->AddFor(this, listener, handler);
    if (mRegistered)
        mName = name;
    return mRegistered;
}

bool KGlobalNamedEvent::Unregister() {
    // The event may have been removed since, and another one have got its name.
    RegisterEntryList* listeners = mRegistered ? FindNamedEvent(mName) : nullptr;
    mRegistered = false;
    if (!listeners || !listeners->RemoveFor(this))
        return false;
    if (listeners->GetCount() == 0)
        GlobalNamedEventRemove(mName);
    return true;
}

void GlobalEventAdd(ICallback* listener, KEventHandler handler, void* data, unsigned size) {
    auto* event = new KGlobalEvent(data, size);
    RegisterEntryList* events = event ? gEvents.GetOrCreate() : nullptr;
    if (events)
        events->AddOnce(listener, handler, event);
    else
        delete event;
}

void GlobalEventAdd(void (*function)(void*), void* data) {
    if (auto* callbacks = gCallbacks.GetOrCreate())
        callbacks->Add({function, data});
}

void GlobalEventCall() {
    RegisterEntryList* events = gEvents.GetOrCreate();
    if (events && events->GetCount() > 0)
        events->CallEventOnceThenRemove();

    // From the last record down; what is queued meanwhile moves into reach as records before it go.
    int remaining = gCallbacks.Instance ? gCallbacks.Instance->GetCount() : 0;
    while (remaining > 0 && gCallbacks.Instance) {
        const CallbackRecord record = gCallbacks.Instance->RemoveAt(remaining - 1);
        remaining = gCallbacks.Instance->GetCount();
        record.Function(record.Data);

        // The function may have run the queue itself.
        if (gCallbacks.Instance)
            remaining = std::min(remaining, gCallbacks.Instance->GetCount());
    }
}

void DestroyKEventGlobals() {
    GlobalNamedEventClear();
    gEvents.Release();
    gNamedEvents.Release();
    gCallbacks.Release();
}

} // namespace ozaplugins_200602_KBaselib
