/*
 * Keeps the bones of an ASF skeleton and gathers their motion as curves. Once bones are created
 * and moved, SetupPosition sorts the list and derives the rest frames that GetLocal, RemoveDummy
 * and the motion depend on. The list owns the bones; the pointers between parents and children
 * only refer to them. Curves are used in the order Begin, Add, End and MoveTo, which hands them to
 * a take.
 */
#include "ozafilesdk/motion/kozaasfscene.h"

#include "ozafilesdk/motion/kozaskeletonnodes.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaAsfScene, KObject)

// A bone.

namespace {

bool HasDof(const KOzaAsfNode& node, int first, int last) {
    return std::any_of(node.mDofs, node.mDofs + node.mDofCount,
                       [=](int dof) { return dof >= first && dof <= last; });
}

} // namespace

bool KOzaAsfNode::HasTranslation() const { return HasDof(*this, eTX, eTZ); }
bool KOzaAsfNode::HasRotation() const { return HasDof(*this, eRZ, eRX); }

// The bone's own turns come last in the order, and axes that it lacks come first. With rx and rz,
// axes becomes {2, 0} and the order 6; with rx alone, axes[1] keeps its preset 1 and the order is
// 10.
int KOzaAsfNode::GetRotationOrder() const {
    // By the last axis and the one before it.
    static constexpr int sEulerOrderBuf[3][3] = {{10, 10, 4}, {8, 8, 2}, {6, 0, 0}};
    int axes[] = {2, 1};
    int found = 0;
    for (int i = mDofCount - 1; i >= 0 && found < 2; --i)
        if (mDofs[i] >= eRZ)
            axes[found++] = eRX - mDofs[i];
    return sEulerOrderBuf[axes[0]][axes[1]];
}

// Going backwards puts each turn before those already there, so the one listed first happens
// first. Moves go straight into the last row, unchanged by the bone's turns.
KgeAMatrix KOzaAsfNode::GetLocal(const double* values) const {
    KgeAMatrix local;
    for (int i = mDofCount - 1; i >= 0; --i) {
        if (mDofs[i] >= eRZ)
            TurnFirst(local, eRX - mDofs[i], values[i]);
        else
            local[3][mDofs[i]] += values[i];
    }
    KmAA(local, mRest, local);
    return local;
}

void KOzaAsfNode::GetValues(const KgeAMatrix& local, const KgeAMatrix& rest, double* values) const {
    KgeAMatrix own;
    KmAiA(own, rest, local);
    double inOrder[3], angles[3], others[3];
    KmRtoVord(inOrder, own, GetRotationOrder());

    // The same rotation has a second form. The one counts that takes fewer turns that the bone can't do.
    for (int i = 0; i < 3; ++i) {
        // For example, a bone with rx and rz that turns by X 100 and Z 30 may come back as Y 180,
        // X 80, Z -150. The other form is Y 0, X 100, Z 30: it loses nothing where the first loses
        // 180 degrees, so it is taken.
        const int axis = KmEulerAxis[GetRotationOrder()][i];
        angles[axis] = inOrder[i];
        others[axis] = std::remainder(i == 1 ? 180 - inOrder[i] : inOrder[i] + 180, 360);
    }
    const auto getLoss = [this](const double* turns) {
        double loss = 0.0;
        for (int axis = 0; axis < 3; ++axis)
            if (!HasDof(*this, eRX - axis, eRX - axis))
                loss += std::abs(turns[axis]);
        return loss;
    };
    const double* turns = getLoss(others) < getLoss(angles) ? others : angles;

    for (int i = 0; i < mDofCount; ++i)
        values[i] = mDofs[i] >= eRZ ? turns[eRX - mDofs[i]] : own[3][mDofs[i]];
}

// The skeleton.

void KOzaAsfScene::Destruct() {
    mNodes.clear();
    KObject::Destruct();
}

KOzaAsfNode& KOzaAsfScene::CreateRoot() {
    // References to earlier bones end here.
    mNodes.clear();
    return *mNodes.emplace_back(std::make_unique<KOzaAsfNode>("root"));
}

KOzaAsfNode& KOzaAsfScene::CreateNode(const KString& name, KOzaAsfNode& parent) {
    KOzaAsfNode& node = *mNodes.emplace_back(std::make_unique<KOzaAsfNode>(name));
    node.mParent = &parent;
    parent.mChildren.push_back(&node);
    return node;
}

void KOzaAsfScene::MoveNode(KOzaAsfNode& node, KOzaAsfNode& parent) {
    if (node.mParent != GetRoot())
        return;
    // SortNodes takes all that left the root off its list at once.
    node.mParent = &parent;
    parent.mChildren.push_back(&node);
}

// Needs a root. Bones that hang on each other in a ring are not reached, so count stays too low,
// and after false the order of the list means nothing.
bool KOzaAsfScene::SortNodes() {
    KOzaAsfNode* root = GetRoot();
    std::erase_if(root->mChildren, [root](const KOzaAsfNode* child) { return child->mParent != root; });

    KSdkVector<KOzaAsfNode*> pending{root};
    int count = 0;
    while (!pending.empty()) {
        KOzaAsfNode* node = pending.back();
        pending.pop_back();
        node->mIndex = count++;
        // Pushed backwards, the first child is taken next: a root with A and C, and B below A,
        // gives root 0, A 1, B 2, C 3.
        pending.insert(pending.end(), node->mChildren.rbegin(), node->mChildren.rend());
    }
    std::ranges::sort(mNodes, {}, [](const auto& node) { return node->mIndex; });
    return count == GetCount();
}

bool KOzaAsfScene::SetupPosition() {
    if (!SortNodes())
        return false;
    for (const auto& node : mNodes) {
        KmIJKtoR(node->mGlobalRotation, node->mAxis[0], node->mAxis[1], node->mAxis[2], node->mAxisOrder);
        // Brings the direction from the world into the bone's axes: a bone 10 long along Y, with
        // axes turned by 90 degrees about Z, ends at (10, 0, 0). Its children begin there.
        node->mEnd = node->mGlobalRotation.Inverse().MultT(node->mDirection * node->mLength);

        KmMset(node->mRest, node->mGlobalRotation);
        if (const KOzaAsfNode* parent = node->mParent) {
            KmRiR(node->mRest, parent->mGlobalRotation, node->mRest);
            std::copy_n(&parent->mEnd[0], 3, node->mRest[3]);
        }
    }
    return true;
}

/// Has a bone take over what hangs on the dummies among its children.
static void AdoptFromDummies(KOzaAsfNode& bone) {
    // Bones keep their order and the adopted ones follow backwards: A, D1 with B and C, and D2
    // with E become A, E, C, B. A dummy doesn't move, so its rest frame can be merged into theirs.
    const KSdkVector<KOzaAsfNode*> children = std::exchange(bone.mChildren, {});
    std::copy_if(children.begin(), children.end(), std::back_inserter(bone.mChildren),
                 std::not_fn(&KOzaAsfNode::IsDummy));
    for (auto child = children.rbegin(); child != children.rend(); ++child) {
        const KOzaAsfNode& dummy = **child;
        if (!dummy.IsDummy())
            continue;
        for (auto adopted = dummy.mChildren.rbegin(); adopted != dummy.mChildren.rend(); ++adopted) {
            KmAA((*adopted)->mRest, dummy.mRest, (*adopted)->mRest);
            (*adopted)->mParent = &bone;
            bone.mChildren.push_back(*adopted);
        }
    }
}

// SetupPosition must have run, for the order and the rest frames. Indexes change here, so curves
// kept by index must follow the new ones.
void KOzaAsfScene::RemoveDummy() {
    // From the leaves up: what a dummy hands over holds no dummies any more.
    for (int i = GetCount() - 1; i >= 0; --i)
        AdoptFromDummies(GetNode(i));
    std::erase_if(mNodes, [](const auto& node) { return node->IsDummy(); });
    SortNodes();
}

// Curves.

KOzaAsfCurves::~KOzaAsfCurves() {
    // MoveTo leaves null behind for what a take received, so the curves left here have no other
    // owner.
    for (auto& curves : mCurves)
        for (KFCurve* curve : curves)
            if (curve)
                curve->Destroy();
}

bool KOzaAsfCurves::Begin(const KOzaAsfNode& bone, int keyCount) {
    static constexpr float kColors[][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const bool isNeeded[] = {bone.HasTranslation(), bone.HasRotation()};
    for (int kind = 0; kind < kKindCount; ++kind) {
        if (!isNeeded[kind])
            continue;
        for (int i = 0; i < 3; ++i) {
            mCurves[kind][i] = ozaplugins_200602_KFCurve::KFCurveCreate();
            mCurves[kind][i]->SetColor(kColors[i]);
        }
        if (!mKeys[kind].Begin(mCurves[kind], KOzaVectorKeyWriter::EKind(kind), keyCount))
            return false;
    }
    return true;
}

void KOzaAsfCurves::Add(KTime time, const KgeAMatrix& local) {
    if (mCurves[KOzaVectorKeyWriter::eTranslation][0])
        mKeys[KOzaVectorKeyWriter::eTranslation].Add(time, local[3]);
    if (mCurves[KOzaVectorKeyWriter::eRotation][0]) {
        double angles[3];
        // These angles include the rest pose and are in XYZ order, whatever the order of the
        // bone's own turns.
        mKeys[KOzaVectorKeyWriter::eRotation].Add(time, KmRtoVXYZ(angles, local));
    }
}

void KOzaAsfCurves::End() {
    for (int kind = 0; kind < kKindCount; ++kind) {
        if (!mCurves[kind][0])
            continue;
        mKeys[kind].End();
        mKeys[kind].Clean();
    }
}

void KOzaAsfCurves::MoveTo(const KOzaTakeNode& take) {
    const KFCurveNode* channels[] = {take.FindTransformChannel("T"), take.FindTransformChannel("R")};
    for (int kind = 0; kind < kKindCount; ++kind)
        for (int i = 0; i < 3; ++i)
            if (mCurves[kind][i])
                channels[kind]->Get(i)->FCurveReplace(std::exchange(mCurves[kind][i], nullptr));
}

} // namespace ozaplugins_200602
