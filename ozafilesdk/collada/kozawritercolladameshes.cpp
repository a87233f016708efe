/*
 * Writes the mesh of a node as a geometry, and places an instance of it on the node. SortPolygons
 * first groups the polygons by Look; the groups then decide which polygons are written together,
 * which materials are new and which symbols the instance binds. mWriting->Symbols holds the looks
 * of the whole document, and their addresses serve as keys, so the entries must stay where they
 * are. ExportMesh also writes the shapes, for which the controllers call it with a mesh and a
 * group of their own.
 */
#include "kbaselib/knumbertext.h"
#include "ozafilesdk/collada/kozawritingcollada.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/io/kozageometryplace.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// What a corner has besides its point, and where in the layers that is found.
struct CornerInput {
    // Has lost its type, so Find must be the FindValue made for the type of this very element.
    const void* Element;
    int (*Find)(const void* element, const KOzaCorner& corner);
};

template <typename Element> int FindValue(const void* element, const KOzaCorner& corner) {
    // Every corner needs a number for every input, or the numbers in "p" shift. A corner without a
    // value thus gets 0, which exists because VisitCornerElements leaves out empty elements.
    return std::max(static_cast<const Element*>(element)->FindCornerValue(corner), 0);
}

/// A kind of layer element, and what documents call it.
struct LayerKind {
    const char* Semantic;
    const char* Suffix;
    const char* Warning;
};
// The kinds are told apart by their addresses, so pass them on by reference and never as copies.
constexpr LayerKind kNormals{"NORMAL", "-lib-Normal", "normals"};
constexpr LayerKind kUVs{"TEXCOORD", "-lib-UV", "UVs"};
constexpr LayerKind kColors{"COLOR", "-lib-VertexColors", "vertex colors"};

/// Calls the visitor with each layer element that has values for corners, in the order of the inputs.
template <typename Visitor> void VisitCornerElements(const KOzaMesh& mesh, Visitor visitor) {
    // Goes by layer, and within it by normals, UVs and colors. ExportPolygons relies on getting
    // the same order twice: once to collect where values are found, and once to number the inputs.
    for (int i = 0; i < mesh.GetLayerCount(); ++i) {
        const KOzaLayer& layer = *mesh.GetLayer(i);
        const auto visit = [&](auto* element, const LayerKind& kind) {
            if (element && element->mDirectArray.GetCount() > 0)
                visitor(*element, kind, i);
        };
        visit(layer.GetNormals(), kNormals);
        visit(layer.GetUVs(), kUVs);
        visit(layer.GetVertexColors(), kColors);
    }
}

/// The material or texture of a polygon in a layer, or null.
template <typename Element> auto FindShown(const KOzaMesh& mesh, int layer, int polygon) {
    const Element* element = mesh.FindElement<Element>(layer);
    // The first corner speaks for the whole polygon. Without an element the index is -1, which
    // leads to null.
    const int index = element ? element->FindCornerValue(mesh.GetCorner(polygon, 0)) : -1;
    return index >= 0 ? element->mDirectArray[index] : nullptr;
}

/// Copies vectors, moved by a matrix.
KArrayTemplate<KOzaVector4> Transform(const KOzaVector4* vectors, int count, const KOzaXMatrix& matrix) {
    KArrayTemplate<KOzaVector4> result;
    result.SetCount(count);
    // Without an offset the vectors are copied as they are, which spares them any rounding.
    const bool isIdentity = matrix == KOzaXMatrix();
    for (int i = 0; i < result.GetCount(); ++i)
        result[i] = isIdentity ? vectors[i] : matrix.MultT(vectors[i]);
    return result;
}

} // namespace

/// Writes the mesh of a node, with all that belongs to it, and shows it there.
void KOzaWriterCollada::CreateMeshLibrary(xmlNode* element, KOzaNode& node) {
    MeshExport mesh{*node.GetMesh(), GetName(node), GetGeometryOffset(node)};
    // Must come first, as it fills the groups that geometry, materials, shapes and instance read.
    SortPolygons(mesh);
    ExportMesh(mesh);
    ExportMeshTextures(mesh.Mesh);
    ExportMeshMaterials(mesh);
    if (IsSkin(mesh.Mesh))
        ExportController(mesh);
    if (mesh.Mesh.GetShapeCount() > 0)
        ExportControllerShape(mesh);
    ExportMeshInstance(element, mesh);
}

KOzaWriterCollada::Look::Look(const KOzaMesh& mesh, int polygon)
    : Material(FindShown<KOzaLayerElementMaterial>(mesh, 0, polygon)) {
    for (int layer = 0; layer < mesh.GetLayerCount(); ++layer) {
        const auto* texture = FindShown<KOzaLayerElementTexture>(mesh, layer, polygon);
        if (HasImage(texture)) {
            // Grows just as far as the last layer with an image, and fills gaps with null: a
            // texture on layer 2 alone gives null, null and the texture. Empty layers at the end
            // thus do not make two looks differ.
            Textures.resize(layer + 1);
            Textures[layer] = texture;
        }
    }
    const KOzaTexture* first = Textures.empty() ? nullptr : Textures[0];
    // Such a texture replaces the material, so the look is named after the texture and gets the
    // plain material.
    if (first && first->GetMaterialUse() == KOzaTexture::eDefaultMaterial)
        Material = nullptr;
    // Further textures need something to lie on.
    if (!first && !Material)
        Textures.clear();
}

/// Groups the polygons by what they show.
void KOzaWriterCollada::SortPolygons(MeshExport& mesh) {
    // Maps the address of a look to the number of its group, counted from 1, because 0 means that
    // there is none. The first group is stored as 1 and found as Groups[0].
    KSet groups;
    auto shown = mWriting->Symbols.end();
    for (int polygon = 0; polygon < mesh.Mesh.GetPolygonCount(); ++polygon) {
        const Look look(mesh.Mesh, polygon);
        bool isNew = false;
        // Neighbouring polygons often show the same, so the map is searched just when the look
        // changes.
        if (shown == mWriting->Symbols.end() || shown->first != look)
            std::tie(shown, isNew) = mWriting->Symbols.try_emplace(look);
        if (isNew)
            shown->second = GetSymbol(shown->first);

        const auto key = reinterpret_cast<std::uintptr_t>(&shown->first);
        if (!groups.Get(key)) {
            // Just the first mesh with a look gets a pointer to it and so writes the material;
            // later meshes get the symbol alone. Looks that show nothing have an empty symbol and
            // need no material.
            const bool needsMaterial = isNew && !shown->second.IsEmpty();
            mesh.Groups.push_back({shown->second, needsMaterial ? &shown->first : nullptr});
            groups.Add(key, mesh.Groups.size());
        }
        mesh.Groups[groups.Get(key) - 1].Polygons.push_back(polygon);
    }
}

/// Answers the "geometry".
xmlNode* KOzaWriterCollada::ExportMesh(const MeshExport& mesh) {
    xmlNode* geometry = DAE_AddElement(GetLibrary(eGeometries), "geometry");
    DAE_AddProperty(geometry, "id", mesh.Name + "-lib");
    DAE_AddProperty(geometry, "name", mesh.Name + "Mesh");
    xmlNode* element = DAE_AddElement(geometry, "mesh");
    ExportVertexPositions(element, mesh);
    ExportLayerElements(element, mesh);
    xmlNode* vertices = DAE_AddElement(element, "vertices");
    // ExportPolygons refers to this id, and the element leads on to the positions.
    DAE_AddProperty(vertices, "id", mesh.Name + "-lib-Vertex");
    DAE_AddInput14(vertices, "POSITION", mesh.Name + "-lib-Position", -1, -1);
    ExportPolygons(element, mesh);
    return geometry;
}

void KOzaWriterCollada::ExportVertexPositions(xmlNode* parent, const MeshExport& mesh) {
    KArrayTemplate<KOzaVector4> points =
        Transform(mesh.Mesh.GetControlPoints(), mesh.Mesh.GetControlPointsCount(), mesh.Offset);
    DAE_ExportSource14(parent, mesh.Name + "-lib-Position", points);
}

void KOzaWriterCollada::ExportLayerElements(xmlNode* parent, const MeshExport& mesh) {
    // Has neither the translation nor the scale of the offset: normals are directions, which a
    // translation must not move.
    const KOzaXMatrix rotation(KOzaVector4(), mesh.Offset.GetR(), KOzaVector4(1, 1, 1, 1));
    // Goes through the elements once for each kind, so that the sources are sorted by kind and not
    // by layer. With normals and UVs on two layers the order is Normal0, Normal1, UV0, UV1. Inputs
    // refer to them by id and do not depend on it.
    for (const LayerKind* wanted : {&kNormals, &kUVs, &kColors}) {
        VisitCornerElements(mesh.Mesh, [&](auto& element, const LayerKind& kind, int layer) {
            if (&kind != wanted)
                return;
            if (element.mMappingMode == KOzaLayerElement::eNone)
                Warn(KString("Warning: layer element type not supported for ") + kind.Warning + ": " +
                     static_cast<int>(element.mMappingMode));
            const KString id = mesh.Name + kind.Suffix + layer;
            if constexpr (std::is_same_v<decltype(element), KOzaLayerElementNormal&>) {
                KArrayTemplate<KOzaVector4> normals =
                    Transform(element.mDirectArray.GetArray(), element.mDirectArray.GetCount(), rotation);
                DAE_ExportSource14(parent, id, normals);
            } else {
                xmlNode* source = DAE_ExportSource14(parent, id, element.mDirectArray);
                if (&kind == &kUVs)
                    DAE_AddProperty(source, "name", element.mName);
            }
        });
    }
    for (int i = 0; i < mesh.Mesh.GetLayerCount(); ++i) {
        if (mesh.Mesh.GetLayer(i)->GetPolygonGroups())
            Warn("Warning: Polygon groups are not supported (node" + mesh.Name + ")");
    }
}

/// Writes the polygons of each material.
void KOzaWriterCollada::ExportPolygons(xmlNode* parent, const MeshExport& mesh) {
    KSdkVector<CornerInput> inputs;
    VisitCornerElements(mesh.Mesh, [&](auto& element, const LayerKind&, int) {
        // Keeps the address of the element and the function for its type, so that the loop over
        // corners below needs no types.
        inputs.push_back({&element, &FindValue<std::remove_reference_t<decltype(element)>>});
    });
    // A mirrored polygon faces the other way.
    const bool isMirrored = KmRmirrors(mesh.Offset);

    for (const MeshExport::Group& group : mesh.Groups) {
        xmlNode* polygons = DAE_AddElement(parent, "polygons");
        if (!group.Symbol.IsEmpty())
            DAE_AddProperty(polygons, "material", group.Symbol);
        DAE_AddInput14(polygons, "VERTEX", mesh.Name + "-lib-Vertex", 0, -1);
        int offset = 0;
        VisitCornerElements(mesh.Mesh, [&](auto&, const LayerKind& kind, int layer) {
            // Normals of the first layer need no "set".
            const int set = &kind == &kNormals && layer == 0 ? -1 : layer;
            // Offset 0 is the point, so the first element gets 1. Normals and UVs on layer 0 and
            // UVs on layer 1 get 1, 2 and 3, in step with the collected inputs.
            DAE_AddInput14(polygons, kind.Semantic, mesh.Name + kind.Suffix + layer, ++offset, set);
        });

        DAE_Text text;
        for (const int polygon : group.Polygons) {
            text.clear();
            const int size = mesh.Mesh.GetPolygonSize(polygon);
            for (int i = 0; i < size; ++i) {
                // Goes through the corners backwards if mirrored: of four, 3, 2, 1, 0. Values are
                // looked up by corner, so they stay with their points.
                const KOzaCorner corner = mesh.Mesh.GetCorner(polygon, isMirrored ? size - 1 - i : i);
                text += i > 0 ? " " : "";
                text += KNumberText::Integer(corner.Point);
                for (const CornerInput& input : inputs) {
                    // Follows the point with one index per input: point 5 with normal 2 and UV 7
                    // gives "5 2 7".
                    text += ' ';
                    text += KNumberText::Integer(input.Find(input.Element, corner));
                }
            }
            DAE_AddElement(polygons, "p", text.c_str());
        }
        DAE_AddProperty(polygons, "count", static_cast<int>(group.Polygons.size()));
    }
}

/// Shows the mesh on its node, and tells which material each symbol is: once as the format has it, and once
/// as older versions of this system read it.
void KOzaWriterCollada::ExportMeshInstance(xmlNode* element, const MeshExport& mesh) {
    const bool isSkin = IsSkin(mesh.Mesh);
    const bool isMorph = mesh.Mesh.GetShapeCount() > 0;
    xmlNode* instance =
        DAE_AddElement(element, isSkin || isMorph ? "instance_controller" : "instance_geometry");
    // A skin goes before shapes if a mesh has both. The endings must be those with which
    // ExportController, ExportControllerShape and ExportMesh build their ids.
    DAE_AddProperty(instance, "url",
                    "#" + mesh.Name +
                        (isSkin    ? "Controller"
                         : isMorph ? "-lib-morph"
                                   : "-lib"));
    // Must come before the materials are bound, since the format wants each "skeleton" ahead of
    // "bind_material".
    if (isSkin)
        ExportSkeletons(instance, mesh.Mesh);
    // Without this a mesh that shows no material would get an empty "bind_material".
    if (std::ranges::all_of(mesh.Groups, [](const auto& group) { return group.Symbol.IsEmpty(); }))
        return;

    xmlNode* binding = DAE_AddElement(instance, "bind_material");
    const auto addMaterials = [&](xmlNode* technique, const char* type) {
        for (const MeshExport::Group& group : mesh.Groups) {
            if (group.Symbol.IsEmpty())
                continue;
            xmlNode* material = DAE_AddElement(technique, type);
            DAE_AddProperty(material, "symbol", group.Symbol);
            // Symbol and target are the same text, because ExportMaterial uses the symbol as the
            // id of the material.
            DAE_AddProperty(material, "target", "#" + group.Symbol);
        }
    };
    addMaterials(DAE_AddElement(binding, "technique_common"), "instance_material");
    addMaterials(DAE_AddTechnique(binding, "COMMON"), "material");
}

} // namespace ozaplugins_200602
