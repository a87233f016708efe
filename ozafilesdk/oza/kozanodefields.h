#pragma once

#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozatexttable.h"
#include "ozafilesdk/scene/kozalimitsutilities.h"

namespace ozaplugins_200602 {

// Texts and field names of "Model" blocks, for both directions.

inline constexpr KOzaTextRow kCullingTypeRows[] = {{"CullingOff", KOzaNode::eCullingOff},
                                                   {"CullingOnCCW", KOzaNode::eCullingOnCCW},
                                                   {"CullingOnCW", KOzaNode::eCullingOnCW}};
inline constexpr KOzaTextTable kCullingTypes(kCullingTypeRows);

/// By shading mode.
inline constexpr char kShadingLetters[] = " WFYTU";

inline constexpr KOzaTextRow kMarkerTypeRows[] = {{"Marker", KOzaMarker::eStandard},
                                                  {"OpticalMarker", KOzaMarker::eOptical},
                                                  {"IKEffector", KOzaMarker::eEffectorIK},
                                                  {"FKEffector", KOzaMarker::eEffectorFK}};
inline constexpr KOzaTextTable kMarkerTypes(kMarkerTypeRows);

/// A kind of limits, whose field names begin with its letter.
struct LimitRow {
    KOzaLimitsUtilities::ELimitType Type;
    char Letter;
    double Neutral;
    KOzaLimits KOzaNodeLimits::*Limits;

    /// "TAuto", or with an axis "TXMin".
    KString GetFieldName(const char* name, int axis = -1) const {
        const char letters[] = {Letter, axis >= 0 ? static_cast<char>('X' + axis) : '\0', '\0'};
        return KString(letters) + name;
    }
};
/// By type.
inline constexpr LimitRow kLimitRows[] = {
    {KOzaLimitsUtilities::eTranslation, 'T', 0, &KOzaNodeLimits::mTranslationLimits},
    {KOzaLimitsUtilities::eRotation, 'R', 0, &KOzaNodeLimits::mRotationLimits},
    {KOzaLimitsUtilities::eScaling, 'S', 1, &KOzaNodeLimits::mScalingLimits}};

/// Files before version 6 switch all minima and maxima of a kind at once. One that is not there lies this far
/// out.
inline constexpr double kNoLimit = 1e9;

/// What each kind of limits has for every axis.
struct LimitValue {
    const char* Name;
    KOzaVector4 (KOzaLimitsUtilities::*Get)(KOzaLimitsUtilities::ELimitType) const;
    void (KOzaLimitsUtilities::*Set)(KOzaLimitsUtilities::ELimitType, const KOzaVector4&);
};
inline constexpr LimitValue kLimitValues[] = {
    {"Default", &KOzaLimitsUtilities::GetDefault, &KOzaLimitsUtilities::SetDefault},
    {"Min", &KOzaLimitsUtilities::GetMin, &KOzaLimitsUtilities::SetMin},
    {"Max", &KOzaLimitsUtilities::GetMax, &KOzaLimitsUtilities::SetMax},
};

} // namespace ozaplugins_200602
