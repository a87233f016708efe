/*
 * Carries materials and textures between two places: the direct arrays in the layers of
 * geometries, and the connections between property handlers. ConnectMedia turns arrays into
 * connections and BuildDirectArrays fills arrays from connections, both visiting layer elements
 * through ForEachElement. Connecting and disconnecting can make listeners take objects out of the
 * scene, so those walks ask a KOzaEntityWatch and end once it is no longer complete. The rest
 * gives textures and lights a clip for their file, and corrects how skeletons of old files inherit
 * scaling.
 */
#include "ozafilesdk/scene/kozasceneconnections.h"

#include "kbaselib/kpath.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

// Materials and textures. Element is KOzaLayerElementMaterial or KOzaLayerElementTexture.

namespace {

/// Calls the operation with each element of the kind, and the node that carries its geometry. The operation
/// answers whether both are still there; if not, the walk ends.
template <typename Element, typename Operation> void ForEachElement(KOzaScene& scene, Operation operation) {
    KOzaEntity& entity = *scene.GetEntity();
    for (int i = 0; i < entity.GetNodeCount(); ++i) {
        KOzaNode& node = *entity.GetNode(i);
        const KOzaGeometry* geometry = node.GetGeometry();
        for (int layer = 0; geometry && layer < geometry->GetLayerCount(); ++layer) {
            Element* element = geometry->GetLayer(layer)->template Get<Element>();
            // A false answer may mean that the node or geometry is gone, so not even the loop
            // conditions may be evaluated again.
            if (element && !operation(*element, node))
                return;
        }
    }
}

using Connections = KArrayTemplate<KOzaLayerConnections::Connection>;

/// Notes the connections that it makes.
template <typename Element> void ConnectMedia(KOzaScene& scene, Connections* made = nullptr) {
    // Whoever hears of a connection may take objects out of the scene.
    const KOzaEntityWatch watch(*scene.GetEntity());
    ForEachElement<Element>(scene, [&](Element& element, KOzaNode& node) {
        // In this mode the indices count the node's connections instead of entries of the direct
        // array, so there is nothing to connect.
        if (element.mReferenceMode == KOzaLayerElement::eIndex)
            return true;
        const int count = element.mDirectArray.GetCount();
        for (int i = 0; i < count; ++i) {
            auto* media = element.mDirectArray[i];
            // A medium that is connected already is neither connected again nor noted, so
            // KOzaLayerConnections later takes back only what it added. One that the array lists
            // twice is connected once.
            if (media && !node.GetPropertyHandler()->IsConnectedSrc(media->GetPropertyHandler())) {
                // Noted first, because after ConnectSrc the medium or the node may no longer exist
                // to be asked for its handler.
                if (made)
                    made->Add({media->GetPropertyHandler(), node.GetPropertyHandler()});
                node.GetPropertyHandler()->ConnectSrc(media->GetPropertyHandler());
            }
            if (!watch.IsComplete())
                return false;
        }
        // With three entries in the direct array, index 3 becomes -1, while 0 to 2 stay.
        for (int& index : element.mIndexArray) {
            if (element.mReferenceMode == KOzaLayerElement::eIndexToDirect && index >= count)
                index = -1;
        }
        return true;
    });
}

template <typename Element> void DisconnectMedia(KOzaScene& scene) {
    // Whoever hears of it may take objects out of the scene.
    const KOzaEntityWatch watch(*scene.GetEntity());
    ForEachElement<Element>(scene, [&](Element& element, KOzaNode& node) {
        for (int i = 0; i < element.mDirectArray.GetCount() && watch.IsComplete(); ++i)
            if (auto* media = element.mDirectArray[i])
                node.GetPropertyHandler()->DisconnectSrc(media->GetPropertyHandler());
        return watch.IsComplete();
    });
}

/// Adds the objects that the indices of an element use, and lets the indices lead to them.
template <typename Element, typename Media>
void AddIndexedMedia(Element& element, const KArrayTemplate<Media*>& connected) {
    KArrayTemplate<int> isUsed;
    isUsed.SetCount(connected.GetCount());
    for (const int index : element.mIndexArray)
        isUsed[index] = true;

    // Connections A, B and C with indices 2, 0, 2 put A and C into the empty direct array, at 0
    // and 1, and the indices become 1, 0, 1. B gets its old number only to keep the positions in
    // newIndices aligned; no index leads to it.
    KArrayTemplate<int> newIndices;
    for (int i = 0; i < connected.GetCount(); ++i)
        newIndices.Add(isUsed[i] ? element.mDirectArray.Add(connected[i]) : i);
    for (int& index : element.mIndexArray) {
        if (newIndices.ValidateIndex(index))
            index = newIndices[index];
    }
}

template <typename Element, typename Media> void BuildDirectArrays(KOzaScene& scene) {
    ForEachElement<Element>(scene, [](Element& element, KOzaNode& node) {
        KArrayTemplate<Media*> connected;
        for (auto* handler : node.GetPropertyHandler()->GetSources<KOzaPropertyHandler>(Media::GetClassID()))
            connected.Add(GetKOzaObjectOf<Media>(handler));

        // Indices of an element that has its objects lead to these already.
        if (element.mReferenceMode == KOzaLayerElement::eIndexToDirect) {
            if (element.mDirectArray.GetCount() == 0)
                AddIndexedMedia(element, connected);
            return true;
        }

        // The array is emptied so that the loop below copies all connections in their order. Entry
        // i is then connection i, and the indices stay right without change.
        if (element.mReferenceMode == KOzaLayerElement::eIndex) {
            element.mDirectArray.Clear();
            element.mReferenceMode = KOzaLayerElement::eIndexToDirect;
        }
        // An array that has entries gets only the connections beyond its length: with two entries
        // and three connections, just the third is added.
        for (int i = element.mDirectArray.GetCount(); i < connected.GetCount(); ++i)
            element.mDirectArray.Add(connected[i]);
        return true;
    });
}

} // namespace

void ConnectMaterials(KOzaScene& scene) { ConnectMedia<KOzaLayerElementMaterial>(scene); }
void ConnectTextures(KOzaScene& scene) { ConnectMedia<KOzaLayerElementTexture>(scene); }

KOzaLayerConnections::KOzaLayerConnections(KOzaScene& scene) {
    ConnectMedia<KOzaLayerElementMaterial>(scene, &mConnections);
    ConnectMedia<KOzaLayerElementTexture>(scene, &mConnections);
}

KOzaLayerConnections::~KOzaLayerConnections() {
    for (int i = mConnections.GetCount() - 1; i >= 0; --i) {
        const Connection connection = mConnections[i];
        // Either end may have been destroyed since the constructor ran, which the handles can tell
        // and bare pointers could not.
        if (connection.Medium.IsValid() && connection.Node.IsValid())
            connection.Node.GetPlug()->DisconnectSrc(connection.Medium.GetPlug());
    }
}

// This also takes back connections that were there before any KOzaLayerConnections, whose
// destructor undoes only its own.
void RemoveLayerConnections(KOzaScene& scene) {
    DisconnectMedia<KOzaLayerElementMaterial>(scene);
    DisconnectMedia<KOzaLayerElementTexture>(scene);
}

void BuildMaterialLayersDirectArray(KOzaScene& scene) {
    BuildDirectArrays<KOzaLayerElementMaterial, KOzaMaterial>(scene);
}
void BuildTextureLayersDirectArray(KOzaScene& scene) {
    BuildDirectArrays<KOzaLayerElementTexture, KOzaTexture>(scene);
}

// Clips.

void ConnectVideos(KOzaScene& scene) {
    KOzaSdkManager& manager = scene.GetSdkManager();
    KOzaEntity& entity = *scene.GetEntity();
    for (int i = 0; i < entity.GetTextureCount(); ++i) {
        KOzaTexture& texture = *entity.GetTexture(i);
        ConnectVideoToNodeUsing(&texture, texture.GetFileName(), texture.GetRelativeFileName(),
                                texture.GetMediaName(), texture.GetNameWithoutNameSpacePrefix(), &manager);
    }

    // These are the manager's nodes, not the scene's, so lights outside this scene get their clips
    // too.
    for (int i = 0; i < manager.GetKOzaNodeCount(); ++i) {
        KOzaNode& node = *manager.GetKOzaNode(i);
        const char* fileName = node.GetLight() ? node.GetLight()->GetFileName() : nullptr;
        if (!fileName)
            continue;
        // No file is known from whose folder its name could be seen.
        ConnectVideoToNodeUsing(&node, fileName, nullptr, "", ExtractFileName(fileName, true), &manager);
    }
}

void ConnectVideoToNodeUsing(KOzaTakeNodeContainer* object, const char* fileName,
                             const char* relativeFileName, const char* mediaName, const char* name,
                             KOzaSdkManager* manager) {
    // A clip without file shows nothing, and others may wait for their own file with it.
    const KOzaVideo* clip = KOzaVideo::FindClipOf(*object);
    // An object whose clip has a file name is left alone, so a repeated call makes no second clip.
    if (!fileName || !*fileName || (clip && clip->GetFileName()))
        return;
    KOzaVideo* video = manager->CreateKOzaVideo(mediaName && *mediaName ? mediaName : name);
    if (!video)
        return;
    if (clip)
        video->CopyPlayback(*clip);
    video->SetFileName(fileName);
    if (relativeFileName)
        video->SetRelativeFileName(relativeFileName);
    object->GetPropertyHandler()->ConnectSrc(video->GetPropertyHandler());
}

// Skeletons.

void FixInheritType(KOzaNode* node) {
    for (KOzaNodeWalk walk(node); KOzaNode* descendant = walk.NextNode();) {
        // Only the top of a skeleton qualifies: when bone A holds bone B, B is skipped because its
        // parent has a skeleton. The start node is skipped too, so each node that is asked for its
        // parent has one.
        if (descendant == node || !descendant->mIsFromOldVersion || !descendant->GetSkeleton() ||
            descendant->GetParent()->GetSkeleton())
            continue;
        ETransformInheritType type;
        descendant->GetTransformationInheritType(type);
        if (type == eInheritRrs)
            descendant->SetTransformationInheritType(eInheritRSrs);
    }
}

} // namespace ozaplugins_200602
