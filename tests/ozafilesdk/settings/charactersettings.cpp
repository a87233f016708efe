/*
 * Lists the settings of a character: its properties, its control set with links and handles, and
 * two settings for each body part. A setting pairs a function that changes a value with one that
 * tells it as text, so that a test can change a character, pass it on and compare the texts. The
 * functions reach the character through a reference and read it when they are called, so the
 * character has to outlive the list.
 */
#include "ozafilesdk/constraints/kozacharacter.h"
#include "tests/ozafilesdk/settings/settingtables.h"

namespace ozaplugins_200602 {

namespace {

// Body parts. All get the same values, and tell each for itself.

void ChangeOffsets(KOzaCharacterLink& link) {
    // The numbers differ from one member to the next, so that members exchanged on the way show up
    // in the text.
    link.mTemplateName = "Arm";
    link.mTranslationOffset = {1, 2, 3, 1};
    link.mRotationOffset = {10, 20, 30, 1};
    link.mScalingOffset = {2, 3, 4, 1};
}
std::string TellOffsets(const KOzaCharacterLink& link) {
    return ToTexts(link.mTemplateName, link.mTranslationOffset, link.mRotationOffset, link.mScalingOffset);
}

void ChangeSpace(KOzaCharacterLink& link) {
    link.mParentRotationOffset = {40, 50, 60, 1};
    link.mHasRotationSpace = true;
    link.mRotationLimits.SetLimitMinActive(true, true, true);
    link.mRotationLimits.SetLimitMaxActive(true, true, true);
    // Each lower limit stays below its upper one, -1 to 4, -2 to 5 and -3 to 6, so the ranges are
    // not empty.
    link.mRotationLimits.SetLimitMin({-1, -2, -3, 0});
    link.mRotationLimits.SetLimitMax({4, 5, 6, 0});
    link.mPreRotation = {15, 25, 35, 1};
    link.mPostRotation = {45, 55, 65, 1};
    link.mRotationOrder = 3;
    link.mAxisLength = 7;
}
std::string TellSpace(const KOzaCharacterLink& link) {
    // The two getters write the flags into their arguments, so both have to run before ToTexts
    // reads the arrays.
    bool min[3], max[3];
    link.mRotationLimits.GetLimitMinActive(min[0], min[1], min[2]);
    link.mRotationLimits.GetLimitMaxActive(max[0], max[1], max[2]);
    return ToTexts(link.mParentRotationOffset, link.mHasRotationSpace, min[0], min[1], min[2], max[0], max[1],
                   max[2], link.mRotationLimits.GetLimitMin(), link.mRotationLimits.GetLimitMax(),
                   link.mPreRotation, link.mPostRotation, link.mRotationOrder, link.mAxisLength);
}

// Makes one setting out of a pair of functions that know nothing of the character. Two settings
// share the link of one id, so a change reads the link, alters its own members and writes the
// whole link back. Setting a fresh link instead would wipe out what the other setting has changed.
Setting GetPartSetting(KOzaCharacter& character, ECharacterNodeId id, const std::string& name,
                       void (*change)(KOzaCharacterLink&), std::string (*tell)(const KOzaCharacterLink&)) {
    const auto getLink = [&character, id] {
        KOzaCharacterLink link;
        character.GetCharacterLink(id, &link);
        return link;
    };
    // The lambdas take getLink as a copy, since it is a local of this function; the copy still
    // refers to the same character.
    return {name,
            [&character, id, getLink, change] {
                KOzaCharacterLink link = getLink();
                change(link);
                character.SetCharacterLink(id, link);
            },
            [getLink, tell] { return tell(getLink()); }};
}

// The control set. The node of the first body part controls everything.

constexpr SettingRow<KOzaControlSet> kControlSetRows[] = {
    {K_SETTING(Type, KOzaControlSet::EType(2))},
    {K_SETTING(UseAxis, false)},
    {K_SETTING(LockTransform, true)},
    {K_SETTING(Lock3DPick, true)},
};

// Both ends of the range count. TellHandles(character, 1, 1) reads set 1 alone, and the row for
// the handle sets begins at 2, so no set is told twice.
std::string TellHandles(KOzaCharacter& character, int firstSet, int lastSet) {
    std::string text;
    for (int set = firstSet; set <= lastSet; ++set) {
        // Cleared for each set, so that a set for which the call stores nothing does not repeat
        // the node of the set before.
        KOzaNode* node = nullptr;
        character.GetControlSet().GetEffectorAux(EEffectorNodeId(7), &node, EEffectorSetId(set));
        text += ToTexts(node);
    }
    return text;
}

constexpr SettingRow<KOzaCharacter> kControlRows[] = {
    {"Controls",
     [](KOzaCharacter& character) {
         // The node is looked up when the change runs, not when the list is made. By then the
         // character needs at least one node.
         character.GetControlSet().SetControlSetLink(ECharacterNodeId(5), {character.GetNodes()[0], "Leg"});
     },
     [](KOzaCharacter& character) {
         KOzaControlSetLink link;
         character.GetControlSet().GetControlSetLink(ECharacterNodeId(5), &link);
         return ToTexts(link.mNode, link.mTemplateName);
     }},
    {"Handles",
     [](KOzaCharacter& character) {
         KOzaNode* node = character.GetNodes()[0];
         character.GetControlSet().SetEffector(EEffectorNodeId(7), {node, false, true, true, true, true});
         character.GetControlSet().SetEffectorAux(EEffectorNodeId(7), node, EEffectorSetId(1));
     },
     [](KOzaCharacter& character) {
         KOzaEffector handle;
         character.GetControlSet().GetEffector(EEffectorNodeId(7), &handle);
         return ToTexts(handle.mNode, handle.mShow, handle.mTranslationActive, handle.mRotationActive,
                        handle.mCandidateTranslationActive, handle.mCandidateRotationActive) +
                TellHandles(character, 1, 1);
     }},
    {"HandleSets",
     [](KOzaCharacter& character) {
         for (int set = 2; set <= kEffectorSetCount; ++set)
             character.GetControlSet().SetEffectorAux(EEffectorNodeId(7), character.GetNodes()[0],
                                                      EEffectorSetId(set));
     },
     [](KOzaCharacter& character) { return TellHandles(character, 2, kEffectorSetCount); }},
    // The properties change it.
    {"Solver", kNoChange,
     [](KOzaCharacter& character) {
         std::string text;
         // The property settings call PropertiesToFilterSet after each change, and GetSettings
         // puts them ahead of these rows, so after ChangeAll this tells the changed parameters.
         for (int i = 0; i < KOzaFilterSet::GetParameterCount(); ++i)
             text += ToTexts(character.GetFilterSet().GetParameterMode(i),
                             character.GetFilterSet().GetParameterValue(i));
         return text;
     }},
};

} // namespace

// The names have to differ from one another, because FindDifferences looks values up by name in a
// map, which keeps the first of equal names. That is why each part puts its own name, or "Part"
// and its number, before "/Offsets" and "/Space".
Settings GetSettings(KOzaCharacter& character) {
    Settings settings = GetPropertySettings(character);
    Append(settings, GetSettings(character.GetControlSet(), kControlSetRows));
    Append(settings, GetSettings(character, kControlRows));
    for (int i = 0; i < kCharacterNodeCount; ++i) {
        const ECharacterNodeId id{i};
        const char* name = nullptr; // the floors below feet and hands have none
        const std::string part =
            KOzaCharacter::GetCharacterNodeNameFromNodeId(id, name) ? name : "Part" + std::to_string(i);
        settings.push_back(GetPartSetting(character, id, part + "/Offsets", ChangeOffsets, TellOffsets));
        settings.push_back(GetPartSetting(character, id, part + "/Space", ChangeSpace, TellSpace));
    }
    return settings;
}

} // namespace ozaplugins_200602
