/*
 * Keeps the settings as a table of text values, filled from the defaults below and reached by id.
 * The typed getters and setters convert to and from text and meet in GetStringParam and
 * SetStringParam, which look the entry up with Entry. Load and Save exchange a chosen set of ids
 * with a section of a config file, under the entries' names. ComputeMasterScale derives a text and
 * a scale from the host's unit and stores both in the same table. The table owns its entries and
 * deletes them on Reset and destruction.
 */
#include "ozafilesdk/io/kozauserparams.h"

#include "kbaselib/kconfigfile.h"
#include "kbaselib/knumbertext.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

using Entry = KOzaUserParamEntry;
using Params = KOzaUserParams;

struct Default {
    const char* mName;
    Entry::EType mType;
    const char* mValue;
    int mId;
};

// The id doubles as the saved key: the row of kAsciiOza gets the name "kAsciiOza" and the number
// 3. Renaming an id would therefore lose the values that files hold under the old key.
#define PARAM(id, type, value)                                                                               \
    { #id, Entry::type, value, Params::id }

// The order of the rows becomes that of the entries and differs from the ids in places:
// kExportFileVersion has id 16 but stands at index 4, which pushes kExportMasterScale, id 4, to
// index 5. Entry copes with that by searching. Each id in kFiledIds needs its row, though, because
// Load and Save use the entry without a check for null.
constexpr Default kDefaults[] = {
    PARAM(kExportMasterUnitStr, eString, "Detected source world unit = Unit\n1 unit = 1 centimeter"),
    PARAM(kImportMasterUnitStr, eString, "Detected destination world unit = Unit\n1 centimeter = 1 unit"),
    PARAM(kShowWarnings, eBool, "true"),
    PARAM(kAsciiOza, eBool, "false"),
    PARAM(kExportFileVersion, eString, "OZA200602_KV75"),
    PARAM(kExportMasterScale, eDouble, "1.0"),
    PARAM(kExportSamplingRate, eDouble, "30.0"),
    PARAM(kExportAnimation, eBool, "true"),
    PARAM(kExportEmbedTextures, eBool, "false"),
    PARAM(kExportConvert_2Tiff, eBool, "false"),
    PARAM(kExportCameras, eBool, "true"),
    PARAM(kExportLights, eBool, "true"),
    PARAM(kExportGeometries, eBool, "true"),
    PARAM(kExportSkins, eBool, "true"),
    PARAM(kExportShapes, eBool, "true"),
    PARAM(kExportBindPose, eBool, "true"),
    PARAM(kExportPivotToNull, eBool, "false"),
    PARAM(kExportApplyCstKeyRed, eBool, "true"),
    PARAM(kExportCstKeyRedTPrec, eDouble, "0.00009"),
    PARAM(kExportCstKeyRedRPrec, eDouble, "0.009"),
    PARAM(kExportCstKeyRedSPrec, eDouble, "0.004"),
    PARAM(kExportCstKeyRedOPrec, eDouble, "0.009"),
    PARAM(kExportApplyKeyReduce, eBool, "false"),
    PARAM(kExportKeyReducePrec, eDouble, "1.0000"),
    PARAM(kExportApplyKeySync, eBool, "false"),
    PARAM(kExportApplyKeysOnFrm, eBool, "false"),
    PARAM(kExportApplyUnroll, eBool, "true"),
    PARAM(kExportUnrollPrec, eDouble, "0.25"),
    PARAM(kExportUnrollPath, eBool, "true"),
    PARAM(kImportLoadMode, eString, "kCreate"),
    PARAM(kImportMasterScale, eDouble, "1.0"),
    PARAM(kImportSamplingRate, eDouble, "30.0"),
    PARAM(kImportAnimation, eBool, "true"),
    PARAM(kImportCameras, eBool, "true"),
    PARAM(kImportLights, eBool, "true"),
    PARAM(kImportGeometries, eBool, "true"),
    PARAM(kImportSkins, eBool, "true"),
    PARAM(kImportShapes, eBool, "true"),
    PARAM(kImportMarkers, eBool, "false"),
    PARAM(kImportNullsToPivot, eBool, "false"),
    PARAM(kImportQuatMode, eString, "kEuler"),
    PARAM(kImportApplyCstKeyRed, eBool, "true"),
    PARAM(kImportCstKeyRedTPrec, eDouble, "0.00009"),
    PARAM(kImportCstKeyRedRPrec, eDouble, "0.009"),
    PARAM(kImportCstKeyRedSPrec, eDouble, "0.004"),
    PARAM(kImportCstKeyRedOPrec, eDouble, "0.009"),
    PARAM(kImportApplyKeyReduce, eBool, "false"),
    PARAM(kImportKeyReducePrec, eDouble, "1.0000"),
    PARAM(kImportApplyKeySync, eBool, "false"),
    PARAM(kImportApplyKeysOnFrm, eBool, "true"),
    PARAM(kImportApplyUnroll, eBool, "true"),
    PARAM(kImportUnrollPrec, eDouble, "0.25"),
    PARAM(kImportUnrollPath, eBool, "true"),
};

#undef PARAM

// Compares the counts, so an id added without a default, or the reverse, does not compile.
static_assert(std::size(kDefaults) == Params::kUserParamCount);

/// The ids that Load and Save take, in ranges, in the order of the file.
constexpr std::pair<int, int> kFiledIds[] = {
    {Params::kShowWarnings, Params::kAsciiOza},
    {Params::kExportFileVersion, Params::kExportFileVersion},
    {Params::kExportMasterScale, Params::kExportBindPose},
    {Params::kExportApplyCstKeyRed, Params::kImportMasterScale},
    {Params::kImportSamplingRate, Params::kImportMarkers},
    {Params::kImportApplyCstKeyRed, Params::kImportUnrollPath},
    {Params::kImportQuatMode, Params::kImportQuatMode},
};

/// How the world unit reads and converts in each direction; a row for each ESysUnits.
struct Unit {
    const char* mSourceText;
    // Centimeters in one unit, 2.54 for an inch; mImportFactor goes the other way, with 0.3937
    // inches in one centimeter.
    double mExportFactor;
    const char* mDestinationText;
    double mImportFactor;
};

// Indexed by the number of the ESysUnits value, so the rows must keep its order: eInch is 1 and
// finds the second row.
constexpr Unit kUnits[] = {
    {"Detected source world unit = Unit\n1 unit = 1 centimeter", 1,
     "Detected destination world unit = Unit\n1 centimeter = 1 unit", 1},
    {"Detected source world unit = Inch\n1 inch = 2.54 centimeters", 2.54,
     "Detected destination world unit = Inches\n1 centimeter = 0.3937000 inches", 0.3937},
    {"Detected source world unit = Feet\n1 feet = 30.48 centimeters", 30.48,
     "Detected destination world unit = Feet\n1 centimeter = 0.0328080 feet", 0.0328084},
    {"Detected source world unit = Yard\n1 yard = 91.44 centimeters", 91.44,
     "Detected destination world unit = Yard\n1 centimeter = 0.010936 yards", 0.010936},
    {"Detected source world unit = Mile\n1 mile = 160934.4 centimeters", 160934.4,
     "Detected destination world unit = Miles\n1 centimeter = 0.0000062 miles", 0.000006213},
    {"Detected source world unit = Millimeter\n1 millimeter = 0.1 centimeters", 0.1,
     "Detected destination world unit = Millimeters\n1 centimeter = 10 millimeters", 10},
    {"Detected source world unit = Centimeter\n1 centimeter = 1 centimeter", 1,
     "Detected destination world unit = Centimeters\n1 centimeter = 1 centimeter", 1},
    {"Detected source world unit = Meter\n1 meter = 100 centimeters", 100,
     "Detected destination world unit = Meter\n1 centimeter = 0.01 meter", 0.01},
    {"Detected source world unit = Kilometer\n1 kilometer = 100000 centimeters", 100000,
     "Detected destination world unit = Kilometer\n1 centimeter = 0.00001 kilometer", 0.00001},
};

// The texts of the modes, in the order of their numbers.
constexpr const char* kLoadModes[] = {"kExclusiveMerge", "kMerge", "kCreate"};
constexpr const char* kQuaternionModes[] = {"kQuaternion", "kEuler", "kResample"};

KString ModeToString(const char* const (&names)[3], int mode) {
    return mode >= 0 && mode < 3 ? names[mode] : "";
}

// The position of the text is the mode: "kCreate" stands third in kLoadModes and gives 2. Without
// a match, find_if answers the end of the array and the caller's fallback is returned.
int StringToMode(const char* const (&names)[3], const KString& text, int otherwise) {
    const auto found = std::find_if(names, std::end(names), [&](const char* name) { return text == name; });
    return found == std::end(names) ? otherwise : static_cast<int>(found - names);
}

} // namespace

KOzaUserParams::KOzaUserParams() { KOzaUserParams::Reset(); }

KOzaUserParams::~KOzaUserParams() { DeleteAndClear(mEntries); }

void KOzaUserParams::Reset() {
    // This drops the entries from AddUserParams as well, so they have to be added again after a
    // Reset, and pointers that Entry gave out before are no longer valid.
    DeleteAndClear(mEntries);
    for (const Default& row : kDefaults)
        mEntries.Add(new KOzaUserParamEntry{row.mName, row.mType, row.mValue, row.mId});
}

// Both ends are included, and they are ids, not positions in kDefaults. Just the texts change
// here, so pointers to entries stay valid and entries with ids of their own from AddUserParams
// keep their values.
void KOzaUserParams::ResetRange(int first, int last) {
    for (const Default& row : kDefaults)
        if (row.mId >= first && row.mId <= last)
            SetStringParam(row.mId, row.mValue);
}

// By id this runs from 2 to 28, which takes in the file version, id 16, and the two settings that
// ResetImport resets too.
void KOzaUserParams::ResetExport() { ResetRange(kShowWarnings, kExportUnrollPath); }

// Two ranges, because the settings common to both directions stand near the front of the ids. The
// second starts just after kImportLoadMode, which therefore keeps its value.
void KOzaUserParams::ResetImport() {
    ResetRange(kShowWarnings, kAsciiOza);
    ResetRange(kImportMasterScale, kImportUnrollPath);
}

KString KOzaUserParams::GetMasterUnitStr(bool import) const {
    return GetStringParam(import ? kImportMasterUnitStr : kExportMasterUnitStr);
}

double KOzaUserParams::GetMasterScale(bool import) const {
    return GetDoubleParam(import ? kImportMasterScale : kExportMasterScale);
}

void KOzaUserParams::SetMasterScale(double scale, bool import) {
    SetDoubleParam(import ? kImportMasterScale : kExportMasterScale, scale);
}

double KOzaUserParams::GetResamplingRate(bool import) const {
    return GetDoubleParam(import ? kImportSamplingRate : kExportSamplingRate);
}

void KOzaUserParams::SetResamplingRate(double rate, bool import) {
    SetDoubleParam(import ? kImportSamplingRate : kExportSamplingRate, rate);
}

KTime KOzaUserParams::SamplingPeriod(bool import) const {
    const double rate = GetResamplingRate(import);
    KTime period;
    // Zero, negative, infinite and NaN rates skip the division and end at the fallback below. A
    // rate of 25 gives 0.04 seconds.
    if (std::isfinite(rate) && rate > 0)
        period.SetSecondDouble(1 / rate);
    // This also catches a finite rate so high that its period comes to less than one tick; a loop
    // stepping by such a period would not advance.
    if (period.GetTicks() < 1)
        period.SetSecondDouble(1 / 30.0);
    return period;
}

bool KOzaUserParams::GetBoolParam(unsigned int id) const { return GetBool(GetStringParam(id)); }

double KOzaUserParams::GetDoubleParam(unsigned int id) const { return GetDouble(GetStringParam(id)); }

KString KOzaUserParams::GetStringParam(unsigned int id) const {
    const KOzaUserParamEntry* entry = Entry(id);
    return entry ? entry->mValue : KString();
}

void KOzaUserParams::SetBoolParam(unsigned int id, bool value) {
    KString text;
    SetStringParam(id, GetString(value, text));
}

void KOzaUserParams::SetDoubleParam(unsigned int id, double value) {
    KString text;
    SetStringParam(id, GetString(value, text));
}

void KOzaUserParams::SetStringParam(unsigned int id, const KString& value) {
    if (KOzaUserParamEntry* entry = Entry(id))
        entry->mValue = value;
}

// Whatever is not "true" counts as false, "1" and "yes" included.
bool KOzaUserParams::GetBool(const char* text) const { return KString(text) == "true"; }

double KOzaUserParams::GetDouble(const char* text) const { return kTextToDouble(text); }

KString& KOzaUserParams::GetString(bool value, KString& text) const {
    return text = value ? "true" : "false";
}

// The value is narrowed to float before it becomes text, so a setting may read back slightly
// changed: 1 / 3.0 is stored as "0.333333".
KString& KOzaUserParams::GetString(double value, KString& text) const {
    return text = KNumberText::Fixed(static_cast<float>(value));
}

KString KOzaUserParams::LoadModeToString(ELoadMode mode) const { return ModeToString(kLoadModes, mode); }

KOzaUserParams::ELoadMode KOzaUserParams::StringToLoadMode(const KString& text) const {
    return static_cast<ELoadMode>(StringToMode(kLoadModes, text, kMerge));
}

KString KOzaUserParams::QuaternionImportModeModeToString(EQuaternioImportMode mode) const {
    return ModeToString(kQuaternionModes, mode);
}

KOzaUserParams::EQuaternioImportMode KOzaUserParams::StringToQuaternionImportMode(const KString& text) const {
    return static_cast<EQuaternioImportMode>(StringToMode(kQuaternionModes, text, kQuaternion));
}

// Tries the position first and searches when that fails. Id 2 is found at index 2 at once; id 4
// meets kExportFileVersion at index 4, fails the comparison and is found by the search at index 5.
const KOzaUserParamEntry* KOzaUserParams::Entry(unsigned int id) const {
    const auto hasId = [id](const KOzaUserParamEntry* entry) {
        return static_cast<unsigned int>(entry->mId) == id;
    };

    // Most entries stand at their id.
    const int index = static_cast<int>(id);
    if (mEntries.ValidateIndex(index) && hasId(mEntries[index]))
        return mEntries[index];
    const auto found = std::find_if(mEntries.begin(), mEntries.end(), hasId);
    return found == mEntries.end() ? nullptr : *found;
}

KOzaUserParamEntry* KOzaUserParams::Entry(unsigned int id) {
    return const_cast<KOzaUserParamEntry*>(std::as_const(*this).Entry(id));
}

// The elements must not be null. An added entry with an id below kUserParamCount is out of Entry's
// reach, because the built-in entry with that id is found first; ids of a plug-in's own start at
// kUserParamCount.
void KOzaUserParams::AddUserParams(const KArrayTemplate<KOzaUserParamEntry*>& entries) {
    for (const KOzaUserParamEntry* entry : entries)
        mEntries.Add(new KOzaUserParamEntry(*entry));
}

// A key that the file lacks leaves the present value, so a caller who wants defaults for missing
// keys resets first. The text is stored as it comes, without a comparison with the entry's type.
void KOzaUserParams::Load(KConfigFile& file, const char* section) {
    for (const auto& [first, last] : kFiledIds)
        for (int id = first; id <= last; ++id)
            if (const char* value = file.Get(section, Entry(id)->mName, nullptr))
                SetStringParam(id, value);
}

bool KOzaUserParams::Save(KConfigFile& file, const char* section) const {
    // In the loop, Set stands before isWritten in the condition, so one failure does not keep the
    // later settings from being written, while the answer stays false.
    bool isWritten = true;
    for (const auto& [first, last] : kFiledIds)
        for (int id = first; id <= last; ++id)
            isWritten = file.Set(section, Entry(id)->mName, Entry(id)->mValue, nullptr) && isWritten;
    return isWritten;
}

// For an export the scale is the host's own factor times the centimeters in its unit: with eInch
// and a GetSystemScale of 1 that is 1 * 2.54 = 2.54. For an import GetSystemScale is not asked,
// and eInch gives 1 * 0.3937.
void KOzaUserParams::ComputeMasterScale(bool import, bool messageOnly) {
    const ESysUnits system = GetSystemUnitInfo();
    double factor = import ? 1 : GetSystemScale(system);

    // A unit outside the table leaves the old text in place; the scale is then 1 for an import and
    // the bare system scale for an export.
    if (system >= 0 && system < static_cast<int>(std::size(kUnits))) {
        const Unit& unit = kUnits[system];
        SetStringParam(import ? kImportMasterUnitStr : kExportMasterUnitStr,
                       import ? unit.mDestinationText : unit.mSourceText);
        factor *= import ? unit.mImportFactor : unit.mExportFactor;
    }
    if (!messageOnly)
        SetDoubleParam(import ? kImportMasterScale : kExportMasterScale, factor);
}

} // namespace ozaplugins_200602
