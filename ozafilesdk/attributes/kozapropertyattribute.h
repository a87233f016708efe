#pragma once

#include "kobject/kpropertytable.h"
#include "ozafilesdk/nodes/kozanodeattribute.h"

namespace ozaplugins_200602 {

/// A node attribute whose values are properties, which files store with those of its node. They stand in a
/// companion in the object model, which lives as long as the attribute and is made with its initial values.
///
/// The attribute's own accessors read and write the stored values and tell nobody; a change through a
/// property is announced.
template <typename Properties> class KOzaPropertyAttribute : public KOzaNodeAttribute {
public:
    explicit KOzaPropertyAttribute(KOzaSdkManager& manager)
        : KOzaNodeAttribute(manager), mProperties(new Properties) {}
    ~KOzaPropertyAttribute() override { mProperties->Destroy(); }
    KOzaPropertyAttribute& operator=(const KOzaPropertyAttribute&) = delete;

    Properties* GetPropertyHandler() const { return mProperties; }
    void FillPropertyList(void* list) override {
        auto& properties = *static_cast<KArrayTemplate<KProperty*>*>(list);
        for (int i = 0; i < mProperties->GetPropertyCount(); ++i)
            properties.Add(mProperties->GetProperty(i));
    }

protected:
    Properties* const mProperties;
};

/// The accessors of one value of such an attribute.
#define K_ATTRIBUTE_VALUE(Type, Name, Property)                                                              \
    void Set##Name(Type value) { mProperties->Property.SetStoredValue(value); }                              \
    Type Get##Name() const { return mProperties->Property.GetStoredValue(); }

} // namespace ozaplugins_200602
