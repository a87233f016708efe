#pragma once

#include "kbaselib/kstring.h"
#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/nodes/kozamanaged.h"

namespace ozaplugins_200602 {

class KOzaDeformer;
class KOzaNode;

/// Where old control points are found among new ones: new point i is a copy of the old one sources[i].
class KOzaPointCopies {
public:
    KOzaPointCopies(int oldCount, const KArrayTemplate<int>& sources);

    /// The new points that are copies of an old one, in order. None for a point that did not exist.
    int GetCount(int point) const {
        return point >= 0 && point < mStarts.GetCount() - 1 ? mStarts[point + 1] - mStarts[point] : 0;
    }
    int GetCopy(int point, int index) const { return mCopies[mStarts[point] + index]; }

private:
    /// Where each point's copies begin, and the end of the last.
    KArrayTemplate<int> mStarts;
    KArrayTemplate<int> mCopies;
};

/// Ties control points of a geometry to a node that deforms it, usually a bone: each point with a weight, and
/// where geometry and node stood when they were tied.
///
/// Other programs also want a bind pose, which tells where all these nodes stood: when the skins of a scene
/// are complete, KOzaSdkManager::CreateMissingBindPoses makes it.
///
/// The nodes belong to the manager; when one is destroyed, the link has it no longer.
class KOzaLink : public KOzaManaged, private IKOzaReferrer {
public:
    /// How the weights of one point over all links are meant: normalised to a sum of 1, added as they are, or
    /// summing to 1 already.
    enum ELinkMode : int { eNormalize = 0, eAdditive = 1, eTotal1 = 2 };

    KOzaLink() = default;
    ~KOzaLink() override;
    KOzaLink(const KOzaLink&) = delete;
    KOzaLink& operator=(const KOzaLink& source);
    /// Takes a cluster's weights and transforms, and no nodes; any other deformer leaves the link reset.
    KOzaLink& operator=(const KOzaDeformer& cluster);

    /// Makes it a new link.
    void Reset();

    // Nodes.

    /// Null is ignored.
    void SetLink(KOzaNode* node);
    KOzaNode* GetLink() const { return mLink; }
    /// The name that the node had when it was set.
    KString GetLinkName() const { return mLinkName; }

    /// A second node, for bindings that use one; null for none.
    void SetAssociateModel(KOzaNode* node);
    KOzaNode* GetAssociateModel() const { return mAssociateModel; }
    /// The node's present name.
    KString GetAssociateModelName() const;

    void SetLinkMode(ELinkMode mode) { mLinkMode = mode; }
    ELinkMode GetLinkMode() const { return mLinkMode; }

    // A text of the application, and what it calls it.

    void SetUserData(const KString& id, const KString& data);
    KString GetUserDataID() const { return mUserDataID; }
    KString GetUserData() const { return mUserData; }
    /// Empty for another id; case does not matter.
    KString GetUserData(const KString& id) const;

    // Control points.

    /// A negative index is ignored.
    void AddControlPointIndex(int index, double weight);
    int GetControlPointIndicesCount() const { return mIndices.GetCount(); }
    /// Both have that many items, and stay valid until points are added. An index may lie outside the
    /// geometry: files are not tested for it.
    int* GetControlPointIndices() const { return mIndices.GetArray(); }
    double* GetControlPointWeights() const { return mWeights.GetArray(); }

    /// The geometry has new control points. Each copy of a point gets its weight; points without copy go.
    void RenumberControlPoints(const KOzaPointCopies& copies);

    // Where things stood: the geometry, the node, the associate model, and a parent. Each transform is kept
    // as translation, rotation in degrees and scaling. The getters answer their argument.

#define K_LINK_TRANSFORM(Name)                                                                               \
    void Set##Name##T(const KOzaVector4& T) { m##Name.T = T; }                                               \
    void Set##Name##R(const KOzaVector4& R) { m##Name.R = R; }                                               \
    void Set##Name##S(const KOzaVector4& S) { m##Name.S = S; }                                               \
    void Set##Name##Matrix(const KOzaXMatrix& matrix) { m##Name.SetMatrix(matrix); }                         \
    K_LINK_TRANSFORM_GETTERS(Name)
#define K_LINK_TRANSFORM_GETTERS(Name)                                                                       \
    KOzaVector4& Get##Name##T(KOzaVector4& T) const { return T = m##Name.T; }                                \
    KOzaVector4& Get##Name##R(KOzaVector4& R) const { return R = m##Name.R; }                                \
    KOzaVector4& Get##Name##S(KOzaVector4& S) const { return S = m##Name.S; }                                \
    KOzaXMatrix& Get##Name##Matrix(KOzaXMatrix& matrix) const { return m##Name.GetMatrix(matrix); }

    K_LINK_TRANSFORM(Transform)
    K_LINK_TRANSFORM(TransformLink)
    K_LINK_TRANSFORM(TransformAssociateModel)
    K_LINK_TRANSFORM_GETTERS(TransformParent)
#undef K_LINK_TRANSFORM
#undef K_LINK_TRANSFORM_GETTERS

    // The parent's transform counts from its first value on.

    void SetTransformParentT(const KOzaVector4& T);
    void SetTransformParentR(const KOzaVector4& R);
    void SetTransformParentS(const KOzaVector4& S);
    void SetTransformParentMatrix(const KOzaXMatrix& matrix);
    bool IsTransformParentSet() const { return mIsTransformParentSet; }

private:
    struct Transform {
        void SetMatrix(const KOzaXMatrix& matrix);
        KOzaXMatrix& GetMatrix(KOzaXMatrix& matrix) const;

        KOzaVector4 T{0, 0, 0, 1};
        KOzaVector4 R{0, 0, 0, 1};
        KOzaVector4 S{1, 1, 1, 1};
    };

    void ObjectDestroyed(KOzaManaged& object) override;
    /// False when no memory is left.
    bool PointAt(KOzaNode*& place, KOzaNode* node);

    KOzaNode* mLink = nullptr;
    KOzaNode* mAssociateModel = nullptr;
    KString mLinkName;
    /// Once the node is gone, the name it had.
    KString mAssociateModelName;
    KString mUserDataID;
    KString mUserData;
    ELinkMode mLinkMode = eAdditive;
    bool mIsTransformParentSet = false;
    Transform mTransform;
    Transform mTransformLink;
    Transform mTransformAssociateModel;
    Transform mTransformParent;
    KArrayTemplate<int> mIndices;
    KArrayTemplate<double> mWeights;
};

} // namespace ozaplugins_200602
