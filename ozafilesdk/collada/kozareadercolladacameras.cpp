/*
 * Turns the cameras and lights of a document's libraries into node attributes. ImportCamera and
 * ImportLight first put a new attribute on a node through AddAttribute, then fill it from the
 * common technique and after that from this system's own profile. Each element they read also goes
 * to AddTarget, which enters it in Targets if a channel names it, so that the animation import can
 * find its curve later. The channels must have been indexed before, because GetTargetKey compares
 * with their keys.
 */
#include "ozafilesdk/collada/daeparameters.h"
#include "ozafilesdk/collada/daetext.h"
#include "ozafilesdk/collada/kozareadingcollada.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// The content has to be a variable of its own: text points into it while the number is read.
double ReadNumber(xmlNode* element) {
    const DAE_Content content(element);
    const char* text = content;
    return strtodouble(&text);
}

// Takes the table by reference to know its length. Null means that the table has no such element,
// which lets callers try other names.
template <std::size_t Count>
const DAE_CameraNumber* FindNumber(const DAE_CameraNumber (&numbers)[Count], xmlNode* element) {
    const auto* found = std::ranges::find_if(
        numbers, [&](const DAE_CameraNumber& number) { return DAE_IsType(element, number.Name); });
    return found == std::end(numbers) ? nullptr : found;
}

} // namespace

/// What the channels that move the element call it: its owner's name and its "sid". Empty when there are
/// none.
KString KOzaReaderCollada::GetTargetKey(const KString& owner, xmlNode* element) const {
    // Without any channel the "sid" isn't even read, which spares most of the work for documents
    // that have no animation.
    const KString sid = mReading->TargetKeys.GetCount() > 0 ? DAE_GetProperty(element, "sid") : KString();
    if (sid.IsEmpty())
        return {};
    const KString key = KOzaSdkManager::PrefixName("Model::", owner) + "/" + sid;
    // Only keys that a channel names are returned, so Targets doesn't fill up with elements that
    // nothing moves.
    return mReading->TargetKeys.Get(key) ? key : KString();
}

/// Makes the channels that move the element find it.
void KOzaReaderCollada::AddTarget(const KString& owner, xmlNode* element, int axis) {
    const KString key = GetTargetKey(owner, element);
    // Stores the element's name and not its "sid", because FindCurves searches its table by the
    // kind of element: a "rotate" may have any "sid". The axis tells several turns of one node
    // apart.
    if (!key.IsEmpty())
        mReading->Targets.Add(key) = {reinterpret_cast<const char*>(element->name), axis};
}

/// Keeps the attribute of a library. It has all its values only while it is on a node.
void KOzaReaderCollada::AddAttribute(const KString& id, KOzaNodeAttribute* attribute) {
    // This node takes the library's id as its name and serves to hold the attribute while its
    // values are set. Instances find the attribute by the same id in Attributes.
    KOzaNode* node = mManager.CreateKOzaNode(id);
    node->SetNodeAttribute(attribute);
    mReading->AttributeNodes.push_back(node);
    mReading->Attributes.Add(id, attribute);
}

// Cameras.

bool KOzaReaderCollada::ImportCamera(xmlNode* element) {
    const KString id = DAE_GetProperty(element, "id");
    xmlNode* optics = findChildByType(element, "optics");
    if (!optics)
        return Fail("ERROR: Camera node " + id + " has no <optics> node.");
    xmlNode* common = getTechniqueCommonNode(optics);
    if (!common)
        return Fail("ERROR: no <technique> node found for camera node " + id);

    KOzaCamera& camera = *mManager.CreateKOzaCamera();
    // Has to come before any value is set, since the attribute keeps them all only while it is on
    // a node.
    AddAttribute(id, &camera);
    // Any element but the two projections fails the camera. If there are several, each is read in
    // turn and the last decides the projection type.
    for (xmlNode* child = DAE_GetElement(common->children); child; child = DAE_GetElement(child->next)) {
        if (!DAE_IsType(child, "perspective") && !DAE_IsType(child, "orthographic"))
            return Fail("ERROR: unknown camera type: " + DAE_GetType(child));
        camera.SetProjectionType(DAE_IsType(child, "perspective") ? KOzaCamera::ePerspective
                                                                  : KOzaCamera::eOrthographic);
        ImportProjection(child, camera, id);
    }
    // Comes after the common part, so a value set by both is taken from the profile. A camera
    // without the profile is complete as well.
    if (xmlNode* film = getTechniqueNode(optics, kDaeProfile))
        ImportFilm(film, camera, id);
    return true;
}

void KOzaReaderCollada::ImportProjection(xmlNode* element, KOzaCamera& camera, const KString& id) {
    // Marks an angle that the document doesn't give. Zero wouldn't do, as the tests below take it
    // for a given angle.
    constexpr double kAbsent = -1;
    double angleX = kAbsent, angleY = kAbsent;
    double width = 0, height = 0;
    // A sign of 0 stores the number; any other adds it, so that two elements make up one size
    // whatever their order. LEFT of -1 and RIGHT of 2 give a width of 1 + 2 = 3.
    const struct {
        const char* Name;
        double& Value;
        double Sign;
    } kValues[] = {{"xfov", angleX, 0}, {"yfov", angleY, 0}, {"LEFT", width, -1},
                   {"RIGHT", width, 1}, {"TOP", height, -1}, {"BOTTOM", height, 1}};

    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        const double number = ReadNumber(child);
        const auto* value =
            std::ranges::find_if(kValues, [&](const auto& row) { return DAE_IsType(child, row.Name); });
        // The names are tried in turn and the first match takes the number. An "aspect_ratio"
        // keeps the width and changes the height: 640 with a ratio of 2 gives 320. A ratio of zero
        // or less isn't divided by and ends in the warning.
        if (value != std::end(kValues))
            value->Value = value->Sign == 0 ? number : value->Value + value->Sign * number;
        else if (const DAE_CameraNumber* plane = FindNumber(kDaeCameraPlanes, child))
            (camera.*plane->Set)(number);
        else if (DAE_IsType(child, "xmag") || DAE_IsType(child, "ymag"))
            camera.SetOrthoZoom(number);
        else if (DAE_IsType(child, "aspect_ratio") && number > 0)
            camera.SetAspect(KOzaCamera::eWindowSize, camera.GetAspectWidth(),
                             camera.GetAspectWidth() / number);
        else
            WarnOnce("Warning: Unrecognized camera parameter: ", DAE_GetType(child));
        AddTarget(id, child);
    }
    // Comes after the loop because only then are both edges of each side known. It replaces the
    // aspect from an "aspect_ratio", and needs both sizes.
    if (width != 0 && height != 0)
        camera.SetAspect(KOzaCamera::eWindowSize, width, height);

    // Which angle counts depends on those that are there.
    if (angleX >= 0 && angleY >= 0) {
        // FindCurves reads this mode to choose between the curves for x and y and the common one,
        // so the mode and the angles set here must go together.
        camera.SetApertureMode(KOzaCamera::eHorizontalAndVertical);
        camera.SetDefaultFieldOfViewX(angleX);
        camera.SetDefaultFieldOfViewY(angleY);
    } else if (angleX >= 0 || angleY >= 0) {
        camera.SetApertureMode(angleX >= 0 ? KOzaCamera::eHorizontal : KOzaCamera::eVertical);
        // The missing angle is -1, so the larger one is the one given: 45 and -1 make 45. With no
        // angle at all, the camera keeps its mode and its field of view.
        camera.SetDefaultFieldOfView(std::max(angleX, angleY));
    }
}

void KOzaReaderCollada::ImportFilm(xmlNode* element, KOzaCamera& camera, const KString& id) {
    // The point is one unit along the negative z axis, the way a COLLADA camera looks. It is set
    // before the loop, so that whatever an element says about the same value counts.
    camera.SetDefaultCameraInterestPosition({0, 0, -1, 1});
    camera.SetSpecificDistance(5.0);
    for (xmlNode* child = DAE_GetElement(element->children); child; child = DAE_GetElement(child->next)) {
        const double value = ReadNumber(child);
        // Only the lengths in the table are converted to inches. Other numbers, such as ratios,
        // would be spoiled by that.
        if (const DAE_CameraNumber* number = FindNumber(kDaeCameraFilm, child))
            (camera.*number->Set)(DAE_IsFilmLength(*number) ? DAE_ToInches(value) : value);
        else
            WarnOnce("Warning: Unrecognized TAVO camera parameter: ", DAE_GetType(child));
        AddTarget(id, child);
    }
}

// Lights.

bool KOzaReaderCollada::ImportLight(xmlNode* element) {
    constexpr char kUnsupported[] = "Warning: light parameter not supported by OZA: ";
    constexpr const char* kUnsupportedValues[] = {"constant_attenuation", "linear_attenuation",
                                                  "quadratic_attenuation", "falloff_exponent"};
    const KString id = DAE_GetProperty(element, "id");
    KOzaLight& light = *mManager.CreateKOzaLight();
    // As with cameras, the light goes on a node before its values are set.
    AddAttribute(id, &light);

    xmlNode* common = getTechniqueCommonNode(element);
    // A light without a common technique skips this loop and keeps its defaults, apart from what
    // the own profile gives.
    for (xmlNode* type = common ? DAE_GetElement(common->children) : nullptr; type;
         type = DAE_GetElement(type->next)) {
        // The position in this table becomes the light type below.
        const auto* known =
            std::ranges::find_if(kDaeLightTypes, [&](const char* name) { return DAE_IsType(type, name); });
        if (DAE_IsType(type, "ambient"))
            mLog.AddOnce("ambient",
                         "Warning: AMBIENT light type not supported by OZA. Setting to DIRECTIONAL.\n");
        else if (known == std::end(kDaeLightTypes))
            return Fail("ERROR: Unknown light type: " + DAE_GetType(type));
        // The cast relies on kDaeLightTypes having the order of ELightType; a change to one needs
        // the same change to the other. Only "ambient" can get here without being in the table,
        // and it becomes an infinite light.
        light.SetLightType(known == std::end(kDaeLightTypes)
                               ? KOzaLight::eInfinite
                               : static_cast<KOzaLight::ELightType>(known - kDaeLightTypes));

        for (xmlNode* child = DAE_GetElement(type->children); child; child = DAE_GetElement(child->next)) {
            // Also serves as the test for the whole list of unsupported names below. Those only
            // warn, while a name that is in neither place fails the light.
            const auto isChild = [&](const char* name) { return DAE_IsType(child, name); };
            if (isChild("color"))
                light.SetDefaultColor(strtocolor(DAE_Content(child)));
            else if (isChild("falloff_angle"))
                light.SetDefaultConeAngle(ReadNumber(child));
            else if (std::ranges::any_of(kUnsupportedValues, isChild))
                WarnOnce(kUnsupported, DAE_GetType(child));
            else
                return Fail("ERROR: Unknown light parameter " + DAE_GetType(child) + " on light " + id);
            // Unsupported parameters are noted too if a channel names them. The channel then finds
            // its target, and FindCurves can tell what is lost.
            AddTarget(id, child);
        }
    }

    xmlNode* own = getTechniqueNode(element, kDaeProfile);
    // Without the profile there is nothing to go through. Unlike in the common part, an unknown
    // element here only warns.
    for (xmlNode* child = own ? DAE_GetElement(own->children) : nullptr; child;
         child = DAE_GetElement(child->next)) {
        // The document has 1 where the light has 100 percent: 0.8 becomes 80.
        if (DAE_IsType(child, "intensity"))
            light.SetDefaultIntensity(ReadNumber(child) * 100);
        else
            WarnOnce(kUnsupported, DAE_GetType(child));
        AddTarget(id, child);
    }
    return true;
}

} // namespace ozaplugins_200602
