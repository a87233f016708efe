#pragma once

#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

/// The body parts that the solver of characters knows, from 0 to 190. KOzaCharacter gives their names, which
/// files store; these are the ones that belong to no group.
enum ECharacterNodeId : int {
    eCharacterReference = 67,
    eCharacterLeftFootFloor = 68,
    eCharacterRightFootFloor = 69,
    eCharacterLeftHandFloor = 88,
    eCharacterRightHandFloor = 89,
};
inline constexpr int kCharacterNodeCount = 191;
constexpr bool IsCharacterNode(int id) { return id >= 0 && id < kCharacterNodeCount; }

/// Groups of body parts, in the order in which names are searched.
enum ECharacterGroupId : int {
    eCharacterGroupBase = 0,
    eCharacterGroupAuxiliary = 1,
    eCharacterGroupSpine = 2,
    eCharacterGroupRoll = 3,
    eCharacterGroupSpecial = 4,
    eCharacterGroupLeftHand = 5,
    eCharacterGroupRightHand = 6,
    eCharacterGroupProps = 7,
    eCharacterGroupGameModeParent = 8,
    eCharacterGroupNeck = 9,
    eCharacterGroupLeftFoot = 10,
    eCharacterGroupRightFoot = 11,
};
inline constexpr int kCharacterGroupCount = 12;

} // namespace ozaplugins_200602
