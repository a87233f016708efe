#include "bench/measure.h"

#include "token/koza.h"

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

using namespace ozaplugins_200602;

namespace {

/// One binary field of ten million doubles, beside the bytes of its file written and read as they are.
void MeasureDoubles(const std::string& folder) {
    constexpr unsigned int kCount = 10000000;
    constexpr std::size_t kFileSize = kCount * (1 + sizeof(double));
    const std::string plainPath = folder + "/plain";
    const std::string projectPath = folder + "/doubles.oza";
    std::vector<double> values(kCount);
    for (unsigned int i = 0; i < kCount; ++i)
        values[i] = i * 0.1;
    const std::vector<char> bytes(kFileSize, 'x');

    Compare(
        "ten million doubles written as a field",
        [&] {
            KOza file;
            file.ProjectCreate(projectPath.c_str(), true);
            file.FieldWriteBegin("Values");
            file.FieldWriteDn(values.data(), kCount);
            file.FieldWriteEnd();
            if (!file.ProjectClose())
                std::puts("The file was not written.");
        },
        "the same bytes with fwrite",
        [&] {
            std::FILE* file = std::fopen(plainPath.c_str(), "wb");
            std::fwrite(bytes.data(), 1, kFileSize, file);
            std::fclose(file);
        });

    std::vector<double> readBack;
    Compare(
        "the field read back",
        [&] {
            KOza file;
            file.ProjectOpen(projectPath.c_str(), false, true);
            file.FieldReadBegin("Values");
            readBack.resize(kCount);
            file.FieldReadDn(readBack.data(), kCount);
        },
        "the same bytes with fread",
        [&] {
            std::vector<char> plain(kFileSize);
            std::FILE* file = std::fopen(plainPath.c_str(), "rb");
            if (std::fread(plain.data(), 1, kFileSize, file) != kFileSize)
                std::puts("The plain file is short.");
            std::fclose(file);
        });
    if (readBack != values)
        std::puts("The values differ.");
}

/// Many small blocks, each entered and read.
void MeasureBlocks(const std::string& folder, int count) {
    const std::string path = folder + "/blocks.oza";
    KOza file;
    file.ProjectCreate(path.c_str(), true);
    for (int i = 0; i < count; ++i) {
        file.FieldWriteObjectBegin("Model", ("Model::Node" + std::to_string(i)).c_str(), "Mesh");
        file.FieldWriteI("Version", i);
        file.FieldWriteObjectEnd();
    }
    file.ProjectClose();

    long long sum = 0;
    Measure((std::to_string(count) + " small blocks opened and walked").c_str(), [&] {
        file.ProjectOpen(path.c_str(), false, true);
        while (file.FieldReadBegin("Model")) {
            if (file.FieldReadBlockBegin()) {
                sum += file.FieldReadI("Version", 0);
                file.FieldReadBlockEnd();
            }
            file.FieldReadEnd();
        }
        file.ProjectClose();
    });
    if (sum != static_cast<long long>(count) * (count - 1) / 2)
        std::puts("The blocks differ.");
}

} // namespace

int main() {
    std::string folder = std::filesystem::temp_directory_path() / "tokenbenchXXXXXX";
    if (!mkdtemp(folder.data()))
        return EXIT_FAILURE;
    MeasureDoubles(folder);
    for (const int count : {100000, 200000, 400000})
        MeasureBlocks(folder, count);
    std::filesystem::remove_all(folder);
}
