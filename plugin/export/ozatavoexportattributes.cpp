/*
 * Writes what a light, a camera or an effector of the character solver has beyond its place: fixed
 * values first, then animation. ExportNodeAttribute picks the kind, and its result tells whether
 * anything is animated. For lights and cameras, ExportAnimatedValues goes through a table of
 * curve, host attribute and factor. It copies keys to the export take but reads each curve's
 * resting value from the default take, so the defaults must be written first. Effectors put their
 * keys into the default take instead.
 */
#include "plugin/export/ozatavoexport.h"

#include "host/api/mfnanimcurve.h"
#include "kfcurve/kfcurvefilterconstantkeyreducer.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "plugin/export/takecurves.h"
#include "plugin/ozatavohostfunctions.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/ozatavoutility.h"

#include <algorithm>
#include <cmath>

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;
using Params = OzaTavoUserParams;

bool OzaTavoExport::ExportNodeAttribute(OzaTavoNode& node) {
    // Parents that are there for their place alone have no attribute, whatever the host shows there.
    const MDagPath& path = *node.GetDagPath();
    // The first kind that matches ends the search. A node of no kind returns false, just like one
    // whose values hold still.
    if (node.GetLight()) {
        ExportLightAttributesDefaults(path, node);
        return ExportLightAttributesCurves(node);
    }
    if (node.GetCamera()) {
        const KTavoExportCameraInfo info(path);
        ExportCameraAttributesDefaults(node, info);
        // This computes the field of view from the focal length that
        // ExportCameraAttributesDefaults has just set, so the two calls can't be swapped.
        ExportCameraCurvesDefaults(node, info);
        return ExportCameraCurves(node, info);
    }
    // Having a marker is not enough: unless the host's node is an effector, nothing is written.
    if (node.GetMarker() && path.hasFn(MFn::kZelEffector)) {
        ExportIKMarkerAttributesDefaults(path, node);
        return ExportIKMarkerAttributesCurves(node);
    }
    return false;
}

// Returns whether at least one value of the table kept keys. A row that fails is skipped and
// doesn't stop the others, so a table may name attributes that only some nodes have.
bool OzaTavoExport::ExportAnimatedValues(OzaTavoNode& node, const MObject& source,
                                         std::span<const AnimatedValue> values) {
    const bool isReduced = Params::UserParamsRef()->GetBoolParam(Params::kExportApplyCstKeyRed);
    bool isAnimated = false;
    for (const AnimatedValue& value : values) {
        const MPlug plug = MFnDependencyNode(source).findPlug(value.Attribute);
        // The driver is noted before the search for a curve, so this also happens for plugs that
        // turn out to have none.
        NoteDriver(node, plug);
        MStatus status;
        const MFnAnimCurve hostCurve = FindAnimCurve(plug, &status);
        if (status.error())
            continue;

        KFCurve curve;
        // The factor turns host units into file units: with 100, a key of 0.5 becomes 50. It must
        // equal the one used for the default value, or the two would disagree.
        SetFCurve(hostCurve, curve, false, value.Factor);
        // A value that stays the same is no animation.
        if (isReduced)
            ozaplugins_200602_KFCurve::KFCurveFilterConstantKeyReducer().Apply(curve);
        // The reducer may leave no keys. Such a curve is dropped before EnsureExportTake is
        // called, so a node that holds still asks for no export take.
        if (curve.KeyGetCount() == 0)
            continue;
        // The same member pointer picks the curve in both takes. The value outside the keys comes
        // from the default take, already in file units, so it gets no factor here.
        curve.SetValue((node.GetDefaultTakeNode()->*value.GetCurve)()->GetValue());
        (EnsureExportTake(node)->*value.GetCurve)()->CopyFrom(curve);
        isAnimated = true;
    }
    return isAnimated;
}

// Lights.

void OzaTavoExport::ExportLightAttributesDefaults(const MDagPath& path, OzaTavoNode& node) {
    KOzaTakeNode& take = *node.GetDefaultTakeNode();
    // The cone angle is read through a function set that fits spot lights alone. It goes from
    // radians to degrees: about 0.698 becomes 40.
    if (path.hasFn(MFn::kSpotLight))
        take.GetLightConeAngle()->SetValue(float(MFnSpotLight(path).coneAngle() * kRadiansToDegrees));
    const MFnLight light(path);
    const MColor color = light.color();
    take.GetColorR()->SetValue(color.r);
    take.GetColorG()->SetValue(color.g);
    take.GetColorB()->SetValue(color.b);
    // Files count intensity in percent, so a host value of 1 becomes 100. The table in
    // ExportLightAttributesCurves uses the same factor.
    take.GetLightIntensity()->SetValue(float(light.intensity() * 100));
    take.GetLightFog()->SetValue(0);
}

bool OzaTavoExport::ExportLightAttributesCurves(OzaTavoNode& node) {
    // Only spot lights have a cone.
    constexpr AnimatedValue kValues[] = {{&KOzaTakeNode::GetLightConeAngle, "coneAngle", kRadiansToDegrees},
                                         {&KOzaTakeNode::GetColorR, "colorR", 1},
                                         {&KOzaTakeNode::GetColorG, "colorG", 1},
                                         {&KOzaTakeNode::GetColorB, "colorB", 1},
                                         {&KOzaTakeNode::GetLightIntensity, "intensity", 100}};
    return ExportAnimatedValues(node, MFnLight(*node.GetDagPath()).object(), kValues);
}

// Cameras.

KTavoExportCameraInfo::KTavoExportCameraInfo(const MDagPath& path) : mCameraObject(MFnCamera(path).object()) {
    // The path is copied because pop() shortens it. Only the direct parent is looked at: when it
    // is no aiming group, or there is none, mLookAtObject stays null, which the camera methods
    // test before they use it.
    MDagPath parent = path;
    if (parent.pop() && parent.apiType() == MFn::kLookAt)
        mLookAtObject = parent.node();
}

// Vertical fit also stands for each value that has no case of its own.
static KOzaCamera::ECameraGateFit GetGateFit(MFnCamera::FilmFit fit) {
    switch (fit) {
    case MFnCamera::kFillFilmFit:
        return KOzaCamera::eFillFit;
    case MFnCamera::kHorizontalFilmFit:
        return KOzaCamera::eHorizontalFit;
    case MFnCamera::kOverscanFilmFit:
        return KOzaCamera::eOverscanFit;
    default:
        return KOzaCamera::eVerticalFit;
    }
}

void OzaTavoExport::ExportCameraAttributesDefaults(OzaTavoNode& node, const KTavoExportCameraInfo& info) {
    constexpr double kFarthest = 600000, kNearest = 0.01;
    const MFnCamera source(*node.GetDagPath());
    const double nearPlane = source.nearClippingPlane();
    const MVector up = source.upDirection(MSpace::kWorld);

    KOzaCamera& camera = *node.GetCamera();
    // The far plane is held between 0 and 600000 and then rounded down: 1234.9 becomes 1234, and
    // 1000000 becomes 600000.
    camera.SetFarPlane(std::floor(std::clamp(source.farClippingPlane(), 0.0, kFarthest)));
    camera.SetNearPlane(nearPlane < 0 ? kNearest : nearPlane);
    camera.SetApertureMode(KOzaCamera::eFocalLength);
    camera.SetDefaultFocalLength(source.focalLength());
    camera.SetSqueezeRatio(source.lensSqueezeRatio());
    camera.SetGateFit(GetGateFit(source.filmFit()));
    camera.SetProjectionType(source.isOrtho() ? KOzaCamera::eOrthographic : KOzaCamera::ePerspective);
    // The up direction was read in world space, so it has to be turned into the axes of the file's
    // world.
    camera.SetUpVector(mWorld.ConvertDirection({up.x, up.y, up.z, 1}));
    camera.SetDefaultCameraInterestPosition({0, 0, -1, 1});
    camera.SetApertureHeight(source.verticalFilmAperture());
    camera.SetApertureWidth(source.horizontalFilmAperture());
    camera.SetSpecificDistance(source.focusDistance());

    if (!info.mLookAtObject.isNull())
        ExportCameraTargets(node, MFnDependencyNode(info.mLookAtObject));
}

// Reads the aiming group's inputs, not the camera's. Targets that are not exported are passed
// over, and the camera then simply has no target or no up node.
void OzaTavoExport::ExportCameraTargets(OzaTavoNode& node, const MFnDependencyNode& group) {
    // What the group made for the camera is seen with it.
    const auto share = [&node](KOzaNode* other) {
        // Only a null with the same parent as the camera takes over its visibility. Other targets
        // are objects in their own right and keep theirs.
        if (other->GetNull() && other->GetParent() == node.GetParent())
            other->SetVisibility(node.GetVisibility());
        return other;
    };
    const MPlug targets = group.findPlug("target");
    // The loop ends as soon as the camera has a target, so the first one that resolves wins.
    for (unsigned i = 0; i < targets.numElements() && !node.GetTarget(); ++i)
        if (OzaTavoNode* target = FindConstraintSource(targets.elementByPhysicalIndex(i)))
            node.SetTarget(share(target));
    MPlug up;
    if (!OzaTavoUtility::FindConstrainedPlug(group.findPlug("worldUpMatrix"), up, true, false))
        return;
    if (OzaTavoNode* upNode = FindExportedNode(up.node()))
        node.SetTargetUp(share(upNode));
}

void OzaTavoExport::ExportCameraCurvesDefaults(OzaTavoNode& node, const KTavoExportCameraInfo& info) {
    // Without an aiming group the twist stays 0, and so does the roll.
    double twist = 0;
    if (!info.mLookAtObject.isNull())
        MFnDependencyNode(info.mLookAtObject).findPlug("twist").getValue(twist);

    const KOzaCamera& camera = *node.GetCamera();
    KOzaTakeNode& take = *node.GetDefaultTakeNode();
    take.GetCameraFieldOfViewX()->SetValue(40);
    take.GetCameraFieldOfViewY()->SetValue(40);
    // The single field of view follows from the camera's default focal length, while those for X
    // and Y are constants.
    take.GetCameraFieldOfView()->SetValue(float(camera.ComputeFieldOfView(camera.GetDefaultFocalLength())));
    take.GetCameraOpticalCenterX()->SetValue(0);
    take.GetCameraOpticalCenterY()->SetValue(0);
    // Roll runs against the host's twist: a twist of 1.5708 radians gives -90 degrees. kRoll in
    // ExportCameraCurves has the same negative factor.
    take.GetCameraRoll()->SetValue(float(-twist * kRadiansToDegrees));
}

bool OzaTavoExport::ExportCameraCurves(OzaTavoNode& node, const KTavoExportCameraInfo& info) {
    // These belong to the camera itself, whereas kRoll below is read from the aiming group. That
    // is why they need two tables and two calls.
    constexpr AnimatedValue kLens[] = {{&KOzaTakeNode::GetCameraFocalLength, "focalLength", 1},
                                       {&KOzaTakeNode::GetBackgroundColorR, "backgroundColorR", 1},
                                       {&KOzaTakeNode::GetBackgroundColorG, "backgroundColorG", 1},
                                       {&KOzaTakeNode::GetBackgroundColorB, "backgroundColorB", 1}};
    constexpr AnimatedValue kRoll[] = {{&KOzaTakeNode::GetCameraRoll, "twist", -kRadiansToDegrees}};

    double color[3] = {};
    const MPlug background = MFnDependencyNode(info.mCameraObject).findPlug("backgroundColor");
    for (unsigned i = 0; i < 3; ++i)
        background.child(i).getValue(color[i]);
    node.GetCamera()->SetDefaultBackgroundColor({color[0], color[1], color[2], 1});

    // The result is kept in a variable so that the lens is exported in any case. Written after the
    // || below, the call would be skipped whenever the roll is animated.
    const bool isLensAnimated = ExportAnimatedValues(node, info.mCameraObject, kLens);
    return (!info.mLookAtObject.isNull() && ExportAnimatedValues(node, info.mLookAtObject, kRoll)) ||
           isLensAnimated;
}

// The character solver's effectors.

void OzaTavoExport::ExportIKMarkerAttributesDefaults(const MDagPath& path, OzaTavoNode& node) {
    const auto getValue = [&path](const char* name) {
        return OzaTavoUtility::GetTavoDoublePlugValue(path, name);
    };
    KOzaMarker& marker = *node.GetMarker();
    marker.SetIKPivot({getValue("pivotOffsetX"), getValue("pivotOffsetY"), getValue("pivotOffsetZ"), 0});
    // The host's fraction becomes percent: a reach of 0.25 is stored as 25.
    marker.SetDefaultIKReachTranslation(getValue("reachTranslation") * 100);
    marker.SetDefaultIKReachRotation(getValue("reachRotation") * 100);
}

// Doesn't use ExportAnimatedValues, since that would write to the export take and run the reducer.
// Constant keys are therefore kept here.
bool OzaTavoExport::ExportIKMarkerAttributesCurves(OzaTavoNode& node) {
    constexpr AnimatedValue kReach[] = {{&KOzaTakeNode::GetIKReachTranslation, "reachTranslation", 100},
                                        {&KOzaTakeNode::GetIKReachRotation, "reachRotation", 100}};
    const MFnDependencyNode effector(node.GetDagPath()->node());
    bool isAnimated = false;
    for (const AnimatedValue& reach : kReach) {
        const MPlug plug = effector.findPlug(reach.Attribute);
        NoteDriver(node, plug);
        const MFnAnimCurve source = FindAnimCurve(plug);
        // Other programs read the reach from the default take, from which the export take is made.
        KFCurve* curve = (node.GetDefaultTakeNode()->*reach.GetCurve)();
        // The key count is checked first because the resting value below is read from key 0.
        if (!curve || source.numKeys() == 0)
            continue;
        SetFCurve(source, *curve, false, reach.Factor);
        curve->SetValue(float(source.value(0) * reach.Factor));
        isAnimated = isAnimated || curve->KeyGetCount() > 0;
    }
    return isAnimated;
}
