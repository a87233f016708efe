#include "ozafilesdk/kozaimporter.h"

#include "kbaselib/kpath.h"
#include "ozafilesdk/collada/kozareadercollada.h"
#include "ozafilesdk/geometryformats/kozareader3ds.h"
#include "ozafilesdk/geometryformats/kozareaderdxf.h"
#include "ozafilesdk/geometryformats/kozareaderobj.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/motion/kozareaderacclaimamc.h"
#include "ozafilesdk/motion/kozareaderacclaimasf.h"
#include "ozafilesdk/motion/kozareaderadaptiveoptics.h"
#include "ozafilesdk/motion/kozareaderascension.h"
#include "ozafilesdk/motion/kozareaderbiovision.h"
#include "ozafilesdk/motion/kozareaderlumivexmov.h"
#include "ozafilesdk/motion/kozareadermotionanalysishtr.h"
#include "ozafilesdk/motion/kozareadermotionanalysistrc.h"
#include "ozafilesdk/motion/kozareaderpuppeteer.h"
#include "ozafilesdk/motion/kozareadervicon.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/oza/kozareaderoza.h"
#include "ozafilesdk/oza/kozareaderoza6.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::DeleteAndClear;
using ozaplugins_200602_KBaselib::ExtractFileExtension;

namespace {

constexpr const char* kNativeExtension = "oza";

/// Some readers know two formats, and are told which.
template <typename Reader, auto... Arguments> KOzaReader* MakeReader(KOzaSdkManager& manager) {
    return new Reader(manager, Arguments...);
}

struct Format {
    const char* Description;
    const char* Extension;
    /// Null for OZA files, whose reader depends on their version.
    KOzaReader* (*MakeReader)(KOzaSdkManager& manager) = nullptr;
};

/// By KOzaImporter::EFileFormat.
constexpr Format kFormats[] = {
    {"OZA binary (*.oza)", kNativeExtension},
    {"OZA ascii (*.oza)", kNativeExtension},
    {"OZA encrypted (*.oza)", kNativeExtension},
    {"Draftel DXF (*.dxf)", "dxf", MakeReader<KOzaReaderDxf>},
    {"Prismo 3DS (*.3ds)", "3ds", MakeReader<KOzaReader3DS>},
    {"Tribo OBJ (*.obj)", "obj", MakeReader<KOzaReaderObj>},
    {"COLLADA DAE (*.dae)", "dae", MakeReader<KOzaReaderCollada>},
    {"Biovision (*.bvh)", "bvh", MakeReader<KOzaReaderBiovision>},
    {"Motion Analysis (*.htr)", "htr", MakeReader<KOzaReaderMotionAnalysisHtr>},
    {"Motion Analysis (*.trc)", "trc", MakeReader<KOzaReaderMotionAnalysisTrc>},
    {"Acclaim ASF (*.asf)", "asf", MakeReader<KOzaReaderAcclaimAsf>},
    {"Acclaim AMC (*.amc)", "amc", MakeReader<KOzaReaderAcclaimAmc>},
    {"Vicon C3D (*.c3d)", "c3d", MakeReader<KOzaReaderVicon>},
    {"Adaptive Optics AOA (*.aoa)", "aoa", MakeReader<KOzaReaderAdaptiveOptics, false>},
    {"Superfluo MCD (*.mcd)", "mcd", MakeReader<KOzaReaderAdaptiveOptics, true>},
    {"Puppeteer VPM (*.vpm)", "vpm", MakeReader<KOzaReaderPuppeteer>},
    {"Lumivex MOV (*.mov)", "mov", MakeReader<KOzaReaderLumivexMov>},
    {"Ascension BRD (*.brd)", "brd", MakeReader<KOzaReaderAscension>},
};
static_assert(std::size(kFormats) == KOzaImporter::eFileFormatCount);

const Format* FindFormat(KOzaImporter::EFileFormat format) {
    return format >= 0 && format < KOzaImporter::eFileFormatCount ? &kFormats[format] : nullptr;
}

/// The first format with the extension of the file; false, and no change, when there is none.
bool FindFormatOfFile(const char* fileName, KOzaImporter::EFileFormat& format) {
    const KString extension = ExtractFileExtension(fileName).Lower();
    const auto* found = std::ranges::find_if(
        kFormats, [&](const Format& row) { return std::strcmp(row.Extension, extension) == 0; });
    if (found == std::end(kFormats))
        return false;
    format = KOzaImporter::EFileFormat(found - kFormats);
    return true;
}

/// The option that each state sets.
constexpr KStreamOptionsOza::EOption kStateOptions[] = {
    KStreamOptionsOza::kNodeAttributes, KStreamOptionsOza::kMaterials,
    KStreamOptionsOza::kTextures,       KStreamOptionsOza::kLinks,
    KStreamOptionsOza::kShapes,         KStreamOptionsOza::kGobos,
    KStreamOptionsOza::kAnimation,      KStreamOptionsOza::kCharacters,
    KStreamOptionsOza::kGlobalSettings, KStreamOptionsOza::kPivots,
    KStreamOptionsOza::kConstraints,    KStreamOptionsOza::kMergeLayersAndTimeWarps,
};
static_assert(std::size(kStateOptions) == KOzaImporter::eImportStateCount);

} // namespace

// Life.

KOzaImporter* KOzaSdkManager::AllocateKOzaImporter() { return new KOzaImporter(*this); }

KOzaImporter* KOzaSdkManager::CreateKOzaImporter() { return Keep(eImporters, AllocateKOzaImporter()); }

bool KOzaSdkManager::DestroyKOzaImporter(KOzaImporter* importer) {
    return !(importer && importer->IsBusy()) && Destroy(eImporters, importer);
}

KOzaImporter::KOzaImporter(KOzaSdkManager& manager) : KOzaIO(manager) { ResetConfiguration(); }

KOzaImporter::~KOzaImporter() { Reset(); }

bool KOzaImporter::Initialize(const char* fileName) {
    if (IsBusy())
        return false;
    Reset();
    KOzaIO::Initialize(fileName);
    const bool isNative = IsNativeExtension();
    if (isNative || mIsFormatFound)
        SetFileFormat(eOZABinary);
    return !isNative || FileOpen();
}

void KOzaImporter::Reset() {
    if (IsBusy())
        return;
    FileClose();
    ForgetSummary();
    ResetConfiguration();
    mVersion = Version();
    mRenderResolution = RenderResolution();
    mMessage.Empty();
}

// The format.

bool KOzaImporter::IsNativeExtension() const {
    return ExtractFileExtension(mFileName).Lower().Find(kNativeExtension) >= 0;
}

bool KOzaImporter::DetectFileFormat(const char* fileName, EFileFormat& format, int& major, int& minor,
                                    int& revision) {
    Version version;
    EFileFormat found = format;
    bool isKnown = fileName && FindFormatOfFile(fileName, found);
    if (isKnown && found == eOZABinary)
        isKnown = OpenNative(fileName, found, version) != nullptr;
    if (isKnown)
        format = found;
    major = version.Major;
    minor = version.Minor;
    revision = version.Revision;
    return isKnown;
}

const char* KOzaImporter::GetFileFormatDescription(EFileFormat format) {
    const Format* found = FindFormat(format);
    return found ? found->Description : "";
}

const char* KOzaImporter::GetFileFormatExtension(EFileFormat format) {
    const Format* found = FindFormat(format);
    return found ? found->Extension : "";
}

// The file.

bool KOzaImporter::FileOpen() {
    if (IsBusy())
        return false;
    if (mFileName.IsEmpty()) {
        mError.SetLastErrorID(eUninitializedFileName);
        return false;
    }
    FileClose();
    if (!BeginLongWork())
        return false;

    // Nobody has to choose a format that the file's name tells.
    if (IsOZAFileFormat())
        mIsFormatFound = FindFormatOfFile(mFileName, mFormat);
    if (IsOZAFileFormat()) {
        std::unique_ptr<KOzaNativeReader> reader = OpenNative(mFileName, mFormat, mVersion);
        if (!reader)
            return false;
        RenderResolution& resolution = mRenderResolution;
        resolution.IsValid = reader->GetDefaultRenderResolution(resolution.CameraName, resolution.Mode,
                                                                resolution.Width, resolution.Height);
        mNativeReader = reader.get();
        mReader = std::move(reader);
        return true;
    }

    const Format* format = FindFormat(mFormat);
    if (!format)
        return false;
    mReader.reset(format->MakeReader(mManager));
    if (!mReader)
        return FailForMemory();
    if (mReader->FileOpen(mFileName))
        return true;
    TakeError(*mReader);
    FileClose();
    return false;
}

/// Opens an OZA file with the reader for its version; null, with the error set, when it can't be read.
std::unique_ptr<KOzaNativeReader> KOzaImporter::OpenNative(const char* fileName, EFileFormat& format,
                                                           Version& version) {
    version = Version();
    std::unique_ptr<KOzaNativeReader> reader(new KOzaReaderOza(mManager, *this));
    bool isOpen = reader->FileOpen(fileName);
    const int error = reader->GetLastErrorID();
    if (isOpen || error == KOzaReader::eFileVersionNotSupportedYet ||
        error == KOzaReader::eFileVersionNotSupportedAnymore)
        reader->GetVersion(version.Major, version.Minor, version.Revision);
    if (version.Major > 6) {
        mError.SetLastError(eFileVersionNotSupportedYet, KString("OZA File version ") + version.Major +
                                                             " is not supported in this product");
        return nullptr;
    }

    // What is called 5.8.0 may be 6.0.0 already; this reader knows both.
    const auto isVersion = [&](int major, int minor) {
        return version.Major == major && version.Minor == minor && version.Revision == 0;
    };
    if (isOpen && isVersion(5, 8) && !reader->IsBeforeVersion6())
        version = {6, 0, 0};
    else if (isOpen && version.Major == 6) {
        reader.reset(new KOzaReaderOza6(mManager, *this));
        isOpen = reader->FileOpen(fileName);
    }
    if (!isOpen) {
        TakeError(*reader);
        return nullptr;
    }
    constexpr EFileFormat kFormatOfMode[] = {eOZAASCII, eOZABinary, eOZAEncrypted};
    format = kFormatOfMode[reader->GetImportMode()];
    return reader;
}

/// The first errors of a reader mean the same here.
void KOzaImporter::TakeError(const KOzaReader& reader) {
    const int error = reader.GetLastErrorID();
    const bool isShared = error >= eFileCorrupted && error <= eFileNotOpened;
    SetLastError(isShared ? EError(error) : eUnidentifiedError, reader.GetError());
}

void KOzaImporter::FileClose() {
    if (IsBusy())
        return;
    mNativeReader = nullptr;
    mReader.reset();
    mOptionsLoaded = false;
}

void KOzaImporter::GetFileVersion(int& major, int& minor, int& revision) const {
    const bool isOld = mVersion.Major >= 1 && mVersion.Major <= 4;
    const Version version = isOld ? Version{5, 0, 0} : mVersion;
    major = version.Major;
    minor = version.Minor;
    revision = version.Revision;
}

bool KOzaImporter::GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& width,
                                              double& height) const {
    if (!mRenderResolution.IsValid)
        return false;
    cameraName = mRenderResolution.CameraName;
    resolutionMode = mRenderResolution.Mode;
    width = mRenderResolution.Width;
    height = mRenderResolution.Height;
    return true;
}

// What to read.

void KOzaImporter::SetState(EImportState state, bool value) {
    if (state >= 0 && state < eImportStateCount) {
        mStates[state] = value;
        mIsStateSet[state] = true;
    }
}

bool KOzaImporter::GetState(EImportState state) const {
    return state >= 0 && state < eImportStateCount && mStates[state];
}

void KOzaImporter::ResetConfiguration() {
    std::ranges::fill(mStates, true);
    std::ranges::fill(mIsStateSet, false);
}

// What the file holds.

bool KOzaImporter::LoadOptions() {
    if (IsOZAFileFormat() && !mOptionsLoaded)
        ReleaseImportOptions(GetImportOptions(eParseFile));
    return mOptionsLoaded;
}

int KOzaImporter::GetTakeCount() { return LoadOptions() ? mTakeInfos.GetCount() : 0; }

KOzaTakeInfo* KOzaImporter::GetTakeInfo(int index) {
    return LoadOptions() ? mTakeInfos.GetAt(index) : nullptr;
}

KString KOzaImporter::GetCurrentTakeName() { return LoadOptions() ? mCurrentTakeName : KString(); }

KOzaSceneInfo* KOzaImporter::GetSceneInfo() {
    return LoadOptions() ? static_cast<KOzaSceneInfo*>(mSceneInfo) : nullptr;
}

/// Takes over what the options tell of the file.
void KOzaImporter::CopySummary(const KStreamOptionsOza& options) {
    // The options may point at the scene information that is replaced here.
    KOzaSceneInfo* sceneInfo = nullptr;
    if (options.mSceneInfo) {
        sceneInfo = mManager.CreateKOzaSceneInfo();
        *sceneInfo = *options.mSceneInfo;
    }
    ForgetSummary();
    mSceneInfo = sceneInfo;
    for (const KOzaTakeInfo* takeInfo : options.mTakeInfos)
        mTakeInfos.Add(new KOzaTakeInfo(*takeInfo));
    mCurrentTakeName = options.mCurrentTakeName;
}

void KOzaImporter::ForgetSummary() {
    DeleteAndClear(mTakeInfos);
    mCurrentTakeName.Empty();
    if (mSceneInfo)
        mManager.DestroyKOzaSceneInfo(mSceneInfo);
}

// The options.

KStreamOptions* KOzaImporter::GetImportOptions(EStreamOptionsGeneration generation) {
    if (IsBusy() || (!mReader && !FileOpen()) || !BeginLongWork())
        return nullptr;
    KStreamOptions* options = mReader->GetReadOptions(generation == eParseFile);
    if (!options && generation == eParseFile)
        TakeError(*mReader);
    if (!options || !options->Is(KStreamOptionsOza::ClassId))
        return options;

    // The file has its say once; from then on the importer knows.
    auto& native = static_cast<KStreamOptionsOza&>(*options);
    if (!mOptionsLoaded) {
        CopySummary(native);
        for (int state = 0; state < eImportStateCount; ++state)
            if (!mIsStateSet[state])
                mStates[state] = native.GetOption(kStateOptions[state]);
        mOptionsLoaded = true;
    }
    SetImportOptionsInfo(&native);
    return options;
}

void KOzaImporter::ReleaseImportOptions(KStreamOptions* options) {
    if (options && !IsInUse(options))
        options->Destroy();
}

void KOzaImporter::SetImportOptionsInfo(KStreamOptionsOza* options) const {
    options->CopyTakeInfos(mTakeInfos);
    options->mCurrentTakeName = mCurrentTakeName;
    options->mPassword = mPassword;
    for (int state = 0; state < eImportStateCount; ++state)
        options->SetOption(kStateOptions[state], mStates[state]);
}

void KOzaImporter::GetImportOptionsInfo(const KStreamOptionsOza* options) {
    CopySummary(*options);
    mPassword = options->mPassword;
    for (int state = 0; state < eImportStateCount; ++state)
        SetState(EImportState(state), options->GetOption(kStateOptions[state]));
}

bool KOzaImporter::UpdateImportOptions(KStreamOptions* options) {
    return mNativeReader && options && options->Is(KStreamOptionsOza::ClassId) &&
           mNativeReader->UpdateImportOptions(options);
}

// Import.

bool KOzaImporter::Import(KOzaScene& scene, KStreamOptions* options) {
    if (IsBusy() || IsBusy(scene) || (!mReader && !FileOpen()) || !BeginLongWork())
        return false;

    KStreamOptionsOza localOptions;
    KStreamOptions* fileOptions = nullptr;
    if (!options && mOptionsLoaded) {
        SetImportOptionsInfo(&localOptions);
        options = &localOptions;
    } else if (!options) {
        options = fileOptions = GetImportOptions(eParseFile);
        if (!options)
            return false;
    }

    const bool read = ReadScene(scene, *options);
    ReleaseImportOptions(fileOptions);
    return read;
}

bool KOzaImporter::ReadScene(KOzaScene& scene, KStreamOptions& options) {
    // What other readers make comes below the root.
    if (!mNativeReader && !scene.GetRootNode()) {
        mError.SetLastError(eUnidentifiedError, "Scene has no root node");
        return false;
    }
    const Work work(*this, scene, &options);
    bool read = kWithoutMemory(false, [&] { return mReader->Read(scene, &options); });
    mReader->GetMessage(mMessage);

    // Whoever was short of memory may have left something out. Other readers add to what the scene holds
    // already, and have taken back their own part.
    if (mNativeReader && OzaSdkIsMemoryLow()) {
        scene.Clear();
        read = false;
    }
    if (!read) {
        if (mReader->GetLastErrorID() == KOzaReader::eWrongPassword)
            mError.SetLastError(ePasswordError,
                                "File is password protected and the provided password is wrong.");
        else
            TakeError(*mReader);
        return false;
    }
    if (mSceneInfo) {
        if (!scene.GetSceneInfo())
            scene.SetSceneInfo(mManager.CreateKOzaSceneInfo());
        *scene.GetSceneInfo() = *mSceneInfo;
    }
    return true;
}

KStreamOptions* KOzaImporter::GetImportOptions(IOzaObject* object) {
    if (!object) {
        mError.SetLastErrorID(eFileNotCreated);
        return nullptr;
    }
    KOzaReaderOza reader(mManager, *this);
    KStreamOptions* options = reader.GetReadOptions(object, true);
    if (!options)
        TakeError(reader);
    return options;
}

bool KOzaImporter::Import(KOzaScene& scene, KStreamOptions* options, IOzaObject* object) {
    if (!options || !object) {
        mError.SetLastErrorID(options ? eFileNotCreated : eStreamOptionsNotSet);
        return false;
    }
    if (IsBusy(scene))
        return false;
    KOzaReaderOza reader(mManager, *this);
    const Work work(*this, scene, options);
    const bool read = reader.Read(scene, options, object);
    if (!read)
        TakeError(reader);
    reader.GetMessage(mMessage);
    return read;
}

} // namespace ozaplugins_200602
