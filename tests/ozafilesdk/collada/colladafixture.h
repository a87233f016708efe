/*
 * Gives tests a scratch folder, a scene and short ways to write and read COLLADA documents. Save
 * and the two-argument Load run an exporter or importer and answer with its error text, and Reload
 * joins both for a round trip. Read and GetRefusal put a piece of content into a whole document
 * first; MakeScene and MakeSource build such pieces.
 */
#pragma once

#include "kbaselib/klib.h"
#include "ozafilesdk/kozaexporter.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/scene/kozascene.h"
#include "tests/kbaselib/scratchdirectory.h"
#include "tests/ozafilesdk/nodes/scenefixture.h"

#include <stdexcept>

namespace ozaplugins_200602 {

/// Writes and reads COLLADA documents, each in a folder of its own.
class ColladaTest : public SceneTest {
protected:
    // The master directory is global to the library, so the destructor has to set it back. Members
    // are initialized before this body runs, which is why mOldDirectory still gets the former
    // directory.
    ColladaTest() { ozaplugins_200602_KBaselib::KLib_SetMasterDirectory((mFolder / "").c_str()); }
    ~ColladaTest() override { ozaplugins_200602_KBaselib::KLib_SetMasterDirectory(mOldDirectory.c_str()); }

    /// Answers why the scene was not written, or "".
    std::string Save(KOzaScene& scene, const std::string& name = "scene.dae") {
        KOzaExporter* exporter = mManager->CreateKOzaExporter();
        exporter->Initialize((mFolder / name).c_str());
        exporter->SetFileFormat(KOzaExporter::eCollada);
        // The text is copied into a string here, before the exporter that gave it is destroyed.
        const std::string reason = exporter->Export(scene) ? "" : exporter->GetLastErrorString();
        mManager->DestroyKOzaExporter(exporter);
        return reason;
    }
    /// Answers why the file was refused, or "".
    std::string Load(KOzaScene& scene, const std::string& path) {
        KOzaImporter* importer = mManager->CreateKOzaImporter();
        importer->Initialize(path.c_str());
        const std::string reason = importer->Import(scene) ? "" : importer->GetLastErrorString();
        mManager->DestroyKOzaImporter(importer);
        return reason;
    }
    KOzaScene& Load(const std::string& path) {
        // The manager creates the scene and nothing here destroys it, so the reference outlives
        // this call. A refused file is reported as a failure, but the scene is returned all the
        // same.
        KOzaScene& scene = *mManager->CreateKOzaScene();
        EXPECT_EQ(Load(scene, path), "");
        return scene;
    }
    KOzaScene& Reload(KOzaScene& scene) {
        EXPECT_EQ(Save(scene), "");
        return Load(mFolder / "scene.dae");
    }

    /// The scene of a document, of which only what stands in its main structure is given.
    KOzaScene& Read(const std::string& content, const std::string& asset = kAsset) {
        mFolder.Write("text.dae", "<COLLADA>" + asset + content + "</COLLADA>");
        return Load(mFolder / "text.dae");
    }
    /// Why it is refused.
    std::string GetRefusal(const std::string& content) {
        mFolder.Write("text.dae", "<COLLADA>" + std::string(kAsset) + content + "</COLLADA>");
        // Reads into mScene and checks nothing itself; "" means that the document was accepted.
        return Load(*mScene, mFolder / "text.dae");
    }

    static std::string MakeScene(const std::string& nodes) {
        return "<library_visual_scenes><visual_scene id='Scene'>" + nodes +
               "</visual_scene></library_visual_scenes>"
               "<scene><instance_visual_scene url='#Scene'/></scene>";
    }
    static std::string MakeSource(const std::string& id, const std::string& values, int stride,
                                  const std::string& array = "float_array") {
        const auto isSpace = [](char c) { return c == ' '; };
        // Counts the spaces and adds one, so the values need exactly one space between them and
        // none at the ends. "0 0 0 1 0 0" has five spaces and thus six values, which with a stride
        // of 3 gives a count of 2.
        const auto count = std::count_if(values.begin(), values.end(), isSpace) + 1;
        return "<source id='" + id + "'><" + array + ">" + values + "</" + array +
               "><technique_common><accessor count='" + std::to_string(count / stride) + "' stride='" +
               std::to_string(stride) + "'/></technique_common></source>";
    }

    static KOzaNode& Find(KOzaScene& scene, const char* name) {
        KOzaNode* node = scene.GetRootNode()->FindChild(name);
        // A reference cannot stand for a missing node, so an exception ends the test here.
        if (!node)
            throw std::runtime_error(std::string("no node ") + name);
        return *node;
    }

    // One unit is a centimeter and Y points up, unless a test hands Read another asset.
    static constexpr char kAsset[] = "<asset><unit meter='0.01'/><up_axis>Y_UP</up_axis></asset>";

    ScratchDirectory mFolder;
    std::string mOldDirectory = ozaplugins_200602_KBaselib::KLib_GetMasterDirectory();
    KOzaScene* mScene = mManager->CreateKOzaScene();
};

} // namespace ozaplugins_200602
