#include "bench/measure.h"

#include "kbaselib/kbaselib.h"
#include "token/iozaobject.h"

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KOzaObject;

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

/// The properties of many small objects, or of one large one, read in the order of the list and against it.
void MeasureProperties(const std::string& folder, int objectCount, int propertyCount) {
    KObject object;
    KArrayTemplate<KProperty*> properties, reversed;
    for (int i = 0; i < propertyCount; ++i)
        properties.Add(
            object.CreatePropertyFromType(("Property " + std::to_string(i)).c_str(), kPropertyDouble));
    for (int i = propertyCount - 1; i >= 0; --i)
        reversed.Add(properties[i]);

    const std::string path = folder + "/properties.oza";
    IOzaObject* file = KOzaObjectCreate();
    file->ProjectCreate(path.c_str(), true);
    for (int i = 0; i < objectCount; ++i)
        file->FieldWritePropertiesList(properties);
    file->ProjectClose();

    for (const auto* list : {&properties, &reversed}) {
        file->ProjectOpen(path.c_str(), false, true);
        const std::string what = std::to_string(objectCount) + " x " + std::to_string(propertyCount) +
                                 " properties read" + (list == &reversed ? " in reverse" : "");
        Measure(what.c_str(), [&] {
            for (int i = 0; i < objectCount; ++i)
                file->FieldReadPropertiesList(*list, &object);
        });
        file->ProjectClose();
    }
    file->Destroy();
}

} // namespace

int main() {
    std::string folder = std::filesystem::temp_directory_path() / "tokenbenchXXXXXX";
    if (!mkdtemp(folder.data()))
        return EXIT_FAILURE;
    MeasureDoubles(folder);
    for (const int count : {100000, 200000, 400000})
        MeasureBlocks(folder, count);
    KBaseLib_Init();
    MeasureProperties(folder, 10000, 70);
    for (const int count : {50000, 100000, 200000})
        MeasureProperties(folder, 1, count);
    KBaseLib_Terminate();
    std::filesystem::remove_all(folder);
}
