// Converts a scene file into any other format: convertscene boat.oza boat.obj. The extensions tell the
// formats. AMC files need the skeleton of an ASF file: one is read before them, convertscene walk.asf
// walk.amc walk.c3d, or written beside them.

#include "kbaselib/kpath.h"
#include "kfcurve/kfcurvedistances.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cstdio>
#include <map>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KFCurve;

/// Prints what the importer or exporter has to say, and answers whether it did its work.
static bool Report(KOzaIO& io, bool isDone) {
    KString message;
    io.GetMessage(message);
    std::printf("%s", message.ToChars());
    if (!isDone)
        std::fprintf(stderr, "%s: %s\n", io.GetFileName().ToChars(), io.GetLastErrorString());
    return isDone;
}

/// The options of recorded motion; null for those of other formats.
static KStreamOptionsMotion* GetMotionOptions(KStreamOptions* options) {
    const bool isMotion = options && options->Is(KStreamOptionsMotion::ClassId);
    return isMotion ? static_cast<KStreamOptionsMotion*>(options) : nullptr;
}

/// Keeps what a motion file leaves for the next one: its frames, and the skeleton of an ASF file.
static void Keep(KStreamOptionsMotion& kept, KStreamOptionsMotion& options) {
    KObject* skeleton = options.GetASFScene();
    if (skeleton != kept.GetASFScene())
        kept.Reset();
    options.SetASFScene(skeleton, false);
    kept.SetASFScene(skeleton, true);
    static_cast<KTakeFrames&>(kept) = options;
}

static bool Read(KOzaScene& scene, const char* path, KStreamOptionsMotion& kept) {
    KOzaImporter* importer = scene.GetSdkManager().CreateKOzaImporter();
    if (!importer->Initialize(path))
        return Report(*importer, false);
    KStreamOptions* options = importer->GetImportOptions(KOzaImporter::eParseFile);
    KStreamOptionsMotion* motion = GetMotionOptions(options);
    if (motion)
        motion->SetASFScene(kept.GetASFScene(), false);
    const bool isRead = Report(*importer, importer->Import(scene, motion));
    if (motion)
        Keep(kept, *motion);
    importer->ReleaseImportOptions(options);
    return isRead;
}

/// The most common distance between two keys that place or turn something; 0 when there is none. The shortest
/// would not do: beside steps and at the end, keys may lie a few ticks apart.
static KTime GetKeyPeriod(KOzaScene& scene) {
    std::map<KTime, int> counts{{KTime(), 0}};
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        for (const char* channel : {"T", "R"}) {
            for (const char* axis : {"X", "Y", "Z"}) {
                const KFCurve* curve = node->GetCurrentTakeNode()->GetKFCurve("Transform", channel, axis);
                for (int i = 1; curve && i < curve->KeyGetCount(); ++i)
                    ++counts[curve->KeyGetTime(i) - curve->KeyGetTime(i - 1)];
            }
        }
    }
    return std::ranges::max_element(counts, {}, &std::pair<const KTime, int>::second)->first;
}

/// Takes the rate of the motion file that was read, or else that of the scene. Recordings also have rates
/// that no scene can tell, but their keys do.
static void ChooseRate(KOzaScene& scene, const KStreamOptionsMotion& kept, KStreamOptionsMotion& options) {
    if (kept.GetFrameCount() > 0) {
        options.SetTimeMode(kept.GetTimeMode(), kept.GetFrameRate());
        return;
    }
    options.SetTimeMode(scene.GetGlobalTimeSettings().GetTimeMode(), 0.0);
    const KTime period = GetKeyPeriod(scene);
    if (period > KTime() && period < options.GetFramePeriod())
        options.SetTimeMode(KTime::eModeGlobal, 1.0 / period.GetSecondDouble());
}

/// Writers of motion take the selected nodes, in the frames that the options say: here all nodes but the one
/// that an import hangs them on, and the current take.
static void ChooseMotion(KOzaScene& scene, const KStreamOptionsMotion& kept, KStreamOptionsMotion& options) {
    KOzaNode* root = scene.GetRootNode();
    root->SetSelected(true, true);
    root->SetSelected(false, false);
    KOzaNode* first = root->GetChild(0);
    if (first && (first->GetOpticalReference() || KString(first->GetName()).Find(":reference") >= 0))
        first->SetSelected(false, false);

    ChooseRate(scene, kept, options);
    options.SetFrameCount(1);
    if (const KOzaTakeInfo* take = scene.GetTakeInfo(scene.GetCurrentTakeName())) {
        const KTime start = take->mLocalTimeSpan.GetStart(), stop = take->mLocalTimeSpan.GetStop();
        const KTime period = options.GetFramePeriod();
        options.SetStart(start);
        options.SetFrameCount(GetSampleCount(start, stop + period / KTime(2), period));
    }
    options.SetASFScene(kept.GetASFScene(), false);
}

static bool Write(KOzaScene& scene, const char* path, KStreamOptionsMotion& kept) {
    using namespace ozaplugins_200602_KBaselib;

    int format = 0;
    while (format < KOzaExporter::eFileFormatCount &&
           !TestFileExtension(path, KOzaExporter::GetFileFormatExtension(KOzaExporter::EFileFormat(format))))
        ++format;
    if (format == KOzaExporter::eFileFormatCount) {
        std::fprintf(stderr, "%s: no format has this extension\n", path);
        return false;
    }
    if (format == KOzaExporter::eAcclaimAmc && !Write(scene, ChangeFileExtension(path, ".asf"), kept))
        return false;

    KOzaExporter* exporter = scene.GetSdkManager().CreateKOzaExporter();
    exporter->Initialize(path);
    exporter->SetFileFormat(KOzaExporter::EFileFormat(format));
    KStreamOptions* options = exporter->GetExportOptions();
    KStreamOptionsMotion* motion = GetMotionOptions(options);
    if (motion)
        ChooseMotion(scene, kept, *motion);
    // Of a recording, scene files keep the rate, too.
    else if (kept.GetFrameCount() > 0 && kept.GetTimeMode() != KTime::eModeGlobal)
        scene.GetGlobalTimeSettings().SetTimeMode(kept.GetTimeMode());
    const bool isWritten = Report(*exporter, exporter->Export(scene, motion));
    if (motion)
        Keep(kept, *motion);
    exporter->ReleaseExportOptions(options);
    return isWritten;
}

int main(int argc, char** argv) {
    if (argc < 3) {
        std::fprintf(stderr, "convertscene INPUT... OUTPUT\n");
        return 2;
    }
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    KStreamOptionsMotion kept;
    const char* output = argv[argc - 1];
    bool isConverted = true;
    for (int i = 1; isConverted && i < argc - 1; ++i)
        isConverted = Read(*scene, argv[i], kept);
    isConverted = isConverted && Write(*scene, output, kept);
    if (isConverted)
        std::printf("%s has the %d nodes of %s\n", output, scene->GetRootNode()->GetChildCount(true),
                    argv[1]);
    // The skeleton of an ASF file goes.
    kept.Reset();
    manager->DestroyKOzaSdkManager();
    return isConverted ? 0 : 1;
}
