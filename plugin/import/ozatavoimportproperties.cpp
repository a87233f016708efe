/*
 * Makes host attributes for the user properties of a node. AddUserProperties picks the properties,
 * AddUserProperty looks for a free name, and CreateAttribute chooses the type. The name an
 * attribute ends up with is kept in mUserPropertyNames, where the import of values looks it up.
 * Texts are queued in mDeferredTexts instead of being set at once.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mfnattribute.h"
#include "plugin/hostnames.h"
#include "plugin/ozatavoutility.h"

#include <limits>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

void OzaTavoImport::AddUserProperties(const MFnTransform& transform, OzaTavoNode& node) {
    if (!node.GetNodeAttribute() || node.GetPropertyCount(KOzaUserProperty::eUser) == 0)
        return;
    // This count isn't restricted to user properties, unlike the one above, so the flag is tested
    // for each.
    for (int i = 0; i < node.GetPropertyCount(); ++i) {
        KOzaUserProperty& property = *node.GetProperty(i);
        if (property.GetFlag(KOzaUserProperty::eUser))
            AddUserProperty(property, transform, node);
    }
}

// The attribute for a property.

/// Texts come as an enumeration of one.
static bool IsText(const KOzaUserProperty& property) {
    return property.GetPropertyType() == KOzaUserProperty::eEnum && property.ListValueGetCount() == 1;
}

static KString GetListValue(const KOzaUserProperty& property, int index) {
    KString text;
    return property.GetListValueString(index, text);
}

static MObject CreateEnum(const KOzaUserProperty& property, const MString& name) {
    MFnEnumAttribute attribute;
    attribute.create(name, name);
    // Field indices are shorts. With at most 32767 fields the highest index is 32766, so the cast
    // cannot wrap to a negative one; further values are left out.
    const int count = std::min<int>(property.ListValueGetCount(), std::numeric_limits<short>::max());
    for (int i = 0; i < count; ++i)
        attribute.addField(GetListValue(property, i).ToChars(), short(i));
    return attribute.object();
}

static MObject CreateNumber(const KOzaUserProperty& property, const MString& name, MFnNumericData::Type type,
                            bool hasLimits) {
    MFnNumericAttribute attribute;
    attribute.create(name, name, type);
    // An infinite limit means none. A property from 0 to infinity gets a soft minimum of 0 and no
    // soft maximum.
    if (hasLimits && property.GetMinLimit() > -std::numeric_limits<double>::infinity())
        attribute.setSoftMin(property.GetMinLimit());
    if (hasLimits && property.GetMaxLimit() < std::numeric_limits<double>::infinity())
        attribute.setSoftMax(property.GetMaxLimit());
    return attribute.object();
}

/// Null when the host refuses it.
static MObject CreateAttribute(const KOzaUserProperty& property, const MString& name) {
    // A type without a case of its own becomes a double without limits.
    switch (property.GetPropertyType()) {
    case KOzaUserProperty::eBool:
        return CreateNumber(property, name, MFnNumericData::kBoolean, false);
    case KOzaUserProperty::eReal:
        return CreateNumber(property, name, MFnNumericData::kDouble, true);
    case KOzaUserProperty::eInteger:
        return CreateNumber(property, name, MFnNumericData::kLong, true);
    case KOzaUserProperty::eVector:
        return CreateNumber(property, name, MFnNumericData::k3Double, false);
    case KOzaUserProperty::eColor:
        return MFnNumericAttribute().createColor(name, name);
    case KOzaUserProperty::eEnum:
        return IsText(property) ? MFnTypedAttribute().create(name, name, MFnData::kString)
                                : CreateEnum(property, name);
    default:
        return CreateNumber(property, name, MFnNumericData::kDouble, false);
    }
}

// When the attribute can't be added, nothing is recorded for the label, and ImportUserProperties
// then has no plug to fill.
void OzaTavoImport::AddUserProperty(KOzaUserProperty& property, const MFnTransform& transform,
                                    OzaTavoNode& node) {
    // Older exports wrote two of their own.
    const KString label = property.GetLabel(true);
    if (label == kTarnselAttribute || label == "ozaID")
        return;

    // A name that the node has already gets a number.
    constexpr int kMostAttempts = 10;
    MFnDependencyNode hostNode(transform.object());
    MStatus status = MStatus::kNameTaken;
    KString name;
    // A label "size" is tried as size, size1 and so on up to size9. Any status other than a taken
    // name ends the loop, be it success or failure.
    for (int number = 0; status == MStatus::kNameTaken && number < kMostAttempts; ++number) {
        name = MakeHostName(number == 0 ? label : label + number);
        const MObject object = CreateAttribute(property, name.ToChars());
        MFnAttribute attribute(object);
        attribute.setHidden(false);
        attribute.setKeyable(true);
        attribute.setInternal(true);
        status = hostNode.addAttribute(object, MFnDependencyNode::kLocalDynamicAttr);
    }
    if (status.error())
        return;
    // The key is the label in the file, not the name in the host: if "size" became size2, a search
    // for "size" still leads to the right plug.
    node.mUserPropertyNames[label] = name;
    if (IsText(property))
        mDeferredTexts.push_back({hostNode.findPlug(name.ToChars()), GetListValue(property, 0)});
}
