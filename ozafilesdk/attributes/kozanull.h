#pragma once

#include "ozafilesdk/attributes/kozapropertyattribute.h"

namespace ozaplugins_200602 {

class KOzaNullProperties : public KObject {
    K_DECLARE_CLASS(KOzaNullProperties, KObject)
public:
    KOzaNullProperties();

    K_DECLARE_PROPERTY(double, Size)
};

/// Makes a node a null: a point in space, drawn in a given size.
class KOzaNull : public KOzaPropertyAttribute<KOzaNullProperties> {
public:
    explicit KOzaNull(KOzaSdkManager& manager);
    KOzaNull& operator=(const KOzaNull& other);
    K_DECLARE_NODE_ATTRIBUTE(KOzaNull, eNull)

    void Reset();

    void SetSize(double size);
    double GetSize() const { return mProperties->Size.GetStoredValue(); }
    /// Whether SetSize has been called since the last reset.
    bool GetSizeIsSet() const { return mSizeIsSet; }
    double GetSizeDefaultValue() const;

    KString GetTypeName() override { return "Null"; }
    KStringList GetTypeFlags() override { return {"Null"}; }

private:
    bool mSizeIsSet = false;
};

} // namespace ozaplugins_200602
