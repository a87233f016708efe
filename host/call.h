#pragma once

#include "host/api/mdagpath.h"
#include "host/scene.h"

#include <source_location>

namespace tavo {

/// The gate of every operation of the plug-in interface: answers whether to do the work, and leaves that in
/// the status. A call that is possible still fails when a test asked for it by name, "MFnMesh::create" say.
bool Allow(bool isPossible, MStatus* status, MStatus::MStatusCode otherwise = MStatus::kFailure,
           std::source_location caller = std::source_location::current());

/// Stands at the start of an operation that uses others. A test makes calls of the plug-in fail, not those
/// that the host makes for them: while this lives, only the operation's own name is asked for, and once.
class OneCall {
public:
    explicit OneCall(std::source_location caller = std::source_location::current());
    ~OneCall();
    OneCall(const OneCall&) = delete;

    /// Whether an operation that begins now is a call of the plug-in.
    static bool TakeTurn(std::string_view operation);

private:
    const char* mFunction;
    bool mIsAsked = false;
    static OneCall* sCurrent;
};

template <typename Kind> Kind* Get(const MObject& object) { return dynamic_cast<Kind*>(object.get().get()); }

inline Node* GetNode(const MObject& object) { return Get<Node>(object); }

/// The node at the end of a path; null for an empty path and when the node was deleted.
inline Node* GetNode(const MDagPath& path) {
    Node* node = path.get().GetNode().get();
    return node && node->IsAlive() ? node : nullptr;
}

template <typename Kind> MObject MakeObject(Kind* object) {
    return object ? MObject(object->shared_from_this()) : MObject();
}

inline std::shared_ptr<Node> Share(Node& node) {
    return std::static_pointer_cast<Node>(node.shared_from_this());
}

/// Data that a plug of matrix or text type gives as an object.
struct MatrixData : Object {
    explicit MatrixData(const MMatrix& matrix = {}) : matrix(matrix) {}
    MMatrix matrix;
    int GetKind() const override { return MFn::kMatrixData; }
};

struct TextData : Object {
    explicit TextData(const std::string& text = {}) : text(text) {}
    std::string text;
    int GetKind() const override { return MFn::kStringData; }
};

} // namespace tavo
