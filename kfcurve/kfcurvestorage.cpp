/*
 * Stores a curve's default value, keys, extrapolations and colour as fields, and reads them back
 * from the current or an older key form. A key holds both what leaves it and what arrives at the
 * next key, so neighbours depend on each other. OzaStore therefore first gives slopes, on a copy,
 * to keys whose tangents the chosen form can't hold, and then has KeyWriter write all keys in
 * order. OzaInternalRetrieve has KeyReader fill the curve in file order, where a key may still
 * change the one before it. Unusable keys go afterwards, and the oldest versions are converted
 * last, when every neighbour is in place.
 */
#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurve.h"
#include "kfcurve/kfcurvedistances.h"
#include "token/koza.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <iterator>
#include <limits>
#include <memory>
#include <utility>

namespace ozaplugins_200602_KFCurve {

using ozaplugins_200602::KSdkVector;

namespace {

// Versions of the way in which keys are written. Each number is the last version without the change it names.
constexpr int kBeforeSlopePairs = 3999;
// Compared for equality when reading: in this one version a number follows the letter 'a'.
constexpr int kAutoWithAmount = 4000;
// From 4002 on, a weight letter follows the numbers of the forms 'd', 's' and 'b', so reading it
// any earlier would swallow the next key.
constexpr int kBeforeWeights = 4001;
// Up to here a constant key has no mode letter, and the reader itself fills in amounts where auto
// keys meet linear or constant ones.
constexpr int kBeforeConstantModes = 4003;
// Also the version that OzaStore announces for version five, so a reader expects weights and
// constant modes there, but no clamp letter.
constexpr int kBeforeClamping = 4004;
constexpr int kCurrentVersion = 4005;

/// The letters of the extrapolations, in the order of their numbers.
constexpr char kExtrapolationLetters[] = {'0', 'C', 'R', 'M', 'K'};

// Writing.

bool FollowsTCB(const KFCurve& curve, int index) {
    // A TCB key has its bias in the word where other keys hold what arrives at the next key, so
    // callers ask this before they use that word.
    return index > 0 && curve.KeyGetPtr(index - 1)->IsCubicWith(kTangeantTCB);
}

/// Whether the form that is written has no room for a key's tangents, other than as slopes.
bool NeedsSlopes(const KFCurve& curve, int index, bool versionFive) {
    const KFCurveKey& key = *curve.KeyGetPtr(index);
    if (!key.IsCubicWith(kTangeantAuto))
        return false;
    bool isLeftClamped, isRightClamped;
    curve.IsClamped(index, isLeftClamped, isRightClamped);
    const bool isClamped = isLeftClamped || isRightClamped;

    // Readers take a key for a broken one when its amounts differ. Only clamping looks at that.
    if (!versionFive)
        return isClamped && !key.GetBreak() && index > 0 &&
               std::fabs(curve.KeyGetLeftAuto(index) + curve.KeyGetRightAuto(index)) > 0.001f;

    // Version five knows no clamping and no auto amounts but 0.
    const bool isLast = index == curve.KeyGetCount() - 1;
    // The forms 'a' and 'd' of version five have no place for the right word, and reading them
    // resets the weight that arrives at the key. The last key has no segment behind it, so its
    // right word doesn't count.
    if (isClamped || curve.KeyIsLeftTangeantWeighted(index) ||
        (!isLast && key.GetDataFloat(eKFCurveRightWord) != 0.0f))
        return true;
    // What arrives here is in the next-left word of the key before. Behind a TCB key that word is
    // no amount, so the break decides instead. The first key has nothing arriving.
    return FollowsTCB(curve, index)
               ? key.GetBreak()
               : index > 0 && curve.KeyGetDataFloat(index - 1, eKFCurveNextLeftWord) != 0.0f;
}

/// Writes the keys of a curve whose tangents all have a form.
class KeyWriter {
public:
    KeyWriter(KOza& oza, const KFCurve& curve, bool versionFive)
        : mOza(oza), mCurve(curve), mVersionFive(versionFive) {}

    void WriteKey(int index);

private:
    void WriteTangeants(int index);
    void WriteAuto(int index);
    void WriteAutoForVersionFive(int index);
    void WriteSlopes(char letter, float leavingSlope, float arrivingSlope, const KFCurveKey& key);
    void WriteWeights(const KFCurveKey& key);

    KOza& mOza;
    // Either the stored curve or the copy that OzaStore fitted with slopes. It has to outlive the
    // writer.
    const KFCurve& mCurve;
    bool mVersionFive;
};

// Time, value and a letter are the least that a key takes, and ReadKeys limits the key count by
// these three. A linear key ends there, a constant one adds its mode letter, and a cubic one adds
// its tangents.
void KeyWriter::WriteKey(int index) {
    const KFCurveKey& key = *mCurve.KeyGetPtr(index);
    mOza.FieldWriteT(key.GetTime());
    mOza.FieldWriteD(key.GetValue());
    switch (key.GetInterpolation()) {
    case kCurveLinear:
        mOza.FieldWriteCH('L');
        break;
    case kCurveCubic:
        mOza.FieldWriteCH('U');
        WriteTangeants(index);
        break;
    default:
        mOza.FieldWriteCH('C');
        mOza.FieldWriteCH(key.GetConstantMode() == kConstantNext ? 'n' : 's');
    }
}

// The second number of a key with slopes belongs to the far end of the segment: it is the slope
// that arrives at the next key. The letters and the order of the numbers must match ReadTangeants
// and ReadTCB.
void KeyWriter::WriteTangeants(int index) {
    const KFCurveKey& key = *mCurve.KeyGetPtr(index);
    const float rightWord = key.GetDataFloat(eKFCurveRightWord);
    const float nextLeftWord = key.GetDataFloat(eKFCurveNextLeftWord);
    switch (key.GetTangeantMode()) {
    case kTangeantAuto:
    case kTangeantAutoBreak:
        return mVersionFive ? WriteAutoForVersionFive(index) : WriteAuto(index);
    case kTangeantTCB:
        mOza.FieldWriteCH('t');
        mOza.FieldWriteD(key.GetDataFloat(eKFCurveTension));
        mOza.FieldWriteD(key.GetDataFloat(eKFCurveContinuity));
        mOza.FieldWriteD(key.GetDataFloat(eKFCurveBias));
        return;
    case kTangeantUser:
        return WriteSlopes('s', rightWord, nextLeftWord, key);
    case kTangeantUserBreak:
        return WriteSlopes('b', rightWord, nextLeftWord, key);
    default:
        // A key without a tangent mode leaves flat.
        return WriteSlopes('b', 0.0f, nextLeftWord, key);
    }
}

void KeyWriter::WriteAuto(int index) {
    const KFCurveKey& key = *mCurve.KeyGetPtr(index);
    const float rightWord = key.GetDataFloat(eKFCurveRightWord);
    const float nextLeftWord = key.GetDataFloat(eKFCurveNextLeftWord);

    // The short form says that there are no weights, neither here nor where the segment before arrives, and
    // no break, which clamping and a TCB key in front look at.
    const bool isWeighted = key.GetTangeantWeightMode() != 0 || mCurve.KeyIsLeftTangeantWeighted(index);
    const bool isClamped = key.GetTangeantMode(true) & kTangeantClamp;
    // A break elsewhere is not worth the long form: a broken key with both words 0, no weights, no
    // clamping and a linear key in front is written as 'a' and comes back unbroken.
    const bool needsBreak = key.GetBreak() && (isClamped || FollowsTCB(mCurve, index));
    if (rightWord == 0.0f && nextLeftWord == 0.0f && !isWeighted && !needsBreak)
        mOza.FieldWriteCH('a');
    else
        WriteSlopes(key.GetBreak() ? 'q' : 'p', rightWord, nextLeftWord, key);
    // Follows the short form as well as the long one, behind any weights. The reader expects it
    // there for each auto form from version 4005 on, which is why the version five writer leaves
    // it out.
    mOza.FieldWriteCH(isClamped ? 'c' : 'n');
}

// Writes neither the right word nor clamping. It relies on NeedsSlopes having picked out the keys
// for which these matter, so that they arrive here no longer as auto keys.
void KeyWriter::WriteAutoForVersionFive(int index) {
    const KFCurveKey& key = *mCurve.KeyGetPtr(index);
    const float nextLeftWord = key.GetDataFloat(eKFCurveNextLeftWord);
    const bool leadsToSlope =
        index < mCurve.KeyGetCount() - 1 && mCurve.KeyGetPtr(index + 1)->IsCubicWith(kTangeantUser);
    // In front of a key with slopes, the value that arrives there is spelled out with 'd' even
    // when it is 0.
    if (nextLeftWord == 0.0f && key.GetTangeantWeightMode() == 0 && !leadsToSlope) {
        mOza.FieldWriteCH('a');
        return;
    }
    mOza.FieldWriteCH('d');
    mOza.FieldWriteD(nextLeftWord);
    WriteWeights(key);
}

// Behind 'p' and 'q' the two numbers are auto amounts instead of slopes. The layout is the same
// for all four letters.
void KeyWriter::WriteSlopes(char letter, float leavingSlope, float arrivingSlope, const KFCurveKey& key) {
    mOza.FieldWriteCH(letter);
    mOza.FieldWriteD(leavingSlope);
    mOza.FieldWriteD(arrivingSlope);
    WriteWeights(key);
}

// The letter tells how many numbers follow: none for 'n', one for 'r' or 'l', and two for 'a', the
// right weight first. ReadWeights depends on that order.
void KeyWriter::WriteWeights(const KFCurveKey& key) {
    const bool isRightWeighted = key.GetTangeantWeightMode() & kWeightedRight;
    const bool isNextLeftWeighted = key.GetTangeantWeightMode() & kWeightedNextLeft;
    mOza.FieldWriteCH(isRightWeighted ? (isNextLeftWeighted ? 'a' : 'r') : (isNextLeftWeighted ? 'l' : 'n'));
    if (isRightWeighted)
        mOza.FieldWriteD(key.GetDataDouble(eKFCurveRightWeight));
    if (isNextLeftWeighted)
        mOza.FieldWriteD(key.GetDataDouble(eKFCurveNextLeftWeight));
}

void WriteExtrapolation(KOza& oza, const char* name, unsigned type, unsigned count) {
    if (type == 0 || (type == kExtrapolationConstant && count == 0))
        return;
    oza.FieldWriteBegin(name);
    oza.FieldWriteBlockBegin();
    oza.FieldWriteBegin("Type");
    // The number of the type is the position of its letter, so type 2 is written as 'R'. A number
    // past the table, such as 5, becomes '0'.
    oza.FieldWriteCH(type < std::size(kExtrapolationLetters) ? kExtrapolationLetters[type] : '0');
    oza.FieldWriteEnd();
    oza.FieldWriteI("Repetition", static_cast<int>(count));
    oza.FieldWriteBlockEnd();
    oza.FieldWriteEnd();
}

} // namespace

// Leaves the curve itself as it is, since slopes are only put into a copy. Without keys, no
// version, count or extrapolation is written, and the reader then takes both version and count as
// 0.
bool KFCurve::OzaStore(KOza* oza, bool defaultOnly, bool color, bool versionFive) {
    oza->FieldWriteD("Default", mValue);
    if (defaultOnly)
        return true;

    if (mKeyCount > 0) {
        oza->FieldWriteI("KeyVer", versionFive ? kBeforeClamping : kCurrentVersion);
        oza->FieldWriteI("KeyCount", mKeyCount);
        oza->FieldWriteBegin("Key");
        std::unique_ptr<KFCurve> fitted;
        // Goes on with the copy as soon as there is one: NeedsSlopes also looks at the key before,
        // which may just have been given slopes. The copy is made for the first key that needs it,
        // so most of the work is spared when none does.
        for (int index = 0; index < mKeyCount; ++index) {
            if (!NeedsSlopes(fitted ? *fitted : *this, index, versionFive))
                continue;
            if (!fitted)
                fitted.reset(Copy());
            fitted->KeyUseSlopes(index);
        }
        KeyWriter writer(*oza, fitted ? *fitted : *this, versionFive);
        for (int index = 0; index < mKeyCount; ++index)
            writer.WriteKey(index);
        oza->FieldWriteEnd();
        WriteExtrapolation(*oza, "Pre-Extrapolation", mPreExtrapolation.Type, mPreExtrapolation.Count);
        WriteExtrapolation(*oza, "Post-Extrapolation", mPostExtrapolation.Type, mPostExtrapolation.Count);
    }
    if (color) {
        oza->FieldWriteBegin("Color");
        for (const float component : mColor)
            oza->FieldWriteD(component);
        oza->FieldWriteEnd();
    }
    return true;
}

// Reading.

/// Reads the keys of one curve, in any version.
class KFCurve::KeyReader {
public:
    KeyReader(KFCurve& curve, KOza& oza, int version) : mCurve(curve), mOza(oza), mVersion(version) {}

    /// Reads up to so many keys of the open field. Keys that make no sense are left out.
    void ReadKeys(int keyCount);

    /// Gives keys of the oldest version the tangents that reproduce their shape.
    void ConvertOldKeys();

private:
    bool ReadKey(KFCurveKey& key);
    bool ReadTime(KFCurveKey& key);
    bool ReadValue(KFCurveKey& key);
    bool ReadShape(KFCurveKey& key);
    void ReadConstant(KFCurveKey& key);
    bool ReadTangeants(KFCurveKey& key);
    void ReadOldTangeants(KFCurveKey& key, char letter);
    void ConvertControlValues(KFCurveKey& key, char letter);
    void ReadTCB(KFCurveKey& key);
    void ReadWords(KFCurveKey& key);
    void ReadWeights(KFCurveKey& key);
    void ForgetArrivingWeight();
    float ReadFloat() { return static_cast<float>(mOza.FieldReadD()); }
    char ReadLetter(char absent);
    // False for the first key, so a true result also allows mPrevious to be used.
    bool HasPrevious(unsigned tangeantBits) const {
        return mPrevious && mPrevious->IsCubicWith(tangeantBits);
    }
    // Only binary files tell the type of a value. In others every type counts as a match, so
    // strays and absent values go unnoticed there.
    bool IsNext(char type) const { return !mOza.IsBinary() || mOza.FieldReadGetType() == type; }
    void KeepOnly(const KSdkVector<int>& kept);

    void ConvertArrivals();
    void ConvertAutoKey(int index);
    void ConvertDepartures();
    void ConvertTCBKeys();
    bool IsPlainAuto(int index) const {
        return mCurve.KeyGetInterpolation(index) == kCurveCubic &&
               mCurve.KeyGetTangeantMode(index) == kTangeantAuto;
    }
    bool IsTCB(int index) const { return mCurve.KeyGetPtr(index)->IsCubicWith(kTangeantTCB); }
    // The arriving slope is the one at the next key, not at this one. Arguments that are
    // derivatives of the curve are worked out before the key changes, so they still describe its
    // old shape.
    void SetSlopes(int index, unsigned mode, float leavingSlope, float arrivingSlope);

    KFCurve& mCurve;
    KOza& mOza;
    int mVersion;
    // The type of the first value in the key field. Every later key is expected to begin with a
    // value of this type, which is how ReadTime finds its place again.
    char mTimeType = 0;
    // Points into the curve's keys. KeepOnly moves these, so it must not be used from then on; the
    // conversions go by index instead.
    KFCurveKey* mPrevious = nullptr; ///< the key read before, whether or not it makes sense
    // The shape letter of the key before, or 0. It tells whether the words of that key are control
    // values, which its tangent mode doesn't show.
    char mPreviousLetter = 0;
};

void KFCurve::KeyReader::ReadKeys(int keyCount) {
    // The callbacks that heard of the new default value may have added keys.
    KFCurveModification modification(mCurve);
    mCurve.KeyClear();
    mTimeType = mOza.FieldReadGetType();

    // A key has three values at least, so a larger count is a damaged one.
    keyCount = std::min(keyCount, mOza.FieldReadGetRemain() / 3 + 1);
    if (!HasMemoryToEdit(keyCount))
        return;
    mCurve.InitBuffers(keyCount);
    KSdkVector<int> kept;
    // Also stops when the field runs out, so a count that is too large does no more than reserve
    // room.
    for (int index = 0; index < keyCount && mOza.FieldReadGetRemain() > 0; ++index) {
        KFCurveKey& key = *mCurve.AppendSlot();
        // ReadKey sets only what it finds, and even a rejected key serves as the previous one, so
        // each slot starts out with defined contents.
        key.Set(KTime(0), 0.0f, kCurveCubic, 0, 0.0f, 0.0f);
        // Times have to rise strictly, measured from the last key that was kept. Of the times 0,
        // 10, 10, 5, 20, the keys 0, 1 and 4 stay.
        if (ReadKey(key) && (kept.empty() || mCurve.KeyGetTime(kept.back()) < key.GetTime()))
            kept.push_back(index);
        mPrevious = &key;
    }
    // Keys are dropped only now, as reading relies on each key having its file neighbour right in
    // front of it.
    if (std::ssize(kept) < mCurve.mKeyCount)
        KeepOnly(kept);
}

// All three parts are read before any is judged. Joining the calls with && would leave the rest of
// a bad key unread, and the next key would start in the middle of it.
bool KFCurve::KeyReader::ReadKey(KFCurveKey& key) {
    const bool hasTime = ReadTime(key);
    const bool hasValue = ReadValue(key);
    const bool hasShape = ReadShape(key);
    return hasTime && hasValue && hasShape;
}

bool KFCurve::KeyReader::ReadTime(KFCurveKey& key) {
    // Values of another type than that of the first time are strays.
    while (!IsNext(mTimeType) && mOza.FieldReadGetRemain() > 0)
        mOza.FieldReadD();
    if (mOza.FieldReadGetRemain() == 0)
        return false;
    key.SetTime(mOza.FieldReadT());
    // The limits themselves are refused too.
    return key.GetTime() < kPlusInfinity && key.GetTime() > KTime(std::numeric_limits<std::int64_t>::min());
}

// Takes nothing when the type doesn't fit, so a shape letter that stands here can still be read.
bool KFCurve::KeyReader::ReadValue(KFCurveKey& key) {
    if (!IsNext('D') && !IsNext('F'))
        return false;
    key.SetValue(ReadFloat());
    return true;
}

bool KFCurve::KeyReader::ReadShape(KFCurveKey& key) {
    // Saved first, because the next line replaces it with this key's letter.
    const char previousLetter = mPreviousLetter;
    const char letter = mPreviousLetter = ReadLetter(0);
    switch (letter) {
    case 'C':
    case 'A':
    case 'Z':
        ReadConstant(key);
        return true;
    case 'L':
        // Up to version 4003, the auto key before gets a fixed amount for arriving here, in place
        // of the one it may have read for itself. ReadConstant does the same, and ReadTangeants
        // has the counterpart for an auto key behind a linear one.
        key.SetInterpolation(kCurveLinear);
        if (mVersion <= kBeforeConstantModes && HasPrevious(kTangeantAuto))
            mPrevious->SetDataFloat(eKFCurveNextLeftWord, 100.0f);
        return true;
    case 'U':
        return ReadTangeants(key);
    case 'H':
    case 'B':
    case 'I':
    case 'O':
    case 'R':
    case 'T':
        ReadOldTangeants(key, letter);
        // Comes after ReadOldTangeants, which has just put this key's arriving control value into
        // the key before. A previous letter also means that there is a previous key.
        if (previousLetter == 'B')
            ConvertControlValues(key, letter);
        return true;
    default:
        return false;
    }
}

void KFCurve::KeyReader::ReadConstant(KFCurveKey& key) {
    key.SetInterpolation(kCurveConstant);
    if (mVersion > kBeforeConstantModes)
        key.SetConstantMode(ReadLetter('s') == 'n' ? kConstantNext : kConstantStandard);
    else if (HasPrevious(kTangeantAuto))
        mPrevious->SetDataFloat(eKFCurveNextLeftWord, 100.0f);
}

bool KFCurve::KeyReader::ReadTangeants(KFCurveKey& key) {
    const bool isOld = mVersion <= kBeforeConstantModes;
    // Either case is accepted. Where a binary file has no letter, the key is an auto one.
    const char letter = ozaplugins_200602_KBaselib::kToLower(ReadLetter('a'));
    switch (letter) {
    case 'a':
        key.SetTangeantMode(kTangeantAuto);
        if (mVersion > kBeforeWeights)
            ForgetArrivingWeight();
        // The counterpart of the 100 in ReadShape, with the opposite sign as it is for the leaving
        // side.
        if (isOld && mPrevious && mPrevious->GetInterpolation() == kCurveLinear)
            key.SetDataFloat(eKFCurveRightWord, -100.0f);
        if (isOld && HasPrevious(kTangeantUser))
            mPrevious->SetDataFloat(eKFCurveNextLeftWord, 0.0f);
        if (mVersion == kAutoWithAmount)
            key.SetDataFloat(eKFCurveNextLeftWord, ReadFloat());
        break;
    case 'd':
        key.SetTangeantMode(kTangeantAuto);
        key.SetDataFloat(eKFCurveNextLeftWord, ReadFloat());
        if (mVersion > kBeforeWeights) {
            ForgetArrivingWeight();
            ReadWeights(key);
        }
        break;
    case 'p': {
        key.SetTangeantMode(kTangeantAuto);
        ReadWords(key);
        // The key has already been appended to the curve, so it is the last one, and its neighbour
        // in front is there to be asked.
        const int index = mCurve.KeyGetCount() - 1;
        // The two amounts of an unbroken key cancel out: 30 and -30 add up to 0, while 30 and -20
        // leave 10 and make it a broken one. The first key has no arriving side to compare.
        if (mPrevious && std::fabs(mCurve.KeyGetLeftAuto(index) + mCurve.KeyGetRightAuto(index)) > 0.001f)
            key.SetBreak(true);
        ReadWeights(key);
        break;
    }
    case 'q':
        key.SetTangeantMode(kTangeantAutoBreak);
        ReadWords(key);
        ReadWeights(key);
        break;
    case 's':
    case 'b':
        key.SetTangeantMode(letter == 's' ? kTangeantUser : kTangeantUserBreak);
        ReadWords(key);
        // In the oldest versions an unbroken auto key takes the slope that arrives here from this
        // key's leaving slope: after 's' with 2 and 5, the key before gets 2.
        if (mVersion <= kBeforeSlopePairs && HasPrevious(kTangeantAuto) && !mPrevious->GetBreak())
            mPrevious->SetDataFloat(eKFCurveNextLeftWord, key.GetDataFloat(eKFCurveRightWord));
        if (mVersion > kBeforeWeights)
            ReadWeights(key);
        // Returns past the clamp letter, which is written for auto forms only. Reading one here
        // would take a value from the next key.
        return true;
    case 't':
        ReadTCB(key);
        return true;
    default:
        return false;
    }
    if (mVersion > kBeforeClamping && ReadLetter('n') == 'c')
        key.SetTangeantMode(key.GetTangeantMode() | kTangeantClamp);
    return true;
}

void KFCurve::KeyReader::ReadTCB(KFCurveKey& key) {
    // Read in separate statements, because C++ doesn't fix the order in which the arguments of a
    // call are evaluated.
    const float tension = ReadFloat();
    const float continuity = ReadFloat();
    const float bias = ReadFloat();
    key.SetTCB(key.GetTime(), key.GetValue(), tension, continuity, bias);
}

void KFCurve::KeyReader::ReadWords(KFCurveKey& key) {
    key.SetDataFloat(eKFCurveRightWord, ReadFloat());
    key.SetDataFloat(eKFCurveNextLeftWord, ReadFloat());
}

void KFCurve::KeyReader::ReadWeights(KFCurveKey& key) {
    const char letter = ReadLetter('n');
    if (letter == 'a' || letter == 'r') {
        key.SetTangeantWeightMode(kWeightedRight, kWeightedRight);
        key.SetDataDouble(eKFCurveRightWeight, ReadFloat());
    }
    if (letter == 'a' || letter == 'l') {
        key.SetTangeantWeightMode(kWeightedNextLeft, kWeightedNextLeft);
        key.SetDataDouble(eKFCurveNextLeftWeight, ReadFloat());
    }
}

/// The short auto forms say that the segment before arrives without a weight. A TCB key has its bias there.
void KFCurve::KeyReader::ForgetArrivingWeight() {
    if (!mPrevious || mPrevious->IsCubicWith(kTangeantTCB))
        return;
    mPrevious->SetTangeantWeightMode(0, kWeightedNextLeft);
    mPrevious->SetDataDouble(eKFCurveNextLeftWeight, kDefaultWeight);
}

/// The next letter, or the given one where a binary file has a value of another type.
char KFCurve::KeyReader::ReadLetter(char absent) { return IsNext('C') ? mOza.FieldReadCH() : absent; }

// The oldest keys hold the slope or control value that arrives at them, which now belongs to the key before.

void KFCurve::KeyReader::ReadOldTangeants(KFCurveKey& key, char letter) {
    if (letter == 'T')
        return ReadTCB(key);
    const char tangeant = mOza.FieldReadCH();
    if (tangeant == 'A' || tangeant == 'a') {
        key.SetTangeantMode(kTangeantAuto);
        return;
    }
    const bool isBroken = tangeant == 'B' || tangeant == 'b';
    // The arriving value comes first, and a broken key has a second one for leaving. 'B' with 1
    // and 4 arrives with 1 and leaves with 4; an unbroken key uses its one number for both.
    const float arriving = ReadFloat();
    key.SetTangeantMode(isBroken ? kTangeantUserBreak : kTangeantUser);
    key.SetDataFloat(eKFCurveRightWord, isBroken ? ReadFloat() : arriving);
    if (mPrevious && !mPrevious->IsCubicWith(kTangeantTCB))
        mPrevious->SetDataFloat(eKFCurveNextLeftWord, arriving);
}

/// Turns the control values of the segment before the key into slopes.
void KFCurve::KeyReader::ConvertControlValues(KFCurveKey& key, char letter) {
    // A control value lies a third of the segment away from its key, hence the factor 3. From
    // value 10 with control value 12 over 1.5 seconds, the slope is 3 * 2 / 1.5 = 4. Keys that
    // don't rise in time get 0 instead of a division by zero.
    const double duration = GetSecondsBetween(mPrevious->GetTime(), key.GetTime());
    const auto getSlope = [duration](double rise) {
        return duration > 0.0 ? static_cast<float>(3.0 * rise / duration) : 0.0f;
    };
    if (mPrevious->HasUserSlopes())
        mPrevious->SetDataFloat(eKFCurveRightWord,
                                getSlope(mPrevious->GetDataFloat(eKFCurveRightWord) - mPrevious->GetValue()));
    // Only another 'B' key with slopes of its own has supplied a control value for this end.
    // Otherwise the segment arrives flat, whatever the word held.
    const bool hasControlValue = letter == 'B' && key.HasUserSlopes();
    mPrevious->SetDataFloat(
        eKFCurveNextLeftWord,
        hasControlValue ? getSlope(key.GetValue() - mPrevious->GetDataFloat(eKFCurveNextLeftWord)) : 0.0f);
}

/// Removes all other keys at once. Those after a removed key keep the tangent that arrives at them.
void KFCurve::KeyReader::KeepOnly(const KSdkVector<int>& kept) {
    KSdkVector<std::pair<int, KFCurveTangeantInfo>> arrivals;
    const auto finiteOrZero = [](float value) { return std::isfinite(value) ? value : 0.0f; };
    for (int index = 1; index < std::ssize(kept); ++index) {
        // Right behind its old neighbour a key still finds its tangent there. With 0, 1 and 4
        // kept, only the last needs it carried over, and it is asked for while the removed keys
        // are still in place.
        if (kept[index] - kept[index - 1] == 1)
            continue;
        KFCurveTangeantInfo left = mCurve.KeyGetLeftDerivativeInfo(kept[index]);
        left.Derivative = finiteOrZero(left.Derivative);
        left.Auto = finiteOrZero(left.Auto);
        arrivals.emplace_back(index, left);
    }

    mCurve.CallbackAddEvent(kCurveKeyRemoved, mCurve.mKeyCount - 1);
    mCurve.mKeyCount = static_cast<int>(kept.size());
    // A kept key never moves towards the end, since kept[index] is at least index. Going forwards
    // thus overwrites no key that is still to be copied.
    for (int index = 0; index < mCurve.mKeyCount; ++index)
        *mCurve.KeyGetPtr(index) = mCurve.KeyGet(kept[index]);
    for (const auto& [index, left] : arrivals)
        mCurve.KeyRestoreLeftDerivativeInfo(index, left);
}

void KFCurve::KeyReader::SetSlopes(int index, unsigned mode, float leavingSlope, float arrivingSlope) {
    KFCurveKey& key = *mCurve.KeyGetPtr(index);
    key.SetInterpolation(kCurveCubic);
    key.SetTangeantMode(mode);
    key.SetDataFloat(eKFCurveRightWord, leavingSlope);
    key.SetDataFloat(eKFCurveNextLeftWord, arrivingSlope);
}

// Runs once all keys are read, as each step looks at neighbours on both sides. The steps build on
// each other: departures are judged by which keys are still auto after the arrivals, and TCB keys
// by which neighbours have slopes by then.
void KFCurve::KeyReader::ConvertOldKeys() {
    if (mCurve.mKeyCount == 0)
        return;
    // The last key becomes a plain auto one whatever was read, so the steps below can count on
    // that.
    KFCurveKey& last = *mCurve.KeyGetPtr(mCurve.mKeyCount - 1);
    last.SetInterpolation(kCurveCubic);
    last.SetTangeantMode(kTangeantAuto);
    ConvertArrivals();
    ConvertDepartures();
    ConvertTCBKeys();
}

/// Keys that took the slope that arrives at them from the key before get slopes of their own.
void KFCurve::KeyReader::ConvertArrivals() {
    // Goes backwards so that the key in front still has the kind it had in the file, while the key
    // behind is already converted. Forwards, a key that was just given slopes would make the next
    // auto key follow, and so on through a whole run.
    for (int index = mCurve.mKeyCount - 1; index >= 1; --index) {
        KFCurveKey& key = *mCurve.KeyGetPtr(index);
        const bool isUser = key.GetInterpolation() == kCurveCubic && key.GetTangeantMode() == kTangeantUser;
        if (IsPlainAuto(index)) {
            ConvertAutoKey(index);
        } else if (isUser && IsTCB(index - 1)) {
            key.SetTangeantMode(kTangeantUserBreak);
        } else if (key.GetInterpolation() == kCurveLinear && IsTCB(index - 1)) {
            const float slope = mCurve.KeyGetRightDerivative(index);
            SetSlopes(index, kTangeantUserBreak, slope, slope);
        }
    }
}

void KFCurve::KeyReader::ConvertAutoKey(int index) {
    const int last = mCurve.mKeyCount - 1;
    const KFCurveKey& previous = *mCurve.KeyGetPtr(index - 1);
    float arrivingSlope = 0.0f;
    // The slope at the far end of the segment: the chord when the next key is the last one,
    // otherwise the slope with which the next key leaves. The last key has no such segment and
    // keeps 0.
    if (index + 1 == last)
        arrivingSlope = static_cast<float>(GetChord(mCurve, index));
    else if (index < last)
        arrivingSlope = mCurve.KeyGetRightDerivative(index + 1);

    // Leaves with the same slope that arrives, so the curve passes through without a corner.
    if (previous.HasUserSlopes()) {
        SetSlopes(index, kTangeantUser, previous.GetDataFloat(eKFCurveNextLeftWord), arrivingSlope);
    } else if (IsTCB(index - 1)) {
        KFCurveKey& key = *mCurve.KeyGetPtr(index);
        // The key first takes over the TCB values of the one in front, so that its left derivative
        // below is worked out with them. The last key stays a TCB key; others turn that derivative
        // into their leaving slope.
        key.SetTCB(key.GetTime(), key.GetValue(), previous.GetDataFloat(eKFCurveTension),
                   previous.GetDataFloat(eKFCurveContinuity), previous.GetDataFloat(eKFCurveBias));
        if (index < last)
            SetSlopes(index, kTangeantUser, mCurve.KeyGetLeftDerivative(index), arrivingSlope);
    } else if (previous.GetInterpolation() == kCurveConstant) {
        SetSlopes(index, kTangeantUser, 0.0f, arrivingSlope);
    }
}

/// An auto key before a key of another kind gets the slopes that it had.
void KFCurve::KeyReader::ConvertDepartures() {
    // In a run of auto keys only the last one changes: of auto, auto, linear, the second gets
    // slopes and the first still sees it as auto when its turn comes.
    for (int index = 0; index < mCurve.mKeyCount - 1; ++index)
        if (IsPlainAuto(index) && !IsPlainAuto(index + 1))
            SetSlopes(index, kTangeantUser, mCurve.KeyGetRightDerivative(index),
                      mCurve.KeyGetRightDerivative(index + 1));
}

/// A TCB key after a key with slopes becomes one of that kind.
void KFCurve::KeyReader::ConvertTCBKeys() {
    // Goes backwards so that only the first TCB key of a run changes. Forwards, its new slopes
    // would make the next one match as well.
    for (int index = mCurve.mKeyCount - 2; index >= 1; --index) {
        if (!IsTCB(index) || !mCurve.KeyGetPtr(index - 1)->HasUserSlopes())
            continue;
        // Both slopes are worked out before SetSlopes overwrites the words that hold the TCB
        // values.
        const float leavingSlope = mCurve.KeyGetRightDerivative(index);
        const float arrivingSlope = IsTCB(index + 1)
                                        ? mCurve.KeyGetLeftDerivative(index + 1)
                                        : mCurve.GetTCBLeftSlope(index + 1, *mCurve.KeyGetPtr(index));
        SetSlopes(index, kTangeantUserBreak, leavingSlope, arrivingSlope);
    }
}

void KFCurve::ReadExtrapolation(KOza& oza, const char* name, Extrapolation& extrapolation) {
    if (!oza.FieldReadBegin(name))
        return;
    if (oza.FieldReadBlockBegin()) {
        const char letter = oza.FieldReadCH("Type", kExtrapolationLetters[0]);
        const char* const found =
            std::find(std::begin(kExtrapolationLetters), std::end(kExtrapolationLetters), letter);
        const bool isKnown = found != std::end(kExtrapolationLetters);
        // The letter's position is the type, so 'M' gives 3, and an unknown letter gives 0.
        SetExtrapolation(extrapolation.Type,
                         isKnown ? static_cast<unsigned>(found - kExtrapolationLetters) : 0);
        SetExtrapolation(extrapolation.Count, static_cast<unsigned>(oza.FieldReadI("Repetition", 0)));
        oza.FieldReadBlockEnd();
    }
    oza.FieldReadEnd();
}

// Without the field the curve stays untouched and the result is false.
bool KFCurve::OzaRetrieve(KOza* oza, bool defaultOnly, bool color) {
    return oza->FieldReadBegin("Default") && OzaInternalRetrieve(oza, defaultOnly, color);
}

// Expects the field "Default" to be open already, and closes it after reading the value.
bool KFCurve::OzaInternalRetrieve(KOza* oza, bool defaultOnly, bool color) {
    CallbackEnable(false);
    KeyClear();
    SetValue(static_cast<float>(oza->FieldReadD()));
    oza->FieldReadEnd();

    if (!defaultOnly) {
        // An absent version counts as 0 and so as the oldest form, which is converted below.
        const int version = oza->FieldReadI("KeyVer", 0);
        const int keyCount = oza->FieldReadI("KeyCount", 0);
        KeyReader reader(*this, *oza, version);
        if (keyCount != 0) {
            if (oza->FieldReadBegin("Key")) {
                reader.ReadKeys(keyCount);
                oza->FieldReadEnd();
            }
            ReadExtrapolation(*oza, "Pre-Extrapolation", mPreExtrapolation);
            ReadExtrapolation(*oza, "Post-Extrapolation", mPostExtrapolation);
        }
        if (color)
            oza->FieldReadFn("Color", mColor, mColor, 3);
        // A curve stored without keys comes here too, with version 0, and ConvertOldKeys returns
        // at once.
        if (version <= kBeforeSlopePairs)
            reader.ConvertOldKeys();
    }
    CallbackClear();
    CallbackEnable(true);
    return true;
}

// Looks for the field before it creates anything, so a null result leaves no curve behind. If no
// curve can be created, the field is still closed, and later reads find their place.
KFCurve* KFCurveCreate(KOza* oza, KFCurve* curve, bool defaultOnly, bool color) {
    if (!oza->FieldReadBegin("Default"))
        return nullptr;
    if (!curve)
        curve = KFCurveCreate();
    if (curve)
        curve->OzaInternalRetrieve(oza, defaultOnly, color);
    else
        oza->FieldReadEnd();
    return curve;
}

KFCurve* KFCurveCreate(KOza* oza, bool defaultOnly, bool color) {
    return KFCurveCreate(oza, nullptr, defaultOnly, color);
}

} // namespace ozaplugins_200602_KFCurve
