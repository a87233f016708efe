/*
 * Builds random chains of three nodes and works out, without the node classes' own matrix code,
 * the global matrices they should have. CreateChain() draws the transforms and returns nodes and
 * values together; GetExpected() turns that chain into one matrix per node, and ExpectNear()
 * compares such a matrix with one from the library. Points are rows multiplied from the left, so
 * in each product the leftmost factor acts first and a translation stands in the bottom row.
 */
#pragma once

#include "scenefixture.h"

#include <cmath>
#include <random>
#include <vector>

namespace ozaplugins_200602 {

/// Chains of nodes with random transforms and pivots, and their global matrices worked out independently: as
/// plain products of 4x4 matrices, in row vectors.
class ChainTest : public SceneTest {
protected:
    struct Plain {
        double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

        /// This one first.
        Plain operator*(const Plain& next) const {
            Plain result;
            for (int i = 0; i < 4; ++i)
                for (int j = 0; j < 4; ++j)
                    result.m[i][j] = m[i][0] * next.m[0][j] + m[i][1] * next.m[1][j] +
                                     m[i][2] * next.m[2][j] + m[i][3] * next.m[3][j];
            return result;
        }
    };

    struct Local {
        KOzaVector4 T, R, S;
    };
    struct Chain {
        // With three nodes the last one has a parent that itself has a parent, so leaving out the
        // parent's scaling still keeps the grandparent's in GetExpected().
        static constexpr int Count = 3;
        KOzaNode* Nodes[Count];
        Local Locals[Count];
    };

    static Plain Move(const KOzaVector4& T, double sign = 1) {
        Plain result;
        for (int i = 0; i < 3; ++i)
            result.m[3][i] = sign * T[i];
        return result;
    }
    static Plain Scale(const KOzaVector4& S) {
        Plain result;
        for (int i = 0; i < 3; ++i)
            result.m[i][i] = S[i];
        return result;
    }
    // The axes follow each other in a circle, which gives each turn the same sign: for axis 2,
    // next is 0 and last is 1, so 90 degrees make row 0 (0, 1, 0) and x goes to y.
    static Plain Turn(int axis, double degrees) {
        const int next = (axis + 1) % 3, last = (axis + 2) % 3;
        const double angle = degrees * std::acos(-1.0) / 180;
        Plain result;
        result.m[next][next] = result.m[last][last] = std::cos(angle);
        result.m[next][last] = std::sin(angle);
        result.m[last][next] = -std::sin(angle);
        return result;
    }
    // The order picks a row of the table and so must be from 0 to 5. The turns are multiplied in
    // the order they act: with {1, 2, 0}, y turns first, then z, then x. Each angle is still read
    // from its own axis's component.
    static Plain Rotate(const KOzaVector4& R, ERotationOrder order = eEulerXYZ) {
        constexpr int axes[][3] = {{0, 1, 2}, {0, 2, 1}, {1, 2, 0}, {1, 0, 2}, {2, 0, 1}, {2, 1, 0}};
        Plain result;
        for (int axis : axes[order])
            result = result * Turn(axis, R[axis]);
        return result;
    }
    // For a pure rotation this is also the inverse, which is how GetExpected() undoes the
    // post-rotation.
    static Plain Transpose(const Plain& matrix) {
        Plain result;
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 4; ++j)
                result.m[i][j] = matrix.m[j][i];
        return result;
    }

    /// Fits into a float.
    KOzaVector4 GetRandomVector(int range) {
        // Gives multiples of 1/8 from -range up to, but not including, range: for 4, the draw is 0
        // to 63, so the result is -4 to 3.875. The conversion to int comes before the subtraction,
        // and range must be positive because it is a divisor.
        const auto next = [&] { return int(mRandom() % (16u * range)) / 8.0 - range; };
        const double x = next(), y = next(), z = next();
        return {x, y, z, 1};
    }
    KOzaVector4 GetRandomScaling() {
        // Gives quarters from 0.25 to 2, so no axis is flattened or mirrored.
        const auto next = [&] { return (1 + int(mRandom() % 8u)) / 4.0; };
        const double x = next(), y = next(), z = next();
        return {x, y, z, 1};
    }

    /// The nodes have all pivots in the active source set, and an active rotation. Only the last one has the
    /// inherit type that leaves out its parent's own scaling.
    Chain CreateChain(ERotationOrder order, ETransformInheritType type) {
        constexpr auto set = KOzaNode::eSourceSet;
        Chain chain;
        for (int i = 0; i < Chain::Count; ++i) {
            KOzaNode* node = CreateNode("Node", i > 0 ? chain.Nodes[i - 1] : nullptr);
            node->SetTransformationInheritType(type == eInheritRrs && i < Chain::Count - 1 ? eInheritRSrs
                                                                                           : type);
            node->SetRotationActive(true);
            node->SetPivotState(set, KOzaNode::ePivotActive);
            node->SetRotationOrder(set, order);
            node->SetPreRotation(set, GetRandomVector(90));
            node->SetPostRotation(set, GetRandomVector(90));
            node->SetRotationOffset(set, GetRandomVector(4));
            node->SetRotationPivot(set, GetRandomVector(4));
            node->SetScalingOffset(set, GetRandomVector(4));
            node->SetScalingPivot(set, GetRandomVector(4));
            chain.Nodes[i] = node;
            // Values in braces are evaluated from left to right, so T, R and S take their random
            // numbers in a fixed order. The values are kept here because GetExpected() reads them
            // from the chain, not from the nodes.
            chain.Locals[i] = {GetRandomVector(8), GetRandomVector(90), GetRandomScaling()};
            node->SetDefaultT(chain.Locals[i].T);
            node->SetDefaultR(chain.Locals[i].R);
            node->SetDefaultS(chain.Locals[i].S);
        }
        return chain;
    }

    static std::vector<Plain> GetExpected(const Chain& chain, ETransformInheritType type) {
        constexpr auto set = KOzaNode::eSourceSet;
        std::vector<Plain> globals;
        Plain above, rotations, scalings, withoutOwnScaling;
        for (int i = 0; i < Chain::Count; ++i) {
            const KOzaNode& node = *chain.Nodes[i];
            const auto& [T, R, S] = chain.Locals[i];
            ERotationOrder order;
            node.GetRotationOrder(set, order);
            // The transposed post-rotation acts first, then R, then the pre-rotation. Only R uses
            // the node's rotation order; the other two use the default one.
            const Plain rotation = Transpose(Rotate(node.GetPostRotation(set))) * Rotate(R, order) *
                                   Rotate(node.GetPreRotation(set));
            // Read from left to right: scale about the scaling pivot, add the scaling offset,
            // rotate about the rotation pivot, add the rotation offset, then translate. Each pivot
            // is moved to the origin and back around its own step.
            const Plain local =
                Move(node.GetScalingPivot(set), -1) * Scale(S) * Move(node.GetScalingPivot(set)) *
                Move(node.GetScalingOffset(set)) * Move(node.GetRotationPivot(set), -1) * rotation *
                Move(node.GetRotationPivot(set)) * Move(node.GetRotationOffset(set)) * Move(T);

            // The place always is that in the parent's frame; the axes depend on what is inherited.
            Plain global = local * above;
            Plain axes = global;
            rotations = rotation * rotations;
            scalings = Scale(S) * scalings;
            // Rotations and scalings are gathered separately here, so all scalings act before all
            // rotations and a parent's uneven scaling doesn't shear a turned child.
            if (type == eInheritRrSs)
                axes = scalings * rotations;
            else if (type == eInheritRrs && i == Chain::Count - 1)
                axes = Scale(S) * rotation * withoutOwnScaling;
            // Replaces just the upper 3x3 part; the bottom row keeps the place worked out from
            // local * above.
            for (int row = 0; row < 3; ++row)
                std::copy_n(axes.m[row], 3, global.m[row]);
            // Has to come before above is replaced: it is this node's rotation on its parent's
            // matrix, which the next node uses to skip this node's scaling.
            withoutOwnScaling = rotation * above;
            above = global;
            globals.push_back(global);
        }
        return globals;
    }

    // Leaves out the fourth column, which is (0, 0, 0, 1) in each expected matrix.
    static void ExpectNear(const KOzaXMatrix& matrix, const Plain& expected, double tolerance = 1e-9) {
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 3; ++j)
                EXPECT_NEAR(matrix.Get(i, j), expected.m[i][j], tolerance) << i << ", " << j;
    }

    // It has the default seed, so each test's fixture object draws the same sequence and a failure
    // can be repeated.
    std::mt19937 mRandom;
};

} // namespace ozaplugins_200602
