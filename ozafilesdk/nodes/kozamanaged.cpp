#include "ozafilesdk/nodes/kozamanaged.h"

#include "kbaselib/ksets.h"

namespace ozaplugins_200602 {

void IKOzaReferrer::UseChanged(KOzaManaged&, KOzaManaged&, bool) {}

bool KOzaManaged::AddReferrer(IKOzaReferrer* referrer) {
    if (!referrer)
        return true;
    if (!mReferrers)
        mReferrers = new KSet;
    if (!mReferrers)
        return false;
    const auto key = reinterpret_cast<std::uintptr_t>(referrer);
    if (KSet::Pair* pair = mReferrers->FindEqual(key)) {
        ++pair->Value;
        return true;
    }
    const bool isAdded = mReferrers->Add(key, 1);
    ReleaseEmptySet();
    return isAdded;
}

void KOzaManaged::RemoveReferrer(IKOzaReferrer* referrer) {
    const auto key = reinterpret_cast<std::uintptr_t>(referrer);
    KSet::Pair* pair = mReferrers ? mReferrers->FindEqual(key) : nullptr;
    if (!pair || --pair->Value > 0)
        return;

    // Only pairs with a value are removed.
    pair->Value = 1;
    mReferrers->Remove(key);
    ReleaseEmptySet();
}

void KOzaManaged::ReleaseEmptySet() {
    if (mReferrers->GetCount() == 0) {
        delete mReferrers;
        mReferrers = nullptr;
    }
}

void KOzaManaged::TellReferrers() {
    // One that is told may take others back, or itself.
    while (mReferrers) {
        std::uintptr_t key = 0;
        mReferrers->GetFromIndex(mReferrers->GetCount() - 1, &key);
        auto* referrer = reinterpret_cast<IKOzaReferrer*>(key);
        mReferrers->FindEqual(key)->Value = 1;
        RemoveReferrer(referrer);
        referrer->ObjectDestroyed(*this);
    }
}

void KOzaManaged::TellReferrersOfUse(KOzaManaged& used, bool isUsed) {
    for (int i = 0; mReferrers && i < mReferrers->GetCount(); ++i) {
        std::uintptr_t key = 0;
        mReferrers->GetFromIndex(i, &key);
        reinterpret_cast<IKOzaReferrer*>(key)->UseChanged(*this, used, isUsed);
    }
}

} // namespace ozaplugins_200602
