/*
 * Counts for each referrer how many pointers it holds to an object, and tells it a single time,
 * whatever its count, when the object goes. The map exists only while it has entries:
 * ReleaseEmptyMap deletes it, so TellReferrers can loop until the pointer is null.
 */
#include "ozafilesdk/nodes/kozamanaged.h"

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

void IKOzaReferrer::UseChanged(KOzaManaged&, KOzaManaged&, bool) {}

bool KOzaManaged::AddReferrer(IKOzaReferrer* referrer) {
    if (!referrer)
        return true;
    if (!mReferrers)
        mReferrers = new KAddressMap<IKOzaReferrer, int>;
    if (!mReferrers)
        return false;
    const bool isAdded = mReferrers->Set(referrer, mReferrers->Find(referrer) + 1);
    ReleaseEmptyMap();
    return isAdded;
}

void KOzaManaged::RemoveReferrer(IKOzaReferrer* referrer) {
    const int count = mReferrers ? mReferrers->Find(referrer) : 0;
    // Registered twice, a referrer drops from 2 to 1 here and leaves the map with the next call;
    // an unknown one has 0 and nothing happens.
    if (count > 1)
        mReferrers->Set(referrer, count - 1);
    else if (count == 1)
        ForgetReferrer(referrer);
}

void KOzaManaged::ForgetReferrer(IKOzaReferrer* referrer) {
    mReferrers->Remove(referrer);
    ReleaseEmptyMap();
}

void KOzaManaged::ReleaseEmptyMap() {
    if (mReferrers->GetCount() == 0) {
        delete mReferrers;
        mReferrers = nullptr;
    }
}

void KOzaManaged::TellReferrers() {
    // One that is told may take others back, or itself.
    while (mReferrers) {
        IKOzaReferrer* referrer = mReferrers->GetAt(mReferrers->GetCount() - 1);
        // Forgotten before it is told: a RemoveReferrer from inside ObjectDestroyed then finds no
        // count and does nothing.
        ForgetReferrer(referrer);
        referrer->ObjectDestroyed(*this);
    }
}

void KOzaManaged::TellReferrersOfUse(KOzaManaged& used, bool isUsed) {
    for (int i = 0; mReferrers && i < mReferrers->GetCount(); ++i)
        mReferrers->GetAt(i)->UseChanged(*this, used, isUsed);
}

} // namespace ozaplugins_200602
