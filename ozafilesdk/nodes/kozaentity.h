#pragma once

#include "kobject/kobjectlist.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozaobjecttypes.h"

namespace ozaplugins_200602 {

class KOzaConstraint;
class KOzaDeformer;
class KOzaGenericNode;
class KOzaMaterial;
class KOzaTexture;
class KOzaVideo;

/// The register of a scene: its root node and all nodes below it; the materials, textures, clips and generic
/// nodes that they use, each with the number of its uses; and the scene's deformers and constraints.
///
/// The scene owns it. The objects belong to the manager and keep the register right themselves: nodes when
/// they come and go, media when they are connected, geometries through their layers. What is destroyed leaves
/// it by itself.
class KOzaEntity : public KOzaManaged, private IKOzaReferrer {
public:
    /// Creates the root node "RootNode".
    explicit KOzaEntity(KOzaSdkManager& manager);
    ~KOzaEntity() override;
    KOzaEntity(const KOzaEntity&) = delete;
    KOzaEntity& operator=(const KOzaEntity&) = delete;

    /// Forgets the root, all nodes, materials and textures, and disconnects deformers and constraints. Clips
    /// and generic nodes stay.
    void Clear();

    // Nodes, in the order in which they came. KOzaNode::SetEntity adds and removes them.

    KOzaNode* GetRootNode() const { return mRoot; }
    bool AddNode(KOzaNode* node);
    bool RemoveNode(KOzaNode* node);
    int GetNodeCount() const { return mNodes.GetCount(); }
    KOzaNode* GetNode(int index);
    /// The nodes whose attribute is of a type; with recursive in the order of the hierarchy, parents first.
    void FillNodeArray(KArrayTemplate<KOzaNode*>& nodes, KOzaNodeAttribute::EAttributeType type,
                       bool recursive);

    /// How often a node, a medium or a generic node has left the register; see KOzaEntityWatch.
    unsigned GetDepartureCount() const { return mDepartureCount; }

    // Media and generic nodes, in the order of their first use. Add counts one use more. Remove counts one
    // less, and answers false while the object is still in use or when it is not there. Names are compared
    // with their prefix.

#define K_ENTITY_OBJECTS(Kind)                                                                               \
    bool Add##Kind(KOza##Kind* object);                                                                      \
    bool Remove##Kind(KOza##Kind* object);                                                                   \
    int Get##Kind##Count() const { return m##Kind##s.GetCount(); }                                           \
    KOza##Kind* Get##Kind(int index);                                                                        \
    KOza##Kind* Get##Kind(const char* name);

    K_ENTITY_OBJECTS(Material)
    K_ENTITY_OBJECTS(Texture)
    /// Another clip of the same name is refused (error 10).
    K_ENTITY_OBJECTS(Video)
    K_ENTITY_OBJECTS(GenericNode)
#undef K_ENTITY_OBJECTS
    int GetMaterialIndex(const char* name);

    /// The same for a material, a texture or a clip, whatever its name; other kinds are ignored. A texture
    /// takes its clips along: each counts one use more as long as the texture is in the register. A clip that
    /// comes to another one of its name gets a free name, since files tell clips apart by it.
    void AddUse(KOzaObject& object);
    void RemoveUse(KOzaObject& object);
    /// A material, texture or clip was connected to another object, or disconnected: one use more or less in
    /// the scene of that node, or in all scenes that use that texture.
    static void CountConnection(KOzaObject& object, KPlug* user, bool isConnected);
    /// 0 for an object that is not in the register.
    int GetUseCount(const KOzaObject& object) const;

    // Deformers and constraints, characters included, in the order of adding.

    bool AddDeformer(KOzaDeformer* deformer);
    bool RemoveDeformer(KOzaDeformer* deformer);
    int GetDeformerCount(EOzaDeformerType type = eDeformerAny);
    KOzaDeformer* GetDeformer(int index, EOzaDeformerType type = eDeformerAny);
    KOzaDeformer* GetDeformer(const char* name);

    bool AddConstraint(KOzaConstraint* constraint);
    bool RemoveConstraint(KOzaConstraint* constraint);
    int GetConstraintCount();
    /// A type outside 1 to 7 means everything in the list; a deformer there is null.
    int GetConstraintCount(EOzaConstraintType type);
    KOzaConstraint* GetConstraint(int index);
    KOzaConstraint* GetConstraint(int index, EOzaConstraintType type);
    KOzaConstraint* GetConstraint(const char* name);

    /// Whether no other object of the kind, nor a generic node, has that name.
    bool ValidateNewName(KOzaObject& object, const char* name);

    enum EError : int {
        eNodeIsNull = 0,
        eNodeAlreadyOwned = 1,
        eNodeNotOwned = 2,
        eOutOfRange = 3,
        eMaterialInUse = 4,
        eMaterialNotFound = 5,
        eTextureInUse = 6,
        eTextureNotFound = 7,
        eVideoInUse = 8,
        eVideoNotFound = 9,
        eVideoNameClash = 10,
        eGenericNodeInUse = 11,
        eGenericNodeNotFound = 12,
        eDeformerNotFound = 15,
        eConstraintNotFound = 17,
    };
    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    friend class KOzaNode;

    /// An object with the number of its uses.
    struct KOzaObjectReference {
        K_SDK_ALLOCATED
        KOzaObject* Object;
        int UseCount;
        KOzaPlace Place;
    };

    /// The references of one kind.
    class KOzaReferenceList {
    public:
        KOzaReferenceList(IKOzaReferrer& owner, int inUse, int notFound)
            : mOwner(owner), mInUse(inUse), mNotFound(notFound) {}
        ~KOzaReferenceList() { Clear(); }

        int GetCount() const { return mReferences.GetCount(); }
        KOzaObject* GetAt(int index) const;
        KOzaObject* Find(const char* name) { return GetNames().Find(name); }
        const KOzaNameIndex& GetNames();
        int GetIndex(const KOzaObject* object) const;
        int GetUseCount(const KOzaObject* object) const;
        /// Whether the object is new in the list.
        bool Add(KOzaObject* object);
        /// -1 when the last use is gone and the object with it; else the error that says why not.
        int Remove(KOzaObject* object);
        void Forget(KOzaObject* object);
        void Clear();

        int GetNotFoundError() const { return mNotFound; }

    private:
        KOzaObjectReference* FindReference(const KOzaObject* object) const;

        IKOzaReferrer& mOwner;
        int mInUse;
        int mNotFound;
        KOzaOrderedList<KOzaObjectReference, &KOzaObjectReference::Place> mReferences;
        ozaplugins_200602_KBaselib::KAddressMap<KOzaObject, KOzaObjectReference*>* mByObject = nullptr;
        /// Made with the first search.
        KOzaNameIndex* mByName = nullptr;
    };

    void ObjectDestroyed(KOzaManaged& object) override;
    void UseChanged(KOzaManaged& object, KOzaManaged& used, bool isUsed) override;

    bool Add(KOzaReferenceList& list, KOzaObject* object);
    bool Remove(KOzaReferenceList& list, KOzaObject* object);
    KOzaObject* GetAt(const KOzaReferenceList& list, int index);
    KOzaObject* Find(KOzaReferenceList& list, const char* name);
    KOzaReferenceList* GetListOf(const KOzaObject& object);
    void CountUse(KOzaReferenceList& list, KOzaObject& object);
    /// The error of KOzaReferenceList::Remove.
    int TakeUseBack(KOzaReferenceList& list, KOzaObject* object);
    void CountClips(KOzaObject& texture, bool isUsed);
    /// Renames a clip, whose textures hear of it.
    void GiveFreeName(KOzaObject& clip);

    // The deformers and constraints: objects that are connected to the list through their handlers.
    bool Connect(KOzaObject* object);
    bool Disconnect(KOzaObject* object, int error);
    int GetConnectedCount(int classId) { return mObjects->GetSrcCount(classId); }
    KOzaObject* GetConnected(int index, int classId);
    KOzaObject* FindConnected(const char* name, int classId);

    const KOzaNameIndex& GetNodeNames();

    KOzaNode* mRoot = nullptr;
    KOzaOrderedList<KOzaNode, &KOzaNode::mEntityPlace> mNodes;
    /// Made with the first question for a name.
    KOzaNameIndex* mNodeNames = nullptr;
    KOzaReferenceList mMaterials;
    KOzaReferenceList mTextures;
    KOzaReferenceList mVideos;
    KOzaReferenceList mGenericNodes;
    ozaplugins_200602_KBaselib::KObjectList* mObjects;
    unsigned mDepartureCount = 0;
    KError mError;
};

/// Tells whether all that was in a register when the watch began is still there. Whoever walks over a scene
/// and calls others meanwhile asks afterwards, before he goes on.
class KOzaEntityWatch {
public:
    explicit KOzaEntityWatch(const KOzaEntity& entity)
        : mEntity(entity), mDepartureCount(entity.GetDepartureCount()) {}

    bool IsComplete() const { return mEntity.GetDepartureCount() == mDepartureCount; }

private:
    const KOzaEntity& mEntity;
    unsigned mDepartureCount;
};

/// What the source of a media class defines for the register.
#define K_DEFINE_ENTITY_OBJECTS(Kind)                                                                        \
    bool KOzaEntity::Remove##Kind(KOza##Kind* object) { return Remove(m##Kind##s, object); }                 \
    KOza##Kind* KOzaEntity::Get##Kind(int index) {                                                           \
        return static_cast<KOza##Kind*>(GetAt(m##Kind##s, index));                                           \
    }                                                                                                        \
    KOza##Kind* KOzaEntity::Get##Kind(const char* name) {                                                    \
        return static_cast<KOza##Kind*>(Find(m##Kind##s, name));                                             \
    }                                                                                                        \
    bool KOzaEntity::Add##Kind(KOza##Kind* object) { return Add(m##Kind##s, object); }

} // namespace ozaplugins_200602
