#pragma once

#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"
#include "kobject/kstream.h"

#include <span>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KStreamOptions;

/// A table of options, shared by the geometry formats: each format offers some, with what a user interface
/// needs to show them.
///
/// An option that does not exist is 0 and invalid, and setting it changes nothing.
class KStreamOptionsBase : public KStreamOptions {
    K_DECLARE_CLASS(KStreamOptionsBase, KStreamOptions)
public:
    enum EOption : int {
        kNoOption = 0,
        kCreateReferenceNode = 1,
        kForceTriangulation = 2,
        kEvaluateDeformations = 3,
        kWeldVertices = 4,
        kObjectDerivationHeading = 5,
        kObjectDerivation = 6,
        kMaterials = 7,
        kTextureMapping = 8,
        kAnimation = 9,
        kGeometries = 10,
        kLights = 11,
        kCameras = 12,
        kAmbientLight = 13,
        kRescale = 14,
        kReduceKeys = 15,
        kSmoothGroups = 16,
        kUVPerPolygon = 17,
        kOptionCount,
    };

    enum EOptionMode : int { kImport = 0, kExport = 1, kImportAndExport = 2 };

    enum EOptionType : int {
        kHeading = 0, ///< has no value
        kSwitch = 1,
        kChoice = 2, ///< of the items in its name, which stand between '~'
    };

    // Settings of an export that no format reads by now.
    enum EExportContentType : int { kDefaultContentType = 4 };
    enum ETakeStartEnd : int { kDefaultTakeStartEnd = 1 };

    KStreamOptionsBase() = default;
    /// Copies the table, and neither the export settings nor the take name.
    KStreamOptionsBase& operator=(const KStreamOptionsBase& other);

    void SetOption(EOption option, int value);
    int GetOption(EOption option) const { return Find(option).Value; }

    /// Whether the format offers the option.
    void SetValid(EOption option, bool valid);
    bool IsValid(EOption option) const { return Find(option).IsValid; }
    void SetMode(EOption option, EOptionMode mode);
    EOptionMode GetMode(EOption option) const { return Find(option).Mode; }
    void SetType(EOption option, EOptionType type);
    EOptionType GetType(EOption option) const { return Find(option).Type; }
    void SetName(EOption option, const KString& name);
    KString GetName(EOption option) const { return Find(option).Name; }
    /// The option under which this one is shown.
    void SetGroupId(EOption option, EOption group);
    EOption GetGroupId(EOption option) const { return Find(option).Group; }

    void SetExportContentType(EExportContentType type) { mExportContentType = type; }
    EExportContentType GetExportContentType() const { return mExportContentType; }
    void SetOverwriteExistingFiles(bool overwrite) { mOverwriteExistingFiles = overwrite; }
    bool GetOverwriteExistingFiles() const { return mOverwriteExistingFiles; }
    void SetAddPrefix(bool addPrefix) { mAddPrefix = addPrefix; }
    bool GetAddPrefix() const { return mAddPrefix; }
    void SetTakeStartEnd(ETakeStartEnd takeStartEnd) { mTakeStartEnd = takeStartEnd; }
    ETakeStartEnd GetTakeStartEnd() const { return mTakeStartEnd; }

    /// Whether the format knows takes. One that does not has no take name: null, and setting it does nothing.
    virtual bool HandleTakes() const { return false; }
    void SetTakeName(const char* name);
    const char* GetTakeName() const { return HandleTakes() ? static_cast<const char*>(mTakeName) : nullptr; }

protected:
    /// What a format says of one of its options.
    struct Row {
        EOption Option;
        const char* Name;
        int Value;
        EOptionMode Mode;
        EOptionType Type = kSwitch;
        EOption Group = kNoOption;
    };
    /// For the Reset of a format. Options that it does not name keep what they had.
    void SetRows(std::span<const Row> rows);

private:
    struct Option {
        int Value = 0;
        bool IsValid = false;
        EOptionMode Mode = kImportAndExport;
        EOptionType Type = kSwitch;
        EOption Group = kNoOption;
        KString Name;
    };

    static bool IsOption(EOption option) { return option > kNoOption && option < kOptionCount; }
    const Option& Find(EOption option) const { return mTable[IsOption(option) ? option : kNoOption]; }

    /// By option. What stands in the first place answers for those that do not exist.
    Option mTable[kOptionCount] = {{.Type = kHeading, .Name = {}}};
    EExportContentType mExportContentType = kDefaultContentType;
    bool mOverwriteExistingFiles = false;
    bool mAddPrefix = false;
    ETakeStartEnd mTakeStartEnd = kDefaultTakeStartEnd;
    KString mTakeName;
};

} // namespace ozaplugins_200602
