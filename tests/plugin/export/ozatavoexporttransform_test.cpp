/*
 * Checks that exported nodes stand, move and turn as they do in the host, and that limits,
 * animation and user properties survive the way into a file. The broadest test compares world
 * matrices of random hierarchies at several times, for both up axes and two scales. The others set
 * up one case each and look at the exported nodes, their limits or the keys in "Take 001". The
 * scene and the export options are shared state, so a test sets what it needs before it exports.
 */
#include "host/api/mfnanimcurve.h"
#include "host/api/mfnattribute.h"
#include "plugin/ozatavoutility.h"
#include "tests/plugin/export/exportscene.h"
#include "tests/plugin/randomnodes.h"

#include <cmath>

using namespace ozaplugins_200602;

namespace {

class OzaTavoExportTransformTest : public RandomNodes<ExportScene> {
protected:
    // A fixture is built anew for each test, so this option is off before every export here.
    OzaTavoExportTransformTest() { Set(Params::kExportApplyCstKeyRed, false); }
    // A destructor also runs after an ASSERT has left a test early, so a 'z' never reaches the
    // next test.
    ~OzaTavoExportTransformTest() override { tavo::GetScene().upAxis = 'y'; }
};

/// The place of a host node in the world of a file.
MMatrix GetFilePlace(const MDagPath& path, char upAxis, double scale) {
    // Points are rows that are multiplied from the left, so the node's own matrix applies first,
    // then the turn and then the scale. With 'z' up and a scale of 2, the host's point (0, 0, 1)
    // turns into (0, 1, 0) and ends at (0, 2, 0), which is up in the file.
    constexpr double kTurn[4][4] = {{1, 0, 0, 0}, {0, 0, -1, 0}, {0, 1, 0, 0}, {0, 0, 0, 1}};
    const MMatrix turn = upAxis == 'z' ? MMatrix(kTurn) : MMatrix();
    return path.inclusiveMatrix() * turn * MMatrix::scaling({scale, scale, scale});
}

} // namespace

TEST_F(OzaTavoExportTransformTest, EveryNodeStandsAndMovesAsInTheHost) {
    const struct {
        char upAxis;
        double scale;
    } worlds[] = {{'y', 1}, {'z', 1}, {'y', 2}, {'z', 2}};
    for (const auto& [upAxis, scale] : worlds) {
        // Each world starts from an empty scene, since the same node names are used again.
        tavo::GetScene().Clear();
        tavo::GetScene().upAxis = upAxis;
        Params::UserParamsRef()->SetMasterScale(scale, false);
        std::vector<std::string> names = {"base"};
        Make("transform", "base");
        for (int i = 0; i < 60; ++i) {
            // Makes ten chains of six nodes below base. In each chain the first two are transforms
            // and the other four are joints, so node8 is a joint below node7. The parent has to be
            // read before the new name is added, or a node would become its own parent.
            const std::string parent = i % 6 == 0 ? "base" : names.back();
            names.push_back("node" + std::to_string(i));
            MakeRandomNode(i % 6 > 1 ? "joint" : "transform", names.back().c_str(), parent.c_str());
        }
        Export();

        KOzaScene& scene = Load();
        scene.SetCurrentTake("Take 001");
        for (const double seconds : {-1.0, 0.0, 0.4, 1.3, 2.0}) {
            // The host's matrices depend on its current time, so it has to move along with the
            // time asked of the file.
            tavo::GetScene().currentTime = seconds;
            KTime time;
            time.SetSecondDouble(seconds);
            for (const std::string& name : names) {
                KOzaNode* node = scene.GetRootNode()->FindChild(name.c_str());
                ASSERT_TRUE(node) << name;
                const MMatrix wanted = GetFilePlace(FindPath(name.c_str()), upAxis, scale);
                const KOzaXMatrix& place = node->GetGlobalFromCurrentTake(time);
                for (int element = 0; element < 16; ++element) {
                    // Elements count along the rows: element 7 is row 1, column 3.
                    const double expected = wanted[unsigned(element / 4)][element % 4];
                    // The tolerance grows with the value, as places far from the origin lose
                    // digits: 2e-4 for an expected 0, but 0.02 for 99.
                    ASSERT_NEAR(place.Get(element / 4, element % 4), expected,
                                2e-4 * (1 + std::abs(expected)))
                        << name << " " << element << " at " << seconds << " " << upAxis << scale;
                }
            }
        }
    }
}

TEST_F(OzaTavoExportTransformTest, InstancesStandWhereTheirOwnParentsDo) {
    Make("transform", "shelf");
    Make("transform", "copy");
    Make("transform", "cup", "shelf");
    Run("setAttr shelf.translateX 1; setAttr copy.translateX 5; setAttr cup.translateY 2");
    tavo::GetScene().AddInstance(*tavo::GetScene().Find("cup"), *tavo::GetScene().Find("copy"));
    Export();
    for (const char* parent : {"shelf", "copy"}) {
        // Found through its parent, as the two copies of the cup can't share one name in the file.
        KOzaNode* cup = FindExported(parent)->GetChild(0);
        ASSERT_TRUE(cup) << parent;
        // The cup adds 2 in Y to whichever parent it stands below, so the places are (1, 2, 0) and
        // (5, 2, 0).
        EXPECT_TRUE(cup->GetGlobalFromDefaultTake().GetT() == KOzaVector4(parent[0] == 's' ? 1 : 5, 2, 0, 0));
    }
}

TEST_F(OzaTavoExportTransformTest, LimitsHoldWhatTheHostHolds) {
    Make("joint", "elbow");
    // setAttr takes angles in radians here and transformLimits takes degrees. So 0.5 is expected
    // as 28.65, while -45 and 30 arrive unchanged. The upper X limit of 9 is switched off by "-etx
    // 1 0" and is expected as 0.
    Run("setAttr elbow.rotateY 0.5; setAttr elbow.stiffnessY 0.25; setAttr elbow.preferredAngleX 0.5;"
        "transformLimits -tx -1 9 -etx 1 0 -rz -45 30 -erz 1 1 elbow");
    MFnIkJoint(Find("elbow")).setDegreesOfFreedom(true, false, true);
    Export();

    const KOzaNode& elbow = *FindExported("elbow");
    const KOzaNodeLimits limits = elbow.GetLimits();
    // Writes the lower and then the upper limit of X, Y and Z, and marks only active ones with ">"
    // or "<". Thus "on > -1 0 0 0 0 0" has a single active limit, the lower one of X.
    const auto describe = [](const KOzaLimits& block) {
        std::ostringstream text;
        bool min[3], max[3];
        block.GetLimitMinActive(min[0], min[1], min[2]);
        block.GetLimitMaxActive(max[0], max[1], max[2]);
        text << (block.GetLimitActive() ? "on" : "off");
        for (int axis = 0; axis < 3; ++axis) {
            text << (min[axis] ? " > " : " ") << std::round(block.GetLimitMin()[axis] * 100) / 100;
            text << (max[axis] ? " < " : " ") << std::round(block.GetLimitMax()[axis] * 100) / 100;
        }
        return text.str();
    };
    EXPECT_EQ(describe(limits.mTranslationLimits), "on > -1 0 0 0 0 0");
    // The joint can't turn about Y.
    EXPECT_EQ(describe(limits.mRotationLimits), "on 0 0 > 28.65 < 28.65 > -45 < 30");
    EXPECT_EQ(describe(limits.mScalingLimits), "off 0 0 0 0 0 0");
    EXPECT_DOUBLE_EQ(elbow.GetRotationStiffness()[1], 0.25);
    EXPECT_NEAR(elbow.GetPreferedAngle()[0], 28.64789, 1e-5);
}

TEST_F(OzaTavoExportTransformTest, OnlyWhatIsAnimatedGetsATake) {
    Make("transform", "still");
    Make("transform", "blinking");
    MFnAnimCurve curve;
    // Step tangents suit a switch: the node is hidden for a second and then shown.
    curve.create(FindPlug("blinking", "visibility"));
    curve.addKey(MTime(0, MTime::kSeconds), 0, MFnAnimCurve::kTangentFlat, MFnAnimCurve::kTangentStep);
    curve.addKey(MTime(1, MTime::kSeconds), 1, MFnAnimCurve::kTangentFlat, MFnAnimCurve::kTangentStep);
    // A shape that is hidden itself never shows up, nor does a light that files have no kind for.
    MakeSheet("ghost");
    Make("transform", "lamp");
    Make("areaLight", "lampShape", "lamp");
    Run("setAttr ghostShape.visibility false");
    // The keys are on the transforms. Without them, the missing takes would prove nothing about
    // hidden shapes.
    for (const char* name : {"ghost", "lamp"})
        Key(name, "visibility", {0, 1});
    // A character node may stand between a curve and what it animates.
    Make("transform", "actor");
    tavo::GetScene().CreateNode("character", "cast");
    const MPlug member = FindPlug("cast", "linearValues")[0];
    Connect(member, FindPlug("actor", "translateX"));
    // The curve drives the character's plug, and only the connection above leads on to the actor.
    // Both keys must still arrive in the actor's translation.
    Key(member, {0, 9});
    // Rotations that go the shortest way are no curves of single angles.
    Make("transform", "turning");
    for (const char* axis : {"rotateX", "rotateY", "rotateZ"}) {
        curve.create(FindPlug("turning", axis));
        curve.addKey(MTime(0, MTime::kSeconds), 0);
        curve.addKey(MTime(1, MTime::kSeconds), 1);
    }
    Run("rotationInterpolation -c quaternion turning.rotateX turning.rotateY turning.rotateZ");
    Export();

    EXPECT_FALSE(FindExported("still")->FindTakeNode("Take 001"));
    // Both parts have to be false: no take, and a node that is hidden for good.
    for (const char* name : {"ghost", "lamp"})
        EXPECT_FALSE(FindExported(name)->FindTakeNode("Take 001") || FindExported(name)->GetVisibility());
    KOzaTakeNode* acted = FindExported("actor")->FindTakeNode("Take 001");
    ASSERT_TRUE(acted);
    EXPECT_EQ(acted->GetTranslationX()->KeyGetCount(), 2);
    KOzaNode& blinking = *FindExported("blinking");
    KOzaTakeNode* take = blinking.FindTakeNode("Take 001");
    ASSERT_TRUE(take);
    EXPECT_EQ(take->GetVisibility()->KeyGetCount(), 2);
    EXPECT_EQ(take->GetTranslationX()->KeyGetCount(), 0);
    // The flag of the node stays on although the curve starts at 0, so that the curve can show it
    // later.
    EXPECT_TRUE(blinking.GetVisibility());
    // Sampled instead of copied: one second at 30 samples, plus one for the end, makes 31 keys
    // where the host's curve has 2.
    EXPECT_EQ(FindExported("turning")->FindTakeNode("Take 001")->GetEulerRotationZ()->KeyGetCount(), 31);
}

TEST_F(OzaTavoExportTransformTest, OneComponentOfAUserPropertyMayBeAllThatMoves) {
    MFnDependencyNode(Make("transform", "box"))
        .addAttribute(MFnNumericAttribute().create("wind", "wind", MFnNumericData::k3Double));
    // X and Z stay still, so looking at the first component alone would miss that this property is
    // animated.
    Key("box", "windY", {0, 4});
    Export();
    KOzaNode& box = *FindExported("box");
    KOzaTakeNode* take = box.FindTakeNode("Take 001");
    ASSERT_TRUE(take);
    EXPECT_EQ(take->GetPropertyAnimation(box.FindPropertyByName("wind"), 1)->KeyGetCount(), 2);
}

TEST_F(OzaTavoExportTransformTest, UserPropertiesKeepValueLimitsTextsAndAnimation) {
    const MObject box = Make("transform", "box");
    MFnDependencyNode node(box);
    MFnNumericAttribute number;
    MFnEnumAttribute choice;
    MFnTypedAttribute text;
    // The file uses the short name, so this one is found as "pw".
    node.addAttribute(number.create("power", "pw", MFnNumericData::kDouble, 0.5));
    // These calls act on the attribute that number made last, so they have to come before its next
    // create.
    number.setMin(-2);
    number.setMax(100);
    number.setSoftMax(10);
    // No field has the value 0. The file numbers its entries from 0, so 'dummy' fills the gap and
    // "fast" keeps its value 2.
    node.addAttribute(choice.create("mode", "mode", 1));
    choice.addField("slow", 1);
    choice.addField("fast", 2);
    node.addAttribute(text.create("note", "note", MFnData::kString));
    node.addAttribute(number.createColor("tint", "tint"));
    node.addAttribute(number.create("X", "X", MFnNumericData::k3Double));
    node.addAttribute(number.create("miLabel", "miLabel", MFnNumericData::kLong));
    // The node has that name for something else.
    node.addAttribute(number.create("Visibility", "Visibility", MFnNumericData::kBoolean));
    QmSetTarnselID(box, 1);
    Run("setAttr box.power 3; setAttr box.mode 2; setAttr box.note -type \"string\" \"a \\\"quote\\\"\";"
        "setAttr box.tint 1 0.5 0");
    MFnAnimCurve curve;
    // XY is the Y component of the user's own X, which must not be taken for a translation. The
    // curves also take over from the values set above, so power shows 0 and not 3.
    for (const char* plug : {"power", "XY", "tintG"}) {
        curve.create(FindPlug("box", plug));
        curve.addKey(MTime(0, MTime::kSeconds), 0);
        curve.addKey(MTime(1, MTime::kSeconds), 4);
    }
    Export();

    // Reads the written file back, so what is checked has gone through it and isn't left over in
    // memory.
    KOzaNode& exported = *Load().GetRootNode()->FindChild("box");
    KOzaTakeNode& take = *exported.FindTakeNode("Take 001");
    std::ostringstream found;
    for (int i = 0; i < exported.GetPropertyCount(); ++i) {
        KOzaUserProperty& property = *exported.GetProperty(i);
        if (!property.GetFlag(KOzaUserProperty::eUser))
            continue;
        found << property.GetLabel(true).ToChars() << " "
              << KOzaUserProperty::GetPropertyTypeName(property.GetPropertyType());
        KString entry;
        for (int value = 0; value < property.ListValueGetCount(); ++value)
            found << " '" << property.GetListValueString(value, entry).ToChars() << "'";
        int choiceValue = 0;
        property.GetDefaultValue(choiceValue);
        if (property.GetPropertyType() == KOzaUserProperty::eEnum)
            found << " = " << choiceValue;
        // A property with fewer components has no curve for the rest and prints nothing there. For
        // "mode", the first 2 is the default value and the second comes from its curve.
        for (unsigned component = 0; component < 3; ++component)
            if (KFCurve* values = take.GetPropertyAnimation(&property, component))
                found << " " << values->GetValue() << (values->KeyGetCount() > 0 ? " keyed" : "");
        found << "\n";
    }
    EXPECT_EQ(found.str(), "pw Real 0 keyed\n"
                           "mode Enum 'dummy' 'slow' 'fast' = 2 2\n"
                           "note Enum 'a \"quote\"' = 0 0\n"
                           "tint Color 1 0 keyed 0\n"
                           "X Vector 0 0 keyed 0\n"
                           "Visibility_case1000000000 Bool 0\n");
    // The user's own "Visibility" is 0 and was renamed, so it must not hide the node.
    EXPECT_TRUE(exported.GetVisibility());
    EXPECT_EQ(take.GetTranslationX()->KeyGetCount() + take.GetTranslationY()->KeyGetCount(), 0);
    const KOzaUserProperty& power = *exported.FindPropertyByName("pw");
    EXPECT_EQ(power.GetMinLimit(), -2);
    // The soft limit of 10 goes before the hard one of 100. There is no soft minimum, so the hard
    // -2 is used.
    EXPECT_EQ(power.GetMaxLimit(), 10);
}
