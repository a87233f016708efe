/*
 * Creates one node with a camera for each row of a fixed table, and resets, copies and finds the
 * cameras through that table. A row's index, its EProducerCamera value and its place in mNodes are
 * the same number, so a name found in the table leads straight to its node. The constructor makes
 * the nodes and then runs RestoreDefaultSettings, which also serves later resets. A node or its
 * camera may be missing, and such an entry is skipped. The scene's own nodes are searched only
 * when SetDefaultCamera gets a name that is not built in.
 */
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"

#include "ozafilesdk/nodes/kozasdkmanager.h"
#include "ozafilesdk/scene/kozascene.h"

#include <algorithm>
#include <cstring>

namespace ozaplugins_200602 {

namespace {

// The error ID is the index, so the order has to follow EError.
constexpr const char* kMessages[] = {"Null parameter.", "Unknown camera name."};

constexpr double kFieldOfView = 40.0;
constexpr double kGrey = 0.63;

/// By EProducerCamera.
constexpr struct {
    const char* Name;
    KOzaCameraTypes::ECameraProjectionType Projection;
    // The orthographic cameras stand 4000 from the origin. Looking there, planes at 1 and 30000
    // reach from 3999 before the origin to 26000 behind it.
    double NearPlane, FarPlane;
    double Position[3];
    // The top and bottom cameras stand on the Y axis, where Y would be parallel to a view of the
    // origin, so they take -Z.
    double UpVector[3];
} kProducers[] = {
    {"Producer Perspective", KOzaCameraTypes::ePerspective, 10, 4000, {0, 71.3, 287.5}, {0, 1, 0}},
    {"Producer Top", KOzaCameraTypes::eOrthographic, 1, 30000, {0, 4000, 0}, {0, 0, -1}},
    {"Producer Bottom", KOzaCameraTypes::eOrthographic, 1, 30000, {0, -4000, 0}, {0, 0, -1}},
    {"Producer Front", KOzaCameraTypes::eOrthographic, 1, 30000, {0, 0, 4000}, {0, 1, 0}},
    {"Producer Back", KOzaCameraTypes::eOrthographic, 1, 30000, {0, 0, -4000}, {0, 1, 0}},
    {"Producer Right", KOzaCameraTypes::eOrthographic, 1, 30000, {4000, 0, 0}, {0, 1, 0}},
    {"Producer Left", KOzaCameraTypes::eOrthographic, 1, 30000, {-4000, 0, 0}, {0, 1, 0}},
};

/// The index of a producer camera, or -1.
int FindProducer(const char* name) {
    // Whole names are compared, with case: "producer top" is not found. The name must not be null,
    // as strcmp reads it at once.
    const auto* found = std::find_if(std::begin(kProducers), std::end(kProducers),
                                     [name](const auto& row) { return std::strcmp(row.Name, name) == 0; });
    // The distance from the first row is the enum value: "Producer Front" gives 3, which is
    // eFront.
    return found == std::end(kProducers) ? -1 : static_cast<int>(found - kProducers);
}

KOzaVector4 ToVector(const double (&values)[3]) { return {values[0], values[1], values[2], 1.0}; }

/// Copying a camera leaves the lens to the takes of its node, which stay apart here.
void CopyCamera(KOzaCamera* to, const KOzaCamera* from) {
    if (!to || !from || to == from)
        return;
    *to = *from;
    // These follow the assignment so that the source's default lens values have the last word.
    to->SetDefaultFieldOfView(from->GetDefaultFieldOfView());
    to->SetDefaultFieldOfViewX(from->GetDefaultFieldOfViewX());
    to->SetDefaultFieldOfViewY(from->GetDefaultFieldOfViewY());
    to->SetDefaultFocalLength(from->GetDefaultFocalLength());
    to->SetDefaultOpticalCenterX(from->GetDefaultOpticalCenterX());
    to->SetDefaultOpticalCenterY(from->GetDefaultOpticalCenterY());
}

} // namespace

KOzaGlobalCameraSettings::KOzaGlobalCameraSettings(KOzaSdkManager& manager, KOzaScene& scene)
    : mManager(manager), mScene(scene), mError(kMessages, std::size(kMessages)) {
    for (int i = 0; i < eProducerCount; ++i) {
        KOzaNode* node = manager.CreateKOzaNode(kProducers[i].Name);
        mNodes[i] = node;
        if (node)
            node->SetNodeAttribute(manager.CreateKOzaCamera());
    }
    // Needs the nodes and cameras from the loop. It also gives mDefaultCamera its first name.
    RestoreDefaultSettings();
}

KOzaGlobalCameraSettings::~KOzaGlobalCameraSettings() {
    for (KOzaNode* node : mNodes) {
        if (node)
            mManager.DestroyKOzaNode(node, true);
    }
}

// The error state is not copied. Assigning an object to itself is harmless to the cameras, since
// CopyCamera returns when both are the same.
KOzaGlobalCameraSettings& KOzaGlobalCameraSettings::operator=(const KOzaGlobalCameraSettings& other) {
    mDefaultCamera = other.mDefaultCamera;
    mDefaultViewingMode = other.mDefaultViewingMode;
    for (int i = 0; i < eProducerCount; ++i)
        CopyCamera(GetCamera(static_cast<EProducerCamera>(i)),
                   other.GetCamera(static_cast<EProducerCamera>(i)));
    return *this;
}

void KOzaGlobalCameraSettings::RestoreDefaultSettings() {
    mDefaultCamera = kProducers[ePerspective].Name;
    mDefaultViewingMode = {};
    for (int i = 0; i < eProducerCount; ++i) {
        const auto& row = kProducers[i];
        if (mNodes[i])
            KOzaScene::RenewNode(*mNodes[i], row.Name);
        // Fetched after RenewNode, so it is the camera that the node holds now.
        KOzaCamera* camera = GetCamera(static_cast<EProducerCamera>(i));
        if (!camera)
            continue;
        mNodes[i]->SetVisibility(false);
        // Goes before the setters, so that the values from the table remain.
        camera->Reset();
        camera->GetPropertyHandler()->LockInterestNavigation.SetStoredValue(false);
        camera->SetDefaultFieldOfView(kFieldOfView);
        // Derived from the same angle, so that both describe one lens.
        camera->SetDefaultFocalLength(camera->ComputeFocalLength(kFieldOfView));
        camera->SetDefaultBackgroundColor({kGrey, kGrey, kGrey, 1});
        camera->SetProjectionType(row.Projection);
        camera->SetNearPlane(row.NearPlane);
        camera->SetFarPlane(row.FarPlane);
        camera->SetPosition(ToVector(row.Position));
        camera->SetUpVector(ToVector(row.UpVector));
    }
}

bool KOzaGlobalCameraSettings::IsBuiltInCamera(const char* name) {
    // The switcher has no row in the table, so IsProducerCamera denies it and GetCameraNode gives
    // null for it.
    return FindProducer(name) >= 0 || std::strcmp(name, "Camera Switcher") == 0;
}

bool KOzaGlobalCameraSettings::SetDefaultCamera(const char* name) {
    if (!name) {
        mError.SetLastErrorID(eNullParameter);
        return false;
    }
    const KOzaNode* root = mScene.GetRootNode();
    // Built-in names are tested first and pass even when the scene has no root.
    if (!IsBuiltInCamera(name) && !(root && root->FindChild(name, true, false))) {
        mError.SetLastErrorID(eUnknownCameraName);
        return false;
    }
    // Only the name is kept, so renaming or destroying the node later does not change the setting.
    mDefaultCamera = name;
    return true;
}

KOzaNode* KOzaGlobalCameraSettings::GetCameraNode(const char* name) const {
    const int producer = FindProducer(name);
    return producer >= 0 ? GetCameraNode(static_cast<EProducerCamera>(producer)) : nullptr;
}

bool KOzaGlobalCameraSettings::IsProducerCamera(const char* name) { return FindProducer(name) >= 0; }

void KOzaGlobalCameraSettings::CopyProducerCamera(const KString& name, const KOzaCamera* camera) {
    const int producer = FindProducer(name);
    // A null camera is let through here, because CopyCamera ignores it.
    if (producer >= 0)
        CopyCamera(GetCamera(static_cast<EProducerCamera>(producer)), camera);
}

} // namespace ozaplugins_200602
