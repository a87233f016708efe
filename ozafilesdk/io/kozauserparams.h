#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"
#include "kbaselib/ktime.h"

namespace ozaplugins_200602_KBaselib {
class KConfigFile;
}

namespace ozaplugins_200602 {

/// One setting of an import or export.
struct KOzaUserParamEntry {
    K_SDK_ALLOCATED

    /// How the value is to be read.
    enum EType : int { eBool = 0, eDouble = 1, eString = 2 };

    KString mName; ///< the key that it is saved under
    EType mType;
    KString mValue; ///< "true" and "false" for a bool, decimal digits for a double
    int mId;
};

/// The settings of imports and exports: a table of named values, each kept as text and reached by its id.
///
/// The host's plug-in derives its settings from this class, adds its own entries with AddUserParams, tells
/// the unit that the host works in and decides where the table is kept between sessions.
class KOzaUserParams {
public:
    K_SDK_ALLOCATED

    /// The ids. Saved under the same names.
    ///
    /// Settings files have always held them all, but no import or export asks for those of animation, cameras
    /// to markers, and of the filters, except kExportApplyCstKeyRed.
    enum {
        kExportMasterUnitStr,
        kImportMasterUnitStr,
        kShowWarnings,
        kAsciiOza,
        kExportMasterScale,
        kExportSamplingRate,
        kExportAnimation,
        kExportEmbedTextures,
        kExportConvert_2Tiff,
        kExportCameras,
        kExportLights,
        kExportGeometries,
        kExportSkins,
        kExportShapes,
        kExportBindPose,
        kExportPivotToNull,
        kExportFileVersion,
        kExportApplyCstKeyRed,
        kExportCstKeyRedOPrec,
        kExportCstKeyRedTPrec,
        kExportCstKeyRedRPrec,
        kExportCstKeyRedSPrec,
        kExportApplyKeyReduce,
        kExportKeyReducePrec,
        kExportApplyKeySync,
        kExportApplyKeysOnFrm,
        kExportApplyUnroll,
        kExportUnrollPrec,
        kExportUnrollPath,
        kImportLoadMode,
        kImportMasterScale,
        kImportSamplingRate,
        kImportAnimation,
        kImportCameras,
        kImportLights,
        kImportGeometries,
        kImportSkins,
        kImportShapes,
        kImportMarkers,
        kImportNullsToPivot,
        kImportQuatMode,
        kImportApplyCstKeyRed,
        kImportCstKeyRedOPrec,
        kImportCstKeyRedTPrec,
        kImportCstKeyRedRPrec,
        kImportCstKeyRedSPrec,
        kImportApplyKeyReduce,
        kImportKeyReducePrec,
        kImportApplyKeySync,
        kImportApplyKeysOnFrm,
        kImportApplyUnroll,
        kImportUnrollPrec,
        kImportUnrollPath,
        kUserParamCount
    };

    /// What an import does with the scene that is open.
    enum ELoadMode : int { kExclusiveMerge = 0, kMerge = 1, kCreate = 2 };
    /// What becomes of quaternion rotations in an import.
    enum EQuaternioImportMode : int { kQuaternion = 0, kEuler = 1, kResample = 2 };
    /// The length of the host's world unit.
    enum ESysUnits : int {
        eUnit = 0,
        eInch = 1,
        eFeet = 2,
        eYard = 3,
        eMile = 4,
        eMillimeter = 5,
        eCentimeter = 6,
        eMeter = 7,
        eKilometer = 8
    };

    KOzaUserParams();
    virtual ~KOzaUserParams();
    KOzaUserParams(const KOzaUserParams&) = delete;
    KOzaUserParams& operator=(const KOzaUserParams&) = delete;

    /// The defaults again, and no entries but those named above.
    virtual void Reset();

    // Where the whole table is kept between sessions. Save answers whether everything was written.
    virtual void Load() = 0;
    virtual bool Save() = 0;

    /// Two lines on the host's world unit, for the user.
    virtual KString GetMasterUnitStr(bool import) const;
    virtual double GetMasterScale(bool import) const;
    virtual void SetMasterScale(double scale, bool import);
    /// Frames per second, as the user gave them; SamplingPeriod is for computing.
    virtual double GetResamplingRate(bool import) const;
    virtual void SetResamplingRate(double rate, bool import);

    virtual ESysUnits GetSystemUnitInfo() const = 0;
    /// What the host multiplies the export's master scale by.
    virtual double GetSystemScale(ESysUnits unit) const = 0;

    /// The defaults of one direction, without those of its unit text and, for an import, its load mode.
    virtual void ResetExport();
    virtual void ResetImport();

    /// The time between two samples, at least one tick: a rate that gives none counts as 30 per second.
    KTime SamplingPeriod(bool import) const;

    // Values by id. A missing id reads as false, 0 or "", and setting it does nothing. Doubles keep six
    // decimals in single precision.
    bool GetBoolParam(unsigned int id) const;
    double GetDoubleParam(unsigned int id) const;
    KString GetStringParam(unsigned int id) const;
    void SetBoolParam(unsigned int id, bool value);
    void SetDoubleParam(unsigned int id, double value);
    void SetStringParam(unsigned int id, const KString& value);

    // The same conversions on their own.
    bool GetBool(const char* text) const;
    double GetDouble(const char* text) const;
    KString& GetString(bool value, KString& text) const;
    KString& GetString(double value, KString& text) const;

    // A mode that does not exist gives "", an unknown text kMerge or kQuaternion.
    KString LoadModeToString(ELoadMode mode) const;
    ELoadMode StringToLoadMode(const KString& text) const;
    KString QuaternionImportModeModeToString(EQuaternioImportMode mode) const;
    EQuaternioImportMode StringToQuaternionImportMode(const KString& text) const;

    int GetNbParameters() const { return mEntries.GetCount(); }
    /// The first entry with that id, or null.
    KOzaUserParamEntry* Entry(unsigned int id);
    const KOzaUserParamEntry* Entry(unsigned int id) const;

    /// Appends copies of the entries, which stay the caller's.
    void AddUserParams(const KArrayTemplate<KOzaUserParamEntry*>& entries);

    /// The settings above in a section of a file, without the unit texts, which describe the present host,
    /// and the conversions between pivots and nulls. Save answers whether everything was written.
    void Load(ozaplugins_200602_KBaselib::KConfigFile& file, const char* section);
    bool Save(ozaplugins_200602_KBaselib::KConfigFile& file, const char* section) const;

    /// Writes the unit text for the host's present unit and, unless messageOnly is set, the master scale that
    /// follows from it.
    void ComputeMasterScale(bool import, bool messageOnly);

private:
    void ResetRange(int first, int last);

    KArrayTemplate<KOzaUserParamEntry*> mEntries;
};

} // namespace ozaplugins_200602
