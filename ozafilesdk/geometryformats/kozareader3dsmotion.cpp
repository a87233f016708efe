/*
 * Turns the key tracks of a 3DS file into the default values and animation curves of a node. Each
 * creating method collects the keys in rising order of time, converts their values to the axes of
 * the scene and takes the first one as the default. Animate then writes the keys to the curves and
 * filters them. Turns go through AddUpTurns in between, because the file tells them relative to
 * one another. The curves are looked up in the node's current take, so BeginTake has to come
 * before the other methods.
 */
#include "kbaselib/ktrigonometry.h"
#include "kfcurve/kfcurvefilterkeyreducer.h"
#include "kfcurve/kfcurvefilterunroll.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/geometryformats/kozareader3ds.h"
#include "ozafilesdk/nodes/kozanode.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

/// A key of up to three curves at once.
struct Key {
    KTime Time;
    KOzaVector4 Value{};
    float Tension = 0.0f;
    float Continuity = 0.0f;
    float Bias = 0.0f;
};
using Keys = KSdkVector<Key>;
using Curves = std::span<KFCurve* const>;

/// Those of a node's place, in its current take.
struct TransformCurves {
    explicit TransformCurves(const KOzaNode& node) {
        node.GetCurrentTakeNode()->GetKFCurveNode()->GetTransformCurves(T, R, S);
    }
    KFCurve* T[3] = {};
    KFCurve* R[3] = {};
    KFCurve* S[3] = {};
};

/// The keys of a track that come later than all before them. Each value is converted in its turn.
template <typename Value, typename Convert> Keys CollectKeys(const KTrack3ds<Value>& track, Convert convert) {
    Keys keys;
    std::int32_t lastFrame = 0;
    for (std::uint32_t i = 0; i < track.KeyCount; ++i) {
        const keyheader3ds& header = track.Keys[i];
        const auto frame = static_cast<std::int32_t>(header.time);
        // The first key is taken at any frame; later ones need a higher frame than the last one
        // kept. Frames 0, 10, 10, 5, 20 thus give keys at 0, 10 and 20.
        if (!keys.empty() && frame <= lastFrame)
            continue;
        lastFrame = frame;
        // A parameter counts only if its flag is set in the key's header; otherwise it is 0,
        // whatever the field holds.
        const auto get = [&](keyflags3ds flag, float value) { return header.flags & flag ? value : 0.0f; };
        keys.push_back({GetFrameTime3ds(frame), convert(track.Values[i]),
                        get(KeyUsesTension3ds, header.tension), get(KeyUsesCont3ds, header.continuity),
                        get(KeyUsesBias3ds, header.bias)});
    }
    return keys;
}

/// A channel that the node's take lacks is left out.
void Animate(Curves curves, const Keys& keys, bool reducesKeys, bool areAngles = false) {
    // One missing curve is enough to leave the other axes untouched too.
    if (std::ranges::count(curves, nullptr) > 0)
        return;
    const int keyCount = static_cast<int>(keys.size());
    for (std::size_t axis = 0; axis < curves.size(); ++axis) {
        KFCurve& curve = *curves[axis];
        curve.KeyModifyBegin();
        // The buffer gets its final size first, since the loop sets the keys by index.
        curve.ResizeKeyBuffer(keyCount);
        for (int i = 0; i < keyCount; ++i) {
            const Key& key = keys[i];
            curve.KeySetTCB(i, key.Time, static_cast<float>(key.Value[axis]), key.Tension, key.Continuity,
                            key.Bias);
        }
        curve.KeyModifyEnd();
    }

    // The filters want an array of pointers. It has room for three, and a single curve leaves two
    // null. The reducer is told the true count, but the unrolling is always told three, so angles
    // need three curves.
    std::array<KFCurve*, 3> filtered{};
    std::ranges::copy(curves, filtered.begin());
    if (areAngles) {
        // Angles taken from matrices may jump by a whole turn between keys, say from 179 to -179
        // degrees. Unrolling comes before the reduction, so that the reducer sees curves without
        // such jumps.
        KFCurveFilterUnroll unroll;
        unroll.SetTestForPath(true);
        unroll.SetQualityTolerance(0.25);
        unroll.Apply(filtered.data(), 3);
    }
    if (reducesKeys) {
        KFCurveFilterKeyReducer reducer;
        reducer.SetPrecision(1.0);
        reducer.Apply(filtered.data(), static_cast<int>(curves.size()));
    }
}

/// A turn, as the axis and behind it the angle in radians.
KOzaVector4 ToTurn(const kfrotkey3ds& key) {
    // The file's Z axis becomes Y, and its Y axis becomes -Z. The angle goes in only after the
    // normalizing, which so works on the axis alone.
    KOzaVector4 turn(key.x, key.z, -key.y, 0);
    turn.Normalize();
    // The change of axes is itself a rotation and keeps the sense of a turn; the minus alone
    // reverses it.
    turn[3] = -key.angle;
    return turn;
}

/// From turns, each relative to the one before, to angles. Angles tell no more than half a turn between two
/// keys, so larger turns get keys in between.
Keys AddUpTurns(const Keys& turns) {
    // A turn of 300 degrees gives 300 / 120 = 2.5, so 3 steps of 100 degrees, each well below the
    // half turn that angles can tell. The limit on the steps is applied before the cast to int, so
    // a huge angle neither overflows nor makes endless keys.
    constexpr double kLargestStep = 120.0 * kDegreesToRadians;
    constexpr double kMostSteps = 1001.0;
    Keys keys;
    KgeQuaternion rotation;
    for (const Key& turn : turns) {
        const double angle = std::abs(turn.Value[3]);
        // The first turn is the orientation to start from. No key lies before it, so there is
        // nothing to put keys in between.
        const bool isSplit = !keys.empty() && angle >= 180.0 * kDegreesToRadians;
        const int steps =
            isSplit ? static_cast<int>(std::min(std::ceil(angle / kLargestStep), kMostSteps)) : 1;
        // A quaternion holds half the angle: a step of 100 degrees uses the sine and cosine of 50.
        const auto [sine, cosine] = KmSinCos(turn.Value[3] / steps / 2);
        const KgeQuaternion step = {turn.Value[0] * sine, turn.Value[1] * sine, turn.Value[2] * sine, cosine};

        const KTime start = keys.empty() ? turn.Time : keys.back().Time;
        for (int i = 1; i <= steps; ++i) {
            KmQQ(rotation, step, rotation);
            // Rounding errors would otherwise add up over the turns, as each result is the start
            // of the next product.
            KVNNormalize(rotation, rotation, 4);
            // The last step keeps the turn's own time and parameters; those before it are evenly
            // spaced, with parameters of 0. From frame 0 to 30 in 3 steps, the keys lie at 10, 20
            // and 30.
            Key key =
                i == steps ? turn : Key{KTime(start.GetTicks() + (turn.Time - start).GetTicks() / steps * i)};
            KgeRMatrix matrix;
            KmQtoR(matrix, rotation);
            KmRtoVXYZ(key.Value, matrix);
            keys.push_back(key);
        }
    }
    return keys;
}

/// The same for values that always have a key: where they stand still, it is at time 0.
template <typename Value, typename Convert>
Keys CollectValues(const KTrack3ds<Value>& track, bool isMoving, Convert convert) {
    Keys keys = CollectKeys(track, convert);
    // The track needs at least one key here, as front() has no meaning for an empty list. The
    // single key left also loses its tension, continuity and bias.
    if (!isMoving)
        keys = {{KTime(), keys.front().Value}};
    return keys;
}

} // namespace

void KOzaReader3DS::BeginTake(KOzaNode& node) {
    node.CreateTakeNode(kTakeName);
    node.SetCurrentTakeNode(kTakeName);
}

void KOzaReader3DS::CreateTransDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<point3ds>& track) {
    const Keys keys = CollectKeys(track, [this](const point3ds& point) { return ToScene(point); });
    node.SetDefaultT(keys.empty() ? KOzaVector4(0, 0, 0, 1) : keys.front().Value);
    if (IsMoving(track))
        Animate(TransformCurves(node).T, keys, ReducesKeys());
}

void KOzaReader3DS::CreateRotDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<kfrotkey3ds>& track) {
    // The sum begins without rotation, so the first key's turn is already the absolute orientation
    // that serves as the default.
    const Keys keys = AddUpTurns(CollectKeys(track, ToTurn));
    node.SetDefaultR(keys.empty() ? KOzaVector4(0, 0, 0, 1) : keys.front().Value);
    if (IsMoving(track))
        Animate(TransformCurves(node).R, keys, ReducesKeys(), true);
}

void KOzaReader3DS::CreateScaleDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<point3ds>& track) {
    // Scaling has no direction along its axis, so Y and Z change places without a minus: (1, 2, 3)
    // becomes (1, 3, 2).
    const Keys keys =
        CollectKeys(track, [](const point3ds& scale) { return KOzaVector4(scale.x, scale.z, scale.y, 1); });
    node.SetDefaultS(keys.empty() ? KOzaVector4(1, 1, 1, 1) : keys.front().Value);
    if (IsMoving(track))
        Animate(TransformCurves(node).S, keys, ReducesKeys());
}

void KOzaReader3DS::CreateColorDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<fcolor3ds>& track) {
    KOzaLight* light = node.GetLight();
    if (!light)
        return;
    const Keys keys = CollectValues(track, IsMoving(track), [](const fcolor3ds& color) {
        return KOzaVector4(color.r, color.g, color.b, 1);
    });
    const KOzaVector4& first = keys.front().Value;
    light->SetDefaultColor({first[0], first[1], first[2], 1.0});
    KOzaTakeNode& take = *node.GetCurrentTakeNode();
    // The temporary array lives until the call returns, so the span that Animate gets stays valid
    // throughout.
    Animate(std::array{take.GetColorR(), take.GetColorG(), take.GetColorB()}, keys, ReducesKeys());
}

/// Answers the first value.
double KOzaReader3DS::AnimateNumber(KFCurve* curve, const KTrack3ds<float>& track) const {
    const Keys keys =
        CollectValues(track, IsMoving(track), [](float value) { return KOzaVector4(value, 0, 0, 1); });
    // If the take lacks the curve, Animate does nothing, yet the caller still gets the first value
    // for its default.
    Animate({&curve, 1}, keys, ReducesKeys());
    return keys.front().Value[0];
}

void KOzaReader3DS::CreateScalarDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<float>& coneAngles) {
    if (KOzaLight* light = node.GetLight())
        light->SetDefaultConeAngle(AnimateNumber(node.GetCurrentTakeNode()->GetLightConeAngle(), coneAngles));
}

void KOzaReader3DS::CreateFOVDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<float>& track) {
    if (KOzaCamera* camera = node.GetCamera())
        camera->SetDefaultFieldOfView(
            AnimateNumber(node.GetCurrentTakeNode()->GetCameraFieldOfView(), track));
}

void KOzaReader3DS::CreateRollDataFrom3DSAnim(KOzaNode& node, const KTrack3ds<float>& track) {
    if (KOzaCamera* camera = node.GetCamera())
        camera->SetDefaultRoll(AnimateNumber(node.GetCurrentTakeNode()->GetCameraRoll(), track));
}

} // namespace ozaplugins_200602
