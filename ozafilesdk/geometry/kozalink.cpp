/*
 * Holds the tie between a geometry's control points and the nodes that move them, and renumbers
 * those points when the geometry gets new ones. Indices and weights are two parallel lists, and
 * whatever fills them keeps them equally long. The link registers as a referrer with its nodes, so
 * that it can drop a pointer when a node is destroyed. Both assignments begin with a reset and
 * then fill the link through its own setters where nodes or, from a cluster, points are concerned.
 */
#include "ozafilesdk/geometry/kozalink.h"

#include "ozafilesdk/geometry/kozadeformer.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>

namespace ozaplugins_200602 {

// Copies of points.

KOzaPointCopies::KOzaPointCopies(int oldCount, const KArrayTemplate<int>& sources) {
    // Both passes must skip the same sources, or the second would fill places that the first did
    // not count. With oldCount 3 and sources 0, 2, 0, 5, the starts become 0, 2, 2, 3 and the
    // copies 0, 2, 1: point 0 has copies 0 and 2, point 1 none, point 2 has copy 1, and 5 is
    // unknown.
    const auto isKnown = [&](int source) { return source >= 0 && source < oldCount; };

    // The copies of each point are counted, one place further on, and the counts summed up to starts.
    mStarts.Resize(oldCount + 1);
    for (int source : sources) {
        if (isKnown(source))
            ++mStarts[source + 1];
    }
    for (int i = 0; i < oldCount; ++i)
        mStarts[i + 1] += mStarts[i];

    // The next free place of each point moves on while filling, so it is kept apart from mStarts,
    // which GetCount and GetCopy need unchanged.
    KArrayTemplate<int> next(mStarts);
    mCopies.Resize(mStarts.GetLast());
    for (int i = 0; i < sources.GetCount(); ++i) {
        if (isKnown(sources[i]))
            mCopies[next[sources[i]]++] = i;
    }
}

// Life.

KOzaLink::~KOzaLink() { Reset(); }

// Setting null registers nothing and so cannot fail; it only takes the link off its nodes, which
// the destructor relies on.
void KOzaLink::Reset() {
    PointAt(mLink, nullptr);
    PointAt(mAssociateModel, nullptr);
    mLinkName = mAssociateModelName = mUserDataID = mUserData = "";
    mLinkMode = eAdditive;
    mIsTransformParentSet = false;
    mTransform = mTransformLink = mTransformAssociateModel = mTransformParent = Transform();
    mIndices.Clear();
    mWeights.Clear();
}

KOzaLink& KOzaLink::operator=(const KOzaLink& source) {
    if (this == &source)
        return *this;
    Reset();
    // The names are taken anew from the nodes, so a name left over from a destroyed node is not
    // copied.
    SetLink(source.mLink);
    SetAssociateModel(source.mAssociateModel);
    mUserDataID = source.mUserDataID;
    mUserData = source.mUserData;
    mLinkMode = source.mLinkMode;
    mIsTransformParentSet = source.mIsTransformParentSet;
    mTransform = source.mTransform;
    mTransformLink = source.mTransformLink;
    mTransformAssociateModel = source.mTransformAssociateModel;
    mTransformParent = source.mTransformParent;
    mIndices = source.mIndices;
    mWeights = source.mWeights;

    // Without memory for one of them, both stay equally long.
    const int count = std::min(mIndices.GetCount(), mWeights.GetCount());
    mIndices.SetCount(count);
    mWeights.SetCount(count);
    return *this;
}

KOzaLink& KOzaLink::operator=(const KOzaDeformer& cluster) {
    Reset();
    if (cluster.GetDeformerType() != eDeformerCluster)
        return *this;
    mLinkMode = cluster.mLinkMode;
    mUserDataID = cluster.mUserDataID;
    mUserData = cluster.mUserData;
    mTransform.SetMatrix(cluster.mTransform);
    mTransformLink.SetMatrix(cluster.mTransformLink);
    mTransformAssociateModel.SetMatrix(cluster.mTransformAssociateModel);
    mTransformParent.SetMatrix(cluster.mTransformParent);
    // Setting the matrix in the struct does not touch this flag, so it is copied by itself.
    mIsTransformParentSet = cluster.mIsTransformParentSet;

    // In a file the two lists may differ in length.
    const int count =
        std::min(cluster.mControlPointIndices.GetCount(), cluster.mControlPointWeights.GetCount());
    // A negative index is dropped together with its weight: 4, -1, 7 leaves two points.
    for (int i = 0; i < count; ++i)
        AddControlPointIndex(cluster.mControlPointIndices[i], cluster.mControlPointWeights[i]);
    return *this;
}

// Nodes.

bool KOzaLink::PointAt(KOzaNode*& place, KOzaNode* node) {
    // The new node is registered before the old one is released, so that a failure leaves the
    // place as it was.
    if (node && !node->AddReferrer(this))
        return false;
    if (place)
        place->RemoveReferrer(this);
    place = node;
    return true;
}

void KOzaLink::ObjectDestroyed(KOzaManaged& object) {
    // One node may be in both places, so the search does not stop at the first. The stored names
    // stay.
    for (KOzaNode** place : {&mLink, &mAssociateModel}) {
        if (*place == &object)
            *place = nullptr;
    }
}

void KOzaLink::SetLink(KOzaNode* node) {
    // Null does not clear the link as it does for the associate model; Reset does.
    if (!node)
        return;
    if (PointAt(mLink, node))
        mLinkName = node->GetName();
}

void KOzaLink::SetAssociateModel(KOzaNode* node) {
    if (PointAt(mAssociateModel, node))
        mAssociateModelName = node ? node->GetName() : "";
}

KString KOzaLink::GetAssociateModelName() const {
    return mAssociateModel ? KString(mAssociateModel->GetName()) : mAssociateModelName;
}

// The application's text.

void KOzaLink::SetUserData(const KString& id, const KString& data) {
    mUserDataID = id;
    mUserData = data;
}

KString KOzaLink::GetUserData(const KString& id) const {
    return mUserDataID.CompareNoCase(id) == 0 ? mUserData : KString();
}

// Control points.

void KOzaLink::AddControlPointIndex(int index, double weight) {
    // Both lists stay equally long, even when memory ends between them.
    if (index < 0 || mWeights.Add(weight) < 0)
        return;
    if (mIndices.Add(index) < 0)
        mWeights.SetCount(mIndices.GetCount());
}

// Builds new lists from the old and swaps them in at the end. If old points 0 and 2 have weights
// 0.5 and 1, and their copies are 0 and 2, and 1, the first pass gives points 0 and 1 with 0.5 and
// 1, and the second adds point 2 with 0.5.
void KOzaLink::RenumberControlPoints(const KOzaPointCopies& copies) {
    KArrayTemplate<int> indices;
    KArrayTemplate<double> weights;
    const auto add = [&](int entry, int copy) {
        if (weights.Add(mWeights[entry]) >= 0 && indices.Add(copies.GetCopy(mIndices[entry], copy)) < 0)
            weights.SetCount(indices.GetCount());
    };

    // The points keep their order; further copies come behind them.
    for (int i = 0; i < mIndices.GetCount(); ++i) {
        // GetCopy does not check its arguments, so points without copies must be left out here.
        if (copies.GetCount(mIndices[i]) > 0)
            add(i, 0);
    }
    for (int i = 0; i < mIndices.GetCount(); ++i) {
        for (int copy = 1; copy < copies.GetCount(mIndices[i]); ++copy)
            add(i, copy);
    }
    mIndices.Swap(indices);
    mWeights.Swap(weights);
}

// Transforms.

void KOzaLink::Transform::SetMatrix(const KOzaXMatrix& matrix) {
    T = matrix.GetT();
    R = GetExactR(matrix);
    S = matrix.GetS();
}

// Only translation, rotation and scaling are kept, so shear in a matrix given to SetMatrix does
// not come back.
KOzaXMatrix& KOzaLink::Transform::GetMatrix(KOzaXMatrix& matrix) const {
    matrix.SetTRS(T, R, S);
    return matrix;
}

// One part is enough to make the parent count as set; on a new link, the rotation is then 0 and
// the scaling 1.
void KOzaLink::SetTransformParentT(const KOzaVector4& T) {
    mTransformParent.T = T;
    mIsTransformParentSet = true;
}

void KOzaLink::SetTransformParentR(const KOzaVector4& R) {
    mTransformParent.R = R;
    mIsTransformParentSet = true;
}

void KOzaLink::SetTransformParentS(const KOzaVector4& S) {
    mTransformParent.S = S;
    mIsTransformParentSet = true;
}

void KOzaLink::SetTransformParentMatrix(const KOzaXMatrix& matrix) {
    mTransformParent.SetMatrix(matrix);
    mIsTransformParentSet = true;
}

// The manager's links.

KOzaLink* KOzaSdkManager::AllocateKOzaLink() { return new KOzaLink; }
KOzaLink* KOzaSdkManager::CreateKOzaLink() { return Keep(eLinks, AllocateKOzaLink()); }
bool KOzaSdkManager::DestroyKOzaLink(KOzaLink* link) { return Destroy(eLinks, link); }
KOzaLink* KOzaSdkManager::GetKOzaLink(int index) const { return GetKept<KOzaLink>(eLinks, index); }

} // namespace ozaplugins_200602
