/*
 * Implements the script commands that bind geometry to bones and that edit the influences and
 * weights of skins and clusters. The binding commands start from the selection, sorted into shapes
 * and bones by ReadSelection(); the others find their nodes by name, and skinPercent falls back on
 * the selection when no components are named. The deformer functions do the actual work, and the
 * commands that create something answer with node names. A name or selection that does not fit is
 * stopped by a Require call.
 */
#include "host/commands.h"
#include "host/deformers.h"
#include "host/sceneaccess.h"

#include <algorithm>
#include <sstream>

namespace tavo {

namespace {

/// The shape of a selected object, or null when it has no geometry and so can only be a bone.
Node* FindGeometry(const Item& item) {
    // A selected transform stands for the shape below it; the next line also covers the case that
    // it has none.
    Node* shape = item.node->Is(MFn::kShape) ? item.node.get() : item.node->GetShape();
    return shape && (GetMesh(*shape) || GetSurface(*shape)) ? shape : nullptr;
}

Node& RequireGeometry(const Item& item) {
    Node* shape = FindGeometry(item);
    Require(shape != nullptr, "no geometry: " + GetItemName(item));
    return *shape;
}

struct Binding {
    std::vector<Node*> shapes;
    std::vector<Node*> bones;
};

/// What binding commands work on: the shapes whose points are selected, or else all selected geometry, and
/// what is selected beside it.
Binding ReadSelection() {
    Binding binding;
    const ItemList& selection = GetScene().selection;
    // One selected component changes how the whole selection is read. With box.vtx[0:3] and the
    // transform of a second mesh selected, the second mesh counts as a bone; without the points,
    // both would be geometry.
    const bool hasPoints = std::any_of(selection.begin(), selection.end(),
                                       [](const Item& item) { return item.component != nullptr; });
    for (const Item& item : selection) {
        Node* shape = item.component || !hasPoints ? FindGeometry(item) : nullptr;
        Require(shape || item.node->Is(MFn::kTransform), "no geometry and no bone: " + GetItemName(item));
        // Only nodes are kept, each once, so two point ranges on one shape give a single entry and
        // the ranges themselves are not passed on.
        auto& list = shape ? binding.shapes : binding.bones;
        if (Node* node = shape ? shape : item.node.get();
            std::find(list.begin(), list.end(), node) == list.end())
            list.push_back(node);
    }
    Require(!binding.shapes.empty() && !binding.bones.empty(), "select geometry and what is to move it");
    return binding;
}

Answer GetNames(const std::vector<Node*>& nodes) {
    Answer names;
    std::transform(nodes.begin(), nodes.end(), std::back_inserter(names),
                   [](Node* node) { return GetScriptName(*node); });
    return names;
}

/// newBindSkin "-byClosestPoint -toSelectedBones"
Answer BindToClosest(const CommandCall&) {
    const Binding binding = ReadSelection();
    return GetNames(BindRigid(binding.shapes, binding.bones));
}

/// newSkinCluster "-toSelectedBones -mi 5 -dr 4"; with -toSkeletonAndTransforms, joints above the selected
/// ones take part, too.
Answer BindSmooth(const CommandCall& call) {
    Binding binding = ReadSelection();
    // Applies when the options do not contain -mi.
    int most = 5;
    std::istringstream options(call.GetWord(0));
    for (std::string option; options >> option;) {
        if (option == "-mi")
            options >> most;
        // Other options and their values fall through here word by word: for "-dr 4", both "-dr"
        // and "4" are skipped.
        if (option != "-toSkeletonAndTransforms")
            continue;
        // The list grows while it is walked, hence the index and the size read anew each round:
        // push_back may move the items. Added joints get their turn as well, so a selected joint
        // brings in its parent, then the parent of that, until a parent is no joint or is listed
        // already.
        for (std::size_t bone = 0; bone < binding.bones.size(); ++bone)
            for (Node* parent : binding.bones[bone]->GetParents())
                if (parent->Is(MFn::kJoint) &&
                    std::find(binding.bones.begin(), binding.bones.end(), parent) == binding.bones.end())
                    binding.bones.push_back(parent);
    }
    return GetNames({CreateSkinCluster(binding.shapes, binding.bones, most)});
}

/// skinCluster -q -inf GEOMETRY; skinCluster -e -ri INFLUENCE ... GEOMETRY
Answer EditSkinCluster(const CommandCall& call) {
    // The word names the geometry, not the skin cluster, which is looked up from the shape.
    Node* skin = FindDeformer(RequireGeometry(GetItem(RequireNode(call.GetWord(0)))), MFn::kSkinCluster);
    Require(skin != nullptr, "no skin cluster moves " + call.GetWord(0));
    if (call.IsQuery())
        return GetNames(GetInfluences(*skin));
    for (const std::string& influence : call.GetAll("ri"))
        RemoveInfluence(*skin, RequireNode(influence));
    return {};
}

/// skinPercent [-normalize true|false] [-tv INFLUENCE WEIGHT]... SKINCLUSTER [COMPONENT]...: works on the
/// components, or else on the selection.
Answer SetSkinWeights(const CommandCall& call) {
    Node& skin = RequireNode(call.GetWord(0));
    // A copy, so clearing it for named components leaves the scene's selection alone.
    std::vector<Item> items = GetScene().selection.Get();
    if (call.GetWords().size() > 1)
        items.clear();
    for (std::size_t word = 1; word < call.GetWords().size(); ++word) {
        const auto item = GetScene().FindItem(call.GetWord(word));
        Require(item.has_value(), "no such object: " + call.GetWord(word));
        items.push_back(*item);
    }

    // The two lists run in parallel: the position of a node in the first gives its index in the
    // second. With influences a, b and indices 0, 2, "-tv b 0.5" becomes the pair (2, 0.5).
    const auto influences = GetInfluences(skin);
    const auto indices = GetInfluenceIndices(skin);
    const auto values = call.GetAll("tv");
    std::vector<std::pair<int, double>> weights;
    // GetAll() strings the pairs together: "-tv a 0.3 -tv b 0.7" gives a, 0.3, b, 0.7. The length
    // is even because ReadFlag() refuses a flag with too few values. All pairs are resolved before
    // the first weight is set, so an unknown influence changes nothing.
    for (std::size_t value = 0; value < values.size(); value += 2) {
        // Compares nodes by address, so it does not matter which of its names the script used for
        // the influence.
        const auto found = std::find(influences.begin(), influences.end(), &RequireNode(values[value]));
        Require(found != influences.end(), "no influence: " + values[value]);
        weights.emplace_back(indices[std::size_t(found - influences.begin())], ReadNumber(values[value + 1]));
    }

    const bool isNormalized = call.Has("normalize") && ReadBool(call.Get("normalize"));
    for (const Item& item : items)
        for (const int point : GetPointIndices(item)) {
            for (const auto& [influence, weight] : weights)
                SetSkinWeight(skin, point, influence, weight);
            // Comes after all pairs of the point, so that it works on the complete set of new
            // weights and not on a half-changed one.
            if (isNormalized)
                NormalizeSkinWeights(skin, point);
        }
    return {};
}

/// cluster -n NAME [-rel] -bf -bs 1.0 -wn NODE NODE: the node becomes the handle. Answers cluster and handle.
Answer MakeCluster(const CommandCall& call) {
    // The flag takes two values, but only the first one is used as the handle. Without the flag,
    // CreateCluster() is given null.
    Node* handle = call.Has("wn") ? &RequireNode(call.Get("wn")) : nullptr;
    // Get() throws when -n is missing, so the name is mandatory here.
    Node& cluster = *CreateCluster(call.Get("n"), handle, call.Has("rel"));
    return GetNames({&cluster, GetClusterHandle(cluster)});
}

/// percent -v WEIGHT CLUSTER COMPONENT...
Answer SetClusterWeights(const CommandCall& call) {
    Node& cluster = RequireNode(call.GetWord(0));
    for (std::size_t word = 1; word < call.GetWords().size(); ++word) {
        const auto item = GetScene().FindItem(call.GetWord(word));
        Require(item.has_value(), "no such object: " + call.GetWord(word));
        // Cluster weights are addressed by geometry and point, so the index is found anew for each
        // component; a negative one means that the cluster does not act on this shape.
        const int geometry = GetOutputIndex(cluster, RequireGeometry(*item));
        Require(geometry >= 0, call.GetWord(0) + " does not move " + call.GetWord(word));
        for (const int point : GetPointIndices(*item))
            SetClusterWeight(cluster, geometry, point, ReadNumber(call.Get("v")));
    }
    return {};
}

} // namespace

const CommandTable& GetDeformerCommands() {
    // The two binding commands have no flag list, so their option text arrives as a plain word
    // despite its leading minus. BindSmooth() takes that word apart itself.
    static const CommandTable table = {
        {"newBindSkin", nullptr, BindToClosest},          {"newSkinCluster", nullptr, BindSmooth},
        {"skinCluster", "inf ri:1", EditSkinCluster},     {"skinPercent", "normalize:1 tv:2", SetSkinWeights},
        {"cluster", "n:1 rel bf bs:1 wn:2", MakeCluster}, {"percent", "v:1", SetClusterWeights},
    };
    return table;
}

} // namespace tavo
