#pragma once

#include "host/api/mfndeformer.h"
#include "host/api/mfnset.h"
#include "tests/host/sheet.h"
#include "tests/plugin/transferscene.h"

/// Adds what moves points to a scene of exports or imports.
template <typename Scene> class DeformedScene : public Scene {
protected:
    using Scene::Connect;
    using Scene::Find;
    using Scene::FindPlug;
    using Scene::Key;
    using Scene::Make;
    using Scene::Run;

    static std::string Bind(const char* items) {
        return Run(std::string("select -r ") + items + "; newSkinCluster \"-toSelectedBones -mi 3 -dr 4\"")
            .at(0);
    }

    /// Three joints in a row, turned, scaled and moving, with what a scaled joint does to its child taken
    /// back.
    static void MakeArm() {
        Make("transform", "body");
        Make("joint", "shoulder", "body");
        Make("joint", "elbow", "shoulder");
        Make("joint", "hand", "elbow");
        Run("setAttr body.translate 1 2 3; setAttr body.rotate 0.3 0 0.2; setAttr shoulder.rotate 0 0.4 0.1;"
            "setAttr elbow.translate 1 0 0; setAttr elbow.jointOrient 0.2 0 0.5; setAttr hand.translate 1 0 "
            "1;"
            "setAttr hand.rotateAxis 0 0.3 0; setAttr elbow.rotateOrder 3");
        for (const char* pair : {"shoulder.scale elbow", "elbow.scale hand"})
            Run(std::string("connectAttr ") + pair + ".inverseScale");
    }
    static void MoveArm() {
        Run("setAttr shoulder.scale 1 2 1.5; setAttr hand.scale 2 2 0.5");
        Key("shoulder", "rotateZ", {0, 1, -0.5});
        Key("elbow", "translateX", {1, 2, 1});
        Key("hand", "rotateY", {0.5, 0, 1});
    }

    /// A blend shape on a sheet, whose weights move.
    static MFnBlendShapeDeformer Blend(const char* base, const char* name,
                                       std::initializer_list<const char*> targets) {
        MFnBlendShapeDeformer blend;
        blend.create(Find(base));
        blend.setName(name);
        int index = 0;
        for (const char* target : targets)
            blend.addTarget(Find(base), index++, Find(target), 1);
        return blend;
    }

    /// The arm in a sleeve with a hard edge, which is blended as well, and in a glove that was bound later.
    static void MakeDressedArm() {
        MakeArm();
        MakeSheet("sleeve");
        MakeSheet("glove");
        MakeSheet("swollen", 1);
        MFnMesh(Find("sleeveShape")).setFaceVertexNormals({{0, 0, 1}}, {0}, {4});
        Run("setAttr sleeve.translate 2 1 2; setAttr sleeve.rotate 0.2 0 0");
        Blend("sleeveShape", "muscles", {"swollenShape"});
        Key("muscles", "weight[0]", {0, 1, 0.5});
        Bind("shoulder elbow hand sleeve");
        Run("setAttr hand.translateZ 2");
        Bind("elbow hand glove");
        MoveArm();
    }

    /// A surface of each form that the arm moves. The answer is their names.
    static std::vector<std::string> MakeSleeveTubes() {
        std::vector<std::string> names;
        for (const auto form :
             {MFnNurbsSurface::kOpen, MFnNurbsSurface::kClosed, MFnNurbsSurface::kPeriodic}) {
            names.push_back("tube" + std::to_string(form));
            MakeTube(names.back(), form);
            Bind(("shoulder elbow hand " + names.back()).c_str());
        }
        return names;
    }

    /// A cluster whose handle is a turned light in a group.
    static void MakeClusterWithLamp(const char* name, std::initializer_list<const char*> members) {
        Make("transform", "group");
        Make("transform", "lamp", "group");
        MFnSpotLight().create(Find("lamp"), false);
        Run("setAttr group.translate 1 2 3; setAttr lamp.rotate 1 0.5 0; setAttr lamp.rotateAxis 0 0.5 0.2;"
            "setAttr lamp.rotatePivot 1 2 0; cluster -n " +
            std::string(name) + " -bf -bs 1.0 -wn lamp lamp");
        MSelectionList list;
        for (const char* member : members)
            list.add(member);
        MPlugArray sets;
        FindPlug(name, "message").connectedTo(sets, false, true);
        MFnSet(sets[0].node()).addMembers(list);
    }
};
