/*
 * Cameras, lights and the camera switcher go out as fields in one of two layouts, chosen by
 * context.IsBeforeVersion6(). The old layout spells out nearly everything, partly through the row
 * tables that the reader shares; the newer one writes a few fields and leaves the rest to
 * properties. Fields written by hand must agree with the reader in name and, where one field holds
 * several values, in their order.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/oza/kozacamerablocks.h"
#include "ozafilesdk/oza/kozacamerafields.h"
#include "ozafilesdk/oza/kozanodeblocks.h"

namespace ozaplugins_200602 {

namespace {

// Writes the full old layout. The flag noType drops only the first "Type" field; "TypeFlags" is
// written either way.
void WriteCameraBeforeVersion6(KOzaWriteContext& context, KOzaCamera& camera, bool noType) {
    KOza& file = context.File;
    if (!noType)
        file.FieldWriteC("Type", "Camera");
    file.FieldWriteC("TypeFlags", "Camera");
    // This number steers the reader: above 116 it reads sizes as real numbers, from 200 on a
    // medium instead of an image file, and from 210 on the focal length. A lower number would make
    // it look for other fields than those written below.
    file.FieldWriteI("Version", 220);
    // A camera without a node is still written here, with an empty name, whereas the newer layout
    // writes nothing for it.
    file.FieldWriteC("Name", camera.GetNode() ? camera.GetNode()->GetName() : "");
    KOzaWriteFields(file, kCameraPlaceFields, camera);

    // The picture.
    file.FieldWriteI("Type", camera.GetProjectionType());
    // "Custom" stands in for a format that has no row in the table.
    file.FieldWriteC("FormatName", kCameraFormats.GetText(camera.GetFormat(), "Custom"));
    file.FieldWriteI("AspectType", camera.GetAspectRatioMode());
    file.FieldWriteD("AspectW", camera.GetAspectWidth());
    file.FieldWriteD("AspectH", camera.GetAspectHeight());
    file.FieldWriteD("PixelRatio", camera.GetPixelRatio());
    file.FieldWriteD("NearPlane", camera.GetNearPlane());
    file.FieldWriteD("FarPlane", camera.GetFarPlane());
    file.FieldWriteI("CameraLock", camera.GetMouseLock());

    // Film and lens.
    file.FieldWriteC("ApertureFormat", kApertureFormats.GetText(camera.GetApertureFormat(), "Custom"));
    file.FieldWriteI("ApertureMode", camera.GetApertureMode());
    // The reader takes the two values by position, width first.
    const double aperture[] = {camera.GetApertureWidth(), camera.GetApertureHeight()};
    file.FieldWriteDn("CameraAperture", aperture, 2);
    file.FieldWriteD("SqueezeRatio", camera.GetSqueezeRatio());
    file.FieldWriteD("FocalLength", camera.GetDefaultFocalLength());
    // The field of view goes along under this name, though ReadPictureAndFilm looks at it only in
    // versions below 210.
    file.FieldWriteD("Aperture", camera.GetDefaultFieldOfView());
    KOzaWriteFields(file, kCameraLensFields, camera);

    // Without a medium there is no field at all.
    if (const char* media = camera.GetBackgroundMediaName())
        file.FieldWriteC("Media", media);
    KOzaWriteFields(file, kCameraDisplayFields, camera);
    file.FieldWriteD("CameraOrthoZoom", camera.GetOrthoZoom());

    // The block stays open until the function returns, so anything written after this line lands
    // inside it. That is why the zoom, which the reader expects outside, is written before. The
    // braces below close each field before the next one opens.
    const KOza::WriteBlock block(file, "CameraAndLens");
    {
        const KOza::WriteField field(file, "DepthOfField");
        file.FieldWriteI(camera.GetUseDepthOfField());
        file.FieldWriteI(camera.GetFocusDistanceSource());
        file.FieldWriteD(camera.GetFocusAngle());
        file.FieldWriteD(camera.GetSpecificDistance());
    }
    {
        const KOza::WriteField field(file, "Antialiasing");
        file.FieldWriteI(camera.GetUseAntialiasing());
        file.FieldWriteI(camera.GetAntialiasingMethod());
        file.FieldWriteD(camera.GetAntialiasingIntensity());
    }
    {
        const KOza::WriteField field(file, "OverSampling");
        file.FieldWriteI(camera.GetNumberOfSamples());
        file.FieldWriteI(camera.GetSamplingType());
        file.FieldWriteI(camera.GetUseAccumulationBuffer());
    }
    // Written after the braces of the last group, so that it is a field of the block and not one
    // more value of "OverSampling".
    file.FieldWriteI("UseOverSamplingTime", camera.GetRenderOptionsUsageTime());
}

/// What the camera index counts.
void WriteCameraNames(KOza& file, const KOzaCameraSwitcher& switcher) {
    // All names go into a single field. The reader takes values until none remain, so nothing else
    // may be added to it.
    const KOza::WriteField names(file, "CameraIndexName");
    for (unsigned i = 0; i < switcher.GetCameraNameCount(); ++i)
        file.FieldWriteC(switcher.GetCameraName(i));
}

} // namespace

// The camera goes to the full old layout or to the short one below. Here noType has no effect; it
// matters to the old layout alone.
void WriteKOzaCamera(KOzaWriteContext& context, KOzaCamera& camera, bool noType) {
    if (context.IsBeforeVersion6())
        return WriteCameraBeforeVersion6(context, camera, noType);
    if (!camera.GetNode())
        return;

    // The rest are properties.
    KOza& file = context.File;
    WriteNodeType(context, *camera.GetNode());
    file.FieldWriteI("GeometryVersion", 124);
    KOzaWriteTriple(file, "Position", camera.GetPosition());
    KOzaWriteTriple(file, "Up", camera.GetUpVector());
    KOzaWriteTriple(file, "LookAt", camera.GetDefaultCameraInterestPosition());
    file.FieldWriteI("ShowInfoOnMoving", camera.GetShowInfoOnMoving());
    file.FieldWriteI("ShowAudio", camera.GetShowAudio());
    KOzaWriteTriple(file, "AudioColor", camera.GetAudioColor());
    file.FieldWriteD("CameraOrthoZoom", camera.GetOrthoZoom());
}

// From version 6 on the fields only say that this is a light. Its type, colour and the other
// values are written for older files alone.
void WriteKOzaLight(KOzaWriteContext& context, KOzaLight& light) {
    KOza& file = context.File;
    if (!context.IsBeforeVersion6()) {
        file.FieldWriteC("TypeFlags", "Light");
        file.FieldWriteI("GeometryVersion", 124);
        return;
    }
    file.FieldWriteC("Type", "Light");
    file.FieldWriteC("TypeFlags", "Light");
    file.FieldWriteI("GeometryVersion", 123);
    // Above 201, as ReadKOzaLight demands before it takes the colour and the rows of kLightFields.
    file.FieldWriteI("LightTypeVersion", 202);
    file.FieldWriteI("LightType", light.GetLightType());
    file.FieldWriteI("CastLight", light.GetCastLight());
    KOzaColor color;
    KOzaWriteTriple(file, "Color", light.GetDefaultColor(color));
    KOzaWriteFields(file, kLightFields, light);
}

// The two layouts differ in the version number, the name and the place of the camera names. The
// prefix "Model::" belongs to the newer one, and ConvertCameraName takes it off again.
void WriteKOzaCameraSwitcher(KOzaWriteContext& context, KOzaCameraSwitcher& switcher) {
    KOza& file = context.File;
    const bool isBefore = context.IsBeforeVersion6();
    if (isBefore)
        file.FieldWriteC("AnimationMode", "Global");
    file.FieldWriteI("Version", isBefore ? 100 : 101);
    file.FieldWriteC("Name", isBefore ? "Camera Switcher" : "Model::Camera Switcher");
    file.FieldWriteI("CameraId", switcher.GetDefaultCameraIndex());
    file.FieldWriteI("CameraName", 100);
    // Before version 6 the names are left to WriteCameraSwitcher, which puts the same field at the
    // end of its block.
    if (!isBefore)
        WriteCameraNames(file, switcher);
}

void WriteCameraSwitcher(KOzaWriteContext& context) {
    KArrayTemplate<KOzaNode*> cameras;
    context.Scene.GetEntity()->FillNodeArray(cameras, KOzaNodeAttribute::eCamera, true);
    KOzaNode* node = context.Scene.GetCameraSwitcher();
    // Tested before the block opens, so that a scene without cameras or without a switcher gets no
    // empty "Switcher" block.
    if (cameras.GetCount() == 0 || !node)
        return;

    KOza& file = context.File;
    const KOza::WriteBlock block(file, "Switcher");
    file.FieldWriteI("Version", 194);
    WriteKOzaNodeAnimationSettings(context, *node);
    WriteKOzaNodeShading(context, *node);
    WriteKOzaNodeCullingType(context, *node);
    WriteKOzaNodeLimits(context, *node);
    WriteKOzaNodeTarget(context, *node);
    WriteKOzaNodeAnimatedProperties(context, *node);
    WriteKOzaNodeAttribute(context, *node);

    // A switcher without names counts the cameras of the scene.
    const KOzaCameraSwitcher* switcher = node->GetCameraSwitcher();
    // The switcher's own list goes first because the camera index counts its entries. The scene's
    // cameras serve only when that list is empty, with the first one as number 1.
    if (switcher && switcher->GetCameraNameCount() > 0)
        return WriteCameraNames(file, *switcher);
    const KOza::WriteField names(file, "CameraIndexName");
    for (const KOzaNode* camera : cameras)
        file.FieldWriteC(camera->GetName());
}

} // namespace ozaplugins_200602
