/*
 * Times the import and export of motion files, with markers as C3D and figures as BVH. Each case
 * writes a file of its own with made-up movement, then reads it into a scene beside simpler work
 * on as many numbers, and finally writes the scene back to the same path. Times are given per
 * sample, meaning one marker or joint in one frame, and the memory peak covers the reading. The
 * frame counts double from one run to the next.
 */
#include "bench/files.h"
#include "bench/measure.h"
#include "bench/memory.h"

#include "kfcurve/kfcurvekey.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/motion/kozafilebiovision.h"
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
    // Carries the take's frames from the import options to the export options, since the former
    // are released when reading ends.
    KTakeFrames frames;
    const auto read = [&] {
        KOzaImporter* importer = manager->CreateKOzaImporter();
        importer->Initialize(path.c_str());
        auto* options =
            static_cast<KStreamOptionsMotion*>(importer->GetImportOptions(KOzaImporter::eParseFile));
        if (!options || !importer->Import(*scene, options))
            std::printf("The file was not read: %s\n", importer->GetLastErrorString());
        // Copies only the KTakeFrames part of the options, and does so before they are released.
        if (options)
            frames = *options;
        importer->ReleaseImportOptions(options);
        manager->DestroyKOzaImporter(importer);
    };
    // Compare runs the standard before the import, so the peak is the higher one of the two.
    Memory::PrintPeak([&] { Compare("    read into a scene", sampleCount, read, standardName, standard); });

    KOzaNode* reference = scene->GetRootNode()->GetChild(0);
    reference->SetSelected(true, true);
    reference->SetSelected(false, false);
    Measure("    written", sampleCount, [&] {
        KOzaExporter* exporter = manager->CreateKOzaExporter();
        exporter->Initialize(path.c_str());
        exporter->SetFileFormat(format);
        auto* options = static_cast<KStreamOptionsMotion*>(exporter->GetExportOptions());
        // The cast to the base assigns just the frames and leaves the other export options as they
        // came.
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
    // The calls follow the layout of the file: header, marker names, frames, close. Frames are
    // numbered from 1 here.
    KOzaFileVicon file;
    file.Open(path.c_str(), "wb");
    file.PrintHeader(kMarkerCount, KTime(), frameCount, 500.0, -1.0);
    KSdkVector<KString> names;
    for (int i = 0; i < kMarkerCount; ++i)
        names.push_back(KString("Marker") + i);
    file.PrintAnimationHeader(names);
    // One buffer for all frames, overwritten each time. Marker 3 in frame 100 lies at x = 3 +
    // sin(1), about 3.84, and z = 10.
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
    // Raw memory, in which each key is then built by copying a prepared one whose value alone
    // changes. It comes straight from the C library and not from the SDK's hooks, so Memory does
    // not count it.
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
    // Four numbers for each sample, as many as a KOzaVector4 holds: 200 markers in 15,625 frames
    // make 3,125,000 samples and 12,500,000 numbers. The vector must not be empty, because
    // FillNewKeys looks at its middle element.
    const KSdkVector<float> numbers(4 * sampleCount, 1.0f);
    ReadAndWrite(path, KOzaExporter::eViconC3d, sampleCount, "    the same numbers into new keys",
                 [&] { FillNewKeys(numbers); });
}

// Figures.

constexpr int kJointCount = 20;

/// A chain of joints, each with a bone 10 long, at 30 frames a second.
void MakeFigureFile(const std::string& path, int frameCount) {
    KOzaFileBiovision file;
    file.Open(path.c_str(), "w");
    // Joints are nested, each inside the one before. All are opened first, the end site closes the
    // chain, and then they are ended from the innermost outwards.
    for (int i = 0; i < kJointCount; ++i)
        file.PrintJointBegin(KString("Joint") + i, i == 0, {0, 10, 0, 0}, i, true);
    file.PrintJointEndSite({0, 10, 0, 0}, kJointCount);
    for (int i = kJointCount - 1; i >= 0; --i)
        file.PrintJointEnd(i);
    file.PrintMotionHeader(frameCount, 1.0 / 30);
    for (int frame = 0; frame < frameCount; ++frame) {
        // Motion must come in the order in which the joints were opened. The first argument marks
        // the root; the place is passed for the others too.
        for (int i = 0; i < kJointCount; ++i) {
            const double angles[] = {40 * std::sin(frame * 0.01 + i), 20 * std::cos(frame * 0.02), 12.3456};
            const double place[] = {frame * 0.1, 95.0, 0.0};
            file.PrintMotion(i == 0, place, angles, true);
        }
        file.PrintMotionFrameEnd();
    }
    file.Close();
}

void ReadNumbers(const std::string& path) {
    ozaplugins_200602_KBaselib::KTextFile file("numbers", " \t\r\n", "", true, false);
    file.Open(path.c_str(), "r");
    double sum = 0.0;
    // The inner loop takes numbers until GetDouble fails, and the outer one then goes on to the
    // next line. The first line is read before NextLine is asked for, hence the do loop.
    do {
        for (double number; file.GetDouble(number, 1.0);)
            sum += number;
    } while (file.NextLine());
    // Using the sum keeps the compiler from dropping the reading.
    std::printf("%s", sum == 0.0 ? "?" : "");
}

/// With the default filters: the rotations are unrolled, and constant keys go.
void MeasureFigures(const std::string& path, int frameCount) {
    std::printf("BVH, %d joints, %d frames\n", kJointCount, frameCount);
    MakeFigureFile(path, frameCount);
    ReadAndWrite(path, KOzaExporter::eBiovisionBvh, double(kJointCount) * frameCount, "    its numbers alone",
                 [&] { ReadNumbers(path); });
}

} // namespace

/// Reading markers is to take at most three times as long as its standard, and reading figures ten times. The
/// keys of the markers take 800 MB in the larger case.
int main() {
    const BenchFolder folder;
    // Has to come before the first manager is created, so that the blocks freed with it were also
    // counted when they were taken.
    Memory::Begin();
    for (const int frameCount : {15625, 31250})
        MeasureMarkers(folder / "markers.c3d", frameCount);
    // At 30 frames a second these are 30 minutes and one hour of movement.
    for (const int frameCount : {54000, 108000})
        MeasureFigures(folder / "figure.bvh", frameCount);
}
