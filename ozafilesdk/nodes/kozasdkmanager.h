#pragma once

#include "kbaselib/kerror.h"
#include "kobject/kobjectlist.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozaobjecttypes.h"

#include <type_traits>

namespace ozaplugins_200602 {

class KOzaConstraint;
class KOzaConstraintAim;
class KOzaConstraintParent;
class KOzaConstraintPosition;
class KOzaConstraintRotation;
class KOzaConstraintScale;
class KOzaConstraintSingleChainIK;
class KOzaDeformer;
class KOzaExporter;
class KOzaGenericNode;
class KOzaGeometryConverter;
class KOzaImageConverter;
class KOzaImporter;
class KOzaLink;
class KOzaMaterial;
class KOzaPose;
class KOzaScene;
class KOzaSceneInfo;
class KOzaShape;
class KOzaTexture;
class KOzaThumbnail;
class KOzaVideo;

/// Replacements for the C library's memory functions.
struct KOzaMemoryAllocator {
    void* (*mMalloc)(std::size_t size);
    void* (*mCalloc)(std::size_t count, std::size_t size);
    void* (*mRealloc)(void* block, std::size_t size);
    void (*mFree)(void* block);
};

/// Makes, owns and destroys every object of the SDK. Every import and export begins with one:
///
///     KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
///     KOzaScene* scene = manager->CreateKOzaScene();
///     ...
///     manager->DestroyKOzaSdkManager(); // and everything that it still owns
///
/// Scenes and nodes only refer to objects. Names are given with or without the prefix of their kind, and get
/// it. What is not found leaves the error 0 and answers null or false.
///
/// Only one thread at a time may use the SDK, whatever manager it has. To convert many files at once, start
/// several processes.
///
/// A derived manager can replace objects by its own: the allocation operations make them, and everything else
/// goes through these.
class KOzaSdkManager {
public:
    K_SDK_ALLOCATED

    static KOzaSdkManager* CreateKOzaSdkManager();
    virtual void DestroyKOzaSdkManager();

    KOzaSdkManager();
    virtual ~KOzaSdkManager();
    KOzaSdkManager(const KOzaSdkManager&) = delete;
    KOzaSdkManager& operator=(const KOzaSdkManager&) = delete;

    /// Destroys everything, scenes first. The manager stays usable.
    virtual void Clear();

    /// Replaces the memory functions of the process. Call it before anything else of the SDK: blocks that
    /// exist already would go back to the new functions. False, and no change, when one is missing.
    static bool SetMemoryAllocator(const KOzaMemoryAllocator* allocator);

    /// The prefix, and behind it the name without the prefix it may have ("Model::Arm" from "Arm" or
    /// "Null::Arm"); an empty name becomes "Name".
    static KString PrefixName(const char* prefix, const char* name);

    // Scenes.

    KOzaScene* CreateKOzaScene();
    /// With recursive, the nodes of the scene and their attributes go as well. Materials, textures, clips,
    /// poses and constraints stay with the manager in any case: who converts many files takes a manager for
    /// each.
    ///
    /// A scene that is being read or written goes when that is done.
    virtual bool DestroyKOzaScene(KOzaScene* scene, bool recursive);
    int GetKOzaSceneCount() const { return mLists[eScenes].GetCount(); }
    KOzaScene* GetKOzaScene(int index) const;

    // Nodes. With recursive, everything below the node and the attributes found there go as well; without,
    // they are detached and stay.

    KOzaNode* CreateKOzaNode(const char* name);
    virtual bool DestroyKOzaNode(KOzaNode* node, bool recursive);
    /// The index counts the nodes of that name.
    virtual KOzaNode* FindKOzaNode(const char* name, int index = 0);
    int GetKOzaNodeCount() const { return mLists[eNodes].GetCount(); }
    KOzaNode* GetKOzaNode(int index) const;

    // Attributes of nodes, and shapes. An attribute is detached from its node before it goes.

    KOzaNull* CreateKOzaNull();
    KOzaMarker* CreateKOzaMarker();
    KOzaCamera* CreateKOzaCamera();
    KOzaCameraSwitcher* CreateKOzaCameraSwitcher();
    KOzaLight* CreateKOzaLight();
    KOzaSkeleton* CreateKOzaSkeleton();
    KOzaMesh* CreateKOzaMesh();
    KOzaPatch* CreateKOzaPatch();
    KOzaNurb* CreateKOzaNurb();
    KOzaOpticalReference* CreateKOzaOpticalReference();
    virtual bool DestroyKOzaNodeAttribute(KOzaNodeAttribute* attribute);
    KOzaShape* CreateKOzaShape();
    virtual bool DestroyKOzaShape(KOzaShape* shape);

    // Links between a geometry and what deforms it.

    KOzaLink* CreateKOzaLink();
    virtual bool DestroyKOzaLink(KOzaLink* link);
    int GetKOzaLinkCount() const { return mLists[eLinks].GetCount(); }
    KOzaLink* GetKOzaLink(int index) const;

    // Media. The index of the searches counts the objects of that name.

    KOzaMaterial* CreateKOzaMaterial(const char* name);
    virtual bool DestroyKOzaMaterial(KOzaMaterial* material);
    virtual KOzaMaterial* FindKOzaMaterial(const char* name, int index = 0);
    int GetKOzaMaterialCount() const { return mLists[eMaterials].GetCount(); }
    KOzaMaterial* GetKOzaMaterial(int index) const;

    KOzaTexture* CreateKOzaTexture(const char* name);
    virtual bool DestroyKOzaTexture(KOzaTexture* texture);
    virtual KOzaTexture* FindKOzaTexture(const char* name, int index = 0);
    int GetKOzaTextureCount() const { return mLists[eTextures].GetCount(); }
    KOzaTexture* GetKOzaTexture(int index) const;

    KOzaVideo* CreateKOzaVideo(const char* name);
    virtual bool DestroyKOzaVideo(KOzaVideo* video);
    virtual KOzaVideo* FindKOzaVideo(const char* name, int index = 0);
    int GetKOzaVideoCount() const { return mLists[eVideos].GetCount(); }
    KOzaVideo* GetKOzaVideo(int index) const;

    // Poses, generic nodes and user properties are found by their whole name.

    KOzaPose* CreateKOzaPose(const char* name, bool isBindPose);
    virtual bool DestroyKOzaPose(KOzaPose* pose);
    virtual KOzaPose* FindKOzaPose(const char* name);
    int GetKOzaPoseCount() const { return mLists[ePoses].GetCount(); }
    KOzaPose* GetKOzaPose(int index) const;

    /// The name stays as it is; null for a null name.
    KOzaGenericNode* CreateKOzaGenericNode(const char* name);
    virtual bool DestroyKOzaGenericNode(KOzaGenericNode* node);
    virtual KOzaGenericNode* FindKOzaGenericNode(const char* name);

    /// Null without name or label.
    KOzaUserProperty* CreateKOzaUserProperty(const char* name, const char* typeName, const char* label);
    KOzaUserProperty* CreateKOzaUserProperty(KProperty* property);
    virtual bool DestroyKOzaUserProperty(KOzaUserProperty* property);
    /// The first that was created or published, on any object.
    virtual KOzaUserProperty* FindKOzaUserProperty(const char* name);

    // Deformers and constraints. A deformer of the type "Cluster" is a cluster, any other a skin; a
    // constraint of a type outside 1 to 6 is null.

    KOzaDeformer* CreateKOzaDeformer(const char* name, const char* typeName);
    virtual bool DestroyKOzaDeformer(KOzaDeformer* deformer);
    KOzaConstraint* CreateKOzaConstraint(const char* name, EOzaConstraintType type);
    /// Characters too.
    bool DestroyKOzaConstraint(KOzaConstraint* constraint);
    int GetKOzaConstraintCount();
    int GetKOzaConstraintCount(EOzaConstraintType type);
    KOzaConstraint* GetKOzaConstraint(int index, EOzaConstraintType type);
    /// Takes over a deformer, a constraint or a character that was made by hand.
    void AdoptConnected(KOzaObject& object);

    // Thumbnails, scene infos, converters, importers and exporters. An importer or exporter at work stays.

    KOzaThumbnail* CreateKOzaThumbnail();
    virtual bool DestroyKOzaThumbnail(KOzaThumbnail* thumbnail);
    KOzaSceneInfo* CreateKOzaSceneInfo();
    virtual bool DestroyKOzaSceneInfo(KOzaSceneInfo* info);
    KOzaGeometryConverter* CreateKOzaGeometryConverter();
    bool DestroyKOzaGeometryConverter(KOzaGeometryConverter* converter);
    KOzaImageConverter* CreateKOzaImageConverter();
    bool DestroyKOzaImageConverter(KOzaImageConverter* converter);
    int GetKOzaImageConverterCount() const { return mLists[eImageConverters].GetCount(); }
    KOzaImageConverter* GetKOzaImageConverter(int index) const;
    KOzaExporter* CreateKOzaExporter();
    bool DestroyKOzaExporter(KOzaExporter* exporter);
    KOzaImporter* CreateKOzaImporter();
    bool DestroyKOzaImporter(KOzaImporter* importer);

    // What was made since a moment can be taken back as a whole, see KOzaUnfinishedRead. Scenes, importers,
    // exporters and user properties stay; those of an object that goes end with it.

    std::uint64_t GetCreationCount() const { return mCreationCount; }
    void DestroyCreatedSince(std::uint64_t creationCount);

    /// Records the skinned geometries of a scene and their bones in a bind pose, unless one lists them.
    void CreateMissingBindPoses(KOzaScene* scene);
    int GetBindPoseCount(KOzaScene* scene);

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    // The allocation operations. They return a new object that was made for this manager, with the name as
    // given, or null; the creating operation lists it.

    virtual KOzaScene* AllocateKOzaScene();
    virtual KOzaNode* AllocateKOzaNode(const char* name);
    virtual KOzaNull* AllocateKOzaNull();
    virtual KOzaMarker* AllocateKOzaMarker();
    virtual KOzaCamera* AllocateKOzaCamera();
    virtual KOzaLight* AllocateKOzaLight();
    virtual KOzaSkeleton* AllocateKOzaSkeleton();
    virtual KOzaMesh* AllocateKOzaMesh();
    virtual KOzaPatch* AllocateKOzaPatch();
    virtual KOzaNurb* AllocateKOzaNurb();
    virtual KOzaOpticalReference* AllocateKOzaOpticalReference();
    virtual KOzaLink* AllocateKOzaLink();
    virtual KOzaMaterial* AllocateKOzaMaterial(const char* name);
    virtual KOzaShape* AllocateKOzaShape();
    virtual KOzaTexture* AllocateKOzaTexture(const char* name);
    virtual KOzaVideo* AllocateKOzaVideo(const char* name);
    virtual KOzaPose* AllocateKOzaPose(const char* name, bool isBindPose);
    virtual KOzaUserProperty* AllocateKOzaUserProperty(const char* name, const char* typeName,
                                                       const char* label);
    virtual KOzaUserProperty* AllocateKOzaUserProperty(KProperty* property);
    virtual KOzaGenericNode* AllocateKOzaGenericNode(const char* name);
    virtual KOzaDeformer* AllocateKOzaDeformer(const char* name, const char* typeName);
    virtual KOzaThumbnail* AllocateKOzaThumbnail();
    virtual KOzaSceneInfo* AllocateKOzaSceneInfo();
    virtual KOzaGeometryConverter* AllocateKOzaGeometryConverter();
    virtual KOzaImageConverter* AllocateKOzaImageConverter();
    virtual KOzaExporter* AllocateKOzaExporter();
    virtual KOzaImporter* AllocateKOzaImporter();
    virtual KOzaConstraintPosition* AllocateKOzaConstraintPosition(const char* name);
    virtual KOzaConstraintRotation* AllocateKOzaConstraintRotation(const char* name);
    virtual KOzaConstraintScale* AllocateKOzaConstraintScale(const char* name);
    virtual KOzaConstraintParent* AllocateKOzaConstraintParent(const char* name);
    virtual KOzaConstraintSingleChainIK* AllocateKOzaConstraintSingleChainIK(const char* name);
    virtual KOzaConstraintAim* AllocateKOzaConstraintAim(const char* name);

private:
    friend class KOzaObject;
    friend class KOzaPose;

    /// The manager's lists, in the order in which Clear empties them.
    enum EList : int {
        eScenes,
        eAttributes,
        eNodes,
        eLinks,
        eMaterials,
        eShapes,
        eTextures,
        eVideos,
        ePoses,
        eUserProperties,
        eGenericNodes,
        eThumbnails,
        eSceneInfos,
        eGeometryConverters,
        eImageConverters,
        eExporters,
        eImporters,
        eListCount,
    };

    // What the operations of all kinds are made of. Each class defines its own in its source, with these or
    // with the macros below.

    /// Lists a new object; null stays null.
    template <typename T> T* Keep(EList list, T* object) {
        if (object) {
            mLists[list].Add(object);
            object->mCreationNumber = ++mCreationCount;
        }
        if constexpr (std::is_base_of_v<KOzaObject, T>) {
            if (object && mNames[list])
                mNames[list]->Add(*object);
        }
        return object;
    }
    template <typename T> T* GetKept(EList list, int index) const {
        return static_cast<T*>(mLists[list].GetAt(index));
    }
    /// By the whole name; for lists of scene objects.
    template <typename T> T* FindKept(EList list, const char* name, int index = 0) {
        return static_cast<T*>(FindObject(list, name, index));
    }
    /// Takes an object off its list, tells whoever points at it, and deletes it. False and error 0 when it is
    /// not there.
    bool Destroy(EList list, KOzaManaged* object);

    KOzaObject* FindObject(EList list, const char* name, int index);
    void Delete(EList list, KOzaManaged* object);
    /// Null when there is none.
    KPlug* GetLastConnected() const;
    void DestroyLastConnected();
    void DeleteConnected(KOzaObject* object);

    // Where user properties are searched in the order in which they came to be.
    void AddPropertySource(KOzaManaged& source) { mPropertySources.Add(&source); }
    void ForgetPropertySource(KOzaManaged& source) { mPropertySources.Remove(&source); }

    /// The same for deformers and constraints, which are connected to one list through their handlers.
    bool DestroyConnected(KOzaObject* object);
    KOzaObject* GetConnected(int index, int classId);

    KOzaOrderedList<KOzaManaged, &KOzaManaged::mManagerPlace> mLists[eListCount];
    /// Made with the first search.
    KOzaNameIndex* mNames[eListCount] = {};
    std::uint64_t mCreationCount = 0;
    /// The user properties that were created, and in place of all that it published, each object that did.
    KOzaOrderedList<KOzaManaged, &KOzaManaged::mPropertyPlace> mPropertySources;
    ozaplugins_200602_KBaselib::KObjectList* mObjects;
    /// What all poses share; the first one makes it.
    KOzaManaged* mPoseIndex = nullptr;
    KError mError;
};

/// What the source of an attribute class defines: K_DEFINE_NODE_ATTRIBUTE(Camera, eCamera) for KOzaCamera.
#define K_DEFINE_NODE_ATTRIBUTE(Kind, Type)                                                                  \
    KOza##Kind* KOzaSdkManager::AllocateKOza##Kind() { return new KOza##Kind(*this); }                       \
    KOza##Kind* KOzaSdkManager::CreateKOza##Kind() { return Keep(eAttributes, AllocateKOza##Kind()); }       \
    K_DEFINE_NODE_ATTRIBUTE_ACCESS(Kind, Type)

/// The same for one whose allocation is no operation of its own.
#define K_DEFINE_NODE_ATTRIBUTE_ACCESS(Kind, Type)                                                           \
    KOzaNodeAttribute* KOza##Kind::CreateSameKind(KOzaSdkManager& manager) const {                           \
        return manager.CreateKOza##Kind();                                                                   \
    }                                                                                                        \
    KOza##Kind* KOzaNode::Get##Kind() const {                                                                \
        return mAttribute && mAttribute->GetAttributeType() == KOzaNodeAttribute::Type                       \
                   ? static_cast<KOza##Kind*>(mAttribute)                                                    \
                   : nullptr;                                                                                \
    }

/// What the source of a media class defines: K_DEFINE_SDK_MEDIA(Texture) for KOzaTexture and "Texture::".
/// K_DEFINE_ENTITY_OBJECTS (kozaentity.h) belongs to it.
#define K_DEFINE_SDK_MEDIA(Kind)                                                                             \
    KOza##Kind* KOzaSdkManager::AllocateKOza##Kind(const char* name) { return new KOza##Kind(*this, name); } \
    KOza##Kind* KOzaSdkManager::CreateKOza##Kind(const char* name) {                                         \
        return Keep(e##Kind##s, AllocateKOza##Kind(PrefixName(#Kind "::", name)));                           \
    }                                                                                                        \
    bool KOzaSdkManager::DestroyKOza##Kind(KOza##Kind* object) { return Destroy(e##Kind##s, object); }       \
    KOza##Kind* KOzaSdkManager::FindKOza##Kind(const char* name, int index) {                                \
        return FindKept<KOza##Kind>(e##Kind##s, PrefixName(#Kind "::", name), index);                        \
    }                                                                                                        \
    KOza##Kind* KOzaSdkManager::GetKOza##Kind(int index) const {                                             \
        return GetKept<KOza##Kind>(e##Kind##s, index);                                                       \
    }

} // namespace ozaplugins_200602
