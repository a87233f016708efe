/*
 * Times the reading and writing of files at the level of fields, blocks and property lists. One
 * test handles a single huge field, one many small blocks, and one property lists that are either
 * short and many or long and single. Each test writes its own file to the shared path before it
 * reads, so their order doesn't matter to the data. The first two also check what they read.
 */
#include "bench/files.h"
#include "bench/measure.h"

#include "kbaselib/kbaselib.h"
#include "token/iozaobject.h"

#include <string>
#include <vector>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KOzaObject;

namespace {

/// One large binary field.
void MeasureDoubles(const std::string& path) {
    // The work is counted in thousands of doubles: 10,000 of them make 10,000,000 values, or 80 MB
    // in memory.
    constexpr unsigned int kThousands = 10000;
    constexpr unsigned int kCount = 1000 * kThousands;
    // Both arrays get their full size here, so neither allocation is part of the times.
    std::vector<double> values(kCount), readBack(kCount);
    for (unsigned int i = 0; i < kCount; ++i)
        values[i] = i * 0.1;

    Measure("10,000 times a thousand doubles written as one field", kThousands, [&] {
        // The file object lives inside the timed function, so its destruction counts as well, and
        // it is gone before the reading below opens the path.
        KOza file;
        file.ProjectCreate(path.c_str(), true);
        file.FieldWriteBegin("Values");
        file.FieldWriteDn(values.data(), kCount);
        file.FieldWriteEnd();
        if (!file.ProjectClose())
            std::puts("The file was not written.");
    });
    Measure("the field read back", kThousands, [&] {
        KOza file;
        file.ProjectOpen(path.c_str(), false, true);
        file.FieldReadBegin("Values");
        file.FieldReadDn(readBack.data(), kCount);
    });
    if (readBack != values)
        std::puts("The values differ.");
}

/// Many small blocks, each entered and read.
void MeasureBlocks(const std::string& path, int count) {
    KOza file;
    file.ProjectCreate(path.c_str(), true);
    for (int i = 0; i < count; ++i) {
        file.FieldWriteObjectBegin("Model", ("Model::Node" + std::to_string(i)).c_str(), "Mesh");
        file.FieldWriteI("Version", i);
        file.FieldWriteObjectEnd();
    }
    // The same object reads the file afterwards, so writing has to be finished and closed first.
    file.ProjectClose();

    // 400,000 blocks add up to 79,999,800,000, which 32 bits can't hold. The expected sum below is
    // widened before it is multiplied for the same reason.
    long long sum = 0;
    Measure(std::to_string(count) + " small blocks opened and walked", count, [&] {
        file.ProjectOpen(path.c_str(), false, true);
        // Each round goes on to the next Model field, until none is left. FieldReadEnd has to
        // follow every successful begin, even where the field has no block to enter.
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
void MeasureProperties(const std::string& path, int objectCount, int propertyCount) {
    KObject object;
    KArrayTemplate<KProperty*> properties, reversed;
    for (int i = 0; i < propertyCount; ++i)
        properties.Add(
            object.CreatePropertyFromType(("Property " + std::to_string(i)).c_str(), kPropertyDouble));
    // Holds the same property pointers and not copies, so both passes read into the same object.
    for (int i = propertyCount - 1; i >= 0; --i)
        reversed.Add(properties[i]);

    IOzaObject* file = KOzaObjectCreate();
    file->ProjectCreate(path.c_str(), true);
    for (int i = 0; i < objectCount; ++i)
        file->FieldWritePropertiesList(properties);
    file->ProjectClose();

    // The file has the properties in the order of the first list. The reversed list asks for the
    // last one first, so a reader that only searches onwards from its last find gets no help from
    // the order.
    for (const auto* list : {&properties, &reversed}) {
        file->ProjectOpen(path.c_str(), false, true);
        const std::string what = std::to_string(objectCount) + " x " + std::to_string(propertyCount) +
                                 " properties read" + (list == &reversed ? " in reverse" : "");
        // Counts single properties, 700,000 for 10,000 lists of 70, which keeps the runs of
        // different shape comparable.
        Measure(what, double(objectCount) * propertyCount, [&] {
            for (int i = 0; i < objectCount; ++i)
                file->FieldReadPropertiesList(*list, &object);
        });
        file->ProjectClose();
    }
    file->Destroy();
}

} // namespace

int main() {
    const BenchFolder folder;
    const std::string path = folder / "file.oza";
    MeasureDoubles(path);
    for (const int count : {100000, 200000, 400000})
        MeasureBlocks(path, count);
    // Needed before the first KObject is made, which happens in MeasureProperties. Its object is
    // local, so it is destroyed before KBaseLib_Terminate.
    KBaseLib_Init();
    MeasureProperties(path, 10000, 70);
    // Puts all properties into one list and doubles its length, so a search whose cost grows with
    // the list shows here and hardly in the run with 70.
    for (const int count : {50000, 100000, 200000})
        MeasureProperties(path, 1, count);
    KBaseLib_Terminate();
}
