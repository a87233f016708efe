/*
 * Rebuilds the file's constraints as constraint nodes and IK handles of the host.
 * ImportConstraints first handles the single chain IK constraints, whose effectors become handles,
 * then the others, which are described by a table of attribute names. For those, a node is
 * created, its sources are connected, its outputs drive the constrained node, and its values are
 * imported. ImportConstraintValue writes values as curves or plain numbers for both paths. Steps
 * depend on the host paths stored in the nodes, and objects without one are logged and left out.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mglobal.h"
#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "ozafilesdk/constraints/kozaconstraintsinglechainik.h"
#include "plugin/ozatavoutility.h"
#include "plugin/scripttext.h"

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

/// A number or a vector of a constraint: the host's attribute, and the file's property, which is divided.
struct OzaTavoImport::ConstraintValue {
    // Null marks an unused row in ConstraintKind::Values, which ImportConstraint skips.
    const char* Attribute = nullptr;
    // Stays null for the offsets of sources, whose property is found through the source instead of
    // by name.
    const char* Property = nullptr;
    MFnAnimCurve::AnimCurveType Type = MFnAnimCurve::kTimeToUnitless;
    // File value divided by this gives the host's value: a weight of 50 with a divisor of 100
    // becomes 0.5.
    double Divisor = 1;
};

/// How a kind of constraint is made in the host.
struct OzaTavoImport::ConstraintKind {
    /// What drives a vector of the constrained node: each component where its switch is on.
    struct Output {
        // Switches is the start of a property name, to which the axis letter is added:
        // "AffectTranslation" gives "AffectTranslationX" and so on. A null Attribute marks an
        // unused output.
        const char *Attribute, *Driven, *Switches;
    };

    EOzaConstraintType Type;
    const char* HostType;
    Output Outputs[2];
    ConstraintValue Values[4];
};

void OzaTavoImport::ImportConstraints() {
    constexpr auto kAngle = MFnAnimCurve::kTimeToAngle;
    // Rows that give fewer outputs or values than there is room for are filled with null pointers,
    // and the loops over them rely on that. A constraint type without a row is passed over without
    // being noted as a failure.
    static constexpr ConstraintKind kKinds[] = {
        {eConstraintPosition,
         "pointConstraint",
         {{"constraintTranslate", "translate", "Affect"}},
         {{"offset", "Translation", MFnAnimCurve::kTimeToDistance}}},
        {eConstraintRotation,
         "orientConstraint",
         {{"constraintRotate", "rotate", "Affect"}},
         {{"offset", "Rotation", kAngle, kRadiansToDegrees}}},
        {eConstraintScale,
         "scaleConstraint",
         {{"constraintScale", "scale", "Affect"}},
         {{"offset", "Scaling"}}},
        {eConstraintParent,
         "parentConstraint",
         {{"constraintTranslate", "translate", "AffectTranslation"},
          {"constraintRotate", "rotate", "AffectRotation"}},
         {}},
        {eConstraintAim,
         "aimConstraint",
         {{"constraintRotate", "rotate", "Affect"}},
         {{"worldUpVector", "WorldUpVector"},
          {"upVector", "UpVector"},
          {"aimVector", "AimVector"},
          {"offset", "RotationOffset", kAngle, kRadiansToDegrees}}},
    };
    KString failures, lostEffectors;
    const auto note = [&failures](const KOzaConstraint& constraint, bool isMade) {
        if (!isMade)
            failures += KString(constraint.GetName()) + "; ";
    };

    // Other constraints may follow the handles that effectors become.
    const int count = mScene->GetConstraintCount();
    // This pass has to come first: FindHostNode accepts an effector only once it has a DAG path,
    // which it may get just here.
    for (int i = 0; i < count && !OzaSdkIsMemoryLow(); ++i)
        if (KOzaConstraint& constraint = *mScene->GetConstraint(i);
            constraint.GetConstraintType() == eConstraintSingleChainIK)
            note(constraint,
                 ImportSingleChainIK(static_cast<KOzaConstraintSingleChainIK&>(constraint), lostEffectors));
    for (int i = 0; i < count && !OzaSdkIsMemoryLow(); ++i) {
        KOzaConstraint& constraint = *mScene->GetConstraint(i);
        for (const ConstraintKind& kind : kKinds)
            if (kind.Type == constraint.GetConstraintType())
                note(constraint, ImportConstraint(kind, constraint));
    }

    if (lostEffectors.GetLen() > 0)
        Warn(sgImportSmallWarning, {sgLostEffectors + lostEffectors + sgLostEffectors_1});
    if (failures.GetLen() > 0)
        Warn(sgImportSmallWarning, {sgConstraintsFailed + failures});
}

// Answers null for what the host cannot constrain. An object that exists but has no host node is
// logged; a missing object is passed over in silence, since it may simply not be set.
OzaTavoNode* OzaTavoImport::FindHostNode(const KOzaConstraint& constraint, KOzaObject* object) {
    auto* node = dynamic_cast<OzaTavoNode*>(object);
    if (node && node->GetDagPath())
        return node;
    if (object)
        *mLog += KString(constraint.GetName()) + sgLeftOutOfConstraint + object->GetName();
    return nullptr;
}

// Sources without a host node are dropped, so a position in this list can differ from the source's
// index in the file. Later steps therefore ask the constraint for weights and offsets by the
// source itself.
KSdkVector<OzaTavoNode*> OzaTavoImport::FindHostSources(KOzaConstraint& constraint) {
    KSdkVector<OzaTavoNode*> sources;
    for (int i = 0; i < constraint.GetConstraintSourceCount(); ++i)
        if (OzaTavoNode* source = FindHostNode(constraint, constraint.GetConstraintSource(i)))
            sources.push_back(source);
    return sources;
}

/// Gives the constraint the first name with a number that the host accepts.
static bool ValidateConstraintName(const KString& name, const MObject& node, MDGModifier& modifier) {
    // Tries name1, name2 and so on up to name255. When none is accepted, the node keeps the name
    // it was created with.
    constexpr int kLastNumber = 255;
    for (int i = 1; i <= kLastNumber; ++i)
        if (!modifier.renameNode(node, MString(name) + i).error())
            return true;
    return false;
}

// Constraints on nodes.

bool OzaTavoImport::ImportConstraint(const ConstraintKind& kind, KOzaConstraint& constraint) {
    OzaTavoNode* node = FindHostNode(constraint, constraint.GetConstrainedObject());
    const KSdkVector<OzaTavoNode*> sources = FindHostSources(constraint);
    if (!node || sources.empty())
        return false;

    MDagModifier modifier;
    MStatus status;
    // The constraint becomes a child of the node that it constrains.
    const MFnDagNode target(modifier.createNode(kind.HostType, node->GetDagPath()->node()), &status);
    if (status.error())
        return false;
    const KString name = node->GetNameWithoutNameSpacePrefix();
    // Keeps what follows the last colon: "a:b:arm" has it at index 3, so the text from 4 on gives
    // "arm_pointConstraint1". Without a colon, the code counts on -1 as the answer, and index 0
    // keeps the whole name.
    ValidateConstraintName(name.Mid(name.ReverseFind(':') + 1) + "_" + kind.HostType, target.object(),
                           modifier);
    // Creation and renaming are only queued until here. The node has to be in the host before
    // plugs are set directly below.
    modifier.doIt();

    ConnectSources(constraint, sources, target, modifier);
    ConnectConstrainedNode(kind, constraint, *node, target, modifier);
    // Comes after the connections, and writes to the plugs at once instead of through the
    // modifier.
    for (const ConstraintValue& value : kind.Values)
        if (value.Attribute)
            ImportConstraintValue(constraint,
                                  constraint.GetPropertyHandler()->FindPropertyByName(value.Property),
                                  target.findPlug(value.Attribute), value);
    if (kind.Type == eConstraintParent)
        target.findPlug("interpType").setValue(2);
    // The type just tested is what makes the cast valid.
    if (kind.Type == eConstraintAim)
        ImportWorldUp(static_cast<KOzaConstraintAim&>(constraint), target);
    return true;
}

// Fills one element of the "target" array for each source with its transform, weight and offsets.
// It serves both the table's constraints and the pole vector constraint, whose elements have
// different children; a child that the element lacks is skipped by the name validation.
void OzaTavoImport::ConnectSources(KOzaConstraint& constraint, const KSdkVector<OzaTavoNode*>& sources,
                                   const MFnDependencyNode& target, MDGModifier& modifier) {
    // Each kind has its part of these.
    constexpr const char* kInputs[][2] = {
        {"translate", "tt"}, {"rotatePivot", "trp"}, {"rotatePivotTranslate", "trt"}, {"rotate", "tr"},
        {"scale", "ts"},     {"rotateOrder", "tro"}, {"jointOrient", "tjo"}};
    constexpr struct {
        EOzaSourceValue Value;
        ConstraintValue Offset;
    } kOffsets[] = {{eSourceTranslationOffset, {"tot", nullptr, MFnAnimCurve::kTimeToDistance}},
                    {eSourceRotationOffset, {"tor", nullptr, MFnAnimCurve::kTimeToAngle, kRadiansToDegrees}}};

    // Elements are numbered from 0 without gaps, in the order of the filtered list.
    for (unsigned i = 0; i < sources.size(); ++i) {
        OzaTavoNode* source = sources[i];
        const MPlug element = target.findPlug("target").elementByLogicalIndex(i);
        const MFnDependencyNode hostSource(source->GetDagPath()->node());
        for (const auto& input : kInputs)
            OzaTavoUtility::ConnectDepNode_ArrayPlug(modifier, hostSource, input[0], element, input[1], 0);

        MPlug child;
        // Index 0 is the first instance of the source in the DAG.
        if (OzaTavoUtility::GetChildPlugWithNameValidation(element, 0, "tpm", child))
            modifier.connect(hostSource.findPlug("parentMatrix")[0], child);
        if (OzaTavoUtility::GetChildPlugWithNameValidation(element, 0, "tw", child))
            SetSourceWeight(child, source, constraint);
        for (const auto& row : kOffsets)
            if (OzaTavoUtility::GetChildPlugWithNameValidation(element, 0, row.Offset.Attribute, child))
                ImportConstraintValue(constraint, constraint.FindSourceProperty(source, row.Value), child,
                                      row.Offset);
        // Carries out the connections of this source, and whatever the caller has queued in the
        // same modifier before.
        modifier.doIt();
    }
}

/// Has one plug drive another, unless that is driven already. Until the host solves the constraint, the
/// driven one keeps the value.
static void Drive(const MPlug& source, const MPlug& driven, double value, MDGModifier& modifier) {
    MPlugArray drivers;
    // Asks for incoming connections only. An axis that already has a driver keeps it.
    if (driven.connectedTo(drivers, true, false))
        return;
    // Goes through a copy because setValue is not a const method.
    MPlug(source).setValue(value);
    modifier.connect(source, driven);
}

void OzaTavoImport::ConnectConstrainedNode(const ConstraintKind& kind, KOzaConstraint& constraint,
                                           OzaTavoNode& node, const MFnDependencyNode& target,
                                           MDGModifier& modifier) {
    constexpr const char* kInputs[][2] = {{"rotatePivot", "constraintRotatePivot"},
                                          {"rotatePivotTranslate", "constraintRotateTranslate"},
                                          {"rotateOrder", "constraintRotateOrder"},
                                          {"jointOrient", "constraintJointOrient"}};
    MFnTransform transform(*node.GetDagPath());
    modifier.connect(transform.findPlug("parentInverseMatrix")[0],
                     target.findPlug("constraintParentInverseMatrix"));
    // Attributes such as jointOrient exist on joints only, so these go through the helper that
    // looks them up by name instead of being connected directly.
    for (const auto& input : kInputs)
        OzaTavoUtility::ConnectDepNode_DepNode(modifier, transform, input[0], target, input[1]);
    // The aim direction starts at the node's own position, so this kind needs the translation as
    // an input although it drives only the rotation.
    if (kind.Type == eConstraintAim)
        OzaTavoUtility::ConnectDepNode_DepNode(modifier, transform, "translate", target,
                                               "constraintTranslate");

    // Both run before the driven values are read below, so that Drive passes on the state they
    // leave behind.
    ImportRotationOrder(transform, node);
    SetDefaultGeometry(node, transform);
    for (const ConstraintKind::Output& output : kind.Outputs)
        for (unsigned axis = 0; output.Attribute && axis < 3; ++axis) {
            // For the second output of a parent constraint and axis 1 this is "AffectRotationY".
            // An axis whose switch is 0 gets no connection and stays free for other values.
            const KString name = KString(output.Switches) + "XYZ"[axis];
            if (!constraint.GetPropertyHandler()->FindPropertyByName(name)->AsInteger())
                continue;
            const MPlug driven = transform.findPlug(output.Driven).child(axis);
            double value = 0;
            driven.getValue(value);
            Drive(target.findPlug(output.Attribute).child(axis), driven, value, modifier);
        }
    modifier.doIt();
}

void OzaTavoImport::ImportWorldUp(KOzaConstraintAim& aim, const MFnDagNode& target) {
    const int type = aim.GetWorldUpType();
    // The number is written to the host as it is, so in this range the file's enumeration must
    // agree with that of worldUpType. Outside it, the host's default remains.
    if (type >= eAimSceneUp && type <= eAimNone)
        target.findPlug("worldUpType").setValue(type);
    // The object is set by the host's own command, which needs the constraint to exist there
    // already under the path given.
    if (const OzaTavoNode* up = FindHostNode(aim, aim.GetWorldUpObject()))
        MGlobal::executeCommand("aimConstraint -edit -worldUpObject " +
                                QuoteText(up->GetDagPath()->partialPathName()) + " " +
                                QuoteText(target.partialPathName()));
}

// Inverse kinematics.

bool OzaTavoImport::ImportSingleChainIK(KOzaConstraintSingleChainIK& ik, KString& lostEffectors) {
    const OzaTavoNode* first = FindHostNode(ik, ik.GetFirstJointObject());
    const OzaTavoNode* end = FindHostNode(ik, ik.GetEndJointObject());
    // Not looked up through FindHostNode, since an effector usually has no DAG path yet and would
    // be logged as left out.
    auto* effector = dynamic_cast<OzaTavoNode*>(ik.GetEffectorObject());
    MFnIkHandle handle;
    if (first && end && effector)
        handle.create(*first->GetDagPath(), *end->GetDagPath());
    if (handle.object().isNull()) {
        // The effector becomes what it is without the constraint.
        if (effector && !effector->GetDagPath()) {
            CreateHostNode(*effector);
            createNameSpace("", true);
            // Children may have been created while the effector had no host node, so they are
            // moved under it now.
            AdoptChildren(*effector);
        }
        return false;
    }

    // An attribute other than a marker has no place on a handle. The text collects the names of
    // the constraints, separated by commas, for one warning at the end.
    if (effector->GetNodeAttribute() && !effector->GetMarker())
        lostEffectors += KString(lostEffectors.GetLen() > 0 ? ", " : "") + ik.GetName();
    // Gives the handle its final name, from which the pole vector constraint takes its own.
    BecomeHandle(*effector, handle);
    // Objects to which the chain bends go before the vector.
    if (ik.GetPoleVectorType() == eIKPoleObject)
        ImportPoleVectorConstraint(ik, *first, handle);
    ImportHandleValues(ik, handle);
    return true;
}

void OzaTavoImport::ImportHandleValues(KOzaConstraintSingleChainIK& ik, MFnIkHandle& handle) {
    // The pole vector must stay the last row, because the rows are cut off from the end for the
    // single chain solver.
    constexpr ConstraintValue kValues[] = {{"twist", "Twist", MFnAnimCurve::kTimeToAngle, kRadiansToDegrees},
                                           {"ikBlend", "Weight", MFnAnimCurve::kTimeToUnitless, 100},
                                           {"poleVector", "PoleVector"}};
    const bool isRotatePlane = ik.GetSolverType() == eIKRotatePlaneSolver;
    handle.setSolver(MIkSystem::findSolver(isRotatePlane ? "ikRPsolver" : "ikSCsolver"));
    // Keeps the host from moving the handle back to the end joint when the two are apart.
    handle.findPlug("snapEnable").setValue(false);
    // The other solver knows no pole vector.
    for (const ConstraintValue& value : std::span(kValues).first(isRotatePlane ? 3 : 2))
        ImportConstraintValue(ik, ik.GetPropertyHandler()->FindPropertyByName(value.Property),
                              handle.findPlug(value.Attribute), value);
}

// The first chain makes the handle the host node of the effector: its path is stored, and parent
// and children are arranged around it. When the effector has a path already, the new handle is
// only hung below it.
void OzaTavoImport::BecomeHandle(OzaTavoNode& effector, MFnIkHandle& handle) {
    const KString name = effector.GetNameWithoutNameSpacePrefix();
    // With no colon in the name, -1 + 1 leaves the pointer at the first character.
    handle.setName(name.ToChars() + name.ReverseFind(':') + 1);

    // A second chain follows the handle of the first.
    MDagModifier modifier;
    if (const MDagPath* leader = effector.GetDagPath()) {
        modifier.reparentNode(handle.object(), leader->node());
        modifier.doIt();
        // Zero translation puts the handle right on its leader, whatever place it had after
        // creation.
        handle.setTranslation({}, MSpace::kTransform);
        return;
    }

    MDagPath path;
    handle.getPath(path);
    // From here on FindHostNode finds the effector, and other constraints can use it as a source
    // or target.
    effector.SetDagPath(&path);
    const KOzaNode* parent = effector.GetParent();
    // Climbs past ancestors that were not created in the host. When none has a path, the handle
    // stays where the host put it.
    while (parent && !static_cast<const OzaTavoNode*>(parent)->GetDagPath())
        parent = parent->GetParent();
    if (parent) {
        modifier.reparentNode(path.node(), static_cast<const OzaTavoNode*>(parent)->GetDagPath()->node());
        modifier.doIt();
    }
    AdoptChildren(effector);
}

void OzaTavoImport::AdoptChildren(const OzaTavoNode& node) {
    MDagModifier modifier;
    // Does nothing when the node has no host node itself, and passes over children that have none.
    // Each move is carried out before the next is queued.
    for (int i = 0; node.GetDagPath() && i < node.GetChildCount(); ++i)
        if (const MDagPath* child = static_cast<OzaTavoNode*>(node.GetChild(i))->GetDagPath()) {
            modifier.reparentNode(child->node(), node.GetDagPath()->node());
            modifier.doIt();
        }
}

// Lets the sources drive the handle's pole vector, seen from the first joint of the chain. When
// the constraint cannot be created, the chain still counts as imported, and the vector comes from
// the file's property alone.
void OzaTavoImport::ImportPoleVectorConstraint(KOzaConstraintSingleChainIK& ik, const OzaTavoNode& first,
                                               const MFnIkHandle& handle) {
    MDagModifier modifier;
    MStatus status;
    const MFnDagNode target(modifier.createNode("poleVectorConstraint", handle.object()), &status);
    if (status.error())
        return;
    ValidateConstraintName(KString(handle.name().asChar()) + "_poleVectorConstraint", target.object(),
                           modifier);
    ConnectSources(ik, FindHostSources(ik), target, modifier);

    const MFnDependencyNode joint(first.GetDagPath()->node());
    modifier.connect(handle.findPlug("parentInverseMatrix")[0],
                     target.findPlug("constraintParentInverseMatrix"));
    // The pivot is the first joint's translation, which is only meaningful in the space of that
    // joint's parent.
    modifier.connect(joint.findPlug("parentInverseMatrix")[0], target.findPlug("pivotSpace"));
    modifier.connect(joint.findPlug("translate"), target.findPlug("constraintRotatePivot"));
    // The file's vector is put on the outputs first, so the chain bends as it should until the
    // host evaluates the constraint.
    for (unsigned axis = 0; axis < 3; ++axis)
        Drive(target.findPlug("constraintTranslate").child(axis), handle.findPlug("poleVector").child(axis),
              ik.GetPoleVector()[int(axis)], modifier);
    modifier.doIt();
}

// Values.

void OzaTavoImport::SetSourceWeight(const MPlug& plug, KOzaObject* source, KOzaConstraint& constraint) {
    KFCurve* curve = constraint.GetSourceCurve(source, eSourceWeight, constraint.GetCurrentTakeNode());
    // A curve without keys does not count as animation; the plain weight is used then.
    if (curve && curve->KeyGetCount() > 0)
        SetTavoCurve(plug, *curve, MFnAnimCurve::kTimeToUnitless, 1);
    else
        MPlug(plug).setValue(constraint.GetSourceWeight(source));
}

/// A curve that holds one value.
static void SetFCurve(const MPlug& plug, double value) {
    MFnAnimCurve curve;
    // The plug gets this curve at once, so it must not have another one that is still needed.
    curve.create(plug);
    curve.addKeyframe(MTime(), value);
}

// Writes a property, component by component, as keys or as plain numbers. A missing property or a
// null plug is passed over quietly, so callers can hand on the result of a search without testing
// it.
void OzaTavoImport::ImportConstraintValue(const KOzaConstraint& constraint, KProperty* property,
                                          const MPlug& plug, const ConstraintValue& value) {
    if (!property || plug.isNull())
        return;
    const KOzaTakeNode* take = constraint.GetCurrentTakeNode();
    const KFCurveNode* channel = take ? constraint.FindPropertyChannel(*property, *take) : nullptr;
    const int count = GetCurveCount(*property);
    const auto getCurve = [&](int i) { return channel ? GetComponentCurve(*channel, i, count) : nullptr; };
    const auto hasKeys = [](const KFCurve* curve) { return curve && curve->KeyGetCount() > 0; };

    // As soon as one component moves, each has a curve. A number has one in any case.
    bool isAnimated = count == 1;
    for (int i = 0; i < count; ++i)
        isAnimated = isAnimated || hasKeys(getCurve(i));
    // Room for four components, which is the most that a property may have here.
    double values[4] = {};
    property->AsDoubleBuffer(values);
    for (int i = 0; i < count; ++i) {
        // A single number is written to the plug itself, which has no children to go through.
        MPlug component = count == 1 ? plug : plug.child(unsigned(i));
        KFCurve* curve = getCurve(i);
        if (hasKeys(curve))
            SetTavoCurve(component, *curve, value.Type, value.Divisor);
        else if (isAnimated)
            SetFCurve(component, (curve ? curve->GetValue() : values[i]) / value.Divisor);
        else
            component.setValue(values[i] / value.Divisor);
    }
}
