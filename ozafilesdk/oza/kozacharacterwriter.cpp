/*
 * Writes the characters, control-set plugs, character poses and gobos of a scene to a KOza file,
 * in one layout before version 6 and another since. Free functions walk the scene of the
 * KOzaWriteContext, and CharacterWriter puts out the content of a character, filtering links by
 * what the file stores. Blocks and fields are scoped objects, so nesting in the file follows the
 * C++ scopes. FillControlSetPlugs changes the scene and not the file; plugs that it makes after
 * WriteControlSetPlug has run are missing from the file.
 */
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozacharacterfields.h"
#include "ozafilesdk/oza/kozawriteroza.h"
#include "ozafilesdk/oza/kozawriteroza6.h"
#include "ozafilesdk/scene/kozacharacterpose.h"

#include <map>
#include <memory>
#include <tuple>
#include <unordered_set>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Leaves out the fourth component of the vector.
void WriteVector(KOza& file, const char* name, const KOzaVector4& vector) {
    file.FieldWriteDn(name, vector, 3);
}

/// Writes one character, or its control set, with all that names nodes of this scene.
class CharacterWriter {
public:
    CharacterWriter(KOzaWriteContext& context, KOzaCharacter& character)
        : mContext(context), mFile(context.File), mCharacter(character),
          mIsBefore(context.IsBeforeVersion6()) {}

    // Blocks of single nodes are opened even for an unused slot, and stay empty since version 6.
    // Older files end after the groups.
    void Write() {
        mFile.FieldWriteI("CHARACTERIZE", 1);
        mFile.FieldWriteI("LOCK_XFORM", 0);
        mFile.FieldWriteI("LOCK_PICK", 0);
        if (mIsBefore)
            WriteInput();
        for (const CharacterNodeBlock& block : kCharacterNodeBlocks) {
            const KOza::WriteBlock content(mFile, block.Name);
            WriteKOzaCharacterLink(block.Node);
        }
        for (const CharacterGroupBlock& block : kCharacterGroupBlocks)
            WriteKOzaCharacterLinkGroup(block);
        if (!mIsBefore)
            return;
        WriteKOzaFilterSet();
        WriteKOzaCharacterLinkGroup(kGameModeParentBlock);
        WriteKOzaControlSet();
    }

private:
    /// Null for a node that the file does not hold.
    const KOzaNode* GetOwnNode(const KOzaNode* node) const {
        // A null node comes out null whatever IsStored answers, so callers need not test first.
        return mContext.IsStored(node) ? node : nullptr;
    }

    void WriteInput() {
        mFile.FieldWriteC("CONSTRAINT", mCharacter.GetName());
        mFile.FieldWriteI("INPUTOUTPUTTYPE", mCharacter.GetInputType());
        // With an actor as input, neither index field is written.
        if (mCharacter.GetInputType() == eCharacterInputActor)
            return;
        // Stays -1 for other kinds of input and for a character outside this scene. WriteCharacter
        // keeps the scene's order, so an input that is the third character gives 2, the place of
        // its block counted from 0.
        int index = -1;
        if (mCharacter.GetInputType() == eCharacterInputCharacter)
            for (int i = 0; i < mContext.Scene.GetCharacterCount(); ++i)
                if (mContext.Scene.GetCharacter(i) == mCharacter.GetInputObject())
                    index = i;
        mFile.FieldWriteI("ACTORINDEX", -1);
        mFile.FieldWriteI("CHARACTERINDEX", index);
    }

    /// The slot's link, with a node only if it can be named. False when there is nothing to say.
    bool GetLink(ECharacterNodeId id, KOzaCharacterLink& link) const {
        if (!mCharacter.GetCharacterLink(id, &link))
            return false;
        // Clears the node in the caller's copy alone; the character keeps its link. The cast only
        // fits the const result to the field's type.
        link.mNode = const_cast<KOzaNode*>(GetOwnNode(link.mNode));
        return link.mNode || !link.mTemplateName.IsEmpty();
    }

    /// Before version 6, all body parts of the first solver are listed, used or not.
    bool IsListed(ECharacterGroupId group, int index, bool isUsed) const {
        // In an old file an unused element of version 4000 is listed and one of 4001 is not. Since
        // version 6 use alone decides.
        return isUsed || (mIsBefore && KOzaCharacter::GetCharacterGroupVersionByIndex(group, index) <= 4000);
    }

    void WriteKOzaCharacterLinkGroup(const CharacterGroupBlock& block) {
        const KOza::WriteBlock content(mFile, block.Name);
        for (int i = 0; i < KOzaCharacter::GetCharacterGroupCount(block.Group); ++i) {
            const ECharacterNodeId id = KOzaCharacter::GetCharacterGroupElementByIndex(block.Group, i);
            // Serves the test alone: WriteKOzaCharacterLink fetches the link again by its id.
            KOzaCharacterLink link;
            if (!IsListed(block.Group, i, GetLink(id, link)))
                continue;
            const KOza::WriteField field(mFile, "LINK");
            mFile.FieldWriteC(KOzaCharacter::GetCharacterGroupNameByIndex(block.Group, i));
            const KOza::WriteBlock linkContent(mFile);
            WriteKOzaCharacterLink(id);
        }
    }

    // Writes nothing for an unused slot since version 6, while older files get its default
    // offsets. There an offset without IsOld is passed over, as the axis loop ends before its
    // first round; one with IsOld gives six fields, three axes in two copies. Since version 6 each
    // offset gives three.
    void WriteKOzaCharacterLink(ECharacterNodeId id) {
        KOzaCharacterLink link;
        const bool isUsed = GetLink(id, link);
        if (!isUsed && !mIsBefore)
            return;
        // GetLink may have filled the link before it answered false, for instance when the node is
        // not stored. The reset keeps such leftover offsets out of the file.
        if (!isUsed)
            link = KOzaCharacterLink();
        if (mIsBefore && link.mNode)
            mFile.FieldWriteC("MODEL", link.mNode->GetName());
        if (!link.mTemplateName.IsEmpty())
            mFile.FieldWriteC("NAME", link.mTemplateName);
        // Older readers expect the offsets twice.
        for (int copy = 0; copy < (mIsBefore ? 2 : 1); ++copy)
            for (const CharacterOffset& offset : kCharacterOffsets)
                for (int axis = 0; axis < 3 && (offset.IsOld || !mIsBefore); ++axis)
                    mFile.FieldWriteD(GetAxisFieldName(offset.Name, axis), (link.*offset.Offset)[axis]);
        if (!mIsBefore && link.mHasRotationSpace)
            WriteCharacterLinkRotationSpace(link);
    }

    void WriteCharacterLinkRotationSpace(const KOzaCharacterLink& link) {
        const KOza::WriteBlock block(mFile, "ROTATIONSPACE");
        WriteVector(mFile, "PRE", link.mPreRotation);
        WriteVector(mFile, "POST", link.mPostRotation);
        mFile.FieldWriteD("AXISLEN", link.mAxisLength);
        mFile.FieldWriteI("ORDER", link.mRotationOrder);
        // The first index is 0 for the minimum and 1 for the maximum, the second is the axis.
        // kLimitFlags is read with the same indices, so its layout has to match: flags[1][2] goes
        // under kLimitFlags[1][2].
        bool flags[2][3];
        link.mRotationLimits.GetLimitMinActive(flags[0][0], flags[0][1], flags[0][2]);
        link.mRotationLimits.GetLimitMaxActive(flags[1][0], flags[1][1], flags[1][2]);
        for (int end = 0; end < 2; ++end)
            for (int axis = 0; axis < 3; ++axis)
                mFile.FieldWriteI(kLimitFlags[end][axis], flags[end][axis]);
        WriteVector(mFile, "MIN", link.mRotationLimits.GetLimitMin());
        WriteVector(mFile, "MAX", link.mRotationLimits.GetLimitMax());
    }

    // Lists each parameter, whatever its mode. Name and range are asked of the class, mode and
    // value of this character's set.
    void WriteKOzaFilterSet() {
        const KOzaFilterSet& filterSet = mCharacter.GetFilterSet();
        const KOza::WriteBlock block(mFile, "FILTERSET");
        for (int i = 0; i < KOzaFilterSet::GetParameterCount(); ++i) {
            const KOza::WriteBlock parameter(mFile, "PARAM");
            mFile.FieldWriteC("NAME", KOzaFilterSet::GetParameterName(i));
            mFile.FieldWriteI("MODE", filterSet.GetParameterMode(i));
            mFile.FieldWriteD("MIN", KOzaFilterSet::GetParameterMinValue(i));
            mFile.FieldWriteD("MAX", KOzaFilterSet::GetParameterMaxValue(i));
            mFile.FieldWriteD("VALUE0", filterSet.GetParameterValue(i));
        }
    }

    // The control set.

    void WriteKOzaControlSet() {
        const KOzaControlSet& controlSet = mCharacter.GetControlSet();
        const KOza::WriteBlock block(mFile, "KV_CONTROLSET");
        mFile.FieldWriteI("TYPE", controlSet.GetType());
        mFile.FieldWriteI("LOCK_XFORM", controlSet.GetLockTransform());
        mFile.FieldWriteI("LOCK_PICK", controlSet.GetLock3DPick());
        {
            // The inner scope closes REFERENCE before the groups begin; without it they would lie
            // inside. The block is written even if its link is empty.
            const KOza::WriteBlock reference(mFile, "REFERENCE");
            WriteKOzaControlSetLink(GetControlSetLink(eCharacterReference));
        }
        for (const CharacterGroupBlock& group : kCharacterGroupBlocks) {
            if (!group.IsInControlSet)
                continue;
            const KOza::WriteBlock content(mFile, group.Name);
            for (int i = 0; i < KOzaCharacter::GetCharacterGroupCount(group.Group); ++i) {
                const KOzaControlSetLink link =
                    GetControlSetLink(KOzaCharacter::GetCharacterGroupElementByIndex(group.Group, i));
                // Write gets here since version 6 only, so IsListed comes down to its last
                // argument: an element with neither node nor template name is skipped.
                if (!IsListed(group.Group, i, link.mNode || !link.mTemplateName.IsEmpty()))
                    continue;
                const KOza::WriteField field(mFile, "LINK");
                mFile.FieldWriteC(KOzaCharacter::GetCharacterGroupNameByIndex(group.Group, i));
                const KOza::WriteBlock linkContent(mFile);
                WriteKOzaControlSetLink(link);
            }
        }
        WriteEffectors(controlSet);
    }

    // Works on a copy, so dropping a node that is not stored leaves the control set as it is.
    KOzaControlSetLink GetControlSetLink(ECharacterNodeId id) const {
        KOzaControlSetLink link;
        mCharacter.GetControlSet().GetControlSetLink(id, &link);
        link.mNode = const_cast<KOzaNode*>(GetOwnNode(link.mNode));
        return link;
    }

    void WriteKOzaControlSetLink(const KOzaControlSetLink& link) {
        if (link.mNode)
            mFile.FieldWriteC("MODEL", link.mNode->GetName());
        if (!link.mTemplateName.IsEmpty())
            mFile.FieldWriteC("NAME", link.mTemplateName);
    }

    // Two blocks, one after the other: the effectors with their flags, then the nodes of effector
    // set 1 with name and model only. Slots without a stored node are skipped, so an entry is
    // known by its NAME and not by its position.
    void WriteEffectors(const KOzaControlSet& controlSet) {
        {
            const KOza::WriteBlock effectors(mFile, "EFFECTOR");
            for (int i = 0; i < kEffectorNodeCount; ++i) {
                KOzaEffector effector;
                controlSet.GetEffector(EEffectorNodeId(i), &effector);
                if (!GetOwnNode(effector.mNode))
                    continue;
                const KOza::WriteBlock link(mFile, "LINK");
                mFile.FieldWriteC("NAME", KOzaControlSet::GetEffectorNodeName(EEffectorNodeId(i)));
                mFile.FieldWriteC("MODEL", effector.mNode->GetName());
                for (const EffectorFlag& flag : kEffectorFlags)
                    mFile.FieldWriteI(flag.Name, effector.*flag.Flag);
            }
        }
        const KOza::WriteBlock auxiliary(mFile, "EFFECTOR_AUX1");
        for (int i = 0; i < kEffectorNodeCount; ++i) {
            // Starts as null, so a slot that GetEffectorAux leaves untouched is skipped.
            KOzaNode* node = nullptr;
            controlSet.GetEffectorAux(EEffectorNodeId(i), &node, EEffectorSetId(1));
            if (!GetOwnNode(node))
                continue;
            const KOza::WriteBlock link(mFile, "LINK");
            mFile.FieldWriteC("NAME", KOzaControlSet::GetEffectorNodeName(EEffectorNodeId(i)));
            mFile.FieldWriteC("MODEL", node->GetName());
        }
    }

    KOzaWriteContext& mContext;
    KOza& mFile;
    KOzaCharacter& mCharacter;
    bool mIsBefore;
};

/// A picture that lights throw, and how.
struct Gobo {
    KString Name;
    // The first light met with this picture and these projections, which stands for the others.
    // Not owned.
    const KOzaLight* Light;
};

} // namespace

// Makes a plug filled from the character's control set; a character Hero gets Hero_Ctrl. The
// reference turns null if the plug ends while it is filled, so callers have to test the result.
KOzaControlSetPlug* CreateControlSetPlug(KOzaScene& scene, const KOzaCharacter& character) {
    const KString name = character.GetNameWithoutNameSpacePrefix() + "_Ctrl";
    const KOzaReference<KOzaControlSetPlug> plug = scene.GetControlSetPlug(scene.CreateControlSetPlug(name));
    // Whoever hears of its nodes may end it.
    if (plug)
        character.GetControlSet().ToPlug(*plug);
    return plug;
}

/// Gives a character a plug of its own, which is full before it is connected: connecting reads it.
static void ReplaceControlSetPlug(KOzaScene& scene, const KOzaReference<KOzaCharacter>& character) {
    const KOzaControlSetPlug* former = character->GetControlSetPlug();
    // Has to be settled before the new plug is connected, while the former one can still be the
    // input.
    const bool isInput = former && character->GetInputObject() == former;
    KOzaControlSetPlug* plug = CreateControlSetPlug(scene, *character);
    // The character too may have ended while its plug was made and filled, hence the test of the
    // reference.
    if (!character || !plug)
        return;
    // A plug that was the character's input is replaced as such; otherwise only the first entry of
    // the ControlSet property changes.
    if (isInput)
        character->SetInput(eCharacterInputControlSet, plug);
    else
        character->GetPropertyHandler()->ControlSet.SetAt(0, plug->GetPropertyHandler());
}

// If A and B share plug P of this scene, A comes first and erases P from the set, so P is filled
// from A; for B the erase returns 0, and it gets a new plug. A plug from outside the scene was
// never in the set and is replaced in the same way. A character with no plug and an empty control
// set is left alone.
void FillControlSetPlugs(KOzaScene& scene) {
    std::unordered_set<const KOzaControlSetPlug*> unused;
    for (int i = 0; i < scene.GetControlSetPlugCount(); ++i)
        unused.insert(scene.GetControlSetPlug(i));
    for (int i = 0; i < scene.GetCharacterCount(); ++i) {
        KOzaCharacter* character = scene.GetCharacter(i);
        KOzaControlSetPlug* plug = character->GetControlSetPlug();
        // Copies of a character, in poses too, come with its plug, which would hold the last one's rig.
        if (plug && unused.erase(plug) > 0)
            character->GetControlSet().ToPlug(*plug);
        else if (plug || !character->GetControlSet().IsEmpty())
            ReplaceControlSetPlug(scene, character);
    }
}

void WriteKOzaCharacter(KOzaWriteContext& context, KOzaCharacter& character) {
    CharacterWriter(context, character).Write();
}

void WriteCharacter(KOzaWriteContext& context) {
    for (int i = 0; i < context.Scene.GetCharacterCount(); ++i) {
        const KOza::WriteBlock block(context.File, "CHARACTER");
        WriteKOzaCharacter(context, *context.Scene.GetCharacter(i));
    }
}

// The type goes out twice, as the second value of the field and as Type inside its block.
void WriteControlSetPlug(KOzaWriteContext& context) {
    KOza& file = context.File;
    for (int i = 0; i < context.Scene.GetControlSetPlugCount(); ++i) {
        KOzaControlSetPlug& plug = *context.Scene.GetControlSetPlug(i);
        const KOza::WriteField field(file, "ControlSetPlug");
        file.FieldWriteC(plug.GetName());
        file.FieldWriteC(plug.GetTypeName());
        const KOza::WriteBlock block(file);
        file.FieldWriteC("Type", plug.GetTypeName());
        file.FieldWriteI("MultiLayer", 0);
        context.WriteProperties(plug);
    }
}

// Writes the pose's own scene into the file that is already open. Nothing is returned: failure
// shows in the file's error alone, and an error already set there is kept.
template <typename Writer>
static void WritePoseScene(KOzaWriteContext& context, KOzaCharacterPose& pose, KStreamOptionsOza& options) {
    // Whoever hears of what the writer does may end the pose.
    const KOzaReference<KOzaCharacterPose> watched = &pose;
    Writer writer(context.Manager, context.FrontEnd);
    const bool written = writer.Write(pose.GetScene(), &options, &context.File);
    // A file with half a pose is not to be kept.
    if ((!written || !watched) && context.File.GetLastErrorID() == kOzaErrorNone)
        context.File.GetError().SetLastError(kOzaErrorCanceled,
                                             written ? "Objects left the scene while it was written"
                                                     : writer.GetLastErrorString());
}

// Since version 6 the pose's type is a value of the field, and its scene lies directly in the
// block. Before, the type is a field inside the block, and PoseScene encloses the scene.
void WriteCharacterPose(KOzaWriteContext& context) {
    using Options = KStreamOptionsOza;
    Options options;
    for (const auto left : kPoseSceneOptionsOff)
        options.SetOption(left, false);

    KOza& file = context.File;
    const bool isBefore = context.IsBeforeVersion6();
    for (int i = 0; i < context.Scene.GetCharacterPoseCount(); ++i) {
        KOzaCharacterPose& pose = *context.Scene.GetCharacterPose(i);
        const KOza::WriteField field(file, "Pose");
        file.FieldWriteC(pose.GetName());
        if (!isBefore)
            file.FieldWriteC("CharacterPose");
        const KOza::WriteBlock block(file);
        if (!isBefore) {
            WritePoseScene<KOzaWriterOza6>(context, pose, options);
            continue;
        }
        file.FieldWriteC("Type", "CharacterPose");
        const KOza::WriteBlock scene(file, "PoseScene");
        WritePoseScene<KOzaWriterOza>(context, pose, options);
    }
}

// Collects the distinct gobos, writes them, then writes which light uses which. Say the array
// holds L0 with picture q, then L1 and L2 with picture p and equal projections. Going backwards,
// L2 makes gobo-0, L1 reuses it and L0 makes gobo-2. The gobos are written in reverse, gobo-2
// first, and the users as they were met: L2, L1, L0.
void WriteGobo(KOzaWriteContext& context) {
    KArrayTemplate<KOzaNode*> lights;
    context.Scene.GetEntity()->FillNodeArray(lights, KOzaNodeAttribute::eLight, false);

    // Lights that throw the same picture in the same way share a gobo.
    const auto getKey = [](const KOzaLight& light) {
        // The name becomes a string so that keys compare its text and not its address. It must not
        // be null, so lights without a name are skipped before this is called.
        return std::tuple(std::string(light.GetFileName()), light.GetGroundProjection(),
                          light.GetVolumetricProjection(), light.GetFrontVolumetricProjection());
    };
    std::map<decltype(getKey(std::declval<KOzaLight&>())), int> known;
    std::vector<Gobo> gobos;
    // Holds indices, as pointers into gobos would break when the vector grows.
    std::vector<std::pair<const KOzaNode*, int>> users;
    int number = 0;
    for (int i = lights.GetCount() - 1; i >= 0; --i) {
        const KOzaLight& light = *lights[i]->GetLight();
        if (!light.GetFileName())
            continue;
        // Offers the index that the next push_back will fill; a known key keeps the index it has.
        const auto [gobo, isNew] = known.try_emplace(getKey(light), static_cast<int>(gobos.size()));
        if (isNew)
            gobos.push_back({KString("gobo-") + number, &light});
        // Counts each light with a picture, whether its gobo is new or not, so names can skip
        // numbers but do not repeat.
        ++number;
        users.emplace_back(lights[i], gobo->second);
    }

    KOza& file = context.File;
    // Written even without gobos, and open until the function ends, so the LightGobo fields lie in
    // it too.
    const KOza::WriteBlock manager(file, "GoboManager");
    for (auto gobo = gobos.rbegin(); gobo != gobos.rend(); ++gobo) {
        const KOza::WriteBlock block(file, "Gobo");
        file.FieldWriteI("Version", 250);
        file.FieldWriteC("GoboName", gobo->Name);
        file.FieldWriteC("GoboPath", gobo->Light->GetFileName());
        const int components[] = {gobo->Light->GetGroundProjection(), gobo->Light->GetVolumetricProjection(),
                                  gobo->Light->GetFrontVolumetricProjection()};
        file.FieldWriteIn("DrawComponent", components, 3);
    }
    for (const auto& [node, gobo] : users) {
        const KOza::WriteField field(file, "LightGobo");
        file.FieldWriteC(node->GetName());
        file.FieldWriteC(gobos[gobo].Name);
    }
}

} // namespace ozaplugins_200602
