#include "bench/joint.h"
#include "bench/measure.h"

#include "kbaselib/kbaselib.h"
#include "kobject/kentity.h"

#include <algorithm>
#include <malloc.h>
#include <string>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

void MeasureObjects() {
    constexpr int kCount = 20000;
    KEntity entity;
    std::vector<Joint*> joints(kCount);
    const auto getUsedMemory = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    for (const char* round : {"", ", again"}) {
        const std::string what = "20,000 objects with 70 properties each";
        const std::size_t before = getUsedMemory();
        Measure((what + " made" + round).c_str(), [&] {
            for (Joint*& joint : joints)
                joint = new Joint;
        });
        Measure("the same named \"Joint\" and entered in an entity", [&] {
            for (Joint* joint : joints) {
                joint->SetObjectName("Joint");
                entity.ConnectSrc(joint);
            }
        });
        std::printf("%-64s %10zu bytes\n", "the memory that one takes", (getUsedMemory() - before) / kCount);
        entity.Clear();
        Measure((what + " destroyed" + round).c_str(), [&] {
            for (Joint* joint : joints)
                joint->Destroy();
        });
    }
}

/// Connects many objects to one, as its children or as the users of a material, and ends them in both orders.
/// Twice as many are to take twice as long.
void MeasureGraph(int count) {
    const std::string what = std::to_string(count) + " objects ";
    for (const bool areChildren : {true, false}) {
        for (const bool firstToLast : {true, false}) {
            KObject hub;
            std::vector<KObject*> objects(count);
            Measure((what + (areChildren ? "connected below one parent" : "that share a material")).c_str(),
                    [&] {
                        for (KObject*& object : objects) {
                            object = new KObject;
                            if (!hub.IsConnectedSrc(object))
                                areChildren ? hub.ConnectSrc(object) : hub.ConnectDst(object);
                        }
                    });
            if (!firstToLast)
                std::reverse(objects.begin(), objects.end());
            Measure((what + (firstToLast ? "destroyed, first to last" : "destroyed, last to first")).c_str(),
                    [&] {
                        for (KObject* object : objects)
                            object->Destroy();
                    });
        }
    }
}

} // namespace

int main() {
    KBaseLib_Init();
    MeasureObjects();
    for (const int count : {50000, 100000, 200000})
        MeasureGraph(count);
    KBaseLib_Terminate();
}
