#pragma once

#include "kobject/kobject.h"

namespace ozaplugins_200602_KBaselib {

/// Holds another object, and destroys it at its own end when it owns it.
class KQvObjectHolder {
public:
    KQvObjectHolder() = default;
    ~KQvObjectHolder();
    KQvObjectHolder(const KQvObjectHolder&) = delete;
    KQvObjectHolder& operator=(const KQvObjectHolder&) = delete;

    /// An object held before is let go, not destroyed.
    void SetQvObject(IKObject* object, bool owning) {
        mObject = object;
        mOwning = owning;
    }
    IKObject* GetQvObject() const { return mObject; }

private:
    IKObject* mObject = nullptr;
    bool mOwning = false;
};

/// Anything that has a holder.
class IQvObjectHolder : public IKObject {
public:
    virtual KQvObjectHolder* GetQvHolder() = 0;

protected:
    ~IQvObjectHolder() = default;
};

/// An object that holds another one.
class KQvObject : public KObject, public IQvObjectHolder {
    K_DECLARE_CLASS(KQvObject, KObject)
public:
    using KObject::KObject;
    void* IQuery(unsigned long interfaceId, int request = 0) override;
    void Destroy(bool force = false) override { KObject::Destroy(force); }
    KQvObjectHolder* GetQvHolder() override { return &mHolder; }

private:
    KQvObjectHolder mHolder;
};

} // namespace ozaplugins_200602_KBaselib
