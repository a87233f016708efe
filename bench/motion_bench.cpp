#include "bench/files.h"
#include "bench/measure.h"
#include "bench/memory.h"

#include "kfcurve/kfcurvekey.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/motion/kozafilevicon.h"
#include "ozafilesdk/scene/kozascene.h"

#include <cmath>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KFCurve;

namespace {

/// Reads a file beside comparable work on its numbers, and writes it again.
template <typename Standard>
void ReadAndWrite(const std::string& path, KOzaExporter::EFileFormat format, double sampleCount,
                  const std::string& standardName, Standard standard) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    KTakeFrames frames;
    const auto read = [&] {
        KOzaImporter* importer = manager->CreateKOzaImporter();
        importer->Initialize(path.c_str());
        auto* options =
            static_cast<KStreamOptionsMotion*>(importer->GetImportOptions(KOzaImporter::eParseFile));
        if (!options || !importer->Import(*scene, options))
            std::printf("The file was not read: %s\n", importer->GetLastErrorString());
        if (options)
            frames = *options;
        importer->ReleaseImportOptions(options);
        manager->DestroyKOzaImporter(importer);
    };
    Memory::PrintPeak([&] { Compare("    read into a scene", sampleCount, read, standardName, standard); });

    KOzaNode* reference = scene->GetRootNode()->GetChild(0);
    reference->SetSelected(true, true);
    reference->SetSelected(false, false);
    Measure("    written", sampleCount, [&] {
        KOzaExporter* exporter = manager->CreateKOzaExporter();
        exporter->Initialize(path.c_str());
        exporter->SetFileFormat(format);
        auto* options = static_cast<KStreamOptionsMotion*>(exporter->GetExportOptions());
        static_cast<KTakeFrames&>(*options) = frames;
        if (!exporter->Export(*scene, options))
            std::printf("The file was not written: %s\n", exporter->GetLastErrorString());
        exporter->ReleaseExportOptions(options);
        manager->DestroyKOzaExporter(exporter);
    });
    manager->DestroyKOzaSdkManager();
}

// Markers.

constexpr int kMarkerCount = 200;

/// Real numbers, as cameras record them at 500 frames a second.
void MakeMarkerFile(const std::string& path, int frameCount) {
    KOzaFileVicon file;
    file.Open(path.c_str(), "wb");
    file.PrintHeader(kMarkerCount, KTime(), frameCount, 500.0, -1.0);
    KSdkVector<KString> names;
    for (int i = 0; i < kMarkerCount; ++i)
        names.push_back(KString("Marker") + i);
    file.PrintAnimationHeader(names);
    KSdkVector<KOzaVector4> samples(kMarkerCount);
    for (int frame = 1; frame <= frameCount; ++frame) {
        for (int i = 0; i < kMarkerCount; ++i)
            samples[i] = {i + std::sin(frame * 0.01), 100.0, frame * 0.1, 0.0};
        file.PrintAnimationFrame(samples.data(), kMarkerCount, KTime(), frame);
    }
    file.Close();
}

/// What no import can do without: each number becomes a key.
void FillNewKeys(const KSdkVector<float>& numbers) {
    auto* keys = static_cast<KFCurveKey*>(std::malloc(numbers.size() * sizeof(KFCurveKey)));
    KFCurveKey key;
    key.Set(KTime(), 0.0f, kCurveCubic, kTangeantAuto, 0.0f, 0.0f);
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        key.SetValue(numbers[i]);
        new (keys + i) KFCurveKey(key);
    }
    // Without a look at them, the compiler would write none.
    std::printf("%s", keys[numbers.size() / 2].GetValue() < 0.0f ? "?" : "");
    std::free(keys);
}

void MeasureMarkers(const std::string& path, int frameCount) {
    std::printf("C3D, %d markers, %d frames\n", kMarkerCount, frameCount);
    MakeMarkerFile(path, frameCount);
    const std::size_t sampleCount = std::size_t(kMarkerCount) * frameCount;
    const KSdkVector<float> numbers(4 * sampleCount, 1.0f);
    ReadAndWrite(path, KOzaExporter::eViconC3d, sampleCount, "    the same numbers into new keys",
                 [&] { FillNewKeys(numbers); });
}

} // namespace

/// Reading is to take at most three times as long as its standard, and the keys of the markers take 800 MB in
/// the larger case.
int main() {
    const BenchFolder folder;
    Memory::Begin();
    for (const int frameCount : {15625, 31250})
        MeasureMarkers(folder / "markers.c3d", frameCount);
}
