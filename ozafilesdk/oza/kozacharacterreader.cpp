/*
 * Characters, control sets, poses and gobos are read into the scene here. CharacterReader walks
 * the open block of one character; before version 6 the settings come from the filter set and the
 * control set in that block, later from properties. ReadCharacter works in two rounds, first all
 * characters and then their inputs, since an input may name a character that stands further down.
 * A pose is a scene of its own, read by a nested reader from the same open file. Calls into the
 * scene can end the objects at hand, so these are held by KOzaReference and tested again after
 * such calls.
 */
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozacharacterfields.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/oza/kozareaderoza.h"
#include "ozafilesdk/oza/kozareaderoza6.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "ozafilesdk/scene/kozapose.h"

#include <cstring>
#include <vector>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// Three numbers of a field; the vector stays as it is without it.
void ReadVector(KOza& file, const char* name, KOzaVector4& vector) {
    if (const KOza::ReadField field{file, name})
        for (int axis = 0; axis < 3; ++axis)
            vector[axis] = file.FieldReadD();
}

/// Reads one character from its block, which is open. Whoever hears of a change may end it.
class CharacterReader {
public:
    CharacterReader(KOzaReadContext& context, KOzaCharacter& character)
        : mContext(context), mFile(context.File), mCharacter(&character),
          mIsBefore(context.IsBeforeVersion6()) {}

    void Read() {
        // Properties are read before the links, since the filter set is derived from them further
        // down.
        if (!mIsBefore)
            mContext.ReadProperties(*mCharacter);
        for (const CharacterNodeBlock& row : kCharacterNodeBlocks)
            if (const KOza::ReadBlock block{mFile, row.Name})
                ReadKOzaCharacterLink(row.Node);
        for (const CharacterGroupBlock& row : kCharacterGroupBlocks)
            ReadGroup(row, [&](ECharacterNodeId id) { ReadKOzaCharacterLink(id); });
        if (mIsBefore) {
            ReadGroup(kGameModeParentBlock, [&](ECharacterNodeId id) { ReadKOzaCharacterLink(id); });
            ReadKOzaFilterSet();
            // The block goes by two names; "CONTROLSET" is preferred when the file has it.
            const char* controlSet =
                mFile.FieldGetInstanceCount("CONTROLSET") > 0 ? "CONTROLSET" : "KV_CONTROLSET";
            if (const KOza::ReadBlock block{mFile, controlSet}; block && mCharacter)
                ReadKOzaControlSet(mCharacter->GetControlSet());
            // The copy runs from the side that was just read to the other one: from filter set to
            // properties before version 6, and the other way later. Reversed, it would overwrite
            // what came from the file.
            if (mCharacter)
                mCharacter->GetPropertyHandler()->FilterSetToProperties();
        } else if (mCharacter)
            mCharacter->GetPropertyHandler()->PropertiesToFilterSet();
        if (mCharacter)
            mCharacter->UpdateDefaultTakeFromProperties();
        // Tested anew, because the call above may have ended the character.
        if (mCharacter)
            mCharacter->PublishProperties();
    }

private:
    /// The node that a field names; before version 6 only.
    KOzaNode* ReadModel() { return mContext.Nodes.Find(mFile.FieldReadC("MODEL", "")); }

    /// Calls the function within the block of each link of a group, with the body part that it is for.
    template <typename ReadPart> void ReadGroup(const CharacterGroupBlock& row, ReadPart readPart) {
        const KOza::ReadBlock block{mFile, row.Name};
        if (!block)
            return;
        // The oldest files list all parts of the group without their names.
        bool hasNames = false;
        // A look at the first link alone decides for the whole group whether its links go by name
        // or by position.
        if (const KOza::ReadField first{mFile, "LINK", 0})
            hasNames = *mFile.FieldReadC() != '\0';
        // Goes back to the start of the block; otherwise the loop below would begin behind the
        // link just looked at.
        mFile.FieldReadResetPosition();

        // A copy, since the lookup by name sets both the group and the index.
        ECharacterGroupId group = row.Group;
        // The counter also moves on for links that are skipped. In a group without names the third
        // link has index 2 and stands for the third part.
        for (int i = 0; const KOza::ReadField link{mFile, "LINK"}; ++i) {
            int index = i;
            const KString name = mFile.FieldReadC();
            if (hasNames && !KOzaCharacter::FindCharacterGroupIndexByName(name, true, group, index))
                continue;
            // This is the block of the link just opened, so it needs no name.
            const KOza::ReadBlock content{mFile};
            // A file may list more links than the group has parts; those beyond the count are
            // ignored.
            if (content && index < KOzaCharacter::GetCharacterGroupCount(group))
                readPart(KOzaCharacter::GetCharacterGroupElementByIndex(group, index));
        }
    }

    void ReadKOzaCharacterLink(ECharacterNodeId id) {
        // Storing the previous link may have ended the character.
        if (!mCharacter)
            return;
        KOzaCharacterLink link;
        if (mIsBefore)
            link.mNode = ReadModel();
        else
            // The connections bring the nodes, before or after this.
            mCharacter->GetCharacterLink(id, &link);
        link.mTemplateName = mFile.FieldReadC("NAME", "");
        // A missing field takes the neutral value, which is 1 for scaling and 0 for the others:
        // without "SOFFSETY" the link scales by 1 along Y. This also covers the parent offset,
        // which older files do not know.
        for (const CharacterOffset& offset : kCharacterOffsets)
            for (int axis = 0; axis < 3; ++axis)
                (link.*offset.Offset)[axis] =
                    mFile.FieldReadD(GetAxisFieldName(offset.Name, axis), offset.Neutral);
        // The presence of the block is itself the flag, even if the block is empty.
        const KOza::ReadBlock space{mFile, "ROTATIONSPACE"};
        link.mHasRotationSpace = static_cast<bool>(space);
        if (space)
            ReadKOzaCharacterLinkRotationSpace(link);
        // The link is stored as a whole. This is why newer files start from the character's
        // present link above: a fresh one would wipe out a node that is already connected.
        mCharacter->SetCharacterLink(id, link, true);
    }

    void ReadKOzaCharacterLinkRotationSpace(KOzaCharacterLink& link) {
        ReadVector(mFile, "PRE", link.mPreRotation);
        ReadVector(mFile, "POST", link.mPostRotation);
        link.mAxisLength = mFile.FieldReadD("AXISLEN", 0);
        link.mRotationOrder = mFile.FieldReadI("ORDER", 0);
        // The first row holds the lower limits and the second the upper ones. They are gathered
        // first because the setters take three axes at once.
        bool flags[2][3];
        for (int end = 0; end < 2; ++end)
            for (int axis = 0; axis < 3; ++axis)
                flags[end][axis] = mFile.FieldReadI(kLimitFlags[end][axis], 0) != 0;
        link.mRotationLimits.SetLimitMinActive(flags[0][0], flags[0][1], flags[0][2]);
        link.mRotationLimits.SetLimitMaxActive(flags[1][0], flags[1][1], flags[1][2]);
        // ReadVector leaves its vector alone when the field is missing, so these zeros are the
        // limits in that case.
        KOzaVector4 min(0, 0, 0, 0);
        KOzaVector4 max(0, 0, 0, 0);
        ReadVector(mFile, "MIN", min);
        ReadVector(mFile, "MAX", max);
        link.mRotationLimits.SetLimitMin(min);
        link.mRotationLimits.SetLimitMax(max);
    }

    void ReadKOzaFilterSet() {
        if (!mCharacter)
            return;
        KOzaFilterSet& filterSet = mCharacter->GetFilterSet();
        const KOza::ReadBlock block{mFile, "FILTERSET"};
        while (const KOza::ReadField field{mFile, "PARAM"}) {
            const KOza::ReadBlock parameter{mFile};
            // Without the "FILTERSET" block, a field found here would belong to the block around
            // it, so it is passed over.
            if (!block || !parameter)
                continue;
            const KString name = mFile.FieldReadC("NAME", "PARAM");
            const int mode = mFile.FieldReadI("MODE", 0);
            // "VALUE0" is preferred, then "VALUE", then 0.
            const double value = mFile.FieldReadD("VALUE0", mFile.FieldReadD("VALUE", 0));
            const auto set = [&](const KString& parameterName, double parameterValue) {
                const int index = KOzaFilterSet::GetParameterIndex(parameterName);
                filterSet.SetParameterMode(index, mode);
                filterSet.SetParameterValue(index, parameterValue);
            };
            // Two vectors have become three parameters each.
            if (name == "ChestTOffset" || name == "HipsTOffset") {
                set(name + "X", value);
                set(name + "Y", mFile.FieldReadD("VALUE1", value));
                set(name + "Z", mFile.FieldReadD("VALUE2", value));
            } else
                set(name, value);
        }
    }

    // The control set, before version 6.

    void ReadKOzaControlSet(KOzaControlSet& controlSet) {
        // The present values serve as defaults here and in the next two reads, so a missing field
        // changes nothing.
        controlSet.SetType(
            static_cast<KOzaControlSet::EType>(mFile.FieldReadI("TYPE", controlSet.GetType())));
        controlSet.SetLockTransform(mFile.FieldReadI("LOCK_XFORM", controlSet.GetLockTransform()) != 0);
        controlSet.SetLock3DPick(mFile.FieldReadI("LOCK_PICK", controlSet.GetLock3DPick()) != 0);
        const auto readLink = [&](ECharacterNodeId id) {
            const KOzaControlSetLink link{ReadModel(), mFile.FieldReadC("NAME", "")};
            // A link with neither node nor name would only replace the present one with nothing.
            if (link.mNode || !link.mTemplateName.IsEmpty())
                controlSet.SetControlSetLink(id, link);
        };
        if (const KOza::ReadBlock reference{mFile, "REFERENCE"})
            readLink(eCharacterReference);
        // Leaves out the "PROPS" group, which has no part in control sets.
        for (const CharacterGroupBlock& row : kCharacterGroupBlocks)
            if (row.IsInControlSet)
                ReadGroup(row, readLink);
        ReadEffectors("EFFECTOR", [&](EEffectorNodeId id, KOzaNode* node) {
            KOzaEffector effector;
            // Starts from the effector as it is, since SetEffector stores it whole and flags that
            // the file lacks must keep their state.
            controlSet.GetEffector(id, &effector);
            effector.mNode = node;
            for (const EffectorFlag& flag : kEffectorFlags)
                effector.*flag.Flag = mFile.FieldReadI(flag.Name, effector.*flag.Flag) != 0;
            controlSet.SetEffector(id, effector);
        });
        // For auxiliary effectors the node is all that is taken; flags in these blocks are not
        // read.
        ReadEffectors("EFFECTOR_AUX1", [&](EEffectorNodeId id, KOzaNode* node) {
            controlSet.SetEffectorAux(id, node, EEffectorSetId(1));
        });
    }

    template <typename ReadEffector> void ReadEffectors(const char* blockName, ReadEffector readEffector) {
        const KOza::ReadBlock effectors{mFile, blockName};
        while (const KOza::ReadField field{mFile, "LINK"}) {
            const KOza::ReadBlock link{mFile};
            // As with the filter set, links are passed over when the block around them did not
            // open.
            if (!effectors || !link)
                continue;
            const EEffectorNodeId id =
                KOzaControlSet::GetEffectorNodeId(KString(mFile.FieldReadC("NAME", "Unknown")));
            KOzaNode* node = ReadModel();
            // An unknown name yields a negative id. An effector without a node is skipped too,
            // together with its flags.
            if (id >= 0 && node)
                readEffector(id, node);
        }
    }

    KOzaReadContext& mContext;
    KOza& mFile;
    // A reference and not a plain pointer, because it turns null when the character ends. Each use
    // after a call that may notify others has to test it.
    const KOzaReference<KOzaCharacter> mCharacter;
    bool mIsBefore;
};

/// What a "CHARACTER" block says of the character's input: other blocks may stand behind it.
struct CharacterInput {
    // Reading later characters may end this one, so it is tested again before it is connected.
    KOzaReference<KOzaCharacter> Character;
    int Type;
    // Stays -1 unless the input is another character.
    int Index;
};

// Makes the plug for a control set and connects the character's input. A control set with a type
// other than 0 gets its plug even if the input is something else.
void ConnectInput(KOzaReadContext& context, const CharacterInput& input,
                  const std::vector<CharacterInput>& all) {
    const KOzaReference<KOzaCharacter>& character = input.Character;
    KOzaReference<KOzaControlSetPlug> plug;
    if (character && character->GetControlSet().GetType() != 0)
        plug = CreateControlSetPlug(context.Scene, *character);
    // Whoever hears of the plug's nodes may end it, or the character.
    if (!character)
        return;
    // The index counts the entries of the list from 0. With two characters, 1 means the second
    // one, while 2 or -1 leave the input unconnected.
    if (input.Type == eCharacterInputCharacter && input.Index >= 0 &&
        input.Index < static_cast<int>(all.size()))
        character->SetInput(eCharacterInputCharacter, all[input.Index].Character);
    else if (input.Type == eCharacterInputControlSet && plug)
        character->SetInput(eCharacterInputControlSet, plug);
}

/// The scene of a pose, from the block that is open.
template <typename Reader> bool ReadPoseScene(KOzaReadContext& context, KOzaCharacterPose& pose) {
    // Emptied first, so that a character found after reading comes from the file.
    pose.DestroyCharacters();
    KStreamOptionsOza options;
    for (const auto left : kPoseSceneOptionsOff)
        options.SetOption(left, false);
    // The nested reader goes on in the file of the caller, so the block with the pose's scene must
    // already be open.
    return Reader(context.Manager, context.FrontEnd).Read(pose.GetScene(), &options, &context.File);
}

// Creates the pose and fills its scene with the given reader: KOzaReaderOza6 for newer files,
// KOzaReaderOza for older ones. It returns true only if the pose was read and still exists.
template <typename Reader> bool ReadKOzaCharacterPose(KOzaReadContext& context, const char* name) {
    const int index = context.Scene.CreateCharacterPose(name);
    const KOzaReference<KOzaCharacterPose> pose = context.Scene.GetCharacterPose(index);
    if (!pose)
        return false;
    const bool read = ReadPoseScene<Reader>(context, *pose);
    // Whoever heard of the progress may have ended it.
    if (!pose)
        return false;
    if (read) {
        // Old poses come without the character that callers ask for.
        if (pose->GetScene().GetCharacterCount() == 0)
            pose->GetScene().CreateCharacter("PoseCharacter");
        return true;
    }
    // A pose that could not be read is taken out again instead of staying half filled in the
    // scene.
    context.Scene.DestroyCharacterPose(index);
    return false;
}

} // namespace

void ReadKOzaCharacter(KOzaReadContext& context, KOzaCharacter& character) {
    CharacterReader(context, character).Read();
}

void FillControlSets(KOzaScene& scene) {
    for (int i = 0; i < scene.GetCharacterCount(); ++i) {
        KOzaCharacter& character = *scene.GetCharacter(i);
        // Characters without a plug keep their control set as it is.
        if (KOzaControlSetPlug* plug = character.GetControlSetPlug())
            character.GetControlSet().UpdateFromPlug(*plug);
    }
}

KOzaObject* ReadControlSetPlug(KOzaReadContext& context, const char* name) {
    KOzaControlSetPlug* plug = context.Scene.GetControlSetPlug(context.Scene.CreateControlSetPlug(name));
    if (plug) {
        // The properties are read before they are published, in the same order as for a character.
        context.ReadProperties(*plug);
        plug->PublishProperties();
    }
    return plug;
}

bool ReadCharacterPose(KOzaReadContext& context, const char* name) {
    return ReadKOzaCharacterPose<KOzaReaderOza6>(context, name);
}

void ReadCharacter(KOzaReadContext& context) {
    // Characters of newer files do not come through these blocks.
    if (!context.IsBeforeVersion6())
        return;
    KOza& file = context.File;
    std::vector<CharacterInput> inputs;
    int nameless = 0;
    while (const KOza::ReadField field{file, "CHARACTER"}) {
        const KOza::ReadBlock block{file};
        if (!block)
            continue;
        KString name = file.FieldReadC("CONSTRAINT", "");
        if (name.IsEmpty()) {
            // Characters without a name become "Character", "Character1", "Character2" and so on.
            name = nameless > 0 ? KString("Character") + nameless : KString("Character");
            ++nameless;
        }
        KOzaCharacter* character = context.Scene.GetCharacter(context.Scene.CreateCharacter(name));
        if (!character)
            continue;
        // The input is only noted while the block is open; the character it refers to may not have
        // been made yet.
        CharacterInput input{character, file.FieldReadI("INPUTOUTPUTTYPE", eCharacterInputNone), -1};
        if (input.Type == eCharacterInputCharacter)
            input.Index = file.FieldReadI("CHARACTERINDEX", -1);
        ReadKOzaCharacter(context, *character);
        // Entered even if the character has ended during reading, so that the entries behind it
        // keep their numbers.
        inputs.push_back(input);
        // The driver reports it.
        if (OzaSdkIsMemoryLow())
            return;
    }
    // Needs the complete list, since an input may point forward. When memory runs low, the return
    // above skips this round and the characters stay unconnected.
    for (const CharacterInput& input : inputs)
        ConnectInput(context, input, inputs);
}

void ReadCharacterPoses(KOzaReadContext& context) {
    KOza& file = context.File;
    while (const KOza::ReadField field{file, "Pose"}) {
        const KString name = file.FieldReadC();
        const KOza::ReadBlock block{file};
        // Poses of other types share the field name and are passed over, as are those without a
        // type.
        if (!block || std::strcmp(file.FieldReadC("Type", ""), "CharacterPose") != 0)
            continue;
        // The result is not needed: a pose that fails has already been removed, and the loop goes
        // on with the next one.
        if (const KOza::ReadBlock scene{file, "PoseScene"})
            ReadKOzaCharacterPose<KOzaReaderOza>(context, name);
        // The driver reports it.
        if (OzaSdkIsMemoryLow())
            return;
    }
}

// Works in two steps: first the pictures are gathered with their paths and flags, then each
// "LightGobo" field ties one of them to a light by name.
void ReadGobo(KOzaReadContext& context) {
    struct Gobo {
        KString Name;
        KString Path;
        // In the order of the file: ground, volumetric and front volumetric projection.
        bool Flags[3];
    };
    KOza& file = context.File;
    const KOza::ReadBlock manager{file, "GoboManager"};
    if (!manager)
        return;
    std::vector<Gobo> gobos;
    KCharPtrSet places;
    places.SetCaseSensitive(true);
    while (const KOza::ReadField field{file, "Gobo"}) {
        const KOza::ReadBlock block{file};
        if (!block)
            continue;
        // The empty braces set the flags to false, which is what holds without a "DrawComponent"
        // field.
        Gobo gobo{file.FieldReadC("GoboName", ""), file.FieldReadC("GoboPath", ""), {}};
        if (const KOza::ReadField component{file, "DrawComponent"})
            for (bool& flag : gobo.Flags)
                flag = file.FieldReadI() != 0;
        gobos.push_back(gobo);
        // The size after adding is the place counted from 1, so that 0 can mean an unknown name.
        // The first picture gets 1 and is found at gobos[0] below.
        places.Add(gobo.Name, gobos.size());
    }

    const KOzaNodeNames nodes(*context.Scene.GetRootNode());
    while (const KOza::ReadField field{file, "LightGobo"}) {
        const KOzaNode* node = nodes.Find(KString(file.FieldReadC()));
        // The second value of the field is the picture's name; the first, read just above, was the
        // node's. Changing the order of the two reads would mix them up.
        const auto place = places.Get(file.FieldReadC());
        KOzaLight* light = node ? node->GetLight() : nullptr;
        // Skips nodes that are missing or are not lights, and pictures that the file does not
        // describe.
        if (!light || !place)
            continue;
        const Gobo& gobo = gobos[place - 1];
        light->SetFileName(gobo.Path);
        light->SetGroundProjection(gobo.Flags[0]);
        light->SetVolumetricProjection(gobo.Flags[1]);
        light->SetFrontVolumetricProjection(gobo.Flags[2]);
    }
}

} // namespace ozaplugins_200602
