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

// Merging of time warps and layers into the curves.

/// What the curve shows when the warp tells its time: a new key for each period of the warp. Curves or warps
/// with a single key, and warps that would take too many samples, change nothing.
void ApplyTimeWarp(KFCurve& curve, const KFCurveNode& warp) {
    const KFCurve* warpCurve = warp.FCurveGet();
    if (!warpCurve || warpCurve->KeyGetCount() < 2 || curve.KeyGetCount() < 2)
        return;
    const KTime period = KFCURVE_GetPlotPeriod();
    const KTime start = warpCurve->KeyGetTime(0);
    const KTime stop = warpCurve->KeyGetTime(warpCurve->KeyGetCount() - 1);
    const int count = GetSampleCount(start, stop, period);

    KFCurve warped;
    warped.CopyFrom(curve, false);
    warped.KeyModifyBegin(count);
    KTime time = start;
    for (int i = 0; i < count && time < stop; ++i, time = time + period) {
        KTime warpedTime;
        warpedTime.SetSecondDouble(warpCurve->Evaluate(time));
        warped.KeyAppendFast(time, curve.Evaluate(warpedTime));
    }
    warped.KeyModifyEnd();
    if (warped.KeyGetCount() > 0)
        curve.CopyFrom(warped);
}

/// False when the layers cannot be sampled; the node is then as it was.
bool MergeLayers(KFCurveNode& node, KFCurveNode* warp) {
    KTime start = kPlusInfinity;
    KTime stop = kMinusInfinity;
    (warp ? *warp : node).GetAnimationInterval(start, stop);
    const KTime period = KFCURVE_GetPlotPeriod();
    if (GetSampleCount(start, stop, period) == 0)
        return false;
    constexpr unsigned kReplaceCurves = 16;
    // The plot takes the warp from the node.
    KFCurveNode* own = node.TimeWarpGet();
    if (!own && warp)
        node.TimeWarpSet(warp);
    if (KFCurve_PlotInLayers(&node, nullptr, 0, kReplaceCurves, start, stop, period, nullptr, nullptr, true,
                             nullptr) != 1) {
        node.TimeWarpSet(own);
        return false;
    }
    node.LayerSet(nullptr, true);
    return true;
}

void MergeLayerAndTimeWarp(KFCurveNode& node, KFCurveNode* inheritedWarp) {
    KFCurveNode* warp = node.TimeWarpGet() ? node.TimeWarpGet() : inheritedWarp;
    bool isMerged = false;
    if (node.LayerGet())
        isMerged = MergeLayers(node, warp);
    else {
        if (warp && node.FCurveGet())
            ApplyTimeWarp(*node.FCurveGet(), *warp);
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

/// Reads one take into the objects of the scene.
class TakeReader {
public:
    TakeReader(KOzaReadContext& context, const KOzaNodeNames& nodes, KOzaTakeInfo& info)
        : mContext(context), mNodes(nodes), mInfo(info) {}

    /// From the file of the take's own that it names, or else from its block.
    bool Read() {
        KOza& file = mContext.File;
        KString takeFileName;
        if (const KOza::ReadField field{file, "FileName"})
            takeFileName = file.FieldReadC();
        if (!takeFileName.IsEmpty()) {
            KOza takeFile;
            if (OpenTakeFile(takeFile, file, takeFileName)) {
                ReadObjects(takeFile);
                takeFile.ProjectClose();
                Shift();
                return true;
            }
            // Old files have it nowhere else.
            if (!file.IsNewFormat())
                return Fail(takeFile, takeFileName);
        }
        ReadObjects(file);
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
            return KOzaObject::RemovePrefix(name) == "Camera Switcher" ? mContext.Scene.GetCameraSwitcher()
                                                                       : mNodes.Find(name);
        if (std::strcmp(kind, "GenericNode") == 0)
            return entity.GetGenericNode(name);
        if (std::strcmp(kind, "Texture") == 0)
            return entity.GetTexture(name);
        if (std::strcmp(kind, "Material") == 0)
            return entity.GetMaterial(name);
        return entity.GetConstraint(name);
    }

    void ReadObjects(KOza& file) {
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
        if (!take || !hasContent)
            return;
        KFCurveNode* root = take->GetKFCurveNode();
        while (KFCurveNodeCreate(&file, root, false, true, false)) {
        }
        if (mContext.IsBeforeVersion6() && std::strcmp(kind, "Model") == 0)
            if (KOzaGeometry* geometry = static_cast<KOzaNode&>(object).GetGeometry())
                geometry->CleanShapeChannels(take);
        if (mContext.IsBeforeVersion6() && std::strcmp(kind, "Material") == 0)
            if (KFCurve* shininess = take->GetMaterialShininess(); shininess && IsShininessInPercent(file))
                shininess->KeyScaleValueAndTangeant(false, 1 / kStoredShininess);
        const bool canMerge = std::strcmp(kind, "GenericNode") != 0 && std::strcmp(kind, "Constraint") != 0;
        if (canMerge && mContext.Options.GetOption(KStreamOptionsOza::kMergeLayersAndTimeWarps))
            MergeLayerAndTimeWarp(*root, nullptr);
    }

    /// The last take is the one that was made last.
    KOzaTakeNode* FindTake(const KOzaTakeNodeContainer& object) const {
        for (int i = object.GetTakeNodeCount() - 1; i > 0; --i)
            if (std::strcmp(object.GetTakeNodeName(i), GetTakeName()) == 0)
                return object.GetTakeNode(i);
        return nullptr;
    }

    /// Calls the function with the take node of everything that an import offset moves.
    template <typename Function> void VisitTakeNodes(Function function) {
        KOzaScene& scene = mContext.Scene;
        KOzaEntity& entity = *scene.GetEntity();
        const auto visit = [&](const KOzaTakeNodeContainer* object) {
            if (KOzaTakeNode* take = object ? FindTake(*object) : nullptr)
                function(*take);
        };
        visit(scene.GetCameraSwitcher());
        for (int i = 0; i < entity.GetNodeCount(); ++i)
            visit(entity.GetNode(i));
        for (int i = 0; i < entity.GetMaterialCount(); ++i)
            visit(entity.GetMaterial(i));
        for (int i = 0; i < entity.GetTextureCount(); ++i)
            visit(entity.GetTexture(i));
    }

    /// Moves the animation by the import offset, or so that it starts there.
    void Shift() {
        KTime offset = mInfo.mImportOffset;
        if (mInfo.mImportOffsetType != KOzaTakeInfo::eRelative) {
            KTime start = kPlusInfinity;
            KTime stop = kMinusInfinity;
            VisitTakeNodes([&](const KOzaTakeNode& take) { take.GetAnimationInterval(start, stop); });
            if (start > stop)
                return;
            offset = AddSaturated(offset, KTime(-start.GetTicks()));
        }
        if (offset == KTime(0))
            return;

        KFCurveFilterTimeShiftAndScale filter;
        filter.SetShift(offset);
        VisitTakeNodes([&](KOzaTakeNode& take) { filter.Apply(*take.GetKFCurveNode(), true); });
        mInfo.mLocalTimeSpan.Set(AddSaturated(mInfo.mLocalTimeSpan.GetStart(), offset),
                                 AddSaturated(mInfo.mLocalTimeSpan.GetStop(), offset));
    }

    KOzaReadContext& mContext;
    const KOzaNodeNames& mNodes;
    KOzaTakeInfo& mInfo;
};

} // namespace

bool ReadAnimation(KOzaReadContext& context) {
    KOza& file = context.File;
    KOzaScene& scene = context.Scene;
    bool isRead = true;
    if (const KOza::ReadBlock takes{file, "Takes"}) {
        const KOzaNodeNames nodes(*scene.GetRootNode());
        while (const KOza::ReadField take{file, "Take"}) {
            const KString name = file.FieldReadC();
            const auto& infos = context.Options.mTakeInfos;
            const auto* found = std::find_if(infos.begin(), infos.end(),
                                             [&](const KOzaTakeInfo* info) { return info->mName == name; });
            if (name.IsEmpty() || found == infos.end() || !(*found)->mSelect)
                continue;
            const KOza::ReadBlock content{file};
            if (!content)
                continue;

            KOzaTakeInfo& info = **found;
            if (TakeReader(context, nodes, info).Read()) {
                // In the scene, the take has its new name only.
                KOzaTakeInfo sceneInfo = info;
                if (!info.mImportName.IsEmpty())
                    sceneInfo.mName = info.mImportName;
                scene.SetTakeInfo(sceneInfo);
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
