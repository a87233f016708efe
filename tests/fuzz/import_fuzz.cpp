/*
 * Writes the input as a scene file, imports it in three load modes into a small open scene, and
 * exports what the scene then holds. An import may fail, but must leave the scene as it was unless
 * it reports that it got part of the way; the export must succeed whatever the imports did. The
 * import options follow from the input's length and not from its bytes. Options and open scene are
 * set up once for each input, before the first import, and what the host and the folders have
 * gathered is cleared at the end.
 */
#include "host/record.h"
#include "host/scene.h"
#include "host/script.h"
#include "host/windows.h"
#include "kbaselib/kbaselib.h"
#include "kbaselib/klib.h"
#include "ozafilesdk/kozaimporter.h"
#include "plugin/export/ozatavoexport.h"
#include "plugin/import/importtexts.h"
#include "plugin/import/ozatavoimport.h"
#include "plugin/ozatavouserparams.h"
#include "tests/fuzz/scenefiles.h"
#include "tests/fuzz/seeds.h"
#include "token/ktemporaryfilemanager.h"

using namespace ozaplugins_200602;
using Params = OzaTavoUserParams;

namespace {

/// The choices follow from the file's size.
void ChooseOptions(std::size_t size) {
    // Takes the size apart like a number with changing bases. A size of 5 gives 1, 0 and 1 for the
    // first three switches and leaves 0, so that all later choices are 0.
    const auto draw = [&](int count) {
        const int choice = int(size % count);
        size /= count;
        return choice;
    };
    Params& params = *Params::UserParamsRef();
    params.Reset();
    constexpr int kSwitches[] = {
        Params::kImportShowUI,      Params::kImportDeformNullsAsJoints, Params::kImportHardEdges,
        Params::kProtectDrivenKeys, Params::kMergeAnimationLayers,      Params::kImportNullsToPivot,
    };
    for (const int option : kSwitches)
        params.SetBoolParam(option, draw(2));
    constexpr double kRates[] = {30, 0, 1e9};
    params.SetResamplingRate(kRates[draw(3)], true);
    params.SetMasterScale(draw(3), true);
    tavo::GetScene().upAxis = "yz"[draw(2)];
}

/// Some nodes that are called like those of the seeds.
void MakeOpenScene() {
    tavo::Scene& scene = tavo::GetScene();
    // Starts afresh for each input, so that a failure can be repeated from that input alone.
    scene.Clear();
    for (const char* name : {"Body", "Eye", "Canvas"})
        scene.CreateNode("transform", name);
    // The inner call runs first: Arm is made and then becomes the parent of Elbow.
    scene.CreateNode("joint", "Elbow", scene.CreateNode("joint", "Arm"));
}

void Import(const std::string& file, Params::ELoadMode mode) {
    const std::string before = tavo::GetScene().Write();
    Params::UserParamsRef()->SetImportType(mode);
    OzaTavoImport import;
    MStatus status = import.OpenProject(file.c_str());
    if (!status.error()) {
        // The name comes from the file's first take; a file without takes is imported with no name
        // set.
        if (const KOzaTakeInfo* take = import.GetImporter()->GetTakeInfo(0))
            import.SetTakeName(take->mImportName);
        status = import.Import(nullptr);
    }
    // Covers a failure to open as well as one during the import. The text of the whole scene is
    // compared last, only when the import has failed.
    if (status.error() && status.errorString() != sgPartlyImported && tavo::GetScene().Write() != before)
        Fail("An import that fails changes the open scene.");
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int* argumentCount, char*** arguments) {
    ozaplugins_200602_KBaselib::KBaseLib_Init();
    ozaplugins_200602_KBaselib::KLib_SetMasterDirectory((GetFolder() + "/").c_str());
    ozaplugins_200602_KBaselib::KLib_SetConfigDirectory(GetFolder().c_str());
    AddSeeds(argumentCount, arguments, WriteSceneSeeds);
    return 0;
}

/// The first import meets some of the file's names in the host, the later ones all that it left there.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string file = GetFolder() + "/scene.oza";
    WriteSceneFile(file, data, size);
    ChooseOptions(size);
    MakeOpenScene();
    for (const auto mode : {Params::kCreate, Params::kMerge, Params::kExclusiveMerge})
        Import(file, mode);

    const std::string saved = GetFolder() + "/saved.oza";
    const MStatus status = OzaTavoExport().Export(saved.c_str(), KOzaExporter::eOZABinary);
    if (status.error())
        Fail(std::string("What was imported can't be exported: ") + status.errorString().asChar());

    tavo::Windows::Get().Clear();
    tavo::Script::Get().ClearHistory();
    tavo::GetPrinted().clear();
    ozaplugins_200602_KOzaObject::GetTempFileManager()->CleanAllFile();
    EmptyFolder();
    return 0;
}
