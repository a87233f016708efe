#pragma once

#include "ozafilesdk/nodes/kozamanaged.h"

namespace ozaplugins_200602 {

/// A pointer to an object of the SDK that somebody else owns. It becomes null when the object goes. It
/// also is null when no memory is left to hear of that.
template <typename T> class KOzaReference final : private IKOzaReferrer {
public:
    KOzaReference(T* object = nullptr) { Set(object); }
    KOzaReference(const KOzaReference& other) { Set(other.mObject); }
    ~KOzaReference() { Set(nullptr); }
    KOzaReference& operator=(const KOzaReference& other) {
        Set(other.mObject);
        return *this;
    }

    operator T*() const { return mObject; }
    T* operator->() const { return mObject; }

private:
    void Set(T* object) {
        if (object == mObject)
            return;
        if (object && !object->AddReferrer(this))
            object = nullptr;
        if (mObject)
            mObject->RemoveReferrer(this);
        mObject = object;
    }
    void ObjectDestroyed(KOzaManaged&) override { mObject = nullptr; }

    T* mObject = nullptr;
};

} // namespace ozaplugins_200602
