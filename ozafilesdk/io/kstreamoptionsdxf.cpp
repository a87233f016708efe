/*
 * Offers four options for import and two for export. The five switches and choices can be changed
 * afterwards through the setters in the class, and another Reset undoes that.
 */
#include "ozafilesdk/io/kstreamoptionsdxf.h"

namespace ozaplugins_200602 {

K_DEFINE_CLASS(KStreamOptionsDxf, KStreamOptionsBase)

KStreamOptionsDxf* KStreamOptionsDxfCreate() { return new KStreamOptionsDxf; }

void KStreamOptionsDxf::Reset() {
    static constexpr Row kRows[] = {
        {kCreateReferenceNode, "Create Reference Node", 1, kImport},
        {kWeldVertices, "Weld Vertices", 1, kImport},
        {kObjectDerivationHeading, "Object Derivation", 0, kImport, kHeading},
        {kObjectDerivation, "Layer~Block~Entity", eByLayer, kImport, kChoice},
        {kForceTriangulation, "Force Triangulation", 1, kExport},
        {kEvaluateDeformations, "Evaluate Link/Shape deformations", 1, kExport},
    };
    // The base class goes first, so that the rows have the last word.
    KStreamOptionsBase::Reset();
    SetRows(kRows);
}

} // namespace ozaplugins_200602
