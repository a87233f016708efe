// Makes a scene in the host, in which a character is dressed and moves. Exports it by the plug-in's command
// and by the host's own, and prints how far the files are from what the host shows. Then imports each file
// into an empty scene, and prints how far that one is from the first. The call names the plug-in:
// "exchangescene ./ozatavo.so".

#include "host/api/mfnanimcurve.h"
#include "host/api/mfnattribute.h"
#include "host/api/mfndata.h"
#include "host/api/mfndeformer.h"
#include "host/api/mfngeometry.h"
#include "host/api/mfnset.h"
#include "host/api/mglobal.h"
#include "host/api/miterators.h"
#include "host/api/munits.h"
#include "host/plugins.h"
#include "host/scene.h"
#include "host/script.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/kozaimporter.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>

using namespace ozaplugins_200602;

/// The scene lasts two seconds.
constexpr int kFrameCount = 48;
constexpr double kFramesPerSecond = 24;

// The scene.

static tavo::Answer Run(const std::string& statements) { return tavo::Script::Get().Run(statements); }

/// Each value as "attribute value": angles in radians, lengths in centimetres.
static void Set(const std::string& node, std::initializer_list<std::string> values) {
    for (const std::string& value : values)
        Run("setAttr " + node + "." + value);
}

static void Connect(const std::string& source, const std::string& destination) {
    Run("connectAttr " + source + " " + destination);
}

static MObject Find(const std::string& name) {
    MSelectionList list;
    MObject node;
    list.add(name);
    list.getDependNode(0, node);
    return node;
}

// LightScene sets rotate and translate by the name given here, so for a light create has to return
// the transform and not the shape.
static MObject Make(const char* type, const std::string& name, const MObject& parent = {}) {
    const MObject node = MFnDagNode().create(type, parent);
    MFnDependencyNode(node).setName(name);
    return node;
}

/// Lets a value swing, with a key at every third frame. Angles are radians.
static void Animate(const std::string& node, const char* attribute, double middle, double swing) {
    // The swing also sets the pace: 0.3 around 0.2 advances the sine by 0.1 + 0.3 / 4 = 0.175 per
    // frame, so the key at frame 3 is 0.2 + 0.3 * sin(0.525), about 0.35. Curves of different
    // swing thus run out of step. The sine is 0 at frame 0, so a curve starts at its middle and
    // not at the value the attribute had.
    MFnAnimCurve curve;
    MStatus status;
    curve.create(MFnDependencyNode(Find(node)).findPlug(attribute), &status);
    if (status.error())
        throw tavo::ScriptError(node + "." + attribute + " can't move");
    for (int frame = 0; frame <= kFrameCount; frame += 3)
        curve.addKey(MTime(frame / kFramesPerSecond, MTime::kSeconds),
                     middle + swing * std::sin(frame * (0.1 + swing / 4)));
}

/// Arms on each other, one for each rotation order, which turn about points beside them.
static void MakeCrane() {
    // Null for the first arm, which so stands at the top. Each later arm hangs below the one
    // before, so Crane5's world matrix gathers the rotations, pivots and scales of six levels.
    MObject parent;
    for (int order = 0; order < 6; ++order) {
        const std::string name = "Crane" + std::to_string(order);
        parent = Make("transform", name, parent);
        Set(name, {"rotateOrder " + std::to_string(order), "translate 1 2 0", "rotateAxis 0 0.5 0",
                   "rotatePivot 0 1 0", "rotatePivotTranslate 0 0.5 0", "scalePivot 1 0 0",
                   "scalePivotTranslate 0 0 1"});
        Animate(name, "rotateX", 0.2, 0.3);
        Animate(name, "rotateY", 0.1 * order, 0.5);
        Animate(name, "rotateZ", -0.4, 0.8);
        Animate(name, "scaleY", 1, 0.1);
    }
}

/// Joints that stretch. What stands on them keeps its size.
static void MakeSkeleton() {
    MObject parent;
    std::string above;
    for (const std::string name : {"Hips", "Chest", "Head"}) {
        parent = Make("joint", name, parent);
        // Hips has no joint above it. For the others, inverseScale takes the scale of the joint
        // above, which segmentScaleCompensate uses to undo it; without the connection, a stretched
        // Hips would stretch Chest as well.
        if (!above.empty()) {
            Set(name, {"translate 0 3 0", "jointOrient 0 0.3 0", "segmentScaleCompensate 1"});
            Connect(above + ".scale", name + ".inverseScale");
        }
        above = name;
    }
}

// Has to follow DressSkeleton: these curves start at rotateZ 0.1 and scaleY 1.2, and a skin made
// after them would be bound in that pose instead of the one that MakeSkeleton leaves.
static void MoveSkeleton() {
    Animate("Hips", "translateX", 0, 4);
    for (const char* name : {"Hips", "Chest", "Head"}) {
        Animate(name, "rotateX", 0, 0.4);
        Animate(name, "rotateZ", 0.1, 0.3);
        Animate(name, "scaleY", 1.2, 0.2);
    }
}

/// A coat is a tube of eight polygons around and six up.
constexpr int kAround = 8;
// Rows of points, one more than rows of polygons: 8 * 7 = 56 points and 8 * 6 = 48 polygons.
constexpr int kRows = 7;

static MObject MakeCoat(const char* name, double radius) {
    MPointArray points;
    MFloatArray u, v;
    MIntArray counts, corners;
    // i % kAround is the column, and i / kAround, a whole-number division, the row and the height.
    // For i = 10 and radius 1 that is column 2 of row 1: a quarter turn, the point (0, 1, 1) and
    // the UV (2/8, 1/7).
    for (int i = 0; i < kAround * kRows; ++i) {
        const double angle = i % kAround * 2 * std::numbers::pi / kAround;
        points.append({radius * std::cos(angle), double(i / kAround), radius * std::sin(angle)});
        u.append(float(i % kAround) / kAround);
        v.append(float(i / kAround) / kRows);
    }
    for (int i = 0; i < kAround * (kRows - 1); ++i) {
        // The neighbour in the same row, wrapped at its end to close the tube: 15 gives 15 - 7 + 0
        // = 8. Its polygon has the corners 15, 23, 16, 8.
        const int next = i - i % kAround + (i + 1) % kAround;
        counts.append(4);
        for (const int corner : {i, i + kAround, next + kAround, next})
            corners.append(corner);
    }
    MFnMesh mesh;
    // create returns the transform, while the function set goes on to stand for the mesh itself,
    // so the two names go to different nodes. The Shape name matters: DressSkeleton animates the
    // blend shape's weight as "WideCoatShape".
    const MObject transform =
        mesh.create(int(points.length()), int(counts.length()), points, counts, corners);
    MFnDependencyNode(transform).setName(name);
    mesh.setName(std::string(name) + "Shape");
    mesh.setUVs(u, v);
    mesh.assignUVs(counts, corners);
    return mesh.object();
}

/// A coat that the wind fills, bound to the skeleton.
static void DressSkeleton() {
    // Both coats have the same points in the same order and differ in radius alone, as the blend
    // shape pairs points by number.
    const MObject coat = MakeCoat("Coat", 1);
    const MObject wide = MakeCoat("WideCoat", 2);
    // Made before the skin, so the wind works on the coat at rest and the joints then carry the
    // result. GetPoints applies shapes and links in that order, too.
    MFnBlendShapeDeformer wind;
    wind.create(coat);
    wind.setName("Wind");
    wind.addTarget(coat, 0, wide, 1);
    Animate("Wind", "WideCoatShape", 0.5, 0.5);
    // It is there for its shape only.
    Set("WideCoat", {"visibility 0"});

    // Each point goes with the joint below and the one above it, the nearer the more.
    const std::string skin =
        Run("select -r Hips Chest Head Coat; newSkinCluster \"-toSelectedBones -mi 2 -dr 4\"").at(0);
    MFnSingleIndexedComponent points;
    points.create(MFn::kMeshVertexComponent);
    points.setCompleteData(kAround * kRows);
    // Three weights for each point, with the joints in the order in which they were selected. They
    // stand at heights 0, 3 and 6, and a weight falls to 0 over three rows: row 1 gets 2/3, 1/3
    // and 0. The weights of a point add up to 1, which the sum in GetPoints relies on.
    MFloatArray weights;
    for (int i = 0; i < kAround * kRows; ++i)
        for (int joint = 0; joint < 3; ++joint)
            weights.append(float(std::max(0.0, 1 - std::abs(i / kAround - 3 * joint) / 3.0)));
    MDagPath path;
    MDagPath::getAPathTo(coat, path);
    MFnSkinCluster(Find(skin)).setWeights(path, points.object(), {0, 1, 2}, weights);
}

/// A shader with a picture, for some of a mesh's polygons.
static void Paint(const std::string& polygons, const std::string& name, const MColor& color) {
    MFnPhongShader shader;
    shader.create();
    shader.setName(name);
    shader.setColor(color);
    MSelectionList shown;
    shown.add(polygons);
    MFnSet group;
    group.create(shown, MFnSet::kRenderableOnly);
    group.setName(name + "Group");
    const std::string picture = Run("shadingNode -at file").at(0);
    const std::string place = Run("shadingNode -au place2dTexture").at(0);
    Set(picture, {"fileTextureName -type \"string\" " + name + ".tif"});
    Set(place, {"repeatU 2"});
    Connect(place + ".outUV", picture + ".uv");
    Connect(picture + ".outColor", name + ".color");
    Connect(name + ".outColor", name + "Group.surfaceShader");
}

/// Has a node follow others, the later ones more.
static void Constrain(const char* type, const std::string& node, const std::string& attribute,
                      const std::string& input, std::initializer_list<std::string> sources) {
    const std::string name = node + "_" + type;
    Make(type, name, Find(node));
    int count = 0;
    for (const std::string& source : sources) {
        // count grows here, so the weight below is one more than the index: Head gets target[0]
        // and weight 1, Crane5 target[1] and weight 2. The lamp then stands two thirds of the way
        // from Head to Crane5.
        const std::string target = "target[" + std::to_string(count++) + "].";
        Connect(source + "." + attribute, name + "." + target + input);
        // The source's own value is local. Its parent's matrix takes it into the world, which
        // matters as Head and Crane5 both hang below other nodes.
        Connect(source + ".parentMatrix[0]", name + "." + target + "tpm");
        Set(name, {target + "targetWeight " + std::to_string(count)});
    }
    const std::string output = attribute == "translate" ? ".constraintTranslate" : ".constraintRotate";
    for (const char* axis : {"X", "Y", "Z"})
        Connect(name + output + axis, node + "." + attribute + axis);
}

/// A lamp between head and crane, a bulb that turns with the crane, and a camera that passes by.
static void LightScene() {
    // Head and Crane5 have to exist by now. The spot light, the point light and the camera reach
    // the three cases of GetPlace: turned about X, not turned, and turned about Y.
    Make("spotLight", "Lamp");
    Make("pointLight", "Bulb");
    Set("Lamp", {"rotate 0.3 0.2 0.1"});
    Constrain("pointConstraint", "Lamp", "translate", "tt", {"Head", "Crane5"});
    Constrain("orientConstraint", "Bulb", "rotate", "tr", {"Crane5"});
    Animate("Bulb", "translateY", 5, 1);

    MFnDependencyNode(Find(Run("camera -focalLength 50").at(0))).setName("Eye");
    Animate("Eye", "translateX", 0, 9);
    Animate("Eye", "rotateY", 0, 0.3);
}

/// Values of the user's own.
static void Describe() {
    MFnDependencyNode head(Find("Head"));
    MFnNumericAttribute number;
    head.addAttribute(number.create("mood", "mood", MFnNumericData::kDouble));
    number.setKeyable(true);
    Animate("Head", "mood", 0.5, 0.5);
    MFnTypedAttribute text;
    head.addAttribute(text.create("song", "song", MFnData::kString));
    Set("Head", {"song -type \"string\" \"of the crane\""});
}

// The order matters: the skin needs the joints, the paint needs the coat, the skeleton may move
// only once the coat is bound, and the constraints look for Head and Crane5.
static void MakeScene() {
    MakeCrane();
    MakeSkeleton();
    DressSkeleton();
    Paint("Coat.f[0:23]", "Wool", {0.2f, 0.3f, 0.8f});
    Paint("Coat.f[24:47]", "Fur", {0.9f, 0.8f, 0.6f});
    MoveSkeleton();
    LightScene();
    Describe();
}

// What is measured of a scene.

/// By the names of what they belong to. What is a text itself stands in the name, too.
using Figures = std::map<std::string, std::vector<double>>;

// Filled by RecordHost from the host and by Record from a file. Compare matches figures by name
// and position, so both sides must build the same names, such as "Coat on Hips", and add values in
// the same order, frame after frame.
struct Recording {
    /// World matrices at all frames.
    Figures Places;
    /// Deformed points in the world at all frames.
    Figures Points;
    /// Of the points of a skin, for each joint.
    Figures Weights;
    /// What moves nodes, at all frames.
    Figures Curves;

    // Of the host's scenes alone.

    /// Where each node stands among all, by its path and type, and how many there are.
    Figures Nodes;
    /// The polygons of each material.
    Figures Materials;
    /// U and V of each polygon's corners.
    Figures Uvs;
    /// How much a node follows each of its sources.
    Figures Constraints;
    /// What the user added to nodes, at all frames.
    Figures Attributes;
};

/// Where the curves of a transform are, in the host and in a file.
constexpr struct {
    // Attribute is the host's name, Channel the one that GetKFCurve takes. The host's values are
    // multiplied by Factor, so 0.2 radians become 11.46 degrees.
    const char *Attribute, *Channel;
    /// Files keep degrees.
    double Factor;
} kChannels[] = {{"translate", "T", 1}, {"rotate", "R", 180 / std::numbers::pi}, {"scale", "S", 1}};
constexpr const char* kAxes[] = {"X", "Y", "Z"};

template <typename Numbers>
static void Append(std::vector<double>& figures, const Numbers& numbers, int count) {
    for (int i = 0; i < count; ++i)
        figures.push_back(numbers[i]);
}

// The host's side.

static void RecordPoints(const MFnMesh& mesh, std::vector<double>& figures) {
    for (int i = 0; i < mesh.numVertices(); ++i) {
        MPoint point;
        mesh.getPoint(i, point, MSpace::kWorld);
        figures.insert(figures.end(), {point.x, point.y, point.z});
    }
}

static void RecordWeights(const MFnSkinCluster& skin, Figures& weights) {
    MObjectArray shapes;
    MDagPathArray joints;
    MDagPath path;
    skin.getOutputGeometry(shapes);
    skin.influenceObjects(joints);
    MDagPath::getAPathTo(shapes[0], path);
    MFnSingleIndexedComponent points;
    points.create(MFn::kMeshVertexComponent);
    points.setCompleteData(MFnMesh(path).numVertices());
    // From the mesh up to its transform, whose name the key needs: the SDK's side names a mesh by
    // the node that holds it, so both say "Coat on Hips".
    path.pop();
    for (unsigned joint = 0; joint < joints.length(); ++joint) {
        MFloatArray values;
        skin.getWeights(path, points.object(), joint, values);
        Append(weights[std::string(path.partialPathName().asChar()) + " on " +
                       joints[joint].partialPathName().asChar()],
               values, int(values.length()));
    }
}

static void RecordCurves(const MDagPath& path, const MTime& time, Figures& curves) {
    const MFnDependencyNode node(path.node());
    for (const auto& channel : kChannels)
        for (const char* axis : kAxes) {
            // The status is an error for a plug that no curve drives. Such a channel gets no
            // entry, so Compare doesn't ask for it in a file.
            MStatus status;
            const MPlug plug = node.findPlug(channel.Attribute + std::string(axis));
            const MFnAnimCurve curve(plug, &status);
            if (!status.error())
                curves[plug.name().asChar()].push_back(curve.evaluate(time) * channel.Factor);
        }
}

/// What feeds a plug; null when nothing does.
static MObject FindSource(const MPlug& plug) {
    MPlugArray sources;
    plug.connectedTo(sources, true, false);
    return sources.length() > 0 ? sources[0].node() : MObject();
}

static void RecordMaterials(const MFnMesh& mesh, const std::string& name, Figures& materials) {
    MObjectArray groups;
    MIntArray groupOfPolygon;
    mesh.getConnectedShaders(0, groups, groupOfPolygon);
    for (unsigned polygon = 0; polygon < groupOfPolygon.length(); ++polygon) {
        // The key names the shader and not its group, so a group may come back under another name
        // without counting as a difference. "Wool on Coat" holds the numbers 0 to 23. A polygon
        // without a group has a negative index and is listed under "nothing".
        std::string material = "nothing";
        if (groupOfPolygon[polygon] >= 0) {
            const MFnDependencyNode group(groups[unsigned(groupOfPolygon[polygon])]);
            material = MFnDependencyNode(FindSource(group.findPlug("surfaceShader"))).name().asChar();
        }
        materials[material + " on " + name].push_back(polygon);
    }
}

static void RecordUvs(const MFnMesh& mesh, const std::string& name, Figures& uvs) {
    MStringArray sets;
    mesh.getUVSetNames(sets);
    for (const MString& set : sets) {
        std::vector<double>& figures = uvs[set.asChar() + (" of " + name)];
        MFloatArray u, v;
        mesh.getUVs(u, v, set);
        for (int polygon = 0; polygon < mesh.numPolygons(); ++polygon)
            for (int corner = 0; corner < mesh.polygonVertexCount(polygon); ++corner) {
                // Values are recorded and not UV numbers, so a mesh that counts its UVs in another
                // way still compares as equal. A corner without a UV is skipped, which makes the
                // list shorter.
                int id;
                if (!mesh.getPolygonUVid(polygon, corner, id, set).error())
                    figures.insert(figures.end(), {u[unsigned(id)], v[unsigned(id)]});
            }
    }
}

static void RecordConstraint(const MFnDagNode& constraint, Figures& constraints) {
    const std::string name = constraint.typeName().asChar() +
                             (" of " + std::string(MFnDependencyNode(constraint.parent(0)).name().asChar()));
    const MPlug targets = constraint.findPlug("target");
    for (unsigned i = 0; i < targets.numElements(); ++i) {
        const MPlug target = targets.elementByPhysicalIndex(i);
        const MFnDependencyNode source(FindSource(target.child(constraint.attribute("targetParentMatrix"))));
        double weight = 0;
        target.child(constraint.attribute("targetWeight")).getValue(weight);
        constraints[name + " to " + source.name().asChar()] = {weight};
    }
}

static void RecordAttributes(const MFnDependencyNode& node, Figures& attributes) {
    for (unsigned i = 0; i < node.attributeCount(); ++i) {
        const MObject attribute = node.attribute(i);
        // Passes over what the node's type brings along and keeps what was added to this one node,
        // such as Head's mood.
        if (node.attributeClass(attribute) != MFnDependencyNode::kLocalDynamicAttr)
            continue;
        const MPlug plug = node.findPlug(attribute);
        const std::string name = plug.name().asChar();
        double number;
        MString text;
        // A number is tried first, then a text. For a text, the index alone makes an entry with an
        // empty list, so a changed text shows up in Compare as a missing name.
        if (!plug.getValue(number).error())
            attributes[name].push_back(number);
        else if (!plug.getValue(text).error())
            attributes[name + " \"" + text.asChar() + "\""];
    }
}

/// All that a user sees, but for the four cameras that each scene of the host has.
static std::vector<MDagPath> FindShown() {
    std::vector<MDagPath> paths;
    // Joints are transforms, too, and so come along. Depth first puts a parent before its
    // children, and RecordStill writes down the position that a node gets here.
    for (MItDag walk(MItDag::kDepthFirst, MFn::kTransform); !walk.isDone(); walk.next()) {
        MDagPath path;
        walk.getPath(path);
        const std::string name = path.partialPathName().asChar();
        const bool isOwn = name != "persp" && name != "top" && name != "front" && name != "side";
        bool isVisible = true;
        MFnDependencyNode(path.node()).findPlug("visibility").getValue(isVisible);
        if (isOwn && isVisible && !path.hasFn(MFn::kConstraint))
            paths.push_back(path);
    }
    return paths;
}

/// What stays the same at all frames.
static Recording RecordStill(const std::vector<MDagPath>& paths) {
    Recording recording;
    // Compare looks up expected names only, so a node too many would pass unseen if it weren't for
    // this count. As the entry is already in the map, the first node below gets place 1.
    recording.Nodes["the whole scene"] = {double(paths.size())};
    for (const MDagPath& path : paths) {
        const MFnDagNode node(path);
        const std::string name = path.partialPathName().asChar();
        const std::string type = node.typeName().asChar();
        const double place = double(recording.Nodes.size());
        recording.Nodes[node.fullPathName().asChar() + (", a " + type)] = {place};
        if (path.hasFn(MFn::kMesh)) {
            RecordMaterials(MFnMesh(path), name, recording.Materials);
            RecordUvs(MFnMesh(path), name, recording.Uvs);
        }
    }
    for (MItDependencyNodes walk(MFn::kSkinCluster); !walk.isDone(); walk.next())
        RecordWeights(MFnSkinCluster(walk.thisNode()), recording.Weights);
    for (MItDependencyNodes walk(MFn::kConstraint); !walk.isDone(); walk.next())
        RecordConstraint(MFnDagNode(walk.thisNode()), recording.Constraints);
    return recording;
}

static Recording RecordHost() {
    const std::vector<MDagPath> paths = FindShown();
    Recording recording = RecordStill(paths);
    for (int frame = 0; frame <= kFrameCount; ++frame) {
        const MTime time(frame / kFramesPerSecond, MTime::kSeconds);
        // Comes before anything is read for this frame, since matrices, points and attributes are
        // those of the current time. Curves alone are given the time itself.
        MAnimControl::setCurrentTime(time);
        for (const MDagPath& path : paths) {
            const std::string name = path.partialPathName().asChar();
            const MMatrix place = path.inclusiveMatrix();
            Append(recording.Places[name], &place.matrix[0][0], 16);
            if (path.hasFn(MFn::kMesh))
                RecordPoints(MFnMesh(path), recording.Points[name]);
            RecordCurves(path, time, recording.Curves);
            RecordAttributes(MFnDependencyNode(path.node()), recording.Attributes);
        }
    }
    return recording;
}

// The side of the SDK.

static std::string GetName(const KOzaNode& node) { return node.GetNameWithoutNameSpacePrefix().ToChars(); }

/// Where the node stands. Cameras and lights look along other axes than in the host, which is taken back.
static KOzaXMatrix GetPlace(KOzaNode& node, KTime time) {
    // Starts as the identity, which point lights and nodes without camera or light keep. As the
    // right-hand factor it acts first, in the node's own axes: it takes the host's view along -Z
    // to +X for a camera and to -Y for a light, the axes along which they look in files.
    KOzaXMatrix turn;
    if (node.GetCamera())
        turn.SetR({0, -90, 0, 0});
    else if (node.GetLight() && node.GetLight()->GetLightType() != KOzaLight::ePoint)
        turn.SetR({-90, 0, 0, 0});
    return node.GetGlobalFromCurrentTake(time) * turn;
}

/// The points after the shapes, each moved by the joints that it goes with.
static std::vector<KOzaVector4> GetPoints(KOzaNode& node, KTime time) {
    KOzaMesh& mesh = *node.GetMesh();
    const KOzaVector4* own = mesh.GetControlPoints();
    std::vector<KOzaVector4> shaped(own, own + mesh.GetControlPointsCount());
    // Shapes add up as offsets from the mesh's own points. At 50 percent, a point at radius 1 that
    // the shape has at radius 2 goes to 1.5.
    for (int i = 0; i < mesh.GetShapeCount(); ++i) {
        const double percent = mesh.GetShapeChannel(node.GetCurrentTakeNode(), i)->Evaluate(time);
        for (std::size_t k = 0; k < shaped.size(); ++k)
            shaped[k] += (mesh.GetShape(i)->GetControlPoints()[k] - own[k]) * (percent / 100);
    }

    // Built from the links alone, which presumes a bound mesh whose weights add up to 1 at each
    // point.
    std::vector<KOzaVector4> moved(shaped.size());
    for (int i = 0; i < mesh.GetLinkCount(); ++i) {
        const KOzaLink& link = *mesh.GetLink(i);
        KOzaXMatrix meshWhenBound, jointWhenBound;
        link.GetTransformMatrix(meshWhenBound);
        link.GetTransformLinkMatrix(jointWhenBound);
        // Read from the right: out of the mesh into the world as it was when bound, from there
        // into the joint's space of that moment, and out again with the joint where it is now. For
        // a joint that stands as it did then, its two matrices cancel, and the point keeps its
        // bound place.
        const KOzaXMatrix matrix =
            link.GetLink()->GetGlobalFromCurrentTake(time) * jointWhenBound.Inverse() * meshWhenBound;
        for (int k = 0; k < link.GetControlPointIndicesCount(); ++k) {
            const auto point = std::size_t(link.GetControlPointIndices()[k]);
            moved.at(point) += matrix.MultT(shaped[point]) * link.GetControlPointWeights()[k];
        }
    }
    return moved;
}

static void RecordWeights(const KOzaNode& node, Figures& weights) {
    const KOzaMesh& mesh = *node.GetMesh();
    for (int i = 0; i < mesh.GetLinkCount(); ++i) {
        const KOzaLink& link = *mesh.GetLink(i);
        std::vector<double>& figures = weights[GetName(node) + " on " + GetName(*link.GetLink())];
        // A link may list fewer points than the mesh has, while the host gives a weight for each
        // of them. The zeros make both lists equally long, 56 for Coat, with each weight at its
        // point's number.
        figures.resize(std::size_t(mesh.GetControlPointsCount()));
        for (int k = 0; k < link.GetControlPointIndicesCount(); ++k)
            figures.at(std::size_t(link.GetControlPointIndices()[k])) = link.GetControlPointWeights()[k];
    }
}

static void RecordCurves(KOzaNode& node, KTime time, Figures& curves) {
    for (const auto& channel : kChannels)
        for (const char* axis : kAxes)
            if (KFCurve* curve = node.GetCurrentTakeNode()->GetKFCurve("Transform", channel.Channel, axis))
                curves[GetName(node) + "." + channel.Attribute + axis].push_back(curve->Evaluate(time));
}

static Recording Record(KOzaScene& scene) {
    Recording recording;
    for (KOzaNodeWalk walk(scene.GetRootNode()); KOzaNode* node = walk.NextNode();) {
        const std::string name = GetName(*node);
        // Here frames run inside nodes, in RecordHost nodes inside frames. Under one name the
        // values still come frame after frame in both.
        for (int frame = 0; frame <= kFrameCount; ++frame) {
            KTime time;
            time.SetSecondDouble(frame / kFramesPerSecond);
            Append(recording.Places[name], static_cast<const double*>(GetPlace(*node, time)), 16);
            if (node->GetMesh())
                for (const KOzaVector4& point : GetPoints(*node, time))
                    Append(recording.Points[name], point, 3);
            RecordCurves(*node, time, recording.Curves);
        }
        if (node->GetMesh())
            RecordWeights(*node, recording.Weights);
    }
    return recording;
}

// Both.

/// Prints the largest difference between two scenes, and answers whether it is one of single precision. Only
/// the first scene says what there has to be.
static bool Compare(const char* what, const Figures& expected, const Figures& found) {
    // Starting at 1 keeps the tolerance from falling below 1e-6 for small values. With values up
    // to 12 it is 1.2e-5.
    double largest = 1, difference = 0;
    std::string where;
    std::size_t count = 0;
    for (const auto& [name, figures] : expected) {
        count += figures.size();
        const auto other = found.find(name);
        if (other == found.end() || other->second.size() != figures.size()) {
            std::printf("    %-20s %s is %s\n", what, name.c_str(),
                        other == found.end() ? "missing" : "of another size");
            return false;
        }
        for (std::size_t i = 0; i < figures.size(); ++i) {
            largest = std::max(largest, std::abs(figures[i]));
            const double here = std::abs(figures[i] - other->second[i]);
            // What is no number is infinitely far off.
            if (!(here <= difference)) {
                difference = std::isnan(here) ? HUGE_VAL : here;
                where = ", at " + name;
            }
        }
    }
    if (difference == 0)
        std::printf("    %-20s none in %zu values\n", what, count);
    else
        std::printf("    %-20s %.1g in values up to %.3g%s\n", what, difference, largest, where.c_str());
    return difference < 1e-6 * largest;
}

using Subjects = std::vector<std::pair<const char*, Figures Recording::*>>;
static const Subjects kOfFiles = {{"world matrices", &Recording::Places},
                                  {"points in the world", &Recording::Points},
                                  {"weights", &Recording::Weights},
                                  {"curves", &Recording::Curves}};
// Record leaves these empty, so they need a host's recording on both sides. Against a file, the
// first name would be reported as missing.
static const Subjects kOfHostAlone = {{"names and hierarchy", &Recording::Nodes},
                                      {"materials of faces", &Recording::Materials},
                                      {"UVs", &Recording::Uvs},
                                      {"constraints", &Recording::Constraints},
                                      {"user attributes", &Recording::Attributes}};

static bool Compare(const Recording& expected, const Recording& found, const Subjects& subjects) {
    bool isSame = true;
    // The call stands before "&& isSame", so later subjects are still compared and printed after
    // one has failed.
    for (const auto& [what, figures] : subjects)
        isSame = Compare(what, expected.*figures, found.*figures) && isSame;
    return isSame;
}

static Recording RecordFile(const char* name) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaImporter* importer = manager->CreateKOzaImporter();
    KOzaScene* scene = manager->CreateKOzaScene();
    // Stays empty when the file can't be read. Compare then finds the first name missing, and the
    // run counts as failed.
    Recording recording;
    if (importer->Initialize(name) && importer->Import(*scene))
        recording = Record(*scene);
    else
        std::fprintf(stderr, "%s can't be read: %s\n", name, importer->GetLastErrorString());
    // Comes after Record, as destroying the manager takes the importer and the scene with it. The
    // recording holds names and numbers of its own.
    manager->DestroyKOzaSdkManager();
    return recording;
}

// Answers 0 when the differences are within tolerance, 1 when one isn't or a ScriptError ends the
// run, and 2 for a wrong call.
int main(int argumentCount, char** arguments) {
    if (argumentCount != 2) {
        std::fprintf(stderr, "usage: exchangescene PLUGIN\n");
        return 2;
    }
    bool isSame = true;
    try {
        tavo::Plugins::Get().Load(arguments[1]);
        MakeScene();
        // The measure for both loops below. It is taken, and both files are written, before the
        // second loop clears the scene with "file -f -new".
        const Recording shown = RecordHost();

        // Without the windows, with every key, and with all that files can hold.
        Run("OZAExportShowUI -v false; OZAExportApplyConstantKeyReducer -v false;"
            "OZAExportConstraints -v true; OZAImportShowUI -v false; OZAImportConstraints -v true;"
            "OZAImportMode -v add");
        for (const auto& [file, statement] : {std::pair("command.oza", "OZAExport -f command.oza"),
                                              {"dialog.oza", "file -export dialog.oza"}}) {
            std::printf("Largest differences after \"%s\":\n", statement);
            Run(statement);
            // Reads the file through the SDK without the host's import, so what goes wrong in an
            // export shows here apart from what goes wrong in an import.
            isSame = Compare(shown, RecordFile(file), kOfFiles) && isSame;
        }
        for (const char* statement : {"OZAImport -f command.oza", "file -import dialog.oza"}) {
            std::printf("Largest differences after \"%s\" into an empty scene:\n", statement);
            Run(std::string("file -f -new; ") + statement);
            const Recording imported = RecordHost();
            isSame = Compare(shown, imported, kOfHostAlone) && isSame;
            isSame = Compare(shown, imported, kOfFiles) && isSame;
        }
        tavo::Plugins::Get().Unload("ozatavo");
    } catch (const tavo::ScriptError& error) {
        std::fprintf(stderr, "exchangescene: %s\n", error.what());
        return 1;
    }
    return isSame ? 0 : 1;
}
