#pragma once

#include "kbaselib/karray.h"
#include "kobject/kplughandle.h"

namespace ozaplugins_200602 {

class KOzaNode;
class KOzaScene;
class KOzaSdkManager;
class KOzaTakeNodeContainer;

// What KOzaScene does with the connections between its objects; its operations of the same names say when.

/// Connects the materials in the direct arrays of layers to the nodes of their geometries. Indices that lead
/// to none become -1.
void ConnectMaterials(KOzaScene& scene);
void ConnectTextures(KOzaScene& scene);

/// Both of these for as long as it lives: connections that were there before stay, and whoever replaces a
/// material in a layer afterwards has replaced it everywhere.
class KOzaLayerConnections {
public:
    explicit KOzaLayerConnections(KOzaScene& scene);
    ~KOzaLayerConnections();
    KOzaLayerConnections(const KOzaLayerConnections&) = delete;
    KOzaLayerConnections& operator=(const KOzaLayerConnections&) = delete;

    struct Connection {
        ozaplugins_200602_KBaselib::HdlKPlug Medium;
        ozaplugins_200602_KBaselib::HdlKPlug Node;
    };

private:
    ozaplugins_200602_KBaselib::KArrayTemplate<Connection> mConnections;
};

/// Takes back the connections of nodes to materials and textures that their layers have anyway, such as files
/// bring.
void RemoveLayerConnections(KOzaScene& scene);

/// Adds to the direct arrays of layers what is connected to their nodes. Indices that counted the connections
/// lead into the direct array afterwards.
void BuildMaterialLayersDirectArray(KOzaScene& scene);
void BuildTextureLayersDirectArray(KOzaScene& scene);

/// Gives each texture of the scene the clip of its file, and each light of the manager that of its gobo.
void ConnectVideos(KOzaScene& scene);

/// Makes the clip of a file and connects it to the object, unless this has one already or there is no file
/// name. The clip is called like the media or, when that has no name, like the last name. The relative file
/// name may be null.
void ConnectVideoToNodeUsing(KOzaTakeNodeContainer* object, const char* fileName,
                             const char* relativeFileName, const char* mediaName, const char* name,
                             KOzaSdkManager* manager);

// Skinning: links on geometries, or skin and cluster deformers. The originals stay.

void BuildKOzaLinkFromKOzaDeformer(KOzaScene& scene);
/// Links without a node are left out.
void BuildKOzaDeformerFromKOzaLink(KOzaScene& scene);
void RemoveKOzaDeformers(KOzaScene& scene);

/// Skeletons of old files that begin below a node without skeleton: they take over its scaling, too.
void FixInheritType(KOzaNode* node);

} // namespace ozaplugins_200602
