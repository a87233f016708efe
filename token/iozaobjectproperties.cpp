#include "token/iozaobject.h"

#include "kbaselib/knumbertext.h"
#include "kbaselib/kstringlist.h"
#include "kobject/kdatatype.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string_view>

namespace ozaplugins_200602_KOzaObject {

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr const char* kListField = "Properties60";
constexpr const char* kEntryField = "Property";
constexpr const char* kListFieldBeforeVersion6 = "Properties";
constexpr int kListVersionBeforeVersion6 = 100;

/// From here on, an index is worth its making.
constexpr int kLongListCount = 100;

/// So many properties that are not stored may stand between two that are before a search takes over.
constexpr int kMaxSkippedCount = 16;

// Values. A file may hold another type than the property has: readers take the value off the file in any
// case, and set it only where it means something to the property.

void WriteInteger(KOza& file, KProperty& property) {
    file.FieldWriteI(kDoubleToInteger<int>(property.AsDouble()));
}
void ReadInteger(KOza& file, KProperty& property) { property.SetDouble(file.FieldReadI()); }

void WriteBool(KOza& file, KProperty& property) { file.FieldWriteI(property.AsDouble() != 0.0); }
void ReadBool(KOza& file, KProperty& property) { property.SetDouble(file.FieldReadI() != 0); }

void WriteDouble(KOza& file, KProperty& property) { file.FieldWriteD(property.AsDouble()); }
void ReadDouble(KOza& file, KProperty& property) { property.SetDouble(file.FieldReadD()); }

void WriteText(KOza& file, KProperty& property) { file.FieldWriteC(property.AsString()); }
void ReadText(KOza& file, KProperty& property) {
    const char* text = file.FieldReadC();
    // The text goes with the field. Only a setter makes a copy of it.
    if (property.GetPropertyType() != kPropertyCharptr || property.GetPropertyInfo()->Setter)
        property.SetString(text);
}

void WriteTime(KOza& file, KProperty& property) {
    KTime time;
    if (property.GetPropertyType() == kPropertyTime)
        property.GetData(&time);
    file.FieldWriteT(time);
}
void ReadTime(KOza& file, KProperty& property) {
    const KTime time = file.FieldReadT();
    if (property.GetPropertyType() == kPropertyTime)
        property.SetData(&time);
}

template <int Count> void WriteVector(KOza& file, KProperty& property) {
    double values[4] = {};
    if (property.IsVector())
        property.GetData(values);
    file.FieldWriteDn(values, Count);
}
template <int Count> void ReadVector(KOza& file, KProperty& property) {
    // A colour without alpha leaves the alpha of the property as it is.
    double values[4] = {};
    if (property.IsVector())
        property.GetData(values);
    file.FieldReadDn(values, Count);
    if (property.IsVector())
        property.SetData(values);
}

/// How the values of a property type stand in files; null functions for a type without stored value.
struct PropertyCodec {
    void (*Write)(KOza& file, KProperty& property) = nullptr;
    void (*Read)(KOza& file, KProperty& property) = nullptr;
    int ValueCount = 0;
    bool ExistsBeforeVersion6 = false;
};

constexpr PropertyCodec kCodecs[kPropertyTypeCount] = {
    /* unknown    */ {},
    /* int        */ {WriteInteger, ReadInteger, 1, true},
    /* bool       */ {WriteBool, ReadBool, 1, true},
    /* float      */ {},
    /* double     */ {WriteDouble, ReadDouble, 1, true},
    /* charptr    */ {WriteText, ReadText, 1, false},
    /* enum       */ {WriteInteger, ReadInteger, 1, true},
    /* KTime      */ {WriteTime, ReadTime, 1, true},
    /* KString    */ {WriteText, ReadText, 1, true},
    /* object     */ {nullptr, nullptr, 0, true},
    /* event      */ {},
    /* stringlist */ {},
    /* Vector4D   */ {WriteVector<4>, ReadVector<4>, 4, true},
    /* Vector3D   */ {WriteVector<3>, ReadVector<3>, 3, true},
    /* ColorRGB   */ {WriteVector<3>, ReadVector<3>, 3, true},
    /* ColorRGBA  */ {WriteVector<4>, ReadVector<4>, 4, true},
    /* Action     */ {WriteBool, ReadBool, 1, false},
    /* Reference  */ {nullptr, nullptr, 0, true},
};

/// A value that is not complete leaves the property as it is.
void ReadValue(KOza& file, KProperty& property, const PropertyCodec& codec) {
    if (codec.Read && file.FieldReadGetRemain() >= codec.ValueCount)
        codec.Read(file, property);
}

bool IsStored(const KProperty& property) { return !property.GetPropertyFlag(kPropertyFlagNotStored); }

bool IsStoredBeforeVersion6(const KProperty& property) {
    return IsStored(property) && !property.IsAnimatable();
}

KArrayTemplate<KProperty*> GetProperties(const KObject& object) {
    KArrayTemplate<KProperty*> properties;
    for (int i = 0; i < object.GetPropertyCount(); ++i)
        properties.Add(object.GetProperty(i));
    return properties;
}

// Entries of the layout from version 6 on: name, type, flags, value, and what a user property has in
// addition.

constexpr char kAnimatable = 'A';
constexpr char kAnimated = '+';
constexpr char kUser = 'U';

KString ToKString(std::string_view text) { return {text.data(), static_cast<int>(text.size())}; }

/// What an entry tells about its property before the value.
struct PropertyEntry {
    /// The property, if there is one, tells the type faster.
    PropertyEntry(KOza& file, const KProperty* property) {
        KString typeBuffer, flagsBuffer;
        const std::string_view typeName = file.FieldReadText(typeBuffer);
        const std::string_view flags = file.FieldReadText(flagsBuffer);
        const auto has = [flags](char flag) { return flags.find(flag) != std::string_view::npos; };
        IsAnimatable = has(kAnimatable);
        IsAnimated = has(kAnimated);
        IsUser = has(kUser);
        if (IsAnimatable) {
            DataType = KDataTypeGet(ToKString(typeName));
            Type = DataTypeToPropertyType(DataType);
        } else if (property && typeName == property->GetPropertyTypeName()) {
            Type = property->GetPropertyType();
        } else {
            Type = KProperty::GetPropertyTypeFromTypeName(ToKString(typeName));
        }
    }

    bool IsAnimatable;
    bool IsAnimated;
    bool IsUser;
    KDataType* DataType = nullptr;
    kPropertyType Type;
};

/// The properties that a list is read into.
///
/// Setters and those who hear of a change may destroy, rename and make properties, so each is looked up when
/// its entry comes: first in the given list, which also holds what belongs to other objects, then in the
/// owner.
class PropertyFinder {
public:
    PropertyFinder(const KArrayTemplate<KProperty*>& properties, KObject* owner)
        : mOwner(owner), mOwnerWatch(owner), mListWatch(mList) {
        mList.SetCount(properties.GetCount());
        std::copy(properties.begin(), properties.end(), mList.begin());
    }

    KProperty* Find(std::string_view name) {
        KProperty* property = FindInList(name);
        if (property || !mOwner || !mOwnerWatch.IsAlive())
            return property;
        return FindInOwner(ToKString(name));
    }

    /// What users add may be called like a member of another object in the list: then it is not that member.
    bool IsOther(const KProperty* property, const PropertyEntry& entry) const {
        return property && entry.IsUser && mOwner && mOwnerWatch.IsAlive() && !property->IsUserProperty() &&
               property->GetOwnerObject() != mOwner;
    }
    KProperty* FindInOwner(const char* name) const {
        return mOwner->FindPropertyByName(KPropertyInfo::GetFilteredName(name));
    }

    /// Null without an owner, and for a type that is not known here.
    KProperty* Create(const char* name, const PropertyEntry& entry);

    int GetCount() const { return mList.GetCount(); }

    /// Null for one that was destroyed.
    KProperty* Get(int index) const { return static_cast<KProperty*>(mList[index]); }

private:
    KProperty* FindInList(std::string_view name);
    int Search(std::string_view name);

    bool IsNamed(int index, std::string_view name) const {
        return Get(index) && name == Get(index)->GetPropertyName();
    }

    KObject* mOwner;
    KPlugWatch mOwnerWatch;
    KArrayTemplate<KPlug*> mList;
    KPlugListWatch mListWatch;

    // The place behind the property that was found last.
    int mNext = 0;

    // The places of a long list by name, counted from 1; made when first needed, and not kept up to date.
    std::optional<KCharPtrSet> mIndex;
};

KProperty* PropertyFinder::FindInList(std::string_view name) {
    // Entries mostly come in the order of the list, without the properties that are not stored.
    int index = mNext;
    const int end = std::min(GetCount(), mNext + kMaxSkippedCount);
    while (index < end && (!Get(index) || !IsStored(*Get(index))))
        ++index;
    if (index >= end || !IsNamed(index, name))
        index = Search(name);
    if (index < 0)
        return nullptr;
    mNext = index + 1;
    return Get(index);
}

/// The first property of a name counts.
int PropertyFinder::Search(std::string_view name) {
    if (GetCount() < kLongListCount) {
        for (int i = 0; i < GetCount(); ++i)
            if (IsNamed(i, name))
                return i;
        return -1;
    }
    if (!mIndex) {
        mIndex.emplace().SetCaseSensitive(true);
        for (int i = 0; i < GetCount(); ++i)
            if (Get(i))
                mIndex->Add(Get(i)->GetPropertyName(), static_cast<std::uintptr_t>(i) + 1);
    }
    const KString key = ToKString(name);
    while (const auto place = static_cast<int>(mIndex->Get(key))) {
        if (IsNamed(place - 1, name))
            return place - 1;
        mIndex->Remove(key);
    }
    return -1;
}

KProperty* PropertyFinder::Create(const char* name, const PropertyEntry& entry) {
    if (!mOwner || entry.Type == kPropertyUnknown)
        return nullptr;
    // Whoever hears of the first try may end the owner.
    const auto create = [&](bool animatable) {
        return mOwnerWatch.IsAlive() ? mOwner->CreatePropertyFromType(name, entry.Type, entry.DataType,
                                                                      animatable, entry.IsUser)
                                     : nullptr;
    };
    KProperty* property = create(entry.IsAnimatable);
    if (!property && entry.IsAnimatable)
        property = create(false);

    // The class of the owner may declare the property later and takes this one over then.
    if (property && !entry.IsUser)
        property->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kTemporary, true);
    return property;
}

/// The names of an enumeration that has some, or the range of any other user property.
void WriteDetails(KOza& file, KProperty& property) {
    const bool isEnum = property.GetPropertyType() == kPropertyEnum;
    const KStringList* names = isEnum ? property.GetEnumStringList(false) : nullptr;
    if (names && names->GetCount() > 0) {
        KString text;
        names->GetText(text);
        file.FieldWriteC(text);
    } else if (property.IsUserProperty() && property.GetPropertyDataType() != KDataTypeEnum::DataType) {
        file.FieldWriteD(property.GetPropertyMin());
        file.FieldWriteD(property.GetPropertyMax());
    }
}

void ReadDetails(KOza& file, KProperty& property, bool isUser) {
    // An entry that is not animatable does not name its data type, so it is the count that tells the two
    // apart.
    const int count = file.FieldReadGetRemain();
    if (count == 1 && property.GetPropertyType() == kPropertyEnum) {
        if (KStringList* names = property.GetEnumStringList(true))
            names->SetText(file.FieldReadC());
        property.SetPropertyDataType(KDataTypeEnum::DataType);
    } else if (isUser && count >= 2) {
        const double min = file.FieldReadD();
        property.SetPropertyMinMax(min, file.FieldReadD());
    }
}

void ReadEntry(KOza& file, KProperty& property, const PropertyEntry& entry) {
    const KPlugWatch watch(&property);
    if (entry.IsAnimated)
        property.ModifyPropertyFlag(kPropertyFlagAnimated, true);
    // Where a value of unknown type ends, and the details begin, nobody can tell.
    if (entry.Type == kPropertyUnknown || !watch.IsAlive())
        return;
    ReadValue(file, property, kCodecs[entry.Type]);
    if (watch.IsAlive())
        ReadDetails(file, property, entry.IsUser);
}

} // namespace

// Both layouts.

bool IOzaObject::FieldWritePropertiesObject(KObject* object) {
    return !object || FieldWritePropertiesList(GetProperties(*object));
}

bool IOzaObject::FieldReadPropertiesObject(KObject* object) {
    return !object || FieldReadPropertiesList(GetProperties(*object), object);
}

bool IOzaObject::FieldWritePropertiesList(const KArrayTemplate<KProperty*>& properties) {
    const WriteBlock list(*this, mIsBeforeVersion6 ? kListFieldBeforeVersion6 : kListField);
    if (mIsBeforeVersion6)
        FieldWriteI("Version", kListVersionBeforeVersion6);
    for (KProperty* property : properties) {
        if (mIsBeforeVersion6)
            FieldWriteProperty(property);
        else if (IsStored(*property))
            WriteProperty(*property);
    }
    return true;
}

bool IOzaObject::FieldReadPropertiesList(const KArrayTemplate<KProperty*>& properties, KObject* owner) {
    const ReadField field(*this, mIsBeforeVersion6 ? kListFieldBeforeVersion6 : kListField);
    if (!field)
        return true;
    const ReadBlock list(*this);
    if (list && !mIsBeforeVersion6) {
        ReadProperties(properties, owner);
    } else if (list && FieldReadI("Version", 0) >= kListVersionBeforeVersion6) {
        const PropertyFinder finder(properties, owner);
        for (int i = 0; i < finder.GetCount(); ++i)
            if (finder.Get(i))
                FieldReadProperty(finder.Get(i));
    }
    return true;
}

// From version 6 on.

void IOzaObject::WriteProperty(KProperty& property) {
    KDataType* dataType = nullptr;
    if (property.IsAnimatable()) {
        dataType = property.GetPropertyDataType();
        if (!dataType)
            dataType = PropertyTypeToDataType(property.GetPropertyType());
    }

    char flags[4] = {};
    char* end = flags;
    if (dataType)
        *end++ = kAnimatable;
    if (dataType && property.IsAnimated())
        *end++ = kAnimated;
    if (property.IsUserProperty())
        *end = kUser;

    const WriteField entry(*this, kEntryField);
    FieldWriteC(property.GetPropertyName());
    FieldWriteC(dataType ? dataType->GetName() : property.GetPropertyTypeName());
    FieldWriteC(flags);
    const kPropertyType type = dataType ? DataTypeToPropertyType(dataType) : property.GetPropertyType();
    if (kCodecs[type].Write)
        kCodecs[type].Write(*this, property);
    WriteDetails(*this, property);
}

void IOzaObject::ReadProperties(const KArrayTemplate<KProperty*>& properties, KObject* owner) {
    PropertyFinder finder(properties, owner);

    // Some files name the entries' fields after the properties.
    const int entryCount = FieldGetInstanceCount(kEntryField);
    const bool isNamedByField = entryCount == 0;
    const int count = isNamedByField ? FieldGetCount() : entryCount;
    for (int i = 0; i < count; ++i) {
        const char* fieldName = isNamedByField ? FieldGetName(i) : kEntryField;
        const ReadField field(*this, fieldName, isNamedByField ? 0 : i);
        KString buffer;
        const std::string_view name = isNamedByField ? fieldName : FieldReadText(buffer);
        KProperty* property = finder.Find(name);
        const PropertyEntry entry(*this, property);
        if (finder.IsOther(property, entry))
            property = finder.FindInOwner(ToKString(name));
        // The name is copied: whoever hears of a new property may read on in the file.
        if (!property)
            property = finder.Create(ToKString(name), entry);
        if (property)
            ReadEntry(*this, *property, entry);
    }
}

// Before version 6.

bool IOzaObject::FieldWriteProperty(KProperty* property) {
    if (!IsStoredBeforeVersion6(*property))
        return false;
    const PropertyCodec& codec = kCodecs[property->GetPropertyType()];
    const WriteField field(*this, property->GetPropertyName());
    if (codec.Write && codec.ExistsBeforeVersion6)
        codec.Write(*this, *property);
    return codec.ExistsBeforeVersion6;
}

bool IOzaObject::FieldReadProperty(KProperty* property) {
    if (!IsStoredBeforeVersion6(*property))
        return false;
    const ReadField field(*this, property->GetPropertyName());
    if (!field)
        return false;
    const PropertyCodec& codec = kCodecs[property->GetPropertyType()];
    if (codec.ExistsBeforeVersion6)
        ReadValue(*this, *property, codec);
    return codec.ExistsBeforeVersion6;
}

} // namespace ozaplugins_200602_KOzaObject
