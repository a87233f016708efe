/*
 * Exports the host's constraints, one kind after the other, as a table describes them. Each one in
 * use gets a file constraint, then its constrained node, its sources and weights, and last
 * whatever its kind alone needs. The constrained node is found by following the outputs, and the
 * sources by following the inputs of each target. FindExportedNode leads from either to the
 * exported node. Offsets and directions pass as plugs with factors to ExportConstraintValue; only
 * an offset with animated polarity is sampled.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnanimcurve.h"
#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "plugin/export/constraintvalues.h"
#include "plugin/export/takecurves.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>
#include <iterator>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

/// How a kind of host constraint is exported.
struct OzaTavoExport::ConstraintKind {
    /// What drives the constrained node. Without the names of its switches, an output only tells that the
    /// constraint is in use.
    struct Output {
        // Null in the unused places of Outputs, so it has to be tested before a plug is looked up.
        const char* Attribute = nullptr;
        // The start of three property names: "Affect" stands for AffectX, AffectY and AffectZ.
        const char* Switches = nullptr;
        // Set where a blend node has to be looked through and the rest pose applied. Scale has
        // none.
        std::optional<TransformationType> Channel{};
    };

    MFn::Type HostType;
    EOzaConstraintType Type;
    Output Outputs[2];
    // Null for parent constraints, whose offsets are exported with each source.
    void (OzaTavoExport::*ExportRest)(const MFnDagNode& source, KOzaConstraint& constraint);
};

void OzaTavoExport::ExportConstraint() {
    // The second output of the aim row has no switches: a connection there shows that the
    // constraint is used, but sets no property. IK handles list no outputs, as their start joint
    // decides instead.
    static constexpr ConstraintKind kKinds[] = {
        {MFn::kPointConstraint,
         eConstraintPosition,
         {{"constraintTranslate", "Affect", eTranslation}},
         &OzaTavoExport::ExportPositionOffset},
        {MFn::kOrientConstraint,
         eConstraintRotation,
         {{"constraintRotate", "Affect", eRotation}},
         &OzaTavoExport::ExportOffset},
        {MFn::kScaleConstraint,
         eConstraintScale,
         {{"constraintScale", "Affect"}},
         &OzaTavoExport::ExportOffset},
        {MFn::kParentConstraint,
         eConstraintParent,
         {{"constraintTranslate", "AffectTranslation", eTranslation},
          {"constraintRotate", "AffectRotation", eRotation}},
         nullptr},
        {MFn::kAimConstraint,
         eConstraintAim,
         {{"constraintRotate", "Affect", eRotation}, {"constraintTranslate"}},
         &OzaTavoExport::ExportAim},
        {MFn::kIkHandle, eConstraintSingleChainIK, {}, &OzaTavoExport::ExportSingleChainIK},
    };
    // One that moves several instances of a node is met at each.
    HostObjectMap<bool> met;
    for (const ConstraintKind& kind : kKinds)
        for (MItDag iterator(MItDag::kBreadthFirst, kind.HostType); !iterator.isDone(); iterator.next()) {
            if (OzaSdkIsMemoryLow())
                return;
            // Pole vectors belong to their IK handles, and groups that aim a camera to it.
            const MObject node = iterator.currentItem();
            // The node is recorded last, so only those that pass the other tests enter the map. At
            // a further instance the insertion fails, and the constraint is not exported twice.
            if (IsWanted(node) && !node.hasFn(MFn::kPoleVectorConstraint) && !node.hasFn(MFn::kLookAt) &&
                met.try_emplace(node, true).second)
                ExportConstraint(kind, MFnDagNode(node));
        }
}

// The frame that all kinds share.

/// Whether the whole vector is connected, or one of its components.
static bool IsVectorConnected(const MPlug& vector) {
    // The vector must have three components. A connection to just one of them doesn't show on the
    // whole, so each is asked.
    return vector.isConnected() || vector.child(0).isConnected() || vector.child(1).isConnected() ||
           vector.child(2).isConnected();
}

void OzaTavoExport::ExportConstraint(const ConstraintKind& kind, const MFnDagNode& source) {
    // What drives nothing is no constraint, and neither is a handle without chain.
    MDagPath startJoint;
    // For an IK handle only the success of the call matters; the joint itself is not used here.
    const bool isUsed =
        kind.HostType == MFn::kIkHandle
            ? bool(MFnIkHandle(source.object()).getStartJoint(startJoint))
            : std::any_of(std::begin(kind.Outputs), std::end(kind.Outputs), [&](const auto& output) {
                  return output.Attribute && IsVectorConnected(source.findPlug(output.Attribute));
              });
    if (!isUsed)
        return;

    KOzaConstraint& constraint = *mManager->CreateKOzaConstraint(source.name().asChar(), kind.Type);
    constraint.SetWeight(100);
    constraint.GetPropertyHandler()->FindPropertyByName("Active")->SetInteger(true);
    ExportConstrainedObject(kind, source, constraint);
    ExportConstraintSources(source, constraint);
    if (kind.ExportRest)
        (this->*kind.ExportRest)(source, constraint);
    // Reached even if no constrained node or source was found, so a constraint in use is never
    // dropped for that.
    mScene->AddConstraint(&constraint);
}

void OzaTavoExport::ExportConstrainedObject(const ConstraintKind& kind, const MFnDagNode& source,
                                            KOzaConstraint& constraint) {
    // Filled by the search. Once isFound is true, the short circuits below keep later outputs from
    // searching again and replacing the plug.
    MPlug driven;
    bool isFound = false;
    for (const ConstraintKind::Output& output : kind.Outputs) {
        if (!output.Switches)
            continue;
        // Another node may blend the output with something else.
        const auto find = [&](const MPlug& plug) {
            // The search goes downstream. If it ends at a blend node, a second search through that
            // node must succeed for this output's channel, or the output doesn't count.
            return OzaTavoUtility::FindConstrainedPlug(plug, driven, false, true) &&
                   (!output.Channel || !driven.node().hasFn(MFn::kPairBlend) ||
                    FindConstrainedObjectWithPairBlend(driven, *output.Channel));
        };
        const MPlug vector = source.findPlug(output.Attribute);
        const bool isWhole = vector.isConnected();
        isFound = isFound || (isWhole && find(vector));
        // The loop runs on after a node is found, because each axis still needs its switch. With
        // only constraintTranslateY connected, a point constraint gets AffectX 0, AffectY 1 and
        // AffectZ 0.
        for (unsigned axis = 0; axis < 3; ++axis) {
            const MPlug component = vector.child(axis);
            const KString name = KString(output.Switches) + "XYZ"[axis];
            constraint.GetPropertyHandler()->FindPropertyByName(name)->SetInteger(isWhole ||
                                                                                  component.isConnected());
            isFound = isFound || (!isWhole && find(component));
        }
    }

    OzaTavoNode* node = isFound ? FindExportedNode(driven.node()) : nullptr;
    if (!node)
        return;
    constraint.SetConstrainedObject(node);
    // The rest pose needs the exported node, so it comes after the search, once for each output
    // with a channel.
    for (const ConstraintKind::Output& output : kind.Outputs)
        if (output.Channel)
            UpdateTransfoWithRestPose(*node, source.object(), *output.Channel);
}

// One path stands for all instances of a node. What lies outside the hierarchy has no path and
// gives null, which callers take as "not exported".
OzaTavoNode* OzaTavoExport::FindExportedNode(const MObject& node) const {
    MDagPath path;
    return MDagPath::getAPathTo(node, path) ? mManager->FindOzaTavoNodeFromDagPath(path) : nullptr;
}

// Sources.

/// The node of the hierarchy that feeds a plug; null when there is none.
static MObject FindFeedingNode(const MPlug& plug) {
    MPlugArray sources;
    // Asks for incoming connections only; what the plug itself feeds is of no interest.
    plug.connectedTo(sources, true, false);
    const MObject node = sources.length() > 0 ? sources[0].node() : MObject();
    return node.hasFn(MFn::kDagNode) ? node : MObject();
}

// For each child of the target, the whole value is tried before its components. The first feeding
// node decides: if it is not exported, the result is null and no further child is tried.
OzaTavoNode* OzaTavoExport::FindConstraintSource(const MPlug& target) const {
    for (unsigned i = 0; i < target.numChildren(); ++i) {
        const MPlug value = target.child(i);
        MObject node = FindFeedingNode(value);
        for (unsigned axis = 0; node.isNull() && axis < value.numChildren(); ++axis)
            node = FindFeedingNode(value.child(axis));
        if (!node.isNull())
            return FindExportedNode(node);
    }
    return nullptr;
}

void OzaTavoExport::ExportConstraintSources(const MFnDependencyNode& source, KOzaConstraint& constraint) {
    const MPlug targets = source.findPlug("target");
    // Removed targets leave gaps in the logical numbering, so the elements are counted physically.
    for (unsigned i = 0; i < targets.numElements(); ++i) {
        const MPlug target = targets.elementByPhysicalIndex(i);
        OzaTavoNode* node = FindConstraintSource(target);
        if (!node)
            continue;

        KFCurve curve;
        double weight = 100;
        // Used again for each lookup below, and meaningful only right after one that returned
        // true.
        MPlug plug;
        const bool hasWeight = OzaTavoUtility::GetChildPlugWithNameValidation(target, 4, "tw", plug);
        // For readers without takes, an animated source counts in full, and a pole as much as now.
        if (hasWeight && constraint.GetConstraintType() == eConstraintSingleChainIK)
            plug.getValue(weight);
        const bool isAnimated = hasWeight && SetTargetWeight(plug, curve, weight);
        // The source has to be there before its weight curve can be asked for by node.
        constraint.AddConstraintSource(node, weight);
        if (isAnimated)
            constraint.GetSourceCurve(node, eSourceWeight, EnsureExportTake(constraint))->CopyFrom(curve);

        // Parent constraints keep each source at a distance of its own.
        if (OzaTavoUtility::GetChildPlugWithNameValidation(target, 0, "tot", plug))
            ExportConstraintValue(constraint, constraint.FindSourceProperty(node, eSourceTranslationOffset),
                                  MakeHostVector(plug, 1));
        // Angles go from radians to degrees, whereas the translation offset above keeps its factor
        // of 1.
        if (OzaTavoUtility::GetChildPlugWithNameValidation(target, 0, "tor", plug))
            ExportConstraintValue(constraint, constraint.FindSourceProperty(node, eSourceRotationOffset),
                                  MakeHostVector(plug, kRadiansToDegrees));
    }
}

// Offsets.

void OzaTavoExport::ExportOffset(const MFnDagNode& source, KOzaConstraint& constraint) {
    // The kind decides the property and the unit. Scaling keeps the host's numbers; the rotations
    // become degrees, so 1.5708 is stored as 90.
    const bool isScaling = constraint.GetConstraintType() == eConstraintScale;
    const bool isAiming = constraint.GetConstraintType() == eConstraintAim;
    const char* name = isScaling ? "Scaling" : isAiming ? "RotationOffset" : "Rotation";
    ExportConstraintValue(constraint, constraint.GetPropertyHandler()->FindPropertyByName(name),
                          MakeHostVector(source.findPlug("offset"), isScaling ? 1 : kRadiansToDegrees));
}

/// The times at which to sample what depends on several curves.
static KTimeList GetCommonSampleTimes(std::span<const KFCurve> curves) {
    KTimeList keyTimes;
    for (const KFCurve& curve : curves)
        for (int key = 0; key < curve.KeyGetCount(); ++key)
            keyTimes.push_back(curve.KeyGetTime(key));
    // An empty list has no first or last time, so it must not reach the call at the end.
    if (keyTimes.empty())
        return keyTimes;
    std::sort(keyTimes.begin(), keyTimes.end());
    // Only equal neighbours are removed, so the list has to be sorted first. Keys at 0 and 10 in
    // one curve and 5 and 10 in another give 0, 5, 10.
    keyTimes.erase(std::unique(keyTimes.begin(), keyTimes.end()), keyTimes.end());
    return GetSampleTimes(keyTimes.front(), keyTimes.back(), keyTimes);
}

void OzaTavoExport::ExportPositionOffset(const MFnDagNode& source, KOzaConstraint& constraint) {
    // The host multiplies the offset with its polarity.
    const MPlug offset = source.findPlug("offset");
    const MPlug polarity = source.findPlug("constraintOffsetPolarity");
    KProperty* property = constraint.GetPropertyHandler()->FindPropertyByName("Translation");
    MStatus status;
    // Only the status counts: it tells whether the polarity is animated.
    FindAnimCurve(polarity, &status);
    if (status.error()) {
        // A constant polarity is a mere factor, so the offset's own curves can be used: an offset
        // of 5 with polarity -1 becomes -5.
        double factor = 1;
        polarity.getValue(factor);
        ExportConstraintValue(constraint, property, MakeHostVector(offset, factor));
        return;
    }

    // No copied keys describe the product of two curves.
    KFCurve curves[4];
    // The first three curves are the axes of the offset, the last is the polarity. They share an
    // array so that GetCommonSampleTimes sees the keys of all four.
    const KFCurve& factor = curves[3];
    SetConstraintFCurveValue(polarity, curves[3], 1);
    for (unsigned axis = 0; axis < 3; ++axis)
        SetConstraintFCurveValue(offset.child(axis), curves[axis], 1);
    const KTimeList times = GetCommonSampleTimes(curves);
    for (int axis = 0; axis < 3; ++axis) {
        // Say the offset runs evenly from 2 to 4 and the polarity from 1 to -1. Halfway the
        // product is 3 * 0 = 0, but a line between its ends, 2 and -4, would give -1. Hence the
        // samples.
        const auto getValue = [&](KTime time) {
            return double(curves[axis].Evaluate(time)) * factor.Evaluate(time);
        };
        KFCurve& curve = *GetConstraintCurve(constraint, *property, axis);
        // The resting value is the product at time 0, and it is set even when there are no times
        // to sample.
        curve.SetValue(float(getValue(KTime(0))));
        SampleCurve(curve, times, getValue);
    }
}

// Aiming.

/// The same direction in the world of files.
static HostVector ConvertDirection(const HostVector& vector, const FileWorld& world) {
    // Plugs can't be rotated, so each is moved to the file axis where its host axis ends up, with
    // the sign as factor. If host Z becomes Y and host Y becomes -Z, converted[1] is the Z plug
    // with 1 and converted[2] the Y plug with -1. This needs a world that maps axes onto axes. The
    // factors passed in are not kept, so they should be 1.
    HostVector converted;
    for (int hostAxis = 0; hostAxis < 3; ++hostAxis) {
        KOzaVector4 direction(0, 0, 0, 0);
        direction[hostAxis] = 1;
        direction = world.ConvertDirection(direction);
        for (int axis = 0; axis < 3; ++axis)
            if (direction[axis] != 0)
                converted[std::size_t(axis)] = {vector[std::size_t(hostAxis)].mPlug, direction[axis]};
    }
    return converted;
}

void OzaTavoExport::ExportAim(const MFnDagNode& source, KOzaConstraint& constraint) {
    // The cast holds because the table names this method only for eConstraintAim.
    auto& aim = static_cast<KOzaConstraintAim&>(constraint);
    int upType = eAimVector;
    source.findPlug("worldUpType").getValue(upType);
    // The host's number is used as it is; one outside the known range falls back to eAimVector.
    aim.SetWorldUpType(upType >= eAimSceneUp && upType <= eAimNone ? EOzaAimWorldUpType(upType) : eAimVector);

    HostVector worldUp = MakeHostVector(source.findPlug("worldUpVector"), 1);
    // Asks the constraint for its type, so the type must be set first. With any other type the
    // vector is passed on unturned.
    if (aim.GetWorldUpType() == eAimVector)
        worldUp = ConvertDirection(worldUp, mWorld);
    const auto exportVector = [&aim](const char* name, const HostVector& vector) {
        ExportConstraintValue(aim, aim.GetPropertyHandler()->FindPropertyByName(name), vector);
    };
    exportVector("WorldUpVector", worldUp);
    exportVector("UpVector", MakeHostVector(source.findPlug("upVector"), 1));
    exportVector("AimVector", MakeHostVector(source.findPlug("aimVector"), 1));
    ExportOffset(source, constraint);

    // The node that tells where up is may be named in two ways; the one that its matrix feeds counts.
    MObject upObject;
    MPlug upMatrix;
    source.findPlug("worldUpObject").getValue(upObject);
    // Searches upstream from the matrix. A hit replaces the object read above, which otherwise
    // remains.
    if (OzaTavoUtility::FindConstrainedPlug(source.findPlug("worldUpMatrix"), upMatrix, true, false))
        upObject = upMatrix.node();
    if (OzaTavoNode* node = FindExportedNode(upObject))
        aim.SetWorldUpObject(node);
}
