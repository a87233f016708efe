/*
 * Declares the base library's common types without defining them, and makes most of these names
 * usable unqualified in three other namespaces. The declarations come first, because a
 * using-declaration can only name what is already declared. One macro holds the list of names, is
 * expanded once in each of the three namespaces and is then undefined, so that it does not reach
 * the files that include this one.
 */
#pragma once

#include <cstdint>

/// The system's namespaces, and the base-library names that the others use unqualified.
///
/// The base library and the object model live in ozaplugins_200602_KBaselib, the SDK in ozaplugins_200602,
/// the curves in ozaplugins_200602_KFCurve, the object persistence in ozaplugins_200602_KOzaObject. Headers
/// name what they need from here; a source file may open a whole namespace instead.
namespace ozaplugins_200602_KBaselib {

// A declaration is enough for pointers, references and function signatures. A member held by
// value, a base class or a call to a method needs the full type: OzaLogFile holds a KString and a
// KStringList, so its header includes theirs as well.
class KString;
// The one name here that the macro leaves out; the other namespaces have to qualify it.
class KBaseArray;
// The definition must have the same single type parameter. The using-declaration below names the
// template without arguments and so covers every KArrayTemplate<T>.
template <typename T> class KArrayTemplate;
class KTime;
class KTimeSpan;
class KError;
class KFile;
class KSet;
class KCharPtrSet;
class KStringList;
class KName;
class KRenamingStrategy;
class KNumberRenamingStrategy;
class IKObject;
class ICallback;
class KPlug;
class KObject;
class KProperty;
class KPropertyInfo;
class KDataType;
class KEventBase;
class KWorld;
// From here on the types are structs. The keyword should match the one at the definition, since
// some compilers warn about a difference and MSVC makes it part of the linker's names.
struct KKVRotationOrder;
struct KgeAMatrix;
struct KgeQuaternion;
struct KgeRGBAVector;
struct KgeRGBVector;
struct KgeRMatrix;
struct KgeRVector;
struct KgeSMatrix;
struct KgeSVector;
struct KgeTVector;

} // namespace ozaplugins_200602_KBaselib

// A type added here must also be declared above, or all three expansions fail to compile. The last
// line brings its own semicolon, so the uses below have none.
#define OZA_USE_BASE_NAMES                                                                                   \
    using ozaplugins_200602_KBaselib::ICallback;                                                             \
    using ozaplugins_200602_KBaselib::IKObject;                                                              \
    using ozaplugins_200602_KBaselib::KArrayTemplate;                                                        \
    using ozaplugins_200602_KBaselib::KCharPtrSet;                                                           \
    using ozaplugins_200602_KBaselib::KDataType;                                                             \
    using ozaplugins_200602_KBaselib::KError;                                                                \
    using ozaplugins_200602_KBaselib::KEventBase;                                                            \
    using ozaplugins_200602_KBaselib::KFile;                                                                 \
    using ozaplugins_200602_KBaselib::KKVRotationOrder;                                                      \
    using ozaplugins_200602_KBaselib::KgeAMatrix;                                                            \
    using ozaplugins_200602_KBaselib::KgeQuaternion;                                                         \
    using ozaplugins_200602_KBaselib::KgeRGBAVector;                                                         \
    using ozaplugins_200602_KBaselib::KgeRGBVector;                                                          \
    using ozaplugins_200602_KBaselib::KgeRMatrix;                                                            \
    using ozaplugins_200602_KBaselib::KgeRVector;                                                            \
    using ozaplugins_200602_KBaselib::KgeSMatrix;                                                            \
    using ozaplugins_200602_KBaselib::KgeSVector;                                                            \
    using ozaplugins_200602_KBaselib::KgeTVector;                                                            \
    using ozaplugins_200602_KBaselib::KName;                                                                 \
    using ozaplugins_200602_KBaselib::KNumberRenamingStrategy;                                               \
    using ozaplugins_200602_KBaselib::KObject;                                                               \
    using ozaplugins_200602_KBaselib::KPlug;                                                                 \
    using ozaplugins_200602_KBaselib::KProperty;                                                             \
    using ozaplugins_200602_KBaselib::KPropertyInfo;                                                         \
    using ozaplugins_200602_KBaselib::KRenamingStrategy;                                                     \
    using ozaplugins_200602_KBaselib::KSet;                                                                  \
    using ozaplugins_200602_KBaselib::KString;                                                               \
    using ozaplugins_200602_KBaselib::KStringList;                                                           \
    using ozaplugins_200602_KBaselib::KTime;                                                                 \
    using ozaplugins_200602_KBaselib::KTimeSpan;                                                             \
    using ozaplugins_200602_KBaselib::KWorld;

namespace ozaplugins_200602 {
// These are other names for the same types, not new ones: ozaplugins_200602::KString is the base
// library's KString. Declaring a class of such a name again in this namespace would be a conflict,
// so forward declarations belong in the base library's namespace.
OZA_USE_BASE_NAMES
}

namespace ozaplugins_200602_KFCurve {
// This namespace gets the base names only; those of ozaplugins_200602 still need their qualifier
// here.
OZA_USE_BASE_NAMES
}

namespace ozaplugins_200602_KOzaObject {
// Using-declarations do not pass between sibling namespaces, which is why the list is expanded
// once more.
OZA_USE_BASE_NAMES
}

#undef OZA_USE_BASE_NAMES
