/*
 * Ties the names kept by the global camera settings, the camera switcher and the poses to nodes,
 * so that they can be written again after a renaming. The constructor turns camera names into node
 * pointers while the old names still match, and Update goes from these pointers to the names the
 * nodes have by then. Poses need no such preparation, since they give the node along with its
 * name.
 */
#include "ozafilesdk/io/kozanodenameusers.h"

#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/io/kozarenamingstrategy.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozapose.h"
#include "ozafilesdk/scene/kozascene.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// With the prefix when the old text has one.
KString GetNewName(const KOzaNode& node, const char* oldName) {
    // The stored text keeps its form: "Model::Cam" is replaced by the node's full name, "Cam" by
    // the name without prefix.
    return std::strstr(oldName, "::") ? KString(node.GetName()) : node.GetNameWithoutNameSpacePrefix();
}

} // namespace

KOzaNodeNameUsers::KOzaNodeNameUsers(KOzaScene& scene) : mScene(scene) {
    // Most scenes name no camera, which saves them a walk over all nodes.
    const KOzaCameraSwitcher* switcher = GetSwitcher();
    // Returning here leaves the default camera null and the switcher's array empty, which the
    // update steps take as nothing to do.
    if ((!switcher || switcher->GetCameraNameCount() == 0) &&
        KOzaGlobalCameraSettings::IsBuiltInCamera(scene.GetGlobalCameraSettings().GetDefaultCamera()))
        return;
    KOzaNameIndex cameras;
    KArrayTemplate<KOzaNode*> nodes;
    scene.GetEntity()->FillNodeArray(nodes, KOzaNodeAttribute::eCamera, true);
    for (KOzaNode* node : nodes)
        cameras.Add(*node);
    FindDefaultCamera(cameras);
    FindSwitcherCameras(cameras);
}

void KOzaNodeNameUsers::Update() {
    UpdateDefaultCamera();
    UpdateSwitcher();
    UpdatePoses();
}

KOzaCameraSwitcher* KOzaNodeNameUsers::GetSwitcher() const {
    const KOzaNode* node = mScene.GetCameraSwitcher();
    return node ? node->GetCameraSwitcher() : nullptr;
}

/// Another node of that name is meant only if no camera has it.
void KOzaNodeNameUsers::FindDefaultCamera(const KOzaNameIndex& cameras) {
    const char* name = mScene.GetGlobalCameraSettings().GetDefaultCamera();
    if (KOzaGlobalCameraSettings::IsBuiltInCamera(name))
        return;
    mDefaultCamera = static_cast<KOzaNode*>(cameras.Find(KOzaSdkManager::PrefixName("Model::", name)));
    if (!mDefaultCamera && mScene.GetRootNode())
        mDefaultCamera = mScene.GetRootNode()->FindChild(name);
}

/// A name that stands there twice means two cameras.
void KOzaNodeNameUsers::FindSwitcherCameras(const KOzaNameIndex& cameras) {
    const KOzaCameraSwitcher* switcher = GetSwitcher();
    if (!switcher)
        return;
    KCharPtrSet useCounts;
    useCounts.SetCaseSensitive(true);
    for (unsigned i = 0; i < switcher->GetCameraNameCount(); ++i) {
        const KString name = KOzaSdkManager::PrefixName("Model::", switcher->GetCameraName(i));
        if (!useCounts.FindEqual(name))
            useCounts.Add(name, 0);
        // The count before the increment tells which of several equally named cameras is meant.
        // For the names A, B, A the uses are 0, 0, 1, so the second A asks the index for another
        // camera than the first.
        const auto use = static_cast<int>(useCounts.FindEqual(name)->Value++);
        // A null is added too, because UpdateSwitcher matches entry i of this array with name i of
        // the switcher.
        mSwitcherCameras.Add(static_cast<KOzaNode*>(cameras.Find(name, use)));
    }
}

void KOzaNodeNameUsers::UpdateDefaultCamera() {
    if (!mDefaultCamera)
        return;
    KOzaGlobalCameraSettings& settings = mScene.GetGlobalCameraSettings();
    settings.SetDefaultCamera(GetNewName(*mDefaultCamera, settings.GetDefaultCamera()));
}

void KOzaNodeNameUsers::UpdateSwitcher() {
    KOzaCameraSwitcher* switcher = GetSwitcher();
    // Entries come only from a switcher that the constructor found, so this also ends the call for
    // a scene that had none.
    if (mSwitcherCameras.GetCount() == 0)
        return;

    // All names are gathered before the switcher is cleared: the old texts decide about the
    // prefix, and an entry without a camera keeps its old text.
    KStringList names;
    for (int i = 0; i < mSwitcherCameras.GetCount(); ++i) {
        const char* name = switcher->GetCameraName(i);
        names.Add(mSwitcherCameras[i] ? GetNewName(*mSwitcherCameras[i], name).ToChars() : name);
    }
    switcher->ClearCameraNames();
    for (int i = 0; i < names.GetCount(); ++i)
        switcher->AddCameraName(names.GetStringAt(i));
}

void KOzaNodeNameUsers::UpdatePoses() {
    for (int i = 0; i < mScene.GetPoseCount(); ++i) {
        KOzaPose* pose = mScene.GetPose(i);
        for (int j = 0; pose && j < pose->GetCount(); ++j) {
            const KOzaNode* node = pose->GetNode(j);
            const char* oldName = KOzaRenamingStrategy::NoPrefixName(pose->GetNodeName(j));
            // An entry without a node keeps its name, and one whose name still fits is not
            // replaced.
            if (node && node->GetNameWithoutNameSpacePrefix() != oldName)
                pose->ReplaceNodeName(j, node->GetNameWithoutNameSpacePrefix());
        }
    }
}

} // namespace ozaplugins_200602
