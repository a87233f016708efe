/*
 * Defines the options of the 3ds format as a table of rows, which Reset hands to the base class,
 * and keeps an array of content counts beside them. The counts are not rows, so assignment and
 * Reset treat them apart from what the base class does.
 */
#include "ozafilesdk/io/kstreamoptions3ds.h"

#include <algorithm>

namespace ozaplugins_200602 {

K_DEFINE_CLASS(KStreamOptions3ds, KStreamOptionsBase)

KStreamOptions3ds* KStreamOptions3dsCreate() { return new KStreamOptions3ds; }

KStreamOptions3ds& KStreamOptions3ds::operator=(const KStreamOptions3ds& other) {
    KStreamOptionsBase::operator=(other);
    // The counts belong to this class, so the assignment of the base can't copy them.
    std::ranges::copy(other.mContentCounts, mContentCounts);
    return *this;
}

void KStreamOptions3ds::Reset() {
    static constexpr Row kRows[] = {
        {kCreateReferenceNode, "Create Reference Node", 0, kImportAndExport},
        {kMaterials, "Materials", 1, kImportAndExport},
        {kTextureMapping, "Texture Mapping", 1, kImportAndExport, kSwitch, kMaterials},
        {kAnimation, "Anim", 1, kImportAndExport},
        {kGeometries, "Geometries", 1, kImportAndExport},
        {kLights, "Lights", 1, kImportAndExport},
        {kCameras, "Camera", 1, kImportAndExport},
        {kAmbientLight, "Ambient Light", 1, kImportAndExport},
        {kRescale, "Rescale", 1, kImportAndExport},
        {kReduceKeys, "Reduce Keys", 0, kImport},
        {kSmoothGroups, "Smooth Group", 1, kImportAndExport},
        {kUVPerPolygon, "UV per polygon", 1, kExport},
    };
    KStreamOptionsBase::Reset();
    SetRows(kRows);
    std::ranges::fill(mContentCounts, 0);
}

// A content outside the enum's range is ignored, as a negative one would write in front of the
// array; GetContentCount answers 0 for the same values.
void KStreamOptions3ds::SetContentCount(EContentCount content, int count) {
    if (content >= 0 && content < kContentCountCount)
        mContentCounts[content] = count;
}

int KStreamOptions3ds::GetContentCount(EContentCount content) const {
    return content >= 0 && content < kContentCountCount ? mContentCounts[content] : 0;
}

} // namespace ozaplugins_200602
