/*
 * Turns the sections of a DXF file into nodes. Read() goes through the pairs until the entities
 * come, and takes tables and blocks on the way. Entities become nodes one by one, or are gathered
 * into shapes first, by layer or all together. An insert goes through AddInsert(), which walks the
 * blocks below it twice with the stack mOpenBlocks: once to count, once to make nodes. If no
 * blocks came before the first insert, they are sought behind it, and reading then goes on where
 * it was.
 */
#include "ozafilesdk/geometryformats/kdxfscenebuilder.h"

#include "kbaselib/kalloc.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometryformats/kdxfcolors.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>
#include <utility>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

bool KDxfSceneBuilder::Read(KOzaNode& root) {
    KOzaNode& parent = mOptions.GetCreateRootNode() ? *AddNode(root, "Oza_Root") : root;
    while (mPairs.GetLine()) {
        if (mPairs.GetValue() == "EOF")
            return true;
        if (!mPairs.Is(0, "SECTION") || !mPairs.GetLine())
            continue;
        if (mPairs.Is(2, "TABLES"))
            mEntities.ReadTables();
        else if (mPairs.Is(2, "BLOCKS"))
            ReadBlocks();
        else if (mPairs.Is(2, "ENTITIES"))
            return ReadEntities(parent);
    }
    mError = "The file ends before its entities";
    return false;
}

// The ways to make nodes from entities.

bool KDxfSceneBuilder::ReadEntities(KOzaNode& parent) {
    const KStreamOptionsDxf::EObjectDerivation derivation = mOptions.GetObjectDerivation();
    if (derivation == KStreamOptionsDxf::eByLayer)
        return ReadEntitiesByLayer(parent);
    if (derivation == KStreamOptionsDxf::eByBlock)
        return ReadEntitiesAsBlock(parent);
    if (derivation != KStreamOptionsDxf::eByEntity) {
        mError = "There is no such way to make objects";
        return false;
    }

    for (;;) {
        const KDxfEntities::EKind kind = mEntities.Next();
        if (kind == KDxfEntities::eEnd || kind == KDxfEntities::eIncomplete || OzaSdkIsMemoryLow())
            return kind == KDxfEntities::eEnd;
        if (kind != KDxfEntities::eInsert)
            AddNode(parent, MakeUnique(kind == KDxfEntities::ePolyline ? "POLYLINE" : "3DFACE"),
                    &mEntities.GetShape());
        else if (!AddInsert(parent, mEntities.GetInsert()))
            return false;
    }
}

// Entities of one layer may lie anywhere in the list, so the layers get their nodes at the end, in
// KNameOrder. Inserts get theirs at once and come before them.
bool KDxfSceneBuilder::ReadEntitiesByLayer(KOzaNode& parent) {
    std::map<KString, KDxfShape, KNameOrder> layers;
    KDxfEntities::EKind kind;
    while ((kind = mEntities.Next()) != KDxfEntities::eEnd) {
        if (kind == KDxfEntities::eIncomplete ||
            (kind == KDxfEntities::eInsert && !AddInsert(parent, mEntities.GetInsert())))
            return false;
        if (kind != KDxfEntities::eInsert)
            layers[mEntities.GetLayer()].Add(mEntities.GetShape(),
                                             kind == KDxfEntities::e3DFace && mOptions.GetWeldVertices());
    }
    for (const auto& [name, shape] : layers) {
        if (OzaSdkIsMemoryLow())
            return false;
        KOzaNode* node = AddNode(parent, MakeUnique(name), &shape);
        // In DXF, a negative colour marks a layer that is switched off.
        if (mEntities.GetLayerColor(name) < 0)
            node->SetVisibility(false);
    }
    return true;
}

/// Makes one node of all entities, beside those of the blocks.
bool KDxfSceneBuilder::ReadEntitiesAsBlock(KOzaNode& parent) {
    Block block;
    if (!ReadBlock(block))
        return false;
    for (const KDxfInsert& insert : block.Inserts) {
        if (!AddInsert(parent, insert))
            return false;
    }
    if (!block.Shape.Faces.empty())
        AddNode(parent, "ENTITIES", &block.Shape);
    return true;
}

// Blocks.

/// Reads all blocks of the file, since each may be shown many times.
bool KDxfSceneBuilder::ReadBlocks() {
    mHasBlocks = true;
    while (mPairs.GetLine()) {
        if (mPairs.Is(0, "ENDSEC"))
            return true;
        if (!mPairs.Is(0, "BLOCK"))
            continue;
        KString name;
        // The codes 10, 20 and 30 fill the places 0, 1 and 2: 20 / 10 - 1 = 1. A coordinate that
        // is not given stays 0.
        double base[3] = {0, 0, 0};
        const bool isComplete = mPairs.ReadItem([&](int code) {
            if (code == 2)
                name = ToKString(mPairs.GetValue());
            else if (code == 10 || code == 20 || code == 30)
                mPairs.ReadValue(base[code / 10 - 1]);
        });
        Block block{ToSdkPoint(base)};
        if (!isComplete || !ReadBlock(block))
            return false;
        // Of two blocks with one name, the first stays.
        mBlocks.try_emplace(name, std::move(block));
    }
    return false;
}

// Serves a single block as well as the whole list of entities. Inserts are kept and not followed
// here, as their blocks may come later in the file.
bool KDxfSceneBuilder::ReadBlock(Block& block) {
    mEntities.Begin();
    KDxfEntities::EKind kind;
    while ((kind = mEntities.Next()) != KDxfEntities::eEnd) {
        if (kind == KDxfEntities::eIncomplete || OzaSdkIsMemoryLow())
            return false;
        if (kind == KDxfEntities::eInsert)
            block.Inserts.push_back(mEntities.GetInsert());
        else
            block.Shape.Add(mEntities.GetShape(),
                            kind == KDxfEntities::e3DFace && mOptions.GetWeldVertices());
    }
    return true;
}

/// Looks for the blocks behind the entities, and comes back.
void KDxfSceneBuilder::FindBlocks() {
    // Set even if the search finds nothing, so that the next insert does not read through the rest
    // of the file again.
    mHasBlocks = true;
    const KOzaLineReader::Place place = mPairs.GetPlace();
    while (mPairs.GetLine()) {
        if (mPairs.Is(0, "SECTION") && mPairs.GetLine() && mPairs.Is(2, "BLOCKS")) {
            ReadBlocks();
            break;
        }
    }
    mPairs.GoTo(place);
}

// The counting walk must succeed before any node of this insert is made. Its counts are not reset,
// so the limits hold for all inserts of the file together. With blocks A to F, each showing the
// next one ten times, an insert of A nests 10 + 100 + 1,000 + 10,000 + 100,000 = 111,110 nodes.
// That is more than 100,000, and reading fails.
bool KDxfSceneBuilder::AddInsert(KOzaNode& parent, KDxfInsert insert) {
    if (!mHasBlocks)
        FindBlocks();
    // Each block may show the next one several times: see first where that ends.
    return WalkInserts(nullptr, insert) && WalkInserts(&parent, insert);
}

/// Makes the nodes of a block, and of all that it shows in turn. Without a parent, it only counts them.
bool KDxfSceneBuilder::WalkInserts(KOzaNode* parent, const KDxfInsert& insert) {
    // Many inserts show nothing but lines, and make no node.
    constexpr int kMostNestedInserts = 10'000'000;
    constexpr int kMostNestedNodes = 100'000;

    OpenInsert(parent, insert);
    while (!mOpenBlocks.empty()) {
        OpenBlock& block = mOpenBlocks.back();
        if (block.NextInsert == block.Content->Inserts.size()) {
            // Closed again, so that a later insert beside this one can show the same block.
            block.Content->IsOpen = false;
            mOpenBlocks.pop_back();
            continue;
        }
        // NextInsert moves on before OpenInsert() pushes onto mOpenBlocks, which can move its
        // entries: the reference to the open block must not be used after this call.
        const bool hasNode = OpenInsert(block.Node, block.Content->Inserts[block.NextInsert++]);
        if (!parent &&
            (++mNestedInsertCount > kMostNestedInserts || (mNestedNodeCount += hasNode) > kMostNestedNodes)) {
            mError = "Blocks show each other too often";
            return false;
        }
        if (OzaSdkIsMemoryLow())
            return false;
    }
    return !OzaSdkIsMemoryLow();
}

/// False, and nothing happens, for a block that does not exist, has nothing to show, or contains itself.
bool KDxfSceneBuilder::OpenInsert(KOzaNode* parent, const KDxfInsert& insert) {
    const auto found = mBlocks.find(insert.BlockName);
    if (found == mBlocks.end() || found->second.IsOpen ||
        (found->second.Shape.Faces.empty() && found->second.Inserts.empty()))
        return false;
    found->second.IsOpen = true;
    // In the counting walk the node is null, and so is the parent for what this block shows, which
    // keeps that whole walk from making nodes.
    mOpenBlocks.push_back({&found->second, parent ? PlaceBlock(*parent, insert, found->second) : nullptr, 0});
    return true;
}

KOzaNode* KDxfSceneBuilder::PlaceBlock(KOzaNode& parent, const KDxfInsert& insert, const Block& block) {
    // The node is named by the first word of the block's name, while the block was found by the
    // whole name.
    std::string_view name = insert.BlockName.ToChars();
    KOzaNode* node = AddNode(parent, MakeUnique(ToKString(TakeWord(name))), &block.Shape);

    // The base point of the block comes to lie on the place of the insert.
    const KOzaVector4 rotation(0, insert.Rotation, 0, 0);
    // The drawing's Z axis is Y in the scene, so the second and third scale change places and the
    // rotation is about Y.
    const KOzaVector4 scaling(insert.Scale[0], insert.Scale[2], insert.Scale[1], 1);
    node->SetDefaultR(rotation);
    node->SetDefaultS(scaling);
    // The base is scaled and turned as the node will do it. Without rotation, a place of 5, a base
    // of 1 and a scale of 2 along X give 5 - 2 * 1 = 3, and the base lands at 2 * 1 + 3 = 5.
    node->SetDefaultT(ToSdkPoint(insert.Place) - KOzaXMatrix({}, rotation, scaling).MultT(block.Base));
    return node;
}

// Nodes.

KOzaNode* KDxfSceneBuilder::AddNode(KOzaNode& parent, const char* name, const KDxfShape* shape) {
    KOzaNode* node = mManager.CreateKOzaNode(name);
    // Drawings multiply transforms as they are.
    node->SetTransformationInheritType(eInheritRSrs);
    if (shape && !shape->Faces.empty())
        node->SetNodeAttribute(CreateMeshFromArrays(*shape));
    parent.AddChild(node);
    return node;
}

KString KDxfSceneBuilder::MakeUnique(const char* name) {
    KName unique(name);
    mNodeRenaming.Rename(unique);
    return unique.GetCurrentName();
}

KOzaMesh* KDxfSceneBuilder::CreateMeshFromArrays(const KDxfShape& shape) {
    KOzaMesh* mesh = mManager.CreateKOzaMesh();
    mesh->InitControlPoints(static_cast<int>(shape.Points.size()));
    std::copy_n(shape.Points.begin(), mesh->GetControlPointsCount(), mesh->GetControlPoints());
    if (std::ranges::any_of(shape.Faces, [](const KDxfFace& face) { return face.Color > 0; }))
        mesh->InitMaterialIndices(KOzaLayerElement::eByPolygon);

    // What has no colour has no material either.
    int materials[256];
    // Filled by colour when a face of this mesh first needs it: faces coloured 7, 0, 7 ask for one
    // material, and the second keeps -1. Colours index the array directly, so they must be from 0
    // to 255.
    std::ranges::fill(materials, -1);
    for (const KDxfFace& face : shape.Faces) {
        int& material = materials[face.Color];
        if (material < 0 && face.Color > 0)
            material = mesh->AM(GetMaterial(face.Color));
        mesh->BeginPolygon(material, -1, -1);
        for (int i = 0; i < face.CornerCount; ++i)
            mesh->AddPolygon(face.Corners[i], -1);
        mesh->EndPolygon();
    }
    return mesh;
}

// Shared by all meshes of the scene. The number in the name counts the materials by first use and
// is not the colour.
KOzaMaterial* KDxfSceneBuilder::GetMaterial(int index) {
    KOzaMaterial*& material = mMaterials[index];
    if (!material) {
        material = mManager.CreateKOzaMaterial(KString("Material") + mMaterialCount++);
        KOzaColor color;
        TranslateColor(index, color);
        material->SetDiffuse(color);
    }
    return material;
}

} // namespace ozaplugins_200602
