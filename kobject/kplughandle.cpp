/*
 * Backs weak handles with pooled entries that outlive the plugs they stand for. An entry comes off
 * a free list for a plug and goes back marked dead when that plug gives it up. A handle keeps the
 * entry's address and a copy of its identifier; once the two identifiers differ, the plug is gone.
 * The pool and the start count are global, so they survive the manager, which the first start
 * creates and the last stop deletes.
 */
#include "kobject/kplughandle.h"

#include "kobject/kplug.h"

namespace ozaplugins_200602_KBaselib {

namespace {

constexpr int kEntriesPerBlock = 10240;

struct EntryBlock {
    K_SDK_ALLOCATED

    EntryBlock* Next;
    KHdlEntry Entries[kEntriesPerBlock];
};

// Handles and plugs may outlive any stop of the library.
constinit EntryBlock* gBlocks = nullptr;
constinit KHdlEntry* gFirstFree = nullptr;
constinit int gPlugSystemStarts = 0;

/// Runs behind the destructors of all static objects, also when a plug-in that holds this code is unloaded.
[[gnu::destructor(101)]] void DeleteBlocks() {
    while (EntryBlock* block = gBlocks) {
        gBlocks = block->Next;
        delete block;
    }
}

void PutOnFreeList(KHdlEntry& entry) {
    entry.Identifier = KHdlEntry::kDeadIdentifier;
    entry.PlugOrNextFree = gFirstFree;
    gFirstFree = &entry;
}

void PutOnFreeList(EntryBlock& block) {
    // Backwards, so that entry 0 ends up at the head and a new block is handed out in ascending
    // order.
    for (int i = kEntriesPerBlock - 1; i >= 0; --i)
        PutOnFreeList(block.Entries[i]);
}

} // namespace

KHdlManager* HdlKPlug::Global_ObjectHdlManager = nullptr;

KHdlManager::~KHdlManager() {
    KMpMutexLock lock(mLock);
    // The list is rebuilt from all blocks, so entries still in use die too. A plug that frees its
    // entry afterwards fails the IsOf test, which keeps the entry from being linked twice.
    gFirstFree = nullptr;
    for (EntryBlock* block = gBlocks; block; block = block->Next)
        PutOnFreeList(*block);
}

KHdlEntry* KHdlManager::AllocateHdl(KPlug* plug, int identifier) {
    KMpMutexLock lock(mLock);
    if (!gFirstFree) {
        auto* block = new EntryBlock;
        if (!block)
            return nullptr;
        block->Next = gBlocks;
        gBlocks = block;
        PutOnFreeList(*block);
    }

    KHdlEntry* entry = gFirstFree;
    gFirstFree = static_cast<KHdlEntry*>(entry->PlugOrNextFree);
    entry->Identifier = identifier;
    entry->PlugOrNextFree = plug;
    return entry;
}

void KHdlManager::FreeHdl(KHdlEntry* entry, const KPlug* plug) {
    KMpMutexLock lock(mLock);
    if (entry->IsOf(plug))
        PutOnFreeList(*entry);
}

HdlKPlug::HdlKPlug(KPlug* plug) : mEntry(plug ? plug->GetPlugHdl() : nullptr) {
    mIdentifier = mEntry ? mEntry->Identifier : 0;
}

void HdlKPlug::HdlManagerInitMultithread() { Global_ObjectHdlManager = new KHdlManager; }

void HdlKPlug::HdlManagerCloseMultithread() {
    delete Global_ObjectHdlManager;
    Global_ObjectHdlManager = nullptr;
}

int KPlug_Init() {
    if (gPlugSystemStarts == 0)
        HdlKPlug::HdlManagerInitMultithread();
    return ++gPlugSystemStarts;
}

void KPlug_Terminate() {
    // A stop without a start is ignored, so the count does not fall below 0.
    if (gPlugSystemStarts == 0 || --gPlugSystemStarts > 0)
        return;
    KPlug_ReleaseSDKClasses();
    HdlKPlug::HdlManagerCloseMultithread();
}

void KPlug_Check() {}

} // namespace ozaplugins_200602_KBaselib
