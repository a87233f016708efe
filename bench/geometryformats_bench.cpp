/*
 * Writes OBJ, DXF and 3DS files of a given size, then times reading each into a scene and writing
 * that scene back. The text formats are written by hand, line by line, and 3DS through a scene and
 * the exporter. For OBJ, reading is set beside ReadNumbers, a bare pass over the same file. Making
 * the file is not part of the time.
 */
#include "bench/files.h"
#include "bench/measure.h"

#include "kbaselib/knumbertext.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometryformats/krecords3ds.h"
#include "ozafilesdk/scene/kozascene.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

using namespace ozaplugins_200602;
using ozaplugins_200602_KBaselib::KNumberText;

namespace {

// Squares in a row of a sheet. The counts are multiples of it, so the rows come out whole.
constexpr int kColumns = 1000;

// Files.

/// Reads all numbers of a text file, which is what no reader can do without.
void ReadNumbers(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::vector<char> block(64 * 1024);
    std::size_t kept = 0;
    double sum = 0;
    // The last block is short, which makes read fail although bytes have come. So the loop goes by
    // gcount, not by the state of the stream.
    while (file.read(block.data() + kept, static_cast<std::streamsize>(block.size() - kept)),
           file.gcount() > 0) {
        const char* next = block.data();
        const char* end = block.data() + kept + file.gcount();
        // The last number may go on in the next block.
        const char* last = end;
        // Goes back to just behind the last blank. If a block ends with "0.5 12" and the next
        // begins with ".75", the "12" is kept and 12.75 is read whole. The OBJ files end with a
        // line break, so nothing is left over at the end.
        while (last > next && last[-1] > ' ')
            --last;
        while (next < last) {
            double number = 0;
            const auto [numberEnd, error] = std::from_chars(next, last, number);
            // Keywords, slashes and blanks are no numbers and are passed one character at a time;
            // "7/7/7" yields three numbers.
            next = error == std::errc() ? numberEnd : next + 1;
            sum += number;
        }
        kept = static_cast<std::size_t>(end - last);
        // The kept bytes may overlap their new place, which memmove allows and memcpy does not.
        std::memmove(block.data(), last, kept);
    }
    // Using the sum keeps the compiler from dropping the loop.
    if (sum == 0)
        std::puts("There are no numbers.");
}

/// A sheet of squares, with a coordinate and a normal for each point.
void WriteObjFile(const std::string& path, int count) {
    std::ofstream file(path);
    const int rows = count / kColumns;
    file << "mtllib sheet.mtl\nusemtl sheet\n";
    // Goes into the folder of the OBJ file under the name that its mtllib line gives.
    std::ofstream(std::filesystem::path(path).replace_filename("sheet.mtl"))
        << "newmtl sheet\nmap_Kd sheet.png\n";
    const auto write = [&](const char* keyword, std::initializer_list<double> numbers) {
        file << keyword;
        for (const double number : numbers)
            file << ' ' << KNumberText::Fixed(number).ToChars();
        file << '\n';
    };
    // A sheet has one more point than squares in both directions: a million squares have 1001 *
    // 1001 points.
    for (int i = 0; i < (kColumns + 1) * (rows + 1); ++i) {
        const double x = i % (kColumns + 1);
        const double y = i / (kColumns + 1);
        write("v", {x, y, std::sin(x + y)});
        write("vt", {x / kColumns, y / rows});
        // The squares of the three parts add up to 1, so the normal has unit length.
        write("vn", {std::cos(x), std::sin(x) * std::cos(y), std::sin(x) * std::sin(y)});
    }
    for (int i = 0; i < count; ++i) {
        // OBJ counts points from 1, and a row has 1001 of them. Square 1000, the first of the
        // second row, starts at 1 * 1001 + 0 + 1 = 1002.
        const int first = i / kColumns * (kColumns + 1) + i % kColumns + 1;
        file << 'f';
        for (const int point : {first, first + 1, first + kColumns + 2, first + kColumns + 1})
            file << ' ' << point << '/' << point << '/' << point;
        file << '\n';
    }
}

void WriteFace(std::ofstream& file, int column, int row) {
    file << "0\n3DFACE\n8\nSheet\n";
    for (int corner = 0; corner < 4; ++corner) {
        // Corners 0 to 3 lie at (0,0), (1,0), (1,1) and (0,1) from the given place, so the outline
        // does not cross itself.
        const int x = column + (corner == 1 || corner == 2);
        const int y = row + corner / 2;
        // DXF numbers the coordinates by corner: 10 to 13 for X, 20 to 23 for Y, 30 to 33 for Z.
        // The ".5" is appended as text, so column 3 becomes 3.5.
        file << 10 + corner << '\n'
             << x << ".5\n"
             << 20 + corner << '\n'
             << y << ".5\n"
             << 30 + corner << "\n0.0\n";
    }
}

void WriteDxfFaces(const std::string& path, int count) {
    std::ofstream file(path);
    file << "0\nSECTION\n2\nENTITIES\n";
    for (int i = 0; i < count; ++i)
        WriteFace(file, i % kColumns, i / kColumns);
    file << "0\nENDSEC\n0\nEOF\n";
}

void WriteDxfInserts(const std::string& path, int count) {
    std::ofstream file(path);
    // The face is stored once, in a block. The inserts below only name it and give it a place.
    file << "0\nSECTION\n2\nBLOCKS\n0\nBLOCK\n2\nTile\n";
    WriteFace(file, 0, 0);
    file << "0\nENDBLK\n0\nENDSEC\n0\nSECTION\n2\nENTITIES\n";
    for (int i = 0; i < count; ++i)
        file << "0\nINSERT\n2\nTile\n10\n" << i % kColumns << "\n20\n" << i / kColumns << '\n';
    file << "0\nENDSEC\n0\nEOF\n";
}

KOzaMesh* MakeSquare(KOzaSdkManager& manager) {
    KOzaMesh* mesh = manager.CreateKOzaMesh();
    mesh->InitControlPoints(4);
    mesh->BeginPolygon(-1, -1, -1);
    for (int corner = 0; corner < 4; ++corner) {
        mesh->GetControlPoints()[corner].Set(corner == 1 || corner == 2, corner / 2, 0, 1);
        mesh->AddPolygon(corner, -1);
    }
    return mesh;
}

/// Moves and turns the node at each frame.
void Animate(KOzaTakeNode& take, int frameCount) {
    for (KFCurve* curve : {take.GetTranslationX(), take.GetTranslationY(), take.GetTranslationZ(),
                           take.GetEulerRotationX(), take.GetEulerRotationY(), take.GetEulerRotationZ()}) {
        curve->KeyModifyBegin();
        // Times rise with the frame, as appending needs. The values go 0, 7, 14 up to 49, then 6
        // at frame 8, so neighbouring keys differ. With no frames the curves stay empty.
        for (int frame = 0; frame < frameCount; ++frame)
            curve->KeyAppendFast(GetFrameTime3ds(frame), 7 * frame % 50);
        curve->KeyModifyEnd();
    }
}

void Write3dsNodes(const std::string& path, int count, int frameCount) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    scene->CreateTake("Walk");
    // The take must be current before the nodes are made, as their keys go into the current take
    // node.
    scene->SetCurrentTake("Walk");
    for (int i = 0; i < count; ++i) {
        KOzaNode* node = manager->CreateKOzaNode("Square");
        node->SetNodeAttribute(MakeSquare(*manager));
        // Squares are one unit wide and start two apart, which leaves gaps between them.
        node->SetDefaultT({2.0 * i, 0, 0, 1});
        scene->GetRootNode()->AddChild(node);
        Animate(*node->GetCurrentTakeNode(), frameCount);
    }
    Save(*scene, path, KOzaExporter::e3ds);
    manager->DestroyKOzaSdkManager();
}

void Write3dsMeshes(const std::string& path, int count) { Write3dsNodes(path, count, 0); }
// Six curves with 300 keys each make 1800 keys a node.
void Write3dsMotion(const std::string& path, int count) { Write3dsNodes(path, count, 300); }

/// Reads a file, and writes the scene again. Numbers are most of an OBJ file, so one pass over them is what
/// reading compares with.
void MeasureFile(const std::string& what, int count, const std::string& path,
                 KOzaExporter::EFileFormat format) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    const auto load = [&] { Load(*scene, path); };
    if (format == KOzaExporter::eObj)
        Compare(what + " read", count, load, "its numbers with std::from_chars", [&] { ReadNumbers(path); });
    else
        Measure(what + " read", count, load);
    // Needs the scene that the reading above has filled, and writes over the file that was read.
    Measure(what + " written", count, [&] { Save(*scene, path, format); });
    manager->DestroyKOzaSdkManager();
}

} // namespace

/// Runs all cases, or the one that is named. Each comes in half and in full size, where
/// an object is to take about the same time.
int main(int argc, char** argv) {
    constexpr struct {
        const char* Name;
        const char* FileName;
        KOzaExporter::EFileFormat Format;
        int Count;
        void (*WriteFile)(const std::string& path, int count);
    } cases[] = {{"OBJ quads", "sheet.obj", KOzaExporter::eObj, 1000000, WriteObjFile},
                 {"DXF faces", "sheet.dxf", KOzaExporter::eDxf, 1000000, WriteDxfFaces},
                 {"DXF inserts", "tiles.dxf", KOzaExporter::eDxf, 100000, WriteDxfInserts},
                 {"3DS meshes", "row.3ds", KOzaExporter::e3ds, 20000, Write3dsMeshes},
                 {"3DS nodes keyed over 300 frames", "walk.3ds", KOzaExporter::e3ds, 1000, Write3dsMotion}};

    const BenchFolder folder;
    for (const auto& [name, fileName, format, fullCount, writeFile] : cases) {
        if (argc > 1 && std::strcmp(argv[1], name) != 0)
            continue;
        for (const int count : {fullCount / 2, fullCount}) {
            // Both sizes use the same path, so the full file replaces the half one.
            const std::string path = folder / fileName;
            writeFile(path, count);
            MeasureFile(std::to_string(count) + " " + name, count, path, format);
        }
    }
}
