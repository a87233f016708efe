/*
 * Writes skins and shapes as controllers that refer to the geometry of their mesh. For a skin,
 * CollectJoints gathers joints, matrices and weights in a SkinExport, which ExportController then
 * writes; ExportSkeletons tells an instance where its joints stand. For shapes,
 * ExportControllerShape writes targets and weights, and ExportShapeGeometry a geometry for each
 * target. The names of the shapes collect in mWriting->ShapeNodes, so UpdateMeshLibraryWithShapes
 * must run after the meshes have been written.
 */
#include "kbaselib/knumbertext.h"
#include "ozafilesdk/collada/daetext.h"
#include "ozafilesdk/collada/kozawritingcollada.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/nodes/kkvtransform.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// How much joints move points, by point.
class Influences {
public:
    // Makes an empty list for each point, so that points which no joint moves are counted, too.
    explicit Influences(int pointCount) : mPoints(pointCount) {}

    /// Of several weights of one joint, the last counts.
    void Add(int joint, const KOzaLink& link) {
        for (int i = 0; i < link.GetControlPointIndicesCount(); ++i) {
            const int index = link.GetControlPointIndices()[i];
            // Indices outside the mesh are passed over, as they would reach beyond mPoints.
            if (index < 0 || index >= static_cast<int>(mPoints.size()))
                continue;
            KSdkVector<Influence>& point = mPoints[index];
            // Looking at the last entry is enough, because a joint's link is added in one go. If a
            // link has point 3 twice, with 0.2 and then 0.7, the second finds the entry of the
            // first and leaves 0.7.
            if (point.empty() || point.back().Joint != joint)
                point.push_back({joint, 0});
            point.back().Weight = static_cast<float>(link.GetControlPointWeights()[i]);
        }
    }

    /// Appends the weights, and tells for each point how many it has, and for each of these its joint and the
    /// place of its weight.
    void Export(KArrayTemplate<double>& weights, DAE_Text& counts, DAE_Text& influences) const {
        // Say that joint 0 moves point 0 by 0.25, joint 1 moves it by 0.75 and point 1 by 1, and
        // that one weight is there already. Then counts becomes "2 1" and influences "0 1 1 2 1
        // 3", in pairs of joint and place.
        for (const KSdkVector<Influence>& point : mPoints) {
            AddNumber(counts, static_cast<int>(point.size()));
            for (const auto& [joint, weight] : point) {
                AddNumber(influences, joint);
                AddNumber(influences, weights.Add(weight));
            }
        }
    }

private:
    struct Influence {
        int Joint;
        float Weight;
    };

    static void AddNumber(DAE_Text& text, int number) {
        if (!text.empty())
            text += ' ';
        text += KNumberText::Integer(number);
    }

    KSdkVector<KSdkVector<Influence>> mPoints;
};

} // namespace

// Skins.

bool KOzaWriterCollada::IsSkin(KOzaMesh& mesh) {
    // A link without a node does not count. CreateMeshLibrary and ExportMeshInstance both ask
    // here, so an instance names a skin controller just when one has been written.
    for (int i = 0; i < mesh.GetLinkCount(); ++i) {
        if (mesh.GetLink(i)->GetLink())
            return true;
    }
    return false;
}

/// The joints of a skin with their inverse bind matrices, and the points that they move.
struct KOzaWriterCollada::SkinExport {
    explicit SkinExport(int pointCount) : Points(pointCount) {}

    // Grows in step with Matrices: an index stands for the same joint in both, and in Points as
    // well.
    KStringList Joints;
    KArrayTemplate<KOzaXMatrix> Matrices;
    Influences Points;
};

void KOzaWriterCollada::CollectJoints(const MeshExport& mesh, SkinExport& skin) {
    bool hasWarned = false;
    for (int i = 0; i < mesh.Mesh.GetLinkCount(); ++i) {
        const KOzaLink& link = *mesh.Mesh.GetLink(i);
        if (!link.GetLink()) {
            if (!hasWarned)
                Warn("Warning: Not able to export all links for mesh " + mesh.Name);
            hasWarned = true;
            // Skipped links leave no gap, so the number of a joint may differ from that of its
            // link. If link 0 has no node, link 1 becomes joint 0; hence the index answered by
            // Joints.Add is used below, and not i.
            continue;
        }
        const KString& joint = GetName(*link.GetLink());
        if (link.GetLinkMode() != KOzaLink::eTotal1) {
            Warn("Warning: link " + joint + "'s mode is not supported. It will be treated as mode eTOTAL1.");
            hasWarned = true;
        }
        skin.Points.Add(skin.Joints.Add(joint), link);
        KOzaXMatrix matrix;
        skin.Matrices.Add(KKVInverse(link.GetTransformLinkMatrix(matrix)).Transpose());
    }
}

// Needs a mesh for which IsSkin holds, since it takes the matrix of link 0 without asking whether
// there is one.
void KOzaWriterCollada::ExportController(const MeshExport& mesh) {
    SkinExport joints(mesh.Mesh.GetControlPointsCount());
    CollectJoints(mesh, joints);
    // ExportMeshInstance builds the same id for its url.
    const KString id = mesh.Name + "Controller";
    const KString jointsId = id + "-Joints", matricesId = id + "-Matrices", weightsId = id + "-Weights";
    xmlNode* controller = DAE_AddElement(GetLibrary(eControllers), "controller");
    DAE_AddProperty(controller, "id", id);
    xmlNode* skin = DAE_AddElement(controller, "skin");
    DAE_AddProperty(skin, "source", "#" + mesh.Name + "-lib");
    KOzaXMatrix matrix;
    DAE_AddElement(skin, "bind_shape_matrix",
                   matrixToString(mesh.Mesh.GetLink(0)->GetTransformMatrix(matrix)));

    // Older readers expect a first weight that no point has.
    KArrayTemplate<double> weights;
    // Must come before Export, which tells places by what the array already holds: the first
    // weight of a point thus gets place 1.
    weights.Add(1);
    DAE_Text counts, values;
    joints.Points.Export(weights, counts, values);
    KStringList noNames;
    DAE_ExportSource14(skin, jointsId, joints.Joints, "name", true);
    DAE_ExportSource14(skin, matricesId, joints.Matrices);
    DAE_ExportSource14(skin, weightsId, noNames, weights, true);
    xmlNode* inputs = DAE_AddElement(skin, "joints");
    DAE_AddInput14(inputs, "JOINT", jointsId, -1, -1);
    DAE_AddInput14(inputs, "INV_BIND_MATRIX", matricesId, -1, -1);
    inputs = DAE_AddElement(skin, "vertex_weights");
    // Equals the number of entries in "vcount", because Influences has a list for each control
    // point, even an empty one.
    DAE_AddProperty(inputs, "count", mesh.Mesh.GetControlPointsCount());
    // The offsets follow the pairs in "v": first the joint, then the place of its weight.
    DAE_AddInput14(inputs, "JOINT", jointsId, 0, -1);
    DAE_AddInput14(inputs, "WEIGHT", weightsId, 1, -1);
    DAE_AddElement(inputs, "vcount", counts.c_str());
    DAE_AddElement(inputs, "v", values.c_str());
}

/// Tells below which nodes the joints stand: those that have no other joint of the skin above them.
void KOzaWriterCollada::ExportSkeletons(xmlNode* parent, KOzaGeometry& geometry) {
    const auto getKey = [](const KOzaNode* node) { return reinterpret_cast<std::uintptr_t>(node); };
    // Begins with 1 because the set answers 0 for a node that it does not know.
    enum EPlace : std::uintptr_t { eJoint = 1, eBelowJoint, eFree };
    KSet places;
    // Marks every joint before the first walk upwards, as a joint may be linked earlier than the
    // one above it.
    for (int i = 0; i < geometry.GetLinkCount(); ++i) {
        if (const KOzaNode* joint = geometry.GetLink(i)->GetLink())
            if (!places.Get(getKey(joint)))
                places.Add(getKey(joint), eJoint);
    }

    KSet written;
    for (int i = 0; i < geometry.GetLinkCount(); ++i) {
        const KOzaNode* joint = geometry.GetLink(i)->GetLink();
        // Several links may have the same joint, which still gets one "skeleton".
        if (!joint || written.Get(getKey(joint)))
            continue;
        written.Add(getKey(joint), 1);
        // The way up ends where it has been gone before.
        KArrayTemplate<const KOzaNode*> way;
        // Say that Hips and Arm are joints and Spine, between them, is not. From Arm the walk
        // passes Spine and stops at Hips, so Spine is marked eBelowJoint and Arm gets no
        // "skeleton". From Hips it reaches the top or a node known to be free, so Hips gets one.
        const KOzaNode* above = joint->GetParent();
        for (; above && !places.Get(getKey(above)); above = above->GetParent())
            way.Add(above);
        const bool isFree = !above || places.Get(getKey(above)) == eFree;
        // Remembers the answer for the nodes just passed, so that a later walk from a neighbouring
        // joint can stop at the first of them.
        for (const KOzaNode* node : way)
            places.Add(getKey(node), isFree ? eFree : eBelowJoint);
        if (isFree)
            DAE_AddElement(parent, "skeleton", "#" + GetName(*joint));
    }
}

// Shapes.

void KOzaWriterCollada::ExportControllerShape(const MeshExport& mesh) {
    const KString id = mesh.Name + "-lib-morph";
    const KString targetsId = id + "-targets", weightsId = id + "-weights";
    KStringList targets;
    KArrayTemplate<double> weights;
    KOzaTakeNode* takeNode = mesh.Mesh.GetNode()->GetCurrentTakeNode();
    for (int i = 0; i < mesh.Mesh.GetShapeCount(); ++i) {
        // The shape's address is the key, so ExportShapeGeometry gets the same name for it later
        // and writes the geometry under the id given here.
        targets.Add(mWriting->Ids.Get(mesh.Mesh.GetShape(i), mesh.Mesh.GetShapeName(i), {"-lib"}) + "-lib");
        const KFCurve* curve = takeNode ? mesh.Mesh.GetShapeChannel(takeNode, i) : nullptr;
        // From percent to a part of 1: 50 becomes 0.5, as in the animation of the same weight.
        // Without a take or a curve the weight is 0.
        weights.Add(curve ? curve->Evaluate(KTime()) / 100 : 0);
    }

    xmlNode* controller = DAE_AddElement(GetLibrary(eControllers), "controller");
    DAE_AddProperty(controller, "id", id);
    xmlNode* morph = DAE_AddElement(controller, "morph");
    DAE_AddProperty(morph, "source", "#" + mesh.Name + "-lib");
    DAE_AddProperty(morph, "method", "RELATIVE");
    DAE_ExportSource14(morph, targetsId, targets, "name", true);
    KStringList names{"WEIGHT"};
    DAE_ExportSource14(morph, weightsId, names, weights, true);
    xmlNode* inputs = DAE_AddElement(morph, "targets");
    DAE_AddInput14(inputs, "TARGET", targetsId, 0, -1);
    DAE_AddInput14(inputs, "WEIGHT", weightsId, 1, -1);
    ExportShapeGeometry(mesh);
}

/// Writes each shape as a mesh of its own, with its polygons in the order of the mesh that has it.
void KOzaWriterCollada::ExportShapeGeometry(const MeshExport& mesh) {
    KOzaMesh& base = mesh.Mesh;
    // One mesh serves for all shapes: its polygons are built once, and each shape then replaces
    // the points. It belongs to this method, which destroys it at the end.
    KOzaMesh& copy = *mManager.CreateKOzaMesh();
    for (int polygon = 0; polygon < base.GetPolygonCount(); ++polygon) {
        copy.BeginPolygon(-1, -1, -1);
        for (int i = 0; i < base.GetPolygonSize(polygon); ++i)
            copy.AddPolygon(base.GetPolygonVertex(polygon, i), -1);
        copy.EndPolygon();
    }
    // Puts the polygons in the order in which the mesh's own groups are written: groups of 0, 2
    // and of 1 give 0, 2, 1. The symbol stays empty, so the shape gets no material.
    MeshExport::Group group;
    for (const MeshExport::Group& shown : mesh.Groups)
        group.Polygons.insert(group.Polygons.end(), shown.Polygons.begin(), shown.Polygons.end());

    for (int i = 0; i < base.GetShapeCount(); ++i) {
        KOzaShape& shape = *base.GetShape(i);
        // Calls the method of the base class by name, so that what a shape and a mesh have in
        // common is copied and the polygons built above stay.
        copy.KOzaGeometryBase::Copy(shape);
        // What the shape lacks is like the mesh.
        const int pointCount = copy.GetControlPointsCount();
        // Collected apart from the copy, whose points are set up anew below. If the mesh has 8
        // points and the shape 6, points 6 and 7 come from the mesh; points beyond those of the
        // mesh are left out.
        KArrayTemplate<KOzaVector4> points;
        points.SetCount(base.GetControlPointsCount());
        for (int j = 0; j < points.GetCount(); ++j)
            points[j] = j < pointCount ? shape.GetControlPoints()[j] : base.GetControlPoints()[j];
        copy.InitControlPoints(points.GetCount());
        std::ranges::copy(points, copy.GetControlPoints());
        const auto* normals = base.FindElement<KOzaLayerElementNormal>(0);
        if (normals && shape.GetNormalsCount() == 0)
            copy.GetOrCreateLayer(0)->GetOrCreate<KOzaLayerElementNormal>() = *normals;

        const KString& name = mWriting->Ids.Get(&shape, base.GetShapeName(i));
        // Takes the offset of the mesh, so that shape and mesh are moved alike.
        MeshExport target{copy, name, mesh.Offset};
        target.Groups.push_back(group);
        ExportMesh(target);
        mWriting->ShapeNodes.push_back(name);
    }
    mManager.DestroyKOzaNodeAttribute(&copy);
}

/// Readers take the shapes from nodes behind those of the scene.
void KOzaWriterCollada::UpdateMeshLibraryWithShapes(xmlNode* visualScene) {
    for (const KString& name : mWriting->ShapeNodes) {
        // The node has the name of the shape, and the url the id that ExportMesh made of it with
        // "-lib".
        xmlNode* instance = DAE_AddElement(AddNode(visualScene, name), "instance_geometry");
        DAE_AddProperty(instance, "url", "#" + name + "-lib");
    }
}

} // namespace ozaplugins_200602
