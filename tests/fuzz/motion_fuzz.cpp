/*
 * Finds the input's motion format by a telltale string, imports it, evaluates its nodes and
 * exports the scene in the same format. Read and Write pass the frame range and the skeleton on
 * through options that the caller keeps, because those of the importer and exporter are released
 * after each call. An ASF input may carry its AMC motion behind it; the two are then cut apart and
 * read one after the other into one scene. The results of imports and exports are not checked, so
 * that a refusal is no failure. WriteSeeds uses the same Write to make the first inputs.
 */
#include "kbaselib/kbaselib.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "tests/fuzz/seeds.h"

#include <cctype>
#include <cstdint>
#include <sstream>

using namespace ozaplugins_200602;

namespace {

/// All formats, and what tells their files apart. What none of these is in is a MOV file.
constexpr struct {
    KOzaExporter::EFileFormat Format;
    // Looked for anywhere in the content, not just at its start.
    const char* Sign;
} kFormats[] = {
    {KOzaExporter::eBiovisionBvh, "HIERARCHY"},
    {KOzaExporter::eMotionAnalysisHtr, "[Header]"},
    {KOzaExporter::eMotionAnalysisTrc, "PathFileType"},
    {KOzaExporter::eAcclaimAsf, ":version"},
    {KOzaExporter::eViconC3d, "POINT"},
    {KOzaExporter::ePuppeteerVpm, "Segment:"},
    {KOzaExporter::eAdaptiveOpticsAoa, "Markers"},
    {KOzaExporter::eAscensionBrd, "\tQ\t"},
    {KOzaExporter::eLumivexMov, ""},
};
/// Where the motion begins in a file that also has its skeleton.
constexpr const char* kAmcSign = ":SAMPLES-PER-SECOND";

// Bounds the time that writing takes, since the frame count comes from the file and may be huge.
constexpr int kMostFrames = 20;

std::string GetPath(const char* name, KOzaExporter::EFileFormat format) {
    return GetFolder() + "/" + name + "." + KOzaExporter::GetFileFormatExtension(format);
}

/// Takes frames and skeleton over from options that go.
void Keep(KStreamOptionsMotion& kept, KStreamOptionsMotion& options) {
    // The cast assigns the frames alone; the skeleton is a pointer that can be destroyed only once
    // and is handed over separately.
    static_cast<KTakeFrames&>(kept) = options;
    KObject* skeleton = options.GetASFScene();
    options.SetASFScene(skeleton, false);
    // An importer or exporter may give back the very skeleton that it was lent. Destroying the old
    // one would then destroy the one to keep.
    if (skeleton == kept.GetASFScene())
        return;
    if (KObject* old = kept.GetASFScene())
        old->Destroy();
    kept.SetASFScene(skeleton, true);
}

/// Brings a file into the scene; kept then has its frames and its skeleton.
void Read(KOzaScene& scene, const std::string& path, KStreamOptionsMotion& kept) {
    KOzaImporter* importer = scene.GetSdkManager().CreateKOzaImporter();
    importer->Initialize(path.c_str());
    auto* options = static_cast<KStreamOptionsMotion*>(importer->GetImportOptions(KOzaImporter::eParseFile));
    if (!options)
        return;
    // An AMC file has the motion but not the skeleton, so it needs the one that reading the ASF
    // file left in kept.
    options->SetASFScene(kept.GetASFScene(), false);
    importer->Import(scene, options);
    Keep(kept, *options);
    importer->ReleaseImportOptions(options);
}

/// Writes all below the reference node of an import.
void Write(KOzaScene& scene, const std::string& path, KOzaExporter::EFileFormat format,
           KStreamOptionsMotion& kept) {
    // Selects the whole tree first and then takes out the first child by itself, which leaves the
    // nodes below it selected.
    scene.GetRootNode()->SetSelected(true, true);
    if (KOzaNode* reference = scene.GetRootNode()->GetChild(0))
        reference->SetSelected(false, false);
    KOzaExporter* exporter = scene.GetSdkManager().CreateKOzaExporter();
    exporter->Initialize(path.c_str());
    exporter->SetFileFormat(format);
    auto* options = static_cast<KStreamOptionsMotion*>(exporter->GetExportOptions());
    static_cast<KTakeFrames&>(*options) = kept;
    // Must follow the assignment of the frames, which would overwrite the lower count.
    options->SetFrameCount(std::min(kept.GetFrameCount(), kMostFrames));
    options->SetASFScene(kept.GetASFScene(), false);
    exporter->Export(scene, options);
    Keep(kept, *options);
    exporter->ReleaseExportOptions(options);
}

std::string GetContent(const std::string& path) {
    std::ostringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
}

/// Three joints that move, in each format. Answers the words that tell these apart.
std::set<std::string> WriteSeeds(const std::string& folder) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    KOzaNode* node = scene->GetRootNode();
    for (const char* name : {"Reference", "Hips", "Spine", "Head"}) {
        KOzaNode* child = manager->CreateKOzaNode(name);
        child->SetDefaultT({0, 10, 0, 0});
        node->AddChild(child);
        node = child;
    }
    scene->CreateTake("Walk");
    scene->SetCurrentTake("Walk");
    // The node is now Head, the deepest one. The loop climbs up to Reference and stops at the
    // root, which has no parent and gets no keys. Each joint turns by 0, 20 and 40 degrees at 0, 1
    // and 2 seconds.
    for (; node->GetParent(); node = node->GetParent())
        for (int i = 0; i < 3; ++i)
            node->GetCurrentTakeNode()->GetEulerRotationX()->KeyAppendFast(KTime(KTime::kTicksPerSecond * i),
                                                                           20.0f * i);
    KStreamOptionsMotion frames;
    frames.SetFrameCount(3);
    std::set<std::string> words{kAmcSign};
    for (const auto& row : kFormats) {
        Write(*scene, GetPath("seed", row.Format), row.Format, frames);
        std::string content = GetContent(GetPath("seed", row.Format));
        // Skeleton and motion go into one seed, as the test expects them. The skeleton is written
        // first, so that frames can pass it on to the motion.
        if (row.Format == KOzaExporter::eAcclaimAsf) {
            Write(*scene, GetPath("seed", KOzaExporter::eAcclaimAmc), KOzaExporter::eAcclaimAmc, frames);
            content += GetContent(GetPath("seed", KOzaExporter::eAcclaimAmc));
        }
        std::ofstream(folder + "/" + std::to_string(row.Format), std::ios::binary) << content;
        // A sign that begins with a tab is not added as a word.
        if (std::isprint(*row.Sign))
            words.insert(row.Sign);
    }
    manager->DestroyKOzaSdkManager();
    return words;
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int* argumentCount, char*** arguments) {
    ozaplugins_200602_KBaselib::KBaseLib_Init();
    AddSeeds(argumentCount, arguments, WriteSeeds);
    return 0;
}

/// Reads the file, looks where its nodes stand, and writes them in the same format.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string content(data, data + size);
    // The search leaves out the last row, so that finding nothing yields just that row and the
    // result can always be dereferenced. With several signs in a file the first row wins:
    // HIERARCHY and POINT together make it a BVH file.
    const auto* row = std::find_if(std::begin(kFormats), std::end(kFormats) - 1, [&](const auto& format) {
        return content.find(format.Sign) != std::string::npos;
    });
    // If the sign stands at 60 in 100 bytes, the first 60 become the ASF file and the other 40 the
    // AMC file. Without it, npos makes the first file take all of the content.
    const std::size_t motion =
        row->Format == KOzaExporter::eAcclaimAsf ? content.find(kAmcSign) : std::string::npos;

    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    KStreamOptionsMotion frames;
    std::ofstream(GetPath("read", row->Format), std::ios::binary) << content.substr(0, motion);
    Read(*scene, GetPath("read", row->Format), frames);
    // Motion is read only when the first file gave a skeleton to apply it to.
    if (motion != std::string::npos && frames.GetASFScene()) {
        const std::string path = GetPath("read", KOzaExporter::eAcclaimAmc);
        std::ofstream(path, std::ios::binary) << content.substr(motion);
        Read(*scene, path, frames);
        Write(*scene, GetPath("written", KOzaExporter::eAcclaimAmc), KOzaExporter::eAcclaimAmc, frames);
    }
    for (KOzaNodeWalk walk(scene->GetRootNode()); KOzaNode* node = walk.NextNode();)
        node->GetGlobalFromCurrentTake(frames.GetStart() + frames.GetFramePeriod());
    Write(*scene, GetPath("written", row->Format), row->Format, frames);

    manager->DestroyKOzaSdkManager();
    EmptyFolder();
    return 0;
}
