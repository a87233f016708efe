#pragma once

#include "kbaselib/knamemap.h"
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/collada/daerecords.h"
#include "ozafilesdk/collada/daetext.h"
#include "ozafilesdk/collada/kozareadercollada.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/scene/kozasceneinfo.h"

#include <libxml/parser.h>
#include <map>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KNameMap;

/// The strings of a "source", which go with the list.
struct DAE_StringArray : KArrayTemplate<KString*> {
    DAE_StringArray() = default;
    ~DAE_StringArray() { DeleteAndClear(*this); }
    DAE_StringArray(const DAE_StringArray&) = delete;
    DAE_StringArray& operator=(const DAE_StringArray&) = delete;
};

/// Reads the source of an input. Of several inputs of one kind, the first that has values counts.
template <typename T> void ImportFirstSource(xmlNode* source, KArrayTemplate<T>& values) {
    if (values.GetCount() == 0)
        ImportSource(source, values);
}

/// A skin, a morph, or both.
struct KOzaReaderCollada::Controller {
    struct Joint {
        KString Name;
        KOzaXMatrix BindMatrix;
        KArrayTemplate<int> Points;
        KArrayTemplate<double> Weights;
    };

    KString Id;
    /// What is deformed: a geometry or another controller.
    KString SourceId;

    bool IsSkin = false;
    KOzaXMatrix BindShapeMatrix;
    std::deque<Joint, KSdkAllocator<Joint>> Joints;

    bool IsMorph = false;
    DAE_StringArray TargetIds;
    KArrayTemplate<double> Weights;
    /// Under which animations know the weights.
    KString WeightsId;
};

/// A node whose geometry is deformed.
struct KOzaReaderCollada::ControllerInstance {
    KOzaReference<KOzaNode> Node;
    const Controller* Skin = nullptr;
    const Controller* Morph = nullptr;
    xmlNode* Element = nullptr;
};

/// A node with all that stands below it, as places in the list of nodes.
struct KOzaReaderCollada::Skeleton {
    int First;
    int End;
};

/// A material with its images, or an effect from which materials are made.
struct KOzaReaderCollada::Look {
    KOzaMaterial* Material = nullptr;
    KSdkVector<KOzaTexture*> Textures;
};

struct KOzaReaderCollada::Geometry {
    /// Null for one that is no mesh.
    KOzaMesh* Mesh = nullptr;
    /// What the materials are called that a node has to bind, by their index in the mesh.
    DAE_StringArray Symbols;
    /// The first node that shows the mesh gets it, and the others copies.
    bool IsShown = false;
};

/// The node with the shapes of a morph, and the shape of each target: -1 for one that was refused.
struct KOzaReaderCollada::ShapeConnection {
    KOzaNode* Node = nullptr;
    KArrayTemplate<int> Shapes;
};

/// What one reading of a document knows. It begins empty.
struct KOzaReaderCollada::Reading {
    struct Image {
        KString Name;
        KString FileName;
        KString RelativeFileName;
    };
    /// A node in the order of the document, and where the nodes below it end.
    struct NodeEntry {
        KOzaNode* Node;
        int End = 0;
    };
    struct Sid {
        KString Name;
        int Entry;
    };
    /// An element whose numbers can be animated.
    struct Target {
        const char* Element;
        int Axis;
    };

    std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> Document{nullptr, &xmlFreeDoc};
    KOzaSceneInfo SceneInfo;
    /// Whether this system wrote the document.
    bool IsOwn = false;
    int UpAxis = 1;
    /// In centimetres.
    double UnitScale = 100;

    /// The nodes grow below this one, outside any scene.
    KOzaNode* Root = nullptr;

    // Libraries.

    DAE_Records<Image> Images;
    DAE_Records<Look> Effects;
    DAE_Records<Look> Materials;
    KSdkVector<KOzaReference<KOzaMaterial>> CreatedMaterials;
    KSdkVector<KOzaReference<KOzaTexture>> CreatedTextures;
    KNameMap<KOzaMaterial> Placeholders{true};
    /// Cameras and lights, each on a node of its own: there they keep all values.
    KNameMap<KOzaNodeAttribute> Attributes{true};
    KSdkVector<KOzaNode*> AttributeNodes;
    DAE_Records<Geometry> Geometries;
    DAE_Records<Controller> Controllers;
    KNameMap<const Controller> MorphsBySource{true};
    /// What skins call their joints.
    KCharPtrSet JointNames;
    KNameMap<xmlNode> VisualScenes{true};
    KSdkVector<xmlNode*> Animations;
    /// Their sources and samplers, by animation and id. The first with an id also answers for any animation.
    static constexpr xmlNode* kAnyAnimation = nullptr;
    using AnimationElementKey = std::pair<const xmlNode*, KString>;
    std::map<AnimationElementKey, xmlNode*, std::less<>,
             KSdkAllocator<std::pair<const AnimationElementKey, xmlNode*>>>
        AnimationElements;
    /// What their channels move.
    KCharPtrSet TargetKeys;

    // Nodes.

    /// Whether what was read of a node can go.
    bool ReadsNodesOnce = false;
    /// All "node" elements, once an instance asks for one.
    KNameMap<xmlNode> NodeElements{true};
    int InstancedNodeCount = 0;
    KSdkVector<NodeEntry> Nodes;
    /// Places in Nodes, counted from 1.
    KCharPtrSet NodesById;
    KSdkVector<Sid> Sids;
    /// Which nodes show an element of a library.
    KNameMap<KOzaNode> Instances{true};
    KSdkVector<ControllerInstance> ControllerInstances;
    KSdkVector<KOzaReference<KOzaNode>> LookAtCameras;

    // Animation.

    DAE_Records<Target> Targets;
    DAE_Records<ShapeConnection> ShapeConnections;
    /// The geometries that became shapes.
    KSdkVector<const KString*> ConnectedTargets;
    bool HasKeys = false;

    Reading() {
        JointNames.SetCaseSensitive(true);
        TargetKeys.SetCaseSensitive(true);
        NodesById.SetCaseSensitive(true);
    }
};

} // namespace ozaplugins_200602
