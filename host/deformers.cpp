#include "host/deformers.h"

#include "host/nodetypes.h"
#include "host/transform.h"

#include <algorithm>
#include <cmath>

namespace tavo {

namespace {

/// The shape at the start of a shape's history, made when there is no history yet.
void GiveHistory(Node& shape) {
    if (shape["inGeometry"].GetSource())
        return;
    Scene& scene = GetScene();
    Node& original =
        *scene.CreateNode(shape.GetType().name, shape.GetName() + "Orig", shape.GetParents().front());
    original["auxiliary"].Store(1.0);
    original["geometry"].Store(CopyGeometry(shape["geometry"].GetObject()));
    scene.Connect(original["outGeometry"], shape["inGeometry"]);
}

/// How far a point lies from the stretch between two others.
double GetDistance(const MPoint& point, const MPoint& start, const MPoint& end) {
    const MVector along = end - start;
    const double length = along * along;
    const double place = length > 0 ? std::clamp((point - start) * along / length, 0.0, 1.0) : 0;
    return (point - (start + along * place)).length();
}

MPoint GetPlace(Node& node) { return MPoint() * GetWorldMatrix(node); }

/// How far a point lies from a bone: the stretches from a joint to the joints below it, or just its place.
double GetBoneDistance(const MPoint& point, Node& bone) {
    const MPoint start = GetPlace(bone);
    double distance = (point - start).length();
    for (Node* child : bone.GetChildren())
        if (child->Is(MFn::kJoint))
            distance = std::min(distance, GetDistance(point, start, GetPlace(*child)));
    return distance;
}

/// The bones of a point from the closest on. At a joint, where two bones meet, the one that starts there
/// wins.
std::vector<std::pair<double, std::size_t>> SortBones(const MPoint& point, const std::vector<Node*>& bones) {
    std::vector<std::pair<double, std::size_t>> sorted;
    for (std::size_t i = 0; i < bones.size(); i++)
        sorted.emplace_back(GetBoneDistance(point, *bones[i]), i);
    std::stable_sort(sorted.begin(), sorted.end(), [&](const auto& a, const auto& b) {
        if (std::abs(a.first - b.first) > 1e-9)
            return a.first < b.first;
        return GetPath(*bones[a.second]).size() > GetPath(*bones[b.second]).size();
    });
    return sorted;
}

std::vector<MPoint> GetWorldPoints(Node& shape) {
    std::vector<MPoint> points;
    if (const auto* local = GetPoints(shape["outGeometry"].GetObject().get()))
        points = *local;
    const MMatrix world = GetWorldMatrix(shape);
    for (MPoint& point : points)
        point = MPoint(point.x, point.y, point.z) * world;
    return points;
}

Node& AddHandle(Node& transform, bool isAuxiliary) {
    Node& handle = *GetScene().CreateNode("clusterHandle", transform.GetName() + "Handle", &transform);
    handle["auxiliary"].Store(isAuxiliary ? 1.0 : 0.0);
    return handle;
}

void Drive(Node& cluster, Node& handle) {
    GetScene().Connect(handle["worldMatrix"].GetElement(0), cluster["matrix"]);
    cluster["bindPreMatrix"].Store(GetWorldMatrix(handle).inverse());
}

Plug& GetWeight(Node& deformer, int row, int column) {
    return deformer["weightList"].GetElement(row).GetChild(0).GetElement(column);
}

/// Reads a weight without making one that is missing.
double ReadWeight(Node& deformer, int row, int column) {
    Plug* weights = deformer["weightList"].FindElement(row);
    Plug* weight = weights ? weights->GetChild(0).FindElement(column) : nullptr;
    if (weight)
        return weight->GetNumber();
    return std::get<double>(deformer.FindAttribute("weights")->defaultValue);
}

Node& BindSkin(Node& shape, const std::vector<Node*>& influences, int most) {
    Node& skin = *CreateDeformer("skinCluster", "skinCluster1", {&shape});
    AddItem(GetMembers(*GetDeformerSet(skin)),
            {std::static_pointer_cast<Node>(shape.shared_from_this()), GetPath(shape), nullptr});
    for (std::size_t i = 0; i < influences.size(); i++) {
        GetScene().Connect((*influences[i])["worldMatrix"].GetElement(0), skin["matrix"].GetElement(int(i)));
        skin["bindPreMatrix"].GetElement(int(i)).Store(GetWorldMatrix(*influences[i]).inverse());
    }

    const std::vector<MPoint> points = GetWorldPoints(shape);
    for (std::size_t point = 0; point < points.size(); point++) {
        const auto bones = SortBones(points[point], influences);
        const auto count = std::min(bones.size(), std::size_t(std::max(most, 1)));
        // The influence falls with the fourth power of the distance.
        for (std::size_t i = 0; i < count; i++)
            SetSkinWeight(skin, int(point), int(bones[i].second),
                          std::pow(std::max(bones[i].first, 1e-6), -4));
        NormalizeSkinWeights(skin, int(point));
    }
    return skin;
}

} // namespace

Node* CreateDeformer(std::string_view type, const std::string& name, const std::vector<Node*>& shapes) {
    Scene& scene = GetScene();
    Node* deformer = scene.CreateNode(type, name);
    if (!deformer || !deformer->Is(MFn::kGeometryFilter))
        return nullptr;
    Node& set = *scene.CreateNode("set", deformer->GetName() + "Set");
    scene.Connect((*deformer)["message"], set["deformers"]);
    for (Node* shape : shapes)
        AddDeformedShape(*deformer, *shape);
    return deformer;
}

int AddDeformedShape(Node& deformer, Node& shape) {
    const int present = GetOutputIndex(deformer, shape);
    if (present >= 0)
        return present;
    if (!shape.FindAttribute("inGeometry") || shape.GetParents().empty())
        return -1;

    // Step between the shape and what fed it so far.
    Scene& scene = GetScene();
    GiveHistory(shape);
    Plug& before = *shape["inGeometry"].GetSource();
    const int index = deformer["input"].GetFreeIndex();
    Plug& input = deformer["input"].GetElement(index);
    scene.Connect(before, input.GetChild(0));
    scene.Connect(deformer["outputGeometry"].GetElement(index), shape["inGeometry"], true);
    Node& group = *scene.CreateNode("groupId", deformer.GetName() + "Group");
    scene.Connect(group["groupId"], input.GetChild(1));

    if (deformer.FindAttribute("geomMatrix")) {
        Plug& matrix = deformer["geomMatrix"];
        (matrix.IsArray() ? matrix.GetElement(index) : matrix).Store(GetWorldMatrix(shape));
    }
    return index;
}

Node* GetOutputShape(Node& deformer, int index) {
    Plug* plug = deformer["outputGeometry"].FindElement(index);
    // Other deformers may stand between this one and the shape.
    for (int steps = 0; plug && !plug->GetDestinations().empty() && steps < 1000; steps++) {
        Plug& next = *plug->GetDestinations().front();
        Node& node = next.GetNode();
        if (node.Is(MFn::kShape))
            return &node;
        if (node.Is(MFn::kGeometryFilter) && next.GetParent())
            plug = node["outputGeometry"].FindElement(next.GetParent()->GetIndex());
        else
            plug = node.FindPlug("outGeometry");
    }
    return nullptr;
}

int GetOutputIndex(Node& deformer, Node& shape) {
    for (const int index : deformer["outputGeometry"].GetIndices())
        if (GetOutputShape(deformer, index) == &shape)
            return index;
    return -1;
}

/// The first node of a kind among those that the geometry comes through on its way to a plug.
static Node* FindUpstream(Plug* source, int kind) {
    for (int steps = 0; source && steps < 1000; steps++) {
        Node& node = source->GetNode();
        if (node.Is(kind))
            return &node;
        if (node.Is(MFn::kGeometryFilter))
            source = node["input"].GetElement(source->GetIndex()).GetChild(0).GetSource();
        else
            source = node.FindAttribute("inGeometry") ? node["inGeometry"].GetSource() : nullptr;
    }
    return nullptr;
}

Node* GetInputShape(Node& deformer, int index) {
    Plug* input = deformer["input"].FindElement(index);
    return FindUpstream(input ? input->GetChild(0).GetSource() : nullptr, MFn::kShape);
}

Node* GetDeformerSet(Node& deformer) {
    for (Plug* fed : deformer["message"].GetDestinations())
        if (fed->GetNode().Is(MFn::kSet))
            return &fed->GetNode();
    return nullptr;
}

Node* FindDeformer(Node& shape, int kind) {
    return FindUpstream(shape.FindAttribute("inGeometry") ? shape["inGeometry"].GetSource() : nullptr, kind);
}

Node* CreateSkinCluster(const std::vector<Node*>& shapes, const std::vector<Node*>& influences, int most) {
    if (shapes.empty() || influences.empty())
        return nullptr;
    Node* first = nullptr;
    for (Node* shape : shapes) {
        Node& skin = BindSkin(*shape, influences, most);
        first = first ? first : &skin;
    }
    CreateBindPose(influences);
    return first;
}

std::vector<Node*> GetInfluences(Node& skinCluster) {
    std::vector<Node*> influences;
    Plug& matrices = skinCluster["matrix"];
    for (const int index : matrices.GetIndices())
        if (Plug* source = matrices.FindElement(index)->GetSource())
            influences.push_back(&source->GetNode());
    return influences;
}

void RemoveInfluence(Node& skinCluster, Node& influence) {
    Plug& matrices = skinCluster["matrix"];
    for (const int index : matrices.GetIndices()) {
        Plug* source = matrices.FindElement(index)->GetSource();
        if (!source || &source->GetNode() != &influence)
            continue;
        matrices.RemoveElement(index);
        skinCluster["bindPreMatrix"].RemoveElement(index);
        Plug& points = skinCluster["weightList"];
        for (const int point : points.GetIndices())
            points.FindElement(point)->GetChild(0).RemoveElement(index);
    }
}

double GetSkinWeight(Node& skinCluster, int point, int influence) {
    return ReadWeight(skinCluster, point, influence);
}

void SetSkinWeight(Node& skinCluster, int point, int influence, double weight) {
    GetWeight(skinCluster, point, influence).SetValue(weight);
}

void NormalizeSkinWeights(Node& skinCluster, int point) {
    Plug* row = skinCluster["weightList"].FindElement(point);
    if (!row)
        return;
    Plug& weights = row->GetChild(0);
    double sum = 0;
    for (const int index : weights.GetIndices())
        sum += weights.FindElement(index)->GetNumber();
    if (sum == 0)
        return;
    for (const int index : weights.GetIndices())
        weights.FindElement(index)->SetValue(weights.FindElement(index)->GetNumber() / sum);
}

std::vector<Node*> BindRigid(const std::vector<Node*>& shapes, const std::vector<Node*>& bones) {
    // Find each point's bone before the first cluster can change anything.
    std::vector<std::vector<Item>> parts(bones.size());
    for (Node* shape : shapes) {
        const auto points = GetWorldPoints(*shape);
        const auto surface = GetSurface(*shape);
        const int kind = surface ? MFn::kSurfacePointComponent : MFn::kMeshVertexComponent;
        std::vector<std::shared_ptr<Component>> components(bones.size());
        for (std::size_t point = 0; point < points.size() && !bones.empty(); point++) {
            auto& component = components[SortBones(points[point], bones).front().second];
            if (!component)
                component = std::make_shared<Component>(kind);
            const int columns = surface ? surface->countV : 1;
            component->elements.emplace_back(int(point) / columns, int(point) % columns);
        }
        for (std::size_t bone = 0; bone < bones.size(); bone++)
            if (components[bone])
                parts[bone].push_back({std::static_pointer_cast<Node>(shape->shared_from_this()),
                                       GetPath(*shape), components[bone]});
    }

    std::vector<Node*> clusters;
    for (std::size_t bone = 0; bone < bones.size(); bone++) {
        Node* cluster = CreateDeformer("jointCluster", bones[bone]->GetName() + "Cluster", {});
        Drive(*cluster, AddHandle(*bones[bone], true));
        for (const Item& part : parts[bone]) {
            AddItem(GetMembers(*GetDeformerSet(*cluster)), part);
            const int geometry = AddDeformedShape(*cluster, *part.node);
            for (const int point : GetPointIndices(part))
                SetClusterWeight(*cluster, geometry, point, 1);
        }
        clusters.push_back(cluster);
    }
    CreateBindPose(bones);
    return clusters;
}

Node* CreateCluster(const std::string& name, Node* handle, bool relative) {
    Node* cluster = CreateDeformer("cluster", name, {});
    if (!handle)
        handle = GetScene().CreateNode("transform", cluster->GetName() + "Handle");
    Drive(*cluster, AddHandle(*handle, false));
    (*cluster)["relative"].Store(relative ? 1.0 : 0.0);
    return cluster;
}

Node* GetClusterHandle(Node& cluster) {
    Plug* source = cluster["matrix"].GetSource();
    return source && !source->GetNode().GetParents().empty() ? source->GetNode().GetParents().front()
                                                             : nullptr;
}

double GetClusterWeight(Node& cluster, int geometry, int point) {
    return ReadWeight(cluster, geometry, point);
}

void SetClusterWeight(Node& cluster, int geometry, int point, double weight) {
    GetWeight(cluster, geometry, point).SetValue(weight);
}

std::vector<int> GetPointIndices(const Item& item) {
    Node* shape = item.node->Is(MFn::kShape) ? item.node.get() : item.node->GetShape();
    const auto geometry =
        shape && shape->FindAttribute("outGeometry") ? (*shape)["outGeometry"].GetObject() : nullptr;
    const auto* points = GetPoints(geometry.get());
    std::vector<int> indices;
    if (!points)
        return indices;
    if (!item.component) {
        for (std::size_t i = 0; i < points->size(); i++)
            indices.push_back(int(i));
        return indices;
    }

    const auto* surface = dynamic_cast<const Surface*>(geometry.get());
    for (const auto& element : item.component->elements)
        indices.push_back(surface ? element.first * surface->countV + element.second : element.first);
    return indices;
}

Node* CreateBindPose(const std::vector<Node*>& nodes) {
    // Parents come before their children.
    std::vector<Node*> members;
    for (Node* node : nodes)
        for (const auto& step : GetPath(*node))
            if (std::find(members.begin(), members.end(), step.get()) == members.end())
                members.push_back(step.get());

    Node* pose = GetScene().CreateNode("pose", "bindPose1");
    (*pose)["bindPose"].Store(1.0);
    for (std::size_t i = 0; i < members.size(); i++) {
        const MMatrix world = GetWorldMatrix(*members[i]);
        GetScene().Connect((*members[i])["message"], (*pose)["members"].GetElement(int(i)));
        (*pose)["worldMatrix"].GetElement(int(i)).Store(world);
        if (members[i]->Is(MFn::kJoint))
            (*members[i])["bindPose"].Store(world);
    }
    return pose;
}

bool ComputeDeformer(Plug& plug, Value& value) {
    if (plug.GetAttribute().name != "outputGeometry" || plug.GetIndex() < 0)
        return false;
    value = plug.GetNode()["input"].GetElement(plug.GetIndex()).GetChild(0).GetValue();
    return true;
}

bool ComputeBlendShape(Plug& plug, Value& value) {
    if (!ComputeDeformer(plug, value))
        return false;
    Node& node = plug.GetNode();
    const double envelope = node["envelope"].GetNumber();
    const auto input = std::get<std::shared_ptr<Object>>(value);
    const auto* base = GetPoints(input.get());
    Plug* targets = node["targetBase"].FindElement(plug.GetIndex());
    if (envelope == 0 || !base || !targets)
        return true;

    // base + envelope * weights * differences
    const auto output = CopyGeometry(input);
    auto& points = *GetPoints(output.get());
    Plug& weights = targets->GetChild(0);
    for (const int index : weights.GetIndices()) {
        const double weight = envelope * node["weight"].GetElement(index).GetNumber();
        Plug& shapes = weights.FindElement(index)->GetChild(0);
        for (const int shape : shapes.GetIndices()) {
            Plug& target = *shapes.FindElement(shape);
            const auto geometry = target.GetChild(0).GetObject();
            const double full = target.GetChild(1).GetNumber();
            const auto* reached = GetPoints(geometry.get());
            if (weight == 0 || full == 0 || !reached || reached->size() != base->size())
                continue;
            for (std::size_t i = 0; i < points.size(); i++)
                points[i] = points[i] + ((*reached)[i] - (*base)[i]) * (weight / full);
        }
    }
    if (auto* mesh = dynamic_cast<Mesh*>(output.get()))
        mesh->UpdateNormals();
    value = output;
    return true;
}

} // namespace tavo
