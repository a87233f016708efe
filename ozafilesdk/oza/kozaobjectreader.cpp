/*
 * Creates the scene's objects from the "Objects" block, in an order of types that the file itself
 * gives. ReadObjectSection gathers the known types from "Definitions" and then reads the objects
 * of one type after the other. A function from a table makes each object, fills it and, poses and
 * scene info aside, registers it with the context so that connections can find it by name.
 * HangLooseNodes belongs after the connections: it goes through the nodes that ReadModel noted in
 * the context and settles those still without a parent.
 */
#include "ozafilesdk/oza/kozaobjectblocks.h"

#include "kbaselib/kalloc.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/geometry/kozadeformer.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozaconstraintblocks.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozanodeblocks.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozapose.h"

namespace ozaplugins_200602 {

namespace {

/// The name and the kind text of an object whose block is open.
struct ObjectHead {
    KString Name;
    KString Kind;
};

// The node joins context.Nodes before its content is read, so it is filed under the name it was
// created with. It is registered only once it is filled.
void ReadModel(KOzaReadContext& context, const ObjectHead& head) {
    KOzaNode* node = context.Manager.CreateKOzaNode(head.Name);
    context.Nodes.Add(*node);
    ReadKOzaNode(context, *node, head.Kind);
    context.Register(*node);
}

void ReadGenericNode(KOzaReadContext& context, const ObjectHead& head) {
    const KOzaReference<KOzaGenericNode> node = context.Manager.CreateKOzaGenericNode(head.Name);
    ReadKOzaGenericNode(context, *node);
    context.Scene.AddGenericNode(node);
    // Whoever heard of it may have ended it.
    if (node)
        context.Register(*node);
}

void ReadMaterial(KOzaReadContext& context, const ObjectHead& head) {
    KOzaMaterial* material = context.Manager.CreateKOzaMaterial(head.Name);
    ReadKOzaMaterial(context, *material);
    context.Register(*material);
}

void ReadTexture(KOzaReadContext& context, const ObjectHead& head) {
    KOzaTexture* texture = context.Manager.CreateKOzaTexture(head.Name);
    ReadKOzaTexture(context, *texture);
    context.Register(*texture);
}

void ReadVideo(KOzaReadContext& context, const ObjectHead& head) {
    KOzaVideo* video = context.Manager.CreateKOzaVideo(head.Name);
    ReadKOzaVideo(context, *video);
    context.Register(*video);
}

// The scene gets the new info before the former one is destroyed, so it does not point to a dead
// object in between.
void ReadScenesInfo(KOzaReadContext& context, const ObjectHead& head) {
    KOzaSceneInfo* former = context.Scene.GetSceneInfo();
    context.Scene.SetSceneInfo(ReadSceneInfo(context.File, context.Manager, head.Kind));
    context.Manager.DestroyKOzaSceneInfo(former);
}

// Kinds other than "Skin" and "Cluster" are passed over before anything is created.
void ReadDeformer(KOzaReadContext& context, const ObjectHead& head) {
    if (head.Kind != "Skin" && head.Kind != "Cluster")
        return;
    KOzaDeformer* deformer = context.Manager.CreateKOzaDeformer(head.Name, head.Kind);
    if (!deformer)
        return;
    context.Scene.AddDeformer(deformer);
    ReadKOzaDeformer(context, *deformer);
    context.Register(*deformer);
}

// Bind and rest poses share one path and differ only in the flag. A "CharacterPose" is read only
// if the option for characters is on; other kinds are ignored.
void ReadPose(KOzaReadContext& context, const ObjectHead& head) {
    const bool isBindPose = head.Kind == "BindPose";
    if (isBindPose || head.Kind == "RestPose") {
        KOzaPose* pose = context.Manager.CreateKOzaPose(head.Name, isBindPose);
        ReadKOzaPose(context, *pose, isBindPose);
        context.Scene.AddPose(pose);
    } else if (head.Kind == "CharacterPose" && context.Options.GetOption(KStreamOptionsOza::kCharacters))
        ReadCharacterPose(context, head.Name);
}

void ReadAnyConstraint(KOzaReadContext& context, const ObjectHead& head) {
    if (KOzaConstraint* constraint = ReadKOzaConstraint(context, head.Name, head.Kind))
        context.Register(*constraint);
}

// Registered under the name in the file, not under the one the plug itself bears, since
// connections refer to the former.
void ReadPlug(KOzaReadContext& context, const ObjectHead& head) {
    if (KOzaObject* plug = head.Kind == "ControlSetPlug" ? ReadControlSetPlug(context, head.Name) : nullptr)
        context.Register(head.Name, *plug);
}

struct ObjectType {
    const char* Name;
    void (*Read)(KOzaReadContext& context, const ObjectHead& head);
};
// The order here does not matter: "Definitions" decides which type is read first. A type without
// an entry here is skipped even if the file lists it.
constexpr ObjectType kObjectTypes[] = {
    {"SceneInfo", ReadScenesInfo},
    {"Model", ReadModel},
    {"Material", ReadMaterial},
    {"Texture", ReadTexture},
    {"Video", ReadVideo},
    {"Deformer", ReadDeformer},
    {"Pose", ReadPose},
    {"GenericNode", ReadGenericNode},
    {"ControlSetPlug", ReadPlug},
    {"Constraint", ReadAnyConstraint},
};

void ReadObjectsOfType(KOzaReadContext& context, const ObjectType& type) {
    KOza& file = context.File;
    while (const KOza::ReadField object{file, type.Name}) {
        ObjectHead head;
        head.Name = file.FieldReadC();
        head.Kind = file.FieldReadC();
        // Name and kind are values of the field and are taken before its block is opened. An
        // object without a block is not created at all.
        if (const KOza::ReadBlock content{file})
            type.Read(context, head);
        // The driver reports it.
        if (OzaSdkIsMemoryLow())
            return;
    }
}

} // namespace

void ReadObjectSection(KOzaReadContext& context) {
    KOza& file = context.File;

    // A type that is listed twice, or not at all, is read once, or not at all.
    KArrayTemplate<const ObjectType*> types;
    // The list holds pointers into the constant table, so comparing addresses is enough to find
    // duplicates. "Model", "Material", "Model" yields Model and Material, in that order. Without
    // this block the list stays empty and no object is read.
    if (const KOza::ReadBlock definitions{file, "Definitions"}) {
        while (const KOza::ReadField entry{file, "ObjectType"}) {
            const KString name = file.FieldReadC();
            for (const ObjectType& type : kObjectTypes)
                if (name == type.Name && types.Find(&type) < 0)
                    types.Add(&type);
        }
    }

    if (const KOza::ReadBlock objects{file, "Objects"})
        for (const ObjectType* type : types)
            ReadObjectsOfType(context, *type);
}

// Destroying nodes inside the loop does not upset the index, because the context keeps the place
// of a node that is gone and returns null for it.
void HangLooseNodes(KOzaReadContext& context) {
    KOzaScene& scene = context.Scene;
    for (int i = 0; i < context.Nodes.GetCount(); ++i) {
        KOzaNode* node = context.Nodes.GetAt(i);
        if (!node || node->GetParent() || node == scene.GetCameraSwitcher())
            continue;
        // The settings have copied it, but not what hangs on it.
        const bool isCopied =
            node->GetCamera() && node->GetChildCount() == 0 &&
            KOzaGlobalCameraSettings::IsProducerCamera(node->GetNameWithoutNameSpacePrefix());
        // A producer camera with a child is not destroyed but hung below the root like other loose
        // nodes, so that its child stays in the scene.
        if (isCopied)
            context.Manager.DestroyKOzaNode(node, true);
        else
            scene.GetRootNode()->AddChild(node);
    }
}

} // namespace ozaplugins_200602
