/*
 * Makes a host NURBS surface from that of a file node: first the transform, then the shape below
 * it, then its name and shading precision. Either step that fails ends the import of this node.
 */
#include "plugin/import/ozatavoimport.h"

#include "plugin/import/hostsurface.h"

#include <algorithm>
#include <limits>

using namespace ozaplugins_200602;

void OzaTavoImport::CreateNurbGeometry(OzaTavoNode& node) {
    constexpr char kError[] = "Cannot create Nurb";
    const KOzaNurb& nurb = *node.GetNurb();
    const MObject transform = CreateTransform(node, GetTransformType(node), kError);
    if (transform.isNull())
        return;

    HostSurface surface;
    // Starting as a failure sends data that GetNURBData turns down the same way as a failed
    // create, which overwrites this value.
    MStatus status = MStatus::kFailure;
    MObject shape;
    if (surface.GetNURBData(nurb, nurb))
        shape = MFnNurbsSurface().create(surface.Points, surface.U.Knots, surface.V.Knots, surface.U.Degree,
                                         surface.V.Degree, surface.U.Form, surface.V.Form, true, transform,
                                         &status);
    if (status.error())
        return status.perror(kError);
    NameShape(node, shape);
    // The finer direction counts, held to the range of short so that the cast can't wrap: 40000
    // becomes 32767.
    const int precision =
        std::clamp<int>(std::max(nurb.GetUStep(), nurb.GetVStep()), 0, std::numeric_limits<short>::max());
    MFnDependencyNode(shape).findPlug("curvePrecisionShaded").setValue(short(precision));
    PrepareShapes(nurb, transform);
}
