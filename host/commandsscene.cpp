#include "host/api/munits.h"
#include "host/commands.h"
#include "host/curve.h"
#include "host/geometry.h"
#include "host/nodetypes.h"
#include "host/sceneaccess.h"

#include <algorithm>
#include <numbers>

namespace tavo {

Node& RequireNode(const std::string& name) {
    if (Node* node = GetScene().Find(name))
        return *node;
    throw ScriptError(
        (GetScene().FindAll(name, 1).empty() ? "no such node: " : "several nodes go by the name ") + name);
}

Plug& RequirePlug(const std::string& name) {
    if (Plug* plug = GetScene().FindPlug(name))
        return *plug;
    throw ScriptError("no such attribute: " + name);
}

void Require(bool isDone, const std::string& failure) {
    if (!isDone)
        throw ScriptError(failure);
}

std::string GetScriptName(Node& node) {
    const DagPath path = GetPath(node);
    return path.empty() ? node.GetName() : GetPartialName(path);
}

Item GetItem(Node& node) {
    return {std::static_pointer_cast<Node>(node.shared_from_this()), GetPath(node), nullptr};
}

double ToRadians(double degrees) { return degrees * std::numbers::pi / 180; }

namespace {

void Append(Answer& answer, Plug& plug) {
    if (plug.GetChildCount() > 0) {
        for (std::size_t child = 0; child < plug.GetChildCount(); ++child)
            Append(answer, plug.GetChild(child));
        return;
    }
    const Value value = plug.GetValue();
    if (const auto* number = std::get_if<double>(&value))
        answer.push_back(NumberText(*number));
    else if (const auto* text = std::get_if<std::string>(&value))
        answer.push_back(*text);
    else if (const auto* matrix = std::get_if<MMatrix>(&value))
        for (const auto& row : matrix->matrix)
            for (const double cell : row)
                answer.push_back(NumberText(cell));
    else
        throw ScriptError("the attribute has no value that a script can hold: " + plug.GetName());
}

/// Values are those that the scene keeps: radians, centimetres, seconds.
Answer GetAttribute(const CommandCall& call) {
    Answer answer;
    Append(answer, RequirePlug(call.GetWord(0)));
    return answer;
}

MMatrix ReadMatrix(const CommandCall& call, std::size_t first) {
    MMatrix matrix;
    for (std::size_t cell = 0; cell < 16; ++cell)
        matrix[unsigned(cell / 4)][cell % 4] = ReadNumber(call.GetWord(first + cell));
    return matrix;
}

/// setAttr PLUG VALUE, PLUG -type "string" TEXT or PLUG -type "matrix" and 16 numbers. All are plain words,
/// so that a text may begin with a dash.
Answer SetAttribute(const CommandCall& call) {
    Plug& plug = RequirePlug(call.GetWord(0));
    const bool hasType = call.GetWord(1) == "-type";
    const std::string type = hasType ? call.GetWord(2) : "";
    const std::string& first = call.GetWord(hasType ? 3 : 1);

    bool isSet = false;
    if (type == "string")
        isSet = plug.SetValue(first);
    else if (type == "matrix")
        isSet = plug.SetValue(ReadMatrix(call, 3));
    else if (hasType)
        throw ScriptError("no such type: " + type);
    else if (plug.GetChildCount() == 3)
        isSet = plug.SetVector({ReadNumber(first), ReadNumber(call.GetWord(2)), ReadNumber(call.GetWord(3))});
    else
        isSet = plug.SetValue(plug.GetAttribute().type == Attribute::Bool ? double(ReadBool(first))
                                                                          : ReadNumber(first));
    Require(isSet, "locked, driven or of another type: " + call.GetWord(0));
    return {};
}

Answer ConnectAttributes(const CommandCall& call) {
    Plug& source = RequirePlug(call.GetWord(0));
    Plug& destination = RequirePlug(call.GetWord(1));
    Require(GetScene().Connect(source, destination),
            "can't connect " + call.GetWord(0) + " to " + call.GetWord(1));
    return {};
}

/// listConnections [-type TYPE] [-s 0|1] [-d 0|1] PLUG: the nodes that feed the plug (-s) and that it feeds
/// (-d).
Answer ListConnections(const CommandCall& call) {
    Plug& plug = RequirePlug(call.GetWord(0));
    std::vector<Plug*> others;
    if (Plug* source = plug.GetSource(); source && (!call.Has("s") || ReadBool(call.Get("s"))))
        others.push_back(source);
    if (!call.Has("d") || ReadBool(call.Get("d")))
        others.insert(others.end(), plug.GetDestinations().begin(), plug.GetDestinations().end());

    Answer names;
    for (Plug* other : others) {
        const std::string name = GetScriptName(other->GetNode());
        if ((!call.Has("type") || call.Get("type") == other->GetNode().GetType().name) &&
            std::find(names.begin(), names.end(), name) == names.end())
            names.push_back(name);
    }
    return names;
}

/// select -cl empties the selection, -tgl takes out what is in it and adds the rest, -r replaces it.
Answer Select(const CommandCall& call) {
    std::vector<Item> items;
    for (const std::string& word : call.GetWords()) {
        const auto item = GetScene().FindItem(word);
        Require(item.has_value(), "no such object: " + word);
        items.push_back(*item);
    }

    ItemList& selection = GetScene().selection;
    if (!call.Has("tgl"))
        selection.clear();
    for (const Item& item : items)
        if (call.Has("tgl"))
            selection.Toggle(item);
        else
            selection.Add(item);
    return {};
}

/// The plugs of the selected nodes that something drives.
std::vector<Plug*> GetDrivenPlugs() {
    std::vector<Plug*> plugs;
    for (const Item& item : GetScene().selection)
        item.node->ForEachPlug([&](Plug& plug) {
            // A driven compound drives children that nobody has asked for yet.
            for (std::size_t child = 0; plug.GetSource() && child < plug.GetChildCount(); ++child)
                plug.GetChild(child);
            if (plug.GetAttribute().IsNumber() && !plug.IsArray() && plug.FindDriver())
                plugs.push_back(&plug);
        });
    return plugs;
}

/// delete NODE...; with -channels, the animation of the selected nodes.
Answer Delete(const CommandCall& call) {
    // One of them may lie below another, or hold the plug that another one drives.
    std::vector<std::shared_ptr<Node>> leaving;
    for (const std::string& name : call.GetWords())
        leaving.push_back(GetItem(RequireNode(name)).node);
    if (call.Has("channels"))
        for (Plug* plug : GetDrivenPlugs())
            if (Node* curve = FindCurveNode(*plug))
                leaving.push_back(GetItem(*curve).node);
    for (const auto& node : leaving)
        GetScene().Delete(*node);
    return {};
}

/// bakeResults -t "FIRST:LAST", in the time unit of the interface: whatever drives the selected nodes gives
/// way to curves with a key for each unit of time.
Answer Bake(const CommandCall& call) {
    const std::string& range = call.Get("t");
    const auto colon = std::min(range.find(':'), range.size() - 1);
    const double first = ReadNumber(range.substr(0, colon));
    const double last = ReadNumber(range.substr(colon + 1));

    std::vector<std::pair<Plug*, Curve>> curves;
    for (Plug* plug : GetDrivenPlugs())
        curves.emplace_back(plug, Curve());
    double& now = GetScene().currentTime;
    const double before = now;
    for (double time = first; time <= last; ++time) {
        now = MTime(time).as(MTime::kSeconds);
        for (auto& [plug, curve] : curves)
            curve.Add({now, plug->GetNumber(), {}, {}});
    }
    now = before;

    for (auto& [plug, curve] : curves) {
        for (Plug* driven = plug; driven; driven = driven->GetParent())
            if (driven->GetSource())
                GetScene().Disconnect(*driven->GetSource(), *driven);
        if (Node* node = CreateCurveNode(*plug))
            EditCurve(*node).keys = curve.keys;
    }
    return {};
}

Answer Parent(const CommandCall& call) {
    Require(GetScene().SetParent(RequireNode(call.GetWord(0)), RequireNode(call.GetWord(1))),
            call.GetWord(0) + " can't go under " + call.GetWord(1));
    return {};
}

Answer ChangeNamespace(const CommandCall& call) {
    if (call.Has("add"))
        Require(GetScene().AddNamespace(call.Get("add")), "the namespace exists: " + call.Get("add"));
    if (call.Has("set"))
        Require(GetScene().SetNamespace(call.Get("set")), "no such namespace: " + call.Get("set"));
    return {};
}

/// namespaceInfo -lon: those directly under the current one, each with the name of its parent.
Answer ListNamespaces(const CommandCall&) {
    Answer names = GetScene().GetNamespaces();
    for (std::string& name : names) {
        const auto parent = name.rfind(':', name.rfind(':') - 1);
        if (name.find(':') != name.npos && parent != name.npos)
            name.erase(0, parent + 1);
    }
    return names;
}

/// upAxis -q -axis; upAxis -axis y|z. Nothing in the scene turns with it.
Answer UpAxis(const CommandCall& call) {
    if (!call.IsQuery()) {
        const std::string& axis = call.Get("axis");
        Require(axis == "y" || axis == "z", "the up axis is y or z, not " + axis);
        GetScene().upAxis = axis[0];
    }
    return {std::string(1, GetScene().upAxis)};
}

/// In the time unit of the interface.
Answer CurrentTime(const CommandCall& call) {
    Scene& scene = GetScene();
    if (call.IsQuery())
        return {NumberText(MTime(scene.currentTime, MTime::kSeconds).as(MTime::uiUnit()))};
    scene.currentTime = MTime(ReadNumber(call.GetWord(0))).as(MTime::kSeconds);
    return {};
}

/// transformLimits -tx MIN MAX -etx 0|1 0|1 ... NODE; rotations in degrees.
Answer SetLimits(const CommandCall& call) {
    // The limits of a transform are one array: scale from 0, rotation from 12, translation from 18, and for
    // each axis the minimum before the maximum.
    const std::map<char, int> starts = {{'s', 0}, {'r', 12}, {'t', 18}};

    Require(!call.IsQuery() && !call.IsEdit(), "transformLimits only sets limits");
    Plug& limits = RequireNode(call.GetWord(0))["#limit"];
    for (const auto& [flag, values] : call.GetFlags()) {
        const bool isSwitch = flag[0] == 'e';
        const char kind = flag[isSwitch];
        const int first = starts.at(kind) + 2 * (flag.back() - 'x');
        for (int end = 0; end < 2; ++end) {
            Plug& limit = limits.GetElement(first + end);
            const double value = ReadNumber(values[std::size_t(end)]);
            if (isSwitch)
                limit.FindChild("#enabled")->SetValue(value);
            else
                limit.FindChild("#value")->SetValue(kind == 'r' ? ToRadians(value) : value);
        }
    }
    return {};
}

/// rotationInterpolation -q CURVE, or -c "quaternion" or "none" for curves and for plugs; those that no curve
/// drives are passed over.
Answer RotationInterpolation(const CommandCall& call) {
    if (call.IsQuery()) {
        const std::string kind = RequireNode(call.GetWord(0))["rotationInterpolation"].GetText();
        return {kind.empty() ? "none" : kind};
    }
    for (const std::string& word : call.GetWords()) {
        if (Node* curve = word.find('.') == word.npos ? &RequireNode(word) : FindCurveNode(RequirePlug(word)))
            (*curve)["rotationInterpolation"].SetValue(call.Get("c"));
    }
    return {};
}

/// setDrivenKeyframe -q -cd PLUG: what drives the plug through its curve, by a connection to the curve's
/// "input".
Answer AskDriver(const CommandCall& call) {
    Node* curve = FindCurveNode(RequirePlug(call.GetWord(0)));
    Plug* driver = curve ? (*curve)["input"].GetSource() : nullptr;
    return {driver ? GetScriptName(driver->GetNode()) + "." + driver->GetName() : "No drivers."};
}

/// aimConstraint -q -worldUpObject NODE; aimConstraint -e -worldUpObject OBJECT NODE.
Answer AimConstraint(const CommandCall& call) {
    Plug& up = RequireNode(call.GetWord(0))["worldUpMatrix"];
    if (call.IsQuery())
        return up.GetSource() ? Answer{GetScriptName(up.GetSource()->GetNode())} : Answer();
    Require(call.IsEdit(), "aimConstraint makes no nodes");
    Node& object = RequireNode(call.Get("worldUpObject"));
    Require(GetScene().Connect(object["worldMatrix"].GetElement(0), up, true), "can't connect the up object");
    return {};
}

Node& CreateNode(const std::string& type, const std::string& name = {}, Node* parent = nullptr) {
    Node* node = GetScene().CreateNode(type, name, parent);
    Require(node != nullptr, "no such node type: " + type);
    return *node;
}

/// A new camera, selected. Flags that name no attribute of the shape are only accepted.
Answer CreateCamera(const CommandCall& call) {
    Require(!call.IsQuery() && !call.IsEdit(), "camera only makes new ones");
    Node& camera = CreateNode("transform", GetScene().MakeName("camera"));
    Node& shape = CreateNode("camera", camera.GetName() + "Shape", &camera);
    const std::vector<std::string> fits = {"Fill", "Horizontal", "Vertical", "Overscan"};
    for (const auto& [flag, values] : call.GetFlags()) {
        const auto fit = std::find(fits.begin(), fits.end(), values.back());
        if (Plug* plug = shape.FindPlug(flag))
            plug->SetValue(fit != fits.end() ? double(fit - fits.begin()) : ReadNumber(values.back()));
    }
    GetScene().selection.clear();
    GetScene().selection.Add(GetItem(camera));
    return {GetScriptName(camera), GetScriptName(shape)};
}

Node& CreateLocator(const std::string& name, Node& parent) {
    Node& locator = CreateNode("transform", name, &parent);
    CreateNode("locator", name + "Shape", &locator);
    return locator;
}

/// cameraMakeNode COUNT "": gives the selected camera a point to look at (2) and one that is up (3), all
/// under a group that turns the camera. Leaves camera, up point and aim point selected.
Answer MakeCameraGroup(const CommandCall& call) {
    Scene& scene = GetScene();
    const int count = ReadInteger(call.GetWord(0));
    const Node* shape = scene.selection.size() == 1 ? scene.selection[0].node->GetShape() : nullptr;
    Require(shape && shape->Is(MFn::kCamera) && count >= 1 && count <= 3,
            "cameraMakeNode: select one camera");
    if (count == 1)
        return {};

    Node& camera = *scene.selection[0].node;
    Node& group = CreateNode("lookAt", camera.GetName() + "_group", camera.GetParents().at(0));
    scene.SetParent(camera, group);
    scene.Connect(group["constraintRotate"], camera["rotate"]);

    Node& aim = CreateLocator(camera.GetName() + "_aim", group);
    aim["translateZ"].SetValue(-camera.GetShape()->FindPlug("centerOfInterest")->GetNumber());
    Plug& target = group["target"].GetElement(0);
    for (unsigned axis = 0; axis < 3; ++axis)
        scene.Connect(aim["translate"].GetChild(axis), target.GetChild(0).GetChild(axis));
    scene.Connect(aim["rotatePivot"], target.GetChild(1));
    scene.Connect(aim["rotatePivotTranslate"], target.GetChild(2));
    scene.Connect(aim["parentMatrix"].GetElement(0), target.GetChild(3));

    // The camera's path goes through the group now.
    scene.selection.clear();
    scene.selection.Add(GetItem(camera));
    if (count == 3) {
        Node& up = CreateLocator(camera.GetName() + "_up", group);
        up["translateY"].SetValue(1.0);
        scene.Connect(up["worldMatrix"].GetElement(0), group["worldUpMatrix"]);
        scene.selection.Add(GetItem(up));
    }
    scene.selection.Add(GetItem(aim));
    return {};
}

/// polyUVSet -q -allUVSets MESH or -q -allUVSetsIndices MESH
Answer AskUVSets(const CommandCall& call) {
    Node& node = RequireNode(call.GetWord(0));
    Node* shape = node.Is(MFn::kShape) ? &node : node.GetShape();
    const auto mesh = shape ? GetMesh(*shape) : nullptr;
    Require(mesh != nullptr, "no mesh: " + call.GetWord(0));

    Answer answer;
    for (const auto& set : mesh->uvSets)
        answer.push_back(call.Has("allUVSets") ? set.name : std::to_string(answer.size()));
    return answer;
}

/// uvLink -uvSet MESH.uvSet[INDEX].uvSetName -texture FILE
Answer LinkUVSet(const CommandCall& call) {
    Require(GetScene().Connect(RequirePlug(call.Get("uvSet")), RequireNode(call.Get("texture"))["uvLink"]),
            "can't link " + call.Get("uvSet"));
    return {};
}

} // namespace

const CommandTable& GetSceneCommands() {
    static const CommandTable table = {
        {"getAttr", nullptr, GetAttribute},
        {"setAttr", nullptr, SetAttribute},
        {"connectAttr", "", ConnectAttributes},
        {"listConnections", "type:1 s:1 d:1", ListConnections},
        {"select", "cl tgl r", Select},
        {"delete", "channels unitlessAnimationCurves:1 hierarchy:1 controlPoints:1 shape:1", Delete},
        {"bakeResults", "simulation:1 t:1", Bake},
        {"parent", "", Parent},
        {"namespace", "set:1 add:1", ChangeNamespace},
        {"namespaceInfo", "lon", ListNamespaces},
        {"transformLimits",
         "tx:2 ty:2 tz:2 etx:2 ety:2 etz:2 rx:2 ry:2 rz:2 erx:2 ery:2 erz:2 "
         "sx:2 sy:2 sz:2 esx:2 esy:2 esz:2",
         SetLimits},

        {"currentTime", "", CurrentTime},
        {"upAxis", "axis:1", UpAxis},
        {"jointDisplayScale", "a",
         [](const CommandCall&) { return Answer{NumberText(GetScene().jointDisplayScale)}; }},
        {"rotationInterpolation", "c:1", RotationInterpolation},
        {"setDrivenKeyframe", "cd", AskDriver},
        {"aimConstraint", "worldUpObject:1", AimConstraint},

        {"camera",
         "centerOfInterest:1 focalLength:1 lensSqueezeRatio:1 cameraScale:1 horizontalFilmAperture:1 "
         "horizontalFilmOffset:1 verticalFilmAperture:1 verticalFilmOffset:1 filmFit:1 overscan:1 "
         "motionBlur:1 "
         "shutterAngle:1 nearClipPlane:1 farClipPlane:1 orthographic:1 orthographicWidth:1",
         CreateCamera},
        {"objectMoveCommand", "", [](const CommandCall&) { return Answer(); }},
        {"cameraMakeNode", "", MakeCameraGroup},

        {"shadingNode", "at au",
         [](const CommandCall& call) { return Answer{CreateNode(call.GetWord(0)).GetName()}; }},
        {"polyUVSet", "allUVSets allUVSetsIndices", AskUVSets},
        {"uvLink", "uvSet:1 texture:1", LinkUVSet},

        // The whole scene as text.
        {"writeScene", "", [](const CommandCall&) { return Answer{GetScene().Write()}; }},
    };
    return table;
}

} // namespace tavo
