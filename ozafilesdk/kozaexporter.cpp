/*
 * Writes a scene to a file through a writer that a table of formats supplies, along with default
 * options for some formats. The exporter needs a file name and a format first; FileCreate then
 * makes the writer and opens the file, and Export passes the scene to it, closes the file and
 * drops the writer. Export calls FileCreate itself if there is no writer. Changing the format or
 * dropping the writer is refused while the exporter is busy. The variants for a single object use
 * a version 5 writer of their own instead of mWriter.
 */
#include "ozafilesdk/kozaexporter.h"

#include "ozafilesdk/collada/kozawritercollada.h"
#include "ozafilesdk/collada/kstreamoptionscollada.h"
#include "ozafilesdk/geometryformats/kozawriter3ds.h"
#include "ozafilesdk/geometryformats/kozawriterdxf.h"
#include "ozafilesdk/geometryformats/kozawriterobj.h"
#include "ozafilesdk/io/kozawriter.h"
#include "ozafilesdk/io/kstreamoptions3ds.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"
#include "ozafilesdk/io/kstreamoptionsobj.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/motion/kozawriteracclaimamc.h"
#include "ozafilesdk/motion/kozawriteracclaimasf.h"
#include "ozafilesdk/motion/kozawriteradaptiveoptics.h"
#include "ozafilesdk/motion/kozawriterascension.h"
#include "ozafilesdk/motion/kozawriterbiovision.h"
#include "ozafilesdk/motion/kozawriterlumivexmov.h"
#include "ozafilesdk/motion/kozawritermotionanalysishtr.h"
#include "ozafilesdk/motion/kozawritermotionanalysistrc.h"
#include "ozafilesdk/motion/kozawriterpuppeteer.h"
#include "ozafilesdk/motion/kozawritervicon.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/oza/kozawriteroza.h"
#include "ozafilesdk/oza/kozawriteroza6.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <utility>

namespace ozaplugins_200602 {

namespace {

/// Makes the writer of an OZA file in one of its forms.
template <typename Writer, KOzaNativeWriter::EExportMode Mode>
KOzaWriter* MakeNativeWriter(KOzaSdkManager& manager, KOzaIO& frontEnd) {
    // The mode is a template argument so that each form gets a plain function for the table:
    // binary and ascii share KOzaWriterOza6 and differ only here.
    auto* writer = new Writer(manager, frontEnd);
    writer->SetExportMode(Mode);
    return writer;
}

/// Some writers know two formats, and are told which.
template <typename Writer, auto... Arguments> KOzaWriter* MakeWriter(KOzaSdkManager& manager, KOzaIO&) {
    // The arguments follow the manager in the constructor call: the AOA entry passes false and the
    // MCD entry true to the same writer.
    return new Writer(manager, Arguments...);
}

template <typename Options> KStreamOptions* MakeOptions() { return new Options; }

// An entry holds functions, not objects, so a writer or options come into being only when
// FileCreate calls them.
struct Format {
    const char* Description;
    const char* Extension;
    KOzaWriter* (*MakeWriter)(KOzaSdkManager& manager, KOzaIO& frontEnd);
    /// Null when there are no options to export with unless the caller gives some.
    KStreamOptions* (*MakeOptions)() = nullptr;
};

/// By KOzaExporter::EFileFormat.
constexpr Format kFormats[] = {
    {"OZA binary (*.oza)", "oza", MakeNativeWriter<KOzaWriterOza6, KOzaNativeWriter::eExportBinary>,
     MakeOptions<KStreamOptionsOza>},
    {"OZA ascii (*.oza)", "oza", MakeNativeWriter<KOzaWriterOza6, KOzaNativeWriter::eExportASCII>,
     MakeOptions<KStreamOptionsOza>},
    {"OZA encrypted (*.oza)", "oza", MakeNativeWriter<KOzaWriterOza6, KOzaNativeWriter::eExportEncrypted>,
     MakeOptions<KStreamOptionsOza>},
    {"OZA 5.0 binary (*.oza)", "oza", MakeNativeWriter<KOzaWriterOza, KOzaNativeWriter::eExportBinary>,
     MakeOptions<KStreamOptionsOza>},
    {"OZA 5.0 ascii (*.oza)", "oza", MakeNativeWriter<KOzaWriterOza, KOzaNativeWriter::eExportASCII>,
     MakeOptions<KStreamOptionsOza>},
    {"Draftel DXF (*.dxf)", "dxf", MakeWriter<KOzaWriterDxf>, MakeOptions<KStreamOptionsDxf>},
    {"Prismo 3DS (*.3ds)", "3ds", MakeWriter<KOzaWriter3DS>, MakeOptions<KStreamOptions3ds>},
    {"Tribo OBJ (*.obj)", "obj", MakeWriter<KOzaWriterObj>, MakeOptions<KStreamOptionsObj>},
    {"Collada (*.dae)", "dae", MakeWriter<KOzaWriterCollada>, MakeOptions<KStreamOptionsCollada>},
    {"Biovision (*.bvh)", "bvh", MakeWriter<KOzaWriterBiovision>},
    {"Motion Analysis HTR (*.htr)", "htr", MakeWriter<KOzaWriterMotionAnalysisHtr>},
    {"Motion Analysis TRC (*.trc)", "trc", MakeWriter<KOzaWriterMotionAnalysisTrc>},
    {"Acclaim ASF (*.asf)", "asf", MakeWriter<KOzaWriterAcclaimAsf>},
    {"Acclaim AMC (*.amc)", "amc", MakeWriter<KOzaWriterAcclaimAmc>},
    {"Vicon C3D (*.c3d)", "c3d", MakeWriter<KOzaWriterVicon>},
    {"Adaptive Optics AOA (*.aoa)", "aoa", MakeWriter<KOzaWriterAdaptiveOptics, false>},
    {"Superfluo MCD (*.mcd)", "mcd", MakeWriter<KOzaWriterAdaptiveOptics, true>},
    {"Puppeteer VPM (*.vpm)", "vpm", MakeWriter<KOzaWriterPuppeteer>},
    {"Lumivex MOV (*.mov)", "mov", MakeWriter<KOzaWriterLumivexMov>},
    {"Ascension BRD (*.brd)", "brd", MakeWriter<KOzaWriterAscension>},
};
// This compares the number of entries only. FindFormat uses the format as the index, so a new
// entry must stand at the place of its enum value.
static_assert(std::size(kFormats) == KOzaExporter::eFileFormatCount);

const Format* FindFormat(KOzaExporter::EFileFormat format) {
    return format >= 0 && format < KOzaExporter::eFileFormatCount ? &kFormats[format] : nullptr;
}

/// The option that each state sets.
constexpr KStreamOptionsOza::EOption kStateOptions[] = {
    KStreamOptionsOza::kNodeAttributes, KStreamOptionsOza::kMaterials, KStreamOptionsOza::kTextures,
    KStreamOptionsOza::kEmbedMedia,     KStreamOptionsOza::kLinks,     KStreamOptionsOza::kShapes,
    KStreamOptionsOza::kGobos,          KStreamOptionsOza::kAnimation, KStreamOptionsOza::kCharacters,
    KStreamOptionsOza::kGlobalSettings, KStreamOptionsOza::kPivots,
};
// SetExportOptionsInfo pairs state i with entry i, so the order must follow EExportState; the
// assert would not notice two that are swapped.
static_assert(std::size(kStateOptions) == KOzaExporter::eExportStateCount);

} // namespace

// Life.

KOzaExporter* KOzaSdkManager::AllocateKOzaExporter() { return new KOzaExporter(*this); }

KOzaExporter* KOzaSdkManager::CreateKOzaExporter() { return Keep(eExporters, AllocateKOzaExporter()); }

// A busy exporter is refused before Destroy is reached, and so stays alive for the work that is
// using it.
bool KOzaSdkManager::DestroyKOzaExporter(KOzaExporter* exporter) {
    return !(exporter && exporter->IsBusy()) && Destroy(eExporters, exporter);
}

KOzaExporter::KOzaExporter(KOzaSdkManager& manager) : KOzaIO(manager) { ResetConfiguration(); }

KOzaExporter::~KOzaExporter() { ReleaseExportOptions(mDefaultOptions); }

bool KOzaExporter::Initialize(const char* fileName) {
    if (IsBusy())
        return false;
    // This closes a file that is still open and puts the states back to their defaults. It leaves
    // the format, the version and the renaming mode as they were.
    Reset();
    return KOzaIO::Initialize(fileName);
}

void KOzaExporter::Reset() {
    if (IsBusy())
        return;
    FileClose();
    ResetConfiguration();
    mMessage.Empty();
}

// What to write.

void KOzaExporter::ResetConfiguration() {
    std::ranges::fill(mStates, true);
    mStates[eEmbedMedia] = false;
}

void KOzaExporter::SetState(EExportState state, bool value) {
    if (state >= 0 && state < eExportStateCount)
        mStates[state] = value;
}

bool KOzaExporter::GetState(EExportState state) const {
    return state >= 0 && state < eExportStateCount && mStates[state];
}

// The format.

void KOzaExporter::SetFileFormat(EFileFormat format) {
    if (IsBusy())
        return;
    // If a writer is already there it stays, and the new format counts from the next FileCreate
    // on. The result of FileCreate is not passed on; after a failure there is still no writer, so
    // Export tries again.
    mFormat = format;
    if (!mWriter)
        FileCreate();
}

const char* KOzaExporter::GetFileFormatDescription(EFileFormat format) {
    const Format* found = FindFormat(format);
    return found ? found->Description : "";
}

const char* KOzaExporter::GetFileFormatExtension(EFileFormat format) {
    const Format* found = FindFormat(format);
    return found ? found->Extension : "";
}

KArrayTemplate<KString*> KOzaExporter::GetWritableVersions(EFileFormat) const {
    return mWriter ? mWriter->GetSupportedVersions() : KArrayTemplate<KString*>();
}

bool KOzaExporter::SetFileExportVersion(const KString& version, KOzaSceneRenamer::ERenamingMode mode) {
    // Both values are kept even without a writer. The call then returns false, but FileCreate
    // hands them to the writer that it makes later.
    mExportVersion = version;
    mRenamingMode = mode;
    return mWriter && PassVersionOn();
}

bool KOzaExporter::PassVersionOn() {
    mWriter->mRenamingMode = mRenamingMode;
    mWriter->mPivotFrameRate = mPivotFrameRate;
    return mWriter->SetFileExportVersion(mExportVersion);
}

// The file.

bool KOzaExporter::FileCreate() {
    if (IsBusy())
        return false;
    if (mFileName.IsEmpty()) {
        mError.SetLastErrorID(eUninitializedFileName);
        return false;
    }
    const Format* format = FindFormat(mFormat);
    // An unknown format ends here, before the present options and writer are touched.
    if (!format || !BeginLongWork())
        return false;

    // The defaults belong to the format and change with it. For an entry without MakeOptions they
    // become null, and Export then needs options from the caller.
    ReleaseExportOptions(mDefaultOptions);
    mDefaultOptions = format->MakeOptions ? format->MakeOptions() : nullptr;

    // The reset below makes its new writer before it deletes the old one. Closing first keeps the
    // two from existing together, perhaps on the same file.
    FileClose();
    mWriter.reset(format->MakeWriter(mManager, *this));
    if (!mWriter)
        return FailForMemory();
    // The writer has to know its version and renaming mode before it creates the file.
    PassVersionOn();
    if (mWriter->FileCreate(mFileName))
        return true;

    // The code and the text are both read before FileClose destroys the writer. Two codes have a
    // counterpart here; the rest become eUnidentifiedError but keep the writer's text.
    const int error = mWriter->GetLastErrorID();
    SetLastError(error == KOzaWriter::eFileCorrupted    ? eFileCorrupted
                 : error == KOzaWriter::eFileNotCreated ? eFileNotCreated
                                                        : eUnidentifiedError,
                 mWriter->GetError());
    FileClose();
    return false;
}

void KOzaExporter::FileClose() {
    if (!IsBusy())
        mWriter.reset();
}

// The options.

KStreamOptions* KOzaExporter::GetExportOptions() {
    if (!mWriter) {
        mError.SetLastErrorID(eFileNotCreated);
        return nullptr;
    }
    KStreamOptions* options = mWriter->GetWriteOptions();
    if (!options)
        mError.SetLastErrorID(eUnidentifiedError);
    return options;
}

void KOzaExporter::ReleaseExportOptions(KStreamOptions* options) {
    // Options in use are left alone, since the export that works with them would lose them.
    if (options && !IsInUse(options))
        options->Destroy();
}

void KOzaExporter::SetExportOptionsInfo(KStreamOptionsOza* options) const {
    // Reset comes first, as it clears the password and sets every option. What no state covers
    // keeps its default from there: videos and constraints on, merging of layers and time warps
    // off.
    options->Reset();
    if (!mPassword.IsEmpty()) {
        options->mPasswordProtected = true;
        options->mPassword = mPassword;
    }
    for (int state = 0; state < eExportStateCount; ++state)
        options->SetOption(kStateOptions[state], mStates[state]);
}

// Export.

/// Whoever destroyed the root has left nothing that could be written.
bool KOzaExporter::HasRoot(const KOzaScene& scene) {
    if (!scene.GetRootNode())
        mError.SetLastError(eUnidentifiedError, "Scene has no root node");
    return scene.GetRootNode();
}

bool KOzaExporter::Export(KOzaScene& scene, KStreamOptions* options) {
    if (IsBusy() || IsBusy(scene))
        return false;
    // From here on a failure also closes the file, so the next attempt starts with a new writer.
    if (!HasRoot(scene) || !BeginLongWork()) {
        FileClose();
        return false;
    }
    // The error text is copied into a KString first, because SetLastError replaces the error that
    // it is read from.
    if (!mWriter && !FileCreate()) {
        // The text tells why.
        mError.SetLastError(eFileNotCreated, KString(mError.GetLastErrorString()));
        return false;
    }
    // The defaults are filled from the states again at each such export, so changes made to them
    // in between are lost. Defaults that are not OZA options are used as they are.
    if (!options) {
        options = mDefaultOptions;
        if (options && options->Is(KStreamOptionsOza::ClassId))
            SetExportOptionsInfo(static_cast<KStreamOptionsOza*>(options));
    }
    if (!options) {
        FileClose();
        mError.SetLastErrorID(eStreamOptionsNotSet);
        return false;
    }

    // The rate may have changed since FileCreate passed it on.
    mWriter->mPivotFrameRate = mPivotFrameRate;
    // The last bytes reach the disk with the close.
    const bool written = kWithoutMemory(false, [&] {
        // Work ends with the lambda, before the FileClose below, which would do nothing if the
        // exporter were still busy.
        const Work work(*this, scene, options);
        // A failed Write skips the close. A writer that has already closed its file counts as
        // finished, and a close that fails makes the export fail.
        return mWriter->Write(scene, options) && (!mWriter->IsFileOpen() || mWriter->FileClose());
    });
    if (!written)
        SetLastError(eOutOfDiskSpace, mWriter->GetError());
    // The message is fetched after success and failure alike, and before FileClose takes the
    // writer away.
    mWriter->GetMessage(mMessage);
    FileClose();
    return written;
}

KStreamOptions* KOzaExporter::GetExportOptions(IOzaObject* object) {
    if (!object) {
        mError.SetLastErrorID(eFileNotCreated);
        return nullptr;
    }
    // The writer is a temporary that is gone after this statement; the options outlive it.
    KStreamOptions* options = KOzaWriterOza(mManager, *this).GetWriteOptions(object);
    if (!options)
        mError.SetLastErrorID(eUnidentifiedError);
    return options;
}

bool KOzaExporter::Export(KOzaScene& scene, KStreamOptions* options, IOzaObject* object) {
    if (!options || !object) {
        // If both are missing, the options are the ones reported.
        mError.SetLastErrorID(options ? eFileNotCreated : eStreamOptionsNotSet);
        return false;
    }
    if (IsBusy(scene) || !HasRoot(scene))
        return false;
    // This writer lives on the stack and gets only the pivot frame rate; an open mWriter is
    // neither used nor closed.
    KOzaWriterOza writer(mManager, *this);
    writer.mPivotFrameRate = mPivotFrameRate;
    const Work work(*this, scene, options);
    const bool written = writer.Write(scene, options, object);
    if (!written)
        SetLastError(eOutOfDiskSpace, writer.GetError());
    writer.GetMessage(mMessage);
    return written;
}

} // namespace ozaplugins_200602
