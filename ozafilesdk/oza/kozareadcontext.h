#pragma once

#include "kbaselib/knamemap.h"
#include "ozafilesdk/io/kozaio.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"
#include "token/iozaobject.h"

#include <unordered_set>
#include <vector>

namespace ozaplugins_200602 {

class KOzaCamera;
class KOzaLink;
class KOzaObject;
class KOzaTexture;
struct KOzaExtractedMedia;

/// What all blocks of one read scene share. The driver makes it for one read.
///
/// Blocks are read by functions, one header for each kind, from the block that is open.
struct KOzaReadContext {
    /// Names that blocks mention before their bearers are there, each with the object that mentioned it.
    template <typename Object>
    using Mentions = std::vector<std::pair<KString, Object*>, KSdkAllocator<std::pair<KString, Object*>>>;

    ozaplugins_200602_KOzaObject::IOzaObject& File;
    KOzaScene& Scene;
    KStreamOptionsOza& Options;
    KOzaSdkManager& Manager;
    /// Whom to tell what is going on.
    KOzaIO& FrontEnd;
    /// The reader's own: whoever fails sets it.
    KError& Error;
    /// The files that this reader took out of the scene file; they outlast the read.
    KOzaExtractedMedia& Media;

    /// Whether the layout is that of files before version 6. Where the two differ, one function has a branch.
    bool IsBeforeVersion6() const { return File.IsBeforeVersion6(); }

    // Objects by the names under which the file refers to them ("Material::Skin").

    void Register(KOzaObject& object);
    void Register(const char* name, KOzaObject& object);
    /// The object's property handler, to which connections lead; null for an unknown name.
    KPlug* FetchHandler(const char* name) const;

    /// The block that WriteProperties makes; what the object lacks becomes a new property.
    void ReadProperties(KOzaObject& object);

    /// The nodes that this read made, by their names in the file ("Model::Arm"): renaming does not change
    /// them. Those that are destroyed on the way are taken out.
    ozaplugins_200602_KBaselib::KNameMap<KOzaNode> Nodes{true};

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

/// The nodes below a node by their current names, whatever prefix is asked with; of those that bear one name,
/// the first of a depth-first search.
class KOzaNodeNames {
public:
    explicit KOzaNodeNames(KOzaNode& root);
    KOzaNode* Find(const char* name) const {
        return mNodes.Find(KOzaSdkManager::PrefixName("Model::", name));
    }

private:
    ozaplugins_200602_KBaselib::KNameMap<KOzaNode> mNodes{true};
};

} // namespace ozaplugins_200602
