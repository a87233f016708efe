/*
 * Keeps the process-wide table that leads from class identifiers to definitions, hands out
 * identifiers and answers lookups by number or name. Classes enter it through
 * KPlug_RegisterClassId, mostly from static initializers. Those made at run time are also linked
 * in a list, by which KPlug_ReleaseSDKClasses finds their slots again.
 */
#include "kobject/kclass.h"

#include "kbaselib/kalloc.h"
#include "kobject/kobject.h"

#include <cstring>

namespace ozaplugins_200602_KBaselib {

namespace {

constexpr int kClassTableSize = 700;
// The table starts with identifiers -1, 1 and 2 taken, and 0 stands for no class.
constexpr int kFirstFreeIdentifier = 3;

int gNoneClassId = K_CLASS_ANY;
constinit KClassDefinition gNoneClass(gNoneClassId, "None", nullptr);

// The class with identifier i stands in slot i + 1. All of this is constant-initialized, since classes
// register before any other code of this file has run.
constinit KClassDefinition* gClassTable[kClassTableSize] = {&gNoneClass, nullptr, &KObject::ClassDefinition,
                                                            &KPlug::ClassDefinition};
constinit int gNextClassId = kFirstFreeIdentifier;
constinit int gNextClassGroupId = kFirstFreeIdentifier;

/// A definition made at run time brings its own identifier variable.
struct RunTimeClass {
    K_SDK_ALLOCATED

    explicit RunTimeClass(const char* name) : Definition(ClassId, name, nullptr, nullptr, true) {}

    // Definition and its filter refer to this variable, so the object must stay at its address.
    int ClassId = K_CLASS_NONE;
    KClassDefinition Definition;
    RunTimeClass* Next = nullptr;
};

constinit RunTimeClass* gRunTimeClasses = nullptr;

// Identifiers run from -1 to 698, which are slots 0 to 699.
bool IsInTable(int classId) { return classId >= -1 && classId < kClassTableSize - 1; }

} // namespace

bool KPlugFilter::Is(const KPlug* plug) const {
    return mClassId == K_CLASS_ANY || (plug && plug->Is(mClassId));
}

bool KPlugFilter::IsEqual(const KPlugFilter* other) const { return other && other->mClassId == mClassId; }

bool KPlugFilter::IsEqual(int classId) const { return classId == mClassId; }

int KPlugFilter::GetFilterClassId() const { return mClassId; }

int KPlug_RegisterClassId(KClassDefinition* definition, int classId) {
    const int identifier = classId == K_CLASS_ANY ? gNextClassId : classId;
    if (!IsInTable(identifier))
        return K_CLASS_NONE;

    // Advances only after the range test, so a full table leaves the counter at 699 and later
    // requests fail too. An explicit identifier doesn't move the counter, and its definition
    // replaces whatever the slot held.
    if (classId == K_CLASS_ANY)
        ++gNextClassId;
    gClassTable[identifier + 1] = definition;
    return identifier;
}

// The name has to outlive the class, since only its pointer is stored.
int KPlug_RegisterSDKClassId(const char* name) {
    auto* runTimeClass = new RunTimeClass(name);
    if (!runTimeClass)
        return K_CLASS_NONE;
    // The definition sees the new identifier at once through its reference. After a failed
    // registration it is K_CLASS_NONE, which the release skips.
    runTimeClass->ClassId = KPlug_RegisterClassId(&runTimeClass->Definition, K_CLASS_ANY);
    runTimeClass->Next = gRunTimeClasses;
    gRunTimeClasses = runTimeClass;
    return runTimeClass->ClassId;
}

// Empties the slots but doesn't turn back gNextClassId, so these identifiers are not handed out
// again.
void KPlug_ReleaseSDKClasses() {
    // A plug that outlives the stop may still hold the filter, so the definition itself stays.
    for (RunTimeClass* runTimeClass = gRunTimeClasses; runTimeClass; runTimeClass = runTimeClass->Next) {
        if (runTimeClass->ClassId != K_CLASS_NONE)
            gClassTable[runTimeClass->ClassId + 1] = nullptr;
    }
}

int KPlug_RegisterClassGroupId(const char*, int groupId) {
    // The first automatic group number is 3; the name is ignored.
    return groupId == -1 ? gNextClassGroupId++ : groupId;
}

// Searches in the order of identifiers, so the lowest one wins among equal names. The name "None"
// yields -1, an unknown one 0.
int KPlug_GetClassId(const char* name) {
    for (const KClassDefinition* definition : gClassTable) {
        if (definition && std::strcmp(definition->GetName(), name) == 0)
            return definition->GetClassId();
    }
    return K_CLASS_NONE;
}

KClassDefinition* KPlug_GetClassDefinition(int classId) {
    return IsInTable(classId) ? gClassTable[classId + 1] : nullptr;
}

KPlugFilter* KPlug_GetFilter(int classId) {
    KClassDefinition* definition = KPlug_GetClassDefinition(classId);
    return definition ? definition->GetFilter() : nullptr;
}

} // namespace ozaplugins_200602_KBaselib
