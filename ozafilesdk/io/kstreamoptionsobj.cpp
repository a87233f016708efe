/*
 * Offers a reference node on import, and triangulation and evaluated deformations on export; of
 * the three switches only triangulation starts at 0, and Reset brings these values back.
 */
#include "ozafilesdk/io/kstreamoptionsobj.h"

namespace ozaplugins_200602 {

K_DEFINE_CLASS(KStreamOptionsObj, KStreamOptionsBase)

KStreamOptionsObj* KStreamOptionsObjCreate() { return new KStreamOptionsObj; }

void KStreamOptionsObj::Reset() {
    static constexpr Row kRows[] = {
        {kCreateReferenceNode, "Create Reference Node", 1, kImport},
        {kForceTriangulation, "Force Triangulation", 0, kExport},
        {kEvaluateDeformations, "Evaluate Link/Shape deformations", 1, kExport},
    };
    KStreamOptionsBase::Reset();
    SetRows(kRows);
}

} // namespace ozaplugins_200602
