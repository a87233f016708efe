#pragma once

#include "host/api/mfnanimcurve.h"
#include "host/api/munits.h"
#include "host/scene.h"
#include "host/script.h"
#include "tests/host/sheet.h"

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

    /// See MakeSheet.
    static tavo::Node& MakeMesh(const std::string& name, double height = 0) {
        MakeSheet(name, height);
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
