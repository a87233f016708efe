/*
 * Holds the steps that readers and writers of skeletons share. Readers create joints, give them a
 * take and describe each bone in the limits of its joint; GetBoneEnd later turns that description
 * back into a point for writers. GetFigureHolder and AddFigure follow the same option, so a figure
 * ends up under the node that the first one named.
 */
#include "ozafilesdk/motion/kozaskeletonnodes.h"

#include "kbaselib/kgeometry.h"
#include "kbaselib/kname.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/motion/kozamotionkeys.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/scene/kozalimitsutilities.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

bool ReadUsableNumbers(KTextFile& file, double* values, int count, double scale) {
    for (int i = 0; i < count; ++i) {
        double value;
        if (!file.GetDouble(value, scale))
            return false;
        // The caller must pass the same array for each frame, with values in it from the start.
        // When the line ends early, the numbers before that point have already been stored.
        if (IsKeyValue(value))
            values[i] = value;
    }
    return true;
}

// The row of the axis stays as it is, and the other two are mixed. For axis 0 and 90 degrees, row
// 1 becomes the old row 2, and row 2 becomes the old row 1 negated.
void TurnFirst(KmRow* rotation, int axis, double angle) {
    const auto [sine, cosine] = KmSinCos(angle * kDegreesToRadians);
    KmRow& second = rotation[(axis + 1) % 3];
    KmRow& third = rotation[(axis + 2) % 3];
    for (int i = 0; i < 3; ++i) {
        // The second row is overwritten before the third is computed, which still needs the old
        // value.
        const double old = second[i];
        second[i] = cosine * old + sine * third[i];
        third[i] = cosine * third[i] - sine * old;
    }
}

KOzaNode* CreateJointNode(KOzaSdkManager& manager, const KString& name) {
    // Without it, what stands before a "::" in the name would be taken for the prefix.
    KOzaNode* node = manager.CreateKOzaNode("Model::" + name);
    KOzaSkeleton* skeleton = manager.CreateKOzaSkeleton();
    skeleton->SetSkeletonType(KOzaSkeleton::eLimbNode);
    node->SetNodeAttribute(skeleton);
    return node;
}

void CreateJointTake(KOzaNode& node, const KString& takeName) {
    KOzaVector4 T, R;
    // The place is read before the new take exists, and written back once that take is current.
    node.GetDefaultT(T);
    node.GetDefaultR(R);
    // Whoever hears of a change may destroy a node that is in the scene.
    const KOzaReference<KOzaNode> joint(&node);
    if (joint)
        joint->CreateTakeNode(takeName);
    if (joint)
        joint->SetCurrentTakeNode(takeName);
    // These reach the current take too.
    if (joint)
        joint->SetDefaultT(T);
    if (joint)
        joint->SetDefaultR(R);
}

KgeRMatrix GetBoneAxes(const KOzaVector4& direction) {
    KgeQuaternion turn;
    KgeSetQuaternion(turn, direction);
    // With w near 0 the turn is a half circle, which takes X to its opposite. Many axes would do
    // for that, so one fixed turn is used.
    if (std::abs(turn.w) < 1e-9)
        turn = {0, 0, 1, 0};
    KgeRMatrix axes;
    KmQtoR(axes, turn);
    return axes;
}

void SetJointPlace(KOzaNode& node, const KOzaVector4& T) {
    KOzaLimitsUtilities limits(node.GetLimits());
    limits.SetAuto(KOzaLimitsUtilities::eTranslation, false);
    limits.SetDefault(KOzaLimitsUtilities::eTranslation, T);
}

void SetBone(KOzaNode& node, const KgeRMatrix& axes, double length) {
    KOzaVector4 angles;
    // The same angles serve as the default rotation and as the rotation axis. GetBoneEnd needs the
    // axis and the length to find the end again.
    KmRtoVXYZ(angles, axes);
    KOzaLimitsUtilities limits(node.GetLimits());
    limits.SetAuto(KOzaLimitsUtilities::eRotation, false);
    limits.SetDefault(KOzaLimitsUtilities::eRotation, angles);
    limits.SetRotationAxis(angles);
    limits.SetAxisLength(length);
    limits.SetRotationType(KOzaLimitsUtilities::eSpheric);
    // X runs along the bone, so the first range is the twist and the other two are the swing.
    limits.SetMin(KOzaLimitsUtilities::eRotation, {-180, -150, -150, 0});
    limits.SetMax(KOzaLimitsUtilities::eRotation, {180, 150, 150, 0});
}

void SetBoneEnd(KOzaNode& node) {
    KOzaLimitsUtilities limits(node.GetLimits());
    limits.SetAuto(KOzaLimitsUtilities::eRotation, false);
    limits.SetAxisLength(0.0);
}

void MakeReferenceNameUnique(KOzaNode& reference) {
    const KString name = reference.GetName();
    // Without a clash the name stays. Otherwise numbers are tried behind it until no child has the
    // result, so a "Root1" below "Root" is passed over.
    if (reference.FindChild(name))
        reference.SetInitialName(
            name + kFindFreeNumber([&](int number) { return reference.FindChild(name + number); }));
}

KOzaNode& GetFigureHolder(KOzaScene& scene, KOzaNode& reference, const KStreamOptionsMotion& options) {
    const bool hasReference =
        options.GetOption(KStreamOptionsMotion::kImportCreateReferenceNode) == kOptionOn;
    return hasReference ? reference : *scene.GetRootNode();
}

void AddFigure(KOzaScene& scene, KOzaNode& reference, const KStreamOptionsMotion& options) {
    KOzaNode& root = *scene.GetRootNode();
    if (&GetFigureHolder(scene, reference, options) == &reference) {
        root.AddChild(&reference);
        return;
    }
    // Only the first child moves to the root, so the figure must hang there. The move has to come
    // before the reference node is destroyed.
    root.AddChild(reference.GetChild(0));
    scene.GetSdkManager().DestroyKOzaNode(&reference, true);
}

bool HasMotion(const KOzaNode& node) {
    KOzaTakeNode* take = node.GetCurrentTakeNode();
    // The default take doesn't count as motion, even if it has keys.
    if (!take || take->IsDefaultTake())
        return false;
    const auto hasKeys = [take](const char* name) {
        const KFCurveNode* channel = take->FindTransformChannel(name);
        return channel && channel->KeyGetCount(true) > 0;
    };
    return hasKeys("T") || hasKeys("R");
}

KOzaVector4 GetBoneEnd(KOzaNode& node) {
    KOzaLimitsUtilities limits(node.GetLimits());
    // The axis and length are read below, so automatic limits must be up to date first.
    limits.UpdateAutomatic(&node);
    KgeRMatrix axes;
    const KOzaVector4 angles = limits.GetRotationAxis();
    KmXYZtoR(axes, angles[0], angles[1], angles[2]);
    // Some files don't keep the length, and then it is 1.
    double length = limits.GetAxisLength();
    // A bone that really is 1 long is measured as well.
    if (length == 1.0)
        length = KOzaLimitsUtilities::GetEndPointTranslation(&node).Length();
    // The bone lies along the X row: without any turn, a length of 5 ends at (5, 0, 0).
    return KOzaVector4(axes[0]) * length;
}

} // namespace ozaplugins_200602
