#include "plugin/export/bindposes.h"

#include "ozafilesdk/scene/kozapose.h"
#include "plugin/export/ozatavoexport.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"

#include <cstring>

using namespace ozaplugins_200602;
using Params = OzaTavoUserParams;

// Matrices. Those of the host may shear, so the host inverts them.

static KOzaXMatrix ToXMatrix(const MMatrix& rows) {
    KOzaXMatrix matrix;
    ConvertMatrixTavoToOZA(MTransformationMatrix(rows), matrix);
    return matrix;
}

static KOzaXMatrix Invert(const KOzaMatrix& matrix) { return ToXMatrix(MMatrix(matrix).inverse()); }

/// Nodes that took over the turns of others, see ReplacePivotExport.
static bool IsPivotNode(const KOzaNode* node, const char* marker) {
    return node && !static_cast<const OzaTavoNode*>(node)->GetDagPath() &&
           std::strstr(node->GetName(), marker);
}
static KOzaNode* FindPostPivot(const KOzaNode& node) {
    KOzaNode* child = node.GetChild(0);
    return IsPivotNode(child, "__Post_") ? child : nullptr;
}

/// Where the file's node stood when that of the host stood there. Between them lies a turn where lights and
/// cameras look along other axes, and where a pivot node has taken one over.
KOzaXMatrix BindPoses::Convert(OzaTavoNode& node, const KOzaMatrix& hostWorld) const {
    const KOzaXMatrix matrix = ToXMatrix(MMatrix(mWorld.ConvertMatrix(hostWorld)));
    if (!node.GetLight() && !node.GetCamera() && !FindPostPivot(node))
        return matrix;
    const KOzaMatrix present = ToXMatrix(node.GetDagPath()->inclusiveMatrix());
    return matrix * (Invert(mWorld.ConvertMatrix(present)) * node.GetGlobalFromDefaultTake());
}

KOzaXMatrix BindPoses::GetGeometryBindMatrix(const OzaTavoNode& node, const MPlug& geomMatrix) const {
    KOzaMatrix matrix = ToXMatrix(node.GetDagPath()->inclusiveMatrix());
    OzaTavoUtility::GetPlugMatrix(geomMatrix, matrix);
    return ToXMatrix(MMatrix(mWorld.ConvertMatrix(matrix)));
}

KOzaXMatrix BindPoses::GetLinkBindMatrix(OzaTavoNode& node, const MPlug& bindPreMatrix) const {
    KOzaMatrix matrix;
    if (OzaTavoUtility::GetPlugMatrix(bindPreMatrix, matrix))
        matrix = Invert(matrix);
    else if (!OzaTavoUtility::GetBindPoseMatrix(&node, matrix))
        matrix = ToXMatrix(node.GetDagPath()->inclusiveMatrix());
    return Convert(node, matrix);
}

/// Where the host's own bind pose has a node, or the node stands now when the user agrees.
const std::optional<KOzaXMatrix>& BindPoses::FindMatrix(OzaTavoNode& node) {
    const MDagPath& path = *node.GetDagPath();
    const auto [found, isNew] = mMatrices.try_emplace(path.node());
    if (isNew) {
        KOzaMatrix matrix = ToXMatrix(path.inclusiveMatrix());
        if (OzaTavoUtility::GetBindPoseMatrix(&node, matrix) || PromptForFallbackMatrix(path))
            found->second = Convert(node, matrix);
    }
    return found->second;
}

bool BindPoses::PromptForFallbackMatrix(const MDagPath& path) {
    const KString name = OzaTavoUtility::MakeReadablePath(&path);
    if (!Params::UserParamsRef()->GetBoolParam(Params::kExportShowUI)) {
        mExporter.LogWarning({KString(sgCannotRetrieveBindPose) + name, sgBindPoseNoExport});
        return false;
    }
    OzaTavoConfirmDialog dialog;
    dialog.Title(sgExportQuestion);
    dialog.Message(KString(sgCannotRetrieveBindPose) + "\\n" + name + sgBindPoseQuestionUseCurrentTRS);
    dialog.Button(0, sgYes);
    dialog.Button(1, sgNo);
    const bool isAccepted = dialog.Pop() == 0;
    mExporter.LogWarning({KString(sgCannotRetrieveBindPose) + name,
                          isAccepted ? sgBindPoseExportUseCurrentTRS : sgBindPoseExportAborted});
    return isAccepted;
}

// A pose.

void BindPoses::Begin(const char* name) {
    if (Params::UserParamsRef()->GetBoolParam(Params::kExportBindPose))
        mPose = mExporter.GetManager().CreateKOzaPose(name, true);
}

void BindPoses::End() {
    if (mPose && mPose->GetCount() > 0) {
        AddPivotNodes();
        mExporter.GetScene().AddPose(mPose);
        mPose = nullptr;
    }
    Drop();
}

void BindPoses::Drop() {
    if (mPose)
        mExporter.GetManager().DestroyKOzaPose(mPose);
    mPose = nullptr;
    mEntries.Clear();
}

/// False when the pose is lost.
bool BindPoses::AddEntry(OzaTavoNode& node, const KOzaXMatrix& matrix) {
    const int index = mPose->Add(node.GetName(), &node, matrix, false);
    if (index < 0) {
        mExporter.Warn({sgConflictInBindPose, "",
                        KString("    ") + OzaTavoUtility::MakeReadablePath(node.GetDagPath())});
        Drop();
        return false;
    }
    mEntries.Set(&node, index + 1);
    return true;
}

void BindPoses::Add(const Members& members) {
    for (const Member& member : members) {
        if (!mPose || !AddEntry(*member.Node, member.Matrix))
            return;
        // It may also stand above others.
        mMatrices[member.Node->GetDagPath()->node()] = member.Matrix;
    }
}

void BindPoses::AddWithParents(const Members& members) {
    // What the deformer knows of its nodes also counts where one stands above the other.
    for (const Member& member : members)
        if (mPose && !FindMatrix(*member.Node))
            Drop();
    Add(members);
    for (const Member& member : members)
        AddParents(*member.Node);
}

void BindPoses::AddParents(const OzaTavoNode& node) {
    const KOzaNode* root = mExporter.GetScene().GetRootNode();
    for (KOzaNode* above = node.GetParent(); mPose && above && above != root; above = above->GetParent()) {
        // What is there has its parents, or gets them as a member. Only the geometry stands alone.
        const bool isKnown = mEntries.Contains(above);
        if (mExporter.IsOzaRootNode(above) || (isKnown && !above->GetGeometry()))
            return;
        auto& parent = static_cast<OzaTavoNode&>(*above);
        if (isKnown || !parent.GetDagPath())
            continue;
        const std::optional<KOzaXMatrix>& matrix = FindMatrix(parent);
        if (!matrix)
            Drop();
        else if (!AddEntry(parent, *matrix))
            return;
    }
}

// Pivot nodes.

/// Where the pose has a node, or else where it stands.
KOzaXMatrix BindPoses::GetMatrix(KOzaNode* node) const {
    const int place = mEntries.Find(node);
    return place > 0 ? ToXMatrix(MMatrix(mPose->GetMatrix(place - 1))) : node->GetGlobalFromDefaultTake();
}

/// Those of all nodes in the pose.
void BindPoses::AddPivotNodes() {
    const int count = mPose->GetCount();
    const auto add = [&](KOzaNode& pivotNode, const KOzaVector4& T, const KOzaXMatrix& above) {
        KOzaVector4 R;
        pivotNode.GetDefaultR(R);
        const KOzaXMatrix matrix = above * KOzaXMatrix(T, R, {1, 1, 1, 0});
        mEntries.Set(&pivotNode, mPose->Add(pivotNode.GetName(), &pivotNode, matrix, false) + 1);
    };
    for (int i = 0; i < count; ++i) {
        KOzaNode* node = mPose->GetNode(i);
        if (KOzaNode* post = FindPostPivot(*node))
            add(*post, {}, GetMatrix(node));
    }
    // Above these may stand one of the others. They have the translation of what they turn.
    for (int i = 0; i < count; ++i) {
        KOzaNode* node = mPose->GetNode(i);
        KOzaNode* pre = node->GetParent();
        if (!IsPivotNode(pre, "__Pre_"))
            continue;
        const KOzaXMatrix above = GetMatrix(pre->GetParent());
        add(*pre, (Invert(above) * GetMatrix(node)).GetT(), above);
    }
}
