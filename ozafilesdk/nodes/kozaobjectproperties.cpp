/*
 * Keeps the row of user properties that an object shows, and makes them as late as it can. Publish
 * often just raises mPublished; GetAt, Find and the searches by name then end in GetOrMake, which
 * makes a user property at the first request and records it in mMade. The row shrinks from two
 * sides: through Forget when a user property leaves, and through HandlerPropertyRemoved when the
 * handler loses the property itself. Both have to keep mPublished, mUnlisted and mMade in
 * agreement, or indices no longer fit.
 */
#include "ozafilesdk/nodes/kozaobject.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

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
    // With 5 published, 1 of them unlisted, and 2 others, this gives 5 - 1 + 2 = 6.
    return mPublished - mUnlisted + (mOthers ? mOthers->GetCount() : 0);
}

int KOzaObject::UserProperties::GetCount(KOzaUserProperty::EFlags flag) const {
    int count = 0;
    for (int i = 0; i < mPublished; ++i) {
        const KProperty* property = GetHandler().GetProperty(i);
        count += KOzaUserProperty::GetFlagOf(*property, flag) && !IsUnlisted(property);
    }
    for (int i = 0; mOthers && i < mOthers->GetCount(); ++i)
        count += (*mOthers)[i]->GetFlag(flag);
    return count;
}

KProperty* KOzaObject::UserProperties::GetPublished(int index) const {
    if (mUnlisted == 0)
        return GetHandler().GetProperty(index);
    // An unlisted property is passed over without using up the index. With A, B and C published
    // and B unlisted, index 1 drops to 0 at A, skips B and answers C. The loop has no end of its
    // own: the index must be below mPublished - mUnlisted, which GetAt checks first.
    for (int i = 0;; ++i) {
        KProperty* property = GetHandler().GetProperty(i);
        if (!IsUnlisted(property) && index-- == 0)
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
    // An entry in mMade decides alone, and null there means unlisted. Without an entry, what
    // counts is whether the property stands among the handler's first mPublished ones.
    if (mMade && mMade->Contains(property))
        return GetMade(property) != nullptr;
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
    // GetHandler dereferences the handler, which a class of objects may leave null, so it is asked
    // only once something is published.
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

// Works from the front of mOthers and stops at the first that does not fit. With mPublished at 2
// and others that show the handler's properties 2, 3 and 5, the first two move, mPublished becomes
// 4, and the last stays because property 4 is expected next.
void KOzaObject::UserProperties::Settle() {
    int settled = 0;
    while (mOthers && settled < mOthers->GetCount()) {
        KOzaUserProperty* property = (*mOthers)[settled];
        if (!property->mProperty || property->mHandler != mObject.GetPropertyHandler() ||
            GetHandler().GetProperty(mPublished) != property->mProperty)
            break;
        SetMade(property->mProperty, property);
        ++mPublished;
        ++settled;
    }
    for (int i = 0; i < settled; ++i)
        mOthers->RemoveAt(0);
    if (mOthers && mOthers->GetCount() == 0) {
        // Publish tests the pointer and not the count, so an empty list must not remain.
        delete mOthers;
        mOthers = nullptr;
    }
}

void KOzaObject::UserProperties::Forget(KOzaUserProperty* property) {
    property->mObject = nullptr;
    if (mOthers && mOthers->RemoveIt(property))
        return;
    // The property keeps its place in the handler and so stays counted in mPublished; the null
    // entry and mUnlisted take it out of the row. mProperty is the key here and must still be set.
    SetMade(property->mProperty, nullptr);
    ++mUnlisted;
}

KArrayTemplate<KProperty*> KOzaObject::UserProperties::Publish() {
    Settle();
    KArrayTemplate<KProperty*> added;
    KOzaPropertyHandler& handler = GetHandler();
    const int count = handler.GetPropertyCount();
    KAddressMap<KProperty> listed;
    for (int i = 0; mOthers && i < mOthers->GetCount(); ++i)
        listed.Set((*mOthers)[i]->mProperty);
    for (int i = mPublished; i < count; ++i) {
        KProperty* property = handler.GetProperty(i);
        if (!listed.Contains(property))
            added.Add(property);
    }

    // Behind a user property that stands out of the handler's order, the others have to exist.
    if (!mOthers) {
        mPublished = count;
        return added;
    }
    for (KProperty* property : added) {
        if (KOzaUserProperty* made = mObject.CreateKOzaUserProperty(property)) {
            made->SetPropertyHandler(&handler);
            Add(made);
        }
    }
    return added;
}

void KOzaObject::UserProperties::HandlerPropertyRemoved(KProperty* property, bool wasPublished) {
    if (wasPublished) {
        // Both answers come from the entry in mMade, so they are needed before it is removed. When
        // 3 are published and the one unlisted property goes, the numbers become 2 and 0, and the
        // count stays 2.
        KOzaUserProperty* made = GetMade(property);
        mUnlisted -= IsUnlisted(property);
        if (mMade)
            mMade->Remove(property);
        --mPublished;
        if (made)
            Unbind(*made);
    }
    // Walks backwards, so that RemoveAt does not shift entries that are still to be visited.
    for (int i = mOthers ? mOthers->GetCount() - 1 : -1; i >= 0; --i) {
        if (*(*mOthers)[i] == property)
            Unbind(*mOthers->RemoveAt(i));
    }
}

/// Its property is gone. What somebody made by hand stays his.
void KOzaObject::UserProperties::Unbind(KOzaUserProperty& property) {
    property.mObject = nullptr;
    property.mProperty = nullptr;
    property.mHandler = nullptr;
    if (property.IsMadeFromProperty())
        mObject.GetSdkManager().DestroyKOzaUserProperty(&property);
}

KOzaUserProperty* KOzaObject::UserProperties::GetMade(const KProperty* property) const {
    return mMade ? mMade->Find(property) : nullptr;
}

bool KOzaObject::UserProperties::IsUnlisted(const KProperty* property) const {
    // Forget stores its null entry before it raises mUnlisted, so a number above zero means that
    // mMade exists.
    return mUnlisted > 0 && mMade->Contains(property) && !mMade->Find(property);
}

void KOzaObject::UserProperties::SetMade(const KProperty* property, KOzaUserProperty* made) {
    if (!mMade)
        mMade = new KAddressMap<KProperty, KOzaUserProperty*>;
    mMade->Set(property, made);
}

// Callers rule out unlisted properties first: GetMade answers null for these too, and they would
// be made anew while mUnlisted still counts them.
KOzaUserProperty* KOzaObject::UserProperties::GetOrMake(KProperty* property) {
    if (KOzaUserProperty* made = GetMade(property))
        return made;
    KOzaUserProperty* user = mObject.CreateKOzaUserProperty(property);
    if (!user)
        return nullptr;
    user->SetPropertyHandler(&GetHandler());
    user->mObject = &mObject;
    SetMade(property, user);

    // The object stands for it where user properties are searched in their order.
    mObject.GetSdkManager().ForgetPropertySource(*user);
    return user;
}

} // namespace ozaplugins_200602
