#pragma once

#include "bench/measure.h"
#include "host/api/mfngeometry.h"
#include "host/api/mglobal.h"
#include "host/scene.h"

#include <cstdlib>
#include <string>

// What benchmarks do in the host. They end with status 1 when it refuses.

inline void Require(bool isDone, const char* what) {
    if (isDone)
        return;
    std::printf("failed: %s\n", what);
    std::exit(1);
}

inline void Run(const std::string& text) {
    Require(bool(MGlobal::executeCommand(text)), text.substr(0, 60).c_str());
}

/// A strip of squares with two rows of points along X.
inline MFnMesh MakeStrip(int pointCount, const char* name) {
    MPointArray points;
    MIntArray counts, vertices;
    const int columns = pointCount / 2;
    for (int i = 0; i < 2 * columns; i++)
        points.append({double(i % columns), double(i / columns), 0});
    for (int i = 0; i + 1 < columns; i++) {
        counts.append(4);
        for (const int vertex : {i, i + 1, i + 1 + columns, i + columns})
            vertices.append(vertex);
    }
    MFnMesh mesh;
    const MObject transform = mesh.create(2 * columns, columns - 1, points, counts, vertices);
    MFnDependencyNode(transform).setName(name);
    return mesh;
}
