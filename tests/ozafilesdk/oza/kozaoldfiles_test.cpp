/*
 * Writes project files as text, loads them and checks what the scene makes of them. LoadNode wraps
 * its text into a model and passes it to LoadFile, which adds the version line, writes the file
 * and loads it into a new scene. Some tests read single values from that scene, and others save it
 * again and look at the next file. InterruptLoading instead destroys objects at one notification
 * after another while the file is being read. All of them write to the same file name, so a file
 * lasts only until the next load or save.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozauserproperty.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

#include <functional>
#include <optional>
#include <sstream>

namespace ozaplugins_200602 {

/// Files as other programs and older versions wrote them. Nothing here writes these forms any more.
class OldFiles : public SceneFileTest {
protected:
    /// A scene with what the text says of the node "A".
    KOzaScene& LoadNode(const std::string& content, const char* version = "5.8.0") {
        // The last brace closes whatever the content leaves open. A content may thus end "A"
        // itself and begin a second model, as the one with the background texture does.
        return LoadFile("Model: \"Model::A\" {\n" + content + "\n}\n", version);
    }
    // The version matters for more than the header, as the reader takes some numbers differently
    // by it. Each call makes a new scene, so earlier results stay valid although the file is
    // overwritten.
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
            // Declared before join, whose callback fills it, so it outlives join at the end of the
            // round.
            std::optional<Interruption> interruption;
            const Interruption join(root, joining, [&] {
                // Early notifications come while the root is still empty. Then there is nothing to
                // listen to and the round only loads the file.
                if (root.GetChild(0))
                    interruption.emplace(*root.GetChild(0), step, [&] { destroy(*scene); });
            });
            Load(*scene);
            // A round without a listener counts as if it had happened, or the loop would end
            // before it found the node.
            hasHappened = !interruption || interruption->HasHappened();
            (interruption ? step : joining) += interruption ? 1 : 8;
            // The listener has to go before the scene does. Otherwise the notifications of the
            // teardown could still call destroy.
            interruption.reset();
            mManager->DestroyKOzaScene(scene, true);
        }
        // At least three rounds must have reached a first node. Without this check, a file that
        // never notifies anybody would pass.
        EXPECT_GT(step, 2);
    }
    // The first model in the text, which is "A" in these files. The scene must have one.
    static KOzaNode& GetNode(KOzaScene& scene) { return *scene.GetRootNode()->GetChild(0); }
};

TEST_F(OldFiles, HaveFormsThatAreOnlyRead) {
    // The negative number ends the polygon and stands for vertex 2: -3 is -2 - 1.
    const std::string triangle = "Vertices: 0,0,0,1,0,0,1,1,0\nPolygonVertexIndex: 0,1,-3\n";
    // Each row reads one number, so some getters combine two values. The same thing is written
    // differently by version: a shininess of 50 in 5.8.0 and of 64 in 2.9.0 are both 0.5. Old
    // sizes are smaller by a factor of 100, so 0.5 becomes 50, and an alpha of 7.5 is cut to 1. Of
    // the two forms called "Closed", U with five knots stays closed and V with six is periodic.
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
        // Backgrounds were textures of some mesh.
        {"5.8.0",
         "Version: 1\nType: \"Camera\"\nVersion: 199\nBackgroundTexture: \"Texture::T\"\n}\nModel: \"B\" "
         "{\n" +
             triangle + "Texture: \"Texture::T\" {\n}",
         1,
         [](KOzaNode& node) {
             // The camera names a texture that appears only later, in the mesh of "B". The
             // connection can't be made before that mesh is read, and it must be made exactly
             // once.
             double count = 0;
             for (const auto* texture : node.GetPropertyHandler()->GetSources<KOzaTextureProperties>())
                 count += texture != nullptr;
             return count;
         }},
        {"5.8.0",
         triangle + "Texture: \"T\" {\n}\nMappingInformationType: \"ByVertice\"\nTexturePUV: 0,0,1,0,7,1", 7,
         [](KOzaNode& node) { return node.GetMesh()->GetTextureUV()[2][0]; }},
        {"5.8.0",
         triangle + "Texture: \"T\" {\n}\nMappingInformationType: \"ByPolygon\"\nTextureUV: 0,0,1,0,7,1", 2,
         [](KOzaNode& node) { return node.GetMesh()->GetLayer(0)->GetUVs()->mIndexArray[2]; }},
        {"5.8.0", triangle + "Texture: \"T\" {\nTextureAlpha: 7.5\n}", 1,
         [](KOzaNode& node) { return node.GetMesh()->GT(0)->GetDefaultAlpha(); }},
        {"5.8.0", triangle + "Material: \"M\" {\nShininess: 50\n}", 0.5,
         [](KOzaNode& node) { return node.GetMesh()->GM(0)->GetDefaultShininess(); }},
        {"2.9.0", triangle + "Material: \"M\" {\nShininess: 64\n}", 0.5,
         [](KOzaNode& node) { return node.GetMesh()->GM(0)->GetDefaultShininess(); }},
        {"5.7.0", "Type: \"Null\"\nPivots: {\nPackage: {\nRotationPivot: 1,2,3\nPivotEnabled: 2\n}\n}", 4,
         [](KOzaNode& node) {
             // The Y of the pivot is 2 and the state is 2 as well, together 4.
             KOzaNode::EPivotState state;
             node.GetPivotState(KOzaNode::eSourceSet, state);
             return node.GetRotationPivot(KOzaNode::eSourceSet)[1] + int(state);
         }},
        // What is called closed may be periodic, which takes more knots.
        {"5.8.0",
         "Type: \"Nurb\"\nNurbVersion: 100\nNurbOrder: 2,2\nDimensions: 2,2\nForm: \"Closed\",\"Closed\"\n"
         "Points: 0,0,0,1,0,1,0,1,1,0,0,1,1,1,0,1\nKnotVectorU: 0,1,2,3,4\nKnotVectorV: 0,1,2,3,4,5",
         10 * KOzaNurb::eClosed + KOzaNurb::ePeriodic,
         [](KOzaNode& node) { return 10 * node.GetNurb()->GetNurbUType() + node.GetNurb()->GetNurbVType(); }},
        {"5.8.0", "Type: \"Null\"\nUserProperty: {\nName: \"Wind\"\nType: \"vector\"\nValue: 1,2,3\n}", 3,
         [](KOzaNode& node) {
             // The type is written in lower case and must still give a property with three values.
             // The last one shows that all were read.
             double x = 0, y = 0, z = 0;
             node.FindPropertyByName("Wind")->GetDefaultValue(x, y, z);
             return z;
         }},
    };
    // Each row has a scene of its own, so nothing is left over from the row before.
    for (const auto& row : cases)
        EXPECT_DOUBLE_EQ(row.Get(GetNode(LoadNode(row.Content, row.Version))), row.Expected) << row.Content;
    // The time mode belongs to the scene and not to a node, hence LoadFile. Number 2 is PAL.
    EXPECT_EQ(LoadFile("Settings: {\nTimeMode: 2\n}").GetGlobalTimeSettings().GetTimeMode(), KTime::eModePAL);
}

TEST_F(OldFiles, HaveCharactersThatAreOnlyRead) {
    KOzaScene& scene =
        LoadFile("Model: \"A\" {\n}\nModel: \"B\" {\n}\nCHARACTER: {\n"
                 // Without names, the links of a group follow each other.
                 "BASE: {\nLINK: {\nMODEL: \"A\"\n}\nLINK: {\nMODEL: \"B\"\n"
                 "ROTATIONSPACE: {\nPRE: 1,2,3\nPOST: 4,5,6\nAXISLEN: 7\nORDER: 2\nYMAXENABLE: 1\nMAX: "
                 "8,9,10\n}\n}\n}\n"
                 "GAMEMODEPARENT: {\nLINK: {\nMODEL: \"B\"\n}\n}\n"
                 "FILTERSET: {\nPARAM: {\nNAME: \"HipsTOffset\"\nVALUE: 4\nVALUE1: 5\nVALUE2: 6\n}\n}\n}\n");
    // Everything below uses character 0, so the test can't go on without it.
    ASSERT_EQ(scene.GetCharacterCount(), 1);
    const KOzaCharacter& character = *scene.GetCharacter(0);
    // Links are stored by element. This finds the element from its group and its place there,
    // which is all that a link without a name has.
    const auto getLink = [&](ECharacterGroupId group, int index) {
        KOzaCharacterLink link;
        character.GetCharacterLink(KOzaCharacter::GetCharacterGroupElementByIndex(group, index), &link);
        return link;
    };
    EXPECT_EQ(getLink(eCharacterGroupBase, 0).mNode, scene.GetRootNode()->GetChild(0));
    // Places start again at 0 in every group, so "B" is first here although it is second in the
    // base group.
    EXPECT_EQ(getLink(eCharacterGroupGameModeParent, 0).mNode, scene.GetRootNode()->GetChild(1));
    const KOzaCharacterLink link = getLink(eCharacterGroupBase, 1);
    EXPECT_EQ(link.mNode, scene.GetRootNode()->GetChild(1));
    EXPECT_TRUE(link.mHasRotationSpace);
    // The Y values are 2 before and 5 after: 2 + 10 * 5 = 52.
    EXPECT_EQ(link.mPreRotation[1] + 10 * link.mPostRotation[1], 52);
    // Length 7 and order 2 give 7 + 10 * 2 = 27.
    EXPECT_EQ(link.mAxisLength + 10 * link.mRotationOrder, 27);
    bool isLimited[3];
    link.mRotationLimits.GetLimitMaxActive(isLimited[0], isLimited[1], isLimited[2]);
    // Only YMAXENABLE is in the file, so X must stay unlimited although MAX has a number for it.
    EXPECT_TRUE(!isLimited[0] && isLimited[1]);
    EXPECT_EQ(link.mRotationLimits.GetLimitMax()[1], 9);
    // One old parameter with three values becomes three parameters with one value each.
    for (const auto& [name, value] :
         {std::pair("HipsTOffsetX", 4), std::pair("HipsTOffsetY", 5), std::pair("HipsTOffsetZ", 6)})
        EXPECT_EQ(character.GetFilterSet().GetParameterValue(KOzaFilterSet::GetParameterIndex(name)), value);
}

/// What each field says, the next file says as well.
TEST_F(OldFiles, KeepTheValuesOfTheirFields) {
    // Each text is compared with the saved file line by line, so indentation, the two spaces
    // before a brace and the spelling of the keys all count. The fields must also stand in the
    // order in which they are saved. Fields that are saved but not listed here do no harm, as the
    // search passes over them.
    const std::string contents[] = {
        R"(Model: "Model::A" {
    Version: 194
    MultiLayer: 1
    MultiTake: 1
    Hidden: "True"
    Shading: F
    Culling: "CullingOnCW"
    Limits:  {
        TAuto: 0
        RAuto: 0
        TEnable: 1
        REnable: 1
        TXMin: -1
        TYMin: -2
        TZMin: -3
        RXMin: -10
        RYMin: -20
        RZMin: -30
        TXMax: 4
        TYMax: 5
        TZMax: 6
        RXMax: 40
        RYMax: 50
        RZMax: 60
        RType: 0
        RXAxis: 7
        RYAxis: 8
        RZAxis: 9
        AxisLen: 2
    }
    LookAtModel: "Model::B"
    PostTargetRotation: 1,2,3
    UpTargetRotation: 4,5,6
    UpVectorModel: "Model::C"
    UserProperty:  {
        Name: "Wind"
        Type: "Real"
        Label: "how strong"
        Value: 5
        Min: 1
        Max: 9
    }
    UserProperty:  {
        Name: "Count"
        Type: "Integer"
        Label: "how many"
        Value: 7
    }
    Type: "LimbNode"
    Properties:  {
        Size: 3
        Color: 0.25,0.5,0.75
    }
}
Model: "Model::B" {
}
Model: "Model::C" {
})",
        R"(Model: "Model::A" {
    Version: 194
    Type: "Camera"
    Version: 220
    Up: 0,0,1
    LookAt: 3,4,5
    FormatName: "Custom"
    AspectType: 1
    AspectW: 1.5
    PixelRatio: 1.5
    NearPlane: 12
    FarPlane: 3000
    CameraLock: 1
    ApertureFormat: "Custom"
    ApertureMode: 1
    CameraAperture: 0.5,0.25
    SqueezeRatio: 2
    FieldOfViewXProperty: 41
    FieldOfViewYProperty: 42
    OpticalCenterXProperty: 0.25
    OpticalCenterYProperty: 0.5
    ViewFrustumPlane: 1
    BackgroundMode: 1
    ForegroundTransparent: 0
    BackgroundTreshold: 0.75
    DisplayMode: 3
    ViewFrustumPlaneDistance: 90
    ViewFrustumPlaneDistanceMode: 1
    ViewLookAt: 0
    ViewFrustum: 1
    ShowGrid: 0
    ShowAzimut: 0
    ShowName: 0
    ShowInfoOnMoving: 0
    ShowTimeCode: 1
    DisplaySafeArea: 1
    SafeAreaStyle: 0
    DisplaySafeAreaOnRender: 1
    ShowAudio: 1
    BackGroundColor: 0.25,0.5,0.75
    AudioColor: 0.5,0.75,0.25
    UseFrameColor: 1
    FrameColor: 0.75,0.25,0.5
    CameraOrthoZoom: 3
    CameraAndLens:  {
        DepthOfField: 1,1,4.5,250
        Antialiasing: 1,1,0.5
        OverSampling: 9,2,1
        UseOverSamplingTime: 0
    }
})",
        R"(Model: "Model::A" {
    Type: "Light"
    LightTypeVersion: 202
    LightType: 2
    CastLight: 0
    Color: 0.25,0.5,0.75
    Intensity: 60
    ConeAngle: 30
    Fog: 40
})",
        R"(Model: "Model::A" {
    Type: "IKEffector"
    Properties:  {
        Look: 2
        Size: 7
        Color: 0.25,0.5,0.75
        ShowLabel: 1
        IKPivot: 1,2,3
    }
    IKReachTranslation: 40
    IKReachRotation: 50
})",
        R"(Model: "Model::A" {
    Material: "Material::M" {
        ShadingModel: "lambert"
        Ambient: 0.25,0.5,0.75
        Diffuse: 0.5,0.75,0.25
        Specular: 0.75,0.25,0.5
        Emissive: 0.25,0.75,0.5
        Shininess: 25
        Alpha: 0.75
        Reflectivity: 0.5
    }
    Texture: "Texture::T" {
        Translation: 1,2
        Scaling: 3,4
        ModelUVTranslation: 5,6
        ModelUVScaling: 7,8
        Rotation: 9,10,11
        TextureAlpha: 0.5
        Texture_Alpha_Source: "Alpha_Black"
        Cropping: 1,2,3,4
        Texture_Mapping_Type: "Planar"
        Texture_Planar_Mapping_Normal: "Y"
        SwapUV: 1
        MaterialMode: 1
        TextureUse: "LightMap"
        WrapU: 0
        WrapV: 1
        BlendMode: 2
    }
    Link: "Model::B" {
        Mode: "Additive"
        UserData: "12", "note"
        Indexes: 0,2
        Weights: 0.5,1
        AssociateModel: "Model::C" {
        }
    }
    Vertices: 0,0,0,1,0,0,1,1,0
    PolygonVertexIndex: 0,1,-3
    UExtendedCount: 2
    UClosed: 1
    UTopCap: 1
    UStep: 3
    UCount: 4
    VExtendedCount: 5
    VClosed: 1
    VTopCap: 1
    VStep: 6
    VCount: 7
}
Model: "Model::B" {
}
Model: "Model::C" {
})",
        R"(Model: "Model::A" {
}
CHARACTER:  {
    REFERENCE:  {
        MODEL: "Model::A"
        NAME: "Ground"
        TOFFSETX: 1
        TOFFSETY: 2
        TOFFSETZ: 3
        ROFFSETX: 4
        ROFFSETY: 5
        ROFFSETZ: 6
        SOFFSETX: 7
        SOFFSETY: 8
        SOFFSETZ: 9
    }
    KV_CONTROLSET:  {
        TYPE: 1
        LOCK_XFORM: 1
        LOCK_PICK: 1
        REFERENCE:  {
            MODEL: "Model::A"
            NAME: "Ground control"
        }
        BASE:  {
            LINK: "LeftLeg" {
                NAME: "Left control"
            }
        }
        EFFECTOR:  {
            LINK:  {
                NAME: "LeftAnkleEffector"
                MODEL: "Model::A"
                SHOW: 0
                TACTIVE: 0
                RACTIVE: 0
                CANDIDATE_TACTIVE: 1
                CANDIDATE_RACTIVE: 1
            }
        }
    }
})",
        R"(FogOptions:  {
    FlogEnable: 1
    FogMode: 1
    FogDensity: 0.5
    FogStart: 100
    FogEnd: 200
    FogColor: 0.25,0.5,0.75,1
}
ShadowPlanes:  {
    Count: 1
    Plane: 1,2,3,4,5,6,1
    UseShadow: 1
    ShadowIntensity: 0.5
}
RendererSetting:  {
    DefaultCamera: "Producer Top"
    DefaultViewingMode: 1
}
Settings:  {
    TimeFormat: 0
    SnapOnFrames: 1
    ReferenceTimeIndex: 0
    TimeMarker: "Jump" {
        Time: 46186158000
        Loop: 1
    }
})",
    };
    for (const std::string& content : contents) {
        // Overwrites the file that was just loaded. What is read below is therefore the exporter's
        // text and not the one from above.
        Save(LoadFile(content), KOzaExporter::eOZA5ASCII);
        const std::string saved = mFolder.Read(kFileName);
        std::istringstream lines(content);
        // The search never goes back, which makes it check the order too. The camera has two lines
        // called "Version", and each must be found at its own place.
        std::size_t position = 0;
        for (std::string line; std::getline(lines, line);) {
            // With the line breaks around it, a line matches only as a whole: "Value: 7" is not
            // found in "Value: 70".
            const std::size_t found = saved.find("\n" + line + "\n", position);
            EXPECT_NE(found, std::string::npos) << line;
            // Continues at the start of the line just found. Its leading break is behind, so it
            // can't match twice, but its final break is still there to begin the next match. After
            // a missing line the position stays, so that the following lines are still checked and
            // only the missing one is reported.
            position = found == std::string::npos ? position : found + 1;
        }
    }
}

/// Programs store the span of a scene in a take, whether something moves or not.
TEST_F(OldFiles, KeepTakesInWhichNothingMoves) {
    // No model is mentioned in the take, so its name and span are all there is to keep. The span
    // ends after one second in ticks.
    KOzaScene& scene =
        LoadFile("Takes: {\nCurrent: \"Rest\"\nTake: \"Rest\" {\nLocalTime: 0,46186158000\n}\n}\n");
    EXPECT_STREQ(scene.GetCurrentTakeName(), "Rest");
    // Saved as version 6, so the take must survive both the reading of the old form and the
    // writing of the new one.
    const KOzaTakeInfo* take = Reload(scene, KOzaExporter::eOZAASCII).GetTakeInfo("Rest");
    ASSERT_NE(take, nullptr);
    EXPECT_EQ(take->mLocalTimeSpan.GetStop(), KTime(KTime::kTicksPerSecond));
}

TEST_F(OldFiles, MaySplitWhatATakeHasOfOneNode) {
    // Makes a complete entry for "A" with a single key on one translation axis.
    const auto write = [](const char* axis) {
        return std::string("Model: \"A\" {\nChannel: \"Transform\" {\nChannel: \"T\" {\nChannel: \"") + axis +
               "\" {\nDefault: 4\nKeyVer: 4005\nKeyCount: 1\nKey: 0,5,L\n}\n}\n}\n}\n";
    };
    KOzaScene& scene =
        LoadFile("Model: \"A\" {\n}\nTakes: {\nTake: \"Walk\" {\n" + write("X") + write("Y") + "}\n}\n");
    // "Walk" has index 1, though it is the only take in the file. The entry for Y must add to the
    // one for X: if it replaced it, X would have no key.
    KOzaTakeNode* take = GetNode(scene).GetTakeNode(1);
    EXPECT_EQ(take->GetTranslationX()->KeyGetCount(), 1);
    EXPECT_EQ(take->GetTranslationY()->KeyGetCount(), 1);
}

TEST_F(OldFiles, MayLoseCharactersAndTexturesWhileTheyAreRead) {
    // The control set and the link to "A" give the reader more places at which it still needs the
    // character after somebody destroyed it.
    const std::string character =
        "CHARACTER: {\nINPUTOUTPUTTYPE: 2\nBASE: {\nLINK: \"Hips\" {\nMODEL: \"A\"\n}\n}\n"
        "CONTROLSET: {\nTYPE: 2\nREFERENCE: {\nMODEL: \"A\"\n}\n}\n}\n";
    // Ends the model as well as the texture. "B" and "C" both use it, so the same texture name
    // comes up again after the first may be gone.
    const std::string mesh = "Texture: \"Texture::T\" {\n}\n}\n";
    // Characters and textures connect to the camera.
    InterruptLoading(
        "Model: \"A\" {\nType: \"Camera\"\nBackgroundTexture: \"Texture::T\"\n}\nModel: \"B\" {\n" + mesh +
            "Model: \"C\" {\n" + mesh + character + character,
        [this](KOzaScene& scene) {
            // Destroys the first one until none is left, because the others move up. At an early
            // step there may be none yet, and the loop does nothing.
            while (scene.GetCharacterCount() > 0)
                mManager->DestroyKOzaConstraint(scene.GetCharacter(0));
            while (scene.GetEntity()->GetTextureCount() > 0)
                mManager->DestroyKOzaTexture(scene.GetEntity()->GetTexture(0));
        });
}

/// The default take is bound to the node's properties, which tell others of each value.
TEST_F(OldFiles, MayLoseANodeWhoseDefaultTakeIsRead) {
    // X and Y both get this curve. If the node is destroyed when the value of X is announced, the
    // reader still has the rest of X and all of Y ahead, for a node that no longer exists.
    const std::string curve = " {\nDefault: 4\nKeyVer: 4005\nKeyCount: 1\nKey: 0,5,L\n}\n";
    InterruptLoading(
        "Model: \"A\" {\n}\nTakes: {\nTake: \"Default\" {\nModel: \"A\" {\nChannel: \"Transform\" {\n"
        "Channel: \"T\" {\nChannel: \"X\"" +
            curve + "Channel: \"Y\"" + curve + "}\n}\n}\n}\n}\n",
        [this](KOzaScene& scene) { mManager->DestroyKOzaNode(scene.GetRootNode()->GetChild(0), true); });
}

} // namespace ozaplugins_200602
