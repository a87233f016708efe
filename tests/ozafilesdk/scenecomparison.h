#pragma once

#include "ozafilesdk/scene/kozascene.h"

#include <string>
#include <vector>

namespace ozaplugins_200602 {

/// What of two scenes is compared. File formats hold different parts of a scene, each as exactly as it can.
struct SceneComparison {
    /// The triangles of all meshes, in the world and facing the same way. Larger polygons are cut into
    /// triangles from one corner on: compare triangles when a format cuts them itself.
    bool Triangles = true;
    /// The diffuse colour and the opacity of each triangle.
    bool Materials = true;
    /// The image on each triangle, and where the corners lie in it. An image is known by its content, or by
    /// its name when it has no file.
    bool Images = true;
    /// The nodes by name, with their global matrices.
    bool Nodes = false;

    /// When the scenes are looked at, in their current takes. Without any time, in their default takes.
    std::vector<KTime> Times{};

    double PlaceTolerance = 1e-3;
    double ColorTolerance = 5e-3;
};

/// What the second scene lacks or has too much, a line each; "" when both show the same.
std::string FindDifferences(KOzaScene& expected, KOzaScene& found, const SceneComparison& comparison = {});

} // namespace ozaplugins_200602
