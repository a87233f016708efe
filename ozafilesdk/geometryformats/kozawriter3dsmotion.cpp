/*
 * Turns lights and cameras into the still objects of the file, and the nodes into motion records
 * with one key for each frame. The node converters size a record, number its keys and fill what
 * curves alone tell, such as colours, cone angles and fields of view; AddMover then queues it in
 * mMovers. ExportMotion has to follow them all: it samples positions, rotations, scales, camera
 * rolls and targets through SampleFrame, and then puts the finished records into mDatabase. A
 * rotation key holds the difference from the frame before, so the frames must be sampled in
 * ascending order.
 */
#include "kbaselib/ktrigonometry.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/geometryformats/kozawriter3ds.h"

#include <cmath>
#include <numeric>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr unsigned kMostNodes = 32768;

/// Readers could not undo a scaling of 0.
point3ds ConvSQvto3DS(const KOzaVector4& S) {
    constexpr double kNothing = 0.00001;
    // Only a scaling that is close to 0 on all three axes is replaced. One flat axis, as in (0, 1,
    // 1), goes through unchanged.
    if (std::abs(S[0]) < kNothing && std::abs(S[1]) < kNothing && std::abs(S[2]) < kNothing)
        return {1, 1, 1};
    // Y and Z trade places as for points, but without a change of sign, since a scale factor has
    // no direction.
    return {static_cast<float>(S[0]), static_cast<float>(S[2]), static_cast<float>(S[1])};
}

/// The turn that leads from one rotation to the next, the shorter way round.
kfrotkey3ds ConvRQvto3DS(const KgeQuaternion& last, const KgeQuaternion& next) {
    constexpr double kNoTurn = 1e-9;
    // The conjugate of a unit quaternion is its inverse, so the product below is what remains of
    // the next rotation once the last one is undone.
    KgeQuaternion turn = {-last.x, -last.y, -last.z, last.w};
    KmQQ(turn, next, turn);
    const double sine = KVNLength(turn, 3);
    // The vector part has the length of the sine of half the angle. Near 0 there is no axis to
    // divide out, so the key gets a turn of 0 about a fixed axis.
    if (sine < kNoTurn)
        return {0, -1, 0, 0};
    // A quaternion and its negative are the same rotation. Flipping to w >= 0 keeps the turn
    // within 180 degrees: 270 degrees about X has w = -0.707 and sine 0.707, so the sign is -1,
    // the arctangent gives 45 degrees, and the key becomes -90 degrees about (-1, 0, 0).
    const double sign = turn.w < 0 ? -1 : 1;
    const double factor = sign / sine;
    // The angle comes first, in radians and negated; the axis follows in the file's axes as (x,
    // -z, y).
    return {static_cast<float>(-2 * KmAtan2(sine, sign * turn.w)), static_cast<float>(turn.x * factor),
            static_cast<float>(-turn.z * factor), static_cast<float>(turn.y * factor)};
}

void NumberKeys(std::uint32_t keyCount, std::initializer_list<keyheader3ds*> tracks) {
    for (keyheader3ds* keys : tracks)
        for (std::uint32_t frame = 0; frame < keyCount; ++frame) {
            // Key times count frames, so key n belongs to frame n and a track has no gaps.
            keys[frame].time = frame;
            keys[frame].flags = KeyUsesTension3ds | KeyUsesCont3ds | KeyUsesBias3ds;
        }
}

/// How far a camera is rolled, in degrees, from where programs hold it upright. One that looks straight up or
/// down is not.
double GetRollOfNode(const KOzaXMatrix& global) {
    KgeRMatrix rotation;
    KmQtoR(rotation, global.GetQ());
    // The third axis points sideways from the view, whatever its variable is called. Without
    // rotation, look is (1, 0, 0) and side becomes (0, 0, 1), the same as that axis, so the roll
    // is atan2(0, 1) = 0.
    const double* look = rotation[0];
    const double* up = rotation[2];
    const double upright[] = {0, 1, 0};
    double side[3];
    KVNCross(side, look, upright);
    // The side vector needs no normalizing: it shrinks as the view tilts, but the part of upright
    // across the view shrinks just as much, and the arctangent uses only their ratio. Looking
    // straight up or down makes it vanish, and no roll can be told.
    return KVNLength(side, 3) > kRoundingRest
               ? KmAtan2(KVNDot(up, upright, 3), KVNDot(up, side, 3)) * kRadiansToDegrees
               : 0.0;
}

} // namespace

// What a frame shows.

double KOzaWriter3DS::GetValue(const KFCurve* curve, KTime time, double stillValue) const {
    // A curve without keys counts as no curve, and a scene without animation ignores curves
    // altogether.
    return mHasAnimation && curve && curve->KeyGetCount() > 0 ? curve->Evaluate(time) : stillValue;
}

/// The angle in degrees between the sides of the picture. Which value tells it is the camera's choice.
double KOzaWriter3DS::GetFieldOfView(const KOzaNode& node, KTime time) const {
    const KOzaCamera& camera = *node.GetCamera();
    KOzaTakeNode& take = *node.GetCurrentTakeNode();
    const KOzaCamera::ECameraApertureMode mode = camera.GetApertureMode();
    // With both angles given, the horizontal one is already what the file wants.
    if (mode == KOzaCamera::eHorizontalAndVertical)
        return GetValue(take.GetCameraFieldOfViewX(), time, camera.GetDefaultFieldOfViewX());
    if (mode == KOzaCamera::eFocalLength)
        return camera.ComputeFieldOfView(
            GetValue(take.GetCameraFocalLength(), time, camera.GetDefaultFocalLength()));

    const double angle = GetValue(take.GetCameraFieldOfView(), time, camera.GetDefaultFieldOfView());
    if (mode == KOzaCamera::eHorizontal)
        return angle;
    // What is left is taken as a vertical angle and widened by the shape of the picture. With 90
    // degrees, no squeeze and an aperture of 4 by 3, tan(45) * 4/3 gives a half angle of 53.13, so
    // 106.26 degrees in all.
    const double aspect = camera.GetSqueezeRatio() * camera.GetApertureWidth() / camera.GetApertureHeight();
    return 2 * kRadiansToDegrees * KmAtan(KmTan(angle / 2 * kDegreesToRadians) * aspect);
}

double KOzaWriter3DS::GetRoll(KOzaNode& node, KTime time) const {
    const double roll =
        GetValue(node.GetCurrentTakeNode()->GetCameraRoll(), time, node.GetCamera()->GetRoll());
    // A camera with a target gives only its own roll. Without one, the roll that lies in its
    // global rotation is added, because the file keeps just a position, a target and a roll.
    return node.GetTarget() ? roll : roll + GetRollOfNode(node.GetGlobalFromCurrentTake(time));
}

/// Where a camera or a spot light looks, as seen from a bearer.
KOzaVector4 KOzaWriter3DS::GetTargetPoint(KOzaNode& node, KOzaNode* bearer, KTime time) const {
    if (KOzaNode* target = node.GetTarget())
        return GetTransform(*target, bearer, time).GetT();

    // Without a target, a camera looks along its X axis, and a light against its Y axis.
    const KOzaXMatrix transform = GetTransform(node, bearer, time);
    // Scaling is dropped so that the point stays 10 units away; a node scaled by 3 would otherwise
    // push it out to 30.
    KOzaXMatrix rigid;
    rigid.SetTQS(transform.GetT(), transform.GetQ(), {1, 1, 1, 1});
    return rigid.MultT(node.GetCamera() ? KOzaVector4(10, 0, 0, 1) : KOzaVector4(0, -10, 0, 1));
}

// Objects, as they stand at the start.

KRecord3ds<light3ds> KOzaWriter3DS::ConvOmnilightQvto3DS(KOzaNode& node) const {
    auto record = NewRecord3ds<light3ds>(InitLight3ds);
    ConvLight(node, *record);
    return record;
}

KRecord3ds<light3ds> KOzaWriter3DS::ConvSpotlightQvto3DS(KOzaNode& node) const {
    auto record = NewRecord3ds<light3ds>(InitSpotlight3ds);
    ConvLight(node, *record);
    spotlight3ds& spot = *record->spot;
    spot.target = ConvTQvto3DS(GetTargetPoint(node, nullptr, KTime()));
    // The light has a single cone angle, so both limits get it and no soft rim lies between them.
    spot.hotspot = spot.falloff = static_cast<float>(node.GetLight()->GetDefaultConeAngle());
    return record;
}

// The part that both kinds of light share. Colour and intensity are the light's default values;
// curves are not asked here.
void KOzaWriter3DS::ConvLight(KOzaNode& node, light3ds& record) const {
    const KOzaLight& light = *node.GetLight();
    KOzaColor color;
    SetName3ds(record.name, GetName3ds(node));
    record.position = ConvTQvto3DS(GetTransform(node, nullptr, KTime()).GetT());
    record.color = ConvColorQvto3DS(light.GetDefaultColor(color));
    // Intensity is a percentage: 100 becomes a multiplier of 1, and 150 becomes 1.5.
    record.multiplier = static_cast<float>(light.GetDefaultIntensity() / 100.0);
}

// Besides returning the camera, this puts a background into mDatabase, which must exist by then.
KRecord3ds<camera3ds> KOzaWriter3DS::ConvCameraQvto3DS(KOzaNode& node) const {
    auto record = NewRecord3ds<camera3ds>(InitCamera3ds);
    SetName3ds(record->name, GetName3ds(node));
    record->position = ConvTQvto3DS(GetTransform(node, nullptr, KTime()).GetT());
    record->target = ConvTQvto3DS(GetTargetPoint(node, nullptr, KTime()));
    record->fov = static_cast<float>(GetFieldOfView(node, KTime()));
    record->roll = static_cast<float>(GetRoll(node, KTime()));

    // The file has one background: that of the last camera.
    const auto background = NewRecord3ds<background3ds>(InitBackground3ds);
    background->solid = ConvColorQvto3DS(node.GetCamera()->GetDefaultBackgroundColor());
    PutBackground3ds(mDatabase.get(), background.get());
    return record;
}

// Motion. Whatever depends on where nodes stand follows in ExportMotion.

void KOzaWriter3DS::ConvMeshNodeQvto3DS(const Place& place) {
    const std::uint32_t keyCount = GetKeyCount(place.End);
    auto motion = NewRecord3ds<kfmesh3ds>(InitObjectMotion3ds, keyCount, keyCount, keyCount, 0, 0);
    NumberKeys(keyCount, {motion->poskeys, motion->rotkeys, motion->scalekeys});
    SetName3ds(motion->name, GetName3ds(*place.Node));
    if (place.Kind == eDummy) {
        // The node's own name has to be saved as the instance before the next line overwrites it
        // with the name that dummies share. GetParentReference joins the same two names, so both
        // places must change together.
        SetName3ds(motion->instance, motion->name);
        SetName3ds(motion->name, DummyName3ds);
        motion->boundmin = {-0.5f, -0.5f, -0.5f};
        motion->boundmax = {0.5f, 0.5f, 0.5f};
    }
    AddMover(place, std::move(motion));
}

void KOzaWriter3DS::ConvOmnilightNodeQvto3DS(const Place& place) {
    const std::uint32_t keyCount = GetKeyCount(place.End);
    auto motion = NewRecord3ds<kfomni3ds>(InitOmnilightMotion3ds, keyCount, keyCount);
    NumberKeys(keyCount, {motion->poskeys, motion->colorkeys});
    SetName3ds(motion->name, GetName3ds(*place.Node));
    Create3DSColorDataFromTCB(*place.Node, keyCount, motion->colors);
    AddMover(place, std::move(motion));
}

void KOzaWriter3DS::ConvSpotlightNodeQvto3DS(const Place& place) {
    const std::uint32_t keyCount = GetKeyCount(place.End);
    // The target track has its own length, because a target can move for longer or shorter than
    // the light does.
    auto motion = NewRecord3ds<kfspot3ds>(InitSpotlightMotion3ds, keyCount, keyCount, keyCount, keyCount, 1,
                                          GetKeyCount(FindTargetPlace(place).End));
    NumberKeys(keyCount, {motion->poskeys, motion->colorkeys, motion->hotkeys, motion->fallkeys});
    NumberKeys(1, {motion->rollkeys});
    SetName3ds(motion->name, GetName3ds(*place.Node));

    Create3DSColorDataFromTCB(*place.Node, keyCount, motion->colors);
    Create3DSScalarDataFromTCB(place.Node->GetCurrentTakeNode()->GetLightConeAngle(),
                               place.Node->GetLight()->GetDefaultConeAngle(), keyCount, motion->hotspots);
    // The still light has equal limits too, so the keys repeat the hotspots.
    std::copy_n(motion->hotspots, keyCount, motion->falloffs);
    AddMover(place, std::move(motion));
}

void KOzaWriter3DS::ConvCameraNodeQvto3DS(const Place& place) {
    const std::uint32_t keyCount = GetKeyCount(place.End);
    auto motion = NewRecord3ds<kfcamera3ds>(InitCameraMotion3ds, keyCount, keyCount, keyCount,
                                            GetKeyCount(FindTargetPlace(place).End));
    NumberKeys(keyCount, {motion->poskeys, motion->fovkeys, motion->rollkeys});
    SetName3ds(motion->name, GetName3ds(*place.Node));
    // The rolls are not filled here: they can depend on the node's global rotation, so SampleFrame
    // does it.
    for (std::uint32_t frame = 0; frame < keyCount; ++frame)
        motion->fovs[frame] = static_cast<float>(GetFieldOfView(*place.Node, GetFrameTime3ds(frame)));
    AddMover(place, std::move(motion));
}

/// Has ExportMotion fill what the record's kind has of places.
template <typename Record> void KOzaWriter3DS::AddMover(const Place& place, KRecord3ds<Record> motion) {
    SetName3ds(motion->parent, GetParentReference(place.Bearer));
    // These pointers lead into the arrays of the record. They stay good when the record is moved
    // into the mover below, since only its ownership changes hands, but they must be read before
    // that move.
    Mover mover = {.Node = place.Node,
                   .Bearer = place.Bearer,
                   .KeyCount = motion->poskeycount,
                   .Positions = motion->positions};
    if constexpr (std::is_same_v<Record, kfmesh3ds>) {
        mover.Rotations = motion->rotations;
        mover.Scales = motion->scales;
    }
    if constexpr (std::is_same_v<Record, kfcamera3ds>)
        mover.Rolls = motion->rolls;
    if constexpr (requires { motion->targetpositions; }) {
        // Without a target, FindTargetPlace returns the node's own place, so the point looked at
        // gets the same bearer and as many keys as the node.
        mover.TargetBearer = FindTargetPlace(place).Bearer;
        mover.TargetKeyCount = motion->targetkeycount;
        mover.TargetPositions = motion->targetpositions;
        NumberKeys(motion->targetkeycount, {motion->targetkeys});
        SetName3ds(motion->targetparent, GetParentReference(mover.TargetBearer));
    }
    mover.Record = std::move(motion);
    mMovers.push_back(std::move(mover));
}

// What curves tell, a value for each frame.

void KOzaWriter3DS::Create3DSColorDataFromTCB(const KOzaNode& node, std::uint32_t keyCount,
                                              fcolor3ds* values) const {
    KOzaTakeNode& take = *node.GetCurrentTakeNode();
    const KFCurve* curves[] = {take.GetColorR(), take.GetColorG(), take.GetColorB()};
    KOzaColor still;
    node.GetLight()->GetDefaultColor(still);
    for (std::uint32_t frame = 0; frame < keyCount; ++frame) {
        const KTime time = GetFrameTime3ds(frame);
        values[frame] =
            ConvColorQvto3DS({GetValue(curves[0], time, still.mRed), GetValue(curves[1], time, still.mGreen),
                              GetValue(curves[2], time, still.mBlue), 1.0});
    }
}

void KOzaWriter3DS::Create3DSScalarDataFromTCB(const KFCurve* curve, double stillValue,
                                               std::uint32_t keyCount, float* values) const {
    for (std::uint32_t frame = 0; frame < keyCount; ++frame)
        values[frame] = static_cast<float>(GetValue(curve, GetFrameTime3ds(frame), stillValue));
}

/// What has no target looks at a point that moves along.
KOzaWriter3DS::Place KOzaWriter3DS::FindTargetPlace(const Place& place) const {
    const KOzaNode* target = place.Node->GetTarget();
    return target ? FindPlace(target) : place;
}

/// How the children of a node name it.
KString KOzaWriter3DS::GetParentReference(const KOzaNode* bearer) const {
    if (!bearer)
        return "";
    const KString name = GetName3ds(*bearer);
    return FindPlace(bearer).Kind == eDummy ? JoinNodeName3ds(DummyName3ds, name) : name;
}

bool KOzaWriter3DS::ExportMotion() {
    // A target is a node of its own in the file: two meshes and one camera make 4. The check comes
    // before the sampling, so a scene that is too large fails early.
    const auto nodeCount =
        std::accumulate(mMovers.begin(), mMovers.end(), 0u, [](unsigned count, const Mover& mover) {
            return count + 1 + (mover.TargetPositions != nullptr);
        });
    if (nodeCount > kMostNodes)
        return Fail(eUnidentifiedError, "A 3DS file has room for 32768 nodes, targets included");

    // Frame by frame, so that each node is placed once for all that stand below it.
    KSdkVector<Mover*> movers;
    // The list points into mMovers, which must not grow until the loop is over.
    for (Mover& mover : mMovers)
        movers.push_back(&mover);
    for (std::uint32_t frame = 0; !movers.empty(); ++frame) {
        // The predicate does the real work: it writes the keys of this frame, then drops the
        // movers that have had their last one.
        std::erase_if(movers, [&](Mover* mover) { return !SampleFrame(*mover, frame); });
        if (OzaSdkIsMemoryLow())
            return Fail(eUnidentifiedError, "Out of memory");
    }

    for (Mover& mover : mMovers) {
        std::visit(
            [this](auto& record) {
                using Record = typename std::remove_reference_t<decltype(record)>::element_type;
                motion3ds<Record>::Put(mDatabase.get(), record.get());
                // Each record is released as soon as the database has it. The mover's pointers
                // into it are dead from here on.
                record.reset();
            },
            mover.Record);
        if (HasFailed3ds())
            return Fail3ds();
    }
    return true;
}

/// Adds the keys of a frame; false when there are none any more.
bool KOzaWriter3DS::SampleFrame(Mover& mover, std::uint32_t frame) const {
    const KTime time = GetFrameTime3ds(frame);
    // Node and target run out separately. With 1 node key and 5 target keys, frame 0 writes both,
    // frames 1 to 4 only the target, and frame 4 returns false.
    if (frame < mover.KeyCount) {
        const KOzaXMatrix transform = GetTransform(*mover.Node, mover.Bearer, time);
        mover.Positions[frame] = ConvTQvto3DS(transform.GetT());
        // Only meshes and dummies have rotations, and AddMover sets the scales along with them, so
        // one check covers both.
        if (mover.Rotations) {
            const KgeQuaternion rotation = transform.GetQ();
            mover.Rotations[frame] = ConvRQvto3DS(mover.LastRotation, rotation);
            // This has to follow the key, which needs the rotation of the frame before.
            mover.LastRotation = rotation;
            mover.Scales[frame] = ConvSQvto3DS(transform.GetS());
        }
        if (mover.Rolls)
            mover.Rolls[frame] = static_cast<float>(GetRoll(*mover.Node, time));
    }
    if (frame < mover.TargetKeyCount)
        mover.TargetPositions[frame] = ConvTQvto3DS(GetTargetPoint(*mover.Node, mover.TargetBearer, time));
    return frame + 1 < std::max(mover.KeyCount, mover.TargetKeyCount);
}

} // namespace ozaplugins_200602
