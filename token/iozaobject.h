#pragma once

#include "kobject/kobject.h"
#include "kobject/kqvobject.h"
#include "kobject/kweaknamemap.h"
#include "token/koza.h"

#include <memory>

namespace ozaplugins_200602_KBaselib {
class KObjectSet;
}

namespace ozaplugins_200602_KOzaObject {

class IOzaObject;

/// What an object has to answer, under kInterfaceOzaStorable, to be stored as a block of its own.
///
/// To be read back, its class is registered (Object_Register) in the group "OzaStorable/" with the class
/// name, under its type name, or under "Default" when it has none.
class IOzaStorable : public IKObject {
public:
    virtual const char* GetName() = 0;
    /// The name of the block's field, "Model" for example.
    virtual const char* GetClassName() = 0;
    /// The kind within the class; may be null.
    virtual const char* GetTypeName() = 0;

    /// Writes into, or reads from, the block that is open. The mode tells what the caller is doing.
    virtual bool Store(IOzaObject* file, int mode) = 0;
    virtual bool Retrieve(IOzaObject* file, int mode) = 0;

    static constexpr int kModeWrite = 3;
    static constexpr int kModeCleanup = 8;

protected:
    ~IOzaStorable() = default;
};

/// The kinds of embedded media whose warnings can be skipped, numbered by those who warn.
enum kOzaEmbedType : int {};
inline constexpr int kOzaEmbedTypeCount = 4;

/// The token file of a scene: it stores objects, references between them, and their property lists.
///
/// A reader registers each object under its name as it is read, so that later references find it. Names have
/// the form "Model::Cube"; a duplicate mark at their end, as in "Model::Cube&001&", counts only where an
/// object has the whole name. The file owns none of these objects.
///
/// \code
///     const KOza::WriteBlock block(*file, "Material");      const KOza::ReadBlock block(*file, "Material");
///     file->FieldWritePropertiesObject(material);           file->FieldReadPropertiesObject(material);
/// \endcode
class IOzaObject : public ICallback,
                   public ozaplugins_200602::KOza,
                   public ozaplugins_200602_KBaselib::IQvObjectHolder {
    struct Names;

public:
    IOzaObject();

    void* IQuery(unsigned long interfaceId, int request = 0) override;
    void Destroy(bool force = false) override;
    ozaplugins_200602_KBaselib::KQvObjectHolder* GetQvHolder() override { return &mHolder; }

    // What is known about the file, for those who read and write its parts.

    /// Chooses the layout of files before version 6.
    void SetIsBeforeVersion6(bool before) { mIsBeforeVersion6 = before; }
    bool IsBeforeVersion6() const { return mIsBeforeVersion6; }
    void SetConvertImageToTiff(bool convert) { mConvertImageToTiff = convert; }
    bool GetConvertImageToTiff() const { return mConvertImageToTiff; }
    void SetIsSaveAs(bool saveAs) { mIsSaveAs = saveAs; }
    bool GetIsSaveAs() const { return mIsSaveAs; }
    void SetSkipEmbedWarningMessage(kOzaEmbedType kind, bool skip);
    bool GetSkipEmbedWarningMessage(kOzaEmbedType kind) const;

    // Registered names. One that is registered twice stands for the first object until that is unregistered
    // or gone.

    /// A name of the form "Model::Cube" makes the object known under its label, "Cube", too.
    void ObjectRegister(const char* name, IKObject* object);
    /// Takes the name exactly as it was registered.
    void ObjectNameUnregister(const char* name);
    /// Forgets the object under all its names.
    void ObjectUnregister(IKObject* object);
    /// Null for an unknown name.
    IKObject* ObjectFetch(const char* name) const;

    /// While it lives, the file has names of its own, none at first: for a read within another one. The file
    /// must outlive it.
    class NameScope {
    public:
        explicit NameScope(IOzaObject& file);
        ~NameScope();
        NameScope(const NameScope&) = delete;
        NameScope& operator=(const NameScope&) = delete;

    private:
        IOzaObject& mFile;
        std::unique_ptr<Names> mOuterNames;
    };

    // Property lists, each a block within the block that is open. They answer true, whatever was there.

    bool FieldWritePropertiesObject(KObject* object);
    bool FieldWritePropertiesList(const KArrayTemplate<KProperty*>& properties);
    bool FieldReadPropertiesObject(KObject* object);

    /// Sets the properties of the list, each in its own type; a value that does not convert is skipped. What
    /// the list lacks becomes a new property of the owner, if there is one.
    bool FieldReadPropertiesList(const KArrayTemplate<KProperty*>& properties, KObject* owner);

    /// One property as files before version 6 store it: a field of its name. False when there is no value.
    bool FieldWriteProperty(KProperty* property);
    bool FieldReadProperty(KProperty* property);

    // Writing objects. These do nothing and answer false for an object that is not storable.

    using KOza::FieldWriteObjectBegin;
    bool FieldWriteObject(IKObject* object);
    /// Leaves the block open; FieldWriteObjectEnd closes it.
    bool FieldWriteObjectBegin(IKObject* object);
    void FieldWriteObjectReference(const char* fieldName, IKObject* object);
    void FieldWriteObjectReference(IKObject* object);

    // Reading objects. When they succeed, the object's block is open and FieldReadEndObject leaves it.

    /// Reads the next block of that name into an object that exists. A field without a block stays the
    /// current one.
    bool FieldReadBeginObject(IKObject* object, const char* name, int mode);

    /// Makes and registers a new object, which is the caller's. With found, an object that is registered
    /// already is returned instead, and found set to true. nameOut receives the object's name, cut to the
    /// size.
    IKObject* FieldReadBeginObject(const char* name, int mode, bool* found = nullptr);
    IKObject* FieldReadBeginObject(const char* name, char* nameOut, int size, int mode, bool* found);

    /// The same, but the object is registered under its name with the suffix, which the stored name may carry
    /// already.
    IKObject* FieldReadBeginObjectAppend(const char* suffix, const char* name, int mode);
    IKObject* FieldReadBeginObjectAppend(const char* suffix, const char* name, char* nameOut, int size,
                                         int mode, bool* found);

    /// Makes a new object that takes the place of one with the same name. That one is unregistered and handed
    /// out. A model of unknown type becomes one of type "Null".
    IKObject* FieldReadBeginObjectWithDuplicate(const char* name, int mode, IKObject** previous);
    void FieldReadEndObject();

    /// The object that a field, or the next value of the current one, refers to; null for an unknown name.
    IKObject* FieldReadObjectReference(const char* fieldName) {
        return FieldReadObjectReferenceAppend(fieldName, "");
    }
    IKObject* FieldReadObjectReference() { return FieldReadObjectReferenceAppend(""); }
    IKObject* FieldReadObjectReferenceAppend(const char* fieldName, const char* suffix);
    IKObject* FieldReadObjectReferenceAppend(const char* suffix);

    // Which objects to store, and which are.

    /// Chooses the members of a set, or everything.
    void SpecifyObjectsToPersist(ozaplugins_200602_KBaselib::KObjectSet& objects, bool onlyThese);
    bool MustPersist(IKObject* object) const;
    void MarkObjectAsPersisted(const char* name, IKObject* object);

    // Objects read from a file before version 6 may ask for a last call (mode kModeCleanup), when all is
    // read.

    void AddToCleanupCallback(KObject* object);
    void DoCleanupCallback();

    /// As in KOza; the file on disk is entered in the list of temporary files.
    bool FieldReadEmbeddedFile(KString& fileName, KString& relativeName, const char* mediaFolder = "",
                               bool* created = nullptr) override;

protected:
    ~IOzaObject() override = default;

private:
    using HdlKObject = ozaplugins_200602_KBaselib::HdlKObject;

    using NameMap = ozaplugins_200602_KBaselib::KWeakNameMap<IKObject>;
    struct Names {
        K_SDK_ALLOCATED

        NameMap Whole;
        /// Those with a duplicate mark, without it.
        NameMap Unmarked;
    };

    void WriteProperty(KProperty& property);
    void ReadProperties(const KArrayTemplate<KProperty*>& properties, KObject* owner);

    IKObject* CreateObject(const char* name, const char* type, const char* objectName);
    bool RetrieveObject(IKObject* object, int mode);
    void DestroyObject(IKObject* object);

    ozaplugins_200602_KBaselib::KQvObjectHolder mHolder;
    bool mIsBeforeVersion6 = false;
    bool mConvertImageToTiff = false;
    bool mIsSaveAs = false;
    bool mSkipEmbedWarnings[kOzaEmbedTypeCount] = {};

    std::unique_ptr<Names> mNames;

    /// The name of each stored or read object, with its place in the array behind it, counted from 1.
    KCharPtrSet mPersistedNames{20};
    KArrayTemplate<HdlKObject> mPersistedObjects;

    KSet mObjectsToPersist{20};
    bool mPersistOnlySpecified = false;
    KArrayTemplate<HdlKObject> mCleanupObjects;
};

/// A new file object, to be released with Destroy.
IOzaObject* KOzaObjectCreate();

} // namespace ozaplugins_200602_KOzaObject
