/*
 * Lists the shapes of a deformer, reads and writes skin weights, and builds blend shapes with
 * their targets. Objects may be given as shapes or transforms, and GetShape reduces them to the
 * shape. GetBaseIndex then finds the index under which a deformer handles that shape, and
 * addTarget and getTargets use it to enter the "targetBase" plugs. For skin weights, GetPoints
 * turns a path and component into point indices, while influences are addressed by their position
 * in the list of influence indices.
 */
#include "host/api/mfndeformer.h"

#include "host/call.h"
#include "host/deformers.h"

#include <algorithm>

using namespace tavo;

namespace {

/// A shape, or that of a transform.
Node* GetShape(const MObject& object) {
    Node* node = GetNode(object);
    // Null passes through, so callers test the result once for both a missing node and a missing
    // shape.
    return !node || node->Is(MFn::kShape) ? node : node->GetShape();
}

// A negative result means that there is no deformer or no shape, or that GetOutputIndex found
// none; callers just test the sign.
int GetBaseIndex(const MObject& deformer, const MObject& baseObject) {
    Node* shape = GetShape(baseObject);
    return deformer.isNull() || !shape ? -1 : GetOutputIndex(*GetNode(deformer), *shape);
}

/// The elements of the component on the path's shape, or all its points. Empty when they do not all exist.
std::vector<int> GetPoints(const MDagPath& path, const MObject& component) {
    // Works on a copy, because extending the path changes it.
    MDagPath shape = path;
    if (!GetNode(path) || !shape.extendToShape())
        return {};
    // An object that is not a component casts to null, which selects all points.
    const Item item{shape.get().GetNode(), shape.get(),
                    std::dynamic_pointer_cast<Component>(component.get())};
    const auto all = GetPointIndices({item.node, item.path, nullptr});
    const auto surface = std::dynamic_pointer_cast<Surface>(GetUndeformedGeometry(*item.node));
    if (item.component)
        for (const auto& element : item.component->elements) {
            // Surfaces are checked in each direction: with 4 by 5 points, (1, 5) is refused
            // although there are 20 points. Other shapes act as one column, so the second index
            // must be 0. One bad element rejects the whole selection.
            const int rows = surface ? surface->countU : int(all.size());
            const int columns = surface ? surface->countV : 1;
            if (element.first < 0 || element.first >= rows || element.second < 0 || element.second >= columns)
                return {};
        }
    return GetPointIndices(item);
}

} // namespace

MStatus MFnGeometryFilter::getInputGeometry(MObjectArray& shapes) const {
    MStatus status;
    shapes.clear();
    if (Allow(!mObject.isNull(), &status))
        for (const int index : (*GetNode(mObject))["input"].GetIndices())
            shapes.append(MakeObject(GetInputShape(*GetNode(mObject), index)));
    return status;
}

// Walks the "input" indices just as getInputGeometry does, so entries at the same position in both
// lists belong together.
MStatus MFnGeometryFilter::getOutputGeometry(MObjectArray& shapes) const {
    MStatus status;
    shapes.clear();
    if (Allow(!mObject.isNull(), &status))
        for (const int index : (*GetNode(mObject))["input"].GetIndices())
            shapes.append(MakeObject(GetOutputShape(*GetNode(mObject), index)));
    return status;
}

unsigned MFnSkinCluster::influenceObjects(MDagPathArray& paths, MStatus* status) const {
    paths.clear();
    if (Allow(!mObject.isNull(), status))
        for (Node* influence : GetInfluences(*GetNode(mObject)))
            paths.append(MDagPath(GetPath(*influence)));
    return paths.length();
}

// Gives one weight per point, in the order of GetPoints. If that finds no points, the list is
// empty and the call still succeeds.
MStatus MFnSkinCluster::getWeights(const MDagPath& path, const MObject& component, unsigned influence,
                                   MFloatArray& weights) const {
    const OneCall call;
    MStatus status;
    weights.clear();
    // A null object gives an empty list, so the range check below fails and the node is never
    // touched. The list also translates positions: with indices 0, 2, 5, influence 1 reads the
    // weights at index 2.
    const auto indices = mObject.isNull() ? std::vector<int>() : GetInfluenceIndices(*GetNode(mObject));
    if (Allow(influence < indices.size(), &status))
        for (const int point : GetPoints(path, component))
            weights.append(float(GetSkinWeight(*GetNode(mObject), point, indices[influence])));
    return status;
}

MStatus MFnSkinCluster::setWeights(const MDagPath& path, const MObject& component,
                                   const MIntArray& influences, const MFloatArray& weights, bool normalize) {
    const OneCall call;
    MStatus status;
    const auto indices = mObject.isNull() ? std::vector<int>() : GetInfluenceIndices(*GetNode(mObject));
    const auto points = GetPoints(path, component);
    const bool areThere = std::all_of(influences.begin(), influences.end(), [&](int each) {
        return each >= 0 && std::size_t(each) < indices.size();
    });
    // Everything is checked before the first write, so a refused call changes no weights. The
    // length test also keeps the running index below within the array.
    const bool isPossible =
        areThere && !points.empty() && points.size() * influences.length() == weights.length();
    if (!Allow(isPossible, &status))
        return status;

    Node& skin = *GetNode(mObject);
    unsigned next = 0;
    // Weights are grouped by point: for two points and three influences, weights[4] belongs to the
    // second point and second influence.
    for (const int point : points) {
        for (const int influence : influences)
            SetSkinWeight(skin, point, indices[influence], weights[next++]);
        // Must wait until the point has received its new weights, or it would scale a mix of old
        // and new ones.
        if (normalize)
            NormalizeSkinWeights(skin, point);
    }
    return status;
}

MObject MFnBlendShapeDeformer::create(const MObject& baseObject, Origin, MStatus* status) {
    Node* shape = GetShape(baseObject);
    if (!Allow(shape && shape->IsAlive() && shape->FindAttribute("inGeometry"), status))
        return {};
    mObject = MakeObject(CreateDeformer("blendShape", "", {shape}));
    return mObject;
}

// AddDeformedShape runs only after the check passes; its negative result becomes kNotAllowed.
MStatus MFnBlendShapeDeformer::addBaseObject(const MObject& baseObject) {
    MStatus status;
    Node* shape = GetShape(baseObject);
    if (Allow(!mObject.isNull() && shape, &status) && AddDeformedShape(*GetNode(mObject), *shape) < 0)
        status = MStatus::kNotAllowed;
    return status;
}

MStatus MFnBlendShapeDeformer::getBaseObjects(MObjectArray& objects) const {
    const OneCall call;
    MStatus status;
    return Allow(true, &status) ? getOutputGeometry(objects) : status;
}

// Several targets may share one weight index: each call takes a free element and records the
// weight at which that target applies in full.
MStatus MFnBlendShapeDeformer::addTarget(const MObject& baseObject, int weightIndex, const MObject& target,
                                         double fullWeight) {
    MStatus status;
    const int base = GetBaseIndex(mObject, baseObject);
    Node* shape = GetShape(target);
    const bool isPossible = base >= 0 && weightIndex >= 0 && shape && shape->IsAlive() &&
                            GetNode(mObject)->IsAlive() && shape->FindAttribute("outGeometry");
    if (!Allow(isPossible, &status))
        return status;

    Node& deformer = *GetNode(mObject);
    Plug& targets = deformer["targetBase"].GetElement(base).GetChild(0).GetElement(weightIndex).GetChild(0);
    Plug& added = targets.GetElement(targets.GetFreeIndex());
    // The target is connected, not copied, and getTargets later finds the shape again by following
    // this connection.
    GetScene().Connect((*shape)["outGeometry"], added.GetChild(0));
    added.GetChild(1).Store(fullWeight);

    // The weight is also known by the name of its first target, unless the deformer uses that name already.
    std::string name = shape->GetName();
    // Drops the namespace: "rig:face:smile" becomes "smile". Without a colon, rfind returns npos,
    // which wraps to 0 when 1 is added, so nothing is erased.
    name.erase(0, name.rfind(':') + 1);
    Plug& weight = deformer["weight"].GetElement(weightIndex);
    weight.Count();
    if (weight.alias.empty() && !deformer.FindPlug(name))
        weight.alias = name;
    return status;
}

MStatus MFnBlendShapeDeformer::getTargets(const MObject& baseObject, int weightIndex,
                                          MObjectArray& targets) const {
    MStatus status;
    targets.clear();
    const int base = GetBaseIndex(mObject, baseObject);
    if (!Allow(base >= 0, &status))
        return status;
    // A weight index without targets is no error: the lookup gives null and the list stays empty.
    Plug* weights = (*GetNode(mObject))["targetBase"].FindElement(base);
    Plug* weight = weights ? weights->GetChild(0).FindElement(weightIndex) : nullptr;
    // Entries without a source are skipped, so a position in the result need not equal the
    // target's plug index.
    for (const int index : weight ? weight->GetChild(0).GetIndices() : std::vector<int>())
        if (Plug* source = weight->GetChild(0).FindElement(index)->GetChild(0).GetSource())
            targets.append(MakeObject(&source->GetNode()));
    return status;
}

unsigned MFnBlendShapeDeformer::numWeights(MStatus* status) const {
    return Allow(!mObject.isNull(), status) ? unsigned((*GetNode(mObject))["weight"].GetElementCount()) : 0;
}

// Weight indices can have gaps: with weights at 0 and 3, numWeights gives 2, so loop over this
// list and not up to the count.
MStatus MFnBlendShapeDeformer::weightIndexList(MIntArray& indices) const {
    MStatus status;
    indices.clear();
    if (Allow(!mObject.isNull(), &status))
        for (const int index : (*GetNode(mObject))["weight"].GetIndices())
            indices.append(index);
    return status;
}
