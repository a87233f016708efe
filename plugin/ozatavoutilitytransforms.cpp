/*
 * Turns host transforms into SDK matrices and back, and finds the matrix at which a node was
 * bound. Angles cross this interface in degrees and are scaled to and from radians at the host
 * calls. A world matrix being set is first brought below the parent, then freed of pivots, orient
 * and rotate axis, and split into rotation, translation and scale; a local one is split as it is.
 * Bind poses come from the node's own plug or, failing that, from a pose node that it feeds.
 */
#include "host/api/mfndata.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>
#include <array>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

// Joint orient and rotate axis.

void OzaTavoUtility::GetRotateAxis(const MFnTransform& transform, MPoint& angles) {
    GetTavoRotateAxis(transform, angles);
    angles = angles * kRadiansToDegrees;
}

void OzaTavoUtility::SetRotateAxis(const MFnTransform& transform, const MPoint& angles) {
    SetTavoRotateAxis(transform, angles * kDegreesToRadians);
}

/// The attributes that a node has for its orient, axis by axis.
static std::array<MString, 3> GetOrientNames(const MFnTransform& transform) {
    std::array<MString, 3> names = {"jointOrientX", "jointOrientY", "jointOrientZ"};
    constexpr const char* kOtherNames[] = {"preRotationX", "preRotationY", "preRotationZ"};
    // Each axis is decided by itself. The second name isn't looked up, so a node with neither
    // attribute still gets it.
    for (int i = 0; i < 3; ++i) {
        MStatus status;
        transform.findPlug(names[i], &status);
        if (status.error())
            names[i] = kOtherNames[i];
    }
    return names;
}

void OzaTavoUtility::GetJointOrient(const MFnTransform& transform, MPoint& angles) {
    // The array is a temporary that lives until the end of this statement, so the pointer must not
    // be kept.
    GetAttributeVector(transform, GetOrientNames(transform).data(), angles);
    angles = angles * kRadiansToDegrees;
}

void OzaTavoUtility::SetJointOrient(const MFnTransform& transform, const MPoint& angles) {
    SetAttributeVector(transform, GetOrientNames(transform).data(), angles * kDegreesToRadians);
}

bool OzaTavoUtility::HasJointOrient(const MFnTransform& transform) {
    MStatus status;
    transform.findPlug("jointOrientX", &status);
    if (status.error())
        transform.findPlug("preRotationX", &status);
    return !status.error();
}

// Host transforms and matrices.

static KOzaVector4 ToVector(const MVector& vector) { return {vector.x, vector.y, vector.z, 0}; }

/// Whether the joint takes back its parent's own scale.
static bool CompensatesScale(const MFnTransform& transform) {
    MStatus status;
    bool compensates = false;
    const MPlug plug = transform.findPlug("segmentScaleCompensate", &status);
    if (status.error() || plug.getValue(compensates).error() || !compensates)
        return false;
    const MPlug inverseScale = transform.findPlug("inverseScale", &status);
    if (status.error())
        return false;
    // The parent's scale may arrive through the compound or through its children, so either kind
    // of connection counts.
    bool isFed = inverseScale.isConnected();
    for (unsigned i = 0; i < inverseScale.numChildren(); ++i)
        isFed = isFed || inverseScale.child(i).isConnected();
    return isFed;
}

/// Where a transform with that world matrix stands below its parent, before the parent's own scale is taken
/// back.
static MMatrix MakeLocal(const MFnTransform& transform, const MMatrix& world) {
    MStatus status;
    const MFnTransform parent(transform.parent(0), &status);
    MDagPath path;
    if (status.error() || parent.getPath(path).error())
        return world;
    // Vectors are rows here: world = local * parent, so the parent's inverse goes on the right.
    MMatrix local = world * path.inclusiveMatrix().inverse();

    // A compensating joint has the parent's scale divided out of its axes, and multiplying the
    // columns undoes it: under a parent scaled by 2 in x, 0.5 in column 0 becomes 1. Row 3 holds
    // the translation, which isn't compensated, so the loop stops before it.
    double scale[3];
    if (CompensatesScale(transform) && parent.getScale(scale))
        for (unsigned row = 0; row < 3; ++row)
            for (unsigned column = 0; column < 3; ++column)
                local[row][column] *= scale[column];
    return local;
}

/// Takes pivots, joint orient and rotate axis off a local matrix: what remains are the transform's values.
static KOzaXMatrix RemovePivots(const MFnTransform& transform, const KOzaXMatrix& local) {
    const KOzaVector4 rotatePivot = ToVector(transform.rotatePivot(MSpace::kTransform) - MPoint());
    const KOzaVector4 scalePivot = ToVector(transform.scalePivot(MSpace::kTransform) - MPoint());
    const KOzaVector4 rotateMove = ToVector(transform.rotatePivotTranslation(MSpace::kTransform));
    const KOzaVector4 scaleMove = ToVector(transform.scalePivotTranslation(MSpace::kTransform));

    // Where the pivots alone would bring the node's origin.
    const KOzaXMatrix rotation({}, local.GetR(), {1, 1, 1, 0});
    // Scaling about one pivot, then rotating about the other, shifts the origin even when the
    // translation is 0. With both pivots at x = 1, a scale of 2, no rotation and no pivot
    // translations, scaled is -1 and moved is 1 + (-1 - 1) = -1, which is then subtracted from the
    // translation.
    const KOzaVector4 scaled = (KOzaVector4(1, 1, 1, 0) - local.GetS()) * scalePivot + scaleMove;
    const KOzaVector4 moved = rotatePivot + rotation.MultT(scaled - rotatePivot) + rotateMove;

    MPoint orient, axis;
    OzaTavoUtility::GetJointOrient(transform, orient);
    OzaTavoUtility::GetRotateAxis(transform, axis);
    // The local rotation is orient * own * axis, so the inverses go on the matching sides;
    // swapping them would in general give another rotation.
    const KOzaXMatrix own = MakeRotation({orient.x, orient.y, orient.z, 0}).Inverse() * rotation *
                            MakeRotation({axis.x, axis.y, axis.z, 0}).Inverse();
    return KOzaXMatrix(local.GetT() - moved, own.GetR(), local.GetS());
}

void OzaTavoUtility::SetMFnTransformNode(MFnTransform& transform, const KOzaMatrix& matrix, bool world) {
    KgeAMatrix rows;
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 3; ++column)
            rows[row][column] = matrix.Get(row, column);

    KOzaXMatrix local = rows;
    if (world) {
        const MMatrix below = MakeLocal(transform, MMatrix(rows.m));
        // The parent step and the pivot step share the same rows: MakeLocal's sixteen values
        // overwrite them before RemovePivots reads them.
        std::copy_n(below[0], 16, rows[0]);
        local = RemovePivots(transform, rows);
    }

    const KOzaQuaternion rotation = local.GetQ();
    const KOzaVector4 translation = local.GetT();
    const KOzaVector4 scaling = local.GetS();
    const double factors[3] = {scaling[0], scaling[1], scaling[2]};
    DebugCheckStatus(transform.setRotationQuaternion(rotation[0], rotation[1], rotation[2], rotation[3],
                                                     MSpace::kTransform),
                     nullptr);
    DebugCheckStatus(
        transform.setTranslation({translation[0], translation[1], translation[2]}, MSpace::kTransform),
        nullptr);
    DebugCheckStatus(transform.setScale(factors), nullptr);
}

static void CopyRows(const MMatrix& source, KOzaMatrix& matrix) {
    for (int row = 0; row < 4; ++row)
        matrix.SetRow(row, source[unsigned(row)]);
}

void OzaTavoUtility::GetMFnTransformNode(const MFnTransform& transform, KOzaMatrix& matrix, bool world) {
    // A failed read leaves the caller's matrix as it was. The world matrix includes pivots, orient
    // and rotate axis, whereas the local one below is built from scale, rotation and translation
    // alone, matching what SetMFnTransformNode takes when world is false.
    if (world) {
        MDagPath path;
        transform.getPath(path);
        MStatus status;
        const MMatrix rows = path.inclusiveMatrix(&status);
        if (!status.error())
            CopyRows(rows, matrix);
        return;
    }

    double scale[3] = {1, 1, 1};
    double x = 0, y = 0, z = 0, w = 1;
    MStatus status;
    DebugCheckStatus(transform.getScale(scale), nullptr);
    DebugCheckStatus(transform.getRotationQuaternion(x, y, z, w, MSpace::kTransform), nullptr);
    const MVector translation = transform.translation(MSpace::kTransform, &status);
    DebugCheckStatus(status, nullptr);
    matrix = KOzaMatrix(ToVector(translation), KOzaQuaternion(x, y, z, w), {scale[0], scale[1], scale[2], 1});
}

// Bind poses.

bool OzaTavoUtility::GetPlugMatrix(const MPlug& plug, KOzaMatrix& matrix) {
    MObject value;
    if (plug.getValue(value).error())
        return false;
    MStatus status;
    const MMatrix rows = MFnMatrixData(value).matrix(&status);
    if (!status.error())
        CopyRows(rows, matrix);
    return !status.error();
}

int GetIndexOfPlugInDagPose(const MObject& node, MObject& pose, bool bindPoseOnly) {
    // A pose is found through the node's outgoing message connections, and the logical index of
    // the element it feeds is the node's place in that pose. The first fitting pose wins; with
    // none, the answer is -1 and pose stays as passed.
    MPlugArray members;
    MFnDependencyNode(node).findPlug("message").connectedTo(members, false, true);
    for (const MPlug& member : members) {
        if (!member.node().hasFn(MFn::kPose))
            continue;
        bool isBindPose = false;
        MFnDependencyNode(member.node()).findPlug("bindPose").getValue(isBindPose);
        if (bindPoseOnly && !isBindPose)
            continue;
        pose = member.node();
        return int(member.logicalIndex());
    }
    return -1;
}

bool OzaTavoUtility::GetBindPoseMatrix(const OzaTavoNode* node, KOzaMatrix& matrix) {
    if (!node || !node->GetDagPath())
        return false;

    // A joint that was never bound says that it stood at the origin: then only a pose can confirm it.
    MPlug plug;
    // Read into a local, so that an identity turned down below never reaches the caller's matrix.
    KOzaMatrix own;
    if (FindPlug(*node, plug, "bindPose") && GetPlugMatrix(plug, own) && !(own == KOzaMatrix())) {
        matrix = own;
        return true;
    }

    // The values of a member stand at its logical index.
    MObject pose;
    const int index = GetIndexOfPlugInDagPose(node->GetDagPath()->node(), pose, true);
    return index >= 0 &&
           GetPlugMatrix(MFnDependencyNode(pose).findPlug("worldMatrix")[unsigned(index)], matrix);
}
