#include "bench/files.h"
#include "bench/measure.h"
#include "bench/scenes.h"

#include <cstring>
#include <fstream>
#include <libxml/parser.h>
#include <malloc.h>
#include <memory>

using namespace ozaplugins_200602;

namespace {

using Document = std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)>;

Document Parse(const std::string& path) {
    return {xmlReadFile(path.c_str(), nullptr, XML_PARSE_HUGE | XML_PARSE_NOBLANKS | XML_PARSE_COMPACT),
            &xmlFreeDoc};
}

KOzaScene& CreateScene() { return *KOzaSdkManager::CreateKOzaSdkManager()->CreateKOzaScene(); }

/// The most memory that the process has had since it was asked last.
long GetPeakMemory() {
    long kilobytes = 0;
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        std::sscanf(line.c_str(), "VmHWM: %ld", &kilobytes);
    std::ofstream("/proc/self/clear_refs") << 5;
    return kilobytes / 1024;
}

/// The same polygons with all corners in one text, as many programs write them. All have four corners.
void WriteAsPolylist(const std::string& source, const std::string& path) {
    std::ifstream in(source);
    std::ofstream out(path);
    std::string corners, sizes;
    for (std::string line; std::getline(in, line);) {
        const std::size_t start = line.find("<p>");
        if (start != std::string::npos) {
            corners += line.substr(start + 3, line.find("</p>") - start - 3) + ' ';
            sizes += "4 ";
        } else if (const std::size_t name = line.find("polygons"); name != std::string::npos) {
            line.replace(name, 8, "polylist");
            if (line[name - 1] == '/')
                out << "<vcount>" << sizes << "</vcount><p>" << corners << "</p>";
            out << line << '\n';
        } else {
            out << line << '\n';
        }
    }
}

void Destroy(KOzaScene& scene) { scene.GetSdkManager().DestroyKOzaSdkManager(); }

/// Reads a document beside its bare parse, and beside the making of what takes longer to make than to read.
void MeasureReading(const std::string& what, const std::string& path, void (*make)(KOzaScene&, int),
                    int count) {
    // Whoever comes first would grow the heap for all.
    malloc_trim(0);
    double standardTime = Measure("parsed by libxml2", count, [&] { Parse(path); });
    if (make) {
        KOzaScene& scene = CreateScene();
        standardTime += Measure("made by hand", count, [&] { make(scene, count); });
        Destroy(scene);
    }
    malloc_trim(0);
    GetPeakMemory();
    KOzaScene& scene = CreateScene();
    PrintFigure("", Measure(what + " read", count, [&] { Load(scene, path); }) / standardTime, "times");
    PrintFigure("    memory of the process at most", GetPeakMemory(), "MB");
    Destroy(scene);
}

void MeasureWriting(const std::string& what, const std::string& path, void (*make)(KOzaScene&, int),
                    int count) {
    KOzaScene& scene = CreateScene();
    make(scene, count);
    const double time = Measure(what + " written", count, [&] { Save(scene, path, KOzaExporter::eCollada); });
    Destroy(scene);
    const Document document = Parse(path);
    const double standardTime = Measure("the finished tree saved by libxml2", count, [&] {
        xmlSaveFormatFileEnc((path + ".copy").c_str(), document.get(), "utf-8", 1);
    });
    PrintFigure("", time / standardTime, "times");
}

} // namespace

/// Measures one thing in a process of its own, whose memory it tells: "quads", "polylist" or "nodes", with
/// their number. Without arguments, it runs itself for all of them. Twice the scene is to take about twice
/// the time.
int main(int argc, char** argv) {
    if (argc < 3) {
        for (const char* what :
             {"quads 500000", "quads 1000000", "polylist 1000000", "nodes 50000", "nodes 100000"})
            std::system((std::string(argv[0]) + ' ' + what).c_str());
        return EXIT_SUCCESS;
    }
    const BenchFolder folder;
    const std::string path = folder / "scene.dae";
    const std::string what = std::string(argv[2]) + ' ' + argv[1];
    const int count = std::atoi(argv[2]);
    const bool areNodes = std::strcmp(argv[1], "nodes") == 0;
    MeasureWriting(what, path, areNodes ? MakeNodes : MakePolygons, count);
    if (std::strcmp(argv[1], "polylist") == 0) {
        WriteAsPolylist(path, folder / "polylist.dae");
        std::filesystem::rename(folder / "polylist.dae", path);
    }
    MeasureReading(what, path, areNodes ? MakeNodes : nullptr, count);
}
