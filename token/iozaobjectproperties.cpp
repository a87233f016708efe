#include "token/iozaobject.h"

#include "kbaselib/knumbertext.h"
#include "kbaselib/kstringlist.h"
#include "kobject/kdatatype.h"

namespace ozaplugins_200602_KOzaObject {

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr const char* kListField = "Properties60";
constexpr const char* kEntryField = "Property";
constexpr const char* kListFieldBeforeVersion6 = "Properties";
constexpr int kListVersionBeforeVersion6 = 100;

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

/// What an entry tells about its property before the value.
struct PropertyEntry {
    PropertyEntry(KOza& file, const char* name)
        : Name(name), TypeName(file.FieldReadC()), Flags(file.FieldReadC()) {
        if (Has(kAnimatable)) {
            DataType = KDataTypeGet(TypeName);
            Type = DataTypeToPropertyType(DataType);
        } else {
            Type = KProperty::GetPropertyTypeFromTypeName(TypeName);
        }
    }

    bool Has(char flag) const { return Flags.Find(flag) >= 0; }

    KString Name;
    KString TypeName;
    KString Flags;
    KDataType* DataType = nullptr;
    kPropertyType Type;
};

/// Null for a new property that has no owner or is of a type that is not known here.
KProperty* FindOrCreateProperty(KCharPtrSet& known, KObject* owner, const PropertyEntry& entry) {
    auto* property = reinterpret_cast<KProperty*>(known.Get(entry.Name));
    if (property || !owner || entry.Type == kPropertyUnknown)
        return property;

    const auto create = [&](bool animatable) {
        return owner->CreatePropertyFromType(entry.Name, entry.Type, entry.DataType, animatable,
                                             entry.Has(kUser));
    };
    property = create(entry.Has(kAnimatable));
    if (!property && entry.Has(kAnimatable))
        property = create(false);
    if (!property)
        return nullptr;

    // The class of the owner may declare the property later and takes this one over then.
    if (!entry.Has(kUser))
        property->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kTemporary, true);
    known.Add(entry.Name, reinterpret_cast<std::uintptr_t>(property));
    return property;
}

/// The names of an enumeration, or the range of any other property.
void WriteUserDetails(KOza& file, KProperty& property) {
    if (property.GetPropertyDataType() != KDataTypeEnum::DataType) {
        file.FieldWriteD(property.GetPropertyMin());
        file.FieldWriteD(property.GetPropertyMax());
    } else if (const KStringList* names = property.GetEnumStringList(false)) {
        KString text;
        names->GetText(text);
        file.FieldWriteC(text);
    }
}

void ReadUserDetails(KOza& file, KProperty& property) {
    // An entry that is not animatable does not name its data type, so it is the count that tells the two
    // apart.
    const int count = file.FieldReadGetRemain();
    if (count == 1 && property.GetPropertyType() == kPropertyEnum) {
        property.GetEnumStringList(true)->SetText(file.FieldReadC());
        property.SetPropertyDataType(KDataTypeEnum::DataType);
    } else if (count >= 2) {
        const double min = file.FieldReadD();
        property.SetPropertyMinMax(min, file.FieldReadD());
    }
}

void ReadEntry(KOza& file, KProperty& property, const PropertyEntry& entry) {
    if (entry.Has(kAnimated))
        property.ModifyPropertyFlag(kPropertyFlagAnimated, true);
    // Where a value of unknown type ends, and the details begin, nobody can tell.
    if (entry.Type == kPropertyUnknown)
        return;
    ReadValue(file, property, kCodecs[entry.Type]);
    if (entry.Has(kUser))
        ReadUserDetails(file, property);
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
    FieldWriteBegin(mIsBeforeVersion6 ? kListFieldBeforeVersion6 : kListField);
    FieldWriteBlockBegin();
    if (mIsBeforeVersion6)
        FieldWriteI("Version", kListVersionBeforeVersion6);
    for (KProperty* property : properties) {
        if (mIsBeforeVersion6)
            FieldWriteProperty(property);
        else if (IsStored(*property))
            WriteProperty(*property);
    }
    FieldWriteBlockEnd();
    FieldWriteEnd();
    return true;
}

bool IOzaObject::FieldReadPropertiesList(const KArrayTemplate<KProperty*>& properties, KObject* owner) {
    if (!FieldReadBegin(mIsBeforeVersion6 ? kListFieldBeforeVersion6 : kListField))
        return true;
    if (FieldReadBlockBegin()) {
        if (!mIsBeforeVersion6)
            ReadProperties(properties, owner);
        else if (FieldReadI("Version", 0) >= kListVersionBeforeVersion6)
            for (KProperty* property : properties)
                FieldReadProperty(property);
        FieldReadBlockEnd();
    }
    FieldReadEnd();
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

    KString flags;
    if (dataType)
        flags += kAnimatable;
    if (dataType && property.IsAnimated())
        flags += kAnimated;
    if (property.IsUserProperty())
        flags += kUser;

    FieldWriteBegin(kEntryField);
    FieldWriteC(property.GetPropertyName());
    FieldWriteC(dataType ? dataType->GetName() : property.GetPropertyTypeName());
    FieldWriteC(flags);
    const kPropertyType type = dataType ? DataTypeToPropertyType(dataType) : property.GetPropertyType();
    if (kCodecs[type].Write)
        kCodecs[type].Write(*this, property);
    if (property.IsUserProperty())
        WriteUserDetails(*this, property);
    FieldWriteEnd();
}

void IOzaObject::ReadProperties(const KArrayTemplate<KProperty*>& properties, KObject* owner) {
    // The first property of a name counts.
    KCharPtrSet known;
    known.SetCaseSensitive(true);
    for (KProperty* property : properties)
        known.Add(property->GetPropertyName(), reinterpret_cast<std::uintptr_t>(property));

    // Some files name the entries' fields after the properties.
    const int entryCount = FieldGetInstanceCount(kEntryField);
    const bool isNamedByField = entryCount == 0;
    const int count = isNamedByField ? FieldGetCount() : entryCount;
    for (int i = 0; i < count; ++i) {
        if (!(isNamedByField ? FieldReadBegin(i, 0) : FieldReadBegin(kEntryField, i)))
            continue;
        const KString name(isNamedByField ? FieldGetName(i) : FieldReadC());
        const PropertyEntry entry(*this, name);
        if (KProperty* property = FindOrCreateProperty(known, owner, entry))
            ReadEntry(*this, *property, entry);
        FieldReadEnd();
    }
}

// Before version 6.

bool IOzaObject::FieldWriteProperty(KProperty* property) {
    if (!IsStoredBeforeVersion6(*property))
        return false;
    const PropertyCodec& codec = kCodecs[property->GetPropertyType()];
    FieldWriteBegin(property->GetPropertyName());
    if (codec.Write && codec.ExistsBeforeVersion6)
        codec.Write(*this, *property);
    FieldWriteEnd();
    return codec.ExistsBeforeVersion6;
}

bool IOzaObject::FieldReadProperty(KProperty* property) {
    if (!IsStoredBeforeVersion6(*property) || !FieldReadBegin(property->GetPropertyName()))
        return false;
    const PropertyCodec& codec = kCodecs[property->GetPropertyType()];
    if (codec.ExistsBeforeVersion6)
        ReadValue(*this, *property, codec);
    FieldReadEnd();
    return codec.ExistsBeforeVersion6;
}

} // namespace ozaplugins_200602_KOzaObject
