/*
 * Loads shared libraries through the system's dynamic loader and looks up symbols in them.
 * Loading, look-up, initialising and freeing by path all go through KDlOpen, which keeps the
 * handles in one map. The directory functions read the directory afresh on each call, so libraries
 * come in the order in which readdir yields them.
 */
#include "kobject/klibrary.h"

#include "kbaselib/knamemap.h"
#include "kbaselib/kstring.h"
#include "kobject/kprogress.h"

#include <cstring>
#include <dirent.h>
#include <dlfcn.h>

namespace ozaplugins_200602_KBaselib {

namespace {

/// The loaded libraries by path.
KNameMap<void>& GetLibraries() {
    static KNameMap<void> libraries(true);
    return libraries;
}

/// Loads a library that may call this code. A host may have loaded the code for itself alone, which hides it
/// from all others; it shows itself first, and stays visible until it is unloaded.
void* OpenLibrary(const char* path) {
    Dl_info own;
    if (dladdr(reinterpret_cast<void*>(&KDlOpen), &own)) {
        // RTLD_NOLOAD loads nothing; with RTLD_GLOBAL it widens the visibility of code that is
        // already there. The call took one more reference, which is given back at once, while the
        // visibility stays.
        if (void* self = dlopen(own.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_GLOBAL))
            dlclose(self);
    }
    return dlopen(path, RTLD_LAZY);
}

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

void* KDlOpen(const char* path) {
    if (void* library = GetLibraries().Find(path))
        return library;
    void* library = OpenLibrary(path);
    // A failed load is not entered, so the next call for the path tries again.
    if (library)
        GetLibraries().Add(path, library);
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
    // The entry goes first, so that the map does not hold a closed handle.
    GetLibraries().Remove(path);
    dlclose(library);
    return true;
}

bool Object_LibrariesInit(const char* directory, IError* error) {
    bool result = true;
    ForEachLibrary(directory, [&](const char* name) {
        KGetGlobalProgress()->SetProgressInfo(KString("Initialization... (") + name + ")", "Please wait!", 0);
        // The call stands before "&& result", so one failure does not keep later libraries from
        // being initialised.
        result = Object_LibraryInit(JoinPath(directory, name), error) && result;
        return true;
    });
    return result;
}

const char* Object_LibraryGet(const char* directory, int n, IError*) {
    // Keeps a copy, because the entry's name belongs to the directory stream, which is closed
    // before the return.
    static constinit KString libraryName;
    bool found = false;
    ForEachLibrary(directory, [&](const char* name) {
        // With n = 2 the first two names see 2 and 1; the third sees 0 and ends the walk.
        found = n-- == 0;
        if (found)
            libraryName = name;
        return !found;
    });
    return found ? libraryName.ToChars() : nullptr;
}

void* Object_LibraryGetProc(const char* directory, const char* library, const char* symbol) {
    const KString path = JoinPath(directory, library) + (IsLibraryName(library) ? "" : ".so");
    void* handle = OpenLibrary(path);
    return handle ? dlsym(handle, symbol) : nullptr;
}

} // namespace ozaplugins_200602_KBaselib
