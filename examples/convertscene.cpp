// Converts a scene file into any other format: convertscene boat.oza boat.obj. The extensions tell the
// formats. AMC files need the skeleton of an ASF file: one is read before them, convertscene walk.asf
// walk.amc walk.c3d, or written beside them.

#include "kbaselib/kpath.h"
#include "kfcurve/kfcurvedistances.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cmath>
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

/// The most common distance between two keys that place or turn something. It counts only where the one
/// before it is about as long, as poses and the keys beside steps show no rate; if none does, the take's
/// length stands.
static KTime GetKeyPeriod(KOzaScene& scene, KTime length) {
    std::map<KTime, int> counts{{length, 0}};
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        KOzaTakeNode& take = *node->GetCurrentTakeNode();
        for (const KFCurve* curve :
             {take.GetTranslationX(), take.GetTranslationY(), take.GetTranslationZ(),
              take.GetEulerRotationX(), take.GetEulerRotationY(), take.GetEulerRotationZ()}) {
            KTime before;
            for (int i = 1; curve && i < curve->KeyGetCount(); ++i) {
                const KTime distance = curve->KeyGetTime(i) - curve->KeyGetTime(i - 1);
                const double ratio = distance.GetSecondDouble() / before.GetSecondDouble();
                if (ratio < 1.5 && 1.0 / ratio < 1.5)
                    ++counts[distance];
                before = distance;
            }
        }
    }
    return std::ranges::max_element(counts, {}, &std::pair<const KTime, int>::second)->first;
}

/// Takes the rate of the motion file that was read, or else that of the scene. Recordings also have rates
/// that no scene can tell, but their keys do.
static void ChooseRate(KOzaScene& scene, KTime length, const KStreamOptionsMotion& kept,
                       KStreamOptionsMotion& options) {
    if (kept.GetFrameCount() > 0) {
        options.SetTimeMode(kept.GetTimeMode(), kept.GetFrameRate());
        return;
    }
    options.SetTimeMode(scene.GetGlobalTimeSettings().GetTimeMode(), 0.0);
    const KTime period = GetKeyPeriod(scene, length);
    if (period > KTime() && period < options.GetFramePeriod()) {
        // Files may round the times of their keys.
        const double rate = 1.0 / period.GetSecondDouble();
        options.SetTimeMode(KTime::ConvertFrameRateToTimeMode(rate, 0.01), rate);
    }
}

/// Whether a selected node leaves its place at the one above it, which is selected, too. Figures of some
/// files hang on a node that never moves.
static bool HasMovingJoints(KOzaScene& scene) {
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        const KOzaNode* parent = node->GetParent();
        if (!parent || !parent->GetSelected(false) || !node->GetSelected(false))
            continue;
        KOzaVector4 place;
        node->GetDefaultT(place);
        KOzaTakeNode& take = *node->GetCurrentTakeNode();
        const KFCurve* curves[] = {take.GetTranslationX(), take.GetTranslationY(), take.GetTranslationZ()};
        for (int axis = 0; axis < 3; ++axis)
            for (int i = 0; curves[axis] && i < curves[axis]->KeyGetCount(); ++i)
                if (std::abs(curves[axis]->KeyGetValue(i) - place[axis]) > 0.001)
                    return true;
    }
    return false;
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

    if (HasMovingJoints(scene))
        options.SetOption(KStreamOptionsMotion::kTranslation, kOptionOn);

    const KOzaTakeInfo* take = scene.GetTakeInfo(scene.GetCurrentTakeName());
    const KTimeSpan span = take ? take->mLocalTimeSpan : KTimeSpan();
    ChooseRate(scene, span.GetStop() - span.GetStart(), kept, options);
    const KTime period = options.GetFramePeriod();
    options.SetStart(span.GetStart());
    options.SetFrameCount(GetSampleCount(span.GetStart(), span.GetStop() + period / KTime(2), period));
    options.SetASFScene(kept.GetASFScene(), false);
}

/// Textures may say that they hide their material, and COLLADA documents would leave it out then.
static void ShowMaterials(KOzaScene& scene) {
    KArrayTemplate<KOzaTexture*> textures;
    scene.FillTextureArray(textures);
    for (KOzaTexture* texture : textures)
        texture->SetMaterialUse(KOzaTexture::eModelMaterial);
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
    if (format == KOzaExporter::eCollada)
        ShowMaterials(scene);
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
    const int nodeCount = scene->GetRootNode()->GetChildCount(true);
    isConverted = isConverted && Write(*scene, output, kept);
    if (isConverted)
        std::printf("%s, with %d nodes, was written as %s\n", argv[1], nodeCount, output);
    // The skeleton of an ASF file goes.
    kept.Reset();
    manager->DestroyKOzaSdkManager();
    return isConverted ? 0 : 1;
}
