/*
 * Writes the scene's light, fog, shadow, camera and time settings as the blocks that
 * ReadGlobalSettings looks for. In the newer layout WriteGlobalSettings wraps them all in
 * "Version5". In the older one they stand directly where the caller is, and "Settings" carries the
 * producer cameras ahead of the time settings. Blocks and fields are closed by the end of their
 * scope, so the braces and the place of each guard decide what is nested in what. Writing the
 * older layout also changes the producer cameras' visibility and shading in the scene.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozareference.h"
#include "ozafilesdk/oza/kozacamerablocks.h"
#include "ozafilesdk/oza/kozafieldtable.h"
#include "ozafilesdk/oza/kozanodeblocks.h"
#include "ozafilesdk/oza/kozasettingsblocks.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"

#include <optional>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

void WriteAmbientColor(KOza& file, const KOzaGlobalLightSettings& light) {
    const KOza::WriteBlock block(file, "AmbientRenderSettings");
    file.FieldWriteI("Version", 101);
    const KOzaColor color = light.GetAmbientColor();
    const double values[] = {color.mRed, color.mGreen, color.mBlue, color.mAlpha};
    file.FieldWriteDn("AmbientLightColor", values, 4);
}

void WriteFogOption(KOza& file, const KOzaGlobalLightSettings& light) {
    const KOza::WriteBlock block(file, "FogOptions");
    file.FieldWriteI("FlogEnable", light.GetFogEnable());
    // The mode goes out as the plain number of its enumerator and is cast back on reading, so
    // renumbering the enumerators would change the meaning of existing files.
    file.FieldWriteI("FogMode", light.GetFogMode());
    file.FieldWriteD("FogDensity", light.GetFogDensity());
    file.FieldWriteD("FogStart", light.GetFogStart());
    file.FieldWriteD("FogEnd", light.GetFogEnd());
    const KOzaColor color = light.GetFogColor();
    // The alpha of the fog colour is not kept: 1 is written whatever the scene has.
    const double values[] = {color.mRed, color.mGreen, color.mBlue, 1.0};
    file.FieldWriteDn("FogColor", values, 4);
}

void WriteShadowPlaneSection(KOzaWriteContext& context, KOzaGlobalLightSettings& light) {
    KOza& file = context.File;
    const KOza::WriteBlock block(file, "ShadowPlanes");
    context.WriteTitle("Shadow Planes Section ", 52);
    file.FieldWriteI("Version", 108);
    // The reader skips the whole block unless this count is above 0, though it then takes as many
    // planes as it finds.
    file.FieldWriteI("Count", light.GetShadowPlaneCount());
    for (int i = 0; i < light.GetShadowPlaneCount(); ++i) {
        const auto& plane = *light.GetShadowPlane(i);
        const KOza::WriteField field(file, "Plane");
        // Seven values without names for each plane: origin x, y, z, normal x, y, z and the
        // switch. ReadShadowPlane relies on this order.
        for (const KOzaVector4* vector : {&plane.mOrigin, &plane.mNormal})
            for (int axis = 0; axis < 3; ++axis)
                file.FieldWriteD((*vector)[axis]);
        file.FieldWriteI(plane.mEnable);
    }
    file.FieldWriteI("UseShadow", light.GetShadowEnable());
    file.FieldWriteD("ShadowIntensity", light.GetShadowIntensity());
}

void WriteGlobalTimeSettings(KOza& file, KOzaGlobalTimeSettings& time) {
    file.FieldWriteC("FrameRate", KTime_GetGlobalFrameRateString(time.GetTimeMode()));
    file.FieldWriteI("TimeFormat", time.GetTimeProtocol());
    file.FieldWriteI("SnapOnFrames", time.GetSnapOnFrameMode());
    // May stand before the markers, although it is an index into them, because the reader fetches
    // it by name after it has added them.
    file.FieldWriteI("ReferenceTimeIndex", time.GetCurrentTimeMarker());
    for (int i = 0; i < time.GetTimeMarkerCount(); ++i) {
        const auto& marker = *time.GetTimeMarker(i);
        const KOza::WriteField field(file, "TimeMarker");
        // The name is a value of the field itself and so must come before the block that holds
        // time and loop.
        file.FieldWriteC(marker.mName);
        const KOza::WriteBlock content(file);
        file.FieldWriteT("Time", marker.mTime);
        file.FieldWriteI("Loop", marker.mLoop);
    }
}

void WriteGlobalCameraSettings(KOza& file, const KOzaGlobalCameraSettings& cameras) {
    const KOza::WriteBlock block(file, "RendererSetting");
    file.FieldWriteC("DefaultCamera", cameras.GetDefaultCamera());
    file.FieldWriteI("DefaultViewingMode", cameras.GetDefaultViewingMode());
}

/// Before version 6, these blocks are the only place of the producer cameras.
void WriteProducerCamera(KOzaWriteContext& context, KOzaNode& node) {
    KOza& file = context.File;
    // Set on the node itself, so that WriteKOzaNodeShading below puts wireframe into the file.
    node.SetShadingMode(KOzaNode::eShadingWireframe);
    const KOza::WriteField field(file, "Camera");
    file.FieldWriteC(node.GetName());
    const KOza::WriteBlock block(file);
    // The version of the node's part. It must come before what WriteKOzaCamera writes, as the
    // reader takes the first of two "Version" fields for the node's.
    file.FieldWriteI("Version", 194);
    WriteKOzaNodeAnimationSettings(context, node);
    WriteKOzaNodeShading(context, node);
    WriteKOzaNodeCullingType(context, node);
    WriteKOzaNodeLimits(context, node);
    WriteKOzaNodeAnimatedProperties(context, node);
    if (node.GetCamera())
        WriteKOzaCamera(context, *node.GetCamera(), true);
}

void WriteSettingsBeforeVersion6(KOzaWriteContext& context) {
    using Cameras = KOzaGlobalCameraSettings;
    KOza& file = context.File;
    const KOza::WriteBlock block(file, "Settings");
    for (const auto producer : {Cameras::ePerspective, Cameras::eTop, Cameras::eFront, Cameras::eRight,
                                Cameras::eLeft, Cameras::eBack, Cameras::eBottom})
        if (const KOzaReference<KOzaNode> node =
                context.Scene.GetGlobalCameraSettings().GetCameraNode(producer)) {
            // Done before the camera is written, so its block describes a hidden node. Producer
            // cameras that do not exist are left out.
            node->SetVisibility(false);
            // Whoever hears of it may have ended the camera.
            if (node)
                WriteProducerCamera(context, *node);
        }

    KOzaGlobalTimeSettings& time = context.Scene.GetGlobalTimeSettings();
    // The mode in the old numbering, which only this layout gets. ReadGlobalTimeSettings falls
    // back on it when "FrameRate" is missing or "0.0".
    file.FieldWriteI("TimeMode", KTime_GetOldTimeModeCorrespondance(time.GetTimeMode()));
    WriteGlobalTimeSettings(file, time);
}

} // namespace

void WriteGlobalSettings(KOzaWriteContext& context) {
    KOza& file = context.File;
    KOzaScene& scene = context.Scene;
    const bool isBefore = context.IsBeforeVersion6();
    // Holds "Version5" open to the end of the function. It is filled only after the title and the
    // comment, so that these stand in front of the block and not inside it.
    std::optional<KOza::WriteBlock> version5;
    if (!isBefore) {
        context.WriteTitle("Version 5 settings");
        file.WriteComments("");
        version5.emplace(file, "Version5");
    }

    KOzaGlobalLightSettings& light = scene.GetGlobalLightSettings();
    WriteAmbientColor(file, light);
    WriteFogOption(file, light);
    // Without planes the block is left out, switch and intensity included; the reader then has no
    // planes and default values for both.
    if (light.GetShadowPlaneCount() > 0)
        WriteShadowPlaneSection(context, light);
    if (isBefore) {
        WriteGlobalCameraSettings(file, scene.GetGlobalCameraSettings());
        WriteSettingsBeforeVersion6(context);
        return;
    }
    {
        // The braces close "Settings" before "RendererSetting" is written. The reader looks for
        // the two side by side and would not find one nested in the other.
        const KOza::WriteBlock block(file, "Settings");
        WriteGlobalTimeSettings(file, scene.GetGlobalTimeSettings());
    }
    WriteGlobalCameraSettings(file, scene.GetGlobalCameraSettings());
}

} // namespace ozaplugins_200602
