#pragma once

#include "kbaselib/kstring.h"
#include "kobject/kevent.h"
#include "kobject/kplug.h"
#include "kobject/kproperty.h"

#include <algorithm>
#include <cstdint>
#include <initializer_list>

namespace ozaplugins_200602_KBaselib {

class IApplyManager;
class IMergeManager;
class KCharPtrSet;
class KEntity;
class KMergeInfo;
class KObjectList;
class KWorld;
struct KEvaluateInfo;

/// What an object tells its entity and the objects it is connected to.
enum kEntityEventType : int {
    kEntityObjectDestruct = 1,
    kEntityObjectEntered = 2,
    kEntityObjectLeft = 3,
    kEntityChildConnected = 4,
    kEntityChildDisconnected = 5,
    kEntitySelected = 6,
    kEntityUnselected = 7,
    kEntityNameBefore = 8,
    kEntityPrefixBefore = 9,
    kEntityUniqueNameBefore = 10,
    kEntityUniquePrefixBefore = 11,
    kEntityNameAfter = 12,
    kEntityPrefixAfter = 13,
    kEntityUniqueNameAfter = 14,
    kEntityUniquePrefixAfter = 15,
    kEntityMarkSet = 16,
    kEntityMarkCleared = 17,
    kEntityHardSelect = 18,
    kEntityLoadBegin = 21,
    kEntityLoadEnd = 22,
    kEntityClearBegin = 23,
    kEntityClearEnd = 24,
    kEntityTransactionBegin = 25,
    kEntityTransactionEnd = 26,
    kEntitySelectedAgain = 27,
    kEntityRemoveNames = 28,
    kEntityAddNames = 29,
    kEntityChildConnectBefore = 30,
    kEntityChildDisconnectBefore = 31,
    kEntityFocusChanged = 32,
    kEntityChildrenChanged = 33,
    kEntityChildMoveBefore = 34,
    kEntityChildMoved = 35,
};

/// What happens to a list of objects or properties. Before a change, a list's owner may refuse it.
enum kObjectListEvent : int {
    kListClearBefore = 0,
    kListAddBefore = 1,
    kListRemoveBefore = 2,
    kListAdded = 4,
    kListRemoved = 5,
    kListChangeBegin = 6,
    kListChangeEnd = 7,
    kListPropertyAddBefore = 8,
    kListPropertyRemoveBefore = 9,
    kListPropertyAdded = 11,
    kListPropertyRemoved = 12,
    kListMoveBefore = 14,
    kListMoved = 15,
};

/// What the listeners of an object receive when something is connected to it or its properties.
class KObjectTreeEvent : public KEventBase {
public:
    static constexpr int kEventType = 336738;

    KObjectTreeEvent(KPlug* plug, KObject* object, KObject* other, kObjectListEvent event);

    KPlug* Plug;
    HdlKObject Object;
    HdlKObject Other;
    kObjectListEvent ListEvent;
};

/// One step of a walk, chained to the steps before it; guards against cycles.
struct KStackItem {
    const KObject* Object;
    const KStackItem* Previous;

    static bool Contains(const KStackItem* stack, const KObject* object);
};

/// The data of one evaluation, header first.
struct KEvaluationState {
    int Stamp;
    char* Data;
};

/// One member of an object's evaluation data.
struct KStateMember {
    bool PerEvaluation;
    int Offset;
};

/// An object: a plug with a name, typed properties, a selection state, and a place in a world and an entity.
///
/// Its sources that are objects are its children, its destinations that are objects its parents. Everything
/// that happens to it and its properties reaches it as a notification, which it passes on to its entity and
/// listeners. An object is released with Destroy; whatever it was connected to may have gone before it.
class KObject : public KPlug {
    K_DECLARE_CLASS_IDENTITY(KObject, KPlug)
public:
    enum kObjectFlags : std::uint32_t {
        /// Set on every new object, and again on one whose place another has taken.
        kMayBeMergedAway = 0x2,
        kNoUserProperties = 0x20,
        kNamedInEntity = 0x20000,
        kDefaultObjectFlags = 0x2B3DF,
    };
    enum kObjectStatusFlags : std::uint32_t {
        kBeingDestructed = 0x8,
        /// A walk over the graph has come by and not finished yet.
        kVisited = 0x10,
        /// Someone keeps the full name; ListedNameChangeCount tells when one has changed.
        kNameListed = 0x20,
    };
    enum kSelectFlags : int { kSelected = 0x1, kMarked = 0x2 };
    enum kParentType : int { kDirectParent = 0x1, kAnyAncestor = 0x2, kParentsOfAnyClass = 0x4 };
    enum kObjectSetFindType : int { kFindName = 0, kFindFullName = 1 };
    enum kPropertiesTransferType : int {
        kTransferStatic = 0x1,
        kCloneUser = 0x4,
        kTransferUser = 0x8,
        kTransferConnections = 0x10,
    };
    enum kMergePasses : int {
        kMergeValues = 0x2,
        kMergeDestinations = 0x4,
        kMergeSources = 0x8,
        kMergeDeselect = 0x10,
        kMergeReplace = 0x40,
    };
    enum kRelation : int { kRelationSources = 1, kRelationDestinations = 2 };

    static constexpr int ClassGroupId = 1;
    static constexpr const char* ClassGroupName = "";

    KObject();
    /// Named by a full name and, when an entity is given, a member of it.
    KObject(const char* fullName, KEntity* entity);
    ~KObject() override;

    void* IQuery(unsigned long interfaceId, int request = 0) override;
    int GetClassGroupId() const override { return ClassGroupId; }
    const char* GetClassGroupName() const override { return ClassGroupName; }

    /// Enters the world, when there is one.
    void Construct(KWorld* world) override;
    void Destruct() override;
    void SystemAttach() override;
    void SystemDetach() override;
    void WorldDetach();

    // Plug notifications, turned into object notifications.

    bool IsInReplace(KPlug* plug, KPlug* other) override;
    bool IsInState(kPlugState state) override;
    bool PlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                        const void* previous, int value) override;
    bool PlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                         const void* previous, int value) override;
    bool PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                    kConnectionType type, KPlug* extra) override;
    /// Destroys a reference property that has lost what it referred to.
    void PlugCleanUp(KPlug* plug) override;
    int GetOwnedPlugCount() override { return mProperties.GetCount(); }
    KPlug* GetOwnedPlug(int index) override { return mProperties[index]; }

    virtual void DestructProperties();
    /// Disconnects the object and its properties from everything but the object's entity.
    virtual void DisconnectAll();
    virtual void ResetToDefault();
    /// Only notes the entity; the entity makes the connection.
    virtual void EntitySet(KEntity* entity);

    // Names. An object has a name and a prefix, each as it was given and as the entity keeps it unique.

    /// The class whose objects give their prefix to this one; -1 for none.
    virtual int GetPrefixClassId() { return -1; }
    virtual void SetObjectName(const char* name);
    virtual const char* GetObjectName();
    virtual void SetObjectPrefixName(const char* prefix);
    virtual void SetObjectUniqueName(const char* name);
    virtual void SetObjectUniquePrefixName(const char* prefix);
    virtual void SetObjectFullName(const char* fullName);
    virtual void SetDirtyName(bool recursive);

    const char* GetObjectOriginalName();
    const char* GetObjectPrefixName();
    const char* GetObjectOriginalPrefixName();
    KString GetObjectFullPrefixName();
    KString GetObjectFullOriginalPrefixName();
    /// Class group, prefixes and name; valid until the next change of a name.
    const char* GetObjectFullName();
    KString GetObjectFullOriginalName();
    KString GetObjectLabelName(bool fullPrefix);
    KString GetObjectReferenceName();
    const char* GetObjectEntityName();
    bool IsNameDirty() const { return mFullNameDirty; }
    void RecursiveNotifyChildPrefixModification(const char* text, kPlugAction action);
    KString& ExtractUniqueChildPrefix(const KString& parentPath, const KString& childPrefix, KString& out);

    // Object notifications.

    virtual bool EntityNotify(kEntityEventType event, KObject* object, const char* text, int index);
    virtual bool ObjectSetNotify(kEntityEventType event, KObject* sender, KObject* object, const char* text);
    virtual bool ObjectTransactionBegin();
    virtual bool ObjectTransactionEnd();
    virtual KObject* ObjectClone(const char* name, bool, bool);
    virtual bool SetSelectFlag(int flags);
    virtual bool ListNotify(KObject* list, kObjectListEvent event, KObject* object, int index);
    virtual bool ObjectTreeNotify(KPlug* plug, kObjectListEvent event, KObject* object, int index);
    virtual bool ChildrenListNotify(kObjectListEvent event, KObject* child, int index);
    virtual bool ParentListNotify(kObjectListEvent event, KObject* parent, int index);
    virtual bool PropertyNotify(kObjectListEvent event, KProperty* property, bool dynamic, const char* text);

    virtual bool EvaluationStateInit(KEvaluationState* state, KEvaluationState* reference);
    virtual bool EvaluationStateFree(KEvaluationState* state);

    // Properties, in the order in which they were added. A name may occur more than once; the first counts.

    int GetPropertyCount() const { return mProperties.GetCount(); }
    KProperty* GetProperty(int index) const { return mProperties[index]; }
    /// Makes room for as many.
    void ReserveProperties(int count) { mProperties.Reserve(std::max(count, GetPropertyCount())); }
    KProperty* FindPropertyByName(const char* name);
    /// Makes and lists a dynamic property; null when the type has no value or the object takes no user
    /// properties. A taken name gets a number, or gives the property that has it.
    virtual KProperty* CreatePropertyFromType(const char* name, kPropertyType type,
                                              KDataType* dataType = nullptr, bool animatable = false,
                                              bool user = false, KProperty* referenced = nullptr,
                                              bool returnExisting = false);
    virtual int PropertyAddToList(KProperty* property);
    /// Binds a static property to the object and lists it, as the object's class does with its members.
    void AddMember(KProperty& member, const KPropertyDescription& description);
    /// Takes the property off the list without destroying it.
    virtual bool PropertyIndexRemoveFromList(int index);
    /// Takes it off the list; a dynamic property is destroyed, a static one disconnected.
    virtual bool PropertyIndexDestroy(int index);
    virtual void CleanUpPropertyBeforeRemove(KProperty* property);
    virtual KProperty* AddUserReferenceProperty(KProperty* property, const char* name);
    virtual KProperty* CloneUserProperty(KProperty* property);
    virtual void TransferPropertiesFrom(KObject& source, kPropertiesTransferType kinds);
    virtual void TransferStaticPropertiesFrom(KObject& source);
    virtual void TransferConnectionPropertiesFrom(KObject& source);
    virtual void TransferUserPropertiesFrom(KObject& source);

    bool PropertyRemoveFromList(KProperty* property);
    bool PropertyDestroy(KProperty* property);
    /// Reuses a temporary property of the same kind, else makes one.
    KProperty* CreateDynamicProperty(const char* name, kPropertyType type, KDataType* dataType,
                                     bool animatable, bool* created = nullptr);
    KProperty* CreatePropertyFromPropInfo(KPropertyInfo* info, KProperty* referenced, bool returnExisting);

    int GetUserPropertyCount();
    KProperty* GetUserProperty(int index);
    bool RemoveUserProperty(int index);
    bool RemoveUserProperty(KProperty* property);
    void CloneUserProperties(KObject* source);
    int GetUserReferencePropertyIndexBasedOnOriginal(KProperty* original);
    KProperty* GetUserReferencePropertyBasedOnOriginal(KProperty* original);

    // Merging one object over another.

    virtual bool EditMergeConflicts(IMergeManager& manager);
    virtual bool CanMergeOverNow(KObject& other, IMergeManager& manager, KString* reason);
    virtual bool MergeOver(KObject& other, kMergePasses passes, IApplyManager& apply, KMergeInfo& info);
    virtual bool MergeOverCustom(bool, IApplyManager& apply, KMergeInfo& info);
    virtual bool AcceptMergeSrc(KPlug* plug);
    virtual bool AcceptMergeDst(KPlug* plug);
    virtual bool SubstituteRelation(kRelation relation, KObject& self, KObject& other, KMergeInfo& info);
    virtual void MergeCleanup(IApplyManager& apply);
    virtual bool IsMergeableSrc(KPlug* plug);
    virtual bool IsMergeable();
    virtual bool CustomConflict();

    // Flags.

    bool HasObjectFlags(std::uint32_t flags) const { return (mObjectFlags & flags) != 0; }
    bool HasAllObjectFlags(std::uint32_t flags) const { return (mObjectFlags & flags) == flags; }
    std::uint32_t EnableObjectFlags(std::uint32_t flags) { return mObjectFlags |= flags; }
    std::uint32_t DisableObjectFlags(std::uint32_t flags) { return mObjectFlags &= ~flags; }
    void RecursiveSetObjectFlag(std::uint32_t flags, bool set);
    void SetObjectStatusFlag(std::uint32_t flags, bool set);
    bool GetObjectStatusFlag(std::uint32_t flags) const { return (mStatusFlags & flags) != 0; }
    void ClearObjectStatusFlags() { mStatusFlags = 0; }

    // Selection and entity.

    int GetSelectFlags() const { return mSelectFlags; }
    bool IsSelected() const { return (mSelectFlags & kSelected) != 0; }
    /// The later the selection, the greater the number.
    int GetSelectOrder() const { return mSelectOrder; }
    void HardSelect();
    void Focus();
    bool IsFocused();
    KEntity* GetEntity() const;
    bool IsPartOfEntity(KEntity* entity);
    /// Whether nothing but the entity uses the object.
    bool IsOrphan();

    // Children and parents.

    void ClearChildren();
    void ObjectDetachChildren() { ClearChildren(); }
    void ObjectDestroyChildren();
    void ObjectDetachParents();
    /// The child's position among the children.
    int ObjectFindIndex(KObject* child);
    KObject* FindByName(const char* name, kObjectSetFindType findType, int classId = -1);
    bool IsParentOf(KObject* object, kParentType type, int classId = -1, const KStackItem* stack = nullptr);
    bool HasConnection(KPlug::kDirection direction);

    // A record of the connections of the object and its properties.

    void BackupConnections();
    void RestoreConnections();

    // Listeners hear KObjectTreeEvent.

    bool Register(ICallback* callback, KEventHandler handler);
    bool Unregister(ICallback* callback, KEventHandler handler);

    // Data that differs from evaluation to evaluation.

    // Null when no memory is left.
    KEvaluationState* AllocState(int index);
    KEvaluationState* GetEvaluationState(int index);
    KEvaluationState* GetEvaluationState(KEvaluateInfo* info, KStateMember* member);
    int StateMemberAdd(KStateMember* member, int size, int& out);
    bool StateMemberRemove(KStateMember* member);
    void ClearStates();

    static int GetComponentClassId();

    /// The plug as an object, or null when it is none.
    static KObject* Cast(KPlug* plug) {
        return plug && plug->Is(ClassId) ? static_cast<KObject*>(plug) : nullptr;
    }

    static int GlobalSelectOrderId;
    static int ListedNameChangeCount;

private:
    friend class KEntity;
    friend class KProperty;
    friend class KWorld;

    using NameField = KString* KObject::*;
    bool NotifyConnection(kPlugAction action, KPlug* plug, KObject* other, int index);
    void RecordReplacement(kPlugAction action, KPlug* plug, KPlug* other, KPlug* replacement);
    void AdoptPrefix(KObject* child);
    void AppendParentPath(int prefixClassId, const KStackItem* visited, KString& path);
    KString RemoveParentPrefix(const KString& prefix);
    /// Stores the text in the fields and tells of it before and after; false when a listener ended the
    /// object.
    bool ChangeName(kEntityEventType before, kEntityEventType after, const KString& given, kPlugAction action,
                    const KString& text, const KString& previous, std::initializer_list<NameField> fields);
    void SetNameField(NameField field, const char* text);
    const char* GetNameField(NameField field) const;
    KObject* GetPrefixParent();
    KString GetFullPrefix(NameField field);
    KString ComposeFullName(NameField prefix, NameField name);
    static void DisconnectProperty(KProperty* property);

    /// What a long list of properties is searched with.
    struct PropertyIndex;
    bool HasPropertyIndex();
    void AddToPropertyIndex(KProperty* property);
    /// Before the property is renamed or leaves the list.
    void RemoveFromPropertyIndex(KProperty* property);
    void AddRenamedToPropertyIndex(KProperty* property);
    void ForgetPropertyIndex();
    bool IsPropertyNameTaken(const char* name, const KProperty* except);
    KString FindFreePropertyName(const KString& name, int numberStart, int number, KProperty* except);
    template <typename Copy> void TransferPlainPropertiesFrom(KObject& source, Copy copy);

    KWorld* mWorld = nullptr;
    int mWorldIdentifier = -2;
    HdlKObject mEntity;
    KString* mName = nullptr;
    KString* mOriginalName = nullptr;
    KString* mPrefix = nullptr;
    KString* mOriginalPrefix = nullptr;
    KString* mFullName = nullptr;
    bool mFullNameDirty = true;
    RegisterEntryList* mListeners = nullptr;
    int mLoadCount = 0;
    std::uint32_t mObjectFlags = kDefaultObjectFlags;
    std::uint32_t mStatusFlags = 0;
    int mSelectFlags = 0;
    int mSelectOrder = 0;
    /// Null without a replacement in progress, respectively without evaluation data.
    KArrayTemplate<KReplaceActionInfo>* mReplacements = nullptr;
    KArrayTemplate<KEvaluationState*>* mStates = nullptr;
    int mStateDataSize = 0;
    KArrayTemplate<KProperty*> mProperties;
    /// Made when a long list is searched by name for the first time.
    PropertyIndex* mPropertyIndex = nullptr;
};

/// What the look-ups of object lists return when they find nothing.
extern const HdlKObject NullHandle;
extern const HdlKObject HdlNull;

/// Process-wide marks of the project; a modified project is not empty.
#pragma GCC visibility push(default) // loaded libraries call these
bool Object_GetProjectEmpty();
void Object_SetProjectEmpty(bool empty);
bool Object_GetProjectModified();
void Object_SetProjectModified(bool modified);
#pragma GCC visibility pop

// Full names: entity ":::" group "::" prefix ":" name, every part but the name optional.

bool ExtractNameParts(const char* fullName, KString& entity, KString& group, KString& prefix, KString& name);
KString MakeFullName(const char* entity, const char* group, const char* prefix, const char* name);
void MakeFullEntityName(KObject* object, KString& out);
void ConcatPrefixes(KString& out, const char* parentPrefix, const char* ownPrefix);

/// Appends the owners that are not in the list yet; true when there was one.
bool GetPropertyOwnerList(KArrayTemplate<KProperty*>& properties, KArrayTemplate<KObject*>& owners);

} // namespace ozaplugins_200602_KBaselib
