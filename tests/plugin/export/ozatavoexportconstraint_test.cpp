/*
 * Exports scenes with constraints and inverse kinematics handles and checks which objects they
 * connect, with what weights, offsets, vectors and animation. The fixture makes one driven node
 * and two sources; MakeConstraint wires a host constraint between them, and GetOnly exports the
 * scene and returns the single constraint found in it. GetTake then leads to the animated values.
 * Scene changes show up after another export only, so many tests call GetOnly again after each
 * change.
 */
#include "host/api/mfnanimcurve.h"
#include "host/api/mfnattribute.h"
#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "ozafilesdk/constraints/kozaconstraintparent.h"
#include "ozafilesdk/constraints/kozaconstraintposition.h"
#include "ozafilesdk/constraints/kozaconstraintsinglechainik.h"
#include "tests/plugin/export/exportscene.h"

using namespace ozaplugins_200602;

namespace {

class OzaTavoExportConstraintTest : public ExportScene {
protected:
    // The key reducer is off because the tests count keys, and it could take some of them away.
    OzaTavoExportConstraintTest() {
        Set(Params::kExportConstraints, true);
        Set(Params::kExportApplyCstKeyRed, false);
        Make("transform", "driven");
        Make("transform", "one");
        Make("transform", "two");
    }
    // The scene is shared state that outlives a test, so the axis goes back to y even when a check
    // ends the test early.
    ~OzaTavoExportConstraintTest() override { tavo::GetScene().upAxis = 'y'; }

    /// A constraint below the node that it drives, with a source for each element of its array.
    static void MakeConstraint(const char* type, const char* name, const std::string& from,
                               const std::string& to, const char* input,
                               std::initializer_list<const char*> sources = {"one", "two"}) {
        // With the default sources, a point constraint c with input tpm gets one.parentMatrix[0]
        // in c.target[0].tpm and two.parentMatrix[0] in c.target[1].tpm. Its output is connected
        // last, and it is this connection that says what is driven.
        Make(type, name, "driven");
        int index = 0;
        for (const char* source : sources)
            Run("connectAttr " + std::string(source) + ".parentMatrix[0] " + name + ".target[" +
                std::to_string(index++) + "]." + input);
        Run("connectAttr " + std::string(name) + "." + from + " " + to);
    }

    // Exports anew on each call. A constraint of another class than the one asked for makes the
    // cast throw std::bad_cast, which fails the test.
    template <typename Constraint> Constraint& GetOnly() {
        KOzaScene& scene = Export();
        EXPECT_EQ(scene.GetConstraintCount(), 1);
        return dynamic_cast<Constraint&>(*scene.GetConstraint(0));
    }
    static KOzaTakeNode& GetTake(KOzaConstraint& constraint) {
        KOzaTakeNode* take = constraint.FindTakeNode("Take 001");
        EXPECT_TRUE(take);
        return *take;
    }
};

} // namespace

TEST_F(OzaTavoExportConstraintTest, ConstraintsKnowWhatTheyDriveAndFollow) {
    const struct {
        const char *type, *output, *input;
    } kinds[] = {{"pointConstraint", "constraintTranslate", "translate"},
                 {"orientConstraint", "constraintRotate", "rotate"},
                 {"scaleConstraint", "constraintScale", "scale"},
                 {"parentConstraint", "constraintTranslate", "translate"},
                 {"parentConstraint", "constraintRotate", "rotate"},
                 {"aimConstraint", "constraintRotate", "rotate"}};
    // Each kind runs twice, once with the whole output connected and once with its Z child alone,
    // for example constraintTranslateZ to driven.translateZ. The sources come in through their
    // parent matrices in all cases.
    for (const auto& kind : kinds)
        for (const char* axis : {"", "Z"}) {
            MakeConstraint(kind.type, "c", std::string(kind.output) + axis,
                           std::string("driven.") + kind.input + axis, "tpm");
            // Gives the first source half the weight and leaves the second at its default of 1, so
            // that mixed up sources would show.
            Run("setAttr c.target[0].targetWeight 0.5");
            auto& constraint = GetOnly<KOzaConstraint>();
            const std::string where = std::string(kind.type) + " " + kind.output + axis;
            EXPECT_EQ(constraint.GetConstrainedObject(), FindExported("driven")) << where;
            ASSERT_EQ(constraint.GetConstraintSourceCount(), 2) << where;
            EXPECT_EQ(constraint.GetConstraintSource(1), FindExported("two")) << where;
            EXPECT_EQ(constraint.GetSourceWeight(FindExported("one")), 0.5) << where;
            EXPECT_EQ(constraint.GetSourceWeight(FindExported("two")), 1) << where;

            std::string driven;
            // Collects the axes that are switched on. The types have different properties, so
            // names that a constraint lacks are skipped. Adding 6 to the name drops the word
            // Affect: AffectTranslationX is listed as TranslationX.
            for (const char* name : {"AffectX", "AffectZ", "AffectTranslationX", "AffectTranslationZ",
                                     "AffectRotationX", "AffectRotationZ"})
                if (KProperty* property = constraint.GetPropertyHandler()->FindPropertyByName(name))
                    driven += property->AsInteger() ? name + 6 + std::string(" ") : "";
            // A parent constraint has separate switches for translation and rotation, and only
            // those of the connected output may be on. The other types have plain axis names, for
            // which the part stays empty.
            const std::string part = constraint.GetConstraintType() != eConstraintParent ? ""
                                     : kind.input == std::string("translate")            ? "Translation"
                                                                                         : "Rotation";
            // A whole connection of a point constraint must give "X Z ", that of a parent
            // constraint's rotation "RotationX RotationZ ", and a single axis just the one ending
            // in Z.
            EXPECT_EQ(driven, (*axis ? "" : part + "X ") + part + "Z ") << where;
            // The next round uses the same name again, and GetOnly expects a single constraint in
            // the scene.
            Run("delete c");
        }
}

TEST_F(OzaTavoExportConstraintTest, WeightsAreAnimatedByThemselvesOrThroughAnAttribute) {
    MakeConstraint("pointConstraint", "c", "constraintTranslate", "driven.translate", "tpm");
    MFnDependencyNode node(Find("c"));
    MFnNumericAttribute number;
    node.addAttribute(number.create("oneW0", "w0", MFnNumericData::kDouble, 1));
    // The weight of the first source comes from an attribute on the constraint, whose keys must be
    // found by following this connection. The second source has its keys on the weight itself.
    Run("connectAttr c.oneW0 c.target[0].targetWeight");
    Key("c", "oneW0", {0, 1});
    Key(MPlug(*tavo::GetScene().FindPlug("c.target[1].targetWeight")), {1, 0.5, 0});

    auto& constraint = GetOnly<KOzaConstraintPosition>();
    KOzaTakeNode& take = GetTake(constraint);
    EXPECT_EQ(take.GetConstraintObjectWeight(FindExported("one"))->KeyGetCount(), 2);
    EXPECT_EQ(take.GetConstraintObjectWeight(FindExported("two"))->KeyGetCount(), 3);
    // Curves of weights keep the numbers of the host, here 0.5, without turning them into
    // percentages.
    EXPECT_EQ(take.GetConstraintObjectWeight(FindExported("two"))->KeyGetValue(1), 0.5f);
    // A source with an animated weight gets a fixed weight of 100 beside its curve. One without
    // animation gets the host's number, as the 0.5 in the test above shows.
    EXPECT_EQ(constraint.GetSourceWeight(FindExported("one")), 100);
}

TEST_F(OzaTavoExportConstraintTest, OffsetsKeepValueAndAnimation) {
    MakeConstraint("pointConstraint", "c", "constraintTranslate", "driven.translate", "tpm");
    // The polarity is a factor on the offset, so -1 turns (1, 2, 3) into (-1, -2, -3).
    Run("setAttr c.offset 1 2 3; setAttr c.constraintOffsetPolarity -1");
    EXPECT_TRUE(GetOnly<KOzaConstraintPosition>().GetOffset() == KOzaVector4(-1, -2, -3, 1));

    // What the polarity does over time is sampled to its end, also when it has one key only.
    const MFnAnimCurve polarity = Key("c", "constraintOffsetPolarity", {-1});
    KFCurve* curve = GetTake(GetOnly<KOzaConstraintPosition>()).GetPositionConstraintOffsetZ();
    ASSERT_EQ(curve->KeyGetCount(), 1);
    EXPECT_EQ(curve->KeyGetValue(0), -3);
    // The polarity now goes from -1 to 1 within a second while the offset goes from 2 to 4. Two
    // factors that both move have no common keys to copy, so the product is sampled: 31 values
    // from 2 * -1 = -2 to 4 * 1 = 4.
    MFnAnimCurve(polarity.object()).addKey(MTime(1, MTime::kSeconds), 1);
    Key("c", "offsetY", {2, 4});
    curve = GetTake(GetOnly<KOzaConstraintPosition>()).GetPositionConstraintOffsetY();
    ASSERT_EQ(curve->KeyGetCount(), 31);
    EXPECT_FLOAT_EQ(curve->KeyGetValue(0), -2);
    EXPECT_FLOAT_EQ(curve->KeyGetValue(30), 4);
    Run("delete c");

    MakeConstraint("orientConstraint", "c", "constraintRotate", "driven.rotate", "tpm");
    // Offsets of rotations are radians in the host and degrees in the file, so half of pi becomes
    // 90.
    Run("setAttr c.offset 1.5707963267948966 0 0");
    EXPECT_TRUE(GetOnly<KOzaConstraintRotation>().GetOffset() == KOzaVector4(90, 0, 0, 1));
    Run("delete c");

    MakeConstraint("parentConstraint", "c", "constraintRotate", "driven.rotate", "tpm");
    // A parent constraint has an offset for each target instead of one for all. The first target
    // gets a translation and the second a rotation, so that swapped targets or channels would
    // show.
    Run("setAttr c.target[0].targetOffsetTranslate 1 2 3;"
        "setAttr c.target[1].targetOffsetRotate 0 3.141592653589793 0");
    Key(MPlug(*tavo::GetScene().FindPlug("c.target[1].targetOffsetTranslateY")), {5, 6});
    auto& parent = GetOnly<KOzaConstraintParent>();
    KOzaNode *one = FindExported("one"), *two = FindExported("two");
    EXPECT_TRUE(parent.GetTranslationOffset(one) == KOzaVector4(1, 2, 3, 1));
    EXPECT_TRUE(parent.GetRotationOffset(one) == KOzaVector4(0, 0, 0, 1));
    EXPECT_TRUE(parent.GetRotationOffset(two) == KOzaVector4(0, 180, 0, 1));
    EXPECT_EQ(GetTake(parent).GetParentConstraintTranslationOffsetY(two)->KeyGetCount(), 2);
    // The keys on the second target must not appear at the first.
    EXPECT_EQ(GetTake(parent).GetParentConstraintTranslationOffsetY(one)->KeyGetCount(), 0);
}

TEST_F(OzaTavoExportConstraintTest, TheUpVectorOfTheWorldStandsInThatOfTheFile) {
    MakeConstraint("aimConstraint", "c", "constraintRotate", "driven.rotate", "tpm");
    Make("transform", "upper");
    // Type 3 takes the vector in the space of the world, which is what ties it to the up axis of
    // the scene. The constraint's own up vector belongs to the driven node and must stay the same
    // under either axis.
    Run("setAttr c.worldUpType 3; setAttr c.worldUpVector 1 2 3; setAttr c.upVector 0 0 1;"
        "aimConstraint -edit -worldUpObject upper c");
    EXPECT_TRUE(GetOnly<KOzaConstraintAim>().GetWorldUpVector() == KOzaVector4(1, 2, 3, 1));
    tavo::GetScene().upAxis = 'z';
    auto& aim = GetOnly<KOzaConstraintAim>();
    EXPECT_EQ(aim.GetWorldUpType(), eAimVector);
    EXPECT_EQ(aim.GetWorldUpObject(), FindExported("upper"));
    // With Z up in the host, (x, y, z) becomes (x, z, -y) in the file, so (1, 2, 3) turns into (1,
    // 3, -2). With Y up, as checked first, nothing is turned.
    EXPECT_TRUE(aim.GetWorldUpVector() == KOzaVector4(1, 3, -2, 1));
    EXPECT_TRUE(aim.GetUpVector() == KOzaVector4(0, 0, 1, 1));

    // Keys have to move to another channel together with the values. The host's Y feeds the file's
    // Z with its sign changed, so the key of 6 arrives as -6, while the file's Y takes the
    // unanimated 3 from the host's Z.
    Key("c", "worldUpVectorY", {5, 6});
    KOzaTakeNode& take = GetTake(GetOnly<KOzaConstraintAim>());
    EXPECT_EQ(take.GetAimConstraintWorldUpVectorY()->GetValue(), 3);
    ASSERT_EQ(take.GetAimConstraintWorldUpVectorZ()->KeyGetCount(), 2);
    EXPECT_EQ(take.GetAimConstraintWorldUpVectorZ()->KeyGetValue(1), -6);

    // In another space than the world's it stays.
    Run("setAttr c.worldUpType 2");
    // Type 2 doesn't use the space of the world, so Z keeps its own 3 and takes nothing from the
    // animated Y.
    EXPECT_EQ(GetTake(GetOnly<KOzaConstraintAim>()).GetAimConstraintWorldUpVectorZ()->GetValue(), 3);
}

TEST_F(OzaTavoExportConstraintTest, APairBlendLeadsToTheNodeThatRestsSomewhere) {
    Make("pointConstraint", "c", "driven");
    const std::string mix = Run("shadingNode -at pairBlend").at(0);
    // The constraint reaches the driven node through the blend node and there through X alone. The
    // walk along the output has to pass the blend node to find out what is driven. The source is
    // connected by its translation this time, not by its matrix.
    Run("connectAttr one.translate c.target[0].tt; connectAttr c.constraintTranslate " + mix +
        ".inTranslateB; connectAttr " + mix +
        ".outTranslateX driven.translateX;"
        "setAttr c.enableRestPosition true; setAttr c.restTranslate 7 8 9");
    KOzaObject* driven = GetOnly<KOzaConstraintPosition>().GetConstrainedObject();
    EXPECT_EQ(driven, FindExported("driven"));
    KOzaTakeNode& rest = *FindExported("driven")->GetDefaultTakeNode();
    // The rest position replaces the driven node's own value on the connected axis alone: X
    // becomes 7, while Y stays 0 although the rest position has 8 there.
    EXPECT_EQ(rest.GetTranslationX()->GetValue(), 7);
    EXPECT_EQ(rest.GetTranslationY()->GetValue(), 0);
}

TEST_F(OzaTavoExportConstraintTest, ChainsKnowTheirJointsAndWhereTheyBend) {
    Make("joint", "thigh");
    Make("joint", "shin", "thigh");
    Make("joint", "foot", "shin");
    MFnIkHandle handle;
    handle.create(FindPath("thigh"), FindPath("foot"));
    handle.setName("leg");
    handle.setSolver(MIkSystem::findSolver("ikSCsolver"));
    // The twist is in radians and the blend a fraction, so the file must show 90 degrees and a
    // weight of 25 percent. The pole vector is copied as it is.
    Run("setAttr leg.twist 1.5707963267948966; setAttr leg.ikBlend 0.25; setAttr leg.poleVector 1 0 2");
    Key("shin", "scaleX", {1, 2});
    {
        auto& ik = GetOnly<KOzaConstraintSingleChainIK>();
        EXPECT_EQ(ik.GetFirstJointObject(), FindExported("thigh"));
        EXPECT_EQ(ik.GetEndJointObject(), FindExported("foot"));
        EXPECT_EQ(ik.GetEffectorObject(), FindExported("leg"));
        EXPECT_EQ(ik.GetSolverType(), eIKSingleChainSolver);
        EXPECT_EQ(ik.GetPoleVectorType(), eIKPoleVector);
        EXPECT_TRUE(ik.GetPoleVector() == KOzaVector4(1, 0, 2, 1));
        EXPECT_DOUBLE_EQ(ik.GetTwist(), 90);
        EXPECT_EQ(ik.GetWeight(), 25);
        EXPECT_EQ(ik.GetEvalTS(), eIKEvaluateAuto);
    }
    Make("poleVectorConstraint", "pole", "leg");
    // The targets have the indices 0 and 3, with nothing between them. The file counts those that
    // exist, so the source called two is number 1 of 2. A single connected axis is enough for the
    // pole object to count.
    Run("connectAttr one.translate pole.target[0].tt; connectAttr two.translate pole.target[3].tt;"
        "connectAttr pole.constraintTranslateX leg.poleVectorX");
    Key("leg", "ikBlend", {0, 1});
    // The pole vector constraint becomes part of the chain's own constraint, so the scene must
    // still have a single one.
    auto& ik = GetOnly<KOzaConstraintSingleChainIK>();
    EXPECT_EQ(ik.GetPoleVectorType(), eIKPoleObject);
    ASSERT_EQ(ik.GetConstraintPoleVectorCount(), 2);
    EXPECT_EQ(ik.GetPoleVectorObject(1), FindExported("two"));
    EXPECT_EQ(GetTake(ik).GetSCIKConstraintWeight()->KeyGetValue(1), 100);
}

// Sets up constraints of every kind that is left out ahead of others that must be exported, so
// that an export which stops at the first one it skips would lose the rest.
TEST_F(OzaTavoExportConstraintTest, WhatIsLeftOutEndsNoWalk) {
    // What is first in its walk: pole vectors, what is not selected and handles that have lost their chain.
    Make("joint", "hip");
    Make("joint", "toe", "hip");
    // This handle has no joints, so neither it nor the pole vector constraint on it can give a
    // constraint in the file.
    Make("ikHandle", "broken");
    Make("poleVectorConstraint", "pole", "driven");
    Run("connectAttr one.translate pole.target[0].tt;"
        "connectAttr pole.constraintTranslateX broken.poleVectorX");
    // It drives nothing, as its output is never connected.
    Make("pointConstraint", "unused", "driven");
    MakeConstraint("pointConstraint", "point", "constraintTranslate", "driven.translate", "tpm", {"one"});
    MakeConstraint("orientConstraint", "other", "constraintRotate", "driven.rotate", "tpm", {"one"});
    MakeConstraint("orientConstraint", "selected", "constraintRotate", "two.rotate", "tpm", {"one"});
    // MakeConstraint puts each constraint below the driven node. This one moves to the node that
    // it drives, so that selecting that node takes it along.
    Run("parent selected two");
    MFnIkHandle handle;
    handle.create(FindPath("hip"), FindPath("toe"));
    handle.setName("leg");

    // Joins the names in the order of the file, each followed by a blank, so one comparison covers
    // number, order and choice.
    const auto list = [](KOzaScene& scene) {
        std::string names;
        for (int i = 0; i < scene.GetConstraintCount(); ++i)
            names += scene.GetConstraint(i)->GetNameOnly().ToChars() + std::string(" ");
        return names;
    };
    EXPECT_EQ(list(Export()), "point other selected leg ");
    Set(Params::kExportSelectionOnly, true);
    Run("select -r two");
    // The constraints point and other come earlier in the walk and are skipped, and selected
    // behind them must still be reached.
    EXPECT_EQ(list(Export()), "selected ");
    Set(Params::kExportConstraints, false);
    EXPECT_EQ(Export().GetConstraintCount(), 0);
}

TEST_F(OzaTavoExportConstraintTest, AFailedCallOfTheHostChangesNothingThere) {
    // The scene needs something for each of the calls below to work on: a constraint, an aimed
    // camera and a curve with quaternion interpolation.
    MakeConstraint("parentConstraint", "c", "constraintRotate", "driven.rotate", "tpm");
    Run("camera; objectMoveCommand; cameraMakeNode 3 \"\"");
    Key("one", "rotateX", {0, 1});
    Run("rotationInterpolation -c quaternion one.rotateX");
    for (const char* call : {"MPlug::getValue", "MPlug::connectedTo", "MDagPath::getAPathTo",
                             "MFnDependencyNode::findPlug", "MFnAnimCurve::numKeys"})
        FailEach(call, [this] { Export(); });
}
