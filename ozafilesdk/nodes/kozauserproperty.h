#pragma once

#include "kbaselib/kstring.h"
#include "ozafilesdk/nodes/kozacolor.h"
#include "ozafilesdk/nodes/kozamanaged.h"

namespace ozaplugins_200602 {

class KOzaObject;
class KOzaPropertyHandler;

/// The typed view of one property of a scene object.
///
/// One that is made from a name and a type is unbound at first: it keeps its description itself and has no
/// value. KOzaObject::AddProperty gives it a property of the object and binds it; from then on everything is
/// read from and written to that property. So: create it, set its flags, add it, then set its value and its
/// limits. The properties that an object is born with have bound user properties from the start.
///
/// The manager makes and destroys user properties.
class KOzaUserProperty : public KOzaManaged {
public:
    enum EUserPropertyType : int {
        eUnidentified = 0,
        eBool = 1,
        eReal = 2,
        eColor = 3,
        eInteger = 4,
        eVector = 5,
        eEnum = 6,
    };
    enum EFlags : int {
        eNoFlags = 0,
        eAnimatable = 1, ///< has a curve in every take
        eUser = 2,
        eTemporary = 4,
    };

    KOzaUserProperty(KOzaSdkManager& manager, const char* name, const char* typeName, const char* label);
    KOzaUserProperty(KOzaSdkManager& manager, const char* name, EUserPropertyType type, const char* label,
                     EFlags flags);
    /// Bound from the start; the property must exist.
    KOzaUserProperty(KOzaSdkManager& manager, KProperty* property);
    ~KOzaUserProperty() override;
    KOzaUserProperty(const KOzaUserProperty&) = delete;
    KOzaUserProperty& operator=(const KOzaUserProperty&) = delete;

    /// Null while unbound.
    KProperty* GetKProperty() const { return mProperty; }
    bool operator==(const KProperty* property) const { return property && property == mProperty; }
    /// The handler that hears of new default values.
    void SetPropertyHandler(KOzaPropertyHandler* handler) { mHandler = handler; }

    EUserPropertyType GetPropertyType() const;
    /// "Bool", "Vector" and so on; null for a value without name.
    static const char* GetPropertyTypeName(EUserPropertyType type);
    /// The type of a property; eUnidentified when no user type stands for it.
    static EUserPropertyType GetTypeOf(const KProperty& property);

    KString GetName() const;
    /// With nameWhenEmpty, a property without label answers its name.
    KString GetLabel(bool nameWhenEmpty = false) const;
    void SetLabel(const KString& label);

    void ModifyFlag(EFlags flags, bool set);
    /// Bound: exactly one flag, false for a combination. Unbound: whether any of them is set.
    bool GetFlag(EFlags flag) const;
    static bool GetFlagOf(const KProperty& property, EFlags flag);

    // The default value, which the curves of the default take share. Only bound user properties have one:
    // else nothing is written, neither there nor to the arguments of a getter.

    void SetDefaultValue(bool value);
    void SetDefaultValue(int value);
    void SetDefaultValue(double value);
    /// Alpha does not pass: a colour with alpha gets 1, and a colour that is read into keeps its own.
    void SetDefaultValue(const KOzaColor& color);
    /// Vectors and colours.
    void SetDefaultValue(double x, double y, double z);
    void GetDefaultValue(bool& value) const;
    void GetDefaultValue(int& value) const;
    void GetDefaultValue(double& value) const;
    void GetDefaultValue(KOzaColor& color) const;
    void GetDefaultValue(double& x, double& y, double& z) const;

    // The texts of a bound enumeration. What does not apply changes nothing and answers -1 or the empty text.

    int AddListValueString(const KString& text);
    void InsertListValueString(int index, const KString& text);
    void SetListValueString(int index, const KString& text);
    void RemoveListValueString(int index);
    int ListValueGetCount() const;
    KString GetListValueString(int index, KString& text) const;

    // Limits are kept, not enforced. Those of an unbound user property end when it is bound.

    void SetMinLimit(double min);
    void SetMaxLimit(double max);
    void SetLimits(double min, double max);
    double GetMinLimit() const;
    double GetMaxLimit() const;

private:
    friend class KOzaObject;
    friend class KOzaPropertyHandler;
    friend class KOzaSdkManager;

    /// What an unbound user property knows of itself.
    struct Description;

    KOzaUserProperty* FindCreatedProperty(const char* name) override;
    bool IsMadeFromProperty() const { return !mDescription; }
    template <typename SetValue> void ChangeDefaultValue(SetValue setValue);
    KStringList* GetValueStrings(bool create) const;

    KProperty* mProperty = nullptr;
    KOzaPropertyHandler* mHandler = nullptr;
    /// The object that lists it.
    KOzaObject* mObject = nullptr;
    Description* mDescription = nullptr;
    KOzaSdkManager* mManager;
};

/// The type of a name that GetPropertyTypeName gives, with regard to case; eUnidentified for any other.
KOzaUserProperty::EUserPropertyType GetPropertyTypeFromName(const char* name);

} // namespace ozaplugins_200602
