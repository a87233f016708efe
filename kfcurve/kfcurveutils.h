#pragma once

#include "kbaselib/kerror.h"
#include "kfcurve/kfcurve.h"

namespace ozaplugins_200602_KFCurve {

class KFCurveNode;

/// Operations on whole curves: comparing, converting, resampling and joining them.
///
/// Interpolations and tangent modes are those of KFCurveKey. A source is only read, and is another curve than
/// the destination. Without a span of time, with a period that is not positive, or with more samples than
/// kMaxSampleCount, destinations stay as they are.
class KFCurveUtils {
public:
    /// Whether two curves have the same default value and the same keys.
    static bool CompareCurve(const KFCurve* a, const KFCurve* b);

    /// The interpolations, or tangent modes, of all keys combined. Keys of several kinds are reported as
    /// error 1, with the result true; a curve without keys as error 0, with the result false.
    static bool GetGlobalInterpolation(unsigned& interpolation, const KFCurve& curve);
    static bool GetGlobalTangeant(unsigned& tangeantMode, const KFCurve& curve);

    /// Counts the keys of each kind: constant, linear, and cubic with the tangents auto, auto with break,
    /// user, user with break, and TCB. Always true.
    static constexpr int kKeyKindCount = 7;
    static bool GetInterpolationAndTangeantCount(const KFCurve& curve, int* counts);

    /// Relabels all keys of a tree, without regard to the shape of the curves.
    static void ConvertCurveInterpolationRecursive(unsigned interpolation, unsigned tangeantMode,
                                                   KFCurveNode& node);

    /// Copies a curve with keys of one kind. Segments that such keys can't describe get one each step; with a
    /// step that is not positive, there are only the keys of the source.
    static void ConvertCurve(const KFCurve& source, KFCurve& destination, unsigned interpolation,
                             unsigned tangeantMode, KTime step);

    /// Replaces the destination's keys by samples of the source: keys of one kind, or each of the kind that
    /// the source has there, with further ones where it steps. A last key at stop itself is added when asked
    /// for.
    static void Resample(const KFCurve& source, KFCurve& destination, KTime start, KTime stop, KTime period,
                         unsigned interpolation, unsigned tangeantMode, bool lastKeyAtStop);
    static void Resample(const KFCurve& source, KFCurve& destination, KTime start, KTime stop, KTime period,
                         bool lastKeyAtStop);

    /// Replaces the keys between two times by samples, which begin at GetFirstFrame with onFrame. An open end
    /// is that of the keys.
    static void Resample(KFCurve& curve, KTime period, KTime start, KTime stop, bool onFrame);

    /// The first multiple of the period from a time on; in the first period, before 0 and right beside a
    /// multiple, the time itself.
    static KTime GetFirstFrame(KTime time, KTime period);

    /// Makes the result base, with the keys of insert in place of those that base has in their span. Outside
    /// of that span, the curve keeps its shape as far as automatic tangents allow.
    static void Merge(const KFCurve& base, const KFCurve& insert, KFCurve& result);

    /// What to add to a time to bring it to the first or the last key; 0 when it isn't beyond that key.
    static KTime FindTimeOffsetBefore(const KFCurve& curve, KTime time);
    static KTime FindTimeOffsetAfter(const KFCurve& curve, KTime time);

    /// The last error of any of these operations.
    static KError* GetError() { return &smError; }
    static int GetLastErrorID() { return smError.GetLastErrorID(); }
    static const char* GetLastErrorString() { return smError.GetLastErrorString(); }

private:
    static KError smError;
};

} // namespace ozaplugins_200602_KFCurve
