#pragma once

#include "kbaselib/ksets.h"
#include "ozafilesdk/geometryformats/kdxfpairs.h"
#include "ozafilesdk/geometryformats/kdxfshape.h"

namespace ozaplugins_200602 {

/// A point of the file in the axes of the SDK: (x, y, z) becomes (x, z, -y).
inline KOzaVector4 ToSdkPoint(const double (&point)[3]) {
    return KOzaVector4(point[0], point[2], 0 - point[1], 1);
}

/// A block that is shown somewhere, in the axes of the file.
struct KDxfInsert {
    KString BlockName;
    double Place[3] = {0, 0, 0};
    double Scale[3] = {1, 1, 1};
    /// About the z axis, in degrees.
    double Rotation = 0;
};

/// Reads the entities of a DXF file, one after the other, and passes over all that have no surface.
class KDxfEntities {
public:
    using KCharPtrSet = ozaplugins_200602_KBaselib::KCharPtrSet;

    enum EKind : int {
        eIncomplete, ///< The file ends before the list does.
        eEnd,
        ePolyline,
        e3DFace,
        eInsert,
    };

    /// Files of our own writer have the corners of faces in reverse order.
    KDxfEntities(KDxfPairs& pairs, bool areCornersReversed)
        : mPairs(pairs), mAreCornersReversed(areCornersReversed) {}

    /// Adds the layers of a section of tables.
    bool ReadTables();
    /// The colour of a layer: below 0 when it is off, and 0 when there is none.
    int GetLayerColor(const char* name) const { return static_cast<int>(mLayerColors.Get(name)); }

    /// Begins with another list of entities.
    void Begin() { mLayer.Empty(); }
    /// The next entity that has a surface or shows a block. The pair that ends the list comes again.
    EKind Next();

    // What that is.

    const KString& GetLayer() const { return mLayer; }
    const KDxfShape& GetShape() const { return mShape; }
    const KDxfInsert& GetInsert() const { return mInsert; }

private:
    struct Polyline;

    bool ReadLayer();
    bool ReadPolyline();
    bool ReadVertex(Polyline& polyline);
    void AddFace(const int (&numbers)[4], int color);
    void AddGrid(const Polyline& polyline);
    bool Read3DFace();
    bool ReadInsert();
    int FindColor(int color) const;

    KDxfPairs& mPairs;
    bool mAreCornersReversed;

    KCharPtrSet mLayerColors;
    /// Of the layer read last; the next one may leave them out.
    KString mLayerName;
    int mLayerColor = 0;

    KString mLayer;
    KDxfShape mShape;
    KDxfInsert mInsert;
};

} // namespace ozaplugins_200602
