#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kbitset.h"
#include "kbaselib/kmpmutex.h"

namespace ozaplugins_200602_KBaselib {

class KObject;
class KProperty;
class KWorld;

/// A reference-counted state of a world. States form a tree; a state keeps its parent. One that outlives its
/// world has no index any more.
class KWorldState {
public:
    K_SDK_ALLOCATED

    enum kType : int { kPlain = 0, kWithCompanion = 1 };

    static KWorldState* Create(KWorld* world, kType type, KWorldState* parent);
    KWorldState(const KWorldState&) = delete;
    KWorldState& operator=(const KWorldState&) = delete;

    /// A plain state below this one.
    KWorldState* Clone();
    /// Drops one reference; the last one ends the state.
    void Release();
    /// Whether the state has a companion.
    bool Swap() const { return mCompanion != nullptr; }
    void Add(KWorldState* child) { mChildren.Add(child); }
    void Remove(KWorldState* child) { mChildren.RemoveIt(child); }

    int GetIndex() const { return mIndex; }
    KWorldState* GetParent() const { return mParent; }
    int GetGeneration() const { return mGeneration; }
    int GetCloneCount() const { return mCloneCount; }
    int GetIdentifier() const { return mIdentifier; }

private:
    friend class KWorld;

    KWorldState(KWorld* world, kType type, KWorldState* parent);
    ~KWorldState();

    KWorld* mWorld;
    int mReferences = 1;
    int mIndex = -1;
    KWorldState* mCompanion = nullptr;
    KWorldState* mParent;
    KArrayTemplate<KWorldState*> mChildren;
    int mGeneration;
    int mCloneCount = 1;
    int mIdentifier;
};

/// The registry of the live objects: each gets the lowest free identifier, and so do those of its properties
/// that ask for one. The base library has one current world while it runs. A world that ends lets its objects
/// go.
class KWorld {
public:
    K_SDK_ALLOCATED

    static KWorld* Create() { return new KWorld; }
    void Destroy() { delete this; }
    KWorld(const KWorld&) = delete;
    KWorld& operator=(const KWorld&) = delete;

    static KWorld* GetCurrent();
    static void SetCurrent(KWorld* world);

    void LockWorld() { mLock.Lock(); }
    void UnlockWorld() { mLock.Unlock(); }

    int RegisterObject(KObject* object);
    void UnregisterObject(KObject* object);
    int GetObjectTableSize() const { return mObjects.GetCount(); }
    KObject* GetObject(int identifier) const { return mObjects[identifier]; }

    /// The properties that carry KPropertyInfo::kInWorld.
    void RegisterObjectProperties(KObject* object);
    void UnregisterObjectProperties(KObject* object);
    /// One property, whatever its flag, until it ends or the world does. One that is in a world already stays
    /// there, and past 32,768 properties a further one is not taken.
    void RegisterProperty(KProperty* property);
    void UnregisterProperty(KProperty* property);
    /// Takes a property that ends out of the world that it is in.
    static void PropertyEnds(KProperty* property);

    int RegisterState(KWorldState* state);
    void UnregisterState(KWorldState* state);

protected:
    KWorld();
    virtual ~KWorld();

private:
    KMpMutex mLock;
    KBitSet mStateIndices;
    KArrayTemplate<KWorldState*> mStates;
    KBitSet mObjectIdentifiers;
    KArrayTemplate<KObject*> mObjects;
    KBitSet mPropertyIdentifiers;
    KArrayTemplate<KProperty*> mProperties;
    /// Every world begins with two states.
    KWorldState* mStandingStates[2];
    KWorld* mNextWorld;
};

} // namespace ozaplugins_200602_KBaselib
