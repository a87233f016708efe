/*
 * Turns host shaders into materials and textures of the file and ties them to the polygons or
 * surfaces that show them. DefineMapping handles one shader: it collects the images behind the
 * colour, brings each into a layer of the geometry and returns the indices it got. FillLayerData
 * then writes these indices into the layers, so it has to run after the mappings of a geometry are
 * complete. Materials are shared between nodes through mMaterials, while textures are looked for
 * within one geometry.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfngeometry.h"
#include "host/api/mfnset.h"
#include "host/api/mglobal.h"
#include "kbaselib/ktrigonometry.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

// Materials.

static KOzaColor ToOpaqueColor(const MColor& color) { return {color.r, color.g, color.b, 1}; }

/// What a material has in common with the shader, as far as the shader has it.
static void FillMaterial(const MObject& shader, KOzaMaterial& material) {
    // Each function set is tried on its own, since a shader may fit several. One that does not fit
    // leaves its values in the material untouched.
    MStatus status;
    // The file's range ends at 1: a power of 32 gives 0.25, and anything from 128 up gives 1.
    if (const MFnPhongShader phong(shader, &status); !status.error())
        material.SetShininess(std::clamp(phong.cosPower(), 0.0, 128.0) / 128);
    if (const MFnReflectShader reflect(shader, &status); !status.error())
        material.SetSpecular(ToOpaqueColor(reflect.specularColor()));
    const MFnLambertShader lambert(shader, &status);
    if (status.error()) {
        material.SetAmbient({0.5, 0.5, 0.5, 1});
        material.SetDiffuse({0.5, 0.5, 0.5, 1});
        return;
    }
    const MColor transparency = lambert.transparency();
    material.SetDiffuse(ToOpaqueColor(lambert.color()));
    // Files take one opacity for the three channels, so their mean counts: a transparency of 0.2,
    // 0.4 and 0.6 gives 1 - 0.4 = 0.6.
    material.SetOpacity(1 - (double(transparency.r) + transparency.g + transparency.b) / 3);
    material.SetAmbient(ToOpaqueColor(lambert.ambientColor()));
}

/// Null is the shader of polygons without one.
static KOzaMaterial* DefineMaterial(const MObject& shader, KOzaSdkManager& manager) {
    if (!shader.isNull()) {
        KOzaMaterial* material = manager.CreateKOzaMaterial(MFnDependencyNode(shader).name().asChar());
        FillMaterial(shader, *material);
        return material;
    }
    KOzaMaterial* material = manager.CreateKOzaMaterial("Default_Material");
    material->SetShininess(3.0 / 128);
    material->SetSpecular({0.3, 0.3, 0.3, 1});
    material->SetDiffuse({0.5, 0.5, 0.5, 1});
    material->SetAmbient({0.4, 0.4, 0.4, 1});
    return material;
}

// Textures.

namespace {

/// An image that a shader shows, and how.
struct TextureUse {
    MObject File;
    // Counted from the bottom. Images that feed the colour directly stay in layer 0.
    int Layer = 0;
    double Alpha = 1;
    KOzaLayerElementTexture::EBlendMode BlendMode = KOzaLayerElementTexture::eTranslucent;
};

/// What feeds a colour. Layered textures stand for the images that feed them in turn.
class TextureUses {
public:
    explicit TextureUses(const MPlug& color) {
        Add(color, {});
        // SetLayeredTexture may append to the list while this runs, hence the index in place of
        // iterators. A layered texture is listed once, so even a loop of connections comes to an
        // end.
        for (std::size_t i = 0; i < mLayered.size(); ++i)
            SetLayeredTexture(mLayered[i]);
    }

    auto begin() const { return mUses.begin(); }
    auto end() const { return mUses.end(); }

private:
    void Add(const MPlug& color, TextureUse use) {
        MPlugArray sources;
        color.connectedTo(sources, true, false);
        for (const MPlug& source : sources) {
            use.File = source.node();
            // A layered texture is kept without the use it was found with: its own inputs get
            // their layers, alphas and blend modes afresh, starting again from layer 0.
            if (!use.File.hasFn(MFn::kLayeredTexture))
                mUses.push_back(use);
            else if (std::find(mLayered.begin(), mLayered.end(), use.File) == mLayered.end())
                mLayered.push_back(use.File);
        }
    }

    /// The first input lies on top.
    void SetLayeredTexture(const MObject& texture) {
        // These are child indices within an input, so their order has to match the host's
        // attribute.
        enum EChild { eColor, eAlpha, eBlendMode };
        // The reference may point into mLayered, which Add can enlarge. It must not be read again
        // once the loop has begun.
        const MPlug inputs = MFnDependencyNode(texture).findPlug("inputs");
        const int count = int(inputs.numElements());
        for (int i = 0; i < count; ++i) {
            const MPlug input = inputs.elementByPhysicalIndex(unsigned(i));
            TextureUse use;
            // Of three inputs, the first gets layer 2 and the last layer 0.
            use.Layer = count - 1 - i;
            input.child(eAlpha).getValue(use.Alpha);
            short blendMode = 0;
            input.child(eBlendMode).getValue(blendMode);
            // Any other mode stays translucent.
            if (blendMode == 4)
                use.BlendMode = KOzaLayerElementTexture::eAdd;
            else if (blendMode == 6)
                use.BlendMode = KOzaLayerElementTexture::eModulate;
            Add(input.child(eColor), use);
        }
    }

    KSdkVector<TextureUse> mUses;
    KSdkVector<MObject> mLayered;
};

double ReadNumber(const MFnDependencyNode& node, const char* name, double otherwise) {
    // Left unset, as it is only read when the plug has given a value.
    double number;
    return node.findPlug(name).getValue(number) ? number : otherwise;
}

/// Where the host puts an image on the surface, in the terms of files: these turn it about its corner.
void SetPlacement(const MObject& file, const KOzaNurb* surface, KOzaTexture& texture) {
    // An image without a placement node keeps the texture's own defaults.
    MPlug source;
    if (!OzaTavoUtility::FindConstrainedPlug(MFnDependencyNode(file).findPlug("uv"), source, true, false))
        return;
    const MFnDependencyNode placement(source.node());
    double u = ReadNumber(placement, "offsetU", 0), v = ReadNumber(placement, "offsetV", 0);
    const double frameU = ReadNumber(placement, "translateFrameU", 0);
    const double frameV = ReadNumber(placement, "translateFrameV", 0);
    const double repeatU = ReadNumber(placement, "repeatU", 1), repeatV = ReadNumber(placement, "repeatV", 1);
    const double angle = ReadNumber(placement, "rotateFrame", 0) + ReadNumber(placement, "rotateUV", 0);
    const double degrees = angle * 57.29577951308232;
    const auto [sine, cosine] = KmSinCos(angle);
    // How far a turn about the corner moves the middle of the image; taking it off again makes the
    // turn one about the middle. At 90 degrees the point (0.5, 0.5) goes to (-0.5, 0.5), and the
    // pivot of (-1, 0) brings it back.
    const double pivotU = (cosine - sine - 1) / 2, pivotV = (sine + cosine - 1) / 2;

    if (!surface) {
        texture.SetScale(repeatU, repeatV);
        texture.SetTranslation(u - frameU - pivotU, v - frameV - pivotV);
        texture.SetRotation(0, 0, degrees);
        return;
    }
    // U and V change places between the host and files.
    if (surface->GetNurbUType() == KOzaNurb::eClosed)
        v -= 2.0 / surface->GetUCount();
    // The file's V is the host's U, so its count corrects u. With 8 points, u goes down by 0.25.
    if (surface->GetNurbVType() == KOzaNurb::eClosed)
        u -= 2.0 / surface->GetVCount();
    // Because the axes are swapped, the repeats and pivots change places and the angle changes its
    // sign.
    texture.SetScale(repeatV, repeatU);
    texture.SetTranslation(frameU - pivotV - u, frameV - pivotU - v);
    texture.SetRotation(0, 0, -degrees);
    texture.SetSwapUV(true);
}

/// Brings an image into its layer. Its place among the textures there; -1 when it has no file.
int SetTexture(const TextureUse& use, const KOzaNode& node, OzaTavoSdkManager& manager) {
    const MFnDependencyNode file(use.File);
    MString fileName;
    const MStatus status = file.findPlug("fileTextureName").getValue(fileName);
    if (status.error()) {
        status.perror("Cannot find the texture file name.");
        return -1;
    }

    KOzaGeometry& geometry = *node.GetGeometry();
    const auto layer = unsigned(use.Layer);
    const int known = geometry.GTI(file.name().asChar(), layer);
    // A texture is shared only if its alpha agrees, too. The same image with another alpha gets a
    // texture of its own.
    if (known >= 0 && geometry.GT(known, layer)->GetDefaultAlpha() == use.Alpha)
        return known;

    KOzaTexture& texture = *manager.CreateKOzaTexture(file.name().asChar());
    texture.SetFileName(fileName.asChar());
    texture.SetAlphaSource(KOzaTexture::eNoAlpha);
    texture.SetDefaultAlpha(use.Alpha);
    texture.SetMaterialUse(KOzaTexture::eModelMaterial);
    // The cast goes by value, so both enumerations must number their modes alike.
    texture.SetBlendMode(static_cast<KOzaTexture::EBlendMode>(use.BlendMode));
    SetPlacement(use.File, node.GetNurb(), texture);
    const int index = geometry.AT(&texture, layer);
    // This mode belongs to the layer's element and not to the texture, so it holds for whatever
    // else the layer shows.
    if (use.BlendMode != KOzaLayerElementTexture::eTranslucent)
        geometry.GetLayer(use.Layer)->GetTextures()->mBlendMode = use.BlendMode;
    return index;
}

} // namespace

/// Images are multiplied by the colours of their material.
static void LeaveColorToImage(KOzaMaterial& material, bool isOnMesh) {
    // On a mesh the ambient colour of the shader stays; on a surface it is replaced as well.
    if (isOnMesh) {
        material.SetDiffuse({1, 1, 1, 1});
        return;
    }
    material.SetDiffuse({0.5, 0.5, 0.5, 1});
    material.SetAmbient({0.5, 0.5, 0.5, 1});
}

KLayerMapping OzaTavoExport::DefineMapping(const MObject& shader, OzaTavoNode& node) {
    KLayerMapping mapping;
    for (const TextureUse& use : TextureUses(MFnDependencyNode(shader).findPlug("color"))) {
        // Of several textures in one layer, the first counts.
        const int index = mapping.FindTexture(use.Layer) ? -1 : SetTexture(use, node, *mManager);
        // An image without a file adds nothing, so its layer stays free for a later one.
        if (index >= 0)
            mapping.Textures.push_back({use.Layer, index, use.File});
    }

    // A reference into the map, so the assignment below also stores the material for the next
    // node. The colours are therefore settled by the first node that uses the shader, and by
    // whether that is a mesh.
    KOzaMaterial*& material = mMaterials[shader];
    if (!material) {
        material = DefineMaterial(shader, *mManager);
        if (!mapping.Textures.empty())
            LeaveColorToImage(*material, node.GetMesh());
    }
    // Needed for a shared material as well, since the index is one within this geometry.
    mapping.Material = node.GetGeometry()->AM(material);
    return mapping;
}

// Layers.

/// Gives an element an index for each polygon, or a single one when all have the same.
template <typename Element>
static void SetIndices(Element& element, const KSdkVector<int>& indices, const KSdkVector<int>& mappings,
                       bool isByPolygon) {
    // There is one index for each mapping, and one mapping for each polygon: indices {3, 5} with
    // mappings {0, 1, 1} give 3, 5, 5, while {4, 4} give a single 4. There must be at least one
    // index, as the first is read without a check.
    const bool isSame = std::all_of(indices.begin(), indices.end(), [&](int i) { return i == indices[0]; });
    element.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    element.mMappingMode = isSame && !isByPolygon ? KOzaLayerElement::eAllSame : KOzaLayerElement::eByPolygon;
    element.mIndexArray.Clear();
    if (element.mMappingMode == KOzaLayerElement::eAllSame)
        element.mIndexArray.Add(indices[0]);
    else
        for (const int mapping : mappings)
            element.mIndexArray.Add(indices[std::size_t(mapping)]);
}

void OzaTavoExport::FillLayerData(KOzaGeometry& geometry, const KSdkVector<KLayerMapping>& mappings,
                                  const KSdkVector<int>& mappingOfPolygon) {
    // One buffer serves the materials and then each layer in turn, being overwritten in full every
    // time.
    KSdkVector<int> indices(mappings.size());
    const auto getMaterial = [](const KLayerMapping& mapping) { return mapping.Material; };
    std::transform(mappings.begin(), mappings.end(), indices.begin(), getMaterial);
    SetIndices(*geometry.GetLayer(0)->GetMaterials(), indices, mappingOfPolygon, false);

    for (int layer = 0; layer < geometry.GetLayerCount(); ++layer) {
        const auto getTexture = [&](const KLayerMapping& mapping) {
            const KLayerMapping::Texture* texture = mapping.FindTexture(layer);
            // Polygons whose shader has no image in this layer get -1.
            return texture ? texture->Index : -1;
        };
        std::transform(mappings.begin(), mappings.end(), indices.begin(), getTexture);
        // Files always have the first layer of a mesh by polygon.
        if (auto* textures = geometry.GetLayer(layer)->GetTextures())
            SetIndices(*textures, indices, mappingOfPolygon,
                       layer == 0 && geometry.GetAttributeType() == KOzaNodeAttribute::eMesh);
    }
}

// Surfaces.

/// The first shading group that a shape belongs to; null when there is none.
static MObject FindShadingGroup(const MDagPath& shapePath) {
    MSelectionList list;
    list.add(shapePath);
    MObjectArray sets;
    MGlobal::getAssociatedSets(list, sets);
    const auto found = std::find_if(sets.begin(), sets.end(), [](const MObject& set) {
        // This restriction tells shading groups from the other sets that a shape may be in.
        return MFnSet(set).restriction() == MFnSet::kRenderableOnly;
    });
    return found == sets.end() ? MObject() : *found;
}

MObject OzaTavoExport::FindShader(const MObject& shadingGroup) {
    MPlug source;
    const MPlug shader = MFnDependencyNode(shadingGroup).findPlug("surfaceShader");
    return OzaTavoUtility::FindConstrainedPlug(shader, source, true, false) ? source.node() : MObject();
}

void OzaTavoExport::SetNodeGeometryMaterial(OzaTavoNode& node) {
    if (!node.GetNurb())
        return;
    const MObject shader = FindShader(FindShadingGroup(GetShapePath(node)));
    // A surface has one shader, so a single mapping and a single entry stand for all of it.
    // DefineMapping runs while the arguments are built, so the layers it fills are there when
    // FillLayerData counts them.
    if (!shader.isNull())
        FillLayerData(*node.GetNurb(), {DefineMapping(shader, node)}, {0});
}
