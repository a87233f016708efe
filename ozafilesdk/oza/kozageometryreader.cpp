/*
 * Fills a geometry from the fields of its block, along one of two paths that the version of the
 * file decides. Since version 6, the elements of each kind are collected in lists, then the
 * "Layer" blocks say which number each layer wants, and only then do the elements move into the
 * layers. Before version 6, points and polygons come first, then materials, textures and further
 * layers, and last the fields for layer 0, because later steps check their counts against earlier
 * ones. The textures of the model travel along as a list there, since numbers in the file are
 * places in it.
 */
#include "kbaselib/kalloc.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/oza/kozageometryblocks.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozameshfields.h"

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

using Element = KOzaLayerElement;

/// All values of a field; none without it.
KArrayTemplate<int> ReadIntegers(KOza& file, const char* name) {
    KArrayTemplate<int> values;
    if (const KOza::ReadField field{file, name}) {
        // The array is sized before the read, as FieldReadIn fills it in one go. An absent field
        // gives an empty array, which callers take to mean that there are no indices.
        values.SetCount(file.FieldReadGetCount());
        file.FieldReadIn(values.GetArray(), values.GetCount());
    }
    return values;
}

// Takes the next three numbers of the field that is open, so the caller has to open it and to know
// that three are left. The fourth component is 0 for points and normals alike.
KOzaVector4 ReadPoint(KOza& file) {
    double values[3];
    file.FieldReadDn(values, 3);
    return KOzaVector4(values[0], values[1], values[2], 0);
}

KOzaVector2 ReadUV(KOza& file) {
    double values[2];
    file.FieldReadDn(values, 2);
    return KOzaVector2(values[0], values[1]);
}

/// The values of a field, size numbers each; a rest that is no whole value is left.
template <typename T>
void ReadValues(KOza& file, const char* name, int size, KArrayTemplate<T>& values, T (*read)(KOza&)) {
    const KOza::ReadField field{file, name};
    // Counts whole values: 10 numbers of size 3 give 3 points, and the tenth is not read. The
    // function passed as read must take exactly size numbers at each call, or all later values
    // shift.
    const int count = field ? file.FieldReadGetCount() / size : 0;
    // Cleared even when the field is absent, so no earlier values stay behind.
    values.Clear();
    values.Reserve(count);
    for (int i = 0; i < count; ++i)
        values.Add(read(file));
}

void ReadKOzaMeshVertices(KOza& file, KOzaMesh& mesh) {
    const KOza::ReadField vertices{file, "Vertices"};
    if (!vertices)
        return;
    // Three numbers make one point, and a rest of one or two is dropped. The loop then runs to the
    // count that the mesh reports, so it fills just the points that exist.
    mesh.InitControlPoints(file.FieldReadGetCount() / 3);
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i)
        mesh.GetControlPoints()[i] = ReadPoint(file);
}

/// A negative value is the last corner of its polygon.
void ReadKOzaMeshPolygonIndex(KOza& file, KOzaMesh& mesh) {
    const KOza::ReadField field{file, "PolygonVertexIndex"};
    // Tells whether the last corner left its polygon unfinished. A new polygon begins only when
    // another corner is waiting, so a field that ends with a negative value leaves no empty
    // polygon behind.
    bool isOpen = false;
    while (field && file.FieldReadGetRemain() > 0) {
        if (!isOpen)
            mesh.BeginPolygon(-1, -1, -1);
        const int corner = file.FieldReadI();
        // The complement undoes the mark: 0, 1, -3 gives the corners 0, 1 and 2, as ~-3 is 2, and
        // ends the triangle. A plain minus sign could not mark corner 0.
        mesh.AddPolygon(corner < 0 ? ~corner : corner, -1);
        isOpen = corner >= 0;
    }
}

// Layer elements since version 6.

template <typename T> using Vector = std::vector<T, KSdkAllocator<T>>;

/// The elements of one kind, in the order of the file, and which of them each layer wants.
template <typename LayerElement> struct ElementList {
    /// Null for an element that the file only announces.
    Vector<std::unique_ptr<LayerElement>> Elements;
    /// By the number of the layer; -1 where it wants none.
    KArrayTemplate<int> Wanted;
};

// Reads all layer elements of one geometry with a single call of Read. The lists own the elements
// until SetElements hands them to layers; an element that no layer wants is freed together with
// the reader.
class LayerReader {
public:
    LayerReader(KOza& file, KOzaGeometry& geometry) : mFile(file), mGeometry(geometry) {}

    void Read() {
        ReadElements<KOzaLayerElementMaterial>(
            [&](auto& element) { element.mIndexArray = ReadIntegers(mFile, "Materials"); });
        ReadElements<KOzaLayerElementNormal>(
            [&](auto& element) { ReadValues(mFile, "Normals", 3, element.mDirectArray, ReadPoint); });
        ReadElements<KOzaLayerElementVertexColor>([&](auto& element) {
            ReadValues<KOzaColor>(mFile, "Colors", 4, element.mDirectArray, [](KOza& file) {
                // Colours outside the range come back as they are.
                KOzaColor color;
                for (double* component : {&color.mRed, &color.mGreen, &color.mBlue, &color.mAlpha})
                    *component = file.FieldReadD();
                return color;
            });
            // The reference mode is known here because ReadElements reads it before it calls this
            // function. In the direct mode the colours already stand one for each mapped item, and
            // no list is looked for.
            if (element.mReferenceMode == Element::eIndexToDirect)
                element.mIndexArray = ReadIntegers(mFile, "ColorIndex");
        });
        ReadElements<KOzaLayerElementPolygonGroup>(
            [&](auto& element) { element.mIndexArray = ReadIntegers(mFile, "PolygonGroup"); });
        ReadElements<KOzaLayerElementTexture>([&](auto& element) {
            element.mBlendMode = KOzaLayerElementTexture::FindBlendMode(mFile.FieldReadC("BlendMode", ""));
            // An absent alpha counts as 0 and a negative one is raised to 0, but there is no upper
            // limit.
            element.mAlpha = std::max(mFile.FieldReadD("TextureAlpha", 0), 0.0);
            element.mIndexArray = ReadIntegers(mFile, "TextureId");
        });
        ReadElements<KOzaLayerElementUV>([&](auto& element) {
            ReadValues(mFile, "UV", 2, element.mDirectArray, ReadUV);
            if (element.mReferenceMode == Element::eIndexToDirect)
                element.mIndexArray = ReadIntegers(mFile, "UVIndex");
        });
        // The lists have to be complete by now, because Want checks each number against them;
        // layers read earlier would find nothing to ask for. SetElements comes last, as it takes
        // the elements out of the lists.
        ReadLayers();
        std::apply([&](auto&... lists) { (SetElements(lists), ...); }, mLists);
    }

private:
    // Goes through all blocks of one kind and numbers the elements by their order, not by the
    // number that stands in the field. The function passed in reads what is special to the kind,
    // while the block is still open.
    template <typename LayerElement, typename ReadData> void ReadElements(ReadData readData) {
        while (const KOza::ReadField field{mFile, kElementBlock<LayerElement>}) {
            auto element = std::make_unique<LayerElement>();
            // Holds for an element without a block; otherwise the text in the file replaces it
            // below.
            element->mReferenceMode = Element::eDirect;
            if (const KOza::ReadBlock block{mFile}) {
                // The name is only looked for in blocks above version 100; the writer gives its
                // element blocks 101.
                if (mFile.FieldReadI("Version", 0) > 100)
                    element->mName = mFile.FieldReadC("Name", "");
                element->mMappingMode =
                    Element::FindMappingMode(mFile.FieldReadC("MappingInformationType", ""));
                element->mReferenceMode =
                    Element::FindReferenceMode(mFile.FieldReadC("ReferenceInformationType", ""));
                readData(*element);
            }
            // Textures without indices keep their number, but there is nothing to take.
            if constexpr (std::is_same_v<LayerElement, KOzaLayerElementTexture>) {
                // The null stays in the list: if the second of three texture blocks has no
                // indices, number 2 still means the third. In the direct mode, indices only show
                // that the element is in use, and are dropped after that.
                if (element->mIndexArray.GetCount() == 0)
                    element.reset();
                else if (element->mReferenceMode == Element::eDirect)
                    element->mIndexArray.Clear();
            }
            std::get<ElementList<LayerElement>>(mLists).Elements.push_back(std::move(element));
        }
    }

    void ReadLayers() {
        const int layerCount = mFile.FieldGetInstanceCount("Layer");
        while (const KOza::ReadField field{mFile, "Layer"}) {
            const int index = mFile.FieldReadI();
            const KOza::ReadBlock block{mFile};
            // Numbers up to 255 pass in any file, higher ones only up to the count of "Layer"
            // fields. With 3 such fields, 200 is taken and 300 is skipped, so a single wild number
            // cannot make the list in Want grow without bound.
            if (!block || index < 0 || (index > 255 && index > layerCount))
                continue;
            while (const KOza::ReadField entry{mFile, "LayerElement"}) {
                // Checked for each entry, because SetElements later uses the layer of each number
                // in Wanted without asking whether it exists.
                if (!mGeometry.GetOrCreateLayer(index))
                    continue;
                const KOza::ReadBlock content{mFile};
                const KString type = content ? mFile.FieldReadC("Type", "") : "";
                const int number = content ? mFile.FieldReadI("TypedIndex", 0) : 0;
                // Offers the entry to the lists of all six kinds; Want compares the type and
                // ignores what is meant for another one.
                std::apply([&](auto&... lists) { (Want(index, type, number, lists), ...); }, mLists);
            }
        }
    }

    /// Of two elements of one kind, a layer has the later one.
    template <typename LayerElement>
    static void Want(int layer, const KString& type, int number, ElementList<LayerElement>& list) {
        if (type != kElementBlock<LayerElement>)
            return;
        const int count = static_cast<int>(list.Elements.size());
        // The range is tested before the list is accessed. An element that was only announced is
        // null and counts as absent.
        const bool isThere = number >= 0 && number < count && list.Elements[number];
        // Older writers leave out materials and textures without indices, but number them 0.
        constexpr bool canBeLeftOut = std::is_same_v<LayerElement, KOzaLayerElementMaterial> ||
                                      std::is_same_v<LayerElement, KOzaLayerElementTexture>;
        // The one absent element that passes is number 0 of an empty list of materials or
        // textures. SetElements knows the case by the empty list and makes a new element.
        if (!isThere && !(canBeLeftOut && number == 0 && count == 0))
            return;
        // Fills up with -1 as far as the layer: if layer 3 is the first to ask, entries 0 to 2 say
        // that they want nothing. A negative result of Add ends the loop too, so a failed
        // allocation cannot keep it running.
        while (list.Wanted.GetCount() <= layer && list.Wanted.Add(-1) >= 0) {
        }
        list.Wanted.SetAt(layer, number);
    }

    template <typename LayerElement> void SetElements(ElementList<LayerElement>& list) {
        // Remembers the elements that a layer already owns, by number. After release the list
        // holds null in that place, so this is where a later layer finds the original to copy.
        Vector<LayerElement*> taken(list.Elements.size());
        // Memory is checked for each layer, since the copies below may use it up; the layers after
        // that get no element of this kind.
        for (int layer = 0; layer < list.Wanted.GetCount() && !OzaSdkIsMemoryLow(); ++layer) {
            const int number = list.Wanted[layer];
            if (number < 0)
                continue;
            LayerElement* element = nullptr;
            if (list.Elements.empty()) {
                // Everything has the one medium of the node.
                element = new LayerElement;
                element->mMappingMode = Element::eAllSame;
                element->mReferenceMode = Element::eDirect;
            } else if (!taken[number])
                element = taken[number] = list.Elements[number].release();
            else {
                // A second layer with the same number gets a copy, so that each layer owns its
                // element alone and none is deleted twice.
                const LayerElement& source = *taken[number];
                // The sum runs across all layers and kinds of the geometry. An element with
                // 1000000 values can be copied 8 times; the ninth copy would bring the sum to
                // 9000000, above 8388608, and is left out like all copies after it.
                mCopiedValues += source.mDirectArray.GetCount() + source.mIndexArray.GetCount();
                if (mCopiedValues > kMostCopiedValues)
                    continue;
                element = new LayerElement;
                *element = source;
            }
            // Frees what the layer held of this kind before the new element takes the place;
            // deleting null does nothing.
            delete mGeometry.GetLayer(layer)->template Get<LayerElement>();
            mGeometry.GetLayer(layer)->Set(element);
        }
    }

    /// Thousands of layers that name one large element are a damaged file, and their copies fill the memory.
    static constexpr std::int64_t kMostCopiedValues = 1 << 23;

    KOza& mFile;
    KOzaGeometry& mGeometry;
    std::int64_t mCopiedValues = 0;
    std::tuple<ElementList<KOzaLayerElementMaterial>, ElementList<KOzaLayerElementNormal>,
               ElementList<KOzaLayerElementVertexColor>, ElementList<KOzaLayerElementPolygonGroup>,
               ElementList<KOzaLayerElementTexture>, ElementList<KOzaLayerElementUV>>
        mLists;
};

// Before version 6, each model brings its materials and textures, and its fields count these.

using Textures = KArrayTemplate<KOzaTexture*>;

void ReadKOzaGeometryMaterial(KOzaReadContext& context, KOzaGeometry& geometry) {
    // With the option off, the fields stay unread, and ReadKOzaMeshMaterialsID later copes with an
    // element that has no materials.
    if (!context.Options.GetOption(KStreamOptionsOza::kMaterials))
        return;
    while (const KOza::ReadField field{context.File, "Material"}) {
        KOzaMaterial* material = context.Manager.CreateKOzaMaterial("");
        ReadKOzaMaterial(context, *material);
        geometry.AM(material);
        // The driver reports it.
        if (OzaSdkIsMemoryLow())
            return;
    }
}

// Collects the textures in the order of the file, because "TextureId" is a place in this list.
// With the option off the list is empty, and the mesh then reads neither "TextureMode" nor UVs.
Textures ReadKOzaGeometryTexture(KOzaReadContext& context) {
    Textures textures;
    if (!context.Options.GetOption(KStreamOptionsOza::kTextures))
        return textures;
    while (const KOza::ReadField field{context.File, "Texture"}) {
        KOzaTexture* texture = context.Manager.CreateKOzaTexture("");
        ReadKOzaTexture(context, *texture);
        textures.Add(texture);
        // The driver reports it.
        if (OzaSdkIsMemoryLow())
            break;
    }
    return textures;
}

void ReadLayerUVs(KOza& file, KOzaGeometry& geometry, KOzaLayer& layer) {
    // A layer without this field has mode 0 and gets no UV element.
    const int number = file.FieldReadI("UVMode", 0);
    if (number == 0)
        return;
    KOzaLayerElementUV& element = layer.GetOrCreate<KOzaLayerElementUV>();
    const bool isMesh = geometry.GetAttributeType() == KOzaNodeAttribute::eMesh;
    const UVMode* found = std::find_if(std::begin(kUVModes), std::end(kUVModes),
                                       [&](const UVMode& mode) { return mode.Number == number; });
    // Only a mesh has polygon corners, so that mapping is refused for other geometry. The cast to
    // KOzaMesh further down relies on this.
    if (found == std::end(kUVModes) || (found->Mapping == Element::eByPolygonVertex && !isMesh))
        return;
    element.mMappingMode = found->Mapping;
    element.mReferenceMode = found->Reference;
    const int announced = file.FieldReadI("UVCount", 0);
    ReadValues(file, "UV", 2, element.mDirectArray, ReadUV);
    // The announced count can only shorten the list: of 12 pairs, a count of 10 leaves 10, while
    // 20 or a negative count changes nothing.
    if (announced >= 0 && announced < element.mDirectArray.GetCount())
        element.mDirectArray.SetCount(announced);
    if (found->Reference != Element::eIndexToDirect)
        return;

    const int count = found->Mapping == Element::eByControlPoint
                          ? geometry.GetControlPointsCount()
                          : static_cast<KOzaMesh&>(geometry).GetPolygonVertexCount();
    element.mIndexArray = ReadIntegers(file, "UVId");
    // Brings the list to one index for each point or corner, however many the file has. An empty
    // list stays empty.
    if (element.mIndexArray.GetCount() > 0)
        element.mIndexArray.SetCount(count);
    // With 4 pairs, the indices 7 and -1 both become 0, so what is out of range shows the first
    // pair.
    for (int& index : element.mIndexArray)
        if (!element.mDirectArray.ValidateIndex(index))
            index = 0;
}

void ReadKOzaGeometryTextureLayer(KOza& file, KOzaGeometry& geometry, const Textures& textures,
                                  KOzaLayer& layer) {
    const KOza::ReadBlock block{file, "LayerTextureInfo"};
    if (!block)
        return;
    KOzaLayerElementTexture& element = layer.GetOrCreate<KOzaLayerElementTexture>();
    const int polygonCount = geometry.GetAttributeType() == KOzaNodeAttribute::eMesh
                                 ? static_cast<KOzaMesh&>(geometry).GetPolygonCount()
                                 : 0;
    // A mode that maps by polygon is accepted only if there are polygons. When no row fits, the
    // element keeps the mapping that it was created with.
    const int number = file.FieldReadI("TextureMode", 0);
    for (const TextureMode& mode : kTextureModes)
        if (mode.Number == number && (mode.Mapping != Element::eByPolygon || polygonCount > 0))
            element.mMappingMode = mode.Mapping;
    element.mReferenceMode = Element::eIndexToDirect;
    element.mBlendMode =
        static_cast<KOzaLayerElementTexture::EBlendMode>(file.FieldReadI("TextureBlendMode", 2));

    // The layer gets the textures that it uses, each once.
    const bool isByPolygon = element.mMappingMode == Element::eByPolygon;
    // By polygon, the list is cut or extended to one number for each polygon. Any other mapping
    // has exactly one number, even if the file has none or several.
    KArrayTemplate<int> numbers = ReadIntegers(file, "TextureId");
    if (isByPolygon && numbers.GetCount() > 0)
        numbers.SetCount(polygonCount);
    else if (!isByPolygon)
        numbers.SetCount(1);
    KArrayTemplate<int> counts; // of the layer's textures, once it has this one
    // The test for 0 below needs SetCount to fill new entries with 0. Each entry is one more than
    // the place in the layer, so that 0 can mean not added yet. With textures A, B, C and the
    // numbers 2, 0, 2, an empty layer gets C and A, and the indices 0, 1, 0.
    counts.SetCount(textures.GetCount());
    for (const int texture : numbers) {
        // By polygon, a bad number still needs an entry, or the textures of all following polygons
        // would shift: a negative one becomes -1, one that is too high becomes 0. With a single
        // number for everything, nothing is added.
        if (!textures.ValidateIndex(texture)) {
            if (isByPolygon)
                element.mIndexArray.Add(texture < 0 ? -1 : 0);
            continue;
        }
        if (counts[texture] == 0)
            counts[texture] = element.mDirectArray.Add(textures[texture]) + 1;
        element.mIndexArray.Add(counts[texture] - 1);
    }
    ReadLayerUVs(file, geometry, layer);
}

void ReadKOzaGeometryLayer(KOza& file, KOzaGeometry& geometry, const Textures& textures) {
    bool isAny = false;
    while (const KOza::ReadField field{file, "GeometryLayer"}) {
        // Without textures, the block stands for a layer that the file has no form for.
        const KOza::ReadBlock block{file};
        // Such a block is passed over before isAny is set, so a mesh that has no other blocks is
        // still treated as one without texture layers after the loop.
        if (!block || file.FieldGetInstanceCount("LayerTextureInfo") == 0)
            continue;
        isAny = true;
        if (KOzaLayer* layer = geometry.GetLayer(geometry.CreateLayer()))
            ReadKOzaGeometryTextureLayer(file, geometry, textures, *layer);
    }
    if (!isAny && geometry.GetAttributeType() == KOzaNodeAttribute::eMesh)
        for (KOzaTexture* texture : textures)
            geometry.AT(texture);
}

Textures ReadGeometryBeforeVersion6(KOzaReadContext& context, KOzaGeometry& geometry) {
    ReadKOzaGeometryMaterial(context, geometry);
    // Read before the layers, which look up their numbers in this list. Only the mesh path needs
    // the list afterwards; ReadKOzaGeometry drops it.
    const Textures textures = ReadKOzaGeometryTexture(context);
    ReadKOzaGeometryLinks(context, geometry);
    ReadKOzaGeometryShapes(context, geometry);
    ReadKOzaGeometryLayer(context.File, geometry, textures);
    return textures;
}

void ReadKOzaMeshNormals(KOza& file, KOzaMesh& mesh) {
    const KOza::ReadField normals{file, "Normals"};
    const int count = normals ? file.FieldReadGetCount() / 3 : 0;
    if (count == 0)
        return;
    mesh.InitNormals(count);
    // The smaller count bounds the loop, so neither the field is read past its end nor the mesh
    // filled past its own normals.
    for (int i = 0; i < std::min(count, mesh.GetNormalsCount()); ++i)
        mesh.GetNormals()[i] = ReadPoint(file);
}

/// The group of each polygon, which layer 0 has as well; all are in group 0 when the file has no such list.
void ReadKOzaMeshPolyGroupIndex(KOza& file, KOzaMesh& mesh) {
    const KArrayTemplate<int> groups = ReadIntegers(file, "PolygonGroup");
    // The list counts as a whole or not at all: 5 groups for 6 polygons put each polygon in group
    // 0, and layer 0 gets no group element.
    const bool isComplete = groups.GetCount() == mesh.GetPolygonCount() && groups.GetCount() > 0;
    for (int i = 0; i < mesh.GetPolygonCount(); ++i)
        mesh.SetPolygonGroup(i, isComplete ? groups[i] : 0);
    if (!isComplete)
        return;
    KOzaLayerElementPolygonGroup& element =
        mesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementPolygonGroup>();
    element.mMappingMode = Element::eByPolygon;
    element.mReferenceMode = Element::eIndex;
    element.mIndexArray = groups;
}

void ReadKOzaMeshVertexColors(KOza& file, KOzaMesh& mesh) {
    const KOza::ReadBlock block{file, "VertexColorInfo"};
    if (!block)
        return;
    KOzaLayerElementVertexColor& element =
        mesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementVertexColor>();
    const auto mapping = Element::FindMappingMode(file.FieldReadC("MappingInformationType", ""));
    ReadValues<KOzaColor>(file, "Colors", 4, element.mDirectArray, [](KOza& source) {
        double values[4];
        source.FieldReadDn(values, 4);
        return KOzaColor(values[0], values[1], values[2], values[3]);
    });
    element.mIndexArray = ReadIntegers(file, "ColorIndex");
    const bool isIndexed = element.mIndexArray.GetCount() > 0;
    const int count = isIndexed ? element.mIndexArray.GetCount() : element.mDirectArray.GetCount();
    // A mapping by anything but points or corners gives -1, which no count can equal, so its
    // colours are dropped below.
    const int expected = mapping == Element::eByControlPoint    ? mesh.GetControlPointsCount()
                         : mapping == Element::eByPolygonVertex ? mesh.GetPolygonVertexCount()
                                                                : -1;
    // With indices, it is their number that has to fit the mesh, not that of the colours. The
    // element already belongs to layer 0 and stays there with both lists empty.
    if (element.mDirectArray.GetCount() == 0 || count != expected) {
        element.mDirectArray.Clear();
        element.mIndexArray.Clear();
        return;
    }
    element.mMappingMode = mapping;
    element.mReferenceMode = isIndexed ? Element::eIndexToDirect : Element::eDirect;
}

void ReadKOzaMeshMaterialsID(KOza& file, KOzaMesh& mesh) {
    const KString assignment = file.FieldReadC("MaterialAssignation", "");
    if (assignment == "ByVertice")
        mesh.InitMaterialIndices(Element::eByControlPoint);
    else if (assignment == "ByPolygon")
        mesh.InitMaterialIndices(Element::eByPolygon);
    else if (assignment == "AllSame")
        mesh.InitMaterialIndices(Element::eAllSame);
    if (file.FieldGetInstanceCount("Materials") == 0)
        return;

    KOzaLayer& layer = *mesh.GetOrCreateLayer(0);
    KOzaLayerElementMaterial& element = layer.GetOrCreate<KOzaLayerElementMaterial>();
    // In the direct mode the materials themselves stand one for each item, so the numbers of the
    // field are not taken.
    if (element.mReferenceMode != Element::eDirect)
        element.mIndexArray = ReadIntegers(file, "Materials");
    // Indices into an empty list lead nowhere, so the element is removed. The layer lets go of it
    // before it is deleted, or it would keep a pointer to freed memory.
    if (element.mReferenceMode == Element::eIndexToDirect && element.mDirectArray.GetCount() == 0) {
        layer.Set<KOzaLayerElementMaterial>(nullptr);
        delete &element;
    }
}

void ReadKOzaMeshTexturesID(KOza& file, KOzaMesh& mesh, const Textures& textures) {
    const KString mode = textures.GetCount() > 0 ? file.FieldReadC("TextureMode", "") : "";
    if (mode == "ByPolygon")
        mesh.InitTextureIndices(Element::eByPolygon);
    else if (mode == "ByModel")
        mesh.InitTextureIndices(Element::eAllSame);

    KOzaLayer& layer = *mesh.GetOrCreateLayer(0);
    if (file.FieldGetInstanceCount("TextureId") > 0) {
        KOzaLayerElementTexture& element = layer.GetOrCreate<KOzaLayerElementTexture>();
        // The numbers are appended, so whatever the element already holds stays in front of them.
        for (const int texture : ReadIntegers(file, "TextureId"))
            element.mIndexArray.Add(texture);
    } else if (layer.GetTextures() && mesh.GTC() > 0)
        layer.GetTextures()->mIndexArray.Add(mesh.GTC() - 1);
}

/// The fields stand in a block of their own, or in the oldest files beside the others.
void ReadKOzaMeshTextureUV(KOza& file, KOzaMesh& mesh) {
    const KString type = file.FieldReadC("MappingInformationType", "");
    // The names mean something else than in version 6: "ByPolygon" stands for one pair for each
    // corner. An absent or unknown name becomes eAllSame.
    const auto mapping = type == "ByVertice"   ? Element::eByControlPoint
                         : type == "ByPolygon" ? Element::eByPolygonVertex
                                               : Element::eAllSame;
    mesh.InitTextureUVIndices(mapping);
    KOzaLayerElementUV& element = mesh.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementUV>();
    ReadValues(file, file.FieldGetInstanceCount("TextureUV") > 0 ? "TextureUV" : "TexturePUV", 2,
               element.mDirectArray, ReadUV);
    if (mapping != Element::eByPolygonVertex) {
        // One pair for each point is expected here, so the list is cut or extended to that count
        // unless it is empty.
        if (element.mDirectArray.GetCount() > 0)
            element.mDirectArray.SetCount(mesh.GetControlPointsCount());
        return;
    }
    // The same list has two possible names. The first one present is used, even if it holds
    // nothing.
    for (const char* name : {"TextureVertexIndex", "TextureUVVerticeIndex"}) {
        if (file.FieldGetInstanceCount(name) == 0)
            continue;
        element.mIndexArray = ReadIntegers(file, name);
        return;
    }
    // Without a list, the pairs stand in the order of the corners: 4 pairs give the indices 0, 1,
    // 2, 3.
    element.mIndexArray.Clear();
    for (int i = 0; i < element.mDirectArray.GetCount(); ++i)
        element.mIndexArray.Add(i);
}

/// The indices of older files count the textures of the model, not those of the layer.
void CorrectTextureLayers(KOzaMesh& mesh, const Textures& textures) {
    if (textures.GetCount() == 0 || mesh.GetLayerCount(Element::eTexture) < 2)
        return;
    for (int i = 0; i < mesh.GetLayerCount(); ++i) {
        KOzaLayerElementTexture* element = mesh.GetLayer(i)->GetTextures();
        if (!element || element->mReferenceMode != Element::eIndexToDirect)
            continue;
        auto& direct = element->mDirectArray;
        int first = -1;
        for (int& index : element->mIndexArray) {
            // Already within the layer's own list, or negative for no texture, so it stays as it
            // is.
            if (index < direct.GetCount())
                continue;
            if (index >= textures.GetCount()) {
                // What is not there at all shares one entry.
                if (first < 0)
                    first = direct.Add(textures[0]);
                index = first;
                continue;
            }
            // Extends the list with the model's textures until the index fits. If the model has A
            // to E and the layer A and B, index 3 adds C and D and then means D.
            while (direct.GetCount() <= index)
                direct.Add(textures[direct.GetCount()]);
        }
    }
}

void ReadMeshBeforeVersion6(KOzaReadContext& context, KOzaMesh& mesh) {
    KOza& file = context.File;
    const int version = file.FieldReadI("GeometryVersion", 0);
    ReadKOzaMeshVertices(file, mesh);
    ReadKOzaMeshPolygonIndex(file, mesh);
    ReadKOzaMeshNormals(file, mesh);
    ReadKOzaMeshPolyGroupIndex(file, mesh);
    ReadKOzaMeshVertexColors(file, mesh);
    // The materials must be there before ReadKOzaMeshMaterialsID, which removes an element without
    // any. Points and polygons are already complete, as the texture layers size their lists by
    // them.
    const Textures textures = ReadGeometryBeforeVersion6(context, mesh);
    ReadKOzaMeshMaterialsID(file, mesh);
    ReadKOzaMeshTexturesID(file, mesh, textures);
    // A row has either a count or a flag; a null Count marks the flag, for which any number but 0
    // is true. Fields that are absent leave the mesh as it was.
    for (const ParametricCount& row : kParametricCounts)
        if (const KOza::ReadField field{file, row.Name}) {
            if (row.Count)
                mesh.mParametric.*row.Count = file.FieldReadI();
            else
                mesh.mParametric.*row.Flag = file.FieldReadI() != 0;
        }
    if (textures.GetCount() > 0) {
        // Not tested, only kept open while the UVs are read: with the block, the fields are looked
        // for inside it, without it, beside the others.
        const KOza::ReadBlock info{file, "GeometryUVInfo"};
        ReadKOzaMeshTextureUV(file, mesh);
    }
    // An absent version was read as 0, so such files are corrected too.
    if (version < 124)
        CorrectTextureLayers(mesh, textures);
}

} // namespace

void ReadKOzaGeometry(KOzaReadContext& context, KOzaGeometry& geometry) {
    if (context.IsBeforeVersion6()) {
        ReadGeometryBeforeVersion6(context, geometry);
        return;
    }
    // The reader is a temporary, so elements that no layer took are freed at the end of this line,
    // before links and shapes are read.
    LayerReader(context.File, geometry).Read();
    ReadKOzaGeometryLinks(context, geometry);
    ReadKOzaGeometryShapes(context, geometry);
}

void ReadKOzaMesh(KOzaReadContext& context, KOzaMesh& mesh) {
    // The older path reads the geometry part itself, between the fields of the mesh, so
    // ReadKOzaGeometry is not called for it.
    if (context.IsBeforeVersion6())
        return ReadMeshBeforeVersion6(context, mesh);
    ReadKOzaMeshVertices(context.File, mesh);
    ReadKOzaMeshPolygonIndex(context.File, mesh);
    ReadKOzaGeometry(context, mesh);
}

} // namespace ozaplugins_200602
