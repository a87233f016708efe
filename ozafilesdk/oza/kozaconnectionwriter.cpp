/*
 * Writes the sections that list a file's objects and their connections. WriteObjectRelations gives
 * the objects that the options let through an entry without content. WriteObjectConnections walks
 * from the scene's root against the direction of the connections, from object to source, then
 * visits control-set plugs and constraints. One ConnectionWriter serves the whole section, because
 * its sets keep shared objects from being written twice. ReadConnectionSection reads the Connect
 * fields back, so the order of their values must suit it.
 */
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/geometry/kozadeformer.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/oza/kozaconnectionblocks.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozapose.h"

#include <unordered_set>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

using Options = KStreamOptionsOza;

/// The name under which the file has the root.
constexpr const char* kRootName = "Model::Scene";

// Relations: an entry for each object, which holds nothing more.

void WriteRelation(KOza& file, const char* kind, const char* name, const char* type) {
    const KOza::WriteField field(file, kind);
    file.FieldWriteC(name);
    file.FieldWriteC(type);
    const KOza::WriteBlock block(file);
}

void WriteKOzaNodeRelations(KOza& file, KOzaNode* root, bool withRoot) {
    KOzaNodeWalk walk(root);
    // The walk hands out its root first, so one step in advance leaves it out.
    if (!withRoot)
        walk.NextNode();
    while (KOzaNode* node = walk.NextNode())
        WriteRelation(file, "Model", node->GetName(), node->GetTypeName());
}

/// Characters and the other constraints have an option each.
bool IsConstraintWritten(const KOzaWriteContext& context, const KOzaConstraint* constraint) {
    // A null constraint gives false before its type is asked, so callers may pass on what
    // GetConstraint returns.
    return constraint && context.Options.GetOption(constraint->GetConstraintType() == eConstraintCharacter
                                                       ? Options::kCharacters
                                                       : Options::kConstraints);
}

// Connections.

/// The object that a plug stands for, or whose property it is.
struct End {
    // An object gives Object alone, and a property gives both, with its owner as Object. If the
    // owner is no object, Property is set and Object is null, so users have to test Object.
    explicit End(KPlug* plug) {
        if (KOzaObject* object = GetKOzaObjectOf(plug))
            Object = object;
        else if (plug && plug->Is(KProperty::ClassId)) {
            Property = static_cast<KProperty*>(plug);
            Object = GetKOzaObjectOf(Property->GetOwnerPlug());
        }
    }

    KOzaObject* Object = nullptr;
    // Null if the plug is an object itself. Decides between P and O as the letter of the source.
    KProperty* Property = nullptr;
};

class ConnectionWriter {
public:
    // Collects constraints and plugs once; IsStored does not know those added to the scene later.
    explicit ConnectionWriter(KOzaWriteContext& context) : mContext(context) {
        KOzaScene& scene = context.Scene;
        for (int i = 0; i < scene.GetConstraintCount(); ++i)
            mInputs.insert(scene.GetConstraint(i));
        for (int i = 0; i < scene.GetControlSetPlugCount(); ++i)
            mInputs.insert(scene.GetControlSetPlug(i));
    }

    /// Writes what leads to the object or one of its properties, and on request what leads to its sources.
    ///
    /// Nodes are followed into everything that they use, deformers and generic nodes into what is neither,
    /// and the rest no further. Shared objects are written once.
    void Write(KOzaObject& start, bool follow) {
        struct Step {
            KOzaObject* Object;
            bool Follow;
        };
        // A pile instead of recursion, so long chains of objects do not use up the call stack.
        KArrayTemplate<Step> steps;
        steps.Add({&start, follow});
        while (steps.GetCount() > 0) {
            const Step step = steps[steps.GetCount() - 1];
            steps.RemoveLast();
            KOzaPropertyHandler* handler = step.Object->GetPropertyHandler();
            if (!handler)
                continue;
            if (mWritten.insert(step.Object).second)
                WriteSourcesOf(*step.Object, *handler);
            // An object visited without Follow is not marked, so a later visit with Follow still
            // gets to its sources. The mark also ends cycles.
            if (!step.Follow || !mFollowed.insert(step.Object).second)
                continue;

            // The first source comes off the pile first.
            for (int i = handler->GetSrcCount() - 1; i >= 0; --i) {
                // Only direct sources are visited. What leads to a property is written by
                // WriteSourcesOf, but not followed from here.
                KOzaObject* source = GetKOzaObjectOf(handler->GetSrc(i));
                if (source)
                    steps.Add({source, IsFollowed(*step.Object, *source)});
            }
        }
    }

private:
    // Decides whether the sources of a source are visited too. Take node N with source X, X with
    // source Y and Y with source Z, where X, Y and Z are neither nodes nor generic. X is followed
    // because N is a node; Y is not, because X is neither. So X to N, Y to X and Z to Y are
    // written, but Z is not visited this way.
    static bool IsFollowed(const KOzaObject& object, const KOzaObject& source) {
        const auto isNode = [](const KOzaObject& o) {
            return o.GetNameSpace() == KOzaObject::eNodeNameSpace;
        };
        const auto isGeneric = [](const KOzaObject& o) {
            return o.GetNameSpace() == KOzaObject::eGenericNameSpace;
        };
        return isNode(object) || (isGeneric(object) && !isNode(source) && !isGeneric(source));
    }

    void WriteSourcesOf(KOzaObject& object, KOzaPropertyHandler& handler) {
        for (int i = 0; i < handler.GetSrcCount(); ++i)
            WriteFieldConnection(End(handler.GetSrc(i)), object, nullptr);
        for (int i = 0; i < handler.GetPropertyCount(); ++i) {
            KProperty* property = handler.GetProperty(i);
            for (int j = 0; j < property->GetSrcCount(); ++j)
                WriteFieldConnection(End(property->GetSrc(j)), object, property);
        }
    }

    /// What may be connected to objects of another scene, where some other object has its name.
    bool IsStored(const KOzaObject& object) const {
        // Nodes are looked up in the context, and characters, constraints and plugs in mInputs.
        // Objects of other namespaces pass without a lookup.
        switch (object.GetNameSpace()) {
        case KOzaObject::eNodeNameSpace:
            return mContext.IsStored(static_cast<const KOzaNode*>(&object));
        case KOzaObject::eCharacterNameSpace:
        case KOzaObject::eConstraintNameSpace:
        case KOzaObject::eControlSetPlugNameSpace:
            return mInputs.contains(&object);
        default:
            return true;
        }
    }

    // An object connected to a property gives OP, source name, destination name, property name.
    // ReadEnd takes the values in that order, and reads a property name only after a P.
    void WriteFieldConnection(const End& source, KOzaObject& destination, KProperty* destinationProperty) {
        // Tests the source alone; the destination is the object that Write is visiting.
        if (!source.Object || !IsStored(*source.Object))
            return;
        const char kind[] = {source.Property ? 'P' : 'O', destinationProperty ? 'P' : 'O', '\0'};
        KOza& file = mContext.File;
        const KOza::WriteField field(file, "Connect");
        file.FieldWriteC(kind);
        file.FieldWriteC(GetName(*source.Object));
        if (source.Property)
            file.FieldWriteC(source.Property->GetPropertyName());
        file.FieldWriteC(GetName(destination));
        if (destinationProperty)
            file.FieldWriteC(destinationProperty->GetPropertyName());
    }

    // The root is known by its address, whatever its own name is.
    const char* GetName(const KOzaObject& object) const {
        return &object == mContext.Scene.GetRootNode() ? kRootName : object.GetName();
    }

    using Objects = std::unordered_set<const KOzaObject*, std::hash<const KOzaObject*>, std::equal_to<>,
                                       KSdkAllocator<const KOzaObject*>>;
    KOzaWriteContext& mContext;
    /// The scene's characters with the other constraints, and their control-set plugs.
    Objects mInputs;
    Objects mWritten;
    // Objects whose sources have been put on the pile. Kept apart from mWritten, as an object can
    // be written first and followed later.
    Objects mFollowed;
};

} // namespace

void WriteObjectRelations(KOzaWriteContext& context) {
    KOza& file = context.File;
    KOzaScene& scene = context.Scene;
    KOzaEntity& entity = *scene.GetEntity();
    file.WriteComments("");
    context.WriteTitle(" Object relations");
    file.WriteComments("");
    const KOza::WriteBlock block(file, "Relations");

    WriteKOzaNodeRelations(file, scene.GetRootNode(), false);
    // Each camera is the root of a walk of its own and has to be listed itself, hence true here
    // and for the switcher.
    for (int i = 0; i < KOzaGlobalCameraSettings::eProducerCount; ++i) {
        const auto producer = static_cast<KOzaGlobalCameraSettings::EProducerCamera>(i);
        WriteKOzaNodeRelations(file, scene.GetGlobalCameraSettings().GetCameraNode(producer), true);
    }
    WriteKOzaNodeRelations(file, scene.GetCameraSwitcher(), true);
    if (context.Options.GetOption(Options::kMaterials))
        for (int i = 0; i < entity.GetMaterialCount(); ++i)
            WriteRelation(file, "Material", entity.GetMaterial(i)->GetName(), "");
    if (context.Options.GetOption(Options::kTextures))
        for (int i = 0; i < entity.GetTextureCount(); ++i)
            WriteRelation(file, "Texture", entity.GetTexture(i)->GetName(),
                          entity.GetTexture(i)->GetTypeName());
    if (context.Options.GetOption(Options::kVideos))
        for (int i = 0; i < entity.GetVideoCount(); ++i)
            WriteRelation(file, "Video", entity.GetVideo(i)->GetName(), "Clip");
    if (context.Options.GetOption(Options::kLinks))
        for (int i = 0; i < scene.GetDeformerCount(); ++i)
            WriteRelation(file, "Deformer", scene.GetDeformer(i)->GetName(),
                          scene.GetDeformer(i)->GetTypeName());
    for (int i = 0; i < scene.GetPoseCount(); ++i)
        WriteRelation(file, "Pose", scene.GetPose(i)->GetName(), scene.GetPose(i)->GetTypeName());
    if (context.Options.GetOption(Options::kCharacters))
        for (int i = 0; i < scene.GetCharacterPoseCount(); ++i)
            WriteRelation(file, "Pose", scene.GetCharacterPose(i)->GetName(), "CharacterPose");
    if (scene.GetSceneInfo())
        WriteRelation(file, "SceneInfo", "SceneInfo::GlobalInfo", "UserData");
    // The same test picks the constraints that WriteObjectConnections starts from, so a change to
    // one loop belongs in both.
    for (int i = 0; i < scene.GetConstraintCount(); ++i)
        if (KOzaConstraint* constraint = scene.GetConstraint(i); IsConstraintWritten(context, constraint))
            WriteRelation(file, "Constraint", constraint->GetName(), constraint->GetTypeName());
}

void WriteObjectConnections(KOzaWriteContext& context) {
    KOza& file = context.File;
    KOzaScene& scene = context.Scene;
    file.WriteComments("");
    context.WriteTitle(" Object connections");
    file.WriteComments("");
    const KOza::WriteBlock block(file, "Connections");

    ConnectionWriter writer(context);
    // Followed, so the walk reaches what the nodes use. The calls below share the writer and skip
    // what it has already written.
    writer.Write(*scene.GetRootNode(), true);
    // Plugs go with the option for characters. Without follow, what leads to a plug is written,
    // but not what leads to its sources.
    if (context.Options.GetOption(Options::kCharacters))
        for (int i = 0; i < scene.GetControlSetPlugCount(); ++i)
            writer.Write(*scene.GetControlSetPlug(i), false);
    for (int i = 0; i < scene.GetConstraintCount(); ++i)
        if (KOzaConstraint* constraint = scene.GetConstraint(i); IsConstraintWritten(context, constraint))
            writer.Write(*constraint, false);
}

} // namespace ozaplugins_200602
