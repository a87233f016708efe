#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/collada/daetransforms.h"
#include "ozafilesdk/collada/kozareadingcollada.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr int kMostInstancedNodes = 100000;

/// The cameras that every scene of some programs has.
constexpr const char* kDefaultCameras[] = {"persp", "top",  "bottom", "left",
                                           "right", "side", "front",  "back"};

bool IsNode(xmlNode* element) { return DAE_IsType(element, "node"); }
bool IsNodeInstance(xmlNode* element) { return DAE_IsType(element, "instance_node"); }
bool IsInstance(xmlNode* element) {
    constexpr const char* types[] = {"instance", "instance_geometry", "instance_camera", "instance_light",
                                     "instance_controller"};
    return DAE_IsOneOf(element, types);
}

/// Whether the node only turns the camera or the light of the one above, see DAE_TransformPart.
bool IsAim(xmlNode* element) {
    return IsNode(element) && DAE_GetProperty(DAE_GetElement(element->children), "sid") == kDaeAimSid;
}

/// A node without an id is known by its name.
KString GetNodeId(xmlNode* element) {
    const KString id = DAE_GetProperty(element, "id");
    return id.IsEmpty() ? DAE_GetProperty(element, "name") : id;
}

} // namespace

// The hierarchy.

/// Makes the nodes of a visual scene below the parent. Documents nest them too deep for a recursion.
bool KOzaReaderCollada::ImportVisualScene(xmlNode* element) {
    struct Level {
        xmlNode* Element;
        xmlNode* NextChild;
        KOzaNode* Node;
        int Entry;
        bool IsInstanced;
    };
    KSdkVector<Level> levels{{element, DAE_GetElement(element->children), mReading->Root, -1, false}};
    KSet open;
    while (!levels.empty()) {
        Level& level = levels.back();
        xmlNode* child = level.NextChild;
        if (!child) {
            if (level.Entry >= 0)
                mReading->Nodes[level.Entry].End = static_cast<int>(mReading->Nodes.size());
            open.Remove(reinterpret_cast<std::uintptr_t>(level.Element));
            levels.pop_back();
            continue;
        }
        level.NextChild = DAE_GetElement(child->next);
        if (level.Entry < 0 && !CheckSceneChild(child))
            return false;

        // An instance stands for a node elsewhere in the document.
        const bool isInstance = IsNodeInstance(child);
        if (!isInstance && (!IsNode(child) || IsAim(child)))
            continue;
        if (isInstance && !FindInstancedNode(child, open))
            return false;
        if (!child)
            continue;
        const KString id = GetNodeId(child);
        if (!IsNodeExportable(child, id))
            continue;

        const bool isInstanced = isInstance || level.IsInstanced;
        if (isInstanced && ++mReading->InstancedNodeCount > kMostInstancedNodes)
            return Fail("ERROR: too many nodes are instances of others");
        if (OzaSdkIsMemoryLow())
            return false;
        KOzaNode& node = CreateNode(id, *level.Node);
        const int entry = AddNodeEntry(child, id, node);
        if (!ImportNode(child, node, id))
            return false;
        open.Add(reinterpret_cast<std::uintptr_t>(child), 1);
        levels.push_back({child, DAE_GetElement(child->children), &node, entry, isInstanced});
    }
    return true;
}

/// Puts the node that an instance names in its place, or null where it is passed over.
bool KOzaReaderCollada::FindInstancedNode(xmlNode*& element, const KSet& open) {
    const DAE_Url url = DAE_GetUrl(element);
    element = nullptr;
    if (IsElsewhere(url.url))
        return true;
    element = FindNodeElement(url.id);
    if (!element)
        return Fail("Library not found: " + url.url);
    if (open.Get(reinterpret_cast<std::uintptr_t>(element))) {
        WarnOnce("Warning: a node can't be shown inside itself: ", url.id);
        element = nullptr;
    }
    return true;
}

bool KOzaReaderCollada::CheckSceneChild(xmlNode* element) {
    constexpr const char* ignored[] = {"asset", "extra", "boundingbox", "evaluate_scene"};
    if (DAE_IsOneOf(element, ignored)) {
        WarnOnce("Warning: structure is not supported in <visual_scene>: ", DAE_GetType(element));
        return true;
    }
    return IsNode(element) || IsNodeInstance(element) ||
           Fail("ERROR: structure " + DAE_GetType(element) + " unknown");
}

/// A new node that places itself by its pivots, and inherits scaling as documents mean it.
KOzaNode& KOzaReaderCollada::CreateNode(const KString& name, KOzaNode& parent) {
    KOzaNode& node = *mManager.CreateKOzaNode(name);
    node.SetTransformationInheritType(eInheritRSrs);
    node.SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotActive);
    parent.AddChild(&node);
    return node;
}

/// Notes the node under all names by which others refer to it; answers its place.
int KOzaReaderCollada::AddNodeEntry(xmlNode* element, const KString& id, KOzaNode& node) {
    const int entry = static_cast<int>(mReading->Nodes.size());
    mReading->Nodes.push_back({&node});
    mReading->NodesById.Add(id, entry + 1);
    // Only skins ask for the others.
    const KString sid = mReading->Controllers.IsEmpty() ? KString() : DAE_GetProperty(element, "sid");
    if (!sid.IsEmpty())
        mReading->Sids.push_back({sid, entry});
    return entry;
}

/// The first "node" element with the id, wherever it stands.
xmlNode* KOzaReaderCollada::FindNodeElement(const KString& id) {
    KNameMap<xmlNode>& elements = mReading->NodeElements;
    if (elements.GetCount() == 0) {
        xmlNode* root = xmlDocGetRootElement(mReading->Document.get());
        for (xmlNode* element = root; element; element = DAE_GetNextBelow(root, element)) {
            if (IsNode(element))
                elements.Add(DAE_GetProperty(element, "id"), element);
        }
    }
    return elements.Find(id);
}

/// Whether the node is more than one of the cameras through which a program shows every scene.
bool KOzaReaderCollada::IsNodeExportable(xmlNode* element, const KString& id) {
    if (std::ranges::none_of(kDefaultCameras, [&](const char* camera) { return id == camera; }))
        return true;
    // Skins have joints of any type.
    if (DAE_GetProperty(element, "type") == "JOINT" || mReading->JointNames.Get(id) ||
        mReading->JointNames.Get(DAE_GetProperty(element, "sid")))
        return true;
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        const bool isCamera = DAE_IsType(child, "instance_camera") || IsAim(child);
        if (!isCamera && (IsInstance(child) || IsNode(child) || IsNodeInstance(child)))
            return true;
    }
    Warn("Warning: Camera " + id + " will not be imported.");
    return false;
}

// One node.

/// Reads everything of a node but the nodes below it.
bool KOzaReaderCollada::ImportNode(xmlNode* element, KOzaNode& node, const KString& id) {
    if (!ImportTransforms(element, node))
        return false;

    KSdkVector<xmlNode*> instances;
    bool hasNodes = false;
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        if (IsInstance(child))
            instances.push_back(child);
        else if (IsAim(child) && !node.GetNodeAttribute()) {
            if (!ImportAim(child, node))
                return false;
        } else
            hasNodes |= IsNode(child) || IsNodeInstance(child);
    }

    // A node shows one thing. Further ones get nodes of their own, and so does what would turn the others.
    const bool isAlone = instances.size() == 1 && !hasNodes;
    int count = 0;
    for (xmlNode* instance : instances) {
        const bool needsNode = node.GetNodeAttribute() || (!isAlone && IsTurned(instance));
        KOzaNode& place = needsNode ? CreateNode(id + "-" + ++count, node) : node;
        if (OzaSdkIsMemoryLow() || !ImportInstance(instance, place, false))
            return false;
        if (!place.GetNodeAttribute())
            place.SetNodeAttribute(mManager.CreateKOzaNull());
    }
    if (node.GetNodeAttribute())
        return true;

    if (DAE_GetProperty(element, "type") == "JOINT") {
        KOzaSkeleton* skeleton = mManager.CreateKOzaSkeleton();
        skeleton->SetSkeletonType(KOzaSkeleton::eLimbNode);
        node.SetNodeAttribute(skeleton);
    } else {
        node.SetNodeAttribute(mManager.CreateKOzaNull());
    }
    return true;
}

/// Gives the node the camera or the light of one below it.
bool KOzaReaderCollada::ImportAim(xmlNode* element, KOzaNode& node) {
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        if (IsInstance(child) && !node.GetNodeAttribute() && !ImportInstance(child, node, true))
            return false;
    }
    return true;
}

/// Whether the node of the instance is turned with it: cameras and some lights look along another axis here.
bool KOzaReaderCollada::IsTurned(xmlNode* instance) const {
    return DAE_GetPostRotation(mReading->Attributes.Find(DAE_GetUrl(instance).id)) != nullptr;
}

/// Gives the node what the instance names. An aimed one has its post-rotation already.
bool KOzaReaderCollada::ImportInstance(xmlNode* instance, KOzaNode& node, bool isAimed) {
    const DAE_Url url = DAE_GetUrl(instance);
    if (IsElsewhere(url.url))
        return true;
    mReading->Instances.Add(url.id, &node);
    if (const KOzaNodeAttribute* attribute = mReading->Attributes.Find(url.id)) {
        ImportNodeAttribute(node, *attribute, isAimed);
        if (node.GetCamera())
            ImportCameraInterest(instance->parent, node);
        return BindMaterials(instance, node, Geometry());
    }

    KString geometryId = url.id;
    const bool isController = !mReading->Geometries.Find(geometryId);
    if (isController && !ImportControllerInstance(instance, url, node, geometryId))
        return false;
    Geometry& geometry = *mReading->Geometries.Find(geometryId);
    if (!geometry.Mesh)
        return BindMaterials(instance, node, geometry);

    // What is deformed leaves the library's mesh as it is.
    KOzaMesh* mesh = geometry.Mesh;
    if (geometry.IsShown || isController) {
        mesh = mManager.CreateKOzaMesh();
        CopyMesh(mesh, geometry.Mesh);
    } else {
        geometry.IsShown = true;
    }
    node.SetNodeAttribute(mesh);
    node.SetShadingMode(KOzaNode::eShadingLight);
    return BindMaterials(instance, node, geometry);
}

void KOzaReaderCollada::ImportNodeAttribute(KOzaNode& node, const KOzaNodeAttribute& source, bool isAimed) {
    CopyNodeAttribute(&node, source.GetNode());
    const KOzaVector4* rotation = isAimed ? nullptr : DAE_GetPostRotation(&source);
    if (!rotation)
        return;
    node.SetPostRotation(KOzaNode::eSourceSet, *rotation);
    node.SetRotationActive(true);
}

/// Tells a camera what its node was told to look at. It learns the place in the world at the end.
void KOzaReaderCollada::ImportCameraInterest(xmlNode* element, KOzaNode& node) {
    KOzaVector4 eye, interest, up;
    KOzaXMatrix matrix;
    if (!ImportLookAt(element, eye, interest, up, matrix))
        return;
    KOzaCamera& camera = *node.GetCamera();
    camera.SetUpVector(up);
    camera.SetFocusDistanceSource(KOzaCamera::eCameraInterest);
    camera.SetSpecificDistance(eye.Distance(interest));
    mReading->LookAtCameras.emplace_back(&node);
}

/// The nodes that show an element of a library.
KArrayTemplate<KOzaNode*> KOzaReaderCollada::FindInstances(const KString& id) const {
    KArrayTemplate<KOzaNode*> nodes;
    int index = -1;
    const char* name = nullptr;
    if (mReading->Instances.Find(id, &index))
        for (; KOzaNode* node = mReading->Instances.GetAt(index, &name); ++index) {
            if (id != name)
                break;
            nodes.Add(node);
        }
    return nodes;
}

} // namespace ozaplugins_200602
