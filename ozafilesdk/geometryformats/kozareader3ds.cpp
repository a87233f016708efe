/*
 * Reads a 3DS file into a scene with the 3DS toolkit. FileOpen just tests and remembers the name.
 * Read loads the database, makes nodes for the wanted kinds, from keyframer nodes and from objects
 * that none of these show, and joins them to a hierarchy afterwards. The Import methods for
 * objects have one shape: read the toolkit's records, leave on an error, make attribute and node,
 * begin the take, add the keys. mNodes and mNodesById carry the nodes from CreateNode to
 * ImportHierarchy, and CleanupRead drops what belongs to one reading.
 */
#include "ozafilesdk/geometryformats/kozareader3ds.h"

#include "kbaselib/knamemap.h"
#include "ozafilesdk/3dsftk/3dsreport.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/io/kozaimagefiles.h"
#include "ozafilesdk/io/kozaunfinishedread.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozascene.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr char kReferenceNodeName[] = "Oza_Root";
constexpr double kCentimetresPerInch = 2.54;
constexpr int kStillTakeFrames = 150;

/// The number of a node without a parent.
constexpr std::int16_t kNoNode = -1;

template <typename Value>
KTrack3ds<Value> Track(std::uint32_t keyCount, const keyheader3ds* keys, const Value* values) {
    return {keyCount, keys, values};
}

/// What the file says of an object, or, for a node that names none, the values of a new one.
template <typename Record, typename Read, typename Make>
KRecord3ds<Record> ReadObject(Read read, Make make, chunk3ds* object) {
    return object ? ReadRecord3ds<Record>(read, object) : NewRecord3ds<Record>(make);
}

KString GetNodeName(chunk3ds* node, chunk3ds* object) {
    // One of the two has to be there. ImportObjects sees to it: it comes with a node, or with an
    // object alone.
    return node ? GetNodeName3ds(node) : KString(GetText3ds(object));
}

/// The node at which a camera or a light looks; null when the file has none.
chunk3ds* FindTarget(database3ds* database, chunk3ds* node, std::uint32_t targetTag) {
    // A camera or light and its target carry one name in the keyframer and differ by their tag.
    return node ? FindNodeTagByNameAndType3ds(database, GetNodeName3ds(node), targetTag) : nullptr;
}

} // namespace

/// One kind of object: how the file marks its keyframer nodes and the objects themselves, the option that
/// asks for it, and what makes its nodes.
struct KOzaReader3DS::Kind {
    std::uint32_t NodeTag;
    std::uint32_t ObjectTag;
    KStreamOptions3ds::EOption Option;
    void (KOzaReader3DS::*Import)(chunk3ds* node, chunk3ds* object);
};

// The file.

bool KOzaReader3DS::FileOpen(const char* fileName) {
    FileClose();
    // The toolkit gathers errors in a list of its own, and an old one would count against this
    // file.
    ClearErrList3ds();
    // The file is opened as a test: the temporary record closes it again at the end of the
    // condition, and ReadDatabase opens it anew. The name is kept after success alone.
    if (!fileName || !KRecord3ds<file3ds>(OpenFile3ds(fileName, "rb")))
        return Fail(eFileNotOpened, KString("File not opened: ") + (fileName ? fileName : ""));
    mFileName = fileName;
    return true;
}

bool KOzaReader3DS::FileClose() {
    mFileName.Empty();
    return true;
}

KStreamOptions* KOzaReader3DS::GetReadOptions(bool) { return KStreamOptions3dsCreate(); }

/// Fails with what the toolkit has to tell.
bool KOzaReader3DS::Fail3ds() { return Fail(eFileCorrupted, mFileName + ": " + FirstErrorToString3ds()); }

// Reading.

bool KOzaReader3DS::Read(KOzaScene& scene, KStreamOptions* options) {
    if (options && options->Is(KStreamOptions3ds::ClassId)) {
        auto& options3ds = static_cast<KStreamOptions3ds&>(*options);
        options3ds.SetTakeName(kTakeName);
        mOptions = options3ds;
    } else {
        // Missing options, or those of another format, are noted but don't stop the reading, which
        // goes on with mOptions as they are.
        mError.SetLastErrorID(eStreamOptionsNotSet);
    }

    // Whatever ends the reading, the toolkit's records and the file go with it.
    const struct Cleanup {
        ~Cleanup() { Reader.CleanupRead(); }
        KOzaReader3DS& Reader;
    } cleanup{*this};

    if (!scene.GetRootNode())
        return Fail(eUnidentifiedError, "Scene has no root node");
    KOzaUnfinishedRead unfinished(scene);
    // The order counts: ImportSettings comes after Finish, so a reading that failed does not get
    // to set the ambient light and backgrounds.
    if (!ReadDatabase() || !ImportScene(scene) || !unfinished.Finish())
        return false;
    ImportSettings(scene);
    return true;
}

bool KOzaReader3DS::ReadDatabase() {
    ClearErrList3ds();
    mDatabase = NewRecord3ds<database3ds>(InitDatabase3ds);
    mFile.reset(OpenFile3ds(mFileName, "rb"));
    if (mFile)
        CreateDatabase3ds(mFile.get(), mDatabase.get());
    if (HasFailed3ds())
        return Fail3ds();
    if (GetDatabaseType3ds(mDatabase.get()) == UnknownDb3ds)
        return Fail(eFileCorrupted, mFileName + ": This is no 3DS file");

    // Scale, colours and node entries have to be there before ImportScene, whose converters and
    // CreateNode look them up.
    ReadSettings();
    ListNodeEntries();
    return !HasFailed3ds() || Fail3ds();
}

/// Takes over what holds for the whole scene: its scale, its ambient light, and a background, which is black
/// where the file has none.
void KOzaReader3DS::ReadSettings() {
    const auto settings = NewRecord3ds<meshset3ds>(InitMeshSet3ds);
    meshset3ds* record = settings.get();
    GetMeshSet3ds(mDatabase.get(), &record);
    mAmbientColor = settings->ambient;
    // With rescaling on and a master scale of 2, this gives 2.54 * 2 = 5.08. A master scale of 0
    // or below is passed over, as it would flatten or mirror the scene.
    mScale = IsOn(KStreamOptions3ds::kRescale) ? kCentimetresPerInch : 1.0;
    if (settings->masterscale > 0)
        mScale *= settings->masterscale;

    const auto background = ReadRecord3ds<background3ds>(GetBackground3ds, mDatabase.get());
    mBackgroundColor = background ? background->solid : fcolor3ds{};
}

void KOzaReader3DS::CleanupRead() {
    // Users go before what they point to: mNodeEntries before the toolkit's node list, which names
    // chunks of the database, and the database before its file.
    mNodes.clear();
    mNodesById.Clear();
    mNodeEntries.Clear();
    ReleaseNodeList();
    mLooks.clear();
    mLooksByName.Clear();
    mDatabase.reset();
    mFile.reset();
}

bool KOzaReader3DS::ImportScene(KOzaScene& scene) {
    if (IsOn(KStreamOptions3ds::kMaterials))
        ImportMaterials();
    if (!ImportAllObjects())
        return false;

    KOzaNode* root = scene.GetRootNode();
    if (IsOn(KStreamOptions3ds::kCreateReferenceNode)) {
        KOzaNode* reference = mManager.CreateKOzaNode(kReferenceNodeName);
        reference->SetTransformationInheritType(eInheritRSrs);
        reference->SetDefaultS({mScale, mScale, mScale, 1});
        root->AddChild(reference);
        // ImportHierarchy then hangs the nodes without a parent below this one, which carries the
        // scale.
        root = reference;
    }
    // Parents are sought when the kinds have all been made, since the parent of a mesh may be a
    // light or camera, which come later.
    ImportHierarchy(*root);
    // The take begins with a new reserve, and would go on with nodes that lack something.
    if (OzaSdkIsMemoryLow())
        return false;
    ImportTake(scene);
    return true;
}

/// Makes the take of the file current, and tells how long it is.
void KOzaReader3DS::ImportTake(KOzaScene& scene) {
    // The nodes have it; what came with them, and what was there before, gets it here.
    scene.CreateTake(kTakeName);
    scene.SetCurrentTake(kTakeName);
    scene.GetError().ClearLastError();

    // The interval starts inside out. If no keys are found, or they lie at a single time, start is
    // not before stop, and the take runs from 0 to frame 150.
    KTime start(KTime::kPlusInfinityTicks);
    KTime stop(KTime::kMinusInfinityTicks);
    if (KOzaNode* root = scene.GetRootNode())
        root->GetAnimationInterval(start, stop);
    if (start >= stop) {
        start = KTime();
        stop = GetFrameTime3ds(kStillTakeFrames);
    }
    KOzaTakeInfo info;
    info.mName = kTakeName;
    info.mLocalTimeSpan = info.mReferenceTimeSpan = KTimeSpan(start, stop);
    scene.SetTakeInfo(info);
}

void KOzaReader3DS::ImportSettings(KOzaScene& scene) {
    // Without the option the ambient light becomes black; it does not stay as it was.
    const bool isLit = IsOn(KStreamOptions3ds::kAmbientLight);
    scene.GetGlobalLightSettings().SetAmbientColor(ConvColor3DStoQv(isLit ? mAmbientColor : fcolor3ds{}));

    const KOzaGlobalCameraSettings& cameras = scene.GetGlobalCameraSettings();
    for (int i = 0; i < KOzaGlobalCameraSettings::eProducerCount; ++i) {
        KOzaNode* node = cameras.GetCameraNode(KOzaGlobalCameraSettings::EProducerCamera(i));
        if (KOzaCamera* camera = node ? node->GetCamera() : nullptr)
            camera->SetDefaultBackgroundColor(ConvColor3DStoQv(mBackgroundColor));
    }
}

// Nodes.

bool KOzaReader3DS::ImportAllObjects() {
    static constexpr Kind kKinds[] = {
        {OBJECT_NODE_TAG, N_TRI_OBJECT, KStreamOptions3ds::kNoOption, &KOzaReader3DS::ImportMesh},
        {LIGHT_NODE_TAG, OmniLights3ds, KStreamOptions3ds::kLights, &KOzaReader3DS::ImportOmnilight},
        {SPOTLIGHT_NODE_TAG, DL_SPOTLIGHT, KStreamOptions3ds::kLights, &KOzaReader3DS::ImportSpotlight},
        {CAMERA_NODE_TAG, N_CAMERA, KStreamOptions3ds::kCameras, &KOzaReader3DS::ImportCamera},
    };
    for (const Kind& kind : kKinds) {
        // Meshes are walked whatever the options say, so their nodes are there as parents for
        // others; ImportMesh itself leaves out the geometry if it isn't wanted.
        const bool isWanted = kind.Option == KStreamOptions3ds::kNoOption || IsOn(kind.Option);
        if (isWanted && !ImportObjects(kind))
            return false;
    }
    return true;
}

bool KOzaReader3DS::ImportObjects(const Kind& kind) {
    database3ds* database = mDatabase.get();
    const std::uint32_t objectCount = CountNamedObjects3ds(database, kind.ObjectTag);
    KNameMap<chunk3ds> objects(true);
    for (std::uint32_t i = 0; i < objectCount; ++i) {
        chunk3ds* object = FindNamedObjectByIndex3ds(database, kind.ObjectTag, i);
        objects.Add(GetText3ds(object), object);
    }
    const auto import = [&](chunk3ds* node, chunk3ds* object) {
        (this->*kind.Import)(node, object);
        return HasFailed3ds() ? Fail3ds() : !OzaSdkIsMemoryLow();
    };

    // Several nodes may show one object.
    KSet shownObjects;
    const std::uint32_t nodeCount = CountNodeTags3ds(database, kind.NodeTag);
    for (std::uint32_t i = 0; i < nodeCount; ++i) {
        chunk3ds* node = FindNodeTagByIndexAndType3ds(database, i, kind.NodeTag);
        const nodeentry3ds* entry = FindEntry(node);
        const char* name = entry && entry->name ? entry->name : "";
        // For two objects called "Box" and three nodes of that name, the nodes show the first, the
        // second and the first again. A name without an object leaves null, and the Import methods
        // then make a node without mesh, light or camera.
        chunk3ds* object = objects.Find(name);
        // Programs that cut names give several objects the same one, and their nodes take them in turn.
        if (objects.Remove(name))
            objects.Add(name, object);
        // Objects count by address, as their names may repeat.
        shownObjects.Add(reinterpret_cast<std::uintptr_t>(object), 1);
        if (!import(node, object))
            return false;
    }

    for (std::uint32_t i = 0; i < objectCount; ++i) {
        // An object that no node has shown is imported without a keyframer node, and so without a
        // parent from the file.
        chunk3ds* object = FindNamedObjectByIndex3ds(database, kind.ObjectTag, i);
        if (!shownObjects.Get(reinterpret_cast<std::uintptr_t>(object)) && !import(nullptr, object))
            return false;
    }
    return !HasFailed3ds() || Fail3ds();
}

void KOzaReader3DS::ListNodeEntries() {
    // ParseDb fills the toolkit's global nodeList. The entries are found by the address of their
    // chunk, and last until ReleaseNodeList.
    ParseDb(mDatabase.get());
    for (const nodeentry3ds* entry = nodeList; entry; entry = entry->next)
        mNodeEntries.Add(reinterpret_cast<std::uintptr_t>(entry->node),
                         reinterpret_cast<std::uintptr_t>(entry));
}

// Null for a null node too, which CreateNode and ImportTarget count on.
const nodeentry3ds* KOzaReader3DS::FindEntry(const chunk3ds* node) const {
    return reinterpret_cast<const nodeentry3ds*>(mNodeEntries.Get(reinterpret_cast<std::uintptr_t>(node)));
}

/// The keyframer node, if any, tells where the new node belongs.
KOzaNode& KOzaReader3DS::CreateNode(const char* name, const chunk3ds* node, KOzaNodeAttribute* attribute) {
    KOzaNode& created = *mManager.CreateKOzaNode(name);
    // The format multiplies matrices.
    created.SetTransformationInheritType(eInheritRSrs);
    if (attribute)
        created.SetNodeAttribute(attribute);

    const nodeentry3ds* entry = FindEntry(node);
    mNodes.push_back({&created, entry ? entry->parentid : kNoNode});
    // A 0 from the set means an unknown number, so it keeps the place plus 1: the node at place 0
    // is entered as 1, and UniteWithParent takes the 1 off again. Both sides turn the number to 16
    // bits without sign, so that a negative one becomes the same key.
    if (entry)
        mNodesById.Add(static_cast<std::uint16_t>(entry->id), mNodes.size());
    return created;
}

void KOzaReader3DS::ImportHierarchy(KOzaNode& root) {
    // Whoever hears of it may destroy nodes.
    const KOzaReference<KOzaNode> top(&root);
    // UniteWithParent may have destroyed the node or the root, hence the second look at both. A
    // node whose parent is missing or refuses it lands below the root.
    for (const LooseNode& loose : mNodes)
        if (loose.Node && !UniteWithParent(*loose.Node, loose.ParentId) && top && loose.Node)
            top->AddChild(loose.Node);
}

/// False when there is no such parent, or when it stands below the node.
bool KOzaReader3DS::UniteWithParent(KOzaNode& node, std::int16_t parentId) {
    const std::uintptr_t place =
        parentId != kNoNode ? mNodesById.Get(static_cast<std::uint16_t>(parentId)) : 0;
    KOzaNode* parent = place > 0 ? mNodes[place - 1].Node : nullptr;
    return parent && parent->AddChild(&node);
}

void KOzaReader3DS::ImportMesh(chunk3ds* node, chunk3ds* object) {
    const auto motion = node ? ReadRecord3ds<kfmesh3ds>(GetObjectMotion3ds, node) : nullptr;
    const auto record = object ? ReadRecord3ds<mesh3ds>(GetMeshEntryChunk3ds, object) : nullptr;
    // Errors are caught before anything is made, so a broken record leaves no node behind.
    // ImportObjects then finds the same error and ends the reading.
    if (HasFailed3ds())
        return;

    KOzaMesh* mesh = nullptr;
    if (record && IsOn(KStreamOptions3ds::kGeometries)) {
        mesh = mManager.CreateKOzaMesh();
        // The pivot is kept by the keyframer, so a mesh without such a node has none.
        ConvertMesh3DStoQv(*record, *mesh, motion ? &motion->pivot : nullptr);
    }

    KOzaNode& created = CreateNode(GetNodeName(node, object), node, mesh);
    if (mesh && mesh->GTC(0) > 0)
        created.SetShadingMode(KOzaNode::eShadingTexture);
    BeginTake(created);
    if (motion) {
        CreateTransDataFrom3DSAnim(created, Track(motion->poskeycount, motion->poskeys, motion->positions));
        CreateRotDataFrom3DSAnim(created, Track(motion->rotkeycount, motion->rotkeys, motion->rotations));
        CreateScaleDataFrom3DSAnim(created, Track(motion->scalekeycount, motion->scalekeys, motion->scales));
    }
}

void KOzaReader3DS::ImportOmnilight(chunk3ds* node, chunk3ds* object) {
    // Without a node the record is made with no keys, and without an object the light has the
    // values of a new one. Or then brings in the light's own position and colour where a track has
    // no keys.
    const auto motion = node ? ReadRecord3ds<kfomni3ds>(GetOmnilightMotion3ds, node)
                             : NewRecord3ds<kfomni3ds>(InitOmnilightMotion3ds, 0, 0);
    const auto record = ReadObject<light3ds>(GetLightEntryChunk3ds, InitLight3ds, object);
    if (HasFailed3ds())
        return;

    // A node whose object is missing still comes into being, so that its children find their
    // parent and its motion stays.
    KOzaLight* light = object ? mManager.CreateKOzaLight() : nullptr;
    KOzaNode& created = CreateNode(GetNodeName(node, object), node, light);
    if (light)
        ConvertOmnilight3DStoQv(*record, *light);
    BeginTake(created);
    CreateTransDataFrom3DSAnim(
        created, Track(motion->poskeycount, motion->poskeys, motion->positions).Or(record->position));
    CreateColorDataFrom3DSAnim(
        created, Track(motion->colorkeycount, motion->colorkeys, motion->colors).Or(record->color));
}

void KOzaReader3DS::ImportSpotlight(chunk3ds* node, chunk3ds* object) {
    chunk3ds* targetNode = FindTarget(mDatabase.get(), node, L_TARGET_NODE_TAG);
    // The toolkit reads the target's track along with the light's, so both nodes are handed over.
    const auto motion = node ? ReadRecord3ds<kfspot3ds>(GetSpotlightMotion3ds, node, targetNode)
                             : NewRecord3ds<kfspot3ds>(InitSpotlightMotion3ds, 0, 0, 0, 0, 0, 0);
    const auto record = ReadObject<light3ds>(GetLightEntryChunk3ds, InitSpotlight3ds, object);
    if (HasFailed3ds())
        return;

    KOzaLight* light = object ? mManager.CreateKOzaLight() : nullptr;
    KOzaNode& created = CreateNode(GetNodeName(node, object), node, light);
    if (light)
        ConvertSpotlight3DStoQv(*record, *light);
    BeginTake(created);
    CreateTransDataFrom3DSAnim(
        created, Track(motion->poskeycount, motion->poskeys, motion->positions).Or(record->position));
    CreateColorDataFrom3DSAnim(
        created, Track(motion->colorkeycount, motion->colorkeys, motion->colors).Or(record->color));
    CreateScalarDataFrom3DSAnim(
        created, Track(motion->hotkeycount, motion->hotkeys, motion->hotspots).Or(record->spot->hotspot));

    KOzaNode& target = ImportTarget(created, targetNode);
    created.SetPostTargetRotation({0, 0, 90, 1});
    CreateTransDataFrom3DSAnim(
        target,
        Track(motion->targetkeycount, motion->targetkeys, motion->targetpositions).Or(record->spot->target));
}

void KOzaReader3DS::ImportCamera(chunk3ds* node, chunk3ds* object) {
    chunk3ds* targetNode = FindTarget(mDatabase.get(), node, TARGET_NODE_TAG);
    const auto motion = node ? ReadRecord3ds<kfcamera3ds>(GetCameraMotion3ds, node, targetNode)
                             : NewRecord3ds<kfcamera3ds>(InitCameraMotion3ds, 0, 0, 0, 0);
    const auto record = ReadObject<camera3ds>(GetCameraEntry3ds, InitCamera3ds, object);
    if (HasFailed3ds())
        return;

    KOzaCamera* camera = object ? mManager.CreateKOzaCamera() : nullptr;
    KOzaNode& created = CreateNode(GetNodeName(node, object), node, camera);
    if (camera)
        ConvertCamera3DStoQv(*record, *camera);
    BeginTake(created);
    CreateTransDataFrom3DSAnim(
        created, Track(motion->poskeycount, motion->poskeys, motion->positions).Or(record->position));
    CreateFOVDataFrom3DSAnim(created,
                             Track(motion->fovkeycount, motion->fovkeys, motion->fovs).Or(record->fov));
    CreateRollDataFrom3DSAnim(created,
                              Track(motion->rollkeycount, motion->rollkeys, motion->rolls).Or(record->roll));

    // The target is a node of its own, so the target's track goes to it, and not to the camera.
    KOzaNode& target = ImportTarget(created, targetNode);
    CreateTransDataFrom3DSAnim(
        target,
        Track(motion->targetkeycount, motion->targetkeys, motion->targetpositions).Or(record->target));
}

/// Makes what a node looks at. The target's keyframer node, if any, tells where it belongs, and whoever names
/// it as parent means the node itself.
KOzaNode& KOzaReader3DS::ImportTarget(KOzaNode& node, chunk3ds* targetNode) {
    // The node itself was added last, so the size is its place plus 1, the form that mNodesById
    // wants: for a camera at place 4, this is 5. It has to be entered before CreateNode, which
    // would otherwise be first to claim the number for the target.
    const std::size_t place = mNodes.size();
    if (const nodeentry3ds* entry = FindEntry(targetNode))
        mNodesById.Add(static_cast<std::uint16_t>(entry->id), place);

    KOzaNode& target =
        CreateNode(node.GetNameWithoutNameSpacePrefix() + ".Target", targetNode, mManager.CreateKOzaMarker());
    BeginTake(target);
    node.SetTarget(&target);
    return target;
}

// Lights and cameras.

void KOzaReader3DS::ConvertOmnilight3DStoQv(const light3ds& record, KOzaLight& light) {
    light.SetLightType(KOzaLight::ePoint);
    // A multiplier of 1 is an intensity of 100, and 0.5 one of 50.
    light.SetDefaultIntensity(100.0 * record.multiplier);
}

void KOzaReader3DS::ConvertSpotlight3DStoQv(const light3ds& record, KOzaLight& light) {
    light.SetLightType(KOzaLight::eSpot);
    light.SetDefaultIntensity(100.0 * record.multiplier);
    // A projector image is taken when it is both switched on and named.
    if (record.spot->useprojector && record.spot->projector)
        light.SetFileName(GetImagePath(mFileName, record.spot->projector));
}

void KOzaReader3DS::ConvertCamera3DStoQv(const camera3ds& record, KOzaCamera& camera) {
    constexpr double kLensTimesAngle = 2400.0;
    constexpr double kFarRangeFactor = 10.0;
    camera.SetNearPlane(mScale * record.nearrange);
    // A far range of 1000 at a scale of 2.54 puts the plane at 25400, ten times as far out as the
    // scaled range.
    camera.SetFarPlane(mScale * record.farrange * kFarRangeFactor);
    // An angle of 48 gives 2400 / 48 = 50. An angle of 0 would divide by zero, so the default
    // length stays.
    if (record.fov > 0)
        camera.SetDefaultFocalLength(kLensTimesAngle / record.fov);
    camera.SetApertureMode(KOzaCamera::eHorizontal);
    camera.SetDefaultBackgroundColor(ConvColor3DStoQv(mBackgroundColor));
}

} // namespace ozaplugins_200602
