/*
 * Keeps a character's settings as properties in step with the parameters of its filter set, driven
 * by one compile-time table of rows. Each row names a property, its type and its parameter; from
 * the rows come the property descriptions, the setters, and the copies in both directions. A new
 * value of a written setting goes through its setter into the property and on to the filter set,
 * while FilterSetToProperties and PropertiesToFilterSet carry over all settings that have a
 * parameter. The same rows translate between property names and parameter names. Connections to
 * the body parts' lists and to the control set are passed on to the character as they happen.
 */
#include "ozafilesdk/constraints/kozacharacterproperties.h"

#include "kbaselib/knumbertext.h"
#include "ozafilesdk/constraints/kozacharacter.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <iterator>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

/// One setting of a character: what property it is, which parameter of the filter set it shows, and what a
/// new value does.
struct KOzaSolverProperty {
    // The values serve as indexes, into the counters that number the rows and into the list of
    // property types in Describe, so their order must match that list.
    enum EValue : int { eSwitch, eNumber, eChoice, eOffset };
    // Marks a setting that the filter set knows nothing of, such as "Weight". Code that reads or
    // writes a parameter must test for it first, as -1 is no valid index.
    static constexpr int kNoParameter = -1;

    const char* Name;
    EValue Value;
    /// A vector shows this one and the next two.
    int Parameter = kNoParameter;
    /// Shows the parameter's mode, not its value.
    bool IsMode = false;
    /// Gives new values on to the filter set.
    bool IsWritten = false;
    std::uint32_t Flags = 0;
    std::uint32_t PropertyFlags = 0;
    // Used only by SetValue, for numbers. A number row that has a setter needs a real range,
    // because the default of 0 to 0 would clamp each new value to 0.
    double Min = 0.0;
    double Max = 0.0;
    KPropertyAsStringFunc AsString = nullptr;
    /// The position among the settings whose values are of the same type.
    int Place = 0;

    // Returns a changed copy, so that rows can be put together inside a constant expression. The
    // flags are added to those already there.
    constexpr KOzaSolverProperty WithFlags(std::uint32_t propertyFlags) const {
        KOzaSolverProperty row = *this;
        row.PropertyFlags |= propertyFlags;
        return row;
    }

    /// Calls the function with the typed property.
    template <typename Properties, typename Function>
    void Visit(Properties& properties, Function function) const {
        // Place counts within one type, so it is an index only into the array that Value selects.
        // The function must accept all four property types, since each branch is compiled for each
        // call.
        switch (Value) {
        case eSwitch:
            return function(properties.mSwitches[Place]);
        case eNumber:
            return function(properties.mNumbers[Place]);
        case eChoice:
            return function(properties.mChoices[Place]);
        case eOffset:
            return function(properties.mOffsets[Place]);
        }
    }

    KProperty& GetProperty(KOzaCharacterProperties& properties) const;
    void SetValue(KOzaCharacterProperties& properties, const void* value) const;
    void WriteToFilterSet(const KOzaCharacterProperties& properties, KOzaFilterSet& filterSet) const;
    void ReadFromFilterSet(KOzaCharacterProperties& properties, const KOzaFilterSet& filterSet) const;
};

namespace {

using Row = KOzaSolverProperty;

constexpr const char* kCharacterPosture[] = {"Biped", "Quadruped"};
constexpr const char* kCharacterOffAutoUser[] = {"Off", "Auto", "User"};
// Has no "Off", so "Auto" is entry 0 and "User" entry 1, against 1 and 2 in the list with three
// texts. A setting must name the list that fits its own numbers.
constexpr const char* kCharacterAutoUser[] = {"Auto", "User"};
constexpr const char* kCharacterRollExtractionMode[] = {"Relative", "Absolute"};
constexpr const char* kCharacterHipsTranslationMode[] = {"World Rigid", "Body Rigid"};
constexpr const char* kCharacterFingerContactMode[] = {"Sticky", "Spread", "Sticky & Spread"};
constexpr const char* kCharacterContactBehaviour[] = {"Never Sync", "Sync On Key", "Always Sync"};
constexpr const char* kFootFloorPivot[] = {"Auto", "Ankle", "Toes"};
constexpr const char* kHandFloorPivot[] = {"Auto", "Wrist", "Fingers"};
constexpr const char* kFootFloorContactType[] = {"Normal", "Ankle", "ToeBase", "Hoof"};
constexpr const char* kHandFloorContactType[] = {"Normal", "Wrist", "FingerBase", "Hoof"};

/// The text of a value, null for one without text.
template <const auto& Texts> const char* GetText(KPlug&, int value) { return KGetEnumText(Texts, value); }

// The kinds of settings.

constexpr Row Switch(const char* name, int parameter = Row::kNoParameter) {
    // A switch shows the mode of its parameter, not the value. Without a parameter, as for
    // "Active" and "Lock", it is not written and so gets no setter.
    return {.Name = name,
            .Value = Row::eSwitch,
            .Parameter = parameter,
            .IsMode = true,
            .IsWritten = parameter != Row::kNoParameter};
}
// The texts are a template argument so that each list has its own GetText function, whose plain
// address fits in a constant row.
template <const auto& Texts> constexpr Row Choice(const char* name, int parameter) {
    return {.Name = name,
            .Value = Row::eChoice,
            .Parameter = parameter,
            .IsWritten = true,
            .Flags = KPropertyInfo::kHasAsStringFunc,
            .AsString = GetText<Texts>};
}
// Shares its parameter with a number row: "ScaleCompensation" shows the value of parameter 3 and
// "ScaleCompensationMode" its mode.
template <const auto& Texts> constexpr Row ModeChoice(const char* name, int parameter) {
    Row row = Choice<Texts>(name, parameter);
    row.IsMode = true;
    return row;
}
// The range applies to new values that come through the setter; values read from the filter set
// are stored as they are.
constexpr Row Limited(const char* name, int parameter, double min, double max) {
    return {.Name = name,
            .Value = Row::eNumber,
            .Parameter = parameter,
            .IsWritten = true,
            .Min = min,
            .Max = max};
}
// The lower bound keeps a length that is set by hand above zero: 0 becomes 0.01.
constexpr Row Length(const char* name, int parameter) { return Limited(name, parameter, 0.01, 1000.0); }
// Has no setter, so a new value stays in the property until PropertiesToFilterSet writes it out.
constexpr Row Animated(const char* name, int parameter = Row::kNoParameter) {
    return {.Name = name, .Value = Row::eNumber, .Parameter = parameter, .Flags = KPropertyInfo::kAnimatable};
}
constexpr Row ReadOnly(const char* name, int parameter) {
    return Animated(name, parameter).WithFlags(kPropertyFlagReadOnly);
}
// Takes three parameters in a row. "HipsTOffset" covers 38 to 40 and "ChestTOffset" 41 to 43,
// which is why the next free one is 44.
constexpr Row Offset(const char* name, int firstParameter) {
    Row row = ReadOnly(name, firstParameter);
    row.Value = Row::eOffset;
    return row;
}

/// The settings with the indexes of their parameters, in the order in which files store them.
constexpr auto kSettings = [] {
    // The number of rows is deduced from the list. Besides the stored order, the position matters
    // in two places: "Active" must stay the first switch and "Weight" the first number, because
    // the constructor sets them by index.
    std::array rows{
        // Constraint.
        Switch("Active"),
        Switch("Lock"),
        Animated("Weight"),
        // General.
        Limited("PullIterationCount", 0, 0, 30),
        Choice<kCharacterPosture>("Posture", 1),
        Switch("ForceActorSpace", 2),
        // Compensation.
        Animated("ScaleCompensation", 3),
        ModeChoice<kCharacterOffAutoUser>("ScaleCompensationMode", 3),
        Animated("HipsHeightCompensation", 4),
        ModeChoice<kCharacterOffAutoUser>("HipsHeightCompensationMode", 4),
        Animated("AnkleHeightCompensation", 5),
        ModeChoice<kCharacterOffAutoUser>("AnkleHeightCompensationMode", 5),
        Animated("AnkleProximityCompensation", 6),
        ModeChoice<kCharacterOffAutoUser>("AnkleProximityCompensationMode", 6),
        ReadOnly("MassCenterCompensation", 7),
        Switch("ApplyLimits", 8),
        // Reductions.
        ReadOnly("ChestReduction", 9),
        ReadOnly("CollarReduction", 10),
        ReadOnly("NeckReduction", 11),
        ReadOnly("HeadReduction", 12),
        // Reach.
        ReadOnly("ReachActorLeftAnkle", 13),
        ReadOnly("ReachActorRightAnkle", 14),
        ReadOnly("ReachActorLeftKnee", 15),
        ReadOnly("ReachActorRightKnee", 16),
        ReadOnly("ReachActorChest", 17),
        ReadOnly("ReachActorHead", 18),
        ReadOnly("ReachActorLeftWrist", 19),
        ReadOnly("ReachActorRightWrist", 20),
        ReadOnly("ReachActorLeftElbow", 21),
        ReadOnly("ReachActorRightElbow", 22),
        ReadOnly("ReachActorLeftFingerBase", 23),
        ReadOnly("ReachActorRightFingerBase", 24),
        ReadOnly("ReachActorLeftToesBase", 25),
        ReadOnly("ReachActorRightToesBase", 26),
        ReadOnly("ReachActorLeftFingerBaseRotation", 27),
        ReadOnly("ReachActorRightFingerBaseRotation", 28),
        ReadOnly("ReachActorLeftToesBaseRotation", 29),
        ReadOnly("ReachActorRightToesBaseRotation", 30),
        ReadOnly("ReachActorLeftAnkleRotation", 31),
        ReadOnly("ReachActorRightAnkleRotation", 32),
        ReadOnly("ReachActorHeadRotation", 33),
        ReadOnly("ReachActorLeftWristRotation", 34),
        ReadOnly("ReachActorRightWristRotation", 35),
        ReadOnly("ReachActorChestRotation", 36),
        ReadOnly("ReachActorLowerChestRotation", 37),
        // Offsets.
        Offset("HipsTOffset", 38),
        Offset("ChestTOffset", 41),
        // Rolls.
        Animated("LeftUpLegRoll", 67),
        Switch("LeftUpLegRollMode", 67),
        Animated("LeftLegRoll", 68),
        Switch("LeftLegRollMode", 68),
        Animated("RightUpLegRoll", 69),
        Switch("RightUpLegRollMode", 69),
        Animated("RightLegRoll", 70),
        Switch("RightLegRollMode", 70),
        Animated("LeftArmRoll", 71),
        Switch("LeftArmRollMode", 71),
        Animated("LeftForeArmRoll", 72),
        Switch("LeftForeArmRollMode", 72),
        Animated("RightArmRoll", 73),
        Switch("RightArmRollMode", 73),
        Animated("RightForeArmRoll", 74),
        Switch("RightForeArmRollMode", 74),
        Choice<kCharacterRollExtractionMode>("RollExtractionMode", 66),
        // Floor contact of the feet.
        Switch("FootFloorContact", 44),
        Switch("FootAutomaticToes", 52),
        Choice<kFootFloorPivot>("FootFloorPivot", 53),
        Length("FootBottomToAnkle", 45),
        Length("FootBackToAnkle", 46),
        Length("FootMiddleToAnkle", 47),
        Length("FootFrontToMiddle", 48),
        Length("FootInToAnkle", 49),
        Length("FootOutToAnkle", 50),
        Length("FootContactSize", 51),
        ReadOnly("FootContactStiffness", 54),
        ReadOnly("FootFingerContactRollStiffness", 173),
        // Floor contact of the hands.
        Switch("HandFloorContact", 55),
        Switch("HandAutomaticFingers", 63),
        Choice<kHandFloorPivot>("HandFloorPivot", 64),
        Length("HandBottomToWrist", 56),
        Length("HandBackToWrist", 57),
        Length("HandMiddleToWrist", 58),
        Length("HandFrontToMiddle", 59),
        Length("HandInToWrist", 60),
        Length("HandOutToWrist", 61),
        Length("HandContactSize", 62),
        ReadOnly("HandContactStiffness", 65),
        ReadOnly("HandFingerContactRollStiffness", 169),
        // Pulls and resistances.
        ReadOnly("CtrlPullLeftToeBase", 89),
        ReadOnly("CtrlPullLeftFoot", 90),
        ReadOnly("CtrlPullLeftKnee", 91),
        ReadOnly("CtrlPullRightToeBase", 92),
        ReadOnly("CtrlPullRightFoot", 93),
        ReadOnly("CtrlPullRightKnee", 94),
        ReadOnly("CtrlPullLeftFingerBase", 95),
        ReadOnly("CtrlPullLeftHand", 96),
        ReadOnly("CtrlPullLeftElbow", 97),
        ReadOnly("CtrlPullRightFingerBase", 98),
        ReadOnly("CtrlPullRightHand", 99),
        ReadOnly("CtrlPullRightElbow", 100),
        ReadOnly("CtrlChestPullLeftHand", 101),
        ReadOnly("CtrlChestPullRightHand", 102),
        ReadOnly("CtrlPullHead", 103),
        ReadOnly("CtrlResistHipsPosition", 104),
        ReadOnly("CtrlEnforceGravity", 105),
        ReadOnly("CtrlResistHipsOrientation", 106),
        ReadOnly("CtrlResistChestPosition", 107),
        ReadOnly("CtrlResistChestOrientation", 108),
        ReadOnly("CtrlResistLeftCollar", 109),
        ReadOnly("CtrlResistRightCollar", 110),
        ReadOnly("CtrlResistLeftKnee", 111),
        ReadOnly("CtrlResistMaximumExtensionLeftKnee", 112),
        ReadOnly("CtrlResistCompressionFactorLeftKnee", 113),
        ReadOnly("CtrlResistRightKnee", 114),
        ReadOnly("CtrlResistMaximumExtensionRightKnee", 115),
        ReadOnly("CtrlResistCompressionFactorRightKnee", 116),
        ReadOnly("CtrlResistLeftElbow", 117),
        ReadOnly("CtrlResistMaximumExtensionLeftElbow", 118),
        ReadOnly("CtrlResistCompressionFactorLeftElbow", 119),
        ReadOnly("CtrlResistRightElbow", 120),
        ReadOnly("CtrlResistMaximumExtensionRightElbow", 121),
        ReadOnly("CtrlResistCompressionFactorRightElbow", 122),
        ReadOnly("CtrlSpineStiffness", 123),
        ReadOnly("CtrlNeckStiffness", 124),
        // Switches.
        Switch("MirrorMode", 125),
        ReadOnly("ShoulderCorrection", 127),
        Switch("LeftKneeKillPitch", 128),
        Switch("RightKneeKillPitch", 129),
        Switch("LeftElbowKillPitch", 130),
        Switch("RightElbowKillPitch", 131),
        Choice<kCharacterHipsTranslationMode>("HipsTranslationMode", 132),
        Switch("WriteReference", 175),
        Switch("SyncMode", 176).WithFlags(kPropertyFlagObjectList),
        // Damping.
        ReadOnly("Damping", 75),
        Animated("OrientationDamping", 76),
        ModeChoice<kCharacterOffAutoUser>("OrientationDampingMode", 76),
        Animated("DisplacementDamping", 77),
        ModeChoice<kCharacterOffAutoUser>("DisplacementDampingMode", 77),
        Animated("DisplacementMemory", 78),
        ModeChoice<kCharacterAutoUser>("DisplacementMemoryMode", 78),
        Animated("HipsDisplacementDamping", 79),
        ModeChoice<kCharacterAutoUser>("HipsDisplacementDampingMode", 79),
        Animated("AnkleDisplacementDamping", 80),
        ModeChoice<kCharacterAutoUser>("AnkleDisplacementDampingMode", 80),
        Animated("WristDisplacementDamping", 81),
        ModeChoice<kCharacterAutoUser>("WristDisplacementDampingMode", 81),
        // Stabilization.
        ReadOnly("Stabilization", 82),
        Animated("AnkleStabilizationTime", 83),
        ModeChoice<kCharacterAutoUser>("AnkleStabilizationTimeMode", 83),
        Animated("AnkleStabilizationPerimeter", 84),
        ModeChoice<kCharacterAutoUser>("AnkleStabilizationPerimeterMode", 84),
        Animated("AnkleStabilizationAngularPerimeter", 85),
        ModeChoice<kCharacterOffAutoUser>("AnkleStabilizationAngularPerimeterMode", 85),
        Animated("AnkleStabilizationFloorProximity", 86),
        ModeChoice<kCharacterOffAutoUser>("AnkleStabilizationFloorProximityMode", 86),
        Animated("AnkleStabilizationDamping", 87),
        ModeChoice<kCharacterOffAutoUser>("AnkleStabilizationDampingMode", 87),
        Animated("AnkleStabilizationRecoveryTime", 88),
        ModeChoice<kCharacterOffAutoUser>("AnkleStabilizationRecoveryTimeMode", 88),
        // Tips of fingers and toes.
        Length("LeftHandThumbTip", 141),
        Length("LeftHandIndexTip", 142),
        Length("LeftHandMiddleTip", 143),
        Length("LeftHandRingTip", 144),
        Length("LeftHandPinkyTip", 145),
        Length("LeftHandExtraFingerTip", 146),
        Length("RightHandThumbTip", 147),
        Length("RightHandIndexTip", 148),
        Length("RightHandMiddleTip", 149),
        Length("RightHandRingTip", 150),
        Length("RightHandPinkyTip", 151),
        Length("RightHandExtraFingerTip", 152),
        Length("LeftFootThumbTip", 153),
        Length("LeftFootIndexTip", 154),
        Length("LeftFootMiddleTip", 155),
        Length("LeftFootRingTip", 156),
        Length("LeftFootPinkyTip", 157),
        Length("LeftFootExtraFingerTip", 158),
        Length("RightFootThumbTip", 159),
        Length("RightFootIndexTip", 160),
        Length("RightFootMiddleTip", 161),
        Length("RightFootRingTip", 162),
        Length("RightFootPinkyTip", 163),
        Length("RightFootExtraFingerTip", 164),
        Switch("FingerSolving", 165),
        // Contact of the fingers.
        Switch("FootFingerContact", 171),
        Choice<kFootFloorContactType>("FootContactType", 170),
        Choice<kCharacterFingerContactMode>("FootFingerContactMode", 172),
        Switch("HandFingerContact", 167),
        Choice<kHandFloorContactType>("HandContactType", 166),
        Choice<kCharacterFingerContactMode>("HandFingerContactMode", 168),
        Choice<kCharacterContactBehaviour>("ContactBehaviour", 174),
    };
    // Numbers the rows separately for each type. "Active" and "Lock" become switches 0 and 1,
    // "Weight" and "PullIterationCount" numbers 0 and 1, and "Posture" choice 0.
    int counts[4] = {};
    for (Row& row : rows)
        row.Place = counts[row.Value]++;
    return rows;
}();
constexpr int kSettingCount = kSettings.size();

// Lets the constructor compare the rows of each type with the size of the array that holds their
// properties.
constexpr int CountSettings(Row::EValue value) { return std::ranges::count(kSettings, value, &Row::Value); }

/// The setter of one setting.
template <std::size_t Index> void SetSetting(KPlug& owner, const void* value) {
    // A setter is told only the owner and the value, so the row has to be part of the function
    // itself, hence one function per index. The cast holds because the constructor registers the
    // settings with the properties object as their owner.
    kSettings[Index].SetValue(static_cast<KOzaCharacterProperties&>(owner), value);
}

// Expands to one description per row, in the same order, so an index into kSettings is also an
// index into the result.
template <std::size_t... Indexes>
constexpr std::array<KPropertyDescription, sizeof...(Indexes)> Describe(std::index_sequence<Indexes...>) {
    // Indexed by EValue: switch, number, choice, offset.
    constexpr kPropertyType types[] = {kPropertyBool, kPropertyDouble, kPropertyEnum, kPropertyVector3D};
    return {KPropertyDescription{.Name = kSettings[Indexes].Name,
                                 .Type = types[kSettings[Indexes].Value],
                                 .Flags = kSettings[Indexes].Flags,
                                 .PropertyFlags = kSettings[Indexes].PropertyFlags,
                                 .Setter = kSettings[Indexes].IsWritten ? SetSetting<Indexes> : nullptr,
                                 .AsStringFunc = kSettings[Indexes].AsString}...};
}
constexpr auto kSettingDescriptions = Describe(std::make_index_sequence<kSettingCount>());

/// The descriptions of the body parts' lists.
struct KOzaLinkListDescriptions {
    // Builds names such as "HipsLink" for the slots. A body part without a name gets just "Link",
    // but the constructor of the properties never declares that list.
    KOzaLinkListDescriptions() {
        for (int i = 0; i < kCharacterNodeCount; ++i) {
            // The default stays in place when the lookup fails, as the lookup then leaves the
            // pointer alone.
            const char* name = "";
            KOzaCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId(i), name);
            std::snprintf(Names[i], sizeof(Names[i]), "%sLink", name);
            Lists[i] = KOzaSlotList::Describe(Names[i]);
        }
    }

    // The texts are kept beside the descriptions made from them, so both live equally long. The
    // longest, "GameModeParentRightShoulderRollLink", takes 36 characters with its end mark;
    // snprintf would cut anything above 40.
    char Names[kCharacterNodeCount][40];
    KPropertyDescription Lists[kCharacterNodeCount];
};

} // namespace

// One setting.

KProperty& KOzaSolverProperty::GetProperty(KOzaCharacterProperties& properties) const {
    // Each typed property converts to the common base, whose address is kept. It is set in every
    // case, because a row's Value is one of the four that Visit handles.
    KProperty* found = nullptr;
    Visit(properties, [&](KProperty& property) { found = &property; });
    return *found;
}

// The common part of all setters. It limits and stores the value, then passes it to the filter
// set, so both hold the same number. It runs only for written rows, which all have a parameter.
void KOzaSolverProperty::SetValue(KOzaCharacterProperties& properties, const void* value) const {
    Visit(properties, [&]<typename T>(KPropertyTemplate<T>& property) {
        // The address carries no type, so it must point to a value of the property's own type.
        T newValue = *static_cast<const T*>(value);
        // Only numbers have a range. A "PullIterationCount" of 50 is stored as 30, and the filter
        // set also receives 30, since the limit is applied before either of them sees the value.
        if constexpr (std::is_same_v<T, double>)
            newValue = std::clamp(newValue, Min, Max);
        property.SetStoredValue(newValue);
    });
    WriteToFilterSet(properties, properties.GetKOzaCharacter()->GetFilterSet());
}

// Sends the stored value, not an evaluated one, and does not apply the range. The row must have a
// parameter.
void KOzaSolverProperty::WriteToFilterSet(const KOzaCharacterProperties& properties,
                                          KOzaFilterSet& filterSet) const {
    Visit(properties, [&]<typename T>(const KPropertyTemplate<T>& property) {
        const T& value = property.GetStoredValue();
        // The vector is handled first, at compile time, because the casts to int further down
        // would not compile for it.
        if constexpr (std::is_same_v<T, KgeTVector>) {
            for (int i = 0; i < 3; ++i)
                filterSet.SetParameterValue(Parameter + i, value[i]);
        } else if (IsMode) {
            // Switches end here as 0 or 1, and mode choices as their number. The value of the same
            // parameter is left alone, as it belongs to another row.
            filterSet.SetParameterMode(Parameter, static_cast<int>(value));
        } else if constexpr (std::is_same_v<T, int>) {
            // A choice without a mode is sent as an unsigned number, so -1 leaves as 4294967295.
            // ReadFromFilterSet goes through 64 bits for that reason, and narrowing to int gives
            // -1 again.
            filterSet.SetParameterValue(Parameter, static_cast<unsigned>(value));
        } else {
            // In practice only numbers come here, because each switch is a mode; the branch is
            // still compiled for switches.
            filterSet.SetParameterValue(Parameter, value);
        }
    });
}

// The reverse of WriteToFilterSet, with the same choice between mode and value. The row must have
// a parameter here too.
void KOzaSolverProperty::ReadFromFilterSet(KOzaCharacterProperties& properties,
                                           const KOzaFilterSet& filterSet) const {
    // One double serves modes and values alike; for an offset it is the first of three components.
    const double number =
        IsMode ? filterSet.GetParameterMode(Parameter) : filterSet.GetParameterValue(Parameter);
    Visit(properties, [&]<typename T>(KPropertyTemplate<T>& property) {
        // A switch becomes true for any mode other than 0, so modes 1 and 2 look the same in it.
        // Writing such a switch back sends 1.
        T value;
        if constexpr (std::is_same_v<T, KgeTVector>)
            value = {number, filterSet.GetParameterValue(Parameter + 1),
                     filterSet.GetParameterValue(Parameter + 2)};
        else if constexpr (std::is_same_v<T, int>)
            value = static_cast<int>(kDoubleToInteger<std::int64_t>(number));
        else
            value = static_cast<T>(number);

        // A setter would write its own idea of the value back.
        if (IsWritten)
            property.SetStoredValue(value);
        else
            property.SetData(&value);
    });
}

// All of them.

K_DEFINE_CLASS(KOzaCharacterProperties, KOzaConstraintProperty)

KOzaCharacterProperties::KOzaCharacterProperties(KOzaCharacter& owner) : KOzaConstraintProperty(owner) {
    // The sizes of the arrays are fixed in the class, while Place comes from the rows. A row added
    // without enlarging its array would index past the end, and one removed would leave a property
    // without a description; both stop the build here.
    static_assert(CountSettings(Row::eSwitch) == std::extent_v<decltype(mSwitches)>);
    static_assert(CountSettings(Row::eNumber) == std::extent_v<decltype(mNumbers)>);
    static_assert(CountSettings(Row::eChoice) == std::extent_v<decltype(mChoices)>);
    static_assert(CountSettings(Row::eOffset) == std::extent_v<decltype(mOffsets)>);
    static constexpr KPropertyRow objectLists[] = {
        K_OBJECT_LIST_PROPERTY(KOzaCharacterProperties, SourceObject, 1).OfOwner(),
        K_OBJECT_LIST_PROPERTY(KOzaCharacterProperties, DestinationObject, 1).OfDestinations().OfOwner(),
        K_OBJECT_LIST_PROPERTY(KOzaCharacterProperties, Actor, 1),
        K_OBJECT_LIST_PROPERTY(KOzaCharacterProperties, Character, 1),
        K_OBJECT_LIST_PROPERTY(KOzaCharacterProperties, ControlSet, 1),
    };
    // Built once, when the first character is made, and shared by all later ones. The names are
    // put together at run time, so this table cannot be a constant expression like the settings.
    static const KOzaLinkListDescriptions linkLists;

    // Room for the largest case; the four floor nodes have no name and get no list, so a few
    // entries stay free.
    ReserveProperties(kSettingCount + kCharacterNodeCount + std::size(objectLists));
    // Adds the settings in the order of the rows, which makes that order the one of the property
    // list.
    for (int i = 0; i < kSettingCount; ++i) {
        KProperty& property = kSettings[i].GetProperty(*this);
        // The owner given here is what SetSetting later casts back to KOzaCharacterProperties.
        property.SetPropertyInfo(kSettingDescriptions[i], this);
        PropertyAddToList(&property);
    }

    // "Active" and "Weight" are the first of their types; all others show the filter set.
    mSwitches[0].SetStoredValue(true);
    mNumbers[0].SetStoredValue(100.0);
    // Reads through the owner, so the character's filter set must already exist when this
    // constructor runs. It also has to follow the loop that describes the properties. "Active" and
    // "Weight" have no parameter and keep the values just set.
    FilterSetToProperties();

    // The node id is handed over as the slot, and PlugNotify turns the slot back into the id.
    // Nodes without a name are skipped, and SetLinkListNode later finds their lists undeclared.
    for (int i = 0; i < kCharacterNodeCount; ++i) {
        const char* name;
        if (KOzaCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId(i), name))
            mLinkLists[i].Declare(linkLists.Lists[i], *this, i, 1);
    }
    DeclareProperties(*this, objectLists);
}

// The cast holds because the only constructor here takes a KOzaCharacter as the owner.
KOzaCharacter* KOzaCharacterProperties::GetKOzaCharacter() { return static_cast<KOzaCharacter*>(&mOwner); }

void KOzaCharacterProperties::FilterSetToProperties() {
    // Whoever hears of a value may end the character.
    KPlugWatch watch(this);
    // The watch is asked before each setting, and the filter set is fetched anew only after that,
    // so nothing of an ended character is touched. The loop itself reads only constant rows and
    // can run to its end.
    for (const Row& setting : kSettings) {
        if (setting.Parameter != Row::kNoParameter && watch.IsAlive())
            setting.ReadFromFilterSet(*this, GetKOzaCharacter()->GetFilterSet());
    }
}

// Also covers the settings without a setter, whose new values get to the filter set by this way.
// Needs no watch, as it changes no property and so tells nobody of a new value.
void KOzaCharacterProperties::PropertiesToFilterSet() {
    for (const Row& setting : kSettings) {
        if (setting.Parameter != Row::kNoParameter)
            setting.WriteToFilterSet(*this, GetKOzaCharacter()->GetFilterSet());
    }
}

// Works in two passes: first all stored values, then the animated flags. The values are complete
// before anyone can hear of a flag and react. It does not write to the filter set;
// PropertiesToFilterSet does that.
void KOzaCharacterProperties::CopySettingsFrom(KOzaCharacterProperties& source) {
    for (const Row& setting : kSettings) {
        // Both visits use the same row, so at run time the two types are equal. The compiler still
        // builds every pairing of types, and the type test leaves the mixed ones empty.
        setting.Visit(*this, [&]<typename T>(KPropertyTemplate<T>& property) {
            setting.Visit(source, [&]<typename Source>(const KPropertyTemplate<Source>& sourceProperty) {
                if constexpr (std::is_same_v<T, Source>)
                    property.SetStoredValue(sourceProperty.GetStoredValue());
            });
        });
    }

    // Whoever hears that a setting is animated may end one of the characters.
    KPlugWatch watch(this, &source);
    // Asks the watch at the start of each round, because the flag changed in the round before may
    // have ended either character, and the next line reads from both.
    for (const Row& setting : kSettings) {
        if (!watch.IsAlive())
            return;
        const bool isAnimated = setting.GetProperty(source).IsAnimated();
        // The flag is changed only where it differs, so that settings which already agree cause no
        // notice.
        if (KProperty& property = setting.GetProperty(*this); property.IsAnimated() != isAnimated)
            property.ModifyPropertyFlag(kPropertyFlagAnimated, isAnimated);
    }
}

// Which properties show a parameter.

bool KOzaCharacter::GetPropertyNameAndModeNameAndIndexFromFilterSetName(const char*& propertyName,
                                                                        const char*& modeName, int& component,
                                                                        const char* filterSetName) const {
    // A negative index stands for an unknown name and matches no row below.
    const int parameter = KOzaFilterSet::GetParameterIndex(filterSetName);
    const Row* valueSetting = nullptr;
    const Row* modeSetting = nullptr;
    for (const Row& setting : kSettings) {
        // An offset answers for three parameters, any other row for one. Parameter 39 lies in 38
        // to 40 and so finds "HipsTOffset". Rows without a parameter end at -1 and never match.
        const int last = setting.Parameter + (setting.Value == Row::eOffset ? 2 : 0);
        if (parameter >= 0 && parameter >= setting.Parameter && parameter <= last)
            (setting.IsMode ? modeSetting : valueSetting) = &setting;
    }
    // One of the two is enough. Parameter 3 has both names, while parameter 2 has only the mode
    // name "ForceActorSpace"; the missing name is then given as null.
    if (!valueSetting && !modeSetting)
        return false;
    propertyName = valueSetting ? valueSetting->Name : nullptr;
    modeName = modeSetting ? modeSetting->Name : nullptr;
    // The distance from the first parameter: 39 - 38 = 1, the second component of "HipsTOffset".
    // It is 0 when only a mode was found.
    component = valueSetting ? parameter - valueSetting->Parameter : 0;
    return true;
}

bool KOzaCharacter::GetFilterSetNameFromPropertyNameOrModeAndIndex(const char*& filterSetName,
                                                                   const char* name, int component) const {
    // Cleared first, so a failed search leaves null and the result can be read from the pointer.
    filterSetName = nullptr;
    for (const Row& setting : kSettings) {
        const int componentCount = setting.Value == Row::eOffset ? 3 : 1;
        // Names of values and of modes are both accepted: "ScaleCompensation" and
        // "ScaleCompensationMode" lead to parameter 3. "HipsTOffset" with component 2 gives
        // parameter 40; component 3 is refused, as it would belong to the next offset.
        if (name && setting.Parameter != Row::kNoParameter && std::strcmp(setting.Name, name) == 0 &&
            component >= 0 && component < componentCount)
            filterSetName = KOzaFilterSet::GetParameterName(setting.Parameter + component);
    }
    return filterSetName != nullptr;
}

// Connections.

void KOzaCharacterProperties::SetLinkListNode(ECharacterNodeId id, KOzaNode* node) {
    // The id is used as an index unchecked, so it must be a valid node id. The floor nodes have no
    // list and are passed over.
    if (!mLinkLists[id].IsDeclared())
        return;
    // A null node leaves this array empty, which clears the list.
    KArrayTemplate<KOzaNode*> nodes;
    if (node)
        nodes.Add(node);
    mLinkLists[id].SetNodes(nodes);
}

// Keeps the character's link nodes and control set in step with the connections. Events dealt with
// here return false at once; the others go on to KObject.
bool KOzaCharacterProperties::PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug,
                                         int index, KPlug* other, kConnectionType type, KPlug* extra) {
    KOzaCharacter& character = *GetKOzaCharacter();
    if (plug->Is(KOzaSlotList::ClassId)) {
        auto& list = static_cast<KOzaSlotList&>(*plug);
        const ECharacterNodeId id{list.GetSlot()};
        // Null for any event other than a finished connection, and also when the connected object
        // is not a KOzaNode.
        KOzaNode* node = action == kPlugConnectSrcAfter ? GetKOzaObjectOf<KOzaNode>(other) : nullptr;
        // The node the character holds now, needed to tell whether the connection about to go is
        // the one that counts.
        KOzaNode* held = character.GetLinkNode(id);
        // Files may also connect a node twice.
        const bool isLeaving = action == kPlugDisconnectSrcBefore && held &&
                               held->GetPropertyHandler() == other &&
                               std::ranges::count(list.GetNodes(), held) == 1;
        // One call serves both cases: a new connection passes its node, and a leaving one passes
        // null, which clears the link. The event comes before the disconnection, so the list still
        // contains the node: a count of 1 means its last connection is going, while at 2 the link
        // stays.
        if (node || isLeaving) {
            character.SetLinkNode(id, node);
            return false;
        }
    } else if (plug == &ControlSet && action == kPlugConnectSrcAfter) {
        // Only a connected control set plug updates the character; an object of another kind falls
        // through to KObject.
        if (KOzaControlSetPlug* controlSetPlug = GetKOzaObjectOf<KOzaControlSetPlug>(other)) {
            character.GetControlSet().UpdateFromPlug(*controlSetPlug);
            return false;
        }
    }
    return KObject::PlugNotify(callstack, action, plug, index, other, type, extra);
}

} // namespace ozaplugins_200602
