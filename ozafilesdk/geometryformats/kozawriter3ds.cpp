/*
 * Writes a scene as a 3DS file through the records of a toolkit database. InitWrite brings the
 * scene into its final form, with meshes, names, unit and the place of each node. Write then
 * exports the nodes one by one, their motion and the settings, and CleanupWrite puts the database
 * on disk. The places hold which node is written as what, below which other node and until when it
 * moves. They and the database last only for one call of Write, while options and names stay in
 * the writer.
 */
#include "ozafilesdk/geometryformats/kozawriter3ds.h"

#include "kfcurve/kfcurvedistances.h"
#include "ozafilesdk/3dsftk/3dsreport.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/geometryformats/kozastillmesh.h"
#include "ozafilesdk/io/kozanodenameusers.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/nodes/kkvtransform.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr double kInchesPerCentimetre = 1.0 / 2.54;
// The length in frames that a scene without any motion gets.
constexpr int kStillFrames = 100;

/// The node above all others that carries their scale, by what is left of the name "Oza_Root".
bool IsReferenceRoot(const KOzaNode& node) {
    constexpr char kReferenceName[] = "Oza_Roo";
    // Only the beginning of the name is compared, so whatever follows it, such as a number, makes
    // no difference.
    return !node.GetGeometry() && !node.GetLight() && !node.GetCamera() &&
           std::strncmp(KRenamingStrategy3DS::RemoveQvPrefix(node.GetName()), kReferenceName,
                        std::strlen(kReferenceName)) == 0;
}

/// The last key of a node in its current take. Time warps may go on longer than what they stretch.
KTime GetEnd(const KOzaNode& node) {
    KTime start, end;
    const KOzaTakeNode* take = node.GetCurrentTakeNode();
    if (!take || !take->HasTree())
        return end;
    take->GetAnimationInterval(start, end);
    for (const char* name : {"T", "R", "S"}) {
        // A warp may sit at the channel or at any node above it, so the search goes up through all
        // parents.
        for (KFCurveNode* channel = take->FindTransformChannel(name); channel; channel = channel->GetParent())
            if (const KFCurveNode* timeWarp = channel->TimeWarpGet())
                timeWarp->GetAnimationInterval(start, end);
    }
    return end;
}

bool HasScalingKeys(const KOzaNode& node) {
    const KOzaTakeNode* take = node.GetCurrentTakeNode();
    const KFCurveNode* scaling = take && take->HasTree() ? take->FindTransformChannel("S") : nullptr;
    KTime start, end;
    // Only whether there is an interval counts; the times themselves are dropped.
    return scaling && scaling->GetAnimationInterval(start, end);
}

} // namespace

// Names.

void KOzaWriter3DS::Names::Clear() {
    // The strategy and the set of taken names are emptied together, as Add relies on both.
    mStrategy.Clear();
    mTaken.Clear();
}

KString KOzaWriter3DS::Names::Add(const char* name) {
    // The numbers that the strategy appends may be part of other names.
    KName unique;
    // Each round starts again from the original name and relies on the strategy to come up with
    // another result, until one is free.
    do {
        unique.SetCurrentName(name);
        mStrategy.Rename(unique, mLongest);
    } while (mTaken.FindEqual(unique.GetCurrentName()));
    mTaken.Add(unique.GetCurrentName(), 1);
    return unique.GetCurrentName();
}

KString KOzaWriter3DS::Names::AddWhole(const KString& name) {
    // A name that fits and is free stays exactly as it is, without passing through the strategy.
    if (name.GetLen() > mLongest || mTaken.FindEqual(name))
        return Add(name);
    mTaken.Add(name, 1);
    return name;
}

// The file.

KOzaWriter3DS::KOzaWriter3DS(KOzaSdkManager& manager) : KOzaWriter(manager) {
    mOptions.SetOption(KStreamOptions3ds::kUVPerPolygon, 0);
}

bool KOzaWriter3DS::FileCreate(const char* fileName) {
    const KString name = fileName;
    mImages.Begin(name, kLongestImageName);
    return mFile.Create(name) || Fail(eFileNotOpened, "File can't be written: " + name);
}

bool KOzaWriter3DS::FileClose() {
    // Discards what has not been finished; CleanupWrite finishes the file once all of it is
    // written.
    mFile.Discard();
    return true;
}

/// Fails with what the toolkit has to tell.
bool KOzaWriter3DS::Fail3ds() { return Fail(eUnidentifiedError, FirstErrorToString3ds()); }

// Writing.

bool KOzaWriter3DS::Write(KOzaScene& scene, KStreamOptions* options) {
    // Whatever ends the writing, the toolkit's records go with it.
    const struct Cleanup {
        ~Cleanup() {
            Writer.mMovers.clear();
            Writer.mPlaces.clear();
            Writer.mPlacesByNode.Clear();
            Writer.mDatabase.reset();
        }
        KOzaWriter3DS& Writer;
    } cleanup{*this};

    PreprocessScene(scene);
    if (!InitWrite(scene, options))
        return false;
    for (const Place& place : mPlaces)
        if (!ExportOzaNode(place))
            return false;
    // A left out mesh is an error only if no other mesh got into the database. Otherwise the file
    // is written without it.
    if (mIsMeshLeftOut && GetMeshCount3ds(mDatabase.get()) == 0)
        return Fail(eUnidentifiedError, mMessage);
    if (!ExportMotion())
        return false;
    ExportSettings(scene);
    if (!CleanupWrite())
        return false;
    PostprocessScene(scene);
    return true;
}

bool KOzaWriter3DS::InitWrite(KOzaScene& scene, KStreamOptions* options) {
    // Without options of the right class the error ID is set, but the writing goes on with the
    // options that the writer already has.
    if (options && options->Is(KStreamOptions3ds::ClassId))
        mOptions = static_cast<KStreamOptions3ds&>(*options);
    else
        mError.SetLastErrorID(eStreamOptionsNotSet);

    // The toolkit gathers its errors in one list. Emptied here, it tells only of this writing when
    // HasFailed3ds is asked.
    ClearErrList3ds();
    mDatabase = NewRecord3ds<database3ds>(InitDatabase3ds);
    CreateNewDatabase3ds(mDatabase.get(), MeshFile3ds);
    if (HasFailed3ds())
        return Fail3ds();

    // The scene gets its final form first: what is found afterwards stays.
    mSurfaces.Clear();
    // Surfaces are noted before MakeStillMeshes, because afterwards they have meshes and can't be
    // told from the rest.
    for (KOzaNodeWalk walk(scene.GetRootNode()); const KOzaNode* node = walk.NextNode();)
        if (node->GetGeometry() && !node->GetMesh())
            mSurfaces.Add(reinterpret_cast<std::uintptr_t>(node), 1);
    if (IsOn(KStreamOptions3ds::kGeometries))
        MakeStillMeshes(scene, false, false, mMessage);
    if (!scene.GetRootNode())
        return Fail(eUnidentifiedError, "Scene has no root node");
    // The order matters: FindUnit and PlaceNodes recognize the reference root by its name, so they
    // have to see the names as they are after the renaming.
    RenameObjects(scene);
    FindUnit(scene);
    PlaceNodes(scene);

    KTime start;
    mEnd = KTime();
    scene.GetRootNode()->GetAnimationInterval(start, mEnd);
    // A node may move for longer than the scene's own interval says, through time warps or through
    // nodes above it, so the latest end of all places counts.
    for (const Place& place : mPlaces)
        mEnd = std::max(mEnd, place.End);
    // An empty interval means that nothing moves. With the animation option off, a moving scene
    // still keeps its length in mEnd, though the nodes get just one key.
    mHasAnimation = IsOn(KStreamOptions3ds::kAnimation) && start != mEnd;
    if (start == mEnd)
        mEnd = GetFrameTime3ds(kStillFrames);
    mMeshCounter = 0;
    mIsMeshLeftOut = false;
    mDefaultMaterial = nullptr;
    return true;
}

void KOzaWriter3DS::RenameObjects(KOzaScene& scene) {
    // The import puts this before the names of nodes without geometry.
    const KString dummyPrefix = KString(DummyName3ds) + ".";
    KOzaNodeNameUsers nameUsers(scene);
    Names nodeNames(KRenamingStrategy3DS::kObjectNameLength);
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        KString name = KRenamingStrategy3DS::RemoveQvPrefix(node->GetName());
        if (name.Find(dummyPrefix) == 0)
            name = name.Mid(dummyPrefix.GetLen());
        node->SetName(nodeNames.Add(name), true);
    }
    nameUsers.Update();

    mMaterialNames.Clear();
    KArrayTemplate<KOzaMaterial*> materials;
    scene.FillMaterialArray(materials);
    for (KOzaMaterial* material : materials)
        material->SetName(mMaterialNames.Add(GetName3ds(*material)), true);
}

/// The file tells one scale for all that it holds: that of the last reference root.
void KOzaWriter3DS::FindUnit(KOzaScene& scene) {
    mUnit = 1.0;
    mMasterScale = 1.0;
    if (!IsOn(KStreamOptions3ds::kRescale))
        return;
    for (KOzaNodeWalk walk(scene.GetRootNode()); const KOzaNode* node = walk.NextNode();) {
        KOzaVector4 scaling;
        // Scales of 0 or less are passed over, since GetTransform divides by the unit.
        if (IsReferenceRoot(*node) && node->GetDefaultS(scaling)[0] > 0)
            mUnit = scaling[0];
    }
    // A unit of 2.54 centimetres gives a master scale of 1, one inch.
    mMasterScale = mUnit * kInchesPerCentimetre;
}

bool KOzaWriter3DS::CleanupWrite() {
    // Our own handle is closed before the toolkit opens the same path for itself.
    mFile.Close();
    KRecord3ds<file3ds> file(OpenFile3ds(mFile.GetPath(), "wb"));
    if (file)
        WriteDatabase3ds(file.get(), mDatabase.get());

    // The last bytes reach the disk with the close.
    file.reset();
    if (HasFailed3ds())
        return Fail(eOutOfDiskSpace, FirstErrorToString3ds());
    // Finish is called only if the toolkit reports no error, so a failed file is never finished.
    return mFile.Finish() || Fail(eOutOfDiskSpace);
}

void KOzaWriter3DS::ExportSettings(const KOzaScene& scene) {
    const auto settings = NewRecord3ds<meshset3ds>(InitMeshSet3ds);
    const KOzaColor ambient = scene.GetGlobalLightSettings().GetAmbientColor();
    settings->ambient = IsOn(KStreamOptions3ds::kAmbientLight) ? ConvColorQvto3DS(ambient) : fcolor3ds{};
    settings->masterscale = static_cast<float>(mMasterScale);
    settings->raybias = 3;
    settings->shadowmapsize = 500;
    settings->shadowfilter = 3;
    PutMeshSet3ds(mDatabase.get(), settings.get());

    const auto motion = NewRecord3ds<kfsets3ds>(InitKfSets3ds);
    // The length is told in frames at 30 per second, so a still scene gets 100.
    motion->keyinfo.animlength = static_cast<std::uint32_t>(mEnd.GetFrame(true, KTime::eMode30));
    PutKfSets3ds(mDatabase.get(), motion.get());
}

// Places.

void KOzaWriter3DS::PlaceNodes(KOzaScene& scene) {
    // A marker that only is what a camera or a light looks at is told with these.
    KSet mereTargets;
    // This takes a walk of its own, as a target may come before the camera or light that looks at
    // it.
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        node->InvalidateEvaluation();
        const EKind kind = GetKind(*node);
        const KOzaNode* target = kind == eCamera || kind == eSpotlight ? node->GetTarget() : nullptr;
        if (target && target->GetMarker() && target->GetChildCount() == 0)
            mereTargets.Add(reinterpret_cast<std::uintptr_t>(target), 1);
    }

    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        // The walk reaches parents before their children, so the place above is already known. It
        // is a copy, which stays valid when mPlaces grows.
        const Place above = FindPlace(node->GetParent());
        Place place;
        place.Node = node;
        if (!mereTargets.Get(reinterpret_cast<std::uintptr_t>(node)))
            place.Kind = GetKind(*node);
        // The bearer is the nearest node above that is written itself. Nodes in between that are
        // not written are skipped, and GetTransform puts their transforms into this node's keys.
        place.Bearer = above.Bears() ? above.Node : above.Bearer;

        const KTime end = GetEnd(*node);
        // A node needs keys for as long as it moves, or an unwritten node between it and its
        // bearer does, or any node above has scaling keys. With ends at frames 10, 40 and 25, End
        // is 40.
        place.End = std::max({end, above.EndBelow, above.ScalingEnd});
        // A written node carries its motion in its own keys, so nothing of it is handed down here.
        // Scaling is handed down even past written nodes.
        place.EndBelow = place.Bears() ? KTime() : std::max(end, above.EndBelow);
        place.ScalingEnd = std::max(above.ScalingEnd, HasScalingKeys(*node) ? end : KTime());

        mPlaces.push_back(place);
        // The position is stored plus one, because 0 stands for a node that isn't found. The first
        // node gets 1, and FindPlace reads it from mPlaces[0].
        mPlacesByNode.Add(reinterpret_cast<std::uintptr_t>(node), mPlaces.size());
    }
}

KOzaWriter3DS::EKind KOzaWriter3DS::GetKind(const KOzaNode& node) const {
    if (node.GetGeometry())
        return IsOn(KStreamOptions3ds::kGeometries) ? eMesh : eNothing;
    if (node.GetCamera())
        return IsOn(KStreamOptions3ds::kCameras) ? eCamera : eNothing;
    if (const KOzaLight* light = node.GetLight()) {
        const bool isInfinite = light->GetLightType() == KOzaLight::eInfinite;
        // Infinite lights are left out whatever the options say; all types other than spot become
        // omnilights.
        if (isInfinite || !IsOn(KStreamOptions3ds::kLights))
            return eNothing;
        return light->GetLightType() == KOzaLight::eSpot ? eSpotlight : eOmnilight;
    }
    // The scene's root has no parent and becomes a dummy only on demand. A reference root never
    // does, as its scale goes into the unit.
    const bool isWanted = node.GetParent() || IsOn(KStreamOptions3ds::kCreateReferenceNode);
    return isWanted && !IsReferenceRoot(node) ? eDummy : eNothing;
}

/// What is not in the scene stands in it by itself.
KOzaWriter3DS::Place KOzaWriter3DS::FindPlace(const KOzaNode* node) const {
    const std::uintptr_t place = mPlacesByNode.Get(reinterpret_cast<std::uintptr_t>(node));
    return place > 0 ? mPlaces[place - 1] : Place();
}

KOzaXMatrix KOzaWriter3DS::GetTransform(KOzaNode& node, KOzaNode* bearer, KTime time) const {
    const KOzaXMatrix& global = node.GetGlobalFromCurrentTake(time);
    // Relative to its bearer, a node needs no unit, as the scale above both cancels out. Without a
    // bearer the unit is divided out here: at a unit of 2.54, a position of 25.4 becomes 10.
    if (bearer)
        return KKVInverse(bearer->GetGlobalFromCurrentTake(time)) * global;
    KOzaXMatrix toUnits;
    toUnits.SetS({1 / mUnit, 1 / mUnit, 1 / mUnit, 1});
    return toUnits * global;
}

// With animation there is a key for each frame from 0 to the end. Every node gets at least one,
// which tells its place.
std::uint32_t KOzaWriter3DS::GetKeyCount(KTime end) const {
    const KTime frame = GetFrameTime3ds(1);
    const int count = mHasAnimation ? ozaplugins_200602_KFCurve::GetSampleCount(KTime(), end, frame) : 1;
    return std::max(count, 1);
}

// Nodes.

bool KOzaWriter3DS::ExportOzaNode(const Place& place) {
    database3ds* database = mDatabase.get();
    switch (place.Kind) {
    case eMesh:
        // A mesh that can't be converted still gets its node, since nodes below it may refer to it
        // as their bearer.
        if (const auto mesh = ConvMeshQvto3DS(*place.Node))
            PutMesh3ds(database, mesh.get());
        [[fallthrough]];
    case eDummy:
        ConvMeshNodeQvto3DS(place);
        break;
    case eOmnilight:
        PutOmnilight3ds(database, ConvOmnilightQvto3DS(*place.Node).get());
        ConvOmnilightNodeQvto3DS(place);
        break;
    case eSpotlight:
        PutSpotlight3ds(database, ConvSpotlightQvto3DS(*place.Node).get());
        ConvSpotlightNodeQvto3DS(place);
        break;
    case eCamera:
        PutCamera3ds(database, ConvCameraQvto3DS(*place.Node).get());
        ConvCameraNodeQvto3DS(place);
        break;
    case eNothing:
        break;
    }
    // Asked after each node, so that the first toolkit error ends the writing.
    if (HasFailed3ds())
        return Fail3ds();
    return !OzaSdkIsMemoryLow() || Fail(eUnidentifiedError, "Out of memory");
}

} // namespace ozaplugins_200602
