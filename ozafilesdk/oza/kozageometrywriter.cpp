#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/oza/kozafieldtable.h"
#include "ozafilesdk/oza/kozageometryblocks.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozameshfields.h"

#include <algorithm>
#include <unordered_map>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

using Element = KOzaLayerElement;

void WriteIntegers(KOza& file, const char* name, const KArrayTemplate<int>& values) {
    file.FieldWriteIn(name, values.GetArray(), values.GetCount());
}

/// The corners of all polygons; the last of each is written as its complement, which is negative.
void WritePolygons(KOza& file, const KOzaMesh& mesh) {
    if (mesh.GetPolygonCount() == 0)
        return;
    const KOza::WriteField field(file, "PolygonVertexIndex");
    const int* corner = mesh.GetPolygonVertices();
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        const int size = mesh.GetPolygonSize(polygon);
        if (size > 1)
            file.FieldWriteIn(corner, size - 1);
        if (size > 0)
            file.FieldWriteI(~corner[size - 1]);
        corner += size;
    }
}

/// For each mapped item, the place of its value among the direct ones, whatever the reference mode.
template <typename LayerElement> KArrayTemplate<int> GetIndices(const LayerElement& element) {
    if (element.mReferenceMode != Element::eDirect)
        return element.mIndexArray;
    KArrayTemplate<int> indices;
    for (int i = 0; i < element.mDirectArray.GetCount(); ++i)
        indices.Add(i);
    return indices;
}

// Layer elements since version 6.

/// Writes the layers of one geometry: first a block for each element, then which of them each layer has.
class LayerWriter {
public:
    LayerWriter(KOza& file, const KOzaGeometry& geometry) : mFile(file), mGeometry(geometry) {}

    void WriteMeshElements() {
        WriteElements<KOzaLayerElementNormal>([&](const auto& element) { WriteNormals(element); });
        WriteElements<KOzaLayerElementPolygonGroup>([&](const auto& element) {
            WriteIntegers(mFile, "PolygonGroup",
                          element.mReferenceMode == Element::eDirect ? element.mDirectArray
                                                                     : element.mIndexArray);
        });
        WriteElements<KOzaLayerElementVertexColor>([&](const auto& element) {
            const KOza::WriteField colors(mFile, "Colors");
            for (const KOzaColor& color : element.mDirectArray) {
                const double values[] = {color.mRed, color.mGreen, color.mBlue, color.mAlpha};
                mFile.FieldWriteDn(values, 4);
            }
        });
        WriteElements<KOzaLayerElementUV>([&](const auto& element) { WriteUVs(element); });
    }

    void WriteMediaElements() {
        WriteElements<KOzaLayerElementMaterial>(
            [&](const auto& element) { WriteConnected<KOzaMaterial>("Materials", element); });
        WriteElements<KOzaLayerElementTexture>([&](const auto& element) {
            mFile.FieldWriteC("BlendMode", KOzaLayerElementTexture::GetBlendModeText(element.mBlendMode));
            mFile.FieldWriteD("TextureAlpha", element.mAlpha);
            WriteConnected<KOzaTexture>("TextureId", element);
        });
    }

    void WriteLayers() {
        int count = 0;
        for (int i = 0; i < mGeometry.GetLayerCount(); ++i) {
            const KOzaLayer& layer = *mGeometry.GetLayer(i);
            bool isEmpty = true;
            layer.VisitElements([&](const auto&) { isEmpty = false; });
            if (isEmpty)
                continue;
            const KOza::WriteField field(mFile, "Layer");
            mFile.FieldWriteI(count++);
            const KOza::WriteBlock block(mFile);
            mFile.FieldWriteI("Version", 100);
            layer.VisitElements([&]<typename LayerElement>(const LayerElement& element) {
                const auto found = mNumbers.find(&element);
                if (found == mNumbers.end())
                    return;
                const KOza::WriteBlock entry(mFile, "LayerElement");
                mFile.FieldWriteC("Type", kElementBlock<LayerElement>);
                mFile.FieldWriteI("TypedIndex", found->second);
            });
        }
    }

private:
    /// Groups, materials and textures are found by index; the others bring their values.
    template <typename LayerElement>
    static constexpr bool kIsIndexed = std::is_same_v<LayerElement, KOzaLayerElementPolygonGroup> ||
                                       std::is_same_v<LayerElement, KOzaLayerElementMaterial> ||
                                       std::is_same_v<LayerElement, KOzaLayerElementTexture>;

    template <typename LayerElement> static int GetStoredReferenceMode(const LayerElement& element) {
        if (std::is_same_v<LayerElement, KOzaLayerElementNormal>)
            return Element::eDirect;
        if (!kIsIndexed<LayerElement> || element.mReferenceMode != Element::eDirect)
            return element.mReferenceMode;
        return std::is_same_v<LayerElement, KOzaLayerElementPolygonGroup> ? Element::eIndex
                                                                          : Element::eIndexToDirect;
    }

    /// Readers number what they find, so only what is written counts.
    template <typename LayerElement, typename WriteData> void WriteElements(WriteData writeData) {
        int number = 0;
        for (int i = 0; i < mGeometry.GetLayerCount(); ++i) {
            const LayerElement* element = mGeometry.GetLayer(i)->template Get<LayerElement>();
            const bool hasValues =
                element && (kIsIndexed<LayerElement> || element->mReferenceMode != Element::eIndex);
            if (!hasValues)
                continue;
            const KOza::WriteField field(mFile, kElementBlock<LayerElement>);
            mFile.FieldWriteI(number);
            const KOza::WriteBlock block(mFile);
            mFile.FieldWriteI("Version", 101);
            mFile.FieldWriteC("Name", element->mName);
            mFile.FieldWriteC("MappingInformationType", Element::GetMappingModeText(element->mMappingMode));
            mFile.FieldWriteC("ReferenceInformationType",
                              Element::GetReferenceModeText(GetStoredReferenceMode(*element)));
            writeData(*element);
            if constexpr (std::is_same_v<LayerElement, KOzaLayerElementVertexColor>)
                if (element->mReferenceMode == Element::eIndexToDirect)
                    WriteIntegers(mFile, "ColorIndex", element->mIndexArray);
            mNumbers[element] = number++;
        }
    }

    /// One normal for each index: files have no indices for them.
    void WriteNormals(const KOzaLayerElementNormal& element) {
        const bool isDirect = element.mReferenceMode == Element::eDirect;
        const int count = isDirect ? element.mDirectArray.GetCount() : element.mIndexArray.GetCount();
        const KOza::WriteField normals(mFile, "Normals");
        for (int i = 0; i < count; ++i) {
            const int index = element.GetDirectIndex(i);
            mFile.FieldWriteDn(index >= 0 ? element.mDirectArray[index] : KOzaVector4(0, 0, 0, 0), 3);
        }
    }

    void WriteUVs(const KOzaLayerElementUV& element) {
        {
            const KOza::WriteField UVs(mFile, "UV");
            for (const KOzaVector2& UV : element.mDirectArray)
                mFile.FieldWriteDn(UV, 2);
        }
        if (element.mReferenceMode == Element::eIndexToDirect)
            WriteIntegers(mFile, "UVIndex", element.mIndexArray);
    }

    /// Files count the materials, or textures, that are connected to the node.
    template <typename Medium, typename LayerElement>
    void WriteConnected(const char* name, const LayerElement& element) {
        if (element.mReferenceMode == Element::eIndex)
            return WriteIntegers(mFile, name, element.mIndexArray);

        std::unordered_map<const Medium*, int> positions;
        KOzaPropertyHandler* handler =
            mGeometry.GetNode() ? mGeometry.GetNode()->GetPropertyHandler() : nullptr;
        for (int i = 0, position = 0; handler && i < handler->GetSrcCount(); ++i)
            if (const Medium* medium = GetKOzaObjectOf<Medium>(handler->GetSrc(i)))
                positions[medium] = position++;
        KArrayTemplate<int> stored;
        for (int i = 0; i < element.mDirectArray.GetCount(); ++i) {
            const auto found = positions.find(element.mDirectArray[i]);
            stored.Add(found == positions.end() ? -1 : found->second);
        }
        KArrayTemplate<int> indices = GetIndices(element);
        for (int& index : indices)
            index = stored.ValidateIndex(index) ? stored[index] : -1;
        WriteIntegers(mFile, name, indices);
    }

    KOza& mFile;
    const KOzaGeometry& mGeometry;
    std::unordered_map<const KOzaLayerElement*, int> mNumbers;
};

// Before version 6, fields of the mesh tell what layer 0 holds, and blocks what further layers do.

/// The layers' first element of a kind.
template <typename LayerElement> const LayerElement* FindElement(const KOzaGeometry& geometry) {
    for (int i = 0; i < geometry.GetLayerCount(); ++i)
        if (const LayerElement* element = geometry.GetLayer(i)->template Get<LayerElement>())
            return element;
    return nullptr;
}

/// A texture layer that the file has a form for.
bool CanStoreTextures(const KOzaGeometry& geometry, const KOzaLayerElementTexture& element) {
    const int count = GetIndices(element).GetCount();
    if (element.mReferenceMode == Element::eIndex)
        return false;
    if (element.mMappingMode == Element::eByPolygon)
        return geometry.GetAttributeType() == KOzaNodeAttribute::eMesh &&
               count == static_cast<const KOzaMesh&>(geometry).GetPolygonCount();
    return element.mMappingMode == Element::eNone ||
           (element.mMappingMode == Element::eAllSame && count <= 1);
}

const UVMode* FindUVMode(const KOzaGeometry& geometry, const KOzaLayerElementUV& element) {
    const bool isMesh = geometry.GetAttributeType() == KOzaNodeAttribute::eMesh;
    const int count = element.mReferenceMode == Element::eDirect ? element.mDirectArray.GetCount()
                                                                 : element.mIndexArray.GetCount();
    const int expected = element.mMappingMode == Element::eByControlPoint ? geometry.GetControlPointsCount()
                         : isMesh ? static_cast<const KOzaMesh&>(geometry).GetPolygonVertexCount()
                                  : -1;
    for (const UVMode& mode : kUVModes)
        if (mode.Mapping == element.mMappingMode && mode.Reference == element.mReferenceMode &&
            count == expected)
            return &mode;
    return nullptr;
}

void WriteLayerUVs(KOza& file, const KOzaGeometry& geometry, const KOzaLayerElementUV& element) {
    const UVMode* mode = FindUVMode(geometry, element);
    file.FieldWriteI("UVMode", mode ? mode->Number : 0);
    if (!mode)
        return;
    const int count = element.mDirectArray.GetCount();
    file.FieldWriteI("UVCount", count);
    {
        const KOza::WriteField UVs(file, "UV");
        for (const KOzaVector2& UV : element.mDirectArray)
            file.FieldWriteDn(UV, 2);
    }
    if (mode->Reference != Element::eIndexToDirect)
        return;
    KArrayTemplate<int> indices = element.mIndexArray;
    for (int& index : indices)
        index = index >= 0 && index < count ? index : 0;
    file.FieldWriteI("UVIdCount", indices.GetCount());
    WriteIntegers(file, "UVId", indices);
}

/// Texture numbers count the textures of the whole model: firstTexture is that of the layer's first.
void WriteLayerTextures(KOza& file, const KOzaGeometry& geometry, const KOzaLayer& layer, int firstTexture) {
    const KOzaLayerElementTexture& element = *layer.GetTextures();
    if (!CanStoreTextures(geometry, element))
        return;
    const KOza::WriteBlock block(file, "LayerTextureInfo");
    file.FieldWriteI("TextureBlendMode", element.mBlendMode);
    for (const TextureMode& mode : kTextureModes)
        if (mode.Mapping == element.mMappingMode)
            file.FieldWriteI("TextureMode", mode.Number);
    KArrayTemplate<int> indices = GetIndices(element);
    for (int& index : indices)
        index = firstTexture + (element.mDirectArray.ValidateIndex(index) ? index : 0);
    file.FieldWriteI("TextureIdCount", indices.GetCount());
    WriteIntegers(file, "TextureId", indices);
    if (layer.GetUVs())
        WriteLayerUVs(file, geometry, *layer.GetUVs());
}

/// Meshes express their first texture layer in another way.
void WriteGeometryLayers(KOza& file, const KOzaGeometry& geometry) {
    int firstTexture = 0;
    int textureLayers = 0;
    int written = 0;
    for (int i = 0; i < geometry.GetLayerCount(); ++i) {
        const KOzaLayer& layer = *geometry.GetLayer(i);
        if (!layer.GetTextures())
            continue;
        const bool isExpressed =
            textureLayers++ == 0 && geometry.GetAttributeType() == KOzaNodeAttribute::eMesh;
        if (!isExpressed) {
            const KOza::WriteBlock block(file, "GeometryLayer");
            file.FieldWriteI("LayerIndex", written++);
            WriteLayerTextures(file, geometry, layer, firstTexture);
        }
        firstTexture += geometry.GTC(i);
    }
}

void WriteGeometryBeforeVersion6(KOzaWriteContext& context, KOzaGeometry& geometry) {
    for (int i = 0; i < geometry.GMC(); ++i)
        if (KOzaMaterial* material = geometry.GM(i))
            WriteKOzaMaterial(context, *material);
    for (int layer = 0; layer < geometry.GetLayerCount(); ++layer)
        for (int i = 0; i < geometry.GTC(layer); ++i)
            if (KOzaTexture* texture = geometry.GT(i, layer))
                WriteKOzaTexture(context, *texture);
    WriteKOzaGeometryLinks(context, geometry);
    WriteKOzaGeometryShapes(context, geometry);
    WriteGeometryLayers(context.File, geometry);
}

void WriteNormalsBeforeVersion6(KOza& file, const KOzaMesh& mesh) {
    const KOzaLayer* layer = mesh.GetLayer(0);
    const KOzaLayerElementNormal* element = layer ? layer->GetNormals() : nullptr;
    if (!element)
        return;
    KOzaXMatrix pivot;
    const KOzaXMatrix rotation(KOzaVector4(0, 0, 0, 1), mesh.GetPivot(pivot).GetR(), KOzaVector4(1, 1, 1, 1));
    const bool isDirect = element->mReferenceMode == Element::eDirect;
    const int count = isDirect ? element->mDirectArray.GetCount() : element->mIndexArray.GetCount();
    const KOza::WriteField normals(file, "Normals");
    for (int i = 0; i < count; ++i) {
        const int index = element->GetDirectIndex(i);
        file.FieldWriteDn(rotation.MultT(index >= 0 ? element->mDirectArray[index] : KOzaVector4(0, 0, 0, 0)),
                          3);
    }
}

/// The first count entries, with 0 for what is missing.
void WriteAssignment(KOza& file, const char* name, const KArrayTemplate<int>& indices, int count) {
    const KOza::WriteField field(file, name);
    for (int i = 0; i < count; ++i)
        file.FieldWriteI(indices.ValidateIndex(i) ? indices[i] : 0);
}

void WriteMaterialAssignment(KOza& file, const KOzaMesh& mesh) {
    const KOzaLayer* layer = mesh.GetLayer(0);
    const KOzaLayerElementMaterial* element = layer ? layer->GetMaterials() : nullptr;
    const int mapping = element ? element->mMappingMode : Element::eNone;
    const bool isByPoint = mapping == Element::eByControlPoint;
    const bool isByPolygon = mapping == Element::eByPolygon;
    file.FieldWriteC("MaterialAssignation", isByPoint ? "ByVertice" : isByPolygon ? "ByPolygon" : "AllSame");
    KArrayTemplate<int> indices;
    if (mesh.GMC() > 0) {
        indices = GetIndices(*element);
        // Without indices, everything has the last material.
        if (indices.GetCount() == 0)
            indices.Add(mesh.GMC() - 1);
    }
    WriteAssignment(file, "Materials", indices,
                    isByPoint     ? mesh.GetControlPointsCount()
                    : isByPolygon ? mesh.GetPolygonCount()
                                  : 1);
}

void WriteTextureAssignment(KOza& file, const KOzaMesh& mesh) {
    const KOzaLayerElementTexture* element = FindElement<KOzaLayerElementTexture>(mesh);
    if (!element)
        return;
    if (element->mMappingMode == Element::eByPolygon) {
        file.FieldWriteC("TextureMode", "ByPolygon");
        WriteAssignment(file, "TextureId", GetIndices(*element), mesh.GetPolygonCount());
    } else if (element->mMappingMode == Element::eAllSame)
        file.FieldWriteC("TextureMode", "ByModel");
}

void WritePolygonGroups(KOza& file, const KOzaMesh& mesh) {
    KArrayTemplate<int> groups;
    bool isMixed = false;
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        groups.Add(mesh.GetPolygonGroup(i));
        isMixed = isMixed || groups[i] != groups[0];
    }
    if (isMixed)
        WriteIntegers(file, "PolygonGroup", groups);
}

void WriteUVInfo(KOza& file, const KOzaMesh& mesh) {
    const KOza::WriteBlock block(file, "GeometryUVInfo");
    file.FieldWriteI("Version", 240);
    const KOzaLayerElementUV* element = mesh.GetTextureUVCount() > 0 ? mesh.GetLayer(0)->GetUVs() : nullptr;
    const int mapping = element ? element->mMappingMode : Element::eNone;
    if (mapping != Element::eByControlPoint && mapping != Element::eByPolygonVertex)
        return file.FieldWriteC("MappingInformationType", "NoMappingInformation");

    // Corners are called polygons here.
    file.FieldWriteC("MappingInformationType",
                     mapping == Element::eByControlPoint ? "ByVertice" : "ByPolygon");
    {
        const KOza::WriteField UVs(file, "TextureUV");
        for (const KOzaVector2& UV : element->mDirectArray)
            file.FieldWriteDn(UV, 2);
    }
    if (mapping == Element::eByPolygonVertex && element->mIndexArray.GetCount() > 0)
        WriteIntegers(file, "TextureUVVerticeIndex", element->mIndexArray);
}

void WriteVertexColors(KOza& file, const KOzaMesh& mesh) {
    const KOzaLayerElementVertexColor* element = FindElement<KOzaLayerElementVertexColor>(mesh);
    if (!element || element->mReferenceMode == Element::eIndex)
        return;
    const bool isDirect = element->mReferenceMode == Element::eDirect;
    const int count = isDirect ? element->mDirectArray.GetCount() : element->mIndexArray.GetCount();
    const int expected = element->mMappingMode == Element::eByControlPoint    ? mesh.GetControlPointsCount()
                         : element->mMappingMode == Element::eByPolygonVertex ? mesh.GetPolygonVertexCount()
                                                                              : -1;
    if (count != expected)
        return;
    const KOza::WriteBlock block(file, "VertexColorInfo");
    file.FieldWriteI("Version", 100);
    file.FieldWriteC("MappingInformationType", Element::GetMappingModeText(element->mMappingMode));
    {
        const KOza::WriteField colors(file, "Colors");
        for (const KOzaColor& color : element->mDirectArray) {
            const double values[] = {color.mRed, color.mGreen, color.mBlue, color.mAlpha};
            file.FieldWriteDn(values, 4);
        }
    }
    if (!isDirect)
        WriteIntegers(file, "ColorIndex", element->mIndexArray);
}

void WriteParametricDescription(KOza& file, const KOzaMesh& mesh) {
    if (mesh.mParametric.mUCount == 0 || mesh.mParametric.mVCount == 0)
        return;
    for (const ParametricCount& row : kParametricCounts)
        file.FieldWriteI(row.Name, row.Count ? mesh.mParametric.*row.Count : mesh.mParametric.*row.Flag);
}

} // namespace

void WriteKOzaGeometry(KOzaWriteContext& context, KOzaGeometry& geometry) {
    if (context.IsBeforeVersion6())
        return WriteGeometryBeforeVersion6(context, geometry);
    context.File.FieldWriteI("GeometryVersion", 124);
    LayerWriter writer(context.File, geometry);
    if (geometry.GetAttributeType() == KOzaNodeAttribute::eMesh)
        writer.WriteMeshElements();
    writer.WriteMediaElements();
    writer.WriteLayers();
    WriteKOzaGeometryShapes(context, geometry);
}

void WriteKOzaMesh(KOzaWriteContext& context, KOzaMesh& mesh) {
    KOza& file = context.File;
    const bool hasPoints = mesh.GetControlPointsCount() > 0;
    if (!context.IsBeforeVersion6()) {
        if (!hasPoints)
            return;
        WriteControlPoints(file, "Vertices", mesh);
        WritePolygons(file, mesh);
        WriteKOzaGeometry(context, mesh);
        return;
    }
    if (hasPoints) {
        WriteKOzaGeometry(context, mesh);
        file.FieldWriteI("GeometryVersion", 123);
        WriteControlPoints(file, "Vertices", mesh);
        WriteNormalsBeforeVersion6(file, mesh);
        WriteMaterialAssignment(file, mesh);
        WriteTextureAssignment(file, mesh);
        WritePolygons(file, mesh);
        WritePolygonGroups(file, mesh);
        WriteUVInfo(file, mesh);
        WriteVertexColors(file, mesh);
    }
    WriteParametricDescription(file, mesh);
}

} // namespace ozaplugins_200602
