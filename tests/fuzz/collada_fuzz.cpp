/*
 * Gives the fuzzer's bytes to the importer as a COLLADA document. If they can be read, the nodes
 * are evaluated in each take, and the scene must then survive a round trip: it is exported and the
 * result imported again, or the process aborts. Input that the importer refuses is no failure.
 * Before the first input, WriteSeeds goes to AddSeeds, to provide sample documents and the words
 * found in them.
 */
#include "kbaselib/kbaselib.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/fuzz/seeds.h"

#include <cctype>
#include <cstdint>
#include <iterator>

using namespace ozaplugins_200602;
using ozaplugins_200602_KBaselib::DeleteAndClear;

namespace {

/// Adds the names of a document's elements and attributes.
void FindWords(const std::string& text, std::set<std::string>& words) {
    constexpr char kEnds[] = " <>=\"'/\n";
    for (std::size_t start = 0; (start = text.find_first_not_of(kEnds, start)) != std::string::npos;) {
        // Without a further delimiter the search answers npos, which the minimum turns into the
        // size, so a word at the very end counts too. From node id="b" come node and id, while b
        // is too short; a number is dropped for its first character.
        const std::size_t end = std::min(text.find_first_of(kEnds, start), text.size());
        const std::string word = text.substr(start, end - start);
        if (std::isalpha(word[0]) && word.size() > 1 && word.size() < 32)
            words.insert(word);
        start = end;
    }
}

/// Copies the documents that stand beside the tests, and answers their words.
std::set<std::string> WriteSeeds(const std::string& folder) {
    std::set<std::string> words{"lookat", "instance_node", "library_nodes", "polygons", "morph", "A_ONE"};
    for (const auto& entry : std::filesystem::directory_iterator(SEEDS)) {
        if (entry.path().extension() != ".dae")
            continue;
        std::filesystem::copy_file(entry.path(), std::filesystem::path(folder) / entry.path().filename(),
                                   std::filesystem::copy_options::overwrite_existing);
        std::ifstream file(entry.path());
        FindWords({std::istreambuf_iterator<char>(file), {}}, words);
    }
    return words;
}

/// Asks every node for its place in every take.
void EvaluateTakes(KOzaScene& scene) {
    KArrayTemplate<KString*> takes;
    scene.FillTakeNameArray(takes);
    for (const KString* take : takes) {
        scene.SetCurrentTake(*take);
        for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();)
            node->GetGlobalFromCurrentTake(KTime(KTime::kTicksPerSecond / 3));
    }
    // The array holds pointers to strings that are freed here, after the loop has read the last of
    // them.
    DeleteAndClear(takes);
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int* argumentCount, char*** arguments) {
    ozaplugins_200602_KBaselib::KBaseLib_Init();
    AddSeeds(argumentCount, arguments, WriteSeeds);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string path = GetFolder() + "/scene.dae";
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(data), size);

    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaImporter* importer = manager->CreateKOzaImporter();
    KOzaScene* scene = manager->CreateKOzaScene();
    if (importer->Initialize(path.c_str()) && importer->Import(*scene)) {
        EvaluateTakes(*scene);
        // From here on a failure aborts. The second import gets a scene of its own, so that
        // nothing left of the first can stand in for what the saved file lacks.
        KOzaExporter* exporter = manager->CreateKOzaExporter();
        exporter->Initialize((GetFolder() + "/saved.dae").c_str());
        exporter->SetFileFormat(KOzaExporter::eCollada);
        // What was read can be written, and what was written read.
        if (!exporter->Export(*scene) || !importer->Initialize((GetFolder() + "/saved.dae").c_str()) ||
            !importer->Import(*manager->CreateKOzaScene()))
            std::abort();
    }
    // The scenes, the importer and the exporter all came from the manager, and nothing else here
    // releases them.
    manager->DestroyKOzaSdkManager();
    return 0;
}
