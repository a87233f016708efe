#include "host/api/mfnanimcurve.h"
#include "host/api/mfndata.h"
#include "host/api/mfndeformer.h"
#include "host/api/mfngeometry.h"
#include "host/api/mfnset.h"
#include "host/api/mglobal.h"
#include "host/api/miterators.h"
#include "host/deformers.h"
#include "host/script.h"

#include <gtest/gtest.h>

#include <random>

namespace {

/// Does to a small scene what imports, exports and users do to it, at random. Whoever deletes a node keeps
/// hold of it, so that later steps also meet nodes that are gone.
class RandomUser {
public:
    explicit RandomUser(unsigned seed) : mRandom(seed) { tavo::GetScene().Clear(); }

    void Change() {
        switch (Draw(16)) {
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
            MPlug(blend.findPlug("weight")[unsigned(Draw(3))]).setValue(0.5);
            return;
        }
        case 6:
            return Bind(true);
        case 7:
        case 8: {
            MFnSet set(Draw(3) ? Any(MFn::kSet) : MFnSet().create({}, MFnSet::Restriction(Draw(2) * 5)));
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
            modifier.renameNode(Any(MFn::kNone), "name");
            modifier.doIt();
            return;
        }
        case 11:
            MFnMesh(Any(MFn::kMesh)).setPoints(MPointArray(4, {0, double(Draw(9)), 0}));
            return;
        case 12: {
            MFnAnimCurve curve;
            curve.create(MFnDependencyNode(Any(MFn::kTransform)).findPlug("translateX"));
            curve.addKeyframe(MTime(), Draw(9));
            return;
        }
        case 13:
            MGlobal::setActiveSelectionList(AnyParts());
            return;
        default:
            MGlobal::deleteNode(Any(MFn::kNone));
        }
    }

    void Ask() {
        const MObject object = Any(MFn::kNone);
        const MFnDependencyNode node(object);
        MPlugArray plugs;
        node.getConnections(plugs);
        const MPlug plug = node.findPlug(node.attribute(unsigned(Draw(int(node.attributeCount()) + 1))));
        double number;
        MObject value;
        plug[unsigned(Draw(4))].getValue(number);
        plug.getValue(value);
        for (const auto level : {MItDependencyGraph::kNodeLevel, MItDependencyGraph::kPlugLevel})
            for (MItDependencyGraph walk(object, MFn::kNone, MItDependencyGraph::Direction(Draw(2)),
                                         MItDependencyGraph::kBreadthFirst, level);
                 !walk.isDone(); walk.next())
                MFnDependencyNode(walk.thisNode()).name();

        MFnMesh mesh(Any(MFn::kMesh));
        MObjectArray objects;
        MIntArray indices;
        MVectorArray normals;
        mesh.getConnectedShaders(0, objects, indices);
        mesh.getNormals(normals, MSpace::kWorld);
        MGlobal::getAssociatedSets(AnyParts(), objects);
        MSelectionList members;
        MFnSet(Any(MFn::kSet)).getMembers(members, true);

        const MFnSkinCluster skin(Any(MFn::kSkinCluster));
        MDagPathArray influences;
        skin.getInputGeometry(objects);
        skin.getOutputGeometry(objects);
        MDagPath path;
        MFloatArray weights;
        if (skin.influenceObjects(influences) && MDagPath::getAPathTo(objects[0], path)) {
            EXPECT_TRUE(skin.getWeights(path, MObject(), influences.length() - 1, weights));
        }
        const MFnBlendShapeDeformer blend(Any(MFn::kBlendShape));
        blend.getTargets(Any(MFn::kMesh), Draw(3), objects);

        // A node is found by the name that its path gives it.
        if (MDagPath::getAPathTo(Any(MFn::kTransform), path)) {
            EXPECT_EQ(tavo::GetScene().Find(path.partialPathName().asChar()), path.node().get().get());
        }
    }

private:
    int Draw(int count) { return std::uniform_int_distribution<int>(0, count - 1)(mRandom); }

    void Keep(const MObject& object) {
        if (!object.isNull())
            mObjects.push_back(object);
    }
    void Keep(tavo::Node* node) {
        if (node)
            Keep(MObject(node->shared_from_this()));
    }

    void MakeMesh() {
        MFnMesh mesh;
        const MPointArray points{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
        Keep(mesh.create(4, 2, points, {3, 3}, {0, 1, 2, 0, 2, 3}));
        Keep(mesh.object());
    }

    void Bind(bool isRigid = false) {
        tavo::Node* shape = AnyNode(MFn::kMesh);
        std::vector<tavo::Node*> bones{AnyNode(MFn::kJoint), AnyNode(MFn::kTransform)};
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

    MObject Any(MFn::Type kind) {
        for (int tries = 0; tries < 20 && !mObjects.empty(); tries++) {
            const MObject& object = mObjects[std::size_t(Draw(int(mObjects.size())))];
            if (kind == MFn::kNone || object.hasFn(kind))
                return object;
        }
        return {};
    }

    tavo::Node* AnyNode(MFn::Type kind) {
        auto* node = dynamic_cast<tavo::Node*>(Any(kind).get().get());
        return node && node->IsAlive() ? node : nullptr;
    }

    MSelectionList AnyParts() {
        MSelectionList list;
        MDagPath path;
        MFnSingleIndexedComponent polygons;
        polygons.create(MFn::kMeshPolygonComponent);
        polygons.addElement(Draw(2));
        if (Draw(2) && MDagPath::getAPathTo(Any(MFn::kMesh), path))
            list.add(path, polygons.object());
        list.add(Any(MFn::kNone));
        return list;
    }

    std::mt19937 mRandom;
    std::vector<MObject> mObjects;
};

TEST(RandomTest, AskingNeverChangesTheSceneAndNothingCrashes) {
    for (unsigned seed = 0; seed < 5; seed++) {
        RandomUser user(seed);
        for (int step = 0; step < 60; step++) {
            user.Change();
            const std::string before = tavo::GetScene().Write();
            user.Ask();
            ASSERT_EQ(tavo::GetScene().Write(), before) << seed << " " << step;
        }
    }
}

} // namespace
