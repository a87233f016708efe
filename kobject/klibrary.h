#pragma once

#include "kobject/kinterface.h"

namespace ozaplugins_200602_KBaselib {

class KObject;

/// An error sink that is passed through to code libraries as it is.
class IError;

// Code libraries. Each path is loaded once and stays loaded until it is freed.

void* KDlOpen(const char* path);
bool Object_LibraryLoad(const char* path);
void* Object_LibraryGetProcAddress(const char* path, const char* symbol);
/// Calls the library's "LIBRARY_INIT" and returns its answer.
bool Object_LibraryInit(const char* path, IError* error);
bool Object_LibraryFree(const char* path);

/// Initialises every library of a directory; false when one of them answers false.
bool Object_LibrariesInit(const char* directory, IError* error);
/// The name of the n-th library of a directory, valid until the next call.
const char* Object_LibraryGet(const char* directory, int n, IError* error);
/// A symbol of a library that is named without its directory, and perhaps without ".so".
void* Object_LibraryGetProc(const char* directory, const char* library, const char* symbol);

// Creators of objects whose kinds are not known when the system is built, by group path
// ("Stream/Reader/Image") and entry name, in any letter case. Entries of one name form a chain, the first
// registered at position 0. A group's and an entry's index is its place in the order of names.

using KObjectCreator = IKObject* (*)(IKObject* owner, const char* name, void* data);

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

// Classes that are stored although no manager owns their objects. A class may be named before it registers;
// the text has to stay until the next question.

bool RegisterNonManagedPersistentClass(int classId);
bool RegisterNonManagedPersistentClass(const char* className);
bool IsNonManagedPersistentClass(int classId);
int GetNumNonManagedPersistentClasses();
/// In ascending order; 0 when there are fewer.
int GetNthNonManagedPersistentClass(int n);
bool UnregisterAllNonManagedPersistentClasses();

} // namespace ozaplugins_200602_KBaselib
