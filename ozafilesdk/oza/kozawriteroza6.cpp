/*
 * Writes a scene in the version 6 layout, where a section of definitions with object counts comes
 * first, followed by the objects, their relations and connections, and the animation.
 * PreprocessScene fills the control set plugs and renames objects. WriteSections then holds a
 * StoredForm while WriteInOrder runs, so that the sections see the scene in the form that files
 * store. The counts in WriteObjectDefinition and the blocks in WriteObjectProperties depend on the
 * same options and have to be changed together.
 */
#include "ozafilesdk/oza/kozawriteroza6.h"

#include "kobject/kprogress.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/io/kozascenerenamer.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozaconnectionblocks.h"
#include "ozafilesdk/oza/kozaconstraintblocks.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozanodeblocks.h"
#include "ozafilesdk/oza/kozasettingsblocks.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/oza/kozatakeblocks.h"
#include "ozafilesdk/oza/kozawritecontext.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozasceneconnections.h"

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::KGetGlobalProgress;

namespace {

using Options = KStreamOptionsOza;

// The order matters: PreprocessScene compares the export version with the first entry. The null
// pointer ends the list.
constexpr const char* kSupportedVersions[] = {"OZA200602_KV75", "OZA200508_KV70", "OZA60_KV60", nullptr};

/// Nodes that the file holds beside those of the hierarchy: the producer cameras.
constexpr int kProducerCameras = KOzaGlobalCameraSettings::eProducerCount;

/// What files store in another form than the scene, from the start of the write to its end.
class StoredForm {
public:
    // The layer connections are a member, so they are set up before the videos are connected and
    // the deformers built.
    explicit StoredForm(KOzaScene& scene) : mScene(scene), mLayerConnections(scene) {
        scene.ConnectVideos();
        scene.BuildKOzaDeformerFromKOzaLink();
        NameSources(true);
    }
    // Takes back the source names first and then the deformers, the reverse of the constructor.
    // The layer connections go last, as members are destroyed after this body.
    ~StoredForm() {
        NameSources(false);
        mScene.RemoveKOzaDeformers();
    }
    StoredForm(const StoredForm&) = delete;
    StoredForm& operator=(const StoredForm&) = delete;

private:
    // Called with true at the start and false at the end, so both calls have to reach the same
    // constraints. Empty places in the list are skipped.
    void NameSources(bool asCurrent) {
        for (int i = 0; i < mScene.GetConstraintCount(); ++i)
            if (KOzaConstraint* constraint = mScene.GetConstraint(i))
                constraint->NameSourceProperties(asCurrent);
    }

    KOzaScene& mScene;
    const KOzaLayerConnections mLayerConnections;
};

/// How many objects of one type the file holds.
struct Definition {
    const char* Type;
    int Count;
    /// What the type adds to the count of all objects; constraints are not in it.
    int CountInTotal;
};

// Each type has two counts: its own, and what it adds to the total. With 10 models and 5
// constraints, 2 of them characters, and nothing else, "Constraint" says 5 but the total is 12.
void WriteObjectDefinition(KOzaWriteContext& context) {
    KOzaScene& scene = context.Scene;
    KOzaEntity& entity = *scene.GetEntity();
    // An option that is switched off makes the count 0, which takes the type out of both the total
    // and the list.
    const auto countIf = [&](Options::EOption option, int count) {
        return context.Options.GetOption(option) ? count : 0;
    };
    // The producer cameras are added as a fixed number, whether or not each of them has a node.
    const int models = entity.GetNodeCount() + kProducerCameras;
    const int genericNodes = entity.GetGenericNodeCount();
    const int materials = countIf(Options::kMaterials, entity.GetMaterialCount());
    const int textures = countIf(Options::kTextures, entity.GetTextureCount());
    const int videos = countIf(Options::kVideos, entity.GetVideoCount());
    // StoredForm has built the deformers from the links by now, so they are part of this count.
    const int deformers = countIf(Options::kLinks, entity.GetDeformerCount());
    const int poses = scene.GetPoseCount() + countIf(Options::kCharacters, scene.GetCharacterPoseCount());
    const int controlSetPlugs = countIf(Options::kCharacters, scene.GetControlSetPlugCount());
    const int characters = countIf(Options::kCharacters, scene.GetCharacterCount());
    // The constraints of the scene include the characters, so these are subtracted and counted
    // under their own option. Of 5 constraints with 2 characters, both options give 5, kCharacters
    // alone 2 and kConstraints alone 3.
    const int constraints =
        characters + countIf(Options::kConstraints, scene.GetConstraintCount() - scene.GetCharacterCount());
    const int sceneInfos = scene.GetSceneInfo() ? 1 : 0;
    const Definition definitions[] = {
        {"Model", models, models},
        {"GenericNode", genericNodes, genericNodes},
        {"Material", materials, materials},
        {"Texture", textures, textures},
        {"Video", videos, videos},
        {"SceneInfo", sceneInfos, sceneInfos},
        {"Deformer", deformers, deformers},
        {"Pose", poses, poses},
        {"ControlSetPlug", controlSetPlugs, controlSetPlugs},
        {"Constraint", constraints, characters},
    };

    KOza& file = context.File;
    file.WriteComments("");
    context.WriteTitle(" Object definitions");
    file.WriteComments("");
    const KOza::WriteBlock block(file, "Definitions");
    file.FieldWriteI("Version", 100);
    // The total stands before the types in the file, so it takes a pass of its own over the table.
    int total = 0;
    for (const Definition& definition : definitions)
        total += definition.CountInTotal;
    file.FieldWriteI("Count", total);
    for (const Definition& definition : definitions) {
        // A type without objects is left out instead of being listed with 0.
        if (definition.Count == 0)
            continue;
        const KOza::WriteField type(file, "ObjectType");
        file.FieldWriteC(definition.Type);
        const KOza::WriteBlock content(file);
        file.FieldWriteI("Count", definition.Count);
    }
}

// Returns early when the scene becomes incomplete while nodes are written; the block is a local
// object, so it ends on these paths too.
void WriteObjectProperties(KOzaWriteContext& context) {
    KOzaScene& scene = context.Scene;
    KOza& file = context.File;
    file.WriteComments("");
    context.WriteTitle(" Object properties");
    file.WriteComments("");
    const KOza::WriteBlock block(file, "Objects");

    // One step for each node below the root, each generic node and each producer camera, and one
    // for the camera switcher.
    if (!context.BeginProgress("Storing models", scene.GetRootNode()->GetChildCount(true) +
                                                     scene.GetGenericNodeCount() + kProducerCameras + 1))
        return;
    WriteNode(context, *scene.GetRootNode());
    for (int i = 0; i < kProducerCameras; ++i) {
        // Asked before the camera is fetched, so no pointer is held while listeners may change the
        // scene. The step is taken even if this producer has no node.
        if (!context.AdvanceProgress())
            return;
        const auto producer = static_cast<KOzaGlobalCameraSettings::EProducerCamera>(i);
        if (KOzaNode* node = scene.GetGlobalCameraSettings().GetCameraNode(producer))
            WriteKOzaNode(context, *node);
    }
    if (!context.AdvanceProgress())
        return;
    if (KOzaNode* switcher = scene.GetCameraSwitcher())
        WriteKOzaNode(context, *switcher);
    WriteKOzaGenericNodes(context);
    WriteSceneInfo(context.File, scene.GetSceneInfo());
    WritePose(context);
    if (context.Options.GetOption(Options::kCharacters))
        WriteCharacterPose(context);
    WriteMaterials(context);
    WriteDeformers(context);
    WriteVideos(context);
    WriteTextures(context);
    if (context.Options.GetOption(Options::kCharacters))
        WriteControlSetPlug(context);
    // Either option is enough, as characters are counted among the constraints.
    if (context.Options.GetOption(Options::kCharacters) || context.Options.GetOption(Options::kConstraints))
        WriteConstraints(context);
    KGetGlobalProgress()->UpdateSection();
}

} // namespace

KOzaWriterOza6::KOzaWriterOza6(KOzaSdkManager& manager, KOzaIO& frontEnd)
    : KOzaNativeWriter(manager, frontEnd, 6000) {
    FillSupportedVersionArray(kSupportedVersions);
}

// Has to come before the write, since WriteObjectDefinition counts the control set plugs.
void KOzaWriterOza6::ConvertScene(KOzaScene& scene) { FillControlSetPlugs(scene); }

bool KOzaWriterOza6::PreprocessScene(KOzaScene& scene) {
    ConvertScene(scene);
    using Renamer = KOzaSceneRenamer;
    // Stays in force for each mode that the two tests below don't name.
    Renamer::ERenamingMode mode = Renamer::eToOzaExactly;
    if (mRenamingMode == Renamer::eToOzaCaseSensitive)
        mode = Renamer::eToOzaCaseSensitive;
    else if (mRenamingMode == Renamer::eToOzaOfVersion)
        mode = GetFileExportVersion() == kSupportedVersions[0] ? Renamer::eToOza : Renamer::eToOza6;
    Renamer(scene).RenameFor(mode);
    // True if the names were converted in another way than eToOzaExactly.
    return mode != Renamer::eToOzaExactly;
}

bool KOzaWriterOza6::WriteSections(KOzaWriteContext& context) {
    // Has to exist before the first section, which already counts the deformers, and lasts until
    // WriteInOrder has returned.
    const StoredForm storedForm(context.Scene);
    return WriteInOrder(context, {{kAlways, WriteObjectDefinition},
                                  {kAlways, WriteObjectProperties},
                                  {kAlways, WritePassword},
                                  {kAlways, WriteObjectRelations},
                                  {kAlways, WriteObjectConnections},
                                  {Options::kAnimation, WriteAnimation},
                                  {Options::kGlobalSettings, WriteGlobalSettings}});
}

} // namespace ozaplugins_200602
