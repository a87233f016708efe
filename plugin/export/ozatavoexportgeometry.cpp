#include "plugin/export/ozatavoexport.h"

#include "host/api/mfngeometry.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>

using namespace ozaplugins_200602;

// What geometry is read from.

/// Whether a shape is of the kind and shown; a transform also holds shapes that only serve deformers.
static bool IsShown(const MObject& shape, MFn::Type kind) {
    if (!shape.hasFn(kind))
        return false;
    bool isAuxiliary = false;
    MFnDependencyNode(shape).findPlug("auxiliary").getValue(isAuxiliary);
    return !isAuxiliary;
}

/// The deformer whose input is exported in place of what the shape shows; null when there is none. Files know
/// no wraps: the points stay as these leave them.
static const GeometryHistory::Step* FindBinding(const GeometryHistory& history) {
    return history.Find(MFn::kWrap) ? nullptr : history.GetOldestClusterAncestor();
}

/// The first shape of a kind below a transform, or a later one when only that is bound; -1 when there is
/// none.
static int FindShapeIndex(const MDagPath& path, MFn::Type kind) {
    int first = -1;
    for (int i = 0; i < int(path.childCount()); ++i) {
        const MObject shape = path.child(unsigned(i));
        if (!IsShown(shape, kind))
            continue;
        const GeometryHistory history(shape);
        if (FindBinding(history))
            return i;
        first = first < 0 ? i : first;
        if (history.Find(MFn::kBlendShape))
            break;
    }
    return first;
}

bool OzaTavoExport::FindObject(const MDagPath& path, MFn::Type kind, TemporaryHostChanges& changes,
                               GeometrySource& source) {
    source.ShapeIndex = FindShapeIndex(path, kind);
    if (source.ShapeIndex < 0)
        return false;
    source.Shape = source.Undeformed = path.child(unsigned(source.ShapeIndex));

    const GeometryHistory history(source.Shape);
    history.TurnOff(MFn::kBlendShape, changes);
    if (history.Find(MFn::kWrap)) {
        const MString name = MFnDagNode(source.Shape).fullPathName();
        Warn({sgWrapDeformer_A + OzaTavoUtility::MakeItReadable(name.asChar()), sgWrapDeformer_B},
             &mWrapWarning);
    }

    const GeometryHistory::Step* binding = FindBinding(history);
    if (!binding)
        return true;
    if (history.TurnOff(MFn::kPolySmoothFacet, changes))
        Warn({sgPolySmoothFacet_WARNING, sgPolySmoothFacet_WARNING_1, sgPolySmoothFacet_WARNING_2});
    if (!history.GetOrigin().isNull())
        source.Undeformed = history.GetOrigin();
    binding->Input.getValue(source.Input);
    return true;
}

MDagPath OzaTavoExport::GetShapePath(const OzaTavoNode& node) {
    const MDagPath& path = *node.GetDagPath();
    const MObject shape = path.child(unsigned(node.GetShapeIndex()));
    MDagPath shapePath = path;
    if (shapePath.extendToShape() && shapePath.node() == shape)
        return shapePath;
    MDagPathArray paths;
    MDagPath::getAllPathsTo(shape, paths);
    for (const MDagPath& each : paths) {
        MDagPath above = each;
        if (above.pop() && above == path)
            return each;
    }
    return path;
}

// Nodes.

OzaTavoNode* OzaTavoExport::BuildMeshGeometry(const MDagPath& path) {
    TemporaryHostChanges changes;
    GeometrySource source;
    if (!FindObject(path, MFn::kMesh, changes, source))
        return nullptr;
    OzaTavoNode* node = BuildPlainNode(path);
    node->SetShapeIndex(source.ShapeIndex);
    const MFnMesh shape(GetShapePath(*node));
    node->SetVisibility(GetNodeVisibility(shape));
    WriteNodeMesh(shape, *node, source);
    return node;
}

OzaTavoNode* OzaTavoExport::ExportGeometryNurb(const MDagPath& path) {
    TemporaryHostChanges changes;
    GeometrySource source;
    if (!FindObject(path, MFn::kNurbsSurface, changes, source))
        return nullptr;
    OzaTavoNode* node = BuildPlainNode(path);
    node->SetShapeIndex(source.ShapeIndex);
    node->SetVisibility(GetNodeVisibility(MFnDagNode(GetShapePath(*node))));
    node->SetShadingMode(KOzaNode::eShadingTexture);
    WriteNodeNurb(*node, source);
    return node;
}

// Surfaces.

namespace {

/// One direction of a surface, as the host tells it.
struct HostDirection {
    int PointCount;
    int Degree;
    MFnNurbsSurface::Form Form;
    MDoubleArray Knots;

    KOzaNurb::ENurbType GetType() const {
        if (Form == MFnNurbsSurface::kOpen)
            return KOzaNurb::eOpen;
        return Form == MFnNurbsSurface::kClosed ? KOzaNurb::eClosed : KOzaNurb::ePeriodic;
    }
    /// Without the points at the end that repeat those at the start.
    int GetOwnPointCount() const {
        const int repeated = Form == MFnNurbsSurface::kPeriodic ? Degree : Form == MFnNurbsSurface::kClosed;
        return PointCount - repeated;
    }
};

HostDirection ReadU(const MFnNurbsSurface& surface) {
    HostDirection U{surface.numCVsInU(), surface.degreeU(), surface.formInU(), {}};
    surface.getKnotsInU(U.Knots);
    return U;
}

HostDirection ReadV(const MFnNurbsSurface& surface) {
    HostDirection V{surface.numCVsInV(), surface.degreeV(), surface.formInV(), {}};
    surface.getKnotsInV(V.Knots);
    return V;
}

/// Files have one more knot at each end. False when the host has told others than that.
bool FillKnots(double* knots, int count, const MDoubleArray& hostKnots) {
    if (hostKnots.length() < 2 || count != int(hostKnots.length()) + 2)
        return false;
    const unsigned last = hostKnots.length() - 1;
    std::copy(hostKnots.begin(), hostKnots.end(), knots + 1);
    knots[0] = 2 * hostKnots[0] - hostKnots[1];
    knots[count - 1] = 2 * hostKnots[last] - hostKnots[last - 1];
    return true;
}

} // namespace

void OzaTavoExport::WriteNodeNurb(OzaTavoNode& node, const GeometrySource& source) {
    const MFnNurbsSurface undeformed(source.Undeformed);
    const HostDirection U = ReadU(undeformed), V = ReadV(undeformed);
    if (U.Form == MFnNurbsSurface::kInvalid || V.Form == MFnNurbsSurface::kInvalid)
        return;

    // The host's V runs fastest in its points, as U does in files.
    KOzaNurb& surface = *mManager->CreateKOzaNurb();
    surface.SetOrder(unsigned(V.Degree + 1), unsigned(U.Degree + 1));
    surface.InitControlPoints(V.GetOwnPointCount(), V.GetType(), U.GetOwnPointCount(), U.GetType());
    if (!FillKnots(surface.GetUKnotVector(), surface.GetUKnotCount(), V.Knots) ||
        !FillKnots(surface.GetVKnotVector(), surface.GetVKnotCount(), U.Knots)) {
        mManager->DestroyKOzaNodeAttribute(&surface);
        return;
    }

    const MFnNurbsSurface points(source.Input.isNull() ? source.Undeformed : source.Input);
    for (int i = 0; i < surface.GetControlPointsCount(); ++i) {
        MPoint point;
        points.getCV(i / surface.GetUCount(), i % surface.GetUCount(), point);
        surface.GetControlPoints()[i] = {point.x, point.y, point.z, point.w};
    }

    double precision = 1;
    MFnDependencyNode(source.Shape).findPlug("curvePrecisionShaded").getValue(precision);
    const int step = int(std::clamp(precision, 1.0, 15.0));
    surface.SetStep(step, step);
    node.SetNodeAttribute(&surface);
}
