/*
 * Builds a COLLADA document of a scene as a libxml tree in memory and then saves it to the output
 * file. Write needs a file opened by FileCreate, and finishes it only when the tree was made and
 * saved without trouble. Each run gets a fresh Writing, which holds the document, the node list,
 * the names and the library elements that the methods share. Nodes are named first, then the
 * asset, the scene, the shapes and the animation are added, and last the libraries are moved into
 * their order.
 */
#include "ozafilesdk/collada/kozawritercollada.h"

#include "kbaselib/kdir.h"
#include "ozafilesdk/collada/daememorywatch.h"
#include "ozafilesdk/collada/daeparameters.h"
#include "ozafilesdk/collada/kozawritingcollada.h"
#include "ozafilesdk/collada/kstreamoptionscollada.h"
#include "ozafilesdk/io/kozascenerenamer.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"

#include <ctime>
#include <libxml/xmlsave.h>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// By KOzaWriterCollada::ELibrary.
constexpr const char* kLibraries[] = {"library_images",     "library_materials",   "library_effects",
                                      "library_geometries", "library_controllers", "library_animations",
                                      "library_lights",     "library_cameras",     "library_visual_scenes"};

// Uses gmtime_r because the Z at the end stands for UTC. The start of Unix time gives
// 1970-01-01T00:00:00Z, 20 characters, which fits well into the buffer.
KString GetCurrentTimeText() {
    const std::time_t now = std::time(nullptr);
    std::tm time{};
    gmtime_r(&now, &time);
    char text[64];
    std::strftime(text, sizeof(text), "%Y-%m-%dT%H:%M:%SZ", &time);
    return text;
}

} // namespace

// Runs whenever Write resets mWriting, whether the writing succeeded or not.
KOzaWriterCollada::Writing::~Writing() {
    if (PlainMaterial)
        Manager.DestroyKOzaMaterial(PlainMaterial);
}

KOzaWriterCollada::KOzaWriterCollada(KOzaSdkManager& manager) : KOzaWriter(manager) {}
// Stands here and not in the header, because the unique_ptr needs the complete Writing to delete
// it.
KOzaWriterCollada::~KOzaWriterCollada() = default;

// The file.

bool KOzaWriterCollada::FileCreate(const char* fileName) {
    // Discards what an earlier FileCreate left unfinished.
    FileClose();
    KEnsureDirectoryExistance(fileName);
    if (mFile.Create(fileName))
        return true;
    mError.SetLastError(eFileNotOpened, KString("File not opened: ") + fileName);
    return false;
}

/// What Write has not finished is no document.
bool KOzaWriterCollada::FileClose() {
    mFile.Discard();
    return true;
}

KStreamOptions* KOzaWriterCollada::GetWriteOptions() { return KStreamOptionsColladaCreate(); }

/// Logs why the writing ends, and answers false.
bool KOzaWriterCollada::Fail(EError error, const char* reason) {
    const KString message = mFile.GetName() + ": " + reason;
    mLog.Add("ERROR: " + message);
    mError.SetLastError(error, message);
    return false;
}

// Writing.

bool KOzaWriterCollada::Write(KOzaScene& scene, KStreamOptions* options) {
    if (!options) {
        // Ends before the scene is renamed, so a call without options leaves it as it was.
        mError.SetLastErrorID(eStreamOptionsNotSet);
        return false;
    }
    // Has to come before MakeDocument, which gives out the names that ids are built from.
    KOzaSceneRenamer(scene).RenameFor(KOzaSceneRenamer::eToUnderlined);
    scene.BuildMaterialLayersDirectArray();
    scene.BuildTextureLayersDirectArray();
    mWriting = std::make_unique<Writing>(mManager);

    const DAE_MemoryWatch memory;
    bool isSaved = false;
    // Answers whether the work ran to its end, while isSaved tells whether the document was
    // written. They are kept apart so that low memory and a full disk give different errors.
    const bool isMade = kWithoutMemory(false, [&] {
        MakeDocument(scene);
        isSaved = SaveDocument();
        return true;
    });
    mWriting.reset();
    // A text that found no memory is missing in the file, and nobody else tells.
    if (!isMade || memory.IsMemoryLow())
        return Fail(eUnidentifiedError, "Memory ran low");
    // Finish is called only after a complete save. Otherwise the file stays unfinished, and
    // FileClose discards it.
    return (isSaved && mFile.Finish()) || Fail(eOutOfDiskSpace, "Not all of the document could be written");
}

void KOzaWriterCollada::MakeDocument(KOzaScene& scene) {
    // Names go to nodes in their order, whoever is referred to first.
    int depth = 0;
    // The depth changes after each step, also after one that is skipped. The first node is listed
    // at 0 and its child at 1; the way up from the child brings the depth from 2 back to 1, where
    // a sibling is listed.
    for (KOzaNodeWalk walk(scene.GetRootNode()); walk.Step(); depth += walk.IsWayUp() ? -1 : 1) {
        if (walk.IsWayUp())
            continue;
        KOzaNode& node = *walk.GetNode();
        node.InvalidateEvaluation();
        // The entry takes the address of the name, so names in Ids must not move while the
        // document is made.
        mWriting->Nodes.push_back({&node, &MakeName(node), depth});
    }

    // Elements that enter a document later are walked through by a recursion.
    xmlDoc* document = xmlNewDoc(reinterpret_cast<const xmlChar*>("1.0"));
    // Writing owns the tree from here on, so it is freed even when a later step breaks off.
    mWriting->Document.reset(document);
    // The names of elements and attributes repeat all the time: with this, each is stored once.
    if (document)
        document->dict = xmlDictCreate();
    xmlNode* root = DAE_AddElement(reinterpret_cast<xmlNode*>(document), "COLLADA");
    DAE_AddProperty(root, "xmlns", "http://www.collada.org/2005/11/COLLADASchema");
    DAE_AddProperty(root, "version", "1.4.0");
    xmlNode* asset = ExportAsset(root, scene.GetSceneInfo());
    xmlNode* visualScene = ExportScene(root, scene);
    UpdateMeshLibraryWithShapes(visualScene);
    ExportAnimation();
    // Comes last, since the steps before it create libraries as they need them.
    ExportLibraries(asset);
}

bool KOzaWriterCollada::SaveDocument() {
    // The library hands over a few kilobytes at a time.
    constexpr std::size_t kBufferSize = 1 << 18;
    // Must come before anything is written to the stream, as setvbuf has no defined effect later.
    std::setvbuf(mFile.GetStream(), nullptr, _IOFBF, kBufferSize);
    // A stream notices when only the last bytes find no room.
    xmlOutputBuffer* buffer = xmlOutputBufferCreateFile(mFile.GetStream(), nullptr);
    // This call also frees the output buffer, but leaves the stream open for mFile to finish. It
    // answers -1 on failure, also for a null buffer.
    return xmlSaveFormatFileTo(buffer, mWriting->Document.get(), "utf-8", 1) >= 0;
}

xmlNode* KOzaWriterCollada::GetLibrary(ELibrary library) {
    // A reference to the slot, so that a new element is remembered for the next call.
    xmlNode*& element = mWriting->Libraries[library];
    if (!element)
        element = DAE_AddElement(xmlDocGetRootElement(mWriting->Document.get()), kLibraries[library]);
    return element;
}

/// Brings the libraries into their order, behind the asset.
void KOzaWriterCollada::ExportLibraries(xmlNode* asset) {
    // xmlAddNextSibling unlinks an element before it inserts it, so this moves libraries and
    // copies none. If visual scenes were made before geometries, the geometries still land behind
    // the asset and the visual scenes behind them; "scene" ends up after all libraries.
    xmlNode* previous = asset;
    for (xmlNode* library : mWriting->Libraries) {
        if (library)
            previous = xmlAddNextSibling(previous, library);
    }
}

// Without scene info the author, title and similar texts are left out, while the times, the unit
// and the up axis are still written.
xmlNode* KOzaWriterCollada::ExportAsset(xmlNode* parent, const KOzaSceneInfo* info) {
    xmlNode* asset = DAE_AddElement(parent, "asset");
    xmlNode* contributor = DAE_AddElement(asset, "contributor");
    if (info)
        DAE_AddElement(contributor, "author", info->mAuthor);
    DAE_AddElement(contributor, "authoring_tool", kDaeAuthoringTool);
    const KString time = GetCurrentTimeText();
    DAE_AddElement(asset, "created", time);
    DAE_AddElement(asset, "modified", time);
    if (info) {
        DAE_AddElement(asset, "revision", info->mRevision);
        DAE_AddElement(asset, "title", info->mTitle);
        DAE_AddElement(asset, "subject", info->mSubject);
        DAE_AddElement(asset, "keywords", info->mKeywords);
        DAE_AddElement(contributor, "comments", info->mComment);
    }
    xmlNode* unit = DAE_AddElement(asset, "unit");
    DAE_AddProperty(unit, "name", "centimeter");
    DAE_AddProperty(unit, "meter", "1.e-002");
    DAE_AddElement(asset, "up_axis", "Y_UP");
    return asset;
}

xmlNode* KOzaWriterCollada::ExportScene(xmlNode* parent, KOzaScene& scene) {
    KOzaNode& root = *scene.GetRootNode();
    // The same name serves as the id and, behind a "#", as the url of the instance, so the two
    // must stay equal for the reference to resolve.
    const KString& name = GetName(root);
    xmlNode* visualScene = DAE_AddElement(GetLibrary(eVisualScenes), "visual_scene");
    DAE_AddProperty(visualScene, "id", name);
    DAE_AddProperty(visualScene, "name", name);
    ExportNodeRecursive(visualScene);

    xmlNode* instance = DAE_AddElement(DAE_AddElement(parent, "scene"), "instance_visual_scene");
    DAE_AddProperty(instance, "url", "#" + name);
    return visualScene;
}

/// Gives the node its name, from which the ids of what it shows are built as well.
const KString& KOzaWriterCollada::MakeName(KOzaNode& node) {
    // Skins are asked about first, since they are meshes too but need a second suffix for their
    // controller. A node without mesh, camera or light gets a name with no suffixes.
    KOzaMesh* mesh = node.GetMesh();
    if (mesh && IsSkin(*mesh))
        return mWriting->Ids.Get(node, {"-lib", "Controller"});
    return mesh || node.GetCamera() || node.GetLight() ? mWriting->Ids.Get(node, {"-lib"}) : GetName(node);
}

const KString& KOzaWriterCollada::GetName(const KOzaNode& node) { return mWriting->Ids.Get(node); }

const KString& KOzaWriterCollada::GetName(const KOzaTexture& texture) {
    return mWriting->TextureNames.Get(texture);
}

} // namespace ozaplugins_200602
