#include "kbaselib/kaddressmap.h"
#include "kbaselib/knamemap.h"
#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurveextrapolatedkeys.h"
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "kfcurve/kfcurvefiltertimeshiftandscale.h"
#include "kfcurve/kfcurveglobal.h"
#include "kfcurve/kfcurveplottedvalues.h"
#include "kfcurve/kfcurvesteps.h"
#include "kobject/kprogress.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/geometry/kozageometry.h"
#include "ozafilesdk/io/kozareader.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozatakenode.h"
#include "ozafilesdk/oza/kozasummary.h"
#include "ozafilesdk/oza/kozatakeblocks.h"

#include <algorithm>
#include <map>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

/// The time warps of one take, known to the curve library by their numbers up to the end of the scope.
class TimeWarps {
public:
    explicit TimeWarps(KOza& file) {
        if (const KOza::ReadBlock block{file, "TimeWarps"}) {
            while (const KOza::ReadField warp{file, "TW"}) {
                const int number = file.FieldReadI();
                const KOza::ReadBlock content{file};
                if (KFCurveNode* node = content ? KFCurveNodeCreate(&file, false, false) : nullptr)
                    Add(node, number);
            }
        }
        KFCurve_SetTWSet(&mNumbers);
    }
    ~TimeWarps() {
        KFCurve_SetTWSet(nullptr);
        for (KFCurveNode* node : mNodes)
            node->Release();
    }
    TimeWarps(const TimeWarps&) = delete;
    TimeWarps& operator=(const TimeWarps&) = delete;

private:
    /// Of warps with one number, the first counts.
    void Add(KFCurveNode* node, int number) {
        node->Retain();
        mNodes.Add(node);
        if (mKnown.FindEqual(static_cast<std::uintptr_t>(number)))
            return;
        mKnown.Add(static_cast<std::uintptr_t>(number), 1);
        mNumbers.Add(reinterpret_cast<std::uintptr_t>(node), number);
    }

    KSet mNumbers;
    KSet mKnown;
    /// Kept although no channel may use them.
    KArrayTemplate<KFCurveNode*> mNodes;
};

/// Whether a node plays as a whole, as a vector or a number does: its children are members of its value.
bool IsChannel(KFCurveNode& node) { return node.GetParent() && GetPlottedValueCount(node) > 0; }

KTimeSpan GetKeySpan(const KFCurve& curve) {
    return {curve.KeyGetTime(0), curve.KeyGetTime(curve.KeyGetCount() - 1)};
}

/// The same, and as far as the curve repeats its keys or keeps its slope.
KTimeSpan GetMovingSpan(const KFCurve& curve) {
    // Whoever asks for more repetitions means endless ones.
    constexpr unsigned mostCounted = 100;
    const KTimeSpan keys = GetKeySpan(curve);
    const std::uint64_t length = GetTicksBetween(keys.GetStart(), keys.GetStop());
    const auto getReach = [&](unsigned type, unsigned count) {
        std::int64_t reach = 0;
        if (GoesOn(type, count) && length > 0 &&
            (count > mostCounted || __builtin_mul_overflow(length, count, &reach)))
            return kPlusInfinity.GetTicks();
        return reach;
    };
    const KTime before(-getReach(curve.GetPreExtrapolation(), curve.GetPreExtrapolationCount()));
    const KTime behind(getReach(curve.GetPostExtrapolation(), curve.GetPostExtrapolationCount()));
    return {AddSaturated(keys.GetStart(), before), AddSaturated(keys.GetStop(), behind)};
}

/// The keyed curves that say when something happens: those of nodes with all their layers, but in place of
/// what plays under a time warp the curves of the warp.
class TimeCurves {
public:
    /// A channel's own time warp takes the place of those above it. What its parts have, layers and members,
    /// comes on top.
    void Add(KFCurveNode& node, bool isWarped = false, bool isPart = false) {
        const bool hasParts = isPart || IsChannel(node);
        for (KFCurveNode* layer = &node; layer; layer = layer->LayerGet()) {
            if (KFCurveNode* warp = layer->TimeWarpGet()) {
                if (isWarped && (isPart || layer != &node))
                    mWarpedTwice.push_back(layer);
                else
                    AddTimeWarp(*warp);
                // The layers above play under it, too.
                isWarped = true;
            }
            if (KFCurve* curve = layer->FCurveGet(); curve && curve->KeyGetCount() > 0 && !isWarped)
                mCurves.push_back(curve);
            for (int i = 0; i < layer->GetCount(); ++i)
                Add(*layer->Get(i), isWarped, hasParts || layer != &node);
        }
    }

    /// All their spans together; from plus to minus infinity when there are no keys.
    KTimeSpan GetSpan(KTimeSpan (&getSpan)(const KFCurve&) = GetKeySpan) const {
        KTime start = kPlusInfinity;
        KTime stop = kMinusInfinity;
        for (const KFCurve* curve : mCurves) {
            const KTimeSpan span = getSpan(*curve);
            start = std::min(start, span.GetStart());
            stop = std::max(stop, span.GetStop());
        }
        return {start, stop};
    }

    /// One of those that move, when all of these have the same cycle.
    const KFCurve* GetCommonCycle() const {
        const KFCurve* common = nullptr;
        for (const KFCurve* curve : mCurves) {
            if (curve->KeyGetCount() < 2)
                continue;
            if (!common)
                common = curve;
            if (!HaveSameCycle(*curve, *common))
                return nullptr;
        }
        return common;
    }

    void Shift(KTime offset) {
        // A time warp that moves for one channel may stay for the part of another.
        KAddressMap<KFCurveNode, KFCurveNode*> copies;
        for (KFCurveNode* node : mWarpedTwice) {
            KFCurveNode* warp = node->TimeWarpGet();
            if (!mTimeWarps.Contains(warp))
                continue;
            if (!copies.Contains(warp))
                copies.Set(warp, warp->Copy());
            node->TimeWarpSet(copies.Find(warp));
        }

        KFCurveFilterTimeShiftAndScale filter;
        filter.SetShift(offset);
        for (KFCurve* curve : mCurves)
            filter.Apply(*curve);
    }

private:
    /// Many channels may share one.
    void AddTimeWarp(KFCurveNode& warp) {
        if (mTimeWarps.Contains(&warp))
            return;
        mTimeWarps.Set(&warp);
        Add(warp);
    }

    KSdkVector<KFCurve*> mCurves;
    KAddressMap<KFCurveNode> mTimeWarps;
    KSdkVector<KFCurveNode*> mWarpedTwice;
};

// Merging of layers and time warps into the curves.

/// Keys for what a channel shows with its layers and time warps: one a period, and one at the end of the
/// span. Without a span, the values that it always has.
std::unique_ptr<KFCurveNode> Plot(KFCurveNode& channel, const KTimeSpan& span) {
    std::unique_ptr<KFCurveNode> plot(channel.CloneTemplate(false, false, true, -1));
    if (!plot)
        return nullptr;
    double values[KFCurveNode::kMaxLayeredValues] = {};
    int hint = 0;
    const auto evaluate = [&](KTime time) {
        KFCurveLayerChain(channel, channel.GetWarpedTime(time, false), &hint).Compose(values);
    };
    if (span.GetStart() > span.GetStop()) {
        evaluate(KTime(0));
        plot->SetValue(values);
        return plot;
    }

    // Layers and quaternions answer any of the angles that mean a rotation.
    const bool hasAnyAngles =
        channel.GetLayerType() == KFCL_EULER_XYZ && (channel.LayerGet() || channel.GetUseQuaternion());
    const KTime start = span.GetStart(), stop = span.GetStop(), period = KFCURVE_GetPlotPeriod();
    KSdkVector<KTime> times =
        GetSampleTimes(channel, start, stop, period, GetSampleCount(start, stop, period));
    if (times.back() < stop)
        times.push_back(stop);
    KSdkVector<std::unique_ptr<KFCurve>> copies;
    AddStepTimes(times, GetCurvesInSpan(channel, -1, span, copies), period);
    for (const KTime time : times) {
        evaluate(time);
        plot->KeyAppend(time, values, hasAnyAngles);
    }
    for (int i = 0; i < GetPlottedValueCount(*plot); ++i)
        KeepSteps(*GetValueCurve(*plot, i), GetCurvesInSpan(channel, hasAnyAngles ? -1 : i, span, copies),
                  period);
    return plot;
}

/// Gives a channel curves that show the same without layers and time warps. Where keys can't tell all of it,
/// such as repetitions of different lengths without end, it stays as it is.
void MergeChannel(KFCurveNode& channel) {
    TimeCurves curves;
    curves.Add(channel);
    const KFCurve* cycle = curves.GetCommonCycle();
    const KTimeSpan span = cycle ? GetKeySpan(*cycle) : curves.GetSpan(GetMovingSpan);
    const int valueCount = GetPlottedValueCount(channel);
    const std::int64_t keyCount =
        std::int64_t(valueCount) * GetSampleCount(span.GetStart(), span.GetStop(), KFCURVE_GetPlotPeriod());
    if (span.GetStart() <= span.GetStop() && (keyCount == 0 || !HasMemoryToEdit(2 * keyCount)))
        return;
    const std::unique_ptr<KFCurveNode> plot = Plot(channel, span);
    if (!plot)
        return;

    // The cycle may be that of a curve that is replaced.
    for (int i = 0; i < valueCount; ++i) {
        const KFCurve& curve = *GetValueCurve(channel, i);
        KFCurve& plotted = *GetValueCurve(*plot, i);
        plotted.SetColor(curve.GetColor());
        if (plotted.KeyGetCount() > 0)
            plotted.SetValue(curve.GetValue());
        if (cycle)
            CopyExtrapolation(plotted, *cycle);
    }
    for (int i = 0; i < valueCount; ++i) {
        GetValueCurve(channel, i)->CopyFrom(*GetValueCurve(*plot, i));
        for (KFCurveNode* node : {GetValueNode(channel, i), &channel}) {
            node->LayerSet(nullptr, true);
            node->TimeWarpSet(nullptr);
        }
    }
    KFCURVE_ApplyRotationFilter(&channel, kMinusInfinity, kPlusInfinity);
    if (KFCURVE_GetUseConstantKeyReducer()) {
        KFCurveFilterConstantKeyReducer reducer;
        reducer.Apply(channel, true);
    }
}

/// Channels without a time warp play under the last one above them.
void MergeLayersAndTimeWarps(KFCurveNode& node, KFCurveNode* warpAbove = nullptr) {
    KFCurveNode* warp = node.TimeWarpGet() ? node.TimeWarpGet() : warpAbove;
    if (!IsChannel(node)) {
        for (int i = 0; i < node.GetCount(); ++i)
            MergeLayersAndTimeWarps(*node.Get(i), warp);
        node.TimeWarpSet(nullptr);
        return;
    }
    node.TimeWarpSet(warp);
    bool isPlain = !node.LayerGet() && !warp;
    for (int i = 0; i < node.GetCount(); ++i)
        isPlain &= !node.Get(i)->LayerGet() && !node.Get(i)->TimeWarpGet();
    if (!isPlain)
        MergeChannel(node);
}

/// What the take nodes of a file name, apart from what the entity finds fast.
struct AnimatedNames {
    explicit AnimatedNames(KOzaScene& scene) : Nodes(*scene.GetRootNode()) {
        for (int i = 0; i < scene.GetConstraintCount(); ++i)
            if (KOzaConstraint* constraint = scene.GetConstraint(i))
                Constraints.Add(constraint->GetName(), constraint, constraint->GetPropertyHandler());
    }
    KOzaNodeNames Nodes;
    KWeakNameMap<KOzaConstraint> Constraints;
};

KOzaTakeNodeContainer* GetAnimatedObject(const HdlKPlug& handler) {
    return static_cast<KOzaTakeNodeContainer*>(GetKOzaObjectOf(handler.GetPlug()));
}

/// What the default takes were before the file's takes were read into them.
class FormerDefaultTakes {
public:
    /// Call it before a take is read into the default take.
    void Keep(KOzaTakeNodeContainer& object) {
        mTakes.try_emplace(&object, object.GetPropertyHandler(), *object.GetDefaultTakeNode());
    }
    /// Null while the object still has it.
    const KOzaTakeNode* Find(const KOzaTakeNodeContainer& object) const {
        const auto found = mTakes.find(&object);
        return found == mTakes.end() ? nullptr : &found->second.Take;
    }

    /// Where an object lacks a take, it plays its default take. That is to be the former one.
    void AddMissing(const char* takeName) const {
        for (const auto& [key, former] : mTakes) {
            // The driver reports it.
            if (OzaSdkIsMemoryLow())
                return;
            KOzaTakeNodeContainer* object = GetAnimatedObject(former.Handler);
            const bool isMissing = object && !object->FindTakeNode(takeName);
            if (KOzaTakeNode* take = isMissing ? object->CreateTakeNode(takeName) : nullptr)
                take->CopyTree(former.Take);
        }
    }

private:
    struct Former {
        Former(KPlug* handler, const KOzaTakeNode& take) : Handler(handler), Take(take) {}
        HdlKPlug Handler;
        KOzaTakeNode Take;
    };
    using Entry = std::pair<const KOzaTakeNodeContainer* const, Former>;
    std::map<const KOzaTakeNodeContainer*, Former, std::less<>, KSdkAllocator<Entry>> mTakes;
};

/// Reads one take into the objects of the scene.
class TakeReader {
public:
    TakeReader(KOzaReadContext& context, const AnimatedNames& names, FormerDefaultTakes& formerTakes,
               KOzaTakeInfo& info)
        : mContext(context), mNames(names), mFormerTakes(formerTakes), mInfo(info) {}

    /// From its block or, when that holds nothing, from the file of its own that it names.
    bool Read() {
        KOza& file = mContext.File;
        if (const KString takeFileName = FindTakeFileName(file); !takeFileName.IsEmpty()) {
            KOza takeFile;
            if (OpenTakeFile(takeFile, file, takeFileName)) {
                ReadNodeAnimation(takeFile);
                takeFile.ProjectClose();
                Shift();
                return true;
            }
            // Old files have it nowhere else.
            if (!file.IsNewFormat())
                return Fail(takeFile, takeFileName);
        }
        ReadNodeAnimation(file);
        Shift();
        return true;
    }

private:
    bool Fail(KOza& takeFile, const char* name) {
        const int error = takeFile.GetLastErrorID();
        const int id = error == kOzaErrorCorrupted ? KOzaReader::eFileCorrupted
                       : error == kOzaErrorNotOpened || error == kOzaErrorNone
                           ? KOzaReader::eFileNotOpened
                           : KOzaReader::eUnidentifiedError;
        const char* reason = error == kOzaErrorNone ? "File not opened" : takeFile.GetLastErrorString();
        mContext.Error.SetLastError(id, KString(reason) + ": " + name);
        return false;
    }

    const char* GetTakeName() const { return mInfo.mImportName.IsEmpty() ? mInfo.mName : mInfo.mImportName; }

    KOzaTakeNodeContainer* FindObject(const char* kind, const KString& name) {
        KOzaEntity& entity = *mContext.Scene.GetEntity();
        if (std::strcmp(kind, "Model") == 0)
            return name == "Camera Switcher" || name == "Model::Camera Switcher"
                       ? mContext.Scene.GetCameraSwitcher()
                       : mNames.Nodes.Find(name);
        if (std::strcmp(kind, "GenericNode") == 0)
            return entity.GetGenericNode(name);
        if (std::strcmp(kind, "Texture") == 0)
            return entity.GetTexture(name);
        if (std::strcmp(kind, "Material") == 0)
            return entity.GetMaterial(name);
        return mNames.Constraints.Find(name);
    }

    void ReadNodeAnimation(KOza& file) {
        const TimeWarps timeWarps(file);
        mInfo.SetTakeThumbnail(ReadThumbnail(mContext.File, mContext.Manager));
        int steps = 0;
        for (const char* kind : {"Model", "Texture", "Material"})
            steps += file.FieldGetInstanceCount(kind);
        mContext.FrontEnd.ProgressUpdate(nullptr, KString("Retrieving take ") + GetTakeName(), nullptr, 0);

        int step = 0;
        for (const char* kind : kAnimatedKinds) {
            while (const KOza::ReadField field{file, kind}) {
                if (step < steps)
                    mContext.FrontEnd.ProgressUpdate(nullptr, nullptr, nullptr, step++ * 100.0F / steps);
                KOzaTakeNodeContainer* object = FindObject(kind, KString(file.FieldReadC()));
                const KOza::ReadBlock content{file};
                if (object)
                    ReadObject(file, *object, static_cast<bool>(content), kind);
                // The driver reports it.
                if (OzaSdkIsMemoryLow())
                    return;
            }
        }
    }

    void ReadObject(KOza& file, KOzaTakeNodeContainer& object, bool hasContent, const char* kind) {
        KOzaTakeNode* take = object.FindTakeNode(GetTakeName());
        const bool isNew = !take;
        if (isNew)
            take = object.CreateTakeNode(GetTakeName());
        if (!take)
            return;
        // Whoever hears of values in the default take may destroy the object, so it is bound when all are
        // there.
        const KPlugWatch watch(object.GetPropertyHandler());
        const bool isDefaultTake = take == object.GetDefaultTakeNode();
        if (isDefaultTake)
            object.UnregisterAllDefaultTakeCallback();
        // Files may name an object twice in one take.
        if (!mBegunTakes.Contains(take)) {
            mBegunTakes.Set(take);
            (IsAside(kind) ? mObjectsAside : mObjects).push_back(object.GetPropertyHandler());
            BeginTake(object, *take, isNew);
        }
        if (hasContent)
            ReadChannels(file, object, *take, kind);
        if (isDefaultTake && watch.IsAlive())
            object.BindDefaultTake();
    }

    /// Every take begins as the default take was before any was read.
    void BeginTake(KOzaTakeNodeContainer& object, KOzaTakeNode& take, bool isNew) {
        const KOzaTakeNode* former = mFormerTakes.Find(object);
        const KOzaTakeNode* initial = former ? former : object.GetDefaultTakeNode();
        if (&take != initial && (former || !isNew))
            take.CopyTree(*initial);
        if (&take == object.GetDefaultTakeNode() && mContext.Options.mTakeInfos.GetCount() > 1)
            mFormerTakes.Keep(object);
    }

    /// Generic nodes and constraints do not tell when a take starts, and keep their layers and time warps.
    static bool IsAside(const char* kind) {
        return std::strcmp(kind, "GenericNode") == 0 || std::strcmp(kind, "Constraint") == 0;
    }

    void ReadChannels(KOza& file, KOzaTakeNodeContainer& object, KOzaTakeNode& take, const char* kind) {
        KFCurveNode* root = take.GetKFCurveNode();
        const bool isNode = std::strcmp(kind, "Model") == 0;
        const bool hasPercent =
            mContext.IsBeforeVersion6() && std::strcmp(kind, "Material") == 0 && IsShininessInPercent(file);
        while (const KFCurveNode* channel = KFCurveNodeCreate(&file, root, false, true, false)) {
            KFCurve* shininess = hasPercent ? take.GetMaterialShininess() : nullptr;
            if (shininess && channel->FCurveGet() == shininess)
                shininess->KeyScaleValueAndTangeant(false, 1 / kStoredShininess);
        }
        if (!IsAside(kind) && mContext.Options.GetOption(KStreamOptionsOza::kMergeLayersAndTimeWarps)) {
            if (isNode)
                SetRotationOrder(static_cast<const KOzaNode&>(object), take);
            MergeLayersAndTimeWarps(*root);
        }
        // In the default take this binds the shapes, so it comes last.
        if (mContext.IsBeforeVersion6() && isNode)
            if (KOzaGeometry* geometry = static_cast<KOzaNode&>(object).GetGeometry())
                geometry->CleanShapeChannels(&take);
    }

    /// Layers and quaternions put rotations together, and not single angles.
    static void SetRotationOrder(const KOzaNode& node, const KOzaTakeNode& take) {
        if (KFCurveNode* rotation = take.FindTransformChannel("R"))
            rotation->SetRotationOrder(node.GetKVTransform().GetAngleOrder().mOrder);
    }

    void AddTimeCurves(const KSdkVector<HdlKPlug>& objects, TimeCurves& curves) const {
        for (const HdlKPlug& handler : objects) {
            const KOzaTakeNodeContainer* object = GetAnimatedObject(handler);
            if (const KOzaTakeNode* take = object ? object->FindTakeNode(GetTakeName()) : nullptr)
                curves.Add(*take->GetKFCurveNode());
        }
    }

    /// Moves the animation by the import offset, or so that it starts there.
    void Shift() {
        KTime offset = mInfo.mImportOffset;
        const bool isRelative = mInfo.mImportOffsetType == KOzaTakeInfo::eRelative;
        if (isRelative && offset == KTime(0))
            return;
        TimeCurves curves;
        AddTimeCurves(mObjects, curves);
        if (!isRelative) {
            const KTimeSpan span = curves.GetSpan();
            if (span.GetStart() > span.GetStop())
                return;
            offset = AddSaturated(offset, KTime(-span.GetStart().GetTicks()));
        }
        if (offset == KTime(0))
            return;

        // The others have to stay in step.
        AddTimeCurves(mObjectsAside, curves);
        curves.Shift(offset);
        // Without a span, the take is played from its first key to its last.
        if (KTimeSpan& span = mInfo.mLocalTimeSpan; span != KTimeSpan())
            span = {AddSaturated(span.GetStart(), offset), AddSaturated(span.GetStop(), offset)};
    }

    KOzaReadContext& mContext;
    const AnimatedNames& mNames;
    FormerDefaultTakes& mFormerTakes;
    KOzaTakeInfo& mInfo;
    /// Those that hold what this take has brought so far.
    KAddressMap<KOzaTakeNode> mBegunTakes;
    KSdkVector<HdlKPlug> mObjects;
    KSdkVector<HdlKPlug> mObjectsAside;
};

/// Gives a take to what files do not list in it: the scene's root and, before version 6, constraints.
void CompleteTake(KOzaScene& scene, const char* name) {
    const auto complete = [name](KOzaTakeNodeContainer* object) {
        // The driver reports a lack of memory.
        if (object && !OzaSdkIsMemoryLow() && !object->FindTakeNode(name))
            object->CreateTakeNode(name);
    };
    complete(scene.GetRootNode());
    for (int i = 0; i < scene.GetConstraintCount(); ++i)
        complete(scene.GetConstraint(i));
}

} // namespace

bool ReadAnimation(KOzaReadContext& context) {
    KOza& file = context.File;
    KOzaScene& scene = context.Scene;
    bool isRead = true;
    if (const KOza::ReadBlock takes{file, "Takes"}) {
        const AnimatedNames names(scene);
        FormerDefaultTakes formerTakes;
        KSdkVector<KString> takeNames;
        KNameMap<KOzaTakeInfo> infos(true);
        for (KOzaTakeInfo* info : context.Options.mTakeInfos)
            infos.Add(info->mName, info);
        while (const KOza::ReadField take{file, "Take"}) {
            const KString name = file.FieldReadC();
            KOzaTakeInfo* found = infos.Find(name);
            // Another take of that name has a description of its own.
            infos.Remove(name);
            if (name.IsEmpty() || !found || !found->mSelect)
                continue;
            const KOza::ReadBlock content{file};
            if (!content)
                continue;

            KOzaTakeInfo& info = *found;
            if (TakeReader(context, names, formerTakes, info).Read()) {
                // In the scene, the take has its new name only.
                KOzaTakeInfo sceneInfo = info;
                if (!info.mImportName.IsEmpty())
                    sceneInfo.mName = info.mImportName;
                // A scene has the takes of its objects. One in which nothing moves has its span all the same.
                if (!scene.SetTakeInfo(sceneInfo)) {
                    scene.GetRootNode()->CreateTakeNode(sceneInfo.mName);
                    scene.SetTakeInfo(sceneInfo);
                }
                takeNames.push_back(sceneInfo.mName);
            } else
                isRead = false;
            // The driver reports it.
            if (OzaSdkIsMemoryLow())
                return isRead;
            KGetGlobalProgress()->UpdateSection();
        }
        for (const KString& name : takeNames) {
            formerTakes.AddMissing(name);
            CompleteTake(scene, name);
        }
    }

    // The current take is known by its name in the file.
    KString current = context.Options.mCurrentTakeName;
    for (const KOzaTakeInfo* info : context.Options.mTakeInfos)
        if (info->mName == current && !info->mImportName.IsEmpty()) {
            current = info->mImportName;
            break;
        }
    // The deformers of skins have no takes; they go when the file is read.
    if (!scene.SetCurrentTake(scene.GetTakeInfo(current) ? current.ToChars() : "Default"))
        scene.GetError().ClearLastError();
    return isRead;
}

} // namespace ozaplugins_200602
