/*
 * Reads nurbs, patches and the shapes of a geometry from the block that is open. For a surface the
 * order matters: the dimensions are checked against the stored numbers, InitControlPoints makes
 * room, and only then are points, multiplicities and knots read into it, with ReadKOzaGeometry for
 * the common part at the end. Damaged data doesn't stop the reading; SurfaceErrors leaves a reason
 * in the file's error state. Shapes are stored as offsets from the geometry's points, so these
 * have to be there before ReadKOzaGeometryShapes runs.
 */
#include "kbaselib/kalloc.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/oza/kozageometryblocks.h"
#include "ozafilesdk/oza/kozasurfacefields.h"

#include <algorithm>
#include <cstdint>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Case doesn't matter. An unknown or empty text gives the value of otherwise, by which a caller
// can tell it or choose a default.
template <std::size_t count>
int FindText(const KOzaTextRow (&rows)[count], const KString& text, int otherwise) {
    for (const KOzaTextRow& row : rows)
        if (text.CompareNoCase(row.Text) == 0)
            return row.Value;
    return otherwise;
}

/// Two numbers of a field; false, and the numbers as they were, without it.
bool ReadPair(KOza& file, const char* name, int& u, int& v) {
    const KOza::ReadField field{file, name};
    if (field) {
        u = file.FieldReadI();
        v = file.FieldReadI();
    }
    return static_cast<bool>(field);
}

void ReadSteps(KOza& file, KOzaSurface& surface) {
    if (const KOza::ReadField display{file, "SurfaceDisplay"}) {
        surface.SetSurfaceMode(static_cast<KOzaGeometry::ESurfaceMode>(file.FieldReadI()));
        // Read before the call, because C++ doesn't fix the order in which arguments are
        // evaluated, and u and v could be swapped.
        const int u = file.FieldReadI();
        surface.SetStep(u, file.FieldReadI());
    }
    int u = 0;
    int v = 0;
    // Comes second and so wins: with steps 4 and 4 in "SurfaceDisplay" and 2 and 3 in "Step", the
    // surface gets 2 and 3.
    if (ReadPair(file, "Step", u, v))
        surface.SetStep(u, v);
}

/// The counts of points along both directions. The file has a number for each point: more points than numbers
/// are a damaged file, not a large surface.
bool ReadDimensions(KOza& file, int& u, int& v) {
    if (!ReadPair(file, "Dimensions", u, v))
        return false;
    const KOza::ReadField points{file, "Points", 0};
    const std::int64_t valueCount = points ? file.FieldReadGetCount() : 0;
    // With 64 numbers, 4 by 4 passes, as 16 is not above 64. Each count is also checked alone, or
    // 1000000 by 0 would pass with a product of 0. The product is taken in 64 bits, so it can't
    // overflow. When this fails, u and v keep what the file said, and the callers use that to tell
    // a damaged surface from an empty one.
    return u >= 0 && v >= 0 && u <= valueCount && v <= valueCount && std::int64_t(u) * v <= valueCount;
}

/// Reads exactly count values; a field with another number of them is not read.
template <typename T, typename Read>
bool ReadVector(KOza& file, const char* name, T* values, int count, Read read) {
    const KOza::ReadField field{file, name, 0};
    // Nothing to read is a success when nothing was expected: a count of 0 needs no field.
    if (!field || !values || file.FieldReadGetCount() != count)
        return count == 0;
    (file.*read)(values, count);
    return true;
}

/// A surface can contradict itself. Reading goes on with what is usable, and the file keeps the first reason,
/// which may be that of the others.
struct SurfaceErrors {
    KOza& File;
    const char* NodeName;

    void Report(kOzaError error, const char* text) const {
        if (File.GetLastErrorID() == kOzaErrorNone)
            File.GetError().SetLastError(error, KString(NodeName) + ": " + text);
    }
    void ReportPoints() const {
        Report(kOzaErrorCount, "Control point definition error (wrong number of data).");
    }
};

int ReadNurbForm(KOza& file, const SurfaceErrors& errors) {
    const int form = FindText(kNurbFormRows, KString(file.FieldReadC()), -1);
    if (form < 0)
        errors.Report(kOzaErrorInvalidData, "Type of nurb unknown (invalid data).");
    // An unknown form is -1 here and becomes ePeriodic. This relies on ePeriodic being the lowest
    // of the forms.
    return std::max<int>(form, KOzaNurb::ePeriodic);
}

/// The oldest files call periodic surfaces closed, too. These have more knots.
KOzaNurb::ENurbType GetNurbType(KOza& file, int form, int version, int count, int order,
                                const char* knotVector) {
    // A missing version is 0 and counts as old. With 8 points and order 4, a surface called closed
    // stays so with 8 + 4 + 1 = 13 knots and is periodic with another number or none. The sum is
    // taken in 64 bits because the count comes from the file.
    if (form == KOzaNurb::eClosed && version <= 100) {
        const KOza::ReadField knots{file, knotVector, 0};
        if (!knots || file.FieldReadGetCount() != std::int64_t(count) + order + 1)
            return KOzaNurb::ePeriodic;
    }
    return static_cast<KOzaNurb::ENurbType>(form);
}

void ReadNurbPoints(KOza& file, KOzaNurb& nurb, const SurfaceErrors& errors) {
    const int pointCount = nurb.GetControlPointsCount();
    const KOza::ReadField points{file, "Points", 0};
    // Four numbers belong to a point, the last being its weight: 16 points need 64. With another
    // number none is read.
    if (!points || file.FieldReadGetCount() != 4 * pointCount)
        return errors.ReportPoints();
    for (int i = 0; i < pointCount; ++i) {
        double values[4];
        file.FieldReadDn(values, 4);
        nurb.GetControlPoints()[i].Set(values[0], values[1], values[2], values[3]);
        // Written as a negation so that a weight that is not a number is reported too. The point
        // keeps the weight it was given.
        if (!(values[3] > kLeastNurbWeight))
            errors.Report(kOzaErrorInvalidData,
                          "Weight of control point must be greater than 0 (invalid data).");
    }
}

void ReadNurbVectors(KOza& file, KOzaNurb& nurb, const SurfaceErrors& errors) {
    using ReadIntegers = void (KOza::*)(int*, unsigned);
    using ReadDoubles = void (KOza::*)(double*, unsigned);
    // The lengths come from the nurb, so InitControlPoints has to come first. Each vector is
    // checked by itself, and a wrong one doesn't keep the next from being read. The casts choose
    // among the overloads of the read methods.
    if (!ReadVector(file, "MultiplicityU", nurb.GetUMultiplicityVector(), nurb.GetUCount(),
                    static_cast<ReadIntegers>(&KOza::FieldReadIn)))
        errors.Report(kOzaErrorCount, "Multiplicity U definition error (wrong number of data).");
    if (!ReadVector(file, "MultiplicityV", nurb.GetVMultiplicityVector(), nurb.GetVCount(),
                    static_cast<ReadIntegers>(&KOza::FieldReadIn)))
        errors.Report(kOzaErrorCount, "Multiplicity V definition error (wrong number of data).");
    if (!ReadVector(file, "KnotVectorU", nurb.GetUKnotVector(), nurb.GetUKnotCount(),
                    static_cast<ReadDoubles>(&KOza::FieldReadDn)))
        errors.Report(kOzaErrorCount, "U knot vector definition error (wrong number of data).");
    if (!ReadVector(file, "KnotVectorV", nurb.GetVKnotVector(), nurb.GetVKnotCount(),
                    static_cast<ReadDoubles>(&KOza::FieldReadDn)))
        errors.Report(kOzaErrorCount, "V knot vector definition error (wrong number of data).");
}

/// Adds triples of offsets to the vectors that the indices name. What has no vector is skipped.
void ReadOffsets(KOza& file, const char* name, const KArrayTemplate<int>& indices, KOzaVector4* vectors,
                 int count) {
    const KOza::ReadField field{file, name};
    for (int i = 0; field && i < indices.GetCount() && file.FieldReadGetRemain() >= 3; ++i) {
        double values[3];
        // Read before the index is checked, so that a skipped triple is used up and the next one
        // still meets its own index. For indices 2 and 9 and five vectors, the first triple goes
        // to vector 2 and the second is dropped.
        file.FieldReadDn(values, 3);
        if (indices[i] < 0 || indices[i] >= count)
            continue;
        for (int axis = 0; axis < 3; ++axis)
            vectors[indices[i]][axis] += values[axis];
    }
}

// The file lists only the points that a shape moves. The shape starts as a copy of the geometry's
// points and the offsets are added: (1, 0, 0) with an offset of (0, 2, 0) becomes (1, 2, 0).
void ReadKOzaShape(KOza& file, KOzaShape& shape, const KOzaGeometry& geometry) {
    const KOza::ReadBlock block{file};
    if (!block)
        return;
    KArrayTemplate<int> indices;
    if (const KOza::ReadField field{file, "Indexes"}) {
        indices.SetCount(file.FieldReadGetCount());
        file.FieldReadIn(indices.GetArray(), indices.GetCount());
    }
    // Without memory for them, the shape has no points.
    shape.InitControlPoints(geometry.GetControlPointsCount());
    // Taken from the shape, not the geometry, so that nothing is copied or moved when the shape
    // got no points.
    const int pointCount = shape.GetControlPointsCount();
    std::copy_n(geometry.GetControlPoints(), pointCount, shape.GetControlPoints());
    ReadOffsets(file, "Vertices", indices, shape.GetControlPoints(), pointCount);

    // A shape has normals where its mesh has.
    const auto* source = geometry.FindElement<KOzaLayerElementNormal>(0);
    if (geometry.GetAttributeType() != KOzaNodeAttribute::eMesh || !source)
        return;
    KOzaLayerElementNormal& normals = shape.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementNormal>();
    normals = *source;
    // The indices name control points. They fit the normals only where entry i belongs to point i;
    // in other layouts the shape keeps the copied normals of its mesh.
    if (normals.mMappingMode == KOzaLayerElement::eByControlPoint &&
        normals.mReferenceMode == KOzaLayerElement::eDirect)
        ReadOffsets(file, "Normals", indices, normals.mDirectArray.GetArray(),
                    normals.mDirectArray.GetCount());
}

} // namespace

void ReadKOzaNurb(KOzaReadContext& context, KOzaNurb& nurb, const char* nodeName) {
    KOza& file = context.File;
    const SurfaceErrors errors{file, nodeName};
    const int version = file.FieldReadI("NurbVersion", 0);
    int uOrder = 0;
    int vOrder = 0;
    // Both orders have to lie between 0 and 255, or neither is set.
    if (ReadPair(file, "NurbOrder", uOrder, vOrder) && uOrder >= 0 && uOrder <= 255 && vOrder >= 0 &&
        vOrder <= 255)
        nurb.SetOrder(uOrder, vOrder);
    int uForm = KOzaNurb::ePeriodic;
    int vForm = KOzaNurb::ePeriodic;
    if (const KOza::ReadField form{file, "Form"}) {
        uForm = ReadNurbForm(file, errors);
        vForm = ReadNurbForm(file, errors);
    }
    ReadSteps(file, nurb);
    int uCount = 0;
    int vCount = 0;
    // Dimensions that don't hold up make no room. Their counts still lead into the branch below,
    // where the missing points are reported.
    if (ReadDimensions(file, uCount, vCount))
        nurb.InitControlPoints(uCount, GetNurbType(file, uForm, version, uCount, uOrder, "KnotVectorU"),
                               vCount, GetNurbType(file, vForm, version, vCount, vOrder, "KnotVectorV"));
    // Nothing of a surface without points is stored.
    if ((uCount != 0 && vCount != 0) || file.FieldGetInstanceCount("Points") > 0) {
        ReadNurbPoints(file, nurb, errors);
        ReadNurbVectors(file, nurb, errors);
    }
    ReadKOzaGeometry(context, nurb);
}

void ReadKOzaPatch(KOzaReadContext& context, KOzaPatch& patch, const char* nodeName) {
    KOza& file = context.File;
    int uType = KOzaPatch::eLinear;
    int vType = KOzaPatch::eLinear;
    // Without the field both directions are linear. An unknown word is linear too and, unlike an
    // unknown nurb form, isn't reported.
    if (const KOza::ReadField types{file, "PatchType"}) {
        uType = FindText(kPatchTypeRows, file.FieldReadC(), KOzaPatch::eLinear);
        vType = FindText(kPatchTypeRows, file.FieldReadC(), KOzaPatch::eLinear);
    }
    int uCount = 0;
    int vCount = 0;
    if (ReadDimensions(file, uCount, vCount))
        patch.InitControlPoints(uCount, static_cast<KOzaPatch::EPatchType>(uType), vCount,
                                static_cast<KOzaPatch::EPatchType>(vType));
    ReadSteps(file, patch);
    // The pair is used for three fields in turn. Each setter runs only when its own field was
    // there, so values left from the field before are never applied.
    int first = 0;
    int second = 0;
    if (ReadPair(file, "Closed", first, second))
        patch.SetClosed(first != 0, second != 0);
    if (ReadPair(file, "UCapped", first, second))
        patch.SetUCapped(first != 0, second != 0);
    if (ReadPair(file, "VCapped", first, second))
        patch.SetVCapped(first != 0, second != 0);
    if (const KOza::ReadField points{file, "Points", 0}) {
        if (file.FieldReadGetCount() != 3 * patch.GetControlPointsCount())
            SurfaceErrors{file, nodeName}.ReportPoints();
        for (int i = 0; i < patch.GetControlPointsCount(); ++i) {
            double values[3];
            file.FieldReadDn(values, 3);
            // A patch stores three numbers for a point and no weight, so it gets 1.0; 16 points
            // take 48 numbers.
            patch.GetControlPoints()[i].Set(values[0], values[1], values[2], 1.0);
        }
    } else if (uCount != 0 && vCount != 0) {
        // Missing points are an error only when the dimensions promise some; an empty patch has
        // none.
        SurfaceErrors{file, nodeName}.ReportPoints();
    }
    ReadKOzaGeometry(context, patch);
}

void ReadKOzaGeometryShapes(KOzaReadContext& context, KOzaGeometry& geometry) {
    if (!context.Options.GetOption(KStreamOptionsOza::kShapes))
        return;
    KOza& file = context.File;
    while (const KOza::ReadField field{file, "Shape"}) {
        KOzaShape* shape = context.Manager.CreateKOzaShape();
        const KString name = file.FieldReadC();
        // The channel name is optional and stands behind the shape's name, so the order of these
        // reads matters.
        const KString channelName = file.FieldReadGetRemain() > 0 ? file.FieldReadC() : "";
        ReadKOzaShape(file, *shape, geometry);
        // A shape that the geometry didn't take still belongs to this method and is destroyed
        // here.
        if (geometry.AddShape(shape, name, channelName) < 0)
            context.Manager.DestroyKOzaShape(shape);
        // Each shape has all points of the geometry, however few the file tells. The driver reports it.
        if (OzaSdkIsMemoryLow())
            return;
    }
}

} // namespace ozaplugins_200602
