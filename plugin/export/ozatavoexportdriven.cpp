#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnanimcurve.h"
#include "host/api/mfnattribute.h"
#include "plugin/export/animatedplugs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"

using namespace ozaplugins_200602;
using Params = OzaTavoUserParams;

// Files hold curves over time. What else moves a node is noted while the node is exported, and told at last.

/// Whether the file gets the scene's constraints. Those of version 5 have none but those of characters.
static bool HasConstraintsInFile() {
    const Params& params = *Params::UserParamsRef();
    return params.GetBoolParam(Params::kExportConstraints) &&
           params.GetStringParam(Params::kExportFileVersion) != KOZA_OZA_SUPPORTED_VERSIONS[0];
}

/// Whether the file tells in another way what comes from a node.
static bool IsExportedAsConstraint(const MObject& source) {
    // The group that aims a camera becomes the camera's target.
    if (source.hasFn(MFn::kLookAt))
        return true;
    return HasConstraintsInFile() && (source.hasFn(MFn::kConstraint) || source.hasFn(MFn::kPairBlend));
}

/// The plug, or the compound that holds it, when something else than the time drives that; else null.
static MPlug FindDriven(const MPlug& plug) {
    MPlugArray sources;
    MPlug driven = plug;
    for (MStatus status; !driven.connectedTo(sources, true, false);) {
        driven = driven.parent(&status);
        if (status.error())
            return {};
    }
    if (IsExportedAsConstraint(sources[0].node()))
        return {};
    // Keys may also lie over the values of another attribute.
    MStatus status;
    const MFnAnimCurve curve = FindAnimCurve(driven, &status);
    return status.error() || curve.findPlug("input").isConnected() ? driven : MPlug();
}

void OzaTavoExport::NoteDriver(const OzaTavoNode& node, const MPlug& plug) {
    const MPlug driven = FindDriven(plug);
    if (!driven.isNull())
        mDrivenPlugs.push_back({node.GetDagPath()->node(), driven});
}

/// Whether the file has a curve for a plug of a transform.
static bool HasCurveInFile(const MFnTransform& transform, const MPlug& plug) {
    const MObject compound = MFnAttribute(plug.attribute()).parent();
    const MString name = MFnAttribute(compound.isNull() ? plug.attribute() : compound).name();
    return name == "translate" || name == "rotate" || name == "scale" ||
           OzaTavoUtility::IsUserNumber(transform, plug);
}

void OzaTavoExport::NoteDrivers(const OzaTavoNode& node, const MFnTransform& transform,
                                const MPlugArray& connected) {
    for (const MPlug& plug : connected)
        if (!FindDriven(plug).isNull() && HasCurveInFile(transform, plug))
            NoteDriver(node, plug);
}

void OzaTavoExport::NoteChains() {
    if (HasConstraintsInFile())
        return;
    for (MItDependencyNodes iterator(MFn::kIkHandle); !iterator.isDone(); iterator.next())
        for (const MObject& joint : GetTurnedJoints(iterator.thisNode()))
            mDrivenPlugs.push_back({joint, MFnDependencyNode(joint).findPlug("rotate")});
}

void OzaTavoExport::WarnOfDrivenNodes() {
    NoteChains();
    if (mDrivenPlugs.empty())
        return;
    const AnimatedPlugs animated;
    HostObjectMap<bool> told;
    KSdkVector<KString> names;
    for (const DrivenPlug& driven : mDrivenPlugs)
        if (animated.Contains(driven.Plug) && FindExportedNode(driven.Node) &&
            told.try_emplace(driven.Node, true).second)
            names.push_back(MFnDagNode(driven.Node).partialPathName().asChar());
    if (!names.empty())
        GetWarnings().WarnOfNames(sgExportWarning, {sgDrivenNodes, sgDrivenNodes_1}, names,
                                  {sgDrivenNodes_2});
}
