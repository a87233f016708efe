#include "kfcurve/kfcurvenodeparts.h"

#include "kbaselib/kalloc.h"

#include <algorithm>
#include <bit>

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
    if (mShared->Value > 1)
        --mShared->Value;
    else
        GetTexts().Remove(mShared->Key);
}

// Lists.

KFCurveNodeList::~KFCurveNodeList() { ozaplugins_200602::OzaSdkFree(mNodes); }

int KFCurveNodeList::Find(const KFCurveNode* node) const {
    // Nodes mostly go in the order in which they came, or in the opposite one.
    int first = 0, last = mCount - 1;
    while (first <= last && mNodes[first] != node && mNodes[last] != node) {
        ++first;
        --last;
    }
    if (first > last)
        return -1;
    return mNodes[first] == node ? first
                                 : static_cast<int>(std::find(mNodes + first, mNodes + last, node) - mNodes);
}

bool KFCurveNodeList::MakeRoom() {
    // The room is used up whenever the count is a power of two.
    if (mCount != 0 && !std::has_single_bit(static_cast<unsigned>(mCount)))
        return true;
    const std::size_t room = std::max(2 * static_cast<std::size_t>(mCount), std::size_t(1));
    void* nodes = ozaplugins_200602::OzaSdkReallocSmall(mNodes, room * sizeof(KFCurveNode*));
    if (!nodes)
        return false;
    mNodes = static_cast<KFCurveNode**>(nodes);
    return true;
}

void KFCurveNodeList::InsertAt(int index, KFCurveNode* node) {
    std::copy_backward(mNodes + index, mNodes + mCount, mNodes + mCount + 1);
    mNodes[index] = node;
    ++mCount;
}

void KFCurveNodeList::RemoveAt(int index) {
    std::copy(mNodes + index + 1, mNodes + mCount, mNodes + index);
    --mCount;
}

} // namespace ozaplugins_200602_KFCurve
