/*
 * Times the object system: objects with many properties, connections to one hub, equal names and a
 * merge. MeasureObjects runs at one size, in two rounds; the others run at three doubling counts,
 * where a steady time per object means linear cost. Objects made with new are ended with Destroy
 * inside a timed step, while hubs and entities live on the stack and go at the end of their scope.
 * The library is initialized before the first object and terminated after the last.
 */
#include "bench/joint.h"
#include "bench/measure.h"

#include "kbaselib/kbaselib.h"
#include "kobject/kentity.h"
#include "kobject/kmerge.h"

#include <algorithm>
#include <random>
#include <string>
#include <vector>

using namespace ozaplugins_200602_KBaselib;

namespace {

void MeasureObjects() {
    constexpr int kCount = 20000;
    KEntity entity;
    std::vector<Joint*> joints(kCount);
    // The second round repeats the work after the first has freed its objects, so the two show
    // whether a used heap changes the cost.
    for (const char* round : {"", ", again"}) {
        const std::string what = "20,000 objects with 70 properties each";
        const std::size_t before = GetUsedMemory();
        Measure(what + " made" + round, kCount, [&] {
            for (Joint*& joint : joints)
                joint = new Joint;
        });
        Measure("the same named \"Joint\" and entered in an entity", kCount, [&] {
            for (Joint* joint : joints) {
                joint->SetObjectName("Joint");
                entity.ConnectSrc(joint);
            }
        });
        // Covers the object with its properties, its name and its place in the entity, as both
        // steps above lie between the two readings. The division is in integers, so a fraction of
        // a byte is lost.
        PrintFigure("the memory that one takes", (GetUsedMemory() - before) / kCount, "bytes");
        // Emptied outside the timing, so that the next step measures the destruction of joints
        // that are no longer entered here. The joints themselves are still alive and are destroyed
        // through the vector.
        entity.Clear();
        Measure(what + " destroyed" + round, kCount, [&] {
            for (Joint* joint : joints)
                joint->Destroy();
        });
    }
}

// The values index the array of labels in MeasureGraph, so both must keep the same order.
enum Order { kFirstToLast, kLastToFirst, kShuffled };

/// Connects many objects to one, as its children or as the users of a material, walks over them, and ends
/// them in every order. Twice as many are to take twice as long.
void MeasureGraph(int count) {
    const std::string what = std::to_string(count) + " objects ";
    const char* const orders[] = {"first to last", "last to first", "shuffled"};
    for (const bool areChildren : {true, false}) {
        for (const Order order : {kFirstToLast, kLastToFirst, kShuffled}) {
            // A new hub for each of the six combinations. It is declared before the objects are
            // made and goes only after they have been destroyed, so their connections end while it
            // is alive.
            KObject hub;
            std::vector<KObject*> objects(count);
            Measure(what + (areChildren ? "connected below one parent" : "that share a material"), count,
                    [&] {
                        // The check for an existing connection is made in both cases and is part
                        // of the time. Here it finds none, as the object has just been made.
                        for (KObject*& object : objects) {
                            object = new KObject;
                            if (!hub.IsConnectedSrc(object))
                                areChildren ? hub.ConnectSrc(object) : hub.ConnectDst(object);
                        }
                    });
            if (areChildren) {
                int walked = 0;
                Measure(what + "walked", count, [&] {
                    // The count is asked for anew at each step, so the walk times both counting
                    // and access by index, with a filter on the class. Each child without sources
                    // of its own adds 1.
                    for (int i = 0; i < hub.GetSrcCount(KObject::ClassId); ++i)
                        walked += hub.GetSrc(i, KObject::ClassId)->GetSrcCount() == 0;
                });
            }
            if (order == kLastToFirst)
                std::reverse(objects.begin(), objects.end());
            else if (order == kShuffled)
                std::shuffle(objects.begin(), objects.end(), std::minstd_rand(1));
            // The vector has been put into the wanted order before, outside the timing.
            Measure(what + "destroyed, " + orders[order], count, [&] {
                for (KObject* object : objects)
                    object->Destroy();
            });
        }
    }
}

/// Members of one entity that all want one name, and change it; then a pair connected as often, cut from the
/// front, and as many properties of one name on one object.
void MeasureNames(int count) {
    const std::string what = std::to_string(count) + " ";
    KEntity entity;
    std::vector<KObject*> objects(count);
    Measure(what + "members made, all of one name", count, [&] {
        for (KObject*& object : objects) {
            object = new KObject;
            object->SetObjectName("Joint");
            entity.ConnectSrc(object);
        }
    });
    Measure(what + "members renamed alike", count, [&] {
        for (KObject* object : objects)
            object->SetObjectName("Bone");
    });
    Measure(what + "members destroyed", count, [&] {
        for (KObject* object : objects)
            object->Destroy();
    });

    // Connects the same two objects count times, then removes the connection at index 0 until none
    // is left. The loop ends only because each cut lowers the source count.
    KObject object, other;
    for (int i = 0; i < count; ++i)
        object.ConnectSrc(&other);
    Measure(what + "connections of one pair cut", count, [&] {
        while (object.GetSrcCount() > 0)
            object.DisconnectSrcAt(0);
    });
    // Works on the object whose connections have just been cut. The renaming below then goes
    // through its first count properties by index.
    Measure(what + "properties of one name made", count, [&] {
        for (int i = 0; i < count; ++i)
            object.CreatePropertyFromType("Size", kPropertyInt);
    });
    Measure(what + "properties renamed alike", count, [&] {
        for (int i = 0; i < count; ++i)
            object.GetProperty(i)->SetPropertyName("Length", true);
    });
}

// The least that MergeOver can be given as a manager: it offers no interface, does nothing on
// Destroy and answers true when told of replaced objects.
struct Apply : IApplyManager {
    void* IQuery(unsigned long, int) override { return nullptr; }
    void Destroy(bool) override {}
    bool ObjectsReplaced(KObjectList&, int, int) override { return true; }
};

void MeasureMerge(int count) {
    KObject fresh, old;
    // Gets its full size at once and is never resized, since the connections made below refer to
    // the addresses of its elements. Being declared last of the three, it is also destroyed before
    // the two parents.
    std::vector<KObject> children(count);
    for (KObject& child : children)
        fresh.ConnectSrc(&child);
    Apply apply;
    KMergeInfo info;
    // One single call, yet divided by the number of children, so the figure is the time for each
    // child.
    Measure("an object with " + std::to_string(count) + " children merged", count,
            [&] { fresh.MergeOver(old, KObject::kMergeSources, apply, info); });
}

} // namespace

int main() {
    KBaseLib_Init();
    MeasureObjects();
    for (const int count : {50000, 100000, 200000}) {
        MeasureGraph(count);
        MeasureNames(count);
        MeasureMerge(count);
    }
    KBaseLib_Terminate();
}
