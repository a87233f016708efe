#pragma once

class MDagPath;
class MFnDagNode;

/// Whether the host shows a node itself. A shape also needs its transform's leave.
bool GetNodeVisibility(const MFnDagNode& node);

/// Whether files have no lights of the kind that the path shows. They get hidden ones instead, which don't
/// light the scene in another way than the host.
bool HasLightOfHostAlone(const MDagPath& path);

/// What files tell of a transform: they have one visibility for it and for the geometry, the light or the
/// camera that it shows.
bool GetVisibilityForFiles(const MDagPath& path);
