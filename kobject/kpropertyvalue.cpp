/*
 * Converts a property's value between its stored type and integers, doubles, buffers of doubles
 * and text, and handles enumeration texts and renaming. The conversions switch on the type in
 * mInfo and move the value through the virtual GetData and SetData. Those take untyped pointers,
 * so each case has to pass the address of a variable of exactly the stored type. Numeric
 * conversions build on each other: buffers fall back on AsDouble and SetDouble, and these on
 * AsInteger and SetInteger.
 */
#include "kobject/kproperty.h"

#include "kbaselib/knumbertext.h"
#include "kbaselib/kstringlist.h"
#include "kobject/kobject.h"
#include "kobject/kpropertytemplate.h"

namespace ozaplugins_200602_KBaselib {

// The argument selects the type and is also the answer when GetData writes nothing: Read(false)
// passes a bool's address, Read(0) an int's.
template <typename T> T KProperty::Read(T value) {
    GetData(&value);
    return value;
}

// A property without a value leaves the caller's variable as it was, which is what keeps the
// defaults given to Read intact.
void KProperty::GetData(void*, int, KEvaluateInfo*, KWorldState*) {}
void KProperty::SetData(const void*, int, KEvaluateInfo*, KWorldState*) {}

// Numbers.

int KProperty::AsInteger() {
    switch (mInfo->Type) {
    case kPropertyInt:
    case kPropertyEnum:
        return Read(0);
    case kPropertyBool:
    case kPropertyAction:
        return Read(false);
    default:
        return 0;
    }
}

// The result says whether the type takes numbers, not whether the value changed. A bool gets the
// address of flag, since it must not be read from an int's memory; 5 becomes true.
bool KProperty::SetInteger(int value) {
    const bool flag = value != 0;
    switch (mInfo->Type) {
    case kPropertyInt:
    case kPropertyEnum:
        SetData(&value);
        return true;
    case kPropertyBool:
    case kPropertyAction:
        SetData(&flag);
        return true;
    default:
        return false;
    }
}

double KProperty::AsDouble() {
    switch (mInfo->Type) {
    case kPropertyFloat:
        return Read(0.0f);
    case kPropertyDouble:
        return Read(0.0);
    default:
        // A bool that is true gives 1.0 this way; a type that is no number gives 0.
        return AsInteger();
    }
}

bool KProperty::SetDouble(double value) {
    const float narrowed = static_cast<float>(value);
    switch (mInfo->Type) {
    case kPropertyFloat:
        SetData(&narrowed);
        return true;
    case kPropertyDouble:
        SetData(&value);
        return true;
    default:
        return SetInteger(kDoubleToInteger<int>(value));
    }
}

/// Only such a value can move as it is: a text or a pointer read from doubles would be a wild one.
bool KProperty::IsStoredInDoubles() const {
    // A time that is not animatable is kept as a KTime, so it is excluded here.
    return IsVector() || (IsAnimatable() && mInfo->Type == kPropertyTime);
}

bool KProperty::AsDoubleBuffer(double* buffer) {
    if (IsStoredInDoubles()) {
        // The buffer needs room for every component. A vector of three may leave buffer[3]
        // untouched.
        GetData(buffer);
        return true;
    }
    if (!IsNumeric())
        return false;

    // Integers, booleans and enumerations are no doubles in memory, animatable or not.
    buffer[0] = AsDouble();
    return true;
}

bool KProperty::SetDoubleBuffer(const double* buffer) {
    if (IsStoredInDoubles()) {
        SetData(buffer);
        return true;
    }
    if (!IsNumeric())
        return false;
    SetDouble(buffer[0]);
    return true;
}

// Text.

namespace {

/// A number between braces for each of the first count values.
KString MakeVectorText(const double* values, int count) {
    KString text("{");
    for (int i = 0; i < count; ++i)
        text = text + (i ? "," : "") + KString(values[i]);
    return text + "}";
}

} // namespace

KString KProperty::AsString() {
    switch (mInfo->Type) {
    case kPropertyInt:
        return KString(AsInteger());
    case kPropertyBool:
    case kPropertyAction:
        return KString(AsInteger() ? "True" : "False");
    case kPropertyFloat:
    case kPropertyDouble:
        return KString(AsDouble());
    case kPropertyCharptr:
        return KString(Read<const char*>(nullptr));
    case kPropertyEnum:
        return KString(GetValueAsString(AsInteger()));
    case kPropertyTime: {
        char text[KTime::kTimeStringSize];
        return KString(Read(KTime()).GetTimeString(text));
    }
    case kPropertyString:
        return Read(KString());
    case kPropertyObject:
        if (KObject* object = Read<KObject*>(nullptr))
            return KString(object->GetObjectFullName());
        // Reached with a null pointer, also when GetData wrote nothing.
        return KString(IsPropertyObjectList() ? "ObjectList!" : "Object!");
    case kPropertyVector4D:
    case kPropertyVector3D:
    case kPropertyColorRGB:
    case kPropertyColorRGBA: {
        // A type with three components does not write the fourth, so its start value shows: an RGB
        // color prints four numbers, the last being 1.
        double values[4] = {0.0, 0.0, 0.0, mInfo->Type == kPropertyColorRGBA ? 0.0 : 1.0};
        GetData(values);
        return MakeVectorText(values, mInfo->Type == kPropertyVector3D ? 3 : 4);
    }
    default:
        return KString("?");
    }
}

// Accepts fewer types than AsString prints: enumerations, objects and vectors are refused.
bool KProperty::SetString(const char* text) {
    switch (mInfo->Type) {
    case kPropertyInt:
        return SetInteger(kTextToInt(text));
    case kPropertyBool: {
        const bool isTrue = KString(text).CompareNoCase("true") == 0;
        // Only the two words count, in any case; "1" is refused and the value stays.
        if (!isTrue && KString(text).CompareNoCase("false") != 0)
            return false;
        return SetInteger(isTrue);
    }
    case kPropertyFloat:
    case kPropertyDouble:
        return SetDouble(kTextToDouble(text));
    case kPropertyCharptr:
        // Passes the pointer's own address. KPropertyTemplate stores the pointer, not the
        // characters, so the text has to outlive its use there.
        SetData(&text);
        return true;
    case kPropertyTime: {
        KTime time;
        if (!time.SetTimeString(text))
            return false;
        SetData(&time);
        return true;
    }
    case kPropertyString: {
        const KString value(text);
        SetData(&value);
        return true;
    }
    default:
        return false;
    }
}

// Enumerations.

KStringList* KProperty::GetEnumStringList(bool create) {
    if (!mInfo->EnumStringList && create) {
        KPropertyInfo* info = ChangePropertyInfo();
        // Only a description that is also mInfo gets a new list; otherwise the result can be null
        // despite create.
        if (info == mInfo)
            info->EnumStringList = new KStringList;
    }
    return mInfo->EnumStringList;
}

const char* KProperty::GetValueAsString(int value) {
    // A text function takes precedence over the list, and without an owner to call it on the
    // answer is null. User properties use only the list: with three texts, values 0 to 2 have one.
    if (!IsUserProperty() && mInfo->GetAsStringFunc())
        return GetOwnerPlug() ? mInfo->GetAsStringFunc()(*GetOwnerPlug(), value) : nullptr;
    KStringList* texts = mInfo->EnumStringList;
    return texts && value >= 0 && value < texts->GetCount() ? texts->GetStringAt(value) : nullptr;
}

// Names.

void KProperty::SetPropertyName(const char* name, bool validate) {
    // Copies, since the given text may be the property's own and the notifications still need both.
    KString newName = KPropertyInfo::GetFilteredName(name);
    // Done before the first notification, so that listeners are told the final name.
    if (validate)
        ValidatePropertyName(newName);
    KPlugWatch watch(this);
    // The order matters: an empty name notifies nobody, a listener can refuse by returning false,
    // and it may also destroy the property, so the watch is checked before any member is used
    // again.
    if (!newName.IsOK() ||
        !PlugStateNotify(nullptr, kPlugNameBefore, this, newName.ToChars(), GetPropertyName(), 0) ||
        !watch.IsAlive())
        return;
    ChangeNameWith(&KPropertyInfo::SetAllocatedName, newName);
    PlugStateNotify(nullptr, kPlugNameAfter, this, newName.ToChars(), GetPropertyName(), 0);
}

void KProperty::ValidatePropertyName(KString& name) {
    int begin = 0, end = name.GetLen();
    while (begin < end && name[begin] == ' ')
        ++begin;
    while (end > begin && name[end - 1] == ' ')
        --end;
    // "  Roll " has begin 2 and end 6, which leaves "Roll". A name of blanks alone becomes "1", so
    // validation never yields an empty one.
    name = begin < end ? name.Mid(begin, end - begin) : KString("1");

    // A taken name gets the next number behind its stem, or a first one behind a blank.
    KObject* owner = GetOwnerObject();
    if (!owner || !owner->IsPropertyNameTaken(name, this))
        return;
    int number;
    // The stem ends where the trailing number starts, so a taken "Roll2" is counted on from 2
    // instead of getting a second number.
    const int numberStart = kFindTrailingNumber(name, name.GetLen(), number);
    name = owner->FindFreePropertyName(name, numberStart, number, this);
}

} // namespace ozaplugins_200602_KBaselib
