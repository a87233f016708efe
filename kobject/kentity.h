#pragma once

#include "kbaselib/kname.h"
#include "kobject/kevaluateinfo.h"
#include "kobject/kobjectlist.h"
#include "kobject/kqvobject.h"

namespace ozaplugins_200602_KBaselib {

/// An object whose members are the objects connected into it, in their order.
class KObjectSet : public KQvObject {
    K_DECLARE_CLASS(KObjectSet, KQvObject)
public:
    using KQvObject::KQvObject;
    /// Disconnects the members of a class, -1 for all; the exact form leaves derived classes in place.
    void Remove(int classId) { DisconnectAllSrc(classId); }
    void RemoveExactClassId(int classId);
    void Clear() { Remove(K_CLASS_ANY); }

    void ListObjects(KObjectList& list, int classId);
    void ListObjectsOfExactClassId(KObjectList& list, int classId);
    /// Connects the objects of the list that still exist.
    void AddObjectList(KObjectList& list);
};

/// What the listeners of an entity receive: an event of one of its members.
class KEntityEvent : public KEventBase {
public:
    KEntityEvent(KObject* object, kEntityEventType event, KObject* other, const char* text, int index)
        : Object(object), EntityEvent(event), Other(other), Text(text), Index(index) {}

    HdlKObject Object;
    kEntityEventType EntityEvent;
    HdlKObject Other;
    const char* Text;
    int Index;
};

/// What the listeners of an entity's plug notifications receive. Connections fill Index, Other, Type and
/// Extra, state and data changes Data, Previous and Value.
class KEntityPlugEvent : public KEventBase {
public:
    KEntityPlugEvent(KPlugCallstack* callstack, kPlugAction action, KPlug* plug)
        : Callstack(callstack), Action(action), Plug(plug) {}

    KPlugCallstack* Callstack;
    kPlugAction Action;
    HdlKPlug Plug;
    int Index = -1;
    HdlKPlug Other;
    kConnectionType Type = kConnectionDefault;
    HdlKPlug Extra;
    const void* Data = nullptr;
    const void* Previous = nullptr;
    int Value = 0;
};

/// An object set that keeps its members' names unique, knows which of them are selected and focused, and
/// hears and passes on everything that happens to them.
///
/// An object becomes a member by being connected into the entity, and leaves its previous entity first.
class KEntity : public KObjectSet {
    K_DECLARE_CLASS(KEntity, KObjectSet)
public:
    KEntity();
    void Destruct() override;

    KObject* FindObjectByName(const char* name) const;
    const char* FindObjectNameByIndex(int index) const;

    // Members. Adding or removing an object set takes its own members along.

    void RecursiveAdd(KObject* object) { RecursiveEntityAddCheck(object); }
    void RecursiveRemove(KObject* object);

    // Selection and focus.

    void SetFocus(const HdlKObject& object);
    const HdlKObject& GetFocus() const { return mFocus; }
    /// All members but one, and but those that have any of the object flags.
    void SelectAll(bool select, KObject* except = nullptr, std::uint32_t flags = 0);
    void ObjectSelectAll(bool select, KObject* except = nullptr, std::uint32_t flags = 0) {
        SelectAll(select, except, flags);
    }
    /// Lists the selected members anew when one was unselected. The two queries below do it themselves.
    void RebuildSelection();
    int ObjectGetSelectedCount(int classId);
    KObject* ObjectGetSelected(int index, int classId);

    /// Destroys the object, or the members of a class, when it is in the state.
    bool CleanupIfInState(kPlugState state, KObject* object);
    void CleanupIfInState(kPlugState state, int classId);

    // Brackets around large changes.

    void NotifyLoadBegin() { EntityNotify(this, kEntityLoadBegin, nullptr, nullptr, -1); }
    void NotifyLoadEnd();
    void NotifyClearBegin() { EntityNotify(this, kEntityClearBegin, nullptr, nullptr, -1); }
    void NotifyClearEnd();
    int GetLoadCount() const { return mLoadCount; }
    bool ObjectTransactionBegin() override;
    bool ObjectTransactionEnd() override;

    // Listeners hear KEntityEvent, respectively KEntityPlugEvent.

    bool EntityRegister(ICallback* callback, KEventHandler handler);
    bool EntityUnregister(ICallback* callback, KEventHandler handler);
    bool EntityPlugNotifyRegister(ICallback* callback, KEventHandler handler);
    bool EntityPlugNotifyUnregister(ICallback* callback, KEventHandler handler);
    bool EntityPlugDataNotifyRegister(ICallback* callback, KEventHandler handler);
    bool EntityPlugDataNotifyUnregister(ICallback* callback, KEventHandler handler);
    bool EntityPlugStateNotifyRegister(ICallback* callback, KEventHandler handler);
    bool EntityPlugStateNotifyUnregister(ICallback* callback, KEventHandler handler);

    // What members report. EntityPlugNotify may refuse a connection.

    virtual bool EntityPlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                                       const void* data, const void* previous, int value);
    virtual bool EntityPlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                                      const void* data, const void* previous, int value);
    virtual bool EntityPlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index,
                                  KPlug* other, kConnectionType type, KPlug* extra);
    using KObject::EntityNotify;
    virtual bool EntityNotify(KObject* object, kEntityEventType event, KObject* other, const char* text,
                              int index);

    bool PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                    kConnectionType type, KPlug* extra) override;
    bool ChildrenListNotify(kObjectListEvent event, KObject* child, int index) override;

private:
    bool IsMember(KObject* object) const { return object && object->GetEntity() == this; }
    /// Whether the plug is an entity that this one is in, directly or not.
    bool IsInside(KPlug* plug) {
        return plug && plug->Is(ClassId) && IsPartOfEntity(static_cast<KEntity*>(plug));
    }
    /// Whether the listeners hear of an event after the entity has done its part.
    bool React(KObject* object, kEntityEventType event, KObject* other, const char* text);
    void ReactToNewChild(KObject* object, KObject* child);
    void TakeFromOtherEntity(KObject* child);
    void RecursiveEntityAddCheck(KObject* object);
    void RecursiveNames(KObject* object, kEntityEventType event);
    void AddName(KObject* object);
    bool EnterNames(KObject* object);
    template <typename GetKey, typename Tell>
    bool EnterKey(KObject* object, const KString& wanted, GetKey getKey, Tell tell);
    void RemoveName(KObject* object);

    // What a member calls right before its name changes, and after it was given a unique one.
    friend class KObject;
    void NameChanges(KObject* object);
    void UniqueNameChanged(KObject* object);

    void DropSelection();

    HdlKObject mFocus;
    RegisterEntryList mEntityListeners;
    RegisterEntryList mConnectionListeners;
    RegisterEntryList mDataListeners;
    RegisterEntryList mStateListeners;
    KUniqueNameObjectList* mNames;
    /// The member that is getting its unique name.
    KObject* mNamedObject = nullptr;
    /// Its sources are the selected members; null when it has to be made anew.
    KPlugList* mSelection = nullptr;
};

using HdlKEntity = HdlKObjectTemplate<KEntity>;

class KEntityList : public KObjectListTemplate<HdlKEntity> {
    K_DECLARE_CLASS(KEntityList, KGenericObjectList)
};

HdlKEntity KEntityCreate(const char* name);

/// The entity that the user works in; null when it is gone.
void KEntity_SetUser(const HdlKEntity& entity);
KEntity* KEntity_GetUser();
bool KEntity_Init();
bool KEntity_Release();

} // namespace ozaplugins_200602_KBaselib
