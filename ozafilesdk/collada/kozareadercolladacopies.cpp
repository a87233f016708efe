/*
 * Copies a scene piece by piece into another one. CopyScene rebuilds the node tree below the
 * destination's root and then adds the poses; for each node, CopyNodeHierarchy makes a counterpart
 * and CopyNode fills in its attribute, rotation order and transforms. New nodes, attributes and
 * poses are created through mManager. A node attribute of a kind that is not handled ends the
 * whole copy with false, and what was copied until then stays in the destination. CopyMaterial
 * also serves the import of materials, which copies the values of an effect with it.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/collada/daeparameters.h"
#include "ozafilesdk/collada/kozareadercollada.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

bool KOzaReaderCollada::CopyScene(KOzaScene* dest, KOzaScene* src) {
    if (!CopyNodeHierarchy(dest->GetRootNode(), src->GetRootNode()))
        return false;
    for (int i = 0; i < src->GetPoseCount(); ++i) {
        KOzaPose* pose = mManager.CreateKOzaPose(src->GetPose(i)->GetName(), true);
        CopyPose(pose, src->GetPose(i));
        dest->AddPose(pose);
    }
    return true;
}

bool KOzaReaderCollada::CopyNodeHierarchy(KOzaNode* dest, KOzaNode* src) {
    // The copy under which the next new node belongs. It goes down with each node made and back up
    // on each way-up step: after child A its copy is left again, so that the copy of B becomes a
    // sibling and not a child of A's. This needs a way-up step for every node, leaves included.
    KOzaNode* parent = dest;
    for (KOzaNodeWalk walk(src); walk.Step();) {
        KOzaNode* node = walk.GetNode();
        if (walk.IsWayUp()) {
            parent = parent->GetParent();
            continue;
        }
        // The top node gets no copy of its own: dest stands for it and receives its attribute and
        // transforms.
        if (node != src) {
            KOzaNode* copy = mManager.CreateKOzaNode(node->GetName());
            parent->AddChild(copy);
            parent = copy;
        }
        if (!CopyNode(parent, node))
            return false;
    }
    return true;
}

bool KOzaReaderCollada::CopyNode(KOzaNode* dest, KOzaNode* src) {
    // Comes first, so that a node with an unknown attribute fails before any of its transforms are
    // set.
    if (!CopyNodeAttribute(dest, src))
        return false;
    ERotationOrder order;
    src->GetRotationOrder(KOzaNode::eSourceSet, order);
    dest->SetRotationOrder(KOzaNode::eSourceSet, order);
    // A fixed value: the inherit type of the source node is not carried over.
    dest->SetTransformationInheritType(eInheritRSrs);
    CopyNodeTransforms(dest, src);
    return true;
}

void KOzaReaderCollada::CopyNodeTransforms(KOzaNode* dest, KOzaNode* src) {
    constexpr auto set = KOzaNode::eSourceSet;
    // Only a buffer that the three getters of default values need. Pivots, offsets and rotations
    // are copied for the source set alone.
    KOzaVector4 vector;
    dest->SetDefaultT(src->GetDefaultT(vector));
    dest->SetDefaultR(src->GetDefaultR(vector));
    dest->SetDefaultS(src->GetDefaultS(vector));
    dest->SetPreRotation(set, src->GetPreRotation(set));
    dest->SetPostRotation(set, src->GetPostRotation(set));
    dest->SetRotationPivot(set, src->GetRotationPivot(set));
    dest->SetScalingPivot(set, src->GetScalingPivot(set));
    dest->SetRotationOffset(set, src->GetRotationOffset(set));
    dest->SetScalingOffset(set, src->GetScalingOffset(set));
    dest->SetRotationActive(src->GetRotationActive());
}

bool KOzaReaderCollada::CopyNodeAttribute(KOzaNode* dest, KOzaNode* src) {
    const KOzaNodeAttribute* source = src->GetNodeAttribute();
    // A node without an attribute is no error; dest is left as it was.
    if (!source)
        return true;
    switch (source->GetAttributeType()) {
    case KOzaNodeAttribute::eCamera:
        // The new camera must be set before the next line, because dest->GetCamera() is how it is
        // reached again. The light below works the same way.
        dest->SetNodeAttribute(mManager.CreateKOzaCamera());
        CopyCamera(dest->GetCamera(), src->GetCamera());
        return true;
    case KOzaNodeAttribute::eLight:
        dest->SetNodeAttribute(mManager.CreateKOzaLight());
        CopyLight(dest->GetLight(), src->GetLight());
        return true;
    case KOzaNodeAttribute::eNull:
    case KOzaNodeAttribute::eSkeleton:
    case KOzaNodeAttribute::eMesh:
    case KOzaNodeAttribute::eNurb: {
        // The source creates its own kind, so one branch serves four types without a cast.
        KOzaNodeAttribute* copy = source->CreateSameKind(mManager);
        dest->SetNodeAttribute(copy);
        copy->CopyFrom(*source);
        return true;
    }
    default:
        mLog.Add(KString("ERROR: unknown attribute type found in node ") + src->GetName());
        return false;
    }
}

/// An assignment would leave out the lens, and move the camera to the origin.
void KOzaReaderCollada::CopyCamera(KOzaCamera* dest, KOzaCamera* src) {
    dest->SetProjectionType(src->GetProjectionType());
    dest->SetOrthoZoom(src->GetOrthoZoom());
    dest->SetUpVector(src->GetUpVector());
    dest->SetDefaultCameraInterestPosition(src->GetDefaultCameraInterestPosition());
    dest->SetSpecificDistance(src->GetSpecificDistance());
    // The tables hold pairs of getter and setter, so a number added to one of them is copied here
    // without further code.
    for (const DAE_CameraNumber& number : kDaeCameraFilm)
        (dest->*number.Set)((src->*number.Get)());
    dest->SetAspect(src->GetAspectRatioMode(), src->GetAspectWidth(), src->GetAspectHeight());
    for (const DAE_CameraNumber& number : kDaeCameraPlanes)
        (dest->*number.Set)((src->*number.Get)());
    dest->SetApertureMode(src->GetApertureMode());
    dest->SetApertureFormat(src->GetApertureFormat());
    dest->SetDefaultFieldOfView(src->GetDefaultFieldOfView());
    dest->SetDefaultFieldOfViewX(src->GetDefaultFieldOfViewX());
    dest->SetDefaultFieldOfViewY(src->GetDefaultFieldOfViewY());
    dest->SetFormat(src->GetFormat());
}

/// An assignment would leave out what can be animated.
void KOzaReaderCollada::CopyLight(KOzaLight* dest, KOzaLight* src) {
    KOzaColor color;
    dest->SetLightType(src->GetLightType());
    dest->SetDefaultColor(src->GetDefaultColor(color));
    dest->SetDefaultIntensity(src->GetDefaultIntensity());
    dest->SetDefaultConeAngle(src->GetDefaultConeAngle());
    dest->SetDefaultFog(src->GetDefaultFog());
}

// These four rely on the assignment operators of their classes, and both pointers must be valid.
void KOzaReaderCollada::CopyMesh(KOzaMesh* dest, KOzaMesh* src) { *dest = *src; }
void KOzaReaderCollada::CopyShape(KOzaShape* dest, KOzaShape* src) { *dest = *src; }
void KOzaReaderCollada::CopyLink(KOzaLink* dest, KOzaLink* src) { *dest = *src; }
void KOzaReaderCollada::CopySkeleton(KOzaSkeleton* dest, KOzaSkeleton* src) { *dest = *src; }

void KOzaReaderCollada::CopyPose(KOzaPose* dest, KOzaPose* src) {
    // Entries are appended in their order; those already in dest stay.
    for (int i = 0; i < src->GetCount(); ++i)
        dest->Add(src->GetNodeName(i), src->GetNode(i), src->GetMatrix(i), false);
}

// The name is not copied, so dest keeps the one it was created with.
void KOzaReaderCollada::CopyMaterial(KOzaMaterial* dest, KOzaMaterial* src) {
    for (const DAE_MaterialColor& color : kDaeMaterialColors)
        (dest->*color.Set)((src->*color.Get)());
    // Factor is not applied here, since both sides are materials. Only ImportShading, which reads
    // the numbers of a document, divides by it.
    for (const DAE_MaterialNumber& number : kDaeMaterialNumbers)
        (dest->*number.Set)((src->*number.Get)());
    dest->SetOpacity(src->GetOpacity());
}

} // namespace ozaplugins_200602
