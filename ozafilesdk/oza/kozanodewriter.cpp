/*
 * Writes the nodes of a scene as nested records, in one of two layouts, depending on whether the
 * context asks for a file before version 6. WriteNode walks the tree and hands each node to
 * WriteKOzaNode, which opens a "Model" record and calls the other writers in a fixed order. The
 * newer layout puts the node's properties out in one go and adds a few fields; the older one
 * spells out limits, targets, animated values, attribute and children in fields of their own. The
 * context carries the output file, the options and the scene through these calls. WriteField and
 * WriteBlock objects cover what is written during their lifetime, so the C++ scopes mirror the
 * nesting in the file.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozatakenode.h"
#include "ozafilesdk/oza/kozacamerablocks.h"
#include "ozafilesdk/oza/kozafieldtable.h"
#include "ozafilesdk/oza/kozageometryblocks.h"
#include "ozafilesdk/oza/kozanodeblocks.h"
#include "ozafilesdk/oza/kozanodefields.h"
#include "ozafilesdk/scene/kozalimitsutilities.h"

#include <cmath>
#include <cstring>
#include <string>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

using Attribute = KOzaNodeAttribute;

// Puts the texts into a single field as successive values. An empty list still opens the field, so
// the name appears without values.
void WriteTexts(KOza& file, const char* name, const KStringList& texts) {
    const KOza::WriteField field(file, name);
    for (int i = 0; i < texts.GetCount(); ++i)
        file.FieldWriteC(texts.GetStringAt(i));
}

/// Whether the angles turn nothing: whole turns, or the other angles of the same rotation.
bool IsNoRotation(const KOzaVector4& angles) {
    // Angles come out of floating-point conversions, so they are compared with a small tolerance
    // rather than exactly.
    constexpr double kTolerance = 1e-6;
    bool isWhole = true;
    bool isHalf = true;
    for (int i = 0; i < 3; ++i) {
        // fmod keeps the sign and drops whole turns: 540 becomes 180 and -720 becomes 0. Half
        // turns are then compared by absolute value, so 180 and -180 count alike.
        const double angle = std::fmod(angles[i], 360.0);
        isWhole = isWhole && std::abs(angle) <= kTolerance;
        isHalf = isHalf && std::abs(std::abs(angle) - 180.0) <= kTolerance;
    }
    // All three angles have to agree on one case. (360, 0, -720) and (180, -180, 540) turn
    // nothing, since half turns about all three axes cancel out; (180, 0, 0) is a real rotation
    // and gets written.
    return isWhole || isHalf;
}

/// How the node stands to its look-at target.
void WriteTargetRotations(KOza& file, const KOzaNode& node) {
    if (!IsNoRotation(node.GetPostTargetRotation()))
        KOzaWriteTriple(file, "PostTargetRotation", node.GetPostTargetRotation());
    if (!IsNoRotation(node.GetTargetUpVector()))
        KOzaWriteTriple(file, "UpTargetRotation", node.GetTargetUpVector());
}

// Attributes before version 6, whose values have fields of their own.

void WriteTypeAndFlags(KOza& file, const char* type, std::initializer_list<const char*> flags) {
    // A null type leaves out the "Type" field but not the flags. WriteKOzaMarker relies on this
    // for marker types that have no text in its table.
    if (type)
        file.FieldWriteC("Type", type);
    const KOza::WriteField field(file, "TypeFlags");
    for (const char* flag : flags)
        file.FieldWriteC(flag);
}

/// A block of a size and perhaps a colour.
void WriteSizeAndColor(KOza& file, double size, const KOzaColor* color = nullptr) {
    const KOza::WriteBlock properties(file, "Properties");
    file.FieldWriteI("Version", 100);
    file.FieldWriteD("Size", size);
    if (color)
        KOzaWriteTriple(file, "Color", *color);
}

/// Of a node that has no null, too.
void WriteKOzaNull(KOza& file, const KOzaNull* null) {
    WriteTypeAndFlags(file, "Null", {"Null"});
    // Callers pass null for nodes without an attribute and for geometry that is left out; both
    // then get a size of 100.
    WriteSizeAndColor(file, null ? null->GetSize() : 100);
}

/// How far an effector is reached. Before version 6, a channel tells it where it is animated.
void WriteReach(KOza& file, const KOzaNode& node, const KOzaMarker& marker, bool isBeforeVersion6) {
    if (marker.GetType() != KOzaMarker::eEffectorIK)
        return;
    // In the newer layout this is false without looking at the channels, so both reach values are
    // written for every IK effector. In the older one an animated channel suppresses its field,
    // separately for translation and rotation.
    const auto hasChannel = [&](const KDataType* type) {
        return isBeforeVersion6 && node.IsChannelAnimated(nullptr, nullptr, type);
    };
    if (!hasChannel(KDataTypeIKReachTranslation::DataType))
        file.FieldWriteD("IKReachTranslation", marker.GetDefaultIKReachTranslation());
    if (!hasChannel(KDataTypeIKReachRotation::DataType))
        file.FieldWriteD("IKReachRotation", marker.GetDefaultIKReachRotation());
}

// Writes the colour twice: as a triple in "Properties" and as a "Channel" with default values.
// WriteKOzaNodeDefaultAttributes skips the marker's own "Color" channel for that reason, so the
// two functions must be changed together.
void WriteKOzaMarker(KOza& file, KOzaNode& node, const KOzaMarker& marker) {
    WriteTypeAndFlags(file, kMarkerTypes.GetText(marker.GetType(), nullptr), {"Marker"});
    const KOzaColor color = marker.GetColor();
    {
        // The extra braces end the "Properties" block here, so that the reach fields and the
        // colour channel stand beside it and not inside it.
        const KOza::WriteBlock properties(file, "Properties");
        file.FieldWriteI("Version", 100);
        file.FieldWriteI("Look", marker.GetLook());
        file.FieldWriteD("Size", marker.GetSize());
        KOzaWriteTriple(file, "Color", color);
        file.FieldWriteI("ShowLabel", marker.GetShowLabel());
        KOzaWriteTriple(file, "IKPivot", marker.GetIKPivot());
    }
    WriteReach(file, node, marker, true);

    const KOza::WriteField channel(file, "Channel");
    file.FieldWriteC("Color");
    const KOza::WriteBlock content(file);
    // The channel names its components by axis, not by colour: a colour of (1, 0.5, 0) gives the
    // defaults X = 1, Y = 0.5 and Z = 0.
    const struct {
        const char* Name;
        double Value;
    } components[] = {{"X", color.mRed}, {"Y", color.mGreen}, {"Z", color.mBlue}};
    for (const auto& component : components) {
        const KOza::WriteField field(file, "Channel");
        file.FieldWriteC(component.Name);
        const KOza::WriteBlock block(file);
        file.FieldWriteD("Default", component.Value);
    }
}

// Only limbs and limb nodes carry a colour, and only limbs a length. A skeleton type outside these
// cases writes nothing.
void WriteKOzaSkeleton(KOza& file, const KOzaSkeleton& skeleton) {
    const KOzaColor color = skeleton.GetLimbNodeColor();
    switch (skeleton.GetSkeletonType()) {
    case KOzaSkeleton::eRoot:
    // Effectors share the root's type and flags, so the output does not tell the two apart.
    case KOzaSkeleton::eEffector:
        WriteTypeAndFlags(file, "Root", {"Null", "Skeleton", "Root"});
        WriteSizeAndColor(file, skeleton.GetLimbNodeSize());
        break;
    case KOzaSkeleton::eLimb:
        WriteTypeAndFlags(file, "Limb", {"Skeleton"});
        file.FieldWriteD("LimbLength", skeleton.GetLimbLength());
        WriteSizeAndColor(file, skeleton.GetLimbNodeSize(), &color);
        break;
    case KOzaSkeleton::eLimbNode:
        WriteTypeAndFlags(file, "LimbNode", {"Skeleton"});
        WriteSizeAndColor(file, skeleton.GetLimbNodeSize(), &color);
        break;
    }
}

// Takes the first of mesh, NURB and patch that the node has, and writes nothing if it has none of
// them.
void WriteGeometry(KOzaWriteContext& context, KOzaNode& node) {
    if (node.GetMesh())
        WriteKOzaMesh(context, *node.GetMesh());
    else if (node.GetNurb())
        WriteKOzaNurb(context, *node.GetNurb());
    else if (node.GetPatch())
        WriteKOzaPatch(context, *node.GetPatch());
}

void WriteAttributeBeforeVersion6(KOzaWriteContext& context, KOzaNode& node) {
    KOza& file = context.File;
    const Attribute* attribute = node.GetNodeAttribute();
    // A node without an attribute is treated as a null and ends up in the default case, where
    // GetNull may return null; WriteKOzaNull copes with that.
    switch (attribute ? attribute->GetAttributeType() : Attribute::eNull) {
    case Attribute::eUnidentified:
        break;
    case Attribute::eMarker:
        WriteKOzaMarker(file, node, *node.GetMarker());
        break;
    case Attribute::eSkeleton:
        WriteKOzaSkeleton(file, *node.GetSkeleton());
        break;
    case Attribute::eMesh:
    case Attribute::eNurb:
    case Attribute::ePatch:
        // With node attributes switched off, geometry is replaced by a null of the default size,
        // so the node keeps its place in the hierarchy. The other cases do not ask for the option
        // here.
        if (context.Options.GetOption(KStreamOptionsOza::kNodeAttributes))
            WriteGeometry(context, node);
        else
            WriteKOzaNull(file, nullptr);
        break;
    case Attribute::eCamera:
        WriteKOzaCamera(context, *node.GetCamera());
        break;
    case Attribute::eCameraSwitcher:
        WriteKOzaCameraSwitcher(context, *node.GetCameraSwitcher());
        break;
    case Attribute::eLight:
        WriteKOzaLight(context, *node.GetLight());
        break;
    case Attribute::eOpticalReference:
        WriteTypeAndFlags(file, "Optical", {"Marker"});
        break;
    default:
        WriteKOzaNull(file, node.GetNull());
        break;
    }
}

/// Which values of a kind of node can be animated, and what files call them.
struct AnimatedRow {
    int Kind;
    const char* MemberName;
    const char* Name;
    int ComponentCount = 1;
    // Points to the variable that holds the data type, not to the type itself. The table thus
    // takes only an address when it is initialised, and the current value is read on each lookup.
    const KDataType* const* DataType = nullptr;
};
// Marks a row that applies to nodes of every kind, including those without an attribute.
constexpr int kAnyKind = -1;
const AnimatedRow kAnimatedRows[] = {
    {kAnyKind, "mVisibilityProperty", "Visibility", 1, &KDataTypeVisibility::DataType},
    {Attribute::eLight, "mLightColor", "Color", 3},
    {Attribute::eLight, "mIntensity", "Intensity"},
    {Attribute::eLight, "mConeAngle", "Cone angle"},
    {Attribute::eLight, "mFog", "Fog"},
    {Attribute::eCameraSwitcher, "mCameraIndexProperty", "Camera Index"},
    {Attribute::eCamera, "mRollProperty", "Roll"},
    {Attribute::eCamera, "mApertureProperty", "FieldOfView"},
    {Attribute::eCamera, "mFieldOfViewXProperty", "FieldOfViewX"},
    {Attribute::eCamera, "mFieldOfViewYProperty", "FieldOfViewY"},
    {Attribute::eCamera, "mOpticalCenterXProperty", "OpticalCenterX"},
    {Attribute::eCamera, "mOpticalCenterYProperty", "OpticalCenterY"},
    {Attribute::eCamera, "mTurnTableProperty", "TurnTable"},
    {Attribute::eCamera, "mBackColorProperty", "BackgroundColor", 3},
    {Attribute::eMarker, "Occlusion", "Occlusion", 1, &KDataTypeOcclusion::DataType},
    {Attribute::eMarker, "IK Reach Translation", "IK Reach Translation", 1,
     &KDataTypeIKReachTranslation::DataType},
    {Attribute::eMarker, "IK Reach Rotation", "IK Reach Rotation", 1, &KDataTypeIKReachRotation::DataType},
};

// Looks the channel up in one of three ways: by data type if the row has one, by name for a single
// value, or by component for a value of several.
bool IsAnimated(const KOzaNode& node, const AnimatedRow& row) {
    if (row.DataType)
        return node.IsChannelAnimated(nullptr, nullptr, *row.DataType);
    if (row.ComponentCount == 1)
        return node.IsChannelAnimated(nullptr, nullptr, row.Name);
    // For a light's "Color" this asks for X, Y and Z inside the group "Color". One animated
    // component is enough to list the whole value.
    for (const char* component : {"X", "Y", "Z"})
        if (node.IsChannelAnimated(nullptr, row.Name, component))
            return true;
    return false;
}

void WriteUserProperty(KOza& file, KOzaUserProperty& property) {
    using Property = KOzaUserProperty;
    const KOza::WriteBlock block(file, "UserProperty");
    // The type has a field of its own below, so the name goes out without its type ending.
    file.FieldWriteC("Name", GetUserPropertyNameBeforeVersion6(property));
    file.FieldWriteC("Type", Property::GetPropertyTypeName(property.GetPropertyType()));
    file.FieldWriteC("Label", property.GetLabel());
    switch (property.GetPropertyType()) {
    case Property::eBool:
    case Property::eInteger:
    case Property::eEnum: {
        int value = 0;
        property.GetDefaultValue(value);
        file.FieldWriteI("Value", value);
        break;
    }
    case Property::eReal: {
        double value = 0;
        property.GetDefaultValue(value);
        file.FieldWriteD("Value", value);
        break;
    }
    case Property::eColor:
    case Property::eVector: {
        // Colours and vectors share one form of three numbers. The zeros give the values a defined
        // content before GetDefaultValue fills them.
        double values[3] = {};
        property.GetDefaultValue(values[0], values[1], values[2]);
        file.FieldWriteDn("Value", values, 3);
        break;
    }
    case Property::eUnidentified:
        break;
    }
    // An infinite or NaN limit means that there is none, and its field is left out. Minimum and
    // maximum are judged separately, so a property may have just one of them.
    if (std::isfinite(property.GetMinLimit()))
        file.FieldWriteD("Min", property.GetMinLimit());
    if (std::isfinite(property.GetMaxLimit()))
        file.FieldWriteD("Max", property.GetMaxLimit());
}

/// Puts the minima or maxima that are switched off out of reach.
void MoveMissingLimits(const KOzaLimits& limits, const LimitValue& value, KOzaVector4& vector) {
    bool isActive[3] = {true, true, true};
    // Recognises the kind of value by its address: entry 1 of kLimitValues holds the minima, entry
    // 2 the maxima. The caller must therefore pass the table's own entry; a copy would match
    // neither and leave the vector as it was.
    const bool isMin = &value == &kLimitValues[1];
    if (isMin)
        limits.GetLimitMinActive(isActive[0], isActive[1], isActive[2]);
    else if (&value == &kLimitValues[2])
        limits.GetLimitMaxActive(isActive[0], isActive[1], isActive[2]);
    // An axis without a minimum gets -kNoLimit and one without a maximum gets kNoLimit. For other
    // kinds of value the flags stay true and nothing changes.
    for (int axis = 0; axis < 3; ++axis)
        if (!isActive[axis])
            vector[axis] = isMin ? -kNoLimit : kNoLimit;
}

// Lists just the names of the direct children; their contents follow in "Model" records of their
// own. A node without children gets no field.
void WriteKOzaNodeChildrenList(KOza& file, const KOzaNode& node) {
    if (node.GetChildCount() == 0)
        return;
    const KOza::WriteField field(file, "Children");
    for (int i = 0; i < node.GetChildCount(); ++i)
        file.FieldWriteC(node.GetChild(i)->GetName());
}

} // namespace

/// " (Real)"; nothing for vectors, whose type readers leave out.
static KString GetTypeEnding(const KOzaUserProperty& property) {
    const auto type = property.GetPropertyType();
    return type == KOzaUserProperty::eVector
               ? KString()
               : KString(" (") + KOzaUserProperty::GetPropertyTypeName(type) + ")";
}

// Strips an existing ending before adding one, so the result carries it once: for a real property,
// both "Gain" and "Gain (Real)" become "Gain (Real)".
KString GetUserPropertyNameAfterReading(const KOzaUserProperty& property) {
    return GetUserPropertyNameBeforeVersion6(property) + GetTypeEnding(property);
}

KString GetUserPropertyNameBeforeVersion6(const KOzaUserProperty& property) {
    const KString name = property.GetName();
    const KString ending = GetTypeEnding(property);
    // The length test comes first, so Right is not asked for more characters than the name has.
    // The ending must match the property's own type: a real property named "Gain (Integer)" keeps
    // its name whole. For vectors the ending is empty and the name stays the same.
    const bool hasEnding = name.GetLen() >= ending.GetLen() && name.Right(ending.GetLen()) == ending;
    return hasEnding ? name.Left(name.GetLen() - ending.GetLen()) : name;
}

void WriteNode(KOzaWriteContext& context, KOzaNode& root) {
    KOzaNodeWalk walk(&root);
    // The result of the first step is dropped, so the node that the walk starts with gets no
    // record.
    walk.NextNode();
    while (KOzaNode* node = walk.NextNode()) {
        // When progress reports a stop, the function just returns; records written up to then stay
        // in the file.
        if (!context.AdvanceProgress())
            return;
        WriteKOzaNode(context, *node);
    }
}

void WriteKOzaNode(KOzaWriteContext& context, KOzaNode& node) {
    KOza& file = context.File;
    const bool isBefore = context.IsBeforeVersion6();
    const KOza::WriteField field(file, "Model");
    file.FieldWriteC(node.GetName());
    if (!isBefore)
        file.FieldWriteC(node.GetTypeName());
    const KOza::WriteBlock block(file);
    // The number tells the two layouts of the block apart, so it has to match the fields written
    // below.
    file.FieldWriteI("Version", isBefore ? 194 : 232);
    if (!isBefore) {
        // Must run before WriteProperties, which would otherwise store properties that do not yet
        // reflect the node's current pivots and limits.
        node.UpdatePropertiesFromPivotsAndLimits();
        context.WriteProperties(node);
    }
    WriteKOzaNodeAnimationSettings(context, node);
    WriteKOzaNodeShading(context, node);
    WriteKOzaNodeCullingType(context, node);
    if (!isBefore) {
        WriteTargetRotations(file, node);
        WriteKOzaNodeAttribute(context, node);
        // The newer layout ends here. Limits, look-at names, animated lists, default channels and
        // child names are fields of the older layout only.
        return;
    }
    WriteKOzaNodeLimits(context, node);
    WriteKOzaNodeTarget(context, node);
    WriteKOzaNodeAnimatedProperties(context, node);
    WriteKOzaNodeAttribute(context, node);
    WriteKOzaNodeDefaultAttributes(context, node);
    WriteKOzaNodeChildrenList(file, node);
}

void WriteKOzaGenericNodes(KOzaWriteContext& context) {
    KOza& file = context.File;
    for (int i = 0; i < context.Scene.GetGenericNodeCount(); ++i) {
        if (!context.AdvanceProgress())
            return;
        KOzaGenericNode& node = *context.Scene.GetGenericNode(i);
        const KOza::WriteField field(file, "GenericNode");
        file.FieldWriteC(node.GetName());
        file.FieldWriteC(node.GetTypeName());
        const KOza::WriteBlock block(file);
        file.FieldWriteI("Version", 100);
        context.WriteProperties(node);
    }
}

void WriteNodeType(KOzaWriteContext& context, KOzaNode& node) {
    WriteTexts(context.File, "TypeFlags", node.GetTypeFlags());
}

void WriteKOzaNodeShading(KOzaWriteContext& context, KOzaNode& node) {
    KOza& file = context.File;
    if (!node.GetVisibility())
        file.FieldWriteC("Hidden", "True");
    // Mode 0 is not written, and neither is a mode beyond the table, which would read past the
    // string. With four letters in the table, modes 1 to 3 would be written. The cast keeps the
    // comparison signed.
    if (node.GetShadingMode() > 0 && node.GetShadingMode() < static_cast<int>(std::strlen(kShadingLetters)))
        file.FieldWriteCH("Shading", kShadingLetters[node.GetShadingMode()]);
}

void WriteKOzaNodeAnimationSettings(KOzaWriteContext& context, KOzaNode& node) {
    context.File.FieldWriteI("MultiLayer", node.GetMultiLayer());
    context.File.FieldWriteI("MultiTake", node.GetMultiTakeMode());
}

void WriteKOzaNodeCullingType(KOzaWriteContext& context, KOzaNode& node) {
    // A culling type that the table does not know is written as "CullingOff".
    context.File.FieldWriteC("Culling", kCullingTypes.GetText(node.mCullingType, "CullingOff"));
}

void WriteKOzaNodeAttribute(KOzaWriteContext& context, KOzaNode& node) {
    if (context.IsBeforeVersion6())
        return WriteAttributeBeforeVersion6(context, node);

    const bool withAttributes = context.Options.GetOption(KStreamOptionsOza::kNodeAttributes);
    const Attribute* attribute = node.GetNodeAttribute();
    // Cases that return have written what they need; those that break fall through to the plain
    // "Null" flag at the end. Cameras and lights are handed on without regard to the option.
    switch (attribute ? attribute->GetAttributeType() : Attribute::eNull) {
    case Attribute::eNull:
    case Attribute::eSkeleton:
        return WriteNodeType(context, node);
    case Attribute::eMarker:
        WriteNodeType(context, node);
        return WriteReach(context.File, node, *node.GetMarker(), false);
    case Attribute::eCamera:
        return WriteKOzaCamera(context, *node.GetCamera());
    case Attribute::eLight:
        return WriteKOzaLight(context, *node.GetLight());
    case Attribute::eCameraSwitcher:
        if (withAttributes)
            return WriteKOzaCameraSwitcher(context, *node.GetCameraSwitcher());
        break;
    case Attribute::eMesh:
    case Attribute::eNurb:
    case Attribute::ePatch:
        if (withAttributes)
            return WriteGeometry(context, node);
        break;
    default:
        if (withAttributes)
            return;
        break;
    }
    // Reached when an attribute is kept out by the option. The node still goes into the file,
    // marked as a null.
    context.File.FieldWriteC("TypeFlags", "Null");
}

void WriteKOzaNodeLimits(KOzaWriteContext& context, KOzaNode& node) {
    KOza& file = context.File;
    const KOzaLimitsUtilities limits(node.GetLimits());
    const KOza::WriteBlock block(file, "Limits");
    for (const LimitRow& row : kLimitRows)
        file.FieldWriteI(row.GetFieldName("Auto"), limits.GetAuto(row.Type));
    // Minima and maxima that are on count in any case.
    const auto isStored = [&limits](const LimitRow& row) {
        // Leaves out rows that are automatic and not enabled; for them "Auto" is the only field
        // written. An automatic row that is enabled still stores its values.
        return !limits.GetAuto(row.Type) || limits.GetEnable(row.Type);
    };
    for (const LimitRow& row : kLimitRows)
        if (isStored(row))
            file.FieldWriteI(row.GetFieldName("Enable"), limits.GetEnable(row.Type));

    // What is missing has the neutral value.
    for (const LimitValue& value : kLimitValues) {
        for (const LimitRow& row : kLimitRows) {
            // Works on a copy, so moving the missing limits out of reach affects the output and
            // not the node.
            KOzaVector4 vector = (limits.*value.Get)(row.Type);
            if (limits.GetEnable(row.Type))
                MoveMissingLimits(node.GetLimits().*row.Limits, value, vector);
            // Compares each axis on its own: if only Y differs from the row's neutral value, only
            // the Y field is written.
            for (int axis = 0; axis < 3 && isStored(row); ++axis)
                if (vector[axis] != row.Neutral)
                    file.FieldWriteD(row.GetFieldName(value.Name, axis), vector[axis]);
        }
    }
    // The fields below describe rotation limits only, and mean nothing once those are automatic.
    if (limits.GetAuto(KOzaLimitsUtilities::eRotation))
        return;
    if (limits.GetRotationType() != KOzaLimitsUtilities::eEuler)
        file.FieldWriteI("RType", limits.GetRotationType());
    if (limits.GetRotationClampType() != KOzaLimitsUtilities::eClampEuler)
        file.FieldWriteI("RClampType", limits.GetRotationClampType());
    const KOzaVector4 rotationAxis = limits.GetRotationAxis();
    // Zero components are left out, so an axis of (0, 1, 0) gives a single field for Y. The row is
    // found by using eRotation as an index, which requires kLimitRows to keep the order of that
    // enumeration.
    for (int axis = 0; axis < 3; ++axis)
        if (rotationAxis[axis] != 0)
            file.FieldWriteD(kLimitRows[KOzaLimitsUtilities::eRotation].GetFieldName("Axis", axis),
                             rotationAxis[axis]);
    if (limits.GetAxisLength() != 1)
        file.FieldWriteD("AxisLen", limits.GetAxisLength());
}

void WriteKOzaNodeTarget(KOzaWriteContext& context, KOzaNode& node) {
    KOza& file = context.File;
    // IsStored is the only test before the pointer is used, so it also has to turn down a null
    // target. Testing for storage keeps the file from naming a node it does not contain. The
    // target rotations depend on the target and are left out with it.
    if (const KOzaNode* target = node.GetTarget(); context.IsStored(target)) {
        file.FieldWriteC("LookAtModel", target->GetName());
        WriteTargetRotations(file, node);
    }
    if (const KOzaNode* up = node.GetTargetUp(); context.IsStored(up))
        file.FieldWriteC("UpVectorModel", up->GetName());
}

void WriteKOzaNodeAnimatedProperties(KOzaWriteContext& context, KOzaNode& node) {
    KOza& file = context.File;
    KArrayTemplate<KOzaUserProperty*> userProperties;
    if (node.GetPropertyCount(KOzaUserProperty::eUser) > 0)
        for (int i = 0; i < node.GetPropertyCount(); ++i)
            if (node.GetProperty(i)->GetFlag(KOzaUserProperty::eUser))
                userProperties.Add(node.GetProperty(i));

    // Gathered once and used for both lists below, so that they hold the same entries in the same
    // order: "mRollProperty" in one stands where "Roll" stands in the other.
    KArrayTemplate<const AnimatedRow*> animated;
    const Attribute* attribute = node.GetNodeAttribute();
    for (const AnimatedRow& row : kAnimatedRows)
        if ((row.Kind == kAnyKind || (attribute && row.Kind == attribute->GetAttributeType())) &&
            IsAnimated(node, row))
            animated.Add(&row);

    // The pointer to member picks the column of the table to print. User properties come last and
    // under the same name in both lists, whether or not they are animated.
    const auto writeList = [&](const char* field, std::initializer_list<const char*> first,
                               const char* AnimatedRow::*name) {
        const KOza::WriteField list(file, field);
        for (const char* text : first)
            file.FieldWriteC(text);
        for (const AnimatedRow* row : animated)
            file.FieldWriteC(row->*name);
        for (const KOzaUserProperty* property : userProperties)
            file.FieldWriteC(GetUserPropertyNameBeforeVersion6(*property));
    };
    writeList("AnimatedProperty", {"mTranslationProperty", "mRotationProperty", "mScalingProperty"},
              &AnimatedRow::MemberName);
    writeList("Animated", {"Lcl Translation", "Lcl Rotation", "Lcl Scaling"}, &AnimatedRow::Name);
    // The blocks follow the order in which the lists above name the properties.
    for (KOzaUserProperty* property : userProperties)
        WriteUserProperty(file, *property);
}

// Stores the channels of the default take below each root that the visit reaches. The roots
// themselves are not written, just their direct entries, each as a "Channel".
void WriteKOzaNodeDefaultAttributes(KOzaWriteContext& context, KOzaNode& node) {
    const bool isBefore = context.IsBeforeVersion6();
    node.GetDefaultTakeNode()->VisitTree([&](KFCurveNode& root) {
        for (int i = 0; i < root.GetCount(); ++i) {
            // A marker's colour is written already, and comes back as a channel.
            if (isBefore && node.GetMarker() && std::strcmp(root.Get(i)->GetName(), "Color") == 0)
                continue;
            root.Get(i)->OzaStore(&context.File, true, false, false, "Channel", false, isBefore);
        }
    });
}

} // namespace ozaplugins_200602
