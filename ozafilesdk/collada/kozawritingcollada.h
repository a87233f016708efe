#pragma once

#include "kbaselib/knamemap.h"
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/collada/daebuilder.h"
#include "ozafilesdk/collada/daenames.h"
#include "ozafilesdk/collada/kozawritercollada.h"
#include "ozafilesdk/geometry/kozamesh.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KNameMap;

/// A mesh on its way into a document: that of a node, or one that it blends into.
struct KOzaWriterCollada::MeshExport {
    /// The polygons that show one material.
    struct Group {
        /// What the document calls the material; empty without one.
        KString Symbol;
        /// Null for polygons that only have a texture.
        const KOzaMaterial* Material = nullptr;
        KSdkVector<int> Polygons;
    };
    /// A texture that polygons with that material show.
    struct TextureUse {
        KString Symbol;
        const KOzaTexture* Texture;
        int Layer;
    };

    KOzaMesh& Mesh;
    /// From which its ids are built.
    KString Name;
    /// From the mesh's points to the place of the node.
    KOzaXMatrix Offset;
    /// In the order of their first polygons.
    std::deque<Group, KSdkAllocator<Group>> Groups{};
    KSdkVector<TextureUse> TextureUses{};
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

    DAE_Names NodeNames; ///< of shapes, too
    DAE_Names MaterialNames;
    DAE_Names TextureNames;

    /// What shows polygons that only have a texture; made with the first of them.
    KOzaMaterial* PlainMaterial = nullptr;
    /// The "phong" of each material.
    KNameMap<xmlNode> Shadings{true};
    KNameMap<xmlNode> Images{true};
    /// Which materials have which images, and in which layers.
    KCharPtrSet TextureInputs;

    /// Those with a current take of their own.
    KSdkVector<KOzaNode*> AnimatedNodes;
    /// The names of the shapes whose meshes were written.
    KSdkVector<KString> ShapeNodes;
};

} // namespace ozaplugins_200602
