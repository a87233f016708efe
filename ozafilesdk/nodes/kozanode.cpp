/*
 * Implements a node of the scene's tree: its hierarchy, scene, attribute, targets, character links
 * and takes. The tree is held in the connections of the property handler: children are nodes among
 * its sources, the parent is a node among its destinations. Work on a subtree goes through
 * KOzaNodeWalk, which begins with the node itself. Listeners may destroy nodes while connections
 * or values change, so several methods hold a KPlugWatch and stop when it is no longer alive.
 * MoveToEntity keeps the scene's nodes, its use counts and the attributes in step.
 */
#include "ozafilesdk/nodes/kozanode.h"

#include "kbaselib/knamemap.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

constexpr const char* kMessages[] = {
    "Take node error",
    "Node name clash",
    "Material name clash",
    "Texture name clash",
    "Video name clash",
    "Target node is not a child of this object",
    "Operation with a target of the entity would generate a cyclic graph",
    "Index out of range",
};

} // namespace

// Life.

KOzaNode::KOzaNode(KOzaSdkManager& manager, const char* name)
    : KOzaTakeNodeContainer(manager, name, &mError), mProperties(new KOzaNodeProperties(*this)),
      mError(kMessages, std::size(kMessages)) {
    Init();
    PublishProperties();
}

KOzaNode::~KOzaNode() {
    LeaveCharacters();
    // The attribute is only detached; the node does not delete it.
    if (mAttribute)
        SetNodeAttribute(nullptr);
    mProperties->Destroy();
    if (mEntity)
        mEntity->RemoveNode(this);
    DeleteAndClear(mChildNames);
    delete mCurrentTakeCache;
    delete mDefaultTakeCache;
    delete mLocalState;
    delete mGlobalState;
}

void KOzaNode::Destruct() { mProperties->Destruct(); }

void KOzaNode::Reset() {
    mAxisLength = 1.0;
    mProperties->ResetPivots();
}

KOzaNode& KOzaNode::operator=(const KOzaNode& source) {
    if (this == &source)
        return *this;
    // Whoever hears of the values may destroy both nodes.
    KPlugWatch watch(mProperties, source.mProperties);
    SetTarget(source.GetTarget());
    if (!watch.IsAlive())
        return *this;
    mPostTargetRotation = source.mPostTargetRotation;
    mTargetUpVector = source.mTargetUpVector;

    // An attribute of the same kind is kept and copied into.
    KOzaSdkManager& manager = GetSdkManager();
    const KOzaNodeAttribute* attribute = source.mAttribute;
    if (!attribute || !mAttribute || mAttribute->GetAttributeType() != attribute->GetAttributeType()) {
        KOzaNodeAttribute* old = SetNodeAttribute(attribute ? attribute->CreateSameKind(manager) : nullptr);
        if (old)
            manager.DestroyKOzaNodeAttribute(old);
    }
    // The calls above may have given the source another attribute, so the pointer read earlier
    // counts only while the source still has it.
    if (watch.IsAlive() && attribute && mAttribute && source.mAttribute == attribute)
        mAttribute->CopyFrom(*attribute);
    if (!watch.IsAlive())
        return *this;

    // SetNodeAttribute sets mMultiLayer and mMultiTakeMode from the attribute, so copying them
    // before it would be undone.
    mShadingMode = source.mShadingMode;
    mMultiLayer = source.mMultiLayer;
    mMultiTakeMode = source.mMultiTakeMode;
    mCullingType = source.mCullingType;
    mAxisLength = source.mAxisLength;

    mProperties->CopyPivotsFrom(*source.mProperties);
    mProperties->TransferStaticPropertiesFrom(*source.mProperties);
    if (watch.IsAlive())
        KOzaTakeNodeContainer::operator=(source);
    if (watch.IsAlive())
        InvalidateEvaluation();
    return *this;
}

// Hierarchy.

KOzaNode* KOzaNode::GetParent() const {
    // The parent is nearly always the first destination. A view of the parents alone costs memory, so only a
    // node that many others look at gets one.
    constexpr int kFewDestinations = 8;
    // With 8 destinations or fewer the loop has seen them all and null is final; with 20 and no
    // node among the first 8, the list filtered by class is asked.
    const int count = mProperties->GetDstCount();
    for (int i = 0; i < std::min(count, kFewDestinations); ++i) {
        if (auto* parent = GetKOzaObjectOf<KOzaNode>(mProperties->GetDst(i)))
            return parent;
    }
    return count > kFewDestinations && mProperties->GetDstCount(GetClassID()) > 0
               ? GetKOzaObjectOf<KOzaNode>(mProperties->GetDst(0, GetClassID()))
               : nullptr;
}

// True when the given node is this one or an ancestor of it. The climb succeeds when it meets the
// node, the walk down from the node when it meets this one; whichever runs out first proves the
// opposite. For a childless node the walk ends in the second round.
bool KOzaNode::IsAboveOrSame(const KOzaNode* node) const {
    // Up from here and down from there in turn: new leaves and new roots are both answered at once.
    const KOzaNode* above = this;
    KOzaNodeWalk below(const_cast<KOzaNode*>(node));
    while (above && above != node) {
        const KOzaNode* next = below.NextNode();
        if (!next)
            return false;
        if (next == this)
            return true;
        above = above->GetParent();
    }
    return above != nullptr;
}

bool KOzaNode::AddChild(KOzaNode* child) {
    if (!child)
        return false;
    if (IsAboveOrSame(child)) {
        mError.SetLastErrorID(eCyclicGraph);
        return false;
    }
    if (KOzaNode* parent = child->GetParent()) {
        // Whoever hears of it may destroy both nodes, or move them himself.
        KPlugWatch watch(mProperties, child->mProperties);
        parent->mProperties->DisconnectSrc(child->mProperties);
        // The listeners may have given the child a new parent, or put this node below it, so both
        // checks are repeated. A false here does not bring back the old parent.
        if (!watch.IsAlive() || child->GetParent() || IsAboveOrSame(child))
            return false;
    }
    return mProperties->ConnectSrc(child->mProperties);
}

// The argument comes back even when it was no child, so the result does not tell whether anything
// was disconnected.
KOzaNode* KOzaNode::RemoveChild(KOzaNode* child) {
    if (child)
        mProperties->DisconnectSrc(child->mProperties);
    return child;
}

int KOzaNode::GetChildCount(bool recursive) const {
    if (!recursive)
        return mProperties->GetSrcCount() > 0 ? mProperties->GetSrcCount(GetClassID()) : 0;
    // The walk counts the node itself too, hence the start at -1: two children, one with a child
    // of its own, make 4 steps and the result 3.
    int count = -1;
    for (KOzaNodeWalk walk(const_cast<KOzaNode*>(this)); walk.NextNode();)
        ++count;
    return count;
}

KOzaNode* KOzaNode::GetChild(int index) const {
    return index >= 0 && index < GetChildCount(false)
               ? GetKOzaObjectOf<KOzaNode>(mProperties->GetSrc(index, GetClassID()))
               : nullptr;
}

// FindSrc counts all sources, GetChild only nodes, so the child's index cannot be greater than its
// source position. With the sources material, material, A, B the search for A starts at min(2, 1)
// = 1, meets B and ends at 0. A null child gives -1.
int KOzaNode::GetChildIndex(const KOzaNode* child) const {
    // Only what else the node uses, materials for instance, may stand before the child.
    int index = child ? std::min(mProperties->FindSrc(child->mProperties), GetChildCount() - 1) : -1;
    while (index >= 0 && GetChild(index) != child)
        --index;
    return index;
}

KOzaNode* KOzaNode::GetLastChild() const {
    for (int i = mProperties->GetSrcCount() - 1; i >= 0; --i) {
        if (auto* child = GetKOzaObjectOf<KOzaNode>(mProperties->GetSrc(i)))
            return child;
    }
    return nullptr;
}

KOzaNode* KOzaNode::FindChild(const char* name, bool recursive, bool initial) const {
    const KString searched = KOzaSdkManager::PrefixName("Model::", name);
    KOzaNode* found = nullptr;
    // The index holds current names only, so a search by initial name has to walk. When
    // FindOnlyChild returns true, a null in found is an answer as well: there is no such child.
    if (!initial && FindOnlyChild(searched, recursive, found))
        return found;

    KOzaNodeWalk walk(const_cast<KOzaNode*>(this));
    walk.NextNode();
    while (KOzaNode* node = walk.NextNode()) {
        if (searched == (initial ? node->GetInitialName() : node->GetName()))
            return node;
        if (!recursive)
            walk.SkipChildren();
    }
    return nullptr;
}

/// Asks the scene's index for a node of that name below this one. False when there may be several, of which
/// only the hierarchy tells the first.
bool KOzaNode::FindOnlyChild(const char* name, bool recursive, KOzaNode*& found) const {
    constexpr int kFewNamesakes = 8;
    if (!mEntity)
        return false;
    const KOzaNameIndex& names = mEntity->GetNodeNames();
    // A hit at number 8 means at least nine namesakes; instead of checking each against the
    // hierarchy, the caller then walks.
    if (names.Find(name, kFewNamesakes))
        return false;
    for (int i = 0; auto* namesake = static_cast<KOzaNode*>(names.Find(name, i)); ++i) {
        const bool isBelow =
            recursive ? namesake != this && namesake->IsAboveOrSame(this) : namesake->GetParent() == this;
        // With a second match found is already set, but false tells the caller to ignore it and to
        // walk for the first one.
        if (isBelow && found)
            return false;
        if (isBelow)
            found = namesake;
    }
    return true;
}

int KOzaNode::AddChildName(const char* name) { return mChildNames.Add(new KString(name)); }

const char* KOzaNode::GetChildName(unsigned index) const {
    const KString* name = index < unsigned(mChildNames.GetCount()) ? mChildNames[index] : nullptr;
    return name ? name->ToChars() : nullptr;
}

// The scene.

bool KOzaNode::SetEntity(KOzaEntity* entity, bool makeRoot) {
    // In the same scene nothing happens, even when makeRoot is set.
    if (entity == mEntity)
        return true;
    // The check comes before any change, so a clash leaves node and scene as they were. With
    // makeRoot the names under the scene's present root are compared too.
    const int clash = entity ? FindNameClash(makeRoot ? entity->GetRootNode() : nullptr) : -1;
    if (clash >= 0) {
        mError.SetLastErrorID(clash);
        return false;
    }
    // The order matters: the node leaves its parent, the old root's tree leaves the scene, the
    // scene is cleared, and only then does this tree enter it in MoveToEntity.
    if (entity && makeRoot) {
        if (KOzaNode* parent = GetParent())
            parent->RemoveChild(this);
        if (KOzaNode* root = entity->GetRootNode())
            root->MoveToEntity(nullptr);
        entity->Clear();
        entity->mRoot = this;
    }
    MoveToEntity(entity);
    return true;
}

void KOzaNode::MoveToEntity(KOzaEntity* entity) {
    if (entity == mEntity)
        return;
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();) {
        if (node->mEntity == entity)
            continue;
        // CountUses works on the node's mEntity, so uses are taken back before mEntity changes and
        // counted again after it has.
        if (node->mEntity) {
            node->CountUses(false);
            node->mEntity->RemoveNode(node);
        }
        node->mEntity = entity;
        if (entity) {
            entity->AddNode(node);
            node->CountUses(true);
        }
        if (node->mAttribute)
            node->mAttribute->SetEntity(entity);
    }
}

/// Counts what is connected to the node as used in its scene, or no longer.
void KOzaNode::CountUses(bool isUsed) {
    for (int i = 0; i < mProperties->GetSrcCount(); ++i) {
        KOzaObject* object = GetKOzaObjectOf(mProperties->GetSrc(i));
        // Child nodes are sources as well, but MoveToEntity enters them in the scene with AddNode,
        // not with a use count.
        if (!object || object->GetNameSpace() == eNodeNameSpace)
            continue;
        if (isUsed)
            mEntity->AddUse(*object);
        else
            mEntity->RemoveUse(*object);
    }
}

void KOzaNode::FillUsedObjects(KArrayTemplate<KOzaObject*>& objects) const {
    for (int i = 0; i < mProperties->GetSrcCount(); ++i) {
        if (KOzaObject* object = GetKOzaObjectOf(mProperties->GetSrc(i)))
            objects.Add(object);
    }
    if (mAttribute)
        mAttribute->FillUsedObjects(objects);
}

// Returns the error of the first kind in the table that has a clash, or -1. Both trees are
// searched to the end before the answer: when a material clash is met first and a texture clash
// later, the texture clash is reported.
int KOzaNode::FindNameClash(KOzaNode* root) {
    // In the order in which clashes are reported.
    struct {
        ENameSpace NameSpace;
        EError Error;
        bool HasClash = false;
        KNameMap<KOzaObject> Names{true};
    } kinds[] = {{eNodeNameSpace, eNodeNameClash},
                 {eTextureNameSpace, eTextureNameClash},
                 {eVideoNameSpace, eVideoNameClash},
                 {eMaterialNameSpace, eMaterialNameClash}};

    const auto note = [&](KOzaObject* object) {
        for (auto& kind : kinds) {
            if (object->GetNameSpace() != kind.NameSpace)
                continue;
            const KOzaObject* known = kind.Names.Find(object->GetName());
            if (!known)
                kind.Names.Add(object->GetName(), object);
            // The same object met again, such as a material shared by two nodes, is no clash; a
            // different one with its name is.
            kind.HasClash |= known && known != object;
        }
    };
    for (KOzaNode* top : {this, root}) {
        for (KOzaNodeWalk walk(top); KOzaNode* node = walk.NextNode();) {
            KArrayTemplate<KOzaObject*> objects;
            node->FillUsedObjects(objects);
            note(node);
            for (KOzaObject* object : objects) {
                if (object->GetNameSpace() != eNodeNameSpace)
                    note(object);
            }
        }
    }
    for (const auto& kind : kinds) {
        if (kind.HasClash)
            return kind.Error;
    }
    return -1;
}

// The attribute.

KOzaNodeAttribute* KOzaNode::SetNodeAttribute(KOzaNodeAttribute* attribute) {
    // The result is the attribute that was replaced, which the caller then has to deal with. It is
    // null when there was none or when nothing changes.
    if (attribute == mAttribute)
        return nullptr;
    KOzaNodeAttribute* old = mAttribute;
    mAttribute = attribute;
    if (old) {
        old->UnsetNode();
        old->SetEntity(nullptr);
    }
    if (attribute) {
        // An attribute has one node at a time, so it is taken from its present node before it gets
        // this one.
        if (attribute->GetNode())
            attribute->GetNode()->SetNodeAttribute(nullptr);
        KPlugWatch watch(mProperties);
        attribute->SetNode(*this);
        // SetNode may lead to calls that destroy this node or give it another attribute. The lines
        // below would then write to a dead node or overwrite the modes of the newer attribute.
        if (!watch.IsAlive() || mAttribute != attribute)
            return old;
        attribute->SetEntity(mEntity);
    }
    mMultiLayer = attribute && attribute->GetMultiLayer();
    mMultiTakeMode = attribute ? static_cast<EMultiTakeMode>(attribute->GetMultiTakeMode()) : eManyTakes;
    return old;
}

KString KOzaNode::GetTypeName() { return mAttribute ? mAttribute->GetTypeName() : KString("Null"); }

KStringList KOzaNode::GetTypeFlags() {
    if (mAttribute)
        return mAttribute->GetTypeFlags();
    KStringList flags;
    flags.Add("Null");
    return flags;
}

// Behind the untyped pointer is a KArrayTemplate of KProperty pointers, as IsChannelReserved
// passes it.
void KOzaNode::FillPropertyList(void* list) {
    KOzaTakeNodeContainer::FillPropertyList(list);
    if (mAttribute)
        mAttribute->FillPropertyList(list);
}

// Looking at other nodes.

void KOzaNode::ConnectTarget(KPropertyObjectList& list, KOzaNode* target) {
    // A null target, or one already connected, changes nothing, so passing null does not remove a
    // target.
    if (target && !list.IsConnectedSrc(target->mProperties))
        list.ConnectSrc(target->mProperties);
}

void KOzaNode::SetTarget(KOzaNode* target) { ConnectTarget(mProperties->LookAtProperty, target); }
KOzaNode* KOzaNode::GetTarget() const {
    return GetKOzaObjectOf<KOzaNode>(mProperties->LookAtProperty.GetAt(0));
}
void KOzaNode::SetTargetUp(KOzaNode* node) { ConnectTarget(mProperties->UpVectorProperty, node); }
KOzaNode* KOzaNode::GetTargetUp() const {
    return GetKOzaObjectOf<KOzaNode>(mProperties->UpVectorProperty.GetAt(0));
}

// Display.

void KOzaNode::SetVisibility(bool visible) {
    KPlugWatch watch(mProperties);
    mProperties->Show.Set(visible);
    if (watch.IsAlive())
        SetDefaultVisibility(visible ? 1.0 : 0.0);
}

bool KOzaNode::GetVisibility() const {
    KProperty* visibility = mProperties->FindPropertyByName("Visibility");
    // The property Visibility is read here, not Show: 0.1 counts as visible, a missing property as
    // hidden.
    return visibility && visibility->AsDouble() != 0.0;
}

void KOzaNode::SetSelected(bool selected, bool recursive) {
    mSelected = selected;
    if (!recursive)
        return;
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();)
        node->mSelected = selected;
}

bool KOzaNode::GetSelected(bool recursive) const {
    if (mSelected || !recursive)
        return mSelected;
    for (KOzaNodeWalk walk(const_cast<KOzaNode*>(this)); const KOzaNode* node = walk.NextNode();) {
        if (node->mSelected)
            return true;
    }
    return false;
}

// Characters.

bool KOzaNode::GetCharacterLink(int index, KOzaCharacter** character, int* type, int* linkIndex,
                                int* subIndex) const {
    // All is checked before the first write, so on false the caller's variables keep their values.
    if (!mCharacterLinks.ValidateIndex(index) || !character || !type || !linkIndex || !subIndex)
        return false;
    const KOzaLinkToCharacter& link = mCharacterLinks[index];
    *character = link.Character;
    *type = link.Type;
    *linkIndex = link.Index;
    *subIndex = link.SubIndex;
    return true;
}

int KOzaNode::FindCharacterLink(KOzaCharacter* character, int type, int index, int subIndex) const {
    return character ? mCharacterLinks.Find({character, type, index, subIndex}) : -1;
}

int KOzaNode::AddCharacterLink(KOzaCharacter* character, int type, int index, int subIndex) {
    return mCharacterLinks.Add({character, type, index, subIndex});
}

int KOzaNode::RemoveCharacterLink(KOzaCharacter* character, int type, int index, int subIndex) {
    const int position = FindCharacterLink(character, type, index, subIndex);
    if (position >= 0)
        mCharacterLinks.RemoveAt(position);
    return position;
}

// Takes.

bool KOzaNode::SetCurrentTakeNode(int index) {
    ResetTakeCaches();
    return KOzaTakeNodeContainer::SetCurrentTakeNode(index);
}

bool KOzaNode::SetCurrentTakeNode(const char* name) {
    ResetTakeCaches();
    return KOzaTakeNodeContainer::SetCurrentTakeNode(name);
}

bool KOzaNode::GetAnimationIntervalRecursive(KTime& start, KTime& stop) {
    bool hasKeys = false;
    // The call names the base class because the override in this class would start a walk at the
    // same node again, without end. The |= lets every node see start and stop, even after keys
    // were found.
    for (KOzaNodeWalk walk(this); KOzaNode* node = walk.NextNode();)
        hasKeys |= node->KOzaTakeNodeContainer::GetAnimationInterval(start, stop);
    return hasKeys;
}

bool KOzaNode::GetAnimationInterval(KTime& start, KTime& stop) {
    return GetAnimationIntervalRecursive(start, stop);
}

bool KOzaNode::GetAnimationInterval(const char* takeName, KTime& start, KTime& stop) {
    bool hasKeys = false;
    for (KOzaNodeWalk walk(this); const KOzaNode* node = walk.NextNode();)
        if (const KOzaTakeNode* take = node->FindTakeNode(takeName))
            hasKeys |= take->GetAnimationInterval(start, stop);
    return hasKeys;
}

void KOzaNode::AddChannels(KOzaTakeNode* takeNode) {
    KOzaRestCurves rest;
    // None of them is a member. Of several with one name, the first counts.
    for (int i = mProperties->GetPropertyCount() - 1; i >= 0; --i) {
        KProperty* property = mProperties->GetProperty(i);
        KOzaRestCurves::Channel* channel =
            property->IsDynamic() ? rest.Find(property->GetPropertyName()) : nullptr;
        if (!channel)
            continue;
        channel->Update(*property);
        channel->Property = property;
    }
    // Channels for which no property was found go in as KOzaRestCurves made them.
    takeNode->AddNodeChannels(rest);

    // The user's own properties, and what the attribute animates.
    KOzaTakeNodeContainer::AddChannels(takeNode);
    if (mAttribute)
        mAttribute->AddChannels(takeNode);
}

bool KOzaNode::IsChannelReserved(const char* name, const KProperty& property) const {
    // The attribute's own properties are no properties of the handler.
    if (property.GetOwnerObject() != mProperties)
        return false;
    if (kCompareNoCase(name, "Transform") == 0)
        return true;
    // The exact spelling "Visibility" is free, while another one such as "visibility" is reserved.
    if (kCompareNoCase(name, "Visibility") == 0)
        return std::strcmp(name, "Visibility") != 0;
    // Names that begin with "Lcl " in exactly this spelling are free. Others can from here on only
    // clash with the attribute, so without one the answer is false.
    if (!mAttribute || std::strncmp(name, "Lcl ", 4) == 0)
        return false;

    // Now the attribute's animatable properties decide: one whose name is equal but for case
    // reserves it.
    KArrayTemplate<KProperty*> properties;
    mAttribute->FillPropertyList(&properties);
    return std::any_of(properties.begin(), properties.end(), [name](const KProperty* own) {
        return own->IsAnimatable() && kCompareNoCase(own->GetPropertyName(), name) == 0;
    });
}

} // namespace ozaplugins_200602
