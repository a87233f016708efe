/*
 * Gives typed access to a property through a user property that may or may not be bound to one
 * yet. Getters ask the bound property first, then the description made by the constructor, then
 * fall back to a neutral answer such as an empty text or an infinite limit. Default values have no
 * place in the description, so setting one before binding has no effect. The numeric setters of a
 * default value end in ChangeDefaultValue, which writes to the property and then tells the
 * handler, so that curves can follow.
 */
#include "ozafilesdk/nodes/kozauserproperty.h"

#include "kbaselib/kstringlist.h"
#include "kobject/kproperty.h"
#include "ozafilesdk/nodes/kozaobject.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>
#include <limits>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// The position in this table is the enumerator's value, from eUnidentified at 0 to eEnum at 6. A
// new type needs its name at the matching position, and the loop in GetPropertyTypeFromName must
// reach it.
constexpr const char* kTypeNames[] = {"Unidentified", "Bool", "Real", "Color", "Integer", "Vector", "Enum"};
constexpr double kInfinity = std::numeric_limits<double>::infinity();

/// The flags of a property that stand for those of its user property.
constexpr struct {
    KOzaUserProperty::EFlags Flag;
    std::uint32_t InfoFlag;
} kFlags[] = {
    {KOzaUserProperty::eAnimatable, KPropertyInfo::kAnimatable},
    {KOzaUserProperty::eUser, KPropertyInfo::kUserProperty},
    {KOzaUserProperty::eTemporary, KPropertyInfo::kTemporary},
};

} // namespace

// A null pointer to this marks a user property that was made from an existing property, see
// IsMadeFromProperty. It can exist beside a bound property; flags and limits are then written to
// both.
struct KOzaUserProperty::Description {
    K_SDK_ALLOCATED
    KString Name;
    EUserPropertyType Type;
    KString Label;
    // The constructor's braces fill only name, type and label, in the order of declaration. From
    // here on the initialisers apply, so a new user property is unlimited in both directions.
    double Min = -kInfinity;
    double Max = kInfinity;
    int Flags = eNoFlags;
};

KOzaUserProperty::KOzaUserProperty(KOzaSdkManager& manager, const char* name, const char* typeName,
                                   const char* label)
    : KOzaUserProperty(manager, name, GetPropertyTypeFromName(typeName), label, eNoFlags) {}

KOzaUserProperty::KOzaUserProperty(KOzaSdkManager& manager, const char* name, EUserPropertyType type,
                                   const char* label, EFlags flags)
    : mDescription(new Description{name, type, label}), mManager(&manager) {
    mDescription->Flags = flags;
}

KOzaUserProperty::KOzaUserProperty(KOzaSdkManager& manager, KProperty* property)
    : mProperty(property), mManager(&manager) {}

KOzaUserProperty::~KOzaUserProperty() {
    // The object's list must let go of this user property before it is gone, or it would keep a
    // dangling pointer.
    if (mObject)
        mObject->mUserProperties.Forget(this);
    delete mDescription;
}

KOzaUserProperty* KOzaUserProperty::FindCreatedProperty(const char* name) {
    // Compares through GetName, so a bound user property is found by the name its property has
    // now, not by the one it was created with.
    return GetName() == name ? this : nullptr;
}

// Types and names.

KOzaUserProperty::EUserPropertyType KOzaUserProperty::GetTypeOf(const KProperty& property) {
    // Several storage types share one user type: float and double are both eReal, colours with and
    // without alpha both eColor. Code that moves colour components must therefore be ready for
    // four of them.
    switch (property.GetPropertyType()) {
    case kPropertyBool:
        return eBool;
    case kPropertyFloat:
    case kPropertyDouble:
        return eReal;
    case kPropertyColorRGB:
    case kPropertyColorRGBA:
        return eColor;
    case kPropertyInt:
        return eInteger;
    case kPropertyVector3D:
        return eVector;
    case kPropertyEnum:
        return eEnum;
    default:
        return eUnidentified;
    }
}

KOzaUserProperty::EUserPropertyType KOzaUserProperty::GetPropertyType() const {
    return mProperty ? GetTypeOf(*mProperty) : mDescription ? mDescription->Type : eUnidentified;
}

const char* KOzaUserProperty::GetPropertyTypeName(EUserPropertyType type) {
    // An enumeration based on int can hold any int, so both ends are checked before the value
    // becomes an index: 6 gives "Enum", 7 and -1 give null.
    return type >= 0 && type < static_cast<int>(std::size(kTypeNames)) ? kTypeNames[type] : nullptr;
}

KOzaUserProperty::EUserPropertyType GetPropertyTypeFromName(const char* name) {
    // A null name ends the loop before the first comparison and is answered like an unknown one.
    for (int type = KOzaUserProperty::eBool; name && type <= KOzaUserProperty::eEnum; ++type) {
        if (std::strcmp(kTypeNames[type], name) == 0)
            return static_cast<KOzaUserProperty::EUserPropertyType>(type);
    }
    return KOzaUserProperty::eUnidentified;
}

KString KOzaUserProperty::GetName() const {
    return mProperty ? KString(mProperty->GetPropertyName()) : mDescription ? mDescription->Name : KString();
}

KString KOzaUserProperty::GetLabel(bool nameWhenEmpty) const {
    KString label;
    if (mProperty)
        label = mProperty->GetPropertyLabel() ? mProperty->GetPropertyLabel() : "";
    else if (mDescription)
        label = mDescription->Label;
    // With an empty label and the name "Bend", the answer is "Bend" if nameWhenEmpty is set, else
    // the empty text.
    return label.IsEmpty() && nameWhenEmpty ? GetName() : label;
}

void KOzaUserProperty::SetLabel(const KString& label) {
    if (mProperty)
        mProperty->SetPropertyLabel(label);
    else if (mDescription)
        mDescription->Label = label;
}

void KOzaUserProperty::ModifyFlag(EFlags flags, bool set) {
    // Flags may be combined. With eAnimatable and eTemporary stored as 5, clearing eAnimatable
    // gives 5 & ~1 = 4.
    if (mDescription)
        mDescription->Flags = set ? mDescription->Flags | flags : mDescription->Flags & ~flags;
    // Each row whose flag is in the combination is passed on separately, since the property's info
    // has its own bits for them.
    for (const auto& row : kFlags) {
        if (mProperty && (flags & row.Flag))
            mProperty->ChangePropertyInfo()->ModifyFlag(row.InfoFlag, set);
    }
}

bool KOzaUserProperty::GetFlag(EFlags flag) const {
    return mProperty ? GetFlagOf(*mProperty, flag) : mDescription && (mDescription->Flags & flag) != 0;
}

bool KOzaUserProperty::GetFlagOf(const KProperty& property, EFlags flag) {
    // Rows are compared for equality, not by bits, so a combination such as 1 | 2 = 3 matches none
    // and answers false.
    for (const auto& row : kFlags) {
        if (row.Flag == flag)
            return property.GetFlag(row.InfoFlag);
    }
    return false;
}

// The default value.

template <typename SetValue> void KOzaUserProperty::ChangeDefaultValue(SetValue setValue) {
    // Whoever hears of the property's new value may end this object.
    const KOzaReference<KOzaUserProperty> self(this);
    setValue(*mProperty);
    // The handler comes after the write because it reads the new value from the property to bring
    // it into the curves. If a listener has destroyed this object meanwhile, self is empty and
    // mHandler must not be touched.
    if (self && mHandler)
        mHandler->DefaultValueChanged(this);
}

// A property that holds a real number takes no integer, but callers write SetDefaultValue(1) for it.
void KOzaUserProperty::SetDefaultValue(bool value) { SetDefaultValue(value ? 1.0 : 0.0); }
void KOzaUserProperty::SetDefaultValue(int value) { SetDefaultValue(static_cast<double>(value)); }

void KOzaUserProperty::SetDefaultValue(double value) {
    if (mProperty)
        ChangeDefaultValue([value](KProperty& property) { property.SetDouble(value); });
}

void KOzaUserProperty::SetDefaultValue(const KOzaColor& color) {
    // An unbound colour passes this test by its description's type; the overload with three
    // numbers then stops at the null property.
    if (GetPropertyType() == eColor)
        SetDefaultValue(color.mRed, color.mGreen, color.mBlue);
}

void KOzaUserProperty::SetDefaultValue(double x, double y, double z) {
    const EUserPropertyType type = GetPropertyType();
    if (!mProperty || (type != eColor && type != eVector))
        return;
    // The fourth number is for colours with alpha, which GetTypeOf does not tell from those
    // without.
    const double values[4] = {x, y, z, 1.0};
    ChangeDefaultValue([&values](KProperty& property) { property.SetDoubleBuffer(values); });
}

void KOzaUserProperty::GetDefaultValue(bool& value) const {
    if (mProperty)
        value = mProperty->AsDouble() != 0.0;
}

void KOzaUserProperty::GetDefaultValue(int& value) const {
    if (mProperty)
        value = kDoubleToInteger<int>(mProperty->AsDouble());
}

void KOzaUserProperty::GetDefaultValue(double& value) const {
    if (mProperty)
        value = mProperty->AsDouble();
}

void KOzaUserProperty::GetDefaultValue(KOzaColor& color) const {
    if (GetPropertyType() == eColor)
        GetDefaultValue(color.mRed, color.mGreen, color.mBlue);
}

void KOzaUserProperty::GetDefaultValue(double& x, double& y, double& z) const {
    const EUserPropertyType type = GetPropertyType();
    if (!mProperty || (type != eColor && type != eVector))
        return;
    // Four elements, although three are returned: a colour with alpha has a fourth component,
    // which would otherwise be written past the end.
    double values[4] = {};
    mProperty->AsDoubleBuffer(values);
    x = values[0];
    y = values[1];
    z = values[2];
}

// The texts of an enumeration.

KStringList* KOzaUserProperty::GetValueStrings(bool create) const {
    // Null stands both for a property that is no enumeration, or is missing, and for an
    // enumeration without a list when create is false.
    return mProperty && mProperty->GetPropertyType() == kPropertyEnum ? mProperty->GetEnumStringList(create)
                                                                      : nullptr;
}

int KOzaUserProperty::AddListValueString(const KString& text) {
    // Empty texts are turned away before the list is asked for, so they do not cause one to be
    // created.
    KStringList* texts = text.IsEmpty() ? nullptr : GetValueStrings(true);
    return texts ? texts->Add(text) : -1;
}

void KOzaUserProperty::InsertListValueString(int index, const KString& text) {
    KStringList* texts = text.IsEmpty() ? nullptr : GetValueStrings(true);
    // An index equal to the count is allowed and appends: with three texts, 3 is accepted and 4
    // ignored.
    if (texts && index >= 0 && index <= texts->GetCount())
        texts->InsertAt(index, text);
}

void KOzaUserProperty::SetListValueString(int index, const KString& text) {
    KStringList* texts = text.IsEmpty() ? nullptr : GetValueStrings(false);
    if (texts)
        texts->SetStringAt(index, text);
}

void KOzaUserProperty::RemoveListValueString(int index) {
    if (KStringList* texts = GetValueStrings(false))
        texts->RemoveAt(index);
}

int KOzaUserProperty::ListValueGetCount() const {
    // Checked here because GetValueStrings answers null in both cases: no enumeration gives -1, an
    // enumeration that has no list yet gives 0.
    if (!mProperty || mProperty->GetPropertyType() != kPropertyEnum)
        return -1;
    KStringList* texts = GetValueStrings(false);
    return texts ? texts->GetCount() : 0;
}

KString KOzaUserProperty::GetListValueString(int index, KString& text) const {
    KStringList* texts = GetValueStrings(true);
    const char* found = texts ? texts->GetStringAt(index) : nullptr;
    // The text goes to the argument as well as to the result; a missing one empties the argument
    // instead of leaving its old content.
    text = found ? found : "";
    return text;
}

// Limits.

void KOzaUserProperty::SetMinLimit(double min) {
    if (mDescription)
        mDescription->Min = min;
    if (mProperty)
        mProperty->SetPropertyMin(min);
}

void KOzaUserProperty::SetMaxLimit(double max) {
    if (mDescription)
        mDescription->Max = max;
    if (mProperty)
        mProperty->SetPropertyMax(max);
}

void KOzaUserProperty::SetLimits(double min, double max) {
    // Both places are written, as in the setters for a single limit, so the description does not
    // fall behind a bound property.
    if (mDescription) {
        mDescription->Min = min;
        mDescription->Max = max;
    }
    if (mProperty)
        mProperty->SetPropertyMinMax(min, max);
}

double KOzaUserProperty::GetMinLimit() const {
    return mProperty ? mProperty->GetPropertyMin() : mDescription ? mDescription->Min : -kInfinity;
}

double KOzaUserProperty::GetMaxLimit() const {
    return mProperty ? mProperty->GetPropertyMax() : mDescription ? mDescription->Max : kInfinity;
}

} // namespace ozaplugins_200602
