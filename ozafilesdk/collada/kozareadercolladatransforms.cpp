#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/collada/daetext.h"
#include "ozafilesdk/collada/daetransforms.h"
#include "ozafilesdk/collada/kozareadingcollada.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

const KOzaVector4 kOrigin{0, 0, 0, 1};
const KOzaVector4 kUnit{1, 1, 1, 1};

/// The plain parts of a transform.
constexpr const char* kTransformParts[] = {"translate", "rotate", "scale", "matrix", "lookat"};

/// What a node may have besides a transform.
constexpr const char* kOtherChildren[] = {
    "asset",           "node",           "instance_node",      "instance", "instance_geometry",
    "instance_camera", "instance_light", "instance_controller"};

struct Warning {
    const char* Type;
    const char* Text;
};
/// What a node can't hold.
constexpr Warning kWarnings[] = {
    {"perspective", "Warning: <perspective> is not supported."},
    {"skew", "Warning: transform is not supported by OZA: skew"},
    {"extra", "Warning: Extra node is not supported in node"},
    {"boundingbox", "Warning: Bounding boxes are not supported"},
};

KOzaVector4 ReadVector(const char*& text) {
    const double x = strtodouble(&text);
    const double y = strtodouble(&text);
    return {x, y, strtodouble(&text), 0};
}

/// What the element is to the pivots of a node; null for a plain part of its transform.
const DAE_TransformElement* FindPivotElement(xmlNode* element) {
    const KString sid = DAE_GetProperty(element, "sid");
    const auto* found = std::ranges::find_if(kDaeTransformElements, [&](const DAE_TransformElement& row) {
        return sid == row.Sid && DAE_IsType(element, row.Type);
    });
    const bool isPivot = found != std::end(kDaeTransformElements) && found->Part != eTranslationPart &&
                         found->Part != eRotationPart && found->Part != eScalingPart;
    return isPivot ? found : nullptr;
}

/// The axis of a turn, with its angle; -1 for one about another axis.
int ImportRotation(const KOzaVector4& axis, double angle, KOzaVector4& rotation) {
    for (int i = 0; i < 3; ++i) {
        KOzaVector4 unit;
        unit[i] = 1;
        if (axis == unit) {
            rotation[i] += angle;
            return i;
        }
    }
    return -1;
}

KOzaXMatrix GetRotationMatrix(KOzaVector4 axis, double angle) {
    axis.Normalize();
    const auto [sine, cosine] = KmSinCos(angle * kDegreesToRadians / 2);
    KOzaXMatrix matrix;
    matrix.SetTQS(kOrigin, {axis[0] * sine, axis[1] * sine, axis[2] * sine, cosine}, kUnit);
    return matrix;
}

/// Any vector at right angles to the direction.
KOzaVector4 GetSide(const KOzaVector4& direction) {
    const KOzaVector4 other =
        std::abs(direction[1]) < 0.9 ? KOzaVector4(0, 1, 0, 0) : KOzaVector4(1, 0, 0, 0);
    KOzaVector4 side = other.CrossProduct(direction);
    side.Normalize();
    return side;
}

/// Reads what a "lookat" says, and the place and the axes that it gives to a node.
void ReadLookAt(xmlNode* lookAt, KOzaVector4& eye, KOzaVector4& interest, KOzaVector4& up,
                KOzaXMatrix& orientation) {
    const DAE_Content content(lookAt);
    const char* text = content;
    eye = ReadVector(text);
    interest = ReadVector(text);
    up = ReadVector(text);
    up.Normalize();

    KOzaVector4 z = eye - interest;
    z.Normalize();
    if (z == kOrigin)
        z = {0, 0, 1, 0};
    KOzaVector4 x = up.CrossProduct(z);
    x.Normalize();
    if (x == kOrigin)
        x = GetSide(z);
    const KOzaVector4 rows[] = {x, z.CrossProduct(x), z, eye};
    KmRow* matrix = orientation;
    for (int row = 0; row < 4; ++row)
        std::copy_n(&rows[row][0], 3, matrix[row]);
}

} // namespace

/// The plain elements of a transform put together.
///
/// A translation, turns about different axes and a scaling, in this order, are the values of a node. Whatever
/// else they are becomes one matrix.
struct KOzaReaderCollada::TransformSum {
    explicit TransformSum(const KSdkVector<xmlNode*>& elements) {
        for (xmlNode* element : elements)
            Read(element);
        Order = ExtrapolateRotationOrder(mPositions, RotationCount);
    }

    /// The elements that keys can move, with the axis of a turn: -1 for a slanted one.
    struct AnimatedElement {
        xmlNode* Element;
        int Axis;
    };
    KSdkVector<AnimatedElement> Animated;

    bool IsPlain() const { return mIsPlain; }
    /// Whether the last translation moves the node as it stands.
    bool IsTranslationPlain() const { return mIsPlain || Matrix.GetT() == T; }
    /// Whether the turns could stand in that order.
    bool Fits(ERotationOrder order) const {
        int positions[3];
        for (int place = 0; place < 3; ++place)
            positions[place] = mPositions[DAE_GetRotationAxis(order, place)];
        return std::is_sorted(positions, std::remove(positions, positions + 3, -1));
    }

    KOzaXMatrix Matrix;
    KOzaVector4 T;
    KOzaVector4 R;
    KOzaVector4 S = kUnit;
    int RotationCount = 0;
    ERotationOrder Order;

private:
    /// The place of an element in the order above.
    enum EStep { eTranslate, eRotate, eScale, eEnd };

    void Read(xmlNode* element);
    void Add(EStep step, const KOzaXMatrix& matrix) {
        mIsPlain &= step >= mNext;
        mNext = step == eTranslate ? eRotate : step == eScale ? eEnd : step;
        Matrix = Matrix * matrix;
    }
    void AddMatrix(const KOzaXMatrix& matrix) {
        mIsPlain = false;
        Matrix = Matrix * matrix;
    }
    /// Answers the axis, or -1 for a slanted one.
    int AddRotation(const KOzaVector4& vector, double angle) {
        const int axis = ImportRotation(vector, angle, R);
        if (axis < 0) {
            AddMatrix(GetRotationMatrix(vector, angle));
            return axis;
        }
        mIsPlain &= mPositions[axis] < 0;
        mPositions[axis] = RotationCount++;
        KOzaVector4 angles;
        angles[axis] = angle;
        Add(eRotate, {kOrigin, angles, kUnit});
        return axis;
    }

    EStep mNext = eTranslate;
    bool mIsPlain = true;
    int mPositions[3] = {-1, -1, -1};
};

void KOzaReaderCollada::TransformSum::Read(xmlNode* element) {
    const DAE_Content content(element);
    const char* text = content;
    int axis = 0;
    if (DAE_IsType(element, "translate")) {
        T = ReadVector(text);
        Add(eTranslate, {T, kOrigin, kUnit});
    } else if (DAE_IsType(element, "rotate")) {
        const KOzaVector4 direction = ReadVector(text);
        axis = AddRotation(direction, strtodouble(&text));
    } else if (DAE_IsType(element, "scale")) {
        S = ReadVector(text);
        Add(eScale, {kOrigin, kOrigin, S});
    } else {
        KOzaXMatrix matrix;
        KOzaVector4 eye, interest, up;
        if (DAE_IsType(element, "matrix"))
            strtomatrix(text, matrix);
        else
            ReadLookAt(element, eye, interest, up, matrix);
        return AddMatrix(matrix);
    }
    Animated.push_back({element, axis});
}

void KOzaReaderCollada::SetMatrix(KOzaNode& node, const KOzaXMatrix& matrix, ERotationOrder order) {
    KgeRMatrix rotation;
    KgeSVector scaling;
    KmAtoRS(rotation, scaling, matrix, true);
    // Unlike M2V, the first keeps angles near 90 degrees as they are.
    KOzaVector4 angles;
    if (order == eEulerXYZ)
        KmRtoVord(angles, rotation, 0);
    else
        KKVRotationOrder(2 * order).M2V(angles, rotation);
    node.SetDefaultT(matrix.GetT());
    node.SetDefaultR(angles);
    node.SetDefaultS(scaling);
}

/// Reads the transform of a node; false when something stands there that no node has.
bool KOzaReaderCollada::ImportTransforms(xmlNode* element, KOzaNode& node) {
    KSdkVector<xmlNode*> parts;
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        const auto* warning =
            std::ranges::find_if(kWarnings, [&](const Warning& row) { return DAE_IsType(child, row.Type); });
        if (warning != std::end(kWarnings))
            mLog.AddOnce(warning->Type, warning->Text);
        else if (const DAE_TransformElement* pivot = FindPivotElement(child))
            ImportPivot(child, *pivot, node);
        else if (DAE_IsOneOf(child, kTransformParts))
            parts.push_back(child);
        else if (!DAE_IsOneOf(child, kOtherChildren))
            return Fail("ERROR: structure " + DAE_GetType(child) + " unknown\n");
    }

    // Keys are for the node's own values, which those of other elements are not.
    const TransformSum sum = SumTransform(parts, node);
    for (const auto& [child, axis] : sum.Animated) {
        if (sum.IsPlain() || (DAE_IsType(child, "translate") && sum.IsTranslationPlain()))
            AddTarget(node.GetName(), child, axis);
        if (mReading->ReadsNodesOnce)
            DAE_Remove(child);
    }
    ApplyTransform(sum, node);
    return true;
}

/// Some programs put turns and scalings that do nothing around the others. Where these are out of order, they
/// are left out, unless a channel moves them.
KOzaReaderCollada::TransformSum KOzaReaderCollada::SumTransform(KSdkVector<xmlNode*>& parts,
                                                                const KOzaNode& node) const {
    const TransformSum all(parts);
    const auto isIdle = [&](xmlNode* part) {
        return TransformSum({part}).Matrix == KOzaXMatrix() && GetTargetKey(node.GetName(), part).IsEmpty();
    };
    if (all.IsPlain() || parts.size() == 1 || std::erase_if(parts, isIdle) == 0)
        return all;
    TransformSum sum(parts);
    // They also tell how the node turns.
    sum.RotationCount = all.RotationCount;
    if (sum.Fits(all.Order))
        sum.Order = all.Order;
    return sum;
}

void KOzaReaderCollada::ApplyTransform(const TransformSum& sum, KOzaNode& node) {
    // This system leaves neutral turns out where the order is XYZ.
    const bool isOwnXYZ = mReading->IsOwn && sum.RotationCount < 3;
    const ERotationOrder order = isOwnXYZ ? eEulerXYZ : sum.Order;
    if (order != eEulerXYZ)
        node.SetRotationOrder(KOzaNode::eSourceSet, order);
    if (sum.RotationCount > 0)
        node.SetRotationActive(true);
    if (!sum.IsPlain())
        return SetMatrix(node, sum.Matrix, order);
    if (!(sum.T == kOrigin))
        node.SetDefaultT(sum.T);
    if (!(sum.R == kOrigin))
        node.SetDefaultR(sum.R);
    if (!(sum.S == kUnit))
        node.SetDefaultS(sum.S);
}

void KOzaReaderCollada::ImportPivot(xmlNode* element, const DAE_TransformElement& part, KOzaNode& node) {
    constexpr auto set = KOzaNode::eSourceSet;
    const DAE_Content content(element);
    const char* text = content;
    const KOzaVector4 vector = ReadVector(text);
    KOzaVector4 rotation;
    if (part.Axis >= 0)
        ImportRotation(vector, strtodouble(&text), rotation);

    switch (part.Part) {
    case eCompensationPart:
        return node.SetTransformationInheritType(eInheritRrs);
    case eRotationOffsetPart:
        return node.SetRotationOffset(set, vector);
    case eRotationPivotPart:
        return node.SetRotationPivot(set, vector);
    case eScalingOffsetPart:
        return node.SetScalingOffset(set, vector);
    case eScalingPivotPart:
        return node.SetScalingPivot(set, vector);
    case ePreRotationPart:
        node.SetPreRotation(set, node.GetPreRotation(set) + rotation);
        return node.SetRotationActive(true);
    case ePostRotationPart:
        node.SetPostRotation(set, node.GetPostRotation(set) + rotation);
        return node.SetRotationActive(true);
    case eAimPart:
        node.SetPostRotation(set, node.GetPostRotation(set) - rotation);
        return node.SetRotationActive(true);
    default:; // the inverse of a pivot, which the node knows
    }
}

/// Reads the first "lookat" of a node, all of it as it is written; false when there is none.
bool KOzaReaderCollada::ImportLookAt(xmlNode* element, KOzaVector4& eye, KOzaVector4& interest,
                                     KOzaVector4& up, KOzaXMatrix& orientation) {
    xmlNode* lookAt = findChildByType(element, "lookat");
    if (lookAt)
        ReadLookAt(lookAt, eye, interest, up, orientation);
    return lookAt != nullptr;
}

// The whole scene.

/// Puts all nodes below one that turns the document's up axis into Y, and its units into centimetres.
void KOzaReaderCollada::ConvertSceneUpAxisAndUnits(KOzaNode& root) {
    enum EUpAxis { eX, eY, eZ };
    if (mReading->UpAxis == eY && mReading->UnitScale == 1.0)
        return;
    KOzaVector4 rotation;
    if (mReading->UpAxis == eX)
        rotation[2] = 90;
    else if (mReading->UpAxis == eZ)
        rotation[0] = -90;
    const double scale = mReading->UnitScale;
    const KOzaXMatrix conversion(kOrigin, rotation, {scale, scale, scale, 1});

    // A document that was converted before has such a node already. It gives way to the new one.
    KOzaNode* former = root.GetChildCount() == 1 ? root.GetChild(0) : nullptr;
    if (former && (!former->GetNull() || former->GetNameWithoutNameSpacePrefix().Find(kDaeRootNodeName) != 0))
        former = nullptr;
    KOzaNode& node = CreateNode(kDaeRootNodeName, root);
    if (former) {
        SetMatrix(node, conversion * former->GetGlobalFromDefaultTake(), eEulerXYZ);
    } else {
        node.SetDefaultR(rotation);
        node.SetDefaultS({scale, scale, scale, 1});
    }
    KOzaNode& formerParent = former ? *former : root;
    while (formerParent.GetChild(0) && formerParent.GetChild(0) != &node)
        node.AddChild(formerParent.GetChild(0));
    if (former)
        mManager.DestroyKOzaNode(former, true);

    // Where things stood when they were bound is told in the document's space.
    for (const ControllerInstance& instance : mReading->ControllerInstances) {
        KOzaGeometry* geometry = instance.Skin && instance.Node ? instance.Node->GetGeometry() : nullptr;
        for (int i = 0; geometry && i < geometry->GetLinkCount(); ++i) {
            KOzaLink& link = *geometry->GetLink(i);
            KOzaXMatrix matrix;
            link.SetTransformMatrix(conversion * link.GetTransformMatrix(matrix));
            link.SetTransformLinkMatrix(conversion * link.GetTransformLinkMatrix(matrix));
        }
    }
}

/// Cameras that were told what to look at know its place in the world.
void KOzaReaderCollada::FinishCameras() {
    if (mReading->LookAtCameras.empty())
        return;
    for (KOzaNodeWalk walk(mReading->Root); KOzaNode* node = walk.NextNode();)
        node->InvalidateEvaluation();
    for (KOzaNode* node : mReading->LookAtCameras) {
        if (!node)
            continue;
        KOzaCamera& camera = *node->GetCamera();
        const KOzaXMatrix& matrix = node->GetGlobalFromDefaultTake();
        const KOzaVector4 interest = matrix.MultT({camera.GetSpecificDistance(), 0, 0, 1});
        camera.SetDefaultCameraInterestPosition(interest);
        camera.SetSpecificDistance(interest.Distance(matrix.GetT()));
    }
}

} // namespace ozaplugins_200602
