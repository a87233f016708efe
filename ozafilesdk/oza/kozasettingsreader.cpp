/*
 * Brings light, fog, shadow planes, cameras and time settings from the file into the scene.
 * ReadGlobalSettings restores defaults first and then lets one function for each block overwrite
 * what the file has. In the newer layout all these blocks lie inside "Version5"; in the older one
 * they stand where the caller is, and "Settings" also holds the producer cameras. Fields are
 * looked up by name, so their order within a block matters only where a name repeats.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozacamerablocks.h"
#include "ozafilesdk/oza/kozasettingsblocks.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"

#include <algorithm>
#include <optional>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Both the block and the field must be there; otherwise the restored default colour stays.
void ReadAmbientColor(KOza& file, KOzaGlobalLightSettings& light) {
    const KOza::ReadBlock block{file, "AmbientRenderSettings"};
    const KOza::ReadField field{file, "AmbientLightColor"};
    if (!block || !field)
        return;
    double values[4];
    file.FieldReadDn(values, 4);
    light.SetAmbientColor(KOzaColor(values[0], values[1], values[2], values[3]));
}

void ReadFogOption(KOza& file, KOzaGlobalLightSettings& light) {
    const KOza::ReadBlock block{file, "FogOptions"};
    if (!block)
        return;
    light.SetFogEnable(file.FieldReadI("FlogEnable", 0) != 0);
    light.SetFogMode(static_cast<KOzaGlobalLightSettings::EFogMode>(file.FieldReadI("FogMode", 0)));
    light.SetFogDensity(file.FieldReadD("FogDensity", 0));
    // Each is clamped against the other that is set at the time.
    const double start = file.FieldReadD("FogStart", 0);
    // Start goes to 0 first so that an earlier start of, say, 80 cannot hold back an end of 60.
    // The end is never set below the start: 50 and 100 arrive as they are, while 50 and 20 become
    // 50 and 50.
    light.SetFogStart(0);
    light.SetFogEnd(std::max(start, file.FieldReadD("FogEnd", 0)));
    light.SetFogStart(start);
    // Three numbers are enough, since the writer's fourth is a constant 1.
    if (const KOza::ReadField color{file, "FogColor"}) {
        double values[3];
        file.FieldReadDn(values, 3);
        light.SetFogColor(KOzaColor(values[0], values[1], values[2], 1.0));
    }
}

// The planes present are removed first, so those of the file replace them and are not added to
// them.
void ReadShadowPlane(KOza& file, KOzaGlobalLightSettings& light) {
    light.RemoveAllShadowPlanes();
    const KOza::ReadBlock block{file, "ShadowPlanes"};
    // The count only tells whether to go on. If it is missing or 0, the shadow switch and
    // intensity keep their defaults too.
    if (!block || file.FieldReadI("Count", 0) <= 0)
        return;
    // The file says how many there are; what counts is how many come.
    while (const KOza::ReadField field{file, "Plane"}) {
        KOzaGlobalLightSettings::KOzaShadowPlane plane;
        // The values have no names, so their order is fixed: three for the origin, three for the
        // normal, then the switch.
        for (KOzaVector4* vector : {&plane.mOrigin, &plane.mNormal})
            for (int axis = 0; axis < 3; ++axis)
                (*vector)[axis] = file.FieldReadD();
        plane.mEnable = file.FieldReadI() != 0;
        light.AddShadowPlane(plane);
    }
    light.SetShadowEnable(file.FieldReadI("UseShadow", 0) != 0);
    light.SetShadowIntensity(file.FieldReadD("ShadowIntensity", 0));
}

void ReadTimeMarkers(KOza& file, KOzaGlobalTimeSettings& time) {
    while (const KOza::ReadField field{file, "TimeMarker"}) {
        KOzaGlobalTimeSettings::KOzaTimeMarker marker;
        marker.mName = file.FieldReadC();
        // The name is a value of the field and has to be read before the block opens. A marker
        // without a block is dropped.
        const KOza::ReadBlock content{file};
        if (!content)
            continue;
        marker.mTime = file.FieldReadT("Time");
        marker.mLoop = file.FieldReadI("Loop", 0) != 0;
        time.AddTimeMarker(marker);
    }
    // Read after the markers, because the index is checked against their number: with three
    // markers 0 to 2 are taken, while 3 or the default of -1 changes nothing.
    const int current = file.FieldReadI("ReferenceTimeIndex", -1);
    if (current >= 0 && current < time.GetTimeMarkerCount())
        time.SetCurrentTimeMarker(current);
}

/// The content of "Settings", which is open.
void ReadGlobalTimeSettings(KOza& file, KOzaGlobalTimeSettings& time) {
    const KString frameRate = file.FieldReadC("FrameRate", "0.0");
    // "0.0" also stands for a missing field. The current mode is converted to the old numbers to
    // serve as the default, so a file without "TimeMode" either gets the current mode converted
    // there and back.
    if (frameRate == "0.0") {
        // Files that know no frame rates have numbers of their own for the modes.
        const int oldMode = KTime_GetOldTimeModeCorrespondance(time.GetTimeMode());
        time.SetTimeMode(KTime_GetTimeModeFromOldValue(file.FieldReadI("TimeMode", oldMode)));
    } else
        time.SetTimeMode(KTime_GetTimeModeFromFrameRate(frameRate));
    time.SetTimeProtocol(
        static_cast<KTime::ETimeProtocol>(file.FieldReadI("TimeFormat", time.GetTimeProtocol())));
    time.SetSnapOnFrameMode(static_cast<KOzaGlobalTimeSettings::ESnapOnFrameMode>(
        file.FieldReadI("SnapOnFrames", time.GetSnapOnFrameMode())));
    ReadTimeMarkers(file, time);
}

void ReadGlobalCameraSettings(KOza& file, KOzaGlobalCameraSettings& cameras) {
    const KOza::ReadBlock block{file, "RendererSetting"};
    if (!block)
        return;
    const KString camera = file.FieldReadC("DefaultCamera", cameras.GetDefaultCamera());
    cameras.SetDefaultCamera(ConvertCameraName(camera));
    cameras.SetDefaultViewingMode(static_cast<KOzaGlobalCameraSettings::EViewingMode>(
        file.FieldReadI("DefaultViewingMode", cameras.GetDefaultViewingMode())));
}

// Fills the cameras that the scene already has and creates none. A block whose name matches no
// producer camera is skipped.
void ReadProducerCameras(KOzaReadContext& context) {
    KOza& file = context.File;
    while (const KOza::ReadField field{file, "Camera"}) {
        const KString name = ConvertCameraName(file.FieldReadC());
        KOzaNode* node = context.Scene.GetGlobalCameraSettings().GetCameraNode(name);
        const KOza::ReadBlock content{file};
        if (!content || !node || !node->GetCamera())
            continue;
        // The version of the node comes before that of the camera.
        if (file.FieldGetInstanceCount("Version") > 1)
            file.FieldReadI("Version", 0);
        ReadKOzaCamera(context, *node->GetCamera());
    }
}

} // namespace

void ReadGlobalSettings(KOzaReadContext& context) {
    KOza& file = context.File;
    KOzaScene& scene = context.Scene;
    const bool isBefore = context.IsBeforeVersion6();
    // Keeps "Version5" open until the function ends, so that all later lookups happen inside it.
    // It stays empty for the older layout, which has no such block.
    std::optional<KOza::ReadBlock> version5;
    if (!isBefore && !version5.emplace(file, "Version5"))
        return;

    KOzaGlobalLightSettings& light = scene.GetGlobalLightSettings();
    light.RestoreDefaultSettings();
    ReadAmbientColor(file, light);
    ReadFogOption(file, light);
    ReadShadowPlane(file, light);

    KOzaGlobalCameraSettings& cameras = scene.GetGlobalCameraSettings();
    // In the newer layout the camera settings are not reset, so their current values stand in for
    // what "RendererSetting" lacks.
    if (isBefore)
        cameras.RestoreDefaultSettings();
    ReadGlobalCameraSettings(file, cameras);
    scene.GetGlobalTimeSettings().RestoreDefaultSettings();
    if (const KOza::ReadBlock settings{file, "Settings"}) {
        if (isBefore)
            ReadProducerCameras(context);
        ReadGlobalTimeSettings(file, scene.GetGlobalTimeSettings());
    }
}

} // namespace ozaplugins_200602
