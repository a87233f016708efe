/*
 * Turns the host's requests to open or save a file into one of two script commands, and decides by
 * a file's name which translator it belongs to. The DXF translator wraps the same steps: it
 * changes the shared options, runs the command and puts them back.
 */
#include "plugin/ozatavotranslators.h"

#include "host/api/mglobal.h"
#include "kbaselib/kstring.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

using ozaplugins_200602_KBaselib::KString;
using Params = OzaTavoUserParams;

MStatus TavoTranslator::run(const char* command, const MFileObject& file) const {
    return MGlobal::executeCommand(command + MString(" -f ") + QuoteText(file.fullName()) + " -caller " +
                                   QuoteText(mCaller));
}

MStatus TavoTranslator::reader(const MFileObject& file, const MString&, FileAccessMode) {
    return run("OZAImport", file);
}

MStatus TavoTranslator::writer(const MFileObject& file, const MString&, FileAccessMode mode) {
    // Set before the command runs, and on every call, so that no earlier choice lingers.
    Params::UserParamsRef()->SetBoolParam(Params::kExportSelectionOnly, mode == kExportSelection);
    return run("OZAExport", file);
}

// With "oza" as extension, "mozart.dxf" ends in ".dxf" and is refused, though it contains "oza".
// Only a name with neither ending gets to the looser test at the end, where a match at position 0
// doesn't count.
MPxFileTranslator::FileKind TavoTranslator::identifyFile(const MFileObject& file, const char*, short) const {
    // A real extension decides: "mozart.dxf" is no OZA file.
    const KString name = KString(file.name().asChar()).Lower();
    for (const char* extension : {"oza", "dxf"}) {
        const KString ending = KString(".") + extension;
        if (name.Right(ending.GetLen()) == ending)
            return defaultExtension() == extension ? kMine : kNotMine;
    }
    return name.Find(mExtension) > 0 ? kMine : kNotMine;
}

MStatus DxfTavoTranslator::reader(const MFileObject& file, const MString& options, FileAccessMode mode) {
    Params& params = *Params::UserParamsRef();
    const bool showsWindow = params.GetBoolParam(Params::kImportShowUI);
    const auto loadMode = params.GetImportType();

    params.SetBoolParam(Params::kImportShowUI, false);
    params.SetImportType(Params::kMerge);
    // The status is kept rather than returned here, so that the options are restored after a
    // failure as well.
    const MStatus status = TavoTranslator::reader(file, options, mode);

    params.SetImportType(loadMode);
    params.SetBoolParam(Params::kImportShowUI, showsWindow);
    return status;
}

MStatus DxfTavoTranslator::writer(const MFileObject& file, const MString& options, FileAccessMode mode) {
    Params& params = *Params::UserParamsRef();
    const bool showsWindow = params.GetBoolParam(Params::kExportShowUI);

    params.SetBoolParam(Params::kExportShowUI, false);
    const MStatus status = TavoTranslator::writer(file, options, mode);

    params.SetBoolParam(Params::kExportShowUI, showsWindow);
    return status;
}
