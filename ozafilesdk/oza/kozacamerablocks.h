#pragma once

#include "ozafilesdk/oza/kozareadcontext.h"
#include "ozafilesdk/oza/kozawritecontext.h"

namespace ozaplugins_200602 {

class KOzaCamera;
class KOzaCameraSwitcher;
class KOzaLight;

// Cameras, lights and camera switchers: the content of their "Model" blocks, and the "Switcher" block.

// Writing.

/// Before version 6, "Type" can be left out, as for producer cameras.
void WriteKOzaCamera(KOzaWriteContext& context, KOzaCamera& camera, bool noType = false);
void WriteKOzaLight(KOzaWriteContext& context, KOzaLight& light);
void WriteKOzaCameraSwitcher(KOzaWriteContext& context, KOzaCameraSwitcher& switcher);
/// The "Switcher" block of files before version 6.
void WriteCameraSwitcher(KOzaWriteContext& context);

// Reading. Cameras and lights are attached to their nodes before.

void ReadKOzaCamera(KOzaReadContext& context, KOzaCamera& camera);
void ReadKOzaLight(KOzaReadContext& context, KOzaLight& light);
void ReadKOzaCameraSwitcher(KOzaReadContext& context, KOzaCameraSwitcher& switcher);
/// The "Switcher" block, if there is one.
void ReadCameraSwitcher(KOzaReadContext& context);

/// Gives cameras the background textures that they mention.
void ResolveCameraBackgrounds(KOzaReadContext& context);
/// Copies cameras that bear the name of a producer camera into it, and lets the last switcher that was read
/// take the place of the scene's.
void ResolveProducerCameras(KOzaReadContext& context);
/// Makes the switcher count the cameras of the scene, when all are there.
void ReorderCameraSwitcherIndices(KOzaReadContext& context);
/// The name that a camera of the settings has today.
KString ConvertCameraName(const KString& name);

} // namespace ozaplugins_200602
