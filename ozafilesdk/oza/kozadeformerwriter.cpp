/*
 * Writes skins, clusters, links and poses. The GetBinding overloads gather a cluster or a link
 * into the same KOzaBinding, so that WriteBinding can store both alike. It removes shear and makes
 * the transform and that of the associate model relative to the link, which the reader undoes.
 * Pose entries and links whose node is not stored in the file are left out.
 */
#include "kbaselib/ksdkvector.h"
#include "ozafilesdk/geometry/kozadeformer.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozabinding.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/scene/kozapose.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The transform without shear, as its own translation, rotation and scaling make it.
KOzaXMatrix Normalize(const KOzaXMatrix& matrix) {
    return KOzaXMatrix(matrix.GetT(), GetExactR(matrix), matrix.GetS());
}

void WriteMatrix(KOza& file, const char* name, const KOzaXMatrix& matrix) {
    file.FieldWriteDn(name, matrix, 16);
}

/// The associate model, when there is one, has the name or is a connection.
void WriteBinding(KOza& file, const KOzaBinding& binding, const char* associateModelName) {
    // A mode without a text is left out, and the reader then keeps its initial value.
    if (const char* mode = kLinkModes.GetText(binding.LinkMode, nullptr))
        file.FieldWriteC("Mode", mode);
    {
        // Both texts stand in one field, so their order must match ReadBinding.
        const KOza::WriteField userData(file, "UserData");
        file.FieldWriteC(binding.UserDataID);
        file.FieldWriteC(binding.UserData);
    }
    file.FieldWriteIn("Indexes", binding.Indices.GetArray(), binding.Indices.GetCount());
    file.FieldWriteDn("Weights", binding.Weights.GetArray(), binding.Weights.GetCount());

    const KOzaXMatrix link = Normalize(binding.TransformLink);
    // The inverse comes from the normalized link, the same matrix that is stored as TransformLink.
    // The reader multiplies by that one, so the inverse of a sheared matrix would not cancel out.
    // With plain translations along x, link 10 and transform 3 store -7.
    const KOzaXMatrix toLink = link.Inverse();
    WriteMatrix(file, "Transform", toLink * Normalize(binding.Transform));
    WriteMatrix(file, "TransformLink", link);
    if (binding.HasAssociateModel) {
        const KOza::WriteField field(file, "AssociateModel");
        // A null name leaves just the block with the matrix.
        if (associateModelName)
            file.FieldWriteC(associateModelName);
        const KOza::WriteBlock block(file);
        WriteMatrix(file, "Transform", toLink * Normalize(binding.TransformAssociateModel));
    }
    // Not made relative to the link, since the reader applies no product to it.
    if (binding.HasParent)
        WriteMatrix(file, "TransformParent", Normalize(binding.TransformParent));
}

KOzaBinding GetBinding(KOzaDeformer& cluster) {
    // The cast holds only for clusters, so skins must not come here; WriteKOzaDeformer keeps them
    // out.
    const auto& properties = static_cast<KOzaClusterDeformerProperties&>(*cluster.GetPropertyHandler());
    // The values fill KOzaBinding by position, so they have to follow the order of its members.
    // The associate model counts as present when its property has at least one source.
    return {cluster.mLinkMode,
            cluster.mUserDataID,
            cluster.mUserData,
            cluster.mControlPointIndices,
            cluster.mControlPointWeights,
            cluster.mTransform,
            cluster.mTransformLink,
            properties.SrcModelReference.GetSrcCount() > 0,
            cluster.mTransformAssociateModel,
            cluster.mIsTransformParentSet,
            cluster.mTransformParent};
}

KOzaBinding GetBinding(const KOzaLink& link) {
    KOzaBinding binding;
    binding.LinkMode = link.GetLinkMode();
    binding.UserDataID = link.GetUserDataID();
    binding.UserData = link.GetUserData();
    // Index and weight are added in pairs, so both arrays end with equal counts.
    for (int i = 0; i < link.GetControlPointIndicesCount(); ++i) {
        binding.Indices.Add(link.GetControlPointIndices()[i]);
        binding.Weights.Add(link.GetControlPointWeights()[i]);
    }
    link.GetTransformMatrix(binding.Transform);
    link.GetTransformLinkMatrix(binding.TransformLink);
    binding.HasAssociateModel = link.GetAssociateModel() != nullptr;
    link.GetTransformAssociateModelMatrix(binding.TransformAssociateModel);
    binding.HasParent = link.IsTransformParentSet();
    link.GetTransformParentMatrix(binding.TransformParent);
    return binding;
}

void WriteKOzaDeformer(KOzaWriteContext& context, KOzaDeformer& deformer) {
    KOza& file = context.File;
    const bool isSkin = deformer.GetDeformerType() == eDeformerSkin;
    const KOza::WriteField field(file, "Deformer");
    file.FieldWriteC(deformer.GetName());
    file.FieldWriteC(deformer.GetTypeName());
    const KOza::WriteBlock block(file);
    file.FieldWriteI("Version", 100);
    file.FieldWriteI("MultiLayer", deformer.GetMultiLayer());
    file.FieldWriteC("Type", deformer.GetTypeName());
    context.WriteProperties(deformer);
    if (isSkin)
        file.FieldWriteD("Link_DeformAcuracy", deformer.mDeformAccuracy);
    else
        WriteBinding(file, GetBinding(deformer), nullptr);
}

void WriteKOzaPose(KOzaWriteContext& context, const KOzaPose& pose) {
    KOza& file = context.File;
    KSdkVector<int> stored;
    // An entry without a node is kept, as it is written by name; one whose node is not stored is
    // dropped. The selection is made first because its size goes ahead of the entries and limits
    // how many the reader takes: 4 entries with one dropped announce 3.
    for (int i = 0; i < pose.GetCount(); ++i)
        if (const KOzaNode* node = pose.GetNode(i); !node || context.IsStored(node))
            stored.push_back(i);
    file.FieldWriteI("NbPoseNodes", static_cast<int>(stored.size()));
    for (const int i : stored) {
        const KOza::WriteBlock block(file, "PoseNode");
        file.FieldWriteC("Node", pose.GetNodeName(i));
        file.FieldWriteDn("Matrix", pose.GetMatrix(i), 16);
        // The reader ignores Local for bind poses, so only rest poses get it.
        if (pose.IsRestPose())
            file.FieldWriteI("Local", pose.IsLocalMatrix(i));
    }
}

} // namespace

void WriteDeformers(KOzaWriteContext& context) {
    for (int i = 0; i < context.Scene.GetDeformerCount(); ++i)
        WriteKOzaDeformer(context, *context.Scene.GetDeformer(i));
}

void WritePose(KOzaWriteContext& context) {
    KOza& file = context.File;
    for (int i = 0; i < context.Scene.GetPoseCount(); ++i) {
        KOzaPose& pose = *context.Scene.GetPose(i);
        const KOza::WriteField field(file, "Pose");
        file.FieldWriteC(pose.GetName());
        // Before version 6 the type stands only inside the block.
        if (!context.IsBeforeVersion6())
            file.FieldWriteC(pose.GetTypeName());
        const KOza::WriteBlock block(file);
        file.FieldWriteC("Type", pose.GetTypeName());
        if (!context.IsBeforeVersion6()) {
            file.FieldWriteI("Version", 100);
            context.WriteProperties(pose);
        }
        WriteKOzaPose(context, pose);
    }
}

void WriteKOzaGeometryLinks(KOzaWriteContext& context, KOzaGeometry& geometry) {
    KOza& file = context.File;
    for (int i = 0; i < geometry.GetLinkCount(); ++i) {
        const KOzaLink& link = *geometry.GetLink(i);
        if (!context.IsStored(link.GetLink()))
            continue;
        const KOza::WriteField field(file, "Link");
        file.FieldWriteC(link.GetLink()->GetName());
        const KOza::WriteBlock block(file);
        // An associate model that is not stored gives no name, though its block and matrix are
        // written all the same.
        const KOzaNode* associateModel = link.GetAssociateModel();
        WriteBinding(file, GetBinding(link),
                     context.IsStored(associateModel) ? associateModel->GetName() : nullptr);
    }
}

} // namespace ozaplugins_200602
