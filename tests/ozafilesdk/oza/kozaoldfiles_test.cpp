#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozauserproperty.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

#include <functional>
#include <optional>

namespace ozaplugins_200602 {

/// Files as other programs and older versions wrote them. Nothing here writes these forms any more.
class OldFiles : public SceneFileTest {
protected:
    /// A scene with what the text says of the node "A".
    KOzaScene& LoadNode(const std::string& content, const char* version = "5.8.0") {
        return LoadFile("Model: \"Model::A\" {\n" + content + "\n}\n", version);
    }
    KOzaScene& LoadFile(const std::string& content, const char* version = "5.8.0") {
        mFolder.Write(kFileName, std::string("; OZA ") + version + " project file\n" + content);
        KOzaScene* scene = mManager->CreateKOzaScene();
        Load(*scene);
        return *scene;
    }
    /// Loads a file again and again. Each time, somebody who hears of the first node destroys something at
    /// the next notification.
    void InterruptLoading(const std::string& content, const std::function<void(KOzaScene&)>& destroy) {
        mFolder.Write(kFileName, "; OZA 5.8.0 project file\n" + content);
        bool hasHappened = true;
        int step = 0;
        for (int joining = 0; hasHappened && joining < 1000;) {
            KOzaScene* scene = mManager->CreateKOzaScene();
            KOzaNode& root = *scene->GetRootNode();
            std::optional<Interruption> interruption;
            const Interruption join(root, joining, [&] {
                if (root.GetChild(0))
                    interruption.emplace(*root.GetChild(0), step, [&] { destroy(*scene); });
            });
            Load(*scene);
            hasHappened = !interruption || interruption->HasHappened();
            (interruption ? step : joining) += interruption ? 1 : 8;
            interruption.reset();
            mManager->DestroyKOzaScene(scene, true);
        }
        EXPECT_GT(step, 2);
    }
    static KOzaNode& GetNode(KOzaScene& scene) { return *scene.GetRootNode()->GetChild(0); }
};

TEST_F(OldFiles, HaveFormsThatAreOnlyRead) {
    const std::string triangle = "Vertices: 0,0,0,1,0,0,1,1,0\nPolygonVertexIndex: 0,1,-3\n";
    const struct {
        const char* Version;
        std::string Content;
        double Expected;
        std::function<double(KOzaNode&)> Get;
    } cases[] = {
        {"5.8.0", "Type: \"LimbNode\"\nSize: 0.5", 50,
         [](KOzaNode& node) { return node.GetSkeleton()->GetLimbNodeSize(); }},
        {"5.8.0", "Type: \"Marker\"\nChannel: \"Color\" {\nChannel: \"Y\" {\nDefault: 0.25\n}\n}", 0.25,
         [](KOzaNode& node) { return node.GetMarker()->GetColor().mGreen; }},
        {"5.8.0", "Version: 1\nType: \"Camera\"\nVersion: 209\nFocalLength: 50\nAperture: 20", 20,
         [](KOzaNode& node) { return node.GetCamera()->GetDefaultFieldOfView(); }},
        {"5.8.0",
         triangle + "Texture: \"T\" {\n}\nMappingInformationType: \"ByVertice\"\nTexturePUV: 0,0,1,0,7,1", 7,
         [](KOzaNode& node) { return node.GetMesh()->GetTextureUV()[2][0]; }},
        {"5.8.0", triangle + "Texture: \"T\" {\nTextureAlpha: 7.5\n}", 1,
         [](KOzaNode& node) { return node.GetMesh()->GT(0)->GetDefaultAlpha(); }},
        {"5.8.0", triangle + "Material: \"M\" {\nShininess: 50\n}", 0.5,
         [](KOzaNode& node) { return node.GetMesh()->GM(0)->GetDefaultShininess(); }},
        {"2.9.0", triangle + "Material: \"M\" {\nShininess: 64\n}", 0.5,
         [](KOzaNode& node) { return node.GetMesh()->GM(0)->GetDefaultShininess(); }},
        {"5.8.0", "Type: \"Null\"\nUserProperty: {\nName: \"Wind\"\nType: \"vector\"\nValue: 1,2,3\n}", 3,
         [](KOzaNode& node) {
             double x = 0, y = 0, z = 0;
             node.FindPropertyByName("Wind")->GetDefaultValue(x, y, z);
             return z;
         }},
    };
    for (const auto& row : cases)
        EXPECT_DOUBLE_EQ(row.Get(GetNode(LoadNode(row.Content, row.Version))), row.Expected) << row.Content;
}

/// Programs store the span of a scene in a take, whether something moves or not.
TEST_F(OldFiles, KeepTakesInWhichNothingMoves) {
    KOzaScene& scene =
        LoadFile("Takes: {\nCurrent: \"Rest\"\nTake: \"Rest\" {\nLocalTime: 0,46186158000\n}\n}\n");
    EXPECT_STREQ(scene.GetCurrentTakeName(), "Rest");
    const KOzaTakeInfo* take = Reload(scene, KOzaExporter::eOZAASCII).GetTakeInfo("Rest");
    ASSERT_NE(take, nullptr);
    EXPECT_EQ(take->mLocalTimeSpan.GetStop(), KTime(KTime::kTicksPerSecond));
}

TEST_F(OldFiles, MaySplitWhatATakeHasOfOneNode) {
    const auto write = [](const char* axis) {
        return std::string("Model: \"A\" {\nChannel: \"Transform\" {\nChannel: \"T\" {\nChannel: \"") + axis +
               "\" {\nDefault: 4\nKeyVer: 4005\nKeyCount: 1\nKey: 0,5,L\n}\n}\n}\n}\n";
    };
    KOzaScene& scene =
        LoadFile("Model: \"A\" {\n}\nTakes: {\nTake: \"Walk\" {\n" + write("X") + write("Y") + "}\n}\n");
    KOzaTakeNode* take = GetNode(scene).GetTakeNode(1);
    EXPECT_EQ(take->GetTranslationX()->KeyGetCount(), 1);
    EXPECT_EQ(take->GetTranslationY()->KeyGetCount(), 1);
}

TEST_F(OldFiles, MayLoseCharactersAndTexturesWhileTheyAreRead) {
    const std::string character =
        "CHARACTER: {\nINPUTOUTPUTTYPE: 2\nBASE: {\nLINK: \"Hips\" {\nMODEL: \"A\"\n}\n}\n"
        "CONTROLSET: {\nTYPE: 2\nREFERENCE: {\nMODEL: \"A\"\n}\n}\n}\n";
    const std::string mesh = "Texture: \"Texture::T\" {\n}\n}\n";
    // Characters and textures connect to the camera.
    InterruptLoading(
        "Model: \"A\" {\nType: \"Camera\"\nBackgroundTexture: \"Texture::T\"\n}\nModel: \"B\" {\n" + mesh +
            "Model: \"C\" {\n" + mesh + character + character,
        [this](KOzaScene& scene) {
            while (scene.GetCharacterCount() > 0)
                mManager->DestroyKOzaConstraint(scene.GetCharacter(0));
            while (scene.GetEntity()->GetTextureCount() > 0)
                mManager->DestroyKOzaTexture(scene.GetEntity()->GetTexture(0));
        });
}

/// The default take is bound to the node's properties, which tell others of each value.
TEST_F(OldFiles, MayLoseANodeWhoseDefaultTakeIsRead) {
    const std::string curve = " {\nDefault: 4\nKeyVer: 4005\nKeyCount: 1\nKey: 0,5,L\n}\n";
    InterruptLoading(
        "Model: \"A\" {\n}\nTakes: {\nTake: \"Default\" {\nModel: \"A\" {\nChannel: \"Transform\" {\n"
        "Channel: \"T\" {\nChannel: \"X\"" +
            curve + "Channel: \"Y\"" + curve + "}\n}\n}\n}\n}\n",
        [this](KOzaScene& scene) { mManager->DestroyKOzaNode(scene.GetRootNode()->GetChild(0), true); });
}

} // namespace ozaplugins_200602
