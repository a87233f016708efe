/*
 * Writes the takes of a scene and prepares what that needs. WriteAnimation opens the block of all
 * takes, works out a stored name for each and hands all but "Default" to WriteTake, which leaves
 * out unselected ones and lets a TakeWriter store the channels of the animated objects.
 * KOzaTakeSpans fills in missing time spans only for as long as it lives, so it has to exist
 * around the write. FindAnimatedChannels fills the tables of the context and has to run before the
 * blocks that read them.
 */
#include "kbaselib/kname.h"
#include "kbaselib/ksdkvector.h"
#include "kobject/kprogress.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/nodes/kozatakenode.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/oza/kozatakeblocks.h"

#include <algorithm>
#include <utility>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

constexpr int kTitleDashes = 52;

/// Shininess as files before version 6 have it, up to the end of the scope.
class StoredShininess {
public:
    // A null curve is allowed: neither the constructor nor the destructor does anything then.
    explicit StoredShininess(KFCurve* curve) : mCurve(curve) {
        if (!curve)
            return;
        // Copied before the keys are scaled, so the destructor brings back the exact former values
        // instead of dividing by the factor, which could round.
        mFormer.CopyFrom(*curve);
        curve->KeyScaleValueAndTangeant(false, kStoredShininess);
    }
    ~StoredShininess() {
        if (mCurve)
            mCurve->CopyFrom(mFormer);
    }
    StoredShininess(const StoredShininess&) = delete;
    StoredShininess& operator=(const StoredShininess&) = delete;

private:
    // Not owned: the curve has to outlive this object.
    KFCurve* mCurve;
    KFCurve mFormer;
};

/// Writes the take nodes of one take.
class TakeWriter {
public:
    TakeWriter(KOzaWriteContext& context, const KString& takeName) : mContext(context), mTakeName(takeName) {}

    // Takes one progress step for each node below the root, each texture and each material, the
    // sum that WriteTake announces. When AdvanceProgress returns false the method ends without
    // touching the node it has just fetched, as that may be gone.
    void WriteNodeAnimation() {
        KOzaScene& scene = mContext.Scene;
        KOzaEntity& entity = *scene.GetEntity();
        const bool isBefore = mContext.IsBeforeVersion6();

        WriteTitle("Models animation");
        if (KOzaNode* switcher = scene.GetCameraSwitcher())
            WriteTakeNode(*switcher, "Model");
        KOzaNodeWalk walk(scene.GetRootNode());
        // The first node of the walk is dropped and gets no field; the announced total counts only
        // nodes below the root.
        walk.NextNode();
        while (KOzaNode* node = walk.NextNode()) {
            if (!mContext.AdvanceProgress())
                return;
            WriteTakeNode(*node, "Model");
        }
        if (!isBefore) {
            WriteTitle("Generic nodes animation");
            for (int i = 0; i < entity.GetGenericNodeCount(); ++i)
                WriteTakeNode(*entity.GetGenericNode(i), "GenericNode");
        }
        WriteTitle("Textures animation");
        for (int i = 0; i < entity.GetTextureCount(); ++i) {
            if (!mContext.AdvanceProgress())
                return;
            WriteTakeNode(*entity.GetTexture(i), "Texture");
        }
        WriteTitle("Materials animation");
        // Only this section has an empty comment below its title in version 6 files; WriteTitle
        // puts one above.
        if (!isBefore)
            mContext.File.WriteComments("");
        for (int i = 0; i < entity.GetMaterialCount(); ++i) {
            if (!mContext.AdvanceProgress())
                return;
            KOzaMaterial& material = *entity.GetMaterial(i);
            // For version 6 files the pointer stays null, so StoredShininess leaves the curve as
            // the scene has it.
            KOzaTakeNode* take = isBefore ? material.FindTakeNode(mTakeName) : nullptr;
            // Has a name so that it lasts through WriteTakeNode; the curve is restored at the end
            // of each pass.
            const StoredShininess shininess(take ? take->GetMaterialShininess() : nullptr);
            WriteTakeNode(material, "Material");
        }
        if (isBefore)
            return;
        WriteTitle("Constraints animation");
        for (int i = 0; i < scene.GetConstraintCount(); ++i)
            if (KOzaConstraint* constraint = scene.GetConstraint(i))
                WriteTakeNode(*constraint, "Constraint");
    }

private:
    void WriteTitle(const char* title) {
        if (!mContext.IsBeforeVersion6())
            mContext.File.WriteComments("");
        mContext.WriteTitle(title, kTitleDashes);
        if (mContext.IsBeforeVersion6())
            mContext.File.WriteComments("");
    }

    // An object without this take gets no field at all. Destructors run in reverse order, so the
    // block ends before the field that holds it.
    void WriteTakeNode(KOzaTakeNodeContainer& object, const char* fieldName) {
        const KOzaTakeNode* take = object.FindTakeNode(mTakeName);
        if (!take)
            return;
        KOza& file = mContext.File;
        const KOza::WriteField field(file, fieldName);
        file.FieldWriteC(object.GetName());
        const KOza::WriteBlock block(file);
        file.FieldWriteD("Version", 1.1);
        // Of each root that the visit hands over, the children are stored as channels, not the
        // root itself.
        take->VisitTree([&](KFCurveNode& root) {
            for (int i = 0; i < root.GetCount(); ++i)
                root.Get(i)->OzaStore(&file, false, true, true, "Channel", true, mContext.IsBeforeVersion6());
        });
    }

    KOzaWriteContext& mContext;
    // A reference: the caller's string has to outlive the writer.
    const KString& mTakeName;
};

// "Take 001" gives "Take_001.tak": each blank or tab becomes one underscore, and other characters
// stay.
KString GetTakeFileName(const KString& takeName) {
    KString name = takeName;
    std::replace_if(
        name.Buffer(), name.Buffer() + name.GetLen(), [](char c) { return c == ' ' || c == '\t'; }, '_');
    return name + ".tak";
}

// A span from 0 to 0 counts as not set, even if somebody chose it on purpose.
bool IsEmpty(const KTimeSpan& span) { return span.GetStart() == KTime(0) && span.GetStop() == KTime(0); }

/// The time from the first key of any node to the last, or the first second when there is none.
KTimeSpan GetSpan(const KOzaScene& scene, const KString& takeName) {
    // The limits start the wrong way round, so that any key replaces both. If no key is found,
    // start is still greater than stop, and the span becomes 0 to one second.
    KTime start = kPlusInfinity;
    KTime stop = kMinusInfinity;
    for (KOzaNode* node : {scene.GetCameraSwitcher(), scene.GetRootNode()})
        if (node)
            node->GetAnimationInterval(takeName, start, stop);
    return start > stop ? KTimeSpan(KTime(0), KTime(KTime::kTicksPerSecond)) : KTimeSpan(start, stop);
}

/// What the file calls the takes. Where quotes become apostrophes, two may have one name: the later gets a
/// number.
KSdkVector<KString> GetStoredNames(const KOza& file, const KArrayTemplate<KString*>& takeNames) {
    // Holds one entry for each take in the order of takeNames, so that WriteAnimation can use one
    // index for both.
    KSdkVector<KString> names;
    KNumberRenamingStrategy strategy;
    for (const KString* takeName : takeNames) {
        KName name(file.IsBinary() ? *takeName : KOza::GetASCIIText(*takeName));
        while (strategy.Rename(name)) {
        }
        names.push_back(name.GetCurrentName());
    }
    return names;
}

// The scene knows the take by name, while the file gets storedName, also as the base of its file
// name. Nothing is written for a take that is unselected or has no info.
void WriteTake(KOzaWriteContext& context, const KString& name, const KString& storedName) {
    KOzaScene& scene = context.Scene;
    const KOzaTakeInfo* known = std::as_const(scene).GetTakeInfo(name);
    if (!known || !known->mSelect)
        return;
    // Whoever hears of the progress may change it.
    const KOzaTakeInfo info = *known;

    KOzaEntity& entity = *scene.GetEntity();
    // With 10 nodes below the root, 3 textures and 2 materials, 15 steps are announced. This comes
    // before the field is opened, so a scene found incomplete here leaves no half-written take.
    if (!context.BeginProgress(KString("Storing take ") + name, scene.GetRootNode()->GetChildCount(true) +
                                                                    entity.GetTextureCount() +
                                                                    entity.GetMaterialCount()))
        return;
    TakeWriter writer(context, name);
    KOza& file = context.File;
    const KOza::WriteField field(file, "Take");
    file.FieldWriteC(storedName);
    const KOza::WriteBlock block(file);
    file.FieldWriteC("FileName", GetTakeFileName(storedName));

    file.FieldWriteTS("LocalTime", info.mLocalTimeSpan);
    file.FieldWriteTS("ReferenceTime", info.mReferenceTimeSpan);
    if (!info.mDescription.IsEmpty())
        file.FieldWriteC("Comments", info.mDescription);
    WriteThumbnail(context.File, info.GetTakeThumbnail());
    writer.WriteNodeAnimation();
    KGetGlobalProgress()->UpdateSection();
}

/// A channel with a component for each axis.
bool IsVectorAnimated(const KOzaTakeNodeContainer& object, const char* name) {
    // One animated axis is enough for the whole vector to count as animated.
    for (const char* component : {"X", "Y", "Z"})
        if (object.IsChannelAnimated(nullptr, name, component))
            return true;
    return false;
}

} // namespace

KOzaTakeSpans::KOzaTakeSpans(KOzaScene& scene) : mScene(scene) {
    KArrayTemplate<KString*> names;
    scene.FillTakeNameArray(names);
    for (const KString* name : names) {
        const KOzaTakeInfo* known = std::as_const(scene).GetTakeInfo(*name);
        KOzaTakeInfo info = known ? *known : KOzaTakeInfo();
        // A default info has no name yet, and the destructor finds the take by this one.
        info.mName = *name;
        const bool isComplete = !IsEmpty(info.mLocalTimeSpan) && !IsEmpty(info.mReferenceTimeSpan);
        if (*name == "Default" || !info.mSelect || isComplete)
            continue;
        // Has to be stored before the spans are filled in, or the destructor would restore the
        // computed ones.
        mFormerInfos.push_back(info);
        const KTimeSpan span = GetSpan(scene, *name);
        // Only an empty span is replaced: with a local span of 0 to 0 and a reference span of 1 to
        // 3 seconds, the latter stays.
        for (KTimeSpan* missing : {&info.mLocalTimeSpan, &info.mReferenceTimeSpan})
            if (IsEmpty(*missing))
                *missing = span;
        scene.SetTakeInfo(info);
    }
    DeleteAndClear(names);
}

KOzaTakeSpans::~KOzaTakeSpans() {
    for (const KOzaTakeInfo& former : mFormerInfos) {
        // Starts from the info as it is now and puts back just the two spans, so other changes
        // made in the meantime survive.
        const KOzaTakeInfo* known = std::as_const(mScene).GetTakeInfo(former.mName);
        KOzaTakeInfo info = known ? *known : former;
        info.mLocalTimeSpan = former.mLocalTimeSpan;
        info.mReferenceTimeSpan = former.mReferenceTimeSpan;
        mScene.SetTakeInfo(info);
    }
}

void WriteAnimation(KOzaWriteContext& context) {
    KOza& file = context.File;
    context.WriteTitle("Takes and animation section", kTitleDashes);
    file.WriteComments("");
    const KOza::WriteBlock takes(file, "Takes");
    KArrayTemplate<KString*> names;
    context.Scene.FillTakeNameArray(names);
    const KSdkVector<KString> storedNames = GetStoredNames(file, names);
    KString current = context.Scene.GetCurrentTakeName();
    for (int i = 0; i < names.GetCount(); ++i) {
        if (*names[i] == current) {
            current = storedNames[i];
            // Needed for more than speed: current now holds a stored name, which a later take may
            // bear in the scene. With takes A" and A', the first is stored as A', and going on
            // would match the second.
            break;
        }
    }
    file.FieldWriteC("Current", current);
    // Ends early when a listener has made the scene incomplete; the names are still deleted below.
    for (int i = 0; i < names.GetCount() && context.SceneWatch.IsComplete(); ++i)
        if (*names[i] != "Default")
            WriteTake(context, *names[i], storedNames[i]);
    DeleteAndClear(names);
}

void FindAnimatedChannels(KOzaWriteContext& context) {
    KOzaEntity& entity = *context.Scene.GetEntity();
    for (int i = 0; i < entity.GetTextureCount(); ++i) {
        const KOzaTexture& texture = *entity.GetTexture(i);
        // The values are assigned by position, so their order has to be that of the fields in
        // KOzaAnimatedTexture. The key is the address of the texture.
        context.AnimatedTextures[&texture] = {
            IsVectorAnimated(texture, "Translation"), IsVectorAnimated(texture, "Rotation"),
            IsVectorAnimated(texture, "Scaling"), texture.IsChannelAnimated(nullptr, nullptr, "Alpha")};
    }
    for (int i = 0; i < entity.GetMaterialCount(); ++i) {
        const KOzaMaterial& material = *entity.GetMaterial(i);
        context.AnimatedMaterials[&material] = {
            IsVectorAnimated(material, "Ambient"),
            IsVectorAnimated(material, "Diffuse"),
            IsVectorAnimated(material, "Specular"),
            IsVectorAnimated(material, "Emissive"),
            material.IsChannelAnimated(nullptr, nullptr, "Opacity"),
            material.IsChannelAnimated(nullptr, nullptr, "Shininess"),
            material.IsChannelAnimated(nullptr, nullptr, "Reflectivity"),
        };
    }
}

} // namespace ozaplugins_200602
