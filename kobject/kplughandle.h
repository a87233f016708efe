#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kmpmutex.h"

namespace ozaplugins_200602_KBaselib {

class KObject;
class KPlug;

/// One plug's entry in the handle manager: the plug while it is in use, the next free entry otherwise.
struct KHdlEntry {
    /// What the entry of a destroyed plug carries, so that no handle matches it any more.
    static constexpr int kDeadIdentifier = 0x5A5A5A5A;

    int Identifier;
    void* PlugOrNextFree;

    bool IsOf(const KPlug* plug) const {
        return Identifier != kDeadIdentifier && PlugOrNextFree == static_cast<const void*>(plug);
    }
};

/// The process-wide pool of handle entries.
///
/// Its blocks stay as long as this code is loaded, so a handle or plug that outlives a stop of the library
/// still points at memory that tells it the truth; the stop marks every entry dead.
class KHdlManager {
public:
    K_SDK_ALLOCATED

    KHdlManager() = default;
    ~KHdlManager();
    KHdlManager(const KHdlManager&) = delete;
    KHdlManager& operator=(const KHdlManager&) = delete;

    /// Null when no memory is left.
    KHdlEntry* AllocateHdl(KPlug* plug, int identifier);

    /// Gives the entry back when it is still the plug's own.
    void FreeHdl(KHdlEntry* entry, const KPlug* plug);

private:
    KMpMutex mLock;
};

/// A weak reference to a plug, which knows at any time whether the plug still exists.
class HdlKPlug {
public:
    HdlKPlug() = default;
    /// Null gives the null handle. The plug gets an entry when it has none.
    HdlKPlug(KPlug* plug);

    bool IsValid() const { return Global_ObjectHdlManager && mEntry && mEntry->Identifier == mIdentifier; }

    /// The plug, or null when it is gone.
    KPlug* GetPlug() const { return IsValid() ? static_cast<KPlug*>(mEntry->PlugOrNextFree) : nullptr; }

    bool operator==(const HdlKPlug& other) const {
        return mIdentifier == other.mIdentifier && mEntry == other.mEntry;
    }

    static void HdlManagerInitMultithread();
    static void HdlManagerCloseMultithread();

    /// Null while the plug system is stopped; no handle is valid then.
    static KHdlManager* Global_ObjectHdlManager;

private:
    int mIdentifier = 0;
    KHdlEntry* mEntry = nullptr;
};

/// A handle of an object of a known class.
template <typename T> class HdlKObjectTemplate : public HdlKPlug {
public:
    HdlKObjectTemplate() = default;
    HdlKObjectTemplate(T* object) : HdlKPlug(object) {}
    /// The same plug, known to be of this class.
    explicit HdlKObjectTemplate(const HdlKPlug& handle) : HdlKPlug(handle) {}
    /// A handle of a derived class serves as one of its base.
    template <typename Derived>
    HdlKObjectTemplate(const HdlKObjectTemplate<Derived>& other) : HdlKPlug(other) {}

    /// The object, or null when it is gone.
    T* Get() const { return static_cast<T*>(GetPlug()); }
};

using HdlKObject = HdlKObjectTemplate<KObject>;

/// Reference-counted start and stop of the plug system; both return or keep the count of outstanding starts.
int KPlug_Init();
void KPlug_Terminate();
void KPlug_Check();

} // namespace ozaplugins_200602_KBaselib
