/*
 * Turns a COLLADA mesh element into the points, polygons and layers of a KOzaMesh. ImportMesh
 * collects the sources by id, then ImportVertices sets the points and ImportPolygons goes through
 * the primitives, all sharing one MeshImport. For each primitive, ImportInput works out where a
 * record keeps its indices, and AddPolygon then cuts the number lists into corners. Index lists
 * run parallel to the mesh's corners across primitives, with -1 for a gap. Finish closes those
 * gaps, so it has to come after the last primitive.
 */
#include "ozafilesdk/collada/daetext.h"
#include "ozafilesdk/collada/kozareadingcollada.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"

#include <map>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Bounds both the offset and the set of an input, so a record has at most 256 values and a
// document can't ask for a layer of any number it likes.
constexpr int kLargestOffset = 255;

constexpr const char* kPrimitives[] = {"polygons", "triangles", "polylist"};
// Skipped without a warning by ImportPolygons. Sources and vertices are read in other steps.
constexpr const char* kOtherMeshChildren[] = {"source", "vertices", "asset", "extra"};

/// What corners may have that a mesh has no place for.
constexpr const char* kUnsupportedInputs[] = {"TANGENT", "BINORMAL", "TEXTANGENT", "TEXBINORMAL"};

template <std::size_t Count> bool IsOneOf(const KString& text, const char* const (&texts)[Count]) {
    return std::ranges::any_of(texts, [&](const char* known) { return text == known; });
}

} // namespace

/// A mesh in the making. Its layers list an index for each corner, -1 where a corner has nothing there.
struct KOzaReaderCollada::MeshImport {
    /// Where a record has the index of what its corner shows.
    struct Input {
        int Offset;
        /// The first value of the source, and how many there are.
        int First;
        // Indices from here on are out of range and become -1.
        int Count;
        // Points into a layer element of the mesh, which has to stay in place while the primitive
        // is read.
        KArrayTemplate<int>* Indices;
    };

    MeshImport(KOzaMesh& mesh, xmlNode* element) : Mesh(mesh), Element(element) {}

    template <typename Element> void AddInput(xmlNode* source, int offset, int set);
    void AddPolygon(const int* records, int count, int material);
    /// Lists that other polygons had no values for get the missing indices.
    void Fill(KArrayTemplate<int>& indices) const {
        // A failed Add ends the loop too, or it would never stop once memory runs out.
        while (indices.GetCount() < Mesh.GetPolygonVertexCount() && indices.Add(-1) >= 0)
            ;
    }

    void Finish();
    void FinishNormals(KOzaLayerElementNormal& element);
    KArrayTemplate<KOzaVector4> TakeComputedNormals();

    KOzaMesh& Mesh;
    xmlNode* Element;
    KNameMap<xmlNode> Sources{true};

    /// Those of the "vertices"; empty when they are too few.
    KArrayTemplate<KOzaVector4> PointNormals;
    KArrayTemplate<KOzaColor> PointColors;

    // The current primitive.

    KSdkVector<Input> Inputs;
    // Stays -1 until a VERTEX input is met; ImportPrimitive refuses a primitive without one.
    int VertexOffset = -1;
    // Values for each corner: the largest offset plus one. It is never below 1, so it can be
    // divided by.
    int Stride = 1;

private:
    struct KnownSource {
        int First;
        int Count;
    };
    using Key = std::tuple<xmlNode*, int, const void*>;
    /// Materials share their sources: each goes into a layer once.
    std::map<Key, KnownSource, std::less<>, KSdkAllocator<std::pair<const Key, KnownSource>>> mKnown;
};

// Connects a source to a layer for the current primitive. The set picks the layer, and primitives
// with the same set and kind of input append to the same element.
template <typename Element>
void KOzaReaderCollada::MeshImport::AddInput(xmlNode* source, int offset, int set) {
    auto& element = Mesh.GetOrCreateLayer(set)->GetOrCreate<Element>();
    element.mMappingMode = KOzaLayerElement::eByPolygonVertex;
    element.mReferenceMode = KOzaLayerElement::eIndexToDirect;
    // The element's address is in the key because one source may serve two kinds of input, and
    // each needs its own copy of the values.
    const auto [place, isNew] = mKnown.try_emplace({source, set, &element});
    if (isNew) {
        element.mName = DAE_GetProperty(source, "name");
        typename Element::DirectArray values;
        ImportSource(source, values);
        // Must come before the values move, as the swap empties them. If a source of 8 values came
        // first, the next one gets First 8, and its index 2 becomes 10.
        place->second = {element.mDirectArray.GetCount(), values.GetCount()};
        if (element.mDirectArray.GetCount() == 0)
            element.mDirectArray.Swap(values);
        else
            element.mDirectArray.AddArray(values);
    }
    // Corners of earlier primitives without this input get -1 first. After 12 such corners, the
    // indices of this primitive start at place 12.
    Fill(element.mIndexArray);
    Inputs.push_back({offset, place->second.First, place->second.Count, &element.mIndexArray});
}

/// A polygon with a corner outside the points is left out.
void KOzaReaderCollada::MeshImport::AddPolygon(const int* records, int count, int material) {
    const int pointCount = Mesh.GetControlPointsCount();
    // All corners are checked before anything is added, so a polygon left out leaves no trace in
    // the mesh or in the index lists, which must stay equally long.
    for (int i = 0; i < count; ++i) {
        const int point = records[i * Stride + VertexOffset];
        if (point < 0 || point >= pointCount)
            return;
    }
    Mesh.BeginPolygon(material, -1, -1);
    for (int i = 0; i < count; ++i)
        Mesh.AddPolygon(records[i * Stride + VertexOffset], -1);
    Mesh.EndPolygon();
    for (const Input& input : Inputs)
        for (int i = 0; i < count; ++i) {
            // With a stride of 3 and an offset of 1, corner 2 has its index at records[7].
            const int index = records[i * Stride + input.Offset];
            input.Indices->Add(index >= 0 && index < input.Count ? input.First + index : -1);
        }
}

/// Gives every corner something in every list.
void KOzaReaderCollada::MeshImport::Finish() {
    for (int i = 0; i < Mesh.GetLayerCount(); ++i) {
        KOzaLayer& layer = *Mesh.GetLayer(i);
        if (auto* UVs = layer.GetUVs()) {
            Fill(UVs->mIndexArray);
            // Corners without a UV share the first one; a list without values gets a zero UV so
            // that index 0 exists.
            std::ranges::replace(UVs->mIndexArray, -1, 0);
            if (UVs->mDirectArray.GetCount() == 0)
                UVs->mDirectArray.Add(KOzaVector2());
        }
        if (auto* colors = layer.GetVertexColors()) {
            Fill(colors->mIndexArray);
            // The transparent black is added only when a corner needs it. Add answers its index,
            // which then replaces each -1.
            if (colors->mIndexArray.Find(-1) >= 0)
                std::ranges::replace(colors->mIndexArray, -1,
                                     colors->mDirectArray.Add(KOzaColor(0, 0, 0, 0)));
        }
        // The first layer gets normals even when the document has none; others only keep those
        // they have.
        if (i == 0 || layer.GetNormals())
            FinishNormals(layer.GetOrCreate<KOzaLayerElementNormal>());
    }

    // Comes after the loop, which would otherwise fill the index list of these colors, though they
    // go by point and need none. Colors of polygons in the first layer take precedence.
    if (PointColors.GetCount() > 0 && !Mesh.GetLayer(0)->GetVertexColors()) {
        auto& colors = Mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementVertexColor>();
        colors.mMappingMode = KOzaLayerElement::eByControlPoint;
        colors.mDirectArray.Swap(PointColors);
    }
}

/// Normals stand there themselves: a corner without one has that of its point.
void KOzaReaderCollada::MeshImport::FinishNormals(KOzaLayerElementNormal& element) {
    KArrayTemplate<int> indices;
    // The old lists are taken out because the element is written anew, with one normal for each
    // corner instead of an index.
    indices.Swap(element.mIndexArray);
    Fill(indices);
    KArrayTemplate<KOzaVector4> values;
    values.Swap(element.mDirectArray);
    // Computed at most once when it yields values: later layers find PointNormals filled.
    if (PointNormals.GetCount() == 0 && indices.Find(-1) >= 0)
        PointNormals = TakeComputedNormals();

    element.mMappingMode = KOzaLayerElement::eByPolygonVertex;
    element.mReferenceMode = KOzaLayerElement::eDirect;
    element.mDirectArray.Reserve(indices.GetCount());
    for (int corner = 0; corner < indices.GetCount(); ++corner) {
        const int index = indices[corner];
        element.mDirectArray.Add(index >= 0 ? values[index]
                                            : PointNormals[Mesh.GetPolygonVertices()[corner]]);
    }
}

// Computes a normal for each point without losing the element that FinishNormals is working on.
// That one is detached from the first layer, and put back once the computed one is taken out. The
// computed element is deleted on return, after its values are copied.
KArrayTemplate<KOzaVector4> KOzaReaderCollada::MeshImport::TakeComputedNormals() {
    KOzaLayer& layer = *Mesh.GetLayer(0);
    KOzaLayerElementNormal* normals = layer.GetNormals();
    layer.SetNormals(nullptr);
    Mesh.ComputeVertexNormals(false);
    const std::unique_ptr<KOzaLayerElementNormal> computed(layer.GetNormals());
    layer.SetNormals(normals);
    return computed->mDirectArray;
}

// The steps.

bool KOzaReaderCollada::ImportMesh(xmlNode* element, KOzaMesh& mesh, KArrayTemplate<KString*>& symbols) {
    MeshImport import(mesh, element);
    // Sources are gathered first, so inputs find them wherever they stand in the mesh.
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        if (DAE_IsType(child, "source"))
            import.Sources.Add(DAE_GetProperty(child, "id"), child);
    }
    // Later steps use the first layer without checking that it exists.
    mesh.GetOrCreateLayer(0);
    // The points must come first, since AddPolygon checks corners against their number.
    return ImportVertices(import) && ImportPolygons(import, symbols);
}

/// Reads the points, and what they have of their own.
bool KOzaReaderCollada::ImportVertices(MeshImport& import) {
    xmlNode* vertices = findChildByType(import.Element, "vertices");
    if (!vertices)
        return Fail("<vertex> node not found\n");

    KArrayTemplate<xmlNode*> inputs;
    findChildrenByType(vertices, "input", inputs);
    KArrayTemplate<KOzaVector4> points;
    for (xmlNode* input : inputs) {
        const KString semantic = DAE_GetProperty(input, "semantic");
        const bool isPosition = semantic == "POSITION", isNormal = semantic == "NORMAL";
        if (semantic == "UV" || semantic == "TEXCOORD" || IsOneOf(semantic, kUnsupportedInputs)) {
            WarnOnce("Warning: not supported in vertices input: ", semantic);
            continue;
        }
        if (!isPosition && !isNormal && semantic != "COLOR")
            return Fail("Error: " + semantic + " not supported in vertices input");
        xmlNode* source = import.Sources.Find(DAE_GetReference(input, "source"));
        if (!source)
            return Fail("source " + DAE_GetProperty(input, "source") + " not source in vertices input");
        if (isPosition)
            ImportFirstSource(source, points);
        else if (isNormal)
            ImportFirstSource(source, import.PointNormals);
        else
            ImportFirstSource(source, import.PointColors);
    }

    import.Mesh.InitControlPoints(points.GetCount());
    if (OzaSdkIsMemoryLow())
        return false;
    std::ranges::copy(points, import.Mesh.GetControlPoints());
    // FinishNormals looks these up by point, so a list that is too short would be read past its
    // end. Once cleared, normals are computed where needed.
    if (import.PointNormals.GetCount() < points.GetCount())
        import.PointNormals.Clear();
    return true;
}

bool KOzaReaderCollada::ImportPolygons(MeshImport& import, KArrayTemplate<KString*>& symbols) {
    // Collected before reading because the material mapping depends on how many there are.
    KSdkVector<xmlNode*> primitives;
    bool hasMaterials = false;
    for (xmlNode* child = DAE_GetElement(import.Element->children); child;
         child = DAE_GetElement(child->next)) {
        const KString type = DAE_GetType(child);
        if (IsOneOf(type, kPrimitives)) {
            primitives.push_back(child);
            hasMaterials |= !DAE_GetProperty(child, "material").IsEmpty();
        } else if (!IsOneOf(type, kOtherMeshChildren)) {
            WarnOnce("Warning: primitive is not supported: ", type);
        }
    }

    if (hasMaterials) {
        auto& materials = import.Mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementMaterial>();
        materials.mReferenceMode = KOzaLayerElement::eIndexToDirect;
        materials.mMappingMode =
            primitives.size() == 1 ? KOzaLayerElement::eAllSame : KOzaLayerElement::eByPolygon;
        if (primitives.size() == 1)
            materials.mIndexArray.Add(0);
    }
    for (xmlNode* primitive : primitives) {
        const KString symbol = DAE_GetProperty(primitive, "material");
        // Each primitive with a material adds its own entry, even if the symbol is there already.
        // The strings stay in the caller's array, also after a failure.
        const int material = symbol.IsEmpty() ? -1 : symbols.Add(new KString(symbol));
        if (OzaSdkIsMemoryLow() || !ImportPrimitive(import, primitive, material))
            return false;
    }
    import.Finish();
    return true;
}

bool KOzaReaderCollada::ImportPrimitive(MeshImport& import, xmlNode* element, int material) {
    import.Inputs.clear();
    import.VertexOffset = -1;
    import.Stride = 1;
    KArrayTemplate<xmlNode*> inputs;
    findChildrenByType(element, "input", inputs);
    for (xmlNode* input : inputs) {
        if (OzaSdkIsMemoryLow() || !ImportInput(import, input))
            return false;
    }
    if (import.VertexOffset < 0)
        return Fail("ERROR: No vertices defined in mesh ");

    // Each text of a "polygons" is a polygon. Others tell the corners of each, or have three.
    const bool isWhole = DAE_IsType(element, "polygons");
    KArrayTemplate<int> sizes(1024);
    const bool hasSizes = DAE_IsType(element, "polylist");
    if (hasSizes)
        strtoints(DAE_Content(findChildByType(element, "vcount")), sizes);
    // A negative size would move the reading position backwards. For other primitives the list is
    // empty and passes.
    if (std::ranges::any_of(sizes, [](int size) { return size < 0; }))
        return Fail("ERROR: negative number of corners in <vcount>");

    KArrayTemplate<int> values(1024);
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        if (DAE_IsType(child, "ph"))
            WarnOnce("Warning: polygons with holes are not supported: ", "ph");
        if (!DAE_IsType(child, "p"))
            continue;
        // Only whole records count: 20 values with a stride of 3 make 6 records, thus two
        // triangles.
        const int recordCount = strtoints(DAE_Content(child), values) / import.Stride;
        int first = 0;
        for (int i = 0; first < recordCount && (!hasSizes || i < sizes.GetCount()); ++i) {
            // For sizes 4 and 3 and 7 records, the polygons start at records 0 and 4. A "polygons"
            // text takes all its records at once.
            const int size = isWhole ? recordCount : hasSizes ? sizes[i] : 3;
            // Stops at a polygon that the text is too short for. Comparing with what is left
            // avoids an overflow that adding a huge size to the position could cause.
            if (size > recordCount - first)
                break;
            // A size of 0 makes no polygon but still uses up its place in the list.
            if (size > 0)
                import.AddPolygon(values.GetArray() + first * import.Stride, size, material);
            first += size;
        }
    }
    return true;
}

bool KOzaReaderCollada::ImportInput(MeshImport& import, xmlNode* input) {
    const KString semantic = DAE_GetProperty(input, "semantic");
    const int offset = DAE_GetOffset(input);
    const int set = DAE_GetNumber(input, "set");
    if (std::min(offset, set) < 0 || std::max(offset, set) > kLargestOffset)
        return Fail("ERROR: offset or set of " + semantic + " is out of range");
    import.Stride = std::max(import.Stride, offset + 1);
    if (semantic == "VERTEX") {
        import.VertexOffset = offset;
        return true;
    }
    // Tested after the stride is widened, because even an ignored input takes up room in each
    // record.
    if (IsOneOf(semantic, kUnsupportedInputs)) {
        WarnOnce("Warning: not supported for polygons: ", semantic);
        return true;
    }

    xmlNode* source = import.Sources.Find(DAE_GetReference(input, "source"));
    if (!source)
        return Fail("source " + DAE_GetProperty(input, "source") + " not source in <input>");
    if (semantic == "NORMAL")
        import.AddInput<KOzaLayerElementNormal>(source, offset, set);
    else if (semantic == "COLOR")
        import.AddInput<KOzaLayerElementVertexColor>(source, offset, set);
    else if (semantic == "UV" || semantic == "TEXCOORD")
        import.AddInput<KOzaLayerElementUV>(source, offset, set);
    else
        return Fail("ERROR: Unknown property for polygons: " + semantic);
    return true;
}

} // namespace ozaplugins_200602
