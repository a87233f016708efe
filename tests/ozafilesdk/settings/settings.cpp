/*
 * Holds what works on any list of settings, and the lists for nodes, attributes, media and whole
 * scenes. A test makes the list, runs ChangeAll, takes the texts with GetValues and compares them
 * by name with those of another object through FindDifferences. The lists nest: a scene appends
 * those of its nodes, a node those of its attribute, and each level puts its name and a slash in
 * front. Rows of a table come before the properties of the same object, because a property leaves
 * alone what a row has already changed. Settings refer to live objects and properties, so these
 * have to outlive the list.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "tests/ozafilesdk/settings/settingtables.h"

#include <map>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

// Copies the settings over, with the prefix if there is one: "Points" under the name "Link0"
// becomes "Link0/Points". Both lists must not be the same one, since push_back may move the
// elements while the loop walks over them.
void Append(Settings& settings, const Settings& others, const std::string& name) {
    for (const Setting& setting : others)
        settings.push_back(
            {name.empty() ? setting.Name : name + "/" + setting.Name, setting.Change, setting.Tell});
}

// Runs in the order of the list. Property settings depend on that, as they check whether an
// earlier setting has changed their value.
void ChangeAll(const Settings& settings) {
    for (const Setting& setting : settings)
        setting.Change();
}

// The texts are copies, so they can still be compared when the object has changed again or is
// gone.
SettingValues GetValues(const Settings& settings) {
    SettingValues values;
    for (const Setting& setting : settings)
        values.emplace_back(setting.Name, setting.Tell());
    return values;
}

// Gives one line for each expected value that is missing or different, and an empty text if there
// is none. If A is expected to be 7 and found to be 5, the line is "A is 5, not 7". Values that
// are found but not expected are not reported.
std::string FindDifferences(const SettingValues& expected, const SettingValues& found) {
    // The map makes the order of the found values irrelevant. Of equal names it keeps the first,
    // so names should be unique within a list.
    const std::map<std::string, std::string> values(found.begin(), found.end());
    std::string text;
    for (const auto& [name, value] : expected) {
        const auto place = values.find(name);
        if (place == values.end())
            text += name + " is missing\n";
        else if (place->second != value)
            text += name + " is " + place->second + ", not " + value + "\n";
    }
    return text;
}

// Properties.

namespace {

std::string TellValue(KProperty& property) {
    double numbers[4] = {};
    // A vector tells three numbers and other numeric properties one, so the rest of the buffer
    // does not get into the text. What cannot be read as numbers is told as a string.
    if (property.AsDoubleBuffer(numbers))
        return ToText(numbers, property.IsVector() ? 3 : 1);
    return ToText(property.AsString());
}

/// Each component gets another value, which is valid where that of a new object is.
void ChangeValue(KProperty& property) {
    double numbers[4] = {};
    const KTime second(KTime::kTicksPerSecond);
    switch (property.GetPropertyType()) {
    case kPropertyBool:
    case kPropertyEnum:
        // Turns 0 into 1 and anything else into 0, so an enum stays within its first two values.
        property.SetInteger(!property.AsInteger());
        break;
    case kPropertyInt:
        property.SetInteger(property.AsInteger() + 3);
        break;
    case kPropertyTime:
        // A time becomes one second, whatever it was before.
        property.SetData(&second);
        break;
    default:
        // Halving and then adding 1/8 to 4/8 keeps a component between 0 and 1 if it was there
        // before: four zeros become 0.125, 0.25, 0.375 and 0.5, four ones become 0.625, 0.75,
        // 0.875 and 1. The components also end up different from one another, so exchanged ones
        // show.
        property.AsDoubleBuffer(numbers);
        for (int i = 0; i < 4; ++i)
            numbers[i] = numbers[i] / 2 + (i + 1) / 8.0;
        property.SetDoubleBuffer(numbers);
    }
}

/// What the rows of a table have changed by then stays as it is.
Settings GetPropertySettings(KOzaTakeNodeContainer& object, const KArrayTemplate<KProperty*>& properties) {
    Settings settings;
    for (KProperty* property : properties) {
        // These are neither changed nor told, so a difference in them goes unnoticed here.
        if (property->IsPropertyObjectList() || property->GetPropertyType() == kPropertyCharptr ||
            property->GetPropertyFlag(kPropertyFlagNotStored))
            continue;
        // The value is taken when the list is made and compared when the change runs. If it was 20
        // then and a row has set it to 2000 since, the texts differ and the property keeps 2000. A
        // list made after the changes would no longer notice and would change the value again.
        const auto change = [property, &object, value = TellValue(*property)] {
            if (TellValue(*property) != value)
                return;
            // The property gets its value first; the calls after it make the object take over what
            // the property now holds.
            ChangeValue(*property);
            object.PropertyDefaultValueChanged(property);
            // These have another form of their own.
            if (auto* node = dynamic_cast<KOzaNode*>(&object))
                node->UpdatePivotsAndLimitsFromProperties();
            // The row "Solver" of a character tells this filter set and has no change of its own,
            // so it relies on this call.
            if (auto* character = dynamic_cast<KOzaCharacter*>(&object))
                character->GetPropertyHandler()->PropertiesToFilterSet();
        };
        // The name and the type come from the property, but the setting keeps just a pointer to
        // it.
        settings.push_back(
            {property->GetPropertyName(), change, [property] { return TellValue(*property); }});
    }
    return settings;
}

} // namespace

// Covers the properties that the object itself lists. Those of a node's attribute are handed to
// the other overload by GetAttributeSettings.
Settings GetPropertySettings(KOzaTakeNodeContainer& object) {
    KArrayTemplate<KProperty*> properties;
    object.FillPropertyList(&properties);
    return GetPropertySettings(object, properties);
}

// Nodes and their attributes.

namespace {

// The value of a row is worked out when the change runs, with object as the node at hand.
// MultiLayer and MultiTakeMode use that to switch to the opposite of what the node has.
constexpr SettingRow<KOzaNode> kNodeRows[] = {
    {K_SETTING(Visibility, false)},
    {K_SETTING(ShadingMode, KOzaNode::eShadingFlat)},
    {K_SETTING(MultiLayer, !object.GetMultiLayer())},
    {K_SETTING(MultiTakeMode, object.GetMultiTakeMode() ? KOzaNode::eOneTake : KOzaNode::eManyTakes)},
    {K_SETTING(PostTargetRotation, {10, 20, 30, 1})},
    {K_SETTING(TargetUpVector, {40, 50, 60, 1})},
    {K_MEMBER(mCullingType, KOzaNode::eCullingOnCW)},
    {"AxisLength", [](KOzaNode& node) { node.GetLimits().SetAxisLength(4); },
     [](KOzaNode& node) { return ToText(node.GetLimits().GetAxisLength()); }},
};

// The rows run from top to bottom and the values are told afterwards, so where two setters reach
// the same value, the lower row decides what both tell.
constexpr SettingRow<KOzaCamera> kCameraRows[] = {
    {K_SETTING(Position, {1, 2, 3, 1})},
    {K_SETTING(UpVector, {1, 0, 0, 1})},
    {K_SETTING(DefaultCameraInterestPosition, {4, 5, 6, 1})},
    {K_SETTING(OrthoZoom, 2)},
    {K_SETTING(Format, KOzaCamera::eD1NTSC)},
    {K_SETTING(ApertureFormat, KOzaCamera::e35mmAnamorphic)},
    {K_SETTING(FarPlane, 2000)},
    {K_SETTING(NearPlane, 20)},
    {K_SETTING(DefaultFieldOfView, 50)},
    {K_SETTING(DefaultFieldOfViewX, 60)},
    {K_SETTING(DefaultFieldOfViewY, 70)},
    {K_SETTING(DefaultFocalLength, 80)},
    {K_SETTING(BackgroundMediaName, "Sky")},
    {K_SETTING(BackgroundFileName, "/sky.png")},
    {K_SETTING(BackgroundRelativeFileName, "sky.png")},
    {K_SETTING(ShowInfoOnMoving, false)},
    {K_SETTING(DisplaySafeAreaOnRender, true)},
    {K_SETTING(ShowAudio, true)},
    {K_SETTING(AudioColor, {0.25, 0.5, 0.75, 1})},
    {K_SETTING(AntialiasingMethod, KOzaCamera::ECameraAntialiasingMethod(1))},
    {K_SETTING(SamplingType, KOzaCamera::ECameraSamplingType(0))},
};

constexpr SettingRow<KOzaCameraSwitcher> kSwitcherRows[] = {{K_SETTING(DefaultCameraIndex, 3)}};

constexpr SettingRow<KOzaLight> kLightRows[] = {{K_SETTING(FileName, "/star.png")}};

constexpr SettingRow<KOzaMarker> kMarkerRows[] = {
    {K_SETTING(Type, KOzaMarker::eEffectorIK)},
    {K_SETTING(DefaultIKReachTranslation, 40)},
    {K_SETTING(DefaultIKReachRotation, 60)},
};

constexpr SettingRow<KOzaSkeleton> kSkeletonRows[] = {
    {K_SETTING(SkeletonType, KOzaSkeleton::eLimb)},
    {K_SETTING(LimbNodeSize, 7)},
    {K_SETTING(LimbLength, 5)},
    {K_SETTING(LimbNodeColor, {1, 0.5, 0.25, 1})},
    {"AreSet", kNoChange,
     [](KOzaSkeleton& skeleton) {
         // Equal values do not show whether a value was set or is just the default, so the flags
         // are told as well. They have no change of their own, since the rows above do the
         // setting.
         return ToTexts(skeleton.GetSkeletonTypeIsSet(), skeleton.GetLimbNodeSizeIsSet(),
                        skeleton.GetLimbLengthIsSet(), skeleton.GetLimbNodeColorIsSet());
     }},
};

} // namespace

// Kept apart from the settings of the node, because a scene also needs those of the camera
// switcher and of the producer's front camera without the rest of their nodes. A getter gives null
// if the attribute is of another kind, and a node without an attribute gives an empty list.
Settings GetAttributeSettings(KOzaNode& node) {
    Settings settings;
    if (KOzaCamera* camera = node.GetCamera())
        Append(settings, GetSettings(*camera, kCameraRows));
    if (KOzaCameraSwitcher* switcher = node.GetCameraSwitcher())
        Append(settings, GetSettings(*switcher, kSwitcherRows));
    if (KOzaLight* light = node.GetLight())
        Append(settings, GetSettings(*light, kLightRows));
    if (KOzaMarker* marker = node.GetMarker())
        Append(settings, GetSettings(*marker, kMarkerRows));
    if (KOzaSkeleton* skeleton = node.GetSkeleton())
        Append(settings, GetSettings(*skeleton, kSkeletonRows));
    if (KOzaGeometry* geometry = node.GetGeometry())
        Append(settings, GetSettings(*geometry));
    if (node.GetNodeAttribute()) {
        KArrayTemplate<KProperty*> properties;
        node.GetNodeAttribute()->FillPropertyList(&properties);
        // The properties belong to the attribute, but the node is the object that is told of their
        // changes. They come after the rows, whose values they leave alone.
        Append(settings, GetPropertySettings(node, properties));
    }
    return settings;
}

// Pivots and limits have to be copied into the properties before the property settings are made.
// These settings note the present value and derive the new one from it, and after each change the
// node takes its pivots and limits back from the properties. Stale properties would then overwrite
// what the node holds.
Settings GetSettings(KOzaNode& node) {
    Settings settings = GetSettings(node, kNodeRows);
    Append(settings, GetAttributeSettings(node));

    // Pivots, limits and their like are not animated.
    node.UpdatePropertiesFromPivotsAndLimits();
    // The properties that can be animated keep their plain names, and the others go under
    // "Joint/", so that a caller can tell them apart by name.
    KArrayTemplate<KProperty*> animated, others;
    for (int i = 0; i < node.GetPropertyHandler()->GetPropertyCount(); ++i) {
        KProperty* property = node.GetPropertyHandler()->GetProperty(i);
        (property->IsAnimatable() ? animated : others).Add(property);
    }
    Append(settings, GetPropertySettings(node, animated));
    Append(settings, GetPropertySettings(node, others), "Joint");
    return settings;
}

// Media.

namespace {

// UVTranslation and "Place" use the same 0.25 and 0.5, and UVScaling the same 2 and 3, so these
// rows do not work against each other even if they reach the same value.
constexpr SettingRow<KOzaTexture> kTextureRows[] = {
    {K_SETTING(FileName, "/wood.png")},
    {K_SETTING(RelativeFileName, "wood.png")},
    {K_SETTING(MediaName, "Wood")},
    {K_SETTING(MappingType, KOzaTexture::ePlanar)},
    {K_SETTING(PlanarMappingNormal, KOzaTexture::ePlanarNormalY)},
    {K_SETTING(UVTranslation, {0.25, 0.5})},
    {K_SETTING(UVScaling, {2, 3})},
    {K_SETTING(AlphaSource, KOzaTexture::eRGBIntensity)},
    {"Place",
     [](KOzaTexture& texture) {
         texture.SetTranslation(0.25, 0.5);
         texture.SetScale(2, 3);
     },
     [](KOzaTexture& texture) {
         return ToTexts(texture.GetTranslationU(), texture.GetTranslationV(), texture.GetScaleU(),
                        texture.GetScaleV());
     }},
    {"Cropping", [](KOzaTexture& texture) { texture.SetCropping(1, 2, 3, 4); },
     [](KOzaTexture& texture) {
         // Four different numbers, so that exchanged sides show.
         return ToTexts(texture.GetCroppingLeft(), texture.GetCroppingTop(), texture.GetCroppingRight(),
                        texture.GetCroppingBottom());
     }},
};

constexpr SettingRow<KOzaMaterial> kMaterialRows[] = {
    {K_SETTING(ShadingModel, "lambert")},
    {K_SETTING(MultiLayer, true)},
};

// The three file names differ from one another in slash or ending, so one stored in place of
// another shows.
constexpr SettingRow<KOzaVideo> kVideoRows[] = {
    {K_SETTING(FileName, "/wood.png")},
    {K_SETTING(RelativeFileName, "wood.png")},
    {K_SETTING(OriginalFormat, false)},
    {K_SETTING(OriginalFilename, "wood.jpg")},
    {"MipMap", [](KOzaVideo& clip) { clip.ImageTextureSetMipMap(true); },
     [](KOzaVideo& clip) { return ToText(clip.ImageTextureGetMipMap()); }},
};

// Textures, materials and clips are all listed this way: the rows first, then the properties,
// which skip what the rows have changed.
template <typename Medium, std::size_t count>
Settings GetMediumSettings(Medium& medium, const SettingRow<Medium> (&rows)[count]) {
    Settings settings = GetSettings(medium, rows);
    Append(settings, GetPropertySettings(medium));
    return settings;
}

} // namespace

Settings GetSettings(KOzaTexture& texture) { return GetMediumSettings(texture, kTextureRows); }
Settings GetSettings(KOzaMaterial& material) { return GetMediumSettings(material, kMaterialRows); }
Settings GetSettings(KOzaVideo& clip) { return GetMediumSettings(clip, kVideoRows); }

// Scenes.

namespace {

// Fog start, end and density, the shadow intensity and the two colours all differ, so that mixed
// up values show.
constexpr SettingRow<KOzaGlobalLightSettings> kLightSettingsRows[] = {
    {K_SETTING(AmbientColor, {0.25, 0.5, 0.75, 1})},
    {K_SETTING(FogEnable, true)},
    {K_SETTING(FogColor, {0.5, 0.25, 0.75, 1})},
    {K_SETTING(FogMode, KOzaGlobalLightSettings::EFogMode(2))},
    {K_SETTING(FogStart, 20)},
    {K_SETTING(FogEnd, 500)},
    {K_SETTING(FogDensity, 0.25)},
    {K_SETTING(ShadowEnable, true)},
    {K_SETTING(ShadowIntensity, 50)},
    {"Planes",
     [](KOzaGlobalLightSettings& light) {
         // Adds to the planes that are there, so each further run of the change would leave one
         // more.
         light.AddShadowPlane({false, {1, 2, 3, 0}, {1, 0, 0, 0}});
     },
     [](KOzaGlobalLightSettings& light) {
         std::string text;
         for (int i = 0; i < light.GetShadowPlaneCount(); ++i) {
             const auto& plane = *light.GetShadowPlane(i);
             text += ToTexts(plane.mEnable, plane.mOrigin, plane.mNormal);
         }
         return text;
     }},
};

constexpr SettingRow<KOzaGlobalTimeSettings> kTimeSettingsRows[] = {
    {K_SETTING(TimeMode, KTime::eModePAL)},
    {K_SETTING(TimeProtocol, KTime::eProtocolHours)},
    {K_SETTING(SnapOnFrameMode, KOzaGlobalTimeSettings::eSnapOnFrame)},
    {"Markers",
     [](KOzaGlobalTimeSettings& time) {
         // The markers have to be there before one of them becomes the current one. In a list that
         // was empty, index 1 is "Loop".
         time.AddTimeMarker({"Start", KTime(0), false});
         time.AddTimeMarker({"Loop", KTime(KTime::kTicksPerSecond), true});
         time.SetCurrentTimeMarker(1);
     },
     [](KOzaGlobalTimeSettings& time) {
         // The current marker is told first, then each marker in order, so both the choice and the
         // list are compared.
         std::string text = ToTexts(time.GetCurrentTimeMarker());
         for (int i = 0; i < time.GetTimeMarkerCount(); ++i) {
             const auto& marker = *time.GetTimeMarker(i);
             text += ToTexts(marker.mName, marker.mTime, marker.mLoop);
         }
         return text;
     }},
};

constexpr SettingRow<KOzaGlobalCameraSettings> kCameraSettingsRows[] = {
    {K_SETTING(DefaultCamera, "Producer Top")},
    {K_SETTING(DefaultViewingMode, KOzaGlobalCameraSettings::EViewingMode(2))},
};

// The local span lasts one second and the reference span two, so that an exchange of both shows.
constexpr SettingRow<KOzaTakeInfo> kTakeRows[] = {
    {K_MEMBER(mDescription, "one step")},
    {K_MEMBER(mLocalTimeSpan, KTimeSpan(KTime(0), KTime(KTime::kTicksPerSecond)))},
    {K_MEMBER(mReferenceTimeSpan, KTimeSpan(KTime(0), KTime(2 * KTime::kTicksPerSecond)))},
};

constexpr SettingRow<KOzaSceneInfo> kSceneInfoRows[] = {
    {K_MEMBER(mTitle, "Title")},       {K_MEMBER(mSubject, "Subject")},   {K_MEMBER(mAuthor, "Author")},
    {K_MEMBER(mKeywords, "Keywords")}, {K_MEMBER(mRevision, "Revision")}, {K_MEMBER(mComment, "Comment")},
};

} // namespace

Settings GetSettings(KOzaGlobalLightSettings& light) { return GetSettings(light, kLightSettingsRows); }
Settings GetSettings(KOzaGlobalTimeSettings& time) { return GetSettings(time, kTimeSettingsRows); }
// Of the producer's cameras just the front one is listed, and by its attribute alone. Its node is
// used without a test, so it has to exist.
Settings GetSettings(KOzaGlobalCameraSettings& cameras) {
    Settings settings = GetSettings(cameras, kCameraSettingsRows);
    Append(settings, GetAttributeSettings(*cameras.GetCameraProducerFrontNode()), "Front");
    return settings;
}

// Gathers the whole scene in one list, each object under its name and the global parts under fixed
// prefixes. A light setting thus begins with "Light/". Objects with equal names would share their
// setting names, so the names in a scene that is compared should differ.
Settings GetSettings(KOzaScene& scene) {
    Settings settings;
    // The walk ends when NextNode gives null. The root itself is left out, and the nodes below it
    // are named without the path that leads to them.
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();)
        if (node != scene.GetRootNode())
            Append(settings, GetSettings(*node), node->GetName());
    for (int i = 0; i < scene.GetConstraintCount(); ++i) {
        KOzaConstraint& constraint = *scene.GetConstraint(i);
        auto* character = dynamic_cast<KOzaCharacter*>(&constraint);
        // A character has rows and body parts of its own, while the other constraints are told by
        // their properties alone.
        Append(settings, character ? GetSettings(*character) : GetPropertySettings(constraint),
               constraint.GetName());
    }
    for (int i = 0; i < scene.GetGenericNodeCount(); ++i)
        Append(settings, GetPropertySettings(*scene.GetGenericNode(i)), scene.GetGenericNode(i)->GetName());
    // The node of the switcher is used without a test, unlike the take and the scene info below,
    // which may be absent.
    Append(settings, GetAttributeSettings(*scene.GetCameraSwitcher()), "Switcher");
    Append(settings, GetSettings(scene.GetGlobalLightSettings()), "Light");
    Append(settings, GetSettings(scene.GetGlobalTimeSettings()), "Time");
    Append(settings, GetSettings(scene.GetGlobalCameraSettings()), "Cameras");
    // Looks for a take called "Walk" and for no other. If the expected scene has it and the found
    // one does not, FindDifferences reports each "Take/" value as missing.
    if (KOzaTakeInfo* take = scene.GetTakeInfo("Walk"))
        Append(settings, GetSettings(*take, kTakeRows), "Take");
    if (scene.GetSceneInfo())
        Append(settings, GetSettings(*scene.GetSceneInfo(), kSceneInfoRows), "Info");
    return settings;
}

} // namespace ozaplugins_200602
