/*
 * Defines the built-in data types and a registry sorted by name, through which a type is found by
 * name or index. The type objects and the registry's first table are built at compile time; a type
 * made later goes into a larger table on the heap. Lookup is a binary search, so adding and
 * removing must both keep the order by name. The second half gives the types their behaviour:
 * comparison, zeroing and conversion to and from text.
 */
#include "kobject/kdatatype.h"

#include "kbaselib/kconfigfile.h"
#include "kbaselib/knumbertext.h"
#include "kbaselib/kstring.h"
#include "kbaselib/ktime.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace ozaplugins_200602_KBaselib {

// The types. Everything here is constant-initialized, since classes of other files use it while they load.

#define K_DEFINE_GENERIC_DATA_TYPE(Class, Name)                                                              \
    constinit Class g##Class(Name);                                                                          \
    constinit KDataType* const Class::DataType = &g##Class;
// Generic class and member names are dropped here: the constructor that the class declaration
// generates has already taken them in.
#define K_DEFINE_DATA_TYPE(Class, Name, Generic, MemberNames) K_DEFINE_GENERIC_DATA_TYPE(Class, Name)

K_DEFINE_GENERIC_DATA_TYPE(KDataTypeNumber, "Number")
K_DEFINE_GENERIC_DATA_TYPE(KDataTypeTime, "Time")
K_DEFINE_GENERIC_DATA_TYPE(KDataTypeVector, "Vector")
K_DEFINE_GENERIC_DATA_TYPE(KDataTypeVector4, "Vector4")
K_DEFINE_GENERIC_DATA_TYPE(KDataTypeMatrix, "Matrix")
K_NAMED_DATA_TYPES(K_DEFINE_DATA_TYPE)

namespace {

// Five generic types and the 41 rows of K_NAMED_DATA_TYPES. A new row needs this number raised, or
// the assertion below stops the build.
constexpr int kBuiltInCount = 46;

/// All types, sorted by name.
struct Registry {
    struct Row {
        const char* Name;
        KDataType* Type;
    };

    constexpr Registry() {
#define K_REGISTER_DATA_TYPE(Class, Name, Generic, MemberNames) {Name, &g##Class},
        Row rows[] = {{"Number", &gKDataTypeNumber}, {"Time", &gKDataTypeTime},
                      {"Vector", &gKDataTypeVector}, {"Vector4", &gKDataTypeVector4},
                      {"Matrix", &gKDataTypeMatrix}, K_NAMED_DATA_TYPES(K_REGISTER_DATA_TYPE)};
        static_assert(std::size(rows) == kBuiltInCount);
        // Byte order, the same that strcmp gives in the lookup: "Camera Index" stands before
        // "Color". Sorting by another rule would make the binary search miss entries.
        std::sort(std::begin(rows), std::end(rows), [](const Row& a, const Row& b) {
            return std::string_view(a.Name) < std::string_view(b.Name);
        });
        for (int i = 0; i < kBuiltInCount; ++i)
            BuiltIn[i] = rows[i].Type;
    }

    KDataType* BuiltIn[kBuiltInCount] = {};
    /// Replaces the built-in table when a type is added; null until then.
    KDataType** Table = nullptr;
    int Count = kBuiltInCount;

    KDataType** GetTable() { return Table ? Table : BuiltIn; }
};

// Needs no code to run at start-up, so a type constructed while another file loads can already add
// itself.
constinit Registry gRegistry;

} // namespace

// The arguments point to array elements, which are pointers themselves, as qsort and bsearch pass
// them.
int DataTypeNameCompare(const void* a, const void* b) {
    return std::strcmp((*static_cast<KDataType* const*>(a))->GetName(),
                       (*static_cast<KDataType* const*>(b))->GetName());
}

KDataType* KDataTypeGet(const char* name) {
    // The alias has no entry of its own in the table, so it is answered before the search.
    if (std::strcmp(name, "Trigger") == 0)
        return KDataTypeAction::DataType;
    KDataType** begin = gRegistry.GetTable();
    KDataType** end = begin + gRegistry.Count;
    // Finds the first entry not below the name. Among equal names that is the one registered
    // earliest, since DataTypesAdd puts a new type behind them.
    KDataType** found = std::lower_bound(begin, end, name, [](const KDataType* type, const char* text) {
        return std::strcmp(type->GetName(), text) < 0;
    });
    return found != end && std::strcmp((*found)->GetName(), name) == 0 ? *found : nullptr;
}

int KDataTypeGetCount() { return gRegistry.Count; }

// The index is not checked; it has to lie from 0 to the count less one. Adding or removing a type
// can shift it.
KDataType* KDataTypeGet(int index) { return gRegistry.GetTable()[index]; }

KDataType* KDataType::DataTypesAdd(KDataType* type) {
    KDataType* previous = KDataTypeGet(type->GetName());
    auto** table =
        static_cast<KDataType**>(ozaplugins_200602::OzaSdkMalloc((gRegistry.Count + 1) * sizeof(KDataType*)));
    // Without memory the type stays unregistered, and as its mRemovedAtEnd is still false, its
    // destructor will not try to remove it.
    if (!table)
        return previous;
    KDataType** old = gRegistry.GetTable();
    KDataType** place = std::upper_bound(old, old + gRegistry.Count, type, [](KDataType* a, KDataType* b) {
        return std::strcmp(a->GetName(), b->GetName()) < 0;
    });
    *std::copy(old, place, table) = type;
    // Leaves one slot for the new type. With 46 entries and a place of 3, entries 0 to 2 stay, the
    // type takes 3, and 3 to 45 move to 4 to 46.
    std::copy(place, old + gRegistry.Count, table + (place - old) + 1);

    // Only after copying, because the old table may be this very memory. On the first addition
    // Table is still null; the built-in array is never handed over.
    ozaplugins_200602::OzaSdkFree(gRegistry.Table);
    gRegistry.Table = table;
    ++gRegistry.Count;
    type->mRemovedAtEnd = true;
    return previous;
}

// Closes the gap in place and keeps the memory. The search is by address, so another type of the
// same name stays, and a type that is not registered changes nothing in the table.
void KDataType::DataTypesRemove(KDataType* type) {
    KDataType** table = gRegistry.GetTable();
    KDataType** end = std::remove(table, table + gRegistry.Count, type);
    gRegistry.Count = static_cast<int>(end - table);
    type->mRemovedAtEnd = false;
}

// What all types share.

bool KDataType::Init(void*) const { return false; }
bool KDataType::Set(const char*, void*) const { return false; }
bool KDataType::Get(char*, int, const void*) const { return false; }

const char* KDataType::GetMemberName(int index) const {
    if (!mMemberNames)
        return nullptr;
    // The names may be fewer than the members: "Translation UV" holds three numbers but names U
    // and V, so index 2 gives "?", as does a negative index.
    for (int i = 0; index >= 0 && mMemberNames[i]; ++i) {
        if (i == index)
            return mMemberNames[i];
    }
    return "?";
}

KDataType* KDataType::GetMemberDataType() {
    return this == KDataTypeTime::DataType ? this : KDataTypeNumber::DataType;
}

bool KDataType::IsOrdinal() const {
    // Compared by address, without a look at the base type: a type added later is not ordinal,
    // whatever it specialises.
    const KDataType* const ordinals[] = {KDataTypeBool::DataType,        KDataTypeAction::DataType,
                                         KDataTypeInteger::DataType,     KDataTypeEnum::DataType,
                                         KDataTypeCameraIndex::DataType, KDataTypeVisibility::DataType};
    return std::find(std::begin(ordinals), std::end(ordinals), this) != std::end(ordinals);
}

bool KDataType::IsEqual(const void* a, const void* b, double tolerance) const {
    // A type without members, such as the time, is compared byte by byte, and the tolerance plays
    // no part.
    if (mMemberCount == 0)
        return std::memcmp(a, b, mSize) == 0;
    const auto* first = static_cast<const double*>(a);
    const auto* second = static_cast<const double*>(b);
    // Negated so that a difference that is not a number counts as equal, as between two infinities
    // of the same sign.
    return std::equal(first, first + mMemberCount, second,
                      [tolerance](double x, double y) { return !(std::fabs(x - y) > tolerance); });
}

// Numbers as text.

namespace {

/// How many decimals a value is shown with: a setting, read once.
int GetDisplayDecimalCount() {
    // Initialized on the first call; a later change of the setting has no effect until the program
    // starts again.
    static const int count = [] {
        KConfigFile settings("@Application.txt", false);
        return std::clamp(kTextToInt(settings.Get("NumericField", "Decimal", "2")), 0,
                          KNumberText::kMaxDigits);
    }();
    return count;
}

/// The text as far as the caller has room; the rest of the room is zeros.
void CopyCut(char* text, int capacity, const char* source) {
    // The capacity has to be at least 1. With a capacity of 4, "12.50" becomes "12." and the final
    // zero.
    std::strncpy(text, source, capacity)[capacity - 1] = 0;
}

} // namespace

bool KDataTypeDoubles::Init(void* value) const {
    std::memset(value, 0, mSize);
    return true;
}

bool KDataTypeDoubles::Get(char* text, int capacity, const void* value) const {
    const auto* members = static_cast<const double*>(value);
    const int decimals = GetDisplayDecimalCount();
    if (mMemberCount == 1) {
        CopyCut(text, capacity, KNumberText::Fixed(members[0], decimals));
        return true;
    }

    KString result;
    for (int i = 0; i < mMemberCount; ++i) {
        result += i ? "," : "{";
        result += KNumberText::Fixed(members[i], decimals).ToChars();
    }
    // A cut may cost the closing brace, and Set then refuses the text.
    CopyCut(text, capacity, result + "}");
    return true;
}

bool KDataTypeDoubles::Set(const char* text, void* value) const {
    auto* members = static_cast<double*>(value);
    if (mMemberCount == 1) {
        kReadDouble(text, members[0]);
        return true;
    }

    // Each number stands between a delimiter and the next one; white space may lead, nothing may follow it.
    char delimiter = '{';
    // Members are written as they are read, so a false answer can leave the first ones changed:
    // "{1,2;3}" stores 1 and 2 before it fails at the semicolon.
    for (int i = 0; i < mMemberCount; ++i) {
        if (*text != delimiter)
            return false;
        const char* number = text + 1;
        text = kReadDouble(number, members[i]);
        // An unmoved position means that no number was found, as in "{,2,3}".
        if (text == number)
            return false;
        delimiter = ',';
    }
    // Also refuses too many numbers, since a comma then stands here. Text behind the brace is not
    // looked at.
    return *text == '}';
}

bool KDataTypeTime::Init(void* value) const {
    *static_cast<KTime*>(value) = KTime();
    return true;
}

bool KDataTypeTime::Set(const char* text, void* value) const {
    return static_cast<KTime*>(value)->SetTimeString(text);
}

bool KDataTypeTime::Get(char* text, int capacity, const void* value) const {
    // Formatted at full length first, as the caller's room may be smaller than a time needs.
    char timeText[KTime::kTimeStringSize];
    CopyCut(text, capacity, static_cast<const KTime*>(value)->GetTimeString(timeText));
    return true;
}

} // namespace ozaplugins_200602_KBaselib
