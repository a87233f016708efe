#include "kobject/kpersistentclasses.h"

#include "kbaselib/ksets.h"
#include "kobject/kclass.h"

namespace ozaplugins_200602_KBaselib {

namespace {

constinit KSet* gPerClassIdPersistenceRegistry = nullptr;
constinit KSet* gPerClassNamePersistenceRegistry = nullptr;

void AddToRegistry(KSet*& registry, std::uintptr_t key) {
    if (!registry)
        registry = new KSet;
    if (registry)
        registry->Add(key, key);
}

void ReleaseRegistry(KSet*& registry) {
    delete registry;
    registry = nullptr;
}

void ResolveClassNames() {
    KSet* names = gPerClassNamePersistenceRegistry;
    for (int i = 0; names && i < names->GetCount(); ++i)
        RegisterNonManagedPersistentClass(
            KPlug_GetClassId(reinterpret_cast<const char*>(names->GetFromIndex(i))));
    ReleaseRegistry(gPerClassNamePersistenceRegistry);
}

} // namespace

bool RegisterNonManagedPersistentClass(int classId) {
    AddToRegistry(gPerClassIdPersistenceRegistry, static_cast<unsigned>(classId));
    return true;
}

bool RegisterNonManagedPersistentClass(const char* className) {
    AddToRegistry(gPerClassNamePersistenceRegistry, reinterpret_cast<std::uintptr_t>(className));
    return true;
}

bool IsNonManagedPersistentClass(int classId) {
    ResolveClassNames();
    return gPerClassIdPersistenceRegistry &&
           gPerClassIdPersistenceRegistry->Get(static_cast<unsigned>(classId)) != 0;
}

int GetNumNonManagedPersistentClasses() {
    ResolveClassNames();
    return gPerClassIdPersistenceRegistry ? gPerClassIdPersistenceRegistry->GetCount() : 0;
}

int GetNthNonManagedPersistentClass(int n) {
    return gPerClassIdPersistenceRegistry ? static_cast<int>(gPerClassIdPersistenceRegistry->GetFromIndex(n))
                                          : 0;
}

bool UnregisterAllNonManagedPersistentClasses() {
    ReleaseRegistry(gPerClassIdPersistenceRegistry);
    ReleaseRegistry(gPerClassNamePersistenceRegistry);
    return true;
}

} // namespace ozaplugins_200602_KBaselib
