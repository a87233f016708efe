#pragma once

#include "ozafilesdk/nodes/kozanode.h"

#include <optional>

namespace ozaplugins_200602 {

// Programs without pre- and post-rotations get nodes of their own for them:
//
//     Arm                    Arm__Pre_        the pre-rotation, and the translation of the arm
//       Hand       becomes     Arm
//                                Arm__Post_   the inverse of the post-rotation
//                                  Hand
//
// Both functions change the source pivot set, whichever is named. After them, make the current take current
// anew before anything is evaluated.

/// Does so for a node and all below it, as far as everything stays where it is: nodes with a pivot or an
/// offset of their own keep these rotations, and what is scaled or shows something its post-rotation. Answers
/// whether the node itself had a rotation that was replaced.
bool ReplacePivotExport(KOzaNode* node, KOzaNode::EPivotSet set, KOzaSdkManager& manager);

/// Undoes it for all nodes below a node. The nodes for the rotations leave the hierarchy; the manager still
/// owns them. A node that shows something is none of them, whatever its name.
///
/// What a "__Post_" node from a file does becomes the post-rotation itself, not its inverse: old files mean
/// it so, and KOzaNode::ConvertPivotAnimation expects it.
void ReplacePivotImport(KOzaNode* node, KOzaNode::EPivotSet set, KOzaSdkManager& manager);

/// Whether any take scales the node, be it only for a while.
bool IsScaled(const KOzaNode& node);

/// How the "__Post_" node of a node turns what is below it; none when there is no such node.
std::optional<KOzaXMatrix> FindPostPivotTurn(const KOzaNode& node);

} // namespace ozaplugins_200602
