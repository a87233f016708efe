/*
 * Keeps one table of named body parts, sorted by group, and answers lookups between a group with
 * an index, a node id, a name and a version. Each lookup goes through a place, the position in
 * that table: the group sizes turn a group and index into a place and back, and a second table,
 * built at compile time, turns an id into its place. The order of the table, the group sizes and
 * the group enum must therefore change together. The reference node has a name but no place, so
 * the lookups by id and by name treat it apart.
 */
#include "ozafilesdk/constraints/kozacharacter.h"

#include <array>
#include <cstring>
#include <iterator>
#include <numeric>

namespace ozaplugins_200602 {

namespace {

// Name points to a string literal, so the pointers that the lookups hand out stay valid for the
// whole run and nobody frees them.
struct KOzaCharacterGroupElement {
    int Id;
    const char* Name;
};

/// All groups, one after the other.
constexpr KOzaCharacterGroupElement kElements[] = {
    // Base
    {0, "Hips"},
    {1, "LeftUpLeg"},
    {2, "LeftLeg"},
    {3, "LeftFoot"},
    {5, "RightUpLeg"},
    {6, "RightLeg"},
    {7, "RightFoot"},
    {9, "Spine"},
    {12, "LeftArm"},
    {13, "LeftForeArm"},
    {14, "LeftHand"},
    {16, "RightArm"},
    {17, "RightForeArm"},
    {18, "RightHand"},
    {20, "Head"},
    // Auxiliary
    {4, "LeftToeBase"},
    {8, "RightToeBase"},
    {11, "LeftShoulder"},
    {15, "RightShoulder"},
    {19, "Neck"},
    {90, "LeftFingerBase"},
    {91, "RightFingerBase"},
    // Spine
    {10, "Spine1"},
    {29, "Spine2"},
    {30, "Spine3"},
    {31, "Spine4"},
    {32, "Spine5"},
    {33, "Spine6"},
    {34, "Spine7"},
    {35, "Spine8"},
    {36, "Spine9"},
    // Roll
    {21, "LeftUpLegRoll"},
    {22, "LeftLegRoll"},
    {23, "RightUpLegRoll"},
    {24, "RightLegRoll"},
    {25, "LeftArmRoll"},
    {26, "LeftForeArmRoll"},
    {27, "RightArmRoll"},
    {28, "RightForeArmRoll"},
    // Special
    {70, "HipsTranslation"},
    // Left hand
    {37, "LeftHandThumb1"},
    {38, "LeftHandThumb2"},
    {39, "LeftHandThumb3"},
    {40, "LeftHandIndex1"},
    {41, "LeftHandIndex2"},
    {42, "LeftHandIndex3"},
    {43, "LeftHandMiddle1"},
    {44, "LeftHandMiddle2"},
    {45, "LeftHandMiddle3"},
    {46, "LeftHandRing1"},
    {47, "LeftHandRing2"},
    {48, "LeftHandRing3"},
    {49, "LeftHandPinky1"},
    {50, "LeftHandPinky2"},
    {51, "LeftHandPinky3"},
    {101, "LeftInHandThumb"},
    {102, "LeftHandThumb4"},
    {103, "LeftInHandIndex"},
    {104, "LeftHandIndex4"},
    {105, "LeftInHandMiddle"},
    {106, "LeftHandMiddle4"},
    {107, "LeftInHandRing"},
    {108, "LeftHandRing4"},
    {109, "LeftInHandPinky"},
    {110, "LeftHandPinky4"},
    {111, "LeftInHandExtraFinger"},
    {112, "LeftHandExtraFinger1"},
    {113, "LeftHandExtraFinger2"},
    {114, "LeftHandExtraFinger3"},
    {115, "LeftHandExtraFinger4"},
    // Right hand
    {52, "RightHandThumb1"},
    {53, "RightHandThumb2"},
    {54, "RightHandThumb3"},
    {55, "RightHandIndex1"},
    {56, "RightHandIndex2"},
    {57, "RightHandIndex3"},
    {58, "RightHandMiddle1"},
    {59, "RightHandMiddle2"},
    {60, "RightHandMiddle3"},
    {61, "RightHandRing1"},
    {62, "RightHandRing2"},
    {63, "RightHandRing3"},
    {64, "RightHandPinky1"},
    {65, "RightHandPinky2"},
    {66, "RightHandPinky3"},
    {116, "RightInHandThumb"},
    {117, "RightHandThumb4"},
    {118, "RightInHandIndex"},
    {119, "RightHandIndex4"},
    {120, "RightInHandMiddle"},
    {121, "RightHandMiddle4"},
    {122, "RightInHandRing"},
    {123, "RightHandRing4"},
    {124, "RightInHandPinky"},
    {125, "RightHandPinky4"},
    {126, "RightInHandExtraFinger"},
    {127, "RightHandExtraFinger1"},
    {128, "RightHandExtraFinger2"},
    {129, "RightHandExtraFinger3"},
    {130, "RightHandExtraFinger4"},
    // Props
    {71, "Props0"},
    {72, "Props1"},
    {73, "Props2"},
    {74, "Props3"},
    {75, "Props4"},
    // Game-mode parent
    {76, "GameModeParentLeftHipRoll"},
    {77, "GameModeParentLeftKnee"},
    {78, "GameModeParentLeftKneeRoll"},
    {79, "GameModeParentRightHipRoll"},
    {80, "GameModeParentRightKnee"},
    {81, "GameModeParentRightKneeRoll"},
    {82, "GameModeParentLeftShoulderRoll"},
    {83, "GameModeParentLeftElbow"},
    {84, "GameModeParentLeftElbowRoll"},
    {85, "GameModeParentRightShoulderRoll"},
    {86, "GameModeParentRightElbow"},
    {87, "GameModeParentRightElbowRoll"},
    // Neck
    {92, "Neck1"},
    {93, "Neck2"},
    {94, "Neck3"},
    {95, "Neck4"},
    {96, "Neck5"},
    {97, "Neck6"},
    {98, "Neck7"},
    {99, "Neck8"},
    {100, "Neck9"},
    // Left foot
    {131, "LeftInFootThumb"},
    {132, "LeftFootThumb1"},
    {133, "LeftFootThumb2"},
    {134, "LeftFootThumb3"},
    {135, "LeftFootThumb4"},
    {136, "LeftInFootIndex"},
    {137, "LeftFootIndex1"},
    {138, "LeftFootIndex2"},
    {139, "LeftFootIndex3"},
    {140, "LeftFootIndex4"},
    {141, "LeftInFootMiddle"},
    {142, "LeftFootMiddle1"},
    {143, "LeftFootMiddle2"},
    {144, "LeftFootMiddle3"},
    {145, "LeftFootMiddle4"},
    {146, "LeftInFootRing"},
    {147, "LeftFootRing1"},
    {148, "LeftFootRing2"},
    {149, "LeftFootRing3"},
    {150, "LeftFootRing4"},
    {151, "LeftInFootPinky"},
    {152, "LeftFootPinky1"},
    {153, "LeftFootPinky2"},
    {154, "LeftFootPinky3"},
    {155, "LeftFootPinky4"},
    {156, "LeftInFootExtraFinger"},
    {157, "LeftFootExtraFinger1"},
    {158, "LeftFootExtraFinger2"},
    {159, "LeftFootExtraFinger3"},
    {160, "LeftFootExtraFinger4"},
    // Right foot
    {161, "RightInFootThumb"},
    {162, "RightFootThumb1"},
    {163, "RightFootThumb2"},
    {164, "RightFootThumb3"},
    {165, "RightFootThumb4"},
    {166, "RightInFootIndex"},
    {167, "RightFootIndex1"},
    {168, "RightFootIndex2"},
    {169, "RightFootIndex3"},
    {170, "RightFootIndex4"},
    {171, "RightInFootMiddle"},
    {172, "RightFootMiddle1"},
    {173, "RightFootMiddle2"},
    {174, "RightFootMiddle3"},
    {175, "RightFootMiddle4"},
    {176, "RightInFootRing"},
    {177, "RightFootRing1"},
    {178, "RightFootRing2"},
    {179, "RightFootRing3"},
    {180, "RightFootRing4"},
    {181, "RightInFootPinky"},
    {182, "RightFootPinky1"},
    {183, "RightFootPinky2"},
    {184, "RightFootPinky3"},
    {185, "RightFootPinky4"},
    {186, "RightInFootExtraFinger"},
    {187, "RightFootExtraFinger1"},
    {188, "RightFootExtraFinger2"},
    {189, "RightFootExtraFinger3"},
    {190, "RightFootExtraFinger4"},
};
constexpr int kElementCount = std::size(kElements);

// The sizes follow the order of ECharacterGroupId and cut the table into runs: the base group
// takes places 0 to 14, the auxiliary group 15 to 21, the spine group 22 to 30. A new element must
// go inside its group's run and raise that group's size.
constexpr int sCharacterGroupCount[kCharacterGroupCount] = {15, 7, 9, 8, 1, 30, 30, 5, 12, 9, 30, 30};
// This catches a wrong total only. An element moved across a group border with the sizes unchanged
// still compiles, but then belongs to another group.
static_assert(std::accumulate(std::begin(sCharacterGroupCount), std::end(sCharacterGroupCount), 0) ==
              kElementCount);

// Kept outside the table because it belongs to no group; in the table it would take a place and
// shift the runs of the groups.
constexpr KOzaCharacterGroupElement kReference = {eCharacterReference, "Reference"};

/// The place of each body part in the table; -1 for those that are in no group.
constexpr auto kPlaces = [] {
    // An id outside 0 to 190 in the table stops the build, because a constant expression may not
    // index past the array. A repeated id does not: the later element would win.
    std::array<int, kCharacterNodeCount> places{};
    places.fill(-1);
    for (int i = 0; i < kElementCount; ++i)
        places[kElements[i].Id] = i;
    return places;
}();

// The range check comes first because an id can be any int, such as the -1 that
// GetCharacterGroupElementByIndex returns.
int GetPlace(ECharacterNodeId id) { return IsCharacterNode(id) ? kPlaces[id] : -1; }

/// Null outside the group.
const KOzaCharacterGroupElement* GetElement(ECharacterGroupId group, int index) {
    // An unknown group has a count of 0, so every index fails here and the sum below never runs
    // past the sizes.
    if (index < 0 || index >= KOzaCharacter::GetCharacterGroupCount(group))
        return nullptr;
    // The sum starts from a pointer and moves it past all earlier groups. Group 2 with index 1
    // gives 1 + 15 + 7 = 23, which is "Spine2".
    return std::accumulate(sCharacterGroupCount, sCharacterGroupCount + group, kElements + index);
}

/// Null for a body part without a name.
const KOzaCharacterGroupElement* GetElement(ECharacterNodeId id) {
    // Must be tested by itself, since the reference node has no place and would otherwise come out
    // as null.
    if (id == eCharacterReference)
        return &kReference;
    return GetPlace(id) >= 0 ? &kElements[GetPlace(id)] : nullptr;
}

/// The bones that the solver learned to know later have the higher numbers.
int GetVersion(const KOzaCharacterGroupElement& element) { return element.Id < 90 ? 4000 : 4500; }

// Takes off the size of each group until the rest fits in one. Place 23 becomes 8, then 1, which
// is below 9, so the result is group 2, index 1. The place must be from 0 to kElementCount - 1; a
// larger one would read past the sizes.
void FindGroup(int place, ECharacterGroupId& group, int& index) {
    int number = 0;
    while (place >= sCharacterGroupCount[number])
        place -= sCharacterGroupCount[number++];
    group = ECharacterGroupId(number);
    index = place;
}

} // namespace

int KOzaCharacter::GetCharacterGroupCount(ECharacterGroupId group) {
    return group >= 0 && group < kCharacterGroupCount ? sCharacterGroupCount[group] : 0;
}

ECharacterNodeId KOzaCharacter::GetCharacterGroupElementByIndex(ECharacterGroupId group, int index) {
    const KOzaCharacterGroupElement* element = GetElement(group, index);
    // The enum has int as its fixed type, so it can hold -1, which IsCharacterNode refuses.
    return ECharacterNodeId(element ? element->Id : -1);
}

const char* KOzaCharacter::GetCharacterGroupNameByIndex(ECharacterGroupId group, int index) {
    const KOzaCharacterGroupElement* element = GetElement(group, index);
    return element ? element->Name : nullptr;
}

int KOzaCharacter::GetCharacterGroupVersionByIndex(ECharacterGroupId group, int index) {
    const KOzaCharacterGroupElement* element = GetElement(group, index);
    return element ? GetVersion(*element) : 0;
}

// Searches in table order and compares case and all. With upToGroup set, group is also an input:
// the last group that may match. "Spine1" is in group 2, so a limit of 1 gives false. On failure
// both outputs keep their values, and a null name finds nothing.
bool KOzaCharacter::FindCharacterGroupIndexByName(const char* name, bool upToGroup, ECharacterGroupId& group,
                                                  int& index) {
    for (int place = 0; name && place < kElementCount; ++place) {
        if (std::strcmp(kElements[place].Name, name) != 0)
            continue;
        ECharacterGroupId foundGroup;
        int foundIndex;
        FindGroup(place, foundGroup, foundIndex);
        if (upToGroup && foundGroup > group)
            return false;
        group = foundGroup;
        index = foundIndex;
        return true;
    }
    return false;
}

bool KOzaCharacter::GetCharacterGroupIndexByElement(ECharacterNodeId id, ECharacterGroupId& group,
                                                    int& index) {
    // False for the reference node too, although it has a name.
    if (GetPlace(id) < 0)
        return false;
    FindGroup(GetPlace(id), group, index);
    return true;
}

bool KOzaCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId id, const char*& name) {
    // On failure name is left as it was, so a caller can set a default beforehand.
    if (!GetElement(id))
        return false;
    name = GetElement(id)->Name;
    return true;
}

bool KOzaCharacter::GetCharacterGroupVersionByElement(ECharacterNodeId id, int& version) {
    // The reference node counts here as well; its id 67 is below 90, which gives 4000.
    if (!GetElement(id))
        return false;
    version = GetVersion(*GetElement(id));
    return true;
}

bool KOzaCharacter::GetCharacterNodeIdFromNodeName(const char* name, ECharacterNodeId& id) {
    ECharacterGroupId group;
    int index;
    // With false for upToGroup, group is not read before it is set, so it may start without a
    // value.
    if (FindCharacterGroupIndexByName(name, false, group, index))
        id = GetCharacterGroupElementByIndex(group, index);
    else if (name && std::strcmp(name, kReference.Name) == 0)
        id = eCharacterReference;
    else
        return false;
    return true;
}

} // namespace ozaplugins_200602
