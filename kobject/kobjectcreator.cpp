/*
 * Keeps one registry of creator functions, reached by group path and entry name or by index. A map
 * of groups holds, in each group, a map from a name to the first entry of a chain, and AddEntry
 * appends to that chain. The Object_Create overloads look an entry up and call its creator, while
 * the getters read one field of what Object_FindEntry returns. Entries belong to the registry, so
 * pointers and strings handed out from them last only until the entry is unregistered.
 */
#include "kobject/kobjectcreator.h"

#include "kbaselib/knamemap.h"
#include "kobject/kobject.h"
#include "kobject/kpersistentclasses.h"

#include <utility>

namespace ozaplugins_200602_KBaselib {

/// One registered kind of object.
struct KObjectEntry {
    K_SDK_ALLOCATED

    KString Name;
    KString Description;
    // The value of gCurrentDLLName at the moment of registration; later changes to that variable
    // do not reach the entry.
    KString LibraryName;
    KString IconName;
    HdlKObject Icon;
    bool Multiplicity;
    // May be null, for example when a borrowed creator was not found; the entry is then listed but
    // creates nothing.
    KObjectCreator Creator;
    // The entry registered next under the same name in the same group, or null at the end of the
    // chain.
    KObjectEntry* Next = nullptr;
};

/// Copied into every new entry.
constinit KString gCurrentDLLName;

namespace {

struct ObjectGroup {
    K_SDK_ALLOCATED

    ~ObjectGroup() {
        // The map refers only to the first entry of a name, so the rest of each chain has to be
        // reached through Next, read before its holder is deleted.
        for (int i = 0; i < Entries.GetCount(); ++i) {
            for (KObjectEntry* entry = Entries.GetAt(i); entry;) {
                KObjectEntry* next = entry->Next;
                delete entry;
                entry = next;
            }
        }
    }

    KNameMap<KObjectEntry> Entries;
};

struct ObjectGroups : KNameMap<ObjectGroup> {
    ~ObjectGroups() { DeleteAll(); }
};

ObjectGroups& GetGroups() {
    // Built on the first call, so registrations made while other static objects are being
    // constructed already find it ready.
    static ObjectGroups groups;
    return groups;
}

template <typename T> int GetIndex(const KNameMap<T>& map, const char* name) {
    int index = -1;
    if (name)
        map.Find(name, &index);
    return index;
}

ObjectGroup* GetOrCreateGroup(const char* path) {
    ObjectGroup* group = GetGroups().Find(path);
    if (!group) {
        group = new ObjectGroup;
        // A group that cannot be added is deleted and the pointer reset, so that the caller sees
        // null and not a dangling group.
        if (group && !GetGroups().Add(path, group))
            delete std::exchange(group, nullptr);
    }
    return group;
}

bool AddEntry(const char* groupPath, const char* name, const char* description, KObjectCreator creator,
              bool multiplicity, const char* iconName, KObject* icon) {
    // Every part of the path that ends at a "/" names a group too.
    const KString path(groupPath);
    // For "Stream/Reader/Image" the slashes at 6 and 13 make the groups "Stream" and
    // "Stream/Reader"; the full path gets its group further down. The last character is left out,
    // so a trailing slash adds no parent group.
    for (int i = 0; i < path.GetLen() - 1; ++i) {
        if (path[i] == '/')
            GetOrCreateGroup(path.Left(i));
    }

    auto* entry = new KObjectEntry{KString(name),    KString(description), gCurrentDLLName, KString(iconName),
                                   HdlKObject(icon), multiplicity,         creator};
    ObjectGroup* group = entry ? GetOrCreateGroup(path) : nullptr;
    KObjectEntry* last = group ? group->Entries.Find(name) : nullptr;
    if (!last) {
        // From here on the group owns the entry. If there is no group or the name cannot be added,
        // the entry is deleted and the registration fails.
        if (group && group->Entries.Add(name, entry))
            return true;
        delete entry;
        return false;
    }
    // Appending at the tail keeps the positions of the entries registered earlier unchanged.
    while (last->Next)
        last = last->Next;
    last->Next = entry;
    return true;
}

// Follows Next n times: in a chain of A and B, position 1 gives B and position 2 gives null. A
// negative n also gives null, because the loop does not run and n is not 0.
KObjectEntry* GetInChain(KObjectEntry* entry, int n) {
    for (; entry && n > 0; --n)
        entry = entry->Next;
    return n == 0 ? entry : nullptr;
}

KObjectEntry* FindEntry(const char* group, const char* name, int n) {
    ObjectGroup* found = group ? GetGroups().Find(group) : nullptr;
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
    // The lender has to be registered before this call, since its creator is copied now from
    // position 0. Unregistering the lender later leaves the copy in place.
    const KObjectEntry* lender = FindEntry(creatorGroup, creatorName, 0);
    return AddEntry(group, name, description, lender ? lender->Creator : nullptr, false, iconName, icon);
}

bool Object_Register(const char*, const char*, const char*) { return true; }

// An unknown group or a position beyond the chain gives false, but an unknown name in an existing
// group counts as success.
bool Object_Unregister(const char* groupPath, const char* name, int n) {
    ObjectGroup* group = GetGroups().Find(groupPath);
    if (!group)
        return false;
    KObjectEntry* first = group->Entries.Find(name);
    if (!first)
        return true;

    // The only entry of a name goes whatever its position is said to be, and an empty group with it.
    if (!first->Next || n == 0) {
        // The name is taken out and added again to make the second entry the head. With A, B and
        // C, removing position 0 leaves B at 0 and C at 1.
        group->Entries.Remove(name);
        if (first->Next)
            group->Entries.Add(name, first->Next);
        delete first;
        // Removing a group or a name shifts the indexes of those behind it, so indexes obtained
        // earlier have to be looked up again.
        if (group->Entries.GetCount() == 0) {
            GetGroups().Remove(groupPath);
            delete group;
        }
        return true;
    }

    // Unlinking needs the entry in front. With A, B and C, n = 2 finds B and drops C, while n = 3
    // finds C, which has no successor, and fails.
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
    GetGroups().DeleteAll();
    return true;
}

IKObject* Object_Create(const char* group, const char* name, IKObject* owner, const char* objectName,
                        void* data, int n) {
    return Create(FindEntry(group, name, n), owner, objectName, data);
}

IKObject* Object_Create(int group, int entry, IKObject* owner, const char* objectName, void* data, int n) {
    return Create(Object_FindEntry(group, entry, n), owner, objectName, data);
}

int Object_GetGroupIndex(const char* group) { return GetIndex(GetGroups(), group); }

int Object_GetEntryIndex(int group, const char* name) {
    ObjectGroup* found = GetGroups().GetAt(group);
    return found ? GetIndex(found->Entries, name) : -1;
}

const char* Object_GetGroupName(int group) {
    const char* name = nullptr;
    GetGroups().GetAt(group, &name);
    return name;
}

int Object_GetEntryCount(int group) {
    // Counts names, not registrations: two entries chained under one name count as one.
    ObjectGroup* found = GetGroups().GetAt(group);
    return found ? found->Entries.GetCount() : 0;
}

KObjectEntry* Object_FindEntry(int group, int entry, int n) {
    ObjectGroup* found = GetGroups().GetAt(group);
    return found ? GetInChain(found->Entries.GetAt(entry), n) : nullptr;
}

const char* Object_GetEntryName(int group, int entry) {
    // Position 0 is enough, because the entries of a chain share their name, apart from letter
    // case.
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
    // False stands both for a missing entry and for one registered without multiplicity.
    return found && found->Multiplicity;
}

KObject* Object_GetIcon(int group, int entry, int n) {
    const KObjectEntry* found = Object_FindEntry(group, entry, n);
    return found ? found->Icon.Get() : nullptr;
}

} // namespace ozaplugins_200602_KBaselib
