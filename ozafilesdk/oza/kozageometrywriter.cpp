/*
 * Writes the points, polygons, layers and media of a geometry as fields, in the form of version 6
 * or in the one before it. For version 6, LayerWriter writes the elements kind by kind, notes the
 * number that each gets, and then writes the layers, which refer to these numbers. The older form
 * spreads layer 0 over fields of the mesh, gives further texture layers blocks of their own and
 * puts the materials and textures themselves in front. There, GetLayerMedia sets the order both
 * for the objects and for the numbers that count them, so a change to it affects both sides at
 * once.
 */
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
void WriteKOzaMeshPolyVertexIndex(KOza& file, const KOzaMesh& mesh) {
    if (mesh.GetPolygonCount() == 0)
        return;
    // Its length doubles as the position in the mesh's flat list of corners, so no offset is kept
    // for each polygon. This needs exactly one entry for each corner, even for one without a
    // point.
    KArrayTemplate<int> corners;
    corners.Reserve(mesh.GetPolygonVertexCount());
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        const int size = mesh.GetPolygonSize(polygon);
        for (int i = 0; i < size; ++i) {
            // A corner without point must not end the polygon: it gets an index behind the last point.
            const int point = mesh.GetPolygonVertices()[corners.GetCount()];
            // In a mesh of 8 points, a corner without point is stored as 8, or as -9 at the end of
            // the polygon. Written as -1, it would be read as corner 0 and as the end.
            const int stored = point >= 0 ? point : mesh.GetControlPointsCount();
            // The corners 4, 5, 6 are written as 4, 5, -7, and ReadKOzaMeshPolygonIndex turns -7
            // back into 6.
            corners.Add(i < size - 1 ? stored : ~stored);
        }
    }
    WriteIntegers(file, "PolygonVertexIndex", corners);
}

/// For each mapped item, the place of its value among the direct ones, whatever the reference mode.
template <typename LayerElement> KArrayTemplate<int> GetIndices(const LayerElement& element) {
    // The other modes have a list already, which is returned unchanged, even if it is empty or
    // points outside the values.
    if (element.mReferenceMode != Element::eDirect)
        return element.mIndexArray;
    const int count = element.mDirectArray.GetCount();
    KArrayTemplate<int> indices;
    // In the direct mode, item i has value i, which gives 0, 1, 2 and so on. If everything has the
    // same value, a single 0 is enough; without values the list is empty.
    for (int i = 0; i < (element.mMappingMode == Element::eAllSame ? std::min(count, 1) : count); ++i)
        indices.Add(i);
    return indices;
}

/// The value of each mapped item, for which files have no indices. What has none gets the given one.
template <typename LayerElement, typename T>
KArrayTemplate<T> GetValues(const LayerElement& element, const T& missing) {
    if (element.mReferenceMode == Element::eDirect)
        return element.mDirectArray;
    KArrayTemplate<T> values;
    values.Reserve(element.mIndexArray.GetCount());
    // With the values A, B and the indices 1, 0, 5, the result is B, A and the given one. Each
    // item keeps its place, so later items do not shift.
    for (const int index : element.mIndexArray)
        values.Add(element.mDirectArray.ValidateIndex(index) ? element.mDirectArray[index] : missing);
    return values;
}

/// Groups are numbers: files have them in place of indices, and so do the elements that come from files.
bool HasDirectGroups(const KOzaLayerElementPolygonGroup& element) {
    // An element in the mode eIndexToDirect that has no values keeps its groups in the index list,
    // as one in the mode eIndex does, and so is not counted here.
    return element.mReferenceMode == Element::eDirect ||
           (element.mReferenceMode == Element::eIndexToDirect && element.mDirectArray.GetCount() > 0);
}

KArrayTemplate<int> GetGroups(const KOzaLayerElementPolygonGroup& element) {
    // An item whose index finds no value is written as group -1.
    return HasDirectGroups(element) ? GetValues(element, -1) : element.mIndexArray;
}

void WriteUVs(KOza& file, const char* name, const KArrayTemplate<KOzaVector2>& UVs) {
    // All pairs go into this one field, which stays open until the object leaves its scope; the
    // numbers have no separators of their own.
    const KOza::WriteField field(file, name);
    for (const KOzaVector2& UV : UVs)
        file.FieldWriteDn(UV, 2);
}

void WriteColors(KOza& file, const KArrayTemplate<KOzaColor>& colors) {
    const KOza::WriteField field(file, "Colors");
    for (const KOzaColor& color : colors) {
        // Red, green, blue, alpha is the order in which both readers of "Colors" take them back,
        // four numbers for each colour.
        const double values[] = {color.mRed, color.mGreen, color.mBlue, color.mAlpha};
        file.FieldWriteDn(values, 4);
    }
}

/// Numbers of objects.
template <typename Object>
using Numbers = std::unordered_map<const Object*, int, std::hash<const Object*>, std::equal_to<>,
                                   KSdkAllocator<std::pair<const Object* const, int>>>;

// Layer elements since version 6.

/// Writes the layers of one geometry: first a block for each element, then which of them each layer has.
class LayerWriter {
public:
    // The node may be null. WriteConnected then finds nothing connected and writes -1 in place of
    // each number that it would have looked up.
    LayerWriter(KOza& file, const KOzaGeometry& geometry, KOzaNode* node)
        : mFile(file), mGeometry(geometry), mNode(node) {}

    void WriteMeshElements() {
        // Normals go out as plain values, whatever mode they have in memory: GetValues follows the
        // indices, and GetStoredReferenceMode names the direct mode to match. Both have to change
        // together.
        WriteElements<KOzaLayerElementNormal>([&](const auto& element) {
            const KOza::WriteField normals(mFile, "Normals");
            for (const KOzaVector4& normal : GetValues(element, KOzaVector4(0, 0, 0, 0)))
                mFile.FieldWriteDn(normal, 3);
        });
        WriteElements<KOzaLayerElementPolygonGroup>(
            [&](const auto& element) { WriteIntegers(mFile, "PolygonGroup", GetGroups(element)); });
        // Colours and UVs keep their mode, so values and indices are written as they stand, the
        // latter only if the mode needs them.
        WriteElements<KOzaLayerElementVertexColor>([&](const auto& element) {
            WriteColors(mFile, element.mDirectArray);
            if (element.mReferenceMode == Element::eIndexToDirect)
                WriteIntegers(mFile, "ColorIndex", element.mIndexArray);
        });
        WriteElements<KOzaLayerElementUV>([&](const auto& element) {
            WriteUVs(mFile, "UV", element.mDirectArray);
            if (element.mReferenceMode == Element::eIndexToDirect)
                WriteIntegers(mFile, "UVIndex", element.mIndexArray);
        });
    }

    // Kept apart from the elements above because geometry of all types can have materials and
    // textures. It must run before WriteKOzaLayers, or the layers would not mention them.
    void WriteMediaElements() {
        WriteElements<KOzaLayerElementMaterial>(
            [&](const auto& element) { WriteConnected<KOzaMaterial>("Materials", element); });
        WriteElements<KOzaLayerElementTexture>([&](const auto& element) {
            mFile.FieldWriteC("BlendMode", KOzaLayerElementTexture::GetBlendModeText(element.mBlendMode));
            mFile.FieldWriteD("TextureAlpha", element.mAlpha);
            WriteConnected<KOzaTexture>("TextureId", element);
        });
    }

    void WriteKOzaLayers() {
        // Counts only the layers that are written. If layer 1 of three is empty, layer 2 gets
        // number 1 in the file.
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
                // Elements that were skipped have no number, such as normals of a geometry that is
                // no mesh, or UVs in the mode eIndex. The layer does not name them, since a reader
                // would look for an element that is not there.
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

    // Names the mode of what is written, which can differ from the one in memory. Groups with
    // direct values go out as plain numbers and are called eIndex; materials and textures always
    // go out as indices, so their direct mode becomes eIndexToDirect.
    template <typename LayerElement> static int GetStoredReferenceMode(const LayerElement& element) {
        if constexpr (std::is_same_v<LayerElement, KOzaLayerElementNormal>)
            return Element::eDirect;
        else if constexpr (std::is_same_v<LayerElement, KOzaLayerElementPolygonGroup>)
            return HasDirectGroups(element) ? Element::eIndex : element.mReferenceMode;
        else
            return kIsIndexed<LayerElement> && element.mReferenceMode == Element::eDirect
                       ? Element::eIndexToDirect
                       : element.mReferenceMode;
    }

    /// Readers number what they find, so only what is written counts.
    template <typename LayerElement, typename WriteData> void WriteElements(WriteData writeData) {
        int number = 0;
        for (int i = 0; i < mGeometry.GetLayerCount(); ++i) {
            const LayerElement* element = mGeometry.GetLayer(i)->template Get<LayerElement>();
            // In the mode eIndex, normals, colours and UVs have no values to write, so the element
            // is skipped and uses up no number. For the kinds found by index, the numbers alone
            // are enough.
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
            // The address of the element is the key, so the geometry must not change between this
            // and WriteKOzaLayers.
            mNumbers[element] = number++;
        }
    }

    /// Files count the materials, or textures, that are connected to the node.
    template <typename Medium, typename LayerElement>
    void WriteConnected(const char* name, const LayerElement& element) {
        // In this mode the indices do not refer to mDirectArray, so there is nothing to convert.
        if (element.mReferenceMode == Element::eIndex)
            return WriteIntegers(mFile, name, element.mIndexArray);

        // One that is connected several times counts once, as it does for readers.
        Numbers<Medium> positions;
        // The place of each object among those connected to the node. Sources of other types are
        // passed over without using up a number, and a repeated one keeps its first place: A, B,
        // A, C gives A 0, B 1 and C 2.
        KOzaPropertyHandler* handler = mNode ? mNode->GetPropertyHandler() : nullptr;
        for (int i = 0; handler && i < handler->GetSrcCount(); ++i)
            if (const Medium* medium = GetKOzaObjectOf<Medium>(handler->GetSrc(i)))
                positions.try_emplace(medium, static_cast<int>(positions.size()));
        // Leads from a place in the element's own list to the number at the node, with -1 for an
        // object that is not connected.
        KArrayTemplate<int> stored;
        for (int i = 0; i < element.mDirectArray.GetCount(); ++i) {
            const auto found = positions.find(element.mDirectArray[i]);
            stored.Add(found == positions.end() ? -1 : found->second);
        }
        KArrayTemplate<int> indices = GetIndices(element);
        // What was only added, and belongs to nothing yet, has no indices. Without any it would be lost.
        if (indices.GetCount() == 0)
            return WriteIntegers(mFile, name, stored);
        // If the node has A, B, C and the element B, C, stored is 1, 2, and the indices 0, 1, 1
        // become 1, 2, 2. An index outside the list becomes -1.
        for (int& index : indices)
            index = stored.ValidateIndex(index) ? stored[index] : -1;
        WriteIntegers(mFile, name, indices);
    }

    KOza& mFile;
    const KOzaGeometry& mGeometry;
    KOzaNode* mNode;
    Numbers<KOzaLayerElement> mNumbers;
};

// Before version 6, fields of the mesh tell what layer 0 holds, and blocks what further layers do.

/// The materials or textures of a layer, each once and in its order, and for each mapped item the place of
/// its own among them, or -1.
template <typename Medium> struct LayerMedia {
    KArrayTemplate<Medium*> Media;
    KArrayTemplate<int> Indices;
};

// Shared by the steps that write the objects and those that write their numbers, so both see the
// same order.
template <typename Medium, typename LayerElement>
LayerMedia<Medium> GetLayerMedia(KOzaNode* node, const LayerElement* element) {
    LayerMedia<Medium> result;
    // Null is allowed and gives two empty lists, so callers can pass the element of a layer that
    // has none.
    if (!element)
        return result;

    // Without objects of its own, the element counts those that are connected to the node.
    KArrayTemplate<Medium*> listed;
    if (element->mReferenceMode != Element::eIndex)
        for (int i = 0; i < element->mDirectArray.GetCount(); ++i)
            listed.Add(element->mDirectArray[i]);
    else if (node)
        for (KPlug* handler : node->GetPropertyHandler()->GetSources<KPlug>(Medium::GetClassID()))
            listed.Add(GetKOzaObjectOf<Medium>(handler));

    // Destroyed objects have left a gap.
    Numbers<Medium> places{{nullptr, -1}};
    // Returns the place of an object in Media and adds it there at its first appearance. Null was
    // entered with -1 beforehand, so it is found like a known object and never gets into Media.
    const auto place = [&](Medium* medium) {
        const auto [found, isNew] = places.try_emplace(medium, result.Media.GetCount());
        if (isNew)
            result.Media.Add(medium);
        return found->second;
    };
    // These still count the entries of listed; the last loop turns them into places in Media.
    result.Indices = GetIndices(*element);
    // What everything has comes first: not every field for it has an index.
    if (element->mMappingMode == Element::eAllSame && result.Indices.GetCount() > 0)
        place(listed[result.Indices[0]]);
    // If listed is A, null, A, B, then Media becomes A, B and placeOf 0, -1, 0, 1, so the indices
    // 3 and 1 become 1 and -1. For a mapping to everything, the used object has its place already
    // and keeps it here.
    KArrayTemplate<int> placeOf;
    for (Medium* medium : listed)
        placeOf.Add(place(medium));
    for (int& index : result.Indices)
        index = placeOf.ValidateIndex(index) ? placeOf[index] : -1;
    return result;
}

LayerMedia<KOzaMaterial> GetMaterials(const KOzaGeometry& geometry, KOzaNode* node) {
    return GetLayerMedia<KOzaMaterial>(node, geometry.FindElement<KOzaLayerElementMaterial>(0));
}

/// A texture layer that the file has a form for.
bool CanStoreTextures(const KOzaGeometry& geometry, const KOzaLayerElementTexture& element) {
    // By polygon, there must be exactly one index for each polygon; a single texture for
    // everything may have one index or none. Other counts have no form in the file.
    const int count = GetIndices(element).GetCount();
    if (element.mMappingMode == Element::eByPolygon)
        return geometry.GetAttributeType() == KOzaNodeAttribute::eMesh &&
               count == static_cast<const KOzaMesh&>(geometry).GetPolygonCount();
    return element.mMappingMode == Element::eNone ||
           (element.mMappingMode == Element::eAllSame && count <= 1);
}

const UVMode* FindUVMode(const KOzaGeometry& geometry, const KOzaLayerElementUV& element) {
    const bool isMesh = geometry.GetAttributeType() == KOzaNodeAttribute::eMesh;
    // The number of mapped items is the length of the list that has one entry for each: the values
    // in the direct mode, the indices otherwise.
    const int count = element.mReferenceMode == Element::eDirect ? element.mDirectArray.GetCount()
                                                                 : element.mIndexArray.GetCount();
    // Corners can only be counted on a mesh. Other geometry gets -1, which no count equals, so it
    // can only store UVs by point.
    const int expected = element.mMappingMode == Element::eByControlPoint ? geometry.GetControlPointsCount()
                         : isMesh ? static_cast<const KOzaMesh&>(geometry).GetPolygonVertexCount()
                                  : -1;
    // The count has to fit as well as the two modes, because ReadLayerUVs sizes the index list by
    // the mesh and not by the file.
    for (const UVMode& mode : kUVModes)
        if (mode.Mapping == element.mMappingMode && mode.Reference == element.mReferenceMode &&
            count == expected)
            return &mode;
    return nullptr;
}

void WriteLayerUVs(KOza& file, const KOzaGeometry& geometry, const KOzaLayerElementUV& element) {
    const UVMode* mode = FindUVMode(geometry, element);
    // Mode 0 tells the reader that no UVs follow, and ReadLayerUVs stops there. UVs without a
    // matching mode are left out in this way.
    file.FieldWriteI("UVMode", mode ? mode->Number : 0);
    if (!mode)
        return;
    const int count = element.mDirectArray.GetCount();
    file.FieldWriteI("UVCount", count);
    WriteUVs(file, "UV", element.mDirectArray);
    if (mode->Reference != Element::eIndexToDirect)
        return;
    KArrayTemplate<int> indices = element.mIndexArray;
    // Works on a copy, so the mesh keeps its indices. With 4 pairs, both 4 and -1 are written as
    // 0.
    for (int& index : indices)
        index = index >= 0 && index < count ? index : 0;
    file.FieldWriteI("UVIdCount", indices.GetCount());
    WriteIntegers(file, "UVId", indices);
}

/// Texture numbers count the textures of the whole model: firstTexture is that of the layer's first.
void WriteKOzaGeometryTextureLayer(KOza& file, const KOzaGeometry& geometry, const KOzaLayer& layer,
                                   KArrayTemplate<int> indices, int firstTexture) {
    const KOzaLayerElementTexture& element = *layer.GetTextures();
    // The caller's block then holds only its "LayerIndex", and ReadKOzaGeometryLayer passes over a
    // block without texture information.
    if (!CanStoreTextures(geometry, element))
        return;
    const KOza::WriteBlock block(file, "LayerTextureInfo");
    file.FieldWriteI("TextureBlendMode", element.mBlendMode);
    for (const TextureMode& mode : kTextureModes)
        if (mode.Mapping == element.mMappingMode)
            file.FieldWriteI("TextureMode", mode.Number);
    // A texture that was only added has no index. A layer without texture says so: without a number it would
    // get the model's first.
    if (indices.GetCount() == 0 && element.mMappingMode != Element::eByPolygon)
        indices.Add(element.mDirectArray.GetCount() > 0 ? 0 : -1);
    // The indices count the textures of this layer, the file those of the model. After a layer
    // with 2 textures, 0 and 1 become 2 and 3, while -1 stays as the sign for no texture. The list
    // was passed by value, so the caller's does not change.
    for (int& index : indices)
        if (index >= 0)
            index += firstTexture;
    file.FieldWriteI("TextureIdCount", indices.GetCount());
    WriteIntegers(file, "TextureId", indices);
    if (layer.GetUVs())
        WriteLayerUVs(file, geometry, *layer.GetUVs());
}

/// Meshes express their first texture layer in another way.
void WriteKOzaGeometryLayer(KOza& file, const KOzaGeometry& geometry, KOzaNode* node) {
    int firstTexture = 0;
    int textureLayers = 0;
    // Numbers the blocks from 0 without gaps, independent of the number of the layer in the
    // geometry.
    int written = 0;
    for (int i = 0; i < geometry.GetLayerCount(); ++i) {
        const KOzaLayer& layer = *geometry.GetLayer(i);
        if (!layer.GetTextures())
            continue;
        // The increment stands left of the && so that it happens for each texture layer, whatever
        // the type. Only the first one of a mesh counts as expressed; other geometry gets a block
        // for each.
        const bool isExpressed =
            textureLayers++ == 0 && geometry.GetAttributeType() == KOzaNodeAttribute::eMesh;
        const auto textures = GetLayerMedia<KOzaTexture>(node, layer.GetTextures());
        if (!isExpressed) {
            const KOza::WriteBlock block(file, "GeometryLayer");
            file.FieldWriteI("LayerIndex", written++);
            WriteKOzaGeometryTextureLayer(file, geometry, layer, textures.Indices, firstTexture);
        }
        // Runs for the expressed layer too, since its textures stand in the file like the others
        // and take up numbers.
        firstTexture += textures.Media.GetCount();
    }
}

void WriteGeometryBeforeVersion6(KOzaWriteContext& context, KOzaGeometry& geometry, KOzaNode* node) {
    for (KOzaMaterial* material : GetMaterials(geometry, node).Media)
        WriteKOzaMaterial(context, *material);
    // Writes the textures layer by layer, and one that two layers share twice. This is the order
    // that firstTexture counts in WriteKOzaGeometryLayer; leaving out the repeated ones here alone
    // would shift the numbers there.
    for (int i = 0; i < geometry.GetLayerCount(); ++i)
        for (KOzaTexture* texture :
             GetLayerMedia<KOzaTexture>(node, geometry.GetLayer(i)->GetTextures()).Media)
            WriteKOzaTexture(context, *texture);
    WriteKOzaGeometryLinks(context, geometry);
    WriteKOzaGeometryShapes(context, geometry);
    WriteKOzaGeometryLayer(context.File, geometry, node);
}

void WriteKOzaMeshNormals(KOza& file, const KOzaMesh& mesh) {
    const auto* element = mesh.FindElement<KOzaLayerElementNormal>(0);
    if (!element)
        return;
    KOzaXMatrix pivot;
    // Takes only the rotation of the pivot, with no translation and a scale of 1, because a normal
    // is a direction and must neither move nor change its length.
    const KOzaXMatrix rotation(KOzaVector4(0, 0, 0, 1), mesh.GetPivot(pivot).GetR(), KOzaVector4(1, 1, 1, 1));
    const KOza::WriteField normals(file, "Normals");
    // An item without a normal writes a zero vector, so the following normals still belong to
    // their own points or corners.
    for (const KOzaVector4& normal : GetValues(*element, KOzaVector4(0, 0, 0, 0)))
        file.FieldWriteDn(rotation.MultT(normal), 3);
}

/// The first count entries, with 0 for what is missing.
void WriteAssignment(KOza& file, const char* name, const KArrayTemplate<int>& indices, int count) {
    // Writes exactly count numbers: the indices 3, 1 with a count of 4 give 3, 1, 0, 0, and
    // surplus ones are cut off. An entry of -1 that is within the list is written as it is.
    const KOza::WriteField field(file, name);
    for (int i = 0; i < count; ++i)
        file.FieldWriteI(indices.ValidateIndex(i) ? indices[i] : 0);
}

void WriteKOzaMeshMaterial(KOza& file, const KOzaMesh& mesh) {
    const auto* element = mesh.FindElement<KOzaLayerElementMaterial>(0);
    // Without an element the mapping is eNone, which is written as "AllSame" with a single number,
    // like any mapping that is neither by point nor by polygon.
    const int mapping = element ? element->mMappingMode : Element::eNone;
    const bool isByPoint = mapping == Element::eByControlPoint;
    const bool isByPolygon = mapping == Element::eByPolygon;
    file.FieldWriteC("MaterialAssignation", isByPoint ? "ByVertice" : isByPolygon ? "ByPolygon" : "AllSame");
    const int count = isByPoint ? mesh.GetControlPointsCount() : isByPolygon ? mesh.GetPolygonCount() : 1;
    // Not constant, as the index list may be filled below: with 3 materials each entry becomes 2,
    // and with none it becomes 0 instead of -1.
    LayerMedia<KOzaMaterial> materials = GetMaterials(mesh, mesh.GetNode());
    // Without indices, everything has the last material.
    if (materials.Indices.GetCount() == 0)
        for (int i = 0; i < count; ++i)
            materials.Indices.Add(std::max(materials.Media.GetCount() - 1, 0));
    WriteAssignment(file, "Materials", materials.Indices, count);
}

void WriteKOzaMeshTexture(KOza& file, const KOzaMesh& mesh) {
    const KOzaLayerElementTexture* element = mesh.FindFirstElement<KOzaLayerElementTexture>();
    if (!element)
        return;
    // Only the mapping by polygon has numbers. For one texture on everything the mode is all that
    // is written, and any other mapping writes nothing.
    if (element->mMappingMode == Element::eByPolygon) {
        file.FieldWriteC("TextureMode", "ByPolygon");
        WriteAssignment(file, "TextureId", GetLayerMedia<KOzaTexture>(mesh.GetNode(), element).Indices,
                        mesh.GetPolygonCount());
    } else if (element->mMappingMode == Element::eAllSame)
        file.FieldWriteC("TextureMode", "ByModel");
}

void WriteKOzaMeshPolyGroupIndex(KOza& file, const KOzaMesh& mesh) {
    // Meshes of newer files only have their groups in a layer.
    const KOzaLayerElementPolygonGroup* element = mesh.FindFirstElement<KOzaLayerElementPolygonGroup>();
    // Stays empty unless the element maps by polygon, as only then does entry i belong to polygon
    // i.
    KArrayTemplate<int> layerGroups;
    if (element && element->mMappingMode == Element::eByPolygon)
        layerGroups = GetGroups(*element);

    KArrayTemplate<int> groups;
    bool isMixed = false;
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        const int group = mesh.GetPolygonGroup(i);
        // The group that the polygon itself has comes first. The layer only steps in where that is
        // negative, and where it has an entry for the polygon.
        groups.Add(group < 0 && layerGroups.ValidateIndex(i) ? layerGroups[i] : group);
        // Compares with the first group: 0, 0, 1 is mixed and gets written, while 2, 2, 2 is not
        // and gets no field. A mesh without polygons does not enter the loop and writes nothing
        // either.
        isMixed = isMixed || groups[i] != groups[0];
    }
    if (isMixed)
        WriteIntegers(file, "PolygonGroup", groups);
}

void WriteKOzaMeshGeometryUVInfo(KOza& file, const KOzaMesh& mesh) {
    const KOza::WriteBlock block(file, "GeometryUVInfo");
    file.FieldWriteI("Version", 240);
    // The count is asked first, so layer 0 is only used on a mesh that has UVs.
    const KOzaLayerElementUV* element = mesh.GetTextureUVCount() > 0 ? mesh.GetLayer(0)->GetUVs() : nullptr;
    const int mapping = element ? element->mMappingMode : Element::eNone;
    // The block is there in any case and says itself when it has no UVs, which also covers
    // mappings that this form has no name for.
    if (mapping != Element::eByControlPoint && mapping != Element::eByPolygonVertex)
        return file.FieldWriteC("MappingInformationType", "NoMappingInformation");

    // Corners are called polygons here, and only they have indices.
    if (mapping == Element::eByControlPoint) {
        file.FieldWriteC("MappingInformationType", "ByVertice");
        // There is no index list for points, so GetValues follows the indices and writes one pair
        // for each; a point without a pair gets 0, 0.
        return WriteUVs(file, "TextureUV", GetValues(*element, KOzaVector2(0, 0)));
    }
    file.FieldWriteC("MappingInformationType", "ByPolygon");
    WriteUVs(file, "TextureUV", element->mDirectArray);
    // In the direct mode the pairs already stand in the order of the corners.
    // ReadKOzaMeshTextureUV numbers them itself when it finds no list.
    if (element->mReferenceMode != Element::eDirect && element->mIndexArray.GetCount() > 0)
        WriteIntegers(file, "TextureUVVerticeIndex", element->mIndexArray);
}

void WriteKOzaMeshVertexColors(KOza& file, const KOzaMesh& mesh) {
    const KOzaLayerElementVertexColor* element = mesh.FindFirstElement<KOzaLayerElementVertexColor>();
    if (!element || element->mReferenceMode == Element::eIndex)
        return;
    const bool isDirect = element->mReferenceMode == Element::eDirect;
    const int count = isDirect ? element->mDirectArray.GetCount() : element->mIndexArray.GetCount();
    // The same test as in ReadKOzaMeshVertexColors, which clears colours whose count does not fit
    // the mesh. They are not written in the first place, and neither are other mappings, for which
    // -1 equals no count.
    const int expected = element->mMappingMode == Element::eByControlPoint    ? mesh.GetControlPointsCount()
                         : element->mMappingMode == Element::eByPolygonVertex ? mesh.GetPolygonVertexCount()
                                                                              : -1;
    if (count != expected)
        return;
    const KOza::WriteBlock block(file, "VertexColorInfo");
    file.FieldWriteI("Version", 100);
    file.FieldWriteC("MappingInformationType", Element::GetMappingModeText(element->mMappingMode));
    WriteColors(file, element->mDirectArray);
    if (!isDirect)
        WriteIntegers(file, "ColorIndex", element->mIndexArray);
}

void WriteParametricDescription(KOza& file, const KOzaMesh& mesh) {
    // One count of 0 is enough to leave out the whole description, flags included.
    if (mesh.mParametric.mUCount == 0 || mesh.mParametric.mVCount == 0)
        return;
    // A flag goes out as a number, and the reader compares it with 0 to get it back. Both sides
    // use the same table, so a new row there is written and read alike.
    for (const ParametricCount& row : kParametricCounts)
        file.FieldWriteI(row.Name, row.Count ? mesh.mParametric.*row.Count : mesh.mParametric.*row.Flag);
}

} // namespace

void WriteKOzaGeometry(KOzaWriteContext& context, KOzaGeometry& geometry, KOzaNode* node) {
    if (context.IsBeforeVersion6())
        return WriteGeometryBeforeVersion6(context, geometry, node);
    context.File.FieldWriteI("GeometryVersion", 124);
    // One writer serves all the calls below, because it carries the numbers of the elements from
    // the first two to WriteKOzaLayers.
    LayerWriter writer(context.File, geometry, node);
    if (geometry.GetAttributeType() == KOzaNodeAttribute::eMesh)
        writer.WriteMeshElements();
    writer.WriteMediaElements();
    writer.WriteKOzaLayers();
    WriteKOzaGeometryShapes(context, geometry);
}

void WriteKOzaMesh(KOzaWriteContext& context, KOzaMesh& mesh) {
    KOza& file = context.File;
    const bool hasPoints = mesh.GetControlPointsCount() > 0;
    if (!context.IsBeforeVersion6()) {
        // Without points, nothing at all is written for the mesh in this form, neither layers nor
        // media.
        if (!hasPoints)
            return;
        WriteControlPoints(file, "Vertices", mesh);
        WriteKOzaMeshPolyVertexIndex(file, mesh);
        WriteKOzaGeometry(context, mesh, mesh.GetNode());
        return;
    }
    if (hasPoints) {
        // Comes first here, unlike in version 6, so the materials and textures stand in the file
        // ahead of the fields that refer to them by number.
        WriteKOzaGeometry(context, mesh, mesh.GetNode());
        // Stays below 124, the version from which ReadMeshBeforeVersion6 no longer calls
        // CorrectTextureLayers.
        file.FieldWriteI("GeometryVersion", 123);
        WriteControlPoints(file, "Vertices", mesh);
        WriteKOzaMeshNormals(file, mesh);
        WriteKOzaMeshMaterial(file, mesh);
        WriteKOzaMeshTexture(file, mesh);
        WriteKOzaMeshPolyVertexIndex(file, mesh);
        WriteKOzaMeshPolyGroupIndex(file, mesh);
        WriteKOzaMeshGeometryUVInfo(file, mesh);
        WriteKOzaMeshVertexColors(file, mesh);
    }
    // Stands outside the condition, so a mesh that has only its parametric counts and no points
    // still writes them.
    WriteParametricDescription(file, mesh);
}

} // namespace ozaplugins_200602
