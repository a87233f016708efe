/*
 * Reset, which the constructor also runs, hands a constant table of three rows to the base class,
 * which holds the options.
 */
#include "ozafilesdk/collada/kstreamoptionscollada.h"

namespace ozaplugins_200602 {

K_DEFINE_CLASS(KStreamOptionsCollada, KStreamOptionsBase)

KStreamOptionsCollada* KStreamOptionsColladaCreate() { return new KStreamOptionsCollada; }

KStreamOptionsCollada& KStreamOptionsCollada::operator=(const KStreamOptionsCollada& other) {
    // KTakeFrames is not assigned here, so the target keeps its own frames.
    KStreamOptionsBase::operator=(other);
    return *this;
}

void KStreamOptionsCollada::Reset() {
    static constexpr Row kRows[] = {
        {kCreateReferenceNode, "Create Reference Node", 1, kImport},
        {kForceTriangulation, "Force Triangulation", 0, kExport},
        {kEvaluateDeformations, "Evaluate Link/Shape deformations", 1, kExport},
    };
    KStreamOptionsBase::Reset();
    SetRows(kRows);
}

} // namespace ozaplugins_200602
