/*
 * Connects the nodes of a small leg and its control in various ways, sets one of them moving with
 * animation curves, and checks which names the exporter warns about. A test builds the scene, adds
 * its connections, keys the mover and compares the list read from the dialogs with the names it
 * expects; some warnings are looked up in the log instead. Scene, log and dialogs outlive a single
 * export, so leftovers have to go before the next one.
 */
#include "host/api/mfnattribute.h"
#include "tests/plugin/deformedscene.h"
#include "tests/plugin/export/exportscene.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

namespace {

/// What moves in the host and stands still in the file.
class OzaTavoExportDrivenTest : public DeformedScene<ExportScene> {
protected:
    /// A control in a group, and a leg.
    static void MakeScene() {
        // The table test builds this scene once for each row, and clearing keeps one row's
        // connections out of the next. With the offsets, hip, knee and foot lie at heights 0, -1
        // and -2, so the bones have a length for IK to work with.
        tavo::GetScene().Clear();
        Make("transform", "group");
        Make("transform", "control", "group");
        Make("joint", "hip");
        Make("joint", "knee", "hip");
        Make("joint", "foot", "knee");
        Run("setAttr knee.translateY -1; setAttr foot.translateY -1");
    }

    /// The names that the export tells, each with a blank behind it.
    std::string ExportAndListNames() {
        // Old warnings go first, because a test exports several times and would otherwise read
        // those of an earlier call.
        std::filesystem::remove(log);
        tavo::Windows::Get().Clear();
        Export();
        std::string names;
        for (const auto& dialog : tavo::Windows::Get().GetDialogs()) {
            EXPECT_EQ(dialog.title, "OZA Export Warning");
            EXPECT_THAT(Read(log), HasSubstr(sgDrivenNodes));
            // The names begin at the first run of eight blanks and end before the word "Bake"; a
            // comma is cut off with what follows it in the word. "knee, hip Bake" gives "knee hip
            // ". Without such a run substr throws and the test fails.
            std::istringstream words(dialog.message.substr(dialog.message.find("        ")));
            for (std::string word; words >> word && word != "Bake";)
                names += word.substr(0, word.find(',')) + " ";
        }
        return names;
    }

    static void MakeHandle() { MFnIkHandle().create(FindPath("hip"), FindPath("foot")); }
};

} // namespace

TEST_F(OzaTavoExportDrivenTest, NodesThatOthersMoveAreNamedOnce) {
    // Makes a row's step for a constraint under the knee. Its target reads parentMatrix, which
    // leaves out the control's own rotation, so moving the group has an effect and turning the
    // control has none. The inner lambda copies the three pointers, as it runs after follow has
    // returned.
    const auto follow = [](const char* type, const char* output, const char* driven) {
        return [=] {
            Make(type, "follow", "knee");
            Run("connectAttr control.parentMatrix[0] follow.target[0].tpm; connectAttr follow." +
                std::string(output) + " " + driven);
        };
    };
    // The ring in the last row leads from the control to the knee and back to the control through
    // another attribute, so a search along the connections has to stop at nodes it has met.
    const struct {
        const char* Name;
        std::function<void()> Drive;
        /// What the export names while the group moves, the control turns, or the control is hidden for a
        /// time.
        const char *Moved, *Turned, *Hidden;
    } rows[] = {
        {"value", [] { Run("connectAttr control.rotateX knee.rotateX"); }, "", "knee ", ""},
        {"other value", [] { Run("connectAttr control.rotateY knee.rotateX"); }, "", "", ""},
        {"vector", [] { Run("connectAttr control.rotate knee.rotate"); }, "", "knee ", ""},
        {"several values",
         [] { Run("connectAttr control.rotate knee.rotate; connectAttr knee.rotateX foot.translateX"); }, "",
         "knee foot ", ""},
        {"visibility", [] { Run("connectAttr control.visibility knee.visibility"); }, "", "", "knee "},
        {"driven keys",
         [] {
             // The curve takes its input from control.rotateX instead of from time, so it moves
             // the knee while the control turns.
             const std::string curve = Key("knee", "scaleX", {1, 2}).name().asChar();
             Run("connectAttr control.rotateX " + curve + ".input");
         },
         "", "knee ", ""},
        {"constraint", follow("pointConstraint", "constraintTranslate", "knee.translate"), "knee ", "", ""},
        {"part of a constraint", follow("orientConstraint", "constraintRotateZ", "knee.rotateZ"), "knee ", "",
         ""},
        {"IK",
         [] {
             MakeHandle();
             Run("parent ikHandle1 control");
         },
         "knee hip ", "knee hip ", ""},
        {"IK that is off",
         [] {
             MakeHandle();
             Run("parent ikHandle1 control; setAttr ikHandle1.ikBlend 0");
         },
         "", "", ""},
        {"pole vector",
         [] {
             MakeHandle();
             Run("connectAttr control.rotate ikHandle1.poleVector");
         },
         "", "knee hip ", ""},
        {"ring",
         [] { Run("connectAttr control.rotateX knee.rotateX; connectAttr knee.rotateX control.rotateZ"); },
         "", "control knee ", ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.Name);
        MakeScene();
        row.Drive();
        EXPECT_EQ(ExportAndListNames(), "");
        const struct {
            const char *Node, *Attribute, *Names;
        } movers[] = {{"group", "translateX", row.Moved},
                      {"control", "rotateX", row.Turned},
                      {"control", "visibility", row.Hidden}};
        for (const auto& mover : movers) {
            const std::string curve = Key(mover.Node, mover.Attribute, {0, 1}).name().asChar();
            EXPECT_EQ(ExportAndListNames(), mover.Names) << mover.Attribute;
            // Takes the motion away before the next mover. Otherwise the constraint row would
            // still name the knee when the control turns, where it expects nothing.
            Run("delete " + curve);
        }
    }
}

TEST_F(OzaTavoExportDrivenTest, WhatTheFileHoldsInAnotherWayIsNotNamed) {
    MakeScene();
    MakeHandle();
    Make("pointConstraint", "follow", "foot");
    // The order matters: pairBlend1 must exist before it is connected, and cameraMakeNode works on
    // the camera that the statement before it has left selected.
    for (const char* statement :
         {"parent ikHandle1 control", "shadingNode -au pairBlend",
          "connectAttr control.parentMatrix[0] follow.target[0].tpm",
          "connectAttr follow.constraintTranslate pairBlend1.inTranslateA",
          "connectAttr pairBlend1.outTranslate foot.translate", "camera", "cameraMakeNode 2 \"\""})
        Run(statement);
    Key("group", "translateX", {0, 1});
    // The aim moves the camera, yet the camera is in none of the lists below.
    Key("camera1_aim", "translateX", {0, 1});
    EXPECT_EQ(ExportAndListNames(), "foot knee hip ");
    Set(Params::kExportConstraints, true);
    EXPECT_EQ(ExportAndListNames(), "");

    // These files have the constraints of characters alone.
    Params::UserParamsRef()->SetStringParam(Params::kExportFileVersion, "OZA53_KV55");
    EXPECT_EQ(ExportAndListNames(), "foot knee hip ");
}

TEST_F(OzaTavoExportDrivenTest, NodesOfOneNameAreToldApart) {
    MakeScene();
    for (const char* parent : {"hip", "foot"}) {
        Make("transform", "Arm", parent);
        Run("connectAttr control.rotate " + std::string(parent) + "|Arm.rotate");
    }
    Key("control", "rotateX", {0, 1});
    EXPECT_EQ(ExportAndListNames(), "foot|Arm hip|Arm ");
}

TEST_F(OzaTavoExportDrivenTest, WeightsLightsAndUserAttributesAreMovedToo) {
    MakeScene();
    MakeSheet("face");
    MakeSheet("smile", 1);
    MakeSheet("frown", 1);
    Blend("faceShape", "blend", {"smileShape", "frownShape"});
    MFnSpotLight().create(MObject(), true);
    MFnNumericAttribute attribute;
    attribute.create("glow", "glow", MFnNumericData::k3Double);
    MFnDependencyNode(Find("foot")).addAttribute(attribute.object());
    // The weight sits on the deformer and the colour on the light's shape, but the list names the
    // mesh face and the transform spotLight1.
    Run("connectAttr control.translateX blend.weight[0]; connectAttr control.scale spotLight1Shape.color;"
        "connectAttr control.translateX foot.glowY");
    Key("control", "translateX", {0, 1});
    Key("control", "scaleX", {0, 1});
    EXPECT_EQ(ExportAndListNames(), "foot spotLight1 face ");
    EXPECT_THAT(Read(log), Not(HasSubstr("blend")));

    // Files have no place for the strength of a blend shape.
    Run("setAttr blend.envelope 0.5");
    ExportAndListNames();
    EXPECT_THAT(Read(log), HasSubstr("OZA Export Warning: blend: "));
    Run("setAttr blend.envelope 1");
    // The curve starts at full strength, so the envelope's first value alone would not show the
    // change. Each export removes the old log, so the match below is not left from the 0.5 above.
    Key("blend", "envelope", {1, 0});
    ExportAndListNames();
    EXPECT_THAT(Read(log), HasSubstr("OZA Export Warning: blend: "));
}
