/*
 * Holds the script commands that set up and question a solver's handle. The characterize command
 * parses comma-parted lists of nodes, creates a zelHandle node, gives it an attribute for each
 * listed setting, and connects joints, controls and effectors to its arrays through their message
 * plugs. The same command tells whether a handle has a given setting and, in edit mode, copies
 * effector numbers to the selected pivots. The remaining commands change nothing in the scene. Two
 * word lists steer the work: one names the attributes, the other numbers the effectors by
 * position.
 */
#include "host/commands.h"
#include "host/sceneaccess.h"

#include <algorithm>
#include <sstream>

namespace tavo {

namespace {

/// The solver's settings, each an attribute of its handles. One with a "*" has a mode, too.
const char* const kSettings =
    "PullIterationCount Posture ForceActorSpace* ScaleCompensation* HipsHeightCompensation* "
    "AnkleHeightCompensation* AnkleProximityCompensation* MassCenterCompensation* ApplyLimits* "
    "ChestReduction CollarReduction NeckReduction HeadReduction ReachActorLeftAnkle ReachActorRightAnkle "
    "ReachActorLeftKnee ReachActorRightKnee ReachActorChest ReachActorHead ReachActorLeftWrist "
    "ReachActorRightWrist ReachActorLeftElbow ReachActorRightElbow ReachActorLeftFingerBase "
    "ReachActorRightFingerBase ReachActorLeftToesBase ReachActorRightToesBase "
    "ReachActorLeftFingerBaseRotation ReachActorRightFingerBaseRotation ReachActorLeftToesBaseRotation "
    "ReachActorRightToesBaseRotation ReachActorLeftAnkleRotationRotation ReachActorRightAnkleRotation "
    "ReachActorHeadRotation ReachActorLeftWristRotation ReachActorRightWristRotation "
    "ReachActorChestRotation ReachActorLowerChestRotation HipsTOffsetX HipsTOffsetY HipsTOffsetZ "
    "ChestTOffsetX ChestTOffsetY ChestTOffsetZ FloorContact* FootBottomToAnkle FootBackToAnkle "
    "FootMiddleToAnkle FootFrontToMiddle FootInToAnkle FootOutToAnkle ContactSize AutomaticToes* "
    "FloorPivot ParamFootContactStiffness HandFloorContact* HandBottomToWrist HandBackToWrist "
    "HandMiddleToWrist HandFrontToMiddle HandInToWrist HandOutToWrist HandContactSize AutomaticFingers* "
    "HandFloorPivot ParamHandContactStiffness RollExtractionMode LeftUpLegRoll* LeftLegRoll* "
    "RightUpLegRoll* RightLegRoll* LeftArmRoll* LeftForeArmRoll* RightArmRoll* RightForeArmRoll* Damping "
    "Orientation* Displacement* DisplacementMemory* HipsDisplacementDamping* AnkleDisplacementDamping* "
    "WristDisplacementDamping* Stabilization AnkleStabilizationTime* AnkleStabilizationPerimeter* "
    "AnkleStabilizationAngularPerimeter* AnkleStabilizationFloorProximity* AnkleStabilizationDamping* "
    "AnkleStabilizationRecoveryTime* CtrlPullLeftToeBase CtrlPullLeftFoot CtrlPullLeftKnee "
    "CtrlPullRightToeBase CtrlPullRightFoot CtrlPullRightKnee CtrlPullLeftFingerBase CtrlPullLeftHand "
    "CtrlPullLeftElbow CtrlPullRightFingerBase CtrlPullRightHand CtrlPullRightElbow CtrlChestPullLeftHand "
    "CtrlChestPullRightHand CtrlPullHead CtrlResistHipsPosition CtrlEnforceGravity "
    "CtrlResistHipsOrientation CtrlResistChestPosition CtrlResistChestOrientation CtrlResistLeftCollar "
    "CtrlResistRightCollar CtrlResistLeftKnee CtrlResistMaximumExtensionLeftKnee "
    "CtrlResistCompressionFactorLeftKnee CtrlResistRightKnee CtrlResistMaximumExtensionRightKnee "
    "CtrlResistCompressionFactorRightKnee CtrlResistLeftElbow CtrlResistMaximumExtensionLeftElbow "
    "CtrlResistCompressionFactorLeftElbow CtrlResistRightElbow CtrlResistMaximumExtensionRightElbow "
    "CtrlResistCompressionFactorRightElbow ParamCtrlSpineStiffness ParamCtrlNeckStiffness Mirror* "
    "GameMode* ShoulderCorrection LeftKneeKillPitch* RightKneeKillPitch* LeftElbowKillPitch* "
    "RightElbowKillPitch* HipsTranslationMode LeftShoulderFrontAngle LeftShoulderBackAngle "
    "LeftShoulderUpAngle LeftShoulderDownAngle RightShoulderFrontAngle RightShoulderBackAngle "
    "RightShoulderUpAngle RightShoulderDownAngle LeftHandThumbTip LeftHandIndexTip LeftHandMiddleTip "
    "LeftHandRingTip LeftHandPinkyTip LeftHandExtraFingerTip RightHandThumbTip RightHandIndexTip "
    "RightHandMiddleTip RightHandRingTip RightHandPinkyTip RightHandExtraFingerTip LeftFootThumbTip "
    "LeftFootIndexTip LeftFootMiddleTip LeftFootRingTip LeftFootPinkyTip LeftFootExtraFingerTip "
    "RightFootThumbTip RightFootIndexTip RightFootMiddleTip RightFootRingTip RightFootPinkyTip "
    "RightFootExtraFingerTip FingerSolving* HandContactType HandFingerContact* HandFingerContactMode "
    "ParamHandFingerContactRollStiffness FootContactType FootFingerContact* FootFingerContactMode "
    "ParamFootFingerContactRollStiffness ContactBehaviour WriteReference* SyncMode*";

/// The body part that an effector moves, in the order of the effectors' numbers.
const char* const kEffectors =
    "Hips LeftFoot RightFoot LeftHand RightHand LeftLeg RightLeg LeftForeArm RightForeArm Spine Neck "
    "LeftToeBase RightToeBase LeftArm RightArm Head LeftUpLeg RightUpLeg LeftFingerBase RightFingerBase "
    "LeftHandThumb1 LeftHandIndex1 LeftHandMiddle1 LeftHandRing1 LeftHandPinky1 LeftHandExtraFinger1 "
    "RightHandThumb1 RightHandIndex1 RightHandMiddle1 RightHandRing1 RightHandPinky1 "
    "RightHandExtraFinger1 LeftFootThumb1 LeftFootIndex1 LeftFootMiddle1 LeftFootRing1 LeftFootPinky1 "
    "LeftFootExtraFinger1 RightFootThumb1 RightFootIndex1 RightFootMiddle1 RightFootRing1 RightFootPinky1 "
    "RightFootExtraFinger1";

// Empty text gives no parts and a separator at the very end adds none, but two in a row leave an
// empty part between them: "a,,b," gives "a", "" and "b".
std::vector<std::string> Split(const std::string& text, char separator) {
    std::vector<std::string> parts;
    std::istringstream stream(text);
    for (std::string part; std::getline(stream, part, separator);)
        parts.push_back(part);
    return parts;
}

// MakeHandle names the mode attributes with this and Characterize looks them up with it, so both
// must keep using the same function.
std::string GetModeName(const std::string& setting) { return "mode" + setting; }

// The attribute is added to this one node, so MakeHandle has to go through the settings again for
// each new handle. Long and short name are the same.
void AddSetting(Node& handle, const std::string& name) {
    auto attribute = std::make_shared<Attribute>();
    attribute->name = attribute->shortName = name;
    attribute->isKeyable = true;
    handle.AddAttribute(attribute);
}

/// Connects the next element of one of the handle's arrays.
void Link(Node& node, Node& handle, const char* array, int index) {
    // The connection only says which node fills the element. AddPivots follows connections of this
    // kind from the node's message plug to reach an effector.
    GetScene().Connect(node["message"], handle[array].GetElement(index));
}

/// Reads "path x y z x y z x y z": translation, rotation in degrees and scale.
MMatrix ReadStance(const std::vector<std::string>& words) {
    // Nine numbers and the path before them make ten words. An extra blank between two of them
    // leaves an empty word, which counts too.
    if (words.size() != 10)
        throw ScriptError("characterize -sp: a stance takes nine numbers");
    double values[9];
    for (int value = 0; value < 9; ++value)
        values[value] = ReadNumber(words[std::size_t(value) + 1]);
    // The script gives degrees, while MEulerRotation takes radians.
    const MEulerRotation rotation(ToRadians(values[3]), ToRadians(values[4]), ToRadians(values[5]));
    // MMatrix multiplies row vectors, so the leftmost factor acts first: scale, then rotation,
    // then translation. With a scale of 2 and a translation of 5, a point at x 1 lands at 7; the
    // reverse order would put it at 12.
    return MMatrix::scaling({values[6], values[7], values[8]}) * rotation.asMatrix() *
           MMatrix::translation({values[0], values[1], values[2]});
}

/// An entry of a list, "path name": a node and what the command says of it.
struct Entry {
    // Not owned; the entry lives no longer than the command that read it.
    Node* node;
    // The path stays at index 0. What follows starts at 1: a part's name or, for a stance, the
    // first of its numbers.
    std::vector<std::string> words;
};

/// Entries are parted by commas. A missing node or name ends the command.
std::vector<Entry> ReadEntries(const CommandCall& call, const char* flag) {
    std::vector<Entry> entries;
    // An empty list gives no entries and is no error.
    for (const std::string& text : Split(call.Get(flag), ',')) {
        const auto words = Split(text, ' ');
        // This check must come before words[0] is read: the empty entry in "a Hips,,b Spine" has
        // no words at all.
        Require(words.size() > 1, "characterize: an entry takes a node and a name: " + text);
        entries.push_back({&RequireNode(words[0]), words});
    }
    return entries;
}

/// Joints, their controls and stances share an index.
Answer MakeHandle(const CommandCall& call) {
    // Read everything first: a command that fails leaves nothing behind.
    const auto joints = ReadEntries(call, "sk"), controls = ReadEntries(call, "fk"),
               effectors = ReadEntries(call, "ef");
    // Keyed by node, so that the joints find their stances whatever the order of the two lists. If
    // a node is given twice, emplace keeps the first stance.
    std::map<Node*, MMatrix> stances;
    for (const Entry& entry : ReadEntries(call, "sp"))
        stances.emplace(entry.node, ReadStance(entry.words));
    // The comparison becomes a number for the attribute: 1 for "quadruped", 0 for another word or
    // without the flag.
    const double posture = call.Has("posture") && call.Get("posture") == "quadruped";

    // The scene changes from here on, so new checks of the arguments belong above this line.
    Node& handle = *GetScene().CreateNode("zelHandle");
    for (const std::string& setting : Split(kSettings, ' ')) {
        // Without a star, find gives npos and substr keeps the whole word. So "Damping" adds one
        // attribute, while "FloorContact*" adds FloorContact and modeFloorContact.
        const std::string name = setting.substr(0, setting.find('*'));
        AddSetting(handle, name);
        if (name != setting)
            AddSetting(handle, GetModeName(name));
    }
    // This has to follow the loop, which adds the Posture attribute from the list.
    handle["Posture"].SetValue(posture);

    std::map<std::string, int> indexOfPart;
    for (const Entry& entry : joints) {
        // The map grows by one with each new part name, so as long as the names differ its size is
        // the next index: 0 for the first joint, 1 for the second.
        const int index = int(indexOfPart.size());
        // A node without this attribute is linked all the same.
        if (Plug* name = entry.node->FindPlug("#zelJointName"))
            name->SetValue(entry.words[1]);
        Link(*entry.node, handle, "joints", index);
        // A joint may go without a stance; its element is then not set. A stance for a node that
        // is not among the joints has no effect.
        if (const auto stance = stances.find(entry.node); stance != stances.end())
            handle["stancePoseMatrix"].GetElement(index).SetValue(stance->second);
        indexOfPart[entry.words[1]] = index;
    }
    // Needs the finished map of the joints. A control takes the index of the joint with the same
    // part name, and one whose part no joint has is left out.
    for (const Entry& entry : controls)
        if (const auto part = indexOfPart.find(entry.words[1]); part != indexOfPart.end())
            Link(*entry.node, handle, "fkjoints", part->second);
    const auto parts = Split(kEffectors, ' ');
    for (const Entry& entry : effectors) {
        // The position in the list is the number: Hips is 0, LeftFoot 1, LeftToeBase 11. Inserting
        // a name in the middle would renumber those after it.
        const auto part = std::find(parts.begin(), parts.end(), entry.words[1]);
        // An effector with an unknown part name keeps the number it has, but is still linked
        // below.
        if (Plug* number = entry.node->FindPlug("effectorID"); number && part != parts.end())
            number->SetValue(double(part - parts.begin()));
        Link(*entry.node, handle, "effectors", handle["effectors"].GetFreeIndex());
    }
    return {GetScriptName(handle)};
}

/// The selected pivots, connected to their effector already, take over its number.
Answer AddPivots() {
    // Goes from each pivot along its message connections to the effector. Nodes that feed no
    // "pivots" element or have no effectorID are passed over; with several effectors, the last one
    // visited gives the number.
    for (const Item& item : GetScene().selection)
        for (Plug* destination : (*item.node)["message"].GetDestinations())
            if (destination->GetAttribute().name == "pivots")
                if (Plug* number = item.node->FindPlug("effectorID"))
                    number->SetValue(destination->GetNode()["effectorID"].GetNumber());
    return {};
}

Answer Characterize(const CommandCall& call) {
    // A missing attribute is answered with this word, not with an error. A missing handle still
    // ends the command, through RequireNode.
    const std::string none = "NULL";
    const auto answerName = [&](const std::string& name) {
        return Answer{RequireNode(call.GetWord(0)).FindAttribute(name) ? name : none};
    };
    // Questions are settled first, so a command that asks one never gets as far as making a
    // handle.
    if (call.Has("attributeFromZELProperty"))
        return answerName(call.Get("attributeFromZELProperty"));
    // On a handle from MakeHandle only the starred settings have a mode: FloorContact is answered
    // with modeFloorContact, Posture with NULL.
    if (call.Has("attributeFromZELPropertyMode"))
        return answerName(GetModeName(call.Get("attributeFromZELPropertyMode")));
    // Making a handle is what is left when nothing else applies, so a new flag that only asks or
    // edits needs a branch before this.
    return call.IsEdit() ? AddPivots() : MakeHandle(call);
}

// Takes the command without looking at its arguments, so that scripts which issue it run on with
// an empty answer.
Answer Record(const CommandCall&) { return {}; }

} // namespace

// The table is built on the first call and lasts until the program ends, so the reference may be
// kept. Flags must be spelled here as in the functions that read them.
const CommandTable& GetSolverCommands() {
    static const CommandTable table = {
        {"characterize",
         "sk:1 ef:1 fk:1 sp:1 posture:1 apv attributeFromZELProperty:1:1 attributeFromZELPropertyMode:1:1",
         Characterize},

        // The solver's older commands leave their trace in the script's history only.
        {"ZELSetCharacterNodeLink", "ci:1 lti:1 li:1 nn:1", Record},
        {"ZELSetCharacterNodeLinkTRS", "ci:1 lti:1 li:1 t:3 r:3 s:3", Record},
        {"ZELCharacterize", "ci:1 keepTstance", Record},
    };
    return table;
}

} // namespace tavo
