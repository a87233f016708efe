#pragma once

#include "ozafilesdk/nodes/kozanode.h"

namespace ozaplugins_200602 {

// Programs without pre- and post-rotations get nodes of their own for them:
//
//     Arm                    Arm__Pre_        the pre-rotation, and the translation of the arm
//       Hand       becomes     Arm
//                                Arm__Post_   the post-rotation
//                                  Hand
//
// Both functions change the source pivot set, whichever is named. After them, make the current take current
// anew before anything is evaluated.

/// Does so for a node and all below it. Answers whether the node itself had such a rotation.
bool ReplacePivotExport(KOzaNode* node, KOzaNode::EPivotSet set, KOzaSdkManager& manager);

/// Undoes it for all nodes below a node. The nodes for the rotations leave the hierarchy; the manager still
/// owns them. A node that shows something is none of them, whatever its name.
void ReplacePivotImport(KOzaNode* node, KOzaNode::EPivotSet set, KOzaSdkManager& manager);

} // namespace ozaplugins_200602
