#pragma once

#include "kobject/kweaknamemap.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/io/kozaio.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"
#include "token/iozaobject.h"

#include <map>
#include <unordered_set>
#include <vector>

namespace ozaplugins_200602 {

class KOzaObject;
class KOzaTexture;

/// Nodes by name; of those that bear one name, the first that was added. Nodes may be destroyed meanwhile.
class KOzaNodeNames {
public:
    KOzaNodeNames() = default;
    /// Those below a node with their current names, in the order of a depth-first search.
    explicit KOzaNodeNames(KOzaNode& root);

    void Add(KOzaNode& node);
    /// Whatever prefix the name has. Null for "".
    KOzaNode* Find(const char* name) const {
        return name && *name ? mNodes.Find(KOzaSdkManager::PrefixName("Model::", name)) : nullptr;
    }

    int GetCount() const { return mNodes.GetCount(); }
    /// In the order of names; null for a node that is gone.
    KOzaNode* GetAt(int index) const { return mNodes.GetAt(index); }

private:
    ozaplugins_200602_KBaselib::KWeakNameMap<KOzaNode> mNodes;
};

/// What all blocks of one read scene share. The driver makes it for one read.
///
/// Blocks are read by functions, one header for each kind, from the block that is open.
///
/// Whoever listens to the scene may destroy what joins it, so all that is kept here becomes null with its
/// object.
struct KOzaReadContext {
    /// Names that blocks mention before their bearers are there, each with the object that mentioned it.
    template <typename Object> using Mention = std::pair<KString, KOzaReference<Object>>;
    template <typename Object> using Mentions = std::vector<Mention<Object>, KSdkAllocator<Mention<Object>>>;

    ozaplugins_200602_KOzaObject::IOzaObject& File;
    KOzaScene& Scene;
    KStreamOptionsOza& Options;
    KOzaSdkManager& Manager;
    /// Whom to tell what is going on.
    KOzaIO& FrontEnd;
    /// The reader's own: whoever fails sets it.
    KError& Error;

    /// Whether the layout is that of files before version 6. Where the two differ, one function has a branch.
    bool IsBeforeVersion6() const { return File.IsBeforeVersion6(); }

    // Objects by the names under which the file refers to them ("Material::Skin").

    void Register(KOzaObject& object);
    void Register(const char* name, KOzaObject& object);
    /// The object's property handler, to which connections lead; null for an unknown name.
    KPlug* FetchHandler(const char* name) const;

    /// The block that WriteProperties makes; what the object lacks becomes a new property.
    void ReadProperties(KOzaObject& object);

    /// The nodes that this read made, by their names in the file ("Model::Arm"), whatever they are called
    /// now.
    KOzaNodeNames Nodes = {};

    /// Those that the file embeds and that could be put nowhere, with the reason.
    std::map<KString, KString, std::less<KString>, KSdkAllocator<std::pair<const KString, KString>>>
        MissingImages = {};

    // Before version 6, what is connected when all nodes are there.
    Mentions<KOzaNode> LookAtTargets = {};
    Mentions<KOzaNode> UpVectorNodes = {};
    Mentions<KOzaLink> LinkNodes = {};
    Mentions<KOzaLink> LinkAssociateModels = {};
    Mentions<KOzaCamera> CameraBackgrounds = {};

    /// Textures of files before version 6 that takes will animate, by their names.
    std::unordered_set<const KOzaTexture*, std::hash<const KOzaTexture*>, std::equal_to<>,
                       KSdkAllocator<const KOzaTexture*>>
        AnimatedTextures = {};
};

} // namespace ozaplugins_200602
