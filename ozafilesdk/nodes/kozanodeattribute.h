#pragma once

#include "kbaselib/kstring.h"
#include "kbaselib/kstringlist.h"
#include "ozafilesdk/nodes/kozamanaged.h"

namespace ozaplugins_200602 {

class KOzaEntity;
class KOzaNode;
class KOzaObject;
class KOzaTakeNode;

/// What a node is: a mesh, a camera, a light and so on. A node has one attribute at most, and an attribute is
/// on one node at most; KOzaNode::SetNodeAttribute attaches and detaches it. The manager owns it.
///
/// An attribute may animate: it adds its channels to every take of the node that it comes to, and removes
/// them when it leaves.
class KOzaNodeAttribute : public KOzaManaged {
public:
    enum EAttributeType : int {
        eUnidentified = 0, ///< shapes
        eNull = 1,
        eMarker = 2,
        eSkeleton = 3,
        eMesh = 4,
        eNurb = 5,
        ePatch = 6,
        eCamera = 7,
        eCameraSwitcher = 8,
        eLight = 9,
        eOpticalReference = 10,
    };

    explicit KOzaNodeAttribute(KOzaSdkManager& manager) : mManager(&manager) {}
    /// Copies nothing: node and manager stay.
    KOzaNodeAttribute& operator=(const KOzaNodeAttribute&) { return *this; }

    virtual EAttributeType GetAttributeType() const = 0;

    // The node calls these two.
    virtual void SetNode(KOzaNode& node);
    virtual void UnsetNode();

    /// Called for each take node of the node, the default take first. In the default take the curves are also
    /// bound to their properties (KOzaTakeNodeContainer::RegisterDefaultTakeCallback).
    virtual void AddChannels(KOzaTakeNode*) {}
    virtual void RemoveChannels(KOzaTakeNode*) {}
    /// Appends the attribute's properties to a KArrayTemplate<KProperty*>; files store them with the node's.
    virtual void FillPropertyList(void*) {}
    virtual KString GetTypeName() { return KString(); }
    virtual KStringList GetTypeFlags() { return KStringList(); }

    /// The node has entered a scene, or left its own (null): counts the materials and textures that the
    /// attribute itself refers to. Those that are connected to the node are counted with it.
    virtual void SetEntity(KOzaEntity*) {}
    /// Appends these materials and textures.
    virtual void FillUsedObjects(KArrayTemplate<KOzaObject*>&) {}

    /// A clip that is a source of the node has this file. A light shows it, and passes the name no further.
    virtual void SetFileNameFromVideo(const char*) {}

    // For the copy of nodes; K_DECLARE_NODE_ATTRIBUTE writes both.

    /// A new attribute of the same kind, owned by the manager; null when the kind is not made for nodes.
    virtual KOzaNodeAttribute* CreateSameKind(KOzaSdkManager&) const { return nullptr; }
    /// Copies another attribute of the same type.
    virtual void CopyFrom(const KOzaNodeAttribute&) {}

    /// What a node with the attribute is told to store as "MultiTake" and "MultiLayer".
    virtual int GetMultiTakeMode() const { return 1; }
    virtual bool GetMultiLayer() const { return false; }

    /// Null while the attribute is on no node.
    KOzaNode* GetNode() const { return mNode; }
    KOzaSdkManager& GetSdkManager() const { return *mManager; }

private:
    KOzaNode* mNode = nullptr;
    KOzaSdkManager* mManager;
};

/// In the public part of an attribute class: its type, and how nodes copy it. K_DEFINE_NODE_ATTRIBUTE
/// (kozasdkmanager.h) goes into its source.
#define K_DECLARE_NODE_ATTRIBUTE(Class, Type)                                                                \
    EAttributeType GetAttributeType() const override { return Type; }                                        \
    KOzaNodeAttribute* CreateSameKind(KOzaSdkManager& manager) const override;                               \
    void CopyFrom(const KOzaNodeAttribute& other) override { *this = static_cast<const Class&>(other); }

} // namespace ozaplugins_200602
