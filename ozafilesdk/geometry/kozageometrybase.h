#pragma once

#include "ozafilesdk/geometry/kozalayercontainer.h"

namespace ozaplugins_200602 {

/// Control points, and the normals that layer 0 holds for them or for the corners of polygons.
class KOzaGeometryBase : public KOzaLayerContainer {
public:
    explicit KOzaGeometryBase(KOzaSdkManager& manager) : KOzaLayerContainer(manager) {}

    /// New points are (0, 0, 0, 0). A count below 0, or of more than fits, leaves none.
    void InitControlPoints(int count);
    /// One normal for each control point; another count above 0 stands for that of the polygon corners.
    void InitNormals(int count = 0);

    int GetControlPointsCount() const { return mControlPoints.GetCount(); }
    /// Valid until points are added or removed; null without points.
    KOzaVector4* GetControlPoints() const { return mControlPoints.GetArray(); }
    /// The direct array of the normals. Null when layer 0 has none.
    KOzaVector4* GetNormals() const;
    int GetNormalsCount() const;
    /// Both grow to the index. Nothing happens when layer 0 has no normals.
    void SetControlPointAt(const KOzaVector4& point, const KOzaVector4& normal, int index);

    /// Gives the geometry new control points: number i is a copy of the one that was number sources[i], and
    /// has its entry in all layer elements by control point. What a source lacks is zero.
    virtual void RenumberControlPoints(const KArrayTemplate<int>& sources);

    /// Copies layers and control points.
    void Copy(const KOzaGeometryBase& source);

protected:
    KArrayTemplate<KOzaVector4> mControlPoints;
};

} // namespace ozaplugins_200602
