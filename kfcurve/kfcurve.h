#pragma once

#include "kbaselib/kalloc.h"
#include "kbaselib/karray.h"
#include "kfcurve/kfcurvekey.h"
#include "kfcurve/kfcurvekeystore.h"

#include <cstdint>
#include <memory>

namespace ozaplugins_200602 {
class KOza;
}

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KOza;

/// The open ends of a time span. A candidate at plus infinity means that there is no candidate.
inline constexpr KTime kPlusInfinity(KTime::kPlusInfinityTicks);
inline constexpr KTime kMinusInfinity(KTime::kMinusInfinityTicks);

/// How a curve goes on before its first and after its last key. The count tells how often
/// the keys are repeated: 0, as at first, is not at all, and kExtrapolationEndless never ends.
inline constexpr unsigned kExtrapolationConstant = 1;
inline constexpr unsigned kExtrapolationRepetition = 2;
inline constexpr unsigned kExtrapolationMirror = 3;
inline constexpr unsigned kExtrapolationKeepSlope = 4;
inline constexpr unsigned kExtrapolationEndless = 0xFFFFFFFF;

/// What a curve tells its callbacks; the index of a change is that of its key, or -1 for the whole curve.
inline constexpr int kCurveValueChanged = 0x1;
inline constexpr int kCurveDisplayChanged = 0x100;
inline constexpr int kCurveDestroyed = 0x200;
inline constexpr int kCurveKeyAdded = 0x810;
inline constexpr int kCurveKeyRemoved = 0x1010;
inline constexpr int kCurveKeyValueChanged = 0x2010;
inline constexpr int kCurveKeyTimeChanged = 0x4010;
inline constexpr int kCurveKeyAttributeChanged = 0x8010;
inline constexpr int kCurveKeyReplaced = 0xE010;

/// How CandidateKey joins a new key to the curve.
inline constexpr int kContinuitySmooth = 0;
inline constexpr int kContinuityFlat = 0x100000;
inline constexpr int kContinuityBreak = 0x200000;
inline constexpr int kContinuityInsert = 0x400000;

/// The changes of a curve since its callbacks were last called.
struct KFCurveEvent {
    int Type = 0; ///< the types of all changes, combined
    int FirstIndex = -1;
    int LastIndex = -1;
    int Count = 0;

    void Clear() { *this = KFCurveEvent(); }
    void Add(int type, int index);
};

/// A curve of one animated value over time.
///
/// Keys are numbered from 0 in the order of their times, which strictly increase. Operations that take a key
/// index expect an existing key unless they say otherwise. A curve without keys always has its default value.
///
/// Many operations take the key where a search shall begin and leave there where it ended; callers that go
/// through time in steps keep it between calls. Null uses the curve's own.
///
/// A curve belongs to one caller at a time. Whoever creates it destroys it; curve nodes own their curves.
/// A scene has millions of curves, most without keys: what few of them need stands in a record of its own.
class KFCurve {
public:
    K_SDK_ALLOCATED

    KFCurve();
    virtual ~KFCurve();
    KFCurve(const KFCurve&) = delete;
    KFCurve& operator=(const KFCurve&) = delete;

    /// Deletes the curve, also from its own callbacks.
    void Destroy(int = 0);

    /// The default value.
    float GetValue() const { return mValue; }
    void SetValue(float value);

    /// Red, green and blue, for display.
    float* GetColor() { return mColor; }
    const float* GetColor() const { return mColor; }
    void SetColor(const float* color);

    unsigned GetPreExtrapolation() const { return mPreExtrapolation.Type; }
    void SetPreExtrapolation(unsigned type) { SetExtrapolation(mPreExtrapolation.Type, type); }
    unsigned GetPreExtrapolationCount() const { return mPreExtrapolation.Count; }
    void SetPreExtrapolationCount(unsigned count) { SetExtrapolation(mPreExtrapolation.Count, count); }
    unsigned GetPostExtrapolation() const { return mPostExtrapolation.Type; }
    void SetPostExtrapolation(unsigned type) { SetExtrapolation(mPostExtrapolation.Type, type); }
    unsigned GetPostExtrapolationCount() const { return mPostExtrapolation.Count; }
    void SetPostExtrapolationCount(unsigned count) { SetExtrapolation(mPostExtrapolation.Count, count); }

    // Evaluation.

    float Evaluate(KTime time, int* last = nullptr) const;

    /// The value at a fractional key index, which is limited to the keys.
    float EvaluateIndex(double index) const;

    /// The slope before and after a time, in value units per second; 0 outside the keys.
    float EvaluateLeftDerivative(KTime time, int* last = nullptr) const;
    float EvaluateRightDerivative(KTime time, int* last = nullptr) const;

    // Finding keys.

    int KeyGetCount() const { return mKeyCount; }

    /// The fractional index of a time: -1 without keys, -0.5 before the first and count - 0.5 after the last.
    double KeyFind(KTime time, int* last = nullptr) const;

    /// The first key that is not earlier than the time, compared to the tick; the count when all are.
    int KeyFindAtOrAfter(KTime time, int* last = nullptr) const;

    /// As KeyFind, with a time outside the keys folded back onto them by the extrapolation: the answer always
    /// lies between two keys, or is -1 without keys.
    double KeyFindAll(KTime time, int* last = nullptr) const;

    /// The keys as repetition and mirroring show them, numbered from 0 through all copies.
    int KeyGetCountAll() const;
    enum Region { eBeforeAll = 0, eCopyBefore = 1, eKeys = 2, eCopyAfter = 3, eAfterAll = 4 };
    /// The key that stands there; the region is one of the above.
    int MapIndexAll(int allIndex, int& region) const;
    KFCurveKey* KeyGetRawAll(int allIndex);
    KTime KeyGetTimeAll(int allIndex) const;

    // Adding and removing keys.

    // What adds a key answers -1 when no memory is left for it, and leaves the curve as it is.

    /// Adds a copy of the key at the time, or replaces the key that is there. Returns its index.
    int KeyAdd(KTime time, const KFCurveKey& key, int* last = nullptr);
    /// Adds a smooth key with the curve's value at that time; KeySetValue gives it another.
    int KeyAdd(KTime time, int* last = nullptr);
    int KeyAdd(KTime time, const KFCurve* source, int sourceIndex, int* last = nullptr);

    /// Adds a key that changes neither the shape of the curve nor its slopes; an existing key stays as it is.
    ///
    /// The tangents beside the new key are made for its value. Whoever wants another value there adds it with
    /// KeyInsertValue instead of changing it afterwards.
    int KeyInsert(KTime time, int* last = nullptr);
    /// Keys a value as CandidateKey does, in the kind of the segment that it divides.
    int KeyInsertValue(KTime time, float value, int* last = nullptr);

    /// These add after the last key; the time must be later than that key's. The fast form raises no event.
    int KeyAppend(KTime time, const KFCurve* source, int sourceIndex);
    int KeyAppendFast(KTime time, float value);

    /// The key after the removed one keeps its incoming tangent. The last remaining key leaves its value as
    /// the default value. False when there is no such key.
    bool KeyRemove(int index);
    void KeyClear();

    /// Room for a number of keys, and giving unused room back.
    void ResizeKeyBuffer(int keyCount) { InitBuffers(keyCount); }
    /// False when no memory is left.
    bool InitBuffers(int keyCount);
    void KeyShrink();

    // Whole keys. The index may be the count, which appends. Only the first two refuse a time out of order.

    bool KeySet(int index, const KFCurveKey& key);
    bool KeySet(int index, const KFCurve* source, int sourceIndex);
    /// Without a tangent mode, a cubic key is smooth and a constant one holds its own value. For a constant
    /// key, the mode is kConstantStandard or kConstantNext.
    void KeySet(int index, KTime time, float value, unsigned interpolation) {
        KeySet(index, time, value, interpolation, GetDefaultTangeantMode(interpolation));
    }
    void KeySet(int index, KTime time, float value, unsigned interpolation, unsigned tangeantMode,
                float data0 = 0.0f, float data1 = 0.0f, unsigned weightMode = 0,
                float weight0 = kDefaultWeight, float weight1 = kDefaultWeight,
                float velocity0 = kDefaultVelocity, float velocity1 = kDefaultVelocity);
    void KeySetTCB(int index, KTime time, float value, float tension = 0.0f, float continuity = 0.0f,
                   float bias = 0.0f);

    /// A record stays at its address until keys, or room for them, are added or removed. Writing to it raises
    /// no event.
    KFCurveKey KeyGet(int index) const { return *KeyGetPtr(index); }
    KFCurveKey* KeyGetPtr(int index) { return mKeys.Get(index); }
    const KFCurveKey* KeyGetPtr(int index) const { return mKeys.Get(index); }
    KFCurveKey* KeyGetRaw(int index) { return KeyGetPtr(index); }
    KFCurveKey* InternalKeyGetPtr(int index) { return KeyGetPtr(index); }

    // Parts of a key, as KFCurveKey describes them. Nothing keeps a new time in order.

    float KeyGetValue(int index) const { return KeyGetPtr(index)->GetValue(); }
    void KeySetValue(int index, float value) {
        Change(kCurveKeyValueChanged, index, &KFCurveKey::SetValue, value);
    }
    void KeyIncValue(int index, float value) {
        Change(kCurveKeyValueChanged, index, &KFCurveKey::IncValue, value);
    }
    void KeyMultValue(int index, float factor) {
        Change(kCurveKeyValueChanged, index, &KFCurveKey::MultValue, factor);
    }
    KTime KeyGetTime(int index) const { return KeyGetPtr(index)->GetTime(); }
    void KeySetTime(int index, KTime time) {
        Change(kCurveKeyTimeChanged, index, &KFCurveKey::SetTime, time);
    }
    void KeyIncTime(int index, KTime time) {
        Change(kCurveKeyTimeChanged, index, &KFCurveKey::IncTime, time);
    }

    unsigned KeyGetInterpolation(int index) const { return KeyGetPtr(index)->GetInterpolation(); }
    void KeySetInterpolation(int index, unsigned interpolation) {
        Change(kCurveKeyAttributeChanged, index, &KFCurveKey::SetInterpolation, interpolation);
    }
    unsigned KeyGetConstantMode(int index) const { return KeyGetPtr(index)->GetConstantMode(); }
    void KeySetConstantMode(int index, unsigned mode) {
        Change(kCurveKeyAttributeChanged, index, &KFCurveKey::SetConstantMode, mode);
    }
    unsigned KeyGetTangeantMode(int index, bool withClamp = false) const {
        return KeyGetPtr(index)->GetTangeantMode(withClamp);
    }
    void KeySetTangeantMode(int index, unsigned mode) {
        Change(kCurveKeyAttributeChanged, index, &KFCurveKey::SetTangeantMode, mode);
    }
    unsigned KeyGetTangeantWeightMode(int index) const { return KeyGetPtr(index)->GetTangeantWeightMode(); }
    void KeySetTangeantWeightMode(int index, unsigned mode, unsigned mask = kWeightedAll) {
        Change(kCurveKeyAttributeChanged, index, &KFCurveKey::SetTangeantWeightMode, mode, mask);
    }
    unsigned KeyGetTangeantVelocityMode(int index) const {
        return KeyGetPtr(index)->GetTangeantVelocityMode();
    }
    void KeySetTangeantVelocityMode(int index, unsigned mode, unsigned mask = kVelocityAll) {
        Change(kCurveKeyAttributeChanged, index, &KFCurveKey::SetTangeantVelocityMode, mode, mask);
    }
    bool KeyGetBreak(int index) const { return KeyGetPtr(index)->GetBreak(); }
    void KeySetBreak(int index, bool on) {
        Change(kCurveKeyAttributeChanged, index, &KFCurveKey::SetBreak, on);
    }

    float KeyGetDataDouble(int index, EKFCurveDataIndex word) const {
        return KeyGetPtr(index)->GetDataDouble(word);
    }
    void KeySetDataDouble(int index, EKFCurveDataIndex word, float value) {
        Change(kCurveKeyAttributeChanged, index, &KFCurveKey::SetDataDouble, word, value);
    }
    float KeyGetDataFloat(int index, EKFCurveDataIndex slot) const {
        return KeyGetPtr(index)->GetDataFloat(slot);
    }
    void KeySetDataFloat(int index, EKFCurveDataIndex slot, float value) {
        Change(kCurveKeyAttributeChanged, index, &KFCurveKey::SetDataFloat, slot, value);
    }
    float* KeyGetDataPtr(int index) { return KeyGetPtr(index)->GetDataPtr(); }
    const float* KeyGetDataPtr(int index) const { return KeyGetPtr(index)->GetDataPtr(); }
    /// Scales the slopes of the segment that the key starts, where they are stored as slopes.
    void KeyMultTangeant(int index, float factor);

    bool KeyGetSelected(int index) const { return KeyGetPtr(index)->GetSelected(); }
    void KeySetSelected(int index, bool on) {
        Change(kCurveDisplayChanged, index, &KFCurveKey::SetSelected, on);
    }
    bool KeyGetMarkedForManipulation(int index) const { return KeyGetPtr(index)->GetMarkedForManipulation(); }
    void KeySetMarkedForManipulation(int index, bool on) { KeyGetPtr(index)->SetMarkedForManipulation(on); }
    unsigned KeyGetTangeantVisibility(int index) const { return KeyGetPtr(index)->GetTangeantVisibility(); }
    void KeySetTangeantVisibility(int index, unsigned visibility) {
        Change(kCurveDisplayChanged, index, &KFCurveKey::SetTangeantVisibility, visibility);
    }

    // The slopes that arrive at a key (left) and leave it (right), whatever its tangent mode. The setters
    // store what the key's mode reads; a user key without break has one slope for both sides.

    float KeyGetLeftDerivative(int index) const;
    float KeyGetRightDerivative(int index) const;
    void KeySetLeftDerivative(int index, float slope);
    void KeySetRightDerivative(int index, float slope);
    void KeyIncLeftDerivative(int index, float delta);
    void KeyIncRightDerivative(int index, float delta);
    void KeyMultDerivative(int index, float factor);

    /// All about one side of a tangent at once. The setters store the auto amount for auto keys unless force
    /// asks for the slope. Keys with TCB tangents take none.
    KFCurveTangeantInfo KeyGetLeftDerivativeInfo(int index) const;
    KFCurveTangeantInfo KeyGetRightDerivativeInfo(int index) const;
    void KeySetLeftDerivativeInfo(int index, const KFCurveTangeantInfo& info, bool force);
    void KeySetRightDerivativeInfo(int index, const KFCurveTangeantInfo& info, bool force);

    /// Gives a key back the tangent that arrived at it, and leaves the one that leaves it alone. An auto key
    /// takes the auto amount.
    void KeyRestoreLeftDerivativeInfo(int index, const KFCurveTangeantInfo& info);

    /// Gives a key exactly these slopes, and leaves its tangents of their kind. False where that has no room
    /// for them.
    bool KeyAdaptSlopes(int index, float arriving, float leaving);
    /// The same for every kind: a key without room for the slopes is then described by slopes.
    void KeySetSlopes(int index, float arriving, float leaving);
    /// Describes a key by slopes, which look as its tangents did. TCB keys before it, which have no room for
    /// the slope that arrives, follow.
    void KeyUseSlopes(int index);

    /// The auto amounts: 0 is smooth, 100 follows the chord on the own side, -100 that on the other side.
    float KeyGetLeftAuto(int index, bool applyClamp = false) const;
    float KeyGetRightAuto(int index, bool applyClamp = false) const;
    void KeySetLeftAuto(int index, float amount);
    void KeySetRightAuto(int index, float amount);

    bool KeyIsLeftTangeantWeighted(int index) const;
    bool KeyIsRightTangeantWeighted(int index) const;
    void KeySetLeftTangeantWeightedMode(int index, bool on);
    void KeySetRightTangeantWeightedMode(int index, bool on);
    float KeyGetLeftTangeantWeight(int index) const;
    float KeyGetRightTangeantWeight(int index) const;
    void KeySetLeftTangeantWeight(int index, float weight);
    void KeySetRightTangeantWeight(int index, float weight);

    bool KeyIsLeftTangeantVelocity(int index) const;
    bool KeyIsRightTangeantVelocity(int index) const;
    void KeySetLeftTangeantVelocityMode(int index, bool on);
    void KeySetRightTangeantVelocityMode(int index, bool on);
    float KeyGetLeftTangeantVelocity(int index) const;
    float KeyGetRightTangeantVelocity(int index) const;
    void KeySetLeftTangeantVelocity(int index, float velocity);
    void KeySetRightTangeantVelocity(int index, float velocity);

    /// The values of the Bezier control points a third of a segment before and after a key.
    float KeyGetLeftBezierTangeant(int index) const;
    float KeyGetRightBezierTangeant(int index) const;
    void KeySetLeftBezierTangeant(int index, float value);
    void KeySetRightBezierTangeant(int index, float value);

    // The candidate: a value that the curve shall pass through, until it becomes a key or the keys change.

    /// The candidate's value if it lies at that time; else the curve's value, which becomes the candidate.
    float CandidateEvaluate(KTime time, int* last = nullptr);
    bool CandidateClear();
    bool CandidateSet(KTime time, double value);
    bool IsCandidate() const { return CandidateGetTime() != kPlusInfinity; }
    float CandidateGet() const { return mCandidateValue; }
    KTime CandidateGetTime() const { return mExtras ? mExtras->CandidateTime : kPlusInfinity; }

    /// Makes the candidate a key and mends its neighbours, so that the rest of the curve keeps its shape.
    ///
    /// A candidate within the tolerance (a part of a segment, below 0.5) of a key changes that key: as a
    /// whole with overrideKey, else only in value and time. Any time but plus infinity replaces the
    /// candidate's. False without a candidate, and for kContinuityInsert on an existing key.
    bool CandidateKey(int* last = nullptr, int interpolation = kCurveCubic) {
        return CandidateKey(last, interpolation, static_cast<int>(GetDefaultTangeantMode(interpolation)));
    }
    bool CandidateKey(int* last, int interpolation, int tangeantMode, int continuity = kContinuitySmooth,
                      bool overrideKey = false, KTime time = kPlusInfinity, double tolerance = 0.0);

    // Spans of keys.

    /// Takes everything but the callbacks and the update id; without keys, this curve ends without keys.
    void CopyFrom(const KFCurve& source, bool withKeys = true);

    /// A new curve, owned by the caller, with the keys from start to stop.
    KFCurve* Copy(KTime start = kMinusInfinity, KTime stop = kPlusInfinity) const;

    /// Adds all keys of the source, moved so that the first one lands at the time. The tangent is the one
    /// that arrives at that first key.
    void Insert(const KFCurve* source, KTime time, const KFCurveTangeantInfo& firstLeft);
    void Insert(const KFCurve* source, KTime time, float firstLeftDerivative, bool firstLeftWeighted = false,
                float firstLeftWeight = kDefaultWeight);

    /// Removes the keys from first to last. When none is left, the first key's value becomes the default
    /// value. False when there were no keys.
    bool Delete(int first, int last);
    /// Removes the keys between two times; keys exactly at them stay.
    bool Delete(KTime start, KTime stop);

    /// Replaces the span from start to stop by the keys that the source has there, moved by the offset, and
    /// keeps this curve's slopes at the seams of an end that is not open.
    ///
    /// Without exactSpan, the span's ends are first moved to keys of the source. A source without keys
    /// empties the span; with fillEmpty, the span then holds the source's default value.
    void Replace(const KFCurve* source, KTime start = kMinusInfinity, KTime stop = kPlusInfinity,
                 bool exactSpan = false, bool fillEmpty = false, KTime offset = KTime(0));

    /// Replace for one angle of a rotation: adds an offset to the values inside the span and another to those
    /// after it. Mirroring turns the values and slopes over first.
    void ReplaceForEulerXYZ(const KFCurve* source, KTime start, KTime stop, float insideOffset,
                            float afterOffset, bool mirrorInside, bool mirrorAfter, bool exactSpan = false,
                            bool fillEmpty = false, KTime offset = KTime(0));

    /// Replace for one angle of a rotation: scales the source's values by a factor that goes evenly from the
    /// first to the second one.
    void ReplaceForQuaternion(const KFCurve* source, KTime start, KTime stop, float startFactor,
                              float stopFactor, bool exactSpan = false, bool fillEmpty = false,
                              KTime offset = KTime(0));

    // All keys, or the selected ones, at once.

    int KeyGetSelectionCount() const;
    void KeySelectAll();
    void KeyUnselectAll();
    void KeyTangeantHide();

    /// These keep the slopes.
    void KeyTangeantSetInterpolation(bool selectedOnly, unsigned interpolation);
    void KeyTangeantSetMode(bool selectedOnly, unsigned mode);

    /// Moves a key, past others where needed, and returns its new index. When another key has that time, the
    /// moved one lands a little later.
    int KeyMove(int index, KTime time);
    bool KeyMoveOf(bool selectedOnly, KTime deltaTime, float deltaValue);

    /// Without keys, these change the default value; scaling all keys always does.
    bool KeyMoveValueTo(bool selectedOnly, float value);
    bool KeyScaleValue(bool selectedOnly, float factor);
    bool KeyScaleTangeant(bool selectedOnly, float factor);
    bool KeyScaleValueAndTangeant(bool selectedOnly, float factor);

    // Questions about the keys.

    /// The time between keys. Without two keys, average and smallest are plus infinity.
    void KeyGetPeriods(KTime& average, KTime& smallest, KTime& largest) const;
    /// Returns the average, which period receives as well when regular is given.
    KTime KeyGetAverageRate(bool* regular = nullptr, KTime* period = nullptr, KTime* largest = nullptr) const;

    /// True when a key has the plain smooth tangents that plotting leaves.
    bool NormalsSeemsToComeFromAPlot() const;

    /// Whether the keys are sampled data: kept for the curve's owners, and a guess by the keys' look. The
    /// guess is 2 for evenly spaced keys of one kind, 1 for uneven or single ones, 0 otherwise.
    void SetWasData(int wasData);
    int GetWasData() const { return mExtras ? mExtras->WasData : 0; }
    int GuessWasData(KTime* start = nullptr, KTime* period = nullptr) const;

    /// The local extremes of the segment that a key starts, without regard to weights. Returns their number;
    /// only that many values are meaningful.
    int FindPeaks(int index, KTime& peak1, KTime& peak2) const;
    int FindPeaks(int index, float& value1, float& value2) const;
    int FindPeaks(int index, KTime& peak1, float& value1, KTime& peak2, float& value2) const;

    bool IsKeyInterpolationPureCubicAuto(int index) const;

    /// Which sides of a clamped auto key are held flat.
    void IsClamped(int index, bool& left, bool& right) const;

    /// Whether the key store is consistent.
    bool CheckCurve() const { return mKeyCount >= 0 && mKeyCount <= mKeys.GetCapacity(); }

    // Storage in an OZA file, as fields of the block that is being written or read.

    /// With versionFive, keys are written as older readers know them: without clamping, and with slopes in
    /// place of auto amounts. Where a form has no room for a key's tangents, slopes take their place.
    bool OzaStore(KOza* oza, bool defaultOnly = false, bool color = false, bool versionFive = false);
    /// False when the block has no further curve.
    bool OzaRetrieve(KOza* oza, bool defaultOnly = false, bool color = false);
    /// Reads a curve whose first field is already open. The keys are replaced in any case; extrapolations and
    /// color stay as they are when the file has none.
    bool OzaInternalRetrieve(KOza* oza, bool defaultOnly = false, bool color = false);

    // Changes and who hears of them.

    /// Changes between begin and end reach the callbacks as one event, when the outermost bracket ends.
    void KeyModifyBegin();
    /// Reserves room as well.
    void KeyModifyBegin(int keyCount);
    void KeyModifyEnd();
    /// Sets the number of keys first, after they were written in place.
    void KeyModifyEnd(int keyCount);

    using Callback = void (*)(KFCurve* curve, KFCurveEvent* event, void* data);

    /// Callbacks are called in the order of their registration. What a callback changes on the curve is
    /// delivered after the current event.
    void CallbackRegister(Callback callback, void* data);
    void CallbackUnregister(Callback callback, void* data);

    /// Off holds changes back, on delivers them. To change a curve quietly: off, change, clear, on.
    void CallbackEnable(bool enable);
    void CallbackClear() { TakePendingEvent(); }
    void CallbackAddEvent(int type, int index);

    /// Counts changes of values in the low 16 bits and changes of display state in the high ones.
    int GetUpdateId() const { return static_cast<int>(mUpdateId); }
    int GetValuesUpdateId() const { return static_cast<int>(mUpdateId & 0xFFFF); }
    void IncrementUpdateId(int count) { mUpdateId += static_cast<std::uint32_t>(count); }

private:
    struct Registration {
        Callback Function = nullptr; ///< also null once it has been removed during a delivery
        void* Data = nullptr;
    };
    /// What a curve has only for a while, or hardly ever: made on first use, and gone when it is empty again.
    struct Extras {
        K_SDK_ALLOCATED

        KTime CandidateTime = kPlusInfinity;
        KFCurveEvent PendingEvent;
        int WasData = 0;
        KArrayTemplate<Registration> FurtherCallbacks; ///< all but the first
    };
    struct Extrapolation {
        unsigned Type = kExtrapolationConstant;
        unsigned Count = 0;
    };
    /// What the repeated curve shows at an all-index.
    struct ShownKey {
        int Region;
        int Key;
        std::int64_t Copy; ///< 0 for the keys themselves, negative before them
        int Direction; ///< 1 or -1 for a copy that runs forwards or backwards, 0 for one that stands still
    };
    /// Where the slope of a segment is zero, in the order of time: everywhere, and within the segment.
    struct Peaks {
        int RootCount = 0;
        KTime Times[2];
        int InsideCount = 0;
        KTime Inside[2];
    };
    struct SourceSpan;
    struct SpanReplacement;
    struct SegmentKind {
        int Interpolation;
        int TangeantMode;
    };
    class CandidateKeying;
    class KeyReader;

    template <typename... Parameters, typename... Arguments>
    void Change(int eventType, int index, void (KFCurveKey::*setter)(Parameters...), Arguments... arguments) {
        (KeyGetPtr(index)->*setter)(arguments...);
        CallbackAddEvent(eventType, index);
    }
    void SetExtrapolation(unsigned& setting, unsigned value);
    void ReadExtrapolation(KOza& oza, const char* name, Extrapolation& extrapolation);
    Extras& GetExtras();
    void ReleaseUnusedExtras();
    void SetCandidateTime(KTime time);
    void ForgetCandidate() { SetCandidateTime(kPlusInfinity); }

    bool HasCallbacks() const {
        return mFirstCallback.Function || (mExtras && mExtras->FurtherCallbacks.GetCount() > 0);
    }
    KFCurveEvent TakePendingEvent();
    void Deliver(KFCurveEvent event);
    void RemoveUnregistered();

    // Keys as a whole.
    bool HasRoomForKey() { return mKeys.HasRoomFor(mKeyCount + 1); }
    /// Null when no memory is left.
    KFCurveKey* AppendSlot();
    KFCurveKey* GetSlotToSet(int index, int& eventType);
    void TellOfSetKey(int eventType, int index);
    void RemoveRange(int first, int last);

    // Finding and evaluating.
    int FindAtOrAfter(KTime time, int start) const;
    SegmentKind GetSegmentKind(int next) const;
    double GetSegmentPart(int index, KTime time) const;
    bool IsKeyAt(int index, KTime time) const { return index < mKeyCount && KeyGetTime(index) == time; }
    bool BringInside(KTime& time, int& endKey) const;
    ShownKey FindShownKey(int allIndex) const;
    KTime GetFirstTime() const { return KeyGetTime(0); }
    KTime GetLastTime() const { return KeyGetTime(mKeyCount - 1); }
    double GetKeptSlopeDistance(KTime from, KTime to, unsigned count) const;
    float GetExtrapolatedSlope(KTime time) const;
    float EvaluateSegment(int index, double part) const;
    float EvaluateDerivative(KTime time, int* last, float (KFCurve::*getKeySlope)(int) const) const;
    float GetSegmentSlope(int index, double part) const;
    Peaks FindPeaksOfSegment(int index) const;

    // Spans.
    KFCurveTangeantInfo GetArrivingTangeant(int index) const;
    void AddKeysOf(const KFCurve* source, KTime offset, const KFCurveTangeantInfo& firstLeft);
    KTime ReplaceSpan(const SpanReplacement& replacement);
    int AddChangedKeys(const SpanReplacement& replacement, const SourceSpan& span);
    void SetAddedSlopes(const SpanReplacement& replacement, const SourceSpan& span, const float* arriving,
                        const float* leaving);
    void GoOnAs(const KFCurve& former, int index);
    void KeepFormerSlopes(const KFCurve& former, int index);
    void FillSpan(KTime start, KTime stop, float value);
    void KeyOutsideOfSpan(KTime time);

    // Bulk editing.
    template <typename Edit> void EditKeys(bool selectedOnly, Edit edit);
    template <typename Edit> void EditShapes(bool selectedOnly, Edit edit);
    bool ReachesNeighbour(int index, KTime time) const;
    int MovePastNeighbour(int index, KTime time, float deltaValue);

    // Tangents.

    /// What the next-left word of the key before a key is used for.
    enum ArrivingWordUse { eUnused, ePlain, eTangeant };
    ArrivingWordUse GetArrivingWordUse(int index) const;
    void StoreArrivingSlope(int index, float slope);
    void StoreArrivingAuto(int index, float amount);
    void StoreArrivingTangeant(int index, const KFCurveTangeantInfo& info, bool force);
    bool HasSlopes(int index, float arriving, float leaving) const;
    void UseSlopes(int index, float arriving, float leaving);
    float GetLeftDerivativeOfCubic(int index) const;
    float GetLeftDerivativeOfStraight(int index) const;
    float GetLeftSlopeFromAuto(int index, float amount) const;
    float GetStoredLeftAuto(int index) const;
    float GetTCBLeftSlope(int index, const KFCurveKey& key) const;
    float GetTCBRightSlope(int index, const KFCurveKey& key) const;

    float mColor[3] = {1.0f, 1.0f, 1.0f};
    float mValue = 0.0f;
    std::uint32_t mUpdateId = 0;

    bool mCallbacksImmediate : 1 = true;
    bool mIsDelivering : 1 = false;
    bool mIsDying : 1 = false;
    int mModifyDepth : 29 = 0;

    KFCurveKeyStore mKeys;
    int mKeyCount = 0;
    mutable int mSearchHint = 0;
    Extrapolation mPreExtrapolation;
    Extrapolation mPostExtrapolation;

    float mCandidateValue = 0.0f;
    Registration mFirstCallback;
    std::unique_ptr<Extras> mExtras;
};

/// Holds a curve's changes back while it lives.
class KFCurveModification {
public:
    explicit KFCurveModification(KFCurve& curve) : mCurve(curve) { mCurve.KeyModifyBegin(); }
    ~KFCurveModification() { mCurve.KeyModifyEnd(); }
    KFCurveModification(const KFCurveModification&) = delete;
    KFCurveModification& operator=(const KFCurveModification&) = delete;

private:
    KFCurve& mCurve;
};

/// The caller owns the curve and releases it with Destroy.
KFCurve* KFCurveCreate();

/// Reads the next curve of the open block into the given curve or a new one. Null when there is none.
KFCurve* KFCurveCreate(KOza* oza, KFCurve* curve, bool defaultOnly, bool color);
KFCurve* KFCurveCreate(KOza* oza, bool defaultOnly, bool color);

/// When moved keys count as meeting: 0.00001 seconds, once there has been a curve.
extern KTime gsTimeEpsilon;

/// Bytes that all curves together use for keys.
extern std::int32_t gRecordingMemory;
int GetRecordingMemory();
/// Zeroed memory that counts as recording memory.
void* WatchMalloc(unsigned size);
void WatchFree(void* memory, unsigned size);

/// When on, the slope that arrives at a TCB key equals the one that leaves it. Off at start.
bool KFCURVE_GetTCB4051EvalMode();
void KFCURVE_SetTCB4051EvalMode(bool on);

// Between auto amounts and slopes. The first arguments are the results; toLeft and toRight are the slopes of
// the chords to the neighbouring keys.

void KFCURVE_ComputeToLeftAndToRight(double& toLeft, double& toRight, const KFCurve* curve, int index);

void KFCURVE_ComputeLeftBezierFromAuto(double& slope, double amount, double toLeft, double toRight);
void KFCURVE_ComputeRightBezierFromAuto(double& slope, double amount, double toLeft, double toRight);
void KFCURVE_ComputeBezierFromAuto(double& leftSlope, double& rightSlope, double leftAmount,
                                   double rightAmount, double toLeft, double toRight);

/// A slope that is nearly 0 becomes 0, at the caller's as well.
void KFCURVE_ComputeLeftAutoFromBezier(double& amount, double& slope, double toLeft, double toRight);
void KFCURVE_ComputeRightAutoFromBezier(double& amount, double& slope, double toLeft, double toRight);
void KFCURVE_ComputeAutoFromBezier(double& leftAmount, double& rightAmount, double& leftSlope,
                                   double& rightSlope, double toLeft, double toRight);

// The same with the chords of a key.
void KFCURVE_ComputeLeftBezierFromAutoForKey(double& slope, double amount, const KFCurve* curve, int index);
void KFCURVE_ComputeRightBezierFromAutoForKey(double& slope, double amount, const KFCurve* curve, int index);
void KFCURVE_ComputeBezierFromAutoForKey(double& leftSlope, double& rightSlope, double leftAmount,
                                         double rightAmount, const KFCurve* curve, int index);
void KFCURVE_ComputeLeftAutoFromBezierForKey(double& amount, double& slope, const KFCurve* curve, int index);
void KFCURVE_ComputeRightAutoFromBezierForKey(double& amount, double& slope, const KFCurve* curve, int index);
void KFCURVE_ComputeAutoFromBezierForKey(double& leftAmount, double& rightAmount, double& leftSlope,
                                         double& rightSlope, const KFCurve* curve, int index);

/// The TCB values that give a key these slopes. The tension is kept where it can be.
void KFCURVE_ComputeTCBFromBezierForKey(double& tension, double& continuity, double& bias, double leftSlope,
                                        double rightSlope, const KFCurve* curve, int index);

/// How far the time of a weighted segment lies beyond the time x, both as parts of the segment, at the
/// reversed Bezier parameter a.
float CubicWarp(float a, float x, float w1, float w2);

/// A root of the function in its first argument, from two guesses, by at most 15 secant steps.
float rtsec(float (*function)(float, float, float, float), float x1, float x2, float p1, float p2, float p3);

} // namespace ozaplugins_200602_KFCurve
