#pragma once

#include "kbaselib/kaddressmap.h"
#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/ksets.h"
#include "ozafilesdk/nodes/kozanameindex.h"

#include <optional>

namespace ozaplugins_200602 {

class KOzaEntity;
class KOzaGenericNode;
class KOzaGeometry;
class KOzaMaterial;
class KOzaNode;
class KOzaTakeNode;
class KOzaTexture;
class KOzaVideo;

/// Collects the nodes of a hierarchy that fail a test, parents first. It owns none of what it lists.
///
///     KOzaNodeFinderBadScale finder;
///     if (finder.Apply(*scene.GetRootNode()).GetCount() > 0)
///         Warn(finder.NonUniformScaleAnimatedNodeArray());
class KOzaNodeFinder {
public:
    virtual ~KOzaNodeFinder() = default;

    /// Tests a node and everything below it, and answers all that was found since the last Reset.
    virtual const KArrayTemplate<KOzaNode*>& Apply(KOzaNode& root);
    /// Forgets what was found; settings stay.
    virtual void Reset() { mResult.Clear(); }

protected:
    /// Whether the node belongs to the result.
    virtual bool CheckNode(KOzaNode& node) = 0;

private:
    KArrayTemplate<KOzaNode*> mResult;
};

/// Finds scaling that other programs can't follow: bones whose scale is not 1, axes below 0, and axes that
/// differ. The first and the last only matter to nodes with children.
///
/// A node gets into one list for its default take and into one for its current take.
class KOzaNodeFinderBadScale : public KOzaNodeFinder {
public:
    bool GetCheckBoneScale() const { return mBoneScale.IsChecked; }
    void SetCheckBoneScale(bool check) { mBoneScale.IsChecked = check; }
    bool GetCheckNegativeScale() const { return mNegativeScale.IsChecked; }
    void SetCheckNegativeScale(bool check) { mNegativeScale.IsChecked = check; }
    bool GetCheckNonUniformScale() const { return mNonUniformScale.IsChecked; }
    void SetCheckNonUniformScale(bool check) { mNonUniformScale.IsChecked = check; }
    /// How far scales may differ and still count as equal.
    double GetEpsilon() const { return mEpsilon; }
    void SetEpsilon(double epsilon) { mEpsilon = epsilon; }

    // Static means the default take, animated the current one when that is another.

    const KArrayTemplate<KOzaNode*>& BoneScaleStaticNodeArray() const { return mBoneScale.Static; }
    const KArrayTemplate<KOzaNode*>& BoneScaleAnimatedNodeArray() const { return mBoneScale.Animated; }
    const KArrayTemplate<KOzaNode*>& NegativeScaleStaticNodeArray() const { return mNegativeScale.Static; }
    const KArrayTemplate<KOzaNode*>& NegativeScaleAnimatedNodeArray() const {
        return mNegativeScale.Animated;
    }
    const KArrayTemplate<KOzaNode*>& NonUniformScaleStaticNodeArray() const {
        return mNonUniformScale.Static;
    }
    const KArrayTemplate<KOzaNode*>& NonUniformScaleAnimatedNodeArray() const {
        return mNonUniformScale.Animated;
    }

    void Reset() override;

protected:
    bool CheckNode(KOzaNode& node) override;

private:
    struct Finding {
        bool IsChecked = true;
        KArrayTemplate<KOzaNode*> Static;
        KArrayTemplate<KOzaNode*> Animated;
    };
    struct ScaleCurves;

    bool CheckTakeNode(KOzaNode& node, const KOzaTakeNode& takeNode,
                       KArrayTemplate<KOzaNode*> Finding::*list);
    Finding* CheckCurves(ScaleCurves& curves, bool isBone);
    Finding* CheckValues(const double* values, int count, bool isBone);

    double mEpsilon = 2.220446049250313e-16;
    Finding mBoneScale;
    Finding mNegativeScale;
    Finding mNonUniformScale;
};

/// Finds names that repeat in a hierarchy, or that another scene has already. It looks at nodes and, on
/// request, at the materials, textures and clips of their geometry. Names are compared with their prefix.
///
/// What is used a second time counts as a repetition.
class KOzaNodeFinderDuplicateName : public KOzaNodeFinder {
public:
    enum EKind : int { eNodes, eMaterials, eTextures, eVideos, eGenericNodes, eKindCount };

    /// The other scene's register, or null.
    explicit KOzaNodeFinderDuplicateName(KOzaEntity* entity) : mEntity(entity) {}

    /// Whether names of a kind are compared, and not only listed. Nodes and generic nodes are at first.
    bool GetState(int kind) const { return mStates[kind]; }
    void SetState(int kind, bool isCompared) { mStates[kind] = isCompared; }

    /// Everything of the kind that was met, and what bears the name of something before it.
#define K_FOUND_OBJECTS(Kind)                                                                                \
    KArrayTemplate<KOza##Kind*>& Get##Kind##Array() { return m##Kind##s.HandOut(); }                         \
    KArrayTemplate<KOza##Kind*>& GetDuplicate##Kind##Array() { return m##Kind##s.Duplicates; }

    K_FOUND_OBJECTS(Node)
    K_FOUND_OBJECTS(Material)
    K_FOUND_OBJECTS(Texture)
    K_FOUND_OBJECTS(Video)
    /// The caller adds these.
    K_FOUND_OBJECTS(GenericNode)
#undef K_FOUND_OBJECTS

    /// Whether the scene or the array has a generic node of that name; it becomes a duplicate then.
    bool CheckGenericNodeName(const char* name);

    const KArrayTemplate<KOzaNode*>& Apply(KOzaNode& root) override;
    void Reset() override;

protected:
    bool CheckNode(KOzaNode& node) override;

private:
    template <typename T> struct FoundObjects {
        KArrayTemplate<T*> Duplicates;

        /// From now on, others may change the array at any time.
        KArrayTemplate<T*>& HandOut() {
            mIsHandedOut = true;
            return mObjects;
        }
        /// Follows what they changed; comes before the operations below.
        void Update();
        /// The first object of that name.
        T* Find(const char* name) const { return static_cast<T*>(mNames->Find(name)); }
        bool Contains(const T* object) const { return mKnown.Contains(object); }
        void Add(T* object);
        void Reset();

    private:
        void Register(T* object);
        void Forget();

        KArrayTemplate<T*> mObjects;
        bool mIsHandedOut = false;
        /// The array as the names know it.
        KArrayTemplate<T*> mRegistered;
        std::optional<KOzaNameIndex> mNames{std::in_place};
        ozaplugins_200602_KBaselib::KAddressMap<T> mKnown;
    };

    template <typename T>
    void Check(EKind kind, FoundObjects<T>& found, T* object, bool isInScene, bool& isDuplicate);
    template <typename Element, typename T, typename GetObject, typename FindInScene>
    bool CheckLayers(const KOzaGeometry& geometry, EKind kind, FoundObjects<T>& found, GetObject getObject,
                     FindInScene findInScene);

    KOzaEntity* mEntity;
    bool mStates[eKindCount] = {true, false, false, false, true};
    FoundObjects<KOzaNode> mNodes;
    FoundObjects<KOzaMaterial> mMaterials;
    FoundObjects<KOzaTexture> mTextures;
    FoundObjects<KOzaVideo> mVideos;
    FoundObjects<KOzaGenericNode> mGenericNodes;
    KCharPtrSet mSceneNodes;
};

} // namespace ozaplugins_200602
