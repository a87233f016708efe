/*
 * Cameras, lights and the camera switcher are filled from the fields of a file here, and links
 * that go by name are settled afterwards. ReadKOzaCamera takes nearly the whole camera from fields
 * before version 6, and a handful of them later. Old cameras with an image file are queued in
 * context.CameraBackgrounds, so ResolveCameraBackgrounds belongs after both the cameras and the
 * textures. ReorderCameraSwitcherIndices needs the switcher's names and the scene's cameras in
 * place, since it turns the one numbering into the other.
 */
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozatakenode.h"
#include "ozafilesdk/oza/kozacamerablocks.h"
#include "ozafilesdk/oza/kozacamerafields.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"

#include <cstring>

namespace ozaplugins_200602 {

namespace {

constexpr const char* kModelPrefix = "Model::";

/// The blocks of rendering options.
void ReadCameraAndLens(KOza& file, KOzaCamera& camera) {
    using Types = KOzaCameraTypes;
    // The values of such a field have no names and are told apart by position alone, so the order
    // of these reads must match the writer's. Without the field the camera keeps what it has.
    if (const KOza::ReadField field{file, "DepthOfField"}) {
        camera.SetUseDepthOfField(file.FieldReadI() != 0);
        camera.SetFocusDistanceSource(static_cast<Types::ECameraFocusDistanceSource>(file.FieldReadI()));
        camera.SetFocusAngle(file.FieldReadD());
        camera.SetSpecificDistance(file.FieldReadD());
    }
    if (const KOza::ReadField field{file, "Antialiasing"}) {
        camera.SetUseAntialiasing(file.FieldReadI() != 0);
        camera.SetAntialiasingMethod(static_cast<Types::ECameraAntialiasingMethod>(file.FieldReadI()));
        camera.SetAntialiasingIntensity(file.FieldReadD());
    }
    if (const KOza::ReadField field{file, "OverSampling"}) {
        camera.SetNumberOfSamples(file.FieldReadI());
        camera.SetSamplingType(static_cast<Types::ECameraSamplingType>(file.FieldReadI()));
        camera.SetUseAccumulationBuffer(file.FieldReadI() != 0);
    }
    // This one is a field of its own within the block and counts as 1 when it is absent.
    camera.SetRenderOptionsUsageTime(
        static_cast<Types::ECameraRenderOptionsUsageTime>(file.FieldReadI("UseOverSamplingTime", 1)));
}

void ReadPictureAndFilm(KOza& file, KOzaCamera& camera, int version) {
    using Types = KOzaCameraTypes;

    // The size was stored in whole numbers first. A format that the camera knows comes last, since any change
    // behind it would make the camera's own format of it.
    const bool isSizeReal = version > 116;
    // Version 116 still reads whole numbers, 117 the first real ones.
    const double height = isSizeReal ? file.FieldReadD("AspectH", 0) : file.FieldReadI("AspectH", 0);
    const double width = isSizeReal ? file.FieldReadD("AspectW", 0) : file.FieldReadI("AspectW", 0);
    camera.SetAspect(static_cast<Types::ECameraAspectRatioMode>(file.FieldReadI("AspectType", 0)), width,
                     height);
    camera.SetPixelRatio(file.FieldReadD("PixelRatio", 1));
    camera.SetFormat(
        static_cast<Types::ECameraFormat>(kCameraFormats.GetValue(file.FieldReadC("FormatName", ""))));
    camera.SetMouseLock(file.FieldReadI("CameraLock", 0) != 0);

    camera.SetApertureMode(static_cast<Types::ECameraApertureMode>(file.FieldReadI("ApertureMode", 0)));
    // Width comes before height here, the other way round from the order in which the picture's
    // size is read above.
    if (const KOza::ReadField field{file, "CameraAperture"}) {
        camera.SetApertureWidth(file.FieldReadD());
        camera.SetApertureHeight(file.FieldReadD());
    }
    camera.SetSqueezeRatio(file.FieldReadD("SqueezeRatio", 0));
    // Set after the width, height and squeeze ratio, as the picture format is set after its size.
    camera.SetApertureFormat(static_cast<Types::ECameraApertureFormat>(
        kApertureFormats.GetValue(file.FieldReadC("ApertureFormat", ""))));
    camera.SetNearPlane(file.FieldReadD("NearPlane", 10));
    camera.SetFarPlane(file.FieldReadD("FarPlane", 4000));

    // Despite its name, the field "Aperture" holds the field of view. The writer stores both
    // fields under version 220, so the focal length is the one taken from its files.
    if (version >= 210)
        camera.SetDefaultFocalLength(file.FieldReadD("FocalLength", 35));
    else
        camera.SetDefaultFieldOfView(file.FieldReadD("Aperture", 0));
    KOzaReadFields(file, kCameraLensFields, camera);
}

/// Older files name the image itself, later ones a medium of the file.
void ReadBackground(KOzaReadContext& context, KOzaCamera& camera, int version) {
    KOza& file = context.File;
    // A camera that names a medium is not queued in CameraBackgrounds, so ResolveCameraBackgrounds
    // leaves it alone.
    if (version >= 200)
        return camera.SetBackgroundMediaName(KString(file.FieldReadC("Media", "")));
    // When both fields are there, the video clip wins, because it is read second.
    for (const char* name : {"BackgroundTexture", "VideoClipTexture"})
        if (const KOza::ReadField field{file, name})
            camera.SetBackgroundFileName(KString(file.FieldReadC()));
    // The texture is not looked up here. The name waits with its camera until
    // ResolveCameraBackgrounds can search the textures of the scene.
    if (const char* fileName = camera.GetBackgroundFileName())
        context.CameraBackgrounds.emplace_back(fileName, &camera);
}

} // namespace

void ReadKOzaCamera(KOzaReadContext& context, KOzaCamera& camera) {
    KOza& file = context.File;
    // A missing version counts as 0 and so takes the oldest way at each test: whole-numbered
    // sizes, image file names and the field of view instead of the focal length.
    const int version = file.FieldReadI("Version", 0);
    KOzaReadFields(file, kCameraPlaceFields, camera);
    if (context.IsBeforeVersion6()) {
        camera.SetProjectionType(static_cast<KOzaCamera::ECameraProjectionType>(
            file.FieldReadI("Type", KOzaCamera::ePerspective)));
        ReadPictureAndFilm(file, camera, version);
        ReadBackground(context, camera, version);
        KOzaReadFields(file, kCameraDisplayFields, camera);
        if (const KOza::ReadBlock block{file, "CameraAndLens"})
            ReadCameraAndLens(file, camera);
    } else {
        camera.SetShowInfoOnMoving(file.FieldReadI("ShowInfoOnMoving", 1) != 0);
        camera.SetShowAudio(file.FieldReadI("ShowAudio", 0) != 0);
        camera.SetAudioColor(KOzaReadTriple(file, "AudioColor", KOzaColor(0, 1, 0, 1)));
    }
    // Both layouts have this field, so it stands outside the branches.
    camera.SetOrthoZoom(file.FieldReadD("CameraOrthoZoom", 1));
}

void ReadKOzaLight(KOzaReadContext& context, KOzaLight& light) {
    KOza& file = context.File;
    // The writer stores 202, the lowest number that passes. With 201, or without the field, the
    // light keeps its colour, intensity, cone angle and fog.
    if (file.FieldReadI("LightTypeVersion", 0) > 201) {
        KOzaColor color;
        // The present colour of the light serves as the value for a missing field; the local
        // variable is only the place that the getter fills.
        light.SetDefaultColor(KOzaReadTriple(file, "Color", light.GetDefaultColor(color)));
        KOzaReadFields(file, kLightFields, light);
    }
    light.SetLightType(static_cast<KOzaLight::ELightType>(file.FieldReadI("LightType", 0)));
    light.SetCastLight(file.FieldReadI("CastLight", 1) != 0);
}

void ReadKOzaCameraSwitcher(KOzaReadContext& context, KOzaCameraSwitcher& switcher) {
    KOza& file = context.File;
    switcher.SetDefaultCameraIndex(file.FieldReadI("CameraId", 0));
    // Old names would otherwise stay in front of the ones from the file and shift their numbers.
    // Without the field the list stays empty, and ReorderCameraSwitcherIndices then changes
    // nothing.
    switcher.ClearCameraNames();
    // One field holds all names in a row without a count, so reading goes on until no value
    // remains.
    if (const KOza::ReadField names{file, "CameraIndexName"})
        while (file.FieldReadGetRemain() > 0)
            switcher.AddCameraName(file.FieldReadC());
}

void ReadCameraSwitcher(KOzaReadContext& context) {
    // The switcher is not created here: without a node that has one, the block stays unread.
    KOzaNode* node = context.Scene.GetCameraSwitcher();
    if (!node || !node->GetCameraSwitcher())
        return;
    if (const KOza::ReadBlock block{context.File, "Switcher"})
        ReadKOzaCameraSwitcher(context, *node->GetCameraSwitcher());
}

void ResolveCameraBackgrounds(KOzaReadContext& context) {
    if (context.CameraBackgrounds.empty())
        return;
    KOzaEntity& entity = *context.Scene.GetEntity();
    ozaplugins_200602_KBaselib::KNameMap<KOzaTexture> textures(true);
    // The last texture of a name counts.
    for (int i = entity.GetTextureCount() - 1; i >= 0; --i)
        textures.Add(entity.GetTexture(i)->GetName(), entity.GetTexture(i));
    // A name without a texture leaves its camera as it was, and a camera that is no longer there
    // is passed over.
    for (const auto& [name, camera] : context.CameraBackgrounds)
        if (KOzaTexture* texture = textures.Find(name); texture && camera)
            camera->SetBackgroundTexture(texture);
}

void ResolveProducerCameras(KOzaReadContext& context) {
    KOzaScene& scene = context.Scene;
    // Entries of the node list may be null, hence the tests in both branches. A camera node hands
    // its values to the global settings under its name without the name space.
    for (int i = 0; i < context.Nodes.GetCount(); ++i) {
        KOzaNode* node = context.Nodes.GetAt(i);
        if (const KOzaCamera* camera = node ? node->GetCamera() : nullptr) {
            scene.GetGlobalCameraSettings().CopyProducerCamera(node->GetNameWithoutNameSpacePrefix(), camera);
        } else if (node && node->GetCameraSwitcher()) {
            // There is room for one: the last one.
            scene.ReplaceCameraSwitcher(node);
        }
    }
}

void ReorderCameraSwitcherIndices(KOzaReadContext& context) {
    KOzaNode* node = context.Scene.GetCameraSwitcher();
    KOzaCameraSwitcher* switcher = node ? node->GetCameraSwitcher() : nullptr;
    // Without names nothing tells which camera a number meant, so the curves keep their values.
    if (!switcher || switcher->GetCameraNameCount() == 0)
        return;

    // For each name of the file, the number that its camera has in the scene; 0 for none.
    KArrayTemplate<KOzaNode*> cameras;
    context.Scene.GetEntity()->FillNodeArray(cameras, KOzaNodeAttribute::eCamera, true);
    KCharPtrSet numbers;
    numbers.SetCaseSensitive(true);
    // Numbers start at 1 because 0 stands for a name that was not found.
    for (int i = 0; i < cameras.GetCount(); ++i)
        numbers.Add(cameras[i]->GetName(), i + 1);
    KArrayTemplate<int> newIndices;
    for (unsigned i = 0; i < switcher->GetCameraNameCount(); ++i) {
        // The lookup asks for the name with its prefix, while the set holds node names as they are
        // now. It therefore has to run while the nodes still carry "Model::".
        const KString name = KOzaSdkManager::PrefixName(kModelPrefix, switcher->GetCameraName(i));
        newIndices.Add(static_cast<int>(numbers.Get(name)));
    }
    // Suppose the file lists B, A and the scene has A, B: newIndices is 2, 1, so a value of 1
    // becomes 2. The range is tested before the cast, so with two names 2.5 still counts as 2,
    // while 0 or 3 come back unchanged, as does the number of a name that no camera has.
    const auto renumber = [&](float value) {
        const int index =
            value >= 1 && value < newIndices.GetCount() + 1 ? newIndices[static_cast<int>(value) - 1] : 0;
        return index > 0 ? static_cast<float>(index) : value;
    };

    for (int i = 0; i < node->GetTakeNodeCount(); ++i) {
        KFCurve* curve = node->GetTakeNode(i)->GetCameraIndex();
        if (!curve)
            continue;
        // The curve has a value of its own besides its keys, and both count cameras.
        curve->SetValue(renumber(curve->GetValue()));
        for (int key = 0; key < curve->KeyGetCount(); ++key)
            curve->KeySetValue(key, renumber(curve->KeyGetValue(key)));
    }
    // From here on the list follows the scene, in step with the renumbered curves. Names without a
    // camera drop out, and cameras that the file did not list come in.
    switcher->ClearCameraNames();
    for (const KOzaNode* camera : cameras)
        switcher->AddCameraName(camera->GetName());
}

// Takes the prefix off built-in cameras only: "Model::Camera Switcher" becomes "Camera Switcher",
// while the name of another camera, say "Model::Hero", comes back whole. A name without the prefix
// is returned as it is.
KString ConvertCameraName(const KString& name) {
    const int prefixLength = static_cast<int>(std::strlen(kModelPrefix));
    if (name.Left(prefixLength) != kModelPrefix)
        return name;
    const KString rest = name.Mid(prefixLength);
    return rest == "Camera Switcher" || KOzaGlobalCameraSettings::IsProducerCamera(rest) ? rest : name;
}

} // namespace ozaplugins_200602
