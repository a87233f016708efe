#include "ozafilesdk/nodes/kozaobject.h"

#include "kbaselib/ksets.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cctype>
#include <cstring>

namespace ozaplugins_200602 {

namespace {

/// In place of a user property that was removed or destroyed while its property stays.
constexpr std::uintptr_t kUnlisted = 1;

bool IsNameCharacter(char c) { return std::isalnum(static_cast<unsigned char>(c)) != 0; }

} // namespace

KOzaObject::KOzaObject(KOzaSdkManager& manager, const char* name)
    : mName(name), mManager(&manager), mUserProperties(*this) {}

KOzaObject::~KOzaObject() {
    // Those who point at it may still ask for its name.
    TellReferrers();
    KOzaNameIndex::ObjectDestroyed(*this);
    mManager->ForgetPropertySource(*this);
}

KOzaObject& KOzaObject::operator=(const KOzaObject& other) {
    if (this != &other && GetNameSpace() == other.GetNameSpace())
        SetNameRecord(other.mName);
    return *this;
}

// Names.

void KOzaObject::SetName(const char* name, bool addPrefix) {
    if (addPrefix)
        mName.SetCurrentName(KOzaSdkManager::PrefixName(GetNameSpacePrefix(), name));
    else
        mName.SetCurrentName(name);
    KOzaNameIndex::ObjectRenamed(*this);
}

void KOzaObject::SetInitialName(const char* name) {
    mName.SetInitialName(name);
    KOzaNameIndex::ObjectRenamed(*this);
}

void KOzaObject::SetNameRecord(const KName& name) {
    mName = name;
    KOzaNameIndex::ObjectRenamed(*this);
}

bool KOzaObject::Rename(KRenamingStrategy& strategy) {
    const bool renamed = strategy.Rename(mName);
    KOzaNameIndex::ObjectRenamed(*this);
    return renamed;
}

KString KOzaObject::GetNameWithoutNameSpacePrefix() const {
    const char* name = GetName();
    const KString prefix = GetNameSpacePrefix();
    if (std::strncmp(name, prefix, prefix.GetLen()) == 0)
        return name + prefix.GetLen();
    const char* separator = std::strstr(name, "::");
    return separator ? separator + 2 : name;
}

KString KOzaObject::GetNameOnly() const {
    const KString name = GetNameWithoutNameSpacePrefix();
    const KString& nameSpace = mName.GetNameSpace();
    const int length = nameSpace.GetLen();
    if (length == 0 || length >= name.GetLen() || std::strncmp(name, nameSpace, length) != 0 ||
        IsNameCharacter(name[length]))
        return name;
    return name.Mid(length + 1);
}

KString KOzaObject::GetDefaultNameSpacePrefix(ENameSpace nameSpace) {
    static constexpr const char* prefixes[] = {
        "",        "Model::",      "Texture::",        "Material::",   "Video::",
        "Video::", "Constraint::", "MarkerSet::",      "Constraint::", "Pose::",
        "",        "Pose::",       "ControlSetPlug::", "Constraint::",
    };
    return nameSpace >= 0 && nameSpace < static_cast<int>(std::size(prefixes)) ? prefixes[nameSpace] : "";
}

KString KOzaObject::RemovePrefix(const char* name) {
    const char* separator = name ? std::strrchr(name, ':') : nullptr;
    return separator ? separator + 1 : name;
}

// User properties.

KOzaUserProperty* KOzaObject::CreateKOzaUserProperty(KProperty* property) {
    return mManager->CreateKOzaUserProperty(property);
}

void KOzaObject::AddProperty(KOzaUserProperty* property) {
    if (!property || property->mObject == this)
        return;
    if (property->mObject && !property->IsMadeFromProperty())
        property->mObject->RemoveProperty(property);
    if (property->mProperty && property->mProperty->GetOwnerObject() != GetPropertyHandler())
        return;
    ozaplugins_200602_KBaselib::KPlugWatch watch(GetPropertyHandler());
    mUserProperties.Add(property);
    PropertyAdded(property);
    if (watch.IsAlive())
        mUserProperties.Settle();
}

void KOzaObject::RemoveProperty(KOzaUserProperty* property) {
    if (!property || property->mObject != this)
        return;
    mUserProperties.Forget(property);
    PropertyRemoved(property);
}

KOzaUserProperty* KOzaObject::GetProperty(int index) { return mUserProperties.GetAt(index); }

KOzaUserProperty* KOzaObject::GetProperty(KProperty* property) {
    return property ? mUserProperties.Find(property) : nullptr;
}

KOzaUserProperty* KOzaObject::FindPropertyByName(const char* name) {
    return name ? mUserProperties.FindByName(name) : nullptr;
}

KArrayTemplate<KProperty*> KOzaObject::ListHandlerProperties() {
    mManager->AddPropertySource(*this);
    return mUserProperties.Publish();
}

void KOzaObject::HandlerPropertyRemoved(KProperty* property, bool wasPublished) {
    mUserProperties.HandlerPropertyRemoved(property, wasPublished);
}

// The list of user properties.

KOzaObject::UserProperties::~UserProperties() {
    // The handler is gone, and with it all that stood for its properties.
    if (mOthers) {
        for (KOzaUserProperty* property : *mOthers)
            property->mObject = nullptr;
    }
    delete mOthers;
    delete mMade;
}

int KOzaObject::UserProperties::GetCount() const {
    return mPublished - mUnlisted + (mOthers ? mOthers->GetCount() : 0);
}

int KOzaObject::UserProperties::GetCount(KOzaUserProperty::EFlags flag) const {
    int count = 0;
    for (int i = 0; i < mPublished; ++i) {
        const KProperty* property = GetHandler().GetProperty(i);
        count += KOzaUserProperty::GetFlagOf(*property, flag) && GetMade(property) != kUnlisted;
    }
    for (int i = 0; mOthers && i < mOthers->GetCount(); ++i)
        count += (*mOthers)[i]->GetFlag(flag);
    return count;
}

KProperty* KOzaObject::UserProperties::GetPublished(int index) const {
    if (mUnlisted == 0)
        return GetHandler().GetProperty(index);
    for (int i = 0;; ++i) {
        KProperty* property = GetHandler().GetProperty(i);
        if (GetMade(property) != kUnlisted && index-- == 0)
            return property;
    }
}

KOzaUserProperty* KOzaObject::UserProperties::GetAt(int index) {
    const int listed = mPublished - mUnlisted;
    if (index < 0 || index >= GetCount())
        return nullptr;
    return index < listed ? GetOrMake(GetPublished(index)) : (*mOthers)[index - listed];
}

KOzaUserProperty* KOzaObject::UserProperties::Find(KProperty* property) {
    for (int i = 0; mOthers && i < mOthers->GetCount(); ++i) {
        if (*(*mOthers)[i] == property)
            return (*mOthers)[i];
    }
    return IsListed(property) ? GetOrMake(property) : nullptr;
}

/// Whether it is published and shown.
bool KOzaObject::UserProperties::IsListed(KProperty* property) const {
    const std::uintptr_t made = GetMade(property);
    if (made)
        return made != kUnlisted;
    if (mPublished == 0 || property->GetOwnerObject() != &GetHandler())
        return false;
    if (mPublished == GetHandler().GetPropertyCount())
        return true;
    int index = mPublished - 1;
    while (index >= 0 && GetHandler().GetProperty(index) != property)
        --index;
    return index >= 0;
}

KOzaUserProperty* KOzaObject::UserProperties::FindByName(const char* name) {
    KProperty* property = mPublished ? GetHandler().FindPropertyByName(name) : nullptr;
    if (property && IsListed(property))
        return GetOrMake(property);
    for (int i = 0; mOthers && i < mOthers->GetCount(); ++i) {
        if ((*mOthers)[i]->GetName() == name)
            return (*mOthers)[i];
    }
    return nullptr;
}

KOzaUserProperty* KOzaObject::UserProperties::FindPublished(const char* name) {
    KProperty* property = mPublished ? GetHandler().FindPropertyByName(name) : nullptr;
    KOzaUserProperty* found = property && IsListed(property) ? GetOrMake(property) : nullptr;
    return found && found->IsMadeFromProperty() ? found : nullptr;
}

void KOzaObject::UserProperties::Add(KOzaUserProperty* property) {
    if (!mOthers)
        mOthers = new KArrayTemplate<KOzaUserProperty*>;
    mOthers->Add(property);
    property->mObject = &mObject;
}

void KOzaObject::UserProperties::Settle() {
    int settled = 0;
    while (mOthers && settled < mOthers->GetCount()) {
        KOzaUserProperty* property = (*mOthers)[settled];
        if (!property->mProperty || property->mHandler != mObject.GetPropertyHandler() ||
            GetHandler().GetProperty(mPublished) != property->mProperty)
            break;
        SetMade(property->mProperty, reinterpret_cast<std::uintptr_t>(property));
        ++mPublished;
        ++settled;
    }
    for (int i = 0; i < settled; ++i)
        mOthers->RemoveAt(0);
    if (mOthers && mOthers->GetCount() == 0) {
        delete mOthers;
        mOthers = nullptr;
    }
}

void KOzaObject::UserProperties::Forget(KOzaUserProperty* property) {
    property->mObject = nullptr;
    if (mOthers && mOthers->RemoveIt(property))
        return;
    SetMade(property->mProperty, kUnlisted);
    ++mUnlisted;
}

KArrayTemplate<KProperty*> KOzaObject::UserProperties::Publish() {
    Settle();
    KArrayTemplate<KProperty*> added;
    const int count = GetHandler().GetPropertyCount();
    KSet listed;
    for (int i = 0; mOthers && i < mOthers->GetCount(); ++i)
        listed.Add(reinterpret_cast<std::uintptr_t>((*mOthers)[i]->mProperty), 1);
    for (int i = mPublished; i < count; ++i) {
        KProperty* property = GetHandler().GetProperty(i);
        if (!listed.Get(reinterpret_cast<std::uintptr_t>(property)))
            added.Add(property);
    }

    // Behind a user property that stands out of the handler's order, the others have to exist.
    if (!mOthers) {
        mPublished = count;
        return added;
    }
    for (KProperty* property : added) {
        if (KOzaUserProperty* made = mObject.CreateKOzaUserProperty(property)) {
            made->SetPropertyHandler(&GetHandler());
            Add(made);
        }
    }
    return added;
}

void KOzaObject::UserProperties::HandlerPropertyRemoved(KProperty* property, bool wasPublished) {
    KOzaUserProperty* shown = nullptr;
    if (wasPublished) {
        const std::uintptr_t made = GetMade(property);
        SetMade(property, 0);
        --mPublished;
        if (made == kUnlisted)
            --mUnlisted;
        else
            shown = reinterpret_cast<KOzaUserProperty*>(made);
    }
    for (int i = 0; !shown && mOthers && i < mOthers->GetCount(); ++i) {
        if (*(*mOthers)[i] == property)
            shown = mOthers->RemoveAt(i);
    }
    if (!shown)
        return;

    // What somebody made by hand is his, and unbound again.
    shown->mObject = nullptr;
    shown->mProperty = nullptr;
    shown->mHandler = nullptr;
    if (shown->IsMadeFromProperty())
        mObject.GetSdkManager().DestroyKOzaUserProperty(shown);
}

std::uintptr_t KOzaObject::UserProperties::GetMade(const KProperty* property) const {
    return mMade ? mMade->Get(reinterpret_cast<std::uintptr_t>(property)) : 0;
}

void KOzaObject::UserProperties::SetMade(const KProperty* property, std::uintptr_t made) {
    const auto key = reinterpret_cast<std::uintptr_t>(property);
    if (!made) {
        if (mMade)
            mMade->Remove(key);
        return;
    }
    if (!mMade)
        mMade = new KSet;
    if (!mMade->SetItem(key, made))
        mMade->Add(key, made);
}

KOzaUserProperty* KOzaObject::UserProperties::GetOrMake(KProperty* property) {
    if (const std::uintptr_t made = GetMade(property))
        return reinterpret_cast<KOzaUserProperty*>(made);
    KOzaUserProperty* user = mObject.CreateKOzaUserProperty(property);
    if (!user)
        return nullptr;
    user->SetPropertyHandler(&GetHandler());
    user->mObject = &mObject;
    SetMade(property, reinterpret_cast<std::uintptr_t>(user));

    // The object stands for it where user properties are searched in their order.
    mObject.GetSdkManager().ForgetPropertySource(*user);
    return user;
}

} // namespace ozaplugins_200602
