/*
 * Holds the fixed table of solver parameters and the code that reads and works out their current
 * modes and values. A parameter is known by its row number, which serves both the definition in
 * the table and its entry in mParams. The constructor fills mParams from the table, the setters of
 * KOzaFilterSet then change single entries, and AutomaticParamSetup replaces the values of those
 * in automatic mode. It has to be called again after a change, since no setter does so. Parameters
 * form trees through their parent row, along which factors and the active state are looked up.
 */
#include "ozafilesdk/constraints/kozafilterset.h"

#include <cstring>
#include <iterator>

namespace ozaplugins_200602_KCharacterDef {

namespace {

// Brings a row into the form in which values are kept: a fraction is written here as 0 to 1 but
// stored as 0 to 100, while other units go in unchanged. So a maximum of 1 in a fraction row
// becomes 100, but the 0.25 of DisplacementMemory stays 0.25.
constexpr KFilterSetParamDefinition MakeParam(const char* name, int parent, int modeType, int unit, float min,
                                              float max, int defaultMode, float defaultValue,
                                              bool invert = false) {
    // Percentages are as exact as single precision makes them: 0.6 becomes 60.0000038, which files hold.
    const float scale = unit == KFilterSetParamDefinition::eFraction ? 100.0F : 1.0F;
    // The minimum is not scaled, which is right as long as fraction rows start at 0, as they do
    // now. A fraction row with another minimum would need the scale there too.
    return {name, parent, modeType, unit, min, max * scale, defaultMode, defaultValue * scale, invert};
}

/// Name, parent, mode type, unit, minimum, maximum, default mode and value.
constexpr KFilterSetParamDefinition gFilterSetInfo[] = {
    MakeParam("PullIterationCount", -1, 0, 6, 0, 30, 0, 10),
    MakeParam("Posture", -1, 0, 5, 0, 2, 0, 0),
    MakeParam("ForceActorSpace", -1, 1, 0, 0, 0, 0, 0),
    MakeParam("ScaleCompensation", -1, 2, 6, 1, 1000, 1, 100),
    MakeParam("HipsHeightCompensation", -1, 2, 3, -1000, 1000, 1, 0),
    MakeParam("AnkleHeightCompensation", -1, 2, 3, -1000, 1000, 1, 0),
    MakeParam("AnkleProximityCompensation", -1, 2, 3, -1000, 1000, 1, 0),
    MakeParam("MassCenterCompensation", -1, 1, 6, 0, 120, 1, 80),
    MakeParam("ApplyLimits", -1, 1, 0, 0, 100, 0, 0),
    MakeParam("ChestReduction", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CollarReduction", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("NeckReduction", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("HeadReduction", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLeftAnkle", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("ReachActorRightAnkle", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("ReachActorLeftKnee", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorRightKnee", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorChest", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorHead", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLeftWrist", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorRightWrist", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLeftElbow", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorRightElbow", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLeftFingerBase", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorRightFingerBase", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLeftToesBase", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorRightToesBase", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLeftFingerBaseRotation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorRightFingerBaseRotation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLeftToesBaseRotation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorRightToesBaseRotation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLeftAnkleRotationRotation", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("ReachActorRightAnkleRotation", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("ReachActorHeadRotation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLeftWristRotation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorRightWristRotation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorChestRotation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ReachActorLowerChestRotation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("HipsTOffsetX", -1, 0, 3, -1000, 1000, 1, 0),
    MakeParam("HipsTOffsetY", -1, 0, 3, -1000, 1000, 1, 0),
    MakeParam("HipsTOffsetZ", -1, 0, 3, -1000, 1000, 1, 0),
    MakeParam("ChestTOffsetX", -1, 0, 3, -1000, 1000, 1, 0),
    MakeParam("ChestTOffsetY", -1, 0, 3, -1000, 1000, 1, 0),
    MakeParam("ChestTOffsetZ", -1, 0, 3, -1000, 1000, 1, 0),
    MakeParam("FloorContact", -1, 1, 0, 0, 0, 0, 0),
    MakeParam("FootBottomToAnkle", 44, 0, 3, 0, 10000, 1, 7.5F),
    MakeParam("FootBackToAnkle", 44, 0, 3, 0, 10000, 1, 4.5F),
    MakeParam("FootMiddleToAnkle", 44, 0, 3, 0, 10000, 1, 13),
    MakeParam("FootFrontToMiddle", 44, 0, 3, 0, 10000, 1, 7),
    MakeParam("FootInToAnkle", 44, 0, 3, 0, 10000, 1, 5),
    MakeParam("FootOutToAnkle", 44, 0, 3, 0, 10000, 1, 5),
    MakeParam("ContactSize", 44, 0, 6, 10, 1000, 1, 100),
    MakeParam("AutomaticToes", -1, 1, 0, 0, 0, 0, 0),
    MakeParam("FloorPivot", -1, 0, 5, 0, 3, 0, 0),
    MakeParam("ParamFootContactStiffness", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("HandFloorContact", -1, 1, 0, 0, 0, 0, 0),
    MakeParam("HandBottomToWrist", 55, 0, 3, 0, 10000, 1, 7.5F),
    MakeParam("HandBackToWrist", 55, 0, 3, 0, 10000, 1, 4.5F),
    MakeParam("HandMiddleToWrist", 55, 0, 3, 0, 10000, 1, 13),
    MakeParam("HandFrontToMiddle", 55, 0, 3, 0, 10000, 1, 7),
    MakeParam("HandInToWrist", 55, 0, 3, 0, 10000, 1, 5),
    MakeParam("HandOutToWrist", 55, 0, 3, 0, 10000, 1, 5),
    MakeParam("HandContactSize", 55, 0, 6, 10, 1000, 1, 100),
    MakeParam("AutomaticFingers", -1, 1, 0, 0, 0, 0, 0),
    MakeParam("HandFloorPivot", -1, 0, 5, 0, 3, 0, 0),
    MakeParam("ParamHandContactStiffness", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("RollExtractionMode", -1, 0, 5, 0, 2, 0, 0),
    MakeParam("LeftUpLegRoll", -1, 1, 1, 0, 1, 0, 0.6F),
    MakeParam("LeftLegRoll", -1, 1, 1, 0, 1, 0, 0.6F),
    MakeParam("RightUpLegRoll", -1, 1, 1, 0, 1, 0, 0.6F),
    MakeParam("RightLegRoll", -1, 1, 1, 0, 1, 0, 0.6F),
    MakeParam("LeftArmRoll", -1, 1, 1, 0, 1, 0, 0.6F),
    MakeParam("LeftForeArmRoll", -1, 1, 1, 0, 1, 0, 0.6F),
    MakeParam("RightArmRoll", -1, 1, 1, 0, 1, 0, 0.6F),
    MakeParam("RightForeArmRoll", -1, 1, 1, 0, 1, 0, 0.6F),
    MakeParam("Damping", -1, 0, 6, 0, 100, 0, 0),
    MakeParam("Orientation", 75, 2, 2, 0, 0.25F, 1, 0),
    MakeParam("Displacement", 75, 2, 6, 0, 100, 1, 0),
    MakeParam("DisplacementMemory", 77, 3, 2, 0, 0.25F, 0, 0),
    MakeParam("HipsDisplacementDamping", 77, 3, 6, 0, 100, 0, 0),
    MakeParam("AnkleDisplacementDamping", 77, 3, 6, 0, 100, 0, 0),
    MakeParam("WristDisplacementDamping", 77, 3, 6, 0, 100, 0, 0),
    MakeParam("Stabilization", -1, 0, 6, 0, 100, 0, 0),
    MakeParam("AnkleStabilizationTime", 82, 3, 2, 0, 1, 0, 0, true),
    MakeParam("AnkleStabilizationPerimeter", 82, 3, 3, 0, 15, 0, 0),
    MakeParam("AnkleStabilizationAngularPerimeter", 82, 2, 4, 0, 60, 1, 0),
    MakeParam("AnkleStabilizationFloorProximity", 82, 2, 3, 0, 10, 1, 0),
    MakeParam("AnkleStabilizationDamping", 82, 2, 2, 0, 10, 0, 0),
    MakeParam("AnkleStabilizationRecoveryTime", 82, 2, 2, 0, 1, 1, 0),
    MakeParam("CtrlPullLeftToeBase", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlPullLeftFoot", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("CtrlPullLeftKnee", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlPullRightToeBase", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlPullRightFoot", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("CtrlPullRightKnee", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlPullLeftFingerBase", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlPullLeftHand", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("CtrlPullLeftElbow", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlPullRightFingerBase", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlPullRightHand", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("CtrlPullRightElbow", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlChestPullLeftHand", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("CtrlChestPullRightHand", -1, 0, 1, 0, 1, 0, 1),
    MakeParam("CtrlPullHead", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlResistHipsPosition", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlEnforceGravity", -1, 0, 1, 0, 1, 0, 0.6F),
    MakeParam("CtrlResistHipsOrientation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlResistChestPosition", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlResistChestOrientation", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("CtrlResistLeftCollar", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistRightCollar", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistLeftKnee", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistMaximumExtensionLeftKnee", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistCompressionFactorLeftKnee", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistRightKnee", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistMaximumExtensionRightKnee", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistCompressionFactorRightKnee", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistLeftElbow", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistMaximumExtensionLeftElbow", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistCompressionFactorLeftElbow", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistRightElbow", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistMaximumExtensionRightElbow", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("CtrlResistCompressionFactorRightElbow", -1, 0, 1, 0, 1, 0, 0.5F),
    MakeParam("ParamCtrlSpineStiffness", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ParamCtrlNeckStiffness", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("Mirror", -1, 1, 0, 0, 100, 0, 0),
    MakeParam("GameMode", -1, 1, 0, 0, 100, 0, 0),
    MakeParam("ShoulderCorrection", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("LeftKneeKillPitch", -1, 1, 0, 0, 100, 0, 0),
    MakeParam("RightKneeKillPitch", -1, 1, 0, 0, 100, 0, 0),
    MakeParam("LeftElbowKillPitch", -1, 1, 0, 0, 100, 0, 0),
    MakeParam("RightElbowKillPitch", -1, 1, 0, 0, 100, 0, 0),
    MakeParam("HipsTranslationMode", -1, 0, 5, 0, 2, 0, 0),
    MakeParam("LeftShoulderFrontAngle", -1, 0, 4, 0, 180, 0, 150),
    MakeParam("LeftShoulderBackAngle", -1, 0, 4, 0, 180, 0, 150),
    MakeParam("LeftShoulderUpAngle", -1, 0, 4, 0, 180, 0, 150),
    MakeParam("LeftShoulderDownAngle", -1, 0, 4, 0, 180, 0, 150),
    MakeParam("RightShoulderFrontAngle", -1, 0, 4, 0, 180, 0, 150),
    MakeParam("RightShoulderBackAngle", -1, 0, 4, 0, 180, 0, 150),
    MakeParam("RightShoulderUpAngle", -1, 0, 4, 0, 180, 0, 150),
    MakeParam("RightShoulderDownAngle", -1, 0, 4, 0, 180, 0, 150),
    MakeParam("LeftHandThumbTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftHandIndexTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftHandMiddleTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftHandRingTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftHandPinkyTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftHandExtraFingerTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightHandThumbTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightHandIndexTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightHandMiddleTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightHandRingTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightHandPinkyTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightHandExtraFingerTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftFootThumbTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftFootIndexTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftFootMiddleTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftFootRingTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftFootPinkyTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("LeftFootExtraFingerTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightFootThumbTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightFootIndexTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightFootMiddleTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightFootRingTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightFootPinkyTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("RightFootExtraFingerTip", -1, 0, 3, 0, 1000, 0, 0.5F),
    MakeParam("FingerSolving", -1, 1, 0, 0, 0, 1, 0),
    MakeParam("HandContactType", -1, 0, 5, 0, 4, 0, 0),
    MakeParam("HandFingerContact", -1, 1, 0, 0, 0, 0, 0),
    MakeParam("HandFingerContactMode", -1, 0, 5, 0, 3, 0, 1),
    MakeParam("ParamHandFingerContactRollStiffness", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("FootContactType", -1, 0, 5, 0, 4, 0, 0),
    MakeParam("FootFingerContact", -1, 1, 0, 0, 0, 0, 0),
    MakeParam("FootFingerContactMode", -1, 0, 5, 0, 3, 0, 1),
    MakeParam("ParamFootFingerContactRollStiffness", -1, 0, 1, 0, 1, 0, 0),
    MakeParam("ContactBehaviour", -1, 0, 5, 0, 3, 0, 0),
    MakeParam("WriteReference", -1, 1, 0, 0, 0, 0, 0),
    MakeParam("SyncMode", -1, 1, 0, 0, 0, 1, 0),
};
// Loops and bounds tests rely on the count, so a row too few or too many must stop the build. The
// order of rows is not checked: a row inserted before FloorContact would shift it from 44 to 45,
// and the parent numbers 44, 55, 75, 77 and 82 would all have to follow. Parents must also stand
// before their children, as now, which keeps the walks towards the root from running in circles.
static_assert(std::size(gFilterSetInfo) == kFilterSetParamCount);

/// The definition of a parameter; an empty one outside the table.
const KFilterSetParamDefinition& GetInfo(int index) {
    // Static because a reference to it is returned, which must outlive the call. Its missing name
    // is what the accessors of KOzaFilterSet test to recognise an index outside the table.
    static constexpr KFilterSetParamDefinition none{};
    return index >= 0 && index < kFilterSetParamCount ? gFilterSetInfo[index] : none;
}

} // namespace

// Gives the first of kFilterSetParamCount rows. There is no closing row and no bounds test, so the
// caller has to keep to the count.
const KFilterSetParamDefinition* GetFilterSetInfo() { return gFilterSetInfo; }

// Automatic parameters also start with their plain default value; one derived from a parent
// appears only after AutomaticParamSetup.
KFilterSetBase::KFilterSetBase() {
    for (int i = 0; i < kFilterSetParamCount; ++i)
        mParams[i] = {gFilterSetInfo[i].DefaultMode, gFilterSetInfo[i].DefaultValue};
}

// The number for automatic depends on the mode type: it is 1 where 0 means off, and 0 where there
// is no off mode. A mode therefore can't be judged without its definition, and types without an
// automatic mode give false whatever their mode is.
bool KFilterSetBase::IsParamAuto(int index) const {
    const int modeType = GetInfo(index).ModeType;
    return (modeType == KFilterSetParamDefinition::eOffAutoUser && mParams[index].Mode == 1) ||
           (modeType == KFilterSetParamDefinition::eAutoUser && mParams[index].Mode == 0);
}

// The share, with 1.0 for 100 percent, that a parameter hands down to automatic children; -1 means
// that it has none. An automatic parameter takes it from its parent, any other from its own value.
// Whether a parameter is switched off plays no part here; IsParamActive answers that.
double KFilterSetBase::GetParamFact(int index) const {
    const KFilterSetParamDefinition& info = GetInfo(index);
    if (IsParamAuto(index)) {
        // Climbs until it meets a parameter that is not automatic. DisplacementMemory asks
        // Displacement, which passes on the factor of Damping while it is automatic itself, but
        // gives its own percentage once the user sets it.
        const double factor = info.Parent < 0 ? -1.0 : GetParamFact(info.Parent);
        // Inversion makes a value fall while its parent rises: 0.25 becomes 0.75. An inverted row
        // needs a parent that has a factor, because the -1 for none would turn into 2 and pass for
        // a real one.
        return info.Parent >= 0 && info.Invert ? 1.0 - factor : factor;
    }
    // Both units are divided by 100, since the table already holds fractions as percentages.
    // Lengths, times and angles have no natural share and so give -1.
    const bool isPercentage =
        info.Unit == KFilterSetParamDefinition::eFraction || info.Unit == KFilterSetParamDefinition::ePercent;
    return isPercentage ? mParams[index].Value / 100.0 : -1.0;
}

// Overwrites the value of each automatic parameter that has a unit, so a value set by hand is lost
// there, while those in other modes keep theirs. The order of the loop doesn't matter:
// GetParamFact never reads the value of an automatic parent, only that of the one where the climb
// ends.
void KFilterSetBase::AutomaticParamSetup() {
    for (int i = 0; i < kFilterSetParamCount; ++i) {
        const KFilterSetParamDefinition& info = gFilterSetInfo[i];
        if (info.Unit == KFilterSetParamDefinition::eNoUnit || !IsParamAuto(i))
            continue;
        const double factor = GetParamFact(i);
        // Spreads the factor over the range: 0.5 gives DisplacementMemory, from 0 to 0.25, the
        // value 0.125, and 0.25 gives AnkleStabilizationPerimeter, from 0 to 15, the value 3.75. A
        // negative factor, as for ScaleCompensation, which has no parent, leads to the default,
        // there 100. Factors above 1 are not cut off, so a parent beyond 100 percent takes the
        // child beyond its maximum.
        mParams[i].Value = factor >= 0.0 ? info.Min + factor * (info.Max - info.Min) : info.DefaultValue;
    }
}

// Looks from the parameter up through its parents for one that is switched off. A negative index,
// which is also the parent of a root, ends the loop and counts as active.
bool KFilterSetBase::IsParamActive(int index) const {
    for (; index >= 0; index = GetInfo(index).Parent) {
        const int modeType = GetInfo(index).ModeType;
        // A parameter without modes can't be switched off, and it ends the search: what stands
        // above it is not asked.
        if (modeType == KFilterSetParamDefinition::eNoMode)
            return true;
        // Mode 0 means off except for the type that has no off mode, where it means automatic;
        // that one leaves the decision to its parent.
        if (modeType != KFilterSetParamDefinition::eAutoUser && mParams[index].Mode == 0)
            return false;
    }
    return true;
}

} // namespace ozaplugins_200602_KCharacterDef

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KCharacterDef;

const char* KOzaFilterSet::GetParameterName(int index) { return GetInfo(index).Name; }

// Compares exactly, including case. Counting down lets a failed search end at -1 by itself, and a
// null name starts there, so that it never reaches strcmp.
int KOzaFilterSet::GetParameterIndex(const char* name) {
    int index = name ? kFilterSetParamCount - 1 : -1;
    while (index >= 0 && std::strcmp(gFilterSetInfo[index].Name, name) != 0)
        --index;
    return index;
}

// These six read the table alone, so they tell nothing about what is currently set. An index
// outside it gives the fields of the empty definition.
int KOzaFilterSet::GetParameterModeType(int index) { return GetInfo(index).ModeType; }
int KOzaFilterSet::GetParameterDefaultMode(int index) { return GetInfo(index).DefaultMode; }
int KOzaFilterSet::GetParameterUnit(int index) { return GetInfo(index).Unit; }
double KOzaFilterSet::GetParameterDefaultValue(int index) { return GetInfo(index).DefaultValue; }
double KOzaFilterSet::GetParameterMinValue(int index) { return GetInfo(index).Min; }
// For a fraction this is 100, not 1, in line with the values that the accessors below take and
// return.
double KOzaFilterSet::GetParameterMaxValue(int index) { return GetInfo(index).Max; }

// Ignores without notice a mode that the parameter doesn't have, so a caller who must know has to
// read it back.
void KOzaFilterSet::SetParameterMode(int index, int mode) {
    // Number of modes by mode type, so the types in the table must stay within 0 to 3. Mode 2 is
    // accepted for ScaleCompensation, of type 2, but not for FloorContact, of type 1. Type 0
    // accepts none, so HipsTOffsetX keeps its default mode 1.
    constexpr int modeCounts[] = {0, 2, 3, 2};
    // The name is tested first, so that an index outside the table reaches neither the counts nor
    // mParams.
    if (GetInfo(index).Name && mode >= 0 && mode < modeCounts[GetInfo(index).ModeType])
        mParams[index].Mode = mode;
}

// The 0 for an unknown index is also a valid mode, so the answer alone doesn't show that the index
// was wrong.
int KOzaFilterSet::GetParameterMode(int index) const { return GetInfo(index).Name ? mParams[index].Mode : 0; }

// The last argument has no effect. The value is stored without being held to minimum and maximum,
// and the mode stays as it is: for an automatic parameter with a unit, the value lasts only until
// the next AutomaticParamSetup.
void KOzaFilterSet::SetParameterValue(int index, double value, int) {
    if (GetInfo(index).Name)
        mParams[index].Value = value;
}

double KOzaFilterSet::GetParameterValue(int index, int) const {
    return GetInfo(index).Name ? mParams[index].Value : 0.0;
}

} // namespace ozaplugins_200602
