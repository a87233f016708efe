#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

class KOzaCameraSwitcher;
class KOzaNameIndex;
class KOzaNode;
class KOzaScene;

/// What tells nodes of a scene by their names: the default camera, the camera switcher and poses. They have
/// to follow when nodes get other names:
///
///     KOzaNodeNameUsers users(scene);
///     ... // rename nodes
///     users.Update();
///
/// No node of the scene may go meanwhile.
class KOzaNodeNameUsers {
public:
    explicit KOzaNodeNameUsers(KOzaScene& scene);
    void Update();

private:
    KOzaCameraSwitcher* GetSwitcher() const;
    void FindDefaultCamera(const KOzaNameIndex& cameras);
    void FindSwitcherCameras(const KOzaNameIndex& cameras);
    void UpdateDefaultCamera();
    void UpdateSwitcher();
    void UpdatePoses();

    KOzaScene& mScene;
    KOzaNode* mDefaultCamera = nullptr;
    /// One for each name; null when there is no such camera.
    KArrayTemplate<KOzaNode*> mSwitcherCameras;
};

} // namespace ozaplugins_200602
