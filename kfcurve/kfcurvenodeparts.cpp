#include "kfcurve/kfcurvenodeparts.h"

#include "kbaselib/kalloc.h"

#include <algorithm>
#include <cstddef>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

// Texts.

namespace {

/// All texts that nodes bear. It stays until the process ends, since global nodes may do so too.
KCharPtrSet& GetTexts() {
    alignas(KCharPtrSet) static char place[sizeof(KCharPtrSet)];
    static KCharPtrSet* const texts = [] {
        auto* set = new (static_cast<void*>(place)) KCharPtrSet;
        set->SetCaseSensitive(true);
        return set;
    }();
    return *texts;
}

} // namespace

KFCurveText::KFCurveText(const char* text) {
    if (!text || !*text)
        return;
    mShared = GetTexts().FindEqual(text);
    if (mShared)
        ++mShared->Value;
    else if (GetTexts().Add(text, 1))
        mShared = GetTexts().FindEqual(text);
}

KFCurveText::KFCurveText(const KFCurveText& other) : mShared(other.mShared) {
    if (mShared)
        ++mShared->Value;
}

KFCurveText::~KFCurveText() {
    if (!mShared)
        return;
    if (mShared->Value > 1) {
        --mShared->Value;
        return;
    }
    GetTexts().Remove(mShared->Key);
    // The library may be unloaded after the last node.
    if (GetTexts().GetCount() == 0)
        GetTexts().Clear();
}

// Lists.

KFCurveNodeList::~KFCurveNodeList() { ozaplugins_200602::OzaSdkFree(mBlock); }

int KFCurveNodeList::Find(const KFCurveNode* node) const {
    // Nodes mostly go in the order in which they came, or in the opposite one.
    KFCurveNode** const nodes = begin();
    for (int first = 0, last = mCount - 1; first <= last; ++first, --last) {
        if (nodes[first] == node)
            return first;
        if (nodes[last] == node)
            return last;
    }
    return -1;
}

bool KFCurveNodeList::MakeRoom() {
    if (mBlock && mBlock->First + mCount < mBlock->Room)
        return true;
    if (mBlock && mBlock->First > 0) {
        std::copy(begin(), end(), mBlock->Nodes);
        mBlock->First = 0;
        // Nodes that went first may have left enough room.
        if (mCount <= mBlock->Room / 2)
            return true;
    }

    const int room = std::max(2 * mCount, 1);
    void* block =
        ozaplugins_200602::OzaSdkReallocSmall(mBlock, offsetof(Block, Nodes) + room * sizeof(KFCurveNode*));
    if (!block)
        return false;
    const bool isNew = !mBlock;
    mBlock = static_cast<Block*>(block);
    mBlock->Room = room;
    if (isNew)
        mBlock->First = 0;
    return true;
}

void KFCurveNodeList::InsertAt(int index, KFCurveNode* node) {
    std::copy_backward(begin() + index, end(), end() + 1);
    begin()[index] = node;
    ++mCount;
}

void KFCurveNodeList::RemoveAt(int index) {
    if (index < mCount / 2) {
        std::copy_backward(begin(), begin() + index, begin() + index + 1);
        ++mBlock->First;
    } else {
        std::copy(begin() + index + 1, end(), begin() + index);
    }
    --mCount;
}

} // namespace ozaplugins_200602_KFCurve
