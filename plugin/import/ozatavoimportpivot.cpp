/*
 * Prepares the transforms of a file for the host and warns about what the host cannot hold.
 * SetTavoPivotsRecursive walks the tree and lets SetTavoPivots fill the destination set of each
 * node from its source set; the later conversion between the two sets works the rest into the
 * curves. Cameras and lights get a quarter turn on the way, and TurnBindings applies the matching
 * turn to links and poses. Old files take another path, on which unmatched nodes lose their source
 * rotation pivot and offset. Matching with host nodes has to come first, since mIsMatched steers
 * both paths.
 */
#include "plugin/import/ozatavoimport.h"

#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/io/kozanodefinder.h"
#include "ozafilesdk/io/kozapivotreplacement.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"

#include <cmath>
#include <cstring>
#include <set>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;
using Params = OzaTavoUserParams;

static constexpr char sgBadScale[] = " has a Non-uniform scale and one or more child that have a RrSs-type "
                                     "scaling which is not supported by Tavo. Some shearing that was not "
                                     "present in Kestrava may appear on a child.";
static constexpr char sgLimitsDropped[] =
    "Since the node also has rotation limits, those limits cannot be applied due to the resampling and will "
    "be dropped";

// What the host can't follow.

static bool HasChildThatShears(const KOzaNode& node) {
    // Direct children are enough: a deeper node is looked at when its own parent is among the
    // nodes that CheckBadScale found.
    for (int i = 0; i < node.GetChildCount(); ++i) {
        ETransformInheritType type;
        node.GetChild(i)->GetTransformationInheritType(type);
        if (type == eInheritRrSs)
            return true;
    }
    return false;
}

// A non-uniform scale alone passes silently; it takes an RrSs child as well to get a line in the
// warning. Names are compared without their namespace, so a:arm and b:arm share one line.
void OzaTavoImport::CheckBadScale() {
    KOzaNodeFinderBadScale finder;
    finder.SetEpsilon(1e-6);
    finder.SetCheckBoneScale(false);
    finder.SetCheckNegativeScale(false);
    finder.Apply(*mRoot);

    // Each name once, in their order.
    std::set<KString> names;
    const KArrayTemplate<KOzaNode*>& nodes = finder.NonUniformScaleAnimatedNodeArray();
    for (int i = 0; i < nodes.GetCount(); ++i)
        if (HasChildThatShears(*nodes[i]))
            names.insert(nodes[i]->GetNameWithoutNameSpacePrefix());
    KSdkVector<KString> lines;
    for (const KString& name : names)
        lines.push_back("Node " + name + sgBadScale);
    if (!lines.empty())
        Warn(sgImportError, lines);
}

// The comparison relies on the order of the enumeration. Without a scaled parent there is nothing
// to take back, so a plain transform will do, and a node without a parent yields false.
// GetTransformType makes a joint of whatever passes here, which is why cameras and lights are kept
// out.
bool TakesBackScale(const KOzaNode& node) {
    ETransformInheritType type;
    node.GetTransformationInheritType(type);
    return type >= eInheritRrs && !node.GetCamera() && !node.GetLight() && node.GetParent() &&
           IsScaled(*node.GetParent());
}

const char* GetTransformType(const KOzaNode& node) { return TakesBackScale(node) ? "joint" : "transform"; }

/// Whether any of the curves moves; those that a reduction leaves with one key do not.
static bool IsMoving(std::initializer_list<const KFCurve*> curves) {
    KFCurveFilterConstantKeyReducer reducer;
    reducer.SetKeepFirstAndLastKeys(false);
    for (const KFCurve* curve : curves) {
        if (!curve || curve->KeyGetCount() < 2)
            continue;
        // The reduction deletes keys, so it works on a copy and the curve of the file keeps its
        // own. Keys of 5, 5, 5 shrink to one and count as still, while 5 and 7 both remain and
        // count as moving.
        KFCurve reduced;
        reduced.CopyFrom(*curve);
        reducer.Apply(reduced);
        if (reduced.KeyGetCount() > 1)
            return true;
    }
    return false;
}

// One key is enough here, even if the value holds still, whereas IsMoving wants a change. Absent
// channels and entries without a curve are passed over.
static bool HasTransformKeys(const KOzaTakeNode& take) {
    for (const char* name : {"T", "R", "S"}) {
        const KFCurveNode* channel = take.FindTransformChannel(name);
        for (int i = 0; channel && i < channel->GetCount(); ++i)
            if (channel->Get(i)->FCurveGet() && channel->Get(i)->FCurveGet()->KeyGetCount() > 0)
                return true;
    }
    return false;
}

// Takes are tested one by one, so a node with two offending takes warns twice. A name with both
// marks counts as Pre. Pre nodes are tested for moving rotation alone, Post nodes for keys in
// translation, rotation or scaling.
void OzaTavoImport::ValidatePreAndPostJoints(KOzaNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
        const KString name = node->GetNameWithoutNameSpacePrefix();
        const bool isPre = std::strstr(name, "__Pre_"), isPost = !isPre && std::strstr(name, "__Post_");
        for (int i = 0; (isPre || isPost) && i < node->GetTakeNodeCount(); ++i) {
            KOzaTakeNode& take = *node->GetTakeNode(i);
            if (isPre &&
                IsMoving({take.GetEulerRotationX(), take.GetEulerRotationY(), take.GetEulerRotationZ()}))
                Warn(sgImportSmallError,
                     {"KeyFrames found in the rotation channel for node: " + name + " , ",
                      " Keyframing rotation in a PreRotation node can lead to undefined behavior."});
            else if (isPost && HasTransformKeys(take))
                Warn(sgImportSmallError,
                     {"KeyFrames found in an animation channel for node: " + name + " , ",
                      " Keyframing animation in a PostRotation node can lead to undefined behavior."});
        }
    }
}

// Pivots of old files.

static constexpr KOzaNode::EPivotSet kPivotSets[] = {KOzaNode::eSourceSet, KOzaNode::eDestinationSet};

static void EnablePivots(KOzaNode& node) {
    for (const auto set : kPivotSets)
        node.SetPivotState(set, KOzaNode::ePivotActive);
}

void OzaTavoImport::EnablePivotUse(KOzaNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();)
        EnablePivots(*node);
}

// Nodes that a merge found keep their values. ConvertPivots calls this before it converts the
// source set, so that neither the pivot nor the offset of the other nodes gets into the converted
// curves.
void OzaTavoImport::RemoveRotationPivotOnNotPresentNode(KOzaNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();) {
        if (static_cast<OzaTavoNode*>(node)->mIsMatched)
            continue;
        node->SetRotationPivot(KOzaNode::eSourceSet, {});
        node->SetRotationOffset(KOzaNode::eSourceSet, {});
    }
}

// Pivots and rotation spaces of all others: the destination set gets what the host has a place for. What it
// lacks goes into the curves.

/// Lights shine and cameras look along other axes in the host. Whoever has a target is turned by it.
static std::optional<KOzaVector4> FindQuarterTurn(const KOzaNode& node) {
    // The angles are in degrees. Point lights shine alike in all directions and need no turn;
    // neither does a node with no camera or light.
    if (node.GetTarget())
        return std::nullopt;
    if (node.GetCamera())
        return KOzaVector4(0, 90, 0, 0);
    const KOzaLight* light = node.GetLight();
    if (light && light->GetLightType() != KOzaLight::ePoint)
        return KOzaVector4(90, 0, 0, 0);
    return std::nullopt;
}

/// How a node that has got its quarter turn stands in the host, as seen from where it stood before.
static std::optional<KOzaXMatrix> FindHostTurn(const KOzaNode& node) {
    const std::optional<KOzaVector4> turn = FindQuarterTurn(node);
    if (!turn)
        return std::nullopt;
    const KOzaXMatrix pivot(node.GetRotationPivot(KOzaNode::eDestinationSet), {}, {1, 1, 1, 0});
    // AddQuarterTurn has already put the turn into the post rotation read here. With P for the old
    // post rotation and Q for the turn, it is PQ, and PQ inv(Q) inv(PQ) comes to P inv(Q) inv(P):
    // the turn undone, as seen in the old rotation space. The pivot matrices on both sides keep
    // the rotation pivot where it is. Before SetTavoPivots has run, the destination set doesn't
    // hold these values yet.
    const KOzaXMatrix post = MakeRotation(node.GetPostRotation(KOzaNode::eDestinationSet));
    return pivot * post * MakeRotation(*turn).Inverse() * post.Inverse() * pivot.Inverse();
}

// The answer decides in SetHostRotationSpace whether a node gets an orient or pivots. A matched
// node is judged by its host object, so it must have a path by then.
static bool IsJointLike(const KOzaNode& node) {
    // What a merge found stays what it is, whatever the file takes it for.
    const auto& record = static_cast<const OzaTavoNode&>(node);
    if (record.mIsMatched)
        return OzaTavoUtility::HasJointOrient(MFnTransform(*record.GetDagPath()));
    const KOzaMarker* marker = node.GetMarker();
    return (node.GetSkeleton() && !IsRootWithoutLimbs(node)) || TakesBackScale(node) ||
           (marker &&
            (marker->GetType() == KOzaMarker::eEffectorFK || marker->GetType() == KOzaMarker::eEffectorIK));
}

// The switch alone says too little, as AddQuarterTurn turns it on with no side limited, just to
// make the rotation space count. Only a node with an active side has limits to lose and is worth a
// warning.
static bool HasRotationLimits(const KOzaNode& node) {
    const KOzaNodeLimits limits = node.GetLimits();
    return limits.GetRotationLimitActive() && limits.mRotationLimits.GetLimitSomethingActive();
}

// The tolerance is absolute, and full circles are not taken off: 360 degrees count as turned. The
// fourth component is ignored.
static bool IsTurned(const KOzaVector4& angles) {
    return std::abs(angles[0]) > 1e-6 || std::abs(angles[1]) > 1e-6 || std::abs(angles[2]) > 1e-6;
}

static ERotationOrder GetRotationOrder(const KOzaNode& node) {
    ERotationOrder order;
    node.GetRotationOrder(KOzaNode::eSourceSet, order);
    return order;
}

/// The rotation has no space of its own then, and its limits go where they were meant in one.
void OzaTavoImport::RemoveRotationSpace(KOzaNode& node) {
    // This has to be found out before the loop below clears the values. Limits survive when both
    // rotations are zero and the order is XYZ, because then dropping the space changes nothing for
    // them.
    const bool isSpace = IsTurned(node.GetPreRotation(KOzaNode::eSourceSet)) ||
                         IsTurned(node.GetPostRotation(KOzaNode::eSourceSet)) ||
                         GetRotationOrder(node) != eEulerXYZ;
    if (isSpace && HasRotationLimits(node)) {
        Warn(sgImportSmallError, {" Node " + node.GetNameWithoutNameSpacePrefix() +
                                      " has the option UseLimitsForRotationSpaceOnly enabled and has a "
                                      "modified rotation space.",
                                  " This is not supported by Tavo, rotation limits for this node will be "
                                  "dropped "});
        node.GetLimits().SetRotationLimitActive(false);
    }
    for (const auto set : kPivotSets) {
        node.SetPreRotation(set, {});
        node.SetPostRotation(set, {});
        node.SetRotationOrder(set, eEulerXYZ);
    }
}

/// The turn becomes a part of the rotation space, which counts from then on.
static void AddQuarterTurn(KOzaNode& node, const KOzaVector4& turn) {
    // For a node that has just been through RemoveRotationSpace the old post rotation is zero, so
    // a spot light ends with a plain 90 degrees about X. Otherwise the turn is added to the post
    // rotation that the file gave.
    const KOzaXMatrix post = MakeRotation(node.GetPostRotation(KOzaNode::eSourceSet));
    node.SetPostRotation(KOzaNode::eSourceSet, GetExactR(post * MakeRotation(turn)));

    // Limits that were off stay so.
    KOzaNodeLimits limits = node.GetLimits();
    // One switch governs both the limits and the rotation space. Turning it on for the sake of the
    // space would also wake limits left over in the file, were their sides not cleared first.
    if (!limits.GetRotationLimitActive()) {
        limits.mRotationLimits.SetLimitMinActive(false, false, false);
        limits.mRotationLimits.SetLimitMaxActive(false, false, false);
    }
    limits.SetRotationLimitActive(true);
    for (const auto set : kPivotSets)
        node.SetUseRotationSpaceForLimitOnly(set, false);
}

/// The limits don't hold for the angles that a resampling gives.
void OzaTavoImport::RemoveRotationLimits(KOzaNode& node, const char* reason) {
    // The reason ends the first line of the warning, so it has to read on after "because it has
    // a".
    Warn(sgImportSmallError, {"Node  " + node.GetNameWithoutNameSpacePrefix() +
                                  " has to resample its rotation because it has a " + reason,
                              sgLimitsDropped});
    node.GetLimits().SetRotationLimitActive(false);
}

// Whatever the source set has and the destination set does not is left for the conversion to work
// into the curves. Limits hold for the angles of the curves, so they are dropped where a pre
// rotation or a spheric order has to go that way.
void OzaTavoImport::SetHostRotationSpace(KOzaNode& node) {
    constexpr auto source = KOzaNode::eSourceSet, destination = KOzaNode::eDestinationSet;
    const KOzaNodeLimits limits = node.GetLimits();
    const bool isJointLike = IsJointLike(node);

    // A space that is switched off counts nowhere.
    if (!limits.GetRotationLimitActive()) {
        // Joints would otherwise get the idle pre rotation as their orient further down. For other
        // nodes the destination's pre rotation is cleared there anyway.
        node.SetPostRotation(source, {});
        if (isJointLike)
            node.SetPreRotation(source, {});
    }
    node.SetPostRotation(destination, node.GetPostRotation(source));

    // Joints have an orient and no pivots, all others the opposite.
    if (isJointLike) {
        node.SetPreRotation(destination, node.GetPreRotation(source));
        node.SetRotationPivot(destination, {});
        node.SetScalingPivot(destination, {});
    } else {
        node.SetPreRotation(destination, {});
        node.SetRotationPivot(destination, node.GetRotationPivot(source));
        node.SetScalingPivot(destination, node.GetScalingPivot(source));
        // A pre rotation that has no place of its own changes the angles themselves: with 30
        // degrees about the same axis, a key of 10 becomes 40, and a limit of 20 would cut off
        // what it used to allow.
        if (HasRotationLimits(node) && IsTurned(node.GetPreRotation(source)))
            RemoveRotationLimits(node, "PreRotation.");
    }

    const ERotationOrder order = GetRotationOrder(node);
    if (order == eSphericXYZ && HasRotationLimits(node))
        RemoveRotationLimits(node, "Spheric rotation space");
    // A rotation order other than XYZ stays if the space is switched on and the order isn't
    // spheric. In all other cases the destination gets XYZ and the angles have to be converted.
    const bool isKept = limits.GetRotationLimitActive() && order != eSphericXYZ;
    node.SetRotationOrder(destination, isKept ? order : eEulerXYZ);
}

// RemoveRotationSpace has to come before AddQuarterTurn, or it would wipe out the turn along with
// the post rotation. It also clears a switched-off space of a node that gets a turn, since
// AddQuarterTurn makes the space count and old values would suddenly take effect.
void OzaTavoImport::SetTavoPivots(KOzaNode& node) {
    constexpr auto source = KOzaNode::eSourceSet, destination = KOzaNode::eDestinationSet;
    EnablePivots(node);
    const std::optional<KOzaVector4> turn = FindQuarterTurn(node);
    // Read ahead of the steps below, because AddQuarterTurn clears this flag.
    const bool isForLimitsOnly = node.GetUseRotationSpaceForLimitOnly(source);
    if (isForLimitsOnly || (turn && !node.GetLimits().GetRotationLimitActive()))
        RemoveRotationSpace(node);
    if (turn)
        AddQuarterTurn(node, *turn);
    if (turn || !isForLimitsOnly)
        SetHostRotationSpace(node);

    node.SetRotationOffset(destination, node.GetRotationOffset(source));
    node.SetScalingOffset(destination, node.GetScalingOffset(source));
    // When the user wants quaternions resampled, the destination interpolates by angles even if
    // the file asks for quaternions.
    const bool isResampled = Params::UserParamsRef()->GetQuaternionImportType() == Params::kResample;
    node.SetUseQuaternionForInterpolation(destination,
                                          !isResampled && node.GetUseQuaternionForInterpolation(source));
}

// The bindings come after the whole walk, because FindHostTurn reads the destination pivot and
// post rotation that SetTavoPivots writes. This may run once per import: a second run would turn
// cameras, lights and their bindings again.
void OzaTavoImport::SetTavoPivotsRecursive(KOzaNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();)
        SetTavoPivots(*node);
    TurnBindings(FindHostTurn);
    root->InvalidateEvaluation();
}
