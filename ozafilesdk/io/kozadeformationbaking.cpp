/*
 * Turns the shapes and links of a mesh into plain points and normals. BakeDeformations adds the
 * weighted shapes to the control points in place, and the links then move the result. For that,
 * BakeLinks lines up the points and the tips of the normals in one list, sends it through
 * ComputeLinkDeformation and reads it back from the front. Filling and reading must therefore keep
 * the same order and the same counts. Binding the links anew comes last, as the deformation is
 * worked out from the old binding.
 */
#include "ozafilesdk/io/kozadeformationbaking.h"

#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/io/kozageometryplace.h"
#include "ozafilesdk/nodes/kozanode.h"

#include <algorithm>
#include <functional>
#include <numeric>

namespace ozaplugins_200602 {

// Arithmetic.

void MatrixScale(KOzaXMatrix& matrix, double factor) {
    double* elements = matrix;
    std::for_each_n(elements, 16, [factor](double& element) { element *= factor; });
}

void MatrixAddToDiagonal(KOzaXMatrix& matrix, double value) {
    double* elements = matrix;
    // The diagonal is at 0, 5, 10 and 15. The last one matters, too: scaled to 0.25 and with 0.75
    // added, it is 1 again.
    for (int i = 0; i < 16; i += 5)
        elements[i] += value;
}

void MatrixAdd(KOzaXMatrix& matrix, const KOzaXMatrix& other) {
    double* elements = matrix;
    const double* added = other;
    std::transform(elements, elements + 16, added, elements, std::plus());
}

// Shapes.

void ComputeShapeDeformation(KOzaMesh& mesh, KOzaVector4* points) {
    const int count = mesh.GetControlPointsCount();
    // All differences are from the points as they were.
    const KSdkVector<KOzaVector4> original(points, points + count);
    for (int i = 0; i < mesh.GetShapeCount(); ++i) {
        const KOzaShape& shape = *mesh.GetShape(i);
        // Weights are percentages, and shapes add up. With X at 2, a shape at 4 weighing 50 and
        // one at 6 weighing 100 lead to 2 + 1 + 4 = 7.
        const double weight = mesh.GetDefaultShape(i) / 100;
        if (weight == 0 || shape.GetControlPointsCount() != count)
            continue;
        for (int k = 0; k < count; ++k)
            for (int axis = 0; axis < 3; ++axis)
                points[k][axis] += (shape.GetControlPoints()[k][axis] - original[k][axis]) * weight;
    }
}

// Links.

namespace {

/// What the links do to a point: the sum or the chain of their matrices, and the sum of their weights.
struct Influence {
    KOzaXMatrix Matrix;
    double Weight = 0;
};

/// From where the mesh and a bone were tied to each other to where both stand now, in the mesh's space.
KOzaXMatrix GetDeformation(const KOzaXMatrix& meshGlobal, const KOzaLink& link, KOzaLink::ELinkMode mode) {
    KOzaXMatrix boundMesh, boundBone;
    KOzaXMatrix mesh = meshGlobal;
    KOzaNode* associate = link.GetAssociateModel();
    // Here the bone's motion is measured against the associate in place of the mesh, so both the
    // bound and the present matrix have to be the associate's.
    if (mode == KOzaLink::eAdditive && associate) {
        link.GetTransformAssociateModelMatrix(boundMesh);
        mesh = associate->GetGlobalFromDefaultTake();
    } else {
        link.GetTransformMatrix(boundMesh);
    }
    link.GetTransformLinkMatrix(boundBone);
    const KOzaXMatrix bone = link.GetLink()->GetGlobalFromDefaultTake();
    // This is inverse(mesh) * bone * inverse(boundBone) * boundMesh, read from the right: out to
    // the world as it was bound, into the bone, out again with the bone of today, and back into
    // the mesh. If only the bone has moved, by 5 along the world's X, and the mesh stands at the
    // origin, the result is that shift.
    return KKVInverse(KKVInverse(bone) * mesh) * (KKVInverse(boundBone) * boundMesh);
}

void AddLink(KSdkVector<Influence>& influences, const KOzaXMatrix& deformation, const KOzaLink& link,
             KOzaLink::ELinkMode mode) {
    for (int i = 0; i < link.GetControlPointIndicesCount(); ++i) {
        // A negative index becomes a huge one, so the comparison with the size catches both ends.
        const auto point = static_cast<std::size_t>(link.GetControlPointIndices()[i]);
        const double weight = link.GetControlPointWeights()[i];
        if (weight == 0 || point >= influences.size())
            continue;
        Influence& influence = influences[point];
        KOzaXMatrix part = deformation;
        MatrixScale(part, weight);
        if (mode == KOzaLink::eAdditive) {
            // The part is a blend with the identity: at weight 0.25, a bone's shift by 8 becomes
            // one by 2. Multiplied from the left, it acts after the links before it, so the order
            // of the links counts.
            MatrixAddToDiagonal(part, 1 - weight);
            influence.Matrix = part * influence.Matrix;
            // Chains need no sum of weights; the 1 only marks the point as moved.
            influence.Weight = 1;
        } else {
            MatrixAdd(influence.Matrix, part);
            influence.Weight += weight;
        }
    }
}

} // namespace

void ComputeLinkDeformation(const KOzaXMatrix& meshGlobal, KOzaMesh& mesh,
                            KSdkVector<KOzaTiedPlace>& places) {
    if (mesh.GetLinkCount() == 0)
        return;

    // The first link's mode counts for all. Only chains begin with the identity.
    const KOzaLink::ELinkMode mode = mesh.GetLink(0)->GetLinkMode();
    Influence none;
    if (mode != KOzaLink::eAdditive)
        MatrixScale(none.Matrix, 0);
    KSdkVector<Influence> influences(mesh.GetControlPointsCount(), none);
    for (int i = 0; i < mesh.GetLinkCount(); ++i) {
        const KOzaLink& link = *mesh.GetLink(i);
        if (link.GetLink())
            AddLink(influences, GetDeformation(meshGlobal, link, mode), link, mode);
    }

    for (auto& [point, place] : places) {
        // Points that no link moves stay in place. This also keeps a sum of 0 away from the
        // division below.
        if (static_cast<std::size_t>(point) >= influences.size() || influences[point].Weight == 0)
            continue;
        const auto& [matrix, weight] = influences[point];
        const KOzaVector4 moved = matrix.MultT(place);
        // Take a single link of weight 0.75 that shifts by 4, and a place at X: moved is 0.75 * X
        // + 3. eNormalize divides by 0.75 and gives X + 4, while eTotal1 fills up with 0.25 * X
        // and gives X + 3. Chains have blended already.
        if (mode == KOzaLink::eNormalize)
            place = moved / weight;
        else if (mode == KOzaLink::eTotal1)
            place = moved + place * (1 - weight);
        else
            place = moved;
    }
}

// Both.

namespace {

// An index outside the mesh gives the same default value before and after the links, which skip
// such a place, so the normal there keeps its direction.
KOzaVector4 GetPoint(const KOzaMesh& mesh, int index) {
    return index >= 0 && index < mesh.GetControlPointsCount() ? mesh.GetControlPoints()[index]
                                                              : KOzaVector4();
}

/// The control points that normals belong to; none when they belong to something else.
KSdkVector<int> GetPointsOfNormals(const KOzaMesh& mesh, const KOzaLayerElementNormal& normals) {
    KSdkVector<int> points;
    if (normals.mMappingMode == KOzaLayerElement::eByControlPoint) {
        points.resize(mesh.GetControlPointsCount());
        std::iota(points.begin(), points.end(), 0);
    } else if (normals.mMappingMode == KOzaLayerElement::eByPolygonVertex) {
        const int* corners = mesh.GetPolygonVertices();
        points.assign(corners, corners + mesh.GetPolygonVertexCount());
    }
    return points;
}

// A normal travels as the point where it ends, so that matrices with shifts can move it like its
// control point. The difference between the two is the normal again. A missing normal counts as a
// zero vector.
void AddTips(KSdkVector<KOzaTiedPlace>& places, const KOzaMesh& mesh, const KOzaLayerElementNormal& normals) {
    int item = 0;
    for (const int point : GetPointsOfNormals(mesh, normals)) {
        const int index = normals.GetDirectIndex(item++);
        const KOzaVector4 normal = index >= 0 ? normals.mDirectArray[index] : KOzaVector4();
        places.push_back({point, GetPoint(mesh, point) + normal});
    }
}

/// Takes the normals from their tips, which begin at next, and answers where those of others do. Normals that
/// were shared may differ now, so each gets a value of its own.
const KOzaTiedPlace* TakeTips(const KOzaTiedPlace* next, const KOzaMesh& mesh,
                              KOzaLayerElementNormal& normals) {
    const int count = static_cast<int>(GetPointsOfNormals(mesh, normals).size());
    // AddTips has put nothing into the list for these normals, so there is nothing to step over.
    if (count == 0)
        return next;
    normals.mDirectArray.Resize(count);
    normals.mIndexArray.Clear();
    normals.mReferenceMode = KOzaLayerElement::eDirect;
    for (KOzaVector4& normal : normals.mDirectArray) {
        // The control points must have been moved by now, as the tip has been: the difference to
        // an old point would contain the shift.
        normal = next->Place - GetPoint(mesh, next->Point);
        normal[3] = 0;
        ++next;
    }
    return next;
}

/// Ties the links anew, where everything stands now.
void BindLinks(const KOzaXMatrix& meshGlobal, KOzaMesh& mesh) {
    for (int i = 0; i < mesh.GetLinkCount(); ++i) {
        KOzaLink& link = *mesh.GetLink(i);
        // With bound and present matrices equal, GetDeformation comes to the identity.
        link.SetTransformMatrix(meshGlobal);
        if (KOzaNode* bone = link.GetLink())
            link.SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
        if (KOzaNode* associate = link.GetAssociateModel())
            link.SetTransformAssociateModelMatrix(associate->GetGlobalFromDefaultTake());
    }
}

void BakeLinks(KOzaNode& node, KOzaMesh& mesh) {
    // The points, and behind them the tips of all normals.
    KSdkVector<KOzaTiedPlace> places;
    for (int k = 0; k < mesh.GetControlPointsCount(); ++k)
        places.push_back({k, mesh.GetControlPoints()[k]});
    const int layerCount = mesh.GetLayerCount(KOzaLayerElement::eNormal);
    for (int i = 0; i < layerCount; ++i)
        AddTips(places, mesh, *mesh.GetLayer(i, KOzaLayerElement::eNormal)->GetNormals());

    // Links move what the geometry's offset has moved already. The mesh keeps that, so it comes off again.
    const KOzaXMatrix meshGlobal = node.GetGlobalFromDefaultTake();
    const KOzaXMatrix offset = GetGeometryOffset(node);
    const KOzaXMatrix inverseOffset = KKVInverse(offset);
    for (KOzaTiedPlace& place : places)
        place.Place = offset.MultT(place.Place);
    ComputeLinkDeformation(meshGlobal, mesh, places);
    for (KOzaTiedPlace& place : places)
        place.Place = inverseOffset.MultT(place.Place);

    // The points are first in the list, and TakeTips needs them in the mesh already. Only X, Y and
    // Z are copied; the fourth element stays as it was.
    const KOzaTiedPlace* next = places.data();
    for (int k = 0; k < mesh.GetControlPointsCount(); ++k)
        std::copy_n(&next++->Place[0], 3, &mesh.GetControlPoints()[k][0]);
    for (int i = 0; i < layerCount; ++i)
        next = TakeTips(next, mesh, *mesh.GetLayer(i, KOzaLayerElement::eNormal)->GetNormals());
    BindLinks(meshGlobal, mesh);
}

} // namespace

void BakeDeformations(KOzaNode& node) {
    KOzaMesh* mesh = node.GetMesh();
    if (!mesh)
        return;
    // The shapes come before the links, which have to move the shaped points.
    ComputeShapeDeformation(*mesh, mesh->GetControlPoints());
    // Otherwise a second run would add the shapes again. Those left out for their number of points
    // lose their weight, too.
    for (int i = 0; i < mesh->GetShapeCount(); ++i)
        mesh->SetDefaultShape(i, 0);
    if (mesh->GetLinkCount() > 0)
        BakeLinks(node, *mesh);
}

} // namespace ozaplugins_200602
