/*
 * Carries motion, pivots, limits, joint settings and visibility from file nodes to their host
 * nodes. ImportAnimation walks the tree and hands each node with a usable host transform to the
 * import steps in turn. For transforms the order matters: pivots and rotation order first, then
 * curves, then the values of channels without keys. Nodes matched with ones already in the scene
 * have their pivots compared before and after, which decides whether host keys are kept or
 * replaced. mIsOldFile selects how pivots are read and which pivot set the global transform uses.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mglobal.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/nodevisibility.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"
#include "plugin/scripttext.h"
#include "plugin/transformtables.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using Params = OzaTavoUserParams;

constexpr char kAxisNames[][2] = {"X", "Y", "Z"};

static MPoint ToPoint(const KOzaVector4& vector) { return {vector[0], vector[1], vector[2]}; }
static MVector ToVector(const KOzaVector4& vector) { return {vector[0], vector[1], vector[2]}; }

namespace {

/// What the keys of a host transform go by.
struct HostPivots {
    explicit HostPivots(const MFnTransform& transform) : Order(transform.rotationOrder()) {
        // Pivots come from the host as points and their offsets as vectors, so the lambda is
        // generic. As matrices that only move, they compare in the same way as the turns.
        const auto toPlace = [](const auto& host) {
            return KOzaXMatrix({host.x, host.y, host.z, 0}, {}, {1, 1, 1, 0});
        };
        MPoint orient, axis;
        OzaTavoUtility::GetJointOrient(transform, orient);
        OzaTavoUtility::GetRotateAxis(transform, axis);
        // Different angles can stand for one turn, such as 180, 180, 180 and 0, 0, 0. Comparing
        // rotations instead of angles keeps such a pair from passing for a change of axes.
        Turns = {MakeRotation({orient.x, orient.y, orient.z, 0}), MakeRotation({axis.x, axis.y, axis.z, 0})};
        Places = {toPlace(transform.rotatePivot(MSpace::kTransform)),
                  toPlace(transform.rotatePivotTranslation(MSpace::kTransform)),
                  toPlace(transform.scalePivot(MSpace::kTransform)),
                  toPlace(transform.scalePivotTranslation(MSpace::kTransform))};
        GetTavoJointOrient(transform, Orient);
        GetTavoRotateAxis(transform, Axis);
    }

    // The false arguments keep the host from making up for each change: angles aren't recomputed
    // for the order, and pivot translations aren't adjusted to hold the object in place. Each
    // value is then exactly the one that was read, whatever the order of the calls.
    void PutBack(MFnTransform& transform) const {
        transform.setRotationOrder(Order, false);
        SetTavoJointOrient(transform, Orient);
        SetTavoRotateAxis(transform, Axis);
        transform.setRotatePivot(ToPoint(Places[0].GetT()), MSpace::kTransform, false);
        transform.setRotatePivotTranslation(ToVector(Places[1].GetT()), MSpace::kTransform);
        transform.setScalePivot(ToPoint(Places[2].GetT()), MSpace::kTransform, false);
        transform.setScalePivotTranslation(ToVector(Places[3].GetT()), MSpace::kTransform);
    }

    MTransformationMatrix::RotationOrder Order;
    std::array<KOzaXMatrix, 2> Turns;
    std::array<KOzaXMatrix, 4> Places;
    /// The turns as their plugs have them: other units would change the last digit.
    MPoint Orient, Axis;
};

} // namespace

void OzaTavoImport::ImportAnimation(KOzaNode* root) {
    // Running low on memory ends the whole walk, and the nodes already done keep their animation.
    for (KOzaNodeWalk walk(root); KOzaNode* each = walk.NextNode();) {
        if (OzaSdkIsMemoryLow())
            return;
        // Pivots of characters are the solver's own.
        auto& node = static_cast<OzaTavoNode&>(*each);
        const MDagPath* path = node.GetDagPath();
        if (!path || !path->isValid() || !path->hasFn(MFn::kTransform) || path->apiType() == MFn::kZelPivot)
            continue;

        OzaTavoProgressMeter::Activate(node.GetNameWithoutNameSpacePrefix());
        ImportAttributeAnimation(node);
        ImportTransformAnimation(node);
        ImportAnimationVisibility(node);
        ImportUserProperties(node);
    }
}

// The first kind that fits wins, so a marker never reaches the other branches. A null passes for
// geometry only when the node was matched with one in the scene.
void OzaTavoImport::ImportAttributeAnimation(OzaTavoNode& node) {
    // Old files of motion alone have nulls for geometry.
    if (node.GetMarker())
        ImportEffectorAnimation(node);
    else if (node.GetGeometry() || (node.mIsMatched && node.GetNull()))
        ImportShapeAnimation(node);
    else if (node.GetLight())
        ImportAnimationLight(node);
    else if (node.GetCamera())
        ImportAnimationCamera(node);
}

// Gives the motion of a camera's group in the file to the look-at group that the host has above
// the camera. A group with a host path of its own is left to the walk in ImportAnimation, or it
// would be imported twice.
void OzaTavoImport::ImportCameraGroupAnimation(OzaTavoNode& camera) {
    // A group that was found or made for the file's has its own turn.
    auto* group = static_cast<OzaTavoNode*>(camera.GetParent());
    const MObject hostGroup = MFnDagNode(*camera.GetDagPath()).parent(0);
    if (!IsCameraGroup(group) || group->GetDagPath() || !hostGroup.hasFn(MFn::kLookAt))
        return;
    // The version for a bare transform is called below, so the group gets curves and values but no
    // limits, and its former keys aren't compared.
    MFnTransform transform(hostGroup);
    if (mIsOldFile)
        ImportPivotsOfOldFile(transform, *group);
    ImportRotationOrder(transform, *group);
    ImportTransformAnimation(transform, *group);
}

// Translation, rotation and scaling.

/// The curve of one axis in the current take; null when the node has none.
static KFCurve* FindTransformCurve(const OzaTavoNode& node, const char* channel, int axis) {
    const KOzaTakeNode* take = node.GetCurrentTakeNode();
    const KFCurveNode* curves = take ? take->FindTransformChannel(channel) : nullptr;
    return curves ? GetComponentCurve(*curves, axis, 3) : nullptr;
}

/// Whether the current take moves the node.
static bool HasTransformKeys(const OzaTavoNode& node) {
    // A curve without keys only holds a value, and doesn't count as motion.
    for (const char* channel : {"T", "R", "S"})
        for (int axis = 0; axis < 3; ++axis)
            if (const KFCurve* curve = FindTransformCurve(node, channel, axis);
                curve && curve->KeyGetCount() > 0)
                return true;
    return false;
}

void OzaTavoImport::ImportTransformAnimation(OzaTavoNode& node) {
    MFnTransform transform(*node.GetDagPath());
    // What nothing is connected to has no keys.
    MPlugArray connected;
    // This stays empty for nodes that the import made or that have no connections. Both flags
    // below are then false, and no host keys are put back or replaced.
    std::optional<HostPivots> before;
    if (node.mIsMatched && !transform.getConnections(connected).error())
        before.emplace(transform);

    // Angles go by the pivots and the order: these come first.
    if (mIsOldFile)
        ImportPivotsOfOldFile(transform, node);
    else
        ImportPivots(transform, node);
    ImportRotationOrder(transform, node);
    bool hasOtherAxes = false, hasOtherPivots = false;
    if (before) {
        // A new rotation order or a joint orient going from 0 to 90 counts as other axes, while a
        // rotate pivot moved from 0 to 2 counts as other pivots. The two are kept apart because
        // the first spoils keys of rotation and the second those of translation.
        const HostPivots after(transform);
        hasOtherAxes = after.Order != before->Order || after.Turns != before->Turns;
        hasOtherPivots = after.Places != before->Places;
    }
    // Here the file has neither pivots nor transform keys to offer, but the host transform is
    // animated. Its old pivots are put back so that its keys keep their meaning, and the return
    // leaves out values, limits and joint settings, too.
    if ((hasOtherAxes || hasOtherPivots) && !HasPivotsInFile() && !HasTransformKeys(node) &&
        IsTransformAnimated(transform)) {
        before->PutBack(transform);
        return;
    }

    ImportTransformAnimation(transform, node);
    if (!mIsOldFile) {
        ImportLimits(transform, node);
        ImportIKSettings(node);
    }

    // Keys that the host had mean nothing along other axes and about other pivots.
    const bool hasLostAngles = hasOtherAxes && ReplaceRemainingKeys(transform, node, true);
    const bool hasLostPlaces = hasOtherPivots && ReplaceRemainingKeys(transform, node, false);
    if (hasLostAngles || hasLostPlaces)
        *mLog += node.GetNameWithoutNameSpacePrefix() + sgReplacedKeys;
}

void OzaTavoImport::ImportTransformAnimation(MFnTransform& transform, OzaTavoNode& node) {
    // Values are divided by Divisor on their way to the host: files have angles in degrees and the
    // host wants radians, so 180 becomes about 3.14.
    constexpr struct {
        const char *Attribute, *Channel;
        MFnAnimCurve::AnimCurveType Type;
        double Divisor;
    } kChannels[] = {
        {"translate", "T", MFnAnimCurve::kTimeToDistance, 1},
        {"scale", "S", MFnAnimCurve::kTimeToUnitless, 1},
        {"rotate", "R", MFnAnimCurve::kTimeToAngle, kRadiansToDegrees},
    };
    for (const auto& channel : kChannels)
        for (int axis = 0; axis < 3; ++axis)
            if (KFCurve* curve = FindTransformCurve(node, channel.Channel, axis))
                SetTavoCurve(transform, KString(channel.Attribute) + kAxisNames[axis], *curve, channel.Type,
                             channel.Divisor);
    // The rest values come after the curves, and go by the rotation order that the caller has set.
    SetDefaultGeometry(node, transform);

    // Both the file node and the user's option must ask for quaternions. The command changes
    // existing rotation curves, so it has to follow their import, and it names all three axes
    // together because a quaternion can't be interpolated one axis at a time.
    if (node.GetUseQuaternionForInterpolation(KOzaNode::eSourceSet) &&
        Params::UserParamsRef()->GetQuaternionImportType() == Params::kQuaternion) {
        MString statement = "rotationInterpolation -c quaternion ";
        for (const char* axis : kAxisNames)
            statement += QuoteText(transform.partialPathName() + ".rotate" + axis) + " ";
        MGlobal::executeCommand(statement);
    }
}

// Flattens the host curves of axes for which the file has no keys, and tells whether motion was
// lost that way. Say the host has ten keys on translateX and the file just a value of 5: the curve
// is overwritten with a still 5, and the result is true.
bool OzaTavoImport::ReplaceRemainingKeys(const MFnTransform& transform, const OzaTavoNode& node,
                                         bool isRotation) {
    bool hasLostKeys = false;
    for (int axis = 0; axis < 3; ++axis) {
        const KFCurve* curve = FindTransformCurve(node, isRotation ? "R" : "T", axis);
        const KString attribute = KString(isRotation ? "rotate" : "translate") + kAxisNames[axis];
        const MPlug plug = FindAnimatedPlug(transform, attribute.ToChars());
        MStatus status;
        // The constructor fails when no animation curve drives the plug, and the axis is then
        // skipped.
        MFnAnimCurve hostCurve(plug, &status);
        KFCurve still;
        still.SetValue(curve ? curve->GetValue() : 0);
        // Axes with keys in the file were imported already and must not be flattened here.
        if (status.error() || (curve && curve->KeyGetCount() > 0) || HasProtectedDriver(plug, still))
            continue;
        // The keys have to be counted before the curve is overwritten. A single key held one value
        // anyway, so it isn't reported as lost.
        hasLostKeys = hasLostKeys || hostCurve.numKeys() > 1;
        SetTavoCurve(hostCurve, still,
                     isRotation ? MFnAnimCurve::kTimeToAngle : MFnAnimCurve::kTimeToDistance,
                     isRotation ? kRadiansToDegrees : 1);
    }
    return hasLostKeys;
}

void OzaTavoImport::ImportRotationOrder(MFnTransform& transform, const OzaTavoNode& node) {
    // The host has no spheric order, and keeps its own then.
    ERotationOrder order;
    node.GetRotationOrder(KOzaNode::eDestinationSet, order);
    // The host's enumerators start at 1, with 0 for an invalid order, so the first entry of the
    // table stands for 1. The false argument leaves the angles as numbers instead of converting
    // them to the new order.
    const auto found = std::find(std::begin(kHostRotationOrders), std::end(kHostRotationOrders), order);
    if (found != std::end(kHostRotationOrders))
        transform.setRotationOrder(
            MTransformationMatrix::RotationOrder(found - std::begin(kHostRotationOrders) + 1), false);
}

void OzaTavoImport::SetDefaultGeometry(OzaTavoNode& node, MFnTransform& transform) {
    // What has keys is driven, and refuses values.
    const auto getVector = [&](const char* channel, double missing) {
        KOzaVector4 vector;
        for (int axis = 0; axis < 3; ++axis) {
            const KFCurve* curve = FindTransformCurve(node, channel, axis);
            vector[axis] = curve ? curve->Evaluate(mHostCurrentTime) : missing;
        }
        return vector;
    };
    const KOzaVector4 T = getVector("T", 0), R = getVector("R", 0), S = getVector("S", 1);
    const double rotation[] = {R[0] / kRadiansToDegrees, R[1] / kRadiansToDegrees, R[2] / kRadiansToDegrees};
    const double scaling[] = {S[0], S[1], S[2]};
    transform.setTranslation({T[0], T[1], T[2]}, MSpace::kTransform);
    transform.setRotation(rotation, transform.rotationOrder());
    transform.setScale(scaling);

    // The global place is kept on the file node, not on the host's. Its rotation isn't divided, so
    // it stays in degrees, unlike the local one above.
    const KOzaXMatrix& global = node.GetGlobalFromCurrentTake(
        mHostCurrentTime, mIsOldFile ? KOzaNode::eSourceSet : KOzaNode::eDestinationSet);
    const KOzaVector4 globalT = global.GetT(), globalR = global.GetR(), globalS = global.GetS();
    node.SetGlobalTranslation({globalT[0], globalT[1], globalT[2]});
    node.SetGlobalRotation({globalR[0], globalR[1], globalR[2]});
    node.SetGlobalScaling({globalS[0], globalS[1], globalS[2]});
}

// Pivots.

void OzaTavoImport::ImportPivots(MFnTransform& transform, OzaTavoNode& node) {
    // Without an active pivot set the host's pivots stay as they are.
    constexpr KOzaNode::EPivotSet kSet = KOzaNode::eDestinationSet;
    KOzaNode::EPivotState state;
    node.GetPivotState(kSet, state);
    if (state != KOzaNode::ePivotActive)
        return;

    // Files keep what takes the rotate axis back.
    OzaTavoUtility::SetJointOrient(transform, ToPoint(node.GetPreRotation(kSet)));
    // A rotate axis of 30 about X is in the file as -30. The inverse is taken of the whole
    // rotation, because with more than one angle changing the signs alone would give another turn.
    OzaTavoUtility::SetRotateAxis(transform,
                                  ToPoint(GetExactR(MakeRotation(node.GetPostRotation(kSet)).Inverse())));
    transform.setRotatePivot(ToPoint(node.GetRotationPivot(kSet)), MSpace::kTransform, false);
    transform.setRotatePivotTranslation(ToVector(node.GetRotationOffset(kSet)), MSpace::kTransform);
    transform.setScalePivot(ToPoint(node.GetScalingPivot(kSet)), MSpace::kTransform, false);
    transform.setScalePivotTranslation(ToVector(node.GetScalingOffset(kSet)), MSpace::kTransform);
}

void OzaTavoImport::ImportPivotsOfOldFile(MFnTransform& transform, OzaTavoNode& node) {
    // Other angles may stand for the same rotation: those of the host stay then.
    const auto setAngles = [&transform](auto get, auto set, const KOzaVector4& wanted) {
        MPoint angles;
        get(transform, angles);
        if (!(MakeRotation({angles.x, angles.y, angles.z, 0}) == MakeRotation(wanted)))
            set(transform, ToPoint(wanted));
    };
    setAngles(OzaTavoUtility::GetJointOrient, OzaTavoUtility::SetJointOrient,
              node.GetPreRotation(KOzaNode::eSourceSet));
    setAngles(OzaTavoUtility::GetRotateAxis, OzaTavoUtility::SetRotateAxis,
              node.GetPostRotation(KOzaNode::eSourceSet));

    // A matched node may still have pivots from the scene, which would shift the motion of the
    // file, so all four are cleared.
    transform.setRotatePivotTranslation({}, MSpace::kTransform);
    transform.setRotatePivot({}, MSpace::kTransform, false);
    transform.setScalePivotTranslation({}, MSpace::kTransform);
    transform.setScalePivot({}, MSpace::kTransform, false);
}

// Limits and joint settings.

void OzaTavoImport::ImportLimits(const MFnTransform& transform, OzaTavoNode& node) {
    constexpr struct {
        KOzaLimits KOzaNodeLimits::*Limits;
        char Flag;
        MFnTransform::LimitType FirstType;
    } kRows[] = {{&KOzaNodeLimits::mTranslationLimits, 't', MFnTransform::kTranslateMinX},
                 {&KOzaNodeLimits::mRotationLimits, 'r', MFnTransform::kRotateMinX},
                 {&KOzaNodeLimits::mScalingLimits, 's', MFnTransform::kScaleMinX}};
    const KOzaNodeLimits nodeLimits = node.GetLimits();
    // The flags of all channels and axes are collected for a single command. A channel whose
    // limits aren't active in the file adds nothing, and the host's limits for it remain.
    MString flags;
    for (const auto& row : kRows) {
        const KOzaLimits& limits = nodeLimits.*row.Limits;
        if (!limits.GetLimitActive())
            continue;
        bool hasMin[3], hasMax[3];
        limits.GetLimitMinActive(hasMin[0], hasMin[1], hasMin[2]);
        limits.GetLimitMaxActive(hasMax[0], hasMax[1], hasMax[2]);
        KOzaVector4 min = limits.GetLimitMin(), max = limits.GetLimitMax();
        for (int axis = 0; axis < 3; ++axis) {
            // A node that was there may have limits that are to go.
            const int type = row.FirstType + 2 * axis;
            if (!hasMin[axis] && !hasMax[axis] && !transform.isLimited(MFnTransform::LimitType(type)) &&
                !transform.isLimited(MFnTransform::LimitType(type + 1)))
                continue;
            // An end that doesn't count gives way.
            if (min[axis] > max[axis] && !hasMax[axis])
                max[axis] = min[axis];
            else if (min[axis] > max[axis] && !hasMin[axis])
                min[axis] = max[axis];
            // For a translation along X with an active minimum of 10 and an inactive maximum of 0,
            // the maximum was raised to 10 above, and the text becomes -tx 10 10 -etx 1 0. The
            // values must come in rising order even when an end is switched off.
            const char name[] = {row.Flag, "xyz"[axis], 0};
            flags = flags + " -" + name + " " + min[axis] + " " + max[axis] + " -e" + name + " " +
                    int(hasMin[axis]) + " " + int(hasMax[axis]);
        }
    }
    if (flags.length() > 0)
        MGlobal::executeCommand("transformLimits" + flags + " " + QuoteText(transform.partialPathName()));
}

void OzaTavoImport::ImportIKSettings(OzaTavoNode& node) {
    if (!node.GetDagPath()->node().hasFn(MFn::kJoint))
        return;
    // Each row of the table gives three attributes, one per axis letter. The last argument is a
    // factor, so angles are multiplied here to get radians, whereas curves are divided.
    for (const auto& setting : kJointSettings)
        for (const char* axis : kAxisNames)
            OzaTavoUtility::ImportAttribute(node, KString(setting.Property) + axis,
                                            KString(setting.Attribute) + axis,
                                            setting.IsAngle ? kDegreesToRadians : 1);
}

// Visibility.

void OzaTavoImport::ImportAnimationVisibility(OzaTavoNode& node) {
    MPlug plug = FindAnimatedPlug(MFnDependencyNode(node.GetDagPath()->node()), "visibility");
    if (plug.isNull())
        return;
    // Anything above the threshold counts as shown, 0.5 as well as 1, while the rest of a rounding
    // error near 0 counts as hidden.
    const auto isVisible = [](float value) { return value > 0.00001f; };

    KOzaTakeNode* take = node.GetCurrentTakeNode();
    // The default take gives the value at rest and not motion, so its curve is left out here and
    // read below.
    KFCurve* curve = take && !take->IsDefaultTake() ? take->GetVisibility() : nullptr;
    const bool isMoving = curve && curve->KeyGetCount() > 0;
    const KFCurve* rest = node.GetDefaultTakeNode()->GetVisibility();
    // Both the node's own flag and the default take have to show it. Without a curve in that take
    // the flag decides alone.
    const bool isShown = node.GetVisibility() && (!rest || isVisible(rest->GetValue()));
    // Files don't tell whether a node is hidden or its shape alone: what was found so stays so.
    if (node.mIsMatched && !isMoving && isShown == GetVisibilityForFiles(*node.GetDagPath()))
        return;

    if (curve) {
        // Keys become 0 or 1 and hold until the next one, so no fraction arises between a shown
        // and a hidden key. This alters the curve of the file node itself.
        for (int key = 0; key < curve->KeyGetCount(); ++key) {
            curve->KeySetValue(key, isVisible(curve->KeyGetValue(key)));
            curve->KeySetInterpolation(key, kCurveConstant);
        }
        SetTavoCurve(plug, *curve, MFnAnimCurve::kTimeToUnitless, 1);
    }
    // This sets the state at rest for a plug without keys. One that is driven by the curve above
    // refuses the value.
    plug.setValue(isShown);
}
