#pragma once

#include "ozafilesdk/geometry/kozageometrybase.h"

namespace ozaplugins_200602 {

/// What a geometry blends into: control points for those of the geometry, and normals and other layer data
/// when they differ too. It belongs to the geometry that it was added to (KOzaGeometry::AddShape).
class KOzaShape : public KOzaGeometryBase {
public:
    explicit KOzaShape(KOzaSdkManager& manager) : KOzaGeometryBase(manager) {}
    KOzaShape& operator=(const KOzaShape& source) {
        Copy(source);
        return *this;
    }

    EAttributeType GetAttributeType() const override { return eUnidentified; }
};

} // namespace ozaplugins_200602
