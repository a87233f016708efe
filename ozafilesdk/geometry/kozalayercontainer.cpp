/*
 * Keeps an ordered list of layers for a geometry, owns them, and finds elements, materials and
 * textures in them. A layer is reached by its place in the whole list or by its number among the
 * layers with one type of element, and the second way is translated into the first. Layers get the
 * container's entity when they are created and again when it changes. Materials and textures share
 * one set of templates, where count and access by index turn to the node's connected objects if
 * the element only has indices.
 */
#include "ozafilesdk/geometry/kozalayercontainer.h"

#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// Layer numbers come from files, and all layers before one exist as well.
constexpr int kMaxLayerCount = 65536;

/// How many different numbers there are, up to a limit at which the search ends.
int GetDistinctCount(const KArrayTemplate<int>& indices, int limit) {
    // With a limit of 2, the numbers 0, 0, 2, 1 give 2, and the search ends after the third. A
    // limit of 0 gives 0.
    KSet found;
    for (int i = 0; i < indices.GetCount() && found.GetCount() < limit; ++i) {
        const auto key = static_cast<std::uintptr_t>(indices[i]);
        if (!found.Get(key))
            found.Add(key, 1);
    }
    return found.GetCount();
}

} // namespace

// Life.

KOzaLayerContainer::~KOzaLayerContainer() {
    ClearLayers();
    // Without this the entity would keep a pointer to a destroyed container.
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
    // A layer that the list did not take has no other owner, so it is deleted again.
    const int index = layer ? mLayers.Add(layer) : -1;
    if (index < 0)
        delete layer;
    else
        layer->SetEntity(mEntity);
    return index;
}

void KOzaLayerContainer::ClearLayers() { DeleteAndClear(mLayers); }

// Appends layers until the wanted one exists: with one layer present, index 2 makes layers 1 and
// 2. A negative index, or one from kMaxLayerCount on, makes none. If CreateLayer fails, the layers
// made so far stay.
KOzaLayer* KOzaLayerContainer::GetOrCreateLayer(int index) {
    while (mLayers.GetCount() <= index && index < kMaxLayerCount && CreateLayer() >= 0) {
    }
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

// Counts index down at each layer with such an element. If layers 0, 2 and 3 have one, index 1
// drops to 0 at layer 0 and is met at layer 2. The type is tested first, as a layer without the
// element must not use up a number.
int KOzaLayerContainer::GetLayerIndex(int index, KOzaLayerElement::ELayerElementType type) const {
    for (int i = 0; index >= 0 && i < mLayers.GetCount(); ++i) {
        if (mLayers[i]->GetLayerElementOfType(type) && index-- == 0)
            return i;
    }
    return -1;
}

// The layer at globalIndex need not have the element itself: with elements in layers 0, 2 and 3,
// place 1 gives 0 and place 2 gives 1.
int KOzaLayerContainer::GetLayerTypedIndex(int globalIndex, KOzaLayerElement::ELayerElementType type) const {
    int typedIndex = -1;
    for (int i = 0; mLayers.ValidateIndex(globalIndex) && i <= globalIndex; ++i)
        typedIndex += mLayers[i]->GetLayerElementOfType(type) != nullptr;
    return typedIndex;
}

void KOzaLayerContainer::Copy(const KOzaLayerContainer& source, KOzaSdkManager&) { CopyLayers(&source); }

void KOzaLayerContainer::CopyLayers(const KOzaLayerContainer* source) {
    // Copying from itself would clear the source before it is read.
    if (!source || source == this)
        return;
    ClearLayers();
    for (const KOzaLayer* layer : source->mLayers) {
        // A layer that could not be made is left out, and the copying goes on with the next.
        if (KOzaLayer* copy = GetLayer(CreateLayer()))
            *copy = *layer;
    }
}

// The scene.

void KOzaLayerContainer::SetEntity(KOzaEntity* entity) {
    // Registers with the new entity before leaving the old one, so that a refusal leaves the
    // container and its layers as they were.
    if (entity == mEntity || (entity && !entity->AddReferrer(this)))
        return;
    if (mEntity)
        mEntity->RemoveReferrer(this);
    mEntity = entity;
    for (KOzaLayer* layer : mLayers)
        layer->SetEntity(entity);
}

// Adds to the array without emptying it; an object used in several layers is added once for each
// use.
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

/// The objects of one kind that are connected to the node.
template <typename Media> int GetConnectedCount(const KOzaLayerContainer& container) {
    return container.GetNode() ? container.GetNode()->GetPropertyHandler()->GetSrcCount(Media::GetClassID())
                               : 0;
}
template <typename Media> Media* GetConnected(const KOzaLayerContainer& container, int index) {
    // Without a node the count is 0, so no index passes here and the node below is not null.
    if (index < 0 || index >= GetConnectedCount<Media>(container))
        return nullptr;
    KOzaPropertyHandler* handler = container.GetNode()->GetPropertyHandler();
    return GetKOzaObjectOf<Media>(handler->GetSrc(index, Media::GetClassID()));
}

// With indices only, this is the number of different indices, at most that of the connected
// objects: 0, 1, 1, 0 with three materials connected gives 2.
template <typename Element, typename Media>
int GetMediaCount(const KOzaLayerContainer& container, unsigned layer) {
    const Element* element = container.FindElement<Element>(static_cast<int>(layer));
    if (!element)
        return 0;
    return element->mReferenceMode == KOzaLayerElement::eIndex
               ? GetDistinctCount(element->mIndexArray, GetConnectedCount<Media>(container))
               : element->mDirectArray.GetCount();
}

// With indices only, index is the place among the connected objects, and the element's index array
// is not consulted.
template <typename Element, typename Media>
Media* GetMedia(const KOzaLayerContainer& container, int index, unsigned layer) {
    const Element* element = container.FindElement<Element>(static_cast<int>(layer));
    if (!element)
        return nullptr;
    return element->mReferenceMode == KOzaLayerElement::eIndex ? GetConnected<Media>(container, index)
                                                               : element->mDirectArray[index];
}

template <typename Element>
int FindMedia(const KOzaLayerContainer& container, const char* prefix, const char* name, unsigned layer) {
    const Element* element = container.FindElement<Element>(static_cast<int>(layer));
    if (!element || !name)
        return -1;
    const KString fullName = KOzaSdkManager::PrefixName(prefix, name);
    for (int i = 0; i < element->mDirectArray.GetCount(); ++i) {
        const KOzaObject* object = element->mDirectArray.GetObject(i);
        if (object && fullName == object->GetName())
            return i;
    }
    return -1;
}

// The cast from void checks nothing, so media must really point to a Media. Null is refused before
// GetOrCreateLayer, so that it makes no layer.
template <typename Element, typename Media>
int AddMedia(KOzaLayerContainer& container, void* media, unsigned layer) {
    KOzaLayer* owner = media ? container.GetOrCreateLayer(static_cast<int>(layer)) : nullptr;
    if (!owner)
        return -1;
    auto& array = owner->GetOrCreate<Element>().mDirectArray;
    const int found = array.Find(static_cast<Media*>(media));
    return found >= 0 ? found : array.Add(static_cast<Media*>(media));
}

} // namespace

// Kind is pasted into the class names and also becomes the name prefix, as in
// KOzaLayerElementMaterial and "Material::".
#define K_DEFINE_LAYER_MEDIA(Kind, Get, GetCount, FindIndex, Add)                                            \
    KOza##Kind* KOzaLayerContainer::Get(int index, unsigned layer) const {                                   \
        return GetMedia<KOzaLayerElement##Kind, KOza##Kind>(*this, index, layer);                            \
    }                                                                                                        \
    int KOzaLayerContainer::GetCount(unsigned layer) const {                                                 \
        return GetMediaCount<KOzaLayerElement##Kind, KOza##Kind>(*this, layer);                              \
    }                                                                                                        \
    int KOzaLayerContainer::FindIndex(const char* name, unsigned layer) const {                              \
        return FindMedia<KOzaLayerElement##Kind>(*this, #Kind "::", name, layer);                            \
    }                                                                                                        \
    int KOzaLayerContainer::Add(void* media, unsigned layer) {                                               \
        return AddMedia<KOzaLayerElement##Kind, KOza##Kind>(*this, media, layer);                            \
    }
K_DEFINE_LAYER_MEDIA(Material, GM, GMC, GMI, AM)
K_DEFINE_LAYER_MEDIA(Texture, GT, GTC, GTI, AT)

} // namespace ozaplugins_200602
