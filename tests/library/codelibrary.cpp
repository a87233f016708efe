#include "kobject/klibrary.h"
#include "kobject/kobjectcreator.h"

using namespace ozaplugins_200602_KBaselib;

/// Brings one kind of object. Object_Register is found in whatever loads the library.
extern "C" bool LIBRARY_INIT(IError*) {
    const auto create = [](IKObject* owner, const char*, void*) { return owner; };
    return Object_Register("Library/Kinds", "own", "", create, false, "", nullptr);
}
