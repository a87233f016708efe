/*
 * Reads skins, clusters, links and poses into their objects. Clusters and links share ReadBinding,
 * which collects the fields in a KOzaBinding and multiplies the link matrix back into those stored
 * relative to it; the callers then copy the result over. Links name their nodes, and these names
 * are queued in the context beside the link. Poses look their nodes up in context.Nodes at once,
 * so that has to be filled by then.
 */
#include "ozafilesdk/geometry/kozadeformer.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozabinding.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/scene/kozapose.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// False, and the matrix as it was, when there is none.
template <typename Matrix> bool ReadMatrix(KOza& file, const char* name, Matrix& matrix) {
    const KOza::ReadField field{file, name};
    if (field)
        file.FieldReadDn(matrix, 16);
    return static_cast<bool>(field);
}

KOzaBinding ReadBinding(KOza& file) {
    KOzaBinding binding;
    const KString mode = file.FieldReadC("Mode", "");
    // The comparison ignores case. A missing or unknown mode leaves the value that a new
    // KOzaBinding starts with.
    for (const KOzaTextRow& row : kLinkModeRows)
        if (mode.CompareNoCase(row.Text) == 0)
            binding.LinkMode = row.Value;
    if (const KOza::ReadField userData{file, "UserData"}) {
        binding.UserDataID = file.FieldReadC();
        binding.UserData = file.FieldReadC();
    }

    // There are as many weights as indices, whatever the file has.
    if (const KOza::ReadField indices{file, "Indexes"}) {
        binding.Indices.SetCount(file.FieldReadGetCount());
        file.FieldReadIn(binding.Indices.GetArray(), binding.Indices.GetCount());
    }
    binding.Weights.SetCount(binding.Indices.GetCount());
    if (const KOza::ReadField weights{file, "Weights"})
        file.FieldReadDn(binding.Weights.GetArray(), binding.Weights.GetCount());

    ReadMatrix(file, "Transform", binding.Transform);
    ReadMatrix(file, "TransformLink", binding.TransformLink);
    // The file holds this relative to the link, so both matrices must be read before the product.
    // With plain translations along x, link 10 and stored -7 give 3.
    binding.Transform = binding.TransformLink * binding.Transform;
    if (const KOza::ReadField field{file, "AssociateModel"})
        if (const KOza::ReadBlock block{file})
            binding.HasAssociateModel = ReadMatrix(file, "Transform", binding.TransformAssociateModel);
    binding.TransformAssociateModel = binding.TransformLink * binding.TransformAssociateModel;
    // Unlike the two above, this matrix is stored as it is and needs no product.
    binding.HasParent = ReadMatrix(file, "TransformParent", binding.TransformParent);
    return binding;
}

/// The name of the associate model stands in front of its block.
KString ReadAssociateModelName(KOza& file) {
    const KOza::ReadField field{file, "AssociateModel", 0};
    return field ? KString(file.FieldReadC()) : KString();
}

void ReadKOzaLink(KOzaReadContext& context, KOzaLink& link) {
    KOza& file = context.File;
    // Queued before the block is opened, so that a link without a block still has its node name
    // recorded. The pointer is kept, so the link must stay alive until the list is used.
    context.LinkNodes.emplace_back(file.FieldReadC(), &link);
    const KOza::ReadBlock block{file};
    if (!block)
        return;
    const KOzaBinding binding = ReadBinding(file);
    context.LinkAssociateModels.emplace_back(ReadAssociateModelName(file), &link);
    link.SetLinkMode(static_cast<KOzaLink::ELinkMode>(binding.LinkMode));
    link.SetUserData(binding.UserDataID, binding.UserData);
    // ReadBinding gives both arrays the same count, so one index serves both.
    for (int i = 0; i < binding.Indices.GetCount(); ++i)
        link.AddControlPointIndex(binding.Indices[i], binding.Weights[i]);
    link.SetTransformMatrix(binding.Transform);
    link.SetTransformLinkMatrix(binding.TransformLink);
    if (binding.HasAssociateModel)
        link.SetTransformAssociateModelMatrix(binding.TransformAssociateModel);
    if (binding.HasParent)
        link.SetTransformParentMatrix(binding.TransformParent);
}

/// The "Pose" blocks of files before version 6.
void ReadPoses(KOzaReadContext& context) {
    KOza& file = context.File;
    while (const KOza::ReadField field{file, "Pose"}) {
        const KString name = file.FieldReadC();
        const KOza::ReadBlock block{file};
        // Without a block there is no type, and the pose is skipped like one of another type.
        const KString type = block ? file.FieldReadC("Type", "") : "";
        if (type != "BindPose" && type != "RestPose")
            continue;
        const bool isBindPose = type == "BindPose";
        KOzaPose* pose = context.Manager.CreateKOzaPose(name, isBindPose);
        ReadKOzaPose(context, *pose, isBindPose);
        // Added before the memory check, so the scene has the pose even when the loop ends early.
        context.Scene.AddPose(pose);
        // The driver reports it.
        if (OzaSdkIsMemoryLow())
            return;
    }
}

} // namespace

void ReadKOzaDeformer(KOzaReadContext& context, KOzaDeformer& deformer) {
    KOza& file = context.File;
    deformer.SetMultiLayer(file.FieldReadI("MultiLayer", 0) != 0);
    context.ReadProperties(deformer);
    if (deformer.GetDeformerType() == eDeformerSkin) {
        // The present accuracy is the default, so a missing field changes nothing.
        deformer.mDeformAccuracy = file.FieldReadD("Link_DeformAcuracy", deformer.mDeformAccuracy);
        return;
    }

    const KOzaBinding binding = ReadBinding(file);
    deformer.mLinkMode = static_cast<KOzaLink::ELinkMode>(binding.LinkMode);
    deformer.mUserDataID = binding.UserDataID;
    deformer.mUserData = binding.UserData;
    deformer.mControlPointIndices = binding.Indices;
    deformer.mControlPointWeights = binding.Weights;
    deformer.mTransform = binding.Transform;
    deformer.mTransformLink = binding.TransformLink;
    // Without an associate model the deformer keeps its own matrix. The parent matrix is assigned
    // either way, and the flag tells whether it came from the file.
    if (binding.HasAssociateModel)
        deformer.mTransformAssociateModel = binding.TransformAssociateModel;
    deformer.mIsTransformParentSet = binding.HasParent;
    deformer.mTransformParent = binding.TransformParent;
}

void ReadKOzaGeometryLinks(KOzaReadContext& context, KOzaGeometry& geometry) {
    if (!context.Options.GetOption(KStreamOptionsOza::kLinks))
        return;
    while (const KOza::ReadField field{context.File, "Link"}) {
        KOzaLink* link = context.Manager.CreateKOzaLink();
        ReadKOzaLink(context, *link);
        geometry.AddLink(link);
        // The driver reports it.
        if (OzaSdkIsMemoryLow())
            return;
    }
}

void ReadKOzaPose(KOzaReadContext& context, KOzaPose& pose, bool isBindPose) {
    KOza& file = context.File;
    // The count is an upper limit. With 5 announced and 3 present, the missing fourth ends the
    // loop; zero or less reads none.
    for (int remaining = file.FieldReadI("NbPoseNodes", 0); remaining > 0; --remaining) {
        const KOza::ReadField field{file, "PoseNode"};
        if (!field)
            break;
        const KOza::ReadBlock block{file};
        if (!block)
            continue;
        KString name = file.FieldReadC("Node", "");
        // Nodes are looked up with the prefix: Arm becomes Model::Arm, while Model::Arm stays.
        if (!std::strstr(name, "Model::"))
            name = KString("Model::") + name;
        KOzaMatrix matrix;
        ReadMatrix(file, "Matrix", matrix);
        // For bind poses Local is not even looked up, and their matrices are added as not local.
        const bool isLocal = !isBindPose && file.FieldReadI("Local", 0) != 0;
        pose.Add(name, context.Nodes.Find(name), matrix, isLocal);
    }
}

void ReadSceneGenericPersistenceSection(KOzaReadContext& context) {
    const KOza::ReadBlock section{context.File, "SceneGenericPersistence"};
    if (!section)
        return;
    if (context.Options.GetOption(KStreamOptionsOza::kCharacters)) {
        ReadCharacterPoses(context);
        // Reading the character poses may move the position within the section, and ReadPoses has
        // to search it from the start.
        context.File.FieldReadResetPosition();
    }
    ReadPoses(context);
    // The former information is destroyed only after the scene has its replacement, so the scene
    // is not left pointing to a destroyed object.
    KOzaSceneInfo* former = context.Scene.GetSceneInfo();
    context.Scene.SetSceneInfo(ReadSceneInfo(context.File, context.Manager));
    context.Manager.DestroyKOzaSceneInfo(former);
}

} // namespace ozaplugins_200602
