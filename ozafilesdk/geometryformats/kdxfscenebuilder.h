#pragma once

#include "kbaselib/kname.h"
#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/geometryformats/kdxfentities.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"

#include <map>

namespace ozaplugins_200602 {

class KOzaMaterial;
class KOzaMesh;
class KOzaNode;
class KOzaSdkManager;

/// Makes the nodes of a scene while it reads a DXF file: one for each layer, for each entity, or for all
/// entities together, as the options say, and one for each block wherever it is shown.
class KDxfSceneBuilder {
public:
    KDxfSceneBuilder(KOzaSdkManager& manager, KDxfPairs& pairs, const KStreamOptionsDxf& options,
                     bool areCornersReversed)
        : mManager(manager), mPairs(pairs), mOptions(options), mEntities(pairs, areCornersReversed) {}

    /// Reads the file from where it is. False when that fails: with an error, or without one when the file
    /// ends amid its entities or memory runs low.
    bool Read(KOzaNode& root);
    const KString& GetError() const { return mError; }

private:
    struct Block {
        KOzaVector4 Base{};
        KDxfShape Shape{};
        KSdkVector<KDxfInsert> Inserts{};
        /// Whether it is shown already around what is made by now.
        bool IsOpen = false;
    };
    /// A block that is being shown, and which of its inserts is next.
    struct OpenBlock {
        Block* Content;
        KOzaNode* Node;
        std::size_t NextInsert;
    };

    // The ways to make nodes from a list of entities.

    bool ReadEntities(KOzaNode& parent);
    bool ReadEntitiesByLayer(KOzaNode& parent);
    bool ReadEntitiesAsBlock(KOzaNode& parent);

    // Blocks.

    bool ReadBlocks();
    bool ReadBlock(Block& block);
    void FindBlocks();
    /// The insert is a copy: looking for blocks replaces the entity read last.
    bool AddInsert(KOzaNode& parent, KDxfInsert insert);
    bool WalkInserts(KOzaNode* parent, const KDxfInsert& insert);
    bool OpenInsert(KOzaNode* parent, const KDxfInsert& insert);
    KOzaNode* PlaceBlock(KOzaNode& parent, const KDxfInsert& insert, const Block& block);

    KOzaNode* AddNode(KOzaNode& parent, const char* name, const KDxfShape* shape = nullptr);
    KString MakeUnique(const char* name);
    KOzaMesh* CreateMeshFromArrays(const KDxfShape& shape);
    KOzaMaterial* GetMaterial(int index);

    KOzaSdkManager& mManager;
    KDxfPairs& mPairs;
    const KStreamOptionsDxf& mOptions;
    KDxfEntities mEntities;
    KString mError;

    ozaplugins_200602_KBaselib::KNumberRenamingStrategy mNodeRenaming;
    /// By colour, made when a face first has it.
    KOzaMaterial* mMaterials[256] = {};
    int mMaterialCount = 0;

    bool mHasBlocks = false;
    std::map<KString, Block> mBlocks;
    KSdkVector<OpenBlock> mOpenBlocks;
    int mNestedInsertCount = 0;
    int mNestedNodeCount = 0;
};

} // namespace ozaplugins_200602
