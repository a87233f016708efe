#pragma once

#include "ozafilesdk/geometry/kozalayer.h"
#include "ozafilesdk/nodes/kozanodeattribute.h"

namespace ozaplugins_200602 {

/// A node attribute with layers, which it owns: the base of all geometry.
///
/// While it belongs to a scene, the scene counts the materials and textures in the direct arrays of its
/// layers, unless the element only has indices.
class KOzaLayerContainer : public KOzaNodeAttribute, protected IKOzaReferrer {
public:
    explicit KOzaLayerContainer(KOzaSdkManager& manager) : KOzaNodeAttribute(manager) {}
    ~KOzaLayerContainer() override;

    /// The index of the new layer.
    int CreateLayer();
    void ClearLayers();
    int GetLayerCount() const { return mLayers.GetCount(); }
    /// Null when out of range.
    KOzaLayer* GetLayer(int index) const { return mLayers[index]; }
    /// Makes all layers up to that one when they are missing; null below 0.
    KOzaLayer* GetOrCreateLayer(int index);

    // Layer elements by their class, as in FindElement<KOzaLayerElementUV>(0); null where there is none.

    /// That of one layer.
    template <typename Element> Element* FindElement(int layer) const {
        const KOzaLayer* found = GetLayer(layer);
        return found ? found->Get<Element>() : nullptr;
    }
    /// That of the first layer that has one.
    template <typename Element> Element* FindFirstElement() const {
        for (const KOzaLayer* layer : mLayers) {
            if (Element* element = layer->Get<Element>())
                return element;
        }
        return nullptr;
    }

    // The layers that hold an element of one type, numbered by themselves.

    int GetLayerCount(KOzaLayerElement::ELayerElementType type) const;
    KOzaLayer* GetLayer(int index, KOzaLayerElement::ELayerElementType type) const;
    /// Its place among all layers, or -1.
    int GetLayerIndex(int index, KOzaLayerElement::ELayerElementType type) const;
    /// The way back: the number of the last such layer up to that place, or -1.
    int GetLayerTypedIndex(int globalIndex, KOzaLayerElement::ELayerElementType type) const;

    /// Replaces all layers by copies. Materials and textures are shared.
    void Copy(const KOzaLayerContainer& source, KOzaSdkManager& manager);
    void CopyLayers(const KOzaLayerContainer* source);

    /// The scene that counts the materials and textures; null for none.
    void SetEntity(KOzaEntity* entity) override;
    void UnsetEntity() { SetEntity(nullptr); }
    KOzaEntity* GetEntity() const { return mEntity; }
    void FillUsedObjects(KArrayTemplate<KOzaObject*>& objects) override;

    // Materials and textures of one layer: get, count, index of a name, and add, which makes the layer and
    // answers the index of one that is there already. Elements that only have indices answer with what is
    // connected to the node.

    KOzaMaterial* GM(int index, unsigned layer = 0) const;
    int GMC(unsigned layer = 0) const;
    int GMI(const char* name, unsigned layer = 0) const;
    int AM(void* material, unsigned layer = 0);
    KOzaTexture* GT(int index, unsigned layer = 0) const;
    int GTC(unsigned layer = 0) const;
    int GTI(const char* name, unsigned layer = 0) const;
    int AT(void* texture, unsigned layer = 0);

protected:
    void ObjectDestroyed(KOzaManaged& object) override;

private:
    KOzaEntity* mEntity = nullptr;
    KArrayTemplate<KOzaLayer*> mLayers;
};

} // namespace ozaplugins_200602
