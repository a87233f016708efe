/*
 * Turns the curves of each node's current take into animations, each made of sources for times,
 * values, tangents and interpolations, a sampler that joins them and a channel that names the
 * number they move. The walk over mWriting->Nodes hands each node to ExportAnimationCurves, which
 * picks curves by the table kDaeCurves, from the camera and from the shapes of a mesh. These paths
 * meet in ExportCurve, which learns from a CurveTarget what to call things. Channels find their
 * numbers by text alone, so the ids built here must match those under which cameras, lights, nodes
 * and controllers are written.
 */
#include "ozafilesdk/collada/daeparameters.h"
#include "ozafilesdk/collada/kozawritingcollada.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

// What is neither constant nor linear counts as BEZIER, so a further kind of interpolation would
// end there too.
const char* GetInterpolationName(unsigned interpolation) {
    return interpolation == kCurveConstant ? "STEP" : interpolation == kCurveLinear ? "LINEAR" : "BEZIER";
}

/// The control point of a segment lies a third of it away from the key.
constexpr double kTangentLength = 1.0 / 3;

// Answers a third of the time between two keys, in seconds: keys at 1 s and 4 s give 1. It is
// negative if the keys are passed in falling order.
double GetLength(const KFCurve& curve, int from, int to) {
    return (curve.KeyGetTime(to) - curve.KeyGetTime(from)).GetSecondDouble() * kTangentLength;
}

} // namespace

/// The number of a document that a curve moves.
struct KOzaWriterCollada::CurveTarget {
    /// From which the ids are built: the name of the node, or that of its attribute.
    KString Owner;
    const char* Parameter;
    // Empty if the curve moves the parameter as a whole. Otherwise it ends the ids and, after a
    // dot or in brackets, the target of the channel.
    KString Member{};
    /// How large a document's 1 is in the curve.
    double Factor = 1;
    // Chooses the form of the channel's target: an entry of an array, as in
    // "Box-lib-morph-weights(0)", instead of a path such as "Box/size.X".
    bool IsShape = false;
};

/// Writes the current takes of all nodes. A default take is no animation.
void KOzaWriterCollada::ExportAnimation() {
    for (const auto& [node, name, depth] : mWriting->Nodes) {
        if (node->GetCurrentTakeNodeIndex() <= 0)
            continue;
        xmlNode* animation = DAE_AddElement(GetLibrary(eAnimations), "animation");
        DAE_AddProperty(animation, "id", mWriting->Ids.MakeUnique(*name + "-anim"));
        DAE_AddProperty(animation, "name", *name);
        if (node->GetCurrentTakeNode()->HasTree())
            ExportAnimationCurves(*node, animation, *node->GetCurrentTakeNode());
    }
}

void KOzaWriterCollada::ExportAnimationCurves(KOzaNode& node, xmlNode* animation, KOzaTakeNode& takeNode) {
    const KString& name = GetName(node);
    const KString attributeName = name + "-lib";
    const KOzaNodeAttribute* attribute = node.GetNodeAttribute();
    // A node without an attribute gets eUnidentified, with which the table marks the rows of the
    // node itself. So it gets those rows and none that belong to an attribute.
    const auto type = attribute ? attribute->GetAttributeType() : KOzaNodeAttribute::eUnidentified;
    for (const DAE_Curve& row : kDaeCurves) {
        const bool isOfNode = row.Owner == KOzaNodeAttribute::eUnidentified;
        if (isOfNode || row.Owner == type)
            ExportCurve(animation, (takeNode.*row.Get)(),
                        {isOfNode ? name : attributeName, row.Sid, row.Member, row.Factor});
    }
    if (node.GetCamera())
        ExportCameraAngle(node, animation, takeNode);
    KOzaMesh* mesh = node.GetMesh();
    // With the owner "Box-lib" and the parameter "morph-weights", ExportCurve arrives at
    // "Box-lib-morph-weights", the id that ExportControllerShape gives its weights. A change to
    // either name must be made in both. Channels run in percent, hence the factor of 100.
    for (int i = 0; mesh && i < mesh->GetShapeCount(); ++i)
        ExportCurve(animation, mesh->GetShapeChannel(&takeNode, i),
                    {attributeName, "morph-weights", KString(i), 100, true});
}

/// Documents have the vertical field of view, whatever the camera has.
void KOzaWriterCollada::ExportCameraAngle(KOzaNode& node, xmlNode* animation, KOzaTakeNode& takeNode) {
    const KOzaCamera& camera = *node.GetCamera();
    const KFCurve* source = DAE_GetAngleCurve(camera, takeNode);
    // ExportCurve would drop a short curve anyway, but asking here keeps the warning below from
    // appearing for a camera that has no animation. An orthographic camera has no "yfov" that a
    // channel could move.
    if (!source || source->KeyGetCount() < 2 || camera.GetProjectionType() == KOzaCamera::eOrthographic)
        return;
    if (camera.GetApertureMode() == KOzaCamera::eFocalLength)
        Warn("Warning: Camera Focal Length converted to Field Of View");
    KFCurve angles;
    ConvertFocalLengthCurveToFOV(angles, *source, camera);
    ExportCurve(animation, &angles, {GetName(node) + "-lib", "yfov"});
}

/// Makes a curve of vertical angles from that of a camera's lens; answers the number of its keys.
int KOzaWriterCollada::ConvertFocalLengthCurveToFOV(KFCurve& dest, const KFCurve& source,
                                                    const KOzaCamera& camera) {
    dest.CopyFrom(source);
    // ExportCamera uses the same function for the value at the start, so the still angle and the
    // animated one agree.
    const auto convert = [&](double value) { return DAE_GetVerticalAngle(camera, value); };
    dest.SetValue(static_cast<float>(convert(source.GetValue())));
    const int count = source.KeyGetCount();
    // Values are read from the source throughout, since those in dest are angles as soon as they
    // have been set.
    for (int i = 0; i < count; ++i)
        dest.KeySetValue(i, static_cast<float>(convert(source.KeyGetValue(i))));

    // Tangents go by way of their control points.
    for (int i = 0; i < count; ++i) {
        if (source.KeyGetInterpolation(i) != kCurveCubic)
            continue;
        const double value = source.KeyGetValue(i);
        // The angle does not follow the lens in a straight line, so a slope cannot be converted by
        // itself. The key and its control point are both converted, and the slope between the
        // results is taken. For an arriving tangent the length is negative, as the control point
        // lies before the key; dividing by the same length restores the sign.
        const auto convertSlope = [&](double slope, double length) {
            return static_cast<float>((convert(value + slope * length) - convert(value)) / length);
        };
        const float arriving =
            i > 0 ? convertSlope(source.KeyGetLeftDerivative(i), -GetLength(source, i - 1, i)) : 0;
        const float leaving =
            i + 1 < count ? convertSlope(source.KeyGetRightDerivative(i), GetLength(source, i, i + 1)) : 0;
        dest.KeySetSlopes(i, arriving, leaving);
    }
    return count;
}

/// Writes a curve with all that it needs. A single key is no animation.
void KOzaWriterCollada::ExportCurve(xmlNode* animation, KFCurve* curve, const CurveTarget& target) {
    // A missing curve counts as one without keys, so callers may pass on what a getter answers
    // without a test.
    const int count = curve ? curve->KeyGetCount() : 0;
    if (count < 2)
        return;
    KArrayTemplate<KTime> times(count);
    KArrayTemplate<double> values(count), inTangents(count), outTangents(count);
    KStringList interpolations;
    for (int i = 0; i < count; ++i) {
        times.Add(curve->KeyGetTime(i));
        values.Add(curve->KeyGetValue(i) / target.Factor);
        // A slope becomes a difference in value over a third of the segment. With keys 3 s apart,
        // a slope of 50 and a factor of 100, this is 1 * 50 / 100 = 0.5. The first key has no
        // segment before it and the last none behind it, so these get 0.
        inTangents.Add(i > 0 ? GetLength(*curve, i - 1, i) * curve->KeyGetLeftDerivative(i) / target.Factor
                             : 0);
        outTangents.Add(i + 1 < count
                            ? GetLength(*curve, i, i + 1) * curve->KeyGetRightDerivative(i) / target.Factor
                            : 0);
        interpolations.Add(GetInterpolationName(curve->KeyGetInterpolation(i)));
    }

    const KString base = target.Owner + "-" + target.Parameter;
    // For the owner "Box", the parameter "size" and the member "X", the times get the id
    // "Box-size-animation-inputX" and the sampler "Box-size-animationX". The member keeps the
    // curves of one parameter apart.
    const auto getId = [&](const char* suffix) { return base + "-animation" + suffix + target.Member; };
    KStringList names{target.Member};
    DAE_ExportTimes14(animation, getId("-input"), times);
    DAE_ExportSource14(animation, getId("-output"), names, values, true);
    DAE_ExportSource14(animation, getId("-intan"), names, inTangents, true);
    DAE_ExportSource14(animation, getId("-outtan"), names, outTangents, true);
    DAE_ExportSource14(animation, getId("-interpolation"), interpolations, target.Member, true);

    xmlNode* sampler = DAE_AddElement(animation, "sampler");
    DAE_AddProperty(sampler, "id", getId(""));
    // The suffixes must be those under which the sources were written above, or the sampler points
    // at nothing.
    static constexpr const char* kInputs[][2] = {{"INPUT", "-input"},
                                                 {"OUTPUT", "-output"},
                                                 {"IN_TANGENT", "-intan"},
                                                 {"OUT_TANGENT", "-outtan"},
                                                 {"INTERPOLATION", "-interpolation"}};
    for (const auto& [semantic, suffix] : kInputs)
        DAE_AddInput14(sampler, semantic, getId(suffix), -1, -1);

    xmlNode* channel = DAE_AddElement(animation, "channel");
    DAE_AddProperty(channel, "id", getId("-channel"));
    DAE_AddProperty(channel, "source", "#" + getId(""));
    const KString member = target.Member.IsEmpty() ? KString() : "." + target.Member;
    DAE_AddProperty(channel, "target",
                    target.IsShape ? base + "(" + target.Member + ")"
                                   : target.Owner + "/" + target.Parameter + member);
}

} // namespace ozaplugins_200602
