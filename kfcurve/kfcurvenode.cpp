/*
 * Keeps a tree of named nodes that hold animation curves, with a chain of further layers, a time
 * warp and links to other nodes. A node that is not a container owns its children. Nodes can also
 * be listed by others than their parent, and both sides record this, so that a dying node can
 * leave those lists. Rarely used parts lie in extras, made on demand and dropped when nothing in
 * them is used. Destroying a part may end the node itself, so clearing and replacing a curve keep
 * a watch and ask it before they go on.
 */
#include "kfcurve/kfcurvenode.h"

#include "kbaselib/ksets.h"
#include "kfcurve/kfcurvenodenameindex.h"
#include "kobject/kdatatype.h"
#include "kobject/kproperty.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <utility>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// From this number on, children are searched through an index: a geometry may have thousands of shapes.
constexpr int kManyChildren = 100;

} // namespace

// Life.

KFCurveNode* KFCurveNodeCreate(const char* name, const char* timeWarpName, const char* dataTypeName,
                               int layerType, int layerId) {
    return new KFCurveNode(name, timeWarpName, KDataTypeGet(dataTypeName), layerType, layerId);
}

KFCurveNode* KFCurveNodeCreate(const char* name, KDataType* dataType, int layerType, int layerId) {
    const char* timeWarpName = dataType == KDataTypeTimeWarp::DataType ? "" : name;
    return new KFCurveNode(name, timeWarpName, dataType, layerType, layerId);
}

KFCurveNode* KFCurveNodeCreate(KFCurveNode* templateNode) { return new KFCurveNode(templateNode); }

KFCurveNode* FCurveNodeCreateFromDataType(KDataType* dataType, const char* name) {
    const KDataType* const rotations[] = {KDataTypeRotation::DataType, KDataTypeLclRotation::DataType,
                                          KDataTypeMatrixRotation::DataType};
    const KDataType* const scalings[] = {KDataTypeScaling::DataType, KDataTypeLclScaling::DataType,
                                         KDataTypeMatrixScaling::DataType, KDataTypeScalingUV::DataType};
    const int layerType = std::ranges::count(rotations, dataType)  ? KFCL_EULER_XYZ
                          : std::ranges::count(scalings, dataType) ? KFCL_MULT
                                                                   : KFCL_ADD;
    KFCurveNode* node = KFCurveNodeCreate(name, dataType, layerType, 0);

    // A type with a single member gets no children. Others get one for each member: four members
    // give X, Y, Z and a blank. The children's layer type 0 composes as a sum.
    const int memberCount = dataType->GetMemberCount();
    for (int i = 0; memberCount > 1 && i < memberCount; ++i) {
        const char* const memberNames[] = {"X", "Y", "Z", " "};
        if (node)
            node->AddNew(KFCurveNodeCreate(memberNames[std::min(i, 3)], nullptr, 0, 0));
    }
    return node;
}

/// Nodes that find no memory for one share one.
KFCurveNode::NameInfo* KFCurveNode::MakeNameInfo() {
    if (auto* info = new NameInfo)
        return info;
    // Starts with one reference that no node gives back, so the count does not fall to 0 and
    // ReleaseNameInfo does not delete this static object.
    static NameInfo shared;
    ++shared.ReferenceCount;
    return &shared;
}

KFCurveNode::KFCurveNode(const char* name, const char* timeWarpName, KDataType* dataType, int layerType,
                         int layerId)
    : mNameInfo(MakeNameInfo()), mLayerId(layerId) {
    mNameInfo->Name = name;
    mNameInfo->TimeWarpName = timeWarpName;
    mNameInfo->DataType = dataType;
    SetLayerType(layerType, nullptr);
}

// Shares the template's names, so a new name shows in both. The children, the curve and the layer
// id are not taken over.
KFCurveNode::KFCurveNode(KFCurveNode* templateNode)
    : mNameInfo(templateNode->mNameInfo), mRotationOrder(templateNode->mRotationOrder) {
    ++mNameInfo->ReferenceCount;
    if (MakeExtras())
        mExtras->Template = templateNode->GetLink();
    SetFlag(eUseQuaternion, templateNode->GetUseQuaternion());
    SetCandidate(templateNode->GetCandidate());
    SetLayerType(templateNode->mLayerType, nullptr);
}

// The order matters: watches and listeners hear of the end before the node is taken apart, with
// the dying flag already up because Destroy tests it. Links are told last.
KFCurveNode::~KFCurveNode() {
    KFCurveWatch::TellOfEnd(this);
    SetFlag(eDying, true);
    CallbackAddEvent(kNodeDestroyed);
    if (mExtras)
        mExtras->Listeners.reset();
    KFCurveNode::Clear();
    if (mParent)
        mParent->RemoveChild(mParent->mChildren.Find(this));
    // RemoveChild takes one lister off and may drop the extras along with the last one, so both
    // are tested anew on each pass.
    while (mExtras && mExtras->Listers.GetCount() > 0) {
        KFCurveNode* lister = mExtras->Listers[mExtras->Listers.GetCount() - 1];
        lister->RemoveChild(lister->mChildren.Find(this));
    }
    if (mExtras)
        mExtras->Self.TellOfEnd();
    ReleaseNameInfo();
}

// Ends the node whatever its reference count is; Release is the way to give up a counted share.
void KFCurveNode::Destroy(int) {
    // A callback that hears of the end may ask for it as well.
    if (!(mFlags & eDying))
        delete this;
}

void KFCurveNode::Clear() {
    // Everything that goes may take others with it.
    KFCurveWatch watch(this);
    // A container just lets go of its children, other nodes destroy them. The watch is asked first
    // on each pass, because reading the count of a node that has ended would touch freed memory.
    while (watch.IsAlive() && GetCount() > 0) {
        if (GetContainerType())
            Remove(GetCount() - 1);
        else
            Delete(GetCount() - 1);
    }
    if (KFCurve* curve = watch.IsAlive() ? ExchangeCurve(nullptr) : nullptr)
        curve->Destroy();
    // A layer lets go of the one behind it before it ends: chains may be longer than the stack is deep.
    KFCurveNode* layer = watch.IsAlive() ? ExchangeNextLayer(nullptr) : nullptr;
    while (layer) {
        // A count of 1 means that the release below ends this layer, so the loop takes over its
        // reference to the next one. With a higher count others still use the layer: it keeps its
        // chain and the loop ends here.
        KFCurveNode* next = layer->mReferenceCount <= 1 ? std::exchange(layer->mNextLayer, nullptr) : nullptr;
        KFCurveWatch nextWatch(next);
        layer->Release();
        layer = nextWatch.IsAlive() ? next : nullptr;
    }
    if (!watch.IsAlive())
        return;
    mObjectLayer = KFCurveNodeLink();
    ExchangeTimeWarp(nullptr);
}

void KFCurveNode::Release() {
    if (--mReferenceCount <= 0)
        Destroy();
}

bool KFCurveNode::MakeExtras() {
    if (!mExtras)
        mExtras.reset(new Extras);
    return mExtras != nullptr;
}

// A field added to Extras has to be tested here too, or its value is lost when the rest is unused.
void KFCurveNode::ReleaseUnusedExtras() {
    const Extras* extras = mExtras.get();
    if (extras && !extras->TimeWarp && !extras->Template.IsSet() && !extras->DataNode.IsSet() &&
        !extras->Self.IsSet() && extras->UserLockCount == 0 && extras->NodeUpdateId == 0 &&
        extras->Listers.GetCount() == 0 && !extras->Listeners && !extras->Search && !extras->Names)
        mExtras.reset();
}

// Made when first asked for. The reference stays good while the node lives, since a set Self keeps
// ReleaseUnusedExtras from dropping the extras. Without memory, the link is an unset one.
const KFCurveNodeLink& KFCurveNode::GetLink() {
    static const KFCurveNodeLink none;
    if (!MakeExtras())
        return none;
    KFCurveNodeLink& link = mExtras->Self;
    if (!link.IsSet())
        link = KFCurveNodeLink(this);
    return link;
}

// Parts that are replaced.

KFCurve* KFCurveNode::ExchangeCurve(KFCurve* curve) {
    // Both ids are read while both curves exist. The old curve is handed back, not destroyed, so
    // the caller has to see to it.
    TellOfReplacedPart(GetValuesIdOf(mCurve), GetValuesIdOf(curve));
    return std::exchange(mCurve, curve);
}

KFCurveNode* KFCurveNode::ExchangeNextLayer(KFCurveNode* layer) {
    TellOfReplacedPart(GetValuesIdOf(mNextLayer), GetValuesIdOf(layer));
    return std::exchange(mNextLayer, layer);
}

void KFCurveNode::ExchangeTimeWarp(KFCurveNode* timeWarp) {
    if (timeWarp == TimeWarpGet() || !MakeExtras())
        return;
    TellOfReplacedPart(GetValuesIdOf(TimeWarpGet()), GetValuesIdOf(timeWarp));
    // The new node is retained before the old one is released, in case the old one alone kept it
    // alive.
    if (timeWarp)
        timeWarp->Retain();
    KFCurveNode* old = std::exchange(mExtras->TimeWarp, timeWarp);
    ReleaseUnusedExtras();
    if (old)
        old->Release();
}

// Children.

int KFCurveNode::Add(KFCurveNode* child) {
    // Room is made before the parent is set, so a failure here leaves the child as it was. In a
    // container the child keeps the parent it has.
    if (!child || !mChildren.MakeRoom())
        return -1;
    if (!GetContainerType())
        child->SetParent(this);
    return InsertChild(GetCount(), child) ? GetCount() - 1 : -1;
}

// Takes the child over even on failure, when it is destroyed. Null gives false, so the result of a
// failed creation can be passed straight in.
bool KFCurveNode::AddNew(KFCurveNode* child) {
    if (Add(child) >= 0)
        return true;
    if (child)
        child->Destroy();
    return false;
}

// The children must already be sorted by name, without regard to case. The new one goes before
// equals: b into a, b, c gets index 1. Its parent is not set, so this node is entered as a lister
// unless it already is the parent.
int KFCurveNode::SortedAdd(KFCurveNode* child) {
    int index = 0;
    while (index < GetCount() && kCompareNoCase(mChildren[index]->GetName(), child->GetName()) < 0)
        ++index;
    return InsertChild(index, child) ? index : -1;
}

bool KFCurveNode::InsertChild(int index, KFCurveNode* child) {
    const bool isLister = child->mParent != this;
    // The memory for both lists is found here, before either changes, so a failure leaves them as
    // they were.
    if (!mChildren.MakeRoom() || (isLister && (!child->MakeExtras() || !child->mExtras->Listers.MakeRoom())))
        return false;
    TellOfReplacedPart(0, GetValuesIdOf(child));
    if (isLister)
        child->mExtras->Listers.InsertAt(child->mExtras->Listers.GetCount(), this);
    // The name index can be extended at the end, but a child put further forward shifts the
    // positions of those behind it, so the index is dropped.
    const bool isLast = index == GetCount();
    if (!isLast && mExtras)
        mExtras->Names.reset();
    mChildren.InsertAt(index, child);
    TellChannelSearch(isLast ? child : nullptr);
    return true;
}

// A negative index is passed over, so callers can hand in what Find gives. One removal takes one
// entry off the child's listers, just as one insertion made one; a child listed twice keeps the
// other.
void KFCurveNode::RemoveChild(int index) {
    if (index < 0)
        return;
    KFCurveNode* child = mChildren[index];
    TellOfReplacedPart(GetValuesIdOf(child), 0);
    if (child->mExtras && child->mExtras->Listers.Find(this) >= 0) {
        child->mExtras->Listers.RemoveAt(child->mExtras->Listers.Find(this));
        child->ReleaseUnusedExtras();
    }
    if (mExtras && mExtras->Names)
        mExtras->Names->Remove(child, index);
    mChildren.RemoveAt(index);
    TellChannelSearch(nullptr);
}

// Destroys nothing: outside a container the child is left without a parent, and the caller has to
// take care of it.
void KFCurveNode::Remove(int index) {
    KFCurveNode* child = Get(index);
    if (!child)
        return;
    if (!GetContainerType())
        child->SetParent(nullptr);
    RemoveChild(index);
}

void KFCurveNode::Delete(int index) {
    KFCurveNode* child = Get(index);
    Remove(index);
    if (child)
        child->Destroy();
}

// A node that is not among the children is destroyed all the same.
void KFCurveNode::Delete(KFCurveNode* child) {
    Remove(Find(child));
    if (child)
        child->Destroy();
}

bool KFCurveNode::IsChild(const KFCurveNode* node, bool recursive) const {
    return Find(node) >= 0 || (recursive && std::ranges::any_of(mChildren, [node](const KFCurveNode* child) {
                                   return child->IsChild(node, true);
                               }));
}

int KFCurveNode::Find(const char* name) const {
    auto* self = const_cast<KFCurveNode*>(this);
    // The index is made when first needed, replaced when it no longer holds true, and extended by
    // children added since. If that fails, it is dropped and the loop below searches one by one.
    if (GetCount() >= kManyChildren && self->MakeExtras()) {
        std::unique_ptr<NameIndex>& names = self->mExtras->Names;
        if (!names || !names->IsTrue())
            names.reset(new NameIndex);
        if (names && names->Extend(*this))
            return names->Find(*this, name);
        names.reset();
    }
    for (int i = 0; i < GetCount(); ++i)
        if (kCompareNoCase(mChildren[i]->GetName(), name) == 0)
            return i;
    return -1;
}

int KFCurveNode::Find(const KFCurveNode* node) const { return mChildren.Find(node); }

KFCurveNode* KFCurveNode::Find(const KDataType* type) const {
    for (KFCurveNode* child : mChildren)
        if (child->GetDataType() == type)
            return child;
    return nullptr;
}

// Each part of the path is sought in the whole subtree of the node found last, so levels may be
// left out. For R/X, the part R has length 1, the path moves on by 2, and X is sought below R.
// There is no going back: if the first R has no X, the result is null even when another R has one.
KFCurveNode* KFCurveNode::FindRecursive(const char* path) const {
    const KFCurveNode* node = this;
    for (;;) {
        const auto length = static_cast<int>(std::strcspn(path, "/"));
        KFCurveNode* found = node->FindByPathName(KString(path, length));
        if (!found || path[length] == '\0')
            return found;
        node = found;
        path += length + 1;
    }
}

// A child comes before its own descendants, and these before the next child. A short name such as
// T must match in case; a full name need not.
KFCurveNode* KFCurveNode::FindByPathName(const char* name) const {
    for (KFCurveNode* child : mChildren) {
        if (kCompareNoCase(child->GetName(), name) == 0 || child->IsShortName(name))
            return child;
        if (KFCurveNode* found = child->FindByPathName(name))
            return found;
    }
    return nullptr;
}

KFCurveNode* KFCurveNode::FindRecursive(const KDataType* type) const {
    for (KFCurveNode* child : mChildren) {
        if (child->GetDataType() == type)
            return child;
        if (KFCurveNode* found = child->FindRecursive(type))
            return found;
    }
    return nullptr;
}

KFCurveNode* KFCurveNode::FindOrCreate(const char* name, bool createCurve) {
    KFCurveNode* node = Get(Find(name));
    if (!node) {
        node = new KFCurveNode(name, name, nullptr, 0, 0);
        if (!AddNew(node))
            return nullptr;
    }
    if (createCurve && !node->mCurve)
        node->FCurveSet(KFCurveCreate());
    return node;
}

// Names and types.

const char* KFCurveNode::GetName() const {
    const KProperty* property = GetProperty();
    return property ? property->GetPropertyName() : static_cast<const char*>(mNameInfo->Name);
}

void KFCurveNode::SetName(const char* name) {
    TellOfNewName();
    mNameInfo->Name = name;
}

// The total rises by one if the name was indexed, and clearing the mark keeps further changes from
// counting until it is indexed again. SetNameInfo has to call this before it lets go of the old
// names, since the mark lies with them.
void KFCurveNode::TellOfNewName() const {
    NameIndex::TotalNameChanges += std::exchange(mNameInfo->IsIndexed, false);
}

KProperty* KFCurveNode::GetProperty() const { return mNameInfo->Property.Get(); }

void KFCurveNode::SetProperty(KProperty* property) {
    TellOfNewName();
    mNameInfo->Property = HdlKObjectTemplate<KProperty>(property);
}

const char* KFCurveNode::GetTypeName() const {
    return mNameInfo->DataType ? mNameInfo->DataType->GetName() : "";
}

const char* KFCurveNode::GetShortName() const {
    const KDataType* type = GetDataType();
    return type == KDataTypeLclTranslation::DataType ? "T"
           : type == KDataTypeLclRotation::DataType  ? "R"
           : type == KDataTypeLclScaling::DataType   ? "S"
                                                     : nullptr;
}

bool KFCurveNode::IsShortName(const char* name) const {
    const char* shortName = GetShortName();
    return shortName && std::strcmp(shortName, name) == 0;
}

// Null gives the node fresh names. The count rises just for names that were passed in, because new
// ones already count this node.
void KFCurveNode::SetNameInfo(NameInfo* info) {
    if (info == mNameInfo)
        return;
    TellOfNewName();
    ReleaseNameInfo();
    mNameInfo = info ? info : MakeNameInfo();
    if (info)
        ++info->ReferenceCount;
}

void KFCurveNode::ReleaseNameInfo() {
    if (--mNameInfo->ReferenceCount == 0)
        delete mNameInfo;
}

void KFCurveNode::SetMultiLayer(bool multiLayer) {
    SetFlag(eMultiLayer, multiLayer);
    for (KFCurveNode* child : mChildren)
        child->SetMultiLayer(multiLayer);
}

// Links to other nodes.

void KFCurveNode::TimeWarpSet(KFCurveNode* node) {
    if (node == TimeWarpGet())
        return;
    // A warp whose own chain of warps leads back here is refused, since a walk like this one would
    // not end in a ring.
    for (const KFCurveNode* warp = node; warp; warp = warp->TimeWarpGet())
        if (warp == this)
            return;
    ExchangeTimeWarp(node);
    CallbackAddEvent(kNodeTimeWarpChanged);
}

// The template must not be null. Children are paired by position as far as both nodes have them,
// even if the template stays the same, so children added since get theirs too.
void KFCurveNode::TemplateSet(KFCurveNode* templateNode) {
    if (templateNode != TemplateGet()) {
        SetNameInfo(templateNode->mNameInfo);
        if (MakeExtras())
            mExtras->Template = templateNode->GetLink();
    }
    for (int i = 0; i < std::min(GetCount(), templateNode->GetCount()); ++i)
        mChildren[i]->TemplateSet(templateNode->mChildren[i]);
}

// Null or the node itself clears the link. Null is not passed down: the children keep their links
// even when recursive is set.
void KFCurveNode::DataNodeSet(KFCurveNode* node, bool recursive) {
    if (MakeExtras())
        mExtras->DataNode = node && node != this ? node->GetLink() : KFCurveNodeLink();
    ReleaseUnusedExtras();
    for (int i = 0; recursive && node && i < std::min(GetCount(), node->GetCount()); ++i)
        mChildren[i]->DataNodeSet(node->mChildren[i], true);
}

// Follows the links to the last node: if A links to B and B to C, A gives C. Without a link, the
// result is null.
KFCurveNode* KFCurveNode::DataNodeGet() const {
    const auto getNext = [](const KFCurveNode* node) {
        return node->mExtras ? node->mExtras->DataNode.Get() : nullptr;
    };
    KFCurveNode* node = getNext(this);
    while (KFCurveNode* next = node ? getNext(node) : nullptr)
        node = next;
    return node;
}

void KFCurveNode::ObjectLayerSet(KFCurveNode* objectLayer) {
    mObjectLayer = objectLayer && objectLayer != this ? objectLayer->GetLink() : KFCurveNodeLink();
}

// The node's own curve.

KFCurve* KFCurveNode::FCurveSet(KFCurve* curve, bool destroyOld) {
    if (curve == mCurve)
        return nullptr;
    // Destroying the old curve may end this node, and then no event is sent. An old curve that is
    // not destroyed is returned, and the caller has to see to it.
    KFCurveWatch watch(this);
    KFCurve* old = ExchangeCurve(curve);
    if (old && destroyOld) {
        old->Destroy();
        old = nullptr;
    }
    if (watch.IsAlive())
        CallbackAddEvent(kNodeCurveChanged);
    return old;
}

void KFCurveNode::CreateFCurve() {
    for (KFCurveNode* child : mChildren)
        child->CreateFCurve();
    if (GetCount() == 0 && !mCurve)
        FCurveSet(KFCurveCreate());
}

bool KFCurveNode::FCurveCreated() const {
    return GetCount() == 0 ? mCurve != nullptr : std::ranges::all_of(mChildren, &KFCurveNode::FCurveCreated);
}

// False means that nothing was changed: there is no curve, or the lock is set and respected.
bool KFCurveNode::ChangeCurve(bool respectLock, void (KFCurve::*change)(unsigned int), unsigned int value) {
    if (!mCurve || (respectLock && IsUserLocked()))
        return false;
    (mCurve->*change)(value);
    return true;
}

bool KFCurveNode::SetPreExtrapolation(unsigned int mode, bool respectLock) {
    return ChangeCurve(respectLock, &KFCurve::SetPreExtrapolation, mode);
}

bool KFCurveNode::SetPreExtrapolationCount(unsigned int count, bool respectLock) {
    return ChangeCurve(respectLock, &KFCurve::SetPreExtrapolationCount, count);
}

bool KFCurveNode::SetPostExtrapolation(unsigned int mode, bool respectLock) {
    return ChangeCurve(respectLock, &KFCurve::SetPostExtrapolation, mode);
}

bool KFCurveNode::SetPostExtrapolationCount(unsigned int count, bool respectLock) {
    return ChangeCurve(respectLock, &KFCurve::SetPostExtrapolationCount, count);
}

const float* KFCurveNode::GetColor() const {
    static constexpr float kBlack[3] = {};
    return mCurve ? mCurve->GetColor() : kBlack;
}

void KFCurveNode::SetColor(const float* color) {
    if (mCurve)
        mCurve->SetColor(color);
}

// The tree as a whole.

KFCurveNode* KFCurveNode::Clone(bool attach) { return CloneTemplate(attach, true, false, -1); }

KFCurveNode* KFCurveNode::CloneTemplate(bool attach, bool copyCurves, bool createEmptyCurves, int layerId) {
    // An id of -1 stands for this node's own. It is settled at the root and handed down, so the
    // whole copy has one id. With attach it has no effect, as the template constructor takes none.
    if (!attach && layerId == -1)
        layerId = mLayerId;
    KFCurveNode* copy = attach ? new KFCurveNode(this) : CopyWithoutTree(layerId);
    if (!copy)
        return nullptr;

    if (mCurve && (copyCurves || createEmptyCurves)) {
        copy->FCurveSet(KFCurveCreate());
        if (copyCurves && copy->mCurve)
            copy->mCurve->CopyFrom(*mCurve);
    }
    for (KFCurveNode* child : mChildren) {
        // A child that could not be copied comes as null and makes AddNew fail. The partial copy
        // is then destroyed, so a missing child does not go unnoticed.
        if (!copy->AddNew(child->CloneTemplate(attach, copyCurves, createEmptyCurves, layerId))) {
            copy->Destroy();
            return nullptr;
        }
    }
    return copy;
}

/// A node with names of its own, and the settings that all layers of a node share.
KFCurveNode* KFCurveNode::CopyWithoutTree(int layerId) const {
    auto* copy = new KFCurveNode(GetName(), GetTimeWarpName(), GetDataType(), mLayerType, layerId);
    if (!copy)
        return nullptr;
    if (IsUserLocked() && copy->MakeExtras())
        copy->mExtras->UserLockCount = mExtras->UserLockCount;
    copy->mRotationOrder = mRotationOrder;
    copy->SetFlag(eUseQuaternion, GetUseQuaternion());
    copy->SetFlag(eVisible, GetVisibility());
    if (layerId != 0)
        copy->ObjectLayerSet(ObjectLayerGet());
    return copy;
}

// Without curves, minKeys stays INT_MAX and maxKeys INT_MIN. Two curves of 3 and 5 keys give 2, 8,
// 3 and 5.
void KFCurveNode::KeyGetCount(int& curveCount, int& keyCount, int& minKeys, int& maxKeys) const {
    curveCount = 0;
    keyCount = 0;
    minKeys = INT_MAX;
    maxKeys = INT_MIN;
    KeyGetCountRecursive(curveCount, keyCount, minKeys, maxKeys);
}

void KFCurveNode::KeyGetCountRecursive(int& curveCount, int& keyCount, int& minKeys, int& maxKeys) const {
    if (mCurve) {
        const int count = mCurve->KeyGetCount();
        ++curveCount;
        keyCount += count;
        minKeys = std::min(minKeys, count);
        maxKeys = std::max(maxKeys, count);
    }
    for (const KFCurveNode* child : mChildren)
        child->KeyGetCountRecursive(curveCount, keyCount, minKeys, maxKeys);
}

// The ids are added without sign, since their sum may wrap.

int KFCurveNode::GetUpdateId() const {
    unsigned int sum = mCurve ? mCurve->GetUpdateId() : 0;
    for (const KFCurveNode* child : mChildren)
        sum += child->GetUpdateId();
    return static_cast<int>(sum);
}

// Also covers the further layers and their time warps, which GetUpdateId leaves out.
int KFCurveNode::GetValuesUpdateId() const {
    unsigned int sum = 0;
    for (const KFCurveNode* layer = this; layer; layer = layer->mNextLayer) {
        sum += layer->mValuesUpdateId + GetValuesIdOf(layer->mCurve) + GetValuesIdOf(layer->TimeWarpGet());
        for (const KFCurveNode* child : layer->mChildren)
            sum += child->GetValuesUpdateId();
    }
    return static_cast<int>(sum);
}

// Each argument needs room for three curves. The search ends at the first one missing, so after
// false some entries may be written, the last of them perhaps null, and others not.
bool KFCurveNode::GetTransformCurves(KFCurve** t, KFCurve** r, KFCurve** s) const {
    const struct {
        const char* Name;
        KFCurve** Curves;
    } vectors[] = {{"T", t}, {"R", r}, {"S", s}};

    for (const auto& vector : vectors) {
        const KFCurveNode* node = FindRecursive(vector.Name);
        KFCurve** curve = vector.Curves;
        for (const char* memberName : {"X", "Y", "Z"}) {
            const KFCurveNode* member = node ? node->FindRecursive(memberName) : nullptr;
            if (!member)
                return false;
            *curve = member->mCurve;
            if (!*curve++)
                return false;
        }
    }
    return true;
}

// Counts curves, not nodes: a vector with curves at X and Y alone gives 2. KFCurveLayerChain
// leaves out layers whose number differs from the first node's.
int KFCurveNode::GetValueCount() const {
    int count = mCurve ? 1 : 0;
    for (const KFCurveNode* child : mChildren)
        count += child->GetValueCount();
    return count;
}

} // namespace ozaplugins_200602_KFCurve
