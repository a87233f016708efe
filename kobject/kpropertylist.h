#pragma once

#include "kobject/kevent.h"
#include "kobject/kobject.h"

namespace ozaplugins_200602_KBaselib {

/// A property that holds a list instead of a value. The operations on raw list data are there for other kinds
/// of list; object lists have an interface of their own.
class KPropertyList : public KProperty {
public:
    KPropertyList() : KPropertyList(kDescription) {}

    virtual void GetListData(int index, void* data);
    virtual void SetListData(int index, const void* data);
    virtual void ClearListData();
    virtual bool BeginChangeListData();
    virtual void EndChangeListData();

protected:
    explicit KPropertyList(const KPropertyDescription& description) : KProperty(description) {}

private:
    static constexpr KPropertyDescription kDescription{.Flags = KPropertyInfo::kPropertyList};
};

/// What every list of objects can do.
class KPropertyObjectList_Abstract : public KPropertyList {
public:
    KPropertyObjectList_Abstract() = default;

    virtual int GetCount() = 0;
    /// Null for an entry that is no object.
    virtual KObject* GetAt(int index) = 0;
    virtual bool Add(KObject* object) = 0;
    virtual bool SetAt(int index, KObject* object) = 0;
    virtual bool RemoveAt(int index) = 0;
    virtual bool InsertAt(int index, KObject* object) = 0;
    virtual bool Remove(KObject* object) = 0;
    virtual void Clear() = 0;
    /// Changes whenever the list may have changed.
    virtual int GetUpdateID() = 0;
    virtual void IncrementUpdateID() = 0;
    /// The class that the list accepts, -1 for any, and a number that the list's owner keeps with it.
    virtual void SetContentSpec(int contentValue, int classId) = 0;
    virtual void GetContentSpec(int& contentValue, int& classId) = 0;
    virtual int FindIndex(KObject* object) = 0;

    /// Whether both hold the same objects in the same order.
    static bool AreEqual(KPropertyObjectList_Abstract& a, KPropertyObjectList_Abstract& b);
    static void CopyPropertyList(KPropertyObjectList_Abstract& destination,
                                 KPropertyObjectList_Abstract& source);
    static void CopyContentSpec(KPropertyObjectList_Abstract& destination,
                                KPropertyObjectList_Abstract& source);

protected:
    using KPropertyList::KPropertyList;
};

/// A list of objects that are connected to the property itself: its sources, or its destinations when it
/// accepts no sources. The list does not own them, and an object that dies leaves it.
class KPropertyObjectList : public KPropertyObjectList_Abstract {
    K_DECLARE_CLASS(KPropertyObjectList, KProperty)
public:
    static constexpr const char* ClassName = "KPropertyObjectList";

    KPropertyObjectList() : KPropertyObjectList_Abstract(kDescription) {}
    /// A dynamic list in the owner's property list, which owns it.
    static KPropertyObjectList* Create(KObject* owner, const char* name, KPlug::kType plugType, int classId,
                                       int contentValue, KPlug::kDirection direction, kPropertyFlag flags);

    /// Marks the property as a list of objects; the argument is not used.
    void Init(KPropertyInfo*);

    int GetCount() override;
    KObject* GetAt(int index) override;
    KObject* operator[](int index) { return GetAt(index); }
    bool Add(KObject* object) override;
    bool SetAt(int index, KObject* object) override;
    bool RemoveAt(int index) override;
    bool InsertAt(int index, KObject* object) override;
    bool Remove(KObject* object) override;
    void Clear() override;
    int GetUpdateID() override { return mUpdateId; }
    void IncrementUpdateID() override;
    void SetContentSpec(int contentValue, int classId) override;
    void GetContentSpec(int& contentValue, int& classId) override;
    int FindIndex(KObject* object) override;

    bool PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                    kConnectionType type, KPlug* extra) override;

private:
    static constexpr KPropertyDescription kDescription{.Flags = KPropertyInfo::kPropertyList |
                                                                KPropertyInfo::kPropertyObjectList};

    bool IsOnSrcSide() const { return HasPlugFlags(kAcceptsSrc); }

    int mContentClassId = K_CLASS_ANY;
    int mContentValue = -1;
    int mUpdateId = 0;
};

/// A property through which listeners subscribe to one event of a source. The source is not owned.
class KPropertyEvent : public KProperty {
public:
    void Init(IRegister* source, int eventId, int value);
    void Add(ICallback* callback, KEventHandler handler);
    void Remove(ICallback* callback, KEventHandler handler);

private:
    IRegister* mSource = nullptr;
    int mEventId = 0;
    int mValue = 0;
};

/// A plug whose sources are of one type.
template <typename T> class KPlugListTemplate : public KPlugList {
public:
    T* Get(int index) { return static_cast<T*>(GetSrc(index)); }
    T* Get(int index, int classId) { return static_cast<T*>(GetSrc(index, classId)); }
};

} // namespace ozaplugins_200602_KBaselib
