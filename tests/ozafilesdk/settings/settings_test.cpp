/*
 * Checks that the settings of an object come along with copies, go with resets, count in
 * comparisons and return from files. The tests take a list from GetSettings, give its settings
 * other values with ChangeAll and compare the values as texts, by name. What is exempt stands in
 * lists of parts of names, which IsAmong looks up, so a setting that is new in a table is tested
 * here without further code. A list refers to the live object: values are those of the moment when
 * GetValues reads them.
 */
#include "tests/ozafilesdk/settings/settings.h"

#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/collada/kstreamoptionscollada.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "ozafilesdk/io/kstreamoptions3ds.h"
#include "ozafilesdk/io/kstreamoptionsdxf.h"
#include "ozafilesdk/io/kstreamoptionsobj.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "tests/ozafilesdk/oza/fullscene.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

#include <algorithm>

namespace ozaplugins_200602 {
namespace {

/// Parts of the names of settings, which end with a '/' here.
using Names = std::initializer_list<const char*>;

// Finds a part anywhere in the name, to which a '/' is added first so that a part can ask for its
// end. "Pivot/" fits "TextureScalingPivot" that way, while "Multi", without the '/', fits whatever
// contains it. Upper and lower case differ, and with no names nothing is among them.
bool IsAmong(const std::string& name, Names names) {
    return std::ranges::any_of(
        names, [&](const char* part) { return (name + "/").find(part) != std::string::npos; });
}

// To be called before ChangeAll where a setting shall keep the value it has, as a setting that is
// out of the list is neither changed nor compared.
void Remove(Settings& settings, Names names) {
    std::erase_if(settings, [&](const Setting& setting) { return IsAmong(setting.Name, names); });
}

// Builds the scene for the tests and holds the two procedures they share: TryCopy and TryReset,
// whose overloads end in the one that takes functions for the settings.
class SettingsTest : public SceneFileTest {
protected:
    /// A scene with something of every kind.
    KOzaScene& CreateScene() {
        // Each call makes another scene, so a test may change or clear what it gets without an
        // effect on the next one.
        KOzaScene& scene = *mManager->CreateKOzaScene();
        FillScene(scene);
        KOzaNode* lamp = scene.GetRootNode()->FindChild("Lamp");
        for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
            node->SetVisibility(true);
            node->SetTarget(lamp);
        }
        // User properties belong to one object.
        KOzaNode* body = scene.GetRootNode()->FindChild("Body");
        body->RemoveProperty(body->FindPropertyByName("Size"));
        KOzaMesh& mesh = *body->GetMesh();
        for (int i = 0; i < mesh.GetLinkCount(); ++i)
            mesh.GetLink(i)->SetAssociateModel(lamp);
        // The layer 0 has to be there already, as its pointer is used unchecked.
        auto& colors = mesh.GetLayer(0)->GetOrCreate<KOzaLayerElementVertexColor>();
        colors.mMappingMode = KOzaLayerElement::eByControlPoint;
        // Dividing by 8.0, not 8, keeps the fractions: the point 3 gets a red of 0.375. With a red
        // of its own for each point, colors in a wrong order are noticed.
        for (int i = 0; i < mesh.GetControlPointsCount(); ++i)
            colors.mDirectArray.Add({i / 8.0, 0.5, 0.25, 1});
        // Old files keep how surfaces, but not meshes, mix their first texture.
        scene.GetRootNode()->FindChild("Canvas")->GetNurb()->AT(mManager->CreateKOzaTexture("Linen"));
        // Comes last, when the texture of the canvas is in its place too.
        scene.ConnectVideos();
        return scene;
    }

    // The differences are the exact text that FindDifferences gives for what a copy does not take
    // over, with the value of the copy first: "MultiLayer is 0, not 1" where the original has 1.
    // An exemption that no longer holds fails as well, because its line is then absent.
    template <typename Object>
    static void TryCopy(Object& object, Object& copy, const char* differences = "") {
        // Without this, a setting that the assignment forgets would go unnoticed, as both objects
        // would still have the value they began with.
        ChangeAll(GetSettings(object));
        copy = object;
        copy = object; // which adds nothing to what is there
        EXPECT_EQ(FindDifferences(GetValuesOf(object), GetValuesOf(copy)), differences);
    }

    // Tells how the names in a call of TryReset are meant: as those to leave out, or as the ones
    // to look at. The defaults, eAllBut without names, compare everything.
    enum EResetting { eAllBut, eOnly };

    /// After a reset, nothing is left of what was set before, as far as the object resets it.
    template <typename Object>
    static void TryReset(Object& object, Object& other, EResetting which = eAllBut, Names names = {}) {
        // Hands over functions and not lists, since the settings are needed both before and after
        // the reset.
        TryReset(
            object, [&] { return GetSettings(object); }, other, [&] { return GetSettings(other); }, which,
            names);
    }
    // For attributes, which come as pointers. A pointer straight from a call does not bind to the
    // reference of the overload above, so such calls end up here.
    template <typename Attribute>
    void TryReset(Attribute* attribute, Attribute* other, EResetting which = eAllBut, Names names = {}) {
        // GetAttributeSettings starts from a node, so each attribute gets one to hang on.
        KOzaNode &node = *CreateNode("Node"), &otherNode = *CreateNode("Other");
        node.SetNodeAttribute(attribute);
        otherNode.SetNodeAttribute(other);
        TryReset(
            *attribute, [&] { return GetAttributeSettings(node); }, *other,
            [&] { return GetAttributeSettings(otherNode); }, which, names);
    }
    /// The settings of a part end with it.
    template <typename Object, typename GetSettingsOfObject, typename GetSettingsOfOther>
    static void TryReset(Object& object, GetSettingsOfObject getSettings, Object& other,
                         GetSettingsOfOther getExpected, EResetting which, Names names) {
        // This list is used up before the reset. The one for the comparison is fetched anew below.
        ChangeAll(getSettings());
        object.Reset();
        // The other object was not changed by ChangeAll, but is reset too. What counts is thus the
        // state that Reset leaves, even where a new object begins with something else.
        other.Reset();
        Settings expected = getExpected();
        // With eAllBut this drops the settings that are among the names, with eOnly those that are
        // not. For the names "Original" and "MipMap/" with eOnly, "MipMap" is among them, true is
        // not equal to false, and it stays.
        std::erase_if(expected, [&](const Setting& setting) {
            return IsAmong(setting.Name, names) == (which == eAllBut);
        });
        // It is enough to filter the expected values: what is found beyond them gives no line.
        EXPECT_EQ(FindDifferences(GetValues(expected), GetValues(getSettings())), "");
    }

    template <typename Options> static void TryOptions() {
        // The third object stays as it was constructed, so it can serve as the measure for the
        // reset after the first one was changed.
        Options options, copy, other;
        TryCopy(options, copy);
        TryReset(options, other);
    }
};

TEST_F(SettingsTest, ComeAlongWithCopies) {
    KOzaScene &scene = CreateScene(), &other = *mManager->CreateKOzaScene();
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        // Names the node in a failure, which would otherwise show just the setting.
        SCOPED_TRACE(node->GetName());
        TryCopy(*node, *CreateNode("Copy"));
    }
    // The locks of its controls stay with a character.
    const char* kept = "UseAxis is 1, not 0\nLockTransform is 0, not 1\nLock3DPick is 0, not 1\n";
    // The character of the copy is made in the other scene, so nothing it holds can come from the
    // one that is copied.
    TryCopy(*scene.GetCharacter(0), *other.GetCharacter(other.CreateCharacter("Copy")), kept);
    KOzaCharacterPose& pose = *other.GetCharacterPose(other.CreateCharacterPose("Copy"));
    Settings settings = GetSettings(*scene.GetCharacterPose(0)->GetCharacter());
    // The list belongs to the character of the first pose and is changed before the assignment. It
    // is read again for the comparison, so it has to outlive the copying.
    ChangeAll(settings);
    pose = *scene.GetCharacterPose(0);
    // Parts without nodes stay.
    std::erase_if(settings, [](const Setting& setting) {
        // "Hips/Space" needs the exception, because with its added '/' it contains "/Space/" and
        // would go with the others.
        return IsAmong(setting.Name, {"UseAxis/", "/Offsets/", "/Space/"}) && setting.Name != "Hips/Space";
    });
    pose.GetCharacter()->BindDefaultTake(); // which has the same values
    EXPECT_EQ(FindDifferences(GetValues(settings), GetValuesOf(*pose.GetCharacter())), "");
    TryCopy(scene.GetGlobalLightSettings(), other.GetGlobalLightSettings());
    TryCopy(scene.GetGlobalTimeSettings(), other.GetGlobalTimeSettings());
    TryCopy(scene.GetGlobalCameraSettings(), other.GetGlobalCameraSettings());

    TryCopy(*mManager->CreateKOzaTexture("Wood"), *mManager->CreateKOzaTexture("Copy"));
    TryCopy(*mManager->CreateKOzaMaterial("Wood"), *mManager->CreateKOzaMaterial("Copy"),
            "MultiLayer is 0, not 1\n");
    KOzaVideo &clip = *mManager->CreateKOzaVideo("Wood"), &shown = *mManager->CreateKOzaVideo("Copy");
    ChangeAll(GetSettings(clip));
    // Videos are copied by a method and not by an assignment, so TryCopy can't do this.
    shown.CopyContent(clip);
    EXPECT_EQ(FindDifferences(GetValuesOf(clip), GetValuesOf(shown)), "");
}

TEST_F(SettingsTest, GoWithResets) {
    // Of a node, pivots and limits.
    TryReset(*CreateNode("Node"), *CreateNode("Other"), eAllBut,
             {"Visibility/", "ShadingMode/", "Multi", "Target", "mCullingType/", "Lcl", "Joint/Show/",
              "Joint/NegativePercentShapeSupport/"});
    // The lens belongs to the takes.
    TryReset(mManager->CreateKOzaCamera(), mManager->CreateKOzaCamera(), eAllBut,
             {"FieldOfView", "FocalLength/", "OpticalCenter", "BackgroundColor/", "LockInterestNavigation/"});
    TryReset(mManager->CreateKOzaMarker(), mManager->CreateKOzaMarker());
    TryReset(mManager->CreateKOzaSkeleton(), mManager->CreateKOzaSkeleton());
    TryReset(mManager->CreateKOzaNull(), mManager->CreateKOzaNull());

    KOzaScene &scene = CreateScene(), &other = *mManager->CreateKOzaScene();
    const auto getNode = [&](const char* name) { return scene.GetRootNode()->FindChild(name); };
    // This link has been in use in a mesh, and is held against one that was just created.
    TryReset(*getNode("Body")->GetMesh()->GetLink(0), *mManager->CreateKOzaLink());
    TryReset(getNode("Body")->GetMesh(), mManager->CreateKOzaMesh(), eAllBut, {"Pivot/", "Link", "Shapes/"});
    TryReset(getNode("Canvas")->GetNurb(), mManager->CreateKOzaNurb(), eAllBut, {"Pivot/", "Points/"});
    TryReset(getNode("Dome")->GetPatch(), mManager->CreateKOzaPatch(), eAllBut, {"Pivot/", "Points/"});
    TryReset(*scene.GetCharacter(0), *other.GetCharacter(other.CreateCharacter("Other")), eOnly,
             {"/Offsets/", "/Space/", "LockTransform/", "Lock3DPick/", "Controls/", "Handle"});

    // "Name/" also covers the names that end with it, such as RelativeFileName and MediaName.
    TryReset(*mManager->CreateKOzaTexture("Wood"), *mManager->CreateKOzaTexture("Other"), eAllBut,
             {"Name/", "UseMipMap/", "Pivot/"});
    TryReset(*mManager->CreateKOzaMaterial("Wood"), *mManager->CreateKOzaMaterial("Other"), eOnly,
             {"ShadingModel/", "MultiLayer/"});
    TryReset(*mManager->CreateKOzaVideo("Wood"), *mManager->CreateKOzaVideo("Other"), eOnly,
             {"Original", "MipMap/"});

    // Here Clear takes the part of Reset. The new scene is cleared too, so that both have gone
    // through the same step, and the values of the cleared one come from a new list, as the
    // objects behind the old one may be gone.
    KOzaScene &cleared = CreateScene(), &newScene = *mManager->CreateKOzaScene();
    ChangeAll(GetSettings(cleared));
    cleared.Clear();
    newScene.Clear();
    EXPECT_EQ(FindDifferences(GetValuesOf(newScene), GetValuesOf(cleared)), "");
}

TEST_F(SettingsTest, OfOptionsComeAlongAndGo) {
    TryOptions<KStreamOptionsMotion>();
    TryOptions<KStreamOptionsOza>();
    // From here on the options have no overload of GetSettings in settings.h and are taken by the
    // one for a base class, so it is the settings of that base that are tested.
    TryOptions<KStreamOptions3ds>();
    TryOptions<KStreamOptionsDxf>();
    TryOptions<KStreamOptionsObj>();
    TryOptions<KStreamOptionsCollada>();
}

TEST_F(SettingsTest, TellMediaApart) {
    // Changes one setting at a time in one of two equal objects. They must differ afterwards,
    // unless the setting is among the others, which the comparison passes over.
    const auto tryMedium = [](const auto& create, Names others) {
        const std::size_t count = GetSettings(create()).size();
        for (std::size_t i = 0; i < count; ++i) {
            // A new pair for each setting, with equal names: a change from an earlier round would
            // hide whether this one makes a difference.
            auto &medium = create(), &other = create();
            EXPECT_TRUE(medium == other);
            // Kept as a copy, since the list it is taken from ends with this statement. The index
            // finds the same setting each time because the list has the same order for each object
            // of a class.
            const Setting setting = GetSettings(other)[i];
            setting.Change();
            EXPECT_EQ(medium == other, IsAmong(setting.Name, others)) << setting.Name;
        }
    };
    tryMedium([&]() -> KOzaTexture& { return *mManager->CreateKOzaTexture("Wood"); },
              {"RelativeFileName/", "BlendMode/", "WrapMode", "UseMipMap/", "Pivot/"});
    tryMedium([&]() -> KOzaMaterial& { return *mManager->CreateKOzaMaterial("Wood"); }, {"MultiLayer/"});
}

/// Old files hold a copy of each texture for each geometry, and readers put one in the place of all.
TEST_F(SettingsTest, KeepTexturesOfOldFilesApart) {
    // The textures differ in their names and, at most, in one more setting each. Names don't keep
    // them apart, so those without a further difference return as a single one.
    KOzaScene& scene = *mManager->CreateKOzaScene();
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    mesh->InitControlPoints(1);
    CreateNode("Wall", scene.GetRootNode())->SetNodeAttribute(mesh);
    const std::size_t count = GetSettings(*mManager->CreateKOzaTexture("Wood")).size();
    // Begins with 1 for the textures that remain alike. Were there 30 settings and 4 of them
    // passed over, 26 changes would make it 27.
    int expected = 1;
    // Runs one round beyond the settings. The last texture is not changed, so there is a plain one
    // in any case, and the check of i comes first below to keep the index in range.
    for (std::size_t i = 0; i <= count; ++i) {
        KOzaTexture* texture = mManager->CreateKOzaTexture(("Wood" + std::to_string(i)).c_str());
        const Settings settings = GetSettings(*texture);
        // Comes before the change, or it would undo that of a setting for the file name.
        texture->SetFileName("/planks.png");
        if (i < count &&
            !IsAmong(settings[i].Name, {"RelativeFileName/", "MediaName/", "UseMipMap/", "Pivot/"})) {
            settings[i].Change();
            ++expected;
        }
        mesh->AT(texture);
    }
    EXPECT_EQ(Reload(scene, KOzaExporter::eOZA5ASCII).GetEntity()->GetTextureCount(), expected);
}

TEST_F(SettingsTest, StandInFiles) {
    // A '/' in front asks for something before the part, and more of the name narrows it:
    // "Body/Layer/" leaves the layers of the canvas in the test, "/Clip/" takes whatever lies
    // below a clip.
    const struct {
        KOzaExporter::EFileFormat Format;
        /// What the file has no place for, and names that change with it.
        Names Missing;
    } rows[] = {
        {KOzaExporter::eOZAASCII,
         {"/AxisLength/",
          "/BackgroundMediaName/",
          "/BackgroundFileName/",
          "/BackgroundRelativeFileName/",
          "/SamplingType/",
          "/AntialiasingMethod/",
          "/DisplaySafeAreaOnRender/",
          "/DefaultOcclusion/",
          "/MediaName/",
          "/LockTransform/",
          "/Lock3DPick/",
          "/Controls/",
          "/Handles/",
          "/HandleSets/",
          "/GameModeParent",
          "/Pivot/",
          "/Grid/",
          "/ApplyFlip",
          "/AreSet/",
          "/Clip/Original"}},
        {KOzaExporter::eOZA5ASCII,
         {"/Joint/",
          "/AxisLength/",
          "Body/Layer/",
          "/Layer/mName/",
          "/Layer/mAlpha/",
          "/Clip/",
          "/LayerNames/",
          "/MultiLayer/",
          "/MediaName/",
          "/UseMipMap/",
          "/TextureRotationPivot/",
          "/TextureScalingPivot/",
          "/BackgroundMediaName/",
          "/DisplayTurnTableIcon/",
          "/Motion Blur Intensity/",
          "/UseMotionBlur/",
          "/UseRealTimeMotionBlur/",
          "/GateFit/",
          "/ShowOpticalCenter/",
          "/ViewFrustum/",
          "/LockInterestNavigation/",
          "/SafeAreaAspectRatio/",
          "2D",
          "Front/BackgroundFileName/",
          "Front/BackgroundRelativeFileName/",
          "Front/DefaultFieldOfView/",
          "Front/FieldOfView/",
          "::Hold/",
          "::Follow/",
          "/Active/",
          "/Lock/",
          "Walker/Weight/",
          "/UseAxis/",
          "/Controls/",
          "/HandleSets/",
          "/Pivot/",
          "/ApplyFlip",
          "/AreSet/",
          "/Space/"}},
    };
    for (const auto& [format, missing] : rows) {
        SCOPED_TRACE(KOzaExporter::GetFileFormatDescription(format));
        // Made anew for each format, since what one format can't hold is changed for the other.
        KOzaScene& scene = CreateScene();
        Settings settings = GetSettings(scene);
        // Has to come before ChangeAll: these settings keep their first values, so they can't
        // alter others that do get compared.
        Remove(settings, missing);
        ChangeAll(settings);
        // Read before saving. These are texts and no longer follow the scene, which the last check
        // relies on.
        const SettingValues expected = GetValues(settings);
        KOzaScene& loaded = Reload(scene, format);
        EXPECT_EQ(FindDifferences(expected, GetValuesOf(loaded)), "");
        // The same list again, now with the values that the saved scene has after the export.
        EXPECT_EQ(FindDifferences(expected, GetValues(settings)), "") << "saving changed the scene";
    }
}

} // namespace
} // namespace ozaplugins_200602
