/*
 * Runs an import from opening the file to reporting how it went. OpenProject makes the manager,
 * importer and log, and must succeed before Import is called. Import then reads the file into an
 * SDK scene, reshapes that scene while the host's is still untouched by BuildHostScene, and builds
 * the host's nodes from it. Whatever the outcome, the SDK scene is destroyed, the user is told and
 * the log is closed, so each import needs an OpenProject of its own.
 */
#include "plugin/import/ozatavoimport.h"

#include "host/api/mfnplugin.h"
#include "host/api/mglobal.h"
#include "kbaselib/klib.h"
#include "ozafilesdk/io/kozapivotreplacement.h"
#include "ozafilesdk/io/kozascenerenamer.h"
#include "plugin/charactersolver.h"
#include "plugin/imageconverters.h"
#include "plugin/mergenodematcher.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"
#include "plugin/scripttext.h"

#include <algorithm>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using Params = OzaTavoUserParams;

static constexpr char kLogFile[] = "ozatavolog.txt";

MStatus OzaTavoImport::OpenProject(const MString& fileName) {
    // The importer comes from the manager that emplace replaces below, so the old pointer must not
    // outlive it, even when this returns early.
    mImporter = nullptr;
    if (!OzaSdkHoldReserve())
        return MakeMemoryError();
    mManager.emplace(OzaTavoSdkManager::eImport);
    mImporter = mManager->CreateKOzaImporter();
    if (!mImporter)
        return MakeMemoryError();

    KOzaImporter::EFileFormat format;
    int major, minor, revision;
    const bool isKnown = mImporter->DetectFileFormat(fileName.asChar(), format, major, minor, revision);
    // A file of no known format is tried as eOZABinary. The format has to be set before Initialize
    // opens the file.
    mImporter->SetFileFormat(isKnown ? format : KOzaImporter::eOZABinary);
    mImporter->Initialize(fileName.asChar());
    mLog.emplace(kLogFile, KString(sgFileImport) + fileName.asChar(), true, true);
    return MStatus::kSuccess;
}

MStatus OzaTavoImport::Import(KStreamOptions* options) {
    const MStatus status = kWithoutMemory(MakeMemoryError(), [&] {
        // A stage runs only when the one before gave no error, so Import returns the first error
        // there is.
        const MStatus read = ReadScene(options);
        const MStatus prepared = read.error() ? read : PrepareScene();
        return prepared.error() ? prepared : BuildHostScene();
    });
    // It may fill the memory that telling takes.
    DestroyScene();
    TellOutcome(status);
    // Comes last, because TellOutcome still writes through the log.
    mLog.reset();
    return status;
}

void OzaTavoImport::TellOutcome(const MStatus& status) {
    KString message;
    // The text is held by the importer, not by the scene, so it can still be had after
    // DestroyScene.
    mImporter->GetMessage(message);
    if (!status.error()) {
        OzaTavoWarnings(*mLog, Params::kImportShowUI).WarnOfMessage(sgImportWarning, message);
        return;
    }
    // Both may say the same.
    const KSdkVector<KString> reason = OzaTavoWarnings::SplitLines(status.errorString().asChar());
    // The reason comes first, then those lines of the message that it lacks. If the reason is A
    // and the message has A and B, the dialog shows A and B.
    KSdkVector<KString> lines = reason;
    for (const KString& line : OzaTavoWarnings::SplitLines(message))
        if (std::find(reason.begin(), reason.end(), line) == reason.end())
            lines.push_back(line);
    Warn(sgImportError, lines);
    MPxCommand::displayError(MString(sgFileImportFailed) + " " + mImporter->GetFileName().ToChars() + ": " +
                             status.errorString());
}

MStatus OzaTavoImport::ReadScene(KStreamOptions* options) {
    OzaTavoRegisterImageConverters(*mManager);
    mScene = mManager->CreateKOzaScene();
    if (!mScene)
        return MakeMemoryError();
    // The cast holds only while the manager creates its nodes as OzaTavoNode.
    mRoot = static_cast<OzaTavoNode*>(mScene->GetRootNode());

    const Params& params = *Params::UserParamsRef();
    mImporter->SetState(KOzaImporter::eConstraints, params.GetBoolParam(Params::kImportConstraints));
    mImporter->SetState(KOzaImporter::eCharacters, params.GetBoolParam(Params::kImportCharacter));
    if (!mImporter->Import(*mScene, options))
        return {MStatus::kFailure, mImporter->GetLastErrorString()};
    // Reading may have succeeded and still left too little memory to go on. Stopping here leaves
    // the open scene as it was.
    return OzaSdkHoldReserve() ? MStatus() : MakeMemoryError();
}

MStatus OzaTavoImport::PrepareScene() {
    const Params& params = *Params::UserParamsRef();
    mIsOldFile = IsOldVersion();
    // An answer holds for one import only, so it is set back before any attribute can ask.
    mLockedAnswer = eUnlockOne;
    mNonKeyableWarning = {KString(sgNonKeyableAttribute_NOTE) + KLib_GetMasterDirectory() + kLogFile};

    // Poses follow the world transform, as everything does that the file has in world axes.
    MakeMissingBindPoses();
    Preprocess(mRoot);
    SetTake();
    CheckBadScale();
    // Only old files need their pivots treated. With the option set, pivots are replaced and the
    // take is chosen once more; without it their use is merely switched on. Newer files skip both.
    if (mIsOldFile && params.GetBoolParam(Params::kImportNullsToPivot)) {
        ValidatePreAndPostJoints(mRoot);
        TurnBindings(FindPostPivotTurn);
        ReplacePivotImport(mRoot, KOzaNode::eSourceSet, *mManager);
        SetTake();
    } else if (mIsOldFile) {
        EnablePivotUse(mRoot);
    }

    // Names come after what goes by the file's names.
    KOzaSceneRenamer(*mScene).RenameFor(KOzaSceneRenamer::eFromOza);
    if (params.GetBoolParam(Params::kImportHardEdges))
        MergeMeshOnNormalPerPolyVertex(mRoot);
    FillTarnSelNodeArray();
    GiveHostNames();
    // Matching comes after GiveHostNames, so the nodes already bear the names the host will see.
    // An import that creates everything has nothing to match.
    if (params.GetImportType() != Params::kCreate) {
        OzaTavoMergeNodeMatcher(*this).Apply(*mRoot);
        SetFoundNodesUpright();
    }
    PropagateWorldTransformToChildrenOf(mRoot);

    ConvertPivots();
    if (params.GetBoolParam(Params::kImportDeformNullsAsJoints))
        ReplaceNullsUsedAsLinks();
    // The last stop before BuildHostScene: up to here a lack of memory can still be reported as a
    // plain failure.
    return OzaSdkIsMemoryLow() ? MakeMemoryError() : MStatus();
}

MStatus OzaTavoImport::BuildHostScene() {
    // The open scene goes when nothing else can fail.
    const Params& params = *Params::UserParamsRef();
    // Only a creating import with its user interface shown starts a new scene; the others add to
    // the open one. The -f flag drops unsaved changes without asking.
    if (params.GetImportType() == Params::kCreate && params.GetBoolParam(Params::kImportShowUI)) {
        const MStatus status = MGlobal::executeCommand("file -f -new");
        if (status.error())
            return status;
    }
    // Must be read before SetPlaybackRange, which moves the current time.
    mHostCurrentTime.SetSecondDouble(MAnimControl::currentTime().as(MTime::kSeconds));

    OzaTavoProgressMeter::Section(sgImportingGeometry);
    ImportGeometry();
    OzaTavoProgressMeter::Section(sgImportingMaterials);
    BuildMaterialInformation(mRoot);
    if (AreConstraintsWanted())
        ImportConstraints();
    // Comes before ImportAnimation, so that the curves are read from the merged result.
    if (params.GetBoolParam(Params::kMergeAnimationLayers))
        OzaTavoUtility::MergeAllLayerAnimation(mRoot);
    OzaTavoProgressMeter::Section(sgImportingAnimations);
    ImportAnimation(mRoot);
    SetPlaybackRange();
    OzaTavoProgressMeter::Section(sgImportingDeformations);
    BindSkins();
    OZACharacterPostLoad(*this);

    SetDeferredTexts();
    DisplayBlendShapeImportWarningDialog();
    // Nothing is undone here. The error tells that the scene is incomplete, and TellOutcome shows
    // it like any other.
    return OzaSdkIsMemoryLow() ? MStatus(MStatus::kFailure, sgPartlyImported) : MStatus();
}

void OzaTavoImport::DestroyScene() {
    // The lists are emptied first, since mFailedBlendShapes and mRoot point to nodes that go with
    // the scene. The manager stays, because the importer is still asked for its message. Without a
    // scene, as when ReadScene could not create one, only the lists are cleared.
    mNodes.clear();
    mHostNodes.Clear();
    mNameSpaces.clear();
    mCurrentNameSpace.reset();
    mDeferredTexts.clear();
    mFailedBlendShapes.clear();
    mRoot = nullptr;
    if (mScene)
        mManager->DestroyKOzaScene(mScene, true);
    mScene = nullptr;
}

bool OzaTavoImport::AreConstraintsWanted() {
    const Params& params = *Params::UserParamsRef();
    // A merging import makes no constraints, whatever the option says, though ReadScene still lets
    // the importer read them.
    return params.GetImportType() == Params::kCreate && params.GetBoolParam(Params::kImportConstraints);
}

// Around the nodes.

void OzaTavoImport::SetTake() {
    // Readers of other formats have made their only take current.
    if (mImporter->IsOZAFileFormat())
        mScene->SetCurrentTake(mTakeName);
}

void OzaTavoImport::SetPlaybackRange() {
    if (!mImporter->GetState(KOzaImporter::eAnimation))
        return;
    // The start begins at infinity, so that any key lies before it. If none is found it stays
    // above the stop, and the scene counts as not moving.
    KTime start(KTime::kPlusInfinityTicks), stop;
    mRoot->GetAnimationInterval(start, stop);
    const bool isMoving = start < stop;

    const auto toHost = [](double seconds) { return MTime(seconds, MTime::kSeconds); };
    // Keys from 1 to 3 seconds give that range, with the current time at 1. Without movement,
    // which includes a single moment with start and stop alike, the range goes from 0 to 1/24 of a
    // second, so it is never empty.
    const MTime first = toHost(isMoving ? start.GetSecondDouble() : 0);
    DebugCheckStatus(MAnimControl::setMinTime(first), nullptr);
    DebugCheckStatus(MAnimControl::setMaxTime(toHost(isMoving ? stop.GetSecondDouble() : 1.0 / 24)), nullptr);
    DebugCheckStatus(MAnimControl::setCurrentTime(first), nullptr);
}

void OzaTavoImport::SetDeferredTexts() {
    for (const DeferredText& deferred : mDeferredTexts) {
        MString plugName;
        // The plug's name is asked for only now, so it is the one the node has at the end of the
        // import.
        OzaTavoUtility::GetPlugUniqueName(deferred.Plug, plugName);
        // The mark kEmptyText stands for a text that is to be set but empty.
        const KString text = deferred.Text == kEmptyText ? KString() : deferred.Text;
        MGlobal::executeCommand("setAttr " + QuoteText(plugName) + " -type \"string\" " +
                                QuoteText(text.ToChars()));
    }
}

void OzaTavoImport::DisplayBlendShapeImportWarningDialog() {
    KSdkVector<KString> names;
    // Names are taken from the nodes themselves, so this has to run before DestroyScene.
    for (const OzaTavoNode* node : mFailedBlendShapes)
        names.push_back(node->GetNameWithoutNameSpacePrefix());
    if (!names.empty())
        WarnOfNames(sgImportSmallError, {sgBlendShapeFailed}, names,
                    {sgBlendShapeFailed_1, sgBlendShapeFailed_2});
}

void OzaTavoImport::Warn(const char* title, OzaTavoWarnings::Lines lines, KTavoWarnOnce* once) {
    // Needs the log, which exists only from OpenProject to the end of Import.
    OzaTavoWarnings(*mLog, Params::kImportShowUI).Warn(title, lines, once);
}

void OzaTavoImport::WarnOfNames(const char* title, OzaTavoWarnings::Lines lines,
                                const KSdkVector<KString>& names, OzaTavoWarnings::Lines moreLines) {
    // The names stand between the two groups of lines.
    OzaTavoWarnings(*mLog, Params::kImportShowUI).WarnOfNames(title, lines, names, moreLines);
}
