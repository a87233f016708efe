#pragma once

#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/media/kozamaterial.h"

/// The values of materials, cameras and lights, and the curves of nodes, with the elements that hold them in
/// a document. Reader and writer go through the same tables.
namespace ozaplugins_200602 {

/// What this system's documents name as their "authoring_tool".
inline constexpr char kDaeAuthoringTool[] = "OZA COLLADA exporter";
/// The profile of what only this system reads.
inline constexpr char kDaeProfile[] = "TAVO";

struct DAE_MaterialColor {
    const char* Name;
    KOzaColor (KOzaMaterial::*Get)() const;
    void (KOzaMaterial::*Set)(const KOzaColor& color);
};
inline constexpr DAE_MaterialColor kDaeMaterialColors[] = {
    {"emission", &KOzaMaterial::GetEmissive, &KOzaMaterial::SetEmissive},
    {"ambient", &KOzaMaterial::GetAmbient, &KOzaMaterial::SetAmbient},
    {"diffuse", &KOzaMaterial::GetDiffuse, &KOzaMaterial::SetDiffuse},
    {"specular", &KOzaMaterial::GetSpecular, &KOzaMaterial::SetSpecular},
};

struct DAE_MaterialNumber {
    const char* Name;
    double (KOzaMaterial::*Get)() const;
    void (KOzaMaterial::*Set)(double value);
    double Factor; ///< how large the material's 1 is in a document
};
inline constexpr DAE_MaterialNumber kDaeMaterialNumbers[] = {
    {"shininess", &KOzaMaterial::GetShininess, &KOzaMaterial::SetShininess, 128},
    {"reflectivity", &KOzaMaterial::GetReflectivity, &KOzaMaterial::SetReflectivity, 1},
};

struct DAE_CameraNumber {
    const char* Name;
    const char* Sid; ///< may be null
    double (KOzaCamera::*Get)() const;
    void (KOzaCamera::*Set)(double value);
};
inline constexpr DAE_CameraNumber kDaeCameraPlanes[] = {
    {"znear", "znear", &KOzaCamera::GetNearPlane, &KOzaCamera::SetNearPlane},
    {"zfar", "zfar", &KOzaCamera::GetFarPlane, &KOzaCamera::SetFarPlane},
};
/// These stand in this system's own profile. The first two are lengths.
inline constexpr DAE_CameraNumber kDaeCameraFilm[] = {
    {"vertical_aperture", nullptr, &KOzaCamera::GetApertureHeight, &KOzaCamera::SetApertureHeight},
    {"horizontal_aperture", "haperture", &KOzaCamera::GetApertureWidth, &KOzaCamera::SetApertureWidth},
    {"lens_squeeze", "lenssqueeze", &KOzaCamera::GetSqueezeRatio, &KOzaCamera::SetSqueezeRatio},
};
inline bool DAE_IsFilmLength(const DAE_CameraNumber& number) {
    return number.Get != &KOzaCamera::GetSqueezeRatio;
}

/// Inches are centimetres in a document, with five decimals that are cut.
double DAE_ToCentimetres(double inches);
double DAE_ToInches(double centimetres);

/// The vertical field of view of a camera, which documents have, from what its aperture mode has instead: an
/// angle or, with eFocalLength, a length.
double DAE_GetVerticalAngle(const KOzaCamera& camera, double value);
/// The curve of that value.
KFCurve* DAE_GetAngleCurve(const KOzaCamera& camera, KOzaTakeNode& takeNode);

/// By KOzaLight::ELightType.
inline constexpr const char* kDaeLightTypes[] = {"point", "directional", "spot"};

/// A curve of a node or of its attribute, and the number that it moves in a document.
struct DAE_Curve {
    const char* Element;
    /// What the element is called in this system's documents.
    const char* Sid;
    /// Which of the element's numbers it is; "" where it has one only.
    const char* Member;
    int Component;
    KFCurve* (KOzaTakeNode::*Get)();
    /// Whose curve it is: eUnidentified stands for that of any node.
    KOzaNodeAttribute::EAttributeType Owner = KOzaNodeAttribute::eUnidentified;
    /// How large a document's 1 is in the curve.
    double Factor = 1;
};
inline constexpr DAE_Curve kDaeCurves[] = {
    {"translate", "translate", "X", 0, &KOzaTakeNode::GetTranslationX},
    {"translate", "translate", "Y", 1, &KOzaTakeNode::GetTranslationY},
    {"translate", "translate", "Z", 2, &KOzaTakeNode::GetTranslationZ},
    {"rotate", "rotateX", "ANGLE", 0, &KOzaTakeNode::GetEulerRotationX},
    {"rotate", "rotateY", "ANGLE", 1, &KOzaTakeNode::GetEulerRotationY},
    {"rotate", "rotateZ", "ANGLE", 2, &KOzaTakeNode::GetEulerRotationZ},
    {"scale", "scale", "X", 0, &KOzaTakeNode::GetScaleX},
    {"scale", "scale", "Y", 1, &KOzaTakeNode::GetScaleY},
    {"scale", "scale", "Z", 2, &KOzaTakeNode::GetScaleZ},
    {"visibility", "visibility", "", 0, &KOzaTakeNode::GetVisibility},
    {"color", "color", "R", 0, &KOzaTakeNode::GetColorR, KOzaNodeAttribute::eLight},
    {"color", "color", "G", 1, &KOzaTakeNode::GetColorG, KOzaNodeAttribute::eLight},
    {"color", "color", "B", 2, &KOzaTakeNode::GetColorB, KOzaNodeAttribute::eLight},
    {"intensity", "intensity", "", 0, &KOzaTakeNode::GetLightIntensity, KOzaNodeAttribute::eLight, 100},
    {"falloff_angle", "angle", "", 0, &KOzaTakeNode::GetLightConeAngle, KOzaNodeAttribute::eLight},
};

} // namespace ozaplugins_200602
