/*
 * Looks up plugs by name on host nodes, queues connections between them, and carries single
 * numbers between host attributes and SDK properties. The number helpers go through FindPlug,
 * which leaves the caller's plug untouched on failure. Connections are put on the caller's
 * MDGModifier, so they take effect when the caller runs it. The last part walks a node tree and
 * bakes animation layers into the curves of the nodes themselves, going down curve node by curve
 * node.
 */
#include "host/api/mfnanimcurve.h"
#include "host/api/mfnattribute.h"
#include "host/api/mglobal.h"
#include "kfcurve/kfcurveplotting.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"

#include <cstring>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

// Finding plugs.

MStatus OzaTavoUtility::FindPlug(const OzaTavoNode& node, MPlug& plug, const char* name) {
    return FindPlug(node.GetDagPath(), plug, name);
}

MStatus OzaTavoUtility::FindPlug(const MDagPath* path, MPlug& plug, const char* name) {
    if (!path)
        return MStatus::kFailure;
    MStatus status;
    const MFnDependencyNode node(path->node(), &status);
    if (status.error())
        return status;
    const MPlug found = node.findPlug(name, &status);
    if (!status.error())
        plug = found;
    return status;
}

bool OzaTavoUtility::GetPlug(const MFnDependencyNode& node, const char* name, MPlug& plug) {
    MStatus status;
    plug = node.findPlug(name, &status);
    if (status.error())
        status.perror(MString("Plug not found : ") + name);
    return !status.error();
}

bool OzaTavoUtility::GetChildPlugWithNameValidation(const MPlug& compound, int index, const char* name,
                                                    MPlug& child) {
    // The index is a first guess: the child there counts when its short name matches, otherwise
    // the children are searched in order. An index of -1 goes straight to the search. The caller's
    // child is written on a match alone, so it keeps its value when false comes back.
    const auto isChild = [&](unsigned place) {
        MStatus status;
        const MPlug candidate = compound.child(place, &status);
        if (status.error() || !(MFnAttribute(candidate.attribute()).shortName() == name))
            return false;
        child = candidate;
        return true;
    };
    if (index >= 0 && isChild(unsigned(index)))
        return true;
    const unsigned count = compound.numChildren();
    for (unsigned i = 0; i < count; ++i)
        if (isChild(i))
            return true;
    return false;
}

bool OzaTavoUtility::FindConstrainedPlug(const MPlug& plug, MPlug& found, bool asDestination, bool asSource) {
    MPlugArray others;
    // The two flags go to connectedTo as they are: the first asks for the source that feeds the
    // plug, the second for the destinations it feeds. Exactly one hit is needed, so with both
    // flags set, one connection in and one out make two and fail.
    plug.connectedTo(others, asDestination, asSource);
    if (others.length() != 1)
        return false;
    found = others[0];
    return true;
}

MStatus OzaTavoUtility::GetPlugUniqueName(const MPlug& plug, MString& name) {
    MDagPath path;
    // Two nodes may share a short name, so a node in the DAG is named by its full path. The last
    // flag asks for long attribute names. Nodes outside the DAG have no path and fall back on
    // info().
    if (MDagPath::getAPathTo(plug.node(), path))
        name = path.fullPathName() + "." + plug.partialName(false, false, false, false, false, true);
    else
        name = plug.info();
    return MStatus::kSuccess;
}

// Connections.

bool OzaTavoUtility::ConnectDepNode_ArrayPlug(MDGModifier& modifier, const MFnDependencyNode& source,
                                              const char* sourceName, const MPlug& compound,
                                              const char* childName, int childIndex) {
    MStatus status;
    const MPlug from = source.findPlug(sourceName, &status);
    MPlug to;
    return !status.error() && GetChildPlugWithNameValidation(compound, childIndex, childName, to) &&
           !modifier.connect(from, to).error();
}

bool OzaTavoUtility::ConnectDepNode_DepNode(MDGModifier& modifier, const MFnDependencyNode& source,
                                            const char* sourceName, const MFnDependencyNode& destination,
                                            const char* destinationName) {
    MStatus sourceStatus, destinationStatus;
    const MPlug from = source.findPlug(sourceName, &sourceStatus);
    const MPlug to = destination.findPlug(destinationName, &destinationStatus);
    // A destination that already has a connection is left alone and answered with false, instead
    // of being rewired.
    return !sourceStatus.error() && !destinationStatus.error() && !to.isConnected() &&
           !modifier.connect(from, to).error();
}

// Values.

void OzaTavoUtility::SetPlugMatrix(const MPlug& plug, const double* matrix, bool usePlugInfo) {
    MString name = plug.info();
    if (!usePlugInfo)
        DebugCheckStatus(GetPlugUniqueName(plug, name), nullptr);

    // The sixteen numbers follow in memory order, row by row, so matrix[4] begins the second row.
    // The caller has to hand over sixteen doubles.
    MString command = "setAttr " + name + " -type \"matrix\"";
    for (int i = 0; i < 16; ++i)
        command = command + " " + matrix[i];
    MStringArray answer;
    DebugCheckStatus(MGlobal::executeCommand(command, answer), nullptr);
}

double OzaTavoUtility::GetTavoDoublePlugValue(const MDagPath& path, const char* name) {
    MPlug plug;
    double value = 0;
    // A missing plug and a failed read both give 0, so callers can't tell them from a stored 0.
    return FindPlug(&path, plug, name) && plug.getValue(value) ? value : 0;
}

bool OzaTavoUtility::SetTavoDoublePlugValue(const MDagPath& path, const char* name, double value) {
    MPlug plug;
    return FindPlug(&path, plug, name) && plug.setValue(value);
}

bool OzaTavoUtility::ImportAttribute(OzaTavoNode& node, const char* propertyName, const char* attributeName,
                                     double factor) {
    KProperty* property = node.GetPropertyHandler()->FindPropertyByName(propertyName);
    return property && node.GetDagPath() &&
           SetTavoDoublePlugValue(*node.GetDagPath(), attributeName, property->AsDouble() * factor);
}

KProperty* OzaTavoUtility::FindProperty(OzaTavoNode& node, const char* name) {
    KArrayTemplate<KProperty*> properties;
    node.FillPropertyList(&properties);
    for (int i = 0; i < properties.GetCount(); ++i)
        if (std::strcmp(properties[i]->GetPropertyName(), name) == 0)
            return properties[i];
    return nullptr;
}

bool OzaTavoUtility::ExportAttribute(OzaTavoNode& node, const char* attributeName, const char* propertyName,
                                     KDataType* type, double factor) {
    const kPropertyType propertyType = DataTypeToPropertyType(type);
    // The range test relies on the order of the kPropertyType enumerators: a type placed between
    // int and double counts as a number.
    const bool isNumber =
        propertyType == kPropertyEnum || (propertyType >= kPropertyInt && propertyType <= kPropertyDouble);
    MPlug plug;
    if (!isNumber || FindPlug(node, plug, attributeName).error())
        return false;

    // A property that is there already keeps its type and flags and gets a new value alone.
    KProperty* property = FindProperty(node, propertyName);
    if (!property) {
        const bool isKeyable = plug.isKeyable();
        property =
            node.GetPropertyHandler()->CreatePropertyFromType(propertyName, propertyType, type, isKeyable);
        if (!property)
            return false;
        property->ModifyPropertyFlag(kPropertyFlagAnimated, isKeyable && MFnAnimCurve(plug).numKeys() > 0);
        node.PublishProperties();
    }
    double value = 0;
    plug.getValue(value);
    property->SetDouble(value * factor);
    return true;
}

// Layers.

void OzaTavoUtility::MergeAllLayerAnimation(OzaTavoNode* node) {
    for (KOzaNodeWalk walk(node); KOzaNode* each = walk.NextNode();)
        if (const KOzaTakeNode* take = each->GetCurrentTakeNode(); take && take->HasTree())
            MergeAllLayerAnimation(take->GetKFCurveNode());
}

void OzaTavoUtility::MergeAllLayerAnimation(KFCurveNode* node) {
    using namespace ozaplugins_200602_KFCurve;

    KTime start, stop;
    // Plotting needs layers, a span longer than nothing and key counts that differ with and
    // without the flag. Otherwise the node is passed over, though its children are still visited
    // below.
    if (node->GetLayerType() != 0 && node->GetAnimationInterval(start, stop) && start < stop &&
        node->KeyGetCount(true) != node->KeyGetCount(false)) {
        // LayerSet runs after a successful plot alone: dropping the layers after a failed one
        // would lose their animation.
        KSmartPlotOptions options;
        options.smartPlot = true;
        const KTime period = OzaTavoUserParams::UserParamsRef()->SamplingPeriod(true);
        // What the layers did is in the node's own curves then.
        if (KFCurve_PlotInLayers(node, nullptr, 0, 0, start, stop, period, node, nullptr, false, &options))
            node->LayerSet(nullptr, true);
    }
    for (int i = 0; i < node->GetCount(); ++i)
        MergeAllLayerAnimation(node->Get(i));
}
