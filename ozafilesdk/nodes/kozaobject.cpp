/*
 * Implements the naming of SDK objects and their list of user properties. Each method that changes
 * the name of an existing object reports it to KOzaNameIndex, directly or through SetNameRecord,
 * so code that altered mName without that call would leave the index behind. User properties are
 * kept by mUserProperties, with PropertyAdded and PropertyRemoved called as they come and go.
 */
#include "ozafilesdk/nodes/kozaobject.h"

#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// A letter or digit of ASCII, whatever the host's language.
bool IsNameCharacter(char c) {
    const char folded = kToLower(c);
    return (c >= '0' && c <= '9') || (folded >= 'a' && folded <= 'z');
}

} // namespace

KOzaObject::KOzaObject(KOzaSdkManager& manager, const char* name)
    : mName(name), mManager(&manager), mUserProperties(*this) {}

KOzaObject::~KOzaObject() {
    // Those who point at it may still ask for its name.
    TellReferrers();
    // mName is a member and outlives this body, so the name can still be read while the index and
    // the manager let go of the object.
    KOzaNameIndex::ObjectDestroyed(*this);
    mManager->ForgetPropertySource(*this);
}

KOzaObject& KOzaObject::operator=(const KOzaObject& other) {
    // Assignment takes over the name and nothing else, and only between objects of the same name
    // space; user properties stay with their object.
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
    // Reported even if the strategy returns false, since it works on mName itself.
    KOzaNameIndex::ObjectRenamed(*this);
    return renamed;
}

KString KOzaObject::GetNameWithoutNameSpacePrefix() const {
    const char* name = GetName();
    const KString prefix = GetNameSpacePrefix();
    // An empty prefix matches with length 0 and gives the whole name. With the prefix "Model::",
    // "Model::Arm" gives "Arm"; only a name that lacks the object's own prefix goes on to
    // kSkipNamePrefix.
    if (std::strncmp(name, prefix, prefix.GetLen()) == 0)
        return name + prefix.GetLen();
    return kSkipNamePrefix(name);
}

KString KOzaObject::GetNameOnly() const {
    const KString name = GetNameWithoutNameSpacePrefix();
    const KString& nameSpace = mName.GetNameSpace();
    const int length = nameSpace.GetLen();
    // The name space is cut off only if a separator follows it. For "rig", the name "rig:arm"
    // gives "arm", while "rigid" stays whole because a letter follows, and "rig" stays because
    // nothing would be left.
    if (length == 0 || length >= name.GetLen() || std::strncmp(name, nameSpace, length) != 0 ||
        IsNameCharacter(name[length]))
        return name;
    return name.Mid(length + 1);
}

KString KOzaObject::GetDefaultNameSpacePrefix(ENameSpace nameSpace) {
    // Indexed by the value of ENameSpace, so the order counts; a value outside the table gives an
    // empty prefix.
    static constexpr const char* prefixes[] = {
        "",        "Model::",      "Texture::",        "Material::",   "Video::",
        "Video::", "Constraint::", "MarkerSet::",      "Constraint::", "Pose::",
        "",        "Pose::",       "ControlSetPlug::", "Constraint::",
    };
    return nameSpace >= 0 && nameSpace < static_cast<int>(std::size(prefixes)) ? prefixes[nameSpace] : "";
}

KString KOzaObject::RemovePrefix(const char* name) {
    // The last colon counts, so name spaces go along with the prefix: "Model::rig:arm" gives
    // "arm".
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
    // A property that was not made from a KProperty moves: it leaves its former object before it
    // joins this one.
    if (property->mObject && !property->IsMadeFromProperty())
        property->mObject->RemoveProperty(property);
    // A user property over a KProperty can only join the object whose handler owns that KProperty.
    if (property->mProperty && property->mProperty->GetOwnerObject() != GetPropertyHandler())
        return;
    KPlugWatch watch(GetPropertyHandler());
    mUserProperties.Add(property);
    PropertyAdded(property);
    // PropertyAdded may end the handler, and the list must not be touched after that.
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
    // Announces this object to the manager before the list is handed out; the destructor withdraws
    // it with ForgetPropertySource.
    mManager->AddPropertySource(*this);
    return mUserProperties.Publish();
}

void KOzaObject::HandlerPropertyRemoved(KProperty* property, bool wasPublished) {
    mUserProperties.HandlerPropertyRemoved(property, wasPublished);
}

} // namespace ozaplugins_200602
