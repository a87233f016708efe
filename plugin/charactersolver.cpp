#include "plugin/charactersolver.h"

#include "host/api/mfnanimcurve.h"
#include "host/api/mfndata.h"
#include "host/api/mglobal.h"
#include "host/api/miterators.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/scene/kozascene.h"
#include "plugin/export/ozatavoexport.h"
#include "plugin/export/takecurves.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"
#include "plugin/scripttext.h"

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using ozaplugins_200602_KCharacterDef::KFilterSetParamDefinition;

static bool findPlugConnectedToZelHandlePlug(const MPlug& plug, MPlug& source) {
    MPlugArray sources;
    if (!plug.connectedTo(sources, true, false))
        return false;
    source = sources[0];
    return true;
}

static OzaTavoNode* FindRecord(OzaTavoSdkManager& manager, const MObject& node) {
    MDagPath path;
    return MDagPath::getAPathTo(node, path) ? manager.FindOzaTavoNodeFromDagPath(path) : nullptr;
}

// The body parts.

/// Where the node of a body part stands when the character is at rest.
static void ReadStance(const MPlug& plug, KOzaCharacterLink& link) {
    MObject data;
    if (plug.getValue(data).error())
        return;
    const MTransformationMatrix stance(MFnMatrixData(data).matrix());
    const MVector translation = stance.translation();
    const MVector rotation = stance.eulerRotation().asVector() * kRadiansToDegrees;
    double scale[3] = {1, 1, 1};
    stance.getScale(scale);
    link.mTranslationOffset = {translation.x, translation.y, translation.z, 1};
    link.mRotationOffset = {rotation.x, rotation.y, rotation.z, 0};
    link.mScalingOffset = {scale[0], scale[1], scale[2], 1};
}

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
    int id = -1;
    MFnDependencyNode(effector).findPlug("effectorID").getValue(id);
    return id;
}

static void ExportEffector(const MFnZelEffector& effector, KOzaControlSet& controls,
                           OzaTavoSdkManager& manager) {
    constexpr int kHips = 0;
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
    bool usesAxis = controls.GetUseAxis();
    handle.findPlug("usingKV55Rig").getValue(usesAxis);
    controls.SetUseAxis(usesAxis);
    controls.SetType(kControlRig);

    // Files hold it as an object of its own. It is filled before the character hears of it.
    const int index = scene.CreateControlSetPlug((handle.partialPathName() + "Control").asChar());
    KOzaControlSetPlug& plug = *scene.GetControlSetPlug(index);
    controls.ToPlug(plug);
    character.GetPropertyHandler()->ControlSet.SetAt(0, plug.GetPropertyHandler());
    character.GetPropertyHandler()->ConnectSrc(plug.GetPropertyHandler());
}

// The settings.

/// The host's attribute for a parameter of the solver, or what drives it; null when there is none.
static MPlug FindSetting(const MFnDagNode& handle, const char* flag, const char* parameter) {
    MStringArray names;
    const MString query =
        MString(" characterize ") + flag + " " + parameter + " -q " + QuoteText(handle.partialPathName());
    if (MGlobal::executeCommand(query, names).error() || names.length() == 0)
        return {};
    MPlug plug = handle.findPlug(names[0]);
    findPlugConnectedToZelHandlePlug(plug, plug);
    return plug;
}

/// Copies the settings, and the animation of those that are numbers.
static void ConvertCharacterProperties(const MFnDagNode& handle, KOzaCharacter& character) {
    KOzaCharacterProperties& properties = *character.GetPropertyHandler();
    struct AnimatedSetting {
        KProperty* Property;
        MPlug Source;
        double Factor;
    };
    KSdkVector<AnimatedSetting> animated;
    const auto convert = [&](const char* name, const MPlug& plug, double factor) {
        KProperty* property = name ? properties.FindPropertyByName(name) : nullptr;
        double value = 0;
        if (!property || plug.getValue(value).error())
            return;
        const bool isNumber = property->GetPropertyType() == kPropertyDouble;
        property->SetDouble(isNumber ? value * factor : value);
        if (isNumber && MFnAnimCurve(plug).numKeys() > 0)
            animated.push_back({property, plug, factor});
    };

    bool isExpert = false;
    if (handle.findPlug("expertMode").getValue(isExpert))
        properties.FindPropertyByName("SyncMode")->SetInteger(!isExpert);
    for (int i = 0; i < KOzaFilterSet::GetParameterCount(); ++i) {
        const char* parameter = KOzaFilterSet::GetParameterName(i);
        const char *valueName, *modeName;
        int component;
        if (!character.GetPropertyNameAndModeNameAndIndexFromFilterSetName(valueName, modeName, component,
                                                                           parameter))
            continue;
        const bool isFraction = KOzaFilterSet::GetParameterUnit(i) == KFilterSetParamDefinition::eFraction;
        convert(valueName, FindSetting(handle, "-attributeFromZELProperty", parameter), isFraction ? 100 : 1);
        if (KOzaFilterSet::GetParameterModeType(i) != KFilterSetParamDefinition::eNoMode)
            convert(modeName, FindSetting(handle, "-attributeFromZELPropertyMode", parameter), 1);
    }
    properties.PropertiesToFilterSet();
    character.UpdateDefaultTakeFromProperties();

    // The export take begins with these values.
    KOzaTakeNode& take = *EnsureExportTake(character);
    for (const AnimatedSetting& setting : animated) {
        setting.Property->ModifyPropertyFlag(kPropertyFlagAnimated, true);
        const KFCurveNode* channel = character.FindPropertyChannel(*setting.Property, take);
        if (KFCurve* curve = channel ? channel->FCurveGet() : nullptr)
            OzaTavoExport::SetFCurve(MFnAnimCurve(setting.Source), *curve, false, setting.Factor);
    }
}

void OZACharacterPostSave(KOzaScene& scene, OzaTavoSdkManager& manager) {
    if (!OzaTavoUserParams::UserParamsRef()->GetBoolParam(OzaTavoUserParams::kExportCharacter))
        return;
    HostObjectMap<bool> met;
    for (MItDag iterator(MItDag::kDepthFirst, MFn::kZelHandle); !iterator.isDone(); iterator.next()) {
        const MFnDagNode handle(iterator.currentItem());
        if (OzaSdkIsMemoryLow() || !met.try_emplace(handle.object(), true).second)
            continue;
        const int index = scene.CreateCharacter(handle.partialPathName().asChar());
        KOzaCharacter& character = *scene.GetCharacter(index);
        ExportBodyParts(handle, character, manager);
        ExportControlSet(handle, character, scene, manager);
        ConvertCharacterProperties(handle, character);
    }
}
