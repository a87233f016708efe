#pragma once

#include "kbaselib/kaddressmap.h"
#include "kbaselib/kalloc.h"
#include "kbaselib/knamespaces.h"
#include "ozafilesdk/nodes/kozaorderedlist.h"

#include <cstdint>

namespace ozaplugins_200602 {

class KOzaManaged;
class KOzaSdkManager;
class KOzaUserProperty;

/// Whoever keeps a pointer to an object of the SDK that he does not own.
class IKOzaReferrer {
public:
    /// Called once for each object that goes, just before it does: forget every pointer to it. Do not change
    /// anything else.
    virtual void ObjectDestroyed(KOzaManaged& object) = 0;

    /// The object has begun to use another one, or no longer does: a texture its clip.
    virtual void UseChanged(KOzaManaged& object, KOzaManaged& used, bool isUsed);

protected:
    ~IKOzaReferrer() = default;
};

/// What all objects of the SDK share: a manager made them and destroys them, and when one goes, those who
/// still point at it are told.
class KOzaManaged {
public:
    K_SDK_ALLOCATED

    KOzaManaged() = default;
    KOzaManaged(const KOzaManaged&) {}
    KOzaManaged& operator=(const KOzaManaged&) { return *this; }
    virtual ~KOzaManaged() { TellReferrers(); }

    /// Registers somebody who points at the object. He registers once for each pointer, or once for all, and
    /// takes back as often as he registered before he goes himself.
    ///
    /// False when no memory is left: he would not hear of the end, and must not keep the pointer.
    [[nodiscard]] bool AddReferrer(IKOzaReferrer* referrer);
    void RemoveReferrer(IKOzaReferrer* referrer);

    /// Tells the referrers that the object goes. The manager does it while the object is still whole; what is
    /// destroyed without a manager does it at the latest in its destructor.
    void TellReferrers();

    /// Tells them that the object uses another one, or no longer does.
    void TellReferrersOfUse(KOzaManaged& used, bool isUsed);

private:
    friend class KOzaSdkManager;

    /// The user property of that name that the object is or has published; null when there is none.
    virtual KOzaUserProperty* FindCreatedProperty(const char*) { return nullptr; }

    void ForgetReferrer(IKOzaReferrer* referrer);
    void ReleaseEmptyMap();

    KOzaPlace mManagerPlace;
    /// The manager counts what it makes; 0 when it did not make the object.
    std::uint64_t mCreationNumber = 0;
    /// In the order in which user properties came to be.
    KOzaPlace mPropertyPlace;
    /// The referrers, with the number of their pointers; made with the first.
    ozaplugins_200602_KBaselib::KAddressMap<IKOzaReferrer, int>* mReferrers = nullptr;
};

} // namespace ozaplugins_200602
