/*
 * Keeps the take, its frames, an ASF scene and a table of three-state options for motion files.
 * The constructor and Destruct both go through Reset, which leaves each option unset until
 * SetOption gives it a value.
 */
#include "ozafilesdk/io/kstreamoptionsmotion.h"

#include <algorithm>

namespace ozaplugins_200602 {

namespace {

constexpr const char* kOptionNames[] = {
    "Translation",
    "Rotation",
    "Scaling",
    "UnusedSegments",
    "ImportAsOpticalSegments",
    "ImportExactZeroAsOccluded",
    "ImportSetOccludedToLastValidPosition",
    "ImportActorPrefix",
    "ImportCreateReferenceNode",
    "ImportDummyNodes",
    "ImportLimits",
    "ExportGapsAsValidData",
    "ExportC3DRealFormat",
    "ExportFromGlobalPosition",
    "ExportRequireSingleRootNode",
    "ExportFrameRate",
    "ExportFrameRange",
    "RenameDuplicateNames",
};
// Finds a missing name but not a swapped one: GetOptionName uses the option as the index, so the
// order must match the enum.
static_assert(std::size(kOptionNames) == KStreamOptionsMotion::kOptionCount);

bool IsOption(KStreamOptionsMotion::EOption option) {
    return option >= 0 && option < KStreamOptionsMotion::kOptionCount;
}

} // namespace

K_DEFINE_CLASS(KStreamOptionsMotion, KStreamOptions)

KStreamOptionsMotion* KStreamOptionsMotionCreate() { return new KStreamOptionsMotion; }

KStreamOptionsMotion& KStreamOptionsMotion::operator=(const KStreamOptionsMotion& other) {
    if (this == &other)
        return *this;
    KStreamOptions::operator=(other);
    KTakeFrames::operator=(other);
    mASFScene = other.mASFScene;
    // With two owners the scene would be destroyed twice.
    mOwnASFScene = false;
    std::ranges::copy(other.mOptions, mOptions);
    return *this;
}

void KStreamOptionsMotion::Reset() {
    KStreamOptions::Reset();
    KTakeFrames::operator=({});
    // Fresh frames have a rate of 0.0; this puts in the rate of the global mode.
    SetTimeMode(KTime::eModeGlobal, 0.0);
    // SetASFScene only replaces the handle and the flag, so an owned scene has to be destroyed
    // before it.
    if (KObject* scene = GetASFScene(); scene && mOwnASFScene)
        scene->Destroy();
    SetASFScene(nullptr, false);
    std::ranges::fill(mOptions, kOptionUnset);
}

void KStreamOptionsMotion::Destruct() {
    Reset();
    KStreamOptions::Destruct();
}

void KStreamOptionsMotion::SetASFScene(KObject* scene, bool own) {
    mASFScene = scene;
    mOwnASFScene = own;
}

void KStreamOptionsMotion::SetOption(EOption option, EThreeStateOption value) {
    if (IsOption(option))
        mOptions[option] = value;
}

EThreeStateOption KStreamOptionsMotion::GetOption(EOption option) const {
    return IsOption(option) ? mOptions[option] : kOptionUnset;
}

KString KStreamOptionsMotion::GetOptionName(EOption option) {
    return IsOption(option) ? kOptionNames[option] : "";
}

} // namespace ozaplugins_200602
