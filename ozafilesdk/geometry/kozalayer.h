#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/kstring.h"
#include "kbaselib/kvector.h"
#include "ozafilesdk/nodes/kozacolor.h"

namespace ozaplugins_200602 {

class KOzaMaterial;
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

    EMappingMode mMappingMode = eNone;
    EReferenceMode mReferenceMode = eDirect;
    KString mName;
};

/// The values of one layer element. Materials and textures in it belong to the manager.
template <typename T> class KOzaLayerElementTemplate : public KOzaLayerElement {
public:
    KArrayTemplate<T> mDirectArray;
    KArrayTemplate<int> mIndexArray;
};

class KOzaLayerElementTexture : public KOzaLayerElementTemplate<KOzaTexture*> {
public:
    KOzaLayerElementTexture() { mReferenceMode = eIndexToDirect; }

    int mBlendMode = 0; ///< translucent, add, modulate, modulate2, max blend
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

    KOzaLayerElementNormal* GetNormals() const { return mNormals; }
    KOzaLayerElementMaterial* GetMaterials() const { return mMaterials; }
    KOzaLayerElementTexture* GetTextures() const { return mTextures; }
    KOzaLayerElementPolygonGroup* GetPolygonGroups() const { return mPolygonGroups; }
    KOzaLayerElementUV* GetUVs() const { return mUVs; }
    KOzaLayerElementVertexColor* GetVertexColors() const { return mVertexColors; }
    KOzaLayerElement* GetLayerElementOfType(KOzaLayerElement::ELayerElementType type) const;

    /// The layer owns the element from now on; the one before is the caller's.
    void SetNormals(KOzaLayerElementNormal* element) { mNormals = element; }
    void SetMaterials(KOzaLayerElementMaterial* element) { mMaterials = element; }
    void SetTextures(KOzaLayerElementTexture* element) { mTextures = element; }
    void SetPolygonGroups(KOzaLayerElementPolygonGroup* element) { mPolygonGroups = element; }
    void SetUVs(KOzaLayerElementUV* element) { mUVs = element; }
    void SetVertexColors(KOzaLayerElementVertexColor* element) { mVertexColors = element; }

private:
    KOzaLayerElementNormal* mNormals = nullptr;
    KOzaLayerElementMaterial* mMaterials = nullptr;
    KOzaLayerElementTexture* mTextures = nullptr;
    KOzaLayerElementPolygonGroup* mPolygonGroups = nullptr;
    KOzaLayerElementUV* mUVs = nullptr;
    KOzaLayerElementVertexColor* mVertexColors = nullptr;
};

} // namespace ozaplugins_200602
