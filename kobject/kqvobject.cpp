/*
 * Ends a held object along with its owning holder, and answers queries for the holder interface.
 */
#include "kobject/kqvobject.h"

#include <utility>

namespace ozaplugins_200602_KBaselib {

K_DEFINE_CLASS(KQvObject, KObject)

KQvObjectHolder::~KQvObjectHolder() {
    // Both members are cleared before Destroy, so nothing that it calls can find the object here
    // again.
    IKObject* object = std::exchange(mObject, nullptr);
    if (object && std::exchange(mOwning, false))
        object->Destroy();
}

void* KQvObject::IQuery(unsigned long interfaceId, int request) {
    return interfaceId == kInterfaceQvObjectHolder ? static_cast<IQvObjectHolder*>(this)
                                                   : KObject::IQuery(interfaceId, request);
}

} // namespace ozaplugins_200602_KBaselib
