/*
 * Stores lists of objects as plug connections: a list holds no array of its own, and each access
 * goes to the source or the destination side, as IsOnSrcSide answers. Edits raise an update number
 * by which a reader can tell that its picture of the list may be stale. Comparing and copying use
 * only the abstract interface, so they work across different kinds of list. Event properties keep
 * no handlers either; they pass them to the register given to Init, which therefore has to come
 * first.
 */
#include "kobject/kpropertylist.h"

namespace ozaplugins_200602_KBaselib {

K_DEFINE_CLASS(KPropertyObjectList, KProperty)

void KPropertyList::GetListData(int, void*) {}
void KPropertyList::SetListData(int, const void*) {}
void KPropertyList::ClearListData() {}
// Answers true so that a list without preparations of its own does not stop the change.
bool KPropertyList::BeginChangeListData() { return true; }
void KPropertyList::EndChangeListData() {}

// Order counts: A, B and B, A have equal counts but differ at index 0.
bool KPropertyObjectList_Abstract::AreEqual(KPropertyObjectList_Abstract& a,
                                            KPropertyObjectList_Abstract& b) {
    const int count = a.GetCount();
    if (count != b.GetCount())
        return false;
    for (int i = 0; i < count; ++i) {
        if (a.GetAt(i) != b.GetAt(i))
            return false;
    }
    return true;
}

// Replaces the content and the content spec. Each step can run foreign code that ends one of the
// lists, hence the repeated watch checks. Copying a list to itself is refused, since Clear would
// empty the source before it is read.
void KPropertyObjectList_Abstract::CopyPropertyList(KPropertyObjectList_Abstract& destination,
                                                    KPropertyObjectList_Abstract& source) {
    KPlugWatch watch(&destination, &source);
    if (&destination == &source || !destination.BeginChange() || !watch.IsAlive())
        return;
    destination.Clear();
    if (watch.IsAlive())
        CopyContentSpec(destination, source);
    const int count = watch.IsAlive() ? source.GetCount() : 0;
    for (int i = 0; watch.IsAlive() && i < count; ++i)
        destination.Add(source.GetAt(i));
    if (watch.IsAlive())
        destination.EndChange();
}

void KPropertyObjectList_Abstract::CopyContentSpec(KPropertyObjectList_Abstract& destination,
                                                   KPropertyObjectList_Abstract& source) {
    int contentValue, classId;
    source.GetContentSpec(contentValue, classId);
    destination.SetContentSpec(contentValue, classId);
}

KPropertyObjectList* KPropertyObjectList::Create(KObject* owner, const char* name, KPlug::kType plugType,
                                                 int classId, int contentValue, KPlug::kDirection direction,
                                                 kPropertyFlag flags) {
    auto* list = new KPropertyObjectList;
    if (!list)
        return nullptr;
    if (!list->InitDynamicProperty(owner, name, nullptr, false, nullptr, flags)) {
        list->Destroy();
        return nullptr;
    }
    // The order matters: SetContentSpec chooses both filter and plug type, so the caller's
    // plugType has to be put in afterwards, with the filter kept.
    list->SetContentSpec(contentValue, classId);
    list->SetFilter(list->GetFilter(), plugType);
    list->SetDirection(direction);
    // InitDynamicProperty leaves the type open; it is set before listing so that listeners meet a
    // finished property.
    list->SetPropertyType(kPropertyObject);

    // Whoever hears of the list may end it, and its owner too.
    KPlugWatch watch(list);
    list->AddToOwnerList();
    if (!watch.IsAlive())
        return nullptr;
    // Still alive but not listed means the owner did not take it, so nobody else would destroy it.
    if (!list->GetListedIn()) {
        list->Destroy();
        return nullptr;
    }
    return list;
}

void KPropertyObjectList::Init(KPropertyInfo*) {
    // The flags go into a description of the property's own, because a shared one would pass them
    // on to other objects.
    ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kPropertyList | KPropertyInfo::kPropertyObjectList, true);
}

int KPropertyObjectList::GetCount() { return IsOnSrcSide() ? GetSrcCount() : GetDstCount(); }

KObject* KPropertyObjectList::GetAt(int index) {
    if (index < 0 || index >= GetCount())
        return nullptr;
    return KObject::Cast(IsOnSrcSide() ? GetSrc(index) : GetDst(index));
}

// Gives the first match when an object occurs twice, and -1 when there is none.
int KPropertyObjectList::FindIndex(KObject* object) {
    for (int i = 0; i < GetCount(); ++i) {
        if ((IsOnSrcSide() ? GetSrc(i) : GetDst(i)) == object)
            return i;
    }
    return -1;
}

bool KPropertyObjectList::Add(KObject* object) {
    // Raised before connecting, so code notified during the connection already sees a new number.
    // It also rises when the connection fails: a new number means a possible change, not a certain
    // one.
    IncrementUpdateID();
    return IsOnSrcSide() ? ConnectSrc(object) : ConnectDst(object);
}

bool KPropertyObjectList::SetAt(int index, KObject* object) {
    IncrementUpdateID();
    return IsOnSrcSide() ? ReplaceSrcAt(index, object) : ReplaceDstAt(index, object);
}

bool KPropertyObjectList::RemoveAt(int index) {
    IncrementUpdateID();
    return IsOnSrcSide() ? DisconnectSrcAt(index) : DisconnectDstAt(index);
}

bool KPropertyObjectList::InsertAt(int index, KObject* object) {
    IncrementUpdateID();
    return IsOnSrcSide() ? ConnectSrcAt(index, object) : ConnectDstAt(index, object);
}

bool KPropertyObjectList::Remove(KObject* object) {
    IncrementUpdateID();
    return IsOnSrcSide() ? DisconnectSrc(object) : DisconnectDst(object);
}

void KPropertyObjectList::Clear() {
    IncrementUpdateID();
    IsOnSrcSide() ? DisconnectAllSrc() : DisconnectAllDst();
}

// Readers only compare the number, so it may wrap.
void KPropertyObjectList::IncrementUpdateID() {
    // Adding as unsigned avoids signed overflow, which is undefined; after 2147483647 comes
    // -2147483648.
    mUpdateId = static_cast<int>(static_cast<unsigned>(mUpdateId) + 1);
}

void KPropertyObjectList::SetContentSpec(int contentValue, int classId) {
    mContentValue = contentValue;
    mContentClassId = classId;
    KPlugFilter* filter = KPlug_GetFilter(classId);
    // A class without a filter accepts any class, yet GetContentSpec still returns the id that was
    // asked for.
    SetFilter(filter ? filter : KPlug_GetFilter(K_CLASS_ANY),
              HasPlugFlags(kSubPlug) ? kSubPlugType : kPlugType);
}

void KPropertyObjectList::GetContentSpec(int& contentValue, int& classId) {
    contentValue = mContentValue;
    classId = mContentClassId;
}

bool KPropertyObjectList::PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index,
                                     KPlug* other, kConnectionType type, KPlug* extra) {
    // Catches source connections made or cut without the list's own methods. An Add on the source
    // side can thus raise the number twice.
    if (plug == this && (action == kPlugConnectSrcAfter || action == kPlugDisconnectSrcAfter))
        IncrementUpdateID();
    return KPlug::PlugNotify(callstack, action, plug, index, other, type, extra);
}

// Only stores the values. Handlers already added stay with the previous source and event, where
// Remove no longer reaches them.
void KPropertyEvent::Init(IRegister* source, int eventId, int value) {
    mSource = source;
    mEventId = eventId;
    mValue = value;
}

void KPropertyEvent::Add(ICallback* callback, KEventHandler handler) {
    if (mSource)
        mSource->Register(mEventId, callback, handler, mValue);
}

void KPropertyEvent::Remove(ICallback* callback, KEventHandler handler) {
    if (mSource)
        mSource->Unregister(mEventId, callback, handler);
}

} // namespace ozaplugins_200602_KBaselib
