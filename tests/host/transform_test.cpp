/*
 * Checks the host's transform matrices, rotation conversions and remembered world matrices through
 * the API function sets and the scene itself. The helpers build the expected matrix as a
 * column-vector product in plain doubles, and ExpectSame compares it with the host's row-vector
 * result by swapping row and column. Tests that create nodes work in the one scene from GetScene,
 * so they clear it first. The last test changes a random hierarchy step by step and compares the
 * scene's world matrices with products of local ones.
 */
#include "host/api/mfnnode.h"
#include "host/curve.h"
#include "host/scene.h"
#include "host/transform.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>

using namespace tavo;

namespace {

/// Columns as in textbooks: a product applies its right factor first. Shares nothing with the host's
/// matrices.
using Columns = std::array<std::array<double, 4>, 4>;

Columns operator*(const Columns& a, const Columns& b) {
    // The products are summed up in place, so the matrix has to start at zero.
    Columns product{};
    for (int row = 0; row < 4; row++)
        for (int column = 0; column < 4; column++)
            for (int i = 0; i < 4; i++)
                product[row][column] += a[row][i] * b[i][column];
    return product;
}

// Puts the offset in the last column. A sign of -1 gives the inverse, so a pivot can be applied
// and taken back with the same vector.
Columns Move(const MVector& v, double sign = 1) {
    return {{{1, 0, 0, sign * v.x}, {0, 1, 0, sign * v.y}, {0, 0, 1, sign * v.z}, {0, 0, 0, 1}}};
}

Columns Scale(const MVector& v) { return {{{v.x, 0, 0, 0}, {0, v.y, 0, 0}, {0, 0, v.z, 0}, {0, 0, 0, 1}}}; }

// Angles are in radians. An axis letter other than X or Y falls through to the Z matrix.
Columns Turn(char axis, double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    if (axis == 'X')
        return {{{1, 0, 0, 0}, {0, c, -s, 0}, {0, s, c, 0}, {0, 0, 0, 1}}};
    if (axis == 'Y')
        return {{{c, 0, s, 0}, {0, 1, 0, 0}, {-s, 0, c, 0}, {0, 0, 0, 1}}};
    return {{{c, -s, 0, 0}, {s, c, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
}

/// The first letter of the order turns first.
Columns Turn(const MVector& angles, const char* order) {
    // A move by nothing is the identity. A further turn goes on the left, so "XYZ" gives Z * Y * X
    // and X meets the vector first. A letter finds its angle by its distance from 'X': 'Z' reads
    // angles[2].
    Columns turn = Move({});
    for (const char* axis = order; *axis; axis++)
        turn = Turn(*axis, angles[unsigned(*axis - 'X')]) * turn;
    return turn;
}

// The host keeps the translation in the last row, Columns in the last column, so one side is read
// transposed: rows(3, 0) is compared with columns[0][3].
void ExpectSame(const MMatrix& rows, const Columns& columns, const char* order) {
    for (int row = 0; row < 4; row++)
        for (int column = 0; column < 4; column++)
            EXPECT_NEAR(rows(row, column), columns[column][row], 1e-12)
                << order << " " << row << " " << column;
}

const struct {
    MTransformationMatrix::RotationOrder order;
    const char* axes;
} kOrders[] = {
    {MTransformationMatrix::kXYZ, "XYZ"}, {MTransformationMatrix::kYZX, "YZX"},
    {MTransformationMatrix::kZXY, "ZXY"}, {MTransformationMatrix::kXZY, "XZY"},
    {MTransformationMatrix::kYXZ, "YXZ"}, {MTransformationMatrix::kZYX, "ZYX"},
};

TEST(TransformTest, WorldMatricesAgreeWithAnIndependentProduct) {
    const MVector t(1, 2, 3), r(0.3, -0.8, 1.1), s(2, 0.5, -1.5), jo(0.2, 0.4, -0.6), ra(-0.1, 0.7, 0.5);
    const MVector rp(1, -1, 2), rpt(0.5, 0.25, -2), sp(-3, 1, 0.5), spt(0.1, 0.2, 0.3),
        parentScale(2, 4, 0.5);
    // Runs 12 cases: six orders, without and with scale compensation. Clearing the scene keeps
    // values and connections of one case out of the next.
    for (const bool compensates : {false, true})
        for (const auto& row : kOrders) {
            GetScene().Clear();
            MFnIkJoint parent, joint;
            parent.create();
            parent.setTranslation({5, 6, 7}, MSpace::kTransform);
            parent.setRotation(MEulerRotation(0.4, 0.1, -0.2));
            parent.findPlug("scaleX").setValue(parentScale.x);
            parent.findPlug("scaleY").setValue(parentScale.y);
            parent.findPlug("scaleZ").setValue(parentScale.z);

            joint.create(parent.object());
            ASSERT_TRUE(joint.setRotationOrder(row.order, false));
            const std::pair<const char*, MVector> values[] = {
                {"translate", t},
                {"rotate", r},
                {"scale", s},
                {"jointOrient", jo},
                {"rotateAxis", ra},
                {"rotatePivot", rp},
                {"rotatePivotTranslate", rpt},
                {"scalePivot", sp},
                {"scalePivotTranslate", spt},
            };
            for (const auto& value : values)
                for (unsigned axis = 0; axis < 3; axis++)
                    ASSERT_TRUE(joint.findPlug(value.first).child(axis).setValue(value.second[axis]));
            // Feeding the parent's scale into inverseScale is what turns compensation on; without
            // it the joint follows the parent's scale like a plain child.
            if (compensates) {
                ASSERT_TRUE(GetScene().Connect(*parent.findPlug("scale").get(),
                                               *joint.findPlug("inverseScale").get()));
            }

            // Compensation acts on rotation and scale; the place is that without it.
            const Columns turn = Turn(jo, "XYZ") * Turn(r, row.axes) * Turn(ra, "XYZ");
            // Read from the right: scale about the scale pivot, shift by spt, turn about the
            // rotate pivot, shift by rpt, then translate. Moves by -sp and sp bracket the scale,
            // as those by -rp and rp bracket the turn.
            Columns local = Move(t) * Move(rpt) * Move(rp) * turn * Move(rp, -1) * Move(spt) * Move(sp) *
                            Scale(s) * Move(sp, -1);
            if (compensates) {
                // The factors are the reciprocals of parentScale (2, 4, 0.5) and cancel it in the
                // world product. Only the 3 by 3 part is replaced, so the last column keeps the
                // place worked out above.
                const Columns linear = Scale({0.5, 0.25, 2}) * turn * Scale(s);
                for (int i = 0; i < 3; i++)
                    for (int j = 0; j < 3; j++)
                        local[i][j] = linear[i][j];
            }
            const Columns world =
                Move({5, 6, 7}) * Turn({0.4, 0.1, -0.2}, "XYZ") * Scale(parentScale) * local;
            MDagPath path;
            joint.getPath(path);
            ExpectSame(path.inclusiveMatrix(), world, row.axes);
        }
}

TEST(TransformTest, EveryOrderFindsItsAnglesAgain) {
    // The last two middle values are a quarter turn either way, where the first and third axes
    // line up and many angle triples give one orientation. So matrices are compared, not angles.
    for (const auto& row : kOrders)
        for (const double middle : {0.7, 1.5707963267948966, -1.5707963267948966}) {
            // The second axis of the order is the one that can lock.
            MVector angles(0.3, 0.3, 0.3);
            // For YZX the middle letter is Z, so angles[2] takes the value and the other two stay
            // 0.3.
            angles[unsigned(row.axes[1] - 'X')] = middle;
            // Both enumerations list the orders in the same sequence, but this one starts one
            // lower.
            const auto order = MEulerRotation::RotationOrder(row.order - 1);
            const MMatrix turn = MEulerRotation(angles.x, angles.y, angles.z, order).asMatrix();
            EXPECT_TRUE(MEulerRotation(turn, order).asMatrix().isEquivalent(turn, 1e-9))
                << row.axes << middle;
            EXPECT_TRUE(MQuaternion(turn).asMatrix().isEquivalent(turn, 1e-9)) << row.axes << middle;
        }
}

TEST(TransformTest, ReorderingKeepsTheOrientationAndWorldPlacesAreReached) {
    GetScene().Clear();
    MFnTransform parent, child;
    parent.create();
    parent.setTranslation({1, 2, 3}, MSpace::kTransform);
    parent.setRotation(MEulerRotation(0.5, 0.6, 0.7));
    child.create(parent.object());
    child.setRotation(MEulerRotation(0.3, -0.8, 1.1));
    const MMatrix before = child.transformation().asMatrix();
    // True asks for new angles: the old three, applied in another order, would be a different
    // turn.
    ASSERT_TRUE(child.setRotationOrder(MTransformationMatrix::kZXY, true));
    EXPECT_TRUE(child.transformation().asMatrix().isEquivalent(before, 1e-12));

    ASSERT_TRUE(child.setRotatePivot({4, 5, 6}, MSpace::kTransform, true));
    EXPECT_TRUE(child.transformation().asMatrix().isEquivalent(before, 1e-12)) << "balanced";
    // The parent is moved and turned and the child has a pivot away from its origin, so the stored
    // translation cannot simply be 7, 8, 9.
    ASSERT_TRUE(child.setTranslation({7, 8, 9}, MSpace::kWorld));
    EXPECT_TRUE(child.translation(MSpace::kWorld).isEquivalent({7, 8, 9}));
}

TEST(TransformTest, KeptWorldMatricesAreThoseWorkedOutAnew) {
    std::mt19937 random(7);
    const auto draw = [&](int count) { return std::uniform_int_distribution<int>(0, count - 1)(random); };
    Scene& scene = GetScene();
    scene.Clear();
    std::vector<Node*> nodes;
    // Needs at least one node: for an empty list draw would get the range 0 to -1.
    const auto any = [&]() -> Node& { return *nodes[std::size_t(draw(int(nodes.size())))]; };
    const auto anyPlug = [&]() -> Plug& {
        return any()[draw(2) ? "translate" : "rotate"].GetChild(std::size_t(draw(3)));
    };

    for (int step = 0; step < 2000; step++) {
        // Refills the list to 12 after deletions, so the changes below have nodes to pick from.
        // The first node of an empty list gets no parent; others hang below a random node in two
        // cases out of three.
        while (nodes.size() < 12)
            nodes.push_back(scene.CreateNode(draw(2) ? "transform" : "joint", "",
                                             nodes.empty() || draw(3) == 0 ? nullptr : &any()));
        // Results of the changes are ignored, since random picks can name one node or plug twice.
        // The comparison below starts from whatever state the scene is left in.
        const int change = draw(20);
        if (change < 8) {
            anyPlug().SetValue(double(draw(100)) / 10);
        } else if (change < 10) {
            scene.Connect(anyPlug(), anyPlug(), true);
        } else if (change < 12) {
            if (Plug& plug = anyPlug(); plug.GetSource())
                scene.Disconnect(*plug.GetSource(), plug);
        } else if (change == 12) {
            scene.Connect(any()["translate"], any()["scale"], true);
        } else if (change < 15) {
            Plug& plug = anyPlug();
            // Makes a curve where the plug has none, and passes over a plug that gets none. The
            // key's first number has the same range as currentTime, 0 to 2.
            if (Node* curve = FindCurveNode(plug) ? FindCurveNode(plug) : CreateCurveNode(plug))
                EditCurve(*curve).Add({double(draw(3)), double(draw(9)), {}, {}});
        } else if (change == 15) {
            scene.currentTime = draw(3);
        } else if (change == 16) {
            scene.SetParent(any(), any());
        } else if (change == 17) {
            scene.AddInstance(any(), any());
        } else if (change == 18) {
            scene.SetParent(any(), scene.GetWorld());
        } else if (draw(4) == 0) {
            scene.Delete(any());
            // Deleting a node can take others with it, so the list is matched against what the
            // scene still holds. Only addresses are compared, because a listed pointer may already
            // dangle.
            std::erase_if(nodes, [&](Node* node) {
                return std::none_of(scene.GetNodes().begin(), scene.GetNodes().end(),
                                    [&](const auto& left) { return left.get() == node; });
            });
        }

        // Only some nodes are asked each time: the others must not answer with what they knew before.
        for (int asked = 0; asked < 4 && !nodes.empty(); asked++)
            for (const DagPath& path : GetAllPaths(any())) {
                // Multiplies from the node up to the root, with the parent on the right as row
                // vectors need. An instanced node has several paths, and each gets its own
                // product.
                MMatrix anew;
                for (DagPath each = path; !each.empty(); each = each.GetParent())
                    anew = anew * GetLocalMatrix(*each.GetNode());
                const MMatrix kept = GetInclusiveMatrix(path);
                // The tolerance grows with the numbers, since translations can drive scales that
                // multiply along a chain: with 100 at (3, 0) and 1 at (0, 0) it is 1.02e-7.
                ASSERT_TRUE(kept.isEquivalent(anew, 1e-9 * (1 + std::abs(anew(3, 0)) + std::abs(anew(0, 0)))))
                    << step << " " << GetFullName(path);
            }
    }
}

} // namespace
