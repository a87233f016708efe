#pragma once

#include "kbaselib/ksdkvector.h"
#include "kbaselib/kxmatrix.h"

namespace ozaplugins_200602 {

class KOzaMesh;
class KOzaNode;

// Shapes and skins for formats that only know still meshes: the values of the default take count.

/// Gives the node's mesh the points and normals that its shapes and links lead to. The mesh then is at rest:
/// its shapes weigh 0, and its links are tied where everything stands, so that doing it again changes
/// nothing. Nodes without a mesh stay as they are.
void BakeDeformations(KOzaNode& node);

// The steps of it.

/// Adds what the shapes make of the mesh's own points, of which there are as many. Shapes with another number
/// of points are left out.
void ComputeShapeDeformation(KOzaMesh& mesh, KOzaVector4* points);

/// Something that moves with a control point of a mesh: the point itself, or the tip of a normal there.
struct KOzaTiedPlace {
    int Point;
    KOzaVector4 Place;
};

/// Moves places with the nodes that the mesh is linked to. They lie in the space of the mesh's node, which
/// stands at meshGlobal: the geometry's own offset has been applied.
void ComputeLinkDeformation(const KOzaXMatrix& meshGlobal, KOzaMesh& mesh, KSdkVector<KOzaTiedPlace>& places);

// Arithmetic on all sixteen elements.

void MatrixScale(KOzaXMatrix& matrix, double factor);
void MatrixAddToDiagonal(KOzaXMatrix& matrix, double value);
void MatrixAdd(KOzaXMatrix& matrix, const KOzaXMatrix& other);

} // namespace ozaplugins_200602
