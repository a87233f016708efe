/*
 * Keeps a list of camera names in the object itself and one animated number, the active camera's,
 * in the takes of the node. The number goes through KOzaChannels on every call and is not cached
 * here, and no method checks it against the length of the list.
 */
#include "ozafilesdk/attributes/kozacameraswitcher.h"

#include "kbaselib/knumbertext.h"
#include "ozafilesdk/nodes/kozachannels.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

KOzaCameraSwitcher* KOzaSdkManager::CreateKOzaCameraSwitcher() {
    return Keep(eAttributes, new KOzaCameraSwitcher(*this));
}
K_DEFINE_NODE_ATTRIBUTE_ACCESS(CameraSwitcher, eCameraSwitcher)

namespace {

constexpr KOzaChannelRow kCameraIndex = {.Name = "Camera Index", .Start = {1}, .Color = {1, 1, 1}};

} // namespace

KOzaCameraSwitcher& KOzaCameraSwitcher::operator=(const KOzaCameraSwitcher& other) {
    // Without the self test the loop would never catch up, as each name added raises the count it
    // runs to.
    for (unsigned i = 0; this != &other && i < other.GetCameraNameCount(); ++i)
        AddCameraName(other.GetCameraName(i));
    return *this;
}

void KOzaCameraSwitcher::AddCameraName(const char* name) {
    if (name)
        mCameraNames.Add(name);
}

int KOzaCameraSwitcher::GetDefaultCameraIndex() const {
    // Channel values are doubles, so the index is converted back to a whole number here.
    return kDoubleToInteger<int>(KOzaChannels(GetNode()).GetValue(kCameraIndex));
}

void KOzaCameraSwitcher::SetDefaultCameraIndex(int index) {
    KOzaChannels(GetNode()).SetValue(kCameraIndex, index);
}

void KOzaCameraSwitcher::AddChannels(KOzaTakeNode* takeNode) {
    KOzaChannels(GetNode()).Add(*takeNode, {&kCameraIndex, 1});
}

void KOzaCameraSwitcher::RemoveChannels(KOzaTakeNode* takeNode) {
    KOzaChannels(GetNode()).Remove(*takeNode, {&kCameraIndex, 1});
}

} // namespace ozaplugins_200602
