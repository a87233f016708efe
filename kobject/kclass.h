#pragma once

#include "kobject/kinterface.h"

namespace ozaplugins_200602_KBaselib {

class KPlug;

/// The class identifier that stands for no class, and the one whose filter accepts every plug.
inline constexpr int K_CLASS_NONE = 0;
inline constexpr int K_CLASS_ANY = -1;

/// Tests whether a plug is of a class.
///
/// The filter reads the identifier through a reference, so one that was made before its class registered
/// answers correctly afterwards.
class KPlugFilter {
public:
    constexpr explicit KPlugFilter(const int& classId) : mClassId(classId) {}
    virtual ~KPlugFilter() = default;

    /// The filter of the class "None" accepts everything, null included.
    virtual bool Is(const KPlug* plug) const;
    virtual bool IsEqual(const KPlugFilter* other) const;
    virtual bool IsEqual(int classId) const;
    virtual int GetFilterClassId() const;

private:
    const int& mClassId;
};

using KClassCreator = IKObject* (*)(IKObject* owner, const char* name, void* data);

/// Names a class of the object model, its parent and its filter. The name is not copied.
class KClassDefinition {
public:
    constexpr KClassDefinition(int& classId, const char* name, KClassDefinition* parent,
                               KClassCreator creator = nullptr, bool madeAtRunTime = false)
        : mClassId(classId), mParent(parent), mFilter(classId), mName(name), mMadeAtRunTime(madeAtRunTime),
          mCreator(creator) {}

    int GetClassId() const { return mClassId; }
    const char* GetName() const { return mName; }
    KClassDefinition* GetParent() const { return mParent; }
    KPlugFilter* GetFilter() { return &mFilter; }
    KClassCreator GetCreator() const { return mCreator; }
    bool IsMadeAtRunTime() const { return mMadeAtRunTime; }

private:
    int& mClassId;
    KClassDefinition* mParent;
    KPlugFilter mFilter;
    const char* mName;
    bool mMadeAtRunTime;
    KClassCreator mCreator;
};

/// Enters a class in the process-wide table and returns its identifier; -1 asks for the next free one.
/// Returns 0 when the table is full.
int KPlug_RegisterClassId(KClassDefinition* definition, int classId);

/// Makes and registers a class without parent at run time; it goes when the plug system stops.
int KPlug_RegisterSDKClassId(const char* name);

/// -1 yields the next group number, any other value comes back unchanged.
int KPlug_RegisterClassGroupId(const char* name, int groupId);

/// The first class of exactly that name; 0 when there is none.
int KPlug_GetClassId(const char* name);

/// Null for an identifier without a class.
KClassDefinition* KPlug_GetClassDefinition(int classId);
KPlugFilter* KPlug_GetFilter(int classId);

/// Forgets the classes that were made at run time.
void KPlug_ReleaseSDKClasses();

/// Declares the identity of a class of the object model and its destructor: put it first in the class, and
/// K_DEFINE_CLASS into its source. The class group is inherited from KObject or KPlug.
///
/// The destructor announces the end of the object while all of it still exists. What has to happen at that
/// moment belongs into Destruct, what members own goes by itself.
#define K_DECLARE_CLASS(Class, Parent)                                                                       \
public:                                                                                                      \
    ~Class() override { DestructOnce(); }                                                                    \
    K_DECLARE_CLASS_IDENTITY(Class, Parent)

/// The identity alone, for a class that writes its destructor itself: one that begins with DestructOnce().
#define K_DECLARE_CLASS_IDENTITY(Class, Parent)                                                              \
public:                                                                                                      \
    static int ClassId;                                                                                      \
    static ::ozaplugins_200602_KBaselib::KClassDefinition ClassDefinition;                                   \
    bool Is(int classId) const override { return classId == ClassId || Parent::Is(classId); }                \
    int GetClassId() const override { return ClassId; }                                                      \
    const char* GetClassIdName() const override { return ClassDefinition.GetName(); }                        \
    ::ozaplugins_200602_KBaselib::KClassDefinition* GetClassDefinition() const override {                    \
        return &ClassDefinition;                                                                             \
    }                                                                                                        \
                                                                                                             \
private:

/// Registers the class when the library is loaded. The definition itself needs no code to run, so classes may
/// register in any order.
#define K_DEFINE_CLASS(Class, Parent)                                                                        \
    constinit ::ozaplugins_200602_KBaselib::KClassDefinition Class::ClassDefinition(                         \
        Class::ClassId, #Class, &Parent::ClassDefinition);                                                   \
    int Class::ClassId = ::ozaplugins_200602_KBaselib::KPlug_RegisterClassId(                                \
        &Class::ClassDefinition, ::ozaplugins_200602_KBaselib::K_CLASS_ANY);

} // namespace ozaplugins_200602_KBaselib
