#pragma once

#include "kbaselib/kerror.h"
#include "kbaselib/kstring.h"
#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozareference.h"

namespace ozaplugins_200602 {

class KOzaScene;

/// The cameras through which an application looks at a scene while somebody works on it: one with perspective
/// and six along the axes. The scene owns the settings, and these the cameras, whose hidden nodes stand
/// outside its hierarchy.
class KOzaGlobalCameraSettings {
public:
    K_SDK_ALLOCATED

    KOzaGlobalCameraSettings(KOzaSdkManager& manager, KOzaScene& scene);
    ~KOzaGlobalCameraSettings();
    KOzaGlobalCameraSettings(const KOzaGlobalCameraSettings&) = delete;
    /// Copies the default camera, the viewing mode and all that the cameras have; the nodes stay.
    KOzaGlobalCameraSettings& operator=(const KOzaGlobalCameraSettings& other);

    void RestoreDefaultSettings();

    /// The name of a producer camera ("Producer Top"), "Camera Switcher", or that of any node of the scene.
    /// False and no change for null (error 0) and for another name (error 1).
    bool SetDefaultCamera(const char* name);
    const char* GetDefaultCamera() const { return mDefaultCamera; }
    /// Whether that name means a producer camera or the switcher, whatever the scene's nodes are called.
    static bool IsBuiltInCamera(const char* name);

    /// Applications number their modes.
    enum EViewingMode : int {};
    void SetDefaultViewingMode(EViewingMode mode) { mDefaultViewingMode = mode; }
    EViewingMode GetDefaultViewingMode() const { return mDefaultViewingMode; }

    enum EProducerCamera : int { ePerspective, eTop, eBottom, eFront, eBack, eRight, eLeft, eProducerCount };

#define K_PRODUCER_CAMERA(Kind)                                                                              \
    KOzaCamera* GetCameraProducer##Kind() const { return GetCamera(e##Kind); }                               \
    KOzaNode* GetCameraProducer##Kind##Node() const { return mNodes[e##Kind]; }

    K_PRODUCER_CAMERA(Perspective)
    K_PRODUCER_CAMERA(Top)
    K_PRODUCER_CAMERA(Bottom)
    K_PRODUCER_CAMERA(Front)
    K_PRODUCER_CAMERA(Back)
    K_PRODUCER_CAMERA(Right)
    K_PRODUCER_CAMERA(Left)
#undef K_PRODUCER_CAMERA

    KOzaNode* GetCameraNode(EProducerCamera producer) const { return mNodes[producer]; }
    /// By name ("Producer Top"); null for any other.
    KOzaNode* GetCameraNode(const char* name) const;
    static bool IsProducerCamera(const char* name);

    /// Makes the producer camera of that name like another camera. Other names are ignored.
    void CopyProducerCamera(const KString& name, const KOzaCamera* camera);

    enum EError : int { eNullParameter = 0, eUnknownCameraName = 1 };
    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    KOzaCamera* GetCamera(EProducerCamera producer) const {
        return mNodes[producer] ? mNodes[producer]->GetCamera() : nullptr;
    }

    KOzaSdkManager& mManager;
    KOzaScene& mScene;
    KString mDefaultCamera;
    EViewingMode mDefaultViewingMode{};
    /// Each carries its camera.
    KOzaReference<KOzaNode> mNodes[eProducerCount];
    KError mError;
};

} // namespace ozaplugins_200602
