/*
 * Runs random edits on the scene and, after each one, a wide round of queries through the host
 * API, then compares the scene's text from before and after the queries. Change and Ask draw from
 * the same generator, which is seeded anew for each run, so the seed and step printed on a failure
 * are enough to find the case again. The queries also meet null objects and deleted nodes, so
 * apart from a few expectations their results are ignored.
 */
#include "host/api/miterators.h"
#include "tests/host/randomuser.h"

#include <gtest/gtest.h>

#include <random>

namespace {

/// Also asks for all that exports want to know.
class CuriousUser : public RandomUser {
public:
    using RandomUser::RandomUser;

    void Ask() {
        const MObject object = Any(MFn::kNone);
        const MFnDependencyNode node(object);
        MPlugArray plugs;
        node.getConnections(plugs);
        // The extra 1 lets the index equal the count, one past the last attribute, and keeps the
        // draw legal when the count is 0.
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
        // Without an influence, length() - 1 would wrap round, so the weights are asked for only
        // when there is one.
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
};

TEST(RandomTest, AskingNeverChangesTheSceneAndNothingCrashes) {
    for (unsigned seed = 0; seed < 5; seed++) {
        std::mt19937 random(seed);
        CuriousUser user([&](int count) { return std::uniform_int_distribution<int>(0, count - 1)(random); });
        for (int step = 0; step < 60; step++) {
            user.Change();
            // Taken after the change, so that a difference can come only from Ask.
            const std::string before = tavo::GetScene().Write();
            user.Ask();
            ASSERT_EQ(tavo::GetScene().Write(), before) << seed << " " << step;
        }
    }
}

} // namespace
