#include "host/transform.h"

#include "host/geometry.h"
#include "host/nodetypes.h"

#include <algorithm>

namespace tavo {

namespace {

bool CompensatesScale(Node& transform) {
    if (!transform.Is(MFn::kJoint) || !transform["segmentScaleCompensate"].GetNumber())
        return false;
    Plug& inverseScale = transform["inverseScale"];
    if (inverseScale.GetSource())
        return true;
    for (std::size_t axis = 0; axis < 3; axis++)
        if (inverseScale.GetChild(axis).GetSource())
            return true;
    return false;
}

} // namespace

MEulerRotation GetRotation(Node& transform, std::string_view attribute) {
    const MVector angles = transform[attribute].GetVector();
    const int order = attribute == "rotate" ? int(transform["rotateOrder"].GetNumber()) : 0;
    return {angles.x, angles.y, angles.z, MEulerRotation::RotationOrder(std::clamp(order, 0, 5))};
}

MMatrix GetLocalMatrix(Node& transform) {
    if (!transform.Is(MFn::kTransform))
        return {};
    const auto move = [&](std::string_view attribute, double sign = 1) {
        return MMatrix::translation(transform[attribute].GetVector() * sign);
    };

    // Row vectors: the leftmost factor acts first.
    MMatrix local = move("scalePivot", -1) * MMatrix::scaling(transform["scale"].GetVector()) *
                    move("scalePivot") * move("scalePivotTranslate") * move("rotatePivot", -1) *
                    GetRotation(transform, "rotateAxis").asMatrix() * GetRotation(transform).asMatrix();
    if (transform.Is(MFn::kJoint))
        local = local * GetRotation(transform, "jointOrient").asMatrix();
    local = local * move("rotatePivot") * move("rotatePivotTranslate") * move("translate");

    // The parent's own scale is taken back from rotation and scale; the place stays where the parent puts it.
    if (CompensatesScale(transform)) {
        const MVector scale = transform["inverseScale"].GetVector();
        for (unsigned row = 0; row < 3; row++)
            for (unsigned column = 0; column < 3; column++)
                if (scale[column] != 0)
                    local[row][column] /= scale[column];
    }
    return local;
}

MMatrix GetWorldMatrix(Node& node) {
    // Up to where the matrix is known, and down again.
    const double now = GetScene().currentTime;
    std::vector<Node*> unknown;
    Node* each = &node;
    for (; !each->GetParents().empty() && !(each->place.isKnown && each->place.time == now);
         each = each->GetParents().front())
        unknown.push_back(each);
    MMatrix matrix = each->GetParents().empty() ? MMatrix() : each->place.matrix;
    for (auto below = unknown.rbegin(); below != unknown.rend(); ++below) {
        matrix = GetLocalMatrix(**below) * matrix;
        (*below)->place = {true, now, matrix};
    }
    return matrix;
}

void ForgetWorldMatrix(Node& node) {
    // Where a matrix is not known, none below it is.
    if (!node.place.isKnown)
        return;
    ForgetGeometry();
    std::vector<Node*> waiting{&node};
    while (!waiting.empty()) {
        Node& next = *waiting.back();
        waiting.pop_back();
        next.place.isKnown = false;
        for (Node* child : next.GetChildren())
            if (child->place.isKnown)
                waiting.push_back(child);
    }
}

MMatrix GetInclusiveMatrix(const DagPath& path) {
    // Where the path turns off, the nodes are asked for their places all the same: only then do they tell
    // when they move.
    MMatrix matrix;
    DagPath rest = path;
    for (; !rest.IsFirst(); rest = rest.GetParent()) {
        GetWorldMatrix(*rest.GetNode());
        matrix = matrix * GetLocalMatrix(*rest.GetNode());
    }
    return rest.empty() ? matrix : matrix * GetWorldMatrix(*rest.GetNode());
}

bool ComputeMatrices(Plug& plug, Value& value) {
    const std::string& name = plug.GetAttribute().name;
    const bool isWorld = name == "worldMatrix";
    const bool isParent = name == "parentMatrix" || name == "parentInverseMatrix";
    if (!isWorld && !isParent)
        return false;

    // One element for each instance.
    DagPath path = GetPath(plug.GetNode());
    if (plug.GetIndex() > 0) {
        const auto paths = GetAllPaths(plug.GetNode());
        const auto instance = std::size_t(plug.GetIndex());
        path = instance < paths.size() ? paths[instance] : DagPath();
    }
    const MMatrix matrix = GetInclusiveMatrix(isWorld ? path : path.GetParent());
    value = name.find("Inverse") == name.npos ? matrix : matrix.inverse();
    return true;
}

} // namespace tavo
