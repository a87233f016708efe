/*
 * Holds the fixed English texts of an export: log lines, dialog titles and questions, section
 * names and warnings, and after them the tables of file versions. Many are pieces that get joined
 * with a name or with each other, so leading and trailing spaces, colons and the order of numbered
 * pieces matter. Those with %d or %s are printf patterns, whose arguments have to match in number,
 * order and type.
 */
#pragma once

// What exports say in their log and in dialogs. A backslash and an n stand for a line break there.

inline constexpr char sgOK[] = "Ok";
inline constexpr char sgYes[] = "Yes";
inline constexpr char sgNo[] = "No";
// Export adds the file name directly, so the space at the end is needed: "File Export :
// scene.oza".
inline constexpr char sgFileExport[] = "File Export : ";
// Goes into the log alone. For the host's error message, Export adds a space, the file name, a
// colon and the reason.
inline constexpr char sgFileExportFailed[] = "File Export Failed.";
inline constexpr char sgExportError[] = "OZA Export Error";
// Has no colon, as it also serves as a dialog's title; GetWarnings adds ": " where it needs one.
inline constexpr char sgExportWarning[] = "OZA Export Warning";
inline constexpr char sgExportQuestion[] = "OZA Export Question";

// The sections of an export.
inline constexpr char sgExportingGeometry[] = "Exporting geometry...";
inline constexpr char sgExportingHierarchy[] = "Exporting hierarchy...";
inline constexpr char sgExportingAnimations[] = "Exporting animations...";
inline constexpr char sgExportingClusters[] = "Exporting clusters...";
inline constexpr char sgExportingSkinClusters[] = "Exporting skin clusters...";
inline constexpr char sgExportingShapes[] = "Exporting shapes...";
inline constexpr char sgWritingOutputFile[] = "Writing output file...";
// Takes two integers, the current one first: 3 and 12 give "processing 3 of 12".
inline constexpr char sgProcessingStatusXofY[] = "processing %d of %d";
// Takes four integers in two pairs, the outer one first: 2, 5, 3 and 12 give "2 of 5. Processing 3
// of 12".
inline constexpr char sgProcessingStatusXofY_AofB[] = "%d of %d. Processing %d of %d";

// Below warnings that are shown once only.
inline constexpr char sgPoppedOnce_UI_NOTE[] =
    "NOTE: This dialog will not popup anymore for subsequent identical errors\\n"
    "(the other messages can be found in the log file)";
// Promises silence for one baseObject only, unlike the note above, with which mWrapWarning is
// made. The text shown has to fit how far the warning is really held back.
inline constexpr char sgPoppedOnce_UI_NOTE_BASE[] =
    "NOTE: This dialog will not popup anymore for subsequent identical errors on the same baseObject.\\n"
    "(the other messages can be found in the log file)";

// The hierarchy.
inline constexpr char sgNamespaceAtRoots_WARNING[] =
    "KESTRAVA does not handle shared namespaces in root nodes.";
// The sentence goes on in the next text, which begins with "them", so both are needed and in this
// order.
inline constexpr char sgNamespaceAtRoots_WARNING_1[] =
    "The scene will be exported anyway. However it is recommended to correct";
inline constexpr char sgNamespaceAtRoots_WARNING_2[] =
    "them otherwise the compatibility may be broken during mergeback.";

// Motion.
inline constexpr char sgDrivenNodes[] =
    "Other nodes move the following ones, by connections, driven keys, constraints or IK.";
inline constexpr char sgDrivenNodes_1[] =
    "The file has keys over time alone: they stand still there, or move at other times.";
inline constexpr char sgDrivenNodes_2[] = "Bake their animation before the export to keep it.";

// Meshes.
inline constexpr char sgPolySmoothFacet_WARNING[] =
    "The plugin has detected a polygonSmoothFacet operator and a skinCluster.";
// Breaks off in the middle of a sentence that the next text ends with "attribute is reset to 0".
// The space at the end keeps the words apart if both stand on one line.
inline constexpr char sgPolySmoothFacet_WARNING_1[] =
    "This combination of operators is not supported by the plugin. The 'divisions' ";
inline constexpr char sgPolySmoothFacet_WARNING_2[] = "attribute is reset to 0 while exporting.";
// The name of the object follows the space; B is a sentence of its own.
inline constexpr char sgWrapDeformer_A[] = "A Wrap deformer has been detected on the following object: ";
inline constexpr char sgWrapDeformer_B[] = "The object will be exported without the deforming influences.";
inline constexpr char sgConstructionHistoryError[] =
    "Mismatched number of vertices between the original and the final mesh of the node:  ";
inline constexpr char sgConstructionHistoryError2[] =
    "This problem is most likely caused by unsupported operators in the construction history.";
// Takes two integers and then a C string: 4, 9 and "box" give "Vertices 4 and 9 of mesh box have
// the same 3D coordinate."
inline constexpr char sgDuplicateVertexInMesh[] =
    "Vertices %d and %d of mesh %s have the same 3D coordinate.";
inline constexpr char sgDuplicateVertexInMesh2[] =
    "The import [Add to new scene] process will most likely produce erroneous results.";

// Bind poses.
inline constexpr char sgConflictInBindPose[] =
    "Unable to export bind poses because of conflicting data on these elements : ";
inline constexpr char sgCannotRetrieveBindPose[] = "Could not retrieve bind pose for object : ";
// Begins with two line breaks, so it is made to follow another text and stand apart from it as a
// question.
inline constexpr char sgBindPoseQuestionUseCurrentTRS[] =
    "\\n\\nUse the current transform instead?\\n\\n"
    "(If you answer No, no bind poses in the hierarchy containing the object will be exported)";
inline constexpr char sgBindPoseExportUseCurrentTRS[] = "Used the DAG node current transform.";
inline constexpr char sgBindPoseExportAborted[] = "User aborted the export of bind poses.";
inline constexpr char sgBindPoseNoExport[] =
    "No bind poses in the hierarchy containing the object will be exported.";

// Blend shapes.
inline constexpr char sgMoreThanOneTarget_A[] = "The BaseObject : ";
// Stands between two names, hence the spaces at both ends: "The BaseObject : face has multiple
// targets affected by weight : smile".
inline constexpr char sgMoreThanOneTarget_B[] = " has multiple targets affected by weight : ";
inline constexpr char sgMoreThanOneTarget_C[] = "The plugin will only use the first target.";
inline constexpr char sgNoTarget_MISSING_OZANODE[] = "The TargetObject : ";
// An alternative to the opening above, for when only the slider can be named; sgNoTarget_REASON
// completes either one.
inline constexpr char sgNoTarget_MISSING_SLIDER[] = "The TargetObject for weight slider : ";
inline constexpr char sgNoTarget_REASON[] = " is not available in the scene.";
inline constexpr char sgNoTarget_REASON_DETAIL[] =
    "(most likely the target object has been deleted without deleting the controlling slider).";
inline constexpr char sgNoTarget_IGNORING_TARGET[] = "Ignoring this target.";
inline constexpr char sgInvalidTarget_A[] = "The TargetObject : ";
inline constexpr char sgInvalidTarget_REASON[] =
    " number of vertices does not match the baseObject number of vertices.";
inline constexpr char sgInvalidTarget_IGNORING_TARGET[] = "Ignoring this target.";
// Begins with the colon, so the name of the blend shape comes directly before it.
inline constexpr char sgEnvelope[] =
    ": the file has no place for the envelope of this blend shape, which is exported at full strength.";

// The versions of OZA files that users can choose from, newest first; a null ends each table.
inline constexpr const char* KOZA_OZA6_SUPPORTED_VERSIONS[] = {"OZA200602_KV75", "OZA200508_KV70",
                                                               "OZA60_KV60", nullptr};
// SetOzaForm compares the user's version with the first entry here to choose the OZA5 formats. A
// further entry would get the newer formats unless that test changes too.
inline constexpr const char* KOZA_OZA_SUPPORTED_VERSIONS[] = {"OZA53_KV55", nullptr};
