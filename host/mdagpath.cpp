#include "host/api/mdagpath.h"

#include "host/call.h"
#include "host/transform.h"

#include <algorithm>

using namespace tavo;

const std::vector<std::shared_ptr<Node>>& MDagPath::get() const {
    Refresh(mNodes);
    return mNodes;
}

MStatus MDagPath::getAPathTo(const MObject& object, MDagPath& path) {
    MStatus status;
    Node* node = GetNode(object);
    if (Allow(node && node->IsAlive() && node->Is(MFn::kDagNode), &status))
        path = MDagPath(GetPath(*node));
    return status;
}

MStatus MDagPath::getAllPathsTo(const MObject& object, MDagPathArray& paths) {
    MStatus status;
    Node* node = GetNode(object);
    paths.clear();
    if (Allow(node && node->IsAlive() && node->Is(MFn::kDagNode), &status))
        for (const DagPath& path : GetAllPaths(*node))
            paths.append(MDagPath(path));
    return status;
}

bool MDagPath::isValid(MStatus* status) const {
    return Allow(true, status) && !mNodes.empty() && mNodes.back()->IsAlive();
}

MObject MDagPath::node(MStatus* status) const {
    return Allow(!mNodes.empty(), status) ? MObject(mNodes.back()) : MObject();
}

MObject MDagPath::transform(MStatus* status) const {
    const auto& nodes = get();
    const auto last = std::find_if(nodes.rbegin(), nodes.rend(),
                                   [](const auto& node) { return node->Is(MFn::kTransform); });
    return Allow(last != nodes.rend(), status) ? MObject(*last) : MObject();
}

bool MDagPath::hasFn(MFn::Type type, MStatus* status) const {
    if (!Allow(!mNodes.empty(), status))
        return false;
    const Node& own = *mNodes.back();
    if (own.Is(type))
        return true;
    return std::any_of(own.GetChildren().begin(), own.GetChildren().end(), [&](Node* child) {
        return child->Is(MFn::kShape) && child->Is(type) && !(*child)["auxiliary"].GetNumber();
    });
}

MFn::Type MDagPath::apiType(MStatus* status) const {
    return Allow(!mNodes.empty(), status) ? MFn::Type(mNodes.back()->GetKind()) : MFn::kNone;
}

MString MDagPath::fullPathName(MStatus* status) const {
    return Allow(!mNodes.empty(), status) ? GetFullName(get()) : "";
}

MString MDagPath::partialPathName(MStatus* status) const {
    return Allow(!mNodes.empty(), status) ? GetPartialName(get()) : "";
}

unsigned MDagPath::length(MStatus* status) const { return Allow(true, status) ? unsigned(get().size()) : 0; }

MStatus MDagPath::pop(unsigned levels) {
    MStatus status;
    if (Allow(levels < get().size(), &status))
        mNodes.resize(mNodes.size() - levels);
    return status;
}

unsigned MDagPath::childCount(MStatus* status) const {
    return Allow(!mNodes.empty(), status) ? unsigned(mNodes.back()->GetChildren().size()) : 0;
}

MObject MDagPath::child(unsigned index, MStatus* status) const {
    const bool isThere = !mNodes.empty() && index < mNodes.back()->GetChildren().size();
    return Allow(isThere, status) ? MakeObject(mNodes.back()->GetChildren()[index]) : MObject();
}

MStatus MDagPath::extendToShape() {
    MStatus status;
    const bool isShape = !mNodes.empty() && mNodes.back()->Is(MFn::kShape);
    Node* shape = mNodes.empty() || isShape ? nullptr : mNodes.back()->GetShape();
    if (Allow(isShape || shape, &status) && shape)
        mNodes.push_back(Share(*shape));
    return status;
}

MMatrix MDagPath::inclusiveMatrix(MStatus* status) const {
    return Allow(!mNodes.empty(), status) ? GetInclusiveMatrix(get()) : MMatrix();
}

MMatrix MDagPath::exclusiveMatrix(MStatus* status) const {
    return Allow(!mNodes.empty(), status) ? GetExclusiveMatrix(get()) : MMatrix();
}

bool MDagPath::isInstanced(MStatus* status) const {
    return Allow(!mNodes.empty(), status) && GetAllPaths(*mNodes.back()).size() > 1;
}

unsigned MDagPath::instanceNumber(MStatus* status) const {
    if (!Allow(!mNodes.empty(), status))
        return 0;
    const auto paths = GetAllPaths(*mNodes.back());
    const auto own = std::find(paths.begin(), paths.end(), get());
    return own == paths.end() ? 0 : unsigned(own - paths.begin());
}
