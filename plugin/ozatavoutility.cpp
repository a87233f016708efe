/*
 * Gathers helpers that imports and exports share: the skeleton kind kept on a joint, the search
 * for a record below a root, unit ratios, searches through the host's connections, and the
 * handling of names. They keep no state of their own; what they remember is in the host's nodes.
 * The searches answer with a flag and pass the node through a reference, while the name helpers
 * mostly return new texts.
 */
#include "plugin/ozatavoutility.h"

#include "host/api/mfnanimcurve.h"
#include "host/api/mfnattribute.h"
#include "plugin/ozatavohostfunctions.h"

#include <algorithm>
#include <cstring>
#include <iterator>

// The kind of skeleton node.

/// Makes the hidden attribute for a node that lacks it.
static MStatus AddTarnselAttribute(MFnDependencyNode& node) {
    const auto check = [](const MStatus& status) { DebugCheckStatus(status, "QmGetTarnselAttribute"); };
    MStatus status;
    MFnNumericAttribute attribute;
    // The default of 0 is also what QmGetTarnselID answers for a node without the attribute.
    const MObject object = attribute.create(kTarnselAttribute, "ozaID", MFnNumericData::kShort, 0, &status);
    DebugCheckStatus(status, "QmGetTarnselAttribute : Create attribute fail.");
    check(attribute.setConnectable(false));
    // Lets the value be saved with the host's scene, so that a later session can still export it.
    check(attribute.setStorable(true));
    check(attribute.setHidden(true));

    // Adds the attribute to this one node and not to all nodes of its type.
    status = node.addAttribute(object, MFnDependencyNode::kLocalDynamicAttr);
    DebugCheckStatus(status, "QmSetTarnselID : Add Tarnsel attribute fail.");
    return status;
}

void QmSetTarnselID(const MObject& object, int id) {
    MStatus status;
    MFnDependencyNode node(object, &status);
    DebugCheckStatus(status, "QmSetTarnselID : find Dependency node of object");
    if (status.error())
        return;

    // Called for its status alone: the attribute is added only where it is missing, so writing a
    // second id reuses the first attribute.
    node.attribute(kTarnselAttribute, &status);
    if (status.error() && AddTarnselAttribute(node).error())
        return;
    MPlug plug = node.findPlug(kTarnselAttribute, &status);
    DebugCheckStatus(status, "QmSetTarnselID : Cannot find Plug.");
    if (!status.error())
        DebugCheckStatus(plug.setValue(id), "QmSetTarnselID : Set value fail.");
}

int QmGetTarnselID(const MObject& object) {
    MStatus status;
    const MFnDependencyNode node(object, &status);
    DebugCheckStatus(status, nullptr);
    const MPlug plug = node.findPlug(kTarnselAttribute, &status);
    int id = 0;
    // A missing attribute is an ordinary case and gives 0, as does a plug that can't be read.
    return !status.error() && plug.getValue(id) ? id : 0;
}

// Records.

OzaTavoNode* GetOzaNodeFromDagPath(OzaTavoNode* root, const MDagPath* path) {
    if (!root || !path)
        return nullptr;
    const auto& manager = static_cast<const OzaTavoSdkManager&>(root->GetSdkManager());
    OzaTavoNode* found = manager.FindOzaTavoNodeFromDagPath(*path);
    // Climbs from the record to its parents until it meets the root. It starts at the record
    // itself, so the root's own path is accepted; a record in another branch runs out of parents
    // and gives null.
    for (const ozaplugins_200602::KOzaNode* above = found; above; above = above->GetParent())
        if (above == root)
            return found;
    return nullptr;
}

// Units.

double OzaTavoUtility::DistanceUnitRatio() {
    // Gives 2.54 when the user interface works in inches, and 1 for centimetres.
    return MDistance(1, MDistance::uiUnit()).as(MDistance::kCentimeters);
}

// Gives 24 when the host counts time in frames of 24 a second.
double OzaTavoUtility::TimeUnitRatio() { return MTime(1, MTime::kSeconds).as(MTime::uiUnit()); }

// What drives a node.

bool OzaTavoUtility::IsUserNumber(const MFnDependencyNode& node, const MPlug& plug) {
    const MObject attribute = plug.attribute();
    // A child such as the X of a vector is judged by its compound, since that is what the user
    // added. A plain attribute has no parent and is judged by itself.
    const MObject compound = MFnAttribute(attribute).parent();
    return (attribute.hasFn(MFn::kNumericAttribute) || attribute.hasFn(MFn::kEnumAttribute)) &&
           node.attributeClass(compound.isNull() ? attribute : compound) ==
               MFnDependencyNode::kLocalDynamicAttr;
}

bool OzaTavoUtility::IsUserPropertiesAnimated(const MFnTransform& transform) {
    MPlugArray connected;
    transform.getConnections(connected);
    // A curve without keys doesn't count. It is looked for only on plugs that pass the first test.
    return std::any_of(connected.begin(), connected.end(), [&](const MPlug& plug) {
        return IsUserNumber(transform, plug) && FindAnimCurve(plug).numKeys() > 0;
    });
}

bool OzaTavoUtility::GetDependencyOfThisType(const MObject& start, MFn::Type type, MObject& result,
                                             MItDependencyGraph::Direction direction, MFn::Type filter) {
    // Breadth first makes the first match the nearest one. Depth first could return a distant node
    // from the first branch.
    MItDependencyGraph iterator(start, filter, direction, MItDependencyGraph::kBreadthFirst,
                                MItDependencyGraph::kPlugLevel);
    for (; !iterator.isDone(); iterator.next()) {
        const MObject node = iterator.thisNode();
        if (node.hasFn(type)) {
            result = node;
            return true;
        }
    }
    return false;
}

bool OzaTavoUtility::GetDependencyOfThisTypeAndName(const MObject& start, MFn::Type type, const char* name,
                                                    MObject& result, MItDependencyGraph::Direction direction,
                                                    MFn::Type filter) {
    return GetDependencyOfThisType(start, type, result, direction, filter) &&
           MFnDependencyNode(result).name() == name;
}

// Names.

OzaTavoUtility::KString OzaTavoUtility::Replace(const char* text, const char* pattern,
                                                const char* replacement) {
    const std::size_t length = std::strlen(pattern);
    KString result;
    // An empty pattern would match at the same place forever, so it ends the loop at once and the
    // text comes back unchanged. The search goes on behind each match and never looks into a
    // replacement: "a|b|c" becomes "a / b / c".
    while (const char* found = length > 0 ? std::strstr(text, pattern) : nullptr) {
        result += KString(text, static_cast<int>(found - text));
        result += replacement;
        text = found + length;
    }
    return result += text;
}

bool OzaTavoUtility::GetStringBetweenToken(KString& text, char start, char end) {
    const int from = text.Find(start);
    if (from < 0)
        return false;
    // Starts one further on, so that the same character can serve as start and end. Without an end
    // the rest is kept: "x|ab" gives "|ab".
    const int to = text.Find(end, from + 1);
    text = to < 0 ? text.Mid(from) : text.Mid(from, to - from);
    return true;
}

bool OzaTavoUtility::IsCameraNameReserved(const char* name) {
    constexpr const char* kReservedNames[] = {
        "persp",
        "top",
        "front",
        "side",
        "perspShape",
        "topShape",
        "frontShape",
        "sideShape",
        "Producer Perspective",
        "Producer Top",
        "Producer Front",
        "Producer Right",
    };
    // Only the exact name counts, including its case: "persp1" is not reserved.
    return std::any_of(std::begin(kReservedNames), std::end(kReservedNames),
                       [name](const char* reserved) { return std::strcmp(name, reserved) == 0; });
}

OzaTavoUtility::KString OzaTavoUtility::MakeReadablePath(const MDagPath* path) {
    constexpr int kLongest = 180;
    if (!path)
        return "";
    const KString text = MakeItReadable(path->fullPathName().asChar());
    // The length is measured with the separators already widened. A longer text becomes 87 + 5 +
    // 88 = 180 characters, just the limit.
    return text.GetLen() <= kLongest ? text : text.Left(87) + " ... " + text.Right(88);
}

OzaTavoUtility::KString OzaTavoUtility::MakeItReadable(const KString& text) {
    // The bar that starts a full path is replaced as well: "|a|b" gives " / a / b".
    return Replace(text, "|", " / ");
}

OzaTavoUtility::KString OzaTavoUtility::MakeShapeName(const MPlug& weight, const OzaTavoNode& node) {
    const KString name = weight.name().asChar();
    // Only a match at the very start counts. For a node "face", "face.w" becomes "sface.w", while
    // "myface.w" stays as it is.
    return name.Find(node.GetNameWithoutNameSpacePrefix()) == 0 ? KString("s") + name : name;
}
