/*
 * Turns a COLLADA document into nodes, materials, meshes and a take of a scene. Read drives it: it
 * parses the file that FileOpen named, checks the top level, imports the libraries in the order of
 * a table, builds the shown nodes below a root of its own, then joins controllers and animations
 * to them. What is read gathers in mReading, and the nodes move to the scene near the end. A step
 * that fails answers false up to Read, which drops mReading and reports the reason that Fail has
 * kept.
 */
#include "ozafilesdk/collada/kozareadercollada.h"

#include "kbaselib/kfile.h"
#include "kbaselib/knumbertext.h"
#include "ozafilesdk/collada/daememorywatch.h"
#include "ozafilesdk/collada/daeparameters.h"
#include "ozafilesdk/collada/daetransforms.h"
#include "ozafilesdk/collada/kozareadingcollada.h"
#include "ozafilesdk/collada/kstreamoptionscollada.h"
#include "ozafilesdk/io/kozaunfinishedread.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"

#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr char kTakeName[] = "Take 001";
constexpr char kFailure[] = "ERROR: Unable to parse xml/dae file\n";
constexpr char kUnsupportedLibrary[] = "Warning: library type not supported: ";

/// Libraries that a scene has nothing for.
constexpr const char* kUnsupportedLibraries[] = {"library_physics_materials", "library_physics_models",
                                                 "library_physics_scenes", "library_force_fields",
                                                 "library_animation_clips"};

/// Whether nodes may be shown more than once.
bool HasRepetitions(xmlNode* root) {
    // A second shown scene or a single instance_node is enough for true. ImportScene keeps the
    // opposite in ReadsNodesOnce.
    int sceneCount = 0;
    for (xmlNode* element = root; element; element = DAE_GetNextBelow(root, element)) {
        sceneCount += DAE_IsType(element, "instance_visual_scene");
        if (sceneCount > 1 || DAE_IsType(element, "instance_node"))
            return true;
    }
    return false;
}

/// Ends the parsing of a document with a type of its own: entities could make a small file fill the memory.
void RefuseDocumentType(void* context, const xmlChar*, const xmlChar*, const xmlChar*) {
    // The parser calls this at a DOCTYPE. The flag behind _private is ParseDocument's hasType, by
    // which it tells this stop from damaged XML and can name the reason.
    auto* parser = static_cast<xmlParserCtxt*>(context);
    *static_cast<bool*>(parser->_private) = true;
    xmlStopParser(parser);
}

} // namespace

/// A kind of library. The older form is a "library" with a type.
struct KOzaReaderCollada::Library {
    const char* Name;
    const char* OldType;
    const char* Child;
    bool (KOzaReaderCollada::*Import)(xmlNode* element);
    /// What reads from it. Without such a library there is nothing to read here.
    const char* User = nullptr;

    bool Fits(xmlNode* element) const {
        return DAE_IsType(element, Name) ||
               (OldType && DAE_IsType(element, "library") && DAE_GetProperty(element, "type") == OldType);
    }

    /// In the order in which they build on each other: what can be animated asks whether anything is.
    static const std::initializer_list<Library> kAll;
};

const std::initializer_list<KOzaReaderCollada::Library> KOzaReaderCollada::Library::kAll = {
    {"library_animations", "ANIMATION", "animation", &KOzaReaderCollada::IndexAnimation},
    {"library_images", "IMAGE", "image", &KOzaReaderCollada::ImportImage, "library_effects"},
    {"library_effects", nullptr, "effect", &KOzaReaderCollada::ImportEffect, "library_materials"},
    {"library_materials", "MATERIAL", "material", &KOzaReaderCollada::ImportMaterial},
    {"library_cameras", "CAMERA", "camera", &KOzaReaderCollada::ImportCamera},
    {"library_lights", "LIGHT", "light", &KOzaReaderCollada::ImportLight},
    {"library_geometries", "GEOMETRY", "geometry", &KOzaReaderCollada::ImportGeometry},
    {"library_controllers", "CONTROLLER", "controller", &KOzaReaderCollada::ImportController},
    {"library_visual_scenes", nullptr, "visual_scene", &KOzaReaderCollada::IndexVisualScene},
};

KOzaReaderCollada::KOzaReaderCollada(KOzaSdkManager& manager) : KOzaReader(manager) {}

KOzaReaderCollada::~KOzaReaderCollada() {
    if (mFile)
        FileClose();
}

// The file.

bool KOzaReaderCollada::FileOpen(const char* fileName) {
    if (IsFileOpen())
        FileClose();
    // Others may never end.
    if (!FileIsRegular(fileName) || !WideCharFileOpen(&mFile, fileName, "rb")) {
        mFile = nullptr;
        mError.SetLastErrorID(eFileNotOpened);
        return false;
    }
    mFileName = fileName;
    return true;
}

bool KOzaReaderCollada::FileClose() {
    if (!IsFileOpen()) {
        mError.SetLastErrorID(eFileNotOpened);
        return false;
    }
    const bool isClosed = std::fclose(mFile) == 0;
    // Even a failed fclose ends the stream, so the pointer must not be used again; only the answer
    // tells of the failure.
    mFile = nullptr;
    mFileName.Empty();
    return isClosed;
}

KStreamOptions* KOzaReaderCollada::GetReadOptions(bool) {
    if (!IsFileOpen()) {
        mError.SetLastErrorID(eFileNotOpened);
        return nullptr;
    }
    ResetFileInfo();
    KStreamOptionsCollada* options = KStreamOptionsColladaCreate();
    options->SetStart(mFileInfo.Start);
    options->SetFrameCount(mFileInfo.FrameCount);
    options->SetTimeMode(KTime::eModeGlobal, mFileInfo.FrameRate);
    return options;
}

// Reading.

bool KOzaReaderCollada::Fail(const KString& message) {
    mLog.Add(message);
    // Read puts this into its error. A later call replaces it, which Read uses to name low memory
    // instead of what looked like damage.
    mReason = message;
    return false;
}

bool KOzaReaderCollada::IsElsewhere(const KString& url) {
    // "other.dae#Cube" has its '#' at 9 and names another file; "#Cube" has it at 0 and means this
    // document. A url without '#' is not taken for another file either.
    const bool isElsewhere = url.Find('#') > 0;
    if (isElsewhere)
        WarnOnce("Warning: other files are not read: ", url);
    return isElsewhere;
}

bool KOzaReaderCollada::Read(KOzaScene& scene, KStreamOptions* options) {
    if (!options) {
        mError.SetLastErrorID(eStreamOptionsNotSet);
        return false;
    }
    mReading = std::make_unique<Reading>();
    mReason.Empty();
    mLog.ForgetNames();
    ResetFileInfo();

    const DAE_MemoryWatch memory;
    KOzaUnfinishedRead unfinished(scene);
    // The order matters: Finish is reached only when parsing and reading succeeded and memory held
    // out.
    if (!ParseDocument() || !ReadCollada(scene, xmlDocGetRootElement(mReading->Document.get())) ||
        memory.IsMemoryLow() || !unfinished.Finish()) {
        // A good document looks damaged then.
        if (memory.IsMemoryLow())
            Fail("Memory ran low");
        mReading.reset();
        mMessage += kFailure;
        mLog.Add(kFailure);
        mError.SetLastError(eFileCorrupted, mFileName + ": " + mReason + "\n" + kFailure);
        return false;
    }

    // Only a reading that succeeded gets here, so a failed one leaves the scene's own information
    // alone.
    if (!scene.GetSceneInfo())
        scene.SetSceneInfo(mManager.CreateKOzaSceneInfo());
    *scene.GetSceneInfo() = mReading->SceneInfo;
    mReading.reset();
    return true;
}

bool KOzaReaderCollada::ParseDocument() {
    // By its name, the library would take the file for a URI.
    std::FILE* file = nullptr;
    if (!WideCharFileOpen(&file, mFileName, "rb"))
        return Fail("The file can't be opened");
    // Both owners release at each return below. The parser reads from the descriptor but does not
    // close it, so the stream has to outlive the call.
    const std::unique_ptr<std::FILE, decltype(&std::fclose)> stream(file, &std::fclose);
    const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(xmlNewParserCtxt(),
                                                                              &xmlFreeParserCtxt);
    if (!parser)
        return false;

    bool hasType = false;
    parser->_private = &hasType;
    parser->sax->internalSubset = RefuseDocumentType;
    // HUGE lifts the parser's limits on the length of a text, which the numbers of a large mesh
    // can pass. NONET keeps it off the network. NOERROR and NOWARNING stop its own output; the
    // error is taken from lastError below.
    constexpr int kOptions = XML_PARSE_HUGE | XML_PARSE_NOBLANKS | XML_PARSE_COMPACT | XML_PARSE_NONET |
                             XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    mReading->Document.reset(xmlCtxtReadFd(parser.get(), fileno(file), nullptr, nullptr, kOptions));
    // Asked first: the stop would otherwise be reported as an ordinary parse error.
    if (hasType)
        return Fail("Documents with a document type are not read");
    if (mReading->Document)
        return true;
    // The parser's messages end with a line break, which UnPad removes.
    const xmlError& error = parser->lastError;
    return Fail(KString("line ") + error.line + ": " + KString(error.message).UnPad(KString::ePadTrailing));
}

bool KOzaReaderCollada::ReadCollada(KOzaScene& scene, xmlNode* root) {
    if (!root || !DAE_IsType(root, "COLLADA"))
        return Fail("ERROR: the main structure is not <COLLADA>");
    if (!CheckStructure(root))
        return false;
    if (xmlNode* asset = findChildByType(root, "asset"))
        ImportAsset(asset, mReading->SceneInfo);

    // The table decides the order, not the document: an image that stands behind the effects is
    // still read before them.
    for (const Library& library : Library::kAll) {
        const bool isUsed = !library.User || findChildByType(root, library.User);
        for (xmlNode* child = DAE_GetElement(root->children); child; child = DAE_GetElement(child->next)) {
            if (!library.Fits(child))
                continue;
            if (!isUsed)
                Warn(KString("Warning: ") + library.Name + " exists but there is no " + library.User +
                     " using it. This library will not be read.");
            else if (!ImportLibrary(child, library))
                return false;
        }
    }

    // This root is not the scene's. The steps up to MoveNodes work below it, and it never gets
    // into the scene itself.
    mReading->Root = mManager.CreateKOzaNode("");
    if (!ImportScene(findChildByType(root, "scene")) || !ConnectControllers())
        return false;
    // Until here, animations were only indexed: the nodes that they move exist since ImportScene.
    for (xmlNode* animation : mReading->Animations) {
        if (!ImportAnimation(animation))
            return false;
    }
    // From here on, the xmlNode pointers kept in mReading, such as those in Animations and
    // VisualScenes, are dangling. No step that looks at the document may move below this line.
    mReading->Document.reset(); // the rest of the work takes memory, too
    DestroyLibraries();
    RemoveMorphTargets();
    ConvertSceneUpAxisAndUnits(*mReading->Root);
    FinishCameras();
    // Works below mReading->Root, so it has to come before MoveNodes takes the children away.
    if (mReading->IsOwn)
        RestoreNameSpaces();
    MoveNodes(scene);
    CreateBindPoses(scene);
    ImportTake(scene);
    return true;
}

/// Whether nothing stands in the document that the format does not know.
bool KOzaReaderCollada::CheckStructure(xmlNode* root) {
    xmlNode* first = DAE_GetElement(root->children);
    // A root without any element passes: nothing asks for an asset then, and the loop has nothing
    // to check.
    if (first && !findChildByType(root, "asset"))
        return Fail(KString("ERROR: <asset> node not found, at node: <") + DAE_GetType(first) + ">");

    bool isBehindScene = false;
    for (xmlNode* child = first; child; child = DAE_GetElement(child->next)) {
        const KString type = DAE_GetType(child);
        if (type == "asset" || type == "extra")
            continue;
        // Asset and extra were passed above, so they may follow the scene; anything else, even a
        // second scene, fails.
        if (isBehindScene)
            return Fail("ERROR: extra structure at the end of the main structure: <" + type + ">");
        isBehindScene = type == "scene";
        // "library_nodes" has no entry in Library::kAll and would fail below as unknown.
        if (isBehindScene || type == "library_nodes")
            continue;

        if (type == "library")
            mLog.AddOnce(type, "Warning: structure " + type + " is deprecated in Collada 1.4.");
        const bool isKnown =
            std::ranges::any_of(Library::kAll, [&](const Library& library) { return library.Fits(child); });
        if (isKnown)
            continue;
        const KString oldType = DAE_GetProperty(child, "type");
        // Of the old form, only the type PHYSICS gets past this without an entry in the table;
        // like the names in kUnsupportedLibraries, it ends in a warning.
        if (type == "library" && oldType != "PHYSICS")
            return Fail("ERROR: Unrecognized library element: " + oldType);
        if (type != "library" && !DAE_IsOneOf(child, kUnsupportedLibraries))
            return Fail("ERROR: unknown structure in the main structure: <" + type + ">");
        WarnOnce(kUnsupportedLibrary, type == "library" ? oldType : type);
    }
    return true;
}

bool KOzaReaderCollada::ImportLibrary(xmlNode* element, const Library& library) {
    for (xmlNode* child = DAE_GetElement(element->children); child;) {
        // ImportGeometry removes its element from the document, after which the child's next
        // pointer can't be read.
        xmlNode* next = DAE_GetElement(child->next); // the child may go
        if (DAE_IsType(child, library.Child) && (OzaSdkIsMemoryLow() || !(this->*library.Import)(child)))
            return false;
        child = next;
    }
    return true;
}

void KOzaReaderCollada::ImportAsset(xmlNode* element, KOzaSceneInfo& info) {
    static constexpr struct {
        const char* Type;
        KString KOzaSceneInfo::*Text;
    } kTexts[] = {{"author", &KOzaSceneInfo::mAuthor},     {"comments", &KOzaSceneInfo::mComment},
                  {"title", &KOzaSceneInfo::mTitle},       {"subject", &KOzaSceneInfo::mSubject},
                  {"keywords", &KOzaSceneInfo::mKeywords}, {"revision", &KOzaSceneInfo::mRevision}};
    static constexpr const char* kUpAxes[] = {"X_UP", "Y_UP", "Z_UP"};

    // Goes through all levels, since the author and the tool stand in a "contributor" below the
    // asset. Where a type occurs more than once, the last one wins.
    for (xmlNode* child = element; (child = DAE_GetNextBelow(element, child));) {
        const KString text = DAE_GetContent(child);
        for (const auto& [type, member] : kTexts) {
            if (DAE_IsType(child, type))
                info.*member = text;
        }
        if (DAE_IsType(child, "authoring_tool")) {
            mReading->IsOwn = text == kDaeAuthoringTool;
        } else if (DAE_IsType(child, "unit")) {
            ImportUnit(DAE_GetProperty(child, "meter"));
        } else if (DAE_IsType(child, "up_axis")) {
            // The index is 0 for X, 1 for Y and 2 for Z. Another text leaves UpAxis as it was.
            const auto* axis = std::ranges::find_if(kUpAxes, [&](const char* name) { return text == name; });
            if (axis != std::end(kUpAxes))
                mReading->UpAxis = static_cast<int>(axis - kUpAxes);
            else
                Warn("Warning: Unrecognized up_axis value: " + text);
        }
    }
}

void KOzaReaderCollada::ImportUnit(const KString& metres) {
    constexpr double kSmallestScale = 0.1f;
    // Nodes have their scaling in single precision.
    const double scale = 100 * kTextToDouble(metres);
    const auto stored = static_cast<float>(scale);
    // The scale is centimetres per unit: "0.0254" gives 2.54. "0", a negative number, or one that
    // a float holds only as 0 or infinity gives 100, as if the unit were a metre.
    mReading->UnitScale = std::isfinite(stored) && stored > 0 ? scale : 100;
    // Only a warning: "0.0005" gives 0.05, which is kept.
    if (mReading->UnitScale < kSmallestScale)
        Warn("Meter conversion factor is too small or invalid: " + metres);
}

bool KOzaReaderCollada::IndexVisualScene(xmlNode* element) {
    // Nothing is read yet: ImportScene looks up by id the scenes that are shown, and others stay
    // unread.
    mReading->VisualScenes.Add(DAE_GetProperty(element, "id"), element);
    return true;
}

bool KOzaReaderCollada::ImportGeometry(xmlNode* element) {
    const KString id = DAE_GetProperty(element, "id");
    // The entry is made even if no mesh follows; its Mesh is null then, which later steps have to
    // expect.
    Geometry& geometry = mReading->Geometries.Add(id);
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        if (!DAE_IsType(child, "mesh")) {
            if (!DAE_IsType(child, "asset") && !DAE_IsType(child, "extra"))
                WarnOnce("Unrecognized geometry element: ", DAE_GetType(child));
            continue;
        }
        if (!DAE_GetElement(child->children))
            continue;
        if (geometry.Mesh)
            return Fail("ERROR: more than one mesh defined for library " + id);
        geometry.Mesh = mManager.CreateKOzaMesh();
        if (!ImportMesh(child, *geometry.Mesh, geometry.Symbols))
            return false;
    }

    // The text of large meshes takes more room than they do.
    DAE_Remove(element);
    return true;
}

/// Reads the visual scenes that are shown.
bool KOzaReaderCollada::ImportScene(xmlNode* element) {
    // Has to be known before the first node is read. The whole document is asked, as a library may
    // hold the instance_node.
    mReading->ReadsNodesOnce = !HasRepetitions(xmlDocGetRootElement(mReading->Document.get()));
    for (xmlNode* child = element ? DAE_GetElement(element->children) : nullptr; child;
         child = DAE_GetElement(child->next)) {
        if (!DAE_IsType(child, "instance_visual_scene")) {
            WarnOnce("Warning: structure is not supported in <scene>: ", DAE_GetType(child));
            continue;
        }
        const DAE_Url url = DAE_GetUrl(child);
        if (IsElsewhere(url.url))
            continue;
        xmlNode* scene = mReading->VisualScenes.Find(url.id);
        if (!scene)
            return Fail("Scene not found: " + url.url);
        if (!ImportVisualScene(scene))
            return false;
    }
    return true;
}

// The end.

/// Destroys what the libraries still have: nodes got copies of it, or nothing.
void KOzaReaderCollada::DestroyLibraries() {
    for (Geometry& geometry : mReading->Geometries) {
        // A shown mesh hangs on a node by now and goes with it; only those that no node took are
        // destroyed here.
        if (geometry.Mesh && !geometry.IsShown)
            mManager.DestroyKOzaNodeAttribute(geometry.Mesh);
    }
    for (KOzaNode* node : mReading->AttributeNodes)
        mManager.DestroyKOzaNode(node, true);
}

/// What shapes were made of is no part of the scene.
void KOzaReaderCollada::RemoveMorphTargets() {
    KSet removed;
    for (const KString* target : mReading->ConnectedTargets)
        for (KOzaNode* node : FindInstances(*target))
            removed.Add(reinterpret_cast<std::uintptr_t>(node), 1);
    if (removed.GetCount() == 0)
        return;

    // A node below another one that is removed goes with it.
    KArrayTemplate<KOzaNode*> tops;
    for (KOzaNodeWalk walk(mReading->Root); walk.Step();) {
        // The way down meets an upper node before those below it. Skipping its children keeps them
        // out of the list: they go with it, and destroying them again would touch freed memory.
        if (!walk.IsWayUp() && removed.Get(reinterpret_cast<std::uintptr_t>(walk.GetNode()))) {
            tops.Add(walk.GetNode());
            walk.SkipChildren();
        }
    }
    // Destroyed after the walk, which would otherwise have to step on from a node that is gone.
    for (KOzaNode* node : tops)
        mManager.DestroyKOzaNode(node, true);
}

void KOzaReaderCollada::MoveNodes(KOzaScene& scene) {
    // A reference rather than a plain pointer, since the test below asks whether the node still
    // exists after its children have moved.
    const KOzaReference<KOzaNode> holder(mReading->Root);
    KOzaUnfinishedRead::MoveChildren(*holder, *scene.GetRootNode());
    if (holder)
        mManager.DestroyKOzaNode(holder, true);

    // Of materials and textures, the scene knows those that are in use.
    KSet used;
    KArrayTemplate<KOzaMaterial*> materials;
    // Asked after the move, when the scene has the new nodes; before, the new materials would look
    // unused.
    scene.FillMaterialArray(materials);
    for (const KOzaMaterial* material : materials)
        used.Add(reinterpret_cast<std::uintptr_t>(material), 1);
    KArrayTemplate<KOzaTexture*> textures;
    scene.FillTextureArray(textures);
    for (const KOzaTexture* texture : textures)
        used.Add(reinterpret_cast<std::uintptr_t>(texture), 1);
    // An entry is null if its material is gone already. Materials in use stay; the others were
    // read but are bound to nothing in the scene.
    for (const KOzaReference<KOzaMaterial>& material : mReading->CreatedMaterials) {
        if (material && !used.Get(reinterpret_cast<std::uintptr_t>(static_cast<KOzaMaterial*>(material))))
            mManager.DestroyKOzaMaterial(material);
    }
    for (const KOzaReference<KOzaTexture>& texture : mReading->CreatedTextures) {
        if (texture && !used.Get(reinterpret_cast<std::uintptr_t>(static_cast<KOzaTexture*>(texture))))
            mManager.DestroyKOzaTexture(texture);
    }
}

/// Makes the take of the document current, and tells how long it is.
void KOzaReaderCollada::ImportTake(KOzaScene& scene) {
    // A scene only knows the takes of its objects, and a still document animates none.
    if (!scene.GetRootNode()->FindTakeNode(kTakeName))
        scene.GetRootNode()->CreateTakeNode(kTakeName);
    KOzaTakeInfo info;
    info.mName = kTakeName;
    info.mLocalTimeSpan = info.mReferenceTimeSpan = KTimeSpan(mFileInfo.Start, mFileInfo.Stop);
    scene.SetTakeInfo(info);
    scene.SetCurrentTake(kTakeName);
    // It tells what lacks the take, which is no failure.
    scene.GetError().ClearLastError();
}

/// This system's documents have '_' between a namespace and a name. At the start of a name it is no border,
/// nor in that of the node above all others.
void KOzaReaderCollada::RestoreNameSpace(KOzaObject& object) {
    KString name = object.GetNameWithoutNameSpacePrefix();
    // Find gives 0 when the name begins so: "Oza_Root" must not become "Oza:Root", and "Oza_Root2"
    // stays as it is, too.
    if (name.Find(kDaeRootNodeName) == 0)
        return;
    // "__rig_arm_L" becomes "__rig:arm:L": strspn counts the two underscores at the start, and the
    // loop begins behind them.
    for (int i = static_cast<int>(std::strspn(name, "_")); i < name.GetLen(); ++i) {
        if (name[i] == '_')
            name[i] = ':';
    }
    object.SetName(object.GetNameSpacePrefix() + name);
    // The namespace is all before the last ':', so "__rig:arm" for "__rig:arm:L". Without a ':',
    // ReverseFind is negative, and the maximum with 0 makes the namespace empty.
    object.SetNameSpace(name.Left(std::max(name.ReverseFind(':'), 0)));
}

/// Gives everything that was read the name from which this system made its id.
void KOzaReaderCollada::RestoreNameSpaces() {
    for (KOzaNodeWalk walk(mReading->Root); KOzaNode* node = walk.NextNode();)
        RestoreNameSpace(*node);
    for (KOzaMaterial* material : mReading->CreatedMaterials) {
        if (material)
            RestoreNameSpace(*material);
    }
    for (KOzaTexture* texture : mReading->CreatedTextures) {
        if (texture)
            RestoreNameSpace(*texture);
    }
}

} // namespace ozaplugins_200602
