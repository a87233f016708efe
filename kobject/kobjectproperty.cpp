/*
 * Declares the properties of an object from table rows, keeps them in a list, and finds, creates,
 * clones, transfers and destroys them. A long list gets an index by name when it is first
 * searched; whenever the index can no longer be kept right it is dropped and made anew on a later
 * search. Entering and leaving the list is announced before and after, and listeners may destroy
 * the object or the property in between, so both are watched. Dynamic properties are destroyed on
 * removal, while members remain part of their object and merely leave the list.
 */
#include "kobject/kobject.h"

#include "kbaselib/kname.h"
#include "kbaselib/knamemap.h"
#include "kobject/kdatatype.h"
#include "kobject/kpropertytable.h"
#include "kobject/kworld.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602_KBaselib {

namespace {

/// From this length on, a list is searched through an index. A scene has a hundred thousand nodes of some
/// seventy properties each, and an index for every one would cost more time and memory than it saves.
constexpr int kLongListCount = 100;

} // namespace

KProperty* KDeclareMember(const KPropertyRow& row, KObject& owner) {
    // The member already exists inside its owner and is looked up, not created. The result is used
    // without a test, so the row's Find must give a property here.
    KProperty* property = row.Find(row, owner);
    owner.AddMember(*property, row.Info);
    return property;
}

KProperty* KDeclareObjectList(const KPropertyRow& row, KObject& owner) {
    // The cast is unchecked, so a row declared through this function must describe a
    // KPropertyObjectList.
    auto* list = static_cast<KPropertyObjectList*>(KDeclareMember(row, owner));
    list->SetDirection(row.Direction);
    list->SetFilter(list->GetFilter(), row.PlugType);
    // The class id is read through a pointer at the time of declaration, so it may be set after
    // the table was built. No pointer means that any class is accepted.
    list->SetContentSpec(row.ContentValue, row.ContentClassId ? *row.ContentClassId : K_CLASS_ANY);
    return list;
}

KProperty* KDeclareAnimated(const KPropertyRow& row, KObject& owner) {
    KDataType* dataType = KDataTypeGet(row.DataTypeName);
    // Unlike a member, this property is made here from its data type, which is why KFindAnimated
    // looks for it by name.
    KProperty* property =
        owner.CreatePropertyFromType(row.Info.Name, DataTypeToPropertyType(dataType), dataType);
    if (!property)
        return nullptr;
    // The row's flags are added to those the creation has set; none are cleared.
    property->ChangePropertyInfo()->ModifyFlag(row.Info.Flags, true);
    property->ModifyPropertyFlag(row.Info.PropertyFlags, true);
    return property;
}

KProperty* KFindAnimated(const KPropertyRow& row, KObject& owner) {
    return owner.FindPropertyByName(row.Info.Name);
}

void DeclareProperties(KObject& owner, std::span<const KPropertyRow> rows) {
    // Room for all rows is taken at once, so the list does not grow row by row.
    owner.ReserveProperties(owner.GetPropertyCount() + static_cast<int>(rows.size()));
    for (const KPropertyRow& row : rows)
        row.Declare(row, owner);
    owner.TrimOwnedRoom();
    // Values are set after the last declaration, so a listener called by a change finds all the
    // rows' properties that could be declared.
    SetInitialValues(owner, rows);
}

void SetInitialValues(KObject& owner, std::span<const KPropertyRow> rows) {
    // Each change is announced, and a listener may end the object.
    KPlugWatch watch(&owner);
    for (const KPropertyRow& row : rows) {
        if (!watch.IsAlive())
            return;
        // A row with neither text nor numbers leaves the property at the value it has.
        if (!row.InitialText && row.InitialCount == 0)
            continue;
        KProperty* property = row.Find(row, owner);
        if (!property)
            continue;
        if (row.InitialText) {
            property->SetString(row.InitialText);
        } else if (property->GetPropertyType() == kPropertyTime) {
            // A time is given in the table as seconds, so 0.5 becomes a KTime of half a second
            // before it is set.
            KTime time;
            time.SetSecondDouble(row.InitialNumbers[0]);
            property->SetData(&time);
        } else {
            // The count is not passed on, so the row has to hold as many numbers as the property
            // reads.
            property->SetDoubleBuffer(row.InitialNumbers);
        }
    }
}

// The list.

struct KObject::PropertyIndex {
    K_SDK_ALLOCATED

    KNameMap<KProperty> ByName{true};
    // The numbers already tried for names. A name that leaves the list has to be released here
    // too, so that its number can be given again.
    KNameNumbers Numbers{true};
};

/// Whether the list has its index, which is made when it is worth its cost; without memory it has none.
bool KObject::HasPropertyIndex() {
    if (!mPropertyIndex && GetPropertyCount() >= kLongListCount) {
        // The index is made by the first search that finds 100 or more properties, not by adding
        // them. Once made, it stays even if the list becomes shorter.
        mPropertyIndex = new PropertyIndex;
        // The loop asks for the index on each round because AddToPropertyIndex drops it when an
        // entry cannot be added.
        for (int i = 0; mPropertyIndex && i < GetPropertyCount(); ++i)
            AddToPropertyIndex(GetProperty(i));
    }
    return mPropertyIndex != nullptr;
}

void KObject::AddToPropertyIndex(KProperty* property) {
    // An incomplete index would report an existing property as missing, so one failed entry costs
    // the whole index; searches then walk the list.
    if (mPropertyIndex && !mPropertyIndex->ByName.Add(property->GetPropertyName(), property))
        ForgetPropertyIndex();
}

void KObject::RemoveFromPropertyIndex(KProperty* property) {
    if (!mPropertyIndex)
        return;

    // Among several of one name, only the first is found without a search.
    int index;
    const KString name(property->GetPropertyName());
    // If another property of the same name is found first, the entry of this one is unknown. The
    // index is dropped and made anew by a later search that needs it.
    if (mPropertyIndex->ByName.Find(name, &index) != property)
        return ForgetPropertyIndex();
    mPropertyIndex->ByName.RemoveAt(index);
    mPropertyIndex->Numbers.Release(name);
}

// A renamed property keeps its place in the list and may stand before another that already has the
// name. Adding it to the index could then leave the wrong one as first.
void KObject::AddRenamedToPropertyIndex(KProperty* property) {
    // Of several with one name, the index has to name the first in the list.
    if (mPropertyIndex && mPropertyIndex->ByName.Find(property->GetPropertyName()))
        ForgetPropertyIndex();
    else
        AddToPropertyIndex(property);
}

void KObject::ForgetPropertyIndex() {
    delete mPropertyIndex;
    mPropertyIndex = nullptr;
}

KProperty* KObject::FindPropertyByName(const char* name) {
    if (HasPropertyIndex())
        return mPropertyIndex->ByName.Find(name);
    // Comparing the first character here spares most calls of strcmp. The name must not be null;
    // an empty one matches a property whose name is empty.
    const char first = *name;
    for (KProperty* property : mProperties) {
        const char* other = property->GetPropertyName();
        if (*other == first && std::strcmp(other, name) == 0)
            return property;
    }
    return nullptr;
}

bool KObject::IsPropertyNameTaken(const char* name, const KProperty* except) {
    const auto isNamed = [name](const char* other) { return std::strcmp(other, name) == 0; };
    if (HasPropertyIndex()) {
        int index;
        const KProperty* first = mPropertyIndex->ByName.Find(name, &index);
        // A find other than the excepted property settles the question, and so does no find at
        // all.
        if (!first || first != except)
            return first != nullptr;
        // The excepted property was found first. Equal names stand side by side in the index, so
        // the next entry tells whether a second property has the name.
        const char* nextName;
        return mPropertyIndex->ByName.GetAt(index + 1, &nextName) && isNamed(nextName);
    }
    for (int i = 0; i < GetPropertyCount(); ++i) {
        if (GetProperty(i) != except && isNamed(GetProperty(i)->GetPropertyName()))
            return true;
    }
    return false;
}

/// The name with the next number that no other property has behind it; see KNameNumbers.
KString KObject::FindFreePropertyName(const KString& name, int numberStart, int number, KProperty* except) {
    KNameNumbers ownNumbers(true);
    KNameNumbers& numbers = HasPropertyIndex() ? mPropertyIndex->Numbers : ownNumbers;
    // A property that is being renamed does not stand in its own way, so the number it holds now
    // is free for it again.
    if (except)
        numbers.Release(except->GetPropertyName());
    return numbers.FindFreeName(name, numberStart, number,
                                [&](const char* text) { return IsPropertyNameTaken(text, except); });
}

int KObject::PropertyAddToList(KProperty* property) {
    if (property->HasPlugFlags(kDestructed))
        return -1;

    // A property could not leave more than one list when it ends.
    KPlugWatch watch(this, property);
    const bool wasListed = property->GetListedIn() != nullptr;
    // The property leaves its old list through that list's owner, which runs the owner's
    // notifications and keeps its index right.
    if (wasListed)
        property->GetListingObject()->PropertyRemoveFromList(property);
    if (watch.IsAlive())
        PropertyNotify(kListPropertyAddBefore, property, property->IsDynamic(), nullptr);
    // A listener may have ended the property or put it into another list; entering it here as well
    // would break the rule of one list.
    if (!watch.IsAlive(property) || property->GetListedIn())
        return -1;
    if (!watch.IsAlive()) {
        // Nobody is left to end a dynamic property that has lost its list.
        if (wasListed && property->IsDynamic())
            property->Destroy();
        return -1;
    }

    // Without memory it stays outside.
    const int index = mProperties.Add(property);
    if (index < 0)
        return -1;
    // The list and the property must agree about where it belongs, so the entry is taken back when
    // the property cannot record its list.
    if (!property->EnterList(this)) {
        mProperties.RemoveAt(index);
        return -1;
    }
    // An index is kept up to date here but not started; HasPropertyIndex does that when a search
    // needs it.
    if (mPropertyIndex)
        AddToPropertyIndex(property);
    PropertyNotify(kListPropertyAdded, property, property->IsDynamic(), nullptr);
    return -1;
}

void KObject::AddMember(KProperty& member, const KPropertyDescription& description) {
    // A member that is already in use goes the general way, with the description set on it and any
    // former list left first. The shorter way below is for an untouched member.
    if (!member.IsUnused()) {
        member.SetPropertyInfo(description, this);
        PropertyAddToList(&member);
        return;
    }
    member.ShareInfo(description);
    KPlugWatch watch(this, &member);
    PropertyNotify(kListPropertyAddBefore, &member, false, nullptr);
    // A listener may have put the member to use in the meantime, and then it must not be entered a
    // second time.
    if (!watch.IsAlive() || !member.IsUnused())
        return;

    member.EnterListOfOwner(this);
    // The member was told of its list before there was room for it, so a failure has to undo that.
    if (mProperties.Add(&member) < 0)
        return member.LeaveList();
    if (mPropertyIndex)
        AddToPropertyIndex(&member);
    PropertyNotify(kListPropertyAdded, &member, false, nullptr);
}

bool KObject::PropertyIndexRemoveFromList(int index) {
    if (!mProperties.ValidateIndex(index))
        return false;
    KProperty* property = mProperties[index];
    // Kept from before the notifications, so both of them and the choice below go by the same
    // answer.
    const bool dynamic = property->IsDynamic();
    KPlugWatch watch(this, property);
    PropertyNotify(kListPropertyRemoveBefore, property, dynamic, nullptr);

    // The clean-up may destroy other properties of this list, and with them the place of this one.
    if (watch.IsAlive())
        CleanUpPropertyBeforeRemove(property);
    if (!watch.IsAlive())
        return false;
    // Properties that went during the clean-up can only have moved this one towards the front, so
    // searching before its old index is enough. A negative result means that it has left the list
    // already.
    if (mProperties[index] != property)
        index = mProperties.FindBefore(index, property);
    if (index < 0)
        return false;
    // The index entry goes before the list entry; a search must not return a property that is no
    // longer listed.
    if (mPropertyIndex)
        RemoveFromPropertyIndex(property);
    mProperties.RemoveAt(index);
    // An object at its end has no more use for its members.
    if (dynamic || !GetObjectStatusFlag(kBeingDestructed) || !property->LeaveListOfOwner())
        property->LeaveList();
    if (mWorld)
        mWorld->UnregisterProperty(property);
    PropertyNotify(kListPropertyRemoved, property, dynamic, nullptr);
    return true;
}

bool KObject::PropertyRemoveFromList(KProperty* property) {
    // A property that is not in the list gives an index that ValidateIndex refuses, so the result
    // is false and nothing is announced.
    return PropertyIndexRemoveFromList(mProperties.Find(property));
}

bool KObject::PropertyIndexDestroy(int index) {
    KProperty* property = mProperties.ValidateIndex(index) ? mProperties[index] : nullptr;
    KPlugWatch watch(this, property);
    if (!PropertyIndexRemoveFromList(index))
        return false;
    // A listener has already ended the property, which is what the caller wanted, so this counts
    // as success.
    if (!watch.IsAlive(property))
        return true;
    if (property->IsDynamic()) {
        property->Destroy();
        return true;
    }
    // A member is not destroyed, as it is part of its object, but it loses its connections. This
    // needs the property alive, which was checked above.
    if (property->HasExtras())
        DisconnectProperty(property);

    // An object at its end has no more use for its members.
    if (watch.IsAlive() && GetObjectStatusFlag(kBeingDestructed))
        DisconnectOwnedPlug(property);
    return true;
}

/// Cuts both sides before a reference property that this leaves without purpose may go.
void KObject::DisconnectProperty(KProperty* property) {
    if (property->GetSrcCount() + property->GetDstCount() == 0)
        return;
    // Cutting the sources of a reference property would make it ready for clean-up at once; the
    // delay holds that back until the destinations are cut too.
    CleanUpDelay delay(property);
    property->DisconnectAllSrc();
    if (delay.IsPlugAlive())
        property->DisconnectAllDst();
}

bool KObject::PropertyDestroy(KProperty* property) {
    return PropertyIndexDestroy(mProperties.Find(property));
}

void KObject::DestructProperties() {
    int index = GetPropertyCount() - 1;
    while (index >= 0) {
        PropertyIndexDestroy(index);
        // One destruction may take several properties along. If index 5 of 6 goes together with
        // two others, 3 remain and the next index is 2. If nothing was removed, the index still
        // falls by one, so the loop ends.
        index = std::min(index, GetPropertyCount()) - 1;
    }
}

void KObject::CleanUpPropertyBeforeRemove(KProperty* property) {
    // References to a property would be left without purpose once it is gone, so they are
    // destroyed first. A property that is a reference itself is not treated this way.
    if (property->IsReferenceProperty() || property->GetDstCount() == 0)
        return;

    // Each reference goes through its own owner; one that stays connected is not asked again.
    KPlugWatch watch(property);
    int index = property->GetReferencePropertyCount() - 1;
    while (index >= 0) {
        KProperty* reference = property->GetReferenceProperty(index);
        if (reference && reference->IsReferenceProperty() && reference->GetOwnerObject())
            reference->GetOwnerObject()->PropertyDestroy(reference);
        // Destroying a reference runs the listeners of its owner, which may end the referenced
        // property as well.
        if (!watch.IsAlive())
            return;
        index = std::min(index, property->GetReferencePropertyCount()) - 1;
    }
}

// Making properties.

KProperty* KObject::CreatePropertyFromType(const char* name, kPropertyType type, KDataType* dataType,
                                           bool animatable, bool user, KProperty* referenced,
                                           bool returnExisting) {
    // An object may refuse user properties, but a reference is accepted even when it is marked as
    // a user property.
    if (user && type != kPropertyReference && HasObjectFlags(kNoUserProperties))
        return nullptr;

    // Nobody would destroy it.
    if (GetObjectStatusFlag(kBeingDestructed))
        return nullptr;

    // Names are kept without double quotes, so it is the remaining text that has to be free.
    const KString wanted = KPropertyInfo::GetFilteredName(name);
    // The search uses the filtered text, as a name with double quotes would not be found although
    // its stored form is taken.
    KProperty* existing = FindPropertyByName(wanted);
    if (existing && returnExisting)
        return existing;
    // A taken name does not make the creation fail; the property gets a numbered name instead, so
    // callers must not rely on the name they asked for.
    const KString freeName = existing ? FindFreePropertyName(wanted, wanted.GetLen(), -1, nullptr) : wanted;
    if (!freeName.IsOK())
        return nullptr;

    KProperty* property = KProperty::CreateDynamicProperty(this, freeName, type, dataType, user,
                                                           type == kPropertyReference ? referenced : nullptr);
    if (!property)
        return nullptr;
    // The range starts as 0 to 100; callers that know a better one, such as CloneUserProperty,
    // replace it afterwards.
    property->SetPropertyMinMax(0.0, 100.0);
    if (animatable)
        property->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kAnimatable, true);
    return property;
}

KProperty* KObject::CreateDynamicProperty(const char* name, kPropertyType type, KDataType* dataType,
                                          bool animatable, bool* created) {
    // The given text may be that of the property which gives way.
    const KString wanted = KPropertyInfo::GetFilteredName(name);
    KProperty* existing = FindPropertyByName(wanted);
    if (existing && existing->IsUserProperty()) {
        // A user property gives up its name: one called "Size" is renamed to "Size 1", and the new
        // property can take "Size".
        existing->SetPropertyName(wanted + " 1", true);
    } else if (existing && existing->GetPropertyInfo()->DataType == dataType &&
               (existing->GetPropertyType() == type || existing->GetPropertyType() == kPropertyUnknown) &&
               existing->IsAnimatable() == animatable && existing->IsDynamic() && existing->IsTemporary()) {
        // A temporary property that agrees in data type and in being animatable, and whose type is
        // the same or unknown, is taken over. Clearing the flag makes it permanent, and its
        // existing state is kept.
        existing->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kTemporary, false);
        if (created)
            *created = false;
        return existing;
    }

    // True says only that no existing property was taken over. It is set before the creation, so
    // the result may still be null.
    if (created)
        *created = true;
    return CreatePropertyFromType(wanted, type, dataType, animatable);
}

KProperty* KObject::CreatePropertyFromPropInfo(KPropertyInfo* info, KProperty* referenced,
                                               bool returnExisting) {
    KProperty* property = CreatePropertyFromType(
        info->GetName(), info->Type, info->DataType, info->GetFlag(KPropertyInfo::kAnimatable),
        info->GetFlag(KPropertyInfo::kUserProperty), referenced, returnExisting);
    // The range from the description also replaces that of an existing property returned through
    // returnExisting.
    if (property)
        property->SetPropertyMinMax(info->Min, info->Max);
    return property;
}

// User properties.

int KObject::GetUserPropertyCount() {
    int count = 0;
    for (int i = 0; i < GetPropertyCount(); ++i)
        count += GetProperty(i)->IsUserProperty();
    return count;
}

KProperty* KObject::GetUserProperty(int index) {
    // The index counts user properties alone and is lowered only when one is met. With user
    // properties at places 2 and 5, index 1 falls to 0 at place 2 and gives the one at place 5. A
    // negative index gives null.
    for (int i = 0; index >= 0 && i < GetPropertyCount(); ++i) {
        if (GetProperty(i)->IsUserProperty() && index-- == 0)
            return GetProperty(i);
    }
    return nullptr;
}

bool KObject::RemoveUserProperty(int index) { return RemoveUserProperty(GetUserProperty(index)); }

bool KObject::RemoveUserProperty(KProperty* property) {
    // The property is looked up before it is used, so null and a property of another object are
    // refused without reading them.
    const int index = property ? mProperties.Find(property) : -1;
    return index >= 0 && property->IsUserProperty() && PropertyIndexDestroy(index);
}

KProperty* KObject::AddUserReferenceProperty(KProperty* property, const char* name) {
    // A property that holds objects cannot be referred to in this way.
    if (!property || property->GetPropertyType() == kPropertyObject)
        return nullptr;

    KObject* owner = property->GetOwnerObject();
    // Without a given name the reference is called after its target: "Size" of the object "Cube"
    // becomes "Cube.Size". Without an owner the name starts with the dot.
    const KString fullName =
        name ? KString(name)
             : KString(owner ? owner->GetObjectName() : "") + "." + property->GetPropertyName();
    KProperty* reference = CreatePropertyFromType(fullName, kPropertyReference, nullptr,
                                                  property->IsAnimatable(), true, property);
    if (!reference)
        return nullptr;
    // A reference that is not connected to its target has no use, so it is removed again and the
    // caller gets null, not half a result.
    if (!reference->IsConnectedSrc(property)) {
        RemoveUserProperty(reference);
        return nullptr;
    }

    // A name chosen by the caller is marked so that it is not replaced automatically; the composed
    // name stays open to that.
    if (name)
        reference->ChangePropertyInfo()->ModifyFlag(KPropertyInfo::kNoAutomaticRename, true);
    reference->SetPropertyMinMax(property->GetPropertyMin(), property->GetPropertyMax());
    return reference;
}

KProperty* KObject::CloneUserProperty(KProperty* property) {
    if (!property)
        return nullptr;

    // A reference is as animatable as what it refers to, and has no data type of its own.
    const bool isReference = property->IsReferenceProperty();
    const bool hasDataType = property->IsAnimatable() && !isReference;
    KDataType* dataType = hasDataType ? property->GetPropertyDataType() : nullptr;
    // Making the clone runs listeners that may end the original, whose range is read afterwards.
    KPlugWatch watch(property);
    KProperty* clone =
        CreatePropertyFromType(property->GetPropertyName(),
                               hasDataType ? DataTypeToPropertyType(dataType) : property->GetPropertyType(),
                               dataType, property->IsAnimatable(), property->IsUserProperty(),
                               isReference ? property->GetRefProperty() : nullptr);
    if (clone && watch.IsAlive())
        clone->SetPropertyMinMax(property->GetPropertyMin(), property->GetPropertyMax());
    return clone;
}

void KObject::CloneUserProperties(KObject* source) {
    // The count is taken once, so an object that clones its own properties does not go on to clone
    // the clones. If some vanish on the way, GetUserProperty gives null, which CloneUserProperty
    // accepts.
    const int count = source ? source->GetUserPropertyCount() : 0;
    KPlugWatch watch(this, source);
    for (int i = 0; i < count && watch.IsAlive(); ++i)
        CloneUserProperty(source->GetUserProperty(i));
}

int KObject::GetUserReferencePropertyIndexBasedOnOriginal(KProperty* original) {
    // The last match wins. The result counts user properties alone, so it fits GetUserProperty but
    // not GetProperty; -1 means none.
    int index = GetUserPropertyCount() - 1;
    while (index >= 0 && GetUserProperty(index)->GetRefProperty() != original)
        --index;
    return index;
}

KProperty* KObject::GetUserReferencePropertyBasedOnOriginal(KProperty* original) {
    // Also searches from the end, but goes by the connection itself and gives the property instead
    // of an index.
    for (int i = GetPropertyCount() - 1; i >= 0; --i) {
        if (GetProperty(i)->IsUserProperty() && GetProperty(i)->IsConnectedSrc(original))
            return GetProperty(i);
    }
    return nullptr;
}

// Transfers.

void KObject::TransferPropertiesFrom(KObject& source, kPropertiesTransferType kinds) {
    // The order matters: cloning comes before the transfer of user properties, so a property
    // cloned here can receive its values in the same call. Any step may end one of the objects,
    // hence the test before the next.
    KPlugWatch watch(this, &source);
    if (kinds & kTransferStatic)
        TransferStaticPropertiesFrom(source);
    if ((kinds & kTransferConnections) && watch.IsAlive())
        TransferConnectionPropertiesFrom(source);
    if ((kinds & kCloneUser) && watch.IsAlive())
        CloneUserProperties(&source);
    if ((kinds & kTransferUser) && watch.IsAlive())
        TransferUserPropertiesFrom(source);
}

/// Position by position; where the names differ, the name decides.
template <typename Copy> void KObject::TransferPlainPropertiesFrom(KObject& source, Copy copy) {
    // The source's class has to be one that this object also is; with any other class, or with the
    // object itself, nothing is copied.
    if (&source == this || !Is(source.GetClassId()))
        return;
    KPlugWatch watch(this, &source);
    // Copying may change either list, so the counts are read again on each round. Only places that
    // both lists have are visited.
    for (int i = 0; watch.IsAlive() && i < std::min(GetPropertyCount(), source.GetPropertyCount()); ++i) {
        KProperty* from = source.GetProperty(i);
        KProperty* to = GetProperty(i);
        if (from->IsAnimatable() || to->IsAnimatable())
            continue;
        // With "A", "B" in the source and "A", "C", "B" here, the second place differs and "B" is
        // searched by name. Equal names at equal places, the usual case for one class, need no
        // search.
        if (std::strcmp(from->GetPropertyName(), to->GetPropertyName()) != 0)
            to = FindPropertyByName(from->GetPropertyName());
        if (to)
            copy(*to, from);
    }
}

void KObject::TransferStaticPropertiesFrom(KObject& source) {
    TransferPlainPropertiesFrom(source, [](KProperty& to, KProperty* from) { to.CopyAnimationFrom(from); });
}

void KObject::TransferConnectionPropertiesFrom(KObject& source) {
    TransferPlainPropertiesFrom(source, [](KProperty& to, KProperty* from) { to.CopyConnectionsFrom(from); });
}

void KObject::TransferUserPropertiesFrom(KObject& source) {
    if (&source == this || !Is(source.GetClassId()))
        return;
    KPlugWatch watch(this, &source);
    for (int i = 0; watch.IsAlive() && i < source.GetPropertyCount(); ++i) {
        KProperty* from = source.GetProperty(i);
        // User properties may stand in any order, so they are matched by name throughout. A
        // property of that name that is not a user property is left alone.
        KProperty* to = from->IsUserProperty() ? FindPropertyByName(from->GetPropertyName()) : nullptr;
        if (to && to->IsUserProperty())
            to->CopyAnimationFrom(from);
    }
}

bool GetPropertyOwnerList(KArrayTemplate<KProperty*>& properties, KArrayTemplate<KObject*>& owners) {
    // Owners already in the array stay and are not added again, so the result tells whether this
    // call has found at least one new owner, not whether there are any.
    const int count = owners.GetCount();
    for (int i = 0; i < properties.GetCount(); ++i)
        owners.AddUnique(properties[i]->GetOwnerObject());
    return owners.GetCount() > count;
}

} // namespace ozaplugins_200602_KBaselib
