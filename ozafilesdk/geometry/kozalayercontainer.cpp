#include "ozafilesdk/geometry/kozalayercontainer.h"

#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// Layer numbers come from files, and all layers before one exist as well.
constexpr int kMaxLayerCount = 65536;

/// What the accessors need to know of materials and of textures.
struct MediaKind {
    const char* Prefix;
    KOzaObject::ENameSpace NameSpace;
};
constexpr MediaKind kMaterials = {"Material::", KOzaObject::eMaterialNameSpace};
constexpr MediaKind kTextures = {"Texture::", KOzaObject::eTextureNameSpace};

/// The objects of one kind that are connected to a node.
KArrayTemplate<KOzaObject*> GetConnected(KOzaNode* node, const MediaKind& kind) {
    KArrayTemplate<KOzaObject*> objects;
    KOzaPropertyHandler* handler = node ? node->GetPropertyHandler() : nullptr;
    for (int i = 0; handler && i < handler->GetSrcCount(); ++i) {
        KOzaObject* object = GetKOzaObjectOf(handler->GetSrc(i));
        if (object && object->GetNameSpace() == kind.NameSpace)
            objects.Add(object);
    }
    return objects;
}

int GetDistinctCount(const KArrayTemplate<int>& indices) {
    KArrayTemplate<int> sorted(indices);
    std::sort(sorted.begin(), sorted.end());
    return static_cast<int>(std::unique(sorted.begin(), sorted.end()) - sorted.begin());
}

} // namespace

// Life.

KOzaLayerContainer::~KOzaLayerContainer() {
    ClearLayers();
    if (mEntity)
        mEntity->RemoveReferrer(this);
}

void KOzaLayerContainer::ObjectDestroyed(KOzaManaged& object) {
    if (&object == mEntity)
        mEntity = nullptr;
}

// Layers.

int KOzaLayerContainer::CreateLayer() {
    auto* layer = new KOzaLayer;
    layer->SetEntity(mEntity);
    return mLayers.Add(layer);
}

void KOzaLayerContainer::ClearLayers() { DeleteAndClear(mLayers); }

KOzaLayer* KOzaLayerContainer::GetOrCreateLayer(int index) {
    while (mLayers.GetCount() <= index && index < kMaxLayerCount)
        CreateLayer();
    return GetLayer(index);
}

int KOzaLayerContainer::GetLayerCount(KOzaLayerElement::ELayerElementType type) const {
    return static_cast<int>(std::count_if(mLayers.begin(), mLayers.end(), [type](const KOzaLayer* layer) {
        return layer->GetLayerElementOfType(type) != nullptr;
    }));
}

KOzaLayer* KOzaLayerContainer::GetLayer(int index, KOzaLayerElement::ELayerElementType type) const {
    return GetLayer(GetLayerIndex(index, type));
}

int KOzaLayerContainer::GetLayerIndex(int index, KOzaLayerElement::ELayerElementType type) const {
    for (int i = 0; index >= 0 && i < mLayers.GetCount(); ++i) {
        if (mLayers[i]->GetLayerElementOfType(type) && index-- == 0)
            return i;
    }
    return -1;
}

int KOzaLayerContainer::GetLayerTypedIndex(int globalIndex, KOzaLayerElement::ELayerElementType type) const {
    int typedIndex = -1;
    for (int i = 0; mLayers.ValidateIndex(globalIndex) && i <= globalIndex; ++i)
        typedIndex += mLayers[i]->GetLayerElementOfType(type) != nullptr;
    return typedIndex;
}

void KOzaLayerContainer::Copy(const KOzaLayerContainer& source, KOzaSdkManager&) { CopyLayers(&source); }

void KOzaLayerContainer::CopyLayers(const KOzaLayerContainer* source) {
    if (!source || source == this)
        return;
    ClearLayers();
    for (const KOzaLayer* layer : source->mLayers)
        *GetLayer(CreateLayer()) = *layer;
}

// The scene.

void KOzaLayerContainer::SetEntity(KOzaEntity* entity) {
    if (entity == mEntity)
        return;
    if (entity)
        entity->AddReferrer(this);
    if (mEntity)
        mEntity->RemoveReferrer(this);
    mEntity = entity;
    for (KOzaLayer* layer : mLayers)
        layer->SetEntity(entity);
}

void KOzaLayerContainer::FillUsedObjects(KArrayTemplate<KOzaObject*>& objects) {
    const auto add = [&](const auto* element) {
        if (!element || element->mReferenceMode == KOzaLayerElement::eIndex)
            return;
        for (int i = 0; i < element->mDirectArray.GetCount(); ++i) {
            if (KOzaObject* object = element->mDirectArray.GetObject(i))
                objects.Add(object);
        }
    };
    for (const KOzaLayer* layer : mLayers) {
        add(layer->GetMaterials());
        add(layer->GetTextures());
    }
}

// Materials and textures of one layer. Layer numbers are compared as signed ones.

namespace {

template <typename Element> Element* FindElement(const KOzaLayerContainer& container, unsigned layer) {
    const KOzaLayer* found = container.GetLayer(static_cast<int>(layer));
    return found ? found->Get<Element>() : nullptr;
}

template <typename Element>
int GetMediaCount(const KOzaLayerContainer& container, unsigned layer, const MediaKind& kind) {
    const Element* element = FindElement<Element>(container, layer);
    if (!element)
        return 0;
    if (element->mReferenceMode != KOzaLayerElement::eIndex)
        return element->mDirectArray.GetCount();
    return std::min(GetDistinctCount(element->mIndexArray),
                    GetConnected(container.GetNode(), kind).GetCount());
}

template <typename Element>
KOzaObject* GetMedia(const KOzaLayerContainer& container, int index, unsigned layer, const MediaKind& kind) {
    const Element* element = FindElement<Element>(container, layer);
    if (!element)
        return nullptr;
    return element->mReferenceMode == KOzaLayerElement::eIndex
               ? GetConnected(container.GetNode(), kind)[index]
               : element->mDirectArray.GetObject(index);
}

template <typename Element>
int FindMedia(const KOzaLayerContainer& container, const char* name, unsigned layer, const MediaKind& kind) {
    const Element* element = FindElement<Element>(container, layer);
    if (!element || !name)
        return -1;
    const KString fullName = KOzaSdkManager::PrefixName(kind.Prefix, name);
    for (int i = 0; i < element->mDirectArray.GetCount(); ++i) {
        const KOzaObject* object = element->mDirectArray.GetObject(i);
        if (object && fullName == object->GetName())
            return i;
    }
    return -1;
}

template <typename Element, typename Media>
int AddMedia(KOzaLayerContainer& container, Media* media, unsigned layer) {
    KOzaLayer* owner = media ? container.GetOrCreateLayer(static_cast<int>(layer)) : nullptr;
    if (!owner)
        return -1;
    auto& array = owner->GetOrCreate<Element>().mDirectArray;
    const int found = array.Find(media);
    return found >= 0 ? found : array.Add(media);
}

} // namespace

int KOzaLayerContainer::GMC(unsigned layer) const {
    return GetMediaCount<KOzaLayerElementMaterial>(*this, layer, kMaterials);
}
int KOzaLayerContainer::GTC(unsigned layer) const {
    return GetMediaCount<KOzaLayerElementTexture>(*this, layer, kTextures);
}

KOzaMaterial* KOzaLayerContainer::GM(int index, unsigned layer) const {
    return KOzaMediaArray<KOzaMaterial>::FromObject(
        GetMedia<KOzaLayerElementMaterial>(*this, index, layer, kMaterials));
}
KOzaTexture* KOzaLayerContainer::GT(int index, unsigned layer) const {
    return KOzaMediaArray<KOzaTexture>::FromObject(
        GetMedia<KOzaLayerElementTexture>(*this, index, layer, kTextures));
}

int KOzaLayerContainer::GMI(const char* name, unsigned layer) const {
    return FindMedia<KOzaLayerElementMaterial>(*this, name, layer, kMaterials);
}
int KOzaLayerContainer::GTI(const char* name, unsigned layer) const {
    return FindMedia<KOzaLayerElementTexture>(*this, name, layer, kTextures);
}

int KOzaLayerContainer::AM(void* material, unsigned layer) {
    return AddMedia<KOzaLayerElementMaterial>(*this, static_cast<KOzaMaterial*>(material), layer);
}
int KOzaLayerContainer::AT(void* texture, unsigned layer) {
    return AddMedia<KOzaLayerElementTexture>(*this, static_cast<KOzaTexture*>(texture), layer);
}

} // namespace ozaplugins_200602
