#include "kfcurve/kfcurvefiltermatrixconverter.h"

#include "kfcurve/kfcurvedeviation.h"
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurveextrapolatedkeys.h"
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "kfcurve/kfcurvefilterresample.h"
#include "kfcurve/kfcurvefilterunroll.h"
#include "kfcurve/kfcurvenode.h"
#include "kfcurve/kfcurvesteps.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>
#include <span>

namespace ozaplugins_200602_KFCurve {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KFCurveFilterMatrixConverter, KFCurveFilter)

namespace {

// Besides the errors of all filters.
enum { eInvalidApply = 2, eMissingCurve = 3 };

const char* const kErrors[] = {
    "No key",
    "Left unchanged",
    "Invalid Apply method.  Use KFCurveFilterMatrixConverter::Apply(KFCurveNode&, bool)",
    ("Missing at least a transform KFCurve.  pCurveNode must possess T(x, y, z), R(x, y, z), S(x, y, z) "
     "KFCurves"),
};

const char* const kUnchanged = "MatrixConverter, No key were changed by filter.";

bool AreNear(const KgeAMatrix& a, const KgeAMatrix& b) {
    return std::equal(a.m, a.m + 4, b.m, [](const KmRow& x, const KmRow& y) { return KVNIsNear(x, y, 3); });
}

void CopyAffinePart(KgeAMatrix& to, const KgeAMatrix& from) {
    for (int i = 0; i < 4; ++i)
        std::copy_n(from.m[i], 3, to.m[i]);
}

/// The latest multiple of the period that is not after the time.
KTime GetMultipleBefore(KTime time, KTime period) {
    const std::int64_t rest = time.GetTicks() % period.GetTicks();
    return AddSaturated(KTime(time.GetTicks() - rest), KTime(rest < 0 ? -period.GetTicks() : 0));
}

/// Whether a curve that keeps its slope before its first or behind its last key leads anywhere there.
bool HasSlopeBeyond(const KFCurve& curve, int endKey) {
    if (curve.KeyGetCount() < 2)
        return false;
    const KTime distance(endKey == 0 ? -KTime::kTicksPerSecond : KTime::kTicksPerSecond);
    return curve.Evaluate(AddSaturated(curve.KeyGetTime(endKey), distance)) != curve.KeyGetValue(endKey);
}

/// The span in which nodes and their layers change.
class ChangingSpan {
public:
    /// What goes on beyond its keys counts as far as it is played. When nobody knows, it counts for as long
    /// as it is repeated a number of times.
    explicit ChangingSpan(const KTimeSpan& played) : mPlayed(played) {}

    /// While a time warp stands still, so does what it warps.
    void Add(const KFCurveNode& node, bool isHeld = false) {
        for (const KFCurveNode* layer = &node; layer; layer = layer->LayerGet()) {
            if (const KFCurveNode* warp = layer->TimeWarpGet()) {
                Add(*warp);
                isHeld = !warp->FCurveGet() || !GoesOnBeyondKeys(*warp->FCurveGet());
            }
            if (const KFCurve* curve = layer->FCurveGet(); curve && !isHeld && curve->KeyGetCount() > 0)
                Add(*curve);
            for (int i = 0; i < layer->GetCount(); ++i)
                Add(*layer->Get(i), isHeld);
        }
    }

    KTime Start = kPlusInfinity;
    KTime Stop = kMinusInfinity;

private:
    void Add(const KFCurve& curve) {
        const KTime first = curve.KeyGetTime(0), last = curve.KeyGetTime(curve.KeyGetCount() - 1);
        Start = std::min(Start, first);
        Stop = std::max(Stop, last);

        if (curve.GetPreExtrapolation() != kExtrapolationKeepSlope || HasSlopeBeyond(curve, 0))
            Start = std::min(Start, GetEnd(first, first - last, curve.GetPreExtrapolation(),
                                           curve.GetPreExtrapolationCount(), mPlayed.GetStart()));
        if (curve.GetPostExtrapolation() != kExtrapolationKeepSlope ||
            HasSlopeBeyond(curve, curve.KeyGetCount() - 1))
            Stop = std::max(Stop, GetEnd(last, last - first, curve.GetPostExtrapolation(),
                                         curve.GetPostExtrapolationCount(), mPlayed.GetStop()));
    }

    /// Where a curve ends that goes on from its first or last key, by the length of its keys each time.
    KTime GetEnd(KTime key, KTime length, unsigned extrapolation, unsigned count, KTime played) const {
        if (!GoesOn(extrapolation, count) || length == KTime(0))
            return key;
        std::int64_t ticks;
        const bool isEndless = count == kExtrapolationEndless ||
                               __builtin_mul_overflow(length.GetTicks(), std::int64_t(count), &ticks);
        const bool isBefore = length < KTime(0);
        if (mPlayed == KTimeSpan())
            played = isEndless ? key : isBefore ? kMinusInfinity : kPlusInfinity;
        const KTime end = isEndless ? played : AddSaturated(key, KTime(ticks));
        return isBefore ? std::min(key, std::max(played, end)) : std::max(key, std::min(played, end));
    }

    KTimeSpan mPlayed;
};

bool HasTimeWarps(const KFCurveNode& node) {
    for (const KFCurveNode* layer = &node; layer; layer = layer->LayerGet()) {
        if (layer->TimeWarpGet())
            return true;
        for (int i = 0; i < layer->GetCount(); ++i)
            if (HasTimeWarps(*layer->Get(i)))
                return true;
    }
    return false;
}

/// Finds out how a sample of a curve is to be keyed. A curve without keys has no say.
void FillInterpAndTangeant(KTime time, const KFCurve& curve, int& keyHint, unsigned& interpolation,
                           unsigned& mode) {
    const int key = static_cast<int>(curve.KeyFind(time, &keyHint));
    if (key < 0)
        return;
    interpolation = curve.KeyGetInterpolation(key);
    mode = curve.KeyGetTangeantMode(key);

    // A sample holds its own value, whichever the curve holds. The slopes of user tangents belong to their
    // own keys: a sample goes smoothly through its value.
    if (interpolation == kCurveConstant)
        mode = kConstantStandard;
    else if (mode != kTangeantAutoBreak && mode != kTangeantTCB)
        mode = kTangeantAuto;
}

} // namespace

// The sets of matrices.

void KFCurveFilterMatrixConverter::Cell::Reset() {
    std::fill_n(Matrices, kMatrixCount, smId);
    std::fill_n(IsIdentity, kMatrixCount, true);
}

void KFCurveFilterMatrixConverter::Cell::InverseMatrices() {
    for (int i = 0; i < kMatrixCount; ++i)
        if (!IsIdentity[i])
            KmAi(Matrices[i], Matrices[i]);
}

void KFCurveFilterMatrixConverter::Cell::Set(EMatrixID id, const KgeAMatrix& matrix) {
    CopyAffinePart(Matrices[id], matrix);
    IsIdentity[id] = AreNear(Matrices[id], smId);
}

void KFCurveFilterMatrixConverter::Cell::Get(EMatrixID id, KgeAMatrix& matrix) const {
    CopyAffinePart(matrix, Matrices[id]);
}

void KFCurveFilterMatrixConverter::Cell::MultiplyTo(KgeAMatrix& product,
                                                    std::initializer_list<EMatrixID> ids) const {
    for (const EMatrixID id : ids)
        if (!IsIdentity[id])
            KmAA(product, product, Matrices[id]);
}

bool KFCurveFilterMatrixConverter::Cell::MovesWithRotationOrScaling() const {
    return !IsIdentity[eScalingOffset] || !IsIdentity[eRotationPivot] || !IsIdentity[eScalingPivot];
}

// The curves that are converted.

/// The nine curves of a node, and those that will replace them.
class KFCurveFilterMatrixConverter::Animation {
public:
    /// False when one of the curves is missing.
    bool Find(const KFCurveNode& node);

    /// From plus to minus infinity without keys.
    KTimeSpan GetSpan(const KTimeSpan& played) const;

    bool HasLayersOrTimeWarps() const;
    /// One of the curves to be replaced when all of them that move repeat the same time in the same way: then
    /// the whole transform does. Else null.
    const KFCurve* FindCycle(bool withTranslation) const;
    /// Has the new curves go on beyond their keys as the cycle does. Without one, those that keep their slope
    /// without end still do, and the others stand still.
    void GoOnAs(const KFCurve* cycle);

    Transform GetDefaults() const;
    void SetDefaults(const Transform& values);
    Transform Evaluate(KTime time);

    void Reserve(int keyCount);
    /// Adds a key to each new curve, of the kind that the old curve has at that time. Over a long step, a
    /// slope would lead far away.
    void AddKeys(KTime time, const Transform& values, bool isStepLong);

    /// Adds the times at which the old curves step to those of the samples.
    void SampleSteps(KSdkVector<KTime>& times, KTime period);
    /// Has the new curves jump where steps of the old ones may move them, and nowhere else.
    void JumpAtSteps(KTime period, bool keepsRotationAndScaling, bool hasPivots);

    /// Gives the curves their new keys, which also take the place of all layers and time warps: these were
    /// sampled together.
    void Replace(bool withTranslation, int rotationOrder);

private:
    static constexpr int kAxes = 3;

    struct Member {
        KFCurveNode* Node;
        KFCurve* Source;
        std::unique_ptr<KFCurve> Result;
        /// Those of the source and its layers, with keys for what they repeat.
        KSdkVector<const KFCurve*> Curves;
        /// The source in the same way, also under a time warp: samples are keyed as it is.
        const KFCurve* Keys;
        int KeyHint = 0;
    };

    /// One of the nine numbers, in the order of the curves.
    template <typename Values> static auto& GetValue(Values& values, int index) {
        const decltype(&values.T.x) parts[] = {&values.T.x, &values.R.x, &values.S.x};
        return parts[index / kAxes][index % kAxes];
    }

    KFCurveNode* mParts[3];
    int mKeyHints[3] = {};
    Member mMembers[3 * kAxes];
    KSdkVector<std::unique_ptr<KFCurve>> mRepeated;
};

bool KFCurveFilterMatrixConverter::Animation::Find(const KFCurveNode& node) {
    if (!HasMemoryToEdit(0))
        return false;
    Member* member = mMembers;
    for (int i = 0; i < 3; ++i) {
        constexpr const char* partNames[] = {"T", "R", "S"};
        mParts[i] = node.FindRecursive(partNames[i]);
        if (!mParts[i] || mParts[i]->GetValueCount() > KFCurveNode::kMaxLayeredValues)
            return false;
        for (const char* name : {"X", "Y", "Z"}) {
            member->Node = mParts[i]->FindRecursive(name);
            member->Source = member->Node ? member->Node->FCurveGet() : nullptr;
            member->Keys = member->Source;
            if (!member->Source)
                return false;
            member->Result.reset(KFCurveCreate());
            member->Result->CopyFrom(*member->Source, false);
            ++member;
        }
    }
    return true;
}

KTimeSpan KFCurveFilterMatrixConverter::Animation::GetSpan(const KTimeSpan& played) const {
    ChangingSpan span(played);
    for (const KFCurveNode* part : mParts)
        span.Add(*part);
    return {span.Start, span.Stop};
}

bool KFCurveFilterMatrixConverter::Animation::HasLayersOrTimeWarps() const {
    const auto isComposed = [](const KFCurveNode* node) { return node->LayerGet() || node->TimeWarpGet(); };
    return std::ranges::any_of(mParts, isComposed) ||
           std::ranges::any_of(mMembers, isComposed, &Member::Node);
}

const KFCurve* KFCurveFilterMatrixConverter::Animation::FindCycle(bool withTranslation) const {
    const KFCurve* cycle = nullptr;
    for (int i = withTranslation ? 0 : kAxes; i < 3 * kAxes; ++i) {
        const KFCurve& curve = *mMembers[i].Source;
        if (IsFlat(curve))
            continue;
        if (!GoesOnBeyondKeys(curve) || !HaveSameCycle(curve, cycle ? *cycle : curve))
            return nullptr;
        cycle = &curve;
    }
    return HasLayersOrTimeWarps() ? nullptr : cycle;
}

void KFCurveFilterMatrixConverter::Animation::GoOnAs(const KFCurve* cycle) {
    const bool isComposed = HasLayersOrTimeWarps();
    const KFCurve still;
    for (const Member& member : mMembers) {
        KFCurve& curve = *member.Result;
        const auto keepsSlope = [&](unsigned extrapolation, unsigned count, int endKey) {
            return extrapolation == kExtrapolationKeepSlope && count == kExtrapolationEndless &&
                   !isComposed && HasSlopeBeyond(*member.Source, endKey);
        };
        const KFCurve& model = cycle && !IsFlat(curve) ? *cycle : still;
        if (!keepsSlope(curve.GetPreExtrapolation(), curve.GetPreExtrapolationCount(), 0)) {
            curve.SetPreExtrapolation(model.GetPreExtrapolation());
            curve.SetPreExtrapolationCount(model.GetPreExtrapolationCount());
        }
        if (!keepsSlope(curve.GetPostExtrapolation(), curve.GetPostExtrapolationCount(),
                        member.Source->KeyGetCount() - 1)) {
            curve.SetPostExtrapolation(model.GetPostExtrapolation());
            curve.SetPostExtrapolationCount(model.GetPostExtrapolationCount());
        }
    }
}

KFCurveFilterMatrixConverter::Transform KFCurveFilterMatrixConverter::Animation::GetDefaults() const {
    Transform values;
    for (int i = 0; i < 3 * kAxes; ++i)
        GetValue(values, i) = mMembers[i].Source->GetValue();
    return values;
}

void KFCurveFilterMatrixConverter::Animation::SetDefaults(const Transform& values) {
    for (int i = 0; i < 3 * kAxes; ++i)
        mMembers[i].Result->SetValue(static_cast<float>(GetValue(values, i)));
}

KFCurveFilterMatrixConverter::Transform KFCurveFilterMatrixConverter::Animation::Evaluate(KTime time) {
    Transform values;
    for (int i = 0; i < 3; ++i) {
        double part[KFCurveNode::kMaxLayeredValues] = {};
        mParts[i]->GeneralEvaluate(part, time, &mKeyHints[i], true);
        std::copy_n(part, kAxes, &GetValue(values, i * kAxes));
    }
    return values;
}

void KFCurveFilterMatrixConverter::Animation::Reserve(int keyCount) {
    for (Member& member : mMembers)
        member.Result->ResizeKeyBuffer(keyCount);
}

void KFCurveFilterMatrixConverter::Animation::AddKeys(KTime time, const Transform& values, bool isStepLong) {
    for (int i = 0; i < 3 * kAxes; ++i) {
        Member& member = mMembers[i];
        unsigned interpolation = kCurveCubic, mode = kTangeantAuto;
        const KTime sourceTime =
            member.Node->GetWarpedTime(mParts[i / kAxes]->GetWarpedTime(time, false), false);
        FillInterpAndTangeant(sourceTime, *member.Keys, member.KeyHint, interpolation, mode);
        if (isStepLong && interpolation == kCurveCubic)
            interpolation = kCurveLinear;
        member.Result->KeySet(member.Result->KeyGetCount(), time, static_cast<float>(GetValue(values, i)),
                              interpolation, mode);
    }
}

void KFCurveFilterMatrixConverter::Animation::SampleSteps(KSdkVector<KTime>& times, KTime period) {
    const KTimeSpan span(times.front(), times.back());
    KSdkVector<const KFCurve*> curves;
    for (int i = 0; i < 3 * kAxes; ++i) {
        Member& member = mMembers[i];
        member.Curves = GetCurvesInSpan(*mParts[i / kAxes], i % kAxes, span, mRepeated);
        std::ranges::copy(member.Curves, std::back_inserter(curves));
        // What a time warp plays tells no times, but still which samples are held.
        const bool isWarped = member.Curves.empty() || member.Node->TimeWarpGet();
        member.Keys = isWarped ? &GetCurveInSpan(*member.Source, span, mRepeated) : member.Curves.front();
    }
    AddStepTimes(times, curves, period);
}

void KFCurveFilterMatrixConverter::Animation::JumpAtSteps(KTime period, bool keepsRotationAndScaling,
                                                          bool hasPivots) {
    // What a time warp makes of a step, its curve doesn't tell.
    if (std::ranges::any_of(mParts, [](const KFCurveNode* part) { return HasTimeWarps(*part); }))
        return;
    for (int i = 0; i < 3 * kAxes; ++i) {
        const int part = i / kAxes;
        std::span<const Member> movers(mMembers + part * kAxes, kAxes);
        // Layers of the whole rotation turn its angles together.
        const bool isOnItsOwn = part > 0 && keepsRotationAndScaling && !(part == 1 && mParts[1]->LayerGet());
        if (part == 0 && hasPivots)
            movers = mMembers;
        else if (isOnItsOwn)
            movers = {mMembers + i, 1};
        KSdkVector<const KFCurve*> curves;
        for (const Member& member : movers)
            std::ranges::copy(member.Curves, std::back_inserter(curves));
        KeepSteps(*mMembers[i].Result, curves, period);
    }
}

void KFCurveFilterMatrixConverter::Animation::Replace(bool withTranslation, int rotationOrder) {
    for (int i = withTranslation ? 0 : kAxes; i < 3 * kAxes; ++i) {
        for (KFCurveNode* node : {mParts[i / kAxes], mMembers[i].Node}) {
            node->LayerSet(nullptr, true);
            node->TimeWarpSet(nullptr);
        }
        mMembers[i].Source->CopyFrom(*mMembers[i].Result);
    }
    mParts[1]->SetRotationOrder(rotationOrder);
}

// The filter.

KFCurveFilterMatrixConverter::KFCurveFilterMatrixConverter()
    : KFCurveFilter("FCurve Matrix Converter", kErrors, std::size(kErrors)) {
    Reset();
}

void KFCurveFilterMatrixConverter::Reset() {
    mSource.Reset();
    mDestination.Reset();
    mResamplingOnFrameRateMultiple = true;
    mApplyUnroll = true;
    mApplyConstantKeyReducer = true;
    mGenerateLastKeyExactlyAtEndTime = true;
    mResampleTranslation = true;
    mForceApply = false;
    KFCurveFilter::Reset();
}

bool KFCurveFilterMatrixConverter::MatricesEquivalence(const KgeAMatrix* a, const KgeAMatrix* b) const {
    return std::equal(a, a + kMatrixCount, b, AreNear);
}

bool KFCurveFilterMatrixConverter::Apply(KFCurve**, int) {
    return Fail(eInvalidApply, "MatrixConverter, invalid apply method.");
}

bool KFCurveFilterMatrixConverter::Apply(KFCurve&) { return Apply(nullptr, 0); }

bool KFCurveFilterMatrixConverter::Apply(KFCurveNode& node, bool) {
    const bool isNeeded = mForceApply || mSourceRotationOrder.mOrder != mDestRotationOrder.mOrder ||
                          !MatricesEquivalence(mSource.Matrices, mDestination.Matrices);
    const bool isConverted = isNeeded
                                 ? ozaplugins_200602::kWithoutMemory(false, [&] { return DoConvert(node); })
                                 : Fail(eLeftUnchanged, kUnchanged);

    if (mApplyUnroll)
        UnrollRotation(node, !isConverted);
    if (mApplyConstantKeyReducer)
        KFCurveFilterConstantKeyReducer().Apply(node, true);
    node.CandidateClear(0, true);
    return isConverted;
}

void KFCurveFilterMatrixConverter::Limit(KgeTVector&, KgeRVector&, KgeSVector&) const {}

void KFCurveFilterMatrixConverter::UnrollRotation(KFCurveNode& node, bool resamples) const {
    KFCurveNode* rotation = node.FindRecursive("R");
    if (!rotation)
        return;

    // Angles may take over a part of the turn from each other. Those that turn in the end go on as they did
    // together, and the others stand still.
    constexpr double kRounding = 1e-4;
    const auto isMoving = [rotation](int axis) {
        const KFCurve* curve = rotation->Get(axis)->FCurveGet();
        return curve && !IsFlat(*curve, kRounding);
    };
    constexpr int kAxisCount = 3;
    bool wasMoving[kAxisCount] = {};
    int model = -1;
    const int count = std::min(rotation->GetCount(), kAxisCount);
    for (int axis = 0; axis < count; ++axis) {
        wasMoving[axis] = isMoving(axis);
        if (wasMoving[axis] && GoesOnBeyondKeys(*rotation->Get(axis)->FCurveGet()))
            model = axis;
    }

    KFCurveFilterUnroll().Apply(*rotation, true);

    // Steps between the samples of a conversion would be lost.
    if (resamples) {
        KFCurveFilterResample resample;
        resample.SetPeriodTime(mResamplingPeriod);
        resample.SetKeysOnFrame(mResamplingOnFrameRateMultiple);
        resample.SetIntelligentMode(true);
        resample.Apply(*rotation, true);
    }

    if (model < 0)
        return;
    const KFCurve still;
    KFCurve turning;
    CopyExtrapolation(turning, *rotation->Get(model)->FCurveGet());
    for (int axis = 0; axis < count; ++axis) {
        KFCurve* curve = rotation->Get(axis)->FCurveGet();
        if (curve && !isMoving(axis))
            CopyExtrapolation(*curve, still);
        else if (curve && !wasMoving[axis])
            CopyExtrapolation(*curve, turning);
    }
}

bool KFCurveFilterMatrixConverter::DoConvert(KFCurveNode& node) {
    Animation animation;
    if (!animation.Find(node))
        return Fail(eMissingCurve, "MatrixConverter, Missing curve.");
    const bool hasPivots = mSource.MovesWithRotationOrScaling() || mDestination.MovesWithRotationOrScaling();
    mResampleTranslation |= hasPivots;

    // Layers without keys change values, too, but not the default ones. One key then holds the result.
    const KTimeSpan keys = animation.GetSpan({kPlusInfinity, kMinusInfinity});
    const bool hasKeys = keys.GetStart() <= keys.GetStop();
    const bool isAnimated = hasKeys || animation.HasLayersOrTimeWarps();
    const KFCurve* cycle = animation.FindCycle(mResampleTranslation);
    KSdkVector<KTime> times(isAnimated ? 1 : 0);
    if (hasKeys) {
        const KTimeSpan span = FindSpan(animation, keys, cycle);
        if (span.GetStop() < span.GetStart() || mResamplingPeriod <= KTime(0))
            return Fail(eLeftUnchanged, kUnchanged);
        times = GetSampleTimes(span, node);
        animation.SampleSteps(times, mResamplingPeriod);
    }
    constexpr int kCurveCount = 9;
    if (!HasMemoryFor(kCurveCount * std::ssize(times)))
        return false;

    Cell inverses = mDestination;
    inverses.InverseMatrices();
    const Transform defaults = isAnimated ? animation.GetDefaults() : animation.Evaluate(KTime());
    animation.SetDefaults(Convert(defaults, GetInDestOrder(defaults.R), inverses));
    if (isAnimated) {
        ConvertKeys(animation, times, inverses);
        animation.JumpAtSteps(mResamplingPeriod, KeepsRotationAndScaling(), hasPivots);
        animation.GoOnAs(cycle);
    }
    animation.Replace(mResampleTranslation, mDestRotationOrder.mOrder);
    return true;
}

/// The part of the filter's span in which the curves change, or that of the cycle.
KTimeSpan KFCurveFilterMatrixConverter::FindSpan(const Animation& animation, const KTimeSpan& keys,
                                                 const KFCurve* cycle) const {
    const auto limit = [this](KTime start, KTime stop) {
        return KTimeSpan(std::max(start, GetStartTime()), std::min(stop, GetStopTime()));
    };
    // With other ends, it would have another length.
    if (cycle)
        return limit(cycle->KeyGetTime(0), cycle->KeyGetTime(cycle->KeyGetCount() - 1));

    // A take may be played for days because of one key somewhere else.
    constexpr std::int64_t mostBeyondKeys = 20000;
    const std::int64_t period =
        std::min(mResamplingPeriod.GetTicks(), kPlusInfinity.GetTicks() / mostBeyondKeys);
    const KTimeSpan changes = animation.GetSpan(mPlayedSpan);
    const KTimeSpan span =
        limit(std::max(changes.GetStart(), AddSaturated(keys.GetStart(), KTime(-period * mostBeyondKeys))),
              std::min(changes.GetStop(), AddSaturated(keys.GetStop(), KTime(period * mostBeyondKeys))));
    if (!mResamplingOnFrameRateMultiple || mResamplingPeriod <= KTime(0) || span.GetStop() < span.GetStart())
        return span;
    return {GetMultipleBefore(span.GetStart(), mResamplingPeriod), span.GetStop()};
}

/// One for each period, and the end. Where a stray key would make it too many, the steps are longer between
/// keys that lie far apart.
KSdkVector<KTime> KFCurveFilterMatrixConverter::GetSampleTimes(const KTimeSpan& span,
                                                               const KFCurveNode& node) const {
    const KTime stop = span.GetStop();
    KTime time = span.GetStart();
    constexpr std::uint64_t kMostStepsBetweenKeys = 1000;
    const std::uint64_t stepsBetweenKeys = std::clamp<std::uint64_t>(
        kMaxSampleCount / std::max(node.KeyGetCount(true), 1), 1, kMostStepsBetweenKeys);
    KTime nextKey = GetSampleCount(time, stop, mResamplingPeriod) > 0 ? kPlusInfinity : time;
    KTime step = mResamplingPeriod;

    // The last key takes the place of a sample that would come right before it.
    KSdkVector<KTime> times;
    while (time < stop && !IsRightBefore(time, stop, mResamplingPeriod)) {
        times.push_back(GetSampleTime(time, node, mResamplingPeriod));
        if (time == nextKey) {
            nextKey = node.GetNextKeyTime(time, nullptr, true);
            if (nextKey == time)
                nextKey = stop;
            const std::uint64_t ticks = GetTicksBetween(time, nextKey) / stepsBetweenKeys;
            step = std::max(mResamplingPeriod, KTime(static_cast<std::int64_t>(ticks)));
        }
        time = std::min(AddSaturated(time, step), nextKey);
    }
    times.push_back(mGenerateLastKeyExactlyAtEndTime ? stop : GetSampleTime(time, node, mResamplingPeriod));
    return times;
}

void KFCurveFilterMatrixConverter::ConvertKeys(Animation& animation, const KSdkVector<KTime>& times,
                                               const Cell& inverses) const {
    animation.Reserve(static_cast<int>(times.size()));
    KgeRVector rotation = GetInDestOrder(animation.Evaluate(times.front()).R);
    for (std::size_t i = 0; i < times.size(); ++i) {
        const Transform sample = Convert(animation.Evaluate(times[i]), rotation, inverses);
        const bool isStepLong = i + 1 < times.size() && times[i + 1] - times[i] > mResamplingPeriod * 2;
        animation.AddKeys(times[i], sample, isStepLong);
        rotation = sample.R;
    }
}

// The conversion of one transform.

/// Whether the sets differ in pivots and offsets only, which move what they leave as it is.
bool KFCurveFilterMatrixConverter::KeepsRotationAndScaling() const {
    return mSourceRotationOrder.mOrder == mDestRotationOrder.mOrder &&
           std::equal(mSource.Matrices, mSource.Matrices + eScalingOffset, mDestination.Matrices, AreNear);
}

KFCurveFilterMatrixConverter::Transform KFCurveFilterMatrixConverter::Convert(Transform source,
                                                                              const KgeRVector& lastRotation,
                                                                              const Cell& inverses) const {
    Limit(source.T, source.R, source.S);
    const KgeAMatrix total = ComputeTotalMatrix(mSource, source, mSourceRotationOrder);
    // Angles would come back from a matrix without their full turns, and maybe as others.
    Transform result = source;
    if (!KeepsRotationAndScaling()) {
        result.R = lastRotation;
        ExtractRotationAndScaling(result, total, inverses);
    }
    ExtractTranslation(result, total, inverses);
    return result;
}

KgeRVector KFCurveFilterMatrixConverter::GetInDestOrder(const KgeRVector& sourceAngles) const {
    KgeRMatrix rotation;
    mSourceRotationOrder.V2M(rotation, sourceAngles);
    KgeRVector angles;
    mDestRotationOrder.M2V(angles, rotation);
    return angles;
}

KgeAMatrix KFCurveFilterMatrixConverter::ComputeTotalMatrix(const Cell& set, const Transform& parts,
                                                            KKVRotationOrder order) const {
    KgeAMatrix translation, rotation, scaling;
    std::copy_n(&parts.T.x, 3, translation.m[3]);
    order.V2M(rotation, parts.R);
    KmRS(scaling, scaling, parts.S);

    KgeAMatrix total;
    set.MultiplyTo(total, {eOutermost, eOutsideTranslation});
    KmAA(total, total, translation);
    set.MultiplyTo(total, {eInsideTranslation});

    // The rotation moves the scaling offset, but does not turn what follows for it.
    if (!set.IsIdentity[eScalingOffset]) {
        const auto choose = [&set](EMatrixID id, EMatrixID substitute) {
            return set.IsIdentity[id] ? substitute : id;
        };
        KgeAMatrix offset, correction;
        set.MultiplyTo(offset, {choose(ePreRotation, eOffsetPreRotation)});
        KmAA(offset, offset, rotation);
        set.MultiplyTo(offset, {choose(eInversePostRotation, eOffsetInversePostRotation), eScalingOffset});
        std::copy_n(offset.m[3], 3, correction.m[3]);
        KmAA(total, total, correction);
    }

    const auto multiplyAround = [&](EMatrixID pivot, EMatrixID outside, const KgeAMatrix& part,
                                    EMatrixID inside) {
        set.MultiplyTo(total, {pivot, outside});
        KmAA(total, total, part);
        set.MultiplyTo(total, {inside});
        if (KgeAMatrix inverse; !set.IsIdentity[pivot])
            KmAA(total, total, KmAi(inverse, set.Matrices[pivot]));
    };
    multiplyAround(eRotationPivot, ePreRotation, rotation, eInversePostRotation);
    multiplyAround(eScalingPivot, eOutsideScaling, scaling, eInsideScaling);

    set.MultiplyTo(total, {eInnermost});
    return total;
}

namespace {

/// A mirrored transform may be mirrored along any axis, with a rotation for each. Takes the signs that the
/// scaling had: what inherits it apart from the rotation would move otherwise.
void TakeSigns(KgeSVector& scaling, KgeRMatrix& rotation, const KgeSVector& before) {
    bool turns[3];
    bool isMirrored = false;
    for (int i = 0; i < 3; ++i) {
        turns[i] = scaling[i] * before[i] < 0;
        isMirrored ^= turns[i];
    }

    // An odd number of turns would mirror the rotation, unless an axis that is scaled to 0 turns as well.
    for (int i = 0; i < 3 && isMirrored; ++i) {
        if (scaling[i] * before[i] == 0) {
            turns[i] = true;
            isMirrored = false;
        }
    }
    for (int i = 0; i < 3 && !isMirrored; ++i) {
        if (!turns[i])
            continue;
        scaling[i] = 0.0 - scaling[i];
        for (int j = 0; j < 3; ++j)
            rotation[i][j] = 0.0 - rotation[i][j];
    }
}

} // namespace

/// Finds the rotation and the scaling that give the total with the destination matrices, whose inverses are
/// given. The scaling keeps the signs that it has there. The rotation stays as it is when the total has lost
/// it: when two axes are scaled to 0.
void KFCurveFilterMatrixConverter::ExtractRotationAndScaling(Transform& parts, const KgeAMatrix& total,
                                                             const Cell& inverses) const {
    // The rotation and the scaling stand between and beside these.
    KgeAMatrix outside, between, rest = total;
    inverses.MultiplyTo(outside, {ePreRotation, eInsideTranslation, eOutsideTranslation, eOutermost});
    inverses.MultiplyTo(between, {eOutsideScaling, eInversePostRotation});
    inverses.MultiplyTo(rest, {eInnermost, eInsideScaling});

    KgeRMatrix outsideRotation, betweenRotation, rotation;
    KgeSVector outsideScaling, betweenScaling, scaling;
    KmAtoRS(outsideRotation, outsideScaling, outside, true);
    KmAtoRS(betweenRotation, betweenScaling, between, true);
    KmAtoRS(rotation, scaling, rest, true);
    const KgeSVector before = parts.S;
    for (int i = 0; i < 3; ++i)
        parts.S[i] = scaling[i] * outsideScaling[i] * betweenScaling[i];
    TakeSigns(parts.S, rotation, before);

    // Rows that lie in one plane come from an axis that was scaled to 0 before another matrix turned it.
    const double* factors = scaling;
    if (std::count(factors, factors + 3, 0.0) < 2 && std::abs(KmRdet(rotation)) > 1e-9) {
        KmRR(rotation, outsideRotation, rotation);
        KmRR(rotation, rotation, betweenRotation);
        mDestRotationOrder.M2V(parts.R, rotation);
    }
}

/// What the origin lacks with the other parts to be where the total has it.
void KFCurveFilterMatrixConverter::ExtractTranslation(Transform& parts, const KgeAMatrix& total,
                                                      const Cell& inverses) const {
    parts.T = KgeTVector();
    const KgeAMatrix unmoved = ComputeTotalMatrix(mDestination, parts, mDestRotationOrder);
    KgeAMatrix toTranslation;
    inverses.MultiplyTo(toTranslation, {eOutsideTranslation, eOutermost});
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            parts.T[j] += (total.m[3][i] - unmoved.m[3][i]) * toTranslation.m[i][j];
}

} // namespace ozaplugins_200602_KFCurve
