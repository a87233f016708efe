#pragma once

#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"

namespace ozaplugins_200602 {

// The blocks of a character, in the order of files.

struct CharacterNodeBlock {
    const char* Name;
    ECharacterNodeId Node;
};
inline constexpr CharacterNodeBlock kCharacterNodeBlocks[] = {
    {"REFERENCE", eCharacterReference},
    {"LEFT_FLOOR", eCharacterLeftFootFloor},
    {"RIGHT_FLOOR", eCharacterRightFootFloor},
    {"LEFT_HANDFLOOR", eCharacterLeftHandFloor},
    {"RIGHT_HANDFLOOR", eCharacterRightHandFloor},
};

struct CharacterGroupBlock {
    const char* Name;
    ECharacterGroupId Group;
    bool IsInControlSet = true;
};
inline constexpr CharacterGroupBlock kCharacterGroupBlocks[] = {
    {"BASE", eCharacterGroupBase},          {"AUXILIARY", eCharacterGroupAuxiliary},
    {"SPINE", eCharacterGroupSpine},        {"NECK", eCharacterGroupNeck},
    {"ROLL", eCharacterGroupRoll},          {"SPECIAL", eCharacterGroupSpecial},
    {"LEFTHAND", eCharacterGroupLeftHand},  {"RIGHTHAND", eCharacterGroupRightHand},
    {"LEFTFOOT", eCharacterGroupLeftFoot},  {"RIGHTFOOT", eCharacterGroupRightFoot},
    {"PROPS", eCharacterGroupProps, false},
};
/// Before version 6 only, and apart from the others.
inline constexpr CharacterGroupBlock kGameModeParentBlock = {"GAMEMODEPARENT", eCharacterGroupGameModeParent,
                                                             false};

/// The offsets of a link: three fields each, "TOFFSETX" to "TOFFSETZ".
struct CharacterOffset {
    const char* Name;
    KOzaVector4 KOzaCharacterLink::*Offset;
    double Neutral = 0;
    bool IsOld = true; ///< known before version 6
};
inline constexpr CharacterOffset kCharacterOffsets[] = {
    {"TOFFSET", &KOzaCharacterLink::mTranslationOffset},
    {"ROFFSET", &KOzaCharacterLink::mRotationOffset},
    {"SOFFSET", &KOzaCharacterLink::mScalingOffset, 1},
    {"PARENTROFFSET", &KOzaCharacterLink::mParentRotationOffset, 0, false},
};

/// "XMINENABLE" and its kin, and what they switch.
inline constexpr const char* kLimitFlags[2][3] = {{"XMINENABLE", "YMINENABLE", "ZMINENABLE"},
                                                  {"XMAXENABLE", "YMAXENABLE", "ZMAXENABLE"}};

struct EffectorFlag {
    const char* Name;
    bool KOzaEffector::*Flag;
};
inline constexpr EffectorFlag kEffectorFlags[] = {
    {"SHOW", &KOzaEffector::mShow},
    {"TACTIVE", &KOzaEffector::mTranslationActive},
    {"RACTIVE", &KOzaEffector::mRotationActive},
    {"CANDIDATE_TACTIVE", &KOzaEffector::mCandidateTranslationActive},
    {"CANDIDATE_RACTIVE", &KOzaEffector::mCandidateRotationActive},
};

/// The scene of a pose holds nodes and a character, and nothing that these do not need.
inline constexpr KStreamOptionsOza::EOption kPoseSceneOptionsOff[] = {
    KStreamOptionsOza::kNodeAttributes, KStreamOptionsOza::kMaterials, KStreamOptionsOza::kTextures,
    KStreamOptionsOza::kShapes,         KStreamOptionsOza::kGobos,     KStreamOptionsOza::kAnimation,
    KStreamOptionsOza::kGlobalSettings, KStreamOptionsOza::kPivots,    KStreamOptionsOza::kEmbedMedia,
};

inline KString GetAxisFieldName(const char* name, int axis) {
    const char letter[] = {static_cast<char>('X' + axis), '\0'};
    return KString(name) + letter;
}

} // namespace ozaplugins_200602
