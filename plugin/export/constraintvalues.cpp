/*
 * Carries the values of host constraints over to the constraints of the file. The test for an
 * animation curve decides the way: animated plugs go into the curves of the export take, constant
 * ones become plain property values or are handed back to the caller. The last two functions turn
 * to the transform that a constraint drives: one writes its rest pose into the default take, the
 * other looks for it behind a blend node.
 */
#include "plugin/export/constraintvalues.h"

#include "host/api/mfnanimcurve.h"
#include "plugin/export/ozatavoexport.h"
#include "plugin/export/takecurves.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

static bool IsAnimated(const MPlug& plug) {
    MStatus status;
    FindAnimCurve(plug, &status);
    return !status.error();
}

// The compound needs three children. With kRadiansToDegrees as the factor, a child of 1.5708 goes
// out as about 90.
HostVector MakeHostVector(const MPlug& compound, double factor) {
    return {{{compound.child(0), factor}, {compound.child(1), factor}, {compound.child(2), factor}}};
}

void ExportConstraintValue(KOzaConstraint& constraint, KProperty* property,
                           std::span<const HostNumber> source) {
    // One null plug is enough to leave the whole property as it is, so it is never filled in part.
    const auto isMissing = [](const HostNumber& number) { return number.mPlug.isNull(); };
    if (!property || std::any_of(source.begin(), source.end(), isMissing))
        return;

    const auto isAnimated = [](const HostNumber& number) { return IsAnimated(number.mPlug); };
    // One animated component sends all of them to curves. If X is animated and Y stands at 2 with
    // a factor of 1, the curve of Y gets the plain value 2.
    if (std::any_of(source.begin(), source.end(), isAnimated)) {
        for (std::size_t i = 0; i < source.size(); ++i)
            if (KFCurve* curve = GetConstraintCurve(constraint, *property, int(i)))
                SetConstraintFCurveValue(source[i].mPlug, *curve, source[i].mFactor);
        return;
    }
    // There is room for four components, so the source must not be longer. Unused places stay 0.
    double values[4] = {};
    for (std::size_t i = 0; i < source.size(); ++i) {
        source[i].mPlug.getValue(values[i]);
        values[i] *= source[i].mFactor;
    }
    property->SetDoubleBuffer(values);
    constraint.PropertyDefaultValueChanged(property);
}

KFCurve* GetConstraintCurve(KOzaConstraint& constraint, const KProperty& property, int component) {
    // The channel is looked up in the export take; without one there, the caller gets null and has
    // to skip the component.
    const KFCurveNode* channel = constraint.FindPropertyChannel(property, *EnsureExportTake(constraint));
    return channel ? GetComponentCurve(*channel, component, GetCurveCount(property)) : nullptr;
}

bool IsVectorPlugAnimated(const MPlug& vector, bool requireKeys) {
    for (unsigned axis = 0; axis < 3; ++axis) {
        const MPlug component = vector.child(axis);
        // The curve is only asked for its keys once it is known to exist. With requireKeys, a
        // curve of a single key doesn't count.
        if (IsAnimated(component) && (!requireKeys || FindAnimCurve(component).numKeys() > 1))
            return true;
    }
    return false;
}

void SetConstraintFCurveValue(const MPlug& plug, KFCurve& curve, double factor) {
    double value = 0;
    plug.getValue(value);
    // The present value goes in first, so a plug without animation still leaves its curve with the
    // right constant. The factor applies to value and keys alike.
    curve.SetValue(float(value * factor));
    if (IsAnimated(plug))
        OzaTavoExport::SetFCurve(FindAnimCurve(plug), curve, false, factor);
}

// True means that the weight went into the curve and "weight" is untouched; false means that
// "weight" has the constant and the curve is untouched.
bool SetTargetWeight(const MPlug& plug, KFCurve& curve, double& weight) {
    // The constraint may have an attribute for each source, which is animated in its place.
    MPlug driven = plug;
    if (!IsAnimated(plug))
        OzaTavoUtility::FindConstrainedPlug(plug, driven, true, false);
    if (IsAnimated(driven)) {
        SetConstraintFCurveValue(driven, curve, 1);
        return true;
    }
    plug.getValue(weight);
    return false;
}

// The transform that a constraint drives.

void UpdateTransfoWithRestPose(OzaTavoNode& node, const MObject& constraint, TransformationType channel) {
    constexpr struct {
        const char *Attribute, *Rest;
        double Factor;
    } kChannels[] = {{"translate", "restTranslate", 1}, {"rotate", "restRotate", kRadiansToDegrees}};
    // The channel is the index, so the rows must keep the order of TransformationType.
    const auto& names = kChannels[channel];

    MPlug driven;
    bool hasRest = false;
    const MFnDependencyNode source(constraint);
    if (OzaTavoUtility::FindPlug(node, driven, names.Attribute).error() ||
        IsVectorPlugAnimated(driven, false) ||
        source.findPlug("enableRestPosition").getValue(hasRest).error() || !hasRest)
        return;

    // What the constraint leaves alone keeps its value.
    const MPlug rest = source.findPlug(names.Rest);
    KOzaTakeNode& take = *node.GetDefaultTakeNode();
    const KFCurveNode& curves = *take.FindTransformChannel(channel == eTranslation ? "T" : "R");
    // Only connected axes take the rest value. If rotateY alone is connected and its rest is 0.5
    // radians, the Y curve gets about 28.65 degrees, while X and Z stay.
    for (int axis = 0; axis < 3; ++axis) {
        double value = 0;
        if (driven.child(unsigned(axis)).isConnected() && rest.child(unsigned(axis)).getValue(value))
            GetComponentCurve(curves, axis, 3)->SetValue(float(value * names.Factor));
    }
    // The curves were changed directly, so what the node worked out from them before no longer
    // holds.
    node.InvalidateEvaluation();
}

// The plug comes in on the blend node and is handed to the search as its result, so the node is
// taken from it first. A connected compound output settles the answer alone; otherwise the first
// axis with a hit does.
bool FindConstrainedObjectWithPairBlend(MPlug& plug, TransformationType channel) {
    const MFnDependencyNode blend(plug.node());
    const MPlug output = blend.findPlug(channel == eTranslation ? "outTranslate" : "outRotate");
    if (output.isConnected())
        return OzaTavoUtility::FindConstrainedPlug(output, plug, false, true);
    for (unsigned axis = 0; axis < 3; ++axis)
        if (OzaTavoUtility::FindConstrainedPlug(output.child(axis), plug, false, true))
            return true;
    return false;
}
