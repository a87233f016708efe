/*
 * Opens native scene files and reads their options or a whole scene from them. FileOpen creates
 * mFile, on which the other calls work until FileClose destroys it; GetReadOptions and Read also
 * accept a file that somebody else has open, for a scene nested in it. Read empties the scene,
 * bundles what the block readers need in a KOzaReadContext and has ReadScene call them in an order
 * that lets later blocks find the objects of earlier ones. Failures end up in mError, and findings
 * that do not end the read in mMessage.
 */
#include "ozafilesdk/oza/kozanativereader.h"

#include "kbaselib/kalloc.h"
#include "kbaselib/kpath.h"
#include "kobject/kprogress.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/oza/kozacamerablocks.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozaconnectionblocks.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozanodeblocks.h"
#include "ozafilesdk/oza/kozaobjectblocks.h"
#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozasettingsblocks.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/oza/kozatakeblocks.h"
#include "ozafilesdk/scene/kozasceneconnections.h"
#include "token/kozaobjectmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KOzaObject;

namespace {

using Options = KStreamOptionsOza;

constexpr const char* kRootName = "Model::Scene";

/// A read replaces all that the scene holds.
void EmptyScene(KOzaScene& scene, KOzaSdkManager& manager) {
    scene.Clear();
    KOzaEntity& entity = *scene.GetEntity();
    // The count is asked again in each round, from the end of the list. A constraint that cannot
    // be destroyed stays in the list, so the loop has to stop there or it would never end.
    while (entity.GetConstraintCount() > 0) {
        KOzaConstraint* constraint = entity.GetConstraint(entity.GetConstraintCount() - 1);
        if (!constraint || !manager.DestroyKOzaConstraint(constraint))
            break;
    }
    scene.RemoveKOzaDeformers();
    // Each call takes one use back.
    while (const int count = entity.GetMaterialCount())
        entity.RemoveMaterial(entity.GetMaterial(count - 1));
    while (const int count = entity.GetTextureCount())
        entity.RemoveTexture(entity.GetTexture(count - 1));
    while (const int count = entity.GetVideoCount())
        entity.RemoveVideo(entity.GetVideo(count - 1));
}

/// False, with the error set, when something may be missing for want of memory.
bool HasMemory(KOzaReadContext& context) {
    if (OzaSdkIsMemoryLow())
        context.Error.SetLastError(KOzaReader::eUnidentifiedError, "Out of memory");
    return !OzaSdkIsMemoryLow();
}

} // namespace

/// The layout of a scene within another file, up to the end of the scope. It may differ from the file's own.
class KOzaNativeReader::NestedLayout {
public:
    /// Null for a scene that has the file to itself.
    explicit NestedLayout(IOzaObject* file) : mFile(file), mIsOuterBefore(file && file->IsBeforeVersion6()) {
        // A scene without "Definitions" at the present place in the file is taken for one from
        // before version 6. The outer answer was saved above, before this overwrites it.
        if (mFile)
            mFile->SetIsBeforeVersion6(mFile->FieldGetInstanceCount("Definitions") == 0);
    }
    ~NestedLayout() {
        if (mFile)
            mFile->SetIsBeforeVersion6(mIsOuterBefore);
    }
    NestedLayout(const NestedLayout&) = delete;
    NestedLayout& operator=(const NestedLayout&) = delete;

private:
    IOzaObject* mFile;
    bool mIsOuterBefore;
};

KOzaNativeReader::KOzaNativeReader(KOzaSdkManager& manager, KOzaIO& frontEnd)
    : KOzaReader(manager), mFrontEnd(frontEnd) {}

KOzaNativeReader::~KOzaNativeReader() {
    if (IsFileOpen())
        FileClose();
}

bool KOzaNativeReader::FileOpen(const char* fileName) {
    // Begins with an empty header, so that GetDefaultRenderResolution does not answer with values
    // of a file opened earlier.
    mHeader = KOzaFileHeaderInfo();
    // The object outlives an open that failed, and the next call uses it again. Only FileClose
    // lets go of it.
    if (!mFile)
        mFile = KOzaObjectCreate();
    if (mFile->ProjectOpen(MakeFullPath(KGetCurrentDirectory(), fileName), false, false, &mHeader))
        return true;

    const int error = mFile->GetLastErrorID();
    // Numbers in this range mean the same for the file and for the reader and are passed on. Any
    // other becomes eUnidentifiedError, but the file's own text is kept in both cases.
    const bool isShared = error >= kOzaErrorCorrupted && error <= kOzaErrorNotCreated;
    mError.SetLastError(isShared ? error : static_cast<int>(eUnidentifiedError), mFile->GetLastErrorString());
    return false;
}

bool KOzaNativeReader::FileClose() {
    if (!mFile) {
        mError.SetLastErrorID(eFileNotOpened);
        return false;
    }
    const bool closed = mFile->ProjectClose();
    // The error has to be fetched from the file before it is destroyed below. That happens even if
    // closing failed, so a second call finds no file and reports eFileNotOpened.
    if (!closed) {
        if (mFile->GetLastErrorID() == kOzaErrorNotOpened)
            mError.SetLastErrorID(eFileNotOpened);
        else
            mError.SetLastError(eUnidentifiedError, mFile->GetLastErrorString());
    }
    mFile->Destroy();
    mFile = nullptr;
    return closed;
}

int KOzaNativeReader::GetImportMode() const {
    if (!mFile)
        return 0;
    // Encryption is asked first, so an encrypted file answers 2 even if it is binary. Text files
    // and a missing file both answer 0.
    return mFile->IsEncrypted() ? 2 : mFile->IsBinary() ? 1 : 0;
}

void KOzaNativeReader::GetVersion(int& major, int& minor, int& revision) const {
    KOza::ProjectConvertVersionNumber(mFile ? mFile->ProjectGetSectionVersion(0) : 0, major, minor, revision);
}

bool KOzaNativeReader::IsBeforeVersion6() {
    if (!mFile)
        return false;
    // The layout is only known once the main section has been looked at. If no section is open, it
    // is opened just for that and closed again, so the caller finds the file as it was.
    if (mFile->ProjectGetCurrentSection() < 0 && mFile->ProjectOpenMainSection()) {
        FindLayout(*mFile);
        mFile->ProjectCloseSection();
    }
    return mFile->IsBeforeVersion6();
}

bool KOzaNativeReader::GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& width,
                                                  double& height) const {
    // The arguments are only touched when the answer is true. That needs a width, a height and a
    // mode; the camera name may be empty.
    if (!mHeader.HasCameraResolution || mHeader.CameraResolutionW == 0 || mHeader.CameraResolutionH == 0 ||
        mHeader.CameraResolutionMode.IsEmpty())
        return false;
    cameraName = mHeader.CameraName;
    resolutionMode = mHeader.CameraResolutionMode;
    width = mHeader.CameraResolutionW;
    height = mHeader.CameraResolutionH;
    return true;
}

/// False, with the error set, for a file that cannot be read as a whole.
bool KOzaNativeReader::OpenMainSection(IOzaObject& file) {
    if (!file.ProjectOpenMainSection()) {
        mError.SetLastError(eFileCorrupted, file.GetLastErrorString());
        return false;
    }
    // A file that has lost its end is refused before anything is read. The section is closed again
    // on this path, while after success it stays open: ReadOptions closes it itself, and Read
    // leaves it open.
    if (file.IsSectionCutOff()) {
        mError.SetLastError(eFileCorrupted, "File is corrupted: its end is missing");
        file.ProjectCloseSection();
        return false;
    }
    FindLayout(file);
    return true;
}

// Options.

KStreamOptions* KOzaNativeReader::GetReadOptions(IOzaObject* file, bool parseFile) {
    // This sees the argument before mFile takes its place, so the layout is only changed, and
    // later restored, for a scene within another file.
    const NestedLayout layout(file);
    if (!file)
        file = mFile;
    if (!file) {
        mError.SetLastErrorID(eFileNotOpened);
        return nullptr;
    }
    // The caller receives the options and has to destroy them; if reading fails, that is done
    // here.
    KStreamOptionsOza* options = KStreamOptionsOzaCreate();
    if (ReadOptions(*file, *options, parseFile))
        return options;
    options->Destroy();
    return nullptr;
}

bool KOzaNativeReader::ReadOptions(IOzaObject& file, KStreamOptionsOza& options, bool parseFile) {
    // With a section open, somebody is in the middle of the file, so the options can only come
    // from that section, and only if parsing is allowed. Otherwise the extension section is tried
    // first, which spares parsing the main one. Options that had to be parsed are then written
    // there for later calls, after the main section is closed.
    if (file.ProjectGetCurrentSection() >= 0) {
        if (parseFile)
            ReadOptionsInMainSection(file, options, mManager, mFrontEnd);
        return parseFile;
    }
    if (ReadOptionsInExtensionSection(file, options, mManager))
        return true;
    if (!parseFile || !OpenMainSection(file))
        return false;
    ReadOptionsInMainSection(file, options, mManager, mFrontEnd);
    file.ProjectCloseSection();
    WriteOptionsInExtensionSection(file, options, false);
    return true;
}

bool KOzaNativeReader::UpdateImportOptions(KStreamOptions* options) {
    if (mFile && mFile->ProjectGetCurrentSection() < 0 && options && options->Is(Options::ClassId))
        UpdateOptionsInExtensionSection(*mFile, static_cast<KStreamOptionsOza&>(*options), mManager);
    return false;
}

// Reading.

bool KOzaNativeReader::Read(KOzaScene& scene, KStreamOptions* options, IOzaObject* file) {
    const KOzaSceneHold hold(scene);
    mError.ClearLastError();
    const NestedLayout layout(file);
    const bool isNested = file != nullptr;
    if (!isNested) {
        file = mFile;
        ClearMessage();
    }
    // Options of another class count as none, since the cast would be wrong for them. The read
    // then fails with eStreamOptionsNotSet.
    KStreamOptionsOza* chosen =
        options && options->Is(Options::ClassId) ? static_cast<KStreamOptionsOza*>(options) : nullptr;

    // One step for the scene and one for each selected take: with three takes, two of them
    // selected, there are 3.
    int steps = 1;
    if (chosen)
        for (const KOzaTakeInfo* info : chosen->mTakeInfos)
            steps += info->mSelect;
    IProgress* progress = KGetGlobalProgress();
    // What begins here is ended at the bottom of the method, so there must be no return in
    // between.
    progress->ProgressBegin();
    progress->DivideSection(steps);

    // Find out whether there is something to read.
    bool read = false;
    // A nested scene is read from where its file stands, without opening a section or asking for a
    // password. In the reader's own file, a section may still be open from an earlier read; it is
    // then read again from its beginning.
    if (!chosen)
        mError.SetLastErrorID(eStreamOptionsNotSet);
    else if (!file)
        mError.SetLastErrorID(eFileNotOpened);
    else if (isNested)
        read = true;
    else {
        if (file->ProjectGetCurrentSection() < 0)
            read = OpenMainSection(*file);
        else {
            file->FieldReadResetPosition();
            read = true;
        }
        read = read && ReadPassword(*file, *chosen);
    }

    // The scene is emptied even when there is nothing to read, so a failed call never leaves the
    // old content behind.
    EmptyScene(scene, mManager);
    if (read) {
        // Objects of another read are not to be found.
        const IOzaObject::NameScope names(*file);
        KOzaReadContext context{*file, scene, *chosen, mManager, mFrontEnd, mError};
        read = ReadScene(context);
        if (!read) {
            // No block reader has given a reason, so a general one is set. The scene is then
            // emptied again, because it may be half read.
            if (mError.GetLastErrorID() < 0)
                mError.SetLastErrorID(eUnidentifiedError);
            EmptyScene(scene, mManager);
        }
        for (const auto& [name, reason] : context.MissingImages)
            mMessage += "Unable to extract image " + name + ": " + reason + "\n";
        // Errors of a file that belongs to somebody else are left there for its owner.
        if (!isNested)
            TellFileError(*file);
    }

    progress->CloseSection();
    progress->ProgressDone();
    return read;
}

bool KOzaNativeReader::ReadPassword(IOzaObject& file, const KStreamOptionsOza& options) {
    if (!file.IsPasswordPresent() || file.CheckPassword(options.mPassword))
        return true;
    // Somebody who listens may know the password.
    KOzaObject_GenerateEvent(&file, kOzaObjectPasswordMismatch);
    // The event may have changed the state of the file, so it is asked again before the read is
    // given up.
    if (!file.IsPasswordPresent())
        return true;
    mError.SetLastErrorID(eWrongPassword);
    return false;
}

/// What contradicts itself in a file does not end the read, but the user hears of it.
void KOzaNativeReader::TellFileError(IOzaObject& file) {
    // A lack of memory ends the read, which tells it.
    const int error = file.GetLastErrorID();
    if (error != kOzaErrorNone && error != kOzaErrorNoMemory)
        mMessage += KString(file.GetLastErrorString()) + "\n";
    // The error is cleared whether it was told or not, so that it is not taken for one of a later
    // read.
    file.GetError().ClearLastError();
}

bool KOzaNativeReader::ReadScene(KOzaReadContext& context) {
    KOzaScene& scene = context.Scene;
    const Options& options = context.Options;
    const bool isBefore = context.IsBeforeVersion6();

    // The objects.
    ReadCameraSwitcher(context);
    // Looking for the camera switcher may have moved the position, and the objects have to be read
    // from the start.
    context.File.FieldReadResetPosition();
    if (isBefore)
        ReadNode(context);
    else
        ReadObjectSection(context);
    if (!scene.GetRootNode()) {
        context.Error.SetLastError(eUnidentifiedError, "Scene has no root node");
        return false;
    }
    // In connections this name means the root, whatever else bears it.
    while (context.FetchHandler(kRootName))
        context.File.ObjectNameUnregister(kRootName);
    // The root is registered only after the loop above, which would otherwise remove it as well.
    context.Register(kRootName, *scene.GetRootNode());
    // Older files can build the hierarchy now. Since version 6 it depends on the connections, so
    // it is read further down.
    if (isBefore)
        ReadHierarchy(context);
    else
        ResolveProducerCameras(context);
    ResolveCameraBackgrounds(context);
    RemoveDuplicateTextures(context);
    RemoveDuplicateMaterials(context);
    if (options.GetOption(Options::kTextures))
        ReadMedia(context);
    if (options.GetOption(Options::kGobos))
        ReadGobo(context);
    if (options.GetOption(Options::kCharacters))
        ReadCharacter(context);
    ReadSceneGenericPersistenceSection(context);

    // What connects them, and the settings that name them.
    if (!isBefore) {
        // Connections refer to objects by name, so all objects have to be registered by now. Only
        // after this is it known which nodes have found no parent, and these are hung up before
        // the hierarchy is read.
        ReadConnectionSection(context);
        HangLooseNodes(context);
        ReadHierarchy(context);
    }
    if (options.GetOption(Options::kGlobalSettings))
        ReadGlobalSettings(context);

    // A lack of memory may leave gaps without any block reader failing, so it is checked before
    // the animation and again after it. Either way the whole read fails rather than hand over a
    // scene with parts missing.
    if (!HasMemory(context))
        return false;
    if (options.GetOption(Options::kAnimation) && options.mTakeInfos.GetCount() > 0 &&
        !ReadAnimation(context))
        return false;
    if (!HasMemory(context))
        return false;

    // What files store in another form than scenes.
    if (!isBefore) {
        // The order matters: the layer arrays are built before the layer connections are removed,
        // and the links are made from the deformers before those go.
        scene.BuildMaterialLayersDirectArray();
        scene.BuildTextureLayersDirectArray();
        RemoveLayerConnections(scene);
        scene.BuildKOzaLinkFromKOzaDeformer();
        scene.RemoveKOzaDeformers();
        scene.FixInheritType(scene.GetRootNode());
    }
    ReorderCameraSwitcherIndices(context);
    return true;
}

} // namespace ozaplugins_200602
