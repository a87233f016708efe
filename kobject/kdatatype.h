#pragma once

#include "kbaselib/kalloc.h"

#include <string_view>
#include <type_traits>

namespace ozaplugins_200602_KBaselib {

/// Says what an animatable value is: how many numbers it holds, what they are called, how it reads as text
/// and how two values compare.
///
/// The system's types are there before any other code runs and are compared by address. Their names are what
/// files store. A type that is made later registers itself until it ends; its name is not copied.
class KDataType {
public:
    K_SDK_ALLOCATED

    constexpr explicit KDataType(const char* name, bool add = true) : mName(name), mBaseDataType(this) {
        // The built-in types stand in the registry's own initial table.
        if (add && !std::is_constant_evaluated())
            DataTypesAdd(this);
    }
    KDataType(const KDataType&) = delete;
    KDataType& operator=(const KDataType&) = delete;
    virtual ~KDataType() {
        if (mRemovedAtEnd)
            DataTypesRemove(this);
    }

    /// Sets a value to zero; reads it from text; writes it as text, cut to the capacity.
    virtual bool Init(void* value) const;
    virtual bool Set(const char* text, void* value) const;
    virtual bool Get(char* text, int capacity, const void* value) const;

    /// "?" for an index without member; null for a type whose members have no names.
    virtual const char* GetMemberName(int index) const;

    int SizeOf() const { return mSize; }
    int GetMemberCount() const { return mMemberCount; }
    const char* GetName() const { return mName; }
    /// The generic type that this one specialises; a generic type is its own.
    KDataType* GetBaseDataType() const { return mBaseDataType; }
    KDataType* GetMemberDataType();
    /// Whether the value is a whole number, a choice or a switch, which no curve should blend.
    bool IsOrdinal() const;
    /// Whether no member differs by more than the tolerance; times have to be the same.
    bool IsEqual(const void* a, const void* b, double tolerance) const;

    /// Registers the type and returns the one that its name has found until now.
    static KDataType* DataTypesAdd(KDataType* type);
    static void DataTypesRemove(KDataType* type);

protected:
    constexpr void Describe(int size, int memberCount, const char* const* memberNames = nullptr) {
        mSize = size;
        mMemberCount = memberCount;
        mMemberNames = memberNames;
    }
    constexpr void SetBaseDataType(KDataType* base) { mBaseDataType = base; }

    int mSize = 0;
    int mMemberCount = 0;
    const char* mName;
    KDataType* mBaseDataType;
    /// Ends with a null.
    const char* const* mMemberNames = nullptr;

private:
    bool mRemovedAtEnd = false;
};

/// The type of that exact name, or null. "Trigger" is another name of "Action".
KDataType* KDataTypeGet(const char* name);

/// All types, in the order of their names.
int KDataTypeGetCount();
KDataType* KDataTypeGet(int index);

/// For sorting and searching arrays of type pointers by name.
int DataTypeNameCompare(const void* a, const void* b);

inline constexpr const char* kMembersXyz[] = {"x", "y", "z", nullptr};
inline constexpr const char* kMembersXyzw[] = {"x", "y", "z", "w", nullptr};
inline constexpr const char* kMembersRgb[] = {"r", "g", "b", nullptr};
inline constexpr const char* kMembersRgba[] = {"r", "g", "b", "a", nullptr};
inline constexpr const char* kMembersHsb[] = {"H", "S", "B", nullptr};
inline constexpr const char* kMembersUv[] = {"U", "V", nullptr};
inline constexpr const char* kMembersUnnamed[] = {nullptr};

/// Values of a fixed count of doubles. A single one is written as a number, several between braces.
class KDataTypeDoubles : public KDataType {
public:
    bool Init(void* value) const override;
    bool Set(const char* text, void* value) const override;
    bool Get(char* text, int capacity, const void* value) const override;

protected:
    constexpr KDataTypeDoubles(const char* name, int memberCount, const char* const* memberNames)
        : KDataType(name) {
        Describe(memberCount * static_cast<int>(sizeof(double)), memberCount, memberNames);
    }
};

/// One number, also for integers, booleans, enumerations and actions.
class KDataTypeNumber : public KDataTypeDoubles {
public:
    constexpr explicit KDataTypeNumber(const char* name, const char* const* = nullptr)
        : KDataTypeDoubles(name, 1, nullptr) {}
    static KDataType* const DataType;
};

class KDataTypeVector : public KDataTypeDoubles {
public:
    constexpr explicit KDataTypeVector(const char* name, const char* const* memberNames = kMembersXyz)
        : KDataTypeDoubles(name, 3, memberNames) {}
    static KDataType* const DataType;
};

class KDataTypeVector4 : public KDataTypeDoubles {
public:
    constexpr explicit KDataTypeVector4(const char* name, const char* const* memberNames = kMembersXyzw)
        : KDataTypeDoubles(name, 4, memberNames) {}
    static KDataType* const DataType;
};

/// Sixteen numbers in storage order.
class KDataTypeMatrix : public KDataTypeDoubles {
public:
    constexpr explicit KDataTypeMatrix(const char* name, const char* const* = nullptr)
        : KDataTypeDoubles(name, 16, nullptr) {}
    static KDataType* const DataType;
};

/// A KTime.
class KDataTypeTime : public KDataType {
public:
    constexpr explicit KDataTypeTime(const char* name) : KDataType(name) { Describe(8, 0, kMembersUnnamed); }

    bool Init(void* value) const override;
    bool Set(const char* text, void* value) const override;
    bool Get(char* text, int capacity, const void* value) const override;

    static KDataType* const DataType;
};

/// The named types: class, name in files, generic class, names of the members.
#define K_NAMED_DATA_TYPES(ROW)                                                                              \
    ROW(KDataTypeReal, "Real", KDataTypeNumber, nullptr)                                                     \
    ROW(KDataTypeInteger, "Integer", KDataTypeNumber, nullptr)                                               \
    ROW(KDataTypeAction, "Action", KDataTypeNumber, nullptr)                                                 \
    ROW(KDataTypeIntensity, "Intensity", KDataTypeNumber, nullptr)                                           \
    ROW(KDataTypeConeAngle, "Cone angle", KDataTypeNumber, nullptr)                                          \
    ROW(KDataTypeFog, "Fog", KDataTypeNumber, nullptr)                                                       \
    ROW(KDataTypeShape, "Shape", KDataTypeNumber, nullptr)                                                   \
    ROW(KDataTypeFieldOfView, "FieldOfView", KDataTypeNumber, nullptr)                                       \
    ROW(KDataTypeFieldOfViewX, "FieldOfViewX", KDataTypeNumber, nullptr)                                     \
    ROW(KDataTypeFieldOfViewY, "FieldOfViewY", KDataTypeNumber, nullptr)                                     \
    ROW(KDataTypeOpticalCenterX, "OpticalCenterX", KDataTypeNumber, nullptr)                                 \
    ROW(KDataTypeOpticalCenterY, "OpticalCenterY", KDataTypeNumber, nullptr)                                 \
    ROW(KDataTypeRoll, "Roll", KDataTypeNumber, nullptr)                                                     \
    ROW(KDataTypeCameraIndex, "Camera Index", KDataTypeNumber, nullptr)                                      \
    ROW(KDataTypeTimeWarp, "TimeWarp", KDataTypeNumber, nullptr)                                             \
    ROW(KDataTypeVisibility, "Visibility", KDataTypeNumber, nullptr)                                         \
    ROW(KDataTypeBool, "Bool", KDataTypeNumber, nullptr)                                                     \
    ROW(KDataTypeEnum, "Enum", KDataTypeNumber, nullptr)                                                     \
    ROW(KDataTypeColor, "Color", KDataTypeVector, kMembersRgb)                                               \
    ROW(KDataTypeColorAndAlpha, "ColorAndAlpha", KDataTypeVector4, kMembersRgba)                             \
    ROW(KDataTypeTranslationUV, "Translation UV", KDataTypeVector, kMembersUv)                               \
    ROW(KDataTypeScalingUV, "Scaling UV", KDataTypeVector, kMembersUv)                                       \
    ROW(KDataTypeColorHSB, "HSB", KDataTypeVector, kMembersHsb)                                              \
    ROW(KDataTypeTranslation, "Translation", KDataTypeVector, kMembersXyz)                                   \
    ROW(KDataTypeScaling, "Scaling", KDataTypeVector, kMembersXyz)                                           \
    ROW(KDataTypeRotation, "Rotation", KDataTypeVector, kMembersXyz)                                         \
    ROW(KDataTypeLclTranslation, "Lcl Translation", KDataTypeVector, kMembersXyz)                            \
    ROW(KDataTypeLclScaling, "Lcl Scaling", KDataTypeVector, kMembersXyz)                                    \
    ROW(KDataTypeLclRotation, "Lcl Rotation", KDataTypeVector, kMembersXyz)                                  \
    ROW(KDataTypeMatrixTranslation, "Matrix Translation", KDataTypeMatrix, nullptr)                          \
    ROW(KDataTypeMatrixScaling, "Matrix Scaling", KDataTypeMatrix, nullptr)                                  \
    ROW(KDataTypeMatrixRotation, "Matrix Rotation", KDataTypeMatrix, nullptr)                                \
    ROW(KDataTypeMatrixTransformation, "Matrix Transformation", KDataTypeMatrix, nullptr)                    \
    ROW(KDataTypeOrientation, "Orientation", KDataTypeVector, kMembersXyz)                                   \
    ROW(KDataTypeLookAt, "Look at", KDataTypeVector, kMembersXyz)                                            \
    ROW(KDataTypeQuaternion, "Quaternion", KDataTypeVector4, kMembersXyzw)                                   \
    ROW(KDataTypeLclQuaternion, "Lcl Quaternion", KDataTypeVector4, kMembersXyzw)                            \
    ROW(KDataTypeOcclusion, "Occlusion", KDataTypeNumber, nullptr)                                           \
    ROW(KDataTypeWeight, "Weight", KDataTypeNumber, nullptr)                                                 \
    ROW(KDataTypeIKReachTranslation, "IK Reach Translation", KDataTypeNumber, nullptr)                       \
    ROW(KDataTypeIKReachRotation, "IK Reach Rotation", KDataTypeNumber, nullptr)

#define K_DECLARE_DATA_TYPE(Class, Name, Generic, MemberNames)                                               \
    class Class : public Generic {                                                                           \
    public:                                                                                                  \
        constexpr explicit Class(const char* name) : Generic(name, MemberNames) {                            \
            SetBaseDataType(&g##Generic);                                                                    \
        }                                                                                                    \
        static KDataType* const DataType;                                                                    \
    };                                                                                                       \
    extern Class g##Class;

/// Has no body: calling it stops a compile-time evaluation.
void NoDataTypeHasThisName();

/// The name of a type of the system, for tables in source code: a misspelt one does not compile.
consteval const char* KDataTypeName(const char* name) {
#define K_DATA_TYPE_NAME(Class, Name, Generic, MemberNames) Name,
    const std::string_view names[] = {"Number",  "Time",   "Vector",
                                      "Vector4", "Matrix", K_NAMED_DATA_TYPES(K_DATA_TYPE_NAME)};
#undef K_DATA_TYPE_NAME
    for (const std::string_view known : names) {
        if (known == name)
            return name;
    }
    NoDataTypeHasThisName();
    return nullptr;
}

extern KDataTypeNumber gKDataTypeNumber;
extern KDataTypeTime gKDataTypeTime;
extern KDataTypeVector gKDataTypeVector;
extern KDataTypeVector4 gKDataTypeVector4;
extern KDataTypeMatrix gKDataTypeMatrix;
K_NAMED_DATA_TYPES(K_DECLARE_DATA_TYPE)
#undef K_DECLARE_DATA_TYPE

} // namespace ozaplugins_200602_KBaselib
