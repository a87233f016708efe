/*
 * Copies the attributes that were added to a transform into user properties of its exported node.
 * The walk picks nodes that have both a host path and a node attribute, so it must run after these
 * are set. For each attribute, GetPropertyType decides whether and as what it is exported,
 * CreateProperty adds an empty property under a free name, and one of the four setters fills in
 * the value.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnattribute.h"
#include "host/api/mfndata.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>
#include <cctype>

using namespace ozaplugins_200602;
using EType = KOzaUserProperty::EUserPropertyType;

// What users and scripts added to a transform becomes a property that users of other programs see as well.

void OzaTavoExport::AddUserProperties(OzaTavoNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* each = walk.NextNode();) {
        // Ends the whole walk: the nodes after this one get no properties.
        if (OzaSdkIsMemoryLow())
            return;
        auto& node = static_cast<OzaTavoNode&>(*each);
        if (node.GetDagPath() && node.GetNodeAttribute())
            AddUserProperties(MFnTransform(node.GetDagPath()->transform()), node);
    }
}

/// Whether the attribute belongs to a program: an import's own note, or one of a renderer.
static bool IsInternal(const MFnAttribute& attribute) {
    const MString name = attribute.name();
    // Only a view into the text of name, which therefore has to be a variable that outlives it.
    const std::string_view text = name.asChar();
    // "miShadow" is left out, while "mixer" and a bare "mi" are kept. The cast is needed because
    // isupper is undefined for negative characters.
    return text == kTarnselAttribute ||
           (text.length() > 2 && text.starts_with("mi") && std::isupper(static_cast<unsigned char>(text[2])));
}

static EType GetNumberType(MFnNumericData::Type type) {
    switch (type) {
    case MFnNumericData::kBoolean:
        return KOzaUserProperty::eBool;
    case MFnNumericData::kByte:
    case MFnNumericData::kChar:
    case MFnNumericData::kShort:
    case MFnNumericData::kLong:
        return KOzaUserProperty::eInteger;
    case MFnNumericData::kFloat:
    case MFnNumericData::kDouble:
        return KOzaUserProperty::eReal;
    default:
        return KOzaUserProperty::eUnidentified;
    }
}

static bool IsCompoundOfThree(const MObject& attribute) {
    return attribute.hasFn(MFn::kNumeric3Float) || attribute.hasFn(MFn::kNumeric3Double);
}

/// eUnidentified for what is not exported.
static EType GetPropertyType(const MObject& attribute) {
    const MFnAttribute description(attribute);
    // Comes before the switch, so that three numbers become one property whatever API type the
    // compound has.
    if (IsCompoundOfThree(attribute))
        return description.isUsedAsColor() ? KOzaUserProperty::eColor : KOzaUserProperty::eVector;
    switch (attribute.apiType()) {
    case MFn::kNumericAttribute:
        // The host lists the parts of a compound as attributes too. Without this test a colour
        // would give four properties: itself and its three channels.
        return IsCompoundOfThree(description.parent())
                   ? KOzaUserProperty::eUnidentified
                   : GetNumberType(MFnNumericAttribute(attribute).unitType());
    case MFn::kTypedAttribute:
        return MFnTypedAttribute(attribute).attrType() == MFnData::kString ? KOzaUserProperty::eEnum
                                                                           : KOzaUserProperty::eUnidentified;
    case MFn::kEnumAttribute:
        return KOzaUserProperty::eEnum;
    default:
        return KOzaUserProperty::eUnidentified;
    }
}

// Values. Where the host can't tell the present one, it is the attribute's default.

static void SetVector(KOzaUserProperty& property, const MPlug& plug, const MFnNumericAttribute& attribute) {
    double values[3] = {};
    // One part that can't be read replaces all three by the default, so present and default values
    // are never mixed. If the third fails, the two already read are overwritten as well.
    for (unsigned i = 0; i < 3; ++i)
        if (plug.child(i).getValue(values[i]).error()) {
            attribute.getDefault(values[0], values[1], values[2]);
            break;
        }
    property.SetDefaultValue(values[0], values[1], values[2]);
}

// Serves booleans, integers and reals alike, all passed on as double.
static void SetNumber(KOzaUserProperty& property, const MPlug& plug, const MFnNumericAttribute& attribute) {
    double value = 0;
    if (plug.getValue(value).error())
        attribute.getDefault(value);
    property.SetDefaultValue(value);

    double limit = 0;
    // The soft limit wins over the hard one: a range of 0 to 100 with a soft maximum of 10 ends at
    // 10. Without either, the property gets no limit.
    if (attribute.hasSoftMin() ? attribute.getSoftMin(limit) : attribute.getMin(limit))
        property.SetMinLimit(limit);
    if (attribute.hasSoftMax() ? attribute.getSoftMax(limit) : attribute.getMax(limit))
        property.SetMaxLimit(limit);
}

static void AddText(KOzaUserProperty& property, const MString& text) {
    property.AddListValueString(text.length() > 0 ? text.asChar() : kEmptyText);
}

/// A text is an enumeration of one.
static void SetText(KOzaUserProperty& property, const MPlug& plug, const MFnTypedAttribute& attribute) {
    MString text;
    MObject data;
    // If the default fails too, the text stays empty and the property still has its one entry,
    // which the value 0 below selects.
    if (plug.getValue(text).error() && attribute.getDefault(data))
        text = MFnStringData(data).string();
    AddText(property, text);
    property.SetDefaultValue(0);
}

static void SetChoice(KOzaUserProperty& property, const MPlug& plug, const MFnEnumAttribute& attribute) {
    // Texts count from 0 on, whatever the host's first value is.
    short last = -1;
    // Stays -1 if the host gives no maximum, and then no texts are added.
    attribute.getMax(last);
    // An entry's position is its value. For host values 2 to 4, five texts are added, so that 3
    // still selects the right one. The counter is an int because a short could not pass a maximum
    // of 32767.
    for (int value = 0; value <= last; ++value)
        AddText(property, attribute.fieldName(short(value)));
    short value = 0;
    if (plug.getValue(value).error())
        attribute.getDefault(value);
    property.SetDefaultValue(int(value));
}

/// Makes a property that is called like the attribute. Where the node has that name for something of its own,
/// which must not get the user's value, the property gets another one.
static KOzaUserProperty* CreateProperty(OzaTavoNode& node, const MString& name, EType type) {
    KString free = name.asChar();
    // Repeats until the node has no property of that name, since the changed name may be taken as
    // well.
    while (OzaTavoUtility::FindProperty(node, free))
        free = GetPropertyNameWithCase(free);
    // The last argument keeps the attribute's own name, even where the first had to differ.
    KOzaUserProperty* property = node.GetSdkManager().CreateKOzaUserProperty(
        free, KOzaUserProperty::GetPropertyTypeName(type), name.asChar());
    if (property) {
        property->ModifyFlag(KOzaUserProperty::eUser, true);
        property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        node.AddProperty(property);
    }
    return property;
}

void OzaTavoExport::AddUserProperties(const MFnTransform& transform, OzaTavoNode& node) {
    const unsigned count = transform.attributeCount();
    for (unsigned i = 0; i < count; ++i) {
        const MObject attribute = transform.attribute(i);
        // Takes only what was added to this very node, not what its type brings along.
        if (transform.attributeClass(attribute) != MFnDependencyNode::kLocalDynamicAttr ||
            IsInternal(MFnAttribute(attribute)))
            continue;
        const EType type = GetPropertyType(attribute);
        const MString name = MFnAttribute(attribute).shortName();
        KOzaUserProperty* property =
            type == KOzaUserProperty::eUnidentified ? nullptr : CreateProperty(node, name, type);
        // Skips kinds that are not exported, as well as properties that the manager could not
        // create.
        if (!property)
            continue;

        const MPlug plug = transform.findPlug(name);
        // eEnum stands for both texts and choices, so the type alone can't tell these two apart,
        // and the attribute itself is asked.
        if (type == KOzaUserProperty::eColor || type == KOzaUserProperty::eVector)
            SetVector(*property, plug, MFnNumericAttribute(attribute));
        else if (type != KOzaUserProperty::eEnum)
            SetNumber(*property, plug, MFnNumericAttribute(attribute));
        else if (attribute.hasFn(MFn::kTypedAttribute))
            SetText(*property, plug, MFnTypedAttribute(attribute));
        else
            SetChoice(*property, plug, MFnEnumAttribute(attribute));
    }
}
