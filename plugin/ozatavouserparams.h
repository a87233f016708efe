#pragma once

#include "ozafilesdk/io/kozauserparams.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"

/// The release that windows and file names tell.
inline constexpr char kPluginVersion[] = "2006.02";

/// Every option of the plug-in. There is one object, which the commands and windows change, and which imports
/// and exports read. It keeps itself in a settings file of the configuration directory: it loads the file
/// when it is created and writes it when it is freed, beside the times when a window saves it.
class OzaTavoUserParams : public ozaplugins_200602::KOzaUserParams {
public:
    /// The ids that the plug-in adds. Saved under the same names.
    enum {
        kImportShowUI = kUserParamCount,
        kImportForceWeightNormalize,
        kImportDeformNullsAsJoints,
        kImportHardEdges,
        kImportOverrideNormalsLock,
        kProtectDrivenKeys,
        /// Whether an import without its window leaves locked attributes locked.
        kSetLockedAttrib,
        kMergeAnimationLayers,
        kExportShowUI,
        kExportSelectionOnly,
        kExportAnimationOnly,
        kExportHardEdges,
        kExportBypassRrsInheritance,
        kExportConstraints,
        kImportConstraints,
        kExportCharacter,
        kImportCharacter,
        kImportDXFObjectDerivation,
        kImportDXFWeldVertices,
        kExportDXFDeformedModels
    };

    static void AllocateUserParams();
    /// Never null: makes the object when there is none.
    static OzaTavoUserParams* UserParamsRef();
    /// Saves the settings; when they can't be written, the user is told.
    static void FreeUserParams();

    OzaTavoUserParams();
    ~OzaTavoUserParams() override;

    void Reset() override;

    /// What the file lacks keeps its value.
    void Load() override;
    /// Whether everything was written.
    bool Save() override;
    /// The settings file's name.
    ozaplugins_200602_KBaselib::KString GetRegistryPath() const;
    /// The same with its folder, for messages.
    ozaplugins_200602_KBaselib::KString GetFullRegistryPath() const;

    ESysUnits GetSystemUnitInfo() const override;
    double GetSystemScale(ESysUnits) const override { return 1; }

    /// Brings the two unit texts up to date with the host's unit and resets nothing else.
    void ResetExport() override { RefreshUnitTexts(); }
    void ResetImport() override { RefreshUnitTexts(); }

    // These hold while the plug-in runs; their texts in the table follow with every Save.
    ELoadMode GetImportType() const { return mLoadMode; }
    void SetImportType(ELoadMode mode) { mLoadMode = mode; }
    EQuaternioImportMode GetQuaternionImportType() const { return mQuaternionMode; }
    void SetQuaternionImportType(EQuaternioImportMode mode) { mQuaternionMode = mode; }

    using EObjectDerivation = ozaplugins_200602::KStreamOptionsDxf::EObjectDerivation;
    /// False, and nothing changed, when the setting names none.
    bool GetDXFObjectDerivation(EObjectDerivation& derivation) const;
    void SetDXFObjectDerivation(EObjectDerivation derivation);

private:
    void LocalReset();
    void ComputeUnitTexts();
    void RefreshUnitTexts();

    ELoadMode mLoadMode = kMerge;
    ozaplugins_200602_KBaselib::KString mProductKey;
    EQuaternioImportMode mQuaternionMode = kQuaternion;
};
