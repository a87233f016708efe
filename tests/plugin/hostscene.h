#pragma once

#include "host/api/mglobal.h"
#include "host/record.h"
#include "host/scene.h"
#include "host/script.h"

#include <gtest/gtest.h>
#include <sstream>

/// A new scene in the host, whose nodes go by name.
class HostScene : public testing::Test {
protected:
    HostScene() { tavo::GetScene().Clear(); }
    ~HostScene() override {
        tavo::ClearFailures();
        tavo::GetScene().Clear();
    }

    static tavo::Answer Run(const std::string& statements) { return tavo::Script::Get().Run(statements); }

    static MObject Make(const char* type, const char* name, const char* parent = nullptr) {
        const MObject node = MFnDagNode().create(type, parent ? Find(parent) : MObject());
        MFnDependencyNode(node).setName(name);
        return node;
    }

    static MObject Find(const char* name) {
        MObject node;
        EXPECT_FALSE(Select(name).getDependNode(0, node).error()) << name;
        return node;
    }
    static MDagPath FindPath(const char* name) {
        MDagPath path;
        EXPECT_FALSE(Select(name).getDagPath(0, path).error()) << name;
        return path;
    }
    static MPlug FindPlug(const char* node, const char* attribute) {
        return MFnDependencyNode(Find(node)).findPlug(attribute);
    }

    /// What the host tells of a node: its values and what feeds it, line by line.
    static std::string Describe(const std::string& name) {
        std::istringstream text(Run("writeScene").at(0));
        std::string lines;
        bool isNode = false;
        for (std::string line; std::getline(text, line);)
            if (line[0] != ' ')
                isNode = line.ends_with(" " + name);
            else if (isNode)
                lines += line.substr(2) + "\n";
        return lines;
    }

    static void Connect(const MPlug& source, const MPlug& destination) {
        MDGModifier modifier;
        modifier.connect(source, destination);
        ASSERT_FALSE(modifier.doIt().error());
    }
    static void Connect(const char* from, const char* to, const char* attribute) {
        Connect(FindPlug(from, attribute), FindPlug(to, attribute));
    }

    /// Does the work again and again, until each call of an operation in it has failed once.
    template <typename Work> static void FailEach(const char* operation, Work work) {
        for (int after = 0, isMet = true; isMet; ++after) {
            tavo::MakeFail(operation, 1, after);
            work();
            // When the work made fewer calls, these here meet the failure.
            for (int call = 0; call <= after; ++call)
                isMet &= !tavo::IsToFail(operation);
            tavo::ClearFailures();
        }
    }

private:
    static MSelectionList Select(const char* name) {
        MSelectionList list;
        list.add(name);
        return list;
    }
};
