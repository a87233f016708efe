#include "kbaselib/knamemap.h"
#include "kbaselib/ksdkvector.h"
#include "kfcurve/kfcurvedistances.h"
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "kfcurve/kfcurvefiltertimeshiftandscale.h"
#include "kfcurve/kfcurveglobal.h"
#include "kfcurve/kfcurveplotting.h"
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

/// The keyed curves that say when something happens: those of nodes with all their layers, but in place of
/// what plays under a time warp the curves of the warp.
class TimeCurves {
public:
    /// A node's own time warp takes the place of those above it.
    void Add(KFCurveNode& node, bool isWarped = false) {
        for (KFCurveNode* layer = &node; layer; layer = layer->LayerGet()) {
            // The layers above play under it, too, with their own time warps.
            KFCurveNode* warp = layer->TimeWarpGet();
            if (warp && (layer == &node || !isWarped)) {
                AddTimeWarp(*warp);
                isWarped = true;
            }
            if (KFCurve* curve = layer->FCurveGet(); curve && curve->KeyGetCount() > 0 && !isWarped)
                mCurves.push_back(curve);
            for (int i = 0; i < layer->GetCount(); ++i)
                Add(*layer->Get(i), isWarped);
        }
    }

    /// From plus to minus infinity when there are no keys.
    KTimeSpan GetSpan() const {
        KTime start = kPlusInfinity;
        KTime stop = kMinusInfinity;
        for (const KFCurve* curve : mCurves) {
            start = std::min(start, curve->KeyGetTime(0));
            stop = std::max(stop, curve->KeyGetTime(curve->KeyGetCount() - 1));
        }
        return {start, stop};
    }

    void Shift(KTime offset) {
        KFCurveFilterTimeShiftAndScale filter;
        filter.SetShift(offset);
        for (KFCurve* curve : mCurves)
            filter.Apply(*curve);
    }

private:
    /// Many channels may share one.
    void AddTimeWarp(KFCurveNode& warp) {
        const auto key = reinterpret_cast<std::uintptr_t>(&warp);
        if (mTimeWarps.FindEqual(key))
            return;
        mTimeWarps.Add(key, 1);
        Add(warp);
    }

    KSdkVector<KFCurve*> mCurves;
    KSet mTimeWarps;
};

void RemoveAnimation(KFCurveNode& node) {
    node.LayerSet(nullptr, true);
    node.TimeWarpSet(nullptr);
    if (KFCurve* curve = node.FCurveGet(); curve && curve->KeyGetCount() > 0)
        curve->KeyClear();
    for (int i = 0; i < node.GetCount(); ++i)
        RemoveAnimation(*node.Get(i));
}

// Merging of time warps and layers into the curves.

/// The number of samples that a warped curve takes; 0 for too many.
int CountSamples(const KFCurve& warp) {
    return GetSampleCount(warp.KeyGetTime(0), warp.KeyGetTime(warp.KeyGetCount() - 1),
                          KFCURVE_GetPlotPeriod());
}

/// Warps with a single key change nothing.
bool IsWarping(const KFCurveNode* warp) {
    return warp && warp->FCurveGet() && warp->FCurveGet()->KeyGetCount() > 1;
}

/// What the curve shows when the warp tells its time: a new key for each period of the warp.
void ApplyTimeWarp(KFCurve& curve, const KFCurve& warp) {
    if (curve.KeyGetCount() < 2)
        return;
    const KTime period = KFCURVE_GetPlotPeriod();
    const KTime stop = warp.KeyGetTime(warp.KeyGetCount() - 1);
    const int count = CountSamples(warp);

    KFCurve warped;
    warped.SetColor(curve.GetColor());
    warped.SetValue(curve.GetValue());
    warped.KeyModifyBegin(count);
    KTime time = warp.KeyGetTime(0);
    for (int i = 0; i < count && time < stop; ++i, time = time + period) {
        KTime warpedTime;
        warpedTime.SetSecondDouble(warp.Evaluate(time));
        warped.KeyAppendFast(time, curve.Evaluate(warpedTime));
    }
    warped.KeyModifyEnd();
    if (warped.KeyGetCount() > 0)
        curve.CopyFrom(warped);
}

/// False when the layers cannot be sampled; they then stay, under the warp.
bool MergeLayers(KFCurveNode& node, KFCurveNode* warp) {
    // The plot takes the warp from the node.
    node.TimeWarpSet(warp);
    TimeCurves curves;
    curves.Add(node);
    const KTimeSpan span = curves.GetSpan();
    constexpr unsigned kReplaceCurves = 16;
    if (KFCurve_PlotInLayers(&node, nullptr, 0, kReplaceCurves, span.GetStart(), span.GetStop(),
                             KFCURVE_GetPlotPeriod(), nullptr, nullptr, true, nullptr) != 1)
        return false;
    node.LayerSet(nullptr, true);
    return true;
}

void MergeLayerAndTimeWarp(KFCurveNode& node, KFCurveNode* inheritedWarp) {
    KFCurveNode* warp = node.TimeWarpGet() ? node.TimeWarpGet() : inheritedWarp;
    if (IsWarping(warp) && CountSamples(*warp->FCurveGet()) == 0)
        return;
    bool isMerged = false;
    // Quaternions turn all angles at once, too.
    if (node.LayerGet() || (node.GetUseQuaternion() && IsWarping(warp)))
        isMerged = MergeLayers(node, warp);
    else {
        if (IsWarping(warp) && node.FCurveGet())
            ApplyTimeWarp(*node.FCurveGet(), *warp->FCurveGet());
        isMerged = warp != nullptr;
        for (int i = 0; i < node.GetCount(); ++i)
            MergeLayerAndTimeWarp(*node.Get(i), warp);
    }
    if (!isMerged)
        return;
    node.TimeWarpSet(nullptr);
    KFCURVE_ApplyRotationFilter(&node, kMinusInfinity, kPlusInfinity);
    if (KFCURVE_GetUseConstantKeyReducer()) {
        KFCurveFilterConstantKeyReducer reducer;
        reducer.Apply(node, true);
    }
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

/// Reads one take into the objects of the scene.
class TakeReader {
public:
    TakeReader(KOzaReadContext& context, const AnimatedNames& names, KOzaTakeInfo& info)
        : mContext(context), mNames(names), mInfo(info) {}

    /// From the file of the take's own that it names, or else from its block.
    bool Read() {
        KOza& file = mContext.File;
        KString takeFileName;
        if (const KOza::ReadField field{file, "FileName"})
            takeFileName = file.FieldReadC();
        if (!takeFileName.IsEmpty()) {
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
        for (const char* kind : {"Model", "GenericNode", "Texture", "Material", "Constraint"}) {
            while (const KOza::ReadField field{file, kind}) {
                if (step < steps)
                    mContext.FrontEnd.ProgressUpdate(nullptr, nullptr, nullptr, step++ * 100.0F / steps);
                KOzaTakeNodeContainer* object = FindObject(kind, KString(file.FieldReadC()));
                const KOza::ReadBlock content{file};
                if (object)
                    ReadObject(file, *object, static_cast<bool>(content), kind);
            }
        }
    }

    void ReadObject(KOza& file, KOzaTakeNodeContainer& object, bool hasContent, const char* kind) {
        object.CreateTakeNode(GetTakeName());
        KOzaTakeNode* take = FindTake(object);
        if (!take)
            return;
        // Whoever hears of values in the default take may destroy the object, so it is bound when all are
        // there.
        const KPlugWatch watch(object.GetPropertyHandler());
        const bool isDefaultTake = take == object.GetDefaultTakeNode();
        if (isDefaultTake)
            object.UnregisterAllDefaultTakeCallback();
        // It began as a copy of the default take, or is that of another take with its name. Files may name an
        // object twice in one take.
        const auto key = reinterpret_cast<std::uintptr_t>(take);
        if (!mBegunTakes.FindEqual(key))
            RemoveAnimation(*take->GetKFCurveNode());
        mBegunTakes.Add(key, 1);
        if (hasContent)
            ReadChannels(file, object, *take, kind);
        if (isDefaultTake && watch.IsAlive())
            object.BindDefaultTake();
    }

    void ReadChannels(KOza& file, KOzaTakeNodeContainer& object, KOzaTakeNode& take, const char* kind) {
        KFCurveNode* root = take.GetKFCurveNode();
        while (KFCurveNodeCreate(&file, root, false, true, false)) {
        }
        const bool isNode = std::strcmp(kind, "Model") == 0;
        if (mContext.IsBeforeVersion6() && std::strcmp(kind, "Material") == 0)
            if (KFCurve* shininess = take.GetMaterialShininess(); shininess && IsShininessInPercent(file))
                shininess->KeyScaleValueAndTangeant(false, 1 / kStoredShininess);
        const bool canMerge = std::strcmp(kind, "GenericNode") != 0 && std::strcmp(kind, "Constraint") != 0;
        if (canMerge && mContext.Options.GetOption(KStreamOptionsOza::kMergeLayersAndTimeWarps)) {
            if (isNode)
                SetRotationOrder(static_cast<const KOzaNode&>(object), take);
            MergeLayerAndTimeWarp(*root, nullptr);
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

    /// The last take is the one that was made last.
    KOzaTakeNode* FindTake(const KOzaTakeNodeContainer& object) const {
        for (int i = object.GetTakeNodeCount() - 1; i >= 0; --i)
            if (std::strcmp(object.GetTakeNodeName(i), GetTakeName()) == 0)
                return object.GetTakeNode(i);
        return nullptr;
    }

    void AddTake(const KOzaTakeNodeContainer* object, TimeCurves& curves) const {
        if (const KOzaTakeNode* take = object ? FindTake(*object) : nullptr)
            curves.Add(*take->GetKFCurveNode());
    }

    /// Those that tell when the take starts.
    TimeCurves GetTimeCurves() const {
        KOzaEntity& entity = *mContext.Scene.GetEntity();
        TimeCurves curves;
        AddTake(mContext.Scene.GetCameraSwitcher(), curves);
        for (int i = 0; i < entity.GetNodeCount(); ++i)
            AddTake(entity.GetNode(i), curves);
        for (int i = 0; i < entity.GetMaterialCount(); ++i)
            AddTake(entity.GetMaterial(i), curves);
        for (int i = 0; i < entity.GetTextureCount(); ++i)
            AddTake(entity.GetTexture(i), curves);
        return curves;
    }

    /// Moves the animation by the import offset, or so that it starts there.
    void Shift() {
        KTime offset = mInfo.mImportOffset;
        const bool isRelative = mInfo.mImportOffsetType == KOzaTakeInfo::eRelative;
        if (isRelative && offset == KTime(0))
            return;
        TimeCurves curves = GetTimeCurves();
        if (!isRelative) {
            const KTimeSpan span = curves.GetSpan();
            if (span.GetStart() > span.GetStop())
                return;
            offset = AddSaturated(offset, KTime(-span.GetStart().GetTicks()));
        }
        if (offset == KTime(0))
            return;

        // The others have to stay in step.
        KOzaScene& scene = mContext.Scene;
        for (int i = 0; i < scene.GetGenericNodeCount(); ++i)
            AddTake(scene.GetGenericNode(i), curves);
        for (int i = 0; i < scene.GetConstraintCount(); ++i)
            AddTake(scene.GetConstraint(i), curves);
        curves.Shift(offset);
        mInfo.mLocalTimeSpan.Set(AddSaturated(mInfo.mLocalTimeSpan.GetStart(), offset),
                                 AddSaturated(mInfo.mLocalTimeSpan.GetStop(), offset));
    }

    KOzaReadContext& mContext;
    const AnimatedNames& mNames;
    KOzaTakeInfo& mInfo;
    /// Those that hold what this take has brought so far.
    KSet mBegunTakes;
};

} // namespace

bool ReadAnimation(KOzaReadContext& context) {
    KOza& file = context.File;
    KOzaScene& scene = context.Scene;
    bool isRead = true;
    if (const KOza::ReadBlock takes{file, "Takes"}) {
        const AnimatedNames names(scene);
        KNameMap<KOzaTakeInfo> infos(true);
        for (KOzaTakeInfo* info : context.Options.mTakeInfos)
            infos.Add(info->mName, info);
        while (const KOza::ReadField take{file, "Take"}) {
            const KString name = file.FieldReadC();
            KOzaTakeInfo* found = infos.Find(name);
            if (name.IsEmpty() || !found || !found->mSelect)
                continue;
            const KOza::ReadBlock content{file};
            if (!content)
                continue;

            KOzaTakeInfo& info = *found;
            if (TakeReader(context, names, info).Read()) {
                // In the scene, the take has its new name only.
                KOzaTakeInfo sceneInfo = info;
                if (!info.mImportName.IsEmpty())
                    sceneInfo.mName = info.mImportName;
                // A scene has the takes of its objects. One in which nothing moves has its span all the same.
                if (!scene.SetTakeInfo(sceneInfo)) {
                    scene.GetRootNode()->CreateTakeNode(sceneInfo.mName);
                    scene.SetTakeInfo(sceneInfo);
                }
            } else
                isRead = false;
            KGetGlobalProgress()->UpdateSection();
        }
    }

    // The current take is known by its name in the file.
    KString current = context.Options.mCurrentTakeName;
    for (const KOzaTakeInfo* info : context.Options.mTakeInfos)
        if (info->mName == current && !info->mImportName.IsEmpty()) {
            current = info->mImportName;
            break;
        }
    scene.SetCurrentTake(scene.GetTakeInfo(current) ? current.ToChars() : "Default");
    return isRead;
}

} // namespace ozaplugins_200602
