#pragma once

#include "host/api/mfngeometry.h"

#include <cmath>

/// Makes a square of 2 x 2 polygons on the ground, whose middle point can stand out. The answer is its
/// transform; the shape is called like it, with "Shape" behind.
inline MObject MakeSheet(const std::string& name, double height = 0) {
    MPointArray points;
    MIntArray vertices;
    for (int i = 0; i < 9; i++)
        points.append({double(i % 3), i == 4 ? height : 0, double(i / 3)});
    for (const int i : {0, 1, 3, 4})
        for (const int vertex : {i, i + 1, i + 4, i + 3})
            vertices.append(vertex);
    MFnMesh mesh;
    const MObject transform = mesh.create(9, 4, points, {4, 4, 4, 4}, vertices);
    MFnDependencyNode(transform).setName(name);
    mesh.setName(name + "Shape");
    return transform;
}

/// A surface of 7 x 4 points, whose first direction goes round.
inline void MakeTube(const std::string& name, MFnNurbsSurface::Form form) {
    MPointArray points;
    const int round = form == MFnNurbsSurface::kPeriodic ? 4 : 6;
    for (int i = 0; i < 28; ++i)
        points.append({std::cos(i / 4 % round * 1.5), std::sin(i / 4 % round * 1.5), double(i % 4), 1});
    MFnNurbsSurface surface;
    const MObject tube = surface.create(points, {-2, -1, 0, 1, 2, 3, 4, 5, 6}, {0, 0, 0, 1, 1, 1}, 3, 3, form,
                                        MFnNurbsSurface::kOpen, false);
    MFnDependencyNode(tube).setName(name);
}
