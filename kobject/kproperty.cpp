/*
 * Describes properties, binds them to objects, and creates, converts and copies them. A property
 * reads its name, type, range and flags through mInfo, which may point at a description shared
 * with others; the first change goes through ChangePropertyInfo, which swaps in a private copy. A
 * dynamic property is built in steps: the value type picks the template, the description is
 * filled, the owner is connected, and only then is the property listed, where listeners may
 * already destroy it. Names and labels may be owned text, so the order of copying and freeing
 * matters throughout.
 */
#include "kobject/kproperty.h"

#include "kbaselib/kstringlist.h"
#include "kobject/kdatatype.h"
#include "kobject/kobject.h"
#include "kobject/kpropertytemplate.h"
#include "kobject/kworld.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602_KBaselib {

using ozaplugins_200602::OzaSdkFree;
using ozaplugins_200602::OzaSdkNewSmall;

K_DEFINE_CLASS(KProperty, KPlug)

constinit const char* const kPropertyTypeNames[kPropertyTypeCount + 1] = {
    "unknown",  "int",       "bool",   "float",     "double",     "charptr",  "enum",
    "KTime",    "KString",   "object", "event",     "stringlist", "Vector4D", "Vector3D",
    "ColorRGB", "ColorRGBA", "Action", "Reference", nullptr,
};

// The description.

KPropertyInfo::KPropertyInfo(const KPropertyDescription& other) : KPropertyDescription(other) {
    // The base copy brought along the other description's pointers. The flag must be off before
    // SetAllocatedName runs, or that would free the other's name.
    ModifyFlag(kAllocatedName, false);
    if (other.GetFlag(kAllocatedName)) {
        // If the copy fails, the name stays this empty literal and not a pointer into the other's
        // text.
        Name = "";
        SetAllocatedName(other.Name);
    }
    // SetAllocatedLabel frees the current label, which at this point still belongs to the other
    // description.
    Label = nullptr;
    SetAllocatedLabel(other.Label);
    // DeleteInfo deletes the list together with its description, so two descriptions must not hold
    // the same one.
    EnumStringList = nullptr;
    WorldIdentifier = -1;
}

KPropertyInfo::~KPropertyInfo() {
    ReleaseName();
    OzaSdkFree(const_cast<char*>(Label));
}

void KPropertyInfo::ReleaseName() {
    if (GetFlag(kAllocatedName))
        OzaSdkFree(const_cast<char*>(Name));
    ModifyFlag(kAllocatedName, false);
    Name = "";
}

void KPropertyInfo::SetName(const char* name) {
    // The same pointer must not go on to ReleaseName, which could free the very text that is about
    // to be stored. The name is kept by pointer, so the caller's text has to outlive its use here.
    if (name == Name)
        return;
    ReleaseName();
    Name = name;
}

void KPropertyInfo::SetAllocatedName(const char* name) {
    // The new name may be the old one's text. Without memory the old name stays.
    const char* previous = Name;
    CopyPropertyNameFiltred(name);
    // An unchanged pointer means that the copy failed: a new allocation cannot share the address
    // of text that still exists.
    if (Name == previous)
        return;
    if (GetFlag(kAllocatedName))
        OzaSdkFree(const_cast<char*>(previous));
    ModifyFlag(kAllocatedName, true);
}

namespace {

char* CopyText(const char* text) {
    const std::size_t size = std::strlen(text) + 1;
    void* copy = OzaSdkNewSmall(size);
    return copy ? static_cast<char*>(std::memcpy(copy, text, size)) : nullptr;
}

} // namespace

void KPropertyInfo::CopyPropertyNameFiltred(const char* name) {
    // Invalid characters are dropped, not replaced, so the result can be shorter than its buffer
    // or even empty. The old name is not freed here; SetAllocatedName does that once it knows that
    // the copy worked.
    char* copy = CopyText(name);
    if (!copy)
        return;
    *std::remove_if(copy, copy + std::strlen(copy), [](char c) { return !PropertyNameCharIsValid(c); }) =
        '\0';
    Name = copy;
}

// Borrows a temporary description so that the result equals what SetAllocatedName would store. The
// flag stays off when memory runs out, and the string is then built from null.
KString KPropertyInfo::GetFilteredName(const char* name) {
    KPropertyInfo info;
    info.SetAllocatedName(name);
    return KString(info.GetFlag(kAllocatedName) ? info.GetName() : nullptr);
}

void KPropertyInfo::SetAllocatedLabel(const char* label) {
    // Null and empty labels both become null. The copy is made before the old label is freed, so a
    // caller may pass the current label; without memory the label ends up null.
    char* copy = label && *label ? CopyText(label) : nullptr;
    OzaSdkFree(const_cast<char*>(Label));
    Label = copy;
}

void KPropertyInfo::SetAsStringFunc(KPropertyAsStringFunc function) {
    AsStringFunc = function;
    ModifyFlag(kHasAsStringFunc, function != nullptr);
}

// Life cycle and binding.

KProperty::~KProperty() {
    // This comes before the description is released, because Destruct still reads WorldIdentifier
    // from it.
    DestructOnce();
    ReleaseInfo();
}

void KProperty::Destruct() {
    // A property that goes before its object must not stay on the object's list, nor come back to one.
    ModifyPlugFlags(kDestructed, true);
    if (GetListedIn())
        GetListingObject()->PropertyRemoveFromList(this);
    if (mInfo->WorldIdentifier >= 0)
        KWorld::PropertyEnds(this);

    // Most properties go with their object, and nobody is left who could hear of it.
    if (GetOwnerPlug() || HasExtras())
        KPlug::Destruct();
}

// Copies on the first write. A description without kNotShared may serve several properties, so it
// is left alone and a private copy takes its place; later calls return that copy.
KPropertyInfo* KProperty::ChangePropertyInfo() {
    if (!mInfo->GetFlag(KPropertyInfo::kNotShared)) {
        auto* info = new KPropertyInfo(*mInfo);
        if (!info) {
            // Without memory the caller still gets something to write to, but the change does not
            // reach the property. Whoever must know compares the result with mInfo, as
            // InitDynamicProperty does.
            static KPropertyInfo lost;
            return &lost;
        }
        info->ModifyFlag(KPropertyInfo::kNotShared, true);
        mInfo = info;
    }
    return static_cast<KPropertyInfo*>(const_cast<KPropertyDescription*>(mInfo));
}

void KProperty::DeleteInfo() {
    // Call this only for a description of the property's own, since others may still read a shared
    // one. The cast makes ~KPropertyInfo run, which frees the name and label, and mInfo is then
    // left on a valid description.
    delete mInfo->EnumStringList;
    delete static_cast<const KPropertyInfo*>(mInfo);
    mInfo = &kUndescribed;
}

void KProperty::SetPropertyInfo(const char* name, KObject* owner, KPropertyGetFunction getter,
                                KPropertySetFunction setter) {
    // Its object's class has it as a member.
    ModifyPlugFlags(kDeletable, false);
    owner->ConnectOwnedPlug(this);
    // The type is handed back unchanged; only the name and the two functions are new. The name is
    // not copied, so it must last as long as the property uses it.
    SetPropertyInfo(name, mInfo->Type);
    ChangePropertyInfo()->Getter = getter;
    ChangePropertyInfo()->Setter = setter;
}

void KProperty::SetPropertyInfo(const KPropertyDescription& description, KObject* owner) {
    owner->ConnectOwnedPlug(this);
    // Nothing is copied here; the property gets a description of its own only when something in it
    // changes.
    ShareInfo(description);
}

void KProperty::SetPropertyInfo(const char* name, kPropertyType type) {
    ChangeNameWith(&KPropertyInfo::SetName, name);
    ChangePropertyInfo()->Type = type;
}

/// The object that lists the property finds it by the new name.
void KProperty::ChangeNameWith(void (KPropertyInfo::*set)(const char*), const char* name) {
    KObject* object = GetListingObject();
    // The property leaves the index while it still has its old name and returns under the new one,
    // so no entry is left behind under a name that no longer fits.
    if (object)
        object->RemoveFromPropertyIndex(this);
    (ChangePropertyInfo()->*set)(name);
    if (object)
        object->AddRenamedToPropertyIndex(this);
}

bool KProperty::InitDynamicProperty(KObject* owner, const char* name, KDataType* dataType, bool isUser,
                                    KProperty* referenceSource, kPropertyFlag flags) {
    KPropertyInfo* info = ChangePropertyInfo();
    info->SetAllocatedName(name);
    // The checks run in order, so the owner is connected only after a private description and an
    // allocated name exist. On false the property is left half made, and the caller has to destroy
    // it.
    if (info != mInfo || !info->GetFlag(KPropertyInfo::kAllocatedName) || !owner->ConnectOwnedPlug(this))
        return false;
    info->PropertyFlags = flags;
    info->ModifyFlag(KPropertyInfo::kUserProperty, isUser);
    info->ModifyFlag(KPropertyInfo::kDynamic, true);
    info->DataType = dataType;
    if (!referenceSource)
        return true;

    // Nobody may destroy what is still being made.
    ModifyPlugFlags(kDeletable, false);
    ConnectSrc(referenceSource);
    ModifyPlugFlags(kDeletable, true);
    return true;
}

void KProperty::AddToOwnerList() {
    if (KObject* owner = GetOwnerObject())
        owner->PropertyAddToList(this);
}

bool KProperty::SetPropertyReferenceSource(KProperty* source) { return ConnectSrc(source); }

namespace {

/// Calls the function with a null pointer to the value type of a property type; false for one without value.
template <typename Function> bool WithValueType(kPropertyType type, Function function) {
    // The pointer carries only a type and must not be dereferenced. Enum shares int and Action
    // shares bool, so the type alone does not tell them apart; kPropertyVector4D has no case and
    // yields false.
    switch (type) {
    case kPropertyInt:
    case kPropertyEnum:
        return function(static_cast<int*>(nullptr));
    case kPropertyBool:
    case kPropertyAction:
        return function(static_cast<bool*>(nullptr));
    case kPropertyFloat:
        return function(static_cast<float*>(nullptr));
    case kPropertyDouble:
        return function(static_cast<double*>(nullptr));
    case kPropertyCharptr:
        return function(static_cast<const char**>(nullptr));
    case kPropertyTime:
        return function(static_cast<KTime*>(nullptr));
    case kPropertyString:
        return function(static_cast<KString*>(nullptr));
    case kPropertyObject:
        return function(static_cast<KObject**>(nullptr));
    case kPropertyVector3D:
        return function(static_cast<KgeTVector*>(nullptr));
    case kPropertyColorRGB:
        return function(static_cast<KgeRGBVector*>(nullptr));
    case kPropertyColorRGBA:
        return function(static_cast<KgeRGBAVector*>(nullptr));
    case kPropertyReference:
        return function(static_cast<KProperty**>(nullptr));
    default:
        return false;
    }
}

} // namespace

KProperty* KProperty::CreateDynamicProperty(KObject* owner, const char* name, kPropertyType type,
                                            KDataType* dataType, bool isUser, KProperty* referenceSource,
                                            kPropertyFlag flags) {
    // Nobody but their own class can own the text of a charptr property, and floats have no place in files.
    if (type == kPropertyCharptr || type == kPropertyFloat)
        return nullptr;

    KProperty* property = nullptr;
    // Only the pointer's type is used, to choose the template. A type without a value leaves the
    // property null, just as a failed allocation does, and both end in the return below.
    WithValueType(type, [&](auto* value) {
        property = new KPropertyTemplate<std::remove_pointer_t<decltype(value)>>;
        return true;
    });
    if (!property)
        return nullptr;
    // The template cannot know the exact type: int serves both kPropertyInt and kPropertyEnum. If
    // memory ran out here, the type was lost, which the comparison after InitDynamicProperty
    // catches.
    property->SetPropertyType(type);
    if (!property->InitDynamicProperty(owner, name, dataType, isUser, referenceSource, flags) ||
        property->GetPropertyType() != type) {
        property->Destroy();
        return nullptr;
    }

    // Whoever hears of the property may end it, and its owner too.
    KPlugWatch watch(property);
    property->AddToOwnerList();
    // A property that was ended during the listing must not be touched again, not even to destroy
    // it.
    if (!watch.IsAlive())
        return nullptr;
    // The object did not take it, or somebody removed it again. A property that is returned is
    // therefore on an object's list.
    if (!property->GetListingObject()) {
        property->Destroy();
        return nullptr;
    }
    return property;
}

KObject* KProperty::GetOwnerObject() const {
    return GetOwnerPlug() ? static_cast<KObject*>(GetOwnerPlug()->IQuery(kInterfaceKObject)) : nullptr;
}

KObject* KProperty::GetListingObject() const { return static_cast<KObject*>(GetListedIn()); }

// Types.

kPropertyType KProperty::GetPropertyTypeFromTypeName(const char* name) {
    // The position in the table is the enumerator's value, so both must keep the same order. The
    // comparison is case-sensitive: "int" is found, "Int" gives kPropertyUnknown. The closing null
    // lies beyond the loop's bound.
    for (int type = 0; type < kPropertyTypeCount; ++type) {
        if (std::strcmp(kPropertyTypeNames[type], name) == 0)
            return static_cast<kPropertyType>(type);
    }
    return kPropertyUnknown;
}

bool KProperty::IsNumeric(kPropertyType type) {
    // The range relies on the order of the enumerators, from int through bool and float to double.
    // A type inserted between them would count as numeric too.
    return (type >= kPropertyInt && type <= kPropertyDouble) || type == kPropertyEnum ||
           type == kPropertyAction;
}

bool KProperty::IsVector(kPropertyType type) {
    // Also a range over the enumerators: it takes in both vectors and both colors.
    return type >= kPropertyVector4D && type <= kPropertyColorRGBA;
}

KDataType* KProperty::GetPropertyDataType() const {
    if (mInfo->DataType)
        return mInfo->DataType;
    // An explicit data type wins. Without one, only these types get a default; an int property
    // gives null here although PropertyTypeToDataType knows a data type for it.
    const bool hasDefault =
        mInfo->Type == kPropertyDouble || mInfo->Type == kPropertyTime || IsVector(mInfo->Type);
    return hasDefault ? PropertyTypeToDataType(mInfo->Type) : nullptr;
}

kPropertyType DataTypeToPropertyType(KDataType* dataType) {
    if (!dataType)
        return kPropertyUnknown;

    // Two ways to match: the first table wants the data type itself, the second only its base. A
    // data type that is in neither table but is based on KDataTypeNumber therefore becomes
    // kPropertyDouble. Exact rows are tried first and win.
    const struct {
        KDataType* DataType;
        kPropertyType Type;
    } exact[] = {{KDataTypeAction::DataType, kPropertyAction},
                 {KDataTypeBool::DataType, kPropertyBool},
                 {KDataTypeInteger::DataType, kPropertyInt},
                 {KDataTypeColor::DataType, kPropertyColorRGB},
                 {KDataTypeEnum::DataType, kPropertyEnum},
                 {KDataTypeColorAndAlpha::DataType, kPropertyColorRGBA}},
      byBase[] = {{KDataTypeTime::DataType, kPropertyTime},
                  {KDataTypeNumber::DataType, kPropertyDouble},
                  {KDataTypeVector::DataType, kPropertyVector3D},
                  {KDataTypeVector4::DataType, kPropertyVector4D}};
    for (const auto& row : exact) {
        if (row.DataType == dataType)
            return row.Type;
    }
    for (const auto& row : byBase) {
        if (row.DataType == dataType->GetBaseDataType())
            return row.Type;
    }
    return kPropertyUnknown;
}

KDataType* PropertyTypeToDataType(kPropertyType type) {
    // Not each type has a counterpart: kPropertyString, for one, gives null, which
    // DataTypeToPropertyType turns into kPropertyUnknown.
    switch (type) {
    case kPropertyInt:
        return KDataTypeInteger::DataType;
    case kPropertyBool:
        return KDataTypeBool::DataType;
    case kPropertyDouble:
        return KDataTypeNumber::DataType;
    case kPropertyEnum:
        return KDataTypeEnum::DataType;
    case kPropertyTime:
        return KDataTypeTime::DataType;
    case kPropertyVector4D:
        return KDataTypeVector4::DataType;
    case kPropertyVector3D:
        return KDataTypeVector::DataType;
    case kPropertyColorRGB:
        return KDataTypeColor::DataType;
    case kPropertyColorRGBA:
        return KDataTypeColorAndAlpha::DataType;
    case kPropertyAction:
        return KDataTypeAction::DataType;
    default:
        return nullptr;
    }
}

// Flags and range.

void KProperty::NotifyAttributesChanged() {
    PlugStateNotify(nullptr, kPlugAttributesChanged, this, nullptr, nullptr, 0);
}

void KProperty::SetPropertyFlag(kPropertyFlag flags) {
    // Equal flags do not cost a shared description its sharing, but listeners are told in either
    // case.
    if (flags != GetPropertyFlag())
        ChangePropertyInfo()->PropertyFlags = flags;
    NotifyAttributesChanged();
}

void KProperty::ModifyPropertyFlag(std::uint32_t flags, bool on) {
    const std::uint32_t current = GetPropertyFlag();
    // SetPropertyFlag replaces the whole set, so the other bits are merged in first. With binary
    // 0110 set and 0011 passed, on gives 0111 and off gives 0100.
    SetPropertyFlag(static_cast<kPropertyFlag>(on ? current | flags : current & ~flags));
}

bool KProperty::SetPropertyMinMax(double min, double max) {
    // Unlike the flags, an unchanged range is neither stored nor announced.
    if (min == mInfo->Min && max == mInfo->Max)
        return true;
    ChangePropertyInfo()->Min = min;
    ChangePropertyInfo()->Max = max;
    NotifyAttributesChanged();
    return true;
}

void KProperty::NotifyEnumStringListChanged() { NotifyAttributesChanged(); }

// Reference properties.

KProperty* KProperty::GetRefProperty() {
    if (!IsReferenceProperty())
        return this;
    // Returns at the first source, or null when there is none. It follows one step only: a source
    // that is itself a reference property is returned as it is.
    for (KProperty* source : GetSources<KProperty>())
        return source;
    return nullptr;
}

// A sub-plug reports no references, and GetReferenceProperty tests its index against this count,
// so it gives null for a sub-plug at every index.
int KProperty::GetReferencePropertyCount() { return HasPlugFlags(kSubPlug) ? 0 : GetDstCount(ClassId); }

KProperty* KProperty::GetReferenceProperty(int index) {
    return index >= 0 && index < GetReferencePropertyCount() ? static_cast<KProperty*>(GetDst(index, ClassId))
                                                             : nullptr;
}

// Copying.

KProperty* KProperty::ClonePropertyTo(KObject* object) {
    if (!object || IsAnimatable())
        return nullptr;

    KProperty* referred = IsReferenceProperty() ? GetRefProperty() : nullptr;
    KString name(GetPropertyName());
    // Each round extends the name of the round before. If "Size" is taken, "Size 0" is tried, and
    // then "Size 0 1".
    for (int i = 0; object->FindPropertyByName(name); ++i)
        name = name + " " + KString(i);

    // CreateDynamicProperty refuses charptr, so such a property is cloned as one that holds its
    // own string.
    const kPropertyType type = mInfo->Type == kPropertyCharptr ? kPropertyString : mInfo->Type;
    // Creating the clone tells listeners, and one of them may end this property. Its range is read
    // afterwards only if it is still alive. The value is not carried over here.
    KPlugWatch watch(this);
    KProperty* clone = CreateDynamicProperty(object, name, type, nullptr, IsUserProperty(), referred);
    if (clone && watch.IsAlive())
        clone->SetPropertyMinMax(mInfo->Min, mInfo->Max);
    return clone;
}

void KProperty::CopyConnectionsFrom(KProperty*) {}

void KProperty::CopyPropertyValueFrom(KProperty* source) {
    // The types must be equal, not just stored alike: an enum does not copy to an int property.
    if (!source || source == this || source->mInfo->Type != mInfo->Type)
        return;
    WithValueType(mInfo->Type, [&](auto* pointer) {
        // Starts from the type's default, so SetData gets a defined value even if GetData writes
        // nothing. Types without a value type never get here, and their copy does nothing.
        auto value = KPropertyTraits<std::remove_pointer_t<decltype(pointer)>>::GetDefault();
        source->GetData(&value);
        SetData(&value);
        return true;
    });
}

// Carries over the value alone, under the same conditions.
void KProperty::CopyAnimationFrom(KProperty* source) { CopyPropertyValueFrom(source); }

} // namespace ozaplugins_200602_KBaselib
