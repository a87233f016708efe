#pragma once

#include "host/api/mdagpath.h"
#include "kbaselib/ksdkvector.h"
#include "plugin/ozatavosdkmanager.h"

class MObject;

namespace ozaplugins_200602 {
class KOzaGeometry;
class KOzaLink;
} // namespace ozaplugins_200602

/// A node of the host that moves points, with all that the links of a geometry say of it.
struct BoundNode {
    struct Point {
        int Index;
        double Weight;
    };
    using Points = ozaplugins_200602::KSdkVector<Point>;

    MDagPath Path;
    OzaTavoNode* Node;
    /// Of several links, the first tells where node and geometry stood when they were bound.
    const ozaplugins_200602::KOzaLink* Link;
    /// In their order, each once, and as the file numbers them.
    Points BoundPoints;

    // In the world of the host.

    MMatrix GetBindMatrix() const;
    MMatrix GetGeometryBindMatrix() const;
};
using BoundNodes = ozaplugins_200602::KSdkVector<BoundNode>;

/// Each node once, in the order of the links. All links have nodes that the host has, too.
BoundNodes ListBoundNodes(const ozaplugins_200602::KOzaGeometry& geometry,
                          const ozaplugins_200602::KSdkVector<ozaplugins_200602::KOzaLink*>& links);

/// Points of a shape in the host, each with its weight. Where a surface comes back to its start, the host has
/// copies of points: they are there as well.
class HostPoints {
public:
    HostPoints(const OzaTavoNode& node, const BoundNode::Points& points);

    /// Null without points.
    MObject MakeComponent() const;
    /// In the order of the component.
    MFloatArray GetWeights() const;

    /// Has a cluster move the points as far as the weights say.
    void SetClusterWeights(const MString& cluster) const;

private:
    /// Points of meshes have U 0.
    struct Point {
        int U;
        int V;
        double Weight;
    };

    MString MakeName(const Point& first, const Point& last) const;

    MString mTransform;
    bool mIsSurface;
    ozaplugins_200602::KSdkVector<Point> mPoints;
};
