/*
 * Times the host itself on work that imports and exports ask of it, with no file involved. Each
 * case is a function that prepares a scene and returns the work to be timed. CompareSizes clears
 * the scene, prepares and measures, first for one size and then for twice as much. Several cases
 * check their results through Require, so a wrong answer ends the run.
 */
#include "bench/hostscene.h"

#include "host/api/mfndata.h"
#include "host/api/mfndeformer.h"
#include "host/api/mfnset.h"
#include "plugin/ozatavohostfunctions.h"

#include <functional>

namespace {

/// Twice the work should take about twice the time. Work begins when it is prepared.
void CompareSizes(const std::string& what, int size,
                  const std::function<std::function<void()>(int)>& prepare) {
    for (const int count : {size, 2 * size}) {
        tavo::GetScene().Clear();
        // The argument prepare(count) is evaluated before Measure is entered, so what a case does
        // before it returns its lambda is not timed.
        Measure(std::to_string(count) + " " + what, count, prepare(count));
    }
}

/// A skin as an import makes it: bound, emptied, weighted, normalised; then read as an export does.
void BindCharacter(int pointCount) {
    constexpr int kJointCount = 100;
    MakeStrip(pointCount, "skin");
    std::string joints, zeros;
    MObject parent;
    for (int i = 0; i < kJointCount; i++) {
        MFnIkJoint joint;
        parent = joint.create(parent);
        // Each joint is placed relative to its parent, so the chain spans the strip: 10,000 points
        // give steps of 50.
        joint.setTranslation({double(pointCount) / 2 / kJointCount, 0, 0}, MSpace::kTransform);
        joints += " " + std::string(joint.name().asChar());
        zeros += "-tv " + std::string(joint.name().asChar()) + " 0 ";
    }
    MString name;
    MGlobal::executeCommand(MString("select -r skin") + joints.c_str() +
                                "; newSkinCluster \"-toSelectedBones -mi 5 -dr 4\"",
                            name);
    // Takes the weights of the binding away from all joints in one command, so that only those set
    // below count.
    Run("select -r skin; skinPercent " + zeros + name.asChar());

    MSelectionList list;
    // The order counts: the skin is read back at index 0 and the mesh at index 1.
    list.add(name);
    list.add("skin");
    MObject node;
    MDagPath path;
    list.getDependNode(0, node);
    list.getDagPath(1, path);
    MFnSkinCluster skin(node);
    MFnSingleIndexedComponent part, all;
    MFloatArray weights;
    for (int joint = 0; joint < kJointCount; joint++) {
        part.create(MFn::kMeshVertexComponent);
        // Each joint takes a twentieth of the points and starts a hundredth further on, so five
        // joints share a point. With 10,000 points, joint 99 starts at 9900 and wraps round to end
        // at 399. Five weights of 0.3 make 1.5, which the normalising below brings to 0.2 each.
        for (int i = 0; i < pointCount / 20; i++)
            part.addElement((joint * pointCount / kJointCount + i) % pointCount);
        Require(bool(skin.setWeights(path, part.object(), {joint},
                                     MFloatArray(unsigned(pointCount / 20), 0.3f), false)),
                "setWeights");
    }
    Run("skinPercent -normalize true " + std::string(name.asChar()));
    all.create(MFn::kMeshVertexComponent);
    // Stands for all points without listing them.
    all.setCompleteData(pointCount);
    for (unsigned joint = 0; joint < kJointCount; joint++)
        Require(bool(skin.getWeights(path, all.object(), joint, weights)), "getWeights");
}

} // namespace

int main() {
    CompareSizes("points bound to 100 joints, weighted and asked", 10000,
                 [](int size) { return [=] { BindCharacter(size); }; });

    CompareSizes("weights, one a command, on a blended mesh", 5000, [](int size) {
        const MFnMesh mesh = MakeStrip(size, "face"), target = MakeStrip(size, "smile");
        MFnBlendShapeDeformer blend;
        blend.create(mesh.object());
        blend.addTarget(mesh.object(), 0, target.object(), 1);
        // Half of the target is blended in, so the shape is at work while the weights are set.
        MPlug(blend.findPlug("weight")[0]).setValue(0.5);
        Run("cluster -n soft -bf -bs 1.0");
        Run("select -r soft");
        MSelectionList soft;
        soft.add("softSet");
        MObject set;
        soft.getDependNode(0, set);
        // The whole mesh joins the set before the timed commands give its points their weights.
        MFnSet(set).addMember(mesh.object());
        return [=] {
            for (int i = 0; i < size; i++)
                Run("percent -v 0.5 soft face.vtx[" + std::to_string(i) + "]");
        };
    });

    CompareSizes("polygons added to a selection list one by one", 10000, [](int size) {
        // This many points give exactly one square for each polygon that is added.
        const MFnMesh mesh = MakeStrip(2 * size + 2, "skin");
        return [=] {
            MSelectionList list;
            MDagPath path;
            mesh.getPath(path);
            for (int i = 0; i < size; i++) {
                MFnSingleIndexedComponent polygon;
                polygon.create(MFn::kMeshPolygonComponent);
                polygon.addElement(i);
                list.add(path, polygon.object());
            }
            // Adds points of the same mesh by their text names, so the list also has to deal with
            // a second kind of component.
            for (int i = 0; i < size; i++)
                list.add(MString("skin.vtx[") + i + "]");
        };
    });

    CompareSizes("parts toggled by one command, and back one by one", 10000, [](int size) {
        MakeStrip(size, "skin");
        return [=] {
            std::string text = "select -tgl";
            // All points go into one long command; the loop below then toggles each back with a
            // command of its own.
            for (int i = 0; i < size; i++)
                text += " skin.vtx[" + std::to_string(i) + "]";
            Run(text);
            for (int i = 0; i < size; i++)
                Run("select -tgl skin.vtx[" + std::to_string(i) + "]");
        };
    });

    CompareSizes("nodes with default names", 20000, [](int size) {
        return [=] {
            for (int i = 0; i < size; i++)
                MFnTransform().create();
        };
    });

    CompareSizes("nested nodes moved and asked for their names and places", 50000, [](int size) {
        return [=] {
            MObject parent;
            for (int i = 0; i < size; i++) {
                MFnTransform node;
                parent = node.create(parent);
                node.setTranslation({1, 0, 0}, MSpace::kTransform);
                MDagPath path;
                node.getPath(path);
                // Each node is one further along X than its parent, so node i stands at i + 1.
                // Such whole numbers are exact in a double and can be compared with ==.
                Require(path.inclusiveMatrix()(3, 0) == i + 1 && path.partialPathName() == node.name(),
                        "inclusiveMatrix");
            }
        };
    });

    CompareSizes("skinned points shown while a bone moves through 10 frames", 10000, [](int size) {
        const MFnMesh mesh = MakeStrip(size, "skin");
        MFnIkJoint().create();
        // The names joint1 and joint2 used below are the default ones, which relies on the cleared
        // scene.
        MFnIkJoint().create();
        Run("setAttr joint2.translateX " + std::to_string(size / 2) +
            "; select -r skin joint1 joint2; newSkinCluster \"-toSelectedBones -mi 5 -dr 4\"");
        return [=] {
            MPoint point;
            for (int frame = 0; frame < 10; frame++) {
                // Moving the bone alone need not deform anything. Asking for a point after each
                // move makes the host bring the mesh up to date.
                Run("setAttr joint1.translateY " + std::to_string(frame));
                Require(bool(mesh.getPoint(0, point)), "getPoint");
            }
        };
    });

    CompareSizes("namesakes asked for their partial paths to find the last", 4000, [](int size) {
        for (int i = 0; i < size; i++) {
            MFnTransform group, box;
            // The group is created first and takes the odd number, the box the even one, which it
            // then gives up for "box". The last of 4000 groups is transform7999, or 2 * size - 1,
            // provided that freed numbers are not used again.
            box.create(group.create());
            box.setName("box");
        }
        return [=] {
            MDagPath path;
            Require(ExtractPath(MString("transform") + (2 * size - 1) + "|box", path), "ExtractPath");
        };
    });

    CompareSizes("meshes of one group asked for their shaders and sets", 4000, [](int size) {
        MSelectionList meshes;
        for (int i = 0; i < size; i++) {
            MFnMesh mesh;
            mesh.create(3, 1, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {3}, {0, 1, 2});
            meshes.add(mesh.object());
        }
        // One set holds all meshes, so the lookups below show whether its size slows down the
        // search for a single member.
        MFnSet().create(meshes, MFnSet::kRenderableOnly);
        return [=] {
            for (unsigned i = 0; i < meshes.length(); i++) {
                MObject shape;
                MObjectArray groups;
                MIntArray indices;
                MSelectionList one;
                meshes.getDependNode(i, shape);
                one.add(shape);
                MFnMesh(shape).getConnectedShaders(0, groups, indices);
                // Fills the array anew, so the check below counts the sets of the mesh, while the
                // index still comes from getConnectedShaders.
                MGlobal::getAssociatedSets(one, groups);
                Require(groups.length() == 1 && indices[0] == 0, "getAssociatedSets");
            }
        };
    });
}
