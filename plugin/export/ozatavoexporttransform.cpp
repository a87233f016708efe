/*
 * Exports the local transform of nodes, from pivots and default values to animation.
 * ExportTransformOf sets the order for a node: static values come first, then the node's attribute
 * and the extra turn of lights and cameras, and last the curves, if something is animated.
 * ExportAnimation makes the export take current, and ExportUserProperties writes into the current
 * take, so it has to run second. Rotation values and curves are converted from radians to degrees
 * on the way.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnanimcurve.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/export/takecurves.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavoutility.h"
#include "plugin/transformtables.h"

#include <algorithm>
#include <iterator>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

constexpr char kAxisNames[][2] = {"X", "Y", "Z"};

void OzaTavoExport::ExportTransform(OzaTavoNode& root) {
    for (KOzaNodeWalk walk(&root); KOzaNode* each = walk.NextNode();) {
        if (OzaSdkIsMemoryLow())
            return;
        auto& node = static_cast<OzaTavoNode&>(*each);
        // ExportTransformOf and some of the methods it calls use the path without a check of their
        // own, so this test has to stay in front of them.
        if (node.GetDagPath())
            ExportTransformOf(node);
        OzaTavoProgressMeter::Activate(node.GetName());
    }
}

void OzaTavoExport::ExportTransformOf(OzaTavoNode& node) {
    const MFnTransform transform(node.GetDagPath()->transform());
    ExportPivots(node, KOzaNode::eSourceSet);
    ExportLimits(node);
    ExportRotationOrder(node);
    ExportIKSettings(node);

    // The export take begins as a copy of the default take, which is therefore complete before.
    ExportDefaultTransform(transform, node);
    // ExportAnimation leaves out the scale of cameras, so no curve of the host replaces the 1 set
    // here.
    if (node.GetCamera())
        node.SetDefaultS({1, 1, 1, 0});
    const bool hasAnimatedAttribute = ExportNodeAttribute(node);
    // Has to follow ExportPivots, whose post rotation it replaces for the lights and cameras that
    // it turns.
    AdjustTransform(node, transform);

    // What has no connections is not animated.
    MPlugArray connected;
    const bool isConnected(transform.getConnections(connected));
    NoteDrivers(node, transform, connected);
    // The result is kept in a variable because the call also writes curves: placed inside the
    // condition below, it would not run once an animated attribute had decided that.
    const bool isVisibilityAnimated = isConnected && ExportAnimatedVisibility(node);
    const bool hasAnimatedProperties = isConnected && OzaTavoUtility::IsUserPropertiesAnimated(transform);
    // Animated user properties alone are enough to get here, because ExportUserProperties needs
    // the take that ExportAnimation makes current.
    if (hasAnimatedAttribute || isVisibilityAnimated || hasAnimatedProperties ||
        (isConnected && IsTransformAnimated(transform)))
        ExportAnimation(node, transform);
    if (hasAnimatedProperties)
        ExportUserProperties(node, transform);
    node.InvalidateEvaluation();
}

// Where a node stands.

/// What an SDK node needs behind its rotation to stand as in the host, and then turned by some angles.
static KOzaVector4 MakePostRotation(const MFnTransform& transform, const KOzaVector4& turn) {
    MPoint axis;
    OzaTavoUtility::GetRotateAxis(transform, axis);
    const KOzaXMatrix rotateAxis({}, {axis.x, axis.y, axis.z, 0}, {1, 1, 1, 0});
    // The result undoes the turn and the rotate axis together. Without a rotate axis, a turn of 90
    // degrees about X gives -90 about X; without a turn, a rotate axis of 30 about Z gives -30
    // about Z.
    return GetExactR((KOzaXMatrix({}, turn, {1, 1, 1, 0}) * rotateAxis).Inverse());
}

void OzaTavoExport::ExportPivots(OzaTavoNode& node, KOzaNode::EPivotSet set) {
    if (!node.GetDagPath())
        return;
    const MFnTransform transform(node.GetDagPath()->transform());
    // Takes the host's points and vectors alike, as both have x, y and z; the fourth component is
    // 0.
    const auto toPoint = [](const auto& host) { return KOzaVector4(host.x, host.y, host.z, 0); };

    MPoint orient;
    OzaTavoUtility::GetJointOrient(transform, orient);
    node.SetPreRotation(set, toPoint(orient));
    node.SetPostRotation(set, MakePostRotation(transform, {}));
    node.SetRotationPivot(set, toPoint(transform.rotatePivot(MSpace::kTransform)));
    node.SetRotationOffset(set, toPoint(transform.rotatePivotTranslation(MSpace::kTransform)));
    node.SetScalingPivot(set, toPoint(transform.scalePivot(MSpace::kTransform)));
    node.SetScalingOffset(set, toPoint(transform.scalePivotTranslation(MSpace::kTransform)));
    node.SetPivotState(set, KOzaNode::ePivotActive);
    node.GetLimits().SetRotationLimitActive(true);
}

void OzaTavoExport::AdjustTransform(OzaTavoNode& node, const MFnTransform& transform) {
    // Lights shine and cameras look along other axes than in the host. Whoever has a target is turned by it.
    const MDagPath& path = *node.GetDagPath();
    const bool isTurnedLight =
        node.GetLight() && (path.hasFn(MFn::kSpotLight) || path.hasFn(MFn::kDirectionalLight));
    const bool isTurnedCamera = node.GetCamera() && !path.hasFn(MFn::kLocator) && !node.GetTarget();
    // The angles are degrees here. MakePostRotation reads the rotate axis again, so replacing the
    // post rotation does not lose it. A camera with a target keeps what ExportPivots has set.
    if (isTurnedLight)
        node.SetPostRotation(KOzaNode::eSourceSet, MakePostRotation(transform, {90, 0, 0, 0}));
    else if (isTurnedCamera)
        node.SetPostRotation(KOzaNode::eSourceSet, MakePostRotation(transform, {0, 90, 0, 0}));
}

void OzaTavoExport::ExportRotationOrder(OzaTavoNode& node) {
    if (!node.GetDagPath())
        return;
    // The host counts its orders from 1 and has 0 for an invalid one: 1 becomes row 0 of the
    // table, while 0 becomes -1 and leaves the node's order alone.
    const int order = MFnTransform(node.GetDagPath()->transform()).rotationOrder() - 1;
    if (order >= 0 && order < int(std::size(kHostRotationOrders)))
        node.SetRotationOrder(KOzaNode::eSourceSet, kHostRotationOrders[order]);
}

void OzaTavoExport::ExportLimits(OzaTavoNode& node) {
    // FirstType is a row's minimum on X, from which its other five limit types are counted. Factor
    // converts the host's values; only rotations need that.
    constexpr struct {
        KOzaLimits KOzaNodeLimits::*Limits;
        MFnTransform::LimitType FirstType;
        double Factor;
    } kRows[] = {
        {&KOzaNodeLimits::mTranslationLimits, MFnTransform::kTranslateMinX, 1},
        {&KOzaNodeLimits::mRotationLimits, MFnTransform::kRotateMinX, kRadiansToDegrees},
        {&KOzaNodeLimits::mScalingLimits, MFnTransform::kScaleMinX, 1},
    };
    if (!node.GetDagPath())
        return;
    const MFnTransform transform(node.GetDagPath()->transform());

    // A joint stays as it is about axes that are not free.
    bool isFree[3] = {true, true, true};
    MEulerRotation rotation;
    MStatus status;
    // The function set attaches to joints only. For other nodes the status is an error, and all
    // axes stay free.
    const MFnIkJoint joint(transform.object(), &status);
    if (!status.error())
        joint.getDegreesOfFreedom(isFree[0], isFree[1], isFree[2]);
    transform.getRotation(rotation);

    KOzaNodeLimits nodeLimits = node.GetLimits();
    for (const auto& row : kRows) {
        bool isLimited[2][3];
        KOzaVector4 values[2];
        for (int end = 0; end < 2; ++end)
            for (int axis = 0; axis < 3; ++axis) {
                // The host lists minimum and maximum of X, then of Y, then of Z: axis 1 and end 1
                // add 3 to kRotateMinX, which makes kRotateMaxY.
                const auto type = MFnTransform::LimitType(row.FirstType + 2 * axis + end);
                // An axis that is not free gets its current angle as minimum and maximum at once:
                // 0.5 radians give about 28.65 degrees at both ends, whatever limits the host has
                // there.
                const bool isFixed = row.FirstType == MFnTransform::kRotateMinX && !isFree[axis];
                isLimited[end][axis] = isFixed || transform.isLimited(type);
                if (isLimited[end][axis])
                    values[end][axis] = row.Factor * (isFixed ? rotation.asVector()[unsigned(axis)]
                                                              : transform.limitValue(type));
            }
        KOzaLimits& limits = nodeLimits.*row.Limits;
        limits.SetLimitMinActive(isLimited[0][0], isLimited[0][1], isLimited[0][2]);
        limits.SetLimitMin(values[0]);
        limits.SetLimitMaxActive(isLimited[1][0], isLimited[1][1], isLimited[1][2]);
        limits.SetLimitMax(values[1]);
        if (limits.GetLimitSomethingActive())
            limits.SetLimitActive(true);
    }
}

void OzaTavoExport::ExportIKSettings(OzaTavoNode& node) {
    if (!node.GetDagPath()->node().hasFn(MFn::kJoint))
        return;
    // The axis letter is appended to both names, so one setting covers three attributes and three
    // properties. Only settings that are angles are converted to degrees.
    for (const auto& setting : kJointSettings)
        for (const char* axis : kAxisNames)
            OzaTavoUtility::ExportAttribute(node, KString(setting.Attribute) + axis,
                                            KString(setting.Property) + axis, KDataTypeNumber::DataType,
                                            setting.IsAngle ? kRadiansToDegrees : 1);
}

void OzaTavoExport::ExportDefaultTransform(const MFnTransform& transform, OzaTavoNode& node) {
    const MVector translation = transform.translation(MSpace::kTransform);
    MEulerRotation rotation;
    double scale[3] = {1, 1, 1};
    transform.getRotation(rotation);
    transform.getScale(scale);

    // Properties and curves get the same digits.
    KOzaVector4 T, R, S;
    // Only the rotation changes its unit: 1.5707963 radians become 90 degrees.
    for (unsigned axis = 0; axis < 3; ++axis) {
        T[axis] = float(translation[axis]);
        R[axis] = float(rotation.asVector()[axis] * kRadiansToDegrees);
        S[axis] = float(scale[axis]);
    }
    node.SetDefaultT(T);
    node.SetDefaultR(R);
    node.SetDefaultS(S);
}

// How it moves.

/// Whether what a node shows is hidden by itself, not by its transform.
static bool IsShapeHidden(const OzaTavoNode& node) {
    const MDagPath& path = *node.GetDagPath();
    if (node.GetLight() && HasLightOfHostAlone(path))
        return true;
    MObject shape;
    // Lights and cameras are found through their own function sets, other nodes through the child
    // that is exported. With none of these, the shape stays null.
    if (node.GetLight())
        shape = MFnLight(path).object();
    else if (node.GetCamera())
        shape = MFnCamera(path).object();
    else if (node.GetShapeIndex() >= 0)
        shape = path.child(unsigned(node.GetShapeIndex()));
    // Starts as true, so a node without a shape to ask counts as visible.
    bool isVisible = true;
    MFnDependencyNode(shape).findPlug("visibility").getValue(isVisible);
    return !isVisible;
}

bool OzaTavoExport::ExportAnimatedVisibility(OzaTavoNode& node) {
    constexpr AnimatedValue kVisibility[] = {{&KOzaTakeNode::GetVisibility, "visibility", 1}};
    // The order of the two tests matters: ExportAnimatedValues writes curves, and a curve from the
    // transform would show what the shape itself keeps hidden.
    if (IsShapeHidden(node) || !ExportAnimatedValues(node, node.GetDagPath()->node(), kVisibility))
        return false;
    // The curve alone decides.
    node.SetVisibility(true);
    return true;
}

void OzaTavoExport::ExportAnimation(OzaTavoNode& node, const MFnTransform& transform) {
    constexpr struct {
        const char *Attribute, *Channel;
        double Factor;
    } kChannels[] = {{"translate", "T", 1}, {"scale", "S", 1}, {"rotate", "R", kRadiansToDegrees}};

    // A newly made take starts with the default values, so a channel that is passed over below
    // still has them.
    KOzaTakeNode& take = *EnsureExportTake(node);
    KFCurveNode& curves = *take.FindChannel("Transform");
    const bool isTurnedByTarget = node.GetCamera() && node.GetTarget();
    for (const auto& channel : kChannels) {
        // Cameras have no size.
        if ((node.GetCamera() && *channel.Channel == 'S') || (isTurnedByTarget && *channel.Channel == 'R'))
            continue;
        for (const char* axis : kAxisNames)
            SetFCurve(transform, KString(channel.Attribute) + axis, curves, channel.Channel, axis, false,
                      channel.Factor);
    }
    // No rotation is exported for a camera that its target turns, so its curves, which may hold
    // the copied default rotation, are set to 0.
    if (isTurnedByTarget)
        for (KFCurve* curve : {take.GetEulerRotationX(), take.GetEulerRotationY(), take.GetEulerRotationZ()})
            curve->SetValue(0);
}

void OzaTavoExport::ExportUserProperties(OzaTavoNode& node, const MFnTransform& transform) {
    // This is the take that ExportAnimation has made current. Called before that, the method would
    // write into whichever take was current.
    KOzaTakeNode& take = *node.GetCurrentTakeNode();
    for (int i = 0; i < node.GetPropertyCount(); ++i) {
        const KOzaUserProperty* property = node.GetProperty(i);
        MStatus status;
        // A property that is not the user's gets a null plug, and so does one whose label names no
        // attribute of the transform; both are skipped.
        const MPlug plug = property->GetFlag(KOzaUserProperty::eUser)
                               ? transform.findPlug(property->GetLabel(true).ToChars(), &status)
                               : MPlug();
        if (plug.isNull())
            continue;

        // The property may have fewer components than the host's attribute.
        const unsigned childCount = plug.numChildren();
        // A plug without children is its own single component. With 3 children and a property of 2
        // components, the third round finds no curve and writes nothing.
        for (unsigned component = 0; component < std::max(childCount, 1u); ++component) {
            const MFnAnimCurve source = FindAnimCurve(childCount > 0 ? plug.child(component) : plug, &status);
            KFCurve* curve = take.GetPropertyAnimation(property, component);
            if (!status.error() && curve)
                SetFCurve(source, *curve, false, 1);
        }
    }
}
