/*
 * Keeps a character's rig in step across three places: its slots by body part, the records that
 * nodes hold of the slots they stand in, and the object lists of its property handler. SetLinkNode
 * changes slot and record together; SetCharacterLink adds the slot's other fields and, on request,
 * the list. A node that leaves goes the other way, from LeaveCharacters into ReleaseNode. The
 * input is stored only in the handler's lists, and its type is worked out from the object found
 * there. Since a list change tells others, who may end the character, methods with further steps
 * check a KPlugWatch before going on.
 */
#include "ozafilesdk/constraints/kozacharacter.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The kinds of objects that an input may be, by its type.
constexpr KOzaObject::ENameSpace kInputNameSpaces[] = {
    KOzaObject::eActorNameSpace, KOzaObject::eCharacterNameSpace, KOzaObject::eControlSetPlugNameSpace};

} // namespace

// Life.

KOzaCharacter::KOzaCharacter(KOzaSdkManager& manager, const char* name)
    : KOzaConstraint(manager, name), mControlSet(*this), mProperties(new KOzaCharacterProperties(*this)) {
    Init();
    mProperties->SetObjectName(name);
}

// Takes the character out of the nodes' records; a node that lives longer would otherwise call
// ReleaseNode on a character that is gone.
KOzaCharacter::~KOzaCharacter() {
    for (int i = 0; i < kCharacterNodeCount; ++i)
        SetLinkNode(ECharacterNodeId(i), nullptr);
    mProperties->Destroy();
}

KOzaCharacter& KOzaCharacter::operator=(const KOzaCharacter& source) {
    if (this == &source)
        return *this;
    // Whoever hears of a step may end one of the two.
    KPlugWatch watch(mProperties, source.mProperties);
    KOzaConstraint::operator=(source);
    // A source without input gives type 4 and a null object. SetInput ignores both, so the old
    // input stays.
    if (watch.IsAlive())
        SetInput(source.GetInputType(), source.GetInputObject());
    // Connecting has read the plug, which may hold what the source's control set was before.
    if (watch.IsAlive() && source.GetInputType() == eCharacterInputControlSet && source.GetControlSetPlug() &&
        !source.mControlSet.IsInPlug(*source.GetControlSetPlug()))
        mControlSet.Reset();
    KOzaCharacterLink link;
    for (int i = 0; i < kCharacterNodeCount && watch.IsAlive(); ++i) {
        // A source part with a template name but no node also passes, and then takes the target's
        // node out of the slot.
        if (source.GetCharacterLink(ECharacterNodeId(i), &link))
            SetCharacterLink(ECharacterNodeId(i), link, true);
    }
    if (!watch.IsAlive())
        return *this;
    mFilterSet = source.mFilterSet;
    mControlSet.CopyFrom(source.mControlSet, [](KOzaNode* node) { return node; });
    mProperties->CopySettingsFrom(*source.mProperties);
    return *this;
}

void KOzaCharacter::CopyRigFrom(const KOzaCharacter& source,
                                const std::function<KOzaNode*(KOzaNode*)>& getCopy) {
    // A plug brings the nodes of its own scene.
    KPlugWatch watch(mProperties, source.mProperties);
    SetInput(source.GetInputType(), source.GetInputObject());
    if (watch.IsAlive() && source.GetInputType() == eCharacterInputControlSet)
        mControlSet.Reset();

    KOzaCharacterLink link;
    for (int i = 0; i < kCharacterNodeCount && watch.IsAlive(); ++i) {
        const ECharacterNodeId id{i};
        KOzaNode* copy = source.GetLinkNode(id) ? getCopy(source.GetLinkNode(id)) : nullptr;
        if (!copy)
            continue;
        // Cannot fail, since the part has a node. Without a template name, the new slot counts as
        // empty once its node is released.
        source.GetCharacterLink(id, &link);
        link.mNode = copy;
        link.mTemplateName = "";
        SetCharacterLink(id, link, true);
    }
    if (!watch.IsAlive())
        return;

    mFilterSet = source.mFilterSet;
    mControlSet.CopyFrom(source.mControlSet, getCopy);
    // CopyFrom leaves the locks alone, so they are carried over separately.
    mControlSet.SetLockTransform(source.mControlSet.GetLockTransform());
    mControlSet.SetLock3DPick(source.mControlSet.GetLock3DPick());
    mProperties->CopySettingsFrom(*source.mProperties);
    if (watch.IsAlive())
        UpdateDefaultTakeFromProperties();
}

void KOzaCharacter::Reset() {
    SetInitialName("");
    for (int i = 0; i < kCharacterNodeCount; ++i) {
        // Has to come before the link is freed: the old node is read from the link, and its record
        // must go too.
        SetLinkNode(ECharacterNodeId(i), nullptr);
        mLinks[i].reset();
    }
    mControlSet.Reset();

    // Whoever hears of an emptied list may end the character.
    KPlugWatch watch(mProperties);
    for (int i = 0; i < kCharacterNodeCount && watch.IsAlive(); ++i)
        mProperties->SetLinkListNode(ECharacterNodeId(i), nullptr);
}

KStringList KOzaCharacter::GetTypeFlags() {
    KStringList flags;
    flags.Add("Character");
    return flags;
}

// The body parts.

KOzaCharacterLink& KOzaCharacter::GetOrCreateLink(ECharacterNodeId id) {
    if (!mLinks[id])
        mLinks[id].reset(new KOzaCharacterLink);
    return *mLinks[id];
}

void KOzaCharacter::SetLinkNode(ECharacterNodeId id, KOzaNode* node) {
    KOzaNode* old = GetLinkNode(id);
    // Also keeps a node from being recorded twice for one slot, and makes no link when an empty
    // slot is set to null.
    if (node == old)
        return;
    // The first 0 is the kind that means a body part. LeaveCharacters hands the same numbers back
    // to ReleaseNode, which passes other kinds to the control set.
    if (old)
        old->RemoveCharacterLink(this, 0, id, 0);
    GetOrCreateLink(id).mNode = node;
    if (node)
        node->AddCharacterLink(this, 0, id, 0);
}

bool KOzaCharacter::SetCharacterLink(ECharacterNodeId id, const KOzaCharacterLink& link,
                                     bool updateProperty) {
    if (!IsCharacterNode(id))
        return false;
    // Must precede the assignment below, which overwrites mNode: SetLinkNode needs the old node to
    // remove its record.
    SetLinkNode(id, link.mNode);
    // Only an assignment copies limits: those of a joint would stay the joint's own.
    GetOrCreateLink(id) = link;

    // The last step, since it tells others.
    if (updateProperty)
        mProperties->SetLinkListNode(id, link.mNode);
    return true;
}

bool KOzaCharacter::GetCharacterLink(ECharacterNodeId id, KOzaCharacterLink* link) const {
    // A link with only a template name still answers true, so callers must expect a null mNode.
    if (!IsCharacterNode(id) || !mLinks[id] || (!mLinks[id]->mNode && mLinks[id]->mTemplateName.IsEmpty()))
        return false;
    if (link)
        *link = *mLinks[id];
    return true;
}

KArrayTemplate<KOzaNode*> KOzaCharacter::GetNodes() const {
    KArrayTemplate<KOzaNode*> nodes = mControlSet.GetNodes();
    for (int i = 0; i < kCharacterNodeCount; ++i) {
        if (KOzaNode* node = GetLinkNode(ECharacterNodeId(i)))
            nodes.Add(node);
    }
    return nodes;
}

void KOzaCharacter::ReleaseNode(int kind, int index, int subIndex) {
    if (kind != 0)
        mControlSet.ReleaseNode(kind, index, subIndex);
    else if (IsCharacterNode(index) && mLinks[index])
        mLinks[index]->mNode = nullptr;
}

void KOzaNode::LeaveCharacters() {
    while (mCharacterLinks.GetCount() > 0) {
        // The record is taken off before the call, so the list shrinks with each round and the
        // loop ends.
        const KOzaLinkToCharacter link = mCharacterLinks.RemoveLast();
        if (link.Character)
            link.Character->ReleaseNode(link.Type, link.Index, link.SubIndex);
    }
}

// The input.

void KOzaCharacter::SetInput(ECharacterInputType type, KOzaObject* object) {
    // The range is checked before type serves as an index. eCharacterInputNone is 4, above the
    // last kind, 2, and is turned away here.
    if (!object || object == this || type < 0 || type > eCharacterInputControlSet ||
        object->GetNameSpace() != kInputNameSpaces[type] || !object->GetPropertyHandler())
        return;

    // An actor has no list of its own and goes into SourceObject alone; a control-set plug goes
    // into SourceObject and ControlSet. The list of the kind not chosen is left as it was, so
    // ControlSet may still hold a plug when a character is the input.
    KPropertyObjectList* const typedLists[] = {nullptr, &mProperties->Character, &mProperties->ControlSet};
    KPlugWatch watch(mProperties, object->GetPropertyHandler());
    for (KPropertyObjectList* list : {&mProperties->SourceObject, typedLists[type]}) {
        if (list && watch.IsAlive())
            list->Clear();
        if (list && watch.IsAlive())
            list->Add(object->GetPropertyHandler());
    }
}

ECharacterInputType KOzaCharacter::GetInputType() const {
    const KOzaObject* object = GetInputObject();
    for (const ECharacterInputType type :
         {eCharacterInputActor, eCharacterInputCharacter, eCharacterInputControlSet}) {
        if (object && object->GetNameSpace() == kInputNameSpaces[type])
            return type;
    }
    return eCharacterInputNone;
}

KOzaObject* KOzaCharacter::GetInputObject() const {
    return GetKOzaObjectOf(mProperties->SourceObject.GetAt(0));
}

KOzaControlSetPlug* KOzaCharacter::GetControlSetPlug() const {
    return GetKOzaObjectOf<KOzaControlSetPlug>(mProperties->ControlSet.GetAt(0));
}

} // namespace ozaplugins_200602
