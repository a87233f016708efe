/*
 * Lists the settings of geometries and of their links. GetSettings for a geometry starts with the
 * rows that fit any geometry, adds those of its actual class, and then collects the settings of
 * its links, materials, textures, clips and texture layer under a prefix of their own. Rows with
 * kNoChange just tell what the geometry was built with, so such data is compared without being
 * altered here. The texts are gathered element by element, and an absent element leaves its text
 * empty or its settings out.
 */
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "tests/ozafilesdk/settings/settingtables.h"

namespace ozaplugins_200602 {

namespace {

// Yields the three parts of a row without the braces around them. The values come as __VA_ARGS__
// because braces do not shield commas in a macro call: {11, 1, 2, 1} arrives as four arguments and
// is put together again in the setter. The getter needs a vector to write to, which lives until
// ToText is done.
#define K_LINK_VECTOR(Name, ...)                                                                             \
#Name, [](KOzaLink& link) { link.Set##Name(__VA_ARGS__); }, [](KOzaLink& link) {                         \
        KOzaVector4 vector;                                                                                  \
        return ToText(link.Get##Name(vector));                                                               \
    }
// Stands for three rows, divided by commas but without one at the end. K_LINK_TRANSFORM(Transform,
// 11) gives TransformT with {11, 1, 2, 1}, TransformR with {11, 10, 20, 1} and TransformS with
// {11, 2, 3, 1}. As x is another number for each transform of a link, one stored in place of
// another shows.
#define K_LINK_TRANSFORM(Name, x)                                                                            \
    {K_LINK_VECTOR(Name##T, {x, 1, 2, 1})}, {K_LINK_VECTOR(Name##R, {x, 10, 20, 1})}, {                      \
        K_LINK_VECTOR(Name##S, {x, 2, 3, 1})                                                                 \
    }

constexpr SettingRow<KOzaLink> kLinkRows[] = {
    {K_SETTING(LinkMode, KOzaLink::eTotal1)},
    {"UserData", [](KOzaLink& link) { link.SetUserData("Id", "Text"); },
     [](KOzaLink& link) { return ToTexts(link.GetUserDataID(), link.GetUserData()); }},
    K_LINK_TRANSFORM(Transform, 11),
    K_LINK_TRANSFORM(TransformLink, 12),
    K_LINK_TRANSFORM(TransformAssociateModel, 13),
    K_LINK_TRANSFORM(TransformParent, 14),
    {"HasParent", kNoChange, [](KOzaLink& link) { return ToText(link.IsTransformParentSet()); }},
    {"Nodes", kNoChange, [](KOzaLink& link) { return ToTexts(link.GetLink(), link.GetAssociateModel()); }},
    {"Points", [](KOzaLink& link) { link.AddControlPointIndex(1, 0.5); },
     [](KOzaLink& link) {
         // Each index is told next to its weight, so that a weight that has moved to another point
         // shows as well.
         std::string text;
         for (int i = 0; i < link.GetControlPointIndicesCount(); ++i)
             text += ToTexts(link.GetControlPointIndices()[i], link.GetControlPointWeights()[i]);
         return text;
     }},
};

// Meshes.

/// What the corners show, whatever the mapping of the layer.
template <typename Element> std::string TellCorners(KOzaMesh& mesh) {
    std::string text;
    // Without such an element the loop does not run and the text is empty. An element that has no
    // value for a corner gives "none, " there, so the two cases differ.
    const Element* element = mesh.FindFirstElement<Element>();
    for (int polygon = 0; element && polygon < mesh.GetPolygonCount(); ++polygon)
        for (int i = 0; i < mesh.GetPolygonSize(polygon); ++i) {
            // The index is negative where the corner has no value, which has to be sorted out
            // before it is used on mDirectArray. What is told is the value and not the index, so
            // the same values in another order within the array still give the same text.
            const int index = element->FindCornerValue(mesh.GetCorner(polygon, i));
            text += index < 0 ? "none, " : ToTexts(element->mDirectArray[index]);
        }
    return text;
}

/// The names of the elements. That of UVs names their set.
template <typename Operation> void VisitNames(KOzaMesh& mesh, Operation operation) {
    // A generic lambda, as each element is of another type. Missing elements are passed over. The
    // texture element is not visited, because kTextureLayerRows changes and tells its mName.
    const auto visit = [&](auto* element) {
        if (element)
            operation(element->mName);
    };
    visit(mesh.FindFirstElement<KOzaLayerElementNormal>());
    visit(mesh.FindFirstElement<KOzaLayerElementUV>());
    visit(mesh.FindFirstElement<KOzaLayerElementVertexColor>());
    visit(mesh.FindFirstElement<KOzaLayerElementMaterial>());
}

constexpr SettingRow<KOzaMesh> kMeshRows[] = {
    {"Polygons", kNoChange,
     [](KOzaMesh& mesh) {
         // The mark at each first corner keeps the polygons apart. Two triangles and one polygon
         // of six corners may list the same six vertices, but the first has two marks and the
         // second has one.
         std::string text;
         for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon)
             for (int i = 0; i < mesh.GetPolygonSize(polygon); ++i)
                 text += ToTexts(mesh.GetPolygonVertex(polygon, i)) + (i == 0 ? "first, " : "");
         return text;
     }},
    {"Normals", kNoChange, TellCorners<KOzaLayerElementNormal>},
    {"UVs", kNoChange, TellCorners<KOzaLayerElementUV>},
    {"Colors", kNoChange, TellCorners<KOzaLayerElementVertexColor>},
    {"Materials", kNoChange, TellCorners<KOzaLayerElementMaterial>},
    {"Textures", kNoChange, TellCorners<KOzaLayerElementTexture>},
    {"LayerNames", [](KOzaMesh& mesh) { VisitNames(mesh, [](KString& name) { name = "Second"; }); },
     [](KOzaMesh& mesh) {
         std::string text;
         VisitNames(mesh, [&](KString& name) { text += ToTexts(name); });
         return text;
     }},
    {"Grid", [](KOzaMesh& mesh) { mesh.mParametric = {2, 3, 4, 5, 6, 7, true, true, true, true}; },
     [](KOzaMesh& mesh) {
         // The six numbers are all different, so that a count, an extended count or a step that
         // lands in the wrong member shows.
         const KOzaMesh::KParametricDescription& grid = mesh.mParametric;
         return ToTexts(grid.mUCount, grid.mVCount, grid.mUExtendedCount, grid.mVExtendedCount, grid.mUStep,
                        grid.mVStep, grid.mUClosed, grid.mVClosed, grid.mUTopCap, grid.mVTopCap);
     }},
};

// Applied to the first texture element of any geometry, which is why these rows are not among
// those of the mesh.
constexpr SettingRow<KOzaLayerElementTexture> kTextureLayerRows[] = {
    {K_MEMBER(mName, "Dirt")},
    {K_MEMBER(mBlendMode, KOzaLayerElementTexture::eAdd)},
    {K_MEMBER(mAlpha, 0.5)},
};

// Surfaces.

#define K_SURFACE_ROWS                                                                                       \
    {K_SETTING(SurfaceMode, KOzaGeometry::ESurfaceMode(2))}, {                                               \
        "Step", [](auto& surface) { surface.SetStep(8, 9); },                                                \
            [](auto& surface) { return ToTexts(surface.GetUStep(), surface.GetVStep()); }                    \
    }

// K_SURFACE_ROWS brings two rows, the mode and the steps. Its lambdas take auto&, so the same text
// serves this table and that of KOzaPatch.
constexpr SettingRow<KOzaNurb> kNurbRows[] = {
    K_SURFACE_ROWS,
    {K_SETTING(ApplyFlipUV, true)},
    {K_SETTING(ApplyFlipLinks, true)},
    {"Curves", kNoChange,
     [](KOzaNurb& nurb) {
         // A knot vector is a bare pointer, so it is told together with its count.
         return ToTexts(nurb.GetUCount(), nurb.GetVCount(), nurb.GetUOrder(), nurb.GetVOrder(),
                        nurb.GetNurbUType(), nurb.GetNurbVType()) +
                ToText(nurb.GetUKnotVector(), nurb.GetUKnotCount()) + ", " +
                ToText(nurb.GetVKnotVector(), nurb.GetVKnotCount());
     }},
};

constexpr SettingRow<KOzaPatch> kPatchRows[] = {
    K_SURFACE_ROWS,
    {"Curves", kNoChange,
     [](KOzaPatch& patch) {
         return ToTexts(patch.GetUCount(), patch.GetVCount(), patch.GetPatchUType(), patch.GetPatchVType());
     }},
    {"Ends",
     [](KOzaPatch& patch) {
         // Both values of each pair differ, so that an exchange of the two shows.
         patch.SetClosed(false, true);
         patch.SetUCapped(true, false);
         patch.SetVCapped(false, true);
     },
     [](KOzaPatch& patch) {
         return ToTexts(patch.GetUClosed(), patch.GetVClosed(), patch.GetUCappedBottom(),
                        patch.GetUCappedTop(), patch.GetVCappedBottom(), patch.GetVCappedTop());
     }},
};

// What all have.

std::string TellPoints(const KOzaGeometryBase& geometry) {
    // Takes the base class, since shapes keep control points too and are told by the same loop.
    std::string text;
    for (int i = 0; i < geometry.GetControlPointsCount(); ++i)
        text += ToTexts(geometry.GetControlPoints()[i]);
    return text;
}

constexpr SettingRow<KOzaGeometry> kGeometryRows[] = {
    {"Points", kNoChange, [](KOzaGeometry& geometry) { return TellPoints(geometry); }},
    {"Pivot",
     [](KOzaGeometry& geometry) {
         // The rotation is left at its default and the scale at 1, and the row tells the
         // translation of 7, 8, 9 alone.
         geometry.SetPivot(KOzaXMatrix({7, 8, 9, 1}, {}, {1, 1, 1, 1}));
     },
     [](KOzaGeometry& geometry) {
         KOzaXMatrix pivot;
         return ToText(geometry.GetPivot(pivot).GetT());
     }},
    {"Shapes",
     [](KOzaGeometry& geometry) {
         // Files keep normals where a shape moves a point.
         const KOzaVector4* points = geometry.GetControlPoints();
         // Normals change just for those points that the shape moves. If it moves point 2 alone,
         // its normal 2 becomes (0.6, 0, 0.8), which has the length 1 as 0.36 + 0.64 = 1, and the
         // others stay. One index is used for the normals and for both arrays of points, so a
         // shape needs one normal per point and the same points as its geometry.
         for (int i = 0; i < geometry.GetShapeCount(); ++i) {
             const KOzaShape& shape = *geometry.GetShape(i);
             for (int point = 0; point < shape.GetNormalsCount(); ++point)
                 if (shape.GetControlPoints()[point] != points[point])
                     shape.GetNormals()[point] = {0.6, 0, 0.8, 1};
         }
     },
     [](KOzaGeometry& geometry) {
         std::string text;
         for (int i = 0; i < geometry.GetShapeCount(); ++i) {
             // The word "normals" divides the two lists, so that a point cannot be taken for a
             // normal when their numbers change.
             const KOzaShape& shape = *geometry.GetShape(i);
             text += ToTexts(geometry.GetShapeName(i)) + TellPoints(shape) + "normals ";
             for (int normal = 0; normal < shape.GetNormalsCount(); ++normal)
                 text += ToTexts(shape.GetNormals()[normal]);
         }
         return text;
     }},
};

} // namespace

Settings GetSettings(KOzaLink& link) { return GetSettings(link, kLinkRows); }

// The casts give null for other classes, so a geometry that is none of the three keeps the common
// rows and whatever is attached to it. The order of the list is the order in which ChangeAll runs
// it.
Settings GetSettings(KOzaGeometry& geometry) {
    Settings settings = GetSettings(geometry, kGeometryRows);
    if (auto* mesh = dynamic_cast<KOzaMesh*>(&geometry))
        Append(settings, GetSettings(*mesh, kMeshRows));
    if (auto* nurb = dynamic_cast<KOzaNurb*>(&geometry))
        Append(settings, GetSettings(*nurb, kNurbRows));
    if (auto* patch = dynamic_cast<KOzaPatch*>(&geometry))
        Append(settings, GetSettings(*patch, kPatchRows));
    // Links are told apart by their index, as in "Link0/Points", so their order counts in a
    // comparison.
    for (int i = 0; i < geometry.GetLinkCount(); ++i)
        Append(settings, GetSettings(*geometry.GetLink(i)), "Link" + std::to_string(i));

    // The looks that it brings along.
    for (int i = 0; i < geometry.GMC(); ++i)
        Append(settings, GetSettings(*geometry.GM(i)), geometry.GM(i)->GetName());
    // A texture need not have a clip; then FindClipOf gives null and no clip settings are added.
    for (int i = 0; i < geometry.GTC(); ++i) {
        Append(settings, GetSettings(*geometry.GT(i)), geometry.GT(i)->GetName());
        if (KOzaVideo* clip = KOzaVideo::FindClipOf(*geometry.GT(i)))
            Append(settings, GetSettings(*clip), "Clip");
    }
    if (auto* textures = geometry.FindFirstElement<KOzaLayerElementTexture>())
        Append(settings, GetSettings(*textures, kTextureLayerRows), "Layer");
    return settings;
}

} // namespace ozaplugins_200602
