/*
 * Writes a node with its children and layers as nested blocks of fields, reads them back, and
 * looks up time warps by number. OzaInternalRetrieve drives the reading: it fills a node from its
 * block, calls KFCurveNodeCreate until no channel is left, then reads the next layer, and both of
 * these come back to it for the blocks inside. A channel goes to a child that is already there if
 * TakeChannel finds one by name, and otherwise to a new one if that is allowed. The search for
 * such children lives in the parent's extras while its channels are read.
 */
#include "kbaselib/ksets.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurvenodenameindex.h"
#include "token/koza.h"

#include <cstring>

namespace ozaplugins_200602_KFCurve {

// Time warps by number.

static KSet* gsTimeWarpSet = nullptr;

// The set is neither copied nor freed here, so it must stay alive until another one or null is
// set. With null, no time warp is found either way.
void KFCurve_SetTWSet(KSet* set) { gsTimeWarpSet = set; }

// The set is keyed by the address of the node, so a number can only be found by walking through
// it. If two nodes have the same number, the first one met wins.
KFCurveNode* KFCurve_FindTWFromNickNumber(int nickNumber) {
    const int count = gsTimeWarpSet ? gsTimeWarpSet->GetCount() : 0;
    for (int i = 0; i < count; ++i) {
        std::uintptr_t node = 0;
        if (static_cast<int>(gsTimeWarpSet->GetFromIndex(i, &node)) == nickNumber)
            return reinterpret_cast<KFCurveNode*>(node);
    }
    return nullptr;
}

// When this returns false, nickNumber keeps the value it had.
bool KFCurve_FindNickNumberFromTW(int& nickNumber, KFCurveNode* timeWarp) {
    if (!gsTimeWarpSet || !timeWarp)
        return false;
    const KSet::Pair* pair = gsTimeWarpSet->FindEqual(reinterpret_cast<std::uintptr_t>(timeWarp));
    if (pair)
        nickNumber = static_cast<int>(pair->Value);
    return pair != nullptr;
}

// Writing.

bool KFCurveNode::OzaStore(KOza* oza, bool defaultOnly, bool shortNames, bool noUserName,
                           const char* fieldName, bool color, bool versionFive) {
    // A chain of layers may be deeper than a file can hold.
    if (oza->GetLastErrorID() != ozaplugins_200602::kOzaErrorNone)
        return false;
    const char* shortName = shortNames ? GetShortName() : nullptr;
    oza->FieldWriteBegin(fieldName);
    oza->FieldWriteC(shortName ? shortName : GetName());
    oza->FieldWriteBlockBegin();

    // Left out when it equals the name. The reader then keeps the name it has already given.
    if (!noUserName && std::strcmp(GetTimeWarpName(), GetName()) != 0)
        oza->FieldWriteC("UserName", GetTimeWarpName());
    int nickNumber = 0;
    if (KFCurve_FindNickNumberFromTW(nickNumber, TimeWarpGet()))
        oza->FieldWriteI("TimeWarpID", nickNumber);

    if (mCurve)
        mCurve->OzaStore(oza, defaultOnly, color, versionFive);
    for (KFCurveNode* child : mChildren)
        child->OzaStore(oza, defaultOnly, shortNames, noUserName, "Channel", color, versionFive);

    // Zeros are not written, here and for the type below, since 0 is what the reader takes for a
    // field that is absent.
    if (mLayerId != 0)
        oza->FieldWriteI("LayerID", mLayerId);
    if (mLayerType != 0)
        oza->FieldWriteI("LayerType", mLayerType);
    // Layers stand inside each other, and without colours of their own.
    if (mNextLayer && !defaultOnly)
        mNextLayer->OzaStore(oza, false, shortNames, noUserName, "LayerChannel", false, versionFive);

    oza->FieldWriteBlockEnd();
    oza->FieldWriteEnd();
    return oza->GetLastErrorID() == ozaplugins_200602::kOzaErrorNone;
}

// Reading.

KFCurveNode* KFCurveNodeCreate(KOza* oza, bool defaultOnly, bool color) {
    // Without a parent there are no children to search, so create must be true for a node to come
    // out.
    return KFCurveNodeCreate(oza, nullptr, defaultOnly, true, color);
}

/// The children of a node that the channels of one block may still belong to. Each belongs to one channel.
struct KFCurveNode::ChannelSearch {
    K_SDK_ALLOCATED

    ChannelSearch() { ByShortName.SetCaseSensitive(true); }

    unsigned Reading = 0;
    // False makes TakeChannel fill both sets again before it looks anything up.
    bool IsFilled = false;
    // Positions from 1, under the names and the short names of the children. Taken ones go when they are met.
    KCharPtrSet ByName;
    KCharPtrSet ByShortName;

    // Children already taken are left out, so filling again in the middle of a block gives none of
    // them away twice.
    void Fill(const KFCurveNode& parent) {
        ByName.Clear();
        ByShortName.Clear();
        for (int i = 0; i < parent.GetCount(); ++i)
            if (!(parent.mChildren[i]->mFlags & eTaken))
                Add(*parent.mChildren[i], i);
        IsFilled = true;
    }
    void Add(const KFCurveNode& child, int index) {
        ByName.Add(child.GetName(), index + 1);
        if (const char* shortName = child.GetShortName())
            ByShortName.Add(shortName, index + 1);
    }
    // Position 3 is the child at index 2, and 0 says that the name is not there. Removing a taken
    // entry lets the loop ask for another child of the same name.
    static KFCurveNode* Find(KCharPtrSet& positions, const KFCurveNode& parent, const char* name) {
        while (const auto position = static_cast<int>(positions.Get(name))) {
            KFCurveNode* child = parent.mChildren[position - 1];
            if (!(child->mFlags & eTaken))
                return child;
            positions.Remove(name);
        }
        return nullptr;
    }
};

// These stand behind ChannelSearch because the std::unique_ptr in the extras needs the whole type
// to delete it.
KFCurveNode::Extras::Extras() = default;
KFCurveNode::Extras::~Extras() = default;

// Reads channels until one of them gives a node, and returns null when none is left, which is how
// the caller's loop ends. Channels that give no node are passed over, and after the first of them
// color no longer counts.
KFCurveNode* KFCurveNodeCreate(KOza* oza, KFCurveNode* parent, bool defaultOnly, bool create, bool color) {
    for (; oza->FieldReadBegin("Channel"); color = false) {
        const KString name = oza->FieldReadC();
        // Whoever starts over finds the same children again.
        if (parent && oza->FieldReadGetInstance() == 0)
            parent->EndChannelSearch();
        KFCurveNode* node = parent ? parent->TakeChannel(oza->FieldReadGetReading(), name) : nullptr;
        // A parent that has a curve of its own gets no new children.
        if (!node && create && !(parent && parent->mCurve)) {
            node = new KFCurveNode(name, name, nullptr, 0, 0);
            if (parent && node) {
                // Marked as taken at once, or a second channel of the same name in this block
                // could find the new child.
                node->SetFlag(KFCurveNode::eTaken, true);
                if (!parent->AddNew(node))
                    node = nullptr;
            }
        }
        if (node)
            node->OzaInternalRetrieve(oza, defaultOnly, create, color);
        // The field is closed even when its channel is passed over; the next one could not be
        // begun otherwise.
        oza->FieldReadEnd();
        if (!node)
            continue;
        // Has to wait until the block is read, since the layer's number comes from there.
        if (parent && node->mLayerId > 0)
            node->ShareWithObjectLayer(*parent, name);
        return node;
    }
    if (parent)
        parent->EndChannelSearch();
    return nullptr;
}

/// A member of a layer is called after its counterpart in the object layer, which mostly has the same place.
void KFCurveNode::ShareWithObjectLayer(const KFCurveNode& parent, const char* name) {
    const KFCurveNode* objectLayer = parent.ObjectLayerGet();
    KFCurveNode* counterpart = objectLayer->Get(parent.mChildren.Find(this));
    // A member "Y" in the first place meets "X" in the object layer, so its counterpart is looked
    // for by name instead.
    if (!counterpart || ozaplugins_200602_KBaselib::kCompareNoCase(counterpart->GetName(), name) != 0)
        counterpart = objectLayer->Get(objectLayer->Find(name));
    if (!counterpart)
        return;
    ObjectLayerSet(counterpart);
    SetNameInfo(counterpart->mNameInfo);
}

// Reads one layer at most. The layers above it stand inside its block, so OzaInternalRetrieve
// calls this again for them.
KFCurveNode* KFCurveNodeLayerCreate(KOza* oza, KFCurveNode* node, bool defaultOnly) {
    if (!oza->FieldReadBegin("LayerChannel"))
        return nullptr;
    auto* layer = new KFCurveNode(node);
    if (!layer) {
        oza->FieldReadEnd();
        return nullptr;
    }
    // Must be set before reading, because the members of the layer look for their counterparts in
    // it.
    layer->ObjectLayerSet(node->ObjectLayerGet());
    const bool read = layer->OzaInternalRetrieve(oza, defaultOnly, true, false);
    oza->FieldReadEnd();

    if (read) {
        node->LayerSet(layer, true);
        return layer;
    }
    layer->Destroy();
    return nullptr;
}

/// The child that a channel in a file belongs to, unless another channel of the same block has taken it.
/// Files may add a remark in parentheses to its name.
KFCurveNode* KFCurveNode::TakeChannel(unsigned reading, const char* name) {
    if (!MakeExtras())
        return nullptr;
    std::unique_ptr<ChannelSearch>& search = mExtras->Search;
    // A new reading of the block frees all children again. The marks are cleared here and not when
    // a search ends.
    if (!search || search->Reading != reading) {
        search.reset(new ChannelSearch);
        if (!search)
            return nullptr;
        search->Reading = reading;
        for (KFCurveNode* child : mChildren)
            child->SetFlag(eTaken, false);
    }
    if (!search->IsFilled)
        search->Fill(*this);

    // An exact short name goes before a full name, and both go before a name cut at a parenthesis.
    KFCurveNode* child = ChannelSearch::Find(search->ByShortName, *this, name);
    if (!child)
        child = ChannelSearch::Find(search->ByName, *this, name);
    // The child's own name may have parentheses too.
    for (const char* remark : {std::strrchr(name, '('), std::strchr(name, '(')}) {
        // The last parenthesis is tried first, as it cuts off least: "A (b) (c)" is looked up as
        // "A (b)" and then as "A".
        if (child || !remark)
            break;
        auto length = static_cast<int>(remark - name);
        for (int blank = 0; blank < 2 && length > 0 && name[length - 1] == ' '; ++blank)
            --length;
        child = ChannelSearch::Find(search->ByName, *this, KString(name, length));
    }
    if (child)
        child->SetFlag(eTaken, true);
    return child;
}

/// Unless a child came behind all others, they have moved.
void KFCurveNode::TellChannelSearch(const KFCurveNode* addedLast) {
    // Call this when the child is already in the list, since its position is taken from the count.
    // A null child makes all known positions void.
    ChannelSearch* search = mExtras ? mExtras->Search.get() : nullptr;
    if (!search)
        return;
    if (!addedLast)
        search->IsFilled = false;
    else if (search->IsFilled && !(addedLast->mFlags & eTaken))
        search->Add(*addedLast, GetCount() - 1);
}

void KFCurveNode::EndChannelSearch() {
    if (mExtras)
        mExtras->Search.reset();
    ReleaseUnusedExtras();
}

// Reads into this node and renames it after the channel. True says that there was a channel, not
// that it had a block.
bool KFCurveNode::OzaRetrieve(KOza* oza, bool defaultOnly, bool create, bool color) {
    if (!oza->FieldReadBegin("Channel"))
        return false;
    SetName(oza->FieldReadC());
    // Comes before the block is read, so that a "UserName" in there can replace it.
    mNameInfo->TimeWarpName = mNameInfo->Name;
    OzaInternalRetrieve(oza, defaultOnly, create, color);
    oza->FieldReadEnd();
    return true;
}

bool KFCurveNode::OzaInternalRetrieve(KOza* oza, bool defaultOnly, bool create, bool color) {
    if (!oza->FieldReadBlockBegin())
        return false;

    const char* userName = oza->FieldReadC("UserName", "");
    if (*userName)
        SetTimeWarpName(userName);
    // The order matters from here on: the curve decides whether new children may be added, and the
    // layer's number decides who gets the time warp.
    RetrieveCurve(oza, defaultOnly, color);
    mLayerId = oza->FieldReadI("LayerID", 0);
    SetLayerType(oza->FieldReadI("LayerType", 0), nullptr);

    while (KFCurveNodeCreate(oza, this, defaultOnly, create, color)) {
    }
    KFCurveNodeLayerCreate(oza, this, defaultOnly);
    RetrieveTimeWarp(oza);
    oza->FieldReadBlockEnd();

    // Comes last, because it counts the children that were read.
    CorrectLayerType(oza->ProjectGetSectionVersion(oza->ProjectGetCurrentSection()));
    return true;
}

void KFCurveNode::RetrieveCurve(KOza* oza, bool defaultOnly, bool color) {
    // A curve that is there is read into and not replaced, so pointers to it stay valid.
    if (mCurve) {
        KFCurveCreate(oza, mCurve, defaultOnly, color);
        return;
    }
    KFCurve* curve = KFCurveCreate(oza, defaultOnly, color);
    // A node with children takes no curve, so one that was read for it is thrown away.
    if (curve && GetCount() > 0)
        curve->Destroy();
    else if (curve)
        FCurveSet(curve);
}

/// A warp that a file gives to one member of a vector is that of the whole vector, unless it is a layer's.
void KFCurveNode::RetrieveTimeWarp(KOza* oza) {
    const int nickNumber = oza->FieldReadI("TimeWarpID", 0);
    KFCurveNode* timeWarp = nickNumber != 0 ? KFCurve_FindTWFromNickNumber(nickNumber) : nullptr;
    if (!timeWarp)
        return;
    const KString name(mNameInfo->Name);
    const bool isMember = name == "X" || name == "Y" || name == "Z";
    // A warp read for "Y" in the object layer goes to its parent. In a layer with another number
    // it stays with "Y".
    KFCurveNode* warped = mParent && mLayerId == 0 && isMember ? mParent : this;
    warped->TimeWarpSet(timeWarp);
}

/// Files do not always tell the layer type of the transforms, or tell a wrong one.
void KFCurveNode::CorrectLayerType(int sectionVersion) {
    const char* name = GetName();
    const auto isTransform = [this, name](const char* shortName) {
        return IsShortName(shortName) || std::strcmp(name, shortName) == 0;
    };
    // Three children make it Euler angles whatever the file says. With another count only the
    // Euler type is taken back, and a type such as KFCL_QUAT stays.
    if (isTransform("R")) {
        if (GetCount() == 3)
            SetLayerType(KFCL_EULER_XYZ, nullptr);
        else if (mLayerType == KFCL_EULER_XYZ)
            SetLayerType(0, nullptr);
    }
    if (isTransform("T") || std::strstr(name, "Translation"))
        SetLayerType(KFCL_ADD, nullptr);
    if (isTransform("S") || std::strstr(name, "Scaling"))
        SetLayerType(KFCL_MULT, nullptr);

    // Sections of this version have layers only below the short names.
    const char* shortName = GetShortName();
    // Stands behind the other rules since it overrules them: a node called "Translation" with the
    // short name "T" gets KFCL_ADD above and 0 here.
    if (sectionVersion == 4000 && shortName && std::strcmp(name, shortName) != 0 &&
        std::strstr(name, shortName))
        SetLayerType(0, nullptr);
}

} // namespace ozaplugins_200602_KFCurve
