/*
 * Turns the fuzzer's bytes into export options and then into a user's actions in the host, and
 * exports the resulting scene as a binary file. Three things must hold: the export succeeds, the
 * scene's written form is the same before and after it, and the importer can read the file.
 * ChooseOptions and RandomUser draw from the same bytes, so a change in the order of the draws
 * gives existing inputs another meaning.
 */
#include "host/windows.h"
#include "kbaselib/klib.h"
#include "ozafilesdk/kozaimporter.h"
#include "plugin/export/ozatavoexport.h"
#include "plugin/ozatavouserparams.h"
#include "tests/fuzz/seeds.h"
#include "tests/host/randomuser.h"

#include <cstdint>
#include <filesystem>

using ozaplugins_200602::KOzaImporter;
using ozaplugins_200602::KOzaSdkManager;
using Params = OzaTavoUserParams;

namespace {

void ChooseOptions(const std::function<int(int count)>& draw) {
    Params& params = *Params::UserParamsRef();
    params.Reset();
    constexpr int kSwitches[] = {
        Params::kExportShowUI,        Params::kExportSelectionOnly, Params::kExportAnimationOnly,
        Params::kExportHardEdges,     Params::kExportConstraints,   Params::kExportBypassRrsInheritance,
        Params::kExportCharacter,     Params::kExportPivotToNull,   Params::kExportApplyCstKeyRed,
        Params::kExportEmbedTextures, Params::kExportConvert_2Tiff, Params::kAsciiOza,
    };
    for (const int option : kSwitches)
        params.SetBoolParam(option, draw(2));
    if (draw(2))
        params.SetStringParam(Params::kExportFileVersion, KOZA_OZA_SUPPORTED_VERSIONS[0]);
    // Besides a common rate, the export has to cope with zero, a negative and a huge one.
    constexpr double kRates[] = {30, 0, -5, 1e9};
    params.SetResamplingRate(kRates[draw(4)], false);
    // The scale becomes 0, 1 or 2; MakeWorldTransform takes 1 in place of a scale of 0.
    params.SetMasterScale(draw(3), false);
    tavo::GetScene().upAxis = "yz"[draw(2)];
}

void Load(const std::string& file) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaImporter* importer = manager->CreateKOzaImporter();
    if (!importer->Initialize(file.c_str()) || !importer->Import(*manager->CreateKOzaScene()))
        Fail(std::string("The file can't be read: ") + importer->GetLastErrorString());
    manager->DestroyKOzaSdkManager();
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    ozaplugins_200602_KBaselib::KLib_SetMasterDirectory((GetFolder() + "/").c_str());
    ozaplugins_200602_KBaselib::KLib_SetConfigDirectory(GetFolder().c_str());
    return 0;
}

/// Each byte is a choice: first of the export's options, then of what a user does before it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::uint8_t* const end = data + size;
    // A byte of 7 with a count of 4 gives 3. When the bytes run out, each draw gives 0, so that
    // even an empty input makes a full set of options.
    const auto draw = [&](int count) { return data < end ? *data++ % count : 0; };
    RandomUser user(draw);
    ChooseOptions(draw);
    // The loop ends because the user's actions draw too, which moves data on towards the end.
    while (data < end)
        user.Change();

    const std::string before = tavo::GetScene().Write();
    const std::string file = GetFolder() + "/scene.oza";
    const MStatus status = OzaTavoExport().Export(file.c_str(), KOzaExporter::eOZABinary);
    if (status.error())
        Fail(std::string("The export fails: ") + status.errorString().asChar());
    if (tavo::GetScene().Write() != before)
        Fail("The export changes the host's scene.");
    Load(file);

    // All inputs run in one process, where windows, history and log would otherwise pile up.
    tavo::Windows::Get().Clear();
    tavo::Script::Get().ClearHistory();
    std::filesystem::remove(GetFolder() + "/ozatavolog.txt");
    return 0;
}
