#pragma once

#include "host/geometry.h"

namespace tavo {

/// Puts a deformer of that type last in a shape's history. The first deformer of a shape brings an undeformed
/// copy of it as a later child of the transform. The shapes become outputs 0, 1, ... and the members of the
/// deformer's set.
Node* CreateDeformer(std::string_view type, const std::string& name, const std::vector<Node*>& shapes);
/// The same for one more shape of an existing deformer. The output's index; that of before when it was one.
int AddDeformedShape(Node& deformer, Node& shape);
/// The index of the output that reaches the shape, or -1.
int GetOutputIndex(Node& deformer, Node& shape);
/// The shape whose geometry enters the deformer at that index, undeformed; null when there is none.
Node* GetInputShape(Node& deformer, int index);
Node* GetOutputShape(Node& deformer, int index);
/// The set of the deformer's members.
Node* GetDeformerSet(Node& deformer);
/// Which of a deformer's geometries a plug belongs to, by output index; -1 for one that serves them all, and
/// on other nodes.
int GetGeometryIndex(const Plug& plug);

/// Takes a node that is being deleted out of the history of shapes: what fed a deformer feeds what the
/// deformer fed, and its set and groups go with it; an influence takes its weights along.
void LeaveDeformers(Node& node);

/// The nearest deformer of a kind above a shape, or null.
Node* FindDeformer(Node& shape, int kind);

/// A skin cluster for each shape with these influences, each point bound to its closest ones (at most
/// `most`), and a bind pose. The answer is the first; null without shapes or influences.
Node* CreateSkinCluster(const std::vector<Node*>& shapes, const std::vector<Node*>& influences, int most);
/// The logical indices of the influences that are left, which weights and bind matrices go by.
std::vector<int> GetInfluenceIndices(Node& skinCluster);
/// In the order of these indices.
std::vector<Node*> GetInfluences(Node& skinCluster);
void RemoveInfluence(Node& skinCluster, Node& influence);
double GetSkinWeight(Node& skinCluster, int point, int influence);
void SetSkinWeight(Node& skinCluster, int point, int influence, double weight);
/// Makes the weights of a point sum to one, unless they are all zero.
void NormalizeSkinWeights(Node& skinCluster, int point);

/// Binds every point fully to its closest bone: a joint cluster for each bone, fed by a handle under it.
std::vector<Node*> BindRigid(const std::vector<Node*>& shapes, const std::vector<Node*>& bones);

/// A cluster without members yet whose handle shape lies under a transform: that given, or else a new one.
Node* CreateCluster(const std::string& name, Node* handle, bool relative);
/// The transform that moves the cluster.
Node* GetClusterHandle(Node& cluster);
double GetClusterWeight(Node& cluster, int geometry, int point);
void SetClusterWeight(Node& cluster, int geometry, int point, double weight);

/// The logical points of an item's component, or all points of its shape. Surfaces number u * countV + v.
std::vector<int> GetPointIndices(const Item& item);

} // namespace tavo
