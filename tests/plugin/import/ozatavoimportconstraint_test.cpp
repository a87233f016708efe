/*
 * Checks that constraints and IK handles arrive in the host with the right connections, offsets
 * and weights. The first and last tests build joints and constraints in the file's scene and
 * import them; the middle one builds them in the host and sends them round until the scene no
 * longer changes. Results are compared mostly as text: Describe lists what a node holds and what
 * feeds it, ListNodes gives paths and types, and the log names what was left out.
 */
#include "host/api/mfnanimcurve.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/constraints/kozaconstraintaim.h"
#include "ozafilesdk/constraints/kozaconstraintparent.h"
#include "ozafilesdk/constraints/kozaconstraintsinglechainik.h"
#include "tests/plugin/import/roundtripscene.h"

#include <gmock/gmock.h>

using namespace ozaplugins_200602;
using testing::HasSubstr;

namespace {

class OzaTavoImportConstraintTest : public RoundTripScene {
protected:
    // A round trip needs constraints on the way out as well as on the way in, so both are switched
    // on before a test body runs.
    OzaTavoImportConstraintTest() {
        Set(Params::kExportConstraints, true);
        Set(Params::kImportConstraints, true);
    }

    // The skeleton attribute is what makes the node a joint; the first test relies on it where it
    // expects jointOrient as an input.
    KOzaNode* AddJoint(const char* name, KOzaNode* parent = nullptr) {
        KOzaNode* joint = Add(name, parent);
        KOzaSkeleton* skeleton = writer.CreateKOzaSkeleton();
        skeleton->SetSkeletonType(KOzaSkeleton::eLimbNode);
        joint->SetNodeAttribute(skeleton);
        return joint;
    }
    // The type decides which class the writer makes, so a caller may cast the result to the class
    // of that type.
    KOzaConstraint& AddConstraint(const char* name, EOzaConstraintType type) {
        KOzaConstraint& constraint = *writer.CreateKOzaConstraint(name, type);
        scene->AddConstraint(&constraint);
        return constraint;
    }

    /// Those lines of a node that tell what feeds it.
    static std::string ListInputs(const char* node) {
        std::istringstream text(Describe(node));
        std::string inputs;
        for (std::string line; std::getline(text, line);)
            if (line.find("<-") != line.npos)
                inputs += line + "\n";
        return inputs;
    }
};

} // namespace

// Puts five constraints on one joint, each on channels of its own, so that they can be connected
// at once. Then each constraint is compared line by line, and the joint must show seven channels,
// fed by the kinds that had them switched on.
TEST_F(OzaTavoImportConstraintTest, EachKindIsConnectedAndKeepsOffsetsAndWeights) {
    const struct {
        EOzaConstraintType Type;
        const char* Name;
        // Channels left on. No channel may stand in two rows: translateY, for one, belongs to the
        // parent constraint, so the point constraint has X and Z.
        std::initializer_list<const char*> Switches;
        // The full text of Describe, so an extra line, a missing one or another order fails too.
        const char* Lines;
    } kinds[] = {
        {eConstraintPosition,
         "driven_pointConstraint1",
         {"AffectX", "AffectZ"},
         R"(constraintParentInverseMatrix <- driven.parentInverseMatrix[0]
target[0] = 0
target[0].targetTranslate <- one.translate
target[0].targetRotatePivot <- one.rotatePivot
target[0].targetRotateTranslate <- one.rotatePivotTranslate
target[0].targetParentMatrix <- one.parentMatrix[0]
target[0].targetWeight = 25
constraintRotatePivot <- driven.rotatePivot
constraintRotateTranslate <- driven.rotatePivotTranslate
offsetX = 90
)"},
        {eConstraintRotation,
         "driven_orientConstraint1",
         {"AffectY"},
         R"(constraintParentInverseMatrix <- driven.parentInverseMatrix[0]
target[0] = 0
target[0].targetRotate <- one.rotate
target[0].targetRotateOrder <- one.rotateOrder
target[0].targetJointOrient <- one.jointOrient
target[0].targetParentMatrix <- one.parentMatrix[0]
target[0].targetWeight = 25
constraintRotateOrder <- driven.rotateOrder
constraintJointOrient <- driven.jointOrient
offsetX = 1.5707963267948966
)"},
        {eConstraintScale,
         "driven_scaleConstraint1",
         {"AffectX"},
         R"(constraintParentInverseMatrix <- driven.parentInverseMatrix[0]
target[0] = 0
target[0].targetScale <- one.scale
target[0].targetParentMatrix <- one.parentMatrix[0]
target[0].targetWeight = 25
offsetX = 90
offsetY = 0
offsetZ = 0
)"},
        {eConstraintParent,
         "driven_parentConstraint1",
         {"AffectTranslationY", "AffectRotationZ"},
         R"(constraintParentInverseMatrix <- driven.parentInverseMatrix[0]
target[0] = 0
target[0].targetParentMatrix <- one.parentMatrix[0]
target[0].targetWeight = 25
target[0].targetOffsetTranslateX = 1
target[0].targetOffsetTranslateY = 2
target[0].targetOffsetTranslateZ = 3
target[0].targetTranslate <- one.translate
target[0].targetRotatePivot <- one.rotatePivot
target[0].targetRotateTranslate <- one.rotatePivotTranslate
target[0].targetOffsetRotateX = 1.5707963267948966
target[0].targetRotate <- one.rotate
target[0].targetRotateOrder <- one.rotateOrder
target[0].targetJointOrient <- one.jointOrient
target[0].targetScale <- one.scale
constraintRotatePivot <- driven.rotatePivot
constraintRotateTranslate <- driven.rotatePivotTranslate
constraintRotateOrder <- driven.rotateOrder
constraintJointOrient <- driven.jointOrient
interpType = 2
)"},
        {eConstraintAim,
         "driven_aimConstraint1",
         {"AffectX"},
         R"(constraintParentInverseMatrix <- driven.parentInverseMatrix[0]
target[0] = 0
target[0].targetTranslate <- one.translate
target[0].targetRotatePivot <- one.rotatePivot
target[0].targetRotateTranslate <- one.rotatePivotTranslate
target[0].targetParentMatrix <- one.parentMatrix[0]
target[0].targetWeight = 25
constraintTranslate <- driven.translate
constraintRotatePivot <- driven.rotatePivot
constraintRotateTranslate <- driven.rotatePivotTranslate
constraintRotateOrder <- driven.rotateOrder
constraintJointOrient <- driven.jointOrient
worldUpType = 1
aimVectorX = 0
aimVectorZ = 1
worldUpMatrix <- two.worldMatrix[0]
offsetX = 1.5707963267948966
)"},
    };
    KOzaNode *driven = AddJoint("driven"), *one = AddJoint("one"), *two = AddJoint("two");
    for (const auto& kind : kinds) {
        KOzaConstraint& constraint = AddConstraint(kind.Name, kind.Type);
        constraint.SetConstrainedObject(driven);
        constraint.AddConstraintSource(one, 25);
        // Kinds differ in their properties, so a name that this one lacks is passed over.
        const auto setSwitch = [&](const char* name, bool isOn) {
            if (KProperty* property = constraint.GetPropertyHandler()->FindPropertyByName(name))
                property->SetInteger(isOn);
        };
        // Nine names, from AffectX to AffectRotationZ, are turned off first, so that what is on
        // comes from the table and not from defaults.
        for (const char* part : {"", "Translation", "Rotation"})
            for (const char* axis : {"X", "Y", "Z"})
                setSwitch(KString("Affect") + part + axis, false);
        for (const char* name : kind.Switches)
            setSwitch(name, true);
        // The same 90 goes to each kind: where it is an angle, as for rotation and aim, the host
        // gets 1.5708, and for position and scale it stays 90.
        constraint.SetOffset({90, 0, 0, 1});
        // A parent constraint holds its offsets for each source, so they turn up under target[0]
        // and not as offsetX.
        if (kind.Type == eConstraintParent) {
            static_cast<KOzaConstraintParent&>(constraint).SetTranslationOffset(one, {1, 2, 3, 1});
            static_cast<KOzaConstraintParent&>(constraint).SetRotationOffset(one, {90, 0, 0, 1});
        }
        // The up object is another joint than the source, so worldUpMatrix must come from two
        // while the target inputs come from one.
        if (kind.Type == eConstraintAim) {
            static_cast<KOzaConstraintAim&>(constraint).SetWorldUpType(eAimObjectUp);
            static_cast<KOzaConstraintAim&>(constraint).SetWorldUpObject(two);
            static_cast<KOzaConstraintAim&>(constraint).SetAimVector({0, 0, 1, 1});
        }
    }
    ASSERT_FALSE(Import(Params::kCreate).error());
    for (const auto& kind : kinds)
        EXPECT_EQ(Describe(kind.Name), kind.Lines);
    EXPECT_EQ(ListInputs("driven"), R"(translateX <- driven_pointConstraint1.constraintTranslateX
translateY <- driven_parentConstraint1.constraintTranslateY
translateZ <- driven_pointConstraint1.constraintTranslateZ
rotateX <- driven_aimConstraint1.constraintRotateX
rotateY <- driven_orientConstraint1.constraintRotateY
rotateZ <- driven_parentConstraint1.constraintRotateZ
scaleX <- driven_scaleConstraint1.constraintScaleX
)");
}

TEST_F(OzaTavoImportConstraintTest, WhatHostsHaveComesBackAsItWas) {
    for (const char* name : {"source", "other", "knee"})
        MFnDagNode().create("locator", Make("transform", name));
    MFnDagNode().create("locator", Make("transform", "driven"));
    Make("joint", "thigh");
    Make("joint", "shin", "thigh");
    Make("joint", "foot", "shin");
    MFnIkHandle handle;
    handle.create(FindPath("thigh"), FindPath("foot"));
    handle.setName("leg");
    handle.setSolver(MIkSystem::findSolver("ikRPsolver"));
    Make("poleVectorConstraint", "leg_poleVectorConstraint1", "leg");
    Make("parentConstraint", "driven_parentConstraint1", "driven");
    // One axis of the pole vector and the bare targets are connected here; the remaining inputs
    // are left to the import. Both translate values are 4 5 6, so the constraint agrees with where
    // driven stands.
    Run("setAttr driven.translate 4 5 6; setAttr leg.twist 0.5; setAttr leg.ikBlend 0.25;"
        "setAttr shin.translateX 3; setAttr foot.translateX 2;"
        "connectAttr knee.translate leg_poleVectorConstraint1.target[0].tt;"
        "connectAttr leg_poleVectorConstraint1.constraintTranslateX leg.poleVectorX;"
        "connectAttr source.translate driven_parentConstraint1.target[0].tt;"
        "connectAttr other.translate driven_parentConstraint1.target[1].tt;"
        "setAttr driven_parentConstraint1.target[1].tw 0.5;"
        "setAttr driven_parentConstraint1.constraintTranslate 4 5 6;"
        "connectAttr driven_parentConstraint1.constraintTranslate driven.translate");
    // The first import connects what was left out above.
    GoRound();
    GoRound();
    // The text is taken after two trips, since the first still adds connections; from there a
    // further trip must change nothing.
    const std::string before = Run("writeScene").at(0);
    GoRound();
    EXPECT_EQ(Run("writeScene").at(0), before);
    // Twist and blend were set as plain values and come back fed by nodes of their own; the key
    // checked at the end holds the 0.5.
    EXPECT_EQ(ListInputs("leg"), R"(poleVectorX <- leg_poleVectorConstraint1.constraintTranslateX
poleVectorY <- leg_poleVectorConstraint1.constraintTranslateY
poleVectorZ <- leg_poleVectorConstraint1.constraintTranslateZ
twist <- leg_twist.output
ikBlend <- leg_ikBlend.output
startJoint <- thigh.message
effector <- ikEffector1.message
solver <- ikRPsolver.message
)");
    EXPECT_THAT(Describe("leg_poleVectorConstraint1"), HasSubstr("targetTranslate <- knee.translate"));
    EXPECT_NEAR(FindPath("driven").inclusiveMatrix()[3][1], 5, 1e-6);
    EXPECT_NEAR(MFnAnimCurve(FindPlug("leg", "twist")).value(0), 0.5, 1e-6);
}

TEST_F(OzaTavoImportConstraintTest, WhatCannotBeMadeIsToldAndLosesNothing) {
    // The host gets no node for that name.
    KOzaNode *hip = AddJoint("hip"), *foot = AddJoint("foot", hip), *nothing = Add("RootNode");
    // Makes a goal with a child joint and two chains, A and B, that share it as effector. The
    // child shows whether the goal keeps what hangs below it, both when it becomes a handle and
    // when it stays a transform.
    const auto addGoal = [&](const char* name, KOzaObject* end) {
        KOzaNode* goal = Add(name, hip);
        goal->SetNodeAttribute(writer.CreateKOzaNull());
        AddJoint((std::string(name) + "Child").c_str(), goal);
        for (const char* chain : {"A", "B"}) {
            auto& ik = static_cast<KOzaConstraintSingleChainIK&>(
                AddConstraint((std::string(name) + chain).c_str(), eConstraintSingleChainIK));
            ik.SetFirstJointObject(hip);
            ik.SetEndJointObject(end);
            ik.SetEffectorObject(goal);
            ik.SetSolverType(eIKSingleChainSolver);
        }
    };
    addGoal("good", foot);
    // Both chains end at a node that the scene will not have, so neither can be made.
    addGoal("bad", nothing);
    KOzaConstraint& point = AddConstraint("point", eConstraintPosition);
    point.SetConstrainedObject(foot);
    // Its one source has no node, so the constraint is given up as a whole.
    point.AddConstraintSource(nothing, 100);
    KOzaConstraint& turn = AddConstraint("turn", eConstraintRotation);
    turn.SetConstrainedObject(foot);
    turn.AddConstraintSource(nothing, 100);
    // One of two sources is left, so this constraint is made with hip, and the lost source goes to
    // the log.
    turn.AddConstraintSource(hip, 100);
    ASSERT_FALSE(Import(Params::kCreate).error());

    // The goal named good has become the handle itself, bad has stayed a transform, and both keep
    // their child.
    EXPECT_THAT(ListNodes(), testing::IsSupersetOf({"|hip|good ikHandle", "|hip|good|goodChild joint",
                                                    "|hip|bad transform", "|hip|bad|badChild joint",
                                                    "|hip|foot|foot_orientConstraint1 "
                                                    "orientConstraint"}));
    // The second chain follows the handle of the first.
    EXPECT_EQ(MFnDagNode(Find("|hip|good")).childCount(), 2u);
    const std::string text = Read(log);
    // The constraint turn is absent from this list, as it was made; what it lost is told on its
    // own.
    EXPECT_THAT(text, HasSubstr("The following constraints could not be imported :Constraint::badA; "
                                "Constraint::badB; Constraint::point; \n"));
    EXPECT_THAT(text, HasSubstr("turn: left out an object that has no node in the scene: Model::RootNode"));
    EXPECT_THAT(text, HasSubstr("Constraint(s) : Constraint::goodA, Constraint::goodB is(are) not markers"));
}
