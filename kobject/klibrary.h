#pragma once

/// Optional code libraries, which are loaded while the program runs.
///
/// Each path is loaded once and stays loaded until it is freed. A library may call every Object_ function of
/// this folder: it registers the kinds of objects that it brings with Object_Register (kobjectcreator.h).
namespace ozaplugins_200602_KBaselib {

/// An error sink that is passed through to code libraries as it is.
class IError;

void* KDlOpen(const char* path);

#pragma GCC visibility push(default) // loaded libraries call these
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
#pragma GCC visibility pop

} // namespace ozaplugins_200602_KBaselib
