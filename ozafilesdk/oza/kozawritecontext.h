#pragma once

#include "ozafilesdk/io/kozaio.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"
#include "token/iozaobject.h"

#include <map>
#include <unordered_map>
#include <vector>

namespace ozaplugins_200602 {

class KOzaMaterial;
class KOzaNode;
class KOzaObject;
class KOzaTexture;
class KOzaVideo;

/// Which of its values a material or texture animates in some take.
struct KOzaAnimatedTexture {
    bool Translation = false;
    bool Rotation = false;
    bool Scaling = false;
    bool Alpha = false;
};
struct KOzaAnimatedMaterial {
    bool Ambient = false;
    bool Diffuse = false;
    bool Specular = false;
    bool Emissive = false;
    bool Opacity = false;
    bool Shininess = false;
    bool Reflectivity = false;
};

/// What all blocks of one written scene share. The driver makes it for one write.
///
/// Blocks are written by functions, one header for each kind. They leave the file at the nesting level that
/// they found, and report no errors: the driver asks the file after each section.
///
/// Whoever hears of the progress may take objects out of the scene. What is being written could then not be
/// put together again, so the write fails: a function that finds the scene incomplete returns at once.
struct KOzaWriteContext {
    ozaplugins_200602_KOzaObject::IOzaObject& File;
    KOzaScene& Scene;
    KStreamOptionsOza& Options;
    KOzaSdkManager& Manager;
    /// Whom to tell what is going on.
    KOzaIO& FrontEnd;

    /// Whether the layout is that of files before version 6. Where the two differ, one function has a branch.
    bool IsBeforeVersion6() const { return File.IsBeforeVersion6(); }

    /// Whether the file holds the node. No other node may be named: one of the file may bear its name.
    bool IsStored(const KOzaNode* node) const;

    // These two answer whether the scene is still complete.

    /// Tells what begins, and how many steps it takes.
    bool BeginProgress(const char* message, int steps);
    /// One step is done.
    bool AdvanceProgress();

    /// The block of the properties that files store for the object.
    void WriteProperties(KOzaObject& object);

    /// In ASCII files, a title with a line of that many dashes below it.
    void WriteTitle(const char* title, int dashes = 66);

    /// Begins with the write.
    KOzaEntityWatch SceneWatch{*Scene.GetEntity()};
    int ProgressPosition = 0;
    int ProgressTotal = 0;

    /// Clips whose images were converted, with the names of these images. Until their textures are written,
    /// they have those of the converted files.
    std::vector<std::pair<KOzaVideo*, KString>, KSdkAllocator<std::pair<KOzaVideo*, KString>>>
        ConvertedClips = {};

    /// Those that were to be embedded and could not be, with the reason.
    std::map<KString, KString, std::less<KString>, KSdkAllocator<std::pair<const KString, KString>>>
        MissingImages = {};

    /// Filled for layouts before version 6, whose blocks list what is animated.
    template <typename Object, typename Animated>
    using AnimatedObjects =
        std::unordered_map<const Object*, Animated, std::hash<const Object*>, std::equal_to<>,
                           KSdkAllocator<std::pair<const Object* const, Animated>>>;
    AnimatedObjects<KOzaTexture, KOzaAnimatedTexture> AnimatedTextures = {};
    AnimatedObjects<KOzaMaterial, KOzaAnimatedMaterial> AnimatedMaterials = {};
};

} // namespace ozaplugins_200602
