#pragma once

#include "kbaselib/karray.h"
#include "ozafilesdk/io/kozaio.h"
#include "ozafilesdk/io/kozascenerenamer.h"
#include "token/iozaobject.h"

#include <memory>

namespace ozaplugins_200602 {

class KOzaScene;
class KOzaWriter;
class KStreamOptionsOza;

/// Writes a scene to a file of any format. The manager makes and destroys it:
///
///     KOzaExporter* exporter = manager->CreateKOzaExporter();
///     exporter->Initialize("scene.oza");
///     exporter->SetFileFormat(KOzaExporter::eOZABinary);
///     saved = exporter->Export(*scene); // or GetLastErrorString() tells why not
class KOzaExporter : public KOzaIO {
public:
    using IOzaObject = ozaplugins_200602_KOzaObject::IOzaObject;

    enum EFileFormat : int {
        eOZABinary = 0,
        eOZAASCII = 1,
        eOZAEncrypted = 2,
        eOZA5Binary = 3,
        eOZA5ASCII = 4,
        eDxf = 5,
        e3ds = 6,
        eObj = 7,
        eCollada = 8,
        eBiovisionBvh = 9,
        eMotionAnalysisHtr = 10,
        eMotionAnalysisTrc = 11,
        eAcclaimAsf = 12,
        eAcclaimAmc = 13,
        eViconC3d = 14,
        eAdaptiveOpticsAoa = 15,
        eSuperfluoMcd = 16,
        ePuppeteerVpm = 17,
        eLumivexMov = 18,
        eAscensionBrd = 19,
        eFileFormatCount,
    };

    /// What goes into an OZA file, as far as KStreamOptionsOza::EOption tells; all but eEmbedMedia unless it
    /// is told otherwise.
    enum EExportState : int {
        eNodeAttributes = 0,
        eMaterials = 1,
        eTextures = 2,
        eEmbedMedia = 3,
        eLinks = 4,
        eShapes = 5,
        eGobos = 6,
        eAnimation = 7,
        eCharacters = 8,
        eGlobalSettings = 9,
        ePivots = 10,
        eExportStateCount,
    };

    explicit KOzaExporter(KOzaSdkManager& manager);
    ~KOzaExporter() override;

    /// Begins anew with another file. What Reset leaves stays.
    bool Initialize(const char* fileName) override;
    /// Lets go of the writer, and restores the states. Format, password and export version stay.
    void Reset();

    // What to write. Export passes states and password on when it gets no options;
    // SetExportOptionsInfo puts them into options of the caller's.

    /// Restores the states.
    void ResetConfiguration();
    void SetState(EExportState state, bool value);
    bool GetState(EExportState state) const;
    /// For binary files; text files have none. It only keeps honest readers out: nothing is encrypted with
    /// it.
    void SetPassword(const char* password) { mPassword = password; }

    // The format.

    /// Creates the file at once, unless there is one already: that keeps the format it was created in.
    void SetFileFormat(EFileFormat format);
    EFileFormat GetFileFormat() const { return mFormat; }
    /// Chooses between the binary and the ASCII form, and creates no file.
    void SetFileModeBinary(bool binary) { mFormat = binary ? eOZABinary : eOZAASCII; }
    bool IsFileModeBinary() const { return mFormat == eOZABinary || mFormat == eOZA5Binary; }
    /// "" for a format that does not exist.
    static const char* GetFileFormatDescription(EFileFormat format);
    static const char* GetFileFormatExtension(EFileFormat format);

    /// The versions that can be written to the file created, whatever format is asked for. The names go with
    /// the file.
    KArrayTemplate<KString*> GetWritableVersions(EFileFormat format) const;

    /// Chooses the version for this file and for those to come, and how names are fitted to it. False when
    /// the file created has no such version, or there is none.
    bool SetFileExportVersion(const KString& version, KOzaSceneRenamer::ERenamingMode mode);

    // The file.

    bool FileCreate();
    void FileClose();

    // The options.

    /// Those of the format of the file created, with their defaults; null when there is none. They go back
    /// with ReleaseExportOptions.
    KStreamOptions* GetExportOptions();
    void ReleaseExportOptions(KStreamOptions* options);
    /// Sets the options to their defaults, and then to the states and the password.
    void SetExportOptionsInfo(KStreamOptionsOza* options) const;

    /// Writes the scene, and finishes the file in any case; the next export creates it anew.
    ///
    /// The format is that of SetFileFormat, and binary OZA until one is set, whatever the file's extension
    /// says. Motion formats write the selected nodes, in the frames of the options.
    ///
    /// An OZA file that was there before stays as it was when the export fails.
    ///
    /// Names that clashed stay changed in the scene until KOzaSceneRenamer::RenameFor(eFromOzaExactly).
    /// Before version 6, pivots stay converted, too: the nodes move as before, with other curves. Formats
    /// other than OZA may leave triangles, deformed points and short names behind.
    ///
    /// Whoever hears of the progress is to leave the scene as it is. When he takes objects out, or moves
    /// them, the export fails.
    bool Export(KOzaScene& scene, KStreamOptions* options = nullptr);

    // The same for a scene within another one's file, in the form of version 5.

    KStreamOptions* GetExportOptions(IOzaObject* object);
    bool Export(KOzaScene& scene, KStreamOptions* options, IOzaObject* object);

    /// For writers that have to sample animated pivots, in frames per second; 0 lets them choose.
    double mPivotFrameRate = 0.0;

private:
    /// Answers whether the writer knows the version.
    bool PassVersionOn();
    bool HasRoot(const KOzaScene& scene);

    EFileFormat mFormat = eOZABinary;
    std::unique_ptr<KOzaWriter> mWriter;
    KString mPassword;
    bool mStates[eExportStateCount];
    KString mExportVersion;
    /// 0 until a mode is chosen.
    KOzaSceneRenamer::ERenamingMode mRenamingMode{};
    /// Null for formats that can't do without the caller's.
    KStreamOptions* mDefaultOptions = nullptr;
};

} // namespace ozaplugins_200602
