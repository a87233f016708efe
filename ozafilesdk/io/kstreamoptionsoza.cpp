/*
 * Holds the content switches, the counts, the password and the take infos for OZA files. The take
 * infos are objects on the heap that belong to these options: assignment clones them, and Reset
 * and Destruct delete them.
 */
#include "ozafilesdk/io/kstreamoptionsoza.h"

#include <algorithm>

namespace ozaplugins_200602 {

using ozaplugins_200602_KBaselib::DeleteAndClear;

K_DEFINE_CLASS(KStreamOptionsOza, KStreamOptions)

KStreamOptionsOza* KStreamOptionsOzaCreate() { return new KStreamOptionsOza; }

KStreamOptionsOza& KStreamOptionsOza::operator=(const KStreamOptionsOza& other) {
    if (this == &other)
        return *this;
    KStreamOptions::operator=(other);
    // Copied pointers would make both options delete the same infos.
    CopyTakeInfos(other.mTakeInfos);
    mSceneInfo = other.mSceneInfo;
    mCurrentTakeName = other.mCurrentTakeName;
    mPasswordProtected = other.mPasswordProtected;
    mPassword = other.mPassword;
    mTemplate = other.mTemplate;
    std::ranges::copy(other.mContentCounts, mContentCounts);
    std::ranges::copy(other.mOptions, mOptions);
    return *this;
}

void KStreamOptionsOza::Reset() {
    KStreamOptions::Reset();
    DeleteAndClear(mTakeInfos);
    mCurrentTakeName.Empty();
    mSceneInfo = nullptr;
    mPasswordProtected = false;
    mPassword.Empty();
    mTemplate = false;
    std::ranges::fill(mContentCounts, 0);
    std::ranges::fill(mOptions, true);
    // The fill has just switched these two on as well, so this must follow it.
    mOptions[kMergeLayersAndTimeWarps] = mOptions[kEmbedMedia] = false;
}

void KStreamOptionsOza::Destruct() {
    // The array holds bare pointers, so the infos must go before the base class ends the object.
    DeleteAndClear(mTakeInfos);
    KStreamOptions::Destruct();
}

void KStreamOptionsOza::SetOption(EOption option, bool value) {
    if (option >= 0 && option < kOptionCount)
        mOptions[option] = value;
}

bool KStreamOptionsOza::GetOption(EOption option) const {
    // The range is tested first, so that the array is never read outside its bounds.
    return option >= 0 && option < kOptionCount && mOptions[option];
}

void KStreamOptionsOza::SetContentCount(EContentCount content, int count) {
    if (content >= 0 && content < kContentCountCount)
        mContentCounts[content] = count;
}

int KStreamOptionsOza::GetContentCount(EContentCount content) const {
    return content >= 0 && content < kContentCountCount ? mContentCounts[content] : 0;
}

void KStreamOptionsOza::CopyTakeInfos(const KArrayTemplate<KOzaTakeInfo*>& takeInfos) {
    // With its own array as the source, the infos would be deleted before they could be copied.
    if (&takeInfos == &mTakeInfos)
        return;
    DeleteAndClear(mTakeInfos);
    for (const KOzaTakeInfo* takeInfo : takeInfos)
        mTakeInfos.Add(new KOzaTakeInfo(*takeInfo));
}

} // namespace ozaplugins_200602
