/*
 * Writes a scene in the layout before version 6. PreprocessScene changes the scene itself, baking
 * pivots and then renaming objects. WriteSections changes names of user properties and shapes only
 * while it runs, finds out what is animated, writes the media and then passes the list of sections
 * to WriteInOrder. The two name classes restore the former names in their destructors, so they
 * also do it when the write ends early.
 */
#include "ozafilesdk/oza/kozawriteroza.h"

#include "kobject/kplughandle.h"
#include "kobject/kprogress.h"
#include "ozafilesdk/io/kozascenerenamer.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/nodes/kozauserproperty.h"
#include "ozafilesdk/oza/kozacamerablocks.h"
#include "ozafilesdk/oza/kozacharacterblocks.h"
#include "ozafilesdk/oza/kozaconstraintblocks.h"
#include "ozafilesdk/oza/kozadeformerblocks.h"
#include "ozafilesdk/oza/kozageometryblocks.h"
#include "ozafilesdk/oza/kozamediablocks.h"
#include "ozafilesdk/oza/kozanodeblocks.h"
#include "ozafilesdk/oza/kozasettingsblocks.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/oza/kozatakeblocks.h"
#include "ozafilesdk/oza/kozawritecontext.h"

#include <vector>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

using Options = KStreamOptionsOza;

// The null pointer marks the end of the list, so further versions go before it.
constexpr const char* kSupportedVersions[] = {"OZA53_KV55", nullptr};

/// The names that shapes have in these files, up to the end of the scope.
class ShapeNames {
public:
    explicit ShapeNames(KOzaNode& root) : mRoot(&root) { ConvertShapeNamesToV5Format(root); }
    ~ShapeNames() {
        // The root is held by a KOzaReference and tested here, as the write may have changed the
        // scene since the constructor ran.
        if (mRoot)
            RevertShapeNamesToV6Format(*mRoot);
    }
    ShapeNames(const ShapeNames&) = delete;
    ShapeNames& operator=(const ShapeNames&) = delete;

private:
    KOzaReference<KOzaNode> mRoot;
};

/// The names that user properties come back with, up to the end of the scope.
class PropertyNames {
public:
    // Goes through the nodes once, works out the new names of each and exchanges them for the
    // current ones. If the scene becomes incomplete on the way, the walk stops, and the destructor
    // still restores the nodes done so far.
    explicit PropertyNames(KOzaNode& root) {
        // Whoever hears of a name may take objects out of the scene.
        const KOzaEntityWatch watch(*root.GetEntity());
        for (KOzaNodeWalk walk(&root); KOzaNode* node = watch.IsComplete() ? walk.NextNode() : nullptr;) {
            if (node->GetPropertyCount(KOzaUserProperty::eUser) == 0)
                continue;
            Names names;
            for (int i = 0; i < node->GetPropertyCount(); ++i)
                AddName(names, *node, *node->GetProperty(i));
            // The entry is made before the exchange, so the node is already held by a reference
            // when listeners hear of the new names. The exchange leaves the former names in the
            // list, which then moves into the entry.
            mFormerNames.emplace_back(node, Names());
            node->ExchangePropertyNames(names);
            mFormerNames.back().second = std::move(names);
        }
    }
    ~PropertyNames() {
        // The same exchange with the former names undoes the first one; nodes that are gone are
        // skipped.
        for (auto& [node, names] : mFormerNames)
            if (node)
                node->ExchangePropertyNames(names);
    }
    PropertyNames(const PropertyNames&) = delete;
    PropertyNames& operator=(const PropertyNames&) = delete;

private:
    using Names = std::vector<KOzaNode::KOzaPropertyName, KSdkAllocator<KOzaNode::KOzaPropertyName>>;

    // Adds an entry only if the property would come back under another name and that name is free
    // on the node.
    static void AddName(Names& names, KOzaNode& node, const KOzaUserProperty& property) {
        // One of an unknown type has no property.
        if (!property.GetKProperty() || !property.GetFlag(KOzaUserProperty::eUser))
            return;
        const KString name = property.GetName();
        KString newName = GetUserPropertyNameAfterReading(property);
        // What the name after reading has beyond the length of the one before version 6. If these
        // were "SizeNumber" and "Size", the ending would be "Number", and a taken "SizeNumber"
        // would become "SizeNumberNumber".
        const KString typeEnding = newName.Mid(GetUserPropertyNameBeforeVersion6(property).GetLen());
        // Channels don't differ in case alone, and a shape may have one of that name.
        const KOzaTakeNode* take = node.GetDefaultTakeNode();
        const auto isTaken = [&](const char* other) {
            return node.FindPropertyByName(other) || (take && take->FindChannel(other));
        };
        // The property's own present name is no clash, so the loop stops there, and no entry is
        // added.
        while (newName != name && isTaken(newName))
            newName = newName + typeEnding;
        if (newName != name)
            names.push_back({property.GetKProperty(), newName});
    }

    using NodeNames = std::pair<KOzaReference<KOzaNode>, Names>;
    std::vector<NodeNames, KSdkAllocator<NodeNames>> mFormerNames;
};

// The section of the progress is closed even if nothing was written because the scene is
// incomplete.
void WriteModels(KOzaWriteContext& context) {
    KOzaNode& root = *context.Scene.GetRootNode();
    if (context.BeginProgress("Storing models", root.GetChildCount(true)))
        WriteNode(context, root);
    KGetGlobalProgress()->UpdateSection();
}

/// The poses and the description of the scene.
void WriteSceneGenericPersistenceSection(KOzaWriteContext& context) {
    KOzaScene& scene = context.Scene;
    const bool withCharacters =
        context.Options.GetOption(Options::kCharacters) && scene.GetCharacterPoseCount() > 0;
    // Without this test, a scene with none of the three would get an empty block. One of them is
    // enough to go on, so the scene info below may be null.
    if (scene.GetPoseCount() == 0 && !scene.GetSceneInfo() && !withCharacters)
        return;

    const KOza::WriteBlock block(context.File, "SceneGenericPersistence");
    if (withCharacters)
        WriteCharacterPose(context);
    WritePose(context);
    WriteSceneInfo(context.File, scene.GetSceneInfo());
}

} // namespace

KOzaWriterOza::KOzaWriterOza(KOzaSdkManager& manager, KOzaIO& frontEnd)
    : KOzaNativeWriter(manager, frontEnd, 5800) {
    FillSupportedVersionArray(kSupportedVersions);
}

void KOzaWriterOza::ConvertScene(KOzaScene& scene) {
    if (KOzaNode* root = scene.GetRootNode())
        root->BakePivots(mPivotFrameRate, true, true);
}

bool KOzaWriterOza::PreprocessScene(KOzaScene& scene) {
    ConvertScene(scene);
    using Renamer = KOzaSceneRenamer;
    // The member itself is changed, so the mode stays eToOza5 after this call.
    if (mRenamingMode == Renamer::eToOzaOfVersion)
        mRenamingMode = Renamer::eToOza5;
    // A mode of 0 stands for eToOzaExactly; other values are passed on as they are.
    Renamer(scene).RenameFor(mRenamingMode == 0 ? Renamer::eToOzaExactly
                                                : static_cast<Renamer::ERenamingMode>(mRenamingMode));
    return false;
}

bool KOzaWriterOza::PostprocessScene(KOzaScene&) { return true; }

bool KOzaWriterOza::WriteSections(KOzaWriteContext& context) {
    // In this order, no shape gets a name that a property has.
    const PropertyNames propertyNames(*context.Scene.GetRootNode());
    // Destroyed before propertyNames, so the changes are undone in the reverse of the order in
    // which they were made.
    const ShapeNames shapeNames(*context.Scene.GetRootNode());
    // Comes before the first block is written, since the blocks of this layout list what is
    // animated.
    FindAnimatedChannels(context);

    if (context.Options.GetOption(Options::kTextures))
        mClipCount = WriteMedia(context);
    // The order of the entries is the order of the sections. Constraints depend on the option for
    // characters here, while the version 6 writer also writes them for kConstraints alone.
    return WriteInOrder(context, {{kAlways, WriteCameraSwitcher},
                                  {kAlways, WriteModels},
                                  {kAlways, WritePassword},
                                  {Options::kAnimation, WriteAnimation},
                                  {Options::kGobos, WriteGobo},
                                  {Options::kCharacters, WriteCharacter},
                                  {kAlways, WriteSceneGenericPersistenceSection},
                                  {Options::kCharacters, WriteConstraints},
                                  {Options::kGlobalSettings, WriteGlobalSettings}});
}

} // namespace ozaplugins_200602
