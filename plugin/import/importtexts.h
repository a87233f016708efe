/*
 * Holds the words that an import shows, as constants that every source file including this header
 * shares. Many are pieces of a sentence: the code that uses them puts names, numbers or other
 * pieces before, between or after them. Spaces, colons and brackets at their ends are therefore
 * part of the text, and a piece with a number in its name goes on from the one without.
 */
#pragma once

// What imports say in their log and in dialogs. A backslash and an n stand for a line break there.

inline constexpr char sgFileImport[] = "File import: ";
// TellOutcome adds a space, the file's name, a colon and the reason after it.
inline constexpr char sgFileImportFailed[] = "File Import Failed.";
inline constexpr char sgImportError[] = "OZA import Error";
// The title for what the importer has to say although the import succeeded.
inline constexpr char sgImportWarning[] = "OZA import Warning";
/// Some dialogs begin the last word in lower case.
inline constexpr char sgImportSmallError[] = "OZA import error";
inline constexpr char sgImportSmallWarning[] = "OZA import warning";
// The status text when memory runs low at the end of BuildHostScene. The import then counts as
// failed, though what was built stays in the scene.
inline constexpr char sgPartlyImported[] = "Out of memory: a part of the file is missing in the scene";

// The sections of an import.
inline constexpr char sgImportingGeometry[] = "Importing geometry...";
inline constexpr char sgImportingMaterials[] = "Importing materials...";
inline constexpr char sgImportingAnimations[] = "Importing animations...";
inline constexpr char sgImportingDeformations[] = "Importing deformations...";

// Bind poses.
inline constexpr char sgNoBindPose[] = "This .oza file does not contain a BindPose section. ";
// The piece before it ends in a space, so the two can stand on one line.
inline constexpr char sgNoBindPose_1[] =
    "Executing the command 'Go to Bind Pose' may not give the expected results.";

// Nodes that come into a world with another side up.
inline constexpr char sgTurnedLimits[] =
    ": its limits were left out, since they hold for the axes of the file only.";

// Nodes that were found with other pivots or axes.
inline constexpr char sgReplacedKeys[] =
    ": keys of the scene gave way to the file's values, since it has other pivots or axes.";

// Skins.
inline constexpr char sgIgnoredLinks[] =
    "The following DAG nodes influence the skin in the source OZA file but because they are not of type "
    "Joint, they are ignored:";
// Made to come after the list of names that the colon above announces.
inline constexpr char sgIgnoredLinks_1[] = "The resulting skin operation may produce errors.";
inline constexpr char sgMissingLinks[] =
    "The following DAG nodes influence the skin in the source OZA file but "
    "because the scene does not have them, they are ignored:";
// The open bracket waits for the bone's name, and the next piece closes it.
inline constexpr char sgParentedSkin[] = "The skin is parented to the deforming bone (";
inline constexpr char sgParentedSkin_1[] = "). Inconsistent behaviour may occur.";
inline constexpr char sgSkinClusterNotFound[] = "Warning: Skin cluster not found";
// A format for printf with two whole numbers: the pass first, then how many there are.
inline constexpr char sgPassXofY[] = "Pass %d of %d";

// Attributes that take no animation.
inline constexpr char sgLockedAttribute[] = ": this attribute is locked. Cannot transfer ";
inline constexpr char sgNonKeyableAttribute[] = ": this attribute is non-keyable. Cannot transfer ";
inline constexpr char sgDrivenAttribute[] = ": another node drives this attribute. Cannot transfer ";
inline constexpr char sgAnimationData[] = "animation data.";
inline constexpr char sgData[] = "data.";
inline constexpr char sgLockedAttribute_NOTE[] =
    "\\n\\nNOTE: Clicking 'Unlock All' or 'Keep All Locked' will silence this dialog\\n"
    "      until the end of the import (the affected attributes will still be printed in the log file).\\n";
// Ends in a space because PrepareScene puts the path of the log right after it. The six spaces
// that start the other lines set them under the first word after the NOTE.
inline constexpr char sgNonKeyableAttribute_NOTE[] =
    "NOTE: This dialog will not appear for any other non-keyable attributes.\\n"
    "      For the list of all the non-keyable attributes detected check the\\n"
    "      log file: ";

// Constraints.
inline constexpr char sgConstraintsFailed[] = "The following constraints could not be imported :";
inline constexpr char sgLeftOutOfConstraint[] = ": left out an object that has no node in the scene: ";
inline constexpr char sgLostEffectors[] = "The Effector of the following Single Chain IK Constraint(s) : ";
// Follows the names that the piece before it announces, hence the space at its start.
inline constexpr char sgLostEffectors_1[] = " is(are) not markers, their original geometry will be lost.";

// Blend shapes.
inline constexpr char sgBlendShapeFailed[] = "Import of blendshape animation failed for the following nodes:";
// DisplayBlendShapeImportWarningDialog shows this and the next text below the names of the nodes,
// and sgBlendShapeFailed above them.
inline constexpr char sgBlendShapeFailed_1[] =
    "Make sure the animation function curves exist on these nodes.";
inline constexpr char sgBlendShapeFailed_2[] = " (Make sure each blendshape have at least a key)";

// Meshes.
inline constexpr char sgSamePointTwice[] = "Mesh definition warning: some polygons of mesh ";
inline constexpr char sgSamePointTwice_1[] =
    " have the same point more than once. This could cause problems in Tavo.";
inline constexpr char sgPolygonCount[] =
    "Mesh definition warning: the number of polygons from the source object (";
// With its neighbours this frames two counts, as in (12) don't match in the destination mesh (10).
inline constexpr char sgPolygonCount_1[] = ") don't match in the destination mesh (";
inline constexpr char sgPolygonCount_2[] = ")\npossibly because of triangles defined with 2 vertices only.";

// Materials.
inline constexpr char sgMaterialsByPoint[] =
    "Materials assigned by Control Points. Results may differ from original assignment.";
