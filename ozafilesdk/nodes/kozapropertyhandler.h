#pragma once

#include "kbaselib/knamespaces.h"
#include "kobject/kobject.h"
#include "kobject/kproperty.h"

namespace ozaplugins_200602 {

class KOzaObject;
class KOzaUserProperty;

/// The companion of a scene object in the object model: it holds the object's properties and is the plug
/// through which the object is connected to others. The object makes it and destroys it with itself.
///
/// Each kind of object has its own class of handler, declared with K_DECLARE_CLASS, whose identifier filters
/// connections.
class KOzaPropertyHandler : public KObject {
    K_DECLARE_CLASS(KOzaPropertyHandler, KObject)
public:
    /// Unlike an object's, the new property may be animatable.
    KProperty* CreatePropertyFromType(const char* name, ozaplugins_200602_KBaselib::kPropertyType type,
                                      KDataType* dataType = nullptr, bool animatable = false,
                                      bool user = false, KProperty* referenced = nullptr,
                                      bool returnExisting = false) override;

    /// Gives an unbound user property a property of this handler. False when it has one, or when its type
    /// stands for none.
    bool CreateKProperty(KOzaUserProperty* property);
    /// Destroys the property of a user property, which leaves the object and is unbound then; one that was
    /// made from the property ends with it. False when the handler has no such property.
    bool DestroyKProperty(KOzaUserProperty* property);

    bool PropertyIndexRemoveFromList(int index) override;

    /// A user property of the object has a new default value.
    virtual void DefaultValueChanged(KOzaUserProperty* property) = 0;
    virtual KOzaObject* GetKOzaObject() = 0;
};

/// The scene object behind a plug; null unless the plug is a property handler. Files connect anything to
/// anything, so whoever follows a connection takes this step.
KOzaObject* GetKOzaObjectOf(KPlug* plug);

/// The same for one kind of object: GetKOzaObjectOf<KOzaNode>(plug) is null for everything but a node. The
/// class names its handler's class with a static GetClassID().
template <typename T> T* GetKOzaObjectOf(KPlug* plug) {
    return plug && plug->Is(T::GetClassID()) ? static_cast<T*>(GetKOzaObjectOf(plug)) : nullptr;
}

/// Gives properties the values that those of another object of the same kind keep, as in
/// CopyStoredValues<&P::Width, &P::Height>(to, from). Nobody hears of it.
template <auto... Properties, typename Handler> void CopyStoredValues(Handler& to, const Handler& from) {
    ((to.*Properties).SetStoredValue((from.*Properties).GetStoredValue()), ...);
}

} // namespace ozaplugins_200602
