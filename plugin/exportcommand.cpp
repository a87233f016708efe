/*
 * Carries out the export command: it reads the file name and the caller from the arguments, then
 * exports at once or shows the export dialog. The caller's token decides the format of a direct
 * export and tells whether the call comes from the export window, whose controls are then stored
 * before any parameter is read. Settings travel through the shared OzaTavoUserParams, so what one
 * call sets there would still hold for the next.
 */
#include "plugin/exportcommand.h"

#include "plugin/export/ozatavoexport.h"
#include "plugin/optioncontrols.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavouserparams.h"

using ozaplugins_200602::KOzaExporter;
using Params = OzaTavoUserParams;

namespace {

struct Caller {
    const char* token;
    KOzaExporter::EFileFormat format;
    bool isWindow;
};

constexpr char kWindow[] = "OZAEXPORTWINDOW";

/// Scripts come without a token, or with one of their own.
constexpr Caller kScript = {"", KOzaExporter::eOZABinary, false};
constexpr Caller kCallers[] = {
    {"OZATavoTranslator", KOzaExporter::eOZABinary, false},
    {"OZADXFTavoTranslator", KOzaExporter::eDxf, false},
    {"OZAExportDialog", KOzaExporter::eOZABinary, true},
};

Caller FindCaller(const MArgList& arguments) {
    // Ends one short of the last argument, since a flag needs a value behind it. Adding to i,
    // instead of subtracting from the unsigned length, keeps an empty list from wrapping round. An
    // unknown token ends as kScript.
    for (unsigned i = 0; i + 1 < arguments.length(); ++i)
        if (arguments.asString(i) == "-caller")
            for (const Caller& caller : kCallers)
                if (arguments.asString(i + 1) == caller.token)
                    return caller;
    return kScript;
}

MString FindFileName(const MArgList& arguments) {
    for (unsigned i = 0; i + 1 < arguments.length(); ++i)
        if (arguments.asString(i) == "-f" || arguments.asString(i) == "-file")
            return arguments.asString(i + 1);
    return "";
}

bool HasFlag(const MArgList& arguments, const char* flag) {
    for (unsigned i = 0; i < arguments.length(); ++i)
        if (arguments.asString(i) == flag)
            return true;
    return false;
}

/// Takes over what the export window shows.
void StoreWindow() {
    constexpr int kSwitches[] = {
        Params::kExportApplyCstKeyRed, Params::kExportAnimationOnly,
        Params::kExportHardEdges,      Params::kExportConstraints,
        Params::kExportCharacter,      Params::kExportEmbedTextures,
        Params::kExportConvert_2Tiff,  Params::kAsciiOza,
    };
    for (const int parameter : kSwitches)
        StoreCheckBox(parameter);
    StoreResamplingRate();
    // Without an answer from the window, the version stored before stays.
    if (const auto version = Ask<MString>("optionMenu -q -v OZAEXPORTVERSION"))
        Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, version->asChar());
}

} // namespace

MStatus CommandExport::doIt(const MArgList& arguments) {
    Params& params = *Params::UserParamsRef();
    const MString fileName = FindFileName(arguments);
    const Caller caller = FindCaller(arguments);
    MStatus status = MStatus::kFailure;
    if (fileName.length() == 0) {
        displayError("Use syntax: OZAExport -f \"filename\"");
    } else {
        // Only ever switches the parameter on; the reset below is reached on every path, a missing
        // file name included.
        if (HasFlag(arguments, "-selectionOnly"))
            params.SetBoolParam(Params::kExportSelectionOnly, true);
        if (caller.isWindow)
            StoreWindow();
        // A call from the window exports directly even when the UI is switched on, as it would
        // otherwise bring up the dialog again.
        status = params.GetBoolParam(Params::kExportShowUI) && !caller.isWindow
                     ? DisplayExportDialog(fileName)
                     : ExportFile(fileName, caller.format);
    }

    // The next call exports everything again, unless it is told otherwise.
    params.SetBoolParam(Params::kExportSelectionOnly, false);
    // The window closes and the settings are saved whether or not the export succeeded.
    if (caller.isWindow) {
        CloseWindow(kWindow);
        SaveSettings();
    }
    return status;
}

MStatus CommandExport::ExportFile(const MString& fileName, KOzaExporter::EFileFormat format) {
    OzaTavoProgressMeter::Reset(Params::UserParamsRef()->GetBoolParam(Params::kExportShowUI), kWindow);
    OzaTavoProgressMeter::Label("Exporting...");
    const MStatus status = OzaTavoExport().Export(fileName.asChar(), format);
    if (!status.error())
        setResult("Success");
    return status;
}
