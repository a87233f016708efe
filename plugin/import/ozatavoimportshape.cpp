#include "plugin/import/ozatavoimport.h"

#include "host/api/mfnattribute.h"
#include "host/api/mfndeformer.h"
#include "host/api/mglobal.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "plugin/geometryhistory.h"
#include "plugin/import/hostsurface.h"
#include "plugin/import/meshconversion.h"
#include "plugin/ozatavodialogs.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>
#include <string_view>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using Params = OzaTavoUserParams;

/// Blend weights of files.
constexpr double kPercent = 100;

// User properties.

void OzaTavoImport::ImportUserProperties(OzaTavoNode& node) {
    MStatus status;
    const MFnTransform transform(node.GetDagPath()->transform(), &status);
    if (!node.GetNodeAttribute() || node.GetPropertyCount(KOzaUserProperty::eUser) == 0 || status.error())
        return;
    for (int i = 0; i < node.GetPropertyCount(); ++i) {
        KOzaUserProperty& property = *node.GetProperty(i);
        if (!property.GetFlag(KOzaUserProperty::eUser))
            continue;

        // A merge that makes no nodes makes no attributes either.
        const auto& names = node.mUserPropertyNames;
        const KString label = property.GetLabel(true);
        if (names.find(label) == names.end() &&
            Params::UserParamsRef()->GetImportType() != Params::kExclusiveMerge)
            AddUserProperty(property, transform, node);
        if (const auto name = names.find(label); name != names.end())
            ImportUserProperty(property, transform, transform.findPlug(name->second.ToChars()), node);
    }
}

/// The host's attribute may have been there before, of another type: then it keeps its value.
static void SetNumber(const MPlug& attribute, KOzaUserProperty::EUserPropertyType type, double value) {
    const MFnNumericData::Type number = MFnNumericAttribute(attribute.attribute()).unitType();
    MPlug plug = OzaTavoImport::FindAnimatedPlug(attribute);
    const bool isInteger = number == MFnNumericData::kByte || number == MFnNumericData::kChar ||
                           number == MFnNumericData::kShort || number == MFnNumericData::kLong;
    if (type == KOzaUserProperty::eBool && number == MFnNumericData::kBoolean)
        plug.setValue(value > 0);
    else if ((type == KOzaUserProperty::eInteger && isInteger) || type == KOzaUserProperty::eEnum)
        plug.setValue(int(value));
    else if (type != KOzaUserProperty::eBool && type != KOzaUserProperty::eInteger)
        plug.setValue(value);
}

void OzaTavoImport::ImportUserProperty(KOzaUserProperty& property, const MFnTransform& transform,
                                       const MPlug& plug, OzaTavoNode& node) {
    const KOzaUserProperty::EUserPropertyType type = property.GetPropertyType();
    if (plug.isNull() || type == KOzaUserProperty::eUnidentified)
        return;
    if (plug.attribute().hasFn(MFn::kTypedAttribute)) {
        // A text is an enumeration of one.
        KString text;
        if (property.ListValueGetCount() == 1 && node.mIsMatched)
            mDeferredTexts.push_back({plug, property.GetListValueString(0, text)});
        return;
    }

    const KOzaTakeNode* take = node.GetCurrentTakeNode();
    KProperty& values = *property.GetKProperty();
    const KFCurveNode* channel = take ? node.FindPropertyChannel(values, *take) : nullptr;
    const unsigned count = std::min(unsigned(GetCurveCount(values)), std::max(plug.numChildren(), 1u));
    const auto getComponent = [&](unsigned i) { return plug.numChildren() > 0 ? plug.child(i) : plug; };

    // Takes of some files don't tell a value that stays the same.
    double present[4] = {};
    bool isInTake = false;
    for (unsigned i = 0; channel && i < count; ++i)
        if (KFCurve* curve = GetComponentCurve(*channel, int(i), GetCurveCount(values))) {
            SetTavoCurve(transform, getComponent(i).partialName().asChar(), *curve,
                         MFnAnimCurve::kTimeToUnitless, 1);
            present[i] = curve->GetValue();
            isInTake = isInTake || curve->KeyGetCount() > 0 || present[i] != 0;
        }
    if (!isInTake)
        values.AsDoubleBuffer(present);
    for (unsigned i = 0; i < count; ++i)
        SetNumber(getComponent(i), type, present[i]);
}

// Blend shapes.

void OzaTavoImport::ImportShapeAnimation(OzaTavoNode& node) {
    MDagPath path = *node.GetDagPath();
    if (path.extendToShape().error())
        return;
    const GeometryHistory history(path.node());
    const GeometryHistory::Step* nearest = history.Find(MFn::kBlendShape);
    const KOzaGeometry* geometry = node.GetGeometry();
    // A found mesh may have other points, or none yet: no shape would fit, and the deformer would stay empty.
    const bool isOther = geometry && path.hasFn(MFn::kMesh) &&
                         MFnMesh(path).numVertices() != geometry->GetControlPointsCount();
    if (nearest && node.mIsMatched)
        AnimateShapes(node, history);
    else if (geometry && geometry->GetShapeCount() > 0 && !isOther)
        BuildShapes(node, path.node(), nearest ? nearest->Node : MObject());
}

/// A mesh like the model, with the points and normals of a shape. Null when the shape has other points.
static MObject CreateMeshTarget(const KOzaMesh& mesh, const KOzaShape& shape, const MObject& model,
                                const MObject& transform) {
    MFnMesh target(model);
    if (shape.GetControlPointsCount() != target.numVertices())
        return {};
    target.copy(model, transform);
    MPointArray points;
    for (int i = 0; i < shape.GetControlPointsCount(); ++i) {
        const KOzaVector4& point = shape.GetControlPoints()[i];
        points.append({point[0], point[1], point[2]});
    }
    target.setPoints(points);
    if (const auto* normals = shape.FindElement<KOzaLayerElementNormal>(0))
        SetMeshNormals(target, mesh, *normals, FindFilePolygons(target, mesh),
                       !Params::UserParamsRef()->GetBoolParam(Params::kImportOverrideNormalsLock));
    return target.object();
}

static MObject CreateSurfaceTarget(const KOzaNurb& nurb, const KOzaShape& shape, const MObject& transform) {
    HostSurface surface;
    return surface.GetNURBData(nurb, shape)
               ? MFnNurbsSurface().create(surface.Points, surface.U.Knots, surface.V.Knots, surface.U.Degree,
                                          surface.V.Degree, surface.U.Form, surface.V.Form, true, transform)
               : MObject();
}

/// A hidden node with what a geometry blends into. Null when the shape doesn't fit.
static MObject CreateTarget(const OzaTavoNode& node, int index, const MObject& model) {
    OzaTavoProgressMeter::Activate("working...");
    KOzaGeometry& geometry = *node.GetGeometry();
    const KOzaShape& shape = *geometry.GetShape(index);
    // "deformer.target"
    const KString name = geometry.GetShapeName(index);
    MFnTransform transform;
    transform.create();
    transform.setName(name.ToChars());
    const MObject target = node.GetNurb()
                               ? CreateSurfaceTarget(*node.GetNurb(), shape, transform.object())
                               : CreateMeshTarget(*node.GetMesh(), shape, model, transform.object());
    if (target.isNull()) {
        MGlobal::deleteNode(transform.object());
        return {};
    }
    MFnDependencyNode(target).setName(name.Mid(name.Find('.') + 1).ToChars());
    transform.findPlug("visibility").setValue(false);
    return target;
}

/// The deformer is called like the first shape's, or like its node.
static MString MakeDeformerName(const OzaTavoNode& node) {
    constexpr std::string_view kEnd = "_BlendShaper";
    const KString shape = node.GetGeometry()->GetShapeName(0);
    const int dot = shape.Find('.');
    const KString name = dot < 0 ? node.GetNameWithoutNameSpacePrefix() : shape.Left(dot);
    return std::string_view(name.ToChars()).ends_with(kEnd) ? name.ToChars()
                                                            : MString(name.ToChars()) + kEnd.data();
}

/// Files blend points before bones move them, but the host puts a new deformer behind those that are there.
static void BlendBeforeBones(const MObject& base) {
    const GeometryHistory history(base);
    const GeometryHistory::Step* bones = history.GetOldestClusterAncestor();
    if (!bones)
        return;
    const MPlug inputs[] = {MFnDependencyNode(base).findPlug("inGeometry"), history.GetSteps().front().Input,
                            bones->Input};
    MPlugArray sources[3];
    for (int i = 0; i < 3; ++i)
        if (!inputs[i].connectedTo(sources[i], true, false))
            return;

    // Each takes in what the next one did so far.
    MDGModifier modifier;
    for (int i = 0; i < 3; ++i)
        modifier.disconnect(sources[i][0], inputs[i]);
    for (int i = 0; i < 3; ++i)
        modifier.connect(sources[(i + 1) % 3][0], inputs[i]);
    DebugCheckStatus(modifier.doIt(), nullptr);
}

void OzaTavoImport::BuildShapes(OzaTavoNode& node, const MObject& base, const MObject& existingDeformer) {
    OzaTavoProgressMeter::Activate("This may take a while. Please wait!");
    MFnBlendShapeDeformer deformer(existingDeformer);
    if (existingDeformer.isNull() && !deformer.create(base).isNull())
        BlendBeforeBones(base);
    deformer.addBaseObject(base);
    deformer.setName(MakeDeformerName(node));

    // Targets begin as copies of what goes into the deformer: nothing has to be blended for them.
    const MObject origin = GeometryHistory(base).GetOrigin();
    KOzaGeometry& geometry = *node.GetGeometry();
    for (int i = 0; i < geometry.GetShapeCount() && !OzaSdkIsMemoryLow(); ++i) {
        const MObject target = CreateTarget(node, i, origin.isNull() ? base : origin);
        KFCurve* curve = geometry.GetShapeChannel(node.GetCurrentTakeNode(), i);
        if (target.isNull())
            continue;
        deformer.addTarget(base, i, target, 1);
        MPlug weight = deformer.findPlug("weight")[unsigned(i)];
        if (!curve)
            continue;
        SetTavoCurve(weight, *curve, MFnAnimCurve::kTimeToUnitless, kPercent);
        weight.setValue(curve->GetValue() / kPercent);
    }
}

/// The blend weights of a geometry, in the order in which exports write their shapes.
static KSdkVector<MPlug> ListWeights(const GeometryHistory& history) {
    KSdkVector<MPlug> weights;
    for (const GeometryHistory::Step& step : history.GetSteps()) {
        if (!step.Node.hasFn(MFn::kBlendShape))
            continue;
        const MFnBlendShapeDeformer deformer(step.Node);
        MIntArray indices;
        deformer.weightIndexList(indices);
        for (const int index : indices)
            weights.push_back(deformer.findPlug("weight")[unsigned(index)]);
    }
    return weights;
}

namespace {

/// What moves a blend weight in a file. The curve may be null.
struct WeightMotion {
    /// "deformer.target"
    KString Name;
    KFCurve* Curve;
};

} // namespace

/// The current take's curves for blend weights, in the order of the shapes.
static KSdkVector<WeightMotion> ListWeightMotion(OzaTavoNode& node) {
    KSdkVector<WeightMotion> motion;
    KOzaGeometry* geometry = node.GetGeometry();
    const KOzaTakeNode* take = node.GetCurrentTakeNode();
    for (int i = 0; geometry && i < geometry->GetShapeCount(); ++i)
        motion.push_back({geometry->GetShapeName(i), geometry->GetShapeChannel(take, i)});
    if (!motion.empty() || !take)
        return motion;

    // Files of motion alone have no shapes, but their channels.
    KArrayTemplate<KProperty*> properties;
    node.FillPropertyList(&properties);
    for (const KProperty* property : properties)
        if (property->GetPropertyInfo()->DataType == KDataTypeShape::DataType)
            if (const KFCurveNode* channel = node.FindPropertyChannel(*property, *take))
                motion.push_back({channel->GetName(), channel->FCurveGet()});
    if (geometry)
        return motion;

    // Those of old versions tell them by their names, on a null.
    constexpr std::string_view kEnd = " (Shape)";
    const KFCurveNode& root = *take->GetKFCurveNode();
    for (int i = 0; i < root.GetCount(); ++i) {
        const KString name = root.Get(i)->GetName();
        if (std::string_view(name.ToChars()).ends_with(kEnd))
            motion.push_back({name.Left(name.GetLen() - int(kEnd.size())), root.Get(i)->FCurveGet()});
    }
    return motion;
}

/// The weight that each curve of the file moves; null where there is none.
static KSdkVector<MPlug> FindWeights(const KSdkVector<WeightMotion>& motion, KSdkVector<MPlug> weights,
                                     const OzaTavoNode& node) {
    KSdkVector<MPlug> found(motion.size());
    const auto findByName = [&](auto getPart) {
        // A name that several weights have tells nothing.
        std::map<KString, MPlug*> waiting;
        for (MPlug& weight : weights) {
            if (weight.isNull())
                continue;
            const KString name = getPart(OzaTavoUtility::MakeShapeName(weight, node));
            if (const auto [place, isNew] = waiting.try_emplace(name, &weight); !isNew)
                place->second = nullptr;
        }
        for (std::size_t i = 0; i < motion.size(); ++i)
            if (const auto named = waiting.find(getPart(motion[i].Name));
                found[i].isNull() && named != waiting.end() && named->second) {
                std::swap(found[i], *named->second);
                named->second = nullptr;
            }
    };
    findByName([](const KString& name) { return name; });
    // Imports rename deformers.
    findByName([](const KString& name) { return name.Mid(name.Find('.') + 1); });
    for (std::size_t i = 0; i < std::min(motion.size(), weights.size()); ++i)
        if (found[i].isNull())
            found[i] = weights[i];
    return found;
}

void OzaTavoImport::AnimateShapes(OzaTavoNode& node, const GeometryHistory& history) {
    const KSdkVector<WeightMotion> motion = ListWeightMotion(node);
    const KSdkVector<MPlug> weights = FindWeights(motion, ListWeights(history), node);
    for (std::size_t i = 0; i < motion.size(); ++i) {
        KFCurve* curve = motion[i].Curve;
        MPlug weight = weights[i];
        if (!curve || weight.isNull() || HasProtectedDriver(weight, *curve))
            continue;

        // What has keys keeps them where the file has none: it refuses values.
        weight = FindAnimatedPlug(weight);
        if (curve->KeyGetCount() == 0) {
            weight.setValue(curve->GetValue() / kPercent);
            continue;
        }

        // The user's rig decides which weights take keys.
        MStatus status;
        MFnAnimCurve hostCurve(weight, &status);
        if (!status.error())
            SetTavoCurve(hostCurve, *curve, MFnAnimCurve::kTimeToUnitless, kPercent);
        else if (mFailedBlendShapes.empty() || mFailedBlendShapes.back() != &node)
            mFailedBlendShapes.push_back(&node);
    }
}
