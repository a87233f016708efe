/*
 * Times containers and named objects of the base library, the containers beside their standard
 * counterparts. Compare runs the standard work first and then the library's, and Measure divides
 * the time by the count. The naming steps run at three doubling counts, so a time per object that
 * rises shows work growing faster than the count. Those steps build on each other: the members
 * made early are later renamed, merged and destroyed.
 */
#include "bench/measure.h"

#include "kbaselib/kbaselib.h"
#include "kbaselib/ksets.h"
#include "kobject/kentity.h"
#include "kobject/kmerge.h"
#include "kobject/kpropertytable.h"

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

// Neither container is given a size beforehand, so growing is part of the time. So is freeing,
// since both live inside their lambdas.
void MeasureArrays() {
    constexpr int kCount = 1000000;
    Compare(
        "a million Adds to a KArrayTemplate", kCount,
        [] {
            KArrayTemplate<int> array;
            for (int i = 0; i < kCount; ++i)
                array.Add(i);
        },
        "a million push_backs to a std::vector",
        [] {
            std::vector<int> vector;
            for (int i = 0; i < kCount; ++i)
                vector.push_back(i);
        });
}

/// A merge whose replaced objects stay where they are.
struct NoApplyManager : IApplyManager {
    void* IQuery(unsigned long, int) override { return nullptr; }
    void Destroy(bool) override {}
    bool ObjectsReplaced(KObjectList&, int, int) override { return true; }
};

/// Names that all ask for the same: each row is to grow in step with the count.
void MeasureNames(int count) {
    const auto measure = [count](const char* what, auto function) {
        Measure(std::to_string(count) + " " + what, count, function);
    };
    {
        KUniqueNameObjectList list(10, 64);
        std::vector<std::string> names(count);
        // Keeps what AddObject returns, because the next two measurements pass these names back to
        // the list.
        measure("equal names added", [&] {
            for (std::string& name : names)
                name = list.AddObject("Joint", &list);
        });
        measure("names added a second time", [&] {
            for (const std::string& name : names)
                list.AddObject(name.c_str(), &list);
        });
        measure("equal names removed and added in turn", [&] {
            for (const std::string& name : names) {
                list.RemoveObject(name.c_str(), &list);
                list.AddObject("Joint", &list);
            }
        });
    }

    // Declared before the vectors of objects, so it is destroyed after them and outlives its
    // members.
    auto entity = std::make_unique<KEntity>();
    std::vector<std::unique_ptr<KObject>> objects(count), users(count);
    measure("members of one name made", [&] {
        for (auto& object : objects)
            object = std::make_unique<KObject>("Joint", entity.get());
    });
    measure("members renamed alike", [&] {
        for (auto& object : objects)
            object->SetObjectName("Bone");
    });

    KMergeInfo info;
    NoApplyManager apply;
    std::vector<std::unique_ptr<KObject>> replaced(count);
    // Untimed setup: replaced[i] goes into the list of old objects and users[i] takes objects[i]
    // as a source, so the merges meet a list of count entries and objects that are in use.
    for (int i = 0; i < count; ++i) {
        replaced[i] = std::make_unique<KObject>("Leg", entity.get());
        info.OldObjects.Add(HdlKObject(replaced[i].get()));
        users[i] = std::make_unique<KObject>();
        users[i]->SetObjectName("User");
        users[i]->ConnectSrc(objects[i].get());
    }
    measure("members merged over as many listed ones", [&] {
        // Or-ing two enumerators yields an int, hence the cast back to the enum.
        const auto passes =
            static_cast<KObject::kMergePasses>(KObject::kMergeDestinations | KObject::kMergeReplace);
        for (int i = 0; i < count; ++i)
            objects[i]->MergeOver(*replaced[i], passes, apply, info);
    });
    measure("members destroyed, first to last", [&] {
        for (auto& object : objects)
            object.reset();
    });
}

void MeasureSets() {
    constexpr int kCount = 50000;
    std::vector<std::string> names;
    for (int i = 0; i < kCount; ++i)
        names.push_back("Name" + std::to_string(i));
    // Fixed seeds give the same orders in each run. The second shuffle, with another seed, keeps
    // the look-ups from following the order of insertion.
    std::shuffle(names.begin(), names.end(), std::mt19937(1));

    KCharPtrSet set;
    std::unordered_map<std::string, std::uintptr_t> map;
    for (int i = 0; i < kCount; ++i) {
        set.Add(names[i].c_str(), i + 1);
        map.emplace(names[i], i + 1);
    }
    std::shuffle(names.begin(), names.end(), std::mt19937(2));
    // The map's look-ups run first and subtract, then the set's add. Unsigned arithmetic wraps, so
    // taking 1 from 0 and adding 1 gives 0 again, and equal results cancel out. Using the results
    // also keeps the look-ups from being optimized away.
    std::uintptr_t sum = 0;
    Compare(
        "50,000 look-ups in a KCharPtrSet of 50,000 names", kCount,
        [&] {
            for (const std::string& name : names)
                sum += set.Get(name.c_str());
        },
        "the same in a std::unordered_map",
        [&] {
            for (const std::string& name : names)
                sum -= map.find(name.c_str())->second;
        });
    if (sum != 0)
        std::puts("The look-ups disagree.");
}

} // namespace

int main() {
    KBaseLib_Init();
    MeasureArrays();
    for (const int count : {50000, 100000, 200000})
        MeasureNames(count);
    MeasureSets();
    KBaseLib_Terminate();
}
