#include "bench/measure.h"

#include "kbaselib/kbaselib.h"
#include "kbaselib/ksets.h"

#include <algorithm>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

void MeasureArrays() {
    constexpr int kCount = 1000000;
    Compare(
        "a million Adds to a KArrayTemplate",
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

void MeasureSets() {
    constexpr int kCount = 50000;
    std::vector<std::string> names;
    for (int i = 0; i < kCount; ++i)
        names.push_back("Name" + std::to_string(i));
    std::shuffle(names.begin(), names.end(), std::mt19937(1));

    KCharPtrSet set;
    std::unordered_map<std::string, std::uintptr_t> map;
    for (int i = 0; i < kCount; ++i) {
        set.Add(names[i].c_str(), i + 1);
        map.emplace(names[i], i + 1);
    }
    std::shuffle(names.begin(), names.end(), std::mt19937(2));
    std::uintptr_t sum = 0;
    Compare(
        "50,000 look-ups in a KCharPtrSet of 50,000 names",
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
    MeasureSets();
    KBaseLib_Terminate();
}
