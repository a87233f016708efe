#pragma once

/// What the scene core has to know of classes that are built on it. The classes name these as their own.
namespace ozaplugins_200602 {

/// KOzaConstraint::EConstraintType
enum EOzaConstraintType : int {
    eConstraintUnidentified = 0,
    eConstraintPosition = 1,
    eConstraintRotation = 2,
    eConstraintScale = 3,
    eConstraintParent = 4,
    eConstraintSingleChainIK = 5,
    eConstraintAim = 6,
    eConstraintCharacter = 7,
};

/// KOzaConstraint::ESourceValue
enum EOzaSourceValue : int { eSourceWeight = 0, eSourceTranslationOffset = 1, eSourceRotationOffset = 2 };

/// KOzaDeformer::EDeformerType
enum EOzaDeformerType : int {
    eDeformerAny = 0, ///< where deformers are counted or listed
    eDeformerSkin = 1,
    eDeformerCluster = 2,
};

} // namespace ozaplugins_200602
