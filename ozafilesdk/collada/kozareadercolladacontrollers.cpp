/*
 * Reads skins and morphs and deforms the meshes of the scene with them. ImportController stores
 * each controller of a library in mReading, and ImportControllerInstance notes which node uses
 * which. ConnectControllers runs when all nodes are there: it makes the links from meshes to
 * joints, moves meshes to the place where they were bound, and adds the shapes of morphs.
 * CreateBindPoses comes last, because it reads the links. ConnectShapes also enters the
 * connections by which channels find the shapes.
 */
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/collada/daetext.h"
#include "ozafilesdk/collada/kozareadingcollada.h"
#include "ozafilesdk/geometry/kozageometryconverter.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/nodes/kkvtransform.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Keeps the length of a record, the largest offset plus one, at 256 or less, so a broken offset
// can neither overflow it nor make it negative.
constexpr int kLargestOffset = 255;
// Taken off the ids of morph targets to name the shapes: "Smile-lib" becomes "Smile".
constexpr char kLibrarySuffix[] = "-lib";

/// Whether the places differ by no more than the decimals of a document explain.
bool IsSamePlace(const KOzaXMatrix& a, const KOzaXMatrix& b) {
    // Grows with the numbers compared: a row of length 99 may differ by 0.001, one near zero by
    // 0.00001. A fixed limit would find differences in far-away places that are only rounding.
    constexpr double kTolerance = 1e-5;
    for (int row = 0; row < 4; ++row) {
        if (a.GetRow(row).Distance(b.GetRow(row)) > kTolerance * (1 + a.GetRow(row).Length()))
            return false;
    }
    return true;
}

/// The inputs of an element, which is a child of the parent, and the sources beside it.
struct Inputs {
    // Collects the sources directly below the parent, so that inputs can be resolved without a
    // search of the whole document.
    Inputs(xmlNode* parent, const char* type) : Element(findChildByType(parent, type)) {
        findChildrenByType(Element, "input", List);
        KArrayTemplate<xmlNode*> sources;
        findChildrenByType(parent, "source", sources);
        for (xmlNode* source : sources)
            Sources.Add(DAE_GetProperty(source, "id"), source);
    }

    xmlNode* FindSource(xmlNode* input) const { return Sources.Find(DAE_GetReference(input, "source")); }

    // Null if the parent has no such child. Those who use the inputs test this first.
    xmlNode* Element;
    KArrayTemplate<xmlNode*> List;
    KNameMap<xmlNode> Sources{true};
};

} // namespace

// Controllers.

bool KOzaReaderCollada::ImportController(xmlNode* element) {
    const KString id = DAE_GetProperty(element, "id");
    // MorphsBySource and the instances keep pointers to this entry, so it has to stay where it is
    // when further controllers are added.
    Controller& controller = mReading->Controllers.Add(id);
    controller.Id = id;
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        if (DAE_IsType(child, "skin")) {
            if (controller.IsSkin)
                return Fail("ERROR: more than one skin defined for library " + id);
            controller.IsSkin = true;
            controller.SourceId = DAE_GetReference(child, "source");
            if (xmlNode* matrix = findChildByType(child, "bind_shape_matrix")) {
                const DAE_Content content(matrix);
                const char* text = content;
                strtomatrix(text, controller.BindShapeMatrix);
            }
            // The order is needed: the weights set the number of joints, and the matrices are then
            // compared with that number and stored in those joints.
            if (!ImportVertexWeightsInController(child, controller) ||
                !ImportLinkMatricesInController(child, controller))
                return false;
        } else if (DAE_IsType(child, "morph")) {
            if (controller.IsMorph)
                return Fail("ERROR: more than one morph defined for library " + id);
            controller.IsMorph = true;
            controller.SourceId = DAE_GetReference(child, "source");
            const KString method = DAE_GetProperty(child, "method");
            // Also warns when the attribute is missing, since an empty method isn't RELATIVE
            // either. The morph is read in any case.
            if (method != "RELATIVE")
                Warn("Warning: Morph " + id + " has method " + method +
                     ", which is not supported. Morph will be read as RELATIVE.");
            if (!ImportTargetsInController(child, controller))
                return false;
            // Lets ConnectControllers find a morph by the geometry that it deforms, when a skin
            // names that geometry directly.
            mReading->MorphsBySource.Add(controller.SourceId, &controller);
        } else {
            Warn("Warning: unknown structure in controller: <" + DAE_GetType(child) + ">");
        }
    }
    // Also catches a controller that has neither a skin nor a morph, as only those set the source.
    return !controller.SourceId.IsEmpty() || Fail("ERROR: Controller is missing a source");
}

/// Where a record of "vertex_weights" has what, and what that is.
struct KOzaReaderCollada::InfluenceInputs {
    // Stays -1 until the input is found, since 0 is a valid offset.
    int JointOffset = -1;
    int WeightOffset = -1;
    // The count of numbers in one record: the largest offset of any input plus one. Offsets 0 and
    // 1 make it 2.
    int Stride = 1;
    int JointCount = 0;
    KArrayTemplate<double> Weights;
};

bool KOzaReaderCollada::ImportVertexWeightsInController(xmlNode* skin, Controller& controller) {
    const Inputs inputs(skin, "vertex_weights");
    if (!inputs.Element)
        return Fail("<vertex_weights> node not found in controller\n");

    InfluenceInputs found;
    DAE_StringArray names;
    for (xmlNode* input : inputs.List) {
        const KString semantic = DAE_GetProperty(input, "semantic");
        const int offset = DAE_GetOffset(input);
        if (offset < 0 || offset > kLargestOffset)
            return Fail("ERROR: offset of " + semantic + " is out of range");
        found.Stride = std::max(found.Stride, offset + 1);
        if (semantic == "JOINT") {
            // Only the number of names matters here, as the limit for joint indices.
            // ImportLinkMatricesInController gives the joints their names.
            ImportFirstSource(inputs.FindSource(input), names);
            found.JointCount = names.GetCount();
            found.JointOffset = offset;
        } else if (semantic == "WEIGHT") {
            ImportFirstSource(inputs.FindSource(input), found.Weights);
            found.WeightOffset = offset;
        } else {
            return Fail("Error: " + semantic + " not supported in <input>");
        }
    }
    // Both inputs must be there before ImportInfluences runs, because it uses their offsets
    // without a test.
    if (found.JointOffset < 0 || found.WeightOffset < 0)
        return Fail("ERROR in Controller, could not find JOINT or WEIGHT");
    if (found.JointCount == 0 || found.Weights.GetCount() == 0)
        return Fail("ERROR: Unable to find weight or jointIds for controller");
    return ImportInfluences(inputs.Element, found, controller);
}

/// Makes the joints, each with the points that it moves.
bool KOzaReaderCollada::ImportInfluences(xmlNode* element, const InfluenceInputs& inputs,
                                         Controller& controller) {
    KArrayTemplate<int> counts(1024), values(1024);
    strtoints(DAE_Content(findChildByType(element, "vcount")), counts);
    strtoints(DAE_Content(findChildByType(element, "v")), values);
    controller.Joints.resize(inputs.JointCount);
    const int* record = values.GetArray();
    // Counts the records that are left. 12 numbers with a stride of 2 make 6 records; points with
    // 2 and 3 joints leave 1, and a third point with 2 would bring it to -1 and fail.
    std::int64_t recordCount = values.GetCount() / inputs.Stride;
    for (int point = 0; point < counts.GetCount(); ++point) {
        // Subtracted and tested before any record of the point is read, so reading never goes past
        // the end of the list.
        recordCount -= counts[point];
        if (counts[point] < 0 || recordCount < 0)
            return Fail("ERROR: <vcount> does not fit <v> in controller " + controller.Id);
        for (int i = 0; i < counts[point]; ++i, record += inputs.Stride) {
            // The format has -1 for what no joint moves.
            const int joint = record[inputs.JointOffset];
            // The weight is an index too: the records point into the list of weights, where many
            // points may share an entry.
            const int weight = record[inputs.WeightOffset];
            // An index that fits no joint only drops this influence, while a missing weight below
            // fails the controller.
            if (joint < 0 || joint >= inputs.JointCount)
                continue;
            if (!inputs.Weights.ValidateIndex(weight))
                return Fail("ERROR: a weight is missing in controller " + controller.Id);
            // Points and Weights grow together, so that entry i of one belongs to entry i of the
            // other. ConnectSkin relies on it.
            controller.Joints[joint].Points.Add(point);
            controller.Joints[joint].Weights.Add(inputs.Weights[weight]);
        }
    }
    return true;
}

/// Tells the joints their names, and where they stood when the skin was bound.
bool KOzaReaderCollada::ImportLinkMatricesInController(xmlNode* skin, Controller& controller) {
    const Inputs inputs(skin, "joints");
    if (!inputs.Element)
        return Fail("<joints> node not found in controller\n");

    DAE_StringArray names;
    KArrayTemplate<KOzaXMatrix> matrices;
    for (xmlNode* input : inputs.List) {
        const KString semantic = DAE_GetProperty(input, "semantic");
        if (semantic == "JOINT")
            ImportFirstSource(inputs.FindSource(input), names);
        else if (semantic == "INV_BIND_MATRIX")
            ImportFirstSource(inputs.FindSource(input), matrices);
        else
            return Fail("Error: " + semantic + " not supported in <input>");
    }
    // Both counts are compared with that of the matrices, so one text serves both messages.
    const auto failCount = [&](const char* what, int count) {
        return Fail(KString("Error: in controller, number of ") + what + " " + count +
                    " is different than number of bind pose matrices " + matrices.GetCount());
    };
    const int jointCount = static_cast<int>(controller.Joints.size());
    if (names.GetCount() == 0 || matrices.GetCount() == 0)
        return Fail("ERROR: Unable to find weight or bind matrices for controller");
    if (names.GetCount() != matrices.GetCount())
        return failCount("joints", names.GetCount());
    // The joints come from "vertex_weights", the names and matrices from "joints". Only with equal
    // counts can one index stand for the same joint in all three.
    if (jointCount != matrices.GetCount())
        return failCount("links", jointCount);

    for (int i = 0; i < jointCount; ++i) {
        controller.Joints[i].Name = *names[i];
        mReading->JointNames.Add(*names[i], 1);
        // The document gives the inverse of the joint's place at binding. Inverted again it is
        // that place, as the link and the bind pose want it.
        controller.Joints[i].BindMatrix = KKVInverse(matrices[i]);
    }
    return true;
}

bool KOzaReaderCollada::ImportTargetsInController(xmlNode* morph, Controller& controller) {
    const Inputs inputs(morph, "targets");
    if (!inputs.Element)
        return Fail("<targets> node not found in controller\n");
    for (xmlNode* input : inputs.List) {
        const KString semantic = DAE_GetProperty(input, "semantic");
        if (semantic == "TARGET" || semantic == "MORPH_TARGET") {
            ImportFirstSource(inputs.FindSource(input), controller.TargetIds);
        } else if (semantic == "WEIGHT" || semantic == "MORPH_WEIGHT") {
            ImportFirstSource(inputs.FindSource(input), controller.Weights);
            // Channels name this source when they move a weight, as in "Face-weights(2)".
            // ConnectShapes therefore enters the shapes under this id.
            controller.WeightsId = DAE_GetReference(input, "source");
        } else {
            return Fail("Error: " + semantic + " not supported in <input>");
        }
    }
    const int targetCount = controller.TargetIds.GetCount();
    const int weightCount = controller.Weights.GetCount();
    if (targetCount == 0 || weightCount == 0)
        return Fail("ERROR: Unable to find weight or bind matrices for controller");
    // ConnectShapes takes the weight with the same index as the target, so there must be one for
    // each.
    return targetCount == weightCount ||
           Fail(KString("Error: in controller, number of targets ") + targetCount +
                " is different than number of weights " + weightCount);
}

// Instances.

/// Notes a node whose geometry is deformed, and finds that geometry: a skin may deform a morph.
bool KOzaReaderCollada::ImportControllerInstance(xmlNode* element, const DAE_Url& url, KOzaNode& node,
                                                 KString& geometryId) {
    const Controller* controller = mReading->Controllers.Find(url.id);
    if (!controller)
        return Fail("Library not found: " + url.url);
    ControllerInstance instance;
    instance.Node = &node;
    instance.Element = element;
    // Follows the sources down to a geometry. A skin on a morph on "Face" sets Skin, then Morph,
    // and ends with "Face". Each kind is taken once only, so controllers that name each other
    // can't keep the loop going.
    while (controller && !(controller->IsSkin && instance.Skin) && !(controller->IsMorph && instance.Morph)) {
        if (controller->IsSkin)
            instance.Skin = controller;
        if (controller->IsMorph)
            instance.Morph = controller;
        geometryId = controller->SourceId;
        // A geometry goes before a controller of the same id and ends the search.
        controller = mReading->Geometries.Find(geometryId) ? nullptr : mReading->Controllers.Find(geometryId);
    }
    // Reached without a geometry when a source is unknown, or when a second skin or morph stopped
    // the loop.
    if (!mReading->Geometries.Find(geometryId))
        return Fail("Library not found for controller target: #" + geometryId);
    // Only noted here, because the joints may be nodes that haven't been read yet.
    mReading->ControllerInstances.push_back(instance);
    return true;
}

/// Deforms the geometries, once all nodes are there; false when memory ran low.
bool KOzaReaderCollada::ConnectControllers() {
    // FindJoint searches this list by halves, for a name and the first entry from a given place
    // on, so it must be sorted by both before any skin is connected.
    std::ranges::sort(mReading->Sids, {},
                      [](const Reading::Sid& sid) { return std::tie(sid.Name, sid.Entry); });
    for (ControllerInstance& instance : mReading->ControllerInstances) {
        if (!instance.Node->GetMesh())
            continue;
        // This system's skins name the mesh, and leave out that it has shapes as well.
        if (!instance.Morph) {
            // Without a morph the instance has a skin, as ImportControllerInstance found at least
            // one of them. A morph that a node shows by itself is left to that node.
            const Controller* morph = mReading->MorphsBySource.Find(instance.Skin->SourceId);
            if (morph && !mReading->Instances.Find(morph->Id))
                instance.Morph = morph;
        }
        // The skin goes first: it may move the mesh to a new node and change instance.Node, and
        // the shapes must go to the node that has the mesh then.
        if (instance.Skin)
            ConnectSkin(instance);
        if (instance.Morph)
            ConnectShapes(*instance.Node, *instance.Morph);
        if (OzaSdkIsMemoryLow())
            return false;
    }
    return true;
}

/// Ties the mesh to its joints, and puts the node where the mesh stood when it was bound.
void KOzaReaderCollada::ConnectSkin(ControllerInstance& instance) {
    const Controller& skin = *instance.Skin;
    // Found once for all joints, since the skeletons belong to the instance and not to a joint.
    const KSdkVector<Skeleton> skeletons = FindSkeletons(instance);
    for (const Controller::Joint& joint : skin.Joints) {
        if (OzaSdkIsMemoryLow())
            return;
        KOzaNode* node = FindJoint(joint.Name, skeletons);
        if (!node) {
            // The mesh loses only what this joint would move; the other joints are still linked.
            WarnOnce("Warning: joint not found: ", joint.Name);
            continue;
        }
        KOzaLink* link = mManager.CreateKOzaLink();
        link->SetLinkMode(KOzaLink::eNormalize);
        link->SetLink(node);
        link->SetTransformMatrix(skin.BindShapeMatrix);
        // Together with the matrix above, this tells how mesh and joint stood to each other at
        // binding. What the joint moves is measured from there.
        link->SetTransformLinkMatrix(joint.BindMatrix);
        for (int i = 0; i < joint.Points.GetCount(); ++i)
            link->AddControlPointIndex(joint.Points[i], joint.Weights[i]);
        instance.Node->GetMesh()->AddLink(link);
    }

    KOzaNode* node = instance.Node;
    const KOzaXMatrix& matrix = skin.BindShapeMatrix;
    // Most of the work below is spared if the node already stands where the mesh was bound.
    if (IsSamePlace(node->GetGlobalFromDefaultTake(), matrix))
        return;
    // What stands below the node stays in place.
    if (node->GetChildCount() > 0) {
        // The mesh goes to a new child node, and only that is moved. Its pointer has to be fetched
        // before the old node gets another attribute.
        KOzaNodeAttribute* mesh = node->GetNodeAttribute();
        KOzaNode& own = CreateNode(node->GetNameWithoutNameSpacePrefix() + "-skin", *node);
        node->SetNodeAttribute(mManager.CreateKOzaNull());
        own.SetNodeAttribute(mesh);
        own.SetShadingMode(KOzaNode::eShadingLight);
        // Later steps reach the mesh through the instance: ConnectShapes adds shapes to it and
        // CreateBindPoses enters the node in the pose.
        instance.Node = node = &own;
    }
    // Pivots, rotation settings and the way of inheriting are brought to a plain state first, so
    // that the matrix set below alone decides the place.
    node->ResetPivotSet(KOzaNode::eSourceSet);
    node->SetPivotState(KOzaNode::eSourceSet, KOzaNode::ePivotActive);
    node->SetRotationActive(false);
    node->SetTransformationInheritType(eInheritRSrs);
    // The node's own matrix is what is left of the wanted place after the parent's. With the
    // parent at x = 10 and the mesh bound at x = 12, the node gets x = 2.
    SetMatrix(*node, KKVInverse(node->GetParent()->GetGlobalFromDefaultTake()) * matrix, eEulerXYZ);
    // The global place may have been worked out before the change, and the old result must not be
    // used again.
    node->InvalidateEvaluation();
}

/// Where the joints of a skin are looked for first: parts of the list of nodes, in their order and apart from
/// each other.
KSdkVector<KOzaReaderCollada::Skeleton>
KOzaReaderCollada::FindSkeletons(const ControllerInstance& instance) const {
    KArrayTemplate<xmlNode*> elements;
    findChildrenByType(instance.Element, "skeleton", elements);
    KSdkVector<Skeleton> found;
    for (xmlNode* element : elements) {
        const KString reference = DAE_GetContent(element).UnPad(KString::ePadBothEnds);
        // A node and all that is below it are neighbours in Nodes, so a skeleton is a range from
        // its own place up to End. Unknown references are passed over.
        if (const std::uintptr_t place = mReading->NodesById.Get(DAE_ToId(reference)))
            found.push_back({static_cast<int>(place) - 1, mReading->Nodes[place - 1].End});
    }
    // The loop below needs the outer skeleton before those inside it, which the order by First
    // gives.
    std::ranges::sort(found, {}, &Skeleton::First);
    KSdkVector<Skeleton> skeletons;
    for (const Skeleton& skeleton : found) {
        // Drops skeletons that lie inside the one kept before, and repeated ones. {2, 9}, {4, 6}
        // and {9, 12} become {2, 9} and {9, 12}. First and End then both rise, as the search in
        // FindJoint requires.
        if (skeletons.empty() || skeleton.First >= skeletons.back().End)
            skeletons.push_back(skeleton);
    }
    return skeletons;
}

/// A skin knows its joints by "sid" within its skeletons. Others mean an id, or any node with that "sid".
KOzaNode* KOzaReaderCollada::FindJoint(const KString& name, const KSdkVector<Skeleton>& skeletons) const {
    const KSdkVector<Reading::NodeEntry>& nodes = mReading->Nodes;
    const int end = static_cast<int>(nodes.size());
    // The next node with that "sid".
    const auto findSid = [&](int first) {
        // Finds the smallest entry that isn't before first. A result of end means that no further
        // node has the name, and is larger than any valid place.
        const auto found =
            std::ranges::lower_bound(mReading->Sids, std::tie(name, first), {},
                                     [](const Reading::Sid& sid) { return std::tie(sid.Name, sid.Entry); });
        return found != mReading->Sids.end() && found->Name == name ? found->Entry : end;
    };
    // Many skeletons or many nodes of that name: each passes over those of the other that can't fit.
    for (auto skeleton = skeletons.begin(); skeleton != skeletons.end();) {
        // For ranges {0, 3}, {5, 8} and {10, 20} and a joint at 12, the first search gives 12,
        // which is past 3. The search below then goes straight to {10, 20}, where 12 fits.
        const int entry = findSid(skeleton->First);
        if (entry < skeleton->End)
            return nodes[entry].Node;
        // The entry is at or past this skeleton's End, so the search always moves on. If the name
        // has no more nodes, it reaches the end of the list and the loop stops.
        skeleton = std::ranges::upper_bound(skeleton, skeletons.end(), entry, {}, &Skeleton::End);
    }
    // Within skeletons the "sid" counts most. Only if that fails is the name tried as an id, and
    // then as the "sid" of any node, the first in the document.
    if (const std::uintptr_t place = mReading->NodesById.Get(name))
        return nodes[place - 1].Node;
    const int entry = findSid(0);
    return entry < end ? nodes[entry].Node : nullptr;
}

/// Gives the mesh its shapes; false when one is refused, or when they can't have normals of their own.
bool KOzaReaderCollada::ConnectShapes(KOzaNode& node, const Controller& morph) {
    KOzaMesh& mesh = *node.GetMesh();
    ShapeConnection& connection = mReading->ShapeConnections.Add(morph.WeightsId);
    connection.Node = &node;
    bool isComplete = true;
    for (const KString* target : morph.TargetIds) {
        if (OzaSdkIsMemoryLow())
            return false;
        const Geometry* geometry = mReading->Geometries.Find(*target);
        KOzaShape* shape = geometry && geometry->Mesh ? mManager.CreateKOzaShape() : nullptr;
        if (shape)
            shape->Copy(*geometry->Mesh);
        const int suffix = target->GetLen() - static_cast<int>(std::strlen(kLibrarySuffix));
        const bool hasSuffix = suffix > 0 && target->Mid(suffix) == kLibrarySuffix;
        const int index = mesh.AddShape(shape, hasSuffix ? target->Left(suffix) : *target);
        // Added even when the shape was refused, as -1. Channels and weights count by the
        // document's targets, so each needs its place here.
        connection.Shapes.Add(index);
        if (index >= 0) {
            mReading->ConnectedTargets.push_back(target);
        } else {
            // The mesh's error text is read here, before the refused shape is destroyed.
            Warn("ERROR: could not add shape " + *target + " to mesh " + node.GetName() +
                 ";\nError code is " + mesh.GetLastErrorString());
            mManager.DestroyKOzaShape(shape);
            isComplete = false;
        }
    }

    KOzaGeometryConverter* converter = mManager.CreateKOzaGeometryConverter();
    // Has to come after the loop, as it works on the mesh with all its shapes.
    if (!converter->EmulateNormalsByPolygonVertex(&mesh)) {
        Warn("ERROR: Badly formed mesh or shape; Could not convert shape normals to polygon vertex.");
        isComplete = false;
    }
    mManager.DestroyKOzaGeometryConverter(converter);
    // Refused shapes keep their place but get no weight. A weight of 0.25 becomes 25, the same
    // scale that FindShapeCurve gives the keys.
    for (int i = 0; i < connection.Shapes.GetCount(); ++i) {
        if (connection.Shapes[i] >= 0)
            mesh.SetDefaultShape(connection.Shapes[i], morph.Weights[i] * 100);
    }
    return isComplete;
}

/// Tells the scene where skins and joints stood when they were bound.
void KOzaReaderCollada::CreateBindPoses(KOzaScene& scene) {
    for (const ControllerInstance& instance : mReading->ControllerInstances) {
        // Instances without a skin, or whose mesh got no links because no joint was found, have
        // nothing to put in a pose.
        KOzaMesh* mesh = instance.Skin && instance.Node ? instance.Node->GetMesh() : nullptr;
        if (!mesh || mesh->GetLinkCount() == 0)
            continue;
        KOzaPose* pose = mManager.CreateKOzaPose(instance.Skin->Id, true);
        if (mReading->IsOwn)
            RestoreNameSpace(*pose);
        KOzaXMatrix matrix;
        for (int i = 0; i < mesh->GetLinkCount(); ++i) {
            const KOzaLink& link = *mesh->GetLink(i);
            // The pose takes the joint's place from the link, and not from the node, which may
            // stand elsewhere by now.
            if (KOzaNode* joint = link.GetLink())
                pose->Add(joint->GetName(), joint, KOzaMatrix(link.GetTransformLinkMatrix(matrix)), false);
        }
        // One link is enough for the mesh's own place, since ConnectSkin gives all links of a skin
        // the same matrix.
        mesh->GetLink(0)->GetTransformMatrix(matrix);
        pose->Add(instance.Node->GetName(), instance.Node, KOzaMatrix(matrix), false);
        scene.AddPose(pose);
    }
}

} // namespace ozaplugins_200602
