#include "kobject/klibrary.h"

#include "kbaselib/ksets.h"
#include "kobject/kclass.h"
#include "kobject/kobject.h"
#include "kobject/kprogress.h"

#include <cstring>
#include <dirent.h>
#include <dlfcn.h>

namespace ozaplugins_200602_KBaselib {

/// One registered kind of object.
struct KObjectEntry {
    K_SDK_ALLOCATED

    KString Name;
    KString Description;
    KString LibraryName;
    KString IconName;
    HdlKObject Icon;
    bool Multiplicity;
    KObjectCreator Creator;
    KObjectEntry* Next = nullptr;
};

/// Copied into every new entry.
constinit KString gCurrentDLLName;

namespace {

/// A set of pointers that is made on demand and owns what they point to.
template <typename T, bool CaseSensitive = false> class OwningSet {
public:
    T* Find(const char* key) const { return mSet ? reinterpret_cast<T*>(mSet->Get(key)) : nullptr; }
    T* GetAt(int index, const char** key = nullptr) const {
        return mSet ? reinterpret_cast<T*>(mSet->GetFromIndex(index, key)) : nullptr;
    }
    int GetCount() const { return mSet ? mSet->GetCount() : 0; }
    int FindIndex(const char* key) const {
        int index = -1;
        if (mSet && key)
            mSet->Get(key, &index);
        return index;
    }
    void Add(const char* key, T* item) {
        if (!mSet) {
            mSet = new KCharPtrSet;
            mSet->SetCaseSensitive(CaseSensitive);
        }
        mSet->Add(key, reinterpret_cast<std::uintptr_t>(item));
    }
    /// The item stays the caller's.
    void Remove(const char* key) { mSet->Remove(key); }
    void Clear() {
        delete mSet;
        mSet = nullptr;
    }

private:
    KCharPtrSet* mSet = nullptr;
};

struct ObjectGroup {
    K_SDK_ALLOCATED

    ~ObjectGroup() {
        for (int i = 0; i < Entries.GetCount(); ++i) {
            for (KObjectEntry* entry = Entries.GetAt(i); entry;) {
                KObjectEntry* next = entry->Next;
                delete entry;
                entry = next;
            }
        }
        Entries.Clear();
    }

    OwningSet<KObjectEntry> Entries;
};

constinit OwningSet<void, true> gLibraries;
constinit OwningSet<ObjectGroup> gGroups;

bool IsLibraryName(const char* name) { return std::strstr(name, ".so") != nullptr; }

KString JoinPath(const char* directory, const char* name) { return KString(directory) + "/" + name; }

/// Calls the function with the name of each library of a directory until it answers false.
template <typename Function> bool ForEachLibrary(const char* directory, Function function) {
    DIR* stream = opendir(directory);
    if (!stream)
        return false;
    for (const dirent* entry = readdir(stream); entry; entry = readdir(stream)) {
        if (IsLibraryName(entry->d_name) && !function(entry->d_name))
            break;
    }
    closedir(stream);
    return true;
}

} // namespace

// Code libraries.

void* KDlOpen(const char* path) {
    if (void* library = gLibraries.Find(path))
        return library;
    void* library = dlopen(path, RTLD_LAZY);
    if (library)
        gLibraries.Add(path, library);
    return library;
}

bool Object_LibraryLoad(const char* path) { return KDlOpen(path) != nullptr; }

void* Object_LibraryGetProcAddress(const char* path, const char* symbol) {
    void* library = KDlOpen(path);
    return library ? dlsym(library, symbol) : nullptr;
}

bool Object_LibraryInit(const char* path, IError* error) {
    auto* init = reinterpret_cast<bool (*)(IError*)>(Object_LibraryGetProcAddress(path, "LIBRARY_INIT"));
    return init && init(error);
}

bool Object_LibraryFree(const char* path) {
    void* library = KDlOpen(path);
    if (!library)
        return false;
    gLibraries.Remove(path);
    dlclose(library);
    return true;
}

bool Object_LibrariesInit(const char* directory, IError* error) {
    bool result = true;
    ForEachLibrary(directory, [&](const char* name) {
        KGetGlobalProgress()->SetProgressInfo(KString("Initialization... (") + name + ")", "Please wait!", 0);
        result = Object_LibraryInit(JoinPath(directory, name), error) && result;
        return true;
    });
    return result;
}

const char* Object_LibraryGet(const char* directory, int n, IError*) {
    static constinit KString libraryName;
    bool found = false;
    ForEachLibrary(directory, [&](const char* name) {
        found = n-- == 0;
        if (found)
            libraryName = name;
        return !found;
    });
    return found ? libraryName.ToChars() : nullptr;
}

void* Object_LibraryGetProc(const char* directory, const char* library, const char* symbol) {
    const KString path = JoinPath(directory, library) + (IsLibraryName(library) ? "" : ".so");
    void* handle = dlopen(path, RTLD_LAZY);
    return handle ? dlsym(handle, symbol) : nullptr;
}

// Creators.

namespace {

ObjectGroup* GetOrCreateGroup(const char* path) {
    ObjectGroup* group = gGroups.Find(path);
    if (!group) {
        group = new ObjectGroup;
        gGroups.Add(path, group);
    }
    return group;
}

bool AddEntry(const char* groupPath, const char* name, const char* description, KObjectCreator creator,
              bool multiplicity, const char* iconName, KObject* icon) {
    // Every part of the path that ends at a "/" names a group too.
    const KString path(groupPath);
    for (int i = 0; i < path.GetLen() - 1; ++i) {
        if (path[i] == '/')
            GetOrCreateGroup(path.Left(i));
    }

    auto* entry = new KObjectEntry{KString(name),    KString(description), gCurrentDLLName, KString(iconName),
                                   HdlKObject(icon), multiplicity,         creator};
    ObjectGroup* group = GetOrCreateGroup(path);
    KObjectEntry* last = group->Entries.Find(name);
    if (!last) {
        group->Entries.Add(name, entry);
        return true;
    }
    while (last->Next)
        last = last->Next;
    last->Next = entry;
    return true;
}

KObjectEntry* GetInChain(KObjectEntry* entry, int n) {
    for (; entry && n > 0; --n)
        entry = entry->Next;
    return n == 0 ? entry : nullptr;
}

KObjectEntry* FindEntry(const char* group, const char* name, int n) {
    ObjectGroup* found = group ? gGroups.Find(group) : nullptr;
    return found && name ? GetInChain(found->Entries.Find(name), n) : nullptr;
}

IKObject* Create(const KObjectEntry* entry, IKObject* owner, const char* objectName, void* data) {
    return entry && entry->Creator ? entry->Creator(owner, objectName, data) : nullptr;
}

} // namespace

bool Object_Register(const char* group, const char* name, const char* description, KObjectCreator creator,
                     bool multiplicity, const char* iconName, KObject* icon) {
    return AddEntry(group, name, description, creator, multiplicity, iconName, icon);
}

bool Object_Register(const char* group, const char* name, const char* description, const char* creatorGroup,
                     const char* creatorName, const char* iconName, KObject* icon) {
    const KObjectEntry* lender = FindEntry(creatorGroup, creatorName, 0);
    return AddEntry(group, name, description, lender ? lender->Creator : nullptr, false, iconName, icon);
}

bool Object_Register(const char*, const char*, const char*) { return true; }

bool Object_Unregister(const char* groupPath, const char* name, int n) {
    ObjectGroup* group = gGroups.Find(groupPath);
    if (!group)
        return false;
    KObjectEntry* first = group->Entries.Find(name);
    if (!first)
        return true;

    // The only entry of a name goes whatever its position is said to be, and an empty group with it.
    if (!first->Next || n == 0) {
        group->Entries.Remove(name);
        if (first->Next)
            group->Entries.Add(name, first->Next);
        delete first;
        if (group->Entries.GetCount() == 0) {
            gGroups.Remove(groupPath);
            delete group;
        }
        return true;
    }

    KObjectEntry* previous = GetInChain(first, n - 1);
    if (!previous || !previous->Next)
        return false;
    KObjectEntry* entry = previous->Next;
    previous->Next = entry->Next;
    delete entry;
    return true;
}

bool Object_UnregisterAll() {
    UnregisterAllNonManagedPersistentClasses();
    for (int i = 0; i < gGroups.GetCount(); ++i)
        delete gGroups.GetAt(i);
    gGroups.Clear();
    return true;
}

IKObject* Object_Create(const char* group, const char* name, IKObject* owner, const char* objectName,
                        void* data, int n) {
    return Create(FindEntry(group, name, n), owner, objectName, data);
}

IKObject* Object_Create(int group, int entry, IKObject* owner, const char* objectName, void* data, int n) {
    return Create(Object_FindEntry(group, entry, n), owner, objectName, data);
}

int Object_GetGroupIndex(const char* group) { return gGroups.FindIndex(group); }

int Object_GetEntryIndex(int group, const char* name) {
    ObjectGroup* found = gGroups.GetAt(group);
    return found ? found->Entries.FindIndex(name) : -1;
}

const char* Object_GetGroupName(int group) {
    const char* name = nullptr;
    gGroups.GetAt(group, &name);
    return name;
}

int Object_GetEntryCount(int group) {
    ObjectGroup* found = gGroups.GetAt(group);
    return found ? found->Entries.GetCount() : 0;
}

KObjectEntry* Object_FindEntry(int group, int entry, int n) {
    ObjectGroup* found = gGroups.GetAt(group);
    return found ? GetInChain(found->Entries.GetAt(entry), n) : nullptr;
}

const char* Object_GetEntryName(int group, int entry) {
    const KObjectEntry* found = Object_FindEntry(group, entry, 0);
    return found ? found->Name.ToChars() : nullptr;
}

const char* Object_GetEntryDescription(int group, int entry, int n) {
    const KObjectEntry* found = Object_FindEntry(group, entry, n);
    return found ? found->Description.ToChars() : nullptr;
}

const char* Object_GetEntryDLLName(int group, int entry, int n) {
    const KObjectEntry* found = Object_FindEntry(group, entry, n);
    return found ? found->LibraryName.ToChars() : nullptr;
}

const char* Object_GetIconName(int group, int entry, int n) {
    const KObjectEntry* found = Object_FindEntry(group, entry, n);
    return found ? found->IconName.ToChars() : nullptr;
}

KObjectCreator Object_GetEntryCreatorFunction(int group, int entry, int n) {
    const KObjectEntry* found = Object_FindEntry(group, entry, n);
    return found ? found->Creator : nullptr;
}

bool Object_GetMultiplicity(int group, int entry, int n) {
    const KObjectEntry* found = Object_FindEntry(group, entry, n);
    return found && found->Multiplicity;
}

KObject* Object_GetIcon(int group, int entry, int n) {
    const KObjectEntry* found = Object_FindEntry(group, entry, n);
    return found ? found->Icon.Get() : nullptr;
}

// Non-managed persistent classes.

namespace {

constinit KSet* gPerClassIdPersistenceRegistry = nullptr;
constinit KSet* gPerClassNamePersistenceRegistry = nullptr;

void AddToRegistry(KSet*& registry, std::uintptr_t key) {
    if (!registry)
        registry = new KSet;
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
