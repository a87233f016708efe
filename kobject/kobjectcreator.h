#pragma once

#include "kobject/kinterface.h"

/// Creators of objects whose kinds are not known when the system is built.
///
/// They are found by group path ("Stream/Reader/Image") and entry name, in any letter case. Entries of one
/// name form a chain, the first registered at position 0. A group's and an entry's index is its place in the
/// order of names.
namespace ozaplugins_200602_KBaselib {

class KObject;

using KObjectCreator = IKObject* (*)(IKObject* owner, const char* name, void* data);

#pragma GCC visibility push(default) // loaded libraries call these

bool Object_Register(const char* group, const char* name, const char* description, KObjectCreator creator,
                     bool multiplicity, const char* iconName, KObject* icon);
/// Borrows the creator of another entry.
bool Object_Register(const char* group, const char* name, const char* description, const char* creatorGroup,
                     const char* creatorName, const char* iconName, KObject* icon);
bool Object_Register(const char*, const char*, const char*);
bool Object_Unregister(const char* group, const char* name, int n);
bool Object_UnregisterAll();

/// The new object, or null when nothing is registered there.
IKObject* Object_Create(const char* group, const char* name, IKObject* owner, const char* objectName,
                        void* data, int n = 0);
IKObject* Object_Create(int group, int entry, IKObject* owner, const char* objectName, void* data, int n = 0);

struct KObjectEntry;
int Object_GetGroupIndex(const char* group);
int Object_GetEntryIndex(int group, const char* name);
const char* Object_GetGroupName(int group);
int Object_GetEntryCount(int group);
const char* Object_GetEntryName(int group, int entry);
KObjectEntry* Object_FindEntry(int group, int entry, int n);
const char* Object_GetEntryDescription(int group, int entry, int n);
const char* Object_GetEntryDLLName(int group, int entry, int n);
const char* Object_GetIconName(int group, int entry, int n);
KObjectCreator Object_GetEntryCreatorFunction(int group, int entry, int n);
bool Object_GetMultiplicity(int group, int entry, int n);
KObject* Object_GetIcon(int group, int entry, int n);
#pragma GCC visibility pop

} // namespace ozaplugins_200602_KBaselib
