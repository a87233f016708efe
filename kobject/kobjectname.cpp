/*
 * Splits, composes and changes the names of objects. A full name is put together on request from
 * the class group, the prefixes collected along the chain of prefix parents and the object's own
 * name; the result is kept in mFullName until the object is marked dirty or may depend on a
 * parent. The setters go through ChangeName, which announces the change, stores the text, marks
 * the names dirty and announces again. Listeners can destroy the object during any announcement,
 * so a KPlugWatch is asked before the object is used further.
 */
#include "kobject/kobject.h"

#include "kbaselib/kaddressmap.h"
#include "kobject/kentity.h"

#include <cstring>
#include <utility>

namespace ozaplugins_200602_KBaselib {

// Goes up when an object carrying kNameListed is marked dirty, also when that happens through a
// parent's prefix, so a changed value tells that a listed name may be out of date.
constinit int KObject::ListedNameChangeCount = 0;

// Full names.

namespace {

/// Cuts the text before the last separator off the rest. The search steps over two characters at a time, so
/// of several colons in a row the first ones count.
KString CutBeforeLast(const char*& rest, const char* separator, int step) {
    // With "::" and a step of 2, "a:::b" is found at the first colon and not again from the third,
    // which gives "a" and leaves ":b". The step must not exceed the separator's length, or the
    // search could start behind the end of the text.
    const char* last = nullptr;
    for (const char* found = std::strstr(rest, separator); found;
         found = std::strstr(found + step, separator))
        last = found;
    // Without a separator the rest stays where it is, so a part that is absent comes out empty and
    // the next cut sees the whole text.
    if (!last)
        return KString();
    const KString part(rest, static_cast<int>(last - rest));
    rest = last + std::strlen(separator);
    return part;
}

bool IsEmptyText(const char* text) { return !text || !*text; }

} // namespace

// The longest separator has to be cut first, since ":::" also contains "::" and ":".
// "E:::G::p:q:n" gives entity "E", group "G", prefix "p:q" and name "n"; the prefix keeps its
// inner colon because the last single colon decides.
bool ExtractNameParts(const char* fullName, KString& entity, KString& group, KString& prefix, KString& name) {
    // The parts are cut from a copy, so fullName may be the text of one of the four results.
    const KString copy(fullName);
    const char* rest = copy.ToChars();
    entity = CutBeforeLast(rest, ":::", 2);
    group = CutBeforeLast(rest, "::", 2);
    prefix = CutBeforeLast(rest, ":", 1);
    name = rest;
    return true;
}

// The reverse of ExtractNameParts without the entity, which is ignored. Group "G", prefix "p:q"
// and name "n" give "G::p:q:n"; an empty or null group or prefix also leaves out its separator.
KString MakeFullName(const char*, const char* group, const char* prefix, const char* name) {
    KString fullName;
    if (!IsEmptyText(group))
        fullName = fullName + group + "::";
    if (!IsEmptyText(prefix))
        fullName = fullName + prefix + ":";
    return fullName + name;
}

void MakeFullEntityName(KObject*, KString& out) { out = ""; }

void ConcatPrefixes(KString& out, const char* parentPrefix, const char* ownPrefix) {
    // Both inputs are copied before out is written, because callers pass the same string as input
    // and result.
    const KString parent(parentPrefix);
    const KString own(ownPrefix);
    const bool ownBeginsWithColon = *own.ToChars() == ':';
    // Parent "a" with own "b" or ":b" gives "a:b". An own prefix that already contains the parent
    // followed by a colon, such as "a:b", is taken alone, so the parent is not put in twice.
    if (!parent.IsEmpty() && !std::strstr(own, parent + ":"))
        out = parent + (own.IsEmpty() || ownBeginsWithColon ? "" : ":") + own;
    else
        out = own.ToChars() + (ownBeginsWithColon ? 1 : 0);

    // One colon at the end is dropped, because MakeFullName adds its own: parent "a" with own "b:"
    // becomes "a:b".
    const int length = out.GetLen();
    if (length > 0 && out.ToChars()[length - 1] == ':')
        out = KString(out.ToChars(), length - 1);
}

KString& KObject::ExtractUniqueChildPrefix(const KString& parentPath, const KString& childPrefix,
                                           KString& out) {
    // The longest leading part of the child's prefix that the parent path ends with.
    const char* path = parentPath;
    // For the path "x:a:b" and the prefix "a:b:c", the whole prefix does not end the path, but
    // "a:b" does, so "c" remains.
    const char* prefix = childPrefix;
    const int pathLength = parentPath.GetLen();
    int length = childPrefix.GetLen();
    const auto endsPath = [&] {
        return length <= pathLength && std::strncmp(path + pathLength - length, prefix, length) == 0;
    };
    while (length > 0 && !endsPath()) {
        // The first decrement leaves the colon or the end where the last attempt stopped; without
        // it the inner loop would stay there and the outer one would not end.
        --length;
        while (length > 0 && prefix[length] != ':')
            --length;
    }

    // Nothing shared leaves the whole prefix, a shared front part is dropped together with its
    // colon, and a prefix shared entirely leaves an empty text.
    const KString rest(length == 0 ? prefix : length < childPrefix.GetLen() ? prefix + length + 1 : "");
    return out = rest;
}

// The fields. An empty text is kept as no string at all.

void KObject::SetNameField(NameField field, const char* text) {
    // Without memory the text stays as it is.
    KString* copy = nullptr;
    // The copy is made before the old string is deleted, so text may point into the very field
    // being replaced.
    if (text && *text) {
        copy = new KString(text);
        if (!copy || !copy->IsOK())
            return delete copy;
    }
    delete std::exchange(this->*field, copy);
}

// The result is not null, and it points into the field, so it holds only until that field is set
// again.
const char* KObject::GetNameField(NameField field) const {
    return this->*field ? (this->*field)->ToChars() : "";
}

const char* KObject::GetObjectName() { return GetNameField(&KObject::mName); }
const char* KObject::GetObjectOriginalName() { return GetNameField(&KObject::mOriginalName); }
const char* KObject::GetObjectPrefixName() { return GetNameField(&KObject::mPrefix); }
const char* KObject::GetObjectOriginalPrefixName() { return GetNameField(&KObject::mOriginalPrefix); }

// Composed names.

KObject* KObject::GetPrefixParent() {
    // K_CLASS_ANY stands for an object that takes no prefix from parents. Of several parents of
    // the class, the first destination counts.
    const int classId = GetPrefixClassId();
    return classId != K_CLASS_ANY && GetDstCount(classId) > 0 ? Cast(GetDst(0, classId)) : nullptr;
}

KString KObject::GetFullPrefix(NameField field) {
    if (!GetPrefixParent())
        return KString(GetNameField(field));

    // Go up as far as there are parents, which may stand in a ring, and join from the top down.
    KArrayTemplate<KObject*> path;
    KAddressMap<KObject> seen;
    for (KObject* object = this; object && !seen.Contains(object); object = object->GetPrefixParent()) {
        if (path.Add(object) < 0 || !seen.Set(object))
            break;
    }
    if (path.GetCount() == 0)
        return KString(GetNameField(field));
    // The path runs from the object up to the top, so the last entry comes first: own prefixes
    // "c", "b" and "a" from bottom to top give "a", then "a:b", then "a:b:c".
    KString prefix(path.RemoveLast()->GetNameField(field));
    while (path.GetCount() > 0)
        ConcatPrefixes(prefix, prefix, path.RemoveLast()->GetNameField(field));
    return prefix;
}

KString KObject::GetObjectFullPrefixName() { return GetFullPrefix(&KObject::mPrefix); }
KString KObject::GetObjectFullOriginalPrefixName() { return GetFullPrefix(&KObject::mOriginalPrefix); }

KString KObject::ComposeFullName(NameField prefix, NameField name) {
    return MakeFullName(nullptr, GetClassGroupName(), GetFullPrefix(prefix), GetNameField(name));
}

// The pointer belongs to the object and may be replaced by a later call, so a caller that keeps
// the name across changes needs a copy.
const char* KObject::GetObjectFullName() {
    // With a prefix parent, the name also changes when a parent does. The text stays in place while it is the
    // same.
    if (mFullNameDirty || GetPrefixClassId() != K_CLASS_ANY) {
        const KString fullName = ComposeFullName(&KObject::mPrefix, &KObject::mName);
        if (fullName != GetNameField(&KObject::mFullName))
            SetNameField(&KObject::mFullName, fullName);
        mFullNameDirty = false;
    }
    return GetNameField(&KObject::mFullName);
}

KString KObject::GetObjectFullOriginalName() {
    return ComposeFullName(&KObject::mOriginalPrefix, &KObject::mOriginalName);
}

KString KObject::GetObjectLabelName(bool fullPrefix) {
    const KString prefix = fullPrefix ? GetObjectFullPrefixName() : KString(GetObjectPrefixName());
    return MakeFullName(nullptr, nullptr, prefix, GetObjectName());
}

KString KObject::GetObjectReferenceName() { return KString(GetObjectFullName()); }

const char* KObject::GetObjectEntityName() {
    KEntity* entity = GetEntity();
    return entity ? entity->GetObjectFullName() : "";
}

// A full name contains the prefixes of the parents but not their names. A change of name therefore
// concerns this object alone, while a change of prefix has to reach the children below it.
void KObject::SetDirtyName(bool recursive) {
    mFullNameDirty = true;
    if (GetObjectStatusFlag(kNameListed))
        ++ListedNameChangeCount;
    const int classId = GetPrefixClassId();
    if (!recursive || classId == K_CLASS_ANY)
        return;
    for (KObject* child : GetSources<KObject>(classId))
        child->SetDirtyName(true);
}

void KObject::RecursiveNotifyChildPrefixModification(const char* text, kPlugAction action) {
    KPlugWatch watch(this);
    PlugStateNotify(nullptr, action, this, text, nullptr, 0);
    // A listener may have destroyed the object just now; K_CLASS_ANY then stands in for its class
    // and ends the walk before any member is touched.
    const int classId = watch.IsAlive() ? GetPrefixClassId() : K_CLASS_ANY;
    if (classId == K_CLASS_ANY)
        return;
    for (KObject* child : GetSources<KObject>(classId))
        child->RecursiveNotifyChildPrefixModification(text, action);
}

// Setting names. The texts told are copies: the given one may be the object's own, and the old one is
// replaced before the last notification.

bool KObject::ChangeName(kEntityEventType before, kEntityEventType after, const KString& given,
                         kPlugAction action, const KString& text, const KString& previous,
                         std::initializer_list<NameField> fields) {
    KPlugWatch watch(this);
    EntityNotify(before, nullptr, given, -1);
    if (watch.IsAlive())
        PlugStateNotify(nullptr, action, this, text.ToChars(), previous.ToChars(), 0);

    // A listener that has named the object in the meantime has the last word.
    if (!watch.IsAlive() || previous != GetNameField(*fields.begin()))
        return false;

    // The entity is told while the fields still hold the old text.
    if (KEntity* entity = GetEntity())
        entity->NameChanges(this);
    // The first field must be the one whose text was given as previous, since that is how a change
    // by a listener is noticed above.
    for (const NameField field : fields)
        SetNameField(field, text);
    SetDirtyName(action == kPlugPrefixBefore);
    EntityNotify(after, nullptr, given, -1);
    const bool isUniqueName = after == kEntityUniqueNameAfter || after == kEntityUniquePrefixAfter;
    if (KEntity* entity = watch.IsAlive() && isUniqueName ? GetEntity() : nullptr)
        entity->UniqueNameChanged(this);
    // The answer tells the setter whether it may still send its own closing notification.
    return watch.IsAlive();
}

void KObject::SetObjectName(const char* name) {
    if (std::strcmp(name, GetObjectName()) == 0)
        return;
    // A name that is empty or made of spaces becomes "1"; one such as " a" is kept with its space.
    const KString newName(name[std::strspn(name, " ")] ? name : "1");
    const KString oldName(GetObjectName());
    if (ChangeName(kEntityNameBefore, kEntityNameAfter, newName, kPlugNameBefore, newName, oldName,
                   {&KObject::mName, &KObject::mOriginalName}))
        PlugStateNotify(nullptr, kPlugNameAfter, this, newName.ToChars(), oldName.ToChars(), 0);
}

void KObject::SetObjectUniqueName(const char* name) {
    if (*GetObjectName() && std::strcmp(name, GetObjectName()) == 0)
        return;
    const KString newName(name);
    // The original name is left alone, so it still tells what the object was called before it was
    // made unique.
    if (ChangeName(kEntityUniqueNameBefore, kEntityUniqueNameAfter, newName, kPlugNameBefore, newName,
                   KString(GetObjectName()), {&KObject::mName}))
        PlugStateNotify(nullptr, kPlugNameAfter, this, newName.ToChars(), nullptr, 0);
}

/// The prefix without what the prefix parent already gives.
KString KObject::RemoveParentPrefix(const KString& prefix) {
    KObject* parent = GetPrefixParent();
    if (!parent)
        return prefix;
    // With the parent prefix "a:b", "a:b:c" becomes "c" and "a:b" becomes empty, but "a:bc" stays
    // whole because the match has to end at a colon or at the end of the text.
    const KString parentPrefix = parent->GetObjectFullPrefixName();
    const int length = parentPrefix.GetLen();
    if (std::strncmp(prefix, parentPrefix, length) != 0)
        return prefix;
    const char* rest = prefix.ToChars() + length;
    return *rest && *rest != ':' ? prefix : KString(rest + std::strspn(rest, ":"));
}

void KObject::SetObjectPrefixName(const char* prefix) {
    // Both fields have to agree before the call is skipped: SetObjectUniquePrefixName may have
    // changed mPrefix alone, and mOriginalPrefix would then keep its older text.
    if (std::strcmp(prefix, GetObjectPrefixName()) == 0 &&
        std::strcmp(prefix, GetObjectOriginalPrefixName()) == 0)
        return;
    const KString given(prefix);
    const KString newPrefix = RemoveParentPrefix(given);
    if (ChangeName(kEntityPrefixBefore, kEntityPrefixAfter, given, kPlugPrefixBefore, newPrefix,
                   KString(GetObjectPrefixName()), {&KObject::mPrefix, &KObject::mOriginalPrefix}))
        RecursiveNotifyChildPrefixModification(newPrefix, kPlugPrefixModified);
}

void KObject::SetObjectUniquePrefixName(const char* prefix) {
    if (*GetObjectPrefixName() && std::strcmp(prefix, GetObjectPrefixName()) == 0)
        return;
    const KString newPrefix(prefix);
    if (ChangeName(kEntityUniquePrefixBefore, kEntityUniquePrefixAfter, newPrefix, kPlugPrefixBefore,
                   newPrefix, KString(GetObjectPrefixName()), {&KObject::mPrefix}))
        RecursiveNotifyChildPrefixModification(newPrefix, kPlugPrefixModified);
}

void KObject::SetObjectFullName(const char* fullName) {
    KString entity, group, prefix, name;
    ExtractNameParts(fullName, entity, group, prefix, name);
    // The entity and group parts are not used. Setting the prefix runs listeners, which may end
    // the object before its name is set.
    KPlugWatch watch(this);
    SetObjectPrefixName(prefix);
    if (watch.IsAlive())
        SetObjectName(name);
}

} // namespace ozaplugins_200602_KBaselib
