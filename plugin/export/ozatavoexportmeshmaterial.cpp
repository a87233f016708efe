#include "plugin/export/ozatavoexport.h"

#include "host/api/mfngeometry.h"
#include "ozafilesdk/geometry/kozamesh.h"

#include <algorithm>

using namespace ozaplugins_200602;

// UV sets.

namespace {

struct UVSet {
    MString Name;
    /// The textures that were linked to the set.
    MObjectArray Textures;
    MFloatArray U, V;
    /// For each corner of the mesh.
    KArrayTemplate<int> Indices;
    /// Whether a layer has all of the set, and its name.
    bool IsWritten = false;
};

/// The sets that have UVs.
KSdkVector<UVSet> ReadUVSets(const MFnMesh& shape, const KOzaMesh& mesh) {
    KSdkVector<UVSet> sets;
    MStringArray names;
    shape.getUVSetNames(names);
    for (const MString& name : names) {
        UVSet set;
        set.Name = name;
        if (shape.getUVs(set.U, set.V, name).error() || set.U.length() == 0)
            continue;
        shape.getAssociatedUVSetTextures(name, set.Textures);
        // A corner without UV takes that of the corner before it: readers would drop the set for a gap.
        int index = 0;
        for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon)
            for (int corner = 0; corner < mesh.GetPolygonSize(polygon); ++corner) {
                shape.getPolygonUVid(polygon, corner, index, name);
                set.Indices.Add(index);
            }
        sets.push_back(std::move(set));
    }
    return sets;
}

/// The set by which a texture lies on the mesh.
int FindUVSet(const KSdkVector<UVSet>& sets, const MObject& texture) {
    const auto found = std::find_if(sets.begin(), sets.end(), [&](const UVSet& set) {
        return std::find(set.Textures.begin(), set.Textures.end(), texture) != set.Textures.end();
    });
    return found == sets.end() ? 0 : int(found - sets.begin());
}

/// Fills the UVs of a layer: each polygon has those of the set that its shader wants there.
void WriteUVs(KOzaMesh& mesh, int layer, KSdkVector<UVSet>& sets, const KSdkVector<int>& setOfShader,
              const KSdkVector<int>& shaderOfPolygon) {
    auto& UVs = mesh.GetOrCreateLayer(layer)->GetOrCreate<KOzaLayerElementUV>();
    UVs.mMappingMode = KOzaLayerElement::eByPolygonVertex;
    UVs.mReferenceMode = KOzaLayerElement::eIndexToDirect;

    // The first set gives the layer its name. The values of the others follow behind its own.
    KSdkVector<int> starts(sets.size(), 0);
    for (std::size_t i = 0; i < sets.size(); ++i) {
        UVSet& set = sets[i];
        if (std::find(setOfShader.begin(), setOfShader.end(), int(i)) == setOfShader.end())
            continue;
        if (UVs.mDirectArray.GetCount() == 0) {
            UVs.mName = set.Name.asChar();
            set.IsWritten = true;
        }
        starts[i] = UVs.mDirectArray.GetCount();
        for (unsigned UV = 0; UV < set.U.length(); ++UV)
            UVs.mDirectArray.Add({set.U[UV], set.V[UV]});
    }
    for (int polygon = 0, corner = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        const auto set = std::size_t(setOfShader[std::size_t(shaderOfPolygon[std::size_t(polygon)])]);
        for (int i = 0; i < mesh.GetPolygonSize(polygon); ++i, ++corner)
            UVs.mIndexArray.Add(starts[set] + sets[set].Indices[corner]);
    }
}

/// The set that each shader wants in a layer. Without a texture there, it takes the first one of the others.
KSdkVector<int> FindSetsOfLayer(const KSdkVector<KLayerMapping>& mappings, int layer,
                                const KSdkVector<UVSet>& sets) {
    KSdkVector<int> setOfShader;
    int first = int(sets.size());
    for (const KLayerMapping& mapping : mappings) {
        const KLayerMapping::Texture* texture = mapping.FindTexture(layer);
        setOfShader.push_back(texture ? FindUVSet(sets, texture->File) : -1);
        if (texture)
            first = std::min(first, setOfShader.back());
    }
    std::replace(setOfShader.begin(), setOfShader.end(), -1, first);
    return setOfShader;
}

void WriteUVSets(const MFnMesh& shape, KOzaMesh& mesh, const KSdkVector<KLayerMapping>& mappings,
                 const KSdkVector<int>& mappingOfPolygon) {
    KSdkVector<UVSet> sets = ReadUVSets(shape, mesh);
    if (sets.empty())
        return;
    for (int layer = 0; layer < mesh.GetLayerCount(); ++layer)
        if (mesh.FindElement<KOzaLayerElementTexture>(layer))
            WriteUVs(mesh, layer, sets, FindSetsOfLayer(mappings, layer, sets), mappingOfPolygon);

    // What no texture brought goes into the layers that have no UVs yet.
    int layer = 0;
    for (std::size_t i = 0; i < sets.size(); ++i) {
        if (sets[i].IsWritten)
            continue;
        while (mesh.FindElement<KOzaLayerElementUV>(layer))
            ++layer;
        WriteUVs(mesh, layer, sets, KSdkVector<int>(mappings.size(), int(i)), mappingOfPolygon);
    }
}

} // namespace

// Shaders.

void OzaTavoExport::SetMeshMaterials(const MFnMesh& shape, OzaTavoNode& node) {
    KOzaMesh& mesh = *node.GetMesh();
    MDagPath path;
    shape.getPath(path);
    MObjectArray groups;
    MIntArray groupOfPolygon;
    if (shape.getConnectedShaders(path.instanceNumber(), groups, groupOfPolygon).error())
        return;

    // Each group that has polygons is looked at once. Those without one share the last place.
    KSdkVector<KLayerMapping> mappings;
    KSdkVector<int> mappingOfGroup(groups.length() + 1, -1), mappingOfPolygon;
    for (const int group : groupOfPolygon) {
        const bool hasGroup = group >= 0 && group < int(groups.length());
        int& mapping = mappingOfGroup[hasGroup ? unsigned(group) : groups.length()];
        if (mapping < 0) {
            mapping = int(mappings.size());
            mappings.push_back(
                DefineMapping(hasGroup ? FindShader(groups[unsigned(group)]) : MObject(), node));
        }
        mappingOfPolygon.push_back(mapping);
    }
    if (mappings.empty() || int(mappingOfPolygon.size()) != mesh.GetPolygonCount())
        return;
    FillLayerData(mesh, mappings, mappingOfPolygon);
    WriteUVSets(shape, mesh, mappings, mappingOfPolygon);
}

void OzaTavoExport::SetVertexColors(KOzaMesh& mesh, const MFnMesh& source) {
    MColorArray colors;
    source.getFaceVertexColors(colors);
    // The host marks a corner without colour by numbers below 0.
    const auto isColor = [](const MColor& c) { return c.r >= 0 && c.g >= 0 && c.b >= 0 && c.a >= 0; };
    if (std::none_of(colors.begin(), colors.end(), isColor))
        return;

    auto& element = mesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementVertexColor>();
    element.mMappingMode = KOzaLayerElement::eByPolygonVertex;
    element.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    for (const MColor& color : colors)
        element.mDirectArray.Add({color.r, color.g, color.b, color.a});
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon)
        for (int corner = 0; corner < mesh.GetPolygonSize(polygon); ++corner)
            element.mIndexArray.Add(source.getFaceVertexColorIndex(polygon, corner));
}
