#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/kstring.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/nodes/kozacolor.h"
#include "ozafilesdk/nodes/kozamanaged.h"

#include <tuple>
#include <type_traits>

namespace ozaplugins_200602 {

class KOzaEntity;
class KOzaMaterial;
class KOzaObject;
class KOzaTexture;

/// What all layer elements say of themselves: to what of the geometry their values belong, and how these are
/// found. The numbers of all three enumerations have their texts in files.
class KOzaLayerElement {
public:
    K_SDK_ALLOCATED

    enum ELayerElementType : int {
        eUndefined = 0,
        eNormal = 1,
        eMaterial = 2,
        eTexture = 3,
        ePolygonGroup = 4,
        eUV = 5,
        eVertexColor = 6,
    };
    enum EMappingMode : int {
        eNone = 0,
        eByControlPoint = 1,
        eByPolygonVertex = 2,
        eByPolygon = 3,
        eAllSame = 4,
    };
    /// Direct: a value for each mapped item. Index: an index for each, which selects among the objects that
    /// are connected to the node. Index to direct: an index for each, into the values.
    enum EReferenceMode : int { eDirect = 0, eIndex = 1, eIndexToDirect = 2 };

    // The modes as files write them. Any other number has the text of 0, and any other text stands for 0.

    static const char* GetMappingModeText(int mode);
    static EMappingMode FindMappingMode(const char* text);
    static const char* GetReferenceModeText(int mode);
    static EReferenceMode FindReferenceMode(const char* text);

    EMappingMode mMappingMode = eNone;
    EReferenceMode mReferenceMode = eDirect;
    KString mName;
};

/// The materials or textures of a layer element, which belong to the manager. When one is destroyed, null
/// takes its place, so that indices into the list stay right.
///
/// While the geometry belongs to a scene, each item counts there as one use, unless its element only has
/// indices.
class KOzaMediaArrayBase : private IKOzaReferrer {
public:
    explicit KOzaMediaArrayBase(const KOzaLayerElement& element) : mElement(element) {}
    KOzaMediaArrayBase(const KOzaMediaArrayBase&) = delete;
    /// Copies the items; element and scene stay.
    KOzaMediaArrayBase& operator=(const KOzaMediaArrayBase& other);
    ~KOzaMediaArrayBase();

    int GetCount() const { return mObjects.GetCount(); }
    bool ValidateIndex(int index) const { return mObjects.ValidateIndex(index); }
    /// The item as a scene object; null outside the array.
    KOzaObject* GetObject(int index) const { return mObjects[index]; }
    /// The object must be of the array's kind.
    int AddObject(KOzaObject* object);
    void Clear();

    /// The scene in which the items count, or null.
    void SetEntity(KOzaEntity* entity);

protected:
    void SetObject(int index, KOzaObject* object);
    KOzaObject* TakeObject(int index);

    KArrayTemplate<KOzaObject*> mObjects;

private:
    void ObjectDestroyed(KOzaManaged& object) override;
    /// False when no memory is left.
    bool Hold(KOzaObject* object);
    void LetGo(KOzaObject* object);
    void UpdateCounting();

    const KOzaLayerElement& mElement;
    KOzaEntity* mEntity = nullptr;
    /// Where the items are counted now.
    KOzaEntity* mCountedIn = nullptr;
};

/// The same as an array of T*, which is KOzaMaterial* or KOzaTexture*; who uses it includes that class.
template <typename T> class KOzaMediaArray : public KOzaMediaArrayBase {
public:
    using KOzaMediaArrayBase::KOzaMediaArrayBase;

    /// Null outside the array.
    T* operator[](int index) const { return static_cast<T*>(GetObject(index)); }
    T* GetAt(int index) const { return (*this)[index]; }

    /// The index of the new item.
    int Add(T* item) { return AddObject(item); }
    void SetAt(int index, T* item) { SetObject(index, item); }
    T* RemoveAt(int index) { return static_cast<T*>(TakeObject(index)); }
    /// The first such item, or -1.
    int Find(T* item) const { return mObjects.Find(item); }
};

/// A corner of a polygon, by all numbers under which a layer may have something for it: its own among the
/// corners of all polygons, that of its control point, and that of its polygon. See KOzaMesh::GetCorner.
struct KOzaCorner {
    int Corner = -1;
    int Point = -1;
    int Polygon = -1;
};

/// The values of one layer element. What a corner shows is found the same way for all elements:
///
///     const int index = UVs->FindCornerValue(mesh->GetCorner(polygon, position));
///     if (index >= 0)
///         Show(UVs->mDirectArray[index]);
template <typename T> class KOzaLayerElementTemplate : public KOzaLayerElement {
public:
    using DirectArray =
        std::conditional_t<std::is_pointer_v<T>, KOzaMediaArray<std::remove_pointer_t<T>>, KArrayTemplate<T>>;

    /// The place in the direct array of what a corner shows, whatever the mapping mode. -1 when it shows
    /// nothing: without mapping, where an array is too short, and where an index leads out of the values.
    ///
    /// An element that only has indices has no values, so the answer is -1 as well. There, the indices of
    /// materials and textures count what is connected to the node (see KOzaLayerContainer::GM), and those of
    /// polygon groups are the groups themselves.
    int FindCornerValue(const KOzaCorner& corner) const;

    /// The same for a control point, a corner or a polygon, whichever the mapping mode says; 0 when all have
    /// the same.
    int GetDirectIndex(int item) const {
        int index = mReferenceMode == eDirect ? item : -1;
        if (mReferenceMode == eIndexToDirect && mIndexArray.ValidateIndex(item))
            index = mIndexArray[item];
        return mDirectArray.ValidateIndex(index) ? index : -1;
    }

    DirectArray mDirectArray = MakeDirectArray();
    KArrayTemplate<int> mIndexArray;

private:
    DirectArray MakeDirectArray() {
        if constexpr (std::is_pointer_v<T>)
            return DirectArray(*this);
        else
            return DirectArray();
    }
};

template <typename T> int KOzaLayerElementTemplate<T>::FindCornerValue(const KOzaCorner& corner) const {
    switch (mMappingMode) {
    case eByControlPoint:
        return GetDirectIndex(corner.Point);
    case eByPolygonVertex:
        return GetDirectIndex(corner.Corner);
    case eByPolygon:
        return GetDirectIndex(corner.Polygon);
    case eAllSame:
        return GetDirectIndex(0);
    default:
        return -1;
    }
}

class KOzaLayerElementTexture : public KOzaLayerElementTemplate<KOzaTexture*> {
public:
    enum EBlendMode : int { eTranslucent = 0, eAdd = 1, eModulate = 2, eModulate2 = 3, eMaxBlend = 4 };

    KOzaLayerElementTexture() { mReferenceMode = eIndexToDirect; }

    static const char* GetBlendModeText(int mode);
    static EBlendMode FindBlendMode(const char* text);

    EBlendMode mBlendMode = eTranslucent;
    double mAlpha = 1.0;
};

using KOzaLayerElementNormal = KOzaLayerElementTemplate<KOzaVector4>;
using KOzaLayerElementMaterial = KOzaLayerElementTemplate<KOzaMaterial*>;
using KOzaLayerElementPolygonGroup = KOzaLayerElementTemplate<int>;
using KOzaLayerElementUV = KOzaLayerElementTemplate<KOzaVector2>;
using KOzaLayerElementVertexColor = KOzaLayerElementTemplate<KOzaColor>;

/// One layer of a geometry: at most one element of each kind, which it owns.
class KOzaLayer {
public:
    K_SDK_ALLOCATED

    KOzaLayer() = default;
    virtual ~KOzaLayer() { Clear(); }
    KOzaLayer(const KOzaLayer&) = delete;
    /// Copies all elements; materials and textures are shared.
    KOzaLayer& operator=(const KOzaLayer& source);

    void Clear();

    KOzaLayerElementNormal* GetNormals() const { return Get<KOzaLayerElementNormal>(); }
    KOzaLayerElementMaterial* GetMaterials() const { return Get<KOzaLayerElementMaterial>(); }
    KOzaLayerElementTexture* GetTextures() const { return Get<KOzaLayerElementTexture>(); }
    KOzaLayerElementPolygonGroup* GetPolygonGroups() const { return Get<KOzaLayerElementPolygonGroup>(); }
    KOzaLayerElementUV* GetUVs() const { return Get<KOzaLayerElementUV>(); }
    KOzaLayerElementVertexColor* GetVertexColors() const { return Get<KOzaLayerElementVertexColor>(); }
    KOzaLayerElement* GetLayerElementOfType(KOzaLayerElement::ELayerElementType type) const;

    /// The layer owns the element from now on; the one before is the caller's.
    void SetNormals(KOzaLayerElementNormal* element) { Set(element); }
    void SetMaterials(KOzaLayerElementMaterial* element) { Set(element); }
    void SetTextures(KOzaLayerElementTexture* element) { Set(element); }
    void SetPolygonGroups(KOzaLayerElementPolygonGroup* element) { Set(element); }
    void SetUVs(KOzaLayerElementUV* element) { Set(element); }
    void SetVertexColors(KOzaLayerElementVertexColor* element) { Set(element); }

    // The same for code that serves several kinds: the class of the element tells which is meant.

    template <typename Element> Element* Get() const { return std::get<Element*>(mElements); }
    /// Makes the element when it is missing.
    template <typename Element> Element& GetOrCreate() {
        if (!Get<Element>())
            Set(new Element);
        return *Get<Element>();
    }
    template <typename Element> void Set(Element* element) {
        std::get<Element*>(mElements) = element;
        if constexpr (kHasMedia<Element>) {
            if (element)
                element->mDirectArray.SetEntity(mEntity);
        }
    }

    /// Calls the visitor with each element that is there, in the order of their types. It takes an auto&.
    template <typename Visitor> void VisitElements(Visitor visitor) const {
        std::apply([&](auto*... elements) { ((elements ? visitor(*elements) : void()), ...); }, mElements);
    }

    /// The scene in which materials and textures count; the layer container sets it.
    void SetEntity(KOzaEntity* entity);

private:
    template <typename Element>
    static constexpr bool kHasMedia = std::is_base_of_v<KOzaMediaArrayBase, typename Element::DirectArray>;

    std::tuple<KOzaLayerElementNormal*, KOzaLayerElementMaterial*, KOzaLayerElementTexture*,
               KOzaLayerElementPolygonGroup*, KOzaLayerElementUV*, KOzaLayerElementVertexColor*>
        mElements{};
    KOzaEntity* mEntity = nullptr;
};

} // namespace ozaplugins_200602
