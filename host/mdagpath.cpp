/*
 * Gives plug-ins a handle on a path through the scene. Methods read the path through get() and
 * hand their condition and the status to Allow, whose answer decides between the result and an
 * empty or neutral value. The path behind mPath is not edited in place: pop and extendToShape
 * build a new one and assign it, so another handle that shares the old path keeps it.
 */
#include "host/api/mdagpath.h"

#include "host/call.h"
#include "host/transform.h"

#include <algorithm>

using namespace tavo;

MDagPath::MDagPath(const DagPath& path) : mPath(std::make_shared<DagPath>(path)) {}

// A handle without a path acts as the empty path, so the methods need no test for a null pointer.
const DagPath& MDagPath::get() const {
    static const DagPath empty;
    return mPath ? *mPath : empty;
}

bool operator==(const MDagPath& a, const MDagPath& b) { return a.get() == b.get(); }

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
    // Cleared before the test, so a failure leaves an empty array, whereas getAPathTo leaves its
    // path untouched.
    paths.clear();
    if (Allow(node && node->IsAlive() && node->Is(MFn::kDagNode), &status))
        for (const DagPath& path : GetAllPaths(*node))
            paths.append(MDagPath(path));
    return status;
}

bool MDagPath::isValid(MStatus* status) const { return Allow(true, status) && GetNode(*this); }

MObject MDagPath::node(MStatus* status) const {
    return Allow(!get().empty(), status) ? MObject(get().GetNode()) : MObject();
}

// The search starts at the path's own end: a transform answers itself, a shape the closest
// transform above it.
MObject MDagPath::transform(MStatus* status) const {
    DagPath path = get();
    while (!path.empty() && !path.GetNode()->Is(MFn::kTransform))
        path = path.GetParent();
    return Allow(!path.empty(), status) ? MObject(path.GetNode()) : MObject();
}

bool MDagPath::hasFn(MFn::Type type, MStatus* status) const {
    if (!Allow(!get().empty(), status))
        return false;
    const Node& own = *get().GetNode();
    if (own.Is(type))
        return true;
    // A transform also answers for its shapes: one above a mesh gives true for kTransform and for
    // kMesh. Shapes marked auxiliary do not count.
    return std::any_of(own.GetChildren().begin(), own.GetChildren().end(), [&](Node* child) {
        return child->Is(MFn::kShape) && child->Is(type) && !(*child)["auxiliary"].GetNumber();
    });
}

// Unlike hasFn, this looks at the last node alone.
MFn::Type MDagPath::apiType(MStatus* status) const {
    return Allow(!get().empty(), status) ? MFn::Type(get().GetNode()->GetKind()) : MFn::kNone;
}

MString MDagPath::fullPathName(MStatus* status) const {
    return Allow(!get().empty(), status) ? GetFullName(get()) : "";
}

MString MDagPath::partialPathName(MStatus* status) const {
    return Allow(!get().empty(), status) ? GetPartialName(get()) : "";
}

unsigned MDagPath::length(MStatus* status) const {
    return Allow(true, status) ? unsigned(get().GetLength()) : 0;
}

// The shortened path is stored only if something is left. With three nodes, pop(2) leaves the
// first, while pop(3) fails and changes nothing.
MStatus MDagPath::pop(unsigned levels) {
    MStatus status;
    DagPath path = get();
    for (; levels > 0 && !path.empty(); levels--)
        path = path.GetParent();
    if (Allow(!path.empty(), &status))
        *this = MDagPath(path);
    return status;
}

unsigned MDagPath::childCount(MStatus* status) const {
    return Allow(!get().empty(), status) ? unsigned(get().GetNode()->GetChildren().size()) : 0;
}

MObject MDagPath::child(unsigned index, MStatus* status) const {
    const bool isThere = !get().empty() && index < get().GetNode()->GetChildren().size();
    return Allow(isThere, status) ? MakeObject(get().GetNode()->GetChildren()[index]) : MObject();
}

MStatus MDagPath::extendToShape() {
    MStatus status;
    const bool isShape = !get().empty() && get().GetNode()->Is(MFn::kShape);
    Node* shape = get().empty() || isShape ? nullptr : get().GetNode()->GetShape();
    // A path that already ends in a shape succeeds and stays as it is; a node without a shape
    // fails.
    if (Allow(isShape || shape, &status) && shape)
        *this = MDagPath(get().GetChild(*shape));
    return status;
}

MMatrix MDagPath::inclusiveMatrix(MStatus* status) const {
    return Allow(!get().empty(), status) ? GetInclusiveMatrix(get()) : MMatrix();
}

MMatrix MDagPath::exclusiveMatrix(MStatus* status) const {
    return Allow(!get().empty(), status) ? GetInclusiveMatrix(get().GetParent()) : MMatrix();
}

bool MDagPath::isInstanced(MStatus* status) const {
    return Allow(!get().empty(), status) && GetAllPaths(*get().GetNode()).size() > 1;
}

unsigned MDagPath::instanceNumber(MStatus* status) const {
    if (!Allow(!get().empty(), status))
        return 0;
    const auto paths = GetAllPaths(*get().GetNode());
    const auto own = std::find(paths.begin(), paths.end(), get());
    // The number is the place in the order of GetAllPaths. A path that is not among them gives 0
    // as well, just like the first instance.
    return own == paths.end() ? 0 : unsigned(own - paths.begin());
}
