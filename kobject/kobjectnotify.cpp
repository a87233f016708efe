/*
 * Carries news of connections, states and data from plugs to the object's own hooks, its entity,
 * its parents and its listeners. PlugNotify turns a connection action into a list event for the
 * hooks, which may refuse it, and then passes the action to the entity and the base class. Changes
 * to the children go on through ChildrenListNotify and EntityNotify, which also tells the parents.
 * A receiver may destroy the object or its partner, so the steps between notifications are guarded
 * by KPlugWatch.
 */
#include "kobject/kobject.h"

#include "kobject/kentity.h"

#include <utility>

namespace ozaplugins_200602_KBaselib {

KObjectTreeEvent::KObjectTreeEvent(KPlug* plug, KObject* object, KObject* other, kObjectListEvent event)
    : KEventBase(kEventType), Plug(plug), Object(object), Other(other), ListEvent(event) {}

// From plugs to the object.

bool KObject::PlugNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, int index, KPlug* other,
                         kConnectionType type, KPlug* extra) {
    // The record is updated first, so the hooks and the entity called below get the right answer
    // from IsInReplace: yes from the begin on, no longer at the end.
    RecordReplacement(action, plug, other, extra);

    // Once a listener has destroyed what the notification is about, nobody else can be told of it.
    KPlugWatch watch(this, plug, other, extra);
    if (!NotifyConnection(action, plug, Cast(other), index) || !watch.IsAlive())
        return false;
    KEntity* entity = GetEntity();
    if (entity && !entity->EntityPlugNotify(callstack, action, plug, index, other, type, extra))
        return false;
    return watch.IsAlive() && KPlug::PlugNotify(callstack, action, plug, index, other, type, extra);
}

void KObject::RecordReplacement(kPlugAction action, KPlug* plug, KPlug* other, KPlug* replacement) {
    if (action == kPlugReplaceOfSrcBegin || action == kPlugReplaceOfDstBegin) {
        // The list exists only while a replacement is under way. Without memory for it the
        // replacement goes on unrecorded, and IsInReplace answers false.
        if (!mReplacements)
            mReplacements = new KArrayTemplate<KReplaceActionInfo>(2);
        if (mReplacements)
            mReplacements->Add(
                KReplaceActionInfo(plug, other, replacement, action == kPlugReplaceOfSrcBegin));
        return;
    }
    if (!mReplacements || (action != kPlugReplaceOfSrcEnd && action != kPlugReplaceOfDstEnd))
        return;
    // The newest record is tried first, so when replacements of the same plugs are nested, an end
    // closes the begin that came last.
    for (int i = mReplacements->GetCount() - 1; i >= 0; --i) {
        // The other end may have gone in the meantime.
        const KReplaceActionInfo& info = (*mReplacements)[i];
        if (info.Plug == plug && (info.Other == other || !other) &&
            info.IsSrc == (action == kPlugReplaceOfSrcEnd)) {
            mReplacements->RemoveAt(i);
            break;
        }
    }
    if (mReplacements->GetCount() == 0)
        delete std::exchange(mReplacements, nullptr);
}

bool KObject::IsInReplace(KPlug* plug, KPlug* other) {
    // The two plugs may be given in either order, and it does not matter which side is being
    // replaced. The plug that takes the place is not compared.
    for (int i = 0; mReplacements && i < mReplacements->GetCount(); ++i) {
        const KReplaceActionInfo& info = (*mReplacements)[i];
        if ((info.Plug == plug && info.Other == other) || (info.Plug == other && info.Other == plug))
            return true;
    }
    return false;
}

/// Tells the object's own hooks about a connection; their answer may refuse it.
bool KObject::NotifyConnection(kPlugAction action, KPlug* plug, KObject* other, int index) {
    if (!other) {
        // Without an object at the other end, only the begin and end of a larger change reach the
        // hook; any other action is accepted as it is.
        if (action == kPlugChangeBegin || action == kPlugChangeEnd)
            return ObjectTreeNotify(plug, action == kPlugChangeBegin ? kListChangeBegin : kListChangeEnd,
                                    nullptr, index);
        return true;
    }

    // What happens to the sources concerns children, what happens to the destinations parents.
    kObjectListEvent event;
    switch (action) {
    case kPlugConnectSrcBefore:
    case kPlugConnectDstBefore:
        event = kListAddBefore;
        break;
    case kPlugConnectSrcAfter:
    case kPlugConnectDstAfter:
        event = kListAdded;
        break;
    case kPlugDisconnectSrcBefore:
    case kPlugDisconnectDstBefore:
        event = kListRemoveBefore;
        break;
    case kPlugDisconnectSrcAfter:
    case kPlugDisconnectDstAfter:
        event = kListRemoved;
        break;
    case kPlugMoveBefore:
        // Only a move among the object's own sources is a move of children; one in the list of a
        // property is accepted without telling the hooks.
        return plug != this || ChildrenListNotify(kListMoveBefore, other, index);
    case kPlugMoveAfter:
        return plug != this || ChildrenListNotify(kListMoved, other, index);
    default:
        return true;
    }

    // This relies on the numbering of kPlugAction: the source actions handled above must have even
    // values and the destination actions odd ones. A new value put between them would turn
    // children into parents.
    const bool isSrc = action % 2 == 0;
    if (plug == this && !isSrc)
        return ParentListNotify(event, other, index);
    if (plug == this) {
        KPlugWatch watch(this, other);
        // Listeners of the tree hear of the child before the children hook does, and their answer
        // is not used. They may end either object, in which case the action counts as refused.
        ObjectTreeNotify(this, event, other, index);
        return watch.IsAlive() && ChildrenListNotify(event, other, index);
    }
    // From here on the plug is one of the object's properties. Only its sources are reported, and
    // their removal is kept quiet while the object is being destructed.
    if (!isSrc || (event == kListRemoved && GetObjectStatusFlag(kBeingDestructed)))
        return true;
    return ObjectTreeNotify(plug, event, other, index);
}

bool KObject::PlugStateNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                              const void* previous, int value) {
    if (KEntity* entity = GetEntity()) {
        // The entity comes before the base class and may destroy the object or the plug; false
        // then tells the caller that one of them is gone.
        const KPlugWatch watch(this, plug);
        entity->EntityPlugStateNotify(callstack, action, plug, data, previous, value);
        if (!watch.IsAlive())
            return false;
    }
    return KPlug::PlugStateNotify(callstack, action, plug, data, previous, value);
}

bool KObject::PlugDataNotify(KPlugCallstack* callstack, kPlugAction action, KPlug* plug, const void* data,
                             const void* previous, int value) {
    if (KEntity* entity = GetEntity()) {
        const KPlugWatch watch(this, plug);
        entity->EntityPlugDataNotify(callstack, action, plug, data, previous, value);
        if (!watch.IsAlive())
            return false;
    }
    return KPlug::PlugDataNotify(callstack, action, plug, data, previous, value);
}

void KObject::PlugCleanUp(KPlug* plug) {
    // While the object is being destructed nothing is destroyed from here. The class test also has
    // to come before the cast below.
    if (GetObjectStatusFlag(kBeingDestructed) || !plug->Is(KProperty::ClassId))
        return;
    // A reference property that no longer refers to anything is destroyed, and its owner does it,
    // which need not be this object.
    auto* property = static_cast<KProperty*>(plug);
    if (property->IsReferenceProperty() && !property->GetRefProperty() && property->GetOwnerObject())
        property->GetOwnerObject()->PropertyDestroy(property);
}

// From the object to its entity, its parents and its listeners.

bool KObject::EntityNotify(kEntityEventType event, KObject* object, const char* text, int index) {
    // Listeners of the plug hear of the end before the entity and the parents do.
    if (event == kEntityObjectDestruct)
        PlugStateNotify(nullptr, kPlugDestroyed, this, nullptr, nullptr, 0);

    KPlugWatch watch(this, object);
    if (KEntity* entity = GetEntity())
        entity->EntityNotify(this, event, object, text, index);
    if (!watch.IsAlive())
        return true;
    for (KObject* parent : GetDestinations<KObject>()) {
        // A parent's answer is not used, but its reaction may end the object or its partner, and
        // then the other parents are not told.
        parent->ObjectSetNotify(event, this, object, text);
        if (!watch.IsAlive())
            break;
    }
    // The result is true even when the object is gone, so a caller that goes on needs a watch of
    // its own, as in ChildrenListNotify.
    return true;
}

bool KObject::ObjectSetNotify(kEntityEventType, KObject*, KObject*, const char*) { return false; }

bool KObject::ObjectTransactionBegin() { return EntityNotify(kEntityTransactionBegin, nullptr, nullptr, -1); }
bool KObject::ObjectTransactionEnd() { return EntityNotify(kEntityTransactionEnd, nullptr, nullptr, -1); }

// This and the other empty hooks below answer true, which accepts the change; an answer of false
// makes PlugNotify stop and return false.
bool KObject::ListNotify(KObject*, kObjectListEvent, KObject*, int) { return true; }

bool KObject::ObjectTreeNotify(KPlug* plug, kObjectListEvent event, KObject* object, int) {
    // Events that concern the list of a property are not passed to the listeners. The event lives
    // on the stack, so a listener must not keep its address.
    if (plug == this && mListeners) {
        KObjectTreeEvent treeEvent(plug, this, object, event);
        mListeners->Call(nullptr, &treeEvent);
    }
    return true;
}

bool KObject::ParentListNotify(kObjectListEvent, KObject*, int) { return true; }
bool KObject::PropertyNotify(kObjectListEvent, KProperty*, bool, const char*) { return true; }

bool KObject::ChildrenListNotify(kObjectListEvent event, KObject* child, int index) {
    KPlugWatch watch(this, child);
    switch (event) {
    case kListAddBefore:
        return !child || EntityNotify(kEntityChildConnectBefore, child, nullptr, -1);
    case kListRemoveBefore:
        return !child || EntityNotify(kEntityChildDisconnectBefore, child, nullptr, -1);
    case kListAdded:
        EntityNotify(kEntityChildConnected, child, nullptr, index);
        // The prefix is adjusted between the two notifications, so whoever hears that the children
        // have changed finds the child with its final prefix.
        if (child && watch.IsAlive())
            AdoptPrefix(child);
        return watch.IsAlive() && EntityNotify(kEntityChildrenChanged, child, nullptr, index);
    case kListRemoved:
        // The child has no place in the list any more, so this notification carries -1; the one
        // after it still tells the former index.
        EntityNotify(kEntityChildDisconnected, child, nullptr, -1);
        return watch.IsAlive() && EntityNotify(kEntityChildrenChanged, child, nullptr, index);
    case kListMoveBefore:
        return !child || EntityNotify(kEntityChildMoveBefore, child, nullptr, index);
    case kListMoved:
        return !child || EntityNotify(kEntityChildMoved, child, nullptr, index);
    default:
        return true;
    }
}

/// A child keeps only the part of its prefix that its new parents do not already give it.
void KObject::AdoptPrefix(KObject* child) {
    const int prefixClassId = child->GetPrefixClassId();
    // Prefixes are passed on only where parent and child both belong to the child's prefix class.
    // A child without an original prefix has nothing to shorten.
    if (prefixClassId == K_CLASS_ANY || !*child->GetObjectOriginalPrefixName() || !Is(prefixClassId) ||
        !child->Is(prefixClassId))
        return;

    KString parentPath;
    const KStackItem* visited = nullptr;
    AppendParentPath(prefixClassId, visited, parentPath);
    KString ownPrefix;
    // Under the path "a:b", a child with the original prefix "a:b:c" is left with "c". Its full
    // prefix is then composed to "a:b:c" again, not to "a:b:a:b:c".
    ExtractUniqueChildPrefix(parentPath, KString(child->GetObjectOriginalPrefixName()), ownPrefix);
    child->SetObjectPrefixName(ownPrefix);
}

/// Puts this object's original prefix, and those of its parents, in front of the path.
void KObject::AppendParentPath(int prefixClassId, const KStackItem* visited, KString& path) {
    // The visited chain links the stack entries of the calls above this one, so a ring of parents
    // ends here without any allocation. Its entries are valid only during the recursion.
    if (KStackItem::Contains(visited, this))
        return;
    const KString lowerPath = path;
    // The object's own prefix takes the part of the parent: with "b" here and "a" one level up,
    // the path grows from "b" to "a:b".
    ConcatPrefixes(path, GetObjectOriginalPrefixName(), lowerPath);
    KObject* parent = GetDstCount(prefixClassId) > 0 ? Cast(GetDst(0, prefixClassId)) : nullptr;
    const KStackItem step{this, visited};
    if (parent)
        parent->AppendParentPath(prefixClassId, &step, path);
}

} // namespace ozaplugins_200602_KBaselib
