/*
 * Puts deformers into the history of shapes, binds shapes to bones and works out the deformed
 * points. A deformer stands between a shape's inGeometry and whatever fed it before, and one index
 * ties together its input, its output and, for some types, its matrix for that shape. The lookups
 * walk this chain of connections up or down, and LeaveDeformers closes the gap before a node goes.
 * Binding measures bones in world space and turns distances into weights, which SkinPoints later
 * reads back. MovePoints is the frame around the skin and blend computations: it fetches the
 * input, lets them change a copy of the points and stores a new geometry.
 */
#include "host/deformers.h"

#include "host/nodetypes.h"
#include "host/sets.h"
#include "host/transform.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>

namespace tavo {

namespace {

/// The shape at the start of a shape's history, made when there is no history yet.
void GiveHistory(Node& shape) {
    // A shape that is fed already has a history, and a second original would cut it off.
    if (shape["inGeometry"].GetSource())
        return;
    Scene& scene = GetScene();
    // The original stands beside the shape under its first parent, so the shape must have one. It
    // holds a copy of the geometry, and the shape then shows what comes through inGeometry.
    Node& original =
        *scene.CreateNode(shape.GetType().name, shape.GetName() + "Orig", shape.GetParents().front());
    original["auxiliary"].Store(1.0);
    original["geometry"].Store(CopyGeometry(shape["geometry"].GetObject()));
    scene.Connect(original["outGeometry"], shape["inGeometry"]);
}

/// How far a point lies from the stretch between two others.
double GetDistance(const MPoint& point, const MPoint& start, const MPoint& end) {
    // The point is projected onto the stretch and the place is held between 0 and 1. From (0,0,0)
    // to (4,0,0), the point (7,4,0) gives 28 / 16, held to 1, so its distance is 5 from the end. A
    // stretch without length counts as its start, which also avoids a division by zero.
    const MVector along = end - start;
    const double length = along * along;
    const double place = length > 0 ? std::clamp((point - start) * along / length, 0.0, 1.0) : 0;
    return (point - (start + along * place)).length();
}

/// A bone as points see it: the stretches from a joint to the joints below it, or just its place.
struct Bone {
    MPoint start;
    std::vector<MPoint> ends;

    // The result can be as low as -1e-9, so a caller that raises it to a power must first hold it
    // above zero.
    double GetDistance(const MPoint& point) const {
        // At a joint, where two bones meet, the one that starts there wins.
        double distance = (point - start).length() - 1e-9;
        for (const MPoint& end : ends)
            distance = std::min(distance, tavo::GetDistance(point, start, end));
        return distance;
    }
};

// The bones come in the order of the nodes, and callers use a bone's position as its influence
// index. Joints below a node add stretches even when they are not among the nodes themselves.
std::vector<Bone> MeasureBones(const std::vector<Node*>& nodes) {
    std::vector<Bone> bones;
    for (Node* node : nodes) {
        bones.push_back({MPoint() * GetWorldMatrix(*node), {}});
        for (Node* child : node->GetChildren())
            if (child->Is(MFn::kJoint))
                bones.back().ends.push_back(MPoint() * GetWorldMatrix(*child));
    }
    return bones;
}

/// The closest bones of a point with their distances, the closest first.
std::vector<std::pair<double, std::size_t>> FindBones(const MPoint& point, const std::vector<Bone>& bones,
                                                      std::size_t most) {
    // Pairs compare by distance first and then by index, so of two bones equally far away the
    // earlier one wins. Fewer bones than asked for give a shorter list.
    std::vector<std::pair<double, std::size_t>> sorted;
    for (std::size_t i = 0; i < bones.size(); i++)
        sorted.emplace_back(bones[i].GetDistance(point), i);
    most = std::min(most, sorted.size());
    std::partial_sort(sorted.begin(), sorted.begin() + std::ptrdiff_t(most), sorted.end());
    sorted.resize(most);
    return sorted;
}

std::vector<MPoint> GetWorldPoints(Node& shape) {
    std::vector<MPoint> points;
    if (const auto* local = GetPoints(shape["outGeometry"].GetObject().get()))
        points = *local;
    const MMatrix world = GetWorldMatrix(shape);
    // The point is built anew from x, y and z, so a w that it carries has no part in the
    // transformation.
    for (MPoint& point : points)
        point = MPoint(point.x, point.y, point.z) * world;
    return points;
}

Node& AddHandle(Node& transform, bool isAuxiliary) {
    Node& handle = *GetScene().CreateNode("clusterHandle", transform.GetName() + "Handle", &transform);
    handle["auxiliary"].Store(isAuxiliary ? 1.0 : 0.0);
    return handle;
}

// The inverse of the handle's present world matrix cancels the matrix it feeds in, so nothing
// moves until the handle does. With a handle bound at x = 3 and moved to x = 5, the product shifts
// by 2.
void Drive(Node& cluster, Node& handle) {
    GetScene().Connect(handle["worldMatrix"].GetElement(0), cluster["matrix"]);
    cluster["bindPreMatrix"].Store(GetWorldMatrix(handle).inverse());
}

/// Reads a weight without making one that is missing.
double ReadWeight(Node& deformer, int row, int column) {
    // The row and the column are looked up in turn, and where either is missing the default of the
    // weights attribute holds. That default must be a double, or std::get throws.
    Plug* weights = deformer["weightList"].FindElement(row);
    Plug* weight = weights ? weights->GetChild(0).FindElement(column) : nullptr;
    if (weight)
        return weight->GetNumber();
    return std::get<double>(deformer.FindAttribute("weights")->defaultValue);
}

// An element without a connection is no influence, even if it still holds a matrix.
bool IsInfluence(Plug& matrices, int index) {
    Plug* matrix = matrices.FindElement(index);
    return matrix && matrix->GetSource();
}

Node& BindSkin(Node& shape, const std::vector<Node*>& influences, int most) {
    // Each shape gets a skin of its own. CreateDeformer makes the set but puts nothing in it, so
    // the shape is added here; without a component the item means the whole shape.
    Node& skin = *CreateDeformer("skinCluster", "", {&shape});
    AddMember(*GetDeformerSet(skin),
              {std::static_pointer_cast<Node>(shape.shared_from_this()), GetPath(shape), nullptr});
    // The index i is shared by matrix, bindPreMatrix and the bones measured below. The weights'
    // columns use it too, so the order of the influences must stay the same throughout.
    for (std::size_t i = 0; i < influences.size(); i++) {
        GetScene().Connect((*influences[i])["worldMatrix"].GetElement(0), skin["matrix"].GetElement(int(i)));
        skin["bindPreMatrix"].GetElement(int(i)).Store(GetWorldMatrix(*influences[i]).inverse());
    }

    const std::vector<MPoint> points = GetWorldPoints(shape);
    const std::vector<Bone> bones = MeasureBones(influences);
    // At least one bone is used, whatever most says. Distances below 1e-6 count as 1e-6, so a
    // point right on a bone gets a large but finite weight of 1e24.
    for (std::size_t point = 0; point < points.size(); point++) {
        // The influence falls with the fourth power of the distance.
        for (const auto& [distance, bone] : FindBones(points[point], bones, std::size_t(std::max(most, 1))))
            SetSkinWeight(skin, int(point), int(bone), std::pow(std::max(distance, 1e-6), -4));
        // Distances of 1 and 2 give raw weights of 1 and 1/16, which become 16/17 and 1/17 here.
        NormalizeSkinWeights(skin, int(point));
    }
    return skin;
}

/// A bind pose that remembers where these nodes, and those above them, stand now.
void CreateBindPose(const std::vector<Node*>& nodes) {
    Node& pose = *GetScene().CreateNode("pose", GetScene().MakeName("bindPose"));
    pose["bindPose"].Store(1.0);
    // The world counts as known from the start, which ends the climb there. Nodes must therefore
    // hang under the world.
    std::unordered_set<const Node*> known{&GetScene().GetWorld()};
    int index = 0;
    for (Node* node : nodes) {
        // Parents come before their children.
        std::vector<Node*> members;
        // The climb stops at the first node already recorded, so parents shared by several nodes
        // are stored once. After a shoulder, its elbow adds only itself and what lies between
        // them.
        for (; known.insert(node).second; node = node->GetParents().front())
            members.push_back(node);
        // The index runs on from one node to the next, and the member and its matrix must sit at
        // the same one.
        for (auto member = members.rbegin(); member != members.rend(); ++member, ++index) {
            const MMatrix world = GetWorldMatrix(**member);
            GetScene().Connect((**member)["message"], pose["members"].GetElement(index));
            pose["worldMatrix"].GetElement(index).Store(world);
            if ((*member)->Is(MFn::kJoint))
                (**member)["bindPose"].Store(world);
        }
    }
}

/// What comes out of a node that works on geometry, with what goes in for it.
std::vector<std::pair<Plug*, Plug*>> GetGeometryPlugs(Node& node) {
    // LeaveDeformers uses these pairs to join the neighbours of a node that goes. Other kinds of
    // node give an empty list.
    if (node.Is(MFn::kPolySmoothFacet))
        return {{&node["outGeometry"], &node["inGeometry"]}};
    std::vector<std::pair<Plug*, Plug*>> plugs;
    if (node.Is(MFn::kGeometryFilter))
        for (const int index : node["outputGeometry"].GetIndices())
            plugs.emplace_back(node["outputGeometry"].FindElement(index),
                               &node["input"].GetElement(index).GetChild(0));
    return plugs;
}

} // namespace

Node* CreateDeformer(std::string_view type, const std::string& name, const std::vector<Node*>& shapes) {
    Scene& scene = GetScene();
    const NodeType* known = FindNodeType(type);
    // The type is checked before anything is made, so a refused call leaves the scene as it was.
    if (!known || !IsKindOf(known->kind, MFn::kGeometryFilter))
        return nullptr;
    Node* deformer = scene.CreateNode(type, name);
    // The set hangs on the deformer's message, which is how GetDeformerSet finds it again. It
    // starts without members; callers add them with AddMember.
    Node& set = *scene.CreateNode("set", deformer->GetName() + "Set");
    scene.Connect((*deformer)["message"], set["deformers"]);
    for (Node* shape : shapes)
        AddDeformedShape(*deformer, *shape);
    return deformer;
}

int AddDeformedShape(Node& deformer, Node& shape) {
    // Asking again for a shape that is already deformed gives its present index and adds no second
    // connection.
    const int present = GetOutputIndex(deformer, shape);
    if (present >= 0)
        return present;
    const bool isDeformer = deformer.IsAlive() && deformer.Is(MFn::kGeometryFilter);
    if (!shape.FindAttribute("inGeometry") || shape.GetParents().empty() || !isDeformer)
        return -1;

    // Step between the shape and what fed it so far.
    Scene& scene = GetScene();
    // After this the shape is sure to have a source, which the next line relies on.
    GiveHistory(shape);
    // The old source has to be taken before the deformer is connected, or the deformer would find
    // its own output there and feed itself.
    Plug& before = *shape["inGeometry"].GetSource();
    const int index = deformer["input"].GetFreeIndex();
    Plug& input = deformer["input"].GetElement(index);
    scene.Connect(before, input.GetChild(0));
    // The shape is still fed by its old source at this point, hence the true. From here on the new
    // deformer is the last one before the shape.
    scene.Connect(deformer["outputGeometry"].GetElement(index), shape["inGeometry"], true);
    // Each shape of a deformer gets its own group node, which LeaveDeformers later finds through
    // this same input child.
    Node& group = *scene.CreateNode("groupId", deformer.GetName() + "Group");
    scene.Connect(group["groupId"], input.GetChild(1));

    // This keeps where the shape stands as it is bound. Some types hold one matrix for the whole
    // deformer and others one for each geometry; SkinPoints starts from the single one.
    if (deformer.FindAttribute("geomMatrix")) {
        Plug& matrix = deformer["geomMatrix"];
        (matrix.IsArray() ? matrix.GetElement(index) : matrix).Store(GetWorldMatrix(shape));
    }
    return index;
}

Node* GetOutputShape(Node& deformer, int index) {
    // An index that has no output gives null, and so does a chain that ends before it reaches a
    // shape.
    Plug* plug = deformer["outputGeometry"].FindElement(index);
    // Other deformers may stand between this one and the shape.
    for (int steps = 0; plug && !plug->GetDestinations().empty() && steps < 1000; steps++) {
        // Only the first destination is followed. The limit of 1000 steps ends the walk if the
        // connections form a ring.
        Plug& next = *plug->GetDestinations().front();
        Node& node = next.GetNode();
        if (node.Is(MFn::kShape))
            return &node;
        // The geometry arrives in a child of an input element, so the parent's index tells which
        // output carries it on. Other nodes hand it on through outGeometry.
        if (node.Is(MFn::kGeometryFilter) && next.GetParent())
            plug = node["outputGeometry"].FindElement(next.GetParent()->GetIndex());
        else
            plug = node.FindPlug("outGeometry");
    }
    return nullptr;
}

/// Where a node takes in the geometry that comes out at a plug; null when it makes it itself.
static Plug* FindInput(const Plug& output) {
    // A deformer can carry several geometries, so the output's index picks the matching input.
    Node& node = output.GetNode();
    if (node.Is(MFn::kGeometryFilter))
        return &node["input"].GetElement(output.GetIndex()).GetChild(0);
    return node.FindPlug("inGeometry");
}

/// The plug that feeds the node behind a plug with the geometry that comes out there.
static Plug* FindSource(const Plug& output) {
    Plug* input = FindInput(output);
    return input ? input->GetSource() : nullptr;
}

std::shared_ptr<Object> GetUndeformedGeometry(Node& shape) {
    Plug* output = shape.FindPlug("outGeometry");
    // This goes up until nothing feeds the geometry any more, which is normally the original that
    // GiveHistory made.
    for (int steps = 0; output && FindSource(*output) && steps < 1000; steps++)
        output = FindSource(*output);
    // A deformer whose input was deleted goes on with what it got last.
    if (output && output->GetNode().Is(MFn::kGeometryFilter))
        output = FindInput(*output);
    return output ? output->GetObject() : nullptr;
}

/// The first node of a kind among those that the geometry comes through on its way to a plug.
static Node* FindUpstream(Plug* source, int kind) {
    // The search begins with the node that owns the source, so the shape that asks is not itself a
    // candidate.
    for (int steps = 0; source && steps < 1000; steps++) {
        if (source->GetNode().Is(kind))
            return &source->GetNode();
        source = FindSource(*source);
    }
    return nullptr;
}

int GetOutputIndex(Node& deformer, Node& shape) {
    // A shape that can't be deformed has no inGeometry and gives -1, like one that is not in the
    // deformer's reach.
    Plug* source = shape.FindAttribute("inGeometry") ? shape["inGeometry"].GetSource() : nullptr;
    for (int steps = 0; source && steps < 1000; steps++) {
        // The deformer need not be the last one. If a cluster feeds a skin that feeds the shape,
        // asking for the cluster goes past the skin and gives the cluster's own output index.
        if (&source->GetNode() == &deformer)
            return source->GetIndex();
        // What another shape shows has left that one's history.
        if (source->GetNode().Is(MFn::kShape))
            break;
        source = FindSource(*source);
    }
    return -1;
}

Node* GetInputShape(Node& deformer, int index) {
    // The nearest shape up the chain is found, past other deformers in between; null when the
    // input is missing or not connected.
    Plug* input = deformer["input"].FindElement(index);
    return FindUpstream(input ? input->GetChild(0).GetSource() : nullptr, MFn::kShape);
}

Node* GetDeformerSet(Node& deformer) {
    // The message may feed other nodes too, such as a pose, so the kind of each destination is
    // checked.
    for (Plug* fed : deformer["message"].GetDestinations())
        if (fed->GetNode().Is(MFn::kSet))
            return &fed->GetNode();
    return nullptr;
}

Node* FindDeformer(Node& shape, int kind) {
    return FindUpstream(shape.FindAttribute("inGeometry") ? shape["inGeometry"].GetSource() : nullptr, kind);
}

int GetGeometryIndex(const Plug& plug) {
    if (!plug.GetNode().Is(MFn::kGeometryFilter))
        return -1;
    const Plug* element = &plug;
    // This climbs to the element right under the outermost plug. From a child of input[2] it steps
    // up to input[2] and stops, as the array above has no parent, so the index is 2.
    while (element->GetParent() && element->GetParent()->GetParent())
        element = element->GetParent();
    // Only these arrays are counted by geometry. The index of another one, such as a skin's
    // weightList, means something else and gives -1.
    const std::string& name = element->GetAttribute().name;
    return name == "input" || name == "outputGeometry" || name == "targetBase" ? element->GetIndex() : -1;
}

void LeaveDeformers(Node& node) {
    Scene& scene = GetScene();
    if (node.Is(MFn::kTransform))
        if (Plug* matrix = node["worldMatrix"].FindElement(0)) {
            const auto fed = matrix->GetDestinations();
            // One matrix may feed the same skin several times, while RemoveInfluence drops all its
            // elements at once. The skins are therefore gathered first, and each is handled once.
            std::set<Node*, ByAge> skins;
            for (const Plug* destination : fed)
                if (destination->GetNode().Is(MFn::kSkinCluster))
                    skins.insert(&destination->GetNode());
            for (Node* skin : skins)
                RemoveInfluence(*skin, node);
        }

    for (const auto& [output, input] : GetGeometryPlugs(node)) {
        // The list is copied because the reconnecting below changes the plug's destinations.
        const auto fed = output->GetDestinations();
        // What fed the node now feeds whatever came after it. If an original feeds A and A feeds
        // B, B takes the original's geometry when A goes. Without a source there is nothing to
        // pass on.
        for (Plug* destination : fed)
            if (input->GetSource())
                scene.Connect(*input->GetSource(), *destination, true);
    }
    if (!node.Is(MFn::kGeometryFilter))
        return;
    // The helpers are only collected here and deleted at the end, since the steps in between still
    // read plugs that lead to them.
    std::set<Node*, ByAge> helpers;
    for (const int index : node["input"].GetIndices())
        if (Plug* group = node["input"].FindElement(index)->GetChild(1).GetSource())
            if (group->GetNode().GetType().name == std::string_view("groupId"))
                helpers.insert(&group->GetNode());
    if (Node* set = GetDeformerSet(node)) {
        Plug& deformers = (*set)["deformers"];
        const auto indices = deformers.GetIndices();
        // The set stays as long as another node's message feeds its deformers plug; an element
        // without a source doesn't keep it.
        const auto isOther = [&](int index) {
            Plug* source = deformers.FindElement(index)->GetSource();
            return source && &source->GetNode() != &node;
        };
        if (std::none_of(indices.begin(), indices.end(), isOther))
            helpers.insert(set);
    }
    for (Node* helper : helpers)
        scene.Delete(*helper);
}

Node* CreateSkinCluster(const std::vector<Node*>& shapes, const std::vector<Node*>& influences, int most) {
    // Without shapes or influences nothing is made, not even a bind pose.
    if (shapes.empty() || influences.empty())
        return nullptr;
    Node* first = nullptr;
    for (Node* shape : shapes) {
        Node& skin = BindSkin(*shape, influences, most);
        first = first ? first : &skin;
    }
    // One pose serves all the skins, as they share the same influences.
    CreateBindPose(influences);
    return first;
}

// These are the indices of the matrix elements, not positions in a list: they can have gaps once
// an influence has been removed. GetInfluences gives the nodes in the same order.
std::vector<int> GetInfluenceIndices(Node& skinCluster) {
    Plug& matrices = skinCluster["matrix"];
    std::vector<int> indices = matrices.GetIndices();
    std::erase_if(indices, [&](int index) { return !IsInfluence(matrices, index); });
    return indices;
}

std::vector<Node*> GetInfluences(Node& skinCluster) {
    std::vector<Node*> influences;
    // The indices come from GetInfluenceIndices, so each has a source and needs no check.
    for (const int index : GetInfluenceIndices(skinCluster))
        influences.push_back(&skinCluster["matrix"].FindElement(index)->GetSource()->GetNode());
    return influences;
}

void RemoveInfluence(Node& skinCluster, Node& influence) {
    Plug& matrices = skinCluster["matrix"];
    // The indices are a separate list, so elements can be removed during the loop.
    for (const int index : GetInfluenceIndices(skinCluster)) {
        if (&matrices.FindElement(index)->GetSource()->GetNode() != &influence)
            continue;
        matrices.RemoveElement(index);
        // The bind matrix and the weight column go with the influence; otherwise the next one
        // placed at this index would inherit them. The remaining weights are not normalized again.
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
    Plug& points = skinCluster["weightList"];
    // A weight other than zero makes its row and column when they are missing.
    if (weight != 0) {
        points.GetElement(point).GetChild(0).GetElement(influence).SetValue(weight);
        return;
    }
    // Most influences don't move most points: their weights take no room.
    Plug* row = points.FindElement(point);
    // A zero is never given a new element. One that is there is first set to zero, and it is only
    // removed if SetValue succeeds.
    Plug* present = row ? row->GetChild(0).FindElement(influence) : nullptr;
    if (present && present->SetValue(0.0))
        row->GetChild(0).RemoveElement(influence);
}

void NormalizeSkinWeights(Node& skinCluster, int point) {
    Plug* row = skinCluster["weightList"].FindElement(point);
    if (!row)
        return;
    Plug& weights = row->GetChild(0);
    Plug& matrices = skinCluster["matrix"];
    // Only weights of connected influences are summed and scaled; others keep their values.
    std::vector<Plug*> left;
    double sum = 0;
    for (const int index : weights.GetIndices())
        if (IsInfluence(matrices, index)) {
            left.push_back(weights.FindElement(index));
            sum += left.back()->GetNumber();
        }
    // A sum of zero can't be divided by, so such a point keeps its weights. Otherwise weights of 1
    // and 3 become 0.25 and 0.75.
    if (sum == 0)
        return;
    for (Plug* weight : left)
        weight->SetValue(weight->GetNumber() / sum);
}

std::vector<Node*> BindRigid(const std::vector<Node*>& shapes, const std::vector<Node*>& bones) {
    // Find each point's bone before the first cluster can change anything.
    const std::vector<Bone> measured = MeasureBones(bones);
    // One list for each bone, at the bone's own position, with at most one item for each shape
    // given.
    std::vector<std::vector<Item>> parts(bones.size());
    for (Node* shape : shapes) {
        const auto points = GetWorldPoints(*shape);
        const auto surface = GetSurface(*shape);
        const int kind = surface ? MFn::kSurfacePointComponent : MFn::kMeshVertexComponent;
        std::vector<std::shared_ptr<Component>> components(bones.size());
        // The check for bones matters because the closest one is taken without looking whether
        // there is any.
        for (std::size_t point = 0; point < points.size() && !bones.empty(); point++) {
            auto& component = components[FindBones(points[point], measured, 1).front().second];
            if (!component)
                component = std::make_shared<Component>(kind);
            // A surface's points run through V first: with countV = 4, point 6 becomes (1, 2), and
            // GetPointIndices turns it back into 1 * 4 + 2 = 6. A mesh has one column, so its pair
            // is (6, 0).
            const int columns = surface ? surface->countV : 1;
            component->elements.emplace_back(int(point) / columns, int(point) % columns);
        }
        for (std::size_t bone = 0; bone < bones.size(); bone++)
            if (components[bone])
                parts[bone].push_back({std::static_pointer_cast<Node>(shape->shared_from_this()),
                                       GetPath(*shape), components[bone]});
    }

    std::vector<Node*> clusters;
    // A bone that is closest to no point still gets its cluster, so the result matches the bones
    // one to one.
    for (std::size_t bone = 0; bone < bones.size(); bone++) {
        Node* cluster = CreateDeformer("jointCluster", bones[bone]->GetName() + "Cluster", {});
        Drive(*cluster, AddHandle(*bones[bone], true));
        for (const Item& part : parts[bone]) {
            AddMember(*GetDeformerSet(*cluster), part);
            // The index under which the cluster holds this shape is also the row of its weights.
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
    // Without a handle a new transform is made. A given one keeps its place and only gets a handle
    // shape below it. The cluster deforms nothing until shapes are added.
    if (!handle)
        handle = GetScene().CreateNode("transform", cluster->GetName() + "Handle");
    Drive(*cluster, AddHandle(*handle, false));
    (*cluster)["relative"].Store(relative ? 1.0 : 0.0);
    return cluster;
}

Node* GetClusterHandle(Node& cluster) {
    // The matrix comes from the handle shape that AddHandle made, so the transform that users move
    // is the parent of the node that feeds it.
    Plug* source = cluster["matrix"].GetSource();
    return source && !source->GetNode().GetParents().empty() ? source->GetNode().GetParents().front()
                                                             : nullptr;
}

// The row is the geometry and the column the point, while a skin has the point as its row and the
// influence as its column.
double GetClusterWeight(Node& cluster, int geometry, int point) {
    return ReadWeight(cluster, geometry, point);
}

void SetClusterWeight(Node& cluster, int geometry, int point, double weight) {
    // Unlike SetSkinWeight, this stores a zero as an element too.
    cluster["weightList"].GetElement(geometry).GetChild(0).GetElement(point).SetValue(weight);
}

std::vector<int> GetPointIndices(const Item& item) {
    // An item may name a transform, which then stands for its shape.
    Node* shape = item.node->Is(MFn::kShape) ? item.node.get() : item.node->GetShape();
    const auto geometry = shape ? GetUndeformedGeometry(*shape) : nullptr;
    const auto* points = GetPoints(geometry.get());
    std::vector<int> indices;
    if (!points)
        return indices;
    // An item without a component means the points of the whole shape.
    if (!item.component) {
        for (std::size_t i = 0; i < points->size(); i++)
            indices.push_back(int(i));
        return indices;
    }

    const auto* surface = dynamic_cast<const Surface*>(geometry.get());
    // The indices keep the order of the component's elements, and repeated elements stay repeated.
    for (const auto& element : item.component->elements)
        indices.push_back(surface ? element.first * surface->countV + element.second : element.first);
    return indices;
}

bool ComputeDeformer(Plug& plug, Value& value) {
    // The array as a whole has an index below zero and is refused, as are other plugs; false means
    // that nothing was worked out.
    if (plug.GetAttribute().name != "outputGeometry" || plug.GetIndex() < 0)
        return false;
    // By itself a deformer hands its input on unchanged, and MovePoints starts from that value.
    value = plug.GetNode()["input"].GetElement(plug.GetIndex()).GetChild(0).GetValue();
    return true;
}

/// Gives a deformer's geometry other points: deform gets those that come in, at the envelope's strength, and
/// tells whether it moved them.
static bool MovePoints(Plug& plug, Value& value,
                       bool (*deform)(Plug& plug, double envelope, std::vector<MPoint>& points)) {
    // False is only for plugs that aren't an output element. When no point is moved the answer is
    // still true, and the value stays the input geometry.
    if (!ComputeDeformer(plug, value))
        return false;
    const double envelope = plug.GetNode()["envelope"].GetNumber();
    const auto input = std::get<std::shared_ptr<Object>>(value);
    const auto* base = GetPoints(input.get());
    std::vector<MPoint> points;
    if (envelope == 0 || !base || !deform(plug, envelope, points = *base))
        return true;

    // The incoming object belongs to the node before this one, so the points are changed on a
    // copy.
    const auto moved = CopyGeometry(input);
    *GetPoints(moved.get()) = std::move(points);
    // A mesh's normals depend on its points and have to be worked out after those are in place.
    if (auto* mesh = dynamic_cast<Mesh*>(moved.get()))
        mesh->UpdateNormals();
    value = moved;
    return true;
}

/// base + envelope * weights * differences
static bool BlendPoints(Plug& plug, double envelope, std::vector<MPoint>& points) {
    Node& node = plug.GetNode();
    Plug* targets = node["targetBase"].FindElement(plug.GetIndex());
    if (!targets)
        return false;
    // Differences are taken from the incoming points and not from those already moved, so the
    // targets add up whatever their order.
    const std::vector<MPoint> base = points;
    Plug& weights = targets->GetChild(0);
    for (const int index : weights.GetIndices()) {
        const double weight = envelope * node["weight"].GetElement(index).GetNumber();
        if (weight == 0)
            continue;
        Plug& shapes = weights.FindElement(index)->GetChild(0);
        for (const int shape : shapes.GetIndices()) {
            Plug& target = *shapes.FindElement(shape);
            const auto geometry = target.GetChild(0).GetObject();
            // A target is reached in full at this weight. With 0.5 here and a weight of 0.25, a
            // point goes half of the way to it.
            const double full = target.GetChild(1).GetNumber();
            const auto* reached = GetPoints(geometry.get());
            // A full weight of zero would be a division by zero, and a target with another number
            // of points can't be matched by index. Both are skipped, and the other targets still
            // count.
            if (full == 0 || !reached || reached->size() != base.size())
                continue;
            for (std::size_t i = 0; i < points.size(); i++)
                points[i] = points[i] + ((*reached)[i] - base[i]) * (weight / full);
        }
    }
    return true;
}

bool ComputeBlendShape(Plug& plug, Value& value) { return MovePoints(plug, value, BlendPoints); }

/// Where the influences that hold a point take it in the world; nothing when none does.
static std::optional<MPoint> FindSkinnedPoint(Plug* weights, const std::unordered_map<int, MMatrix>& moves,
                                              const MPoint& point) {
    // The empty value tells a point without weights from one that is taken to the origin. The sum
    // is not divided by the total weight, so the weights must add up to one: 0.75 at x = 4 and
    // 0.25 at x = 8 give x = 5.
    std::optional<MPoint> sum;
    for (const int index : weights ? weights->GetIndices() : std::vector<int>()) {
        const double weight = weights->FindElement(index)->GetNumber();
        const auto move = moves.find(index);
        if (weight != 0 && move != moves.end())
            sum = sum.value_or(MPoint()) + (point * move->second - MPoint()) * weight;
    }
    return sum;
}

static bool SkinPoints(Plug& plug, double envelope, std::vector<MPoint>& points) {
    Node& skin = plug.GetNode();
    // The shape's own place is needed to bring the result back into its space; without a shape the
    // points stay as they came.
    Node* shape = GetOutputShape(skin, plug.GetIndex());
    if (!shape)
        return false;

    // From the undeformed shape to where each influence alone would take it in the world.
    std::unordered_map<int, MMatrix> moves;
    // Matrices apply from left to right: from the shape into the world as bound, into the
    // influence's space as bound, and out to where the influence is now. Before it moves, the last
    // two cancel and only the bound matrix is left.
    const MMatrix bound = skin["geomMatrix"].GetMatrix();
    for (const int index : skin["matrix"].GetIndices())
        moves[index] = bound * skin["bindPreMatrix"].GetElement(index).GetMatrix() *
                       skin["matrix"].FindElement(index)->GetMatrix();

    // The inverse of the shape's present matrix takes its own movement out again, so the points
    // follow the influences and the shape's transform doesn't move them a second time.
    const MMatrix toShape = GetWorldMatrix(*shape).inverse();
    // Each point is moved by the envelope's share of its way: at 0.5 it stops halfway between
    // where it came in and where the influences take it.
    for (std::size_t i = 0; i < points.size(); i++) {
        const MPoint point(points[i].x, points[i].y, points[i].z);
        Plug* row = skin["weightList"].FindElement(int(i));
        // A point that nothing holds stays where it is.
        if (const auto moved = FindSkinnedPoint(row ? &row->GetChild(0) : nullptr, moves, point))
            points[i] = points[i] + (*moved * toShape - point) * envelope;
    }
    return true;
}

bool ComputeSkinCluster(Plug& plug, Value& value) { return MovePoints(plug, value, SkinPoints); }

} // namespace tavo
