/*
 * Turns a scene into an OZA file and decides at the end whether that file counts. FileCreate opens
 * the file object, the Write with two arguments prepares the scene, and the Write with three hands
 * it to the derived class, whose WriteSections can go through WriteInOrder and stop at the first
 * error. FileClose then looks at mSceneWritten, which FileCreate clears and a write to the
 * writer's own file sets, and marks the file as canceled if there is no whole scene. Errors of the
 * file object are translated into mError; what is merely left out goes into mMessage and does not
 * fail the write.
 */
#include "ozafilesdk/oza/kozanativewriter.h"

#include "kbaselib/kalloc.h"
#include "kbaselib/kpath.h"
#include "kobject/kprogress.h"
#include "ozafilesdk/io/kozascenerenamer.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/oza/kozatakeblocks.h"
#include "ozafilesdk/oza/kozawritecontext.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"

#include <optional>
#include <string>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using ozaplugins_200602_KOzaObject::KOzaObjectCreate;

// A node with an entity is stored if that entity is the scene's own. One without an entity is
// stored only if it is the camera switcher or one of the producer cameras, which are compared by
// address. Null is not stored.
bool KOzaWriteContext::IsStored(const KOzaNode* node) const {
    if (!node || node->GetEntity())
        return node && node->GetEntity() == Scene.GetEntity();
    // The cameras beside the hierarchy belong to no register.
    bool isBeside = node == Scene.GetCameraSwitcher();
    for (int i = 0; i < KOzaGlobalCameraSettings::eProducerCount; ++i) {
        const auto producer = static_cast<KOzaGlobalCameraSettings::EProducerCamera>(i);
        isBeside = isBeside || node == Scene.GetGlobalCameraSettings().GetCameraNode(producer);
    }
    return isBeside;
}

// The result tells whether the scene still has what it had, as with AdvanceProgress, so a section
// can stop as soon as it is false.
bool KOzaWriteContext::BeginProgress(const char* message, int steps) {
    FrontEnd.ProgressUpdate(nullptr, message, nullptr, 0);
    ProgressPosition = 0;
    ProgressTotal = steps;
    return SceneWatch.IsComplete();
}

bool KOzaWriteContext::AdvanceProgress() {
    // The step is counted after it is shown: four steps give 0, 25, 50 and 75 percent. A total of
    // 0 shows 0 instead of dividing by it.
    const float percent = ProgressTotal > 0 ? ProgressPosition * 100.0F / ProgressTotal : 0;
    FrontEnd.ProgressUpdate(nullptr, nullptr, nullptr, percent);
    ++ProgressPosition;
    return SceneWatch.IsComplete();
}

void KOzaWriteContext::WriteProperties(KOzaObject& object) {
    KArrayTemplate<KProperty*> properties;
    object.FillPropertyList(&properties);
    File.FieldWritePropertiesList(properties);
}

void KOzaWriteContext::WriteTitle(const char* title, int dashes) {
    File.WriteComments(title);
    File.WriteComments(std::string(dashes, '-').c_str());
}

KOzaNativeWriter::KOzaNativeWriter(KOzaSdkManager& manager, KOzaIO& frontEnd, int fileVersion)
    : KOzaWriter(manager), mFrontEnd(frontEnd), mFileVersion(fileVersion) {}

// Within a destructor these calls land in this class, even if a derived class overrides them.
KOzaNativeWriter::~KOzaNativeWriter() {
    if (IsFileOpen())
        FileClose();
}

bool KOzaNativeWriter::FileCreate(const char* fileName) {
    // The object is kept after a failed create and used again by the next one. FileClose or the
    // destructor gives it back.
    if (!mFile)
        mFile = KOzaObjectCreate();
    // The limit is 6000: a version of 5800 gets the old layout, 6000 itself the new one.
    mFile->SetIsBeforeVersion6(mFileVersion < 6000);
    mSceneWritten = false;

    KOzaFileHeaderInfo header;
    header.FileVersion = mFileVersion;
    if (mFile->ProjectCreate(MakeFullPath(KGetCurrentDirectory(), fileName), mExportMode != eExportASCII,
                             mExportMode == eExportEncrypted, &header))
        return true;

    // Two errors of the file have an id of their own here, and the rest share one. The file's text
    // goes along in each case.
    const int error = mFile->GetLastErrorID();
    mError.SetLastError(error == kOzaErrorCorrupted    ? eFileCorrupted
                        : error == kOzaErrorNotCreated ? eFileNotCreated
                                                       : eUnidentifiedError,
                        mFile->GetLastErrorString());
    return false;
}

bool KOzaNativeWriter::FileClose() {
    if (!mFile) {
        mError.SetLastErrorID(eFileNotOpened);
        return false;
    }

    // A file without its scene is not to replace the one before.
    if (!mSceneWritten && mFile->GetLastErrorID() == kOzaErrorNone)
        mFile->GetError().SetLastErrorID(kOzaErrorCanceled);

    // An error that the file had before stays as it is above, so the first reason is the one that
    // gets told.
    const bool closed = mFile->ProjectClose();
    if (!closed) {
        if (mFile->GetLastErrorID() == kOzaErrorNotOpened)
            mError.SetLastErrorID(eFileNotOpened);
        else
            mError.SetLastError(eUnidentifiedError, mFile->GetLastErrorString());
    }
    // The object goes even if closing failed, so its error text has to be copied before this. A
    // second FileClose then ends with eFileNotOpened.
    mFile->Destroy();
    mFile = nullptr;
    return closed;
}

KStreamOptions* KOzaNativeWriter::GetWriteOptions(IOzaObject*) { return KStreamOptionsOzaCreate(); }

/// The options to write with; null for those of another format.
KStreamOptionsOza* KOzaNativeWriter::ChooseOptions(KStreamOptions* options, KStreamOptionsOza& localOptions) {
    // The result points either to the caller's options or to localOptions, which therefore has to
    // live as long as the result is used.
    if (options && options->Is(KStreamOptionsOza::ClassId))
        return static_cast<KStreamOptionsOza*>(options);
    if (!options || !options->Is(KStreamOptionsMotion::ClassId))
        return nullptr;

    using Options = KStreamOptionsOza;
    // Of motion options only the class counts; none of their settings is carried over. The rest of
    // localOptions keeps its defaults.
    for (const auto left : {Options::kNodeAttributes, Options::kMaterials, Options::kTextures,
                            Options::kLinks, Options::kShapes, Options::kGobos, Options::kCharacters,
                            Options::kGlobalSettings, Options::kPivots, Options::kEmbedMedia})
        localOptions.SetOption(left, false);
    return &localOptions;
}

// When both are missing, the options are what gets reported.
bool KOzaNativeWriter::CanWrite(const KStreamOptionsOza* options, const IOzaObject* file) {
    if (options && file)
        return true;
    mError.SetLastErrorID(options ? eFileNotCreated : eStreamOptionsNotSet);
    return false;
}

bool KOzaNativeWriter::Write(KOzaScene& scene, KStreamOptions* options) {
    // The scene is not to change for a write that is refused.
    KStreamOptionsOza localOptions;
    const KStreamOptionsOza* chosen = ChooseOptions(options, localOptions);
    if (!CanWrite(chosen, mFile))
        return false;

    const KOzaSceneHold hold(scene);
    // Made before the scene is prepared and kept until PostprocessScene is through. Being declared
    // after the hold, it is gone before the hold ends.
    std::optional<KOzaTakeSpans> spans;
    if (chosen->GetOption(KStreamOptionsOza::kAnimation))
        spans.emplace(scene);
    PreprocessScene(scene);
    const bool written = Write(scene, options, nullptr);
    // This runs after a failed write too, so nothing between PreprocessScene and here may return
    // early.
    PostprocessScene(scene);
    return written;
}

bool KOzaNativeWriter::Write(KOzaScene& scene, KStreamOptions* options, IOzaObject* file) {
    const KOzaSceneHold hold(scene);
    KStreamOptionsOza localOptions;
    KStreamOptionsOza* chosen = ChooseOptions(options, localOptions);
    // This has to be asked before file is replaced by the writer's own, after which the two cases
    // look alike.
    const bool isNested = file != nullptr;
    if (!isNested)
        file = mFile;
    if (!CanWrite(chosen, file))
        return false;

    std::optional<KOzaTakeSpans> spans;
    if (chosen->GetOption(KStreamOptionsOza::kAnimation))
        spans.emplace(scene);
    if (isNested) {
        ConvertScene(scene);
        // Nobody has given it names that a reader can tell apart.
        KOzaSceneRenamer(scene).RenameFor(KOzaSceneRenamer::eToOzaExactly);
    }
    // Checked before the progress begins and the layout is switched: a return further down would
    // leave both as they are then.
    if (!scene.GetRootNode()) {
        mError.SetLastError(eUnidentifiedError, "Scene has no root node");
        return false;
    }

    // One step for the scene and one for each selected take: three takes with two of them selected
    // make 3.
    int steps = 1;
    for (const KOzaTakeInfo* info : chosen->mTakeInfos)
        steps += info->mSelect;
    IProgress* progress = KGetGlobalProgress();
    progress->ProgressBegin();
    progress->DivideSection(steps);

    // Within another file, the scene has its own layout.
    const bool isOuterBefore = file->IsBeforeVersion6();
    file->SetIsBeforeVersion6(mFileVersion < 6000);
    // Counted anew for each scene. WriteSections has to set it before the extension section below
    // takes it.
    mClipCount = 0;
    KOzaWriteContext context{*file, scene, *chosen, mManager, mFrontEnd};
    bool written = WriteSections(context);
    if (!isNested) {
        // The call stands first, so that the section is closed after a failure as well. The
        // extension section follows only a main section that was written and closed, and is
        // checked for errors of its own.
        written = file->ProjectCloseSection() && written;
        if (written) {
            WriteExtensionSection(context, mClipCount);
            written = IsWritten(context);
        }
        // FileClose goes by this. A later write that fails takes back the success of an earlier
        // one, while a nested write does not touch it.
        mSceneWritten = written;
    }
    // Done after a failure as well, since the file around this scene goes on in its own layout.
    file->SetIsBeforeVersion6(isOuterBefore);
    for (const auto& [name, reason] : context.MissingImages)
        mMessage += "Unable to embed image " + name + ": " + reason + "\n";
    if (written && !isNested)
        TellWhatIsLeftOut(context);

    progress->CloseSection();
    progress->ProgressDone();
    return written;
}

void KOzaNativeWriter::TellWhatIsLeftOut(const KOzaWriteContext& context) {
    if (context.Options.HasPassword() && !context.File.IsBinary())
        mMessage += "Text files have no password: anybody can open this one\n";
    if (context.Options.GetOption(KStreamOptionsOza::kAnimation) &&
        context.Scene.IsAnimatedInDefaultTakeOnly())
        mMessage += "The animation was not saved: it is in the default take, and there is no other\n";
}

bool KOzaNativeWriter::WriteInOrder(KOzaWriteContext& context, std::initializer_list<Section> sections) {
    for (const Section& section : sections) {
        // kAlways is -1 and no option, so it has to be ruled out before the cast. A section that
        // is switched off is passed over without a check.
        if (section.Option != kAlways &&
            !context.Options.GetOption(static_cast<KStreamOptionsOza::EOption>(section.Option)))
            continue;
        section.Write(context);
        if (!IsWritten(context))
            return false;
    }
    return true;
}

bool KOzaNativeWriter::IsWritten(KOzaWriteContext& context) {
    // The first reason found is the one reported: an error of the file, then low memory, then
    // objects that left the scene.
    if (context.File.GetLastErrorID() != kOzaErrorNone) {
        // A scene within this one has its own reason.
        const int error = context.File.GetLastErrorID();
        if (error == kOzaErrorNoSpace)
            mError.SetLastErrorID(eOutOfDiskSpace);
        else
            mError.SetLastError(error == kOzaErrorCanceled ? eUnidentifiedError : eOutOfDiskSpace,
                                context.File.GetLastErrorString());
        return false;
    }
    if (OzaSdkIsMemoryLow()) {
        mError.SetLastError(eUnidentifiedError, "Out of memory");
        return false;
    }
    if (!context.SceneWatch.IsComplete()) {
        mError.SetLastError(eUnidentifiedError, "Objects left the scene while it was written");
        return false;
    }
    return true;
}

void KOzaNativeWriter::WritePassword(KOzaWriteContext& context) {
    if (context.Options.HasPassword())
        context.File.WritePassword(context.Options.mPassword);
}

} // namespace ozaplugins_200602
