/*
 * Turns the host's blend shape targets into shapes of the exported geometry. ExportShape walks the
 * nodes and searches the history of their geometry for blend shape deformers; SetShapeOnModels
 * pairs a deformer's weights with their targets, AddShape copies a target's points, and SetWeight
 * gives the new shape its value and keys. A target's points are used only if it has a node of its
 * own with as many control points as the geometry, so the nodes of targets must exist before this
 * runs.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnanimcurve.h"
#include "host/api/mfndeformer.h"
#include "host/api/mfngeometry.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "plugin/export/takecurves.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>

using namespace ozaplugins_200602;

void OzaTavoExport::ExportShape(OzaTavoNode* root) {
    for (KOzaNodeWalk walk(root); KOzaNode* each = walk.NextNode();) {
        if (OzaSdkIsMemoryLow())
            return;
        auto& node = static_cast<OzaTavoNode&>(*each);
        if (!node.GetGeometry() || node.GetShapeIndex() < 0)
            continue;
        const MObject shape = node.GetDagPath()->child(unsigned(node.GetShapeIndex()));
        // A history may hold more than one blend shape; each of them adds its targets to the same
        // geometry.
        const GeometryHistory history(shape);
        for (const GeometryHistory::Step& step : history.GetSteps())
            if (step.Node.hasFn(MFn::kBlendShape))
                SetShapeOnModels(node, shape, MFnBlendShapeDeformer(step.Node));
    }
}

// Targets.

static KString GetReadableName(const MObject& shape) {
    return OzaTavoUtility::MakeItReadable(MFnDagNode(shape).fullPathName().asChar());
}

void OzaTavoExport::SetShapeOnModels(OzaTavoNode& node, const MObject& shape,
                                     const MFnBlendShapeDeformer& deformer) {
    KTavoWarnOnce multipleTargets{sgPoppedOnce_UI_NOTE_BASE};
    KTavoWarnOnce missingTarget{sgPoppedOnce_UI_NOTE_BASE};
    KTavoWarnOnce invalidTarget{sgPoppedOnce_UI_NOTE_BASE};
    const auto warnOfMissing = [&](const KString& target) {
        Warn({target + sgNoTarget_REASON, sgNoTarget_REASON_DETAIL, sgNoTarget_IGNORING_TARGET},
             &missingTarget);
    };
    MIntArray indices;
    deformer.weightIndexList(indices);
    // SetWeight exports the weights alone, without the envelope that scales them all, so an
    // envelope other than 1, or one driven by a connection, is logged as a difference from the
    // host.
    if (indices.length() > 0 && (deformer.envelope() != 1 || deformer.findPlug("envelope").isConnected()))
        LogWarning({deformer.name().asChar() + KString(sgEnvelope)});
    for (unsigned i = 0; i < indices.length(); ++i) {
        OzaTavoProgressMeter::Activate(sgProcessingStatusXofY, i + 1, indices.length());
        // Indices may have gaps, so the plug is picked by indices[i], not by i: with indices 0, 2
        // and 5, the third round reads weight 5.
        const MPlug weight = deformer.findPlug("weight")[unsigned(indices[i])];
        const KString weightName = OzaTavoUtility::MakeItReadable(weight.name().asChar());
        MObjectArray targets;
        deformer.getTargets(shape, indices[i], targets);
        if (targets.length() == 0) {
            warnOfMissing(sgNoTarget_MISSING_SLIDER + weightName);
            continue;
        }
        if (targets.length() > 1)
            Warn({sgMoreThanOneTarget_A + GetReadableName(shape) + sgMoreThanOneTarget_B + weightName,
                  sgMoreThanOneTarget_C},
                 &multipleTargets);

        MDagPath path;
        // Just the first of several targets is used.
        if (MDagPath::getAPathTo(targets[0], path) && mManager->FindOzaTavoNodeOfShape(path))
            AddShape(node, weight, targets[0], invalidTarget);
        else
            warnOfMissing(sgNoTarget_MISSING_OZANODE + GetReadableName(targets[0]));
    }
}

/// Moves a shape's points to where a target shows them now, with all that deforms it.
static void ReadPoints(const MObject& target, const KOzaNurb* surface, KOzaShape& shape) {
    const MFnMesh mesh(target);
    const MFnNurbsSurface hostSurface(target);
    // With a U count of 4, point 6 is the host's CV (1, 2), from 6 / 4 and 6 % 4.
    for (int i = 0; i < shape.GetControlPointsCount(); ++i) {
        MPoint point;
        // The host's V runs fastest, as U does in files.
        if (surface)
            hostSurface.getCV(i / surface->GetUCount(), i % surface->GetUCount(), point);
        else
            mesh.getPoint(i, point);
        // Copies x, y and z, which lie side by side in the host's point; a fourth component stays
        // as AddShape took it from the geometry.
        std::copy_n(&point.x, 3, &shape.GetControlPoints()[i][0]);
    }
}

// Shapes.

void OzaTavoExport::AddShape(OzaTavoNode& node, const MPlug& weight, const MObject& target,
                             KTavoWarnOnce& invalidTarget) {
    KOzaGeometry& geometry = *node.GetGeometry();
    KOzaShape& shape = *mManager->CreateKOzaShape();
    const int index = geometry.AddShape(&shape, OzaTavoUtility::MakeShapeName(weight, node));
    // A negative index means that the geometry has not taken the shape, so it is destroyed here.
    if (index < 0) {
        mManager->DestroyKOzaShape(&shape);
        return;
    }

    // Without a target that fits, it leaves the geometry as it is.
    const int count = geometry.GetControlPointsCount();
    shape.InitControlPoints(count);
    std::copy_n(geometry.GetControlPoints(), count, shape.GetControlPoints());
    OzaTavoNode* source = FindNodeOfGeometry(target);
    // Points are matched by index alone, so the counts have to be equal. FindNodeOfGeometry
    // answers only nodes that have geometry, which is why GetGeometry is not checked again.
    if (!source || source->GetGeometry()->GetControlPointsCount() != count || count == 0) {
        Warn({sgInvalidTarget_A + GetReadableName(target) + sgInvalidTarget_REASON,
              sgInvalidTarget_IGNORING_TARGET},
             &invalidTarget);
        return;
    }
    ReadPoints(target, node.GetNurb(), shape);
    if (node.GetMesh())
        ReadTargetNormals(target, *node.GetMesh(), shape);
    mTemporaryNodes.push_back(source);
    SetWeight(node, index, weight);
}

void OzaTavoExport::SetWeight(OzaTavoNode& node, int shapeIndex, const MPlug& weight) {
    constexpr double kPercent = 100;
    KOzaGeometry& geometry = *node.GetGeometry();
    double value = 0;
    weight.getValue(value);
    // The value goes to the takes that exist now, before EnsureExportTake may copy the default
    // one: a weight of 0.35 becomes 35 in each channel found. A weight without keys is finished
    // with this.
    for (int i = 0; i < node.GetTakeNodeCount(); ++i)
        if (KFCurve* curve = geometry.GetShapeChannel(node.GetTakeNode(i), shapeIndex))
            curve->SetValue(float(value * kPercent));

    NoteDriver(node, weight);
    const MFnAnimCurve source = FindAnimCurve(weight);
    if (source.numKeys() == 0)
        return;
    if (KFCurve* curve = geometry.GetShapeChannel(EnsureExportTake(node), shapeIndex))
        SetFCurve(source, *curve, false, kPercent);
}
