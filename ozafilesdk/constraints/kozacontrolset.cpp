/*
 * Keeps the nodes that control a character: links, effectors and the auxiliary nodes of effectors.
 * SetNode fills these slots and tells each node where it stands, so a slot that holds a node must
 * not simply be overwritten. ToPlug, IsInPlug and FromPlug write the content to a
 * KOzaControlSetPlug, compare it and read it back, with one list of nodes per slot. Template names
 * and effector flags don't pass through the plug.
 */
#include "ozafilesdk/constraints/kozacontrolset.h"

#include "ozafilesdk/constraints/kozacharacter.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr const char* kMessages[] = {"Error"};

/// File content, as the names of the plug's lists.
constexpr const char* sEffectorNodeName[] = {"HipsEffector",
                                             "LeftAnkleEffector",
                                             "RightAnkleEffector",
                                             "LeftWristEffector",
                                             "RightWristEffector",
                                             "LeftKneeEffector",
                                             "RightKneeEffector",
                                             "LeftElbowEffector",
                                             "RightElbowEffector",
                                             "ChestOriginEffector",
                                             "ChestEndEffector",
                                             "LeftFootEffector",
                                             "RightFootEffector",
                                             "LeftShoulderEffector",
                                             "RightShoulderEffector",
                                             "HeadEffector",
                                             "LeftHipEffector",
                                             "RightHipEffector",
                                             "LeftHandEffector",
                                             "RightHandEffector",
                                             "LeftHandThumbEffector",
                                             "LeftHandIndexEffector",
                                             "LeftHandMiddleEffector",
                                             "LeftHandRingEffector",
                                             "LeftHandPinkyEffector",
                                             "LeftHandExtraFingerEffector",
                                             "RightHandThumbEffector",
                                             "RightHandIndexEffector",
                                             "RightHandMiddleEffector",
                                             "RightHandRingEffector",
                                             "RightHandPinkyEffector",
                                             "RightHandExtraFingerEffector",
                                             "LeftFootThumbEffector",
                                             "LeftFootIndexEffector",
                                             "LeftFootMiddleEffector",
                                             "LeftFootRingEffector",
                                             "LeftFootPinkyEffector",
                                             "LeftFootExtraFingerEffector",
                                             "RightFootThumbEffector",
                                             "RightFootIndexEffector",
                                             "RightFootMiddleEffector",
                                             "RightFootRingEffector",
                                             "RightFootPinkyEffector",
                                             "RightFootExtraFingerEffector"};
// An EEffectorNodeId is the index into this table, so names and ids must have the same order; the
// assertion checks only the count.
static_assert(std::size(sEffectorNodeName) == kEffectorNodeCount);

bool IsEffector(EEffectorNodeId id) { return id >= 0 && id < kEffectorNodeCount; }
// Sets count from 1 and the array from 0: set 1 is mEffectorAux[id][0], and set kEffectorSetCount
// is the last column.
bool IsAuxiliary(EEffectorNodeId id, EEffectorSetId set) {
    return IsEffector(id) && set >= 1 && set <= kEffectorSetCount;
}

} // namespace

// The slots.

KOzaControlSet::KOzaControlSet(KOzaCharacter& owner) : mOwner(owner) { SetDefaultEffectorFlags(); }

// Overwrites whole effectors, their mNode included, without telling the nodes. The slots must
// hence be empty, as they are in the constructor and after the loops in Reset.
void KOzaControlSet::SetDefaultEffectorFlags() {
    for (KOzaEffector& effector : mEffectors)
        effector = KOzaEffector();

    // The hips, the ankles and the wrists.
    mEffectors[0].mTranslationActive = mEffectors[0].mRotationActive = true;
    for (const int ankle : {1, 2})
        mEffectors[ankle] = {nullptr, true, true, true, true, true};
    for (const int wrist : {3, 4})
        mEffectors[wrist].mTranslationActive = mEffectors[wrist].mCandidateTranslationActive = true;
}

void KOzaControlSet::Reset() {
    mType = EType{};
    mLockTransform = mLock3DPick = false;
    for (int i = 0; i < kCharacterNodeCount; ++i) {
        if (mLinks[i] && mLinks[i]->mNode)
            SetControlSetLink(ECharacterNodeId(i), KOzaControlSetLink());
    }
    for (int i = 0; i < kEffectorNodeCount; ++i) {
        SetNode(mEffectors[i].mNode, nullptr, eEffectorSlot, i);
        for (int set = 0; set < kEffectorSetCount; ++set)
            SetNode(mEffectorAux[i][set], nullptr, eAuxiliarySlot, i, set);
    }
    SetDefaultEffectorFlags();
}

/// The node knows where it stands.
void KOzaControlSet::SetNode(KOzaNode*& slot, KOzaNode* node, ESlotKind kind, int index, int subIndex) {
    // The old node is told before the new one takes the slot. Kind, index and subindex name the
    // slot, since one node can stand in several slots of the same character.
    if (slot)
        slot->RemoveCharacterLink(&mOwner, kind, index, subIndex);
    slot = node;
    if (slot)
        slot->AddCharacterLink(&mOwner, kind, index, subIndex);
}

// Empties a slot without calling RemoveCharacterLink on the node, unlike SetNode. The indexes
// arrive as plain ints and are checked here; subIndex counts from 0, so it goes up by 1 for
// IsAuxiliary. A link keeps its template name, and an effector its flags.
void KOzaControlSet::ReleaseNode(int kind, int index, int subIndex) {
    if (kind == eLinkSlot && IsCharacterNode(index) && mLinks[index])
        mLinks[index]->mNode = nullptr;
    else if (kind == eEffectorSlot && IsEffector(EEffectorNodeId(index)))
        mEffectors[index].mNode = nullptr;
    else if (kind == eAuxiliarySlot && IsAuxiliary(EEffectorNodeId(index), EEffectorSetId(subIndex + 1)))
        mEffectorAux[index][subIndex] = nullptr;
}

bool KOzaControlSet::SetControlSetLink(ECharacterNodeId id, const KOzaControlSetLink& link) {
    if (!IsCharacterNode(id))
        return false;
    std::unique_ptr<KOzaControlSetLink>& slot = mLinks[id];
    const bool isEmpty = !link.mNode && link.mTemplateName.IsEmpty();
    if (!slot && !isEmpty)
        slot.reset(new KOzaControlSetLink);
    if (slot) {
        SetNode(slot->mNode, link.mNode, eLinkSlot, id);
        slot->mTemplateName = link.mTemplateName;
    }
    // This has to wait until SetNode has told the old node, because it destroys the slot.
    if (isEmpty)
        slot.reset();
    return true;
}

bool KOzaControlSet::GetControlSetLink(ECharacterNodeId id, KOzaControlSetLink* link) const {
    // A link can exist without content once ReleaseNode has taken its node, so both fields are
    // checked and not just the pointer. With a template name alone the link still counts as set.
    if (!IsCharacterNode(id) || !mLinks[id] || (!mLinks[id]->mNode && mLinks[id]->mTemplateName.IsEmpty()))
        return false;
    if (link)
        *link = *mLinks[id];
    return true;
}

bool KOzaControlSet::SetEffector(EEffectorNodeId id, const KOzaEffector& effector) {
    if (!IsEffector(id))
        return false;
    // SetNode has to run first: the assignment below replaces mNode as well, and the old node
    // would keep an entry for a slot it has lost. Without a node the effector goes back to a plain
    // KOzaEffector, not to the flags of SetDefaultEffectorFlags.
    SetNode(mEffectors[id].mNode, effector.mNode, eEffectorSlot, id);
    mEffectors[id] = effector.mNode ? effector : KOzaEffector();
    return true;
}

bool KOzaControlSet::GetEffector(EEffectorNodeId id, KOzaEffector* effector) const {
    // Flags alone don't count: the hips have flags from the start, but give false until they get a
    // node.
    if (!IsEffector(id) || !mEffectors[id].mNode)
        return false;
    if (effector)
        *effector = mEffectors[id];
    return true;
}

bool KOzaControlSet::SetEffectorAux(EEffectorNodeId id, KOzaNode* node, EEffectorSetId set) {
    if (!IsAuxiliary(id, set))
        return false;
    SetNode(mEffectorAux[id][set - 1], node, eAuxiliarySlot, id, set - 1);
    return true;
}

bool KOzaControlSet::GetEffectorAux(EEffectorNodeId id, KOzaNode** node, EEffectorSetId set) const {
    if (!IsAuxiliary(id, set) || !mEffectorAux[id][set - 1])
        return false;
    if (node)
        *node = mEffectorAux[id][set - 1];
    return true;
}

const char* KOzaControlSet::GetEffectorNodeName(EEffectorNodeId id) {
    return IsEffector(id) ? sEffectorNodeName[id] : nullptr;
}

EEffectorNodeId KOzaControlSet::GetEffectorNodeId(const char* name) {
    // Null starts at -1 and skips the loop; an unknown name runs down to -1 as well.
    // "LeftAnkleEffector" gives 1. GetEffector and SetEffector answer an id of -1 with false.
    int id = name ? kEffectorNodeCount - 1 : -1;
    while (id >= 0 && std::strcmp(sEffectorNodeName[id], name) != 0)
        --id;
    return EEffectorNodeId(id);
}

// Slots that are empty in the source are left as they are here. getCopy gives the node that stands
// for a source node, or null if there is none.
void KOzaControlSet::CopyFrom(const KOzaControlSet& source,
                              const std::function<KOzaNode*(KOzaNode*)>& getCopy) {
    mType = source.mType;
    for (int i = 0; i < kCharacterNodeCount; ++i) {
        const ECharacterNodeId id{i};
        KOzaControlSetLink link;
        if (!source.GetControlSetLink(id, &link))
            continue;
        // Without a copy of its node the link is still set, for the sake of its template name.
        if (link.mNode)
            link.mNode = getCopy(link.mNode);
        SetControlSetLink(id, link);
    }
    for (int i = 0; i < kEffectorNodeCount; ++i) {
        const EEffectorNodeId id{i};
        KOzaEffector effector = source.mEffectors[i];
        // The assignment is part of the test: an effector whose node has no copy is passed over,
        // together with its flags.
        if (effector.mNode && (effector.mNode = getCopy(effector.mNode)))
            SetEffector(id, effector);
        for (int set = 0; set < kEffectorSetCount; ++set) {
            KOzaNode* auxiliary = source.mEffectorAux[i][set];
            if (auxiliary && (auxiliary = getCopy(auxiliary)))
                SetEffectorAux(id, auxiliary, EEffectorSetId(set + 1));
        }
    }
}

// The plug.

KArrayTemplate<KOzaNode*> KOzaControlSet::GetLinkNodes(int id) const {
    KArrayTemplate<KOzaNode*> nodes;
    if (mLinks[id] && mLinks[id]->mNode)
        nodes.Add(mLinks[id]->mNode);
    return nodes;
}

KArrayTemplate<KOzaNode*> KOzaControlSet::GetEffectorNodes(int id) const {
    KArrayTemplate<KOzaNode*> nodes;
    if (mEffectors[id].mNode)
        nodes.Add(mEffectors[id].mNode);
    // The effector's own node comes first, because FromPlug takes the first node of a list for the
    // effector. Empty auxiliary slots leave no gap.
    for (KOzaNode* auxiliary : mEffectorAux[id]) {
        if (auxiliary)
            nodes.Add(auxiliary);
    }
    return nodes;
}

KArrayTemplate<KOzaNode*> KOzaControlSet::GetNodes() const {
    KArrayTemplate<KOzaNode*> nodes;
    for (int i = 0; i < kCharacterNodeCount; ++i)
        nodes.AddArray(GetLinkNodes(i));
    for (int i = 0; i < kEffectorNodeCount; ++i)
        nodes.AddArray(GetEffectorNodes(i));
    return nodes;
}

void KOzaControlSet::ToPlug(KOzaControlSetPlug& plug) const {
    KOzaControlSetPlugProperties& properties = *plug.GetPropertyHandler();
    properties.ControlSetTypeSet(mType);
    properties.UseAxisSet(mUseAxis);

    // Whoever hears of a new node may end the plug, or the character with this.
    KPlugWatch watch(&properties, mOwner.GetPropertyHandler());
    // The watch is asked before each step, since the previous SetNodes may have ended either side.
    // Links are declared only for character nodes that have a name, hence the test, which the
    // effectors don't need.
    for (int i = 0; i < kCharacterNodeCount && watch.IsAlive(); ++i) {
        if (properties.mLinks[i].IsDeclared())
            properties.mLinks[i].SetNodes(GetLinkNodes(i));
    }
    for (int i = 0; i < kEffectorNodeCount && watch.IsAlive(); ++i)
        properties.mEffectors[i].SetNodes(GetEffectorNodes(i));
}

// Compares with the same arrays that ToPlug writes. An undeclared link counts as equal, since the
// plug has no list that could hold its node.
bool KOzaControlSet::IsInPlug(KOzaControlSetPlug& plug) const {
    KOzaControlSetPlugProperties& properties = *plug.GetPropertyHandler();
    const auto hasLink = [this](KOzaSlotList& list) {
        return !list.IsDeclared() || list.HasNodes(GetLinkNodes(list.GetSlot()));
    };
    const auto hasEffector = [this](KOzaSlotList& list) {
        return list.HasNodes(GetEffectorNodes(list.GetSlot()));
    };
    return properties.ControlSetTypeGet() == mType && properties.UseAxisGet() == mUseAxis &&
           std::ranges::all_of(properties.mLinks, hasLink) &&
           std::ranges::all_of(properties.mEffectors, hasEffector);
}

void KOzaControlSet::FromPlug(KOzaControlSetPlug& plug) {
    KOzaControlSetPlugProperties& properties = *plug.GetPropertyHandler();
    // Reset comes first, as it lets go of the old nodes and puts the effector flags back.
    Reset();
    mType = properties.ControlSetTypeGet();
    mUseAxis = properties.UseAxisGet();
    for (KOzaSlotList& list : properties.mLinks) {
        if (list.IsDeclared())
            SetControlSetLink(ECharacterNodeId(list.GetSlot()), {list.GetNodes()[0], KString()});
    }
    for (KOzaSlotList& list : properties.mEffectors) {
        const EEffectorNodeId id{list.GetSlot()};
        const KArrayTemplate<KOzaNode*> nodes = list.GetNodes();
        // The position in the list picks the slot: node 0 is the effector, node 1 goes to
        // auxiliary set 1. SetEffectorAux refuses a set beyond kEffectorSetCount. The effector
        // gets KOzaEffector's initial flags, as the list has nodes only.
        for (int i = 0; i < nodes.GetCount(); ++i)
            i == 0 ? SetEffector(id, {nodes[i]}) : SetEffectorAux(id, nodes[i], EEffectorSetId(i));
    }
}

K_DEFINE_CLASS(KOzaControlSetPlugProperties, KOzaAnimatedHandler)

KOzaControlSetPlugProperties::KOzaControlSetPlugProperties(KOzaControlSetPlug& owner)
    : KOzaAnimatedHandler(owner) {
    static constexpr KPropertyRow rows[] = {
        K_PROPERTY(KOzaControlSetPlugProperties, UseAxis).Initially(1),
        K_ENUM_PROPERTY(KOzaControlSetPlugProperties, ControlSetType),
    };
    // Built when the first plug is constructed and shared by all later ones. An id without a name
    // keeps a default description, which the Type test below sorts out, so its link stays
    // undeclared.
    static const auto linkDescriptions = [] {
        std::array<KPropertyDescription, kCharacterNodeCount> descriptions;
        for (int i = 0; i < kCharacterNodeCount; ++i) {
            const char* name = nullptr;
            if (KOzaCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId(i), name))
                descriptions[i] = KOzaSlotList::Describe(name);
        }
        return descriptions;
    }();
    static const auto effectorDescriptions = [] {
        std::array<KPropertyDescription, kEffectorNodeCount> descriptions;
        std::ranges::transform(sEffectorNodeName, descriptions.begin(), KOzaSlotList::Describe);
        return descriptions;
    }();

    DeclareProperties(*this, rows);
    ReserveProperties(std::size(rows) + kCharacterNodeCount + kEffectorNodeCount);
    // The index i is the slot number, which FromPlug and IsInPlug use as the id. The last argument
    // is the most nodes a slot can have: 1 for a link, 1 + kEffectorSetCount for an effector.
    for (int i = 0; i < kCharacterNodeCount; ++i) {
        if (linkDescriptions[i].Type == kPropertyObject)
            mLinks[i].Declare(linkDescriptions[i], *this, i, 1);
    }
    for (int i = 0; i < kEffectorNodeCount; ++i)
        mEffectors[i].Declare(effectorDescriptions[i], *this, i, 1 + kEffectorSetCount);
}

KOzaControlSetPlug* KOzaControlSetPlugProperties::GetKOzaControlSetPlug() {
    return static_cast<KOzaControlSetPlug*>(&mOwner);
}

// The base class gets the address of mError before mError is constructed, so its constructor can
// keep the pointer but must not use what it points to. Init runs last, when the properties exist.
KOzaControlSetPlug::KOzaControlSetPlug(KOzaSdkManager& manager, const char* name)
    : KOzaTakeNodeContainer(manager, name, &mError), mProperties(new KOzaControlSetPlugProperties(*this)),
      mError(kMessages, std::size(kMessages)) {
    Init();
}

KStringList KOzaControlSetPlug::GetTypeFlags() {
    KStringList flags;
    flags.Add("ControlSetPlug");
    return flags;
}

} // namespace ozaplugins_200602
