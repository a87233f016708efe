/*
 * Fills a file's IK constraint from a host IK handle. The chain's nodes are found by following
 * connections backwards from the plugs of the effector and the handle, then looked up among the
 * exported nodes. The pole vector, twist and weight are handed on as plugs, each with the property
 * that takes it.
 */
#include "plugin/export/ozatavoexport.h"

#include "ozafilesdk/constraints/kozaconstraintsinglechainik.h"
#include "plugin/export/constraintvalues.h"
#include "plugin/ozatavoutility.h"

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

/// The node that drives a vector, as a whole or by one of its components.
static MObject FindDriver(const MFnDependencyNode& node, const char* attribute) {
    const MPlug vector = node.findPlug(attribute);
    MPlug driver;
    bool isFound = OzaTavoUtility::FindConstrainedPlug(vector, driver, true, false);
    // The axes are asked only when nothing drives the vector as a whole, and the first driven one
    // wins. Without any, the caller gets a null object.
    for (unsigned axis = 0; axis < 3 && !isFound; ++axis)
        isFound = OzaTavoUtility::FindConstrainedPlug(vector.child(axis), driver, true, false);
    return isFound ? driver.node() : MObject();
}

/// Whether joints between the end and the start of a chain move by themselves.
static bool IsChainAnimated(const OzaTavoNode* end, const OzaTavoNode* start) {
    // The end joint itself is looked at, the start joint is not. A null end gives false at once; a
    // null start sends the walk up to the root.
    for (const KOzaNode* each = end; each && each != start; each = each->GetParent())
        for (const char* name : {"translate", "scale"}) {
            MPlug plug;
            if (OzaTavoUtility::FindPlug(static_cast<const OzaTavoNode&>(*each), plug, name) &&
                IsVectorPlugAnimated(plug, true))
                return true;
        }
    return false;
}

void OzaTavoExport::ExportSingleChainIK(const MFnDagNode& source, KOzaConstraint& constraint) {
    // The cast is unchecked: callers must pass a constraint of this very type.
    auto& ik = static_cast<KOzaConstraintSingleChainIK&>(constraint);
    const MFnIkHandle handle(source.object());

    // The chain ends where a joint moves the effector. The handle leads it, or what moves the handle.
    MDagPath startPath, effectorPath;
    handle.getStartJoint(startPath);
    handle.getEffector(effectorPath);
    OzaTavoNode* start = mManager->FindOzaTavoNodeFromDagPath(startPath);
    OzaTavoNode* end = FindExportedNode(FindDriver(MFnDependencyNode(effectorPath.node()), "translate"));
    MPlug mover;
    // Only the whole translate plug is asked here, not its axes as in FindDriver. The mover is
    // read below only when this succeeds.
    const bool isMoved =
        OzaTavoUtility::FindConstrainedPlug(handle.findPlug("translate"), mover, true, false);
    ik.SetFirstJointObject(start);
    ik.SetEndJointObject(end);
    ik.SetEffectorObject(FindExportedNode(isMoved ? mover.node() : handle.object()));
    ik.SetSolverType(handle.solver().apiType() == MFn::kIkSingleChainSolver ? eIKSingleChainSolver
                                                                            : eIKRotatePlaneSolver);
    if (IsChainAnimated(end, start))
        ik.SetEvalTS(eIKEvaluateAuto);

    // The chain bends towards a vector, or towards nodes.
    const MFnDependencyNode poleVector(FindDriver(handle, "poleVector"));
    ExportConstraintSources(poleVector, ik);
    ik.SetPoleVectorType(poleVector.findPlug("target").numElements() > 0 ? eIKPoleObject : eIKPoleVector);
    const auto findProperty = [&ik](const char* name) {
        return ik.GetPropertyHandler()->FindPropertyByName(name);
    };
    ExportConstraintValue(ik, findProperty("PoleVector"), MakeHostVector(handle.findPlug("poleVector"), 1));

    const HostNumber twist[] = {{handle.findPlug("twist"), kRadiansToDegrees}};
    // The number beside a plug scales it into the file's unit, so a blend of 0.25 becomes a weight
    // of 25.
    const HostNumber weight[] = {{handle.findPlug("ikBlend"), 100}};
    ExportConstraintValue(ik, findProperty("Twist"), twist);
    ExportConstraintValue(ik, findProperty("Weight"), weight);
}
