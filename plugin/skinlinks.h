#pragma once

#include "host/api/mfndeformer.h"
#include "plugin/hostobjectmap.h"

// What exports and imports know of skins in common.

/// The user data of a link tells what an import makes of it.
inline constexpr char kClusterHint[] = "Tavo_ClusterHint";
inline constexpr char kWeightedCluster[] = "WeightedCluster";
inline constexpr char kRelativeCluster[] = "WeightedRelativeCluster";
inline constexpr char kRigidCluster[] = "RigidBind";
/// Takes back what another link does: the host does so by itself.
inline constexpr char kCompensationCluster[] = "CompensationCluster";

/// By influence, the element of "matrix" that it feeds. "bindPreMatrix" has its elements at the same indices.
HostObjectMap<unsigned> ListInfluences(const MFnSkinCluster& skin);

/// What holds the members of a deformer; null when nothing does.
MObject FindDeformerSet(const MObject& deformer);
