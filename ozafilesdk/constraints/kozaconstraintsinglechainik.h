#pragma once

#include "ozafilesdk/constraints/kozaconstraintkind.h"

namespace ozaplugins_200602 {

// The settings of KOzaConstraintSingleChainIK, which names these as its own.
enum EOzaIKSolverType : int { eIKRotatePlaneSolver = 0, eIKSingleChainSolver = 1 };
enum EOzaIKPoleVectorType : int { eIKPoleVector = 0, eIKPoleObject = 1 };
enum EOzaIKEvaluation : int { eIKEvaluateNever = 0, eIKEvaluateAuto = 1, eIKEvaluateAlways = 2 };

class KOzaConstraintSingleChainIKProperties : public KOzaConstraintKindProperties {
    K_DECLARE_CLASS(KOzaConstraintSingleChainIKProperties, KOzaConstraintKindProperties)
public:
    explicit KOzaConstraintSingleChainIKProperties(KOzaTakeNodeContainer& owner);

    KPropertyObjectList FirstJoint;
    KPropertyObjectList EndJoint;
    KPropertyObjectList Effector;
    K_DECLARE_PROPERTY(EOzaIKSolverType, SolverType)
    K_DECLARE_PROPERTY(EOzaIKPoleVectorType, PoleVectorType)
    K_DECLARE_PROPERTY(EOzaIKEvaluation, EvaluateTSAnim)

    const char* SolverTypeAsString(EOzaIKSolverType type);
    const char* PoleVectorTypeAsString(EOzaIKPoleVectorType type);
    const char* EvaluateTSAnimAsString(EOzaIKEvaluation evaluation);
};

/// Bends a chain of joints so that its end reaches the effector. The pole vector, or the weighted objects
/// that stand for it, tells to which side the chain bends; these objects are the constraint's sources.
class KOzaConstraintSingleChainIK
    : public KOzaConstraintKind<KOzaConstraintSingleChainIKProperties, eConstraintSingleChainIK> {
public:
    using ESolverType = EOzaIKSolverType;
    using EPoleVectorType = EOzaIKPoleVectorType;
    using EEvalTS = EOzaIKEvaluation;
    using KOzaConstraintKind::KOzaConstraintKind;

    void SetFirstJointObject(KOzaObject* joint) { SetOnlyObject(mProperties->FirstJoint, joint); }
    KOzaObject* GetFirstJointObject() { return GetOnlyObject(mProperties->FirstJoint); }
    void SetEndJointObject(KOzaObject* joint) { SetOnlyObject(mProperties->EndJoint, joint); }
    KOzaObject* GetEndJointObject() { return GetOnlyObject(mProperties->EndJoint); }
    void SetEffectorObject(KOzaObject* effector) { SetOnlyObject(mProperties->Effector, effector); }
    KOzaObject* GetEffectorObject() { return GetOnlyObject(mProperties->Effector); }

    // Files may hold other values than the named ones, which are kept.
    K_CONSTRAINT_SETTING(ESolverType, SolverType)
    K_CONSTRAINT_SETTING(EPoleVectorType, PoleVectorType)
    /// Whether the chain's own translation and scaling animation is evaluated.
    void SetEvalTS(EEvalTS evaluation) { mProperties->EvaluateTSAnim.SetStoredValue(evaluation); }
    EEvalTS GetEvalTS() { return mProperties->EvaluateTSAnim.Get(); }

    double GetWeight() { return GetNumber(FindProperty("Weight"), 100.0); }
    /// Degrees.
    void SetTwist(double twist) { SetNumber(FindProperty("Twist"), twist); }
    double GetTwist() { return GetNumber(FindProperty("Twist"), 0.0); }

    void SetPoleVector(const KOzaVector4& vector) { SetVector(FindProperty("PoleVector"), vector); }
    KOzaVector4 GetPoleVector() { return GetVector(FindProperty("PoleVector"), {0, 1, 0, 1}); }

    void AddPoleVectorObject(KOzaObject* object, double weight) { AddConstraintSource(object, weight); }
    int GetConstraintPoleVectorCount() { return GetConstraintSourceCount(); }
    KOzaObject* GetPoleVectorObject(int index) { return GetConstraintSource(index); }
    double GetPoleVectorObjectWeight(KOzaObject* object) { return GetSourceWeight(object); }
};

struct KOzaConstraintUtils {
    /// Whether a single-chain IK constraint has the node as its effector.
    static bool IsNodeSingleChainIKEffector(KOzaNode* node);
};

} // namespace ozaplugins_200602
