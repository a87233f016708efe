#pragma once

#include "kbaselib/karray.h"
#include "ozafilesdk/io/kozaio.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/scene/kozasceneinfo.h"
#include "token/iozaobject.h"

#include <memory>

namespace ozaplugins_200602 {

class KOzaNativeReader;
class KOzaReader;
class KOzaScene;
class KOzaTakeInfo;
class KStreamOptionsOza;

/// Reads a file of any format into a scene. The manager makes and destroys it:
///
///     KOzaImporter* importer = manager->CreateKOzaImporter();
///     importer->Initialize("scene.oza"); // opens it
///     for (int i = 0; i < importer->GetTakeCount(); ++i)
///         importer->GetTakeInfo(i)->mSelect = false;
///     read = importer->Import(*scene); // or GetLastErrorString() tells why not
class KOzaImporter : public KOzaIO {
public:
    using IOzaObject = ozaplugins_200602_KOzaObject::IOzaObject;

    enum EFileFormat : int {
        eOZABinary = 0,
        eOZAASCII = 1,
        eOZAEncrypted = 2,
        eDxf = 3,
        e3ds = 4,
        eObj = 5,
        eCollada = 6,
        eBiovisionBvh = 7,
        eMotionAnalysisHtr = 8,
        eMotionAnalysisTrc = 9,
        eAcclaimAsf = 10,
        eAcclaimAmc = 11,
        eViconC3d = 12,
        eAdaptiveOpticsAoa = 13,
        eSuperfluoMcd = 14,
        ePuppeteerVpm = 15,
        eLumivexMov = 16,
        eAscensionBrd = 17,
        eFileFormatCount,
    };

    /// What of an OZA file reaches the scene, as far as KStreamOptionsOza::EOption tells.
    enum EImportState : int {
        eNodeAttributes = 0,
        eMaterials = 1,
        eTextures = 2,
        eLinks = 3,
        eShapes = 4,
        eGobos = 5,
        eAnimation = 6,
        eCharacters = 7,
        eGlobalSettings = 8,
        ePivots = 9,
        eConstraints = 10,
        eMergeLayersAndTimeWarps = 11,
        eImportStateCount,
    };

    /// Whether options may take a look at the whole file, when it has no summary of its content.
    enum EStreamOptionsGeneration : int { eParseFile = 0, eDoNotParseFile = 1 };

    explicit KOzaImporter(KOzaSdkManager& manager);
    ~KOzaImporter() override;

    /// Begins anew with another file. An OZA file is opened at once, and the answer tells whether that
    /// worked.
    bool Initialize(const char* fileName) override;
    /// Lets go of the file and of all that is known of it, and restores the states. Format and password stay.
    void Reset();

    // The format. OZA files tell theirs, other files have it from their extension.

    bool IsNativeExtension() const;
    /// False, with version 0.0.0, for a file of no format. A version that is too new is told all the same.
    bool DetectFileFormat(const char* fileName, EFileFormat& format, int& major, int& minor, int& revision);
    void SetFileFormat(EFileFormat format) {
        mFormat = format;
        mIsFormatFound = false;
    }
    EFileFormat GetFileFormat() const { return mFormat; }
    bool IsOZAFileFormat() const { return mFormat >= eOZABinary && mFormat <= eOZAEncrypted; }
    /// "" for a format that does not exist.
    static const char* GetFileFormatDescription(EFileFormat format);
    static const char* GetFileFormatExtension(EFileFormat format);

    // The file.

    bool FileOpen();
    void FileClose();
    /// 5.0.0 for all older ones, too.
    void GetFileVersion(int& major, int& minor, int& revision) const;
    /// False, and the arguments as they were, when the file names no resolution.
    bool GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& width,
                                    double& height) const;

    // What to read. Whatever is not set here, the options in the file decide.

    void SetPassword(const char* password) { mPassword = password; }
    void SetState(EImportState state, bool value);
    bool GetState(EImportState state) const;
    /// Everything is to be read.
    void ResetConfiguration();

    // What an OZA file holds, known before the scene is read; 0, null and "" for other formats.

    int GetTakeCount();
    /// The importer's own: what is changed in it governs the import. Null for an index outside the takes.
    KOzaTakeInfo* GetTakeInfo(int index);
    KString GetCurrentTakeName();
    KOzaSceneInfo* GetSceneInfo();

    // The options.

    /// New options of the format, with what the file tells and what was set here; null when there are none.
    /// They go back with ReleaseImportOptions.
    KStreamOptions* GetImportOptions(EStreamOptionsGeneration generation);
    void ReleaseImportOptions(KStreamOptions* options);
    /// Puts takes, password and states into the options.
    void SetImportOptionsInfo(KStreamOptionsOza* options) const;
    /// Takes over those of the options.
    void GetImportOptionsInfo(const KStreamOptionsOza* options);
    /// Writes the takes and the scene information of the options into the summary of the open OZA file.
    /// Always false.
    bool UpdateImportOptions(KStreamOptions* options);

    /// Reads the file, which stays open, into the scene. An OZA file replaces what is there; what other
    /// formats bring comes on top.
    ///
    /// Names that had clashed come as the file has them. KOzaSceneRenamer::RenameFor(eFromOzaExactly) gives
    /// back those from before the save.
    bool Import(KOzaScene& scene, KStreamOptions* options = nullptr);

    // The same for a scene within another one's file.

    KStreamOptions* GetImportOptions(IOzaObject* object);
    bool Import(KOzaScene& scene, KStreamOptions* options, IOzaObject* object);

private:
    struct Version {
        int Major = 0;
        int Minor = 0;
        int Revision = 0;
    };
    struct RenderResolution {
        bool IsValid = false;
        KString CameraName;
        KString Mode;
        double Width = 0.0;
        double Height = 0.0;
    };

    std::unique_ptr<KOzaNativeReader> OpenNative(const char* fileName, EFileFormat& format, Version& version);
    void TakeError(const KOzaReader& reader);
    bool ReadScene(KOzaScene& scene, KStreamOptions& options);
    bool LoadOptions();
    void CopySummary(const KStreamOptionsOza& options);
    void ForgetSummary();

    EFileFormat mFormat = eOZABinary;
    /// Whether the file's name told the format, so that it is not that of the next file.
    bool mIsFormatFound = false;
    Version mVersion;
    RenderResolution mRenderResolution;
    std::unique_ptr<KOzaReader> mReader;
    /// The same reader, when it reads OZA files.
    KOzaNativeReader* mNativeReader = nullptr;

    KString mPassword;
    bool mStates[eImportStateCount];
    /// Whether the caller chose the state, so that the file has no say in it.
    bool mIsStateSet[eImportStateCount];

    /// Whether the members below, and the states that are left to the file, are known.
    bool mOptionsLoaded = false;
    KArrayTemplate<KOzaTakeInfo*> mTakeInfos;
    KString mCurrentTakeName;
    KOzaReference<KOzaSceneInfo> mSceneInfo;
};

} // namespace ozaplugins_200602
