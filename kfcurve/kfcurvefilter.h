#pragma once

#include "kbaselib/kerror.h"
#include "kfcurve/kfcurve.h"
#include "kobject/kobject.h"

namespace ozaplugins_200602_KFCurve {

class KFCurveNode;

/// Rewrites the keys of curves between two times.
///
/// Whoever needs a filter makes it, sets it up, applies it any number of times, and destroys it. A curve that
/// can't be filtered stays as it was; the reason is then in the filter's error, which a later success does
/// not clear.
class KFCurveFilter : public KObject {
    K_DECLARE_CLASS(KFCurveFilter, KObject)
public:
    const char* GetName() const { return mName; }

    /// The whole time line at first.
    KTime GetStartTime() const { return mStartTime; }
    void SetStartTime(const KTime& time) { mStartTime = time; }
    KTime GetStopTime() const { return mStopTime; }
    void SetStopTime(const KTime& time) { mStopTime = time; }

    /// Puts the time span and the options of the filter back to what they were at first.
    virtual void Reset();

    /// Whether the filter would change anything. Those that can't tell before answer true.
    virtual bool NeedApply(KFCurveNode&, bool /*recursive*/) { return true; }
    virtual bool NeedApply(KFCurve**, int /*count*/) { return true; }
    virtual bool NeedApply(KFCurve&) { return true; }

    /// Most filters work on each curve on its own: then the first form takes the curve of the node and, when
    /// asked to, those of all nodes below it, and the first two answer true whatever becomes of the single
    /// curves.
    virtual bool Apply(KFCurveNode& node, bool recursive);
    virtual bool Apply(KFCurve** curves, int count);
    virtual bool Apply(KFCurve& curve) = 0;

    /// The keys at or before the two ends of the time span, or the curve's first key; -1 without keys.
    int GetStartKey(const KFCurve& curve) const;
    int GetStopKey(const KFCurve& curve) const;

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    /// The errors that most filters have. Those with further ones bring a table of messages that begins with
    /// these two.
    enum { eNoKey = 0, eLeftUnchanged = 1 };

    /// Neither the name nor the table is copied.
    explicit KFCurveFilter(const char* name);
    KFCurveFilter(const char* name, const char* const* errorTable, int errorCount);

    /// Reports an error, with the table's message when there is no better one. Always false.
    bool Fail(int errorId, const char* message = nullptr);

    /// Whether an edit of that many keys can be carried through; reports the error when not.
    bool HasMemoryFor(std::int64_t keyCount) {
        return HasMemoryToEdit(keyCount) || Fail(eLeftUnchanged, "No memory left.");
    }

    /// Tells how far a long operation has come. Does nothing here.
    virtual void UpdateProgressInformation(KTime /*from*/, KTime /*to*/) {}

private:
    const char* mName;
    KTime mStartTime = kMinusInfinity;
    KTime mStopTime = kPlusInfinity;
    KError mError;
};

} // namespace ozaplugins_200602_KFCurve
