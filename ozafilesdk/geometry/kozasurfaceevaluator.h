#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

class KOzaWeightedMapping;

/// Tessellates a surface over a grid of control points into a grid of points with normals, and tells which
/// control points each of them is made of.
///
/// Configure the two directions, hand over the control points, ask for the size of the result, and evaluate:
///
///     KOZASurfaceEvaluator* evaluator = OZACreateGeneralUniformSurface(uType, vType);
///     evaluator->SetSourceArray(controlPoints, uCount, vCount);
///     mesh.InitControlPoints(evaluator->GetCurvePointCountX() * evaluator->GetCurvePointCountY());
///     evaluator->SetDestinationArray(points);
///     evaluator->SetDestinationNormalArray(normals);
///     evaluator->EvaluateSurface(&mapping);
///     evaluator->Destroy();
///
/// All arrays are the caller's. Points and normals are four doubles, of which the last is neither read nor
/// written. Control point (u, v) is entry v * uCount + u, and sample (x, y) entry y * GetCurvePointCountX() +
/// x.
class KOZASurfaceEvaluator {
public:
    K_SDK_ALLOCATED

    /// A closed direction goes on from its last control point to its first. Every other mode is open.
    enum EEvaluationMode : int { kOpen = 0, kClosed = 1 };

    KOZASurfaceEvaluator() = default;
    KOZASurfaceEvaluator(const KOZASurfaceEvaluator&) = delete;
    KOZASurfaceEvaluator& operator=(const KOZASurfaceEvaluator&) = delete;
    void Destroy(int = 0) { delete this; }

    // A segment spans as many control points as the order, the next one begins after step control points
    // later, and each has after step * evaluation step samples. A step of 0 counts as 1.
    void SetEvaluationModeU(int mode) { Change(0).Mode = mode; }
    void SetEvaluationModeV(int mode) { Change(1).Mode = mode; }
    int GetEvaluationModeU() const { return mDirections[0].Mode; }
    int GetEvaluationModeV() const { return mDirections[1].Mode; }
    void SetOrderU(unsigned order) { Change(0).Order = order; }
    void SetOrderV(unsigned order) { Change(1).Order = order; }
    void SetEvaluationStepU(unsigned step) { Change(0).EvaluationStep = step; }
    void SetEvaluationStepV(unsigned step) { Change(1).EvaluationStep = step; }
    void SetAfterStepU(unsigned step) { Change(0).AfterStep = step; }
    void SetAfterStepV(unsigned step) { Change(1).AfterStep = step; }

    /// How the control points of a segment are weighed at t, from 0 to 1 along it: a row of coefficients of
    /// t^3, t^2, t and 1 for each of them.
    void Set_U_Blending_Parameters(const double* matrix) { SetBlendingParameters(0, matrix); }
    void Set_V_Blending_Parameters(const double* matrix) { SetBlendingParameters(1, matrix); }

    /// A cardinal curve of that tension.
    void SetSurfaceTensionU(double tension) { SetTension(0, tension); }
    void SetSurfaceTensionV(double tension) { SetTension(1, tension); }

    /// The counts of a direction enter its samples; other points with the same counts cost nothing.
    void SetSourceArray(const double* points, unsigned uCount, unsigned vCount);
    void SetDestinationArray(double* points) { mPoints = points; }
    void SetDestinationNormalArray(double* normals) { mNormals = normals; }

    /// The samples along U and V. 0 for a direction that cannot be sampled: it has too few control points,
    /// say, or would give more than a million samples.
    int GetCurvePointCountX() { return GetSamples(0).GetCount(); }
    int GetCurvePointCountY() { return GetSamples(1).GetCount(); }

    /// Whether the first or last control points along U or V fall together, so that the surface has a tip
    /// there.
    bool GetBottomCapU() const { return IsCollapsed(0, 0) || IsCollapsed(0, 1); }
    bool GetTopCapU() const { return IsCollapsed(0, -1) || IsCollapsed(0, -2); }
    bool GetBottomCapV() const { return IsCollapsed(1, 0) || IsCollapsed(1, 1); }
    bool GetTopCapV() const { return IsCollapsed(1, -1) || IsCollapsed(1, -2); }

    /// Writes points and normals, whose length means nothing. A mapping, which may be null, gets a relation
    /// from each control point to each sample that it has a part in. False when a direction cannot be sampled
    /// or an array is missing.
    bool EvaluateSurface(KOzaWeightedMapping* mapping);

protected:
    static constexpr int kMaxSampleCount = 1'000'000;

    /// A place along one direction: four control points from the first one on, and their parts in the point
    /// and in its derivative.
    struct Sample {
        unsigned FirstPoint;
        double Basis[4];
        double Derivative[4];
    };

    struct Direction {
        int Mode = kOpen;
        unsigned Order = 4;
        unsigned EvaluationStep = 4;
        unsigned AfterStep = 1;
        unsigned PointCount = 0;
        double Matrix[4][4] = {};

        bool AreSamplesValid = false;
        KArrayTemplate<Sample> Samples;
    };

    virtual ~KOZASurfaceEvaluator() = default;

    /// Fills the empty list of a direction's samples, or leaves it empty.
    virtual void MakeSamples(int direction, KArrayTemplate<Sample>& samples) const;

    /// The weights of the control points, null when all weigh the same.
    virtual const double* GetWeights() const { return nullptr; }

    /// The direction, whose samples have to be made anew.
    Direction& Change(int direction) {
        mDirections[direction].AreSamplesValid = false;
        return mDirections[direction];
    }
    const Direction& GetDirection(int direction) const { return mDirections[direction]; }

private:
    /// A weighted point, or a derivative of one, along with its weight.
    struct Weighted {
        double X = 0, Y = 0, Z = 0, W = 0;
        void Add(double part, const Weighted& other);
    };
    struct Vector {
        double X, Y, Z;
    };

    /// The control points of one row of samples, already weighed along V.
    struct Column {
        Weighted Point;
        Weighted Derivative;
    };

    /// A point of the surface and its two tangents.
    struct Place {
        Vector Point;
        Vector U;
        Vector V;
    };

    void SetBlendingParameters(int direction, const double* matrix);
    void SetTension(int direction, double tension);
    const KArrayTemplate<Sample>& GetSamples(int direction);
    bool IsCollapsed(int direction, int line) const;
    double GetWeight(unsigned point) const;
    void MakeColumns(const Sample& sample, Column* columns) const;
    Place Evaluate(const Sample& sample, const Column* columns) const;
    Place EvaluateAt(int x, int y, Column* columns) const;
    void CorrectCapNormals(Column* columns);
    void AddBlendingFactors(KOzaWeightedMapping& mapping) const;
    static void WriteNormal(const Vector& u, const Vector& v, double* normal);

    Direction mDirections[2];
    const double* mSource = nullptr;
    double* mPoints = nullptr;
    double* mNormals = nullptr;
};

KOZASurfaceEvaluator* KOZASurfaceEvaluatorCreate();

/// The curves of a direction, by the number of KOzaPatch::EPatchType, with four evaluation steps. Other
/// numbers change nothing.
void SetSurfaceCurveTypeU(KOZASurfaceEvaluator* evaluator, int type);
void SetSurfaceCurveTypeV(KOZASurfaceEvaluator* evaluator, int type);

/// An evaluator for patches of these two types.
KOZASurfaceEvaluator* OZACreateGeneralUniformSurface(int uType, int vType);

} // namespace ozaplugins_200602
