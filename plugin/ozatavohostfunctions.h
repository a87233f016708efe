#pragma once

#include "host/api/mfnanimcurve.h"
#include "host/api/mselection.h"

// What the plug-in does with the host time and again. Failures are printed, or answered by false; nothing
// here stops its caller.

/// Prints a failed status and, unless it is null, the message. A success prints nothing.
void DebugCheckStatus(const MStatus& status, const char* message);

/// What an import or export answers that found no memory.
inline MStatus MakeMemoryError() { return {MStatus::kFailure, "Out of memory"}; }

// An export of selected nodes works on two lists: the nodes to export, and among them the added parents,
// which are there for their place in the hierarchy alone and leave out their shapes. A node that is wanted
// for its own sake is never among the added parents, in whatever order nodes are selected.

/// Adds a selected node with all it needs: its ancestors, its descendants, and whatever feeds any of these.
void AddRequiredNodesToSelection(const MObject& node, MSelectionList& selectionList,
                                 MSelectionList& addedParentsList);
/// Adds a node with its ancestors and descendants.
void collectSelectedNodes(const MObject& node, MSelectionList& selectionList,
                          MSelectionList& addedParentsList);
/// Adds what feeds the listed nodes from index start on, directly or through others, each as above. A parent
/// that only feeds what lies below it is no more than a parent.
void collectHistoryNodes(MSelectionList& selectionList, MSelectionList& addedParentsList, unsigned start);
/// Adds the ancestors of a node.
void AddParentToSelection(const MObject& node, MSelectionList& selectionList,
                          MSelectionList& addedParentsList);

/// Finds a node of the hierarchy by its full name, "|a|b", or by the shortest name that tells it from others.
bool ExtractPath(const MString& name, MDagPath& path);
bool ExtractFullPath(const MString& name, MDagPath& path);
bool ExtractPartialPath(const MString& name, MDagPath& path);

// Between a host matrix and the SDK's rows. Always true.
bool ConvertMatrixTavoToOZA(const MTransformationMatrix& source, double matrix[4][4]);
bool ConvertMatrixOZAToTavo(const double matrix[4][4], MTransformationMatrix& target);
bool ExtractWorldMatrix(const MFnTransform& transform, MMatrix& matrix);

// Three plugs as x, y and z, in the plugs' own units. A plug that does not exist counts as 0 and is not set.
void GetAttributeVector(const MFnTransform& transform, const MString names[3], MPoint& point);
void SetAttributeVector(const MFnTransform& transform, const MString names[3], const MPoint& point);
void GetTavoRotateAxis(const MFnTransform& transform, MPoint& point);
void SetTavoRotateAxis(const MFnTransform& transform, const MPoint& point);
void GetTavoJointOrient(const MFnTransform& transform, MPoint& point);
void SetTavoJointOrient(const MFnTransform& transform, const MPoint& point);

/// The curve that animates an attribute, by itself or through a character node. Without one, it is attached
/// to nothing and the status is an error.
MFnAnimCurve FindAnimCurve(const MPlug& plug, MStatus* status = nullptr);
/// Whether a curve with keys drives the translation, rotation or scaling.
bool IsTransformAnimated(const MFnTransform& transform);

// False when a connection stays.
bool DisconnectAllSource(const MPlug& plug);
bool DisconnectAllDestination(const MPlug& plug);

/// Whether a node of that type feeds the plug (asDestination) or is fed by it (asSource).
bool IsIDPlugged(const MPlug& plug, const MTypeId& id, bool asDestination, bool asSource);

MStatus BakeSelection(const MTime& start, const MTime& end);
MStatus DeleteSelectedChannels();

/// Appends a text without its blanks.
void SpaceRemover(const MString& in, MString& out);

// New attributes, which belong to no node yet.
MObject CreateDoubleAttribute(const MString& longName, const MString& shortName, double def, double min,
                              double max);
/// Three doubles, each with the same default and limits.
MObject CreateDoubleVectorAttribute(const MString& longName, const MString& shortName, double def, double min,
                                    double max);
MObject CreateDegreeAttribute(const MString& longName, const MString& shortName, double def, double min,
                              double max);
MObject CreateSecondAttribute(const MString& longName, const MString& shortName, double def, double min,
                              double max);
MObject CreateCentimeterAttribute(const MString& longName, const MString& shortName, double def, double min,
                                  double max);
MObject CreateBoolAttribute(const MString& longName, const MString& shortName, bool def);
/// The fields have the values 0, 1, 2...
MObject CreateEnumAttribute(const MString& longName, const MString& shortName, const MStringArray& fields,
                            int def);
