/*
 * Reads and writes the limits of one kind in a transform that is either a node's or the view's
 * own. Reading never makes a transform: where there is none, it sees a shared default. Setters
 * first compare with what is there, and only a real change takes the writing path, which makes a
 * missing transform.
 */
#include "ozafilesdk/nodes/kozanodelimits.h"

#include "ozafilesdk/nodes/kozanode.h"

#include <algorithm>

namespace ozaplugins_200602 {

// A transform of its own is copied in depth, since each destructor deletes its own; a node's
// transform is merely addressed by both.
KOzaLimits::KOzaLimits(const KOzaLimits& other) : mNode(other.mNode), mKind(other.mKind) {
    if (other.mTransform)
        mTransform = new KKVTransform(*other.mTransform);
}

KOzaLimits::~KOzaLimits() { delete mTransform; }

// The values go into whatever this one addresses; its node and kind stay. Two views of one node
// have nothing to copy either.
KOzaLimits& KOzaLimits::operator=(const KOzaLimits& other) {
    // What was never written on either side is the same already.
    if (&GetTransform() != &other.GetTransform())
        GetOwnTransform() = KKVTransform(other.GetTransform());
    return *this;
}

const KKVTransform& KOzaLimits::GetTransform() const {
    static const KKVTransform unchanged;
    // The const call picks the reading overload, so a mere query does not go through the one for
    // writing.
    if (mNode)
        return const_cast<const KOzaNode*>(mNode)->GetKVTransform();
    return mTransform ? *mTransform : unchanged;
}

KKVTransform& KOzaLimits::GetOwnTransform() {
    if (mNode)
        return mNode->GetKVTransform();
    if (!mTransform)
        mTransform = new KKVTransform;
    return *mTransform;
}

const KKVLimit& KOzaLimits::GetBlock() const {
    const KKVTransform& transform = GetTransform();
    return mKind == eTranslationLimits ? transform.mTranslationLimit
           : mKind == eRotationLimits  ? transform.mRotationLimit
                                       : transform.mScalingLimit;
}

KKVLimit& KOzaLimits::GetOwnBlock() {
    // Must come first: otherwise GetBlock could return a block of the shared default, and the cast
    // would open it to changes that all unwritten limits see.
    GetOwnTransform();
    return const_cast<KKVLimit&>(GetBlock());
}

/// The flags of Y and Z follow that of X. What is the case already makes no transform.
void KOzaLimits::SetAxisFlags(std::uint32_t xFlag, bool x, bool y, bool z) {
    // The flags of the three axes are neighbouring bits. With an xFlag of 8, axes is 56, and x and
    // z on give 8 * (1 + 4) = 40; flags outside the 56 are kept.
    const std::uint32_t axes = xFlag * 7;
    const std::uint32_t on = xFlag * (x + 2 * y + 4 * z);
    if ((GetBlock().mFlags & axes) != on)
        GetOwnBlock().mFlags = (GetBlock().mFlags & ~axes) | on;
}

void KOzaLimits::SetLimitMinActive(bool x, bool y, bool z) { SetAxisFlags(KKVLimit::kMinX, x, y, z); }

void KOzaLimits::SetLimitMaxActive(bool x, bool y, bool z) { SetAxisFlags(KKVLimit::kMaxX, x, y, z); }

void KOzaLimits::GetLimitMinActive(bool& x, bool& y, bool& z) const {
    x = GetBlock().HasFlags(KKVLimit::kMinX);
    y = GetBlock().HasFlags(KKVLimit::kMinY);
    z = GetBlock().HasFlags(KKVLimit::kMinZ);
}

void KOzaLimits::GetLimitMaxActive(bool& x, bool& y, bool& z) const {
    x = GetBlock().HasFlags(KKVLimit::kMaxX);
    y = GetBlock().HasFlags(KKVLimit::kMaxY);
    z = GetBlock().HasFlags(KKVLimit::kMaxZ);
}

void KOzaLimits::SetLimitActive(bool active) {
    if (GetLimitActive() != active)
        GetOwnBlock().ModifyFlags(KKVLimit::kActive, active);
}

// The range ends before element 3, so w takes no part.
void KOzaLimits::SetLimitMin(const KOzaVector4& min) {
    if (!std::equal(&min[0], &min[3], static_cast<const double*>(GetBlock().mMin)))
        std::copy_n(&min[0], 3, static_cast<double*>(GetOwnBlock().mMin));
}

KOzaVector4 KOzaLimits::GetLimitMin() const {
    const KgeTVector& min = GetBlock().mMin;
    return {min.x, min.y, min.z, 0};
}

void KOzaLimits::SetLimitMax(const KOzaVector4& max) {
    if (!std::equal(&max[0], &max[3], static_cast<const double*>(GetBlock().mMax)))
        std::copy_n(&max[0], 3, static_cast<double*>(GetOwnBlock().mMax));
}

KOzaVector4 KOzaLimits::GetLimitMax() const {
    const KgeTVector& max = GetBlock().mMax;
    return {max.x, max.y, max.z, 0};
}

KOzaNodeLimits::KOzaNodeLimits(KOzaNode& node)
    : mTranslationLimits(&node, KOzaLimits::eTranslationLimits),
      mRotationLimits(&node, KOzaLimits::eRotationLimits), mScalingLimits(&node, KOzaLimits::eScalingLimits),
      mNode(&node) {}

void KOzaNodeLimits::SetAxisLength(double length) { mNode->mAxisLength = length; }
double KOzaNodeLimits::GetAxisLength() const { return mNode->mAxisLength; }

} // namespace ozaplugins_200602
