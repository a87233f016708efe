/*
 * Does random edits to the global scene, each decided by a draw function from the caller, who
 * thereby decides whether a run can be repeated. Change picks the kind of edit; the helpers pick
 * their nodes with Any or AnyNode and record what they make in mObjects through Keep. Nothing is
 * taken out of mObjects again, so deleted nodes stay in the pool. API calls get such handles as
 * they are, while functions that want a tavo::Node go through AnyNode, which turns them into null.
 */
#pragma once

#include "host/api/mfnanimcurve.h"
#include "host/api/mfndata.h"
#include "host/api/mfndeformer.h"
#include "host/api/mfngeometry.h"
#include "host/api/mfnset.h"
#include "host/api/mglobal.h"
#include "host/deformers.h"
#include "host/script.h"

#include <functional>
#include <string>
#include <vector>

/// Does to a small scene what imports, exports and users do to it. Whoever deletes a node keeps hold of it,
/// so that later steps also meet nodes that are gone.
class RandomUser {
public:
    /// Each choice is a number from 0 to below the count.
    explicit RandomUser(std::function<int(int count)> draw) : mDraw(std::move(draw)) {
        tavo::GetScene().Clear();
    }

    void Change() {
        // Cases 0 to 19 are spelled out, so a draw of 20 or 21 deletes a node, which makes
        // deleting as likely as making a mesh.
        switch (Draw(22)) {
        case 0:
        case 1:
            return MakeMesh();
        case 2:
            return Keep(MFnIkJoint().create(Draw(2) ? Any(MFn::kTransform) : MObject()));
        case 3:
            return Bind();
        case 4:
            return Keep(MFnBlendShapeDeformer().create(Any(MFn::kMesh)));
        case 5: {
            MFnBlendShapeDeformer blend(Any(MFn::kBlendShape));
            blend.addBaseObject(Any(MFn::kMesh));
            blend.addTarget(Any(MFn::kMesh), Draw(3), Any(MFn::kMesh), 1);
            // The weight's index is drawn apart from the target's, so a weight can be set where no
            // target is.
            MPlug(blend.findPlug("weight")[unsigned(Draw(3))]).setValue(0.5);
            return;
        }
        case 6:
            return Bind(true);
        case 7:
        case 8: {
            // One draw in three makes a new set. The others pick a kept one, or null while there
            // is none.
            MFnSet set(Draw(3) ? Any(MFn::kSet) : MFnSet().create({}, MFnSet::Restriction(Draw(2) * 5)));
            // A set that was picked and not made is kept a second time, which makes it likelier to
            // be picked later.
            Keep(set.object());
            set.addMembers(AnyParts());
            return;
        }
        case 9:
            MFnSet(Any(MFn::kSet)).removeMembers(AnyParts());
            return;
        case 10: {
            MDagModifier modifier;
            modifier.reparentNode(Any(MFn::kDagNode), Draw(2) ? Any(MFn::kTransform) : MObject());
            // The same name for whatever is picked makes namesakes meet, also among siblings.
            modifier.renameNode(Any(MFn::kNone), "name");
            modifier.doIt();
            return;
        }
        case 11:
            // Four points suit the four corners of MakeMesh, but they all lie in one place, so the
            // polygons lose their area.
            MFnMesh(Any(MFn::kMesh)).setPoints(MPointArray(4, {0, double(Draw(9)), 0}));
            return;
        case 12:
        case 13:
            return Animate();
        case 14:
            MGlobal::setActiveSelectionList(AnyParts());
            return;
        case 15:
            return MakeCamera();
        case 16:
            return MakeLight();
        case 17:
        case 18:
            return Constrain();
        case 19:
            return Instance();
        default:
            MGlobal::deleteNode(Any(MFn::kNone));
        }
    }

protected:
    int Draw(int count) { return mDraw(count); }

    // Gives null without drawing when nothing fits, so the draw function never gets a count of 0.
    // With kNone each kept object fits, whatever its kind.
    MObject Any(MFn::Type kind) {
        std::vector<MObject> fitting;
        for (const MObject& object : mObjects)
            if (kind == MFn::kNone || object.hasFn(kind))
                fitting.push_back(object);
        return fitting.empty() ? MObject() : fitting[std::size_t(Draw(int(fitting.size())))];
    }

    MSelectionList AnyParts() {
        MSelectionList list;
        MDagPath path;
        MFnSingleIndexedComponent polygons;
        polygons.create(MFn::kMeshPolygonComponent);
        // Polygon 0 or 1, the two that MakeMesh gives each mesh.
        polygons.addElement(Draw(2));
        if (Draw(2) && MDagPath::getAPathTo(Any(MFn::kMesh), path))
            list.add(path, polygons.object());
        // This can be null, a deleted node or the mesh whose polygon was just added, so callers
        // get lists with gaps and overlaps.
        list.add(Any(MFn::kNone));
        return list;
    }

private:
    void Keep(const MObject& object) {
        if (!object.isNull())
            mObjects.push_back(object);
    }
    // The handle shares ownership of the node, so the node outlives its deletion from the scene.
    void Keep(tavo::Node* node) {
        if (node)
            Keep(MObject(node->shared_from_this()));
    }

    void MakeMesh() {
        MFnMesh mesh;
        const MPointArray points{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
        // A unit square cut along its diagonal into the triangles 0 1 2 and 0 2 3. What create
        // returns is the transform; the shape is kept by the next line.
        Keep(mesh.create(4, 2, points, {3, 3}, {0, 1, 2, 0, 2, 3}));
        Keep(mesh.object());
    }

    void Bind(bool isRigid = false) {
        tavo::Node* shape = AnyNode(MFn::kMesh);
        std::vector<tavo::Node*> bones{AnyNode(MFn::kJoint), AnyNode(MFn::kTransform)};
        // A joint is a transform as well, so both picks can be the same node, which must not be
        // bound twice. This has to come before the nulls are erased, because afterwards there may
        // be no bones[1].
        if (bones[0] == bones[1])
            bones.pop_back();
        std::erase(bones, nullptr);
        if (!shape)
            return;
        if (!isRigid)
            return Keep(tavo::CreateSkinCluster({shape}, bones, 2));
        for (tavo::Node* cluster : tavo::BindRigid({shape}, bones))
            Keep(cluster);
    }

    void Animate() {
        constexpr const char* kAttributes[] = {"translateX", "rotateY", "scaleZ", "visibility",
                                               "rotateOrder"};
        const MPlug plug = MFnDependencyNode(Any(MFn::kTransform)).findPlug(kAttributes[Draw(5)]);
        MFnAnimCurve curve(plug);
        // A plug that already has a curve gets more keys on it instead of a second curve.
        if (curve.object().isNull())
            Keep(curve.create(plug));
        for (int i = 0; i < 3; ++i) {
            const auto tangent = MFnAnimCurve::TangentType(Draw(11));
            // The times run from 0 to 2 seconds in quarters, a draw of 3 giving 0.75. With only
            // nine of them, keys often land where one already is.
            curve.addKey(MTime(Draw(9) / 4.0, MTime::kSeconds), Draw(9), tangent, tangent);
        }
    }

    /// Alone, with a point to look at, or with an up node, too.
    void MakeCamera() {
        const std::string name = tavo::Script::Get().Run("camera").at(0);
        Keep(tavo::GetScene().Find(name));
        tavo::Script::Get().Run("cameraMakeNode " + std::to_string(1 + Draw(3)) + " \"\"");
        // Which of these exist depends on the number drawn above; Keep passes over those that are
        // not found.
        for (const char* end : {"_group", "_aim", "_up"})
            Keep(tavo::GetScene().Find(name + end));
    }

    void MakeLight() {
        constexpr const char* kTypes[] = {"pointLight", "directionalLight", "spotLight", "ambientLight",
                                          "areaLight"};
        Keep(MFnDagNode().create(kTypes[Draw(5)]));
    }

    /// One node follows others, as far as there are free places.
    void Constrain() {
        constexpr struct {
            const char *type, *output, *driven;
        } kKinds[] = {
            {"pointConstraint", "constraintTranslate", "translate"},
            {"orientConstraint", "constraintRotate", "rotate"},
            {"scaleConstraint", "constraintScale", "scale"},
            {"aimConstraint", "constraintRotate", "rotate"},
            {"parentConstraint", "constraintTranslate", "translate"},
        };
        const auto& kind = kKinds[Draw(5)];
        const MObject driven = Any(MFn::kTransform);
        // The constraint is created below the very node it is to drive.
        const MFnDependencyNode constraint(MFnDagNode().create(kind.type, driven));
        Keep(constraint.object());
        MDGModifier modifier;
        modifier.connect(constraint.findPlug(kind.output), MFnDependencyNode(driven).findPlug(kind.driven));
        // A draw of 2 runs for 2, 1 and 0, so there are one to three sources. Their places are
        // drawn from three as well, so two sources can want the same one, and the driven node can
        // be picked as its own source.
        for (int i = Draw(3); i >= 0; --i)
            modifier.connect(MFnDependencyNode(Any(MFn::kTransform)).findPlug(kind.driven),
                             constraint.findPlug("target")[unsigned(Draw(3))].child(0));
        modifier.doIt();
    }

    void Instance() {
        tavo::Node* node = AnyNode(MFn::kDagNode);
        tavo::Node* parent = AnyNode(MFn::kTransform);
        if (node && parent)
            tavo::GetScene().AddInstance(*node, *parent);
    }

    // Draws once and gives null if the pick is gone from the scene; it does not look for another,
    // so callers must check even when living nodes exist.
    tavo::Node* AnyNode(MFn::Type kind) {
        auto* node = dynamic_cast<tavo::Node*>(Any(kind).get().get());
        return node && node->IsAlive() ? node : nullptr;
    }

    const std::function<int(int count)> mDraw;
    std::vector<MObject> mObjects;
};
