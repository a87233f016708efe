/*
 * Checks the node attributes, such as cameras, lights, markers, skeletons and nulls: their
 * properties, their animation channels, and how values pass between an attribute, the takes of its
 * node and its copies. DescribeProperties and DescribeChannels turn an attribute or a take into
 * one line of text, so that names, order and values are compared at once. An attribute brings its
 * channels into the takes when it is set on a node, which is why many tests create an animated
 * node first. Breaker listens to objects and destroys them in the middle of an operation.
 */
#include "attributefixture.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozareference.h"

#include <functional>
#include <sstream>

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;

/// Name, type and first number of each property, as files store them.
std::string DescribeProperties(KOzaNodeAttribute& attribute) {
    KArrayTemplate<KProperty*> properties;
    attribute.FillPropertyList(&properties);
    std::ostringstream text;
    for (KProperty* property : properties) {
        // Only the first number is printed, so a color or vector shows one component:
        // BackgroundColor gives 0.63.
        double values[4] = {};
        property->AsDoubleBuffer(values);
        text << (text.tellp() > 0 ? ", " : "") << property->GetPropertyName() << ' ';
        // An animated property is described by the name of its data type, the others by their
        // property type name. This gives "Roll animated Roll 0" beside "LightType enum 0".
        if (property->IsAnimatable() && property->IsAnimated())
            text << "animated " << property->GetPropertyDataType()->GetName();
        else
            text << property->GetPropertyTypeName();
        // A property that is neither numeric nor a vector is read as an integer instead of from
        // the buffer. Both branches end up as a double, printed with the stream's usual six
        // digits, so a ratio of 4 to 3 stands as 1.33333 in the expected text.
        text << ' ' << (property->IsNumeric() || property->IsVector() ? values[0] : property->AsInteger());
    }
    return text.str();
}

TEST_F(AttributeTest, NewAttributesHaveThePropertiesThatFilesStore) {
    // The attributes have no node here, so these are the values of the properties alone. On a node
    // the curves have a say: FieldOfViewX is 1 here but 40 in ChannelsComeToEveryTakeAndLeaveIt,
    // and the first number of BackgroundColor is 0.63 here but 0 there.
    EXPECT_EQ(DescribeProperties(*mManager->CreateKOzaCamera()),
              "Roll animated Roll 0, OpticalCenterX animated Real 0, OpticalCenterY animated Real "
              "0, BackgroundColor animated Color 0.63, TurnTable animated Real 0, "
              "DisplayTurnTableIcon bool 1, Motion Blur Intensity animated Real 1, UseMotionBlur "
              "bool 0, UseRealTimeMotionBlur bool 1, ResolutionMode enum 0, ApertureMode enum 2, "
              "GateFit enum 0, FieldOfView animated FieldOfView 40, FieldOfViewX animated "
              "FieldOfView 1, FieldOfViewY animated FieldOfView 1, FocalLength animated Real 0, "
              "CameraFormat enum 0, AspectW double 320, AspectH double 200, PixelAspectRatio "
              "double 1, UseFrameColor bool 0, FrameColor ColorRGB 0.3, ShowName bool 1, ShowGrid "
              "bool 1, ShowOpticalCenter bool 0, ShowAzimut bool 1, ShowTimeCode bool 0, NearPlane "
              "double 10, FarPlane double 4000, FilmWidth double 0.816, FilmHeight double 0.612, "
              "FilmAspectRatio double 1.33333, FilmSqueezeRatio double 1, FilmFormatIndex enum 4, "
              "ViewFrustum bool 1, ViewFrustumNearFarPlane bool 0, ViewFrustumBackPlaneMode enum "
              "2, BackPlaneDistance double 100, BackPlaneDistanceMode enum 0, ViewCameraToLookAt "
              "bool 1, LockMode bool 0, LockInterestNavigation bool 0, FitImage bool 0, Crop bool "
              "0, Center bool 1, KeepRatio bool 1, BackgroundMode enum 0, BackgroundAlphaTreshold "
              "double 0.5, ForegroundTransparent bool 1, DisplaySafeArea bool 0, "
              "SafeAreaDisplayStyle enum 1, SafeAreaAspectRatio double 1.33333, Use2DMagnifierZoom "
              "bool 0, 2D Magnifier Zoom animated Real 100, 2D Magnifier X animated Real 50, 2D "
              "Magnifier Y animated Real 50, CameraProjectionType enum 0, UseRealTimeDOFAndAA bool "
              "0, UseDepthOfField bool 0, FocusSource enum 0, FocusAngle double 3.5, FocusDistance "
              "double 200, UseAntialiasing bool 0, AntialiasingIntensity double 0.77777, "
              "UseAccumulationBuffer bool 0, FrameSamplingCount int 7");
    EXPECT_EQ(DescribeProperties(*mManager->CreateKOzaLight()),
              "LightType enum 0, CastLightOnObject bool 1, DrawVolumetricLight bool 1, "
              "DrawGroundProjection bool 1, DrawFrontFacingVolumetricLight bool 0, GoboProperty object 0, "
              "Color animated Color 1, Intensity animated Intensity 100, "
              "Cone angle animated Cone angle 45, Fog animated Fog 50");
    EXPECT_EQ(DescribeProperties(*mManager->CreateKOzaMarker()),
              "Look enum 0, Size double 100, Color ColorRGB 1, ShowLabel bool 0, IKPivot Vector3D 0");
    EXPECT_EQ(DescribeProperties(*mManager->CreateKOzaSkeleton()),
              "Size double 100, LimbLength double 1, Color ColorRGB 0.8");
    EXPECT_EQ(DescribeProperties(*mManager->CreateKOzaNull()), "Size double 100");
    EXPECT_EQ(DescribeProperties(*mManager->CreateKOzaOpticalReference()), "");
    // The switcher has no property, although it brings a "Camera Index" channel to the takes of a
    // node.
    EXPECT_EQ(DescribeProperties(*mManager->CreateKOzaCameraSwitcher()), "");
}

/// The channels of a take, but for the node's own, with the values of their curves.
std::string DescribeChannels(KOzaTakeNode& takeNode) {
    std::ostringstream text;
    const KFCurveNode* root = takeNode.GetKFCurveNode();
    for (int i = 0; i < root->GetCount(); ++i) {
        const KFCurveNode* channel = root->Get(i);
        // These two belong to the node whatever its attribute is. Without skipping them, a node
        // with no attribute could not give "".
        if (!strcmp(channel->GetName(), "Transform") || !strcmp(channel->GetName(), "Visibility"))
            continue;
        double values[4] = {};
        // GetValue returns the place behind the last number it wrote, so the distance from the
        // start of the buffer is the number of curves: 3 for the Color of a light, 1 for its
        // Intensity.
        const int count = static_cast<int>(channel->GetValue(values) - values);
        text << (text.tellp() > 0 ? ", " : "") << channel->GetName();
        for (int value = 0; value < count; ++value)
            text << ' ' << values[value];
    }
    return text.str();
}

TEST_F(AttributeTest, ChannelsComeToEveryTakeAndLeaveIt) {
    KOzaMarker* optical = mManager->CreateKOzaMarker();
    optical->SetType(KOzaMarker::eOptical);
    KOzaMarker* effector = mManager->CreateKOzaMarker();
    effector->SetType(KOzaMarker::eEffectorIK);
    const struct {
        KOzaNodeAttribute* Attribute;
        const char* Channels;
    } rows[] = {
        {mManager->CreateKOzaCamera(),
         "FieldOfView 25.115, FieldOfViewX 40, FieldOfViewY 40, FocalLength 34.8933, OpticalCenterX 0, "
         "OpticalCenterY 0, Roll 0, TurnTable 0, BackgroundColor 0 0 0"},
        {mManager->CreateKOzaLight(), "Color 1 1 1, Intensity 100, Cone angle 45, Fog 50"},
        {mManager->CreateKOzaCameraSwitcher(), "Camera Index 1"},
        {optical, "Occlusion 0"},
        {effector, "IK Reach Translation 0, IK Reach Rotation 0"},
        {mManager->CreateKOzaNull(), ""},
    };
    // One node takes all attributes in turn. Each row therefore also shows that the channels of
    // the attribute before it have left every take.
    KOzaNode* node = CreateAnimatedNode();
    for (const auto& row : rows) {
        node->SetNodeAttribute(row.Attribute);
        for (int take = 0; take < 3; ++take)
            EXPECT_EQ(DescribeChannels(*node->GetTakeNode(take)), row.Channels) << take;

        // The properties have followed the default take, and stay with what they had.
        KArrayTemplate<KProperty*> properties;
        row.Attribute->FillPropertyList(&properties);
        for (KProperty* property : properties) {
            const KFCurveNode* channel = node->FindPropertyChannel(*property, *node->GetDefaultTakeNode());
            // Properties without a channel, or without numbers to read, have nothing to compare
            // and are passed over.
            double inProperty[4] = {}, inCurves[4] = {};
            if (!channel || !property->AsDoubleBuffer(inProperty))
                continue;
            // Only as many numbers are compared as the channel has curves. A color has three, so a
            // fourth number in the property does not count.
            const auto count = channel->GetValue(inCurves) - inCurves;
            EXPECT_TRUE(std::equal(inCurves, inCurves + count, inProperty)) << property->GetPropertyName();
        }
    }
    node->SetNodeAttribute(nullptr);
    for (int take = 0; take < 3; ++take)
        EXPECT_EQ(DescribeChannels(*node->GetTakeNode(take)), "");
}

TEST_F(AttributeTest, CopiedNodesHaveTheirOwnAttributeWithItsValues) {
    KOzaLight* light = mManager->CreateKOzaLight();
    KOzaNode* node = CreateAnimatedNode(light);
    light->SetLightType(KOzaLight::eSpot);
    light->SetDefaultIntensity(0.1);
    KOzaNode* copy = CreateNode("Copy");
    *copy = *node;

    KOzaLight* copiedLight = copy->GetLight();
    ASSERT_NE(copiedLight, nullptr);
    ASSERT_NE(copiedLight, light);
    EXPECT_EQ(copiedLight->GetLightType(), KOzaLight::eSpot);
    // The intensity has been through a curve, which keeps floats, so 0.1 comes back as 0.1f and
    // not as the double 0.1.
    EXPECT_EQ(copiedLight->GetDefaultIntensity(), 0.1f);

    // Each is bound to its own takes.
    light->SetDefaultIntensity(7);
    // One value goes in through the light and the other through a curve of the copy's take. If
    // both lights were bound to the same take, the later 3 would show up in the first light in
    // place of its 7.
    copy->GetDefaultTakeNode()->GetLightIntensity()->SetValue(3);
    EXPECT_EQ(copiedLight->GetPropertyHandler()->FindPropertyByName("Intensity")->AsDouble(), 3);
    EXPECT_EQ(light->GetPropertyHandler()->FindPropertyByName("Intensity")->AsDouble(), 7);
}

TEST_F(AttributeTest, ValuesReachTheCurrentTakeAndTheDefaultTake) {
    KOzaLight* light = mManager->CreateKOzaLight();
    KOzaCamera* camera = mManager->CreateKOzaCamera();
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    mesh->AddShape(mManager->CreateKOzaShape(), "Smile");
    KOzaMaterial* material = mManager->CreateKOzaMaterial("Skin");
    KOzaTexture* texture = mManager->CreateKOzaTexture("Freckles");
    KOzaNode* node = CreateNode("Node");
    // Each row names the object that has the takes, an attribute to put on the node first (or
    // null), a setter, and the curve in a take that the setter should reach. A quarter is exact as
    // a float and as a double, so the values can be compared without a tolerance.
    const struct {
        KOzaTakeNodeContainer* Object;
        KOzaNodeAttribute* Attribute;
        std::function<void()> SetToQuarter;
        std::function<KFCurve*(KOzaTakeNode&)> GetCurve;
    } rows[] = {
        {node, light,
         [&] {
             // Only the component whose curve is read gets the quarter. The others are 1, so a
             // mix-up of components would be noticed.
             light->SetDefaultColor({1, 1, 0.25, 1});
         },
         [](KOzaTakeNode& take) { return take.GetColorB(); }},
        {node, camera, [&] { camera->SetRoll(0.25); },
         [](KOzaTakeNode& take) { return take.GetCameraRoll(); }},
        {node, mesh, [&] { mesh->SetDefaultShape(0, 0.25); },
         [&](KOzaTakeNode& take) { return mesh->GetShapeChannel(&take, 0); }},
        {node, nullptr, [&] { node->SetDefaultVisibility(0.25); },
         [](KOzaTakeNode& take) { return take.GetVisibility(); }},
        {material, nullptr,
         [&] {
             material->SetDiffuse({0.25, 1, 1, 1});
         },
         [](KOzaTakeNode& take) { return take.GetMaterialDiffuseColorR(); }},
        {texture, nullptr,
         [&] {
             texture->SetDefaultT({1, 0.25, 1, 0});
         },
         [](KOzaTakeNode& take) { return take.GetTextureTranslationY(); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        if (row.Attribute)
            node->SetNodeAttribute(row.Attribute);
        // The node stands in four rows, so it is asked for both names again when it already has
        // them, and the checks below must still hold.
        for (const char* take : {"Walk", "Run"})
            row.Object->CreateTakeNode(take);
        row.Object->SetCurrentTakeNode("Run");
        row.SetToQuarter();
        // With Run as the current take, the value goes to the default take and to Run. Walk must
        // keep what it had, which is not a quarter in any of the rows.
        EXPECT_EQ(row.GetCurve(*row.Object->GetDefaultTakeNode())->GetValue(), 0.25);
        EXPECT_NE(row.GetCurve(*row.Object->FindTakeNode("Walk"))->GetValue(), 0.25);
        EXPECT_EQ(row.GetCurve(*row.Object->FindTakeNode("Run"))->GetValue(), 0.25);
    }

    // Hidden means hidden, whichever take is shown.
    node->SetVisibility(false);
    EXPECT_EQ(node->FindTakeNode("Run")->GetVisibility()->GetValue(), 0);
}

TEST_F(AttributeTest, MissingCurvesDoNoHarm) {
    KOzaLight* light = mManager->CreateKOzaLight();
    KOzaNode* node = CreateAnimatedNode(light);
    KFCurveNode* root = node->GetDefaultTakeNode()->GetKFCurveNode();
    // The default take loses the whole fog channel and, from the color, only the middle curve,
    // which is green. The setters and getters below thus meet a missing channel as well as a gap
    // inside one.
    root->Delete(root->Find("Fog"));
    KFCurveNode* color = root->Get(root->Find("Color"));
    color->Delete(1);

    light->SetDefaultFog(0.1);
    // Without a curve the value is kept by the property alone, so 0.1 comes back as an exact
    // double.
    EXPECT_EQ(light->GetDefaultFog(), 0.1);
    light->SetDefaultColor({0.1, 0.2, 0.3, 1});
    // Green has no curve any more and comes back as 0.2 exactly, while blue passes through its
    // curve and is rounded to 0.3f. Alpha is not filled in, so the 0.5 given here has to remain,
    // not the 1 that was set.
    KOzaColor read(0, 0, 0, 0.5);
    EXPECT_EQ(light->GetDefaultColor(read).mGreen, 0.2);
    EXPECT_EQ(read.mBlue, 0.3f);
    EXPECT_EQ(read.mAlpha, 0.5);

    // A curve that was taken out outlives the light, whose property it was bound to.
    KFCurveNode* intensity = root->Get(root->Find("Intensity"));
    // FCurveSet with null takes the curve out of its channel and returns it. From here on the test
    // owns it and has to end it with Destroy.
    KFCurve* curve = intensity->FCurveSet(nullptr);
    mManager->DestroyKOzaNodeAttribute(light);
    // If the curve were still bound to the property, this would reach into the destroyed light.
    curve->SetValue(5);
    curve->Destroy();
}

TEST_F(AttributeTest, AttributesAndNodesGoInAnyOrder) {
    for (const bool nodeFirst : {true, false}) {
        KOzaCamera* camera = mManager->CreateKOzaCamera();
        KOzaNode* node = CreateAnimatedNode(camera);
        if (nodeFirst) {
            // With false the node goes without its camera, which lives on with no node and still
            // takes the roll below.
            EXPECT_TRUE(mManager->DestroyKOzaNode(node, false));
        }
        EXPECT_EQ(camera->GetNode(), nodeFirst ? nullptr : node);
        camera->SetDefaultRoll(3);
        EXPECT_EQ(camera->GetDefaultRoll(), 3);
        EXPECT_TRUE(mManager->DestroyKOzaNodeAttribute(camera));
        if (!nodeFirst) {
            EXPECT_EQ(node->GetNodeAttribute(), nullptr);
            // The node outlives its camera, and the camera's channels have to be gone from a later
            // take too, not just from the default one.
            EXPECT_EQ(DescribeChannels(*node->GetTakeNode(2)), "");
        }
    }
}

/// Does something when it hears of a new value or a connection for the nth time.
class Breaker : public KPlug {
public:
    // The event is counted from 1: with 1, the act runs at the first thing heard.
    Breaker(int event, std::function<void()> act) : mEventsLeft(event), mAct(std::move(act)) {}
    // Values and connections share one count, as do all objects listened to. The handlers are
    // members of Breaker, which the casts turn into the types that the registration takes; they
    // fit because the object passed with them is a Breaker.
    void Listen(KObject& object) {
        object.RegisterExternalPlugNotify(this, static_cast<PlugDataHandler>(&Breaker::HearValue), nullptr,
                                          static_cast<PlugConnectionHandler>(&Breaker::HearConnection));
    }
    // Remains true after the act, since later events take the count below zero.
    bool HasActed() const { return mEventsLeft <= 0; }

private:
    bool HearValue(ozaplugins_200602_KBaselib::KPlugCallstack*, ozaplugins_200602_KBaselib::kPlugAction,
                   KPlug*, const void*, const void*, int) {
        return Hear();
    }
    bool HearConnection(ozaplugins_200602_KBaselib::KPlugCallstack*, ozaplugins_200602_KBaselib::kPlugAction,
                        KPlug*, int, KPlug*, ozaplugins_200602_KBaselib::kConnectionType, KPlug*) {
        return Hear();
    }
    bool Hear() {
        // The count goes down before the act runs. With 2 it becomes 1, then 0, where the act
        // runs, and then -1, so events that the act itself sets off cannot start it again.
        if (--mEventsLeft == 0)
            mAct();
        return true;
    }

    int mEventsLeft;
    std::function<void()> mAct;
};

TEST_F(AttributeTest, WhoeverHearsOfAChangeMayDestroyTheObjects) {
    // One event of each step after the other ends the camera, or both nodes with their cameras.
    const std::function<void(KOzaNode&, KOzaCamera&, KOzaNode&)> steps[] = {
        [](KOzaNode& node, KOzaCamera& camera, KOzaNode&) { node.SetNodeAttribute(&camera); },
        [](KOzaNode&, KOzaCamera& camera, KOzaNode&) { camera.Reset(); },
        [](KOzaNode&, KOzaCamera& camera, KOzaNode& other) { camera = *other.GetCamera(); },
        [](KOzaNode& node, KOzaCamera&, KOzaNode& other) { node = other; },
        [](KOzaNode& node, KOzaCamera&, KOzaNode& other) { other.AddChild(&node); },
        [this](KOzaNode& node, KOzaCamera&, KOzaNode&) { mManager->DestroyKOzaNode(node.GetParent(), true); },
    };
    for (std::size_t step = 0; step < std::size(steps); ++step) {
        for (const bool endNodes : {false, true}) {
            bool hasActed = true;
            // The events tried are 1, 2, 4, 7, 11, 17 and so on, which reaches early and late
            // moments without a run for each one. The loop ends with the first run in which the
            // step was over before the count was reached.
            for (int event = 1; hasActed; event += 1 + event / 2) {
                // Everything is created anew for each run, because the run before may have
                // destroyed any of it.
                KOzaCamera* camera = mManager->CreateKOzaCamera();
                // The first step sets the camera on the node itself, so there the node must start
                // without one.
                KOzaNode* node = CreateAnimatedNode(step > 0 ? camera : nullptr);
                KOzaNode* other = CreateAnimatedNode(mManager->CreateKOzaCamera());
                CreateNode("Parent")->AddChild(node);
                // The roll and the textures give the steps that copy a changed value and a
                // connection to carry over.
                other->GetCamera()->SetRoll(3);
                for (KOzaCamera* shown : {camera, other->GetCamera()})
                    shown->SetBackgroundTexture(mManager->CreateKOzaTexture("Sky"));
                // These references turn false once their object is gone. The step or an earlier
                // destruction may have ended an object before its turn comes, so each one is
                // tested just before it is destroyed; a plain pointer would not tell.
                const KOzaReference<KOzaNode> nodes[] = {node, other};
                const KOzaReference<KOzaCamera> liveCamera = camera;
                Breaker breaker(event, [&] {
                    if (!endNodes && liveCamera)
                        mManager->DestroyKOzaNodeAttribute(liveCamera);
                    for (const auto& live : nodes) {
                        if (endNodes && live)
                            mManager->DestroyKOzaNode(live, true);
                    }
                });
                breaker.Listen(*camera->GetPropertyHandler());
                breaker.Listen(*node->GetPropertyHandler());
                steps[step](*node, *camera, *other);
                hasActed = breaker.HasActed();
                // The first event has to come in every step, or the step would prove nothing.
                // Later runs may end without the act, as that is what stops the loop.
                EXPECT_TRUE(hasActed || event > 1) << "step " << step;
            }
        }
    }
}

std::vector<std::string> GetTexts(const KStringList& list) {
    // Copies the texts, so that the lists are compared by content and not by address.
    std::vector<std::string> texts;
    for (int i = 0; i < list.GetCount(); ++i)
        texts.push_back(list.GetStringAt(i));
    return texts;
}

TEST_F(AttributeTest, TypeNamesAndFlagsAreThoseOfFiles) {
    KOzaSkeleton* skeleton = mManager->CreateKOzaSkeleton();
    // Asks the property anew at each call, since the flag follows the type that the skeleton has
    // at that moment.
    const auto isColorStored = [&] {
        return !skeleton->GetPropertyHandler()->Color.GetPropertyFlag(
            ozaplugins_200602_KBaselib::kPropertyFlagNotStored);
    };
    // An effector goes by the name and flags of a root. The type is an int so that 9, a value
    // without a name, can stand in the table too; it gives an empty name and no flags.
    const struct {
        int Type;
        const char* Name;
        std::vector<std::string> Flags;
        bool HasColor;
    } skeletons[] = {
        {KOzaSkeleton::eRoot, "Root", {"Null", "Skeleton", "Root"}, false},
        {KOzaSkeleton::eLimb, "Limb", {"Skeleton"}, true},
        {KOzaSkeleton::eLimbNode, "LimbNode", {"Skeleton"}, true},
        {KOzaSkeleton::eEffector, "Root", {"Null", "Skeleton", "Root"}, false},
        {9, "", {}, false},
    };
    for (const auto& row : skeletons) {
        skeleton->SetSkeletonType(static_cast<KOzaSkeleton::ESkeletonType>(row.Type));
        EXPECT_STREQ(skeleton->GetTypeName(), row.Name);
        EXPECT_EQ(GetTexts(skeleton->GetTypeFlags()), row.Flags);
        EXPECT_EQ(isColorStored(), row.HasColor);
    }

    KOzaMarker* marker = mManager->CreateKOzaMarker();
    // The index is the number of the type. The last entry is for 4, which falls back to "Marker",
    // and the marker still has that type when its flags are read after the loop.
    const char* const markers[] = {"Marker", "OpticalMarker", "IKEffector", "FKEffector", "Marker"};
    for (int type = 0; type < 5; ++type) {
        marker->SetType(static_cast<KOzaMarker::EType>(type));
        EXPECT_STREQ(marker->GetTypeName(), markers[type]);
    }
    EXPECT_THAT(GetTexts(marker->GetTypeFlags()), ElementsAre("Marker"));
    EXPECT_STREQ(mManager->CreateKOzaOpticalReference()->GetTypeName(), "Optical");
    EXPECT_STREQ(mManager->CreateKOzaCameraSwitcher()->GetTypeName(), "");
}

// Skeletons, nulls and markers.

TEST_F(AttributeTest, SkeletonsTakeOnlyTheValuesOfTheirType) {
    KOzaSkeleton* limb = mManager->CreateKOzaSkeleton();
    // A new skeleton is not yet of a type that takes these values. The setters answer false, the
    // length stays at its default of 1, and it does not count as set.
    EXPECT_FALSE(limb->SetLimbLength(5));
    EXPECT_FALSE(limb->SetLimbNodeColor({1, 0, 0, 1}));
    EXPECT_EQ(limb->GetLimbLength(), 1);
    EXPECT_FALSE(limb->GetLimbLengthIsSet());

    limb->SetSkeletonType(KOzaSkeleton::eLimb);
    EXPECT_TRUE(limb->SetLimbLength(5));
    EXPECT_TRUE(limb->SetLimbNodeColor({1, 0, 0, 0.5}));
    // The alpha of 0.5 is not kept; it reads as 1.
    EXPECT_EQ(limb->GetLimbNodeColor(), KOzaColor(1, 0, 0, 1));

    KOzaSkeleton* copy = mManager->CreateKOzaSkeleton();
    copy->SetSkeletonType(KOzaSkeleton::eLimbNode);
    // Set only on the target, to show that an assignment also carries over what is not set:
    // afterwards the size no longer counts as set.
    copy->SetLimbNodeSize(7);
    *copy = *limb;
    EXPECT_EQ(copy->GetSkeletonType(), KOzaSkeleton::eLimb);
    EXPECT_EQ(copy->GetLimbLength(), 5);
    EXPECT_EQ(copy->GetLimbNodeColor(), KOzaColor(1, 0, 0, 1));
    EXPECT_TRUE(copy->GetLimbLengthIsSet());
    EXPECT_FALSE(copy->GetLimbNodeSizeIsSet());
    *copy = *mManager->CreateKOzaSkeleton();
    // The source had nothing set, so its defaults must replace the length of 5 and the red from
    // the assignment before.
    EXPECT_EQ(copy->GetLimbLength(), 1);
    EXPECT_EQ(copy->GetLimbNodeColor(), KOzaColor(0.8, 0.8, 0.8, 1));
    EXPECT_FALSE(copy->GetSkeletonTypeIsSet());
}

TEST_F(AttributeTest, NullsKnowWhetherTheirSizeWasSet) {
    KOzaNull* null = mManager->CreateKOzaNull();
    EXPECT_FALSE(null->GetSizeIsSet());
    // This is the default size, yet it counts as set: the flag tells that a size was given, not
    // that it differs.
    null->SetSize(100);
    EXPECT_TRUE(null->GetSizeIsSet());
    null->SetSize(3);
    KOzaNull* copy = mManager->CreateKOzaNull();
    *copy = *null;
    // Reset brings back both the default of 100 and the unset state. The copy was made before and
    // keeps its 3.
    null->Reset();
    EXPECT_EQ(null->GetSize(), 100);
    EXPECT_FALSE(null->GetSizeIsSet());
    EXPECT_EQ(copy->GetSize(), 3);
    EXPECT_TRUE(copy->GetSizeIsSet());
}

TEST_F(AttributeTest, MarkersHaveTheChannelsOfTheirType) {
    KOzaMarker* marker = mManager->CreateKOzaMarker();
    KOzaNode* node = CreateAnimatedNode(marker);
    // A marker of the initial type has no occlusion channel, so the value goes nowhere and 0 is
    // read.
    marker->SetDefaultOcclusion(1);
    EXPECT_EQ(marker->GetDefaultOcclusion(), 0);

    marker->SetType(KOzaMarker::eOptical);
    marker->SetDefaultOcclusion(0.5);
    // Setting the type it already has must not build the channel anew, or the 0.5 would be lost.
    marker->SetType(KOzaMarker::eOptical);
    EXPECT_EQ(marker->GetDefaultOcclusion(), 0.5);
    EXPECT_EQ(node->GetDefaultTakeNode()->GetOcclusion()->GetValue(), 0.5f);
    EXPECT_EQ(DescribeChannels(*node->GetTakeNode(2)), "Occlusion 0");

    marker->SetType(KOzaMarker::eEffectorIK);
    marker->SetDefaultIKReachRotation(2);
    EXPECT_EQ(DescribeChannels(*node->GetTakeNode(0)), "IK Reach Translation 0, IK Reach Rotation 2");
    // The change of type took the occlusion channel away together with its 0.5, so 0 is read
    // again.
    EXPECT_EQ(marker->GetDefaultOcclusion(), 0);
    marker->SetType(KOzaMarker::eEffectorFK);
    EXPECT_EQ(DescribeChannels(*node->GetTakeNode(0)), "");

    // The fourth numbers, 0.2 here and 7 in the pivot, are not kept; both read as 1 in the copy.
    marker->SetColor({0.1, 0.2, 0.3, 0.2});
    marker->SetIKPivot({1, 2, 3, 7});
    KOzaMarker* copy = mManager->CreateKOzaMarker();
    *copy = *marker;
    EXPECT_EQ(copy->GetColor(), KOzaColor(0.1, 0.2, 0.3, 1));
    EXPECT_EQ(copy->GetIKPivot(), KOzaVector4(1, 2, 3, 1));
}

// The switcher.

TEST_F(AttributeTest, SwitchersKnowTheirCameras) {
    KOzaCameraSwitcher* switcher = mManager->CreateKOzaCameraSwitcher();
    // Without a node there is no curve to hold the index, so the 3 is dropped and 0 is read. On a
    // node the channel starts at 1.
    switcher->SetDefaultCameraIndex(3);
    EXPECT_EQ(switcher->GetDefaultCameraIndex(), 0);
    KOzaNode* node = CreateAnimatedNode(switcher);
    EXPECT_EQ(switcher->GetDefaultCameraIndex(), 1);
    switcher->SetDefaultCameraIndex(3);
    EXPECT_EQ(switcher->GetDefaultCameraIndex(), 3);
    // A curve can hold any number, but -0.5 has to give 0 and not be rounded down to -1.
    node->GetDefaultTakeNode()->GetCameraIndex()->SetValue(-0.5);
    EXPECT_EQ(switcher->GetDefaultCameraIndex(), 0);

    // The name given twice is kept twice, and null adds nothing, which makes three names.
    for (const char* name : {"A", "B", "B", static_cast<const char*>(nullptr)})
        switcher->AddCameraName(name);
    KOzaCameraSwitcher* copy = mManager->CreateKOzaCameraSwitcher();
    copy->AddCameraName("C");
    *copy = *switcher;
    *copy = *copy;
    // An assignment adds the names of the source behind those already there, which gives C, A, B,
    // B. Assigning the copy to itself must not double them to eight.
    ASSERT_EQ(copy->GetCameraNameCount(), 4u);
    EXPECT_STREQ(copy->GetCameraName(0), "C");
    EXPECT_STREQ(copy->GetCameraName(3), "B");
    EXPECT_EQ(copy->GetCameraName(4), nullptr);
    // As a signed number this index would be -1, so a test against the upper end alone would let
    // it through.
    EXPECT_EQ(copy->GetCameraName(~0u), nullptr);
}

} // namespace
} // namespace ozaplugins_200602
