/*
 * Keeps the registry of objects, properties and states for each world, and the reference-counted
 * tree of states. Each registry is a bit set of taken numbers beside a table of pointers, and
 * Enter and Leave keep the two in step. Registering an object brings its flagged properties along,
 * and unregistering it takes its properties out. Worlds are chained in a global list, so that a
 * property that ends can be looked for in all of them. The registering methods do not take the
 * world's lock; that is left to their callers.
 */
#include "kobject/kworld.h"

#include "kobject/kobject.h"

#include <limits>
#include <utility>

namespace ozaplugins_200602_KBaselib {

namespace {

constinit KWorld* gCurrentWorld = nullptr;
/// All worlds, the latest first.
constinit KWorld* gFirstWorld = nullptr;
// Runs on across all worlds, while an index is given out again after its state has ended.
constinit int gLastStateIdentifier = 0;

/// Takes the lowest free number and enters the item under it; -1 when no memory is left.
template <typename Item> int Enter(KBitSet& identifiers, KArrayTemplate<Item*>& table, Item* item) {
    // With 0, 1 and 3 taken this is 2. With 0 to 2 taken it is 3, and a table of three grows to
    // four.
    const int identifier = identifiers.GetFirstUnsetBit();
    if (identifier >= table.GetCount())
        table.SetCount(identifier + 1);
    if (!table.ValidateIndex(identifier) || !identifiers.SetBit(identifier))
        return -1;
    table[identifier] = item;
    return identifier;
}

/// Gives the number of the item back; false when it belongs to another world.
template <typename Item>
bool Leave(KBitSet& identifiers, KArrayTemplate<Item*>& table, int identifier, const Item* item) {
    // Numbers are counted per world, so the same number may stand for a different item here; only
    // the pointer tells.
    if (!table.ValidateIndex(identifier) || table[identifier] != item)
        return false;
    identifiers.UnsetBit(identifier);
    table[identifier] = nullptr;
    return true;
}

} // namespace

// States.

KWorldState::KWorldState(KWorld* world, kType type, KWorldState* parent)
    : mWorld(world), mParent(parent), mGeneration(parent ? parent->mGeneration : 1),
      mIdentifier(++gLastStateIdentifier) {
    if (parent) {
        // A child counts as a reference to its parent, so the parent can't end before it.
        ++parent->mReferences;
        parent->Add(this);
    }
    if (world)
        world->RegisterState(this);
    // The companion is a child of this state, which therefore starts with two references: its
    // creator's and the companion's.
    if (type == kWithCompanion)
        mCompanion = Create(world, kPlain, this);
}

KWorldState::~KWorldState() {
    if (mWorld)
        mWorld->UnregisterState(this);
    if (mParent) {
        mParent->Remove(this);
        mParent->Release();
    }
}

KWorldState* KWorldState::Create(KWorld* world, kType type, KWorldState* parent) {
    return new KWorldState(world, type, parent);
}

KWorldState* KWorldState::Clone() {
    ++mCloneCount;
    return Create(mWorld, kPlain, this);
}

void KWorldState::Release() {
    --mReferences;
    if (mReferences == 1 && mCompanion) {
        // The companion holds the last reference, which goes with it.
        KWorldState* companion = mCompanion;
        mCompanion = nullptr;
        // May delete this state, so no member may be used afterwards. From two references the
        // count falls to 1, the companion falls to 0, and its destructor releases this state,
        // which falls to 0 as well.
        companion->Release();
    } else if (mReferences == 0) {
        delete this;
    }
}

// Worlds.

KWorld::KWorld() : mLock(false), mNextWorld(std::exchange(gFirstWorld, this)) {
    // The registry members exist by now, so the two states can enter themselves in this world.
    for (KWorldState*& state : mStandingStates)
        state = KWorldState::Create(this, KWorldState::kPlain, nullptr);
}

KWorld::~KWorld() {
    // A standing state that still has children survives this and is cut off from the world further
    // down.
    for (KWorldState* state : mStandingStates) {
        if (state)
            state->Release();
    }

    // Objects, properties and states may outlive their world; they must not come back to it.
    for (KObject* object : mObjects) {
        // Leave sets the entry to null and does not shrink the table, so the loop can go on over
        // it.
        if (object)
            UnregisterObject(object);
    }
    for (KProperty* property : mProperties) {
        if (property)
            UnregisterProperty(property);
    }
    for (KWorldState* state : mStates) {
        // Otherwise the destructor of the state would call a world that is gone.
        if (state)
            state->mWorld = nullptr;
    }
    if (gCurrentWorld == this)
        gCurrentWorld = nullptr;
    KWorld** link = &gFirstWorld;
    // The walk needs no check for the end, as the constructor puts each world into the list.
    while (*link != this)
        link = &(*link)->mNextWorld;
    *link = mNextWorld;
}

KWorld* KWorld::GetCurrent() { return gCurrentWorld; }
void KWorld::SetCurrent(KWorld* world) { gCurrentWorld = world; }

int KWorld::RegisterObject(KObject* object) {
    // An object is in one world at a time. Registering it again in the same one frees its number
    // first.
    if (object->mWorld)
        object->mWorld->UnregisterObject(object);
    object->mWorldIdentifier = Enter(mObjectIdentifiers, mObjects, object);
    object->mWorld = this;
    RegisterObjectProperties(object);
    return object->mWorldIdentifier;
}

void KWorld::UnregisterObject(KObject* object) {
    if (object->mWorld != this)
        return;
    UnregisterObjectProperties(object);
    Leave(mObjectIdentifiers, mObjects, object->mWorldIdentifier, object);
    object->mWorld = nullptr;
    object->mWorldIdentifier = -1;
}

void KWorld::RegisterObjectProperties(KObject* object) {
    for (int i = 0; i < object->GetPropertyCount(); ++i) {
        if (object->GetProperty(i)->GetFlag(KPropertyInfo::kInWorld))
            RegisterProperty(object->GetProperty(i));
    }
}

void KWorld::UnregisterObjectProperties(KObject* object) {
    // The flag is not asked, since a property may have been registered on its own without it.
    for (int i = 0; i < object->GetPropertyCount(); ++i)
        UnregisterProperty(object->GetProperty(i));
}

void KWorld::RegisterProperty(KProperty* property) {
    KPropertyInfo* info = property->ChangePropertyInfo();
    // The number goes into a 16-bit field, so the free one is checked before Enter takes it:
    // 32,767 is the last that fits.
    if (info == property->GetPropertyInfo() && info->WorldIdentifier < 0 &&
        mPropertyIdentifiers.GetFirstUnsetBit() <= std::numeric_limits<std::int16_t>::max())
        info->WorldIdentifier = static_cast<std::int16_t>(Enter(mPropertyIdentifiers, mProperties, property));
}

void KWorld::UnregisterProperty(KProperty* property) {
    // Most properties are in no world, and a description of their own would cost each of them memory.
    const int identifier = property->GetPropertyInfo()->WorldIdentifier;
    // The description is changed only after Leave has found this very property in the table.
    if (identifier >= 0 && Leave(mPropertyIdentifiers, mProperties, identifier, property))
        property->ChangePropertyInfo()->WorldIdentifier = -1;
}

void KWorld::PropertyEnds(KProperty* property) {
    // A property does not know its world, so each world is asked; those that don't hold it leave
    // it alone.
    for (KWorld* world = gFirstWorld; world; world = world->mNextWorld)
        world->UnregisterProperty(property);
}

int KWorld::RegisterState(KWorldState* state) { return state->mIndex = Enter(mStateIndices, mStates, state); }

void KWorld::UnregisterState(KWorldState* state) {
    Leave(mStateIndices, mStates, state->mIndex, state);
    state->mIndex = -1;
}

} // namespace ozaplugins_200602_KBaselib
