/*
 * Runs an export from the host's scene to the finished file. Export opens the log, has BuildScene
 * fill a new SDK scene stage by stage, and calls WriteOzaFile only if that succeeded. The stages
 * share the manager, the scene, its root and the selection through members, so they depend on the
 * order in BuildScene. Warnings go through GetWarnings, which needs the log that Export holds
 * open.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnplugin.h"
#include "host/api/mglobal.h"
#include "kbaselib/ksets.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/io/kozapivotreplacement.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/charactersolver.h"
#include "plugin/export/exporttexts.h"
#include "plugin/export/takecurves.h"
#include "plugin/imageconverters.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"

#include <algorithm>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using Params = OzaTavoUserParams;

// The whole.

MStatus OzaTavoExport::Export(const char* fileName, KOzaExporter::EFileFormat format) {
    OzaLogFile log("ozatavolog.txt", KString(sgFileExport) + fileName, true, true);
    // Points to a local object, so it is valid only until Export returns and is set back to null
    // at the end. GetWarnings dereferences it without a test.
    mLog = &log;

    // The memory error is made before the work begins, as an argument of this call, so it needn't
    // be put together when memory has run out.
    const MStatus status = kWithoutMemory(MakeMemoryError(), [&] {
        const MStatus built = BuildScene();
        return built.error() ? built : WriteOzaFile(fileName, format);
    });
    // It may fill the memory that telling takes.
    if (status.error())
        mManager.reset();
    // Also comes after a success, since the writer may have something to tell about a file that it
    // has written.
    GetWarnings().WarnOfMessage(sgExportWarning, mMessage);
    if (status.error()) {
        log += sgFileExportFailed;
        log += status.errorString().asChar();
        MPxCommand::displayError(MString(sgFileExportFailed) + " " + fileName + ": " + status.errorString());
    }
    mLog = nullptr;
    return status;
}

MStatus OzaTavoExport::BuildScene() {
    if (!OzaSdkHoldReserve())
        return MakeMemoryError();
    mManager.emplace(OzaTavoSdkManager::eExport);
    mScene = mManager->CreateKOzaScene();
    mRoot = static_cast<OzaTavoNode*>(mScene->GetRootNode());
    MStatus status = FindSelection();
    if (status.error())
        return status;
    // Without an answer from the host the scale counts as 1. The lower bound keeps the result
    // above zero: 0.5 gives 50, and 0 gives 0.00001.
    mJointDisplayScale = 100 * std::max(Ask<double>("jointDisplayScale -q -a").value_or(1), 0.0000001);
    OzaTavoRegisterImageConverters(*mManager);

    OzaTavoProgressMeter::Section(sgExportingGeometry);
    status = BuildGeometry();
    if (status.error())
        return status;
    OzaTavoProgressMeter::Section(sgExportingHierarchy);
    BuildHierarchy();
    WarnForNamespacesInFirstChildren();

    AddUserProperties(mRoot);
    OzaTavoProgressMeter::Section(sgExportingAnimations);
    ExportTransform(*mRoot);
    // Sees the tree before AddNode puts the converting node in; deformers and constraints come
    // later and find it there.
    ExtractGlobalTransforms(mRoot);
    mWorld.AddNode(*mRoot);

    ExportDeformers();
    if (Params::UserParamsRef()->GetBoolParam(Params::kExportConstraints))
        ExportConstraint();
    OZACharacterPostSave(*mScene, *mManager);
    // Comes after deformers and constraints, which may still look for the records that go here.
    DestroyTemporaryNodes();
    if (Params::UserParamsRef()->GetBoolParam(Params::kExportHardEdges))
        SplitMeshOnNormalPerPolyVertex(mRoot);
    SetTakeInfos();
    SetGlobalTimeFrame();
    mScene->SetCurrentTake(kExportTakeName);
    // A stage that runs short of memory just stops. This last test turns the incomplete scene into
    // an error, so that Export doesn't write it.
    return OzaSdkIsMemoryLow() ? MakeMemoryError() : MStatus();
}

/// What binds and blends geometry.
void OzaTavoExport::ExportDeformers() {
    OzaTavoProgressMeter::Section(sgExportingClusters);
    ExportRigidBinding(mRoot);
    if (Params::UserParamsRef()->GetBoolParam(Params::kExportPivotToNull)) {
        ReplacePivotExport(mRoot, KOzaNode::eSourceSet, *mManager);
        // Set again once the pivots are replaced, so that the export take is the current one for
        // the skins and shapes that follow.
        mScene->SetCurrentTake(kExportTakeName);
    }
    OzaTavoProgressMeter::Section(sgExportingSkinClusters);
    ExportSmoothBinding();
    OzaTavoProgressMeter::Section(sgExportingShapes);
    ExportShape(mRoot);
}

MStatus OzaTavoExport::FindSelection() {
    mIsSelectionOnly = Params::UserParamsRef()->GetBoolParam(Params::kExportSelectionOnly);
    // Without the option both lists stay empty, and IsWanted accepts every node without looking at
    // them.
    if (!mIsSelectionOnly)
        return MStatus::kSuccess;
    MSelectionList selected;
    if (MGlobal::getActiveSelectionList(selected).error())
        return {MStatus::kFailure, "The selection can't be read"};
    // An empty selection is no error: mSelection stays empty then, and IsWanted refuses every
    // node.
    for (MItSelectionList iterator(selected); !iterator.isDone(); iterator.next()) {
        MDagPath path;
        // Selected things without a DAG path are passed over.
        if (iterator.getDagPath(path))
            AddRequiredNodesToSelection(path.node(), mSelection, mAddedParents);
    }
    return MStatus::kSuccess;
}

OzaTavoWarnings OzaTavoExport::GetWarnings() const {
    return {*mLog, Params::kExportShowUI, KString(sgExportWarning) + ": "};
}

void OzaTavoExport::LogWarning(std::initializer_list<KString> lines) { GetWarnings().Log(lines); }

void OzaTavoExport::Warn(std::initializer_list<KString> lines, KTavoWarnOnce* once) {
    GetWarnings().Warn(sgExportWarning, lines, once);
}

void OzaTavoExport::ShowWarning(const KString& message) const {
    GetWarnings().ShowDialog(sgExportWarning, message);
}

// What is there for the export alone.

/// Whether something in the host goes by the place of a node: a skin, a cluster or a constraint.
static bool IsFollowed(const MDagPath& path) {
    MPlugArray plugs;
    MFnDependencyNode(path.node()).getConnections(plugs);
    return std::any_of(plugs.begin(), plugs.end(), [](const MPlug& plug) {
        MPlugArray fed;
        // Asks only for connections that lead out of the plug; what drives the node itself doesn't
        // count.
        return plug.connectedTo(fed, false, true);
    });
}

void OzaTavoExport::DestroyTemporaryNodes() {
    // Holds the addresses of the nodes, so that the walk can ask for each one whether it is
    // temporary.
    KSet temporary;
    for (const OzaTavoNode* node : mTemporaryNodes)
        temporary.Add(reinterpret_cast<std::uintptr_t>(node), 1);
    mTemporaryNodes.clear();

    // Those below others go first. What still has children or followers is needed for its place.
    for (KOzaNodeWalk walk(temporary.GetCount() > 0 ? mRoot : nullptr); walk.Step();) {
        auto* node = static_cast<OzaTavoNode*>(walk.GetNode());
        // Acts on the way up only, when everything below has had its turn. A temporary parent
        // whose children have all been destroyed is thus empty and can go, too.
        if (!walk.IsWayUp() || !temporary.Get(reinterpret_cast<std::uintptr_t>(node)))
            continue;
        if (node->GetChildCount() == 0 && !IsFollowed(*node->GetDagPath()))
            mManager->DestroyOzaTavoNode(node, true);
        else
            mManager->DestroyKOzaNodeAttribute(node->SetNodeAttribute(mManager->CreateKOzaNull()));
    }
}

// Takes.

/// All takes last as long as the host's playback.
void OzaTavoExport::SetTakeInfos() {
    KTime start, stop;
    start.SetSecondDouble(MAnimControl::minTime().as(MTime::kSeconds));
    stop.SetSecondDouble(MAnimControl::maxTime().as(MTime::kSeconds));

    KArrayTemplate<KString*> names;
    // The strings are handed over with the array, so DeleteAndClear has to free them at the end.
    mScene->FillTakeNameArray(names);
    for (int i = 0; i < names.GetCount(); ++i) {
        KOzaTakeInfo info;
        info.mName = *names[i];
        // Both spans are the same, so a take is neither shifted nor stretched against its
        // reference time.
        info.mLocalTimeSpan = info.mReferenceTimeSpan = KTimeSpan(start, stop);
        mScene->SetTakeInfo(info);
    }
    DeleteAndClear(names);
}

// The file.

/// What of the scene goes into an OZA file.
static void FillOptions(const KOzaExporter& exporter, KStreamOptionsOza& options) {
    const Params& params = *Params::UserParamsRef();
    // Comes before the options below, so that the user's choices have the last word.
    exporter.SetExportOptionsInfo(&options);
    options.SetOption(KStreamOptionsOza::kEmbedMedia, params.GetBoolParam(Params::kExportEmbedTextures));
    // The parameter says the opposite of the option: exporting animation only turns node
    // attributes off.
    options.SetOption(KStreamOptionsOza::kNodeAttributes, !params.GetBoolParam(Params::kExportAnimationOnly));
    options.SetOption(KStreamOptionsOza::kCharacters, params.GetBoolParam(Params::kExportCharacter));
}

/// Version and form of an OZA file are the user's choice, whatever the caller named.
static void SetOzaForm(KOzaExporter& exporter) {
    const Params& params = *Params::UserParamsRef();
    const KString version = params.GetStringParam(Params::kExportFileVersion);
    const bool isText = params.GetBoolParam(Params::kAsciiOza);
    // Only this version gets the OZA5 formats and a pivot frame rate. Any other string, even one
    // from neither table, takes the other branch.
    if (version == KOZA_OZA_SUPPORTED_VERSIONS[0]) {
        exporter.mPivotFrameRate = params.GetResamplingRate(false);
        exporter.SetFileFormat(isText ? KOzaExporter::eOZA5ASCII : KOzaExporter::eOZA5Binary);
    } else {
        exporter.SetFileFormat(isText ? KOzaExporter::eOZAASCII : KOzaExporter::eOZABinary);
    }
    exporter.SetFileExportVersion(version, KOzaSceneRenamer::eToOzaOfVersion);
}

MStatus OzaTavoExport::WriteOzaFile(const char* fileName, KOzaExporter::EFileFormat format) {
    OzaTavoProgressMeter::Section(sgWritingOutputFile);
    KOzaExporter& exporter = *mManager->CreateKOzaExporter();
    exporter.Initialize(fileName);

    // Both live until the writer is done, as it gets only a pointer. For formats other than OZA
    // and DXF the pointer stays null.
    KStreamOptionsOza ozaOptions;
    KStreamOptionsDxf dxfOptions;
    KStreamOptions* options = nullptr;
    // Relies on the order of the enumeration: what comes up to eOZAEncrypted is treated as OZA,
    // and SetOzaForm then replaces the format that was asked for.
    if (format <= KOzaExporter::eOZAEncrypted) {
        // Drawings hold no motion at all.
        WarnOfDrivenNodes();
        SetOzaForm(exporter);
        FillOptions(exporter, ozaOptions);
        options = &ozaOptions;
    } else {
        exporter.SetFileFormat(format);
    }
    if (format == KOzaExporter::eDxf) {
        dxfOptions.SetTriangulateMesh(true);
        dxfOptions.SetBakeDeformations(
            Params::UserParamsRef()->GetBoolParam(Params::kExportDXFDeformedModels));
        options = &dxfOptions;
    }
    const bool isWritten = exporter.Export(*mScene, options);
    // Fetched whether or not the writing succeeded; Export shows it afterwards.
    exporter.GetMessage(mMessage);
    return isWritten ? MStatus() : MStatus(MStatus::kFailure, exporter.GetLastErrorString());
}
