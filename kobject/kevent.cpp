#include "kobject/kevent.h"

#include "kbaselib/ksets.h"

#include <algorithm>

namespace ozaplugins_200602_KBaselib {

/// One running call. It lives on the caller's stack, chained to the calls around it, and follows every change
/// of the list.
class RegisterEntryList::KCallbackIteratorStackItem {
public:
    // Not inlined, or the compiler takes the list's link to this object for one that outlives it.
    [[gnu::noinline]] explicit KCallbackIteratorStackItem(RegisterEntryList* list)
        : mOuter(list->mRunning), mList(list) {
        list->mRunning = this;
    }
    ~KCallbackIteratorStackItem() {
        if (mList)
            mList->mRunning = mOuter;
    }

    bool IsListAlive() const { return mList != nullptr; }

    void AdjustIteratorCountOnAdd() {
        for (auto* item = this; item; item = item->mOuter) {
            ++item->Current;
            ++item->LowerBound;
        }
    }
    void AdjustIteratorCountOnRemove(int index) {
        for (auto* item = this; item; item = item->mOuter) {
            item->Current -= index < item->Current;
            item->LowerBound -= index < item->LowerBound;
        }
    }
    void AdjustIteratorCountOnRemoveAll() {
        for (auto* item = this; item; item = item->mOuter)
            item->Current = item->LowerBound = 0;
    }
    void AdjustThisOnDestroy() {
        for (auto* item = this; item; item = item->mOuter)
            item->mList = nullptr;
    }

    int Current = 0;
    int LowerBound = 0;

private:
    KCallbackIteratorStackItem* mOuter;
    RegisterEntryList* mList;
};

RegisterEntryList::~RegisterEntryList() {
    if (mRunning)
        mRunning->AdjustThisOnDestroy();
    DeleteAndClear(mEntries);
}

void RegisterEntryList::Insert(RegisterEntry* entry) {
    mEntries.InsertAt(0, entry);
    if (mRunning)
        mRunning->AdjustIteratorCountOnAdd();
}

bool RegisterEntryList::Add(ICallback* listener, KEventHandler handler, KEventBase* event) {
    Insert(new RegisterEntry{listener, handler, event, kAllEvents, false});
    return true;
}

bool RegisterEntryList::Add(ICallback* listener, KEventHandler handler, int mask) {
    Insert(new RegisterEntry{listener, handler, nullptr, mask, false});
    return true;
}

void RegisterEntryList::AddOnce(ICallback* listener, KEventHandler handler, KGlobalEvent* event) {
    Insert(new RegisterEntry{listener, handler, event, kAllEvents, true});
}

bool RegisterEntryList::Remove(ICallback* listener, KEventHandler handler) {
    for (int i = 0; i < mEntries.GetCount(); ++i) {
        if (mEntries[i]->Listener != listener || mEntries[i]->Handler != handler)
            continue;
        delete mEntries.RemoveAt(i);
        if (mRunning)
            mRunning->AdjustIteratorCountOnRemove(i);
        return true;
    }
    return false;
}

RegisterEntryList::RegisterEntry::~RegisterEntry() {
    if (OwnsEvent)
        delete static_cast<KGlobalEvent*>(Event);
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
    for (int index = GetCount() - 1; index >= item.LowerBound; index = item.Current - 1) {
        item.Current = index;
        const RegisterEntry entry = *mEntries[index];
        if (!wanted(entry))
            continue;
        (entry.Listener->*entry.Handler)(source, event);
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
        RegisterEntry* entry = mEntries.RemoveAt(0);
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
            MayCreate = false;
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
constinit GlobalList<KCharPtrSet> gNamedEvents;
constinit GlobalList<KArrayTemplate<CallbackRecord>> gCallbacks;

RegisterEntryList* FindNamedEvent(const char* name) {
    KCharPtrSet* events = gNamedEvents.Instance;
    return events ? reinterpret_cast<RegisterEntryList*>(events->Get(name)) : nullptr;
}

} // namespace

bool GlobalNamedEventAdd(const char* name) {
    if (KCharPtrSet* events = gNamedEvents.GetOrCreate())
        events->Add(name, reinterpret_cast<std::uintptr_t>(new RegisterEntryList));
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
    KCharPtrSet* events = gNamedEvents.Instance;
    for (int i = 0; events && i < events->GetCount(); ++i)
        delete reinterpret_cast<RegisterEntryList*>(events->GetFromIndex(i));
    if (events)
        events->Clear();
}

bool KGlobalNamedEvent::Register(const char* name, ICallback* listener, KEventHandler handler) {
    // One handle stands for one registration.
    Unregister();

    if (!FindNamedEvent(name))
        GlobalNamedEventAdd(name);
    RegisterEntryList* listeners = FindNamedEvent(name);
    if (!listeners)
        return false;
    mName = name;
    mListener = listener;
    mHandler = handler;
    return listeners->Add(listener, handler, RegisterEntryList::kAllEvents);
}

bool KGlobalNamedEvent::Unregister() {
    RegisterEntryList* listeners = mHandler ? FindNamedEvent(mName) : nullptr;
    if (!listeners)
        return false;
    listeners->Remove(mListener, mHandler);
    if (listeners->GetCount() == 0)
        GlobalNamedEventRemove(mName);
    mHandler = nullptr;
    return true;
}

void GlobalEventAdd(ICallback* listener, KEventHandler handler, void* data, unsigned size) {
    if (RegisterEntryList* events = gEvents.GetOrCreate())
        events->AddOnce(listener, handler, new KGlobalEvent(data, size));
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
    }
}

void DestroyKEventGlobals() {
    GlobalNamedEventClear();
    gEvents.Release();
    gNamedEvents.Release();
    gCallbacks.Release();
}

} // namespace ozaplugins_200602_KBaselib
