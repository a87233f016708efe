/*
 * Lets plug-ins name, connect, create and change nodes, from plain ones to transforms, joints, IK
 * handles, effectors, cameras, lights and shaders. attach() checks the kind of an object and keeps
 * it in mObject, DAG sets keep a path in mPath too, and later calls look the node up from there.
 * Attributes are read and written by name through small helpers such as getVector() and
 * setNumber(), which answer kFailure for a missing node and kNotAllowed for a refused value. DAG
 * nodes are made by createNode(), which leaves the function set attached to the new node. World
 * space needs a path, because an instanced node has a different place under each parent.
 */
#include "host/api/mfnnode.h"

#include "host/call.h"
#include "host/nodetypes.h"
#include "host/transform.h"

using namespace tavo;

namespace {

/// Plug-ins count attributes with their children, which follow their compound.
unsigned CountAll(const std::vector<std::shared_ptr<Attribute>>& attributes) {
    // A compound with three children counts as 4. The total is also the limit for the index in
    // attribute().
    unsigned count = 0;
    for (const auto& attribute : attributes)
        count += 1 + CountAll(attribute->children);
    return count;
}

/// The attribute at that place, or null; counts the place down.
std::shared_ptr<Attribute> FindAt(const std::vector<std::shared_ptr<Attribute>>& attributes,
                                  unsigned& place) {
    // The place is shared by the whole recursion, so it counts down over parents and children
    // alike. For a compound A with children X and Y, followed by B, place 2 is Y and place 3 is B.
    // The order has to match the one in CountAll().
    for (const auto& attribute : attributes) {
        if (place-- == 0)
            return attribute;
        if (auto found = FindAt(attribute->children, place))
            return found;
    }
    return nullptr;
}

// Both enumerations list the orders alike, but this one begins at 1, with 0 for an invalid order.
// Callers check the range first, as an invalid order would become -1.
MEulerRotation::RotationOrder ToEulerOrder(MTransformationMatrix::RotationOrder order) {
    return MEulerRotation::RotationOrder(order - 1);
}

} // namespace

MObject MFnBase::object(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? mObject : MObject();
}

bool MFnBase::attach(const MObject& object, MFn::Type kind, MStatus* status, std::source_location caller) {
    // Every node fits the general node set; kinds outside the table are numbered alike.
    const bool fits = kind == MFn::kGeneric ? GetNode(object) != nullptr : object.hasFn(kind);
    // An object that does not fit also drops the one held before, so later calls fail instead of
    // working on the former node.
    mObject = Allow(fits, status, MStatus::kFailure, caller) ? object : MObject();
    return !mObject.isNull();
}

MString MFnDependencyNode::name(MStatus* status) const {
    const Node* node = GetNode(mObject);
    return Allow(node, status) ? node->GetName() : "";
}

MString MFnDependencyNode::setName(const MString& name, MStatus* status) {
    Node* node = GetNode(mObject);
    // Renaming needs a living node, while name() does not ask for that.
    if (!Allow(node && node->IsAlive(), status))
        return "";
    GetScene().Rename(*node, name.asChar());
    // Read back from the node, so the answer is the name it has now, whatever was wished for.
    return node->GetName();
}

MString MFnDependencyNode::typeName(MStatus* status) const {
    const Node* node = GetNode(mObject);
    return Allow(node, status) ? node->GetType().name : "";
}

MTypeId MFnDependencyNode::typeId(MStatus* status) const {
    const Node* node = GetNode(mObject);
    return Allow(node, status) ? MTypeId(GetTypeId(node->GetType())) : MTypeId();
}

MPlug MFnDependencyNode::findPlug(const MString& name, MStatus* status) const {
    Node* node = GetNode(mObject);
    Plug* plug = node ? node->FindPlug(name.asChar()) : nullptr;
    if (plug)
        return Allow(true, status) ? MPlug(*plug) : MPlug();
    // A child of an array's elements has a plug only once its element is told.
    const auto attribute = node ? node->FindAttribute(name.asChar()) : nullptr;
    // The plug made here knows its node and attribute but no element yet. If the node has no such
    // attribute either, the search has failed.
    return Allow(attribute != nullptr, status) ? MPlug(mObject, MObject(attribute)) : MPlug();
}

// The flag makes no difference here.
MPlug MFnDependencyNode::findPlug(const MString& name, bool, MStatus* status) const {
    return findPlug(name, status);
}

MPlug MFnDependencyNode::findPlug(const MObject& attribute, MStatus* status) const {
    const MPlug plug(mObject, attribute);
    return Allow(!plug.isNull(), status) ? plug : MPlug();
}

MObject MFnDependencyNode::attribute(const MString& name, MStatus* status) const {
    const Node* node = GetNode(mObject);
    const auto attribute = node ? node->FindAttribute(name.asChar()) : nullptr;
    return Allow(attribute != nullptr, status) ? MObject(attribute) : MObject();
}

unsigned MFnDependencyNode::attributeCount(MStatus* status) const {
    const Node* node = GetNode(mObject);
    return Allow(node, status) ? CountAll(node->GetAttributes()) : 0;
}

MObject MFnDependencyNode::attribute(unsigned index, MStatus* status) const {
    const Node* node = GetNode(mObject);
    // FindAt() counts down this method's own copy of the index. An index past the end leaves
    // nothing found, and the call fails.
    const auto found = node ? FindAt(node->GetAttributes(), index) : nullptr;
    return Allow(found != nullptr, status) ? MObject(found) : MObject();
}

MFnDependencyNode::MAttrClass MFnDependencyNode::attributeClass(const MObject& attribute,
                                                                MStatus* status) const {
    const auto* described = Get<Attribute>(attribute);
    // kNormalAttr is also the answer on failure, so the status has to tell the two apart.
    return Allow(described, status) && described->isDynamic ? kLocalDynamicAttr : kNormalAttr;
}

MStatus MFnDependencyNode::addAttribute(const MObject& attribute, MAttrClass) {
    MStatus status;
    Node* node = GetNode(mObject);
    const auto described = std::dynamic_pointer_cast<Attribute>(attribute.get());
    // Returns at once both when the input is unusable, with the failure in status, and when the
    // node took the attribute. What follows deals with a refusal by the node and tells a taken
    // name from other reasons.
    if (!Allow(node && described, &status) || node->AddAttribute(described))
        return status;
    return node->HasNameOf(*described) ? MStatus::kNameTaken : MStatus::kFailure;
}

MStatus MFnDependencyNode::getConnections(MPlugArray& plugs) const {
    MStatus status;
    plugs.clear();
    Node* node = GetNode(mObject);
    if (!Allow(node, &status))
        return status;
    node->ForEachPlug([&](Plug& plug) {
        if (plug.IsConnected())
            plugs.append(MPlug(plug));
    });
    // A node without connections is reported as kFailure, with an empty list, so a caller can't
    // take that status as a sign of a missing node.
    return plugs.length() ? MStatus::kSuccess : MStatus::kFailure;
}

// The location is handed on to Allow, so that a check made in this helper still carries the
// caller's place. The status may be null when the caller does not need it.
double MFnDependencyNode::getNumber(const char* attribute, MStatus* status,
                                    std::source_location caller) const {
    Node* node = GetNode(mObject);
    return Allow(node, status, MStatus::kFailure, caller) ? (*node)[attribute].GetNumber() : 0;
}

MStatus MFnDependencyNode::setNumber(const char* attribute, double value, std::source_location caller) {
    MStatus status;
    Node* node = GetNode(mObject);
    // The value is tried only when the node is there, so kNotAllowed means that the attribute
    // itself refused it.
    if (Allow(node, &status, MStatus::kFailure, caller) && !(*node)[attribute].SetValue(value))
        status = MStatus::kNotAllowed;
    return status;
}

MColor MFnDependencyNode::getColor(const char* attribute, MStatus* status,
                                   std::source_location caller) const {
    Node* node = GetNode(mObject);
    if (!Allow(node, status, MStatus::kFailure, caller))
        return {};
    const MVector color = (*node)[attribute].GetVector();
    // Attributes keep a color as three doubles. Alpha is not part of them; getEffColor() reads its
    // own from another attribute.
    return {float(color.x), float(color.y), float(color.z)};
}

MStatus MFnDependencyNode::setColor(const char* attribute, const MColor& value, std::source_location caller) {
    MStatus status;
    Node* node = GetNode(mObject);
    const bool isPossible = Allow(node, &status, MStatus::kFailure, caller);
    if (isPossible && !(*node)[attribute].SetVector({value.r, value.g, value.b}))
        status = MStatus::kNotAllowed;
    return status;
}

// Takes a path to the node itself or to the transform above it. A path to a transform fits a set
// for shapes when a child of the wanted kind lies below; the path is then made longer by that
// child.
bool MFnDagNode::attach(const MDagPath& path, MFn::Type kind, MStatus* status, std::source_location caller) {
    const OneCall call(caller);
    mPath = path;
    // Children are searched only if the node at the path does not fit itself. Auxiliary shapes are
    // passed over, so the first other shape of the kind is taken. If there is none, the path stays
    // and the check below fails.
    if (path.isValid() && !path.node().hasFn(kind))
        for (Node* child : path.get().GetNode()->GetChildren())
            if (child->Is(MFn::kShape) && child->Is(kind) && !(*child)["auxiliary"].GetNumber()) {
                mPath = MDagPath(path.get().GetChild(*child));
                break;
            }
    return attach(mPath.isValid() ? mPath.node() : MObject(), kind, status, caller);
}

// Makes a DAG node and attaches this set to it. The result is the top of what was made: the
// transform if one was needed, else the node. Callers that have to fill a new shape must therefore
// use mObject and not the result.
MObject MFnDagNode::createNode(const char* type, const MObject& parent, MStatus* status, bool wantTransform,
                               std::source_location caller) {
    Scene& scene = GetScene();
    const NodeType* known = FindNodeType(type);
    Node* above = GetNode(parent);
    // The type must be known and belong to the DAG. A null parent is fine, but one that was
    // deleted or is no DAG node is refused before anything is created.
    const bool isPossible = known && IsKindOf(known->kind, MFn::kDagNode) &&
                            (parent.isNull() || (above && above->IsAlive() && above->Is(MFn::kDagNode)));
    if (!Allow(isPossible, status, MStatus::kFailure, caller))
        return {};

    // A shape can't stand alone. It is called after its transform.
    Node* transform = nullptr;
    const bool isShape = IsKindOf(known->kind, MFn::kShape);
    // A shape gets a transform if the caller wants one, or if it would otherwise hang on nothing
    // or on the world. An existing transform as parent is used as it is.
    if (isShape && (wantTransform || !above || above->Is(MFn::kWorld)))
        above = transform = scene.CreateNode("transform", scene.MakeName(type), above);
    // The transform has to exist by now, since a shape takes its name from it: below "ball1" it
    // becomes "ball1Shape". Other nodes pass an empty name.
    Node* node = scene.CreateNode(type, isShape ? above->GetName() + "Shape" : "", above);
    mObject = MakeObject(node);
    // The path is set along with the object, so that getPath() and calls in world space do not use
    // the path of an earlier node.
    mPath = MDagPath(GetPath(*node));
    return MakeObject(transform ? transform : node);
}

MObject MFnDagNode::create(const MString& type, const MObject& parent, MStatus* status) {
    return createNode(type.asChar(), parent, status);
}

MStatus MFnDagNode::getPath(MDagPath& path) const {
    const OneCall call;
    MStatus status;
    Node* node = GetNode(mObject);
    if (Allow(node && node->IsAlive(), &status))
        path = mPath.isValid() ? mPath : MDagPath(GetPath(*node));
    return status;
}

MString MFnDagNode::fullPathName(MStatus* status) const {
    const OneCall call;
    MDagPath path;
    // getPath() has a status of its own, so its outcome is turned into a bool and reported through
    // the caller's.
    return Allow(bool(getPath(path)), status) ? path.fullPathName() : "";
}

MString MFnDagNode::partialPathName(MStatus* status) const {
    const OneCall call;
    MDagPath path;
    return Allow(bool(getPath(path)), status) ? path.partialPathName() : "";
}

unsigned MFnDagNode::parentCount(MStatus* status) const {
    const Node* node = GetNode(mObject);
    return Allow(node, status) ? unsigned(node->GetParents().size()) : 0;
}

MObject MFnDagNode::parent(unsigned index, MStatus* status) const {
    const Node* node = GetNode(mObject);
    // An index past the end fails and gives a null object; the && keeps the list from being asked
    // without a node.
    return Allow(node && index < node->GetParents().size(), status) ? MakeObject(node->GetParents()[index])
                                                                    : MObject();
}

unsigned MFnDagNode::childCount(MStatus* status) const {
    const Node* node = GetNode(mObject);
    return Allow(node, status) ? unsigned(node->GetChildren().size()) : 0;
}

MObject MFnDagNode::child(unsigned index, MStatus* status) const {
    const Node* node = GetNode(mObject);
    const bool isThere = node && index < node->GetChildren().size();
    return Allow(isThere, status) ? MakeObject(node->GetChildren()[index]) : MObject();
}

MObject MFnTransform::create(const MObject& parent, MStatus* status) {
    return createNode("transform", parent, status);
}

MVector MFnTransform::getVector(const char* attribute, MStatus* status, std::source_location caller) const {
    Node* node = GetNode(mObject);
    return Allow(node, status, MStatus::kFailure, caller) ? (*node)[attribute].GetVector() : MVector();
}

MStatus MFnTransform::setVector(const char* attribute, const MVector& value, std::source_location caller) {
    MStatus status;
    Node* node = GetNode(mObject);
    if (Allow(node, &status, MStatus::kFailure, caller) && !(*node)[attribute].SetVector(value))
        status = MStatus::kNotAllowed;
    return status;
}

MTransformationMatrix MFnTransform::transformation(MStatus* status) const {
    Node* node = GetNode(mObject);
    // Built from the node's local matrix, so parents have no part in it.
    return Allow(node, status) ? MTransformationMatrix(GetLocalMatrix(*node)) : MTransformationMatrix();
}

MVector MFnTransform::translation(MSpace::Space space, MStatus* status) const {
    const OneCall call;
    MDagPath path;
    // The place in the world is read from the matrix and so includes pivots and parents. Without a
    // path, and in other spaces, the answer is the plain "translate" attribute, which can differ
    // from the matrix once pivots play a part.
    if (space == MSpace::kWorld && getPath(path))
        return Allow(true, status) ? MTransformationMatrix(path.inclusiveMatrix()).translation() : MVector();
    return getVector("translate", status);
}

// The target can't be written to "translate" directly, because parents and pivots add to the place
// in the world. Only the difference is converted, and what they add stays out of it.
MStatus MFnTransform::setTranslation(const MVector& translation, MSpace::Space space) {
    const OneCall call;
    MDagPath path;
    MVector wanted = translation;
    if (space == MSpace::kWorld && getPath(path)) {
        // Move by what is missing, as the parent sees it.
        const MVector missing = translation - this->translation(space);
        // Under a parent scaled by 2, a node with translate 1 is at 2 in the world. To reach 6, 4
        // are missing, which is 2 for the parent, so translate becomes 3. As a vector, the
        // difference takes on the parent's rotation and scale but not its shift.
        wanted = this->translation(MSpace::kTransform) + missing * path.exclusiveMatrix().inverse();
    }
    return setVector("translate", wanted);
}

MStatus MFnTransform::getRotation(MEulerRotation& rotation) const {
    MStatus status;
    if (Allow(!mObject.isNull(), &status))
        rotation = tavo::GetRotation(*GetNode(mObject));
    return status;
}

// The node keeps its own rotation order. Angles given in another order are converted, so the
// numbers stored can differ from those passed in while the orientation is the same.
MStatus MFnTransform::setRotation(const MEulerRotation& rotation) {
    const OneCall call;
    MEulerRotation own;
    getRotation(own);
    return setVector("rotate", own.order == rotation.order ? rotation.asVector()
                                                           : rotation.reorder(own.order).asVector());
}

MStatus MFnTransform::setRotation(const double rotation[3], MTransformationMatrix::RotationOrder order) {
    const OneCall call;
    // Checked before the conversion, which would make an order out of whatever number it gets.
    if (order < MTransformationMatrix::kXYZ || order > MTransformationMatrix::kZYX)
        return MStatus::kFailure;
    return setRotation(MEulerRotation(rotation[0], rotation[1], rotation[2], ToEulerOrder(order)));
}

MStatus MFnTransform::getRotationQuaternion(double& x, double& y, double& z, double& w,
                                            MSpace::Space space) const {
    const OneCall call;
    MStatus status;
    MDagPath path;
    if (!Allow(bool(getPath(path)), &status))
        return status;
    // In world space this is the rotation of the whole matrix, parents included. In other spaces
    // it is the "rotate" attribute alone.
    const MQuaternion turn = space == MSpace::kWorld
                                 ? MTransformationMatrix(path.inclusiveMatrix()).rotation()
                                 : tavo::GetRotation(*GetNode(mObject)).asQuaternion();
    x = turn.x;
    y = turn.y;
    z = turn.z;
    w = turn.w;
    return status;
}

// The space is not looked at: the quaternion is taken as the node's own rotation. It passes
// through a matrix to be split into angles in the order that the node uses.
MStatus MFnTransform::setRotationQuaternion(double x, double y, double z, double w, MSpace::Space) {
    const OneCall call;
    MEulerRotation own;
    getRotation(own);
    return setVector("rotate", MEulerRotation(MQuaternion(x, y, z, w).asMatrix(), own.order).asVector());
}

MTransformationMatrix::RotationOrder MFnTransform::rotationOrder(MStatus* status) const {
    const OneCall call;
    MEulerRotation own;
    // Adds the 1 that ToEulerOrder() takes away.
    return Allow(bool(getRotation(own)), status) ? MTransformationMatrix::RotationOrder(own.order + 1)
                                                 : MTransformationMatrix::kInvalid;
}

// With reorder, the angles are converted so that the node keeps its orientation. Without it, the
// same three angles are applied in the new order, and the node may turn.
MStatus MFnTransform::setRotationOrder(MTransformationMatrix::RotationOrder order, bool reorder) {
    const OneCall call;
    MStatus status;
    const bool isOrder = order >= MTransformationMatrix::kXYZ && order <= MTransformationMatrix::kZYX;
    MEulerRotation old;
    // The old angles have to be read before the order changes; afterwards they would be taken in
    // the new one.
    if (!Allow(isOrder && getRotation(old), &status))
        return status;
    status = setNumber("rotateOrder", ToEulerOrder(order));
    // If the order could not be set, the angles stay too, as they would no longer fit the order in
    // force.
    if (status && reorder && ToEulerOrder(order) != old.order)
        status = setVector("rotate", old.reorder(ToEulerOrder(order)).asVector());
    return status;
}

MQuaternion MFnTransform::rotateOrientation(MSpace::Space, MStatus* status) const {
    Node* node = GetNode(mObject);
    // This is "rotateAxis", a rotation apart from "rotate", so getRotation() does not show it.
    return Allow(node, status) ? tavo::GetRotation(*node, "rotateAxis").asQuaternion() : MQuaternion();
}

MStatus MFnTransform::getScale(double scale[3]) const {
    MStatus status;
    const MVector value = getVector("scale", &status);
    // With the status in the condition, the caller's array stays untouched on failure.
    for (unsigned i = 0; status && i < 3; i++)
        scale[i] = value[i];
    return status;
}

MStatus MFnTransform::setScale(const double scale[3]) {
    return setVector("scale", {scale[0], scale[1], scale[2]});
}

// Moves a pivot. Under rotation or scale this shifts the object, and with balance the shift is
// made good by the attribute named in translation.
MStatus MFnTransform::setPivot(const char* pivot, const char* translation, const MPoint& point, bool balance,
                               std::source_location caller) {
    // Has to be read before the pivot is set, as it is the place to return to.
    const MVector before = transformation().translation();
    MStatus status = setVector(pivot, {point.x, point.y, point.z}, caller);
    // Translations of pivots work in the parent's space, as the place of the whole does.
    if (status && balance)
        status =
            setVector(translation, getVector(translation, nullptr) + before - transformation().translation());
    return status;
}

MPoint MFnTransform::rotatePivot(MSpace::Space, MStatus* status) const {
    return MPoint(getVector("rotatePivot", status));
}

MStatus MFnTransform::setRotatePivot(const MPoint& point, MSpace::Space, bool balance) {
    const OneCall call;
    return setPivot("rotatePivot", "rotatePivotTranslate", point, balance);
}

MPoint MFnTransform::scalePivot(MSpace::Space, MStatus* status) const {
    return MPoint(getVector("scalePivot", status));
}

MStatus MFnTransform::setScalePivot(const MPoint& point, MSpace::Space, bool balance) {
    const OneCall call;
    return setPivot("scalePivot", "rotatePivotTranslate", point, balance);
}

MVector MFnTransform::rotatePivotTranslation(MSpace::Space, MStatus* status) const {
    return getVector("rotatePivotTranslate", status);
}

MStatus MFnTransform::setRotatePivotTranslation(const MVector& translation, MSpace::Space) {
    return setVector("rotatePivotTranslate", translation);
}

MVector MFnTransform::scalePivotTranslation(MSpace::Space, MStatus* status) const {
    return getVector("scalePivotTranslate", status);
}

MStatus MFnTransform::setScalePivotTranslation(const MVector& translation, MSpace::Space) {
    return setVector("scalePivotTranslate", translation);
}

bool MFnTransform::isLimited(LimitType type, MStatus* status) const {
    Node* node = GetNode(mObject);
    // The element can be missing, and then the node has no such limit. That gives false with a
    // good status, unlike a missing node.
    Plug* limit = Allow(node, status) ? (*node)["#limit"].FindElement(type) : nullptr;
    return limit && limit->FindChild("#enabled")->GetNumber() != 0;
}

double MFnTransform::limitValue(LimitType type, MStatus* status) const {
    Node* node = GetNode(mObject);
    Plug* limit = Allow(node, status) ? (*node)["#limit"].FindElement(type) : nullptr;
    // 0 can be a real limit as well as the answer for none; isLimited() tells which.
    return limit ? limit->FindChild("#value")->GetNumber() : 0;
}

MObject MFnIkJoint::create(const MObject& parent, MStatus* status) {
    return createNode("joint", parent, status);
}

MStatus MFnIkJoint::getDegreesOfFreedom(bool& x, bool& y, bool& z) const {
    MStatus status;
    Node* node = GetNode(mObject);
    if (Allow(node, &status)) {
        // An axis is free if its number is not 0.
        const MVector free = (*node)["#freeAxis"].GetVector();
        x = free.x != 0;
        y = free.y != 0;
        z = free.z != 0;
    }
    return status;
}

MStatus MFnIkJoint::setDegreesOfFreedom(bool x, bool y, bool z) {
    MStatus status;
    Node* node = GetNode(mObject);
    if (!Allow(node, &status))
        return status;
    const double free[] = {double(x), double(y), double(z)};
    for (unsigned axis = 0; axis < 3; axis++) {
        Plug& known = (*node)["#freeAxis"].GetChild(axis);
        // An axis that stays free may be locked for another reason.
        if (known.GetNumber() == free[axis])
            continue;
        // The flag and the lock change together: an axis that is no longer free has its rotation
        // locked, and one that becomes free is unlocked. Setting the same freedom twice does
        // nothing the second time.
        known.Store(free[axis]);
        (*node)["rotate"].GetChild(axis).isLocked = !free[axis];
    }
    return status;
}

MStatus MFnIkJoint::getZelJointName(MString& name) const {
    MStatus status;
    Node* node = GetNode(mObject);
    const std::string known = node ? (*node)["#zelJointName"].GetText() : "";
    // A joint without this name counts as a failure, and the caller's string is left as it was.
    if (Allow(!known.empty(), &status))
        name = known;
    return status;
}

namespace {

// Follows the connection into an attribute back to the node it comes from. Fails for a null object
// and for an attribute without a connection. An instanced source has several paths, of which this
// gives one.
MStatus GetSourcePath(const MObject& node, const char* attribute, MDagPath& path) {
    Plug* source = node.isNull() ? nullptr : (*GetNode(node))[attribute].GetSource();
    return source ? MDagPath::getAPathTo(MakeObject(&source->GetNode()), path) : MStatus::kFailure;
}

} // namespace

// Builds a handle and its effector and links them with the two joints. The function set ends up on
// the handle; the effector is reached through getEffector().
MObject MFnIkHandle::create(const MDagPath& startJoint, const MDagPath& endJoint, MStatus* status) {
    const OneCall call;
    const bool isPossible = startJoint.isValid() && endJoint.isValid() &&
                            startJoint.node().hasFn(MFn::kTransform) &&
                            endJoint.node().hasFn(MFn::kTransform);
    if (!Allow(isPossible, status))
        return {};

    Scene& scene = GetScene();
    Node& end = *GetNode(endJoint);
    // The effector becomes a sibling of the end joint. Sharing a parent, both measure "translate"
    // in the same space, which is why the values can be connected directly below.
    Node& effector = *scene.CreateNode("ikEffector", "", end.GetParents().front());
    const MObject object = createNode("ikHandle", MObject(), status);
    Node& handle = *GetNode(object);

    // The first connection makes the effector follow the end joint. The others carry no values
    // that matter here but record who belongs to whom: getStartJoint() and getEffector() read them
    // from the handle's side, and the last one leads from the effector back to the handle.
    scene.Connect(end["translate"], effector["translate"]);
    scene.Connect((*GetNode(startJoint))["message"], handle["startJoint"]);
    scene.Connect(effector["message"], handle["effector"]);
    scene.Connect(handle["message"], effector["handle"]);
    // The handle was made without a parent, so its "translate" is a place in the world and can
    // take that of the end joint as it is.
    handle["translate"].SetVector(MTransformationMatrix(endJoint.inclusiveMatrix()).translation());
    return object;
}

MStatus MFnIkHandle::getStartJoint(MDagPath& path) const {
    const OneCall call;
    MStatus status;
    return Allow(true, &status) ? GetSourcePath(mObject, "startJoint", path) : status;
}

MStatus MFnIkHandle::getEffector(MDagPath& path) const {
    const OneCall call;
    MStatus status;
    return Allow(true, &status) ? GetSourcePath(mObject, "effector", path) : status;
}

MObject MFnIkHandle::solver(MStatus* status) const {
    Node* node = GetNode(mObject);
    Plug* source = node ? (*node)["solver"].GetSource() : nullptr;
    // A handle without a solver counts as a failure, just like a missing node.
    return Allow(source, status) ? MakeObject(&source->GetNode()) : MObject();
}

MStatus MFnIkHandle::setSolver(const MObject& solver) {
    MStatus status;
    Node* node = GetNode(mObject);
    // Solvers of other kinds are refused before a connection is tried; a connection that the scene
    // turns down gives kNotAllowed instead.
    const bool isSolver = solver.hasFn(MFn::kIkSingleChainSolver) || solver.hasFn(MFn::kIkRotatePlaneSolver);
    if (Allow(node && isSolver, &status) &&
        !GetScene().Connect((*GetNode(solver))["message"], (*node)["solver"], true))
        status = MStatus::kNotAllowed;
    return status;
}

MObject MFnZelEffector::create(const MObject& parent, MStatus* status) {
    return createNode("zelEffector", parent, status);
}

MStatus MFnZelEffector::getEffColor(float& r, float& g, float& b, float& a) const {
    const OneCall call;
    MStatus status;
    const MColor color = getColor("#effColor", &status);
    // The four values are written only if the color could be read. Alpha comes from the same node,
    // which is known to exist by then, so its status is not asked for.
    if (status) {
        r = color.r;
        g = color.g;
        b = color.b;
        a = float(getNumber("#effAlpha", nullptr));
    }
    return status;
}

MVector MFnZelEffector::pivotOffset(MStatus* status) const {
    Node* node = GetNode(mObject);
    return Allow(node, status) ? (*node)["pivotOffset"].GetVector() : MVector();
}

MStatus MFnZelEffector::getAuxEffectors(MDagPathArray& effectors) const {
    MStatus status;
    effectors.clear();
    Node* node = GetNode(mObject);
    if (!Allow(node, &status))
        return status;
    Plug& pivots = (*node)["pivots"];
    // Indices can have gaps, so the existing ones are visited. An element without a connection
    // adds nothing: with elements 0, 2 and 5 and nothing linked to 2, the result has two paths,
    // and places in it are not indices of "pivots".
    for (const int index : pivots.GetIndices())
        if (Plug* source = pivots.FindElement(index)->GetSource())
            effectors.append(MDagPath(GetPath(source->GetNode())));
    return status;
}

MVector MFnCamera::upDirection(MSpace::Space space, MStatus* status) const {
    const OneCall call;
    MDagPath path;
    if (!Allow(bool(getPath(path)), status))
        return {};
    const MVector up(0, 1, 0);
    // A camera's own up is the y axis. As a vector it is turned by the matrix but not moved, and
    // normal() takes out the scale of parents.
    return space == MSpace::kWorld ? (up * path.inclusiveMatrix()).normal() : up;
}

// Returns the light itself, as createNode() left it in mObject, and not the transform that may
// have been made above it.
MObject MFnLight::createLight(const char* type, const MObject& parent, bool wantTransform, MStatus* status,
                              std::source_location caller) {
    createNode(type, parent, status, wantTransform, caller);
    return mObject;
}

// A shader is no DAG node, so the scene makes it directly, without a parent or a path.
MObject MFnPhongShader::create(bool addToList, MStatus* status) {
    if (!Allow(true, status))
        return {};
    Scene& scene = GetScene();
    Node& shader = *scene.CreateNode("phong");
    // A scene without this list is no failure; the shader is then made but not listed.
    Node* list = addToList ? scene.Find("defaultShaderList1") : nullptr;
    if (list)
        scene.Connect(shader["message"], (*list)["shaders"]);
    mObject = MakeObject(&shader);
    return mObject;
}
