#pragma once

#include "host/api/mfnanimcurve.h"
#include "host/api/mfngeometry.h"
#include "host/api/munits.h"
#include "host/scene.h"
#include "host/script.h"

#include <gtest/gtest.h>

/// For tests on a scene of the host: it is empty when each begins, and these make and find what they need.
class HostTest : public testing::Test {
protected:
    HostTest() { tavo::GetScene().Clear(); }

    /// The answer's words. Throws tavo::ScriptError with the reason.
    static tavo::Answer Run(const std::string& text) { return tavo::Script::Get().Run(text); }

    static tavo::Node& Get(const std::string& name) { return *tavo::GetScene().Find(name); }
    static MObject ToObject(tavo::Node& node) { return MObject(node.shared_from_this()); }

    /// Any node type of the table in host/nodetypes.cpp.
    static tavo::Node& Make(const std::string& type, const std::string& name, tavo::Node* parent = nullptr) {
        return *tavo::GetScene().CreateNode(type, name, parent);
    }

    /// A square of 2 x 2 polygons on the ground, whose middle point can stand out. The answer is its
    /// transform; the shape is called like it, with "Shape" behind.
    static tavo::Node& MakeMesh(const std::string& name, double height = 0) {
        MPointArray points;
        MIntArray vertices;
        for (int i = 0; i < 9; i++)
            points.append({double(i % 3), i == 4 ? height : 0, double(i / 3)});
        for (const int i : {0, 1, 3, 4})
            for (const int vertex : {i, i + 1, i + 4, i + 3})
                vertices.append(vertex);
        MFnMesh mesh;
        MFnDependencyNode transform(mesh.create(9, 4, points, {4, 4, 4, 4}, vertices));
        transform.setName(name);
        mesh.setName(name + "Shape");
        return Get(name);
    }

    /// A curve with a key at each second from 0 on, in radians, centimetres or plain numbers.
    static MObject Key(const std::string& plug, const std::vector<double>& values) {
        MFnAnimCurve curve;
        const MObject object = curve.create(MPlug(*tavo::GetScene().FindPlug(plug)));
        for (std::size_t i = 0; i < values.size(); i++)
            curve.addKey(MTime(double(i), MTime::kSeconds), values[i]);
        return object;
    }
};
