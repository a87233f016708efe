#pragma once

#include "kbaselib/knamemap.h"
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/collada/daebuilder.h"
#include "ozafilesdk/collada/daenames.h"
#include "ozafilesdk/collada/kozawritercollada.h"
#include "ozafilesdk/geometry/kozamesh.h"

#include <map>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KNameMap;

/// What a polygon shows: a material with textures. The document has a material for each look, so that
/// polygons may share a material and differ in their textures.
struct KOzaWriterCollada::Look {
    Look(const KOzaMesh& mesh, int polygon);

    /// Null for polygons that only have textures.
    const KOzaMaterial* Material = nullptr;
    /// By layer, null for none, but never at the end.
    KSdkVector<const KOzaTexture*> Textures;

    auto operator<=>(const Look&) const = default;
};

/// A mesh on its way into a document: that of a node, or one that it blends into.
struct KOzaWriterCollada::MeshExport {
    /// The polygons that show one material.
    struct Group {
        /// What the document calls the material; empty without one.
        KString Symbol;
        /// Null when the document has the material already.
        const Look* NewLook = nullptr;
        KSdkVector<int> Polygons{};
    };

    KOzaMesh& Mesh;
    /// From which its ids are built.
    KString Name;
    /// From the mesh's points to the place of the node.
    KOzaXMatrix Offset;
    /// In the order of their first polygons.
    std::deque<Group, KSdkAllocator<Group>> Groups{};
};

/// What one writing of a document knows. It begins empty.
struct KOzaWriterCollada::Writing {
    explicit Writing(KOzaSdkManager& manager) : Manager(manager) {}
    ~Writing();
    Writing(const Writing&) = delete;
    Writing& operator=(const Writing&) = delete;

    KOzaSdkManager& Manager;
    std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> Document{nullptr, &xmlFreeDoc};
    xmlNode* Libraries[eLibraryCount] = {};

    /// All that the document refers to. Nodes and shapes have no other names.
    DAE_Names Ids;
    DAE_Names MaterialNames;
    DAE_Names TextureNames;

    /// What shows polygons that only have a texture; made with the first of them.
    KOzaMaterial* PlainMaterial = nullptr;
    /// What the document calls the material of each look; empty where polygons show nothing.
    std::map<Look, KString, std::less<>, KSdkAllocator<std::pair<const Look, KString>>> Symbols;
    KNameMap<xmlNode> Images{true};

    struct NodeEntry {
        KOzaNode* Node;
        const KString* Name;
        /// Below the root of the scene, which has 0.
        int Depth;
    };
    /// All nodes, parents before their children.
    KSdkVector<NodeEntry> Nodes;
    /// The names of the shapes whose meshes were written.
    KSdkVector<KString> ShapeNodes;
};

} // namespace ozaplugins_200602
