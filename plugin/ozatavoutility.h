#pragma once

#include "host/api/mfnnode.h"
#include "host/api/miterators.h"
#include "kbaselib/kmatrix.h"
#include "kbaselib/kstring.h"
#include "kbaselib/kxmatrix.h"
#include "plugin/ozatavosdkmanager.h"

class MDGModifier;

// The kind of skeleton node that a host joint was made from: an import writes it into a hidden attribute of
// the joint, and an export reads it there. 0 when nothing was written.
inline constexpr char kTarnselAttribute[] = "tarnselTypeID";
void QmSetTarnselID(const MObject& node, int id);
int QmGetTarnselID(const MObject& node);

/// Stands for an empty text in files, whose lists keep none.
inline constexpr char kEmptyText[] = "dummy";

/// A rotation alone, from angles in degrees.
inline ozaplugins_200602::KOzaXMatrix MakeRotation(const ozaplugins_200602::KOzaVector4& angles) {
    return {{}, angles, {1, 1, 1, 0}};
}

/// The record of a host node, when it is the root or stands below it; else null.
OzaTavoNode* GetOzaNodeFromDagPath(OzaTavoNode* root, const MDagPath* path);

/// The logical index of a node among the members of the first pose that lists it, or -1. On request, only
/// bind poses count.
int GetIndexOfPlugInDagPose(const MObject& node, MObject& pose, bool bindPoseOnly);

/// What exports and imports ask of host nodes, and do with them. Nothing here stops its caller: what fails is
/// answered by false, 0 or a status, and changes nothing. Whether a transform is animated tells
/// IsTransformAnimated (ozatavohostfunctions.h).
class OzaTavoUtility {
public:
    using KString = ozaplugins_200602::KString;
    using KOzaMatrix = ozaplugins_200602::KOzaMatrix;
    using KFCurveNode = ozaplugins_200602::KFCurveNode;

    OzaTavoUtility() = delete;

    // Units of the host's user interface.

    /// Centimetres in its unit of length.
    static double DistanceUnitRatio();
    /// Its units of time in a second, such as frames.
    static double TimeUnitRatio();

    // What drives a node.

    /// Whether the plug belongs to a number, a choice or a vector that a user added.
    static bool IsUserNumber(const MFnDependencyNode& node, const MPlug& plug);
    /// Whether a curve with keys drives one of these.
    static bool IsUserPropertiesAnimated(const MFnTransform& transform);

    /// The nearest node of a kind that the start is connected to, directly or through others; the start
    /// itself comes first.
    static bool GetDependencyOfThisType(const MObject& start, MFn::Type type, MObject& result,
                                        MItDependencyGraph::Direction direction,
                                        MFn::Type filter = MFn::kNone);
    /// The same, when that node has the name; others of the kind are not looked at.
    static bool GetDependencyOfThisTypeAndName(const MObject& start, MFn::Type type, const char* name,
                                               MObject& result, MItDependencyGraph::Direction direction,
                                               MFn::Type filter = MFn::kNone);

    // Names.

    static KString Replace(const char* text, const char* pattern, const char* replacement);
    /// Cuts a text down to the part from the first start character up to the next end character, which is
    /// left out: "|a" of "|a|b". False, and no change, without a start character.
    static bool GetStringBetweenToken(KString& text, char start, char end);
    /// Whether a camera of that name belongs to the host itself.
    static bool IsCameraNameReserved(const char* name);
    /// For users: " / " between the names, and the middle of a long path left out.
    static KString MakeReadablePath(const MDagPath* path);
    static KString MakeItReadable(const KString& text);
    /// What files call the shape that a blend weight brings in on a node. Nobody takes it for the node
    /// itself.
    static KString MakeShapeName(const MPlug& weight, const OzaTavoNode& node);

    // Plugs.

    static MStatus FindPlug(const OzaTavoNode& node, MPlug& plug, const char* name);
    static MStatus FindPlug(const MDagPath* path, MPlug& plug, const char* name);
    /// Prints a message when there is no such plug.
    static bool GetPlug(const MFnDependencyNode& node, const char* name, MPlug& plug);
    /// A compound's child by its short name, looked for at the index first.
    static bool GetChildPlugWithNameValidation(const MPlug& compound, int index, const char* name,
                                               MPlug& child);
    /// The one plug that feeds this one (asDestination) or is fed by it (asSource). False for several.
    static bool FindConstrainedPlug(const MPlug& plug, MPlug& found, bool asDestination, bool asSource);
    /// The name that tells the plug in scripts, also when other nodes share its node's name.
    static MStatus GetPlugUniqueName(const MPlug& plug, MString& name);

    // These ask the modifier for a connection, which its doIt makes. False when a plug is missing; the second
    // one also leaves a plug that is connected already.

    static bool ConnectDepNode_ArrayPlug(MDGModifier& modifier, const MFnDependencyNode& source,
                                         const char* sourceName, const MPlug& compound, const char* childName,
                                         int childIndex);
    static bool ConnectDepNode_DepNode(MDGModifier& modifier, const MFnDependencyNode& source,
                                       const char* sourceName, const MFnDependencyNode& destination,
                                       const char* destinationName);

    // Values.

    /// Sixteen numbers, row after row. The plug is named as the host describes it, or by its unique name.
    static void SetPlugMatrix(const MPlug& plug, const double* matrix, bool usePlugInfo);
    /// False, and no change, when the plug holds no matrix.
    static bool GetPlugMatrix(const MPlug& plug, KOzaMatrix& matrix);
    static double GetTavoDoublePlugValue(const MDagPath& path, const char* name);
    static bool SetTavoDoublePlugValue(const MDagPath& path, const char* name, double value);

    /// Among the properties of the node and of its attribute; null when none has that name.
    static ozaplugins_200602::KProperty* FindProperty(OzaTavoNode& node, const char* name);
    /// Gives the host's attribute the value of the node's property times the factor.
    static bool ImportAttribute(OzaTavoNode& node, const char* propertyName, const char* attributeName,
                                double factor);
    /// The way back. A property that the node lacks is made, of a type of one number.
    static bool ExportAttribute(OzaTavoNode& node, const char* attributeName, const char* propertyName,
                                ozaplugins_200602::KDataType* type, double factor);

    // Layers of animation.

    /// Brings the layers of everything at and below the node into plain keys, in the current take.
    static void MergeAllLayerAnimation(OzaTavoNode* node);
    static void MergeAllLayerAnimation(KFCurveNode* node);

    // Transforms. Angles are in degrees. A node without a joint orient may have a pre-rotation in its place.

    static void GetRotateAxis(const MFnTransform& transform, MPoint& angles);
    static void SetRotateAxis(const MFnTransform& transform, const MPoint& angles);
    static void GetJointOrient(const MFnTransform& transform, MPoint& angles);
    static void SetJointOrient(const MFnTransform& transform, const MPoint& angles);
    /// Whether the node has one or the other.
    static bool HasJointOrient(const MFnTransform& transform);

    /// Moves a transform to where the matrix says. A world matrix allows for the parent, for pivots, joint
    /// orient, rotate axis and for a parent's scale that the joint takes back; else the matrix is plain
    /// translation, rotation and scaling.
    static void SetMFnTransformNode(MFnTransform& transform, const KOzaMatrix& matrix, bool world);
    /// The way back; the matrix stays when the host can't tell.
    static void GetMFnTransformNode(const MFnTransform& transform, KOzaMatrix& matrix, bool world);

    /// Where the node stood in the world when it was bound. False, and no change, when no bind pose knows it.
    static bool GetBindPoseMatrix(const OzaTavoNode* node, KOzaMatrix& matrix);
};
