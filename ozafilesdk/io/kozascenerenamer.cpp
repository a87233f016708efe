/*
 * Gives the objects of a scene the names that a file or another naming style needs, and turns them
 * back. RenameFor finds the row of a mode and ResolveNameClashing carries it out: one strategy
 * goes over the objects kind by kind, then the namespaces of the node hierarchy are told apart or
 * joined again, and at last the names held outside the nodes follow. These steps share the
 * strategy's symbols and name sets, so their order matters.
 */
#include "ozafilesdk/io/kozascenerenamer.h"

#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/constraints/kozacontrolset.h"
#include "ozafilesdk/io/kozanodenameusers.h"
#include "ozafilesdk/io/kozarenamingstrategy.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

/// What a mode does. The strategy's settings come first.
struct KOzaSceneRenamer::Rules {
    ERenamingMode Mode;
    KOzaRenamingStrategy::EMode Direction;
    bool IsCaseSensitive = false;
    // Counts only where Direction is eFromOza; RenameToOZA does not look at it.
    bool ReplaceNonAlphaNum = false;
    const char* InSymbol = ":";
    const char* OutSymbol = ":";
    bool UnparentNameSpaces = false;
    bool RemoveNameSpaceClash = false;
    /// In files, the scene's root and its camera switcher have names of their own.
    bool AvoidFileNames = false;
};

namespace {

constexpr const char* kFileNames[] = {"Scene", "Camera Switcher"};

void RenameObject(KOzaObject& object, KRenamingStrategy& strategy) {
    KName name(object.GetNameWithoutNameSpacePrefix());
    // The answer is left aside because it tells of suffixes only: "Rig.Arm" that became "Rig:Arm"
    // gives false and still has to be written back.
    strategy.Rename(name);
    object.SetName(object.GetNameSpacePrefix() + name.GetCurrentName(), true);
    object.SetNameSpace(name.GetNameSpace());
}

/// Of what only files refer to by name, nothing but repetitions changes.
template <typename Object>
void RenameRepetitions(const KArrayTemplate<Object*>& objects, KOzaRenamingStrategy::EMode direction) {
    // Each call has its own strategy, so a video and a plug may share a name. As case counts,
    // "Arm" and "arm" both stay, while a second "Arm" becomes "Arm_ncl1_1".
    KOzaRenamingStrategy strategy(direction);
    strategy.SetCaseSensibility(true);
    strategy.SetReplaceNonAlphaNum(false);
    // Reserved before the first change, so that new numbers skip names of later objects: of "Arm",
    // "Arm" and "Arm_ncl1_1", the second becomes "Arm_ncl1_2" and the third stays.
    for (const Object* object : objects)
        strategy.ReserveName(object->GetName());
    for (Object* object : objects) {
        KName name(object->GetName());
        if (strategy.Rename(name))
            object->SetName(name.GetCurrentName());
    }
}

/// Where a pose only knows the name of a node, it changes as names of nodes did.
void RenamePoseEntries(KOzaPose& pose, KOzaRenamingStrategy& strategy, bool removeClash) {
    for (int i = 0; i < pose.GetCount(); ++i) {
        if (pose.GetNode(i))
            continue;
        const char* oldName = KOzaRenamingStrategy::NoPrefixName(pose.GetNodeName(i));
        KName name(oldName);
        strategy.Rename(name);
        const KString newName =
            removeClash ? strategy.RemoveNameSpaceClash(name.GetCurrentName()) : name.GetCurrentName();
        if (newName != oldName)
            pose.ReplaceNodeName(i, newName);
    }
}

} // namespace

void KOzaSceneRenamer::RenameFor(ERenamingMode mode) {
    // Both enums have an eToOza and an eFromOza. Without a qualifier, the rows below mean the
    // mode.
    constexpr auto to = KOzaRenamingStrategy::eToOza;
    constexpr auto from = KOzaRenamingStrategy::eFromOza;
    // For dotted and underlined names the directions look reversed: names that come from there are
    // made unique with eToOza, and those that go there lose their suffixes with eFromOza.
    // Initializers must follow the order of the fields in Rules.
    static constexpr Rules kRules[] = {
        {.Mode = eToOza5,
         .Direction = to,
         .ReplaceNonAlphaNum = true,
         .UnparentNameSpaces = true,
         .AvoidFileNames = true},
        {.Mode = eToOza, .Direction = to, .ReplaceNonAlphaNum = true, .AvoidFileNames = true},
        {.Mode = eToOza6,
         .Direction = to,
         .ReplaceNonAlphaNum = true,
         .UnparentNameSpaces = true,
         .AvoidFileNames = true},
        {.Mode = eToOzaCaseSensitive,
         .Direction = to,
         .IsCaseSensitive = true,
         .UnparentNameSpaces = true,
         .AvoidFileNames = true},
        {.Mode = eToOzaOfVersion, .Direction = to, .ReplaceNonAlphaNum = true, .AvoidFileNames = true},
        {.Mode = eFromOza, .Direction = from, .ReplaceNonAlphaNum = true, .RemoveNameSpaceClash = true},
        {.Mode = eFromDotted,
         .Direction = to,
         .IsCaseSensitive = true,
         .ReplaceNonAlphaNum = true,
         .InSymbol = ".",
         .RemoveNameSpaceClash = true},
        {.Mode = eToDotted,
         .Direction = from,
         .ReplaceNonAlphaNum = true,
         .OutSymbol = ".",
         .UnparentNameSpaces = true},
        {.Mode = eToOzaExactly, .Direction = to, .IsCaseSensitive = true, .AvoidFileNames = true},
        {.Mode = eFromOzaExactly, .Direction = from, .IsCaseSensitive = true, .RemoveNameSpaceClash = true},
        {.Mode = eFromUnderlined, .Direction = to, .IsCaseSensitive = true, .InSymbol = "_"},
        {.Mode = eToUnderlined,
         .Direction = from,
         .IsCaseSensitive = true,
         .OutSymbol = "_",
         .RemoveNameSpaceClash = true},
    };
    // A mode without a row leaves the scene as it is.
    for (const Rules& rules : kRules) {
        if (rules.Mode == mode)
            ResolveNameClashing(rules);
    }
}

void KOzaSceneRenamer::ResolveNameClashing(const Rules& rules) {
    // Made while the nodes still have their old names; Update has to wait until the last step that
    // renames nodes is done.
    KOzaNodeNameUsers nameUsers(mScene);
    KOzaRenamingStrategy strategy(rules.Direction);
    strategy.SetCaseSensibility(rules.IsCaseSensitive);
    strategy.SetReplaceNonAlphaNum(rules.ReplaceNonAlphaNum);
    strategy.SetInNameSpaceSymbol(rules.InSymbol);
    strategy.SetOutNameSpaceSymbol(rules.OutSymbol);
    const bool isFromOza = rules.Direction == KOzaRenamingStrategy::eFromOza;

    const auto renameAll = [&](const auto& objects, bool areNodes = false) {
        const auto renameEach = [&] {
            for (KOzaObject* object : objects) {
                if (object)
                    RenameObject(*object, strategy);
            }
        };
        if (isFromOza)
            return renameEach();

        // Each type forgets the names of the one before: every kind of object has names of its own.
        for (auto type : {KOzaRenamingStrategy::eCaseClashes, KOzaRenamingStrategy::eExactClashes}) {
            // Case clashes come first, so the suffix of an exact clash stands last. Of "Arm",
            // "arm" and "arm", the last two become "Arm_ncl2_ul1" in the first pass, and the third
            // "Arm_ncl2_ul1_ncl1_1" in the second. RenameFromOZA cuts from "_ncl1_" on and still
            // finds the case suffix to restore "arm".
            strategy.SetClashSoverType(type);
            // Taken again in each pass, since the change of type has emptied the sets. Where case
            // does not count, a node "scene" becomes "Scene_ncl2_ul1" in the first pass; a node
            // "Scene" becomes "Scene_ncl1_1" in the second.
            for (const char* name : kFileNames) {
                if (areNodes && rules.AvoidFileNames)
                    strategy.TakeName(name);
            }
            for (const KOzaObject* object : objects) {
                if (object)
                    strategy.ReserveName(object->GetNameWithoutNameSpacePrefix());
            }
            renameEach();
        }
    };

    KArrayTemplate<KOzaNode*> nodes;
    mScene.FillNodeArray(nodes);
    renameAll(nodes, true);
    KArrayTemplate<KOzaMaterial*> materials;
    mScene.FillMaterialArray(materials);
    renameAll(materials);
    KArrayTemplate<KOzaTexture*> textures;
    mScene.FillTextureArray(textures);
    renameAll(textures);
    KArrayTemplate<KOzaConstraint*> constraints;
    for (int i = 0; i < mScene.GetConstraintCount(); ++i)
        constraints.Add(mScene.GetConstraint(i));
    renameAll(constraints);
    KArrayTemplate<KOzaPose*> poses;
    mScene.FillPoseArray(poses);
    renameAll(poses);

    // Only modes for files get here: those that write have AvoidFileNames, and the two that read
    // are listed by name, so another reading mode is passed over until it is added.
    if (rules.AvoidFileNames || rules.Mode == eFromOza || rules.Mode == eFromOzaExactly) {
        KArrayTemplate<KOzaGenericNode*> genericNodes;
        for (int i = 0; i < mScene.GetGenericNodeCount(); ++i)
            genericNodes.Add(mScene.GetGenericNode(i));
        RenameRepetitions(genericNodes, rules.Direction);
        KArrayTemplate<KOzaControlSetPlug*> plugs;
        for (int i = 0; i < mScene.GetControlSetPlugCount(); ++i)
            plugs.Add(mScene.GetControlSetPlug(i));
        RenameRepetitions(plugs, rules.Direction);
        KArrayTemplate<KOzaVideo*> videos;
        for (int i = 0; i < mScene.GetEntity()->GetVideoCount(); ++i)
            videos.Add(mScene.GetEntity()->GetVideo(i));
        RenameRepetitions(videos, rules.Direction);
    }

    // Namespaces are split at OutSymbol, which the names have only after renameAll. No row sets
    // both this and RemoveNameSpaceClash, which would take the new suffixes off again.
    if (rules.UnparentNameSpaces)
        strategy.RenameUnparentNameSpace(mScene.GetRootNode(), true);
    if (rules.RemoveNameSpaceClash)
        strategy.RemoveImportNameSpaceClash(mScene.GetRootNode());

    for (KOzaPose* pose : poses) {
        // On the way back a new name depends on the old one alone, so an entry gets the same
        // result as its node did. Toward a file it depends on the names given before, and the
        // strategy now holds those of the poses.
        if (pose && isFromOza)
            RenamePoseEntries(*pose, strategy, rules.RemoveNameSpaceClash);
    }
    nameUsers.Update();
}

} // namespace ozaplugins_200602
