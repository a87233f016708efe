/*
 * Gives tests of geometry formats a scene to fill, ways to write and read files in a folder of the
 * test, and short texts by which to compare what came back. AddNode, MakeMesh and AddBodies build
 * up mScene, Export writes a scene, and Import, ImportText and Refuse each read into a new one.
 * GetNames, GetPolygons and the Find methods then look into the result. One manager creates all
 * scenes, nodes and meshes, and the fixture destroys nothing but that manager.
 */
#pragma once

#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/ozafilesdk/scenecomparison.h"
#include "tests/token/projectfolder.h"

namespace ozaplugins_200602 {

/// A scene that goes into files of geometry formats, and others that come out.
class GeometryFileTest : public ProjectFolder {
protected:
    // This runs before the destructor of ProjectFolder, so the manager is gone before the base
    // class does its own cleaning up.
    ~GeometryFileTest() override { mManager->DestroyKOzaSdkManager(); }

    // Without a parent the node goes below the root of mScene. A null attribute is passed on as it
    // is.
    KOzaNode* AddNode(const char* name, KOzaNode* parent = nullptr, KOzaNodeAttribute* attribute = nullptr) {
        KOzaNode* node = mManager->CreateKOzaNode(name);
        (parent ? parent : mScene.GetRootNode())->AddChild(node);
        node->SetNodeAttribute(attribute);
        return node;
    }

    /// A tetrahedron, of which every side is another one. Each side has one of the materials in turn.
    KOzaMesh* MakeMesh(std::initializer_list<KOzaMaterial*> materials = {}) {
        // Each edge occurs in two sides, once in each direction, so the sides are wound alike.
        // They face outwards: 0 2 1 has its normal along -y, away from point 3.
        constexpr int kFaces[4][3] = {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {2, 0, 3}};
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->InitControlPoints(4);
        // Points 1, 2 and 3 are (1, 0, 0), (0, 0, -2) and (0, 3, 0). The lengths and the sign
        // differ, so swapped or flipped axes show up in a comparison.
        for (int i = 0; i < 4; ++i)
            mesh->GetControlPoints()[i].Set(i == 1 ? 1 : 0, i == 3 ? 3 : 0, i == 2 ? -2 : 0, 1);
        if (materials.size() > 0)
            mesh->InitMaterialIndices(KOzaLayerElement::eByPolygon);
        for (KOzaMaterial* material : materials)
            mesh->AM(material);
        int side = 0;
        for (const auto& face : kFaces) {
            // Two materials give the sides 0, 1, 0, 1. Without materials the index is -1, and the
            // remainder by zero is never taken.
            mesh->BeginPolygon(materials.size() > 0 ? side++ % static_cast<int>(materials.size()) : -1, -1,
                               -1);
            for (const int point : face)
                mesh->AddPolygon(point, -1);
        }
        return mesh;
    }

    KOzaMaterial* MakeMaterial(const char* name, double red, double green, double blue) {
        KOzaMaterial* material = mManager->CreateKOzaMaterial(name);
        material->SetDiffuse({red, green, blue, 1});
        return material;
    }

    /// Nested nodes that are turned, mirrored, unevenly scaled and moved by pivots.
    KOzaNode* AddBodies(std::initializer_list<KOzaMaterial*> materials) {
        KOzaNode* body = AddNode("Body", nullptr, MakeMesh(materials));
        body->SetDefaultT({1, 2, 3, 1});
        body->SetDefaultR({20, 30, 40, 1});
        // The uneven scale lies above turned children, so their global transforms contain shear
        // and cannot be split cleanly into a turn and a scale.
        body->SetDefaultS({2, 1, 3, 1});
        KOzaNode* arm = AddNode("Arm", body, MakeMesh(materials));
        arm->SetDefaultR({0, 0, 50, 1});
        // Mirrors the arm along x, which reverses the winding of its sides as seen from outside.
        arm->SetDefaultS({-1, 1, 1, 1});
        KOzaNode* hand = AddNode("Hand", arm, MakeMesh(materials));
        hand->SetTransformationInheritType(eInheritRSrs);
        const auto set = KOzaNode::eSourceSet;
        hand->SetRotationPivot(set, {1, 0, 0, 1});
        hand->SetGeometricTranslation(set, {0, 5, 0, 1});
        hand->SetDefaultR({70, 0, 0, 1});
        return body;
    }

    // The one exporter is set up anew on each call. The result is handed back unchecked, so a test
    // can expect a failure as well.
    bool Export(KOzaScene& scene, const std::string& name, KOzaExporter::EFileFormat format,
                KStreamOptions* options = nullptr) {
        mExporter.Initialize(GetPath(name).c_str());
        mExporter.SetFileFormat(format);
        return mExporter.Export(scene, options);
    }

    /// The path may lead elsewhere, too.
    KOzaScene& Import(const std::string& path, KStreamOptions* options = nullptr) {
        KOzaScene& scene = *mManager->CreateKOzaScene();
        // An absolute path replaces the folder when the two are joined; a relative one is looked
        // up inside it.
        mImporter.Initialize((mFolder / path).c_str());
        // A failure is reported with the importer's reason but does not end the test, and the
        // caller gets the scene either way.
        EXPECT_TRUE(mImporter.Import(scene, options)) << mImporter.GetLastErrorString();
        return scene;
    }
    KOzaScene& ImportText(const std::string& name, const std::string& text,
                          KStreamOptions* options = nullptr) {
        WriteFile(name, text);
        return Import(name, options);
    }
    /// Reads a file that is refused, and answers why. Nothing of it stays.
    std::string Refuse(const std::string& name, const std::string& text) {
        WriteFile(name, text);
        KOzaScene& scene = *mManager->CreateKOzaScene();
        // Counted after the scene is made, so that whatever nodes it brings along are in both
        // numbers.
        const int nodeCount = mManager->GetKOzaNodeCount();
        mImporter.Initialize(GetPath(name).c_str());
        EXPECT_FALSE(mImporter.Import(scene)) << text;
        EXPECT_EQ(mManager->GetKOzaNodeCount(), nodeCount) << text;
        std::string reason = mImporter.GetLastErrorString();
        // The path differs with the folder, so it is cut from the front and tests can compare the
        // rest. A path further inside the text stays.
        if (const auto start = reason.find(GetPath(name)); start == 0)
            reason.erase(0, GetPath(name).size());
        return reason;
    }

    // Joins the names with spaces in the order of the walk. The root has no parent and is left
    // out.
    static std::string GetNames(KOzaScene& scene) {
        std::string names;
        for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();)
            if (node->GetParent())
                names += (names.empty() ? "" : " ") + std::string(node->GetNameWithoutNameSpacePrefix());
        return names;
    }
    // The name must belong to a node in the scene, since the pointer is followed without a check.
    // FindMesh also needs that node to have a mesh.
    static KOzaNode& Find(KOzaScene& scene, const char* name) {
        return *scene.GetRootNode()->FindChild(name);
    }
    static KOzaMesh& FindMesh(KOzaScene& scene, const char* name) { return *Find(scene, name).GetMesh(); }

    /// The points of all corners, as "0 1 2, 0 2 3".
    static std::string GetPolygons(const KOzaMesh& mesh) {
        // Text that is still empty gets no separator, the first corner of a later polygon a comma,
        // and other corners a space. MakeMesh gives "0 2 1, 0 1 3, 1 2 3, 2 0 3".
        std::string text;
        for (int i = 0; i < mesh.GetPolygonCount(); ++i)
            for (int k = 0; k < mesh.GetPolygonSize(i); ++k)
                text += (text.empty() ? ""
                         : k == 0     ? ", "
                                      : " ") +
                        std::to_string(mesh.GetPolygonVertex(i, k));
        return text;
    }

    // Must stay the first of these members, because the initializers below use it. They are
    // references to objects that the manager made, so they must not be used once it is destroyed.
    KOzaSdkManager* mManager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene& mScene = *mManager->CreateKOzaScene();
    KOzaExporter& mExporter = *mManager->CreateKOzaExporter();
    KOzaImporter& mImporter = *mManager->CreateKOzaImporter();
};

} // namespace ozaplugins_200602
