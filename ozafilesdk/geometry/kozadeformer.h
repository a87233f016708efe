#pragma once

#include "kbaselib/kerror.h"
#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/nodes/kozanodeproperties.h"
#include "ozafilesdk/nodes/kozaobjecttypes.h"
#include "ozafilesdk/nodes/kozatakenodecontainer.h"

namespace ozaplugins_200602 {

class KOzaDeformer;
class KOzaEntity;

/// The handler of a deformer. Skins and clusters have classes of their own, by which connections tell them
/// apart.
class KOzaDeformerProperties : public KOzaAnimatedHandler {
    K_DECLARE_CLASS(KOzaDeformerProperties, KOzaAnimatedHandler)
public:
    explicit KOzaDeformerProperties(KOzaDeformer& deformer);
    KOzaDeformer* GetKOzaDeformer();
    virtual KString GetTypeName() = 0;
};

class KOzaSkinDeformerProperties : public KOzaDeformerProperties {
    K_DECLARE_CLASS(KOzaSkinDeformerProperties, KOzaDeformerProperties)
public:
    using KOzaDeformerProperties::KOzaDeformerProperties;
    KString GetTypeName() override { return "Skin"; }
};

class KOzaClusterDeformerProperties : public KOzaDeformerProperties {
    K_DECLARE_CLASS(KOzaClusterDeformerProperties, KOzaDeformerProperties)
public:
    explicit KOzaClusterDeformerProperties(KOzaDeformer& deformer);
    KString GetTypeName() override { return "Cluster"; }

    ozaplugins_200602_KBaselib::KPropertyObjectList SrcModel;
    bool SrcModelSet(int index, KObject* object) { return SrcModel.SetAt(index, object); }
    KObject* SrcModelGet(int index) { return SrcModel.GetAt(index); }

    /// The associate model.
    ozaplugins_200602_KBaselib::KPropertyObjectList SrcModelReference;
    bool SrcModelReferenceSet(int index, KObject* object) { return SrcModelReference.SetAt(index, object); }
    KObject* SrcModelReferenceGet(int index) { return SrcModelReference.GetAt(index); }
};

/// Skinning as current files store it: a skin stands for the skinning of one geometry and has clusters, each
/// of which carries what a KOzaLink does.
///
/// Everything else works with links; the scene converts between the two. The connections hold the rest: a
/// skin is a source of the geometry's node, its clusters are sources of the skin, and the deforming node is a
/// source of its cluster.
class KOzaDeformer : public KOzaTakeNodeContainer, private IKOzaReferrer {
public:
    using EDeformerType = EOzaDeformerType;

    /// The type "Cluster", in any case, gives a cluster, every other a skin.
    KOzaDeformer(KOzaSdkManager& manager, const char* name, const char* type);
    ~KOzaDeformer() override;

    /// Copies a link into a cluster, but for the nodes, which the scene connects. A skin stays as it is.
    KOzaDeformer& operator=(const KOzaLink& link);

    EDeformerType GetDeformerType() const { return mDeformerType; }

    /// Enters the register of a scene and leaves the one before; null only leaves.
    bool SetEntity(KOzaEntity* entity);
    KOzaEntity* GetEntity() const { return mEntity; }

    void SetMultiLayer(bool multiLayer) { mMultiLayer = multiLayer; }
    bool GetMultiLayer() const { return mMultiLayer; }

    void Destruct() override { mProperties->Destruct(); }
    ENameSpace GetNameSpace() const override { return eGenericNameSpace; }
    KString GetTypeName() override { return mProperties->GetTypeName(); }
    KStringList GetTypeFlags() override;
    KOzaDeformerProperties* GetPropertyHandler() override { return mProperties; }
    static int GetClassID() { return KOzaDeformerProperties::ClassId; }
    void AddChannels(KOzaTakeNode* takeNode) override;

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    /// Skins only; in percent.
    double mDeformAccuracy = 50.0;

    // Clusters only; see KOzaLink.

    KOzaLink::ELinkMode mLinkMode = KOzaLink::ELinkMode(0);
    KString mUserDataID;
    KString mUserData;
    KArrayTemplate<int> mControlPointIndices;
    KArrayTemplate<double> mControlPointWeights;
    KOzaXMatrix mTransform;
    KOzaXMatrix mTransformLink;
    KOzaXMatrix mTransformAssociateModel;
    KOzaXMatrix mTransformParent;
    bool mIsTransformParentSet = false;

private:
    /// The entity is gone.
    void ObjectDestroyed(KOzaManaged& object) override;

    KOzaEntity* mEntity = nullptr;
    EDeformerType mDeformerType;
    bool mMultiLayer = false;
    KOzaDeformerProperties* mProperties;
    KError mError;
};

} // namespace ozaplugins_200602
