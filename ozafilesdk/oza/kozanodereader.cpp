/*
 * Builds nodes from the "Model" blocks of a file and connects them once they are there. Before
 * version 6, ReadNode makes a node for each top-level block and passes it to ReadKOzaNode; in
 * later files ReadKOzaNode gets a node and the kind text of a block that is already open. It reads
 * the node's own fields, lets kAttributeTypes choose the reader of the attribute, and then takes
 * limits, pivots and user properties from old blocks or from the properties of version 6. Other
 * nodes are mentioned by name and may come later in the file, so the names wait in the context or
 * in the node. ReadHierarchy has to run last to turn them into pointers.
 */
#include "kobject/kpropertytable.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaopticalreference.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/geometry/kozalink.h"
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

#include <algorithm>
#include <cstring>
#include <limits>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Attributes. What has animated values comes to its node first: attaching gives these their defaults.

void ReadKOzaNull(KOzaReadContext& context, KOzaNode& node, int) {
    KOzaNull* null = context.Manager.CreateKOzaNull();
    // Without the block or the field, the null keeps the size that it was created with.
    if (const KOza::ReadBlock properties{context.File, "Properties"})
        null->SetSize(context.File.FieldReadD("Size", null->GetSize()));
    node.SetNodeAttribute(null);
}

/// Files without "Properties" have the colour in a tree of channels.
KOzaColor ReadColorChannel(KOza& file, KOzaColor color) {
    // Goes through the channels up to the first "Color", whose own channels X, Y and Z hold red,
    // green and blue in "Default". Given (0, 0, 0.2) and a file with X 1 and Y 0.5, the result is
    // (1, 0.5, 0.2): what is missing keeps the value passed in.
    while (const KOza::ReadField channel{file, "Channel"}) {
        if (std::strcmp(file.FieldReadC(), "Color") != 0)
            continue;
        const KOza::ReadBlock content{file};
        while (const KOza::ReadField component{file, "Channel"}) {
            const KString name = file.FieldReadC();
            // Any other name ends up at blue here; the test of the name below keeps it from being
            // written.
            double* value = name == "X" ? &color.mRed : name == "Y" ? &color.mGreen : &color.mBlue;
            const KOza::ReadBlock block{file};
            if (block && (name == "X" || name == "Y" || name == "Z"))
                *value = file.FieldReadD("Default", *value);
        }
        break;
    }
    // ReadKOzaNodeDefaultAttributes reads the same "Channel" fields later on. Without going back,
    // it would start behind those that were passed here.
    file.FieldReadResetPosition();
    return color;
}

/// The reach of an effector may stand among the properties, too; they take it with its data type.
void AddReachProperties(KOzaMarkerProperties& properties) {
    // A property that is there already is kept, so that no name is declared twice.
    for (const char* name : {"IK Reach Translation", "IK Reach Rotation"})
        if (!properties.FindPropertyByName(name))
            KDeclareAnimated(KMakeAnimatedRow(name, name), properties);
}

void ReadKOzaMarker(KOzaReadContext& context, KOzaNode& node, int type) {
    KOza& file = context.File;
    KOzaMarker* marker = context.Manager.CreateKOzaMarker();
    marker->SetType(static_cast<KOzaMarker::EType>(type));
    node.SetNodeAttribute(marker);
    // A file with "Properties" has the whole look of the marker there. Without that block, only
    // the colour is looked for, and size, look, label and pivot keep what the new marker has.
    if (const KOza::ReadBlock properties{file, "Properties"}) {
        marker->SetLook(static_cast<KOzaMarker::ELook>(file.FieldReadI("Look", marker->GetLook())));
        marker->SetSize(file.FieldReadD("Size", marker->GetSize()));
        marker->SetColor(KOzaReadTriple(file, "Color", marker->GetColor()));
        marker->SetShowLabel(file.FieldReadI("ShowLabel", marker->GetShowLabel()) != 0);
        marker->SetIKPivot(KOzaReadTriple(file, "IKPivot", marker->GetIKPivot()));
    } else
        marker->SetColor(ReadColorChannel(file, marker->GetColor()));
    // ReadKOzaNode reads the properties of version 6 after the attribute, so these two are
    // declared by then.
    if (type == KOzaMarker::eEffectorIK)
        AddReachProperties(*marker->GetPropertyHandler());
    // Both reaches stand beside "Properties" and not in it, so they are read after that block is
    // closed. A missing field leaves the default alone.
    if (const KOza::ReadField reach{file, "IKReachTranslation"})
        marker->SetDefaultIKReachTranslation(file.FieldReadD());
    if (const KOza::ReadField reach{file, "IKReachRotation"})
        marker->SetDefaultIKReachRotation(file.FieldReadD());
}

void ReadSkeleton(KOzaReadContext& context, KOzaNode& node, int type) {
    KOza& file = context.File;
    KOzaSkeleton* skeleton = context.Manager.CreateKOzaSkeleton();
    skeleton->SetSkeletonType(static_cast<KOzaSkeleton::ESkeletonType>(type));
    if (type == KOzaSkeleton::eLimb)
        if (const KOza::ReadField length{file, "LimbLength"})
            skeleton->SetLimbLength(file.FieldReadD());
    // An effector gets neither size nor colour from the file; root, limb and limb node do.
    if (type != KOzaSkeleton::eEffector) {
        // Without this block, a limb node still takes "Size" from the model block itself, a
        // hundred times as large: 0.05 becomes 5. A root or limb keeps its defaults then.
        if (const KOza::ReadBlock properties{file, "Properties"}) {
            if (const KOza::ReadField size{file, "Size"})
                skeleton->SetLimbNodeSize(file.FieldReadD());
            if (const KOza::ReadField color{file, "Color"}) {
                double values[3];
                file.FieldReadDn(values, 3);
                // The file has three components; alpha is set to 1.
                skeleton->SetLimbNodeColor(KOzaColor(values[0], values[1], values[2], 1));
            }
        } else if (type == KOzaSkeleton::eLimbNode)
            // The oldest files count in other units.
            if (const KOza::ReadField size{file, "Size"})
                skeleton->SetLimbNodeSize(file.FieldReadD() * 100);
    }
    node.SetNodeAttribute(skeleton);
}

void ReadMesh(KOzaReadContext& context, KOzaNode& node, int) {
    KOzaMesh* mesh = context.Manager.CreateKOzaMesh();
    ReadKOzaMesh(context, *mesh);
    node.SetNodeAttribute(mesh);
}

void ReadNurb(KOzaReadContext& context, KOzaNode& node, int) {
    KOzaNurb* nurb = context.Manager.CreateKOzaNurb();
    ReadKOzaNurb(context, *nurb, node.GetNameWithoutNameSpacePrefix());
    node.SetNodeAttribute(nurb);
}

void ReadPatch(KOzaReadContext& context, KOzaNode& node, int) {
    KOzaPatch* patch = context.Manager.CreateKOzaPatch();
    ReadKOzaPatch(context, *patch, node.GetNameWithoutNameSpacePrefix());
    node.SetNodeAttribute(patch);
}

void ReadLight(KOzaReadContext& context, KOzaNode& node, int) {
    KOzaLight* light = context.Manager.CreateKOzaLight();
    node.SetNodeAttribute(light);
    ReadKOzaLight(context, *light);
}

void ReadCamera(KOzaReadContext& context, KOzaNode& node, int) {
    KOzaCamera* camera = context.Manager.CreateKOzaCamera();
    node.SetNodeAttribute(camera);
    ReadKOzaCamera(context, *camera);
}

void ReadSwitcher(KOzaReadContext& context, KOzaNode& node, int) {
    KOzaCameraSwitcher* switcher = context.Manager.CreateKOzaCameraSwitcher();
    node.SetNodeAttribute(switcher);
    ReadKOzaCameraSwitcher(context, *switcher);
}

void ReadOpticalReference(KOzaReadContext& context, KOzaNode& node, int) {
    node.SetNodeAttribute(context.Manager.CreateKOzaOpticalReference());
}

// A row ties a type text to its reader. Several rows may share a reader, which then tells them
// apart by Type; readers without kinds ignore it.
struct AttributeType {
    const char* Name;
    void (*Read)(KOzaReadContext& context, KOzaNode& node, int type);
    /// The kind of marker or skeleton.
    int Type = 0;
};
// Texts are compared whole, so "Limb" does not catch "LimbNode". A new attribute needs a row here,
// or its nodes stay without one.
constexpr AttributeType kAttributeTypes[] = {
    {"Null", ReadKOzaNull},
    {"Marker", ReadKOzaMarker, KOzaMarker::eStandard},
    {"OpticalMarker", ReadKOzaMarker, KOzaMarker::eOptical},
    {"IKEffector", ReadKOzaMarker, KOzaMarker::eEffectorIK},
    {"FKEffector", ReadKOzaMarker, KOzaMarker::eEffectorFK},
    {"Root", ReadSkeleton, KOzaSkeleton::eRoot},
    {"Limb", ReadSkeleton, KOzaSkeleton::eLimb},
    {"LimbNode", ReadSkeleton, KOzaSkeleton::eLimbNode},
    {"Effector", ReadSkeleton, KOzaSkeleton::eEffector},
    {"Nurb", ReadNurb},
    {"Mesh", ReadMesh},
    {"Patch", ReadPatch},
    {"Light", ReadLight},
    {"Camera", ReadCamera},
    {"CameraSwitcher", ReadSwitcher},
    {"Optical", ReadOpticalReference},
};

/// Writers give the camera switcher no type, like the oldest meshes.
bool IsCameraSwitcher(KOza& file, const KOzaNode& node) {
    // Either sign is enough. This is asked only for a block of the version 6 layout that has no
    // type text.
    return file.FieldGetInstanceCount("CameraId") > 0 ||
           node.GetNameWithoutNameSpacePrefix() == "Camera Switcher";
}

/// Whether the node got an attribute that can have user properties.
bool ReadKOzaNodeAttribute(KOzaReadContext& context, KOzaNode& node, const char* kind) {
    // The kind text is the start, and a "Type" field in the block replaces it. That field is not
    // looked at when the kind is empty in the version 6 layout and the section's version is 6000
    // or more; the fallback below decides then.
    KOza& file = context.File;
    KString type = kind;
    // A model of version 6 always tells its kind, if only that it is a mesh.
    if (!type.IsEmpty() || context.IsBeforeVersion6() || file.ProjectGetSectionVersion(0) < 6000)
        if (const KOza::ReadField field{file, "Type"})
            type = file.FieldReadC();
    if (type.IsEmpty())
        type = !context.IsBeforeVersion6() && IsCameraSwitcher(file, node) ? "CameraSwitcher" : "Mesh";
    for (const AttributeType& row : kAttributeTypes) {
        if (type != row.Name)
            continue;
        row.Read(context, node, row.Type);
        // Told by the reader and not by the text: a camera switcher gets its attribute but no user
        // properties.
        return row.Read != ReadSwitcher;
    }
    // A type that is not in the table leaves the node without an attribute. It is no error, and
    // the rest of the node is read.
    return false;
}

// Before version 6, what is a property today has fields and blocks of its own.

void ReadLimitsOfKind(KOza& file, KOzaLimitsUtilities& limits, const LimitRow& row) {
    // Minima and maxima count only where the file has one of them: a default alone is both.
    for (const LimitValue& value : kLimitValues) {
        // The default stands first in kLimitValues, so minima and maxima are set after it. A
        // single field such as "TXMin" makes both count: with TXMin -5 alone, the minima become
        // (-5, 0, 0) and the maxima (0, 0, 0). For scaling, the missing axes are 1.
        const bool isDefault = &value == &kLimitValues[0];
        bool isThere = isDefault;
        KOzaVector4 vector(row.Neutral, row.Neutral, row.Neutral, 1);
        for (int axis = 0; axis < 3; ++axis) {
            if (const KOza::ReadField field{file, row.GetFieldName(value.Name, axis)})
                vector[axis] = file.FieldReadD();
        }
        if (!isDefault)
            for (const char* name : {"Min", "Max"})
                for (int axis = 0; axis < 3; ++axis)
                    isThere = isThere || file.FieldGetInstanceCount(row.GetFieldName(name, axis)) > 0;
        if (isThere)
            (limits.*value.Set)(row.Type, vector);
    }
}

void SwitchOffMissingLimits(KOzaLimits limits, double neutral) {
    KOzaVector4 min = limits.GetLimitMin();
    KOzaVector4 max = limits.GetLimitMax();
    // The bound itself already means that there is no limit: minima of (-5, -1e9, 0) are active on
    // X and Z and off on Y.
    limits.SetLimitMinActive(min[0] > -kNoLimit, min[1] > -kNoLimit, min[2] > -kNoLimit);
    limits.SetLimitMaxActive(max[0] < kNoLimit, max[1] < kNoLimit, max[2] < kNoLimit);
    // This has to come after the switches above, which go by the far-out values. Those then give
    // way to the neutral one, 0 for translation and rotation and 1 for scaling.
    for (int axis = 0; axis < 3; ++axis) {
        if (min[axis] <= -kNoLimit)
            min[axis] = neutral;
        if (max[axis] >= kNoLimit)
            max[axis] = neutral;
    }
    limits.SetLimitMin(min);
    limits.SetLimitMax(max);
}

struct PivotField {
    const char* Name;
    void (KOzaNode::*Set)(KOzaNode::EPivotSet set, const KOzaVector4& vector);
};
// The names in the file are not all those of the node: "TranslationOffset" goes to the rotation
// offset.
constexpr PivotField kPivotFields[] = {
    {"TranslationOffset", &KOzaNode::SetRotationOffset}, {"RotationPivot", &KOzaNode::SetRotationPivot},
    {"PreRotation", &KOzaNode::SetPreRotation},          {"PostRotation", &KOzaNode::SetPostRotation},
    {"ScalingPivot", &KOzaNode::SetScalingPivot},
};

// For files before version 6, and only with the option for pivots; later files have them among the
// properties.
void ReadKOzaNodePivots(KOza& file, KOzaNode& node) {
    const KOza::ReadBlock pivots{file, "Pivots"};
    if (!pivots)
        return;
    for (const auto set : {KOzaNode::eSourceSet, KOzaNode::eDestinationSet}) {
        // "Package" holds the source set and "File" the destination set. Either block may be
        // missing, and so may any field in it; the node then keeps what it has there.
        const KOza::ReadBlock block{file, set == KOzaNode::eSourceSet ? "Package" : "File"};
        if (!block)
            continue;
        if (const KOza::ReadField state{file, "PivotEnabled"})
            node.SetPivotState(set, static_cast<KOzaNode::EPivotState>(file.FieldReadI()));
        for (const PivotField& row : kPivotFields) {
            if (const KOza::ReadField field{file, row.Name}) {
                double values[3];
                file.FieldReadDn(values, 3);
                (node.*row.Set)(set, KOzaVector4(values[0], values[1], values[2], 1));
            }
        }
    }
}

/// The value of a user property that the open block describes.
void ReadUserPropertyValue(KOza& file, KOzaUserProperty& property) {
    using Property = KOzaUserProperty;
    // The property's own type decides how "Value" is read, not the text in the file. Without the
    // field, a number becomes 0 and a bool false, while a colour or vector is not touched.
    switch (property.GetPropertyType()) {
    case Property::eBool:
        property.SetDefaultValue(file.FieldReadI("Value", 0) != 0);
        break;
    case Property::eInteger:
    case Property::eEnum:
        property.SetDefaultValue(file.FieldReadI("Value", 0));
        break;
    case Property::eReal:
        property.SetDefaultValue(file.FieldReadD("Value", 0));
        break;
    case Property::eColor:
    case Property::eVector:
        if (const KOza::ReadField value{file, "Value"}) {
            double values[3];
            file.FieldReadDn(values, 3);
            property.SetDefaultValue(values[0], values[1], values[2]);
        }
        break;
    case Property::eUnidentified:
        break;
    }
}

void ReadUserProperties(KOzaReadContext& context, KOzaNode& node) {
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    KOza& file = context.File;
    while (const KOza::ReadField field{file, "UserProperty"}) {
        const KOza::ReadBlock block{file};
        if (!block)
            continue;
        // These come first, since the property cannot be made without its name and type.
        KString name = file.FieldReadC("Name", "UserProp");
        KString type = file.FieldReadC("Type", "");
        const KString label = file.FieldReadC("Label", "");
        // A vector is recognised in any case, gets the one spelling and keeps its bare name. Other
        // types go into the name, "Size" of type "Real" becoming "Size (Real)", which is what the
        // channels of the node are called.
        if (type.CompareNoCase("Vector") == 0)
            type = "Vector";
        else
            name = name + " (" + type + ")";
        KOzaUserProperty* property = context.Manager.CreateKOzaUserProperty(name, type, label);
        // A type that no property can be made of costs this property only; the loop goes on with
        // the next field.
        if (!property)
            continue;
        property->ModifyFlag(KOzaUserProperty::eUser, true);
        property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        node.AddProperty(property);
        ReadUserPropertyValue(file, *property);
        // A missing bound is infinite, each for itself: "Min" 0 without "Max" gives a range from 0
        // upwards.
        property->SetLimits(file.FieldReadD("Min", -kInfinity), file.FieldReadD("Max", kInfinity));
        // The driver reports it.
        if (OzaSdkIsMemoryLow())
            return;
    }
}

void ReadKOzaNodeTarget(KOzaReadContext& context, KOzaNode& node) {
    KOza& file = context.File;
    // The name alone is kept, as the target may stand further down in the file. ReadHierarchy
    // looks it up.
    if (const KOza::ReadField target{file, "LookAtModel"})
        context.LookAtTargets.emplace_back(file.FieldReadC(), &node);
    const KOzaVector4 none(0, 0, 0, 1);
    // Both are set even if the file lacks the field, and then to zero angles.
    node.SetPostTargetRotation(KOzaReadTriple(file, "PostTargetRotation", none));
    node.SetTargetUpVector(KOzaReadTriple(file, "UpTargetRotation", none));
    if (const KOza::ReadField up{file, "UpVectorModel"})
        context.UpVectorNodes.emplace_back(file.FieldReadC(), &node);
}

// The hierarchy before version 6.

/// Children are listed by name. The last parent that lists a node has it.
void ResolveHierarchy(KOzaReadContext& context) {
    for (int i = 0; i < context.Nodes.GetCount(); ++i) {
        const KOzaReference<KOzaNode> node = context.Nodes.GetAt(i);
        for (int child = 0; node && child < node->GetChildNameCount(); ++child)
            node->AddChild(context.Nodes.Find(node->GetChildName(child)));
    }
    // Which nodes have no parent is known only when the loop above has gone through all lists, so
    // the root takes them in a pass of its own.
    for (int i = 0; i < context.Nodes.GetCount(); ++i)
        if (KOzaNode* node = context.Nodes.GetAt(i); node && !node->GetParent())
            context.Scene.GetRootNode()->AddChild(node);
}

/// Links whose node is not there go.
void ResolveLinks(KOzaReadContext& context, const KOzaNodeNames& nodes) {
    // A name that is not found leaves the link without a node, and the last loop removes it. An
    // associate model that is not found does not cost the link.
    for (const auto& [name, link] : context.LinkNodes)
        if (link)
            link->SetLink(nodes.Find(name));
    for (const auto& [name, link] : context.LinkAssociateModels)
        if (KOzaNode* model = nodes.Find(name); model && link)
            link->SetAssociateModel(model);

    for (int i = 0; i < context.Nodes.GetCount(); ++i) {
        KOzaNode* node = context.Nodes.GetAt(i);
        KOzaGeometry* geometry = node ? node->GetGeometry() : nullptr;
        // Counted down, because removing a link moves those behind it: of links 0, 1 and 2, taking
        // out 1 leaves 0 still in its place. A node without geometry starts at -1 and skips the
        // loop.
        for (int link = geometry ? geometry->GetLinkCount() - 1 : -1; link >= 0; --link)
            if (!geometry->GetLink(link)->GetLink())
                context.Manager.DestroyKOzaLink(geometry->RemoveLink(link));
    }
}

} // namespace

void ReadNode(KOzaReadContext& context) {
    KOza& file = context.File;
    context.FrontEnd.ProgressUpdate(nullptr, "Retrieving models", "", 0);
    const int count = file.FieldGetInstanceCount("Model");
    for (int i = 0; const KOza::ReadField field{file, "Model"}; ++i) {
        // No division by zero: with a count of 0 there is no field to enter the loop with. Four
        // models show 0, 25, 50 and 75 percent.
        context.FrontEnd.ProgressUpdate(nullptr, nullptr, nullptr, i * 100.0F / count);
        KOzaNode* node = context.Manager.CreateKOzaNode(KString(file.FieldReadC()));
        // Added before its block is read, and even if it has none. ResolveHierarchy goes through
        // this list, so such a node still gets its place in the scene.
        context.Nodes.Add(*node);
        if (const KOza::ReadBlock block{file}) {
            ReadKOzaNode(context, *node, "");
            context.Register(*node);
        }
        // The driver reports it.
        if (OzaSdkIsMemoryLow())
            return;
    }
}

void ReadKOzaNode(KOzaReadContext& context, KOzaNode& node, const char* type) {
    KOza& file = context.File;
    const bool isBefore = context.IsBeforeVersion6();
    // A block without "Version" counts as 100 and so as old. 231 is the last old one.
    node.mIsFromOldVersion = file.FieldReadI("Version", 100) <= 231;
    ReadKOzaNodeShading(context, node);
    ReadKOzaNodeCullingType(context, node);
    ReadKOzaNodeTarget(context, node);
    // Only the names are noted, since the children may not have been read yet; ResolveHierarchy
    // makes them children. Empty names are dropped.
    if (isBefore)
        if (const KOza::ReadField children{file, "Children"})
            while (file.FieldReadGetRemain() > 0)
                if (const KString name = file.FieldReadC(); !name.IsEmpty())
                    node.AddChildName(name);

    // The attribute has to be there before the properties and channels that belong to it are read.
    // The result matters before version 6 only.
    const bool canHaveProperties = ReadKOzaNodeAttribute(context, node, type);
    if (isBefore) {
        if (canHaveProperties)
            ReadUserProperties(context, node);
        ReadKOzaNodeLimits(context, node);
        if (context.Options.GetOption(KStreamOptionsOza::kPivots))
            ReadKOzaNodePivots(file, node);
    } else {
        // The order counts: the two updates take their values from the properties and would find
        // the old ones if they came first.
        context.ReadProperties(node);
        node.UpdateDefaultTakeFromProperties();
        node.UpdatePivotsAndLimitsFromProperties();
    }

    ReadKOzaNodeAnimationSettings(context, node);
    // The channels come after the user properties, whose names they bear, and before the default
    // take is cleaned below.
    ReadKOzaNodeDefaultAttributes(context, node);
    node.PublishProperties();
    if (isBefore && node.GetGeometry())
        node.GetGeometry()->CleanShapeChannels(node.GetDefaultTakeNode());
}

void ReadKOzaNodeShading(KOzaReadContext& context, KOzaNode& node) {
    KOza& file = context.File;
    // Only "True", in any case, hides the node. Without the field it is visible.
    node.SetVisibility(KString(file.FieldReadC("Hidden", "")).CompareNoCase("True") != 0);
    // The search starts behind the blank that stands for mode 0, and the distance from the start
    // of the text is the mode: "F" gives 2. A missing field reads as a blank, which is not found,
    // and gives 0. A null character would find the end of the text, hence the second test.
    const char* letter = std::strchr(kShadingLetters + 1, file.FieldReadCH("Shading", ' '));
    node.SetShadingMode(
        static_cast<KOzaNode::EShadingMode>(letter && *letter ? letter - kShadingLetters : 0));
}

void ReadKOzaNodeCullingType(KOzaReadContext& context, KOzaNode& node) {
    node.mCullingType =
        static_cast<KOzaNode::ECullingType>(kCullingTypes.GetValue(context.File.FieldReadC("Culling", "")));
}

void ReadKOzaNodeAnimationSettings(KOzaReadContext& context, KOzaNode& node) {
    // A file that says nothing gets layers switched on and take mode 0.
    node.SetMultiLayer(context.File.FieldReadI("MultiLayer", 1) != 0);
    node.SetMultiTakeMode(static_cast<KOzaNode::EMultiTakeMode>(context.File.FieldReadI("MultiTake", 0)));
}

void ReadKOzaNodeLimits(KOzaReadContext& context, KOzaNode& node) {
    KOza& file = context.File;
    const KOza::ReadBlock block{file, "Limits"};
    if (!block)
        return;
    KOzaLimitsUtilities limits(node.GetLimits());
    // Without the fields, a kind of limits is automatic and not enabled. The names are put
    // together from the letter of the kind, such as "TAuto" and "REnable".
    for (const LimitRow& row : kLimitRows)
        limits.SetAuto(row.Type, file.FieldReadI(row.GetFieldName("Auto"), 1) != 0);
    for (const LimitRow& row : kLimitRows)
        limits.SetEnable(row.Type, file.FieldReadI(row.GetFieldName("Enable"), 0) != 0);
    for (const LimitRow& row : kLimitRows) {
        ReadLimitsOfKind(file, limits, row);
        if (limits.GetEnable(row.Type))
            SwitchOffMissingLimits(node.GetLimits().*row.Limits, row.Neutral);
    }

    limits.SetRotationType(static_cast<KOzaLimitsUtilities::ERotationType>(
        file.FieldReadI("RType", KOzaLimitsUtilities::eEuler)));
    // The fields are "RXAxis", "RYAxis" and "RZAxis", and a missing one is 0. Taking the row by
    // its type works because kLimitRows stands in the order of the types.
    KOzaVector4 rotationAxis(0, 0, 0, 1);
    for (int axis = 0; axis < 3; ++axis)
        rotationAxis[axis] =
            file.FieldReadD(kLimitRows[KOzaLimitsUtilities::eRotation].GetFieldName("Axis", axis), 0);
    limits.SetRotationAxis(rotationAxis);
    limits.SetAxisLength(file.FieldReadD("AxisLen", 1));
}

void ReadKOzaNodeDefaultAttributes(KOzaReadContext& context, KOzaNode& node) {
    if (context.File.FieldGetInstanceCount("Channel") == 0)
        return;
    KFCurveNode* root = node.GetDefaultTakeNode()->GetKFCurveNode();
    bool isRead = false;
    // Each call takes the next channel and hangs it below the root of the default take, until
    // there is none left. The node is bound again only if something was added.
    while (KFCurveNodeCreate(&context.File, root, true, true, false))
        isRead = true;
    if (isRead)
        node.BindDefaultTake();
}

void ReadKOzaGenericNode(KOzaReadContext& context, KOzaGenericNode& node) {
    // A generic node has no attribute, limits or channels to read, so its properties are the whole
    // block.
    context.ReadProperties(node);
    node.PublishProperties();
}

void ReadHierarchy(KOzaReadContext& context) {
    if (context.IsBeforeVersion6())
        ResolveHierarchy(context);
    // Spares the table of names when nobody is mentioned. The hierarchy is already done by then,
    // as every file before version 6 needs it.
    if (context.LookAtTargets.empty() && context.UpVectorNodes.empty() && context.LinkNodes.empty())
        return;

    // The names are collected from the root node downwards, so the nodes have to hang below it
    // before this.
    const KOzaNodeNames nodes(*context.Scene.GetRootNode());
    // With this option off, the links that were noted are neither connected nor removed.
    if (context.Options.GetOption(KStreamOptionsOza::kLinks))
        ResolveLinks(context, nodes);
    for (const auto& [name, node] : context.LookAtTargets)
        if (node)
            node->SetTarget(nodes.Find(name));
    for (const auto& [name, node] : context.UpVectorNodes)
        if (node)
            node->SetTargetUp(nodes.Find(name));
}

} // namespace ozaplugins_200602
