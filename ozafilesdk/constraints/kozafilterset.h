#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602_KCharacterDef {

inline constexpr int kFilterSetParamCount = 177;

/// What is the same for a parameter in all filter sets.
struct KFilterSetParamDefinition {
    enum EModeType : int { eNoMode = 0, eOnOff = 1, eOffAutoUser = 2, eAutoUser = 3 };
    enum EUnit : int { eNoUnit = 0, eFraction = 1, ePercent = 6 };

    /// Files name parameters by it.
    const char* Name;
    /// -1 for a parameter without parent.
    int Parent;
    int ModeType;
    /// The numbers 2 to 5 only tell users what a value is.
    int Unit;
    // Fractions are given as percentages.
    float Min;
    float Max;
    int DefaultMode;
    float DefaultValue;
    /// An automatic value follows one minus its parent's factor.
    bool Invert;
};

/// The first of all definitions.
const KFilterSetParamDefinition* GetFilterSetInfo();

/// The modes and values of all parameters, and how automatic values follow from parent parameters.
class KFilterSetBase {
public:
    K_SDK_ALLOCATED

    /// The defaults.
    KFilterSetBase();

    /// Whether the parameter is in its automatic mode.
    bool IsParamAuto(int index) const;
    /// 0 to 1; -1 for a parameter that has none.
    double GetParamFact(int index) const;
    /// Computes all automatic values.
    void AutomaticParamSetup();
    /// Whether a parameter has an effect, with its own mode and those of its parents. -1 stands for no parent
    /// and is active.
    bool IsParamActive(int index) const;

protected:
    struct Param {
        int Mode;
        double Value;
    };
    Param mParams[kFilterSetParamCount];
};

} // namespace ozaplugins_200602_KCharacterDef

namespace ozaplugins_200602 {

/// The parameters of a character's solver, which is the host's: here they are only kept.
///
/// The character shows most of them as properties as well. Single changes of a property come here by
/// themselves; whoever fills a filter set, as readers of old files do, calls
/// KOzaCharacterProperties::FilterSetToProperties afterwards.
///
/// An index outside the parameters answers 0 or null and changes nothing.
class KOzaFilterSet : public ozaplugins_200602_KCharacterDef::KFilterSetBase {
public:
    /// Back to the defaults.
    void Reset() { *this = KOzaFilterSet(); }

    static int GetParameterCount() { return ozaplugins_200602_KCharacterDef::kFilterSetParamCount; }
    static const char* GetParameterName(int index);
    /// -1 for a name that no parameter has.
    static int GetParameterIndex(const char* name);
    static int GetParameterModeType(int index);
    static int GetParameterDefaultMode(int index);
    static int GetParameterUnit(int index);
    /// 0: one number.
    static int GetParameterValueType(int) { return 0; }
    static double GetParameterDefaultValue(int index);
    static double GetParameterMinValue(int index);
    static double GetParameterMaxValue(int index);

    /// A mode that the parameter does not have changes nothing.
    void SetParameterMode(int index, int mode);
    int GetParameterMode(int index) const;
    /// Keeps the value as it is, also outside minimum and maximum. Each parameter has one component only.
    void SetParameterValue(int index, double value, int component = 0);
    double GetParameterValue(int index, int component = 0) const;
};

} // namespace ozaplugins_200602
