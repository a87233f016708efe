/*
 * Holds the plug-in's options in one object that is made on first demand and kept until it is
 * freed. The constructor fills the table with defaults and then loads the settings file over them;
 * the destructor writes the table back. Load mode and quaternion mode live in fields beside the
 * table, so Load and Save convert them from and to their texts. The unit texts follow the host's
 * unit of length and stay out of the file.
 */
#include "plugin/ozatavouserparams.h"

#include "host/api/munits.h"
#include "kbaselib/kconfigfile.h"
#include "kbaselib/klib.h"
#include "kbaselib/kpath.h"

#include <iterator>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

OzaTavoUserParams* oneUserParams = nullptr;

/// The unit that the unit texts speak of.
KOzaUserParams::ESysUnits sgCurrentSystemUnits = KOzaUserParams::eUnit;

// In the order of EObjectDerivation, whose values serve as indices here: "kByEntity" stands for
// the value 1.
constexpr const char* kDerivations[] = {"kByLayer", "kByEntity", "kByBlock"};

/// The registry keeps to the section that it is connected to, whatever group a call names.
constexpr const char* kGroup = "UserParams";

/// The two unit texts, which come first in the table, describe the host as it is and are never filed.
constexpr int kFirstFiledId = KOzaUserParams::kShowWarnings;

} // namespace

void OzaTavoUserParams::AllocateUserParams() {
    if (!oneUserParams)
        oneUserParams = new OzaTavoUserParams;
}

OzaTavoUserParams* OzaTavoUserParams::UserParamsRef() {
    AllocateUserParams();
    return oneUserParams;
}

// Deleting saves the settings through the destructor. The pointer is cleared so that a later
// UserParamsRef makes a new object, which loads the file again; a second call does nothing.
void OzaTavoUserParams::FreeUserParams() {
    delete oneUserParams;
    oneUserParams = nullptr;
}

// LocalReset has to come first: Load goes through the table's entries and takes their present
// values as defaults.
OzaTavoUserParams::OzaTavoUserParams() : mProductKey(KString("Tavo") + 70) {
    LocalReset();
    OzaTavoUserParams::Load();
}

// A destructor can't return a failure, so it is reported to the user here.
OzaTavoUserParams::~OzaTavoUserParams() {
    if (!OzaTavoUserParams::Save())
        MStatus(MStatus::kFailure, "the settings file can't be written").perror(GetFullRegistryPath());
}

void OzaTavoUserParams::LocalReset() {
// The id's own spelling becomes the name in the settings file. Renaming an id therefore loses the
// value that was saved under the old name.
#define PARAM(id, type, value) {#id, KOzaUserParamEntry::type, value, id}
    KOzaUserParamEntry entries[] = {
        PARAM(kImportShowUI, eBool, "true"),
        PARAM(kImportForceWeightNormalize, eBool, "false"),
        PARAM(kImportDeformNullsAsJoints, eBool, "false"),
        PARAM(kImportHardEdges, eBool, "false"),
        PARAM(kImportOverrideNormalsLock, eBool, "false"),
        PARAM(kProtectDrivenKeys, eBool, "false"),
        PARAM(kSetLockedAttrib, eBool, "false"),
        PARAM(kMergeAnimationLayers, eBool, "true"),
        PARAM(kExportShowUI, eBool, "true"),
        PARAM(kExportSelectionOnly, eBool, "false"),
        PARAM(kExportAnimationOnly, eBool, "false"),
        PARAM(kExportHardEdges, eBool, "false"),
        PARAM(kExportBypassRrsInheritance, eBool, "false"),
        PARAM(kExportConstraints, eBool, "false"),
        PARAM(kImportConstraints, eBool, "false"),
        PARAM(kExportCharacter, eBool, "false"),
        PARAM(kImportCharacter, eBool, "false"),
        PARAM(kImportDXFObjectDerivation, eString, "kByLayer"),
        PARAM(kImportDXFWeldVertices, eBool, "true"),
        PARAM(kExportDXFDeformedModels, eBool, "true"),
    };
#undef PARAM

    KArrayTemplate<KOzaUserParamEntry*> list;
    for (KOzaUserParamEntry& entry : entries)
        list.Add(&entry);
    AddUserParams(list);
    ComputeUnitTexts();
}

void OzaTavoUserParams::Reset() {
    // Goes first, so that the plug-in's own defaults and rates have the last word. The load mode
    // is a field outside the table and needs its own line. The file stays as it is until the next
    // Save.
    KOzaUserParams::Reset();
    LocalReset();
    mLoadMode = kMerge;
    SetResamplingRate(30, true);
    SetResamplingRate(30, false);
}

void OzaTavoUserParams::ComputeUnitTexts() {
    sgCurrentSystemUnits = GetSystemUnitInfo();
    for (const bool import : {true, false})
        ComputeMasterScale(import, true);
}

// When the host goes from centimetres to inches, the remembered unit differs and the texts are
// computed anew; a second call finds them equal and does nothing.
void OzaTavoUserParams::RefreshUnitTexts() {
    if (GetSystemUnitInfo() != sgCurrentSystemUnits)
        ComputeUnitTexts();
}

// Gives "ozaplugins2006.02registry.txt" for the version "2006.02", so each version keeps its own
// settings.
KString OzaTavoUserParams::GetRegistryPath() const {
    return KString("ozaplugins") + kPluginVersion + "registry.txt";
}

KString OzaTavoUserParams::GetFullRegistryPath() const {
    return MakeFullPath(KLib_GetConfigDirectory(), GetRegistryPath());
}

void OzaTavoUserParams::Load() {
    KRegistry registry;
    registry.Connect(GetRegistryPath(), mProductKey);
    // The types are told apart as in Save, and the two must stay in step: a bool is filed as an
    // integer, a double as a float, and everything else as text.
    for (int id = kFirstFiledId; id < GetNbParameters(); ++id) {
        const KOzaUserParamEntry& entry = *Entry(id);
        KString text;
        if (entry.mType == KOzaUserParamEntry::eBool)
            SetBoolParam(id, registry.ReadInt(kGroup, entry.mName, GetBoolParam(id)) != 0);
        else if (entry.mType == KOzaUserParamEntry::eDouble)
            SetDoubleParam(id, registry.ReadFloat(kGroup, entry.mName, float(GetDoubleParam(id))));
        else
            SetStringParam(id, registry.ReadString(kGroup, entry.mName, entry.mValue, text));
    }
    // Holds for one export, and never for the next session.
    SetBoolParam(kExportSelectionOnly, false);
    // Only after the loop do the texts hold what the file says.
    mLoadMode = StringToLoadMode(GetStringParam(kImportLoadMode));
    mQuaternionMode = StringToQuaternionImportMode(GetStringParam(kImportQuatMode));
}

bool OzaTavoUserParams::Save() {
    // The setters of both modes change only the fields. Without these two lines the loop would
    // file outdated texts.
    SetStringParam(kImportLoadMode, LoadModeToString(mLoadMode));
    SetStringParam(kImportQuatMode, QuaternionImportModeModeToString(mQuaternionMode));

    KRegistry registry;
    registry.Connect(GetRegistryPath(), mProductKey);
    bool isWritten = true;
    for (int id = kFirstFiledId; id < GetNbParameters(); ++id) {
        const KOzaUserParamEntry& entry = *Entry(id);
        bool isEntryWritten;
        if (entry.mType == KOzaUserParamEntry::eBool)
            isEntryWritten = registry.WriteInt(kGroup, entry.mName, GetBoolParam(id));
        else if (entry.mType == KOzaUserParamEntry::eDouble)
            isEntryWritten = registry.WriteFloat(kGroup, entry.mName, float(GetDoubleParam(id)));
        else
            isEntryWritten = registry.WriteString(kGroup, entry.mName, entry.mValue);
        // One failure makes the result false for good but doesn't end the loop: if the second of
        // three entries fails, the third is still written.
        isWritten = isWritten && isEntryWritten;
    }
    return isWritten;
}

KOzaUserParams::ESysUnits OzaTavoUserParams::GetSystemUnitInfo() const {
    switch (MDistance::uiUnit()) {
    case MDistance::kInches:
        return eInch;
    case MDistance::kFeet:
        return eFeet;
    case MDistance::kYards:
        return eYard;
    case MDistance::kMiles:
        return eMile;
    case MDistance::kMillimeters:
        return eMillimeter;
    case MDistance::kCentimeters:
        return eCentimeter;
    case MDistance::kMeters:
        return eMeter;
    case MDistance::kKilometers:
        return eKilometer;
    }
    // Any unit without a case above ends up here.
    return eUnit;
}

bool OzaTavoUserParams::GetDXFObjectDerivation(EObjectDerivation& derivation) const {
    const KString text = GetStringParam(kImportDXFObjectDerivation);
    // Case doesn't matter: "KBYENTITY" matches at index 1 and gives EObjectDerivation(1).
    for (int i = 0; i < int(std::size(kDerivations)); ++i)
        if (text.CompareNoCase(kDerivations[i]) == 0) {
            derivation = EObjectDerivation(i);
            return true;
        }
    return false;
}

void OzaTavoUserParams::SetDXFObjectDerivation(EObjectDerivation derivation) {
    // Guards the index into the names: a value of 3 is ignored, and the setting keeps its text.
    if (derivation >= 0 && derivation < int(std::size(kDerivations)))
        SetStringParam(kImportDXFObjectDerivation, kDerivations[derivation]);
}
