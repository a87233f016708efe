/*
 * Stores objects as named blocks, reads them back and resolves references between them by name.
 * Writing asks an object for its storable interface and lets it fill the block opened for it.
 * Reading goes the other way: it takes the name from the field, opens the block, creates an object
 * of the stored type, lets it retrieve itself, and then registers it. References are stored as
 * plain names and looked up among the objects registered so far, so an object has to be read
 * before what refers to it.
 */
#include "token/iozaobject.h"

#include "kobject/kentity.h"
#include "kobject/kobjectcreator.h"
#include "token/ktemporaryfilemanager.h"

#include <cstring>
#include <utility>

namespace ozaplugins_200602_KOzaObject {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr const char* kDefaultType = "Default";

IOzaStorable* GetStorable(IKObject* object) {
    return static_cast<IOzaStorable*>(IQUERYFNC(object, kInterfaceOzaStorable));
}

KObject* GetKObject(IKObject* object) { return static_cast<KObject*>(IQUERYFNC(object, kInterfaceKObject)); }

// The address behind kInterfaceObject serves as identity, because pointers to different bases of
// one object may differ.
std::uintptr_t GetIdentity(IKObject* object) {
    return reinterpret_cast<std::uintptr_t>(IQUERYFNC(object, kInterfaceObject));
}

KString GetReferenceName(IKObject* object, IOzaStorable& storable) {
    KObject* named = GetKObject(object);
    return named ? named->GetObjectReferenceName() : KString(storable.GetName());
}

/// "Model::Cube&001&" without the "&001&"; any other name unchanged.
KString RemoveDuplicateMark(const char* name) {
    constexpr int kMarkLength = 5;
    const KString text(name);
    // "Model::Cube&001&" has 16 characters, so rest is 11 and the '&' are expected at 11 and 15.
    // What stands between them is not checked. A name shorter than the mark gives a negative rest
    // and stays whole.
    const int rest = text.GetLen() - kMarkLength;
    const bool isMarked =
        rest >= 0 && text.Find("::") >= 0 && name[rest] == '&' && name[rest + kMarkLength - 1] == '&';
    return isMarked ? text.Left(rest) : text;
}

/// The name without the suffix, however often it stands at the end.
KString RemoveSuffix(const char* name, const char* suffix) {
    // With the suffix "_x", "Cube_x_x" shrinks from 8 to 6 to 4 characters and leaves "Cube". An
    // empty suffix would match forever, hence the test of length.
    const int length = static_cast<int>(std::strlen(suffix));
    int rest = static_cast<int>(std::strlen(name));
    while (length > 0 && rest >= length && std::strncmp(name + rest - length, suffix, length) == 0)
        rest -= length;
    return KString(name, rest);
}

} // namespace

IOzaObject* KOzaObjectCreate() { return new IOzaObject; }

IOzaObject::IOzaObject() : mNames(new Names) { mPersistedNames.SetCaseSensitive(true); }

// Each case converts to the exact interface before the pointer becomes void*: with several bases
// the addresses can differ, and the caller casts back unchecked.
void* IOzaObject::IQuery(unsigned long interfaceId, int) {
    switch (interfaceId) {
    case kInterfaceObject:
        return static_cast<IKObject*>(static_cast<ICallback*>(this));
    case kInterfaceOzaObject:
        return this;
    case kInterfaceQvObjectHolder:
        return static_cast<IQvObjectHolder*>(this);
    default:
        return nullptr;
    }
}

void IOzaObject::Destroy(bool) { delete this; }

void IOzaObject::SetSkipEmbedWarningMessage(kOzaEmbedType kind, bool skip) {
    // The kind is a plain int underneath, so values outside the array are ignored here and
    // answered with false by the getter.
    if (kind >= 0 && kind < kOzaEmbedTypeCount)
        mSkipEmbedWarnings[kind] = skip;
}

bool IOzaObject::GetSkipEmbedWarningMessage(kOzaEmbedType kind) const {
    return kind >= 0 && kind < kOzaEmbedTypeCount && mSkipEmbedWarnings[kind];
}

// Registered names.

void IOzaObject::ObjectRegister(const char* name, IKObject* object) {
    if (!mNames)
        return;
    KObject* named = GetKObject(object);
    mNames->Whole.Add(name, object, named);
    if (!std::strstr(name, "::"))
        return;

    // "Model::Cube&001&" is entered whole and, among the unmarked names, as "Model::Cube". A name
    // without a mark comes back unchanged and needs no second entry.
    const KString unmarked = RemoveDuplicateMark(name);
    if (unmarked != name)
        mNames->Unmarked.Add(unmarked, object, named);
    const KString label = named ? named->GetObjectLabelName(true) : KString();
    // The label must be shorter than the name and still free, so it does not displace an object
    // already known under it.
    if (!label.IsEmpty() && label.GetLen() < static_cast<int>(std::strlen(name)) &&
        !mNames->Whole.Find(label))
        mNames->Whole.Add(label, object, named);
}

void IOzaObject::ObjectNameUnregister(const char* name) {
    // Only one map is touched, the whole names first; other names of the same object stay
    // registered.
    if (mNames)
        (mNames->Whole.Find(name) ? mNames->Whole : mNames->Unmarked).Remove(name);
}

void IOzaObject::ObjectUnregister(IKObject* object) {
    if (mNames) {
        // Counts down, so that removing an entry does not shift those still to be visited.
        for (NameMap* names : {&mNames->Whole, &mNames->Unmarked})
            for (int i = names->GetCount() - 1; i >= 0; --i)
                if (names->GetAt(i) == object)
                    names->RemoveAt(i);
    }
    if (KObject* listed = GetKObject(object))
        mCleanupObjects.RemoveIt(HdlKObject(listed));
}

IKObject* IOzaObject::ObjectFetch(const char* name) const {
    if (!mNames)
        return nullptr;
    if (IKObject* object = mNames->Whole.Find(name))
        return object;
    // With only "Model::Cube&001&" registered, a search for "Model::Cube&002&" fails as a whole
    // name and as "Model::Cube", then succeeds among the unmarked names. An object really called
    // "Model::Cube" is preferred.
    const KString unmarked = RemoveDuplicateMark(name);
    IKObject* object = mNames->Whole.Find(unmarked);
    return object ? object : mNames->Unmarked.Find(unmarked);
}

IOzaObject::NameScope::NameScope(IOzaObject& file)
    : mFile(file), mOuterNames(std::exchange(file.mNames, std::unique_ptr<Names>(new Names))) {}

// Drops the names of the inner read and puts the outer ones back, so nested scopes must end in
// reverse order.
IOzaObject::NameScope::~NameScope() { mFile.mNames = std::move(mOuterNames); }

// Writing objects.

bool IOzaObject::FieldWriteObject(IKObject* object) {
    IOzaStorable* storable = GetStorable(object);
    if (!storable)
        return false;
    // The block closes when this goes out of scope, after Store, whatever Store answers.
    const WriteBlock block(*this, storable->GetClassName(), GetReferenceName(object, *storable),
                           storable->GetTypeName());
    return storable->Store(this, IOzaStorable::kModeWrite);
}

bool IOzaObject::FieldWriteObjectBegin(IKObject* object) {
    IOzaStorable* storable = GetStorable(object);
    if (!storable)
        return false;
    FieldWriteObjectBegin(storable->GetClassName(), GetReferenceName(object, *storable),
                          storable->GetTypeName());
    return true;
}

void IOzaObject::FieldWriteObjectReference(const char* fieldName, IKObject* object) {
    // Tested before the field is opened, so that an object that is not storable leaves no empty
    // field behind.
    if (!GetStorable(object))
        return;
    const WriteField field(*this, fieldName);
    FieldWriteObjectReference(object);
}

void IOzaObject::FieldWriteObjectReference(IKObject* object) {
    if (IOzaStorable* storable = GetStorable(object))
        FieldWriteC(GetReferenceName(object, *storable));
}

// Reading objects.

IKObject* IOzaObject::CreateObject(const char* name, const char* type, const char* objectName) {
    return Object_Create(KString("OzaStorable/") + name, type, nullptr, objectName, nullptr);
}

bool IOzaObject::RetrieveObject(IKObject* object, int mode) {
    IOzaStorable* storable = GetStorable(object);
    return storable && storable->Retrieve(this, mode);
}

/// The object may have entered itself in the file's lists before it refused its block.
void IOzaObject::DestroyObject(IKObject* object) {
    if (!object)
        return;
    // Has to come before Destroy, since it still queries the object for its interfaces.
    ObjectUnregister(object);
    object->Destroy();
}

bool IOzaObject::FieldReadBeginObject(IKObject* object, const char* name, int mode) {
    if (!FieldReadBegin(name) || !FieldReadBlockBegin())
        return false;
    // True is returned for an open block even if the object refuses it, so the caller has to leave
    // the block either way. Only a successful read is marked.
    if (RetrieveObject(object, mode))
        MarkObjectAsPersisted(GetStorable(object)->GetName(), object);
    return true;
}

IKObject* IOzaObject::FieldReadBeginObject(const char* name, int mode, bool* found) {
    return FieldReadBeginObjectAppend("", name, nullptr, 0, mode, found);
}

IKObject* IOzaObject::FieldReadBeginObject(const char* name, char* nameOut, int size, int mode, bool* found) {
    return FieldReadBeginObjectAppend("", name, nameOut, size, mode, found);
}

IKObject* IOzaObject::FieldReadBeginObjectAppend(const char* suffix, const char* name, int mode) {
    return FieldReadBeginObjectAppend(suffix, name, nullptr, 0, mode, nullptr);
}

IKObject* IOzaObject::FieldReadBeginObjectAppend(const char* suffix, const char* name, char* nameOut,
                                                 int size, int mode, bool* found) {
    if (!FieldReadBegin(name))
        return nullptr;
    // The name is a value of the field and is taken before its block is opened. Stripping and
    // appending leaves exactly one suffix: with "_x", both "Cube" and "Cube_x" are registered as
    // "Cube_x".
    const KString objectName = RemoveSuffix(FieldReadC(), suffix);
    const KString registeredName = objectName + suffix;
    if (!FieldReadBlockBegin()) {
        FieldReadEnd();
        return nullptr;
    }

    // The known object is not read again, but its block stays open for the caller. As found is
    // only ever set to true, the caller has to clear it beforehand.
    if (IKObject* known = found ? ObjectFetch(registeredName) : nullptr) {
        *found = true;
        return known;
    }

    const KString type(FieldReadC("Type", kDefaultType));
    IKObject* object = CreateObject(name, type, objectName);
    if (!RetrieveObject(object, mode)) {
        DestroyObject(object);
        // Null must leave nothing open, so the block and its field are closed here.
        FieldReadEndObject();
        return nullptr;
    }

    if (nameOut && size > 0) {
        std::strncpy(nameOut, objectName, size - 1);
        // strncpy writes no terminator when it cuts: with size 5, "Camera" becomes "Came" and this
        // zero.
        nameOut[size - 1] = '\0';
    }
    ObjectRegister(registeredName, object);
    MarkObjectAsPersisted(objectName, object);
    return object;
}

IKObject* IOzaObject::FieldReadBeginObjectWithDuplicate(const char* name, int mode, IKObject** previous) {
    if (!FieldReadBegin(name))
        return nullptr;
    KString objectName(FieldReadC());
    if (!FieldReadBlockBegin()) {
        FieldReadEnd();
        return nullptr;
    }

    // Poses name themselves.
    const KString type(FieldReadC("Type", kDefaultType));
    IKObject* object = CreateObject(name, type, objectName);
    if (IOzaStorable* storable = GetStorable(object); storable && (type == "BindPose" || type == "RestPose"))
        objectName = storable->GetName();

    if (previous) {
        *previous = ObjectFetch(objectName);
        // Frees the name before the new object is registered, as a name entered twice keeps
        // standing for the first object.
        if (*previous)
            ObjectUnregister(*previous);
    }

    if (RetrieveObject(object, mode)) {
        ObjectRegister(objectName, object);
        MarkObjectAsPersisted(objectName, object);
        return object;
    }
    DestroyObject(object);

    // The rest of the scene may hang on a model, so one of unknown type is not dropped.
    object = KString(name).CompareNoCase("Model") == 0 ? CreateObject(name, "Null", objectName) : nullptr;
    // The "Null" model is registered, but nothing is retrieved into it and it is not marked as
    // persisted. Its block stays open for the caller; without a model, block and field are closed.
    if (object)
        ObjectRegister(objectName, object);
    else
        FieldReadEndObject();
    return object;
}

void IOzaObject::FieldReadEndObject() {
    // The block lies within the field, so it is left first.
    FieldReadBlockEnd();
    FieldReadEnd();
}

IKObject* IOzaObject::FieldReadObjectReferenceAppend(const char* fieldName, const char* suffix) {
    const ReadField field(*this, fieldName);
    return field ? FieldReadObjectReferenceAppend(suffix) : nullptr;
}

IKObject* IOzaObject::FieldReadObjectReferenceAppend(const char* suffix) {
    return ObjectFetch(KString(FieldReadC()) + suffix);
}

// Which objects to store, and which are.

void IOzaObject::SpecifyObjectsToPersist(KObjectSet& objects, bool onlyThese) {
    mObjectsToPersist.Clear();
    mPersistOnlySpecified = onlyThese;
    // Without onlyThese the set stays empty, and MustPersist answers true without looking into it.
    for (int i = 0; onlyThese && i < objects.GetSrcCount(); ++i) {
        if (KObject* object = KObject::Cast(objects.GetSrc(i)))
            mObjectsToPersist.Add(GetIdentity(object), GetIdentity(object));
    }
}

bool IOzaObject::MustPersist(IKObject* object) const {
    return !mPersistOnlySpecified || (object && mObjectsToPersist.FindEqual(GetIdentity(object)));
}

void IOzaObject::MarkObjectAsPersisted(const char* name, IKObject* object) {
    // The first object of a name keeps it. Add gives the index, so the first object, at 0, is
    // noted as 1.
    if (!mPersistedNames.FindEqual(name))
        mPersistedNames.Add(name, mPersistedObjects.Add(HdlKObject(GetKObject(object))) + 1);
}

void IOzaObject::AddToCleanupCallback(KObject* object) {
    if (mIsBeforeVersion6)
        mCleanupObjects.Add(HdlKObject(object));
}

void IOzaObject::DoCleanupCallback() {
    // The calls may change the list, or destroy objects that it names.
    const KArrayTemplate<HdlKObject> objects = mCleanupObjects;
    for (const HdlKObject& object : objects)
        RetrieveObject(object.Get(), IOzaStorable::kModeCleanup);
}

bool IOzaObject::FieldReadEmbeddedFile(KString& fileName, KString& relativeName, const char* mediaFolder,
                                       bool* created) {
    bool isCreated = false;
    const bool available = KOza::FieldReadEmbeddedFile(fileName, relativeName, mediaFolder, &isCreated);
    // Only an available file is entered. The flag goes along, so that the manager can tell a file
    // made by this read from one that was there before.
    if (available)
        GetTempFileManager()->AddFile(fileName, isCreated);
    if (created)
        *created = isCreated;
    return available;
}

} // namespace ozaplugins_200602_KOzaObject
