#pragma once

#include "kbaselib/kstring.h"
#include "kobject/kplug.h"

#include <bit>
#include <cstdint>

namespace ozaplugins_200602_KBaselib {

class KDataType;
class KObject;
class KStringList;
class KWorldState;
struct KEvaluateInfo;

/// What a property's value is. The numbers and their names are file content.
enum kPropertyType : int {
    kPropertyUnknown = 0,
    kPropertyInt = 1,
    kPropertyBool = 2,
    kPropertyFloat = 3,
    kPropertyDouble = 4,
    kPropertyCharptr = 5,
    kPropertyEnum = 6,
    kPropertyTime = 7,
    kPropertyString = 8,
    kPropertyObject = 9,
    kPropertyEvent = 10,
    kPropertyStringList = 11,
    kPropertyVector4D = 12,
    kPropertyVector3D = 13,
    kPropertyColorRGB = 14,
    kPropertyColorRGBA = 15,
    kPropertyAction = 16,
    kPropertyReference = 17,
};
inline constexpr int kPropertyTypeCount = 18;

/// The names of the types, in the order of their numbers, and a null.
extern const char* const kPropertyTypeNames[kPropertyTypeCount + 1];

enum kPropertyFlag : std::uint32_t {
    kPropertyFlagNone = 0,
    kPropertyFlagObjectList = 0x01,
    kPropertyFlagDisabled = 0x04,
    kPropertyFlagAnimated = 0x08,
    kPropertyFlagNotStored = 0x10,
    kPropertyFlagReadOnly = 0x20,
};

/// Reads a value from the property's owner, or gives it one. The pointer designates a variable of the
/// property's value type.
using KPropertyGetFunction = void (*)(KPlug& owner, void* value);
using KPropertySetFunction = void (*)(KPlug& owner, const void* value);

/// The getter and setter of a class, in the form in which a property calls them:
/// KPropertyGetter<&Class::Get>. A getter returns the value and takes nothing; a setter takes the value and
/// returns nothing.
template <auto Getter> void KPropertyGetter(KPlug& owner, void* value) {
    const auto call = [&]<typename Owner, typename Value>(Value (Owner::*getter)()) {
        *static_cast<Value*>(value) = (static_cast<Owner&>(owner).*getter)();
    };
    call(Getter);
}
template <auto Setter> void KPropertySetter(KPlug& owner, const void* value) {
    const auto call = [&]<typename Owner, typename Value>(void (Owner::*setter)(Value)) {
        (static_cast<Owner&>(owner).*setter)(*static_cast<const Value*>(value));
    };
    call(Setter);
}

/// Gives the owner's text of an enumeration value, or null for a value it does not know.
using KPropertyAsStringFunc = const char* (*)(KPlug& owner, int value);

/// The text function of a class, whose argument may be the enumeration itself.
template <auto Function> const char* KPropertyAsString(KPlug& owner, int value) {
    const auto call = [&]<typename Owner, typename Value>(const char* (Owner::*function)(Value)) {
        return (static_cast<Owner&>(owner).*function)(static_cast<Value>(value));
    };
    return call(Function);
}

/// What there is to say about a property besides its value. All objects of a class share the descriptions
/// that stand in the table of the class.
struct KPropertyDescription {
    enum kFlags : std::uint32_t {
        kDynamic = 0x001,
        kAnimatable = 0x002,
        kPropertyList = 0x004,
        kPropertyObjectList = 0x008,
        kInWorld = 0x010,
        kAllocatedName = 0x020,
        kUserProperty = 0x040,
        kTemporary = 0x080,
        kNoAutomaticRename = 0x100,
        kHasAsStringFunc = 0x200,
        /// The property has a description of its own.
        kNotShared = 0x400,
    };

    bool GetFlag(std::uint32_t flags) const { return (Flags & flags) != 0; }
    const char* GetName() const { return Name; }
    const char* GetLabel() const { return Label; }
    KPropertyAsStringFunc GetAsStringFunc() const { return AsStringFunc; }

    const char* Name = "";
    kPropertyType Type = kPropertyUnknown;
    std::uint32_t Flags = 0;
    std::uint32_t PropertyFlags = 0;
    KPropertyGetFunction Getter = nullptr;
    KPropertySetFunction Setter = nullptr;
    KPropertyAsStringFunc AsStringFunc = nullptr;
    KDataType* DataType = nullptr;
    double Min = 0.0;
    double Max = 100.0;
    const char* Label = nullptr;
    /// The enumeration texts of a property without text function. Released by the property that owns them.
    KStringList* EnumStringList = nullptr;
    /// Written by the world in which the property is registered; -1 otherwise.
    std::int16_t WorldIdentifier = -1;
};

/// A description that can be changed, and owns its label and, when it was allocated, its name. It changes
/// silently; the property's own operations notify.
class KPropertyInfo : public KPropertyDescription {
public:
    K_SDK_ALLOCATED

    KPropertyInfo() = default;
    /// Has texts of its own where the other one has, no enumeration texts, and is in no world.
    explicit KPropertyInfo(const KPropertyDescription& other);
    ~KPropertyInfo();
    KPropertyInfo(const KPropertyInfo&) = delete;
    KPropertyInfo& operator=(const KPropertyInfo&) = delete;

    void ModifyFlag(std::uint32_t flags, bool on) { Flags = on ? Flags | flags : Flags & ~flags; }

    /// Keeps the caller's text, which has to outlive the property.
    void SetName(const char* name);
    /// Keeps a copy without double quotes, which no stored name may hold; without memory, the previous name.
    /// A property that already stands in its object's list is renamed with KProperty::SetPropertyName.
    void SetAllocatedName(const char* name);
    /// As SetAllocatedName, but leaves the previous name and the flag alone.
    void CopyPropertyNameFiltred(const char* name);
    static bool PropertyNameCharIsValid(char c) { return c != '"'; }
    static KString GetFilteredName(const char* name);

    /// Keeps a copy; null or empty for none.
    void SetAllocatedLabel(const char* label);

    /// The owner's operation that turns an enumeration value into text, as
    /// KPropertyAsString<&Owner::Operation> gives it; null removes it.
    void SetAsStringFunc(KPropertyAsStringFunc function);

private:
    void ReleaseName();
};

/// One named, typed and possibly animatable value of an object.
///
/// Static properties are members of their object's class; the object declares them in one table (see
/// kpropertytable.h), and their names are the table's texts. Dynamic properties are made at run time, own a
/// copy of their name and are destroyed by their object. The value lives in KPropertyTemplate; this class
/// reaches it through GetData and SetData and converts. What does not apply to a type does nothing and
/// answers false, 0 or null.
class KProperty : public KPlug {
    K_DECLARE_CLASS_IDENTITY(KProperty, KPlug)
public:
    static constexpr const char* ClassName = "KProperty";

    KProperty() : KProperty(kUndescribed) {}
    ~KProperty() override;
    void Destruct() override;

    // Binding.

    /// Binds a static property to its owner, which then lists it with PropertyAddToList. The name is not
    /// copied.
    void SetPropertyInfo(const char* name, KObject* owner, KPropertyGetFunction getter = nullptr,
                         KPropertySetFunction setter = nullptr);
    /// The same with a description that outlives the property, which shares it until it changes.
    void SetPropertyInfo(const KPropertyDescription& description, KObject* owner);
    void SetPropertyInfo(const char* name, kPropertyType type);
    /// Binds a dynamic property to its owner, all but its type and its place in the owner's list. False when
    /// no memory is left.
    bool InitDynamicProperty(KObject* owner, const char* name, KDataType* dataType, bool isUser,
                             KProperty* referenceSource, kPropertyFlag flags = kPropertyFlagNone);
    /// Makes a dynamic property of a type and lists it with its owner; null for a type without value.
    static KProperty* CreateDynamicProperty(KObject* owner, const char* name, kPropertyType type,
                                            KDataType* dataType, bool isUser, KProperty* referenceSource,
                                            kPropertyFlag flags = kPropertyFlagNone);
    bool SetPropertyReferenceSource(KProperty* source);

    // Description.

    const KPropertyDescription* GetPropertyInfo() const { return mInfo; }
    /// Gives the property a description of its own, which takes memory: only for a change. When none is left,
    /// the answer is not the property's description, and what is written to it is lost.
    KPropertyInfo* ChangePropertyInfo();
    const char* GetPropertyName() const { return mInfo->GetName(); }
    const char* GetPropertyLabel() const { return mInfo->GetLabel(); }
    void SetPropertyLabel(const char* label) { ChangePropertyInfo()->SetAllocatedLabel(label); }
    /// The object that owns the property; null without owner.
    KObject* GetOwnerObject() const;

    void SetPropertyType(kPropertyType type) {
        if (type != mInfo->Type)
            ChangePropertyInfo()->Type = type;
    }
    kPropertyType GetPropertyType() const { return mInfo->Type; }
    const char* GetPropertyTypeName() const { return kPropertyTypeNames[mInfo->Type]; }
    static kPropertyType GetPropertyTypeFromTypeName(const char* name);
    void SetPropertyDataType(KDataType* dataType) {
        if (dataType != mInfo->DataType)
            ChangePropertyInfo()->DataType = dataType;
    }
    /// The stored data type, or the default one of the property's type.
    KDataType* GetPropertyDataType() const;

    bool GetFlag(std::uint32_t flags) const { return mInfo->GetFlag(flags); }
    bool IsDynamic() const { return GetFlag(KPropertyInfo::kDynamic); }
    bool IsAnimatable() const { return GetFlag(KPropertyInfo::kAnimatable); }
    bool IsPropertyList() const { return GetFlag(KPropertyInfo::kPropertyList); }
    bool IsPropertyObjectList() const { return GetFlag(KPropertyInfo::kPropertyObjectList); }
    bool IsUserProperty() const { return GetFlag(KPropertyInfo::kUserProperty); }
    bool IsTemporary() const { return GetFlag(KPropertyInfo::kTemporary); }
    bool IsNoAutomaticRename() const { return GetFlag(KPropertyInfo::kNoAutomaticRename); }
    bool IsReferenceProperty() const { return mInfo->Type == kPropertyReference; }
    static bool IsNumeric(kPropertyType type);
    static bool IsVector(kPropertyType type);
    bool IsNumeric() const { return IsNumeric(mInfo->Type); }
    bool IsVector() const { return IsVector(mInfo->Type); }

    // Flags and range. The range is kept, not enforced. Changes are announced to the owner.

    kPropertyFlag GetPropertyFlag() const { return static_cast<kPropertyFlag>(mInfo->PropertyFlags); }
    bool GetPropertyFlag(std::uint32_t flags) const { return (mInfo->PropertyFlags & flags) != 0; }
    void SetPropertyFlag(kPropertyFlag flags);
    void ModifyPropertyFlag(std::uint32_t flags, bool on);
    bool IsReadOnly() const { return GetPropertyFlag(kPropertyFlagReadOnly); }
    void SetReadOnly(bool readOnly) { ModifyPropertyFlag(kPropertyFlagReadOnly, readOnly); }
    bool GetEnable() const { return !GetPropertyFlag(kPropertyFlagDisabled); }
    void SetEnable(bool enable) { ModifyPropertyFlag(kPropertyFlagDisabled, !enable); }
    bool IsAnimated() const { return GetPropertyFlag(kPropertyFlagAnimated); }
    bool SetPropertyMinMax(double min, double max);
    bool SetPropertyMin(double min) { return min == mInfo->Min || SetPropertyMinMax(min, mInfo->Max); }
    bool SetPropertyMax(double max) { return max == mInfo->Max || SetPropertyMinMax(mInfo->Min, max); }
    double GetPropertyMin() const { return mInfo->Min; }
    double GetPropertyMax() const { return mInfo->Max; }

    // Value. The pointers designate a variable of the property's own value type.

    virtual int AsInteger();
    virtual bool SetInteger(int value);
    virtual double AsDouble();
    virtual bool SetDouble(double value);
    /// One to four doubles, as many as the value has.
    virtual bool AsDoubleBuffer(double* buffer);
    virtual bool SetDoubleBuffer(const double* buffer);
    virtual void SetPropertyName(const char* name, bool validate);
    virtual void GetData(void* value, int index = 0, KEvaluateInfo* info = nullptr,
                         KWorldState* state = nullptr);
    virtual void SetData(const void* value, int index = 0, KEvaluateInfo* info = nullptr,
                         KWorldState* state = nullptr);
    KString AsString();
    bool SetString(const char* text);

    // Enumeration texts.

    /// The list of texts of a property whose owner has no text function; made on demand when create is true.
    /// Null when there is none, or no memory for it.
    KStringList* GetEnumStringList(bool create);
    const char* GetValueAsString(int value);
    void NotifyEnumStringListChanged();

    /// Turns a name into one that no other property of the owner has.
    void ValidatePropertyName(KString& name);

    // Reference properties: one that stands for another property, which is its source.

    /// The property referred to; a property of any other type is its own.
    KProperty* GetRefProperty();
    /// The reference properties that refer to this one.
    int GetReferencePropertyCount();
    KProperty* GetReferenceProperty(int index);

    // Copying.

    /// A new dynamic property like this one in another object, without value and label; null when this one is
    /// animatable or has a type without value. When the name is taken, numbers are appended one after the
    /// other.
    virtual KProperty* ClonePropertyTo(KObject* object);
    virtual void CopyConnectionsFrom(KProperty* source);
    /// Copies the value of a property of the same type.
    virtual void CopyPropertyValueFrom(KProperty* source);
    virtual void CopyAnimationFrom(KProperty* source);

protected:
    /// The description has to outlive the property, which shares it until it changes.
    explicit KProperty(const KPropertyDescription& description) : mInfo(&description) {}
    void AddToOwnerList();

private:
    friend class KObject;

    /// The object whose list the property stands in, which need not be its owner.
    KObject* GetListingObject() const;
    bool IsStoredInDoubles() const;
    void NotifyAttributesChanged();
    void ReleaseInfo() {
        if (mInfo->GetFlag(KPropertyInfo::kNotShared))
            DeleteInfo();
    }
    void DeleteInfo();
    /// Its object's class has the property as a member, and states the description once for all objects.
    void ShareInfo(const KPropertyDescription& description) {
        ModifyPlugFlags(kDeletable, false);
        ReleaseInfo();
        mInfo = &description;
    }
    void ChangeNameWith(void (KPropertyInfo::*set)(const char*), const char* name);
    template <typename T> T Read(T value);

    static constexpr KPropertyDescription kUndescribed{};

    const KPropertyDescription* mInfo;
};

/// 0 for a data type that no property type stands for, null for a property type without data type.
kPropertyType DataTypeToPropertyType(KDataType* dataType);
KDataType* PropertyTypeToDataType(kPropertyType type);

} // namespace ozaplugins_200602_KBaselib
