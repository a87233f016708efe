/*
 * Carries out the commands that open a file and import it. OpenFile keeps one importer in
 * smImporter, shared by both commands, so that a file opened by OZARead or for the import window
 * needn't be read again. CommandImport::doIt settles the file and the take, then either shows the
 * window and stops, or goes on to ImportFile. When the call comes from the window, StoreWindow has
 * to copy its controls into the user parameters first, because the import takes its options from
 * there. ImportFile closes the file at the end.
 */
#include "plugin/importcommand.h"

#include "host/api/mglobal.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"

#include <sys/stat.h>

using namespace ozaplugins_200602;
using ozaplugins_200602_KBaselib::KStreamOptions;
using Params = OzaTavoUserParams;

std::unique_ptr<OzaTavoImport> CommandImportBase::smImporter;
KString CommandImportBase::smFileName;
std::int64_t CommandImportBase::smFileTime;

namespace {

constexpr char kWindow[] = "OZAIMPORTWINDOW";

struct ImportArguments {
    explicit ImportArguments(const MArgList& arguments);

    MString FileName;
    // A negative index means that no take was named; doIt then picks the first one.
    int TakeIndex = -1;
    bool IsFromWindow = false;
};

ImportArguments::ImportArguments(const MArgList& arguments) {
    // Arguments are read as flag and value side by side, so a flag at the very end has no value
    // and is ignored. Written as i + 1 < length, the test also holds for an empty list, where
    // length - 1 would wrap around.
    for (unsigned i = 0; i + 1 < arguments.length(); ++i) {
        const MString flag = arguments.asString(i);
        const MString value = arguments.asString(i + 1);
        if (flag == "-f" || flag == "-file")
            FileName = value;
        else if (flag == "-t" || flag == "-take")
            TakeIndex = arguments.asInt(i + 1);
        else if (flag == "-caller" && value == "OZAImportDialog")
            IsFromWindow = true;
    }
}

/// Takes over what the import window shows.
void StoreWindow() {
    Params& params = *Params::UserParamsRef();
    // The mode is stored before the rest, since the choice about pivots below depends on the mode
    // just stored.
    StoreImportMode();
    StoreQuaternionMode();
    constexpr int kSwitches[] = {
        Params::kImportForceWeightNormalize, Params::kImportConstraints, Params::kImportCharacter,
        Params::kImportDeformNullsAsJoints,  Params::kImportHardEdges,   Params::kProtectDrivenKeys,
        Params::kMergeAnimationLayers,
    };
    for (const int parameter : kSwitches)
        StoreCheckBox(parameter);
    // The choice is there for new scenes only.
    if (params.GetImportType() == Params::kCreate)
        StoreCheckBox(Params::kImportNullsToPivot);
    else
        params.SetBoolParam(Params::kImportNullsToPivot, true);
    StoreResamplingRate();
}

/// The take that the window shows as chosen, -1 for "No Animation.", which stands first.
int AskTakeIndex(int otherIndex) {
    // Without an answer from the host, the caller's index stands.
    const auto chosen = Ask<MIntArray>("textScrollList -q -sii OZATAKELIST");
    if (!chosen)
        return otherIndex;
    // The host counts list entries from 1, and takes start at the second: entry 1 gives -1, entry
    // 2 gives take 0, entry 3 gives take 1. An empty selection gives -1 too.
    return chosen->length() > 0 ? std::max((*chosen)[0] - 2, -1) : -1;
}

/// Null for files that can't be opened, and for OZA files, which know their own.
KStreamOptions* UpdateStreamOptionsFromUserParam(KOzaImporter& importer) {
    // The caller owns what is returned and must hand it back to ReleaseImportOptions. Options of
    // an OZA file are released here instead. Null passes through the casts below unchanged.
    KStreamOptions* options = importer.GetImportOptions(KOzaImporter::eParseFile);
    if (dynamic_cast<KStreamOptionsOza*>(options)) {
        importer.ReleaseImportOptions(options);
        return nullptr;
    }
    if (auto* dxfOptions = dynamic_cast<KStreamOptionsDxf*>(options)) {
        const Params& params = *Params::UserParamsRef();
        KStreamOptionsDxf::EObjectDerivation derivation;
        // Without a valid choice among the parameters, the reader keeps its own setting.
        if (params.GetDXFObjectDerivation(derivation))
            dxfOptions->SetObjectDerivation(derivation);
        dxfOptions->SetWeldVertices(params.GetBoolParam(Params::kImportDXFWeldVertices));
        dxfOptions->SetCreateRootNode(true);
    }
    // The host can't hold two nodes of one name in one place, and readers refuse them.
    if (auto* motionOptions = dynamic_cast<KStreamOptionsMotion*>(options))
        motionOptions->SetOption(KStreamOptionsMotion::kRenameDuplicateNames, kOptionOn);
    return options;
}

} // namespace

/// When the file was last written, in nanoseconds; 0 for one that isn't there.
static std::int64_t GetWritingTime(const char* fileName) {
    struct stat file = {};
    // Seconds and the rest are joined in one number: 2 seconds and 5 nanoseconds give 2000000005.
    // Two writes within the same second can thus be told apart.
    return stat(fileName, &file) == 0 ? file.st_mtim.tv_sec * 1'000'000'000LL + file.st_mtim.tv_nsec : 0;
}

MStatus CommandImportBase::OpenFile(const MString& fileName) {
    // The time is taken before the file is read. If something writes to it during the reading, the
    // next call sees a later time and opens it anew.
    const std::int64_t time = GetWritingTime(fileName.asChar());
    if (smImporter && smFileName == fileName.asChar() && smFileTime == time)
        return MStatus::kSuccess;
    smImporter.reset(new OzaTavoImport);
    smFileName = fileName.asChar();
    smFileTime = time;
    const MStatus status = smImporter ? smImporter->OpenProject(fileName) : MakeMemoryError();
    if (status.error()) {
        CloseFile();
        displayError(status.errorString());
    }
    return status;
}

MStatus CommandImport::doIt(const MArgList& list) {
    const ImportArguments arguments(list);
    // A file name decides, even when the window calls. Without one, the call goes on just for the
    // window, and then with the file that is still open.
    if (arguments.FileName.length() > 0) {
        const MStatus opened = OpenFile(arguments.FileName);
        if (opened.error())
            return opened;
    } else if (!arguments.IsFromWindow || !smImporter) {
        CloseFile();
        displayError("Use syntax: OZAImport -f \"filename\" [-t take_index_zero_based]");
        return MStatus::kFailure;
    }

    // The first take, unless somebody chose another. A file that can't be opened has its own error to tell.
    KOzaImporter& importer = *smImporter->GetImporter();
    const int takeCount = importer.GetTakeCount();
    // A file without takes keeps the index of -1, which passes the check below and imports no
    // animation.
    int takeIndex = arguments.TakeIndex < 0 && takeCount > 0 ? 0 : arguments.TakeIndex;
    if (arguments.IsFromWindow)
        takeIndex = AskTakeIndex(takeIndex);
    // Indices count from 0: with 3 takes, 2 is the last that passes. The file stays open after
    // this error, so another try needn't read it again.
    if (takeIndex >= takeCount && importer.FileOpen()) {
        displayError("OZAImport error: take not found.");
        return MStatus::kNotFound;
    }
    // This call ends without an import. The window's button sends OZAImport again with its own
    // caller, which keeps this branch from being taken twice.
    if (!arguments.IsFromWindow && Params::UserParamsRef()->GetBoolParam(Params::kImportShowUI) &&
        importer.FileOpen())
        return DisplayImportDialog(arguments.FileName);

    if (arguments.IsFromWindow) {
        MGlobal::executeCommand("text -e -label \"Importing...\" OZATAVOSTATUS");
        StoreWindow();
    }
    const MStatus status = ImportFile(takeIndex);
    if (!status.error())
        setResult("Success");
    // The window closes after a failed import as well, and the settings chosen there are saved
    // either way.
    if (arguments.IsFromWindow) {
        CloseWindow(kWindow);
        SaveSettings();
    }
    return status;
}

MStatus CommandImport::ImportFile(int takeIndex) {
    // Only OZA files have several takes, or are read without any.
    KOzaImporter& importer = *smImporter->GetImporter();
    KString label;
    if (importer.IsOZAFileFormat()) {
        importer.SetState(KOzaImporter::eAnimation, takeIndex >= 0);
        // Any selection from before is overwritten, so at most one take is chosen; an index of -1
        // leaves none.
        for (int i = 0; i < importer.GetTakeCount(); ++i)
            importer.GetTakeInfo(i)->mSelect = i == takeIndex;
        if (const KOzaTakeInfo* take = importer.GetTakeInfo(takeIndex)) {
            smImporter->SetTakeName(take->mImportName);
            label = KString("Importing take ") + take->mName;
        }
    }
    OzaTavoProgressMeter::Reset(Params::UserParamsRef()->GetBoolParam(Params::kImportShowUI), kWindow);
    OzaTavoProgressMeter::Label(label);

    KStreamOptions* options = UpdateStreamOptionsFromUserParam(importer);
    const MStatus status = smImporter->Import(options);
    // The options go back to the importer they came from, so this must precede CloseFile, which
    // destroys smImporter. The importer reference mustn't be used after that.
    importer.ReleaseImportOptions(options);
    CloseFile();
    return status;
}

MStatus CommandRead::doIt(const MArgList& arguments) {
    const MString flag = arguments.asString(0);
    const MString fileName = arguments.asString(1);
    // Closing first makes OpenFile read the file anew, even if it is unchanged. A call with wrong
    // syntax also leaves no file open.
    CloseFile();
    if (arguments.length() != 2 || (flag != "-f" && flag != "-file") || fileName.length() == 0) {
        displayError("Use syntax: OZARead -f filename");
        return MStatus::kFailure;
    }
    const MStatus status = OpenFile(fileName);
    if (!status.error())
        setResult("Success");
    return status;
}
