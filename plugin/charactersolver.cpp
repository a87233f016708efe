/*
 * Carries characters between the host's solver handles and the scene, in both directions. On
 * export, each handle becomes a character: first its body parts, then its control rig, then its
 * settings with their animation. On import, a character is turned into one solver command, the
 * handles that this creates are found by comparing those before and after it, and the settings are
 * copied back. Both directions find the settings through the same table of solver parameters, and
 * nodes are matched through their host paths, so the nodes must be in the host before characters
 * are imported. The last function hands a character to script procedures instead.
 */
#include "plugin/charactersolver.h"

#include "host/api/mfnanimcurve.h"
#include "host/api/mfndata.h"
#include "host/api/mglobal.h"
#include "host/api/miterators.h"
#include "kbaselib/knumbertext.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/scene/kozascene.h"
#include "plugin/export/ozatavoexport.h"
#include "plugin/export/takecurves.h"
#include "plugin/hostnames.h"
#include "plugin/import/ozatavoimport.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"
#include "plugin/scripttext.h"

#include <algorithm>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using ozaplugins_200602_KCharacterDef::KFilterSetParamDefinition;

// Follows the connection into a plug back to its source. When nothing drives the plug, it returns
// false and leaves the source untouched; callers that pass one plug for both arguments count on
// this to keep the attribute itself.
static bool findPlugConnectedToZelHandlePlug(const MPlug& plug, MPlug& source) {
    MPlugArray sources;
    if (!plug.connectedTo(sources, true, false))
        return false;
    source = sources[0];
    return true;
}

// Records are looked up by path, so a node without one has no record, and of an instanced node
// just one path is tried.
static OzaTavoNode* FindRecord(OzaTavoSdkManager& manager, const MObject& node) {
    MDagPath path;
    return MDagPath::getAPathTo(node, path) ? manager.FindOzaTavoNodeFromDagPath(path) : nullptr;
}

// The body parts.

/// Where the node of a body part stands when the character is at rest.
static void ReadStance(const MPlug& plug, KOzaCharacterLink& link) {
    MObject data;
    // Without a readable matrix, the link keeps the offsets it was made with.
    if (plug.getValue(data).error())
        return;
    const MTransformationMatrix stance(MFnMatrixData(data).matrix());
    const MVector translation = stance.translation();
    // The host's angles are in radians and the link's in degrees: a quarter turn, about 1.5708,
    // becomes 90. ExtractCharacterFromOza turns them back.
    const MVector rotation = stance.eulerRotation().asVector() * kRadiansToDegrees;
    double scale[3] = {1, 1, 1};
    stance.getScale(scale);
    link.mTranslationOffset = {translation.x, translation.y, translation.z, 1};
    link.mRotationOffset = {rotation.x, rotation.y, rotation.z, 0};
    link.mScalingOffset = {scale[0], scale[1], scale[2], 1};
}

// The solver's name for a connected joint decides which body part it becomes. A joint that is
// unconnected, has no known name or has no record is passed over, together with its stance and its
// control.
static void ExportBodyParts(const MFnDependencyNode& handle, KOzaCharacter& character,
                            OzaTavoSdkManager& manager) {
    const MPlug joints = handle.findPlug("joints");
    for (unsigned i = 0; i < joints.numElements(); ++i) {
        const MPlug element = joints.elementByPhysicalIndex(i);
        MPlug joint;
        MString name;
        ECharacterNodeId id;
        if (!findPlugConnectedToZelHandlePlug(element, joint) ||
            MFnIkJoint(joint.node()).getZelJointName(name).error() ||
            !KOzaCharacter::GetCharacterNodeIdFromNodeName(name.asChar(), id))
            continue;
        KOzaCharacterLink link;
        link.mNode = FindRecord(manager, joint.node());
        if (!link.mNode)
            continue;

        // Joints, their stances and their controls share an index.
        const unsigned index = element.logicalIndex();
        // The loop counts existing elements, while the other two arrays are read by logical index.
        // If elements 0, 2 and 5 exist, the second one has physical index 1 but its stance is at
        // 2.
        ReadStance(handle.findPlug("stancePoseMatrix")[index], link);
        character.SetCharacterLink(id, link, true);
        MPlug control;
        if (findPlugConnectedToZelHandlePlug(handle.findPlug("fkjoints")[index], control))
            if (OzaTavoNode* node = FindRecord(manager, control.node()))
                character.GetControlSet().SetControlSetLink(id, {node});
    }
}

// The control rig.

static int GetEffectorId(const MObject& effector) {
    // Stays -1 when the attribute can't be read, which ExportEffector takes as no effector.
    int id = -1;
    MFnDependencyNode(effector).findPlug("effectorID").getValue(id);
    return id;
}

static void ExportEffector(const MFnZelEffector& effector, KOzaControlSet& controls,
                           OzaTavoSdkManager& manager) {
    constexpr int kHips = 0;
    // The reference is linked before the effector's own record is checked, so it is kept even if
    // the hips' effector has none.
    const int id = GetEffectorId(effector.object());
    // The hips' effector stands below the character's reference.
    if (id == kHips)
        if (OzaTavoNode* reference = FindRecord(manager, effector.parent(0)))
            controls.SetControlSetLink(eCharacterReference, {reference});
    OzaTavoNode* node = FindRecord(manager, effector.object());
    if (!node || id < 0)
        return;
    controls.SetEffector(EEffectorNodeId(id), {node});

    MDagPathArray others;
    effector.getAuxEffectors(others);
    // The main effector has no set number, and the further ones count from 1. The number rises
    // only for those that are stored, so one without a record or with another id leaves no gap.
    int set = 0;
    for (const MDagPath& path : others) {
        OzaTavoNode* other = manager.FindOzaTavoNodeFromDagPath(path);
        if (other && GetEffectorId(path.node()) == id)
            controls.SetEffectorAux(EEffectorNodeId(id), other, EEffectorSetId(++set));
    }
}

static void ExportControlSet(const MFnDagNode& handle, KOzaCharacter& character, KOzaScene& scene,
                             OzaTavoSdkManager& manager) {
    constexpr KOzaControlSet::EType kControlRig{1};
    KOzaControlSet& controls = character.GetControlSet();
    const MPlug effectors = handle.findPlug("effectors");
    for (unsigned i = 0; i < effectors.numElements(); ++i) {
        MPlug plug;
        if (!findPlugConnectedToZelHandlePlug(effectors.elementByPhysicalIndex(i), plug))
            continue;
        // One that is moved away from its body part is there for the others.
        const MFnZelEffector effector(plug.node());
        if (effector.pivotOffset().isEquivalent(MVector()))
            ExportEffector(effector, controls, manager);
    }
    // Begins with the control set's own value, which thus stays if the handle's attribute can't be
    // read.
    bool usesAxis = controls.GetUseAxis();
    handle.findPlug("usingKV55Rig").getValue(usesAxis);
    controls.SetUseAxis(usesAxis);
    controls.SetType(kControlRig);

    // Files hold it as an object of its own. It is filled before the character hears of it.
    const int index = scene.CreateControlSetPlug((handle.partialPathName() + "Control").asChar());
    KOzaControlSetPlug& plug = *scene.GetControlSetPlug(index);
    // The effectors, the type and the axis setting are in the control set by now, and so are the
    // controls that ExportBodyParts added.
    controls.ToPlug(plug);
    character.GetPropertyHandler()->ControlSet.SetAt(0, plug.GetPropertyHandler());
    character.GetPropertyHandler()->ConnectSrc(plug.GetPropertyHandler());
}

// The settings.

namespace {

/// A property of the character, the handle's attribute that stands for it, and how much larger the property's
/// values are.
struct CharacterSetting {
    KProperty* Property;
    // At first the handle's own attribute. The conversions put the plug that drives it in its
    // place, where there is one.
    MPlug Plug;
    // The property's value is the attribute's times this: with 100, an attribute of 0.5 stands for
    // a property of 50. It is 1 for properties that aren't doubles.
    double Factor;

    bool IsNumber() const { return Property->GetPropertyType() == kPropertyDouble; }
};

} // namespace

/// The host's attribute for a parameter of the solver; null when there is none.
static MPlug FindSetting(const MFnDagNode& handle, const char* flag, const char* parameter) {
    MStringArray names;
    // The solver itself is asked which attribute belongs to the parameter, so no attribute names
    // are kept here. Of several names in the answer, the first counts.
    const MString query =
        MString(" characterize ") + flag + " " + parameter + " -q " + QuoteText(handle.partialPathName());
    if (MGlobal::executeCommand(query, names).error() || names.length() == 0)
        return {};
    return handle.findPlug(names[0]);
}

// Goes through the solver's parameters and pairs the property of each with the handle's attribute.
// A parameter can give two settings, one for its value and one for its mode. Export and import
// both use this list, so they treat the same attributes with the same factors; what lacks a
// property or an attribute is left out.
static KSdkVector<CharacterSetting> FindSettings(const MFnDagNode& handle, KOzaCharacter& character) {
    KSdkVector<CharacterSetting> settings;
    const auto add = [&](const char* name, const MPlug& plug, double factor) {
        KProperty* property = name ? character.GetPropertyHandler()->FindPropertyByName(name) : nullptr;
        // The factor is dropped for a property that isn't a double, even if its parameter is a
        // fraction.
        if (property && !plug.isNull())
            settings.push_back({property, plug, property->GetPropertyType() == kPropertyDouble ? factor : 1});
    };
    for (int i = 0; i < KOzaFilterSet::GetParameterCount(); ++i) {
        const char* parameter = KOzaFilterSet::GetParameterName(i);
        const char *valueName, *modeName;
        int component;
        if (!character.GetPropertyNameAndModeNameAndIndexFromFilterSetName(valueName, modeName, component,
                                                                           parameter))
            continue;
        const bool isFraction = KOzaFilterSet::GetParameterUnit(i) == KFilterSetParamDefinition::eFraction;
        add(valueName, FindSetting(handle, "-attributeFromZELProperty", parameter), isFraction ? 100 : 1);
        if (KOzaFilterSet::GetParameterModeType(i) != KFilterSetParamDefinition::eNoMode)
            add(modeName, FindSetting(handle, "-attributeFromZELPropertyMode", parameter), 1);
    }
    return settings;
}

/// Copies the settings, and the animation of those that are numbers.
static void ConvertCharacterProperties(const MFnDagNode& handle, KOzaCharacter& character) {
    KOzaCharacterProperties& properties = *character.GetPropertyHandler();
    bool isExpert = false;
    // The two settings are opposites: expert mode on gives a SyncMode of 0, and off gives 1. If
    // the attribute can't be read, SyncMode stays as it is.
    if (handle.findPlug("expertMode").getValue(isExpert))
        properties.FindPropertyByName("SyncMode")->SetInteger(!isExpert);
    KSdkVector<CharacterSetting> animated;
    for (CharacterSetting& setting : FindSettings(handle, character)) {
        // From here on the plug is the source, if there is one. That is where the curve is found
        // below; an attribute that nothing drives is read directly.
        findPlugConnectedToZelHandlePlug(setting.Plug, setting.Plug);
        double value = 0;
        if (setting.Plug.getValue(value).error())
            continue;
        setting.Property->SetDouble(value * setting.Factor);
        // Curves wait in a list, because the export take should begin with the values of all the
        // settings and is set up only after this loop.
        if (setting.IsNumber() && MFnAnimCurve(setting.Plug).numKeys() > 0)
            animated.push_back(setting);
    }
    // The order matters: the properties go into the filter set, then into the default take, and
    // only then is the export take fetched.
    properties.PropertiesToFilterSet();
    character.UpdateDefaultTakeFromProperties();

    // The export take begins with these values.
    KOzaTakeNode& take = *EnsureExportTake(character);
    for (const CharacterSetting& setting : animated) {
        setting.Property->ModifyPropertyFlag(kPropertyFlagAnimated, true);
        const KFCurveNode* channel = character.FindPropertyChannel(*setting.Property, take);
        // The keys get the same factor as the value above, so that both are in the property's
        // unit.
        if (KFCurve* curve = channel ? channel->FCurveGet() : nullptr)
            OzaTavoExport::SetFCurve(MFnAnimCurve(setting.Plug), *curve, false, setting.Factor);
    }
}

/// The way back.
static void ConvertCharacterProperties(OzaTavoImport& import, KOzaCharacter& character,
                                       const MFnDagNode& handle) {
    if (KProperty* isSynchronous = character.GetPropertyHandler()->FindPropertyByName("SyncMode"))
        handle.findPlug("expertMode").setValue(isSynchronous->AsInteger() == 0);
    // The animation is read from the current take alone.
    const KOzaTakeNode& take = *character.GetCurrentTakeNode();
    for (CharacterSetting& setting : FindSettings(handle, character)) {
        const KFCurveNode* channel =
            setting.IsNumber() ? character.FindPropertyChannel(*setting.Property, take) : nullptr;
        KFCurve* curve = channel ? channel->FCurveGet() : nullptr;
        if (curve && curve->KeyGetCount() > 0) {
            // This uses the handle's own attribute, and so comes before the plug is exchanged for
            // its source. A setting with keys gets no separate value.
            setting.Plug.setKeyable(true);
            import.SetTavoCurve(setting.Plug, *curve, MFnAnimCurve::kTimeToUnitless, setting.Factor);
            continue;
        }
        // What drives the attribute has its value.
        findPlugConnectedToZelHandlePlug(setting.Plug, setting.Plug);
        // Undoes the factor of the export: a property of 50 with a factor of 100 sets the
        // attribute to 0.5.
        if (setting.IsNumber())
            setting.Plug.setValue(setting.Property->AsDouble() / setting.Factor);
        else
            setting.Plug.setValue(setting.Property->AsInteger());
    }
}

void OZACharacterPostSave(KOzaScene& scene, OzaTavoSdkManager& manager) {
    if (!OzaTavoUserParams::UserParamsRef()->GetBoolParam(OzaTavoUserParams::kExportCharacter))
        return;
    // The walk can reach an instanced handle by several paths; it becomes one character all the
    // same.
    HostObjectMap<bool> met;
    for (MItDag iterator(MItDag::kDepthFirst, MFn::kZelHandle); !iterator.isDone(); iterator.next()) {
        const MFnDagNode handle(iterator.currentItem());
        // When memory runs low, the walk goes on, but no further characters are made. Those that
        // exist already are kept.
        if (OzaSdkIsMemoryLow() || !met.try_emplace(handle.object(), true).second)
            continue;
        const int index = scene.CreateCharacter(handle.partialPathName().asChar());
        KOzaCharacter& character = *scene.GetCharacter(index);
        // This must come before the control rig: it puts the controls of the body parts into the
        // control set, which the next call passes on to the scene's own object.
        ExportBodyParts(handle, character, manager);
        ExportControlSet(handle, character, scene, manager);
        ConvertCharacterProperties(handle, character);
    }
}

// Characters for the host.

static const MDagPath* GetHostPath(const KOzaNode* node) {
    // The cast isn't checked, so the nodes of a character have to be OzaTavoNode objects. Null
    // gives null, which lets callers pass on a link that has no node.
    return node ? static_cast<const OzaTavoNode*>(node)->GetDagPath() : nullptr;
}

/// Numbers with a blank before each.
static MString MakeNumbers(const KOzaVector4& vector, double factor = 1) {
    MString text;
    // The fourth component is left out. With 17 significant digits, a double is read back as the
    // same value.
    for (int i = 0; i < 3; ++i)
        text += MString(" ") + KNumberText::General(vector[i] * factor, 17).ToChars();
    return text;
}

/// All handles that the character's nodes belong to. With byName, only those that bear its name: the host may
/// have given it another number, or none of its blanks.
static KSdkVector<MObject> FindHandles(const KOzaCharacter& character, bool byName) {
    KSdkVector<MObject> handles;
    const KString stem = GetHostNameStem(character.GetNameWithoutNameSpacePrefix());
    const KArrayTemplate<KOzaNode*> nodes = character.GetNodes();
    for (int i = 0; i < nodes.GetCount(); ++i) {
        const MDagPath* path = GetHostPath(nodes[i]);
        MPlugArray users;
        // A handle refers to its nodes through their message attributes, so the outgoing
        // connections lead to the handles. The other users are filtered out below.
        if (path)
            MFnDependencyNode(path->node()).findPlug("message").connectedTo(users, false, true);
        for (const MPlug& user : users) {
            const MObject handle = user.node();
            // Many joints lead to the same handle, which is listed once, in the order in which it
            // is first met.
            if (handle.hasFn(MFn::kZelHandle) &&
                std::find(handles.begin(), handles.end(), handle) == handles.end() &&
                (!byName || GetHostNameStem(MFnDependencyNode(handle).name().asChar()) == stem))
                handles.push_back(handle);
        }
    }
    return handles;
}

namespace {

/// What the solver is told of some nodes: entries parted by commas. Nodes that the host lacks have none.
class SolverList {
public:
    void Add(const KOzaNode* node, const MString& text) {
        // Nodes a and b with the texts Hips and Spine give "a Hips,b Spine". The comma depends on
        // what is in the list already, so a node that is passed over leaves no empty entry.
        if (const MDagPath* path = GetHostPath(node))
            mText += MString(IsEmpty() ? "" : ",") + path->partialPathName() + " " + text;
    }
    bool IsEmpty() const { return mText.length() == 0; }
    MString Quote() const { return QuoteText(mText); }

private:
    MString mText;
};

} // namespace

/// The solver's command for a new character; empty for one without nodes in the host.
static MString MakeCharacterizeCommand(const KOzaCharacter& character) {
    /// By effector: the body part that it moves.
    constexpr int kMovedParts[kEffectorNodeCount] = {
        0,  3,  7,  14,  18, 2,  6,  13, 17, 9,   19,  4,   8,   12,  16,  20,  1,   5,   90,  91,  37,  40,
        43, 46, 49, 112, 52, 55, 58, 61, 64, 127, 132, 137, 142, 147, 152, 157, 162, 167, 172, 177, 182, 187};
    const KOzaControlSet& controls = character.GetControlSet();
    SolverList joints, stances, jointControls, effectors;
    for (int i = 0; i < kCharacterNodeCount; ++i) {
        const ECharacterNodeId id{i};
        const char* name;
        // The reference is given to the solver in none of the lists.
        if (id == eCharacterReference || !KOzaCharacter::GetCharacterNodeNameFromNodeId(id, name))
            continue;
        KOzaCharacterLink link;
        if (character.GetCharacterLink(id, &link)) {
            joints.Add(link.mNode, name);
            // Nine numbers: translation, rotation and scaling, three each. The rotation stays in
            // degrees here.
            const MString stance = MakeNumbers(link.mTranslationOffset) + MakeNumbers(link.mRotationOffset) +
                                   MakeNumbers(link.mScalingOffset);
            // Skips the first blank, since Add puts one after the path itself.
            stances.Add(link.mNode, stance.asChar() + 1);
        }
        // Looked up apart from the link above, so a body part without a joint can still have a
        // control.
        KOzaControlSetLink control;
        if (controls.GetControlSetLink(id, &control))
            jointControls.Add(control.mNode, name);
    }
    for (int i = 0; i < kEffectorNodeCount; ++i) {
        KOzaEffector effector;
        const char* name;
        // An effector goes by the name of the body part it moves: effector 1 stands for body part
        // 3, so it is listed under that part's name.
        if (controls.GetEffector(EEffectorNodeId(i), &effector) &&
            KOzaCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId(kMovedParts[i]), name))
            effectors.Add(effector.mNode, name);
    }
    // The stances need no check, because one is added only along with its joint.
    if (joints.IsEmpty() && jointControls.IsEmpty() && effectors.IsEmpty())
        return "";

    const KOzaFilterSet& parameters = character.GetFilterSet();
    const bool isQuadruped =
        int(parameters.GetParameterValue(KOzaFilterSet::GetParameterIndex("Posture"))) == 1;
    return "characterize -sk " + joints.Quote() + " -ef " + effectors.Quote() + " -fk " +
           jointControls.Quote() + " -sp " + stances.Quote() + (isQuadruped ? " -posture quadruped " : "");
}

/// Gives the effectors their further pivots.
static void hookUpMultiplePivots(const KOzaControlSet& controls) {
    for (int i = 0; i < kEffectorNodeCount; ++i) {
        const EEffectorNodeId id{i};
        KOzaEffector effector;
        const MDagPath* path = controls.GetEffector(id, &effector) ? GetHostPath(effector.mNode) : nullptr;
        // Sets count from 1, as ExportEffector numbers them. Without a path for the main effector,
        // the loop ends at once.
        for (int set = 1; path && set <= kEffectorSetCount; ++set) {
            KOzaNode* node = nullptr;
            controls.GetEffectorAux(id, &node, EEffectorSetId(set));
            const MDagPath* pivot = GetHostPath(node);
            if (!pivot)
                continue;
            const MString name = pivot->partialPathName();
            MGlobal::executeCommand("connectAttr " + QuoteText(name + ".message") + " " +
                                    QuoteText(path->partialPathName() + ".pivots"));
            // The edit command below names no node and works on the selection, so the pivot has to
            // be selected first.
            MGlobal::executeCommand("select -r " + QuoteText(name));
            MGlobal::executeCommand("characterize -e -apv");
        }
    }
}

static void setKVControlRigType(const MFnDagNode& handle, KOzaCharacter& character) {
    const KOzaControlSet& controls = character.GetControlSet();
    // Without a control rig, the handle's rig type and its activation are left as the solver made
    // them.
    if (controls.IsEmpty())
        return;
    handle.findPlug("usingKV55Rig").setValue(controls.GetUseAxis());
    if (controls.GetUseAxis()) {
        // The solver takes notice when the time changes.
        const MTime now = MAnimControl::currentTime();
        // At frame 10, the time goes to 11 and then back to 10. The attribute is set before this,
        // so that the solver sees the new value.
        MAnimControl::setCurrentTime(MTime(now.as(MTime::uiUnit()) + 1));
        MAnimControl::setCurrentTime(now);
    }
    KProperty* isActive = character.GetPropertyHandler()->FindPropertyByName("Active");
    // The handle is only ever switched off here. That happens unless the character is active and
    // takes its input from the control set; a character without the property counts as inactive.
    if (!isActive || !isActive->AsInteger() || character.GetInputType() != eCharacterInputControlSet)
        handle.findPlug("activate").setValue(false);
}

static void Characterize(KOzaCharacter& character) {
    const MString command = MakeCharacterizeCommand(character);
    // Taken before the command runs: handles that turn up only afterwards are the new ones, since
    // the names they get aren't known yet.
    const KSdkVector<MObject> before = FindHandles(character, false);
    if (command.length() == 0 || MGlobal::executeCommand(command).error())
        return;
    for (const MObject& object : FindHandles(character, false)) {
        if (std::find(before.begin(), before.end(), object) != before.end())
            continue;
        // The solver has named the handle itself.
        const KString name = character.GetNameWithoutNameSpacePrefix();
        MFnDagNode handle(object);
        // Only the part after the last separator is used, so "a:b|c" gives "c". Where there is no
        // separator, both searches give -1, and the name is taken from position 0, as a whole.
        handle.setName(
            MakeHostName(name.Mid(std::max(name.ReverseFind('|'), name.ReverseFind(':')) + 1)).ToChars());
        hookUpMultiplePivots(character.GetControlSet());
        setKVControlRigType(handle, character);
    }
}

// Creating makes a new handle each time, merging only if no handle with the character's name is
// found, and other modes make none. The settings then go to the handles with that name or, if
// there are none, to all those that the character's nodes belong to.
static void issueCharacterizeCmdFromOza(OzaTavoImport& import, KOzaCharacter& character) {
    const auto mode = OzaTavoUserParams::UserParamsRef()->GetImportType();
    KSdkVector<MObject> handles = FindHandles(character, true);
    if (mode == OzaTavoUserParams::kCreate || (mode == OzaTavoUserParams::kMerge && handles.empty())) {
        Characterize(character);
        // Searched again, as the handle has been made and renamed since.
        handles = FindHandles(character, true);
    }
    if (handles.empty())
        handles = FindHandles(character, false);
    for (const MObject& handle : handles)
        ConvertCharacterProperties(import, character, MFnDagNode(handle));
}

void OZACharacterPostLoad(OzaTavoImport& import) {
    if (!OzaTavoUserParams::UserParamsRef()->GetBoolParam(OzaTavoUserParams::kImportCharacter))
        return;
    KOzaScene& scene = import.GetScene();
    // Stops before the next character when memory runs low.
    for (int i = 0; i < scene.GetCharacterCount() && !OzaSdkIsMemoryLow(); ++i)
        issueCharacterizeCmdFromOza(import, *scene.GetCharacter(i));
}

static bool ProcedureExist(const char* name) { return Ask<int>(MString("exists ") + name) == 1; }

// Returns false before it changes anything if one of the script procedures isn't there. True means
// that the commands were issued; their results aren't looked at.
bool ExtractCharacterFromOza(KOzaCharacter& character, int characterIndex) {
    for (const char* command : {"ZELSetCharacterNodeLink", "ZELSetCharacterNodeLinkTRS", "ZELCharacterize"})
        if (!ProcedureExist(command))
            return false;

    const MString whichCharacter = MString(" -ci ") + characterIndex;
    for (int i = 0; i < kCharacterNodeCount; ++i) {
        const ECharacterNodeId id{i};
        KOzaCharacterLink link;
        const MDagPath* path = character.GetCharacterLink(id, &link) ? GetHostPath(link.mNode) : nullptr;
        // The reference is in no group, and stands before them.
        ECharacterGroupId group{-1};
        int index = 0;
        if (!path ||
            (id != eCharacterReference && !KOzaCharacter::GetCharacterGroupIndexByElement(id, group, index)))
            continue;
        // The script counts groups one higher, which leaves 0 for the reference: its group of -1
        // becomes "-lti 0 -li 0", while group 2 with index 3 becomes "-lti 3 -li 3".
        const MString which = whichCharacter + " -lti " + (group + 1) + " -li " + index;
        MGlobal::executeCommand("ZELSetCharacterNodeLink" + which + " -nn " +
                                QuoteText(path->partialPathName()));
        // These rotations are given in radians: 90 degrees become about 1.5708.
        MGlobal::executeCommand(
            "ZELSetCharacterNodeLinkTRS" + which + " -t" + MakeNumbers(link.mTranslationOffset) + " -r" +
            MakeNumbers(link.mRotationOffset, kDegreesToRadians) + " -s" + MakeNumbers(link.mScalingOffset));
    }
    // Comes after the loop, when the links and offsets of all body parts have been passed on.
    MGlobal::executeCommand("ZELCharacterize" + whichCharacter + " -keepTstance");
    return true;
}
