#pragma once

#include "kbaselib/kaddressmap.h"
#include "kbaselib/kname.h"
#include "kbaselib/kstringlist.h"
#include "ozafilesdk/nodes/kozanameindex.h"
#include "ozafilesdk/nodes/kozaplug.h"
#include "ozafilesdk/nodes/kozauserproperty.h"

namespace ozaplugins_200602 {

class KOzaPropertyHandler;

/// A named object of a scene.
///
/// Its name carries the prefix of its kind ("Model::Arm"); the name it first got stays known when it is
/// renamed. Its properties and its connections to other objects live in a companion, the property handler,
/// and are shown to users as user properties.
class KOzaObject : public KOzaPlug {
public:
    /// The kinds of objects as names tell them apart.
    enum ENameSpace : int {
        eNoNameSpace = 0,
        eNodeNameSpace = 1,
        eTextureNameSpace = 2,
        eMaterialNameSpace = 3,
        eVideoSourceNameSpace = 4,
        eVideoNameSpace = 5,
        eActorNameSpace = 6,
        eMarkerSetNameSpace = 7,
        eCharacterNameSpace = 8,
        eCharacterPoseNameSpace = 9,
        eGenericNameSpace = 10, ///< generic nodes and deformers, which have no prefix of their own
        ePoseNameSpace = 11,
        eControlSetPlugNameSpace = 12,
        eConstraintNameSpace = 13,
    };

    /// The name is taken as it is; the manager passes it with its prefix.
    KOzaObject(KOzaSdkManager& manager, const char* name);
    ~KOzaObject() override;
    KOzaObject(const KOzaObject&) = delete;
    /// Copies the names of an object of the same kind, and nothing else.
    KOzaObject& operator=(const KOzaObject& other);

    virtual ENameSpace GetNameSpace() const = 0;
    virtual KOzaPropertyHandler* GetPropertyHandler() { return nullptr; }
    /// Appends the KProperty pointers that files store for the object to a KArrayTemplate<KProperty*>.
    virtual void FillPropertyList(void*) {}
    virtual KString GetTypeName() { return KString(); }
    virtual KStringList GetTypeFlags() { return KStringList(); }

    /// These hear of user properties that came or went.
    virtual void PropertyAdded(KOzaUserProperty*) {}
    virtual void PropertyRemoved(KOzaUserProperty*) {}

    /// Makes the user property that stands for a property of the handler.
    virtual KOzaUserProperty* CreateKOzaUserProperty(KProperty* property);

    KOzaSdkManager& GetSdkManager() const { return *mManager; }

    // Names.

    /// With addPrefix, the object's own prefix takes the place of any that the name has.
    void SetName(const char* name, bool addPrefix = false);
    const char* GetName() const { return mName.GetCurrentName(); }
    KString GetNameWithNameSpacePrefix() const { return mName.GetCurrentName(); }
    KString GetNameWithoutNameSpacePrefix() const;
    /// Without prefix and, when the name begins with it, without the object's namespace.
    KString GetNameOnly() const;

    /// Sets the current name as well.
    void SetInitialName(const char* name);
    const char* GetInitialName() const { return mName.GetInitialName(); }

    /// The namespace of references ("Character1" in "Character1:Arm"), not the kind.
    void SetNameSpace(const KString& nameSpace) { mName.SetNameSpace(nameSpace); }

    /// Initial name, current name and namespace. To change them, give the record to SetNameRecord or let a
    /// strategy rename the object.
    const KName& GetNameRecord() const { return mName; }
    void SetNameRecord(const KName& name);
    /// Answers whether the name changed.
    bool Rename(KRenamingStrategy& strategy);

    KString GetNameSpacePrefix() const { return GetDefaultNameSpacePrefix(GetNameSpace()); }
    static KString GetDefaultNameSpacePrefix(ENameSpace nameSpace);
    /// The text after the last ':'.
    static KString RemovePrefix(const char* name);
    /// The name as it is.
    static KString StripPrefix(const char* name) { return name; }

    /// Free for the application.
    void SetUserData(void* data) { mUserData = data; }
    void* GetUserData() const { return mUserData; }

    // User properties, in the order in which they were added or published. The manager owns them.
    //
    // Those of published properties are made when somebody asks for them: counting, and asking for a flag,
    // makes none.

    int GetPropertyCount() const { return mUserProperties.GetCount(); }
    int GetPropertyCount(KOzaUserProperty::EFlags flag) const { return mUserProperties.GetCount(flag); }
    /// Null, what is listed already and what stands for a property of another object are ignored. One that
    /// was made from a name and a type leaves the object it was on, and its value there.
    void AddProperty(KOzaUserProperty* property);
    void RemoveProperty(KOzaUserProperty* property);
    /// Null when out of range.
    KOzaUserProperty* GetProperty(int index);
    KOzaUserProperty* GetProperty(KProperty* property);
    KOzaUserProperty* FindPropertyByName(const char* name);

protected:
    /// Shows every property of the handler that no user property stands for yet; answers these properties.
    KArrayTemplate<KProperty*> ListHandlerProperties();

    /// The handler has lost a property, which still exists.
    virtual void HandlerPropertyRemoved(KProperty* property, bool wasPublished);

private:
    friend class KOzaNameIndex;
    friend class KOzaPropertyHandler;
    friend class KOzaUserProperty;

    /// The user properties of an object: first those of the handler's published properties, then the others.
    ///
    /// A property of the handler is in one of these states:
    /// - Unpublished: it stands behind the first mPublished ones, and nothing shows it.
    /// - Published: its user property is made when somebody asks for it, and stands in mMade from then on.
    /// - Unlisted: published, but its user property was removed or destroyed. mMade has null for it.
    /// - Shown by one of mOthers. These were added by hand, and may be unbound or out of the handler's order.
    ///   Settle makes their properties published ones as soon as they continue the row.
    class UserProperties {
    public:
        explicit UserProperties(KOzaObject& object) : mObject(object) {}
        ~UserProperties();

        int GetCount() const;
        int GetCount(KOzaUserProperty::EFlags flag) const;
        KOzaUserProperty* GetAt(int index);
        KOzaUserProperty* Find(KProperty* property);
        KOzaUserProperty* FindByName(const char* name);
        /// Looks only at published properties that nobody made a user property for by hand.
        KOzaUserProperty* FindPublished(const char* name);
        bool IsPublished(int handlerIndex) const { return handlerIndex < mPublished; }

        void Add(KOzaUserProperty* property);
        /// Brings what was added into the handler's order, if it fits.
        void Settle();
        void Forget(KOzaUserProperty* property);
        KArrayTemplate<KProperty*> Publish();
        void HandlerPropertyRemoved(KProperty* property, bool wasPublished);

    private:
        void Unbind(KOzaUserProperty& property);
        KOzaPropertyHandler& GetHandler() const { return *mObject.GetPropertyHandler(); }
        KProperty* GetPublished(int index) const;
        bool IsListed(KProperty* property) const;
        /// Null when nobody has asked for it, and for an unlisted one.
        KOzaUserProperty* GetMade(const KProperty* property) const;
        bool IsUnlisted(const KProperty* property) const;
        void SetMade(const KProperty* property, KOzaUserProperty* made);
        KOzaUserProperty* GetOrMake(KProperty* property);

        KOzaObject& mObject;
        /// The number of published properties, and how many of these are unlisted.
        int mPublished = 0;
        int mUnlisted = 0;
        ozaplugins_200602_KBaselib::KAddressMap<KProperty, KOzaUserProperty*>* mMade = nullptr;
        KArrayTemplate<KOzaUserProperty*>* mOthers = nullptr;
    };

    bool IsPublished(int handlerIndex) const { return mUserProperties.IsPublished(handlerIndex); }
    KOzaUserProperty* FindCreatedProperty(const char* name) override {
        return mUserProperties.FindPublished(name);
    }

    KName mName;
    KOzaSdkManager* mManager;
    void* mUserData = nullptr;
    KOzaNameIndex::Entry* mNameEntries = nullptr;
    UserProperties mUserProperties;
};

} // namespace ozaplugins_200602
