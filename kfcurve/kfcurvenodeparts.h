#pragma once

#include "kbaselib/ksets.h"

#include <utility>

/// What curve nodes are made of. A scene has millions of nodes, so each part takes the room of one or two
/// pointers.
namespace ozaplugins_200602_KFCurve {

class KFCurveNode;

/// A text that many nodes bear, such as "X". Equal texts are kept once.
class KFCurveText {
public:
    KFCurveText() = default;
    KFCurveText(const char* text);
    KFCurveText(const KFCurveText& other);
    KFCurveText& operator=(KFCurveText other) {
        std::swap(mShared, other.mShared);
        return *this;
    }
    ~KFCurveText();

    /// Never null, and valid as long as a node bears the text.
    operator const char*() const { return mShared ? mShared->Key : ""; }

private:
    /// The text, and how many bear it. Null for the empty text.
    ozaplugins_200602_KBaselib::KCharPtrSet::Pair* mShared = nullptr;
};

/// A reference to a node that knows when the node is gone.
class KFCurveNodeLink {
public:
    KFCurveNodeLink() = default;
    /// Not set when no memory is left.
    explicit KFCurveNodeLink(KFCurveNode* node) : mTarget(new Target{node, 1}) {}
    KFCurveNodeLink(const KFCurveNodeLink& other) : mTarget(other.mTarget) {
        if (mTarget)
            ++mTarget->LinkCount;
    }
    KFCurveNodeLink& operator=(KFCurveNodeLink other) {
        std::swap(mTarget, other.mTarget);
        return *this;
    }
    ~KFCurveNodeLink() {
        if (mTarget && --mTarget->LinkCount == 0)
            delete mTarget;
    }

    KFCurveNode* Get() const { return mTarget ? mTarget->Node : nullptr; }

    /// Whether there has been a node, which may be gone.
    bool IsSet() const { return mTarget != nullptr; }

    /// Tells all copies of this link that the node is gone.
    void TellOfEnd() {
        if (mTarget)
            mTarget->Node = nullptr;
    }

private:
    struct Target {
        K_SDK_ALLOCATED

        KFCurveNode* Node;
        int LinkCount;
    };
    Target* mTarget = nullptr;
};

/// A list of nodes, which it does not own. Adding behind the last and removing at either end are cheap.
class KFCurveNodeList {
public:
    KFCurveNodeList() = default;
    ~KFCurveNodeList();
    KFCurveNodeList(const KFCurveNodeList&) = delete;
    KFCurveNodeList& operator=(const KFCurveNodeList&) = delete;

    int GetCount() const { return mCount; }
    /// Null for an index outside the list.
    KFCurveNode* operator[](int index) const {
        return index >= 0 && index < mCount ? begin()[index] : nullptr;
    }
    KFCurveNode** begin() const { return mBlock ? mBlock->Nodes + mBlock->First : nullptr; }
    KFCurveNode** end() const { return begin() + mCount; }

    /// The index of a node, or -1. Nodes near either end are found at once.
    int Find(const KFCurveNode* node) const;

    /// Comes before each insertion; false when no memory is left for it.
    bool MakeRoom();
    void InsertAt(int index, KFCurveNode* node);
    void RemoveAt(int index);

private:
    struct Block {
        int First; ///< where the list begins
        int Room;
        KFCurveNode* Nodes[1]; ///< as many as there is room for
    };
    Block* mBlock = nullptr;
    int mCount = 0;
};

} // namespace ozaplugins_200602_KFCurve
