/*
 * Helpers between the plug-in and the host's scene: they gather the nodes an export needs, find
 * nodes by path, copy matrices and channel values, look for animation curves, cut connections and
 * make attributes. The gathering works on two lists that the caller owns and passes to each call.
 * AddRequiredNodesToSelection first lists a node with its ancestors and descendants, then follows
 * incoming connections from the newly listed entries, which may list further nodes whose own
 * inputs are followed in turn. The remaining functions keep no state between calls.
 */
#include "plugin/ozatavohostfunctions.h"

#include "host/api/mfnattribute.h"
#include "host/api/mfndata.h"
#include "host/api/mglobal.h"
#include "host/api/miterators.h"

#include <algorithm>
#include <string>

namespace {

const MString kRotateAxis[] = {"rotateAxisX", "rotateAxisY", "rotateAxisZ"};
const MString kJointOrient[] = {"jointOrientX", "jointOrientY", "jointOrientZ"};

/// Prints a failure and answers whether the call went well.
bool Check(const MStatus& status) {
    DebugCheckStatus(status, nullptr);
    return !status.error();
}

// The name alone does not decide: a node called "world" that has a parent is an ordinary node.
bool IsWorld(const MObject& node) {
    const MFnDagNode dagNode(node);
    return node.hasFn(MFn::kDagNode) && dagNode.parentCount() == 0 && dagNode.name() == "world";
}

// A query that fails is printed and counts as not listed.
bool Contains(const MSelectionList& list, const MObject& node) {
    MStatus status;
    const bool hasItem = list.hasItem(node, &status);
    return Check(status) && hasItem;
}

/// Adds a node that is wanted for its own sake.
void AddWanted(const MObject& node, MSelectionList& selectionList, MSelectionList& addedParentsList) {
    // A new node is appended. One listed so far as an added parent is promoted by leaving
    // addedParentsList, while its place in selectionList stays. One already wanted is left alone,
    // so repeated calls make no duplicates.
    if (!Contains(selectionList, node))
        Check(selectionList.add(node));
    else if (Contains(addedParentsList, node))
        Check(addedParentsList.remove(node));
}

/// Whether a node is the other one or lies below it.
bool IsInSubtree(const MObject& node, const MObject& root) {
    // Climbs from the node through all its parents, since an instanced node has several. For c
    // below b below a and the root a, it visits c, b and a, then answers true.
    MObjectArray waiting{node};
    while (waiting.length() > 0) {
        const MObject each = waiting[waiting.length() - 1];
        if (each == root)
            return true;
        waiting.remove(waiting.length() - 1);
        const MFnDagNode dagNode(each);
        for (unsigned i = 0; i < dagNode.parentCount(); ++i)
            waiting.append(dagNode.parent(i));
    }
    return false;
}

/// Whether a node is listed with all below it.
bool IsComplete(const MObject& node, const MSelectionList& selectionList,
                const MSelectionList& addedParentsList) {
    // Walks down from the node and gives up at the first one that is absent or only an added
    // parent.
    MObjectArray waiting{node};
    while (waiting.length() > 0) {
        const MObject each = waiting[waiting.length() - 1];
        waiting.remove(waiting.length() - 1);
        if (!Contains(selectionList, each) || Contains(addedParentsList, each))
            return false;
        // What is wanted for its own sake came with all below it, unless it was the bearer of a wanted shape.
        const MFnDagNode dagNode(each);
        MObjectArray children;
        bool isBearer = false;
        for (unsigned i = 0; i < dagNode.childCount(); ++i) {
            children.append(dagNode.child(i));
            isBearer = isBearer || !children[i].hasFn(MFn::kTransform);
        }
        // A node without a child of another kind than a transform ends its branch here, as its
        // descendants were listed along with it. A bearer may have been listed by
        // AddParentToSelection for one shape alone, so each of its children has to be checked.
        for (unsigned i = 0; isBearer && i < children.length(); ++i)
            waiting.append(children[i]);
    }
    return true;
}

/// The nodes that feed any plug of a node.
MObjectArray GetFeedingNodes(const MObject& node) {
    // Only incoming connections count. A node that feeds several plugs appears once for each, so
    // the caller has to cope with duplicates.
    MObjectArray nodes;
    MPlugArray plugs;
    MFnDependencyNode(node).getConnections(plugs);
    for (const MPlug& plug : plugs) {
        MPlugArray sources;
        plug.connectedTo(sources, true, false);
        for (const MPlug& source : sources)
            nodes.append(source.node());
    }
    return nodes;
}

/// Finds the first path, from the top of the hierarchy down, that the function gives that name.
bool FindPath(const MString& name, MString (MDagPath::*getName)(MStatus*) const, MDagPath& path) {
    // Breadth-first order means that the match nearest the top wins. A path that cannot be read is
    // printed and passed over, and the output path stays untouched when nothing matches.
    MStatus status;
    MItDag iterator(MItDag::kBreadthFirst, MFn::kDagNode, &status);
    if (status.error()) {
        status.perror("MItDag constructor");
        return false;
    }
    for (; !iterator.isDone(); iterator.next()) {
        MDagPath candidate;
        status = iterator.getPath(candidate);
        if (status.error())
            status.perror("MItDag::getPath");
        else if ((candidate.*getName)(nullptr) == name) {
            path = candidate;
            return true;
        }
    }
    return false;
}

bool Disconnect(const MPlug& source, const MPlug& destination) {
    // The modifier only records the disconnection; doIt carries it out, and is not tried when
    // recording failed.
    MDGModifier modifier;
    return !modifier.disconnect(source, destination).error() && !modifier.doIt().error();
}

/// Makes an attribute with limits on its value or, for a compound, on each component.
template <typename Attribute, typename... Arguments>
MObject CreateLimited(double min, double max, const Arguments&... arguments) {
    // The limits come after create because the function set has no attribute to work on before
    // that.
    Attribute attribute;
    const MObject object = attribute.create(arguments...);
    attribute.setMin(min);
    attribute.setMax(max);
    return object;
}

} // namespace

void DebugCheckStatus(const MStatus& status, const char* message) {
    if (!status.error())
        return;
    status.perror(status.errorString());
    if (message)
        status.perror(message + MString(" \n \n"));
}

void AddRequiredNodesToSelection(const MObject& node, MSelectionList& selectionList,
                                 MSelectionList& addedParentsList) {
    // What earlier calls listed has its history already.
    const unsigned start = selectionList.length();
    // The listing comes before the history because the new entries are where the search begins.
    // With 5 nodes listed beforehand, it starts at index 5.
    collectSelectedNodes(node, selectionList, addedParentsList);
    collectHistoryNodes(selectionList, addedParentsList, start);
}

void collectSelectedNodes(const MObject& node, MSelectionList& selectionList,
                          MSelectionList& addedParentsList) {
    // The world is kept out because its descendants are the whole scene.
    if (node.isNull() || IsWorld(node))
        return;
    AddParentToSelection(node, selectionList, addedParentsList);
    AddWanted(node, selectionList, addedParentsList);

    MItDag iterator;
    // A node outside the hierarchy has no descendants to visit and is listed by itself.
    if (!node.hasFn(MFn::kDagNode) || !Check(iterator.reset(node)))
        return;
    // Includes nodes that lie in the underworld of a shape, such as curves on a surface.
    iterator.traverseUnderWorld(true);
    // The iterator starts on the node itself, which is listed already, hence the step before the
    // first test.
    for (iterator.next(); !iterator.isDone(); iterator.next()) {
        const MObject descendant = iterator.currentItem();
        AddWanted(descendant, selectionList, addedParentsList);
        // A shared shape needs all its parents, and so does a transform with several instances.
        const bool isInstanced =
            descendant.hasFn(MFn::kTransform) && MFnDagNode(descendant).parentCount() > 1;
        if (isInstanced || descendant.apiType() == MFn::kSharedShape)
            AddParentToSelection(descendant, selectionList, addedParentsList);
    }
}

void collectHistoryNodes(MSelectionList& selectionList, MSelectionList& addedParentsList, unsigned start) {
    // What is added stands at the end of the list, and its own history is looked at in turn.
    MSelectionList done;
    // The length is read anew each round because the body appends. Entries are never removed from
    // selectionList, so the index stays valid.
    for (unsigned i = start; i < selectionList.length(); ++i) {
        MObject node;
        if (!Check(selectionList.getDependNode(i, node)))
            continue;
        for (const MObject& feeding : GetFeedingNodes(node)) {
            // A parent always feeds its own subtree, by its scale for one; that makes it no more than a
            // parent. One that feeds another node is needed with all below it, even when it is listed
            // already.
            const bool isParent = Contains(selectionList, feeding) && IsInSubtree(node, feeding);
            // A mere parent is not marked as done, because it may feed a node elsewhere later on
            // and is then needed in full. Feeding nodes that are marked are not taken up again, so
            // two nodes that feed each other do not keep the search going.
            if (isParent || Contains(done, feeding))
                continue;
            Check(done.add(feeding));
            // The test spares another walk through a subtree that is fully listed. An added parent
            // fails it and is promoted by the call.
            if (!IsComplete(feeding, selectionList, addedParentsList))
                collectSelectedNodes(feeding, selectionList, addedParentsList);
        }
    }
}

void AddParentToSelection(const MObject& node, MSelectionList& selectionList,
                          MSelectionList& addedParentsList) {
    // Climbs level by level. For a shape s below c, b and a, the transform c becomes wanted, while
    // b and a become added parents. Starting from the transform c instead, b and a are again only
    // added parents.
    MObjectArray waiting{node};
    while (waiting.length() > 0) {
        const MObject child = waiting[waiting.length() - 1];
        waiting.remove(waiting.length() - 1);
        const MFnDagNode dagNode(child);
        for (unsigned i = 0; i < dagNode.parentCount(); ++i) {
            const MObject parent = dagNode.parent(i);
            if (parent.isNull() || IsWorld(parent))
                continue;

            // The bearer of a wanted shape is wanted itself; other parents only hold the hierarchy together.
            const bool isNew = !Contains(selectionList, parent);
            if (!child.hasFn(MFn::kTransform))
                AddWanted(parent, selectionList, addedParentsList);
            else if (isNew && Check(selectionList.add(parent)))
                Check(addedParentsList.add(parent));
            // A parent listed before had its own ancestors gathered then, so the climb stops
            // there. isNew has to be read before the parent is added, or no climb would get past
            // the first level.
            if (isNew)
                waiting.append(parent);
        }
    }
}

bool ExtractPath(const MString& name, MDagPath& path) {
    // A leading bar marks a full name: "|a|b" is compared with full paths, "b" with partial ones.
    // An empty name takes the partial branch.
    return name.asChar()[0] == '|' ? ExtractFullPath(name, path) : ExtractPartialPath(name, path);
}

bool ExtractFullPath(const MString& name, MDagPath& path) {
    return FindPath(name, &MDagPath::fullPathName, path);
}

bool ExtractPartialPath(const MString& name, MDagPath& path) {
    return FindPath(name, &MDagPath::partialPathName, path);
}

bool ConvertMatrixTavoToOZA(const MTransformationMatrix& source, double matrix[4][4]) {
    const MMatrix rows = source.asMatrix();
    // Copies all 16 numbers in one run, row after row and without transposing, so element [3][0]
    // is number 12 counted from 0. This needs the rows to lie one behind the other on both sides.
    std::copy_n(rows[0], 16, matrix[0]);
    return true;
}

bool ConvertMatrixOZAToTavo(const double matrix[4][4], MTransformationMatrix& target) {
    // The target is replaced as a whole; nothing it held before is merged in.
    target = MTransformationMatrix(MMatrix(matrix));
    return true;
}

bool ExtractWorldMatrix(const MFnTransform& transform, MMatrix& matrix) {
    const auto succeeded = [](const MStatus& status, const char* step) {
        if (status.error())
            status.perror(MString("ownerEmitter::getWorldPosition: get ") + step);
        return !status.error();
    };

    // Reads element 0 of the plug, which belongs to the first instance. For a transform with
    // several parents, the matrices of the other instances are not considered.
    MObject value;
    if (!succeeded(transform.findPlug("worldMatrix")[0].getValue(value), "matrixObject"))
        return false;
    MStatus status;
    const MFnMatrixData data(value, &status);
    if (!succeeded(status, "worldMatrixData"))
        return false;
    const MMatrix world = data.matrix(&status);
    if (!succeeded(status, "worldMatrix"))
        return false;
    // Written only after every step has succeeded, so on false the caller's matrix is unchanged.
    matrix = world;
    return true;
}

void GetAttributeVector(const MFnTransform& transform, const MString names[3], MPoint& point) {
    // Clearing comes first, so a transform without joint orient plugs gives 0, 0, 0 and not what
    // the point held before.
    point = MPoint();
    double* const values[] = {&point.x, &point.y, &point.z};
    for (int i = 0; i < 3; ++i) {
        MStatus status;
        const MPlug plug = transform.findPlug(names[i], &status);
        if (!status.error())
            plug.getValue(*values[i]);
    }
}

void SetAttributeVector(const MFnTransform& transform, const MString names[3], const MPoint& point) {
    const double values[] = {point.x, point.y, point.z};
    for (int i = 0; i < 3; ++i) {
        MStatus status;
        MPlug plug = transform.findPlug(names[i], &status);
        if (!status.error())
            plug.setValue(values[i]);
    }
}

void GetTavoRotateAxis(const MFnTransform& transform, MPoint& point) {
    GetAttributeVector(transform, kRotateAxis, point);
}

void SetTavoRotateAxis(const MFnTransform& transform, const MPoint& point) {
    SetAttributeVector(transform, kRotateAxis, point);
}

void GetTavoJointOrient(const MFnTransform& transform, MPoint& point) {
    GetAttributeVector(transform, kJointOrient, point);
}

void SetTavoJointOrient(const MFnTransform& transform, const MPoint& point) {
    SetAttributeVector(transform, kJointOrient, point);
}

MFnAnimCurve FindAnimCurve(const MPlug& plug, MStatus* status) {
    // An attribute in a character is fed by the character node, and the curve feeds the
    // character's plug instead. The search therefore moves one connection upstream in that case.
    // Looking at the first source is enough, since a plug has at most one incoming connection.
    MPlugArray sources;
    const bool isInCharacter =
        plug.connectedTo(sources, true, false) && sources[0].node().hasFn(MFn::kCharacter);
    return MFnAnimCurve(isInCharacter ? sources[0] : plug, status);
}

bool IsTransformAnimated(const MFnTransform& transform) {
    for (const char* channel : {"translate", "rotate", "scale"})
        for (const char* axis : {"X", "Y", "Z"}) {
            MStatus status;
            const MPlug plug = transform.findPlug(MString(channel) + axis, &status);
            // Tries up to nine plugs, translateX to scaleZ, and stops at the first curve with a
            // key. A curve without keys does not count.
            if (!status.error() && FindAnimCurve(plug).numKeys() > 0)
                return true;
        }
    return false;
}

bool DisconnectAllSource(const MPlug& plug) {
    // The connections are copied into an array first, so cutting them does not disturb the loop.
    // It stops at the first failure, which leaves the later ones connected. A plug without
    // connections gives true.
    MPlugArray sources;
    plug.connectedTo(sources, true, false);
    return std::all_of(sources.begin(), sources.end(),
                       [&](const MPlug& source) { return Disconnect(source, plug); });
}

bool DisconnectAllDestination(const MPlug& plug) {
    // The same in the other direction: here the plug is the source of each connection to be cut.
    MPlugArray destinations;
    plug.connectedTo(destinations, false, true);
    return std::all_of(destinations.begin(), destinations.end(),
                       [&](const MPlug& destination) { return Disconnect(plug, destination); });
}

bool IsIDPlugged(const MPlug& plug, const MTypeId& id, bool asDestination, bool asSource) {
    MPlugArray others;
    // With both flags set, a match on either side is enough.
    plug.connectedTo(others, asDestination, asSource);
    return std::any_of(others.begin(), others.end(),
                       [&](const MPlug& other) { return MFnDependencyNode(other.node()).typeId() == id; });
}

// No node is named in the command, so the current selection is baked. A start of 1 and an end of
// 24 give the range "1:24". The numbers are in the unit each MTime carries and go in without
// conversion.
MStatus BakeSelection(const MTime& start, const MTime& end) {
    return MGlobal::executeCommand(MString("bakeResults -simulation true -t \"") + start.value() + ":" +
                                   end.value() + "\"\n");
}

// This too acts on the current selection. Curves not driven by time, such as driven keys, are left
// in place.
MStatus DeleteSelectedChannels() {
    return MGlobal::executeCommand(
        "delete -channels -unitlessAnimationCurves false -hierarchy 0 -controlPoints 0 -shape 0");
}

void SpaceRemover(const MString& in, MString& out) {
    std::string text = in.asChar();
    // Only the space character goes; tabs and line breaks stay. With "x" in out, "a b" makes it
    // "xab".
    std::erase(text, ' ');
    out += MString(text);
}

MObject CreateDoubleAttribute(const MString& longName, const MString& shortName, double def, double min,
                              double max) {
    return CreateLimited<MFnNumericAttribute>(min, max, longName, shortName, MFnNumericData::kDouble, def);
}

MObject CreateDoubleVectorAttribute(const MString& longName, const MString& shortName, double def, double min,
                                    double max) {
    const MObject object =
        CreateLimited<MFnNumericAttribute>(min, max, longName, shortName, MFnNumericData::k3Double);
    // create takes a single number as default, so the three components get theirs afterwards,
    // through a second function set on the same attribute.
    MFnNumericAttribute(object).setDefault(def, def, def);
    return object;
}

MObject CreateDegreeAttribute(const MString& longName, const MString& shortName, double def, double min,
                              double max) {
    // Angle attributes take plain numbers as radians, so the default and both limits are
    // converted: 180 becomes about 3.14159.
    const auto radians = [](double degrees) {
        return MAngle(degrees, MAngle::kDegrees).as(MAngle::kRadians);
    };
    return CreateLimited<MFnUnitAttribute>(radians(min), radians(max), longName, shortName,
                                           MFnUnitAttribute::kAngle, radians(def));
}

MObject CreateSecondAttribute(const MString& longName, const MString& shortName, double def, double min,
                              double max) {
    // Unlike degrees, the numbers are passed on as they are, and the same goes for centimeters
    // below.
    return CreateLimited<MFnUnitAttribute>(min, max, longName, shortName, MFnUnitAttribute::kTime, def);
}

MObject CreateCentimeterAttribute(const MString& longName, const MString& shortName, double def, double min,
                                  double max) {
    return CreateLimited<MFnUnitAttribute>(min, max, longName, shortName, MFnUnitAttribute::kDistance, def);
}

MObject CreateBoolAttribute(const MString& longName, const MString& shortName, bool def) {
    return MFnNumericAttribute().create(longName, shortName, MFnNumericData::kBoolean, def);
}

MObject CreateEnumAttribute(const MString& longName, const MString& shortName, const MStringArray& fields,
                            int def) {
    MFnEnumAttribute attribute;
    const MObject object = attribute.create(longName, shortName, static_cast<short>(def));
    // Each field's value is its position, so def is an index into fields: 1 picks the second name.
    // Reordering the names changes what a stored number means.
    for (unsigned i = 0; i < fields.length(); ++i)
        attribute.addField(fields[i], static_cast<short>(i));
    return object;
}
