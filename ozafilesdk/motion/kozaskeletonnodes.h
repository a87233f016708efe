#pragma once

#include "kbaselib/ktextfile.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KTextFile;

/// What the formats of skeletons have in common beyond the motion itself: numbers, joints and bones.

// Reading.

/// Reads as many numbers, each multiplied by the scale. One that no curve can hold changes nothing, so what
/// the frame before had counts. False when the line has too few.
bool ReadUsableNumbers(KTextFile& file, double* values, int count, double scale = 1.0);

/// Puts a turn about one axis, in degrees, before a rotation.
void TurnFirst(ozaplugins_200602_KBaselib::KmRow* rotation, int axis, double angle);

/// A new node for a joint or for the end of a bone.
KOzaNode* CreateJointNode(KOzaSdkManager& manager, const KString& name);

/// Gives the node a take of its own, where it stands as in the default one.
void CreateJointTake(KOzaNode& node, const KString& takeName);

/// The axes of a bone: X lies along the direction.
KgeRMatrix GetBoneAxes(const KOzaVector4& direction);

/// Keeps the place of a joint in its limits.
void SetJointPlace(KOzaNode& node, const KOzaVector4& T);
/// Says how a bone lies in the node of its joint, and lets it swing and twist.
void SetBone(KOzaNode& node, const KgeRMatrix& axes, double length);
/// Marks the end of a bone, which does not turn.
void SetBoneEnd(KOzaNode& node);

/// Gives the node above a new figure a name that none below it has. Figures that were written with such a
/// node bring its name.
void MakeReferenceNameUnique(KOzaNode& reference);

/// What a new figure will hang on: its reference node, or, when the options ask for none, the scene's root.
KOzaNode& GetFigureHolder(KOzaScene& scene, KOzaNode& reference, const KStreamOptionsMotion& options);
/// Brings the figure into the scene. Whoever hears of that may destroy it.
void AddFigure(KOzaScene& scene, KOzaNode& reference, const KStreamOptionsMotion& options);

// Writing.

/// Whether the current take, other than the default one, has keys that move or turn the node.
bool HasMotion(const KOzaNode& node);

/// Where the bone of a joint ends, in the joint's own axes.
KOzaVector4 GetBoneEnd(KOzaNode& node);

} // namespace ozaplugins_200602
