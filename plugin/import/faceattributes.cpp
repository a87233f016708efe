/*
 * Finds out which material and images the polygons of a mesh or a surface show, and groups
 * polygons that look alike. For a mesh, MeshLook reduces each polygon to a list of places in the
 * material and texture elements. Polygons with equal lists share one FaceAttributes, which is
 * filled from the list when it first occurs. A surface is judged as a whole, by a single corner.
 */
#include "plugin/import/faceattributes.h"

#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "plugin/import/meshconversion.h"

#include <algorithm>
#include <map>

using namespace ozaplugins_200602;

// Materials.

/// The place of what a corner shows; -1 for nothing. Without mapping, the first material is everywhere.
static int FindMaterial(const KOzaLayerElementMaterial& materials, const KOzaCorner& corner) {
    // An empty array is excluded, since there is no first material to point at then.
    const bool isEverywhere =
        materials.mMappingMode == KOzaLayerElement::eNone && materials.mDirectArray.GetCount() > 0;
    return isEverywhere ? 0 : materials.FindCornerValue(corner);
}

/// The same for a polygon: what most corners show; of several, what comes first.
static int FindMaterial(const KOzaLayerElementMaterial& materials, const KOzaMesh& mesh, int polygon) {
    // Only these two mappings can give the corners of one polygon different materials. For the
    // others, the first corner speaks for all.
    if (materials.mMappingMode != KOzaLayerElement::eByControlPoint &&
        materials.mMappingMode != KOzaLayerElement::eByPolygonVertex)
        return FindMaterial(materials, mesh.GetCorner(polygon, 0));
    // shown keeps the order of the corners, which the map, sorted by material, would lose.
    KSdkVector<int> shown;
    std::map<int, int> counts;
    for (int i = 0; i < mesh.GetPolygonSize(polygon); ++i)
        if (const int material = FindMaterial(materials, mesh.GetCorner(polygon, i)); material >= 0) {
            shown.push_back(material);
            ++counts[material];
        }
    // Of equal counts, max_element gives the first. Corners with 2, 0, 0, 2 yield 2, and corners
    // with 2, 0, 0 yield 0. Without any material, shown is empty and the answer is -1.
    const auto found =
        std::max_element(shown.begin(), shown.end(), [&](int a, int b) { return counts[a] < counts[b]; });
    return found == shown.end() ? -1 : *found;
}

// Textures.

/// An image without file shows nothing, and one that is there already nothing new.
static void AddTexture(FaceAttributes& face, const KOzaTexture* image, const KOzaLayerElementTexture& element,
                       const KString& UVSetName) {
    const auto isSame = [&](const FaceAttributes::Texture& texture) { return texture.Image == image; };
    // Images are compared by pointer, so the lowest layer that uses an image decides its blend
    // mode and UV set.
    if (image && *image->GetFileName() && std::none_of(face.Textures.begin(), face.Textures.end(), isSame))
        face.Textures.push_back({image, element.mBlendMode, UVSetName});
}

// Meshes.

namespace {

/// What decides how the polygons of a mesh look.
class MeshLook {
public:
    explicit MeshLook(const KOzaMesh& mesh)
        : mMesh(mesh), mMaterials(mesh.FindElement<KOzaLayerElementMaterial>(0)) {
        const KSdkVector<KLayerUVSet> UVSets = ListUVSets(mesh);
        // Layers without textures are left out, so a place in mLayers is not a layer number. The
        // UV set is looked up by layer, which needs an entry in UVSets for each layer.
        for (int layer = 0; layer < mesh.GetLayerCount(); ++layer)
            if (const auto* textures = mesh.FindElement<KOzaLayerElementTexture>(layer))
                mLayers.push_back({textures, UVSets[std::size_t(layer)].Name});
    }

    /// The places of the polygon's material, and of its texture in each layer: those with equal ones look
    /// alike.
    void GetPlaces(int polygon, KSdkVector<int>& places) const {
        // The material comes first and is there even as -1, so that texture i is at place i + 1
        // for every polygon. GetAttributes counts on this layout.
        places.assign(1, mMaterials ? FindMaterial(*mMaterials, mMesh, polygon) : -1);
        // Unlike the material, a texture is judged by the first corner of the polygon alone.
        for (const Layer& layer : mLayers)
            places.push_back(layer.Textures->FindCornerValue(mMesh.GetCorner(polygon, 0)));
    }
    FaceAttributes GetAttributes(const KSdkVector<int>& places) const {
        FaceAttributes face;
        face.Material = mMaterials ? mMaterials->mDirectArray[places[0]] : nullptr;
        for (std::size_t i = 0; i < mLayers.size(); ++i)
            AddTexture(face, mLayers[i].Textures->mDirectArray[places[i + 1]], *mLayers[i].Textures,
                       mLayers[i].UVSetName);
        return face;
    }

private:
    struct Layer {
        const KOzaLayerElementTexture* Textures;
        KString UVSetName;
    };

    const KOzaMesh& mMesh;
    const KOzaLayerElementMaterial* mMaterials;
    KSdkVector<Layer> mLayers;
};

} // namespace

KSdkVector<FaceAttributes> FindFaceAttributes(const KOzaMesh& mesh, const MFnMesh& hostMesh) {
    const MeshLook look(mesh);
    KSdkVector<FaceAttributes> faces;
    // From the places to the index in faces. With one material and two images, polygons with {0,
    // 3}, {0, 4} and {0, 3} make two entries, and the third polygon joins the first.
    std::map<KSdkVector<int>, std::size_t> known;
    KSdkVector<int> places;
    // Counts along with the list, which has a file polygon for each one of the host, in the host's
    // order. No turn may be skipped, or later polygons would get the look of others.
    int hostPolygon = 0;
    for (const int polygon : FindFilePolygons(hostMesh, mesh)) {
        look.GetPlaces(polygon, places);
        // faces.size() is the index that a new entry is about to get, so the attributes have to be
        // appended right after.
        const auto [found, isNew] = known.try_emplace(places, faces.size());
        if (isNew)
            faces.push_back(look.GetAttributes(places));
        faces[found->second].Polygons.append(hostPolygon++);
    }
    return faces;
}

// Surfaces.

FaceAttributes FindFaceAttributes(const KOzaNurb& nurb) {
    FaceAttributes face;
    // Stands for the whole surface, which can show only one material and one image a layer here.
    const KOzaCorner corner{0, 0, 0};
    if (const auto* materials = nurb.FindElement<KOzaLayerElementMaterial>(0))
        face.Material = materials->mDirectArray[FindMaterial(*materials, corner)];
    for (int layer = 0; layer < nurb.GetLayerCount(); ++layer)
        if (const auto* element = nurb.FindElement<KOzaLayerElementTexture>(layer)) {
            // An element with neither images nor indices has nothing to look up, so the image
            // comes from the surface itself.
            const bool isEmpty =
                element->mDirectArray.GetCount() == 0 && element->mIndexArray.GetCount() == 0;
            AddTexture(face,
                       isEmpty ? nurb.GT(0, 0) : element->mDirectArray[element->FindCornerValue(corner)],
                       *element, "");
        }
    return face;
}
