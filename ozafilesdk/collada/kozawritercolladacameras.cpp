/*
 * Writes the camera or light of a node into its library, with the values that its curves have at
 * the start of the current take. Numbers that the common format knows go below "technique_common",
 * and the rest into a technique of the profile kDaeProfile. The "sid" of a number and the id with
 * "-lib" together form the address by which ExportCurve moves it, so neither can change alone.
 */
#include "kbaselib/knumbertext.h"
#include "ozafilesdk/collada/daeparameters.h"
#include "ozafilesdk/collada/kozawritingcollada.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

xmlNode* AddNumber(xmlNode* parent, const char* name, const char* sid, double value) {
    xmlNode* element = DAE_AddElement(parent, name, KNumberText::Fixed(value));
    if (sid)
        DAE_AddProperty(element, "sid", sid);
    return element;
}

/// The value with which the current take begins.
double GetStartValue(const KFCurve* curve) { return curve ? curve->Evaluate(KTime()) : 0.0; }

} // namespace

/// Answers the "camera".
xmlNode* KOzaWriterCollada::ExportCamera(KOzaNode& node) {
    // The node must have a camera, and a current take node as well if its projection is a
    // perspective one.
    const KOzaCamera& camera = *node.GetCamera();
    xmlNode* element = DAE_AddElement(GetLibrary(eCameras), "camera");
    DAE_AddProperty(element, "id", GetName(node) + "-lib");
    DAE_AddProperty(element, "name", GetName(node) + "Mesh");
    xmlNode* optics = DAE_AddElement(element, "optics");
    const bool isOrthographic = camera.GetProjectionType() == KOzaCamera::eOrthographic;
    xmlNode* projection = DAE_AddElement(DAE_AddElement(optics, "technique_common"),
                                         isOrthographic ? "orthographic" : "perspective");
    if (!isOrthographic) {
        // The curve may hold a focal length or an angle, depending on the camera;
        // DAE_GetVerticalAngle makes the vertical angle of either.
        const double value = GetStartValue(DAE_GetAngleCurve(camera, *node.GetCurrentTakeNode()));
        AddNumber(projection, "yfov", "yfov", DAE_GetVerticalAngle(camera, value));
    }
    AddNumber(projection, "aspect_ratio", nullptr, camera.GetApertureWidth() / camera.GetApertureHeight());
    if (isOrthographic)
        AddNumber(projection, "xmag", "xmag", camera.GetOrthoZoom());
    for (const DAE_CameraNumber& plane : kDaeCameraPlanes)
        AddNumber(projection, plane.Name, plane.Sid, (camera.*plane.Get)());

    xmlNode* technique = DAE_AddTechnique(optics, kDaeProfile);
    for (const DAE_CameraNumber& number : kDaeCameraFilm) {
        // Lengths on the film are written in centimetres, and other numbers of the table as they
        // are.
        const double value = (camera.*number.Get)();
        AddNumber(technique, number.Name, number.Sid,
                  DAE_IsFilmLength(number) ? DAE_ToCentimetres(value) : value);
    }
    return element;
}

/// Answers the "light"; null for one of an unknown type.
xmlNode* KOzaWriterCollada::ExportLight(KOzaNode& node) {
    const KOzaLight& light = *node.GetLight();
    const int type = light.GetLightType();
    // The type is the index into the table of element names, so it is tested first. Returning
    // before anything is added leaves no half-written light in the library.
    if (type < 0 || type >= static_cast<int>(std::size(kDaeLightTypes))) {
        Warn(KString("ERROR: Unknown light type: ") + type);
        return nullptr;
    }
    KOzaTakeNode& takeNode = *node.GetCurrentTakeNode();
    xmlNode* element = DAE_AddElement(GetLibrary(eLights), "light");
    DAE_AddProperty(element, "id", GetName(node) + "-lib");
    DAE_AddProperty(element, "name", GetName(node) + "Mesh");
    xmlNode* values = DAE_AddElement(DAE_AddElement(element, "technique_common"), kDaeLightTypes[type]);

    // Becomes three numbers with blanks between them. A channel without a curve counts as 0, so
    // the text has three numbers in any case.
    DAE_Text color;
    for (const KFCurve* curve : {takeNode.GetColorR(), takeNode.GetColorG(), takeNode.GetColorB()}) {
        color += color.empty() ? "" : " ";
        color += KNumberText::Fixed(GetStartValue(curve));
    }
    DAE_AddProperty(DAE_AddElement(values, "color", color.c_str()), "sid", "color");
    if (type == KOzaLight::eSpot)
        AddNumber(values, "falloff_angle", "angle", GetStartValue(takeNode.GetLightConeAngle()));
    // The curve holds percent: 150 is written as 1.5.
    AddNumber(DAE_AddTechnique(element, kDaeProfile), "intensity", "intensity",
              GetStartValue(takeNode.GetLightIntensity()) / 100);
    return element;
}

} // namespace ozaplugins_200602
